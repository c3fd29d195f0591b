#include <gtest/gtest.h>

#include <random>

#include "InfoSession.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "info/ProfileDataTypesU.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using test::RunOnThread;
using test::WaitFor;

constexpr uint8_t kLayout = 4, kUnknownType = 7;

std::string Noise(size_t size) {
  std::mt19937 random(1);
  std::string bytes;
  while (bytes.size() < size) bytes += static_cast<char>(random());
  return bytes;
}

struct TChunk {
  std::string data;
  int32_t total;
  bool last = false;
  bool lastProfile = false;
  uint16_t type = kLayout;
};
std::string Download(const TChunk& chunk) {
  return TFrameWriter(19)
      .Byte(1)
      .Word(chunk.type)
      .Word(3)
      .Text8("mine")
      .Int64(77)
      .Byte(2)
      .Double(45'000)
      .Integer(chunk.total)
      .Word(static_cast<uint16_t>(chunk.data.size()))
      .Bytes(chunk.data)
      .Bool(chunk.last)
      .Text8("PC")
      .Byte(0)
      .Bool(chunk.lastProfile)
      .Byte(0)
      .Finish();
}
std::string Confirm(uint8_t kind, uint16_t type, int64_t request) {
  return TFrameWriter(19).Byte(kind).Word(type).Word(1).Int64(request).Byte(5).Double(0).Finish();
}

// A logged-in client with a profile manager.
struct TScene {
  explicit TScene(const test::TInfoSession::TPrepare& prepare = nullptr)
      : session(nullptr, [&](TInfoClient& client) {
          client.Request(WM_PROFILE_REFRESH_STATE, window.Id());
          if (prepare) prepare(client);
        }) {}
  void Send(const std::string& frame) { session.Line().Send(frame); }
  bool Hears(size_t count) {
    return WaitFor([&] { return messages.size() >= count; }) && messages.size() == count;
  }

  std::vector<uint32_t> messages;
  std::vector<int64_t> numbers;  // that came with them
  std::vector<ProfileGetFileResult> files;
  platform::Window window{[this](platform::Message& message) {
    messages.push_back(message.id);
    numbers.push_back(message.wParam);
    if (auto file = message.Take<ProfileGetFileResult>()) files.push_back(std::move(*file));
  }};
  test::TInfoSession session;
};

TEST(ProfileFiles, GoUpInChunksOneFileAfterTheOther) {
  RunOnThread([] {
    TScene scene;
    const std::string content = Noise(10'000);
    for (const int64_t id : {1, 2}) {
      scene.session.Client().Request(WM_PROFILE_PUT_REQUEST,
                                     ProfilePutFileRequest{.nProtocolVersion = 9,
                                                           .nRequestId = id,
                                                           .nProfileType = kLayout,
                                                           .nFileVersion = 3,
                                                           .strProfileName = "maçã",
                                                           .msContent = id == 1 ? content : "",
                                                           .strDeviceName = "PC",
                                                           .nDeviceType = TProfileDeviceType::Web});
    }
    const auto part = [](int64_t id, int32_t total, std::string_view chunk, bool last) {
      return TFrameWriter(20)
          .Byte(2)
          .Byte(9)
          .Int64(id)
          .Word(kLayout)
          .Word(3)
          .Bytes("\x04\0ma\xE7\xE3"s)
          .Integer(total)
          .Word(static_cast<uint16_t>(chunk.size()))
          .Bytes(chunk)
          .Bool(last)
          .Text8("PC")
          .Byte(3)
          .Finish();
    };
    const std::string_view all = content;
    std::vector<std::string> expected{part(1, 10'000, all.substr(0, 3'550), false),
                                      part(1, 10'000, all.substr(3'550, 3'550), false),
                                      part(1, 10'000, all.substr(7'100), true)};
    EXPECT_EQ(scene.session.Sent(20, 3), expected);
    scene.Send(Confirm(2, kLayout, 1));
    expected.push_back(part(2, 0, "", true));
    EXPECT_EQ(scene.session.Sent(20, 4), expected);
    ASSERT_TRUE(scene.Hears(1));
    EXPECT_EQ(scene.messages[0], WM_PROFILE_PUT_LAYOUT_RESULT);

    // The other was not confirmed before the connection ended.
    scene.session.LoseConnection();
    ASSERT_TRUE(scene.Hears(2));
    EXPECT_EQ(scene.messages[1], WM_PROFILE_SET_DIRTY);
    EXPECT_EQ(scene.numbers[1], kLayout);
  });
}

TEST(ProfileFiles, GivenWithoutAConnectionAreAskedForAgainAfterTheLogin) {
  RunOnThread([] {
    TScene scene([](TInfoClient& client) {
      client.Request(WM_PROFILE_PUT_REQUEST, ProfilePutFileRequest{.nProfileType = kLayout});
    });
    ASSERT_TRUE(scene.Hears(1));
    EXPECT_EQ(scene.messages[0], WM_PROFILE_SET_DIRTY);
  });
}

TEST(ProfileFiles, ComeDownInChunksOneRequestAfterTheOther) {
  RunOnThread([] {
    TScene scene;
    for (const int64_t id : {1, 2, 2}) {
      scene.session.Client().Request(WM_PROFILE_GET_REQUEST,
                                     ProfileGetFileRequest{9, id, kLayout, 3, 45'000});
    }
    const auto request = [](int64_t id) {
      return TFrameWriter(20).Byte(1).Byte(9).Int64(id).Word(kLayout).Word(3).Double(45'000).Finish();
    };
    EXPECT_EQ(scene.session.Sent(20, 1), std::vector{request(1)});
    scene.session.Client().Request(WM_PROFILE_CONTINUE_GET_REQUEST);
    EXPECT_EQ(scene.session.Sent(20, 2).at(1), request(1)) << "the same again";

    const std::string content = Noise(10'000);
    scene.Send(Download({content.substr(0, 3'550), 10'000}) +
               Download({content.substr(3'550, 3'550), 10'000}));
    scene.Send(Download({content.substr(7'100), 10'000}) +
               Download({.data = "", .total = 10'000, .last = true, .lastProfile = true}));
    EXPECT_EQ(scene.session.Sent(20, 3).at(2), request(2));
    scene.Send(Download({.data = "", .total = 0, .last = true, .lastProfile = true}));
    scene.Send(Download({.data = "x", .total = 1, .last = true, .type = kUnknownType}));
    scene.Send(Confirm(3, 20, 5));
    ASSERT_TRUE(scene.Hears(3));
    EXPECT_EQ(scene.messages,
              (std::vector<uint32_t>{WM_PROFILE_GET_LAYOUT_RESULT, WM_PROFILE_GET_LAYOUT_RESULT,
                                     WM_PROFILE_DELETE_MYCRYPTOS_RESULT}));
    EXPECT_TRUE(scene.files.at(0).arrContent == content);
    EXPECT_EQ(scene.files[0].strProfileName, "mine");
    EXPECT_EQ(scene.files[0].Status, TProfileGetStatus::pgsFound);
    EXPECT_EQ(scene.files.at(1).arrContent, "");
    EXPECT_EQ(scene.session.Sent(20, 3).size(), 3u);
  });
}

TEST(ProfileFiles, AreNotDeliveredWithAWrongSize) {
  RunOnThread([] {
    TScene scene;
    const std::string half = Noise(3'000);
    scene.Send(Download({half, 6'000}));
    scene.session.LoseConnection();  // the other half never comes
    scene.Send(Download({half, 6'000, true}));
    scene.Send(Download({half, 2'999, true}));
    scene.Send(Download({half, -1, true}));
    scene.Send(Download({half, 100'000'000, false}) + Download({half, 3'000, true}));
    ASSERT_TRUE(scene.Hears(1));
    EXPECT_EQ(scene.files.at(0).nTotalContentLength, 3'000);
    EXPECT_TRUE(scene.files[0].arrContent == half);
  });
}

TEST(ProfileFiles, TakeTheirOtherRequests) {
  RunOnThread([] {
    TRunModeSettings settings = GetRunModeSettings();
    settings.strMachineID = "MACHINE1";
    SetRunModeSettings(settings);
    TScene scene;
    TInfoClient& client = scene.session.Client();
    client.Request(WM_PROFILE_DELETE_REQUEST, ProfileDeleteFileRequest{9, 5, kLayout, 3, "tencharact",
                                                                       "device", TProfileDeviceType::Web});
    client.Request(WM_PROFILE_HAS_FILES_REQUEST, ProfileHasFilesFileRequest{9, 6});
    client.Request(WM_PROFILE_SUBSCRIBERS, ProfileSubscribersRequest{9, 7, "1,2"});
    const std::vector<std::string> sent = scene.session.Sent(20, 3);
    ASSERT_EQ(sent.size(), 3u);
    EXPECT_EQ(sent[0],
              "\x02\x14\x28\0\x03\x09\x05\0\0\0\0\0\0\0\x04\0\x03\0\x0A\0tencharact\x06\0device\x03\x03"s);
    EXPECT_EQ(sent[1], "\x02\x14\x0F\0\x04\x09\x06\0\0\0\0\0\0\0\x03"s);
    EXPECT_EQ(sent[2],
              "\x02\x14\x1F\0\x05\x09\x07\0\0\0\0\0\0\0\0\x08\0MACHINE1\x03\0"
              "1,2\x03"s);

    scene.Send(TFrameWriter(19).Byte(4).Byte(1).Finish() + TFrameWriter(19).Byte(5).Byte(2).Finish());
    scene.Send(TFrameWriter(27).Byte(0).Byte(2).Byte(1).Byte(3).Text8("HOST").Finish());
    ASSERT_TRUE(scene.Hears(3));
    EXPECT_EQ(scene.messages, (std::vector<uint32_t>{WM_PROFILE_HAS_FILES_RESULT,
                                                     WM_PROFILE_SUBSCRIBERS_RESULT, WM_LOGIN_COUNT}));
    EXPECT_EQ(scene.numbers, (std::vector<int64_t>{1, 2, 0}));

    // Without a manager the service rests.
    client.Request(WM_PROFILE_REFRESH_STATE, platform::WindowId{0});
    client.Request(WM_PROFILE_HAS_FILES_REQUEST, ProfileHasFilesFileRequest{9, 8});
    client.Request(WM_PROFILE_REFRESH_STATE, scene.window.Id());
    client.Request(WM_PROFILE_HAS_FILES_REQUEST, ProfileHasFilesFileRequest{9, 9});
    EXPECT_EQ(scene.session.Sent(20, 4).at(3)[6], 9);
  });
}

}  // namespace
}  // namespace kestro
