/*
 * Keeps the items of one day or year as a row of frames that come into memory on demand and can be
 * given back once saved. An access goes through Frame, which lets EnsureFile finish a postponed
 * copy and then ReadFrames fill the frame from its scratch page or the file. A change loads the
 * frame, marks it through SetChanged and writes to it; Save later brings the marked frames into
 * the file, or into scratch pages without a folder. The counters in the shared folder object
 * influence how often each of its files is tried.
 */
#include "pages/DataSerieFileU.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

using namespace std::chrono_literals;

constexpr size_t kFramesPerRead = 20;

size_t FramesFor(int64_t itemCount) {
  return static_cast<size_t>((itemCount + TDataSerieFile::kFrameItems - 1) / TDataSerieFile::kFrameItems);
}

// Items from the offset to the end of its frame; and from the beginning of its frame up to the offset, where
// an offset at the beginning means the frame before.
int64_t ItemsAfter(int64_t offset) {
  return TDataSerieFile::kFrameItems - offset % TDataSerieFile::kFrameItems;
}
// For 5000 ItemsAfter gives 3192 and this one 904; for 4096, where a frame begins, both give 4096.
// Subtracting one before the remainder is taken keeps the result from being zero there.
int64_t ItemsBefore(int64_t offset) { return (offset - 1) % TDataSerieFile::kFrameItems + 1; }

void Report(std::string_view text, TExceptionReportKind kind = TExceptionReportKind::rkException) {
  TExceptionObject::SilentException(nullptr, text, kind);
}

}  // namespace

TDataSerieFile::TDataSerieFile(TDataSerieFolder& folder, int32_t slot, int64_t itemCount)
    : m_Folder(folder), m_nSlot(slot), m_nItemCount(itemCount), m_Frames(FramesFor(itemCount)) {
  // The file holds these items already, so the frames count as saved though none is in memory.
  // ReadFrames takes only saved frames from the file.
  for (TFrame& frame : m_Frames) frame.saved = true;
}

int64_t TDataSerieFile::FrameSize(size_t frame) const {
  const int64_t items = m_nItemCount - static_cast<int64_t>(frame) * kFrameItems;
  return std::min(items, kFrameItems) * static_cast<int64_t>(m_Folder.nItemSize);
}

size_t TDataSerieFile::FramesInMemory() const {
  return static_cast<size_t>(
      std::ranges::count_if(m_Frames, [](const TFrame& frame) { return frame.items != nullptr; }));
}

std::unique_ptr<std::byte[]> TDataSerieFile::NewFrame() const {
  return std::make_unique_for_overwrite<std::byte[]>(static_cast<size_t>(PageSize()));
}

std::byte* TDataSerieFile::At(int64_t offset) const {
  return m_Frames[static_cast<size_t>(offset / kFrameItems)].items.get() +
         static_cast<size_t>(offset % kFrameItems) * m_Folder.nItemSize;
}

std::byte* TDataSerieFile::Frame(size_t index) {
  TFrame& frame = m_Frames[index];
  if (!frame.items && EnsureFile()) ReadFrames(index);
  return frame.items.get();
}

std::byte* TDataSerieFile::RequireFrame(size_t index) {
  if (std::byte* frame = Frame(index)) return frame;
  throw std::runtime_error(
      fmt::format("Cannot read frame {} of {} {}", index, m_Folder.DataSerieID.ToString(), m_nSlot));
}

const std::byte* TDataSerieFile::GetItem(int64_t offset) {
  return Frame(static_cast<size_t>(offset / kFrameItems)) ? At(offset) : nullptr;
}

std::span<const std::byte> TDataSerieFile::RequireItems(int64_t offset, int64_t count) {
  RequireFrame(static_cast<size_t>(offset / kFrameItems));
  // Only the frame of the offset is loaded, so the span ends with it: at 4000 with a count of 200
  // it covers 96 items, and the caller asks again for the rest. It points into the frame and is
  // void once that is released.
  return {At(offset), static_cast<size_t>(std::min(count, ItemsAfter(offset))) * m_Folder.nItemSize};
}

// The scratch page holds the old content and would otherwise be saved or read in place of the new.
// The frame has to be in memory before this call, since an unsaved frame without a page is not
// read from the file any more.
void TDataSerieFile::SetChanged(size_t frame) {
  m_Frames[frame].saved = false;
  m_Frames[frame].scratch.reset();
  m_bChanged = true;
}

void TDataSerieFile::Append(const void* item) {
  const auto frame = static_cast<size_t>(m_nItemCount / kFrameItems);
  if (frame == m_Frames.size()) {
    m_Frames.push_back({NewFrame(), {}, false});
  } else {
    RequireFrame(frame);
  }
  SetChanged(frame);
  std::memcpy(At(m_nItemCount), item, m_Folder.nItemSize);
  // Counted last, because loading the frame asks for as many bytes as FrameSize says, and the file
  // does not hold the new item yet.
  ++m_nItemCount;
}

void TDataSerieFile::Write(int64_t offset, std::span<const std::byte> items) {
  while (!items.empty()) {
    const auto frame = static_cast<size_t>(offset / kFrameItems);
    const int64_t room = ItemsAfter(offset);
    const size_t size = std::min(items.size(), static_cast<size_t>(room) * m_Folder.nItemSize);
    RequireFrame(frame);
    SetChanged(frame);
    std::memcpy(At(offset), items.data(), size);
    items = items.subspan(size);
    offset += room;
  }
}

void TDataSerieFile::Replace(int64_t offset, int64_t removed, int64_t inserted) {
  const int64_t count = m_nItemCount - removed + inserted;
  const int64_t end = removed == inserted ? offset + removed : m_nItemCount;
  const auto firstFrame = static_cast<size_t>(offset / kFrameItems);
  for (size_t frame = firstFrame; frame < FramesFor(end); ++frame) RequireFrame(frame);
  // When 5000 items become 9000, three frames are needed and two are there, so one is added; when
  // they shrink, this is empty. Loading, allocating and reserving come before the first item
  // moves, which is what leaves everything unchanged when one of them throws.
  std::vector<TFrame> more(FramesFor(count) - std::min(FramesFor(count), m_Frames.size()));
  for (TFrame& frame : more) frame.items = NewFrame();
  m_Frames.reserve(m_Frames.size() + more.size());

  std::ranges::move(more, std::back_inserter(m_Frames));
  MoveItems(offset + removed, offset + inserted, m_nItemCount - offset - removed);
  m_nItemCount = count;
  m_Frames.erase(m_Frames.begin() + static_cast<ptrdiff_t>(FramesFor(count)), m_Frames.end());
  for (size_t frame = firstFrame; frame < FramesFor(std::max(end, count)) && frame < m_Frames.size(); ++frame)
    SetChanged(frame);
  // Needed even if the loop marks nothing: when 8192 items lose their last 4096, no remaining
  // frame has changed, but Save still has to cut the file.
  m_bChanged = true;
}

// In blocks that lie within one frame on both sides; from the end where nothing is overwritten too early.
void TDataSerieFile::MoveItems(int64_t from, int64_t to, int64_t count) {
  while (from != to && count > 0) {
    // Moving 5000 items from 100 to 200 starts at the end: the 1004 items from 4096 on go to 4196,
    // then the 100 before them go to 4096, and the rest moves within frame 0. Source and target
    // may overlap inside a frame, hence memmove.
    const bool forward = to < from;
    const int64_t block = forward ? std::min({count, ItemsAfter(from), ItemsAfter(to)})
                                  : std::min({count, ItemsBefore(from + count), ItemsBefore(to + count)});
    const int64_t skip = forward ? 0 : count - block;
    std::memmove(At(to + skip), At(from + skip), static_cast<size_t>(block) * m_Folder.nItemSize);
    if (forward) {
      from += block;
      to += block;
    }
    count -= block;
  }
}

void TDataSerieFile::ReleaseMemory(bool bAll) {
  if (bAll && m_nItemCount > 0) ReleaseFrame(m_nItemCount - 1);
  for (int64_t offset = kFrameItems; offset < m_nItemCount; offset += kFrameItems) ReleaseFrame(offset - 1);
}

void TDataSerieFile::ReleaseFrame(int64_t offset) {
  TFrame& frame = m_Frames[static_cast<size_t>(offset / kFrameItems)];
  // An unsaved frame may be the only copy of its items, so it stays. Pointers from GetItem or
  // RequireItems into a released frame are void.
  if (frame.saved) frame.items.reset();
}

// ---- Reading

void TDataSerieFile::ReadFrames(size_t first) {
  if (const auto& scratch = m_Frames[first].scratch) {
    std::unique_ptr<std::byte[]> items = NewFrame();
    scratch->Read({items.get(), static_cast<size_t>(FrameSize(first))});
    m_Frames[first].items = std::move(items);
    return;
  }
  const std::optional<platform::File> file = OpenToRead();
  if (!file) return;
  const size_t end = std::min(first + kFramesPerRead, m_Frames.size());
  // Reads ahead, but stops at a frame that is in memory already or whose current content the file
  // does not have.
  for (size_t frame = first; frame < end && !m_Frames[frame].items && m_Frames[frame].saved; ++frame) {
    std::unique_ptr<std::byte[]> items = NewFrame();
    const auto size = static_cast<size_t>(FrameSize(frame));
    const size_t read = file->ReadAt(static_cast<int64_t>(frame) * PageSize(), {items.get(), size});
    if (read < size) {
      LogError(
          fmt::format("TPageDataSerie.LoadFrameAtPos: \"{}\" ends {} bytes early", FullName(), size - read));
      return;
    }
    m_Frames[frame].items = std::move(items);
  }
}

std::optional<platform::File> TDataSerieFile::OpenToRead() {
  constexpr int kNoMoreAttempts = 601;
  const std::string name = FullName();
  int32_t& missing = m_Folder.nRetryCount;
  std::optional<platform::File> file;
  const auto open = [&] {
    // A missing file raises no exception here, so KeepTrying ends at once and the result stays
    // empty; an attempt is repeated only when opening throws. Once 601 misses are counted, the
    // disk is not even asked.
    if (missing >= kNoMoreAttempts) return;
    if (platform::FileExists(name)) {
      file.emplace(name, platform::File::Access::Read);
    } else {
      ++missing;
      LogError(
          fmt::format("TPageDataSerie.LoadFrameAtPos: Trying to open \"{}\" | FileExists: False Retry: {}",
                      name, missing));
    }
  };
  // Those who go on without what cannot be read would wait again for each item.
  const int attempts = std::exchange(m_Folder.bOpenFails, true) ? 1 : 5;
  const int failures = KeepTrying(m_Folder, attempts, 10ms, open, [&](int attempt, const char*) {
    LogError(fmt::format(
        "TPageDataSerie.LoadFrameAtPos: Trying to open \"{}\" | Retry: {} | FileExists: {} Retry: {}", name,
        attempt, BoolToText(platform::FileExists(name)), missing));
  });
  // Not reached when KeepTrying throws. The flag then stays true, and the next read in this folder
  // gets one attempt instead of five with pauses of 10 ms between them.
  m_Folder.bOpenFails = false;
  if (failures > 0) {
    Report(fmt::format("TPageDataSerie.LoadFrameAtPos: Erro ao tentar abrir arquivo para ler ({} tentativas) "
                       "Filename: {} bExists: {}",
                       failures, name, BoolToText(platform::FileExists(name))),
           TExceptionReportKind::rkInformation);
  }
  return file;
}

bool TDataSerieFile::EnsureFile() {
  if (m_strSourceFile.empty()) return true;
  if (!platform::FileExists(m_strSourceFile)) {
    LogError("TPageDataSerie.EnsureFile: Failed \"" + m_strSourceFile + "\" not exists");
    return false;
  }
  const std::string source = platform::NativePath(m_strSourceFile).filename().string();
  const std::string target = m_Folder.FileName(m_nSlot);
  const int64_t start = HighResNowNs();
  int failures = 0;
  try {
    const auto failed = [&](int attempt, const char* error) {
      failures = attempt;
      LogError(fmt::format("TPageDataSerie.EnsureFile: \"{}\" to \"{}\" : Retry {} | {}", source, target,
                           attempt, error));
    };
    KeepTrying(
        m_Folder, 10, 50ms, [&] { CopySourceFile(); }, failed);
  } catch (const std::system_error& error) {
    Report(fmt::format("TPageDataSerie.EnsureFile: Erro ao tentar copiar arquivo das DataSeries({}): {}",
                       failures, error.what()));
    return false;
  }
  // Cleared only after the whole copy. Until then each access starts the copy again, even if some
  // frames have scratch pages from a failed attempt.
  m_strSourceFile.clear();
  if (failures > 0) {
    Report(fmt::format("TPageDataSerie.EnsureFile: Copia com sucesso após {} tentativas.", failures),
           TExceptionReportKind::rkInformation);
  }
  LogPerformance(fmt::format("TPageDataSerie.EnsureFile: \"{}\" to \"{}\", Filesize={}", source, target,
                             m_nItemCount * static_cast<int64_t>(m_Folder.nItemSize)),
                 HighResNowNs() - start, PerformanceLogType::pltKestro);
  return true;
}

void TDataSerieFile::CopySourceFile() {
  const platform::File source(m_strSourceFile, platform::File::Access::Read);
  const std::unique_ptr<std::byte[]> items = NewFrame();
  for (size_t frame = 0; frame < m_Frames.size(); ++frame) {
    const std::span bytes(items.get(), static_cast<size_t>(FrameSize(frame)));
    // KeepTrying catches std::system_error, so a source that ends early is tried again too. A new
    // attempt begins at frame 0 and replaces the pages of the last one.
    if (source.ReadAt(static_cast<int64_t>(frame) * PageSize(), bytes) < bytes.size())
      throw std::system_error(std::make_error_code(std::errc::io_error), "File cut short");
    m_Frames[frame].scratch = std::make_shared<TScratchPage>(bytes);
  }
}

// ---- Saving

void TDataSerieFile::Save() {
  if (!m_bChanged) return;
  if (m_Folder.strPathToFiles.empty()) {
    for (size_t index = 0; index < m_Frames.size(); ++index) {
      TFrame& frame = m_Frames[index];
      // After Clone or PrepareMove a frame can be unsaved and still have a page. That page is
      // current, as SetChanged drops outdated ones, so it is kept as it is.
      if (!frame.saved && !frame.scratch) {
        const std::span bytes(frame.items.get(), static_cast<size_t>(FrameSize(index)));
        frame.scratch = std::make_shared<TScratchPage>(bytes);
      }
      frame.saved = true;
    }
  } else {
    SaveToFolder();
  }
  // Stays set when saving throws, so the next call goes on; frames that were written by then are
  // marked as saved.
  m_bChanged = false;
}

void TDataSerieFile::SaveToFolder() {
  platform::File file = OpenToSave();
  const int64_t size = file.Size();
  for (size_t index = 0; index < m_Frames.size(); ++index) {
    TFrame& frame = m_Frames[index];
    const int64_t begin = static_cast<int64_t>(index) * PageSize();
    // What somebody cut off is written again, as far as it is still known.
    if (frame.saved && begin + FrameSize(index) <= size) continue;
    // Frames loaded just for writing are given back at once, so saving does not fill the memory
    // with the whole file.
    const bool inMemory = frame.items != nullptr;
    file.WriteAt(begin, {RequireFrame(index), static_cast<size_t>(FrameSize(index))});
    frame.scratch.reset();
    frame.saved = true;
    if (!inMemory) frame.items.reset();
  }
  file.SetSize(m_nItemCount * static_cast<int64_t>(m_Folder.nItemSize));
}

platform::File TDataSerieFile::OpenToSave() {
  std::optional<platform::File> file;
  const auto failed = [&](int attempt, const char* error) {
    LogError(fmt::format("TPageDataSerie.SaveToFile: Trying to open \"{}\" | Retry {} | {}", FullName(),
                         attempt, error));
    // Mirrors the test in KeepTrying, so that only the failure after which it gives up is
    // reported. The 10 has to match the number of attempts passed below.
    if (attempt < 10 && m_Folder.MayRetry()) return;
    Report(
        fmt::format("TPageDataSerie.SaveToFile: Erro ao tentar abrir arquivo para salvar ({} tentativas): {}",
                    attempt, error));
  };
  const int failures = KeepTrying(
      m_Folder, 10, 50ms, [&] { file.emplace(FullName(), platform::File::Access::Update); }, failed);
  if (failures > 0) {
    Report(fmt::format("TPageDataSerie.SaveToFile: Aberto arquivo com sucesso após {} tentativas.", failures),
           TExceptionReportKind::rkInformation);
  }
  return std::move(*file);
}

// ---- To another store

void TDataSerieFile::PrepareMove() {
  for (size_t index = 0; index < m_Frames.size(); ++index) {
    // Has to run while the folder still names the old place: once a frame is marked as unsaved,
    // ReadFrames does not take it from a file any more.
    if (!m_Frames[index].scratch) RequireFrame(index);
    m_Frames[index].saved = false;
  }
  m_bChanged = true;
}

std::unique_ptr<TDataSerieFile> TDataSerieFile::Clone(TDataSerieFolder& folder, bool delay) {
  auto clone = std::make_unique<TDataSerieFile>(folder, m_nSlot, m_nItemCount);
  clone->ItemIndexStart = ItemIndexStart;
  // The file can stand in for the frames only if it has the same content, so unsaved changes rule
  // the delay out. The frames of the clone stay marked as saved, without content, until EnsureFile
  // copies them.
  if (delay && !m_bChanged && !m_Folder.strPathToFiles.empty() && platform::FileExists(FullName())) {
    clone->m_strSourceFile = FullName();
    return clone;
  }
  for (size_t index = 0; index < m_Frames.size(); ++index) {
    TFrame& own = m_Frames[index];
    TFrame& copy = clone->m_Frames[index];
    copy.saved = false;
    if (own.scratch) {
      // Pages are const and can be shared: a change in one store drops only its own pointer.
      copy.scratch = own.scratch;
    } else if (own.items) {
      copy.items = NewFrame();
      std::memcpy(copy.items.get(), own.items.get(), static_cast<size_t>(FrameSize(index)));
    } else {
      RequireFrame(index);
      // Handed over instead of copied; the original reads this frame again when it is needed.
      copy.items = std::move(own.items);
    }
  }
  clone->m_bChanged = true;
  return clone;
}

}  // namespace kestro
