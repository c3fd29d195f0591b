#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "community/ChannelMessageHistoryU.h"
#include "community/CommunityDecoder.h"
#include "community/TradingRoomDataTypesU.h"
#include "community/TradingRoomRequests.h"
#include "core/KestroTimerU.h"
#include "info/PartialAnswersU.h"

namespace kestro {

// An answer to a request for messages; without a history when it took too long.
struct TChannelMessageHistoryResult : ChannelMessageHistoryRequest {
  std::unique_ptr<TChannelMessageHistory> lstHistory;
};

// The chat service. Other threads ask for something by posting its request record; the constructor lists the
// message of each. Requests wait until they can go out, and until their answer is there; after a new login
// those without an answer go out again. What the server sends goes to the receivers of IChatManagers.h, or
// nowhere.
class TTradingRoomProtocolDecoder final : public TCommunityDecoder {
 public:
  explicit TTradingRoomProtocolDecoder(TInfoClientProcessor& parent);
  ~TTradingRoomProtocolDecoder() override;

  void ExecuteDestroy() override;
  void LoggedIn() override;
  void Disconnect() override { ResetTradingRoom(false); }
  void ConnectionStatusChanged(TServiceConnectionStatus state) override;

 private:
  using PendingSendMsg = chat::PendingSendMsg;
  using TFields = TProtocolFieldDecoder;

  void ProcessAnswer(uint8_t type, TFields& fields) override;
  std::string SlowText(uint8_t type) const override;
  void ResetTradingRoom(bool a_bClearPendingMessages);
  void LogChat(std::string_view text) const;

  // Requests.
  template <class T>
  void Accept(uint32_t message);
  void Request(chat::TRequestData data, bool cancelled = false);
  void NewMessage(ChannelNewMessageToSendRec message, bool cancelled);
  void CheckUsers(chat::TUserChecksumRequest users, bool cancelled);
  bool MaySend(const PendingSendMsg& request);
  bool Issue(PendingSendMsg& request);  // may end it; answers whether it has left
  void RequestDone(int64_t nRequestID);
  void SendDelayedInformation(size_t kind);
  void SendNextDownload();
  void ReplayPendingMessages();
  void CleanPendingRequestsFromChannel(int64_t nChannelID);
  void CancelFileDownloadRequest(const CancelRequestRec& request);
  void SendRequestPinnedList(const PinnedChannelsListRec& request);
  void SendRequestChannelMessageSingle(const ChannelMessageSingleRec& request);
  void DisableChannelCreateTimer();
  void TimerChannelCreateProc();

  // Files.
  void UploadFile(int64_t nRequestID);
  void SendFile(PendingSendMsg& request);
  void StartNextUpload();
  void TellUploadProgress(const PendingSendMsg& request, double progress, bool cancelled = false);
  void ProcessChannelFileAck(TFields& fields);
  void ProcessChannelFileDownload(TFields& fields);
  void ProcessFileHistory(TFields& fields);
  void ProcessFileHistoryChannel(TFields& fields);
  void ProcessFileHistoryUser(TFields& fields);

  // Histories and checksums of messages.
  void ChannelMessageHistory(const ChannelMessageHistoryRequest& request);
  void ChannelMessageChecksum(const ChannelMessageChecksumRequest& request);
  void SendNextQueuedRequest();
  void TimerHistoryProc();
  void TimerChecksumProc();
  void MakeCurrent(int64_t nRequestID);
  void SetAside();
  std::optional<TChannelMessageHistoryResult> TakeHistoryRequest(int64_t nRequestID);
  std::optional<ChannelMessageChecksumRequest> TakeChecksumRequest(int64_t nRequestID);
  void ProcessChannelMessageHistory(TFields& fields);
  void ProcessChannelMessageChecksum(TFields& fields);
  void ProcessChannelMessageReactionList(TFields& fields);
  void ProcessChannelMessageReadList(TFields& fields);

  // Other answers.
  void ProcessRequestResult(TFields& fields);
  bool TellSpecialResult(PendingSendMsg& request, TChatRequestResult result, TChatErrorType reason);
  void TellResult(const PendingSendMsg* request, int64_t nRequestID, TChatRequestResult result,
                  TChatErrorType reason, const std::string& translated);
  void ShowToDeveloper(const PendingSendMsg* request, int64_t nRequestID, const std::string& message);
  void ProcessUserBasicInfo(TFields& fields);
  void ProcessOwnBasicInfo(int64_t nUserID);
  void ProcessUserExtendedInfo(TFields& fields);
  void ProcessSearchResult(TFields& fields);
  void ProcessChannelListDeprecated(TFields& fields);
  void ProcessChannelList(TFields& fields);
  void ProcessPinnedList(TFields& fields);
  void ProcessChannelCreateResult(TFields& fields);
  void ProcessChannelBasicInfo(TFields& fields);
  void ProcessChannelExtendedInfo(TFields& fields);
  void ProcessChannelNewMessage(TFields& fields);
  void ProcessChannelMessageSingle(TFields& fields);
  void ProcessChannelUserStatus(TFields& fields);
  void ProcessAllUserChannelStatus(TFields& fields);
  void TellUserStatus(const ChannelUserStatusRec& status, std::string_view operation);
  void ProcessUpdateUsersAttribute(TFields& fields);
  void ProcessChannelSearchMember(TFields& fields);
  void ProcessUserInfoChecksum(TFields& fields);
  void ProcessStreamingInfo(TFields& fields);
  void ProcessSTUNServerList(TFields& fields);

  int64_t m_nUserID = -1;    // who is logged in; -1 until the server says it
  bool m_bUserReset = true;  // then the requests without an answer go out again
  bool m_bShowChecksumError = true;
  TPendingRequests<PendingSendMsg> m_lstPendingMessages;
  int64_t m_nChannelCreateRequest = -1;  // the one that the timer watches
  TFileDownloads m_Stream;

  // What has come so far of answers in several frames. Of those without a number only one comes at a time.
  TPartialAnswers<ChatSearchInfoRec, ChannelUpdateRec, int64_t, ChannelMemberSearchedRec,
                  MessageChecksumEntry, TReadReceipt, TChatFileHistory>
      m_Collected;
  std::map<std::pair<int64_t, int64_t>, std::string> m_dctStreamingInfo;  // by user and channel
  std::string m_strSTUNAddress;

  std::deque<ChannelMessageHistoryRequest> m_lstMsgHistoryRequests;      // not sent yet
  std::optional<TChannelMessageHistoryResult> m_pCurrentHistoryRequest;  // on the wire, one at a time
  std::vector<TChannelMessageHistoryResult> m_lstTimeoutedRequests;      // whose answer may still come
  std::deque<ChannelMessageChecksumRequest> m_lstMsgChecksumRequests;
  bool m_bChecksumSent = false;  // the first of them

  TKestroTimer m_tmrHistory, m_tmrChecksum, m_tmrCreateChannel, m_tmrUpload;
};

}  // namespace kestro
