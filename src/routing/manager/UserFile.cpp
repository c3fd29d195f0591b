/*
 * Places a file in a folder of the logged-in user and replaces it as a whole at each save, first
 * moving the old one aside if asked to.
 */
#include "routing/manager/UserFile.h"

#include <filesystem>

#include "core/KestroDateUtils.h"
#include "core/MessageDigest5.h"
#include "core/RegistryUtilsU.h"
#include "net/LoginManagerU.h"
#include "platform/Files.h"

namespace kestro {

// The path is fixed here, so the user must be known before the object is made.
TUserFile::TUserFile(std::string_view strName)
    : m_strPath(GetModuleFolder() + "Profile/" + MD5HexLower(GetUserIdentifier()) + "/roteamento/" +
                std::string(strName)) {}

bool TUserFile::Exists() const { return platform::FileExists(m_strPath); }
std::string TUserFile::Read() const { return platform::ReadWholeFile(m_strPath); }

void TUserFile::Save(std::string_view strBytes) {
  if (m_bKeepOld && Exists()) {
    const size_t extension = m_strPath.rfind('.');
    std::filesystem::rename(
        platform::NativePath(m_strPath),
        platform::NativePath(m_strPath.substr(0, extension) + FormatDateTime(" dd-mm-yyyy hh-nn-ss", Now()) +
                             m_strPath.substr(extension)));
  }
  // Reached only if the renaming did not throw; otherwise the flag stays set and the old file is
  // untouched.
  m_bKeepOld = false;
  platform::CreateFolders(m_strPath.substr(0, m_strPath.rfind('/')));
  platform::WriteWholeFile(m_strPath, strBytes);
}

}  // namespace kestro
