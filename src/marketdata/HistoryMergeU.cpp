/*
 * Decides how two requests for one series share a download, by comparing their ranges with both
 * ends inside. A batched request can still grow at its beginning and a waiting one at both ends;
 * one already sent without batches cannot grow, so there the new request is cut instead. The
 * caller must pass two requests of the same series, as this is not checked here.
 */
#include "marketdata/HistoryMergeU.h"

#include <algorithm>

#include "core/KestroDateUtils.h"

namespace kestro {
namespace {

struct TRange {
  TQuoteIdentifier qidBegin, qidEnd;  // both inside

  bool Holds(const TQuoteIdentifier& quote) const { return qidBegin <= quote && quote <= qidEnd; }
  bool Overlaps(const TRange& other) const { return Holds(other.qidBegin) || other.Holds(qidBegin); }
};

TQuoteIdentifier EndOrFuture(const TQuoteIdentifier& end) {
  constexpr TDateTime kFarFuture = 2'147'483'647;
  return IsEmptyDate(end.dtDate) ? TQuoteIdentifier{kFarFuture, end.nQuoteNumber} : end;
}
TRange RangeOf(const DataSerieRequest& request) { return {request.qidBegin, EndOrFuture(request.qidEnd)}; }

struct TBatchSteps {
  std::string_view strEndInside, strAdded, strEndOver, strBeginInside;
};

// With batches reaching from 10 to 20, a request for 5 to 15 moves their beginning to 5 and is
// covered. One for 15 to 30 is cut to begin right after 20 and waits. One for 5 to 30 or 25 to 30
// stays whole, yet waits as well.
THistoryMerge MergeWithBatched(DataSerieRequest& request, DataSerieRequest& batched,
                               const TBatchSteps& steps) {
  // One step below the beginning still counts, so that a request ending right before it joins,
  // too.
  const TRange range = {batched.qidBegin.Prior(), EndOrFuture(batched.qidOriginalEnd)};
  const TRange wanted = RangeOf(request);
  if (range.Holds(wanted.qidEnd)) {
    batched.qidBegin = std::min(batched.qidBegin, request.qidBegin);
    return {steps.strEndInside, true};
  }
  if (range.Holds(wanted.qidBegin) && wanted.qidEnd <= range.qidEnd) return {steps.strBeginInside, true};
  request.bWaitOthers = true;
  if (!range.Holds(wanted.qidBegin)) return {steps.strAdded};
  request.qidBegin = range.qidEnd.Next();
  return {steps.strEndOver};
}

}  // namespace

TQuoteIdentifier LastWanted(const DataSerieRequest& request) {
  constexpr TDateTime kYear = 366;
  const TDateTime end = request.qidEnd.dtDate;
  const bool isNextBatch = IsBatched(request) && !request.lstBatches->empty();
  return {end < 0 || IsEmptyDate(end) ? Now() + kYear : end,
          isNextBatch ? request.qidEnd.nQuoteNumber : kLastQuoteNumber};
}

THistoryMerge MergeWithWaiting(DataSerieRequest& request, DataSerieRequest& waiting) {
  if (IsBatched(waiting)) {
    return MergeWithBatched(
        request, waiting,
        {"New End inside Expanded Request", "New Added", "New Begin inside Expanded Request with End Over",
         "New Begin inside Expanded Request with End Inside"});
  }
  const TRange range = RangeOf(waiting), wanted = RangeOf(request);
  if (!range.Overlaps(wanted)) return {};
  waiting.qidBegin = std::min(range.qidBegin, wanted.qidBegin);
  // Copies the original end and not the far date used for comparing, so that an open end stays
  // open.
  if (wanted.qidEnd > range.qidEnd) waiting.qidEnd = request.qidEnd;
  waiting.nCandles = std::max(waiting.nCandles, request.nCandles);
  return {"Request completely Expanded", true};
}

THistoryMerge MergeWithCurrent(DataSerieRequest& request, DataSerieRequest& current) {
  if (IsBatched(current)) {
    return MergeWithBatched(request, current,
                            {"New End inside Current Request", "New Added - Current",
                             "New Begin inside Current Request with End Over",
                             "New Begin inside Current Request with End Inside"});
  }
  // With 10 to 20 under way, 15 to 30 is cut to 20 to 30, and 5 to 15 to 5 to 10; 5 to 30 stays
  // whole, since it lacks something on both sides.
  const TRange range = RangeOf(current), wanted = RangeOf(request);
  if (!range.Overlaps(wanted)) return {};
  const bool fromBefore = wanted.qidBegin<range.qidBegin, beyond = wanted.qidEnd> range.qidEnd;
  if (!fromBefore && !beyond) return {"New Request completely inside current", true};
  if (!beyond) request.qidEnd = range.qidBegin;
  if (!fromBefore) request.qidBegin = range.qidEnd;
  return {"New Request completely expanded with current"};
}

}  // namespace kestro
