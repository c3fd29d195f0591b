/*
 * Checks how results of the calculation reach the indicators of an asset and those who watch them.
 * TResultScene holds an asset with its manager; Show hands the manager an indicator with the ID 1
 * and subscribes a viewer, and Add sends results to that ID. Viewers note the index they are told,
 * so a test can compare the calls as well as the stored data. TRequests takes the place of the
 * global data manager and notes what is asked of it. Two tests use RunOnThread and WaitFor, since
 * progress or results arrive there only after a while.
 */
#include <gtest/gtest.h>

#include <stdexcept>

#include "assets/AssetScene.h"
#include "assets/DataU.h"
#include "core/TranslatorU.h"
#include "dataload/CurrencyConverterBaseU.h"
#include "dataload/DataLoaderU.h"
#include "indicators/AssetIndicatorManagerU.h"
#include "indicators/ProfileDataU.h"
#include "indicators/StrategyDataU.h"
#include "records/IndicatorCatalogue.h"
#include "support/IdleCalculation.h"
#include "support/IdleDataLoader.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

// Notes the index before it throws, so a failing call is visible in Told as well.
struct TViewer final : IIndicatorSubscriber {
  void OnIndicatorData(TIndicatorData&, int32_t nIndex) override {
    Told.push_back(nIndex);
    if (bFails) throw std::runtime_error("no");
  }
  void OnIndicatorColor(TIndicatorData&, int32_t nIndex) override { Colors.push_back(nIndex); }
  void OnIndicatorWidth(TIndicatorData&, int32_t) override {}
  void OnIndicatorProgress(TIndicatorData& Sender) override { Progress.push_back(Sender.LoadingProgress()); }
  std::vector<int32_t> Told, Colors, Progress;
  bool bFails = false;
};

// What the calculation thread is asked for.
struct TRequests final : TIdleDataManager {
  // TResultScene declares this object first, so the global pointer is set before the manager
  // exists and cleared after it is gone.
  TRequests() { g_DataManager = this; }
  ~TRequests() { g_DataManager = nullptr; }
  void RequestIndicatorDataSerie(RequestSerieRec Request) override { Requested.push_back(Request.nID); }
  void UnrequestIndicatorDataSerie(int32_t nID, const TDataSerieIdentifier&, IndicatorType) override {
    Unrequested.push_back(nID);
  }
  void RequestAdjustmentData(const TAssetIdentifier&) override { ++nAdjustments; }
  void UnrequestAdjustmentData(const TAssetIdentifier&) override { --nAdjustments; }

  std::vector<int32_t> Requested, Unrequested;
  // Requests less withdrawals, so 0 means that nothing is left open.
  int nAdjustments = 0;
};

// An asset that shows one indicator, with the ID 1.
struct TResultScene {
  // The manager becomes the owner; the reference is good only as long as it keeps the indicator.
  template <class Data, class... Arguments>
  Data& Show(const Arguments&... arguments) {
    RequestSerieRec request{.DataSerieID = {Asset->GetAssetID(), TDataSerieLevel::Minute, 5, 1}, .nID = 1};
    auto& data = static_cast<Data&>(Manager.AddIndicator(std::make_unique<Data>(request, arguments...)));
    data.AddSubscriber(&Viewer);
    return data;
  }
  template <class Result>
  void Add(Result result) {
    result.nID = 1;
    Manager.AddResults(std::vector{std::move(result)});
  }

  TRequests Requests;
  TScene Scene;
  std::unique_ptr<TAsset> Asset = Scene.Make("WINZ25", 'F');
  TAssetIndicatorManager Manager{*Asset};
  TViewer Viewer;
};

TEST(IndicatorData, PutsRowsIntoLinesThatEndTogether) {
  TResultScene scene;
  auto& data = scene.Show<TIndicatorData>();
  TViewer failing;
  failing.bFails = true;
  // Puts the failing viewer in front, which shows that its exception does not keep the next one
  // from being told.
  data.RemoveSubscriber(&scene.Viewer);
  data.AddSubscriber(&failing);
  data.AddSubscriber(&scene.Viewer);
  const double none = std::numeric_limits<double>::quiet_NaN();
  using TResult = IndicatorResultRec;
  scene.Add(TResult{.Serie = {{1, 2, 3}, {5}}});
  scene.Add(TResult{.arCotacao = {{30, 50}, {4, none}, {6, 7}}, .nValueIndex = 2});
  scene.Add(TResult{.arCotacao = {{9, none}}, .nValueIndex = 0});
  EXPECT_EQ(data.Data(), (TDoubleListArray{{9, 2, 30, 4, 6}, {50, 7}}));
  // The last entries of both lines belong to index 4. Rows for indexes 1 and 2 therefore put 8 and
  // 9 in front of 50 and 7, which hold indexes 3 and 4.
  scene.Add(TResult{.arCotacao = {{2, 8}, {3, 9}}, .nValueIndex = 1});
  EXPECT_EQ(data.Data()[1], (TDoubleArray{8, 9, 50, 7})) << "the line begins earlier now";
  // No indicator has the ID 2, so this result vanishes without a call.
  scene.Manager.AddResults(std::vector{TResult{.nID = 2, .Serie = {{1}}}});
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{0, 2, 0, 1}));
  EXPECT_EQ(failing.Told, (std::vector<int32_t>{0})) << "it is told nothing more";

  EXPECT_EQ(data.LoadingProgress(), 100);
  // Shown progress is 10 plus nine tenths of what comes in: 0 gives 10, and 5 gives 14.5, cut to
  // 14. For 200 there is no call.
  for (const int32_t progress : {0, 5, 200}) scene.Manager.AddIndicatorProgress(1, progress);
  EXPECT_EQ(scene.Viewer.Progress, (std::vector<int32_t>{10, 14}));

  scene.Add(IndicatorColorResultRec{.Serie = {{7, 7}}});
  scene.Add(IndicatorColorResultRec{.arCotacao = {8}, .nValueIndex = 1});
  scene.Add(IndicatorStyleResultRec{.Serie = {3}});
  EXPECT_EQ(data.Colors(), (TColorListArray{{7, 8}}));
  EXPECT_EQ(data.Styles(), (TIntegerArray{3}));
  EXPECT_EQ(scene.Viewer.Colors, (std::vector<int32_t>{0, 1}));
}

TEST(IndicatorData, KnowsTheExtremesOfIndicatorsOfUsers) {
  for (const IndicatorType type : {IndicatorType::itLanguageIndicator, IndicatorType::itRSI}) {
    TIndicatorData data({.itpIndicator = type});
    // Three lines of two positions. At position 0 only the -2 is a value, at position 1 the range
    // is 4 to 9, and position 2 lies behind the end and gives zeros.
    data.AddSerie({{.Serie = {{EmptyValueMarker, 4}, {-2, 9}, {EmptyValueMarker, 5}}}});
    const bool isOfUser = type == IndicatorType::itLanguageIndicator;
    const double expected[][2] = {{-2, -2}, {9, 4}, {0, 0}};
    for (int32_t index = 0; index < 3; ++index) {
      double most = 1, least = 1;
      data.GetMaxMin(index, most, least);
      EXPECT_EQ(most, isOfUser ? expected[index][0] : 0);
      EXPECT_EQ(least, isOfUser ? expected[index][1] : 0);
    }
  }
}

TEST(AssetIndicatorManager, SharesIndicatorsAndKeepsThemForAWhile) {
  RunOnThread([] {
    TResultScene scene;
    TViewer second;
    // The comparison gives factor 1 for the scene's viewer and 0 for second, and both must get the
    // same indicator.
    const auto get = [&](IndicatorType type, int32_t offset, TViewer& viewer) {
      return &scene.Manager.GetIndicatorDataSerie(
          {.DataSerieID = {scene.Asset->GetAssetID(), TDataSerieLevel::Minute, offset, &viewer != &second},
           .itpIndicator = type},  // no factor means the same as 1
          &viewer);
    };
    TIndicatorData* const first = get(IndicatorType::itRSI, 5, scene.Viewer);
    EXPECT_EQ(get(IndicatorType::itRSI, 5, second), first);
    EXPECT_NE(get(IndicatorType::itRSI, 1, second), first);
    EXPECT_NE(dynamic_cast<TBoletadaData*>(get(IndicatorType::itBoletada, 5, second)), nullptr);
    const int32_t id = first->ID();
    EXPECT_EQ(scene.Requests.Requested, (std::vector<int32_t>{id, id + 1, id + 2}));
    // Up to 9 the progress moves by itself; 10 is the lowest number that progress from the
    // calculation leads to.
    EXPECT_TRUE(WaitFor([&] { return first->LoadingProgress() == 9; })) << "it moves while one waits";
    EXPECT_EQ(scene.Viewer.Progress, (std::vector<int32_t>{1, 2, 3, 4, 5, 6, 7, 8, 9}));

    // An exception ends the calls to second, but it still counts as a holder, so the release by
    // the first viewer does not free the indicator.
    second.bFails = true;
    scene.Manager.AddResults(std::vector{IndicatorResultRec{.nID = id, .Serie = {{1}}}});
    EXPECT_TRUE(scene.Manager.ReleaseIndicatorDataSerie(*first, &scene.Viewer, false)) << "he still holds it";
    EXPECT_FALSE(scene.Manager.ReleaseIndicatorDataSerie(*first, &second, false));
    // A released indicator no longer counts, yet it can be found until ReleasePending. Coming back
    // in between needs no new request.
    EXPECT_EQ(scene.Manager.IndicatorCount(), 2u);
    EXPECT_EQ(scene.Manager.FindIndicator(id), first) << "results still reach it";
    EXPECT_EQ(get(IndicatorType::itRSI, 5, second), first) << "somebody came back";
    EXPECT_EQ(scene.Requests.Requested.size(), 3u);
    scene.Manager.ReleaseIndicatorDataSerie(*first, &second, false);
    scene.Manager.ReleasePending();
    EXPECT_EQ(scene.Manager.FindIndicator(id), nullptr);
    // The request is withdrawn only when the indicator is really dropped, not at the earlier
    // release.
    EXPECT_EQ(scene.Requests.Unrequested, (std::vector<int32_t>{id}));
  });
}

// Keeps the object that waits for a release, so that the test can choose the moment of
// ReleaseObjects.
struct TReleaseLoader final : TIdleDataLoader {
  TReleaseLoader() { g_DataLoader = this; }
  ~TReleaseLoader() { g_DataLoader = nullptr; }
  void AddReleaseSubscriber(IAssetReleasable* subscriber, const TAssetIdentifier&) override {
    pWaiting = subscriber;
  }
  IAssetReleasable* pWaiting = nullptr;
};

TEST(AssetIndicatorManager, FreesWhatNobodyShows) {
  TReleaseLoader loader;
  for (const bool immediate : {false, true}) {
    TResultScene scene;
    auto& data = scene.Show<TIndicatorData>();
    scene.Manager.ReleaseIndicatorDataSerie(data, &scene.Viewer, immediate);
    EXPECT_NE(scene.Manager.FindIndicator(1), nullptr) << "whoever released it may be in a call of it";
    // An immediate release is carried out by this call, after which data must not be used;
    // otherwise the indicator outlasts it.
    EXPECT_EQ(loader.pWaiting->ReleaseObjects(), immediate);
    EXPECT_EQ(scene.Manager.FindIndicator(1) == nullptr, immediate);
  }
}

TEST(AssetIndicatorManager, LoadsAgainWhatHasAnAfterMarket) {
  using enum TDataSerieLevel;
  // ResetIndicatorsProgress(true) puts only the series with hasAfterMarket back to 0, with false
  // all of them go back. The level alone does not decide: trades with offset 5 are reset, those
  // with offset 1 are not.
  const struct {
    TDataSerieLevel Level;
    int32_t nOffset;
    bool hasAfterMarket;
  } cases[] = {{Minute, 1, true}, {Trade, 5, true}, {Trade, 1, false}, {Renko, 5, false}, {Day, 1, false}};
  for (const auto& [level, offset, hasAfterMarket] : cases) {
    TResultScene scene;
    RequestSerieRec request{.DataSerieID = {scene.Asset->GetAssetID(), level, offset, 1}, .nID = 1};
    const TIndicatorData& data = scene.Manager.AddIndicator(std::make_unique<TIndicatorData>(request));
    for (const bool afterMarket : {true, false}) {
      scene.Manager.AddIndicatorProgress(1, 100);
      scene.Manager.ResetIndicatorsProgress(afterMarket);
      EXPECT_EQ(data.LoadingProgress(), afterMarket && !hasAfterMarket ? 100 : 0) << static_cast<int>(level);
    }
  }
}

// The road through the data loader, where a program may read series.
TEST(AssetIndicatorManager, BelongsToEveryAsset) {
  RunOnThread([] {
    g_bAllowAssetData = true;
    TRequests requests;
    TScene scene;
    CreateDataLoader();
    auto& loader = static_cast<TBaseDataLoader&>(*g_DataLoader.load());
    TAsset& asset = *loader.GetAsset({"WINZ25", 'F', 0}, "");
    auto& manager = dynamic_cast<TAssetIndicatorManager&>(*asset.Indicators());
    TViewer viewer;
    const auto get = [&](TDataSerieLevel level) {
      return &manager.GetIndicatorDataSerie(
          {.DataSerieID = {asset.GetAssetID(), level, 1, 1}, .itpIndicator = IndicatorType::itBoletada},
          &viewer);
    };
    const auto& minutes = static_cast<TBoletadaData&>(*get(TDataSerieLevel::Minute));
    const TIndicatorData& days = *get(TDataSerieLevel::Day);
    const auto send = [&](int32_t index, std::optional<std::vector<BoletadaRec>> all = {}) {
      BoletadaResultRec result{asset.GetAssetID(), minutes.ID(), std::move(all), {}, index};
      loader.SerieResults()->AddIndicatorResultsSafe(std::vector{result});
    };
    send(0);  // void, since everything comes
    send(0, std::vector<BoletadaRec>(2));
    send(2);
    for (const int32_t id : {minutes.ID(), days.ID()})
      loader.SerieResults()->AddIndicatorProgressSafe(asset.GetAssetID(), id, 100);
    EXPECT_TRUE(WaitFor([&] { return days.LoadingProgress() == 100 && minutes.Boletadas().size() == 3; }));
    // The three results lead to a single call, with the lowest index.
    EXPECT_EQ(viewer.Told, (std::vector<int32_t>{0}));

    loader.SetShowIntraAfter(true);
    EXPECT_EQ(minutes.LoadingProgress(), 0);
    EXPECT_EQ(days.LoadingProgress(), 100);
    // Copied because minutes refers to a freed object after ReleasePending.
    const int32_t id = minutes.ID();
    manager.ReleaseIndicatorDataSerie(*manager.FindIndicator(id), &viewer, false);
    loader.ReleasePending();
    EXPECT_EQ(manager.FindIndicator(id), nullptr);

    loader.SerieResults()->AddAdjustmentDataSafe(asset.GetAssetID(), 130'500, true);
    EXPECT_TRUE(WaitFor([&] { return CurrentPrice(asset) == 130'500; })) << "the best that is known";
    DestroyDataLoader();
    g_bAllowAssetData = g_bShowIntraAfter = false;
  });
}

TEST(TradeStrategyData, ReplacesTradesFromAPosition) {
  TResultScene scene;
  auto& data = scene.Show<TTradeStrategyData>();
  // A list replaces what stands from Index on: 3 kept and 2 new give 5. An empty list keeps up to
  // and including Index, so 2 leaves three and -1 none. An Index behind the end appends, 3 + 1 =
  // 4, though the viewer is still told 9.
  const struct {
    int32_t Index;
    size_t nTrades, nResult;
  } cases[] = {{0, 6, 6}, {3, 2, 5}, {2, 0, 3}, {9, 1, 4}, {-1, 0, 0}};
  for (const auto& [index, trades, result] : cases) {
    data.NotifyTradeStrategy({.Serie = std::vector<TradeStgRec>(trades), .Index = index});
    EXPECT_EQ(data.Trades(LanguageTradeType::lttOpen).size(), result);
  }
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{0, 3, 2, 9, 0}));
}

TEST(TradeStrategyData, TellsAnOptimizerOfTheWhole) {
  TResultScene scene;
  auto& data = scene.Show<TTradeStrategyData>();
  data.SetOptimizer(true);
  using enum LanguageTradeType;
  // The viewer hears nothing until each of the three sides has come; the second lttClose does not
  // stand in for another. The call then gives 0, not the Index of 2.
  for (const LanguageTradeType side : {lttClose, lttClose, lttPending, lttOpen}) {
    EXPECT_TRUE(scene.Viewer.Told.empty());
    scene.Add(IndicatorTradeResultRec{.Serie = std::vector<TradeStgRec>(5), .Index = 2, .Side = side});
  }
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{0}));
  EXPECT_EQ(data.LoadingProgress(), 100);
}

TEST(TradeStrategyData, KeepsVariablesBehindTheNewOnes) {
  TResultScene scene;
  auto& data = scene.Show<TTradeStrategyData>();
  scene.Add(IndicatorXRaysRec{.lstVars = {{.strName = "a"}, {.strName = "b"}}});
  // Replaces from the front: c takes the place of a, and b stays.
  scene.Add(IndicatorXRaysRec{.lstVars = {{.strName = "c"}}});
  ASSERT_EQ(data.XRayVars().size(), 2u);
  EXPECT_EQ(data.XRayVars()[0].strName + data.XRayVars()[1].strName, "cb");
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{0, 0}));
  scene.Add(IndicatorSelectResultRec{.Selected = true});  // of another kind
  EXPECT_EQ(scene.Viewer.Told.size(), 2u);
}

TEST(VolumeProfileData, MakesTheLevelsOnTheWayToAPrice) {
  using TList = std::vector<double>;
  // A trade also makes the levels between it and those known. From 10 to 11 by 0.5 this adds 10.5,
  // so 11 lands at index 2; 9.5 goes in front, at 0. 1e300 and NAN make no levels and no calls.
  // The sector Index steps by 1 in spite of its increment of 0.2, and an increment of 0 leads to
  // steps of 0.01.
  const struct {
    const char* strSector;
    double dIncrement;
    TList traded, levels;
    std::vector<int32_t> told;
  } cases[] = {{"", 0.5, {10, 11, 9.5, 1e300, NAN}, {9.5, 10, 10.5, 11}, {0, 2, 0}},
               {"Index", 0.2, {10, 12, 9}, {9, 10, 11, 12}, {0, 2, 0}},
               {"", 0, {10, 10.02}, {10, 10.01, 10.02}, {0, 2}}};
  for (const auto& [sector, increment, traded, levels, told] : cases) {
    TResultScene scene;
    TNewTickerInfo info = scene.Asset->Info();
    info.strSetor = *sector ? TTranslator::Translate("CustomDataSerieU", sector) : "";
    info.dPriceBookInc = increment;
    info.nTickSizeDenominator = 2;
    scene.Asset->AddDescription(info);
    auto& data = scene.Show<TVolumeProfileData>(*scene.Asset);
    VolumeProfileResultRec result;
    // A price needs a period to go into, so a full list with one empty period comes first.
    result.lstVolume.emplace(1);
    scene.Add(result);
    result.lstVolume.reset();
    result.nQtdMax = 1;
    for (const double price : traded) {
      result.Price.curPrice = price;
      scene.Add(result);
    }
    TList prices;
    for (const VolumePriceRec& level : data.Periods().back().lstPrices) prices.push_back(level.curPrice);
    EXPECT_EQ(prices, levels);
    std::vector<int32_t> expected = told;
    // The full list is told as kAllChanged. The largest quantity changes just once, with the first
    // price, which adds kLargestChanged behind its index.
    expected.insert(expected.begin(), TVolumeProfileData::kAllChanged);
    expected.insert(expected.begin() + 2, TVolumeProfileData::kLargestChanged);
    EXPECT_EQ(scene.Viewer.Told, expected);
  }
}

TEST(TPOProfileData, ChangesThePricesOfTheLastDay) {
  TResultScene scene;
  auto& data = scene.Show<TTPOProfileData>(*scene.Asset);
  MarketProfileResultRec result;
  result.MarketPrice.curPrice = 105;
  scene.Add(result);  // of a day that is not known
  result.lstProfiles.emplace(2);
  result.lstProfiles->back().lstPrices.push_back({.curPrice = 100});
  result.lstProfiles->back().curOpen = 9;
  scene.Add(result);
  result.lstProfiles.reset();
  // With prices 5 apart, 105 is the level after 100, at index 1. The update takes over the close
  // of 11 but leaves the open of 9.
  result.MarketPrice.nTPO = 3;
  result.curClose = 11;
  scene.Add(result);
  EXPECT_EQ(data.Profiles().back().lstPrices.at(1).nTPO, 3);
  EXPECT_EQ(data.Profiles().back().curOpen, 9);
  EXPECT_EQ(data.Profiles().back().curClose, 11);
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{0, 1}));
}

TEST(CandleAgressorData, KeepsThePricesOfACandle) {
  TResultScene scene;
  auto& data = scene.Show<TCandleAgressorData>(*scene.Asset);
  const auto add = [&](int32_t index, double price, int64_t quantity) {
    CandleAgressorResultRec result{.arPrice = {{.dPrice = price, .nQtd = quantity}}, .nCandleIndex = index};
    result.Candle.nMaxBuy = quantity;
    scene.Add(result);
  };
  add(0, 100, 1);
  add(0, 110, 2);  // futures of this index move by 5
  add(-1, 100, 3);
  add(7, 20, 4);  // behind the last one
  // Index -1 was dropped, and index 7 was appended as candle 1.
  ASSERT_EQ(data.Candles().size(), 2u);
  EXPECT_EQ(data.Candles()[0].nMaxBuy, 2);
  ASSERT_EQ(data.Candles()[0].lstPrices.size(), 3u);
  EXPECT_EQ(data.Candles()[0].lstPrices[0].nQtd, 1);
  EXPECT_EQ(data.Candles()[0].lstPrices[2].nQtd, 2);
  EXPECT_EQ(data.Candles()[1].lstPrices[0].nQtd, 4);
  // Single candles are stored without a call; a full list brings one.
  EXPECT_TRUE(scene.Viewer.Told.empty());
  scene.Add(CandleAgressorResultRec{.lstCandles = std::vector<CandleAgressorRec>(1)});
  EXPECT_EQ(data.Candles().size(), 1u);
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{0}));
}

TEST(BoletadaData, DropsWhatLeavesAGap) {
  TResultScene scene;
  auto& data = scene.Show<TBoletadaData>();
  const auto at = [](int32_t index) { return BoletadaResultRec{.nID = 1, .nItemIndex = index}; };
  // A batch leads to one call with its lowest stored index. 7 leaves a gap after 1 and is dropped,
  // as is -1. In the next batch 2 is appended and 1 replaced, told as 1. The 4 would leave out 3
  // and causes no call.
  scene.Manager.AddResults(std::vector{at(0), at(1), at(7), at(-1)});
  scene.Manager.AddResults(std::vector{at(2), at(1)});
  scene.Manager.AddResults(std::vector{at(4)});
  EXPECT_EQ(data.Boletadas().size(), 3u);
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{0, 1}));
}

TEST(AgentAssetData, AddsUpWhatCameLast) {
  TResultScene scene;
  auto& data = scene.Show<TAgentAssetData>();
  const auto agent = [](int32_t id, int64_t buys, int64_t sells) {
    return AgentAssetRec{.nAgentID = id, .nBuyQtd = buys, .nSellQtd = sells};
  };
  scene.Add(AgentAssetResultRec{.lstAgents = {{agent(3, 10, 30), agent(8, 5, 1)}}, .nQtdTotal = 46});
  // Balances are added by size: |10 - 30| + |5 - 1| = 24.
  EXPECT_EQ(data.NetTotal(), 24);
  scene.Add(AgentAssetResultRec{.Agent = agent(3, 11, 30), .nQtdTotal = 47});
  // The update for one agent carries no list, and the total is then 0, while Agents keeps both.
  EXPECT_EQ(data.NetTotal(), 0);
  EXPECT_EQ(data.QtdTotal(), 47);
  EXPECT_EQ(data.Agents().size(), 2u);
  EXPECT_EQ(data.Agents().at(8).strAgent, "-") << "not known";
  EXPECT_EQ(data.Agents().at(3).nBuyQtd, 11);
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{0}));
}

TEST(AgentAssetTimeLineData, RanksByTheSizeOfBalances) {
  TResultScene scene;
  auto& data = scene.Show<TAgentAssetTimeLineData>();
  // The low 32 bits of this number are zero, so a comparison cut to 32 bits would take it for 0
  // and rank it last.
  const int64_t huge = int64_t{-1} << 32;
  const auto agent = [](int32_t id, int64_t net) {
    return AgentAssetTimelineRec{.nAgentID = id, .lstTimeLine = {{}, {}}, .nNetQtd = net};
  };
  scene.Add(AgentAssetTimelineResultRec{
      .nUpdateIndex = -1, .lstAgents = {agent(1, 20), agent(2, huge), agent(3, 40)}, .lstTimeRec = {{}, {}}});
  // Agent 1 moves to a balance of size 50 and passes the 40 of agent 3; agent 4 is unknown and not
  // added. Two entries from index 1 on leave 1 + 2 = 3 in the time line.
  scene.Add(AgentAssetTimelineResultRec{
      .nUpdateIndex = 1, .lstAgents = {agent(1, -50), agent(4, 99)}, .lstTimeRec = {{}, {}}});
  std::vector<int32_t> ranking;
  for (const AgentAssetTimelineRec& each : data.Ranking()) ranking.push_back(each.nAgentID);
  EXPECT_EQ(ranking, (std::vector<int32_t>{2, 1, 3}));
  EXPECT_EQ(data.Ranking()[1].lstTimeLine.size(), 3u);
  EXPECT_EQ(data.Times().size(), 3u);
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{0, 1}));
}

struct TPriceViewer final : IAdjustmentDataNotifiable {
  void OnAdjustmentChanged() override {
    if (++nCalls == 2) throw std::runtime_error("no");
  }
  int nCalls = 0;
};

TEST(AssetIndicatorManager, KeepsTheSettlementPriceOfFutures) {
  TResultScene scene;
  EXPECT_EQ(TAssetIndicatorManager(*scene.Scene.Make("PETR4", 'B')).AdjustmentData(), nullptr);
  TPriceViewer subscriber, other;
  scene.Manager.AdjustmentData()->AddNotifiable(&subscriber);
  scene.Manager.AdjustmentData()->AddNotifiable(&other);
  // One request serves both subscribers and is withdrawn only when the last has gone.
  EXPECT_EQ(scene.Requests.nAdjustments, 1);
  scene.Manager.AdjustmentData()->RemoveNotifiable(&other);
  EXPECT_EQ(scene.Requests.nAdjustments, 1);
  for (const bool preview : {true, true}) scene.Manager.AddAdjustmentData(5, preview);
  EXPECT_EQ(subscriber.nCalls, 1);
  EXPECT_EQ(scene.Manager.AdjustmentPrice(), 5);
  // The final value counts as a change even at the same price. The subscriber throws on this
  // second call and is dropped, and with the last one gone the request is withdrawn.
  for (const bool preview : {false, true}) scene.Manager.AddAdjustmentData(5, preview);
  EXPECT_EQ(subscriber.nCalls, 2) << "it failed";
  EXPECT_EQ(scene.Requests.nAdjustments, 0) << "nobody is left";
}

}  // namespace
}  // namespace kestro::test
