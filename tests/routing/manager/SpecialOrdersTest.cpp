/*
 * Checks how user-defined strategies and stop rules are stored, read, repaired, validated and sent
 * with orders. A TSpecialOrderManager reads its two files when it is constructed, so tests write
 * them beforehand and build a new manager to see what was understood. TFile produces the bytes of
 * a chosen format version, both as input and as the expected result of saving, while Rule and
 * Strategy build the definitions compared with it. The last three tests go through TManagerWorld
 * and look at what the routing manager hands to its feed, where a stop rule that was only named
 * must arrive filled in.
 */
#include "core/FileUtilsU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "platform/Files.h"
#include "records/NoticeRecords.h"
#include "records/RoutingRequestRecords.h"
#include "routing/manager/ManagerWorld.h"
#include "routing/manager/SpecialOrderManagerU.h"

// The strategies that users define for their orders.
namespace kestro {
namespace {

using test::kPetr;
using test::TManagerWorld;
using test::TTradedMarket;
using enum PriceAdjustType;

// The files in which the manager keeps strategies and stops. They have separate formats:
// strategies are saved as version 2 and stops as version 4.
constexpr char kStrategies[] = "StrategyDefinitions.dat", kStops[] = "StopDefinitions.dat";

// The sign of the distance makes the kind of rule: zero or more is a gain with a limit order,
// below zero a loss with a stop limit order. Rule(-3) thus has -3 ticks for both price and stop.
StrategyOrderRule Rule(double distance, PriceAdjustType unit = paTick, std::string stop = {}) {
  const bool isGain = distance >= 0;
  return {.dQtdRatio = 1,
          .OrderType = isGain ? TKrellOrderType::Limit : TKrellOrderType::StopLimit,
          .dPriceDelta = distance,
          .dStopDelta = distance,
          .PriceAdjust = unit,
          .strStopRule = std::move(stop)};
}
// A side is enabled when it has rules. The flags stand before the lists because initializers run
// in order: once a vector has been moved from, empty() would no longer tell what it held.
StrategyDefinitionRec Strategy(std::string name, std::vector<StrategyOrderRule> gains,
                               std::vector<StrategyOrderRule> losses) {
  return {.strName = std::move(name),
          .bEnabledGain = !gains.empty(),
          .bEnabledLoss = !losses.empty(),
          .lstProfitRules = std::move(gains),
          .lstLossRules = std::move(losses)};
}

// Without waiting for the disk.
void Put(const char* name, std::string_view bytes) {
  const std::string path = TUserFile(name).Path();
  // The folder is the path up to its last slash. It is made first, as the file could not be
  // created in a folder that does not exist.
  platform::CreateFolders(path.substr(0, path.rfind('/')));
  platform::File(path, platform::File::Access::Write).Write(bytes);
}

// As programs have written them, byte by byte.
class TFile : public TBinaryWriter {
 public:
  // The header is one byte for the version and two for the number of entries. The number is
  // written as given and not compared with what follows, so a test can promise more entries than
  // it writes.
  explicit TFile(uint8_t version, uint16_t count) : TBinaryWriter(TTextEncoding::Utf16), m_Version(version) {
    Write(version);
    Write(count);
  }
  // Version 3 uses the writer's own UTF-16 strings. The others store ANSI text behind a two-byte
  // length, counted after the conversion: "Média" has six bytes in UTF-8 but five in a single-byte
  // code page.
  TFile& Text(std::string_view text) {
    if (m_Version == 3) {
      Write(text);
    } else {
      const std::string bytes = AnsiFromText(text);
      Write(static_cast<uint16_t>(bytes.size()));
      WriteBytes(bytes);
    }
    return *this;
  }
  // Gains and losses share one layout except for the name of the stop rule, which only losses
  // carry. Writing it for gains as well would shift whatever follows.
  TFile& Rules(const std::vector<StrategyOrderRule>& rules, bool isLoss) {
    Write(static_cast<uint16_t>(rules.size()));
    for (const StrategyOrderRule& rule : rules) {
      Write(rule.dQtdRatio);
      Write(static_cast<uint8_t>(rule.OrderType));
      Write(rule.dPriceDelta);
      Write(rule.dStopDelta);
      Write(rule.dStopOffset);
      Write(static_cast<uint8_t>(rule.PriceAdjust));
      if (isLoss) Text(rule.strStopRule);
    }
    return *this;
  }
  // The order of these writes is the file format. The strategy's id is not part of it, so it
  // cannot come back from a file.
  TFile& Strategy(const StrategyDefinitionRec& strategy) {
    Text(strategy.strName).Rules(strategy.lstProfitRules, false).Rules(strategy.lstLossRules, true);
    Write(strategy.bEnabledGain);
    Write(strategy.bEnabledLoss);
    Write(strategy.bEnableHour);
    Write(strategy.dtHourClose);
    return *this;
  }
  // Writes five consecutive numbers beginning with value: integers in the older versions, doubles
  // with a half added in version 4. Version 4 also has a byte for the unit, and its 2 is read as
  // percent. Stop(name, 7) therefore ends its numbers with 11 or 11.5, the trailing frequency that
  // the tests look for.
  TFile& Stop(std::string_view name, int value) {
    Text(name);
    Write(true);
    Write(false);
    for (int i = 0; i < 5; ++i) m_Version == 4 ? Write(value + i + 0.5) : Write(value + i);
    if (m_Version == 4) Write(uint8_t{2});
    return *this;
  }
  void Save(const char* name) { Put(name, Bytes()); }

 private:
  const uint8_t m_Version;
};

// Finds the files whose names begin like the given one without its extension, so a copy put aside
// under a longer name is found as well. The names come back without their folder.
std::vector<std::string> FilesLike(const char* name) {
  const std::string path = TUserFile(name).Path();
  const size_t slash = path.rfind('/') + 1;
  return platform::FindFiles(path.substr(0, slash), path.substr(slash, path.rfind('.') - slash) + "*");
}

TEST(SpecialOrders, ComeBackFromTheirFiles) {
  test::RunOnThread([] {
    StrategyDefinitionRec strategy =
        Strategy("Ação", {Rule(5), Rule(9.5, paPercent)}, {Rule(-3, paTick, "Média")});
    strategy.bEnableHour = true;
    strategy.dtHourClose = 0.75;
    {
      TSpecialOrderManager manager;
      manager.AddStopDefinition(
          {.strName = "Média",
           .StopRule = {.bEnabledTrail = true, .dTrailFreq = 2.5, .PriceAdjust = paValue}});
      // Replaced by the next definition, as names are compared without case, accented letters
      // included. Hence the file below holds two strategies and not three.
      manager.AddDefinition(Strategy("AÇÃO", {Rule(1)}, {}));
      manager.AddDefinition(strategy);
      StrategyDefinitionRec odd = Strategy("Odd", {Rule(1)}, {});
      odd.bEnableHour = true;
      // No time of day can be this large. The definition is kept, but its closing hour is switched
      // off, and the expected bytes show that the hour itself returns to its default.
      odd.dtHourClose = 1e300;
      manager.AddDefinition(odd);
      EXPECT_FALSE(manager.GetStrategyDefinition("odd")->bEnableHour);
    }
    // Compared byte for byte: this fixes the version that is written, the order of the entries and
    // the spelling of the definition added last.
    EXPECT_EQ(TUserFile(kStrategies).Read(),
              TFile(2, 2).Strategy(strategy).Strategy(Strategy("Odd", {Rule(1)}, {})).Bytes());

    // The first manager is gone with its block, so this one can know the definitions only from the
    // files.
    const TSpecialOrderManager manager;
    const StrategyDefinitionRec* const read = manager.GetStrategyDefinition("ação");
    ASSERT_TRUE(read);
    EXPECT_EQ(read->ToString(), [&] {
      // The file has no id, and a strategy read from it gets -1. The original is given the same id
      // before both are compared as text.
      strategy.nStrategyID = -1;
      return strategy.ToString();
    }());
    EXPECT_EQ(read->lstLossRules, strategy.lstLossRules);
    ASSERT_TRUE(manager.GetStopDefinition("MÉDIA"));
    EXPECT_EQ(manager.GetStopDefinition("MÉDIA")->StopRule.dTrailFreq, 2.5);
    EXPECT_EQ(manager.GetStopDefinition("MÉDIA")->StopRule.PriceAdjust, paValue);
  });
}

TEST(SpecialOrders, OfAllVersionsAreRead) {
  test::RunOnThread([] {
    // Three strategies with different fates: one in ticks, one in percent, which only versions 2
    // and 3 can bring, and one without gains, which is accepted from no version.
    const StrategyDefinitionRec ticks = Strategy("Ticks", {Rule(5)}, {Rule(-3, paTick, "Stop")}),
                                percent = Strategy("Percent", {Rule(5, paPercent)}, {}),
                                lossOnly = Strategy("Loss", {}, {Rule(-3)});
    // Strategies are read up to version 3 and stops up to version 4. Version 5 lies beyond both,
    // and nothing may be taken from it.
    for (uint8_t version = 0; version <= 5; ++version) {
      SCOPED_TRACE(int{version});
      TFile(version, 3).Strategy(ticks).Strategy(percent).Strategy(lossOnly).Save(kStrategies);
      TFile(version, 2).Stop("", 1).Stop("Stop", 7).Save(kStops);
      const TSpecialOrderManager manager;
      const StrategyDefinitionRec* const read = manager.GetStrategyDefinition("Ticks");
      EXPECT_EQ(read != nullptr, version < 4);
      if (read) {
        EXPECT_EQ(read->lstLossRules, ticks.lstLossRules);
      }
      EXPECT_EQ(manager.GetStrategyDefinition("Percent") != nullptr, version == 2 || version == 3);
      EXPECT_FALSE(manager.GetStrategyDefinition("Loss"));
      const StopDefinitionRec* const stop = manager.GetStopDefinition("Stop");
      ASSERT_EQ(stop != nullptr, version < 5);
      if (!stop) continue;
      EXPECT_TRUE(stop->StopRule.bEnabledBreak);
      // The fifth number of Stop("Stop", 7) is 7 + 4 = 11, and version 4 adds the half. Older
      // files carry no unit, so their rules count as ticks.
      EXPECT_EQ(stop->StopRule.dTrailFreq, version == 4 ? 11.5 : 11);
      EXPECT_EQ(stop->StopRule.PriceAdjust, version == 4 ? paPercent : paTick);
      // The first byte is the version, so a stop file read as 0 to 3 has been brought up to 4 on
      // disk.
      EXPECT_EQ(TUserFile(kStops).Read()[0], 4) << "written back without the one that has no name";
    }

    // More rules than strategies have: the rest is left out, and what follows is still found.
    TFile(3, 2).Strategy(Strategy("Long", std::vector(301, Rule(1)), {})).Strategy(ticks).Save(kStrategies);
    const TSpecialOrderManager manager;
    ASSERT_TRUE(manager.GetStrategyDefinition("Long"));
    EXPECT_EQ(manager.GetStrategyDefinition("Long")->lstProfitRules.size(), 300U);
    EXPECT_TRUE(manager.GetStrategyDefinition("Ticks"));
  });
}

// A gain that sold below the entry, or a loss that waited above it, would leave at once.
TEST(SpecialOrders, RulesAreBroughtIntoOrder) {
  test::RunOnThread([] {
    // Three faulty rules. The first gain lies at -2 with a stop order and must become a limit
    // order at 2. The second only has a negative offset, -1, which becomes 1.
    StrategyOrderRule gain = Rule(-2), second = Rule(5), loss = Rule(3);
    second.dStopOffset = -1;
    gain.OrderType = TKrellOrderType::Stop;
    // The loss lies on the wrong side with price 3 and stop 4. It becomes a stop limit order with
    // both at -4: the stop's distance is the one that counts, and the offset turns from -1 to 1.
    loss.dStopDelta = 4;
    loss.dStopOffset = -1;
    TFile(2, 1).Strategy(Strategy("Wrong", {gain, second}, {loss})).Save(kStrategies);
    // The first round repairs and saves, the second has to leave the repaired rules as they are.
    // Without it, a repair that changed good values again would go unnoticed.
    for (int i = 0; i < 2; ++i) {  // the second time from the repaired file
      const TSpecialOrderManager manager;
      const StrategyDefinitionRec* const read = manager.GetStrategyDefinition("Wrong");
      ASSERT_TRUE(read);
      second.dStopOffset = 1;
      EXPECT_EQ(read->lstProfitRules, (std::vector{Rule(2), second}));
      StrategyOrderRule expected = Rule(-4);
      expected.dStopOffset = 1;
      EXPECT_EQ(read->lstLossRules[0], expected);
      EXPECT_EQ(TUserFile(kStrategies).Read(),
                TFile(2, 1).Strategy(Strategy("Wrong", {Rule(2), second}, {expected})).Bytes());
    }
  });
}

// Nothing is read beyond the end, and whoever misses his definitions finds the file that held them.
TEST(SpecialOrders, FilesMayEndAnywhere) {
  test::RunOnThread([] {
    const StrategyDefinitionRec strategy = Strategy("One", {Rule(5)}, {Rule(-3, paTick, "Stop")});
    for (uint8_t version = 0; version <= 4; ++version) {
      const std::string strategies = TFile(version, 2).Strategy(strategy).Strategy(strategy).Bytes(),
                        stops = TFile(version, 2).Stop("One", 1).Stop("Two", 2).Bytes();
      // Cuts both files at each length, the empty file included. Once size exceeds the shorter
      // file, substr returns that one whole.
      for (size_t size = 0; size < std::max(strategies.size(), stops.size()); ++size) {
        Put(kStrategies, strategies.substr(0, size));
        Put(kStops, stops.substr(0, size));
        const TSpecialOrderManager manager;
        // The first strategy is complete in many of the cut files and still must not be found: a
        // file that ends too early yields none of its strategies.
        EXPECT_EQ(manager.GetStrategyDefinition("One") != nullptr, version < 4 && size >= strategies.size());
        EXPECT_EQ(manager.GetStopDefinition("Two") != nullptr, size >= stops.size())
            << int{version} << " " << size;
      }
    }

    std::vector<std::string> told;  // where there is a user interface
    const platform::Window window([&](platform::Message& message) {
      if (const auto notice = message.Take<GenericPopUp>()) told.push_back(notice->strMessage);
    });
    // Notices arrive as messages of this thread, so they have to be dispatched before told is
    // looked at. Returns what came since the last call and empties the list.
    const auto take = [&] {
      platform::Message message;
      while (platform::PeekMessage(message)) platform::DispatchMessage(message);
      return std::exchange(told, {});
    };
    g_MainWindowHandle = window.Id();
    // The header promises two strategies and only one follows, so this counts as a file that ends
    // too early.
    const std::string damaged = TFile(2, 2).Strategy(strategy).Bytes();
    Put(kStrategies, damaged);
    TSpecialOrderManager manager;
    EXPECT_EQ(take(), std::vector{TTranslator::Translate("SpecialOrderManagerU", "ErrorLoadStrategy")});
    EXPECT_EQ(FilesLike(kStrategies).size(), 1U) << "stays until its place is needed";
    // The first save moves the damaged file aside and writes a new one. The second finds a sound
    // file in place and must not put another copy aside, which leaves two files in all.
    manager.AddDefinition(strategy);
    manager.AddDefinition(strategy);
    ASSERT_EQ(FilesLike(kStrategies).size(), 2U);
    // The first of the two names is that of the file put aside, and its bytes have to be
    // unchanged.
    EXPECT_EQ(platform::ReadWholeFile(
                  TUserFile(kStrategies).Path().substr(0, TUserFile(kStrategies).Path().rfind('/') + 1) +
                  FilesLike(kStrategies)[0]),
              damaged);
    EXPECT_EQ(TUserFile(kStrategies).Read(), TFile(2, 1).Strategy(strategy).Bytes());

    EXPECT_EQ(take().size(), 0u);
    // A folder with the file's name takes its place, so that the next save must fail and the user
    // has to be told.
    platform::DeleteFile(TUserFile(kStrategies).Path());
    platform::CreateFolders(TUserFile(kStrategies).Path());  // in its way
    manager.AddDefinition(strategy);
    EXPECT_EQ(take(), std::vector{TTranslator::Translate("SpecialOrderManagerU", "ErrorSaveStrategy")});
    // The handle is a global and the window a local, so it is cleared before the window goes.
    g_MainWindowHandle = 0;
  });
}

// Writes down what it hears as one text: a plus for an added and a star for a changed definition,
// then the name, then an exclamation mark if it was a stop. Comparing the text checks the order
// and number of the calls as well.
class TListener final : public ISpecialOrderStrategyNotifiable {
 public:
  void DefinitionAdded(const std::string& name, bool isStrategy) override { Hear("+", name, isStrategy); }
  void DefinitionChanged(const std::string& name, bool isStrategy) override { Hear("*", name, isStrategy); }
  std::string Heard;

 private:
  void Hear(const char* what, const std::string& name, bool isStrategy) {
    Heard += what + name + (isStrategy ? " " : "! ");
  }
};

TEST(SpecialOrders, SubscribersHearOfDefinitions) {
  test::RunOnThread([] {
    TSpecialOrderManager manager;
    TListener listener;
    manager.AddNotifiable(&listener);
    manager.AddDefinition(Strategy("a", {Rule(1)}, {}));
    // Differs from the first only in case, so it counts as a change and is announced in its new
    // spelling. The stop called "a" is an addition all the same, since stops and strategies do not
    // share their names.
    manager.AddDefinition(Strategy("A", {Rule(2)}, {}));
    manager.AddStopDefinition({.strName = "a"});
    EXPECT_EQ(listener.Heard, "+a *A +a! ");
    EXPECT_EQ(manager.GetStrategyDefinition("a")->lstProfitRules[0].dPriceDelta, 2);
  });
}

TEST(SpecialOrders, StopRulesAreFilledIn) {
  test::RunOnThread([] {
    TSpecialOrderManager manager;
    manager.AddStopDefinition({.strName = "Known", .StopRule = {.dTrailFreq = 3, .PriceAdjust = paPercent}});
    // Four rules name a stop and one gain names none. AB and ab are the same missing stop and are
    // listed once, in the spelling met first; abc begins alike but is a name of its own.
    StrategyDefinitionRec strategy =
        Strategy("", {Rule(1, paTick, "AB"), Rule(1)},
                 {Rule(-1, paTick, "abc"), Rule(-1, paTick, "ab"), Rule(-1, paTick, "KNOWN")});
    // This gain names no stop rule, so the flag has to be cleared. Left set, it would ask for a
    // rule that was never filled in.
    strategy.lstProfitRules[1].bUseStopRule = true;
    std::string missing;
    manager.PopulateStopRules(strategy, missing);
    EXPECT_EQ(missing, "AB, abc");
    EXPECT_FALSE(strategy.lstProfitRules[1].bUseStopRule);
    EXPECT_FALSE(strategy.lstLossRules[0].bUseStopRule);
    // KNOWN finds the stop defined as Known, and the rule receives a copy of its values and its
    // unit.
    EXPECT_TRUE(strategy.lstLossRules[2].bUseStopRule);
    EXPECT_EQ(strategy.lstLossRules[2].StopRule.dTrailFreq, 3);
    EXPECT_EQ(strategy.lstLossRules[2].StopRule.PriceAdjust, paPercent);
  });
}

TEST(SpecialOrders, GainAndLossKeepTheirDistance) {
  test::RunOnThread([] {
    // The messages are compared word for word, so the language has to be fixed for the whole test.
    const TManagerWorld::TEnglish english;
    TTradedMarket market;
    const TAssetIdentifier coin{"BTC/USDT", 'Q', 0}, future{"WINFUT", 'F', 0};
    // At a price of 100 one step of 0.5 is 0.5 percent, the least distance for a gain or a loss.
    // Both together need four steps, 2 percent: 1 and 0.5 are refused, 1.5 and 0.5 pass.
    market.Describe({.AssetID = future,
                     .sMinPriceIncrement = 0.5,
                     .sContractMultiplier = 1,
                     .dMinOrderIncrement = 0.5,
                     .dQtdIncrement = 1});
    market.SetPrice(future, 100);
    // This asset gets no price, so distances in percent cannot be judged and are refused.
    // Distances in money need only step and quantity: two units make a step worth 2, so a gain
    // needs 2, and gain plus loss need 8.
    market.Describe({.AssetID = kPetr,
                     .sMinPriceIncrement = 1,
                     .sContractMultiplier = 1,
                     .dMinOrderIncrement = 1,
                     .dQtdIncrement = 1});
    // The order's value must exceed 100, counted in whole lots of 2. A quantity of 3 counts as 2,
    // so a fixed price of 50 gives exactly 100 and is refused. With 2 units at 50, a gain of 1
    // percent gives 101 and passes, a loss of 1 percent gives 99 and does not.
    market.Describe({.AssetID = coin,
                     .nLote = 2,
                     .sMinPriceIncrement = 0.01,
                     .sContractMultiplier = 1,
                     .dMinOrderIncrement = 0.01,
                     .dQtdIncrement = 1,
                     .dMinNotional = 100});
    market.SetPrice(coin, 50);
    TSpecialOrderManager manager;
    // One row is one call. An empty strMsg means that the strategy has to be accepted.
    const struct {
      TAssetIdentifier AssetID;
      std::vector<StrategyOrderRule> lstGains, lstLosses;
      int64_t nQtd;
      double dPrice;
      std::string strMsg;
    } cases[] = {
        {future, {Rule(0.1)}, {Rule(-0.1)}, 1, 100, ""},  // steps are not looked at
        {{"XXXX4", 'B', 1}, {Rule(0.1)}, {}, 1, 100, ""},
        {future, {Rule(0.4, paPercent)}, {}, 1, 100, "Gain must be at least 0,50%"},
        {future, {Rule(0.5, paPercent)}, {}, 1, 100, ""},
        {future, {Rule(0.5, paPercent)}, {Rule(-0.4, paPercent)}, 1, 100, "Loss must be at least 0,50%"},
        {future,
         {Rule(1, paPercent)},
         {Rule(-0.5, paPercent)},
         1,
         100,
         "Gain plus Loss must be at least 2,00%"},
        {future, {Rule(1.5, paPercent)}, {Rule(-0.5, paPercent)}, 1, 100, ""},
        // An asset without any price
        {kPetr,
         {Rule(5, paPercent)},
         {},
         1,
         100,
         "There was a problem sending an OCO order, please contact support for more details."},
        {kPetr, {Rule(1.9, paValue)}, {}, 2, 100, "Gain must be at least R$ 2,00"},
        {kPetr, {Rule(3, paValue)}, {Rule(-3, paValue)}, 2, 100, "Gain plus Loss must be at least R$ 8,00"},
        {kPetr, {Rule(4, paValue)}, {Rule(-4, paValue)}, 2, 100, ""},
        {kPetr, {Rule(0.1, paValue)}, {Rule(-0.1, paValue)}, 0, 100, ""},
        {kPetr, {Rule(1, paFixedPrice)}, {Rule(-1, paFixedPrice)}, 2, 100, ""},
        // The least value of an order counts for whole lots, above and not at it.
        {coin, {Rule(100, paFixedPrice)}, {}, 3, 50, ""},
        {coin, {Rule(50, paFixedPrice)}, {}, 3, 50, "One of the OCO orders has the price below the minimal"},
        {coin, {Rule(50, paFixedPrice)}, {}, 3, -1, ""},
        {coin, {}, {Rule(-1, paPercent)}, 2, 50, "One of the OCO orders has the price below the minimal"},
        {coin, {Rule(1, paPercent)}, {}, 2, 50, ""},
    };
    for (const auto& row : cases) {
      const StrategyDefinitionRec strategy = Strategy("", row.lstGains, row.lstLosses);
      // Begins with some text, so that an accepted strategy shows whether the message is cleared
      // and not merely left alone.
      std::string message = "old";
      const TRoutingGuard guard(g_RoutingLock);
      EXPECT_EQ(manager.ValidateGainLoss(row.nQtd, row.AssetID, {}, &strategy, message, row.dPrice),
                row.strMsg.empty())
          << row.AssetID.ToString() << strategy.ToString();
      EXPECT_EQ(message, row.strMsg) << row.AssetID.ToString() << strategy.ToString();
    }
    std::string message;
    // Without a strategy of its own the call looks one up by name, and an unknown name is refused
    // with its own message.
    EXPECT_FALSE(manager.ValidateGainLoss(1, future, "none", nullptr, message, 100));
    EXPECT_EQ(message, "Error adding bracket. Could not find bracket.");
    // Found under "mine" regardless of case. Its gain of 0.4 percent is below the 0.5 that the
    // future needs, so a strategy that was looked up is held to the same rule.
    manager.AddDefinition(Strategy("Mine", {Rule(0.4, paPercent)}, {}));
    EXPECT_FALSE(manager.ValidateGainLoss(1, future, "mine", nullptr, message, 100));
  });
}

// An order with a strategy leaves with the stop rules that the user has defined, or not at all.
TEST(SpecialOrders, GoWithTheirOrder) {
  test::RunOnThread([] {
    // Written before the world exists, so that the file is there whenever its manager reads the
    // definitions.
    TFile(4, 1).Stop("Trail", 7).Save(kStops);
    TManagerWorld world;
    world.LogIn();
    // Strategies travel through a service with a connection of its own. LogIn alone does not make
    // it ready to take them.
    world.Report<WM_OCO_STRATEGY_CONNECTION_STATE>(
        test::kBroker, {test::kBroker, TBrokerConnectionState::hcsBrokerConnected, 3});
    world.Settle();
    // Distances in percent can only be checked against a price.
    world.Market.SetPrice(kPetr, 30);
    const auto send = [&](double distance) {
      SendOrderRec order = world.Order();
      order.ClientDefinition = Strategy("", {Rule(10, paPercent)}, {Rule(distance, paPercent, "trail")});
      const TRoutingGuard guard(g_RoutingLock);
      return world.Manager->SendOrder(std::move(order)) != nullptr;
    };
    // At a price of 30 a loss of 0.01 percent is 0.003 away, which is too near. The refusal has to
    // stop the order as well, so nothing may have been sent.
    EXPECT_FALSE(send(-0.01));
    EXPECT_TRUE(world.Feed.Sent<KrellOrderStrategyRec>(WM_OCO_STRATEGY_ORDER).empty());
    ASSERT_TRUE(send(-10));
    const auto sent = world.Feed.Sent<KrellOrderStrategyRec>(WM_OCO_STRATEGY_ORDER);
    ASSERT_EQ(sent.size(), 1U);
    EXPECT_TRUE(sent[0].OCODefinition.lstLossRules[0].bUseStopRule);
    // The order named "trail" in lower case and the file holds Trail. 11.5 is the last of its five
    // numbers, 7 + 4 + 0.5.
    EXPECT_EQ(sent[0].OCODefinition.lstLossRules[0].StopRule.dTrailFreq, 11.5);
  });
}

// Without the strategy that it names an order leaves all the same, but nobody takes it for guarded.
TEST(SpecialOrders, GoWithAnOrderThatNamesThem) {
  test::RunOnThread([] {
    TFile(2, 1).Strategy(Strategy("Mine", {Rule(10)}, {Rule(-10, paTick, "trail")})).Save(kStrategies);
    TFile(4, 1).Stop("Trail", 7).Save(kStops);
    // A strategy that exists, no strategy at all, and one that is not defined. Each has an account
    // of its own: Amine, A and Anone.
    const std::vector<std::string> names = {"mine", "", "none"};
    TManagerWorld world;
    const auto accountOf = [](const std::string& name) { return "A" + name; };  // each is reversed once
    world.LogIn(test::kBroker, {accountOf("mine"), accountOf(""), accountOf("none")});
    world.Report<WM_OCO_STRATEGY_CONNECTION_STATE>(
        test::kBroker, {test::kBroker, TBrokerConnectionState::hcsBrokerConnected, 3});
    world.AnswerWithoutOrders();
    for (const std::string& name : names) {
      const std::string account = accountOf(name);
      // Reversing needs an open position, so each account holds 100 bought at 30. It is the
      // consolidated one, as that is what the reversal asks for.
      AccountOpenPositionRec open{.nBrokerID = test::kBroker, .strAccountID = account, .AssetID = kPetr};
      open.apConsolidated = {TKrellOrderSide::Buy, 100, 30};
      world.Manager->SafeAddOpenPosition(open);
    }
    world.Settle();
    const auto send = [&](const std::string& name) {
      SendOrderRec order = world.Order();
      order.AccDesc.strAccountID = accountOf(name);
      order.strEntyExitStrategy = name;
      return world.Manager->SendOrder(std::move(order)) != nullptr;
    };
    const auto reverse = [&](const std::string& name) {
      ReverseOrderRec order{.AccDesc = TAccountDescription::Create(test::kBroker, accountOf(name)),
                            .strSenha = test::kPassword,
                            .AssetID = kPetr,
                            .strEntyExitStrategy = name,
                            .nParcQtd = -1,
                            .ptPositionType = TPositionType::ptConsolidated};
      return world.Manager->ReversePosition(std::move(order)) != nullptr;
    };
    for (const std::string& name : names) {
      SCOPED_TRACE(name);
      // Texts and sent messages of the round before are dropped, so the counts below belong to
      // this name alone.
      world.Host.Texts.clear();
      world.Feed.Take();
      {
        const TRoutingGuard guard(g_RoutingLock);
        // Both requests must succeed for all three names, even for "none": a missing strategy does
        // not hold the order back.
        ASSERT_TRUE(reverse(name)) << TKestroAPIPersistent::LastRoutingError();
        ASSERT_TRUE(send(name)) << TKestroAPIPersistent::LastRoutingError();
      }
      world.Settle();
      const auto guarded = world.Feed.Sent<KrellOrderStrategyRec>(WM_OCO_STRATEGY_ORDER);
      // Two for "mine", one from the reversal and one from the order. The other names must send
      // nothing that looks guarded.
      EXPECT_EQ(guarded.size(), name == "mine" ? 2U : 0U);
      for (const KrellOrderStrategyRec& order : guarded)
        EXPECT_TRUE(order.OCODefinition.lstLossRules.at(0).bUseStopRule);
      // The user is told once for each of the two orders that named an unknown strategy. An empty
      // name asked for none, so it brings no message.
      const size_t missing = name == "none" ? 2 : 0;
      EXPECT_EQ(world.Host.Texts,
                std::vector<std::string>(missing, "Error adding bracket. Could not find bracket."));
    }
  });
}

// What guards a position is sent for one that is open, with its rules filled in.
TEST(SpecialOrders, GuardAnOpenPosition) {
  test::RunOnThread([] {
    TFile(4, 1).Stop("Trail", 7).Save(kStops);
    TManagerWorld world;
    world.LogIn();
    // Asks for a bracket in percent around the position of the given account. Unless told
    // otherwise it is ACC1, with the default source.
    const auto guard = [&](std::string_view account = "ACC1", TOrderSourceType source = {}) {
      OCOToPositionRec request;
      request.AccDesc = TAccountDescription::Create(test::kBroker, account);
      request.ostOrderSource = source;
      request.AssetID = kPetr;
      request.strPassword = test::kPassword;
      request.ClientDefinition = Strategy("", {Rule(10, paPercent)}, {Rule(-10, paPercent, "trail")});
      const TRoutingGuard lock(g_RoutingLock);
      return world.Manager->AddOCOToPosition(request);
    };
    const auto sent = [&] { return world.Feed.Sent<StrategyPositionRec>(WM_OCO_STRATEGY_POSITION); };
    // Neither position nor connection is there yet, so the messages show the order of the checks:
    // first the account, then the position, and the connection last.
    EXPECT_FALSE(guard("ACC9"));
    EXPECT_EQ(TKestroAPIPersistent::LastRoutingError(), "Unable to insert OCO Bracket");
    EXPECT_FALSE(guard()) << "there is no position";
    EXPECT_EQ(TKestroAPIPersistent::LastRoutingError(), "There are no open positions");
    // For this source the missing position is not named: after both calls the last error is the
    // general text, not the one that ACC1 gave above.
    EXPECT_FALSE(guard("ACC9", TOrderSourceType::LanguageProcessor));
    EXPECT_FALSE(guard("ACC1", TOrderSourceType::LanguageProcessor));
    EXPECT_EQ(TKestroAPIPersistent::LastRoutingError(), "Unable to insert OCO Bracket") << "robots try often";
    AccountOpenPositionRec open;
    open.nBrokerID = test::kBroker;
    open.strAccountID = "ACC1";
    open.AssetID = kPetr;
    open.apConsolidated = {TKrellOrderSide::Buy, 100, 30};
    world.AnswerWithoutOrders();
    world.Manager->SafeAddOpenPosition(open);
    world.Settle();
    // The position is there now, and the missing connection becomes the reason. Nothing may have
    // been sent by any of the refused calls.
    EXPECT_FALSE(guard()) << "the service is not there";
    EXPECT_EQ(TKestroAPIPersistent::LastRoutingError(), "No server connection");
    EXPECT_TRUE(sent().empty());

    // Only with this connection does the same request that was just refused go through.
    world.Report<WM_OCO_STRATEGY_CONNECTION_STATE>(
        test::kBroker, {test::kBroker, TBrokerConnectionState::hcsBrokerConnected, 3});
    world.Settle();
    ASSERT_TRUE(guard()) << TKestroAPIPersistent::LastRoutingError();
    const auto requests = sent();
    ASSERT_EQ(requests.size(), 1U);
    EXPECT_EQ(requests[0].strAccountID, "ACC1");
    EXPECT_EQ(requests[0].AssetID, kPetr);
    EXPECT_EQ(requests[0].strPassword, test::kPassword);
    // The request named "trail" only. What leaves has to contain the values of the stored rule,
    // since 11.5 stands nowhere but in the stop file.
    EXPECT_EQ(requests[0].Strategy->lstLossRules.at(0).StopRule.dTrailFreq, 11.5);
  });
}

}  // namespace
}  // namespace kestro
