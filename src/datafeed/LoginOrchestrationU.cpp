// Hands the user's credentials to the clients: to the Info client first, and to the others once the Info
// server has accepted them.
#include "core/RuntimeInformationU.h"
#include "datafeed/DataFeedManagerU.h"
#include "logging/ExceptionObjectU.h"

namespace kestro {
namespace {

void LogKrellClient(std::string_view caller, bool exists) {
  LogConnection("TDataFeedManager." + std::string(caller) + ": KrellClient=" + (exists ? "Created" : "nil") +
                    " HasRoteamento=" + BoolToText(GetRunModeSettings().bRoutingAvailable()),
                BrevantiServiceType::Krell, -1);
}

// Whether there is nothing to keep, and a hard login makes a connection of its own.
bool IsAway(TConnectionState state) { return state <= TConnectionState::csConnecting; }

}  // namespace

void TDataFeedManager::DoFirstLogin(const LoginRec& login) {
  const TLoginType guessed = LoginRec::GuessLoginType(login.strLogin);
  const bool byName =
      login.bxtLoginType == TLoginType::UserEmail || login.bxtLoginType == TLoginType::Document;
  if (byName && login.bxtLoginType != guessed) {
    TExceptionObject::SilentException(
        this, "DataFeedManager.DoFirstLogin : Diferent LoginType LicenseLoginType: " +
                  LoginTypeToString(login.bxtLoginType) + "NewLoginType: " + LoginTypeToString(guessed));
  }
  m_InfoClient->Login(login);
}

// Also follows when the Info connection was lost and is back. Sessions that have lasted meanwhile go on.
void TDataFeedManager::DoFullLogin(const LoginRec& login) {
  {
    std::lock_guard lock(m_csCreateLumeran);
    m_bFullLogin = true;
  }
  ForEachLumeranClient([&](TCustomLumeranClient& client) {
    if (!client.GetLogged()) return client.Login(login);
    if (!login.strToken.empty()) client.NewToken(login.strToken);
  });

  const TClientPtr routing = KrellClient();
  const bool available = GetRunModeSettings().bRoutingAvailable();
  LogKrellClient("DoFullLogin", routing != nullptr);
  if (!routing || !available) {
    LogError("TDataFeedManager.DoFullLogin : (m_KrellClient = nil)? " + BoolToText(!routing) +
             " Roteamento? " + BoolToText(available));
  } else if (!routing->GetLogged()) {
    routing->Login(login);
  }
  LogKestro("TDataFeedManager.DoFullLogin: LoginType=" + LoginTypeToString(login.bxtLoginType) +
            " LoginEmpty=" + BoolToText(login.strLogin.empty()) +
            " PasswordEmpty=" + BoolToText(!login.HasPassword()));
}

void TDataFeedManager::DoChangeLogin(const LoginRec& login) {
  ForEachLumeranClient([&](TCustomLumeranClient& client) { client.RequestToReconnect(login); });
  const TClientPtr routing = KrellClient();
  LogKrellClient("DoChangeLogin", routing != nullptr);
  if (routing && GetRunModeSettings().bRoutingAvailable()) routing->Login(login);
}

void TDataFeedManager::DoHardLogin() {
  {
    std::lock_guard lock(m_csCreateLumeran);
    for (const auto& [client, state] : m_lstLumeranClient) {
      if (state == TConnectionState::csConnectedLogged) continue;
      if (!client->IsReplayClient() || client->m_bActive) client->SetHardLogin();
    }
  }
  m_InfoClient->DoHardLogin(IsAway(m_InfoState));
  const TConnectionState state = m_KrellState;
  const TClientPtr routing = KrellClient();
  if (routing && state != TConnectionState::csConnectedLogged) routing->DoHardLogin(IsAway(state));
}

void TDataFeedManager::RequestNewToken() { m_InfoClient->RequestNewToken(); }

void TDataFeedManager::NewToken(const TSecretText& a_strToken) {
  ForEachLumeranClient([&](TCustomLumeranClient& client) { client.NewToken(a_strToken); });
}

void TDataFeedManager::DoLoginSSO(const TSSOInfo& infoSSO) { m_InfoClient->RequestSSOToken(infoSSO); }
void TDataFeedManager::ResetTokenSSO() { m_InfoClient->ResetTokenSSO(); }
void TDataFeedManager::SetBypassRetry(bool bRetry) { m_InfoClient->SetBypassRetry(bRetry); }

void TDataFeedManager::ChangePassword(const PasswordRec& request) {
  m_InfoClient->ChangePassword(request);
  LogConnection("TDataFeedManager.ChangePassword : Enviou ao info pedido de changepassword",
                BrevantiServiceType::Info, -1);
}

void TDataFeedManager::RecoverPassword(const PasswordRec& request) { m_InfoClient->RecoverPassword(request); }

void TDataFeedManager::SendLogout(bool a_bCloseSocket) {
  for (const TClientPtr& client : Clients()) client->SendLogout(a_bCloseSocket);
}

bool TDataFeedManager::AnyClientLogged() const {
  return std::ranges::any_of(Clients(), [](const TClientPtr& client) { return client->GetLogged(); });
}

bool TDataFeedManager::GetHardLogout() const {
  return std::ranges::any_of(Clients(), [](const TClientPtr& client) { return client->GetHardLogout(); });
}

}  // namespace kestro
