/*
 * Drives a logged-in client against a test server, compares the bytes that wallet, transfer and
 * copy trading requests put on the line, and checks what reaches the manager when the server
 * answers. Ask hands in a window message with its record, Frames waits for what the server
 * received, and TakeRecords collects what the client posted back. Expected frames are written
 * field by field, so the width and order of the arguments are part of the check. Copy trading
 * requests are numbered from one in each scene, so the order of the Ask calls decides the expected
 * ids.
 */
#include <gtest/gtest.h>

#include "wallets/WalletProtocolBytes.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using standin::RoutingFrame;
using test::Bytes;
using test::CopyFrame;
using test::RunOnThread;
using test::Short;
using test::TakeRecords;
using test::Text;
using test::TKrellScene;
using test::WaitFor;

struct TWithWallets {  // before there is a client
  TWithWallets() { g_AddKrellDecoders = TWalletProtocolDecoder::AddTo; }
  ~TWithWallets() { g_AddKrellDecoders = nullptr; }
};
// The order of the bases matters: TWithWallets is built first, so the decoder hook is set when
// TKrellScene is constructed, and it is cleared only after TKrellScene has been destroyed.
struct TRequestScene : TWithWallets, TKrellScene {
  std::vector<std::string> Frames(uint8_t type, size_t count) {
    // A wait that runs out is not reported here. The caller gets the frames there are and has to
    // check their number before indexing.
    WaitFor([&] { return server->Received(type).size() >= count; });
    return server->Received(type);
  }
};

template <class Wallet>
Wallet SomeWallet() {
  Wallet wallet{};
  wallet.nMessageID = TMessageID{99};
  // Too large for 16 bits on purpose: the frame head has room only for 70,000 - 65,536 = 4,464,
  // while the new wallet request repeats the whole number in its body.
  wallet.nBrokerID = TBrokerID{70'000};
  return wallet;
}

TEST(WalletProtocol, AsksForWallets) {
  RunOnThread([] {
    TRequestScene scene;
    ASSERT_TRUE(scene.IsReady());
    auto wallet = SomeWallet<TNewWallet>();
    wallet.AssetID = {};
    scene.Ask(WM_WALLET_NEW_WALLET, wallet);
    wallet.AssetID = {"PETR4", 'B', 0};
    wallet.strStrategyName = "Média móvel"s;  // counts as the server reads it
    scene.Ask(WM_WALLET_NEW_WALLET, wallet);
    scene.Ask(WM_WALLET_CHANGE_STATUS, SomeWallet<TWalletStatusChange>());
    auto report = SomeWallet<RequestPerformance>();
    report.nUserID = 123;
    // The performance frames carry the wallet in 32 bits, so only the low half of this value, 5,
    // is expected in them.
    report.nWalletID = (int64_t{1} << 32) + 5;
    report.nIDLast = 44;
    report.bSubscribe = true;
    scene.Ask(WM_WALLET_PERFORMANCE_REQUEST, report);
    scene.Ask(WM_WALLET_PERFORMANCE_SUBSCRIBE, report);
    scene.Ask(WM_WALLET_TRANSFER_ASSET, SomeWallet<TransferWalletAssetRec>());

    // Six requests were made, but the transfer travels under another frame type and is looked up
    // by its request code 51 below.
    const auto frames = scene.Frames(18, 5);
    ASSERT_EQ(frames.size(), 5u);
    // Taking these records also removes them from the manager, so the wait for the refused request
    // at the end doesn't count them.
    for (const WalletResultRec& sent :
         TakeRecords<WalletResultRec>(scene.manager, WM_WALLET_MESSAGE_RETURN, 2))
      EXPECT_EQ(sent.ResultCode, TOrderEventStatus::SentToKrell);
    // The message id stands on both sides of the code, and here it is the caller's own 99, unlike
    // in copy trading, where the client numbers the requests itself.
    const auto head = [](uint8_t code) { return Bytes(uint16_t{4464}, int64_t{99}, code, int64_t{99}); };
    // A frame has four bytes before its body and one after it. The body is 50 bytes here: 19 of
    // head and 31 of fields, with the asset and all texts empty.
    EXPECT_EQ(frames[0].size(), 55u);
    // The 25 counts the bytes after it: nine of fixed size, five of the ticker and eleven of the
    // name. In UTF-8 the name would take 13, as both accented letters need two bytes, so it has to
    // be converted before it is counted. The literal is split after \xE9 because the next letter,
    // d, would be read as another hex digit.
    EXPECT_EQ(frames[1], RoutingFrame(18, head(2) + Short("") + Bytes(70'000, int64_t{-1}) + Short("") +
                                              Text("") + Bytes(uint8_t{0}, uint8_t{0}, 9 + 5 + 11) + "B" +
                                              Short("PETR4") + Bytes(uint8_t{2}, 1) +
                                              Text("M\xE9"
                                                   "dia m\xF3vel")));
    EXPECT_EQ(frames[2].size(), 54u);
    // The same record gives two different bodies: the single request leaves out the last id and
    // the subscribe flag, the subscription under code 10 carries both. The user id goes out as
    // text.
    EXPECT_EQ(frames[3], RoutingFrame(18, head(1) + Short("123") + Bytes(5, 0.0, 0.0)));
    EXPECT_EQ(frames[4],
              RoutingFrame(18, head(10) + Short("123") + Bytes(5, uint8_t{1}, int64_t{44}, uint8_t{1})));
    ASSERT_TRUE(WaitFor([&] { return scene.server->ReceivedRequests(51).size() == 1; }));
    const std::string transfer = scene.server->ReceivedRequests(51)[0];
    EXPECT_EQ(transfer.size(), 63u);
    // The exchange of an asset that was not set goes out as a space. It stands at 26: four bytes
    // before the body, 19 of head, then account, password and ticker, which are empty and take one
    // length byte each.
    EXPECT_EQ(transfer[26], ' ');

    // Whoever makes one also hears that it could not be sent.
    scene.server->Misbehave({.loginResults = {9}});
    scene.server->DropLine();
    ASSERT_TRUE(WaitFor([&] { return !scene.client->GetLogged(); }));
    scene.Ask(WM_WALLET_NEW_WALLET, wallet);
    const auto refused = TakeRecords<WalletResultRec>(scene.manager, WM_WALLET_MESSAGE_RETURN, 1);
    ASSERT_EQ(refused.size(), 1u);
    // The refusal bears the id of the request, which is how the caller can tell which one was not
    // sent.
    EXPECT_EQ(refused[0].nMessageID, TMessageID{99});
    EXPECT_EQ(refused[0].ResultCode, TOrderEventStatus::NotConnectedServer);
  });
}

TEST(WalletProtocol, NumbersCopyTradingRequestsAndCompletesTheirAnswers) {
  RunOnThread([] {
    TRequestScene scene;
    ASSERT_TRUE(scene.IsReady());
    FollowStrategyRequestRec follow;
    follow.nInstanceID = 90;
    // Not expected on the line: the follow request goes out as number 1, being the first one asked
    // in this scene.
    follow.nMessageID = TMessageID{555};
    follow.nSignalUserID = 5;
    follow.nSignalWalletID = 6;
    scene.Ask(WM_WALLET_STRATEGY_FOLLOW, follow);
    scene.Ask(WM_WALLET_STRATEGY_FOLLOW_EDIT, follow);
    // The version asked for here is not used either; the table below expects version 1 for this
    // request.
    scene.Ask(WM_WALLET_STRATEGY_ACTION, CopyTradeActionRec{.nProtocolVersion = 9});
    scene.Ask(WM_WALLET_NEW_CONFIG_SIGNAL, TStrategyAdminConfig{});
    scene.Ask(WM_WALLET_STRATEGY_DETAILS, StrategyInfoRequestRec{});
    scene.Ask(WM_WALLET_STRATEGY_CHARTINFO, ChartInfoRequestRec{});
    scene.Ask(WM_COPY_SUBACCOUNT_FOLLOW_REQUEST, TCopySubAccountRequest{});
    scene.Ask(WM_COPY_SUBACCOUNT_PLAN_CREATE_REQUEST, TCopySubAccountPlanDescription{});
    // The leading 1 doesn't reach the frame. Only the instance 90 and the plan 77 do, next to the
    // client's own number and version 0.
    scene.Ask(WM_COPY_SUBACCOUNT_PLAN_DELETE_REQUEST, TCopySubAccountPlanActionRequest{1, 90, 77});
    scene.Ask(WM_COPY_SUBACCOUNT_PLAN_INFO_REQUEST, TCopySubAccountPlanActionRequest{1, 90, 77});
    // One row for each request, in the order asked. The lengths are for whole frames: a plan
    // deletion has 4 + 8 + 18 + 8 + 1 = 39 bytes, from the start of the frame, instance, numbered
    // head, plan id and closing byte.
    const struct {
      uint8_t nCode, nVersion;
      size_t nLength;
    } expected[] = {{1, 1, 195}, {1, 1, 195}, {2, 1, 56},  {3, 1, 150}, {4, 1, 53},
                    {5, 1, 65},  {7, 1, 53},  {8, 0, 169}, {9, 0, 39},  {10, 0, 39}};
    const auto frames = scene.Frames(19, std::size(expected));
    ASSERT_EQ(frames.size(), std::size(expected));
    for (size_t i = 0; i < frames.size(); ++i) {
      const std::string id = Bytes(static_cast<int64_t>(i + 1));
      // Skips the four bytes before the body and the eight of the instance, which differs between
      // these requests. The 18 bytes compared are id, code, id again and version.
      EXPECT_EQ(frames[i].substr(12, 18), id + Bytes(expected[i].nCode) + id + Bytes(expected[i].nVersion));
      EXPECT_EQ(frames[i].size(), expected[i].nLength) << int{expected[i].nCode};
    }
    EXPECT_EQ(frames[8], RoutingFrame(19, Bytes(int64_t{90}, int64_t{9}, uint8_t{9}, int64_t{9}, uint8_t{0},
                                                int64_t{77})));

    // The first one is refused, the second one accepted. Then two charts, of which the first has two pages.
    const auto answer = [&](int64_t id, uint8_t code) {
      scene.server->Send(CopyFrame(1, Bytes(uint8_t{0}, id, code) + Text("text")));
    };
    // The page flag comes after the days, so a decoder must read through all of them to learn
    // whether the chart is complete. Dates start at 45,000 again on each page.
    const auto chart = [&](int32_t days, uint8_t isLast) {
      std::string page =
          Bytes(uint8_t{0}, int64_t{6}, int64_t{5}, int64_t{6}, 7) + Short("A") + Short("") + Bytes(days);
      for (int32_t day = 0; day < days; ++day) page += Bytes(45'000.0 + day, 1.0, 2.0, 3.0);
      scene.server->Send(CopyFrame(2, page + Bytes(isLast)));
    };
    answer(1, 1);
    // The same refusal once more: it is reported as a result, but must not remove the waiting
    // strategy a second time.
    answer(1, 1);
    answer(2, 0);
    chart(10, 0);
    chart(5, 1);
    // A last page without days still completes a chart, which then has to arrive empty.
    chart(0, 1);
    // Number 6 is the chart request, the sixth one asked above.
    answer(6, 0);
    chart(3, 1);
    // No request has this number, as they count up from 1, yet the answer is still expected to
    // reach the manager.
    answer(-1, 0);
    // Waiting for all five results first lets the answers be worked through before the removals
    // are counted.
    EXPECT_EQ(TakeRecords<CopyResultRec>(scene.manager, WM_WALLET_STRATEGY_MESSAGE_RESULT, 5).size(), 5u);
    const auto refused = TakeRecords<FavoriteStrat>(scene.manager, WM_WALLET_STRATEGY_REMOVE_WAITING, 1);
    ASSERT_EQ(refused.size(), 1u);
    // The 6 is the signal wallet of the follow request, which the refusal itself did not contain.
    EXPECT_EQ(refused[0].nWalletID, 6);
    const auto charts =
        TakeRecords<ChartInfoResultRec>(scene.manager, WM_WALLET_STRATEGY_CHARTINFO_RETURN, 2);
    // Four chart frames were sent, but exactly two charts are expected: the pages of ten and five
    // days joined into one, and the empty one.
    ASSERT_EQ(charts.size(), 2u);
    EXPECT_EQ(charts[0].nDaysCount, 15);
    // Index 14 is the fifth day of the second page, 10 + 4, and so has the date 45,000 + 4. It
    // shows that the pages are joined in order.
    EXPECT_EQ(charts[0].lstDailyResults.at(14).dtDate, 45'004);
    EXPECT_TRUE(charts[1].lstDailyResults.empty());
  });
}

// What decides how much is bought, and for whom, field by field.
TEST(WalletProtocol, TellsTheServerWhoseMoneyIsMovedAndHow) {
  RunOnThread([] {
    TRequestScene scene;
    ASSERT_TRUE(scene.IsReady());
    constexpr uint8_t kNo = 0, kYes = 1;
    // The id is the place of the request among the copy trading requests of this scene. Moving or
    // adding one of those Ask calls shifts the ids of all that follow.
    const auto copyHead = [](int64_t id, uint8_t code, uint8_t version) {
      return Bytes(int64_t{90}, id, code, id, version);
    };
    // Nine limits in a row with different values, so that two swapped fields would show. The
    // follow request and the plan both fill them with 11 to 19 and share this block.
    const std::string limits = Bytes(11.0, 12.0, 13.0, 14.0, 15.0, 16.0, 17.0, 18.0, 19.0);

    FollowStrategyRequestRec follow;
    // Replaces the whole TCopySettings part of the record, so a field of that part which is set on
    // its own has to be set after this.
    static_cast<TCopySettings&>(follow) = {.dDailyLossLimit = 11,
                                           .dMonthlyLossLimit = 12,
                                           .dDailyGainLimit = 13,
                                           .dDailyDrawdown = 14,
                                           .dMonthlyDrawdown = 15,
                                           .dMultiplier = 2.5,
                                           .cosEntryStrategy = TCopyOrderStrategy::cosLimit,
                                           .dEntrySpread = 0.5,
                                           .nEntrySpreadTimer = 30,
                                           .cosOutStrategy = TCopyOrderStrategy::cosMarket,
                                           .dOutSpread = 0.25,
                                           .nOutSpreadTimer = 20,
                                           .bFollowInverted = true};
    follow.bCreate = true;
    follow.nInstanceID = 90;
    follow.nSignalBrokerID = TBrokerID{8};
    follow.nSignalUserID = 5;
    follow.nSignalWalletID = 6;
    follow.nFollowBrokerID = TBrokerID{7};
    follow.strFollowAccountID = "ACC1";
    follow.strFollowSubAccountID = "S";
    follow.nFollowWalletID = 3;
    follow.dtStartOperation = 0.375;
    follow.dtEndOperation = 0.75;
    follow.pcCurrency = 1;
    follow.dFinancialTotal = 16;
    follow.dMarginFutures = 17;
    follow.dMarginSpot = 18;
    follow.dOptionsLimit = 19;
    follow.bAllowSpot = follow.bAllowOptions = true;
    scene.Ask(WM_WALLET_STRATEGY_FOLLOW, follow);
    // The follower's broker, accounts and wallet come before the signal's broker, user and wallet.
    // Entry goes out as 2 for a limit order with 0.5 and 30, exit as 1 for a market order with
    // 0.25 and 20.
    const std::string following = copyHead(1, 1, 1) + Bytes(kYes, 7) + Short("ACC1") + Short("S") +
                                  Bytes(int64_t{3}, 8, int64_t{5}, int64_t{6}, kNo, kYes, uint8_t{2}, 0.5, 30,
                                        uint8_t{1}, 0.25, 20, uint8_t{1}) +
                                  limits + Bytes(0.375, 0.75, 2.5, kYes, kNo, kYes, kNo);

    scene.Ask(WM_WALLET_STRATEGY_ACTION, CopyTradeActionRec{.nInstanceID = 90,
                                                            .nWalletID = 3,
                                                            .nBrokerID = TBrokerID{7},
                                                            .strAccountID = "ACC1",
                                                            .nUserID = 5,
                                                            .caAction = TCopyAction::caPauseClose,
                                                            .AssetId = {"PETR4", 'B', 0}});
    // Here the ticker comes before the exchange, while the new wallet request writes the exchange
    // first.
    const std::string action = copyHead(2, 2, 1) + Bytes(int64_t{3}, 7) + Short("ACC1") + Short("") +
                               Bytes(int64_t{5}, uint8_t{2}) + Short("PETR4") + "B";

    scene.Ask(WM_COPY_SUBACCOUNT_FOLLOW_REQUEST, TCopySubAccountRequest{.InstanceID = 90,
                                                                        .MessageID = 55,
                                                                        .Create = true,
                                                                        .FollowerBrokerID = TBrokerID{7},
                                                                        .FollowerAccountID = "F",
                                                                        .FollowerSubAccountID = "F1",
                                                                        .SignalBrokerID = TBrokerID{8},
                                                                        .SignalAccountID = "S",
                                                                        .SignalSubAccountID = "S1",
                                                                        .CopyWhenFollow = true,
                                                                        .PlanID = 77});
    // MessageID 55 is replaced by 3, the number of this request. Both brokers take four bytes,
    // unlike the two-byte broker in the head of the wallet frames.
    const std::string subAccount = copyHead(3, 7, 1) + Bytes(kYes, 7) + Short("F") + Short("F1") + Bytes(8) +
                                   Short("S") + Short("S1") + Bytes(kYes, int64_t{77});

    TCopySubAccountPlanDescription plan;
    plan.InstanceID = 90;
    plan.ID = 77;
    plan.Name = "Plan";
    plan.Inverted = true;
    plan.OpenStrategy = TKrellOrderType::Limit;
    plan.OpenSpread = 0.5;
    plan.OpenSpreadTime = 30;
    plan.CloseSpread = 0.25;
    plan.CloseSpreadTime = 20;
    plan.PriceCurrency = 1;
    plan.LossLimit = 11;
    plan.MonthlyLossLimit = 12;
    plan.GainLimit = 13;
    plan.DailyDrawdown = 14;
    plan.MonthlyDrawdown = 15;
    plan.OperationalLimit = 16;
    plan.FuturesMargin = 17;
    plan.SpotMargin = 18;
    plan.OptionsMargin = 19;
    plan.StartOperation = 0.375;
    plan.EndOperation = 0.75;
    plan.Multiplier = 2.5;
    plan.Spot = plan.Options = true;
    plan.Futures = plan.OptionsShortselling = false;
    scene.Ask(WM_COPY_SUBACCOUNT_PLAN_CREATE_REQUEST, plan);
    // The plan uses version 0 and has its own id and name where a follow request has the accounts.
    // From the inverted flag on, the fields are the same as there, except that no closing order
    // type was set and 1 is expected for it.
    const std::string planned = copyHead(4, 8, 0) + Bytes(int64_t{77}) + Text("Plan") +
                                Bytes(kYes, uint8_t{2}, 0.5, 30, uint8_t{1}, 0.25, 20, uint8_t{1}) + limits +
                                Bytes(0.375, 0.75, 2.5, kYes, kNo, kYes, kNo);

    TStrategyAdminConfig signal;
    signal.bCreate = true;
    signal.nInstanceID = 90;
    signal.nChatID = 4;
    signal.nWalletID = 3;
    signal.nBrokerID = TBrokerID{7};
    signal.strAccountID = "ACC1";
    signal.strStrategyName = "Name";
    signal.strStrategyDescription = "about";
    signal.wtWallet = TWalletType::SignalAdmin;
    signal.dFollowCost = 9.5;
    signal.nMaxFollowers = 10;
    signal.dtStartOperation = 0.375;
    signal.dtEndOperation = 0.75;
    signal.dRecommendedFinancial = 11;
    signal.dRecommendedMin = 12;
    signal.dMarginTotal = 13;
    signal.dMarginFutures = 14;
    signal.dMarginSpot = 15;
    signal.dMarginOptions = 16;
    signal.bAllowFuture = signal.bEnabled = signal.bDayTradeStrat = true;
    // The assets are kept by class but sent as one list, so the classes have to be put one after
    // another and marked singly.
    signal.dctAssets[TAssetClassType::actSpot] = {{'B', "PETR4", {}}, {'B', "VALE3", {}}};
    signal.dctAssets[TAssetClassType::actFutures] = {{'F', "WIN", {}}};
    signal.lstAllowedBrokers = {TBrokerID{7}, TBrokerID{8}};
    scene.Ask(WM_WALLET_NEW_CONFIG_SIGNAL, signal);
    // The count 3 covers both classes, two spot assets and one future. Each asset ends with a
    // flag, no for the spot ones and yes for the future. The brokers follow with their own count,
    // 2, and then 7 and 8.
    const std::string published =
        copyHead(5, 3, 1) + Bytes(kYes, 7) + Short("ACC1") + Short("") + Bytes(int64_t{3}) + Text("Name") +
        Bytes(uint8_t{1}) + Text("about") +
        Bytes(kNo, kYes, int64_t{4}, 9.5, 10, 0.375, 0.75, 11.0, 12.0, kNo, kYes, kNo, kNo) +
        Bytes(13.0, 14.0, 15.0, 16.0, 3) + Short("PETR4") + "B" + Bytes(kNo) + Short("VALE3") + "B" +
        Bytes(kNo) + Short("WIN") + "F" + Bytes(kYes) + Bytes(2, 7, 8, kYes);

    scene.Ask(WM_WALLET_TRANSFER_ASSET, TransferWalletAssetRec{.nMessageID = TMessageID{99},
                                                               .strAccountID = "ACC1",
                                                               .strSenha = std::string("pw"),
                                                               .AssetID = {"PETR4", 'B', 0},
                                                               .dPrice = 38.5,
                                                               .nQtd = 300,
                                                               .Side = TKrellOrderSide::Sell,
                                                               .strSubAccountID = "S",
                                                               .nKestroID = TLocalOrderID{44},
                                                               .nBrokerID = TBrokerID{7},
                                                               .nWalletSenderID = 5,
                                                               .nWalletReceiverID = 6});
    // The transfer is not numbered by the client: 99 stays in both places. Price and quantity take
    // eight bytes each, the two wallets four, and the subaccount is a Text with a longer length
    // field than the Short strings before it.
    const std::string transfer = Bytes(uint16_t{7}, int64_t{99}, uint8_t{51}, int64_t{99}) + Short("ACC1") +
                                 Short("pw") + Short("PETR4") + "B" + Bytes(38.5, int64_t{300}, uint8_t{2}) +
                                 Text("S") + Bytes(int64_t{44}, 5, 6);

    // In the order of the Ask calls, without the transfer, which goes out as frame type 4 and is
    // compared separately.
    const std::string expected[] = {following, action, subAccount, planned, published};
    const auto frames = scene.Frames(19, std::size(expected));
    ASSERT_EQ(frames.size(), std::size(expected));
    for (size_t i = 0; i < frames.size(); ++i) EXPECT_EQ(frames[i], RoutingFrame(19, expected[i])) << i;
    ASSERT_TRUE(WaitFor([&] { return scene.server->ReceivedRequests(51).size() == 1; }));
    EXPECT_EQ(scene.server->ReceivedRequests(51)[0], RoutingFrame(4, transfer));
  });
}

// The same connection carries orders.
TEST(WalletProtocol, NoFrameOfTheseServicesEndsTheConnection) {
  RunOnThread([] {
    TRequestScene scene;
    ASSERT_TRUE(scene.IsReady());
    // Each type gets every code from 0 to 11 in four shapes, which makes 4 * 12 * 4 = 192 frames.
    for (const uint8_t type : {16, 19, 20, 21}) {
      for (uint8_t code = 0; code < 12; ++code) {
        scene.server->Send(RoutingFrame(type, ""));
        // All 20 bytes equal the code, so it is found wherever a decoder looks for it, and counts
        // and lengths take the same value.
        scene.server->Send(RoutingFrame(type, std::string(20, static_cast<char>(code))));
        // Wallet frames have two bytes before the code and copy trading frames eight, so both
        // heads are tried. The \xFF bytes make a one-byte length 255, far more than the frame has
        // left, and a signed count -1.
        scene.server->Send(RoutingFrame(type, Bytes(uint16_t{7}, code) + std::string(30, '\xFF')));
        scene.server->Send(RoutingFrame(type, Bytes(int64_t{7}, code) + std::string(30, '\xFF')));
      }
    }
    // The body ends after two bytes, with nothing behind the service and its code.
    for (const uint8_t service : {9, 10, 11}) scene.server->Send(RoutingFrame(4, Bytes(service, uint8_t{1})));
    // Sent last as a marker: frames on one connection arrive in order, so once this state is
    // posted the client has received all the frames before it.
    scene.server->Send(standin::ServiceState(7, 5, 1, 9));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_WALLET_CONNECTION_STATE) == 1; }));
    // Being logged in is not enough, as a client that lost its line could have come back. A single
    // line shows that it never had to.
    EXPECT_EQ(scene.server->LineCount(), 1u);
    EXPECT_TRUE(scene.client->GetLogged());
  });
}

}  // namespace
}  // namespace kestro
