/*
 * Builds the frames that ask for, steer and query replays and their rooms, and decodes the answers
 * into records posted to g_ReplayManagerHandle; exchange descriptions go to the exchange manager
 * instead. ProcessMessage picks out its own message IDs and leaves the others to the base class. A
 * request that cannot be sent waits in m_lstPendingRequest until StartDataRequest. Once sent, it
 * stays in m_lstWaitingRequest until a status settles it, a refusal removes it or the timer gives
 * up on it. When a replay is ready, the manager gets a translation from the server's asset name to
 * the requested one.
 */
#include "marketdata/LumeranReplayClientProcessorU.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/ComponentStatisticWriterU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "logging/ExceptionObjectU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/ReplayManagerHandle.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

// The values are IDs on the wire. GetHandlerName repeats this set, so a new ID has to be added
// there and in the switch of ProcessMessage.
enum TReplayMessage : uint8_t {
  MsgReplayRequestResult = 70,
  MsgReplayActionResult = 71,
  MsgReplayStatusResult = 72,
  MsgExchangeInfo = 74,
  MsgReplayRoomResult = 79,
};

// These go out as the byte after the length, 0 for a request and 1 for an action, so their order
// is part of the protocol.
enum TRoomRequest : uint8_t { RoomRequest, RoomAction };
// Numbered from 0 to 5 by position and compared with a byte from the server: a new kind put in the
// middle would shift the meaning of those after it.
enum TRoomResult : uint8_t { RequestResult, ActionResult, RoomList, ClientList, AssetList, RoomStatus };

// A frame that is shorter than its fields say tells nothing.
template <class T>
void PostToManager(const TProtocolFieldDecoder& fields, uint32_t message, T record) {
  // The decoder is asked once, after the reads, so callers can fill a whole record without
  // checking each field.
  if (fields.Failed()) return LogError("TLumeranReplayClientProcessor.PostToManager : Bad frame");
  SafePostMessage(g_ReplayManagerHandle, message, std::make_unique<T>(std::move(record)));
}

// Adds the items of one part, and posts the list after the last.
template <class T, class Read>
void ReceiveList(TProtocolFieldDecoder& fields, std::vector<T>& list, uint32_t message, Read&& read) {
  // The flag comes before the items but is used after them, because the last part may carry items
  // of its own. With parts of 3, 3 and 2 items, the list grows to 8 and is posted once.
  const bool last = fields.GetByteFromBuffer() != 0;
  while (fields.RemainingSize() > 0) {
    T item = read();
    // An item read past the end of the frame is half empty and must not enter the list.
    if (fields.Failed()) break;
    list.push_back(std::move(item));
  }
  // The exchange empties the member before posting, so the next list starts from nothing. This
  // holds for a bad last part too: PostToManager then logs the error and the collected items are
  // gone.
  if (last) PostToManager(fields, message, std::exchange(list, {}));
}

// Reads one asset in wire order, which is not the order of the record: the second ticker serves
// both the reference and the translated asset, and the second exchange both the translated and the
// original one. Moving a line moves the reads and shifts the fields that follow.
ReplayRoomAssetItem ReadRoomAsset(TProtocolFieldDecoder& fields) {
  ReplayRoomAssetItem item;
  item.OriginalAssetID.strTicker = fields.GetStringFromBuffer();
  item.RefAssetID.nBolsa = fields.GetByteFromBuffer();
  item.TranslatedAssetID.strTicker = item.RefAssetID.strTicker = fields.GetStringFromBuffer();
  item.TranslatedAssetID.nBolsa = item.OriginalAssetID.nBolsa = fields.GetByteFromBuffer();
  int64_t date = 0;
  // Keeps the day and drops the time, which is the fraction of the value: 45000.75 becomes 45000.
  item.dtReplayDate = std::trunc(fields.GetDateFromBuffer(0, date));
  item.nReplayID = fields.GetIntegerFromBuffer();
  item.Status = TReplayStatus{fields.GetByteFromBuffer()};
  item.nSpeed = fields.GetIntegerFromBuffer();
  item.nProgress = fields.GetIntegerFromBuffer();
  item.bActive = true;
  return item;
}

}  // namespace

// The timer waits 30 seconds for a sent request. It is switched on when a request goes out, not
// here.
TLumeranReplayClientProcessor::TLumeranReplayClientProcessor(TCustomLumeranClient& AOwner)
    : TLumeranClientRTProcessor(AOwner),
      m_tmrRequest(
          "TLumeranReplayClientProcessor.m_tmrRequest", 30'000, [this] { OnRequestReplayClock(); }, false) {}

void TLumeranReplayClientProcessor::ExecuteCreate() {
  TLumeranClientRTProcessor::ExecuteCreate();
  // Comes after the base call, so that it has the last word on this inherited timer.
  m_TimerImAlive.SetEnabled(false);
}

void TLumeranReplayClientProcessor::ExecuteDestroy() {
  // The timer goes first: its callback works on this object and must not fire while the object is
  // being taken down.
  m_tmrRequest.SetEnabled(false);
  m_lstPendingRequest.clear();
  Log("TLumeranReplayClientProcessor.ClearRequests");
  TLumeranClientRTProcessor::ExecuteDestroy();
}

// Requests

void TLumeranReplayClientProcessor::ReplayRequest(const TAssetIdentifier& AssetID, TDateTime dtDate) {
  // A request that cannot be sent is kept rather than dropped. If a token was set aside by
  // KeepTokenForNextRequest, it is used up here to log in, and StartDataRequest later sends what
  // has gathered.
  if (!CanSendMessage()) {
    m_lstPendingRequest.push_back({AssetID, dtDate});
    const bool hasToken = std::exchange(m_bHasUnusedToken, false);
    if (hasToken && !m_bLogging) DoLogIn();
    return Log("TLumeranReplayClientProcessor.ReplayRequest: Delayed | Asset=" + AssetID.ToString() +
               " Date=" + DateTimeToStr(dtDate) + " HasNewToken=" + BoolToText(hasToken));
  }
  SendMessageToServer(
      TFrameWriter('E').Byte(AssetID.nBolsa).TextAnsi(AssetID.strTicker).Double(dtDate).FinishBigEndian());
  // Each request starts the full wait again, so with two requests 10 seconds apart the timer runs
  // out 40 seconds after the first.
  m_tmrRequest.SetEnabled(true);
  m_tmrRequest.Restart();
  const TCustomClient::TServerAddress server = m_Client.GetServer();
  ComponentSendStatistic(TStatisticType::stReplayRequest, AssetID.ToString(), DateToLogString(dtDate),
                         server.strAddress + " " + server.strPort);
  // Asking again for the same asset replaces its entry, so that one asset has at most one. Both
  // names start out equal; ProcessReplayRequest puts the server's name into the original one when
  // the answer comes.
  std::erase_if(m_lstWaitingRequest,
                [&](const TWaitingRequest& waiting) { return waiting.TranslatedAssetID == AssetID; });
  m_lstWaitingRequest.push_back({AssetID, AssetID});
  Log("TLumeranReplayClientProcessor.ReplayRequest: " + AssetID.ToString() + " | " + DateTimeToStr(dtDate));
}

void TLumeranReplayClientProcessor::StartDataRequest() {
  TLumeranClientRTProcessor::StartDataRequest();
  // The list is taken out before the loop because ReplayRequest adds to m_lstPendingRequest again
  // if sending is still not possible. Looping over the member itself would then change it under
  // the iteration.
  for (const TReplayRequestParam& request : std::exchange(m_lstPendingRequest, {})) {
    // Requests without an asset or a real date are left out and not kept for a later login.
    const bool valid =
        request.AssetID != TAssetIdentifier::Empty() && request.dtDate != kNoQuoteDate && request.dtDate != 0;
    if (valid) ReplayRequest(request.AssetID, request.dtDate);
  }
  Log("TLumeranReplayClientProcessor.StartDataRequest");
}

void TLumeranReplayClientProcessor::ReplayAction(const ReplayActionRequestRec& Req) {
  if (!CanSendMessage()) return;
  SendMessageToServer(TFrameWriter('F')
                          .Byte(Req.nExchange)
                          .Integer(Req.nReplayID)
                          .Byte(static_cast<uint8_t>(Req.Action))
                          .Integer(Req.nSpeed)
                          .Double(Req.dtDate)
                          .Integer(Req.nAgentID)
                          .FinishBigEndian());
  LogPerformance("TLumeranReplayClientProcessor.ReplayAction: Send " + ReplayActionToString(Req.Action) +
                     " AgentID=" + std::to_string(Req.nAgentID),
                 0, PerformanceLogType::pltLumeranReplay, false, GetClientIndex());
}

void TLumeranReplayClientProcessor::ReplayStatus(uint8_t nBolsa, int32_t nReplayID) {
  if (CanSendMessage())
    SendMessageToServer(TFrameWriter('G').Byte(nBolsa).Integer(nReplayID).FinishBigEndian());
}

// Room messages say how long they are inside, up to the end byte.
void TLumeranReplayClientProcessor::ReplayRoomRequest(std::string_view strRoomName, uint8_t nExchange) {
  // The length counts what follows it: 2 single bytes, the text and the 2 bytes left for what
  // Text8 puts before it. A name of 5 bytes gives 9. The encoded bytes are counted, not the
  // characters of the source text.
  const size_t length = BytesFromText(strRoomName).size() + 4;
  if (!CanSendMessage()) return;
  SendMessageToServer(TFrameWriter('K')
                          .Byte(nExchange)
                          .Integer(static_cast<int32_t>(length))
                          .Byte(RoomRequest)
                          .Byte(0)
                          .Text8(strRoomName)
                          .FinishBigEndian());
}

void TLumeranReplayClientProcessor::ReplayRoomAction(const ReplayRoomActionRequestRec& Request) {
  // The 11 is made of 3 single bytes, 2 for each of the two texts and 4 for the replay ID. Texts
  // of 6 and 4 bytes give 21. Any field added below must be counted here as well.
  const size_t length =
      BytesFromText(Request.strRoomID).size() + BytesFromText(Request.strClientID).size() + 11;
  if (!CanSendMessage()) return;
  SendMessageToServer(TFrameWriter('K')
                          .Byte(Request.nExchange)
                          .Integer(static_cast<int32_t>(length))
                          .Byte(RoomAction)
                          .Byte(0)
                          .Byte(static_cast<uint8_t>(Request.Action))
                          .Text8(Request.strRoomID)
                          .Text8(Request.strClientID)
                          .Integer(Request.nReplayID)
                          .FinishBigEndian());
}

// Call this before the requests of a pair: it stops the timer and sets the count of confirmed
// assets back to 0, so a call between them would end the wait for the first.
void TLumeranReplayClientProcessor::SetIsCrossOrder(bool value) {
  m_bIsCrossOrder = value;
  StopRequestTimer();
}

void TLumeranReplayClientProcessor::SetReplayClock(const TReplayClockRec& clock) {
  // The members are filled by position, so the order here must follow the declaration of
  // m_ReplayClock.
  m_ReplayClock = {clock.dtDate, clock.dtLastSignalReceived, clock.bReplayPlaying, clock.dReplaySpeed};
}

// Only stores the token. The login comes from ReplayRequest, when it finds that it cannot send.
void TLumeranReplayClientProcessor::KeepTokenForNextRequest(const TSecretText& strToken) {
  SetToken(strToken);
  m_bHasUnusedToken = true;
}

// Answers

void TLumeranReplayClientProcessor::ProcessMessage(std::string_view frame, uint8_t id) {
  const size_t header = MarketDataHeaderSize(id);
  // The decoder sees only what lies between the header and the end byte: 20 bytes with a header of
  // 5 leave 14. The base class gets the whole frame, since it does its own cutting.
  TProtocolFieldDecoder fields(frame.substr(header, frame.size() - header - 1));
  switch (id) {
    case MsgReplayRequestResult:
      return ProcessReplayRequest(fields);
    case MsgReplayActionResult:
      return ProcessReplayAction(fields);
    case MsgReplayStatusResult:
      return ProcessReplayStatus(fields);
    case MsgExchangeInfo:
      return ProcessExchangeInfo(fields);
    case MsgReplayRoomResult:
      return ProcessReplayRoom(fields);
    default:
      return TLumeranClientRTProcessor::ProcessMessage(frame, id);
  }
}

std::string_view TLumeranReplayClientProcessor::GetHandlerName(uint8_t id) const {
  constexpr uint8_t kOfReplays[] = {MsgReplayRequestResult, MsgReplayActionResult, MsgReplayStatusResult,
                                    MsgExchangeInfo, MsgReplayRoomResult};
  return std::ranges::count(kOfReplays, id) > 0 ? "TLumeranReplayClientProcessor"
                                                : TLumeranClientRTProcessor::GetHandlerName(id);
}

void TLumeranReplayClientProcessor::ProcessReplayRequest(TProtocolFieldDecoder& fields) {
  ReplayRequestResultRec result;
  result.AssetID.nBolsa = fields.GetByteFromBuffer();
  result.AssetID.strTicker = fields.GetStringFromBuffer();
  result.nReplayID = fields.GetIntegerFromBuffer();
  result.bResult = fields.GetByteFromBuffer() != 0;
  result.strMsg = fields.GetStringFromBuffer();
  Log("TLumeranReplayClientProcessor.ProcessReplayRequest: " + result.AssetID.ToString() +
      " Result=" + BoolToText(result.bResult));
  // The server's name begins with the ticker that was asked for.
  const std::string ticker = result.AssetID.strTicker.substr(0, result.AssetID.strTicker.find('+'));
  // Only entries still without a replay ID can match, so a second answer for the same ticker goes
  // to the next open entry. The exchange is not compared. A name such as ABC1+2 is looked up as
  // ABC1, and a name without a plus sign is taken whole.
  const auto asked = std::ranges::find_if(m_lstWaitingRequest, [&](const TWaitingRequest& waiting) {
    return waiting.nReplayID == -1 && waiting.OriginalAssetID.strTicker == ticker;
  });
  // An accepted request stays in the list: its ID lets SettleRequest find it when the status
  // arrives, and keeps OnRequestReplayClock from removing it.
  if (asked != m_lstWaitingRequest.end() && result.bResult) {
    asked->OriginalAssetID = result.AssetID;
    asked->nReplayID = result.nReplayID;
  } else if (asked != m_lstWaitingRequest.end()) {
    m_lstWaitingRequest.erase(asked);
    // The timer is shared by the waiting requests, so a refusal ends it only when no other request
    // is left.
    if (m_lstWaitingRequest.empty()) StopRequestTimer();
  }
  PostToManager(fields, WM_REPLAY_REQUEST_RESULT, std::move(result));
}

void TLumeranReplayClientProcessor::ProcessReplayAction(TProtocolFieldDecoder& fields) {
  ReplayActionRequestResultRec result;
  result.AssetID.nBolsa = fields.GetByteFromBuffer();
  result.nReplayID = fields.GetIntegerFromBuffer();
  result.bResult = fields.GetByteFromBuffer() != 0;
  result.strMsg = fields.GetStringFromBuffer();
  result.Action = TReplayAction{fields.GetByteFromBuffer()};
  result.nSpeed = fields.GetIntegerFromBuffer();
  int64_t date = 0;
  result.dtDate = fields.GetDateFromBuffer(0, date);
  LogPerformance("TLumeranReplayClientProcessor.ProcessReplayAction: Received " +
                     ReplayActionToString(result.Action) + " AssetID: " + result.AssetID.ToString() +
                     " Msg: " + result.strMsg,
                 0, PerformanceLogType::pltLumeranReplay, false, GetClientIndex());
  PostToManager(fields, WM_REPLAY_ACTION_RESULT, std::move(result));
}

void TLumeranReplayClientProcessor::ProcessReplayStatus(TProtocolFieldDecoder& fields) {
  ReplayStatusResultRec result;
  result.nExchange = fields.GetByteFromBuffer();
  result.nReplayID = fields.GetIntegerFromBuffer();
  result.Status = TReplayStatus{fields.GetByteFromBuffer()};
  result.nProgress = fields.GetIntegerFromBuffer();
  result.nSpeed = fields.GetIntegerFromBuffer();
  result.dtStart = fields.GetDoubleFromBuffer();
  if (result.Status != TReplayStatus::resWaitingGoTo) {
    Log("TLumeranReplayClientProcessor.ProcessReplayStatus : Rcvd : " + std::to_string(result.nReplayID) +
        " : " + ReplayStatusToString(result.Status) + " : " + DateTimeToStr(result.dtStart));
  }
  // Settled before the status is posted, so that the translation is already in place when the
  // replay manager hears that the replay is ready.
  SettleRequest(result);
  UpdateRequestTimer(result.Status);
  PostToManager(fields, WM_REPLAY_STATUS_RESULT, std::move(result));
}

// From here on the replay's data reach the asset that was asked for, or no longer do.
void TLumeranReplayClientProcessor::SettleRequest(const ReplayStatusResultRec& status) {
  const bool ready = status.Status == TReplayStatus::resOk;
  TLumeranManager* const manager = g_LumeranManager;
  if (!manager || (!ready && status.Status != TReplayStatus::resNotAvailable)) return;
  const auto found = std::ranges::find(m_lstWaitingRequest, status.nReplayID, &TWaitingRequest::nReplayID);
  if (found != m_lstWaitingRequest.end()) {
    // Taken out of the entry before the erase, which ends the life of what found points to.
    const TWaitingRequest request = std::move(*found);
    m_lstWaitingRequest.erase(found);
    if (ready) {
      manager->AddAssetIDTranslation(request.OriginalAssetID, request.TranslatedAssetID, request.nReplayID,
                                     &m_Client);
    } else {
      manager->RemoveAssetIDTranslation(request.OriginalAssetID, request.TranslatedAssetID, &m_Client);
    }
  } else if (!ready) {
    while (manager->RemoveAssetIDTranslation(status.nReplayID, &m_Client)) continue;
  } else if (!manager->HasTranslation(status.nReplayID)) {
    SilentExceptionText("TLumeranReplayClientProcessor.ProcessReplayStatus: Replay not Found | ReplayID=" +
                        std::to_string(status.nReplayID));
  }
}

void TLumeranReplayClientProcessor::UpdateRequestTimer(TReplayStatus status) {
  if (status == TReplayStatus::resNotAvailable) return StopRequestTimer();
  // The server is still at work, so the wait begins anew instead of running out.
  if (status == TReplayStatus::resWaiting) return m_tmrRequest.Restart();
  if (status != TReplayStatus::resOk) return;
  // Takes the count before this confirmation. A single asset stops the timer at once. For a pair,
  // the first ready status gives 0 and starts another full wait, and the second gives 1 and stops
  // it.
  const int32_t confirmed = m_nAssets++;
  if (!m_bIsCrossOrder || confirmed == 1) return StopRequestTimer();
  if (confirmed != 0) return;
  m_tmrRequest.SetEnabled(true);  // for the second of the pair
  m_tmrRequest.Restart();
}

void TLumeranReplayClientProcessor::StopRequestTimer() {
  m_tmrRequest.SetEnabled(false);
  // The count belongs to one wait: left at 1, it would make the first asset of the next pair pass
  // for the second.
  m_nAssets = 0;
}

void TLumeranReplayClientProcessor::OnRequestReplayClock() {
  StopRequestTimer();
  // Requests the server has accepted stay, as their status may still come; only those without any
  // answer are given up. The replay manager is then told of the timeout with a message that
  // carries no record.
  std::erase_if(m_lstWaitingRequest, [](const TWaitingRequest& waiting) { return waiting.nReplayID == -1; });
  SafePostMessage(g_ReplayManagerHandle, WM_REPLAY_REQUEST_TIMER);
  Log("TLumeranReplayClientProcessor.OnRequestReplayClock: timeout replay request");
}

// The server's own list replaces what the connection knew.
void TLumeranReplayClientProcessor::ProcessExchangeInfo(TProtocolFieldDecoder& fields) {
  auto info = std::make_unique<ExchangeInfoRec>();
  info->nExchange = fields.GetByteFromBuffer();
  info->strName = fields.GetStringFromBuffer();
  info->bReplay = fields.GetByteFromBuffer() != 0;
  info->nReplayOriginalExchange = fields.GetByteFromBuffer();
  info->bNew = true;
  Log("TLumeranReplayClientProcessor.ProcessExchangeInfo: IsReplay: " + BoolToText(info->bReplay) +
      " Bolsa: " + info->strName + " " + ExchangeToStr(info->nExchange));
  if (!m_ExchangeManager) return;
  // The flag is cleared by the first exchange, so the removal happens once for this processor and
  // before the first entry is added. The check above comes earlier, so a missing manager does not
  // use the flag up.
  if (std::exchange(m_bFirstServerExchange, false)) m_ExchangeManager->Remove(0);
  m_ExchangeManager->AddExchangeInfo(std::move(info));
}

void TLumeranReplayClientProcessor::ProcessReplayRoom(TProtocolFieldDecoder& fields) {
  // Reports kinds of answer that are not expected here; the text says that this call should not
  // exist. The record is still handed on before the error is logged.
  const auto unexpected = [](std::string_view what) {
    LogError("TLumeranReplayClientProcessor.ProcessReplayRoom" + std::string(what) +
             " : Não deveria existir essa chamada.");
  };
  // The exchange and the length are read only to get past them to the kind of result.
  fields.GetByteFromBuffer();
  fields.GetIntegerFromBuffer();
  switch (fields.GetByteFromBuffer()) {
    case RequestResult: {
      ReplayRoomRequestResultRec result;
      result.strID = fields.GetStringFromBuffer();
      result.bResult = fields.GetByteFromBuffer() != 0;
      result.strMsg = fields.GetStringFromBuffer();
      return PostToManager(fields, WM_REPLAY_ROOM_REQUEST_RESULT, std::move(result));
    }
    case ActionResult: {
      ReplayRoomActionResultRec result;
      result.Action = TReplayRoomAction{fields.GetByteFromBuffer()};
      result.strRoomID = fields.GetStringFromBuffer();
      result.bResult = fields.GetByteFromBuffer() != 0;
      result.strMsg = fields.GetStringFromBuffer();
      PostToManager(fields, WM_REPLAY_ROOM_ACTION_RESULT, std::move(result));
      return unexpected("ActionResult");
    }
    case RoomList:
      return ReceiveList(fields, m_lstRcvdReplayRoomList, WM_REPLAY_ROOM_LIST_RESULT, [&] {
        // The name is read in a statement of its own, which keeps the two reads in wire order.
        std::string name = fields.GetStringFromBuffer();
        return ReplayRoomListItem{std::move(name), fields.GetStringFromBuffer()};
      });
    case ClientList:
      return ReceiveList(fields, m_lstRcvdReplayRoomClientList, WM_REPLAY_ROOM_CLIENT_LIST_RESULT, [&] {
        std::string name = fields.GetStringFromBuffer();
        return ReplayRoomClientItem{std::move(name), fields.GetStringFromBuffer()};
      });
    case AssetList:
      ReceiveList(fields, m_lstRcvdReplayRoomAssetList, WM_REPLAY_ROOM_ASSET_LIST_RESULT,
                  [&] { return ReadRoomAsset(fields); });
      return unexpected("AssetListResult");
    case RoomStatus: {
      ReplayRoomStatusResultRec status;
      status.strRoomName = fields.GetStringFromBuffer();
      status.strRoomID = fields.GetStringFromBuffer();
      status.bClient = fields.GetByteFromBuffer() != 0;
      PostToManager(fields, WM_REPLAY_ROOM_STATUS_RESULT, std::move(status));
      return unexpected("StatusResult");
    }
    default:
      return;
  }
}

void TLumeranReplayClientProcessor::FreeHistoricLists() {
  TLumeranClientRTProcessor::FreeHistoricLists();
  // Parts of an unfinished list must go, or the next list would begin with their items.
  m_lstRcvdReplayRoomList.clear();
  m_lstRcvdReplayRoomClientList.clear();
  m_lstRcvdReplayRoomAssetList.clear();
}

}  // namespace kestro
