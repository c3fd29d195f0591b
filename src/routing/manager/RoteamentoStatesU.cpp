// The states of the brokers' services, their logins, and the trading password.
#include <utility>

#include "core/TranslatorU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "logging/StackTextU.h"
#include "net/TokenUtilsU.h"
#include "records/RecordText.h"
#include "routing/broker/CorretoraU.h"
#include "routing/client/KrellReports.h"
#include "routing/client/RoutingRequests.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/TesouroManagerU.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

// Takes in what the server says of broker connections and logins, and keeps the trading password.
// A state report goes to the broker or the wallet manager first, and it is logged and passed on if
// that object says that something changed. A login answer enters at ProcessAuthResult, which runs
// the password part before the login part. ValidatePassword sets the pending flags and the timer
// that ProcessPasswordResult later reads and clears, so the two must be changed together.
std::string_view HandlerOf(TBrokerConnectionService service) {
  switch (service) {
    case TBrokerConnectionService::csOstrel:
      return "ProcessBrokerStrategyState";
    case TBrokerConnectionService::csVellund:
      return "ProcessBrokerAlgoState";
    case TBrokerConnectionService::csTesouro:
      return "ProcessTesouroState";
    case TBrokerConnectionService::csWallet:
      return "ProcessBrokerWalletState";
    case TBrokerConnectionService::csBackOffice:
      return "ProcessBrokerBackofficeState";
    default:
      return "ProcessBrokerState";
  }
}

// The label brings its own equals sign: handler "ProcessBrokerState", label "BrokerID=" and id 12
// give "TRoteamentoManager.ProcessBrokerState : BrokerID=12 ConnectionState=" and then the state.
std::string StateText(std::string_view handler, std::string_view what, int64_t id,
                      TBrokerConnectionState state) {
  return RecordText("TRoteamentoManager.", handler, " : ", what, id,
                    " ConnectionState=", BrokerConnectionStateToString(state));
}

}  // namespace

// ---- States. A broker is not made to learn that it is away.

void TRoteamentoManager::ProcessServiceState(TBrokerConnectionService service, TBrokerID nBrokerID,
                                             TBrokerConnectionState State) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID, State != TBrokerConnectionState::hcsDisconnected);
  // A false answer from ChangeServiceState ends the report here, with no log line and no notice.
  if (!broker || !broker->ChangeServiceState(service, State)) return;
  const std::string text = StateText(HandlerOf(service), "BrokerID=", IdValue(nBrokerID), State);
  if (service == TBrokerConnectionService::csTesouro) {  // hosts do not hear of it
    LogRotOptional(text);
    // The global is read once into a local, so the pointer that is tested is also the one that is
    // used.
    if (TTesouroManager* const treasury = g_TesouroManager) treasury->UpdateTesouroState(State);
    return;
  }
  LogRoteamento(text);
  m_Subscribers.NotifyBrokerConnectionStateChange(*broker, State, service);
}

// The unnamed broker ID of the message is not used; the one inside the record decides which broker
// changes.
void TRoteamentoManager::ProcessBrokerState(TBrokerID, const KrellServiceStateRec& state) {
  TCorretora* const broker =
      GetCorretoraByID(state.nBrokerID, state.State != TBrokerConnectionState::hcsDisconnected);
  if (!broker || !broker->ChangeConnectionState(state.State, state.nProtocolVersion)) return;
  LogRoteamento(StateText("ProcessBrokerState", "BrokerID=", IdValue(state.nBrokerID), state.State));
  // Subscribers get the state that the broker holds after the change, while the log line above
  // shows the state as reported.
  m_Subscribers.NotifyBrokerConnectionStateChange(*broker, broker->ConnectionState(),
                                                  TBrokerConnectionService::csKrell);
}

void TRoteamentoManager::ProcessBrokerStrategyState(TBrokerID, const KrellServiceStateRec& state) {
  ProcessServiceState(TBrokerConnectionService::csOstrel, state.nBrokerID, state.State);
}

// Keyed by instance and not by broker. The wallet manager holds this state, and a change is logged
// but not passed to the subscribers.
void TRoteamentoManager::ProcessBrokerCopyState(int64_t nInstanceID, TBrokerConnectionState State) {
  IWalletManager* const wallets = g_WalletManager;
  if (wallets && wallets->ChangeCopyState(nInstanceID, State))
    LogRoteamento(StateText("ProcessBrokerCopyState", "InstanceID=", nInstanceID, State));
}

void TRoteamentoManager::ProcessTesouroState(TBrokerID, const KrellServiceStateRec& state) {
  ProcessServiceState(TBrokerConnectionService::csTesouro, state.nBrokerID, state.State);
}

// Carries no ID at all, so the state is one for the whole wallet manager, and without that manager
// the report is dropped.
void TRoteamentoManager::ProcessBrokerQuellarState(TBrokerConnectionState State) {
  IWalletManager* const wallets = g_WalletManager;
  if (!wallets || !wallets->ChangeQuellarState(State)) return;
  LogRoteamento("TRoteamentoManager.ProcessBrokerQuellarState : ConnectionState=" +
                BrokerConnectionStateToString(State));
  m_Subscribers.NotifyQuellarConnectionStateChange(State);
}

// ---- Logins

void TRoteamentoManager::ProcessAuthResult(TBrokerID nBrokerID, const KrellAuthResultRec& result) {
  // Unlike a state report of a disconnect, a login answer asks for the broker to be made when it
  // is not known; the dereference relies on that.
  TCorretora& broker = *GetCorretoraByID(nBrokerID, true);
  LogRoteamento(RecordText("TRoteamentoManager.ProcessAuthResult : BrokerID=", nBrokerID,
                           " AuthType=", RoutingLoginTypeToString(result.Kind),
                           " LoginResult=", RoutingLoginResultToString(result.Result)));
  using enum TRoutingLoginType;
  // Login runs just AuthLogin, RotPass and CarLogin run just the password part, and any other kind
  // runs both. The password part must come first: it clears m_bPendingValidPass, so AuthLogin does
  // not send a password again that has just been answered.
  if (result.Kind != Login) ProcessPasswordResult(broker, result.Result);
  if (result.Kind != RotPass && result.Kind != CarLogin) AuthLogin(broker, result.Result);
}

// Acts on Success and LoginInvalid; any other result leaves the broker as it is.
void TRoteamentoManager::AuthLogin(TCorretora& broker, TRoutingLoginResult Result) {
  if (Result == TRoutingLoginResult::Success) {
    // While the flag is set, another login does not subscribe to positions again. LoginInvalid
    // clears it below, so the next good login does.
    if (!broker.PositionRequested()) broker.SubscribePositions();
    broker.SubscribeBackOffice();
    // A password still waiting for its answer is sent again now that a login has succeeded. It
    // goes as a copy, so the argument does not refer to the member, and the true turns saving on.
    if (m_bPendingValidPass) ValidatePassword(TSecretText(m_strSenha), true);
  } else if (Result == TRoutingLoginResult::LoginInvalid) {
    broker.SetPositionRequested(false);
    if (IDataFeedManager* const feed = g_DataFeeder) {
      // Only the broker ID is filled in, as the request names a broker and no account.
      KrellOrderHistoryRec request;
      request.nBrokerID = broker.CorretoraID();
      RoteamentoRemoveHistoryRequest(*feed, std::move(request));
    }
    LogError(RecordText("TRoteamentoManager.AuthLogin : BrokerID=", broker.CorretoraID(),
                        " LoginResult=", RoutingLoginResultToString(Result)));
  }
}

void TRoteamentoManager::ProcessPasswordResult(TCorretora& broker, TRoutingLoginResult Result) {
  using enum TRoutingLoginResult;
  // Any answer, good or bad, ends the wait, so the timer stops before the result is looked at.
  m_tmrTimeoutValidatePassword.SetEnabled(false);
  if (Result != Success) {
    // Must run before the notice below is built, which then carries an empty password after a
    // failure.
    SetPassword({});
    const auto text = [](std::string_view key) {
      return TTranslator::Translate("RoteamentoConstantsU", key);
    };
    const bool isSilent = Result == LoginInvalid || Result == PasswordBlocked || Result == PasswordExpired;
    // The exchange stands first so that the flag is cleared even for a silent result. One
    // ValidatePassword therefore shows at most one message: PasswordExpired shows none and uses
    // the flag up, PasswordInvalid shows two translated lines.
    if (std::exchange(m_bShowLoginMessage, false) && !isSilent) {
      CallKrellResultCallback(Result == PasswordInvalid
                                  ? text("TryorGenNewPassword") + "\r\n" + text("GenNewPassword")
                                  : text("UnknownError"));
    }
    broker.ClearZeroOrders(true);
    if (IWalletManager* const wallets = g_WalletManager) wallets->ClearZeroOrders(true);
  } else if (m_bSavePassword && m_bPendingValidPass) {
    // Told only if a validation was pending and the password is to be saved, so this must come
    // before the pending flag is cleared at the end.
    m_Subscribers.NotifyPasswordChange(Success, m_bSavePassword, m_strSenha.Reveal());
  }
  // The notice takes its own copy of the password, so a later SetPassword does not change what it
  // tells. It also holds this, so the manager must outlive it.
  m_Notices.Tell([this, Result, password = m_strSenha] {
    NotifyRotAuthSubscribers(this, m_lstAuthSubscribers, static_cast<int32_t>(Result), password.Reveal());
  });
  m_bPendingValidPass = false;
}

// ---- The password. Hosts set it with each request, on their own threads; subscribers hear of it later.

void TRoteamentoManager::SetPassword(const TSecretText& strPassword) {
  // The log gets the length of the old password, not its text, and must be written before the
  // member is replaced below.
  if (strPassword.empty()) {
    LogRoteamento(
        "TRoteamentoManager.SetPassword: ClearingPassword. Previous RoteamentoManager password length=" +
        std::to_string(m_strSenha.Reveal().size()) + " Stack=" + StackArrayToText(CaptureStackArray()));
  }
  // With saving off, a password that is not empty is dropped as well: it is stored as empty and
  // told as PasswordEmpty.
  const bool isKept = m_bSavePassword && !strPassword.empty();
  const TSecretText kept = isKept ? strPassword : TSecretText();
  // Only an unchanged, kept password ends here. Clearing one that is already empty still sends its
  // notice.
  if (kept == m_strSenha && isKept) return;  // as with most requests
  m_strSenha = kept;
  // The notice runs later, so it takes the routing lock itself. It tells isKept and the password
  // as they were at the call, but reads m_bSavePassword when it runs.
  m_Notices.Tell([this, isKept, kept] {
    const TRoutingGuard guard(g_RoutingLock);
    m_Subscribers.NotifyPasswordChange(
        isKept ? TRoutingLoginResult::Success : TRoutingLoginResult::PasswordEmpty, m_bSavePassword,
        kept.Reveal());
  });
}

void TRoteamentoManager::SetSavePassword(bool Value) {
  // Clears the password only on the step from true to false; false after false does nothing. The
  // flag already has its new value when SetPassword reads it.
  if (std::exchange(m_bSavePassword, Value) != Value && !Value) SetPassword({});
}

// Offers the password to the brokers in the order of the dictionary and stops at the first that
// sends it, returning that message's ID. It does not store the password; that is left to
// SetPassword. An empty password, or no broker that sends it, gives None and leaves flags and
// timer alone.
TMessageID TRoteamentoManager::ValidatePassword(const TSecretText& strPassword, bool bSavePassword) {
  if (strPassword.empty()) return TMessageID::None;
  std::string text;
  const TCorretora* last = nullptr;
  for (const auto& broker : m_dctCorretora.Values()) {
    TMessageID id = TMessageID::None;
    last = broker.get();
    if (!broker->SendPasswordValidate(strPassword, id, text)) continue;
    // Set only after a broker has sent the request, so a failed attempt does not leave the manager
    // waiting for an answer.
    m_bSavePassword = bSavePassword;
    m_bPendingValidPass = m_bShowLoginMessage = true;
    m_tmrTimeoutValidatePassword.SetEnabled(true);
    return id;
  }
  // Text can be filled only inside the loop, so last is not null here. After several refusals it
  // names the last broker tried.
  if (!text.empty()) {
    LogRoteamento(RecordText("TRoteamentoManager.ValidatePassword: [Error] | BrokerID=", last->CorretoraID(),
                             " BrokerState=", BrokerConnectionStateToString(last->ConnectionState()),
                             " Message=\"", text, "\""));
  }
  return TMessageID::None;
}

// The outcome is only logged: the stored password and the pending flags stay as they are.
void TRoteamentoManager::ProcessChangePasswordResult(TBrokerID, const ChangePasswordResultDesc& result) {
  LogRoteamento(RecordText("TRoteamentoManager.ProcessChangePasswordResult: MessageID=", result.nMessageID,
                           " ResultCode=", PasswordResultToString(result.nResultCode), " ResultMessage=\"",
                           result.strMessage, "\""));
}

void TRoteamentoManager::IgnoreResult(TBrokerID, const KrellMessageResultRec&) {}

}  // namespace kestro
