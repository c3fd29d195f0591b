/*
 * Tests how the client queues requests for order and trade histories, repeats those that stall and
 * hands on the answers. Each test builds a scene with a client, a test server and a manager that
 * collects reports, then asks and polls with WaitFor. Misbehave sets how the server acts from then
 * on, so its place among the requests decides which of them are answered.
 */
#include <gtest/gtest.h>

#include "core/WindowMessages.h"
#include "routing/client/KrellFrameU.h"
#include "routing/client/KrellScene.h"

namespace kestro {
namespace {

using standin::RoutingBroker;
using test::RunOnThread;
using test::TKrellScene;
using test::WaitFor;

KrellOrderHistoryRec HistoryOf(int32_t broker, int64_t account) {
  return {.nBrokerID = TBrokerID{broker},
          .strAccountID = "A" + std::to_string(account),
          .nMessageID = TMessageID{account},
          .bHistory = true};
}

// Counts what reached the server, so a request that is repeated counts again.
size_t Asked(const TKrellScene& scene) { return scene.server->ReceivedRequests(4).size(); }

TEST(KrellHistories, ComeForManyAccountsAFewAtATime) {
  RunOnThread([] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    for (int64_t account = 1; account <= 25; ++account)
      scene.Ask(WM_KRELL_ORDER_HISTORY, HistoryOf(1000, account));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Histories().size() == 25; }));
    EXPECT_TRUE(scene.manager.Histories()[0].bHistory);
    // Exactly 25: no account was asked for twice while the others had their turn.
    EXPECT_EQ(Asked(scene), 25u);
  });
}

// Ten are under way and never end.
struct TStalled {
  TKrellScene scene;
  // Broker 77 takes no part in the stall; it is there for requests that must wait behind the ten
  // at broker 1000.
  explicit TStalled(uint32_t limit)
      : scene({{.id = 1000}, {.id = 77}}, [limit](TKrellScene& its) {
          its.server->Misbehave({.silentHistories = true});
          its.client->Processor().m_OrderHistories.m_nStallLimit = limit;
        }) {
    EXPECT_TRUE(scene.IsReady());
    for (int64_t account = 1; account <= 10; ++account) {
      scene.Ask(WM_KRELL_ORDER_HISTORY, HistoryOf(1000, account));
    }
    EXPECT_TRUE(WaitFor([&] { return Asked(scene) >= 10; }));
  }
};

TEST(KrellHistories, AskAgainForWhatStalls) {
  RunOnThread([] {
    TStalled stalled(200);
    TKrellScene& scene = stalled.scene;
    // An answer to nothing must not stop the watch over the others.
    scene.server->Send(standin::BrokerMessage(1000, 10,
                                              std::string("\x02"
                                                          "A1"
                                                          "\0\0",
                                                          5) +
                                                  std::string(8, '\x7F')));
    // Ten first requests and at least two repeats. Only then may the server answer, or nothing
    // would have to be asked again.
    ASSERT_TRUE(WaitFor([&] { return Asked(scene) >= 12; }));
    scene.server->Misbehave({});
    // Ten accounts and the stray answer above make 11.
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Histories().size() >= 11; }));
  });
}

// It ends after those of its accounts.
TEST(KrellHistories, OfAWholeBrokerGoOnUntilTheirOwnEnd) {
  RunOnThread([] {
    TKrellScene scene({{}}, [](TKrellScene& its) { its.server->Misbehave({.silentHistories = true}); });
    ASSERT_TRUE(scene.IsReady());
    // Without an account the request is for the whole broker. Both ends below carry its message
    // number 7.
    scene.Ask(WM_KRELL_ORDER_HISTORY,
              KrellOrderHistoryRec{.nBrokerID = TBrokerID{1000}, .nMessageID = TMessageID{7}});
    ASSERT_TRUE(WaitFor([&] { return Asked(scene) == 1; }));
    const auto end = [&](const std::string& account, TReportEndType kind) {
      scene.server->Send(
          TKrellFrame(5, uint16_t{1000}, uint8_t{10}, account, kind, std::string(), int64_t{7}).Bytes());
    };
    end("A1", TReportEndType::Final);
    end("", TReportEndType::OrderHistoryEndAll);
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Histories().size() == 2; }));
    EXPECT_EQ(scene.manager.Histories()[1].ResultType, TReportEndType::OrderHistoryEndAll);
  });
}

TEST(KrellHistories, MakeRoomWhenABrokerIsGone) {
  RunOnThread([] {
    // The limit is far beyond the 200 of the other test, so that the loss of the broker frees the
    // places and not a repeat.
    TStalled stalled(90'000);
    TKrellScene& scene = stalled.scene;
    scene.server->Misbehave({});
    for (int64_t account = 21; account <= 25; ++account) {
      KrellOrderHistoryRec history = HistoryOf(77, account);
      // The last one asked for has priority, so its coming first can't be due to the order of
      // asking.
      history.bPriority = account == 25;
      scene.Ask(WM_KRELL_ORDER_HISTORY, history);
    }
    // If the broker went first, its places would be free before the five had queued, and priority
    // would have nothing to decide.
    platform::PostTask(scene.client->ThreadID(),  // behind the requests
                       [&] { scene.server->Send(standin::ServiceState(1000, 0, 3)); });
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Histories().size() == 5; }));
    EXPECT_EQ(scene.manager.Histories()[0].strAccountID, "A25")
        << "the one that the user looks at comes first";
  });
}

TEST(KrellHistories, OfTradesComeThreeAtATime) {
  RunOnThread([] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    scene.server->Add({.clOrdId = "C1", .trades = {{.price = 12.5, .quantity = 100}}});
    for (int64_t message = 1; message <= 7; ++message) {
      scene.Ask(WM_KRELL_TRADE_HISTORY,
                KrellTradeHistoryRec{
                    .nBrokerID = TBrokerID{1000}, .strAccountID = "ACC1", .nMessageID = TMessageID{message}});
    }
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_KRELL_TRADE_HISTORY_RETURN) == 7; }));
    const auto list = scene.manager.Reports<WM_KRELL_TRADE_HISTORY_RETURN>()[0];
    ASSERT_EQ(list.lstTrades.size(), 1u);
    EXPECT_EQ(list.lstTrades[0].dPrice, 12.5);
  });
}

// What a server sends arrives in pieces of any size.
TEST(KrellHistories, AndAllElseArriveInPieces) {
  // Single bytes cut each field that is longer than one; the other sizes share no factor, so their
  // cuts fall at different places in the frames.
  for (const size_t size : {1, 2, 3, 5, 7, 31}) {
    RunOnThread([size] {
      TKrellScene scene({{}}, [size](TKrellScene& its) { its.server->Misbehave({.pieceSize = size}); });
      ASSERT_TRUE(scene.IsReady());
      scene.server->Add({.clOrdId = "C1", .trades = {{.price = 12.5, .quantity = 100}}});
      scene.Ask(WM_KRELL_ORDER_HISTORY,
                KrellOrderHistoryRec{
                    .nBrokerID = TBrokerID{1000}, .strAccountID = "ACC1", .nMessageID = TMessageID{1}});
      ASSERT_TRUE(WaitFor([&] { return scene.manager.Histories().size() == 1; }));
      EXPECT_EQ(scene.manager.Histories()[0].lstOrderToday.at(0).lstTrade.size(), 1u);
      // Still the first line: the client did not take a cut frame for a broken one and connect
      // again.
      EXPECT_EQ(scene.server->LineCount(), 1u);
    });
  }
}

}  // namespace
}  // namespace kestro
