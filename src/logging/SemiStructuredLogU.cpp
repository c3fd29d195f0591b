/*
 * Takes structured entries from whichever thread logs and appends them, on the writer's thread, to
 * three files a day. LogStructured notes place, thread and tick and posts them with the format
 * block; the writer's loop passes each message to TStructuredLog, which turns the tick into server
 * time and has TStructuredFiles format the arguments and store the offsets. A clock message with
 * another day changes the files, and a ping opens them again when they are gone. Entries that the
 * queue refused or the files did not take are counted and told in a later entry.
 */
#include "logging/SemiStructuredLogU.h"

#include <algorithm>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/FileUtilsU.h"
#include "core/Format.h"
#include "logging/EventWriterU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

constexpr uint32_t kEntryMessage = 1024;  // a number of the writer's own
constexpr size_t kBufferSize = 32'768;
// For the three buffers together: 4,194,304 bytes. From there on Write refuses entries, which
// bounds the memory while the disk takes nothing.
constexpr size_t kMaxHeldBytes = 4 << 20;
constexpr size_t kMaxKnownFormats = 10'000;
// Must match the record that TStructuredFiles::Write puts together: behind the address, 3 bytes of
// tags, 1 of level and 4 for each offset leave 12 for thread and time. If the two differ, opening
// an existing file cuts it at the wrong place.
constexpr size_t kEntrySize = sizeof(void*) + 24;

struct TBaseLogEntry {
  const void* pAddr = nullptr;  // where the caller goes on
  platform::ThreadId nThreadId = 0;
  TLogTags arTags{};
  TLogLevel llLevel = TLogLevel::llInfo;
  // The tick of the call itself; the wait in the queue does not shift the time of the entry.
  TWindowsTick wtTimestamp = 0;
};

struct TLogRequest {
  TBaseLogEntry bleEntry;
  TFmtBlock fbFmtBlock;
};

// A file that grows at its end, through a buffer. What the disk does not take stays there.
class TGrowingFile final {
 public:
  // Cuts off what a crash may have left of a record of that size.
  explicit TGrowingFile(const std::string& path, int64_t recordSize = 1)
      : m_strPath(path),
        m_File(path, platform::File::Access::Append, platform::File::Sharing::ReadOnly),
        m_nSize(m_File.Size() / recordSize * recordSize) {
    // With records of 32 bytes, a size of 100 was rounded to 96 above, and the last 4 bytes go.
    // New records thus start at a multiple of their size.
    std::filesystem::resize_file(platform::NativePath(path), static_cast<uintmax_t>(m_nSize));
  }

  int64_t Size() const { return m_nSize; }  // with what is in the buffer
  size_t Buffered() const { return m_strBuffer.size(); }
  bool IsThere() const { return m_File.IsAt(m_strPath); }
  void Append(std::string_view bytes) {
    m_strBuffer += bytes;
    m_nSize += static_cast<int64_t>(bytes.size());
  }
  bool Flush() {
    // TryWrite tells how many bytes it took. The rest stays in front for the next try, so the
    // order is kept.
    m_strBuffer.erase(0, m_File.TryWrite(m_strBuffer));
    return m_strBuffer.empty();
  }

 private:
  const std::string m_strPath;
  // Stands before m_nSize, which the constructor works out from this file's size.
  platform::File m_File;
  int64_t m_nSize;
  std::string m_strBuffer;
};

// The three files of a day.
class TStructuredFiles final {
 public:
  TStructuredFiles(const std::string& basePath, const std::string& date)
      : m_Entries(basePath + "/LogStructuredEnt_" + date + ".ent", kEntrySize),
        m_FmtText(basePath + "/LogStructuredFmt_" + date + ".fmt"),
        m_Blob(basePath + "/LogStructuredBlb_" + date + ".blb") {}
  // The last try: what the disk does not take now is lost with the buffers.
  ~TStructuredFiles() { Flush(); }

  // Whether nobody has removed or renamed one of them.
  bool AreThere() const { return m_Entries.IsThere() && m_FmtText.IsThere() && m_Blob.IsThere(); }

  // False, and nothing is written, while the disk takes nothing and the buffers are full, or when the day's
  // files are.
  bool Write(const TBaseLogEntry& entry, TDateTime time, const TFmtBlock& block);

 private:
  struct TKnownFormat {
    uint32_t nOffset;
    TFormat Format;
  };

  // The reference holds until the next call, which may clear the table.
  const TKnownFormat& FindFormat(const std::string& fmtText);
  size_t Buffered() const { return m_Entries.Buffered() + m_FmtText.Buffered() + m_Blob.Buffered(); }
  void Flush();

  TGrowingFile m_Entries, m_FmtText, m_Blob;
  // Offsets count within one file, so each new set of files starts with an empty table.
  std::unordered_map<std::string, TKnownFormat> m_dictFmtTextOffsets;
  size_t m_nFlushAt = kBufferSize;
};

// An entry goes to the disk only after what it points to.
void TStructuredFiles::Flush() {
  if (m_FmtText.Flush() && m_Blob.Flush()) m_Entries.Flush();
  // The next try waits for another 32,768 bytes on top of what stayed: with 100,000 left over, it
  // comes at 132,768. Without this, a disk that takes nothing would be tried for each entry.
  m_nFlushAt = Buffered() + kBufferSize;
}

const TStructuredFiles::TKnownFormat& TStructuredFiles::FindFormat(const std::string& fmtText) {
  const auto known = m_dictFmtTextOffsets.find(fmtText);
  if (known != m_dictFmtTextOffsets.end()) return known->second;
  // Some callers hand over texts that are never the same. To store one twice does no harm.
  if (m_dictFmtTextOffsets.size() >= kMaxKnownFormats) m_dictFmtTextOffsets.clear();
  // Read before the append, so it is where this text will start. It fits, since Write has checked
  // the size.
  const auto offset = static_cast<uint32_t>(m_FmtText.Size());
  // The text is parsed before anything is stored: should TFormat throw, table and file stay as
  // they were.
  const auto& added =
      m_dictFmtTextOffsets.emplace(fmtText, TKnownFormat{offset, TFormat(fmtText)}).first->second;
  TBinaryWriter text;
  text.Write(added.Format.strFmtText);
  m_FmtText.Append(text.Bytes());
  return added;
}

// Each specifier with its arguments; where they do not fit, the text says so.
std::vector<std::string> FormatEach(const TFormat& format, const TFmtBlock& block) {
  std::vector<FormatArgument> arguments;
  for (const TVarRecByCopy& argument : block.arArgs) arguments.push_back(ViewArgument(argument));
  const TFormatSettings& settings = GetFormatSettings();
  std::vector<std::string> texts;
  size_t first = 0;
  for (const TFormatArg& specifier : format.arArgs) {
    // No more than what is left: if 3 arguments are wanted in all and 2 are there, the last
    // specifier gets one too few. As `first` grows by this count, it cannot pass the end, and the
    // subtraction does not wrap.
    const size_t count = std::min(specifier.nArgCount, arguments.size() - first);
    // One try for each specifier, so that a bad one does not cost the others their texts.
    try {
      texts.push_back(
          FormatArguments(specifier.strFmtText, std::span(arguments).subspan(first, count), settings));
    } catch (const std::exception& error) {
      texts.push_back(
          Format("<formatting error | TSemiStructuredLogWriter.DoAppendLog: Error while formatting "
                 "arguments %d to %d of '%s' | nArgPos=%d nBlockArgPos=%d | Error=%s>",
                 first, first + specifier.nArgCount, block.strFmtText, first + count, count, error.what()));
    }
    first += count;
  }
  return texts;
}

bool TStructuredFiles::Write(const TBaseLogEntry& entry, TDateTime time, const TFmtBlock& block) {
  if (Buffered() >= kMaxHeldBytes) Flush();
  // A size is the offset of the next piece, so one may still start at 4,294,967,295 and reach
  // beyond it.
  const bool isFull = std::max(m_FmtText.Size(), m_Blob.Size()) > UINT32_MAX;  // offsets have 32 bits
  // Refusals come before the first append, so a refused entry leaves no part of itself in the
  // files.
  if (isFull || Buffered() >= kMaxHeldBytes) return false;
  const TKnownFormat& format = FindFormat(block.strFmtText);
  const auto argumentOffset = static_cast<uint32_t>(m_Blob.Size());
  const std::vector<std::string> texts = FormatEach(format.Format, block);
  TBinaryWriter arguments;
  // The count goes first, so that a reader knows how many texts follow; without specifiers it is
  // 0.
  arguments.Write7BitEncodedInt(static_cast<uint32_t>(texts.size()));
  for (const std::string& text : texts) arguments.Write(text);
  m_Blob.Append(arguments.Bytes());

  TBinaryWriter record;
  record.Write(reinterpret_cast<uintptr_t>(entry.pAddr));
  record.Write(entry.nThreadId);
  for (const uint8_t tag : entry.arTags) record.Write(tag);
  record.Write(static_cast<uint8_t>(entry.llLevel));
  record.Write(time);
  record.Write(format.nOffset);
  record.Write(argumentOffset);
  m_Entries.Append(record.Bytes());
  if (Buffered() >= m_nFlushAt) Flush();
  return true;
}

// The writer's half that lives on its thread.
class TStructuredLog final {
 public:
  explicit TStructuredLog(std::string strBasePath) : m_strBasePath(std::move(strBasePath)) {}

  void InitializeLogFiles();
  void FinalizeLogFiles();
  void HandleMessage(platform::Message& message);
  void HandlePing() {
    if (m_Files && m_Files->AreThere()) return;
    // True when files were open until now. StartFiles closes them first, so after a failure the
    // next ping finds none, gets false here and keeps the error to itself.
    const bool isNew = m_Files.has_value();
    try {
      StartFiles();
    } catch (const std::exception&) {
      if (isNew) throw;  // told once, tried at each ping
    }
  }

 private:
  void StartFiles() {
    FinalizeLogFiles();
    InitializeLogFiles();
  }
  void HandleClock(const TServerTimeMarker& marker);
  void DoAppendLog(const TLogRequest& request);
  bool Write(const TBaseLogEntry& entry, const TFmtBlock& block);
  bool WriteOwn(const TFmtBlock& block);

  const std::string m_strBasePath;  // without a separator at its end
  TServerTimeMarker m_stmLastServerTime = UnsyncServerTimeMarker();
  std::string m_strDate;
  std::optional<TStructuredFiles> m_Files;  // none while they cannot be opened: entries are dropped then
  int64_t m_nLostEntries = 0;
};

void TStructuredLog::InitializeLogFiles() {
  // Set before the files are opened: if that fails, HandleClock sees no new day at the next clock
  // message and leaves further tries to HandlePing.
  m_strDate = LogDateText(m_stmLastServerTime);
  platform::CreateFolders(m_strBasePath);
  m_Files.emplace(m_strBasePath, m_strDate);
  WriteOwn("===================== Initialization =====================");
}

void TStructuredLog::FinalizeLogFiles() {
  WriteOwn("=====================  Finalization  =====================");
  // The destructor flushes the buffers, the closing line included.
  m_Files.reset();
}

void TStructuredLog::HandleMessage(platform::Message& message) {
  if (const auto request = message.Take<TLogRequest>()) {
    DoAppendLog(*request);
  } else if (const auto marker = message.Take<TServerTimeMarker>()) {
    HandleClock(*marker);
  }
}

void TStructuredLog::HandleClock(const TServerTimeMarker& marker) {
  // Stored first, because StartFiles names the new files by it.
  m_stmLastServerTime = marker;
  if (LogDateText(marker) != m_strDate) StartFiles();
}

void TStructuredLog::DoAppendLog(const TLogRequest& request) {
  m_nLostEntries += g_StructuredLog.TakeRefused();
  // Told ahead of the entry that comes after the gap: 3 refused and 2 unwritten ones give "5
  // entries lost". If that cannot be written either, the count is kept for the next entry.
  if (m_nLostEntries > 0 && WriteOwn(TFmtBlock("%d entries lost", m_nLostEntries))) m_nLostEntries = 0;
  if (!Write(request.bleEntry, request.fbFmtBlock)) ++m_nLostEntries;
}

bool TStructuredLog::Write(const TBaseLogEntry& entry, const TFmtBlock& block) {
  return m_Files &&
         m_Files->Write(entry, ServerTimeToDateTime(m_stmLastServerTime.ServerTimeAt(entry.wtTimestamp)),
                        block);
}

bool TStructuredLog::WriteOwn(const TFmtBlock& block) {
  // Stands for the caller's place in the writer's own lines. They are written directly, not
  // posted, as the closing one comes when the target no longer leads here.
  const auto* address = reinterpret_cast<const void*>(&LogStructured);
  return Write({address, platform::CurrentThreadId(), {}, TLogLevel::llInfo, platform::MillisecondTicks()},
               block);
}

}  // namespace

// Must not be inlined: the return address would then be that of an outer function and not the
// place that logs.
[[gnu::noinline]] void LogStructured(TFmtBlock fbFmtBlock, TLogTags arTags, TLogLevel llLevel) noexcept {
  if (!g_StructuredLog.HasWriter()) return;
  // Taken outside the lambda below, where the return address would lead back into the code that
  // calls it.
  const TBaseLogEntry entry{__builtin_return_address(0), platform::CurrentThreadId(), arTags, llLevel,
                            platform::MillisecondTicks()};
  CallReported(nullptr, "LogStructured: ", [&] {
    g_StructuredLog.Post(kEntryMessage,
                         std::make_unique<TLogRequest>(TLogRequest{entry, std::move(fbFmtBlock)}));
  });
}

TSemiStructuredLogWriter::TSemiStructuredLogWriter(const std::string& strBasePath,
                                                   std::chrono::milliseconds pingInterval)
    : TLogThread(
          g_StructuredLog, "Kestro.TSemiStructuredLogWriter", platform::Thread::Priority::Normal,
          [strBasePath, pingInterval] {
            // Runs only after Start(), when the constructor's arguments may be gone; that is why
            // path and interval are captured by value.
            TStructuredLog log(strBasePath);
            // A failure here does not end the thread: entries are dropped until a ping gets the
            // files open.
            CallReported(nullptr, "TSemiStructuredLogWriter.Execute: File creation Exception=", [&] {
              log.InitializeLogFiles();
            });
            // Wraps each message and each ping on its own, so that one that fails does not end the
            // loop.
            const auto run = [](auto&& step) {
              CallReported(nullptr, "TSemiStructuredLogWriter.Execute: Exception=", step);
            };
            const platform::TimerId ping =
                platform::StartTimer(pingInterval, [&] { run([&] { log.HandlePing(); }); });
            platform::Message message;
            // While messages wait, PeekMessage delivers them without a pause. Only when it finds
            // none does the thread rest and then turn to ReadMessage, whose false ends the loop.
            while (platform::PeekMessage(message) || (g_StructuredLog.Rest(), platform::ReadMessage(message)))
              run([&] { log.HandleMessage(message); });
            // The ping uses `log` and `run` by reference and could open files again, so it stops
            // before they are closed.
            platform::StopTimer(ping);
            log.FinalizeLogFiles();
          }) {}

}  // namespace kestro
