/*
 * Boils the line values of the current item down to one or two numbers or a mean, and passes
 * changes of a series on to its watchers. Watchers sit in one list per priority, and the ordered
 * map gives the lowest first. The notices other than that of a closed candle run through Notify,
 * which walks the lists and turns a failure into a report. Progress and consistency are stored
 * before the watchers are told, so one that asks back sees the new state.
 */
#include "indicators/CalcSGDBU.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>

#include "indicators/IndicatorDataTypesU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {

// ---- Values

bool TCustomCalcSGDB::GetValue(double& a_sValue) {
  double second = 0;
  return GetDoubleValue(a_sValue, second);
}

// Lines {5, 7} give 5 and 7, {5, missing} give 5 and 5, and {missing, 7} give false with 0 and 0.
bool TCustomCalcSGDB::GetDoubleValue(double& a_sValue1, double& a_sValue2) {
  TDoubleArray values;
  // front() is read after GetIndicatorValues has said true, so an override that returns true must
  // supply at least one line.
  const bool found = GetIndicatorValues(values) && values.front() != EmptyValueMarker;
  a_sValue1 = a_sValue2 = found ? values.front() : 0;
  if (found && values.size() > 1 && values[1] != EmptyValueMarker) a_sValue2 = values[1];
  return found;
}

bool TCustomCalcSGDB::GetAvgIndicatorValues(double& a_sValue) {
  a_sValue = 0;
  TDoubleArray values;
  // One missing line is enough to give up, as the marker would otherwise be summed like a price.
  if (!GetIndicatorValues(values) || std::ranges::find(values, EmptyValueMarker) != values.end())
    return false;
  // The start value 0.0 keeps the sum a double. An integer 0 would cut each partial sum to a whole
  // number.
  a_sValue = std::accumulate(values.begin(), values.end(), 0.0) / static_cast<double>(values.size());
  return true;
}

// ---- Who is told

void TCustomCalcSGDB::AddNotifiable(ICalcSGDBNotifiable* a_Notifiable, int32_t a_nPriority) {
  if (a_Notifiable) m_lstNotifiable[a_nPriority].Add(a_Notifiable, false, a_Notifiable->ToString());
}

void TCustomCalcSGDB::RemoveNotifiable(ICalcSGDBNotifiable* a_Notifiable) {
  for (auto& [priority, list] : m_lstNotifiable) {
    // The same watcher may have joined several times, also under several priorities, so removal
    // repeats until the list finds it no more. An emptied list stays in the map, which keeps the
    // loop in Notify valid when a watcher leaves during a notice.
    while (list.Remove(a_Notifiable)) {
    }
  }
}

bool TCustomCalcSGDB::HasNotifiable(const ICalcSGDBNotifiable* a_Notifiable) const {
  return std::ranges::any_of(m_lstNotifiable,
                             [&](const auto& entry) { return entry.second.Contains(a_Notifiable); });
}

size_t TCustomCalcSGDB::NotifiableCount() const {
  return std::accumulate(m_lstNotifiable.begin(), m_lstNotifiable.end(), size_t{0},
                         [](size_t sum, const auto& entry) { return sum + entry.second.Count(); });
}

void TCustomCalcSGDB::AddCandleCloseNotifiable(ICandleCloseNotifiable* a_Notifiable) {
  m_lstCandleCloseNotifiable.Add(a_Notifiable);
}
void TCustomCalcSGDB::RemoveCandleCloseNotifiable(ICandleCloseNotifiable* a_Notifiable) {
  m_lstCandleCloseNotifiable.Remove(a_Notifiable);
}

void TCustomCalcSGDB::SetCurrentFrequency(TFrequencySerieUpdate value) {
  constexpr auto current = TFrequencySerieUpdate::fsuRealTime;
  // Real time is what a cursor already has, so asking for it does nothing. Another value gets as
  // far as the log, and RefreshFrequency is called without it.
  if (value == current) return;
  LogKestro(fmt::format("TCustomCalcSGDB.RefreshFrequency: {} | [Change] | OldFrequency={} NewFrequency={}",
                        DataSerieID().ToString(), FrequencySerieUpdateToString(current),
                        FrequencySerieUpdateToString(value)));
  RefreshFrequency();
}

// ---- Notices

void TCustomCalcSGDB::Notify(TNotification notification, const TFailureText& text,
                             const std::function<void(ICalcSGDBNotifiable&)>& call) {
  size_t told = 0;  // of lower priorities
  notification.Order = TNotifyOrder::FirstToLast;
  // The handler holds `told` by reference and so sees the sum as it stands when a watcher fails,
  // not as it was when the handler was made.
  notification.evFailed = [&](TFailedSubscriber failed) {
    // A list counts from 0 by itself. After a first list of two, the watcher at index 1 of the
    // second is reported as 3.
    failed.nIndex += told;
    TExceptionObject::SilentException(this, text(failed));
  };
  for (auto& [priority, list] : m_lstNotifiable) {
    list.Notify(notification, call);
    told += list.Count();
  }
}

void TCustomCalcSGDB::NotificaNewData(int32_t nIndex, TUpdateType kind) {
  constexpr int64_t kSlow = 100'000'000;  // ns
  // A refresh of an empty series arrives here with -1, from Size() - 1, and is told as a change
  // from 0.
  nIndex = std::max(nIndex, 0);
  const auto line = [&](std::string_view rest) {
    return fmt::format("TCustomCalcSGDB.NotificaNewData: {} | {}", DataSerieID().ToString(), rest);
  };
  Notify(
      {.nSlowCall = kSlow,
       .evSlow =
           [&](std::string_view name, int64_t elapsed) {
             LogPerformance(line(fmt::format("Notifiable={} Start={}", name, nIndex)), elapsed,
                            PerformanceLogType::pltCalc);
           }},
      [&](const TFailedSubscriber& failed) {
        std::string text = line(fmt::format("OBJECT={} ERROR={}", failed.strName, failed.strError));
        LogError(text);  // of these alone the error log hears, too
        return text;
      },
      [&](ICalcSGDBNotifiable& each) {
        each.OnNewData(*this, nIndex, kind);
        // A watcher may leave during OnNewData and may be gone by now, so its address is looked up
        // again before it is called a second time.
        if (HasNotifiable(&each)) each.FullProgress();
      });
}

void TCustomCalcSGDB::NotificaNewProgress(int32_t nProgress) {
  m_nLoadingProgress = nProgress;
  Notify(
      {},
      [&](const TFailedSubscriber& failed) {
        return fmt::format("TCustomCalcSGDB.NotificaNewProgress: {} | ERROR={}", DataSerieID().ToString(),
                           failed.strError);
      },
      [&](ICalcSGDBNotifiable& each) { each.OnNewProgress(nProgress); });
}

void TCustomCalcSGDB::NotificaDataConsistent(bool bConsistent) {
  if (m_bConsistent == bConsistent) return;
  m_bConsistent = bConsistent;
  // Taken once before anyone is told, so the log and the failure texts name the same series even
  // if a watcher switches the cursor meanwhile.
  const TDataSerieIdentifier id = DataSerieID();
  LogKestro(
      fmt::format("TCustomCalcSGDB.RefreshConsistency: Consistent={} AssetID={} Level={} Offset={} Factor={}",
                  BoolToText(bConsistent), id.AssetID.ToString(), DataSerieLevelToDisplayString(id.Level),
                  id.Offset, id.Factor));
  Notify(
      {},
      [&](const TFailedSubscriber& failed) {
        return fmt::format("TCustomCalcSGDB.NotificaDataConsistent: {} | ERROR={}", id.ToString(),
                           failed.strError);
      },
      [&](ICalcSGDBNotifiable& each) { each.OnDataConsistent(*this, bConsistent); });
}

void TCustomCalcSGDB::NotificaEmptyData(bool bNotifyCSV) {
  Notify(
      {},
      [](const TFailedSubscriber& failed) {
        return fmt::format("TCustomCalcSGDB.NotifyEmptyData: nIndex={} Class={} Exception=\"{}\"",
                           failed.nIndex, failed.strName, failed.strError);
      },
      [&](ICalcSGDBNotifiable& each) { each.OnEmptyData(*this, bNotifyCSV); });
}

void TCustomCalcSGDB::NotificaCandleClose(int32_t nClosedIndex) {
  // This list has no priorities and bypasses Notify, so the order and the report of failures must
  // be set here.
  m_lstCandleCloseNotifiable.Notify(
      {.Order = TNotifyOrder::FirstToLast,
       .evFailed =
           [this](const TFailedSubscriber& failed) {
             TExceptionObject::SilentException(
                 this, fmt::format("TCustomCalcSGDB.NotificaCandleClose : ERROR={}", failed.strError));
           }},
      [&](ICandleCloseNotifiable& each) { each.OnCandleClose(*this, nClosedIndex); });
}

}  // namespace kestro
