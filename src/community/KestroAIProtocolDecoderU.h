#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <variant>

#include "community/CommunityDecoder.h"
#include "community/KestroAIDataTypesU.h"
#include "core/KestroTimerU.h"
#include "info/PartialAnswersU.h"

namespace kestro {

// The assistant's service. Other threads ask by posting a TKestroAIInferenceRequest or a
// TKestroAIFeedbackRequest. Answers go to g_KestroAIWindowHandle, each with its status in lParam; a question
// that can't be asked or gets no answer in time ends with the status alone.
class TKestroAIProtocolDecoder final : public TCommunityDecoder {
 public:
  explicit TKestroAIProtocolDecoder(TInfoClientProcessor& parent);

  void ExecuteDestroy() override { m_PendingTimer.SetEnabled(false); }
  void Connected() override { m_ConnectionState = TServiceConnectionStatus::scsServiceConnected; }
  void LoggedIn() override { TellWindow(); }
  void Disconnect() override;
  void ConnectionStatusChanged(TServiceConnectionStatus state) override;

 private:
  using TFields = TProtocolFieldDecoder;
  struct TKestroAIDataRequest {
    int64_t nRequestID = -1;
    std::variant<TKestroAIInferenceRequest, TKestroAIFeedbackRequest> Data;
    bool Sent = false;
    int64_t Timeout = 0;  // when it is too late for an answer, in ns

    std::string ToString() const;
  };

  void ProcessAnswer(uint8_t type, TFields& fields) override;
  bool CanAsk() const;
  void TellWindow() const;
  template <class T>
  void SendRequest(T request, const std::string& operation, uint32_t answer);
  void RequestDone(int64_t nRequestID);
  void OnPendingTimer();
  void ProcessInferenceReponseV3(TFields& fields);
  void ProcessFeedbackReponseV3(TFields& fields);

  TServiceConnectionStatus m_ConnectionState = TServiceConnectionStatus::scsServiceConnected;
  TPendingRequests<TKestroAIDataRequest> m_dctPendingRequests;
  TPartialAnswers<TKestroAIInferenceResponse> m_Collected;  // each is one record, to which parts are added
  std::set<int64_t> m_hsTimeout;                            // questions that were given up
  TKestroTimer m_PendingTimer;
};

}  // namespace kestro
