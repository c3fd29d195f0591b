/*
 * Sends the notification centre's requests to the server and passes the answers to
 * m_HistoryManager and, while there is one, to g_NotificationCenterManager. Channel requests and
 * message actions stay in m_lstPendingMessages until RequestDone takes them out; history and
 * checksum requests have queues of their own, each with one request under way at a time. Files
 * also come one at a time, batch by batch, and gather in m_Stream. Disconnect marks the pending
 * requests as unsent, and LoggedIn sends them again. The readers take the fields in wire order and
 * check Failed() before they pass anything on.
 */
#include "community/NotificationCenterProtocolDecoderU.h"

#include <algorithm>

#include "community/INotificationCenterManager.h"
#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

namespace kestro {

using enum TChannelDownloadType;
using enum TChannelRequestType;

namespace {

// Begins each frame of this class; the caller adds the fields of its type and calls Finish. The
// types here are 1 for a channel request, 3 for a message action, 4 for checksums and 5 for
// history. They are numbered apart from the answers in ProcessAnswer, where 1 is the result of a
// request.
TFrameWriter Head(uint16_t broker, uint8_t type, int64_t requestID, int64_t channel) {
  constexpr uint8_t kToServer = 23;
  TFrameWriter frame(kToServer);
  frame.Word(broker).Byte(type).Byte(1).Int64(requestID).Int64(channel);
  return frame;
}

// What kind of file a request brings.
TChannelDownloadType DownloadTypeOf(TChannelRequestType type) {
  // Types without a case of their own come out as the small channel photo, so the caller first
  // makes sure with IsFileDownload() that the request is for a file.
  return type == crtFileDownload            ? dwtMessageFile
         : type == crtFileThumbnailDownload ? dwtMessageThumbnail
         : type == crtPhotoDownload         ? dwtChannelPhoto
                                            : dwtChannelSmallPhoto;
}

std::string ExtensionFor(TChannelDownloadType type, std::string_view name, std::string_view file) {
  constexpr size_t kSignature = 8;
  const bool isSmallImage =
      type == dwtChannelSmallPhoto || type == dwtUserSmallPhoto || type == dwtMessageThumbnail;
  // Other files keep the extension of the name the server gave; for small images the name isn't
  // used and the content decides.
  if (!isSmallImage) return ExtensionOf(name);
  // With 8 bytes or fewer there is too little to tell the image format from, so a file of exactly
  // 8 bytes still gets .dat.
  return file.size() > kSignature ? ExtensionOfImage(file) : ".dat";
}

}  // namespace

bool TNotificationCenterProtocolDecoder::PendingSendMsg::IsFileDownload() const {
  const NotificationChannelRequestRec* const channel = Channel();
  // A message action has no channel request, so Channel() is null for it and the answer is false.
  return channel &&
         (channel->ReqType == crtPhotoDownload || channel->ReqType == crtFileDownload ||
          channel->ReqType == crtFileThumbnailDownload || channel->ReqType == crtSmallPhotoDownload);
}

int64_t TNotificationCenterProtocolDecoder::PendingSendMsg::FilePosition(int64_t received) const {
  // nValue1 is where the caller wanted the file to begin, and its default of -1 counts as 0. With
  // 500 bytes received, the position is 1,500 when nValue1 is 1,000 and 500 when it is -1.
  // Channel() isn't checked, so this may be called for channel requests only.
  return received + std::max<int64_t>(Channel()->nValue1, 0);
}

std::string TNotificationCenterProtocolDecoder::PendingSendMsg::ToString() const {
  std::string text;
  if (Channel()) {
    NotificationChannelRequestRec channel = *Channel();
    // Once a later batch has been asked for, the log shows the position of that batch. The change
    // is made to a copy, because FilePosition still needs the original nValue1.
    if (nAskedFrom > 0) channel.nValue1 = FilePosition(nAskedFrom);
    text = "[ChannelRequest] | " + NotificationChannelRequestRecToStr(channel);
  } else {
    text = "[MessageAction] | " +
           NotificationMessageActionToSendRecToStr(std::get<NotificationMessageActionToSendRec>(Data));
  }
  return RecordText(text, " | RequestID=", nRequestID, " Sent=", bSent, " Remove=False");
}

TNotificationCenterProtocolDecoder::TNotificationCenterProtocolDecoder(TInfoClientProcessor& parent)
    : TCommunityDecoder(parent, "TNotificationCenterProtocolDecoder") {
  using T = TNotificationCenterProtocolDecoder;
  parent.OnRequest(WM_NOTIFICATIONCENTER_CHANNEL_REQUEST, this, &T::ChannelRequest);
  parent.OnRequest(WM_NOTIFICATIONCENTER_MESSAGE_ACTION, this, &T::ChannelMessageAction);
  parent.OnRequest<TNotificationHistoryRequest>(
      WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, [this](const TNotificationHistoryRequest& request) {
        m_HistoryManager.RequestHistory(request, false, request.bServ);
      });
  parent.OnRequest(WM_NOTIFICATIONCENTER_DOWNLOAD_FILE, &m_HistoryManager,
                   &TNotificationHistoryManager::DownloadFileRequest);
  parent.OnRequest<TNotificationPopedUpRec>(WM_NOTIFICATIONCENTER_MARK_POPEDUP,
                                            [this](const TNotificationPopedUpRec& shown) {
                                              for (const int64_t id : shown.lstMsgID)
                                                m_HistoryManager.MarkPopedUp(shown, id);
                                            });
  // The folder is emptied at each start, so nothing that has to outlast the program's run may be
  // kept in it.
  const std::string folder = GetModuleFolder() + "database/notify/temp/";
  platform::CreateFolders(folder);
  DeleteFilesInFolder(folder);
}

TNotificationCenterProtocolDecoder::~TNotificationCenterProtocolDecoder() {
  // True because the pending requests go with the object; Disconnect logs False because it keeps
  // them.
  LogNotify("Reset: ClearPending True");
}

void TNotificationCenterProtocolDecoder::LogNotify(std::string_view text) const {
  // The namespace has to be named: a plain LogNotify would find this method and call itself
  // without end.
  kestro::LogNotify(m_strName + "." + std::string(text));
}

void TNotificationCenterProtocolDecoder::LoggedIn() {
  // Goes by id and looks each request up again, so that one that has gone meanwhile is skipped. Of
  // several downloads one goes out here; Issue refuses the others while it is under way, and
  // RequestDone sends them on later.
  for (const int64_t id : m_lstPendingMessages.IDsIf([](const PendingSendMsg& one) { return !one.bSent; })) {
    if (PendingSendMsg* const request = m_lstPendingMessages.Find(id)) Issue(*request);
  }
  // These two serve the requests that were queued while nothing could be sent.
  SendNextHistory();
  SendNextChecksum();
}

void TNotificationCenterProtocolDecoder::Disconnect() {
  for (PendingSendMsg& request : m_lstPendingMessages) {
    // If this stayed true, LoggedIn would pass the request over, and a download would keep Issue
    // from sending any other.
    request.bSent = false;
    // The bytes received so far are dropped with m_Stream below, so a download starts again at its
    // first position.
    request.nAskedFrom = 0;
  }
  m_lstMsgHistoryRequests.clear();
  m_lstMsgChecksumRequests.clear();
  // No answer will come to what was under way. If this or the checksum flag stayed set,
  // SendNextHistory or SendNextChecksum would wait for it and send nothing more.
  m_pCurrentHistoryRequest.reset();
  m_bChecksumSent = false;
  m_Stream.Clear();
  m_Collected.Clear();
  LogNotify("Reset: ClearPending False");
}

// Requests

void TNotificationCenterProtocolDecoder::ChannelRequest(NotificationChannelRequestRec request) {
  const bool isFirst = request.ReqType == crtFileThumbnailDownload;  // the user waits for it
  PendingSendMsg& pending =
      m_lstPendingMessages.Add({.nRequestID = m_nLastRequestID++, .Data = std::move(request)}, isFirst);
  // Refused when there is no connection or another download is under way. The request stays in the
  // list, and LoggedIn or SendNextDownload picks it up.
  if (!Issue(pending)) LogNotify("ChannelRequest: Delayed " + pending.ToString());
}

void TNotificationCenterProtocolDecoder::ChannelMessageAction(NotificationMessageActionToSendRec action) {
  // The stored message is marked at once, before the server has confirmed it, and a refusal
  // doesn't undo this here. It has to happen before the action is moved into the list.
  if (action.Action == TNotificationMessageAction::nmaMsgRead)
    m_HistoryManager.MarkAsRead(action, action.nMsgID);
  Issue(m_lstPendingMessages.Add({.nRequestID = m_nLastRequestID++, .Data = std::move(action)}));
}

// False means that nothing was tried. True doesn't mean that the frame went out: that is in bSent.
bool TNotificationCenterProtocolDecoder::Issue(PendingSendMsg& request) {
  const auto isOtherDownload = [&](const PendingSendMsg& other) {
    // The request itself doesn't count, because ProcessChannelFileDownload issues a download that
    // is already marked as sent again to get its next batch.
    return other.bSent && other.IsFileDownload() && other.nRequestID != request.nRequestID;
  };
  if (!CanSend() || (request.IsFileDownload() && m_lstPendingMessages.FindIf(isOtherDownload))) return false;
  if (const NotificationChannelRequestRec* const channel = request.Channel()) {
    // What has arrived so far decides where to go on, so the same code serves the first batch,
    // with 0 bytes, and those that follow.
    request.nAskedFrom = std::ssize(m_Stream.Of(request.nRequestID));
    request.bSent = Send(
        Head(channel->nBrokerID, 1, request.nRequestID, channel->nChannelID)
            .Byte(static_cast<uint8_t>(channel->ReqType))
            .Int64(channel->nID)
            .Int64(request.IsFileDownload() ? request.FilePosition(request.nAskedFrom) : channel->nValue1)
            .Finish());
    LogNotify("ChannelRequest: " + request.ToString());
  } else {
    const auto& action = std::get<NotificationMessageActionToSendRec>(request.Data);
    request.bSent = Send(Head(action.nBrokerID, 3, request.nRequestID, action.nChannelID)
                             .Int64(action.nMsgID)
                             .Byte(static_cast<uint8_t>(action.Action))
                             .CutTextUTF8(action.strText)
                             .Int64(action.nValue1)
                             .Finish(kMaxCommunityFrame));
    LogNotify("ChannelMessageAction: " + request.ToString());
  }
  return true;
}

void TNotificationCenterProtocolDecoder::RequestDone(int64_t nRequestID) {
  // Negative ids belong to no pending request; checksum requests, for example, are sent with -1.
  if (nRequestID < 0) return;
  const std::optional<PendingSendMsg> request = m_lstPendingMessages.Take(nRequestID);
  LogNotify("RequestDone: " + (request ? request->ToString() : std::to_string(nRequestID)));
  // Other requests don't hold up the downloads, so there is nothing to start after them.
  if (!request || !request->IsFileDownload()) return;
  // Drops the bytes of a download that was refused midway; those of a finished one were already
  // taken when it was delivered.
  m_Stream.Take(nRequestID);
  SendNextDownload();
}

void TNotificationCenterProtocolDecoder::SendNextDownload() {
  // Takes the first one in the order of the list, which is why ChannelRequest has a say in where a
  // thumbnail request is put.
  PendingSendMsg* const next = m_lstPendingMessages.FindIf(
      [](const PendingSendMsg& request) { return !request.bSent && request.IsFileDownload(); });
  if (next && Issue(*next)) LogNotify("ProcessChannelFileDownload: [Next] | " + next->ToString());
}

void TNotificationCenterProtocolDecoder::ChannelMessageHistory(NotificationMessageHistoryRequest request) {
  m_lstMsgHistoryRequests.push_back(std::move(request));
  SendNextHistory();
}

void TNotificationCenterProtocolDecoder::SendNextHistory() {
  // One at a time, because ProcessChannelMessageHistory accepts only packets with the id of the
  // current request. The next one waits until the last packet, a refusal or a disconnection clears
  // it.
  if (m_pCurrentHistoryRequest || m_lstMsgHistoryRequests.empty() || !CanSend()) return;
  // emplace copies the front entry, so the reference stays valid after pop_front below.
  NotificationMessageHistoryRequest& request =
      m_pCurrentHistoryRequest.emplace(m_lstMsgHistoryRequests.front());
  m_lstMsgHistoryRequests.pop_front();
  // The id is given on sending, not on queueing, and replaces whatever the caller had set.
  request.nRequestID = m_nLastRequestID++;
  Send(Head(request.nBrokerID, 5, request.nRequestID, request.nChannelID)
           .Double(request.dtStart)
           .Double(request.dtEnd)
           .Integer(request.nDesiredCount)
           .Finish());
  LogNotify("SendChannelMessageHistoryRequest: " + NotificationMessageHistoryRequestToStr(request));
}

void TNotificationCenterProtocolDecoder::ChannelMessageChecksum(NotificationMessageChecksumRequest request) {
  m_lstMsgChecksumRequests.push_back(request);
  SendNextChecksum();
}

void TNotificationCenterProtocolDecoder::SendNextChecksum() {
  // Unlike a history request, the one under way stays at the front of its queue until its last
  // answer has come.
  if (m_bChecksumSent || m_lstMsgChecksumRequests.empty() || !CanSend()) return;
  const NotificationMessageChecksumRequest& request = m_lstMsgChecksumRequests.front();
  // The flag takes the result of Send, so after a failure the next call tries the same request
  // again.
  m_bChecksumSent = Send(Head(request.nBrokerID, 4, -1, request.nChannelID).Double(request.dtStart).Finish());
  LogNotify(RecordText("SendChannelMessageChecksumRequest: Channel: ", request.nChannelID,
                       " | dtStart: ", DateToLogString(request.dtStart)));
}

// Answers

void TNotificationCenterProtocolDecoder::ProcessAnswer(uint8_t type, TFields& fields) {
  using T = TNotificationCenterProtocolDecoder;
  static constexpr TAnswer<T> kAnswers[] = {
      {1, &T::ProcessRequestResult},          {6, &T::ProcessChannelList},
      {7, &T::ProcessChannelCreateResult},    {8, &T::ProcessChannelBasicInfo},
      {11, &T::ProcessChannelNewMessage},     {12, &T::ProcessChannelMessageChecksum},
      {13, &T::ProcessChannelMessageHistory}, {15, &T::ProcessChannelFileDownload}};
  CallAnswer(*this, kAnswers, type, fields);
}

std::string TNotificationCenterProtocolDecoder::SlowText(uint8_t type) const {
  return RecordText("ProcessMessage(", type, "): ");
}

void TNotificationCenterProtocolDecoder::AnswerFailed(uint8_t type, const std::exception& error) {
  LogFailure(type, error);
  Report(std::string("ProcessMessage: Exception=") + error.what());
}

void TNotificationCenterProtocolDecoder::ProcessRequestResult(TFields& fields) {
  const int64_t id = fields.GetInt64FromBuffer2();
  const auto result = ReadCode<TChatRequestResult>(fields);
  const std::string error = ReadText(fields);
  if (fields.Failed()) return;

  // Points into the pending list, so RequestDone, which removes the entry, has to come after the
  // last use of it.
  const PendingSendMsg* const request = m_lstPendingMessages.Find(id);
  const std::string text = request ? request->ToString() : "";
  if (!error.empty()) {
    ShowToDeveloper("(DEV) Notification RequestResult", request ? error + " : " + text : error);
    LogError("NotificationCenterError : " + error + " : " + (request ? text : "Mensagem não encontrada"));
  }
  // Holds a copy, because the history request it may come from is reset a few lines below.
  std::optional<NotificationChannelIdentifier> channel;
  if (request && request->Channel()) channel = *request->Channel();
  const bool isHistory = m_pCurrentHistoryRequest && m_pCurrentHistoryRequest->nRequestID == id;
  if (isHistory) {
    channel = *m_pCurrentHistoryRequest;
    m_pCurrentHistoryRequest.reset();
    // Packets collected before the refusal would otherwise stay behind under this id.
    m_Collected.Forget(id);
  }
  // -1 is the default of a request that names no channel, so there is none to give up.
  if (result == TChatRequestResult::InvalidChannel && channel && channel->nChannelID >= 0) {
    m_HistoryManager.InvalidChannel(*channel);
    if (INotificationCenterManager* const manager = g_NotificationCenterManager)
      manager->ChannelInvalid(*channel);
  }
  LogNotify(RecordText("ProcessRequestResult: ", request ? text : std::to_string(id), " | ",
                       CodeToName(result), " | ", error));
  if (result != TChatRequestResult::Success) {
    SendStatistic(TStatisticType::stNotificationRequestFail, CodeToName(result),
                  !request             ? ""
                  : request->Channel() ? "pmtChannelRequest"
                                       : "pmtChannelMessageAction",
                  error);
    // A refused download ends like a finished one, with a result that has bCanceled set, so that
    // the receiver learns that no file will come.
    if (request && request->IsFileDownload()) {
      const NotificationChannelRequestRec& file = *request->Channel();
      // Takes the broker and the channel from the request; the other fields keep their defaults
      // until they are set below.
      NotificationFileDownloadResultRec refused{file};
      refused.nMsgID = file.nID;
      refused.DownloadType = DownloadTypeOf(file.ReqType);
      refused.bCanceled = true;
      Deliver(std::move(refused));
    }
  }
  RequestDone(id);
  // The current request was cleared above, so the next one in the queue can go out.
  if (isHistory) SendNextHistory();
}

void TNotificationCenterProtocolDecoder::ProcessChannelList(TFields& fields) {
  const bool last = ReadFlag(fields);
  const int64_t user = fields.GetInt64FromBuffer2();
  std::vector<int64_t> part = ReadIDs(fields, fields.GetSimpleWordFromBuffer());
  const uint16_t broker = fields.GetSimpleWordFromBuffer();
  if (fields.Failed()) return;
  // The answer has no request id, so its parts are gathered by broker. The list comes out with the
  // last part; until then there is nothing to pass on.
  auto channels = m_Collected.Add<int64_t>({broker}, last, std::move(part));
  if (!channels) return;
  LogNotify(
      RecordText("ProcessChannelList: Broker: ", broker, " ChannelCount: ", channels->size(), " | ", user));
  if (INotificationCenterManager* const manager = g_NotificationCenterManager)
    manager->ChannelList(broker, user, std::move(*channels));
}

void TNotificationCenterProtocolDecoder::ProcessChannelCreateResult(TFields& fields) {
  ChannelCreateResultRec result;
  result.nRequestID = fields.GetInt64FromBuffer2();
  result.nChannelID = fields.GetInt64FromBuffer2();
  result.bResult = ReadFlag(fields);
  result.strMessage = ReadText(fields);
  if (fields.Failed()) return;
  const PendingSendMsg* const request = m_lstPendingMessages.Find(result.nRequestID);
  // Gives the nID of the request back to the manager beside the server's channel id, so that the
  // two can be matched. It stays at its default when the request isn't pending.
  if (request && request->Channel()) result.nPendingChannelID = request->Channel()->nID;
  if (INotificationCenterManager* const manager = g_NotificationCenterManager)
    manager->ChannelCreateResult(result);
  LogNotify("ProcessChannelCreateResult: " +
            (request ? request->ToString()
                     : RecordText("Channel: ", result.nChannelID, " | Request: ", result.nRequestID)));
  // Comes last, because it removes the entry that request points to.
  RequestDone(result.nRequestID);
}

void TNotificationCenterProtocolDecoder::ProcessChannelBasicInfo(TFields& fields) {
  NotificationChannelBasicInfoRec channel;
  const int64_t id = ReadChannelBasics(fields, channel);
  channel.nBrokerID = fields.GetSimpleWordFromBuffer();
  if (fields.Failed()) return;
  if (INotificationCenterManager* const manager = g_NotificationCenterManager)
    manager->ChannelBasicInfo(channel);
  LogNotify(RecordText("ProcessChannelBasicInfo: ", channel.ToString(), " | Request: ", id));
  RequestDone(id);
}

// Neither a link nor its title is shown without the other.
void TNotificationCenterProtocolDecoder::ReadLink(TFields& fields, NotificationMessageRec& message,
                                                  std::string_view operation) const {
  // Both are read before either is checked, so that the fields after them are found in the right
  // place even when a text is refused. They are views into the frame; the assignments below make
  // the copies.
  const std::string_view link = fields.GetBytes(fields.GetSimpleWordFromBuffer()),
                         title = fields.GetBytes(fields.GetSimpleWordFromBuffer());
  if (!IsUtf8(link) || !IsUtf8(title)) {
    return LogError(
        RecordText(m_strName, ".", operation, " : InvalidLink Error=The text is not well-formed UTF-8"));
  }
  message.strLink = link;
  message.strLinkTitle = title;
}

void TNotificationCenterProtocolDecoder::ProcessChannelNewMessage(TFields& fields) {
  NotificationChannelIdentifier channel{.nChannelID = fields.GetInt64FromBuffer2()};
  NotificationMessageRec message;
  message.nMsgID = fields.GetInt64FromBuffer2();
  message.nAuthorID = fields.GetInt64FromBuffer2();
  message.nRequestID = fields.GetInt64FromBuffer2();
  message.dtDate = fields.GetDateTimeFromBuffer();
  message.MsgType = ReadCode<TNotificationMessageType>(fields);
  message.strTitle = ReadText(fields);
  message.strText = ReadText(fields);
  message.dtSent = fields.GetDateTimeFromBuffer();
  message.dtRead = fields.GetDateTimeFromBuffer();
  message.strFileName = ReadText(fields);
  message.nFileSize = fields.GetInt64FromBuffer2();
  ReadLink(fields, message, "ProcessChannelNewMessage");
  // The broker may be absent at the end of the frame. It then stays 0 instead of turning the whole
  // message into a failed read.
  if (fields.RemainingSize() >= 2) channel.nBrokerID = fields.GetSimpleWordFromBuffer();
  if (fields.Failed()) return;
  // The server sends a date of 0 for a message that hasn't been read.
  message.bIsRead = message.dtRead != 0;
  LogNotify(RecordText("ProcessChannelNewMessage: ", channel.ToString(), " | Msg: ",
                       NotificationMessageRecToStr(message), " | MsgType: ", CodeToName(message.MsgType)));
  RequestDone(message.nRequestID);
  m_HistoryManager.MessageReceived(channel, std::move(message));
}

void TNotificationCenterProtocolDecoder::ProcessChannelMessageChecksum(TFields& fields) {
  NotificationChannelIdentifier channel{.nChannelID = fields.GetInt64FromBuffer2()};
  const bool last = ReadFlag(fields);
  const int64_t id = fields.GetInt64FromBuffer2();
  std::vector<NotificationMessageChecksumRec> part;
  for (uint16_t count = fields.GetSimpleWordFromBuffer(); count > 0 && !fields.Failed(); --count) {
    const TDateTime day = fields.GetDateTimeFromBuffer();
    // The cast keeps the bits of the signed number, so -1 becomes 4,294,967,295.
    part.push_back({day, static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer())});
  }
  channel.nBrokerID = fields.GetSimpleWordFromBuffer();
  if (fields.Failed()) return;
  // Gathered by channel, as checksum requests go out without an id of their own.
  const auto days =
      m_Collected.Add<NotificationMessageChecksumRec>({channel.nChannelID}, last, std::move(part));
  if (!days) return;
  LogNotify(RecordText("ProcessChannelMessageChecksum: ", channel.ToString(),
                       " | ChecksumCount: ", days->size(), " | Request: ", id));
  // While the flag is set, the front entry is the request that was sent. Without the check, an
  // answer that comes after a disconnection could call pop_front on an empty queue.
  if (m_bChecksumSent) m_lstMsgChecksumRequests.pop_front();
  // Has to be cleared before SendNextChecksum, which would otherwise return at once.
  m_bChecksumSent = false;
  m_HistoryManager.CompareChecksum(channel, *days);
  SendNextChecksum();
  RequestDone(id);
}

void TNotificationCenterProtocolDecoder::ProcessChannelMessageHistory(TFields& fields) {
  NotificationChannelIdentifier channel{.nChannelID = fields.GetInt64FromBuffer2()};
  const bool last = ReadFlag(fields);
  const int64_t id = fields.GetInt64FromBuffer2();
  std::vector<NotificationMessageRec> part;
  for (uint16_t count = fields.GetSimpleWordFromBuffer(); count > 0 && !fields.Failed(); --count) {
    NotificationMessageRec& message = part.emplace_back();
    message.nMsgID = fields.GetInt64FromBuffer2();
    message.nAuthorID = fields.GetInt64FromBuffer2();
    message.dtDate = fields.GetDateTimeFromBuffer();
    message.MsgType = ReadCode<TNotificationMessageType>(fields);
    message.dtSent = fields.GetDateTimeFromBuffer();
    message.dtRead = fields.GetDateTimeFromBuffer();
    message.strTitle = ReadText(fields);
    message.strText = ReadText(fields);
    message.strFileName = ReadText(fields);
    message.nFileSize = fields.GetInt64FromBuffer2();
    ReadLink(fields, message, "ProcessChannelMessageHistory");
    // All messages of a packet get the id of the request, which the packet carries once, before
    // them.
    message.nRequestID = id;
    message.bIsRead = message.dtRead != 0;
  }
  if (fields.Failed()) return;
  // Packets for a request that is no longer current, for example after a disconnection, are
  // dropped, and the last of them is logged. The broker is read here just to name the channel in
  // that entry.
  if (!m_pCurrentHistoryRequest || m_pCurrentHistoryRequest->nRequestID != id) {
    channel.nBrokerID = fields.GetSimpleWordFromBuffer();
    if (last) {
      LogError(RecordText(m_strName, ".ProcessChannelMessageHistory: Last Packet | No History | ",
                          channel.ToString()));
    }
    return;
  }
  // A copy, because the current request is reset before the messages are handed over.
  const NotificationMessageHistoryRequest request = *m_pCurrentHistoryRequest;
  for (const NotificationMessageRec& message : part) {
    if (message.nMsgID >= 0) continue;
    LogError(RecordText(m_strName, ".ProcessChannelMessageHistory: ID < 0 ", message.nMsgID, " ",
                        message.strText, " ", request.ToString()));
  }
  // Messages with a negative id have been logged above and are left out of the history and of the
  // count.
  std::erase_if(part, [](const NotificationMessageRec& message) { return message.nMsgID < 0; });
  const std::string what =
      RecordText(request.bChecksumRequest ? "Checksum" : "Normal", " History | ", request.ToString());
  // Must be asked before Add, which would make the answer yes for the first packet too.
  if (!m_Collected.HasBegun<NotificationMessageRec>({id}))
    LogNotify("ProcessChannelMessageHistory: First Packet | " + what);
  auto messages = m_Collected.Add<NotificationMessageRec>({id}, last, std::move(part));
  if (!messages) return;

  LogNotify(
      RecordText("ProcessChannelMessageHistory: Last Packet | ", what, " | Messages: ", messages->size()));
  // Cleared before the hand-over, so that a request made during it isn't held back.
  m_pCurrentHistoryRequest.reset();
  // The request, not the packet, tells which broker, channel and span the messages belong to.
  if (request.bChecksumRequest) {
    m_HistoryManager.ReplaceHistory(request, std::move(*messages));
  } else {
    m_HistoryManager.AddHistory(request, std::move(*messages));
  }
  // History requests aren't in the pending list, so this just logs the id.
  RequestDone(id);
  SendNextHistory();
}

// Files

void TNotificationCenterProtocolDecoder::Deliver(NotificationFileDownloadResultRec result) {
  INotificationCenterManager* const manager = g_NotificationCenterManager;
  // Files of messages go to the history manager even when there is no notification centre manager.
  // Channel photos need one and are dropped without it, as are types that neither branch names.
  if (result.DownloadType == dwtMessageFile || result.DownloadType == dwtMessageThumbnail) {
    m_HistoryManager.DownloadMessageFile(std::move(result));
  } else if (manager &&
             (result.DownloadType == dwtChannelPhoto || result.DownloadType == dwtChannelSmallPhoto)) {
    manager->FileDownloadResult(std::move(result));
  }
}

void TNotificationCenterProtocolDecoder::ProcessChannelFileDownload(TFields& fields) {
  const int64_t id = fields.GetInt64FromBuffer2();
  NotificationFileDownloadResultRec result;
  result.DownloadType = ReadCode<TChannelDownloadType>(fields);
  // One id on the wire fills both fields.
  result.nChannelID = result.nUserID = fields.GetInt64FromBuffer2();
  result.nMsgID = fields.GetInt64FromBuffer2();
  const int64_t size = fields.GetInt64FromBuffer2();
  const std::string name = ReadText(fields);
  const bool partComplete = ReadFlag(fields);
  const std::string_view part = fields.GetBytes(fields.GetSimpleWordFromBuffer());
  const bool doneFlag = ReadFlag(fields);
  result.nBrokerID = fields.GetSimpleWordFromBuffer();
  PendingSendMsg* const request = m_lstPendingMessages.Find(id);
  // Packets that still come after a download has ended find no request and are ignored.
  if (fields.Failed() || !request || !request->IsFileDownload()) return;
  const NotificationChannelRequestRec& channel = *request->Channel();
  // The server may call a thumbnail an ordinary message file, so what was asked for decides.
  // ExtensionFor and Deliver below rely on the corrected type.
  if (result.DownloadType == dwtMessageFile && channel.ReqType == crtFileThumbnailDownload)
    result.DownloadType = dwtMessageThumbnail;

  // When the stream doesn't take the bytes, the download ends here as canceled.
  result.bCanceled = !m_Stream.Add(id, part);
  // Taken after Add, since a growing buffer can move. The view ends with Take below, so the
  // extension has to be found before that.
  const std::string_view file = m_Stream.Of(id);
  // Counted from the start of the file and not from the position first asked for, so that it can
  // be compared with size: from byte 1,000 on, 500 bytes received make 1,500.
  const int64_t received = request->FilePosition(std::ssize(file));
  const auto log = [&](std::string_view step, const std::string& kind, const std::string& batch) {
    LogNotify(RecordText("ProcessChannelFileDownload: ", step, " | ServerFileName=\"", name, "\"", kind,
                         " FileSize=", size, batch, " Downloaded=", received, " | ", request->ToString()));
  };
  log("[Batch]", "", RecordText(" Batch=", part.size()));
  // Kept for the last log entry, because result has been moved away by then.
  const TChannelDownloadType type = result.DownloadType;
  // Ends on the server's flag, on a stream that takes no more, or when a completed batch reaches
  // the size. A size of 0 can't tell the end, so the flag alone decides then.
  const bool done = doneFlag || result.bCanceled || (partComplete && size > 0 && received >= size);
  if (done) {
    // Also set for a canceled download: 100 means that no more will come, and bCanceled tells how
    // it ended.
    result.nProgress = 100;
    result.strFileExtension = ExtensionFor(result.DownloadType, name, file);
    result.FileMemory = m_Stream.Take(id);
  } else if (size > 0) {
    if (received >= size) {
      LogError(m_strName + ".ProcessChannelFileDownload: [ProgressOverflow] | " + request->ToString());
    }
    // Held at 99, since 100 is kept for the end: 500 of 1,500 bytes give 33, and 1,495 give 99.
    result.nProgress =
        static_cast<int32_t>(std::min(static_cast<double>(received) * 100 / static_cast<double>(size), 99.0));
  }
  // The receiver hears of each packet, but FileMemory is filled only in the last one.
  Deliver(std::move(result));
  if (done) {
    log("[Done]", "", "");
    // Starts the next download and removes this request, so it has to follow the log entry, which
    // still reads it.
    RequestDone(id);
  } else if (partComplete) {
    log("[Waiting]", " DownloadType=" + CodeToName(type), "");
    // Asks for the next batch from the position reached. bSent is still set from the batch before,
    // so no other download has gone out in between.
    Issue(*request);
  }
}

}  // namespace kestro
