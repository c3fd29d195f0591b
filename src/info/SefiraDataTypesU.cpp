/*
 * Turns a pending Sefira request into one line of text for the logs. SefiraDataRequestToStr visits
 * the variant in pData with TDataText, which has one overload per kind of data, and appends the
 * request's number and sent state. SefiraRequestTypeToStr names the bare type without its data.
 * Nothing here changes a request or keeps state.
 */
#include "info/SefiraDataTypesU.h"

#include "records/RecordText.h"

namespace kestro {
namespace {

using enum TSefiraRequestType;

// Generic so that basic and full financial records share it: both carry AssetID and the two dates,
// of which just the years are shown.
std::string FinancialsText(const auto& data) {
  return RecordText(data.AssetID.ToString(), " : ", YearOfDate(data.dtFromYear), " - ",
                    YearOfDate(data.dtToYear));
}

struct TDataText {
  // Needed because ZerediARRG data and ZerediATV history both carry a plain string, so the variant
  // alone cannot tell them apart.
  TSefiraRequestType artType;

  // Requests without data, such as the calendar categories, end up here.
  std::string operator()(std::monostate) const { return "[Unknown]"; }
  // With artZerediARRGData and "ABCD" this gives "[ZerediARRGData] | strTicker= ABCD"; a string
  // under another type is labelled as ATV history.
  std::string operator()(const std::string& ticker) const {
    return (artType == artZerediARRGData ? "[ZerediARRGData] | strTicker= " : "[ZerediATVHistory] | ") +
           ticker;
  }
  std::string operator()(const TBasicFinancialsDataRec& data) const {
    return "[FinancialBasicData] | " + FinancialsText(data);
  }
  std::string operator()(const TFullFinancialsDataRec& data) const {
    return "[FinancialFullData] | " + FinancialsText(data) + " | " +
           FinancialsFrequencyToStr(data.fftFrequencyType) + " " +
           FinancialsReportTypeToStr(data.fttReportType);
  }
  std::string operator()(const CalendarEventsRec& data) const {
    return "[EconomicCalendarEventsData] | " + CalendarEventsRequestToStr(data);
  }
  std::string operator()(const CryptoCalendarEventsRec& data) const {
    return "[CryptoCalendarEventsData] | " + CryptoCalendarEventsRequestToStr(data);
  }
  std::string operator()(const CalendarCountriesListRec& data) const {
    return "[EconomicCalendarECountriesData] | " + CalendarCountriesRequestToStr(data);
  }
  std::string operator()(const TServerIconFileData& data) const {
    return "[PAssetIconFileData] | " + data.ToString();
  }
  std::string operator()(const TZerediATVSubscriberReq& data) const {
    return RecordText("[ZerediATVSubscriber] | strTicker=", data.strTicker,
                      " | Subscribe= ", data.bSubscribe);
  }
  std::string operator()(const TInsiderInformationRequest& data) const {
    return "[InsiderHistory] | " + data.ToString();
  }
  std::string operator()(const TSubsInsiderInformation& data) const {
    return "[InsiderSubscribe] | " + data.ToString();
  }
  std::string operator()(const TInsiderRankingRequest& data) const {
    return "[InsiderRanking] | " + data.ToString();
  }
  std::string operator()(const TInsiderServerAlarm& data) const {
    return "[InsiderAlarm] | " + InsiderAlarmRequestToStr(data);
  }
  std::string operator()(const TInsiderServerSummary& data) const {
    return "[InsiderSummary] | LastUpdate: " + DateTimeToStr(data.dtLastUpdate);
  }
  std::string operator()(const TInsiderServerScreening& data) const {
    return "[InsiderScreening] | " + InsiderScreeningRequestToStr(data);
  }
};

}  // namespace

std::string SefiraRequestTypeToStr(TSefiraRequestType type) {
  // The numbers repeat the values of TSefiraRequestType by hand, so a change to the enum has to be
  // made here too.
  constexpr TCodeName kNames[] = {{1, "artFinancialBasic"},         {2, "artFinancialFull"},
                                  {3, "artEconomicCalendarEvents"}, {4, "artEconomicCalendarCountries"},
                                  {5, "artServerIconInfo"},         {6, "artServerIconFile"},
                                  {12, "artZerediARRGData"},        {13, "artZerediATVSubscriber"},
                                  {15, "artZerediATVHistory"},      {16, "artInsiderHistory"},
                                  {17, "artInsiderSubscribe"},      {18, "artInsiderRanking"}};
  return CodeToName(kNames, type, "frtUnknown");
}

std::string SefiraDataRequestToStr(const TSefiraDataRequest& request) {
  // std::visit needs an overload for each alternative, so a new kind of data in TSefiraRequestData
  // also needs one in TDataText.
  return std::visit(TDataText{request.artType}, request.pData) +
         RecordText(" | RequestID=", request.nRequestID, " Sent=", request.bSent);
}

}  // namespace kestro
