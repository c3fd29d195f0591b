/*
 * Sends the user's questions and feedback to the assistant's service and posts what comes back to
 * the window in g_KestroAIWindowHandle. SendRequest gives a request an id, keeps it in
 * m_dctPendingRequests and sends it; ProcessAnswer hands each answer to a reader that goes by the
 * same id. A question's answer can come in parts, which m_Collected joins through TAddPart until
 * the last one is there. The timer gives up questions whose deadline has passed, and the window
 * then gets a status without a record. The readers follow the order of the fields on the wire, so
 * their reading steps can't be swapped.
 */
#include "community/KestroAIProtocolDecoderU.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

// Goes into each request and is the lowest version that the readers take; an answer with a lower
// one is dropped and its request stays pending.
constexpr uint8_t kVersion = 1;
// The first runs from the sending of a question, the second from each part that isn't the last. A
// part that comes 2 seconds after the question moves its deadline from 20 to 3 seconds after it.
constexpr int64_t kAnswerLimit = 20, kNextPartLimit = 1;  // seconds

// The result is in nanoseconds, so g_nCommunitySecond has to be in milliseconds: when it is 1,000,
// 20 seconds add 20,000,000,000.
int64_t Deadline(int64_t seconds) { return HighResNowNs() + seconds * g_nCommunitySecond * 1'000'000; }

void PostStatus(uint32_t message, TKestroAIStatus status) {
  SafePostMessage(g_KestroAIWindowHandle, message, 0, static_cast<int64_t>(status));
}
template <class T>
void PostAnswer(uint32_t message, T answer) {
  // The status also travels beside the record, in the place where PostStatus puts it, so it can be
  // read the same way with or without a record.
  const auto status = static_cast<int64_t>(answer.Status);
  SafePostMessage(g_KestroAIWindowHandle, message, std::make_unique<T>(std::move(answer)), 0, status);
}

// A text of up to 255 bytes in Windows-1252.
std::string ReadShortText(TProtocolFieldDecoder& fields) {
  return TextFromAnsi(fields.GetBytes(fields.GetByteFromBuffer()));
}

// Expects that the version byte and the request's id, which come first, have been read already.
void ReadHead(TProtocolFieldDecoder& fields, TKestroAIProtocol& answer) {
  answer.MessageID = fields.GetSimpleIntegerFromBuffer();
  answer.SessionID = ReadShortText(fields);
  answer.AIVersion = fields.GetByteFromBuffer();
}

// Appends one item to the list that belongs to ValueType, so that ReadValue can call it once for a
// single value and repeatedly for a list. None has no item and takes no bytes.
void ReadItem(TProtocolFieldDecoder& fields, TKestroAIValue& value) {
  using enum TKestroAIValueType;
  switch (value.ValueType) {
    case Int64:
    case Int64List:
      return value.arInt64.push_back(fields.GetInt64FromBuffer2());
    case String:
    case StringList:
      return value.arString.push_back(ReadText(fields));
    case Boolean:
    case BooleanList:
      return value.arBoolean.push_back(ReadFlag(fields));
    case Double:
    case DoubleList:
      return value.arDouble.push_back(fields.GetDoubleFromBuffer());
    case AssetID:
    case AssetIDList: {
      // The wire brings just the two fields set below; whatever else an identifier holds keeps
      // what Empty() gave it.
      TAssetIdentifier asset = TAssetIdentifier::Empty();
      asset.strTicker = ReadShortText(fields);
      asset.nBolsa = fields.GetByteFromBuffer();
      return value.arAssetID.push_back(std::move(asset));
    }
    case Interval:
    case IntervalList: {
      TIntervalTicker interval{.Interval = ReadCode<TDataSerieLevel>(fields)};
      interval.nOffset = fields.GetSimpleIntegerFromBuffer();
      interval.nFactor = fields.GetSimpleIntegerFromBuffer();
      return value.arInterval.push_back(interval);
    }
    case OrderShare:
    case ScreeningFilter:
    case WordFilter: {
      std::string text = ReadText(fields);
      // The setters throw on text that is no JSON document, so a text cut short must not reach
      // them; ReadValue's loop ends by itself on Failed().
      if (fields.Failed()) return;
      if (value.ValueType == OrderShare) return value.SetOrderShare(std::move(text));
      if (value.ValueType == WordFilter) return value.SetWordFilter(std::move(text));
      return value.AddScreeningRules(text);
    }
    default:
      return;
  }
}

TKestroAIValue ReadValue(TProtocolFieldDecoder& fields) {
  using enum TKestroAIValueType;
  TKestroAIValue value{.ValueType = ReadCode<TKestroAIValueType>(fields)};
  // The list codes run from Int64List (5) to AssetIDList (9); IntervalList (14) was given a code
  // apart from them and needs its own test.
  const bool isList =
      (value.ValueType >= Int64List && value.ValueType <= AssetIDList) || value.ValueType == IntervalList;
  // Lists alone carry a count. The check of Failed() keeps a short frame that claims 60,000 items
  // from adding as many empty ones.
  for (uint16_t count = isList ? fields.GetSimpleWordFromBuffer() : 1; count > 0 && !fields.Failed();
       --count) {
    ReadItem(fields, value);
  }
  return value;
}

std::vector<TAIActionParam> ReadParams(TProtocolFieldDecoder& fields) {
  std::vector<TAIActionParam> params;
  ReadEntries(fields, [&](TProtocolFieldDecoder& entry) {
    // The name takes two bytes, of which the low one counts: 0x0156 gives 86, indicator_IFR_Type.
    const auto name = static_cast<TKestroAIParamName>(entry.GetSimpleWordFromBuffer() & 0xFF);
    params.push_back({name, ReadValue(entry)});
  });
  return params;
}

TAIAction ReadAction(TProtocolFieldDecoder& fields) {
  TAIAction action;
  action.ActionName = ReadCode<TKestroAIActionName>(fields);
  action.ActionType = ReadCode<TKestroAIActionType>(fields);
  action.ActionValue = ReadValue(fields);
  // Stays -1 for values that aren't whole numbers and for an empty list. Of a longer list the
  // first number is taken, and the cast keeps 32 bits of it; the full number remains in
  // ActionValue.
  if (!action.ActionValue.arInt64.empty())
    action.nValue = static_cast<int32_t>(action.ActionValue.arInt64.front());
  action.arParams = ReadParams(fields);
  action.arConfirm = ReadParams(fields);
  return action;
}

// Doesn't report a failed read: the caller has to check Failed() before it uses the answer.
void ReadContent(TProtocolFieldDecoder& fields, TKestroAIInferenceResponse& answer) {
  answer.Status = ReadCode<TKestroAIStatus>(fields);
  answer.ResponseType = ReadCode<TKestroAIResponseType>(fields);
  answer.Output = ReadText(fields);
  for (uint16_t count = fields.GetSimpleWordFromBuffer(); count > 0 && !fields.Failed(); --count) {
    answer.StrippedInput.push_back(ReadText(fields));
  }
  for (uint16_t count = fields.GetSimpleWordFromBuffer(); count > 0 && !fields.Failed(); --count) {
    TKestroAILink& link = answer.Links.emplace_back();
    // The order of the pointers is the order of the texts on the wire.
    for (std::string* const text : {&link.Link, &link.Origin, &link.Playlist, &link.Episode}) {
      *text = ReadText(fields);
    }
  }
}

// Adds a part to the answer before it, whose text it replaces when it has one.
struct TAddPart {
  bool hasText;

  // Expects exactly one record in parts and keeps one in answer. If the first part brings actions
  // A and B and the second brings the text and action C, the record ends up with the text and A,
  // B, C.
  void operator()(std::vector<TKestroAIInferenceResponse>& answer,
                  std::vector<TKestroAIInferenceResponse> parts) const {
    if (answer.empty()) return answer.swap(parts);
    TKestroAIInferenceResponse &all = answer.front(), &part = parts.front();
    // Appending to the older list and then moving it into the part keeps the actions in the order
    // in which they came.
    std::ranges::move(part.Actions, std::back_inserter(all.Actions));
    part.Actions = std::move(all.Actions);
    // Only the first part has a trace. Without this line the assignment at the end would drop it,
    // and the log would be told that the answer is gone while it is still being collected.
    part.Trace = std::move(all.Trace);
    // A part without text still has the defaults in these fields, such as status 255, which must
    // not replace what an earlier part brought.
    if (!hasText) {
      part.Status = all.Status;
      part.ResponseType = all.ResponseType;
      part.Output = std::move(all.Output);
      part.StrippedInput = std::move(all.StrippedInput);
      part.Links = std::move(all.Links);
    }
    // What wasn't carried over above, such as MessageID and Timeout, comes from the newest part.
    all = std::move(part);
  }
};

void PutBody(TFrameWriter& frame, const TKestroAIInferenceRequest& request) { frame.TextUTF8(request.Input); }
void PutBody(TFrameWriter& frame, const TKestroAIFeedbackRequest& request) {
  frame.Byte(static_cast<uint8_t>(request.FeedbackType)).TextAnsi(request.Inference);
  // The type byte written before tells whether this text follows.
  if (request.FeedbackType == TKestroAIFeedbackType::Message) frame.TextUTF8(request.FeedbackMessage);
}

// Empty when it is too long: half a question would be answered wrongly.
template <class T>
std::string BuildFrame(int64_t id, const T& request) {
  constexpr uint8_t kToServer = 45;
  // Converted first because the size sent must be that of the converted text: an é takes two bytes
  // in UTF-8 but one in Windows-1252.
  const std::string session = AnsiFromText(request.SessionID);
  TFrameWriter frame(kToServer);
  frame.Byte(static_cast<uint8_t>(T::RequestType)).Byte(kVersion).Int64(id).Integer(request.MessageID);
  frame.Count1(session.size()).Bytes(session).Byte(request.AIVersion);
  PutBody(frame, request);
  return frame.Finish(kMaxCommunityFrame);
}

}  // namespace

std::string TKestroAIProtocolDecoder::TKestroAIDataRequest::ToString() const {
  return RecordText("RequestID=", nRequestID, " | ",
                    std::visit([](const auto& data) { return data.ToString(); }, Data), " | Sent=", Sent);
}

TKestroAIProtocolDecoder::TKestroAIProtocolDecoder(TInfoClientProcessor& parent)
    : TCommunityDecoder(parent, "TKestroAIProtocolDecoder", PerformanceLogType::pltInfo),
      m_PendingTimer(
          "TKestroAIProtocolDecoder.m_PendingTimer", 1'000, [this] { OnPendingTimer(); }, false) {
  // Each handler names the window message for the answer, which SendRequest also uses to report
  // that a request couldn't be sent.
  parent.OnRequest<TKestroAIInferenceRequest>(
      WM_KESTRO_AI_SEND_INFERENCE_REQUEST, [this](TKestroAIInferenceRequest request) {
        SendRequest(std::move(request), "SendInferenceRequest: ", WM_KESTRO_AI_INFERENCE_RESPONSE);
      });
  parent.OnRequest<TKestroAIFeedbackRequest>(
      WM_KESTRO_AI_SEND_FEEDBACK_REQUEST, [this](TKestroAIFeedbackRequest request) {
        SendRequest(std::move(request), "SendFeedbackRequest: ", WM_KESTRO_AI_FEEDBACK_RESPONSE);
      });
}

// The connection and the service behind it

void TKestroAIProtocolDecoder::Disconnect() {
  // Drops half-collected answers but keeps the pending requests, so that questions still end with
  // a Timeout status from the timer.
  m_Collected.Clear();
  TellWindow();
}

void TKestroAIProtocolDecoder::ConnectionStatusChanged(TServiceConnectionStatus state) {
  // Stores the new state in any case and goes on only if it differs from the old one.
  if (std::exchange(m_ConnectionState, state) == state) return;
  LogKestro(m_strName + ".SetConnectionState: ConnectionState=" + ConnectionStatusToStr(state));
  TellWindow();
}

void TKestroAIProtocolDecoder::TellWindow() const {
  // Read once, so that the test and the post use the same window even if another thread changes
  // the handle in between.
  if (const platform::WindowId window = g_KestroAIWindowHandle)
    SafePostMessage(window, WM_KESTRO_AI_CONNECTION_STATE, CanAsk());
}

bool TKestroAIProtocolDecoder::CanAsk() const {
  return CanSend() && m_ConnectionState == TServiceConnectionStatus::scsServiceConnected;
}

// Requests

template <class T>
void TKestroAIProtocolDecoder::SendRequest(T request, const std::string& operation, uint32_t answer) {
  const int64_t id = NextSequenceNumber();
  // Has to be built before the request is moved into the pending list below.
  const std::string frame = BuildFrame(id, request);
  if (!CanAsk() || frame.empty()) {
    // Nothing is pending yet, so the timer would never report this request; the window has to be
    // told here.
    PostStatus(answer, TKestroAIStatus::Error);
    std::string reason = frame.empty() ? "Too long" : "CanSend=False";
    if (T::RequestType == TKestroAIRequestType::Inference) {
      reason += RecordText(" | Socket: ", m_Parent.SocketState(),
                           " | ConnectionState: ", ConnectionStatusToStr(m_ConnectionState));
    }
    return LogKestro(m_strName + "." + operation + reason);
  }
  // The entry stays even when Send fails; a question then ends with Timeout.
  TKestroAIDataRequest& pending = m_dctPendingRequests.Add(
      {.nRequestID = id, .Data = std::move(request), .Timeout = Deadline(kAnswerLimit)});
  // One timer serves all pending requests, so it is started only when it is off.
  if (!m_PendingTimer.Enabled()) StartCountdown(m_PendingTimer, 1);
  pending.Sent = Send(frame);
  LogKestro(m_strName + "." + operation + pending.ToString());
}

void TKestroAIProtocolDecoder::RequestDone(int64_t nRequestID) {
  const std::string where = m_strName + ".RequestDone ";
  // Finds nothing when an answer completes after its question was given up, since OnPendingTimer
  // has already taken the request out.
  if (const auto request = m_dctPendingRequests.Take(nRequestID)) {
    LogKestro(where + request->ToString());
  } else {
    LogError(RecordText(where, "RequestID=", nRequestID, " not found"));
  }
  if (m_dctPendingRequests.Empty()) m_PendingTimer.SetEnabled(false);
}

void TKestroAIProtocolDecoder::OnPendingTimer() {
  // Feedback has no time limit here and stays pending until its answer comes.
  const auto isLate = [now = HighResNowNs()](const TKestroAIDataRequest& request) {
    return std::holds_alternative<TKestroAIInferenceRequest>(request.Data) && request.Timeout < now;
  };
  // The ids are gathered first, because RequestDone removes entries from the list.
  for (const int64_t id : m_dctPendingRequests.IDsIf(isLate)) {
    // Lets an answer that still comes be posted with Timeout set.
    m_hsTimeout.insert(id);
    RequestDone(id);
    PostStatus(WM_KESTRO_AI_INFERENCE_RESPONSE, TKestroAIStatus::Timeout);
  }
}

// Answers

void TKestroAIProtocolDecoder::ProcessAnswer(uint8_t type, TFields& fields) {
  using T = TKestroAIProtocolDecoder;
  static constexpr TAnswer<T> kAnswers[] = {{0, &T::ProcessInferenceReponseV3},
                                            {1, &T::ProcessFeedbackReponseV3}};
  CallAnswer(*this, kAnswers, type, fields);
}

// May come in parts, of which each can bring actions and one brings the text.
void TKestroAIProtocolDecoder::ProcessInferenceReponseV3(TFields& fields) {
  if (fields.GetByteFromBuffer() < kVersion) return;
  const int64_t id = fields.GetInt64FromBuffer2();
  TKestroAIInferenceResponse part;
  part.Timeout = m_hsTimeout.contains(id);
  ReadHead(fields, part);
  const bool hasText = ReadFlag(fields);
  if (hasText) ReadContent(fields, part);
  // Stands between the text and the actions on the wire, so it is read here although it is used
  // after them.
  const bool last = ReadFlag(fields);
  ReadEntries(fields, [&](TFields& entry) { part.Actions.push_back(ReadAction(entry)); });
  // Nothing has been collected or posted up to here, so a damaged part leaves the earlier ones as
  // they were.
  if (fields.Failed()) return;
  // Must be asked before Add, which begins the collection; later parts get the trace through
  // TAddPart.
  if (!m_Collected.HasBegun<TKestroAIInferenceResponse>({id})) part.BeginTrace();

  std::vector<TKestroAIInferenceResponse> parts;
  parts.push_back(std::move(part));
  auto answer = m_Collected.Add({id}, last, std::move(parts), TAddPart{hasText});
  if (answer) {
    LogKestro(m_strName + ".ProcessInferenceReponseV3: Last=True | " + answer->front().ToString());
    RequestDone(id);
    PostAnswer(WM_KESTRO_AI_INFERENCE_RESPONSE, std::move(answer->front()));
  } else if (TKestroAIDataRequest* const request = m_dctPendingRequests.Find(id)) {
    // More parts are due, so the short limit applies from now on. A question already given up
    // isn't found, but its parts are still collected.
    request->Timeout = Deadline(kNextPartLimit);
  }
}

void TKestroAIProtocolDecoder::ProcessFeedbackReponseV3(TFields& fields) {
  if (fields.GetByteFromBuffer() < kVersion) return;
  const int64_t id = fields.GetInt64FromBuffer2();
  TKestroAIFeedbackResponse answer;
  ReadHead(fields, answer);
  answer.Status = ReadCode<TKestroAIStatus>(fields);
  answer.FeedbackType = ReadCode<TKestroAIFeedbackType>(fields);
  if (fields.Failed()) return;
  RequestDone(id);
  PostAnswer(WM_KESTRO_AI_FEEDBACK_RESPONSE, std::move(answer));
}

}  // namespace kestro
