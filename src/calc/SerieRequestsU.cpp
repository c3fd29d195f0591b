/*
 * Orders the requests for series that wait for calculation and describes them for the log. Put
 * sorts each request in by ComesBefore, so Take only has to remove the front one. The list must
 * stay sorted by that same rule, as the binary search in Put relies on it.
 */
#include "calc/SerieRequestsU.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "records/IndicatorCatalogue.h"

namespace kestro {
namespace {

std::string PeriodText(const RequestSerieRec& request) {
  return "[" + request.qidStart.ToString() + " - " + request.qidEnd.ToString() + "]";
}

// Where a request stands among those that wait.
std::string QueuedText(const RequestSerieRec& request, size_t index, size_t count) {
  constexpr struct {
    const char *method, *type;
  } kinds[] = {{"DataSerie", "Quote"}, {"IndicatorDataSerie", "Indicator"}, {"AdjustmentData", "Adjustment"}};
  // The type is the index, so the rows must keep the order of TRequestSerieType, and a new type
  // needs a row.
  const auto& [method, type] = kinds[static_cast<size_t>(request.ReqType)];
  const bool isAdjustment = request.ReqType == TRequestSerieType::rstAdjustment;
  std::string text =
      fmt::format("TCalcDaemon.{}{}: [RequestCalc] | Type={} Request={} Priority={} Index={} Count={} | {}",
                  request.bRequest ? "Request" : "Unrequest", method, type, BoolToText(request.bRequest),
                  request.nPriority, index, count,
                  isAdjustment ? request.DataSerieID.AssetID.ToString() : request.DataSerieID.ToString());
  if (request.ReqType == TRequestSerieType::rstIndicator)
    text += " Indicator=" + GetIndicatorName(request.itpIndicator);
  return text;
}

}  // namespace

std::string RequestSerieRecToString(const RequestSerieRec& request) {
  std::string text = request.bRequest ? "[Request]" : "[Unrequest]";
  if (request.ReqType == TRequestSerieType::rstAdjustment) return text + " | [Adjustment]";
  text += " | " + request.DataSerieID.ToString();
  if (request.ReqType == TRequestSerieType::rstQuote) {
    return text + PeriodText(request) +
           " | [Serie] | ShowAfter=False Frequency=" + FrequencySerieUpdateToString(request.fsuFrequency);
  }
  if (!IsEmptyDate(request.qidStart.dtDate) || !IsEmptyDate(request.qidEnd.dtDate))
    text += PeriodText(request);
  text +=
      fmt::format(" | [Indicator] | {}{} MainID={}", IsInCatalogue(request.itpIndicator) ? "" : "NotFound ",
                  GetIndicatorName(request.itpIndicator), request.nID);
  if (request.AssetIndexer) text += " | Indexer: [" + request.AssetIndexer->IndexedAsset.ToString() + "]";
  return text;
}

bool ComesBefore(const RequestSerieRec& a, const RequestSerieRec& b) {
  // False sorts before true, so a request of priority 20 still precedes an unrequest of priority
  // 1. The parent counts for indicators only; the 0 leaves other requests of the same type and
  // priority equal.
  const auto key = [](const RequestSerieRec& request) {
    return std::tuple(!request.bRequest, request.nPriority, request.ReqType,
                      request.ReqType == TRequestSerieType::rstIndicator ? request.nParentID : 0);
  };
  return key(a) < key(b);
}

void TUrgentFirst::Put(RequestSerieRec request) {
  // The lower bound lies in front of equals: among priorities 5, 10, 10 a new 10 gets index 1.
  const auto place = std::ranges::lower_bound(m_Requests, request, ComesBefore);
  // Taken before the insertion, which invalidates the iterators of a deque.
  const auto index = place - m_Requests.begin();
  const auto added = m_Requests.insert(place, std::move(request));
  if (IsDeveloper()) LogKestro(QueuedText(*added, static_cast<size_t>(index), m_Requests.size()));
}

RequestSerieRec TUrgentFirst::Take() {
  // The queue must not be empty here.
  RequestSerieRec request = std::move(m_Requests.front());
  m_Requests.pop_front();
  return request;
}

void TUrgentFirst::TakeAll(std::vector<RequestSerieRec>& requests) {
  // Appends in order of urgency behind what the caller has already, and leaves the queue empty.
  std::ranges::move(std::exchange(m_Requests, {}), std::back_inserter(requests));
}

}  // namespace kestro
