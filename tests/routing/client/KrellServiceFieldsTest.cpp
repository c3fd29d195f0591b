// What travels about accounts, sub-accounts, risk and positions, byte by byte. No two fields of one kind have
// the same value, so that none can stand in the place of another.
#include <gtest/gtest.h>

#include "core/WindowMessages.h"
#include "routing/client/KrellRequestsU.h"
#include "routing/client/KrellScene.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using test::Bytes;
using test::RunOnThread;
using test::Short;
using test::Text;
using test::WaitFor;

// The parameter type makes each number eight bytes wide, while Bytes(5, 6) writes two ints of four
// bytes. Choosing between the two is part of what the tests check.
std::string Longs(std::initializer_list<int64_t> values) {
  std::string bytes;
  for (const int64_t value : values) bytes += Bytes(value);
  return bytes;
}
std::string Byte(int value) { return Bytes(static_cast<uint8_t>(value)); }
// Byte keeps the low eight bits, so the second one needs no mask: a length of 300 is written as 01
// 2C, and "group" as 00 05 followed by its letters.
std::string Name(const std::string& text) {  // the high byte of the length first
  return Byte(static_cast<int>(text.size() >> 8)) + Byte(static_cast<int>(text.size())) + text;
}

// What is in a list by itself: those of the lists before it are gone.
template <class Item>
Item Only(std::vector<Item> items) {
  // EXPECT and not ASSERT, because ASSERT returns without a value and this function has one. An
  // empty list is reported and then yields a default item.
  EXPECT_EQ(items.size(), 1u);
  return items.empty() ? Item{} : std::move(items.back());
}

// Flags that no other one equals in all rounds.
struct TFlags {
  // Flag i has in round r the bit r of i + 1, so over the rounds it spells its own number. Index 2
  // gives 3, which is 1, 1, 0, 0, 0. Without the + 1, index 0 would be false in every round and
  // could not be told from a constant zero.
  int nRound;
  bool operator[](int index) const { return ((index + 1) >> nRound & 1) != 0; }
  // Both ends are included: Bytes(0, 5) writes six flags, and Bytes(6, 6) one.
  std::string Bytes(int first, int last) const {
    std::string bytes;
    for (; first <= last; ++first) bytes += Byte((*this)[first]);
    return bytes;
  }
};
// Five rounds are needed for index 15, the highest in use: 15 + 1 = 16 has its one bit in round 4
// and would be false throughout with four.
constexpr TFlags kRounds[] = {{0}, {1}, {2}, {3}, {4}};

// Also takes what the manager has operations for as messages.
struct TManager final : test::TRecordingRoteamento {
  template <class Record>
  void Post(Record record) {
    // Turns a direct call into a message to the manager's own window. The record thus reaches the
    // test's thread without a lock and in line with the other messages.
    SafePostMessage(GetHandle(), kRecord, std::make_unique<Record>(std::move(record)));
  }
  void SafeAddOpenPosition(AccountOpenPositionRec record) override { Post(std::move(record)); }
  void SafeAddDailyPosition(AccountTotalPositionRec record) override { Post(std::move(record)); }
  void SafeAddFullStrategy(StrategyResultRec record) override { Post(std::move(record)); }
  void SafeAddStrategyOrder(StrategyOrderRec record) override { Post(std::move(record)); }
  // The second argument is dropped, as is the broker id in the two operations below, so no test
  // here can check them.
  void SafeAddActiveStrategies(ActiveStrategiesRec record, uint8_t) override { Post(std::move(record)); }
  void SafeAddPositionMode(TBrokerID, TPositionModeRequest record) override { Post(std::move(record)); }
  // Overrides the recording version, so Configs() stays empty for this manager and the record is
  // fetched with Taken instead.
  void SafeAddAccountConfig(TBrokerID, TPositionAccoutConfig record) override { Post(std::move(record)); }

  // One id serves all record types, and Taken finds out by type which one came. It must differ
  // from the message ids the tests ask Report for.
  static constexpr uint32_t kRecord = 1;
};

// A base class and not a member of TFieldScene. Being listed first, it is constructed before
// TKrellScene and destroyed after it, so the manager is still alive while the scene's destructor
// waits for the client's thread. As a member it would be gone by then.
struct TRecords {
  TManager records;
};
struct TFieldScene : TRecords, test::TKrellScene {
  TFieldScene() {
    // IsReady looks at the scene's own manager, so the switch to the other one has to wait until
    // the login and the account list are through.
    EXPECT_TRUE(IsReady());
    g_Roteamento = &records;
  }

  // Speaks for broker 1000, the same one that Expect writes into its requests. The cast lets
  // callers pass plain ints as message types.
  void Say(int subType, const std::string& payload) {
    server->Send(standin::BrokerMessage(1000, static_cast<uint8_t>(subType), payload));
  }
  template <uint32_t nMessage>
  TKrellReport<nMessage> Report() {
    // Waits for the first message and then expects no second one. Since Reports takes messages
    // away, the next call for the same id waits for fresh data. On failure a default record comes
    // back and the test goes on.
    EXPECT_TRUE(WaitFor([&] { return records.Count(nMessage) > 0; })) << nMessage;
    auto reports = records.Reports<nMessage>();
    EXPECT_EQ(reports.size(), 1u) << nMessage;
    return reports.empty() ? TKrellReport<nMessage>{} : std::move(reports[0]);
  }
  template <class Record>
  Record Taken() {
    EXPECT_TRUE(WaitFor([&] { return records.Count(TManager::kRecord) > 0; }));
    std::unique_ptr<Record> record;
    // If several records are waiting, the last one decides, and a last one of another type leaves
    // record null.
    for (platform::Message& message : records.m_Messages) {
      if (message.id == TManager::kRecord) record = message.Take<Record>();
    }
    // Clears everything, including messages not yet fetched with Report. A test that needs both
    // must call Report first.
    records.m_Messages.clear();
    EXPECT_TRUE(record);
    return record ? std::move(*record) : Record{};
  }

  // Sends the record as request 90 and compares what comes behind its second message id.
  template <class Record>
  void Expect(int nCode, uint32_t nMessage, Record record, const std::string& body) {
    // Broker and id are overwritten, so a record that came from the server can be passed on as it
    // is. Record types name the id either nRequestID or nMessageID, and the branch is chosen at
    // compile time.
    record.nBrokerID = TBrokerID{1000};
    if constexpr (requires { record.nRequestID; })
      record.nRequestID = 90;
    else
      record.nMessageID = TMessageID{90};
    const auto code = static_cast<uint8_t>(nCode);
    // The same code is sent many times within one test, for instance once per round of flags, so
    // the wait is for one more frame than before.
    const size_t before = server->ReceivedRequests(code).size();
    Ask(nMessage, std::move(record));
    // A timeout leaves only Expect, not the test that called it. The requests after it are still
    // tried.
    ASSERT_TRUE(WaitFor([&] { return server->ReceivedRequests(code).size() > before; })) << nCode;
    EXPECT_EQ(server->ReceivedRequests(code).back(),
              standin::RoutingFrame(4, Bytes(uint16_t{1000}, int64_t{90}, code, int64_t{90}) + body))
        << nCode;
  }
};

TEST(KrellServiceFields, OfAccounts) {
  RunOnThread([] {
    TFieldScene scene;
    // Two short texts, which open most of the bodies below.
    const std::string account = Short("ACC1") + Short("S");
    scene.Expect(6, WM_KRELL_PASSWORD_CHANGE,
                 KrellPasswordChangeRequestRec{.strOldPassword = "old"s, .strNewPassword = "new"s},
                 Short("old") + Short("new"));
    scene.Expect(14, WM_KRELL_REQUEST_ACCOUNT_LIST, TAccountListRequest{.dtLastUpdate = 1.5},
                 Byte(0) + Bytes(1.5));
    // The flag comes first, then the price type, where aptAvgPrice is written as 1.
    scene.Expect(27, WM_KRELL_POSITION_SUBSCRIBE,
                 KrellPositionRequest{.bSubscribed = false, .aptPrice = TAvgPriceType::aptAvgPrice},
                 Byte(0) + Byte(1));
    RequestPerformance report{.strAccount = "ACC1",
                              .strSubAccount = "S",
                              .nIDLast = 5,
                              .bSubscribe = false,
                              .dtStart = 1.5,
                              .dtEnd = 2.5};
    // The last three bytes are 1 although this record sets none of them. The dates do not travel
    // in this request, but they do in the next one, which leaves out nIDLast and bSubscribe.
    scene.Expect(32, WM_PERFORMANCE_SUBSCRIBE_REQUEST, report,
                 account + Byte(0) + Longs({5}) + Byte(1) + Byte(1) + Byte(1));
    scene.Expect(33, WM_PERFORMANCE_REQUEST, report, account + Bytes(1.5, 2.5) + Byte(1));
    // An exchange of 0 is written as a space, not as a zero byte. The operation id goes ahead of
    // the trade id and is eight bytes wide against four, so the expected body does not follow the
    // order of the initializers.
    scene.Expect(34, WM_PERFORMANCE_SET_TRADE_PRICE,
                 ChangeTradePrice{.strAccount = "ACC1",
                                  .strSubAccount = "S",
                                  .AssetID = {"ABCD3", 0, 0},
                                  .bHistory = true,
                                  .nTradeID = 3,
                                  .nOperationID = 4,
                                  .dPrice = 5.5,
                                  .nHedgeID = 6},
                 account + Short("ABCD3") + " " + Byte(1) + Longs({4}) + Bytes(3, 5.5, 6));
    scene.Expect(37, WM_SUBACCOUNT_CLOSE_SIMULATED,
                 SimulatedTradeToKrell{.strAccount = "ACC1",
                                       .strSubAccount = "S",
                                       .AssetID = {"ABCD3", 'B', 0},
                                       .dPrice = 5.5,
                                       .nQtd = 100,
                                       .nHedgeID = 6},
                 account + Short("ABCD3") + "B" + Bytes(5.5, int64_t{100}, 6));
    // Only exchange and ticker are sent, with the exchange in front; dtDate has no place in the
    // body.
    scene.Expect(45, WM_REPLAY_REQUEST, KrellReplayRequest{.AssetID = {"ABCD", 'F', 0}, .dtDate = 1.5},
                 "F" + Text("ABCD"));
    // The record names no exchange here, and a space stands before the ticker. A withdrawal is
    // written as 1.
    scene.Expect(48, WM_SIMBALANCEVARIATION,
                 TSimBalanceVariation{.strAccount = "ACC1",
                                      .strSubAccount = "S",
                                      .strTicker = "BTC",
                                      .bvOpType = TBVOperationType::otWithdrawal,
                                      .nQtd = 100},
                 account + " " + Short("BTC") + Byte(1) + Longs({100}));
    scene.Expect(51, WM_SIMRESETACCOUNT, TSimResetAccount{.strAccount = "ACC1", .strSubAccount = "S"},
                 account);
    // These texts use the two-byte length. Code 53 also belongs to the subscription to risk
    // limits, whose body is built differently.
    scene.Expect(53, WM_KRELL_POSITION_PAIR_SUBSCRIBE,
                 KrellPairPositionRequest{.strAccountID = "ACC1",
                                          .strSubAccountID = "S",
                                          .bSubscribed = true,
                                          .strTicker = "BTC",
                                          .nBolsa = 'C'},
                 Byte(1) + Text("BTC") + "C" + Text("ACC1") + Text("S"));
    scene.Expect(61, WM_KRELL_SUBSCRIBE_ACCOUNT_REQUEST,
                 TSubscribeAccountRequest{.strAcountID = "ACC1", .AvgPriceType = TAvgPriceType::aptAvgPrice},
                 Byte(0) + Text("ACC1") + Byte(0) + Byte(1));
    scene.Expect(68, WM_KRELL_CHANGE_ACCOUNT_NAME,
                 AccountInfo{.strAccountID = "ACC1", .strSubAccountID = "S", .strNewAccountName = "new"},
                 Text("ACC1") + Text("S") + Text("new"));

    // The leading int 7 is not compared with anything. After the account come id, result code,
    // message, exchange, ticker and position mode.
    scene.Say(56,
              Bytes(7) + Short("ACC1") + Longs({90}) + Byte(5) + Short("no") + "C" + Short("BTC") + Byte(1));
    const auto mode = scene.Taken<TPositionModeRequest>();
    EXPECT_EQ(mode.nMessageID, TMessageID{90});
    EXPECT_EQ(mode.ResultCode, TOrderEventStatus{5});
    EXPECT_EQ(mode.strMessage, "no");
    EXPECT_EQ(mode.strTicker, "BTC");
    EXPECT_EQ(mode.nBolsa, 'C');
    EXPECT_EQ(mode.pmPositionMode, TPositionMode{1});

    // The four bytes after the ticker are margin allowed, position allowed, current position mode
    // and current margin. The 255 checks that the last one is read as unsigned and not as -1. The
    // two closing doubles are not compared.
    scene.Say(57, Bytes(7) + Short("ACC1") + Longs({90}) + Byte(5) + Short("no") + "C" + Short("BTC") +
                      Byte(2) + Byte(1) + Byte(0) + Byte(255) + Bytes(1.5, 2.5));
    const auto config = scene.Taken<TPositionAccoutConfig>();
    EXPECT_EQ(config.mtMarginAllowed, TMarginType{2});
    EXPECT_EQ(config.pmPositionAllowed, TPositionMode{1});
    EXPECT_EQ(config.pmPositionMode, TPositionMode{0});
    EXPECT_EQ(config.mtMargin, TMarginType{255});
  });
}

// What the server says of them can be sent back as it is.
TEST(KrellServiceFields, OfSubAccounts) {
  RunOnThread([] {
    TFieldScene scene;
    // The two zero bytes of single occur only in what the server says. The same data goes back
    // without them, even where they stand in the middle of a message.
    const std::string master = Short("ACC1"), single = Byte(0) + Byte(0);

    SubAccountEditRequest sub;
    scene.Say(11, master + Short("S") + Name("João"s.substr(0, 2)) + Byte(0) + Byte(1) + Bytes(7) + single);
    // Assigning through the base class fills just the part a request shares with the server's
    // description. What the request adds, such as ResetType, keeps its default.
    static_cast<SubAccountDesc&>(sub) = Only(scene.Report<WM_KRELL_SUBACCOUNT_LIST_RETURN>().lstSubAccounts);
    scene.Expect(8, WM_KRELL_SUBACCOUNT_DESC_EDIT, sub,
                 master + Short("S") + Name("Jo") + Byte(0) + Byte(1) + Bytes(7));
    // The same record serves another request, which sends account, sub-account and reset type and
    // leaves name and id out.
    sub.ResetType = TResetType{1};
    scene.Expect(11, WM_KRELL_SUBACCOUNT_LIMIT_RESET, sub, master + Short("S") + Byte(1));

    const SubAccountGroupEditRequest group{.strAccountID = "ACC1",
                                           .strSubAccountID = "S",
                                           .strName = "group",
                                           .nSubAccountGroupID = 5,
                                           .bEnabled = true};
    // Both group requests end in 0 although bEnabled is true. The insertion below sends the group
    // id without the name.
    scene.Expect(22, WM_KRELL_SUBACCOUNT_GROUP_DESC_EDIT, group,
                 master + Short("S") + Name("group") + Bytes(5) + Byte(0));
    scene.Expect(23, WM_KRELL_SUBACCOUNT_GROUP_INSERTION, group, master + Short("S") + Bytes(5) + Byte(0));

    // Amounts travel as eight-byte integers, which raw exposes unscaled. This report is only read,
    // so its fields are checked by name.
    scene.Say(45, master + Short("S") + Longs({5, 6}) + Byte(0) + Byte(1) + Bytes(1.5));
    const auto losses = scene.Report<WM_KRELL_SUBACCOUNT_LOSSES>();
    ASSERT_EQ(losses.size(), 1u);
    EXPECT_EQ(losses[0].curMaxMonthlyLoss.raw, 5);
    EXPECT_EQ(losses[0].curMaxTotalLoss.raw, 6);
    EXPECT_EQ(losses[0].dtLastUpdate, 1.5);

    for (const TFlags flags : kRounds) {
      SubAccountPlanEditRequest plan;
      // The plan is written in two halves because the server puts the two bytes of single between
      // them, while the request has the halves next to each other. The numbers run from 1 to 17
      // and the flags from 0 to 11, so a swap of neighbours shows.
      const std::string limits = master + Name("plan") + Bytes(1, 2) + Longs({3, 4}) + flags.Bytes(0, 5) +
                                 Bytes(5, 6, 7, 8) + Longs({9, 10}) + flags.Bytes(6, 6);
      const std::string closing = Bytes(11) + flags.Bytes(7, 9) + Bytes(12) + flags.Bytes(10, 10) +
                                  Longs({13, 14}) + Bytes(15, 16, 0.75) + Byte(6) + Longs({17}) +
                                  flags.Bytes(11, 11);
      scene.Say(12, limits + single + closing);
      static_cast<TSubAccountPlanSettings&>(plan) =
          Only(scene.Report<WM_KRELL_SUBACCOUNT_PLAN_LIST_RETURN>().lstSubAccountPlans);
      // The round trip alone would pass if reader and writer both swapped the same two fields.
      // Checking a few by name ties them to their places.
      EXPECT_EQ(plan.bVendaDescoberto, flags[2]);
      EXPECT_EQ(plan.bHabilitadoOpcoes, flags[4]);
      EXPECT_EQ(plan.curLimiteDrawdownDiario.raw, 9);
      EXPECT_EQ(plan.curLimitePerdaTotal.raw, 13);
      scene.Expect(9, WM_KRELL_SUBACCOUNT_PLAN_DESC_EDIT, plan, limits + closing);

      SubAccountAsset asset;
      // The server ends this with the two bytes of single; the request drops them and puts a zero
      // byte in front instead.
      const std::string permissions = master + Name("plan") + Bytes(1) + Longs({2, 3}) + flags.Bytes(0, 0) +
                                      Byte(2) + Byte(6) + flags.Bytes(1, 2) + Byte(3);
      scene.Say(51, permissions + single);
      asset = Only(scene.Report<WM_KRELL_SUBACCOUNT_ASSETCLASS>().lstAssetClass);
      EXPECT_EQ(asset.bAllowShortSelling, flags[2]);
      scene.Expect(54, WM_KRELL_SUBACCOUNT_ASSETCLASS, asset, Byte(0) + permissions);
    }

    SubAccountPlanEditRequest block;
    // The second and third of the six amounts are the daily drawdown and the monthly loss, as the
    // two checks by name show. They belong to the same plan record that message 12 fills in
    // another layout.
    const std::string results =
        master + Name("plan") + Byte(6) + Bytes(1, 2, 3) + Longs({4, 5, 6, 7, 8, 9}) + Byte(1);
    scene.Say(52, results + single);
    static_cast<TSubAccountPlanSettings&>(block) =
        Only(scene.Report<WM_KRELL_SUBACCOUNT_PNLBLOCK>().lstSubAccountPlans);
    EXPECT_EQ(block.curLimiteDrawdownDiario.raw, 5);
    EXPECT_EQ(block.curLimitePerdaMes.raw, 6);
    scene.Expect(55, WM_KRELL_SUBACCOUNT_PNLBLOCK, block, Byte(0) + results);

    // These two end with a result of their own.
    scene.Say(31, master + Bytes(5) + Short("WIN") + "F" + Longs({6}) + Byte(0));
    scene.Say(53, master + Bytes(7) + Byte(2) + Short("BTC") + Byte(1) + Byte(3) + Bytes(1.5));
    // Message 10 closes the lists begun by 31 and 53. It has to be sent before the two Report
    // calls below, which would otherwise wait in vain.
    scene.Say(10, master + Byte(10));
    scene.Say(10, master + Byte(13));
    const auto prefixes = scene.Report<WM_KRELL_SUBACCOUNT_PLAN_PREFIX_RETURN>();
    ASSERT_EQ(prefixes.size(), 1u);
    // The request turns the server's order round: exchange before ticker instead of after it. The
    // broker id is repeated as two bytes behind the plan id, in addition to the one in the frame's
    // header.
    scene.Expect(
        38, WM_KRELL_SUBACCOUNT_PLAN_PREFIX, prefixes[0],
        Bytes(5, uint16_t{1000}) + master + "F" + Short("WIN") + Byte(0) + Longs({6}) + Byte(1) + Byte(0));
    auto risks = scene.Report<WM_KRELL_SUBACCOUNT_ASSETRISK>();
    ASSERT_EQ(risks.size(), 1u);
    EXPECT_EQ(risks[0].dtLastUpdate, 1.5);
    // The update time stays behind, and a zero byte that the server did not send appears between
    // its 1 and its 3.
    scene.Expect(56, WM_KRELL_SUBACCOUNT_ASSETRISK, risks[0],
                 Byte(0) + master + Bytes(7) + Byte(2) + Short("BTC") + Byte(1) + Byte(0) + Byte(3));

    // The leading int is not echoed: 9 comes in and 1 goes out. The message id is the same in both
    // directions, so the report is itself the record to send.
    scene.Say(63, Bytes(9) + master + Bytes(5, 1) + Short("BTC") + "C" + Byte(1));
    scene.Expect(65, WM_KRELL_SUBACCOUNT_ASSETLIST, scene.Report<WM_KRELL_SUBACCOUNT_ASSETLIST>(),
                 Bytes(1) + master + Bytes(5, 1) + Short("BTC") + "C" + Byte(1));

    // One amount of eight bytes and three doubles, 32 bytes that all three kinds of brokerage
    // share.
    const std::string fees = Longs({5}) + Bytes(0.25, 0.5, 1.5);
    scene.Say(19, master + fees);
    // Messages 19 and 20 make one report together: it holds the general fees of the first and the
    // prefix fees of the second. Report would fail if each posted its own.
    scene.Say(20, master + Byte(1) + "F" + Short("WIN") + Byte(1) + Byte(0) + fees);
    const auto general = scene.Report<WM_KRELL_SUBACCOUNT_BROKERAGE_RETURN>();
    scene.Say(55, master + Byte(2) + Byte(6) + fees + Byte(1));
    const auto crypto = scene.Report<WM_KRELL_SUBACCOUNT_BROKERAGE_RETURN>();
    // The same 1 is followed by an item above and by nothing here, so it is not a count. An empty
    // list still gives a report, and the check below makes sure that no earlier brokerages are
    // left in it.
    scene.Say(20, master + Byte(1));
    const auto none = scene.Report<WM_KRELL_SUBACCOUNT_BROKERAGE_RETURN>();
    EXPECT_TRUE(none.lstBrokerages.empty() && none.lstBrokeragesPrefix.empty() &&
                none.lstRerizeBrokerages.empty());
    scene.Expect(20, WM_KRELL_SUBACCOUNT_BROKERAGE_EDIT, Only(general.lstBrokerages), master + fees);
    scene.Expect(21, WM_KRELL_SUBACCOUNT_BROKERAGE_PFX_EDIT, Only(general.lstBrokeragesPrefix),
                 master + "F" + Short("WIN") + Byte(1) + Byte(0) + fees);
    scene.Expect(57, WM_KRELL_SUBACCOUNT_RERIZE_BROKERAGE, Only(crypto.lstRerizeBrokerages),
                 master + Byte(2) + Byte(6) + fees);
  });
}

TEST(KrellServiceFields, OfRisk) {
  RunOnThread([] {
    TFieldScene scene;
    const std::string account = Short("ACC1"), password = Short("secret");
    const std::string capital = Longs({3, 4, 5, 6, 7, 8});
    // 9 and 10 arrive as four-byte ints and are sent back as eight-byte ones. The margin type,
    // both update times and the threshold are read but not returned, hence the separate checks by
    // name.
    scene.Say(15, account + Bytes(1) + Byte(0) + Byte(1) + capital + Bytes(9, 10) + Longs({11}) + Byte(1) +
                      Byte(2) + Bytes(1.5, 2.5, 3.5, 12) + Byte(1));
    scene.Say(16, account + Byte(1) + Short("WIN") + "F" + Byte(0) + Longs({3, 4, 5, 6}));
    // Messages 15 and 16 result in a single report, indexed by account, where the prefix limits
    // hang on the account's record.
    auto risk = scene.Report<WM_KRELL_RISK_ACCOUNT_RETURN>()["ACC1"];
    EXPECT_EQ(risk.tmUpdate, TTypeMargem{2});
    EXPECT_EQ(risk.dtLastUpdate, 1.5);
    EXPECT_EQ(risk.dThreshold, 2.5);
    EXPECT_EQ(risk.dtLastUpdateThreshold, 3.5);
    // The server does not send the password. The test sets it, and it is written ahead of the
    // account.
    risk.strPassword = "secret"s;
    scene.Expect(16, WM_KRELL_RISK_ACCOUNT_EDIT, risk,
                 password + account + Bytes(1) + Byte(0) + Byte(1) + capital + Longs({9, 10, 11}) +
                     Bytes(12) + Byte(1));
    ASSERT_EQ(risk.lstPrefixRisk.size(), 1u);
    KrellRiskPrefixRec prefix = risk.lstPrefixRisk[0];
    prefix.strPassword = "secret"s;
    // The flag after the exchange keeps its value 0. The 1 before it and the 0 at the end are not
    // among what message 16 said after the ticker.
    scene.Expect(17, WM_KRELL_RISK_PREFIX_EDIT, prefix,
                 password + account + Short("WIN") + "F" + Byte(1) + Byte(0) + Longs({3, 4, 5, 6}) + Byte(0));

    for (const TFlags flags : kRounds) {
      // Sixteen flags, the last of them behind an int. That one has index 15 and is the reason for
      // the fifth round.
      const std::string group =
          Bytes(5) + Text("group") + flags.Bytes(0, 14) + Bytes(6) + flags.Bytes(15, 15);
      scene.Say(17, group);
      auto groups = scene.Report<WM_KRELL_RISK_GROUP_RETURN>();
      ASSERT_EQ(groups.size(), 1u);
      EXPECT_EQ(groups[0].bVendaDescoberto, flags[4]);
      EXPECT_EQ(groups[0].bZeragemEnabled, flags[12]);
      groups[0].strPassword = "secret"s;
      scene.Expect(18, WM_KRELL_RISK_GROUPS_EDIT, groups[0], password + group);

      TKestroRiskInner own;
      // Nearly each limit has its own flag beside it, and a shift by one byte would spoil
      // everything after it. The checks below pin one limit and one flag by name.
      const std::string limits = Byte(0) + Text("ACC1") + Text("S") + Longs({3}) + flags.Bytes(0, 1) +
                                 Bytes(1.5) + flags.Bytes(2, 2) + Bytes(2.5) + flags.Bytes(3, 3) +
                                 Bytes(3.5) + flags.Bytes(4, 4) + Bytes(4) + flags.Bytes(5, 5) + Bytes(5) +
                                 flags.Bytes(6, 6) + Bytes(0.25) + flags.Bytes(7, 7) + Bytes(0.75) +
                                 flags.Bytes(8, 9) + Byte(3) + flags.Bytes(10, 10) + Bytes(6.5) +
                                 flags.Bytes(11, 11) + Bytes(7.5) + Byte(2) + flags.Bytes(12, 12);
      // The server puts the request id in front of the limits. On the way back the id is in the
      // header, so the body is limits alone.
      scene.Say(62, Longs({90}) + limits);
      own = scene.Report<WM_KRELL_RISK_INFO>();
      EXPECT_EQ(own.dMaxLoss, 1.5);
      EXPECT_EQ(own.bEnableMaxGain, flags[2]);
      scene.Expect(63, WM_KRELL_RISK_CREATE, own, limits);
    }
    scene.Expect(64, WM_KRELL_RISK_ACTION,
                 TKestroRiskInnerAction{.strAccount = "ACC1",
                                        .strSubAccount = "S",
                                        .nWalletID = 3,
                                        .Action = TKestroRiskActionType::praDelete},
                 Byte(0) + Text("ACC1") + Text("S") + Longs({3}) + Byte(1));

    // The server knows this one by the low half of its number.
    scene.Ask(WM_KRELL_RISK_LIMITS_SUBSCRIBE,
              KrellRiskLimitsSubscribeRec{.nBrokerID = TBrokerID{1000},
                                          .nMessageID = TMessageID{(1LL << 32) + 5},
                                          .strAccount = "ACC1",
                                          .bSubscribe = true});
    ASSERT_TRUE(WaitFor([&] { return !scene.server->ReceivedRequests(53).empty(); }));
    // Expect would overwrite the id with 90, so the frame is compared by hand. The id 4294967297 -
    // 1 + 5 = 4294967301 is cut to its low 32 bits and arrives as 5 in both places, still eight
    // bytes wide.
    EXPECT_EQ(scene.server->ReceivedRequests(53)[0],
              standin::RoutingFrame(
                  4, Bytes(uint16_t{1000}, int64_t{5}, uint8_t{53}, int64_t{5}) + account + Byte(1)));

    scene.Say(32, account + Short("S") + Byte(3) + Bytes(1.5, 2.5));
    const auto notice = scene.Report<WM_KRELL_RISK_INFO_MARGEM>();
    EXPECT_EQ(notice.strSubAccountID, "S");
    EXPECT_EQ(notice.tmUpdate, TTypeMargem{3});
    EXPECT_EQ(notice.dtLastUpdate, 1.5);
    EXPECT_EQ(notice.dThreshold, 2.5);

    scene.Say(50, Longs({90}) + account + Bytes(1.5, 2.5, 3.5, 4.5, 5.5, 6.5, 7.5, 8.5, 9.5, 10.5, 11.5));
    const auto limits = scene.Report<WM_KRELL_RISK_LIMITS_RESULT>();
    // Listed in the order of the message, which counts up from 1.5 in steps of 1. Item i must
    // therefore be 1.5 + i, and a swapped pair shows up as two wrong values.
    const double values[] = {limits.dTotalGuarantee,   limits.dFinancialBalance,  limits.dAssetWallet,
                             limits.dOperationalLimit, limits.dPercentualCustody, limits.dLossLimitToZero,
                             limits.dPercentualToZero, limits.dBruteResult,       limits.dUpdatedBalance,
                             limits.dLossLimit,        limits.dtUpdatedDate};
    for (size_t i = 0; i < std::size(values); ++i) EXPECT_EQ(values[i], 1.5 + static_cast<double>(i));
  });
}

TEST(KrellServiceFields, OfPositions) {
  RunOnThread([] {
    TFieldScene scene;
    const auto asset = [](int isFull) {
      return Short("ACC1") + Short("S") + Byte(isFull) + Short("ABCD3") + "B";
    };
    // One position: side, eight-byte quantity and average price, 17 bytes in all. Code 1 is read
    // as Buy and 2 as Sell.
    const auto side = [](int code, int64_t quantity, double price) {
      return Byte(code) + Bytes(quantity, price);
    };
    // The three ones after the asset tell that the intraday, consolidated and previous positions
    // are included. Their 17 bytes each follow after the two status bytes, 3 and 2.
    const std::string open = asset(0) + Byte(1) + Byte(1) + Byte(1) + Byte(3) + Byte(2) + side(1, 2, 3.5) +
                             side(2, 4, 5.5) + side(1, 6, 7.5) + Bytes(45'000.5) + Longs({8, 9}) + Byte(1) +
                             Bytes(0) + Longs({10});
    scene.Say(24, open + Bytes(11, 12.5, 13.5, 14.5));
    const auto position = scene.Taken<AccountOpenPositionRec>();
    EXPECT_EQ(position.strSubAccountID, "S");
    EXPECT_EQ(position.apIntraday.Side, TKrellOrderSide::Buy);
    EXPECT_EQ(position.apIntraday.nQtd, 2);
    EXPECT_EQ(position.apIntraday.dAvgPrice, 3.5);
    EXPECT_EQ(position.apConsolidated.Side, TKrellOrderSide::Sell);
    EXPECT_EQ(position.apConsolidated.nQtd, 4);
    EXPECT_EQ(position.apYeasterdayCons.nQtd, 6);
    EXPECT_EQ(position.tpPriceStatus, TPriceStatus{3});
    EXPECT_EQ(position.sqsQtdStatus, TSwingQtdStatus{2});
    EXPECT_EQ(position.nSellOpenQtd, 8);
    EXPECT_EQ(position.nBuyOpenQtd, 9);
    EXPECT_TRUE(position.bIsCollateral);
    EXPECT_EQ(position.nHedgeID, 11);
    EXPECT_EQ(position.dtLastEventDate, 12.5);
    EXPECT_EQ(position.dAvgPrice, 13.5);
    EXPECT_EQ(position.dOpenServerBrokerage, 14.5);

    // Without the sides, and as old servers tell it.
    scene.Say(24, asset(0) + Byte(0) + Byte(0) + Byte(0) + Byte(3) + Byte(2) + Bytes(45'000.5) +
                      Longs({8, 9}) + Byte(1) + Bytes(0) + Longs({10}));
    // With the three flags at 0, the date comes right after the status bytes. Reading 45'000.5
    // correctly proves that no bytes were taken for the missing sides.
    const auto old = scene.Taken<AccountOpenPositionRec>();
    EXPECT_EQ(old.apIntraday.Side, TKrellOrderSide::Unknown);
    EXPECT_EQ(old.dtPositionDate, 45'000.5);
    // The message ends before the brokerage, and -1 marks it as not told, which a 0 could not do.
    EXPECT_EQ(old.dOpenServerBrokerage, -1);

    // The part up to the consolidated prices is shared, so that the message can be sent with its
    // full tail and with a cut one.
    const std::string day =
        asset(0) + Longs({1, 2}) + Bytes(3.5, 4.5) + Byte(3) + Byte(2) + Longs({5, 6}) + Bytes(7.5, 8.5);
    scene.Say(25, day + Bytes(9.5, 10, int64_t{11}, int64_t{12}, 13.5, 14.5, 15.5));
    const auto total = scene.Taken<AccountTotalPositionRec>();
    EXPECT_EQ(total.nIntradayBuyQtd, 1);
    EXPECT_EQ(total.nIntradaySellQtd, 2);
    EXPECT_EQ(total.dIntradayBuyAvgPrice, 3.5);
    EXPECT_EQ(total.dIntradaySellAvgPrice, 4.5);
    EXPECT_EQ(total.nConsolBuyQtd, 5);
    EXPECT_EQ(total.nConsolSellQtd, 6);
    EXPECT_EQ(total.dConsolBuyAvgPrice, 7.5);
    EXPECT_EQ(total.dConsolSellAvgPrice, 8.5);
    EXPECT_EQ(total.dtLastTrade, 9.5);
    EXPECT_EQ(total.nHedgeID, 10);
    EXPECT_EQ(total.nBuyToday, 11);
    EXPECT_EQ(total.nSellToday, 12);
    EXPECT_EQ(total.dAvgBuy, 13.5);
    EXPECT_EQ(total.dAvgSell, 14.5);
    EXPECT_EQ(total.curTodayServerBrokerage, 15.5);

    // A date that is cut is no hedge id.
    scene.Say(25, day + Bytes(5));
    // Four bytes stand where the eight of dtLastTrade belong. They must not be read as the int
    // that would follow the date, so nHedgeID is 0 and not 5.
    EXPECT_EQ(scene.Taken<AccountTotalPositionRec>().nHedgeID, 0);
  });
}

TEST(KrellServiceFields, OfStrategiesAndOperations) {
  RunOnThread([] {
    TFieldScene scene;
    // In these messages a third text follows, the client order id.
    const std::string account = Short("ACC1") + Short("S") + Short("C1");
    scene.Say(29, account + Longs({3, 4}) + Byte(2) + Short("no"));
    const auto result = scene.Taken<StrategyResultRec>();
    EXPECT_EQ(result.strClOrdID, "C1");
    EXPECT_EQ(result.nStrategyID, 3);
    EXPECT_EQ(result.nMessageID, TMessageID{4});
    EXPECT_EQ(result.srStatus, StrategyRequestStatus::srRejected);

    // The two bytes after the ids are the order type and then the execution type: 2 is read as
    // ooLoss and 1 as oetOrderChange.
    scene.Say(38, account + Longs({3, 4}) + Byte(2) + Byte(1) + Bytes(5, 6));
    const auto order = scene.Taken<StrategyOrderRec>();
    EXPECT_EQ(order.nStrategyID, 3);
    EXPECT_EQ(order.nKestroID, TLocalOrderID{4});
    EXPECT_EQ(order.ooType, TOCOOrderType::ooLoss);
    EXPECT_EQ(order.oetExecType, TOrderExecType::oetOrderChange);
    EXPECT_EQ(order.nRuleIndex, 5);
    EXPECT_EQ(order.nRuleCompIndex, 6);

    StrategyPositionRec position{.nBrokerID = TBrokerID{1000},
                                 .strAccountID = "ACC1",
                                 .strSubAccountID = "S",
                                 .strOperatorID = "operator",
                                 .AssetID = {"ABCD3", 'B', 0},
                                 .nMessageID = TMessageID{90},
                                 .strPassword = "secret"s,
                                 .stStrategy = TKrellTradeStrategy::DayTrade,
                                 .nWalletID = 3,
                                 .nHedgeID = 4,
                                 .ostOrigin = TOrderSourceType{5}};
    // Without a strategy the builder returns an empty frame instead of one with a gap.
    EXPECT_TRUE(BuildPositionStrategyPacket(position, true).Bytes().empty()) << "nothing to attach";
    position.Strategy = {.nStrategyID = 6, .strName = "out", .bEnabledLoss = true, .dtHourClose = 0.5};
    // Id, name, three flags, closing hour, one more byte and two ints. bEnabledLoss is the second
    // flag. With the name "out" this takes 29 + 3 = 32 bytes, and it is the same block in both
    // packets below.
    const std::string definition =
        Longs({6}) + Short("out") + Byte(0) + Byte(1) + Byte(0) + Bytes(0.5) + Byte(0) + Bytes(0, 0);
    EXPECT_EQ(BuildPositionStrategyPacket(position, true).Bytes(),
              standin::RoutingFrame(4, Bytes(uint16_t{1000}, int64_t{90}, uint8_t{35}, int64_t{90}) +
                                           Short("ACC1") + Short("S") + Short("secret") + Short("ABCD3") +
                                           "B" + Bytes(1002) + definition + Byte(1) + Bytes(3) + Byte(0) +
                                           Bytes(4) + Short("operator") + Byte(5)));
    EXPECT_EQ(BuildOCOStrategyChange({.nBrokerID = TBrokerID{1000},
                                      .strAccountID = "ACC1",
                                      .strSubAccountID = "S",
                                      .nMessageID = TMessageID{90},
                                      .strPassword = "secret"s,
                                      .strClOrdID = "C1",
                                      .Strategy = position.Strategy})
                  .Bytes(),
              standin::RoutingFrame(4, Bytes(uint16_t{1000}, int64_t{90}, uint8_t{39}, int64_t{90}) +
                                           Short("ACC1") + Short("S") + Short("secret") + Short("C1") +
                                           definition));

    // A list in two parts. Newer servers may add to an item.
    const auto item = [](int64_t strategy, const std::string& rest) {
      const std::string fields = Short("S") + Short("C1") + Longs({strategy}) + Short("out") + Byte(1) +
                                 Byte(0) + Byte(0) + Bytes(0.5) + Byte(1) + Bytes(0, 0) + rest;
      // The length counts its own four bytes. An item without extras has 37 bytes of fields and
      // announces 41; the wallet id and "new" add 11 and make it 52.
      return Bytes(static_cast<int32_t>(4 + fields.size())) + fields;
    };
    // The closing 0 says that more is to come, so no record is handed over yet. The 4 of the
    // second part ends the list.
    scene.Say(64, Short("ACC1") + Longs({7}) + Bytes(1) + item(3, "") + Byte(0));
    scene.Say(64,
              Short("ACC1") + Longs({8}) + Bytes(2) + item(4, Longs({9}) + "new") + item(5, "") + Byte(4));
    const auto active = scene.Taken<ActiveStrategiesRec>();
    // The id is that of the last part, 8, while the items of both parts are joined.
    EXPECT_EQ(active.nMessageID, TMessageID{8});
    ASSERT_EQ(active.lstActiveStrategies.size(), 3u);
    // An item that ends before the wallet id leaves it at 0. The second one carries 9, and the
    // third is still read correctly, which shows that the reader goes by the announced length and
    // skips the unknown "new".
    EXPECT_EQ(active.lstActiveStrategies[0].nWalletID, 0);
    EXPECT_EQ(active.lstActiveStrategies[1].nWalletID, 9);
    EXPECT_EQ(active.lstActiveStrategies[2].nStrategyID, 5);

    // The operation comes first and one trade follows it. The trade has a ticker of its own,
    // ABCD3F, which must not be mixed up with the operation's ABCD3, and its id is negative to
    // check the sign.
    const auto operation = [](int isLast, const std::string& exchange) {
      return Byte(isLast) + Short("ABCD3") + exchange + Longs({3}) + Bytes(1.5, 2.5) + Byte(2) +
             Longs({4, 5}) + Bytes(6.5, 7.5, 8.5, 0, 1, -9) + Short("C1") + Short("ABCD3F") + Longs({10}) +
             Bytes(11.5) + Byte(3) + Byte(2) + Bytes(12.5);
    };
    const auto say = [&](int isLast, const std::string& exchange) {
      scene.Say(28, Short("ACC1") + Short("S") + Byte(0) + Byte(1) + operation(isLast, exchange));
    };
    // Although marked as last, it must lead neither to a report nor to a trade. The single report
    // and the two trades expected below would both give it away.
    say(1, Byte(0));  // of no exchange
    // The first part waits for the second, which is marked as last. The operation's data is the
    // same in both, and each adds one trade.
    say(0, "B");
    say(1, "B");
    const auto report = scene.Report<WM_PERFORMANCE_UPDATE_RESULT>();
    ASSERT_TRUE(report.FullOperation);
    const OperationPerformance& whole = *report.FullOperation;
    EXPECT_TRUE(whole.bFull);
    EXPECT_EQ(whole.dtOpen, 1.5);
    EXPECT_EQ(whole.dtClose, 2.5);
    EXPECT_EQ(whole.Side, TKrellOrderSide::Sell);
    EXPECT_EQ(whole.nBuyQtd, 4);
    EXPECT_EQ(whole.nSellQtd, 5);
    EXPECT_EQ(whole.dBuyPrice, 6.5);
    EXPECT_EQ(whole.dSellPrice, 7.5);
    EXPECT_EQ(whole.dBrokerage, 8.5);
    ASSERT_EQ(whole.lstTrades.size(), 2u);
    EXPECT_EQ(whole.lstTrades[1].nTradeID, -9);
    EXPECT_EQ(whole.lstTrades[1].strTicker, "ABCD3F");
    EXPECT_EQ(whole.lstTrades[1].nQtd, 10);
    EXPECT_EQ(whole.lstTrades[1].dPrice, 11.5);

    // Carries just the account and sub-account whose history is to be cleared.
    scene.Say(48, Short("ACC1") + Short("S"));
    EXPECT_EQ(scene.Report<WM_PERFORMANCE_HISTORY_CLEAR>().strSubAccountID, "S");
  });
}

// They are dropped: nobody asks for them again by himself, and the next login begins anew.
TEST(KrellServiceFields, StayHereWhileNobodyIsLoggedIn) {
  RunOnThread([] {
    // The refusal has to be in place before the client starts, hence the prepare function. One
    // result is given, and the second login below succeeds.
    test::TKrellScene scene({{}},
                            [](test::TKrellScene& its) { its.server->Misbehave({.loginResults = {9}}); });
    ASSERT_TRUE(WaitFor([&] { return !scene.failures.empty(); }));
    scene.Ask(WM_KRELL_PASSWORD_CHANGE, KrellPasswordChangeRequestRec{.nBrokerID = TBrokerID{1000}});
    // Unlike the password change, a cancel is answered by a local result. It is asked second, so
    // its result also shows that the client has dealt with the request before it, and the test
    // need not wait for something that does not happen.
    scene.Ask(WM_KRELL_ORDER_CANCEL, KrellOrderCancelRec{.nBrokerID = TBrokerID{1000}});
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Results().size() == 1; }));
    scene.client->Login(test::SomeRoutingLogin());
    ASSERT_TRUE(scene.IsReady());
    // Checked after a successful login, since a request that was merely held back would have been
    // sent then.
    EXPECT_TRUE(scene.server->ReceivedRequests(6).empty());
  });
}

}  // namespace
}  // namespace kestro
