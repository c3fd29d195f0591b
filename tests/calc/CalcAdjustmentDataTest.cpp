/*
 * Checks the preview of a settlement price: an average of the last minutes of the session,
 * weighted by quantity, which gives way to the official price once the daily quote brings it.
 * Minutes are added to a series by hand, and each price announced is recorded with its preview
 * flag.
 */
#include <gtest/gtest.h>

#include "assets/DataU.h"
#include "calc/CalcAdjustmentDataU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "series/DataSerieFactoryU.h"
#include "series/SerieScene.h"

namespace kestro::test {
namespace {

TEST(CalcAdjustmentData, AveragesTheLastMinutesUntilThePriceIsSet) {
  g_bAllowAssetData = true;
  {
    TScene scene;
    TOwner owner(scene);
    TCalcAsset& asset = owner.CalcAsset;
    const TDataSerieIdentifier minutes{asset.GetAssetID(), TDataSerieLevel::Minute, 1, 1};
    const auto serie = CreateDataSerieOfKind(owner, minutes, nullptr);
    const TDateTime end = asset.GetMarketSession(GetSynchronizedNow()).dtEnd;
    // Negative minutes lie after the end of the session.
    const auto trade = [&](int minutesToEnd, double price, int64_t quantity) {
      QuoteRec minute;
      minute.dtDate =
          AddMinutesTo(ReplaceTimeOfDay(kDay, HourOfTime(end), MinuteOfTime(end), 0, 0), -minutesToEnd);
      minute.dClose = price;
      minute.nQtd = quantity;
      minute.sVolume = price * static_cast<double>(quantity) * asset.ContractMultiplier();
      serie->AddQuote(&minute, true);
    };

    std::vector<std::pair<double, bool>> prices;
    TCalcAdjustmentData data(asset, *serie, [&](double price, bool preview) {
      prices.push_back({price, preview});
    });
    // Minute 30 is outside the average and gives way to the 20 of minute 11. Then (20 * 100 + 40 *
    // 300) / 400 = 35. When the last minute grows to 600 it replaces its former 300: 26'000 / 700
    // = 260 / 7.
    trade(30, 10, 100);
    trade(11, 20, 100);
    trade(1, 40, 300);   // eleven minutes take part, from ten before it on
    trade(1, 40, 600);   // the same minute goes on
    trade(0, 99, 1000);  // after the end
    const std::vector<std::pair<double, bool>> expected{
        {0, true}, {10, true}, {20, true}, {35, true}, {260 / 7., true}};
    EXPECT_EQ(prices, expected);

    QuoteMarkRec day;
    day.dtDate = GetSynchronizedNow();
    day.dClose = 40;
    day.sAjuste = 41.5;
    asset.GetQuote().AddQuotes({.lstSignals = {TSerieSignal{QuoteRec(day)}}});
    // With the official price set, further minutes announce nothing.
    trade(-1, 99, 1000);
    trade(-2, 99, 1000);
    EXPECT_EQ(prices.back(), (std::pair{41.5, false}));
    EXPECT_EQ(prices.size(), expected.size() + 1);
  }
  g_bAllowAssetData = false;
}

}  // namespace
}  // namespace kestro::test
