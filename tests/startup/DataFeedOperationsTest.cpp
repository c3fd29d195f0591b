/*
 * Checks how calls on the data feed become messages: which client gets them, under which number
 * and with what record. Tables pair a call with the message expected of it, and TRecordingFeed
 * runs such a call and keeps what comes out. Other tests use a whole TScene with its login, or
 * look at what an operation fills in, holds back or splits up. Several of them hook into the
 * global test::g_OnClientMessage and clear it again before the things that it refers to are gone.
 * The last test drives the ticker repository through the same recording feed.
 */
#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <semaphore>

#include "core/ComponentStatisticWriterU.h"
#include "core/KestroDateUtils.h"
#include "records/CorporateEventRecords.h"
#include "records/LumeranRequestRecords.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/MarketRequestRecords.h"
#include "records/ReplayRecords.h"
#include "startup/ITickerInfoRepoManager.h"
#include "startup/Scene.h"
#include "support/IdleDataFeed.h"

namespace kestro {
namespace {

using test::RunOnThread;
using test::TScene;
using test::WaitFor;

// A mark that follows a call through the client. Its number must differ from those of the
// operations, since the hook swallows it without keeping a letter.
constexpr uint32_t kEndOfCall = 1;

// Stands in for the clients of all servers and keeps what is handed to them.
class TRecordingFeed final : public test::TIdleDataFeed {
 public:
  struct TLetter {
    // "Info", "Krell", or how it went to a market-data client: "F" to that of the exchange, made when there
    // is none; "F?" only if there is one; "*" to all.
    std::string strTo;
    // Moved out of the hook's argument, so the record stays in here until a test takes it out with
    // Take<Record>().
    platform::Message Message;
  };

  // The hook has to be in place before the client starts, as the client's messages reach m_Letters
  // only through it. It answers true to all of them, the mark included.
  TRecordingFeed() {
    test::g_OnClientMessage = [this](const std::string&, platform::Message& message) {
      // The mark was requested behind the call's own messages, so when it arrives these are all in
      // m_Letters and Deliver may go on.
      if (message.id == kEndOfCall) {
        m_EndOfCall.release();
      } else {
        // m_strRoad still names the way of the current call, because Deliver changes it only after
        // the mark of the call before has come.
        m_Letters.push_back({m_strRoad, std::move(message)});
      }
      return true;
    };
    m_Client.emplace(0, nullptr, BrevantiServiceType::Lumeran, TConnectionMode::cmDefault, 0);
    m_Client->Start();
  }
  ~TRecordingFeed() {
    // The client goes first: the hook holds this object's address and must stay in place for as
    // long as the client can still call it.
    m_Client.reset();
    test::g_OnClientMessage = nullptr;
  }

  // Empties the list as it hands it over, so a call answers only with what was sent since the one
  // before.
  std::vector<TLetter> Take() { return std::exchange(m_Letters, {}); }
  // Logged in unless a test says otherwise. RequestServerIconInfo, for one, sends nothing and
  // answers false while this is csDisconnected.
  TConnectionState m_InfoState = TConnectionState::csConnectedLogged;
  TServerExchanges m_arExchanges;  // of the login

  // Info and Krell get finished messages, so these are kept at once, without the client and the
  // mark that a TLumeranCall needs.
  void TellInfo(platform::Message request) override { m_Letters.push_back({"Info", std::move(request)}); }
  void TellKrell(platform::Message request) override { m_Letters.push_back({"Krell", std::move(request)}); }
  bool HasKrellClient() const override { return true; }
  TConnectionState GetInfoState() const override { return m_InfoState; }
  TServerExchangeRec GetExchange(uint8_t exchange) const override {
    return FindServerExchange(m_arExchanges, exchange);
  }
  // The road is the exchange as text: a request with 'F' is kept under "F", and the same one
  // through TellLumeran under "F?".
  void RequestFromLumeran(const TServerRequest& request, TLumeranCall call) override {
    Deliver(ExchangeToStr(request.nExchange), call);
  }
  void TellLumeran(const TServerRequest& request, const TLumeranCall& call) override {
    Deliver(ExchangeToStr(request.nExchange) + "?", call);
  }
  void TellAllLumerans(const TLumeranCall& call) override { Deliver("*", call); }

 private:
  // A TLumeranCall is code that runs against a client, and its messages show up only at the hook.
  // So this runs it on m_Client, sends the mark behind it and waits for the mark. A call that
  // sends nothing ends the same way, with no letter, and one that sends several has them all kept
  // under one road.
  void Deliver(const std::string& road, const TLumeranCall& call) {
    m_strRoad = road;
    call(*m_Client);
    m_Client->Request(kEndOfCall);
    m_EndOfCall.acquire();
  }

  std::vector<TLetter> m_Letters;
  std::string m_strRoad;
  // Binary is enough, as Deliver waits for each mark before it can send the next.
  std::binary_semaphore m_EndOfCall{0};
  // Optional, so that the constructor can set the hook before the client exists and the destructor
  // can end the client before the hook goes.
  std::optional<test::TFakeClient<TCustomLumeranClient>> m_Client;
};

// One operation, called with some arguments, and the one message that it sends.
struct TOperation {
  // Written as in TLetter::strTo.
  const char* strTo;
  uint32_t nMessage;
  // Holds<Record> for the record that the entry names.
  bool (*HasRecord)(platform::Message&);
  // A plain function pointer, so the call can use constants and globals such as kAsset but capture
  // nothing.
  void (*Call)(IDataFeedManager&);
  const char* strCall;
};

template <class Record>
bool Holds(platform::Message& message) {
  // With void as the record, the message must come without a payload. Otherwise Take has to find a
  // Record in it, and a null answer fails the entry.
  if constexpr (std::is_void_v<Record>) {
    return !message.payload;
  } else {
    return message.Take<Record>() != nullptr;
  }
}

// Its exchange 'F' is what makes the market-data entries with kAsset or kTrades expect "F" or
// "F?".
const TAssetIdentifier kAsset{"WINFUT", 'F', 0};
const TDataSerieIdentifier kTrades = TDataSerieIdentifier::CreateTrade(kAsset);

// The call may contain commas, since they stand inside its parentheses. A Record with a comma
// between template arguments would be split in two and needs an alias. #call keeps the text of the
// call, to be shown when a check of it fails.
#define SENDS(to, number, Record, call)                                         \
  TOperation {                                                                  \
    to, number, Holds<Record>, [](IDataFeedManager& feed) { feed.call; }, #call \
  }

// Both the recording feed and a whole scene run through this table, and the scene counts on one
// message per entry. Where two calls share a number and a record, such as subscribing and
// unsubscribing with 1522 or 1588, the entries cannot tell them apart: they check the type of the
// record and not its fields.
const TOperation kKrellOperations[] = {
    SENDS("Krell", 1206, KrellNewOrderRec, RoteamentoSendOrder({})),
    SENDS("Krell", 1207, TSendBoletaDireta, RoteamentoBoletaDireta({})),
    SENDS("Krell", 1215, KrellOrderCancelRec, RoteamentoSendOrderCancel({})),
    SENDS("Krell", 1216, KrellNewOrderRec, RoteamentoSendOrderChange({})),
    SENDS("Krell", 1217, KrellOrderHistoryRec, RoteamentoOrderHistory({})),
    SENDS("Krell", 1218, KrellTradeHistoryRec, RoteamentoTradeHistory({})),
    SENDS("Krell", 1223, KrellPositionRequest, RoteamentoRequestPositions(TBrokerID{1}, true, TMessageID{2})),
    SENDS("Krell", 1224, KrellPositionCurrencyRequest, RoteamentoCurrencyPosition({})),
    SENDS("Krell", 1225, KrellPairPositionRequest, RoteamentoRequestPairPosition({})),
    SENDS("Krell", 1226, KrellOrderHistoryRec, RoteamentoRequestOrderChecksum({})),
    SENDS("Krell", 1228, KrellTradeHistoryRec, RoteamentoRequestTradeChecksum({})),
    SENDS("Krell", 1230, KrellOrderHistoryRec, RoteamentoIncreaseHistoryPriority({})),
    SENDS("Krell", 1231, KrellOrderHistoryRec, RoteamentoRemoveHistoryRequest({})),
    SENDS("Krell", 1232, KrellOrderEventHistoryRec, RoteamentoEventHistory({})),
    SENDS("Krell", 1234, KrellPasswordChangeRequestRec, RoteamentoSendPasswordChange({})),
    SENDS("Krell", 1240, KrellNotasListRequestRec, RoteamentoRequestNotasList({})),
    SENDS("Krell", 1242, KrellNotasRequestRec, RoteamentoRequestNota({})),
    SENDS("Krell", 1244, KrellNotasRequestRec, RoteamentoRequestExtratoCC({})),
    SENDS("Krell", 1268, KrellReplayRequest, KrellRequestReplay({})),
    SENDS("Krell", 1305, KrellBalanceRequestRec, RoteamentoRequestBalance({})),
    SENDS("Krell", 1308, KrellProventosRequestRec, RoteamentoRequestProventos({})),
    SENDS("Krell", 1310, KrellCorretagemRequestRec, RoteamentoRequestCorretagem({})),
    SENDS("Krell", 1339, SubAccountAsset, RoteamentoSendSubAccountAssetClass({})),
    SENDS("Krell", 1340, SubAccountPlanEditRequest, RoteamentoSendSubAccountPnlBlock({})),
    SENDS("Krell", 1341, SubAssetRisk, RoteamentoSendSubAccountAssetRisk({})),
    SENDS("Krell", 1342, SubAccountPlanListRequest, RoteamentoSendSubAccountPlanAssetList({})),
    SENDS("Krell", 1343, SubAccountEditRequest, RoteamentoSendSubAccountDesc({})),
    SENDS("Krell", 1344, SubAccountPlanEditRequest, RoteamentoSendSubAccountPlanDesc({})),
    SENDS("Krell", 1345, SubAccountGroupEditRequest, RoteamentoSendSubAccountGroupDesc({})),
    SENDS("Krell", 1346, SubAccountGroupEditRequest, RoteamentoSendSubAccountGroupInsertion({})),
    SENDS("Krell", 1347, SubAccountPropEditRequest, RoteamentoSendSubAccountPropEdit({})),
    SENDS("Krell", 1348, SubAccountEditRequest, RoteamentoSendSubAccountLimitReset({})),
    SENDS("Krell", 1349, KrellSubAccountBrokerageRec, RoteamentoSendSubAccountBrokerage({})),
    SENDS("Krell", 1350, KrellSubAccountBrokeragePrefixRec, RoteamentoSendSubAccountBrokeragePrefix({})),
    SENDS("Krell", 1351, KrellSubAccountRerizeBrokerageRec, RoteamentoSendSubAccountRerizeBrokerage({})),
    SENDS("Krell", 1353, KrellOrderHistoryRec, RoteamentoRequestSubAccounts({})),
    SENDS("Krell", 1397, KrellRiskSubscribeRec, RoteamentoRiskSubscribe({})),
    SENDS("Krell", 1398, KrellRiskAccountRec, RoteamentoSendRiskAccountDesc({})),
    SENDS("Krell", 1399, KrellRiskPrefixRec, RoteamentoSendRiskPrefixDesc({})),
    SENDS("Krell", 1400, KrellRiskGroupRec, RoteamentoSendRiskGroupDesc({})),
    SENDS("Krell", 1405, KrellRiskLimitsSubscribeRec, RoteamentoRiskLimitsSubscribe({})),
    SENDS("Krell", 1411, KrellBackOfficeAccountRec, RoteamentoBackOfficeAccountRequest({})),
    SENDS("Krell", 1487, TransactionTitleRec, RoteamentoSendTesouroOrder({})),
    SENDS("Krell", 1506, ResetPassword, RoteamentoSendResetPassword({})),
    SENDS("Krell", 1512, ConfirmationRec, RoteamentoSendOrderConfirmation({})),
    SENDS("Krell", 1513, TSubscribeAccountRequest, RoteamentoSubscribeAccountRequest({})),
    SENDS("Krell", 1514, TAccountListRequest, RoteamentoRequestAccountList({})),
    SENDS("Krell", 1515, AccountInfo, RoteamentoRequestChangeAccountName({})),
    SENDS("Krell", 1516, TKestroRiskInner, RoteamentoKestroRiskInnerCreate({})),
    SENDS("Krell", 1517, TKestroRiskInnerAction, RoteamentoKestroRiskInnerAction({})),
    SENDS("Krell", 1521, ConfirmationRec, RoteamentoSendRLPConfirmation({})),
    SENDS("Krell", 1522, KrellBackOfficeNewPositionRec,
          RoteamentoBackOfficeSubscribePosition(TBrokerID{1}, TMessageID{2})),
    SENDS("Krell", 1522, KrellBackOfficeNewPositionRec,
          RoteamentoBackOfficeUnsubscribePosition(TBrokerID{1}, TMessageID{2})),
    SENDS("Krell", 1523, TLeverageChangeRequest, RoteamentoBackOfficeChangeLeverage({})),
    SENDS("Krell", 1524, TAccountTransfer, RoteamentoBackOfficeAccountTransfer({})),
    SENDS("Krell", 1525, TPositionModeRequest, RoteamentoChangePositionMode({})),
    SENDS("Krell", 1526, TPositionModeRequest, RoteamentoRequestAccountConfig({})),
    SENDS("Krell", 1575, KrellPasswordValidateRec, RoteamentoSendPasswordValidate({})),
    SENDS("Krell", 1587, RequestPerformance, RoteamentoRequestPerformanceReport({})),
    SENDS("Krell", 1588, RequestPerformance, RoteamentoSubscribeReport({})),
    SENDS("Krell", 1588, RequestPerformance, RoteamentoUnsubscribeReport({})),
    SENDS("Krell", 1589, ChangeTradePrice, RoteamentoReportSetTradePrice({})),
    SENDS("Krell", 1595, SimulatedTradeToKrell, RoteamentoSubAccountCloseSimulated({})),
    SENDS("Krell", 1596, TSimBalanceVariation, SimBalanceVariation({})),
    SENDS("Krell", 1597, TSimResetAccount, SimResetAccount({})),
    SENDS("Krell", 1806, StrategyPositionRec, RoteamentoSendPositionStrategy({}, true)),
    SENDS("Krell", 1808, KrellOrderStrategyRec, RoteamentoSendOrderStrategy({}, {})),
    SENDS("Krell", 1810, StrategyModifyRec, RoteamentoSendOCOPreviewChange({})),
    SENDS("Krell", 1812, KrellOrderHistoryRec, RoteamentoRequestActiveOCOStrategies({})),
    SENDS("Krell", 1817, void, ApiKeyGetBrokerList()),
    SENDS("Krell", 1818, void, ApiKeyGetAccountList()),
    SENDS("Krell", 1844, int32_t, ApiKeyGetAccountStatus(3)),
    SENDS("Krell", 1860, ForexPrefixRequest, RoteamentoSendSubAccountPlanPrefix({})),
    SENDS("Krell", 1939, SearchQueryRequestRec, StrategySearchQuery({})),
    SENDS("Krell", 1944, TNewWallet, SendNewWallet({})),
    SENDS("Krell", 1945, TWalletStatusChange, SendChangeWalletStatus({})),
    SENDS("Krell", 1946, TStrategyAdminConfig, SendCopyCreateEditSignalWallet({})),
    SENDS("Krell", 1960, FollowStrategyRequestRec, SendFollowStrategy({})),
    SENDS("Krell", 1961, FollowStrategyRequestRec, SendFollowEdit({})),
    SENDS("Krell", 1962, CopyTradeActionRec, SendCopyTradeAction({})),
    SENDS("Krell", 1963, StrategyInfoRequestRec, RequestSignalWalletDetails({})),
    SENDS("Krell", 1965, TransferWalletAssetRec, SendTransferWalletAsset({})),
    SENDS("Krell", 1966, ChartInfoRequestRec, RequestStrategyChartInfo({})),
    SENDS("Krell", 1969, TCopySubAccountRequest, SendCopySubAccountRequest({})),
    SENDS("Krell", 1971, TCopySubAccountPlanDescription, SendCopySubAccountPlanCreateRequest({})),
    SENDS("Krell", 1972, TCopySubAccountPlanActionRequest, SendCopySubAccountPlanDeleteRequest({})),
    SENDS("Krell", 1973, TCopySubAccountPlanActionRequest, SendCopySubAccountPlanInfoRequest({})),
    SENDS("Krell", 1977, RequestPerformance, WalletSubscribeReport({})),
    SENDS("Krell", 1977, RequestPerformance, WalletUnsubscribeReport({})),
    SENDS("Krell", 1978, RequestPerformance, WalletRequestPerformanceReport({})),
    SENDS("Krell", 1999, KrellExtratoRequest, RoteamentoSendCindralExtratoRequest({})),
};

// Seven calls share the number 1719 and its ChannelRequestRec, so for them the entries show only
// that a request leaves, not which action it names. RequestServerIconInfo needs m_InfoState to be
// logged in, as it is by default.
const TOperation kInfoOperations[] = {
    SENDS("Info", 1527, NewsHistoryRequestRec, RequestNewsHistory({}, "Agency")),
    SENDS("Info", 1528, NewsBodyRequestRec, RequestNewsBody({})),
    SENDS("Info", 1529, NewsAgenciesRequestRec, RequestNewsAgencies({})),
    SENDS("Info", 1535, NewsAgencySubscribeRec, SendSubscribeNewsAgency({})),
    SENDS("Info", 1536, std::vector<TAssetIdentifier>, SendTickersListToInfo({})),
    SENDS("Info", 1622, platform::WindowId, RefreshProfileState(7)),
    SENDS("Info", 1623, ProfileGetFileRequest, RequestProfileConfig({})),
    SENDS("Info", 1624, void, ContinueProfileRequestConfig()),
    SENDS("Info", 1625, ProfilePutFileRequest, SendProfileConfig({})),
    SENDS("Info", 1626, ProfileDeleteFileRequest, DeleteProfileConfig({})),
    SENDS("Info", 1675, ProfileHasFilesFileRequest, RequestProfileHasFiles({})),
    SENDS("Info", 1677, ProfileSubscribersRequest, RequestSubscriberProfiles({})),
    SENDS("Info", 1714, SearchRequestRec, SearchTradingRoomUser({})),
    SENDS("Info", 1715, UserRequest, TradingRoomUserRequest({})),
    SENDS("Info", 1717, TPhotoUpdateRequest, ChangeUserPhoto({})),
    SENDS("Info", 1718, PinnedChannelsListRec, ChangePinnedList({})),
    SENDS("Info", 1719, ChannelRequestRec, ValidateChannelName("Name", 1)),
    SENDS("Info", 1719, ChannelRequestRec, ChannelDeleteRequest(1, 2)),
    SENDS("Info", 1719, ChannelRequestRec, ChangeChannelTyping(1, true)),
    SENDS("Info", 1719, ChannelRequestRec, ChangeChannelNotification(1, 0)),
    SENDS("Info", 1719, ChannelRequestRec, ChangeChannelUserState(1, 2, 3)),
    SENDS("Info", 1719, ChannelRequestRec, ChannelMessageReactionList(1, 2, 3)),
    SENDS("Info", 1719, ChannelRequestRec, ChannelMessageReadList(1, 2)),
    SENDS("Info", 1720, ChannelMessageSingleRec, ChannelMessageSingle(1, 2)),
    SENDS("Info", 1726, ChannelMessageActionToSendRec, ChannelMessageReaction(1, 2, 3)),
    SENDS("Info", 1727, ChannelMessageHistoryRequest, ChannelMessageHistory({.nChannelID = 1})),
    SENDS("Info", 1728, ChannelMessageChecksumRequest, ChannelMessageChecksum({})),
    SENDS("Info", 1729, TChannelFileHistoryRequest, ChannelFileHistory({})),
    SENDS("Info", 1730, TPhotoUpdateRequest, ChangeChannelPhoto({})),
    SENDS("Info", 1731, CancelRequestRec, TradingRoomCancelFileDownloadRequest({.nChannelID = 1})),
    SENDS("Info", 1742, void, DisableCreateChannelTimer()),
    SENDS("Info", 1744, TUserStatusRequest, TradingRoomSendUserStatusRequest({})),
    SENDS("Info", 1801, NotificationChannelRequestRec, NotificationCenterChannelRequest({})),
    SENDS("Info", 1802, TNotificationHistoryRequest, NotificationCenterChannelHistory({})),
    SENDS("Info", 1804, NotificationMessageActionToSendRec, NotificationCenterMessageAction({}, 1, {})),
    SENDS("Info", 1805, TNotificationPopedUpRec, NotificationCenterMarkPopedUp({}, {1, 2})),
    SENDS("Info", 1871, CalendarCountriesListRec, RequestCountriesList({})),
    SENDS("Info", 1872, CalendarEventsRec, RequestEventsList({})),
    SENDS("Info", 1873, CryptoCalendarEventsRec, RequestCryptoEventsList({})),
    SENDS("Info", 1874, void, RequestCalendarCategoriesList()),
    SENDS("Info", 1875, void, RequestCryptoCalendarCategoriesList()),
    SENDS("Info", 1877, CalendarCryptoListRequestRec, RequestCalendarCryptoList({})),
    SENDS("Info", 1880, TBasicFinancialsDataRec, FinancialsBasicDataRequest({})),
    SENDS("Info", 1881, TFullFinancialsDataRec, FinancialsFullDataRequest({})),
    SENDS("Info", 1884, TNpsAnswer, SendNpsAnswer({})),
    SENDS("Info", 1885, std::string, RequestZerediARRGData("PETR4")),
    SENDS("Info", 1886, TZerediATVSubscriberReq, RequestZerediATVSubscriber({})),
    SENDS("Info", 1888, std::string, RequestZerediATVHistoryData("PETR4")),
    SENDS("Info", 1902, TServerIconFileData, RequestServerIconInfo("PETR4", {}, {}, {}, {})),
    SENDS("Info", 1903, TServerIconFileData, RequestServerIconFile({})),
    SENDS("Info", 1909, TKestroLanguage, ChangeLanguage(TKestroLanguage::EN_US)),
    SENDS("Info", 1923, TStreamingInfoRec, SendStreamingData({})),
    SENDS("Info", 1925, int32_t, RequestSTUNServerList(1)),
    SENDS("Info", 1926, int64_t, StrategyStoreRequestMediaFile(1)),
    SENDS("Info", 1927, void, StrategyStoreRequestStrategyList()),
    SENDS("Info", 1929, TUploadMediaReq, StrategyStoreRequestUploadMedia(1, "Name", {}, "a/b.png", "bytes")),
    SENDS("Info", 1930, TPlanActionRequest, StrategyStoreRequestPlanAction({})),
    SENDS("Info", 1931, TDeleteMediaReq, StrategyStoreRequestDeleteMedia({})),
    SENDS("Info", 1933, TNameCheckRequest, StrategyStoreNameCheck({})),
    SENDS("Info", 1934, int64_t, StrategyStoreRequestStratetyContract(1)),
    SENDS("Info", 1935, int64_t, StrategyStoreRequestStratetyContractSign(1)),
    SENDS("Info", 1936, int64_t, StrategyStoreRequestGalleryMedia(1)),
    SENDS("Info", 2049, TSubsInsiderInformation, SubsUnsSubscribeInsiderInformation({})),
    SENDS("Info", 2050, TInsiderInformationRequest, RequestInsiderInformation({})),
    SENDS("Info", 2051, TInsiderRankingRequest, RequestInsiderRanking({})),
    SENDS("Info", 2052, TInsiderServerScreening, RequestInsiderScreening({})),
    SENDS("Info", 2053, TInsiderServerAlarm, SendInsiderAlarmUpdate({})),
    SENDS("Info", 2054, TInsiderServerSummary, RequestInsiderAlarmSummary({})),
};

// The client follows from the exchange in the arguments: 'X' gives "X" and kAsset gives "F". Calls
// that name no exchange expect a fixed one, such as "B" for RequestIndexList and " " for
// RequestTickerList. Taking something back expects the form with "?", as a client that does not
// exist has nothing to take back: SubscribeIVRank goes to "F" with bSubscribe set and to "F?"
// without it, both under 2006.
const TOperation kMarketDataOperations[] = {
    SENDS("F", 1161, DataSerieRequest, RequestQuoteSerie({.DataSerieID = kTrades})),
    SENDS("F", 1161, DataSerieRequest, RequestDataSerieChecksumFix(kTrades, 1, 2, 3)),
    SENDS("F?", 1163, TDataSerieIdentifier, RemoveDataSerieRequest(kTrades)),
    SENDS("X", 1171, TAgentSummaryRequest, SubscribeAgentSummary('X', 1, 2)),
    SENDS("X?", 1172, TAgentSummaryRequest, UnsubscribeAgentSummary('X')),
    SENDS("X", 1173, TPlayerRequest, SubscribePlayer('X', 1, 2, 3)),
    SENDS("X?", 1174, TPlayerRequest, UnsubscribePlayer('X', 1)),
    SENDS("F", 1175, TAssetIdentifier, SubscribeMiniBook(kAsset)),
    SENDS("F?", 1176, TAssetIdentifier, UnsubscribeMiniBook(kAsset)),
    SENDS("F?", 1177, TAssetIdentifier, RefreshSubscribeMiniBook(kAsset)),
    SENDS("F", 1178, TAssetIdentifier, SubscribeBook(kAsset)),
    SENDS("F?", 1179, TAssetIdentifier, UnsubscribeBook(kAsset)),
    SENDS("F?", 1180, TAssetIdentifier, RefreshSubscribeBook(kAsset)),
    SENDS("F", 1181, TDataSerieSubscribeRequest, SubscribeDataSerie(kTrades, {})),
    SENDS("F?", 1182, TDataSerieIdentifier, UnSubscribeDataSerie(kTrades)),
    SENDS("F?", 1183, TAssetIdentifier, UnSubscribeAllDataSeries(kAsset)),
    SENDS("F", 1185, TAssetIdentifier, SubscribeTinyBook(kAsset)),
    SENDS("F?", 1186, TAssetIdentifier, UnsubscribeTinyBook(kAsset)),
    SENDS(" ", 1187, TReqTickerMsgRec, RequestTickerList("PETR", {})),
    SENDS("F", 1188, TAssetIdentifier, RequestInfoTicker(kAsset)),
    SENDS("B", 1251, void, RequestIndexList()),
    SENDS("B", 1253, std::string, RequestIndexComposition("IBOV")),
    SENDS("F", 1255, AdjustMessageRequest, SubscribeAdjustHistory(kAsset, 1, true)),
    SENDS("X", 1256, TAssetRankingListRequest, RequestAssetRankingList(1, 'X')),
    SENDS("X", 1258, TSubscribeAssetRankingParam, SubscribeAssetRanking("Volume", 'X')),
    SENDS("X?", 1259, TSubscribeAssetRankingParam, UnsubscribeAssetRanking("Volume", 'X')),
    SENDS("B", 1260, TAssetIdentifier, SubscribeVintrelRanking()),
    SENDS("F", 1260, TAssetIdentifier, SubscribeVintrelRanking(kAsset)),
    SENDS("B?", 1261, TAssetIdentifier, UnsubscribeVintrelRanking()),
    SENDS("F?", 1261, TAssetIdentifier, UnsubscribeVintrelRanking(kAsset)),
    SENDS("F", 1268, TReplayRequestParam, ReplayRequest(kAsset, 1)),
    SENDS("X", 1269, ReplayActionRequestRec, ReplayAction({.nExchange = 'X'})),
    SENDS("X", 1270, TReplayStatusRequest, ReplayStatus('X', 1)),
    SENDS("X", 1271, bool, ReplayParams('X', true)),
    SENDS(" ", 1272, DaysRequestRec, ReplayDaysAvailable({.arrAssetID = {kAsset}})),
    SENDS("X", 1280, TReplayRoomRequestParam, ReplayRoomRequest("Room", 'X')),
    SENDS("X", 1281, ReplayRoomActionRequestRec, ReplayRoomAction({.nExchange = 'X'})),
    SENDS("F", 1291, DataSerieChecksumRequest, RequestDataSerieChecksum(kTrades, 1, 2, 3)),
    SENDS("B", 1545, TMarketSession, BovespaMarketSessionChange({.dtStart = 1})),
    SENDS("*", 1586, uint8_t, ClearExchangeManager('X')),
    SENDS(" ", 1615, void, FakeAssetAction(1)),
    SENDS(" ", 1615, void, FakeAssetSpeed(10)),
    SENDS(" ", 1615, TAssetIdentifier, ToogleAsset("WINFUT")),
    SENDS("*", 1616, void, SimulateDOLFUTCurrentContractChange()),
    SENDS("X", 1863, SecurityList, RequestSecurityList({.nBolsa = 'X'})),
    SENDS("X", 1920, TReqAssetPrice, RequestAssetMomentPrice("PETR4", 'X', 1)),
    SENDS("F", 2006, TIVRankRequest, SubscribeIVRank({.AssetID = kAsset, .bSubscribe = true})),
    SENDS("F?", 2006, TIVRankRequest, SubscribeIVRank({.AssetID = kAsset})),
    SENDS("F?", 2007, TAssetIdentifier, UnsubscribeAllIVRanks(kAsset)),
    SENDS("F", 2011, TAssetIdentifier, RequestTunnelSubscription(kAsset, true)),
    SENDS("F?", 2012, TAssetIdentifier, RequestTunnelSubscription(kAsset, false)),
    SENDS(" ", 2014, void, RequestTypesExchangeRanking()),
    SENDS(" ", 2016, TExchangeRankingRequest, SubsUnsSubscribeExchangeRanking(1, true)),
    SENDS(" ?", 2016, TExchangeRankingRequest, SubsUnsSubscribeExchangeRanking(1, false)),
    SENDS("F", 2037, TIVRankRequest, RequestHistoryIVRank({.AssetID = kAsset})),
};
#undef SENDS

TEST(DataFeedOperations, EachSendsItsMessageWithItsRecordToTheRightClient) {
  TRecordingFeed feed;
  const auto test = [&](std::span<const TOperation> operations) {
    for (const TOperation& operation : operations) {
      SCOPED_TRACE(operation.strCall);
      operation.Call(feed);
      std::vector<TRecordingFeed::TLetter> letters = feed.Take();
      // Guards the use of letters[0] below. An ASSERT in a lambda leaves only the lambda, so an
      // entry with no letter or with two ends its own table, and the tables after it still run.
      ASSERT_EQ(letters.size(), 1u);
      EXPECT_EQ(letters[0].strTo, operation.strTo);
      EXPECT_EQ(letters[0].Message.id, operation.nMessage);
      // Comes last, as it takes the record out of the message.
      EXPECT_TRUE(operation.HasRecord(letters[0].Message));
    }
  };
  test(kKrellOperations);
  test(kInfoOperations);
  test(kMarketDataOperations);
}

// Runs the routing table against the client of a scene: first every entry must arrive there, then,
// with routing switched off, none may.
TEST(DataFeedOperations, ReachTheRoutingClientWhileThereIsOne) {
  // Both are atomic, as the hook can run on another thread than the one that switches the counting
  // and reads the number.
  std::atomic<size_t> received{0};
  std::atomic<bool> counting{false};
  test::g_OnClientMessage = [&](const std::string& client, platform::Message&) {
    // False leaves a message to its client, which the login needs, while true ends it here. So
    // only those for Krell that come while counting is on are held back.
    if (!counting || client != "Krell") return false;
    ++received;
    return true;
  };
  RunOnThread([&] {
    TScene scene;
    ASSERT_TRUE(scene.LogsInEverywhere());
    counting = true;
    for (const TOperation& operation : kKrellOperations) operation.Call(scene.Feed());
    // Waits before the counting goes off; a message that arrived later would be missing from the
    // number and go on to the client.
    EXPECT_TRUE(WaitFor([&] { return received == std::size(kKrellOperations); }));
    // Off during the switch, so that messages caused by taking the routing client away do not
    // count.
    counting = false;
    scene.Feed().SetHasRoteamento(false);
    counting = true;
    for (const TOperation& operation : kKrellOperations) operation.Call(scene.Feed());  // frees the records
  });
  // The second round must have added nothing. The scene is gone by now, and its clients with it.
  EXPECT_EQ(received, std::size(kKrellOperations));
  // The hook refers to locals of this test and has to go before they do.
  test::g_OnClientMessage = nullptr;
}

// The only record that was sent, whichever client got it.
template <class T>
T SentRecord(TRecordingFeed& feed) {
  std::vector<TRecordingFeed::TLetter> letters = feed.Take();
  // Null when there was no letter, more than one, or one without such a record. The letters are
  // gone in any case, so the next check starts afresh.
  const auto record = letters.size() == 1 ? letters[0].Message.Take<T>() : nullptr;
  EXPECT_NE(record, nullptr);
  // A default record lets the test go on to its other checks after the failure, instead of
  // following a null pointer.
  return record ? std::move(*record) : T{};
}

// Overrides nothing, so an order ends in whatever the idle feed does by itself.
class TWithoutClients final : public test::TIdleDataFeed {};

// Global, because the writer below captures nothing.
std::vector<std::string> g_Statistics;

TEST(DataFeedOperations, OrdersAreCountedWhetherOrNotTheyCanLeave) {
  SetComponentStatisticWriter(
      [](TStatisticType type, std::string_view message, std::string_view value, std::string_view value2) {
        // Joins the four parts with spaces: type, message, value and second value, as in
        // "OrderOrigin MobileChart WINFUT_F_0 Real".
        g_Statistics.push_back(std::string(StatisticTypeName(type)) + " " + std::string(message) + " " +
                               std::string(value) + " " + std::string(value2));
      });
  TWithoutClients withoutRouting;
  // kAsset shows up in the statistic as WINFUT_F_0: its ticker, exchange and last number, joined
  // by underscores.
  KrellNewOrderRec order{.AssetID = kAsset, .ostOrigin = TOrderSourceType::MobileChart};
  withoutRouting.RoteamentoSendOrder(order);
  // Turns the last word from Real into Simulation. The second order also takes another operation,
  // so both ways must count.
  order.bBrokerIsTest = true;
  withoutRouting.RoteamentoSendOrderStrategy(order, {});
  // Comparing the whole list finds a missing count as well as a double one.
  EXPECT_EQ(g_Statistics, (std::vector<std::string>{"OrderOrigin MobileChart WINFUT_F_0 Real",
                                                    "OrderOrigin MobileChart WINFUT_F_0 Simulation"}));
  // Otherwise orders of later tests would go on filling g_Statistics.
  SetComponentStatisticWriter(nullptr);
}

TEST(DataFeedOperations, SeriesThatNoServerHasAreNotAskedFor) {
  TRecordingFeed feed;
  // The levels are made by a cast, so no enumerator has to exist for them. For each the
  // subscription must be dropped without a message.
  for (const int level : {18, 200, 255}) {
    feed.SubscribeDataSerie({kAsset, static_cast<TDataSerieLevel>(level), 1}, {});
  }
  // An empty ticker is held back too. The check below covers all four calls at once.
  feed.SubscribeBook({"", 'F', 0});
  EXPECT_TRUE(feed.Take().empty());

  // The second field acts as the smallest offset that the exchange serves: with 2 for F, an offset
  // of 1 is held back and 2 goes out, while B with 1 lets 1 through.
  feed.m_arExchanges = {{'F', 2, 0}, {'B', 1, 0}};  // F has a delay
  const auto isSent = [&](uint8_t exchange, int32_t offset) {
    feed.RequestQuoteSerie({.DataSerieID = {{"X", exchange, 0}, TDataSerieLevel::Trade, offset}});
    // Take empties the list each time, so an answer speaks only of its own request.
    return !feed.Take().empty();
  };
  EXPECT_FALSE(isSent('F', 1));
  EXPECT_TRUE(isSent('F', 2));
  EXPECT_TRUE(isSent('B', 1));
}

TEST(DataFeedOperations, ChecksumsStartWithADayOrAYear) {
  TRecordingFeed feed;
  // A TDateTime counts days, with the time as a fraction. In a leap year 15 March is 31 + 29 + 14
  // = 74 days after new year, so 45'292 + 74 = 45'366, and 10.0 / 24 adds ten o'clock.
  constexpr TDateTime newYear = 45'292, marchThe15th = 45'366, moment = marchThe15th + 10.0 / 24;  // of 2024
  // Daily candles go back to the first day of the year and those of minutes to the start of the
  // day, so about 45'366.42 becomes 45'292 or 45'366. A start of 0 stays as it is; day 0 is 30
  // December 1899, so going back to new year would make it negative.
  const struct {
    TDataSerieLevel level;
    TDateTime start, expected;
  } cases[] = {{TDataSerieLevel::Day, moment, newYear},
               {TDataSerieLevel::Minute, moment, marchThe15th},
               {TDataSerieLevel::Day, 0, 0}};
  for (const auto& [level, start, expected] : cases) {
    feed.RequestDataSerieChecksum({kAsset, level, 1}, start, 5, 0);
    // Whole days have exact values as floating-point numbers, so a plain comparison is enough.
    EXPECT_EQ(SentRecord<DataSerieChecksumRequest>(feed).dtStart, expected);
  }

  // Unlike the checksum request, the fix sends a DataSerieRequest. For trades it carries a number
  // of candles and a list of batches; for daily candles, further down, the number is -1.
  feed.RequestDataSerieChecksumFix(kTrades, newYear, newYear + 1, 5);
  const auto trades = SentRecord<DataSerieRequest>(feed);
  EXPECT_EQ(trades.nCandles, 102'400);
  EXPECT_EQ(trades.nBatchesTotalProgress, 86'400'000);
  EXPECT_TRUE(trades.lstBatches);
  feed.RequestDataSerieChecksumFix({kAsset, TDataSerieLevel::Day, 1}, 1, 2, 5);
  EXPECT_EQ(SentRecord<DataSerieRequest>(feed).nCandles, -1);
}

TEST(DataFeedOperations, EachExchangeExportsItsOwnAssets) {
  TRecordingFeed feed;
  // The first two entries are passed on to every exchange that is told. The rest are assets,
  // shared out by the exchange in their names: WINFUT_F_0 belongs to F.
  feed.VintrelExportReconfig({"1", "/export", "PETR4_B_0", "WINFUT_F_0", "VALE3_B_0"});
  std::map<uint8_t, std::vector<std::string>> sent;
  for (auto& [to, message] : feed.Take()) {
    const auto config = message.Take<TVintrelExportConfig>();
    ASSERT_TRUE(config);
    // Exchanges with assets get a client if there is none; the others are told only if they have
    // one already, as with "A?".
    const bool hasAssets = config->nExchange == 'B' || config->nExchange == 'F';
    EXPECT_EQ(to, ExchangeToStr(config->nExchange) + (hasAssets ? "" : "?"));
    // A false from emplace means that an exchange was told twice.
    EXPECT_TRUE(sent.emplace(config->nExchange, config->lstAssets).second);
  }
  // 254 - 65 + 1 = 190 exchanges, as many as there are codes from 'A' to 254. This has to come
  // before the lines below, since operator[] adds an entry for a missing key.
  EXPECT_EQ(sent.size(), 254u - 'A' + 1);
  // The assets come out in reverse: PETR4 was given before VALE3 and stands behind it.
  EXPECT_EQ(sent['B'], (std::vector<std::string>{"1", "/export", "VALE3_B_0", "PETR4_B_0"}));
  EXPECT_EQ(sent['F'], (std::vector<std::string>{"1", "/export", "WINFUT_F_0"}));
  // An exchange without assets still gets the first two entries, with nothing behind them.
  EXPECT_EQ(sent['A'], (std::vector<std::string>{"1", "/export"}));

  // With "0" in front there is one message instead of 190, and it carries the exchange 0.
  // SentRecord fails if there are more.
  feed.VintrelExportReconfig({"0", "/export"});
  EXPECT_EQ(SentRecord<TVintrelExportConfig>(feed).nExchange, 0);
}

TEST(DataFeedOperations, FillInWhatTheCallerLeavesOpen) {
  TRecordingFeed feed;
  // The flag is set although the second argument is false, so it is not a copy of that argument.
  feed.RoteamentoRequestPositions(TBrokerID{1}, false, TMessageID{2});
  EXPECT_TRUE(SentRecord<KrellPositionRequest>(feed).bSubscribed);
  // Unsubscribing uses the same number and record, so bSubscribe has to tell the two apart. The
  // same goes for the report below.
  feed.RoteamentoBackOfficeSubscribePosition(TBrokerID{1}, TMessageID{2});
  EXPECT_TRUE(SentRecord<KrellBackOfficeNewPositionRec>(feed).bSubscribe);
  feed.RoteamentoSubscribeReport({});
  EXPECT_TRUE(SentRecord<RequestPerformance>(feed).bSubscribe);

  // A moment of 0 becomes the current day, without the time of day.
  feed.RequestAssetMomentPrice("PETR4", 'B', 0);
  const TDateTime today = SentRecord<TReqAssetPrice>(feed).dtDate;
  // The second form holds when midnight passes between the request and this line: the record then
  // has the day before.
  EXPECT_TRUE(today == std::trunc(Now()) || today + 1 == std::trunc(Now()));

  // No count was given, so the largest 32-bit value goes out.
  feed.ChannelFileHistory({.nChannelID = 1});
  EXPECT_EQ(SentRecord<TChannelFileHistoryRequest>(feed).nDesiredCount, 0xFFFF'FFFF);
  feed.ChannelMessageHistory({.nChannelID = 1});
  // Each history request gets the next number. Where the count stands at first is left open; only
  // the step from one to the next is checked.
  const int64_t first = SentRecord<ChannelMessageHistoryRequest>(feed).nRequestID;
  feed.ChannelMessageHistory({.nChannelID = 1});
  EXPECT_EQ(SentRecord<ChannelMessageHistoryRequest>(feed).nRequestID, first + 1);
  // Only the last part of the path is sent on, and the size is that of the content: "bytes" has
  // five characters.
  feed.StrategyStoreRequestUploadMedia(1, "Name", {}, "/home/user/cover.png", "bytes");
  const auto upload = SentRecord<TUploadMediaReq>(feed);
  EXPECT_EQ(upload.strFileName, "cover.png");
  EXPECT_EQ(upload.nFileSize, 5);

  // With a channel id of -1 neither of these two sends anything. The last line of the test covers
  // them together with the icon request.
  feed.ChannelMessageAction({.nChannelID = -1});
  feed.TradingRoomChannelRequest({.nChannelID = -1});
  // The same icon request does go out in the table above, where the state is logged in.
  feed.m_InfoState = TConnectionState::csDisconnected;
  EXPECT_FALSE(feed.RequestServerIconInfo("PETR4", {}, {}, {}, {}));
  EXPECT_TRUE(feed.Take().empty());
}

TEST(DataFeedOperations, TellBothServersOfANewExchange) {
  TRecordingFeed feed;
  feed.AddExchangeInfo({.nExchange = 'X'});
  std::vector<TRecordingFeed::TLetter> letters = feed.Take();
  ASSERT_EQ(letters.size(), 2u);
  // Who comes first is left open, as long as the two do not go to the same client.
  EXPECT_NE(letters[0].strTo, letters[1].strTo);
  for (auto& [to, message] : letters) EXPECT_EQ(message.Take<ExchangeInfoRec>()->nExchange, 'X');
}

TEST(DataFeedOperations, TakeBackSubscriptionsThatStillWait) {
  // The hook adds to received while isDone reads it from the scene's thread, so both take this
  // lock.
  std::mutex mutex;
  std::vector<uint32_t> received;
  test::g_OnClientMessage = [&](const std::string&, platform::Message& message) {
    // Counts on the numbers of the subscriptions lying together, with the agent summary at one end
    // and the ticker info at the other. The export message is named separately. All else goes on
    // to the clients, so that the login can work.
    const bool isSubscription =
        message.id >= WM_SUBSCRIBE_AGENT_SUMMARY && message.id <= WM_REQUEST_NEW_INFO_TICKER;
    if (!isSubscription && message.id != WM_SCEXPORT_RECONFIG) return false;
    std::lock_guard lock(mutex);
    received.push_back(message.id);
    return true;
  };
  RunOnThread([&] {
    // Not logged in yet, so what is asked for here waits until Login() below.
    TScene scene(false);
    IDataFeedManager& feed = scene.Feed();
    const TAssetIdentifier asset{"PETR4", 'B', 0}, other{"VALE3", 'B', 0};
    feed.SubscribeBook(asset);
    feed.SubscribeBook(other);
    feed.SubscribeTinyBook(asset);
    feed.SubscribePlayer('B', 3, 1, 2);
    // Player 30 is another one than 3: taking back 3 must leave it.
    feed.SubscribePlayer('B', 30, 1, 2);
    feed.SubscribeDataSerie({asset, TDataSerieLevel::Minute, 5}, {});
    feed.SubscribeDataSerie({asset, TDataSerieLevel::Day, 1}, {});
    feed.SubscribeDataSerie({other, TDataSerieLevel::Day, 1}, {});
    feed.VintrelExportReconfig({"1", "/export", "PETR4_B_0"});
    // The "0" takes back the "1" before it, so neither may leave.
    feed.VintrelExportReconfig({"0", "/export"});
    // Takes back the book of PETR4 only; that of VALE3 and the tiny book of PETR4 stay.
    feed.UnsubscribeBook(asset);
    feed.UnsubscribePlayer('B', 3);
    // Removes the series of PETR4 at both levels, Minute and Day, and leaves the one of VALE3.
    feed.UnSubscribeAllDataSeries(asset);
    // Marks the end: what waits leaves in the order in which it was asked for, so once this
    // arrives the others have too.
    feed.RequestInfoTicker(asset);  // the last
    scene.Login();
    const auto isDone = [&] {
      std::lock_guard lock(mutex);
      return !received.empty() && received.back() == WM_REQUEST_NEW_INFO_TICKER;
    };
    ASSERT_TRUE(WaitFor(isDone));
  });
  // Eight subscriptions were made. Taken back are one book, one player and two series, which
  // leaves four, and behind them comes the ticker info. The order counts as well.
  EXPECT_EQ(received, (std::vector<uint32_t>{WM_SUBSCRIBE_BOOK, WM_SUBSCRIBE_TINY_BOOK, WM_SUBSCRIBE_PLAYER,
                                             WM_SUBSCRIBE_DATASERIE, WM_REQUEST_NEW_INFO_TICKER}));
  test::g_OnClientMessage = nullptr;
}

TEST(TickerInfoRepo, AsksForOneTickerAtATimeAndLearnsFromEveryAnswer) {
  TRecordingFeed feed;
  CreateTickerInfoRepo();
  ITickerInfoRepoManager& repo = *g_TickerInfoRepo;
  // Fails unless exactly one request was sent, so every use also checks that the repository does
  // not ask for two at a time.
  const auto askedFor = [&] { return SentRecord<TReqTickerMsgRec>(feed).strWord; };
  // A space means that the exchange is not known yet. Without a feed nothing can be sent, but A is
  // remembered, as the first request below shows.
  EXPECT_EQ(repo.GetBolsa("A"), ' ');
  EXPECT_TRUE(feed.Take().empty()) << "no data feed yet";

  g_DataFeeder = &feed;
  // These only queue up behind A, which is asked for first. The empty ticker and the second C must
  // not lead to requests of their own.
  for (const char* const ticker : {"", "B", "C", "C", "D"}) EXPECT_EQ(repo.GetBolsa(ticker), ' ');
  EXPECT_EQ(askedFor(), "A");
  // A is listed twice, and the later exchange 'B' replaces 'X'. B is learned from the same answer
  // though the request was for A, so the next question is about C.
  repo.ServerTickerList({{{"A", 'X', 0}}, {{"B", 'F', 0}}, {{"A", 'B', 0}}});
  EXPECT_EQ(askedFor(), "C");
  EXPECT_EQ(repo.GetBolsa("A"), 'B');
  EXPECT_EQ(repo.GetBolsa("B"), 'F');
  // Lower case makes another ticker. Looking it up sends nothing while C is unanswered, or
  // askedFor below would find two letters.
  EXPECT_EQ(repo.GetBolsa("a"), ' ');
  // An empty answer also ends the wait for C. That D comes next shows that C was queued only once.
  repo.ServerTickerList({});
  EXPECT_EQ(askedFor(), "D");
  // The repository goes before the feed that it sends to, and the global pointer is cleared
  // because that feed is a local of this test.
  DestroyTickerInfoRepo();
  g_DataFeeder = nullptr;
}

}  // namespace
}  // namespace kestro
