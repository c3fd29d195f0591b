// Groups of accounts. They live in the settings, and hold the accounts that are known.
#include <algorithm>
#include <memory>
#include <utility>

#include "core/RegistryUtilsU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/manager/ManagerParts.h"

namespace kestro {
namespace {

// Keeps the named groups of accounts in m_lstGroups, which owns them, and in step with the
// settings. LoadGroupAccounts rebuilds the list through AddOrUpdateGroup, which creates a group or
// brings an existing one to the given accounts. RenameGroupAccount changes a name and saves. A
// group is found by its name alone, so names have to stay unique.
constexpr TBrokerID kGroupBroker{-2};  // in the description of a group as if it were an account

void LogGroup(std::string_view operation, const std::string& name, size_t accounts) {
  LogRoteamento(
      RecordText("TRoteamentoManager.", operation, " : GroupName :", name, " nQtdAccount =", accounts));
}

}  // namespace

// The match is exact, including case. The list keeps ownership: the pointer survives additions and
// renames, but not LoadGroupAccounts, which clears the list.
TRoteamentoGroupAccount* TRoteamentoManager::GetGroupAccountName(std::string_view strGroupName) {
  const auto group = std::ranges::find_if(
      m_lstGroups, [&](const auto& known) { return known->GroupName() == strGroupName; });
  return group == m_lstGroups.end() ? nullptr : group->get();
}

void TRoteamentoManager::LoadGroupAccounts() {
  const TRotConfigManager* const settings = g_RotConfigManager;
  if (!settings) return;
  const auto stored = settings->LoadGroupList();
  // With nothing stored and nothing held there is no change to announce. If only the stored list
  // is empty, the groups are still cleared and subscribers told.
  if (stored.empty() && m_lstGroups.empty()) return;
  m_lstGroups.clear();
  for (const auto& [name, accounts] : stored) {
    // Without saving, as this would write the half-built list over the settings once for each
    // group.
    AddOrUpdateGroup(name, {accounts.begin(), accounts.end()}, false, false, "");
    LogGroup("LoadGroupAccounts", name, accounts.size());
  }
  m_Subscribers.NotifyGroupListChanged();
}

void TRoteamentoManager::SaveGroupAccounts() const {
  const std::string& key = RegistryPaths().strRoteamentoKey;
  RegWriteIntegerPath(key, "GroupCount", static_cast<int32_t>(m_lstGroups.size()));
  for (size_t i = 0; i < m_lstGroups.size(); ++i) {
    std::string text = m_lstGroups[i]->GroupName();
    // Absent accounts are written as well, or a save made before they are known would drop them
    // from the group. The entry reads as the name, then each key after a semicolon: "A;key1;key2".
    for (const auto* const accounts : {&m_lstGroups[i]->Accounts(), &m_lstGroups[i]->Absent()}) {
      for (const TAccountDescription& account : *accounts) text += ";" + account.ToKey();
    }
    RegWriteStringPath(key, "Group_" + std::to_string(i), text);
    LogGroup("SaveGroupAccounts", m_lstGroups[i]->GroupName(), m_lstGroups[i]->Accounts().size());
  }
}

bool TRoteamentoManager::AddOrUpdateGroup(const std::string& strGroupName,
                                          const TRoteamentoGroupAccount::TAccounts& lstAccounts, bool bSave,
                                          bool bEdit, const std::string& strOldGroupName) {
  // Comes first, so that the lookup below finds the renamed group under its new name and does not
  // create a second one.
  if (bEdit && strOldGroupName != strGroupName) RenameGroupAccount(strOldGroupName, strGroupName);
  if (TRoteamentoGroupAccount* const group = GetGroupAccountName(strGroupName)) {
    // A copy, because RemoveAccount changes the group's own set while this loop runs.
    const TRoteamentoGroupAccount::TAccounts held = group->Accounts();
    for (const TAccountDescription& description : held) {
      if (lstAccounts.contains(description)) continue;
      if (const TRoteamentoAccount* const account = TRoteamentoAccount::GetAccountOfDescription(description))
        group->RemoveAccount(*account);
    }
    for (const TAccountDescription& description : lstAccounts)
      group->AddAccount(TRoteamentoAccount::GetAccountOfDescription(description));
    m_Subscribers.NotifyGroupChange(*group);
  } else {
    m_lstGroups.push_back(std::make_unique<TRoteamentoGroupAccount>(strGroupName, lstAccounts));
  }
  LogRoteamento(RecordText("TRoteamentoManager.AddOrUpdateGroup : GroupName :", strGroupName,
                           " nAccounts =", lstAccounts.size(), " bEdit:", bEdit ? -1 : 0));
  if (bSave) SaveGroupAccounts();
  return true;
}

bool TRoteamentoManager::RenameGroupAccount(const std::string& strGroupID, const std::string& strNewName) {
  TRoteamentoGroupAccount* const group = GetGroupAccountName(strGroupID);
  // A name in use is refused, the group's own present name included, since a second group of that
  // name could not be found.
  if (!group || GetGroupAccountName(strNewName)) return false;
  group->SetGroupName(strNewName);
  const auto at = std::ranges::find_if(m_lstGroups, [&](const auto& known) { return known.get() == group; });
  // Moves the group to the end and keeps the order of the others: A, B, C with A renamed to D
  // becomes B, C, D. The numbers of the stored entries shift with it, so the whole list is saved
  // below.
  std::rotate(at, at + 1, m_lstGroups.end());
  TRotConfigManager* const settings = g_RotConfigManager;
  // The settings may hold this group as the chosen account, by name only. Without the new name
  // there, the choice would point to a group that no longer exists.
  if (settings && settings->AccountDesc().nCorretoraID == kGroupBroker &&
      settings->AccountDesc().strAccountID == strGroupID)
    settings->SetAccountDesc(TAccountDescription::Create(kGroupBroker, strNewName));
  m_Subscribers.NotifyGroupRenamed(*group, strGroupID);
  SaveGroupAccounts();
  return true;
}

}  // namespace kestro
