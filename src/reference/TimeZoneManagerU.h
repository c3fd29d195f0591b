#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/Snapshot.h"
#include "logging/ListSubscriberU.h"
#include "records/MarketDataRecords.h"

namespace kestro {

class ITimeZoneNotifiable {
 public:
  virtual void LocalTimeChanged() = 0;

 protected:
  ~ITimeZoneNotifiable() = default;
};

// Converts between the clocks of the exchanges, of the servers and of this machine. Market data and sessions
// are in exchange time. Everything but the subscriptions may be used from any thread. An empty date stays
// empty.
class TQuorvTimeZoneManager final {
 public:
  TQuorvTimeZoneManager();  // with what the last run knew
  TQuorvTimeZoneManager(const TQuorvTimeZoneManager&) = delete;
  TQuorvTimeZoneManager& operator=(const TQuorvTimeZoneManager&) = delete;

  // Takes the zones of all exchanges as the Info server sends them.
  void ReloadTimeZones(std::string_view strTimezones, bool bSaveFile);

  // Hours ahead of universal time.
  int32_t FindTimeZoneOffset(TDateTime dtDate, uint8_t nBolsa) const;

  // From exchange time, and to it. Local time is the machine's.
  TDateTime ToLocalTime(uint8_t a_nBolsa, TDateTime a_dtDate) const;
  TMarketSession ToLocalTime(uint8_t a_nBolsa, TMarketSession a_msSession) const;
  TDateTime ToExchangeTime(uint8_t a_nBolsa, TDateTime a_dtDate) const;
  // With the delay of an exchange whose data comes late.
  TDateTime ToServerTime(uint8_t a_nBolsa, TDateTime a_dtDate) const;
  TDateTime ServerToLocalTime(TDateTime a_dtDate) const;
  TDateTime ServerToExchangeTime(uint8_t a_nBolsa, TDateTime a_dtDate) const;
  TDateTime GetExchangeDate(uint8_t a_nBolsa) const;  // now, by the server's clock

  static constexpr bool ShowLocalTime() { return false; }  // users see exchange time

  void AddSubscribe(ITimeZoneNotifiable* a_Notifiable) { m_lstSubscribers.Add(a_Notifiable); }
  void RemoveSubscribe(ITimeZoneNotifiable* a_Notifiable) { m_lstSubscribers.Remove(a_Notifiable); }
  void NotifyChangeLocalTime();

 private:
  struct TTimeZoneOffsetItem {
    TDateTime dtDate = 0;  // first day
    int8_t nOffset = 0;    // hours
  };
  using TBolsas = std::map<uint8_t, std::vector<TTimeZoneOffsetItem>>;

  void ParseTimeZone(std::string_view text);
  int32_t LocalOffset() const;

  TSnapshot<TBolsas> m_lstBolsas;
  mutable std::array<std::atomic<bool>, 256> m_arMissing{};  // exchanges whose missing zone was logged
  mutable std::atomic<int32_t> m_TimeZoneOffset = 0;         // of this machine, in seconds
  mutable std::atomic<int64_t> m_nOffsetTaken = 0;           // when (HighResNowNs)
  TListSubscriber<ITimeZoneNotifiable> m_lstSubscribers;
};

inline constinit std::atomic<TQuorvTimeZoneManager*> g_TimeZoneManager{nullptr};

void CreateTimeZoneManager();
void DestroyTimeZoneManager();

}  // namespace kestro
