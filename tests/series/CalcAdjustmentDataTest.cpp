/*
 * Checks how a day's adjustment price is estimated while it is not yet known, and what else uses
 * the estimate. The first test feeds minute candles around the end of the session and collects
 * what the callback reports: previews averaged by volume, then the price itself once the daily
 * quote brings it. In the second, a currency converter takes its rate from such an average. Both
 * run inside RunOnThread, with a scene that lives there.
 */
#include <gtest/gtest.h>

#include "calc/CalcCurrencyConverterU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "indicators/CalcScene.h"
#include "series/CalcAdjustmentDataU.h"

namespace kestro::test {
namespace {

TEST(CalcAdjustmentData, AveragesTheLastMinutesUntilThePriceIsSet) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCalcAsset& asset = data.Asset();
    std::vector<std::pair<double, bool>> prices;
    auto adjustment = std::make_unique<TCalcAdjustmentData>(data, [&](double price, bool preview) {
      prices.push_back({price, preview});
    });
    // The result is used without a check, so the series must exist by now.
    TCustomDataSerie& serie = *data.FindDataSerie({asset.GetAssetID(), TDataSerieLevel::Minute, 1, 1});
    const TDateTime end = asset.GetMarketSession(GetSynchronizedNow()).dtEnd;
    const auto trade = [&](int minutesToEnd, double price, int64_t quantity) {
      QuoteRec minute;
      minute.dtDate =
          AddMinutesTo(ReplaceTimeOfDay(kDay, HourOfTime(end), MinuteOfTime(end), 0, 0), -minutesToEnd);
      minute.dClose = price;
      minute.nQtd = quantity;
      // The multiplier is part of the volume and has to cancel out for a plain price to come back.
      minute.sVolume = price * static_cast<double>(quantity) * asset.ContractMultiplier();
      serie.AddQuote(&minute, true);
    };

    trade(30, 10, 100);
    trade(11, 20, 100);
    trade(1, 40, 300);   // eleven minutes take part, from ten before it on
    trade(1, 40, 600);   // the same minute goes on
    trade(0, 99, 1000);  // after the end
    // (20 * 100 + 40 * 300) / 400 = 35, then (2000 + 40 * 600) / 700 = 260 / 7. The candle 30
    // minutes before the end has left the average.
    std::vector<std::pair<double, bool>> expected{
        {0, true}, {10, true}, {20, true}, {35, true}, {260 / 7., true}};
    EXPECT_EQ(prices, expected);

    QuoteMarkRec day;
    day.dtDate = GetSynchronizedNow();
    day.dClose = 40;
    day.sAjuste = 41.5;
    asset.GetQuote().AddQuotes({.lstSignals = {TSerieSignal{QuoteRec(day)}}});
    trade(-1, 99, 1000);
    trade(-2, 99, 1000);
    // One final report, however many candles follow.
    expected.push_back({41.5, false});
    EXPECT_EQ(prices, expected);

    adjustment.reset();
    EXPECT_EQ(serie.TotalSubscriberCount(), 0);
    EXPECT_GT(serie.ReleaseTime(), 0) << "freed after a while";
  });
}

TEST(CalcAdjustmentData, GivesTheRateOfAPairThatHasNoOtherPrice) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("USD/BRL", 'F');
    TCalcCurrencyConverter converter(scene.Daemon.Loader());
    converter.AddConversion(data.Asset().GetAssetID());
    EXPECT_EQ(converter.GetConvertRate("USD", "BRL", 'F', {}).ccrRes, TCurrencyConvertResult::ccrWait);
    scene.Indicators(data).RequestAdjustmentData();
    scene.Add(data, kMinutes, kDay + 0.5, 5, 5);
    EXPECT_EQ(converter.GetConvertRate("USD", "BRL", 'F', {}).dRate, 1'234'567.5 / 1'500) << "the average";
  });
}

}  // namespace
}  // namespace kestro::test
