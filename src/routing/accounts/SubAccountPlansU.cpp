/*
 * Merges the server's separate lists about sub-account plans into one vector of plans, matched by
 * nProfileID. Definitions and loss blocks can create plans, and the first of either after
 * ExpectNewList replaces all that was known. Asset classes can create a plan too, while risks,
 * prefixes and allowed assets just fill plans that exist. A request for allowed assets can be
 * parked under a plan's name until a definition brings the server's ID, and is then sent through
 * the broker.
 */
#include "routing/accounts/SubAccountPlansU.h"

#include <algorithm>
#include <utility>

#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/client/DamagedLists.h"
#include "routing/rules/AccountTexts.h"

namespace kestro {
namespace {

template <class Record, class... Fields>
bool IsSame(const Record& a, const Record& b, Fields... fields) {
  // Stops at the first field that differs.
  return ((a.*fields == b.*fields) && ...);
}
// Whether something has changed.
template <class Record, class... Fields>
bool Assign(Record& to, const Record& from, Fields... fields) {
  // Copies just the fields named by the caller, so that a list which tells one part of a record
  // leaves the other parts alone.
  if (IsSame(to, from, fields...)) return false;
  ((to.*fields = from.*fields), ...);
  return true;
}

// By spot, futures and options.
std::vector<SubAccountAsset> NewAssetClasses() {
  return std::vector<SubAccountAsset>(3, NewSubAccountAsset());
}

// Compares the settings but none of the lists in the plan. A setting left out here would not be
// noticed when it changes.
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

// The pointer leads into m_lstPlans, so adding or erasing a plan can make it invalid. Look the
// plan up again after such a step. Null when the ID is unknown.
SubAccountPlanDesc* TSubAccountPlans::FindPlan(int32_t nProfileID) {
  const auto found = std::ranges::find(m_lstPlans, nProfileID, &SubAccountPlanDesc::nProfileID);
  return found != m_lstPlans.end() ? &*found : nullptr;
}

bool TSubAccountPlans::ErasePlansOnce() {
  // The permission is used up even when there is nothing to erase. If no plan is known, the first
  // list returns false here, and the second list is added to the first instead of replacing it.
  if (!std::exchange(m_bCanErase, false) || m_lstPlans.empty()) return false;
  m_lstPlans.clear();
  return true;
}

bool TSubAccountPlans::ErasePlan(int32_t nProfileID) {
  return std::erase_if(m_lstPlans,
                       [&](const SubAccountPlanDesc& plan) { return plan.nProfileID == nProfileID; }) > 0;
}

void TSubAccountPlans::SetPendingPlanAssetList(std::string a_PlanName, SubAccountPlanListRequest a_Request) {
  m_dctPendingAssetLists.insert_or_assign(std::move(a_PlanName), std::move(a_Request));
}

bool TSubAccountPlans::UpdateSubAccountPlanDefinition(std::vector<SubAccountPlanDesc> lstPlans) {
  if (IsDamaged(lstPlans)) {
    // A damaged list must not wipe out plans it may have failed to mention, so the permission to
    // erase is withdrawn before ErasePlansOnce asks for it. The last entry is then dropped and the
    // others are used.
    m_bCanErase = false;
    lstPlans.pop_back();
  }
  bool isChanged = ErasePlansOnce();
  for (SubAccountPlanDesc& plan : lstPlans) {
    // An entry that is not valid is an order to delete the plan. It counts as a change if the plan
    // was known.
    if (!plan.bValid) {
      isChanged |= ErasePlan(plan.nProfileID);
      continue;
    }
    // Taking the request out of the map makes sure it is sent once. This stands before the
    // comparison, so a plan that is known and unchanged releases its request too, and before the
    // plan is moved into the list and left empty.
    if (auto pending = m_dctPendingAssetLists.extract(plan.strNome)) {
      pending.mapped().nProfileID = plan.nProfileID;
      std::string error;
      m_Broker.SendSubAccountPlanAssetList(plan.strAccountID, plan, error, std::move(pending.mapped()));
    }
    SubAccountPlanDesc* const known = FindPlan(plan.nProfileID);
    if (known && IsSamePlan(*known, plan)) continue;
    if (known) {
      // Allowed assets come through UpdateSubAccountPlanAssetList, so the known ones are carried
      // over before the record is replaced.
      plan.lstAssetsAllowed = std::move(known->lstAssetsAllowed);
      *known = std::move(plan);
    } else {
      m_lstPlans.push_back(std::move(plan));
    }
    isChanged = true;
  }
  return isChanged;
}

bool TSubAccountPlans::UpdateSubAccountPnlBlock(const std::vector<SubAccountPlanDesc>& lstPlans) {
  // The damaged list still updates or adds plans, but doesn't erase the others.
  if (IsDamaged(lstPlans)) m_bCanErase = false;
  bool isChanged = ErasePlansOnce();
  for (const SubAccountPlanDesc& plan : lstPlans) {
    if (plan.strAccountID.empty()) continue;  // it could not be read
    if (SubAccountPlanDesc* const known = FindPlan(plan.nProfileID)) {
      using P = TSubAccountPlanSettings;
      // The operator |= evaluates its right side each time. With || the copy would be skipped once
      // something had changed.
      isChanged |=
          Assign<P>(*known, plan, &P::strAccountID, &P::strNome, &P::curLimitePerdaDiaria,
                    &P::nLimitePerdasConsecutivas, &P::curLimitePerdaMes, &P::curLimiteDrawdownDiario,
                    &P::curLimiteDrawdownMensal, &P::bBloqueiaPrecoMedio, &P::curLimitePerdaTotal,
                    &P::curLimiteGanhoTotal, &P::nLimiteNumeroOperacoes, &P::RiskCurrency);
    } else {
      // Takes the settings part alone. The lists start empty, except for three fresh asset classes
      // that later updates can index.
      m_lstPlans.push_back({static_cast<const TSubAccountPlanSettings&>(plan), {}, NewAssetClasses(), {}});
      isChanged = true;
    }
  }
  return isChanged;
}

bool TSubAccountPlans::UpdateSubAccountAssetClass(const std::vector<SubAccountAsset>& lstAssetClass) {
  bool isChanged = false;
  for (const SubAccountAsset& received : lstAssetClass) {
    // Deletes the whole plan, not just the asset class.
    if (received.bDelete) {
      isChanged |= ErasePlan(received.nProfileID);
      continue;
    }
    const int32_t index = AssetRiskKindToIndex(received.acAssetClass);
    // A kind without an index is passed over before a plan could be created for it.
    if (index < 0) continue;
    SubAccountPlanDesc* plan = FindPlan(received.nProfileID);
    // A class can arrive before the definition of its plan. The plan made here holds what the
    // class tells; UpdateSubAccountPlanDefinition later finds it by nProfileID and fills in the
    // rest.
    if (!plan) {
      plan = &m_lstPlans.emplace_back();
      plan->nBrokerID = received.nBrokerID;
      plan->nProfileID = received.nProfileID;
      plan->strNome = received.strNome;
      plan->RiskCurrency = received.rcRiskCurrency;
      isChanged = true;
    }
    // The index below needs three entries, which a plan just created doesn't have yet. A list of
    // any other size is replaced as a whole.
    if (plan->lstAssetClass.size() != 3) plan->lstAssetClass = NewAssetClasses();
    using A = SubAccountAsset;
    isChanged |=
        Assign(plan->lstAssetClass[static_cast<size_t>(index)], received, &A::strAccountID, &A::strNome,
               &A::curMarginBuy, &A::curMarginSell, &A::bDelete, &A::acAssetClass, &A::rcRiskCurrency,
               &A::bAllow, &A::bAllowShortSelling, &A::rpPermission, &A::bZeroAtBlock);
  }
  return isChanged;
}

bool TSubAccountPlans::UpdateAssetRiskRerize(const std::vector<SubAssetRisk>& lstAssetRisk) {
  bool isChanged = false;
  for (SubAccountPlanDesc& plan : m_lstPlans) {
    // The received list is taken as complete: risks that are not in it are gone from every plan.
    for (SubAccountAsset& assetClass : plan.lstAssetClass) assetClass.lstAssetRisk.clear();
    for (const SubAssetRisk& received : lstAssetRisk) {
      if (received.nProfileID != plan.nProfileID) continue;
      isChanged = true;
      const auto index = static_cast<size_t>(AssetRiskKindToIndex(received.acAssetClass));
      // A negative index has become a huge number through the cast, -1 for instance the largest
      // size_t, so this one comparison rejects both unknown kinds and plans without classes.
      if (index >= plan.lstAssetClass.size()) continue;
      SubAssetRisk& risk = plan.lstAssetClass[index].lstAssetRisk.emplace_back(received);
      // Broker and account are those of the plan, whatever the received record says.
      risk.nBrokerID = plan.nBrokerID;
      risk.strAccountID = plan.strAccountID;
      risk.nMessageID = {};
    }
  }
  return isChanged;
}

bool TSubAccountPlans::UpdateSubAccountPlanPrefix(const std::vector<ForexPrefixRequest>& lstPrefix) {
  // Disabled prefixes are logged in a loop of their own, once per entry. Inside the loop over
  // plans, two of them with three plans would give six lines.
  for (const ForexPrefixRequest& prefix : lstPrefix) {
    if (prefix.bHabilitado) continue;
    LogError(RecordText("TRoteamentoAccount.UpdateSubAccountPlanPrefix : Prefixo Desabilitado - Corretora=",
                        prefix.nBrokerID, " Conta=", prefix.strAccountID, " PlanoID=", prefix.nPlanoID,
                        " Prefixo=", prefix.strPrefix, " Qtd=", prefix.nQtd));
  }
  bool isChanged = false;
  for (SubAccountPlanDesc& plan : m_lstPlans) {
    // Clearing comes first, so a plan for which no enabled prefix is received ends up with none.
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

bool TSubAccountPlans::UpdateSubAccountPlanAssetList(int32_t nProfileID,
                                                     const std::vector<AssetAllowedRequest>& lstAssets) {
  SubAccountPlanDesc* const plan = FindPlan(nProfileID);
  // A list for an unknown plan is dropped, not kept for later.
  if (!plan) return false;
  // Has to be worked out before the old list is cleared. The contents are not compared: false
  // means that both lists are empty.
  const bool isChanged = !plan->lstAssetsAllowed.empty() || !lstAssets.empty();
  plan->lstAssetsAllowed.clear();
  for (const AssetAllowedRequest& asset : lstAssets)
    plan->lstAssetsAllowed.push_back({{asset.strTicker, asset.nBolsa, 0}, true});
  return isChanged;
}

}  // namespace kestro
