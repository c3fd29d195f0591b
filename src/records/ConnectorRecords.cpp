/*
 * Converts assets, order codes, times and texts between the form a host passes and the library's
 * own. Incoming texts are decoded from UTF-16 and normalised before they become an asset
 * identifier; outgoing ones are encoded first, so lengths count UTF-16 units and not bytes. The
 * three copy functions differ in what bounds them: a given capacity, the text already in the
 * buffer, or the size of the array.
 */
#include "records/ConnectorRecords.h"

#include <algorithm>

#include "core/Text.h"

namespace kestro {

TAssetIdentifier MakeAssetIDFromStrings(const char16_t* ticker, const char16_t* exchange) {
  // The exchange is put in upper case before the lookup, so "b" and "B" give the same result.
  return {UpperCase(TextFromHost(ticker)), StrToExchange(UpperCase(TextFromHost(exchange))), 0};
}

bool FitAssetID(const char16_t* ticker, const char16_t* exchange) {
  return TextLength(TextFromHost(ticker)) <= 10 && TextLength(TextFromHost(exchange)) <= 1;
}

TAssetIdentifier ConnectorAssetToAssetIdentifier(const TConnectorAssetIdentifier& asset) {
  // Blanks around the ticker are cut here, unlike in MakeAssetIDFromStrings, and the exchange is
  // looked up in the case in which it came.
  return {UpperCase(Trim(TextFromHost(asset.Ticker))), StrToExchange(TextFromHost(asset.Exchange)), 0};
}

bool TryToConnectorOrderSide(int32_t value, TConnectorOrderSide& side) {
  // The cast comes before the check, so 257 stores 1, which reads as Sell, and still returns
  // false. Callers must look at the result before they use `side`.
  side = static_cast<TConnectorOrderSide>(value);
  return value >= 0 && value <= static_cast<int32_t>(TConnectorOrderSide::Sell);
}

bool TryToConnectorOrderType(int32_t value, TConnectorOrderType& type) {
  type = static_cast<TConnectorOrderType>(value);
  return value >= 0 && value <= static_cast<int32_t>(TConnectorOrderType::Market);
}

SYSTEMTIME DateTimeToSystemTime(TDateTime dateTime) {
  const TServerTime time = DateTimeToServerTime(dateTime);
  // SYSTEMTIME has the day of the week between month and day, hence this order.
  return {time.wYear, time.wMonth,  time.wDayOfWeek, time.wDay,
          time.wHour, time.wMinute, time.wSecond,    time.wMilliseconds};
}

TDateTime SystemTimeToDateTime(const SYSTEMTIME& time) {
  return ServerTimeToDateTime({{time.wYear, time.wMonth, time.wDayOfWeek, time.wDay, time.wHour, time.wMinute,
                                time.wSecond, time.wMilliseconds}});
}

int32_t CopyStringToBuffer(std::string_view text, char16_t* buffer, int32_t capacity) {
  const std::u16string units = Utf16FromText(text);
  const auto length = static_cast<int32_t>(units.size());
  // A capacity equal to the length is enough, as no zero is added. With a null buffer the caller
  // still learns the length it needs.
  if (buffer && capacity >= length) std::ranges::copy(units, buffer);
  return length;
}

void CopyStringOverBuffer(std::string_view text, char16_t* buffer) {
  if (!buffer) return;
  for (const char16_t unit : Utf16FromText(text)) {
    // The host's zero is the only bound, so the buffer must have one. "AB" over "xxxxx" leaves
    // "ABxxx", and "ABC" over "xx" leaves "AB".
    if (*buffer == 0) return;
    *buffer++ = unit;
  }
}

int32_t CopyStringToFixedArray(std::string_view text, std::span<char16_t> array) {
  const std::u16string units = Utf16FromText(text);
  const size_t count = std::min(units.size(), array.size());
  // Elements after `count` keep what they held.
  std::copy_n(units.begin(), count, array.begin());
  return static_cast<int32_t>(count);
}

}  // namespace kestro
