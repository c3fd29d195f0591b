#include "series/TSGDB.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "assets/DataU.h"
#include "core/KestroDateUtils.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "reference/CustomAfterDateManagerU.h"

namespace kestro {

TCustomSGDB::TCustomSGDB(TAssetIdentifier AssetID, TCustomAfterDateManager& a_AfterDateManager)
    : m_AfterDateManager(a_AfterDateManager), m_AssetID(std::move(AssetID)) {}

// ---- Moving

bool TCustomSGDB::NextAll() {
  SetActualIndex(Size() - 1);
  return ActualIndex() >= 0;
}
bool TCustomSGDB::PriorAll() {
  SetActualIndex(0);
  return Size() > 0;
}

int32_t TCustomSGDB::NextN(int32_t offset) {
  const int32_t steps = std::min(offset, Size() - ActualIndex() - 1);
  if (steps <= 0) return 0;
  SetActualIndex(ActualIndex() + steps);
  return steps;
}
int32_t TCustomSGDB::PriorN(int32_t offset) {
  const int32_t steps = std::min(offset, ActualIndex());
  if (steps <= 0) return 0;
  SetActualIndex(ActualIndex() - steps);
  return steps;
}

bool TCustomSGDB::GoToIndex(int32_t nIndex) {
  if (nIndex < 0 || nIndex >= Size()) return false;
  SetActualIndex(nIndex);
  return true;
}

bool TCustomSGDB::GoToQuoteID(const TQuoteIdentifier& a_QuoteID) {
  int32_t index = 0;
  const bool found = IndexOf(a_QuoteID, index);
  SetActualIndex(std::max(index, 0));
  return found;
}

bool TCustomSGDB::DeltaBetweenActualData(const TQuoteIdentifier& QuoteID, int32_t& delta) const {
  const bool found = IndexOf(QuoteID, delta);
  delta = std::max(delta, 0) - ActualIndex();
  return found;
}
bool TCustomSGDB::DeltaBetweenFirstData(const TQuoteIdentifier& QuoteID, int32_t& delta) const {
  const bool found = IndexOf(QuoteID, delta);
  delta = std::max(delta, 0) - FirstIndex();
  return found;
}

// ---- Sessions

TMarketSession TCustomSGDB::MarketSession() {
  const TDateTime date = Date();
  if (IsDayOrLongerLevel(DataSerieID().Level)) {
    if (m_MarketSession.dtMarket != date) {
      m_AfterDateManager.GetSessionForDateMarket(date, m_AssetID.nBolsa, m_MarketSession,
                                                 m_AssetID.strTicker);
    }
    return m_MarketSession;
  }
  const bool isInSession = CompareDateTimeMs(date, m_MarketSession.dtStart) >= 0 &&
                           CompareDateTimeMs(date, m_MarketSession.dtStartAfter) < 0;
  if (!isInSession && !m_MarketSession.IsInAfterMarket(date))
    m_AfterDateManager.GetSession(date, m_AssetID.nBolsa, m_MarketSession, m_AssetID.strTicker);
  return m_MarketSession;
}

TDateTime TCustomSGDB::DateOfSession() {
  return IsDayOrLongerLevel(DataSerieID().Level) ? Date() : DatePartOf(MarketSession().dtStart);
}

// ---- Frequency

void TCustomSGDB::SetCurrentFrequency(TFrequencySerieUpdate value) {
  constexpr int64_t kSlow = 500'000'000;  // ns
  if (value == CurrentFrequency()) return;
  const TDataSerieIdentifier id = DataSerieID();
  LogKestro(fmt::format("TCustomSGDB.RefreshFrequency: {} | [Change] | OldFrequency={} NewFrequency={}",
                        id.ToString(), FrequencySerieUpdateToString(CurrentFrequency()),
                        FrequencySerieUpdateToString(value)));
  if (TData* const data = Data()) data->RefreshDataSerieFrequency(id);
  m_lstFrequencyNotifiable.Notify({.strWhere = "TCustomSGDB.NotifyFrequencyChanged: ", .nSlowCall = kSlow},
                                  [&](IFrequencyChangedSubscriber& each) { each.FrequencyChanged(*this); });
}

// ---- Notices

void TCustomSGDB::ForEachSGDBNotifiable(std::string_view strLabel,
                                        const std::function<void(ISGDBNotifiable&)>& call) {
  constexpr int64_t kSlow = 500'000'000, kSlowNewData = 200'000'000;  // ns
  const auto line = [&](std::string_view start) {
    return fmt::format("{}{} | ", start, DataSerieID().ToString());
  };
  const TNotification notification{
      .Order = TNotifyOrder::FirstToLast,
      .nSlowCall = strLabel == "NotificaNewData" ? kSlowNewData : kSlow,
      .evFailed =
          [&](const TFailedSubscriber& failed) {
            const std::string text =
                fmt::format("{}[{}] | {} | ERROR={}", line("TCustomSGDB.ForEachSGDBNotifiable: "), strLabel,
                            failed.strName, failed.strError);
            LogError(text);
            TExceptionObject::SilentException(this, text);
          },
      .evSlow =
          [&](std::string_view name, int64_t elapsed) {
            LogPerformance(line(fmt::format("TCustomSGDB.{}: ", strLabel)).append(name), elapsed,
                           PerformanceLogType::pltKestro);
          }};
  m_lstNotifiable.Notify(notification, call);
}

void TCustomSGDB::NotificaNewData(int32_t a_nStart, TUpdateType a_atType) {
  ForEachSGDBNotifiable("NotificaNewData", [&](ISGDBNotifiable& each) {
    each.OnNewData(*this, std::max(a_nStart, 0), a_atType);
  });
}
void TCustomSGDB::NotificaDataChange(bool a_bUserChange) {
  ForEachSGDBNotifiable("NotificaDataChange", [&](ISGDBNotifiable& each) {
    each.OnDataChange(*this, m_sMaxPrice, m_sMinPrice, a_bUserChange);
  });
}
void TCustomSGDB::NotificaRange(RangeChangeType a_RangeChangeType) {
  ForEachSGDBNotifiable(
      "NotificaRange", [&](ISGDBNotifiable& each) { each.OnRangeChange(*this, Range(), a_RangeChangeType); });
}
void TCustomSGDB::NotificaPaperBefore() {
  ForEachSGDBNotifiable("NotificaPaperBefore", [&](ISGDBNotifiable& each) { each.BeforePaperChange(*this); });
}
void TCustomSGDB::NotificaPaperAfter() {
  ForEachSGDBNotifiable("NotificaPaperAfter", [&](ISGDBNotifiable& each) { each.AfterPaperChange(*this); });
}
void TCustomSGDB::NotificaLoadingProgress() {
  ForEachSGDBNotifiable("NotificaLoadingProgress",
                        [&](ISGDBNotifiable& each) { each.OnLoadingProgress(*this); });
}
void TCustomSGDB::NotificaDataConsistent() {
  ForEachSGDBNotifiable("NotificaDataConsistent",
                        [&](ISGDBNotifiable& each) { each.OnDataConsistent(*this, m_bConsistent); });
}

}  // namespace kestro
