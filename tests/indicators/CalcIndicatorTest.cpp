#include <gtest/gtest.h>

#include <random>

#include "dataload/SerieResultsU.h"
#include "indicators/AssetIndicatorManagerU.h"
#include "indicators/CalcScene.h"
#include "indicators/HeikinAshiSGDBU.h"
#include "indicators/PercentAcumCalcU.h"

namespace kestro::test {
namespace {

ParamRec Number(std::string name, int64_t value) { return {.Name = std::move(name), .Value = value}; }

// Each line of an indicator over all items; none where there is no value.
TDoubleListArray Lines(const TCalcIndicatorData& indicator) {
  TDoubleListArray lines(4, TDoubleArray(static_cast<size_t>(indicator.Size()), -1));
  for (size_t line = 0; line < 4; ++line) {
    for (int32_t index = 0; index < indicator.Size(); ++index)
      indicator.GetBasicItem(index, lines[line][static_cast<size_t>(index)], line);
  }
  return lines;
}

TEST(CalcIndicator, FollowsEachChangeAsIfItWereComputedAtOnce) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCalcIndicatorManager& manager = scene.Indicators(data);
    std::mt19937 random(1);
    const auto price = [&] { return 100.0 + static_cast<double>(random() % 1000) / 8; };
    const auto request = [&](int64_t period, int64_t kind, std::vector<ParamRec> more = {}) {
      more.push_back(Number("nPeriod", period));
      more.push_back(Number("kaType", kind));
      return manager.RequestIndicatorDataSerie(-1, kMinutes, IndicatorType::itHeikinAshi, more, {});
    };
    std::vector<std::pair<std::pair<int, int>, std::shared_ptr<TCalcIndicatorData>>> indicators;
    for (int kind = 0; kind <= 4; ++kind) {
      for (const int period : {1, 2, 7}) indicators.push_back({{period, kind}, request(period, kind)});
    }
    EXPECT_EQ(request(7, 4), indicators.back().second) << "shared";

    for (int minute = 0; minute < 120; ++minute) {
      for (int change = 0; change < 2; ++change)
        scene.Add(data, kMinutes, kDay + 0.5 + minute / 1440.0, price(), price());
    }
    for (const auto& [settings, indicator] : indicators) {
      const auto& [period, kind] = settings;
      const auto atOnce = request(period, kind, {Number("Other", 1)});
      ASSERT_NE(atOnce, indicator);
      EXPECT_EQ(indicator->Size(), 120);
      EXPECT_EQ(indicator->ValidSize(), 121 - period);
      EXPECT_EQ(Lines(*indicator), Lines(*atOnce)) << period << " by " << kind;
    }
    const IndicatorType types[] = {IndicatorType::itHeikinAshi};
    EXPECT_TRUE(manager.CalcIndicatorCompare(types).at(types[0]));
  });
}

TEST(CalcIndicator, BuildsOnAnotherOne) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCalcIndicatorManager& manager = scene.Indicators(data);
    const auto candles = manager.RequestIndicatorDataSerie(7, kMinutes, IndicatorType::itHeikinAshi, {}, {});
    const auto second = manager.RequestIndicatorDataSerie(8, kMinutes, IndicatorType::itHeikinAshi,
                                                          {Number("BaseIndicatorID", 7)}, {});
    scene.Add(data, kMinutes, kDay + 0.5, 10, 14);
    double value = 0;
    EXPECT_TRUE(candles->GetBasicItem(0, value, THeikinAshiCalcSGDB::Open));
    EXPECT_EQ(value, 12);
    EXPECT_TRUE(second->GetBasicItem(0, value, THeikinAshiCalcSGDB::Close));
    EXPECT_EQ(value, (12 + 12 + 15 + 9) / 4.0);
    scene.Add(data, kMinutes, kDay + 0.6, 20, 16);
    const double expected[] = {12, 18, 21, 12};  // open, close, high, low
    for (size_t line = 0; line < 4; ++line) {
      candles->GetBasicItem(1, value, line);
      EXPECT_EQ(value, expected[line]);
    }
    EXPECT_EQ(manager.RequestIndicatorDataSerie(9, kMinutes, IndicatorType::itRSI, {}, {}), nullptr);
    manager.UnrequestIndicatorDataSerie(7);
    EXPECT_EQ(candles->MainID(), -1);
    EXPECT_EQ(manager.IndicatorCount(), 1u);
  });
}

TEST(CalcIndicator, ShowsValuesOfAnotherSeries) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData &data = scene.Data("PETR4"), &other = scene.Data("VALE3");
    const auto indicator = scene.Indicators(data).RequestIndicatorDataSerie(
        -1, kMinutes, IndicatorType::itHeikinAshi,
        {{.Name = "CustomAssetID", .ValueStr = "VALE3_B_0"},
         Number("CustomInterval", static_cast<int64_t>(TDataSerieLevel::Day))},
        {});
    scene.Add(data, kMinutes, kDay - 0.5, 1, 1);  // before the first day of the other one
    scene.Add(other, kDays, kDay, 10, 14);
    scene.Add(other, kDays, kDay + 1, 20, 24);
    scene.Add(data, kMinutes, kDay + 0.5, 1, 1);
    scene.Add(data, kMinutes, kDay + 0.6, 1, 1);
    scene.Add(data, kMinutes, kDay + 1.5, 1, 1);
    EXPECT_EQ(Lines(*indicator)[THeikinAshiCalcSGDB::Close], (TDoubleArray{0, 12, 12, 22}));
    scene.Add(other, kDays, kDay + 1, 30, 34);
    EXPECT_EQ(Lines(*indicator)[THeikinAshiCalcSGDB::Close], (TDoubleArray{0, 12, 12, 32}));
  });
}

class TLoader final : public TIdleDataLoader {
 public:
  explicit TLoader(TSerieResults& results) : m_Results(results) {}
  TSerieResults* SerieResults() override { return &m_Results; }

 private:
  TSerieResults& m_Results;
};

TEST(CalcIndicator, ReachesThoseWhoShowIt) {
  RunOnThread([] {
    TIndicatorScene scene;
    const std::unique_ptr<TAsset> asset = scene.Scene.Make("PETR4", 'B');
    TSerieResults* target = nullptr;
    platform::Window window([&](platform::Message& message) { target->ProcessMessage(message.id); });
    TSerieResults results(window.Id(), [&](const TAssetIdentifier&) { return asset.get(); });
    target = &results;
    TLoader loader(results);
    g_DataLoader = &loader;
    auto indicators = std::make_unique<TAssetIndicatorManager>(*asset);
    const TIndicatorData& shown = indicators->AddIndicator(
        std::make_unique<TIndicatorData>(RequestSerieRec{.DataSerieID = {asset->GetAssetID()}, .nID = 7}));
    asset->SetIndicators(std::move(indicators));

    TCalcData& data = scene.Data("PETR4");
    const auto indicator = scene.Indicators(data).RequestIndicatorDataSerie(
        7, kMinutes, IndicatorType::itHeikinAshi, {Number("nPeriod", 3)}, {});
    for (int minute = 0; minute < 40; ++minute) {
      scene.Add(data, kMinutes, kDay + 0.5 + minute / 1440.0, minute, 50);
      if (minute % 7 == 0) WaitFor([&] { return shown.Count() == std::max(minute - 1, 0); });
    }
    EXPECT_TRUE(WaitFor([&] { return shown.Count() == 38 && shown.LoadingProgress() == 100; }));
    for (size_t line = 0; line < 4; ++line) {
      double value = 0;
      EXPECT_TRUE(indicator->GetBasicItem(39, value, line));
      EXPECT_EQ(shown.Data()[line].back(), value);
      EXPECT_TRUE(indicator->GetBasicItem(2, value, line));
      EXPECT_EQ(shown.Data()[line].front(), value);
    }
    g_DataLoader = nullptr;
  });
}

TEST(PercentAcum, CompoundsRates) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("IPCA11");
    const auto rates = std::make_shared<TCustomCalcPriceSGDB>(data, kDays);
    const auto sum = TPercentAcumCalcSGDB::Create(rates);
    scene.Add(data, kDays, kDay, 0, 10);
    scene.Add(data, kDays, kDay + 1, 0, -10);
    double value = 0;
    sum->GetBasicItem(0, value, 0);
    EXPECT_NEAR(value, 10, 1e-9);
    sum->GetBasicItem(1, value, 0);
    EXPECT_NEAR(value, -1, 1e-9);
  });
}

}  // namespace
}  // namespace kestro::test
