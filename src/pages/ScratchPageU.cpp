#include "pages/ScratchPageU.h"

#include <atomic>
#include <mutex>
#include <system_error>

#include "core/NoDestroy.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"

namespace kestro {

// Only grows: the space of pages that are gone is given back to the disk. It ends with its last page.
struct TScratchFile {
  platform::File file;
  std::atomic<int64_t> end = 0;
};

namespace {

constexpr int64_t kDiskBlock = 4096;

constinit std::mutex g_ScratchLock;
constinit NoDestroy<std::weak_ptr<TScratchFile>> g_ScratchFile;

std::shared_ptr<TScratchFile> ScratchFile() {
  const std::scoped_lock lock(g_ScratchLock);
  std::shared_ptr<TScratchFile> file = (*g_ScratchFile).lock();
  if (!file) {
    const std::string folder = GetModuleFolder() + "database/temp";
    platform::CreateFolders(folder);
    file = std::make_shared<TScratchFile>(platform::File::WithoutName(folder));
    *g_ScratchFile = file;
  }
  return file;
}

}  // namespace

TScratchPage::TScratchPage(std::span<const std::byte> bytes)
    : m_File(ScratchFile()), m_Size((std::ssize(bytes) + kDiskBlock - 1) / kDiskBlock * kDiskBlock) {
  m_Position = m_File->end.fetch_add(m_Size);
  try {
    m_File->file.WriteAt(m_Position, bytes);
  } catch (...) {
    m_File->file.DiscardAt(m_Position, m_Size);
    throw;
  }
}

TScratchPage::~TScratchPage() { m_File->file.DiscardAt(m_Position, m_Size); }

void TScratchPage::Read(std::span<std::byte> bytes) const {
  if (m_File->file.ReadAt(m_Position, bytes) != bytes.size())
    throw std::system_error(std::make_error_code(std::errc::io_error), "Scratch page cut short");
}

}  // namespace kestro
