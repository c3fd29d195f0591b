#pragma once

#include <array>
#include <functional>
#include <vector>

#include "indicators/IndicatorDataU.h"

// Results of strategies and alarms.
namespace kestro {

// The trades that a strategy would have made.
class TTradeStrategyData final : public TIndicatorData {
 public:
  using TIndicatorData::TIndicatorData;

  const std::vector<TradeStgRec>& Trades(LanguageTradeType kind) const {
    return m_lstTrades[static_cast<size_t>(kind)];
  }
  const std::vector<XRayVar>& XRayVars() const { return m_lstXRayVars; }
  // An optimizer looks at the whole: it is told nothing until all kinds of trades are there.
  void SetOptimizer(bool value) { m_bOptimizer = value; }

  void NotifyTradeStrategy(IndicatorTradeResultRec Result);
  void NotifyStrategyXRay(IndicatorXRaysRec Result);

 private:
  void NotifyNewTrades(int32_t nIndex) { NotifyNewData(nIndex, "TTradeStrategyData.NotifyNewTrades: "); }

  std::array<std::vector<TradeStgRec>, 3> m_lstTrades;  // by kind
  std::array<bool, 3> m_arNotified{};                   // there was a result of that kind
  std::vector<XRayVar> m_lstXRayVars;
  bool m_bOptimizer = false;
};

// Whether a strategy selects the asset.
class TSelectStrategyData final : public TIndicatorData {
 public:
  using TIndicatorData::TIndicatorData;

  bool Selected() const { return m_bSelected; }
  void NotifySelectStrategy(IndicatorSelectResultRec Result);

 private:
  bool m_bSelected = false;
};

// A result that is one record: the last one counts.
template <class Result>
class TLastResultData final : public TIndicatorData {
 public:
  using TIndicatorData::TIndicatorData;

  const Result& Last() const { return m_Last; }
  void AddResult(Result result) {
    m_Last = std::move(result);
    SetLoadingProgress(100);
    NotifyNewData(0);
  }

 private:
  Result m_Last;
};
using TPowerMetersData = TLastResultData<PowerMeterResultRec>;
// Alarms. What they tell the user lies in resources/texts/, AlarmItemDataU.txt and VintrelAlarmDataU.txt.
using TAlarmItemData = TLastResultData<AlarmResultRec>;
using TAlarmStrategyData = TLastResultData<AlarmStrategyResultRec>;

}  // namespace kestro
