/*
 * Feeds the community client shortened and randomly altered frames and checks that it stays
 * connected, logged in and able to read the next good frame. Each round first puts requests in,
 * then sends variants of the answer frames with one request number, in one piece. The same run is
 * made with and without windows and managers to receive the results. Two further tests start a
 * session on prepared folders: leftovers in the temporary ones, and a database folder that cannot
 * be used.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <random>

#include "ChatAnswers.h"
#include "ChatReceiver.h"
#include "CommunitySession.h"
#include "NotificationAnswers.h"
#include "OtherAnswers.h"
#include "community/AlarmProtocolDecoderU.h"
#include "community/INotificationCenterManager.h"
#include "community/KestroAIDataTypesU.h"
#include "community/NotificationMessageHistoryU.h"
#include "community/StrategyStoreDataTypesU.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using namespace test;

std::vector<std::string> AllAnswers(int64_t request) {
  std::vector<std::string> all;
  for (const auto answers :
       {ChatAnswers, NotificationAnswers, StoreAnswers, AlarmAnswers, AssistantAnswers}) {
    for (std::string& frame : answers(request)) all.push_back(std::move(frame));
  }
  return all;
}

// The frame as far as it goes, with a right length.
std::string Cut(const std::string& frame, size_t size) {
  // The kind of a frame is its byte 1 and the body starts at byte 4, so this keeps the kind and
  // the first `size` bytes of the body.
  return Frame(static_cast<uint8_t>(frame[1]), frame.substr(4, size));
}

// So that answers find requests, mostly of another kind.
void AskForEverything(TCommunitySession& session) {
  using enum TChannelRequestType;
  session.Ask(WM_TRADINGROOM_USER_REQUEST, UserRequest{5, TUserRequestType::urtFileHistory});
  session.Ask(WM_TRADINGROOM_CHANNEL_REQUEST, ChannelRequestRec{3, crtFileThumbnailDownload, 4, 0});
  session.Ask(WM_TRADINGROOM_CHANNEL_REQUEST, ChannelRequestRec{3, crtMessageReactionList, 4, 0});
  session.Ask(WM_TRADINGROOM_SEARCH_USER, SearchRequestRec{"key"});
  session.Ask(WM_USER_INFO_CHECKSUM, std::vector<TUserInfoChecksum>{{5, 1}});
  session.Ask(WM_TRADINGROOM_CHANNEL_MESSAGE_HISTORY,
              ChannelMessageHistoryRequest{.nChannelID = 3, .nRequestID = 3});
  session.Ask(WM_TRADINGROOM_CHANNEL_MESSAGE_CHECKSUM, ChannelMessageChecksumRequest{3, 0, 4});
  // The notices in NotificationAnswers speak of channel 3 too, so they meet a channel that was
  // asked for.
  const NotificationChannelIdentifier channel{7, 3};
  session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_REQUEST,
              NotificationChannelRequestRec{channel, crtPhotoDownload, 1, 0});
  session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_HISTORY, TNotificationHistoryRequest{channel, true});
  session.Ask(WM_SS_REQUEST_MEDIA_FILE, int64_t{42});
  session.Ask(WM_SS_REQUEST_SEARCH_STRATEGY, TStrategySearchQuery{});
  session.Ask(WM_SS_REQUEST_GALLERY_MEDIA, int64_t{42});
  session.Ask(WM_SS_REQUEST_CONTRACT, int64_t{42});
  session.Ask(WM_ALARM_OPERATION,
              TAlarmRequest{TAlarmRequestType::GetUserAlarms, TAlarmGetUserAlarmsData{1, 0}});
  session.Ask(WM_ALARM_OPERATION, TAlarmRequest{TAlarmRequestType::Remove, TAlarmRemoveData{2, 5}});
  session.Ask(WM_KESTRO_AI_SEND_INFERENCE_REQUEST, TKestroAIInferenceRequest{});
}

void SendDamagedFrames(TCommunitySession& session) {
  // A fixed seed gives the same damage in every run, so a failure can be repeated.
  std::mt19937 random(11);
  for (const int64_t request : {1, 2, 3, 4, -1}) {
    AskForEverything(session);
    std::string frames;
    for (const std::string& frame : AllAnswers(request)) {
      // Four bytes of head and one at the end are not body. A frame of 12 bytes has a body of 7
      // and gives eight cuts, from the empty body to the whole one.
      for (size_t size = 0; size + 5 <= frame.size(); ++size) frames += Cut(frame, size);
      for (int times = 0; times < 100; ++times) {
        std::string damaged = frame;
        // Alters up to two neighbouring bytes but not bytes 0 to 4 or the last one, so the frame
        // keeps its bounds, its kind and its first body byte. With 12 bytes, place runs from 5 to
        // 11: 9 alters bytes 9 and 10, 10 alters only itself, and 11 leaves the frame whole. Each
        // frame must be longer than 5 bytes, or the remainder would be taken by zero.
        const size_t place = 5 + random() % (frame.size() - 5);
        for (size_t at = place; at < std::min(place + 2, frame.size() - 1); ++at)
          damaged[at] = static_cast<char>(random());
        frames += damaged;
      }
    }
    // The round goes out as one string, so a reader that lost its place in one frame would misread
    // those behind it.
    session.Answer(frames);
  }
}

// Whatever a frame holds, only that frame is lost. (Run with the address sanitizer, this also finds reads
// past its end.)
void SurviveDamagedFrames(bool hasReceivers) {
  RunOnThread([=] {
    TCommunitySession session;
    struct TNotifications final : INotificationCenterManager {
      void ChannelInvalid(const NotificationChannelIdentifier&) override {}
      void NewMessage(const NotificationChannelIdentifier&, const NotificationMessageRec&) override {}
      void MessageChanged(const NotificationChannelIdentifier&, const NotificationMessageRec&) override {}
      void ChannelList(uint16_t, int64_t, std::vector<int64_t>) override {}
      void ChannelBasicInfo(const NotificationChannelBasicInfoRec&) override {}
      void ChannelCreateResult(const ChannelCreateResultRec&) override {}
      void ChannelHistory(TNotificationMessageHistory) override {}
      void FileDownloadResult(NotificationFileDownloadResultRec) override {}
    } notifications;
    std::optional<TChatReceiver> chat;
    if (hasReceivers) {
      chat.emplace(session.Window(), session.Thread());
      g_NotificationCenterManager = &notifications;
      g_MainWindowHandle = g_AlarmManager = g_KestroAIWindowHandle = session.Window();
    }
    SendDamagedFrames(session);
    // What comes behind them is read as ever.
    g_KestroAIWindowHandle = session.Window();
    constexpr int32_t kLast = 987'654;
    session.Answer(Assistant(1, B(1) + L(1) + I(kLast) + B(0) + B(3) + B(0) + B(0)));
    // Damaged frames may have left feedback responses of their own, so those with another
    // MessageID are dropped. If the closing one never comes, NextRecord records a failure and the
    // assertion ends the loop.
    while (session.NextRecord<TKestroAIFeedbackResponse>(WM_KESTRO_AI_FEEDBACK_RESPONSE).MessageID != kLast) {
      ASSERT_FALSE(testing::Test::HasFailure());
    }
    EXPECT_FALSE(session->Line().Ended());
    EXPECT_TRUE(session->Client().GetLogged());
    if (chat) chat->Leave();
    g_NotificationCenterManager = nullptr;
    g_MainWindowHandle = g_AlarmManager = g_KestroAIWindowHandle = 0;
  });
}
TEST(CommunityServices, SurviveDamagedFramesWithoutReceivers) { SurviveDamagedFrames(false); }
TEST(CommunityServices, SurviveDamagedFramesWithReceivers) { SurviveDamagedFrames(true); }

TEST(CommunityServices, ClearTheirTemporaryFolders) {
  // The flag says whether a file inside a subfolder of temp outlives the start. A file directly in
  // temp is expected to go for each of the three services.
  constexpr std::pair<const char*, bool> kFolders[] = {{"chat", false}, {"notify", true}, {"strategy", true}};
  const auto path = [](const char* service, const char* file) {
    return GetModuleFolder() + "database/" + service + "/temp/" + file;
  };
  for (const auto& [service, keepsFolders] : kFolders) {
    platform::CreateFolders(path(service, "folder"));
    for (const char* const file : {"file", "folder/file"}) platform::WriteWholeFile(path(service, file), "");
  }
  // Nothing is asked here: starting and ending a session is enough to clear the folders.
  RunOnThread([] { TCommunitySession session; });
  for (const auto& [service, keepsFolders] : kFolders) {
    EXPECT_FALSE(platform::FileExists(path(service, "file"))) << service;
    EXPECT_EQ(platform::FileExists(path(service, "folder/file")), keepsFolders) << service;
  }
}

TEST(CommunityServices, WorkWithoutAFolderOfTheirOwn) {
  const std::string folder = GetModuleFolder() + "database";
  const auto work = [] {
    TCommunitySession session;
    EXPECT_TRUE(session->Logged());
    session.Answer(OwnUser());
    EXPECT_EQ(session->Sent(22, 1).size(), 1u);
    session.Ask(WM_NOTIFICATIONCENTER_CHANNEL_REQUEST, NotificationChannelRequestRec{});
    EXPECT_EQ(session->Sent(23, 1).size(), 1u);
  };
  platform::WriteWholeFile(folder, "a file where the folder should be");
  RunOnThread(work);
  platform::DeleteFile(folder);
  // The target is relative to the folder of the link, so the link leads to itself and cannot be
  // resolved. The plain file had to be deleted first, as a link cannot be made over an existing
  // name.
  std::filesystem::create_symlink("database", folder);  // to itself
  RunOnThread(work);
  platform::DeleteFile(folder);
}

}  // namespace
}  // namespace kestro
