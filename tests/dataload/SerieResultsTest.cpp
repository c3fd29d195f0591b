#include <gtest/gtest.h>

#include <cmath>

#include "assets/AssetScene.h"
#include "assets/DataU.h"
#include "dataload/SerieResultsU.h"
#include "indicators/IAssetIndicatorManager.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

// What waits for a series, as "start: minutes". A full series is marked.
class TWaiting {
 public:
  static TDataSerieIdentifier Serie() { return {{"PETR4", 'B', 0}, TDataSerieLevel::Minute, 1, 1}; }

  void AddRun(int32_t start, std::initializer_list<int> minutes) {
    SerieResultRec run;
    run.DataSerieID = Serie();
    run.nStartQuote = start;
    for (const int minute : minutes) run.lstQuotes.emplace_back(Minute(minute));
    m_Jobs.Put(std::move(run));
  }
  void AddSerie(std::initializer_list<int> minutes) {
    SerieResultRec whole;
    whole.DataSerieID = Serie();
    whole.nStartQuote = -1;
    whole.Serie = std::make_shared<TPageDataSerie>(Serie());
    for (const int minute : minutes) {
      const QuoteRec candle = Minute(minute);
      whole.Serie->Add(&candle);
    }
    m_Jobs.Put(std::move(whole));
  }
  std::string Take() {
    const SerieResultRec result = m_Jobs.Take();
    EXPECT_TRUE(m_Jobs.Empty());
    std::string text = result.Serie ? "all:" : std::to_string(result.nStartQuote) + ":";
    const auto add = [&](const void* item) {
      text += " " + std::to_string(std::lround((static_cast<const QuoteRec*>(item)->dtDate - 45'000) * 1440));
    };
    for (const TSerieItem& item : result.lstQuotes) add(item.Data());
    if (result.Serie) result.Serie->TakeItems(add);
    return text;
  }

 private:
  static QuoteRec Minute(int minute) {
    QuoteRec candle;
    candle.dtDate = 45'000 + minute / 1440.0;
    return candle;
  }
  TMergedJobs<SerieResultRec, TSerieResultRule> m_Jobs;
};

TEST(SerieResults, MergeWhatWaits) {
  TWaiting waiting;
  waiting.AddRun(5, {5, 6, 7});
  waiting.AddRun(6, {16, 17});
  EXPECT_EQ(waiting.Take(), "5: 5 16 17");
  waiting.AddRun(5, {5, 6});
  waiting.AddRun(3, {3});  // all that waits is void
  waiting.AddRun(4, {4});
  EXPECT_EQ(waiting.Take(), "3: 3 4");
  waiting.AddRun(5, {5});
  waiting.AddRun(8, {8});  // behind a gap: whoever gets this asks for everything
  waiting.AddRun(9, {9});
  EXPECT_EQ(waiting.Take(), "-1: 5");

  waiting.AddRun(5, {5, 6});
  waiting.AddSerie({0, 1, 2});
  waiting.AddRun(2, {3, 4});
  EXPECT_EQ(waiting.Take(), "all: 0 1 3 4");
  waiting.AddSerie({0, 1, 2});
  waiting.AddRun(3, {2});  // not later than the last one
  waiting.AddRun(9, {9});
  EXPECT_EQ(waiting.Take(), "all: 0 1 2");
}

struct TIndicators final : IAssetIndicatorManager {
  void AddResults(TIndicatorResults results) override {
    if (auto* const values = std::get_if<std::vector<IndicatorResultRec>>(&results)) {
      std::ranges::move(*values, std::back_inserter(Results));
    } else {
      Others.push_back(std::move(results));
    }
  }
  std::string IndicatorName(int32_t) const override { return {}; }
  void AddIndicatorProgress(int32_t, int32_t nProgress) override { Progress.push_back(nProgress); }
  void AddAdjustmentData(double dAdjust, bool) override { Adjusts.push_back(dAdjust); }
  double AdjustmentPrice() const override { return {}; }
  void ResetIndicatorsProgress(bool) override {}
  void ReleasePending() override {}

  std::vector<IndicatorResultRec> Results;
  std::vector<TIndicatorResults> Others;
  std::vector<int32_t> Progress;
  std::vector<double> Adjusts;
};

TEST(SerieResults, BringIndicatorsToTheirAsset) {
  TScene scene;
  RunOnThread([&] {
    const std::unique_ptr<TAsset> asset = scene.Make("PETR4", 'B');
    auto owned = std::make_unique<TIndicators>();
    TIndicators& indicators = *owned;
    asset->SetIndicators(std::move(owned));
    TSerieResults* target = nullptr;
    platform::Window window(
        [&](platform::Message& message) { target->ProcessMessage(message.id, "Test : "); });
    TSerieResults results(window.Id(), [&](const TAssetIdentifier&) { return asset.get(); });
    target = &results;

    const TAssetIdentifier& id = asset->GetAssetID();
    TDoubleListArray lines{{0, 1, 2, 3, 4}, {12, 13, 14}};  // the second one begins later
    const auto take = [&] {
      EXPECT_TRUE(WaitFor([&] { return !indicators.Results.empty(); }));
      return std::exchange(indicators.Results, {});
    };

    for (const int item : {1, 2, 4, 3}) results.AddIndicatorSerieItemSafe(id, 7, lines, item, false);
    auto taken = take();
    ASSERT_EQ(taken.size(), 1);
    EXPECT_EQ(taken[0].nValueIndex, 1);
    ASSERT_EQ(taken[0].arCotacao.size(), 3);  // the last one was void when the one before it came
    EXPECT_TRUE(std::isnan(taken[0].arCotacao[0][1]));
    EXPECT_EQ(taken[0].arCotacao[2], (TDoubleArray{3, 13}));

    results.AddIndicatorSerieItemSafe(id, 7, lines, 4, false);
    const TDataSerieIdentifier minutes{id, TDataSerieLevel::Minute, 1, 1};
    results.AddIndicatorSerieSafe(minutes, 7, lines, {}, false, 6);
    lines[0][0] = 50;
    lines[0].push_back(5);
    lines[1].push_back(15);
    for (const int item : {0, 5}) results.AddIndicatorSerieItemSafe(id, 7, lines, item, false);
    results.AddIndicatorSerieItemSafe(id, 8, lines, 5, true);
    taken = take();
    ASSERT_EQ(taken.size(), 2);
    EXPECT_EQ(taken[0].Serie, lines);
    EXPECT_EQ(taken[0].lstValidOffset, (std::vector<int32_t>{1, 3}));
    EXPECT_EQ(taken[1].arCotacao, (std::vector<TDoubleArray>{{5, 15}}));

    // What could not be computed is an item without a value.
    results.AddIndicatorSerieItemSafe(id, 7, {{NAN}}, 0, false);
    results.AddIndicatorSerieSafe(minutes, 8, {{1, NAN}}, {}, false, 2);
    taken = take();
    EXPECT_EQ(taken.at(0).arCotacao, (std::vector<TDoubleArray>{{EmptyValueMarker}}));
    EXPECT_EQ(taken.at(1).Serie, (TDoubleListArray{{1, EmptyValueMarker}}));

    // Complete lists make void what came before them.
    const IndicatorColorResultRec row{.AssetID = id, .nID = 7}, all{.AssetID = id, .nID = 7, .Serie = {{1}}};
    for (const auto& each : {row, row, all, row}) results.AddIndicatorResultsSafe(std::vector{each});
    for (const int progress : {10, 20, 100}) results.AddIndicatorProgressSafe(id, 7, progress);
    results.AddAdjustmentDataSafe(id, 4.5, true);
    EXPECT_TRUE(WaitFor([&] { return !indicators.Adjusts.empty(); }));
    EXPECT_EQ(indicators.Progress, (std::vector<int32_t>{100}));
    ASSERT_EQ(indicators.Others.size(), 1);
    EXPECT_EQ(std::get<std::vector<IndicatorColorResultRec>>(indicators.Others[0]).size(), 2);
  });
}

}  // namespace
}  // namespace kestro::test
