#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

#include "pages/DataSerieFolderU.h"
#include "pages/ScratchPageU.h"
#include "platform/Files.h"

namespace kestro {

// Tries until it works, with a pause after each failure, which it tells the function together with its
// number. Throws what the last attempt threw. Returns how many failed.
template <class Action, class Failed>
int KeepTrying(const TDataSerieFolder& folder, int attempts, std::chrono::milliseconds pause, Action&& action,
               Failed&& failed) {
  for (int count = 0;; std::this_thread::sleep_for(pause)) {
    try {
      action();
      return count;
    } catch (const std::system_error& error) {
      failed(++count, error.what());
      if (count >= attempts || !folder.MayRetry()) throw;
    }
  }
}

// The items of one day or year: a plain array in a file, read and written in frames of 4,096 items. What
// cannot be read or written throws std::runtime_error.
class TDataSerieFile final {
 public:
  static constexpr int64_t kFrameItems = 4096;

  // The items are those that its file holds already.
  TDataSerieFile(TDataSerieFolder& folder, int32_t slot, int64_t itemCount = 0);

  int32_t Slot() const { return m_nSlot; }
  int64_t ItemCount() const { return m_nItemCount; }
  int64_t ItemIndexStart = 0;  // where the first item stands in the series
  size_t FrameCount() const { return m_Frames.size(); }
  size_t FramesInMemory() const;
  bool IsDelayed() const { return !m_strSourceFile.empty(); }  // not copied yet

  // Null, with a line in the error log, when the file is gone or holds less than it should.
  const std::byte* GetItem(int64_t offset);

  // As many items from the offset on as lie side by side, up to the count.
  std::span<const std::byte> RequireItems(int64_t offset, int64_t count);

  void Append(const void* item);
  void Write(int64_t offset, std::span<const std::byte> items);  // over those that are there
  // Makes room for new items in the place of others, and moves what follows. What the new ones hold is
  // undefined until they are written. Changes nothing when it throws.
  void Replace(int64_t offset, int64_t removed, int64_t inserted);

  void Save();
  void ReleaseMemory(bool bAll = false);  // of frames that are saved; but for the last, unless all are meant
  void ReleaseFrame(int64_t offset);      // the one of that item, if it is saved
  // The next save writes everything, wherever the folder then is.
  void PrepareMove();
  // The same items for another store. Those that lie in a file of this one are copied when they are first
  // read, if that may be.
  std::unique_ptr<TDataSerieFile> Clone(TDataSerieFolder& folder, bool delay);

 private:
  struct TFrame {
    std::unique_ptr<std::byte[]> items;           // null: not in memory
    std::shared_ptr<const TScratchPage> scratch;  // what was saved without a folder
    bool saved = false;                           // the disk has the same
  };

  int64_t FrameSize(size_t frame) const;  // bytes in use
  std::unique_ptr<std::byte[]> NewFrame() const;
  int64_t PageSize() const { return kFrameItems * static_cast<int64_t>(m_Folder.nItemSize); }
  std::string FullName() const { return m_Folder.strPathToFiles + m_Folder.FileName(m_nSlot); }
  std::byte* Frame(size_t index);  // null when it cannot be read
  std::byte* RequireFrame(size_t index);
  std::byte* At(int64_t offset) const;  // in a frame that is in memory
  void SetChanged(size_t frame);
  void MoveItems(int64_t from, int64_t to, int64_t count);
  void ReadFrames(size_t first);
  std::optional<platform::File> OpenToRead();
  platform::File OpenToSave();
  void SaveToFolder();
  bool EnsureFile();
  void CopySourceFile();

  TDataSerieFolder& m_Folder;
  const int32_t m_nSlot;
  std::string m_strSourceFile;  // to be copied before the first frame is read
  int64_t m_nItemCount;
  std::vector<TFrame> m_Frames;
  bool m_bChanged = false;
};

}  // namespace kestro
