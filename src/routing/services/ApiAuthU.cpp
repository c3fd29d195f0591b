/*
 * Gets, renews and hands out the token, with one request awaited at a time. GetToken gives the
 * header of the kept token or posts a request to the files thread; the answer enters through
 * OnRestRequestDone, which keeps the token or notes why there is none, and then tells the
 * subscribers. m_LastAuthResult and the two times of the token decide between login, renewal and
 * the kept token, while m_nRequestID ties an answer to its request. Nothing is locked, so the
 * calls have to stay on one thread.
 */
#include "routing/services/ApiAuthU.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "background/FilesThreadU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

using enum TApiAuthResult;

constexpr int64_t kSecond = 1'000'000'000;  // ns
// The service has half a minute to connect and another one for each silence. After this the answer is lost.
constexpr int64_t kLongestRequest = 120 * kSecond;

// Stays empty without a host, by which Request() knows that there is no service to ask.
std::string ServiceUrl(bool isDev) {
  const std::string host =
      RegReadStringPath(RegistryPaths().strPreferencesKey, isDev ? "ApiAuthDevHost" : "ApiAuthHost", "");
  return host.empty() ? host : "https://" + host + "/";
}

}  // namespace

// The type "bearer" is written with a capital, any other as it came. The line is built in a plain
// string, which is wiped once the secret text has its copy.
TSecretText TApiAuthManager::TAuthToken::GetAuthorizationHeader() const {
  std::string line = "Authorization: " + (token_type == "bearer" ? "Bearer" : token_type) + " ";
  line.append(access_token.Reveal());
  const TSecretText header(line);
  platform::Wipe(line);
  return header;
}

TApiAuthResult TApiAuthManager::GetToken(TSecretText& strToken, bool bFromDev) {
  strToken.clear();
  // While an answer is awaited no second request goes out, even if the old token has time left. An
  // answer that is lost blocks this for 120 s; then aarNeedToken is still set and the login is
  // used anew.
  if (m_nRequestID != 0 && HighResNowNs() < m_nRequestEnd) return aarNeedToken;
  // Not ClearToken(): a refusal by either service has to outlast the change between them.
  if (bFromDev != m_bFromDev) DropToken();
  m_bFromDev = bFromDev;
  const platform::BootTime now = platform::BootClock::now();
  if (m_LastAuthResult != aarAuthOK || now >= m_ApiAuthToken.ValidUntil) {
    GetNewToken();
  } else if (now >= m_ApiAuthToken.RefreshTime) {
    RefreshToken();
  } else {
    strToken = m_ApiAuthToken.GetAuthorizationHeader();
  }
  LogApi("TApiAuthManager.GetToken Result=" + ApiAuthResultToString(m_LastAuthResult));
  return m_LastAuthResult;
}

void TApiAuthManager::ClearToken() {
  DropToken();
  // Refusals were for the former login, so the new one may be tried with both services.
  m_arRefused = {};
}

void TApiAuthManager::DropToken() {
  m_ApiAuthToken = {};
  m_LastAuthResult = aarNeedToken;
  m_nRequestID = 0;  // its answer belongs to what is no more
  LogApi("TApiAuthManager.ClearToken");
}

// Leaves aarNeedToken when a request went out. Without a login, after a refusal or without a host
// it leaves aarAuthFailed, and no answer will follow.
void TApiAuthManager::GetNewToken() {
  DropToken();
  const TFilesThread* const files = g_FilesThread;
  if (!files || files->GetLoginUser().empty() || files->GetLoginPassword().empty()) {
    m_LastAuthResult = aarAuthFailed;
    return LogApi("TApiAuthManager.GetNewToken Failed: User or Password are empty");
  }
  if (m_arRefused[m_bFromDev]) {
    m_LastAuthResult = aarAuthFailed;
    return;
  }
  m_bRefreshing = false;
  Request(WM_REQUEST_API_AUTH_TOKEN_REQUEST, {});
}

void TApiAuthManager::RefreshToken() {
  m_bRefreshing = true;
  Request(WM_REQUEST_API_AUTH_TOKEN_REFRESH, m_ApiAuthToken.GetAuthorizationHeader());
  LogApi("TApiAuthManager.RefreshToken, sent to filesthread");
}

void TApiAuthManager::Request(uint32_t nMessage, TSecretText strPrevToken) {
  std::string url = ServiceUrl(m_bFromDev);
  if (url.empty()) {
    m_LastAuthResult = aarAuthFailed;
    return LogApi("TApiAuthManager.Request Failed: No host");
  }
  // A fresh number makes the answer to any earlier request count for nothing; 0 is kept for
  // "none".
  m_nRequestID = NextSequenceNumber();
  m_nRequestEnd = HighResNowNs() + kLongestRequest;
  m_LastAuthResult = aarNeedToken;
  SafePostThreadMessage(g_nFilesThreadID, nMessage,
                        std::make_unique<TApiTokenRequest>(
                            TApiTokenRequest{std::move(url), std::move(strPrevToken), m_nRequestID}));
}

void TApiAuthManager::OnRestRequestDone(const TApiTokenResponse& Answer) {
  constexpr int32_t kGranted = 200, kRefused = 401;
  constexpr size_t kMostLogged = 500;
  // Late answers end here, such as one to a request from before DropToken().
  if (m_nRequestID == 0 || Answer.nRequestID != m_nRequestID) return;
  // Freed before anything else, since GetNewToken() below and subscribers that call GetToken() may
  // start the next request.
  m_nRequestID = 0;
  // A 200 without a token or lifetime falls through and becomes aarAuthError, which does not bar
  // the login.
  if (Answer.nHttpStatusCode == kGranted && !Answer.strAccessToken.empty() && Answer.nExpiresIn > 0) {
    KeepToken(Answer);
    return NotifyTokenReady({});
  }
  const bool refused = Answer.nHttpStatusCode == kRefused;
  m_LastAuthResult = refused ? aarAuthFailed : aarAuthError;
  LogApi("TApiAuthManager.OnRestRequestDone Result=" + ApiAuthResultToString(m_LastAuthResult) + " " +
         TextLeft(Answer.strResponseRaw, kMostLogged) +
         " StatusCode=" + std::to_string(Answer.nHttpStatusCode));
  if (refused && m_bRefreshing) {  // the token was too old: the login may still be good
    // This sets m_bRefreshing to false, so a second 401 is held against the login itself. If the
    // request went out, subscribers hear nothing until its answer; if not, they are told of the
    // failure now.
    GetNewToken();
    if (m_LastAuthResult == aarNeedToken) return;
  } else if (refused) {
    m_arRefused[m_bFromDev] = true;  // another try could lock it
  }
  LogApi("TApiAuthManager.OnRestRequestDone: Number of tries exceeded");
  NotifyTokenReady(
      TTranslator::Translate("ApiAuthU", m_LastAuthResult == aarAuthFailed ? "AuthFailed" : "AuthError"));
}

// With a lifetime of 3600 s and a timeout of 30 s renewal starts at 2880 s and the token ends at
// 3570 s. For 250 s renewal starts at 160 s, for 50 s at 40 s.
void TApiAuthManager::KeepToken(const TApiTokenResponse& Answer) {
  const int64_t lifetime = Answer.nExpiresIn;
  // 80 %, of whole hundreds of seconds when it lives that long. A short one is good until then at least.
  const int64_t refresh = lifetime >= 100 ? lifetime / 100 * 80 : lifetime * 80 / 100;
  // The timeout is taken off so that a request sent late still arrives with a live token. With 50
  // s and a timeout of 60 s that would be -10, so the 40 s of the renewal hold.
  const int64_t valid = std::max(lifetime - int64_t{Answer.nTimeout}, refresh);
  const platform::BootTime now = platform::BootClock::now();
  m_ApiAuthToken = {Answer.strAccessToken, Answer.strTokenType, now + std::chrono::seconds(refresh),
                    now + std::chrono::seconds(valid)};
  m_LastAuthResult = aarAuthOK;
  LogApi("TApiAuthManager.OnRestRequestDone Result=" + ApiAuthResultToString(m_LastAuthResult) +
         " StatusCode=" + std::to_string(Answer.nHttpStatusCode) +
         " ExpiresIn=" + DateTimeToStr(AddSecondsTo(Now(), valid)));
}

void TApiAuthManager::NotifyTokenReady(const std::string& strMessage) {
  const auto report = [this](const TFailedSubscriber& failed) {
    TExceptionObject::SilentException(
        this, "TApiAuthManager.NotifyTokenReady: Exception=" + std::string(failed.strError));
  };
  // Copied, because a subscriber may call GetToken() or ClearToken() meanwhile, and the others
  // have to hear the same result.
  const TApiAuthResult result = m_LastAuthResult;
  m_lstSubscribers.Notify(
      {.Order = TNotifyOrder::FirstToLast, .evFailed = report},
      [&](IApiAuthNotifiable& subscriber) { subscriber.AuthTokenReady(result, strMessage); });
}

void CreateApiAuthManager() {
  if (!g_ApiAuthManager) g_ApiAuthManager = new TApiAuthManager;
}
// Emptied first, so that g_ApiAuthManager does not point to an object being destroyed.
void DestroyApiAuthManager() { delete g_ApiAuthManager.exchange(nullptr); }

}  // namespace kestro
