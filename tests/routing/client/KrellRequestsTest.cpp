#include <gtest/gtest.h>

#include <future>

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

// One row of the table: the request code under which the server files the frame, the expected
// size, and a function that sends a default record. A plain function pointer suffices because
// message and record type are template arguments of Ask.
struct TRequestCase {
  uint8_t nCode;
  size_t nLength;  // of the frame, with all texts empty
  void (*Ask)(TKrellScene&);
};

template <uint32_t nMessage, class Record>
void Ask(TKrellScene& scene) {
  Record record;
  // Decided at compile time for each record type. A strategy packet with no strategy to attach
  // comes out empty, as BuildPositionStrategyPacket does, so the server would receive nothing and
  // the row would time out.
  if constexpr (requires { record.Strategy; }) record.Strategy.emplace();
  scene.Ask(nMessage, std::move(record));
}

// Most lengths build on 24 bytes: 4 for start, type and length, 2 for the broker, 8 for the
// message id, 1 for the code, 8 for the id again and 1 for the end. An empty text adds its length
// prefix. Code 4, for example, adds two short texts, two doubles and two flags: 24 + 2 + 16 + 2 =
// 44. Code 15, with 16 bytes, does not follow this layout. The 29 added to three rows is a
// strategy definition with an empty name.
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
      // Code 53 stands in two rows with different lengths. Counting first makes the second row
      // wait for its own frame instead of measuring the one already there.
      const size_t before = scene.server->ReceivedRequests(request.nCode).size();
      request.Ask(scene);
      // A failed assertion leaves the lambda, so later rows are not tried, whereas a wrong length
      // below lets the loop go on. The code is printed as int because a uint8_t would appear as a
      // character.
      ASSERT_TRUE(WaitFor([&] { return scene.server->ReceivedRequests(request.nCode).size() > before; },
                          std::chrono::seconds(5)))
          << int{request.nCode};
      EXPECT_EQ(scene.server->ReceivedRequests(request.nCode).back().size(), request.nLength)
          << int{request.nCode};
    }
  });
}

// No two fields have the same value.
TEST(KrellRequests, HaveEachValueInItsPlace) {
  // The C++ type of each argument decides its width in the frame: a plain int takes four bytes,
  // int64_t eight, uint8_t one, and a std::string gets a one-byte length in front. Changing a
  // literal's type below therefore changes the expected bytes.
  const auto request = [](uint8_t code, const auto&... fields) {
    return std::string(TKrellFrame(4, uint16_t{1000}, int64_t{90}, code, int64_t{90}, fields...).Bytes());
  };
  const KrellNewOrderRec order{.nMessageID = TMessageID{90},
                               .nKestroID = TLocalOrderID{91},
                               .nBrokerID = TBrokerID{1000},
                               .strAccountID = "account",
                               .strSubAccountID = "sub",
                               .strOperatorID = "operator",
                               .AssetID = {"ABCD3", 'B', 0},
                               .dPrice = 1.5,
                               .nQtd = 92,
                               .nMaxFloor = 93,
                               .Validade = TOrderValidity{11},
                               .dtValidityDate = 2.5,
                               .TipoOrdem = TKrellOrderType{12},
                               .Side = TKrellOrderSide{13},
                               .strSenha = "password"s,
                               .strClOrdID = "C1",
                               .TipoStop = TKrellStopType{14},
                               .dStopPrice = 3.5,
                               .dStopLossPrice = 4.5,
                               .dLossPrice = 5.5,
                               .dStopGainPrice = 6.5,
                               .dGainPrice = 7.5,
                               .TradeStrategy = TKrellTradeStrategy::DayTrade,
                               .ostOrigin = TOrderSourceType{15},
                               .octZero = TKrellClosingType{16},
                               .bIsFinancial = true,
                               .nWalletID = 94,
                               .dtSchedule = 8.5,
                               .nHedgeID = 95,
                               .strDeskID = "desk",
                               .strMEMO = "memo",
                               .nCallID = 96};
  const auto code = [](int value) { return static_cast<uint8_t>(value); };
  // The sub-account travels as a long text behind the trade strategy, which goes out as the int
  // 1002. The -1.0 matches no value set in the record, and strClOrdID is absent from this frame.
  EXPECT_EQ(
      BuildNewOrderPacket(order, 3).Bytes(),
      request(1, "account"s, "password"s, "ABCD3"s, 'B', 1.5, int64_t{92}, code(11), 2.5, code(12), code(13),
              code(14), 3.5, 4.5, 5.5, 6.5, 7.5, 1002, krell::LongText{"sub"}, int64_t{91}, int64_t{93},
              code(15), code(16), -1.0, true, 94, 8.5, 95, "operator"s, "desk"s, "memo"s, int64_t{96}));
  // The same record gives a shorter frame here: the client order id C1 is included, while
  // sub-account, local order id, wallet, hedge, desk and memo are not.
  EXPECT_EQ(
      BuildOrderChangePacket(order, 3).Bytes(),
      request(3, "account"s, "password"s, "ABCD3"s, 'B', "C1"s, 1.5, int64_t{92}, code(11), 2.5, code(12),
              code(13), code(14), 3.5, 4.5, 5.5, 6.5, 7.5, int64_t{93}, code(15), "operator"s));
  // A null strategy leaves the definition out but still gives a frame. With empty texts that would
  // be 105 bytes, against 105 + 29 in the table above. Of the stop prices, only dStopPrice (3.5)
  // is sent.
  EXPECT_EQ(BuildOrderStrategyPacket(order, nullptr).Bytes(),
            request(36, "account"s, "sub"s, "password"s, int64_t{91}, "ABCD3"s, 'B', 1.5, 3.5, int64_t{92},
                    int64_t{93}, code(11), 2.5, code(12), code(13), code(15), 1002, false, 94, 95,
                    "operator"s, "desk"s, "memo"s, int64_t{96}));
  const KrellOrderHistoryRec history{.nBrokerID = TBrokerID{1000},
                                     .strAccountID = "account",
                                     .strSubAccountID = "sub",
                                     .nMessageID = TMessageID{90},
                                     .dtStart = 1.5,
                                     .dtEnd = 2.5,
                                     .bHistory = true};
  EXPECT_EQ(BuildOrderHistoryPacket(history).Bytes(), request(4, "account"s, 1.5, 2.5, false, "sub"s, true));

  RunOnThread([&] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    // This request is taken from the server instead of from a builder. ReceivedRequests returns
    // the frame complete with its start and end bytes, so it compares directly with the result of
    // request().
    scene.Ask(WM_KRELL_CONFIRMATION_RESPONSE, ConfirmationRec{.nBrokerID = TBrokerID{1000},
                                                              .strAccount = "account",
                                                              .strResultID = "result",
                                                              .bConfirm = true,
                                                              .nMessageID = TMessageID{90}});
    ASSERT_TRUE(WaitFor([&] { return !scene.server->ReceivedRequests(28).empty(); }));
    EXPECT_EQ(scene.server->ReceivedRequests(28)[0], request(28, "account"s, "result"s, true));
  });
}

TEST(KrellRequests, TellWhatTheClocksOfExchangesDifferBy) {
  RunOnThread([] {
    TKrellScene scene;
    // Two offsets for the same exchange: the later one must replace the first, and a negative one
    // must keep its sign.
    for (const int32_t offset : {60, -180})
      scene.Ask(WM_KRELL_ADD_EXCHANGE_TIMEZONE_OFFSET, ExchangeOffset{'B', offset});
    // The offsets belong to the client's thread, so they are read by a task posted there, behind
    // the two requests. Capturing kept by reference works because get() blocks until the task has
    // set the value.
    std::promise<int32_t> kept;
    platform::PostTask(scene.client->ThreadID(),
                       [&] { kept.set_value(scene.client->Processor().m_dctTimeZoneOffsets.at('B')); });
    EXPECT_EQ(kept.get_future().get(), -180);
  });
}

TEST(KrellRequests, WriteTextsAsTheServerReadsThem) {
  const auto frame = [](const TKrellFrame& built) { return std::string(built.Bytes()); };
  // The five UTF-8 bytes of the name become four, with E3 for the accented letter. The length 0A
  // counts the whole frame: 1 + 1 + 2 + 1 + 4 + 1 = 10. The s suffix keeps the literals from
  // ending at their first zero byte.
  EXPECT_EQ(frame(TKrellFrame(9, "João"s)), "\x02\x09\x0A\0\x04Jo\xE3o\x03"s);
  EXPECT_EQ(frame(TKrellFrame(9, krell::LongText{"ab"})), "\x02\x09\x09\0\x02\0ab\x03"s);
  // A name text has the high byte of its length first, a long text the low byte. The letters are
  // written as \x61\x62 because a hex escape takes in every hex digit after it, so \x02ab would be
  // read as one character.
  EXPECT_EQ(frame(TKrellFrame(9, krell::NameText{"ab"})), "\x02\x09\x09\0\0\x02\x61\x62\x03"s);
  // 255 is the most a one-byte length can hold: 4 + 1 + 255 + 1 = 261. One character more empties
  // the whole frame.
  EXPECT_EQ(frame(TKrellFrame(9, std::string(255, 'x'))).size(), 261u);
  EXPECT_EQ(frame(TKrellFrame(9, std::string(256, 'x'))), "") << "never cut";
  // A frame may have 4096 bytes: 4 + 2 + 4089 + 1 reaches that exactly, and with 4090 characters
  // nothing is built.
  EXPECT_EQ(frame(TKrellFrame(9, krell::LongText{std::string(4089, 'x')})).size(), 4096u);
  EXPECT_EQ(frame(TKrellFrame(9, krell::LongText{std::string(4090, 'x')})), "");
}

}  // namespace
}  // namespace kestro
