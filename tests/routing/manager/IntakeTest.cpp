/*
 * Loads the manager's intake from several threads and checks that the outcome does not depend on
 * how records pile up. They go in through the SafeAdd methods, wait in queues that wake the
 * manager with a posted message, and are applied while Settle runs. RandomDay writes a repeatable
 * stream of order signals, Hand feeds them in, and StatesOf turns the result into text, so that a
 * run applied one by one can be compared with a crowded one. The last test sends messages with
 * empty records or none.
 */
#include <array>
#include <filesystem>
#include <map>
#include <random>
#include <thread>

#include "records/BackOfficeRecords.h"
#include "records/RecordText.h"
#include "records/RiskRecords.h"
#include "records/SubAccountRecords.h"
#include "routing/manager/ManagerMessages.h"
#include "routing/manager/ManagerWorld.h"
#include "routing/manager/RoutingQueues.h"

namespace kestro {
namespace {

using test::kBroker;
using test::TManagerWorld;

// Four threads hand over records of every kind while the manager is at work, and more than it gets to before
// it ends.
TEST(RoutingIntake, TakesRecordsOfEveryKindFromManyThreads) {
  test::RunOnThread([] {
    constexpr int kThreads = 4, kRecords = 100'000;
    TManagerWorld world;
    world.LogIn(kBroker, {"ACC1", "ACC2"});
    std::atomic<int> running = kThreads;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      // The thread number is copied because the loop changes it; the rest may be referred to, as
      // all threads are joined before it ends.
      threads.emplace_back([&, thread] {
        TRoteamentoManager& manager = *world.Manager;
        IRoteamentoManager& intake = manager;
        for (int i = 0; i < kRecords; ++i) {
          switch (i % 24) {
            case 0: {
              KrellOrderRec order;
              order.nBrokerID = kBroker;
              order.strAccountID = "ACC1";
              // A report comes every 24 rounds and the number changes every 4,800, so up to 200
              // reports share an order and each thread makes 21 orders, 0 to 20. The last one ends
              // with i = 99,984, the largest multiple of 24 below 100,000.
              order.strClOrdID = std::to_string(thread) + "/" + std::to_string(i / 4'800);
              order.nEventID = i;
              order.nKestroID = TLocalOrderID::None;
              order.nMessageID = TMessageID::None;
              order.dtLastUpdate = 45'000 + i / 86'400.0;
              intake.SafeAddFullOrder(order);
              break;
            }
            case 1:
              intake.SafeAddOrderResult({.nBrokerID = kBroker, .nMessageID = TMessageID{i}});
              break;
            case 2:
              // Here i must be 2 past a multiple of both 24 and 1,000, that is of 3,000: 2, 3,002
              // and so on up to 99,002, or 34 times per thread.
              if (i % 1'000 == 2) intake.SafeAddOrderHistory({.nBrokerID = kBroker, .strAccountID = "ACC2"});
              break;
            case 3:
              intake.SafeAddOrderChecksum({.nBrokerID = kBroker, .strAccount = "ACC2"});
              break;
            case 4:
              intake.SafeAddFullStrategy({});
              break;
            case 5:
              intake.SafeAddStrategyOrder({});
              break;
            case 6:
              intake.SafeAddOCOStrategyModification({});
              break;
            case 7:
              intake.SafeAddActiveStrategies({}, 0);
              break;
            case 8:
              intake.SafeAddOpenPosition({});
              break;
            case 9:
              intake.SafeAddDailyPosition({});
              break;
            case 10:
              if (i % 1'000 == 10) intake.SafeAddPositionFull({.nBrokerID = kBroker, .strAccountID = "ACC1"});
              break;
            case 11:
              intake.SafeAddAccountPositionList({});
              break;
            case 12:
              if (i % 1'000 == 12) intake.SafeAddAccountDesc(kBroker, {.strContaID = "ACC1", .bValid = true});
              break;
            case 13:
              intake.SafeAddSubAccountResultCode({});
              break;
            case 14:
              intake.SafeAddRealTimeMargin({});
              break;
            case 15:
              intake.SafeAddRealTimeBalance({});
              break;
            case 16:
              intake.SafeAddBackofficeAccountDescription(kBroker, {});
              break;
            case 17:
              intake.SafeAddBackOfficeAccountLeverages(kBroker, {});
              break;
            case 18:
              intake.SafeAddBackOfficeAccountExposure(kBroker, {});
              break;
            case 19:
              intake.SafeAddBackOfficeCindralExtrato(kBroker, {{}, {}});
              break;
            case 20:
              intake.SafeAddBackOfficeTags(kBroker, {});
              break;
            case 21:
              intake.SafeAddPositionMode(kBroker, {});
              break;
            case 22:
              intake.SafeAddFinancialBalanceResult({});
              break;
            default:
              intake.SafeAddTesouroUserTitles({});
              break;
          }
        }
        --running;
      });
    }
    // Settling comes before joining, so that the manager works through the queues while the
    // threads still fill them.
    world.Settle([&] { return running == 0; });
    for (std::thread& thread : threads) thread.join();
    // The newest report of each order is what is left of it.
    world.Settle([&] { return world.HasAppliedOrders(); });
    const TRoteamentoOrder* const order = world.Manager->GetOrder("3/20", TLocalOrderID::None);
    ASSERT_TRUE(order);
    EXPECT_EQ(order->LastEventID(), 99'984);
    // No Settle follows, so the world is taken down while these may still be waiting.
    for (int i = 0; i < 1'000; ++i) world.Manager->SafeAddOpenPosition({});
  });
}

TEST(RoutingIntake, PostsOnceForABurstAndKeepsTheOrder) {
  test::RunOnThread([] {
    size_t posts = 0;
    // The handler only counts and takes nothing out of the queue, so all 1,200 signals are still
    // there afterwards. Nothing reads the queue during the burst, and one post must do for all of
    // them.
    platform::Window window([&](platform::Message&) { ++posts; });
    TRoutingQueues queues(window.Id());
    for (int64_t i = 0; i < 1'200; ++i)
      queues.OrderSignals.Send({KrellOrderHistoryChecksumRec{.nChecksum = static_cast<uint32_t>(i)}});
    platform::Message message;
    while (platform::PeekMessage(message)) platform::DispatchMessage(message);
    EXPECT_EQ(posts, 1u);
    for (uint32_t i = 0; i < 1'200; ++i)
      ASSERT_EQ(std::get<KrellOrderHistoryChecksumRec>(*queues.OrderSignals.Get()->Signal).nChecksum, i);
    EXPECT_FALSE(queues.OrderSignals.Get());
  });
}

// ---- Leaving out reports

using TStates = std::map<std::string, std::string>;

// Writes out each of today's orders as text under its ClOrdID, so that two runs compare with ==.
// Orders with the same ClOrdID would fall into one entry. A difference in a field that is not
// listed here goes unnoticed.
TStates StatesOf(TRoteamentoAccount& account) {
  TStates states;
  for (const TRoteamentoOrder& order : account.OrdersToday().Orders()) {
    states[order.ClOrdID()] =
        RecordText(order.Status(), " ", order.TradedQtd(), " ", order.LeavesQtd(), " ", order.Price(), " ",
                   order.Qtd(), " ", order.LastEventID(), " ", order.MessageID(), " ", order.KestroID(), " ",
                   order.ExecutionList().size(), " ", order.Closing(), " ", order.ChangingPrice(), " ",
                   order.MessageResult(), " ", order.TextMessage(), " ", order.LastQueueEvent(), " ",
                   DateTimeToMs(order.CloseDate()));
  }
  return states;
}

// A day of one account: orders that are accepted, changed, filled bit by bit, refused; some reports come late
// or twice.
std::vector<TOrderSignal> RandomDay(const std::string& account, uint32_t seed) {
  // The engine's sequence is fixed by the standard, so a seed gives the same day in each run. The
  // remainder is used in place of a standard distribution, whose results may differ between
  // libraries.
  std::mt19937 random(seed);
  const auto pick = [&](int count) { return static_cast<int>(random() % static_cast<uint32_t>(count)); };
  std::vector<KrellOrderRec> orders;
  std::vector<TOrderSignal> day;
  for (int64_t event = 1; event <= 4'000; ++event) {
    // Events 1 to 40 each open an order; the other 3,960 act on these.
    if (orders.size() < 40) {
      KrellNewOrderRec order;
      order.nBrokerID = kBroker;
      order.strAccountID = account;
      order.AssetID = test::kPetr;
      // Seed 1 gives the ids 1000 to 1039 and message ids 1500 to 1539, seed 2 gives 2000 to 2039
      // and 2500 to 2539, so the two accounts never share one.
      order.nKestroID =
          TLocalOrderID{static_cast<int64_t>(seed) * 1'000 + static_cast<int64_t>(orders.size())};
      order.nMessageID = TMessageID{IdValue(order.nKestroID) + 500};
      order.dPrice = 30;
      // Far more than the day has events, so fills of one each never complete an order.
      order.nQtd = 1'000'000;
      orders.push_back(TManagerWorld::ReportOf(order, TKrellOrderStatus::New, 0, event));
      day.emplace_back(orders.back());
      continue;
    }
    // pick(4) is 0 about once in four, so order 0 gets some three quarters of the events. This is
    // a reference: each change stays for later reports, while the day receives copies.
    KrellOrderRec& order = orders[static_cast<size_t>(pick(4) ? 0 : pick(40))];  // one of them trades a lot
    order.nEventID = event;
    order.dtLastUpdate = 45'000.5 + static_cast<double>(event) / 86'400;
    // Cases 0 to 3 take one number each, fills the remaining eight of 12. A continue skips the
    // report at the end, since those cases have put in their own signal.
    switch (pick(12)) {
      case 0:
        order.dPrice += 1;
        order.ExecType = TKrellExecType::Replace;
        break;
      case 1:
        day.emplace_back(
            KrellMessageResultRec{.nBrokerID = kBroker,
                                  .nMessageID = order.nMessageID,
                                  .ResultCode = TOrderEventStatus{static_cast<uint8_t>(pick(11))},
                                  .strMessage = "r" + std::to_string(event),
                                  .strClOrdID = order.strClOrdID});
        continue;
      case 2: {
        KrellOrderHistoryListRec page;
        page.nBrokerID = kBroker;
        page.strAccountID = account;
        page.lstOrderToday = {order};
        page.ResultType = TReportEndType::Partial;
        day.emplace_back(std::move(page));
        continue;
      }
      case 3: {  // an old report once more
        KrellOrderRec late = order;
        // Only the copy goes back in time: at event 1,000 it bears 950, a time 50 seconds earlier
        // and no traded quantity. If it were applied over the newer state, the fills would vanish
        // from the result.
        late.nEventID -= 50;
        late.dtLastUpdate -= 50.0 / 86'400;
        late.nCumQtd = 0;
        day.emplace_back(std::move(late));
        continue;
      }
      default:
        order.ExecType = TKrellExecType::Trade;
        order.Status = TKrellOrderStatus::PartiallyFilled;
        order.nCumQtd += 1;
        order.nLeavesQtd -= 1;
        order.octClosing = pick(3) ? TKrellClosingType::Unknown : TKrellClosingType::PartialClosing;
        // Trades are never cleared, so each later report holds all of the order's fills so far.
        // That is what lets an earlier one be left out without losing an execution.
        order.lstTrade.push_back({.dtDate = order.dtLastUpdate, .dPrice = 30, .nQtd = 1});
    }
    day.emplace_back(order);
  }
  return day;
}

// Handles the three kinds RandomDay makes; a signal of another kind would be dropped without
// notice.
void Hand(IRoteamentoManager& intake, const TOrderSignal& signal) {
  if (const auto* const report = std::get_if<KrellOrderRec>(&signal)) intake.SafeAddFullOrder(*report);
  if (const auto* const result = std::get_if<KrellMessageResultRec>(&signal))
    intake.SafeAddOrderResult(*result);
  if (const auto* const page = std::get_if<KrellOrderHistoryListRec>(&signal))
    intake.SafeAddOrderHistory(*page);
}

TEST(RoutingIntake, LeavesOutOnlyReportsThatMakeNoDifference) {
  test::RunOnThread([] {
    const std::vector<std::string> accounts = {"ACC1", "ACC2"};
    const std::array days = {RandomDay("ACC1", 1), RandomDay("ACC2", 2)};
    // Plays a day in a fresh world and returns the states of both accounts. They are plain text,
    // so they outlive the world, which ends here.
    const auto statesAfter = [&](auto&& play) {
      std::filesystem::remove_all(test::HomeFolder() + "/roteamento");  // the day has not been yet
      TManagerWorld world;
      world.LogIn(kBroker, accounts);
      play(world);
      world.Settle([&] { return world.HasAppliedOrders(); });
      return std::pair(StatesOf(*world.Account("ACC1")), StatesOf(*world.Account("ACC2")));
    };
    const auto expected = statesAfter([&](TManagerWorld& world) {
      for (const auto& day : days) {
        // Waiting after each signal keeps the queue from holding two at once, so nothing can be
        // left out and this run is the measure.
        for (const TOrderSignal& signal : day) {
          Hand(*world.Manager, signal);
          while (!world.HasAppliedOrders()) continue;  // each on its own
        }
      }
    });
    // Without this, two empty results would compare as equal.
    ASSERT_EQ(expected.first.size(), 40u);
    size_t told = 0;
    const auto merged = statesAfter([&](TManagerWorld& world) {
      std::atomic<int> running = 2;
      std::vector<std::thread> threads;
      for (const auto& day : days) {
        // One thread per account: the signals of an account keep their order while the two
        // accounts mix.
        threads.emplace_back([&] {
          for (const TOrderSignal& signal : day) Hand(*world.Manager, signal);
          --running;
        });
      }
      world.Settle([&] { return running == 0; });
      for (std::thread& thread : threads) thread.join();
      world.Settle([&] { return world.HasAppliedOrders(); });
      // Read here because the world and its host are gone once statesAfter returns.
      told = world.Host.Orders.size();
    });
    EXPECT_EQ(merged, expected);
    EXPECT_GT(told, 0u);
  });
}

// Of many fills that wait only the last is applied.
TEST(RoutingIntake, AppliesOnlyTheLastOfManyFills) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    KrellNewOrderRec order;
    order.nBrokerID = kBroker;
    order.strAccountID = "ACC1";
    order.nKestroID = TLocalOrderID{1};
    order.nQtd = 1'000;
    // Nothing settles in this loop, so all 500 reports wait together. Report i says that i are
    // traded in total; the last alone gives 500, and the host must hear of one order change, not
    // 500.
    for (int64_t i = 1; i <= 500; ++i) {
      KrellOrderRec report = TManagerWorld::ReportOf(order, TKrellOrderStatus::PartiallyFilled, i, i);
      report.ExecType = TKrellExecType::Trade;
      world.Manager->SafeAddFullOrder(std::move(report));
    }
    world.Settle();
    ASSERT_EQ(world.Host.Orders.size(), 1u);
    EXPECT_EQ(world.Host.Orders[0].nTradedQtd, 500);
  });
}

// ---- Every message, once with a record that says nothing and once without any

template <uint32_t... kMessages>
void ReportAll(TManagerWorld& world) {
  (world.Report<kMessages>(TBrokerID{77}, {}), ...);
}

TEST(RoutingIntake, SurvivesEveryMessageWithAndWithoutItsRecord) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    ReportAll<
        WM_KRELL_TRADE_HISTORY_RETURN, WM_KRELL_TRADE_CHECKSUM_RETURN, WM_KRELL_EVENT_HISTORY_RETURN,
        WM_KRELL_BROKER_DESC, WM_LOGIN_BROKER_LIST, WM_KRELL_ACCOUNT_LIST, WM_KRELL_GHP_LIST,
        WM_KRELL_GHP_UPDATE, WM_KRELL_RISK_INFO, WM_KRELL_RISK_SUMMARY, WM_KRELL_TEXT_MESSAGE,
        WM_KRELL_DISABLE_LANG_ROBOTS_MESSAGE, WM_KRELL_CONNECTION_STATE, WM_OCO_STRATEGY_CONNECTION_STATE,
        WM_KRELL_AUTH_RESULT, WM_KRELL_PASSWORD_CHANGE_RETURN, WM_KRELL_RESULT_RESET_PASSWORD, WM_KRELL_ALIVE,
        WM_OCO_STRATEGY_POSITION_RETURN, WM_KRELL_SUBACCOUNT_LIST_RETURN,
        WM_KRELL_SUBACCOUNT_PLAN_LIST_RETURN, WM_KRELL_SUBACCOUNT_ASSETCLASS, WM_KRELL_SUBACCOUNT_PNLBLOCK,
        WM_KRELL_SUBACCOUNT_GROUP_LIST_RETURN, WM_KRELL_SUBACCOUNT_ASSETRISK,
        WM_KRELL_SUBACCOUNT_PLAN_PREFIX_RETURN, WM_KRELL_SUBACCOUNT_ASSETLIST,
        WM_KRELL_SUBACCOUNT_BROKERAGE_RETURN, WM_KRELL_SUBACCOUNT_PROPINFO_RETURN, WM_KRELL_SUBACCOUNT_LOSSES,
        WM_KRELL_RISK_ACCOUNT_RETURN, WM_KRELL_RISK_GROUP_RETURN, WM_KRELL_RISK_INFO_MARGEM,
        WM_KRELL_RISK_LIMITS_RESULT, WM_KRELL_BACKOFFICE_MESSAGE_RESULT, WM_KRELL_BACKOFFICE_DESC,
        WM_KRELL_BACKOFFICE_NOTAS_LIST_RETURN, WM_KRELL_BACKOFFICE_NOTAS_RETURN,
        WM_KRELL_BACKOFFICE_EXTRATO_CC_RETURN, WM_KRELL_BACKOFFICE_PROVENTOS_RETURN,
        WM_KRELL_BACKOFFICE_CORRETAGEM_RETURN, WM_PERFORMANCE_HISTORY_RESULT, WM_PERFORMANCE_UPDATE_RESULT,
        WM_PERFORMANCE_HISTORY_CLEAR, WM_PERFORMANCE_HISTORY_PROGRESS, WM_SIMRESETACCOUNT_RESULT,
        WM_TESOURO_CONNECTION_STATE, WM_TESOURO_RESULT_RETURN, WM_TESOURO_INFO, WM_TESOURO_USERORDER,
        WM_TESOURO_USERORDER_LIST, WM_TESOURO_MARKET_RETURN, WM_TESOURO_AVAILABLE_TITLES_RETURN,
        WM_KRELL_ORDER_CONFIRMATION, WM_BACKOFFICE_RLP_CONFIRMATION>(world);
    world.Settle();
    EXPECT_FALSE(world.Account());  // the list of brokers was empty
    world.LogIn();
    // These 900 numbers, 1,200 to 2,099, go out bare: whatever the manager handles among them must
    // cope with a missing record.
    for (uint32_t message = 1'200; message < 2'100; ++message)
      SafePostMessage(world.Manager->GetHandle(), message);
    world.Settle();
    EXPECT_TRUE(world.Account());
    // An order that is still accepted shows that the manager works on after all that.
    const TRoutingGuard guard(g_RoutingLock);
    EXPECT_TRUE(world.Manager->SendOrder(world.Order()));
  });
}

}  // namespace
}  // namespace kestro
