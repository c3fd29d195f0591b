/*
 * Fills a channel's message list from a history file while the object is being built. The
 * constructor turns place, user, channel and name into a path, reads the file whole and hands the
 * bytes to LoadMessages, which takes a version byte, a count and then that many records through
 * ReadMessage. A missing file leaves the list empty without a report; an exception while loading
 * leaves it empty with one and goes no further.
 */
#include "community/ChannelMessageHistoryU.h"

#include <exception>
#include <ranges>

#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

constexpr std::string_view kSingleMessages = "s";  // those that were fetched one by one

// Records carry no lengths or tags, so the order of the reads is the format, and a field that a
// version lacks must not be read at all: the thumbnail path starts with 1, bConfirmed with 2,
// rtMyReaction with 3.
TChannelMessage ReadMessage(TBinaryReader& reader, uint8_t version) {
  TChannelMessage message;
  message.nMsgID = reader.ReadInt64();
  message.nAuxID = reader.ReadInt64();
  message.nAuthorID = reader.ReadInt64();
  message.dtDate = reader.ReadDouble();
  message.SetText(reader.ReadString());
  message.Language = static_cast<TLanguage>(reader.ReadByte());
  message.ChangeType = static_cast<TMessageChangeType>(reader.ReadByte());
  message.MsgType = static_cast<TChannelMessageType>(reader.ReadByte());
  message.strFileName = reader.ReadString();
  message.nFileSize = reader.ReadInt64();
  if (version >= 1) message.strThumbnailPath = reader.ReadString();
  message.strFullFilePath = reader.ReadString();
  for (int32_t& count : message.arReactionCounts) count = reader.ReadInteger();
  if (version >= 3) message.rtMyReaction = static_cast<TReactionType>(reader.ReadByte());
  // Below version 2 no byte is taken here, and the message counts as confirmed.
  message.bConfirmed = version < 2 || reader.ReadBoolean();
  return message;
}

// A text that the server does not have yet can still be sent.
bool IsUnsentText(const TChannelMessage& message) {
  return message.ChangeType != TMessageChangeType::mctDeleted && message.strFileName.empty() &&
         !Trim(message.Text()).empty();
}

}  // namespace

TChannelMessageHistory::TChannelMessageHistory(int64_t a_nChannelID, int64_t a_nUserID, TPlace place,
                                               std::string_view a_strFileName)
    : m_nChannelID(a_nChannelID), m_nUserID(a_nUserID) {
  if (place == TPlace::Memory) return;
  const std::string folder =
      place == TPlace::Temporary ? "temp/" : "channel/" + std::to_string(m_nUserID) + "/";
  const std::string path = GetModuleFolder() + "database/chat/" + folder + std::to_string(m_nChannelID) +
                           "/" + std::string(a_strFileName) + ".ch3";
  if (!platform::FileExists(path)) return;
  std::string failure = "Error loading file: " + path;
  try {
    const std::string content = platform::ReadWholeFile(path);
    // From here on a failure lies in the content, not in reading the file.
    failure = "Error";
    LoadMessages(content);
    if (a_strFileName != kSingleMessages) return;
    LogChat(RecordText("TChannelMessageHistory.LoadMessages: Loaded Single Messages ChannelID=", m_nChannelID,
                       " MessageCount=", lstMessages.size()));
  } catch (const std::exception& error) {
    // Drops what was read before the failure, so that a damaged file does not pass for a shorter
    // history.
    lstMessages.clear();
    TExceptionObject::SilentException(this, RecordText("TChannelMessageHistory.LoadMessages: ", failure,
                                                       " | Channel: ", m_nChannelID, " | ", error.what()));
  }
}

void TChannelMessageHistory::LoadMessages(std::string_view content) {
  TBinaryReader reader(content);
  // A version above 3 is read as 0: a stored 7 gives the layout without the later fields.
  const uint8_t stored = reader.ReadByte(), version = stored <= 3 ? stored : 0;
  for (int32_t count = reader.ReadInteger(); count > 0; --count) {
    TChannelMessage message = ReadMessage(reader, version);
    // Skipped only after the whole record is read, so that the reader stands at the next one.
    if (!message.bConfirmed && !IsUnsentText(message)) continue;
    if (version >= 2) {
      message.nAuxID = std::max<int64_t>(message.nAuxID, -1);
      if (!platform::FileExists(message.strFullFilePath)) message.strFullFilePath.clear();
    }
    lstMessages.push_back(std::move(message));
  }
}

// Goes by position, not by the latest date: when the last two messages are a cmtUserEntry and a
// cmtUserExit, the date of the one before them is the answer.
TDateTime TChannelMessageHistory::LastMessageDate() const {
  using enum TChannelMessageType;
  for (const TChannelMessage& message : lstMessages | std::views::reverse) {
    const bool isWritten =
        message.MsgType != cmtUserEntry && message.MsgType != cmtUserExit && message.MsgType != cmtInOutGroup;
    if (isWritten) return message.dtDate;
  }
  return 0;
}

}  // namespace kestro
