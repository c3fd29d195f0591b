/*
 * Builds the bytes of chat frames for tests that play the server. Small functions make the frames
 * whose content tests vary, and one function puts together a list with a sample of many types. The
 * order and width of the fields are the protocol itself, so a change here must go along with the
 * reader.
 */
#pragma once

#include <string>
#include <vector>

#include "WireBytes.h"
#include "core/CompressionU.h"

// What the chat service sends, one frame of each type, as answers to the request with that number.
namespace kestro::test {

// The chat has one frame number, 21, and the first byte inside tells the type.
inline std::string Chat(int type, const std::string& fields) { return Frame(21, B(type) + fields); }

// Shared by the types 11, 13 and 28, which carry whole messages. Only the id and the text vary,
// the rest is fixed so that tests can count on it.
inline std::string ChatMessageBody(int64_t id, const std::string& text) {
  return L(id) + L(-1) + L(5) + D(45'000) + B(0) + B(1) + B(0) + I(1) + I(2) + I(3) + I(4) + I(5) + I(6) +
         I(7) + T(text) + T("f.pdf") + L(100) + I(8) + I(9) + B(2);
}
// User 5 is the default because the other sample frames speak of that user too.
inline std::string OwnUser(int64_t request = -1, int64_t user = 5) {
  return Chat(2, L(request) + L(user) + B(1) + T("me") + T("My Name") + I(1) + B(0) + I(2) + B(0) + T("d"));
}
// The text goes in twice, the second time with a "!", so a test can tell which of the two was
// shown: "no" or "no!".
inline std::string ChatResult(int64_t request, int result, int reason, const std::string& text = "") {
  return Chat(1, L(request) + B(result) + T(text) + T(text + "!") + B(reason));
}
// The full size is given apart from the bytes in this part, so a file can be spread over several
// frames and only the final one has last set. The sample below is whole at once: size 3 with
// "abc".
inline std::string FileDownload(int64_t request, int kind, int64_t size, const std::string& name, bool again,
                                const std::string& part, bool last) {
  return Chat(15, L(request) + B(kind) + L(3) + L(4) + L(size) + T(name) + B(again) + T(part) + B(last));
}

// The position in the list is not the type: 4 and 10 are left out, so type 5 stands at index 3.
inline std::vector<std::string> ChatAnswers(int64_t request) {
  // The closing fields of a channel, the same in types 8 and 9. The 2 written with W counts the
  // two numbers behind it.
  const std::string channelEnd = B(1) + T("d") + B(2) + B(0) + B(1) + B(0) + B(1) + B(1) + L(8) + W(2) +
                                 L(1) + L(2) + B(1) + B(1) + T("li") + T("ln") + D(1) + D(2) + D(3) + B(1) +
                                 B(1);
  // The list of servers travels compressed, and the length in front of it is that of the
  // compressed bytes.
  const std::string servers = Deflate("stun:one", 6);
  // Some entries are shaped to test the reader. Those ending in "newer" have bytes behind the
  // known fields that must be passed over, and in types 23 and 24 one entry stops after its first
  // number, so the remaining fields must be optional.
  return {
      ChatResult(request, 1, 17, "no"),
      OwnUser(request),
      Chat(3, L(request) + L(5) + T("e") + T("n") + T("u") + I(1) + B(0) + B(1) + B(1) + B(1) + I(2) + L(10) +
                  L(11) + L(12) + B(0) + T("d") + B(0) + B(2)),
      Chat(5, B(1) + L(request) + Entry(T("Ana") + L(9) + B(1) + B(0) + T("ana") + B(1)) +
                  Entry(T("Group") + L(8) + B(0) + B(1) + L(77) + B(0) + "newer")),
      Chat(6, B(1) + L(5) + L(1) + L(2)),
      Chat(7, L(request) + L(9) + B(1) + T("") + T("") + B(3)),
      Chat(8, L(3) + L(request) + T("c") + B(3) + I(1) + L(-1) + I(2) + channelEnd + T("pin") + L(1) + L(2) +
                  D(3) + B(0) + T("") + B(1) + I(500) + B(1)),
      Chat(9, L(3) + T("c") + B(1) + D(1) + I(1) + L(-1) + I(2) + channelEnd + B(1)),
      Chat(11, L(3) + L(request) + W(0) + ChatMessageBody(50, "hello")),
      Chat(12, L(3) + B(1) + L(request) + L(50) + I(1) + L(51) + I(2)),
      Chat(13, L(3) + B(1) + L(request) + W(0) + ChatMessageBody(50, "a") + W(0) + ChatMessageBody(-1, "b")),
      Chat(14, L(request) + L(99) + B(1)),
      FileDownload(request, 0, 3, "a.txt", false, "abc", true),
      Chat(16, L(3) + L(5) + L(1) + L(2) + B(1) + B(3) + B(1) + L(request) + B(2) + I(7) + B(1)),
      Chat(17, L(3) + B(1) + L(request) + L(5) + L(6)),
      Chat(18, L(3) + B(1) + L(request) + L(5) + L(6) + L(7)),
      Chat(19, B(0) + B(1) + L(request) + W(1) + Entry(T("a") + T("b") + L(1) + D(2) + L(3) + L(4)) + I(12)),
      Chat(20, L(5) + L(3) + T("{\"hangup\":1}") + B(1)),
      Chat(21, I(static_cast<int32_t>(servers.size())) + servers + B(1)),
      Chat(22, L(3) + B(1) + B(2) + B(1) + I(2) + L(5) + L(6)),
      Chat(23, L(3) + B(0) + B(0) + W(2) + Entry(L(5) + L(1) + L(2) + B(1) + B(0) + B(1) + I(4) + B(1)) +
                   Entry(L(6))),
      Chat(24, B(1) + L(5) + W(2) + Entry(L(1)) +
                   Entry(L(2) + L(3) + D(4) + D(5) + B(9) + L(6) + B(2) + B(4) + "newer")),
      Chat(25, B(1) + L(request) + T("a") + T("b") + L(1) + D(2) + L(3) + L(4)),
      Chat(26, B(1) + L(request) + L(3) + W(1) + Entry(L(5) + B(0) + B(1) + I(2) + B(0))),
      Chat(27, B(1) + L(5) + B(2) + W(10) + L(1) + W(10) + L(2)),
      Chat(28, L(3) + B(0) + L(request) + W(0) + ChatMessageBody(50, "one")),
      Chat(29, B(0) + L(request) + W(1) + Entry(L(5) + I(6)) + B(1)),
  };
}

}  // namespace kestro::test
