/*
 * Writes chat history files byte by byte and checks what TChannelMessageHistory makes of them. One
 * test goes through the versions of the layout, the other through messages that must be left out
 * and through damaged files. Both go the same way: Write makes the bytes, Load puts them where the
 * history looks for them and reads them back.
 */
#include <gtest/gtest.h>

#include "WireBytes.h"
#include "community/ChannelMessageHistoryU.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using namespace test;
using TPlace = TChannelMessageHistory::TPlace;

// The length is a single byte and counts bytes, not letters: "é" has length 2 in UTF-8.
std::string Text(const std::string& text) { return B(static_cast<int>(text.size())) + text; }

struct TStored {
  int64_t nID;
  std::string strText;
  bool bConfirmed = true;
  std::string strFileName = {};
  TMessageChangeType Change{};
  TChannelMessageType Type{};
};

std::string Write(int version, const std::vector<TStored>& messages) {
  std::string bytes = B(version) + I(static_cast<int32_t>(messages.size()));
  // Only versions 1 to 3 add fields. Others, such as 5, are written like version 0.
  const int layout = version <= 3 ? version : 0;
  for (const TStored& one : messages) {
    // The date follows from the id, so message 5 lies on 45'005 and a test can tell by the date
    // which message was used.
    bytes += L(one.nID) + L(-7) + L(5) + D(45'000 + static_cast<double>(one.nID)) + Text(one.strText) + B(1) +
             B(static_cast<int>(one.Change)) + B(static_cast<int>(one.Type)) + Text(one.strFileName) + L(9);
    if (layout >= 1) bytes += Text("thumb");
    bytes += Text("gone.pdf");
    // Nine counts from 1 to 9, so the last one, at index 8, must be read as 9.
    for (int32_t count = 1; count <= 9; ++count) bytes += I(count);
    if (layout >= 3) bytes += B(4);
    if (layout >= 2) bytes += B(one.bConfirmed);
  }
  return bytes;
}

TChannelMessageHistory Load(const std::string& bytes) {
  // The folder has 5 before 3 while the constructor takes 3 before 5. Both must name the same
  // place, or the history finds no file. Each call overwrites the file of the one before.
  const std::string folder = GetModuleFolder() + "database/chat/channel/5/3/";
  platform::CreateFolders(folder);
  platform::WriteWholeFile(folder + "s.ch3", bytes);
  return {3, 5, TPlace::Channel, "s"};
}

TEST(ChatHistoryFile, IsReadInAllItsVersions) {
  for (const int version : {0, 1, 2, 3, 5}) {
    // Bytes behind the last message must not disturb the reading. The ids are stored as 2, 1 and
    // stay in that order.
    const TChannelMessageHistory history = Load(Write(version, {{2, "a"}, {1, "é"}}) + "newer");
    ASSERT_EQ(history.lstMessages.size(), 2u) << version;
    const TChannelMessage& message = history.lstMessages[1];
    EXPECT_EQ(message.nMsgID, 1);
    EXPECT_EQ(message.Text(), "é");
    // Versions 0, 1 and 5 do not store this, and their messages count as confirmed.
    EXPECT_TRUE(message.bConfirmed);
    EXPECT_EQ(message.arReactionCounts[8], 9);
    EXPECT_EQ(message.strThumbnailPath, version >= 1 && version <= 3 ? "thumb" : "");
    EXPECT_EQ(message.rtMyReaction, version == 3 ? TReactionType::ratSurprise : TReactionType{255});
    const bool isTidied = version == 2 || version == 3;  // a file that is gone, an id that says nothing
    EXPECT_EQ(message.strFullFilePath, isTidied ? "" : "gone.pdf");
    EXPECT_EQ(message.nAuxID, isTidied ? -1 : -7);
  }
}

TEST(ChatHistoryFile, KeepsOfWhatWasNotSentOnlyTexts) {
  using enum TChannelMessageType;
  // Of the unconfirmed messages only 5 stays: 2 has a file, 3 is deleted and 4 is blank. The empty
  // texts of 6 and 7 do no harm because those are confirmed.
  const std::vector<TStored> messages = {{1, "sent", true, "a.pdf"},
                                         {2, "with a file", false, "a.pdf"},
                                         {3, "deleted", false, "", TMessageChangeType::mctDeleted},
                                         {4, "  ", false},
                                         {5, "hi", false},
                                         {6, "", true, "", {}, cmtUserEntry},
                                         {7, "", true, "", {}, cmtUserExit}};
  const std::string bytes = Write(2, messages);
  const TChannelMessageHistory history = Load(bytes);
  std::vector<int64_t> ids;
  for (const TChannelMessage& message : history.lstMessages) ids.push_back(message.nMsgID);
  EXPECT_EQ(ids, (std::vector<int64_t>{1, 5, 6, 7}));
  // Messages 6 and 7 are later, but the date is that of message 5.
  EXPECT_EQ(history.LastMessageDate(), 45'005) << "comings and goings are no messages";

  // A file that is one byte short, a count far beyond the content and an empty file each give no
  // messages at all, not even those that could still be read.
  for (const std::string& damaged :
       {bytes.substr(0, bytes.size() - 1), B(2) + I(2'000'000'000), std::string()})
    EXPECT_TRUE(Load(damaged).lstMessages.empty()) << damaged.size();
  EXPECT_EQ(Load(B(2) + I(-1)).LastMessageDate(), 0);
}

}  // namespace
}  // namespace kestro
