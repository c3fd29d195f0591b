/*
 * Turns asset identifiers into key texts, file names, hashes and a sort order, and reads key texts
 * back. ToString joins ticker, exchange and feed, with ExchangeToStr choosing between a character
 * and a number; ParseAssetIdentifierKey cuts from the right and leaves the exchange to
 * StrToExchange. Equality, hash and order all rest on the same three fields, so a new field has to
 * enter each of them.
 */
#include "records/AssetDataTypesU.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

#include "core/Lookup3.h"
#include "core/Text.h"

namespace kestro {
namespace {

// Exchanges where the last letter of a ticker tells a call from a put.
constexpr std::string_view kSuffixOptionExchanges = "135QU$\x0D";
// Characters that Windows forbids in file names. ExchangeToStr writes such codes as numbers: "*"
// becomes "42".
constexpr std::string_view kReservedCharacters = "\"*/:<>?\\|";

// Exchange 0 is not found in these lists, because a view of a literal leaves out the terminating
// null.
bool Contains(std::string_view exchanges, uint8_t exchange) {
  return exchanges.find(static_cast<char>(exchange)) != exchanges.npos;
}

}  // namespace

// The seed keeps exchange and feed apart: "B" with feed 0 gives 66 * 256 + 0 = 16896.
uint32_t TAssetIdentifier::GetHashCode() const { return Lookup3Text(strTicker, nBolsa * 256u + ftFeed); }

std::string TAssetIdentifier::ToString() const {
  // Without a feed the exchange is dropped too: VALE3 on "B" with feed 255 becomes just "VALE3".
  if (nBolsa == 0 || ftFeed == kNoFeed) return strTicker;
  return fmt::format("{}_{}_{}", strTicker, ExchangeToStr(nBolsa), ftFeed);
}

std::string TAssetIdentifier::ToTickerAndExchange() const { return strTicker + " " + ExchangeToStr(nBolsa); }

bool TAssetIdentifier::IsCryptoExchange() const { return Contains(kCryptoExchanges, nBolsa); }

bool TAssetIdentifier::IsCryptoOrForex() const {
  return IsCryptoExchange() || Contains(kForexExchanges, nBolsa);
}

char TAssetIdentifier::GetOptionType() const {
  const std::u16string ticker = Utf16FromText(strTicker);
  // The fifth character decides: PETRA30 is a call, PETRM30 a put, PETR4 no option. Shorter
  // tickers on "B" fall through to the suffix test, which excludes "B" and answers 'I'.
  if (nBolsa == 'B' && ticker.size() > 4) {
    const char16_t month = ticker[4];  // A to L are the months of calls, M to X those of puts
    return month >= 'A' && month <= 'L' ? 'C' : month >= 'M' && month <= 'X' ? 'V' : 'I';
  }
  if (!Contains(kSuffixOptionExchanges, nBolsa) || ticker.size() < 2) return 'I';
  return ticker.back() == 'C' ? 'C' : ticker.back() == 'P' ? 'V' : 'I';
}

uint8_t TAssetIdentifier::GetBrokerageExchange() const { return BrokerageExchangeCode(nBolsa); }

TAssetIdentifier DefaultAssetIdentifier() { return {"IBOV", 'B', 0}; }

TAssetIdentifier StrToAssetIdentifier(std::string_view text) {
  if (text.empty()) return TAssetIdentifier::Empty();
  return text.find('_') == text.npos ? DefaultAssetIdentifier() : ParseAssetIdentifierKey(text);
}

TAssetIdentifier ParseAssetIdentifierKey(std::string_view text) {
  TAssetIdentifier asset = TAssetIdentifier::Empty();
  const size_t last = text.rfind('_');
  if (last == text.npos) {
    asset.strTicker = text;
    return asset;
  }
  const std::string_view tail = text.substr(last + 1);
  // For "_B" last is 0, and last - 1 would wrap around and find the same underscore again.
  const size_t middle = last > 0 ? text.rfind('_', last - 1) : text.npos;
  if (middle == text.npos) {  // "VALE3_B"
    asset.nBolsa = StrToExchange(tail);
    asset.strTicker = last > 0 && asset.nBolsa != 0 ? text.substr(0, last) : text;
  } else {
    // Cutting from the right lets a ticker contain underscores: "A_B_C_0" gives ticker "A_B" and
    // exchange "C".
    asset.nBolsa = StrToExchange(text.substr(middle + 1, last - middle - 1));
    asset.strTicker = text.substr(0, middle);
  }
  // Only 255 survives as a feed; "PETR4_B_3" comes back with feed 0.
  asset.ftFeed = tail == "255" ? kNoFeed : 0;
  // Old keys name two exchanges by codes that have since been merged into others.
  if (asset.nBolsa == 'T') asset.nBolsa = '+';
  if (asset.nBolsa == 'W') asset.nBolsa = 'O';
  return asset;
}

std::string AssetIdentifierToFileName(const TAssetIdentifier& asset) {
  std::string name;
  for (const char character : asset.ToString()) {
    const auto code = static_cast<uint8_t>(character);
    // "$" is escaped as well, since it introduces the escapes: "A/B" becomes "A$2FB", and a real
    // "$" becomes "$24".
    if (code < ' ' || code == 0x7F || std::string_view("$/.[\\").find(character) != std::string_view::npos) {
      name += fmt::format("${:02X}", code);
    } else {
      name += character;
    }
  }
  // Counted in bytes after escaping, where one character may have become three. Cutting the name
  // instead could make two assets share a file.
  if (name.size() > 255) throw std::length_error("Ticker too long for a file name");
  return name;
}

std::string ExchangeToStr(uint8_t exchange) {
  if (exchange == 0) return {};
  if (exchange >= 32 && exchange <= 126 && !Contains(kReservedCharacters, exchange)) {
    return std::string(1, static_cast<char>(exchange));
  }
  return std::to_string(exchange);
}

uint8_t StrToExchange(std::string_view text) {
  // A single digit is a character, not a number: "5" gives 53, while "13" gives 13.
  if (text.size() == 1 && text[0] >= 32 && text[0] <= 126) return static_cast<uint8_t>(text[0]);
  const int32_t code = TextToInt32(text).value_or('0');
  return code > 0 && code <= 0xFF ? static_cast<uint8_t>(code) : uint8_t{'0'};
}

uint8_t BrokerageExchangeCode(uint8_t exchange) { return Contains("R\\`", exchange) ? 'R' : exchange; }

char OptionTypeToLetter(uint8_t kind) { return kind == 0 ? 'C' : kind == 1 ? 'V' : 'I'; }

int CompareAssetIdentifiers(const TAssetIdentifier& a, const TAssetIdentifier& b) {
  if (const int order = CompareOrdinal(a.strTicker, b.strTicker)) return order;
  // The codes are bytes widened to int, so the differences cannot overflow.
  return a.nBolsa != b.nBolsa ? a.nBolsa - b.nBolsa : a.ftFeed - b.ftFeed;
}

int TAssetIDList::IndexOf(const TAssetIdentifier& asset, int startIndex) const {
  const auto count = static_cast<int>(size());
  if (startIndex < 0 || startIndex >= count) return -1;
  const auto found = std::find(begin() + startIndex, end(), asset);
  return found != end() ? static_cast<int>(found - begin()) : -1;
}

bool TAssetIDList::BinarySearch(const TAssetIdentifier& asset, size_t& position) const {
  const auto found = std::lower_bound(begin(), end(), asset, TAssetIdentifierComparer{});
  // May equal the size of the list, so read the element there only when the result is true.
  position = static_cast<size_t>(found - begin());
  return found != end() && *found == asset;
}

}  // namespace kestro

using namespace kestro;

size_t std::hash<TAssetHedgeIdentifier>::operator()(const TAssetHedgeIdentifier& key) const {
  return Lookup3(&key.nHedgeID, sizeof key.nHedgeID, key.AssetID.GetHashCode());
}

size_t std::hash<TAssetDate>::operator()(const TAssetDate& key) const {
  // The hash sees the time in whole milliseconds only; equality still compares dtDate itself.
  const int64_t milliseconds = key.dtDate.WholeMilliseconds();
  return Lookup3(&milliseconds, sizeof milliseconds, key.AssetID.GetHashCode());
}
