/*
 * Shifts times between exchange, server and machine clocks by the difference of two offsets from
 * universal time. The exchange offsets come from a text, read from a file at the start and later
 * given to ReloadTimeZones, and are replaced as a whole. The machine's own offset is kept for a
 * while by LocalOffset and then read again. Units differ, with hours for exchanges, minutes for
 * the servers and seconds for the machine, so the conversions have to scale them.
 */
#include "reference/TimeZoneManagerU.h"

#include <algorithm>
#include <cmath>

#include "core/BufferUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "reference/DataFileU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

constexpr int64_t kOffsetLifetime = 60'000'000'000;  // ns: how soon a change of this machine's clock is seen

std::string TimeZoneFile() { return GetModuleFolder() + "timezone2.dat"; }

}  // namespace

TQuorvTimeZoneManager::TQuorvTimeZoneManager() {
  const int32_t offset = LocalOffset() / 60;
  // The sign is written apart because -30 minutes divides to 0 hours and would lose it; this gives
  // -00:30:00.
  LogKestro(Format("TQuorvTimeZoneManager.Create : m_TimeZoneOffset=%s%.2d:%.2d:00 TotalMinutes=%d",
                   offset < 0 ? "-" : "", std::abs(offset) / 60, std::abs(offset) % 60, offset));
  if (!platform::FileExists(TimeZoneFile())) return;
  CallReported(this,
               "TQuorvTimeZoneManager.Create : ", [this] { ParseTimeZone(ReadDataFile(TimeZoneFile())); });
}

void TQuorvTimeZoneManager::ReloadTimeZones(std::string_view strTimezones, bool bSaveFile) {
  try {
    // Parsing comes first, so a text that makes it throw is not written for the next start.
    ParseTimeZone(strTimezones);
    if (bSaveFile) platform::WriteWholeFile(TimeZoneFile(), "\xEF\xBB\xBF" + std::string(strTimezones));
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(this, Format("TQuorvTimeZoneManager.ReloadTimeZones: ERROR=%s : %s",
                                                   ClassName(&error), error.what()));
  }
}

void TQuorvTimeZoneManager::ParseTimeZone(std::string_view text) {
  const std::vector<std::string_view> lines = SplitDataLines(text);
  LogKestro("TQuorvTimeZoneManager.ParseTimeZone : Count=" + std::to_string(lines.size()));
  auto exchanges = std::make_shared<TBolsas>();
  for (size_t i = 1; i < lines.size(); ++i) {  // the first is the version
    if (!HoldsData(lines[i])) continue;
    TTokenizer fields(lines[i], ':');
    const uint8_t exchange = StrToExchange(fields.GetNextElement());
    const auto date = TryStrToDateTime(fields.GetNextElement(), FixedFormatSettings());
    const std::optional<int32_t> offset = TextToInt32(Trim(fields.GetNextElement()));
    // A line without a readable offset is dropped, while an unreadable date becomes 0, so that its
    // offset holds from the beginning.
    if (offset)
      (*exchanges)[exchange].push_back({DatePartOf(date.value_or(0)), static_cast<int8_t>(*offset)});
  }
  // FindTimeZoneOffset needs this order for its binary search. Of two lines for one day, the later
  // in the text wins.
  for (auto& [exchange, offsets] : *exchanges)
    std::ranges::stable_sort(offsets, {}, &TTimeZoneOffsetItem::dtDate);
  m_lstBolsas.Set(std::move(exchanges));
  for (std::atomic<bool>& isMissing : m_arMissing) isMissing = false;
}

// Seconds by which this machine's clock is ahead of universal time.
int32_t TQuorvTimeZoneManager::LocalOffset() const {
  const int64_t now = HighResNowNs();
  if (const int64_t taken = m_nOffsetTaken; taken == 0 || now - taken > kOffsetLifetime) {
    // The offset is stored before its time, so a thread that sees the new time also sees the new
    // offset.
    m_TimeZoneOffset = TTimeZone::GetUtcOffset();
    m_nOffsetTaken = now;
  }
  return m_TimeZoneOffset;
}

int32_t TQuorvTimeZoneManager::FindTimeZoneOffset(TDateTime dtDate, uint8_t nBolsa) const {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const uint8_t exchange = exchanges ? exchanges->GetReplayOrigExchange(nBolsa) : nBolsa;
  if (dtDate == kNoQuoteDate || IsEmptyDate(dtDate)) return 0;
  const auto zones = m_lstBolsas.Get();
  auto zone = zones->find(exchange);
  // '#' borrows the zone of 'F', and an exchange that still has none takes that of 'X'.
  if (zone == zones->end() && exchange == '#') zone = zones->find('F');
  if (zone == zones->end()) zone = zones->find('X');
  if (zone != zones->end()) {
    // Finds the first entry that begins after the day; the one before it holds. With entries from
    // days 100 and 200, day 150 gives that of 100, and day 50 gives none.
    const auto next =
        std::ranges::upper_bound(zone->second, DatePartOf(dtDate), {}, &TTimeZoneOffsetItem::dtDate);
    if (next != zone->second.begin()) return std::prev(next)->nOffset;
  }
  // The flag is tested and set in one step, so even with several threads the error appears once
  // per exchange until ParseTimeZone clears it.
  if (!m_arMissing[exchange].exchange(true)) {
    LogError("TQuorvTimeZoneManager.FindTimeZoneOffset: [NotFound] | Exchange=" + ExchangeToStr(exchange) +
             " Date=" + DateToLogString(dtDate));
  }
  return exchanges && (exchanges->IsRerize(exchange) || exchanges->IsTallowmere(exchange)) ? 0 : -3;
}

TDateTime TQuorvTimeZoneManager::ToLocalTime(uint8_t a_nBolsa, TDateTime a_dtDate) const {
  if (IsEmptyDate(a_dtDate)) return 0;
  // With the machine at +1 hour and the exchange at -3, the shift is 3600 + 10800 seconds, so
  // 10:00 becomes 14:00.
  return AddSecondsTo(a_dtDate, LocalOffset() - FindTimeZoneOffset(a_dtDate, a_nBolsa) * 3'600);
}

TMarketSession TQuorvTimeZoneManager::ToLocalTime(uint8_t a_nBolsa, TMarketSession a_msSession) const {
  // All four times get the shift of the start, so the session keeps its length even across a
  // change of offset.
  const int32_t shift = LocalOffset() - FindTimeZoneOffset(a_msSession.dtStart, a_nBolsa) * 3'600;
  for (TDateTime* time :
       {&a_msSession.dtStart, &a_msSession.dtEnd, &a_msSession.dtStartAfter, &a_msSession.dtEndAfter}) {
    *time = IsEmptyDate(*time) ? 0 : AddSecondsTo(*time, shift);
  }
  return a_msSession;
}

TDateTime TQuorvTimeZoneManager::ToExchangeTime(uint8_t a_nBolsa, TDateTime a_dtDate) const {
  if (IsEmptyDate(a_dtDate) || !IsValidDateValue(a_dtDate)) return 0;
  return AddSecondsTo(a_dtDate, FindTimeZoneOffset(a_dtDate, a_nBolsa) * 3'600 - LocalOffset());
}

TDateTime TQuorvTimeZoneManager::ToServerTime(uint8_t a_nBolsa, TDateTime a_dtDate) const {
  if (IsEmptyDate(a_dtDate)) return 0;
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const int64_t delay = exchanges ? Round(exchanges->GetDeferringSeconds(a_nBolsa) / 60.0) : 0;
  // g_nTimeZoneServer counts in minutes. With -180 there, an exchange at -3 and a delay of 900
  // seconds, 15 - 180 + 180 turns 10:00 into 10:15.
  return AddMinutesTo(a_dtDate, delay + g_nTimeZoneServer - FindTimeZoneOffset(a_dtDate, a_nBolsa) * 60);
}

TDateTime TQuorvTimeZoneManager::ServerToLocalTime(TDateTime a_dtDate) const {
  return IsEmptyDate(a_dtDate) ? 0 : AddSecondsTo(a_dtDate, LocalOffset() - g_nTimeZoneServer * 60);
}

TDateTime TQuorvTimeZoneManager::ServerToExchangeTime(uint8_t a_nBolsa, TDateTime a_dtDate) const {
  return ToExchangeTime(a_nBolsa, ServerToLocalTime(a_dtDate));
}

TDateTime TQuorvTimeZoneManager::GetExchangeDate(uint8_t) const { return GetSynchronizedNow(); }

void TQuorvTimeZoneManager::NotifyChangeLocalTime() {
  // Reset before the subscribers are told, so that conversions made in LocalTimeChanged use a
  // fresh offset.
  m_nOffsetTaken = 0;
  const TNotification notification{
      .Order = TNotifyOrder::FirstToLast, .evFailed = [](const TFailedSubscriber& failed) {
        SilentExceptionText(
            Format("TQuorvTimeZoneManager.NotifyChangeLocalTime : nIndex=%d Class=%s ERROR=%s", failed.nIndex,
                   failed.strName, failed.strError));
      }};
  m_lstSubscribers.Notify(notification,
                          [](ITimeZoneNotifiable& subscriber) { subscriber.LocalTimeChanged(); });
}

void CreateTimeZoneManager() { g_TimeZoneManager = new TQuorvTimeZoneManager; }
// The pointer is cleared before the object goes, and deleting null does nothing, so a second call
// has no effect.
void DestroyTimeZoneManager() { delete g_TimeZoneManager.exchange(nullptr); }

}  // namespace kestro
