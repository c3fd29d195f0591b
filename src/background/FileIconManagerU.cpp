#include "background/FileIconManagerU.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <stdexcept>

#include "background/IconManagerU.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "core/BufferUtilsU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "info/InfoRequests.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

namespace fs = std::filesystem;

constexpr int32_t kMaxTries = 5;  // after the first

std::string BaseFolder() { return GetModuleFolder() + "database/asseticon/"; }

TIconKey KeyOf(const TServerIconFileData& icon) {
  return {icon.strName, icon.nType, icon.nFormat, icon.nDimensions, icon.nTheme};
}

TServerIconFileData IconOf(const TIconKey& key) {
  return {.strName = key.strTicker,
          .nType = key.nType,
          .nFormat = key.nFormat,
          .nDimensions = key.nDimensions,
          .nTheme = key.nTheme};
}

// "Currency/PNG/32x32/Colored/" below the folder of all icons. What is not known has no folder.
std::string GetIconFolder(const TServerIconFileData& icon) {
  const auto part = [](const std::string& name) { return name == "Unknown" ? "" : name + "/"; };
  const std::string type = part(IconTypeToStr(icon.nType));
  return BaseFolder() + (type.empty() ? "Others/" : type) + part(IconFormatToStr(icon.nFormat)) +
         part(IconDimensionToStr(icon.nDimensions)) +
         (icon.nTheme == TIconTheme::ithColor ? "Colored/" : part(IconThemeToStr(icon.nTheme)));
}

std::string IconPath(const TServerIconFileData& icon) { return GetIconFolder(icon) + icon.strFileName; }

void NotifyIconFile(const TServerIconFileData& icon) {
  TIconManager* const icons = g_IconManager;
  if (!icons) return;
  const std::string path = IconPath(icon);
  CallReported(nullptr, "TFileIconManager.NotifyIconFile: " + path + " Error=", [&] {
    if (TPicture picture = LoadPicture(platform::ReadWholeFile(path)))
      icons->ProcessReadyIcon({KeyOf(icon), std::move(picture)});
  });
}

// The file that tells which files belong to which icons has had three forms. The last one has texts in
// Windows-1252 behind their length in 16 bits; the others have them as all binary files do.
constexpr int kVersion = 2;

void WriteWideText(TBinaryWriter& writer, std::string_view text) {
  const std::string bytes = AnsiFromText(text);
  if (bytes.size() > UINT16_MAX) throw std::length_error("The name of an icon is too long");
  writer.Write(static_cast<uint16_t>(bytes.size()));
  writer.WriteBytes(bytes);
}

}  // namespace

TFileIconManager::TFileIconManager() {
  LoadIconInfos();
  LogKestro("TFileIconManager.Create: m_lstLogoInfos created");
  std::error_code ignored;
  fs::remove_all(BaseFolder() + "temp", ignored);
}

TFileIconManager::~TFileIconManager() {
  platform::Guard([this] { WriteOnInfoFile(); },
                  [this] {
                    TExceptionObject::SilentException(
                        this, "TFileIconManager.WriteOnInfoFile: ERROR=" + CurrentExceptionText());
                  });
}

void TFileIconManager::LoadIconInfos() {
  std::string path = BaseFolder() + "AssetIconV2.dat";
  const bool isCurrent = platform::FileExists(path);
  if (!isCurrent) path = BaseFolder() + "AssetIcon.dat";
  if (!platform::FileExists(path)) return;
  size_t size = 0;
  int version = 0;
  try {
    const std::string bytes = platform::ReadWholeFile(path);
    size = bytes.size();
    if (size < 2) {
      return TExceptionObject::SilentException(
          this, "TFileIconManager.LoadIconInfos FileSize=" + std::to_string(size),
          TExceptionReportKind::rkInformation);
    }
    TBinaryReader reader(bytes);
    version = isCurrent ? static_cast<uint8_t>(reader.ReadInteger()) : reader.ReadByte();
    if (isCurrent ? version != kVersion : version >= kVersion) return;
    const auto text = [&] {
      return isCurrent ? TextFromAnsi(reader.ReadBytes(reader.ReadWord())) : reader.ReadString();
    };
    const auto code = [&]<class Code>(Code& field) { field = static_cast<Code>(reader.ReadInteger()); };
    for (int32_t left = reader.ReadInteger(); left > 0; --left) {
      TLogoInfo info;
      TServerIconFileData& icon = info.File;
      icon.strName = text();
      code(icon.nType);
      code(icon.nFormat);
      code(icon.nDimensions);
      code(icon.nTheme);
      icon.strFileName = text();
      icon.nFileSize = reader.ReadInteger();
      if (version > 0) icon.nChecksum = reader.ReadCardinal();
      info.dtLastUpdate = version > 0 ? reader.ReadDouble() : Now();
      icon.bCompleted = true;
      if (icon.strFileName.empty() || IsPlainFileName(icon.strFileName)) m_lstLogoInfos.push_back(info);
    }
  } catch (const std::exception& error) {
    m_lstLogoInfos.clear();
    TExceptionObject::SilentException(
        this, RecordText("TFileIconManager.LoadIconInfos File=", path, " Version=", version,
                         " FileSize=", size, " Except: ", std::string_view(error.what())));
  }
}

void TFileIconManager::WriteOnInfoFile() {
  std::erase_if(m_lstLogoInfos, [](const TLogoInfo& info) {
    if (!info.File.bCompleted)
      LogError("TFileIconManager.WriteOnInfoFile NoResponse=" + info.File.ToString());
    return !info.File.bCompleted;
  });
  TBinaryWriter writer;
  writer.Write(int32_t{kVersion});
  writer.Write(static_cast<int32_t>(m_lstLogoInfos.size()));
  for (const TLogoInfo& info : m_lstLogoInfos) {
    const TServerIconFileData& icon = info.File;
    WriteWideText(writer, icon.strName);
    writer.Write(static_cast<int32_t>(icon.nType));
    writer.Write(static_cast<int32_t>(icon.nFormat));
    writer.Write(static_cast<int32_t>(icon.nDimensions));
    writer.Write(static_cast<int32_t>(icon.nTheme));
    WriteWideText(writer, icon.strFileName);
    writer.Write(icon.nFileSize);
    writer.Write(icon.nChecksum);
    writer.Write(info.dtLastUpdate);
  }
  platform::CreateFolders(BaseFolder());
  platform::WriteWholeFile(BaseFolder() + "AssetIconV2.dat", writer.Bytes());
}

TFileIconManager::TLogoInfo* TFileIconManager::FindLogoInfo(const TIconKey& key) {
  const auto found =
      std::ranges::find(m_lstLogoInfos, key, [](const TLogoInfo& info) { return KeyOf(info.File); });
  return found != m_lstLogoInfos.end() ? &*found : nullptr;
}

TFileIconManager::TLogoInfo* TFileIconManager::FindLogoInfo(const TIconKey& key,
                                                            const std::string& strResource) {
  TLogoInfo* const info = FindLogoInfo(key);
  if (info) {
    if (info->File.bCompleted) info->strResource = strResource;
    return info;
  }
  if (!LoadResource(strResource)) return nullptr;
  return &m_lstLogoInfos.emplace_back(
      TLogoInfo{.File = IconOf(key), .strResource = strResource, .bTestLocal = true});
}

void TFileIconManager::HandleRequestIconToServer(const TIconRequest& request) {
  platform::Guard(
      [&] { RequestIcon(request); },
      [&] {
        const auto& [ticker, type, format, dimensions, theme] = request.Key;
        const TLogoInfo* const info = FindLogoInfo(request.Key);
        const bool hasFile = info && !info->File.strFileName.empty();
        TExceptionObject::SilentException(
            this, RecordText("TFileIconManager.HandleRequestIconToServer Descr= Ticker=", ticker,
                             " Type=", type, " Format=", format, " Dim=", dimensions, " Theme=", theme,
                             " Resource=", request.strResource, " File=", hasFile ? IconPath(info->File) : "",
                             " Error=", CurrentExceptionText()));
      });
}

void TFileIconManager::RequestIcon(const TIconRequest& request) {
  TLogoInfo* info = FindLogoInfo(request.Key, request.strResource);
  if (info && info->File.bCompleted) {
    const bool isStale = WholeDaysBetween(Now(), info->dtLastUpdate) >= 1;
    if (info->File.strFileName.empty()) {  // the program's own picture serves
      info->bTestLocal = info->bTestLocal || isStale;
    } else {
      info->File.bCompleted = platform::FileExists(IconPath(info->File));
      if (info->File.bCompleted) NotifyIconFile(info->File);
    }
    if (info->File.bCompleted && !isStale) return;
  }
  // Once in the life of this process.
  if (info && info->File.bRequested) return;
  IDataFeedManager* const dataFeed = g_DataFeeder;
  const auto& [ticker, type, format, dimensions, theme] = request.Key;
  if (!dataFeed || !RequestServerIconInfo(*dataFeed, ticker, type, format, dimensions, theme)) return;
  if (!info) info = &m_lstLogoInfos.emplace_back(TLogoInfo{.File = IconOf(request.Key)});
  info->File.bRequested = true;
}

void TFileIconManager::ProcessMessage(platform::Message& message) {
  constexpr int64_t kSlow = 100'000'000;  // ns
  const auto name = [&] {
    return "TFileIconManager.ProcessMessage : " + GetWindowMessageName(static_cast<int32_t>(message.id));
  };
  CallTimed(name, kSlow, PerformanceLogType::pltKestro, [&] {
    if (const auto part = message.Take<TServerIconProcessData>()) {
      HandleIconFileData(*part);
    } else if (const auto answer = message.Take<TServerIconFileData>()) {
      message.id == WM_SERVER_ICON_ERROR ? HandleIconError(*answer) : HandleIconInfoData(*answer);
    }
  });
}

void TFileIconManager::HandleIconInfoData(const TServerIconFileData& answer) {
  if (!IsPlainFileName(answer.strFileName) || !NeedsDownload(answer)) return;
  TServerIconFileData icon = answer;
  icon.nReqTries = 0;
  if (IDataFeedManager* const dataFeed = g_DataFeeder) RequestServerIconFile(*dataFeed, icon);
}

bool TFileIconManager::NeedsDownload(const TServerIconFileData& answer) {
  TLogoInfo* const info = FindLogoInfo(KeyOf(answer));
  if (!info) return true;
  if (info->bTestLocal && !info->strResource.empty()) {
    const auto own = LoadResource(info->strResource);
    if (!own || BufferByteSum(*own) != answer.nChecksum) return true;
    info->File.bCompleted = true;
    info->bTestLocal = false;
  } else {
    if (answer.nChecksum != info->File.nChecksum) return true;
    const std::string path = IconPath(answer);
    const bool exists = platform::FileExists(path);
    if (!exists || FileByteSum(path) != answer.nChecksum) {
      LogError("TFileIconManager.HandleIconInfoData: File " + std::string(exists ? "corrupted" : "missing") +
               ": " + answer.strFileName);
      platform::DeleteFile(path);
      return true;
    }
  }
  info->dtLastUpdate = Now();
  return false;
}

void TFileIconManager::HandleIconFileData(const TServerIconProcessData& part) {
  const TServerIconFileData& icon = part.ServerIconFD;
  if (!IsPlainFileName(icon.strFileName) || !IsPlainFileName(icon.strTempFileName)) return;
  const std::string folder = BaseFolder() + "temp/", temporary = folder + icon.strTempFileName;
  if (icon.nFileStart == 0 && !part.arrByteBuffer.empty()) {
    platform::CreateFolders(folder);
    platform::DeleteFile(temporary);
  } else if (!platform::FileExists(temporary)) {
    return;
  }
  platform::AppendToFile(temporary, part.arrByteBuffer);
  if (!part.bLastPacket) return;
  platform::Guard([&] { FinishDownload(icon, temporary); },
                  [&] {
                    TExceptionObject::SilentException(
                        this,
                        "TFileIconManager.HandleIconFileData | Error File not found: " + GetIconFolder(icon) +
                            icon.strTempFileName + "Except: " + CurrentExceptionText());
                  });
}

void TFileIconManager::FinishDownload(TServerIconFileData icon, const std::string& temporary) {
  const uint32_t sum = FileByteSum(temporary);
  if (sum != icon.nChecksum) {
    if (icon.nReqTries >= kMaxTries) {
      return LogError(RecordText("TFileIconManager.HandleIconFileData: Error Checksum File: ",
                                 icon.strFileName, " | Temp Name:", icon.strTempFileName,
                                 " | Checksum Server: ", icon.nChecksum, " | Checksum Local: ", sum));
    }
    ++icon.nReqTries;
    icon.nFileStart = 0;
    if (IDataFeedManager* const dataFeed = g_DataFeeder) RequestServerIconFile(*dataFeed, icon);
    return;
  }
  const std::string folder = GetIconFolder(icon), path = IconPath(icon);
  platform::CreateFolders(folder);
  const bool isThere = platform::FileExists(path);
  std::error_code error;
  fs::rename(temporary, path, error);
  if (error) {  // the file from before is still there
    return TExceptionObject::SilentException(
        this, "TFileIconManager.HandleIconFileData | Error while Moving file: " + path +
                  " bFileDeleted: False Except: " + error.message());
  }
  if (isThere) {
    LogError("TFileIconManager.HandleIconFileData | Error file alredy exists: " + icon.strFileName +
             " deleted from " + folder);
  }
  icon.bCompleted = true;
  const TIconKey key = KeyOf(icon);
  std::erase_if(m_lstLogoInfos, [&](const TLogoInfo& info) { return KeyOf(info.File) == key; });
  LogKestro("TFileIconManager.HandleIconFileData: Success file created: " + icon.ToString());
  NotifyIconFile(icon);
  m_lstLogoInfos.push_back({.File = std::move(icon), .dtLastUpdate = Now()});
}

void TFileIconManager::HandleIconError(const TServerIconFileData& answer) {
  if (TLogoInfo* const info = FindLogoInfo(KeyOf(answer))) info->File.bCompleted = false;
}

}  // namespace kestro
