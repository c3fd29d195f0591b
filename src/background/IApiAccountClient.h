#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "core/SecurityUtilsU.h"
#include "platform/Thread.h"

// What the files thread knows of those who manage API-trading accounts, and they of it. They live on that
// thread.
namespace kestro {

class IApiAccountClient {
 public:
  virtual ~IApiAccountClient() = default;
  virtual void ProcessMessage(platform::Message& message) = 0;             // a request
  virtual void ProceProcessMessageReturn(platform::Message& message) = 0;  // an answer of the routing server
  virtual void SaveToReg() = 0;                                            // at the end of the thread
};

// How the clients are made. What is missing, the files thread does without.
struct TApiAccountClients {
  std::unique_ptr<IApiAccountClient> (*CreateKrell)() = nullptr;  // works through the routing server
  std::unique_ptr<IApiAccountClient> (*CreateWeb)() = nullptr;    // through a service on the web
  void (*ClearToken)() = nullptr;                                 // another user, or another password
};

// Has the files thread ask the authentication service for a token: a new one
// (WM_REQUEST_API_AUTH_TOKEN_REQUEST) or one in place of the current (WM_REQUEST_API_AUTH_TOKEN_REFRESH).
struct TApiTokenRequest {
  std::string strUrl;        // of the service, with "/" at its end
  TSecretText strPrevToken;  // for a refresh: the header line with the current token
  int64_t nRequestID = 0;    // comes back with the answer
};

// The answer, for the client on the web (WM_REQUEST_API_AUTH_TOKEN_RESPONSE).
struct TApiTokenResponse {
  int64_t nRequestID = 0;
  int32_t nHttpStatusCode = 0;  // 0: there was no answer
  TSecretText strAccessToken;
  std::string strTokenType;
  int32_t nExpiresIn = 0;      // seconds
  uint32_t nTimeout = 0;       // how long a request may take, in seconds
  std::string strResponseRaw;  // of a refusal; empty with a token, since it goes to the log
};

}  // namespace kestro
