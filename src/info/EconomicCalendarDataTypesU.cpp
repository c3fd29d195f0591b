#include "info/EconomicCalendarDataTypesU.h"

#include <fmt/ranges.h>

#include <tuple>

#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

namespace kestro {

static std::string CalendarIDsToStr(const std::vector<int32_t>& ids) {
  return ids.size() > 10 ? "Total Calendars: " + std::to_string(ids.size())
                         : fmt::format("{}", fmt::join(ids, ", "));
}

std::string CalendarEventsRequestToStr(const CalendarEventsRec& request) {
  return RecordText("CalendarID=", CalendarIDsToStr(request.lstCalendarID), " Relevance=", request.nRelevance,
                    " DateStart=", DateToLogString(request.dtStart),
                    " DateEnd=", DateToLogString(request.dtEnd),
                    " Language=", LanguageToCode(request.plLanguage),
                    " CountryCodes=", fmt::format("{}", fmt::join(request.lstCountryCodes, ",")));
}

bool SameCalendarEvents(const CalendarEventsRec& a, const CalendarEventsRec& b) {
  const auto filter = [](const CalendarEventsRec& request) {
    return std::tie(request.nRelevance, request.dtStart, request.dtEnd, request.plLanguage,
                    request.lstCountryCodes, request.lstCategories);
  };
  return filter(a) == filter(b);
}

std::string CryptoCalendarEventsRequestToStr(const CryptoCalendarEventsRec& request) {
  return RecordText("DateStart=", DateToLogString(request.dtStart),
                    " DateEnd=", DateToLogString(request.dtEnd),
                    "Language=", LanguageToCode(request.plLanguage), " Coins=", request.strCoins);
}

std::string CalendarCountriesRequestToStr(const CalendarCountriesListRec& request) {
  return RecordText("CalendarID=", request.nCalendarID, " Date=", DateToLogString(request.dtDate));
}

}  // namespace kestro
