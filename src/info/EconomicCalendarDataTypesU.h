#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/TranslatorU.h"
#include "platform/Thread.h"

// The calendars of economic and of crypto events: requests and what answers them.
namespace kestro {

// The window that shows calendars; 0 while there is none. It gets the answers by the numbers of the requests.
inline constinit std::atomic<platform::WindowId> g_CalendarManagerHandle{0};

enum class TImpact : uint8_t {
  tiAll,
  tiLow,
  tiMedium,
  tiHigh,
  tiConfirmed,
  tiHot,
  tiTrending,
  tiSignificant
};

struct CalendarEventsRec {
  std::vector<int32_t> lstCalendarID;  // who asked; -1 alone: the answer is for all calendars
  TImpact nRelevance{};
  TDateTime dtStart = 0, dtEnd = 0;
  TKestroLanguage plLanguage{};
  std::vector<std::string> lstCountryCodes;  // of two letters; none: the major economies
  std::vector<uint8_t> lstCategories;
};
std::string CalendarEventsRequestToStr(const CalendarEventsRec& request);
bool SameCalendarEvents(const CalendarEventsRec& a, const CalendarEventsRec& b);  // whoever asks

struct EconCalendarEventRec {
  TDateTime dtDate = 0;
  bool bCanConvertDate = false;  // false: a day without a time
  int32_t nRelevance = 0;
  std::string strCountry, strEvent, strActual, strPrevious, strForecast, strTEForecast;
  uint8_t efFeeling = 1;
  std::vector<uint8_t> lstCategoriesIDs;
};

struct EconCalendarEvents {
  std::vector<EconCalendarEventRec> lstEvents;
  std::vector<int32_t> lstCalendarID;  // as in the request
};

struct CryptoCalendarEventsRec {
  int32_t nCalendarID = 0;
  TKestroLanguage plLanguage{};
  TDateTime dtStart = 0, dtEnd = 0;
  std::string strCoins;
  std::vector<uint8_t> lstCategoriesIDs;
};
std::string CryptoCalendarEventsRequestToStr(const CryptoCalendarEventsRec& request);

struct CryptoCalendarEventRec {
  int32_t nVersion = 0;
  TDateTime dtCreation = 0, dtDate = 0;
  bool bCanOccurBefore = false, bConfirmed = false;
  int64_t nID = 0;
  std::string strTitle, strDescription, strProof, strSource, strOSource;
  double sConfidence = 0;
  int32_t nVotes = 0;
  bool bIsHot = false, bIsTrending = false, bIsSignificant = false;
  int32_t nHotIndex = 0, nTrendingIndex = 0, nSignificantIndex = 0;
  int32_t nRelevance = 0;  // 1 to 3
  std::string strCoins;
  std::vector<uint8_t> lstCategoriesIDs;
};

struct CalendarCountriesListRec {
  int32_t nCalendarID = 0;
  TDateTime dtDate = 0;
};
std::string CalendarCountriesRequestToStr(const CalendarCountriesListRec& request);

struct EconCalendarCountryRec {
  std::string strCode, strPTName, strENName;
  bool bChecked = false;
};

struct CalendarCategoryRec {
  uint8_t nID = 0;
  std::string strName;
};

struct CalendarCryptoListRequestRec {
  int32_t nID = 0, nMinRank = 0, nMaxRank = 0;
};

struct CalendarCryptoRec {
  std::string strCoinID, strName, strSymbol;
  int32_t nRank = 0;
};

}  // namespace kestro
