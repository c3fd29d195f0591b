#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>

#include "background/IApiAccountClient.h"
#include "logging/ListSubscriberU.h"
#include "platform/BootClock.h"
#include "records/CodeTable.h"

namespace kestro {

KESTRO_CODES(TApiAuthResult, aarAuthOK, aarAuthFailed, aarAuthError, aarNeedToken);
inline std::string ApiAuthResultToString(TApiAuthResult Result) { return CodeToShortName(Result, "aar"); }

class IApiAuthNotifiable {
 public:
  // A token has come, or none will.
  virtual void AuthTokenReady(TApiAuthResult aarAuthResult, const std::string& strMessage) = 0;

 protected:
  ~IApiAuthNotifiable() = default;
};

// The token with which API-trading accounts are managed, got with the login that the files thread keeps.
// Lives on that thread. The services are the hosts in the settings "ApiAuthHost" and "ApiAuthDevHost", below
// "Preferences\"; without one there are no tokens.
class TApiAuthManager final {
 public:
  TApiAuthManager() = default;
  TApiAuthManager(const TApiAuthManager&) = delete;
  TApiAuthManager& operator=(const TApiAuthManager&) = delete;

  // aarAuthOK: with the header line that carries the token. aarNeedToken: it is asked for, and the
  // subscribers will be told. A login that was refused is not tried again. The token of the development
  // service takes the place of the other one, and the other way round.
  TApiAuthResult GetToken(TSecretText& strToken, bool bFromDev = false);
  void ClearToken();  // there is another login
  void OnRestRequestDone(const TApiTokenResponse& Answer);

  void AddTokenReadySubscriber(IApiAuthNotifiable* Notifiable) { m_lstSubscribers.Add(Notifiable); }
  void RemoveTokenReadySubscriber(IApiAuthNotifiable* Notifiable) { m_lstSubscribers.Remove(Notifiable); }

 private:
  struct TAuthToken {
    TSecretText access_token;
    std::string token_type;
    platform::BootTime RefreshTime, ValidUntil;  // servers go on while this machine sleeps

    TSecretText GetAuthorizationHeader() const;
  };

  void DropToken();
  void GetNewToken();
  void RefreshToken();
  void Request(uint32_t nMessage, TSecretText strPrevToken);
  void KeepToken(const TApiTokenResponse& Answer);
  void NotifyTokenReady(const std::string& strMessage);

  TApiAuthResult m_LastAuthResult = TApiAuthResult::aarNeedToken;
  TAuthToken m_ApiAuthToken;
  bool m_bFromDev = false;               // whose token it is
  std::array<bool, 2> m_arRefused = {};  // the login, by the service and by that of developers
  // The request under way. Its answer counts until another one is sent or the token is dropped, and is waited
  // for until then.
  int64_t m_nRequestID = 0;
  int64_t m_nRequestEnd = 0;  // ns
  bool m_bRefreshing = false;
  TListSubscriber<IApiAuthNotifiable> m_lstSubscribers;
};

inline constinit std::atomic<TApiAuthManager*> g_ApiAuthManager{nullptr};

void CreateApiAuthManager();
void DestroyApiAuthManager();

}  // namespace kestro
