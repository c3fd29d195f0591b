#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/Files.h"
#include "platform/Thread.h"
#include "records/ReplayRecords.h"

namespace kestro {

// A file of a series, read beside the thread that may be writing it. What cannot be read throws.
class TStoredItems final {
 public:
  TStoredItems(const TDataSerieIdentifier& id, std::string_view path)
      : m_File(path, platform::File::Access::Read), m_nSize(id.GetItemSize()) {}

  int64_t Count() const { return m_File.Size() / static_cast<int64_t>(m_nSize); }
  int64_t IndexOf(TDateTime date) const;  // of the first item from then on

  // Calls the function with one item after the other, until it answers false or the thread is to end.
  template <class Function>
  void Read(int64_t first, Function&& function) const {
    constexpr size_t kItems = 4096;
    std::vector<std::byte> block(kItems * m_nSize);
    for (size_t read = kItems; read == kItems && !platform::QuitRequested(); first += kItems) {
      read = m_File.ReadAt(first * static_cast<int64_t>(m_nSize), block) / m_nSize;
      for (size_t item = 0; item < read; ++item) {
        if (!function(static_cast<const void*>(block.data() + item * m_nSize))) return;
      }
    }
  }

 private:
  platform::File m_File;
  size_t m_nSize;
};

// Series of days and more are compared by the year, all others by the day.
inline bool IsCheckedByYear(const TDataSerieIdentifier& id) { return !IsIntradayLevel(id.Level); }
// The first moment of the day, or of the year, that an item counts for.
TDateTime CheckGroupOf(const TDataSerieIdentifier& id, TDateTime date);

struct TSerieChecksum {
  std::vector<DataSerieCheckDay> lstChecksum;
  bool bInvalidDate = false;  // there is an item whose date is none: nothing here can be relied on
};
// What lies in the files of the series from one moment on, up to the last item that the server has, added up
// as the server does it. Volumes of indexes do not count.
TSerieChecksum ComputeDataSerieChecksum(const TDataSerieIdentifier& id, TDateTime dtStart,
                                        const TQuoteIdentifier& qidLastServ, bool bExcludeVolume);

// The groups that have to be fetched again.
std::vector<DataSerieCheckDay> CompareChecksums(const DataSerieChecksumRequest& request,
                                                const DataSerieChecksumAssetRec& answer,
                                                const std::vector<DataSerieCheckDay>& local);

// The lines that tell of all this.
void LogChecksum(std::string_view line, int64_t elapsed = 0);

}  // namespace kestro
