#include <gtest/gtest.h>

#include "assets/AssetScene.h"
#include "indicators/AssetIndicatorManagerU.h"
#include "indicators/ProfileDataU.h"
#include "indicators/StrategyDataU.h"

namespace kestro::test {
namespace {

struct TViewer final : IIndicatorSubscriber {
  void OnIndicatorData(TIndicatorData&, int32_t nIndex) override { Told.push_back(nIndex); }
  void OnIndicatorColor(TIndicatorData&, int32_t) override {}
  void OnIndicatorWidth(TIndicatorData&, int32_t) override {}
  void OnIndicatorProgress(TIndicatorData&) override {}
  std::vector<int32_t> Told;
};

// An asset that shows one indicator, with the ID 1.
struct TResultScene {
  template <class Data, class... Arguments>
  Data& Show(const Arguments&... arguments) {
    RequestSerieRec request{.DataSerieID = {Asset->GetAssetID(), TDataSerieLevel::Minute, 5, 1}, .nID = 1};
    auto& data = static_cast<Data&>(Manager.AddIndicator(std::make_unique<Data>(request, arguments...)));
    data.AddSubscriber(&Viewer);
    return data;
  }

  TScene Scene;
  std::unique_ptr<TAsset> Asset = Scene.Make("WINZ25", 'F');
  TAssetIndicatorManager Manager{*Asset};
  TViewer Viewer;
};

TEST(IndicatorData, PutsRowsIntoLinesThatEndTogether) {
  TResultScene scene;
  auto& data = scene.Show<TIndicatorData>();
  const double none = std::numeric_limits<double>::quiet_NaN();
  scene.Manager.AddIndicatorSerie({.nID = 1, .Serie = {{1, 2, 3}, {5}}});
  scene.Manager.AddIndicatorSerie({.nID = 1, .arCotacao = {{30, 50}, {4, none}, {6, 7}}, .nValueIndex = 2});
  scene.Manager.AddIndicatorSerie({.nID = 1, .arCotacao = {{9, 9}}, .nValueIndex = 0});
  scene.Manager.AddIndicatorSerie({.nID = 2, .Serie = {{1}}});
  EXPECT_EQ(data.Data(), (TDoubleListArray{{9, 2, 30, 4, 6}, {50, 7}}));
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{0, 2, 0}));
  EXPECT_EQ(data.LoadingProgress(), 100);
  scene.Manager.AddIndicatorProgress(1, 5);
  EXPECT_EQ(data.LoadingProgress(), 14);

  scene.Manager.ReleaseIndicatorDataSerie(data);
  EXPECT_EQ(scene.Manager.FindIndicator(1), &data);
  scene.Manager.ReleasePending();
  EXPECT_EQ(scene.Manager.FindIndicator(1), nullptr);
}

TEST(TradeStrategyData, ReplacesTradesFromAPosition) {
  TResultScene scene;
  auto& data = scene.Show<TTradeStrategyData>();
  const struct {
    int32_t Index;
    size_t nTrades, nResult;
  } cases[] = {{0, 6, 6}, {3, 2, 5}, {2, 0, 3}, {9, 1, 4}, {-1, 0, 0}};
  for (const auto& [index, trades, result] : cases) {
    data.NotifyTradeStrategy({.Serie = std::vector<TradeStgRec>(trades), .Index = index});
    EXPECT_EQ(data.Trades(LanguageTradeType::lttOpen).size(), result);
  }
}

TEST(VolumeProfileData, MakesTheLevelsOnTheWayToAPrice) {
  TResultScene scene;
  auto& data = scene.Show<TVolumeProfileData>(TPriceGrid{1, 0.5});
  const auto add = [&](VolumeProfileResultRec result) {
    result.nID = 1;
    std::vector<VolumeProfileResultRec> results{std::move(result)};
    scene.Manager.AddResults(&TVolumeProfileData::AddVolumeProfile, std::move(results));
  };
  const auto at = [](double price) {
    VolumeProfileResultRec result;
    result.Price.curPrice = price;
    result.nQtdMax = 1;
    return result;
  };
  VolumeProfileResultRec all;
  all.lstVolume.emplace(1);
  add(all);
  for (const double price : {10.0, 11.0, 9.5, 1e300}) add(at(price));
  std::vector<double> prices;
  for (const VolumePriceRec& level : data.Periods().back().lstPrices) prices.push_back(level.curPrice);
  EXPECT_EQ(prices, (std::vector<double>{9.5, 10, 10.5, 11}));
  EXPECT_EQ(scene.Viewer.Told, (std::vector<int32_t>{TVolumeProfileData::kAllChanged, 0,
                                                     TVolumeProfileData::kLargestChanged, 2, 0}));
}

TEST(AgentAssetTimeLineData, RanksByTheSizeOfBalances) {
  TResultScene scene;
  auto& data = scene.Show<TAgentAssetTimeLineData>();
  AgentAssetTimelineResultRec all{.nID = 1, .nUpdateIndex = -1};
  for (const int64_t net : {int64_t{20}, int64_t{-5'000'000'000}, int64_t{40}})
    all.lstAgents.push_back({.nAgentID = static_cast<int32_t>(net % 100), .nNetQtd = net});
  data.AddAgentAssetTimeline({all});
  EXPECT_EQ(data.Ranking()[0].nNetQtd, -5'000'000'000);
  EXPECT_EQ(data.Ranking()[1].nNetQtd, 40);
}

struct TPriceViewer final : IAdjustmentDataNotifiable {
  void OnAdjustmentChanged() override { ++nCalls; }
  int nCalls = 0;
};

TEST(AssetIndicatorManager, KeepsTheSettlementPriceOfFutures) {
  TResultScene scene;
  EXPECT_EQ(TAssetIndicatorManager(*scene.Scene.Make("PETR4", 'B')).AdjustmentData(), nullptr);
  TPriceViewer subscriber;
  scene.Manager.AdjustmentData()->AddNotifiable(&subscriber);
  for (const bool preview : {true, true, false}) scene.Manager.AddAdjustmentData(5, preview);
  EXPECT_EQ(subscriber.nCalls, 2);
}

}  // namespace
}  // namespace kestro::test
