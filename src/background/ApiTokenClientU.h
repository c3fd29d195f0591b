#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>

#include "background/IApiAccountClient.h"
#include "platform/Https.h"
#include "records/LoginRecords.h"

namespace kestro {

// Asks the authentication service for the tokens with which API-trading accounts are managed. Lives on one
// thread, where the answers arrive; what is under way at its end is given up.
class TApiTokenClient final {
 public:
  using TAnswer = std::function<void(std::unique_ptr<TApiTokenResponse>)>;
  explicit TApiTokenClient(TAnswer answer) : m_Answer(std::move(answer)) {}
  ~TApiTokenClient();
  TApiTokenClient(const TApiTokenClient&) = delete;
  TApiTokenClient& operator=(const TApiTokenClient&) = delete;

  void GetNewToken(const TApiTokenRequest& request, const LoginRec& login);
  void RefreshToken(const TApiTokenRequest& request);

 private:
  void Post(platform::HttpsRequest request, int64_t nRequestID);
  void OnTokenAuthRestRequestDone(const platform::HttpsAnswer& answer, int64_t nRequestID);

  const TAnswer m_Answer;
  std::set<platform::RequestId> m_Requests;
};

}  // namespace kestro
