#pragma once

#include <cstdint>
#include <string>

#include "core/FileVersion.h"

// Files that the library downloads.
namespace kestro {

// Of what servers send in files: one file, or all those of a version, packed and unpacked.
inline constexpr int64_t kMostDownloaded = int64_t{1} << 30;

enum class TFileDownloadType : uint8_t { fdtTeamViewer, fdtFile };

struct TFileDownloadRequest {
  int64_t nID = 0;
  std::string strLink;
  std::string strFile;
  TFileDownloadType fdtType{};
};

struct TDownloadProgressRec {
  std::string strMessage;
  int32_t nPosition = 0;
};

}  // namespace kestro
