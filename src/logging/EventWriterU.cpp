#include "logging/EventWriterU.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <thread>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/PseudoRNGU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "logging/RepeatedLines.h"
#include "platform/Digest.h"
#include "platform/Files.h"

namespace kestro {
namespace {

constexpr uint32_t kLineMessage = 1524;  // a number of the writers' own
constexpr size_t kBlockSize = 32'768;
constexpr size_t kMaxHeldBytes = 4 << 20;
constexpr TMillisecond kIdleBeforeWrite = 4'000;
constexpr int kPingsBetweenReports = 120;  // ten minutes
constexpr size_t kThreadTextLength = 5;    // "#1A2B"

struct TEventMessageRec {
  TWindowsTick Time = 0;
  platform::ThreadId ThreadID = 0;
  std::string Msg;
  std::function<std::string()> MakeRest;  // of the message, if it lacks one
};

// Gives each line of a file a code that depends on the line and on all before it, so that a line changed,
// added or taken away later shows.
class TLineIntegrity final {
 public:
  uint32_t CodeOf(std::string_view line) {
    uint64_t sum = 0;
    for (const char byte : line) sum += static_cast<uint8_t>(byte);
    m_nPrevChecksum += sum;

    // Whoever checks a log needs these bounds and the constant in TPseudoRNG: never change them.
    constexpr uint32_t kLowest = 0, kHighest = 0xFFFFFFFF;
    TPseudoRNG random(static_cast<uint32_t>(sum));
    const uint64_t low = random.Next(kLowest, kHighest);
    const uint64_t high = random.Next(kLowest, kHighest);
    const uint64_t block = (high << 32 | low) ^ m_nPrevChecksum;

    std::array<char, 8> bytes;
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(block >> 8 * i);
    m_SHA256.Update({bytes.data(), bytes.size()});
    const std::array<uint8_t, 32> digest = m_SHA256.Final();
    return digest[28] | digest[29] << 8 | digest[30] << 16 | uint32_t{digest[31]} << 24;
  }

  void StartFile() { m_nPrevChecksum = 0; }

 private:
  uint64_t m_nPrevChecksum = 0;
  platform::Digest m_SHA256{platform::Digest::Kind::SHA256};
};

// The writer's half that lives on its thread.
class TDailyLog final {
 public:
  TDailyLog(TLogTarget& target, std::string strRadical, std::string strLogDirectory, bool bEventDirectory)
      : m_Target(target),
        m_strRadical(std::move(strRadical)),
        m_strLogDirectory(std::move(strLogDirectory)),
        m_bEventDirectory(bEventDirectory) {
    OpenLogFile();
  }

  void HandleEventMessage(const TEventMessageRec& record);
  void HandlePing();
  void SetClock(const TServerTimeMarker& marker) { m_stmLastServerTime = marker; }
  void Flush();
  void ReportRepeated();

 private:
  void OpenLogFile();
  bool StartNewDay(TWindowsTick tick);
  void StartFile(TWindowsTick tick);
  std::string Stamp(TWindowsTick tick, platform::ThreadId threadId) const;
  void AppendLine(TWindowsTick tick, platform::ThreadId threadId, std::string_view text);
  void AppendOwnLine(TWindowsTick tick, std::string_view text) {
    AppendLine(tick, platform::CurrentThreadId(), text);
  }
  void Hold(std::string line);
  void DropOldestLines();
  void WriteBuffer();
  void EncodeBlock();

  TLogTarget& m_Target;
  const std::string m_strRadical;
  const std::string m_strLogDirectory;
  const bool m_bEventDirectory;
  TServerTimeMarker m_stmLastServerTime = UnsyncServerTimeMarker();
  std::optional<platform::File> m_File;
  std::string m_strPath;
  std::string m_strAtualLog;  // the date of the file
  bool m_bHasEntries = false;
  TWindowsTick m_nLastWrite = 0;
  TLineIntegrity m_Integrity;
  TRepeatedLines m_Repeated;
  int m_nPings = 0;  // since the last report of these

  // Lines that the file does not have yet. They get their codes when they go there, so that each file can be
  // checked by itself.
  std::deque<std::string> m_Lines;
  size_t m_nHeldBytes = 0;
  size_t m_nUntriedBytes = 0;  // of them, those that came since the last attempt to write
  int64_t m_nLostLines = 0;
  // The first of them, as the file is to have them. The disk may take a part only.
  std::string m_strBlock;
  size_t m_nBlockLines = 0;
};

void TDailyLog::HandleEventMessage(const TEventMessageRec& record) {
  if (!StartNewDay(record.Time) && !m_bHasEntries) {
    const TWindowsTick now = platform::MillisecondTicks();
    AppendOwnLine(record.Time, "********** FirstEntry **********");
    AppendOwnLine(record.Time, fmt::format("Session Uptime (64-bit)={} | System Uptime (32-bit)={} | "
                                           "System Uptime (64-bit)={}",
                                           TicksSinceStart(now), static_cast<uint32_t>(now), now));
  }
  m_bHasEntries = true;
  if (const int64_t refused = m_Target.TakeRefused()) {
    AppendOwnLine(record.Time, fmt::format("TEventWriter: {} lines lost, too many were waiting", refused));
  }
  if (m_Repeated.Admit(record.Msg)) AppendLine(record.Time, record.ThreadID, record.Msg);
}

void TDailyLog::ReportRepeated() {
  m_nPings = 0;
  m_Repeated.Report([this](std::string_view line, int64_t count) {
    AppendOwnLine(platform::MillisecondTicks(), fmt::format("{} | Repeated={}", line, count));
  });
}

void TDailyLog::HandlePing() {
  const TWindowsTick now = platform::MillisecondTicks();
  if (m_File && !m_File->IsAt(m_strPath)) StartFile(now);  // somebody removed or renamed it
  if (++m_nPings == kPingsBetweenReports) ReportRepeated();
  if (now - m_nLastWrite >= kIdleBeforeWrite) Flush();
  StartNewDay(now);
}

void TDailyLog::Flush() {
  if (!m_File) OpenLogFile();
  WriteBuffer();
}

bool TDailyLog::StartNewDay(TWindowsTick tick) {
  if (LogDateText(m_stmLastServerTime) == m_strAtualLog) return false;
  StartFile(tick);
  // One of the logs has those of earlier days packed and removed.
  if (&m_Target == &g_DesktopLog) platform::PostToThread(g_nFilesThreadID, {.id = WM_ROTATE_LOGS});
  return true;
}

void TDailyLog::StartFile(TWindowsTick tick) {
  OpenLogFile();
  AppendOwnLine(tick, fmt::format("********** KestroVersion {} **********", GetProgramVersion()));
}

void TDailyLog::OpenLogFile() {
  m_File.reset();
  m_strBlock.clear();
  m_nBlockLines = 0;
  m_Integrity.StartFile();
  m_strAtualLog = LogDateText(m_stmLastServerTime);

  std::string folder = m_strLogDirectory;
  if (m_bEventDirectory) folder += "Logs_" + m_strAtualLog + "/";
  platform::CreateFolders(folder);
  std::string path = fmt::format("{}{}_{}.log", folder, m_strRadical, m_strAtualLog);

  // Another process may hold the file: wait a little, then take a second one.
  const int tries = platform::FileExists(path) ? 6 : 1;
  for (int i = 1; i <= tries; ++i) {
    try {
      m_File.emplace(path, platform::File::Access::Append, platform::File::Sharing::ReadOnly);
      m_strPath = path;
      return;
    } catch (const std::exception&) {  // tried again at the next ping
      if (i < tries) std::this_thread::sleep_for(std::chrono::milliseconds(50) * i);
      if (i == 5) path.insert(path.size() - 4, "_B");
    }
  }
}

std::string TDailyLog::Stamp(TWindowsTick tick, platform::ThreadId threadId) const {
  const TLocalTime local = LocalTimeAtTick(tick);
  const TServerTime server = m_stmLastServerTime.ServerTimeAt(tick);
  return fmt::format("#{:04X} {:02}/{:02} {:02}:{:02}:{:02}.{:03} | {:02}:{:02}:{:02}.{:03} : ", threadId,
                     local.wDay, local.wMonth, local.wHour, local.wMinute, local.wSecond, local.wMilliseconds,
                     server.wHour, server.wMinute, server.wSecond, server.wMilliseconds);
}

void TDailyLog::AppendLine(TWindowsTick tick, platform::ThreadId threadId, std::string_view text) {
  constexpr std::string_view kLineBreaks = "\r\n";
  std::string start = Stamp(tick, threadId);
  std::string_view rest = text;
  for (bool isFirst = true;; isFirst = false) {
    rest.remove_prefix(std::min(rest.find_first_not_of(kLineBreaks), rest.size()));
    if (rest.empty()) return;
    const std::string_view piece = rest.substr(0, rest.find_first_of(kLineBreaks));
    rest.remove_prefix(piece.size());
    Hold(start + std::string(piece));
    if (isFirst && !rest.empty()) {  // the lines that follow repeat the tag
      if (text.starts_with('#') && TextLength(text) > kLogTagLength) start += TextLeft(text, kLogTagLength);
      start += "    ";
    }
  }
}

void TDailyLog::Hold(std::string line) {
  m_nHeldBytes += line.size();
  m_nUntriedBytes += line.size();
  m_Lines.push_back(std::move(line));
  if (m_nUntriedBytes >= kBlockSize) WriteBuffer();
  if (m_nHeldBytes > kMaxHeldBytes) DropOldestLines();
}

void TDailyLog::DropOldestLines() {
  // Not those that the file may have in part; and many at a time, so that one line can tell of them.
  const auto first = m_Lines.begin() + static_cast<ptrdiff_t>(m_nBlockLines);
  auto last = first;
  while (last != m_Lines.end() && m_nHeldBytes > kMaxHeldBytes / 2) m_nHeldBytes -= (last++)->size();
  m_nLostLines += last - first;
  m_Lines.erase(first, last);
}

void TDailyLog::WriteBuffer() {
  m_nUntriedBytes = 0;
  while (m_File && !m_Lines.empty()) {
    if (m_strBlock.empty()) EncodeBlock();
    const size_t written = m_File->TryWrite(m_strBlock);
    if (written > 0) m_nLastWrite = platform::MillisecondTicks();
    const auto end = m_strBlock.begin() + static_cast<ptrdiff_t>(written);
    for (auto lines = std::count(m_strBlock.begin(), end, '\n'); lines > 0; --lines, --m_nBlockLines) {
      m_nHeldBytes -= m_Lines.front().size();
      m_Lines.pop_front();
    }
    m_strBlock.erase(m_strBlock.begin(), end);
    if (!m_strBlock.empty()) return;
  }
}

void TDailyLog::EncodeBlock() {
  if (const int64_t lost = std::exchange(m_nLostLines, 0)) {
    m_Lines.push_front(Stamp(platform::MillisecondTicks(), platform::CurrentThreadId()) +
                       fmt::format("TEventWriter: {} lines lost, the file could not be written", lost));
    m_nHeldBytes += m_Lines.front().size();
  }
  while (m_nBlockLines < m_Lines.size() && m_strBlock.size() < kBlockSize) {
    const std::string& line = m_Lines[m_nBlockLines++];
    const std::string_view view = line;
    fmt::format_to(std::back_inserter(m_strBlock), "{} #{:08X}{}\r\n", view.substr(0, kThreadTextLength),
                   m_Integrity.CodeOf(line), view.substr(kThreadTextLength));
  }
}

void RunWriter(TLogTarget& target, TDailyLog& log) {
  bool isFailing = false;
  platform::Message message;
  while (platform::PeekMessage(message) || (target.Rest(), platform::ReadMessage(message))) {
    try {
      if (const auto record = message.Take<TEventMessageRec>()) {
        if (record->MakeRest) record->Msg += record->MakeRest();
        log.HandleEventMessage(*record);
      } else if (const auto marker = message.Take<TServerTimeMarker>()) {
        log.SetClock(*marker);
      }
      isFailing = false;
    } catch (const std::exception& error) {  // the report becomes a line too: one in a row is enough
      if (!std::exchange(isFailing, true)) {
        ReportComponentException(nullptr,
                                 std::string("TEventWriter.HandleEventMessage : ERROR=") + error.what());
      }
    }
  }
}

}  // namespace

TEventWriter::TEventWriter(TLogTarget& target, const std::string& strRadical,
                           const std::string& strLogDirectory, bool bCreateEventDirectory,
                           std::chrono::milliseconds pingInterval)
    : TLogThread(target, strRadical, platform::Thread::Priority::BelowNormal, [=, &target] {
        TDailyLog log(target, strRadical, strLogDirectory, bCreateEventDirectory);
        const platform::ThreadId id = platform::CurrentThreadId();
        log.HandleEventMessage({platform::MillisecondTicks(), id,
                                fmt::format("TEventWriter.Execute Started | ThreadID={0} (#{0:08X})", id)});
        const platform::TimerId ping = platform::StartTimer(pingInterval, [&log] { log.HandlePing(); });
        RunWriter(target, log);
        platform::StopTimer(ping);
        log.ReportRepeated();
        log.Flush();
      }) {}

namespace {

void PostLogLine(TLogTarget& target, std::string_view tag, std::string_view text,
                 std::function<std::string()> makeRest) noexcept {
  if (!target.HasWriter()) return;
  try {
    auto record = std::make_unique<TEventMessageRec>();
    record->Time = platform::MillisecondTicks();
    record->ThreadID = platform::CurrentThreadId();
    record->Msg.reserve(tag.size() + text.size());
    record->Msg.append(tag).append(text);
    record->MakeRest = std::move(makeRest);
    target.Post(kLineMessage, std::move(record));
  } catch (const std::exception& error) {
    ReportComponentException(nullptr, std::string("TEventWriter.WriteMsg : ERROR=") + error.what());
  }
}

}  // namespace

void PostLogLine(TLogTarget& target, std::string_view tag, std::string_view text) noexcept {
  PostLogLine(target, tag, text, nullptr);
}
void PostLogLine(TLogTarget& target, std::string_view tag, std::function<std::string()> text) noexcept {
  PostLogLine(target, tag, {}, std::move(text));
}

std::string LogDateText(const TServerTimeMarker& clock) {
  const TServerTime now = clock.ServerTimeAt(platform::MillisecondTicks());
  return fmt::format("{:04}_{:02}_{:02}", now.wYear, now.wMonth, now.wDay);
}

}  // namespace kestro
