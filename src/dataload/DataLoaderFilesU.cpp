// The files that the data loader reads at its start and keeps.
#include <algorithm>
#include <utility>

#include "core/BufferUtilsU.h"
#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "dataload/DataLoaderU.h"
#include "dataload/LoaderFilesU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "platform/Files.h"
#include "reference/DataFileU.h"

namespace kestro {
namespace {

std::string SyntheticAssetFile() { return GetModuleFolder() + "SyntheticAssetListV3.dat"; }

// A frame: 0x02, its whole length, the length and text of the exchange, the feed, the length and text of the
// ticker, 0x03. Nothing when the bytes begin with none.
constexpr char kFrameStart = 2, kFrameEnd = 3;
// The fixed fields make up the smallest frame: start 1, length 4, two text lengths of 2 each, feed
// 1 and end 1 are 11 bytes, so both texts are empty then.
constexpr int32_t kSmallestFrame = 11, kLargestFrame = 10'240;

// The length counts the whole frame with both marks. A one-byte exchange text and a five-byte
// ticker give 11 + 1 + 5 = 17. ReadAssetFrame must read the same fields in the same order and
// widths.
std::string AssetFrame(const TAssetIdentifier& asset) {
  const std::string exchange = ExchangeToStr(asset.nBolsa), ticker = BytesFromText(asset.strTicker);
  TBinaryWriter frame;
  frame.Write(kFrameStart);
  frame.Write(static_cast<int32_t>(kSmallestFrame + exchange.size() + ticker.size()));
  frame.Write(static_cast<uint16_t>(exchange.size()));
  frame.WriteBytes(exchange);
  frame.Write(asset.ftFeed);
  frame.Write(static_cast<uint16_t>(ticker.size()));
  frame.WriteBytes(ticker);
  frame.Write(kFrameEnd);
  return frame.TakeBytes();
}

struct TAssetFrame {
  TAssetIdentifier AssetID;
  size_t nLength = 0;  // 0: no frame
};

// Looks only at the start of the bytes and reports a bad or incomplete frame as length 0, so that
// the caller can go on searching behind it.
TAssetFrame ReadAssetFrame(std::string_view bytes) {
  try {
    TBinaryReader head(bytes);
    if (head.Read<char>() != kFrameStart) return {};
    const int32_t length = head.ReadInteger();
    // Has to come before the casts and the substr: a negative length fails the lower bound, and a
    // length beyond the bytes at hand is refused.
    if (length < kSmallestFrame || length > kLargestFrame || static_cast<size_t>(length) > bytes.size())
      return {};
    // A second reader that ends with the frame keeps a wrong text length from reading into the
    // next frame. The seek skips the mark and length that head has read.
    TBinaryReader frame(bytes.substr(0, static_cast<size_t>(length)));
    frame.Seek(head.Position());
    TAssetIdentifier asset;
    asset.nBolsa = StrToExchange(frame.ReadBytes(frame.ReadWord()));
    asset.ftFeed = frame.ReadByte();
    asset.strTicker = TextFromBytes(frame.ReadBytes(frame.ReadWord()));
    // The two texts must fill the frame exactly, so the end mark has to be its last byte.
    if (frame.Read<char>() != kFrameEnd || frame.Remaining() > 0) return {};
    return {std::move(asset), static_cast<size_t>(length)};
  } catch (const std::exception&) {  // cut off
    return {};
  }
}

}  // namespace

void TBaseDataLoader::LoadPaperList() {
  LogKestro(
      "TBaseDataLoader.LoadPaperList: Start | FirstLogin=False RestoreAssetIDList=False ReloadDefault=False");
  platform::CreateFolders(GetModuleFolder() + "database/assets");
  CleanConsistencyRegistry();
}

void TBaseDataLoader::LoadSyntheticAssetsFromFile() {
  DeleteFileIfExists(GetModuleFolder() + "SyntheticAssetList.dat");
  const std::string path = SyntheticAssetFile();
  if (!platform::FileExists(path)) return;
  const auto load = [&] {
    const std::string content = platform::ReadWholeFile(path);
    TLumeranManager* const lumeran = g_LumeranManager;
    for (size_t at = 0; at < content.size();) {
      const TAssetFrame frame = ReadAssetFrame(std::string_view(content).substr(at));
      // A step of at least one byte ends the loop on every content and finds the next frame after
      // damaged bytes. The zero byte that the save puts in front is passed this way.
      at += std::max<size_t>(frame.nLength, 1);
      if (frame.nLength == 0) continue;
      m_lstSyntheticAsset.insert(frame.AssetID);
      if (lumeran) lumeran->AddSyntheticAsset(frame.AssetID);
    }
  };
  // After a failed read the set may hold only part of the assets. The flag then keeps
  // SaveSyntheticAssetsToFile from replacing or deleting the file at the end.
  m_bKeepSyntheticFile = !platform::Guard(load, [&] {
    const std::string text = "TBaseDataLoader.LoadSyntheticAssetsFromFile : Error=" + CurrentExceptionText();
    LogError(text);
    TExceptionObject::SilentException(this, text + " Path=" + path);
  });
}

void TBaseDataLoader::SaveSyntheticAssetsToFile() const {
  if (m_bKeepSyntheticFile) return;
  const std::string path = SyntheticAssetFile();
  // With no assets left the file goes too, or the next start would bring the old ones back.
  if (m_lstSyntheticAsset.empty()) return DeleteFileIfExists(path);
  std::string content(1, '\0');
  for (const TAssetIdentifier& asset : m_lstSyntheticAsset) content += AssetFrame(asset);
  CallReported(
      this, "TBaseDataLoader.SaveSyntheticAssetsToFile : ", [&] { platform::WriteWholeFile(path, content); });
}

// Market hours

void TBaseDataLoader::LoadMarketHours() {
  for (const TMarketHoursData& hours : LoadMarketHoursFiles())
    m_AfterDateManager->ParseMarketHoursFile(hours.nExchange, hours.strData);
}

// Parses before it stores: if the parsing throws, the stored file stays as it was. If only the
// storing fails, that is reported and the new hours stay in use.
void TBaseDataLoader::ReloadAfterFile(uint8_t nExchange, std::string_view strData) {
  m_AfterDateManager->ParseMarketHoursFile(nExchange, strData);
  CallReported(this, "TBaseDataLoader.HandleReloadAfterFile: Error=", [&] {
    SaveMarketHoursFile(nExchange, strData);
  });
}

}  // namespace kestro
