/*
 * Builds the calculation daemon with its assets and offers short ways to feed it. Data makes the
 * data of an asset, Serie looks a series up under its normalized identifier, and Add and
 * AddHistory put items into what Serie returns. Both take their items from Candle, so a test can
 * work out each price from open and close alone.
 */
#pragma once

#include <string>

#include "assets/DataU.h"
#include "calc/CalcScene.h"
#include "indicators/CalcIndicatorManagerU.h"
#include "indicators/CustomCalcPriceSGDBU.h"
#include "series/CalcDataU.h"
#include "series/DataSerieUtilsU.h"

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
    return static_cast<TCalcIndicatorManager&>(*data.Indicators());
  }
  static TCustomDataSerie& Serie(TCalcData& data, const TIntervalTicker& interval) {
    TDataSerieIdentifier id{data.Asset().GetAssetID(), interval.Interval, interval.nOffset, interval.nFactor};
    NormalizeSerieParams(id);
    return *data.FindDataSerie(id);
  }
  // Tells everybody of an item that is new, or replaces the one of that time.
  static void Add(TCalcData& data, const TIntervalTicker& interval, TDateTime date, double open,
                  double close) {
    const QuoteMarkRec candle = Candle(date, open, close);
    TCustomDataSerie& serie = Serie(data, interval);
    serie.AddQuote({&candle, serie.DataSerieID().GetItemSize()}, true);
  }
  // The server's answer to a request for history.
  static void AddHistory(TCalcData& data, const TIntervalTicker& interval, TDateTime first, int32_t count) {
    TCustomDataSerie& serie = Serie(data, interval);
    auto answer = std::make_shared<TPageDataSerie>(serie.DataSerieID());
    for (int32_t index = 0; index < count; ++index) {
      // One item per day, whatever the interval, with open and close equal to the index, so that a
      // price read back tells its position.
      const QuoteMarkRec candle = Candle(first + index, index, index);
      answer->Add(&candle);
    }
    // The request names one candle more than the answer holds.
    serie.AddHistory(std::move(answer), {.DataSerieID = serie.DataSerieID(), .nCandles = count + 1});
  }
  static QuoteMarkRec Candle(TDateTime date, double open, double close) {
    QuoteMarkRec candle;
    candle.dtDate = date;
    candle.dOpen = open;
    candle.dClose = close;
    // Open 1 and close 12 give a high of 13 and a low of 0.
    candle.dMax = std::max(open, close) + 1;
    candle.dMin = std::min(open, close) - 1;
    candle.sVolume = 1'234'567.5;
    candle.nQtd = 1'500;
    return candle;
  }

  TCalcScene Scene;
  // The assignment is what counts here: members are initialized in the order of their declaration,
  // so the flag is set before Daemon is constructed.
  const bool IsAllowed = g_bAllowAssetData = true;
  TCalcDaemon Daemon{{}};
};

}  // namespace kestro::test
