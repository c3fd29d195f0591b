/*
 * Compares the bytes of chat requests with frames put together by hand. BuildFrames takes a
 * request number and one of several record types and returns the finished frames. Most records
 * give exactly one frame, a text too long for it is cut, and call data is spread over several
 * frames. The expected bytes come from the small writers B, W, I, L, D and T, so a field that is
 * moved, widened or left out shows up as a difference.
 */
#include <gtest/gtest.h>

#include "WireBytes.h"
#include "community/TradingRoomRequests.h"

namespace kestro {
namespace {

using namespace chat;
using namespace test;

constexpr int kChat = 22;
// The type and version differ by request, while the number 7 matches the nRequestID given to
// BuildFrames in these tests.
std::string Head(int type, int version) { return B(type) + B(version) + L(7); }

TEST(ChatRequests, AreWrittenFieldByField) {
  UserExtendedInfoRec user{.nUserID = 5, .strEmail = "e", .strUsername = "u", .strName = "é"};
  user.Language = TLanguage::Lang_eses;
  user.bAllowUserNameSearch = true;
  user.strDescription = "d";
  ChannelExtendedInfoRec channel;
  channel.nChannelID = 5;
  channel.strName = "n";
  channel.ChannelType = TChannelType::chtPrivate;
  channel.strDescription = "d";
  channel.pmPinnedMessage = {8, 9, "p", 2.5, TChannelMessageType::cmtPoll, "f"};
  ChannelExtendedInfoRec direct;
  direct.nChannelID = 5;
  // A pin that was never set is still written in full, with both IDs as -1. The text comes before
  // the IDs, unlike in the record.
  const std::string noPin = T("") + L(-1) + L(-1) + D(0) + B(0) + T("");
  ChannelCreateRequestRec creation{.strName = "n", .ChannelType = TChannelType::chtPaid};
  creation.nParentGroup = 3;
  creation.bBlockForward = true;
  // The order in a frame need not be that of the record, and the member search wants its é as the
  // single byte E9.
  const std::pair<TRequestData, std::string> kCases[] = {
      {UserRequest{5, TUserRequestType::urtUserNameCheck, "me"}, Head(1, 0) + L(5) + B(8) + L(0) + T("me")},
      {user, Head(3, 0) + L(5) + B(1) + T("é") + B(1) + T("e") + B(1) + T("u") + B(1) + B(2) + B(1) + B(0) +
                 B(1) + B(1) + B(1) + B(0) + B(1) + T("d") + B(1)},
      {SearchRequestRec{"key", 1, 2, TSearchFilterType::sfrGroups},
       Head(4, 0) + T("key") + I(1) + I(2) + B(2)},
      {creation, Head(5, 2) + T("n") + B(3) + L(-1) + T("") + B(2) + B(0) + B(1) + B(0) + B(0) + B(0) + L(3)},
      {ChannelRequestRec{5, TChannelRequestType::crtMessageTyping, -1, 1},
       Head(6, 0) + L(5) + B(6) + L(-1) + L(1)},
      {ChannelRequestRec{5, TChannelRequestType::crtChannelNameCheck, -1, 1, "n"},
       Head(6, 0) + L(5) + B(15) + L(-1) + L(1) + T("n")},
      {channel, Head(8, 2) + L(5) + B(1) + T("n") + B(1) + B(2) + B(1) + T("d") + B(1) + B(2) + B(1) + B(0) +
                    B(1) + B(0) + B(1) + B(0) + B(1) + B(0) + B(1) + B(0) + T("") + T("") + D(0) + D(0) +
                    T("p") + L(8) + L(9) + D(2.5) + B(12) + T("f") + B(0)},
      {direct, Head(8, 2) + L(5) + B(1) + T("") + B(1) + B(0) + B(0) + B(1) + B(2) + B(1) + B(0) + B(1) +
                   B(0) + B(1) + B(0) + B(1) + B(0) + B(1) + B(0) + T("") + T("") + D(0) + D(0) + noPin +
                   B(0)},
      {ChannelNewMessageToSendRec{.nChannelID = 5, .strText = "t"},
       Head(9, 1) + L(5) + L(-1) + T("t") + L(-1) + B(0) + B(0)},
      {ChannelMessageActionToSendRec{5, 6, TChannelMessageAction::cmaMsgEdit, "t", 4, true},
       Head(10, 1) + L(5) + L(6) + B(1) + T("t") + L(4) + B(1)},
      {TSTUNServerRequest{9}, B(15) + B(0) + I(9)},
      {TChannelFileHistoryRequest{5, 6, 0xFFFFFFFF}, Head(16, 0) + L(5) + L(6) + I(-1)},
      {ChannelMemberSearchRequest{5, "é", 1, 2}, Head(17, 0) + L(5) + T("\xE9") + I(1) + I(2)},
      {TUserStatusRequest{5}, Head(20, 0) + L(5)},
      {TUserChecksumRequest{{5, 1}, {6, 2}}, Head(21, 0) + W(2) + Entry(L(5)) + Entry(L(6))},
  };
  for (const auto& [data, expected] : kCases) {
    // The alternative's index is printed on failure, since the cases have no names.
    EXPECT_EQ(BuildFrames({.nRequestID = 7, .Data = data}), std::vector{Frame(kChat, expected)})
        << data.index();
  }
  // A text is cut where the frame ends, and never inside a character.
  std::string name;
  // This makes 4000 bytes, as é takes two. The frame has room for 3038 of them: 4 bytes stand
  // before the request, 10 are its head, 17 its numbers, 2 the text's length and 1 closes the
  // frame, together 3072.
  for (int count = 0; count < 2000; ++count) name += "é";
  const std::vector<std::string> frames =
      BuildFrames({.nRequestID = 7, .Data = UserRequest{5, TUserRequestType::urtUserNameCheck, name}});
  EXPECT_EQ(frames, std::vector{Frame(kChat, Head(1, 0) + L(5) + B(8) + L(0) + T(name.substr(0, 3038)))});
}

TEST(ChatRequests, SendTheDataOfACallInParts) {
  const std::string data(4'000, 'x');
  const std::vector<std::string> frames =
      BuildFrames({.nRequestID = 7, .Data = TStreamingInfoRec{1, 2, data}});
  // The 4000 bytes become 3038 and 962. Both frames repeat the numbers 1 and 2, and the last byte
  // is 1 just in the final part.
  EXPECT_EQ(frames, (std::vector{Frame(kChat, Head(14, 0) + L(1) + L(2) + T(data.substr(0, 3'038)) + B(0)),
                                 Frame(kChat, Head(14, 0) + L(1) + L(2) + T(data.substr(3'038)) + B(1))}));
  EXPECT_EQ(frames[0].size(), kMaxCommunityFrame);
}

}  // namespace
}  // namespace kestro
