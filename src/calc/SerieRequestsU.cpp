#include "calc/SerieRequestsU.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>

#include "core/KestroDateUtils.h"

namespace kestro {
namespace {

std::string PeriodText(const RequestSerieRec& request) {
  return "[" + request.qidStart.ToString() + " - " + request.qidEnd.ToString() + "]";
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
  text += " | [Indicator] | " + std::to_string(static_cast<int>(request.itpIndicator)) +
          " MainID=" + std::to_string(request.nID);
  if (request.AssetIndexer) text += " | Indexer: [" + request.AssetIndexer->IndexedAsset.ToString() + "]";
  return text;
}

bool ComesBefore(const RequestSerieRec& a, const RequestSerieRec& b) {
  const auto key = [](const RequestSerieRec& request) {
    return std::tuple(!request.bRequest, request.nPriority, request.ReqType,
                      request.ReqType == TRequestSerieType::rstIndicator ? request.nParentID : 0);
  };
  return key(a) < key(b);
}

void TUrgentFirst::Put(RequestSerieRec request) {
  m_Requests.insert(std::ranges::lower_bound(m_Requests, request, ComesBefore), std::move(request));
}

RequestSerieRec TUrgentFirst::Take() {
  RequestSerieRec request = std::move(m_Requests.front());
  m_Requests.pop_front();
  return request;
}

void TUrgentFirst::TakeAll(std::vector<RequestSerieRec>& requests) {
  std::ranges::move(std::exchange(m_Requests, {}), std::back_inserter(requests));
}

}  // namespace kestro
