#include <gtest/gtest.h>

#include "core/WindowMessages.h"
#include "records/AccountRecords.h"
#include "records/BrokerRecords.h"
#include "records/RiskRecords.h"
#include "records/RoutingRequestRecords.h"
#include "records/SubAccountRecords.h"
#include "routing/client/KrellRequestsU.h"
#include "routing/client/KrellScene.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using test::RunOnThread;
using test::TKrellScene;
using test::WaitFor;

struct TRequestCase {
  uint8_t nCode;
  size_t nLength;  // of the frame, with all texts empty
  void (*Ask)(TKrellScene&);
};

template <uint32_t nMessage, class Record>
void Ask(TKrellScene& scene) {
  Record record;
  if constexpr (requires { record.Strategy; }) record.Strategy.emplace();
  scene.Ask(nMessage, std::move(record));
}

const TRequestCase kRequests[] = {
    {1, 156, Ask<WM_KRELL_NEW_ORDER, KrellNewOrderRec>},
    {2, 29, Ask<WM_KRELL_ORDER_CANCEL, KrellOrderCancelRec>},
    {3, 107, Ask<WM_KRELL_ORDER_CHANGE, KrellNewOrderRec>},
    {4, 44, Ask<WM_KRELL_ORDER_HISTORY, KrellOrderHistoryRec>},
    {5, 26, Ask<WM_KRELL_EVENT_HISTORY, KrellOrderEventHistoryRec>},
    {6, 26, Ask<WM_KRELL_PASSWORD_CHANGE, KrellPasswordChangeRequestRec>},
    {7, 25, Ask<WM_KRELL_ORDER_CHECKSUM, KrellOrderHistoryRec>},
    {8, 34, Ask<WM_KRELL_SUBACCOUNT_DESC_EDIT, SubAccountEditRequest>},
    {9, 144, Ask<WM_KRELL_SUBACCOUNT_PLAN_DESC_EDIT, SubAccountPlanEditRequest>},
    {10, 25, Ask<WM_KRELL_REQUEST_ACCOUNT_SUBACCOUNTS, KrellOrderHistoryRec>},
    {11, 27, Ask<WM_KRELL_SUBACCOUNT_LIMIT_RESET, SubAccountEditRequest>},
    {13, 25, Ask<WM_KRELL_TRADE_CHECKSUM, KrellTradeHistoryRec>},
    {14, 33, Ask<WM_KRELL_REQUEST_ACCOUNT_LIST, TAccountListRequest>},
    {15, 16, Ask<WM_KRELL_RISK_SUBSCRIBE, KrellRiskSubscribeRec>},
    {16, 109, Ask<WM_KRELL_RISK_ACCOUNT_EDIT, KrellRiskAccountRec>},
    {17, 63, Ask<WM_KRELL_RISK_PREFIX_EDIT, KrellRiskPrefixRec>},
    {18, 51, Ask<WM_KRELL_RISK_GROUPS_EDIT, KrellRiskGroupRec>},
    {20, 57, Ask<WM_KRELL_SUBACCOUNT_BROKERAGE_EDIT, KrellSubAccountBrokerageRec>},
    {21, 61, Ask<WM_KRELL_SUBACCOUNT_BROKERAGE_PFX_EDIT, KrellSubAccountBrokeragePrefixRec>},
    {22, 33, Ask<WM_KRELL_SUBACCOUNT_GROUP_DESC_EDIT, SubAccountGroupEditRequest>},
    {23, 31, Ask<WM_KRELL_SUBACCOUNT_GROUP_INSERTION, SubAccountGroupEditRequest>},
    {24, 26, Ask<WM_KRELL_SUBACCOUNT_PROP_EDIT, SubAccountPropEditRequest>},
    {26, 25, Ask<WM_KRELL_RESET_PASSWORD, ResetPassword>},
    {27, 26, Ask<WM_KRELL_POSITION_SUBSCRIBE, KrellPositionRequest>},
    {28, 27, Ask<WM_KRELL_CONFIRMATION_RESPONSE, ConfirmationRec>},
    {29, 25, Ask<WM_KRELL_PASSWORD_VALIDATE, KrellPasswordValidateRec>},
    {32, 38, Ask<WM_PERFORMANCE_SUBSCRIBE_REQUEST, RequestPerformance>},
    {33, 43, Ask<WM_PERFORMANCE_REQUEST, RequestPerformance>},
    {34, 53, Ask<WM_PERFORMANCE_SET_TRADE_PRICE, ChangeTradePrice>},
    {35, 45 + 29, Ask<WM_OCO_STRATEGY_POSITION, StrategyPositionRec>},
    {36, 105 + 29, Ask<WM_OCO_STRATEGY_ORDER, KrellOrderStrategyRec>},
    {37, 48, Ask<WM_SUBACCOUNT_CLOSE_SIMULATED, SimulatedTradeToKrell>},
    {38, 44, Ask<WM_KRELL_SUBACCOUNT_PLAN_PREFIX, AssetPrefix>},
    {39, 28 + 29, Ask<WM_OCO_STRATEGY_CHANGE, StrategyModifyRec>},
    {40, 25, Ask<WM_OCO_STRATEGY_REQUEST_ACTIVE, KrellOrderHistoryRec>},
    {45, 27, Ask<WM_REPLAY_REQUEST, KrellReplayRequest>},
    {48, 37, Ask<WM_SIMBALANCEVARIATION, TSimBalanceVariation>},
    {51, 26, Ask<WM_SIMRESETACCOUNT, TSimResetAccount>},
    {52, 26, Ask<WM_KRELL_POSITION_CURRENCY, KrellPositionCurrencyRequest>},
    {53, 32, Ask<WM_KRELL_POSITION_PAIR_SUBSCRIBE, KrellPairPositionRequest>},
    {53, 26, Ask<WM_KRELL_RISK_LIMITS_SUBSCRIBE, KrellRiskLimitsSubscribeRec>},
    {54, 54, Ask<WM_KRELL_SUBACCOUNT_ASSETCLASS, SubAccountAsset>},
    {55, 90, Ask<WM_KRELL_SUBACCOUNT_PNLBLOCK, SubAccountPlanEditRequest>},
    {56, 35, Ask<WM_KRELL_SUBACCOUNT_ASSETRISK, SubAssetRisk>},
    {57, 59, Ask<WM_KRELL_SUBACCOUNT_RERIZE_BROKERAGE, KrellSubAccountRerizeBrokerageRec>},
    {61, 29, Ask<WM_KRELL_SUBSCRIBE_ACCOUNT_REQUEST, TSubscribeAccountRequest>},
    {62, 61, Ask<WM_KRELL_BOLETA_DIRETA, TSendBoletaDireta>},
    {63, 116, Ask<WM_KRELL_RISK_CREATE, TKestroRiskInner>},
    {64, 38, Ask<WM_KRELL_RISK_ACTION, TKestroRiskInnerAction>},
    {65, 37, Ask<WM_KRELL_SUBACCOUNT_ASSETLIST, SubAccountPlanListRequest>},
    {67, 45, Ask<WM_KRELL_TRADE_HISTORY, KrellTradeHistoryRec>},
    {68, 30, Ask<WM_KRELL_CHANGE_ACCOUNT_NAME, AccountInfo>},
};

TEST(KrellRequests, HaveTheirCodeAndLength) {
  RunOnThread([] {
    TKrellScene scene(std::vector<standin::RoutingBroker>{{.id = 0}});  // the broker of empty records
    ASSERT_TRUE(scene.IsReady());
    scene.server->Plan({.answer = standin::OrderPlan::Ignore});
    for (const TRequestCase& request : kRequests) {
      const size_t before = scene.server->ReceivedRequests(request.nCode).size();
      request.Ask(scene);
      ASSERT_TRUE(WaitFor([&] { return scene.server->ReceivedRequests(request.nCode).size() > before; },
                          std::chrono::seconds(5)))
          << int{request.nCode};
      EXPECT_EQ(scene.server->ReceivedRequests(request.nCode).back().size(), request.nLength)
          << int{request.nCode};
    }
  });
}

TEST(KrellRequests, WriteTextsAsTheServerReadsThem) {
  const auto frame = [](const TKrellFrame& built) { return std::string(built.Bytes()); };
  EXPECT_EQ(frame(TKrellFrame(9, "João"s)), "\x02\x09\x0A\0\x04Jo\xE3o\x03"s);
  EXPECT_EQ(frame(TKrellFrame(9, krell::LongText{"ab"})), "\x02\x09\x09\0\x02\0ab\x03"s);
  EXPECT_EQ(frame(TKrellFrame(9, krell::NameText{"ab"})), "\x02\x09\x09\0\0\x02\x61\x62\x03"s);
  EXPECT_EQ(frame(TKrellFrame(9, std::string(255, 'x'))).size(), 261u);
  EXPECT_EQ(frame(TKrellFrame(9, std::string(256, 'x'))), "") << "never cut";
  EXPECT_EQ(frame(TKrellFrame(9, krell::LongText{std::string(4089, 'x')})).size(), 4096u);
  EXPECT_EQ(frame(TKrellFrame(9, krell::LongText{std::string(4090, 'x')})), "");
}

}  // namespace
}  // namespace kestro
