#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "community/ChannelMessageU.h"

namespace kestro {

// Messages of one chat channel: those that an answer brings, or those of a history file. Such files come from
// other programs; this one only reads them.
class TChannelMessageHistory {
 public:
  enum class TPlace : uint8_t { Channel, Temporary, Memory };  // whose file it loads, if there is one

  TChannelMessageHistory(int64_t a_nChannelID, int64_t a_nUserID, TPlace place,
                         std::string_view a_strFileName = "0");

  int64_t ChannelID() const { return m_nChannelID; }
  int64_t UserID() const { return m_nUserID; }
  // Of the last message that somebody wrote; 0 without one.
  TDateTime LastMessageDate() const;

  std::vector<TChannelMessage> lstMessages;  // in the order of the file

 private:
  void LoadMessages(std::string_view content);

  int64_t m_nChannelID, m_nUserID;
};

}  // namespace kestro
