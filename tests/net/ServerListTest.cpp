#include <gtest/gtest.h>

#include <map>

#include "core/BufferUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "net/ServerListManagerU.h"

namespace kestro {
namespace {

constexpr BrevantiServiceType kInfo = BrevantiServiceType::Info;

// Replaces the list of the service, as when the Info server has sent a new one.
TServerListManager Manager(BrevantiServiceType service, const std::string& text,
                           TServerExchangeRec filter = {}) {
  EncryptStringToFile(TServerListManager::GetServerFilePath(service, TConnectionMode::cmDefault), text);
  TServerListManager::ChangeConnectionType();
  return TServerListManager(service, TConnectionMode::cmDefault, -1, filter);
}

TEST(ServerList, DrawsByWeightAmongTheOpenPriorities) {
  TServerListManager manager = Manager(kInfo,
                                       "//01/01/2024 00:00:00.000\r\n"
                                       "0:1.1.1.1:one:1:00:00:00:23:59:59:0:0:1:1\r\n"
                                       "0:2.2.2.2:two:2:00:00:00:23:59:59:0:0:1:3\r\n"
                                       "5:3.3.3.3:three:3:00:00:00:23:59:59:0:0:1:4\r\n");
  std::mt19937_64 random(1);
  const auto shares = [&] {
    constexpr int kDraws = 100'000;
    std::map<std::string, double> drawn;
    std::uniform_int_distribution<int64_t> weight(1, manager.SumWeight());
    for (int draw = 0; draw < kDraws; ++draw) {
      drawn[manager.GetItemPortByIndex(manager.FindIndexByWeight(weight(random), random))] += 1.0 / kDraws;
    }
    return drawn;
  };
  EXPECT_EQ(manager.Count(), 2);
  auto drawn = shares();
  EXPECT_NEAR(drawn["1"], 0.25, 0.01);
  EXPECT_NEAR(drawn["2"], 0.75, 0.01);

  EXPECT_TRUE(manager.IncreasePriority());
  EXPECT_FALSE(manager.IncreasePriority());
  drawn = shares();
  EXPECT_NEAR(drawn["1"], 0.125, 0.01);
  EXPECT_NEAR(drawn["3"], 0.5, 0.01);
  EXPECT_EQ(manager.GetItemByIndex(0), "one");
  EXPECT_EQ(manager.GetItemByIndex(1), "1.1.1.1");
}

TEST(ServerList, ReadsWhatALineLeavesOut) {
  const TServerListManager manager = Manager(kInfo,
                                             "//01/01/2024 00:00:00.000\n"
                                             "10.0.0.1:host:x\n"
                                             "bad line\n"
                                             "10.0.0.2:other:77:09:00:00:18:00:00:-3:0:2:0:66,1,0;70,x,0\n"
                                             "10.0.0.3:weekdays:78:09:00:00:18:00:00:-3:0:2:5\n");
  ASSERT_EQ(manager.Count(), 2) << "lines that cannot be read are skipped";
  EXPECT_EQ(manager.GetItemPortByIndex(0), "9547") << "the service's port";
  EXPECT_EQ(manager.Version().dtVersion, 0) << "and the list counts as unversioned";
  const TDateTime wednesday = MakeDateTime(2024, 3, 13), saturday = MakeDateTime(2024, 3, 16);
  EXPECT_TRUE(manager.IsServerOnline(2, wednesday + 0.5));
  EXPECT_FALSE(manager.IsServerOnline(2, wednesday + 0.8));
  EXPECT_FALSE(manager.IsServerOnline(2, saturday + 0.5));
  EXPECT_FALSE(manager.IsServerOnline(4, wednesday + 0.5)) << "no such server";
  EXPECT_FALSE(manager.IsServerOnline(-1));
}

TEST(ServerList, BringsImpossibleTimesIntoTheDay) {
  const TServerListManager manager = Manager(kInfo,
                                             "//01/01/2024 00:00:00.000\n"
                                             "10.0.0.1:h:1:-9:-9:-9:2147483647:99:99:2147483647:-7:1:1\n"
                                             "10.0.0.2:h:2:0:0:0:23:59:59:-2147483648:2147483647:1:1\n");
  for (const int server : {0, 2}) {
    EXPECT_TRUE(manager.IsServerOnline(server, MakeDateTime(2024, 3, 13, 12)));
    EXPECT_TRUE(manager.IsServerOnline(server));
  }
}

TEST(ServerList, KeepsToTheExchangeOfAMarketDataClient) {
  const std::string text =
      "//01/01/2024 00:00:00.000,br\n"
      "0:1.1.1.1:b:1:00:00:00:23:59:59:0:0:1:1:66,1,0\n"
      "0:2.2.2.2:f:2:00:00:00:23:59:59:0:0:1:1:70,1,0\n"
      "0:3.3.3.3:all:3\n";
  const TServerListManager manager = Manager(BrevantiServiceType::Lumeran, text, {66, 1, 0});
  EXPECT_EQ(manager.Count(), 2);
  EXPECT_EQ(manager.Version().strMultiRegionID, "br");
  EXPECT_TRUE(TServerListManager::GetServerList(BrevantiServiceType::Lumeran, {})->arExchanges.empty());
}

TEST(ServerList, IsNotGivenUpForABuiltInOneWithoutServers) {
  TServerListManager manager = Manager(kInfo, "//01/01/2024 00:00:00.000\n0:1.1.1.1:one:1\n");
  manager.ResetToDefault();  // as a client does that cannot connect for long
  EXPECT_EQ(manager.Count(), 1);
}

TEST(ServerList, WithoutServersThereIsNothingToDraw) {
  const TServerListManager manager = Manager(kInfo, "");
  std::mt19937_64 random;
  EXPECT_EQ(manager.Count(), 0);
  EXPECT_EQ(manager.SumWeight(), 0);
  EXPECT_LT(manager.FindIndexByWeight(1, random), 0);
  EXPECT_EQ(manager.GetItemByIndex(0), "");
}

TEST(ServerVersion, ReadsTheFirstLineOfAFile) {
  constexpr struct {
    std::string_view line, region;
    bool valid;
  } kCases[] = {
      {"//05/03/2024 14:07:09.250,br", "br", true}, {"\xEF\xBB\xBF//05/03/2024 14:07:09.250\r\n", "", true},
      {"//5/3/2024 14:07:09.250", "", false},       {"//05/13/2024 14:07:09.250", "", false},
      {"//05/03/2024 14:07:09", "", false},         {"1.1.1.1:host:1", "", false}};
  for (const auto& [line, region, valid] : kCases) {
    TServerVersion version;
    EXPECT_EQ(TServerVersion::TryParse(line, version), valid) << line;
    EXPECT_EQ(version.strMultiRegionID, region);
    EXPECT_EQ(version.dtVersion, valid ? MakeDateTime(2024, 3, 5, 14, 7, 9, 250) : 0) << line;
  }
}

TEST(ServerExchanges, AnEmptyListMeansEveryExchange) {
  const TServerExchanges none, some{{66, 1, 0}, {70, 2, 0}};
  EXPECT_TRUE(ContainsServerExchangeRec(none, {1, 2, 3}));
  EXPECT_FALSE(IntersectsServerExchanges(some, none));
  EXPECT_EQ(FindServerExchange(some, 88), (TServerExchangeRec{88, 1, 0}));
  EXPECT_TRUE(IsServerExchangeFeedType2(some, 70));
  TServerExchanges all;
  AddServerExchanges(all, some);
  EXPECT_TRUE(all.empty());
  EXPECT_EQ(ServerExchangesToStr(some), "B,1,0;F,2,0");
  EXPECT_EQ(TServerExchangeHash()({66, 1, 0}), 4325632u);
}

}  // namespace
}  // namespace kestro
