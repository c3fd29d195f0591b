/*
 * Derives the kind and the identifier of a signal from the type its variant holds, so no separate
 * tag has to be kept in step.
 */
#include "calc/SerieSignals.h"

#include <type_traits>

namespace kestro {

TQuoteType TSerieSignal::QuoteType() const {
  if (std::holds_alternative<IntraSignal>(Value)) return TQuoteType::Trade;
  if (std::holds_alternative<TradeCancel>(Value)) return TQuoteType::Cancel;
  if (std::holds_alternative<QuoteUpdateRec>(Value)) return TQuoteType::DailyQuote;
  if (std::holds_alternative<TQuoteIdentifier>(Value)) return TQuoteType::QuoteCancel;
  // Whatever is not named above counts as a quote, including an alternative added later.
  return TQuoteType::Quote;
}

TQuoteIdentifier TSerieSignal::QuoteID() const {
  return std::visit(
      [](const auto& value) -> TQuoteIdentifier {
        using T = std::decay_t<decltype(value)>;
        // Decided at compile time, as trades and quotes name their number differently.
        if constexpr (std::is_same_v<T, TQuoteIdentifier>) {
          return value;
        } else if constexpr (std::is_same_v<T, IntraSignal> || std::is_same_v<T, TradeCancel>) {
          return {value.dtDate, value.nTradeNumber};
        } else {
          return {value.dtDate, value.nQuoteNumber};
        }
      },
      Value);
}

}  // namespace kestro
