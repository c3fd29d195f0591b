/*
 * Checks that the algorithm settings go into the registry and come back from it. The first test
 * changes settings through one manager, lets it go out of scope and reads them with a second,
 * counting on the way how often listeners are told. The second plants damaged values before the
 * manager exists, so that its constructor has to cope with them. Key and Stored look at the
 * registry directly, past the manager.
 */
#include <gtest/gtest.h>

#include "algo/AlgoritmosConfigManagerU.h"
#include "core/RegistryUtilsU.h"
#include "support/Support.h"

namespace kestro {
namespace {

using platform::RegistryValue;
using test::RunOnThread;

RegistryKey Key(std::string_view subkey = {}) {
  return RegistryKey(RegistryPaths().strAlgoritmosKey).Subkey(subkey);
}
// Gives "none" for a missing value, so that it can be told from one that is stored empty.
std::string Stored(std::string_view subkey, std::string_view name) {
  const auto value = Key(subkey).Read(name);
  return value ? value->data : "none";
}

struct TListener final : IAlgoConfigNotifiable {
  void AlgoConfigChanged() override {
    ++calls;
    if (throws) throw std::runtime_error("no");
  }
  int calls = 0;
  bool throws = false;
};

TEST(AlgoritmosConfig, KeepsWhatTheUserSets) {
  RunOnThread([] {
    TListener first, broken, last;
    broken.throws = true;
    {
      TAlgoritmosConfigManager config;
      EXPECT_EQ(Stored("", "DecimalDigits"), "4");
      EXPECT_EQ(Stored("Colors", "SentTask_Color"), "536870912");
      EXPECT_EQ(Stored("", "FastBEEndTime").size(), 8u);
      // Construction creates the subkey without values; they are there by the end of the block,
      // after SetDefault.
      EXPECT_TRUE(Key("Corvath").Exists());
      EXPECT_TRUE(Key("Corvath").ValueNames().empty());
      for (TListener* const listener : {&first, &broken, &last}) config.AddAlgoConfigSubscriber(listener);
      config.Set("KeepOpen", true);
      config.Set("KeepOpen", true);
      config.Set("StartPaused", true);
      config.Set("ConfirmFracOrder", false);
      config.Set("DefaultFastBEMiniPerc", 12.5);

      TAlgoDefaultConfig corvath = config.Default(TAlgoDefault::Corvath);
      std::get<TCorvathFields>(corvath.Values).lstMarketMakers = {10, 20};
      std::get<TCorvathFields>(corvath.Values).nQtd = 5'000'000'000;
      config.SetDefault(TAlgoDefault::Corvath, corvath);
      config.SetPopup(TInBrokerPopup::Modify, {.strSound = "a.wav"});
      config.SetLongAssetID({"ITUB4", 'B', 0});
    }
    EXPECT_EQ(Stored("Corvath", "nBreakeven"), "100000");
    EXPECT_EQ(Stored("Corvath", "nStopLoss"), "200000");
    EXPECT_EQ(Stored("Corvath", "MarketMakers_1"), "20");
    // Eight setters ran, but a listener is told twice. The one that throws is dropped at its first
    // call, and the one subscribed after it still hears both.
    EXPECT_EQ(first.calls, 2);
    EXPECT_EQ(broken.calls, 1);
    EXPECT_EQ(last.calls, 2);

    const TAlgoritmosConfigManager config;
    EXPECT_TRUE(config.GetBool("KeepOpen"));
    EXPECT_FALSE(config.GetBool("ConfirmFracOrder"));
    EXPECT_EQ(config.GetNumber("DefaultFastBEMiniPerc"), 12.5);
    const auto& corvath = std::get<TCorvathFields>(config.Default(TAlgoDefault::Corvath).Values);
    EXPECT_EQ(corvath.lstMarketMakers, (std::vector<int32_t>{10, 20}));
    // 5,000,000,000 less 4,294,967,296 is 705,032,704, which is what the low 32 bits hold.
    EXPECT_EQ(corvath.nQtd, 705'032'704) << "32 bits are kept";
    EXPECT_EQ(config.Popup(TInBrokerPopup::Modify).strSound, "a.wav");
    EXPECT_EQ(config.LongAssetID().strTicker, "ITUB4");
  });
}

// A first value that is damaged must not take the others with it, let alone the host.
TEST(AlgoritmosConfig, GetsOverDamagedValues) {
  RunOnThread([] {
    Key("Participativa").Write("ttType", {RegistryValue::Kind::Text, "2"});
    Key("Spread").Write("ttType", {RegistryValue::Kind::Text, "77"});
    // The count promises two billion entries and none is stored, so it must not be used to size
    // the list.
    Key("Corvath").Write("MarketMakersCount", {RegistryValue::Kind::Text, "2000000000"});
    Key("Oportunista").Write("dtBegin", {RegistryValue::Kind::Binary, "1234"});
    Key("LongShort").Write("LastLong", {RegistryValue::Kind::Binary, "1234"});
    Key().Write("DecimalDigits", {RegistryValue::Kind::Text, "abc"});
    Key().Write("StartPaused", {RegistryValue::Kind::Text, "1"});
    const TAlgoritmosConfigManager config;
    EXPECT_EQ(std::get<TCorvathFields>(config.Default(TAlgoDefault::Participativa).Values).nQtd, 2'000);
    EXPECT_EQ(config.Default(TAlgoDefault::Spread).tctType, TTaskConfigType::tctSpread);
    EXPECT_TRUE(
        std::get<TCorvathFields>(config.Default(TAlgoDefault::Corvath).Values).lstMarketMakers.empty());
    EXPECT_GT(config.Default(TAlgoDefault::Oportunista).dtBegin, 0.3);
    EXPECT_EQ(config.LongAssetID().strTicker, "PETR4");
    EXPECT_EQ(config.GetInteger("DecimalDigits"), 4);
    // The fallback to 4 is not written back; the damaged text stays in the registry.
    EXPECT_EQ(Stored("", "DecimalDigits"), "abc");
    EXPECT_TRUE(config.GetBool("StartPaused"));
  });
}

}  // namespace
}  // namespace kestro
