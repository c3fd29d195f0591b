/*
 * Takes connection states, login results, forced logouts and tokens from window messages and
 * passes them to the data feed, the subscribers and routing. The type of a message's payload
 * decides which handler runs in ProcessMessage. A connection state reaches the data feed before
 * the subscribers, and routing last. The current login lives outside the manager, behind its own
 * mutex, so the free functions at the end work whether or not a manager exists. Clients find the
 * manager through g_LoginManagerHandle, which is set only while one lives.
 */
#include "net/LoginManagerU.h"

#include <mutex>
#include <utility>

#include "core/MessageUtilsU.h"
#include "core/NoDestroy.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/HandleMessageU.h"
#include "net/TokenUtilsU.h"
#include "records/CurrencyTable.h"
#include "records/LoginRecords.h"
#include "routing/manager/IRoteamentoManager.h"

namespace kestro {
namespace {

// Nanoseconds in a millisecond.
constexpr int64_t kMillisecond = 1'000'000;

// The global is read once, so the null check and the loop use the same pointer. Without a data
// feed nothing is disconnected.
void DisconnectServices(std::initializer_list<BrevantiServiceType> services) {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed) return;
  for (const BrevantiServiceType service : services) dataFeed->DisconnnectService(service);
}

// Guards g_CurrentLogin; every function below that touches the login takes it.
constinit std::mutex g_CurrentLoginMutex;
constinit NoDestroy<LoginRec> g_CurrentLogin;

}  // namespace

// The window's callback holds this, so the object must stay where it was made. m_Window is the
// last member: the subscriber lists exist before it and outlive it. The handle is published only
// once the window is there.
TLoginManager::TLoginManager() : m_Window([this](platform::Message& message) { ProcessMessage(message); }) {
  g_LoginManagerHandle = m_Window.Id();
}

// Runs before the members are destroyed, so whoever reads the handle from here on gets 0 and not
// the id of a window about to go.
TLoginManager::~TLoginManager() { g_LoginManagerHandle = 0; }

void TLoginManager::AddServerConnectionSubscriber(IServerConnectionNotifiable* a_Notifiable) {
  m_lstConnectionNotifiables.Add(a_Notifiable);
}
void TLoginManager::RemoveServerConnectionSubscriber(IServerConnectionNotifiable* a_Notifiable) {
  m_lstConnectionNotifiables.Remove(a_Notifiable);
}
void TLoginManager::AddLoginSubscriber(ILoginNotifiable* a_Notifiable) {
  m_lstLoginSubscribers.Add(a_Notifiable);
}
void TLoginManager::RemoveLoginSubscriber(ILoginNotifiable* a_Notifiable) {
  m_lstLoginSubscribers.Remove(a_Notifiable);
}

void TLoginManager::DisconnectAllServices() {
  DisconnectServices({BrevantiServiceType::Lumeran, BrevantiServiceType::Krell, BrevantiServiceType::Replay});
  LogKestro("TMainProcessor.DisconnectAllServices");
}

void TLoginManager::ProcessMessage(platform::Message& message) {
  HandleMessage(this, "TLoginManager.ProcessMessage : Message=", message, [&] {
    if (const auto state = message.Take<ConnectionStateRec>()) ProcessConnectionState(*state);
    if (const auto result = message.Take<TLoginResultRec>()) ProcessLoginResult(result->info, result->login);
    if (const auto logout = message.Take<THardLogoutRec>()) ProcessHardLogout(*logout);
    // A failed login is only logged; the login subscribers hear nothing of it from here.
    if (const auto fail = message.Take<TLoginFailRec>()) {
      LogConnection("TLoginManager.ProcessLoginFail: Result=" + LoginResultToStr(fail->actResult),
                    fail->nstService, fail->nClientIndex);
    }
    if (const auto token = message.Take<TSecretText>()) SetCurrentLoginToken(*token);
  });
}

void TLoginManager::ProcessConnectionState(const ConnectionStateRec& state) {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // The feed is told first, and its answer is compared with the new state: the same state again is
  // no change. Without a feed, changed stays false, and routing is not disconnected below.
  const bool changed = dataFeed && dataFeed->ConnectionStateChanged(state) != state.csState;
  const auto failed = [this](const TFailedSubscriber& subscriber) {
    const std::string line =
        "TLoginManager.NotifyServerConnection: nIndex=" + std::to_string(subscriber.nIndex) +
        " Class=" + std::string(subscriber.strName) + " Exception=\"" + std::string(subscriber.strError) +
        "\"";
    LogError(line);
    TExceptionObject::SilentException(this, line);
  };
  m_lstConnectionNotifiables.Notify(
      {.Order = TNotifyOrder::FirstToLast, .evFailed = failed}, [&](IServerConnectionNotifiable& subscriber) {
        subscriber.ServerConnectionChange(state.csState, state.nClientIndex, state.nstClient);
      });

  const bool logged = state.csState == TConnectionState::csConnectedLogged;
  if (state.nstClient == BrevantiServiceType::Lumeran) {
    LogPerformance("TLoginManager.ProcessConnectionState : Lumeran : " + ConnectionStateToStr(state.csState),
                   0, PerformanceLogType::pltKestro);
    const platform::ThreadId files = g_nFilesThreadID;
    // A thread id of 0 means that there is no files thread to post to.
    if (logged && files != 0) SafePostThreadMessage(files, WM_VERIFY_UPDATE);
  }
  if (state.nstClient != BrevantiServiceType::Krell) return;
  if (logged) m_bWasKrellConnected = true;
  const bool lost = state.csState == TConnectionState::csDisconnected && changed;
  // The exchange comes last, so the flag is used up only by a real loss while routing is
  // available. After a login the first loss finds true and disconnects routing; a second loss
  // without a login in between finds false and returns. As the flag starts as true, a loss before
  // the first login counts too.
  if (!lost || !GetRunModeSettings().bRoutingAvailable() || !std::exchange(m_bWasKrellConnected, false))
    return;
  if (IRoteamentoManager* const routing = g_Roteamento) routing->Disconnect();
}

void TLoginManager::ProcessLoginResult(const LoginInfoType& result, const LoginRec& login) {
  // Of the token only its presence is written, so that the log does not hold the token itself.
  LogKestro("TLoginManager.ProcessLoginResult: LoginResult=" + LoginResultToStr(result.LoginResult) +
            " Bypass=" + BoolToText(result.bBypassRetry) + " HardLogout=" + BoolToText(result.bHardLogout) +
            " HasToken=" + BoolToText(!login.strToken.empty()) + " Currency=" +
            std::string(CurrencyIdToSymbol(result.nCurrency)) + "(" + std::to_string(result.nCurrency) + ")");
  const auto failed = [this](const TFailedSubscriber& subscriber) {
    const std::string error(subscriber.strError);
    TExceptionObject::SilentException(this, "TLoginManager.NotifyLoginResult: " + error);
    LogError("TLoginManager.NotifyLoginResult :" + error);
  };
  const auto slow = [](std::string_view subscriber, int64_t elapsed) {
    LogPerformance("TLoginManager.NotifyLoginResult:" + std::string(subscriber), elapsed,
                   PerformanceLogType::pltKestro);
  };
  // 200 * 1,000,000 ns: a subscriber that takes longer than 0.2 s is named in the performance log.
  m_lstLoginSubscribers.Notify({.nSlowCall = 200 * kMillisecond, .evFailed = failed, .evSlow = slow},
                               [&](ILoginNotifiable& subscriber) { subscriber.LoginResult(login, result); });
}

void TLoginManager::ProcessHardLogout(const THardLogoutRec& logout) {
  LogConnection("TLoginManager.ProcessHardLogout: Result=" + LoginResultToStr(logout.actResult) +
                    " Message=\"" + logout.strMessage + "\"",
                logout.nstService, logout.nClientIndex);
  // A logout from Info ends the three services of DisconnectAllServices; one from another service
  // ends that service alone.
  if (logout.nstService == BrevantiServiceType::Info) {
    DisconnectAllServices();
  } else {
    DisconnectServices({logout.nstService});
  }
}

// A second call leaves the existing manager in place. If the constructor throws, g_LoginManager
// stays null, so its users must check it.
void CreateLoginManager() {
  if (g_LoginManager) return;
  try {
    g_LoginManager = new TLoginManager;
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(nullptr, "CreateLoginManager Failed | " + std::string(error.what()));
  }
}

// The global becomes null before the destructor runs, and a repeated call deletes a null pointer,
// which does nothing.
void DestroyLoginManager() { delete g_LoginManager.exchange(nullptr); }

// Returns a copy made under the lock, so the caller's record does not change when the login is set
// again.
LoginRec GetCurrentLogin() {
  std::lock_guard lock(g_CurrentLoginMutex);
  return *g_CurrentLogin;
}

std::string GetUserIdentifier() { return GetCurrentLogin().GetUserIdentifier(); }

void SetCurrentLogin(const LoginRec& login) {
  // Checked before the lock is taken, to keep the locked part short. A token that fails the check
  // is emptied after the copy, while the rest of the login is kept.
  const bool validToken = IsValidJWT(login.strTokenSSO.Reveal());
  std::lock_guard lock(g_CurrentLoginMutex);
  *g_CurrentLogin = login;
  if (!validToken) g_CurrentLogin->strTokenSSO.clear();
}

// Replaces strToken alone; strTokenSSO and the other fields keep what SetCurrentLogin stored.
void SetCurrentLoginToken(const TSecretText& token) {
  std::lock_guard lock(g_CurrentLoginMutex);
  g_CurrentLogin->strToken = token;
}

}  // namespace kestro
