#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/FileVersion.h"

// What the update server says about the version to have.
namespace kestro {

enum class TKestroVersionType : uint8_t { putStable, putBeta, putAlpha };
std::string_view KestroVersionTypeToText(TKestroVersionType type, bool bCapitalised = false);  // "beta"
// The release channel from which the installed version comes.
inline constinit std::atomic<TKestroVersionType> g_RunningVersionType = TKestroVersionType::putBeta;
// Whether the user gets new versions early. Set by programs that offer it.
inline constinit std::atomic<bool> g_bEarlyAccessUser = false;

struct TKestroVersionFile {
  std::string strFile;     // below the library's folder, with "/"; never leads out of it
  std::string strMD5;      // of the file; its archive goes by this name
  uint32_t nFileSize = 0;  // of the archive
  bool bInstall = false;   // comes with an installation, not with an update
};

struct TKestroVersion {
  TFileVersionRec Version;
  std::string strVideo;
  std::string strType;
  std::vector<std::string> lstChanges;
  std::vector<TKestroVersionFile> lstFiles;
  bool bBugVersion = false;  // the running version must not stay
  bool bIsLatest = false;    // the running version is the one to have

  std::string ToString() const;
};

struct TKestroVersionQuery {
  std::string strEdition;
  std::string strRunningVersion;
  TKestroVersionType Running{}, Wanted{};  // release channels
  bool bDevelopment = false;
  bool bMandatory = false;  // for the version that the running one has to be replaced by
};
// The path of the question, which begins with "/".
std::string KestroVersionPath(const TKestroVersionQuery& query);

// Throws when something is missing or of another kind, or when a file would lie outside the library's folder.
TKestroVersion ParseKestroVersion(std::string_view json);

}  // namespace kestro
