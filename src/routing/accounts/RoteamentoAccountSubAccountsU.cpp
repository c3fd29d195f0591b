// The sub-accounts of an account, their groups and what they pay.

#include <algorithm>
#include <tuple>
#include <utility>

#include "logging/LogU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/client/DamagedLists.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro {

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
  // The id is taken out first: arguments may be evaluated in either order, so inside the call
  // subAccount could have been moved from already.
  std::string id = subAccount->SubAccountID();
  TRoteamentoSubAccount& added = *m_dctSubAccounts.Add(std::move(id), std::move(subAccount));
  if (m_Position) added.Init();
  return added;
}

void TRoteamentoAccount::RemoveSubAccount(const std::string& strSubAccountID) {
  auto* const found = m_dctSubAccounts.Find(strSubAccountID);
  if (!found) return;
  // It leaves the map before it closes, so a lookup during Close() no longer finds it. It lives
  // until this method returns, which keeps strSubAccountID valid even when that refers to the
  // sub-account's own string.
  const std::unique_ptr<TRoteamentoSubAccount> removed = std::move(*found);
  m_dctSubAccounts.Remove(strSubAccountID);
  removed->Close();
}

// Takes the first entry until none is left; this ends because AddSubAccount files each one under
// its own SubAccountID().
void TRoteamentoAccount::DeleteAllSubAccounts() {
  if (m_dctSubAccounts.Count() == 0) return;
  LogRoteamento("TRoteamentoAccount.DeleteAllSubAccounts: Removendo todas as Subcontas : AccountID=" +
                m_strAccountID);
  while (m_dctSubAccounts.Count() > 0) RemoveSubAccount(m_dctSubAccounts.GetValueByIndex(0)->SubAccountID());
}

// Merges a list into m_dctSubAccounts: drops what a fresh list no longer names, applies each
// entry, then rebuilds the orders of the sub-account positions from those of today.
bool TRoteamentoAccount::UpdateSubAccountDefinition(const std::vector<SubAccountDesc>& lstSubAccounts) {
  // The first list after construction or ExpectNewLists() uses up the permission to erase, damaged
  // or not, and counts as a change even if it brings nothing new.
  bool isChanged = std::exchange(m_bCanEraseSubAccount, false);
  const auto remove = [&](const std::string& id, std::string_view reason) {
    LogRoteamento(RecordText("RoteamentoAccountU.UpdateSubAccountDefinition: Subconta ", reason,
                             " removida : AccountID=", m_strAccountID, " SubAccountID=", id));
    RemoveSubAccount(id);
    isChanged = true;
  };
  // With A, B and C known, a whole list of A and B removes C. A damaged list may lack entries that
  // still exist, so absence proves nothing there.
  if (isChanged && !IsDamaged(lstSubAccounts)) {
    std::vector<std::string> ids;
    for (const auto& subAccount : m_dctSubAccounts.Values()) ids.push_back(subAccount->SubAccountID());
    for (const std::string& id : ids) {
      if (std::ranges::find(lstSubAccounts, id, &SubAccountDesc::strSubAccountID) == lstSubAccounts.end())
        remove(id, "não encontrada");
    }
  }
  // A valid entry updates a known sub-account or adds a new one; an invalid entry removes a known
  // one. Entries with an empty id do nothing.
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
  // Set by an empty list too: it says that a list has come, not that there are sub-accounts.
  m_bValidSubAccounts = true;
  if (m_dctSubAccounts.Count() == 0) {
    LogRoteamento("RoteamentoAccountU.UpdateSubAccountDefinition: Lista de Subcontas vazia : AccountID=" +
                  m_strAccountID);
  }

  // A new sub-account may own orders that came before it, so each position is emptied, given
  // today's orders of its id again and then recounted. Orders without a known sub-account are
  // passed over.
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->ClearOrders(false);
  for (TRoteamentoOrder& order : m_lstOrdersToday.Orders()) {
    if (TRoteamentoAccountPosition* const position = SubPosition(order.SubConta()))
      position->UpdateOrder(order, {});
  }
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->RecountOrders();
  RefreshAccountBrokerage();
  // Comes after the merge, since a waiting position can be placed only once its sub-account
  // exists.
  ProcessPendingList();
  return isChanged;
}

bool TRoteamentoAccount::UpdateSubAccountLosses(const std::vector<KrellSubAccountLosses>& lstLosses) {
  bool isChanged = false;
  for (const KrellSubAccountLosses& losses : lstLosses) {
    TRoteamentoSubAccount* const subAccount = GetSubAccountByID(losses.strSubAccountID);
    // Only the two limits are compared: with equal limits a newer dtLastUpdate is neither stored
    // nor reported as a change.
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
  // Stores and compares in one step: true after false answers true, a second true answers false.
  return std::exchange(m_bSubAccountsDisabled, bDisabled) != bDisabled;
}

// ---- Groups and brokerage

bool TRoteamentoAccount::UpdateSubAccountGroupDefinition(std::vector<SubAccountGroupDesc> lstGroups) {
  // Clearing the flag makes the exchange below yield false, so a damaged list is merged into the
  // known groups instead of replacing them. Its last entry is left out.
  if (IsDamaged(lstGroups)) {
    m_bCanEraseOffice = false;
    lstGroups.pop_back();
  }
  // Clearing known groups counts as a change even if the same ones come back below. With none
  // known, the entries alone decide.
  bool isChanged = std::exchange(m_bCanEraseOffice, false) && !m_lstSubAccountsGroups.empty();
  if (isChanged) m_lstSubAccountsGroups.clear();
  for (SubAccountGroupDesc& group : lstGroups) {
    const auto known = std::ranges::find(m_lstSubAccountsGroups, group.nSubAccountGroupID,
                                         &SubAccountGroupDesc::nSubAccountGroupID);
    const bool isKnown = known != m_lstSubAccountsGroups.end();
    // Sorted before it is compared or stored, so members told as 3, 1 equal a known 1, 3.
    std::ranges::sort(group.lstSubAccounts);
    if (!group.bValid) {
      if (isKnown) m_lstSubAccountsGroups.erase(known);
      isChanged |= isKnown;
    } else if (!isKnown) {
      m_lstSubAccountsGroups.push_back(std::move(group));
      isChanged = true;
    } else {
      const auto fields = [](const SubAccountGroupDesc& desc) {
        return std::tie(desc.strAccountID, desc.strName, desc.lstSubAccounts);
      };
      if (fields(*known) == fields(group)) continue;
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
  // The three tables are replaced, not merged: an empty list empties its table. Nothing is
  // compared, so the answer is true even for equal tables.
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
