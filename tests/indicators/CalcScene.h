#pragma once

#include <string>

#include "assets/DataU.h"
#include "calc/CalcDataU.h"
#include "calc/CalcScene.h"
#include "indicators/CalcIndicatorManagerU.h"
#include "indicators/CustomCalcPriceSGDBU.h"

namespace kestro::test {

inline constexpr TDateTime kDay = 45'000;  // a Tuesday
inline constexpr TIntervalTicker kMinutes{TDataSerieLevel::Minute, 1, 1};
inline constexpr TIntervalTicker kDays{TDataSerieLevel::Day, 1, 1};

// The calculation thread with its assets, here on the thread of the test.
struct TIndicatorScene {
  TIndicatorScene() { Daemon.Loader().Initialize(); }
  ~TIndicatorScene() {
    Daemon.Loader().Finalize();
    g_bAllowAssetData = false;
  }

  TCalcData& Data(const std::string& ticker, uint8_t exchange = 'B') {
    return dynamic_cast<TCalcData&>(
        *Daemon.Loader().MakeData(*Daemon.Loader().GetAsset({ticker, exchange, 0})));
  }
  static TCalcIndicatorManager& Indicators(TCalcData& data) {
    return static_cast<TCalcIndicatorManager&>(data.Indicators());
  }
  // Tells everybody of an item that is new, or replaces the one of that time.
  static void Add(TCalcData& data, const TIntervalTicker& interval, TDateTime date, double open,
                  double close) {
    QuoteMarkRec candle;
    candle.dtDate = date;
    candle.dOpen = open;
    candle.dClose = close;
    candle.dMax = std::max(open, close) + 1;
    candle.dMin = std::min(open, close) - 1;
    candle.sVolume = 1'234'567.5;
    candle.nQtd = 1'500;
    TCustomDataSerie& serie = *data.FindDataSerie(
        {data.Asset().GetAssetID(), interval.Interval, interval.nOffset, interval.nFactor});
    serie.AddQuote({&candle, serie.DataSerieID().GetItemSize()}, true);
  }

  TCalcScene Scene;
  const bool IsAllowed = g_bAllowAssetData = true;
  TCalcDaemon Daemon{{}};
};

}  // namespace kestro::test
