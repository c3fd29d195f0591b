/*
 * Drives the chat client through a session with a scripted server. A test asks with a window
 * message and a record, compares the frame that is sent, and answers with frames of its own, whose
 * effects arrive as records or as calls on the receiver. The client often chooses the request
 * number, so a test reads it from the sent frame before it can answer. Where nothing should be
 * sent, a harmless status request follows as a marker, and its place among the sent frames shows
 * that nothing came before it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "ChatAnswers.h"
#include "ChatReceiver.h"
#include "CommunitySession.h"
#include "community/TradingRoomDataVisualTypesU.h"
#include "community/TradingRoomProtocolDecoderU.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using namespace test;

// A char, so that it compares directly with frame[1]. The type of the chat request itself follows
// at frame[4].
constexpr char kChat = 22;

// A session with all receivers.
struct TScene {
  // The function given here sees the client's frames and can answer or reset the line. Without
  // one, a test answers through the session.
  explicit TScene(const TInfoSession::TAnswer& answer = nullptr)
      : session(answer), receiver(session.Window(), session.Thread()) {}
  // The session ends first, then the receiver leaves. The members are destroyed after that in
  // reverse order, so the receiver goes before the session whose window and thread it was given.
  ~TScene() {
    session.End();
    receiver.Leave();
  }

  // The request that is sent next, with its number.
  std::string Request(size_t index) {
    // The index counts chat frames from 0. If too few were sent, 20 zero bytes come back, so that
    // IDOf still has its bytes 6 to 13 to read and the test fails by comparison.
    const std::vector<std::string> sent = session->Sent(kChat, index + 1);
    return sent.size() > index ? sent[index] : std::string(20, '\0');
  }
  static int64_t IDOf(const std::string& frame) {
    int64_t id;
    // The number follows four bytes of frame head, the type and the version. It is copied because
    // position 6 is not aligned for an int64_t.
    std::memcpy(&id, &frame[6], sizeof id);
    return id;
  }
  // Must stay above the receiver, which is built from this session's window and thread.
  TCommunitySession session;
  TChatReceiver receiver;
};

// The kinds used below are 0 for basic and 3 for extended information. The text at the end is
// written even though it is empty.
std::string UserRequestFrame(int64_t id, int64_t user, int kind, int64_t position = 0) {
  return Frame(kChat, B(1) + B(0) + L(id) + L(user) + B(kind) + L(position) + T(""));
}

TEST(Chat, AsksOnceForTheOwnUserWithoutAnyReceiver) {
  RunOnThread([] {
    TCommunitySession session;
    // The own user is announced twice, yet a single request may follow.
    session.Answer(OwnUser() + OwnUser());
    session.Answer(Chat(2, L(-1) + L(6) + B(0) + T("") + T("") + I(1) + B(0) + I(2)));
    ASSERT_EQ(session->Sent(kChat, 1).size(), 1u);
    // The marker: a second request for the own user would stand at sent[1], where type 20 is
    // expected.
    session.Ask(WM_TRADINGROOM_USER_STATUS_REQUEST, TUserStatusRequest{4});
    const std::vector<std::string> sent = session->Sent(kChat, 2);
    ASSERT_EQ(sent.size(), 2u);
    EXPECT_EQ(sent[0], UserRequestFrame(TScene::IDOf(sent[0]), 5, 3));
    EXPECT_EQ(sent[1][4], 20);
  });
}

TEST(Chat, HandsOverEveryAnswer) {
  RunOnThread([] {
    TScene scene;
    for (const std::string& answer : ChatAnswers(-1)) scene.session.Answer(answer);
    // Wait is given the start of a call's recorded text, and the rest of the text shows what was
    // read from the answer.
    EXPECT_EQ(scene.receiver.Wait("AddChannelMessageSingle"), "AddChannelMessageSingle one");
    EXPECT_EQ(scene.receiver.Wait("AddChannelBasicInfo"), "AddChannelBasicInfo 500");
    EXPECT_EQ(scene.receiver.Wait("AddUserSearchResult"), "AddUserSearchResult  2");
    EXPECT_EQ(scene.receiver.Wait("RemoteStreamingInfo"), "RemoteStreamingInfo {\"hangup\":1}");
    EXPECT_EQ(scene.receiver.Wait("STUNServerList"), "STUNServerList stun:one");
    EXPECT_EQ(scene.receiver.Wait("AddPinnedList"), "AddPinnedList 2");
    EXPECT_THAT(
        scene.receiver.Wait("AddChannelList"),
        testing::HasSubstr("ChannelID=2 LastMessageID=3 LastInfoChangeDate=03/01/1900 UserState=cusUnknown"));
    EXPECT_EQ(scene.session.NextRecord<UserExtendedInfoRec>(WM_USERMANAGER_USER_EXTENDED_INFO).nFileQuota,
              10);
    const auto channel =
        scene.session.NextRecord<ChannelExtendedInfoRec>(WM_CHANNELMANAGER_CHANNEL_EXTENDED_INFO);
    EXPECT_EQ(channel.lstSubgroupIDs, (std::vector<int64_t>{1, 2}));
    EXPECT_TRUE(channel.bBlockSendLinks);
    EXPECT_EQ(
        scene.session.NextRecord<UsersAttributeChangeRec>(WM_CHANNELMANAGER_CHANNEL_USERS_ATTRIBUTE_CHANGED)
            .lstUsers.size(),
        2u);
    EXPECT_EQ(scene.session.NextRecord<chat::TUserChecksumRequest>(WM_USER_INFO_CHECKSUM).size(), 1u);
    // The reaction counts all differ, so that two swapped places would be noticed.
    const auto message = scene.session.NextRecord<TChannelMessage>(WM_CHANNELMANAGER_CHANNEL_NEW_MESSAGE);
    EXPECT_EQ(message.Text(), "hello");
    EXPECT_EQ(message.arReactionCounts, (std::array<int32_t, 9>{1, 2, 3, 4, 5, 6, 7, 8, 9}));
  });
}

TEST(Chat, KeepsRequestsForTheNextLoginButNoMessages) {
  RunOnThread([] {
    TScene scene;
    scene.session.Answer(OwnUser());
    // Waits until the request for the own user is out, which makes it number 0 and the four
    // requests below numbers 1 to 4.
    scene.Request(0);
    scene.session.Ask(WM_TRADINGROOM_USER_REQUEST, UserRequest{8, TUserRequestType::urtExtendedInfo});
    scene.session.Ask(WM_TRADINGROOM_CHANNEL_NEW_MESSAGE,
                      ChannelNewMessageToSendRec{.nChannelID = 1, .strText = "hi", .nRequestID = 77});
    // Nor what was meant for that moment.
    scene.session.Ask(WM_TRADINGROOM_CHANNEL_REQUEST,
                      ChannelRequestRec{1, TChannelRequestType::crtMessageTyping, -1, 1});
    scene.session.Ask(WM_STREAMING_INFO_REMOTE, TStreamingInfoRec{8, 1, R"({"hangup":1})"});
    // All four must have been sent before the connection goes, or the test would say nothing about
    // what is repeated.
    scene.Request(4);
    scene.session->LoseConnection();
    ASSERT_TRUE(scene.session->LogsInAgain());
    // Frames are counted anew after the login. A round should bring exactly two, so the rounds
    // look at 0 and 1, 2 and 3, 4 and 5. A repeated message, typing notice or hangup from the
    // first two rounds would shift the later ones.
    for (size_t returns = 0; returns < 3; ++returns) {  // also when only the service was away
      // The same connection serves all three rounds. As neither request is ever answered, both
      // have to come again after the announcement.
      scene.session.Answer(Frame(17, B(5) + B(5)) + OwnUser());
      const std::string first = scene.Request(2 * returns), second = scene.Request(2 * returns + 1);
      EXPECT_EQ(first, UserRequestFrame(TScene::IDOf(first), 5, 3)) << "not answered the first time";
      EXPECT_EQ(second, UserRequestFrame(TScene::IDOf(second), 8, 3));
    }
  });
}

// The program may ask again because it has heard nothing yet.
TEST(Chat, SendsAMessageOnce) {
  RunOnThread([] {
    TScene scene;
    // Both messages carry the number 77, by which the second is known to be the same one.
    for (int times = 0; times < 2; ++times) {
      scene.session.Ask(
          WM_TRADINGROOM_CHANNEL_NEW_MESSAGE,
          ChannelNewMessageToSendRec{.nChannelID = 1, .strText = std::string(900, 'x'), .nRequestID = 77});
    }
    scene.session.Ask(WM_TRADINGROOM_USER_STATUS_REQUEST, TUserStatusRequest{4});
    // The number of the message is also the number of the request. Of the 900 characters, 830 are
    // sent.
    EXPECT_EQ(scene.Request(0), Frame(kChat, B(9) + B(1) + L(77) + L(1) + L(-1) + T(std::string(830, 'x')) +
                                                 L(-1) + B(0) + B(0)));
    EXPECT_EQ(scene.Request(1)[4], 20);
  });
}

TEST(Chat, SendsSoManyRequestsForInformationAtOnceAndTheNextAfterAnyAnswer) {
  RunOnThread([] {
    TScene scene;
    // Users 0 to 24 are asked for at once as frames 0 to 24, while 25 and 26 have to wait.
    for (int64_t user = 0; user < 27; ++user)
      scene.session.Ask(WM_TRADINGROOM_USER_REQUEST, UserRequest{user, TUserRequestType::urtBasicInfo});
    scene.session.Ask(WM_TRADINGROOM_USER_STATUS_REQUEST, TUserStatusRequest{4});
    // The status request is not held back by that limit and so becomes frame 25, ahead of the two
    // waiting users.
    EXPECT_EQ(scene.Request(25)[4], 20);
    // A refusal counts as an answer, too, and it need not be for the oldest request. Freeing the
    // place of frame 3 lets user 25 follow as frame 26.
    scene.session.Answer(ChatResult(TScene::IDOf(scene.Request(3)), 1, 6));
    const std::string next = scene.Request(26);
    EXPECT_EQ(next, UserRequestFrame(TScene::IDOf(next), 25, 0));
  });
}

TEST(Chat, TellsARefusalToWhomeverItConcerns) {
  using enum TChannelRequestType;
  RunOnThread([] {
    TScene scene;
    size_t count = 0;
    // Asks, waits for the frame and refuses it by its own number. The count stays right as long as
    // one call leads to exactly one chat frame.
    const auto refuse = [&](uint32_t message, auto record, int result, int reason) {
      scene.session.Ask(message, std::move(record));
      scene.session.Answer(ChatResult(TScene::IDOf(scene.Request(count++)), result, reason, "no"));
    };
    refuse(WM_TRADINGROOM_USER_REQUEST, UserRequest{-1, TUserRequestType::urtUserNameCheck, "me"}, 1, 14);
    // The window message turns the result round: result 1 arrives as 0 here, and result 0 as 1 in
    // the next check.
    EXPECT_EQ(scene.session.Next(WM_USERMANAGER_USERNAME_CHECK).wParam, 0);
    refuse(WM_TRADINGROOM_CHANNEL_REQUEST, ChannelRequestRec{1, crtChannelNameCheck}, 0, 255);
    EXPECT_EQ(scene.session.Next(WM_CHANNELMANAGER_CHANNEL_NAME_CHECK_RESULT).wParam, 1);
    // One refusal has two effects: the channel, 3, and the pending message, 4, are reported
    // separately.
    refuse(WM_TRADINGROOM_CHANNEL_NEW_MESSAGE,
           ChannelNewMessageToSendRec{.nChannelID = 3, .nPendingMsgID = 4}, 1, 93);
    EXPECT_EQ(scene.receiver.Wait("LinkBlocked"), "LinkBlocked 3");
    EXPECT_EQ(scene.receiver.Wait("RejectLinkMessage"), "RejectLinkMessage 4");
    refuse(WM_TRADINGROOM_CHANNEL_MESSAGE_ACTION,
           ChannelMessageActionToSendRec{3, 6, TChannelMessageAction::cmaChangeReaction}, 1, 111);
    EXPECT_EQ(scene.receiver.Wait("ReactionBlocked"), "ReactionBlocked 6");
    refuse(WM_STREAMING_INFO_REMOTE, TStreamingInfoRec{5, 3, "call"}, 1, 98);
    EXPECT_EQ(scene.receiver.Wait("StreamingInfoFailed"), "StreamingInfoFailed call");
    // The window that asked gets the text of the result, and the channel is reported as invalid
    // besides.
    refuse(WM_TRADINGROOM_CHANNEL_REQUEST, ChannelRequestRec{3, crtEnterUser, 5, 2}, 2, 37);
    EXPECT_EQ(scene.session.NextRecord<TMessageResult>(WM_CHANNELMANAGER_ENTERUSER_RESULT).strMessage, "no!");
    EXPECT_EQ(scene.session.Next(WM_INVALID_CHANNEL).wParam, 3);
  });
}

// One download is on its way, others wait: two of the channel, and one of another.
TEST(Chat, AsksNothingMoreOfAChannelThatIsGone) {
  for (const bool isBanned : {true, false}) {
    RunOnThread([=] {
      TScene scene;
      scene.session.Answer(OwnUser(-1, 5));
      scene.Request(0);
      // Downloads run one at a time, so channel 9 is asked for first, and both of channel 3 and
      // the one of channel 4 queue behind it.
      for (const int64_t channel : {9, 3, 3, 4}) {
        scene.session.Ask(WM_TRADINGROOM_CHANNEL_REQUEST,
                          ChannelRequestRec{channel, TChannelRequestType::crtPhotoDownload});
      }
      const int64_t running = TScene::IDOf(scene.Request(1));
      // No download here has the message 77. It is the true at the end that makes this apply to
      // the whole channel; another test cancels a single message with false.
      if (!isBanned)
        scene.session.Ask(WM_TRADINGROOM_CANCEL_FILE_DOWNLOAD, CancelRequestRec{3, 77, -1, true});
      // Does not wait for the running download, so once it is sent, the cancellation asked before
      // it has been dealt with.
      scene.session.Ask(WM_TRADINGROOM_USER_STATUS_REQUEST, TUserStatusRequest{4});  // behind it
      scene.Request(2);
      const std::string banned =
          Chat(16, L(3) + L(5) + L(1) + L(2) + B(0) + B(4) + B(0) + L(-1) + B(2) + I(0) + B(0));
      // Ends the running download and lets the queue move on. In the banned case the news about
      // channel 3 comes first, in the same bytes.
      scene.session.Answer((isBanned ? banned : "") + ChatResult(running, 1, 95));
      // Bytes 14 to 21 hold the channel. It is 4 at once, so both waiting downloads of channel 3
      // were dropped.
      EXPECT_EQ(scene.Request(3).substr(14, 8), L(4));
    });
  }
}

std::string Noise(size_t size) {
  // The fixed seed gives the same bytes in each run. Unlike a repeated letter, they reveal a part
  // that is lost, doubled or out of place.
  std::mt19937 random(3);
  std::string bytes(size, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

// What a server would have of the files that come with these frames.
struct TFileServer {
  std::string content;
  bool isWhole = false;
  size_t parts = 0;

  std::string Answer(const std::string& frame) {
    ++parts;
    // The value passed in serves to name the type. Copying allows any position, since the name
    // before the data can have an odd length.
    const auto at = [&]<class T>(size_t position, T value) {
      std::memcpy(&value, &frame[position], sizeof value);
      return value;
    };
    // Byte 23 marks the first part. Clearing here means that an upload begun again does not add to
    // what came before the loss.
    if (frame[23] != 0) content.clear();
    // The name's length is at 34 and the name at 36, followed by the length of the data and the
    // data. For "small.txt", 9 bytes long, these are at 45 and 47.
    const size_t data = 36 + at(34, uint16_t{});
    content.append(frame, data + 2, at(data, uint16_t{}));
    isWhole = frame[25] != 0;
    // An answer is due after the last part, marked by byte 25, or when byte 24 asks for one.
    // Otherwise the result is empty and nothing should be sent.
    const bool confirms = isWhole || frame[24] != 0;
    // Returns the upload's own number with 99 as the ID of the stored file, which a message then
    // refers to.
    return confirms ? Chat(14, frame.substr(6, 8) + L(99) + B(isWhole)) : std::string();
  }
};

TEST(Chat, UploadsAFileWholeThroughALostConnection) {
  RunOnThread([] {
    // A megabyte takes more than 340 frames, so the loss at part 100 falls well inside the file.
    const std::string file = Noise(1 << 20), path = GetModuleFolder() + std::string(101, 'n') + ".bin";
    platform::WriteWholeFile(path, file);
    std::mutex mutex;
    TFileServer server;
    bool dropped = false;
    // Declared after the mutex, the server and the flag, because its function refers to them and
    // they have to outlive it.
    TScene scene([&](standin::Line& line, const std::string& frame) {
      if (frame[1] != kChat || frame[4] != 13) return;
      // The function can run while the test's thread looks at the server in WaitFor, so both take
      // the lock.
      std::lock_guard lock(mutex);
      const std::string answer = server.Answer(frame);
      // The hundredth part is stored but not confirmed. The flag makes sure that the line is reset
      // a single time.
      if (!dropped && server.parts == 100) {
        dropped = true;
        line.Reset();
      } else if (!answer.empty()) {
        line.Send(answer);
      }
    });
    scene.session.Answer(OwnUser());
    scene.session.Ask(WM_TRADINGROOM_UPDATE_USER_PHOTO, TPhotoUpdateRequest{5, path});
    ASSERT_TRUE(scene.session->LogsInAgain());
    scene.session.Answer(Frame(17, B(5) + B(5)) + OwnUser());
    ASSERT_TRUE(WaitFor([&] {
      std::lock_guard lock(mutex);
      return server.isWhole;
    }));
    // Released before the scene is destroyed, as it was declared later, so the end of the session
    // cannot wait for a lock held here.
    std::lock_guard lock(mutex);
    // Not EXPECT_EQ, which would print a megabyte of noise on failure.
    EXPECT_TRUE(server.content == file);
  });
}

TEST(Chat, SendsAMessageBehindItsFileAndThenTheNextOne) {
  RunOnThread([] {
    const std::string empty = GetModuleFolder() + "empty.txt", small = GetModuleFolder() + "small.txt";
    platform::WriteWholeFile(empty, "");
    platform::WriteWholeFile(small, "abc");
    TScene scene([](standin::Line& line, const std::string& frame) {
      // A new server for each frame is enough, because both files fit into one part that is first
      // and last at once.
      TFileServer server;
      if (frame[1] == kChat && frame[4] == 13) line.Send(server.Answer(frame));
    });
    for (const auto& [id, path] : {std::pair(1001, empty), std::pair(1002, small)}) {
      scene.session.Ask(WM_TRADINGROOM_CHANNEL_NEW_MESSAGE,
                        ChannelNewMessageToSendRec{.nChannelID = 1, .strFilePath = path, .nRequestID = id});
    }
    // An empty file, too, needs a part, with size 0 and no data, or the server would have no ID to
    // give.
    const auto part = [](int64_t id, const std::string& name, const std::string& data) {
      return Frame(kChat, B(13) + B(0) + L(id) + B(0) + L(-1) + B(1) + B(0) + B(1) +
                              L(static_cast<int64_t>(data.size())) + T(name) + T(data));
    };
    // The 99 is the file's ID from the server's answer, which is why the message cannot go out
    // before its file is confirmed.
    const auto message = [](int64_t id) {
      return Frame(kChat, B(9) + B(1) + L(id) + L(1) + L(-1) + T("") + L(99) + B(0) + B(0));
    };
    // The second file starts after the first message, so files and messages alternate and keep the
    // order in which they were asked.
    EXPECT_EQ(scene.session->Sent(kChat, 4), (std::vector{part(1001, "empty.txt", ""), message(1001),
                                                          part(1002, "small.txt", "abc"), message(1002)}));
    // Progress reaches the receiver apart from the sent frames, so seeing the fourth frame does
    // not mean that all calls have arrived.
    EXPECT_TRUE(WaitFor([&] { return scene.receiver.Calls().size() >= 4; }));
    EXPECT_EQ(scene.receiver.Calls(), (std::vector<std::string>{"UploadProgress 99", "UploadProgress 100",
                                                                "UploadProgress 99", "UploadProgress 100"}));
  });
}

TEST(Chat, TellsTheServerThatAnUploadIsGivenUp) {
  RunOnThread([] {
    const std::string path = GetModuleFolder() + "large.bin";
    platform::WriteWholeFile(path, Noise(20'000));
    TScene scene;
    scene.session.Ask(WM_TRADINGROOM_CHANNEL_NEW_MESSAGE,
                      ChannelNewMessageToSendRec{
                          .nChannelID = 1, .nPendingMsgID = 8, .strFilePath = path, .nRequestID = 77});
    // Until this frame is out, the cancellation could come before the upload has begun.
    scene.Request(3);  // four parts, and it waits
    scene.session.Ask(WM_TRADINGROOM_CANCEL_FILE_DOWNLOAD, CancelRequestRec{1, 8});
    scene.session.Ask(WM_TRADINGROOM_USER_STATUS_REQUEST, TUserStatusRequest{4});  // behind it
    scene.Request(4);
    // Confirms what was sent so far, with 0 for a file that is not whole. The notice of giving up
    // follows as frame 5, after the marker at 4.
    scene.session.Answer(Chat(14, L(77) + L(99) + B(0)));
    // Such a part has 5 at byte 14 where an ordinary one has 0. It is marked as the last and has
    // neither name nor data.
    EXPECT_EQ(scene.Request(5), Frame(kChat, B(13) + B(0) + L(77) + B(5) + L(-1) + B(0) + B(0) + B(1) +
                                                 L(20'000) + W(0) + W(0)));
    EXPECT_EQ(scene.receiver.Calls().back(), "UploadProgress 100x");
  });
}

// Serves a file in parts, asking the client to go on after every third one.
void ServeFile(standin::Line& line, const std::string& frame, const std::string& file, bool drop) {
  constexpr size_t kPart = 3'000;
  int64_t position;
  // The position follows the channel, the kind and the message, at 14, 22 and 23. A request for
  // position 0 brings the bytes from 0, 3,000 and 6,000, and the client should go on at 9,000.
  std::memcpy(&position, &frame[31], sizeof position);
  const int64_t id = TScene::IDOf(frame);
  for (int part = 1; part <= 3; ++part) {
    const std::string data = file.substr(static_cast<size_t>(position), kPart);
    position += static_cast<int64_t>(data.size());
    // A megabyte is 1,048,576 bytes, so the last of its 350 parts has 1,576. It is the second part
    // of its request, hence the return before the third.
    const bool last = position == static_cast<int64_t>(file.size());
    line.Send(FileDownload(id, 0, static_cast<int64_t>(file.size()), "a.PDF", part == 3, data, last));
    if (last) return;
  }
  if (drop) line.Reset();
}

TEST(Chat, DownloadsFilesOneByOneWholeThroughALostConnection) {
  RunOnThread([] {
    const std::string file = Noise(1 << 20);
    // Counts over both downloads and both connections. One file takes 117 requests, so the
    // fortieth falls into the first file.
    std::atomic<int> asked = 0;
    TScene scene([&](standin::Line& line, const std::string& frame) {
      if (frame[1] == kChat && frame[4] == 6) ServeFile(line, frame, file, ++asked == 40);
    });
    for (const int64_t message : {1, 2}) {
      scene.session.Ask(WM_TRADINGROOM_CHANNEL_REQUEST,
                        ChannelRequestRec{3, TChannelRequestType::crtFileDownload, message});
    }
    ASSERT_TRUE(scene.session->LogsInAgain());
    scene.session.Answer(OwnUser());
    std::vector<std::string> files;
    ASSERT_TRUE(WaitFor([&] {
      // The list is built again at each try, since Files also holds the reports of progress and
      // those must not count.
      files.clear();
      for (const ChannelFileDownloadResultRec& result : scene.receiver.Files()) {
        if (result.nProgress == 100 && !result.bCanceled) files.push_back(result.FileMemory);
      }
      return files.size() == 2;
    }));
    EXPECT_TRUE(files[0] == file);
    EXPECT_TRUE(files[1] == file);
    // The extension keeps its dot and its capitals.
    EXPECT_EQ(scene.receiver.Files().back().strFileExtension, ".PDF");
  });
}

TEST(Chat, StartsTheNextDownloadAfterARefusalAndACancellation) {
  RunOnThread([] {
    TScene scene;
    const auto ask = [&](int64_t message) {
      scene.session.Ask(WM_TRADINGROOM_CHANNEL_REQUEST,
                        ChannelRequestRec{3, TChannelRequestType::crtFileDownload, message, 0});
    };
    for (const int64_t message : {1, 2, 3}) ask(message);
    // The refusal of the first download has to start the second, which is then frame 1.
    scene.session.Answer(ChatResult(TScene::IDOf(scene.Request(0)), 1, 95));
    const int64_t second = TScene::IDOf(scene.Request(1));
    scene.session.Ask(WM_TRADINGROOM_CANCEL_FILE_DOWNLOAD, CancelRequestRec{3, 2, -1, false});
    scene.session.Ask(WM_TRADINGROOM_USER_STATUS_REQUEST, TUserStatusRequest{4});  // behind it
    scene.Request(2);
    // The server may still be sending what was cancelled. This part of the second download arrives
    // after the cancellation, and then the third is asked for.
    scene.session.Answer(FileDownload(second, 0, 10, "a", false, "a", false));
    // Byte 23 is the lowest byte of the message ID.
    EXPECT_EQ(scene.Request(3)[23], 3) << "the third message";
    EXPECT_TRUE(scene.receiver.Files().at(0).bCanceled);
    // Ten bytes were promised and four came, though the part is marked as the last. The result
    // must count as cancelled.
    scene.session.Answer(FileDownload(TScene::IDOf(scene.Request(3)), 0, 10, "a", false, "half", true));
    ASSERT_TRUE(WaitFor([&] { return scene.receiver.Files().size() == 2; }));
    EXPECT_TRUE(scene.receiver.Files().at(1).bCanceled) << "it is not whole";
  });
}

TEST(Chat, GivesUpAFileWithoutAnEnd) {
  RunOnThread([] {
    // A static limit, so it also holds for tests that run later in the same process.
    TFileDownloads::MostBytes = 20'000;
    const std::string part(3'000, 'x');
    TScene scene([&](standin::Line& line, const std::string& frame) {
      if (frame[1] != kChat || frame[4] != 6) return;
      const int64_t id = TScene::IDOf(frame);
      // A request brings 9,000 bytes without an end. Two requests stay below the limit with
      // 18,000, and the first part of the third passes it with 21,000.
      for (int number = 1; number <= 3; ++number)
        line.Send(FileDownload(id, 0, 1 << 30, "a", number == 3, part, false));
    });
    for (const int64_t message : {1, 2}) {
      scene.session.Ask(WM_TRADINGROOM_CHANNEL_REQUEST,
                        ChannelRequestRec{3, TChannelRequestType::crtFileDownload, message});
    }
    EXPECT_TRUE(WaitFor([&] {
      // Two cancelled files show that giving up the first one also made room for the second.
      return std::ranges::count_if(scene.receiver.Files(), &ChannelFileDownloadResultRec::bCanceled) == 2;
    })) << "the next one comes, too";
  });
}

TEST(Chat, ListsTheFilesOfAChannelAndOfAUser) {
  RunOnThread([] {
    TScene scene;
    const std::string file = T("a.png") + T("d1") + L(7) + D(2) + L(3) + L(4);
    scene.session.Ask(WM_TRADINGROOM_CHANNEL_FILE_HISTORY, TChannelFileHistoryRequest{3, 9, 5});
    const int64_t channel = TScene::IDOf(scene.Request(0));
    // One file comes in each of two answers, and just the second is marked as the last. They must
    // be handed over together as one result.
    for (const int last : {0, 1})
      scene.session.Answer(Chat(19, B(0) + B(last) + L(channel) + W(1) + Entry(file) + I(12)));
    const auto ofChannel =
        scene.session.NextRecord<ChannelFileHistoryResultRec>(WM_CHANNELMANAGER_FILE_HISTORY);
    EXPECT_EQ(ofChannel.lstFiles.size(), 2u);
    EXPECT_EQ(ofChannel.nTotalCount, 12);

    scene.session.Ask(WM_TRADINGROOM_USER_REQUEST, UserRequest{5, TUserRequestType::urtFileHistory});
    // The answer for a user has another form: no mark for the last one, no count, and the files
    // follow each other without a length of their own.
    scene.session.Answer(Chat(19, B(1) + L(TScene::IDOf(scene.Request(1))) + file + file));
    const auto ofUser =
        scene.session.NextRecord<std::vector<TChatFileHistoryVisual>>(WM_USERMANAGER_FILE_HISTORY);
    ASSERT_EQ(ofUser.size(), 2u);
    EXPECT_EQ(ofUser[0].strFileName, "a.png");
    EXPECT_EQ(ofUser[0].nMsgID, 4);
    EXPECT_FALSE(ofUser[0].picImagePreview);
  });
}

TEST(Chat, AsksForHistoriesOneByOneAndTakesLateAnswers) {
  // Set before the session exists, so that running out of time takes little of the test's own
  // time.
  g_nCommunitySecond = 10;
  RunOnThread([] {
    TScene scene;
    for (const int64_t id : {501, 502}) {
      scene.session.Ask(WM_TRADINGROOM_CHANNEL_MESSAGE_HISTORY,
                        ChannelMessageHistoryRequest{.nChannelID = 3, .nDesiredCount = 9, .nRequestID = id});
    }
    scene.session.Ask(WM_TRADINGROOM_CHANNEL_MESSAGE_CHECKSUM, ChannelMessageChecksumRequest{3, 7.5, 503});
    const auto history = [](int64_t id) {
      return Frame(kChat, B(12) + B(0) + L(id) + L(3) + D(0) + D(0) + I(9));
    };
    EXPECT_EQ(scene.Request(0), history(501));
    // Nobody answers 501, so this frame can come only once the client has stopped waiting for it.
    EXPECT_EQ(scene.Request(1), history(502)) << "the first takes too long";
    using TResult = TChannelMessageHistoryResult;
    // Whoever asked for 501 is not left waiting but gets an empty history under the same number.
    const auto empty = scene.session.NextRecord<TResult>(WM_CHANNELMANAGER_CHANNEL_MESSAGE_HISTORY);
    EXPECT_EQ(empty.nRequestID, 501);
    EXPECT_EQ(empty.lstHistory->lstMessages.size(), 0u);
    // Message 50 is in the list that is handed over, while the body with ID -1 is not.
    scene.session.Answer(
        Chat(13, L(3) + B(1) + L(501) + W(0) + ChatMessageBody(50, "late") + W(0) + ChatMessageBody(-1, "")));
    // Request 502 can run out of time meanwhile and give an empty result of its own, so results
    // with other numbers are skipped.
    for (;;) {
      const auto late = scene.session.NextRecord<TResult>(WM_CHANNELMANAGER_CHANNEL_MESSAGE_HISTORY);
      if (late.nRequestID != 501) continue;
      ASSERT_EQ(late.lstHistory->lstMessages.size(), 1u);
      EXPECT_EQ(late.lstHistory->lstMessages[0].Text(), "late");
      break;
    }
    EXPECT_EQ(scene.Request(2), Frame(kChat, B(11) + B(0) + L(503) + L(3) + D(7.5)));
  });
}

TEST(Chat, SplitsWhatIsTooLongForAFrameAndJoinsWhatCameInParts) {
  RunOnThread([] {
    TScene scene;
    chat::TUserChecksumRequest users(400);
    // The IDs run down from 400 to 1, while the frames expect them to begin with 1 and 306. The
    // list is therefore sorted before it is split.
    for (size_t index = 0; index < users.size(); ++index)
      users[index].nUserID = 400 - static_cast<int>(index);
    scene.session.Ask(WM_USER_INFO_CHECKSUM, users);
    // The number of channels is written as one byte, which ends at 255. Nothing is sent for this
    // list, so the next one becomes frame 2.
    scene.session.Ask(WM_TRADINGROOM_UPDATE_PINNED_LIST,
                      PinnedChannelsListRec{.nUserID = 5, .lstChannels = std::vector<int64_t>(256)});
    scene.session.Ask(WM_TRADINGROOM_UPDATE_PINNED_LIST,
                      PinnedChannelsListRec{.nUserID = 5, .lstChannels = {8}});
    const std::string first = scene.Request(0), second = scene.Request(1), pinned = scene.Request(2);
    // An entry takes 10 bytes, its length included: 14 + 2 + 305 * 10 + 1 = 3,067. One more would
    // make 3,077, beyond the 3,072 of a frame.
    EXPECT_EQ(first.size(), 3'067u);
    EXPECT_EQ(first.substr(14, 14), W(305) + W(10) + L(1) + W(10));
    EXPECT_EQ(second.substr(14, 12), W(95) + W(10) + L(306));
    EXPECT_EQ(pinned.substr(14), L(5) + B(1) + L(8) + B(3)) << "256 do not fit";

    // The é is two bytes, C3 and A9, divided between the parts. They have to be joined before the
    // text is decoded.
    scene.session.Answer(Chat(20, L(5) + L(3) + T("\xC3") + B(0)) + Chat(20, L(5) + L(3) + T("\xA9") + B(1)));
    EXPECT_EQ(scene.receiver.Wait("RemoteStreamingInfo"), "RemoteStreamingInfo é");
  });
}

// Whoever begins calls and never ends them fills no memory.
TEST(Chat, ForgetsCallsThatNeverEnd) {
  RunOnThread([] {
    TScene scene;
    const auto part = [](int64_t channel, const char* text, bool last) {
      return Chat(20, L(5) + L(channel) + T(text) + B(last));
    };
    // Beginning the call in channel 21 pushes out the oldest, that of channel 1. Its last part
    // then stands alone, without "begun ".
    for (int64_t channel = 1; channel <= 21; ++channel) scene.session.Answer(part(channel, "begun ", false));
    scene.session.Answer(part(1, "old", true));
    EXPECT_EQ(scene.receiver.Wait("RemoteStreamingInfo"), "RemoteStreamingInfo old");
    scene.session.Answer(part(21, "new", true));
    // The longer beginning is needed because the call with "old" has been recorded already.
    EXPECT_EQ(scene.receiver.Wait("RemoteStreamingInfo begun"), "RemoteStreamingInfo begun new");
  });
}

// Any member of a channel can send such a thing.
TEST(Chat, SurvivesCallDataOfAnyDepth) {
  RunOnThread([] {
    TScene scene;
    // A reader that calls itself for each bracket would use up the stack at this depth.
    constexpr size_t kDepth = 500'000, kPart = 3'500;
    const std::string data = "{\"a\":" + std::string(kDepth, '[') + std::string(kDepth, ']') + "}";
    for (size_t position = 0; position < data.size(); position += kPart) {
      const bool last = position + kPart >= data.size();
      scene.session.Answer(Chat(20, L(5) + L(3) + T(data.substr(position, kPart)) + B(last)));
    }
    // The 20 are the characters of "RemoteStreamingInfo " with its space, so the data has arrived
    // complete.
    EXPECT_EQ(scene.receiver.Wait("RemoteStreamingInfo").size(), data.size() + 20);
  });
}

TEST(Chat, TellsWhenAChannelIsNotMadeInTime) {
  g_nCommunitySecond = 10;
  RunOnThread([] {
    TScene scene;
    // The server stays silent. The pending ID, 123, comes back to the receiver, which can tell by
    // it which channel was not made.
    scene.session.Ask(WM_TRADINGROOM_CHANNEL_CREATE_REQUEST,
                      ChannelCreateRequestRec{.strName = "n", .nPendingChannelID = 123});
    EXPECT_EQ(scene.receiver.Wait("ChannelCreateResult"), "ChannelCreateResult 123");
  });
}

}  // namespace
}  // namespace kestro
