// A program that enters and closes without pause, for weeks. It is killed at any moment, starts again on the
// same day, the next one or after a weekend, and loses its line. Orders that close never sell more than was
// bought, and in the end it gets out.
//
// KESTRO_SEED repeats what the market does; KESTRO_WEEKS makes it longer.
#include <cstdlib>
#include <map>
#include <random>
#include <thread>

#include "api/HostProgram.h"
#include "api/TradingScene.h"

namespace kestro {
namespace {

using standin::Moment;
using standin::OrderPlan;
using standin::RoutingOrder;
using test::WaitFor;

uint64_t Setting(const char* name, uint64_t otherwise) {
  const char* const text = std::getenv(name);
  return text ? std::strtoull(text, nullptr, 10) : otherwise;
}

class ClosingWeeks : public testing::Test {
 protected:
  static constexpr Moment kMinute = 60'000, kHour = 60 * kMinute, kDay = 24 * kHour;

  ClosingWeeks() {
    standin::TrustTestAuthority();
    standin::SetClock(standin::Now() / kDay * kDay + 10 * kHour);
    m_Routing.Plan({.answer = OrderPlan::Accept});
  }
  ~ClosingWeeks() override { standin::SetClock(0); }

  size_t Below(size_t limit) { return m_Random() % limit; }
  bool OneIn(size_t count) { return Below(count) == 0; }

  // Servers that number all events, those of positions alone, or none.
  standin::RoutingBroker Broker() {
    const size_t events = Below(3);
    return {.numbersEvents = events == 2,
            .numbersPositions = events > 0,
            .validities = m_IsForDay ? std::vector<uint8_t>{0} : std::vector<uint8_t>{0, 1},
            .accounts = {{.id = "ACC1", .subAccounts = {"S1"}}, {.id = "ACC2"}}};
  }

  void Start() {
    const size_t logins = m_Routing.Logins();
    m_Program.emplace(KESTRO_CLOSING_HOST, test::HomeFolder() + "/host",
                      std::array{m_Login.Port(), m_Market.Port(), m_Routing.Port()});
    if (OneIn(4)) return;  // some are killed while they start
    ASSERT_TRUE(WaitFor([&] { return m_Routing.Logins() > logins; }));
  }
  void End() {
    if (!OneIn(4)) m_Program->Say(fmt::format("die {}", Below(3000)));
    TradeOne();
    m_Program.reset();
  }
  // The clock jumps, and the program hears of it when there is one.
  void GoTo(Moment time) {
    standin::SetClock(time);
    m_Market.SendClock();
    m_Routing.SendClock();
  }

  // ---- The market

  // One account is short of one ticker.
  static bool IsClosing(const RoutingOrder& order) {
    return (order.side == 1) == (order.account == "ACC2" && order.ticker == "VALE3");
  }
  void TradeOne() {
    const std::vector<RoutingOrder> open = m_Routing.OpenOrders();
    if (open.empty()) return;
    const RoutingOrder& order = open[Below(open.size())];
    const int64_t left = order.quantity - order.filled;
    OneIn(3) ? m_Routing.CancelOrder(order.clOrdId)
             : m_Routing.FillOrder(order.clOrdId, OneIn(2) ? left : std::min<int64_t>(left, 100), 38.5);
  }
  void Trade() {
    const size_t action = Below(300);
    if (action < 250) {
      if (OneIn(6)) TradeOne();  // orders rest for a while
    } else if (action < 280) {
      m_Routing.Tell(OneIn(2) ? standin::PositionsTold::BehindFills : standin::PositionsTold::WhenAsked);
    } else if (action < 290) {
      m_Routing.TellPositions(1 + Below(5));
    } else if (action < 298) {
      m_Routing.PlanNext({.answer = OneIn(5) ? OrderPlan::Ignore : OrderPlan::Refuse});
    } else {
      LoseLine();
    }
  }
  // The market goes on, perhaps until the program is back.
  void LoseLine() {
    const size_t logins = m_Routing.Logins();
    OneIn(2) ? m_Routing.PlanNext({.answer = OrderPlan::DropLine}) : m_Routing.DropLine();
    if (OneIn(3)) return;
    const auto isBack = [&] {
      TradeOne();
      return m_Routing.Logins() > logins;
    };
    WaitFor(isBack, std::chrono::seconds(3));
  }
  // Most orders end with their day.
  void Sleep(Moment days) {
    std::string forgotten;  // no list names it any more
    for (const RoutingOrder& order : m_Routing.OpenOrders()) {
      if (!m_IsForDay && IsClosing(order) && !OneIn(4)) continue;
      m_Routing.CancelOrder(order.clOrdId);
      if (IsClosing(order)) forgotten = order.clOrdId;
    }
    m_Routing.Misbehave({.forgotten = forgotten});
    GoTo((standin::Now() / kDay + days) * kDay + 9 * kHour);
  }

  // ---- What is held: what closing orders have left of it, and what they leave once all that rest are filled

  std::map<std::string, int64_t> Held(bool areRestingFilled) const {
    std::map<std::string, int64_t> held;
    for (const RoutingOrder& order : m_Routing.Orders()) {
      const int64_t closed = areRestingFilled && order.closed == 0 ? order.quantity : order.filled;
      held[fmt::format("{} {} {}", order.account, order.subAccount, order.ticker)] +=
          IsClosing(order) ? -closed : order.filled;
    }
    std::erase_if(held, [](const auto& each) { return each.second == 0; });
    return held;
  }
  void Check() const {
    for (const auto& [place, left] : Held(true)) ASSERT_GT(left, 0) << place;
  }
  void GetOut() {
    m_Routing.Plan({.answer = OrderPlan::Accept});
    m_Routing.Tell(standin::PositionsTold::BehindFills);
    m_Routing.TellPositions();
    m_Program->Say("out");
    const auto isOut = [&] {
      for (const RoutingOrder& order : m_Routing.OpenOrders()) {
        IsClosing(order) ? m_Routing.FillOrder(order.clOrdId, order.quantity - order.filled, 38.5)
                         : m_Routing.CancelOrder(order.clOrdId);
      }
      return Held(false).empty();
    };
    EXPECT_TRUE(WaitFor(isOut, std::chrono::seconds(60))) << testing::PrintToString(Held(false));
    Check();
  }

  const uint64_t m_nSeed = Setting("KESTRO_SEED", std::random_device()());
  std::mt19937_64 m_Random{m_nSeed};
  const bool m_IsForDay = OneIn(2);  // the broker has no orders that are valid until they are cancelled
  standin::Server m_Login{standin::InfoServer(standin::LoginAccepted())};
  standin::MarketDataServer m_Market;
  standin::RoutingServer m_Routing{{Broker()}};
  std::optional<test::HostProgram> m_Program;
};

TEST_F(ClosingWeeks, SellWhatIsHeld) {
  SCOPED_TRACE(fmt::format("KESTRO_SEED={}", m_nSeed));
  for (uint64_t week = Setting("KESTRO_WEEKS", 1); week > 0; --week) {
    for (int day = 1; day <= 5; ++day) {
      for (size_t lives = 1 + Below(2); lives > 0; --lives) {
        if (!m_Program) {
          ASSERT_NO_FATAL_FAILURE(Start());
        }
        if (OneIn(4)) GoTo((standin::Now() / kDay + 1) * kDay - 100);  // over midnight
        for (size_t times = 50 + Below(100); times > 0; --times) {
          Trade();
          ASSERT_NO_FATAL_FAILURE(Check());
          std::this_thread::sleep_for(std::chrono::microseconds(Below(2000)));
        }
        if (lives > 1 || OneIn(2)) End();
        GoTo(standin::Now() + kMinute);
      }
      if (day < 5) Sleep(1);
    }
    if (!m_Program) {
      ASSERT_NO_FATAL_FAILURE(Start());
    }
    ASSERT_NO_FATAL_FAILURE(GetOut());
    m_Program.reset();
    Sleep(3);
  }
}

}  // namespace
}  // namespace kestro
