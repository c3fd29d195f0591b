#pragma once

#include <string>
#include <unordered_set>
#include <utility>

#include "records/AccountDescription.h"

namespace kestro {

class TRoteamentoAccount;

// Accounts that the user has put together under a name.
class TRoteamentoGroupAccount final {
 public:
  using TAccounts = std::unordered_set<TAccountDescription, TAccountDescComparer, TAccountDescComparer>;

  TRoteamentoGroupAccount(std::string strGroupName, const TAccounts& Accounts);

  const TAccounts& Accounts() const { return m_lstAccounts; }  // those that are known, as they say themselves
  const TAccounts& Absent() const { return m_lstAbsent; }      // the others, which are only stored again
  void AddAccount(const TRoteamentoAccount* Account);          // null: nothing to do
  void RemoveAccount(const TRoteamentoAccount& Account);
  bool HasAccount(const TAccountDescription& AccDesc) const { return m_lstAccounts.contains(AccDesc); }
  const std::string& GroupName() const { return m_strGroupName; }
  void SetGroupName(std::string value) { m_strGroupName = std::move(value); }
  bool HasAccWDayTrade() const { return m_bHasAccWDayTrade; }
  void SetHasAccWDayTrade(bool value) { m_bHasAccWDayTrade = value; }

 private:
  TAccounts m_lstAccounts, m_lstAbsent;
  std::string m_strGroupName;
  bool m_bHasAccWDayTrade = false;
};

}  // namespace kestro
