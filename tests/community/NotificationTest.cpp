/*
 * Tests the notification histories by themselves and then the client that fetches, checks and
 * stores them. The client tests follow one path: a history is asked for, the test answers as the
 * server, and the client asks for checksums of its days and fetches again where they differ. Since
 * the client works on its own threads, tests wait for its next frame before they go on. The rest
 * covers downloads, read marks, refused requests and a disk that cannot be written.
 */
#include <gtest/gtest.h>

#include <random>

#include "ChatAnswers.h"
#include "CommunitySession.h"
#include "NotificationAnswers.h"
#include "community/INotificationCenterManager.h"
#include "community/NotificationMessageHistoryU.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using namespace test;

// Byte 1 of what the client sends to the centre. The notices that come back carry 22 there.
constexpr char kCentre = 23;
constexpr NotificationChannelIdentifier kChannel{7, 3};

NotificationMessageRec Message(int64_t id, double date = 45'000, bool read = false) {
  NotificationMessageRec message{.nMsgID = id, .dtDate = date, .strText = std::to_string(id)};
  message.bIsRead = read;
  return message;
}
std::vector<NotificationMessageRec> Messages(std::initializer_list<int64_t> ids) {
  std::vector<NotificationMessageRec> messages;
  for (const int64_t id : ids) messages.push_back(Message(id));
  return messages;
}
// Writes the numbers in stored order, each with a space behind it and an r if it was read, such as
// "5r 6 ".
std::string IDs(const TNotificationMessageHistory& history) {
  std::string text;
  for (const NotificationMessageRec& message : history.Messages()) {
    text += std::to_string(message.nMsgID) + (message.bIsRead ? "r" : "") + " ";
  }
  return text;
}

TEST(NotificationHistory, MergesAnswersAndKeepsWhatWasDoneHere) {
  struct TCase {
    std::initializer_list<int64_t> stored, answer;
    const char* merged;
  };
  // An answer speaks for the range from its lowest to its highest number. {4, 7} therefore drops 5
  // and 6 from {4, 5, 6, 7}, while {5, 6} leaves 4 and 7 alone. The result is in order whatever
  // the order of the answer, a number sent twice is kept once, and an empty answer changes
  // nothing.
  const TCase kCases[] = {
      {{1, 2, 3}, {5, 6}, "1r 2r 3r 5 6 "},
      {{7, 8}, {6, 5}, "5 6 7r 8r "},
      {{4, 5, 6, 7}, {5, 6}, "4r 5r 6r 7r "},
      {{4, 5, 6, 7}, {4, 7}, "4r 7r "},
      {{1, 9}, {4, 4, 5}, "1r 4 5 9r "},
      {{}, {2, 1}, "1 2 "},
      {{1, 2}, {}, "1r 2r "},
  };
  for (const TCase& one : kCases) {
    TNotificationMessageHistory history(kChannel);
    history.Merge(Messages(one.stored));
    // The answers carry unread messages, so an r in the result shows that a mark made here
    // outlived the merge.
    for (const int64_t id : one.stored) history.Find(id)->bIsRead = true;
    history.Merge(Messages(one.answer));
    EXPECT_EQ(IDs(history), one.merged);
  }
  // Its file stays here unless the server has another one.
  TNotificationMessageHistory history(kChannel);
  NotificationMessageRec message = Message(1, 45'000, false);
  message.strFullFilePath = "here";
  history.Put(message);
  message.strFullFilePath.clear();
  history.Merge({message});
  EXPECT_EQ(history.Find(1)->strFullFilePath, "here");
  // Another size means another file, so the path of the old one is dropped.
  message.nFileSize = 5;
  history.Merge({message});
  EXPECT_EQ(history.Find(1)->strFullFilePath, "");
}

TEST(NotificationHistory, IsStoredAndReadInAllVersions) {
  const std::string path = GetModuleFolder() + "database/notify/channel/7/3.chl";
  TNotificationMessageHistory history(kChannel);
  // A history without messages has no file: saving one creates none, and further down saving an
  // emptied one removes what was there.
  history.SaveToFile();
  EXPECT_FALSE(platform::FileExists(path));
  NotificationMessageRec message = Message(5, 45'000.25, true);
  message.strLink = "é";
  history.Put(message);
  history.SaveToFile();
  TNotificationMessageHistory loaded(kChannel);
  loaded.Load();
  EXPECT_EQ(IDs(loaded), "5r ");
  EXPECT_EQ(loaded.Messages()[0].strLink, "é");
  loaded.Replace({});
  loaded.SaveToFile();
  EXPECT_FALSE(platform::FileExists(path));

  // Texts in the stored records have a length of one byte, unlike those of T in the frames, which
  // have two.
  const auto text = [](const std::string& value) { return B(static_cast<int>(value.size())) + value; };
  const std::string old =
      L(5) + L(1) + D(2) + text("x") + text("") + D(3) + D(4) + B(0) + text("") + L(0) + text("") + text("");
  // The versions share one record and differ in what follows it: nothing for 0, one byte for 1 and
  // two for 2. The unknown version 9 is read like 0. Only version 2 is expected to set
  // bHasPopedUp.
  for (const auto& [version, tail] :
       {std::pair(0, ""), std::pair(9, ""), std::pair(1, "\1"), std::pair(2, "\1\1")}) {
    platform::WriteWholeFile(path, B(version) + I(1) + old + tail);
    TNotificationMessageHistory read(kChannel);
    read.Load();
    EXPECT_EQ(IDs(read), "5r ") << version;
    EXPECT_EQ(read.Messages().at(0).bHasPopedUp, version == 2);
  }
  // The count promises two thousand million records where one follows. The whole file is then
  // given up, without keeping the first record, and the next save removes it.
  platform::WriteWholeFile(path, B(3) + I(2'000'000'000) + old);
  TNotificationMessageHistory damaged(kChannel);
  damaged.Load();
  EXPECT_EQ(IDs(damaged), "");
  damaged.SaveToFile();
  EXPECT_FALSE(platform::FileExists(path));
}

TEST(NotificationHistory, ShowsWhatIsUnreadAndTheNewest) {
  TNotificationMessageHistory history(kChannel);
  // Messages 1 to 5 are unread. Clone keeps these and the newest fifteen, 86 to 100, which makes
  // twenty, so index 5 holds 86.
  for (int64_t id = 1; id <= 100; ++id) history.Put(Message(id, 45'000, id > 5));
  const TNotificationMessageHistory shown = history.Clone();
  EXPECT_EQ(shown.Messages().size(), 20u);
  EXPECT_EQ(shown.Messages()[4].nMsgID, 5);
  EXPECT_EQ(shown.Messages()[5].nMsgID, 86);
}

// The number follows 4 bytes of head, 2 for the 7, one for the type and one more, so it starts at
// 8. It is copied out because it need not be aligned there.
int64_t IDOf(const std::string& frame) {
  int64_t id;
  std::memcpy(&id, &frame[8], sizeof id);
  return id;
}
// The frame expected from the client for kChannel. Its own fields start at byte 24, after the
// number and the channel.
std::string Request(int type, int64_t id, const std::string& fields) {
  return Frame(kCentre, W(7) + B(type) + B(1) + L(id) + L(3) + fields);
}

TEST(Notifications, AreFetchedAnewWhereADayDiffersFromTheServer) {
  RunOnThread([] {
    TCommunitySession session;
    // Waits until the client has sent index + 1 frames to the centre and gives the last of them,
    // so the indexes below count all its frames in order.
    const auto sent = [&](size_t index) { return session->Sent(kCentre, index + 1).at(index); };
    session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, TNotificationHistoryRequest{kChannel, true});
    EXPECT_EQ(sent(0), Request(5, 0, D(0) + D(0) + I(30)));
    // The answer to request 0 comes in two parts, with an answer to an unknown request between
    // them. The days are checked once the last part is there.
    session.Answer(NoticeHistory(0, {NoticeEntry(2, 45'001.5, "b")}, false) +
                   NoticeHistory(9, {NoticeEntry(8, 45'001.5, "of another request")}) +
                   NoticeHistory(0, {NoticeEntry(1, 45'000.5, "a"), NoticeEntry(3, 45'002.5, "c")}));
    EXPECT_EQ(sent(1), Request(4, -1, D(45'001))) << "the first day may be cut";
    // The server knows nothing of the last day.
    session.Answer(Notice(12, L(3) + B(1) + L(-1) + W(1) + D(45'001) + I(1) + W(7)));
    // Both dates are zero as in the first request, so everything is fetched and not just the
    // differing day. The answer holds only message 1, and messages 2 and 3 are gone from the
    // stored history.
    EXPECT_EQ(sent(2), Request(5, 1, D(0) + D(0) + I(30)));
    session.Answer(NoticeHistory(1, {NoticeEntry(1, 45'000.5, "a", 0, "no UTF-8: \xE9")}));
    session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, TNotificationHistoryRequest{kChannel, true});
    EXPECT_EQ(IDOf(sent(3)), 2);
    TNotificationMessageHistory stored(kChannel);
    stored.Load();
    EXPECT_EQ(IDs(stored), "1 ");
    EXPECT_EQ(stored.Messages().at(0).strLink, "") << "not without its title";
    // What is refused makes room for the next.
    session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, TNotificationHistoryRequest{kChannel, true});
    // Request 2 is still open when the history is asked for again. Its refusal ends it, and
    // request 3 follows.
    session.Answer(Notice(1, L(2) + B(1) + T("")));
    EXPECT_EQ(IDOf(sent(4)), 3);
  });
}

TEST(Notifications, AskForTheirFilesAgainAfterALostConnection) {
  RunOnThread([] {
    // 1,048,576 bytes make 350 parts of 3,000, or 117 requests at three parts each. The connection
    // lost at the fiftieth request thus falls into the middle of the file.
    std::string file(1 << 20, '\0');
    std::mt19937 random(4);
    for (char& byte : file) byte = static_cast<char>(random());
    std::atomic<int> asked = 0;
    TCommunitySession session([&](standin::Line& line, const std::string& frame) {
      // Only file requests, type 1 at byte 6, are answered here. The history request is answered
      // by hand below.
      if (frame[1] != kCentre || frame[6] != 1) return;
      int64_t position;
      // The fields start at 24 with one byte and the message number of 8, so the position wanted
      // is at 33. The client names it itself, which lets it go on from what it already has.
      std::memcpy(&position, &frame[33], sizeof position);
      for (int part = 1; part <= 3 && position < std::ssize(file); ++part) {
        const std::string data = file.substr(static_cast<size_t>(position), 3'000);
        position += std::ssize(data);
        // The third part tells the client to ask again. The position has already moved past this
        // part, so it equals the size exactly when the part is the last.
        line.Send(
            NoticeFile(IDOf(frame), 1, std::ssize(file), part == 3, data, position == std::ssize(file)));
      }
      // The count goes on after the reset, so the connection is lost just once.
      if (++asked == 50) line.Reset();
    });
    session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, TNotificationHistoryRequest{kChannel, true});
    const int64_t first = IDOf(session->Sent(kCentre, 1).at(0));
    session.Answer(NoticeHistory(first, {NoticeEntry(1, 45'000.5, "a")}));
    // The second frame shows that the history was read, so message 1 is known before its file is
    // asked for.
    session->Sent(kCentre, 2);
    const std::string folder = GetModuleFolder() + "files/";
    platform::CreateFolders(folder + "full");
    // The name is taken, so the download must step aside to "report (1)" and leave this file
    // alone. The ending in capitals comes from the name the server sends, "server.PDF".
    platform::WriteWholeFile(folder + "full/report.PDF", "of another message");
    NotificationFileDownloadRequest request{kChannel};
    request.nMsgID = 1;
    request.strFileDir = folder;
    request.RequestType = NotificationFileDownloadRequest::kAlwaysNew;
    // Neither this name, which leads out of the folder, nor the repeated request below may produce
    // a second copy.
    request.strFileName = "../report.pdf";
    session.Ask(WM_NOTIFICATIONCENTER_DOWNLOAD_FILE, request);
    request.strFileName = "report.pdf";
    session.Ask(WM_NOTIFICATIONCENTER_DOWNLOAD_FILE, request);
    session.Ask(WM_NOTIFICATIONCENTER_DOWNLOAD_FILE, request);
    ASSERT_TRUE(WaitFor([&] { return platform::FileExists(folder + "full/report (1).PDF"); }));
    // Compared outside EXPECT_EQ, which would print both files in full on a failure.
    EXPECT_TRUE(platform::ReadWholeFile(folder + "full/report (1).PDF") == file);
    EXPECT_FALSE(platform::FileExists(folder + "full/report (2).PDF"));
  });
}

// The server's rule: all bytes of the numbers, and the UTF-16 units of the texts.
uint32_t ByteSum(const std::string& bytes) {
  uint32_t sum = 0;
  // A char may be signed, and bytes from 0x80 on would then be subtracted.
  for (const char byte : bytes) sum += static_cast<uint8_t>(byte);
  return sum;
}

TEST(Notifications, AreLeftAloneWhenTheirDaysAreTheServers) {
  RunOnThread([] {
    TCommunitySession session;
    const auto sent = [&](size_t index) { return session->Sent(kCentre, index + 1).at(index); };
    session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, TNotificationHistoryRequest{kChannel, true});
    const double day = 45'000, date = day + 0.7, read = day + 0.8;
    session.Answer(
        NoticeHistory(IDOf(sent(0)), {NoticeEntry(2, date, "é", read), NoticeEntry(3, date, "b")}));
    EXPECT_EQ(sent(1), Request(4, -1, D(day)));
    // What both messages have in common. These texts are ASCII, so their bytes and their UTF-16
    // units have the same sum.
    const uint32_t each = ByteSum(L(1) + D(date) + D(date) + L(3) +
                                  "title"
                                  "report.pdf"
                                  "link"
                                  "link title");
    // The é counts as its one unit 0xE9, 233, and not as its two UTF-8 bytes, 195 + 169. The
    // second message was not read, and the zero date for that adds nothing.
    const uint32_t checksum = 2 * each + ByteSum(L(2) + D(read)) + 0xE9 + ByteSum(L(3) + "b");
    const auto answer = [&](uint32_t sum) {
      session.Answer(Notice(12, L(3) + B(1) + L(-1) + W(1) + D(day) + I(static_cast<int32_t>(sum)) + W(7)));
    };
    answer(checksum);
    session.Answer(OwnUser());  // its request shows that the client has read the one before
    session->Sent(22, 1);
    session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, TNotificationHistoryRequest{kChannel, true});
    // The newest date plus one millisecond, a day having 86,400,000, so that message 3 is not sent
    // again.
    EXPECT_EQ(sent(2), Request(5, IDOf(sent(2)), D(date + 1 / 86'400'000.0) + D(0) + I(30)))
        << "what is newer, not everything";
  });
}

TEST(Notifications, RememberWhatWasRead) {
  struct TManager final : INotificationCenterManager {
    void ChannelInvalid(const NotificationChannelIdentifier& channel) override {
      Note("invalid", channel.nChannelID);
    }
    void NewMessage(const NotificationChannelIdentifier&, const NotificationMessageRec& message) override {
      Note("new", message.nMsgID);
    }
    void MessageChanged(const NotificationChannelIdentifier&,
                        const NotificationMessageRec& message) override {
      Note(message.bIsRead ? "changed, read" : "changed", message.nMsgID);
    }
    void ChannelList(uint16_t, int64_t, std::vector<int64_t>) override {}
    void ChannelBasicInfo(const NotificationChannelBasicInfoRec&) override {}
    void ChannelCreateResult(const ChannelCreateResultRec&) override {}
    void ChannelHistory(TNotificationMessageHistory history) override {
      std::lock_guard lock(mutex);
      calls.push_back("all " + IDs(history));
    }
    void FileDownloadResult(NotificationFileDownloadResultRec) override {}
    void Note(const std::string& what, int64_t id) {
      std::lock_guard lock(mutex);
      calls.push_back(what + " " + std::to_string(id));
    }
    // The client calls from another thread than the one that waits in heard.
    std::mutex mutex;
    std::vector<std::string> calls;
  } manager;
  // Set before the session starts and cleared after it has ended, so the client cannot call a
  // manager that is gone. A failed assertion leaves only the lambda, and the line that clears it
  // is still reached.
  g_NotificationCenterManager = &manager;
  RunOnThread([&] {
    TCommunitySession session;
    const auto message = [](int64_t id) {
      return Notice(11, L(3) + L(id) + L(1) + L(-1) + D(45'000) + B(1) + T("t") + T("new") + D(1) + D(0) +
                            T("") + L(0) + T("") + T("") + W(7));
    };
    session.Answer(message(8) + message(9));
    const auto heard = [&](size_t count) {
      return WaitFor([&] {
        std::lock_guard lock(manager.mutex);
        return manager.calls.size() >= count;
      });
    };
    // Three calls for two messages: the channel's history, still empty, is handed over before the
    // first of them.
    ASSERT_TRUE(heard(3));
    session.Ask(
        WM_NOTIFICATIONCENTER_MESSAGE_ACTION,
        NotificationMessageActionToSendRec{kChannel, 9, TNotificationMessageAction::nmaMsgRead, "", -1});
    // Waits until the action has gone out. Message 9 then comes again from the server and must
    // still count as read.
    const std::string action = session->Sent(kCentre, 1).at(0);
    session.Answer(message(9));
    ASSERT_TRUE(heard(4));
    // With false the manager is given the history as it is here. With true, below, the server is
    // asked.
    session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, TNotificationHistoryRequest{kChannel, false});
    ASSERT_TRUE(heard(5));
    EXPECT_EQ(manager.calls,
              (std::vector<std::string>{"all ", "new 8", "new 9", "changed, read 9", "all 8 9r "}));
    session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, TNotificationHistoryRequest{kChannel, true});
    // The action was the first frame, so this request is the second. A refusal with 2 makes the
    // channel invalid, while the 1 in an earlier test only ended the request.
    session.Answer(Notice(1, L(IDOf(session->Sent(kCentre, 2).at(1))) + B(2) + T("")));
    ASSERT_TRUE(heard(6));
    EXPECT_EQ(manager.calls.back(), "invalid 3");
  });
  g_NotificationCenterManager = nullptr;
}

TEST(Notifications, GoOnWhenNothingCanBeSaved) {
  RunOnThread([] {
    platform::CreateFolders(GetModuleFolder() + "database/notify");
    // A file in the place of the folder makes both the history and the downloads below impossible
    // to save.
    platform::WriteWholeFile(GetModuleFolder() + "database/notify/channel", "no folder");
    TCommunitySession session;
    const auto sent = [&](size_t index) { return session->Sent(kCentre, index + 1).at(index); };
    session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, TNotificationHistoryRequest{kChannel, true});
    session.Answer(
        NoticeHistory(IDOf(sent(0)), {NoticeEntry(1, 45'000.5, "a"), NoticeEntry(2, 45'000.5, "b")}));
    EXPECT_EQ(sent(1), Request(4, -1, D(45'000)));
    NotificationFileDownloadRequest request{kChannel};
    request.strFileDir = GetModuleFolder() + "database/notify/channel/";
    request.strFileName = "report.pdf";
    for (const int64_t message : {1, 2}) {
      request.nMsgID = message;
      session.Ask(WM_NOTIFICATIONCENTER_DOWNLOAD_FILE, request);
    }
    // The file arrives whole but cannot be stored. That must not hold up the download for message
    // 2, which starts at position 0.
    session.Answer(NoticeFile(IDOf(sent(2)), 1, 3, false, "abc", true));
    EXPECT_EQ(sent(3), Request(1, IDOf(sent(3)), B(5) + L(2) + L(0))) << "the file of the second message";
  });
}

TEST(Notifications, SendActionsThatWereMadeWithoutAConnection) {
  RunOnThread([] {
    StartCommunityServices();
    TInfoSession session(nullptr, [](TInfoClient& client) {
      // Requested in the callback given to the session, not after the session is made as in the
      // other tests.
      client.Request(WM_NOTIFICATIONCENTER_MESSAGE_ACTION,
                     NotificationMessageActionToSendRec{kChannel, 5, TNotificationMessageAction::nmaMsgRead,
                                                        std::string(5'000, 'x'), -1});
    });
    const std::string sent = session.Sent(kCentre, 1).at(0);
    EXPECT_EQ(sent, Request(3, 0, L(5) + B(0) + T(std::string(3'028, 'x')) + L(-1)));
    // The text is cut to what fits: 24 bytes before the fields, 8 + 1, a length of 2, 3,028 of
    // text, 8 and the closing byte make 3,072.
    EXPECT_EQ(sent.size(), 3'072u);
  });
}

}  // namespace
}  // namespace kestro
