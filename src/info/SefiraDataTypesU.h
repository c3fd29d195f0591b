#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "info/EconomicCalendarDataTypesU.h"
#include "info/FinancialsDataTypesU.h"
#include "info/InsiderDataTypesU.h"
#include "records/IconDataTypesU.h"
#include "records/ZerediDataTypesU.h"

namespace kestro {

// As the Sefira service numbers them. Crypto events share the number of the economic ones, in another
// message.
enum class TSefiraRequestType : int16_t {
  artCryptoCalendarEvents = -3,
  artFinancialBasic = 1,
  artFinancialFull = 2,
  artEconomicCalendarEvents = 3,
  artEconomicCalendarCountries = 4,
  artServerIconInfo = 5,
  artServerIconFile = 6,
  artCryptoCalendarCategories = 7,
  artCalendarCategories = 11,
  artZerediARRGData = 12,
  artZerediATVSubscriber = 13,
  artZerediATVHistory = 15,
  artInsiderHistory = 16,
  artInsiderSubscribe = 17,
  artInsiderRanking = 18,
  artInsiderAlarm = 19,
  artInsiderSummary = 20,
  artInsiderScreening = 21,
};
std::string SefiraRequestTypeToStr(TSefiraRequestType type);

// What is asked for; a text is a ticker.
using TSefiraRequestData =
    std::variant<std::monostate, std::string, TBasicFinancialsDataRec, TFullFinancialsDataRec,
                 CalendarEventsRec, CryptoCalendarEventsRec, CalendarCountriesListRec, TServerIconFileData,
                 TZerediATVSubscriberReq, TInsiderInformationRequest, TSubsInsiderInformation,
                 TInsiderRankingRequest, TInsiderServerAlarm, TInsiderServerSummary, TInsiderServerScreening>;

struct TSefiraDataRequest {
  int32_t nRequestID = 0;
  TSefiraRequestType artType{};
  TSefiraRequestData pData;
  std::string strFrame;
  bool bSent = false;
};
std::string SefiraDataRequestToStr(const TSefiraDataRequest& request);

// The frame that carries the request; empty when it would be too long.
std::string BuildSefiraFrame(const TSefiraDataRequest& request);
std::string BuildCoinListFrame(const CalendarCryptoListRequestRec& request);

}  // namespace kestro
