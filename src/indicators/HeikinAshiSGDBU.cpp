/*
 * Computes Heikin-Ashi candles from prices and offers them to other indicators as a price series.
 * UpdateIndicatorValues first brings the raw candles in m_arCleanValues up to date, then averages
 * them into m_arValues and returns the first place that changed. TCustomCalcHeikinAshiSGDB listens
 * to that calculation and passes its changes on to its own listeners.
 */
#include "indicators/HeikinAshiSGDBU.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "indicators/IndicadorUtilsU.h"

namespace kestro {
namespace {

TIntervalTicker IntervalOf(const TDataSerieIdentifier& id) { return {id.Level, id.Offset, id.Factor}; }

}  // namespace

THeikinAshiCalcSGDB::THeikinAshiCalcSGDB(TCalcIndicatorParts a_Parts)
    : TCalcIndicatorData(std::move(a_Parts), IndicatorType::itHeikinAshi, 4) {
  for (const ParamRec& parameter : m_lstParams) {
    // A period below 1 becomes 1, which leaves the candles unsmoothed.
    if (parameter.Name == "nPeriod")
      m_nSmoothPeriod = static_cast<int32_t>(std::clamp<int64_t>(parameter.Value, 1, INT32_MAX));
    if (parameter.Name == "kaType") m_kaType = static_cast<QuorvAverageType>(parameter.Value);
  }
}

void THeikinAshiCalcSGDB::CreateIndicatorValues() {
  for (TDoubleArray& line : m_arValues) line.clear();
  UpdateIndicatorValues(0);
}

int32_t THeikinAshiCalcSGDB::UpdateIndicatorValues(int32_t nIndex) {
  const TCustomCalcPriceSGDB& prices = Prices();
  const int32_t size = prices.Size();
  // An open needs the candle before it, so the start may not lie beyond those already computed:
  // with 10 candles, 12 prices and nIndex 11 it begins at 10.
  nIndex = std::clamp(nIndex, 0, std::min(size, static_cast<int32_t>(m_arCleanValues.front().size())));
  for (TDoubleArray& line : m_arCleanValues) line.resize(static_cast<size_t>(size));
  for (int32_t index = nIndex; index < size; ++index) {
    const auto at = static_cast<size_t>(index);
    const TSerieValues item = prices.GetValues(index);
    auto& [open, close, max, min] = m_arCleanValues;
    open[at] = at == 0 ? (item.dOpen + item.dClose) / 2 : (open[at - 1] + close[at - 1]) / 2;
    close[at] = (item.dOpen + item.dMax + item.dMin + item.dClose) / 4;
    // The close is a mean of the item's own four prices, so only the open can lie outside its
    // range.
    max[at] = std::max(open[at], item.dMax);
    min[at] = std::min(open[at], item.dMin);
    if (nIndex == 0) NotificaStep(index, size);
  }
  size_t changed = SIZE_MAX;
  for (size_t line = 0; line < m_arValues.size(); ++line) {
    TDoubleArray& values = m_arValues[line];
    // An average at place i covers the candles from i on, so with nIndex 10 and a period of 3 the
    // first one affected is 8.
    const size_t from =
        std::min(static_cast<size_t>(std::max(nIndex - m_nSmoothPeriod + 1, 0)), values.size());
    const TDoubleArray before(values.begin() + static_cast<ptrdiff_t>(from), values.end());
    UpdateMovingAverage(m_arCleanValues[line], m_nSmoothPeriod, m_kaType, static_cast<size_t>(nIndex),
                        values);
    if (values.size() < from + before.size()) {
      changed = 0;  // readers cannot take off items
      continue;
    }
    const auto first =
        std::mismatch(before.begin(), before.end(), values.begin() + static_cast<ptrdiff_t>(from));
    // When the old part is unchanged but the line has grown, this points to the first new item; at
    // the end, nothing has changed.
    if (first.second != values.end())
      changed = std::min(changed, static_cast<size_t>(first.second - values.begin()));
  }
  return changed == SIZE_MAX ? -1 : static_cast<int32_t>(changed);
}

// ---- For other indicators

TCustomCalcHeikinAshiSGDB::TCustomCalcHeikinAshiSGDB(std::shared_ptr<THeikinAshiCalcSGDB> a_pdbData)
    : TCustomCalcPriceSGDB(*a_pdbData->Data(), IntervalOf(a_pdbData->DataSerieID())),
      m_HACalc(std::move(a_pdbData)) {
  m_HACalc->AddNotifiable(this);
}

// Only the four prices are replaced; the date, volume and quantity stay those of the price item.
TSerieValues TCustomCalcHeikinAshiSGDB::GetValues(int32_t nPos) const {
  using enum THeikinAshiCalcSGDB::TLine;
  TSerieValues values = TCustomCalcPriceSGDB::GetValues(nPos);
  m_HACalc->GetBasicItem(nPos, values.dOpen, Open);
  m_HACalc->GetBasicItem(nPos, values.dClose, Close);
  m_HACalc->GetBasicItem(nPos, values.dMax, Max);
  m_HACalc->GetBasicItem(nPos, values.dMin, Min);
  return values;
}

}  // namespace kestro
