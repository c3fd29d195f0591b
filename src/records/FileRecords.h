#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

// Files that the library downloads, and their versions.
namespace kestro {

struct TFileVersionRec {
  uint32_t Major = 0, Minor = 0, Release = 0, Build = 0;

  auto operator<=>(const TFileVersionRec&) const = default;
  std::string ToString() const;  // "4.0.0.20"
};
// Parts that are missing or no numbers are 0.
TFileVersionRec StrToFileVersion(std::string_view text);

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
