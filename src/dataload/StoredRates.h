#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>

#include "core/GlobalTimeUtilsU.h"

namespace kestro {

// The rates that the market gave, kept for the next run in database/ConvertionCurrency.dat. Those that a
// whole run has no use for are dropped.
class TStoredRates final {
 public:
  struct TRateDate {
    std::string_view strSource;
    std::string_view strDest;
    uint8_t nExchange = 0;
    TDateTime dtDate = 0;  // 0: the latest one
  };

  TStoredRates();   // reads the file
  ~TStoredRates();  // writes it
  TStoredRates(const TStoredRates&) = delete;
  TStoredRates& operator=(const TStoredRates&) = delete;

  void SetConversionRate(const TRateDate& key, double dRate);
  std::optional<double> GetConversionRate(const TRateDate& key);

 private:
  struct TRateValue {
    double dValue = 0;
    bool bIsUsed = false;
  };
  // Currencies, exchange, date in ms
  using TKey = std::tuple<std::string, std::string, uint8_t, int64_t>;

  static TKey MakeKey(const TRateDate& key);
  void ReadLine(std::string_view line);

  std::map<TKey, TRateValue> m_dctRateFromFile;
};

}  // namespace kestro
