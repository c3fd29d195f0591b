/*
 * Appends trades and best offers to one CSV file per chosen ticker. A small settings file, read on
 * construction and rewritten by RefreshConfig, holds the active flag, the folder and the ticker
 * keys. Both ways go through ReadHeader before AddItem, because the path of a ticker's file is
 * built from the folder and date set there. Market events then pass through Write into the buffer
 * of their ticker, which is flushed by age, by size, or when the file is dropped.
 */
#include "marketdata/VintrelExportU.h"

#include <algorithm>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "logging/ExceptionObjectU.h"
#include "records/MarketCodes.h"

namespace kestro {
namespace {

std::string Translated(std::string_view key) { return TTranslator::Translate("VintrelExportU", key); }

struct TLineTexts {
  std::string Time = Translated("Time"), Bid = Translated("Bid"), Ask = Translated("Ask");
};
const TLineTexts& LineTexts() {
  // Translated once, at the first use, and never freed, so the reference stays valid even while
  // other statics are destroyed.
  static const auto& texts = *new TLineTexts;
  return texts;
}

template <class... Arguments>
std::string Line(std::string_view format, const Arguments&... arguments) {
  // Needs at least one argument, since an array cannot have zero elements.
  const FormatArgument list[] = {detail::ToFormatArgument(arguments)...};
  return FormatArguments(format, list, FixedFormatSettings()) + "\r\n";
}
std::string TimeText(TDateTime time) { return FormatDateTime(LineTexts().Time, time); }

std::vector<std::string> Lines(std::string_view text) {
  std::vector<std::string> lines = SplitText(text, '\n');
  for (std::string& line : lines) {
    if (line.ends_with('\r')) line.pop_back();
  }
  return lines;
}

}  // namespace

TVintrelExport::TVintrelExport() : m_strVintrelFilePath(GetModuleFolder() + "vtexportdata.dat") {
  CallReported(nullptr, "TVintrelExport.LoadFileFromDisc: ", [this] { LoadFileFromDisc(); });
}

TVintrelExport::~TVintrelExport() {
  for (TTickerFile& file : m_lstFiles)
    CallReported(nullptr, "TVintrelExport.CloseAllFiles: ", [&] { file.Flush(); });
}

void TVintrelExport::LoadFileFromDisc() {
  if (!platform::FileExists(m_strVintrelFilePath)) return;
  std::vector<std::string> lines = Lines(platform::ReadWholeFile(m_strVintrelFilePath));
  // Padding to two lines lets ReadHeader index both without a check, however short the file is.
  lines.resize(std::max<size_t>(lines.size(), 2));
  ReadHeader(lines);
  if (!platform::FolderExists(m_strDir)) return;
  for (size_t index = 2; index < lines.size(); ++index) AddItem(lines[index]);
}

void TVintrelExport::ReadHeader(const std::vector<std::string>& lines) {
  m_bActive = lines[0] == "1";
  m_strDir = lines[1];
  // Fixed here, not per line: a file keeps the date in its name until it is closed and added
  // again.
  m_strDate = FormatDateTime(Translated("Date"), GetSynchronizedNow());
}

void TVintrelExport::RefreshConfig(const std::vector<std::string>& lines, uint8_t nExchange) {
  const std::string oldFolder = m_strDir;
  const auto erase = [this](auto&& condition) {
    std::erase_if(m_lstFiles, [&](TTickerFile& file) {
      if (!condition(file.AssetID)) return false;
      // Lines still in the buffer would be lost with the entry, so they are written first.
      CallReported(nullptr, "TVintrelExport.DeleteItem: ", [&] { file.Flush(); });
      return true;
    });
  };
  if (lines.size() < 2) {
    erase([](const TAssetIdentifier&) { return true; });
    m_bActive = false;
    m_strDir.clear();
    m_strDate.clear();
  } else {
    ReadHeader(lines);
    const std::vector<std::string> keys(lines.begin() + 2, lines.end());
    const bool moved = !keys.empty() && m_strDir != oldFolder;
    // Keys speak for one exchange only. With A and B open on exchange 1 and C on 2, the keys B and
    // D for exchange 1 close A, keep B and C, and open D. A new folder closes all of them; this
    // must come before AddItem, which skips assets already listed.
    erase([&](const TAssetIdentifier& asset) {
      return moved || (asset.nBolsa == nExchange && !std::ranges::count(keys, asset.ToString()));
    });
    for (const std::string& key : keys) AddItem(key);
  }
  SaveFileToDisc();
}

void TVintrelExport::SaveFileToDisc() {
  CallReported(nullptr, "TVintrelExport.SaveFileToDisc: ", [this] {
    // Rewrites an existing settings file but does not create one.
    if (!platform::FileExists(m_strVintrelFilePath)) return;
    std::string text = (m_bActive ? "1\r\n" : "0\r\n") + m_strDir + "\r\n";
    for (const TTickerFile& file : m_lstFiles) text += file.AssetID.ToString() + "\r\n";
    platform::WriteWholeFile(m_strVintrelFilePath, text);
  });
}

void TVintrelExport::AddItem(const std::string& key) {
  CallReported(nullptr, "TVintrelExport.AddItem: ", [&] {
    TAssetIdentifier asset = ParseAssetIdentifierKey(key);
    if (asset.strTicker.empty() || std::ranges::count(m_lstFiles, asset, &TTickerFile::AssetID)) return;
    std::string name = asset.strTicker;
    if (name.find("..") != std::string::npos) throw std::runtime_error("no ticker: " + name);
    // The ticker becomes part of a file name, so a separator in it must not start a subfolder:
    // "A/B" gives "A_B".
    std::ranges::replace_if(
        name, [](char c) { return c == '/' || c == '\\' || c == '\0'; }, '_');
    const std::string path = m_strDir + name + "_" + m_strDate + ".csv";
    // The folder text must end with its own separator, as the name is joined directly. Without any
    // separator, npos + 1 is 0 and the folder part is empty.
    platform::CreateFolders(path.substr(0, path.find_last_of("/\\") + 1));
    m_lstFiles.push_back({.AssetID = std::move(asset),
                          .txtFile = platform::File(path, platform::File::Access::Append),
                          .nLastWriteTime = HighResNowNs()});
  });
}

// The buffer is emptied before the write, so lines whose write throws are not tried again.
void TVintrelExport::TTickerFile::Flush() { txtFile.Write(std::exchange(strBuffer, {})); }

// Readers of the file see a line at the latest with the first one that follows two seconds later.
void TVintrelExport::TTickerFile::Write(std::string_view line) {
  constexpr size_t kBufferSize = 2048;
  constexpr int64_t kLongest = 2'000'000'000;  // ns
  strBuffer += line;
  const int64_t now = HighResNowNs();
  // Age is checked only when a line arrives. After a timed flush at 0 s, lines at 0.5 s and 1.9 s
  // wait, and one at 2.1 s takes them along. A flush by size does not restart this clock.
  const bool due = now - nLastWriteTime >= kLongest;
  if (due) nLastWriteTime = now;
  if (due || strBuffer.size() >= kBufferSize) Flush();
}

template <class MakeLine>
void TVintrelExport::Write(const TAssetIdentifier& asset, const char* method, MakeLine&& makeLine) {
  const auto file = std::ranges::find(m_lstFiles, asset, &TTickerFile::AssetID);
  if (file == m_lstFiles.end()) return;
  // The line is built only once a file is found, which spares the formatting for assets that are
  // not exported.
  CallReported(nullptr, "TVintrelExport." + std::string(method) + ": ", [&] { file->Write(makeLine()); });
}

void TVintrelExport::AddNewCotation(const TAssetIdentifier& asset, const IntraSignal& trade) {
  if (!m_bActive) return;
  Write(asset, "AddNewCotation", [&] {
    // Braced conversions refuse to compile if a field's type could lose digits.
    return Line("%s;Trade;%f;%d;%d;%d;%s", TimeText(trade.dtDate), double{trade.dPrice}, int64_t{trade.nQtd},
                int32_t{trade.nBuyAgent}, int32_t{trade.nSellAgent}, TradeTypeToString(trade.TradeType));
  });
}

void TVintrelExport::AddNewTinyBook(const NewTinyBookSignal& best) {
  if (!m_bActive) return;
  Write(best.AssetID, "AddNewTinyBook", [&] {
    const std::string& side = best.Side == TBookSide::Buy ? LineTexts().Bid : LineTexts().Ask;
    // A book line takes the synchronized clock, while a trade line takes the trade's own time.
    return Line("%s;%s;%f;%d", TimeText(GetSynchronizedNow()), side, best.dPrice, best.nQtd);
  });
}

}  // namespace kestro
