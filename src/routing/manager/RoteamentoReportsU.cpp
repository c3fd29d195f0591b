// What the server reports of orders and trades.
#include <algorithm>
#include <utility>

#include "api/IHostRouting.h"
#include "core/KestroDateUtils.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "logging/StatisticWriterU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/broker/EachAccount.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoutingQueues.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

// Takes the order signals from their queue in batches and passes each, by its record type, to the
// ProcessSignal that updates broker and account and then tells subscribers. Positions depend on
// this order: their handlers ask HasProcessAllPendingOrders first and come back later while
// signals remain. m_bInOrderSignals keeps the queue from being worked on twice at once. A history
// is compared with the known orders for the host before the account takes it over. Trade
// histories, checksums and event lists arrive by calls of their own, and FindReported gives most
// handlers the same account lookup and log.
constexpr size_t kSignalsPerMessage = 500;
// This is half a millisecond for one signal; ProcessOrderFull logs only what takes longer.
constexpr int64_t kSlowSignal = 500'000;  // ns

}  // namespace

TRoteamentoAccount* TRoteamentoManager::FindReported(TCorretora& broker, const std::string& strAccountID,
                                                     std::string_view strWhat, const TNotFoundText& text,
                                                     std::initializer_list<TRecordTextPart> lstDetails) {
  if (TRoteamentoAccount* const account = broker.GetAccountByID(strAccountID)) return account;
  // Sent with how many account lists were processed out of the total, which shows whether the
  // account may be missing only because the lists are still loading.
  SendStatistic(TStatisticType::stRotAccountNotFound, strWhat, std::to_string(m_nAccountListProcessed),
                std::to_string(m_nAccountListTotal));
  // The part before the colon names the handler: "ProcessOrderFull:OrderFullType" gives
  // "ProcessOrderFull". Without a colon the whole name is used, and a handler given in the text
  // takes precedence over both.
  const std::string_view handler =
      text.strHandler.empty() ? strWhat.substr(0, strWhat.find(':')) : text.strHandler;
  // Details replace the default account text and are not added to it, so a caller that passes some
  // has to name the account itself.
  const std::string line = RecordText("TRoteamentoManager.", handler, text.strText, broker.CorretoraID()) +
                           (lstDetails.size() == 0 ? " Conta=" + strAccountID : JoinRecordText(lstDetails));
  text.bOptional ? LogRotOptional(line) : LogError(line);
  return nullptr;
}

// ---- The queue of orders

// Hosts may send between two signals, so that an order never waits for a long history.
void TRoteamentoManager::ProcessOrderFull() {
  // The handlers below may let others take the lock, and a call that comes in then must not start
  // on the next signals while one is half applied. It returns at once and leaves them to the outer
  // call.
  if (std::exchange(m_bInOrderSignals, true)) return;
  ApplyWaiting(
      m_Queues->OrderSignals, kSignalsPerMessage, 0,
      "TRoteamentoManager.ProcessOrderFull: Exception=", [this](TOrderSignalJob job) {
        const TOrderSignal& signal = *job.Signal;
        const int64_t start = HighResNowNs();
        // Guarded one by one, so the error is logged together with the text of the signal that
        // caused it. The time taken is measured for failed signals as well.
        platform::Guard(
            [&] { std::visit([this](const auto& record) { ProcessSignal(record); }, signal); },
            [&] {
              const std::string error = CurrentExceptionText();
              LogRoteamento("TRoteamentoManager.ProcessOrderFull : ERROR=" + error);
              LogRoteamento("TRoteamentoManager.ProcessOrderFull : " + PendingOrderSignalToString(signal));
              TExceptionObject::SilentException(this,
                                                "TRoteamentoManager.ProcessOrderFull: Exception=" + error);
            });
        const int64_t elapsed = HighResNowNs() - start;
        if (elapsed > kSlowSignal) {
          LogPerformance("TRoteamentoManager.ProcessOrderFull " +
                             std::string(PendingOrderSignalKindToString(signal.index())),
                         elapsed, PerformanceLogType::pltRoteamento);
        }
        // A long one is freed when no host waits for it.
        if (std::holds_alternative<KrellOrderHistoryListRec>(signal))
          m_Notices.Tell([kept = std::shared_ptr(std::move(job.Signal))] {});
      });
  m_bInOrderSignals = false;
}

// True only if no signal waits and none is being applied. Otherwise it works through one batch
// itself and looks again: with 700 waiting, 500 are done, 200 remain and the caller has to come
// back. Called from within a signal it gives false, since ProcessOrderFull then does nothing.
bool TRoteamentoManager::HasProcessAllPendingOrders() {
  if (m_Queues->OrderSignals.GetCount() == 0 && !m_bInOrderSignals) return true;
  ProcessOrderFull();
  if (m_Queues->OrderSignals.GetCount() == 0 && !m_bInOrderSignals) return true;
  LogRoteamento("TRoteamentoManager.HasProcessAllPendingOrders : Resend");
  return false;
}

// Goes on batch by batch, entering the model anew for each, until the queue is empty. It must not
// be called from within a signal: ProcessOrderFull would return at once and the count would never
// fall.
void TRoteamentoManager::ApplyLastReports() {
  while (m_Queues->OrderSignals.GetCount() > 0) InModel([this] { ProcessOrderFull(); });
}

void TRoteamentoManager::EndRestoring() {
  InModel([this] {
    // The time passed on is the greatest there is, so no time an account compares with it can lie
    // after it.
    for (const auto& broker : m_dctCorretora.Values())
      ForEachAccount(*broker,
                     [](TRoteamentoAccount& account) { account.EndRestoring(platform::BootTime::max()); });
  });
}

// Takes the lock itself, so it can be called from outside the model. Brokers whose connection is
// down are left out, as no answer can come from them now: with 2 and 1 owed by brokers that are up
// and 4 by one that is down, the sum is 3.
size_t TRoteamentoManager::AnswersOwed(platform::BootTime Clock) const {
  const TRoutingGuard guard(g_RoutingLock);
  size_t count = 0;
  for (const auto& broker : m_dctCorretora.Values()) {
    if (!broker->IsUp(TBrokerConnectionService::csKrell)) continue;
    for (const auto& account : broker->AccountItems().Values()) count += account->AnswersOwed(Clock);
  }
  return count;
}

void TRoteamentoManager::EndWaitingCancellations() {
  InModel([this] {
    for (const auto& broker : m_dctCorretora.Values()) {
      // Asked once per broker and handed to its accounts. Unlike in AnswersOwed, brokers that are
      // down are visited too, and their accounts learn that from the flag.
      const bool isUp = broker->IsUp(TBrokerConnectionService::csKrell);
      ForEachAccount(*broker, [&](TRoteamentoAccount& account) { account.EndWaitingCancellations(isUp); });
    }
  });
}

void TRoteamentoManager::ProcessSignal(const KrellMessageResultRec& result) {
  TCorretora& broker = *GetCorretoraByID(result.nBrokerID, true);
  if (g_bLogRotOptional)
    LogRotOptional("TRoteamentoManager.ProcessOrderFull : " + PendingOrderSignalToString(result));
  // The broker matches the result to an order. If it finds one, subscribers hear of the order;
  // otherwise the text goes to the user only for a rejection that the broker allows to be shown.
  const TCorretora::TMessageOwner owner = broker.NewMessageResult(result);
  if (owner.Order) {
    m_Subscribers.NotifyOrderChange(&broker, owner.Account, *owner.Order, TOrderUpdateType::outUpdate);
  } else if (broker.CanShowMessageResultSimulador(result) &&
             result.ResultCode == TOrderEventStatus::RejectedKrell) {
    CallKrellResultCallback(result.strMessage);
  }
}

void TRoteamentoManager::ProcessSignal(const KrellOrderRec& report) {
  TCorretora& broker = *GetCorretoraByID(report.nBrokerID, true);
  if (TRoteamentoAccount* const account = FindReported(
          broker, report.strAccountID, "ProcessOrderFull:OrderFullType", {.strHandler = "ProcessOrderFul"})) {
    // The order may be null, which the steps below allow for. Strategies that wait for the order
    // are added before subscribers are told, so that these already see it with them.
    const auto [order, type] = account->NewOrderFull(report);
    if (order) AddPendingStrategies(*order);
    LogStructured(TFmtBlock("TRoteamentoManager.ProcessOrderFull : nBrokerID=%d strAccountID=%s nKestroID=%d "
                            "ClOrdID=%s Order=%s",
                            report.nBrokerID, report.strAccountID, report.nKestroID, report.strClOrdID,
                            order ? order->ClOrdID() : "<nil>"),
                  kAccountTag);
    if (g_bLogRotOptional) {
      LogRotOptional(RecordText(
          "TRoteamentoManager.ProcessOrderFull : OrderFullType : BrokerID=", report.nBrokerID,
          OrderIdsText(report), " Status=", KrellOrderStatusToString(report.Status), " Price=", report.dPrice,
          " CumQtd=", report.nCumQtd, " Brokerage=", Format("%.2n", report.curBrokerage.ToDouble()),
          " HedgeID=", report.nHedgeID, " IsFinancial=", report.bIsFinancial,
          " Origem=", OrderSourceTypeToString(report.ostOrigin), " GHP=", report.strOperatorID));
    }
    if (order) m_Subscribers.NotifyOrderChange(&broker, account, *order, type);
  }
  // Reached for unknown accounts too, since this concerns the broker: an order report has come
  // although positions were never requested, so they are subscribed to now.
  if (broker.PositionRequested()) return;
  const std::string text =
      RecordText("TRoteamentoManager.ProcessOrderFull : OrderFullType : BrokerID=", report.nBrokerID,
                 " Conta=", report.strAccountID, " ERROR=Position not requested");
  LogRoteamento(text);
  broker.SubscribePositions();
  TExceptionObject::SilentException(this, text);
}

void TRoteamentoManager::ProcessSignal(const KrellNewOrderRec& order) {
  TRoteamentoAccount* const account =
      GetCorretoraByID(order.nBrokerID, true)->GetAccountByID(order.strAccountID);
  // An order of an unknown account is dropped here without a log line.
  if (!account) return;
  LogRotOptional("TRoteamentoManager.ProcessOrderFull : " + PendingOrderSignalToString(order));
  account->NewOrderOCO(order);
}

void TRoteamentoManager::ProcessSignal(const KrellOrderHistoryListRec& history) {
  TCorretora& broker = *GetCorretoraByID(history.nBrokerID, true);
  TRoteamentoAccount* const account = broker.GetAccountByID(history.strAccountID);
  // Comes before anything else, so that a list of an earlier day reaches neither the host nor the
  // account.
  if (account && account->OrderDays().IsOfDayBefore(history)) return;
  TellHostHistory(history, account);  // before what the account finds out by it, which is newer
  // An end for all accounts names none, so the same record goes to each account of the broker, and
  // subscribers get a null account for the whole broker. If the record does name a known account,
  // it is treated as the list of that account alone.
  if (!account && history.ResultType == TReportEndType::OrderHistoryEndAll) {
    broker.OrderHistoryReceived();
    ForEachAccount(broker, [&](TRoteamentoAccount& each) { each.OrderHistory(history); });
    m_Subscribers.NotifyOrderListChange(broker, nullptr);
    LogRoteamento("TRoteamentoManager.ProcessOrderFull: OrderHistoryEndAll | BrokerID=" +
                  IdToStr(history.nBrokerID));
  } else if (FindReported(broker, history.strAccountID, "ProcessOrderFull:OrderHistoryType", {},
                          {" WalletID=", history.nWalletID, " Conta=", history.strAccountID})) {
    LogRotOptional(RecordText("TRoteamentoManager.ProcessOrderFull : ", PendingOrderSignalToString(history),
                              " lstOrderToday=", history.lstOrderToday.size(),
                              " lstOrderHistory=", history.lstOrderHistory.size(),
                              " lstOrderReplay=", history.lstOrderReplay.size()));
    // Subscribers are told only if the account reports a change.
    if (account->OrderHistory(history)) m_Subscribers.NotifyOrderListChange(broker, account);
  }
}

// What was missed while the line was down is told as any change of an order, once: a history that replaces
// the orders of the one before says of most of them nothing new.
void TRoteamentoManager::TellHostHistory(const KrellOrderHistoryListRec& history,
                                         const TRoteamentoAccount* account) {
  const IHostRouting* const host = g_HostRouting;
  if (!host) return;
  const bool wantsOrders = host->WantsHistoryOrders();
  const std::string holder = account ? account->NomeTitular() : "";
  std::vector<TOrderValues> orders;
  // Without an account there is no request to judge by, so older orders count as wanted.
  const bool wantsHistory = !account || account->OrderDays().WantsHistory();
  // One that replaces all orders of today, whenever it comes, or an answer that nobody waits for any more
  const TOrderRequestRec* const asked = account ? account->OrderDays().Find(history) : nullptr;
  // Four cases: a request that is found decides by its own restore mark; an answer whose request
  // is no longer known counts as repeated; a list without a message id does not; and neither does
  // one for an unknown account.
  const bool isRepeated = asked ? asked->bRestore : account && history.nMessageID != TMessageID::None;
  for (const auto* const list : {&history.lstOrderToday, &history.lstOrderHistory}) {
    for (const KrellOrderRec& report : *list) {
      g_RoutingLock.LetOthersIn();  // the account stays
      const bool isOfToday = !account || account->IsOfToday(report);
      const TRoteamentoOrder* const known = account ? account->FindListed(report) : nullptr;
      // A known order is news only if no later report has overtaken the list and the record
      // differs from what is held. An unknown one is news if it is of today.
      const bool isNews = known ? !account->IsOvertaken(history, report) && known->IsNews(report) : isOfToday;
      const bool isWanted = wantsOrders && (isOfToday ? !isRepeated : wantsHistory);
      // This keeps a repeated list short. If it holds 40 orders of today and 2 of them bring news,
      // the host gets those 2 and the other 38 are skipped here.
      if (!isNews && !isWanted) continue;
      // Without news the order as held is at least as recent as the record, so its values are used
      // and not those of the list.
      TOrderValues values = known && !isNews ? known->Values() : ValuesOf(report, holder);
      if (known && isNews) {
        values.Status = known->StatusBy(report);
        // A report may come without a positive id; the known order supplies its own, so the host
        // can still match the two.
        if (IdValue(values.nKestroID) <= 0) values.nKestroID = known->KestroID();
      }
      // The first list says how the day stands, and news of what this run has heard of before.
      if (isNews && account && (account->HasHistory() || (known && known->IsOfThisRun())))
        m_Notices.TellHost([values](IHostRouting& told) { told.OnMissedChange(values); });
      // The notice above holds its own copy, so the values can be moved. News enters the list even
      // when it is repeated or older than today.
      if (wantsOrders) orders.push_back(std::move(values));
    }
  }
  if (wantsOrders) {
    // Replay orders are passed on in full, with no test for news or for the day.
    for (const KrellOrderRec& report : history.lstOrderReplay) {
      g_RoutingLock.LetOthersIn();
      orders.push_back(ValuesOf(report, holder));
    }
  }
  // Told even if no order was collected or the host wants none; the empty list still says that the
  // history has arrived. Everything is captured by value because the notice outlives this call.
  m_Notices.TellHost([nBrokerID = history.nBrokerID, strAccountID = history.strAccountID,
                      strSubAccountID = history.strSubAccountID,
                      orders = std::move(orders)](IHostRouting& told) {
    told.DoOrderHistory(nBrokerID, strAccountID, strSubAccountID, orders);
  });
}

void TRoteamentoManager::ProcessSignal(const KrellOrderHistoryChecksumRec& checksum) {
  TCorretora& broker = *GetCorretoraByID(checksum.nBrokerID, true);
  TRoteamentoAccount* const account =
      FindReported(broker, checksum.strAccount, "ProcessOrderFull:OrderHistoryChecksum");
  if (!account) return;
  LogRotOptional("TRoteamentoManager.ProcessOrderFull : " + PendingOrderSignalToString(checksum));
  account->OrderChecksum(checksum);
}

// ---- Trades and the events of an order

void TRoteamentoManager::ProcessTradeHistory(TBrokerID, KrellTradeHistoryListRec history) {
  if (history.nWalletID != 0) {
    IWalletManager* const wallets = g_WalletManager;
    if (!wallets) return;
    const TAccountDescription wallet =
        TAccountDescription::Create(history.nBrokerID, history.strAccount, {}, history.nWalletID);
    // The old trades go first, so the list replaces them; added on top, a history sent twice would
    // count its trades twice.
    wallets->ClearHistoryTrades(wallet);
    return wallets->AddTradesHistory(wallet, history.lstTrades);
  }
  TCorretora& broker = *GetCorretoraByID(history.nBrokerID, true);
  // A reference into the record, which is moved away at the end, so the text is made before that
  // and nothing may read the trades afterwards.
  const std::vector<PositionTradeRec>& trades = history.lstTrades;
  std::string text = RecordText(" Conta=", history.strAccount, " TotalTrades=", trades.size());
  if (!trades.empty()) {
    text += RecordText(" FistDate=", DateTimeToStr(trades.front().dtDate),
                       " LastDate=", DateTimeToStr(trades.back().dtDate));
  }
  // The text goes along as the details because it already starts with the account.
  TRoteamentoAccount* const account =
      FindReported(broker, history.strAccount, "ProcessTradeHistory", {}, {text});
  if (!account) return;
  LogRotOptional(RecordText("TRoteamentoManager.ProcessTradeHistory : BrokerID=", history.nBrokerID, text));
  if (account->TradeHistory(std::move(history))) m_Subscribers.NotifyAccountTradeHistory(broker, *account);
}

void TRoteamentoManager::ProcessTradeChecksum(TBrokerID, const KrellTradeHistoryChecksumRec& checksum) {
  TCorretora& broker = *GetCorretoraByID(checksum.nBrokerID, true);
  TRoteamentoAccount* const account = FindReported(broker, checksum.strAccount, "ProcessTradeChecksum");
  if (!account) return;
  LogRotOptional(RecordText("TRoteamentoManager.ProcessTradeChecksum : BrokerID=", checksum.nBrokerID,
                            " Conta=", checksum.strAccount, " Checksum=", checksum.nChecksum));
  // Only the account compares the checksum; subscribers are not told from here.
  account->TradeChecksum(checksum);
}

void TRoteamentoManager::ProcessEventHistoryReturn(TBrokerID, const KrellOrderEventHistoryReturnRec& events) {
  TCorretora& broker = *GetCorretoraByID(events.nBrokerID, true);
  // A missing account is logged only with the optional log, not as an error.
  TRoteamentoAccount* const account =
      FindReported(broker, events.strAccountID, "ProcessEventHistoryReturn", {.bOptional = true});
  if (!account) return;
  // The events are passed on with the order they belong to and are not stored by this method.
  m_Subscribers.NotifyEventList(broker, *account, account->GetOrder(events.strClOrdID, TLocalOrderID::None),
                                events.lstEvent);
}

}  // namespace kestro
