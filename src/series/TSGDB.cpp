/*
 * Sends the notices of a cursor to those who watch it. Each Notifica method wraps one subscriber
 * call and, where there is something to tell, a text for the log, and hands both to
 * ForEachSGDBNotifiable, which adds the handling of failed and slow subscribers. Changes of
 * frequency go to a separate list with a plainer notification. Values such as the range are read
 * anew for each subscriber, so a later one sees what an earlier one changed.
 */
#include "series/TSGDB.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "assets/DataU.h"
#include "logging/AllocationTrackingU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {

TCustomSGDB::TCustomSGDB(TAssetIdentifier AssetID, TCustomAfterDateManager& a_AfterDateManager)
    : TSerieCursor(std::move(AssetID), a_AfterDateManager) {
  // Pairs with the pop in the destructor; the failure handler below checks this registration.
  AllocationTrackingPush(this);
}

// The derived part is already gone here, so nothing may be notified or logged by series:
// DataSerieID and Data are pure virtual.
TCustomSGDB::~TCustomSGDB() { AllocationTrackingPop(this); }

// ---- Frequency

void TCustomSGDB::SetCurrentFrequency(TFrequencySerieUpdate value) {
  constexpr int64_t kSlow = 500'000'000;  // ns
  // CurrentFrequency is constant and the value is not stored. Asking for real time ends here,
  // while any other value logs, refreshes and notifies again on each call.
  if (value == CurrentFrequency()) return;
  const TDataSerieIdentifier id = DataSerieID();
  LogKestro(fmt::format("{}.RefreshFrequency: {} | [Change] | OldFrequency={} NewFrequency={}",
                        ClassName(this), id.ToString(), FrequencySerieUpdateToString(CurrentFrequency()),
                        FrequencySerieUpdateToString(value)));
  // Without data there is nothing to refresh, but the subscribers are still told.
  if (TData* const data = Data()) data->RefreshDataSerieFrequency(id);
  m_lstFrequencyNotifiable.Notify({.strWhere = "TCustomSGDB.NotifyFrequencyChanged: ", .nSlowCall = kSlow},
                                  [&](IFrequencyChangedSubscriber& each) { each.FrequencyChanged(*this); });
}

// ---- Notices

// `detail` says in the log what a slow subscriber was told.
void TCustomSGDB::ForEachSGDBNotifiable(std::string_view strLabel,
                                        const std::function<void(ISGDBNotifiable&)>& call,
                                        const std::function<std::string()>& detail) {
  // The limits are 500 ms and, for new data, 200 ms. The choice hangs on the label text, so
  // renaming that label in NotificaNewData would change its limit.
  constexpr int64_t kSlow = 500'000'000, kSlowNewData = 200'000'000;  // ns
  const auto line = [&](std::string_view start) {
    return fmt::format("{}{} | ", start, DataSerieID().ToString());
  };
  // The handlers capture locals and parameters by reference, so this object must not be used after
  // the function returns.
  const TNotification notification{
      .Order = TNotifyOrder::FirstToLast,
      .nSlowCall = strLabel == "NotificaNewData" ? kSlowNewData : kSlow,
      .evFailed =
          [&](const TFailedSubscriber& failed) {
            // Checked before the text is built, since building it calls DataSerieID on this
            // cursor.
            AllocationTrackingCheckIsValid(this);
            const std::string text =
                fmt::format("{}[{}] | {} | ERROR={}", line("TCustomSGDB.ForEachSGDBNotifiable: "), strLabel,
                            failed.strName, failed.strError);
            LogError(text);
            TExceptionObject::SilentException(this, text);
          },
      .evSlow =
          [&](std::string_view name, int64_t elapsed) {
            // The detail is built only for a slow subscriber, which spares the usual notice the
            // formatting. Some callers give none, and an empty function must not be called.
            const std::string told = detail ? detail() + " | " : "";
            LogPerformance(line(fmt::format("TCustomSGDB.{}: ", strLabel)).append(told).append(name), elapsed,
                           PerformanceLogType::pltKestro);
          }};
  m_lstNotifiable.Notify(notification, call);
}

void TCustomSGDB::NotificaNewData(int32_t a_nStart, TUpdateType a_atType) {
  // A negative start, such as -1 for no item, is told as 0.
  const int32_t start = std::max(a_nStart, 0);
  ForEachSGDBNotifiable(
      "NotificaNewData", [&](ISGDBNotifiable& each) { each.OnNewData(*this, start, a_atType); },
      [&] { return std::to_string(start); });
}
void TCustomSGDB::NotificaDataChange(bool a_bUserChange) {
  // Passes the stored prices themselves, not MaxPrice() and MinPrice(), which answer 0 when the
  // series has no prices.
  ForEachSGDBNotifiable(
      "NotificaDataChange",
      [&](ISGDBNotifiable& each) { each.OnDataChange(*this, m_sMaxPrice, m_sMinPrice, a_bUserChange); },
      [&] {
        return fmt::format("Max={} Min={} UserChange={}", m_sMaxPrice, m_sMinPrice,
                           BoolToText(a_bUserChange));
      });
}
void TCustomSGDB::NotificaRange(RangeChangeType a_RangeChangeType) {
  ForEachSGDBNotifiable(
      "NotificaRange", [&](ISGDBNotifiable& each) { each.OnRangeChange(*this, Range(), a_RangeChangeType); },
      [&] { return RangeChangeTypeToString(a_RangeChangeType); });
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
  ForEachSGDBNotifiable(
      "NotificaDataConsistent", [&](ISGDBNotifiable& each) { each.OnDataConsistent(*this, m_bConsistent); },
      [&] { return BoolToText(m_bConsistent); });
}

}  // namespace kestro
