#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "background/IApiAccountClient.h"
#include "core/KestroTimerU.h"
#include "platform/Https.h"
#include "routing/services/ApiAuthU.h"
#include "routing/services/ApiRoutingDataTypesU.h"

// API-trading accounts are linked and managed through a service on the web or through the routing server.
// Both clients live on the files thread and report to the account manager.
namespace kestro {

// How the files thread makes both clients.
extern const TApiAccountClients kApiAccountClients;

// What both clients do: they follow the requests that are not decided yet, also over the end of the program,
// and hand out tokens.
class TApiRoutingClient : public IApiAccountClient, protected IApiAuthNotifiable {
 public:
  ~TApiRoutingClient() override;
  void SaveToReg() final;

 protected:
  struct TTimes {
    uint32_t nInterval;  // ms, between two looks at the requests
    int64_t nPatience;   // ns; a question without an answer is asked again after that
  };
  TApiRoutingClient(const std::string& strClass, std::string strLogged, TTimes times);

  // Requests to link an account
  virtual void AskStatus(int32_t nRequestID) = 0;
  void Follow(const std::string& strBroker, const std::string& strAccount, int32_t nRequestID);
  void SyncPendingRequests(const std::vector<TApiAcountInfo>& accounts, bool bDropOthers);
  // Tells the account manager when the request is decided. Whether there still are others.
  bool StatusAnswered(const TApiAccountRequest& Answer);
  void LoadFromReg();

  // Tokens
  void WMApiValidateAuth();
  void WMApiGetToken(platform::WindowId hWindow, bool bFromDev);
  void AuthTokenReady(TApiAuthResult aarAuthResult, const std::string& strMessage) override;
  void AskForTokenAgain();  // with another login

  const std::string m_strLogged;  // the class, as the logs name it
  TKestroTimer m_ReqAccountTimer;
  bool m_bValidating = false;  // the account manager waits to hear whether there is a token

 private:
  struct TPending {
    TApiAccountRequest Request;
    int64_t nAskedUntil = 0;  // ns; until then an answer is expected
  };

  TPending* Find(int32_t nRequestID);
  void Forget(const TPending& pending) const;
  void UpdateTimer();
  void OnReqAccountTimer();
  void ReturnToken(TApiAuthResult result, TSecretText token);

  const TTimes m_Times;
  std::vector<TPending> m_lstAccountRequests;
  std::string m_strUserKey;                  // whose they are; empty until they were loaded
  platform::WindowId m_hApiTokenReturn = 0;  // who waits for a token
  bool m_bTokenFromDev = false;
};

struct TGetTokenInfo {
  int32_t nAuthResult = 0;
  TSecretText strToken;  // the header line
};

// How long to wait before the next question, in ms: the service says until when how many more it takes.
uint32_t GetRateLimitInterval(const platform::HttpsAnswer& answer);

// Asks the service at the host in the setting "ApiAccountHost", one question after the other.
class TApiRoutingRestClient final : public TApiRoutingClient {
 public:
  TApiRoutingRestClient();
  ~TApiRoutingRestClient() override;

  void ProcessMessage(platform::Message& message) override;
  void ProceProcessMessageReturn(platform::Message&) override {}

 private:
  struct TOperation;
  static const TOperation* FindOperation(uint32_t nMessage);

  void Dispatch(platform::Message& message);
  void EnqueueRequest(const TOperation& operation, platform::Message message);
  void ProcessNextRequest();
  void RefuseRequests(TApiAuthResult result);
  void AskStatus(int32_t nRequestID) override;
  void AuthTokenReady(TApiAuthResult aarAuthResult, const std::string& strMessage) override;

  void OnRestRequestDone(const platform::HttpsAnswer& answer);
  void RestGetBrokerListDone(const platform::HttpsAnswer& answer);
  void RestGetAccountListDone(const platform::HttpsAnswer& answer);
  void RestAccountStatus(const platform::HttpsAnswer& answer);
  void RestAddAccountDone(const platform::HttpsAnswer& answer);

  std::deque<platform::Message> m_lstRequests;
  const TOperation* m_Processing = nullptr;  // what is being asked
  bool m_bNeedsToken = false;                // all requests wait for one
  platform::RequestId m_Request = 0;
  TApiAccountRequest m_ReqAccount;  // the request that is being made or asked for
};

// Asks the routing server.
class TApiRoutingKrellClient final : public TApiRoutingClient {
 public:
  TApiRoutingKrellClient();

  void ProcessMessage(platform::Message& message) override;
  void ProceProcessMessageReturn(platform::Message& message) override;

 private:
  void Dispatch(platform::Message& message);
  void WMApiAddAccount(platform::Message& message);
  void DispatchReturn(platform::Message& message);
  void AskStatus(int32_t nRequestID) override;
  void AccountReturn(uint32_t nMessage, const TApiAccountResponse& response);
  void AccountStatusReturn(const TApiAccountRequest& Answer);
  void GenerateRSAKeyReturn(TApiKeyRSAResult result);

  std::string m_strBroker, m_strAccount;  // of the last request to link one
  int32_t m_nAttemptsGenerateRSAKey = 0;
};

}  // namespace kestro
