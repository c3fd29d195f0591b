#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"
#include "logging/LogU.h"

namespace kestro {

// For notifications that follow quotes: counts how often all subscribers of a list were told, and logs a slow
// round with that number.
class TTimedRounds final {
 public:
  // The name begins the line: "IRoteamentoNotifiable.NotifyFinancialResultChange".
  template <class Round>
  void Run(std::string_view strName, size_t nSubscribers, Round&& round) {
    constexpr int64_t kSlow = 30'000'000;  // ns
    ++m_nRounds;
    const int64_t start = HighResNowNs();
    round();
    const int64_t elapsed = HighResNowNs() - start;
    if (elapsed <= kSlow) return;
    LogPerformance(std::string(strName) + " : Count=" + std::to_string(nSubscribers) +
                       " NotifyCount=" + std::to_string(m_nRounds) + " Total",
                   elapsed, PerformanceLogType::pltRoteamento);
  }

 private:
  int64_t m_nRounds = 0;
};

}  // namespace kestro
