/*
 * Keeps requests to the chat service in one list and decides when each may go out. A posted record
 * enters through Request, which stores it under a number and hands it to Issue; Issue sends it if
 * the connection and MaySend allow it, or else leaves it waiting. RequestDone takes out a request
 * that has ended and starts waiting ones of the same sort, so a request that is never ended can
 * hold up others. A reset marks the kept requests as unsent, and ReplayPendingMessages puts them
 * through Request again.
 */
#include "community/TradingRoomProtocolDecoderU.h"

#include <algorithm>

#include "community/ChatReceivers.h"
#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "info/InfoClientProcessorU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

// The life of the decoder, and its requests.
namespace kestro {

using enum TChannelRequestType;
using enum TUserRequestType;

namespace {

constexpr size_t kMaxInFlight = 25;  // requests for information about users, and as many about channels
constexpr uint32_t kCreationLimit = 10;
constexpr size_t kMaxMessageLength = 830;  // UTF-16 units

bool AsksForInformation(const chat::PendingSendMsg& request) {
  const auto* const user = request.As<UserRequest>();
  const auto* const channel = request.As<ChannelRequestRec>();
  return (user && user->ReqType == urtBasicInfo) || (channel && channel->ReqType == crtBasicInfo);
}

bool IsUploading(const chat::PendingSendMsg& request) {
  return request.bSent && !request.bUploaded && !request.UploadPath().empty();
}

}  // namespace

TTradingRoomProtocolDecoder::TTradingRoomProtocolDecoder(TInfoClientProcessor& parent)
    : TCommunityDecoder(parent, "TTradingRoomProtocolDecoder"),
      m_tmrHistory(
          "TTradingRoomProtocolDecoder.m_tmrHistory", 20'000, [this] { TimerHistoryProc(); }, false),
      m_tmrChecksum(
          "TTradingRoomProtocolDecoder.m_tmrChecksum", 90'000, [this] { TimerChecksumProc(); }, false),
      m_tmrCreateChannel(
          "TTradingRoomProtocolDecoder.m_tmrCreateChannel", 10'000, [this] { TimerChannelCreateProc(); },
          false),
      m_tmrUpload(
          "TTradingRoomProtocolDecoder.m_tmrUpload", 1'000, [this] { StartNextUpload(); }, false) {
  Accept<SearchRequestRec>(WM_TRADINGROOM_SEARCH_USER);
  Accept<UserRequest>(WM_TRADINGROOM_USER_REQUEST);
  Accept<UserExtendedInfoRec>(WM_TRADINGROOM_USER_CHANGE_INFO);
  Accept<ChannelRequestRec>(WM_TRADINGROOM_CHANNEL_REQUEST);
  Accept<ChannelExtendedInfoRec>(WM_TRADINGROOM_CHANNEL_CHANGE_INFO);
  Accept<ChannelCreateRequestRec>(WM_TRADINGROOM_CHANNEL_CREATE_REQUEST);
  Accept<ChannelMemberSearchRequest>(WM_TRADINGROOM_CHANNEL_SEARCH_MEMBER);
  Accept<ChannelNewMessageToSendRec>(WM_TRADINGROOM_CHANNEL_NEW_MESSAGE);
  Accept<ChannelMessageActionToSendRec>(WM_TRADINGROOM_CHANNEL_MESSAGE_ACTION);
  Accept<TChannelFileHistoryRequest>(WM_TRADINGROOM_CHANNEL_FILE_HISTORY);
  Accept<TUserStatusRequest>(WM_TRADINGROOM_USER_STATUS_REQUEST);
  Accept<chat::TUserChecksumRequest>(WM_USER_INFO_CHECKSUM);
  Accept<TStreamingInfoRec>(WM_STREAMING_INFO_REMOTE);
  parent.OnRequest<int32_t>(WM_UPDATE_STUN_SERVER_LIST,
                            [this](int32_t version) { Request(chat::TSTUNServerRequest{version}); });
  // Both photo messages carry the same TPhotoUpdateRequest. Wrapping it in one type for users and
  // another for channels is what lets UploadTargetOf choose the target later.
  parent.OnRequest<TPhotoUpdateRequest>(WM_TRADINGROOM_UPDATE_USER_PHOTO, [this](TPhotoUpdateRequest photo) {
    LogChat(RecordText("RequestUserPhotoUpdate UserID=", photo.nID, " Path=", photo.strPath,
                       " CanUp=", !m_lstPendingMessages.FindIf(IsUploading), " CanSend=", CanSend()));
    Request(chat::TUserPhotoUpdate{std::move(photo)});
  });
  parent.OnRequest<TPhotoUpdateRequest>(
      WM_TRADINGROOM_CHANNEL_PHOTO_UPDATE,
      [this](TPhotoUpdateRequest photo) { Request(chat::TChannelPhotoUpdate{std::move(photo)}); });

  using T = TTradingRoomProtocolDecoder;
  // These reach their handlers without passing through Request. Pinned lists and single messages
  // are sent and not kept, histories and checksums have queues of their own, and a cancellation
  // works on requests that are already pending.
  parent.OnRequest(WM_TRADINGROOM_UPDATE_PINNED_LIST, this, &T::SendRequestPinnedList);
  parent.OnRequest(WM_TRADINGROOM_CHANNEL_MESSAGE_SINGLE, this, &T::SendRequestChannelMessageSingle);
  parent.OnRequest(WM_TRADINGROOM_CHANNEL_MESSAGE_HISTORY, this, &T::ChannelMessageHistory);
  parent.OnRequest(WM_TRADINGROOM_CHANNEL_MESSAGE_CHECKSUM, this, &T::ChannelMessageChecksum);
  parent.OnRequest(WM_TRADINGROOM_CANCEL_FILE_DOWNLOAD, this, &T::CancelFileDownloadRequest);
  parent.OnRequest(WM_TRADINGROOM_UPLOAD_FILE, this, &T::UploadFile);
  parent.OnRequest(WM_TRADINGROOM_DISABLE_TIMER, [this] { DisableChannelCreateTimer(); });
  MakeEmptyFolder(GetModuleFolder() + "database/chat/temp/");
}

TTradingRoomProtocolDecoder::~TTradingRoomProtocolDecoder() { LogChat("Reset: ClearPending True"); }

void TTradingRoomProtocolDecoder::ExecuteDestroy() {
  for (TKestroTimer* timer : {&m_tmrHistory, &m_tmrChecksum, &m_tmrCreateChannel, &m_tmrUpload})
    timer->SetEnabled(false);
}

// In some companies the chat is blocked.
void TTradingRoomProtocolDecoder::LoggedIn() {
  const bool isBlocked = IsComputerInListedDomain();
  // exchange stores the new state and returns the old one in a single step, so a second login that
  // finds the same state posts nothing to the window.
  if (g_bComputerInListedDomain.exchange(isBlocked) == isBlocked) return;
  chat::PostToWindow(chat::ChannelWindow(), WM_CHANNELMANAGER_CHANNEL_BLOCK_STATE_CHANGE);
}

void TTradingRoomProtocolDecoder::ConnectionStatusChanged(TServiceConnectionStatus state) {
  if (state == TServiceConnectionStatus::scsServiceConnected) m_bUserReset = true;
}

void TTradingRoomProtocolDecoder::LogChat(std::string_view text) const {
  // The namespace is needed: a plain LogChat would find this method and call itself without end.
  kestro::LogChat(m_strName + "." + std::string(text));
}

void TTradingRoomProtocolDecoder::ResetTradingRoom(bool a_bClearPendingMessages) {
  // Chat messages and typing notices are dropped on every reset. With true the whole list is
  // emptied; with false, as in Disconnect, the other requests stay to be sent again.
  m_lstPendingMessages.RemoveIf([&](const PendingSendMsg& request) {
    const auto* const channel = request.As<ChannelRequestRec>();
    return a_bClearPendingMessages || request.As<ChannelNewMessageToSendRec>() ||
           (channel && channel->ReqType == crtMessageTyping);
  });
  // What is kept starts from the beginning. With bSent false a request also stops taking up a
  // place in the counts of MaySend.
  for (PendingSendMsg& request : m_lstPendingMessages) {
    request.nFilePos = request.nAskedFrom = 0;
    request.bSent = request.bUploaded = false;
  }
  // A channel creation may still be in the list; only the watch on it ends here. Request notes its
  // new number when it is replayed, and Issue starts the countdown again.
  m_nChannelCreateRequest = -1;
  m_tmrCreateChannel.SetEnabled(false);
  m_Stream.Clear();
  m_Collected.Clear();
  m_dctStreamingInfo.clear();
  m_strSTUNAddress.clear();

  m_lstMsgHistoryRequests.clear();
  m_lstTimeoutedRequests.clear();
  m_lstMsgChecksumRequests.clear();
  m_pCurrentHistoryRequest.reset();
  m_bChecksumSent = false;
  m_tmrHistory.SetEnabled(false);
  m_tmrChecksum.SetEnabled(false);
  LogChat(RecordText("Reset: ClearPending ", a_bClearPendingMessages));
}

// Requests

template <class T>
void TTradingRoomProtocolDecoder::Accept(uint32_t message) {
  m_Parent.OnRequest<T>(message, [this](T data) { Request(std::move(data)); });
}

// Posted and replayed requests both come this way. New messages and user checksums leave early for
// methods with rules of their own; the rest get a fresh number, even on a replay. The argument
// cancelled becomes bRemove, so a cancellation survives the replay.
void TTradingRoomProtocolDecoder::Request(chat::TRequestData data, bool cancelled) {
  // Here and not in the frame, so that the log shows what was sent.
  const auto cutMessage = [](auto& request) {
    if constexpr (requires { request.strText; })
      request.strText = TextLeft(request.strText, kMaxMessageLength);
  };
  std::visit(cutMessage, data);
  if (auto* const message = std::get_if<ChannelNewMessageToSendRec>(&data))
    return NewMessage(std::move(*message), cancelled);
  if (auto* const users = std::get_if<chat::TUserChecksumRequest>(&data))
    return CheckUsers(std::move(*users), cancelled);
  const auto* const channel = std::get_if<ChannelRequestRec>(&data);
  // Only the basic information of a channel is checked for repeats. A pending query counts whether
  // it has been sent or still waits, and the second one is dropped without a log line.
  const bool isDuplicate =
      channel && channel->ReqType == crtBasicInfo &&
      m_lstPendingMessages.FindIf([&](const PendingSendMsg& other) {
        const auto* const pending = other.As<ChannelRequestRec>();
        return pending && pending->ReqType == crtBasicInfo && pending->nChannelID == channel->nChannelID;
      });
  if (isDuplicate) return;
  PendingSendMsg& request = m_lstPendingMessages.Add(
      {.nRequestID = NextChatRequestID(), .Data = std::move(data), .bRemove = cancelled});
  if (request.As<ChannelCreateRequestRec>()) m_nChannelCreateRequest = request.nRequestID;
  Issue(request);
}

// A message is never kept for later: it would come out of the blue.
void TTradingRoomProtocolDecoder::NewMessage(ChannelNewMessageToSendRec message, bool cancelled) {
  const std::string text = ChannelNewMessageToSendRecToStr(message);
  // A negative number means that the sender chose none. A given number is kept, so the check below
  // recognises the same message posted twice while the first is still pending.
  if (message.nRequestID < 0) message.nRequestID = NextChatRequestID();
  if (m_lstPendingMessages.Find(message.nRequestID))
    return LogChat("ChannelNewMessage: Discard duplicate request | " + text);
  if (!CanSend()) return LogChat("ChannelNewMessage: Cant Send " + text);
  const int64_t id = message.nRequestID;
  // The connection is up here, yet a message with a file can still wait in the list while another
  // upload runs. A reset removes it if the connection ends first.
  Issue(m_lstPendingMessages.Add({.nRequestID = id, .Data = std::move(message), .bRemove = cancelled}));
}

// Kept in the order of the users, in which the answers are put in.
void TTradingRoomProtocolDecoder::CheckUsers(chat::TUserChecksumRequest users, bool cancelled) {
  std::ranges::sort(users, {}, &TUserInfoChecksum::nUserID);
  auto from = users.begin();
  // The body runs before the test, so an empty list still makes one request, with no users in it.
  // One user more than kMaxChecksumUsers makes two requests, the second with a single user.
  do {
    const auto count = std::min<std::ptrdiff_t>(users.end() - from, chat::kMaxChecksumUsers);
    Issue(m_lstPendingMessages.Add({.nRequestID = NextChatRequestID(),
                                    .Data = chat::TUserChecksumRequest(from, from + count),
                                    .bRemove = cancelled}));
    from += count;
  } while (from != users.end());
}

// Tells whether the limits leave room; the connection is for the caller to check. One file may go
// up while another comes down, but not two in the same direction. Requests that are neither files
// nor basic information pass without a limit.
bool TTradingRoomProtocolDecoder::MaySend(const PendingSendMsg& request) {
  const auto isOtherSent = [&](const PendingSendMsg& other) {
    return other.bSent && other.nRequestID != request.nRequestID;
  };
  if (!request.UploadPath().empty()) {
    return !m_lstPendingMessages.FindIf(
        [&](const PendingSendMsg& other) { return isOtherSent(other) && IsUploading(other); });
  }
  if (request.IsDownload()) {
    return !m_lstPendingMessages.FindIf(
        [&](const PendingSendMsg& other) { return isOtherSent(other) && other.IsDownload(); });
  }
  // Comparing the index gives users and channels separate counts. With 24 other user queries on
  // their way one more may go; with 25 it waits, while a channel query can still leave.
  return !AsksForInformation(request) || m_lstPendingMessages
                                                 .IDsIf([&](const PendingSendMsg& other) {
                                                   return isOtherSent(other) && AsksForInformation(other) &&
                                                          other.Data.index() == request.Data.index();
                                                 })
                                                 .size() < kMaxInFlight;
}

bool TTradingRoomProtocolDecoder::Issue(PendingSendMsg& request) {
  const chat::TRequestKind& kind = KindOf(request);
  const std::string operation = std::string(kind.strOperation) + ": ";
  // A request that cannot go stays in the list, where RequestDone or a replay can come back to it.
  // An empty strDelayed means that this kind waits without a log line.
  if (!CanSend() || !MaySend(request)) {
    if (!kind.strDelayed.empty())
      LogChat(operation + std::string(kind.strDelayed) + PendingSendMsgToStr(request));
    return false;
  }
  if (!request.UploadPath().empty()) {
    UploadFile(request.nRequestID);
    return true;
  }
  // The countdown begins when the creation is sent, so time spent waiting for a connection does
  // not count.
  if (request.As<ChannelCreateRequestRec>()) StartCountdown(m_tmrCreateChannel, kCreationLimit);
  // Must be set before BuildFrames, which reads it. It is the size of what has already come under
  // this number, so a download issued again goes on from there.
  if (request.IsDownload()) request.nAskedFrom = std::ssize(m_Stream.Of(request.nRequestID));
  request.bSent =
      std::ranges::all_of(BuildFrames(request), [&](const std::string& frame) { return Send(frame); });
  LogChat(operation + PendingSendMsgToStr(request));

  // A rejected or ended call ends the streaming requests of its channel, this one included.
  // RequestDone takes them out of the list, so request must not be touched after the loop; the
  // result and the channel number are copied beforehand.
  const bool sent = request.bSent;
  const auto* const call = request.As<TStreamingInfoRec>();
  if (!call || !IsCallRejectOrHangup(call->strData)) return sent;
  const auto isOfCall = [channel = call->nChannelID](const PendingSendMsg& other) {
    const auto* const info = other.As<TStreamingInfoRec>();
    return info && info->nChannelID == channel;
  };
  for (const int64_t id : m_lstPendingMessages.IDsIf(isOfCall)) RequestDone(id);
  return sent;
}

// What waited for this one to end goes on.
void TTradingRoomProtocolDecoder::RequestDone(int64_t nRequestID) {
  if (nRequestID < 0) return;
  // Taken out before anything else is started, because MaySend would still count a request that is
  // in the list and hold back the next one.
  const std::optional<PendingSendMsg> request = m_lstPendingMessages.Take(nRequestID);
  if (!request) return LogChat(RecordText("RequestDone: RequestID=", nRequestID));
  LogChat("RequestDone: " + PendingSendMsgToStr(*request));
  if (m_nChannelCreateRequest == nRequestID) {
    m_nChannelCreateRequest = -1;
    m_tmrCreateChannel.SetEnabled(false);
  }
  if (request->IsDownload()) {
    m_Stream.Take(nRequestID);
    SendNextDownload();
  } else if (!request->UploadPath().empty()) {
    StartNextUpload();
  } else if (AsksForInformation(*request)) {
    SendDelayedInformation(request->Data.index());
  }
}

void TTradingRoomProtocolDecoder::SendDelayedInformation(size_t kind) {
  // Each successful turn sets bSent, so the search moves on to the next waiting query. The loop
  // has to stop when Issue fails, or the same unsent query would be found again without end.
  for (;;) {
    PendingSendMsg* const request = m_lstPendingMessages.FindIf([&](const PendingSendMsg& other) {
      return !other.bSent && AsksForInformation(other) && other.Data.index() == kind;
    });
    if (!request || !CanSend() || !MaySend(*request) || !Issue(*request)) return;
  }
}

void TTradingRoomProtocolDecoder::SendNextDownload() {
  PendingSendMsg* const next = m_lstPendingMessages.FindIf(
      [](const PendingSendMsg& request) { return !request.bSent && request.IsDownload(); });
  // Issue asks the same questions again, but it logs a request that has to wait. Asking here first
  // keeps such lines out of the log.
  if (!next || !CanSend() || !MaySend(*next) || !Issue(*next)) return;
  LogChat("ProcessChannelFileDownload: Sent Next | " + PendingSendMsgToStr(*next));
}

void TTradingRoomProtocolDecoder::ReplayPendingMessages() {
  m_Stream.Clear();  // of the numbers that the requests had
  for (PendingSendMsg& request : m_lstPendingMessages.TakeAll()) {
    Request(std::move(request.Data), request.bRemove);
  }
}

void TTradingRoomProtocolDecoder::CleanPendingRequestsFromChannel(int64_t nChannelID) {
  if (nChannelID < 0) return LogChat("CleanPendingRequestsFromChannel: ID Negativo");
  const auto isUnsent = [&](const PendingSendMsg& request) {
    const auto* const channel = request.As<ChannelRequestRec>();
    return channel && channel->nChannelID == nChannelID && !request.bSent;
  };
  for (const int64_t id : m_lstPendingMessages.IDsIf(isUnsent)) {
    const PendingSendMsg* const request = m_lstPendingMessages.Find(id);
    // Ending one request can make RequestDone send another of those collected, so each is looked
    // up again, and one that has gone out meanwhile is left alone.
    if (!request || request->bSent) continue;
    LogChat("CleanPendingRequestsFromChannel: Removed Pending Message=" + PendingSendMsgToStr(*request));
    RequestDone(id);
  }
}

void TTradingRoomProtocolDecoder::CancelFileDownloadRequest(const CancelRequestRec& request) {
  LogChat(RecordText("CancelFileDownloadRequest: ChannelID=", request.nChannelID, " MsgID=", request.nMsgID,
                     " ChannelDeleted=", request.bChannelDeleted));
  std::vector<int64_t> ended;
  // A request matches by its number, unless that is -1, by its channel and message number, or by
  // the pending number of a message. For a deleted channel the channel alone is enough, and only
  // then does the search go on past a match.
  for (PendingSendMsg& pending : m_lstPendingMessages) {
    const auto* const channel = pending.As<ChannelRequestRec>();
    const auto* const message = pending.As<ChannelNewMessageToSendRec>();
    const bool isNamed = request.nRequestID != -1 && pending.nRequestID == request.nRequestID;
    const bool isOfChannel = channel && channel->nChannelID == request.nChannelID &&
                             (request.bChannelDeleted || channel->nID == request.nMsgID);
    const bool isMessage =
        message && message->nChannelID == request.nChannelID && message->nPendingMsgID == request.nMsgID;
    if (!isNamed && !isOfChannel && !isMessage) continue;
    // A request that was already sent is only marked and stays until it ends. An unsent one
    // matched through its channel is ended after the loop, since RequestDone changes the list that
    // is being walked.
    pending.bRemove = true;
    if (!isNamed && isOfChannel && !pending.bSent) ended.push_back(pending.nRequestID);
    if (isNamed || isMessage || !request.bChannelDeleted) break;
  }
  for (const int64_t id : ended) RequestDone(id);
}

// These have no answer that anybody waits for.

void TTradingRoomProtocolDecoder::SendRequestPinnedList(const PinnedChannelsListRec& request) {
  if (!CanSend()) return;
  TFrameWriter frame = chat::Head(18, 0, NextChatRequestID());
  frame.Int64(request.nUserID).Count1(request.lstChannels.size());
  for (const int64_t channel : request.lstChannels) frame.Int64(channel);
  if (!Send(frame.Finish(kMaxCommunityFrame)))
    return LogError(m_strName + ".SendRequestPinnedList: Too many");
  Log(RecordText("SendRequestPinnedList: ", request.lstChannels.size()));
}

void TTradingRoomProtocolDecoder::SendRequestChannelMessageSingle(const ChannelMessageSingleRec& request) {
  if (!CanSend()) return;
  const int64_t id = NextChatRequestID();
  Send(chat::Head(19, 0, id).Int64(request.nChannelID).Int64(request.nChannelMessageID).Finish());
  Log(RecordText("SendRequestChannelMessageSingle: RequestID=", id, " ChannelID=", request.nChannelID,
                 " MessageID=", request.nChannelMessageID));
}

// The creation of a channel

void TTradingRoomProtocolDecoder::DisableChannelCreateTimer() {
  m_tmrCreateChannel.SetEnabled(false);
  RequestDone(m_nChannelCreateRequest);
}

void TTradingRoomProtocolDecoder::TimerChannelCreateProc() {
  m_tmrCreateChannel.SetEnabled(false);
  const PendingSendMsg* const request = m_lstPendingMessages.Find(m_nChannelCreateRequest);
  const auto* const channel = request ? request->As<ChannelCreateRequestRec>() : nullptr;
  if (!channel) return LogError(m_strName + ".TimerChannelCreateProc: Timeout");
  LogChat("TimerChannelCreateProc: Timeout | " + PendingSendMsgToStr(*request));
  if (IChatDaemon* const daemon = g_ChatDaemon) {
    daemon->ChannelCreateResult(
        {.nRequestID = request->nRequestID, .nPendingChannelID = channel->nPendingChannelID}, 0);
  }
  // Comes last, because request and channel point into the entry that RequestDone removes.
  RequestDone(request->nRequestID);
}

}  // namespace kestro
