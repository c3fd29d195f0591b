#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/TranslatorU.h"
#include "datafeed/IDataFeedRequests.h"
#include "info/EconomicCalendarDataTypesU.h"
#include "info/FinancialsDataTypesU.h"
#include "info/InsiderDataTypesU.h"
#include "info/ProfileDataTypesU.h"
#include "records/IconDataTypesU.h"
#include "records/NewsDataTypesU.h"
#include "records/NoticeRecords.h"
#include "records/ZerediDataTypesU.h"

// What the Info server and the data services behind it are asked for. The answers come to the windows of
// those who keep them.
namespace kestro {

KESTRO_TO_INFO(ChangeLanguage, TKestroLanguage, WM_INFO_CHANGE_LANGUAGE)
// The tickers in use, by which news are chosen.
KESTRO_TO_INFO(SendTickersListToInfo, std::vector<TAssetIdentifier>, WM_INFO_TICKERS)

KESTRO_TO_INFO(SendNpsAnswer, TNpsAnswer, WM_NPS_ANSWER)

// A file of this machine, for programs around the library. What comes from outside must never choose its
// path.
struct TInfoProxyFile {
  uint8_t nTipoLogID = 0;  // as what the server takes it
  std::string strPath;
};
KESTRO_TO_INFO(SendFileToInfoProxy, TInfoProxyFile, WM_SEND_LOG_FILE)

// ---- News
void RequestNewsHistory(IDataFeedRequests& feed, NewsHistoryRequestRec request, std::string_view a_strAgency);
KESTRO_TO_INFO(RequestNewsBody, NewsBodyRequestRec, WM_NEWS_BODY)
KESTRO_TO_INFO(RequestNewsAgencies, NewsAgenciesRequestRec, WM_NEWS_AGENCIES)
KESTRO_TO_INFO(SendSubscribeNewsAgency, NewsAgencySubscribeRec, WM_NEWS_SUBSCRIBE_AGENCY)

// ---- Configuration files of the user
KESTRO_TO_INFO(RequestProfileConfig, ProfileGetFileRequest, WM_PROFILE_GET_REQUEST)
inline void ContinueProfileRequestConfig(IDataFeedRequests& feed) {
  feed.TellInfo(WM_PROFILE_CONTINUE_GET_REQUEST);
}
KESTRO_TO_INFO(SendProfileConfig, ProfilePutFileRequest, WM_PROFILE_PUT_REQUEST)
KESTRO_TO_INFO(DeleteProfileConfig, ProfileDeleteFileRequest, WM_PROFILE_DELETE_REQUEST)
KESTRO_TO_INFO(RequestProfileHasFiles, ProfileHasFilesFileRequest, WM_PROFILE_HAS_FILES_REQUEST)
KESTRO_TO_INFO(RequestSubscriberProfiles, ProfileSubscribersRequest, WM_PROFILE_SUBSCRIBERS)
// The window that gets the answers; without one the service rests.
KESTRO_TO_INFO(RefreshProfileState, platform::WindowId, WM_PROFILE_REFRESH_STATE)

// ---- Calendars
KESTRO_TO_INFO(RequestCountriesList, CalendarCountriesListRec, WM_ECONCALENDAR_COUNTRIES_LIST)
KESTRO_TO_INFO(RequestEventsList, CalendarEventsRec, WM_ECONCALENDAR_EVENTS)
KESTRO_TO_INFO(RequestCryptoEventsList, CryptoCalendarEventsRec, WM_CRYPTOCALENDAR_EVENTS)
inline void RequestCalendarCategoriesList(IDataFeedRequests& feed) { feed.TellInfo(WM_CALENDAR_CATEGORIES); }
inline void RequestCryptoCalendarCategoriesList(IDataFeedRequests& feed) {
  feed.TellInfo(WM_CALENDAR_CATEGORIES_CRYPTO);
}
KESTRO_TO_INFO(RequestCalendarCryptoList, CalendarCryptoListRequestRec, WM_CRYPTOCALENDAR_CRYPTOS_LIST)

// ---- Assets and companies. Zeredi figures go by the ticker.
KESTRO_TO_INFO(RequestZerediARRGData, std::string, WM_REQUEST_ZEREDI_ARRG_DATA)
KESTRO_TO_INFO(RequestZerediATVSubscriber, TZerediATVSubscriberReq, WM_REQUEST_ZEREDI_ATV_SUBSCRIBER)
KESTRO_TO_INFO(RequestZerediATVHistoryData, std::string, WM_REQUEST_ZEREDI_ATV_HISTORY_DATA)
KESTRO_TO_INFO(FinancialsBasicDataRequest, TBasicFinancialsDataRec, WM_FINANCIALS_BASIC_DATA)
KESTRO_TO_INFO(FinancialsFullDataRequest, TFullFinancialsDataRec, WM_FINANCIALS_FULL_DATA)
// False, and nothing is sent, while the Info server is not connected.
bool RequestServerIconInfo(IDataFeedRequests& feed, std::string_view strTicker, TIconType nType,
                           TIconFormat nFormat, TIconDimension nDimensions, TIconTheme nTheme);
KESTRO_TO_INFO(RequestServerIconFile, TServerIconFileData, WM_SERVER_ICON_FILE)

// ---- Insiders
KESTRO_TO_INFO(SubsUnsSubscribeInsiderInformation, TSubsInsiderInformation, WM_SUBSCRIBE_INSIDER_INFORMATION)
KESTRO_TO_INFO(RequestInsiderInformation, TInsiderInformationRequest, WM_REQUEST_INSIDER_INFORMATION)
KESTRO_TO_INFO(RequestInsiderRanking, TInsiderRankingRequest, WM_REQUEST_INSIDER_RANKING)
KESTRO_TO_INFO(RequestInsiderScreening, TInsiderServerScreening, WM_REQUEST_INSIDER_SCREENING)
KESTRO_TO_INFO(SendInsiderAlarmUpdate, TInsiderServerAlarm, WM_REQUEST_INSIDER_ALARM)
KESTRO_TO_INFO(RequestInsiderAlarmSummary, TInsiderServerSummary, WM_REQUEST_INSIDER_SUMMARY)

}  // namespace kestro
