#include <gtest/gtest.h>

#include "info/InfoRequests.h"
#include "support/RecordingFeed.h"

namespace kestro {
namespace {

using test::TRecordingFeed;

const test::TOperation kRequests[] = {
    SENDS("Info", 1355, TInfoProxyFile, SendFileToInfoProxy(feed, {})),
    SENDS("Info", 1527, NewsHistoryRequestRec, RequestNewsHistory(feed, {}, "Agency")),
    SENDS("Info", 1528, NewsBodyRequestRec, RequestNewsBody(feed, {})),
    SENDS("Info", 1529, NewsAgenciesRequestRec, RequestNewsAgencies(feed, {})),
    SENDS("Info", 1535, NewsAgencySubscribeRec, SendSubscribeNewsAgency(feed, {})),
    SENDS("Info", 1536, std::vector<TAssetIdentifier>, SendTickersListToInfo(feed, {})),
    SENDS("Info", 1622, platform::WindowId, RefreshProfileState(feed, 7)),
    SENDS("Info", 1623, ProfileGetFileRequest, RequestProfileConfig(feed, {})),
    SENDS("Info", 1624, void, ContinueProfileRequestConfig(feed)),
    SENDS("Info", 1625, ProfilePutFileRequest, SendProfileConfig(feed, {})),
    SENDS("Info", 1626, ProfileDeleteFileRequest, DeleteProfileConfig(feed, {})),
    SENDS("Info", 1675, ProfileHasFilesFileRequest, RequestProfileHasFiles(feed, {})),
    SENDS("Info", 1677, ProfileSubscribersRequest, RequestSubscriberProfiles(feed, {})),
    SENDS("Info", 1871, CalendarCountriesListRec, RequestCountriesList(feed, {})),
    SENDS("Info", 1872, CalendarEventsRec, RequestEventsList(feed, {})),
    SENDS("Info", 1873, CryptoCalendarEventsRec, RequestCryptoEventsList(feed, {})),
    SENDS("Info", 1874, void, RequestCalendarCategoriesList(feed)),
    SENDS("Info", 1875, void, RequestCryptoCalendarCategoriesList(feed)),
    SENDS("Info", 1877, CalendarCryptoListRequestRec, RequestCalendarCryptoList(feed, {})),
    SENDS("Info", 1880, TBasicFinancialsDataRec, FinancialsBasicDataRequest(feed, {})),
    SENDS("Info", 1881, TFullFinancialsDataRec, FinancialsFullDataRequest(feed, {})),
    SENDS("Info", 1884, TNpsAnswer, SendNpsAnswer(feed, {})),
    SENDS("Info", 1885, std::string, RequestZerediARRGData(feed, "PETR4")),
    SENDS("Info", 1886, TZerediATVSubscriberReq, RequestZerediATVSubscriber(feed, {})),
    SENDS("Info", 1888, std::string, RequestZerediATVHistoryData(feed, "PETR4")),
    SENDS("Info", 1902, TServerIconFileData, RequestServerIconInfo(feed, "PETR4", {}, {}, {}, {})),
    SENDS("Info", 1903, TServerIconFileData, RequestServerIconFile(feed, {})),
    SENDS("Info", 1909, TKestroLanguage, ChangeLanguage(feed, TKestroLanguage::EN_US)),
    SENDS("Info", 2049, TSubsInsiderInformation, SubsUnsSubscribeInsiderInformation(feed, {})),
    SENDS("Info", 2050, TInsiderInformationRequest, RequestInsiderInformation(feed, {})),
    SENDS("Info", 2051, TInsiderRankingRequest, RequestInsiderRanking(feed, {})),
    SENDS("Info", 2052, TInsiderServerScreening, RequestInsiderScreening(feed, {})),
    SENDS("Info", 2053, TInsiderServerAlarm, SendInsiderAlarmUpdate(feed, {})),
    SENDS("Info", 2054, TInsiderServerSummary, RequestInsiderAlarmSummary(feed, {})),
};

TEST(InfoRequests, EachSendsItsMessageWithItsRecord) {
  TRecordingFeed feed;
  test::ExpectEachIsSent(feed, kRequests);
}

TEST(InfoRequests, IconsAreAskedForOnlyWhileConnected) {
  TRecordingFeed feed;
  feed.m_InfoState = TConnectionState::csDisconnected;
  EXPECT_FALSE(RequestServerIconInfo(feed, "PETR4", {}, {}, {}, {}));
  EXPECT_TRUE(feed.Take().empty());
}

}  // namespace
}  // namespace kestro
