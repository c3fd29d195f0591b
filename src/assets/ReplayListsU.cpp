/*
 * Keeps named lists of assets in binary files and the recently chosen agents in the registry. The
 * lists are read at the first call of MultipleAssets, can be changed through the reference it
 * returns, and are written back by the destructor. The agents are read when their object is made
 * and written at each addition. PutText and TFileReader are the two halves of one format and have
 * to change together. An error in one file is logged and leaves the others alone.
 */
#include "assets/ReplayListsU.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "core/MessageDigest5.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/LogU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

constexpr std::string_view kExtension = ".mtassreplay";
// The byte for bDefault is read from version 1 on.
constexpr uint8_t kFileVersion = 1;

std::string Folder() { return platform::ModuleFolder() + "database/multipleassetsreplay"; }

// The files hold their texts in UTF-16, behind the number of bytes in groups of seven bits.
void PutText(std::string& file, std::string_view text) {
  const std::u16string units = Utf16FromText(text);
  size_t size = 2 * units.size();
  // The lowest seven bits go first, and the high bit says that more follow. 100 units are 200
  // bytes, written as C8 01; an empty text is a single 0.
  for (; size > 0x7F; size >>= 7) file += static_cast<char>(0x80 | (size & 0x7F));
  file += static_cast<char>(size);
  for (const char16_t unit : units) {
    file += static_cast<char>(unit & 0xFF);
    file += static_cast<char>(unit >> 8);
  }
}

// Reads from front to back. Take checks the length for all reads and throws when the file ends too
// early, so callers need no checks of their own.
class TFileReader final {
 public:
  explicit TFileReader(std::string file) : m_File(std::move(file)) {}

  uint8_t Byte() { return static_cast<uint8_t>(Take(1)[0]); }
  int32_t Integer() {
    int32_t value;
    // Copied instead of cast, since the number may stand at an odd position behind a text.
    std::memcpy(&value, Take(sizeof value).data(), sizeof value);
    return value;
  }
  std::string Text() {
    size_t size = 0;
    for (int shift = 0;; shift += 7) {
      const uint8_t group = Byte();
      // Five groups, with shifts from 0 to 28, are allowed; a sixth throws. C8 01 gives 72 + 128 =
      // 200.
      if (shift > 28) throw std::runtime_error("A text is too long");
      size |= size_t{group & 0x7Fu} << shift;
      if (group < 0x80) break;
    }
    const std::string_view bytes = Take(size);
    // With an odd size the last byte is skipped: Take has moved past it, but no unit is made of
    // it.
    std::u16string units(size / 2, u'\0');
    std::memcpy(units.data(), bytes.data(), 2 * units.size());
    return TextFromUtf16(units);
  }

 private:
  std::string_view Take(size_t count) {
    // Compared with what is left, because a sum of position and count could overflow. The position
    // does not pass the size.
    if (count > m_File.size() - m_Position) throw std::runtime_error("The file is too short");
    const std::string_view bytes = std::string_view(m_File).substr(m_Position, count);
    m_Position += count;
    return bytes;
  }

  const std::string m_File;
  size_t m_Position = 0;
};

}  // namespace

// Lists

TReplayLists::~TReplayLists() {
  // If the lists were not asked for, the map is empty and no file is touched.
  for (const auto& [name, list] : m_dctMultipleAssets) SaveMultipleAssetsToFile(name, list);
}

std::map<std::string, ReplayList>& TReplayLists::MultipleAssets() {
  if (!m_bLoaded) {
    // Set before the loop, so files that could not be read are not tried again at the next call.
    m_bLoaded = true;
    for (const std::string& file : platform::FindFiles(Folder(), "*" + std::string(kExtension))) {
      LoadMultipleAssetsFromFile(file);
    }
  }
  return m_dctMultipleAssets;
}

void TReplayLists::LoadMultipleAssetsFromFile(const std::string& strFileName) {
  try {
    TFileReader reader(platform::ReadWholeFile(Folder() + "/" + strFileName));
    const uint8_t version = reader.Byte();
    const std::string name = reader.Text();
    const int32_t count = reader.Integer();
    ReplayList list;
    // A count greater than the file holds ends in an exception from Take, and nothing of that list
    // is kept.
    for (int32_t index = 0; index < count; ++index) {
      const std::string key = reader.Text();
      if (key.empty()) continue;
      const TAssetIdentifier asset = StrToAssetIdentifier(key);
      // An asset that occurs twice keeps its first place.
      if (std::ranges::find(list.lstList, asset) == list.lstList.end()) list.lstList.push_back(asset);
    }
    list.bDefault = version >= 1 && reader.Byte() != 0;
    // Entered last, so a list gets into the map whole or not at all. One with a count of 0 is left
    // out, and of two files with the same name the one read later wins.
    if (count != 0) m_dctMultipleAssets.insert_or_assign(name, std::move(list));
  } catch (const std::exception& error) {
    LogError("TReplayManager.LoadMultipleAssetsFromFile : strFileName=" + strFileName +
             " ERROR=" + error.what());
  }
}

// The file is named by a digest, since a list may be called anything.
void TReplayLists::SaveMultipleAssetsToFile(std::string_view strListName, const ReplayList& List) const {
  try {
    // Trimmed before it is stored and digested, so names that differ just in outer spaces share a
    // file.
    const std::string name(Trim(strListName));
    std::string file(1, static_cast<char>(kFileVersion));
    PutText(file, name);
    const auto count = static_cast<int32_t>(List.lstList.size());
    file.append(reinterpret_cast<const char*>(&count), sizeof count);
    for (const TAssetIdentifier& asset : List.lstList) PutText(file, asset.ToString());
    file += static_cast<char>(List.bDefault);
    platform::CreateFolders(Folder());
    platform::WriteWholeFile(Folder() + "/" + MD5HexLower(name) + std::string(kExtension), file);
  } catch (const std::exception& error) {
    LogError("TReplayManager.SaveMultipleAssetsToFile : strListName=" + std::string(strListName) +
             " ERROR=" + error.what());
  }
}

// Agents

namespace {

constexpr size_t kMostRecentAgents = 5;
std::string AgentsKey() { return RegistryPaths().strReplayKey + "Surveillance"; }
std::string AgentName(size_t index) { return "RecentAgent_" + std::to_string(index); }

}  // namespace

TReplayRecentAgents::TReplayRecentAgents() {
  const std::string key = AgentsKey();
  // Reading ends at the first gap: with entries 0, 1 and 3, two agents are read.
  for (size_t index = 0; index < kMostRecentAgents && RegistryEntryExists(key, AgentName(index)); ++index) {
    m_lstReplayRecentAgents.push_back(RegReadIntegerPath(key, AgentName(index), -1));
  }
}

void TReplayRecentAgents::AddAgentToRecents(int32_t a_nAgentID) {
  // Taken out first, so that an agent known already moves to the front: 3, 7, 9 becomes 9, 3, 7.
  std::erase(m_lstReplayRecentAgents, a_nAgentID);
  m_lstReplayRecentAgents.insert(m_lstReplayRecentAgents.begin(), a_nAgentID);
  if (m_lstReplayRecentAgents.size() > kMostRecentAgents) m_lstReplayRecentAgents.pop_back();
  // An insertion at the front moves the others, so the entries are all written anew.
  for (size_t index = 0; index < m_lstReplayRecentAgents.size(); ++index) {
    RegWriteIntegerPath(AgentsKey(), AgentName(index), m_lstReplayRecentAgents[index]);
  }
}

void TReplayRecentAgents::SetSelectedAgent(int32_t value) {
  m_nSelectedAgent = value;
  // -1 clears the selection and stays out of the recent agents.
  if (value != -1) AddAgentToRecents(value);
}

}  // namespace kestro
