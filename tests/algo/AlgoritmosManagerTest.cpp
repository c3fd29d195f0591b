/*
 * Checks how the manager of algorithm tasks and care orders passes the server's reports to the
 * store of their account and then tells subscribers. Reports are posted as window messages that
 * own a record, and the test world is settled before anything is checked. TTestStore keeps one
 * task and one care order and logs the histories it is told to request; TTestSubscriber logs what
 * it hears. The second test drives such a store by connection states, logins and new days. The
 * third works on a care order alone, without any manager.
 */
#include "algo/AlgoritmosManagerU.h"
#include "algo/VellundTaskU.h"
#include "core/WindowMessages.h"
#include "routing/client/KrellHistoriesU.h"
#include "routing/manager/ManagerWorld.h"

namespace kestro {
namespace {

using test::kBroker;
using test::kPetr;
using test::RunOnThread;

// The smallest task that can be built: its own figures are all zero, so what the tests read comes
// from the base class. Copy keeps the present record in m_LastCopy, and a change counts as open as
// long as that is filled.
struct TTestTask final : TVellundTask {
  int64_t OpenQtd() const override { return 0; }
  int64_t RemainingQtd() const override { return 0; }
  double FilledQtd() const override { return 0; }
  int64_t Quantity() const override { return 0; }
  double FinancialTotal() const override { return 0; }
  uint8_t TaskStrategy() const override { return 0; }
  double AveragePrice() const override { return 0; }
  double Progress() const override { return 0; }
  void NewMessageResult(const KrellVellundResultRec&) override {}
  bool Copy() override {
    m_LastCopy = AsRecord();
    return true;
  }
  bool IsChanging() const { return m_LastCopy.has_value(); }
};

// Keeps one task.
struct TTestStore final : IAlgoritmosAccountManager {
  // A full report carries a status as well, so it goes on through ApplyTaskStatus. The definition
  // has to be there first, because the status takes its assets and total quantities from it.
  TVellundTask* ApplyTaskFull(const TTaskRec& record) override {
    task.UpdateTaskFull(record);
    return ApplyTaskStatus(record);
  }
  TVellundTask* ApplyTaskStatus(const TTaskRec& record) override {
    task.UpdateTaskResp(record);
    return &task;
  }
  bool ApplyTaskHistory(const KrellTaskHistoryListRec& history) override {
    return !history.lstTaskToday.empty();
  }
  TVellundCareOrder* ApplyCareFull(const TCareRec& record) override {
    care.UpdateCareFull(record);
    return &care;
  }
  TVellundCareOrder* ApplyCareStatus(const TCareRec& record) override {
    care.UpdateCareResp(record);
    return &care;
  }
  bool ApplyCareHistory(const KrellTaskHistoryListRec&) override { return true; }
  TResultOwner NewMessageResult(const KrellVellundResultRec&) override { return {&task}; }
  // Claims one id, -7, by which the test for histories finds the account through its store.
  bool HasMessage(TMessageID id) const override { return id == TMessageID{-7}; }
  void DateChanged() override { ++days; }
  void RequestTaskHistory(TDateTime start) override { asked.push_back("tasks " + std::to_string(start)); }
  void RequestCareHistory(TDateTime start) override { asked.push_back("cares " + std::to_string(start)); }
  void ClearRequests() override { asked.clear(); }
  TVellundTask* GetTaskByID(int64_t id, int64_t) override {
    return id == task.Info().nTaskID ? &task : nullptr;
  }
  TVellundCareOrder* GetCareByID(int64_t id) override { return id == care.Info().nCareID ? &care : nullptr; }

  TTestTask task;
  TVellundCareOrder care{TCareRec{}};
  int days = 0;
  std::vector<std::string> asked;
};

// Both interfaces write into the one list, told, so its order shows how task and care notices
// follow one another. When set to throw, NotifyTaskChange does so before it logs, which leaves
// told empty.
struct TTestSubscriber final : IAlgoritmosNotifiable, ICareOrderNotifiable {
  void NotifyTaskChange(TCorretora&, TRoteamentoAccount& account, TVellundTask&) override {
    if (throws) throw std::runtime_error("no");
    told.push_back("task " + account.AccountID());
  }
  void NotifyTaskListChange(TCorretora&, TRoteamentoAccount&) override { told.push_back("tasks"); }
  void NotifyTaskEventListChange(TCorretora&, TRoteamentoAccount&, TVellundTask& task) override {
    told.push_back("events " + std::to_string(task.Events().size()));
  }
  void NotifyCareChange(TCorretora&, TRoteamentoAccount&, TVellundCareOrder&) override {
    told.push_back("care");
  }
  void NotifyCareListChange(TCorretora&, TRoteamentoAccount&) override { told.push_back("cares"); }

  std::vector<std::string> told;
  bool throws = false;
};

// A spread of two legs, 500 PETR4 bought and 500 PETR3 sold, with the same executed quantity on
// both and an average price for each.
TTaskRec Pair(int64_t executed, double bought, double sold) {
  TTaskRec task{.nCorretoraID = kBroker, .strAccountID = "ACC1", .nTaskID = 12};
  task.ttType = TAlgoTaskType::ttSpread;
  task.Definition = TSpreadRec{
      .lstAssets = {{.AssetID = kPetr, .nTotalQuantity = 500, .bosSide = TKrellOrderSide::Buy},
                    {.AssetID = {"PETR3", 'B', 0}, .nTotalQuantity = 500, .bosSide = TKrellOrderSide::Sell}}};
  // As the server tells it: the ticker alone.
  task.Status =
      TVellundResp{.ctsStatus = TVellundTaskStatus::ctsWorking, .lstAssets = std::vector<TResponseAsset>(2)};
  task.Status->lstAssets[0].nExecutedQtd = task.Status->lstAssets[1].nExecutedQtd = executed;
  task.Status->lstAssets[0].dAveragePrice = bought;
  task.Status->lstAssets[1].dAveragePrice = sold;
  return task;
}

TEST(AlgoritmosManager, BringsReportsToTheStoreOfTheirAccount) {
  RunOnThread([] {
    test::TManagerWorld world;
    world.LogIn();
    TAlgoritmosManager manager;
    TTestStore store;
    TTestSubscriber broken, subscriber;
    broken.throws = true;
    manager.SetAccountManager(kBroker, "ACC1", &store);
    manager.AddAlgoritmosSubscriber(&subscriber);
    manager.AddAlgoritmosSubscriber(&broken);
    manager.AddCareOrderSubscriber(&subscriber);
    // Posts the record, whose ownership goes with the message, and settles the world so that the
    // next line sees the outcome.
    const auto report = [&](uint32_t message, auto record) {
      SafePostMessage(manager.GetHandle(), message, std::make_unique<decltype(record)>(std::move(record)));
      world.Settle();
    };

    report(WM_VELLUND_TASK_FULL_RETURN, Pair(0, 0, 0));
    broken.throws = false;  // has been taken out
    TTaskRec status = Pair(100, 10.0, 10.5);
    // A status comes without its definition; the task has to keep the one from the full report.
    status.Definition = {};
    report(WM_VELLUND_TASK_RESULT_RETURN, status);
    // 100 sold at 10.5 less 100 bought at 10.0 gives 50.
    EXPECT_DOUBLE_EQ(store.task.PnL(), 50);
    EXPECT_EQ(store.task.AssetStatus()[0].AssetID, kPetr) << "as the definition has it";
    EXPECT_EQ(store.task.AssetStatus()[0].nTotalQuantity, 500);
    EXPECT_EQ(store.task.GetTickersStr(false, "|", false), "PETR4|PETR3");
    TTaskRec edited = Pair(0, 0, 0);
    std::get<TSpreadRec>(edited.Definition).lstAssets[0].nTotalQuantity = 700;
    edited.strSenha = std::string("pw");
    // Goes to the task directly, past the manager and ApplyTaskStatus. So the new quantity of 700
    // is taken over while the 100 executed stay, though the record's own status says 0, and no
    // subscriber hears of it.
    store.task.UpdateTaskFull(edited);
    EXPECT_TRUE(store.task.AsRecord().strSenha.empty());
    EXPECT_EQ(store.task.AssetStatus()[0].nTotalQuantity, 700);
    EXPECT_EQ(store.task.AssetStatus()[0].nExecutedQtd, 100);
    EXPECT_NE(store.task.AsFilterableStr().find("ACC1 Ana Broker"), std::string::npos);

    report(WM_VELLUND_TASK_EVENT, AlgoTaskEventListDesc{.nBrokerID = kBroker,
                                                        .strAccountID = "ACC1",
                                                        .nTaskID = 12,
                                                        .lstEvents = std::vector<AlgoTaskEventDesc>(2)});
    report(WM_VELLUND_CARE_FULL_RETURN,
           TCareRec{.nBrokerID = kBroker, .strSenderAccID = "ACC1", .nCareID = 33, .nQtd = 400});
    // This status leaves out the care id and the total quantity; 33 and 400 must survive from the
    // full report and not be overwritten with zero.
    report(WM_VELLUND_CARE_RESULT_RETURN, TCareRec{.nBrokerID = kBroker,
                                                   .strSenderAccID = "ACC1",
                                                   .ccsStatus = TCareOrderStatus::ccsExecuting,
                                                   .nQtdExec = 100,
                                                   .dAvgPrice = 38.5});
    const TCareRec care = store.care.AsRecord();
    EXPECT_EQ(care.nCareID, 33);
    EXPECT_EQ(care.nQtd, 400) << "a status does not tell it";
    EXPECT_EQ(care.nQtdExec, 100);
    EXPECT_EQ(care.dAvgPrice, 38.5);
    EXPECT_EQ(care.ccsStatus, TCareOrderStatus::ccsExecuting);
    report(WM_VELLUND_TASK_HISTORY_RETURN,
           KrellTaskHistoryListRec{.nBrokerID = kBroker, .strAccountID = "ACC1", .lstTaskToday = {status}});
    // Six notices for six reports, in the order in which they were posted; the direct update above
    // added none.
    EXPECT_EQ(subscriber.told,
              (std::vector<std::string>{"task ACC1", "task ACC1", "events 2", "care", "care", "tasks"}));
    EXPECT_TRUE(broken.told.empty());

    // What belongs to nobody here changes nothing.
    status.strAccountID = "ACC2";
    // No store is set for ACC2, and none for broker 5 below, so the count of notices stays at six.
    report(WM_VELLUND_TASK_RESULT_RETURN, status);
    report(WM_VELLUND_CARE_HISTORY_RETURN,
           KrellTaskHistoryListRec{.nBrokerID = TBrokerID{5}, .strAccountID = "X"});
    EXPECT_EQ(subscriber.told.size(), 6u);

    EXPECT_TRUE(store.task.AddTaskChange(edited));
    EXPECT_TRUE(store.task.IsChanging());
    report(WM_VELLUND_TASK_FULL_RETURN, edited);
    EXPECT_FALSE(store.task.IsChanging()) << "the server has told it whole";

    manager.DateChanged(true);
    manager.DateChanged(false);
    EXPECT_EQ(store.days, 1);
  });
}

// Whichever comes first, and again on each new day.
TEST(AlgoritmosManager, LetsAccountsAskForTheirHistoriesOnceTheyAndTheServiceAreThere) {
  RunOnThread([] {
    test::TManagerWorld world;
    CreateAlgoritmosManager();
    auto& manager = static_cast<TAlgoritmosManager&>(*g_AlgoritmosManager.load());
    TTestStore store;
    manager.SetAccountManager(kBroker, "ACC1", &store);
    const auto report = [&](TBrokerConnectionState state) {
      SafePostMessage(world.Manager->GetHandle(), WM_VELLUND_CONNECTION_STATE, IdValue(kBroker),
                      static_cast<int64_t>(state));
      world.Settle();
    };
    // Counts the requests and empties the list in one go, so that the next check sees new ones
    // alone. Two stand for one account: its tasks and its care orders.
    const auto taken = [&] { return std::exchange(store.asked, {}).size(); };
    report(TBrokerConnectionState::hcsBrokerConnected);
    EXPECT_EQ(taken(), 0u) << "nobody knows the account";
    world.LogIn();
    ASSERT_EQ(store.asked.size(), 2u);
    EXPECT_EQ(store.asked.front(), "tasks " + std::to_string(0.0));
    taken();
    TCorretora& broker = *world.Manager->GetCorretoraByID(kBroker);
    broker.DateChanged();
    EXPECT_EQ(taken(), 2u);
    EXPECT_EQ(broker.GetAccountByMessageID(TMessageID{-7}, TOrderEventStatus::Accepted), world.Account());
    // The store is set before the account is defined; the definition then sets off the requests,
    // since the service is up.
    manager.SetAccountManager(kBroker, "ACC2", &store);
    broker.UpdateAccountDefinition({.strContaID = "ACC2", .bValid = true});
    EXPECT_EQ(taken(), 2u);
    // The same store serves both accounts. Left in place, ACC2 would add two requests of its own
    // to the counts below.
    manager.SetAccountManager(kBroker, "ACC2", nullptr);

    report(TBrokerConnectionState::hcsBrokerConnecting);
    report(TBrokerConnectionState::hcsBrokerConnected);
    EXPECT_EQ(store.asked.size(), 2u);
    // Empties the feed, so that the one removal counted below comes from this disconnection.
    world.Feed.Take();
    report(TBrokerConnectionState::hcsDisconnected);
    EXPECT_TRUE(store.asked.empty()) << "nobody will answer";
    EXPECT_EQ(world.Feed.Sent<TTaskHistoryRequest>(WM_VELLUND_REMOVE_HISTORY_REQUEST).size(), 1u);
    // An account that becomes known while the service is down asks for nothing. Its store is taken
    // away again so that ACC1 alone is counted afterwards.
    manager.SetAccountManager(kBroker, "ACC3", &store);
    broker.UpdateAccountDefinition({.strContaID = "ACC3", .bValid = true});
    manager.SetAccountManager(kBroker, "ACC3", nullptr);
    broker.DateChanged();
    EXPECT_EQ(taken(), 0u) << "the service is still missing";

    broker.ChangeConnectionState(TBrokerConnectionState::hcsDisconnected, 0);
    report(TBrokerConnectionState::hcsConnected);
    broker.ChangeConnectionState(TBrokerConnectionState::hcsBrokerConnected, 0);
    EXPECT_EQ(taken(), 2u) << "what was asked before the connection came up is forgotten";
    DestroyAlgoritmosManager();
  });
}

TEST(AlgoritmosManager, ShowsAChangeOfACareOrderUntilItIsRefused) {
  TVellundCareOrder care(TCareRec{
      .nMessageID = TMessageID{1}, .ccsStatus = TCareOrderStatus::ccsAccepted, .nQtd = 400, .dPrice = 38.5});
  const auto result = [&care](int64_t message, TOrderEventStatus code) {
    care.NewMessageResult({.nMessageID = TMessageID{message}, .ResultCode = code, .strMessage = "no"});
  };
  EXPECT_FALSE(care.UndoChange());
  // Two changes are open at once, a new quantity under id 2 and a cancellation under id 3. The
  // refusal of 2 leaves the shown change standing while the later 3 is open; the refusal of 3
  // undoes both.
  ASSERT_TRUE(care.AddCareChange({.nMessageID = TMessageID{2}, .nQtd = 500, .dPrice = 39}));
  ASSERT_TRUE(care.AddCareChange({.nMessageID = TMessageID{3}, .bCancel = true}));
  result(2, TOrderEventStatus::RejectedBroker);
  result(3, TOrderEventStatus::SentToBroker);
  EXPECT_EQ(care.Info().ccsStatus, TCareOrderStatus::ccsPendingCancel);
  EXPECT_EQ(care.Info().nQtd, 400);
  EXPECT_EQ(care.Info().nNewQtd, 500);
  // A report arrives while the cancellation is still open. The undo must bring back what the
  // server said last, 100 executed, and not the state from before the change.
  care.UpdateCareResp({.ccsStatus = TCareOrderStatus::ccsExecuting, .nQtdExec = 100});
  result(3, TOrderEventStatus::RejectedBroker);
  EXPECT_EQ(care.Info().nNewQtd, 0);
  EXPECT_EQ(care.Info().ccsStatus, TCareOrderStatus::ccsExecuting);
  EXPECT_EQ(care.Info().nQtdExec, 100) << "it was executed all the same";
  EXPECT_NE(care.AsFilterableStr().find(" 400 38,5 "), std::string::npos);

  // A cancelled order is finished and takes no more changes.
  care.UpdateCareFull({.ccsStatus = TCareOrderStatus::ccsCanceled});
  EXPECT_FALSE(care.AddCareChange({.nQtd = 500}));
}

// The form in which the decoder posts it.
TEST(AlgoritmosManager, LetsTheHostHearOfTheStateOfTheService) {
  RunOnThread([] {
    test::TManagerWorld world;
    world.LogIn();
    // Drops the states that the host heard during the login, so that just the two posted below are
    // compared.
    world.Host.States.clear();
    for (const auto state :
         {TBrokerConnectionState::hcsBrokerConnecting, TBrokerConnectionState::hcsBrokerConnected})
      SafePostMessage(world.Manager->GetHandle(), WM_VELLUND_CONNECTION_STATE, IdValue(kBroker),
                      static_cast<int64_t>(state));
    world.Settle();
    EXPECT_EQ(world.Host.States, (std::vector<int32_t>{4, 5}));
  });
}

}  // namespace
}  // namespace kestro
