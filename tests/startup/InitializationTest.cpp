/*
 * Starts and ends the whole program in a test scene and checks what startup, login and shutdown do
 * to managers, threads, settings and files. Most cases build a scene inside RunOnThread, let it
 * log in where that matters, and look at the result during the run or after the scene is gone. The
 * manager table, the registry and the files are shared state that outlives a scene, so some tests
 * put back what they changed. Others call one startup step directly, without a scene, on settings
 * or files they have just prepared.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <stdexcept>
#include <thread>

#include "assets/AssetU.h"
#include "assets/DataU.h"
#include "core/RegistryUtilsU.h"
#include "dataload/IDataLoader.h"
#include "pages/DataSerieFolderU.h"
#include "platform/Files.h"
#include "series/DataSerieUtilsU.h"
#include "startup/InstallationU.h"
#include "startup/Managers.h"
#include "startup/Scene.h"

namespace kestro {
namespace {

using namespace std::chrono_literals;
using test::RunOnThread;
using test::TScene;

void Fail() { throw std::runtime_error("failed"); }

// Other functions in place of those of some managers, as long as this lives.
class TReplacedManagers {
 public:
  // Takes plain function pointers, so a lambda passed here can capture nothing. A name that
  // matches no manager leaves the count short and fails the test, instead of quietly replacing
  // nothing.
  TReplacedManagers(std::initializer_list<std::string_view> names, void (*create)(), void (*stop)(),
                    void (*destroy)()) {
    for (TManager& manager : Managers()) {
      if (std::ranges::find(names, manager.strName) == names.end()) continue;
      manager.Create = create;
      manager.Stop = stop;
      manager.Destroy = destroy;
      ++m_nFound;
    }
    EXPECT_EQ(m_nFound, names.size());
  }
  // Puts the saved entries back by position, which needs the table to keep its size and order in
  // the meantime.
  ~TReplacedManagers() { std::ranges::copy(m_Managers, Managers().begin()); }

 private:
  // Members are initialized before the constructor's body runs, so this copy still holds the
  // original functions.
  const std::vector<TManager> m_Managers{Managers().begin(), Managers().end()};
  size_t m_nFound = 0;
};

// The three managers throw on creating, stopping and destroying alike, yet the login has to
// succeed and the data feeder has to be gone afterwards.
TEST(Initialization, AStepThatFailsKeepsNoneOfTheOthersFromRunning) {
  const TReplacedManagers replaced({"FilesManager", "AgentManager", "DataLoader"}, Fail, Fail, Fail);
  RunOnThread([] {
    TScene scene;
    EXPECT_TRUE(scene.LogsInEverywhere());
  });
  EXPECT_EQ(g_DataFeeder, nullptr);
}

TEST(Initialization, AllThreadsEndBeforeAnyManagerGoes) {
  // Static, because the lambdas below can't capture and still have to reach it.
  static std::string order;
  const TReplacedManagers replaced(
      {"AgentManager", "TickerInfoRepo", "AdjustManager"}, [] {}, [] { order += 's'; }, [] { order += 'd'; });
  RunOnThread([] { TScene scene; });
  // Destroy runs even for managers that were never created, so it has to cope with that; Stop
  // doesn't run for them.
  EXPECT_EQ(order, "ddd") << "no login has made them";
  order.clear();
  RunOnThread([] {
    TScene scene;
    EXPECT_TRUE(scene.LogsInEverywhere());
  });
  // Each s stands before the first d: the three are stopped before one of them is destroyed.
  EXPECT_EQ(order, "sssddd");
}

TEST(Initialization, EndsInTimeWhateverIsUnderWay) {
  enum { kBeforeTheLogin, kDuringTheLogin, kUnderRequests };
  for (const int moment : {kBeforeTheLogin, kDuringTheLogin, kUnderRequests}) {
    RunOnThread([&] {
      // Counted before the scene exists, as the number to which the threads must fall back.
      const size_t threads = test::CountThreads();
      auto scene = std::make_unique<TScene>();
      if (moment == kDuringTheLogin) scene->Login();
      if (moment == kUnderRequests) {
        ASSERT_TRUE(scene->LogsInEverywhere());
      }
      std::atomic<bool> done{false};
      std::thread host;
      if (moment == kUnderRequests) {
        // The feed is looked up on this thread, so the host thread never touches the scene pointer
        // that is reset later. The exchange runs from A to Z and starts over until done is set.
        host = std::thread([&, &feed = scene->Feed()] {
          for (uint8_t exchange = 'A'; !done; exchange = exchange == 'Z' ? 'A' : exchange + 1) {
            feed.RequestFromLumeran({.strName = "SubscribeBook", .nExchange = exchange},
                                    [](TCustomLumeranClient& client) { client.ConfigureProxy(); });
          }
        });
      }
      const auto start = std::chrono::steady_clock::now();
      // The feed ends while requests still pour in, which is the point of this case. The host
      // thread must be joined before the scene goes, because it holds a reference to the feed.
      if (host.joinable()) {
        scene->Feed().Release();
        scene->Feed().WaitFor();
        done = true;
        host.join();
      }
      scene.reset();
      EXPECT_LT(std::chrono::steady_clock::now() - start, 2s) << moment;
      // Threads may take a moment to disappear, so the count is polled rather than read once.
      EXPECT_TRUE(test::WaitFor([&] { return test::CountThreads() <= threads; })) << moment;
    });
  }
}

TEST(Initialization, KnowsWhetherThePreviousRunEnded) {
  const std::string& key = RegistryPaths().strMainFormKey;
  RunOnThread([&] {
    {
      // The flag is set while a run lasts and cleared at its end, so a run that breaks off leaves
      // it set for the next one. The inner block ends the scene before the second read.
      TScene scene;
      EXPECT_TRUE(RegReadBoolDefault(key, "CloseCrash", false));
    }
    EXPECT_FALSE(RegReadBoolDefault(key, "CloseCrash", false));
  });
}

TEST(Initialization, TakesAnInstallationForNewUntilSomebodyHasLoggedIn) {
  // VerifyInstall works out the answer anew from the stored settings, and IsNewInstallation then
  // reports it.
  const auto isNew = [] {
    VerifyInstall();
    return IsNewInstallation();
  };
  EXPECT_TRUE(isNew());
  RunOnThread([] { TScene scene; });
  RunOnThread([&] {
    TScene scene;
    EXPECT_TRUE(IsNewInstallation()) << "a run without a login tells nothing";
    ASSERT_TRUE(scene.LogsInEverywhere());
    EXPECT_TRUE(IsNewInstallation()) << "until it ends";
  });
  const std::string& base = RegistryPaths().strBaseKey;
  EXPECT_EQ(RegReadDoubleDefault(base, "FirstLoginDate", 0), CurrentDate());
  EXPECT_FALSE(isNew());
  // Without the login count, the stored risk limit alone must show that the installation has been
  // used.
  DeleteRegistryValue(base, "LoginCount");
  RegWriteBoolPath(RegistryPaths().strRoteamentoKey + "ControlRisk\\1", "BlockLossPosition", true);
  EXPECT_FALSE(isNew()) << "somebody has settled limits";

  // Settings of earlier runs that can't be read, then those in their place.
  platform::WriteWholeFile(GetModuleFolder() + "Registry.json", "{");
  EXPECT_FALSE(isNew());
  EXPECT_FALSE(RegistryEntryExists(base, "LoginCount"));
  EXPECT_FALSE(isNew());
}

TEST(Initialization, LoadsSeriesAnewThatFailedInTheLastRun) {
  // Writes a small file into the asset's folder and returns its path. Without a name it gets that
  // of a daily series, with one it stands for something else kept in the same folder.
  const auto file = [](std::string_view ticker, std::string_view name = "") {
    const TDataSerieIdentifier days{{std::string(ticker), 'B', 0}, TDataSerieLevel::Day, 1, 1};
    const std::string folder = GetSerieFolder(days.AssetID);
    const std::string path =
        folder + (name.empty() ? BuildDataSerieFileName(days, 45'000) : std::string(name));
    platform::CreateFolders(folder);
    platform::WriteWholeFile(path, "bars");
    return path;
  };
  const std::string failed = file("PETR4"), sound = file("VALE3"), drawn = file("PETR4", "studies");
  WriteCorruptTicker(TAssetIdentifier{"PETR4", 'B', 0}.ToString());
  ClearCorruptTickers();
  EXPECT_FALSE(platform::FileExists(failed));
  EXPECT_TRUE(platform::FileExists(sound));
  EXPECT_TRUE(platform::FileExists(drawn)) << "the user's own";
  // The first clearing used up the mark on the ticker, so the same file written again must survive
  // the second.
  file("PETR4");
  ClearCorruptTickers();
  EXPECT_TRUE(platform::FileExists(failed)) << "once";
}

// For programs that draw charts.
TEST(Initialization, StoresStudiesAnewOnceAndReadsThemAfterTheLogin) {
  const TAssetIdentifier selic{"SELIC", 'E', 0};
  const std::string file = GetSerieFolder(selic) + "studies";
  // Set back at the end of the test. A failed ASSERT only leaves the lambda, so that line is still
  // reached.
  g_bAllowAssetData = true;
  RunOnThread([&] {
    TScene scene;
    ASSERT_TRUE(scene.LogsInEverywhere());
    TAssetStudies& studies = g_DataLoader.load()->GetAsset(selic, "test")->Data()->Studies();
    studies.AddStudy({1}, false);
    DeleteAlarmsReferences();
    EXPECT_FALSE(platform::FileExists(file)) << "the login has done that";
    // Clearing the mark lets the step run again, and this time it writes the file with the first
    // study.
    RegWriteBoolPath(RegistryPaths().strBaseKey, "DeletedAlarmsReferences", false);
    DeleteAlarmsReferences();
    EXPECT_TRUE(platform::FileExists(file));
    // A separate object adds a second study to the file. The loaded asset learns of it only
    // through RefreshStudyList, which brings its count from 1 to 2.
    TAssetStudies(file).AddStudy({2}, true);
    for (const TManager& step : Managers()) {
      if (step.strName == "RefreshStudyList") step.Create();
    }
    EXPECT_EQ(studies.Studies().size(), 2u);
  });
  g_bAllowAssetData = false;
}

// Layouts get consecutive two-digit numbers from 00 in their old order, and a repeated name gets a
// suffix. With 01A, 02A and 03A the second becomes 01A_1 and the third 02A_2. In the third case
// 00B has to become 01B while another layout still has that name, so neither may overwrite the
// other.
TEST(Initialization, NumbersLayoutsAnewAndLosesNone) {
  const struct {
    std::vector<std::string> before, after;
  } cases[] = {
      {{"03Alpha", "07Beta", "09Gamma"}, {"00Alpha", "01Beta", "02Gamma"}},
      {{"00Main", "05Main"}, {"00Main", "01Main_1"}},
      {{"00A", "00B", "01B"}, {"00A", "01B", "02B_1"}},
      {{"01A", "02A", "03A"}, {"00A", "01A_1", "02A_2"}},
      {{"Plain"}, {"00Plain"}},
  };
  const RegistryKey key(RegistryPaths().strLayoutGraphicKey);
  for (const auto& [before, after] : cases) {
    // Each layout stores its old name, which shows after the renaming whether its content moved
    // along with it.
    for (const std::string& name : before) key.Subkey(name).Write("Was", {.data = name});
    OrganizeLayouts();
    OrganizeLayouts();  // changes nothing more
    EXPECT_EQ(key.Subkeys(), after);
    for (size_t index = 0; index < after.size(); ++index) {
      EXPECT_EQ(key.Subkey(after[index]).Read("Was")->data, before[index]);
    }
    // The next case has to start with no layouts.
    key.Delete();
  }
}

}  // namespace
}  // namespace kestro
