/*
 * Holds the lists of those who want to hear of changes in the routing model, one list for each
 * kind of interface, and offers one Notify method for each kind of change. The manager changes its
 * model first and then calls the matching method, which calls the subscribers before it returns.
 * Changes that concern the host are then queued in the TRoutingNotices given at construction, so
 * the host hears of them later and without the lock. An object that implements several of the
 * interfaces has to be added to each list separately.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "logging/ListSubscriberU.h"
#include "logging/TimedRounds.h"
#include "routing/manager/RoteamentoNotifiableU.h"

namespace kestro {

// A declaration is enough here, as only a reference is kept.
class TRoutingNotices;

// Whom the routing manager tells what. On the connector thread, under the routing lock.
//
// The notifications also reach the host, where it has a callback for them.
class TRoutingSubscribers final {
 public:
  // Keeps a reference, so the notices have to outlive this object.
  explicit TRoutingSubscribers(TRoutingNotices& notices) : m_Notices(notices) {}

  // The subscriber must be removed before it is destroyed, or the next notification would call
  // through a stale pointer.
  void AddRoteamentoSubscriber(IRoteamentoNotifiable* a_Notifiable);
  void RemoveRoteamentoSubscriber(IRoteamentoNotifiable* a_Notifiable);
  // Unlike the routing subscribers, these come and go without a line in the log.
  void AddBackOfficeSubscriber(IBackOfficeNotifiable* a_Notifiable) { m_lstBackOffice.Add(a_Notifiable); }
  void RemoveBackOfficeSubscriber(IBackOfficeNotifiable* a_Notifiable) {
    m_lstBackOffice.Remove(a_Notifiable);
  }

  // The others, for whoever shows what they tell of: nobody does in this library.
  TListSubscriber<IGroupNotifiable> m_lstGroup;
  // These lists are open to callers, who add to and remove from them directly. That has to happen
  // on the same thread and under the same lock as the notifications, which walk them.
  TListSubscriber<ISubAccountNotifiable> m_lstSubAccount;
  TListSubscriber<IRiskNotifiable> m_lstRisk;
  TListSubscriber<IRiskLimitsNotifiable> m_lstRiskLimits;
  TListSubscriber<IKestroRiskInnerNotifiable> m_lstRiskInner;
  // Told within m_FinancialRounds, unlike the other lists.
  TListSubscriber<IFinancialNotifiable> m_lstFinancial;
  TListSubscriber<IReportNotifiable> m_lstReport;
  TListSubscriber<IRoteamentoAccountExposureNotifiable> m_lstExposure;
  TListSubscriber<IRoteamentoStrategyNotibiable> m_lstOcoStrategy;
  TListSubscriber<IRoteamentoCindralExposureNotifiable> m_lstCindralExposure;
  TListSubscriber<IOrderTesouroNotifiable> m_lstTesouro;

  // ---- Brokers, accounts and orders

  void NotifyBrokerConnectionStateChange(TCorretora& Corretora, TBrokerConnectionState State,
                                         TBrokerConnectionService csService);
  void NotifyQuellarConnectionStateChange(TBrokerConnectionState State);
  // Parameters that are pointers, here and below, may be null; those that are references need an
  // existing object.
  void NotifyAccountChange(TCorretora* Corretora, TRoteamentoAccount* Account);
  void NotifyBrokerDeleted(TCorretora& Corretora);
  void NotifyBrokerAccountListChanged(TCorretora& Corretora);
  void NotifyBrokerChanged(TCorretora& Corretora);
  void NotifyAccountTradeHistory(TCorretora& Corretora, TRoteamentoAccount& Account);
  // The host gets the order's values as well, but neither the account nor outType.
  void NotifyOrderChange(TCorretora* Corretora, TRoteamentoAccount* Account, TRoteamentoOrder& Order,
                         TOrderUpdateType outType);
  void NotifyOrderListChange(TCorretora& Corretora, TRoteamentoAccount* Account);
  void NotifyEventList(TCorretora& Corretora, TRoteamentoAccount& Account, TRoteamentoOrder* Order,
                       const std::vector<KrellOrderEventRec>& lstEvents);
  // strPassword needs to last for the call only.
  void NotifyPasswordChange(TRoutingLoginResult Result, bool bSavePassword, std::string_view strPassword);
  void NotifyGHPInfoChange(TCorretora& Corretora);

  // ---- Groups, sub-accounts, risk

  void NotifyGroupChange(TRoteamentoGroupAccount& Group);
  void NotifyGroupListChanged();
  void NotifyGroupRenamed(TRoteamentoGroupAccount& Group, const std::string& strOldName);
  void NotifySubAccountList(TCorretora& Corretora, TRoteamentoAccount& Account);
  void NotifySubAccountPlan(TCorretora& Corretora, TRoteamentoAccount& Account);
  void NotifySubAccountGroup(TCorretora& Corretora, TRoteamentoAccount& Account);
  void NotifySubAccountBrokerage(TCorretora& Corretora, TRoteamentoAccount& Account);
  void NotifyRiskInfoMargemChange(TCorretora& Corretora, TRoteamentoAccount& Account);
  void NotifyRiskAccountChange(TCorretora& Corretora, TRoteamentoAccount* Account);
  void NotifyRiskGroupChange(TCorretora& Corretora);
  void NotifyRiskLimitsChange(TRoteamentoAccount& Account);
  void NotifyKestroRiskInnerInfoChange(TCorretora& Corretora);
  void NotifyKestroRiskInnerSummaryChange(TCorretora& Corretora);

  // ---- Results and performance reports

  void NotifyFinancialResultChange(TCorretora* Corretora, TRoteamentoBasicAccount* Account,
                                   TRoteamentoBasicAsset* AccountAsset, TFinancialResultChangeType frcType,
                                   bool bUpdateBrokerage);
  void NotifyReportUpdate(TRoteamentoBasicAccount& Account, uint64_t nOperationID, bool bCleared);
  void NotifyReportProgressUpdate(TMessageID nMessageID, int32_t nPercent);

  // ---- Back office

  void NotifyBackOfficeMsgResult(TCorretora& Corretora, TRoteamentoAccount* Account,
                                 const KrellBackOfficeMsgResultRec& MessageResult);
  void NotifyAccountInfoChange(TCorretora& Corretora, TRoteamentoAccount& Account);
  // Without an asset subscribers get null and can't tell which position has changed, so they have
  // to treat the whole account as changed.
  void NotifyPositionChange(TCorretora& Corretora, TRoteamentoAccount& Account,
                            TRoteamentoBasicAsset* AccountAsset = nullptr);
  void NotifyNotaCorretagem(TCorretora& Corretora, TRoteamentoAccount& Account,
                            const KrellNotasReturnRec& Notas);
  void NotifyNotasList(TCorretora& Corretora, TRoteamentoAccount& Account,
                       const KrellNotasListReturnRec& NotasLista);
  void NotifyExtratoCC(TCorretora& Corretora, TRoteamentoAccount& Account,
                       const KrellExtratoCCReturnRec& Extrato);
  void NotifyFinancialBalance(TCorretora& Corretora, TRoteamentoAccount& Account,
                              const KrellBalanceReturnRec& Balance);
  void NotifyProventos(TCorretora& Corretora, TRoteamentoAccount& Account,
                       const KrellProventosReturnRec& Provento);
  // The only back office notification without an account.
  void NotifyRelCorretagem(TCorretora& Corretora, const KrellCorretagemReturnRec& Corretagem);

  // ---- Treasury bonds of an account

  void NotifyUserTitlesChange(TCorretora& Corretora, TRoteamentoAccount& Account);
  void NotifyTesouroUserOrdersChange(TCorretora& Corretora, TRoteamentoAccount& Account);

  // ---- Exposure and strategies

  void NotifyAccountBalanceChange(TCorretora& Corretora, TRoteamentoAccount& Account);
  void NotifyAccountMarginChange(TCorretora& Corretora, TRoteamentoAccount& Account);
  void NotifyOCOStrategyResult(const StrategyResultRec& StrategyResult);
  void NotifyCindralExposureChange(TCorretora& Corretora, TRoteamentoAccount& Account);

 private:
  // Where the host's share of the notifications goes; used by the two connection state methods,
  // NotifyOrderChange and NotifyPositionChange.
  TRoutingNotices& m_Notices;
  // Private, unlike the lists above, so that adding and removing go through the methods that log
  // them.
  TListSubscriber<IRoteamentoNotifiable> m_lstRouting;
  TListSubscriber<IBackOfficeNotifiable> m_lstBackOffice;
  // A member and not a local of NotifyFinancialResultChange, so that it lasts from one round to
  // the next.
  TTimedRounds m_FinancialRounds;
};

}  // namespace kestro
