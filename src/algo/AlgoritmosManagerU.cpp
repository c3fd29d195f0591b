/*
 * Takes in what the algorithmic order service reports on tasks and care orders, arriving as window
 * messages, and passes it to the store of the account concerned. Handlers run under g_RoutingLock
 * and share one path: resolve broker and account to a TPlace, let its store apply the record, then
 * notify subscribers if the store gave something back. Stores are registered from outside through
 * SetAccountManager, and messages for accounts without one change nothing. Beside this, a table of
 * participation tasks at work is kept from the same messages and checked against market prices,
 * with one price subscription per asset however many tasks share it.
 */
#include "algo/AlgoritmosManagerU.h"

#include <algorithm>
#include <memory>

#include "algo/AlgoritmosRequests.h"
#include "algo/VellundTaskU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/HandleMessageU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/orders/RoutingLock.h"

namespace kestro {
namespace {

// Lets log lines be written before it is known whether the broker was found.
std::string NameOf(const TCorretora* broker) { return broker ? broker->Nome() : ""; }

// Works by exclusion: whatever is not listed as an ending counts as at work, so ctsPaused,
// ctsCreated and even ctsNone give true, while ctsPartiallyDone gives false. A new status that
// ends a task must be added here, or the task stays watched.
bool IsAtWork(TVellundTaskStatus status) {
  using enum TVellundTaskStatus;
  return status != ctsDone && status != ctsPartiallyDone && status != ctsRejected && status != ctsCanceled &&
         status != ctsPartiallyCanceled && status != ctsNotSent && status != ctsReplayDone;
}

}  // namespace

TAlgoritmosManager::TAlgoritmosManager()
    : m_Window([this](platform::Message& message) { ProcessMessage(message); }) {
  WriteMessagesLog(std::to_string(m_Window.Id()) + " : TAlgoritmosManager");
}

// Emptying the table through Forget, rather than just dropping it, also ends the price
// subscriptions, which hold a pointer to this object. Forget takes the id by value, so the key
// outlives the entry it came from, and each pass removes one entry.
TAlgoritmosManager::~TAlgoritmosManager() {
  while (!m_dctNotificationTasks.empty()) Forget(m_dctNotificationTasks.begin()->first);
}

// Record is deduced from the handler and may be const, as in const TTaskRec; the const is removed
// because the message is asked for the plain type. A handler that takes a non-const record, such
// as ProcessVellundTaskEvent, may move parts out of it. If Take yields nothing, the handler is not
// called.
template <class Record>
void TAlgoritmosManager::With(platform::Message& message,
                              void (TAlgoritmosManager::*Handler)(Record& record)) {
  if (const auto record = message.Take<std::remove_const_t<Record>>()) (this->*Handler)(*record);
}

void TAlgoritmosManager::ProcessMessage(platform::Message& message) {
  using Self = TAlgoritmosManager;
  const auto handle = [&] {
    // Taken inside the lambda, so the lock covers the handler and is released as soon as handle
    // returns. Handlers, and the subscribers they notify, therefore run with it held.
    const TRoutingGuard guard(g_RoutingLock);
    switch (message.id) {
      case WM_VELLUND_TASK_RESULT_RETURN:
        return With(message, &Self::ProcessVellundTaskStatus);
      case WM_VELLUND_TASK_FULL_RETURN:
        return With(message, &Self::ProcessVellundTaskFull);
      case WM_VELLUND_TASK_HISTORY_RETURN:
        return With(message, &Self::ProcessVellundTaskHistory);
      case WM_VELLUND_TASK_MESSAGE_RETURN:
        return With(message, &Self::ProcessVellundMessage);
      case WM_VELLUND_TASK_EVENT:
        return With(message, &Self::ProcessVellundTaskEvent);
      case WM_VELLUND_CARE_RESULT_RETURN:
        return With(message, &Self::ProcessVellundCareStatus);
      case WM_VELLUND_CARE_FULL_RETURN:
        return With(message, &Self::ProcessVellundCareFull);
      case WM_VELLUND_CARE_HISTORY_RETURN:
        return With(message, &Self::ProcessVellundCareHistory);
      default:
        return;
    }
  };
  HandleMessage(this, "TAlgoritmosManager.ProcessMessage : Message=", message, handle, kSlowWindowMessage,
                PerformanceLogType::pltRoteamento);
}

// Brokers, accounts and their stores

void TAlgoritmosManager::SetAccountManager(TBrokerID nBrokerID, std::string_view strAccountID,
                                           IAlgoritmosAccountManager* Manager) {
  // The pointer is kept as given. Whoever registers a store must call again with null before the
  // store is destroyed, or later lookups would hand out a dangling pointer. A second store for the
  // same key replaces the first.
  const std::pair key(nBrokerID, std::string(strAccountID));
  if (Manager) {
    m_dctStores[key] = Manager;
  } else {
    m_dctStores.erase(key);
  }
}

IAlgoritmosAccountManager* TAlgoritmosManager::StoreOf(const TRoteamentoAccount& Account) const {
  // Spares building a key while no store is registered.
  if (m_dctStores.empty()) return nullptr;
  const auto store = m_dctStores.find(std::pair(Account.CorretoraID(), Account.AccountID()));
  return store == m_dctStores.end() ? nullptr : store->second;
}

TAlgoritmosManager::TPlace TAlgoritmosManager::PlaceOf(TCorretora* Corretora,
                                                       TRoteamentoAccount* Account) const {
  // A place may be filled in part: without a broker there is no account, and without an account no
  // store. So a Store that is set proves that Corretora and Account are set too, and the handlers
  // test Store alone before they dereference the others.
  return {Corretora, Account, Account ? StoreOf(*Account) : nullptr};
}

TAlgoritmosManager::TPlace TAlgoritmosManager::Find(TBrokerID nBrokerID,
                                                    std::string_view strAccountID) const {
  // The global is read once, so that the check and the call use the same pointer.
  TRoteamentoManager* const routing = g_RoteamentoManager;
  TCorretora* const broker = routing ? routing->GetCorretoraByID(nBrokerID) : nullptr;
  return PlaceOf(broker, broker ? broker->GetAccountByID(strAccountID) : nullptr);
}

TVellundTask* TAlgoritmosManager::GetTaskByID(const TRoteamentoAccount* Account, int64_t nTaskID,
                                              int64_t nKestroID) {
  IAlgoritmosAccountManager* const store = Account ? StoreOf(*Account) : nullptr;
  return store ? store->GetTaskByID(nTaskID, nKestroID) : nullptr;
}

void TAlgoritmosManager::RequestHistories(const TRoteamentoAccount& Account) {
  IAlgoritmosAccountManager* const store = StoreOf(Account);
  // An account that cannot request data is passed over and not remembered; the caller has to call
  // again once it can.
  if (!store || !Account.CanRequestData()) return;
  store->RequestTaskHistory(0);
  store->RequestCareHistory(0);
}

void TAlgoritmosManager::ClearRequests(const TRoteamentoAccount& Account) {
  if (IAlgoritmosAccountManager* const store = StoreOf(Account)) store->ClearRequests();
}

bool TAlgoritmosManager::HasMessage(const TRoteamentoAccount& Account, TMessageID nMessageID) const {
  const IAlgoritmosAccountManager* const store = StoreOf(Account);
  return store && store->HasMessage(nMessageID);
}

// Goes by broker and not by account: the history requests for tasks and for care orders are both
// taken back at the feed. The stores are not touched; ClearRequests does that for a single
// account.
void TAlgoritmosManager::ServiceLost(TBrokerID nBrokerID) {
  IDataFeedManager* const feed = g_DataFeeder;
  if (!feed) return;
  VellundRemoveHistoryRequest(*feed, nBrokerID);
  VellundRemoveCareHistoryRequest(*feed, nBrokerID);
}

// Brokers change day by UTC or by another clock, so a call serves one group: with bUTC true,
// brokers whose BrokerUseUTC is false are skipped, and the other way round.
void TAlgoritmosManager::DateChanged(bool bUTC) {
  LogRoteamento("TAlgoritmosManager.DateChanged : Start");
  TRoteamentoManager* const routing = g_RoteamentoManager;
  const auto stores = m_dctStores;  // subscribers may change them
  for (const auto& [key, store] : stores) {
    TCorretora* const broker = routing ? routing->GetCorretoraByID(key.first) : nullptr;
    if (!broker || broker->BrokerUseUTC() != bUTC) continue;
    const TPlace place = PlaceOf(broker, broker->GetAccountByID(key.second));
    // The loop runs over a copy, so a subscriber told earlier in it may have removed or replaced
    // this store. Comparing with the present registration keeps a stale pointer from being called.
    // It also skips an account that is no longer found, as its place has no store.
    if (place.Store != store) continue;
    // The store changes first, so that subscribers read the lists of the new day.
    store->DateChanged();
    NotifyTaskListChange(place);
    NotifyCareListChange(place);
  }
  LogRoteamento("TAlgoritmosManager.DateChanged : End");
}

// Tasks

void TAlgoritmosManager::ProcessVellundTaskStatus(const TTaskRec& Task) {
  const TPlace place = Find(Task.nCorretoraID, Task.strAccountID);
  if (!place.Store || !Task.Status) return;
  // Here -1 is the unset value of nKestroID; the task is looked up with the server's id.
  const TVellundTask* const known = place.Store->GetTaskByID(Task.nTaskID, -1);
  // Copied before ApplyTaskStatus, which may change the very task that known points to. A task not
  // yet known counts as ctsNone, so its first real status is logged as a change.
  const TVellundTaskStatus before = known ? known->Status() : TVellundTaskStatus::ctsNone;
  TVellundTask* const task = place.Store->ApplyTaskStatus(Task);
  if (!task) return;
  const TVellundTaskStatus status = Task.Status->ctsStatus;
  // Guards the log alone; subscribers are told below even if the status repeats, since quantities
  // or prices may have moved.
  if (status != before) {
    LogAlgoritmos(RecordText("TAlgoritmosManager.ProcessVellundTaskStatus : BrokerID=", Task.nCorretoraID,
                             " Conta=", Task.strAccountID, " MessageID=", Task.nMessageID, " KestroID=",
                             Task.nKestroID, " TaskID=", Task.nTaskID, " Tickers=", Task.TickersText(),
                             " Type=", TaskTypeToStr(Task.ttType), " Status=", TaskStatusToStr(status)));
  }
  // Tasks wholly canceled or rejected send no statistics.
  if (status == TVellundTaskStatus::ctsDone || status == TVellundTaskStatus::ctsPartiallyDone ||
      status == TVellundTaskStatus::ctsPartiallyCanceled) {
    task->SendFinancialStatistics();
  }
  // A status only refreshes or ends an existing watch. Watching begins in TrackTaskNotification,
  // which needs the definition of the task.
  const auto watched = m_dctNotificationTasks.find(Task.nTaskID);
  if (watched != m_dctNotificationTasks.end()) watched->second.ctsStatus = status;
  if (!IsAtWork(status)) Forget(Task.nTaskID);
  NotifyTaskChange(place, *task);
}

void TAlgoritmosManager::ProcessVellundTaskFull(const TTaskRec& Task) {
  const TPlace place = Find(Task.nCorretoraID, Task.strAccountID);
  // Logged before the store is consulted, so a task for an unknown broker or account still leaves
  // a trace.
  LogAlgoritmos(RecordText("TAlgoritmosManager.ProcessVellundTaskFull : Corretora=", NameOf(place.Corretora),
                           " BrokerID=", Task.nCorretoraID, " Conta=", Task.strAccountID, " KestroID=",
                           Task.nKestroID, " TaskID=", Task.nTaskID, " Type=", TaskTypeToStr(Task.ttType),
                           " Status=", Task.Status ? TaskStatusToStr(Task.Status->ctsStatus) : ""));
  TVellundTask* const task = place.Store ? place.Store->ApplyTaskFull(Task) : nullptr;
  if (!task) return;
  TrackTaskNotification(Task);
  task->ClearCopy();
  NotifyTaskChange(place, *task);
}

TAlgoritmosManager::TPlace TAlgoritmosManager::FindHistory(std::string_view strWhere,
                                                           const KrellTaskHistoryListRec& History) const {
  const TPlace place = Find(History.nBrokerID, History.strAccountID);
  // A known account without a store is no error here: the place goes back without a log line, and
  // the caller stops at the empty Store.
  if (place.Account) return place;
  // The broker is named only if it is itself missing. For broker 12 and account A7 the log reads
  // "Missing= AccountID=A7" if the broker is known, and "Missing= BrokerID=12 AccountID=A7" if
  // not.
  const std::string broker = place.Corretora ? "" : " BrokerID=" + IdToStr(History.nBrokerID);
  LogError(RecordText("TAlgoritmosManager.", strWhere, " : Missing=", broker,
                      " AccountID=", History.strAccountID));
  return place;
}

void TAlgoritmosManager::ProcessVellundTaskHistory(const KrellTaskHistoryListRec& History) {
  const TPlace place = FindHistory("ProcessVellundTaskHistory", History);
  if (!place.Store || !place.Store->ApplyTaskHistory(History)) return;
  // Both lists are gone through because tracking works both ways: tasks at work start being
  // watched, and ended ones are dropped. Watched tasks that appear in neither list stay as they
  // are.
  for (const auto* list : {&History.lstTaskToday, &History.lstTaskHistory}) {
    for (const TTaskRec& task : *list) TrackTaskNotification(task);
  }
  NotifyTaskListChange(place);
}

void TAlgoritmosManager::ProcessVellundMessage(const KrellVellundResultRec& Result) {
  // Only the broker is taken from this lookup. The account is found by the message id next, as the
  // answer belongs to whichever account sent that request.
  TCorretora* const broker = Find(Result.nBrokerID, {}).Corretora;
  if (!broker) return;
  const TPlace place = PlaceOf(broker, broker->GetAccountByMessageID(Result.nMessageID, Result.ResultCode));
  if (!place.Store) return;
  // The result may concern a task or a care order; if neither is returned, nothing is logged or
  // notified.
  const auto [task, care] = place.Store->NewMessageResult(Result);
  const std::string where =
      "TAlgoritmosManager.ProcessVellundMessage : Corretora=" + broker->Nome() + " BrokerID=";
  if (task) {
    const TTaskRec& info = task->Info();
    LogAlgoritmos(where + RecordText(info.nCorretoraID, " Conta=", info.strAccountID,
                                     " MessageID=", info.nMessageID, " KestroID=", info.nKestroID,
                                     " TaskID=", info.nTaskID, " Type=", TaskTypeToStr(info.ttType),
                                     " Ticker(s)=", task->GetTickersStr(false, "|", false), " Status=",
                                     TaskStatusToStr(task->Status()), " Message=", task->ServerMessage()));
    NotifyTaskChange(place, *task);
  } else if (care) {
    const TCareRec& info = care->Info();
    LogAlgoritmos(where + RecordText(info.nBrokerID, " Conta=", info.strSenderAccID,
                                     " MessageID=", info.nMessageID, " CareID=", info.nCareID,
                                     " Status=", CareStatusToStr(info.ccsStatus)));
    NotifyCareChange(place, *care);
  }
}

void TAlgoritmosManager::ProcessVellundTaskEvent(AlgoTaskEventListDesc& Events) {
  const TPlace place = Find(Events.nBrokerID, Events.strAccountID);
  TVellundTask* const task = place.Store ? place.Store->GetTaskByID(Events.nTaskID, -1) : nullptr;
  if (!task) return;
  // The events are moved out of the record, so Events.lstEvents must not be read after this line.
  task->AddEvents(std::move(Events.lstEvents));
  LogAlgoritmos(RecordText("TAlgoritmosManager.ProcessVellundTaskEvent : Corretora=", place.Corretora->Nome(),
                           " Account=", Events.strAccountID, " TaskID=", Events.nTaskID));
  m_lstTaskSubscribers.Notify({.strWhere = "TAlgoritmosManager.NotifyTaskEventListChange : Name="},
                              [&](IAlgoritmosNotifiable& subscriber) {
                                subscriber.NotifyTaskEventListChange(*place.Corretora, *place.Account, *task);
                              });
}

// Care orders

void TAlgoritmosManager::ProcessVellundCareStatus(const TCareRec& Care) {
  const TPlace place = Find(Care.nBrokerID, Care.strSenderAccID);
  if (!place.Store) return;
  const TVellundCareOrder* const known = place.Store->GetCareByID(Care.nCareID);
  // Copied before the store applies the change, for the same reason as with tasks; an unknown care
  // order starts from ccsNone.
  const TCareOrderStatus before = known ? known->Info().ccsStatus : TCareOrderStatus::ccsNone;
  TVellundCareOrder* const care = place.Store->ApplyCareStatus(Care);
  if (!care) return;
  if (Care.ccsStatus != before) {
    LogAlgoritmos(RecordText("TAlgoritmosManager.ProcessVellundCareStatus : BrokerID=", Care.nBrokerID,
                             " Conta=", Care.strSenderAccID, " MessageID=", Care.nMessageID,
                             " TaskID=", Care.nCareID, " Status=", CareStatusToStr(Care.ccsStatus)));
  }
  NotifyCareChange(place, *care);
}

void TAlgoritmosManager::ProcessVellundCareFull(const TCareRec& Care) {
  const TPlace place = Find(Care.nBrokerID, Care.strSenderAccID);
  LogAlgoritmos(RecordText("TAlgoritmosManager.ProcessVellundCareFull : Corretora=", NameOf(place.Corretora),
                           " BrokerID=", Care.nBrokerID, " Conta=", Care.strSenderAccID,
                           " TaskID=", Care.nCareID, " Status=", CareStatusToStr(Care.ccsStatus)));
  TVellundCareOrder* const care = place.Store ? place.Store->ApplyCareFull(Care) : nullptr;
  if (care) NotifyCareChange(place, *care);
}

void TAlgoritmosManager::ProcessVellundCareHistory(const KrellTaskHistoryListRec& History) {
  const TPlace place = FindHistory("ProcessVellundCareHistory", History);
  // Care orders are not watched for prices, so unlike the task history nothing is tracked here.
  if (place.Store && place.Store->ApplyCareHistory(History)) NotifyCareListChange(place);
}

// Subscribers

void TAlgoritmosManager::NotifyTaskChange(const TPlace& place, TVellundTask& Task) {
  // Dereferences both pointers of the place, as the other Notify methods do, so they may be called
  // only with a place whose Store was found.
  m_lstTaskSubscribers.Notify({.strWhere = "AlgoritmosNotifiableU.NotifyTaskChange : Name="},
                              [&](IAlgoritmosNotifiable& subscriber) {
                                subscriber.NotifyTaskChange(*place.Corretora, *place.Account, Task);
                              });
}

void TAlgoritmosManager::NotifyTaskListChange(const TPlace& place) {
  m_lstTaskSubscribers.Notify({.strWhere = "TAlgoritmosManager.NotifyTaskListChange : Name="},
                              [&](IAlgoritmosNotifiable& subscriber) {
                                subscriber.NotifyTaskListChange(*place.Corretora, *place.Account);
                              });
}

void TAlgoritmosManager::NotifyCareChange(const TPlace& place, TVellundCareOrder& Care) {
  m_lstCareSubscribers.Notify({.strWhere = "ICareOrderNotifiable.NotifyCareChange : Name="},
                              [&](ICareOrderNotifiable& subscriber) {
                                subscriber.NotifyCareChange(*place.Corretora, *place.Account, Care);
                              });
}

void TAlgoritmosManager::NotifyCareListChange(const TPlace& place) {
  m_lstCareSubscribers.Notify({.strWhere = "ICareOrderNotifiable.NotifyCareListChange : Name="},
                              [&](ICareOrderNotifiable& subscriber) {
                                subscriber.NotifyCareListChange(*place.Corretora, *place.Account);
                              });
}

// Prices of tasks at work

void TAlgoritmosManager::TrackTaskNotification(const TTaskRec& Task) {
  // Spreads and custom tasks, and records without a status, leave the table unchanged.
  const TParticipativaRec* const definition = Task.Participativa();
  if (!definition || !Task.Status) return;
  if (!IsAtWork(Task.Status->ctsStatus)) return Forget(Task.nTaskID);
  const auto [found, isNew] = m_dctNotificationTasks.try_emplace(Task.nTaskID);
  TTaskNotificationRec& watched = found->second;
  // Asset and side are set once, when watching begins; later records of the same task update only
  // price and status.
  if (isNew) {
    watched.AssetID = definition->AssetID;
    watched.Side = definition->bosSide;
    // The new entry is already in the table and counts itself, so 1 means the first task on this
    // asset. A second task on it gives 2 and shares the existing subscription.
    const auto count = std::ranges::count_if(
        m_dctNotificationTasks, [&](const auto& item) { return item.second.AssetID == watched.AssetID; });
    ITradedAssets* const assets = g_TradedAssets;
    if (assets && count == 1) assets->AddSubscriber(watched.AssetID, this);
  }
  // A changed limit price is judged afresh: zero lifts the pause that the old price had started.
  if (watched.dPrice != definition->dPrice) watched.nLastSentNotification = 0;
  watched.dPrice = definition->dPrice;
  watched.ctsStatus = Task.Status->ctsStatus;
}

void TAlgoritmosManager::Forget(int64_t nTaskID) {
  // extract takes the entry out of the table but keeps it alive until the end of the method. So
  // the reference to its asset stays valid, and the search below no longer finds the task itself.
  // An id that is not watched ends here.
  const auto watched = m_dctNotificationTasks.extract(nTaskID);
  if (!watched) return;
  const TAssetIdentifier& asset = watched.mapped().AssetID;
  // With two tasks on one asset, forgetting the first keeps the subscription and forgetting the
  // second removes it.
  const bool isWanted = std::ranges::any_of(m_dctNotificationTasks,
                                            [&](const auto& item) { return item.second.AssetID == asset; });
  ITradedAssets* const assets = g_TradedAssets;
  if (assets && !isWanted) assets->RemoveSubscriber(asset, this);
}

bool TAlgoritmosManager::TTaskNotificationRec::IsDue(double dMarketPrice, int64_t nNow) const {
  // In nanoseconds, thus 30 seconds; at exactly 30 seconds a task is not yet due.
  constexpr int64_t kPause = 30'000'000'000;
  if (ctsStatus != TVellundTaskStatus::ctsWorking || nNow - nLastSentNotification <= kPause || dPrice <= 0)
    return false;
  // Due when the market has moved past the limit: a buy at 10.00 with the market at 10.05, or a
  // sell at 10.00 with the market at 9.95. Equal prices are not due, nor is a side that is neither
  // Buy nor Sell.
  return Side == TKrellOrderSide::Buy ? dPrice < dMarketPrice
                                      : Side == TKrellOrderSide::Sell && dMarketPrice < dPrice;
}

void TAlgoritmosManager::AssetCotationChange(const TTradedAsset& asset) {
  // Read once, so that all tasks checked against this quote share the same time.
  const int64_t now = HighResNowNs();
  for (auto& [id, watched] : m_dctNotificationTasks) {
    // Several tasks may share the asset, and each is judged by its own price, status and pause.
    if (watched.AssetID == asset.GetAssetID() && watched.IsDue(asset.Quote().GetClose(), now))
      watched.nLastSentNotification = now;
  }
}

// Life

void CreateAlgoritmosManager() {
  // A second call keeps the existing manager. The global is assigned only after the constructor
  // has finished, so if that throws it stays null.
  if (g_AlgoritmosManager) return;
  CallReported(nullptr, "CreateAlgoritmosManager Failed | ",
               [] { g_AlgoritmosManager = new TAlgoritmosManager; });
}

void DestroyAlgoritmosManager() {
  // ProcessMessage holds the same lock, so deletion waits for a handler that is running on another
  // thread.
  const TRoutingGuard guard(g_RoutingLock);
  // The global becomes null before the destructor starts, so later readers find no manager rather
  // than a dying one. Without a manager this deletes null, which does nothing. The destructor ends
  // price subscriptions through g_TradedAssets, and can do so only while that still exists.
  delete static_cast<TAlgoritmosManager*>(g_AlgoritmosManager.exchange(nullptr));
}

}  // namespace kestro
