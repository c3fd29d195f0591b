// The special-order strategies that the server runs: an entry with orders for its gain and its loss.
#include <algorithm>
#include <string>
#include <utility>

#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoutingQueues.h"

namespace kestro {
namespace {

// Keeps the strategies held by orders in step with those that the broker keeps under control.
// Answers, queued changes and late orders attach a strategy to its order and then pass through
// ControlStrategy, which adds or removes it by what the order has become. RemoveStrategy remembers
// the IDs it takes out, and ControlStrategy refuses to add those again. A list of active
// strategies can arrive before its orders; such entries wait in m_dctPendingStrategy until
// AddPendingStrategies is called with the order.
bool HasEnded(const TRoteamentoOrder& order) {
  using enum TKrellOrderStatus;
  const TKrellOrderStatus status = order.Status();
  return status == Canceled || status == Rejected || status == Expired || status == OrderNotCreated;
}

// What of a record is not known, for the report behind the last one.
template <class Record>
void AddMissing(std::string& missing, const Record& record, const TCorretora* broker,
                const TRoteamentoAccount* account) {
  // With no broker the callers have no account either, so both parts are added: broker 7 and
  // account 55 give " BrokerID=7 AccountID=55". The text grows over a whole run and is reported
  // once after it.
  if (!broker) missing += " BrokerID=" + IdToStr(record.nBrokerID);
  if (!account) missing += " AccountID=" + record.strAccountID;
}

}  // namespace

// ---- Under control is what the broker keeps beside the orders. What has left it once never comes back by a
// late answer.

void TRoteamentoManager::RemoveStrategy(TCorretora& broker, std::string_view strAccountID,
                                        std::string_view strSubAccountID, std::string_view strClOrdID,
                                        int64_t nStrategyID, TMessageID nMessageID) {
  broker.RemoveStrategy(strAccountID, strSubAccountID, strClOrdID, nStrategyID, nMessageID);
  // Zero and -1 stand for a strategy without an ID, as in ProcessOCOStrategyModification.
  // Remembering them would make ControlStrategy refuse all others that come without one.
  if (nStrategyID > 0) m_RemovedOCOs.insert(nStrategyID);
}

// By what its order has become.
void TRoteamentoManager::ControlStrategy(TCorretora& broker, const TRoteamentoOrder& Order,
                                         int64_t nStrategyID, TMessageID nMessageID,
                                         std::string_view strHandler) {
  const std::string account = Order.AccDesc().strAccountID;
  // Checked before the removed IDs, so an order that has ended, or has lost its strategy, is taken
  // out of control whatever the set holds. Callers must set the strategy on the order first,
  // because it is read here.
  if (!Order.OCOStrategy() || HasEnded(Order))
    return RemoveStrategy(broker, account, Order.SubConta(), Order.ClOrdID(), nStrategyID, nMessageID);
  // If strategy 42 was closed by an update and a late answer then names 42, this logs the attempt
  // and adds nothing.
  if (m_RemovedOCOs.contains(nStrategyID))
    return LogRoteamento(
        RecordText("TRoteamentoManager.", strHandler, " : ERRO=Attempt to add removed OCO to control"));
  broker.AddStrategy(account, Order.SubConta(), Order.ClOrdID(), nStrategyID, Order);
}

// ---- Answers

void TRoteamentoManager::ProcessOCOStrategyResult(TBrokerID, StrategyResultRec result) {
  // The record comes by value because the order's local ID is written into it further down.
  TCorretora* const broker = GetCorretoraByID(result.nBrokerID);
  TRoteamentoAccount* const account = broker ? broker->GetAccountByID(result.strAccountID) : nullptr;
  // Asked for even when logging is off, although the number is used only in the log text; do not
  // move it below the return that skips the logging.
  const int64_t wallet = broker ? broker->GetWalletByMessageID(result) : -1;  // it is answered now
  TRoteamentoOrder* const order =
      account ? account->GetOrder(result.strClOrdID, TLocalOrderID::None) : nullptr;
  if (order) {
    // The answer does not find its order by this ID, only by ClOrdID; it is filled in before the
    // order gets the record.
    result.nKestroID = order->KestroID();
    order->NewOCOStrategyResult(result);
    ControlStrategy(*broker, *order, result.nStrategyID, result.nMessageID, "ProcessOCOStrategyResult");
  } else if (account) {
    // The account is known but the order is not, so the subscribers get the bare answer and the
    // broker's own records are changed by the IDs in it. Without an account the answer is only
    // logged.
    m_Subscribers.NotifyOCOStrategyResult(result);
    const auto& r = result;
    if (r.srStatus == StrategyRequestStatus::srExecuted) {
      broker->UpdatePositionStrategy(r.strAccountID, r.strSubAccountID, r.strClOrdID, r.nStrategyID,
                                     r.nMessageID);
    } else if (r.srStatus == StrategyRequestStatus::srRejected) {
      // Goes through the manager's RemoveStrategy and not straight to the broker, so that the ID
      // is remembered as removed.
      RemoveStrategy(*broker, r.strAccountID, r.strSubAccountID, r.strClOrdID, r.nStrategyID, r.nMessageID);
    } else if (r.srStatus == StrategyRequestStatus::srWarning) {
      broker->DeactivateStrategyHour(r.strAccountID, r.strSubAccountID, r.strClOrdID, r.nStrategyID,
                                     r.nMessageID);
    }
  }
  // Nothing but log text follows, and it is not built when no one wants it.
  if (!g_bLogRotOptional) return;
  const std::string text =
      order ? order->ToString()
            : RecordText(" BrokerID=", result.nBrokerID, " Conta=", result.strAccountID, " WalletID=", wallet,
                         " SubConta=", result.strSubAccountID, " ClOrdID=", result.strClOrdID,
                         " StrategyID=", result.nStrategyID, " MessageID=", result.nMessageID, " Order=nil");
  LogRotOptional(RecordText("TRoteamentoManager.ProcessOCOStrategyResult :", text, " Status=",
                            StrategyRequestStatusToString(result.srStatus), " Message=", result.strMsg));
}

void TRoteamentoManager::ProcessOCOStrategyModification() {
  constexpr std::string_view where = "TRoteamentoManager.ProcessOCOStrategyModification: Error=";
  std::string missing;
  ApplyWaiting(
      m_Queues->OCOStrategy, m_Queues->OCOStrategy.GetCount(), 0, where, [&](StrategyReturnRec change) {
        TCorretora* const broker = GetCorretoraByID(change.nBrokerID);
        TRoteamentoAccount* const account = broker ? broker->GetAccountByID(change.strAccountID) : nullptr;
        // Unknown brokers and accounts are collected over all waiting changes and handed to
        // ReportMissing once, after the run.
        AddMissing(missing, change, broker, account);
        if (TRoteamentoOrder* const order =
                account ? account->GetOrder(change.strClOrdID, change.nKestroID) : nullptr) {
          // The ID must be read before the strategy is moved into the order on the next line. A
          // change without a strategy gives -1, which RemoveStrategy does not remember.
          const int64_t id = change.Strategy ? change.Strategy->nStrategyID : -1;
          order->SetOCOStrategy(std::move(change.Strategy));
          ControlStrategy(*broker, *order, id, TMessageID::None, "ProcessOCOStrategyModification");
        }
        LogRotOptional(RecordText("TRoteamentoManager.ProcessOCOStrategyModification : BrokerID=",
                                  change.nBrokerID, " Conta=", change.strAccountID,
                                  " SubConta=", change.strSubAccountID, " ClOrdID=", change.strClOrdID,
                                  " KestroID=", change.nKestroID, " AccountFound=", account != nullptr));
      });
  ReportMissing(this, where, missing);
}

// All strategies of an account.
void TRoteamentoManager::ProcessOCOStrategyActive() {
  constexpr std::string_view where = "TRoteamentoManager.ProcessOCOStrategyActive: Error=";
  std::string missing;
  ApplyWaiting(m_Queues->ActiveStrategies, m_Queues->ActiveStrategies.GetCount(), 0, where, [&](auto job) {
    auto& [list, code] = job;
    TCorretora* const broker = GetCorretoraByID(list.nBrokerID);
    // The account is looked up only when the broker is known, and the extra text gives the account
    // and message of the list.
    TRoteamentoAccount* const account =
        broker ? FindReported(*broker, list.strAccountID, "ProcessOCOStrategyActive", kQueuedNotFound,
                              {" Conta=", list.strAccountID, " MessageID=", list.nMessageID})
               : nullptr;
    AddMissing(missing, list, broker, account);
    // With any code other than 1 and 4 the list is not applied. That matters because an applied
    // list also removes what it does not name.
    if (account && (code == 1 || code == 4)) ApplyActiveStrategies(*broker, *account, std::move(list));
  });
  ReportMissing(this, where, missing);
}

void TRoteamentoManager::ApplyActiveStrategies(TCorretora& broker, TRoteamentoAccount& account,
                                               ActiveStrategiesRec list) {
  // A copy, so that removing strategies in the loop cannot disturb the walk over them.
  const std::vector<OrderStrategyRecord> known = account.OCOStrategies();
  for (const OrderStrategyRecord& strategy : known) {
    // What the account has and the list lacks is removed: with 5, 6 and 7 known and 5 and 7
    // listed, 6 goes and is remembered as removed. An empty list removes all of them.
    if (std::ranges::count(list.lstActiveStrategies, strategy.nStrategyID, &ActiveStrategyRec::nStrategyID))
      continue;
    RemoveStrategy(broker, strategy.strAccountID, strategy.strSubAccountID, strategy.StartOrder.strClOrdID,
                   strategy.nStrategyID, strategy.StartOrder.nMessageID);
  }
  const auto ids = [&] {
    return RecordText(" BrokerID=", list.nBrokerID, " Conta=", list.strAccountID,
                      " MessageID=", list.nMessageID);
  };
  std::string text;
  // Takes a function and not a text, so the order's description is built only while optional
  // logging is on. Entries after the first get a comma before them.
  const auto tell = [&](const auto& what) {
    if (g_bLogRotOptional) text += (text.empty() ? "" : ", ") + what();
  };
  for (ActiveStrategyRec& active : list.lstActiveStrategies) {
    if (TRoteamentoOrder* const order = account.GetOrder(active.strClOrdID, TLocalOrderID::None)) {
      // The order takes the strategy over first, and the broker is then handed an order that
      // already has it.
      order->SetOCOStrategy(std::move(active.StrategyRec));
      broker.AddStrategy(account.AccountID(), order->SubConta(), order->ClOrdID(), active.nStrategyID,
                         *order);
      tell([&] { return order->ToString(); });
    } else {
      // Must run before the entry is moved into the map below, because the text reads its order
      // ID.
      tell([&] {
        return RecordText(" AddingToPendingList", ids(), " ActiveCount=", list.lstActiveStrategies.size(),
                          " Order=nil ClOrdID=", active.strClOrdID, " StrategyID=", active.nStrategyID);
      });
      // The key needs its own copy of the order ID, as the entry that holds it is moved into the
      // map in the same call. A newer list replaces what already waits for the same broker and
      // order.
      std::string id = active.strClOrdID;
      m_dctPendingStrategy.insert_or_assign({list.nBrokerID, std::move(id)}, std::move(active));
    }
  }
  // With nothing in the list the brackets hold the IDs of the list itself.
  if (g_bLogRotOptional)
    LogRotOptional("TRoteamentoManager.ProcessOCOStrategyActive : [" + (text.empty() ? ids() : text) + "]");
}

// The order of a strategy that came before it.
void TRoteamentoManager::AddPendingStrategies(TRoteamentoOrder& Order) {
  if (m_dctPendingStrategy.empty()) return;
  const TAccountDescription account = Order.AccDesc();
  TCorretora* const broker = GetCorretoraByID(account.nCorretoraID);
  // Extract takes the entry out of the map at once, so a strategy is offered to its order one
  // time: if the next line returns, it is gone.
  auto pending = m_dctPendingStrategy.extract({account.nCorretoraID, Order.ClOrdID()});
  if (!broker || !pending || !pending.mapped().StrategyRec) return;
  const int64_t id = pending.mapped().nStrategyID;
  Order.SetOCOStrategy(std::move(pending.mapped().StrategyRec));
  // ControlStrategy decides here too, so a strategy that was removed while it waited, or whose
  // order has already ended, does not come under control.
  ControlStrategy(*broker, Order, id, TMessageID::None, "AddPendingStrategies");
  LogRotOptional(RecordText("TRoteamentoManager.AddPendingStrategies: Corretora=", account.nCorretoraID,
                            " Conta=", account.strAccountID, " ClOrdID=", Order.ClOrdID(),
                            " StrategyID=", id));
}

// An order that a strategy has placed, changed, cancelled or ended.
void TRoteamentoManager::ProcessOCOStrategyUpdate(TBrokerID, const StrategyOrderRec& update) {
  TCorretora* const broker = GetCorretoraByID(update.nBrokerID);
  // Built before the broker is checked, since both log lines below end with it.
  const std::string kind = " ooType=" + OCOOrderTypeToString(update.ooType) +
                           " oetExecType=" + OrderExecTypeToString(update.oetExecType);
  if (!broker) {
    return LogRoteamento(
        RecordText("TRoteamentoManager.ProcessOCOStrategyUpdate : Error - Broker not found :  BrokerID=",
                   update.nBrokerID, " Conta=", update.strAccountID, " nStrategyID=", update.nStrategyID,
                   " ClOrdID=", update.strClOrdID, " nKestroID=", update.nKestroID, kind));
  }
  TRoteamentoAccount* const account = FindReported(*broker, update.strAccountID, "ProcessOCOStrategyUpdate");
  TRoteamentoOrder* const order = account ? account->GetOrder(update.strClOrdID, update.nKestroID) : nullptr;
  if (order) {
    // Only ooStart marks the entry order; all other types count as an exit.
    order->SetOCOType(update.ooType == TOCOOrderType::ooStart ? TOCOType::ocoStart : TOCOType::ocoExit);
    order->SetStrategyID(update.nStrategyID);
  }
  if (g_bLogRotOptional) {
    LogRotOptional(
        "TRoteamentoManager.ProcessOCOStrategyUpdate : " +
        (order ? order->ToString()
               : RecordText(" BrokerID=", update.nBrokerID, " Conta=", update.strAccountID,
                            " StrategyID=", update.nStrategyID, " MessageID=", update.nMessageID,
                            " ClOrdID=", update.strClOrdID, " KestroID=", update.nKestroID, " Order=nil")) +
        kind);
  }
  if (update.oetExecType == TOrderExecType::oetClosedStrategy) {
    // The order may be unknown, but the broker still drops the strategy by the IDs of the update,
    // and its ID is remembered against late answers.
    if (order) order->SetOCOStrategy({});
    RemoveStrategy(*broker, update.strAccountID, update.strSubAccountID, update.strClOrdID,
                   update.nStrategyID, TMessageID::None);
  } else if (OrderStrategyRecord* const strategy =
                 broker->GetStrategy(update.strAccountID, update.strSubAccountID, update.strClOrdID,
                                     update.nStrategyID, TMessageID::None)) {
    // Other kinds of update change only a strategy that the broker already keeps; none is made
    // here.
    broker->UpdateStrategy(strategy, update, update.strClOrdID);
  }
}

void TRoteamentoManager::ProcessOCOStrategyPosition(TBrokerID, const StrategyPositionRec& position) {
  TCorretora* const broker = GetCorretoraByID(position.nBrokerID);
  // The account lookup comes last, so it is not made for an unknown broker or a position without a
  // strategy; those end here without a log line.
  if (!broker || !position.Strategy ||
      !FindReported(*broker, position.strAccountID, "ProcessOCOStrategyPosition"))
    return;
  broker->AddStrategyPosition(position.strAccountID, position.Strategy->nStrategyID, position);
  LogRotOptional(RecordText("TRoteamentoManager.ProcessOCOStrategyPosition : BrokerID=", position.nBrokerID,
                            " Conta=", position.strAccountID, " SubConta=", position.strSubAccountID,
                            " AssetID", position.AssetID.ToString()));
}

}  // namespace kestro
