#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "records/ReplayRecords.h"

namespace kestro {

// Named lists of assets that are replayed together, each in a file of its own.
class TReplayLists final {
 public:
  ~TReplayLists();  // saves them

  std::map<std::string, ReplayList>& MultipleAssets();  // read from the files at the first call
  void SaveMultipleAssetsToFile(std::string_view strListName, const ReplayList& List) const;

  std::string m_strSelectedList;

 private:
  void LoadMultipleAssetsFromFile(const std::string& strFileName);

  std::map<std::string, ReplayList> m_dctMultipleAssets;
  bool m_bLoaded = false;
};

// The agents that were chosen last for jumps to their next offer, the latest first.
class TReplayRecentAgents final {
 public:
  TReplayRecentAgents();

  const std::vector<int32_t>& RecentAgents() const { return m_lstReplayRecentAgents; }
  void AddAgentToRecents(int32_t a_nAgentID);
  int32_t SelectedAgent() const { return m_nSelectedAgent; }  // -1: none
  void SetSelectedAgent(int32_t value);

 private:
  std::vector<int32_t> m_lstReplayRecentAgents;
  int32_t m_nSelectedAgent = -1;
};

}  // namespace kestro
