#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "community/CommunityDecoder.h"
#include "community/NotificationHistoryManagerU.h"
#include "info/PartialAnswersU.h"

namespace kestro {

// The notification centre. Other threads ask for something by posting its request record; the constructor
// lists the message of each. One history, one checksum and one file are on the wire at a time. What the
// server sends goes to g_NotificationCenterManager, or nowhere.
class TNotificationCenterProtocolDecoder final : public TCommunityDecoder, private INotificationRequests {
 public:
  explicit TNotificationCenterProtocolDecoder(TInfoClientProcessor& parent);
  ~TNotificationCenterProtocolDecoder() override;

  void LoggedIn() override;
  void Disconnect() override;

 private:
  using TFields = TProtocolFieldDecoder;
  struct PendingSendMsg {
    int64_t nRequestID = -1;
    std::variant<NotificationChannelRequestRec, NotificationMessageActionToSendRec> Data;
    bool bSent = false;
    int64_t nAskedFrom = 0;  // so much of a file was here when it was last asked for

    const NotificationChannelRequestRec* Channel() const {
      return std::get_if<NotificationChannelRequestRec>(&Data);
    }
    bool IsFileDownload() const;
    int64_t FilePosition(int64_t received) const;  // in a file that began in its middle
    std::string ToString() const;
  };

  void ProcessAnswer(uint8_t type, TFields& fields) override;
  std::string SlowText(uint8_t type) const override;
  void AnswerFailed(uint8_t type, const std::exception& error) override;

  void ChannelRequest(NotificationChannelRequestRec request) override;
  void ChannelMessageAction(NotificationMessageActionToSendRec action);
  void ChannelMessageHistory(NotificationMessageHistoryRequest request) override;
  void ChannelMessageChecksum(NotificationMessageChecksumRequest request) override;
  void SendNextHistory();
  void SendNextChecksum();
  bool Issue(PendingSendMsg& request);
  void RequestDone(int64_t nRequestID);
  void SendNextDownload();
  void Deliver(NotificationFileDownloadResultRec result);

  void ProcessRequestResult(TFields& fields);
  void ProcessChannelList(TFields& fields);
  void ProcessChannelCreateResult(TFields& fields);
  void ProcessChannelBasicInfo(TFields& fields);
  void ProcessChannelNewMessage(TFields& fields);
  void ProcessChannelMessageChecksum(TFields& fields);
  void ProcessChannelMessageHistory(TFields& fields);
  void ProcessChannelFileDownload(TFields& fields);
  void ReadLink(TFields& fields, NotificationMessageRec& message, std::string_view operation) const;

  void LogNotify(std::string_view text) const;

  TNotificationHistoryManager m_HistoryManager{*this};
  int64_t m_nLastRequestID = 0;  // the next one
  TPendingRequests<PendingSendMsg> m_lstPendingMessages;
  std::deque<NotificationMessageHistoryRequest> m_lstMsgHistoryRequests;
  std::optional<NotificationMessageHistoryRequest> m_pCurrentHistoryRequest;
  std::deque<NotificationMessageChecksumRequest> m_lstMsgChecksumRequests;
  bool m_bChecksumSent = false;  // the first of them
  TFileDownloads m_Stream;
  TPartialAnswers<int64_t, NotificationMessageChecksumRec, NotificationMessageRec> m_Collected;
};

}  // namespace kestro
