/*
 * Checks stored series against the server on one worker thread; work on the queues is posted to it
 * as tasks, so they need no lock. The front of the check queue is sent to the data feed, and an
 * answer, a timeout or a clear takes it out again. An answer ends in a match, a rebuild request
 * for the history, or an entry in the correction queue. While m_bRequested is true, the front
 * entry is the one the server was asked for, and the steps that remove that entry also reset the
 * flag.
 */
#include "series/DataCheckerDaemonU.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "series/SerieChecksumU.h"

// What is to be checked, and what becomes of it. DataCheckerFixU.cpp corrects the days that differ.
namespace kestro {

// ---- From any thread

TDataCheckerDaemon::TDataCheckerDaemon() : m_Thread("Kestro.Checksum", [this] { Execute(); }) {
  m_Thread.SetPriority(platform::Thread::Priority::Lowest);
  WriteMessagesLog(fmt::format("TDataCheckerDaemon     Thread:{0} (#{0:08X})", m_Thread.Id()));
  if (const IDataFeedManager* const dataFeed = g_DataFeeder)
    m_arServerExchanges.Set(std::make_shared<TServerExchanges>(dataFeed->GetExchanges()));
  WriteMessagesLog("TDataCheckerDaemon     Creation Completed");
}

// The join has to happen in the body: m_Thread is declared before the queues, so they are
// destroyed first, and a thread still running would work on destroyed deques.
TDataCheckerDaemon::~TDataCheckerDaemon() {
  m_Thread.Quit();
  m_Thread.Join();
}

// ProcessMessage runs the task whatever its message number is; the number only supplies the name
// for timing and error texts.
void TDataCheckerDaemon::Call(uint32_t message, std::function<void()> task) {
  SafePostThreadMessage(m_Thread.Id(), message, std::make_unique<std::function<void()>>(std::move(task)));
}

void TDataCheckerDaemon::LoginResult(const TServerExchanges& arExchanges) {
  // The list is replaced as a whole, so a task that already holds the earlier pointer finishes
  // with a consistent list.
  m_arServerExchanges.Set(std::make_shared<TServerExchanges>(arExchanges));
  LogChecksum("TDataCheckerDaemon.HandleLoginResult: " + ServerExchangeCodesToStr(arExchanges));
}

void TDataCheckerDaemon::CheckDataSerie(DataSerieChecksumRequest Request) {
  // The thread must be started before Call posts to it. With call_once, a second caller arriving
  // at the same time waits until the start has returned.
  std::call_once(m_Started, [this] { m_Thread.Start(); });
  Call(WM_CHECK_ASSET_CHECKSUM, [this, Request = std::move(Request)] {
    const TDataSerieIdentifier& id = Request.DataSerieID;
    const std::shared_ptr<const TServerExchanges> all = m_arServerExchanges.Get();
    // Nobody would answer, and all others would wait for that.
    if (!ContainsServerExchangeRec(*all, FindServerExchange(*all, id.AssetID.nBolsa))) return;
    // A series that waits or is still being corrected is not queued twice; the dates and rebuild
    // count of the second request are dropped with it.
    const bool isKnown =
        std::ranges::find(m_lstPendingChecksum, id, &DataSerieChecksumRequest::DataSerieID) !=
            m_lstPendingChecksum.end() ||
        std::ranges::any_of(m_lstPendingFix, [&](const TFix& fix) { return fix.Check.DataSerieID == id; });
    if (isKnown) return;
    m_lstPendingChecksum.push_back(Request);
    // Only a first entry needs a push; later ones are reached when those before them leave. A
    // series that arrives at an empty queue during a correction is asked for at once, so several
    // corrections can pile up.
    if (m_lstPendingChecksum.size() == 1) HandleDataSerieChecksum();
  });
}

void TDataCheckerDaemon::AddChecksumResult(const DataSerieChecksumRequest& Request,
                                           DataSerieChecksumAssetRec Result, bool bIsIndex) {
  Call(WM_DATA_SERIE_CHECKSUM_RESULT, [this, Request, Result = std::move(Result), bIsIndex] {
    HandleDataSerieChecksumResult(Request, Result, bIsIndex);
  });
}

void TDataCheckerDaemon::ClearChecksum(const TServerExchanges& arExchanges) {
  // The queues are filled on the thread alone, so before it runs there is nothing to clear. The
  // list is captured by value because the task outlives this call.
  if (m_Thread.IsRunning()) Call(WM_CLEAR_CHECKSUM, [=, this] { HandleClearChecksum(arExchanges); });
}

// ---- On the thread

void TDataCheckerDaemon::Execute() {
  // Quit is tested before each read, so tasks still queued when it is seen are left undone.
  platform::Message message;
  while (!platform::QuitRequested() && platform::ReadMessage(message)) ProcessMessage(message);
  LogKestro("TDataCheckerDaemon.ExecuteDestroy ThreadID=" + std::to_string(m_Thread.Id()));
}

void TDataCheckerDaemon::ProcessMessage(platform::Message& message) {
  constexpr int64_t kSlow = 1'000'000'001;  // ns
  const std::string name = GetWindowMessageName(static_cast<int32_t>(message.id));
  CallTimed("TDataCheckerDaemon.ProcessMessage(" + name + "): ", kSlow, PerformanceLogType::pltChecksum, [&] {
    CallReported(this, "TDataCheckerDaemon.ProcessMessage : " + name + " ", [&] {
      if (const auto task = message.Take<std::function<void()>>()) return (*task)();
      if (message.id == WM_DATA_SERIE_CHECKSUM_TIMEOUT) return HandleChecksumTimeout();
      if (message.id == WM_CHECK_ASSET_FIX_RESULT)
        return HandleDataSerieFixResult(message.Take<DataSerieHistorySignal>());
      platform::DispatchMessage(message);
    });
  });
}

void TDataCheckerDaemon::HandleDataSerieChecksum() {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // This keeps one request under way at most, so it may be called at any time, as EndFix does
  // while an answer is still due. Without a data feed the entries stay queued.
  if (m_bRequested || !dataFeed) return;
  if (m_lstPendingChecksum.empty()) return LogChecksum("TDataCheckerDaemon.HandleDataSerieChecksum:  Empty");
  m_bRequested = true;
  const DataSerieChecksumRequest& request = m_lstPendingChecksum.front();
  dataFeed->RequestDataSerieChecksum(request.DataSerieID, request.dtStart, m_Thread.Id(),
                                     request.nRebuildCount);
}

void TDataCheckerDaemon::HandleDataSerieChecksumResult(DataSerieChecksumRequest asked,
                                                       const DataSerieChecksumAssetRec& server,
                                                       bool bIsIndex) {
  constexpr std::string_view kMethod = "TDataCheckerDaemon.HandleDataSerieChecksumResult";
  // After a timeout or a clear an answer can still arrive. With nothing requested it is dropped
  // here; if the next series has been asked for meanwhile, the comparison of IDs below drops it
  // and leaves m_bRequested set.
  if (!m_bRequested) return LogChecksum(fmt::format("{}: Empty", kMethod));
  const DataSerieChecksumRequest& current = m_lstPendingChecksum.front();
  if (server.DataSerieID != current.DataSerieID) {  // late; the right one is still to come
    LogChecksum(fmt::format("{}: WRONG DATASERIE", kMethod));
    LogChecksum(current.DataSerieID.ToString());
    LogChecksum(server.DataSerieID.ToString());
    return;
  }
  // These are copied first because current refers to the front entry, which pop_front destroys.
  asked.dtFirstDaily = current.dtFirstDaily;
  asked.dtFirstTrade = current.dtFirstTrade;
  asked.DataSerieID = current.DataSerieID;
  m_lstPendingChecksum.pop_front();
  m_bRequested = false;
  // Stays true if Check does not get as far as a result, so that the queue goes on to the next
  // series.
  bool isDone = true;
  CallReported(this, fmt::format("{} Error=", kMethod), [&] { isDone = Check(asked, server, bIsIndex); });
  if (isDone) HandleDataSerieChecksum();
}

// Whether nothing is left to do here. The next series waits for the days that are to be corrected.
bool TDataCheckerDaemon::Check(const DataSerieChecksumRequest& request,
                               const DataSerieChecksumAssetRec& server, bool bIsIndex) {
  constexpr size_t kMostMissing = 50, kMostDays = 10, kMostYears = 2;
  const TDataSerieIdentifier& id = request.DataSerieID;
  const std::vector<DataSerieCheckDay>& theirs = server.lstChecksum;
  auto [ours, isInvalid] = ComputeDataSerieChecksum(id, request.dtStart, server.qidLastServ, bIsIndex);
  // With 100 local days, 150 on the server are still compared day by day, while 151 lead to a
  // rebuild. Trade series are exempt from this count, but not from a rebuild for invalid dates.
  if (isInvalid || (!id.IsTradeSerie() && theirs.size() > ours.size() + kMostMissing)) {
    std::string line =
        fmt::format("  Rebuild : {} | [Server] {} <> {} [Local]", id.ToString(), theirs.size(), ours.size());
    if (!theirs.empty() && !ours.empty()) {
      line += fmt::format(" | Server: {} to {} | Local: {} to {}", DateToLogString(theirs.front().dtDate),
                          DateToLogString(theirs.back().dtDate), DateToLogString(ours.front().dtDate),
                          DateToLogString(ours.back().dtDate));
    }
    LogChecksum(fmt::format("{} | InvalidDate: {} | qidLastServ: {}", line, BoolToText(isInvalid),
                            server.qidLastServ.ToString()));
    SendRebuildRequest(id, request.nRebuildCount);
    return true;
  }

  std::vector<DataSerieCheckDay> fixes = CompareChecksums(request, server, ours);
  if (fixes.empty()) {
    LogChecksum(
        fmt::format(" Check OK : {} Size Serv: {} Size Local {}", id.ToString(), theirs.size(), ours.size()));
    ++DataserieChecksumOK;
    return true;
  }
  // Ten differing days are corrected singly, eleven cause a rebuild; for series checked by year
  // the limit is two. If the server sent no checksums at all, the days go to correction whatever
  // their number.
  if (!theirs.empty() && !id.IsTradeSerie() &&
      fixes.size() > (IsCheckedByYear(id) ? kMostYears : kMostDays)) {
    LogChecksum(fmt::format("  Rebuild : {} | Fixing {} files from {} to {}", id.ToString(), fixes.size(),
                            DateToLogString(fixes.front().dtDate), DateToLogString(fixes.back().dtDate)));
    SendRebuildRequest(id, request.nRebuildCount);
    return true;
  }
  m_lstPendingFix.push_back({.Check = {id, std::move(ours), std::move(fixes), theirs.empty()}});
  // Only a first entry is started here; EndFix gets to the others once those before them are done.
  if (m_lstPendingFix.size() == 1) {
    HandleDataSerieFix();
  } else {
    LogChecksum(fmt::format(" m_lstPendingFix busy : Size: {}", m_lstPendingFix.size()));
  }
  return false;
}

void TDataCheckerDaemon::SendRebuildRequest(const TDataSerieIdentifier& id, int32_t nRebuildCount) {
  constexpr int32_t kFewest = 10'000, kMost = 100'000;
  DataSerieRequest history;
  history.DataSerieID = id;
  // A count of 500 becomes 10,000, one of 250,000 becomes 100,000.
  history.nCandles = std::clamp(nRebuildCount, kFewest, kMost);
  history.bFromChecksum = true;
  history.nPriority = 10;
  LogKestro("TDataCheckerDaemon.SendRebuildRequest:" + id.ToString());
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->RequestQuoteSerie(history);
  SendStatistic(TStatisticType::stChecksum, id.ToString(), "Rebuild");
}

void TDataCheckerDaemon::HandleChecksumTimeout() {
  std::string serie;
  // The series is given up, not asked for again. If nothing was requested, the queue stays as it
  // is and the log line names no series.
  if (std::exchange(m_bRequested, false)) {
    serie = " " + m_lstPendingChecksum.front().DataSerieID.ToString();
    m_lstPendingChecksum.pop_front();
    SendStatistic(TStatisticType::stChecksumTimeout, serie.substr(1));
  }
  LogChecksum("TDataCheckerDaemon.HandleChecksumTimeout: [ERROR] Server timeout:" + serie);
  HandleDataSerieChecksum();
}

void TDataCheckerDaemon::HandleClearChecksum(const TServerExchanges& arExchanges) {
  const std::shared_ptr<const TServerExchanges> all = m_arServerExchanges.Get();
  const auto isCleared = [&](const auto& work) {
    return ContainsServerExchangeRec(arExchanges, FindServerExchange(*all, work.DataSerieID.AssetID.nBolsa));
  };
  const auto isFixCleared = [&](const TFix& fix) { return isCleared(fix.Check); };
  const auto results = [this] {
    return std::ranges::count_if(m_lstPendingFix, [](const TFix& fix) { return fix.Result.has_value(); });
  };
  const size_t checks = m_lstPendingChecksum.size(), fixes = m_lstPendingFix.size();
  const auto fixed = results();
  std::string current;
  // Both this flag and isFixInterrupted must be settled before the erasing below, since afterwards
  // the fronts may be other series.
  const bool isCurrentCleared = m_bRequested && isCleared(m_lstPendingChecksum.front());
  if (m_bRequested) {
    current = fmt::format("[Current] Cleared={} Serie={}", BoolToText(isCurrentCleared),
                          m_lstPendingChecksum.front().DataSerieID.ToString());
  }
  const bool isFixInterrupted = fixes > 0 && isFixCleared(m_lstPendingFix.front());
  std::erase_if(m_lstPendingChecksum, isCleared);
  // Results already gathered for a cleared series go with it and never reach the data manager.
  std::erase_if(m_lstPendingFix, isFixCleared);
  LogChecksum(
      fmt::format("TDataCheckerDaemon.HandleClearChecksum: {}\r\n[PendingChecksum] Before={} After={}\r\n"
                  "[PendingFix] Before={} After={}\r\n[ChecksumResult] Before={} After={}\r\n{}",
                  ServerExchangeCodesToStr(arExchanges), checks, m_lstPendingChecksum.size(), fixes,
                  m_lstPendingFix.size(), fixed, results(), current));
  // What waited for them goes on.
  if (isCurrentCleared) {
    m_bRequested = false;
    HandleDataSerieChecksum();
  }
  // If a check was restarted just above, EndFix does not send a second one, because m_bRequested
  // is set again.
  if (isFixInterrupted) EndFix();
}

}  // namespace kestro
