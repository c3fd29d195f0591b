// What the server says of sub-accounts and of the limits of accounts.
#include <string>
#include <utility>

#include "logging/LogU.h"
#include "records/RecordText.h"
#include "records/RiskRecords.h"
#include "records/SubAccountRecords.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/RoteamentoManagerU.h"

namespace kestro {
namespace {

constexpr size_t kManyAccounts = 10;  // from which the subscribers are told once for all

}  // namespace

// Applies a list to its account, which is made when it is not known yet, and tells whoever wants to know.
template <class Apply, class Notify>
void TRoteamentoManager::UpdateSubAccounts(TBrokerID nBrokerID, const std::string& strAccountID,
                                           std::string_view strName, const std::string& strWhat,
                                           Apply&& apply, Notify&& notify) {
  TCorretora& broker = *GetCorretoraByID(nBrokerID, true);
  TRoteamentoAccount* const account = broker.GetAccountByID(strAccountID, true);
  const bool changed = account && apply(*account);
  if (changed) std::invoke(notify, m_Subscribers, broker, *account);
  LogRoteamento(RecordText("TRoteamentoManager.", strName, " : Corretora=", nBrokerID,
                           " Conta=", strAccountID, strWhat, " Notify=", changed));
}

void TRoteamentoManager::ProcessSubAccountList(TBrokerID nBrokerID, const KrellSubAccountReturn& list) {
  UpdateSubAccounts(
      nBrokerID, list.strAccountID, "ProcessSubAccountList",
      RecordText(" Count=", list.lstSubAccounts.size()),
      [&](TRoteamentoAccount& account) { return account.UpdateSubAccountDefinition(list.lstSubAccounts); },
      &TRoutingSubscribers::NotifySubAccountList);
  ProcessPendingList({&nBrokerID, 1});
}
void TRoteamentoManager::ProcessSubAccountPlanList(TBrokerID nBrokerID,
                                                   const KrellSubAccountPlanReturn& list) {
  UpdateSubAccounts(
      nBrokerID, list.strAccountID, "ProcessSubAccountPlanList",
      RecordText(" Count=", list.lstSubAccountPlans.size()),
      [&](TRoteamentoAccount& account) {
        return account.UpdateSubAccountPlanDefinition(list.lstSubAccountPlans);
      },
      &TRoutingSubscribers::NotifySubAccountPlan);
  ProcessPendingList({&nBrokerID, 1});
}

void TRoteamentoManager::ProcessSubAccountAssetClass(TBrokerID nBrokerID,
                                                     const KrellSubAccountPlanReturn& list) {
  UpdateSubAccounts(
      nBrokerID, list.strAccountID, "ProcessSubAccountAssetClass",
      RecordText(" Count=", list.lstAssetClass.size()),
      [&](TRoteamentoAccount& account) { return account.UpdateSubAccountAssetClass(list.lstAssetClass); },
      &TRoutingSubscribers::NotifySubAccountPlan);
  ProcessPendingList({&nBrokerID, 1});
}

void TRoteamentoManager::ProcessSubAccountPnlBlock(TBrokerID nBrokerID,
                                                   const KrellSubAccountPlanReturn& list) {
  UpdateSubAccounts(
      nBrokerID, list.strAccountID, "ProcessSubAccountPnlBlock",
      RecordText(" Count=", list.lstSubAccountPlans.size()),
      [&](TRoteamentoAccount& account) { return account.UpdateSubAccountPnlBlock(list.lstSubAccountPlans); },
      &TRoutingSubscribers::NotifySubAccountPlan);
  ProcessPendingList({&nBrokerID, 1});
}

void TRoteamentoManager::ProcessSubAccountGroupList(TBrokerID nBrokerID,
                                                    const KrellSubAccountGroupReturn& list) {
  UpdateSubAccounts(
      nBrokerID, list.strAccountID, "ProcessSubAccountGroupList",
      RecordText(" Count=", list.lstSubAccountGroups.size()),
      [&](TRoteamentoAccount& account) {
        return account.UpdateSubAccountGroupDefinition(list.lstSubAccountGroups);
      },
      &TRoutingSubscribers::NotifySubAccountGroup);
  ProcessPendingList({&nBrokerID, 1});
}

void TRoteamentoManager::ProcessSubAccountAssetRisk(TBrokerID nBrokerID,
                                                    const std::vector<SubAssetRisk>& list) {
  if (list.empty()) return;
  UpdateSubAccounts(
      nBrokerID, list[0].strAccountID, "ProcessSubAccountAssetRisk", {},
      [&](TRoteamentoAccount& account) { return account.UpdateAssetRiskRerize(list); },
      &TRoutingSubscribers::NotifySubAccountPlan);
  ProcessPendingList({&nBrokerID, 1});
}

void TRoteamentoManager::ProcessSubAccountPlanPrefix(TBrokerID nBrokerID,
                                                     const std::vector<AssetPrefix>& list) {
  if (list.empty()) return;
  UpdateSubAccounts(
      nBrokerID, list[0].strAccountID, "ProcessSubAccountPlanPrefix", {},
      [&](TRoteamentoAccount& account) { return account.UpdateSubAccountPlanPrefix(list); },
      &TRoutingSubscribers::NotifySubAccountPlan);
  ProcessPendingList({&nBrokerID, 1});
}

void TRoteamentoManager::ProcessSubAccountAssetList(TBrokerID nBrokerID,
                                                    const SubAccountPlanListRequest& list) {
  UpdateSubAccounts(
      nBrokerID, list.strAccountID, "ProcessSubAccountAssetList", RecordText(" ProfileID=", list.nProfileID),
      [&](TRoteamentoAccount& account) {
        return account.UpdateSubAccountPlanAssetList(list.nProfileID, list.lstAssetsAllowed);
      },
      &TRoutingSubscribers::NotifySubAccountPlan);
}

void TRoteamentoManager::ProcessSubAccountBrokerage(TBrokerID nBrokerID,
                                                    const KrellSubAccountBrokerageReturn& list) {
  TCorretora& broker = *GetCorretoraByID(nBrokerID, true);
  TRoteamentoAccount* const account = FindReported(broker, list.strAccountID, "ProcessSubAccountBrokerage");
  const bool changed = account && account->UpdateSubAccountBrokerage(
                                      list.lstBrokerages, list.lstBrokeragesPrefix, list.lstRerizeBrokerages);
  if (changed) m_Subscribers.NotifySubAccountBrokerage(broker, *account);
  const std::string name = "TRoteamentoManager.ProcessSubAccountBrokerage : ";
  LogRoteamento(RecordText(name, "Corretora=", nBrokerID, " Conta=", list.strAccountID, " Notify=", changed));
  const auto log = [&](const std::string& prefix, const SubAccountBrokerageDesc& b, const std::string& end) {
    LogRoteamento(RecordText(name, prefix, "Brokerage=", b.curBrokerage, " ISSTax=", b.sISSTax,
                             " Emoluments=", b.sEmoluments, " dtStart=", DateTimeToStr(b.dtStart), end));
  };
  for (const auto& brokerage : list.lstBrokerages) log({}, brokerage, {});
  for (const auto& brokerage : list.lstBrokeragesPrefix)
    log("Prefix=" + brokerage.strPrefix + " ", brokerage, RecordText(" Valid=", brokerage.bValid));
  for (const auto& brokerage : list.lstRerizeBrokerages) log({}, brokerage, {});
}

void TRoteamentoManager::ProcessSubAccountPropInfoReturn(TBrokerID nBrokerID,
                                                         const SubAccountPropDesc& info) {
  TCorretora& broker = *GetCorretoraByID(nBrokerID, true);
  TRoteamentoAccount* const account = broker.GetAccountByID(info.strAccountID);
  const bool changed = account && account->UpdateSubAccountDisable(info.bBlocked);
  if (changed) m_Subscribers.NotifyAccountChange(&broker, account);
  LogRoteamento(RecordText("TRoteamentoManager.ProcessSubAccountPropInfoReturn : Corretora=", nBrokerID,
                           " Conta=", info.strAccountID, " Blocked=", info.bBlocked, " Notify=", changed));
}

void TRoteamentoManager::ProcessSubAccountLosses(TBrokerID nBrokerID,
                                                 const std::vector<KrellSubAccountLosses>& list) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  TRoteamentoAccount* const account =
      broker && !list.empty() ? broker->GetAccountByID(list[0].strAccountID) : nullptr;
  if (account && account->UpdateSubAccountLosses(list)) m_Subscribers.NotifySubAccountPlan(*broker, *account);
}

// Limits of accounts

void TRoteamentoManager::ProcessRiskAccountList(TBrokerID nBrokerID, const TKrellRiskAccounts& accounts) {
  LogRoteamento(RecordText("TRoteamentoManager.ProcessRiskAccountList : TotalAcc=", accounts.size(),
                           " BrokerID=", nBrokerID));
  TCorretora& broker = *GetCorretoraByID(nBrokerID, true);
  const bool tellEach = accounts.size() < kManyAccounts;
  for (const auto& [id, risk] : accounts) {
    TRoteamentoAccount* const account = broker.GetAccountByID(id, true);
    if (!account) {
      LogRoteamento("TRoteamentoManager.ProcessRiskAccountList: Account not found " + id);
    } else if (account->UpdateRiskDefinition(&risk) && tellEach) {
      m_Subscribers.NotifyRiskAccountChange(broker, account);
    }
  }
  if (!tellEach) m_Subscribers.NotifyRiskAccountChange(broker, nullptr);
  ProcessPendingList({&nBrokerID, 1});
}

void TRoteamentoManager::ProcessRiskGroupList(TBrokerID nBrokerID,
                                              const std::vector<KrellRiskGroupRec>& groups) {
  TCorretora& broker = *GetCorretoraByID(nBrokerID, true);
  if (broker.UpdateRiskGroupsList(groups)) m_Subscribers.NotifyRiskGroupChange(broker);
}

void TRoteamentoManager::ProcessRiskInfoMargem(TBrokerID nBrokerID, const KrellRiskMargemRec& margem) {
  if (TCorretora* const broker = GetCorretoraByID(margem.nBrokerID)) {
    if (TRoteamentoAccount* const account = broker->GetAccountByID(margem.strAccountID, true)) {
      account->UpdateInfoMargem(margem);
      m_Subscribers.NotifyRiskInfoMargemChange(*broker, *account);
    }
  }
  ProcessPendingList({&nBrokerID, 1});
}

void TRoteamentoManager::ProcessRiskLimitsResult(TBrokerID nBrokerID,
                                                 const KrellRiskLimitsUpdateRec& limits) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  TRoteamentoAccount* const account = broker ? broker->GetAccountByID(limits.strAccountID) : nullptr;
  if (account && account->UpdateRiskLimits(&limits)) m_Subscribers.NotifyRiskLimitsChange(*account);
}

}  // namespace kestro
