#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace kestro {

struct TZipEntry {
  std::string path;
  std::string name;  // in the archive
};

// Makes the archive anew, readable for this user alone. Files that cannot be read are left out and handed to
// `skip` with the reason. `isWanted` is asked again and again; false ends the work. Throws std::runtime_error
// when there is no archive in the end.
void PackFiles(const std::string& archive, const std::vector<TZipEntry>& files,
               const std::function<bool()>& isWanted,
               const std::function<void(const TZipEntry&, const std::string& reason)>& skip);

// Why an archive can't be unpacked, and at which of its files that showed.
struct TUnpackError : std::runtime_error {
  TUnpackError(const std::string& reason, size_t index, std::string name)
      : std::runtime_error(reason), nIndex(index), strName(std::move(name)) {}

  size_t nIndex;
  std::string strName;  // empty: it can't be opened at all
};

// Unpacks the archive below the folder and returns the size of all files. Throws TUnpackError when something
// of it can't be read or written, when that size is more than `most`, and, before anything is written, when a
// name in it leads out of the folder.
int64_t ExtractFiles(const std::string& archive, const std::string& folder, int64_t most);

}  // namespace kestro
