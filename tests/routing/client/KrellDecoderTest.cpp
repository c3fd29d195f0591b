/*
 * Feeds a decoder with frames built by hand and checks what reaches a recording manager. Say wraps
 * fields into a broker message, the decoder reads it, and finished records arrive either directly
 * or through messages, for which Reports waits. Much of the decoder's work is gathering: pieces
 * are held until a flag or an end message completes them, are told once, and are then forgotten.
 * Fields have no names in a frame, so their order and width in these tests are part of what is
 * checked. The last tests send random and shortened frames.
 */
#include <gtest/gtest.h>

#include <random>

#include "core/CompressionU.h"
#include "core/KestroDateUtils.h"
#include "core/WindowMessages.h"
#include "records/AccountDescription.h"
#include "records/AccountRecords.h"
#include "routing/client/KrellRequestsU.h"
#include "routing/client/KrellScene.h"
#include "support/PositionAge.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using krell::LongText;
using krell::NameText;
using test::RunOnThread;
using test::TRecordingRoteamento;
using test::WaitFor;

constexpr TDateTime kNoon = 45292.5;  // 1 January 2024

// The decoder with nobody around it but the manager.
struct TDecoderScene final : IKrellSession {
  bool CanSend() const override { return canSend; }
  std::string WhyNotReady() const override { return "alone"; }
  bool Send(const TKrellFrame&) override { return false; }
  bool HasSentAll() const override { return true; }
  // Counts up here and down in ForgetPendingMessage, so it tells how many requests are still open.
  // Answered ids are kept apart in a list of their own.
  void RegisterPendingMessage(TMessageID, TBrokerID, std::string_view, TMessageType) override { ++awaited; }
  void PendingMsgIDReceived(TMessageID nMsgID, TBrokerID) override { answered.push_back(nMsgID); }
  void ForgetPendingMessage(TMessageID, TBrokerID, TMessageType) override { --awaited; }
  void Reconnect() override { ++reconnects; }
  TDateTime ServerNow() const override { return kNoon; }
  TPositionAge NextPositionAge() override { return test::NextPositionAge(); }
  // Exchange 'R' stands for replays in these tests, and others such as 'B' are live.
  bool IsReplayExchange(uint8_t nExchange) const override { return nExchange == 'R'; }

  TDecoderScene() { g_Roteamento = &manager; }
  ~TDecoderScene() { g_Roteamento = nullptr; }

  // One broker message with these fields.
  template <class... Fields>
  void Say(uint8_t subType, const Fields&... fields) {
    // The broker id 1000 must match the one in the ServiceState frames, or a version set there
    // would not apply here.
    decoder.ProcessFrame(TKrellFrame(5, uint16_t{1000}, subType, fields...).Bytes());
  }
  // The records that arrive under the message, once there are so many.
  template <uint32_t nMessage>
  auto Reports(size_t count = 1) {
    EXPECT_TRUE(WaitFor([&] { return manager.Count(nMessage) >= count; }, std::chrono::seconds(5)))
        << nMessage;
    // Takes the records out of the manager, so a later call for the same message sees new ones
    // only.
    auto records = manager.template Reports<nMessage>();
    EXPECT_EQ(records.size(), count);
    // If too few have come, the check above has failed already, and empty records fill up the rest
    // so that a caller's [0] stays valid.
    records.resize(count);
    return records;
  }

  std::vector<TMessageID> answered;
  bool canSend = false;
  int reconnects = 0, awaited = 0;
  TRecordingRoteamento manager;
  TKrellOrderHistories histories{*this};
  TKrellDownloads<KrellTradeHistoryRec> trades{
      *this, {"TradeHistory", 3, TMessageType::mtTradeHistory, LogRoteamento}};
  // Declared last because it is built from the members above and must be destroyed before them.
  TKrellProtocolDecoder decoder{*this, histories, trades};
};

// The types matter as much as the values, as each field is written in the width of its type: one
// byte for these, eight for kNone.
constexpr uint8_t kNo = 0, kYes = 1;
constexpr int64_t kNone = 0;
const std::string kEmpty;

// What every order report has.
std::string OrderBody(const std::string& clOrdID, TDateTime updated, TDateTime closed, uint8_t hasTrades,
                      uint8_t isHistory) {
  const double price = 12.5;
  const TKrellFrame frame(5, "ACC1"s, "ABCD3"s, 'B', clOrdID, kEmpty, kEmpty, price, int64_t{100}, kNo, kNone,
                          kNo, kNo, kNo, kNone, kNone, kNone, kNoon, updated, closed, kNo, kNone, kNone,
                          kNone, kNone, kNone, kNo, int32_t{0}, LongText{}, LongText{}, kNone, kNone, kNo,
                          hasTrades, isHistory);
  // Cuts off the four bytes in front and the one behind that the frame puts around its fields. Say
  // adds its own around the result.
  return std::string(frame.Bytes().substr(4, frame.Bytes().size() - 5));
}

// Adds bytes as they are. A string field would get its length in front, which these ready-made
// blocks must not have.
struct TRaw {
  std::string_view bytes;
  void AddTo(TKrellFrame& frame) const {
    for (const char byte : bytes) frame.Add(byte);
  }
};

TEST(KrellDecoder, KnowsWhatOldServersLeaveOutOfAnOrder) {
  RunOnThread([] {
    TDecoderScene scene;
    // Tells version 3 for the broker. The layout of the orders that follow is chosen by it.
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 5, 3));
    scene.Say(3, TRaw{OrderBody("C1", kNoon, 0, kNo, kNo)});
    ASSERT_EQ(scene.manager.Orders().size(), 1u);
    const KrellOrderRec order = scene.manager.Orders()[0];
    EXPECT_EQ(order.dPrice, 12.5);
    // OrderBody ends with the history flag, so the fields from here on are not in the message.
    // Each must get its own value for "not told", which is not always zero.
    EXPECT_EQ(order.nKestroID, TLocalOrderID::None);
    EXPECT_EQ(order.nMessageID, TMessageID::None);
    EXPECT_EQ(order.brrRejectReason, 200);
    EXPECT_EQ(order.nEventID, -1);
    EXPECT_EQ(order.nStrategyID, -2);
    EXPECT_EQ(order.octClosing, TKrellClosingType::Unknown);
  });
}

// Others trade on the same connection.
TEST(KrellDecoder, AsksLessAndLessOftenForANewConnection) {
  constexpr std::chrono::milliseconds kPause(50);
  // Shared by all reporters and short, so that the doubled pauses don't make the test slow.
  TKrellReporter::ReconnectionPause = kPause;
  RunOnThread([&] {
    TDecoderScene scene;
    scene.canSend = true;
    const auto start = std::chrono::steady_clock::now();
    for (int count = 1; count <= 4; ++count) {
      // A service that tells version 0 makes the decoder ask for a new connection.
      scene.decoder.ProcessFrame(standin::ServiceState(1000, 5, 0));
      ASSERT_TRUE(WaitFor([&] { return scene.reconnects == count; }));
    }
    // The pause doubles from one request to the next: 50, 100 and 200 ms, so at least 350 ms in
    // all.
    EXPECT_GE(std::chrono::steady_clock::now() - start, (1 + 2 + 4) * kPause);
    // One that has its version again needs none.
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 5, 0));
    // The version arrives while the next request still waits for its pause, and so calls it off.
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 5, 3));
    // The pause would now be 400 ms if it doubled again, so a second is long enough to notice a
    // fifth request.
    EXPECT_FALSE(WaitFor([&] { return scene.reconnects > 4; }, std::chrono::seconds(1)));
  });
}

// A request that nobody answers would end the connection of all brokers.
TEST(KrellDecoder, AwaitsNoTradesOfABrokerThatIsGone) {
  RunOnThread([] {
    TDecoderScene scene;
    scene.canSend = true;
    // Claims that each request was sent, since one that fails to go out would not be awaited.
    scene.trades.SetSend([](const auto&) { return true; });
    for (const int32_t broker : {1000, 77}) scene.trades.Add({.nBrokerID = TBrokerID{broker}});
    EXPECT_EQ(scene.awaited, 2);
    // The broker's service is down, so its own request is given up, while that of broker 77 stays
    // open.
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 0, 3));
    EXPECT_EQ(scene.awaited, 1);
  });
}

// The fields of an order lie where its version says.
TEST(KrellDecoder, ReadsReportsOfAServiceThatHasLostItsVersion) {
  RunOnThread([] {
    TDecoderScene scene;
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 5, 3));
    // Version 0 must not replace the 3 that is known, or the next report would be read with the
    // wrong layout.
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 2, 0));
    scene.Say(3, TRaw{OrderBody("C1", kNoon, 0, kNo, kNo)});
    scene.decoder.Disconnect();
    // After a new connection too, the first thing heard is a service without a version, and the
    // report that follows must still be readable.
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 5, 0));
    scene.Say(3, TRaw{OrderBody("C2", kNoon, 0, kNo, kNo)});
    // A wrong layout would shift the fields, and the price would hardly come out as 12.5.
    for (const KrellOrderRec& order : scene.manager.Orders()) EXPECT_EQ(order.dPrice, 12.5);
    EXPECT_EQ(scene.manager.Orders().size(), 2u);
  });
}

TEST(KrellDecoder, GathersTheOrdersOfAHistory) {
  RunOnThread([] {
    TDecoderScene scene;
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 5, 3));
    // No closing time means that the order is still open. The history flag holds all four back
    // until the list ends.
    scene.Say(3, TRaw{OrderBody("open", kNoon, 0, kNo, kYes)});
    scene.Say(3, TRaw{OrderBody("late", kNoon, kNoon, kNo, kYes)});
    // A tenth of a day earlier than "late". It arrives after it but has to come out before it, as
    // closed orders are sorted by their last update.
    scene.Say(3, TRaw{OrderBody("early", kNoon - 0.1, kNoon, kNo, kYes)});
    // Its last update lies a day before the session's clock, so it goes to the history and not to
    // today's orders.
    scene.Say(3, TRaw{OrderBody("yesterday", kNoon - 1, kNoon - 1, kNo, kYes)});
    EXPECT_TRUE(scene.manager.Orders().empty());
    scene.Say(10, "ACC1"s, uint8_t{1});  // a page ends, not the list
    scene.Say(10, "ACC1"s, uint8_t{0});
    ASSERT_EQ(scene.manager.Histories().size(), 1u);
    const KrellOrderHistoryListRec list = scene.manager.Histories()[0];
    ASSERT_EQ(list.lstOrderToday.size(), 3u);
    EXPECT_EQ(list.lstOrderToday[0].strClOrdID, "early");
    EXPECT_EQ(list.lstOrderToday[2].strClOrdID, "open") << "closed orders come first";
    EXPECT_EQ(list.lstOrderHistory.size(), 1u);
    // A second end without orders in between gives an empty list, which shows that the first end
    // cleared what was gathered.
    scene.Say(10, "ACC1"s, uint8_t{0});
    EXPECT_TRUE(scene.manager.Histories().at(1).lstOrderToday.empty()) << "it is told once";
  });
}

TEST(KrellDecoder, GathersTheTradesOfAnOrder) {
  RunOnThread([] {
    TDecoderScene scene;
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 5, 3));
    // The order says that trades follow, so it is kept back until the last of them is there.
    scene.Say(3, TRaw{OrderBody("C1", kNoon, 0, kYes, kNo)});
    // The flag after the order's id tells whether this is the last trade. Here one more comes.
    scene.Say(5, "ACC1"s, "C1"s, kNo, kNoon, int64_t{40}, 12.5, kNo, "E1"s);
    EXPECT_TRUE(scene.manager.Orders().empty());
    scene.Say(5, "ACC1"s, "C1"s, kYes, kNoon, int64_t{60}, 12.5, kNo, "E2"s);
    ASSERT_EQ(scene.manager.Orders().size(), 1u);
    EXPECT_EQ(scene.manager.Orders()[0].lstTrade.size(), 2u);
  });
}

// A fill may be in it.
TEST(KrellDecoder, HandsOnAnOrderWhoseTradesNeverCome) {
  RunOnThread([] {
    TDecoderScene scene;
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 5, 3));
    scene.Say(3, TRaw{OrderBody("C1", kNoon, 0, kYes, kNo)});
    // The last trade of another order must not release C1.
    scene.Say(5, "ACC1"s, "other"s, kYes);
    EXPECT_TRUE(scene.manager.Orders().empty());
    // The next report shows that no more trades will come for C1. It is handed on first, so the
    // orders keep the sequence in which they were sent.
    scene.Say(3, TRaw{OrderBody("C2", kNoon, 0, kNo, kNo)});
    ASSERT_EQ(scene.manager.Orders().size(), 2u);
    EXPECT_EQ(scene.manager.Orders()[0].strClOrdID, "C1");
  });
}

StrategyDefinitionRec SomeStrategy() {
  StrategyDefinitionRec strategy{
      .nStrategyID = 7, .strName = "out", .bEnabledGain = true, .dtHourClose = 0.7};
  strategy.lstProfitRules.push_back({.dQtdRatio = 1, .OrderType = TKrellOrderType::Limit, .dPriceDelta = 5});
  strategy.lstLossRules.push_back({.dQtdRatio = 0.5, .bUseStopRule = true, .StopRule = {.dTrailFreq = 3}});
  return strategy;
}

TEST(KrellDecoder, ReadsStrategiesAsTheyAreWritten) {
  RunOnThread([] {
    TDecoderScene scene;
    const auto written = [](const StrategyDefinitionRec& strategy) {
      const TKrellFrame frame = BuildOCOStrategyChange({.Strategy = strategy});
      // Keeps just the strategy: 27 bytes lie before it in the request and one after it.
      return std::string(frame.Bytes().substr(27, frame.Bytes().size() - 28));
    };
    const std::string block = written(SomeStrategy());
    // The terms add up to 145 bytes. If a field is added to the written form or taken from it,
    // this fails before the reading does.
    EXPECT_EQ(block.size(), 8u + 1 + 3 + 3 + 8 + 1 + 4 + 35 + 4 + 78);
    // The number 1002 in front of the strategy arrives as DayTrade, so this field is translated
    // and not copied.
    scene.Say(40, "ACC1"s, kEmpty, "ABCD3"s, 'B', int64_t{5}, int32_t{1002}, TRaw{block});
    const auto position = scene.Reports<WM_OCO_STRATEGY_POSITION_RETURN>()[0];
    EXPECT_EQ(position.stStrategy, TKrellTradeStrategy::DayTrade);
    ASSERT_TRUE(position.Strategy);
    EXPECT_EQ(position.Strategy->strName, "out");
    EXPECT_EQ(position.Strategy->lstProfitRules, SomeStrategy().lstProfitRules);
    EXPECT_EQ(position.Strategy->lstLossRules.at(0).StopRule.dTrailFreq, 3);

    StrategyDefinitionRec timeless = SomeStrategy();
    timeless.bEnableHour = true;
    // A time that is not a number can't be compared with the clock, so the reader has to switch
    // the closing hour off.
    timeless.dtHourClose = std::nan("");
    scene.Say(40, "ACC1"s, kEmpty, "ABCD3"s, 'B', int64_t{5}, int32_t{0}, TRaw{written(timeless)});
    EXPECT_FALSE(scene.Reports<WM_OCO_STRATEGY_POSITION_RETURN>()[0].Strategy->bEnableHour);

    // A damaged list is an answer, too: without one the session would end, again and again.
    scene.Say(64, "ACC1"s, int64_t{6}, int32_t{1'000});
    EXPECT_EQ(scene.answered, std::vector{TMessageID{6}});
  });
}

TEST(KrellDecoder, JoinsListsThatComeInPieces) {
  RunOnThread([] {
    TDecoderScene scene;
    // The first flag says whether the entry belongs to a list, the second whether it is the last
    // one.
    const auto sub = [&](const char* name, uint8_t isList, uint8_t isLast) {
      scene.Say(11, "M"s, std::string(name), NameText{"x"}, kYes, kYes, int32_t{1}, isList, isLast);
    };
    sub("a", kYes, kNo);
    sub("b", kYes, kYes);
    sub("c", kNo, kNo);
    const auto subAccounts = scene.Reports<WM_KRELL_SUBACCOUNT_LIST_RETURN>(2);
    EXPECT_EQ(subAccounts[0].lstSubAccounts.size(), 2u);
    EXPECT_EQ(subAccounts[1].lstSubAccounts.size(), 1u) << "one by itself goes on at once";

    // A group goes on over several messages.
    scene.Say(21, int32_t{4}, "M"s, kEmpty, NameText{"old"}, int32_t{1}, "a"s, kYes, kYes, kNo);
    scene.Say(21, int32_t{4}, "M"s, kEmpty, NameText{"new"}, int32_t{2}, "b"s, "c"s, kYes, kYes, kYes);
    const auto groups = scene.Reports<WM_KRELL_SUBACCOUNT_GROUP_LIST_RETURN>()[0].lstSubAccountGroups;
    ASSERT_EQ(groups.size(), 1u);
    EXPECT_EQ(groups[0].strName, "new");
    EXPECT_EQ(groups[0].lstSubAccounts, (std::vector<std::string>{"a", "b", "c"}));

    // A single operator amid the list of all has no part in it.
    const auto operators = [&](const char* name, uint8_t isList, uint8_t isLast) {
      scene.Say(59, std::string(name), int32_t{1}, "ACC1"s, isList, isLast);
    };
    operators("one", kYes, kNo);
    // Its flag for the last one is set, but as it is no part of a list it must not close the list
    // that "one" has begun.
    operators("changed", kNo, kYes);
    operators("two", kYes, kYes);
    EXPECT_EQ(scene.Reports<WM_KRELL_GHP_UPDATE>()[0].strGHP, "changed");
    EXPECT_EQ(scene.Reports<WM_KRELL_GHP_LIST>()[0].size(), 2u);

    // Account A1 with plan 23 is not account A12 with plan 3.
    scene.Say(63, int32_t{1}, "A1"s, int32_t{23}, int32_t{1}, "X"s, 'B', kNo);
    scene.Say(63, int32_t{1}, "A12"s, int32_t{3}, int32_t{1}, "Y"s, 'B', kYes);
    const auto assets = scene.Reports<WM_KRELL_SUBACCOUNT_ASSETLIST>()[0].lstAssetsAllowed;
    // The last flag came for A12, so its list alone goes out, without the asset of A1.
    ASSERT_EQ(assets.size(), 1u);
    EXPECT_TRUE(assets[0].bEnabled);

    scene.Say(19, "M"s, int64_t{5}, 0.1, 0.2, kNoon);
    // The values from message 19 wait for this one, whose flag ends the list, and both kinds go
    // out in a single record.
    scene.Say(20, "M"s, kYes, 'B', "AB"s, kYes, kYes, int64_t{5}, 0.1, 0.2, kNoon);
    const auto brokerages = scene.Reports<WM_KRELL_SUBACCOUNT_BROKERAGE_RETURN>()[0];
    EXPECT_EQ(brokerages.lstBrokerages.size(), 1u);
    EXPECT_EQ(brokerages.lstBrokeragesPrefix.size(), 1u);
    // The two rates differ so that a swap of neighbouring fields would show.
    EXPECT_EQ(brokerages.lstBrokerages[0].sISSTax, 0.1);
    EXPECT_EQ(brokerages.lstBrokerages[0].sEmoluments, 0.2);
  });
}

TEST(KrellDecoder, HoldsRiskSettingsUntilAllAreThere) {
  RunOnThread([] {
    TDecoderScene scene;
    const auto account = [&](const char* name, uint8_t hasPrefixes) {
      scene.Say(15, std::string(name), int32_t{1}, kYes, kNo, kNone, kNone, kNone, kNone, kNone, kNone,
                int32_t{5}, int32_t{6}, kNone, hasPrefixes);
    };
    // No list is open and no prefixes are announced, so this account is told at once.
    account("A", kNo);
    const auto single = scene.Reports<WM_KRELL_RISK_ACCOUNT_RETURN>()[0];
    EXPECT_EQ(single.at("A").dThreshold, 0);
    // The last field says that more follows. Accounts from here on are held until the same message
    // comes with that flag set.
    scene.Say(18, kNone, int32_t{0}, int32_t{2}, kNo);
    account("B", kNo);
    account("C", kYes);
    // C has announced prefixes, so it is complete only with this message.
    scene.Say(16, "C"s, kYes, "WIN"s, 'F', kYes, int64_t{1}, int64_t{2}, int64_t{3}, kNone);
    scene.Say(18, kNone, int32_t{0}, int32_t{2}, kYes);
    const auto all = scene.Reports<WM_KRELL_RISK_ACCOUNT_RETURN>()[0];
    EXPECT_EQ(all.size(), 2u);
    ASSERT_EQ(all.at("C").lstPrefixRisk.size(), 1u);
    EXPECT_EQ(all.at("C").lstPrefixRisk[0].nQtdLongLimit, 2);
    EXPECT_EQ(all.at("C").lstPrefixRisk[0].nQtdShortLimit, 3);
    // Takes the group report that ended the list. Once it is there, an account report sent along
    // with it would be there too.
    scene.Reports<WM_KRELL_RISK_GROUP_RETURN>();
    EXPECT_EQ(scene.manager.Count(WM_KRELL_RISK_ACCOUNT_RETURN), 0u) << "they were told once";

    // One that changes later, with two messages of prefixes
    const auto prefix = [&](const char* name, const char* text, uint8_t isLast) {
      scene.Say(16, std::string(name), isLast, std::string(text), 'F', kYes, int64_t{1}, int64_t{2},
                int64_t{3}, kNone);
    };
    account("C", kYes);
    prefix("C", "WIN", kNo);
    // An unknown account whose flag says "last" must not release C, which still waits for a prefix
    // of its own.
    prefix("nobody", "WDO", kYes);
    EXPECT_EQ(scene.manager.Count(WM_KRELL_RISK_ACCOUNT_RETURN), 0u) << "more will come";
    prefix("C", "DOL", kYes);
    const auto changed = scene.Reports<WM_KRELL_RISK_ACCOUNT_RETURN>()[0];
    EXPECT_EQ(changed.size(), 1u);
    ASSERT_EQ(changed.at("C").lstPrefixRisk.size(), 2u);
    // The prefixes keep the sequence in which they came.
    EXPECT_EQ(changed.at("C").lstPrefixRisk[0].strPrefix, "WIN");
    EXPECT_EQ(changed.at("C").lstPrefixRisk[1].strPrefix, "DOL");
  });
}

TEST(KrellDecoder, TakesEachValueFromItsPlace) {
  RunOnThread([] {
    TDecoderScene scene;
    // The fourth value names another service than that of the orders, so version 3 is reported for
    // it and the broker's own version stays 0.
    scene.decoder.ProcessFrame(standin::ServiceState(1000, 5, 3, 7));
    EXPECT_EQ(scene.Reports<WM_OCO_STRATEGY_CONNECTION_STATE>()[0].nProtocolVersion, 3);
    EXPECT_EQ(scene.decoder.ProtocolVersion(TBrokerID{1000}), 0) << "that of another service";

    // Servers that do not say whether orders need a password want one.
    scene.Say(7, NameText{"SIM"}, NameText{"Simulator"}, int32_t{999}, uint8_t{2}, kNo, kNo, kNo);
    // Two flags are set among many that are not, so a reader that is off by one field would mix up
    // the iceberg and financial rights.
    scene.Say(46, kNo, kYes, kNo, kNo, kNo, kYes, kNo, kNo);
    // End type 11 closes the description, and the permissions go out with it.
    scene.Say(10, kEmpty, uint8_t{11});
    const BrokerDesc broker = scene.Reports<WM_KRELL_BROKER_DESC>()[0];
    EXPECT_TRUE(broker.bAuthenticatePasswd);
    ASSERT_EQ(broker.lstPermission.size(), 1u);
    EXPECT_TRUE(broker.lstPermission[0].bHasIceberg);
    EXPECT_FALSE(broker.lstPermission[0].bHasFinancial);

    scene.Say(57, int32_t{0}, "ACC1"s, int64_t{5}, kNo, kEmpty, 'B', "ABCD3"s, kNo, kNo, kNo, kNo, 1.5, 2.5);
    ASSERT_EQ(scene.manager.Configs().size(), 1u);
    EXPECT_EQ(scene.manager.Configs()[0].dLeverBuy, 1.5);
    EXPECT_EQ(scene.manager.Configs()[0].dLeverSell, 2.5);

    // The numbers run from 1 to 11 without repeats, so a value that lands in the wrong field can
    // be traced to its place.
    scene.Say(12, "ACC1"s, NameText{"plan"}, int32_t{1}, int32_t{2}, int64_t{3}, int64_t{4}, kNo, kNo, kNo,
              kNo, kNo, kNo, int32_t{5}, int32_t{6}, int32_t{7}, int32_t{8}, int64_t{9}, int64_t{10}, kYes,
              kNo, kNo, int32_t{11});
    const SubAccountPlanDesc plan =
        scene.Reports<WM_KRELL_SUBACCOUNT_PLAN_LIST_RETURN>()[0].lstSubAccountPlans.at(0);
    EXPECT_EQ(plan.curLimitePerdaDiaria.raw, 3);
    EXPECT_EQ(plan.curLimitePerdaMes.raw, 4);
    EXPECT_EQ(plan.nPosicaoMaximaDIBMF, 11);

    scene.Say(14, "ACC1"s, int32_t{0}, int32_t{5}, int32_t{6});
    const KrellTradeHistoryChecksumRec sum = scene.Reports<WM_KRELL_TRADE_CHECKSUM_RETURN>()[0];
    EXPECT_EQ(sum.nCount, 5u);
    EXPECT_EQ(sum.nChecksum, 6u);

    // Open positions come as message 24 and daily ones as 25. Both wait for end type 4 and arrive
    // in one record.
    scene.Say(24, "ACC1"s, kEmpty, kYes, "ABCD3"s, 'B', kYes, kNo, kNo, kNo, kNo, 'B', int64_t{1}, 2.5, kNoon,
              int64_t{3}, int64_t{4}, kNo, int32_t{0}, int64_t{5});
    scene.Say(25, "ACC1"s, kEmpty, kYes, "ABCD3"s, 'B', int64_t{1}, int64_t{2}, 3.5, 4.5, kNo, kNo,
              int64_t{5}, int64_t{6}, 7.5, 8.5);
    scene.Say(10, "ACC1"s, uint8_t{4});
    ASSERT_EQ(scene.manager.Positions().size(), 1u);
    const KrellOrderHistoryListRec positions = scene.manager.Positions()[0];
    ASSERT_EQ(positions.lstOpen.size(), 1u);
    EXPECT_EQ(positions.lstOpen[0].apIntraday.dAvgPrice, 2.5);
    // The quantity of open sell orders comes before that of the buy orders, which is easily turned
    // round.
    EXPECT_EQ(positions.lstOpen[0].nSellOpenQtd, 3);
    EXPECT_EQ(positions.lstOpen[0].nBuyOpenQtd, 4);
    EXPECT_EQ(positions.lstOpen[0].nLastEventID, 5);
    ASSERT_EQ(positions.lstDaily.size(), 1u);
    EXPECT_EQ(positions.lstDaily[0].nIntradaySellQtd, 2);
    EXPECT_EQ(positions.lstDaily[0].dConsolBuyAvgPrice, 7.5);
    EXPECT_EQ(positions.ResultType, TReportEndType::PositionEnd);

    // A list of which one could not be read is not all that the account holds.
    scene.Say(25, "ACC1"s, kEmpty, kYes, "ABCD3"s);
    scene.Say(10, "ACC1"s, uint8_t{4});
    EXPECT_EQ(scene.manager.Positions().at(1).ResultType, TReportEndType::Partial);
    // The mark for a partial list is cleared once it is told, so the next list counts as whole
    // again.
    scene.Say(10, "ACC1"s, uint8_t{4});
    EXPECT_EQ(scene.manager.Positions().at(2).ResultType, TReportEndType::PositionEnd);
  });
}

// ---- Compressed blocks

std::string Operation(uint64_t id, uint8_t isLastPart, TDateTime opened) {
  const TKrellFrame frame(5, isLastPart, "ABCD3"s, 'B', id, opened, 0.0, kYes, int64_t{1}, int64_t{0}, 1.0,
                          0.0, 0.1, int32_t{0}, int32_t{1}, int32_t{9}, "C1"s, "ABCD3"s, int64_t{1}, 1.0,
                          kYes, kYes, opened);
  // Cuts off the frame's own bytes, as OrderBody does, so that several operations can be joined
  // into one block.
  return std::string(frame.Bytes().substr(4, frame.Bytes().size() - 5));
}

TEST(KrellDecoder, ContinuesAnOperationInTheNextMessage) {
  RunOnThread([] {
    TDecoderScene scene;
    const auto say = [&](const std::string& operations, int32_t count) {
      const std::string packed = Deflate(operations, 6);
      // The count of operations and the length of the packed block both stand before the block,
      // and the cases further down let them disagree with it.
      scene.Say(27, int64_t{8}, "ACC1"s, "S"s, count, kNo, static_cast<int32_t>(packed.size()), TRaw{packed});
    };
    // Operation 2 is not finished here, and its last part comes with the next message under the
    // same id.
    say(Operation(1, kYes, kNoon) + Operation(2, kNo, kNoon + 1), 2);
    say(Operation(2, kYes, kNoon + 1), 1);
    EXPECT_EQ(scene.Reports<WM_PERFORMANCE_HISTORY_PROGRESS>(2)[1].dtLastDateRcvd, kNoon + 1);
    scene.Say(10, "ACC1"s, uint8_t{6}, "S"s, int64_t{8});
    const auto report = scene.Reports<WM_PERFORMANCE_HISTORY_RESULT>()[0];
    ASSERT_EQ(report.lstOperation.size(), 2u);
    // Each part brought one trade, and they are joined in one operation.
    EXPECT_EQ(report.lstOperation[1].lstTrades.size(), 2u);
    // The quantity is repeated in each part and must not be added up: it stays 1 and doesn't
    // become 2.
    EXPECT_EQ(report.lstOperation[1].nBuyQtd, 1);
    EXPECT_EQ(report.lstOperation[1].nSellQtd, 0);

    // More than a block may hold, fewer than it says, or no block at all.
    say(std::string(5000, '\0'), 1);
    say(Operation(3, kYes, kNoon), 9);
    scene.Say(27, int64_t{8}, "ACC1"s, "S"s, int32_t{1}, kNo, int32_t{3}, TRaw{"abc"});
    scene.Say(10, "ACC1"s, uint8_t{6}, "S"s, int64_t{8});
    // The one whole operation of the second block is kept, and the other two blocks add nothing.
    EXPECT_EQ(scene.Reports<WM_PERFORMANCE_HISTORY_RESULT>()[0].lstOperation.size(), 1u);
  });
}

TEST(KrellDecoder, KeepsReplaysApart) {
  RunOnThread([] {
    TDecoderScene scene;
    const auto position = [&](char exchange) {
      scene.Say(24, "ACC1"s, kEmpty, kYes, "ABCD3"s, exchange, kNo, kNo, kNo, kNo, kNo, kNoon, kNone, kNone,
                kNo, int32_t{0}, kNone);
      scene.Say(25, "ACC1"s, kEmpty, kYes, "ABCD3"s, exchange, kNone, kNone, 0.0, 0.0, kNo, kNo, kNone, kNone,
                0.0, 0.0);
    };
    position('R');
    scene.Say(10, "ACC1"s, uint8_t{4});
    position('B');
    position('R');
    // End type 5 closes the replay positions and 4 the live ones. Neither may hand on or drop what
    // belongs to the other.
    scene.Say(10, "ACC1"s, uint8_t{5});
    scene.Say(10, "ACC1"s, uint8_t{4});
    const auto lists = scene.manager.Positions();
    ASSERT_EQ(lists.size(), 3u);
    for (size_t i = 0; i < lists.size(); ++i) {
      // The first list is empty, since only a replay position had come. The second holds both
      // replays, 3 - 1 = 2, and the third the one live position, 3 - 2 = 1.
      EXPECT_EQ(lists[i].lstOpen.size(), i == 0 ? 0u : 3u - i) << i;
      EXPECT_EQ(lists[i].lstDaily.size(), i == 0 ? 0u : 3u - i) << i;
    }

    std::string operation = Operation(1, kYes, kNoon);
    // The exchange is at index 7: one byte for the flag, one for the length of the name and five
    // for "ABCD3" come before it.
    operation[7] = 'R';
    const std::string packed = Deflate(operation, 6);
    scene.Say(27, int64_t{-1}, "ACC1"s, kEmpty, int32_t{1}, kNo, static_cast<int32_t>(packed.size()),
              TRaw{packed});
    scene.Say(10, "ACC1"s, uint8_t{6}, kEmpty, int64_t{8});
    // End type 6 asks for live operations, and the one that is held is a replay. It has to stay
    // there for type 9.
    EXPECT_TRUE(scene.Reports<WM_PERFORMANCE_HISTORY_RESULT>()[0].lstOperation.empty());
    scene.Say(10, "ACC1"s, uint8_t{9}, kEmpty, int64_t{8});
    EXPECT_EQ(scene.Reports<WM_PERFORMANCE_HISTORY_RESULT>()[0].lstOperation.size(), 1u);
    EXPECT_EQ(scene.manager.Count(WM_PERFORMANCE_HISTORY_PROGRESS), 0u) << "nobody asked";
  });
}

TEST(KrellDecoder, JoinsTheTradesOfAnAccount) {
  RunOnThread([] {
    TDecoderScene scene;
    const TKrellFrame one(5, "C1"s, "ABCD3"s, 'B', kYes, kNoon, int64_t{100}, 12.5, kNone);
    const std::string trade(one.Bytes().substr(4, one.Bytes().size() - 5));
    const auto say = [&](const std::string& block, int32_t count, uint8_t isLast) {
      const std::string packed = Deflate(block, 6);
      // Written byte by byte to fix the layout: the name with its length, a number of four bytes,
      // the count in four and the packed length in two, lowest byte first. Count and length must
      // each stay below 256 here.
      scene.decoder.ProcessFrame(standin::BrokerMessage(
          1000, 68,
          "\x04"
          "ACC1" +
              std::string(4, '\0') + static_cast<char>(count) + std::string(3, '\0') +
              static_cast<char>(packed.size()) + '\0' + packed + static_cast<char>(isLast)));
    };
    say(trade + trade, 2, kNo);
    // The block says three and holds one. That one is kept, which makes three together with the
    // two before it.
    say(trade, 3, kNo);  // two are missing
    EXPECT_EQ(scene.manager.Count(WM_KRELL_TRADE_HISTORY_RETURN), 0u);
    // The last message may be empty, and its flag alone ends the list.
    scene.Say(68, "ACC1"s, int32_t{0}, int32_t{0}, LongText{}, kYes);
    const auto list = scene.Reports<WM_KRELL_TRADE_HISTORY_RETURN>()[0];
    ASSERT_EQ(list.lstTrades.size(), 3u);
    EXPECT_EQ(list.lstTrades[0].dPrice, 12.5);
    EXPECT_EQ(list.lstTrades[0].strAccID, "ACC1");
    // Ending once more gives an empty list, so the trades are not told twice.
    scene.Say(68, "ACC1"s, int32_t{0}, int32_t{0}, LongText{}, kYes);
    EXPECT_TRUE(scene.Reports<WM_KRELL_TRADE_HISTORY_RETURN>()[0].lstTrades.empty());
  });
}

// ---- What no server should send

TEST(KrellDecoder, OutlivesFramesThatHoldAnything) {
  RunOnThread([] {
    TDecoderScene scene;
    // The fixed seed makes a failure come again with the same frames.
    std::mt19937 random(1);
    std::uniform_int_distribution<int> byte(0, 255), size(0, 400), small(0, 12);
    for (int round = 0; round < 40'000; ++round) {
      std::string payload(static_cast<size_t>(size(random)), '\0');
      // Small numbers make lengths that fit, and so get further.
      for (char& value : payload) value = static_cast<char>(round % 2 ? byte(random) : small(random));
      constexpr uint8_t kTypes[] = {4, 6, 8, 14};
      // Every eighth round sends one of the four other frame types, the rest broker messages of
      // the types 0 to 71. Halving the round gives each type both kinds of bytes: round 10 sends
      // type 5 with small numbers and round 11 sends it with full bytes.
      scene.decoder.ProcessFrame(
          round % 8 ? standin::BrokerMessage(1000, static_cast<uint8_t>(round / 2 % 72), payload)
                    : standin::RoutingFrame(kTypes[round / 8 % 4], payload));
      // Now and then the line is lost, so that lists which are half gathered get dropped as well.
      if (round % 1000 == 0) scene.decoder.Disconnect();
      if (round % 100 == 0) WaitFor([] { return true; });
      // Keeps the records of 40,000 rounds from piling up.
      scene.manager.m_Messages.clear();
    }
  });
}

TEST(KrellDecoder, OutlivesFramesThatAreCut) {
  RunOnThread([] {
    TDecoderScene scene;
    standin::RoutingOrder order{
        .clOrdId = "C1", .orderId = "X1", .trades = {{.price = 1, .quantity = 2, .id = "E"}}};
    std::vector<std::string> frames = standin::BrokerFrames({});
    frames.push_back(standin::OrderReport(order));
    frames.push_back(standin::TradeList(order));
    frames.push_back(standin::RequestResult(1000, 5, 4, "text"));
    for (const std::string& frame : frames) {
      // Tries each shorter length, from no fields at all to one byte less than the whole frame.
      for (size_t length = 4; length < frame.size(); ++length) {
        // The frame is built anew around the shortened fields, so its envelope is right and the
        // cut is met by the code that reads the fields.
        scene.decoder.ProcessFrame(
            standin::RoutingFrame(static_cast<uint8_t>(frame[1]), frame.substr(4, length - 4)));
      }
    }
    // An order that has lost a needed field is none.
    for (const KrellOrderRec& report : scene.manager.Orders()) EXPECT_EQ(report.nQtd, 100);
  });
}

}  // namespace
}  // namespace kestro
