// What is sold when a host closes a position whose news are on their way.
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "api/TradingScene.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using standin::PositionsTold;
using test::TradingHost;
using test::WaitFor;

constexpr char16_t kPassword[] = u"order password";

// What a host holds of a ticker at a broker.
class TPosition final {
 public:
  TPosition(standin::RoutingServer& routing, int32_t broker, std::string_view ticker,
            const char16_t* subAccount = nullptr)
      : m_Routing(routing), m_Ticker(Utf16FromText(ticker)), m_nBroker(broker), m_SubAccount(subAccount) {}

  TConnectorAccountIdentifier Account() const { return {0, m_nBroker, u"ACC1", m_SubAccount, 0}; }
  TConnectorAssetIdentifier Asset() const { return {0, m_Ticker.c_str(), u"B", 0}; }

  // Sends an order that the server fills bit by bit; it stays open when something is left. Negative: sells.
  void Trade(int64_t quantity, const std::vector<int64_t>& fills) const {
    const TConnectorSendOrder order{1,         Account(), Asset(),
                                    kPassword, 2,         static_cast<uint8_t>(quantity > 0 ? 1 : 2),
                                    20,        0,         std::abs(quantity)};
    Fill(SendOrder(&order), fills);
  }
  int64_t Close() const {
    const TConnectorZeroPosition zero{0, Account(), Asset(), kPassword, 20, 0};
    return SendZeroPositionV2(&zero);
  }
  // What the order has left that was sent last: negative when it sells. The host has heard of the fills.
  std::string Fill(int64_t id, const std::vector<int64_t>& fills) const {
    EXPECT_TRUE(TradingHost::Heard(id, 0));
    const std::string clOrdId = m_Routing.Orders().back().clOrdId;
    int64_t filled = 0;
    for (const int64_t quantity : fills) {
      m_Routing.FillOrder(clOrdId, quantity, 20);
      filled += quantity;
    }
    EXPECT_TRUE(WaitFor([&] { return test::ReadOrder(id).traded == filled; }));
    return clOrdId;
  }

  // As the server has told it; nothing while it has not.
  std::optional<int64_t> Told() const {
    TConnectorTradingAccountPosition position{};
    position.AccountID = Account();
    position.AssetID = Asset();
    if (GetPositionV2(&position) != BX_OK) return std::nullopt;
    return position.OpenSide == 2 ? -std::abs(position.OpenQuantity) : position.OpenQuantity;
  }
  testing::AssertionResult IsTold(std::optional<int64_t> quantity) const {
    if (WaitFor([&] { return Told() == quantity; })) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "told are " << Told().value_or(-1);
  }

 private:
  standin::RoutingServer& m_Routing;
  const std::u16string m_Ticker;
  const int32_t m_nBroker;
  const char16_t* const m_SubAccount;
};

// Orders are accepted and filled by the test alone. The second broker's server numbers its events.
class Closing : public test::TradingSession {
 protected:
  enum : int32_t { kPlain = 1000, kNumbered };

  Closing() : TradingSession({{.id = kPlain}, {.id = kNumbered, .numbersEvents = true}}) {
    Routing.Plan({.answer = OrderPlan::Accept});
    KnowPositions(kPlain);
    KnowPositions(kNumbered);
  }
  TPosition Position(int32_t broker, std::string_view ticker = "PETR4") { return {Routing, broker, ticker}; }
  // Quantity of the last order; negative: it sells.
  int64_t Sent() const {
    const standin::OrderRequest request = Routing.Requests().back();
    return request.side == 2 ? -request.quantity : request.quantity;
  }
  // Closes it as soon as that is allowed, however often it is refused. Answers what has left.
  int64_t CloseAtLast(const TPosition& position) {
    const size_t sent = Routing.Requests().size();
    EXPECT_TRUE(WaitFor([&] { return position.Close() > 0; }));
    EXPECT_TRUE(WaitFor([&] { return Routing.Requests().size() > sent; }));
    return Sent();
  }
};

// The fill is told, the position that contains it is not.
TEST_F(Closing, CountsTheFillsThatAPositionDoesNotContain) {
  struct TOrder {
    int64_t nQtd;  // sells when negative; 0: closes the position, and is cancelled at last
    std::vector<int64_t> lstFills;
  };
  struct TCase {
    std::string strName;
    int64_t nHeld;
    std::vector<TOrder> lstOrders;
    size_t nTold;                      // positions that have come of these fills
    std::optional<int64_t> nPosition;  // as the last one says; nothing was told of it yet
    int64_t nClosed;                   // what has to leave; 0: nothing
  };
  const TCase cases[] = {
      {"taking profit", 300, {{-300, {100}}}, 0, 300, -200},
      {"turned round", 300, {{-500, {500}}}, 0, 300, 200},
      {"the first fill of an entry", 0, {{500, {100}}}, 0, {}, -100},
      {"two fills and the position of the first", 500, {{-300, {100, 100}}}, 1, 400, -300},
      {"sold out", 300, {{-300, {200, 100}}}, 1, 100, 0},
      {"closed in part while it grew", 300, {{0, {100}}, {200, {200}}}, 0, 300, -400},
  };
  int number = 0;
  for (const int32_t broker : {kPlain, kNumbered}) {
    for (const TCase& each : cases) {
      SCOPED_TRACE(each.strName + " at " + std::to_string(broker));
      const TPosition position = Position(broker, "TICK" + std::to_string(++number));
      Routing.Tell(PositionsTold::BehindFills);
      if (each.nHeld > 0) {
        position.Trade(each.nHeld, {each.nHeld});
        ASSERT_TRUE(position.IsTold(each.nHeld));
      }
      Routing.Tell(PositionsTold::WhenAsked);
      std::string closing;
      for (const TOrder& order : each.lstOrders) {
        if (order.nQtd != 0) {
          position.Trade(order.nQtd, order.lstFills);
        } else {
          closing = position.Fill(position.Close(), order.lstFills);
        }
      }
      const size_t sent = Routing.Requests().size();
      if (!closing.empty()) {
        EXPECT_LT(position.Close(), 0) << "one works";
        Routing.CancelOrder(closing);
        EXPECT_TRUE(WaitFor([&] { return position.Close() > 0; }));
      } else {
        EXPECT_EQ(Routing.TellPositions(each.nTold), each.nTold);
        ASSERT_TRUE(position.IsTold(each.nPosition));
        EXPECT_EQ(position.Close() > 0, each.nClosed != 0);
      }
      if (each.nClosed == 0) continue;
      ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() > sent; }));
      EXPECT_EQ(Sent(), each.nClosed);
    }
  }
}

// What was sold while nobody listened comes with the list of positions, and later than state (1, 5).
TEST_F(Closing, WaitsForThePositionsOfALogin) {
  for (const int32_t broker : {kPlain, kNumbered}) {
    const TPosition position = Position(broker);
    position.Trade(300, {300});
    ASSERT_TRUE(position.IsTold(300));
    position.Trade(-100, {});
    const std::string profit = Routing.Orders().back().clOrdId;
    Routing.Misbehave({.listPause = std::chrono::milliseconds(20)});
    const size_t ready = TradingHost::CountStates(1, 5);
    Routing.DropLine();
    Routing.FillOrder(profit, 100, 20);
    ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > ready; }));
    EXPECT_EQ(CloseAtLast(position), -200);
  }
}

// The login's list of positions is older than the last sale, of which the host has heard.
TEST_F(Closing, SellsNothingAgainAfterAReconnection) {
  for (const int32_t broker : {kPlain, kNumbered}) {
    SCOPED_TRACE(broker);
    const TPosition position = Position(broker);
    Routing.Misbehave({});
    Routing.Tell(PositionsTold::BehindFills);
    position.Trade(300, {300});
    ASSERT_TRUE(position.IsTold(300));
    Routing.Tell(PositionsTold::WhenAsked);
    position.Trade(-300, {300});
    const size_t sent = Routing.Requests().size(), ready = TradingHost::CountStates(1, 5);
    Routing.Misbehave({.oldPositions = true});
    Routing.DropLine();
    ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > ready; }));
    // Until its lists have come the answer is another one.
    ASSERT_TRUE(WaitFor([&] {
      EXPECT_LT(position.Close(), 0);
      const std::vector<std::string> answers = TradingHost::Results();
      return !answers.empty() && answers.back().find("Não há posição") != std::string::npos;
    }));
    EXPECT_EQ(position.Told(), 300);
    Routing.TellPositions();
    ASSERT_TRUE(position.IsTold(0));
    EXPECT_LT(position.Close(), 0);
    EXPECT_EQ(Routing.Requests().size(), sent);
  }
}

struct TShortPatience {
  TShortPatience() { TFillsAhead::PositionTime = std::chrono::seconds(2); }
};
class ClosingAfterQuickTrades : TShortPatience, public Closing {};

// A host has bought and closed again and again. Of all that the server tells only what is left: nothing.
TEST_F(ClosingAfterQuickTrades, SellsAtOnceWhatIsHeld) {
  struct TCase {
    std::string strName;
    std::vector<int64_t> lstSold;  // each before the next one was bought
    int64_t nBought, nExercised;   // since; of an option no report tells
  };
  const TCase cases[] = {
      {"equal lots", {100, 100}, 100, 0},
      {"unequal lots", {200, 300}, 400, 0},
      {"shares of an option", {800}, 0, 500},
  };
  const auto forEach = [&](const auto& call) {
    for (const int32_t broker : {kPlain, kNumbered}) {
      for (const TCase& each : cases) {
        SCOPED_TRACE(each.strName + " at " + std::to_string(broker));
        call(each, Position(broker, "TICK" + std::to_string(&each - cases)));
      }
    }
  };
  Routing.Tell(PositionsTold::WhenAsked);
  forEach([&](const TCase& each, const TPosition& position) {
    for (const int64_t quantity : each.lstSold) {
      position.Trade(quantity, {quantity});
      position.Fill(position.Close(), {quantity});
      EXPECT_EQ(Sent(), -quantity);
    }
    Routing.Send(PositionReport(Routing.Book().back().position));
    EXPECT_TRUE(position.IsTold(0));
  });
  std::this_thread::sleep_for(TFillsAhead::DoubtTime());
  forEach([&](const TCase& each, const TPosition& position) {
    if (each.nBought > 0) position.Trade(each.nBought, {each.nBought});
    if (each.nExercised > 0) {
      Routing.Send(standin::PositionReport({.broker = position.Account().BrokerID,
                                            .ticker = TextFromHost(position.Asset().Ticker),
                                            .bought = each.nExercised}));
      EXPECT_TRUE(position.IsTold(each.nExercised));
    }
    const int64_t id = position.Close();
    ASSERT_GT(id, 0);
    EXPECT_TRUE(TradingHost::Heard(id, New));
    EXPECT_EQ(Sent(), -each.nBought - each.nExercised);
  });
}

// Some servers date positions in whole seconds: what was sold later in that second is part of them.
TEST_F(Closing, SellsAllThatIsHeldSinceAWholeSecond) {
  constexpr uint8_t kSums = 7;  // asked for once the lists of orders have come
  const auto second = [] { return standin::Now() / 1000; };
  for (const int32_t broker : {kPlain, kNumbered}) {
    for (const bool isNewRun : {false, true}) {
      SCOPED_TRACE(std::to_string(broker) + (isNewRun ? " after a restart" : " after a lost line"));
      const TPosition position = Position(broker, isNewRun ? "PETR4" : "VALE3");
      position.Trade(300, {300});
      ASSERT_TRUE(position.IsTold(300));
      position.Trade(-100, {});
      const std::string profit = Routing.Orders().back().clOrdId;
      // A new run does not know that 300 were held: in the same second either trade could be the last one.
      const standin::Moment bought = second();
      ASSERT_TRUE(WaitFor([&] { return !isNewRun || second() > bought; }));
      Routing.Misbehave({.silentPositions = true});
      const size_t sums = Routing.ReceivedRequests(kSums).size();
      if (isNewRun) {
        ASSERT_EQ(DLLFinalize(), BX_OK);
      } else {
        Routing.DropLine();
      }
      Routing.FillOrder(profit, 100, 20);
      if (isNewRun) StartHost();
      ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(kSums).size() >= sums + 2; }));
      standin::RoutingPosition told = Routing.Book().back().position;
      told.updated -= told.updated % 1000;
      Routing.Send(PositionReport(told, true) + standin::PositionsEnd(broker, "ACC1"));
      EXPECT_EQ(CloseAtLast(position), -200);
      Routing.Misbehave({});
    }
  }
}

struct TShortLimits {
  TShortLimits() { TFillsAhead::PositionTime = TFillsAhead::ReportTime = std::chrono::milliseconds(0); }
};
class ClosingWithLateNews : TShortLimits, public Closing {};

// The position comes when its fills have long been told.
TEST_F(ClosingWithLateNews, SellsNothingTwice) {
  for (const int32_t broker : {kPlain, kNumbered}) {
    SCOPED_TRACE(broker);
    const TPosition position = Position(broker);
    Routing.Tell(PositionsTold::WhenAsked);
    position.Trade(300, {300});
    EXPECT_EQ(CloseAtLast(position), -300) << "it was never told, but is held";
    position.Fill(Routing.Requests().back().localId, {300});
    Routing.TellPositions();
    ASSERT_TRUE(position.IsTold(0));
    Routing.Tell(PositionsTold::BehindFills);
    position.Trade(500, {500});
    ASSERT_TRUE(position.IsTold(500));

    Routing.Tell(PositionsTold::WhenAsked);
    Routing.Misbehave({.silentPositions = true});
    position.Trade(-500, {500});
    const size_t sent = Routing.Requests().size();
    for (int times = 0; times < 3; ++times) EXPECT_LT(position.Close(), 0);
    EXPECT_EQ(position.Told(), 500);
    EXPECT_EQ(Routing.Requests().size(), sent);
    const auto isWayOutTold = [] {
      return std::ranges::any_of(TradingHost::Results(), [](const std::string& text) {
        return text.find("ordem sua") != std::string::npos;
      });
    };
    EXPECT_TRUE(broker == kNumbered || WaitFor(isWayOutTold));
    Routing.Misbehave({});
    position.Trade(200, {200});
    Routing.TellPositions();
    ASSERT_TRUE(position.IsTold(200));
    EXPECT_EQ(CloseAtLast(position), -200);
  }
}

// The fill is told when its position has long come.
TEST_F(ClosingWithLateNews, BuysNothingBackThatIsNotHeld) {
  const TPosition position = Position(kPlain);
  position.Trade(300, {300});
  ASSERT_TRUE(position.IsTold(300));
  Routing.Tell(PositionsTold::AheadOfFills);
  position.Trade(-300, {300});
  ASSERT_TRUE(position.IsTold(0));
  const size_t sent = Routing.Requests().size();
  EXPECT_LT(position.Close(), 0);
  EXPECT_EQ(Routing.Requests().size(), sent);
  TFillsAhead::PositionTime = std::chrono::seconds(10);
  Routing.Tell(PositionsTold::WhenAsked);
  position.Trade(-100, {100});
  EXPECT_EQ(CloseAtLast(position), 100) << "sold short since";
}

struct TShortAnswers {
  TShortAnswers() { TRoteamentoBasicPosition::AnswerTime = std::chrono::milliseconds(300); }
};
class ClosingWithoutAnswers : TShortAnswers, public Closing {};
class ClosingInDoubt : TShortAnswers, TShortLimits, public Closing {};

// The server is asked what it holds, and whoever tries again can close the rest.
TEST_F(ClosingInDoubt, GoesOnOnceTheServerHasAnswered) {
  const TPosition position = Position(kPlain);
  position.Trade(300, {300});
  ASSERT_TRUE(position.IsTold(300));
  Routing.Tell(PositionsTold::WhenAsked);
  position.Trade(-500, {500});
  EXPECT_LT(position.Close(), 0) << "300 may be held, or -200";
  EXPECT_EQ(CloseAtLast(position), 200);
}

// A host has to get out, whatever the server leaves out.
TEST_F(ClosingWithoutAnswers, GoesByWhatIsKnownInTheEnd) {
  constexpr uint8_t kPositions = 27;
  const TPosition position = Position(kPlain);
  position.Trade(300, {300});
  ASSERT_TRUE(position.IsTold(300));
  Routing.Tell(PositionsTold::WhenAsked);
  position.Trade(-300, {100});  // its position gets lost with the line
  Routing.Misbehave({.silentPositions = true});
  const size_t logins = Routing.Logins(), asked = Routing.ReceivedRequests(kPositions).size();
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return Routing.Logins() > logins; }));
  EXPECT_EQ(CloseAtLast(position), -200);
  EXPECT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(kPositions).size() >= asked + 3; }))
      << "two brokers, and one once more";
}

// What was sold while the line was down stands in the list of orders. Of positions none comes, or an old one.
TEST_F(ClosingWithoutAnswers, CountsWhatOnlyAListOfOrdersTells) {
  for (const int32_t broker : {kPlain, kNumbered}) {
    for (const bool isListed : {false, true}) {
      SCOPED_TRACE(std::to_string(broker) + (isListed ? " with an old list" : " without positions"));
      TRoteamentoBasicPosition::AnswerTime = std::chrono::milliseconds(isListed ? 10'000 : 300);
      const TPosition position = Position(broker, isListed ? "PETR4" : "VALE3");
      position.Trade(300, {300});
      ASSERT_TRUE(position.IsTold(300));
      const standin::RoutingPosition old = Routing.Book().back().position;
      position.Trade(-100, {});
      const std::string profit = Routing.Orders().back().clOrdId;
      Routing.Misbehave({.silentPositions = true});
      const size_t sums = Routing.ReceivedRequests(7).size();
      Routing.DropLine();
      Routing.FillOrder(profit, 100, 20);
      // Sums are asked for once the lists have come, of two brokers.
      ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(7).size() >= sums + 2; }));
      if (isListed) Routing.Send(PositionReport(old, true) + standin::PositionsEnd(broker, "ACC1"));
      EXPECT_EQ(CloseAtLast(position), -200);
      Routing.Misbehave({});
    }
  }
}

// The order that closes it is valid until it is cancelled.
TEST_F(Closing, IsDoneOnceThoughTheHostStartsAgain) {
  const TPosition position = Position(kNumbered);
  position.Trade(500, {500});
  ASSERT_TRUE(position.IsTold(500));
  const std::string closing = position.Fill(position.Close(), {});
  const size_t sent = Routing.Requests().size();
  ASSERT_EQ(DLLFinalize(), BX_OK);
  std::filesystem::remove_all(test::HomeFolder());  // it goes on at another machine
  StartHost();
  ASSERT_TRUE(WaitFor([&] {
    EXPECT_LT(position.Close(), 0);
    return position.Told() == 500;
  }));
  KnowPositions(kNumbered);
  EXPECT_LT(position.Close(), 0);
  EXPECT_EQ(Routing.Requests().size(), sent);
  ASSERT_TRUE(Routing.CancelOrder(closing));
  EXPECT_EQ(CloseAtLast(position), -500);
}

// What an account holds is what its sub-accounts hold and the rest: whoever closes one after the other sells
// nothing twice.
class ClosingSubAccounts : public test::TradingSession {
 protected:
  ClosingSubAccounts() : TradingSession({{.accounts = {{.subAccounts = {"S1", "S2"}}}}}) {
    Routing.Plan({.answer = OrderPlan::Accept});
    KnowPositions();
    EXPECT_TRUE(WaitFor([] { return GetSubAccountCount(&kAccount) == 2; }));
  }
  TPosition Position(const char16_t* subAccount) { return {Routing, 1000, "PETR4", subAccount}; }
};

TEST_F(ClosingSubAccounts, SellsNothingTwice) {
  const TPosition all = Position(nullptr), first = Position(u"S1"), second = Position(u"S2");
  first.Trade(300, {300});
  second.Trade(200, {200});
  ASSERT_TRUE(all.IsTold(500));
  ASSERT_TRUE(first.IsTold(300));
  const auto sent = [&] { return Routing.Requests().back().quantity; };
  const int64_t id = first.Close();
  ASSERT_TRUE(TradingHost::Heard(id, New));
  ASSERT_TRUE(TradingHost::Heard(all.Close(), New));
  EXPECT_EQ(sent(), 200) << "the rest";
  EXPECT_LT(second.Close(), 0) << "it is being sold with the account";
}

}  // namespace
}  // namespace kestro
