/*
 * Follows requests to link an account until they are decided and hands out tokens, as the common
 * part of two clients. Requests enter through Follow, from an account list or the registry; a
 * timer asks for their status through AskStatus, and StatusAnswered reports and removes the
 * decided ones. LoadFromReg and SaveToReg keep the open ones beyond the end of the program, apart
 * for each user. A question for a token is answered at once or, while one is still needed, when
 * AuthTokenReady is called. No lock guards this state, so the calls belong on one thread.
 */
#include "routing/services/ApiRoutingClientU.h"

#include <algorithm>
#include <utility>

#include "background/FilesThreadU.h"
#include "core/MessageDigest5.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "routing/services/AccountManagerU.h"

namespace kestro {
namespace {

using enum TApiAuthResult;

// Below it each request has a subkey named by its number.
RegistryKey PendingKey() { return RegistryKey(RegistryPaths().strRoutingKey).Subkey("PendingAccounts"); }

// Of the user for whom the files thread manages accounts.
std::string CurrentUserKey() {
  const TFilesThread* const files = g_FilesThread;
  return MD5HexLower(files ? files->GetLoginUserKey() : "");
}

TApiAuthResult GetToken(TSecretText& token, bool fromDev) {
  TApiAuthManager* const manager = g_ApiAuthManager;
  // Without a manager this is an error and not aarNeedToken, so callers reply at once instead of
  // waiting.
  return manager ? manager->GetToken(token, fromDev) : aarAuthError;
}

}  // namespace

const TApiAccountClients kApiAccountClients{.CreateKrell = []() -> std::unique_ptr<IApiAccountClient> {
                                              return std::make_unique<TApiRoutingKrellClient>();
                                            },
                                            .CreateWeb = []() -> std::unique_ptr<IApiAccountClient> {
                                              return std::make_unique<TApiRoutingRestClient>();
                                            },
                                            .ClearToken =
                                                [] {
                                                  if (TApiAuthManager* const manager = g_ApiAuthManager)
                                                    manager->ClearToken();
                                                }};

// The timer is declared before m_Times and so is made first; its interval therefore has to come
// from the parameter.
TApiRoutingClient::TApiRoutingClient(const std::string& strClass, std::string strLogged, TTimes times)
    : m_strLogged(std::move(strLogged)),
      m_ReqAccountTimer(
          strClass + ".m_ReqAccountTimer", times.nInterval, [this] { OnReqAccountTimer(); }, false),
      m_Times(times) {
  if (TApiAuthManager* const manager = g_ApiAuthManager) manager->AddTokenReadySubscriber(this);
}

TApiRoutingClient::~TApiRoutingClient() {
  // The manager was given a pointer to this client, which must be withdrawn before the client is
  // gone.
  if (TApiAuthManager* const manager = g_ApiAuthManager) manager->RemoveTokenReadySubscriber(this);
}

// Requests to link an account

TApiRoutingClient::TPending* TApiRoutingClient::Find(int32_t nRequestID) {
  // The result points into the vector and is good until the next insertion or removal.
  const auto found = std::ranges::find(m_lstAccountRequests, nRequestID,
                                       [](const TPending& pending) { return pending.Request.nRequestID; });
  return found == m_lstAccountRequests.end() ? nullptr : &*found;
}

void TApiRoutingClient::Follow(const std::string& strBroker, const std::string& strAccount,
                               int32_t nRequestID) {
  // An account without a request has -1 here. A request that is already followed keeps its waiting
  // time.
  if (nRequestID == -1 || Find(nRequestID)) return;
  m_lstAccountRequests.push_back(
      {.Request = {.strBroker = strBroker, .strAccount = strAccount, .nRequestID = nRequestID}});
  UpdateTimer();
}

// Starts following the open accounts of the list. With bDropOthers the list counts as complete: if
// 7 and 9 are followed and only 9 is listed as open, 7 is dropped and its stored entry deleted.
void TApiRoutingClient::SyncPendingRequests(const std::vector<TApiAcountInfo>& accounts, bool bDropOthers) {
  const auto isOpen = [](const TApiAcountInfo& account) {
    return account.asStatus == TApiAccountStatus::asApproving ||
           account.asStatus == TApiAccountStatus::asProcessing;
  };
  for (const TApiAcountInfo& account : accounts) {
    if (isOpen(account)) Follow(account.strBroker, account.strAccount, account.nRequestId);
  }
  if (!bDropOthers) return;
  std::erase_if(m_lstAccountRequests, [&](const TPending& pending) {
    const bool isListed = std::ranges::any_of(accounts, [&](const TApiAcountInfo& account) {
      return isOpen(account) && account.nRequestId == pending.Request.nRequestID;
    });
    if (!isListed) Forget(pending);
    return !isListed;
  });
  UpdateTimer();
}

bool TApiRoutingClient::StatusAnswered(const TApiAccountRequest& Answer) {
  if (TPending* const pending = Find(Answer.nRequestID)) {
    // The answer ends the waiting, so the next tick may ask again if the request is still open.
    pending->nAskedUntil = 0;
    if (Answer.IsDecided()) {
      TellAccountManager(WM_API_ROUTING_STATUS_RETURN, Answer);
      // Forget reads the entry, so it comes before the erase that makes the pointer invalid.
      Forget(*pending);
      m_lstAccountRequests.erase(m_lstAccountRequests.begin() + (pending - m_lstAccountRequests.data()));
    }
  }
  UpdateTimer();
  return !m_lstAccountRequests.empty();
}

void TApiRoutingClient::UpdateTimer() {
  m_ReqAccountTimer.SetEnabled(!m_lstAccountRequests.empty());
  // Derived classes can reach the timer and change its interval; such a change ends when no
  // request is left.
  if (m_lstAccountRequests.empty()) m_ReqAccountTimer.SetInterval(m_Times.nInterval);
}

// A service that is slow gets no second question for the same request.
void TApiRoutingClient::OnReqAccountTimer() {
  const int64_t now = HighResNowNs();
  std::vector<int32_t> questions;
  for (TPending& pending : m_lstAccountRequests) {
    // The times here are in ns, the timer's interval in ms. With ticks 5 s apart and a patience of
    // 30 s, a question asked at 0 s is skipped at 5 to 25 s and repeated at 30 s.
    if (now < pending.nAskedUntil) continue;
    pending.nAskedUntil = now + m_Times.nPatience;
    questions.push_back(pending.Request.nRequestID);
  }
  // The questions are asked after the loop, so an AskStatus that changes the list cannot disturb
  // the walk through it.
  for (const int32_t id : questions) AskStatus(id);
}

void TApiRoutingClient::SaveToReg() {
  if (m_lstAccountRequests.empty()) return;
  // LoadFromReg saves when another user is already logged in, so the key noted at loading goes
  // before the current one.
  const std::string user = m_strUserKey.empty() ? CurrentUserKey() : m_strUserKey;
  const platform::GatheredChanges changes;
  for (const auto& [request, until] : m_lstAccountRequests) {
    const RegistryKey key = PendingKey().Subkey(std::to_string(request.nRequestID));
    RegWriteString(key, "Broker", request.strBroker);
    RegWriteString(key, "Account", request.strAccount);
    RegWriteString(key, "UserKey", user);
  }
}

// Once for each user. What was stored stays so until it is decided.
void TApiRoutingClient::LoadFromReg() {
  const std::string user = CurrentUserKey();
  if (user == m_strUserKey) return;
  if (!m_strUserKey.empty()) {
    // This has to happen while m_strUserKey still names the previous user, or the requests would
    // be stored under the new one.
    SaveToReg();
    m_lstAccountRequests.clear();
  }
  m_strUserKey = user;
  for (const std::string& name : RegReadSubkeys(PendingKey())) {
    const RegistryKey key = PendingKey().Subkey(name);
    const std::optional<int32_t> id = TextToInt32(name);
    // Entries of other users and names that are not numbers stay in the registry but are not
    // followed.
    if (id && RegReadStringDefault(key, "UserKey", "") == user)
      Follow(RegReadStringDefault(key, "Broker", ""), RegReadStringDefault(key, "Account", ""), *id);
  }
  UpdateTimer();
}

// Deletes the stored entry only; callers take the request out of the list themselves. One that was
// never saved has no key.
void TApiRoutingClient::Forget(const TPending& pending) const {
  const RegistryKey key = PendingKey().Subkey(std::to_string(pending.Request.nRequestID));
  CallReported(this, m_strLogged + ".Forget: Error=", [&] {
    if (key.Exists()) key.Delete();
  });
}

// Tokens

void TApiRoutingClient::WMApiValidateAuth() {
  LogApi("TApiRoutingClient.WMApiValidateAuth");
  TSecretText token;
  const TApiAuthResult result = GetToken(token, false);
  // While a token is needed the reply is left to AuthTokenReady.
  m_bValidating = result == aarNeedToken;
  if (!m_bValidating)
    TellAccountManager(WM_API_VALIDATE_AUTH_RETURN, std::string(), static_cast<int64_t>(result));
}

void TApiRoutingClient::WMApiGetToken(platform::WindowId hWindow, bool bFromDev) {
  // ReturnToken takes the window from this member, so it is noted first. There is room for one: a
  // later window replaces an earlier one that still waits.
  m_hApiTokenReturn = hWindow;
  m_bTokenFromDev = bFromDev;
  TSecretText token;
  const TApiAuthResult result = GetToken(token, bFromDev);
  LogApi(m_strLogged + ".WMApiGetToken AuthResult=" + ApiAuthResultToString(result));
  if (result != aarNeedToken) return ReturnToken(result, token);
  if (hWindow != 0) SafePostMessage(hWindow, WM_API_REQUEST_TOKEN);
}

void TApiRoutingClient::ReturnToken(TApiAuthResult result, TSecretText token) {
  // Emptying the member first gives each question one result at most.
  const platform::WindowId window = std::exchange(m_hApiTokenReturn, 0);
  if (window == 0) return;
  SafePostMessage(
      window, WM_API_GET_TOKEN_RESULT,
      std::make_unique<TGetTokenInfo>(TGetTokenInfo{static_cast<int32_t>(result), std::move(token)}));
}

void TApiRoutingClient::AuthTokenReady(TApiAuthResult aarAuthResult, const std::string& strMessage) {
  LogApi(m_strLogged + ".AuthTokenReady: AuthResult=" + ApiAuthResultToString(aarAuthResult));
  if (std::exchange(m_bValidating, false))
    TellAccountManager(WM_API_VALIDATE_AUTH_RETURN, strMessage, static_cast<int64_t>(aarAuthResult));
  if (m_hApiTokenReturn == 0) return;
  TSecretText token;
  // It may be the token of the other service.
  if (aarAuthResult == aarAuthOK) aarAuthResult = GetToken(token, m_bTokenFromDev);
  // The window goes on waiting while its own token is still needed. A failure is passed on with an
  // empty token.
  if (aarAuthResult != aarNeedToken) ReturnToken(aarAuthResult, std::move(token));
}

void TApiRoutingClient::AskForTokenAgain() {
  if (m_bValidating) WMApiValidateAuth();
  if (m_hApiTokenReturn != 0) WMApiGetToken(m_hApiTokenReturn, m_bTokenFromDev);
}

}  // namespace kestro
