#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/MessageUtilsU.h"
#include "records/DataSerieRecords.h"
#include "records/LanguageDataTypesU.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/MarketDataRecords.h"

namespace kestro {

enum class IndicatorType : uint16_t;

enum class TRequestSerieType : uint8_t { rstQuote, rstIndicator, rstAdjustment };

// Somebody wants a series, or needs it no more.
struct RequestSerieRec {
  TRequestSerieType ReqType{};
  bool bRequest = true;
  TDataSerieIdentifier DataSerieID;
  int32_t nID = -1;  // of the indicator, from here to its parameters
  IndicatorType itpIndicator{};
  std::vector<ParamRec> lstParam = {};
  std::optional<TAssetIndexer> AssetIndexer = {};
  TQuoteIdentifier qidStart = {}, qidEnd = {};
  int64_t nTimeStamp = 0;   // when it was made (HighResNowNs)
  uint32_t nPriority = 10;  // the smallest comes first
  TFrequencySerieUpdate fsuFrequency{};
  int64_t nParentID = 0;  // of the request that needs this indicator
};
std::string RequestSerieRecToString(const RequestSerieRec& request);

// What is asked for comes before what is given back, then the priority counts.
bool ComesBefore(const RequestSerieRec& a, const RequestSerieRec& b);

// For a TJobQueue that hands out the most urgent request first, of equal ones the newest.
class TUrgentFirst {
 public:
  static constexpr std::string_view kClass = "TMessageQueueHandler<T>";

  void Put(RequestSerieRec request);
  void Put(std::vector<RequestSerieRec>&& requests) {
    for (RequestSerieRec& request : requests) Put(std::move(request));
  }
  RequestSerieRec Take();
  void TakeAll(std::vector<RequestSerieRec>& requests);
  template <class Predicate>
  std::vector<RequestSerieRec> RemoveIf(Predicate&& isUnwanted) {
    std::vector<RequestSerieRec> removed;
    std::erase_if(m_Requests, [&](RequestSerieRec& request) {
      if (!isUnwanted(std::as_const(request))) return false;
      removed.push_back(std::move(request));
      return true;
    });
    return removed;
  }
  size_t Size() const { return m_Requests.size(); }
  bool Empty() const { return m_Requests.empty(); }

 private:
  std::deque<RequestSerieRec> m_Requests;
};
using TSerieRequests = TJobQueue<RequestSerieRec, TUrgentFirst>;

}  // namespace kestro
