/*
 * Fetches stored messages and checksums from the chat server, and the lists of who read or liked a
 * message. Messages and checksums have a queue each, and SendNextQueuedRequest lets at most one
 * request of each sort be current, with messages going first. An answer arrives in parts; when the
 * last is in, the result is posted, the request is taken out and the next one is sent. Timers keep
 * a silent server from blocking the queues. Readers and reactions bypass the queues and are
 * matched with m_lstPendingMessages by id.
 */
#include <algorithm>

#include "community/ChatReceivers.h"
#include "community/TradingRoomProtocolDecoderU.h"
#include "core/KestroDateUtils.h"
#include "info/InfoClientProcessorU.h"
#include "records/RecordText.h"

// Messages of a period and their checksums, which are asked for one after the other; who read them, and who
// liked them.
namespace kestro {
namespace {

constexpr uint32_t kHistoryLimit = 20, kChecksumLimit = 90;  // seconds without an answer or its next part
// A fifth of a second; a first packet that takes longer is logged as a slow download.
constexpr int64_t kSlowAnswer = 200'000'000;                 // ns

std::string ChecksumText(const ChannelMessageChecksumRequest& request) {
  return RecordText("Checksum Request | Channel: ", request.nChannelID, " / ", DateTimeToStr(request.dtStart),
                    " / Request: ", request.nRequestID);
}

std::unique_ptr<TChannelMessageHistory> MakeHistory(int64_t channel) {
  return std::make_unique<TChannelMessageHistory>(channel, -1, TChannelMessageHistory::TPlace::Memory);
}

// Sends a history that exists but has no messages. That differs from the null history which a
// checksum request gets after a timeout.
void PostEmptyHistory(const ChannelMessageHistoryRequest& request) {
  chat::PostToDaemon(WM_CHANNELMANAGER_CHANNEL_MESSAGE_HISTORY,
                     TChannelMessageHistoryResult{request, MakeHistory(request.nChannelID)});
}

// Finds the first entry with this id, moves it out and erases it, in that order because erase
// destroys the element. An unknown id gives nullopt and leaves the list as it was.
template <class List>
auto TakeByID(List& list, int64_t id) -> std::optional<typename List::value_type> {
  const auto found = std::ranges::find_if(list, [id](const auto& one) { return one.nRequestID == id; });
  if (found == list.end()) return std::nullopt;
  std::optional<typename List::value_type> taken(std::move(*found));
  list.erase(found);
  return taken;
}

}  // namespace

// Requests

void TTradingRoomProtocolDecoder::ChannelMessageHistory(const ChannelMessageHistoryRequest& request) {
  m_lstMsgHistoryRequests.push_back(request);
  LogChat(RecordText("ChannelMessageHistory: Added request ", ChannelMessageHistoryRequestToStr(request),
                     " | Total: ", m_lstMsgHistoryRequests.size()));
  SendNextQueuedRequest();
}

void TTradingRoomProtocolDecoder::ChannelMessageChecksum(const ChannelMessageChecksumRequest& request) {
  LogChat("ChannelMessageChecksum: Added " + ChecksumText(request));
  m_lstMsgChecksumRequests.push_back(request);
  SendNextQueuedRequest();
}

void TTradingRoomProtocolDecoder::SendNextQueuedRequest() {
  // A current history request holds back both queues. The reverse isn't so: messages may be asked
  // for while a checksum request is still open.
  if (m_pCurrentHistoryRequest) return;
  if (!m_lstMsgHistoryRequests.empty()) {
    // The reference points into the current request, not into the queue, so it outlives pop_front.
    ChannelMessageHistoryRequest& request = m_pCurrentHistoryRequest.emplace(
        TChannelMessageHistoryResult{m_lstMsgHistoryRequests.front(), nullptr});
    m_lstMsgHistoryRequests.pop_front();
    Send(chat::Head(12, 0, request.nRequestID)
             .Int64(request.nChannelID)
             .Double(request.dtStart)
             .Double(request.dtEnd)
             .Integer(request.nDesiredCount)
             .Finish());
    // The result of Send isn't looked at. If the request didn't get through, the countdown below
    // ends the wait.
    request.dtRequest = HighResNowNs();
    LogChat("SendChannelMessageHistoryRequest: " + ChannelMessageHistoryRequestToStr(request));
    return StartCountdown(m_tmrHistory, kHistoryLimit);
  }
  if (m_lstMsgChecksumRequests.empty() || m_bChecksumSent) return;
  const ChannelMessageChecksumRequest& request = m_lstMsgChecksumRequests.front();
  // Unlike a history request this one stays in its queue while it is open. The flag marks the
  // front entry as sent and stops a second request until TakeChecksumRequest clears it.
  m_bChecksumSent = true;
  StartCountdown(m_tmrChecksum, kChecksumLimit);
  Send(chat::Head(11, 0, request.nRequestID).Int64(request.nChannelID).Double(request.dtStart).Finish());
  LogChat("SendChannelMessageChecksumRequest: " + ChecksumText(request));
}

// Whoever asked gets on without an answer; a late one is still welcome.
void TTradingRoomProtocolDecoder::TimerHistoryProc() {
  m_tmrHistory.SetEnabled(false);
  if (m_pCurrentHistoryRequest) {
    TChannelMessageHistoryResult& request = *m_pCurrentHistoryRequest;
    LogChat("TimerHistoryProc: Timeout | " + ChannelMessageHistoryRequestToStr(request));
    // Whoever compares checksums gets null and the request is gone, so late packets for it find
    // nothing.
    if (request.bChecksumRequest) {
      chat::PostToDaemon(WM_CHANNELMANAGER_CHANNEL_MESSAGE_HISTORY,
                         TChannelMessageHistoryResult{request, nullptr});
      m_pCurrentHistoryRequest.reset();
    } else {
      // Posted before SetAside, which empties the variable that request refers to. Messages
      // received so far stay with the request that is set aside, and later parts are added to
      // them.
      PostEmptyHistory(request);
      SetAside();
    }
  }
  SendNextQueuedRequest();
}

void TTradingRoomProtocolDecoder::TimerChecksumProc() {
  m_tmrChecksum.SetEnabled(false);
  if (m_bChecksumSent && !m_lstMsgChecksumRequests.empty()) {
    // A copy, because TakeChecksumRequest erases the entry while its id is still in use. Taking it
    // also clears m_bChecksumSent, without which no further checksum request would go out.
    const ChannelMessageChecksumRequest request = m_lstMsgChecksumRequests.front();
    LogChat("TimerChecksumProc: Timeout | " + ChecksumText(request));
    RequestDone(request.nRequestID);
    TakeChecksumRequest(request.nRequestID);
  }
  SendNextQueuedRequest();
}

void TTradingRoomProtocolDecoder::SetAside() {
  // Needs a current request; both callers check that first. The reset is necessary because an
  // optional that was moved from still counts as filled, and SendNextQueuedRequest would then
  // refuse to send.
  LogChat("AddToTimeoutedList: " + ChannelMessageHistoryRequestToStr(*m_pCurrentHistoryRequest));
  m_lstTimeoutedRequests.push_back(std::move(*m_pCurrentHistoryRequest));
  m_pCurrentHistoryRequest.reset();
}

// A late answer belongs to a request that was set aside.
void TTradingRoomProtocolDecoder::MakeCurrent(int64_t nRequestID) {
  // Three cases: the request is current already, it is unknown and nothing changes, or it was set
  // aside and comes back. If 7 is current when a late packet for 5 arrives, 7 is set aside and 5
  // takes its place; a packet for 7 swaps them back.
  if (m_pCurrentHistoryRequest && m_pCurrentHistoryRequest->nRequestID == nRequestID) return;
  auto late = TakeByID(m_lstTimeoutedRequests, nRequestID);
  if (!late) return;
  if (m_pCurrentHistoryRequest) SetAside();
  m_pCurrentHistoryRequest = std::move(late);
  LogChat("ProcessChannelMessageHistory: Receiving timeouted request | " +
          ChannelMessageHistoryRequestToStr(*m_pCurrentHistoryRequest));
}

std::optional<TChannelMessageHistoryResult> TTradingRoomProtocolDecoder::TakeHistoryRequest(
    int64_t nRequestID) {
  // Looks in the three places where a request can be: current, still queued, or set aside. The
  // timer belongs to the current one and is stopped just for that.
  if (m_pCurrentHistoryRequest && m_pCurrentHistoryRequest->nRequestID == nRequestID) {
    m_tmrHistory.SetEnabled(false);
    return std::exchange(m_pCurrentHistoryRequest, std::nullopt);
  }
  // Not sent yet, so there is no history to hand over and the pointer is null.
  if (const auto queued = TakeByID(m_lstMsgHistoryRequests, nRequestID))
    return TChannelMessageHistoryResult{*queued, nullptr};
  return TakeByID(m_lstTimeoutedRequests, nRequestID);
}

std::optional<ChannelMessageChecksumRequest> TTradingRoomProtocolDecoder::TakeChecksumRequest(
    int64_t nRequestID) {
  // Must be known before TakeByID, since erasing the entry puts another one in front. Just the
  // front entry can be open, so removing one further back leaves the flag, the timer and the
  // collected parts alone.
  const bool isFirst =
      !m_lstMsgChecksumRequests.empty() && m_lstMsgChecksumRequests.front().nRequestID == nRequestID;
  const auto request = TakeByID(m_lstMsgChecksumRequests, nRequestID);
  if (request && isFirst) {
    m_bChecksumSent = false;
    m_tmrChecksum.SetEnabled(false);
    m_Collected.Forget(nRequestID);
  }
  return request;
}

// Answers

void TTradingRoomProtocolDecoder::ProcessChannelMessageHistory(TFields& fields) {
  const int64_t channel = fields.GetInt64FromBuffer2();
  const bool last = ReadFlag(fields);
  const int64_t id = fields.GetInt64FromBuffer2();
  std::vector<TChannelMessage> messages;
  while (HasMore(fields)) {
    // A word stands before each message. Its value isn't used, but it has to be read to get to the
    // message.
    fields.GetSimpleWordFromBuffer();
    messages.push_back(ReadChannelMessage(fields));
  }
  if (fields.Failed()) return;

  MakeCurrent(id);
  const bool isCurrent = m_pCurrentHistoryRequest && m_pCurrentHistoryRequest->nRequestID == id;
  // Nobody waits for these messages. Earlier parts are ignored, and the last one closes the
  // request.
  if (!isCurrent) {
    if (!last) return;
    RequestDone(id);
    return LogChat(RecordText(
        "ProcessChannelMessageHistory: Last Packet | No History | Channel: ", channel, " | Request: ",
        m_pCurrentHistoryRequest ? ChannelMessageHistoryRequestToStr(*m_pCurrentHistoryRequest) : "nil"));
  }
  TChannelMessageHistoryResult& request = *m_pCurrentHistoryRequest;
  const std::string kind = request.bChecksumRequest ? "Checksum History" : "Normal History";
  // A null history marks the first packet. For a request that was set aside before its first
  // packet, the time measured here includes the whole wait.
  if (!request.lstHistory) {
    request.dtRequest = HighResNowNs() - request.dtRequest;
    if (request.dtRequest > kSlowAnswer)
      LogServerDownload(m_strName + ".ProcessChannelMessageHistory : ", request.dtRequest);
    LogChat(RecordText("ProcessChannelMessageHistory: First Packet | ", kind,
                       " | Channel: ", request.nChannelID));
    request.lstHistory = MakeHistory(channel);
  }
  for (TChannelMessage& message : messages) {
    // Ids start at 0, and -1 stands for no message, so an entry without a valid id is logged and
    // left out.
    if (message.nMsgID >= 0) {
      request.lstHistory->lstMessages.push_back(std::move(message));
    } else {
      LogError(RecordText(m_strName, ".ProcessChannelMessageHistory: ID < 0 ", message.nMsgID, " ",
                          message.Text(), " Channel:", channel));
    }
  }
  // Starts the 20 seconds afresh with each part, so the limit applies to the gap between parts and
  // not to the whole answer.
  if (!last) return StartCountdown(m_tmrHistory, kHistoryLimit);

  RequestDone(id);
  LogChat(RecordText("ProcessChannelMessageHistory: Last Packet | ", kind, " | Channel: ", channel,
                     " | Messages: ", request.lstHistory->lstMessages.size()));
  // Can't be empty here, as the id was found to be the current one. The log line above comes first
  // because request is no longer valid after this.
  chat::PostToDaemon(WM_CHANNELMANAGER_CHANNEL_MESSAGE_HISTORY, std::move(*TakeHistoryRequest(id)));
  SendNextQueuedRequest();
}

void TTradingRoomProtocolDecoder::ProcessChannelMessageChecksum(TFields& fields) {
  const int64_t channel = fields.GetInt64FromBuffer2();
  const bool last = ReadFlag(fields);
  const int64_t id = fields.GetInt64FromBuffer2();
  std::vector<MessageChecksumEntry> part;
  while (HasMore(fields)) {
    const int64_t message = fields.GetInt64FromBuffer2();
    part.push_back({channel, message, static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer())});
  }
  if (fields.Failed()) return;
  // Parts are gathered under the request id, and nothing comes back until the last one. Until then
  // the 90 seconds start again with each part.
  auto checksums = m_Collected.Add<MessageChecksumEntry>({id}, last, std::move(part));
  if (!checksums) return StartCountdown(m_tmrChecksum, kChecksumLimit);

  LogChat(RecordText("ProcessChannelMessageChecksum: Channel: ", channel,
                     " | ChecksumCount: ", checksums->size(), " | Request: ", id));
  chat::PostToDaemon(WM_CHANNELMANAGER_CHANNEL_MESSAGE_CHECKSUM, std::move(*checksums), channel);
  // Has to precede the call below, which sends no checksum request while m_bChecksumSent is set.
  TakeChecksumRequest(id);
  SendNextQueuedRequest();
  RequestDone(id);
}

void TTradingRoomProtocolDecoder::ProcessChannelMessageReactionList(TFields& fields) {
  const int64_t channel = fields.GetInt64FromBuffer2();
  const bool last = ReadFlag(fields);
  const int64_t id = fields.GetInt64FromBuffer2();
  std::vector<int64_t> part = ReadIDs(fields);
  if (fields.Failed()) return;
  // The second part of the key keeps these users apart from lists that are gathered under an id
  // alone.
  auto users = m_Collected.Add<int64_t>({id, "Reactions"}, last, std::move(part));
  if (!users) return;

  const PendingSendMsg* const pending = m_lstPendingMessages.Find(id);
  // The answer names neither the message nor the reaction, so both come from the waiting request.
  // Without it the list is logged and dropped.
  const auto* const request = pending ? pending->As<ChannelRequestRec>() : nullptr;
  if (!request) {
    LogChat(RecordText("ProcessChannelMessageReactionList: Channel: ", channel, " | Request: ", id));
  } else if (chat::DaemonThread() == 0) {
    LogChat("ProcessChannelMessageReactionList: g_ChatDaemon Invalid");
  } else {
    // The mask takes the low byte for the name: 258 & 0xFF is 2, ratHeart. The posted record keeps
    // the full value.
    LogChat(RecordText("ProcessChannelMessageReactionList: Channel: ", channel, " | MsgID: ", request->nID,
                       " | ", CodeToName(static_cast<TReactionType>(request->nValue1 & 0xFF)), ": ",
                       users->size(), " users | Request: ", id));
    chat::PostToDaemon(WM_CHANNELMANAGER_CHANNEL_REACTION_LIST,
                       MessageReactionListRec{channel, request->nID, request->nValue1, std::move(*users)});
  }
  RequestDone(id);
}

void TTradingRoomProtocolDecoder::ProcessChannelMessageReadList(TFields& fields) {
  const int64_t channel = fields.GetInt64FromBuffer2();
  const bool last = ReadFlag(fields);
  const int64_t id = fields.GetInt64FromBuffer2();
  std::vector<TReadReceipt> part;
  while (HasMore(fields)) {
    // emplace_back returns the new receipt, and the loop fills its three values in wire order. An
    // entry that is cut short makes Failed true, and the whole packet is dropped.
    for (int64_t& value : part.emplace_back().arValues) value = fields.GetInt64FromBuffer2();
  }
  if (fields.Failed()) return;
  auto reads = m_Collected.Add<TReadReceipt>({id}, last, std::move(part));
  if (!reads) return;

  const PendingSendMsg* const pending = m_lstPendingMessages.Find(id);
  LogChat("ProcessChannelMessageReadList: " +
          (pending ? PendingSendMsgToStr(*pending) : RecordText("Channel: ", channel, " | Request: ", id)));
  // Goes to the channel window, while reactions go to the daemon.
  if (const auto* const request = pending ? pending->As<ChannelRequestRec>() : nullptr) {
    chat::PostToWindow(chat::ChannelWindow(), WM_CHANNELMANAGER_CHANNEL_READ_LIST,
                       MessageReadListRec{channel, request->nID, std::move(*reads)});
  }
  RequestDone(id);
}

}  // namespace kestro
