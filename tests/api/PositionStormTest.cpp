// Hosts that enter, take profit, close and reverse without pause, while the server fills and cancels, tells
// of positions when it likes, and lines and programs come and go. Nothing closes more than is held.
//
// KESTRO_SEED repeats a run as far as threads allow it; KESTRO_ROUNDS makes it longer. KESTRO_EVENTS=2 has
// the server number all events, 1 those of positions alone, 0 none: then order and quantities have to tell
// what a position contains. KESTRO_PATIENCE is for how many ms the two may be apart before that is in doubt.
#include <fmt/format.h>

#include <map>

#include "api/ExportFrameU.h"
#include "api/RoutingExportU.h"
#include "api/Storm.h"
#include "api/TradingScene.h"
#include "core/MessageDigest5.h"
#include "records/OrderRequestRecords.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/manager/RoteamentoManagerU.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using standin::PositionsTold;
using test::Seed;
using test::Setting;
using test::TradingHost;
using test::TRandom;
using test::WaitFor;

constexpr const char16_t* kPassword = u"order password";
constexpr uint8_t kUntilCancelled = 1;  // only orders that close a position are valid so long

// What hosts hold.
struct TPlace {
  const char16_t *Account, *SubAccount, *Ticker;

  TConnectorAccountIdentifier AccountID() const { return {0, 1000, Account, SubAccount, 0}; }
  TConnectorAssetIdentifier AssetID() const { return {0, Ticker, u"B", 0}; }
  std::string ToString() const {
    return fmt::format("{} {} {}", TextFromHost(Account), TextFromHost(SubAccount), TextFromHost(Ticker));
  }
  bool Is(const std::string& account, const std::string& subAccount, const std::string& ticker) const {
    return fmt::format("{} {} {}", account, subAccount, ticker) == ToString();
  }
};
constexpr TPlace kPlaces[] = {
    {u"ACC1", u"", u"PETR4"}, {u"ACC1", u"", u"VALE3"}, {u"ACC1", u"S1", u"PETR4"}, {u"ACC2", u"", u"PETR4"}};

// What the server's book says of one place, step by step.
class TBook final {
 public:
  TBook(const std::vector<standin::BookStep>& steps, const TPlace& place) {
    for (size_t step = 1; step <= steps.size(); ++step) {
      const standin::BookStep& fill = steps[step - 1];
      const standin::RoutingPosition& position = fill.position;
      if (!place.Is(position.account, position.subAccount, position.ticker)) continue;
      m_Steps.push_back({step, position.Held(),
                         fmt::format("{} of order {}, event {}", fill.filled, fill.localId, position.event)});
    }
  }

  // Whether so much could be closed then.
  bool Covers(int64_t quantity, size_t from, size_t to) const {
    for (size_t i = At(from); i < m_Steps.size() && m_Steps[i].Step <= to; ++i) {
      const int64_t held = m_Steps[i].Held;
      if (quantity > 0 ? held >= quantity : held <= quantity) return true;
    }
    return false;
  }
  // The first step from `from` to `to` at which so much was held.
  std::optional<size_t> Find(int64_t held, size_t from, size_t to) const {
    for (size_t i = At(from); i < m_Steps.size() && m_Steps[i].Step <= to; ++i) {
      if (m_Steps[i].Held == held) return std::max(from, m_Steps[i].Step);
    }
    return std::nullopt;
  }
  std::string Story(size_t from, size_t to) const {
    constexpr size_t kBefore = 5;
    std::string story;
    const size_t first = At(from);
    for (size_t i = first - std::min(first, kBefore); i < m_Steps.size() && m_Steps[i].Step <= to; ++i) {
      story += fmt::format("\n {}{}: {} held, after {}", i < first ? "   " : " * ", m_Steps[i].Step,
                           m_Steps[i].Held, m_Steps[i].Reason);
    }
    return story;
  }

 private:
  struct TStep {
    size_t Step;
    int64_t Held;
    std::string Reason;
  };
  size_t At(size_t step) const {  // the last one until then
    const auto next = std::ranges::upper_bound(m_Steps, step, {}, &TStep::Step);
    return static_cast<size_t>(next - m_Steps.begin()) - 1;
  }

  std::vector<TStep> m_Steps{{0, 0, "nothing"}};
};

// An order that closes a position, or turns it round.
struct TClosing {
  const char* How;
  size_t Place;
  int64_t Times;  // the position
  size_t Told;    // how often the host had heard of orders when it asked
  int64_t ID;     // 0: it leaves later
  size_t Step;    // of the server's book when the call returned
};

// What a host has read with GetPositionV2.
struct TReading {
  size_t Place;
  int64_t Held;
  size_t Step;
};

class PositionStorm : test::TNoPatience, public test::TradingSession {
 protected:
  PositionStorm()
      : TradingSession({{.numbersEvents = NumbersOrders(),
                         .numbersPositions = Events() > 0,
                         .accounts = {{.id = "ACC1", .positions = 50, .subAccounts = {"S1"}},
                                      {.id = "ACC2", .positions = 150}}}}),
        m_Random(Seed()),
        m_HostRandom(Seed() + 1) {
    s_Storm = this;
    TFillsAhead::PositionTime = std::chrono::milliseconds(Patience());
    TFillsAhead::ReportTime = std::chrono::milliseconds(Patience() / 5);
    Routing.Plan({.answer = OrderPlan::Accept});
    // Without events nobody can know which fills the server had when it began with a list.
    if (NumbersOrders()) Routing.Misbehave({.listPause = std::chrono::milliseconds(m_Random.OneIn(2))});
    Follow();
  }

  static int64_t Events() { return Setting("KESTRO_EVENTS", static_cast<int64_t>(Seed() % 3)); }
  static bool NumbersOrders() { return Events() > 1; }
  static constexpr int64_t kUsualPatience = 10'000;
  static int64_t Patience() { return Setting("KESTRO_PATIENCE", kUsualPatience); }

  // ---- The host

  static void Follow() {
    EXPECT_EQ(SetOrderCallback(OnOrder), BX_OK);
    EXPECT_EQ(SetStateCallback(OnState), BX_OK);
  }
  static void KCALL OnOrder(TConnectorOrderIdentifier id) {
    const test::HostOrder order = test::ReadOrder(id.LocalOrderID);
    {
      const std::lock_guard lock(s_Storm->m_Mutex);
      s_Storm->m_Told.emplace_back(order.id, order.traded);
    }
    if (!s_Storm->m_bOver && s_Storm->m_HostRandom.OneIn(2)) s_Storm->Act(s_Storm->m_HostRandom);
  }
  static void KCALL OnState(int32_t type, int32_t value) {
    TradingHost::OnState(type, value);
    if (type != 1 || value != 5 || s_Storm->m_bOver) return;
    for (size_t place = 0; place < std::size(kPlaces); ++place) s_Storm->Close(place, s_Storm->m_HostRandom);
  }

  void Act(TRandom& random) {
    const auto place = static_cast<size_t>(random.Below(std::size(kPlaces)));
    switch (random.Below(10)) {
      case 0:
      case 1:
      case 2:
        return Enter(place, random.OneIn(3) ? 2 : 1, 100 * (1 + random.Below(5)));
      case 3:
        return TakeProfit(place, random);
      case 4:
        return Reverse(place);
      case 5:
        return CancelThenClose(place);
      case 6: {
        const TConnectorCancelOrders cancel{0, kPlaces[place].AccountID(), kPlaces[place].AssetID(),
                                            kPassword};
        SendCancelOrdersV2(&cancel);
        return Close(place, random);
      }
      default:
        return Close(place, random);
    }
  }

  void Enter(size_t place, uint8_t side, int64_t quantity) {
    constexpr size_t kMost = 20;
    if (Routing.OpenOrders().size() > kMost) return;
    const TConnectorSendOrder order{
        1, kPlaces[place].AccountID(), kPlaces[place].AssetID(), kPassword, 2, side, 38.5, 0, quantity};
    SendOrder(&order);
  }

  // By what the host believes to hold. Nothing when it knows of no position.
  std::optional<int64_t> ReadPosition(size_t place) {
    TConnectorTradingAccountPosition position{};
    position.AccountID = kPlaces[place].AccountID();
    position.AssetID = kPlaces[place].AssetID();
    const std::lock_guard lock(m_ReadMutex);
    if (GetPositionV2(&position) != BX_OK) return std::nullopt;
    m_Readings.push_back({place, position.OpenQuantity, Routing.BookSize()});
    return position.OpenQuantity;
  }
  void TakeProfit(size_t place, TRandom& random) {
    const int64_t held = ReadPosition(place).value_or(0);
    if (held != 0) Enter(place, held > 0 ? 2 : 1, random.OneIn(2) ? std::abs(held) : 100);
  }

  // ---- What has to fit the position

  template <class Send>
  void Record(const char* how, size_t place, int64_t times, Send&& send) {
    TClosing closing{how, place, times, 0, 0, 0};
    {
      const std::lock_guard lock(m_Mutex);
      closing.Told = m_Told.size();
    }
    closing.ID = send(kPlaces[place]);
    if (closing.ID < 0) return;
    closing.Step = Routing.BookSize();
    const std::lock_guard lock(m_Mutex);
    m_Closings.push_back(closing);
  }

  void Close(size_t place, TRandom& random) {
    const int form = *kPlaces[place].SubAccount ? 0 : random.Below(3);
    Record("close", place, 1, [form](const TPlace& what) {
      if (form == 1) return SendZeroPosition(what.Account, u"1000", what.Ticker, u"B", kPassword, 38.5);
      if (form == 2) return SendZeroPositionAtMarket(what.Account, u"1000", what.Ticker, u"B", kPassword);
      const TConnectorZeroPosition zero{0, what.AccountID(), what.AssetID(), kPassword, 38.5, 0};
      return SendZeroPositionV2(&zero);
    });
  }

  // The next two have no exports: programs that are built with the library use them.
  void Reverse(size_t place) {
    Record("reverse", place, 2, [](const TPlace& what) {
      return Export<int64_t>("PositionStorm.Reverse", [&]() -> int64_t {
        const TSessionLease session;
        const TRoutingModel model;
        const TRoteamentoOrder* const order =
            model->ReversePosition({.AccDesc = model.Account(what.AccountID()).GetAccountDescription(),
                                    .strSenha = TSecretText(MD5HexLower(TextFromHost(kPassword))),
                                    .AssetID = AssetArgument(what.Ticker, u"B"),
                                    .ostOrderSource = TOrderSourceType{99},
                                    .Strategy = TKrellTradeStrategy::Normal,
                                    .nParcQtd = -1});
        return order ? IdValue(order->KestroID()) : -1;
      });
    });
  }
  void CancelThenClose(size_t place) {
    Record("cancel and close", place, 1, [](const TPlace& what) {
      return Export<int64_t>("PositionStorm.CancelThenClose", [&]() -> int64_t {
        const TSessionLease session;
        const TRoutingModel model;
        TRoteamentoOrder* order = nullptr;
        const bool isDone =
            model->CancelThenZeroPosition({.AccDesc = model.Account(what.AccountID()).GetAccountDescription(),
                                           .AssetID = AssetArgument(what.Ticker, u"B"),
                                           .strPassword = TSecretText(MD5HexLower(TextFromHost(kPassword))),
                                           .ostOrderSource = TOrderSourceType{99},
                                           .Strategy = TKrellTradeStrategy::Normal,
                                           .nParcQtd = -1,
                                           .dPrice = 38.5,
                                           .btfValidity = TOrderValidity::GoodTillCancel,
                                           .bosSide = TKrellOrderSide::Unknown},
                                          order);
        return !isDone ? -1 : order ? IdValue(order->KestroID()) : 0;
      });
    });
  }

  // ---- The exchange

  void Trade() {
    const int action = m_Random.Below(1000);
    if (action < 850) {
      TradeOne();
    } else if (action < 900) {
      Tell(PositionsTold(m_Random.Below(3)));
    } else if (action < 960) {
      Routing.TellPositions(static_cast<size_t>(1 + m_Random.Below(5)));
    } else if (action < 970) {
      Routing.SendPositions(1000);
    } else if (action < 990) {
      Routing.PlanNext({.answer = m_Random.OneIn(5) ? OrderPlan::Ignore : OrderPlan::Refuse});
    } else if (m_Random.OneIn(5)) {
      Interrupt();
    }
  }

  // Without events nobody can know whether the first position after a login has a fill that is still to be
  // told.
  void Tell(PositionsTold when) {
    if (NumbersOrders() || when != PositionsTold::AheadOfFills) Routing.Tell(when);
  }

  // Closing orders first: the next one has to wait for them.
  void TradeOne() {
    std::vector<standin::RoutingOrder> open = Routing.OpenOrders();
    std::vector<standin::RoutingOrder> closing;
    std::ranges::copy_if(open, std::back_inserter(closing), [](const standin::RoutingOrder& order) {
      return order.validity == kUntilCancelled;
    });
    if (!closing.empty() && !m_Random.OneIn(3)) open = closing;
    if (open.empty()) return;
    const standin::RoutingOrder& order = m_Random.From(open);
    const int64_t left = order.quantity - order.filled;
    if (m_Random.OneIn(3)) {
      Routing.CancelOrder(order.clOrdId);
    } else {
      Routing.FillOrder(order.clOrdId, m_Random.OneIn(2) ? left : std::min<int64_t>(left, 100), 38.5);
    }
  }

  // The line is lost, perhaps behind an order, or the host's program starts again. The market goes on.
  void Interrupt() {
    const size_t logins = Routing.Logins();
    std::thread host;
    switch (m_Random.Below(3)) {
      case 0:
        host = std::thread([] {
          EXPECT_EQ(DLLFinalize(), BX_OK);
          StartHost();
          Follow();
        });
        break;
      case 1:
        Routing.PlanNext({.answer = OrderPlan::DropLine});
        break;
      default:
        Routing.DropLine();
    }
    const auto goOn = [&] {
      TradeOne();
      return Routing.Logins() > logins;
    };
    WaitFor(goOn, std::chrono::seconds(3));
    if (host.joinable()) host.join();
  }

  // Until all is sold that was ever bought. Of that the host hears by its orders alone.
  void GetOut() {
    Routing.Plan({});
    Routing.Tell(PositionsTold::WhenAsked);
    for (const standin::RoutingOrder& order : Routing.OpenOrders()) Routing.CancelOrder(order.clOrdId);
    for (size_t place = 0; place < std::size(kPlaces); ++place) {
      Routing.TellPositions();  // else nobody knows which fills they have
      const bool isOut = WaitFor(
          [&] {
            const std::vector<standin::BookStep> steps = Routing.Book();
            if (TBook(steps, kPlaces[place]).Find(0, steps.size(), steps.size())) return true;
            if (Patience() < kUsualPatience) Routing.TellPositions();
            Close(place, m_Random);
            return false;
          },
          std::chrono::seconds(40));  // a doubt may last until the server was asked, and ten seconds more
      const size_t now = Routing.BookSize();
      std::vector<std::string> reasons = TradingHost::Results();
      EXPECT_TRUE(isOut) << kPlaces[place].ToString() << ": " << (reasons.empty() ? "" : reasons.back())
                         << TBook(Routing.Book(), kPlaces[place]).Story(now, now);
    }
  }

  // ---- The comparison

  // The latest step that the host had heard of, each time.
  std::vector<size_t> ToldSteps(const std::vector<standin::BookStep>& steps) const {
    std::map<std::pair<int64_t, int64_t>, size_t> fills;
    for (size_t step = 1; step <= steps.size(); ++step)
      fills[{steps[step - 1].localId, steps[step - 1].filled}] = step;
    std::vector<size_t> told{0};
    for (const auto& order : m_Told) {
      const auto found = fills.find(order);
      told.push_back(std::max(told.back(), found == fills.end() ? 0 : found->second));
    }
    return told;
  }

  void CompareOrders(const std::vector<standin::BookStep>& steps) {
    const std::vector<size_t> told = ToldSteps(steps);
    for (const standin::OrderRequest& request : Routing.Requests()) {
      if (request.kind != standin::OrderRequest::New || request.validity != kUntilCancelled) continue;
      const auto waits = [&](const TClosing& each) {
        return each.ID == 0 && kPlaces[each.Place].Is(request.account, request.subAccount, request.ticker);
      };
      auto closing = std::ranges::find(m_Closings, request.localId, &TClosing::ID);
      if (closing == m_Closings.end()) closing = std::ranges::find_if(m_Closings, waits);
      ASSERT_NE(closing, m_Closings.end()) << "nobody has asked for " << request.localId;
      const size_t from = told[closing->Told], to = closing->ID == 0 ? request.step : closing->Step;
      const int64_t closed = request.side == 2 ? request.quantity : -request.quantity;
      const TBook book(steps, kPlaces[closing->Place]);
      const int64_t held = closed / closing->Times;
      // Less is closed where a part of it may be sold already: by an order that rests, or a fill in doubt.
      const bool fits = closed % closing->Times == 0 && book.Covers(held, from, to);
      EXPECT_TRUE(fits) << closing->How << ' ' << kPlaces[closing->Place].ToString() << ": order "
                        << request.localId << " sells " << closed << " between " << from << " and " << to
                        << book.Story(from, to);
      EXPECT_EQ(request.alike, 0u) << closing->How << ' ' << kPlaces[closing->Place].ToString() << ": order "
                                   << request.localId << " while another one closes the position";
      closing->ID = -1;  // asked once
    }
  }

  // They may be late, but never go back.
  void CompareReadings(const std::vector<standin::BookStep>& steps) {
    for (size_t place = 0; place < std::size(kPlaces); ++place) {
      const TBook book(steps, kPlaces[place]);
      size_t last = 0;
      for (const TReading& reading : m_Readings) {
        if (reading.Place != place) continue;
        const std::optional<size_t> found = book.Find(reading.Held, last, reading.Step);
        EXPECT_TRUE(found) << kPlaces[place].ToString() << ": " << reading.Held << " held between " << last
                           << " and " << reading.Step << '?' << book.Story(last, reading.Step);
        if (!found) break;
        last = *found;
      }
    }
  }

  static inline PositionStorm* s_Storm;
  TRandom m_Random, m_HostRandom;  // the second one of the callbacks
  std::atomic<bool> m_bOver{false};
  std::mutex m_Mutex, m_ReadMutex;
  std::vector<std::pair<int64_t, int64_t>> m_Told;  // an order, and how much of it was filled
  std::vector<TClosing> m_Closings;
  std::vector<TReading> m_Readings;
};

TEST_F(PositionStorm, SellsWhatIsHeld) {
  SCOPED_TRACE(fmt::format("KESTRO_SEED={}", Seed()));
  const auto act = [this](TRandom& random) {
    Act(random);
    ReadPosition(static_cast<size_t>(random.Below(std::size(kPlaces))));
    random.SleepBelow(1000);
  };
  test::RunStorm(500, m_bOver, act, [this] {
    Trade();
    m_Random.SleepBelow(2000);
  });
  GetOut();
  EXPECT_EQ(DLLFinalize(), BX_OK);
  const std::vector<standin::BookStep> steps = Routing.Book();
  CompareOrders(steps);
  CompareReadings(steps);
}

}  // namespace
}  // namespace kestro
