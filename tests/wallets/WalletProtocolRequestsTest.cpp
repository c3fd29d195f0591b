#include <gtest/gtest.h>

#include "wallets/WalletProtocolBytes.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using standin::RoutingFrame;
using test::Bytes;
using test::CopyFrame;
using test::Long;
using test::RunOnThread;
using test::Short;
using test::TakeRecords;
using test::TKrellScene;
using test::WaitFor;

struct TRequestScene : TKrellScene {
  static void AddServices() {
    g_AddKrellDecoders = [](TKrellClientProcessor& processor) { TWalletProtocolDecoder::AddTo(processor); };
  }
  TRequestScene() : TKrellScene({{}}, [](TKrellScene&) { AddServices(); }) {}
  ~TRequestScene() { g_AddKrellDecoders = nullptr; }

  std::vector<std::string> Frames(uint8_t type, size_t count) {
    WaitFor([&] { return server->Received(type).size() >= count; });
    return server->Received(type);
  }
};

template <class Wallet>
Wallet SomeWallet() {
  Wallet wallet{};
  wallet.nMessageID = TMessageID{99};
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
    report.nWalletID = (int64_t{1} << 32) + 5;
    report.nIDLast = 44;
    report.bSubscribe = true;
    scene.Ask(WM_WALLET_PERFORMANCE_REQUEST, report);
    scene.Ask(WM_WALLET_PERFORMANCE_SUBSCRIBE, report);
    scene.Ask(WM_WALLET_TRANSFER_ASSET, SomeWallet<TransferWalletAssetRec>());

    const auto frames = scene.Frames(18, 5);
    ASSERT_EQ(frames.size(), 5u);
    const auto head = [](uint8_t code) { return Bytes(uint16_t{4464}, int64_t{99}, code, int64_t{99}); };
    EXPECT_EQ(frames[0].size(), 55u);
    EXPECT_EQ(frames[1], RoutingFrame(18, head(2) + Short("") + Bytes(70'000, int64_t{-1}) + Short("") +
                                              Long("") + Bytes(uint8_t{0}, uint8_t{0}, 9 + 5 + 11) + "B" +
                                              Short("PETR4") + Bytes(uint8_t{2}, 1) +
                                              Long("M\xE9"
                                                   "dia m\xF3vel")));
    EXPECT_EQ(frames[2].size(), 54u);
    EXPECT_EQ(frames[3], RoutingFrame(18, head(1) + Short("123") + Bytes(5, 0.0, 0.0)));
    EXPECT_EQ(frames[4],
              RoutingFrame(18, head(10) + Short("123") + Bytes(5, uint8_t{1}, int64_t{44}, uint8_t{1})));
    ASSERT_TRUE(WaitFor([&] { return scene.server->ReceivedRequests(51).size() == 1; }));
    const std::string transfer = scene.server->ReceivedRequests(51)[0];
    EXPECT_EQ(transfer.size(), 63u);
    EXPECT_EQ(transfer[26], ' ');
  });
}

TEST(WalletProtocol, NumbersCopyTradingRequestsAndCompletesTheirAnswers) {
  RunOnThread([] {
    TRequestScene scene;
    ASSERT_TRUE(scene.IsReady());
    FollowStrategyRequestRec follow;
    follow.nInstanceID = 90;
    follow.nMessageID = TMessageID{555};
    follow.nSignalUserID = 5;
    follow.nSignalWalletID = 6;
    scene.Ask(WM_WALLET_STRATEGY_FOLLOW, follow);
    scene.Ask(WM_WALLET_STRATEGY_FOLLOW_EDIT, follow);
    scene.Ask(WM_WALLET_STRATEGY_ACTION, CopyTradeActionRec{.nProtocolVersion = 9});
    scene.Ask(WM_WALLET_NEW_CONFIG_SIGNAL, TStrategyAdminConfig{});
    scene.Ask(WM_WALLET_STRATEGY_DETAILS, StrategyInfoRequestRec{});
    scene.Ask(WM_WALLET_STRATEGY_CHARTINFO, ChartInfoRequestRec{});
    scene.Ask(WM_COPY_SUBACCOUNT_FOLLOW_REQUEST, TCopySubAccountRequest{});
    scene.Ask(WM_COPY_SUBACCOUNT_PLAN_CREATE_REQUEST, TCopySubAccountPlanDescription{});
    scene.Ask(WM_COPY_SUBACCOUNT_PLAN_DELETE_REQUEST, TCopySubAccountPlanActionRequest{1, 90, 77});
    scene.Ask(WM_COPY_SUBACCOUNT_PLAN_INFO_REQUEST, TCopySubAccountPlanActionRequest{1, 90, 77});
    const struct {
      uint8_t nCode, nVersion;
      size_t nLength;
    } expected[] = {{1, 1, 195}, {1, 1, 195}, {2, 1, 56},  {3, 1, 150}, {4, 1, 53},
                    {5, 1, 65},  {7, 1, 53},  {8, 0, 169}, {9, 0, 39},  {10, 0, 39}};
    const auto frames = scene.Frames(19, std::size(expected));
    ASSERT_EQ(frames.size(), std::size(expected));
    for (size_t i = 0; i < frames.size(); ++i) {
      const std::string id = Bytes(static_cast<int64_t>(i + 1));
      EXPECT_EQ(frames[i].substr(12, 18), id + Bytes(expected[i].nCode) + id + Bytes(expected[i].nVersion));
      EXPECT_EQ(frames[i].size(), expected[i].nLength) << int{expected[i].nCode};
    }
    EXPECT_EQ(frames[8], RoutingFrame(19, Bytes(int64_t{90}, int64_t{9}, uint8_t{9}, int64_t{9}, uint8_t{0},
                                                int64_t{77})));

    // The first one is refused, the second one accepted. Then two charts, of which the first has two pages.
    const auto answer = [&](int64_t id, uint8_t code) {
      scene.server->Send(CopyFrame(1, Bytes(uint8_t{0}, id, code) + Long("text")));
    };
    const auto chart = [&](int32_t days, uint8_t isLast) {
      std::string page =
          Bytes(uint8_t{0}, int64_t{6}, int64_t{5}, int64_t{6}, 7) + Short("A") + Short("") + Bytes(days);
      for (int32_t day = 0; day < days; ++day) page += Bytes(45'000.0 + day, 1.0, 2.0, 3.0);
      scene.server->Send(CopyFrame(2, page + Bytes(isLast)));
    };
    answer(1, 1);
    answer(1, 1);
    answer(2, 0);
    chart(10, 0);
    chart(5, 1);
    chart(0, 1);
    answer(6, 0);
    chart(3, 1);
    answer(-1, 0);
    EXPECT_EQ(TakeRecords<CopyResultRec>(scene.manager, WM_WALLET_STRATEGY_MESSAGE_RESULT, 5).size(), 5u);
    const auto refused = TakeRecords<FavoriteStrat>(scene.manager, WM_WALLET_STRATEGY_REMOVE_WAITING, 1);
    ASSERT_EQ(refused.size(), 1u);
    EXPECT_EQ(refused[0].nWalletID, 6);
    const auto charts =
        TakeRecords<ChartInfoResultRec>(scene.manager, WM_WALLET_STRATEGY_CHARTINFO_RETURN, 2);
    ASSERT_EQ(charts.size(), 2u);
    EXPECT_EQ(charts[0].nDaysCount, 15);
    EXPECT_EQ(charts[0].lstDailyResults.at(14).dtDate, 45'004);
    EXPECT_TRUE(charts[1].lstDailyResults.empty());
  });
}

// The same connection carries orders.
TEST(WalletProtocol, NoFrameOfTheseServicesEndsTheConnection) {
  RunOnThread([] {
    TRequestScene scene;
    ASSERT_TRUE(scene.IsReady());
    for (const uint8_t type : {16, 19, 20, 21}) {
      for (uint8_t code = 0; code < 12; ++code) {
        scene.server->Send(RoutingFrame(type, ""));
        scene.server->Send(RoutingFrame(type, std::string(20, static_cast<char>(code))));
        scene.server->Send(RoutingFrame(type, Bytes(uint16_t{7}, code) + std::string(30, '\xFF')));
        scene.server->Send(RoutingFrame(type, Bytes(int64_t{7}, code) + std::string(30, '\xFF')));
      }
    }
    for (const uint8_t service : {9, 10, 11}) scene.server->Send(RoutingFrame(4, Bytes(service, uint8_t{1})));
    scene.server->Send(standin::ServiceState(7, 5, 1, 9));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_WALLET_CONNECTION_STATE) == 1; }));
    EXPECT_EQ(scene.server->LineCount(), 1u);
    EXPECT_TRUE(scene.client->GetLogged());
  });
}

}  // namespace
}  // namespace kestro
