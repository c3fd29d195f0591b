/*
 * Queues requests for the histories of series and keeps one under way at a time. AddRequestToQueue
 * merges or places a request, TakeNextHistoryRequest picks the next, and SendHistory moves it to
 * m_RequestDataSerieHistory and registers its question. One timer serves both to notice a missing
 * answer and to wake the queue when its requests have to pause. Time-outs and a lost session take
 * the current request out, after which it is queued again, handed over or dropped. Checksum
 * requests have a queue of their own, which gets its turn only when nothing in the other can go.
 */
#include "marketdata/HistoryRequestsU.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "api/ConnectorSenderU.h"
#include "calc/ICalcDaemon.h"
#include "calc/IDataManager.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/StatisticWriterU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranMessagesU.h"
#include "marketdata/ReplayManagerHandle.h"
#include "reference/ExchangeManagerU.h"

// How histories are asked for. HistoryResultU.cpp has what becomes of the answers.
namespace kestro {
namespace {

// The first two failures bring no pause; from the third on it grows by one answer time with each
// failure, up to the limit.
constexpr int32_t kQuickRetries = 3, kLongestPause = 24;  // time-outs

// The calculation's comparison of series has asked for it, and not somebody who wants to see it.
bool IsChecksum(const DataSerieRequest& request) { return request.ThreadID != 0; }

// Holds a reference to the series, so the predicate must not outlive it.
auto IsOf(const TDataSerieIdentifier& serie) {
  return [&serie](const auto& history) { return history.Request.DataSerieID == serie; };
}

}  // namespace

THistoryRequests::THistoryRequests(IRequestLine& line)
    : m_Line(line),
      m_tmrDataSerieTimer(
          "TLumeranClientProcessor.m_tmrDataSerieTimer", static_cast<uint32_t>(AnswerTime.load().count()),
          [this] { OnDataSerieTimerProc(); }, false) {}

THistoryRequests::~THistoryRequests() = default;

// ---- Waiting

void THistoryRequests::RequestDataSerie(DataSerieRequest request) {
  AddRequestToQueue({.Request = std::move(request), .nAsked = HighResNowNs()});
  SendRequestDataSerie();
}

// Takes new requests as well as those that are asked again. With bLast a download goes to the end
// instead of to its place by priority; a checksum request is appended in either case and never
// merged.
void THistoryRequests::AddRequestToQueue(THistory history, bool bLast) {
  DataSerieRequest& request = history.Request;
  request.bWaitOthers = request.bLocallySent = false;
  const std::string text = request.ToString();
  if (IsChecksum(request)) {
    if (!IsBatched(request)) {
      m_Line.LogRequestTime(
          fmt::format("TLumeranClientProcessor.AddRequestToQueue: Add ChecksumRequest: {} CountInQueue:{}",
                      text, m_lstHistoryCheckSum.size() + 1));
    }
    m_lstHistoryCheckSum.push_back(std::move(history));
    return;
  }
  // After OnTimeout has given a series up, the same stretch is not asked for again. A request for
  // another stretch lifts that entry further down, provided that it enters the queue and is not
  // covered by one already there.
  const auto givenUp = FindTimeouted(request.DataSerieID);
  if (!IsBatched(request) && givenUp != m_lstTimeoutedRequests.end() &&
      givenUp->Request.qidBegin == request.qidBegin && givenUp->Request.qidEnd == request.qidEnd) {
    m_Line.LogRequestTime(
        fmt::format("TLumeranClientProcessor.AddRequestToQueue: Ignore: Same request in timeoutedlist "
                    "{} CountInQueue:{}",
                    text, m_lstHistoryDataSeries.size()));
    return;
  }
  // Read now, since MergeAndInsert may move the history, and request with it, into the queue.
  const bool isBatched = IsBatched(request);
  std::string log = "TLumeranClientProcessor.AddRequestToQueue: " + request.DataSerieID.ToString() +
                    "\r\nOriginalRequest=" + text;
  std::string merged;
  if (const std::optional<size_t> index = MergeAndInsert(history, bLast, merged)) {
    log += "\r\n   AddedRequest=" + m_lstHistoryDataSeries[*index].Request.ToString() +
           "\r\n     AddedIndex=" + std::to_string(*index);
    if (givenUp != m_lstTimeoutedRequests.end()) m_lstTimeoutedRequests.erase(givenUp);
  }
  if (!isBatched) m_Line.LogRequest(log + merged);
}

// Answers the index of the inserted request, or nothing when another one fetches all of it. Each
// merge may cut the request, so the next one compares only what is left. Batched requests and
// Volume series skip the merging.
std::optional<size_t> THistoryRequests::MergeAndInsert(THistory& history, bool bLast, std::string& log) {
  DataSerieRequest& request = history.Request;
  THistories& queue = m_lstHistoryDataSeries;
  THistoryMerge merge;
  const DataSerieRequest* expanded = nullptr;
  // A merge without a step found no contact and must not overwrite one that did.
  const auto keep = [&](const THistoryMerge& next) {
    if (!next.strStep.empty()) merge = next;
  };
  if (!IsBatched(request) && request.DataSerieID.Level != TDataSerieLevel::Volume) {
    for (auto other = queue.rbegin(); other != queue.rend() && !merge.bCovered; ++other) {
      if (other->Request.DataSerieID != request.DataSerieID) continue;
      keep(MergeWithWaiting(request, other->Request));
      expanded = merge.bCovered ? &other->Request : nullptr;
    }
    const auto& current = m_RequestDataSerieHistory;
    // A checksum request under way does not count, as its answer is not meant for somebody who
    // wants to see the series.
    if (!merge.bCovered && current && !IsChecksum(current->Request) && IsOf(request.DataSerieID)(*current))
      keep(MergeWithCurrent(request, m_RequestDataSerieHistory->Request));
  }
  // Points into the queue, so it has to be read before the insertion below can move the elements.
  if (expanded) log = "\r\nExpandedRequest=" + expanded->ToString();
  std::optional<size_t> index;
  if (!merge.bCovered) {
    // Single trades come after everything else, and each kind in the order of its priorities.
    const bool isTrades = request.DataSerieID.IsTradeSerie();
    // With priorities 1 and 3 waiting, a new 2 goes between them. Among equal priorities the
    // higher Place() comes first, and on a tie the new one goes in front.
    const auto place = bLast ? queue.end() : std::ranges::find_if(queue, [&](const THistory& other) {
      const bool otherIsTrades = other.Request.DataSerieID.IsTradeSerie();
      if (otherIsTrades != isTrades) return otherIsTrades;
      if (other.Request.nPriority != request.nPriority) return other.Request.nPriority > request.nPriority;
      return other.Place() <= history.Place();
    });
    index = static_cast<size_t>(place - queue.begin());
    queue.insert(place, std::move(history));
  }
  log += "\r\n   CurrentCount=" + std::to_string(queue.size());
  if (!merge.strStep.empty()) log += "\r\n           Step=" + std::string(merge.strStep);
  return index;
}

// Only a request for single trades is also taken out while under way; any other runs on to its
// end. Its question stays in m_Questions, so that late packets still have an entry to go to.
void THistoryRequests::RemoveRequestsFromQueue(const TDataSerieIdentifier& serie) {
  std::erase_if(m_lstHistoryDataSeries, [&](const THistory& history) {
    if (!IsOf(serie)(history)) return false;
    m_Line.LogRequest("TLumeranClientProcessor.RemoveRequestFromQueue: " + history.Request.ToString());
    return true;
  });
  // The server goes on answering; the timer sees to the next request.
  if (serie.IsTradeSerie() && m_RequestDataSerieHistory && IsOf(serie)(*m_RequestDataSerieHistory)) {
    m_Line.LogRequest("TLumeranClientProcessor.RemoveRequestFromQueue: [Current] | " +
                      m_RequestDataSerieHistory->Request.ToString());
    m_RequestDataSerieHistory.reset();
  }
}

// Keeps how much longer patient requests, those preferred for their long wait, have held the line
// than everything else. After a patient turn of 4 seconds and 3 seconds of others the lead is 1; 2
// more bring it to 0 and not below, so others cannot save up time.
void THistoryRequests::CountTurn(int64_t now) {
  const int64_t took = now - std::exchange(m_nTurnBegan, now);
  m_nPatientAhead += std::exchange(m_bPatientHasTurn, false) ? took : -took;
  m_nPatientAhead = std::max<int64_t>(m_nPatientAhead, 0);
}

std::optional<THistoryRequests::THistory> THistoryRequests::TakeNextHistoryRequest() {
  const int64_t now = HighResNowNs();
  CountTurn(now);
  const auto isDue = [now](const THistory& history) { return history.nNotBefore <= now; };
  for (THistories* const queue : {&m_lstHistoryDataSeries, &m_lstHistoryCheckSum}) {
    // One may have to wait for others of its series. Any goes behind one whose answer may still come.
    const auto isFree = [&](const THistory& history) {
      // A request told to wait is held back while another of its series is due and does not wait
      // itself; a paused one holds back nobody. A request without a question lets one with a
      // question go first, because SendHistory would otherwise void that question. No request can
      // block itself by this test.
      return isDue(history) && std::ranges::none_of(*queue, [&](const THistory& other) {
               return (history.Request.bWaitOthers || (other.nQuestion != 0 && history.nQuestion == 0)) &&
                      isDue(other) && !other.Request.bWaitOthers && IsOf(history.Request.DataSerieID)(other);
             });
    };
    auto next = std::ranges::find_if(*queue, isFree);
    if (next == queue->end()) continue;
    const auto newest = next;
    // Runs from the back to the first free request and keeps the one with the earliest
    // WaitsSince(), if it was asked at least FewSeconds() before that first one. Any lead of the
    // patient ones skips the loop, so they cannot keep the line to themselves.
    for (auto other = queue->end(); m_nPatientAhead == 0 && --other != newest;) {
      if (other->WaitsSince() < next->WaitsSince() && other->nAsked <= newest->nAsked - FewSeconds() &&
          isFree(*other))
        next = other;
    }
    // Tells the next CountTurn to which side the time from now on belongs.
    m_bPatientHasTurn = next != newest;
    THistory history = std::move(*next);
    queue->erase(next);
    history.Request.bWaitOthers = false;
    return history;
  }
  return std::nullopt;
}

// Sends nothing while the line is not ready or a request is under way. When the waiting downloads
// are all held back, the timer leads here again through OnDataSerieTimerProc.
void THistoryRequests::SendRequestDataSerie() {
  if (!m_Line.CanSendRequest()) return;
  if (m_RequestDataSerieHistory) {
    if (m_lstHistoryDataSeries.size() == 1) {
      m_Line.LogRequest("TLumeranClientProcessor.SendRequestDataSerie : AlreadyRequesting: " +
                        m_RequestDataSerieHistory->Request.DataSerieID.ToString() + " | TryingToRequest: " +
                        m_lstHistoryDataSeries.front().Request.DataSerieID.ToString());
    }
    m_tmrDataSerieTimer.SetEnabled(true);
    return;
  }
  m_tmrDataSerieTimer.SetEnabled(false);
  if (std::optional<THistory> next = TakeNextHistoryRequest()) {
    SendHistory(std::move(*next));
  } else if (!m_lstHistoryDataSeries.empty()) {
    m_tmrDataSerieTimer.SetEnabled(true);  // they have to wait a while
  } else {
    m_Line.LogRequest("TLumeranClientProcessor.SendRequestDataSerie : [NoRequestsLeft]");
  }
}

// The local references point into history, so the frame and the texts are made before it moves to
// m_RequestDataSerieHistory.
void THistoryRequests::SendHistory(THistory history) {
  const DataSerieRequest& request = history.Request;
  const TAssetIdentifier& asset = request.DataSerieID.AssetID;
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const bool isReplay = exchanges && exchanges->IsReplay(asset.nBolsa);
  const std::string text = request.ToString();
  m_Line.LogRequest("TLumeranClientProcessor.SendRequestDataSerie : " +
                    std::string(IsBatched(request) ? "[Batches] | " : "[Request] | ") + text);
  if (!IsBatched(request)) {
    const char* const kind = isReplay ? "Replay   : " : IsChecksum(request) ? "Checksum : " : "Download : ";
    m_Line.LogRequestTime("TLumeranClientProcessor:   " + std::string(kind) + text);
  }
  const std::string frame = lumeran::SerieHistory(request, isReplay ? ToServerAsset(asset) : asset);
  history.nStart = HighResNowNs();
  // These counters belong to a single sending and start again with each one.
  history.nEmptyPackages = history.nDeletedCotations = 0;
  // With questions still open the time of the last sign stays, as sending more does not show that
  // the server answers.
  if (m_Questions.Empty()) m_nLastSign = history.nStart;
  // Nothing would tell its answer from that to another of its series: only one may wait for answers.
  for (THistory& other : m_lstHistoryDataSeries) {
    // Without its question it gets a fresh id when its turn comes.
    if (IsOf(request.DataSerieID)(other)) other.nQuestion = 0;
    FreeMemory(other.Request, 0);  // many may have begun
  }
  // A history that still has its question passes the id on, so both sendings share it and an
  // answer to either is known as this history's.
  history.nQuestion = m_Questions.Ask(request.DataSerieID, LastWanted(request), history.nQuestion);
  ReportProgress(history, request.nProgress);
  m_RequestDataSerieHistory = std::move(history);
  m_Line.SendRequest(frame);
  m_tmrDataSerieTimer.SetEnabled(true);
}

// ---- Sessions

void THistoryRequests::SessionBegins() {
  SessionEnded();  // a new login on a connection that is still there
  // Others than the host ask again after the login.
  std::erase_if(m_lstHistoryDataSeries, [](const THistory& history) { return !IsBatched(history.Request); });
  m_lstHistoryCheckSum.clear();
  // What went unanswered in the last session may be asked for again in this one.
  m_lstTimeoutedRequests.clear();
  SetPatience(0);
}

// Ends what depends on the connection. The open questions can get no answer any more, so they go,
// and waiting requests lose their ids. The current request is dropped if it is for a checksum,
// queued again if it is batched, and otherwise handed over with what has come so far.
void THistoryRequests::SessionEnded() {
  m_tmrDataSerieTimer.SetEnabled(false);
  CountTurn(HighResNowNs());  // the time without a line is nobody's
  m_Questions.Clear();
  for (THistory& waiting : m_lstHistoryDataSeries) waiting.nQuestion = 0;
  std::optional<THistory> history = std::exchange(m_RequestDataSerieHistory, std::nullopt);
  if (!history || IsChecksum(history->Request)) return;
  TPageDataSerie* const answer = history->Answer.get();
  std::string text =
      "TLumeranClientProcessor.RequestOnDisconect: History : " + history->Request.DataSerieID.ToString();
  if (answer && answer->Count() > 0) {
    text += fmt::format(" Count: {} Del: {} [{} - {}] Download", answer->Count(), history->nDeletedCotations,
                        answer->FirstQuoteID().ToString(), answer->LastQuoteID().ToString());
  } else {
    text += fmt::format(" Count: 0 Del:{}", history->nDeletedCotations);
  }
  m_Line.LogRequestTime(text, HighResNowNs() - history->nStart);
  if (IsBatched(history->Request)) {
    history->nQuestion = 0;
    AskAgain(std::move(*history));
  } else {
    if (answer && answer->Count() > 1)
      LogError("previous: " + answer->GetQuoteID(answer->Count() - 2).ToString());
    HandOver(std::move(*history), true);
  }
}

// ---- Time-outs

void THistoryRequests::OnDataSerieTimerProc() {
  m_tmrDataSerieTimer.SetEnabled(false);
  m_Line.LogRequest(fmt::format("TLumeranClientProcessor.OnDataSerieTimerProc: Timeout : TimerWas:{}",
                                m_tmrDataSerieTimer.Interval()));
  // Emptied before anything else, or the call at the end would find a request still under way.
  // Without a current request the timer has only woken the queue, and just that call remains to be
  // done.
  if (std::optional<THistory> history = std::exchange(m_RequestDataSerieHistory, std::nullopt)) {
    const std::string serie = history->Request.DataSerieID.ToString();
    SendStatistic(TStatisticType::stDataSerieTimeOut, serie);
    m_Line.LogRequestTime("TLumeranClientProcessor:   TimeOut  : " + serie);
    OnTimeout(std::move(*history));
  }
  SendRequestDataSerie();
}

// A request without failures, such as one cut off by the end of a session, returns to its place by
// priority and keeps the time at which it was asked. One that failed counts as asked now and goes
// to the end, behind the others.
void THistoryRequests::AskAgain(THistory history) {
  const int32_t failures = std::max(history.nFailures, history.nDamages);
  if (failures > 0) history.EndTurn(history.nAsked = HighResNowNs());
  if (failures >= kQuickRetries) {
    // Three failures give a pause of 1 answer time, four give 2, and from 26 on it stays at 24.
    const int64_t pauses = std::min(failures - kQuickRetries + 1, kLongestPause);
    history.nNotBefore = HighResNowNs() + pauses * std::chrono::nanoseconds(AnswerTime.load()).count();
  }
  AddRequestToQueue(std::move(history), failures > 0);
}

// The kind of request decides. A checksum request is handed over as it is, a batched one is asked
// again, and daily series and single trades are handed over without their partial answer. The rest
// are left to the calculation.
void THistoryRequests::OnTimeout(THistory history) {
  const DataSerieRequest& request = history.Request;
  const TDataSerieIdentifier serie = request.DataSerieID;
  if (IsChecksum(request)) {
    HandOver(std::move(history), true);
  } else if (IsBatched(request)) {
    // There is no limit to the attempts here; the count makes AskAgain put the request last and,
    // later, pause it.
    ++history.nFailures;
    AskAgain(std::move(history));
  } else if (serie.IsDailySerie() || serie.IsTradeSerie()) {
    history.Answer.reset();  // without its end it leaves a gap
    HandOver(std::move(history), true);
  } else {
    if (ICalcDaemon* const calc = g_CalcDaemonIntf) calc->CreateSerieLocally(serie);
    const bool hasItems = history.Answer && history.Answer->Count() > 0;
    // Only a request that brought no item is noted as given up, so one that was answered in part
    // may be asked for again. A series already noted needs no second entry.
    if (hasItems || FindTimeouted(serie) != m_lstTimeoutedRequests.end()) return;
    m_Line.LogRequest("TLumeranClientRTProcessor.AddToTimeoutedList: " + request.ToString());
    m_lstTimeoutedRequests.push_back(std::move(history));
  }
}

THistoryRequests::THistories::iterator THistoryRequests::FindTimeouted(const TDataSerieIdentifier& serie) {
  return std::ranges::find_if(m_lstTimeoutedRequests, IsOf(serie));
}

// ---- Progress

void THistoryRequests::ReportProgress(THistory& history, int32_t percent) const {
  // Progress only rises: a history fetched anew after a failure reports nothing until it passes
  // what was told before.
  if (percent <= history.nReported) return;
  history.nReported = history.Request.nProgress = percent;
  if (IsChecksum(history.Request)) return;
  const TDataSerieIdentifier& serie = history.Request.DataSerieID;
  // A host takes the report in place of the data manager, not in addition to it.
  if (IConnectorSender* const host = g_ConnectorSender) {
    host->AddProgressSafe({serie, percent});
  } else if (IDataManager* const dataManager = g_DataManager) {
    dataManager->AddQuoteSerieProgressSafe(serie, percent);
  }
}

// Maps the server's own progress to the first 90 percent: 500 becomes 45, and 1000 or more becomes
// 90. Answers whether any request is under way, even one for another series.
bool THistoryRequests::ProcessServerProgress(const TDataSerieIdentifier& serie, int32_t permille) {
  constexpr double kShare = 0.09;  // of a thousandth; the rest is for the download
  // Comes before the series is compared, so that progress of any series counts as a sign.
  NoteSign();
  if (m_RequestDataSerieHistory && IsOf(serie)(*m_RequestDataSerieHistory))
    ReportProgress(*m_RequestDataSerieHistory,
                   static_cast<int32_t>(std::llrint(std::min(permille, 1'000) * kShare)));
  return m_RequestDataSerieHistory.has_value();
}

}  // namespace kestro
