/*
 * Checks how events such as dividends and splits become factors for the prices and quantities of
 * earlier days, and how the list of events is kept in step with the server and in a file. Tests of
 * a single asset give it events and the closes of TDays, then compare adjusted values. Tests of
 * the manager build one after the other on the same file, so that the second knows just what the
 * first left there. Requests to the server and messages to the loader are caught by TAdjustScene,
 * which must outlive the objects that use it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <ranges>

#include "calc/CalcAdjustManagerU.h"
#include "calc/CalcScene.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"
#include "support/IdleCalcData.h"

namespace kestro::test {
namespace {

using enum AdjustType;

const TAssetIdentifier kPetr{"PETR4", 'B', 0};

// Closes 20, 40, 0 on the days 100, 101, 102.
class TDays final : public TIdleCalcData {
 public:
  int32_t DailyCount() const override { return 3; }
  TDailyBar GetDailyQuote(int32_t nIndex) const override {
    TDailyBar day;
    day.Quote.dtDate = 100 + nIndex;
    // Gives 20 and 40 for the first two days. The 0 of the third stands for a day without a usable
    // close.
    day.Raw.dClose = nIndex == 2 ? 0 : 20 + 20 * nIndex;
    // The real one asks for adjusted values here.
    if (pAdjusts) pAdjusts->AjustaPreco(1, 100, true);
    return day;
  }
  // While this is null, reading a day has no side effect. Once set, each read calls back into the
  // asset that may be reading the days just then, and the asset has to bear that.
  TCalcAdjustAsset* pAdjusts = nullptr;
};

class TEvents final : public TIdleDataLoader {
 public:
  void AddAdjustFullSafe(AdjustMessageResultRec adjusts,
                         std::vector<TAdjustMultiplier> multipliers) override {
    // Keeps the sizes alone: events first, multipliers second.
    arCounts.push_back({adjusts.lstAdjusts.size(), multipliers.size()});
  }
  std::vector<std::pair<size_t, size_t>> arCounts;
};

struct TAdjustScene : TCalcScene {
  // The global points into this object, so a scene is declared before the managers and assets of a
  // test and is destroyed after them.
  TAdjustScene() { g_DataLoader = &Events; }
  TEvents Events;
  int Requests() const { return Feed.Count("SubscribeAdjustHistory PETR4_B_0"); }
};

// With isAmount the value is money per share, which needs a close to become a factor; without it
// the value is the factor itself. An event that does not change the price acts on quantities.
TAdjustmentRec Event(TDateTime date, AdjustType type, double value, bool isAmount, bool changesPrice = true) {
  TAdjustmentRec event;
  event.atTipo = type;
  event.dValue = value;
  event.dtAjuste = date;
  event.bSoma = isAmount;
  event.bAfetaPreco = changesPrice;
  return event;
}

TEST(CalcAdjust, MakesMultipliersOfEvents) {
  const auto dividend = [](TDateTime date, double value) { return Event(date, ajtDividendo, value, true); };
  const auto split = [](TDateTime date, double value) { return Event(date, ajtDesdobramento, value, false); };
  // An amount is divided by the last close before its day: a dividend of 1 on day 101 meets the
  // close 20 of day 100, so 100 becomes 100 * (1 + 1/20) = 105. On day 101.5 the close is 40,
  // which gives 102.5. Without such a close, or with a close of 0, the event has no effect.
  // Amounts of one kind and day are added first: 1 + 2 gives 1 + 3/20, thus 115.
  const struct {
    const char* strName;
    std::vector<TAdjustmentRec> lstEvents;
    double dPrice, dLaterPrice;  // what 100 of the days 100 and 101 are worth
    int64_t nQtd;                // what 3 pieces of the first day are
  } cases[] = {
      {"none", {}, 100, 100, 3},
      {"dividend", {dividend(101, 1)}, 105, 100, 3},
      {"dividend on a day without trading", {dividend(101.5, 1)}, 102.5, 102.5, 3},
      {"before all closes", {dividend(100, 1), split(101, 0.5)}, 50, 100, 3},
      {"after a close of 0", {dividend(103, 1)}, 100, 100, 3},
      {"split", {split(101, 0.5), split(102, 0.5)}, 25, 50, 3},
      {"quantity", {Event(101, ajtDesdobramento, 0.5, false, false)}, 100, 100, 2},
      {"changes nothing",
       {dividend(101, 0), split(101, 1), Event(101, ajtDividendo, -1, false, false)},
       100,
       100,
       3},
      {"two on one day are one", {dividend(101, 1), dividend(101, 2)}, 115, 100, 3},
      {"of two kinds", {Event(101, ajtGrupamento, 1, true), dividend(101, 1)}, 105 * 1.1, 100, 3},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.strName);
    TDays days;
    TCalcAdjustAsset asset(kPetr);
    days.pAdjusts = &asset;
    for (const TAdjustmentRec& event : row.lstEvents) asset.AddAdjustEntry(event);
    // Without daily closes the price comes back unchanged.
    EXPECT_EQ(asset.AjustaPreco(100, 100, true), 100);  // no days are known
    asset.SetData(&days);
    // With true as the last argument, dividends and splits both count, although no view was
    // chosen.
    EXPECT_DOUBLE_EQ(asset.AjustaPreco(100, 100, true), row.dPrice);
    EXPECT_DOUBLE_EQ(asset.AjustaPreco(100, 101, true), row.dLaterPrice);
    // The way back must undo the factor exactly, whatever events made it.
    EXPECT_DOUBLE_EQ(asset.DesajustaPreco(row.dPrice, 100, true), 100);
    // An event acts on the days before its own, so even the dividend of day 103 leaves a price of
    // that day alone.
    EXPECT_EQ(asset.AjustaPreco(100, 103, true), 100);
    // A price as small as this counts as 0.
    EXPECT_EQ(asset.AjustaPreco(1e-9, 100, true), 0);
    // Quantities are rounded to whole pieces: 3 * 0.5 = 1.5 becomes 2.
    EXPECT_EQ(asset.AjustaQuantidade(3, 100, true), row.nQtd);
  }
}

TEST(CalcAdjust, ShowsTheEventsInView) {
  TDays days;
  TCalcAdjustAsset asset(kPetr);
  asset.SetData(&days);
  asset.AddAdjustEntry(Event(101, ajtDividendo, 1, true));
  asset.AddAdjustEntry(Event(102, ajtDesdobramento, 0.5, false));
  using enum TDataserieAdjustType;
  // The dividend gives 1 + 1/20 = 1.05 and the split 0.5. Each view picks one of them, none, or
  // the product 0.525.
  const struct {
    TAdjustView View;
    TDataserieAdjustType datType;
    double dPrice;
  } cases[] = {{{false, false}, datNone, 100},
               {{true, false}, datAdjust, 105},
               {{false, true}, datSplit, 50},
               {{true, true}, datBoth, 52.5}};
  for (const auto& row : cases) {
    asset.ChangeAdjustView(row.View);
    // False makes the price follow the view that was just set.
    EXPECT_DOUBLE_EQ(asset.AjustaPreco(100, 100, false), row.dPrice);
    EXPECT_DOUBLE_EQ(asset.AjustaVolume(100, 100, false), row.dPrice);
    // Here the kind of events is an argument, and the result must agree with the view of the same
    // kind.
    EXPECT_DOUBLE_EQ(asset.AddAdjustPrice(100, 100, row.datType), row.dPrice);
  }
}

TEST(CalcAdjust, ChecksTheListAgainstTheServers) {
  TAdjustScene scene;
  std::vector<TAdjustmentRec> events{Event(101, ajtDividendo, 1, true), Event(102, ajtDividendo, 2, true)};
  events[0].strObserv = "açúcar €";
  // Taken over the whole list, also where the messages below carry just a part of it.
  const uint32_t checksum = AdjustListChecksum(events);
  TDays days;
  TCalcAdjustAsset asset(kPetr);
  const auto values = [&] {
    std::vector<double> found;
    for (const TAdjustmentRec& event : asset.lstAdjusts()) found.push_back(event.dValue);
    return found;
  };

  // Nobody has use for the list here: it is taken, and never asked for.
  asset.AddAdjustList(events, checksum);
  // Replaces the events from the date of its first entry on and keeps the earlier ones. The
  // checksum is that of the resulting list, so 1 and 2 together still match.
  asset.AddAdjustList({events[1]}, checksum);  // from that day on
  EXPECT_EQ(values(), (std::vector<double>{1, 2}));
  asset.AddAdjustList({events[1]}, checksum + 1);
  EXPECT_EQ(scene.Requests(), 0);
  asset.AddAdjustList(events, checksum);
  EXPECT_EQ(values(), (std::vector<double>{1, 2}));

  // From here on the asset has daily data, and a list that does not match is worth a request.
  asset.SetData(&days);
  asset.AddAdjustList({events[1]}, checksum);
  EXPECT_EQ(scene.Requests(), 0);
  scene.Events.arCounts.clear();
  events[1].dValue = 3;
  // The part is new but the checksum is the old one. The merged list would be 1 and 3 and does not
  // match, so the list is requested and the old events stay in force meanwhile.
  asset.AddAdjustList({events[1]}, checksum);
  EXPECT_EQ(scene.Requests(), 1);
  EXPECT_EQ(values(), (std::vector<double>{1, 2}));
  asset.AddAdjustList(events, AdjustListChecksum(events));
  EXPECT_EQ(values(), (std::vector<double>{1, 3}));
  // Of the two empty lists one leads to another request, and after the second the events are gone.
  asset.AddAdjustList({}, 0);
  asset.AddAdjustList({}, 0);
  EXPECT_EQ(scene.Requests(), 2);
  EXPECT_TRUE(values().empty());
  // The loader heard of the list that was accepted and of the empty one, but not of the one
  // refused in between.
  EXPECT_EQ(scene.Events.arCounts, (std::vector<std::pair<size_t, size_t>>{{2, 2}, {0, 0}}));
}

TEST(CalcAdjust, KeepsEventsInAFile) {
  const std::string file = GetModuleFolder() + "NewAdjust.aju";
  TAdjustScene scene;
  std::vector<TAdjustmentRec> events;
  for (int day = 0; day < 40; ++day) {  // more than one record holds
    events.push_back(Event(day, ajtDividendo, day + 0.25, day % 2 == 0));
    events.back().strObserv = "açúcar €";
    events.back().strValue = std::to_string(day);
  }
  // Together with the 400 characters of the other event, these lengths lead past the size of a
  // record one character at a time, so an error of one at the limit cannot hide.
  const auto lengths = std::views::iota(size_t{515}, size_t{540});
  {
    TCalcAdjustManager manager;
    // Not each asset gets adjustments: this one is refused even though creation is asked for.
    EXPECT_EQ(manager.FindAsset({"BTC/USDT", 'Q', 0}, true), nullptr);
    manager.AdjustHistory({events, kPetr, AdjustListChecksum(events)});
    manager.AdjustHistory({events, {"PETR4", 'r', 0}, 0});  // a replay
    // Longer than a record can hold. The asset itself is found again below, but without this
    // event.
    manager.FindAsset({"LONG", 'B', 0}, true)->AddAdjustEntry({.strObserv = std::string(2'000, 'x')});
    for (const size_t length : lengths) {  // two that just fit into one record, or do not
      TCalcAdjustAsset& asset = *manager.FindAsset({"T" + std::to_string(length), 'B', 0}, true);
      asset.AddAdjustEntry({.strObserv = std::string(400, 'x')});
      asset.AddAdjustEntry({.strObserv = std::string(length, 'x')});
    }
  }
  {
    // Built after the first manager is gone, so whatever it knows has come from the file.
    TCalcAdjustManager manager;
    // False looks an asset up without creating it; otherwise the test would find what it has just
    // made itself.
    TCalcAdjustAsset* const asset = manager.FindAsset(kPetr, false);
    ASSERT_TRUE(asset);
    EXPECT_EQ(asset->lstAdjusts().size(), events.size());
    EXPECT_EQ(AdjustListChecksum(asset->lstAdjusts()), AdjustListChecksum(events));
    // The replay had the same events as the real asset but must leave no trace in the file.
    EXPECT_EQ(manager.FindAsset({"PETR4", 'r', 0}, false), nullptr);
    TCalcAdjustAsset* const without = manager.FindAsset({"LONG", 'B', 0}, false);
    ASSERT_TRUE(without);
    EXPECT_TRUE(without->lstAdjusts().empty());
    for (const size_t length : lengths) {
      const TAssetIdentifier AssetID{"T" + std::to_string(length), 'B', 0};
      TCalcAdjustAsset* const two = manager.FindAsset(AssetID, false);
      EXPECT_TRUE(two && two->lstAdjusts().size() == 2) << length;
      manager.RemoveAsset(AssetID);
    }
    manager.RemoveAsset({"LONG", 'B', 0});
    manager.RemoveAsset(kPetr);
  }
  // Each asset has been removed by now, and with the last one the file goes as well.
  EXPECT_FALSE(platform::FileExists(file));

  // The first format, without the exchange: it is found when somebody asks for the asset.
  using namespace std::string_literals;
  const std::string old = "\x02\x0F\0\0\0\x03\0ABC \0\0\0\x03"s;
  // The bytes in front belong to no record, and the reader has to find the one behind them.
  platform::WriteWholeFile(file, "rubbish" + old);
  TCalcAdjustManager manager;
  EXPECT_TRUE(manager.FindAsset({"ABC", 'B', 0}, false));
}

TEST(CalcAdjust, SurvivesAnyFile) {
  const std::string file = GetModuleFolder() + "NewAdjust.aju";
  TAdjustScene scene;
  {
    TCalcAdjustManager manager;
    for (const char* const ticker : {"A", "B"}) {
      TCalcAdjustAsset& asset = *manager.FindAsset({ticker, 'B', 0}, true);
      asset.AddAdjustEntry(Event(1, ajtDividendo, 1, true));
      asset.AddAdjustEntry(Event(2, ajtDividendo, 2, true));
    }
  }
  const std::string content = platform::ReadWholeFile(file);
  // Writes the file anew on each call, so nothing a manager did to it before matters. The result
  // is 0, 1 or 2.
  const auto countKnown = [&](const std::string& bytes) {
    platform::WriteWholeFile(file, bytes);
    TCalcAdjustManager manager;
    return (manager.FindAsset({"A", 'B', 0}, false) != nullptr) +
           (manager.FindAsset({"B", 'B', 0}, false) != nullptr);
  };
  // Spoils one byte after the other, including those that describe the records' structure.
  for (size_t at = 0; at < content.size(); ++at) {
    std::string damaged = content;
    damaged[at] = static_cast<char>(0xFF);
    EXPECT_GE(countKnown(damaged), 1) << at;  // the other asset's record is whole
    // For a file cut at either end no result is demanded; reading it must merely come to an end
    // without a crash.
    countKnown(content.substr(0, at));
    countKnown(content.substr(at));
  }
}

struct TViewer final : IAdjustListNotifiable {
  void AdjustListChange(IAssetSender& sender) override {
    // Takes the view at the moment of the message, so a viewer shows what its asset last
    // announced.
    View = static_cast<TCalcAdjustAsset&>(sender).View();
    ++nChanges;
  }
  TAdjustView View;
  int nChanges = 0;
};

// The next switch comes while assets still wait for the one before.
TEST(CalcAdjust, BringsAllAssetsToTheLastView) {
  TAdjustScene scene;
  // Created at full size, because the assets keep the addresses of these elements and the vector
  // must not move them.
  std::vector<TViewer> viewers(200);
  const auto asset = [](size_t index) { return TAssetIdentifier{"A" + std::to_string(index), 'B', 0}; };
  const auto arrived = [&](const TAdjustView& view) {
    return std::ranges::all_of(viewers, [&](const TViewer& viewer) { return viewer.View == view; });
  };
  TDataManager manager;
  manager.Start();
  auto& daemon = static_cast<TCalcDaemon&>(*manager.GetCalcDaemon());
  // Assets and viewers are reached through the daemon's Call, which has finished the work when it
  // returns; isDone below relies on that.
  daemon.Call(1, [&] {
    for (size_t index = 0; index < viewers.size(); ++index) {
      TCalcAdjustAsset& adjusts = *daemon.AdjustManager()->FindAsset(asset(index), true);
      adjusts.AddAdjustEntry(Event(101, ajtDividendo, 1, true));
      adjusts.AddAdjustListSubscriber(&viewers[index]);
    }
  });
  // Four switches without a pause between them. Two of the views are the same, but the last
  // differs from the others, so arriving there cannot be an accident of order.
  for (const TAdjustView& view : {TAdjustView{true, true}, {false, true}, {true, true}, {true, false}})
    manager.ChangeAdjustState(view.bAdjusts, view.bSplits);
  EXPECT_TRUE(WaitFor([&] {
    bool isDone = false;
    daemon.Call(1, [&] { isDone = arrived({true, false}); });
    Settle(manager);
    return isDone;
  }));
  // An asset may skip views that were already replaced, but must not announce more than one change
  // for each switch.
  EXPECT_TRUE(std::ranges::all_of(viewers, [](const TViewer& viewer) { return viewer.nChanges <= 4; }));
  manager.Release();
  manager.WaitFor();
}

TEST(CalcAdjust, NamesTheSeriesUnderIndicators) {
  TAdjustScene scene;
  TCalcAdjustManager manager;
  // Asks with the factor 7 throughout. Minutes and single days get 1, point-and-figure keeps its
  // 7, and series of several days or weeks get a number that depends on the view: 2 at first, then
  // 3, 4 and 5. Series made under different views thus have different identifiers.
  const auto factors = [&] {
    std::vector<int32_t> found;
    using enum TDataSerieLevel;
    for (const auto& [level, offset] :
         {std::pair{Minute, 5}, {Day, 1}, {Day, 5}, {Week, 1}, {PointFigure, 1}})
      found.push_back(manager.GetAdjustFactor({kPetr, level, offset, 7}));
    return found;
  };
  EXPECT_EQ(factors(), (std::vector{1, 1, 2, 2, 7}));
  TCalcAdjustAsset& asset = *manager.FindAsset(kPetr, true);
  // Returns the assets that still have to follow the new view. The factors change at once, before
  // the asset has done so.
  EXPECT_EQ(manager.ChangeAdjustView({true, false}), std::vector{kPetr});
  EXPECT_EQ(factors(), (std::vector{1, 1, 3, 3, 7}));
  asset.ChangeAdjustView(manager.View());
  // The asset has the manager's view now, so nothing is left to do.
  EXPECT_TRUE(manager.ChangeAdjustView({true, false}).empty());
  manager.ChangeAdjustView({false, true});
  EXPECT_EQ(factors(), (std::vector{1, 1, 4, 4, 7}));
  manager.ChangeAdjustView({true, true});
  EXPECT_EQ(factors(), (std::vector{1, 1, 5, 5, 7}));
}

}  // namespace
}  // namespace kestro::test
