#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "core/ComponentStatisticWriterU.h"
#include "records/AccountRecords.h"
#include "records/BrokerRecords.h"
#include "records/KrellOrderRecords.h"
#include "records/PositionRecords.h"
#include "records/RiskRecords.h"
#include "records/RoutingRequestRecords.h"
#include "records/SpecialOrderDataTypesU.h"
#include "records/SubAccountRecords.h"
#include "records/WalletRecords.h"
#include "routing/client/RoutingRequests.h"
#include "startup/Scene.h"
#include "support/IdleRouting.h"
#include "support/RecordingFeed.h"
#include "wallets/CopySubAccountRecords.h"

namespace kestro {
namespace {

using test::RunOnThread;
using test::SentRecord;
using test::TOperation;
using test::TRecordingFeed;
using test::TScene;
using test::WaitFor;

const TOperation kRequests[] = {
    SENDS("Krell", 1206, KrellNewOrderRec, RoteamentoSendOrder(feed, {})),
    SENDS("Krell", 1207, TSendBoletaDireta, RoteamentoBoletaDireta(feed, {})),
    SENDS("Krell", 1215, KrellOrderCancelRec, RoteamentoSendOrderCancel(feed, {})),
    SENDS("Krell", 1216, KrellNewOrderRec, RoteamentoSendOrderChange(feed, {})),
    SENDS("Krell", 1217, KrellOrderHistoryRec, RoteamentoOrderHistory(feed, {})),
    SENDS("Krell", 1218, KrellTradeHistoryRec, RoteamentoTradeHistory(feed, {})),
    SENDS("Krell", 1223, KrellPositionRequest,
          RoteamentoRequestPositions(feed, TBrokerID{1}, true, TMessageID{2})),
    SENDS("Krell", 1224, KrellPositionCurrencyRequest, RoteamentoCurrencyPosition(feed, {})),
    SENDS("Krell", 1225, KrellPairPositionRequest, RoteamentoRequestPairPosition(feed, {})),
    SENDS("Krell", 1226, KrellOrderHistoryRec, RoteamentoRequestOrderChecksum(feed, {})),
    SENDS("Krell", 1228, KrellTradeHistoryRec, RoteamentoRequestTradeChecksum(feed, {})),
    SENDS("Krell", 1230, KrellOrderHistoryRec, RoteamentoIncreaseHistoryPriority(feed, {})),
    SENDS("Krell", 1231, KrellOrderHistoryRec, RoteamentoRemoveHistoryRequest(feed, {})),
    SENDS("Krell", 1232, KrellOrderEventHistoryRec, RoteamentoEventHistory(feed, {})),
    SENDS("Krell", 1234, KrellPasswordChangeRequestRec, RoteamentoSendPasswordChange(feed, {})),
    SENDS("Krell", 1240, KrellNotasListRequestRec, RoteamentoRequestNotasList(feed, {})),
    SENDS("Krell", 1242, KrellNotasRequestRec, RoteamentoRequestNota(feed, {})),
    SENDS("Krell", 1244, KrellNotasRequestRec, RoteamentoRequestExtratoCC(feed, {})),
    SENDS("Krell", 1268, KrellReplayRequest, KrellRequestReplay(feed, {})),
    SENDS("Krell", 1305, KrellBalanceRequestRec, RoteamentoRequestBalance(feed, {})),
    SENDS("Krell", 1308, KrellProventosRequestRec, RoteamentoRequestProventos(feed, {})),
    SENDS("Krell", 1310, KrellCorretagemRequestRec, RoteamentoRequestCorretagem(feed, {})),
    SENDS("Krell", 1339, SubAccountAsset, RoteamentoSendSubAccountAssetClass(feed, {})),
    SENDS("Krell", 1340, SubAccountPlanEditRequest, RoteamentoSendSubAccountPnlBlock(feed, {})),
    SENDS("Krell", 1341, SubAssetRisk, RoteamentoSendSubAccountAssetRisk(feed, {})),
    SENDS("Krell", 1342, SubAccountPlanListRequest, RoteamentoSendSubAccountPlanAssetList(feed, {})),
    SENDS("Krell", 1343, SubAccountEditRequest, RoteamentoSendSubAccountDesc(feed, {})),
    SENDS("Krell", 1344, SubAccountPlanEditRequest, RoteamentoSendSubAccountPlanDesc(feed, {})),
    SENDS("Krell", 1345, SubAccountGroupEditRequest, RoteamentoSendSubAccountGroupDesc(feed, {})),
    SENDS("Krell", 1346, SubAccountGroupEditRequest, RoteamentoSendSubAccountGroupInsertion(feed, {})),
    SENDS("Krell", 1347, SubAccountPropEditRequest, RoteamentoSendSubAccountPropEdit(feed, {})),
    SENDS("Krell", 1348, SubAccountEditRequest, RoteamentoSendSubAccountLimitReset(feed, {})),
    SENDS("Krell", 1349, KrellSubAccountBrokerageRec, RoteamentoSendSubAccountBrokerage(feed, {})),
    SENDS("Krell", 1350, KrellSubAccountBrokeragePrefixRec,
          RoteamentoSendSubAccountBrokeragePrefix(feed, {})),
    SENDS("Krell", 1351, KrellSubAccountRerizeBrokerageRec,
          RoteamentoSendSubAccountRerizeBrokerage(feed, {})),
    SENDS("Krell", 1353, KrellOrderHistoryRec, RoteamentoRequestSubAccounts(feed, {})),
    SENDS("Krell", 1397, KrellRiskSubscribeRec, RoteamentoRiskSubscribe(feed, {})),
    SENDS("Krell", 1398, KrellRiskAccountRec, RoteamentoSendRiskAccountDesc(feed, {})),
    SENDS("Krell", 1399, KrellRiskPrefixRec, RoteamentoSendRiskPrefixDesc(feed, {})),
    SENDS("Krell", 1400, KrellRiskGroupRec, RoteamentoSendRiskGroupDesc(feed, {})),
    SENDS("Krell", 1405, KrellRiskLimitsSubscribeRec, RoteamentoRiskLimitsSubscribe(feed, {})),
    SENDS("Krell", 1411, KrellBackOfficeAccountRec, RoteamentoBackOfficeAccountRequest(feed, {})),
    SENDS("Krell", 1487, TransactionTitleRec, RoteamentoSendTesouroOrder(feed, {})),
    SENDS("Krell", 1506, ResetPassword, RoteamentoSendResetPassword(feed, {})),
    SENDS("Krell", 1512, ConfirmationRec, RoteamentoSendOrderConfirmation(feed, {})),
    SENDS("Krell", 1513, TSubscribeAccountRequest, RoteamentoSubscribeAccountRequest(feed, {})),
    SENDS("Krell", 1514, TAccountListRequest, RoteamentoRequestAccountList(feed, {})),
    SENDS("Krell", 1515, AccountInfo, RoteamentoRequestChangeAccountName(feed, {})),
    SENDS("Krell", 1516, TKestroRiskInner, RoteamentoKestroRiskInnerCreate(feed, {})),
    SENDS("Krell", 1517, TKestroRiskInnerAction, RoteamentoKestroRiskInnerAction(feed, {})),
    SENDS("Krell", 1521, ConfirmationRec, RoteamentoSendRLPConfirmation(feed, {})),
    SENDS("Krell", 1522, KrellBackOfficeNewPositionRec,
          RoteamentoBackOfficeSubscribePosition(feed, TBrokerID{1}, TMessageID{2})),
    SENDS("Krell", 1522, KrellBackOfficeNewPositionRec,
          RoteamentoBackOfficeUnsubscribePosition(feed, TBrokerID{1}, TMessageID{2})),
    SENDS("Krell", 1523, TLeverageChangeRequest, RoteamentoBackOfficeChangeLeverage(feed, {})),
    SENDS("Krell", 1524, TAccountTransfer, RoteamentoBackOfficeAccountTransfer(feed, {})),
    SENDS("Krell", 1525, TPositionModeRequest, RoteamentoChangePositionMode(feed, {})),
    SENDS("Krell", 1526, TPositionModeRequest, RoteamentoRequestAccountConfig(feed, {})),
    SENDS("Krell", 1575, KrellPasswordValidateRec, RoteamentoSendPasswordValidate(feed, {})),
    SENDS("Krell", 1587, RequestPerformance, RoteamentoRequestPerformanceReport(feed, {})),
    SENDS("Krell", 1588, RequestPerformance, RoteamentoSubscribeReport(feed, {})),
    SENDS("Krell", 1588, RequestPerformance, RoteamentoUnsubscribeReport(feed, {})),
    SENDS("Krell", 1589, ChangeTradePrice, RoteamentoReportSetTradePrice(feed, {})),
    SENDS("Krell", 1595, SimulatedTradeToKrell, RoteamentoSubAccountCloseSimulated(feed, {})),
    SENDS("Krell", 1596, TSimBalanceVariation, SimBalanceVariation(feed, {})),
    SENDS("Krell", 1597, TSimResetAccount, SimResetAccount(feed, {})),
    SENDS("Krell", 1806, StrategyPositionRec, RoteamentoSendPositionStrategy(feed, {}, true)),
    SENDS("Krell", 1808, KrellOrderStrategyRec, RoteamentoSendOrderStrategy(feed, {}, {})),
    SENDS("Krell", 1810, StrategyModifyRec, RoteamentoSendOCOPreviewChange(feed, {})),
    SENDS("Krell", 1812, KrellOrderHistoryRec, RoteamentoRequestActiveOCOStrategies(feed, {})),
    SENDS("Krell", 1817, void, ApiKeyGetBrokerList(feed)),
    SENDS("Krell", 1818, void, ApiKeyGetAccountList(feed)),
    SENDS("Krell", 1844, int32_t, ApiKeyGetAccountStatus(feed, 3)),
    SENDS("Krell", 1860, ForexPrefixRequest, RoteamentoSendSubAccountPlanPrefix(feed, {})),
    SENDS("Krell", 1939, SearchQueryRequestRec, StrategySearchQuery(feed, {})),
    SENDS("Krell", 1944, TNewWallet, SendNewWallet(feed, {})),
    SENDS("Krell", 1945, TWalletStatusChange, SendChangeWalletStatus(feed, {})),
    SENDS("Krell", 1946, TStrategyAdminConfig, SendCopyCreateEditSignalWallet(feed, {})),
    SENDS("Krell", 1960, FollowStrategyRequestRec, SendFollowStrategy(feed, {})),
    SENDS("Krell", 1961, FollowStrategyRequestRec, SendFollowEdit(feed, {})),
    SENDS("Krell", 1962, CopyTradeActionRec, SendCopyTradeAction(feed, {})),
    SENDS("Krell", 1963, StrategyInfoRequestRec, RequestSignalWalletDetails(feed, {})),
    SENDS("Krell", 1965, TransferWalletAssetRec, SendTransferWalletAsset(feed, {})),
    SENDS("Krell", 1966, ChartInfoRequestRec, RequestStrategyChartInfo(feed, {})),
    SENDS("Krell", 1969, TCopySubAccountRequest, SendCopySubAccountRequest(feed, {})),
    SENDS("Krell", 1971, TCopySubAccountPlanDescription, SendCopySubAccountPlanCreateRequest(feed, {})),
    SENDS("Krell", 1972, TCopySubAccountPlanActionRequest, SendCopySubAccountPlanDeleteRequest(feed, {})),
    SENDS("Krell", 1973, TCopySubAccountPlanActionRequest, SendCopySubAccountPlanInfoRequest(feed, {})),
    SENDS("Krell", 1977, RequestPerformance, WalletSubscribeReport(feed, {})),
    SENDS("Krell", 1977, RequestPerformance, WalletUnsubscribeReport(feed, {})),
    SENDS("Krell", 1978, RequestPerformance, WalletRequestPerformanceReport(feed, {})),
    SENDS("Krell", 1999, KrellExtratoRequest, RoteamentoSendCindralExtratoRequest(feed, {})),
};

TEST(RoutingRequests, EachSendsItsMessageWithItsRecord) {
  TRecordingFeed feed;
  test::ExpectEachIsSent(feed, kRequests);
}

TEST(RoutingRequests, ReachTheRoutingClientWhileThereIsOne) {
  std::atomic<size_t> received{0};
  std::atomic<bool> counting{false};
  test::g_OnClientMessage = [&](const std::string& client, platform::Message&) {
    if (!counting || client != "Krell") return false;
    ++received;
    return true;
  };
  RunOnThread([&] {
    TScene scene;
    ASSERT_TRUE(scene.LogsInEverywhere());
    counting = true;
    for (const TOperation& operation : kRequests) operation.Call(scene.Feed());
    EXPECT_TRUE(WaitFor([&] { return received == std::size(kRequests); }));
    counting = false;
    scene.Feed().SetHasRoteamento(false);
    counting = true;
    for (const TOperation& operation : kRequests) operation.Call(scene.Feed());  // frees the records
  });
  EXPECT_EQ(received, std::size(kRequests));
  test::g_OnClientMessage = nullptr;
}

// The last client still reads what it was given; what comes later is refused.
TEST(RoutingRequests, AreAnsweredThoughTheRoutingClientIsRemoved) {
  struct TRefusals final : test::TIdleRoteamento {
    TRefusals() { g_Roteamento = this; }
    ~TRefusals() override { g_Roteamento = nullptr; }
    void SafeAddOrderResult(KrellMessageResultRec result) override {
      EXPECT_EQ(result.ResultCode, TOrderEventStatus::NotConnectedServer);
      ++nCount;
    }
    std::atomic<int64_t> nCount{0};
  } refused;
  std::atomic<int64_t> received{0}, sent{0};
  test::g_OnClientMessage = [&](const std::string&, platform::Message& message) {
    if (message.id != WM_KRELL_NEW_ORDER && message.id != WM_KRELL_ORDER_CANCEL) return false;
    ++received;
    return true;
  };
  RunOnThread([&] {
    TScene scene;
    ASSERT_TRUE(scene.LogsInEverywhere());
    std::atomic<bool> done{false};
    std::thread trader([&] {
      while (!done) {
        RoteamentoSendOrder(scene.Feed(), {});
        RoteamentoSendOrderCancel(scene.Feed(), {});
        sent += 2;
      }
    });
    for (int round = 0; round < 40; ++round) {
      const int64_t before = sent;
      EXPECT_TRUE(WaitFor([&] { return sent > before + 10; }));
      scene.Feed().SetHasRoteamento(round % 2 != 0);
    }
    done = true;
    trader.join();
  });
  EXPECT_EQ(received + refused.nCount, sent);
  EXPECT_GT(received, 0);
  EXPECT_GT(refused.nCount, 0);
  test::g_OnClientMessage = nullptr;
}

class TWithoutClients final : public test::TIdleDataFeed {};

std::vector<std::string> g_Statistics;

TEST(RoutingRequests, OrdersAreCountedWhetherOrNotTheyCanLeave) {
  SetComponentStatisticWriter(
      [](TStatisticType type, std::string_view message, std::string_view value, std::string_view value2) {
        g_Statistics.push_back(std::string(StatisticTypeName(type)) + " " + std::string(message) + " " +
                               std::string(value) + " " + std::string(value2));
      });
  TWithoutClients withoutRouting;
  KrellNewOrderRec order{.AssetID = {"WINFUT", 'F', 0}, .ostOrigin = TOrderSourceType::MobileChart};
  RoteamentoSendOrder(withoutRouting, order);
  order.bBrokerIsTest = true;
  RoteamentoSendOrderStrategy(withoutRouting, order, {});
  EXPECT_EQ(g_Statistics, (std::vector<std::string>{"OrderOrigin MobileChart WINFUT_F_0 Real",
                                                    "OrderOrigin MobileChart WINFUT_F_0 Simulation"}));
  SetComponentStatisticWriter(nullptr);
}

TEST(RoutingRequests, FillInWhatTheCallerLeavesOpen) {
  TRecordingFeed feed;
  RoteamentoRequestPositions(feed, TBrokerID{1}, false, TMessageID{2});
  EXPECT_TRUE(SentRecord<KrellPositionRequest>(feed).bSubscribed);
  RoteamentoBackOfficeSubscribePosition(feed, TBrokerID{1}, TMessageID{2});
  EXPECT_TRUE(SentRecord<KrellBackOfficeNewPositionRec>(feed).bSubscribe);
  RoteamentoSubscribeReport(feed, {});
  EXPECT_TRUE(SentRecord<RequestPerformance>(feed).bSubscribe);
}

}  // namespace
}  // namespace kestro
