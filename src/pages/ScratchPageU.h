#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace kestro {

struct TScratchFile;

// Bytes laid aside on the disk for as long as this object lives. All of a process lie in one file without a
// name, so that other processes are not in the way and nothing is left behind, whatever happens.
class TScratchPage final {
 public:
  explicit TScratchPage(std::span<const std::byte> bytes);  // throws std::system_error
  ~TScratchPage();
  TScratchPage(const TScratchPage&) = delete;
  TScratchPage& operator=(const TScratchPage&) = delete;

  void Read(std::span<std::byte> bytes) const;  // from the first byte on; throws std::system_error

 private:
  std::shared_ptr<TScratchFile> m_File;
  int64_t m_Position;
  int64_t m_Size;
};

}  // namespace kestro
