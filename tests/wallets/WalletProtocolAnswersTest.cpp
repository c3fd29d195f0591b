/*
 * Feeds hand-built frames to the wallet decoder and checks what reaches the other side. The
 * helpers lay out the fields in the order in which the decoder reads them, so their order and
 * widths are the protocol itself. Parts of a list are gathered until an end frame of the matching
 * type arrives; a single item is passed on without one. Results are read from the recording
 * scene.wallets or taken as window messages of scene.manager. The last tests put the real managers
 * on the other side and send damaged frames in bulk.
 */
#include <gtest/gtest.h>

#include <random>

#include "core/CompressionU.h"
#include "core/KestroDateUtils.h"
#include "routing/manager/ManagerWorld.h"
#include "wallets/WalletManagerU.h"
#include "wallets/WalletProtocolBytes.h"

namespace kestro {
namespace {

using test::Bytes;
using test::CopyFrame;
using test::RunOnThread;
using test::Short;
using test::TakeRecords;
using test::Text;
using test::TWalletScene;
using test::WalletFrame;

// Bytes instead of bool, as the type of an argument decides how it is written into a frame.
constexpr uint8_t kNo = 0, kYes = 1;

// With inList set the position waits for the end of its list; without it, it is passed on at once
// as a single one. The exchange letter decides whether it counts as a replay.
std::string OpenPosition(uint8_t inList, const std::string& ticker, char exchange, int32_t wallet) {
  return WalletFrame(2, Short("ACC1") + Short("") + Bytes(inList) + Short(ticker) +
                            Bytes(exchange, kNo, kYes, kNo, kNo, kNo) + Bytes(kYes, int64_t{100}, 12.5) +
                            Bytes(0.0, int64_t{1}, int64_t{2}, kNo, wallet));
}
// Closes what was gathered before it. The type says which list: 4 for positions, 5 for those of
// replays, 6 for the pages of a report and 12 for wallets.
std::string End(uint8_t type, const std::string& account, int32_t wallet, const std::string& user = "") {
  return WalletFrame(
      1, Short(account) + Bytes(type) + Short("") + Bytes(int64_t{55}) + Short(user) + Bytes(wallet));
}

// The numbers all differ, so a field that is read from the wrong place shows up: first quantities
// and prices of the day, 1, 2, 3.5 and 4.5, then the consolidated ones, 5, 6, 7.5 and 8.5.
std::string DailyPosition(const std::string& ticker, int32_t wallet) {
  return WalletFrame(
      8, Short("ACC1") + Short("") + Bytes(kYes) + Short(ticker) + "B" +
             Bytes(int64_t{1}, int64_t{2}, 3.5, 4.5, kNo, kNo, int64_t{5}, int64_t{6}, 7.5, 8.5, wallet));
}

TEST(WalletProtocol, KeepsPositionsOfReplaysApart) {
  RunOnThread([] {
    TWalletScene scene;
    // Belongs to wallet 4 and must not appear in the list of wallet 3, which is the one that is
    // closed below.
    scene.decoder.ProcessMessage(DailyPosition("PETR4", 4));
    scene.decoder.ProcessMessage(DailyPosition("PETR4", 3));
    scene.decoder.ProcessMessage(OpenPosition(kYes, "PETR4", 'B', 3));
    scene.decoder.ProcessMessage(OpenPosition(kYes, "VALE3", 'R', 3));
    // Not part of a list, so it is the only one to arrive in wallets.open.
    scene.decoder.ProcessMessage(OpenPosition(kNo, "ITUB4", 'B', 3));
    // The two ends give two lists for the same wallet: the first holds PETR4, the second VALE3 of
    // the replay exchange 'R'.
    scene.decoder.ProcessMessage(End(4, "ACC1", 3));
    scene.decoder.ProcessMessage(End(5, "ACC1", 3));
    // The size is asserted because the next lines index into the list. A failed ASSERT leaves the
    // lambda, not the whole test function.
    ASSERT_EQ(scene.wallets.open.size(), 1u);
    EXPECT_EQ(scene.wallets.open[0].AssetID.strTicker, "ITUB4");
    const auto& lists = scene.wallets.positions;
    ASSERT_EQ(lists.size(), 2u);
    ASSERT_EQ(lists[0].lstOpen.size(), 1u);
    const AccountOpenPositionRec& position = lists[0].lstOpen[0];
    EXPECT_EQ(position.AssetID, (TAssetIdentifier{"PETR4", 'B', 0}));
    EXPECT_EQ(position.apConsolidated.dAvgPrice, 12.5);
    EXPECT_EQ(position.apIntraday.Side, TKrellOrderSide::Unknown);
    EXPECT_EQ(position.dtPositionDate, 44'999) << "yesterday";
    EXPECT_EQ(position.nBuyOpenQtd, 2);
    EXPECT_EQ(position.nLastEventID, -1);
    EXPECT_EQ(lists[0].nWalletID, 3);
    ASSERT_EQ(lists[0].lstDaily.size(), 1u) << "another wallet has its own";
    const AccountTotalPositionRec& daily = lists[0].lstDaily[0];
    EXPECT_EQ(daily.nWalletID, 3);
    EXPECT_EQ(daily.nIntradaySellQtd, 2);
    EXPECT_EQ(daily.dIntradayBuyAvgPrice, 3.5);
    EXPECT_EQ(daily.nConsolBuyQtd, 5);
    EXPECT_EQ(daily.dConsolSellAvgPrice, 8.5);
    ASSERT_EQ(lists[1].lstOpen.size(), 1u);
    EXPECT_EQ(lists[1].lstOpen[0].AssetID.strTicker, "VALE3");
  });
}

// The part that depends on the type comes last, preceded by its size in bytes.
std::string Wallet(int64_t id, uint8_t type, const std::string& extension, uint8_t inList = kYes) {
  return WalletFrame(9, Bytes(int64_t{5}, int32_t{7}) + Short("ACC1") + Text("") + Bytes(id, type) +
                            Short("Name") + Bytes(uint8_t{2}, kNo, inList) +
                            Bytes(static_cast<int32_t>(extension.size())) + extension);
}

// A list that replaces all wallets must not lack one only because its frame was damaged.
TEST(WalletProtocol, NeverTakesADamagedListForAWholeOne) {
  RunOnThread([] {
    TWalletScene scene;
    // Exchange, ticker, a byte, the offset 9 and the name of the strategy. Both wallets get it,
    // but only the one of type 1 takes its asset from it.
    const std::string strategy = "F" + Short("WIN") + Bytes(uint8_t{3}, int32_t{9}) + Text("MACD");
    const std::string good = Wallet(1, 1, strategy);
    scene.decoder.ProcessMessage(good);
    scene.decoder.ProcessMessage(Wallet(2, 2, strategy));
    scene.decoder.ProcessMessage(End(12, "ACC1", 0));
    ASSERT_EQ(scene.wallets.wallets.size(), 1u);
    const std::vector<TNewWallet>& wallets = scene.wallets.wallets[0].lstWallets;
    ASSERT_EQ(wallets.size(), 2u);
    EXPECT_EQ(wallets[0].AssetID, (TAssetIdentifier{"WIN", 'F', 0}));
    EXPECT_EQ(wallets[0].strStrategyName, "MACD");
    EXPECT_EQ(wallets[0].nOffset, 9);
    EXPECT_EQ(wallets[1].AssetID, TAssetIdentifier::Empty()) << "a follower has no chart of its own";

    scene.decoder.ProcessMessage(good);
    // Skips the four bytes of the header and keeps 20 of the content, then puts them into a new
    // frame. The frame itself is well formed; only the wallet in it ends too early.
    scene.decoder.ProcessMessage(standin::RoutingFrame(16, good.substr(4, 20)));
    scene.decoder.ProcessMessage(End(12, "ACC1", 0));
    // The intact wallet is not lost with the list: it arrives as a single update, which adds to
    // the known wallets and does not replace them.
    EXPECT_EQ(TakeRecords<TNewWallet>(scene.manager, WM_WALLET_HISTORY_UPDATE, 1).size(), 1u);
    EXPECT_EQ(scene.wallets.wallets.size(), 1u);
    // Nothing was sent since the last end, so this list is empty, but it is delivered: the damage
    // counts against one list only.
    scene.decoder.ProcessMessage(End(12, "ACC1", 0));
    EXPECT_EQ(scene.wallets.wallets.size(), 2u) << "the next list is whole again";

    scene.decoder.ProcessMessage(OpenPosition(kYes, "PETR4", 'B', 3));
    // Ends after the account. As with wallets, the intact position before it is then passed on
    // singly and no list is delivered.
    scene.decoder.ProcessMessage(WalletFrame(2, Short("ACC1")));
    scene.decoder.ProcessMessage(End(4, "ACC1", 3));
    EXPECT_EQ(scene.wallets.open.size(), 1u);
    EXPECT_TRUE(scene.wallets.positions.empty());
  });
}

// One operation with its trades, or a part of one. While isLast is not set, more trades of the
// same id are to follow.
std::string Operation(uint8_t isLast, int64_t id, int32_t trades) {
  std::string bytes = Bytes(isLast) + Short("PETR4") + "B" +
                      Bytes(id, 45'000.0, 45'000.5, kNo, int64_t{10}, int64_t{10}, 1.5, 2.5, 0.25, trades);
  for (int32_t i = 0; i < trades; ++i) {
    bytes += Bytes(i) + Short("order") + Short("PETR4") + Bytes(int64_t{1}, 1.5, kNo, kNo, 45'000.1);
  }
  return bytes;
}
// The operations travel compressed, preceded by their packed size; count tells how many of them
// the unpacked bytes hold.
std::string Page(int32_t count, const std::string& operations) {
  const std::string packed = Deflate(operations, 9);
  return WalletFrame(6, Bytes(int64_t{55}) + Short("123") + Bytes(int32_t{3}, count, kNo) +
                            Bytes(static_cast<int32_t>(packed.size())) + packed);
}

TEST(WalletProtocol, JoinsAReportWhoseOperationGoesOverSeveralPages) {
  RunOnThread([] {
    TWalletScene scene;
    // Operation 1 is complete with 300 trades, while operation 2 stays open with its first 100.
    scene.decoder.ProcessMessage(Page(2, Operation(kYes, 1, 300) + Operation(kNo, 2, 100)));
    scene.decoder.ProcessMessage(Page(0, ""));
    // Announces two operations but holds only a piece of one, cut within its trades. None of them
    // may count, not even those that are still readable.
    scene.decoder.ProcessMessage(Page(2, Operation(kNo, 2, 5).substr(0, 150)));  // and what is cut stays out
    scene.decoder.ProcessMessage(Page(1, Operation(kYes, 2, 1)));
    scene.decoder.ProcessMessage(End(6, "", 3));
    const auto reports =
        TakeRecords<KrellReportPerformance>(scene.manager, WM_WALLET_PERFORMANCE_HISTORY_RESULT, 1);
    ASSERT_EQ(reports.size(), 1u);
    ASSERT_EQ(reports[0].lstOperation.size(), 2u);
    EXPECT_EQ(reports[0].lstOperation[0].lstTrades.size(), 300u);
    // 100 from the first page and 1 from the last; the empty page and the cut one in between add
    // nothing.
    EXPECT_EQ(reports[0].lstOperation[1].lstTrades.size(), 101u);
    EXPECT_TRUE(reports[0].lstOperation[1].bFull);
    EXPECT_EQ(reports[0].nWalletID, 3);

    // An update of the running day holds one operation, not compressed and with no end frame after
    // it. The part that is marked as last sends it off.
    const auto today = [&](uint8_t isLast, int32_t trades) {
      return WalletFrame(3, Short("123") + Bytes(int32_t{3}, kNo, kYes) + Operation(isLast, 9, trades));
    };
    scene.decoder.ProcessMessage(today(kNo, 2));
    scene.decoder.ProcessMessage(today(kYes, 3));
    const auto updates =
        TakeRecords<KrellReportPerformance>(scene.manager, WM_WALLET_PERFORMANCE_UPDATE_RESULT, 1);
    // The first part alone causes no update; the second completes it with 2 + 3 = 5 trades.
    ASSERT_EQ(updates.size(), 1u);
    EXPECT_EQ(updates[0].nUserID, 123);
    EXPECT_EQ(updates[0].FullOperation->lstTrades.size(), 5u);
  });
}

// The byte after each exchange is the class of the asset. Of 0, 1 and 2 the last is no known
// class, so readers are expected to end up with two classes, not three.
std::string Assets() {
  return Bytes(int32_t{3}) + Short("PETR4") + "B" + Bytes(uint8_t{0}) + Short("WIN") + "F" +
         Bytes(uint8_t{1}) + Short("X") + "B" + Bytes(uint8_t{2});
}
std::string Brokers() { return Bytes(int32_t{2}, int32_t{7}, int32_t{8}); }

// The part that all types share. What follows the type depends on it and is passed in as rest.
std::string CopyWallet(int64_t id, uint8_t type, const std::string& rest) {
  return CopyFrame(5, Bytes(kNo, id, int32_t{7}, int64_t{5}) + Short("ACC1") + Short("") + Text("Name") +
                          Bytes(type) + rest);
}

TEST(WalletProtocol, ReadsEveryKindOfCopyWallet) {
  RunOnThread([] {
    TWalletScene scene;
    // Begins with four different amounts, so that mixed-up limits show: 1 is read as the
    // operational limit, 2 as the margin of futures and 4 as that of options.
    const std::string limits = Bytes(1.0, 2.0, 3.0, 4.0, 0.25, 0.75, kYes, kYes, kNo, kNo);
    const std::string signal = Bytes(kNo, kYes) + limits +
                               Bytes(kYes, kYes, int64_t{1}, 9.5, int32_t{10}, 1.0, 2.0) + Text("about") +
                               Assets() + Brokers() + Bytes(uint8_t{3}, kNo) + Text("Owner") + Bytes(kNo);
    const std::string head =
        Bytes(int64_t{1}, int64_t{5}, int32_t{7}) + Short("S") + Short("") + Bytes(kNo, kYes, kYes);
    // Used for types 2 and 10, which differ in their end: type 2 has a reason for a rejection
    // before the name of the holder, type 10 only the name.
    const std::string follower =
        head + Bytes(2.0, uint8_t{2}, 0.5, int32_t{30}, uint8_t{1}, 0.0, int32_t{0}, kYes, kNo) + limits +
        Bytes(uint8_t{1}, 10.0, 20.0, 30.0, 40.0, 50.0, kYes);
    scene.decoder.ProcessMessage(CopyWallet(1, 1, signal));
    scene.decoder.ProcessMessage(CopyWallet(2, 2, follower + Text("no margin") + Text("Me")));
    scene.decoder.ProcessMessage(CopyWallet(10, 10, follower + Text("Me")));
    scene.decoder.ProcessMessage(CopyWallet(8, 8, head + Bytes(kYes, int64_t{77})));
    scene.decoder.Disconnect();  // the instance begins anew after it
    // Wallet 1 comes a second time after the disconnection. The list still has four wallets, so
    // the repeated one replaces the first and the others survive the break.
    scene.decoder.ProcessMessage(CopyWallet(1, 1, signal));
    scene.decoder.ProcessMessage(CopyFrame(6, Bytes(kNo, uint8_t{12})));
    ASSERT_EQ(scene.wallets.copyWallets.size(), 1u);
    EXPECT_EQ(scene.wallets.copyWallets[0].nInstanceID, 90);
    const std::vector<TNewWallet>& wallets = scene.wallets.copyWallets[0].lstWallets;
    ASSERT_EQ(wallets.size(), 4u);
    EXPECT_EQ(wallets[0].dctAssets.at(TAssetClassType::actFutures).at(0).strTicker, "WIN");
    EXPECT_EQ(wallets[0].dctAssets.size(), 2u);
    EXPECT_EQ(wallets[0].lstAllowedBrokers, (std::vector{TBrokerID{7}, TBrokerID{8}}));
    EXPECT_FALSE(wallets[0].bDayTradeStrat);
    EXPECT_EQ(wallets[0].strTitular, "Owner");
    EXPECT_FALSE(wallets[0].bFromThisLicense);
    EXPECT_EQ(wallets[1].strRejectionHint, "no margin");
    EXPECT_EQ(wallets[1].nSignalWalletID, 1);
    EXPECT_EQ(wallets[1].nSignalUserID, 5);
    EXPECT_EQ(wallets[1].dMultiplier, 2);
    EXPECT_EQ(wallets[1].cosEntryStrategy, TCopyOrderStrategy::cosLimit);
    EXPECT_EQ(wallets[1].nEntrySpreadTimer, 30);
    EXPECT_TRUE(wallets[1].bCopyWhenFollow);
    EXPECT_FALSE(wallets[1].bFollowInverted);
    EXPECT_EQ(wallets[1].dOperationalLimit, 1);
    EXPECT_EQ(wallets[1].dMarginFutures, 2);
    EXPECT_EQ(wallets[1].dMarginOptions, 4);
    EXPECT_EQ(wallets[1].dDailyLossLimit, 10);
    EXPECT_EQ(wallets[1].dMonthlyDrawdown, 50);
    // Wallet 8 was sent after wallet 10 but stands before it: the list does not keep the order of
    // arrival.
    EXPECT_EQ(wallets[2].nPlanID, 77);
    EXPECT_EQ(wallets[3].strTitular, "Me");
    // The frame of a follower ends with the name and has no flag for this, unlike that of the
    // signal, so the default of true stays.
    EXPECT_TRUE(wallets[3].bFromThisLicense);

    scene.decoder.ProcessMessage(CopyWallet(4, 4, ""));  // has no more to tell, and is in no list
    const auto updates = TakeRecords<TNewWallet>(scene.manager, WM_WALLET_STRATEGY_HISTORY_UPDATE, 1);
    ASSERT_EQ(updates.size(), 1u);
    EXPECT_EQ(updates[0].wsStatus, TWalletStatus::Unknown);
  });
}

// The version decides what more has to hold: nothing for 0, a cost and a byte for 1, and for 2
// also the stars, the number of ratings and the most followers.
std::string Strategy(uint8_t isLast, uint8_t version, int32_t request, const std::string& more) {
  return standin::RoutingFrame(
      20, Bytes(uint8_t{1}, isLast, version, request, kNo, int64_t{5}, int64_t{6}, uint8_t{1}) +
              Text("Name") + Text("Trader") + Bytes(int64_t{90}, int32_t{7}) + Short("A") + Short("") +
              Bytes(kYes, kYes, kNo, uint8_t{5}, kYes, kYes, kNo, int32_t{3}, 1.0, 2.0, 3.0, 4.0, 5.0, 6.0,
                    int64_t{8}, uint8_t{1}) +
              Assets() + Brokers() + more);
}

TEST(WalletProtocol, GathersTheAnswerToASearch) {
  RunOnThread([] {
    TWalletScene scene;
    scene.decoder.ProcessMessage(Strategy(kNo, 0, 12, ""));
    scene.decoder.ProcessMessage(
        Strategy(kNo, 2, 12, Bytes(9.5, uint8_t{1}, int32_t{-3}, int32_t{4}, int32_t{50})));
    // Although marked as last, it does not end the search: a frame of an unknown version is
    // ignored as a whole.
    scene.decoder.ProcessMessage(Strategy(kYes, 4, 12, ""));  // a version that nobody knows
    // The request -1 belongs to no search, so the strategy is delivered by itself and not among
    // those found.
    scene.decoder.ProcessMessage(Strategy(kYes, 1, -1, Bytes(9.5, uint8_t{1})));
    // An end without a strategy: the flag after the request is set, where the other answers have
    // it cleared. It completes request 12 with the two gathered so far.
    scene.decoder.ProcessMessage(standin::RoutingFrame(20, Bytes(uint8_t{1}, kYes, kNo, int32_t{12}, kYes)));
    ASSERT_EQ(scene.wallets.searches.size(), 1u);
    EXPECT_EQ(scene.wallets.searches[0].nRequestID, 12);
    const std::vector<WalletStrategyRec>& found = scene.wallets.searches[0].lstWallets;
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0].ptPlanType, TPlanType::cptNeedSigning);
    // Version 0 says nothing about a limit of followers, which reads as -1. The second answer has
    // 50.
    EXPECT_EQ(found[0].nMaxFollowers, -1);
    EXPECT_EQ(found[1].ptPlanType, TPlanType{5});
    // The frame said -3; less than no stars is taken as none.
    EXPECT_EQ(found[1].nStars, 0);
    EXPECT_EQ(found[1].nRatingAmount, 4);
    EXPECT_EQ(found[1].nMaxFollowers, 50);
    ASSERT_EQ(scene.wallets.strategies.size(), 1u);
    EXPECT_EQ(scene.wallets.strategies[0].dFollowCost, 9.5);
  });
}

TEST(WalletProtocol, TellsHowMuchIsCopiedAndHeld) {
  RunOnThread([] {
    TWalletScene scene;
    // Plan descriptions go to this global handle, so it has to point to the manager from which
    // TakeRecords reads.
    g_CopySubAccountHandle = scene.manager.GetHandle();
    scene.decoder.ProcessMessage(
        CopyFrame(8, std::string(9, 'x') + Bytes(int64_t{77}) + Text("Plan") +
                         Bytes(kYes, uint8_t{2}, 0.5, 30, uint8_t{1}, 0.25, 20, uint8_t{1}) +
                         Bytes(11.0, 12.0, 13.0, 14.0, 15.0, 16.0, 17.0, 18.0, 19.0) +
                         Bytes(0.375, 0.75, 2.5, kYes, kNo, kYes, kNo)));
    const auto plans =
        TakeRecords<TCopySubAccountPlanDescription>(scene.manager, WM_COPY_SUBACCOUNT_PLAN_INFO, 1);
    // Reset before the first ASSERT, which could leave the lambda and keep the handle of a manager
    // that is gone.
    g_CopySubAccountHandle = 0;
    ASSERT_EQ(plans.size(), 1u);
    EXPECT_EQ(plans[0].ID, 77);
    EXPECT_TRUE(plans[0].Inverted);
    EXPECT_EQ(plans[0].LossLimit, 11);
    // The nine amounts run from 11 to 19, so each value names its place: 13 is the third and 19
    // the last.
    EXPECT_EQ(plans[0].GainLimit, 13);
    EXPECT_EQ(plans[0].OptionsMargin, 19);
    EXPECT_EQ(plans[0].Multiplier, 2.5);
    EXPECT_FALSE(plans[0].OptionsShortselling);

    for (const uint8_t version : {3, 4}) {  // of which nobody knows the last one
      scene.decoder.ProcessMessage(standin::RoutingFrame(
          20, Bytes(uint8_t{2}, version, 17, int64_t{5}, int64_t{6}, 7) + Short("A") + Short("") +
                  Short("PETR4") + "B" +
                  Bytes(uint8_t{2}, int64_t{100}, 1.5, int64_t{2}, int64_t{3}, 4.5, 5.5)));
    }
    // Two frames that differ only in their version give one packet, as version 4 is ignored. The
    // side byte 2 is a sale.
    ASSERT_EQ(scene.wallets.packets.size(), 1u);
    const RealTimePacket& packet = scene.wallets.packets[0];
    EXPECT_EQ(packet.nWalletID, 6);
    EXPECT_EQ(packet.bosOpenSide, TKrellOrderSide::Sell);
    EXPECT_EQ(packet.nOpenQtd, 100);
    EXPECT_EQ(packet.nDailySellQtd, 3);
    EXPECT_EQ(packet.dDailyBuyAvgPrice, 4.5);

    // The outcome of a request for wallet 3, sent as a message of its own without an end frame.
    scene.decoder.ProcessMessage(
        WalletFrame(7, Bytes(int64_t{55}, uint8_t{1}, 3) + Short("Name") + Short("done")));
    const auto results = TakeRecords<WalletResultRec>(scene.manager, WM_WALLET_MESSAGE_RETURN, 1);
    ASSERT_EQ(results.size(), 1u);
    EXPECT_EQ(results[0].nWalletID, 3);
    EXPECT_EQ(results[0].strWalletName, "Name");
  });
}

TEST(WalletProtocol, DescribesInstancesAndStrategies) {
  RunOnThread([] {
    TWalletScene scene;
    // Name, number and flag, then a count of 2 followed by the instances 1 and 2. The same bytes
    // serve both lists of brokers in the frame below.
    const std::string broker = Text("Broker") + Bytes(int32_t{7}, kNo, int32_t{2}, int32_t{1}, int32_t{2});
    scene.decoder.ProcessMessage(CopyFrame(3, Bytes(kNo, int64_t{90}) + Text("Inst") +
                                                  Bytes(kNo, uint8_t{2}) + Bytes(int32_t{1}) + broker +
                                                  Bytes(int32_t{1}) + broker));
    const auto instances = TakeRecords<InstanceCopyRec>(scene.manager, WM_WALLET_INSTANCE_INFO, 1);
    ASSERT_EQ(instances.size(), 1u);
    EXPECT_EQ(instances[0].lstBrokerFollow.at(0).lstKrellInstances, (std::vector<int32_t>{1, 2}));

    // Six counts follow the first four amounts. The expected 23 operations are the sum of the
    // second and third, 20 + 3; the 20 makes sure that no other neighbours give the same sum.
    std::string numbers = Bytes(1.0, 2.0, 3.0, 4.0) + Bytes(1, 20, 3, 4, 5, 6);
    // Each value tells its position: the 15.5 that is expected for the assets under management is
    // the last of the sixteen.
    for (int i = 0; i < 16; ++i) numbers += Bytes(i + 0.5);
    scene.decoder.ProcessMessage(
        CopyFrame(4, Bytes(kYes, int64_t{17}, int64_t{5}, int64_t{6}, int32_t{7}) + Short("A") + Short("") +
                         Text("Name") + Text("About") + Bytes(uint8_t{1}, int64_t{8}, uint8_t{0}) + numbers +
                         Bytes(int32_t{1}) + Short("WIN") + "F" + Assets() + Brokers()));
    const auto details =
        TakeRecords<StrategyInfoResultRec>(scene.manager, WM_WALLET_STRATEGY_DETAILS_RESULT, 1);
    ASSERT_EQ(details.size(), 1u);
    EXPECT_EQ(details[0].nOperations, 23);
    EXPECT_EQ(details[0].dAssetsUnderManagement, 15.5);
    EXPECT_EQ(details[0].lstTradedAssets.at(0).strTicker, "WIN");
    EXPECT_TRUE(details[0].bDayTradeStrat);
  });
}

// With the real managers on the other side.
TEST(WalletProtocol, BringsStatesToTheHostAndWalletsToTheirAccount) {
  RunOnThread([] {
    constexpr TBrokerID kBrokerOfWallets{7};
    test::TManagerWorld world;
    CreateWalletManager();
    world.LogIn(kBrokerOfWallets);
    // Logging in may already have told the host of states, so only those that follow from the
    // frames below are compared.
    world.Host.States.clear();
    TWalletScene::TSession session;
    TWalletProtocolDecoder decoder(session);
    // The state of a copy service. The test tells the services 10 and 11 apart: only the second
    // reaches the host.
    const auto copyState = [](uint8_t service, uint8_t state) {
      return standin::RoutingFrame(4, Bytes(service, int64_t{90}, state, kNo));
    };
    decoder.ProcessServiceState(standin::ServiceState(7, 4, 1, 9));
    decoder.ProcessServiceState(copyState(10, 3));  // of which hosts do not hear
    decoder.ProcessServiceState(copyState(11, 5));
    decoder.ProcessMessage(Wallet(3, 8, ""));
    decoder.ProcessMessage(End(12, "ACC1", 0));
    world.Settle();
    // 4 is from the first frame and 5 from service 11; the 3 of service 10 is left out.
    EXPECT_EQ(world.Host.States, (std::vector<int32_t>{4, 5}));
    {
      // The wallet manager is read under the routing lock. The block ends before
      // DestroyWalletManager, so the lock is no longer held there.
      const TRoutingGuard guard(g_RoutingLock);
      // The account of the wallet is found by broker, account and wallet number together; type 8
      // in the frame makes it a follower with a subaccount.
      EXPECT_EQ(
          g_WalletManager.load()->GetWalletType(TAccountDescription::Create(kBrokerOfWallets, "ACC1", "", 3)),
          TWalletType::SubAccountFollower);
    }
    DestroyWalletManager();
  });
}

// Whatever becomes of a frame on its way stays within it. The address sanitizer watches.
TEST(WalletProtocol, SurvivesFramesCutOrChangedAnywhere) {
  RunOnThread([] {
    TWalletScene scene;
    // Starting points for the changes below. Some are only filler of a plausible length, enough to
    // get the decoder deep into the longer layouts.
    const std::string good[] = {
        OpenPosition(kYes, "PETR4", 'B', 3),
        Wallet(1, 1, "F" + Short("WIN") + Bytes(uint8_t{3}, int32_t{9}) + Text("MACD")),
        End(4, "ACC1", 3),
        End(6, "", 3, "123"),
        End(12, "", 3),
        Page(2, Operation(kYes, 1, 3) + Operation(kNo, 2, 1)),
        CopyWallet(1, 1, std::string(130, '\1')),
        CopyWallet(2, 2, std::string(200, '\1')),
        CopyFrame(3, Bytes(kNo, int64_t{90}) + Text("Inst") + Bytes(kNo, uint8_t{2}, int32_t{1}) + Text("B") +
                         Bytes(7, kNo, 1, 1)),
        CopyFrame(4, std::string(320, '\0')),
        CopyFrame(8, std::string(200, '\0')),
        CopyFrame(9, std::string(9, '\0') + Bytes(uint16_t{1}, uint16_t{0}, int64_t{4}) + Text("P") +
                         Bytes(kNo, kNo, kYes, kYes)),
        Strategy(kYes, 2, 12, Bytes(9.5, uint8_t{1}, 3, 4, 50)),
        standin::RoutingFrame(21, Bytes(int64_t{90}, int64_t{4}, kNo) + Short("ok")),
        standin::RoutingFrame(4, Bytes(uint8_t{9}, int64_t{7}, uint8_t{5}, kYes)),
    };
    // The fixed seed gives the same frames on every run, so a failure can be repeated. There are
    // no expectations: the test passes if every frame is processed without a crash or a report of
    // the sanitizer.
    std::mt19937 random(1);
    for (int i = 0; i < 30'000; ++i) {
      std::string frame = good[random() % std::size(good)];
      // Takes off the four bytes of the header and the one at the end, so that only the content is
      // changed.
      std::string payload = frame.substr(4, frame.size() - 5);
      // Half of the frames are cut, to anything from nothing to the full length. The + 1 allows
      // the full length and avoids a division by zero.
      if (random() % 2) payload.resize(random() % (payload.size() + 1));
      // Overwrites up to three bytes at random places. An emptied payload has none and would
      // divide by zero.
      for (auto left = random() % 4; left > 0 && !payload.empty(); --left)
        payload[random() % payload.size()] = static_cast<char>(random());
      // Wraps the payload anew, so header and end fit its changed length and the damage is in the
      // content alone. The second byte of the frame is its type and is kept.
      frame = standin::RoutingFrame(static_cast<uint8_t>(frame[1]), payload);
      // Frames of type 4 hold service states and have an entry point of their own.
      frame[1] == 4 ? scene.decoder.ProcessServiceState(frame) : scene.decoder.ProcessMessage(frame);
      // Breaks the connection now and then, beginning with the first frame, so that lists and
      // reports are also dropped or resumed half gathered.
      if (i % 500 == 0) scene.decoder.Disconnect();
    }
  });
}

}  // namespace
}  // namespace kestro
