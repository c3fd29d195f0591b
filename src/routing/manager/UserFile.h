#pragma once

#include <string>
#include <string_view>

namespace kestro {

// A file in which the logged-in user keeps what he has defined for his orders.
class TUserFile final {
 public:
  explicit TUserFile(std::string_view strName);

  const std::string& Path() const { return m_strPath; }
  bool Exists() const;
  std::string Read() const;
  // Not all that it holds could be read. Whoever misses that finds it: the next Save() leaves the old file
  // beside the new one, under a name with the time.
  void KeepOld() { m_bKeepOld = true; }
  void Save(std::string_view strBytes);

 private:
  std::string m_strPath;
  bool m_bKeepOld = false;
};

}  // namespace kestro
