#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "community/AlarmDataTypesU.h"
#include "community/CommunityDecoder.h"
#include "core/KestroTimerU.h"
#include "info/PartialAnswersU.h"
#include "platform/Thread.h"

namespace kestro {

// The window that keeps the user's alarms; 0 while there is none.
inline constinit std::atomic<platform::WindowId> g_AlarmManager{0};

// The alarms that the server watches. Other threads ask for something by posting a TAlarmRequest with
// WM_ALARM_OPERATION. Requests go out one by one; one without an answer for a second makes way for the next.
class TAlarmProtocolDecoder final : public TCommunityDecoder {
 public:
  explicit TAlarmProtocolDecoder(TInfoClientProcessor& parent);

  void ExecuteDestroy() override;
  void Disconnect() override;
  void ConnectionStatusChanged(TServiceConnectionStatus state) override;

 private:
  using TFields = TProtocolFieldDecoder;
  struct TPendingAlarmRequest {
    int64_t nRequestID = 0;
    TAlarmRequest Request;
    bool bSent = false;
    std::optional<uint32_t> nChecksum;  // that came with the answer

    std::string ToString() const;
  };

  uint8_t ReadType(TFields& fields) override;
  void ProcessAnswer(uint8_t type, TFields& fields) override;
  void AnswerFailed(uint8_t type, const std::exception& error) override;

  void SendAlarmRequest(TAlarmRequest request);
  void SendHead();
  std::string BuildFrame(const TAlarmRequest& request) const;
  void RequestDone(int64_t nRequestID);
  void OnTimerRequestTimeout();
  void OnTimeoutDisconnected();

  void ProcessGetAssetAlarms(TFields& fields);
  void ProcessOpResult(TFields& fields);
  void ProcessTriggerAssetAlarm(TFields& fields);
  void ProcessGetTimeAlarms(TFields& fields);
  void ProcessTimeAlarmTriggered(TFields& fields);
  void ProcessUserAlarms(TFields& fields);
  void ProcessAlarmChecksum(TFields& fields);
  template <class T>
  void AddToListing(T alarm, bool last, bool isList);
  template <class T>
  void Post(uint32_t message, T record, std::string_view operation, int64_t lParam = 0);

  TPendingRequests<TPendingAlarmRequest> m_lstPendingMessages;    // the first is on the wire
  TPendingRequests<TPendingAlarmRequest> m_lstTimeoutedMessages;  // whose answer may still come
  TPartialAnswers<TAssetAlarmDataRec, TTimeAlarmDataRec, TUserAlarm> m_Collected;
  TServiceConnectionStatus m_scsConnectedState{255};
  // Of the answer being read.
  int64_t m_nAnswerID = 0;
  TPendingAlarmRequest* m_pAnswered = nullptr;
  TKestroTimer m_tmrTimeoutTimer, m_tmrTimeoutDisconnected;
};

}  // namespace kestro
