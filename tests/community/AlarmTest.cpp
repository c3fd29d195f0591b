/*
 * Plays the server for the alarm part of the community client. Requests posted as
 * WM_ALARM_OPERATION are compared byte by byte with the frames that go out, and frames given to
 * the session as answers must come back as window messages. Requests go out one at a time: the
 * next one waits until the one before is answered or its time is up. Several tests rest on that
 * order, on lists spread over many frames, and on what happens when the service or the connection
 * is gone.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "CommunitySession.h"
#include "OtherAnswers.h"
#include "community/AlarmProtocolDecoderU.h"

namespace kestro {
namespace {

using namespace test;

constexpr char kAlarm = 26;

// Makes the session's window the receiver of alarm messages for as long as the scene lives. The
// session is a member and goes after the destructor's body, so the handle is cleared first.
struct TScene {
  TScene() { g_AlarmManager = session.Window(); }
  ~TScene() { g_AlarmManager = 0; }
  void Ask(TAlarmRequestType type, TAlarmRequest::TData data) {
    session.Ask(WM_ALARM_OPERATION, TAlarmRequest{type, std::move(data)});
  }
  std::string Sent(size_t index) {
    const std::vector<std::string> frames = session->Sent(kAlarm, index + 1);
    // Gives a plain text when the frame has not come, so the comparison fails with a readable
    // message and nothing is read past the end.
    return frames.size() > index ? frames[index] : "nothing";
  }

  TCommunitySession session;
};

// Builds the head that all requests share, with the number and the kind in it. The tests use kind
// 2 for create, 3 for remove, 4 for update, 5 for a time alarm and 7 for the listing.
std::string Request(int32_t id, int kind, const std::string& fields) {
  return Frame(kAlarm, B(9) + I(id) + T("a@b.c") + B(22) + B(kind) + fields);
}

TEST(Alarms, AreWrittenFieldByField) {
  RunOnThread([] {
    TScene scene;
    TAssetAlarmDataRec alarm;
    alarm.nRequestID = 1;
    alarm.nServerAlarmID = 5;
    alarm.nLocalAlarmID = 77;
    // Given in small letters, but the frame must carry "PETR4".
    alarm.AssetID = {"petr4", 'B', 0};
    alarm.dTarget = 30.5;
    alarm.strMsg = "msg";
    alarm.AlarmStatus = TAlarmStatus::Enabled;
    alarm.atKestroAlarmType = TAlarmType::atNone;
    alarm.lstLines.emplace_back().fill('l');
    // Create and update share these fields. They differ in the part passed in: create adds a mark
    // and the local id 77, update adds nothing there and puts the server's id 5 in front instead.
    const auto body = [](const std::string& created) {
      return B('B') + T("PETR4") + D(30.5) + D(0) + B(0) + D(0) + T("msg") + T("") + I(0) + B(0) + I(-1) +
             D(0) + D(0) + B(1) + std::string(40, 'l') + B(0) + B(0) + I(0) + I(0) + created + B(0) + I(0) +
             I(0);
    };
    scene.Ask(TAlarmRequestType::Create, alarm);
    EXPECT_EQ(scene.Sent(0), Request(1, 2, body(B(1) + L(77))));
    alarm.nRequestID = 2;
    scene.Ask(TAlarmRequestType::Update, alarm);
    TTimeAlarmDataRec time;
    time.nRequestID = 3;
    time.dtTime = 0.5;
    scene.Ask(TAlarmRequestType::CreateTimeAlarm, time);
    scene.Ask(TAlarmRequestType::Remove, TAlarmRemoveData{4, 5});
    // The type asks for a removal but the content is of another kind. The requests posted before
    // it must still go out unharmed.
    scene.Ask(TAlarmRequestType::Remove, TAlarmPlainData{5});  // wrong data
    // Answers request 1, which lets request 2 go out. The 10 in it is the alarm limit that the
    // result reports.
    scene.session.Answer(Alarm(2, 1, L(5) + B(0) + I(10) + I(9) + T("")));
    EXPECT_EQ(scene.session.NextRecord<TAlarmOpResultRec>(WM_ALARM_OPERATION).nAlarmLimit, 10);
    EXPECT_EQ(scene.Sent(1), Request(2, 4, L(5) + B(1) + body("")));
    EXPECT_EQ(scene.Sent(2), Request(3, 5, D(0.5) + B(0) + T("") + T("") + I(0) + B(0) + I(0) + B(0) + L(0)))
        << "the one before has no answer in time";
    EXPECT_EQ(scene.Sent(3), Request(4, 3, L(5)));

    alarm.nRequestID = 6;
    // No answer is given for this request, so the result with number 6 has to come from the client
    // itself.
    alarm.lstLines.resize(200);
    scene.Ask(TAlarmRequestType::Create, alarm);
    EXPECT_EQ(scene.session.NextRecord<TAlarmOpResultRec>(WM_ALARM_OPERATION).nRequestID, 6);
  });
}

TEST(Alarms, AreListedOverSeveralFrames) {
  RunOnThread([] {
    TScene scene;
    // Tells the client that the service is there, to which it reacts by asking its window for a
    // resync.
    scene.session.Answer(Frame(17, B(9) + B(5)));
    scene.session.Next(WM_SEND_RESYNC_ALARMS);
    scene.Ask(TAlarmRequestType::GetUserAlarms, TAlarmGetUserAlarmsData{1, 0});
    EXPECT_EQ(scene.Sent(0), Request(1, 7, D(0)));
    // The listing is complete only with the last alarm, whose flag is true. Four alarms come in
    // three frames, but number 9 has an unknown kind and is passed over, so three are delivered in
    // one message.
    scene.session.Answer(UserAlarms(1, {PriceAlarm(1, false), L(9) + B(7) + "unknown"}) +
                         UserAlarms(1, {LineAlarm(2, false)}) + UserAlarms(1, {TimeAlarm(3, true)}) +
                         Alarm(7, 1, I(123)) + Alarm(2, 1, L(0) + B(20) + I(0) + I(0) + T("")));
    platform::Message message = scene.session.Next(WM_USER_ALARMS);
    EXPECT_EQ(message.lParam, 1) << "the whole history";
    const auto alarms = message.Take<std::vector<TUserAlarm>>();
    ASSERT_TRUE(alarms);
    ASSERT_EQ(alarms->size(), 3u);
    const auto& price = std::get<TAssetAlarmDataRec>(alarms->at(0));
    EXPECT_EQ(price.dVariation, 50);
    EXPECT_EQ(price.dtValidity, 0);
    EXPECT_EQ(price.atKestroAlarmType, TAlarmType::atNone);
    EXPECT_EQ(std::get<TAssetAlarmDataRec>(alarms->at(1)).lstLines.size(), 1u);
    EXPECT_TRUE(std::get<TTimeAlarmDataRec>(alarms->at(2)).bRepeat);
    scene.session.Next(WM_NO_SERVER_ALARMS);
    EXPECT_EQ(scene.session.Next(WM_ALARM_CHECKSUM).wParam, 123);
  });
}

// The flag for the last alarm lies in the middle of the fields. Every alarm made here has the same
// id, 5, and the listings still count each one.
std::string ListedAlarm(const std::string& message, bool last) {
  return Alarm(
      4, 1,
      L(5) + D(0.5) + B(1) + B(6) + B(1) + T(message) + B(last) + T("") + I(3) + B(0) + I(0) + B(1) + L(77));
}

// A lone byte E9 is not valid UTF-8, so that alarm gets the general text. An empty message is
// readable and stays empty.
TEST(Alarms, SayWhatAllSayWhenTheirMessageCannotBeRead) {
  RunOnThread([] {
    TScene scene;
    scene.session.Answer(ListedAlarm("", false) + ListedAlarm("\xE9", false) + ListedAlarm("é", true));
    const auto alarms = scene.session.NextRecord<std::vector<TTimeAlarmDataRec>>(WM_ALARM_GET_TIME);
    ASSERT_EQ(alarms.size(), 3u);
    EXPECT_EQ(alarms[0].strMsg, "");
    EXPECT_EQ(alarms[1].strMsg, "Alerta de rompimento. (Preço)");
    EXPECT_EQ(alarms[2].strMsg, "é");
  });
}

TEST(Alarms, KeepNoListingWithoutAnEnd) {
  RunOnThread([] {
    TScene scene;
    // So many alarms without an end must not be kept, or memory would grow as long as the server
    // goes on. After the ended one only that one is delivered.
    for (int count = 0; count < 10'000; ++count) scene.session.Answer(ListedAlarm("", false));
    scene.session.Answer(ListedAlarm("", true));
    EXPECT_EQ(scene.session.NextRecord<std::vector<TTimeAlarmDataRec>>(WM_ALARM_GET_TIME).size(), 1u);
  });
}

TEST(Alarms, SayWhenTheServiceStaysAway) {
  // Set before the session begins, so that its waiting is short.
  g_nCommunitySecond = 1;
  RunOnThread([] {
    TScene scene;
    scene.session.Answer(Frame(17, B(9) + B(3)));
    EXPECT_EQ(scene.session.NextRecord<TAlarmOpResultRec>(WM_ALARM_OPERATION).crResult,
              TAlarmResultCode::crErrorServiceUnavailable);
  });
}

TEST(Alarms, StillComeWhenTheServerIsNotReadyAtFirst) {
  RunOnThread([] {
    TScene scene;
    scene.Ask(TAlarmRequestType::GetUserAlarms, TAlarmGetUserAlarmsData{1, 0});
    // Waits until the request is out, since the answers below must find it pending.
    scene.Sent(0);
    // The first answer, with code 36, does not end the request. The listing behind it is still
    // taken as its result, as lParam 1 shows.
    scene.session.Answer(Alarm(2, 1, L(0) + B(36) + I(0) + I(0) + T("")) +
                         UserAlarms(1, {TimeAlarm(3, true)}));
    EXPECT_EQ(scene.session.Next(WM_USER_ALARMS).lParam, 1) << "as the answer to the whole history";
  });
}

// The time limit of the first request ends while there is no connection on which the second could go out.
TEST(Alarms, GoOnAfterALostConnection) {
  g_nCommunitySecond = 50;
  RunOnThread([] {
    // Shared with the server's callback, hence atomic, and declared before the session so that
    // they outlive it.
    std::atomic<bool> asked = false, dropped = false;
    TCommunitySession session([&](standin::Line& line, const std::string& frame) {
      constexpr char kLogin = 13;
      // Holds back the login after the drop, so the first request's time can run out while nothing
      // can be sent.
      if (frame[1] == kLogin && dropped) std::this_thread::sleep_for(std::chrono::milliseconds(300));
      // The order of the two tests matters: other frames must not set the mark, and exchange lets
      // only the first alarm frame through to the reset.
      if (frame[1] != kAlarm || dropped.exchange(true)) return;
      // The line is cut only when both requests have been posted, so the second one is surely
      // waiting.
      WaitFor([&] { return asked.load(); });
      line.Reset();
    });
    for (const int32_t id : {1, 2})
      session.Ask(WM_ALARM_OPERATION, TAlarmRequest{TAlarmRequestType::Remove, TAlarmRemoveData{id, id}});
    asked = true;
    ASSERT_TRUE(session->LogsInAgain());
    session.Ask(WM_ALARM_OPERATION, TAlarmRequest{TAlarmRequestType::Remove, TAlarmRemoveData{3, 3}});
    // Request 3 must arrive exactly once, neither lost behind the earlier two nor sent again.
    EXPECT_TRUE(
        WaitFor([&] { return std::ranges::count(session->Sent(kAlarm, 0), Request(3, 3, L(3))) == 1; }));
  });
}

TEST(Alarms, KeepTheTimeLimitOfARequestWhenAnotherEnds) {
  RunOnThread([] {
    TScene scene;
    for (const int32_t id : {1, 2, 3}) scene.Ask(TAlarmRequestType::Remove, TAlarmRemoveData{id, id});
    EXPECT_EQ(scene.Sent(1), Request(2, 3, L(2))) << "the first has no answer";
    // Request 2 is under way when the answer to 1 arrives. That answer must not take away the
    // limit of request 2, or request 3 would wait without end.
    scene.session.Answer(Alarm(2, 1, L(1) + B(0) + I(0) + I(0) + T("")));  // late
    EXPECT_EQ(scene.session.NextRecord<TAlarmOpResultRec>(WM_ALARM_OPERATION).nRequestID, 1);
    EXPECT_EQ(scene.Sent(2), Request(3, 3, L(3))) << "the second neither";
  });
}

}  // namespace
}  // namespace kestro
