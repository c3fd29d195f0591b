#pragma once

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

#include "core/MathUtilsU.h"
#include "series/SerieScene.h"

namespace kestro::test {

// The server sends its items.
class TRootSerie final : public TCustomDataSerie {
 public:
  TRootSerie(ISerieOwner& owner, TDataSerieLevel level) : TCustomDataSerie(owner, nullptr, level, 1, 1) {
    Init();
  }
  double PriceStep() const { return m_sPriceIncrement; }
};

// Bars of three trades.
class TBarSerie final : public TCustomDataSerie {
 public:
  TBarSerie(ISerieOwner& owner, TCustomDataSerie& trades)
      : TCustomDataSerie(owner, &trades, TDataSerieLevel::Trade, 3, 1) {
    Init();
  }

  bool Fails = false;

 private:
  int32_t CreateSerieValuesFrom(int32_t nBaseIndex) override {
    const int32_t first = std::max(m_DataSerie->Count() - 1, 0);
    while (nBaseIndex < BaseSerie()->Count()) CreateSerieValuesAddTrade(nBaseIndex++);
    return first;
  }
  int32_t CreateSerieValuesAddTrade(int32_t nBaseIndex) override {
    if (Fails) throw std::runtime_error("no");
    const IntraSignal trade = *BaseSerie()->GetItem<IntraSignal>(nBaseIndex);
    const int32_t last = m_DataSerie->Count() - 1;
    QuoteRec bar;
    if (last >= 0) bar = *m_DataSerie->GetItem<QuoteRec>(last);
    const bool isNew = last < 0 || bar.nNegocios == 3;
    if (isNew) {
      bar = QuoteRec();
      bar.dtDate = TDateTime{trade.dtDate};
      bar.nQuoteNumber = trade.nTradeNumber;
      bar.dOpen = bar.dMax = bar.dMin = trade.dPrice;
    }
    AddTradeToCandle(bar, trade);
    if (isNew) return m_DataSerie->Add(&bar);
    m_DataSerie->PutItem(last, &bar);
    return last;
  }
};

struct TCursor final : ICalcPriceSGDB {
  const TAssetIdentifier& GetAssetID() const override { return AssetID; }
  TFrequencySerieUpdate GetCurrentFrequency() const override { return TFrequencySerieUpdate::fsuRealTime; }
  void RefreshData() override {}
  void RefreshData(int32_t nFromIndex, TUpdateType) override {
    Changes.push_back(nFromIndex);
    if (OnChange) OnChange();
  }
  void RefreshData(const TQuoteIdentifier&, TUpdateType) override { Changes.push_back(-1); }
  void OnNewProgress(int32_t nProgress) override { Progress.push_back(nProgress); }
  void RefreshConsistency(bool bConsistent) override { IsConsistent = bConsistent; }
  void NotifyEmptyData(bool) override {}
  void NotifyCandleClose(int32_t nClosedIndex) override { Closed.push_back(nClosedIndex); }

  TAssetIdentifier AssetID{"PETR4", 'B', 0};
  std::vector<int32_t> Changes, Closed, Progress;
  std::function<void()> OnChange;
  bool IsConsistent = false;
};

inline QuoteRec Minute(int minute, double close) {
  QuoteRec candle;
  candle.dtDate = kOpening + minute / 1440.0;
  candle.dClose = close;
  return candle;
}

// Closes of minutes: "1 2 3". What the server answered is marked.
inline std::string Text(TCustomDataSerie& serie) {
  std::string text;
  for (int32_t index = 0; index < serie.Count(); ++index) {
    const TSerieValues values = serie.GetValues(index);
    text += (index ? " " : "") + std::to_string(Round((values.dtDate - kOpening) * 1440));
    if (values.dClose == 2) text += "*";
  }
  return text;
}

}  // namespace kestro::test
