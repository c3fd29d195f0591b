#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/Snapshot.h"
#include "records/MarketDataRecords.h"

namespace kestro {

class TExchangeManager;
class THolidayManager;
class TMarketHours;

// When every exchange, and every family of tickers on it, trades: sessions, after-markets and working days.
//
// All questions may be asked from any thread, and about replay exchanges, too. What holds for a day is worth
// keeping: a session lasts until its dtEndAfter.
class TCustomAfterDateManager {
 public:
  // The exchange manager must outlive it. Without holidays there are none.
  TCustomAfterDateManager(const TExchangeManager& a_ExchangeManager,
                          std::shared_ptr<const THolidayManager> a_HolidayManager);
  virtual ~TCustomAfterDateManager();
  TCustomAfterDateManager(const TCustomAfterDateManager&) = delete;
  TCustomAfterDateManager& operator=(const TCustomAfterDateManager&) = delete;

  // From when on trades of the asset are asked of the server.
  virtual TDateTime GetStartDateForTrades(const TAssetIdentifier& AssetID, TDateTime dtDate) = 0;

  // Takes the hours of an exchange as the Info server sends them, in place of what its last file said.
  void ParseMarketHoursFile(uint8_t nBolsa, std::string_view strData);

  // ---- Sessions. They answer whether one was found; otherwise the session has the usual hours of the
  // exchange.

  // Of the moment: in the evening or at night that can be a session of the day before.
  bool GetSession(TDateTime dtData, uint8_t nBolsa, TMarketSession& a_msSession,
                  std::string_view strTicker) const;
  // That starts on the day.
  bool GetSessionForDay(TDateTime dtDate, uint8_t nBolsa, TMarketSession& session,
                        std::string_view strTicker) const;
  // That ends on the day, and is named by it.
  bool GetSessionForDateMarket(TDateTime dtData, uint8_t nBolsa, TMarketSession& a_msSession,
                               std::string_view strTicker) const;
  TDateTime DateOfMarket(TDateTime dtDate, uint8_t nBolsa, std::string_view strTicker) const;
  TMarketSession GetNextSession(const TMarketSession& a_MarketSession) const;
  // Whether the day is a working day of the session's exchange and ticker.
  bool HasSession(TDateTime dtDate, const TMarketSession& a_MarketSession) const;

  // ---- Days. `a_nMarketDays` is a mask of weekdays, Monday first; 0: every day, -1: look it up. Without a
  // ticker they are those of the exchange.

  int32_t GetMarketDays(TDateTime dtDate, uint8_t nBolsa, std::string_view strTicker) const;
  bool IsWorkingDay(uint8_t nBolsa, TDateTime dtDate, std::string_view strTicker,
                    int32_t a_nMarketDays = -1) const;
  // From the first to the last day, both included.
  int32_t SessionsBetween(uint8_t nBolsa, TDateTime dtFirst, TDateTime dtLast, std::string_view strTicker,
                          int32_t a_nMarketDays = -1) const;
  int32_t WorkingDaysBetween(uint8_t nBolsa, TDateTime dtFirst, TDateTime dtLast, std::string_view strTicker,
                             int32_t a_nMarketDays = -1) const {
    return SessionsBetween(nBolsa, dtFirst, dtLast, strTicker, a_nMarketDays);
  }
  // The date so many sessions later, or earlier. The start counts even when it is no working day: from a
  // Sunday one back it is Thursday.
  TDateTime IncSessions(uint8_t nBolsa, TDateTime dtDate, int32_t nInc, std::string_view strTicker) const;
  TDateTime IncWorkingDays(uint8_t nBolsa, TDateTime dtDate, int32_t nInc, std::string_view strTicker) const {
    return IncSessions(nBolsa, dtDate, nInc, strTicker);
  }

 private:
  using THours = std::array<std::shared_ptr<const TMarketHours>, 256>;  // by exchange

  std::vector<AfterRecord> ParseAfterRecords(std::string_view text) const;
  AfterRecord ParseAfterRecord(std::string_view line) const;
  std::shared_ptr<const TMarketHours> BuildHours(uint8_t exchange) const;
  bool FindSession(TDateTime day, uint8_t nBolsa, std::string_view strTicker, bool endsOnDay,
                   TMarketSession& session, bool& bHoliday) const;
  std::shared_ptr<const AfterRecord> FindAfterRecord(TDateTime day, uint8_t nBolsa,
                                                     std::string_view strTicker, bool& bHoliday) const;
  void SetDefaultSession(TMarketSession& session, TDateTime day) const;
  void LogMissingSession(const TMarketSession& session, TDateTime date, bool isHoliday) const;

  const TExchangeManager& m_ExchangeManager;
  const std::shared_ptr<const THolidayManager> m_HolidayManager;
  std::mutex m_ParseLock;
  std::map<uint8_t, std::vector<AfterRecord>> m_dctFiles;  // by the exchange whose file they came in
  TSnapshot<THours> m_Hours;
  mutable std::mutex m_ErrorLock;
  mutable std::map<std::string, int32_t, std::less<>> m_dictSessionError;  // by ticker: sessions not found
};

}  // namespace kestro
