/*
 * Keeps a broker's description, its connection states and its set of accounts in line with what
 * the server reports. Definitions are compared with what is held, and the answer tells callers
 * whether something has changed. Connection states decide when data is asked for: coming up
 * forgets old requests and asks anew, going down resets the flags of what was subscribed. An
 * account list runs through BeginAccountList, UpdateAccountList for each part and EndAccountList,
 * in this order. StartAccountData then lets each account that stays ask for its data once.
 */
#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>

#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/RecordText.h"
#include "records/RoteamentoConstantsU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraParts.h"
#include "routing/broker/CorretoraU.h"
#include "routing/broker/EachAccount.h"
#include "routing/client/DamagedLists.h"
#include "routing/positions/RoteamentoBasicPositionU.h"

namespace kestro {
namespace {

// Relies on the order of the enum: every state up to and including hcsConnecting counts as down.
bool IsDown(TBrokerConnectionState state) { return state <= TBrokerConnectionState::hcsConnecting; }

// Ties references to the fields, so nothing is copied. A field that is missing in this list is not
// noticed when it changes.
bool SamePermission(const BrokerPermissionRec& a, const BrokerPermissionRec& b) {
  const auto fields = [](const BrokerPermissionRec& rec) {
    return std::tie(rec.PermissionGroup, rec.bEditStop, rec.bHasIceberg, rec.bHasFinancial,
                    rec.bHasCrossMatch, rec.arStrategyType, rec.arValidateType, rec.arOrderType);
  };
  return fields(a) == fields(b);
}

}  // namespace

bool TCorretora::UpdateBrokerDefinition(const BrokerDesc& Broker) {
  // ChangeConnectionState resets this flag when the connection is lost, so the first definition
  // after that subscribes again.
  if (!m_bPositionRequested) SubscribePositions();
  bool isChanged = false;
  if (!Broker.bOnlyPermiss &&
      std::tie(Broker.strNome, Broker.strNomeCompleto) != std::tie(m_strNome, m_strNomeCompleto)) {
    // Getting a first name is a change for the caller. A later rename is stored and logged, but
    // does not count by itself.
    isChanged = m_strNome.empty();
    m_strNome = Broker.strNome;
    m_strNomeCompleto = Broker.strNomeCompleto;
    LogRoteamento(RecordText("TCorretora.UpdateBrokerDefinition : Corretora=", m_strNome,
                             " Completo=", m_strNomeCompleto, " Empty=", isChanged));
  }
  // The first definition of any kind ends the pending state, allows saving and counts as a change.
  // Later ones find the flag already cleared.
  if (std::exchange(m_bIsPending, false)) {
    m_bCanSave = isChanged = true;
    LogRoteamento(RecordText("TCorretora.UpdateBrokerDefinition IsPending : Corretora=", m_strNome,
                             " BrokerID=", m_nCorretoraID));
  }

  // Permissions can come by themselves. Such a description says nothing else of the broker.
  TDefinition definition = m_Definition;
  if (Broker.bOnlyPermiss) {
    LogRoteamento(
        RecordText("TCorretora.UpdateBrokerDefinition : CorretoraID=", m_nCorretoraID, " OnlyPermiss=True"));
  } else {
    // Built from the message alone, except for margin and position mode. These start from the
    // known values, because the message may leave them open.
    definition = {.nAgentID = Broker.nAgenteID,
                  .nKrellAgentID = Broker.nKrellAgentID,
                  .batAccessType = Broker.batAccessType,
                  .bHasOCOSupport = Broker.bHasOCOSupport,
                  .bAssumeControl = Broker.bAssumeControl,
                  .bHasSwing = Broker.bHasSwing,
                  .bScheduleEnabled = Broker.bScheduleEnabled,
                  .bRiskThermometerEnabled = Broker.bRiskThermometerEnabled,
                  .bServerDelvane = Broker.bServerDelvane,
                  .mtMarginAllowed = m_Definition.mtMarginAllowed,
                  .pmPositionAllowed = m_Definition.pmPositionAllowed,
                  .bAuthenticatePasswd = Broker.bAuthenticatePasswd,
                  .bHasRealTimeMargin = Broker.bRealTimeMargin};
  }
  // The value 255 leaves the known one in place. This goes for both modes, also when just
  // permissions have come.
  if (Broker.mtMarginAllowed != TMarginType{255}) definition.mtMarginAllowed = Broker.mtMarginAllowed;
  if (Broker.pmPositionAllowed != TPositionMode{255}) definition.pmPositionAllowed = Broker.pmPositionAllowed;

  std::vector<BrokerPermissionRec> permissions = Broker.lstPermission;
  // If a permission could not be read, it may be any of those not named, so known groups missing
  // from the message are kept. With groups A and B known, a message of A and an unread one gives
  // the new A and the old B. Had all been readable, B would be gone.
  if (std::erase_if(permissions, [](const auto& rec) { return rec.PermissionGroup == kUnreadPermission; })) {
    std::ranges::copy_if(m_lstPermission, std::back_inserter(permissions), [&](const auto& known) {
      return std::ranges::count(Broker.lstPermission, known.PermissionGroup,
                                &BrokerPermissionRec::PermissionGroup) == 0;
    });
  }
  // A full description switches the real-time balance off. While that flag is set, the branch
  // below has to run even if the definition is equal.
  const bool isDescribedAnew = !Broker.bOnlyPermiss && (definition != m_Definition || m_bHasRealTimeBalance);
  // Permissions are compared position by position, so the same ones in another order count as a
  // change.
  if (isDescribedAnew || !std::ranges::equal(m_lstPermission, permissions, SamePermission)) {
    m_Definition = definition;
    if (!Broker.bOnlyPermiss) m_bHasRealTimeBalance = false;
    m_lstPermission = std::move(permissions);
    isChanged = true;
    LogRoteamento(RecordText(
        "TCorretora.UpdateBrokerDefinition : Corretora=", m_strNome, " BrokerID=", m_nCorretoraID,
        " AccessType=", m_Definition.batAccessType, " HasOCOSupport=", m_Definition.bHasOCOSupport,
        " HasSwing=", m_Definition.bHasSwing, " AssumeControl=", m_Definition.bAssumeControl, "\r\n",
        PermissionsToString(), " OnlyPermiss=", Broker.bOnlyPermiss,
        " HasThermometer=", m_Definition.bRiskThermometerEnabled, " ServerDelvane=", Broker.bServerDelvane,
        " MarginType=", MarginTypeToString(Broker.mtMarginAllowed),
        " PositionMode=", PositionModeToString(Broker.pmPositionAllowed),
        " AuthPasswd=", m_Definition.bAuthenticatePasswd, " IsTest=", IsTest(),
        " BalanceRT=", m_bHasRealTimeBalance, " MarginRT=", m_Definition.bHasRealTimeMargin));
    SendStatistic(TStatisticType::stServerDelvane, BoolToText(m_Definition.bServerDelvane),
                  IdToStr(m_nCorretoraID));
  }
  // Runs on each call, even when nothing above has changed.
  ForEachAccount(*this, [](TRoteamentoAccount& account) {
    account.ForgetDescription();
    account.DateChanged();  // its permissions tell by which clock it goes
  });
  // An ID of zero or less is not registered.
  if (m_Definition.nKrellAgentID > 0) {
    RegisterBrokerAgent(m_Definition.nKrellAgentID, m_nCorretoraID);
    LogRoteamento(RecordText("TCorretora.UpdateBrokerDefinition  AddInstanceKrellToKrellAgentList ",
                             m_nCorretoraID, " > ", m_Definition.nKrellAgentID));
  }
  return isChanged;
}

bool TCorretora::UpdateBackOfficeDefinition(const BackOfficeDesc& BackOffice) {
  const TBackOffice described{.bHasBackOffice = BackOffice.bHasBackOffice,
                              .bHasNotas = BackOffice.bHasNotas,
                              .bHasExtratoCC = BackOffice.bHasExtratoCC,
                              .bHasBalance = BackOffice.bHasBalance,
                              .bHasProventos = BackOffice.bHasProventos,
                              .bHasRelCorretagem = BackOffice.bHasRelCorretagem,
                              .bTestBroker = BackOffice.bTestBroker,
                              .strLogoURL = BackOffice.strLogoURL,
                              .bHasRendaFixa = BackOffice.bHasRendaFixa};
  // Returning here also avoids a new subscription for a description that is already known.
  if (described == m_BackOffice) return false;
  m_BackOffice = described;
  // Comes after the new description is stored, so that whatever the subscription reads of it is
  // current.
  SubscribeBackOffice();
  LogRoteamento(RecordText("TCorretora.UpdateBackOfficeDefinition : Corretora=", m_nCorretoraID,
                           " HasBackOffice=", m_BackOffice.bHasBackOffice, m_BackOffice.ServicesText(),
                           m_BackOffice.BrokerText()));
  return true;
}

bool TCorretora::UpdateTesouroDefinition() {
  // Holds until the next change of the connection state, which clears it.
  m_bHasTesouro = true;
  return true;
}

// The first list after a connection is whole; later ones tell what has changed.
bool TCorretora::UpdateRiskGroupsList(const std::vector<KrellRiskGroupRec>& lstGroups) {
  bool isChanged = false;
  const auto findIn = [](auto& groups, int32_t id) {
    return std::ranges::find_if(groups, [&](const RiskGroupDesc& group) { return group.nGroupID == id; });
  };
  // With groups 1, 2 and 3 known, a first list of 2, 3 and 4 erases 1 here, and the loop below
  // updates 2 and 3 and adds 4. If the next list has just 3 and it is not valid, 3 goes while 2
  // and 4 stay.
  if (std::exchange(m_bCanEraseRisk, false)) {
    isChanged = std::erase_if(m_lstRiskGroups, [&](const RiskGroupDesc& group) {
                  return findIn(lstGroups, group.nGroupID) == lstGroups.end();
                }) > 0;
  }
  for (const KrellRiskGroupRec& group : lstGroups) {
    const auto known = findIn(m_lstRiskGroups, group.nGroupID);
    if (known == m_lstRiskGroups.end()) {
      // Deleting a group that is not known is no change.
      if (!group.bValid) continue;
      m_lstRiskGroups.push_back(group);
    } else if (group.bValid) {
      *known = group;
    } else {
      // The iterator is invalid from here on, which is why each turn of the loop looks its group
      // up anew.
      m_lstRiskGroups.erase(known);
    }
    // A known valid group counts as a change even if it came with the same content.
    isChanged = true;
  }
  if (isChanged) LogRoteamento(RecordText("TCorretora.UpdateRiskGroupsList : BrokerID=", m_nCorretoraID));
  return isChanged;
}

// ---- States

bool TCorretora::ChangeConnectionState(TBrokerConnectionState NewState, uint8_t nProtocolVersion) {
  // Version 0 says nothing about the protocol and leaves the known one in place.
  const bool isNewVersion = nProtocolVersion != 0 && nProtocolVersion != m_nProtocolVersion;
  if (isNewVersion) {
    m_nProtocolVersion = nProtocolVersion;
    ForEachAccount(*this,
                   [&](TRoteamentoAccount& account) { account.UpdateProtocolVersion(nProtocolVersion); });
  }
  // Entry 0 is the connection to the broker itself. ChangeServiceState refuses that index, so the
  // steps below can't be bypassed.
  TServiceState& link = m_arServices[0];
  // The version may have changed although the state has not, so that is what the answer tells.
  if (NewState == link.State) return isNewVersion;

  // Worked out before the state is overwritten. Coming up means crossing the border from down; a
  // step from one upper state to another asks for nothing again.
  const bool isDown = IsDown(NewState), hasComeUp = !isDown && IsDown(link.State);
  const auto forget = [](TRoteamentoAccount& account) {
    account.ClearRequests();
    account.AwaitPositions();
  };
  if (hasComeUp) ForEachAccount(*this, forget);  // before hosts can make new ones
  // The right side is built in full before it is assigned, so link.State still gives the old
  // state, which becomes the last one.
  link = {NewState, link.State};
  // Set on every change of state, so the next list of risk groups is again taken as whole.
  m_bCanEraseRisk = true;
  m_bHasTesouro = false;
  if (isDown) {
    m_tmrPositions.reset();
    // Clearing m_bCanEraseAcc matters when the connection is lost in the middle of an account
    // list: EndAccountList then removes none of the accounts that had not been listed yet. The
    // other flags make room for new subscriptions after the connection returns.
    m_bCanEraseAcc = m_bCanUpdateLastConsistent = m_bPositionRequested = m_bBackOfficeRequested = false;
    ForEachAccount(*this, forget);
  } else if (hasComeUp) {
    AskForPositions();
    SubscribeBackOffice();
  }
  // Each account is told to expect new lists before its data is asked for, and on any change of
  // state. The requests themselves are for a connection that has just come up.
  ForEachAccount(*this, [&](TRoteamentoAccount& account) {
    account.ExpectNewLists();
    if (!hasComeUp) return;
    RequestAccountData(account);
    // That service may have come first: what was asked of it has just been forgotten.
    RequestAccountVellundData(account);
  });
  return true;
}

bool TCorretora::ChangeServiceState(TBrokerConnectionService csService, TBrokerConnectionState NewState) {
  using enum TBrokerConnectionService;
  // Indexed by the value of csService, so the names have to stand in the order of that enum.
  constexpr std::string_view operations[] = {{},
                                             "ChangeOstrelState",
                                             "ChangeVellundState",
                                             "ChangeTesouroState",
                                             "ChangeWalletState",
                                             "ChangeBackofficeState"};
  const auto index = static_cast<size_t>(csService);
  // Refuses the broker connection at 0, services beyond the array and states that are already
  // known.
  if (index == 0 || index >= m_arServices.size() || m_arServices[index].State == NewState) return false;

  TServiceState& service = m_arServices[index];
  const std::string backOffice =
      csService == csBackOffice ? RecordText(" HasBackoffice=", m_BackOffice.bHasBackOffice) : "";
  LogRoteamento(RecordText("TCorretora.", operations[index], " : BrokerID=", m_nCorretoraID,
                           " OldState=", BrokerConnectionStateToString(service.State), backOffice,
                           " NewState=", BrokerConnectionStateToString(NewState)));
  // From here on the old state is found in LastState, which the comparisons below use.
  service = {NewState, service.State};
  // Strategies can be asked for from the last state on only.
  if (csService == csOstrel && NewState == TBrokerConnectionState::hcsBrokerConnected) RequestOstrelData();
  // Runs when the service crosses the border between down and up, in either direction, but not
  // between two states on the same side.
  if (csService == csWallet && IsDown(NewState) != IsDown(service.LastState))
    ForEachAccount(*this, [](TRoteamentoAccount& account) { account.AwaitWalletPositions(); });
  // Being able to answer is tested apart from being down, so the requests below are sent when
  // CanBeAsked turns true and not merely when the service leaves the down states.
  const bool hasComeUp = CanBeAsked(NewState) && !CanBeAsked(service.LastState);
  if (csService == csVellund) {
    if (hasComeUp) RequestVellundData();
    if (IsDown(NewState)) VellundDisconnected();
  } else if (csService == csBackOffice) {
    if (!CanBeAsked(NewState)) m_bBackOfficeRequested = false;  // it forgets who has asked
    if (hasComeUp) SubscribeBackOffice();
  }
  return true;
}

// ---- Accounts

void TCorretora::BeginAccountList() {
  // Starts a list by marking every known account as not valid; UpdateAccountList marks those that
  // are listed. With A, B and C known and A and C listed, B is left unmarked and EndAccountList
  // removes it unless it is pending.
  m_bCanEraseAcc = true;
  m_lstListedAccounts.clear();
  m_Listed = {};
  for (const auto& account : m_dctAccounts.Values()) account->SetIsValid(false);
}

bool TCorretora::UpdateAccountList(const std::vector<AccountDesc>& lstAccountDef) {
  const int64_t start = HighResNowNs();
  bool isChanged = false;
  for (const AccountDesc& definition : lstAccountDef) {
    // The entry is logged and passed over. A known account is thus not marked as listed and goes
    // with the others that EndAccountList removes.
    if (!definition.bValid) {
      LogRoteamento(RecordText("TCorretora.UpdateAccountList : Account=", definition.strContaID,
                               " CorretoraID=", m_nCorretoraID, " m_bCanEraseAcc", m_bCanEraseAcc,
                               " bValid=", definition.bValid));
      continue;
    }
    CallReported(this, "TCorretora.UpdateAccountList : ", [&] {
      TRoteamentoAccount* account = GetAccountByID(definition.strContaID);
      if (account) {
        // UpdateDefinition stands on the left of ||, so it runs for every account even when an
        // earlier one has already changed.
        isChanged = account->UpdateDefinition(definition) || isChanged;
      } else {
        account = &AddAccount(definition);
        if (LoadAccount(*account)) {
          LogKestro(RecordText("TCorretora.LoadAccountOrdersFromFile: Loading orders from file ",
                               m_strAccountsFile, " previously loaded dictionary has ",
                               m_dctStoredOrders.size(), " accounts. FileSize=", m_nStoredSize));
        }
        isChanged = true;
        ++m_Listed.nAdded;
      }
      account->SetIsValid(true);
      // Remembers the order of the list, which EndAccountList hands to the dictionary.
      m_lstListedAccounts.push_back(definition.strContaID);
    });
  }
  // Count and time add up over all parts of the list, since BeginAccountList reset them.
  // EndAccountList reports the totals.
  m_Listed.nCount += lstAccountDef.size();
  m_Listed.nTime += HighResNowNs() - start;
  return isChanged;
}

size_t TCorretora::EndAccountList() {
  constexpr int64_t kSlowList = 30'000'000;  // ns
  if (m_Listed.nAdded > 0) {
    LogRoteamento(RecordText("TCorretora.UpdateAccountList : CorretoraID=", m_nCorretoraID,
                             " Completo=", m_strNomeCompleto, " ContasAdicionadas=", m_Listed.nAdded));
  }
  // The limit of 30 ms is for the whole list, so many quick parts can exceed it together.
  if (m_Listed.nTime > kSlowList) {
    LogPerformance(RecordText("TCorretora.UpdateAccountList : CorretoraID=", m_nCorretoraID,
                              " lstAccountDef=", m_Listed.nCount),
                   m_Listed.nTime, PerformanceLogType::pltRoteamento);
  }
  std::vector<std::string> removed;
  // Without a BeginAccountList before it, or after the connection was lost, the flag is false and
  // nothing is removed. Taking it here keeps a second call from removing accounts.
  if (std::exchange(m_bCanEraseAcc, false)) {
    m_bHasListed = true;
    for (const auto& account : m_dctAccounts.Values()) {
      // Just the IDs are collected, since removing an account here would disturb the walk through
      // the dictionary. Pending accounts stay although the list doesn't name them.
      if (!account->IsPending() && !account->IsValid()) removed.push_back(account->AccountID());
    }
  }
  for (const std::string& id : removed) {
    RemoveAccountByID(id);
    g_RoutingLock.LetOthersIn();
  }
  // The exchange leaves the list of IDs empty for the next round.
  m_dctAccounts.PutFirst(std::exchange(m_lstListedAccounts, {}));
  // Comes after the removal, so that no data is asked for accounts that are about to go.
  ForEachAccount(*this, [this](TRoteamentoAccount& account) {
    if (!account.IsPending() && account.IsValid()) StartAccountData(account);
  });
  return removed.size();
}

bool TCorretora::UpdateAccountDefinition(const AccountDesc& AccountDef) {
  if (AccountDef.strContaID.empty()) {  // it could not be read, and may be any that is known
    // StartAccountData returns at once for accounts that have already begun, so just those still
    // waiting ask for their data.
    ForEachAccount(*this, [this](TRoteamentoAccount& account) {
      if (!account.IsPending()) StartAccountData(account);
    });
    return false;
  }
  const std::string text = RecordText(" Account=", AccountDef.strContaID, "CorretoraID=", m_nCorretoraID,
                                      "bValid=", AccountDef.bValid);
  TRoteamentoAccount* account = GetAccountByID(AccountDef.strContaID);
  if (!AccountDef.bValid) {
    // Deleting an unknown account is no change. A known one goes at once, without waiting for the
    // end of a list.
    if (!account) return false;
    RemoveAccountByID(AccountDef.strContaID);
    LogRoteamento("TCorretora.UpdateAccountDefinition: Deleted" + text);
    return true;
  }
  bool isChanged = true;
  if (account) {
    isChanged = account->UpdateDefinition(AccountDef);
    if (isChanged) LogRoteamento("TCorretora.UpdateAccountDefinition: Updated" + text);
  } else {
    account = &AddAccount(AccountDef);
    account->LoadClosingOrders();
    LogRoteamento("TCorretora.UpdateAccountDefinition: Added" + text);
  }
  // The mark also protects the account if this comes between BeginAccountList and EndAccountList,
  // which would remove it otherwise.
  account->SetIsValid(true);
  StartAccountData(*account);
  return isChanged;
}

// An account asks for its data once; after that the connection state decides when it does so again.
void TCorretora::StartAccountData(TRoteamentoAccount& Account) {
  if (Account.CanRequestData()) return;
  // Set before the requests go out, so a call that comes back here in the meantime doesn't ask a
  // second time.
  Account.SetCanRequestData(true);
  CallReported(this, "TCorretora.StartAccountData : ", [&] {
    RequestAccountData(Account);
    RequestAccountOstrelData(Account);
    RequestAccountVellundData(Account);
  });
}

}  // namespace kestro
