// Orders of a host while the day changes: with the line up or down, over a weekend, and from one run of the
// program to the next.
#include <fmt/format.h>

#include <cmath>
#include <filesystem>
#include <future>
#include <limits>
#include <random>

#include "api/Storm.h"
#include "api/TradingScene.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "platform/Files.h"
#include "platform/Thread.h"
#include "records/ConnectorRecords.h"
#include "records/KestroAPIPersistent.h"
#include "routing/positions/FillsAheadU.h"
#include "standin/RoutingFields.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using standin::Moment;
using standin::OrderPlan;
using test::TradingHost;
using test::WaitFor;

constexpr Moment kMinute = 60'000, kHour = 60 * kMinute, kDay = 24 * kHour;

class TradingDays : test::TClock, public test::TradingSession {
 protected:
  explicit TradingDays(Moment timeOfDay = kDay - 10 * kMinute, const standin::RoutingBroker& broker = {})
      : TClock(timeOfDay), TradingSession({broker}), m_nBroker(broker.id), m_IsUTC(broker.usesUTC) {
    KnowToday(1);
    Routing.Plan({.answer = OrderPlan::Accept});
  }

  // The sum of today's orders is asked for once they have come.
  void KnowToday(size_t times) {
    ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(7).size() >= times; }));
  }
  // The servers' clock jumps, and the library knows.
  void Wait(Moment time) {
    standin::SetClock(standin::Now() + time);
    Market.SendClock();
    ASSERT_TRUE(WaitFor([] {
      double date = 0;
      int32_t part = 0;
      GetServerClock(&date, &part, &part, &part, &part, &part, &part, &part);
      return std::abs(date * kDay - static_cast<double>(standin::Now())) < 2'000;
    }));
  }
  // The same on a line that holds: a new day may begin. Another order says that this is done.
  int64_t WaitOnLine(Moment time) {
    Wait(time);
    Routing.SendClock();
    HearAnother();
    return m_nOther;
  }
  static Moment UntilMidnight() { return kDay - standin::Now() % kDay; }
  // All that was sent before has reached the host, too.
  void HearAnother() {
    Routing.Report({.broker = m_nBroker, .created = Clock(), .updated = Clock(), .localId = ++m_nOther});
    EXPECT_TRUE(TradingHost::Heard(m_nOther, New));
  }
  // Which is wrong: all orders of today are asked for.
  void SendSum() {
    const size_t histories = Routing.ReceivedRequests(4).size();
    Routing.Send(standin::BrokerMessage(1000, 6, "\4ACC1 sum" + std::string(5, '\0')));
    ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(4).size() > histories; }));
  }
  // How long orders may go without an answer.
  static void SetPatience(std::chrono::milliseconds patience) {
    TRoteamentoAccount::ConfirmationTime = patience;
  }
  // An order that gets no answer: until the line is lost nobody asks for it.
  template <class Send>
  int64_t SendUnheard(const Send& send) {
    const size_t before = Routing.Requests().size();
    SetPatience(std::chrono::minutes(1));
    Routing.PlanNext({.answer = OrderPlan::Ignore});
    const int64_t id = send();
    EXPECT_TRUE(WaitFor([&] { return Routing.Requests().size() > before; }));
    return id;
  }
  int64_t BuyUnheard(int64_t quantity) {
    return SendUnheard([&] { return Buy(quantity, 38.51); });
  }
  // While it is down nobody hears what happens. The next login comes so much later.
  void LoseLine(Moment time, const std::function<void()>& meanwhile) {
    const size_t lines = Routing.LineCount();
    size_t sums = 0;
    Routing.DropLine([&] {
      meanwhile();
      Wait(time);
      SetPatience(std::chrono::milliseconds(1));
      EXPECT_TRUE(WaitFor([&] { return Routing.LineCount() > lines; }));
      sums = Routing.ReceivedRequests(7).size();
    });
    KnowToday(sums + 1);
  }

  // What an order of the server is after a moment, without a word to the client.
  void Change(size_t index, Moment after, uint8_t status) {
    standin::RoutingOrder order = Routing.Orders().at(index);
    order.updated = order.closed = order.updated + after;
    order.status = status;
    if (status == Filled) {
      order.filled = order.quantity;
      order.average = order.price;
      order.trades = {{.price = order.price, .quantity = order.quantity, .time = order.updated, .id = "E"}};
    }
    Routing.Add(order);
  }
  // The order of a request that got no answer.
  standin::RoutingOrder Unheard(Moment created) const {
    const standin::OrderRequest request = Routing.Requests().back();
    return {.broker = request.broker,
            .ticker = request.ticker,
            .price = request.price,
            .quantity = request.quantity,
            .created = created,
            .updated = created,
            .localId = request.localId,
            .messageId = request.messageId};
  }

  Moment Clock() const { return m_IsUTC ? standin::Now() - standin::kTimeZone * kMinute : standin::Now(); }
  // The local ids of the orders that a day has, so many days ago; what the library says until it has them
  // all.
  std::vector<int64_t> OrdersOf(int daysAgo) const {
    const TConnectorAccountIdentifier account{0, m_nBroker, u"ACC1", nullptr, 0};
    const Moment now = Clock(), day = (now / kDay - daysAgo) * kDay;
    const auto time = [](Moment moment) {
      return DateTimeToSystemTime(static_cast<double>(moment) / static_cast<double>(kDay));
    };
    const SYSTEMTIME start = time(day), end = time(std::min(now - 100, day + kDay - 1));
    std::vector<int64_t> ids;
    const int32_t result = EnumerateOrdersByInterval(
        &account, 0, &start, &end, reinterpret_cast<intptr_t>(&ids),
        [](PConnectorOrder order, intptr_t list) KCALL -> int32_t {
          reinterpret_cast<std::vector<int64_t>*>(list)->push_back(order->OrderID.LocalOrderID);
          return 1;
        });
    return result == BX_OK ? ids : std::vector<int64_t>{result};
  }
  // These among others, once they are there.
  testing::AssertionResult HasOrders(int daysAgo, const std::vector<int64_t>& expected) const {
    std::vector<int64_t> orders;
    const bool isThere =
        WaitFor([&] { return (orders = OrdersOf(daysAgo)) != std::vector<int64_t>{BX_WAITING_SERVER}; });
    const auto isListed = [&](int64_t id) { return std::ranges::count(orders, id) == 1; };
    if (isThere && std::ranges::all_of(expected, isListed)) return testing::AssertionSuccess();
    return testing::AssertionFailure() << testing::PrintToString(orders);
  }

  int64_t m_nOther = 900'000;
  const int32_t m_nBroker;
  const bool m_IsUTC;
};

// The next login may come on the next day or after a weekend.
TEST_F(TradingDays, TellWhatBecameOfAnOrderWithoutAnAnswer) {
  for (const Moment pause : {kHour, 3 * kDay}) {
    SCOPED_TRACE(pause / kHour);
    const size_t before = Routing.Requests().size();
    const int64_t id = BuyUnheard(200);
    LoseLine(pause, [&] {
      Routing.Add(Unheard(standin::Now()));
      Change(before, kMinute, Filled);
    });
    ASSERT_TRUE(TradingHost::Heard(id, Filled));
    EXPECT_EQ(test::ReadOrder(id).traded, 200);
    EXPECT_EQ(TradingHost::Count(id, NotCreated), 0u);
  }
}

// Ids of messages begin anew each day. The order that was lost is not the one of another program.
TEST_F(TradingDays, TakeNoOrderForAnotherWhoseMessageHadTheSameId) {
  const int64_t id = BuyUnheard(200);
  LoseLine(kHour, [&] {
    standin::RoutingOrder other = Unheard(standin::Now() - kHour);
    other.localId = -1;
    Routing.Add(other);
    Change(0, kMinute, Filled);
  });
  ASSERT_TRUE(TradingHost::Heard(id, NotCreated));
  EXPECT_EQ(TradingHost::Count(id, Filled), 0u);
}

TEST_F(TradingDays, TellHowAnOrderEndedWhileTheLineWasDown) {
  for (const uint8_t status : {Filled, Cancelled}) {
    const int64_t id = Buy(200, 38.51);
    ASSERT_TRUE(TradingHost::Heard(id, New));
    LoseLine(kDay, [&] { Change(Routing.Orders().size() - 1, kMinute, status); });
    ASSERT_TRUE(TradingHost::Heard(id, status));
    EXPECT_EQ(test::ReadOrder(id).status, status);
    WaitOnLine(UntilMidnight() + kMinute);
    EXPECT_EQ(TradingHost::Count(id, status), 1u);
  }
}

// What the server doesn't list any more is over with its day, unless it goes on.
TEST_F(TradingDays, KeepWhatIsOpenAtMidnight) {
  constexpr int64_t kUntilCancelled = 4711;
  const int64_t id = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  Routing.Report({.validity = 1, .localId = kUntilCancelled});
  ASSERT_TRUE(TradingHost::Heard(kUntilCancelled, New));
  Routing.Misbehave({.silentHistories = true});
  Wait(20 * kMinute);
  const size_t histories = Routing.ReceivedRequests(4).size();
  Routing.SendClock();
  ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(4).size() > histories; }));
  for (const int64_t order : {id, kUntilCancelled}) EXPECT_EQ(test::ReadOrder(order).status, New);

  Routing.PlanNext({.answer = OrderPlan::Refuse, .text = "closed"});
  const TConnectorCancelOrder cancel{0, kAccount, {0, kUntilCancelled, nullptr}, u"order password"};
  EXPECT_EQ(SendCancelOrderV2(&cancel), BX_OK);
  EXPECT_TRUE(WaitFor([&] { return TradingHost::Orders(kUntilCancelled).back().text == "closed"; }));

  const std::string clOrdId = Routing.Orders().front().clOrdId;
  for (const char* const list : {"of the new day", "after a wrong sum"}) {
    SCOPED_TRACE(list);
    Routing.Misbehave({.wrongSums = 1, .forgotten = clOrdId});
    LoseLine(0, [] {});
    ASSERT_TRUE(TradingHost::Heard(id, Expired));
    HearAnother();
    EXPECT_EQ(test::ReadOrder(id).status, Expired);
    EXPECT_EQ(test::ReadOrder(kUntilCancelled).status, New);
  }
  // The server says so itself, late.
  Change(0, kMinute, Expired);
  Routing.Report(Routing.Orders().front());
  EXPECT_EQ(SendCancelAllOrders(u"ACC1", u"1000", u"order password"), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(kUntilCancelled, Cancelled));
  EXPECT_EQ(TradingHost::Count(id, Expired), 1u);
}

// Until tomorrow, or in the session of an evening that ends after midnight.
TEST_F(TradingDays, KeepOrdersOfADayThatGoOnInTheNext) {
  constexpr int64_t kScheduled = 4711;
  const int64_t id = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  const std::string scheduled = Routing.Report({.status = Scheduled, .localId = kScheduled});
  ASSERT_TRUE(TradingHost::Heard(kScheduled, Scheduled));
  Routing.Misbehave({.forgotten = scheduled});
  const size_t sums = Routing.ReceivedRequests(7).size();
  WaitOnLine(20 * kMinute);
  KnowToday(sums + 1);
  HearAnother();
  EXPECT_EQ(test::ReadOrder(id).status, New);
  EXPECT_EQ(test::ReadOrder(kScheduled).status, Scheduled);

  // Nor is it over when a list of today leaves it out.
  const std::string clOrdId = Routing.Orders().front().clOrdId;
  Routing.FillOrder(clOrdId, 100, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, PartlyFilled));
  Routing.Misbehave({.wrongSums = 1, .forgotten = clOrdId});
  LoseLine(0, [] {});
  HearAnother();
  EXPECT_EQ(test::ReadOrder(id).status, PartlyFilled);
  Routing.FillOrder(clOrdId, 100, 38.51);
  EXPECT_TRUE(TradingHost::Heard(id, Filled));
}

// Neither a list that the server sends by itself says that they are over, nor that there are no orders today.
TEST_F(TradingDays, KeepOpenOrdersThoughTheNewDayHasNone) {
  constexpr int64_t kUntilCancelled = 4711;
  const int64_t id = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  Routing.Report({.validity = 1, .localId = kUntilCancelled});
  ASSERT_TRUE(TradingHost::Heard(kUntilCancelled, New));
  Routing.Misbehave({.silentHistories = true, .forgotten = Routing.Orders().front().clOrdId});
  SendSum();
  Routing.SendHistory();
  HearAnother();
  EXPECT_EQ(test::ReadOrder(id).status, New);

  Routing.Misbehave({.silentSums = true});
  LoseLine(0, [] {});
  Wait(20 * kMinute);
  Routing.Send(standin::BrokerMessage(1000, 6, "\4ACC1" + std::string(9, '\0')));
  HearAnother();
  for (const int64_t order : {id, kUntilCancelled}) EXPECT_EQ(test::ReadOrder(order).status, New);
}

// The server's own list of today says nothing of the days before, for which it was asked.
TEST_F(TradingDays, TellNoEndThatTheServerWasNotAskedFor) {
  const int64_t open = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(open, New));
  const int64_t unheard = BuyUnheard(300);
  Change(0, kMinute, Filled);
  Routing.Add(Unheard(standin::Now()));
  Change(1, kMinute, Filled);
  const size_t histories = Routing.ReceivedRequests(4).size();
  Routing.Misbehave({.silentHistories = true});
  Wait(3 * kDay);
  SetPatience(std::chrono::milliseconds(1));
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(4).size() > histories; }));
  Routing.SendHistory();
  HearAnother();
  EXPECT_EQ(TradingHost::Count(open, Expired), 0u);
  EXPECT_EQ(TradingHost::Count(unheard, NotCreated), 0u);
  Routing.Misbehave({});
  LoseLine(0, [] {});
  EXPECT_TRUE(TradingHost::Heard(open, Filled));
  EXPECT_TRUE(TradingHost::Heard(unheard, Filled));
}

// The sum shows whether all is known, in each session: the one before may have ended while all orders came.
TEST_F(TradingDays, AskForTheSumAfterEachLogin) {
  Routing.Misbehave({.silentHistories = true});
  SendSum();
  Routing.Misbehave({});
  LoseLine(0, [] {});
}

// What no list has named may turn up all the same.
TEST_F(TradingDays, TellOfAFillThoughTheOrderWasTakenForExpired) {
  const int64_t id = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  Routing.Misbehave({.forgotten = Routing.Orders().front().clOrdId});
  LoseLine(kDay, [] {});
  ASSERT_TRUE(TradingHost::Heard(id, Expired));
  Routing.Misbehave({});
  constexpr int64_t kUntilCancelled = 4711;  // the server is asked again for that day
  Routing.Report({.validity = 1, .updated = standin::Now() - kDay, .localId = kUntilCancelled});
  ASSERT_TRUE(TradingHost::Heard(kUntilCancelled, New));
  LoseLine(kDay, [&] { Change(0, kDay + kMinute, Filled); });
  EXPECT_TRUE(TradingHost::Heard(id, Filled));
}

// The list of the new day comes before the library has begun it, or the host asks for that day.
TEST_F(TradingDays, HaveTheOrdersOfTheDayBefore) {
  Routing.Plan({});
  for (const bool isLost : {true, false}) {
    SCOPED_TRACE(isLost);
    const int64_t id = Buy(100, 38.51);
    ASSERT_TRUE(TradingHost::Heard(id, Filled));
    const int64_t last = WaitOnLine(UntilMidnight() - 4'000);
    Wait(6'000);
    isLost ? LoseLine(0, [] {}) : (void)OrdersOf(0);
    WaitOnLine(kMinute);
    EXPECT_TRUE(HasOrders(1, {id, last}));
    Wait(23 * kHour);
  }
}

// Days are counted from the last change of a closed order, at every later start too.
TEST_F(TradingDays, GoOnThoughAnOrderHasAnImpossibleDate) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  const auto tell = [this](double date, bool isClosed) {
    standin::RoutingOrder order{.created = standin::Now() - kMinute, .localId = ++m_nOther};
    order.updated = order.created + 1;
    if (isClosed) {
      order.filled = order.quantity;
      order.status = Filled;
      order.closed = order.updated + 1;
    }
    std::string report = standin::OrderReport(order);
    Routing.Send(report.replace(report.find(standin::Date(order.updated)), sizeof date, standin::Raw(date)));
    EXPECT_TRUE(TradingHost::Heard(m_nOther, order.status));
  };
  const auto goOn = [&](double date) {
    SCOPED_TRACE(date);
    tell(date, true);
    LoseLine(0, [] {});
    const size_t sums = Routing.ReceivedRequests(7).size();
    ASSERT_EQ(DLLFinalize(), BX_OK);
    StartHost();
    KnowToday(sums + 1);
  };
  for (const double date : {1e19, kInfinity, -kInfinity, std::nan("")}) goOn(date);
  tell(kInfinity, false);
  for (const double firstOrLastDay : {-693'593.0, 2'958'465.0}) goOn(firstOrLastDay);

  const int64_t id = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  LoseLine(kMinute, [&] { Change(Routing.Orders().size() - 1, 1, Filled); });
  EXPECT_TRUE(TradingHost::Heard(id, Filled));
}

// Whose orders were open or without an answer when the program ended.
TEST_F(TradingDays, TellAtTheNextStartHowOrdersEnded) {
  const int64_t open = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(open, New));
  const int64_t unheard = BuyUnheard(300);
  ASSERT_EQ(DLLFinalize(), BX_OK);
  SetPatience(std::chrono::milliseconds(1));
  Change(0, kMinute, Filled);
  Routing.Add(Unheard(standin::Now()));
  Change(1, kMinute, Filled);
  TradingHost::Forget();
  standin::SetClock(standin::Now() + kHour);
  StartHost();
  for (const int64_t id : {open, unheard}) {
    EXPECT_TRUE(TradingHost::Heard(id, Filled));
    EXPECT_EQ(test::ReadOrder(id).status, Filled);
    EXPECT_EQ(TradingHost::Count(id, NotCreated), 0u);
  }
}

// The machine has slept, or the line has died without a word: the day changes before anybody knows.
TEST_F(TradingDays, TellHowAnOrderEndedBeforeTheDayChangedOnADeadLine) {
  constexpr int64_t kUntilCancelled = 4711;
  Routing.Report({.validity = 1, .localId = kUntilCancelled});
  ASSERT_TRUE(TradingHost::Heard(kUntilCancelled, New));
  Change(0, kMinute, Filled);
  Routing.Misbehave({.silentHistories = true});
  WaitOnLine(2 * kDay);
  Routing.Misbehave({});
  LoseLine(0, [] {});
  EXPECT_TRUE(TradingHost::Heard(kUntilCancelled, Filled));
}

// What could not be read is asked for once more, though today's orders are all there.
TEST_F(TradingDays, TellHowAnOrderEndedThoughTheListOfThatDayIsDamaged) {
  constexpr int64_t kUntilCancelled = 4711;
  Routing.Report({.validity = 1, .localId = kUntilCancelled});
  ASSERT_TRUE(TradingHost::Heard(kUntilCancelled, New));
  LoseLine(kDay, [&] {
    Change(0, kMinute, Filled);
    Routing.Misbehave({.cutHistories = true});
  });
  EXPECT_EQ(TradingHost::Count(kUntilCancelled, Filled), 0u);
  Routing.Misbehave({});
  EXPECT_TRUE(TradingHost::Heard(kUntilCancelled, Filled));
}

// The next run doesn't hear of it from the server either.
TEST_F(TradingDays, KnowAtTheNextStartWhatHasExpired) {
  const int64_t id = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  Routing.Misbehave({.wrongSums = 1, .forgotten = Routing.Orders().front().clOrdId});
  LoseLine(0, [] {});
  ASSERT_TRUE(TradingHost::Heard(id, Expired));
  for (const int wrongSums : {0, 1}) {
    SCOPED_TRACE(wrongSums);
    ASSERT_EQ(DLLFinalize(), BX_OK);
    Routing.Misbehave({.wrongSums = wrongSums, .forgotten = Routing.Orders().front().clOrdId});
    const size_t sums = Routing.ReceivedRequests(7).size();
    StartHost();
    KnowToday(sums + 1);
    HearAnother();
    EXPECT_EQ(test::ReadOrder(id).status, Expired);
  }
}

// No list of the server has it, and the day on which it has expired is over.
TEST_F(TradingDays, KeepWhatHasExpiredYesterday) {
  for (const Moment pause : {Moment{0}, kDay}) {
    SCOPED_TRACE(pause);
    const int64_t id = Buy(200, 38.51);
    ASSERT_TRUE(TradingHost::Heard(id, New));
    const std::string clOrdId = Routing.Orders().back().clOrdId;
    Routing.Misbehave({.wrongSums = 1, .forgotten = clOrdId});
    LoseLine(pause, [] {});
    ASSERT_TRUE(TradingHost::Heard(id, Expired));
    if (pause == 0) WaitOnLine(UntilMidnight() + kMinute);
    EXPECT_TRUE(HasOrders(1, {id}));
    ASSERT_EQ(DLLFinalize(), BX_OK);
    Routing.Misbehave({.forgotten = clOrdId});
    const size_t sums = Routing.ReceivedRequests(7).size();
    StartHost();
    KnowToday(sums + 1);
    EXPECT_TRUE(HasOrders(1, {id}));
  }
}

// A run may end before it has heard of the days before.
TEST_F(TradingDays, TellHowAnOrderEndedBeforeTheRunBefore) {
  constexpr int64_t kUntilCancelled = 4711;
  Routing.Report({.validity = 1, .localId = kUntilCancelled});
  ASSERT_TRUE(TradingHost::Heard(kUntilCancelled, New));
  const auto restart = [&](Moment pause, bool isSilent) {
    ASSERT_EQ(DLLFinalize(), BX_OK);
    Routing.Misbehave({.silentHistories = isSilent});  // the run before may still be asking until its end
    TradingHost::Forget();
    standin::SetClock(standin::Now() + pause);
    StartHost();
  };
  restart(2 * kDay, true);
  Change(0, kDay, Filled);
  HearAnother();
  restart(kMinute, false);
  EXPECT_TRUE(TradingHost::Heard(kUntilCancelled, Filled));
}

// Before, the library goes by this machine's day, or by that on which a virtual machine was paused. On
// neither has anything happened to these orders.
TEST_F(TradingDays, TellNoEndBeforeTheServerHasToldItsTime) {
  for (const bool isPaused : {true, false}) {
    SCOPED_TRACE(isPaused);
    const size_t first = Routing.Orders().size(), sums = Routing.ReceivedRequests(7).size();
    const int64_t open = Buy(200, 38.51);
    ASSERT_TRUE(TradingHost::Heard(open, New));
    const int64_t unheard = BuyUnheard(300);
    if (!isPaused) {
      ASSERT_EQ(DLLFinalize(), BX_OK);
    }
    SetPatience(std::chrono::milliseconds(1));
    Change(first, 2 * kDay, Filled);
    Routing.Add(Unheard(standin::Now()));
    Change(first + 1, 2 * kDay, Filled);
    standin::SetClock(standin::Now() + 3 * kDay);
    Market.Misbehave({.silentOn = "B"});
    Routing.Misbehave({.silentClock = true});
    isPaused ? Routing.DropLine() : StartHost();
    KnowToday(sums + 1);
    HearAnother();
    EXPECT_EQ(TradingHost::Count(open, Expired), 0u);
    EXPECT_EQ(TradingHost::Count(unheard, NotCreated), 0u);
    Routing.SendClock();
    EXPECT_TRUE(TradingHost::Heard(open, Filled));
    EXPECT_TRUE(TradingHost::Heard(unheard, Filled));
    Routing.Misbehave({});
  }
}

TEST_F(TradingDays, AskAgainOnceTheServerHasToldItsTime) {
  const int64_t id = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  ASSERT_EQ(DLLFinalize(), BX_OK);
  Market.Misbehave({.silentOn = "B"});
  Routing.Misbehave({.silentClock = true, .forgotten = Routing.Orders().front().clOrdId});
  const size_t histories = Routing.ReceivedRequests(4).size();
  StartHost();
  // The sum is another one, so that all orders of today are asked for.
  ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(4).size() > histories + 1; }));
  HearAnother();
  EXPECT_EQ(TradingHost::Count(id, Expired), 0u);
  Routing.SendClock();
  EXPECT_TRUE(TradingHost::Heard(id, Expired));
}

// This machine's date is ahead, as in Tokyo, and the host trades before the server has told its time.
TEST_F(TradingDays, HaveEachOrderOnceThoughTheDayGoesBack) {
  ASSERT_EQ(DLLFinalize(), BX_OK);
  Market.Misbehave({.silentOn = "B"});
  Routing.Misbehave({.silentClock = true});
  standin::SetClock(standin::Now() - kDay);
  size_t sums = Routing.ReceivedRequests(7).size();
  StartHost();
  KnowToday(sums + 1);
  Routing.PlanNext({});
  const int64_t filled = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(filled, Filled));
  sums = Routing.ReceivedRequests(7).size();
  Routing.DropLine();
  KnowToday(sums + 1);
  const int64_t lost = BuyUnheard(300);
  SetPatience(std::chrono::milliseconds(1));
  Routing.SendClock();
  EXPECT_TRUE(TradingHost::Heard(lost, NotCreated));
  EXPECT_TRUE(WaitFor([&] { return bool{HasOrders(0, {filled, lost})}; }));
}

// The host takes histories as a whole, and has none yet.
TEST_F(TradingDays, TellOfAFillThoughTheLineWasLostBeforeTheFirstList) {
  ASSERT_EQ(DLLFinalize(), BX_OK);
  Routing.Misbehave({.silentHistories = true});
  StartHost();
  ASSERT_EQ(SetOrderHistoryCallback([](TConnectorAccountIdentifier) KCALL {}), BX_OK);
  const int64_t id = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  LoseLine(0, [&] {
    Change(0, 1, Filled);
    Routing.Misbehave({});
  });
  EXPECT_TRUE(TradingHost::Heard(id, Filled));
}

// It was asked for on the day before, on which the order was filled behind it.
TEST_F(TradingDays, UndoNoFillThoughAnOldListComesAfterMidnight) {
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  const std::string clOrdId = Routing.Orders().back().clOrdId;
  Routing.FillOrder(clOrdId, 100, 38.5);
  ASSERT_TRUE(TradingHost::Heard(id, PartlyFilled));
  const standin::RoutingOrder old = Routing.Orders().back();
  const size_t histories = Routing.ReceivedRequests(4).size();
  Routing.Misbehave({.silentHistories = true});
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(4).size() > histories; }));
  const std::string request = Routing.ReceivedRequests(4).back().substr(6, 8);
  Routing.FillOrder(clOrdId, 200, 38.5);
  ASSERT_TRUE(TradingHost::Heard(id, Filled));
  Routing.Misbehave({});
  const size_t sums = Routing.ReceivedRequests(7).size();
  WaitOnLine(UntilMidnight() + kMinute);
  KnowToday(sums + 1);
  Routing.Send(standin::OrderReport(old, 3, true) +
               standin::BrokerMessage(1000, 10, "\4ACC1" + std::string(2, '\0') + request));
  HearAnother();
  EXPECT_EQ(TradingHost::Orders(id).back().status, Filled);
}

// ---- Positions that are being closed

class ClosingDays : public TradingDays {
 protected:
  static constexpr int64_t kHeld = 300;
  // This server tells who has sent an order.
  explicit ClosingDays(std::vector<uint8_t> validities = {0, 1})
      : TradingDays(12 * kHour, {.numbersEvents = true, .validities = std::move(validities)}) {}

  static int64_t Close() {
    const TConnectorZeroPosition zero{0, kAccount, kPetr, u"order password", 38.5, 0};
    return SendZeroPositionV2(&zero);
  }
  // The order that closes what was bought rests at the exchange.
  std::string BuyAndClose() {
    Routing.PlanNext({});
    EXPECT_TRUE(TradingHost::Heard(Buy(kHeld, 38.51), Filled));
    int64_t id = 0;
    EXPECT_TRUE(WaitFor([&] { return (id = Close()) > 0; }));
    EXPECT_TRUE(TradingHost::Heard(id, New));
    return Routing.Orders().back().clOrdId;
  }
  // The program ends, and is started again so much later. One that is killed leaves only what it has written
  // before.
  void Restart(Moment pause, bool isKilled = false) {
    ASSERT_EQ(DLLFinalize(), BX_OK);
    if (isKilled) {
      for (const auto& file : std::filesystem::directory_iterator(test::HomeFolder() + "/roteamento"))
        if (file.path().extension() != ".closing") std::filesystem::remove_all(file);
    }
    standin::SetClock(standin::Now() + pause);
    StartHost();
    KnowPositions();
  }
  // Closes it as soon as that is allowed; what has left.
  int64_t CloseAtLast() {
    const size_t sent = Routing.Requests().size();
    EXPECT_TRUE(WaitFor([&] { return Close() > 0; }));
    EXPECT_TRUE(WaitFor([&] { return Routing.Requests().size() > sent; }));
    return Routing.Requests().back().quantity;
  }
  // All that is held. Positions say so only after the next start.
  void SellUntold(const std::string& closing) {
    TFillsAhead::PositionTime = std::chrono::minutes(1);  // this machine may be slow
    Routing.Tell(standin::PositionsTold::WhenAsked);
    Routing.Misbehave({.oldPositions = true});
    ASSERT_TRUE(Routing.FillOrder(closing, kHeld, 38.5));
    HearAnother();
  }
  void CloseNothingAfter(Moment pause) {
    for (const Moment again : {pause, Moment{1'000}}) {
      Restart(again);
      EXPECT_LT(Close(), 0);
    }
    EXPECT_EQ(Routing.TellPositions(), 1u);
    HearAnother();
    EXPECT_LT(Close(), 0);
    Routing.Misbehave({});
    Routing.Tell(standin::PositionsTold::BehindFills);
  }
};

// Lists of today leave out what was open before and has not changed.
TEST_F(ClosingDays, CloseAPositionOnceThoughAnotherMachineGoesOn) {
  const std::string closing = BuyAndClose();
  ASSERT_EQ(DLLFinalize(), BX_OK);
  std::filesystem::remove_all(test::HomeFolder());
  standin::SetClock(standin::Now() + 2 * kDay);
  StartHost();
  KnowPositions();
  EXPECT_LT(Close(), 0);
  ASSERT_TRUE(Routing.CancelOrder(closing));
  EXPECT_EQ(CloseAtLast(), kHeld);
}

// Whatever the next lists leave out.
TEST_F(ClosingDays, CloseAPositionOnceThoughTheHostStartsAgain) {
  const std::string closing = BuyAndClose();
  for (const Moment pause : {kMinute, kDay, kMinute, 3 * kDay, kMinute}) {
    Restart(pause);
    EXPECT_LT(Close(), 0) << pause / kHour;
  }
  WaitOnLine(UntilMidnight() + kMinute);
  KnowPositions();
  EXPECT_LT(Close(), 0) << "the day has changed";
  ASSERT_TRUE(Routing.CancelOrder(closing));
  EXPECT_EQ(CloseAtLast(), kHeld);
}

// The server has put it there.
TEST_F(ClosingDays, CloseAPositionOnceThoughTheOrderLiesInAWallet) {
  const std::string closing = BuyAndClose();
  standin::RoutingOrder order = Routing.Orders().back();
  order.wallet = 7;
  Routing.Add(order);
  Restart(kMinute);
  EXPECT_LT(Close(), 0);
  ASSERT_TRUE(Routing.CancelOrder(closing));
  EXPECT_EQ(CloseAtLast(), kHeld);
}

// Positions may lack the last fills yet, of which no list tells any more.
TEST_F(ClosingDays, CloseNoMoreThanIsHeldThoughTheHostStartsAgainAtOnce) {
  for (const Moment pause : {1'000, 70'000}) {
    SCOPED_TRACE(pause);
    SellUntold(BuyAndClose());
    CloseNothingAfter(pause);
  }
}
TEST_F(ClosingDays, CloseNoMoreThanIsHeldThoughTheHostStartsAgainAtMidnight) {
  for (const bool isRunning : {false, true}) {
    SCOPED_TRACE(isRunning);
    const std::string closing = BuyAndClose();
    WaitOnLine(UntilMidnight() - 15'000);
    SellUntold(closing);
    if (isRunning) WaitOnLine(UntilMidnight() + 1'000);
    CloseNothingAfter(isRunning ? 1'000 : 20'000);
  }
}
TEST_F(ClosingDays, CloseNoMoreThanIsHeldBeforeTheServerHasToldItsTime) {
  SellUntold(BuyAndClose());
  ASSERT_EQ(DLLFinalize(), BX_OK);
  Routing.Misbehave({.silentClock = true, .oldPositions = true});
  const size_t sums = Routing.ReceivedRequests(7).size();
  StartHost();
  KnowToday(sums + 1);
  HearAnother();
  EXPECT_LT(Close(), 0);
  Routing.SendClock();
  KnowPositions();
  EXPECT_LT(Close(), 0);
}
TEST_F(ClosingDays, CloseAPositionThoughTheServerNeverTellsItsTime) {
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(kHeld, 38.51), Filled));
  ASSERT_EQ(DLLFinalize(), BX_OK);
  TRoteamentoBasicPosition::AnswerTime = std::chrono::seconds(1);
  Routing.Misbehave({.silentClock = true});
  StartHost();
  EXPECT_EQ(CloseAtLast(), kHeld);
  ASSERT_TRUE(Routing.CancelOrder(Routing.Orders().back().clOrdId));
  SendSum();
  HearAnother();
  EXPECT_GT(Close(), 0) << "orders were asked for again";
}

// The account is known from the run before, and its positions come first.
TEST_F(ClosingDays, CloseNoMoreThanIsHeldBeforeTheServerHasDescribedTheAccount) {
  SellUntold(BuyAndClose());
  ASSERT_EQ(DLLFinalize(), BX_OK);
  Routing.Misbehave({.silentAccounts = true, .oldPositions = true});
  StartHost();
  ASSERT_TRUE(WaitFor([] {
    const TRoutingGuard guard(g_RoutingLock);
    const TRoteamentoAccount* const account =
        TRoteamentoAccount::GetAccountOfDescription(TAccountDescription::Create(TBrokerID{1000}, "ACC1"));
    return account && account->Position()->HavePositionsCome();
  }));
  EXPECT_LT(Close(), 0);
}

// What has just been traded is part of it.
TEST_F(ClosingDays, CloseAllThatIsHeldThoughTheHostStartsAgainAtOnce) {
  const std::string closing = BuyAndClose();
  ASSERT_TRUE(Routing.FillOrder(closing, 100, 38.5));
  ASSERT_TRUE(TradingHost::Heard(Routing.Orders().back().localId, PartlyFilled));
  ASSERT_TRUE(Routing.CancelOrder(closing));
  ASSERT_TRUE(TradingHost::Heard(Routing.Orders().back().localId, Cancelled));
  Restart(1'000);
  EXPECT_EQ(CloseAtLast(), kHeld - 100);
}

// It ended over night, and no list names it any more.
TEST_F(ClosingDays, CloseAPositionWhoseOrderIsGone) {
  const std::string closing = BuyAndClose();
  Routing.Misbehave({.forgotten = closing});
  Restart(kDay);
  EXPECT_EQ(CloseAtLast(), kHeld);
}
// The line was lost some days after its last change.
TEST_F(ClosingDays, CloseAPositionWhoseOrderWentWithTheLine) {
  const std::string closing = BuyAndClose();
  WaitOnLine(kDay);
  Routing.Misbehave({.forgotten = closing});
  LoseLine(kDay, [] {});
  EXPECT_EQ(CloseAtLast(), kHeld);
}

// No list comes at all: the host can still find out, by cancelling it.
TEST_F(ClosingDays, CloseAPositionWhoseOrderCanNotBeCancelled) {
  const std::string closing = BuyAndClose();
  const int64_t id = Routing.Orders().back().localId;
  TRoteamentoBasicPosition::AnswerTime = std::chrono::milliseconds(100);
  Routing.Misbehave({.silentHistories = true});
  ASSERT_EQ(DLLFinalize(), BX_OK);
  standin::SetClock(standin::Now() + kDay);
  StartHost();
  const auto isBarred = [] {
    EXPECT_LT(Close(), 0);
    return TKestroAPIPersistent::LastRoutingError().find("zeragem está aberta") != std::string::npos;
  };
  ASSERT_TRUE(WaitFor(isBarred));
  Routing.PlanNext({.answer = OrderPlan::Refuse, .text = "no such order"});
  const TConnectorCancelOrder cancel{0, kAccount, {0, id, nullptr}, u"order password"};
  ASSERT_EQ(SendCancelOrderV2(&cancel), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(id).text == "no such order"; }));
  EXPECT_EQ(CloseAtLast(), kHeld);
}

TEST_F(ClosingDays, CloseWhatNoOrderOfAnotherProgramCloses) {
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(kHeld, 38.51), Filled));
  constexpr int64_t kOther = 4711;
  Routing.Report({.ticker = "PETR4",
                  .price = 40,
                  .side = 2,
                  .validity = 1,
                  .origin = 99,
                  .localId = kOther,
                  .event = 1'000});
  ASSERT_TRUE(TradingHost::Heard(kOther, New));
  EXPECT_EQ(CloseAtLast(), kHeld - 100);
  EXPECT_LT(Close(), 0);
}

// The server tells of an order once more that has left its account at midnight.
TEST_F(ClosingDays, CloseNoMoreThanIsHeldThoughAnOrderOfYesterdayIsToldAgain) {
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(kHeld, 38.51), Filled));
  standin::RoutingOrder old = Routing.Orders().back();
  WaitOnLine(kDay);
  KnowPositions();
  old.event += 100;
  Routing.Send(standin::OrderReport(old) + standin::TradeList(old));
  HearAnother();
  EXPECT_EQ(CloseAtLast(), kHeld);
}

// Another program changes an order of which no list has told. The position has its fill since then.
TEST_F(ClosingDays, CloseNoMoreThanIsHeldThoughAnUnknownOrderHasTradedBefore) {
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(kHeld, 38.51), Filled));
  constexpr int64_t kOther = 4711;
  const Moment past = standin::Now() - 3 * kDay;
  Routing.Report({.ticker = "PETR4",
                  .price = 30,
                  .quantity = 500,
                  .filled = 100,
                  .status = PartlyFilled,
                  .execType = 5,
                  .created = past,
                  .localId = kOther,
                  .event = 1'000,
                  .trades = {{.price = 30, .quantity = 100, .time = past, .id = "E"}}});
  ASSERT_TRUE(TradingHost::Heard(kOther, PartlyFilled));
  EXPECT_EQ(CloseAtLast(), kHeld);
}

// Set before the host starts, and for good: each test has a process of its own.
struct TShortPatience {
  TShortPatience() { TRoteamentoAccount::HistoryPatience = std::chrono::milliseconds(200); }
};
class ClosingWithoutHistories : TShortPatience, public ClosingDays {};

// The list that would say so got lost, too: the server is asked again.
TEST_F(ClosingWithoutHistories, ClosesAPositionWhoseOrderHasNotArrived) {
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(kHeld, 38.51), Filled));
  const int64_t id = SendUnheard([] {
    int64_t closing = 0;
    EXPECT_TRUE(WaitFor([&] { return (closing = Close()) > 0; }));
    return closing;
  });
  SetPatience(std::chrono::milliseconds(200));
  TRoteamentoBasicPosition::AnswerTime = std::chrono::milliseconds(100);
  Routing.Misbehave({.lostHistories = 2});
  Routing.DropLine();
  EXPECT_TRUE(TradingHost::Heard(id, NotCreated));
  EXPECT_EQ(CloseAtLast(), kHeld);
}

// The line was lost over midnight. Only the list of the day before tells of the fill: no positions come.
TEST_F(ClosingDays, CloseNoMoreThanIsHeldThoughAnOrderWasFilledYesterday) {
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(kHeld, 38.51), Filled));
  const TConnectorSendOrder profit{1, kAccount, kPetr, u"order password", 2, 2, 40, 0, 100};
  ASSERT_TRUE(TradingHost::Heard(SendOrder(&profit), New));
  TRoteamentoBasicPosition::AnswerTime = std::chrono::milliseconds(100);
  Routing.Misbehave({.silentPositions = true});
  LoseLine(kDay, [&] { Change(1, kMinute, Filled); });
  EXPECT_EQ(CloseAtLast(), kHeld - 100);
}

// Where orders are valid for a day only, and nothing but the closing kind tells of them.
class ClosingWithinTheDay : public ClosingDays {
 protected:
  ClosingWithinTheDay() : ClosingDays({0}) {}
};

TEST_F(ClosingWithinTheDay, ClosesAPositionOnceThoughTheHostStartsAgain) {
  const std::string closing = BuyAndClose();
  for (const bool isKilled : {false, true, true}) {
    Restart(kMinute, isKilled);
    EXPECT_LT(Close(), 0) << isKilled;
  }
  ASSERT_TRUE(Routing.CancelOrder(closing));
  EXPECT_EQ(CloseAtLast(), kHeld);
}

// The user has it again after the next start, and the order still rests.
TEST_F(ClosingWithinTheDay, ClosesAPositionOnceThoughItsAccountWasWithdrawnMeanwhile) {
  const std::string closing = BuyAndClose();
  Routing.Send(standin::BrokerMessage(
      1000, 1,
      test::Short("ACC2") + test::Short("TESTER") + test::Bytes(uint8_t{1}, uint8_t{1}, uint8_t{1})));
  ASSERT_TRUE(WaitFor([] {
    TConnectorAccountIdentifierOut account{};
    return GetAccountCount() == 1 && GetAccounts(0, 0, 1, &account) == 1 && account.AccountID[3] == u'2';
  }));
  Restart(kMinute);
  EXPECT_LT(Close(), 0);
  ASSERT_TRUE(Routing.CancelOrder(closing));
  EXPECT_EQ(CloseAtLast(), kHeld);
}

// It is killed as soon as its order has left, which may have got lost on its way.
TEST_F(ClosingWithinTheDay, ClosesAPositionOnceThoughTheHostIsKilledBehindItsOrder) {
  const std::string path = test::HomeFolder() + "/roteamento/1000_ACC1.closing";
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(kHeld, 38.51), Filled));
  for (const bool hasArrived : {true, false}) {
    SCOPED_TRACE(hasArrived);
    std::promise<void> killed;  // what others would still write then is never written
    platform::PostTask(g_nFilesThreadID, [wait = killed.get_future().share()] { wait.wait(); });
    const int64_t id = SendUnheard([] {
      int64_t closing = 0;
      EXPECT_TRUE(WaitFor([&] { return (closing = Close()) > 0; }));
      return closing;
    });
    const std::string kept = platform::ReadWholeFile(path);
    killed.set_value();
    ASSERT_EQ(DLLFinalize(), BX_OK);
    std::filesystem::remove_all(test::HomeFolder() + "/roteamento");
    platform::CreateFolders(test::HomeFolder() + "/roteamento");
    platform::WriteWholeFile(path, kept);
    if (hasArrived) {
      standin::RoutingOrder order = Unheard(standin::Now());
      order.side = 2;
      Routing.Add(order);
    } else {
      SetPatience(std::chrono::milliseconds(1));
    }
    StartHost();
    KnowPositions();
    if (hasArrived) {
      EXPECT_LT(Close(), 0);
      ASSERT_TRUE(Routing.CancelOrder(Routing.Orders().back().clOrdId));
      ASSERT_TRUE(TradingHost::Heard(id, Cancelled));
    } else {
      EXPECT_TRUE(TradingHost::Heard(id, NotCreated));
      EXPECT_EQ(CloseAtLast(), kHeld);
    }
  }
}

// The clock was a day ahead when that order left, and the server had not told its time yet.
TEST_F(ClosingWithinTheDay, ClosesAPositionThoughItsLostOrderBearsADateToCome) {
  ASSERT_EQ(DLLFinalize(), BX_OK);
  Market.Misbehave({.silentOn = "B"});
  Routing.Misbehave({.silentClock = true});
  standin::SetClock(standin::Now() - kDay);
  StartHost();
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(kHeld, 38.51), Filled));
  const int64_t id = SendUnheard([] {
    int64_t closing = 0;
    EXPECT_TRUE(WaitFor([&] { return (closing = Close()) > 0; }));
    return closing;
  });
  Routing.Misbehave({});
  SetPatience(std::chrono::milliseconds(1));
  Restart(kMinute, true);
  EXPECT_TRUE(TradingHost::Heard(id, NotCreated));
  EXPECT_EQ(CloseAtLast(), kHeld);
}

// Whatever happens in between, on the next day too. Only orders that close it sell.
TEST_F(ClosingWithinTheDay, SellsNoMoreThanIsHeldHoweverOftenTheHostIsKilled) {
  SCOPED_TRACE(fmt::format("KESTRO_SEED={}", test::Seed()));
  std::mt19937_64 random(test::Seed());
  const auto pick = [&](size_t count) { return random() % count; };
  const auto openSales = [&] {
    std::vector<standin::RoutingOrder> open = Routing.OpenOrders();
    std::erase_if(open, [](const standin::RoutingOrder& order) { return order.side == 1; });
    return open;
  };
  const std::string folder = test::HomeFolder() + "/roteamento", kept = test::HomeFolder() + "/kept";
  const auto kill = [&] {
    std::filesystem::copy(folder, kept, std::filesystem::copy_options::recursive);
    ASSERT_EQ(DLLFinalize(), BX_OK);
    std::filesystem::remove_all(folder);
    std::filesystem::rename(kept, folder);
    if (pick(3) == 0) {
      for (standin::RoutingOrder order : openSales()) {
        order.status = Expired;
        order.closed = ++order.updated;
        Routing.Add(order);
      }
      standin::SetClock(standin::Now() + kDay);
    }
    StartHost();
    if (pick(3) != 0) KnowPositions();
  };
  SetPatience(std::chrono::milliseconds(300));
  for (int step = 0; step < 30; ++step) {
    const std::vector<standin::RoutingOrder> sales = openSales();
    const size_t before = Routing.Requests().size(), what = pick(8);
    Routing.Plan({.answer = OrderPlan::Accept});  // none is left over
    if (what == 0) {
      Routing.PlanNext({});
      const int64_t id = Buy(kHeld, 38.51);
      if (id > 0) WaitFor([id] { return TradingHost::Count(id, Filled) > 0; }, std::chrono::seconds(1));
    } else if (what <= 3) {
      constexpr OrderPlan::Answer kAnswers[] = {OrderPlan::Accept, OrderPlan::Ignore, OrderPlan::DropLine};
      Routing.PlanNext({.answer = kAnswers[pick(3)]});
      const int64_t id = Close();
      ASSERT_TRUE(id < 0 || WaitFor([&] {  // it is there, or the line was lost before
                    return Routing.Requests().size() > before || TradingHost::Count(id, NotCreated) > 0;
                  }));
    } else if (what == 4) {
      Routing.DropLine();
    } else if (what == 5 && !sales.empty()) {
      pick(2) == 0 ? Routing.CancelOrder(sales[0].clOrdId) : Routing.FillOrder(sales[0].clOrdId, 100, 38.5);
    } else if (what >= 6) {
      kill();
    }
    int64_t left = 0;
    for (const standin::RoutingOrder& order : Routing.Orders())
      left += order.side == 1 ? order.filled : -(order.closed != 0 ? order.filled : order.quantity);
    ASSERT_GE(left, 0) << "after step " << step;
  }
}

// ---- Clocks that differ

// Orders are of the day of the server that has them, whatever that of the market data says.
class ClocksApart : public ClosingDays, public testing::WithParamInterface<Moment> {
 protected:
  ClocksApart() {
    Market.ShiftClock(GetParam());
    SetPatience(std::chrono::milliseconds(1));
  }
};
INSTANTIATE_TEST_SUITE_P(ClocksApart, ClocksApart, testing::Values(-kDay, kDay));

TEST_P(ClocksApart, TakeNoOpenOrderForLost) {
  Routing.PlanNext({.answer = OrderPlan::DropLine});
  const int64_t id = Buy(200, 38.51);
  EXPECT_TRUE(TradingHost::Heard(id, New));
  EXPECT_EQ(TradingHost::Count(id, NotCreated), 0u);
}

TEST_P(ClocksApart, CloseAPositionOnce) {
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(kHeld, 38.51), Filled));
  Routing.PlanNext({.answer = OrderPlan::DropLine});
  EXPECT_EQ(CloseAtLast(), kHeld);
  const size_t sums = Routing.ReceivedRequests(7).size();
  KnowToday(sums + 1);
  HearAnother();
  KnowPositions();
  EXPECT_LT(Close(), 0);
}

// ---- A broker whose day ends with that of universal time, at nine in the evening where the servers are

class CoinDays : public TradingDays {
 protected:
  static constexpr Moment kMidnight = kDay + standin::kTimeZone * kMinute;
  CoinDays() : TradingDays(kMidnight + 10 * kMinute, {.id = 88, .usesUTC = true}) {}

  int64_t Buy(int64_t quantity) {
    const TConnectorSendOrder order{1, {0, 88, u"ACC1", nullptr, 0}, kPetr, u"p", 2, 1, 38.5, 0, quantity};
    return SendOrder(&order);
  }
};

TEST_F(CoinDays, GoByUniversalTime) {
  const int64_t open = Buy(200);
  ASSERT_TRUE(TradingHost::Heard(open, New));
  const int64_t unheard = SendUnheard([&] { return Buy(300); });
  LoseLine(kHour, [&] {
    Change(0, kMinute, Filled);
    Routing.Add(Unheard(Clock()));
    Change(1, kMinute, Filled);
  });
  for (const int64_t id : {open, unheard}) {
    EXPECT_TRUE(TradingHost::Heard(id, Filled));
    EXPECT_EQ(TradingHost::Count(id, NotCreated), 0u);
  }
  EXPECT_TRUE(HasOrders(0, {open, unheard}));

  // A new session has them too.
  ASSERT_EQ(DLLFinalize(), BX_OK);
  TradingHost::Forget();
  const size_t sums = Routing.ReceivedRequests(7).size();
  StartHost();
  KnowToday(sums + 1);
  EXPECT_TRUE(HasOrders(0, {open, unheard}));

  // Its midnight tells nothing anew, nor does that of the servers.
  ASSERT_TRUE(TradingHost::Heard(open, Filled));
  const size_t told = TradingHost::Orders(open).size();
  const int64_t local = WaitOnLine(3 * kHour);
  WaitOnLine(21 * kHour);
  EXPECT_EQ(TradingHost::Orders(open).size(), told);
  EXPECT_TRUE(HasOrders(1, {open, unheard, local}));
}

// ---- Requests without an answer

class TradingWithoutHistories : TShortPatience, public TradingDays {};

TEST_F(TradingWithoutHistories, HasOtherDaysThoughOneNeverComes) {
  // Those of today and of the days before: no replay runs.
  ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(4).size() == 2; }));
  Routing.Misbehave({.lostHistories = 1});
  EXPECT_EQ(OrdersOf(5), std::vector<int64_t>{BX_WAITING_SERVER});
  EXPECT_TRUE(HasOrders(2, {}));
}

// What could not be read is asked for again, after a pause.
TEST_F(TradingWithoutHistories, HasADayOnceAllItsOrdersCouldBeRead) {
  constexpr int64_t kId = 4711;
  const std::vector<int64_t> waiting{BX_WAITING_SERVER};
  const Moment past = standin::Now() - 2 * kDay;
  Routing.Add({.status = Cancelled, .created = past, .updated = past, .closed = past, .localId = kId});
  Routing.Misbehave({.cutHistories = true});
  const size_t before = Routing.ReceivedRequests(4).size();
  std::vector<int64_t> orders;
  EXPECT_TRUE(WaitFor([&] {
    orders = OrdersOf(2);
    return orders != waiting || Routing.ReceivedRequests(4).size() >= before + 2;
  }));
  EXPECT_EQ(orders, waiting);
  Routing.Misbehave({});
  EXPECT_TRUE(HasOrders(2, {kId}));
}

// The days of a long absence are asked for in pieces.
TEST_F(TradingWithoutHistories, TellsNoEndBeforeItHasAllDays) {
  constexpr int64_t kUntilCancelled = 4711;
  Routing.Report({.validity = 1, .localId = kUntilCancelled});
  ASSERT_TRUE(TradingHost::Heard(kUntilCancelled, New));
  const int64_t id = BuyUnheard(200);
  LoseLine(9 * kDay, [&] {
    Routing.Add(Unheard(standin::Now()));
    Change(0, kMinute, Filled);
    Change(1, kMinute, Filled);
    Routing.Misbehave({.lostHistories = 1});
  });
  EXPECT_TRUE(TradingHost::Heard(id, Filled));
  EXPECT_EQ(TradingHost::Count(id, NotCreated), 0u);
  EXPECT_TRUE(TradingHost::Heard(kUntilCancelled, Filled));
}

// Reports wait for such a list, but not as long as other requests do.
struct TShortRestoring {
  TShortRestoring() { TRoteamentoAccount::RestoringPatience = std::chrono::milliseconds(200); }
};
class TradingWithLateLists : TShortRestoring, public TradingDays {};

TEST_F(TradingWithLateLists, HearsOfFillsThoughTheListOfAllOrdersNeverComes) {
  const int64_t id = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  Routing.Misbehave({.silentHistories = true});
  SendSum();
  Routing.FillOrder(Routing.Orders().back().clOrdId, 200, 38.5);
  EXPECT_TRUE(TradingHost::Heard(id, Filled));
}

// It repairs what was wrong when it was asked for, and nothing that was told since then.
TEST_F(TradingWithLateLists, TakesTheListOfAllOrdersWheneverItComes) {
  const int64_t open = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(open, New));
  const standin::RoutingOrder order = Routing.Orders().back();
  standin::RoutingOrder wrong = order;
  wrong.status = Cancelled;
  wrong.closed = ++wrong.updated;
  Routing.Send(standin::OrderReport(wrong));
  ASSERT_TRUE(TradingHost::Heard(open, Cancelled));
  Routing.Misbehave({.silentHistories = true});
  SendSum();
  const std::string request = Routing.ReceivedRequests(4).back().substr(6, 8);
  Routing.Plan({});
  const int64_t listed = Buy(300, 38.51);
  ASSERT_TRUE(TradingHost::Heard(listed, Filled));
  standin::RoutingOrder before = Routing.Orders().back();  // at the same moment
  before.status = New;
  before.filled = before.closed = 0;
  before.trades = {};
  const int64_t unlisted = Buy(400, 38.51);
  ASSERT_TRUE(TradingHost::Heard(unlisted, Filled));
  Routing.Send(standin::OrderReport(order, 3, true) + standin::OrderReport(before, 3, true) +
               standin::BrokerMessage(1000, 10, "\4ACC1" + std::string(2, '\0') + request));
  HearAnother();
  EXPECT_EQ(test::ReadOrder(open).status, New);
  for (const int64_t id : {listed, unlisted}) EXPECT_EQ(test::ReadOrder(id).status, Filled) << id;
}

TEST_F(TradingWithLateLists, TellsNoOrderAgainThoughTheListOfAllComesLate) {
  Routing.Plan({});
  const int64_t id = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, Filled));
  const standin::RoutingOrder order = Routing.Orders().back();
  HearAnother();
  const size_t told = TradingHost::Orders(id).size();
  Routing.Misbehave({.silentHistories = true});
  SendSum();
  const std::string request = Routing.ReceivedRequests(4).back().substr(6, 8);
  HearAnother();  // held back until nobody waits for the list any more
  for (const char* const list : {"late", "once more"}) {
    Routing.Send(standin::OrderReport(order, 3, true) + standin::TradeList(order) +
                 standin::BrokerMessage(1000, 10, "\4ACC1" + std::string(2, '\0') + request));
    HearAnother();
    EXPECT_EQ(TradingHost::Orders(id).size(), told) << list;
  }
}

}  // namespace
}  // namespace kestro
