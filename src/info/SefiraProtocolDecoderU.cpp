/*
 * Keeps requests to the Sefira service in m_lstPendingMessages until an answer, an error or a
 * disconnect ends them, and routes answers to their handlers. Messages lead to Request, which
 * merges or drops duplicates, numbers the request, builds its frame and sends it if the service is
 * connected. Two kinds of Zeredi request are paced: few are out at once, and a timer takes back
 * late ones. ProcessMessage finds a request by its number; RequestDone erases it and lets the next
 * paced one go. ExecuteCreate must run before ATV subscriber messages are handled.
 */
#include "info/SefiraProtocolDecoderU.h"

#include <algorithm>
#include <utility>

#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

using enum TSefiraRequestType;

// Counted for each paced kind on its own, so three ARRG and three ATV history requests can be out
// together.
constexpr size_t kMaxPacedRequests = 3;
constexpr uint32_t kPacedTimeout = 2'000;  // ms after the last one was sent

std::string OperationName(TSefiraRequestType type) {
  constexpr TCodeName kNames[] = {
      {-3, "SendCryptoCalendarEventsRequest"}, {1, "SendFinancialsBasicDataRequest"},
      {2, "SendFinancialsFullDataRequest"},    {3, "SendCalendarEventsRequest"},
      {4, "SendCalendarCountriesRequest"},     {5, "SendServerIconInfoRequest"},
      {6, "SendServerIconFileRequest"},        {7, "SendCryptoCalendarCategoriesRequest"},
      {11, "SendCalendarCategoriesRequest"},   {12, "SendZerediARRGRequest"},
      {13, "SendZerediATVSubscriberRequest"},  {15, "SendZerediATVHistoryRequest"},
      {16, "SendRequestInsiderInformation"},   {17, "SendSubsUnsSubscribeInsiderInformation"},
      {18, "SendRequestInsiderRanking"},       {19, "SendInsiderAlarmRequest"},
      {20, "SendInsiderSummaryRequest"},       {21, "SendInsiderScreeningRequest"}};
  return "TSefiraProtocolDecoder." + CodeToName(kNames, type) + ": ";
}

// What the user did a while ago is not done all of a sudden.
bool IsSentLater(TSefiraRequestType type) {
  // SendAllPendingMessages passes over an unsent request of these three kinds when the connection
  // comes back; they get their one try in Request.
  return type != artServerIconFile && type != artInsiderAlarm && type != artInsiderScreening;
}

void TellZerediManagers(TServiceConnectionStatus state) {
  // The unary plus turns each handle into a plain value, so that both have one type in the braced
  // list. A zero handle means there is no window to tell.
  for (const platform::WindowId window : {+g_ZerediDataManagerHandle, +g_CalcZerediDataManagerHandle}) {
    if (window != 0) SafePostMessage(window, WM_SERVICE_STATE, 0, static_cast<int64_t>(state));
  }
}

}  // namespace

// The timer callbacks name their queue by index, so the order of the two entries and the indices 0
// and 1 must be changed together. The callbacks and the handlers registered below hold this, so
// the decoder must stay alive and in place as long as they can be called.
TSefiraProtocolDecoder::TSefiraProtocolDecoder(TInfoClientProcessor& processor)
    : m_InfoClientProcessor(processor),
      m_arPaced{{{artZerediARRGData,
                  "ZerediARRG",
                  WM_ZEREDI_ARRG_DATA_ERROR,
                  {"TSefiraProtocolDecoder.m_tmrZerediARRGTimer", kPacedTimeout,
                   [this] { OnTimeout(m_arPaced[0]); }, false}},
                 {artZerediATVHistory,
                  "ZerediATVHistory",
                  WM_ZEREDI_ATV_HISTORY_DATA_ERROR,
                  {"TSefiraProtocolDecoder.m_tmrZerediATVHistoryTimer", kPacedTimeout,
                   [this] { OnTimeout(m_arPaced[1]); }, false}}}} {
  // Ties each message to a request type and to the data it carries. ProcessError relies on these
  // pairs: it reads a string from a paced request and TServerIconFileData from an icon info
  // request without checking for null.
  Accept<TBasicFinancialsDataRec>(WM_FINANCIALS_BASIC_DATA, artFinancialBasic);
  Accept<TFullFinancialsDataRec>(WM_FINANCIALS_FULL_DATA, artFinancialFull);
  Accept<CalendarEventsRec>(WM_ECONCALENDAR_EVENTS, artEconomicCalendarEvents);
  Accept<CryptoCalendarEventsRec>(WM_CRYPTOCALENDAR_EVENTS, artCryptoCalendarEvents);
  Accept<CalendarCountriesListRec>(WM_ECONCALENDAR_COUNTRIES_LIST, artEconomicCalendarCountries);
  // No data comes with the categories, so these requests hold std::monostate.
  Accept<void>(WM_CALENDAR_CATEGORIES, artCalendarCategories);
  Accept<void>(WM_CALENDAR_CATEGORIES_CRYPTO, artCryptoCalendarCategories);
  Accept<TServerIconFileData>(WM_SERVER_ICON_INFO, artServerIconInfo);
  Accept<TServerIconFileData>(WM_SERVER_ICON_FILE, artServerIconFile);
  Accept<std::string>(WM_REQUEST_ZEREDI_ARRG_DATA, artZerediARRGData);
  Accept<std::string>(WM_REQUEST_ZEREDI_ATV_HISTORY_DATA, artZerediATVHistory);
  Accept<TSubsInsiderInformation>(WM_SUBSCRIBE_INSIDER_INFORMATION, artInsiderSubscribe);
  Accept<TInsiderInformationRequest>(WM_REQUEST_INSIDER_INFORMATION, artInsiderHistory);
  Accept<TInsiderRankingRequest>(WM_REQUEST_INSIDER_RANKING, artInsiderRanking);
  Accept<TInsiderServerScreening>(WM_REQUEST_INSIDER_SCREENING, artInsiderScreening);
  Accept<TInsiderServerAlarm>(WM_REQUEST_INSIDER_ALARM, artInsiderAlarm);
  Accept<TInsiderServerSummary>(WM_REQUEST_INSIDER_SUMMARY, artInsiderSummary);

  // Bypasses Request, so a coin list request never enters the pending list.
  processor.OnRequest<CalendarCryptoListRequestRec>(
      WM_CRYPTOCALENDAR_CRYPTOS_LIST,
      [this](const CalendarCryptoListRequestRec& request) { SendCalendarCryptoListRequest(request); });
  // Subscriptions are queued first and reach Request when WM_SEND_ZEREDI_ATV_SUBSCRIBER is
  // handled.
  processor.OnRequest<TZerediATVSubscriberReq>(
      WM_REQUEST_ZEREDI_ATV_SUBSCRIBER,
      [this](TZerediATVSubscriberReq request) { m_mqhZerediATVSubscriber->Send(std::move(request)); });
  processor.OnRequest(WM_SEND_ZEREDI_ATV_SUBSCRIBER, [this] { SendZerediATVSubscribers(); });
}

template <class T>
void TSefiraProtocolDecoder::Accept(uint32_t message, TSefiraRequestType type) {
  // With void there is no payload to receive, and the branch for T is not even compiled.
  if constexpr (std::is_void_v<T>) {
    m_InfoClientProcessor.OnRequest(message, [this, type] { Request(type, {}); });
  } else {
    m_InfoClientProcessor.OnRequest<T>(message, [this, type](T data) { Request(type, std::move(data)); });
  }
}

void TSefiraProtocolDecoder::ExecuteCreate() {
  // The queue is bound to the thread that runs this call, not to the one that constructed the
  // decoder. Until then there is no queue to send to or drain.
  m_mqhZerediATVSubscriber.emplace(platform::CurrentThreadId(), WM_SEND_ZEREDI_ATV_SUBSCRIBER);
}

void TSefiraProtocolDecoder::ExecuteDestroy() {
  for (TPacedRequests& paced : m_arPaced) paced.tmrTimeout.SetEnabled(false);
}

void TSefiraProtocolDecoder::Disconnect() {
  // The requests are dropped, not kept for the next connection. m_nRequestID is not reset, so an
  // answer to an old number cannot be taken for one to a new request.
  m_lstPendingMessages.clear();
  m_Collected.Clear();
  for (TPacedRequests& paced : m_arPaced) paced.tmrTimeout.SetEnabled(false);
  TellZerediManagers(TServiceConnectionStatus::scsDisconnected);
}

void TSefiraProtocolDecoder::ConnectionStatusChanged(TServiceConnectionStatus state) {
  // The new state is stored before anything is sent, because CanSend reads it. A repeated state
  // sends nothing again, but the Zeredi managers are told in any case.
  if (std::exchange(m_scsSefiraServiceConnection, state) != state) {
    SendAllPendingMessages();
    m_InfoClientProcessor.Log("TSefiraProtocolDecoder.ConnectionStatusChanged: " +
                              ConnectionStatusToStr(state));
  }
  TellZerediManagers(state);
}

// Requests

void TSefiraProtocolDecoder::Request(TSefiraRequestType type, TSefiraRequestData data) {
  // Both checks come before the number is given out, so a merged or repeated request uses none.
  // The merge goes first, as it has to change the pending request and not just find it.
  if (AppendToPendingCalendarEventsRequest(data) || CheckAlreadyRequested(type, data)) return;
  TSefiraDataRequest request{.nRequestID = ++m_nRequestID, .artType = type, .pData = std::move(data)};
  request.strFrame = BuildSefiraFrame(request);
  // Nothing is pending yet at this point, so a frame that cannot be built leaves just a gap in the
  // numbers.
  if (request.strFrame.empty()) return LogError(OperationName(type) + "Too long");

  m_lstPendingMessages.push_back(std::move(request));
  // The list keeps its elements in place, so the reference holds while others are added. Send may
  // erase the request, so it has to come last.
  TSefiraDataRequest& pending = m_lstPendingMessages.back();
  if (const TPacedRequests* const paced = FindPaced(type)) {
    m_InfoClientProcessor.Log(RecordText("TSefiraProtocolDecoder.Enqueue", paced->strName,
                                         "Request: ", SefiraDataRequestToStr(pending), QueueText(*paced)));
  }
  Send(pending);
}

// One answer serves all calendars that ask for the same events.
bool TSefiraProtocolDecoder::AppendToPendingCalendarEventsRequest(const TSefiraRequestData& data) {
  // Crypto events are another type in the variant and are not merged here.
  const auto* const added = std::get_if<CalendarEventsRec>(&data);
  if (!added) return false;
  for (TSefiraDataRequest& request : m_lstPendingMessages) {
    auto* const pending = std::get_if<CalendarEventsRec>(&request.pData);
    if (!pending || !SameCalendarEvents(*pending, *added)) continue;
    // Must be sorted and free of duplicates, as the binary search below needs it. With {2, 5}
    // pending and {5, 3} added, 5 is found, 3 goes in between, and the result is {2, 3, 5}. The
    // frame already built is left as it is.
    std::vector<int32_t>& ids = pending->lstCalendarID;
    const auto isForAll = [](const std::vector<int32_t>& list) { return !list.empty() && list[0] == -1; };
    // A list that starts with -1 stands for all calendars and replaces the single ids; the loop
    // then ends at once, as it does when the pending request was already for all.
    if (isForAll(added->lstCalendarID)) ids = {-1};
    for (const int32_t id : added->lstCalendarID) {
      if (isForAll(ids)) break;
      const auto place = std::ranges::lower_bound(ids, id);
      if (place == ids.end() || *place != id) ids.insert(place, id);
    }
    m_InfoClientProcessor.Log(OperationName(request.artType) + "Appended | " +
                              SefiraDataRequestToStr(request));
    return true;
  }
  return false;
}

bool TSefiraProtocolDecoder::CheckAlreadyRequested(TSefiraRequestType type,
                                                   const TSefiraRequestData& data) const {
  for (const TSefiraDataRequest& request : m_lstPendingMessages) {
    // T is deduced from the comparison function passed in. Both sides must hold that T, since
    // std::get_if gives null for another kind and the pair then counts as different.
    const auto isSame = [&]<class T>(bool (*same)(const T&, const T&)) {
      const T *a = std::get_if<T>(&request.pData), *b = std::get_if<T>(&data);
      if (!a || !b || !same(*a, *b)) return false;
      m_InfoClientProcessor.Log("TSefiraProtocolDecoder.CheckAlreadyRequested: " +
                                SefiraDataRequestToStr(request));
      m_InfoClientProcessor.Log(OperationName(type) + "Already Requested " + b->ToString());
      return true;
    };
    // Other kinds of data are not compared, so equal requests of those kinds are each sent.
    if (isSame(SameInsiderInformationRequest) || isSame(SameInsiderSubscription) ||
        isSame(SameInsiderRankingRequest))
      return true;
  }
  return false;
}

TSefiraDataRequest* TSefiraProtocolDecoder::GetPendingRequest(int32_t nRequestID) {
  // Null when the request has ended or never existed. The pointer stays valid while the list
  // changes around it, until RequestDone or Disconnect removes that element.
  const auto found = std::ranges::find(m_lstPendingMessages, nRequestID, &TSefiraDataRequest::nRequestID);
  return found != m_lstPendingMessages.end() ? &*found : nullptr;
}

// Ends a request and, for a paced kind, gives its place to the next in the queue. With three sent
// and two waiting, one answer leaves two out, SendPaced sends one more, and the queue holds four.
// The number is taken by value because Send passes it from the very request that is erased here.
void TSefiraProtocolDecoder::RequestDone(int32_t nRequestID, TSefiraRequestType answered) {
  const auto complete = [&](const TPacedRequests& paced, std::string_view text) {
    if (!IsDeveloper()) return;
    m_InfoClientProcessor.Log(RecordText("TSefiraProtocolDecoder.Request", paced.strName, "Complete: ", text,
                                         "| Success=True", QueueText(paced)));
  };
  const auto found = std::ranges::find(m_lstPendingMessages, nRequestID, &TSefiraDataRequest::nRequestID);
  // The pending list and the timers stay untouched; the answered type just serves to word the log
  // for a paced kind.
  if (found == m_lstPendingMessages.end()) {
    if (const TPacedRequests* const paced = FindPaced(answered))
      complete(*paced, RecordText("pRequest=nil| RequestID=", nRequestID));
    return m_InfoClientProcessor.Log("TSefiraProtocolDecoder.RequestDone: Not Found: " +
                                     std::to_string(nRequestID));
  }
  // The text and the paced queue are taken from the request before it is erased.
  const std::string text = SefiraDataRequestToStr(*found);
  TPacedRequests* const paced = FindPaced(found->artType);
  m_lstPendingMessages.erase(found);
  // Drops parts gathered under this number, so that they do not outlive the request.
  m_Collected.Forget(nRequestID);
  if (paced) {
    // Stopped here because SendPaced turns it on again if requests of this kind are still out.
    paced->tmrTimeout.SetEnabled(false);
    complete(*paced, text);
    SendPaced(*paced);
  }
  m_InfoClientProcessor.Log("TSefiraProtocolDecoder.RequestDone: " + text);
}

// Sending

bool TSefiraProtocolDecoder::CanSend() const {
  // Two conditions: the client can send at all, and the Sefira service behind it has reported that
  // it is connected.
  return m_InfoClientProcessor.CanSendMessage() &&
         m_scsSefiraServiceConnection == TServiceConnectionStatus::scsServiceConnected;
}

// May end the request.
void TSefiraProtocolDecoder::Send(TSefiraDataRequest& request) {
  // The queue decides what goes out, so this may send an older request of the kind and leave this
  // one waiting.
  if (TPacedRequests* const paced = FindPaced(request.artType)) return SendPaced(*paced);
  if (!CanSend()) return;
  // If this fails, bSent stays false and SendAllPendingMessages can pick the request up later.
  request.bSent = m_InfoClientProcessor.Send(request.strFrame);
  const bool hasData = !std::holds_alternative<std::monostate>(request.pData);
  m_InfoClientProcessor.Log(OperationName(request.artType) +
                            (hasData
                                 ? SefiraDataRequestToStr(request)
                                 : RecordText("bSent=", request.bSent, "nRequestID=", request.nRequestID)));
  const auto* const subscription = std::get_if<TSubsInsiderInformation>(&request.pData);
  // No answer is awaited for an unsubscription, so it ends as soon as it is out. The reference is
  // dangling after this call.
  if (subscription && !subscription->bSubscribe && request.bSent) RequestDone(request.nRequestID);
}

// Fills the free places of one queue in list order, then sets the timer to match. With one sent
// and four waiting it sends two more, logging 1 and then 0 places left.
void TSefiraProtocolDecoder::SendPaced(TPacedRequests& paced) {
  size_t sent = CountSent(paced);
  bool isWaiting = sent > 0;  // for an answer, or to try again
  for (TSefiraDataRequest& request : m_lstPendingMessages) {
    // The connection is checked again on each pass, since a send may change it.
    if (sent >= kMaxPacedRequests || !CanSend()) break;
    if (request.artType != paced.artType || request.bSent) continue;
    paced.tmrTimeout.SetEnabled(false);  // the countdown begins anew
    request.bSent = m_InfoClientProcessor.Send(request.strFrame);
    if (request.bSent) ++sent;
    // Set even when the send failed, so that the timer runs and OnTimeout tries again.
    isWaiting = true;
    m_InfoClientProcessor.Log(OperationName(paced.artType) + SefiraDataRequestToStr(request) +
                              RecordText(" | AvailableRequests=", kMaxPacedRequests - sent));
  }
  // With nothing out and nothing tried the timer stays off; a new request or a change of the
  // connection status starts the queue again.
  paced.tmrTimeout.SetEnabled(isWaiting);
  if (!IsDeveloper()) return;
  m_InfoClientProcessor.Log(
      RecordText("TSefiraProtocolDecoder.Process", paced.strName, "Queue: ", QueueText(paced)));
}

// Takes back one request per timeout, the first sent one in the list, and puts it at the end. With
// A, B and C sent and D waiting, A is freed, D goes out in its place and A waits behind it. With
// no D, A is sent again at once under its old number.
void TSefiraProtocolDecoder::OnTimeout(TPacedRequests& paced) {
  paced.tmrTimeout.SetEnabled(false);
  const auto late = std::ranges::find_if(m_lstPendingMessages, [&](const TSefiraDataRequest& request) {
    return request.artType == paced.artType && request.bSent;
  });
  // None is found when the timer ran for a failed send; then the queue is just tried again.
  if (late != m_lstPendingMessages.end()) {
    late->bSent = false;
    m_Collected.Forget(late->nRequestID);  // the answer begins anew, too
    // Splicing moves the node itself, so late still points to the request for the log below.
    m_lstPendingMessages.splice(m_lstPendingMessages.end(), m_lstPendingMessages, late);
    if (IsDeveloper()) {
      m_InfoClientProcessor.Log(RecordText("TSefiraProtocolDecoder.Timeout", paced.strName,
                                           "Request: ", SefiraDataRequestToStr(*late), QueueText(paced)));
    }
  }
  SendPaced(paced);
}

void TSefiraProtocolDecoder::SendAllPendingMessages() {
  if (!CanSend()) return;
  std::vector<int32_t> waiting;  // by id, since sending may end requests
  for (const TSefiraDataRequest& request : m_lstPendingMessages) {
    // Paced kinds are left out here because SendPaced handles their limit at the end.
    const bool isNext = !request.bSent && IsSentLater(request.artType) && !FindPaced(request.artType);
    if (isNext) waiting.push_back(request.nRequestID);
  }
  for (const int32_t id : waiting) {
    // Looked up again by number, as an earlier pass may have erased requests.
    if (TSefiraDataRequest* const request = GetPendingRequest(id)) Send(*request);
  }
  for (TPacedRequests& paced : m_arPaced) SendPaced(paced);
}

// The caller numbers these; nothing waits for their answer.
void TSefiraProtocolDecoder::SendCalendarCryptoListRequest(const CalendarCryptoListRequestRec& request) {
  // Without a connection the request is dropped and not kept for later.
  if (!CanSend()) return;
  const bool sent = m_InfoClientProcessor.Send(BuildCoinListFrame(request));
  m_InfoClientProcessor.Log(RecordText("TSefiraProtocolDecoder.SendCalendarCryptoListRequest: bSent=", sent,
                                       "nRequestID=", request.nID, "nMinRank=", request.nMinRank,
                                       "nMaxRank=", request.nMaxRank));
}

void TSefiraProtocolDecoder::SendZerediATVSubscribers() {
  constexpr size_t kAtOnce = 40;
  constexpr int32_t kPause = 100;  // ms
  const bool more = m_mqhZerediATVSubscriber->Drain(
      kAtOnce, kPause, "TInfoClient.ProcessMessage : ", [this](TZerediATVSubscriberReq request) {
        // From here a subscription is numbered and kept pending like other requests.
        Request(artZerediATVSubscriber, std::move(request));
      });
  if (!more) return;
  LogPerformance("TInfoClient.HandleSendZerediATVSubscriber : Count=" +
                     std::to_string(m_mqhZerediATVSubscriber->GetCount()),
                 0, PerformanceLogType::pltInfo);
}

// Null means that the type is not paced, and callers use it as that test.
TSefiraProtocolDecoder::TPacedRequests* TSefiraProtocolDecoder::FindPaced(TSefiraRequestType type) {
  const auto found = std::ranges::find(m_arPaced, type, &TPacedRequests::artType);
  return found != m_arPaced.end() ? &*found : nullptr;
}

// Found by counting instead of being kept in a field, so it cannot drift from the bSent flags.
size_t TSefiraProtocolDecoder::CountSent(const TPacedRequests& paced) const {
  return std::ranges::count_if(m_lstPendingMessages, [&](const TSefiraDataRequest& request) {
    return request.artType == paced.artType && request.bSent;
  });
}

std::string TSefiraProtocolDecoder::QueueText(const TPacedRequests& paced) const {
  const auto size = std::ranges::count(m_lstPendingMessages, paced.artType, &TSefiraDataRequest::artType);
  // The subtraction is unsigned but cannot wrap: a paced request is marked as sent in SendPaced
  // alone, which stops at the limit. With five in the queue and two sent it gives QueueSize=5 and
  // AvailableRequests=1.
  return RecordText(" | QueueSize=", size, " | AvailableRequests=", kMaxPacedRequests - CountSent(paced));
}

// Answers

struct TSefiraProtocolDecoder::TAnswerKind {
  // The number that the service gives the answer, which can differ from that of the request type.
  uint8_t nSubID;
  void (TSefiraProtocolDecoder::*Process)(TAnswer&);
};

void TSefiraProtocolDecoder::ProcessMessage(std::string_view frame) {
  using T = TSefiraProtocolDecoder;
  constexpr uint8_t kCoinList = 8;
  // Not to be matched with TSefiraRequestType by number: ATV history is asked for with 15 and
  // answered with 16, while insider history is asked for with 16 and answered with 17.
  static constexpr TAnswerKind kAnswers[] = {{0, &T::ProcessError},
                                             {3, &T::ProcessCalendarEvents},
                                             {4, &T::ProcessEconomicCalendarCountries},
                                             {5, &T::ProcessIconInfo},
                                             {6, &T::ProcessIconFile},
                                             {7, &T::ProcessCryptoCalendarCategories},
                                             {kCoinList, &T::ProcessCalendarCryptoList},
                                             {11, &T::ProcessCalendarCategories},
                                             {12, &T::ProcessZerediARRGData},
                                             {13, &T::ProcessZerediATVSubscriber},
                                             {14, &T::ProcessZerediATVSubscriberError},
                                             {16, &T::ProcessZerediATVHistoryData},
                                             {17, &T::ProcessInsiderHistory},
                                             {18, &T::ProcessInsiderRanking},
                                             {19, &T::ProcessInsiderAlarm},
                                             {20, &T::ProcessInsiderAlarmSummary},
                                             {21, &T::ProcessInsiderScreening},
                                             {22, &T::ProcessInsiderAlarmTrigger}};

  TProtocolFieldDecoder fields = FieldsOf(frame);
  const int32_t requestID = fields.GetSimpleIntegerFromBuffer();
  const uint8_t subID = fields.GetByteFromBuffer();
  // Coin lists carry a number of the caller's.
  if (requestID > m_nRequestID && subID != kCoinList) {
    // A number above the last one given out cannot be ours. With m_nRequestID at 12, 13 is
    // rejected, while -1, used for answers outside a request, passes.
    return TExceptionObject::SilentException(nullptr,
                                             RecordText("TSefiraProtocolDecoder.ProcessMessage: MsgID=",
                                                        subID, " RequestID=", requestID, " > ", m_nRequestID),
                                             TExceptionReportKind::rkInformation);
  }
  const auto kind = std::ranges::find(kAnswers, subID, &TAnswerKind::nSubID);
  // An unknown sub id is ignored, and after a failed read the sub id means nothing, so no handler
  // runs.
  if (kind != std::end(kAnswers) && !fields.Failed()) {
    // The request is null for messages that belong to none, or whose request has ended; handlers
    // have to expect that.
    TAnswer answer{requestID, GetPendingRequest(requestID), fields};
    // An answer of many parts is late only when the next one is.
    TPacedRequests* const paced = answer.pRequest ? FindPaced(answer.pRequest->artType) : nullptr;
    // Has to come before the handler, which may end the request and stop the timer; restarting
    // afterwards would set it running for an empty queue.
    if (paced) paced->tmrTimeout.Restart();
    (this->*kind->Process)(answer);
  }
  if (fields.Failed()) m_InfoClientProcessor.ReportBadFrame("TSefiraProtocolDecoder.ProcessMessage", frame);
}

void TSefiraProtocolDecoder::ProcessError(TAnswer& answer) {
  const std::string text = answer.fields.GetStringFromBufferUTF8();
  if (answer.fields.Failed()) return;
  if (answer.pRequest) {
    // Kept in a local, so the steps below do not depend on the request still being there after the
    // calendars are told.
    const TSefiraRequestType type = answer.pRequest->artType;
    PostWhatCameOfCalendar(answer);
    if (type == artServerIconInfo) {
      // The thread that asked for the icon gets its own copy of the request data, as the request
      // is erased at the end.
      SafePostThreadMessage(g_nFilesThreadID, WM_SERVER_ICON_ERROR,
                            std::make_unique<TServerIconFileData>(*answer.Data<TServerIconFileData>()));
    }
    // Each paced queue has its own error message, and the string of the request tells the manager
    // which ticker failed.
    if (const TPacedRequests* const paced = FindPaced(type))
      PostZerediError(paced->nErrorMessage, *answer.Data<std::string>());
  }
  if (!GetRunModeSettings().bQuietLog) {
    m_InfoClientProcessor.Log("TSefiraProtocolDecoder.ProcessError: MsgType: " +
                              (answer.pRequest
                                   ? SefiraRequestTypeToStr(answer.pRequest->artType) + " | ERROR: " + text
                                   : "pRequest = nil"));
  }
  // An error ends the request like an answer does. It is not tried again, and a paced queue moves
  // on to its next one.
  RequestDone(answer.nRequestID);
}

}  // namespace kestro
