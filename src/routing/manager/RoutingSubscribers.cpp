/*
 * Passes changes in the routing model on to the subscribers of their kind. Each kind of subscriber
 * has its own list, and the Notify methods hand that list to the Tell template together with a
 * name for the logs, a TNoticeText constant and a pointer to the callback. Subscribers are called
 * first and get references to the live objects, so the routing lock has to be held throughout.
 * Connection states, order changes and position changes then also go to the host, as copied values
 * queued in m_Notices. Failures and slow calls end up in log texts that the TNoticeText shapes.
 */
#include "routing/manager/RoutingSubscribers.h"

#include <fmt/format.h>

#include <string_view>
#include <utility>

#include "api/IHostRouting.h"
#include "logging/ExceptionObjectU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/RoutingNotices.h"

namespace kestro {
namespace {

// 30 ms and 200 ms. Tell hands the limit on as nSlowCall; the longer one serves the inner risk
// notifications only.
constexpr int64_t kSlowCall = 30'000'000, kVerySlowCall = 200'000'000;  // ns

// How a kind of notification stands in the logs, around its name.
struct TNoticeText {
  // For a subscriber of class TFoo at index 2, ByIndex gives " : nIndex=2 Class=TFoo", ByClass
  // gives " Class=TFoo" and Unnamed gives just " :". Each piece brings its own leading blank, as
  // it is set directly behind the name of the notification.
  enum class TFailed : uint8_t { ByIndex, ByClass, Unnamed };  // how the report names who threw

  // Has no default, so a new constant has to state it, as all those below do.
  TNotifyOrder Order;
  // The views refer to string literals, which last as long as the program. A text built at run
  // time would leave them dangling once its string is gone.
  std::string_view strOwner = "TRoteamentoManager.";
  TFailed Failed = TFailed::ByIndex;
  int64_t nSlowCall = 0;  // ns; 0: who is slow stands nowhere
  // Read for slow calls only; failures are logged under strOwner.
  std::string_view strSlowOwner = "IRoteamentoNotifiable.", strSlow = " : Form=";
  PerformanceLogType pltArea = PerformanceLogType::pltRoteamento;
};
// Everything but the order stays at its default: failures are reported by index and class, and
// slow calls are not logged.
constexpr TNoticeText kForward{TNotifyOrder::FirstToLast}, kBackward{TNotifyOrder::LastToFirst};
// Like kForward, but with the 30 ms limit, so that the log names the subscriber that holds up the
// routing lock.
constexpr TNoticeText kTimed{.Order = TNotifyOrder::FirstToLast, .nSlowCall = kSlowCall};
constexpr TNoticeText kByClass{.Order = TNotifyOrder::FirstToLast, .Failed = TNoticeText::TFailed::ByClass};
constexpr TNoticeText kUnnamed{.Order = TNotifyOrder::FirstToLast, .Failed = TNoticeText::TFailed::Unnamed};
constexpr TNoticeText kSubAccountList{TNotifyOrder::FirstToLast, "TTRoteamentoManager."};
// Failures go under "TWalletManager." but slow calls under "RoteamentoManager.", with " Class="
// instead of " : Form=" before the subscriber. Slow calls are logged in the area pltKestro, with
// the 200 ms limit.
constexpr TNoticeText kRiskInner{.Order = TNotifyOrder::LastToFirst,
                                 .strOwner = "TWalletManager.",
                                 .nSlowCall = kVerySlowCall,
                                 .strSlowOwner = "RoteamentoManager.",
                                 .strSlow = " Class=",
                                 .pltArea = PerformanceLogType::pltKestro};

// Tells the subscribers. One that throws is reported, and has left the list.
template <class Interface, class... Parameters, class... Arguments>
void Tell(TListSubscriber<Interface>& subscribers, std::string_view name, const TNoticeText& text,
          void (Interface::*operation)(Parameters...), Arguments&&... arguments) {
  // Spares an empty list the set-up of the callbacks below. The caller's arguments have been
  // evaluated by then all the same.
  if (subscribers.Empty()) return;
  TNotification notification{.Order = text.Order, .nSlowCall = text.nSlowCall, .pltArea = text.pltArea};
  // Both callbacks capture the name and the text by reference, so the notification must be used up
  // before Tell returns.
  notification.evFailed = [&](const TFailedSubscriber& failed) {
    using enum TNoticeText::TFailed;
    std::string who = text.Failed == ByIndex ? RecordText(" : nIndex=", failed.nIndex) : "";
    who += text.Failed == Unnamed ? " :" : RecordText(" Class=", failed.strName);
    // For NotifyOrderChange and a TFoo at index 2 this reads "TRoteamentoManager.NotifyOrderChange
    // : nIndex=2 Class=TFoo ERROR=", followed by the error's text.
    TExceptionObject::SilentException(nullptr,
                                      RecordText(text.strOwner, name, who, " ERROR=", failed.strError));
  };
  notification.evSlow = [&](std::string_view subscriber, int64_t elapsed) {
    // With the default texts a slow TFoo reads "IRoteamentoNotifiable.NotifyOrderChange :
    // Form=TFoo"; the time goes along as a value of its own.
    LogPerformance(RecordText(text.strSlowOwner, name, text.strSlow, subscriber), elapsed, text.pltArea);
  };
  // The arguments go in as lvalues and are not forwarded, since the same ones serve every
  // subscriber: forwarding a temporary would let the first one move its content away from the
  // rest. Objects passed by reference are shared, so what one subscriber changes in them the next
  // one sees.
  subscribers.Notify(notification, [&](Interface& subscriber) { (subscriber.*operation)(arguments...); });
}

}  // namespace

void TRoutingSubscribers::AddRoteamentoSubscriber(IRoteamentoNotifiable* a_Notifiable) {
  // The cast to void* yields the address of the whole object, not of its interface part. If an
  // object at 0x1000 has this interface 16 bytes in, the pointer is 0x1010 but the log shows
  // 0000000000001000, which stays the same whichever interface it was added by.
  if (m_lstRouting.Add(a_Notifiable))
    LogRoteamento(fmt::format("RoteamentoManager.AddRoteamentoSubscriber: {} Object={:016X}",
                              DescribeObject(a_Notifiable),
                              reinterpret_cast<uintptr_t>(dynamic_cast<void*>(a_Notifiable))));
}

void TRoutingSubscribers::RemoveRoteamentoSubscriber(IRoteamentoNotifiable* a_Notifiable) {
  // The object is described after it has left the list, so it must still exist when it is removed.
  if (m_lstRouting.Remove(a_Notifiable))
    LogRoteamento("RoteamentoManager.RemoveRoteamentoSubscriber: " + DescribeObject(a_Notifiable));
}

// ---- Brokers, accounts and orders

void TRoutingSubscribers::NotifyBrokerConnectionStateChange(TCorretora& Corretora,
                                                            TBrokerConnectionState State,
                                                            TBrokerConnectionService csService) {
  Tell(m_lstRouting, "NotifyBrokerConnectionStateChange", kForward,
       &IRoteamentoNotifiable::OnConnectionStateChange, Corretora, State, csService);
  // The host gets the state as a bare number, without the broker or the service. Renumbering
  // TBrokerConnectionState would therefore change what the host receives.
  m_Notices.TellHost([State](IHostRouting& host) { host.RoutingStateChange(static_cast<int32_t>(State)); });
}

void TRoutingSubscribers::NotifyQuellarConnectionStateChange(TBrokerConnectionState State) {
  Tell(m_lstRouting, "NotifyQuellarConnectionStateChange", kForward,
       &IRoteamentoNotifiable::OnQuellarStateChange, State);
  // Uses the same host callback as the broker connections, so the host can't tell from the call
  // which of the two has changed.
  m_Notices.TellHost([State](IHostRouting& host) { host.RoutingStateChange(static_cast<int32_t>(State)); });
}

// Both pointers are passed on untested: where a caller gives null, the subscribers get null and
// have to cope with it.
void TRoutingSubscribers::NotifyAccountChange(TCorretora* Corretora, TRoteamentoAccount* Account) {
  Tell(m_lstRouting, "NotifyAccountChange", kForward, &IRoteamentoNotifiable::OnAccountChange, Corretora,
       Account);
}
// To be called while the broker still exists, since subscribers get a reference to it. They have
// to drop their own pointers to it during the call.
void TRoutingSubscribers::NotifyBrokerDeleted(TCorretora& Corretora) {
  Tell(m_lstRouting, "NotifyBrokerDeleted", kForward, &IRoteamentoNotifiable::OnBrokerDeleted, Corretora);
}
void TRoutingSubscribers::NotifyBrokerAccountListChanged(TCorretora& Corretora) {
  Tell(m_lstRouting, "NotifyBrokerAccountListChanged", kForward,
       &IRoteamentoNotifiable::OnBrokerAccountListChanged, Corretora);
}
void TRoutingSubscribers::NotifyBrokerChanged(TCorretora& Corretora) {
  Tell(m_lstRouting, "NotifyBrokerChanged", kForward, &IRoteamentoNotifiable::OnBrokerChanged, Corretora);
}
void TRoutingSubscribers::NotifyAccountTradeHistory(TCorretora& Corretora, TRoteamentoAccount& Account) {
  Tell(m_lstRouting, "NotifyAccountTradeHistory", kTimed, &IRoteamentoNotifiable::OnAccountTradeHistory,
       Corretora, Account);
}

// Subscribers work on the live order, while the host gets a copy of its values for later.
void TRoutingSubscribers::NotifyOrderChange(TCorretora* Corretora, TRoteamentoAccount* Account,
                                            TRoteamentoOrder& Order, TOrderUpdateType outType) {
  Tell(m_lstRouting, "NotifyOrderChange", kTimed, &IRoteamentoNotifiable::OnOrderChange, Corretora, Account,
       Order, outType);
  // The copy is taken after the subscribers have run, so it includes what they changed in the
  // order. It is made even when there is no host, because the capture is evaluated before TellHost
  // looks for one.
  m_Notices.TellHost([values = Order.Values()](IHostRouting& host) { host.OnOrderChange(values); });
}

void TRoutingSubscribers::NotifyOrderListChange(TCorretora& Corretora, TRoteamentoAccount* Account) {
  Tell(m_lstRouting, "NotifyOrderListChange", kTimed, &IRoteamentoNotifiable::OnOrderListChange, Corretora,
       Account);
}
// The events are passed by reference to the caller's vector; a subscriber that needs them after
// the call has to copy them. Order may be null.
void TRoutingSubscribers::NotifyEventList(TCorretora& Corretora, TRoteamentoAccount& Account,
                                          TRoteamentoOrder* Order,
                                          const std::vector<KrellOrderEventRec>& lstEvents) {
  Tell(m_lstRouting, "NotifyEventList", kTimed, &IRoteamentoNotifiable::OnOrderEventListChange, Corretora,
       Account, Order, lstEvents);
}
void TRoutingSubscribers::NotifyPasswordChange(TRoutingLoginResult Result, bool bSavePassword,
                                               std::string_view strPassword) {
  // The password is a view of the caller's text and good for this call only, so a subscriber that
  // keeps it must make its own string.
  Tell(m_lstRouting, "NotifyPasswordChange", kForward, &IRoteamentoNotifiable::OnPasswordChange, Result,
       bSavePassword, strPassword);
  // Logs the outcome and the wish to save, but leaves out the password; keep it so when adding to
  // this text. The line is written even if nobody subscribes.
  LogRoteamento("RoteamentoManager.NotifyPasswordChange LoginResult=" + RoutingLoginResultToString(Result) +
                " SavePass=" + BoolToText(bSavePassword));
}
void TRoutingSubscribers::NotifyGHPInfoChange(TCorretora& Corretora) {
  Tell(m_lstRouting, "NotifyGHPInfoChange", kForward, &IRoteamentoNotifiable::OnGHPInfoChange, Corretora);
}

// ---- Groups, sub-accounts, risk

void TRoutingSubscribers::NotifyGroupChange(TRoteamentoGroupAccount& Group) {
  // The name serves the logs alone and is used as it stands: with its two trailing blanks a
  // failure reads "NotifyGroupChange   : nIndex=0". The callback is chosen by the member pointer.
  Tell(m_lstGroup, "NotifyGroupChange  ", kForward, &IGroupNotifiable::OnGroupChange, Group);
}
void TRoutingSubscribers::NotifyGroupListChanged() {
  // Nothing is passed along, so subscribers have to fetch the groups themselves.
  Tell(m_lstGroup, "NotifyGroupListChanged  ", kForward, &IGroupNotifiable::OnGroupListChanged);
}
void TRoutingSubscribers::NotifyGroupRenamed(TRoteamentoGroupAccount& Group, const std::string& strOldName) {
  Tell(m_lstGroup, "NotifyGroupRenamed ", kForward, &IGroupNotifiable::OnGroupRenamed, Group, strOldName);
}
void TRoutingSubscribers::NotifySubAccountList(TCorretora& Corretora, TRoteamentoAccount& Account) {
  Tell(m_lstSubAccount, "NotifySubAccountList", kSubAccountList, &ISubAccountNotifiable::OnSubAccountList,
       Corretora, Account);
}
void TRoutingSubscribers::NotifySubAccountPlan(TCorretora& Corretora, TRoteamentoAccount& Account) {
  Tell(m_lstSubAccount, "NotifySubAccountPlan", kForward, &ISubAccountNotifiable::OnSubAccountPlan, Corretora,
       Account);
}
void TRoutingSubscribers::NotifySubAccountGroup(TCorretora& Corretora, TRoteamentoAccount& Account) {
  Tell(m_lstSubAccount, "NotifySubAccountGroup", kForward, &ISubAccountNotifiable::OnSubAccountGroup,
       Corretora, Account);
}
void TRoutingSubscribers::NotifySubAccountBrokerage(TCorretora& Corretora, TRoteamentoAccount& Account) {
  Tell(m_lstSubAccount, "NotifySubAccountBrokerage", kForward, &ISubAccountNotifiable::OnSubAccountBrokerage,
       Corretora, Account);
}
void TRoutingSubscribers::NotifyRiskInfoMargemChange(TCorretora& Corretora, TRoteamentoAccount& Account) {
  Tell(m_lstRisk, "NotifyRiskInfoMargemChange", kForward, &IRiskNotifiable::OnRiskInfoMargemChange, Corretora,
       Account);
}
// Account may be null, unlike in NotifyRiskInfoMargemChange above, which takes a reference.
void TRoutingSubscribers::NotifyRiskAccountChange(TCorretora& Corretora, TRoteamentoAccount* Account) {
  Tell(m_lstRisk, "NotifyRiskAccountChange", kForward, &IRiskNotifiable::OnRiskAccountChange, Corretora,
       Account);
}
void TRoutingSubscribers::NotifyRiskGroupChange(TCorretora& Corretora) {
  Tell(m_lstRisk, "NotifyRiskGroupChange", kForward, &IRiskNotifiable::OnRiskGroupChange, Corretora);
}
void TRoutingSubscribers::NotifyRiskLimitsChange(TRoteamentoAccount& Account) {
  Tell(m_lstRiskLimits, "NotifyReportUpdate", kBackward, &IRiskLimitsNotifiable::OnRiskLimitsChange, Account);
}
void TRoutingSubscribers::NotifyKestroRiskInnerInfoChange(TCorretora& Corretora) {
  Tell(m_lstRiskInner, "NotifyKestroRiskInnerInfoChange", kRiskInner,
       &IKestroRiskInnerNotifiable::OnKestroRiskInnerInfoChange, Corretora);
}
void TRoutingSubscribers::NotifyKestroRiskInnerSummaryChange(TCorretora& Corretora) {
  Tell(m_lstRiskInner, "NotifyKestroRiskInnerSummaryChange", kRiskInner,
       &IKestroRiskInnerNotifiable::OnKestroRiskInnerSummaryChange, Corretora);
}

// ---- Results and performance reports

void TRoutingSubscribers::NotifyFinancialResultChange(TCorretora* Corretora, TRoteamentoBasicAccount* Account,
                                                      TRoteamentoBasicAsset* AccountAsset,
                                                      TFinancialResultChangeType frcType,
                                                      bool bUpdateBrokerage) {
  // The whole round is handed over as one closure, while kTimed inside it holds each single
  // subscriber to 30 ms. The closure captures the parameters by reference, so it must run before
  // Run returns. The count is taken beforehand and doesn't follow subscribers that leave during
  // the round.
  m_FinancialRounds.Run("IRoteamentoNotifiable.NotifyFinancialResultChange", m_lstFinancial.Count(), [&] {
    Tell(m_lstFinancial, "NotifyFinancialResultChange", kTimed,
         &IFinancialNotifiable::OnFinancialResultChange, Corretora, Account, AccountAsset, frcType,
         bUpdateBrokerage);
  });
}
void TRoutingSubscribers::NotifyReportUpdate(TRoteamentoBasicAccount& Account, uint64_t nOperationID,
                                             bool bCleared) {
  // Goes from the last in the list to the first: with three subscribers the order is 2, 1, 0.
  Tell(m_lstReport, "NotifyReportUpdate", kBackward, &IReportNotifiable::OnReportUpdate, Account,
       nOperationID, bCleared);
}
// The percentage is passed on unchecked; keeping it in range is up to the caller.
void TRoutingSubscribers::NotifyReportProgressUpdate(TMessageID nMessageID, int32_t nPercent) {
  Tell(m_lstReport, "NotifyReportProgressUpdate", kBackward, &IReportNotifiable::OnReportProgressUpdate,
       nMessageID, nPercent);
}

// ---- Back office

void TRoutingSubscribers::NotifyBackOfficeMsgResult(TCorretora& Corretora, TRoteamentoAccount* Account,
                                                    const KrellBackOfficeMsgResultRec& MessageResult) {
  // Account may be null here, so subscribers must test it before use.
  Tell(m_lstBackOffice, "NotifyBackOfficeMsgResult", kBackward, &IBackOfficeNotifiable::BackOfficeMsgResult,
       Corretora, Account, MessageResult);
}
void TRoutingSubscribers::NotifyAccountInfoChange(TCorretora& Corretora, TRoteamentoAccount& Account) {
  Tell(m_lstBackOffice, "NotifyAccountInfoChange", kBackward, &IBackOfficeNotifiable::AccountInfoChange,
       Corretora, Account);
}

void TRoutingSubscribers::NotifyPositionChange(TCorretora& Corretora, TRoteamentoAccount& Account,
                                               TRoteamentoBasicAsset* AccountAsset) {
  // Subscribers also learn which asset has changed, or get null if the caller names none. The host
  // isn't told of the asset.
  Tell(m_lstBackOffice, "NotifyPositionChange", kBackward, &IBackOfficeNotifiable::PositionChange, Corretora,
       Account, AccountAsset);
  // The four values are copied out now, under the lock. Capturing the broker and the account by
  // reference instead would have the host's callback read them later without the lock, when they
  // may have changed or gone.
  m_Notices.TellHost([nBrokerID = Corretora.CorretoraID(), strNome = Corretora.NomeCompleto(),
                      strAccountID = Account.AccountID(),
                      strTitular = Account.NomeTitular()](IHostRouting& host) {
    host.PositionChange(nBrokerID, strNome, strAccountID, strTitular);
  });
}

void TRoutingSubscribers::NotifyNotaCorretagem(TCorretora& Corretora, TRoteamentoAccount& Account,
                                               const KrellNotasReturnRec& Notas) {
  Tell(m_lstBackOffice, "NotifyNotaCorretagem", kBackward, &IBackOfficeNotifiable::NotaCorretagem, Corretora,
       Account, Notas);
}
void TRoutingSubscribers::NotifyNotasList(TCorretora& Corretora, TRoteamentoAccount& Account,
                                          const KrellNotasListReturnRec& NotasLista) {
  Tell(m_lstBackOffice, "NotifyNotasList", kBackward, &IBackOfficeNotifiable::NotasList, Corretora, Account,
       NotasLista);
}
void TRoutingSubscribers::NotifyExtratoCC(TCorretora& Corretora, TRoteamentoAccount& Account,
                                          const KrellExtratoCCReturnRec& Extrato) {
  Tell(m_lstBackOffice, "NotifyExtratoCC", kBackward, &IBackOfficeNotifiable::ExtratoCC, Corretora, Account,
       Extrato);
}
void TRoutingSubscribers::NotifyFinancialBalance(TCorretora& Corretora, TRoteamentoAccount& Account,
                                                 const KrellBalanceReturnRec& Balance) {
  Tell(m_lstBackOffice, "NotifyFinancialBalance", kBackward, &IBackOfficeNotifiable::FinancialBalance,
       Corretora, Account, Balance);
}
void TRoutingSubscribers::NotifyProventos(TCorretora& Corretora, TRoteamentoAccount& Account,
                                          const KrellProventosReturnRec& Provento) {
  Tell(m_lstBackOffice, "NotifyProventos", kBackward, &IBackOfficeNotifiable::PrevisaoProventos, Corretora,
       Account, Provento);
}
// Has no account to pass: subscribers get the broker and the record only.
void TRoutingSubscribers::NotifyRelCorretagem(TCorretora& Corretora,
                                              const KrellCorretagemReturnRec& Corretagem) {
  Tell(m_lstBackOffice, "NotifyRelCorretagem", kBackward, &IBackOfficeNotifiable::RelatorioCorretagem,
       Corretora, Corretagem);
}

// ---- Treasury bonds of an account

void TRoutingSubscribers::NotifyUserTitlesChange(TCorretora& Corretora, TRoteamentoAccount& Account) {
  // The report has neither index nor class and reads "TRoteamentoManager.NotifyUserTitlesChange :
  // ERROR=", followed by the error's text.
  Tell(m_lstTesouro, "NotifyUserTitlesChange", kUnnamed, &IOrderTesouroNotifiable::OnUserTitlesChange,
       Corretora, Account);
}
void TRoutingSubscribers::NotifyTesouroUserOrdersChange(TCorretora& Corretora, TRoteamentoAccount& Account) {
  Tell(m_lstTesouro, "NotifyTesouroUserOrdersChange", kUnnamed, &IOrderTesouroNotifiable::OnUserOrdersChange,
       Corretora, Account);
}

// ---- Exposure and strategies

void TRoutingSubscribers::NotifyAccountBalanceChange(TCorretora& Corretora, TRoteamentoAccount& Account) {
  // A failure is reported by class without the index, as in "NotifyAccountBalanceChange Class=TFoo
  // ERROR=". Slow calls are not logged.
  Tell(m_lstExposure, "NotifyAccountBalanceChange", kByClass,
       &IRoteamentoAccountExposureNotifiable::OnAccountBalanceChange, Corretora, Account);
}
void TRoutingSubscribers::NotifyAccountMarginChange(TCorretora& Corretora, TRoteamentoAccount& Account) {
  Tell(m_lstExposure, "NotifyAccountMarginChange", kByClass,
       &IRoteamentoAccountExposureNotifiable::OnAccountMarginChange, Corretora, Account);
}
// Carries no broker or account, so whatever a subscriber needs to find its strategy must come from
// the result itself.
void TRoutingSubscribers::NotifyOCOStrategyResult(const StrategyResultRec& StrategyResult) {
  Tell(m_lstOcoStrategy, "NotifyOCOStrategyResult", kByClass,
       &IRoteamentoStrategyNotibiable::OnOCOStrategyResult, StrategyResult);
}
// Has its own list: a subscriber in m_lstExposure doesn't hear of this unless it is in
// m_lstCindralExposure too.
void TRoutingSubscribers::NotifyCindralExposureChange(TCorretora& Corretora, TRoteamentoAccount& Account) {
  Tell(m_lstCindralExposure, "NotifyCindralExposureChange", kByClass,
       &IRoteamentoCindralExposureNotifiable::OnCindralExposureChange, Corretora, Account);
}

}  // namespace kestro
