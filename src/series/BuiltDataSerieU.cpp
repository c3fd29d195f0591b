/*
 * Builds own items from a base series, one base item at a time, through AddBaseItem of the derived
 * kind. Before the first base item and then once in 1,000, a checkpoint keeps the last own item
 * and the kind's state. When the base changes, RecreateFromBaseIndex returns to the newest
 * checkpoint that is not later, cuts the own items there and replays the base. Items, state and
 * checkpoints have to be reset or restored together.
 */
#include "series/BuiltDataSerieU.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "core/MathUtilsU.h"
#include "logging/LogU.h"

namespace kestro {

void TBuiltDataSerie::CreateSerieValues() {
  m_BaseDataSerie ? CreateSerieValuesLocally() : TCustomDataSerie::CreateSerieValues();
}

void TBuiltDataSerie::ResetConfig() {
  m_State = {};
  m_Checkpoints.clear();
}

int32_t TBuiltDataSerie::CreateSerieValuesFrom(int32_t nBaseIndex) {
  const int32_t count = BaseSerie() ? BaseSerie()->Count() : 0;
  const int64_t start = HighResNowNs();
  const bool isWhole = m_DataSerie->Count() == 0;
  // State and checkpoints of earlier items must not reach into a run that starts empty.
  if (isWhole) ResetConfig();
  // The last item can still change with the next base item, so it counts as touched: with 40 items
  // before the run the result is 39.
  const int32_t first = std::max(m_DataSerie->Count() - 1, 0);
  for (int32_t index = nBaseIndex; index < count; ++index) {
    CreateSerieValuesAddTrade(index);
    NotificaStep(index, count);
  }
  if (isWhole && IsIntradayLevel(m_DataSerieID.Level)) {
    LogPerformance(fmt::format("{}.CreateSerieValuesFrom : {} nStart={} sPriceIncrement={}", ClassName(this),
                               ToString(), nBaseIndex, m_sPriceIncrement),
                   HighResNowNs() - start, PerformanceLogType::pltCalc);
  }
  return first;
}

int32_t TBuiltDataSerie::CreateSerieValuesAddTrade(int32_t nBaseIndex) {
  constexpr int32_t kInterval = 1'000;
  const int32_t count = m_DataSerie->Count();
  if (m_Checkpoints.empty() || ++m_nSinceCheckpoint >= kInterval) {
    m_nSinceCheckpoint = 0;
    TSerieItem last;
    if (count > 0) {
      const void* const item = m_DataSerie->Last();
      if (!item) throw std::runtime_error("Cannot read the last item of " + ToString());
      last = TSerieItem(item, m_DataSerie->ItemSize());
    }
    m_Checkpoints.push_back({BaseSerie()->GetQuoteID(nBaseIndex), std::move(last), m_State});
  }
  AddBaseItem(nBaseIndex);
  if (count == 0) {
    m_qidFirstBuilt = m_DataSerie->Count() > 0 ? FirstQuoteID() : BaseSerie()->GetQuoteID(nBaseIndex);
  }
  return std::max(count - 1, 0);
}

int32_t TBuiltDataSerie::RecreateFromBaseIndex(int32_t nBaseIndex) {
  constexpr int32_t kMaxBaseItems = 100'000;
  TPageDataSerie* const base = BaseSerie();
  const int32_t baseCount = base ? base->Count() : 0;
  if (baseCount == 0) {
    m_DataSerie->Clear();
    return 0;
  }
  const TQuoteIdentifier id = base->GetQuoteID(std::clamp(nBaseIndex, 0, baseCount - 1));
  while (!m_Checkpoints.empty() && m_Checkpoints.back().qidBase > id) m_Checkpoints.pop_back();
  if (m_Checkpoints.empty() && !m_bCreatedLocal) {  // older items came from the server
    return TCustomDataSerie::RecreateFromBaseIndex(nBaseIndex);
  }
  if (m_Checkpoints.empty()) {
    m_DataSerie->Clear();
    // No checkpoint is early enough, so it builds anew from at most the last 100,000 base items:
    // of 250,000 it starts at 150,000, of 40,000 at 0.
    return CreateSerieValuesFrom(std::max(baseCount - kMaxBaseItems, 0));
  }
  const TCheckpoint start = std::move(m_Checkpoints.back());
  m_Checkpoints.pop_back();
  const TQuoteIdentifier own =
      start.Last ? ReadSerieItem(m_DataSerieID, start.Last.Data()).QuoteID() : m_qidFirstBuilt;
  int32_t last = 0;  // a history may have come in front of it
  if (!m_DataSerie->Find(own.dtDate, own.nQuoteNumber, last)) ++last;
  DeleteFrom(last);
  int32_t index = 0;
  if (!base->Find(start.qidBase.dtDate, start.qidBase.nQuoteNumber, index)) ++index;
  if (!start.Last && last > 0) {  // it begins behind the history as if there were none
    // The kind must see an empty series, or it would go on with the last item of the history. So
    // it builds into a fresh one, which is then put behind the older items.
    const auto older = std::exchange(m_DataSerie, std::make_shared<TPageDataSerie>(m_DataSerieID));
    CreateSerieValuesFrom(index);
    older->AddBatch(*m_DataSerie);
    m_DataSerie = older;
    return last;
  }
  if (start.Last) m_DataSerie->Add(start.Last.Data());
  m_State = start.State;
  // One below the maximum, so that the increment before the comparison cannot overflow.
  m_nSinceCheckpoint = std::numeric_limits<int32_t>::max() - 1;  // the next item makes it again
  return CreateSerieValuesFrom(index);
}

}  // namespace kestro
