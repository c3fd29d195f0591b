#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "platform/Files.h"
#include "records/AssetDataTypesU.h"
#include "records/BookRecords.h"
#include "records/SerieItems.h"

namespace kestro {

// Writes the trades and best offers of chosen assets to text files, one for each asset, which other programs
// read while they grow. What is exported, and where to, stands in vtexportdata.dat in the module folder;
// without that file nothing is. Its lines: "1" while the export is on, the folder, then the keys of the
// assets.
class TVintrelExport final {
 public:
  TVintrelExport();
  ~TVintrelExport();
  TVintrelExport(const TVintrelExport&) = delete;
  TVintrelExport& operator=(const TVintrelExport&) = delete;

  bool Active() const { return m_bActive; }
  // New lines for the assets of that exchange. Two lines end its exports, fewer all of them.
  void RefreshConfig(const std::vector<std::string>& lines, uint8_t nExchange);

  void AddNewCotation(const TAssetIdentifier& asset, const IntraSignal& trade);
  void AddNewTinyBook(const NewTinyBookSignal& best);

 private:
  struct TTickerFile {
    TAssetIdentifier AssetID;
    platform::File txtFile;
    std::string strBuffer;
    int64_t nLastWriteTime = 0;  // HighResNowNs()

    void Write(std::string_view line);
    void Flush();
  };

  void LoadFileFromDisc();
  void SaveFileToDisc();
  void ReadHeader(const std::vector<std::string>& lines);
  void AddItem(const std::string& key);
  template <class MakeLine>
  void Write(const TAssetIdentifier& asset, const char* method, MakeLine&& makeLine);

  const std::string m_strVintrelFilePath;
  bool m_bActive = false;
  std::string m_strDir, m_strDate;
  std::vector<TTickerFile> m_lstFiles;
};

}  // namespace kestro
