/*
 * Compares the frames the client sends with literal bytes. The requests go out over a scripted
 * session, and each expected frame is then awaited by its id among those the line has received.
 * The time of sending varies, so it is blanked before the comparison.
 */
#include <gtest/gtest.h>

#include "core/WindowMessages.h"
#include "info/InfoSession.h"
#include "records/NoticeRecords.h"

namespace kestro {
namespace {

using namespace std::string_literals;

// What the server reads, byte by byte, but for the moment of sending, which stands before the last byte of
// some.
TEST(InfoFrames, AreWhatTheServerReads) {
  // A frame is 0x02, the id, a 16-bit length with the low byte first, the content and 0x03. The
  // length covers the whole frame: 0x09 for the nine bytes of id 24. The last literal is split
  // because \0 followed by 30 would be read as one octal escape.
  const struct {
    char id;
    bool hasTime;
    std::string frame;
  } expected[] = {
      {0, true, "\x02\0\x0D\0\0\0\0\0\0\0\0\0\x03"s},
      {3, true, "\x02\x03\x0D\0\0\0\0\0\0\0\0\0\x03"s},
      {14, false, "\x02\x0E\x15\0\x16\x14\0\0\x03\0a@b\x01\0P\x02\0Nw\x03"s},
      {15, false, "\x02\x0F\x18\0\x16\x14\0\0\x03\0c@d\0\x03\0c@d\0\0\0\0\x03"s},
      {24, false, "\x02\x18\x09\0\x02\x12\x01\0\x03"s},
      {32, true, "\x02\x20\x1B\0\x02\x03\0s-1\0\x09\0\x03\0\xC3\xA9!\0\0\0\0\0\0\0\0\x03"s},
      {2, false,
       "\x02\x02\x13\0\x04\x0B\0"
       "30/12/1899 \x03"s},
  };
  test::RunOnThread([&] {
    test::TInfoSession session;
    TInfoClient& client = session.Client();
    standin::Line line = session.Line();
    line.Send("\x02\x1E\x0C\0\x02\x01\x03\0s-1\x03"s);  // offers a survey
    client.ChangePassword({.bxtLoginType = 0, .strLogin = "a@b", .strPassword = "P", .strNewPassword = "Nw"});
    client.RecoverPassword({.bxtLoginType = 0, .strLogin = "a@b", .strConfirmation = "c@d"});
    client.Request(WM_INFO_CHANGE_LANGUAGE, TKestroLanguage::EN_US);
    client.Request(WM_PING_ACK_REQUEST);
    for (const auto& [id, hasTime, frame] : expected) {
      std::string sent;
      // The survey may not have arrived at the first try, so its answer is requested anew at each
      // poll.
      const auto isSent = [&, wanted = id] {
        if (wanted == 32) client.Request(WM_NPS_ANSWER, TNpsAnswer{.nScore = 9, .strFeedback = "é!"});
        if (wanted == 2) client.Request(WM_PING_DISCONNECT);
        for (const std::string& each : line.Frames()) {
          if (each[1] == wanted) sent = each;
        }
        return !sent.empty();
      };
      ASSERT_TRUE(test::WaitFor(isSent)) << int{id};
      if (hasTime) sent.replace(sent.size() - 9, 8, 8, '\0');
      EXPECT_EQ(sent, frame) << int{id};
    }
  });
}

}  // namespace
}  // namespace kestro
