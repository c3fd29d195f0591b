/*
 * Reads and writes the file that holds studies, each framed by a start and an end byte, with
 * control bytes inside escaped. ReadStudiesFile restores a left-over temporary file, puts a
 * damaged file aside and removes copies from very long lists; after damage or copies it writes the
 * result back through WriteStudies. One mutex covers the file access of both directions. It is not
 * recursive, so reading has to release it before the rewrite.
 */
#include "assets/PriceDiskRWU.h"

#include <fmt/format.h>

#include <algorithm>
#include <exception>
#include <filesystem>
#include <mutex>
#include <string>
#include <unordered_set>

#include "core/ComponentStatisticWriterU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

constexpr uint8_t kStart = 2, kEnd = 3, kEscape = 16;
// File sizes are a multiple of this; WriteStudies pads up to it and ReadFile decodes only whole
// blocks.
constexpr size_t kBlock = 32;
constexpr size_t kManyStudies = 1000;  // more are probably copies
constexpr int64_t kSlow = 30'000'000;  // ns

constinit std::mutex g_csStudiesFile;

bool IsControl(uint8_t byte) { return byte == kStart || byte == kEnd || byte == kEscape; }
std::string FileName(std::string_view path) { return platform::NativePath(path).filename().string(); }
std::string TemporaryName(std::string_view path) { return std::string(path) + ".TEMP"; }

void ReportDuplicates(std::string_view message, std::string_view path, size_t count) {
  SendStatistic(TStatisticType::stStudiesDuplication, message, FileName(path), std::to_string(count));
}

// `damaged`: the file has been put aside, and the studies in front of the damage are in no file.
std::optional<std::vector<RecStudy>> ReadFile(std::string_view path, bool& damaged) {
  std::lock_guard lock(g_csStudiesFile);
  const std::string temporary = TemporaryName(path);
  // WriteStudies passes this temporary name to the write. If only that file is there, it takes the
  // place of the missing one.
  if (!platform::FileExists(path) && platform::FileExists(temporary)) {
    LogError("TPriceDiskRW ReadStudiesFile: File does not exist, trying to restore TEMP=" + FileName(path));
    std::filesystem::rename(platform::NativePath(temporary), platform::NativePath(path));
  }
  if (!platform::FileExists(path)) {
    LogError("TPriceDiskRW ReadStudiesFile: File does not exist=" + FileName(path));
    return std::nullopt;
  }

  const std::string bytes = platform::ReadWholeFile(path);
  // 1 to 31 bytes cannot hold a block and count as damage; an empty file is valid and gives an
  // empty list.
  const bool isCut = !bytes.empty() && bytes.size() < kBlock;
  std::vector<RecStudy> studies;
  // Bytes behind the last whole block are left out: of 70 bytes 64 are decoded.
  const std::span blocks(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size() / kBlock * kBlock);
  if (isCut || !TByteStuffer().Decodifica(blocks, studies)) {
    std::filesystem::rename(platform::NativePath(path), platform::NativePath(std::string(path) + ".corrupt"));
    SilentExceptionText("File was corrupted and renamed. File=" + std::string(path));
    damaged = true;
  }
  return studies;
}

size_t RemoveDuplicates(std::vector<RecStudy>& studies) {
  std::unordered_set<std::string> known;
  const size_t removed = std::erase_if(studies, [&](const RecStudy& study) {
    // emplace reports false for content that is already known, so the first copy stays and later
    // ones go.
    return !known.emplace(study.ByteStream.begin(), study.ByteStream.end()).second;
  });
  // Decodifica gives each study its position as ID; the removal leaves gaps, and this restores the
  // rule.
  for (size_t index = 0; index < studies.size(); ++index) studies[index].ID = static_cast<int32_t>(index);
  return removed;
}

}  // namespace

// The bytes 2, 65 become 2, 16, 2, 65, 3: the inner 2 is escaped so that it does not read as a
// start.
ByteArray TByteStuffer::Codifica(const ByteArray& a_BA) {
  ByteArray frame{kStart};
  for (const uint8_t byte : a_BA) {
    if (IsControl(byte)) frame.push_back(kEscape);
    frame.push_back(byte);
  }
  frame.push_back(kEnd);
  return frame;
}

bool TByteStuffer::Decodifica(std::span<const uint8_t> a_BA, std::vector<RecStudy>& ListaDest) {
  for (const uint8_t byte : a_BA) {
    if (m_State == TState::Outside) {
      // Anything between frames is skipped, which is how the padding of end bytes at the end of
      // the file goes unnoticed.
      if (byte == kStart) m_State = TState::Inside;
    } else if (m_State == TState::Escaped) {
      // Codifica escapes control bytes only, so any other byte after an escape means damage. The
      // studies found so far stay in ListaDest.
      if (!IsControl(byte)) return false;
      m_Frame.push_back(byte);
      m_State = TState::Inside;
    } else if (byte == kEscape) {
      m_State = TState::Escaped;
    } else if (byte != kEnd) {
      m_Frame.push_back(byte);
    } else {
      m_State = TState::Outside;
      if (m_Frame.empty()) continue;
      ListaDest.push_back({.ID = static_cast<int32_t>(ListaDest.size()), .ByteStream = std::move(m_Frame)});
      // A vector that was moved from has no guaranteed content, so it is cleared before the next
      // frame uses it.
      m_Frame.clear();
    }
  }
  return true;
}

std::optional<std::vector<RecStudy>> ReadStudiesFile(std::string_view strPath) {
  const int64_t start = HighResNowNs();
  bool damaged = false;
  std::optional<std::vector<RecStudy>> studies = ReadFile(strPath, damaged);
  const size_t duplicates = studies && studies->size() > kManyStudies ? RemoveDuplicates(*studies) : 0;
  if (duplicates > 0) {
    ReportDuplicates("ReadStudiesFile Found Duplicates", strPath, duplicates);
    LogError(fmt::format("TPriceDiskRW ReadStudiesFile: Filename={} nDuplicateStudies={}", FileName(strPath),
                         duplicates));
  }
  // After damage the file has been renamed away, and this puts the studies that could be read back
  // under its name. Both conditions imply that `studies` has a value.
  if (damaged || duplicates > 0) WriteStudies(strPath, *studies, false);
  if (const int64_t elapsed = HighResNowNs() - start; elapsed > kSlow) {
    LogPerformance(fmt::format("TPriceDiskRW ReadStudiesFile: Path={} StudyCount={} Delay={}", strPath,
                               studies ? studies->size() : 0, elapsed),
                   elapsed, PerformanceLogType::pltKestro);
  }
  return studies;
}

bool WriteStudies(std::string_view strPath, const std::vector<RecStudy>& lstStudies, bool bKeepWhenEmpty) {
  const int64_t start = HighResNowNs();
  const std::string name = FileName(strPath);
  std::lock_guard lock(g_csStudiesFile);
  const auto log = [&] {
    LogKestro(fmt::format("TPriceDiskRW WriteStudies: Filename={} nStudies={}", name, lstStudies.size()));
  };
  if (lstStudies.empty()) {
    log();
    // An empty list is never written: the file is deleted, or left as it is with bKeepWhenEmpty.
    // The result is false either way, so false does not always mean a failed write.
    if (!bKeepWhenEmpty && platform::DeleteFile(strPath)) {
      LogError("TPriceDiskRW WriteStudies: DeleteFile=" + name);
    }
    return false;
  }

  if (lstStudies.size() > kManyStudies) {
    ReportDuplicates("WriteStudies Too Many Studies", strPath, lstStudies.size());
    LogError(fmt::format("TPriceDiskRW WriteStudies: Filename={} nStudies={} WARN: Possible Duplication",
                         name, lstStudies.size()));
  }
  std::string bytes;
  for (const RecStudy& study : lstStudies) {
    // Removed studies stay in the list and are merely left out of the file, so the counts in the
    // log include them.
    if (study.StudyAction == TStudyAction::saRemoved) continue;
    const ByteArray frame = TByteStuffer::Codifica(study.ByteStream);
    bytes.append(frame.begin(), frame.end());
  }
  // 70 bytes take 3 blocks and are filled up to 96 with end bytes. At least one block is written,
  // so a list of removed studies only gives 32 end bytes, which read back as no studies.
  const size_t blocks = std::max<size_t>((bytes.size() + kBlock - 1) / kBlock, 1);
  bytes.resize(blocks * kBlock, static_cast<char>(kEnd));
  bool isWritten = true;
  try {
    platform::CreateFolders(platform::NativePath(strPath).parent_path().string());
    platform::WriteWholeFile(strPath, bytes, TemporaryName(strPath));
  } catch (const std::exception&) {
    isWritten = false;  // the file is what it was
  }
  log();
  if (const int64_t elapsed = HighResNowNs() - start; elapsed > kSlow) {
    LogPerformance(fmt::format("TPriceDiskRW WriteStudies: Path={} StudyCount={} Delay={}", strPath,
                               lstStudies.size(), elapsed),
                   elapsed, PerformanceLogType::pltKestro);
  }
  return isWritten;
}

}  // namespace kestro
