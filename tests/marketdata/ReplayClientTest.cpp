#include <gtest/gtest.h>

#include <mutex>

#include "assets/TickerInfoManagerU.h"
#include "core/KestroDateUtils.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranReplayClientU.h"
#include "marketdata/ReplayManagerHandle.h"
#include "platform/HostArguments.h"
#include "records/LumeranRequestRecords.h"
#include "reference/ExchangeManagerU.h"
#include "standin/StandInMarketData.h"
#include "support/IdleHost.h"
#include "support/Support.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using test::WaitFor;

const TAssetIdentifier kPetr{"PETR4", 'U', 0}, kPet{"PETR", 'U', 0};
const TDateTime kDay = MakeDateTime(2024, 3, 15);

struct THost final : test::TIdleHost {
  std::mutex mutex;
  std::vector<std::string> trades;  // "PETR4_U_0 38.5"

  void AddQuoteRTSafe(std::vector<TRealtimeTrade>&& batch) override {
    std::lock_guard lock(mutex);
    for (const TRealtimeTrade& trade : batch) {
      trades.push_back(trade.pAssetID->ToString() + " " + std::to_string(trade.Trade.nQtd));
    }
  }
};

// A replay connection to the stand-in server; "U" replays the stock exchange.
struct TScene {
  standin::MarketDataServer server;
  TExchangeManager exchanges;
  THost host;
  std::unique_ptr<TLumeranManager> manager;
  std::unique_ptr<TLumeranReplayClient> client;

  explicit TScene(uint32_t idleLimit = 60'000) {
    auto replay = std::make_unique<ExchangeInfoRec>();
    replay->nExchange = 'U';
    replay->bReplay = true;
    replay->nReplayOriginalExchange = 'B';
    exchanges.AddExchangeInfo(std::move(replay));
    g_ExchangeManager = &exchanges;
    manager = std::make_unique<TLumeranManager>(std::make_shared<TTickerInfoManager>(exchanges));
    g_LumeranManager = manager.get();
    g_ConnectorSender = &host;
    platform::SetHostArguments({{"-mr", "127.0.0.1", std::to_string(server.Port())}});
    client = std::make_unique<TLumeranReplayClient>(0, nullptr, TConnectionMode::cmDefault,
                                                    TServerExchangeRec{'U', 1, 0}, 0, idleLimit);
    client->Start();
    LoginRec login;
    login.bxtLoginType = TLoginType::UserEmail;
    login.strLogin = "a@b.c";
    login.strToken = "TESTTOKEN";
    client->Login(login);
  }
  ~TScene() {
    client.reset();
    g_ConnectorSender = nullptr;
    g_LumeranManager = nullptr;
    g_ExchangeManager = nullptr;
  }

  void Replay(const TAssetIdentifier& asset) {
    client->Request(WM_REPLAY_REQUEST, TReplayRequestParam{asset, kDay});
  }
  void Act(int32_t id, TReplayAction action) {
    client->Request(
        WM_REPLAY_ACTION,
        ReplayActionRequestRec{
            .nExchange = 'U', .nReplayID = id, .Action = action, .nSpeed = 1, .dtDate = 0, .nAgentID = -1});
  }
};

TEST(ReplayClient, TradesOfAReplayReachTheAssetThatWasAskedFor) {
  test::RunOnThread([] {
    TScene scene;
    scene.Replay(kPet);
    scene.Replay(kPetr);  // begins like the other
    ASSERT_TRUE(WaitFor([&] { return scene.manager->HasTranslation(2); }));
    EXPECT_EQ(scene.manager->DeTranslateAssetID(kPet).strTicker, "PETR+1");
    EXPECT_EQ(scene.manager->DeTranslateAssetID(kPetr).strTicker, "PETR4+2");

    scene.client->Request(WM_SUBSCRIBE_DATASERIE,
                          TDataSerieSubscribeRequest{TDataSerieIdentifier::CreateTrade(kPetr)});
    ASSERT_TRUE(WaitFor([&] { return scene.server.Subscribed("trades PETR4+2:U"); }));
    scene.server.Send("\x02\x04\x03\x02\x05\x03");  // the market opens and closes
    ASSERT_TRUE(scene.server.PushTrades("PETR4+2:U", {{.quantity = 100}, {.number = 2, .quantity = 300}}));
    ASSERT_TRUE(WaitFor([&] {
      std::lock_guard lock(scene.host.mutex);
      return scene.host.trades.size() == 2;
    }));
    EXPECT_EQ(scene.host.trades, (std::vector<std::string>{"PETR4_U_0 100", "PETR4_U_0 300"}));

    scene.Act(2, TReplayAction::repStop);
    scene.client->Request(WM_REPLAY_STATUS, TReplayStatusRequest{'U', 2});
    EXPECT_TRUE(WaitFor([&] { return scene.manager->DeTranslateAssetID(kPetr) == kPetr; }));
    EXPECT_EQ(scene.manager->DeTranslateAssetID(kPet).strTicker, "PETR+1");
    EXPECT_EQ(scene.server.LineCount(), 1u);
  });
}

TEST(ReplayClient, IsOnlyConnectedWhileAReplayIsWanted) {
  test::RunOnThread([] {
    TScene scene(50);
    scene.Replay(kPetr);
    ASSERT_TRUE(WaitFor([&] { return scene.manager->HasTranslation(1); }));
    scene.Act(1, TReplayAction::repStop);
    ASSERT_TRUE(WaitFor([&] { return !scene.client->GetLogged(); }));
    EXPECT_FALSE(scene.client->m_bActive);
  });
}

TEST(ReplayClient, SpeaksToTheServerByteByByte) {
  const std::string day = "\0\0\0\0\xC0\x26\xE6\x40"s;
  const struct {
    char id;
    std::string frame;
  } kFrames[] = {
      {'E', "\x02\x45\0\x15U\x05\0PETR4"s + day + "\x03"s},
      {'F', "\x02\x46\0\x1BU\x01\0\0\0\x02\x01\0\0\0\0\0\0\0\0\0\0\0\xFF\xFF\xFF\xFF\x03"s},
      {'G', "\x02\x47\0\x0AU\x07\0\0\0\x03"s},
      {'K', "\x02\x4B\0\x12U\x08\0\0\0\0\0\x04\0room\x03"s},
  };
  test::RunOnThread([&] {
    TScene scene;
    scene.Replay(kPetr);
    ASSERT_TRUE(WaitFor([&] { return scene.client->GetLogged(); }));
    scene.client->Request(WM_REPLAY_ROOM_REQUEST, TReplayRoomRequestParam{"room", 'U'});
    scene.client->Request(WM_REPLAY_STATUS, TReplayStatusRequest{'U', 7});
    scene.Act(1, TReplayAction::repStop);
    for (const auto& [id, frame] : kFrames) {
      ASSERT_TRUE(WaitFor([&] { return !scene.server.Received(id).empty(); })) << id;
      EXPECT_EQ(scene.server.Received(id).front(), frame) << id;
    }
    scene.client->Request(WM_REPLAY_ROOM_ACTION,
                          ReplayRoomActionRequestRec{"abc", 'U', TReplayRoomAction::EnterRoom, "guest", 3});
    ASSERT_TRUE(WaitFor([&] { return scene.server.Received('K').size() == 2; }));
    EXPECT_EQ(scene.server.Received('K').back(),
              "\x02\x4B\0\x1DU\x13\0\0\0\x01\0\x01\x03\0"s + "abc\x05\0guest\x03\0\0\0\x03"s);
  });
}

}  // namespace
}  // namespace kestro
