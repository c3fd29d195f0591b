/*
 * Tests the settings manager against the registry: defaults at construction, values loaded by
 * LoadAllConfigs, and changes made through Set, which stores them, tells subscribers and updates
 * g_RoutingSettings. Several managers in one test stand for successive runs of the program, with
 * the registry carrying the state between them. Presets of single tickers are loaded apart by
 * LoadTickerConfig, which fits them to the lots or steps of assets described to a TTradedMarket.
 * The last test covers the file of recent orders and how it is read when damaged.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "core/KestroDateUtils.h"
#include "platform/Files.h"
#include "routing/rules/RotConfigManagerU.h"
#include "routing/rules/RoutingSettings.h"
#include "support/IdleRouting.h"
#include "support/Support.h"
#include "support/TradedMarket.h"

namespace kestro::test {
namespace {

// Tests append names of subkeys such as ChartTrading directly to this path.
const std::string& Key() { return RegistryPaths().strRoteamentoKey; }

TEST(RotConfigManager, BeginsWithItsDefaultsWhateverIsStored) {
  RunOnThread([] {
    RegWriteBoolPath(Key(), "Confirm_Order", true);
    TRotConfigManager config;
    // The constructor does not read the registry, so the stored true has no effect until a load.
    // The shared g_RoutingSettings, however, is already filled by then, as the last two checks
    // show.
    EXPECT_FALSE(config.GetBool("ConfirmOrder"));
    EXPECT_TRUE(config.GetBool("ShowBoletaBook"));
    EXPECT_EQ(config.GetInteger("PositionType"), 2);
    EXPECT_EQ(config.GetNumber("MaxQtd"), 10'000);
    EXPECT_EQ(config.GetInteger("nTot4"), 250);
    EXPECT_EQ(config.GetInteger("Currency"), 1);
    EXPECT_EQ(g_RoutingSettings.PositionType, TPositionType::ptConsolidated);
    EXPECT_TRUE(g_RoutingSettings.UseRiskLocalValidation);
  });
}

// Every setting of the table is written with its default, and read back the same.
TEST(RotConfigManager, LoadsAnEmptyStoreTwiceAlike) {
  struct TBroken final : TIdleRoutingEvents {
    // Loading the groups of accounts fails on purpose: the exception must neither leave
    // LoadAllConfigs nor keep any setting from being loaded.
    void LoadGroupAccounts() override { throw std::runtime_error("groups"); }
  };
  RunOnThread([] {
    TRotConfigManager first, second;
    TBroken events;
    g_RoutingEvents = &events;
    first.LoadAllConfigs();
    g_RoutingEvents = nullptr;
    // The second manager finds what the first one wrote, so a default that is stored in one form
    // and read in another shows up as a difference.
    second.LoadAllConfigs();
    for (size_t i = 0; i < TRotSetting::Count(); ++i) {
      const TRotSetting setting(i);
      SCOPED_TRACE(setting.Row().strName);
      EXPECT_EQ(first.GetNumber(setting), second.GetNumber(setting));
      EXPECT_EQ(first.GetText(setting), second.GetText(setting));
      // These two are worked out from other settings while loading, so their value need not be the
      // default in their row.
      const bool isWorkedOut =
          setting == TRotSetting("ConfirmCancelThenZero") || setting == TRotSetting("PreDefCurrencyTotal");
      if (!isWorkedOut) {
        EXPECT_EQ(first.GetNumber(setting), setting.Group().dLoadDefault);
      }
    }
    EXPECT_TRUE(first.GetBool("ConfirmCancelThenZero")) << "as its parts";
    EXPECT_EQ(RegReadStringPath(Key(), "Boleta_Top", ""), "270");
    // A load default can differ from the value at construction: ConfirmOrder begins as false, but
    // an empty store gives it true.
    EXPECT_EQ(RegReadStringPath(Key(), "Confirm_Order", ""), "1");
    EXPECT_EQ(RegReadStringPath(Key() + "TickerConfig\\", "Total6", ""), "1000");
  });
}

TEST(RotConfigManager, StoresAndTellsRealChangesOnly) {
  struct TSubscriber final : IRotConfigNotifiable {
    void OnRotConfigChange(TRotSetting Setting) override { m_lstChanges.emplace_back(Setting.Row().strName); }
    std::vector<std::string> m_lstChanges;
  };
  RunOnThread([] {
    TRotConfigManager config;
    TSubscriber subscriber;
    config.AddSubscriber(&subscriber);
    // Set returns whether the value changed. An equal value is neither stored nor told, so no
    // registry entry appears.
    EXPECT_FALSE(config.Set("HideAccountNumber", false));
    EXPECT_FALSE(RegistryEntryExists(Key(), "HideAccountNumber"));
    EXPECT_TRUE(config.Set("HideAccountNumber", true));
    EXPECT_TRUE(g_RoutingSettings.HideAccountNumber);
    EXPECT_EQ(RegReadStringPath(Key(), "HideAccountNumber", ""), "1");
    config.Set("MaxQtd", 2.5);
    config.Set("CopilotType", 1);
    config.Set("LastStrategy", "Scalp");
    // A value outside the known ones is dropped, and a valid one of this setting changes nothing
    // either. Neither may show up among the changes below.
    config.Set("LastPopulateAccountType", 77);               // is none
    EXPECT_FALSE(config.Set("LastPopulateAccountType", 4));  // is not remembered
    const TDateTime date = MakeDateTime(2024, 5, 17, 10, 30);
    config.SetDate("LastValidityDate", date);
    EXPECT_EQ(subscriber.m_lstChanges, (std::vector<std::string>{"HideAccountNumber", "MaxQtd", "CopilotType",
                                                                 "LastStrategy", "LastValidityDate"}));

    // A fresh manager shows what really reached the registry, as it shares no memory with the
    // first one.
    TRotConfigManager next;
    next.LoadAllConfigs();
    EXPECT_TRUE(next.GetBool("HideAccountNumber"));
    EXPECT_EQ(next.GetNumber("MaxQtd"), 2.5);
    EXPECT_EQ(next.GetInteger("CopilotType"), 1);
    EXPECT_EQ(next.GetText("LastStrategy"), "Scalp");
    EXPECT_TRUE(SameDateTimeStamp(next.GetDate("LastValidityDate"), date));
    // Put back because the registry and g_RoutingSettings outlive this manager.
    next.Set("HideAccountNumber", false);

    // The flag chooses between two themes, and without a colour of the user's own each theme has
    // its default.
    EXPECT_EQ(next.ChartTradingColor(true), 0x333333);
    next.SetChartTradingColor(0x123456, false);
    EXPECT_EQ(next.ChartTradingColor(true), 0x123456);
    // Setting a theme's own default counts as having no choice, so the other theme shows its
    // default again and not 0xF0F0F0.
    next.SetChartTradingColor(0xF0F0F0, false);  // that of the theme, whichever it will be
    EXPECT_EQ(next.ChartTradingColor(true), 0x333333);
  });
}

TEST(RotConfigManager, TellsNobodyWhoHasLeft) {
  struct TSubscriber final : IRotConfigNotifiable {
    void OnRotConfigChange(TRotSetting) override { evTold(); }
    std::function<void()> evTold;
  };
  RunOnThread([] {
    TRotConfigManager config;
    TSubscriber first, next;
    for (TSubscriber* const subscriber : {&first, &next}) config.AddSubscriber(subscriber);
    // The removal happens while subscribers are being told, so the loop that tells them must
    // notice it and skip the one removed. Otherwise it would call an object that may no longer
    // exist.
    first.evTold = [&] { config.RemoveSubscriber(&next); };  // which may be gone from then on
    next.evTold = [] { ADD_FAILURE(); };
    // The second change removes the same subscriber again, which must do no harm, and it also puts
    // the setting back.
    for (const bool isHidden : {true, false}) config.Set("HideAccountNumber", isHidden);
  });
}

// Orders and positions go by a copy of these: each of them by its own.
TEST(RotConfigManager, TellsTradingOfEachSetting) {
  using T = TRoutingSettings;
  constexpr struct {
    TRotSetting Setting;
    bool T::*Field;
  } rows[] = {{"UseRiskLocalValidation", &T::UseRiskLocalValidation},
              {"UseBrokerageValues", &T::UseBrokerageValues},
              {"UseResultPtsAvg", &T::UseResultPtsAvg},
              {"UseOppositeValues", &T::UseOppositeValues},
              {"ShowOnlyPositonAsset", &T::ShowOnlyPositonAsset},
              {"ShowOnlyPercResult", &T::ShowOnlyPercResult},
              {"UpdateAvgPositionPrice", &T::UpdateAvgPositionPrice},
              {"HideAccountNumber", &T::HideAccountNumber},
              {"HideAccountTitular", &T::HideAccountTitular},
              {"GraphicTrades", &T::GraphicTrades},
              {"SavePassword", &T::SavePassword},
              {"ConfirmCancel", &T::ConfirmCancel},
              {"ConfirmChange", &T::ConfirmChange}};
  RunOnThread([&] {
    TRotConfigManager config;
    // A fresh manager leaves both confirmations off for trading until they are set.
    EXPECT_FALSE(g_RoutingSettings.ConfirmCancel) << "nobody could be asked";
    EXPECT_FALSE(g_RoutingSettings.ConfirmChange);
    for (const auto& row : rows) {
      // The copy is taken before the switch, so that each field can be compared with its own
      // earlier state.
      const TRoutingSettings before = g_RoutingSettings;
      config.Set(row.Setting, !config.GetBool(row.Setting));
      for (const auto& other : rows) {
        // For booleans the inequality works as an exclusive or: the field of the switched setting
        // must be flipped and all others must be as before. A setting wired to the wrong field
        // fails twice, once for each of the two.
        EXPECT_EQ(g_RoutingSettings.*other.Field, (before.*other.Field) != (&other == &row))
            << row.Setting.Row().strName << " changes " << other.Setting.Row().strName;
      }
      // Switched back, so that each row starts from the same state.
      config.Set(row.Setting, !config.GetBool(row.Setting));
    }
    config.Set("Currency", 2);
    EXPECT_EQ(g_RoutingSettings.nCurrency, 2);
    config.Set("Currency", 1);
  });
}

TEST(RotConfigManager, KeepsListsWithinTheirBounds) {
  RunOnThread([] {
    const std::string accounts = Key() + "RecentAccounts";
    RegWriteStringPath(accounts, "RecentAccount_0", "C|4711");
    RegWriteStringPath(accounts, "RecentAccount_1", "C|unknown");
    RegWriteIntegerPath(Key(), "Currency", 255);  // is none
    {
      TRotConfigManager config;
      // Twelve periods are cut to ten, and the second manager below finds ten as well.
      config.SetLastPeriods(std::vector<std::string>(12, "1m"));
      EXPECT_EQ(config.LastPeriods().size(), 10U);
      // The wallet, 5 here, is dropped from the account that is kept.
      config.SetAccountDesc(TAccountDescription::Create(TBrokerID{3}, "4711", {}, 5));
      EXPECT_EQ(config.AccountDesc(), TAccountDescription::Create(TBrokerID{3}, "4711")) << "no wallet";
      config.Set("PreDefStrat1", "Scalp");
    }
    EXPECT_EQ(RegReadStringPath(Key() + "ChartTrading", "PreDefStrat1", ""), "Scalp");
    // The first manager is gone by now, so this one has only the registry to go by. The stored
    // currency of 255 falls back to 1.
    TRotConfigManager config;
    config.LoadAllConfigs();
    EXPECT_EQ(config.LastPeriods().size(), 10U);
    EXPECT_EQ(config.GetInteger("Currency"), 1);

    const auto known = TAccountDescription::Create(TBrokerID{3}, "4711");
    // The caller's function turns a stored entry into a known account or into an empty one. Only
    // entries that it resolves are returned and removed from the registry; the others stay for a
    // later try.
    const auto found = config.LoadRecentAccounts([&](const TAccountDescription& asked) {
      return asked.strAccountID == "4711" ? known : TAccountDescription::Empty();
    });
    EXPECT_EQ(found, std::vector{known});
    EXPECT_FALSE(RegistryEntryExists(accounts, "RecentAccount_0")) << "taken over";
    EXPECT_TRUE(RegistryEntryExists(accounts, "RecentAccount_1")) << "its broker may still name it";
  });
}

TEST(RotConfigManager, TakesOverWhatOlderVersionsStored) {
  RunOnThread([] {
    // This old switch becomes option 2 of BoletaQtdOption, and its entry is deleted so that it
    // cannot override a later choice.
    RegWriteBoolPath(Key(), "Send_Qtd_Boleta", true);
    // This one turns into ResultDisplayMode 1 and is itself switched off.
    RegWriteBoolPath(Key(), "ShowOnlyPercResult", true);
    RegWriteIntegerPath(Key(), "DeskIDCount", 3);
    // The first part of an item says whom its desks belong to. D9 comes without one and joins
    // those of all, so three stored items become two.
    RegWriteStringPath(Key(), "DeskIDItem_0", "all;D1;D2");
    RegWriteStringPath(Key(), "DeskIDItem_1", "D9");
    RegWriteStringPath(Key(), "DeskIDItem_2", "12_4711__0_1;D3");
    {
      // The block ends this manager before the registry is read again, so that what it stores when
      // destroyed can be checked.
      TRotConfigManager config;
      config.LoadAllConfigs();
      EXPECT_EQ(config.GetInteger("BoletaQtdOption"), 2);
      EXPECT_FALSE(RegistryEntryExists(Key(), "Send_Qtd_Boleta"));
      EXPECT_EQ(config.GetInteger("ResultDisplayMode"), 1);
      EXPECT_FALSE(config.GetBool("ShowOnlyPercResult"));
      ASSERT_EQ(config.DeskIDs().Count(), 2U);
      EXPECT_EQ(config.DeskIDs().GetValueByIndex(0), (std::vector<std::string>{"D1", "D2", "D9"}));
    }
    EXPECT_EQ(RegReadStringPath(Key(), "DeskIDItem_0", ""), "all;D1;D2;D9");
    EXPECT_EQ(RegReadIntegerPath(Key(), "DeskIDCount", 0), 2);
    // One that has loaded nothing has nothing to store.
    { TRotConfigManager idle; }
    // Had the idle manager stored its empty list, the count would now be 0 and the desks would be
    // lost.
    EXPECT_EQ(RegReadIntegerPath(Key(), "DeskIDCount", 0), 2);
  });
}

TEST(RotConfigManager, StrategyTypesAreOnlyRead) {
  RunOnThread([] {
    TRotConfigManager config;
    EXPECT_EQ(config.GetStrategyType(TBrokerID{17}, "123", false, "test", 1002), 1002);
    // Asking for a missing type returns the fallback but must not write it.
    EXPECT_FALSE(RegistryEntryExists(Key(), "Strategy_Type_Chart_17_123"));
    // A stored 0 is a real value and wins over the fallback of 1002.
    RegWriteIntegerPath(Key(), "Strategy_Type_Chart_17_123", 0);
    EXPECT_EQ(config.GetStrategyType(TBrokerID{17}, "123", false, "test", 1002), 0);
    // With the flag set another entry is looked up, which does not exist, so the fallback is back.
    EXPECT_EQ(config.GetStrategyType(TBrokerID{17}, "123", true, "test", 1002), 1002);
  });
}

// Of the accounts only 4711 is known.
TAccountDescription ResolveKnown(const TAccountDescription& asked) {
  return asked.strAccountID == "4711" ? TAccountDescription::Create(TBrokerID{3}, "4711", "A")
                                      : TAccountDescription::Empty();
}

// Quantities are stored as the eight raw bytes of the number, not as text.
std::string Bytes(int64_t value) {
  std::string bytes(sizeof value, '\0');
  std::memcpy(bytes.data(), &value, sizeof value);
  return bytes;
}

TEST(RotConfigManager, PresetsOfATickerAreWholeLots) {
  RunOnThread([] {
    TTradedMarket market;
    market.Describe(
        {.AssetID = {"PETR4", 'B', 0}, .nLote = 100, .stSecurityType = TSecurityType::CommonStock});
    const std::string ticker = Key() + "TickerConfig\\PETR4_B_0";
    // The version goes with the names of the values: version 3 uses those ending in V3, and the
    // coin test below uses version 2 with V2.
    RegWriteIntegerPath(ticker, "Version", 3);
    // With a lot of 100, a quantity of 0 is raised to one lot, 150 is cut to 100 and 1000 stays.
    RegWriteBytes(ticker, "QuantidadeV3", Bytes(0));
    RegWriteBytes(ticker, "Quantidade2V3", Bytes(150));
    RegWriteBytes(ticker, "Quantidade3V3", Bytes(1000));
    RegWriteBytes(ticker, "Quantidade4V3", "123456789");  // too long for a quantity
    // The decimal comma has to be understood whatever the locale of the machine, and a stored
    // offset also switches its use on.
    RegWriteStringPath(ticker, "StopOffset", "0,5");
    RegWriteBytes(ticker, "Conta", "binary");
    market.Describe({.AssetID = {"VALE3", 'B', 0}});
    // These keys name no exchange, so it has to be found among the assets described: VALE3 is
    // traded on B, UNKNOWN nowhere.
    for (const char* const name : {"VALE3", "UNKNOWN"})
      RegWriteIntegerPath(Key() + "TickerConfig\\" + name, "Version", 3);
    RegWriteStringPath(Key() + "TickerConfig\\VALE3", "Conta", "900-1");

    TRotConfigManager config;
    config.LoadTickerConfig(ResolveKnown);
    const RotAssetConfigType* preset = config.GetRotConfig({"PETR4", 'B', 0});
    ASSERT_NE(preset, nullptr);
    EXPECT_EQ(preset->nQtd, 100);
    EXPECT_EQ(preset->nQtd2, 100);
    EXPECT_EQ(preset->nQtd3, 1000);
    EXPECT_EQ(preset->dStopOffset, 0.5);
    EXPECT_TRUE(preset->bUseDefStopOffset);
    EXPECT_FALSE(preset->bUseDefaultAcc) << "a damaged value is missing, the others count";
    EXPECT_TRUE(config.GetRotConfig({"VALE3", 'B', 0})) << "where it is traded";
    EXPECT_FALSE(config.GetRotConfig({"IBOV", 'B', 0})) << "a ticker that is traded nowhere names no asset";
    // UseMaxQtd is not set yet, so the general default of 10,000 applies.
    EXPECT_EQ(config.GetRotConfigMaxQtd({"PETR4", 'B', 0}), 10'000);
    EXPECT_EQ(config.GetRotConfig({"VALE3", 'B', 0})->AccountDesc.strAccountID, "900-1") << "not known yet";

    RegWriteBoolPath(ticker, "UseMaxQtd", true);
    RegWriteStringPath(ticker, "Conta", "4711");
    // The most is cut to whole lots first, from 250 to 200, and then caps the presets, so the
    // third one falls from 1000 to 200.
    RegWriteBytes(ticker, "Max_Qtd2", Bytes(250));
    config.LoadTickerConfig(ResolveKnown);
    // The preset is looked up again instead of trusting the pointer from before the reload.
    preset = config.GetRotConfig({"PETR4", 'B', 0});
    EXPECT_EQ(preset->AccountDesc, ResolveKnown(preset->AccountDesc));
    EXPECT_EQ(preset->nMaxQtd, 200);
    EXPECT_EQ(preset->nQtd3, 200);
    EXPECT_EQ(config.GetRotConfigMaxQtd({"PETR4", 'B', 0}), 200);
  });
}

// Older versions stored quantities in steps of the asset. Orders may count in others.
TEST(RotConfigManager, PresetsOfACoinCountInTheStepsOfOrders) {
  RunOnThread([] {
    TTradedMarket market;
    const struct {
      const char* strTicker;
      int32_t nQtdDigits;
      double dOrderStep;
      int64_t nQtd, nMaxQtd;  // of 500 and 1000 stored
    } cases[] = {{"BTC/USDT", 2, 0.0001, 5, 100'000}, {"ETH/USDT", 4, 0.01, 50'000, 1'000}};
    for (const auto& row : cases) {
      const TAssetIdentifier coin{row.strTicker, 'Q', 0};
      market.Describe({.AssetID = coin, .nQtdDigits = row.nQtdDigits, .dQtdIncrement = row.dOrderStep});
      const std::string ticker = Key() + "TickerConfig\\" + coin.ToString();
      RegWriteIntegerPath(ticker, "Version", 2);
      RegWriteBytes(ticker, "QuantidadeV2", Bytes(500));
      RegWriteBytes(ticker, "Max_Qtd2", Bytes(1'000));
      TRotConfigManager config;
      config.LoadTickerConfig(ResolveKnown);
      ASSERT_TRUE(config.GetRotConfig(coin));
      EXPECT_EQ(config.GetRotConfig(coin)->nQtd, row.nQtd) << row.strTicker;
      // Only the second load switches the maximum on, so the quantity above is checked without
      // being capped by it.
      RegWriteBoolPath(ticker, "UseMaxQtd", true);
      config.LoadTickerConfig(ResolveKnown);
      EXPECT_EQ(config.GetRotConfigMaxQtd(coin), row.nMaxQtd) << row.strTicker;
    }
  });
}

TEST(OperationSummary, KeepsTheLastOrderOfEachAsset) {
  RunOnThread([] {
    const std::string path = GetModuleFolder() + "roteamento/OpResume.dat";
    struct TBroker final : TIdleAccountBroker {
      bool IsTest() const override { return m_bIsTest; }
      bool m_bIsTest = true;
    } broker;
    struct TEvents final : TIdleRoutingEvents {
      IAccountBroker* FindBroker(TBrokerID) override { return m_Broker; }
      IAccountBroker* m_Broker = nullptr;
    } events;
    events.m_Broker = &broker;
    g_RoutingEvents = &events;
    TOperationSummary summary;
    const TAccountDescription account = TAccountDescription::Create(TBrokerID{3}, "1");
    // The broker is a test one at this moment, so this order must not be remembered; XYZ may
    // appear neither in the saved file nor after a load.
    summary.UpdateOperationSummary({"XYZ", 'B', 0}, 5, TOrderValidity::Day, account);
    broker.m_bIsTest = false;
    summary.UpdateOperationSummary({"ABC", 'B', 0}, 7, TOrderValidity::GoodTillCancel, account);
    // The later order for the same asset replaces the earlier one, so only the 100 is saved.
    summary.UpdateOperationSummary({"ABC", 'B', 0}, 100, TOrderValidity::Day, account);
    g_RoutingEvents = nullptr;
    summary.SaveOperationSummary();
    // The length 0x18 is 24 and counts the whole record: a start mark, 4 bytes of length, 2 for
    // the size of the name, 7 of name, 8 of quantity, one more byte and the end mark.
    const std::string record =
        std::string("\x02\x18\0\0\0\x07\0", 7) + "ABC_B_0" + Bytes(100) + '\0' + '\x03';
    EXPECT_EQ(platform::ReadWholeFile(path), std::string("\0\x01", 2) + record);

    // Between records that are whole there may be anything.
    std::string damaged =
        std::string("\0\0", 2) + "\x02\xFF\xFF\xFF\xFF" + record.substr(0, 20) + "junk" + record;
    // This record states 25 bytes, while a name of seven characters makes 24, so XYZ must not be
    // taken from it.
    damaged +=
        std::string("\x02\x19\0\0\0\x07\0", 7) + "XYZ_B_0" + Bytes(9) + "\1\1\3";  // longer than it says
    // The length of 20 is right here, but a name without an exchange cannot be turned into an
    // asset.
    damaged += std::string("\x02\x14\0\0\0\x03\0", 7) + "ABC" + Bytes(9) + '\0' + '\x03';  // no asset
    // Every shorter beginning of the file is tried, so a cut may fall inside a header, a length, a
    // name or a quantity, and none may crash the reader or bring XYZ to light.
    for (size_t size = 0; size <= damaged.size(); ++size) {
      platform::WriteWholeFile(path, damaged.substr(0, size));
      TOperationSummary next;
      const std::optional<bool> savePassword = next.LoadOperationSummary();
      // The first two bytes are the header. With fewer there is no answer about the password; with
      // them there is one, however damaged the rest.
      EXPECT_EQ(savePassword.has_value(), size >= 2);
      EXPECT_FALSE(next.Find({"XYZ", 'B', 0}));
      const AssetOperationSummaryRec* const entry = next.Find({"ABC", 'B', 0});
      // The file has 100 bytes, so from 80 on at most the last record of 20 is cut. The whole one
      // for ABC ends at byte 55 and must be found by then.
      if (size >= damaged.size() - 20) {
        ASSERT_NE(entry, nullptr) << size;
        EXPECT_EQ(entry->nQtd, 100);
      }
    }
  });
}

}  // namespace
}  // namespace kestro::test
