#pragma once

#include <sys/resource.h>

namespace kestro::test {

// As long as it lives, no file of this process grows beyond that many bytes.
class FileSizeLimit final {
 public:
  explicit FileSizeLimit(rlim_t bytes) {
    getrlimit(RLIMIT_FSIZE, &m_Before);
    const rlimit limit{bytes, m_Before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FileSizeLimit() { setrlimit(RLIMIT_FSIZE, &m_Before); }
  FileSizeLimit(const FileSizeLimit&) = delete;
  FileSizeLimit& operator=(const FileSizeLimit&) = delete;

 private:
  rlimit m_Before{};
};

}  // namespace kestro::test
