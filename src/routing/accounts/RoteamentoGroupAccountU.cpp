/*
 * Splits the descriptions given for a group into accounts that can be found, kept under the
 * description they report themselves, and the rest, kept as they were given.
 */
#include "routing/accounts/RoteamentoGroupAccountU.h"

#include "routing/accounts/RoteamentoAccountU.h"

namespace kestro {

TRoteamentoGroupAccount::TRoteamentoGroupAccount(std::string strGroupName, const TAccounts& Accounts)
    : m_strGroupName(std::move(strGroupName)) {
  for (const TAccountDescription& description : Accounts) {
    const TRoteamentoAccount* const account = TRoteamentoAccount::GetAccountOfDescription(description);
    AddAccount(account);
    if (!account) m_lstAbsent.insert(description);
  }
}

void TRoteamentoGroupAccount::AddAccount(const TRoteamentoAccount* Account) {
  if (Account) m_lstAccounts.insert(Account->GetAccountDescription());
}

void TRoteamentoGroupAccount::RemoveAccount(const TRoteamentoAccount& Account) {
  // Erasing a description that is not in the set changes nothing.
  m_lstAccounts.erase(Account.GetAccountDescription());
}

}  // namespace kestro
