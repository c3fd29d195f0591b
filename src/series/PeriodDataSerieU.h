#pragma once

#include "series/BuiltDataSerieU.h"

namespace kestro {

// Candles of so many minutes or seconds, from trades. The after-market of a session is one candle.
class TMinuteDataSerie final : public TBuiltDataSerie {
 public:
  using TBuiltDataSerie::TBuiltDataSerie;

 private:
  struct TStart {
    TDateTime dtDate = 0;
    bool bLate = false;  // behind the close: it belongs to the last candle
  };
  TStart GetCandleDate(TDateTime date, const TMarketSession& session, TDateTime previous) const;
  void AddBaseItem(int32_t nBaseIndex) override;
};

// Candles of several days, or of a week, a month or a year, from days.
class TDailyDataSerie final : public TBuiltDataSerie {
 public:
  using TBuiltDataSerie::TBuiltDataSerie;

 private:
  bool IsNextPeriod(int32_t nBaseIndex, TDateTime day, TDateTime first) const;
  void AddBaseItem(int32_t nBaseIndex) override;
};

}  // namespace kestro
