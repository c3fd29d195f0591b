/*
 * Turns asset identifiers and dates into the UTF-16 texts that callbacks carry, after replacing
 * dates that are out of range.
 */
#include "api/HostTextsU.h"

#include "core/KestroDateUtils.h"
#include "core/Text.h"

namespace kestro {
namespace {

constexpr std::string_view kPattern = "dd/mm/yyyy hh:nn:ss.zzz";
constexpr TDateTime kFirstDate = -693'593;  // 01/01/0001
constexpr TDateTime kLastDate = 2'958'465;  // 31/12/9999
constexpr TDateTime kNoDate = 32'874;       // 01/01/1990

}  // namespace

THostAssetID::THostAssetID(const TAssetIdentifier& asset)
    : m_strTicker(Utf16FromText(asset.strTicker)),
      m_strExchange(Utf16FromText(ExchangeToStr(asset.nBolsa))),
      m_nFeed(asset.ftFeed) {}

// A NaN fails both comparisons and so becomes kNoDate too.
TDateTime HostDate(TDateTime date) { return date >= kFirstDate && date < kLastDate ? date : kNoDate; }

const char16_t* THostDateText::Of(TDateTime date) {
  date = HostDate(date);
  const int64_t milliseconds = DateTimeToMs(date) - DateTimeToMs(kFirstDate);  // never negative
  const int64_t second = milliseconds / 1'000;
  // m_nSecond starts below any second that can occur, so the first call makes the whole text,
  // which the loop below needs to write into.
  if (second != m_nSecond) {
    m_strText = Utf16FromText(FormatDateTime(kPattern, date));
    m_nSecond = second;
  }
  auto rest = static_cast<uint32_t>(milliseconds % 1'000);
  // Writes from the last digit back: a rest of 42 puts 2 at index 22, 4 at 21 and 0 at 20, which
  // reads "042".
  for (size_t digit = kPattern.size(); digit-- > kPattern.size() - 3; rest /= 10)
    m_strText[digit] = static_cast<char16_t>(u'0' + rest % 10);
  // The next call on the same object overwrites this text, so dates needed together take one
  // object each.
  return m_strText.c_str();
}

}  // namespace kestro
