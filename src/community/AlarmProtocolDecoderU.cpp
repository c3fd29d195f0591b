/*
 * Sends the user's alarm requests to the server in turn and posts its answers as records to the
 * window in g_AlarmManager. SendAlarmRequest() queues a request, SendHead() sends the first of the
 * queue and starts a countdown, and an answer or the timeout removes it and sends the next.
 * Requests that timed out move to a second list, where a late answer still finds them. ReadType()
 * keeps the number of an answer in m_nAnswerID, which ProcessAnswer() needs to find the request
 * before it calls the handler. Listings gather in m_Collected until an alarm marked as the last
 * one arrives.
 */
#include "community/AlarmProtocolDecoderU.h"

#include <cstring>
#include <utility>

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

constexpr uint8_t kAlarmMessage = 26, kPriceAlarmService = 9;
constexpr int64_t kNoRequest = -404;
constexpr uint32_t kAnswerLimit = 1, kServiceLimit = 60;  // seconds
constexpr size_t kMaxLateRequests = 100;

enum TAlarmMessageType : uint8_t {
  GetAlarmsResult = 1,
  OpResult,
  AlarmTriggered,
  GetTimeAlarmsResult,
  TimeAlarmTriggered,
  UserAlarms,
  AlarmChecksum
};
std::string AlarmMessageTypeToStr(uint8_t type) {
  constexpr TCodeName kNames[] = {
      {1, "GetAlarmsResult"},    {2, "OpResult"},   {3, "AlarmTriggered"}, {4, "GetTimeAlarmsResult"},
      {5, "TimeAlarmTriggered"}, {6, "UserAlarms"}, {7, "AlarmChecksum"}};
  return CodeToName(kNames, type, "Unkown");
}

// Requests. The chart's kind of alarm travels as a signed number, so that none is -1.

int32_t ChartKind(TAlarmType type) { return static_cast<int8_t>(type); }

// The fields have no names on the wire, so their order is the format: one that is added, dropped
// or moved here shifts everything behind it.
void PutAlarm(TFrameWriter& frame, const TAssetAlarmDataRec& alarm, bool isNew) {
  if (alarm.satServerAlarmType == kNoServerAlarmType)
    LogKestro("TAlarmProtocolDecoder.BuildUpdateAlarmRequest: ServerType = atUnknown");
  frame.Byte(alarm.AssetID.nBolsa).CutTextUTF8(UpperCase(alarm.AssetID.strTicker));
  frame.Double(alarm.dTarget).Double(alarm.dVariation).Byte(static_cast<uint8_t>(alarm.satServerAlarmType));
  frame.Double(alarm.dtValidity).CutTextUTF8(alarm.strMsg).CutTextUTF8(alarm.strSound).Integer(alarm.clColor);
  frame.Bool(alarm.bNotify).Integer(ChartKind(alarm.atKestroAlarmType)).Double(alarm.dtStartDate);
  // The count has to come first, as the lines follow as bare blocks of 40 bytes with no mark at
  // the end.
  frame.Double(alarm.dStartTarget).Count1(alarm.lstLines.size());
  for (const auto& line : alarm.lstLines) frame.Bytes({line.data(), line.size()});
  frame.Byte(static_cast<uint8_t>(alarm.aeAlarmExtended)).Byte(static_cast<uint8_t>(alarm.Level));
  frame.Integer(alarm.nOffset).Integer(alarm.nFactor);
  // Only a new alarm has its status and local number here. For a known one PutKnown() has already
  // sent the status.
  if (isNew) frame.Byte(static_cast<uint8_t>(alarm.AlarmStatus)).Int64(alarm.nLocalAlarmID);
  frame.Bool(alarm.bLogScale).Integer(alarm.nPt1Offset).Integer(alarm.nPt2Offset);
}

void PutAlarm(TFrameWriter& frame, const TTimeAlarmDataRec& alarm, bool isNew) {
  frame.Double(alarm.dtTime).Bool(alarm.bRepeat).CutTextUTF8(alarm.strMsg).CutTextUTF8(alarm.strSound);
  frame.Integer(alarm.clColor).Bool(alarm.bNotify).Integer(ChartKind(alarm.atKestroAlarmType));
  if (isNew) frame.Byte(static_cast<uint8_t>(alarm.AlarmStatus)).Int64(alarm.nLocalAlarmID);
}

struct TPutData {
  TFrameWriter& frame;
  bool isNew;

  template <class Alarm>
  void PutKnown(const Alarm& alarm) const {
    // An update names the alarm by its server number. A new alarm has none yet, so it goes out
    // without this part and gives its local number in PutAlarm().
    if (!isNew) frame.Int64(alarm.nServerAlarmID).Byte(static_cast<uint8_t>(alarm.AlarmStatus));
    PutAlarm(frame, alarm, isNew);
  }
  void operator()(const TAlarmPlainData&) const {}
  void operator()(const TAssetAlarmDataRec& alarm) const { PutKnown(alarm); }
  void operator()(const TTimeAlarmDataRec& alarm) const { PutKnown(alarm); }
  void operator()(const TAlarmRemoveData& data) const { frame.Int64(data.nServerAlarmID); }
  void operator()(const TAlarmGetUserAlarmsData& data) const { frame.Double(data.dtLastUpdate); }
};

// Answers.

// What the user wrote; where that can't be read, what every alarm says.
std::string ReadMessage(TProtocolFieldDecoder& fields) {
  // Looks at the length through a copy, so that ReadText() still finds it. An empty result has two
  // meanings: with length 0 the user wrote nothing and the text stays empty, with length 5 it
  // could not be read and the standard text takes its place.
  const bool isEmpty = TProtocolFieldDecoder(fields).GetSimpleWordFromBuffer() == 0;
  const std::string message = ReadText(fields);
  return message.empty() && !isEmpty ? TTranslator::Translate("AlarmIncluirFormU", "EditMensagem.Text")
                                     : message;
}

void ReadChartKind(TProtocolFieldDecoder& fields, TAlarmData& alarm) {
  // Undoes ChartKind(): a kind of 255 travels as -1, and -1 & 0xFF is 255 again.
  alarm.atKestroAlarmType = static_cast<TAlarmType>(fields.GetSimpleIntegerFromBuffer() & 0xFF);
}

void ReadLook(TProtocolFieldDecoder& fields, TAlarmData& alarm) {
  alarm.strSound = ReadText(fields);
  alarm.clColor = fields.GetSimpleIntegerFromBuffer();
  alarm.bNotify = ReadFlag(fields);
  ReadChartKind(fields, alarm);
}

void ReadLines(TProtocolFieldDecoder& fields, TAssetAlarmDataRec& alarm) {
  // The check for failure keeps a damaged count, which can be up to 255, from adding lines after
  // the data has run out.
  for (uint8_t count = fields.GetByteFromBuffer(); count > 0 && !fields.Failed(); --count) {
    TAssetAlarmDataRec::TLine& line = alarm.lstLines.emplace_back();
    // Copies no more than GetBytes() gave; the rest of the line keeps the zeros it was created
    // with.
    fields.GetBytes(line.size()).copy(line.data(), line.size());
  }
}

void ReadSeries(TProtocolFieldDecoder& fields, TAssetAlarmDataRec& alarm) {
  alarm.Level = ReadCode<TDataSerieLevel>(fields);
  alarm.nOffset = fields.GetSimpleIntegerFromBuffer();
  alarm.nFactor = fields.GetSimpleIntegerFromBuffer();
}

void ReadScale(TProtocolFieldDecoder& fields, TAssetAlarmDataRec& alarm) {
  alarm.bLogScale = ReadFlag(fields);
  alarm.nPt1Offset = fields.GetSimpleIntegerFromBuffer();
  alarm.nPt2Offset = fields.GetSimpleIntegerFromBuffer();
}

// Of a listing of the user's alarms.
void ReadCommonBlock(TProtocolFieldDecoder& fields, TAlarmData& alarm) {
  alarm.AlarmStatus = ReadCode<TAlarmStatus>(fields);
  alarm.strMsg = ReadMessage(fields);
  ReadLook(fields, alarm);
  alarm.nLanguage = fields.GetSimpleWordFromBuffer();
  alarm.nLocalAlarmID = fields.GetInt64FromBuffer2();
}

// Reads an entry of ProcessUserAlarms() behind its number and type, which the caller has read
// already. The order of the reads is that of the wire.
TAssetAlarmDataRec ReadUserAssetAlarm(TProtocolFieldDecoder& fields, TServerAlarmType type, bool& last) {
  TAssetAlarmDataRec alarm;
  ReadCommonBlock(fields, alarm);
  alarm.AssetID.strTicker = ReadText(fields);
  alarm.AssetID.nBolsa = fields.GetByteFromBuffer();
  alarm.dtValidity = fields.GetDateTimeFromBuffer();
  alarm.dTarget = fields.GetDoubleFromBuffer();
  alarm.strEmail = ReadText(fields);
  // A stored 0.05 becomes 5, the scale that ProcessGetAssetAlarms() gets without a conversion.
  alarm.dVariation = fields.GetDoubleFromBuffer() * 100;  // unlike in the other listing
  if (type == TServerAlarmType::Line) {
    alarm.dtStartDate = fields.GetDateTimeFromBuffer();
    alarm.dStartTarget = fields.GetDoubleFromBuffer();
    alarm.aeAlarmExtended = ReadCode<TAlarmExtended>(fields);
    ReadLines(fields, alarm);
    ReadSeries(fields, alarm);
    ReadScale(fields, alarm);
  } else {
    // The date had to be read above to get to the next fields, but it counts for lines only.
    // Offset and factor are not sent for the other types, so they get 1.
    alarm.dtValidity = 0;
    alarm.nOffset = alarm.nFactor = 1;
  }
  // Each alarm carries this flag, and here it stands before the data of the last trigger, so it
  // can't be read by the caller afterwards.
  last = ReadFlag(fields);
  alarm.dtTriggerDate = fields.GetDateTimeFromBuffer();
  alarm.dTriggerPrice = fields.GetDoubleFromBuffer();
  return alarm;
}

TTimeAlarmDataRec ReadUserTimeAlarm(TProtocolFieldDecoder& fields, bool& last) {
  TTimeAlarmDataRec alarm;
  ReadCommonBlock(fields, alarm);
  alarm.dtTime = fields.GetDateTimeFromBuffer();
  alarm.bRepeat = ReadFlag(fields);
  last = ReadFlag(fields);
  return alarm;
}

}  // namespace

std::string TAlarmProtocolDecoder::TPendingAlarmRequest::ToString() const {
  return RecordText(Request.ToString(), " Sent=", bSent);
}

TAlarmProtocolDecoder::TAlarmProtocolDecoder(TInfoClientProcessor& parent)
    : TCommunityDecoder(parent, "TAlarmProtocolDecoder"),
      m_tmrTimeoutTimer(
          "TAlarmProtocolDecoder.m_tmrTimeoutTimer", 1'000, [this] { OnTimerRequestTimeout(); }, false),
      m_tmrTimeoutDisconnected(
          "TAlarmProtocolDecoder.m_tmrTimeoutDisconnected", 60'000, [this] { OnTimeoutDisconnected(); },
          false) {
  // The same message number serves both directions: requests come in with it, and Post() sends
  // results to the alarm manager with it.
  parent.OnRequest(WM_ALARM_OPERATION, this, &TAlarmProtocolDecoder::SendAlarmRequest);
}

void TAlarmProtocolDecoder::ExecuteDestroy() {
  // Both timers call back into this object, so they have to be quiet before it goes.
  m_tmrTimeoutTimer.SetEnabled(false);
  m_tmrTimeoutDisconnected.SetEnabled(false);
}

// Drops a listing that was cut off halfway; its alarms would otherwise turn up in the next one.
// The queued requests stay.
void TAlarmProtocolDecoder::Disconnect() { m_Collected.Clear(); }

void TAlarmProtocolDecoder::ConnectionStatusChanged(TServiceConnectionStatus state) {
  const TServiceConnectionStatus before = std::exchange(m_scsConnectedState, state);
  if (state == TServiceConnectionStatus::scsServiceConnected) {
    m_tmrTimeoutDisconnected.SetEnabled(false);
    // What went out on the old connection may never be answered, so all waiting requests count as
    // unsent. Nothing is sent from here.
    for (TPendingAlarmRequest& request : m_lstPendingMessages) request.bSent = false;
    // Both windows are read once, so that the check and the post below use the same values.
    const platform::WindowId manager = g_AlarmManager, main = g_MainWindowHandle;
    if (manager == 0 && main == 0) {
      if (!TRunModeSettings::bConnectorMode)
        LogError(m_strName + ".SetConnectedState: ResyncAlarms | Failed");
      return;
    }
    LogKestro(m_strName + ".SetConnectedState: ResyncAlarms" + (manager == 0 ? " | Delayed" : ""));
    // Without an alarm manager the main window gets the message in its place, which the log calls
    // delayed.
    SafePostMessage(manager != 0 ? manager : main, WM_SEND_RESYNC_ALARMS, 0, 1);
  } else if (state == TServiceConnectionStatus::scsServiceDisconnected && state != before) {
    // Only the change starts the countdown. Were the same state reported again after 50 seconds, a
    // restart would put off the error to 110 seconds.
    StartCountdown(m_tmrTimeoutDisconnected, kServiceLimit);
  }
}

void TAlarmProtocolDecoder::OnTimeoutDisconnected() {
  m_tmrTimeoutDisconnected.SetEnabled(false);
  const platform::WindowId manager = g_AlarmManager;
  // The state is checked again, as the service may be back or in another state by now.
  if (m_scsConnectedState != TServiceConnectionStatus::scsServiceDisconnected || manager == 0) return;
  // Only the code is set. The request number stays -1, so the result speaks for the service and
  // not for one request.
  SafePostMessage(manager, WM_ALARM_OPERATION,
                  std::make_unique<TAlarmOpResultRec>(
                      TAlarmOpResultRec{.crResult = TAlarmResultCode::crErrorServiceUnavailable}));
}

// Requests

void TAlarmProtocolDecoder::SendAlarmRequest(TAlarmRequest request) {
  using enum TAlarmRequestType;
  const std::string where = "SendAlarmRequest: ";
  if (request.alrtType == Unknown) return LogError("TInfoClient.HandleAlarmRequest: ignoring ResyncAlarms");
  // From here on the data is taken to fit the type: std::get below would throw on another
  // alternative, and BuildFrame() would write fields that don't belong to the type it names.
  if (!request.HasRightData()) return Report(where + "Wrong data | " + CodeToName(request.alrtType));
  // Such a request is logged and dropped. It doesn't enter the queue, so it isn't sent later
  // either.
  if (!CanSend()) {
    return Log(RecordText(where, "[NotLogged] | Type=", CodeToName(request.alrtType),
                          " RequestID=", request.RequestID()));
  }
  if (request.alrtType == GetUserAlarms) {
    // Looking at the first one is enough: a GetUserAlarms clears the queue before it is added, so
    // it can't stand behind another request.
    const bool isRepeated =
        !m_lstPendingMessages.Empty() && m_lstPendingMessages.begin()->Request.alrtType == GetUserAlarms;
    if (isRepeated) {
      const auto& data = std::get<TAlarmGetUserAlarmsData>(request.pData);
      return LogError(RecordText(m_strName, ".", where, "[RepeatGet] | Ignored=(LastUpdate=",
                                 DateTimeToStr(data.dtLastUpdate), ")"));
    }
    m_lstPendingMessages.TakeAll();  // the listing says what came of them
  }
  const int64_t id = request.RequestID();
  const TPendingAlarmRequest& pending =
      m_lstPendingMessages.Add({.nRequestID = id, .Request = std::move(request)});
  const bool isFirst = m_lstPendingMessages.Size() == 1;
  if (!isFirst) Log(where + "[Queued] | " + pending.ToString());
  // Without a countdown nothing is on the wire: the first one was left here while there was no connection.
  if (isFirst || !m_tmrTimeoutTimer.Enabled()) SendHead();
}

void TAlarmProtocolDecoder::SendHead() {
  // Sends the first request without removing it; that is left to RequestDone() and the timeout.
  if (m_lstPendingMessages.Empty()) return;
  TPendingAlarmRequest& request = *m_lstPendingMessages.begin();
  // The request stays in the queue with no countdown, and that is the sign for the next
  // SendAlarmRequest() to try the first one again.
  if (!CanSend()) return Log("SendAlarmRequest: [NotLogged] | " + request.ToString());
  const std::string frame = BuildFrame(request.Request);
  // BuildFrame() gives nothing when the frame goes beyond the limit. The server will never hear of
  // such a request, so the error result is made here.
  if (frame.empty()) {
    LogError(m_strName + ".SendAlarmRequest: Too long | " + request.ToString());
    Post(WM_ALARM_OPERATION,
         TAlarmOpResultRec{.nRequestID = request.Request.RequestID(),
                           .crResult = TAlarmResultCode::crErrorInvalidAdditionalLine},
         "SendAlarmRequest");
    // RequestDone() calls this method again for the next in line. That comes to an end, as each
    // round takes one request out of the queue.
    return RequestDone(request.nRequestID);
  }
  // The countdown below starts even if sending failed, so that a request which didn't get out
  // makes way for the others after the limit.
  request.bSent = Send(frame);
  Log("SendAlarmRequest: " + request.ToString());
  StartCountdown(m_tmrTimeoutTimer, kAnswerLimit);
}

// Writes the part that all requests share, from the service to the type, and then the data in the
// layout of its kind.
std::string TAlarmProtocolDecoder::BuildFrame(const TAlarmRequest& request) const {
  TFrameWriter frame(kAlarmMessage);
  frame.Byte(kPriceAlarmService)
      .Integer(request.RequestID())
      .CutTextUTF8(m_Parent.Login().GetUserIdentifier());
  frame.Byte(TRunModeSettings::nProductCode).Byte(static_cast<uint8_t>(request.alrtType));
  // Decides where status and numbers go: a new alarm sends its local number, an update the server
  // number.
  const bool isNew =
      request.alrtType == TAlarmRequestType::Create || request.alrtType == TAlarmRequestType::CreateTimeAlarm;
  std::visit(TPutData{frame, isNew}, request.pData);
  return frame.Finish(kMaxCommunityFrame);
}

void TAlarmProtocolDecoder::OnTimerRequestTimeout() {
  m_tmrTimeoutTimer.SetEnabled(false);
  if (m_lstPendingMessages.Empty())
    return LogError(m_strName + ".OnTimerRequestTimeout: Timeout received but No Requests");
  TPendingAlarmRequest& late = *m_lstPendingMessages.begin();
  // Logged and counted before the move below, which leaves the request in the queue without its
  // contents.
  Log("OnTimerRequestTimeout: Request Timed Out | " + late.ToString());
  SendStatistic(TStatisticType::stPriceAlarmTimeout, CodeToName(late.Request.alrtType));
  m_lstTimeoutedMessages.Add(std::move(late));
  // Takes out the shell that the move left, so the next request is first when SendHead() runs.
  m_lstPendingMessages.TakeFirst();
  // With the 101st late request the first one is forgotten; an answer to it is then logged as not
  // found.
  if (m_lstTimeoutedMessages.Size() > kMaxLateRequests) m_lstTimeoutedMessages.TakeFirst();
  if (m_lstPendingMessages.Empty()) return Log("OnTimerRequestTimeout: No More Requests");
  SendHead();
}

// The countdown belongs to the first request, whichever ends.
void TAlarmProtocolDecoder::RequestDone(int64_t nRequestID) {
  // Has to be found out before Take(), which changes what is first in the queue.
  const bool isFirst =
      !m_lstPendingMessages.Empty() && m_lstPendingMessages.begin()->nRequestID == nRequestID;
  // It points into one of the two lists, and the request may be removed from there now.
  m_pAnswered = nullptr;
  if (const auto request = m_lstPendingMessages.Take(nRequestID)) {
    Log("RequestDone: [Found] | " + request->ToString());
  } else if (const auto late = m_lstTimeoutedMessages.Take(nRequestID)) {
    // The timeout has already moved the queue on, so the countdown that runs now belongs to
    // another request and must not be stopped.
    return Log("RequestDone: [Timeouted] | " + late->ToString());
  } else {
    Log(RecordText("RequestDone: [NotFound] | RequestID=", nRequestID));
  }
  if (isFirst) {
    // Stopped first, so that the time left of the old request doesn't count against the next. If
    // the queue is empty, SendHead() does nothing and the countdown stays off.
    m_tmrTimeoutTimer.SetEnabled(false);
    return SendHead();
  }
  const auto isUnsent = [](const TPendingAlarmRequest& request) { return !request.bSent; };
  if (!m_lstPendingMessages.Empty() && !m_lstPendingMessages.FindIf(isUnsent))
    Log("RequestDone: Next Request not Found");
}

// Answers

uint8_t TAlarmProtocolDecoder::ReadType(TFields& fields) {
  // The first byte is skipped; the number of the request and the type of the answer follow.
  fields.GetByteFromBuffer();
  // Kept in a member because the handlers, RequestDone() and AnswerFailed() use it after the
  // header has been read.
  m_nAnswerID = fields.GetSimpleIntegerFromBuffer();
  return fields.GetByteFromBuffer();
}

void TAlarmProtocolDecoder::ProcessAnswer(uint8_t type, TFields& fields) {
  using T = TAlarmProtocolDecoder;
  static constexpr TAnswer<T> kAnswers[] = {{GetAlarmsResult, &T::ProcessGetAssetAlarms},
                                            {OpResult, &T::ProcessOpResult},
                                            {AlarmTriggered, &T::ProcessTriggerAssetAlarm},
                                            {GetTimeAlarmsResult, &T::ProcessGetTimeAlarms},
                                            {TimeAlarmTriggered, &T::ProcessTimeAlarmTriggered},
                                            {UserAlarms, &T::ProcessUserAlarms},
                                            {AlarmChecksum, &T::ProcessAlarmChecksum}};
  // Clears what the previous answer left, so that a handler doesn't see a request that isn't its
  // own.
  m_pAnswered = nullptr;
  if (type != AlarmTriggered) {
    m_pAnswered = m_lstPendingMessages.Find(m_nAnswerID);
    // A late answer still needs its request: ProcessUserAlarms() looks there for the date that was
    // asked for, and ProcessOpResult() for the checksum.
    if (!m_pAnswered) m_pAnswered = m_lstTimeoutedMessages.Find(m_nAnswerID);
  }
  LogKestro(RecordText(m_strName, ".ProcessMessage: [", AlarmMessageTypeToStr(type),
                       "] RequestID=", m_nAnswerID, " Request=", m_pAnswered ? "Valid" : "nil"));
  // Numbers from 0 down belong to no request. They become one value after the search and the log
  // line, which still use the number as it came.
  if (m_nAnswerID < 1) m_nAnswerID = kNoRequest;
  CallAnswer(*this, kAnswers, type, fields);
  // Handlers return early when the data ends too soon, without ending the request. Doing it here
  // saves the queue from waiting for the timeout.
  if (fields.Failed()) RequestDone(m_nAnswerID);
}

// It will get no other answer, and others wait behind it.
void TAlarmProtocolDecoder::AnswerFailed(uint8_t type, const std::exception& error) {
  Report(RecordText("ProcessMessage: [", AlarmMessageTypeToStr(type), "] RequestID=", m_nAnswerID, " | ",
                    error.what()));
  RequestDone(m_nAnswerID);
}

template <class T>
void TAlarmProtocolDecoder::Post(uint32_t message, T record, std::string_view operation, int64_t lParam) {
  const platform::WindowId manager = g_AlarmManager;
  // Without an alarm manager the record is given up, and the log names the operation that it came
  // from.
  if (manager == 0) return LogError(RecordText(m_strName, ".", operation, ": g_AlarmManager = nil"));
  SafePostMessage(manager, message, std::make_unique<T>(std::move(record)), 0, lParam);
}

// Gets one alarm for each message. The layout is not that of ReadUserAssetAlarm(): nBolsa comes
// before the ticker, the variation is taken as it is, and the flag for the last alarm stands in
// the middle.
void TAlarmProtocolDecoder::ProcessGetAssetAlarms(TFields& fields) {
  TAssetAlarmDataRec alarm;
  alarm.nServerAlarmID = fields.GetInt64FromBuffer2();
  alarm.AssetID.nBolsa = fields.GetByteFromBuffer();
  alarm.AssetID.strTicker = ReadText(fields);
  alarm.dTarget = fields.GetDoubleFromBuffer();
  alarm.dVariation = fields.GetDoubleFromBuffer();
  alarm.satServerAlarmType = ReadCode<TServerAlarmType>(fields);
  alarm.AlarmStatus = ReadCode<TAlarmStatus>(fields);
  alarm.dtValidity = fields.GetDateTimeFromBuffer();
  alarm.strMsg = ReadMessage(fields);
  const bool last = ReadFlag(fields);
  ReadLook(fields, alarm);
  alarm.dtStartDate = fields.GetDateTimeFromBuffer();
  alarm.dStartTarget = fields.GetDoubleFromBuffer();
  ReadLines(fields, alarm);
  alarm.aeAlarmExtended = ReadCode<TAlarmExtended>(fields);
  ReadSeries(fields, alarm);
  const bool isList = ReadFlag(fields);
  alarm.nLocalAlarmID = fields.GetInt64FromBuffer2();
  ReadScale(fields, alarm);
  // Checked before the alarm is added, so that one with missing fields doesn't get into the
  // listing.
  if (fields.Failed()) return;
  if (alarm.AssetID.strTicker.empty()) Report("ProcessGetAssetAlarms: ERROR ZeroLength Ticker");
  if (alarm.satServerAlarmType == kNoServerAlarmType)
    LogError(m_strName + ".ProcessGetAssetAlarms: ERROR satServerAlarmType = atUnkown");
  // An alarm without a kind for the chart becomes a plain value alarm with no sound, colour 0 and
  // a notification, whatever was sent for these three.
  if (alarm.atKestroAlarmType == TAlarmType::atNone) {
    alarm.strSound.clear();
    alarm.clColor = 0;
    alarm.bNotify = true;
    alarm.atKestroAlarmType = TAlarmType::atValue;
  }
  LogKestro(m_strName + ".ProcessGetAssetAlarms | " + alarm.ToString());
  AddToListing(std::move(alarm), last, isList);
}

void TAlarmProtocolDecoder::ProcessGetTimeAlarms(TFields& fields) {
  TTimeAlarmDataRec alarm;
  alarm.nServerAlarmID = fields.GetInt64FromBuffer2();
  alarm.dtTime = fields.GetDateTimeFromBuffer();
  alarm.bRepeat = ReadFlag(fields);
  alarm.satServerAlarmType = ReadCode<TServerAlarmType>(fields);
  alarm.AlarmStatus = ReadCode<TAlarmStatus>(fields);
  alarm.strMsg = ReadMessage(fields);
  const bool last = ReadFlag(fields);
  ReadLook(fields, alarm);
  const bool isList = ReadFlag(fields);
  alarm.nLocalAlarmID = fields.GetInt64FromBuffer2();
  if (fields.Failed()) return;
  if (alarm.satServerAlarmType == kNoServerAlarmType)
    LogError(m_strName + ".ProcessTimeGetAlarmsResult: ERROR satServerAlarmType = atUnkown");
  LogKestro(m_strName + ".ProcessGetTimeAlarms | " + alarm.ToString());
  AddToListing(std::move(alarm), last, isList);
}

// A listing holds alarms of both kinds, and the last one ends it for both.
template <class T>
void TAlarmProtocolDecoder::AddToListing(T alarm, bool last, bool isList) {
  // Added as unfinished even if it is the last one, because the two kinds are taken out separately
  // below and go to the manager in two messages.
  m_Collected.Add({}, false, std::vector{std::move(alarm)});
  if (!last) return;
  // Taken out even if no manager is there to get them, so that the next listing starts empty.
  auto times = m_Collected.Take<TTimeAlarmDataRec>({});
  Post(WM_ALARM_GET, m_Collected.Take<TAssetAlarmDataRec>({}), "HandleLastElem", isList);
  // The Post() above has logged a missing manager already; the check avoids a second line for the
  // same listing.
  if (g_AlarmManager != 0) Post(WM_ALARM_GET_TIME, std::move(times), "HandleLastElem", isList);
  RequestDone(m_nAnswerID);
}

void TAlarmProtocolDecoder::ProcessOpResult(TFields& fields) {
  TAlarmOpResultRec result;
  result.nServerAlarmID = fields.GetInt64FromBuffer2();
  result.crResult = ReadCode<TAlarmResultCode>(fields);
  result.nAlarmLimit = fields.GetSimpleIntegerFromBuffer();
  result.nAlarmRemain = fields.GetSimpleIntegerFromBuffer();
  result.strErrorMsg = ReadText(fields);
  if (fields.Failed()) return;
  // The body doesn't hold the number, it comes from the header. An answer that belongs to no
  // request carries -404 here.
  result.nRequestID = static_cast<int32_t>(m_nAnswerID);
  LogKestro(m_strName + ".ProcessOpResult: " + result.ToString());
  // Copied because the result may be moved away below, while the code is needed once more at the
  // end.
  const TAlarmResultCode code = result.crResult;
  const platform::WindowId manager = g_AlarmManager;
  // An empty list is no error for the manager, so it gets a message of its own. With no manager
  // the other branch runs, where Post() logs that.
  if (code == TAlarmResultCode::crEmptyAlarmList && manager != 0) {
    SafePostMessage(manager, WM_NO_SERVER_ALARMS);
  } else {
    Post(WM_ALARM_OPERATION, std::move(result), "ProcessOpResult");
  }
  // The checksum that ProcessAlarmChecksum() left with the request is told after the result. It
  // has to happen before RequestDone(), which clears m_pAnswered.
  if (manager != 0 && m_pAnswered && m_pAnswered->nChecksum) {
    Log(RecordText("ProcessOpResult: Checksum=", *m_pAnswered->nChecksum, " RequestID=", m_nAnswerID));
    SafePostMessage(manager, WM_ALARM_CHECKSUM, *m_pAnswered->nChecksum);
  }
  // The server could not do it yet; the time limit makes way for others.
  if (code != TAlarmResultCode::crErrorExecutionUnavailable) RequestDone(m_nAnswerID);
}

// A fired alarm ends no request, so once it is read the queue and its countdown stay as they are.
void TAlarmProtocolDecoder::ProcessTriggerAssetAlarm(TFields& fields) {
  TAlarmTriggeredRec alarm;
  alarm.nServerAlarmID = fields.GetInt64FromBuffer2();
  alarm.AlarmType = fields.GetByteFromBuffer();
  alarm.AssetID.strTicker = ReadText(fields);
  alarm.dTargetPrice = fields.GetDoubleFromBuffer();
  alarm.dVariation = fields.GetDoubleFromBuffer();
  alarm.dTriggerPrice = fields.GetDoubleFromBuffer();
  alarm.dtTriggerDate = fields.GetDateTimeFromBuffer();
  // Nothing is posted from a message that was cut off, as the prices could be wrong.
  if (fields.Failed()) return;
  if (alarm.AssetID.strTicker.empty()) Report("ProcessTriggerAssetAlarm : ZeroLength Ticker");
  LogKestro(m_strName + ".ProcessTriggerAssetAlarm | " + alarm.ToString());
  Post(WM_ALARM_TRIGGERED, std::move(alarm), "ProcessTriggerAssetAlarm");
}

void TAlarmProtocolDecoder::ProcessTimeAlarmTriggered(TFields& fields) {
  TTimeAlarmTriggeredRec alarm;
  alarm.nServerAlarmID = fields.GetInt64FromBuffer2();
  alarm.satServerAlarmType = ReadCode<TServerAlarmType>(fields);
  alarm.dtTime = fields.GetDateTimeFromBuffer();
  alarm.bRepeat = ReadFlag(fields);
  if (fields.Failed()) return;
  LogKestro(m_strName + ".ProcessTimeAlarmTriggered | " + alarm.ToString());
  Post(WM_ALARM_TRIGGERED_TIME, std::move(alarm), "ProcessTimeAlarmTriggered");
}

void TAlarmProtocolDecoder::ProcessUserAlarms(TFields& fields) {
  std::vector<TUserAlarm> part;
  // Every alarm that is read sets this anew, so after the loop it holds the flag of the last one
  // in this part.
  bool last = false;
  const auto readAlarm = [&](TFields& entry) {
    const int64_t id = entry.GetInt64FromBuffer2();
    const auto type = ReadCode<TServerAlarmType>(entry);
    // The layout of an unknown type can't be read here. Such an entry adds no alarm and leaves the
    // flag as it was.
    if (type > TServerAlarmType::Time) return;
    if (type == TServerAlarmType::Time) {
      part.emplace_back(ReadUserTimeAlarm(entry, last));
    } else {
      part.emplace_back(ReadUserAssetAlarm(entry, type, last));
    }
    // Number and type stand in front of the entry, before it is known which kind of record to
    // make, so they are filled in afterwards.
    std::visit(
        [&](auto& alarm) {
          alarm.nServerAlarmID = id;
          alarm.satServerAlarmType = type;
        },
        part.back());
  };
  // Ends with the data as well as with the count, whichever comes first.
  for (uint8_t count = fields.GetByteFromBuffer(); count > 0 && HasMore(fields); --count) {
    ReadEntry(fields, readAlarm, false);
  }
  // One damaged entry discards the whole part, before anything of it is logged or collected.
  if (fields.Failed()) return;
  for (const TUserAlarm& alarm : part) {
    const char* const operation = std::holds_alternative<TTimeAlarmDataRec>(alarm)
                                      ? ".ProcessUserTimeAlarm: "
                                      : ".ProcessUserAssetAlarm: ";
    LogKestro(m_strName + operation + std::visit([](const auto& one) { return one.ToString(); }, alarm));
  }
  // Gives the alarms of all parts together once the last one is in. Before that it gives nothing,
  // and the method ends on the next line.
  auto alarms = m_Collected.Add({}, last, std::move(part));
  if (!alarms) return;
  // The request may be gone or be of another kind; then there is no date, and the listing doesn't
  // count as the full history.
  const auto* const data =
      m_pAnswered ? std::get_if<TAlarmGetUserAlarmsData>(&m_pAnswered->Request.pData) : nullptr;
  const bool isFull = data && data->dtLastUpdate == 0;
  Log(RecordText("ProcessUserAlarms: AlarmCount=", alarms->size(), " FullHistory=", isFull,
                 " RequestID=", m_nAnswerID));
  // The request is not ended here. It waits for ProcessOpResult(), which also passes on its
  // checksum.
  SafePostMessage(g_AlarmManager, WM_USER_ALARMS,
                  std::make_unique<std::vector<TUserAlarm>>(std::move(*alarms)), 0, isFull);
}

void TAlarmProtocolDecoder::ProcessAlarmChecksum(TFields& fields) {
  // Read as a signed number but used as 32 bits: -1 stands for 4294967295.
  const auto checksum = static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer());
  if (fields.Failed()) return;
  // During a listing the checksum waits with the request, so that the manager doesn't get it ahead
  // of the result. With no such request it is posted at once.
  if (m_pAnswered && m_pAnswered->Request.alrtType == TAlarmRequestType::GetUserAlarms) {
    m_pAnswered->nChecksum = checksum;  // told when the request ends
    Log(RecordText("ProcessAlarmChecksum: Checksum=", checksum, " RequestID=", m_nAnswerID));
  } else {
    SafePostMessage(g_AlarmManager, WM_ALARM_CHECKSUM, checksum);
  }
}

}  // namespace kestro
