/*
 * Drives a TReplayManager through the messages that a replay connection would post, and checks its
 * replays, its clock, its room and its controller. TScene supplies the thread's manager and a data
 * feed that records the names of requests without answering them, so the tests play the server
 * themselves. A replay usually goes through ReplayRequest, then Grant for its id, then Status to
 * make it active, then Act for the confirmed actions. The last tests check that lists and recent
 * agents survive from one object to the next.
 */
#include <gtest/gtest.h>

#include "assets/ReplayManagerU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/ReplayManagerHandle.h"
#include "support/IdleDataFeed.h"
#include "support/Support.h"

namespace kestro {
namespace {

using enum TReplayStatus;

const TAssetIdentifier kPetr{"PETR4", 'U', 0}, kPet{"PETR", 'U', 0}, kIbov{"IBOV", 'B', 0};
const TDateTime kDay = MakeDateTime(2024, 3, 15);

// The connector thread with a replay manager, and a data feed that writes down what is asked of the server.
struct TScene {
  struct TFeed final : test::TIdleDataFeed {
    std::vector<std::string> requests;
    void RequestFromLumeran(const TServerRequest& request, TLumeranCall) override {
      requests.emplace_back(request.strName);
    }
  } feed;
  std::unique_ptr<TReplayManager> manager;

  // The feed is in place before the manager is made and is withdrawn after the manager is gone, so
  // the manager never outlives it.
  TScene() {
    g_DataFeeder = &feed;
    manager = std::make_unique<TReplayManager>();
    LogIn(true);
  }
  ~TScene() {
    manager.reset();
    g_DataFeeder = nullptr;
  }

  void LogIn(bool logged) {
    static_cast<IServerConnectionNotifiable&>(*manager).ServerConnectionChange(
        logged ? TConnectionState::csConnectedLogged : TConnectionState::csDisconnected, 0,
        BrevantiServiceType::Replay);
  }

  // As the replay connection posts its results.
  template <class T>
  void Receive(uint32_t message, T record) {
    // Posted messages are handled in order. The room list sent behind the record has one row more
    // than the last one, so once the manager shows that many rooms, the record has been dealt with
    // too. An earlier list cannot be mistaken for it.
    SafePostMessage(g_ReplayManagerHandle, message, std::make_unique<T>(std::move(record)));
    SafePostMessage(g_ReplayManagerHandle, WM_REPLAY_ROOM_LIST_RESULT,
                    std::make_unique<std::vector<ReplayRoomListItem>>(++m_nPosted));
    ASSERT_TRUE(test::WaitFor([&] { return manager->Room().lstRooms.size() == m_nPosted; }));
  }
  void Grant(const TAssetIdentifier& asset, int32_t id) {
    // The server's name for a replay is the ticker with the id behind it, as "PETR4+7". The
    // manager has to find the waiting request from that.
    Receive(WM_REPLAY_REQUEST_RESULT,
            ReplayRequestResultRec{{asset.strTicker + "+" + std::to_string(id), 'U', 0}, id, true, ""});
  }
  void Status(int32_t id, TReplayStatus status, TDateTime start = 0) {
    Receive(WM_REPLAY_STATUS_RESULT, ReplayStatusResultRec{'U', id, status, 0, 1, start});
  }
  void Act(int32_t id, TReplayAction action, int32_t speed = 1) {
    ReplayActionRequestResultRec result;
    result.nReplayID = id;
    result.bResult = true;
    result.Action = action;
    result.nSpeed = speed;
    Receive(WM_REPLAY_ACTION_RESULT, result);
  }

 private:
  size_t m_nPosted = 0;
};

TEST(ReplayManager, FollowsAReplayFromItsRequestToItsEnd) {
  test::RunOnThread([] {
    TScene scene;
    TReplayManager& manager = *scene.manager;
    const TDateTime start = kDay + 10.0 / 24;
    manager.ReplayRequest(kPetr, kIbov, kDay);
    manager.ReplayRequest(kPet, kIbov, kDay);  // begins like the other
    EXPECT_EQ(scene.feed.requests, (std::vector<std::string>{"ReplayRequest", "ReplayRequest"}));
    // Answered in the reverse order, so taking the oldest request would be wrong. Comparing
    // beginnings would be wrong as well, as "PETR4+7" also begins with "PETR".
    scene.Grant(kPet, 8);
    scene.Grant(kPetr, 7);
    ASSERT_TRUE(manager.GetReplay(7) && manager.GetReplay(8));
    EXPECT_EQ(manager.GetReplay(7)->TranslatedAssetID, kPetr);
    EXPECT_EQ(manager.GetReplay(8)->TranslatedAssetID, kPet);
    // Being granted is not enough; a replay counts as active once a status has come for it.
    EXPECT_FALSE(manager.HasActiveReplay());

    scene.Status(7, resOk, start);
    EXPECT_TRUE(manager.HasActiveReplay(kPetr, false));
    // IBOV was the second asset of the request for PETR4, and is found when the last argument is
    // true.
    EXPECT_TRUE(manager.HasActiveReplay(kIbov, true));
    EXPECT_FALSE(manager.HasActiveReplay(kPet, false));
    EXPECT_EQ(manager.GetReplayDate(kPetr), start);
    EXPECT_EQ(manager.ReplayClock(), start);

    scene.Act(7, TReplayAction::repPlay);
    const TDateTime playing = manager.ReplayClock();
    // While playing, the clock moves on without further messages; after the pause two readings are
    // equal.
    EXPECT_TRUE(test::WaitFor([&] { return manager.ReplayClock() > playing; }));
    EXPECT_TRUE(GetReplayClock().bIsPlaying);
    scene.Act(7, TReplayAction::repPause);
    const TDateTime paused = manager.ReplayClock();
    EXPECT_GT(paused, start);
    EXPECT_EQ(manager.ReplayClock(), paused);
    EXPECT_FALSE(GetReplayClock().bIsPlaying);

    std::string message;
    EXPECT_TRUE(manager.ReplayAction(7, TReplayAction::repStop, 1, 0, message));
    // Asking for the stop is enough to make the replay inactive. Once the server has confirmed it,
    // the entry is gone as well, and replay 8 remains.
    EXPECT_FALSE(manager.HasActiveReplay());
    scene.Act(7, TReplayAction::repStop);
    EXPECT_FALSE(manager.GetReplay(7));
    EXPECT_TRUE(manager.GetReplay(8));
  });
}

TEST(ReplayManager, SaysWhyItDoesNothing) {
  test::RunOnThread([] {
    TScene scene;
    std::string message;
    EXPECT_FALSE(scene.manager->ReplayAction(-1, TReplayAction::repPlay, 1, 0, message));
    EXPECT_FALSE(message.empty());
    scene.manager->ReplayRequest(kPetr, kIbov, kDay);
    scene.Grant(kPetr, 7);
    scene.LogIn(false);
    EXPECT_FALSE(scene.manager->ReplayAction(7, TReplayAction::repStop, 1, 0, message))
        << "nobody would hear it";
    // A refused stop must leave no trace. Had the manager marked the replay as stopping, this
    // status would not show it as active.
    scene.Status(7, resOk, kDay);
    EXPECT_TRUE(scene.manager->HasActiveReplay()) << "so it has not ended";
    scene.LogIn(true);
    EXPECT_TRUE(scene.manager->ReplayAction(7, TReplayAction::repStop, 1, 0, message));
  });
}

TEST(ReplayManager, ARequestThatIsNotAnsweredEndsNoOtherReplay) {
  test::RunOnThread([] {
    TScene scene;
    scene.manager->ReplayRequest(kPetr, kIbov, kDay);
    scene.Grant(kPetr, 7);
    scene.Status(7, resOk, kDay);
    scene.manager->ReplayRequest(kPet, kIbov, kDay);
    // Stands for the timer running out on the request for PETR. PETR4, whose ticker begins the
    // same way and which was answered, must keep its replay.
    scene.Receive(WM_REPLAY_REQUEST_TIMER, 0);
    EXPECT_TRUE(scene.manager->HasActiveReplay(kPetr, false));
    EXPECT_FALSE(scene.manager->GetReplayDate(kPet));
  });
}

// Of a replay that stands still, whose clock trades set only when they are far from it.
TEST(ReplayManager, TakesItsTimeFromTradesWhenItHasGoneAstray) {
  // Ahead of the clock the limit lies between 300 and 600 ms, behind it between 900 and 1200 ms. A
  // trade a whole day away is ignored, however far that is from the clock.
  constexpr struct {
    int milliseconds;
    bool taken;
  } kCases[] = {{300, false}, {600, true}, {-900, false}, {-1200, true}, {-86'400'000, false}};
  test::RunOnThread([&] {
    const TDateTime noon = kDay + 0.5;
    for (const auto& [milliseconds, taken] : kCases) {
      // A new scene for each case, since a trade that is taken moves the clock for good.
      TScene scene;
      scene.manager->ReplayRequest(kPetr, kIbov, kDay);
      scene.Grant(kPetr, 7);
      scene.Status(7, resOk, kDay + 0.4);
      // The pause brings the clock to noon, and there it stays unless a trade moves it.
      scene.Status(7, resPaused, noon);
      const TDateTime trade = noon + milliseconds / 86'400'000.0;
      scene.manager->NewReplaySignal(trade);
      EXPECT_EQ(scene.manager->ReplayClock(), taken ? trade : noon) << milliseconds;
    }
  });
}

ReplayRoomAssetItem RoomAsset(const std::string& ticker, int32_t id) {
  ReplayRoomAssetItem item;
  item.TranslatedAssetID = item.RefAssetID = {ticker, 'U', 0};
  item.OriginalAssetID = {ticker + "+" + std::to_string(id), 'U', 0};
  item.nReplayID = id;
  item.dtReplayDate = kDay;
  item.bActive = true;
  item.Status = resPlaying;
  return item;
}

TEST(ReplayManager, AGuestOfARoomHasTheReplaysOfTheRoom) {
  test::RunOnThread([] {
    TScene scene;
    TLumeranManager translations(nullptr);
    g_LumeranManager = &translations;
    const TAssetIdentifier vale{"VALE3", 'U', 0};
    scene.Receive(WM_REPLAY_ROOM_REQUEST_RESULT, ReplayRoomRequestResultRec{"room", true, ""});
    scene.Receive(WM_REPLAY_ROOM_ASSET_LIST_RESULT,
                  std::vector<ReplayRoomAssetItem>{RoomAsset("PETR4", 1), RoomAsset("VALE3", 2)});
    EXPECT_TRUE(scene.manager->HasActiveReplay(kPetr, false));
    EXPECT_EQ(translations.DeTranslateAssetID(vale).strTicker, "VALE3+2");

    // A list gives the full contents of the room, not a change to them: PETR4 is missing, so its
    // replay and its translation both go, and its name translates to itself again.
    scene.Receive(WM_REPLAY_ROOM_ASSET_LIST_RESULT, std::vector<ReplayRoomAssetItem>{RoomAsset("VALE3", 2)});
    EXPECT_FALSE(scene.manager->GetReplay(1)) << "the room has dropped its first asset";
    EXPECT_TRUE(scene.manager->GetReplay(2));
    EXPECT_EQ(translations.DeTranslateAssetID(kPetr), kPetr);

    scene.Receive(WM_REPLAY_ROOM_ACTION_RESULT,
                  ReplayRoomActionResultRec{"room", TReplayRoomAction::ExitRoom, true, ""});
    EXPECT_FALSE(scene.manager->HasActiveReplay());
    // The translations are destroyed before the scene, whose manager is still to be taken down, so
    // the global must not point at them any longer.
    g_LumeranManager = nullptr;
  });
}

TEST(ReplayController, SetsItsClockByTheSpeed) {
  // A positive speed divides 800 ms: 800 / 10 = 80. A negative one stands for tenths below 1, so
  // -1 is 0.9 and gives 800 / 0.9 = 889. At -5 the result would be 1600, but 1500 is the longest
  // interval, which speed 0 has too.
  constexpr struct {
    int32_t speed;
    uint32_t interval;
    std::string_view text;
  } kCases[] = {{1, 800, "1"},    {2, 400, "2"},     {10, 80, "10"},
                {-1, 889, "0,9"}, {-5, 1500, "0,5"}, {0, 1500, "0"}};
  test::RunOnThread([&] {
    TScene scene;
    scene.manager->ReplayRequest(kPetr, kIbov, kDay);
    scene.Grant(kPetr, 7);
    const TReplayController& controller = scene.manager->Controller();
    for (const auto& [speed, interval, text] : kCases) {
      scene.Act(7, TReplayAction::repForward, speed);
      EXPECT_EQ(controller.Clock().Interval(), interval);
      EXPECT_EQ(controller.GetSpeedString(), text);
      EXPECT_TRUE(controller.Clock().Enabled());
    }
    scene.Act(7, TReplayAction::repPause);
    EXPECT_FALSE(controller.Clock().Enabled());
    scene.Receive(WM_REPLAY_AVAILABLE_RESULT, DaysRequestResultRec{.nResult = 0b0110});
    // Results are combined by what they share: 0110 and 0011 leave 0010.
    scene.Receive(WM_REPLAY_AVAILABLE_RESULT, DaysRequestResultRec{.nResult = 0b0011});
    EXPECT_EQ(controller.Availability(), 0b0010);
  });
}

TEST(ReplayLists, AreThereAgainAtTheNextStart) {
  {
    // The inner scope matters, as the first object must be gone before the second one reads what
    // was kept. The name loses its outer spaces on the way, and the assets keep their order.
    TReplayLists lists;
    lists.MultipleAssets()["  Minhas ações "] = {.bDefault = true, .lstList = {kPetr, kIbov}};
  }
  TReplayLists lists;
  ASSERT_EQ(lists.MultipleAssets().size(), 1u);
  const auto& [name, list] = *lists.MultipleAssets().begin();
  EXPECT_EQ(name, "Minhas ações");
  EXPECT_TRUE(list.bDefault);
  EXPECT_EQ(list.lstList, (std::vector<TAssetIdentifier>{kPetr, kIbov}));
}

TEST(ReplayRecentAgents, KeepsTheLastFive) {
  {
    TReplayRecentAgents agents;
    // Six agents push out 1, the oldest. Choosing 3 again moves it to the front instead of listing
    // it twice, and -1 is not taken.
    for (const int32_t agent : {1, 2, 3, 4, 5, 6, 3, -1}) agents.SetSelectedAgent(agent);
  }
  EXPECT_EQ(TReplayRecentAgents().RecentAgents(), (std::vector<int32_t>{3, 6, 5, 4, 2}));
}

}  // namespace
}  // namespace kestro
