// Brokers and accounts, as the server lists and describes them.
#include <algorithm>
#include <iterator>
#include <utility>

#include "api/IHostRouting.h"
#include "core/FreeLater.h"
#include "core/RegistryUtilsU.h"
#include "dataload/IDataLoader.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"
#include "records/RiskRecords.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/AccountLookup.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoutingQueues.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

// Applies what the server says of brokers, their accounts, balances and margins to the brokers
// that the manager holds, and then tells the subscribers. Account lists are collected for each
// broker in m_dctAccountHistory; ProcessAccounts works them off in slices, posts itself a message
// while something is left, and closes each list with EndAccountList. Records that come before
// their account are parked in maps: ProcessPendingList settles most kinds once accounts are there,
// CheckPendingExposure the balances and margins. Between accounts the routing lock is let go, so
// ProcessAccounts looks up its list and broker anew on each pass.
constexpr size_t kAccountsPerMessage = 1'000;
// Compared with m_nAccountListTotal, which counts the accounts of all brokers, not with the length
// of one list.
constexpr size_t kAccountsWithDelay = 10;  // fewer are applied at once
constexpr size_t kExposuresPerMessage = 50;
// This is one millisecond; a faster run of ProcessPendingList leaves no line in the performance
// log.
constexpr int64_t kSlowPendingList = 1'000'000;  // ns

// The keys of what came before its account, for the log
std::string KeyText(const std::pair<TBrokerID, std::string>& key) {
  return key.second + " | " + IdToStr(key.first) + " | ";
}
std::string KeyText(const std::tuple<TBrokerID, std::string, std::string>& key) {
  const auto& [id, account, subAccount] = key;
  return account + " | " + IdToStr(id) + " | " + subAccount;
}
// For keys that join the ids with an end type, as those of the pending position histories. The
// type does not get into the text.
template <class Ids>
std::string KeyText(const std::pair<Ids, TReportEndType>& key) {
  return KeyText(key.first);
}

// As CallReported, with a context that is made only when it is needed.
template <class Context, class Call>
void CallNamed(TSender sender, Context&& context, Call&& call) {
  // An exception is reported under the context and goes no further, so a loop around this can go
  // on with its next record.
  platform::Guard(call,
                  [&] { TExceptionObject::SilentException(sender, context() + CurrentExceptionText()); });
}

// Both the broker's own file and all of its accounts begin with its id. Orders that close a position stay:
// they may be another user's of this machine, rest there still, and would be sent a second time.
void DeleteBrokerFiles(TBrokerID id) {
  const std::string folder = GetModuleFolder() + "roteamento/";
  // For id 12 the patterns are "Broker_12.*" and "12_*". The dot and the underscore right after
  // the id keep the files of broker 123 out of it.
  for (const std::string& pattern : {"Broker_" + IdToStr(id) + ".*", IdToStr(id) + "_*"}) {
    for (const std::string& name : platform::FindFiles(folder, pattern)) {
      if (!name.ends_with(".closing")) platform::DeleteFile(folder + name);
    }
  }
}

// One record type serves balances and margins, and bBalance says which of its fields are meant.
std::string ExposureText(const TKrellExposureUpdate& update, bool bBalance) {
  return bBalance ? RecordText(" Currency=", update.pcCurrency, " Balance=", update.curBalanceValue)
                  : RecordText(" MarginValue=", update.dMarginValue, " MarginLevel=", update.dMarginLevel,
                               " UsedMarging=", update.dUsedMargin, " MarginExcess=", update.dMarginExcess);
}

}  // namespace

// ---- Brokers

void TRoteamentoManager::ProcessBrokerDescription(TBrokerID nBrokerID, const BrokerDesc& description) {
  // The true asks for a broker in any case, hence no check for null. Without it the result can be
  // null, and callers have to check.
  TCorretora& broker = *GetCorretoraByID(nBrokerID, true);
  LogRoteamento(RecordText("TRoteamentoManager.ProcessBrokerDescription : Corretora=", broker.Nome(),
                           " CorretoraID=", nBrokerID));
  // A description that changes nothing ends here, so subscribers are not bothered with repeats.
  if (!broker.UpdateBrokerDefinition(description)) return;
  RefreshSimulationMode();
  m_Subscribers.NotifyBrokerChanged(broker);
}

// The brokers of the user, after a login: what is not among them goes, with its files.
void TRoteamentoManager::UpdateBrokersList(TBrokerID, const std::vector<TBrokerID>& lstBrokers) {
  // The ids are collected first, because RemoveBroker takes entries out of the map that this loop
  // walks through.
  std::vector<TBrokerID> gone;
  for (const auto& broker : m_dctCorretora.Values()) {
    const bool isListed = std::ranges::count(lstBrokers, broker->CorretoraID()) > 0;
    // Mocked and pending brokers stay although the list does not name them. With brokers 1, 2 and
    // 3 held and 1 and 3 listed, only 2 goes, and only if it is neither mocked nor pending.
    if (!isListed && !broker->IsMocked() && !broker->IsPending()) gone.push_back(broker->CorretoraID());
  }
  for (const TBrokerID id : gone) RemoveBroker(id);
  std::string text = "TRoteamentoManager.UpdateBrokersList : ";
  for (const TBrokerID id : lstBrokers) text += " BrokerID=" + IdToStr(id);
  text += " , ";
  for (const TBrokerID id : lstBrokers) {
    if (const TCorretora* const broker = GetCorretoraByID(id))
      text += " IsTest=" + BoolToText(broker->IsTest());
  }
  LogRotOptional(text);
  RefreshSimulationMode();
}

void TRoteamentoManager::RemoveBroker(TBrokerID nBrokerID) {
  auto* const found = m_dctCorretora.Find(nBrokerID);
  if (!found) return;
  // Wallets and subscribers hear of it first, while the broker can still be found and its object
  // is whole.
  if (IWalletManager* const wallets = g_WalletManager) wallets->OnDestroyBroker(nBrokerID);
  m_Subscribers.NotifyBrokerDeleted(**found);
  // Accounts still waiting for this broker are dropped too. Otherwise ProcessAccounts would ask
  // for the broker again and bring it back.
  m_dctAccountHistory.erase(nBrokerID);
  // Ownership moves out of the map before the entry goes. The object thus lives until the end of
  // this method, and its accounts are removed when it can no longer be found by id.
  const std::unique_ptr<TCorretora> gone = std::move(*found);
  m_dctCorretora.Remove(nBrokerID);
  gone->RemoveAccounts();
  // Only the id is captured, so the deletion needs nothing of the broker object.
  m_Notices.Tell([nBrokerID] { DeleteBrokerFiles(nBrokerID); });
}

void TRoteamentoManager::ProcessGHPList(TBrokerID nBrokerID, const std::vector<OperatorRec>& lstOperators) {
  TCorretora* const broker = FindDescribed(nBrokerID, "ProcessGHP");
  if (!broker) return;
  // Takes the whole list of operators at once, where ProcessGHPUpdate hands over a single one.
  // Both end in the same notice.
  broker->UpdateOperatorFull(lstOperators);
  m_Subscribers.NotifyGHPInfoChange(*broker);
}

void TRoteamentoManager::ProcessGHPUpdate(TBrokerID nBrokerID, const OperatorRec& Operator) {
  TCorretora* const broker = FindDescribed(nBrokerID, "ProcessGHP");
  if (!broker) return;
  broker->UpdateOperator(Operator);
  m_Subscribers.NotifyGHPInfoChange(*broker);
}

// Gives null for a broker that is not known, and logs it; it does not ask for one to be made. The
// handler name serves the log only.
TCorretora* TRoteamentoManager::FindDescribed(TBrokerID nBrokerID, std::string_view strHandler) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  if (!broker)
    LogRoteamento(RecordText("TRoteamentoManager.", strHandler, ": NotFind : BrokerID=", nBrokerID));
  return broker;
}

void TRoteamentoManager::ProcessKestroRiskInnerInfo(TBrokerID nBrokerID, const TKestroRiskInner& info) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  if (!broker) return;
  broker->UpdateKestroRiskInnerInfo(info);
  LogRoteamento("TRoteamentoManager.ProcessKestroRiskInnerInfo : " + info.ToString());
  m_Subscribers.NotifyKestroRiskInnerInfoChange(*broker);
}

void TRoteamentoManager::ProcessKestroRiskInnerSummary(
    TBrokerID nBrokerID, const std::vector<TKestroRiskInnerSummary>& lstSummary) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  if (!broker) return;
  for (const TKestroRiskInnerSummary& summary : lstSummary) {
    LogRoteamento("TRoteamentoManager.ProcessKestroRiskInnerSummary : " + summary.ToString());
    broker->UpdateKestroRiskInnerSummary(summary);
  }
  // One notice for the whole list, after its last summary is in.
  m_Subscribers.NotifyKestroRiskInnerSummaryChange(*broker);
}

void TRoteamentoManager::ProcessTextMessage(TBrokerID, const KrellTextMessageRec& text) {
  LogRotOptional(RecordText("TRoteamentoManager.ProcessTextMessage : BrokerID=", text.nBrokerID,
                            " MessageType=", text.nMessageType, " Severity=", text.nSeverity,
                            " Message=", text.strMessage));
  // The lambda keeps its own copy of the text, so it does not depend on the caller's record.
  m_Notices.TellHost([text](IHostRouting& host) { host.InvokeKrellResultCallback(text); });
}

void TRoteamentoManager::IgnoreRobots(TBrokerID, const KrellDisableLanguageRobotsMessageRec&) {
}  // there are none

// ---- Lists of accounts. Each names all accounts of a broker, and is applied in slices.

void TRoteamentoManager::ProcessAccountList(TBrokerID nBrokerID, std::vector<AccountDesc> lstAccounts) {
  const int64_t start = HighResNowNs();
  const size_t count = lstAccounts.size();
  // Must be read before the subscript below, which makes an entry and so leaves the map filled.
  const bool isFirst = m_dctAccountHistory.empty();
  const auto log = [&](std::string_view strCount, auto nCount) {
    LogPerformance(
        RecordText("TRoteamentoManager.ProcessAccountList: ", strCount, nCount, " BrokerID=", nBrokerID),
        HighResNowNs() - start, PerformanceLogType::pltRoteamento);
  };
  log("TotalCount=", count);
  // Grows over the lists of all brokers, and goes back to zero in EndAccountList when none is
  // left.
  m_nAccountListTotal += static_cast<int64_t>(count);
  // Once a list of 1,000 or more accounts has set this, a smaller one after it does not clear it.
  m_bShowAccountsProgress = m_bShowAccountsProgress || count >= kAccountsPerMessage;
  m_bHeavyLoading = m_nAccountListTotal > 0 && m_bShowAccountsProgress;
  std::vector<AccountDesc>& waiting = m_dctAccountHistory[nBrokerID].lstAccounts;
  if (waiting.empty()) {
    waiting = std::move(lstAccounts);
  } else {
    // A second list for a broker whose first is still under way goes behind it. nApplied stays
    // right, because applied accounts keep their places in the vector.
    std::ranges::move(lstAccounts, std::back_inserter(waiting));
  }
  // With 4 accounts in total they are applied right here. If 10 are waiting, they are left to the
  // window message.
  if (m_nAccountListTotal < static_cast<int64_t>(kAccountsWithDelay)) {
    ProcessAccounts();
  } else if (isFirst) {
    // Only the first list posts. If others were there already, a message is under way or
    // ProcessAccounts is running, and that posts again at its end when something is left.
    SafePostMessage(m_Window.Id(), WM_ROT_ACCOUNT_LIST);
  }
  log("RemainingCount=", m_nAccountListTotal);
}

void TRoteamentoManager::ProcessAccounts() {
  // The message can arrive after RemoveBroker has taken away the last waiting list.
  if (m_dctAccountHistory.empty()) return;
  const auto first = m_dctAccountHistory.begin();
  const TBrokerID id = first->first;
  // Carried over from the slices before: a change in the first slice must still lead to a notice
  // after the last.
  bool isChanged = first->second.bChanged;
  // The flag is kept in the entry, so the broker hears of the beginning once for each entry,
  // however many messages it takes.
  if (!std::exchange(first->second.bBegun, true)) GetCorretoraByID(id, true)->BeginAccountList();

  size_t done = 0;
  // One account for each pass. A list of 2,500 takes three messages, with 1,000, 1,000 and 500
  // accounts.
  for (; done < kAccountsPerMessage; ++done) {
    // The list and the broker may be gone when others were let in.
    const auto list = m_dctAccountHistory.find(id);
    if (list == m_dctAccountHistory.end()) break;
    std::vector<AccountDesc>& waiting = list->second.lstAccounts;
    size_t& applied = list->second.nApplied;
    // Holds one account, or none if the list came empty. An empty list still needs its one pass,
    // as that is what leads to EndAccountList.
    std::vector<AccountDesc> next;
    if (applied < waiting.size()) {
      // The index moves on and the vector keeps its length. Erasing at the front would shift all
      // the rest for each account.
      next.push_back(std::move(waiting[applied++]));
      ++m_nAccountListProcessed;
    }

    TCorretora& broker = *GetCorretoraByID(id, true);
    // One account that fails is reported, and the rest of the list is applied all the same.
    CallReported(this, "TRoteamentoManager.ProcessAccounts : ", [&] {
      // The call stands on the left of the || so that it runs even when a change is already known.
      isChanged = broker.UpdateAccountList(next) || isChanged;
    });
    for (const AccountDesc& account : next) {
      // Accounts of a test broker do not count for what the user may trade. For the others the two
      // flags are only ever set here, never cleared.
      if (broker.IsTest()) break;
      m_bHasFutures = m_bHasFutures || account.AllowsFutures();
      m_bHasOptions = m_bHasOptions || account.AllowsOptions();
    }
    // Stored before the lock is let go, since the next slice begins with what the entry says.
    list->second.bChanged = isChanged;
    if (applied == waiting.size()) {
      FreeLater(waiting);
      // Ends the references `waiting` and `applied`, so nothing below may use them. It has to come
      // before EndAccountList, which takes an empty map as the sign that all brokers are done.
      m_dctAccountHistory.erase(list);
      EndAccountList(broker, isChanged);
      break;
    }
    // After this the list, its references and the broker may be gone. That is why the next pass
    // looks them up by id.
    g_RoutingLock.LetOthersIn();
  }
  // Reached only when the slice ran out before the list did: a list that ends on its 1,000th
  // account leaves through the break, with `done` at 999.
  if (done == kAccountsPerMessage) {
    LogPerformance(RecordText("TRoteamentoManager.ProcessAccounts: Ongoing : ", m_nAccountListProcessed, "/",
                              m_nAccountListTotal),
                   0, PerformanceLogType::pltRoteamento);
  }
  // For the rest of this list as well as for lists of other brokers; each message works on the
  // first entry of the map.
  if (!m_dctAccountHistory.empty()) SafePostMessage(m_Window.Id(), WM_ROT_ACCOUNT_LIST);
}

void TRoteamentoManager::EndAccountList(TCorretora& broker, bool isChanged) {
  size_t removed = 0;
  // Should the call fail, `removed` stays 0 and the steps below still run.
  CallReported(this, "TRoteamentoManager.ProcessAccounts : ", [&] { removed = broker.EndAccountList(); });
  // Accounts that went away count as a change too, even if none of those listed was altered.
  if (isChanged || removed > 0) m_Subscribers.NotifyBrokerAccountListChanged(broker);
  // The exchange makes this happen once for a heavy load: the first list to end refreshes the
  // quotes, and later ones find the flag cleared.
  if (std::exchange(m_bHeavyLoading, false)) {  // no result followed its quotes meanwhile
    m_Notices.Tell([] {
      if (IDataLoader* const loader = g_DataLoader) loader->RefreshCotations();
    });
  }
  LogPerformance(RecordText("TRoteamentoManager.ProcessAccounts: Last : ", m_nAccountListProcessed, "/",
                            m_nAccountListTotal, " Invalid=", removed),
                 0, PerformanceLogType::pltRoteamento);
  // While another broker's list waits, the counters go on, so that the progress covers all lists
  // together.
  if (m_dctAccountHistory.empty()) m_nAccountListProcessed = m_nAccountListTotal = 0;
  RefreshSimulationMode();
  const TBrokerID ids[] = {broker.CorretoraID()};
  // Only now are the accounts of the list in place, so what waited for them can find them.
  ProcessPendingList(ids);
  m_BrokerSecurityLists.Request(broker);
  RefreshTickerConfig();
  LoadGroupAccounts();
}

// The accounts that the user has set for single tickers may be known now.
void TRoteamentoManager::RefreshTickerConfig() {
  if (TRotConfigManager* const settings = g_RotConfigManager)
    settings->RefreshTickerConfig(ResolveAccountDescription);
}

// Single accounts that have changed.
void TRoteamentoManager::ProcessAccountDescription() {
  std::vector<TBrokerID> touched;
  size_t changes = 0;
  std::string strChanged;
  ApplyWaiting(m_Queues->AccDesc, kAccountsPerMessage, 0,
               "TRoteamentoManager.ProcessAccountDescription: ", [&](const auto& described) {
                 const auto& [id, account] = described;
                 // Each broker is noted once, however many of its accounts come, so that
                 // ProcessPendingList goes through it only once.
                 if (std::ranges::count(touched, id) == 0) touched.push_back(id);
                 const auto context = [&] {
                   return RecordText("TRoteamentoManager.ProcessAccountDescription: BrokerID=", id,
                                     " bValid=", int{account.bValid}, " Error=");
                 };
                 CallNamed(this, context, [&] {
                   // Neither a description without news nor one that fails is counted as a change.
                   if (!GetCorretoraByID(id, true)->UpdateAccountDefinition(account)) return;
                   ++changes;
                   strChanged = account.strContaID;
                 });
               });
  // Before the early return, because brokers are settled here even if none of the descriptions
  // changed anything.
  ProcessPendingList(touched);
  if (changes == 0) return;
  RefreshTickerConfig();
  LoadGroupAccounts();
  // The notice names an account only if exactly one changed and one broker was touched. If two
  // brokers sent descriptions and just one changed something, subscribers get null for both, as
  // they do for many changes.
  TCorretora* const broker = changes == 1 && touched.size() == 1 ? GetCorretoraByID(touched[0]) : nullptr;
  TRoteamentoAccount* const account = broker ? broker->GetAccountByID(strChanged) : nullptr;
  m_Subscribers.NotifyAccountChange(account ? broker : nullptr, account);
}

// Hosts are let in between: a login can have brought a list for each of thousands of accounts.
void TRoteamentoManager::ProcessPendingList(std::span<const TBrokerID> lstBrokers) {
  const int64_t start = HighResNowNs();
  // Walks one map of parked records. `apply` returns false to leave a record waiting; with true it
  // is erased, and erase gives the place to go on from.
  const auto settle = [this](auto& lstPending, auto&& apply) {
    for (auto at = lstPending.begin(); at != lstPending.end();) {
      const auto context = [&] {
        return "TRoteamentoManager.ProcessPendingList : Key=" + KeyText(at->first) + " Error=";
      };
      bool isSettled = true;  // also one that fails: it would each time
      CallNamed(this, context, [&] { isSettled = apply(*at); });
      if (!isSettled) {
        ++at;
        continue;
      }
      at = lstPending.erase(at);
      g_RoutingLock.LetOthersIn();
    }
  };
  // Runs once for each call and before the positions, whichever brokers are named.
  if (IWalletManager* const wallets = g_WalletManager) wallets->ProcessPendingFullHistory();
  for (const TBrokerID id : lstBrokers) {
    TCorretora* const broker = GetCorretoraByID(id);
    if (!broker) continue;
    settle(m_dctPendingPositionHistory, [&](auto& pending) {
      const auto& [pendingBroker, account, subAccount] = pending.first.first;
      TRoteamentoAccount* const known = pendingBroker == id ? broker->GetAccountByID(account) : nullptr;
      if (known) AddToUpdateAccountPositionFull(*known, *pending.second);
      return known != nullptr;
    });
    settle(m_dctPendingPositions, [&](const auto& pending) {
      const auto& [pendingBroker, account, subAccount] = pending.first;
      TRoteamentoAccount* const known = pendingBroker == id ? broker->GetAccountByID(account) : nullptr;
      // A known account is not enough here: positions also wait while a list for the same broker,
      // account and subaccount is under way.
      if (!known || m_dctListsUnderWay.contains(pending.first)) return false;
      known->TakePositions(subAccount, pending.second);
      return true;
    });
    settle(m_lstPendingPositionList, [&](const auto& pending) {
      const auto& [pendingBroker, account] = pending.first;
      TRoteamentoAccount* const known = pendingBroker == id ? broker->GetAccountByID(account) : nullptr;
      if (!known) return false;
      const auto context = [&] {
        return RecordText("TRoteamentoManager.ProcessPendingList : Account=", account, " Corretora=", id,
                          " Error=");
      };
      // A failure is reported with account and broker, and the record still counts as settled,
      // since true is returned below.
      CallNamed(this, context, [&] {
        known->PositionList(pending.second);
        m_Subscribers.NotifyPositionChange(*broker, *known);
      });
      return true;
    });
    // The broker is compared first, so records of other brokers are not even tried. ApplyBalance
    // returns false while the account is missing, and the record goes on waiting.
    settle(m_dctPendingFinancialBalance,
           [&](const auto& pending) { return pending.first.first == id && ApplyBalance(pending.second); });
    settle(m_dctPendingTesouro,
           [&](auto& pending) { return pending.first.first == id && ApplyTesouroTitles(pending.second); });
  }
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed >= kSlowPendingList)
    LogPerformance("TRoteamentoManager.ProcessPendingList : ", elapsed, PerformanceLogType::pltRoteamento);
}

// ---- Balances and margins as they change

void TRoteamentoManager::ProcessRealTimeBalance() {
  ApplyWaiting(m_Queues->RealTimeBalance, kExposuresPerMessage, 0,
               "TRoteamentoManager.ProcessRealTimeBalance : ERROR=",
               [this](const TKrellExposureUpdate& update) { ProcessExposure(update, true); });
}

void TRoteamentoManager::ProcessRealTimeMargin() {
  ApplyWaiting(m_Queues->RealTimeMargin, kExposuresPerMessage, 0,
               "TRoteamentoManager.ProcessRealTimeMargin : ERROR=",
               [this](const TKrellExposureUpdate& update) { ProcessExposure(update, false); });
}

void TRoteamentoManager::ProcessExposure(const TKrellExposureUpdate& update, bool bBalance) {
  const std::string name =
      bBalance ? "TRoteamentoManager.ProcessRealTimeBalance" : "TRoteamentoManager.ProcessRealTimeMargin";
  // Does not ask for a broker to be made: an unknown broker is treated like an unknown account,
  // and the record is parked.
  TCorretora* const broker = GetCorretoraByID(update.nBrokerId);
  if (TRoteamentoAccount* const account = broker ? broker->GetAccountByID(update.strAccountId) : nullptr) {
    LogRoteamento(RecordText(name, ": Broker=", update.nBrokerId, " AccountId=", update.strAccountId) +
                  ExposureText(update, bBalance));
    return ApplyExposure(*broker, *account, update, bBalance);
  }
  // The record is then parked under broker and account. A later one takes its place: after
  // balances of 100 and 120 only the 120 waits for CheckPendingExposure.
  LogError(
      RecordText(name, " : AccountNotFound: BrokerID=", update.nBrokerId, " Conta=", update.strAccountId));
  (bBalance ? m_lstPendingBalances : m_lstPendingMargins)[{update.nBrokerId, update.strAccountId}] = update;
}

void TRoteamentoManager::ApplyExposure(TCorretora& broker, TRoteamentoAccount& account,
                                       const TKrellExposureUpdate& update, bool bBalance) {
  // The same path for a fresh record and for a parked one, so subscribers cannot tell them apart.
  account.UpdateExposureBalance(update, bBalance);
  if (bBalance) {
    m_Subscribers.NotifyAccountBalanceChange(broker, account);
  } else {
    m_Subscribers.NotifyAccountMarginChange(broker, account);
  }
}

// What came before the account was made: the last balance and the last margin.
void TRoteamentoManager::CheckPendingExposure(TRoteamentoBasicAccount& Account) {
  TCorretora* const broker = GetCorretoraByID(Account.CorretoraID());
  // The keys of the parked records have no subaccount, so only main accounts are looked up. The
  // cast to TRoteamentoAccount below relies on this check as well.
  if (Account.IsSubAccount() || !broker) return;
  for (const bool isBalance : {true, false}) {
    // extract takes the record out of its map, so it is applied once, and the node keeps it alive
    // until the end of the pass. If nothing waits, the node is empty.
    const auto pending = (isBalance ? m_lstPendingBalances : m_lstPendingMargins)
                             .extract({Account.CorretoraID(), Account.AccountID()});
    if (!pending) continue;
    LogRoteamento(RecordText("TRoteamentoManager.DoPendingExposure : ", isBalance ? "Balance" : "Margin",
                             " Update : Broker=", Account.CorretoraID(), " AccountID=", Account.AccountID()) +
                  ExposureText(pending.mapped(), isBalance));
    ApplyExposure(*broker, static_cast<TRoteamentoAccount&>(Account), pending.mapped(), isBalance);
  }
}

}  // namespace kestro
