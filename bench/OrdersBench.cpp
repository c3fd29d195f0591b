// What an order and its reports cost in an account that has many.

#include <benchmark/benchmark.h>

#include <memory>
#include <string>

#include "BenchHome.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "support/IdleDataFeed.h"
#include "support/IdleRouting.h"

namespace kestro {
namespace {

// A clock that stands still, so that a run does not depend on the time of day. The times in the
// reports count from the same value.
struct TClock final : test::TIdleRoutingEvents {
  TDateTime ServerClock(bool) const override { return 45'000.5; }
};

// An account with a day of orders behind it. Send plays the host that places an order, and Report
// plays the broker that answers it. The counters at the end give each order and each event a
// number of its own.
class TDay {
 public:
  explicit TDay(int64_t orders) {
    // The account is built and used with these globals in place, so they are set before it and
    // cleared after it is gone.
    g_ExchangeManager = &m_Exchanges;
    g_RoutingEvents = &m_Clock;
    m_Account = std::make_unique<TRoteamentoAccount>(m_Broker, "4711", "Ana", TUserType::utOwner, uint8_t{1},
                                                     std::vector<uint8_t>{});
    m_Account->Init();
    // The earlier orders are all filled, so the argument sets how many closed orders the account
    // holds when the measurement starts.
    for (int64_t i = 0; i < orders; ++i) Report(Send(), TKrellOrderStatus::Filled);
  }
  ~TDay() {
    m_Account.reset();
    g_RoutingEvents = nullptr;
    g_ExchangeManager = nullptr;
  }

  TLocalOrderID Send() {
    KrellNewOrderRec order{.nMessageID = m_Broker.GetNewMessageID({}, 0),
                           .nKestroID = TLocalOrderID{++m_nLast}};
    order.AssetID = {"PETR4", 'B', 0};
    order.dPrice = 30;
    order.nQtd = 100;
    order.TipoOrdem = TKrellOrderType::Limit;
    order.Side = TKrellOrderSide::Buy;
    benchmark::DoNotOptimize(m_Account->AddOrderMessage(order, m_strError));
    return order.nKestroID;
  }
  void Report(TLocalOrderID id, TKrellOrderStatus status) {
    KrellOrderRec report;
    if (status == TKrellOrderStatus::Filled) {
      report.nCumQtd = 100;
      report.sAvgPrice = 30;
      // Each event moves the time by 1e-8 of a day, 0.864 milliseconds. The counter goes up
      // further down, so in the first report the execution is at 45,000.5 and the update one step
      // later.
      report.lstTrade = {
          {.dtDate = 45'000.5 + static_cast<double>(m_nEvent) * 1e-8, .dPrice = 30, .nQtd = 100}};
    }
    report.AssetID = {"PETR4", 'B', 0};
    // Derived from the local id, so that repeated reports of one order carry the same name.
    report.strClOrdID = "ORDER-" + IdToStr(id);
    report.nKestroID = id;
    report.dPrice = 30;
    report.nQtd = 100;
    report.Status = status;
    report.nEventID = ++m_nEvent;
    report.dtLastUpdate = 45'000.5 + static_cast<double>(m_nEvent) * 1e-8;
    // Stays zero while the status leaves the order open.
    report.dtCloseDate = IsClosedStatus(status) ? report.dtLastUpdate : 0;
    m_Account->NewOrderFull(report);
  }

 private:
  TExchangeManager m_Exchanges;
  TClock m_Clock;
  test::TIdleAccountBroker m_Broker;
  std::unique_ptr<TRoteamentoAccount> m_Account;
  std::string m_strError;
  int64_t m_nLast = 0, m_nEvent = 0;
};

// From the call of the broker to the order that it sends.
void AccountNewOrder(benchmark::State& state) {
  TDay day(state.range(0));
  for (auto _ : state) day.Send();
}
// The account grows while it is measured, from 0 to 20,000 orders or from 100,000 to 120,000. The
// fixed number of iterations keeps that growth the same in each run.
BENCHMARK(AccountNewOrder)->Arg(0)->Arg(100'000)->Iterations(20'000);

// Here the account does not grow. One order gets report after report with a new event number and
// time, while the executed quantity keeps its default, as Report fills it in for filled orders
// alone.
void AccountOrderReport(benchmark::State& state) {
  TDay day(state.range(0));
  const TLocalOrderID id = day.Send();
  for (auto _ : state) day.Report(id, TKrellOrderStatus::PartiallyFilled);
}
BENCHMARK(AccountOrderReport)->Arg(0)->Arg(100'000)->Iterations(20'000);

// The order, its execution and the position that follows.
void AccountFilledOrder(benchmark::State& state) {
  TDay day(state.range(0));
  // Each order buys 100 and none sells, so the bought quantity goes on growing.
  for (auto _ : state) day.Report(day.Send(), TKrellOrderStatus::Filled);
}
BENCHMARK(AccountFilledOrder)->Arg(0)->Arg(100'000)->Iterations(20'000);

// From the routing manager's call to the request that the routing client gets.
void BrokerSendOrder(benchmark::State& state) {
  TExchangeManager exchanges;
  TClock clock;
  struct TFeed final : test::TIdleDataFeed {
  } feed;
  g_ExchangeManager = &exchanges;
  g_RoutingEvents = &clock;
  g_DataFeeder = &feed;
  {
    // The inner block ends the broker's life before the globals are cleared.
    TCorretora broker(TBrokerID{3});
    // The setup matches the order below: a permission for limit orders, a connected broker and a
    // valid account with the same number.
    const BrokerPermissionRec stocks{.arOrderType = {TKrellOrderType::Limit}};
    broker.UpdateBrokerDefinition({.strNome = "Broker", .lstPermission = {stocks}});
    broker.ChangeConnectionState(TBrokerConnectionState::hcsBrokerConnected, 3);
    broker.UpdateAccountDefinition({.strContaID = "4711", .bValid = true, .pcCurrency = 1});
    const SendOrderRec order{.AccDesc = TAccountDescription::Create(TBrokerID{3}, "4711"),
                             .AssetID = {"PETR4", 'B', 0},
                             .dPrice = 30,
                             .dStopPrice = -1,
                             .nQtd = 100,
                             .TipoOrdem = TKrellOrderType::Limit,
                             .Side = TKrellOrderSide::Buy};
    std::string message;
    for (auto _ : state) {
      // A refusal would measure something else, so it ends the run with the broker's message.
      if (!broker.SendOrder(order, message)) state.SkipWithError(message.c_str());
    }
  }
  g_DataFeeder = nullptr;
  g_RoutingEvents = nullptr;
  g_ExchangeManager = nullptr;
}
BENCHMARK(BrokerSendOrder)->Iterations(20'000);

}  // namespace
}  // namespace kestro
