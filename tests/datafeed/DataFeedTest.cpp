#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <mutex>
#include <thread>

#include "net/ServerListManagerU.h"
#include "reference/ExchangeManagerU.h"
#include "startup/Scene.h"

namespace kestro {
namespace {

using test::RunOnThread;
using test::TClientDiary;
using test::TScene;
using test::WaitFor;

TEST(DataFeed, LogsInAtTheInfoServerFirstAndThenEverywhere) {
  RunOnThread([] {
    TScene scene;
    EXPECT_TRUE(TClientDiary::Read().empty());
    ASSERT_TRUE(scene.LogsInEverywhere());
    const std::vector<std::string> diary = TClientDiary::Read();
    ASSERT_EQ(diary.size(), 4u);
    EXPECT_EQ(diary[0], "Lumeran0");
    EXPECT_EQ(diary[1], "Krell");
    EXPECT_EQ(TClientDiary::Count("Lumeran0 Login"), 1u);
    EXPECT_EQ(TClientDiary::Count("Krell Login"), 1u);
    EXPECT_EQ(scene.Feed().GetInfoState(), TConnectionState::csConnectedLogged);
    EXPECT_TRUE(scene.Feed().IsLumeranConnected('B'));
    EXPECT_FALSE(scene.Feed().IsLumeranConnected('F'));
    EXPECT_EQ(GetKrellConnection().strServerAddress, "127.0.0.1");
  });
}

TEST(DataFeed, ASecondInfoLoginDisturbsNoLiveSession) {
  RunOnThread([] {
    TScene scene;
    ASSERT_TRUE(scene.LogsInEverywhere());
    scene.InfoServer().At(0).Close();
    ASSERT_TRUE(WaitFor([&] { return TClientDiary::Count("Lumeran0 NewToken") == 1; }));
    EXPECT_EQ(scene.Logins(), 2);
    EXPECT_EQ(TClientDiary::Read().size(), 5u) << "neither a new client nor another login";
    EXPECT_EQ(scene.OtherServer().LineCount(), 2u);
  });
}

TEST(DataFeed, MakesAndRemovesTheRoutingClientWhileRequestsArrive) {
  RunOnThread([] {
    TScene scene;
    ASSERT_TRUE(scene.LogsInEverywhere());
    std::atomic<bool> done{false};
    std::thread trader([&] {
      while (!done) scene.Feed().AddExchangeTimeZoneOffset('B', 60);
    });
    for (int round = 0; round < 20; ++round) scene.Feed().SetHasRoteamento(round % 2 != 0);
    done = true;
    trader.join();
    EXPECT_TRUE(scene.Feed().HasKrellClient());
    EXPECT_TRUE(WaitFor([&] { return scene.Feed().GetKrellState() == TConnectionState::csConnectedLogged; }));
  });
}

// A request for an exchange, as the market-data operations make them.
TServerRequest Request(uint8_t exchange, std::string parameters = {}) {
  return {.strName = "SubscribeBook", .nExchange = exchange, .strParameters = std::move(parameters)};
}

TEST(DataFeed, OneClientServesAnExchangeHoweverManyAskAtOnce) {
  RunOnThread([] {
    TScene scene;
    ASSERT_TRUE(scene.LogsInEverywhere());
    std::atomic<int> served{0};
    {
      std::vector<std::jthread> threads;
      for (int count = 0; count < 10; ++count) {
        threads.emplace_back([&] {
          scene.Feed().RequestFromLumeran(Request('F'), [&](TCustomLumeranClient& client) {
            served += client.GetClientIndex() == 1 && !client.m_bPrimary;
          });
        });
      }
    }
    EXPECT_TRUE(WaitFor([&] { return served == 10; }));
    EXPECT_EQ(TClientDiary::Count("Lumeran1"), 1u);
    EXPECT_TRUE(WaitFor([&] { return scene.Feed().IsExchangeConnected('F'); })) << "it logs in by itself";
    scene.Feed().RequestFromLumeran(Request('Z'), [](TCustomLumeranClient&) {
      ADD_FAILURE() << "the user has no right to this exchange";
    });
    EXPECT_EQ(scene.Feed().GetLumeranConnectionCount(), 2);
  });
}

TEST(DataFeed, RequestsWaitForTheServerListAndAreSentOnceInOrder) {
  for (const bool listIsConfirmed : {true, false}) {
    RunOnThread([&] {
      TScene scene(listIsConfirmed);
      std::vector<std::string> sent;
      for (const std::string name : {"a", "b", "c", "d"}) {
        scene.Feed().RequestFromLumeran(Request('B', name),
                                        [&sent, name](TCustomLumeranClient&) { sent.push_back(name); });
      }
      EXPECT_TRUE(scene.Feed().CancelPendingRequest(Request('B', "c")));
      EXPECT_TRUE(sent.empty());
      scene.Login();
      ASSERT_TRUE(WaitFor([&] { return sent.size() == 3; }));
      EXPECT_EQ(sent, (std::vector<std::string>{"a", "b", "d"}));
    });
  }
}

TEST(DataFeed, ATakenBackRequestNeverComesAfterItsEnd) {
  RunOnThread([] {
    TScene scene(true);
    std::mutex lock;
    std::vector<std::string> sent;
    const auto note = [&](std::string text) {
      std::lock_guard guard(lock);
      sent.push_back(std::move(text));
    };
    std::promise<void> ended;
    std::jthread other;
    scene.Feed().RequestFromLumeran(Request('B'), [&](TCustomLumeranClient&) {
      // Just now another thread takes it back.
      other = std::jthread([&] {
        scene.Feed().CancelPendingRequest(Request('B'));
        scene.Feed().TellLumeran(Request('B'), [&](TCustomLumeranClient&) { note("end"); });
        ended.set_value();
      });
      ended.get_future().wait_for(std::chrono::milliseconds(300));
      note("begin");
    });
    scene.Login();
    ASSERT_TRUE(WaitFor([&] {
      std::lock_guard guard(lock);
      return sent.size() == 2;
    }));
    EXPECT_EQ(sent, (std::vector<std::string>{"begin", "end"}));
  });
}

TEST(DataFeed, ARequestForNoExchangeInParticularGoesToTheDefaultOne) {
  const struct {
    TServerExchanges login;
    uint8_t used;
  } cases[] = {
      {{}, 'B'},
      {{{'X', 2, 0}, {'F', 1, 0}}, 'F'},
      {{{'X', 2, 0}, {'Y', 2, 0}}, 'X'},
      {{{'F', 1, 0}, {'X', 2, 0}}, 'X'},  // the one before, which the settings have kept
  };
  for (const auto& [login, used] : cases) {
    RunOnThread([&] {
      TScene scene;
      scene.Feed().SetExchanges(login);
      TServerExchanges served;
      scene.Feed().RequestFromLumeran(Request(' '),
                                      [&](TCustomLumeranClient& client) { served = client.GetExchanges(); });
      SafePostMessage(scene.Feed().GetWndHandle(), WM_SERVER_FILE_OK,
                      static_cast<int64_t>(BrevantiServiceType::Lumeran));
      ASSERT_TRUE(WaitFor([&] { return !served.empty(); }));
      EXPECT_EQ(served.front().nExchange, used);
    });
  }
}

TEST(DataFeed, TellsWhereItIsConnected) {
  RunOnThread([] {
    TScene scene;
    const IDataFeedManager& feed = scene.Feed();
    EXPECT_EQ(feed.GetLumeranConnectionHint("Lumeran"), "Nenhuma conexão");
    EXPECT_EQ(feed.GetKrellAddress(), "Not connected");
    ASSERT_TRUE(scene.LogsInEverywhere());
    const std::string port = std::to_string(scene.OtherServer().Port());
    EXPECT_EQ(feed.GetLumeranAddress(), "127.0.0.1 " + port);
    EXPECT_EQ(feed.GetLumeranReplayAddress(), "Not connected");
    EXPECT_EQ(feed.GetLumeranConnectionHint("Lumeran"), "Lumeran 1: csConnectedLogged");
    EXPECT_EQ(feed.GetLumeranConnectionState(), 4);
    const std::string cell = std::string(22, ' ') + "127.0.0.1 " + port + " | SSL: False Version: ";
    EXPECT_EQ(feed.GetServerAddressInfo(), "(DEV) Server Info<br>       Info : " + std::string(22, ' ') +
                                               "127.0.0.1 " + std::to_string(scene.InfoServer().Port()) +
                                               " | SSL: False Version: 18<br>      Krell : " + cell +
                                               "34<br>   Lumeran0 : " + cell + "18<br>");
  });
}

TEST(DataFeed, AServerThatTheHostNamesIsUsedByClientsMadeLaterToo) {
  RunOnThread([] {
    standin::Server routing({}), marketData({});
    TScene scene;
    scene.Feed().SetServerAddress("-h 127.0.0.1 1 -h-nossl");
    scene.Feed().SetServerAddress("-h 127.0.0.1 " + std::to_string(routing.Port()) + " -h-nossl");
    scene.Feed().SetServerAddress("-m 127.0.0.1 " + std::to_string(marketData.Port()));
    scene.Login();
    EXPECT_TRUE(WaitFor([&] { return routing.LineCount() == 1 && marketData.LineCount() == 1; }));
  });
}

TEST(DataFeed, KnowsTheSwitchesThatAskForAConnection) {
  using enum BrevantiServiceType;
  const struct {
    std::string_view parameter;
    std::optional<TDataFeedManager::TServiceExchange> expected;
  } cases[] = {{"-m-e66", {{Lumeran, 66}}},
               {"-mr-e5", {{Replay, 5}}},
               {"x-h-e7", {{Krell, 7}}},
               {"-i-e123", {{Info, 12}}},
               {"-x-e5", {}},
               {"-m-e", {}}};
  for (const auto& [parameter, expected] : cases) {
    EXPECT_EQ(TDataFeedManager::ParseServiceExchangeParam(parameter), expected) << parameter;
  }
}

TEST(DataFeed, AReplayWaitsNoLongerThanOthersAndIsNeverThePrimary) {
  RunOnThread([] {
    TExchangeManager exchanges;
    exchanges.AddExchangeInfo(
        std::make_unique<ExchangeInfoRec>(ExchangeInfoRec{.nExchange = 'F', .bReplay = true}));
    g_ExchangeManager = &exchanges;
    TScene scene(false);  // neither list is ever confirmed
    std::vector<bool> primary;
    const auto note = [&](TCustomLumeranClient& client) { primary.push_back(client.m_bPrimary); };
    scene.Feed().RequestFromLumeran(Request('F'), note);
    scene.Feed().RequestFromLumeran(Request('B'), note);
    ASSERT_TRUE(WaitFor([&] { return primary.size() == 2; }));
    EXPECT_EQ(primary, (std::vector<bool>{false, true}));
    EXPECT_EQ(TClientDiary::Read(), (std::vector<std::string>{"LumeranReplay0", "Lumeran1"}));
    g_ExchangeManager = nullptr;
  });
}

// The list of the last run has no server for B, and the new one comes late.
TEST(DataFeed, AnExchangeWithNewServersIsNotRefusedBeforeTheyAreKnown) {
  const auto servers = [](const std::string& exchange) {
    return std::vector<std::string>{"//05/03/2024 14:07:09.250",
                                    "127.0.0.1:127.0.0.1:1:0:0:0:23:59:59:0:0:1:1:" + exchange};
  };
  TServerListManager::SetServerList(BrevantiServiceType::Lumeran, servers("70,1,0"));
  RunOnThread([&] {
    TScene scene(false);
    std::string heard;
    TServerRequest request = Request('B');
    request.evRefused = [&] { heard += "refused "; };
    scene.Feed().RequestFromLumeran(request, [&](TCustomLumeranClient&) { heard += "B "; });
    scene.Feed().RequestFromLumeran(Request('F'), [&](TCustomLumeranClient&) { heard += "F "; });
    ASSERT_TRUE(WaitFor([&] { return !heard.empty(); }));  // when the old list has to do
    scene.Feed().ServerFileUpdate(BrevantiServiceType::Lumeran, servers("66,1,0"));
    ASSERT_TRUE(WaitFor([&] { return heard.size() > 2; }));
    EXPECT_EQ(heard, "F B ");
  });
}

}  // namespace
}  // namespace kestro
