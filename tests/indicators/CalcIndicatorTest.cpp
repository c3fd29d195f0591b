#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <tuple>

#include "calc/CalcAdjustManagerU.h"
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

// Something happens to an item of the series, often to an early one.
void ChangeAny(std::mt19937& random, TCalcData& data, const TIntervalTicker& interval, TDateTime step) {
  const TDateTime date = kDay + static_cast<double>(random() % 120) * step;
  const auto price = [&] { return 100.0 + static_cast<double>(random() % 1000) / 8; };
  TCustomDataSerie& serie = TIndicatorScene::Serie(data, interval);
  if (random() % 4 == 0) return serie.DeleteQuote(TQuoteIdentifier::FromDate(date), true);
  TIndicatorScene::Add(data, interval, date, price(), price());
}

TEST(CalcIndicator, FollowsEachChangeAsIfItWereComputedAtOnce) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCalcIndicatorManager& manager = scene.Indicators(data);
    std::mt19937 random(1);
    const auto request = [&](int64_t period, int64_t kind, std::vector<ParamRec> more = {}) {
      more.push_back(Number("nPeriod", period));
      more.push_back(Number("kaType", kind));
      return manager.RequestIndicatorDataSerie(-1, kMinutes, IndicatorType::itHeikinAshi, more, {});
    };
    struct TFollower {
      int nPeriod, nKind;
      std::vector<ParamRec> lstMore;
      std::shared_ptr<TCalcIndicatorData> Indicator;
    };
    std::vector<TFollower> followers;
    for (int kind = 0; kind <= 4; ++kind) {
      for (const int period : {1, 2, 7}) followers.push_back({period, kind, {}, request(period, kind)});
    }
    EXPECT_EQ(request(7, 4), followers.back().Indicator) << "shared";
    const std::vector over{Number("BaseIndicatorID", followers.back().Indicator->ID())};
    followers.push_back({2, 1, over, request(2, 1, over)});

    for (int round = 0; round < 40; ++round) {
      for (int change = 0; change < 20; ++change) ChangeAny(random, data, kMinutes, 1 / 1440.0);
      for (const auto& [period, kind, more, indicator] : followers) {
        std::vector<ParamRec> others = more;
        others.push_back(Number("Other", round));
        const auto atOnce = request(period, kind, others);
        ASSERT_NE(atOnce, indicator);
        ASSERT_EQ(indicator->ValidSize(), std::max(indicator->Size() + 1 - period, 0));
        ASSERT_EQ(Lines(*indicator), Lines(*atOnce)) << period << " by " << kind << " after " << round;
        manager.UnrequestIndicatorDataSerie(atOnce->ID());
      }
    }
    EXPECT_GT(followers.front().Indicator->Size(), 65);
    EXPECT_TRUE(manager.CalcIndicatorCompare({IndicatorType::itHeikinAshi}).at(IndicatorType::itHeikinAshi));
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

// On VALE3, in a series of that interval.
std::vector<ParamRec> Custom(TDataSerieLevel level) {
  return {{.Name = "CustomAssetID", .ValueStr = "VALE3_B_0"},
          Number("CustomInterval", static_cast<int64_t>(level)),
          Number("CustomOffset", 1),
          Number("CustomFactor", 1)};
}

TEST(CalcIndicator, ShowsValuesOfAnotherSeries) {
  using enum TDataSerieLevel;
  const struct {
    TDataSerieLevel Base, Custom;
    TDateArray Dates, CustomDates;  // the custom items have the values 1, 2, 3
    TDoubleArray Shown;
  } cases[] = {
      {Minute, Day, {-0.5, 0.5, 0.6, 1.5}, {0, 1}, {0, 1, 1, 2}},
      {Day, Minute, {0, 1, 2, 3}, {0.5, 0.6, 1.5}, {2, 3, 3, 3}},  // a day is all that happens in it
      {Minute, Minute, {0.1, 0.2, 0.3, 0.4}, {0.2, 0.25, 0.4}, {0, 1, 2, 3}},
      {Minute, Minute, {0.1, 0.3, 0.4}, {0.1, 0.2, 0.5}, {1, 2, 3}},  // the last item still goes on
      {Renko, Minute, {0.1, 0.3, 0.4, 0.6}, {0.1, 0.2, 0.5}, {1, 3, 3, 3}},
      {Minute, Day, {0.5}, {}, {0}},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(&row - cases);
    RunOnThread([&] {
      TIndicatorScene scene;
      TCalcData &data = scene.Data("PETR4"), &other = scene.Data("VALE3");
      const TIntervalTicker base{row.Base, 1, 1}, custom{row.Custom, 1, 1};
      const auto indicator = scene.Indicators(data).RequestIndicatorDataSerie(
          -1, base, IndicatorType::itHeikinAshi, Custom(row.Custom), {});
      double value = 0;
      for (const TDateTime date : row.Dates) scene.Add(data, base, kDay + date, 9, 9);
      for (const TDateTime date : row.CustomDates) {
        ++value;
        scene.Add(other, custom, kDay + date, value, value);
      }
      EXPECT_EQ(Lines(*indicator)[THeikinAshiCalcSGDB::Close], row.Shown);
    });
  }
}

// Days over their minutes: the last day shows from the last item of the day before on.
TEST(CalcIndicator, TellsOnlyWhatAChangeOfTheOtherSeriesShows) {
  struct TObserver final : ICalcSGDBNotifiable {
    void OnNewData(TCustomCalcSGDB&, int32_t nIndex, TUpdateType) override { nFirst = nIndex; }
    void OnNewProgress(int32_t) override {}
    void OnDataConsistent(TCustomCalcSGDB&, bool) override {}
    void FullProgress() override {}
    int32_t nFirst = -1;
  } observer;
  RunOnThread([&] {
    TIndicatorScene scene;
    TCalcData &data = scene.Data("PETR4"), &other = scene.Data("VALE3");
    const auto indicator = scene.Indicators(data).RequestIndicatorDataSerie(
        -1, kMinutes, IndicatorType::itHeikinAshi, Custom(TDataSerieLevel::Day), {});
    for (int day = 0; day < 5; ++day) {
      scene.Add(other, kDays, kDay + day, 1, 1);
      for (int item = 0; item < 10; ++item) scene.Add(data, kMinutes, kDay + day + 0.5 + item / 100.0, 9, 9);
    }
    indicator->AddNotifiable(&observer);
    scene.Add(other, kDays, kDay + 4, 1, 2);
    EXPECT_EQ(observer.nFirst, 39);
  });
}

TEST(CalcIndicator, FollowsChangesOfBothSeries) {
  using enum TDataSerieLevel;
  constexpr std::pair<TDataSerieLevel, TDataSerieLevel> pairs[] = {
      {Minute, Day}, {Day, Minute}, {Minute, Minute}, {Renko, Minute}};
  for (const auto& [baseLevel, customLevel] : pairs) {
    SCOPED_TRACE(DataSerieLevelToString(baseLevel) + " " + DataSerieLevelToString(customLevel));
    RunOnThread([&] {
      TIndicatorScene scene;
      TCalcData &data = scene.Data("PETR4"), &other = scene.Data("VALE3");
      TCalcIndicatorManager& manager = scene.Indicators(data);
      const TIntervalTicker base{baseLevel, 1, 1}, custom{customLevel, 1, 1};
      const auto request = [&](int64_t number) {
        std::vector<ParamRec> parameters = Custom(customLevel);
        parameters.push_back(Number("nPeriod", 3));
        parameters.push_back(Number("Other", number));
        return manager.RequestIndicatorDataSerie(-1, base, IndicatorType::itHeikinAshi, parameters, {});
      };
      const auto indicator = request(-1);
      std::mt19937 random(1);
      const auto step = [](TDataSerieLevel level) { return level == Day ? 1 : 1 / 20.0; };
      for (int round = 0; round < 600; ++round) {
        random() % 2 ? ChangeAny(random, data, base, step(baseLevel))
                     : ChangeAny(random, other, custom, step(customLevel));
        const auto atOnce = request(round);
        ASSERT_EQ(Lines(*indicator), Lines(*atOnce)) << round;
        manager.UnrequestIndicatorDataSerie(atOnce->ID());
      }
    });
  }
}

TEST(CalcIndicator, IsKeptForThoseWhoAskedForIt) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCalcIndicatorManager& manager = scene.Indicators(data);
    const auto request = [&](int32_t id) {
      return manager.RequestIndicatorDataSerie(id, kMinutes, IndicatorType::itHeikinAshi, {}, {})->ID();
    };
    const int32_t id = request(7);
    EXPECT_EQ(request(8), id);
    EXPECT_EQ(request(-1), id);
    EXPECT_EQ(manager.FindIndicator(7), nullptr) << "the last one gets the values";
    const std::tuple<int32_t, int32_t, size_t> steps[] = {// who leaves, who gets the values then
                                                          {-1, 8, 3},
                                                          {9, 8, 3},
                                                          {id, 8, 2},
                                                          {8, -1, 1},
                                                          {8, -1, 1}};
    for (const auto& [leaving, main, count] : steps) {
      manager.UnrequestIndicatorDataSerie(leaving);
      EXPECT_EQ(manager.FindIndicator(id)->MainID(), main) << leaving;
      EXPECT_EQ(manager.IndicatorCount(), count) << leaving;
    }
    manager.UnrequestIndicatorDataSerie(7);
    EXPECT_EQ(manager.FindIndicator(id), nullptr);
    TCustomDataSerie& minutes = scene.Serie(data, kMinutes);
    EXPECT_EQ(minutes.TotalSubscriberCount(), 0);

    // What cannot be computed leaves nothing.
    EXPECT_EQ(
        manager.RequestIndicatorDataSerie(9, kDays, IndicatorType::itRSI, Custom(TDataSerieLevel::Day), {}),
        nullptr);
    EXPECT_EQ(manager.RequestIndicatorDataSerie(9, kMinutes, IndicatorType::itHeikinAshi,
                                                {Number("BaseIndicatorID", 99)}, {}),
              nullptr);
    EXPECT_EQ(manager.IndicatorCount(), 0u);
    EXPECT_EQ(scene.Daemon.Loader().FindAsset({"VALE3", 'B', 0}), nullptr);
  });
}

// The sum of all closes so far, ten items at a time.
class TRunningSum final : public TCalcIndicatorData {
 public:
  explicit TRunningSum(TCalcIndicatorParts a_Parts)
      : TCalcIndicatorData(std::move(a_Parts), IndicatorType::itOBV, 1) {}

 private:
  void CreateIndicatorValues() override { m_bContinueCalc = true; }
  void ContinueCreateIndicatorValues() override {
    const int32_t size = Prices().Size(), end = std::min(m_nCalcToIndex + 10, size);
    TDoubleArray& sums = m_arValues.front();
    sums.resize(static_cast<size_t>(size), EmptyValueMarker);
    for (; m_nCalcToIndex < end; ++m_nCalcToIndex) {
      const auto at = static_cast<size_t>(m_nCalcToIndex);
      sums[at] = (at > 0 ? sums[at - 1] : 0) + Prices().GetValues(m_nCalcToIndex).dClose;
    }
    m_bContinueCalc = end < size;
  }
};

// For a test that has the calculation make such sums.
struct TSums {
  TSums() {
    g_FindCalcIndicator = [](IndicatorType) -> TCreateCalcIndicator {
      return [](TCalcIndicatorParts parts) -> std::shared_ptr<TCalcIndicatorData> {
        return std::make_shared<TRunningSum>(std::move(parts));
      };
    };
  }
  ~TSums() { g_FindCalcIndicator = Usual; }
  const TFindCalcIndicator Usual = g_FindCalcIndicator;
};

TEST(CalcIndicator, GoesBackToWhatChangesBetweenItsSteps) {
  const TSums sums;
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCalcIndicatorManager& manager = scene.Indicators(data);
    const auto cursor = manager.RequestPriceSGDB(kMinutes, {});
    const auto add = [&](int minute, double close) {
      scene.Add(data, kMinutes, kDay + minute / 1440.0, 1, close);
    };
    for (int minute = 0; minute < 25; ++minute) add(minute, 1);
    const auto indicator = manager.RequestIndicatorDataSerie(-1, kMinutes, IndicatorType::itOBV, {}, {});
    manager.ContinueCalc(indicator->ID());
    manager.ContinueCalc(indicator->ID());
    EXPECT_EQ(indicator->CalcToIndex(), 20);
    add(5, 11);
    add(25, 1);
    EXPECT_EQ(indicator->CalcToIndex(), 5);
    for (int step = 0; step < 3; ++step) {
      EXPECT_FALSE(indicator->CanNotifyFullProgress());
      manager.ContinueCalc(indicator->ID());
    }
    EXPECT_TRUE(indicator->CanNotifyFullProgress());
    double value = 0;
    for (const auto& [minute, sum] : {std::pair{0, 1}, {4, 5}, {5, 16}, {25, 36}}) {
      EXPECT_TRUE(indicator->GetBasicItem(minute, value, 0));
      EXPECT_EQ(value, sum);
    }
  });
}

// The calculation thread itself.
struct TRunningScene {
  TRunningScene() {
    g_DataManager = &Manager;
    Manager.Start();
  }
  ~TRunningScene() {
    Manager.Release();
    Manager.WaitFor();
    g_DataManager = nullptr;
    g_bAllowAssetData = false;
  }

  TCalcDaemon& Daemon() { return static_cast<TCalcDaemon&>(*Manager.GetCalcDaemon()); }
  void Do(const std::function<void()>& task) {
    Daemon().Call(1, task);
    Settle(Manager);
  }
  TCalcData& Data(const std::string& ticker) {
    TCalcDataLoader& loader = Daemon().Loader();
    return dynamic_cast<TCalcData&>(*loader.MakeData(*loader.GetAsset({ticker, 'B', 0})));
  }

  TCalcScene Scene;
  const bool IsAllowed = g_bAllowAssetData = true;
  TDataManager Manager;
};

TEST(CalcIndicator, WaitsForTheHistoryOfItsSeries) {
  TRunningScene scene;
  scene.Daemon().StartDataRequest(BrevantiServiceType::Lumeran, {}, false);
  for (const int32_t count : {0, 5}) {
    scene.Do([&] {
      TCalcData& data = scene.Data("PETR" + std::to_string(count));
      TCalcIndicatorManager& manager = TIndicatorScene::Indicators(data);
      const auto request = [&](int32_t id) {
        return manager.RequestIndicatorDataSerie(id, kMinutes, IndicatorType::itHeikinAshi, {}, {});
      };
      const auto indicator = request(7);
      request(8);
      EXPECT_FALSE(indicator->CanNotifyFullProgress());
      TIndicatorScene::AddHistory(data, kMinutes, kDay, count);
      EXPECT_TRUE(indicator->CanNotifyFullProgress());
      EXPECT_EQ(indicator->ValidSize(), count);
    });
  }
}

TEST(CalcIndicator, IsComputedInStepsBetweenOtherWork) {
  const TSums sums;
  TRunningScene scene;
  std::atomic<double> total = 0;
  std::shared_ptr<TCalcIndicatorData> indicator;
  scene.Do([&] {
    TCalcData& data = scene.Data("PETR4");
    TCalcIndicatorManager& manager = TIndicatorScene::Indicators(data);
    const auto cursor = manager.RequestPriceSGDB(kMinutes, {});
    for (int minute = 0; minute < 95; ++minute)
      TIndicatorScene::Add(data, kMinutes, kDay + minute / 1440.0, 1, 1);
    indicator = manager.RequestIndicatorDataSerie(-1, kMinutes, IndicatorType::itOBV, {}, {});
    EXPECT_FALSE(indicator->CanNotifyFullProgress());
  });
  EXPECT_TRUE(WaitFor([&] {
    scene.Do([&] {
      double value = 0;
      if (indicator->CanNotifyFullProgress() && indicator->GetBasicItem(94, value, 0)) total = value;
    });
    return total > 0;
  }));
  EXPECT_EQ(total, 95);
  scene.Do([&] { indicator.reset(); });
}

// Weeks of other factors have other events in their prices.
TEST(CalcIndicator, TakesTheCustomSeriesWithTheEventsInView) {
  constexpr TIntervalTicker weeks{TDataSerieLevel::Week, 1, 2}, adjustedWeeks{TDataSerieLevel::Week, 1, 5};
  TRunningScene scene;
  TAdjustmentRec event;
  event.dtAjuste = kDay + 1;
  event.dValue = 0.5;
  event.bAfetaPreco = true;
  scene.Manager.AddAdjustSafe({{event}, {"VALE3", 'B', 0}, AdjustListChecksum({event})});
  std::shared_ptr<TCalcIndicatorData> indicator;
  std::shared_ptr<TCustomCalcPriceSGDB> base;
  double value = 0;
  const auto look = [&] { indicator->GetBasicItem(0, value, THeikinAshiCalcSGDB::Close); };
  scene.Do([&] {
    TCalcData &data = scene.Data("PETR4"), &other = scene.Data("VALE3");
    TCalcIndicatorManager& manager = TIndicatorScene::Indicators(data);
    const auto cursor = TIndicatorScene::Indicators(other).RequestPriceSGDB(adjustedWeeks, {});
    TIndicatorScene::Add(other, adjustedWeeks, kDay, 5, 5);
    indicator = manager.RequestIndicatorDataSerie(-1, kMinutes, IndicatorType::itHeikinAshi,
                                                  Custom(TDataSerieLevel::Week), {});
    base = manager.RequestPriceSGDB(kMinutes, {});
    TIndicatorScene::Add(other, weeks, kDay, 10, 10);
    TIndicatorScene::Add(data, kMinutes, kDay + 0.5, 1, 1);
    look();
  });
  EXPECT_EQ(value, 10);
  scene.Manager.ChangeAdjustState(true, true);
  EXPECT_TRUE(WaitFor([&] {
    scene.Do(look);
    return value == 5;
  }));
  scene.Do([&] {  // and nothing is left of the other one
    EXPECT_EQ(TIndicatorScene::Serie(scene.Data("VALE3"), weeks).TotalSubscriberCount(), 0);
    EXPECT_EQ(base->NotifiableCount(), 1u);
    indicator.reset();
    base.reset();
  });
}

TEST(CalcPriceSGDB, CountsTheFractionsThatCorporateEventsLeave) {
  TRunningScene scene;
  TAdjustmentRec event;
  event.dtAjuste = kDay + 1;
  event.dValue = 0.001;  // of the quantity, which was 1,500
  scene.Manager.AddAdjustSafe({{event}, {"PETR4", 'B', 0}, AdjustListChecksum({event})});
  scene.Manager.ChangeAdjustState(true, true);
  std::unique_ptr<TCustomCalcPriceSGDB> cursor;
  scene.Do([&] {
    TCalcData &data = scene.Data("PETR4"), &index = scene.Data("DOLPT");
    TIndicatorScene::Add(index, kDays, kDay, 4, 4);
    TIndicatorScene::Add(data, kDays, kDay, 20, 20);
    cursor = std::make_unique<TCustomCalcPriceSGDB>(
        data, kMinutes, TAssetIndexer{{"DOLPT", 'B', 0}, TIndexingType::itSubtraction, 1, 1});
    TIndicatorScene::Add(data, kMinutes, kDay + 0.5, 20, 20);
  });
  double quantity = 0;
  EXPECT_TRUE(WaitFor([&] {
    scene.Do([&] { quantity = cursor->QuantidadeExtended(0); });
    return quantity == 1.5;
  }));
  scene.Do([&] {
    EXPECT_NEAR(cursor->GetValues(0).sVolume, cursor->GetSerieValues(0).sVolume - 4 * 1.5, 1e-9);
    EXPECT_EQ(cursor->AjustaQuantidade(2'000, kDay), 2);
    EXPECT_EQ(cursor->DesajustaQuantidade(2, kDay), 2'000);
    EXPECT_EQ(cursor->AjustaDado(20, kDay), 20);
    cursor.reset();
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
    const std::unique_ptr<TAsset> asset = scene.Scene.Make("WINZ25", 'F');
    TSerieResults* target = nullptr;
    platform::Window window(
        [&](platform::Message& message) { target->ProcessMessage(message.id, "Test : "); });
    TSerieResults results(window.Id(), [&](const TAssetIdentifier&) { return asset.get(); });
    target = &results;
    TLoader loader(results);
    g_DataLoader = &loader;
    auto indicators = std::make_unique<TAssetIndicatorManager>(*asset);
    const TIndicatorData& shown = indicators->AddIndicator(
        std::make_unique<TIndicatorData>(RequestSerieRec{.DataSerieID = {asset->GetAssetID()}, .nID = 7}));
    const TIndicatorData& last = indicators->AddIndicator(
        std::make_unique<TIndicatorData>(RequestSerieRec{.DataSerieID = {asset->GetAssetID()}, .nID = 8}));
    const TAdjustmentData& settlement = *indicators->AdjustmentData();
    asset->SetIndicators(std::move(indicators));

    TCalcData& data = scene.Data("WINZ25", 'F');
    for (const auto& [id, mode] : {std::pair{7, TIndicatorMode::imNormal}, {8, TIndicatorMode::imGrid}}) {
      data.Request({.ReqType = TRequestSerieType::rstIndicator,
                    .DataSerieID = {asset->GetAssetID(), TDataSerieLevel::Minute, 1, 1},
                    .nID = id,
                    .itpIndicator = IndicatorType::itHeikinAshi,
                    .lstParam = {Number("nPeriod", 3), Number("IndicatorMode", static_cast<int64_t>(mode))}});
    }
    data.Unrequest({.ReqType = TRequestSerieType::rstAdjustment});  // somebody else's, which failed
    data.Request({.ReqType = TRequestSerieType::rstAdjustment});
    const auto indicator = scene.Indicators(data).FindIndicator(7);
    for (int minute = 0; minute < 40; ++minute) {
      scene.Add(data, kMinutes, kDay + 0.5 + minute / 1440.0, minute, 50);
      if (minute % 7 == 0) WaitFor([&] { return shown.Count() == std::max(minute - 1, 0); });
    }
    EXPECT_TRUE(WaitFor([&] { return shown.Count() == 38 && shown.LoadingProgress() == 100; }));
    EXPECT_TRUE(WaitFor([&] { return last.Count() > 0 && last.Data()[0].back() == shown.Data()[0].back(); }));
    for (size_t line = 0; line < 4; ++line) {
      double value = 0;
      EXPECT_TRUE(indicator->GetBasicItem(39, value, line));
      EXPECT_EQ(shown.Data()[line].back(), value);
      EXPECT_TRUE(indicator->GetBasicItem(2, value, line));
      EXPECT_EQ(shown.Data()[line].front(), value);
      EXPECT_EQ(last.Data()[line], TDoubleArray{shown.Data()[line].back()});
    }
    EXPECT_TRUE(WaitFor([&] { return settlement.Adjustment() > 0; }));
    EXPECT_TRUE(settlement.IsPreview());

    for (const int32_t id : {7, 8}) data.Unrequest({.ReqType = TRequestSerieType::rstIndicator, .nID = id});
    data.Unrequest({.ReqType = TRequestSerieType::rstAdjustment});
    EXPECT_EQ(scene.Indicators(data).IndicatorCount(), 0u);
    EXPECT_EQ(scene.Indicators(data).AdjustmentData(), nullptr);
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
