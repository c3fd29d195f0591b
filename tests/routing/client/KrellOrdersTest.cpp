/*
 * Tests the path of orders, changes and cancels from a request to the bytes the server reads and
 * back to the reports the manager collects, and the watch over requests that stay unanswered.
 * Results tell how far a request got, while Orders holds the reports on the order itself; both
 * grow in order of arrival, so tests wait for a count and then index. A request that can't go out
 * is answered with NotConnectedServer, but one that has left is not called refused for want of an
 * answer. The last two tests drive TKrellPendingMessages directly, with real sleeps and no server.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <limits>
#include <thread>

#include "core/WindowMessages.h"
#include "records/RoutingRequestRecords.h"
#include "routing/client/KrellScene.h"
#include "routing/client/RoutingRequests.h"
#include "support/IdleDataFeed.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using standin::OrderPlan;
using standin::RoutingServer;
using test::RunOnThread;
using test::TKrellScene;
using test::WaitFor;
using enum TOrderEventStatus;

// 100 ABCD3 at 12.50, a limit order to buy.
KrellNewOrderRec SomeOrder(int64_t message = 90, int64_t local = 5'000'000'001) {
  // The local ID needs more than 32 bits, so cutting it short on the way would show. A price of -1
  // is one that is not set, and it is sent as -1 too.
  return {.nMessageID = TMessageID{message},
          .nKestroID = TLocalOrderID{local},
          .nBrokerID = TBrokerID{1000},
          .strAccountID = "ACC1",
          .AssetID = {"ABCD3", 'B', 0},
          .dPrice = 12.5,
          .nQtd = 100,
          .TipoOrdem = TKrellOrderType::Limit,
          .Side = TKrellOrderSide::Buy,
          .strSenha = std::string(32, 'p'),
          .TipoStop = TKrellStopType::Unknown,
          .dStopPrice = -1,
          .dStopLossPrice = -1,
          .dLossPrice = -1,
          .dStopGainPrice = -1,
          .dGainPrice = -1,
          .ostOrigin = TOrderSourceType{99},
          .nCallID = -1};
}

KrellOrderCancelRec SomeCancel(const std::string& clOrdID) {
  return {.nMessageID = TMessageID{92},
          .nBrokerID = TBrokerID{1000},
          .strAccountID = "ACC1",
          .strClOrdID = clOrdID};
}

std::vector<TOrderEventStatus> Codes(const TKrellScene& scene) {
  std::vector<TOrderEventStatus> codes;
  for (const KrellMessageResultRec& result : scene.manager.Results()) codes.push_back(result.ResultCode);
  return codes;
}

TEST(KrellOrders, AreAcceptedFilledChangedAndCancelled) {
  RunOnThread([] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    // Waits for at least count reports and returns a copy of the list. It uses EXPECT because
    // ASSERT can't leave a lambda that returns a value; if the wait fails, at() throws instead of
    // reading past the end.
    const auto reports = [&](size_t count) {
      EXPECT_TRUE(WaitFor([&] { return scene.manager.Orders().size() >= count; }));
      return scene.manager.Orders();
    };
    scene.server->PlanNext({.answer = OrderPlan::Accept});
    scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder());
    const KrellOrderRec accepted = reports(1).at(0);
    EXPECT_EQ(accepted.Status, TKrellOrderStatus::New);
    EXPECT_EQ(accepted.nKestroID, TLocalOrderID{5'000'000'001});
    EXPECT_EQ(accepted.nMessageID, TMessageID{90});
    EXPECT_EQ(accepted.dPrice, 12.5);
    EXPECT_EQ(accepted.nLeavesQtd, 100);
    EXPECT_EQ(accepted.curBrokerage.raw, -10'000);
    EXPECT_EQ(accepted.nStrategyID, -2);
    // The first code is given when the order leaves the client, the second comes with the server's
    // answer. An order whose line is lost in between stays at the first.
    EXPECT_EQ(Codes(scene), (std::vector{SentToKrellProxy, SentToKrell}));

    // A change is a whole order under a new message number, and strClOrdID tells which order it
    // replaces. The quantity of 300 makes the fill of 100 below a partial one.
    KrellNewOrderRec change = SomeOrder(91);
    change.strClOrdID = accepted.strClOrdID;
    change.dPrice = 12.75;
    change.nQtd = 300;
    scene.Ask(WM_KRELL_ORDER_CHANGE, change);
    const KrellOrderRec changed = reports(2).at(1);
    EXPECT_EQ(changed.ExecType, TKrellExecType::Replace);
    EXPECT_EQ(changed.dPrice, 12.75);
    EXPECT_EQ(changed.nQtd, 300);

    ASSERT_TRUE(scene.server->FillOrder(accepted.strClOrdID, 100, 12.7));
    const KrellOrderRec partly = reports(3).at(2);
    EXPECT_EQ(partly.Status, TKrellOrderStatus::PartiallyFilled);
    ASSERT_EQ(partly.lstTrade.size(), 1u) << "an order waits for its trades";
    EXPECT_EQ(partly.lstTrade[0].nQtd, 100);
    EXPECT_EQ(partly.lstTrade[0].dPrice, 12.7);

    scene.Ask(WM_KRELL_ORDER_CANCEL, SomeCancel(accepted.strClOrdID));
    const KrellOrderRec cancelled = reports(4).at(3);
    EXPECT_EQ(cancelled.Status, TKrellOrderStatus::Canceled);
    EXPECT_EQ(cancelled.nLeavesQtd, 0);
    EXPECT_EQ(cancelled.nMessageID, TMessageID{92});

    // 40 and 60 make up the 100, so three reports follow the first four: accepted, partly filled,
    // filled. The seventh holds both trades.
    scene.server->Plan({.answer = OrderPlan::Fill, .fills = {40, 60}});
    scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder(93));
    EXPECT_EQ(reports(7).at(6).Status, TKrellOrderStatus::Filled);
    EXPECT_EQ(reports(7).at(6).lstTrade.size(), 2u);
  });
}

TEST(KrellOrders, AreRefusedWithTheReason) {
  RunOnThread([] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    scene.server->Plan({.answer = OrderPlan::Refuse, .text = "no money"});
    scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder());
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Results().size() == 2; }));
    // Result 0 only says that the order was sent.
    EXPECT_EQ(scene.manager.Results()[1].ResultCode, RejectedKrell);
    EXPECT_EQ(scene.manager.Results()[1].strMessage, "no money");
  });
}

TEST(KrellOrders, TravelByteForByte) {
  RunOnThread([] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    scene.server->Plan({.answer = OrderPlan::Accept});
    scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder());
    scene.Ask(WM_KRELL_ORDER_CANCEL, KrellOrderCancelRec{.nMessageID = TMessageID{77},
                                                         .nBrokerID = TBrokerID{1000},
                                                         .ostOrigin = TOrderSourceType{99}});
    ASSERT_TRUE(WaitFor([&] { return scene.server->Requests().size() == 2; }));
    // Numbers go low byte first and doubles as their eight bytes, so none is -1.0 and message is
    // 90 (0x5A). Without the s suffix a string would end at the first zero of its literal.
    const std::string none = "\0\0\0\0\0\0\xF0\xBF"s, message = "\x5A\0\0\0\0\0\0\0"s;
    // Broker 1000 is 0x03E8 in two bytes. The message number stands twice with the request kind 1
    // between, and strings follow a byte with their length, as 0x20 for the 32 characters of
    // strSenha. 12.5 ends in 0x29 0x40, and the quantity is 0x64.
    std::string order = "\xE8\x03"s + message + "\x01" + message + "\x04" + "ACC1" + "\x20" +
                        std::string(32, 'p') + "\x05" + "ABCD3" + "B" + "\0\0\0\0\0\0\x29\x40"s +
                        "\x64\0\0\0\0\0\0\0"s + std::string(9, '\0') + "\x02\x01\xC8";
    for (int price = 0; price < 5; ++price) order += none;
    // The local ID 5'000'000'001 is 0x12A05F201, and the origin 99 is 0x63.
    order += std::string(6, '\0') + "\x01\xF2\x05\x2A\x01\0\0\0"s + std::string(8, '\0') + "\x63\0"s + none +
             std::string(20, '\0') + std::string(8, '\xFF');
    EXPECT_EQ(scene.server->ReceivedRequests(1).at(0), standin::RoutingFrame(4, order));
    // The body has 192 bytes and the frame adds 5.
    EXPECT_EQ(scene.server->ReceivedRequests(1).at(0).size(), 197u);

    // 77 is 0x4D. Fields that the cancel leaves empty still take their place as zero bytes.
    const std::string id = "\x4D\0\0\0\0\0\0\0"s;
    EXPECT_EQ(scene.server->ReceivedRequests(2).at(0),
              standin::RoutingFrame(4, "\xE8\x03"s + id + "\x02" + id + "\0\0\0\x63\0"s));
  });
}

// An order never leaves in another price form than the server reads, and never at another limit.
TEST(KrellOrders, CarryPricesAsTheServerReadsThem) {
  RunOnThread([] {
    TKrellScene scene(std::vector<standin::RoutingBroker>{{.version = 2}});
    ASSERT_TRUE(scene.IsReady());
    scene.server->Plan({.answer = OrderPlan::Accept});
    const auto limit = TKrellOrderType::Limit, market = TKrellOrderType::Market;
    // At this version prices go in units of 0.0001. The limit of 0.00035 is 3.5 units and is held
    // back, since rounding would change it; on a market order the same price is rounded to 4, and
    // 0.00025 goes from 2.5 to 2. 0.57 is taken as 5700 although the product falls just short of
    // it, so the check allows for the error of doubles. Hence five orders and four requests.
    for (const auto& [price, type] :
         {std::pair(12.5, limit), {0.00035, limit}, {0.00035, market}, {0.00025, market}, {0.57, limit}}) {
      KrellNewOrderRec order = SomeOrder();
      order.dPrice = price;
      order.TipoOrdem = type;
      scene.Ask(WM_KRELL_NEW_ORDER, order);
    }
    ASSERT_TRUE(WaitFor([&] { return scene.server->Requests().size() == 4; }));
    const auto requests = scene.server->Requests();
    EXPECT_EQ(requests[0].price, 12.5);
    EXPECT_EQ(requests[1].price, 0.0004);
    EXPECT_EQ(requests[2].price, 0.0002) << "halves to even";
    EXPECT_EQ(requests[3].price, 0.57) << "5699.999... units";
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Orders().size() == 4; }));
    EXPECT_EQ(scene.manager.Orders()[0].dPrice, 12.5);
  });
}

TEST(KrellOrders, StayHereWhileTheBrokerHasNotSaidHowItReadsPrices) {
  RunOnThread([] {
    TKrellScene scene(std::vector<standin::RoutingBroker>{{.tellsState = false}});
    ASSERT_TRUE(scene.IsReady());
    scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder());
    scene.Ask(WM_KRELL_ORDER_CHANGE, SomeOrder(91));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Results().size() == 2; }));
    EXPECT_EQ(Codes(scene), (std::vector{NotConnectedServer, NotConnectedServer}));
    EXPECT_EQ(scene.manager.Results()[0].nKestroID, TLocalOrderID{5'000'000'001});
    // What it said on another line does not count.
    scene.server->Send(standin::ServiceState(1000, 5, 3));
    // The client must have read the state before the line drops; otherwise the refusal below would
    // not show that it forgets the state with the line.
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_KRELL_CONNECTION_STATE) == 1; }));
    scene.server->DropLine();
    // Logins counts at the server, so the client itself may not be logged in yet when it reaches
    // 2.
    ASSERT_TRUE(WaitFor([&] { return scene.server->Logins() == 2 && scene.client->GetLogged(); }));
    scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder());
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Results().size() == 3; }));
    EXPECT_EQ(Codes(scene).back(), NotConnectedServer);
    // A service that says it has version 0 is no better: the client tries another connection.
    scene.server->Send(standin::ServiceState(1000, 5, 0));
    scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder());
    // The first line, the one after the drop, and the one that the client opened because of
    // version 0.
    ASSERT_TRUE(WaitFor([&] { return scene.server->LineCount() == 3; }));
    EXPECT_EQ(Codes(scene).back(), NotConnectedServer);
    EXPECT_TRUE(scene.server->Requests().empty());
  });
}

TEST(KrellOrders, ThatCannotBeWrittenAreAnswered) {
  const auto with = [](auto change) {
    KrellNewOrderRec order = SomeOrder();
    change(order);
    return order;
  };
  // Each breaks one thing: prices that are no finite number, texts that are too long (256 is one
  // more than a length byte can count), and broker 66'536, which cut to two bytes would be 1000
  // and take the order to another broker.
  const KrellNewOrderRec impossible[] = {
      with([](auto& order) { order.dPrice = std::nan(""); }),
      with([](auto& order) { order.dStopPrice = std::numeric_limits<double>::infinity(); }),
      with([](auto& order) { order.strMEMO = std::string(256, 'x'); }),
      with([](auto& order) { order.strSubAccountID = std::string(4000, 'x'); }),
      with([](auto& order) { order.nBrokerID = TBrokerID{1000 + 65'536}; }),  // has the same low bits
  };
  RunOnThread([&] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    for (const KrellNewOrderRec& order : impossible) scene.Ask(WM_KRELL_NEW_ORDER, order);
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Results().size() == std::size(impossible); }));
    for (const KrellMessageResultRec& result : scene.manager.Results()) {
      EXPECT_EQ(result.ResultCode, NotConnectedServer);
      EXPECT_FALSE(result.strMessage.empty());
    }
    EXPECT_TRUE(scene.server->Requests().empty());
  });
}

// The line is lost between an order and its answer: it was sent once, and never again.
TEST(KrellOrders, AreSentOnceWhateverTheLineDoes) {
  RunOnThread([] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    scene.server->PlanNext({.answer = OrderPlan::DropLine});
    scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder());
    ASSERT_TRUE(WaitFor([&] { return scene.server->Logins() == 2 && scene.client->GetLogged(); }));
    // There is no refusal either: the order may have reached the server, and a refusal would
    // invite a second one.
    EXPECT_EQ(Codes(scene), std::vector{SentToKrellProxy});
    // Left in, it would grow too old and trip the watch on the new line.
    EXPECT_EQ(scene.client->Processor().m_Pending.Count(), 0u) << "no answer will come to it";

    // What became of it is known afterwards.
    scene.Ask(WM_KRELL_ORDER_HISTORY,
              KrellOrderHistoryRec{
                  .nBrokerID = TBrokerID{1000}, .strAccountID = "ACC1", .nMessageID = TMessageID{95}});
    ASSERT_TRUE(WaitFor([&] { return !scene.manager.Histories().empty(); }));
    const KrellOrderHistoryListRec history = scene.manager.Histories()[0];
    ASSERT_EQ(history.lstOrderToday.size(), 1u);
    EXPECT_EQ(history.lstOrderToday[0].nKestroID, TLocalOrderID{5'000'000'001});
    // Requests does not count the history request, so this one is the order itself.
    EXPECT_EQ(scene.server->Requests().size(), 1u);
  });
}

TEST(KrellOrders, AreAnsweredWhenNobodyIsThere) {
  RunOnThread([] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    scene.client->Disconnect();
    ASSERT_TRUE(WaitFor([&] { return scene.states.back() == TConnectionState::csDisconnected; }));
    scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder());
    scene.Ask(WM_KRELL_ORDER_CANCEL, SomeCancel("C1"));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Results().size() == 2; }));
    EXPECT_EQ(Codes(scene), (std::vector{NotConnectedServer, NotConnectedServer}));

    struct TWithoutClient final : test::TIdleDataFeed {
    } withoutClient;
    // These answer before they return, so no wait is needed: two results from above and three from
    // here.
    RoteamentoSendOrder(withoutClient, SomeOrder());
    RoteamentoSendOrderChange(withoutClient, SomeOrder());
    RoteamentoSendOrderCancel(withoutClient, SomeCancel("C1"));
    EXPECT_EQ(scene.manager.Results().size(), 5u);
  });
}

// A server can keep the line alive and yet answer no order any more.
TEST(KrellOrders, TripTheWatchWhenTheServerIsStuck) {
  for (const bool othersAreAnswered : {true, false}) {
    RunOnThread([othersAreAnswered] {
      TKrellScene scene({{}}, [&](TKrellScene& its) {
        // One limit is low and the other out of reach, so each round tests one of them: age while
        // other orders are answered, silence when nothing is.
        TKrellPendingMessages& pending = its.client->Processor().m_Pending;
        pending.m_arAgeLimits[0] = othersAreAnswered ? 100 : 60'000;
        pending.m_nSilenceLimit = othersAreAnswered ? 60'000 : 300;
      });
      ASSERT_TRUE(scene.IsReady());
      scene.server->PlanNext({.answer = OrderPlan::Ignore});
      scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder());
      // In the first round the condition sends an order at each poll. The answers to those keep
      // the silence short and show that order 90 was passed over.
      ASSERT_TRUE(WaitFor([&] {
        // Requests go out all the while.
        if (othersAreAnswered) scene.Ask(WM_KRELL_NEW_ORDER, SomeOrder(91));
        return !scene.server->Received(2).empty();
      }));
      EXPECT_EQ(scene.server->Received(2)[0][4], 11) << "it says why it leaves";
      ASSERT_TRUE(WaitFor([&] { return scene.server->Logins() == 2; }));
      // Order 90 is reported as sent once when it left and again when the watch gave it up, rather
      // than as refused.
      const auto results = scene.manager.Results();
      EXPECT_EQ(std::ranges::count_if(results,
                                      [](const KrellMessageResultRec& result) {
                                        return result.nMessageID == TMessageID{90} &&
                                               result.ResultCode == SentToKrellProxy;
                                      }),
                2)
          << "it may have reached the market";
    });
  }
}

// However many wait: a slow server comes to each only when those before it are answered.
TEST(KrellOrders, AreNotOverdueBeforeTheirTurn) {
  RunOnThread([] {
    constexpr std::chrono::milliseconds kLimit{300};
    constexpr auto kOrder = TMessageType::mtOrder, kTask = TMessageType::mtVellundTask;
    std::vector<TPendingMessage> overdue;
    TKrellPendingMessages pending([&](auto messages, bool) { overdue = std::move(messages); });
    pending.m_arAgeLimits.fill(kLimit.count());
    const auto ask = [&](int64_t id, TMessageType type) { pending.Register(TMessageID{id}, {}, {}, type); };
    // Answered must come before CheckAges: the message is by then as old as the limit and would be
    // reported itself.
    const auto answer = [&](int64_t id, TAnswerKind kind) {
      pending.Answered(TMessageID{id}, {}, {}, kind);
      pending.CheckAges();
    };
    ask(1, kOrder);
    ask(2, kOrder);
    ask(3, kTask);
    ask(4, kOrder);
    // One answer comes at about 300, 600 and 900 ms. Message 4 is 900 ms old in the end, yet not
    // overdue, because its time counts anew from the answer to each one before it.
    for (const int64_t id : {1, 2, 3}) {
      std::this_thread::sleep_for(kLimit);
      answer(id, id == 3 ? TAnswerKind::Algorithms : TAnswerKind::Routing);
      EXPECT_TRUE(overdue.empty()) << id;
    }
    // Message 5 was registered after 4, so its answer gives 4 no more time: 4 has waited 300 ms
    // since the answer to 3 and is overdue.
    ask(5, kTask);
    std::this_thread::sleep_for(kLimit);
    answer(5, TAnswerKind::Algorithms);
    ASSERT_EQ(overdue.size(), 1U) << "others are answered, and this one is not";
    EXPECT_EQ(overdue[0].nMsgID, TMessageID{4});
  });
}

// A long history comes for minutes. Others may wait for it, while orders are answered at any time.
TEST(KrellOrders, DontWaitBehindAHistoryThatComesInParts) {
  RunOnThread([] {
    using enum TMessageType;
    for (const auto& [type, mayWait] : {std::pair{mtOrder, false}, std::pair{mtVellundTask, false},
                                        std::pair{mtTaskHistory, true}, std::pair{mtCareHistory, true}}) {
      constexpr std::chrono::milliseconds kLimit{100};
      bool isOverdue = false;
      TKrellPendingMessages pending([&](auto, bool) { isOverdue = true; });
      pending.m_arAgeLimits.fill(kLimit.count());
      pending.Register(TMessageID{1}, {}, {}, mtTaskHistory);
      pending.Register(TMessageID{2}, {}, {}, type);
      std::this_thread::sleep_for(kLimit);
      // Both messages are as old as the limit now. The part renews message 1, which stays
      // registered, and a history behind it, while an order or a task behind it gets no more time.
      pending.PartlyAnswered(TMessageID{1}, {}, {}, TAnswerKind::Algorithms);
      pending.CheckAges();
      EXPECT_EQ(isOverdue, !mayWait) << static_cast<int>(type);
    }
  });
}

}  // namespace
}  // namespace kestro
