// The sub-accounts of an account, the plans that limit them, their groups and what they pay.

#include <algorithm>
#include <utility>

#include "logging/LogU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/client/DamagedLists.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/AccountTexts.h"

namespace kestro {
namespace {

template <class Record, class... Fields>
bool IsSame(const Record& a, const Record& b, Fields... fields) {
  return ((a.*fields == b.*fields) && ...);
}
// Whether something has changed.
template <class Record, class... Fields>
bool Assign(Record& to, const Record& from, Fields... fields) {
  if (IsSame(to, from, fields...)) return false;
  ((to.*fields = from.*fields), ...);
  return true;
}

// By spot, futures and options.
std::vector<SubAccountAsset> NewAssetClasses() {
  return std::vector<SubAccountAsset>(3, NewSubAccountAsset());
}

bool IsSamePlan(const SubAccountPlanDesc& a, const SubAccountPlanDesc& b) {
  using P = TSubAccountPlanSettings;
  return IsSame<P>(a, b, &P::strAccountID, &P::strNome, &P::nProfileID, &P::nPosicaoMaximaMiniBMF,
                   &P::nPosicaoMaximaDIBMF, &P::nLongCapitalPosition, &P::nShortCapitalPosition,
                   &P::nLongCapitalPositionOpcoes, &P::nShortCapitalPositionOpcoes, &P::curLimitePerdaDiaria,
                   &P::curLimitePerdaMes, &P::curLimiteDrawdownDiario, &P::curLimiteDrawdownMensal,
                   &P::bHabilitadoBovespa, &P::bHabilitadoBMF, &P::bVendaDescoberto,
                   &P::bHabilitadoFracionario, &P::bHabilitadoOpcoes, &P::bVendaDescobertoOpcoes,
                   &P::bZeragemEnabled, &P::bZeragemBMF, &P::bZeragemBovespa, &P::nZeragemMinutos,
                   &P::bBloqueiaPrecoMedio, &P::curLimitePerdaTotal, &P::curLimiteGanhoTotal,
                   &P::nLimitePerdasConsecutivas, &P::nLimiteNumeroOperacoes, &P::dtHorarioBloqueio,
                   &P::RiskCurrency, &P::dOperationalLimit, &P::bAllowedAllAssets);
}

}  // namespace

// ---- Sub-accounts

TRoteamentoSubAccount* TRoteamentoAccount::GetSubAccountByID(std::string_view strSubAccountID) const {
  if (strSubAccountID.empty()) return nullptr;
  const auto* const found = m_dctSubAccounts.Find(std::string(strSubAccountID));
  return found ? found->get() : nullptr;
}

std::string TRoteamentoAccount::GetSubTitular(std::string_view strSubAccountID) const {
  const TRoteamentoSubAccount* const subAccount = GetSubAccountByID(strSubAccountID);
  return subAccount ? subAccount->SubTitular() : std::string();
}

bool TRoteamentoAccount::HasSubAccounts() const {
  return m_utUserType == TUserType::utPropOffice || m_utUserType == TUserType::utPropManager;
}

TRoteamentoSubAccount& TRoteamentoAccount::AddSubAccount(std::unique_ptr<TRoteamentoSubAccount> subAccount) {
  std::string id = subAccount->SubAccountID();
  TRoteamentoSubAccount& added = *m_dctSubAccounts.Add(std::move(id), std::move(subAccount));
  if (m_Position) added.Init();
  return added;
}

void TRoteamentoAccount::RemoveSubAccount(const std::string& strSubAccountID) {
  auto* const found = m_dctSubAccounts.Find(strSubAccountID);
  if (!found) return;
  const std::unique_ptr<TRoteamentoSubAccount> removed = std::move(*found);
  m_dctSubAccounts.Remove(strSubAccountID);
  removed->Close();
}

void TRoteamentoAccount::DeleteAllSubAccounts() {
  if (m_dctSubAccounts.Count() == 0) return;
  LogRoteamento("TRoteamentoAccount.DeleteAllSubAccounts: Removendo todas as Subcontas : AccountID=" +
                m_strAccountID);
  while (m_dctSubAccounts.Count() > 0) RemoveSubAccount(m_dctSubAccounts.GetValueByIndex(0)->SubAccountID());
}

bool TRoteamentoAccount::UpdateSubAccountDefinition(const std::vector<SubAccountDesc>& lstSubAccounts) {
  bool isChanged = std::exchange(m_bCanEraseSubAccount, false);
  const auto remove = [&](const std::string& id, std::string_view reason) {
    LogRoteamento(RecordText("RoteamentoAccountU.UpdateSubAccountDefinition: Subconta ", reason,
                             " removida : AccountID=", m_strAccountID, " SubAccountID=", id));
    RemoveSubAccount(id);
    isChanged = true;
  };
  if (isChanged && !IsDamaged(lstSubAccounts)) {
    std::vector<std::string> ids;
    for (const auto& subAccount : m_dctSubAccounts.Values()) ids.push_back(subAccount->SubAccountID());
    for (const std::string& id : ids) {
      if (std::ranges::find(lstSubAccounts, id, &SubAccountDesc::strSubAccountID) == lstSubAccounts.end())
        remove(id, "não encontrada");
    }
  }
  for (const SubAccountDesc& desc : lstSubAccounts) {
    TRoteamentoSubAccount* const known = GetSubAccountByID(desc.strSubAccountID);
    if (desc.bValid && known) {
      isChanged |= known->UpdateSubAccount(desc);
    } else if (desc.bValid && !desc.strSubAccountID.empty()) {
      AddSubAccount(std::make_unique<TRoteamentoSubAccount>(*this, desc.strSubAccountID, desc.strNomeTitular,
                                                            desc.bHabilitado, desc.nSubAccountPlanoID));
      isChanged = true;
    } else if (known) {
      remove(desc.strSubAccountID, "inválida");
    }
  }
  m_bValidSubAccounts = true;
  if (m_dctSubAccounts.Count() == 0) {
    LogRoteamento("RoteamentoAccountU.UpdateSubAccountDefinition: Lista de Subcontas vazia : AccountID=" +
                  m_strAccountID);
  }

  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->ClearOrders(false);
  for (TRoteamentoOrder& order : m_lstOrdersToday.Orders()) {
    if (TRoteamentoAccountPosition* const position = SubPosition(order.SubConta()))
      position->UpdateOrder(order, {});
  }
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->RecountOrders();
  RefreshAccountBrokerage();
  ProcessPendingList();
  return isChanged;
}

bool TRoteamentoAccount::UpdateSubAccountLosses(const std::vector<KrellSubAccountLosses>& lstLosses) {
  bool isChanged = false;
  for (const KrellSubAccountLosses& losses : lstLosses) {
    TRoteamentoSubAccount* const subAccount = GetSubAccountByID(losses.strSubAccountID);
    if (!subAccount || (subAccount->MaxMonthlyLoss() == losses.curMaxMonthlyLoss &&
                        subAccount->MaxTotalLoss() == losses.curMaxTotalLoss)) {
      continue;
    }
    subAccount->SetLosses(losses.curMaxMonthlyLoss, losses.curMaxTotalLoss, losses.dtLastUpdate);
    isChanged = true;
    LogRoteamento(
        RecordText("TRoteamentoAccount.UpdateSubAccountLosses : CHANGE : CorretoraID=", m_nCorretoraID,
                   " AccountID=", m_strAccountID, " SubAccountID=", losses.strSubAccountID,
                   " MaxMonthlyLoss=", losses.curMaxMonthlyLoss, " MaxTotalLoss=", losses.curMaxTotalLoss,
                   " dtLastUpdate=", DateTimeToStr(losses.dtLastUpdate)));
  }
  return isChanged;
}

bool TRoteamentoAccount::UpdateSubAccountDisable(bool bDisabled) {
  return std::exchange(m_bSubAccountsDisabled, bDisabled) != bDisabled;
}

// ---- Plans

SubAccountPlanDesc* TRoteamentoAccount::FindPlan(int32_t nProfileID) {
  const auto found = std::ranges::find(m_lstSubAccountsPlans, nProfileID, &SubAccountPlanDesc::nProfileID);
  return found != m_lstSubAccountsPlans.end() ? &*found : nullptr;
}

bool TRoteamentoAccount::ErasePlansOnce() {
  if (!std::exchange(m_bCanErasePlan, false) || m_lstSubAccountsPlans.empty()) return false;
  m_lstSubAccountsPlans.clear();
  return true;
}

bool TRoteamentoAccount::ErasePlan(int32_t nProfileID) {
  return std::erase_if(m_lstSubAccountsPlans,
                       [&](const SubAccountPlanDesc& plan) { return plan.nProfileID == nProfileID; }) > 0;
}

void TRoteamentoAccount::SetPendingPlanAssetList(std::string a_PlanName,
                                                 SubAccountPlanListRequest a_Request) {
  m_dctPendingPlanAssetList.insert_or_assign(std::move(a_PlanName), std::move(a_Request));
}

bool TRoteamentoAccount::UpdateSubAccountPlanDefinition(std::vector<SubAccountPlanDesc> lstPlans) {
  if (IsDamaged(lstPlans)) {
    m_bCanErasePlan = false;
    lstPlans.pop_back();
  }
  bool isChanged = ErasePlansOnce();
  for (SubAccountPlanDesc& plan : lstPlans) {
    if (!plan.bValid) {
      isChanged |= ErasePlan(plan.nProfileID);
      continue;
    }
    if (auto pending = m_dctPendingPlanAssetList.extract(plan.strNome)) {
      pending.mapped().nProfileID = plan.nProfileID;
      std::string error;
      m_Corretora.SendSubAccountPlanAssetList(plan.strAccountID, plan, error, std::move(pending.mapped()));
    }
    SubAccountPlanDesc* const known = FindPlan(plan.nProfileID);
    if (known && IsSamePlan(*known, plan)) continue;
    if (known) {
      plan.lstAssetsAllowed = std::move(known->lstAssetsAllowed);
      *known = std::move(plan);
    } else {
      m_lstSubAccountsPlans.push_back(std::move(plan));
    }
    isChanged = true;
  }
  return isChanged;
}

bool TRoteamentoAccount::UpdateSubAccountPnlBlock(const std::vector<SubAccountPlanDesc>& lstPlans) {
  if (IsDamaged(lstPlans)) m_bCanErasePlan = false;
  bool isChanged = ErasePlansOnce();
  for (const SubAccountPlanDesc& plan : lstPlans) {
    if (plan.strAccountID.empty()) continue;  // it could not be read
    if (SubAccountPlanDesc* const known = FindPlan(plan.nProfileID)) {
      using P = TSubAccountPlanSettings;
      isChanged |=
          Assign<P>(*known, plan, &P::strAccountID, &P::strNome, &P::curLimitePerdaDiaria,
                    &P::nLimitePerdasConsecutivas, &P::curLimitePerdaMes, &P::curLimiteDrawdownDiario,
                    &P::curLimiteDrawdownMensal, &P::bBloqueiaPrecoMedio, &P::curLimitePerdaTotal,
                    &P::curLimiteGanhoTotal, &P::nLimiteNumeroOperacoes, &P::RiskCurrency);
    } else {
      m_lstSubAccountsPlans.push_back(
          {static_cast<const TSubAccountPlanSettings&>(plan), {}, NewAssetClasses(), {}});
      isChanged = true;
    }
  }
  return isChanged;
}

bool TRoteamentoAccount::UpdateSubAccountAssetClass(const std::vector<SubAccountAsset>& lstAssetClass) {
  bool isChanged = false;
  for (const SubAccountAsset& received : lstAssetClass) {
    if (received.bDelete) {
      isChanged |= ErasePlan(received.nProfileID);
      continue;
    }
    const int32_t index = AssetRiskKindToIndex(received.acAssetClass);
    if (index < 0) continue;
    SubAccountPlanDesc* plan = FindPlan(received.nProfileID);
    if (!plan) {
      plan = &m_lstSubAccountsPlans.emplace_back();
      plan->nBrokerID = received.nBrokerID;
      plan->nProfileID = received.nProfileID;
      plan->strNome = received.strNome;
      plan->RiskCurrency = received.rcRiskCurrency;
      isChanged = true;
    }
    if (plan->lstAssetClass.size() != 3) plan->lstAssetClass = NewAssetClasses();
    using A = SubAccountAsset;
    isChanged |=
        Assign(plan->lstAssetClass[static_cast<size_t>(index)], received, &A::strAccountID, &A::strNome,
               &A::curMarginBuy, &A::curMarginSell, &A::bDelete, &A::acAssetClass, &A::rcRiskCurrency,
               &A::bAllow, &A::bAllowShortSelling, &A::rpPermission, &A::bZeroAtBlock);
  }
  return isChanged;
}

bool TRoteamentoAccount::UpdateAssetRiskRerize(const std::vector<SubAssetRisk>& lstAssetRisk) {
  bool isChanged = false;
  for (SubAccountPlanDesc& plan : m_lstSubAccountsPlans) {
    for (SubAccountAsset& assetClass : plan.lstAssetClass) assetClass.lstAssetRisk.clear();
    for (const SubAssetRisk& received : lstAssetRisk) {
      if (received.nProfileID != plan.nProfileID) continue;
      isChanged = true;
      const auto index = static_cast<size_t>(AssetRiskKindToIndex(received.acAssetClass));
      if (index >= plan.lstAssetClass.size()) continue;
      SubAssetRisk& risk = plan.lstAssetClass[index].lstAssetRisk.emplace_back(received);
      risk.nBrokerID = plan.nBrokerID;
      risk.strAccountID = plan.strAccountID;
      risk.nMessageID = {};
    }
  }
  return isChanged;
}

bool TRoteamentoAccount::UpdateSubAccountPlanPrefix(const std::vector<ForexPrefixRequest>& lstPrefix) {
  for (const ForexPrefixRequest& prefix : lstPrefix) {
    if (prefix.bHabilitado) continue;
    LogError(RecordText("TRoteamentoAccount.UpdateSubAccountPlanPrefix : Prefixo Desabilitado - Corretora=",
                        prefix.nBrokerID, " Conta=", prefix.strAccountID, " PlanoID=", prefix.nPlanoID,
                        " Prefixo=", prefix.strPrefix, " Qtd=", prefix.nQtd));
  }
  bool isChanged = false;
  for (SubAccountPlanDesc& plan : m_lstSubAccountsPlans) {
    plan.lstPrefix.clear();
    for (const ForexPrefixRequest& received : lstPrefix) {
      if (!received.bHabilitado || received.nPlanoID != plan.nProfileID) continue;
      AssetPrefix& prefix = plan.lstPrefix.emplace_back(received);
      prefix.nBrokerID = plan.nBrokerID;
      prefix.strAccountID = plan.strAccountID;
      prefix.nMessageID = TMessageID::None;
      prefix.bValid = true;
      isChanged = true;
    }
  }
  return isChanged;
}

bool TRoteamentoAccount::UpdateSubAccountPlanAssetList(int32_t nProfileID,
                                                       const std::vector<AssetAllowedRequest>& lstAssets) {
  SubAccountPlanDesc* const plan = FindPlan(nProfileID);
  if (!plan) return false;
  const bool isChanged = !plan->lstAssetsAllowed.empty() || !lstAssets.empty();
  plan->lstAssetsAllowed.clear();
  for (const AssetAllowedRequest& asset : lstAssets)
    plan->lstAssetsAllowed.push_back({{asset.strTicker, asset.nBolsa, 0}, asset.bEnabled});
  return isChanged;
}

// ---- Groups and brokerage

bool TRoteamentoAccount::UpdateSubAccountGroupDefinition(std::vector<SubAccountGroupDesc> lstGroups) {
  if (IsDamaged(lstGroups)) {
    m_bCanEraseOffice = false;
    lstGroups.pop_back();
  }
  bool isChanged = std::exchange(m_bCanEraseOffice, false) && !m_lstSubAccountsGroups.empty();
  if (isChanged) m_lstSubAccountsGroups.clear();
  for (SubAccountGroupDesc& group : lstGroups) {
    const auto known = std::ranges::find(m_lstSubAccountsGroups, group.nSubAccountGroupID,
                                         &SubAccountGroupDesc::nSubAccountGroupID);
    const bool isKnown = known != m_lstSubAccountsGroups.end();
    std::ranges::sort(group.lstSubAccounts);
    if (!group.bValid) {
      if (isKnown) m_lstSubAccountsGroups.erase(known);
      isChanged |= isKnown;
    } else if (!isKnown) {
      m_lstSubAccountsGroups.push_back(std::move(group));
      isChanged = true;
    } else {
      using G = SubAccountGroupDesc;
      if (IsSame(*known, group, &G::strAccountID, &G::strName, &G::lstSubAccounts)) continue;
      *known = std::move(group);
      isChanged = true;
    }
  }
  return isChanged;
}

bool TRoteamentoAccount::UpdateSubAccountBrokerage(
    const std::vector<KrellSubAccountBrokerageRec>& lstBrokerage,
    const std::vector<KrellSubAccountBrokeragePrefixRec>& lstPrefix,
    const std::vector<KrellSubAccountRerizeBrokerageRec>& lstRerize) {
  m_lstSubAccountBrokerage.assign(lstBrokerage.begin(), lstBrokerage.end());
  m_lstSubAccountRerizeBrokerage.assign(lstRerize.begin(), lstRerize.end());
  m_lstSubAccountBrokeragePrefix.clear();
  for (const KrellSubAccountBrokeragePrefixRec& prefix : lstPrefix)
    m_lstSubAccountBrokeragePrefix.push_back({static_cast<const SubAccountBrokerageDesc&>(prefix),
                                              prefix.strPrefix, prefix.nBolsa, prefix.bValid,
                                              prefix.bPerOrder});
  return true;
}

}  // namespace kestro
