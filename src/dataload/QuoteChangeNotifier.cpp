/*
 * Gathers changed quotes in a map, one entry for each asset, and tells their subscribers from a
 * timer. Add sets flags that stay until the quote is due; quotes told too recently wait for a
 * later run.
 */
#include "dataload/QuoteChangeNotifier.h"

#include <algorithm>
#include <bit>
#include <cstdint>

#include "assets/AssetQuoteU.h"
#include "core/RuntimeInformationU.h"

namespace kestro {

void TQuoteChangeNotifier::Add(TAssetQuote& Quote, bool bTiny) {
  TNotifyRec& change = m_dctQuotesToNotify[Quote.GetAssetID()];
  change.Quote = &Quote;
  (bTiny ? change.bTiny : change.bPrice) = true;
  m_tmrOnChange.SetEnabled(true);
}

void TQuoteChangeNotifier::OnTimerNotifyQuotes() {
  constexpr int64_t kMillisecond = 1'000'000;  // ns
  m_tmrOnChange.SetEnabled(false);
  // The whole part of log2(count + 1): 20 assets give 4 steps and an interval of 400.
  const auto steps = static_cast<uint32_t>(std::bit_width(static_cast<uint64_t>(RotAccAssetCount) + 1)) - 1;
  m_tmrOnChange.SetInterval(std::clamp(steps * 100, 200u, 800u));

  const int64_t now = HighResNowNs();
  // Twice the account count in milliseconds, at most two seconds: 150 accounts give 300 ms.
  const int64_t gap = std::min<int64_t>(2 * RotAccCount, 2'000) * kMillisecond;
  std::vector<TNotifyRec> due;
  std::erase_if(m_dctQuotesToNotify, [&](const auto& entry) {
    const bool isDue = now - entry.second.Quote->ClockLastNotify() > gap;
    if (isDue) due.push_back(entry.second);
    return isDue;
  });
  for (const TNotifyRec& change : due) {  // which may add new ones
    if (change.bPrice) change.Quote->DoNotifyCotationChange();
    if (change.bTiny) change.Quote->DoNotifyTinyBookChange();
    change.Quote->SetClockLastNotify(HighResNowNs());
  }
  m_tmrOnChange.SetEnabled(!m_dctQuotesToNotify.empty());
}

}  // namespace kestro
