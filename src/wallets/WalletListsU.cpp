// Wallets as the wallet service lists them: how they come, change and go.
#include <algorithm>
#include <string>
#include <unordered_set>
#include <utility>

#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/RecordText.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/RoutingLock.h"
#include "wallets/WalletManagerU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {
namespace {

constexpr size_t kBatch = 50;

IAccountBroker* FindBroker(const TNewWallet& PWallet) {
  IRoutingEvents* const events = g_RoutingEvents;
  return events ? events->FindBroker(PWallet.nBrokerID) : nullptr;
}

// Why a wallet of the user cannot be made yet; empty when it can. Those of others need no account here.
std::string_view WhatIsMissing(const TNewWallet& PWallet) {
  // Wallets of others, and those that name no broker or no account, have nothing to wait for. For
  // the rest, broker and account must both be known already. The texts begin with a blank because
  // they go straight into a log line.
  if (!PWallet.bFromThisLicense || PWallet.nBrokerID == TBrokerID::None || PWallet.strAccountID.empty())
    return "";
  IAccountBroker* const broker = FindBroker(PWallet);
  if (!broker) return " Corretora=nil";
  return broker->GetBasicAccountByID(PWallet.strAccountID, PWallet.strSubAccountID) ? "" : " Account=nil";
}

std::string AccountText(const WalletHistoryListRec& List) {
  return RecordText(" Conta=", List.strAccountID, " SubConta=", List.strSubAccountID);
}
std::string BrokerText(const WalletHistoryListRec& List) {
  return RecordText(" BrokerID=", List.nBrokerID) + AccountText(List);
}

// `strWhere` ends before the id of the wallet.
void LogWallet(std::string_view strWhere, const TNewWallet& PWallet, std::string_view strMore = {}) {
  // Tested first so that the text is not put together when nobody will read it.
  if (!g_bLogRotOptional) return;
  LogRotOptional(RecordText("TWalletManager.", strWhere, "WalletID=", PWallet.nWalletID,
                            " WalletName=", PWallet.strWalletName,
                            " WalletType=", WalletTypeToString(PWallet.wtWallet), strMore));
}

void LogUpdate(std::string_view strWhere, const TNewWallet& PWallet, std::string_view strStatus) {
  LogRotOptional(
      RecordText("TWalletManager.", strWhere, "WalletName=", PWallet.strWalletName, " strText=", strStatus));
}

std::string WhoseText(const TNewWallet& PWallet) {
  std::string text =
      RecordText(" AccountID=", PWallet.strAccountID, " SubAccountID=", PWallet.strSubAccountID);
  if (PWallet.bFromThisLicense) return text;
  return text + RecordText(" SignalWalletID=", PWallet.nSignalWalletID,
                           " SignalBrokerID=", PWallet.nSignalBrokerID,
                           " SignalAccountID=", PWallet.strSignalAccountID);
}

// What has become of the wallets of a list, for the log.
struct TListCount {
  size_t nNew = 0, nUpdated = 0, nPending = 0;
};

}  // namespace

// ---- One wallet

void TWalletManager::Index(TWalletPosition& Wallet) {
  // Only the user's own wallets are found by account. The index holds plain pointers; the wallets
  // themselves belong to m_dctWallets.
  if (Wallet.FromThisUser())
    m_dctByAccount[{Wallet.BrokerID(), Wallet.Account(), Wallet.SubAccount()}].push_back(&Wallet);
}

void TWalletManager::Unindex(const TWalletPosition& Wallet) {
  // Looks under the account that the wallet has now, so it must run before that account changes. A
  // wallet that is not indexed is simply not found.
  const auto account =
      m_dctByAccount.find(TAccountKey(Wallet.BrokerID(), Wallet.Account(), Wallet.SubAccount()));
  if (account == m_dctByAccount.end()) return;
  std::erase(account->second, &Wallet);
  // An account without wallets leaves no empty entry behind.
  if (account->second.empty()) m_dctByAccount.erase(account);
}

// What it is found by may be another thing afterwards, and so may its orders.
void TWalletManager::ChangeWallet(TWalletPosition& Wallet, const std::function<void()>& change) {
  const auto whose = [&] {
    // The tuple holds copies of the values, so `before` still has the old ones after the change.
    return std::tuple(Wallet.FromThisUser(), Wallet.WalletType(), Wallet.BrokerID(), Wallet.Account(),
                      Wallet.SubAccount());
  };
  const auto before = whose();
  // Has to come before the change: with the new account the old entry would not be found, and the
  // pointer would stay listed under the wrong account.
  Unindex(Wallet);
  change();
  Index(Wallet);
  // With the same owner, type and account, the orders the wallet already has still fit and are
  // left alone.
  if (whose() == before) return;
  // Orders taken under the old identity must go before those of the new one are applied, or the
  // wallet would hold both.
  Wallet.ForgetOrders();
  Wallet.ReapplyOrders();
}

TWalletPosition* TWalletManager::CreateNewWallet(const TNewWallet& PWallet, bool bFromServer) {
  // An id that is already known is updated rather than added again, so callers may pass a wallet
  // without checking first.
  if (TWalletPosition* const known = FindWallet(PWallet.nWalletID)) {
    ChangeWallet(*known, [&] { known->UpdateFromFull(PWallet, !PWallet.bFromThisLicense); });
    return known;
  }
  if (const std::string_view missing = WhatIsMissing(PWallet); !missing.empty()) {
    LogError(RecordText("TWalletManager.CreateNewWallet : WalletID=", PWallet.nWalletID,
                        " UserID=", PWallet.nUserID, " Name=", PWallet.strWalletName, " Error=", missing));
    // Null tells the caller that the wallet has to wait; keeping it for later is the caller's
    // task.
    return nullptr;
  }
  TWalletPosition& wallet = *m_dctWallets.Add(
      PWallet.nWalletID, std::make_unique<TWalletPosition>(m_Subscribers, PWallet, bFromServer));
  wallet.Init();
  Index(wallet);
  // An id of 0 is reported, but the wallet has been added all the same.
  if (PWallet.nWalletID == 0) {
    TExceptionObject::SilentException(this, wallet.FromThisUser()
                                                ? "TWalletManager.AddWalletToDictionary : WalletID=0 "
                                                : "TWalletManager.AddWalletToMAMDictionary : WalletID=0 ");
  }
  LogWallet("CreateNewWallet : ", PWallet, WhoseText(PWallet));
  // Comes after Index, because applying the update takes the wallet out of the index and puts it
  // back.
  ApplyPendingCopyUpdate(wallet);
  // The trades and orders below come from an account of the user, which a wallet of others does
  // not have here.
  if (!wallet.FromThisUser()) return &wallet;
  IAccountBroker* const broker = FindBroker(PWallet);
  if (const TRoteamentoAccount* const account = broker ? broker->GetAccountByID(wallet.Account()) : nullptr)
    RefreshWalletTradeList(wallet.GetAccDesc(), account->AccountTrades());
  wallet.ReapplyOrders();
  return &wallet;
}

void TWalletManager::RemoveWallet(int64_t nWalletID, std::string_view strWhere) {
  TWalletPosition* const wallet = FindWallet(nWalletID);
  if (!wallet) return;
  // An empty strWhere removes without a log line.
  if (!strWhere.empty()) LogWallet(strWhere, wallet->Definition());
  // Must precede Remove, which ends the life of the wallet: Unindex still reads its account, and
  // the index would otherwise keep a dangling pointer.
  Unindex(*wallet);
  m_dctWallets.Remove(nWalletID);
}

// ---- What comes too early

void TWalletManager::ForgetPending(int64_t nWalletID) {
  std::erase_if(m_lstPendingFullHistory,
                [&](const TNewWallet& pending) { return pending.nWalletID == nWalletID; });
}

void TWalletManager::KeepPending(TNewWallet PWallet) {
  // Keeps at most one entry for an id, and the latest definition wins.
  ForgetPending(PWallet.nWalletID);
  m_lstPendingFullHistory.push_back(std::move(PWallet));
}

void TWalletManager::OnAccountChange(TCorretora*, TRoteamentoAccount* Account) {
  // Without an account the change may concern any of them, so each own wallet is refreshed.
  if (Account) {
    for (TWalletPosition* const wallet : WalletsOfAccount(Account->CorretoraID(), Account->AccountID()))
      wallet->RefreshAccDesc();
  } else {
    ForEachOwnWallet([](TWalletPosition& wallet) { wallet.RefreshAccDesc(); });
  }
}

void TWalletManager::ProcessPendingFullHistory() {
  if (m_lstPendingFullHistory.empty()) return;
  size_t created = 0;
  // The member is emptied before the loop starts, so wallets that still have to wait can be put
  // back into it while the old list is being walked.
  for (TNewWallet& pending : std::exchange(m_lstPendingFullHistory, {})) {
    // The wallet has come in another way meanwhile, so the older definition kept here is dropped
    // and does not overwrite it.
    if (FindWallet(pending.nWalletID)) continue;
    if (!WhatIsMissing(pending).empty()) {
      m_lstPendingFullHistory.push_back(std::move(pending));
    } else if (CreateNewWallet(pending, true)) {
      ++created;
    }
  }
  LogRotOptional(RecordText("TWalletManager.ProcessPendingFullHistory : TotalWallets=", CountOwnWallets(),
                            " nNew=", created, " nPending=", m_lstPendingFullHistory.size()));
  if (created > 0) ProcessPendingPosition();
}

void TWalletManager::ApplyPendingCopyUpdate(TWalletPosition& Wallet) {
  // Taking the entry out first means that the update is applied once only. `update` refers into
  // `kept`, which therefore has to live to the end of the method.
  const auto kept = m_dctPendingCopyUpdate.extract(Wallet.WalletID());
  if (!kept) return;
  const TPendingCopyUpdate& update = kept.mapped();
  ChangeWallet(Wallet, [&] { Wallet.Update(update.Follower, true); });
  // Told last, when the wallet itself already carries the new data.
  m_CopyTradings.FollowerArrived(update.Follower, update.bFromList);
}

// ---- Lists

void TWalletManager::ProcessWalletHistoryFull() {
  constexpr int64_t kSlowList = 30'000'000;  // ns
  // Taken before Drain empties the list, and repeated in the timing text of each entry.
  const std::string count = std::to_string(m_lstWalletFull.GetCount());
  SendStatistic(TStatisticType::stWalletPosition, "Count", count);
  m_lstWalletFull.Drain(
      kBatch, 0, "TWalletManager.ProcessWalletHistoryFull : Error=", [&](WalletHistoryListRec list) {
        // Built here because the list is moved away further down, while the text is still needed.
        const std::string account = BrokerText(list);
        LogRoteamento("TWalletManager.ProcessWalletHistoryFull :" + account);
        CallTimed("TWalletManager.ProcessWalletHistoryFull : " + account + " Count=" + count, kSlowList,
                  PerformanceLogType::pltRoteamento, [&] { UpdateFullHistory(std::move(list)); });
        g_RoutingLock.LetOthersIn();
      });
  // Subscribers hear of it once, after the draining, and not for each list.
  m_Subscribers.NotifyWalletListChange();
}

void TWalletManager::ProcessWalletStrategyHistoryFull() {
  SendStatistic(TStatisticType::stWalletPosition, "Count",
                std::to_string(m_lstWalletStrategyFull.GetCount()));
  m_lstWalletStrategyFull.Drain(
      kBatch, 0,
      "TWalletManager.ProcessWalletStrategyHistoryFull : Error=", [this](WalletHistoryListRec list) {
        LogRoteamento("TWalletManager.ProcessWalletStrategyHistoryFull :" + BrokerText(list));
        UpdateFullHistoryStrategy(std::move(list));
        g_RoutingLock.LetOthersIn();
      });
  m_Subscribers.NotifyWalletListChange();
}

// All wallets that the user has at a broker. What it does not name is gone.
void TWalletManager::UpdateFullHistory(WalletHistoryListRec List) {
  LogRotOptional("TWalletManager.UpdateFullHistory : Beginning updating wallets :" + BrokerText(List) +
                 " WalletCount=" + std::to_string(List.lstWallets.size()));
  // Starts with each own wallet at this broker; those the list names are struck out, and the rest
  // are removed at the end. If 1, 2 and 3 are known and the list brings 2 and 4, then 2 is
  // updated, 4 is new, and 1 and 3 go.
  std::unordered_set<int64_t> gone;
  ForEachOwnWallet([&](const TWalletPosition& wallet) {
    if (wallet.BrokerID() == List.nBrokerID) gone.insert(wallet.WalletID());
  });
  // The list replaces what was waiting for this broker. A wallet in it that still cannot be made
  // is put back by KeepPending below.
  std::erase_if(m_lstPendingFullHistory,
                [&](const TNewWallet& pending) { return pending.nBrokerID == List.nBrokerID; });
  TListCount count;
  const std::string account = AccountText(List);
  for (TNewWallet& record : List.lstWallets) {
    if (record.bDelete) {
      // The id stays in `gone`, so a wallet known at this broker is removed after the loop
      // together with the unnamed ones.
      ForgetPending(record.nWalletID);
      LogWallet(gone.contains(record.nWalletID) ? "UpdateFullHistory : REMOVED : "
                                                : "UpdateFullHistory : NOT FOUND : ",
                record, account);
    } else if (TWalletPosition* const wallet = FindWallet(record.nWalletID)) {
      ChangeWallet(*wallet, [&] { wallet->UpdateFromFull(record, false); });
      gone.erase(record.nWalletID);
      ++count.nUpdated;
      LogWallet("UpdateFullHistory : UPDATED : ", record, account);
    } else if (CreateNewWallet(record, true)) {
      ++count.nNew;
      LogWallet("UpdateFullHistory : NEW : ", record, account);
    } else {
      ++count.nPending;
      LogWallet("UpdateFullHistory : PENDING : ", record, account);
      // Moves the record away, so it has to follow the log line that reads it.
      KeepPending(std::move(record));
    }
  }
  for (const int64_t id : gone) RemoveWallet(id, "UpdateFullHistory : INVALID : ");
  LogRotOptional(
      RecordText("TWalletManager.UpdateFullHistory : Finished updating wallets :", BrokerText(List),
                 " TotalWallets=", CountOwnWallets(), " nNew=", count.nNew, " nRemoved=", gone.size(),
                 " nUpdated=", count.nUpdated, " nPending=", count.nPending));
  ProcessPendingPosition();
}

// All wallets that take part in a copy instance. Those of the user tell how they follow; what of others it
// does not name is gone.
void TWalletManager::UpdateFullHistoryStrategy(WalletHistoryListRec List) {
  LogRotOptional("TWalletManager.UpdateFullHistoryStrategy : Beginning updating wallets :" +
                 AccountText(List) + " WalletCount=" + std::to_string(List.lstWallets.size()));
  TListCount count;
  std::unordered_set<int64_t> gone;
  ForEachWallet([&](const TWalletPosition& wallet) {
    // The user's own wallets are left out, so this list can update them but not remove them for
    // being absent.
    if (!wallet.FromThisUser() && wallet.InstanceID() == List.nInstanceID) gone.insert(wallet.WalletID());
  });
  for (TNewWallet& record : List.lstWallets) {
    if (record.bDelete) {
      // As in UpdateFullHistory the id is not struck from `gone`; a wallet of others in this
      // instance is therefore removed after the loop.
      m_dctPendingCopyUpdate.erase(record.nWalletID);
      LogWallet("UpdateFullHistoryStrategy : NOT FOUND : ", record);
    } else if (TWalletPosition* const wallet = FindWallet(record.nWalletID)) {
      // Must be read before the change, since the update can turn an own wallet into one of
      // somebody else.
      const bool wasOwn = wallet->FromThisUser();
      ChangeWallet(*wallet, [&] { wallet->UpdateFromFull(record, true); });
      if (wasOwn && !wallet->FromThisUser()) {
        LogWallet(
            "UpdateFullHistoryStrategy : Carteira não pertence a este usuário, removida da estrutura de "
            "carteiras e do seletor de contas : ",
            record);
      }
      gone.erase(record.nWalletID);
      // For the user's own wallets the record also says whom they follow, which the copy tradings
      // need to know.
      if (record.bFromThisLicense) m_CopyTradings.FollowerArrived(record, true);
      ++count.nUpdated;
      LogWallet("UpdateFullHistoryStrategy : UPDATED : ", record);
    } else if (record.bFromThisLicense) {
      // This list does not create an own wallet. How it follows is kept until CreateNewWallet
      // makes it and calls ApplyPendingCopyUpdate.
      ++count.nPending;
      LogWallet("UpdateFullHistoryStrategy : PENDING : ", record);
      // One that has just begun to follow starts its copy all the same.
      const auto kept = m_dctPendingCopyUpdate.try_emplace(record.nWalletID, TPendingCopyUpdate{{}, true});
      // An entry that was already there keeps its bFromList, and only the follower data is
      // renewed. One left by a single change thus stays marked false, though a list has come
      // since.
      kept.first->second.Follower = std::move(record);
    } else {
      // A wallet of others has no account to wait for, so it is not turned away as pending here.
      CreateNewWallet(record, true);
      ++count.nNew;
      LogWallet("UpdateFullHistoryStrategy : NEW : ", record);
    }
  }
  for (const int64_t id : gone) RemoveWallet(id, "UpdateFullHistoryStrategy : INVALID : ");
  m_MultiAccounts.ListCame();
  LogRotOptional(
      RecordText("TWalletManager.UpdateFullHistoryStrategy : Finished updating wallets :", AccountText(List),
                 " TotalWallets=", CountOwnWallets(),
                 " TotalMAMWallets=", m_dctWallets.Count() - CountOwnWallets(), " nUpdated=", count.nUpdated,
                 " nNew=", count.nNew, " nRemoved=", gone.size(), " nPending=", count.nPending));
}

// ---- Single changes

void TWalletManager::ProcessWalletHistoryUpdate(TNewWallet PWallet) {
  using enum TWalletUpdateType;
  const int64_t id = PWallet.nWalletID;
  TWalletPosition* wallet = FindOwnWallet(id);
  // Copied now because the subscribers are told about it after the wallet itself has been removed.
  const TAccountDescription removed = wallet ? wallet->GetAccDesc() : TAccountDescription::Empty();
  if (PWallet.bDelete) {
    ForgetPending(id);
    // What waits for this wallet must go too, or it would be applied if the same id were created
    // again.
    m_dctPendingCopyUpdate.erase(id);
    // From here on the pointer only tells whether there was a wallet; it must not be dereferenced.
    if (wallet) RemoveWallet(id);
    LogUpdate(RecordText("ProcessWalletHistoryUpdate : WalletID=", id, " "), PWallet,
              wallet ? "REMOVED" : "");
    return m_Subscribers.NotifyWalletDefinitionChange(removed, nullptr, wallet ? wutRemoved : wutUpdated);
  }
  const bool isNew = !wallet;
  if (isNew) {
    // FindOwnWallet passes over wallets of others. If the id is known as one of those, this call
    // updates it, and it is still reported as new.
    wallet = CreateNewWallet(PWallet, true);
    if (!wallet) {
      LogUpdate("ProcessWalletHistoryUpdate : ", PWallet, "PENDING");
      return KeepPending(std::move(PWallet));
    }
    // The answer to the request came before the wallet and left its message id here. Clearing it
    // keeps the next new wallet from getting the same one.
    wallet->SetReceivedMsgID(std::exchange(m_nMsgIDWaitingToCreate, TMessageID::None));
  } else {
    ChangeWallet(*wallet, [&] { wallet->Update(PWallet, false); });
    // A new wallet has had this done in CreateNewWallet; a known one needs it here.
    ApplyPendingCopyUpdate(*wallet);
  }
  LogUpdate(RecordText("ProcessWalletHistoryUpdate : WalletID=", id, " "), PWallet,
            isNew ? "NEW" : "UPDATED");
  m_Subscribers.NotifyWalletDefinitionChange(wallet->GetAccDesc(), wallet, isNew ? wutCreated : wutUpdated);
  // Positions that came before their wallet may now find it, which an update of a known wallet
  // does not change.
  if (isNew) ProcessPendingPosition();
}

void TWalletManager::ProcessWalletStrategyHistoryUpdate(TNewWallet PWallet) {
  using enum TWalletUpdateType;
  const int64_t id = PWallet.nWalletID;
  TWalletPosition* wallet = FindWallet(id);
  if (PWallet.bDelete) {
    const TAccountDescription removed = wallet ? wallet->GetAccDesc() : TAccountDescription::Empty();
    m_dctPendingCopyUpdate.erase(id);
    // The waiting copy is found by the wallet that is followed, not by the one that is deleted,
    // hence the signal ids.
    m_CopyTradings.ProcessRemoveWaitingCopy({.nInstanceID = PWallet.nInstanceID,
                                             .nUserID = PWallet.nSignalUserID,
                                             .nWalletID = PWallet.nSignalWalletID});
    RemoveWallet(id);
    LogUpdate("ProcessWalletStrategyHistoryUpdate : ", PWallet, wallet ? "REMOVED" : "");
    return m_Subscribers.NotifyWalletDefinitionChange(removed, nullptr, wallet ? wutRemoved : wutUpdated);
  }
  const bool isNew = !wallet;
  if (isNew && PWallet.bFromThisLicense) {
    LogUpdate("ProcessWalletStrategyHistoryUpdate : ", PWallet, "PENDING");
    // Unlike the list, a single change replaces the whole entry, so bFromList becomes false even
    // if a list had left it true.
    m_dctPendingCopyUpdate.insert_or_assign(id, TPendingCopyUpdate{std::move(PWallet), false});
    return;
  }
  if (isNew) {
    wallet = CreateNewWallet(PWallet, true);
  } else {
    ChangeWallet(*wallet, [&] { wallet->Update(PWallet, true); });
    // When FollowerArrived returns true, subscribers get two notices for this wallet: a created
    // one here and the usual updated one below.
    if (PWallet.bFromThisLicense && m_CopyTradings.FollowerArrived(PWallet, false))
      m_Subscribers.NotifyWalletDefinitionChange(wallet->GetAccDesc(), wallet, wutCreated);
  }
  LogUpdate("ProcessWalletStrategyHistoryUpdate : ", PWallet, isNew ? "NEW" : "UPDATED");
  m_Subscribers.NotifyWalletDefinitionChange(wallet ? wallet->GetAccDesc() : TAccountDescription::Empty(),
                                             wallet, isNew ? wutCreated : wutUpdated);
}

// The answer to a request that creates or changes a wallet, which itself comes on its own.
void TWalletManager::ProcessWalletResult(WalletResultRec Result) {
  using enum TOrderEventStatus;
  // Built from the answer and not from a wallet, since there may be none yet or none at all.
  const TAccountDescription desc = TAccountDescription::Create(Result.nBrokerID, Result.strAccount,
                                                               Result.strSubAccount, Result.nWalletID);
  TWalletPosition* const wallet = FindOwnWallet(Result.nWalletID);
  if (Result.ResultCode == Accepted && wallet) {
    wallet->SetReceivedMsgID(Result.nMessageID);
    // An answer without a name leaves the present one as it is.
    if (!Result.strWalletName.empty()) wallet->SetWalletName(Result.strWalletName);
    m_Subscribers.NotifyWalletDefinitionChange(desc, wallet, TWalletUpdateType::wutUpdated);
  } else if (Result.ResultCode == Accepted) {
    // Accepted, but the wallet is still to come: ProcessWalletHistoryUpdate gives this id to the
    // next one it creates. There is room for one, so a second answer before that replaces the
    // first.
    m_nMsgIDWaitingToCreate = Result.nMessageID;
  } else if (Result.ResultCode == RejectedKrell) {
    // The wallet pointer is null here, so subscribers have to rely on the description. Any other
    // result code is only logged.
    m_Subscribers.NotifyWalletDefinitionChange(desc, nullptr, TWalletUpdateType::wutRejectedCreation);
  }
  LogRotOptional(RecordText("TWalletManager.ProcessWalletResult : WalletID=", Result.nWalletID,
                            " WalletName=", Result.strWalletName,
                            " ResultCode=", OrderEventStatusToString(Result.ResultCode)));
}

}  // namespace kestro
