#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace kestro {

// The exchange of one of the tickers on which exchanges test themselves; nothing for any other ticker. Their
// prices and quantities follow no rules.
std::optional<uint8_t> GetTestTickerExchange(std::string_view strTicker);
inline bool IsTestTicker(std::string_view strTicker) { return GetTestTickerExchange(strTicker).has_value(); }

}  // namespace kestro
