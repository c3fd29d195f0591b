#pragma once

#include <filesystem>
#include <string>
#include <utility>

namespace kestro::test {

// As long as it lives, the disk fails whoever reads that file.
class UnreadableFile final {
 public:
  explicit UnreadableFile(std::filesystem::path path) : m_Path(std::move(path)), m_Kept(m_Path) {
    std::filesystem::rename(m_Path, m_Kept += ".kept");
    std::filesystem::create_symlink("/proc/self/mem", m_Path);  // whose beginning nobody can read
  }
  ~UnreadableFile() { std::filesystem::rename(m_Kept, m_Path); }
  UnreadableFile(const UnreadableFile&) = delete;
  UnreadableFile& operator=(const UnreadableFile&) = delete;

 private:
  const std::filesystem::path m_Path;
  std::filesystem::path m_Kept;
};

}  // namespace kestro::test
