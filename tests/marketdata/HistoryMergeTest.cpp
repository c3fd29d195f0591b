/*
 * Checks, with tables of small day numbers, how a newly wanted history request is combined with
 * another that is waiting or under way. Each row is turned into two real requests, merged, and
 * turned back into days for the comparison. The outcome is that the other request covers the
 * wanted one, that the wanted one goes by itself, or that it waits for the other.
 */
#include <gtest/gtest.h>

#include <ostream>

#include "marketdata/HistoryMergeU.h"

namespace kestro {
namespace {

// Days; 0 is an open end.
struct TDays {
  int begin, end;
  bool operator==(const TDays&) const = default;
};
// Googletest finds this operator through the namespace of TDays, so it has to stay in the same one
// for failures to print readable days.
std::ostream& operator<<(std::ostream& out, const TDays& days) {
  return out << days.begin << " to " << days.end;
}

constexpr int kFirst = 45'000;
// Day 3 becomes the date 45003, but 0 is left unshifted, since date 0 is what marks an open end.
// DaysOf undoes both.
TQuoteIdentifier Day(int day) { return {day ? kFirst + day : 0.0, 0}; }
TDays DaysOf(const DataSerieRequest& request) {
  const auto day = [](const TQuoteIdentifier& quote) {
    return quote.dtDate == 0 ? 0 : static_cast<int>(quote.dtDate) - kFirst;
  };
  return {day(request.qidBegin), day(request.qidEnd)};
}
DataSerieRequest Request(TDays days, int32_t candles, bool batched = false) {
  DataSerieRequest request{.qidBegin = Day(days.begin), .qidEnd = Day(days.end), .nCandles = candles};
  request.qidOriginalEnd = request.qidEnd;
  // Having the list at all, even empty, is what makes this a download in batches.
  if (batched) request.lstBatches.emplace();
  return request;
}

enum class TFate { Covered, Goes, Waits };
// For Covered rows wantedAfter stays empty, because Check does not look at a wanted request that
// is dropped.
struct TCase {
  TDays other, wanted;
  TFate fate;
  TDays otherAfter, wantedAfter;
};

// A row names the other request first, while the merge functions take the wanted one first. Only
// the other one can be in batches here.
void Check(const std::vector<TCase>& cases, THistoryMerge (*merge)(DataSerieRequest&, DataSerieRequest&),
           bool batched) {
  for (const TCase& row : cases) {
    const std::string name = testing::PrintToString(row.other) + " and " + testing::PrintToString(row.wanted);
    DataSerieRequest other = Request(row.other, 10, batched), wanted = Request(row.wanted, 20);
    const bool covered = merge(wanted, other).bCovered;
    // The wait flag counts only when the request is not covered.
    EXPECT_EQ(covered ? TFate::Covered : wanted.bWaitOthers ? TFate::Waits : TFate::Goes, row.fate) << name;
    EXPECT_EQ(DaysOf(other), row.otherAfter) << name;
    if (!covered) {
      EXPECT_EQ(DaysOf(wanted), row.wantedAfter) << name;
    }
  }
}

// A request that has not been sent can still be widened: 3 to 9 and 1 to 5 become one request for
// 1 to 9. Ranges that do not touch, such as 1 to 3 and 5 to 7, stay apart.
TEST(HistoryMerge, WaitingRequestsGrow) {
  Check(
      {
          {{1, 5}, {3, 9}, TFate::Covered, {1, 9}, {}},
          {{3, 9}, {1, 5}, TFate::Covered, {1, 9}, {}},
          {{3, 5}, {1, 0}, TFate::Covered, {1, 0}, {}},
          {{3, 0}, {1, 5}, TFate::Covered, {1, 0}, {}},
          {{3, 0}, {5, 7}, TFate::Covered, {3, 0}, {}},
          {{1, 3}, {5, 0}, TFate::Goes, {1, 3}, {5, 0}},
          {{5, 7}, {1, 3}, TFate::Goes, {5, 7}, {1, 3}},
      },
      MergeWithWaiting, false);
}

// A request under way keeps its range, so the wanted one is cut instead: with 3 to 9 on its way, 1
// to 5 shrinks to 1 to 3. If it sticks out on both sides, as 1 to 9 does around 3 to 5, it is
// asked for whole.
TEST(HistoryMerge, OnlyWhatTheCurrentRequestLacksIsAskedFor) {
  Check(
      {
          {{1, 9}, {3, 5}, TFate::Covered, {1, 9}, {}},
          {{3, 0}, {5, 0}, TFate::Covered, {3, 0}, {}},
          {{3, 9}, {1, 5}, TFate::Goes, {3, 9}, {1, 3}},
          {{1, 5}, {3, 9}, TFate::Goes, {1, 5}, {5, 9}},
          {{1, 5}, {3, 0}, TFate::Goes, {1, 5}, {5, 0}},
          {{3, 0}, {1, 5}, TFate::Goes, {3, 0}, {1, 3}},
          {{3, 5}, {1, 9}, TFate::Goes, {3, 5}, {1, 9}},
          {{1, 3}, {5, 9}, TFate::Goes, {1, 3}, {5, 9}},
      },
      MergeWithCurrent, false);
}

// A batched download can be extended towards earlier days even while it runs, so 3 to 9 takes in 1
// to 7 and becomes 1 to 9. It cannot take later days: 5 to 12 keeps 9 to 12 and waits. Both merge
// functions must agree on this.
TEST(HistoryMerge, DownloadsInBatchesTakeWhatIsBeforeThem) {
  const std::vector<TCase> cases = {
      {{3, 9}, {5, 7}, TFate::Covered, {3, 9}, {}},       {{3, 9}, {1, 7}, TFate::Covered, {1, 9}, {}},
      {{3, 0}, {1, 0}, TFate::Covered, {1, 0}, {}},       {{3, 9}, {5, 12}, TFate::Waits, {3, 9}, {9, 12}},
      {{3, 9}, {5, 0}, TFate::Waits, {3, 9}, {9, 0}},     {{3, 9}, {1, 0}, TFate::Waits, {3, 9}, {1, 0}},
      {{3, 9}, {11, 12}, TFate::Waits, {3, 9}, {11, 12}},
  };
  Check(cases, MergeWithWaiting, true);
  Check(cases, MergeWithCurrent, true);
}

}  // namespace
}  // namespace kestro
