// What the server says of sub-accounts and of the limits of accounts.
#include <string>
#include <utility>

#include "logging/LogU.h"
#include "records/RecordText.h"
#include "records/RiskRecords.h"
#include "records/SubAccountRecords.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/ManagerMessages.h"
#include "routing/manager/RoteamentoManagerU.h"

namespace kestro {
namespace {

// Applies the server's lists on sub-accounts, risk and margin to the broker and its accounts, and
// tells the subscribers. SubAccountMessages ties each message to its function, which is how the
// manager reaches them. Most sub-account lists share UpdateSubAccounts: it finds or makes the
// account, applies the list, tells of a change, logs, and then lets pending work go on. The rest
// do their own lookup, and several of them do not make an account that is not known.
constexpr size_t kManyAccounts = 10;  // from which the subscribers are told once for all

// Applies a list to its account, which is made when it is not known yet, tells whoever wants to know, and
// goes on with what had to wait for it.
template <class Apply, class Notify>
void UpdateSubAccounts(TRoteamentoManager& manager, TBrokerID nBrokerID, const std::string& strAccountID,
                       std::string_view strName, const std::string& strWhat, Apply&& apply, Notify&& notify) {
  TCorretora& broker = *manager.GetCorretoraByID(nBrokerID, true);
  // Even with true the account can come back null. Then nothing is applied or told, but the log
  // line and the pending work below still follow.
  TRoteamentoAccount* const account = broker.GetAccountByID(strAccountID, true);
  const bool changed = account && apply(*account);
  // Notify is a pointer to a member function of the subscribers, such as NotifySubAccountList;
  // std::invoke calls it on the object given first.
  if (changed) std::invoke(notify, manager.Subscribers(), broker, *account);
  LogRoteamento(RecordText("TRoteamentoManager.", strName, " : Corretora=", nBrokerID,
                           " Conta=", strAccountID, strWhat, " Notify=", changed));
  // Runs last, when the account exists and holds the new list, and also when nothing changed,
  // since the account itself may be new. The one ID is passed by address with a count of 1.
  manager.ProcessPendingList({&nBrokerID, 1});
}

void ProcessSubAccountList(TRoteamentoManager& manager, TBrokerID nBrokerID,
                           const KrellSubAccountReturn& list) {
  // The function handed in returns whether the account changed, and that alone decides on the
  // notice; the count is just for the log. It may hold the list by reference because it is called
  // before UpdateSubAccounts returns.
  UpdateSubAccounts(
      manager, nBrokerID, list.strAccountID, "ProcessSubAccountList",
      RecordText(" Count=", list.lstSubAccounts.size()),
      [&](TRoteamentoAccount& account) { return account.UpdateSubAccountDefinition(list.lstSubAccounts); },
      &TRoutingSubscribers::NotifySubAccountList);
}
void ProcessSubAccountPlanList(TRoteamentoManager& manager, TBrokerID nBrokerID,
                               const KrellSubAccountPlanReturn& list) {
  UpdateSubAccounts(
      manager, nBrokerID, list.strAccountID, "ProcessSubAccountPlanList",
      RecordText(" Count=", list.lstSubAccountPlans.size()),
      [&](TRoteamentoAccount& account) {
        // Plans are kept in an object of their own within the account, while the sub-account list
        // and the groups are applied to the account itself.
        return account.Plans().UpdateSubAccountPlanDefinition(list.lstSubAccountPlans);
      },
      &TRoutingSubscribers::NotifySubAccountPlan);
}

void ProcessSubAccountAssetClass(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                 const KrellSubAccountPlanReturn& list) {
  UpdateSubAccounts(
      manager, nBrokerID, list.strAccountID, "ProcessSubAccountAssetClass",
      RecordText(" Count=", list.lstAssetClass.size()),
      [&](TRoteamentoAccount& account) {
        // Asset classes come in the same record type as the plans but in another list of it, and
        // the same notice tells of them.
        return account.Plans().UpdateSubAccountAssetClass(list.lstAssetClass);
      },
      &TRoutingSubscribers::NotifySubAccountPlan);
}

void ProcessSubAccountPnlBlock(TRoteamentoManager& manager, TBrokerID nBrokerID,
                               const KrellSubAccountPlanReturn& list) {
  UpdateSubAccounts(
      manager, nBrokerID, list.strAccountID, "ProcessSubAccountPnlBlock",
      RecordText(" Count=", list.lstSubAccountPlans.size()),
      [&](TRoteamentoAccount& account) {
        // Reads the same list as the plan message but hands it to another update, so the two
        // functions must not be merged by their record type.
        return account.Plans().UpdateSubAccountPnlBlock(list.lstSubAccountPlans);
      },
      &TRoutingSubscribers::NotifySubAccountPlan);
}

void ProcessSubAccountGroupList(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                const KrellSubAccountGroupReturn& list) {
  UpdateSubAccounts(
      manager, nBrokerID, list.strAccountID, "ProcessSubAccountGroupList",
      RecordText(" Count=", list.lstSubAccountGroups.size()),
      [&](TRoteamentoAccount& account) {
        return account.UpdateSubAccountGroupDefinition(list.lstSubAccountGroups);
      },
      &TRoutingSubscribers::NotifySubAccountGroup);
}

void ProcessSubAccountAssetRisk(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                const std::vector<SubAssetRisk>& list) {
  // The list names its account only in its entries, so an empty one has to end here, before
  // list[0] is read. It also starts no pending work.
  if (list.empty()) return;
  // The account of the first entry stands for the whole list, which is handed over undivided;
  // entries of another account would land in this one.
  UpdateSubAccounts(
      manager, nBrokerID, list[0].strAccountID, "ProcessSubAccountAssetRisk", {},
      [&](TRoteamentoAccount& account) { return account.Plans().UpdateAssetRiskRerize(list); },
      &TRoutingSubscribers::NotifySubAccountPlan);
}

void ProcessSubAccountPlanPrefix(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                 const std::vector<AssetPrefix>& list) {
  // Needed for the same reason as in ProcessSubAccountAssetRisk: the account ID is taken from the
  // first entry.
  if (list.empty()) return;
  UpdateSubAccounts(
      manager, nBrokerID, list[0].strAccountID, "ProcessSubAccountPlanPrefix", {},
      [&](TRoteamentoAccount& account) { return account.Plans().UpdateSubAccountPlanPrefix(list); },
      &TRoutingSubscribers::NotifySubAccountPlan);
}

void ProcessSubAccountAssetList(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                const SubAccountPlanListRequest& list) {
  UpdateSubAccounts(
      manager, nBrokerID, list.strAccountID, "ProcessSubAccountAssetList",
      RecordText(" ProfileID=", list.nProfileID),
      [&](TRoteamentoAccount& account) {
        // The profile ID goes along with the assets, because the message is about one profile and
        // not about all plans of the account.
        return account.Plans().UpdateSubAccountPlanAssetList(list.nProfileID, list.lstAssetsAllowed);
      },
      &TRoutingSubscribers::NotifySubAccountPlan);
}

void ProcessSubAccountBrokerage(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                const KrellSubAccountBrokerageReturn& list) {
  TCorretora& broker = *manager.GetCorretoraByID(nBrokerID, true);
  // Does not ask for an unknown account to be made, unlike the lists that go through
  // UpdateSubAccounts, and no pending work is started afterwards.
  TRoteamentoAccount* const account =
      manager.FindReported(broker, list.strAccountID, "ProcessSubAccountBrokerage");
  // All three lists go in with one call, so a change in any of them leads to a single notice.
  const bool changed = account && account->UpdateSubAccountBrokerage(
                                      list.lstBrokerages, list.lstBrokeragesPrefix, list.lstRerizeBrokerages);
  if (changed) manager.Subscribers().NotifySubAccountBrokerage(broker, *account);
  const std::string name = "TRoteamentoManager.ProcessSubAccountBrokerage : ";
  LogRoteamento(RecordText(name, "Corretora=", nBrokerID, " Conta=", list.strAccountID, " Notify=", changed));
  // One line for each brokerage, written even if the account is unknown or nothing changed. One
  // plain and two prefix entries give four lines, counting the summary above.
  const auto log = [&](const std::string& prefix, const SubAccountBrokerageDesc& b, const std::string& end) {
    LogRoteamento(RecordText(name, prefix, "Brokerage=", b.curBrokerage, " ISSTax=", b.sISSTax,
                             " Emoluments=", b.sEmoluments, " dtStart=", DateTimeToStr(b.dtStart), end));
  };
  for (const auto& brokerage : list.lstBrokerages) log({}, brokerage, {});
  // Entries by prefix show their prefix in front and their validity at the end; the other two
  // lists pass empty texts there.
  for (const auto& brokerage : list.lstBrokeragesPrefix)
    log("Prefix=" + brokerage.strPrefix + " ", brokerage, RecordText(" Valid=", brokerage.bValid));
  for (const auto& brokerage : list.lstRerizeBrokerages) log({}, brokerage, {});
}

void ProcessSubAccountPropInfoReturn(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                     const SubAccountPropDesc& info) {
  TCorretora& broker = *manager.GetCorretoraByID(nBrokerID, true);
  // The broker is made if need be, but the account is not: a block for an unknown account is
  // logged with Notify false and has no other effect.
  TRoteamentoAccount* const account = broker.GetAccountByID(info.strAccountID);
  const bool changed = account && account->UpdateSubAccountDisable(info.bBlocked);
  if (changed) manager.Subscribers().NotifyAccountChange(&broker, account);
  LogRoteamento(RecordText("TRoteamentoManager.ProcessSubAccountPropInfoReturn : Corretora=", nBrokerID,
                           " Conta=", info.strAccountID, " Blocked=", info.bBlocked, " Notify=", changed));
}

void ProcessSubAccountLosses(TRoteamentoManager& manager, TBrokerID nBrokerID,
                             const std::vector<KrellSubAccountLosses>& list) {
  TCorretora* const broker = manager.GetCorretoraByID(nBrokerID);
  // The emptiness check guards list[0], and the broker check guards the lookup. If either fails
  // the account is null and the message is dropped without a log line.
  TRoteamentoAccount* const account =
      broker && !list.empty() ? broker->GetAccountByID(list[0].strAccountID) : nullptr;
  if (account && account->UpdateSubAccountLosses(list))
    manager.Subscribers().NotifySubAccountPlan(*broker, *account);
}

// Limits of accounts

void ProcessRiskAccountList(TRoteamentoManager& manager, TBrokerID nBrokerID,
                            const TKrellRiskAccounts& accounts) {
  LogRoteamento(RecordText("TRoteamentoManager.ProcessRiskAccountList : TotalAcc=", accounts.size(),
                           " BrokerID=", nBrokerID));
  TCorretora& broker = *manager.GetCorretoraByID(nBrokerID, true);
  // Nine accounts give a notice for each one that changed; ten give one notice for all, sent after
  // the loop.
  const bool tellEach = accounts.size() < kManyAccounts;
  for (const auto& [id, risk] : accounts) {
    TRoteamentoAccount* const account = broker.GetAccountByID(id, true);
    if (!account) {
      // An account that could not be made is logged and skipped, and the loop goes on with the
      // others.
      LogRoteamento("TRoteamentoManager.ProcessRiskAccountList: Account not found " + id);
    } else if (account->UpdateRiskDefinition(&risk) && tellEach) {
      // The update stands before tellEach in the condition above, so it runs for long lists too;
      // swapped, the && would skip it and their limits would not be applied.
      manager.Subscribers().NotifyRiskAccountChange(broker, account);
    }
  }
  // A null account means all accounts of the broker. It is sent without asking whether any of them
  // changed.
  if (!tellEach) manager.Subscribers().NotifyRiskAccountChange(broker, nullptr);
  // Kept after the loop, so that what waited finds all accounts of the list with their limits.
  manager.ProcessPendingList({&nBrokerID, 1});
}

void ProcessRiskGroupList(TRoteamentoManager& manager, TBrokerID nBrokerID,
                          const std::vector<KrellRiskGroupRec>& groups) {
  TCorretora& broker = *manager.GetCorretoraByID(nBrokerID, true);
  // Groups belong to the broker as a whole, so no account is looked up and the notice names none.
  if (broker.UpdateRiskGroupsList(groups)) manager.Subscribers().NotifyRiskGroupChange(broker);
}

void ProcessRiskInfoMargem(TRoteamentoManager& manager, TBrokerID nBrokerID,
                           const KrellRiskMargemRec& margem) {
  // The broker is taken from the record and is not made when unknown.
  if (TCorretora* const broker = manager.GetCorretoraByID(margem.nBrokerID)) {
    if (TRoteamentoAccount* const account = broker->GetAccountByID(margem.strAccountID, true)) {
      // The update gives no sign of a change here, so the subscribers are told of each margin
      // record that finds its account.
      account->UpdateInfoMargem(margem);
      manager.Subscribers().NotifyRiskInfoMargemChange(*broker, *account);
    } else {
      // Reached when the account could not be made. The result is not used; the call is there for
      // what it reports.
      manager.FindReported(*broker, margem.strAccountID, "ProcessRiskInfoMargem");
    }
  }
  // Stands outside the checks, so pending work goes on even when the margin itself found no broker
  // or account.
  manager.ProcessPendingList({&nBrokerID, 1});
}

void ProcessRiskLimitsResult(TRoteamentoManager& manager, TBrokerID nBrokerID,
                             const KrellRiskLimitsUpdateRec& limits) {
  TCorretora* const broker = manager.GetCorretoraByID(nBrokerID);
  // Neither broker nor account is made for this answer. If one is missing, or the limits are
  // unchanged, nothing is told or logged.
  TRoteamentoAccount* const account = broker ? broker->GetAccountByID(limits.strAccountID) : nullptr;
  if (account && account->UpdateRiskLimits(&limits)) manager.Subscribers().NotifyRiskLimitsChange(*account);
}

}  // namespace

// The functions above have no name outside this unit, so a new one takes effect only once it has
// its line in this table. Message and function are template arguments, which binds each pair at
// compile time.
std::span<const TManagerMessage> SubAccountMessages() {
  static constexpr TManagerMessage kMessages[] = {
      ReportTo<WM_KRELL_SUBACCOUNT_LIST_RETURN, ProcessSubAccountList>(),
      ReportTo<WM_KRELL_SUBACCOUNT_PLAN_LIST_RETURN, ProcessSubAccountPlanList>(),
      ReportTo<WM_KRELL_SUBACCOUNT_ASSETCLASS, ProcessSubAccountAssetClass>(),
      ReportTo<WM_KRELL_SUBACCOUNT_PNLBLOCK, ProcessSubAccountPnlBlock>(),
      ReportTo<WM_KRELL_SUBACCOUNT_GROUP_LIST_RETURN, ProcessSubAccountGroupList>(),
      ReportTo<WM_KRELL_SUBACCOUNT_ASSETRISK, ProcessSubAccountAssetRisk>(),
      ReportTo<WM_KRELL_SUBACCOUNT_PLAN_PREFIX_RETURN, ProcessSubAccountPlanPrefix>(),
      ReportTo<WM_KRELL_SUBACCOUNT_ASSETLIST, ProcessSubAccountAssetList>(),
      ReportTo<WM_KRELL_SUBACCOUNT_BROKERAGE_RETURN, ProcessSubAccountBrokerage>(),
      ReportTo<WM_KRELL_SUBACCOUNT_PROPINFO_RETURN, ProcessSubAccountPropInfoReturn>(),
      ReportTo<WM_KRELL_SUBACCOUNT_LOSSES, ProcessSubAccountLosses>(),
      ReportTo<WM_KRELL_RISK_ACCOUNT_RETURN, ProcessRiskAccountList>(),
      ReportTo<WM_KRELL_RISK_GROUP_RETURN, ProcessRiskGroupList>(),
      ReportTo<WM_KRELL_RISK_INFO_MARGEM, ProcessRiskInfoMargem>(),
      ReportTo<WM_KRELL_RISK_LIMITS_RESULT, ProcessRiskLimitsResult>(),
  };
  // The span only points at the table. It stays valid after the return because the table is
  // static.
  return kMessages;
}

}  // namespace kestro
