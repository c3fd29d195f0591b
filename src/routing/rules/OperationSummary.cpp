/*
 * Remembers the last quantity and validity for each asset and carries them across runs in a file.
 * UpdateOperationSummary changes the map and raises m_bUpdateSummary; the timer sees the flag and
 * calls SaveOperationSummary, which turns the map into bytes under the routing lock and writes
 * them after releasing it. LoadOperationSummary reads the same layout back and fills in what the
 * map lacks.
 */
#include "routing/rules/OperationSummary.h"

#include "core/BrevantiComponentsExceptionU.h"
#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/RoutingLock.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/RoutingTexts.h"

namespace kestro {
namespace {

// A record is its length, the key, quantity and validity between two markers.
constexpr uint8_t kStart = 2, kEnd = 3;
// 17 is 1 for the start, 4 for the length, 2 for the key's size, 8 for the quantity, 1 for the
// validity and 1 for the end; a key of 5 bytes makes a record of 22.
constexpr size_t kFixedSize = 17, kMaxSize = 10'240;

std::string Folder() { return GetModuleFolder() + "roteamento/"; }
std::string FileName() { return Folder() + "OpResume.dat"; }

std::string EntryText(std::string_view key, const AssetOperationSummaryRec& entry) {
  return RecordText("AssetID=", key, " NewQtd=", entry.nQtd, " Validade=", GetValidityText(entry.Validade));
}

}  // namespace

TOperationSummary::TOperationSummary()
    : m_SaveSummaryTimer("TRotConfigManager.m_SaveSummaryTimer", 3'600'000,
                         [this] { OnSaveSummaryTimer(); }) {}

void TOperationSummary::UpdateOperationSummary(const TAssetIdentifier& AssetID, int64_t nQtd,
                                               TOrderValidity Validity, const TAccountDescription& AccDesc) {
  IRoutingEvents* const routing = g_RoutingEvents;
  const IAccountBroker* const broker = routing ? routing->FindBroker(AccDesc.nCorretoraID) : nullptr;
  if (!broker || broker->IsTest()) return;
  const auto entry =
      m_lstAssets.insert_or_assign(AssetID.ToString(), AssetOperationSummaryRec{nQtd, Validity});
  m_bUpdateSummary = true;
  if (g_bLogRotOptional) {
    LogRotOptional("TRotConfigManager.UpdateOperationSummary : " +
                   EntryText(entry.first->first, entry.first->second));
  }
}

const AssetOperationSummaryRec* TOperationSummary::Find(const TAssetIdentifier& AssetID) const {
  const auto found = m_lstAssets.find(AssetID.ToString());
  return found != m_lstAssets.end() ? &found->second : nullptr;
}

// ---- The file

std::string TOperationSummary::ToBytes() const {
  TBinaryWriter writer;
  // Two bytes lead the file: a 0, and the password setting that LoadOperationSummary answers with.
  // Its search for records starts behind them.
  writer.Write(uint8_t{0});
  writer.Write(g_RoutingSettings.SavePassword);
  for (const auto& [key, entry] : m_lstAssets) {
    const std::string name = AnsiFromText(key);
    // The loader refuses longer records, so they are not written.
    if (name.size() + kFixedSize > kMaxSize) continue;
    writer.Write(kStart);
    writer.Write(static_cast<int32_t>(kFixedSize + name.size()));
    writer.Write(static_cast<uint16_t>(name.size()));
    writer.WriteBytes(name);
    writer.Write(entry.nQtd);
    writer.Write(static_cast<uint8_t>(entry.Validade));
    writer.Write(kEnd);
  }
  return writer.TakeBytes();
}

void TOperationSummary::SaveOperationSummary() {
  std::string bytes;
  {
    TRoutingGuard guard(g_RoutingLock);
    bytes = ToBytes();
    // Cleared under the same lock as the copy is made: an order that comes during the writing
    // raises it again for the next hour.
    m_bUpdateSummary = false;
  }
  CallReported(this, "TRotConfigManager.SaveOperationSummary : Error=", [&] {
    platform::CreateFolders(Folder());
    platform::WriteWholeFile(FileName(), bytes);
  });
}

void TOperationSummary::OnSaveSummaryTimer() {
  {
    TRoutingGuard guard(g_RoutingLock);
    if (!m_bUpdateSummary) return;
  }
  SaveOperationSummary();
  LogRotOptional("TRotConfigManager.OnSaveSummaryTimer");
}

std::optional<bool> TOperationSummary::LoadOperationSummary() {
  if (!platform::FileExists(FileName())) return std::nullopt;
  const std::string bytes = platform::ReadWholeFile(FileName());
  if (bytes.size() < 2) return std::nullopt;
  // What is no record is skipped byte by byte.
  for (size_t position = 2; position + kFixedSize <= bytes.size();) {
    TBinaryReader reader(std::string_view(bytes).substr(position));
    const bool isStart = reader.ReadByte() == kStart;
    const size_t size = reader.ReadCardinal(), length = reader.ReadWord();
    // The record's length must agree with the key's before the end marker is looked up, and a
    // record cut off by the end of the file fails here.
    if (!isStart || size != kFixedSize + length || size > kMaxSize || position + size > bytes.size() ||
        static_cast<uint8_t>(bytes[position + size - 1]) != kEnd) {
      ++position;
      continue;
    }
    position += size;
    const std::string key = TextFromAnsi(reader.ReadBytes(length));
    if (key.find('_') == key.npos) continue;  // names no asset
    // Braces evaluate from left to right, so the quantity is read before the validity, as they
    // were written.
    const AssetOperationSummaryRec entry{.nQtd = reader.ReadInt64(),
                                         .Validade = TOrderValidity{reader.ReadByte()}};
    // An entry that is already there stays, since the map's own value takes precedence over the
    // file; logging stops once 200 assets are held.
    if (m_lstAssets.try_emplace(key, entry).second && m_lstAssets.size() < 200)
      LogRotOptional("TRotConfigManager.UpdateOperationSummary : Init " + EntryText(key, entry));
  }
  return bytes[1] != 0;
}

}  // namespace kestro
