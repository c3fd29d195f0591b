/*
 * Decides from a series' level and offset which record type its items have, and answers questions
 * about raw item bytes through that choice. Size, copy, close, trade count and comparison all go
 * through one dispatcher, so they agree on the type. The rest orders and steps quote identifiers,
 * which are a time plus a number, and writes series, requests and dates as text for logs. Nothing
 * here keeps state between calls.
 */
#include "records/DataSerieRecords.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/Lookup3.h"
#include "core/TranslatorU.h"

namespace kestro {
namespace {

struct LevelRow {
  TDataSerieLevel level;
  std::string_view extension;
  std::string_view displayKey;  // empty: "None", in every language
};

using enum TDataSerieLevel;
constexpr LevelRow kLevels[] = {
    {Trade, ".trd", "Trades"},
    {Minute, ".min", "Minutes"},
    {Day, ".day", "Days"},
    {Week, ".wek", "Weeks"},
    {Month, ".mon", "Months"},
    {Year, ".yea", "Years"},
    {Aggressor, ".agg", "Aggression"},
    {Lot, ".lot", "Lotes"},
    {Tick, ".var", "Variation"},
    {Inversion, ".inv", "Invertion"},
    {Qtd, ".qtd", "Qtd"},
    {Renko, ".rnk", "Renko"},
    {Range, ".ran", "Range"},
    {PointFigure, ".ptf", "PointFigure"},
    {Kagi, ".kgc", "Kagi"},
    {PriceAction, ".prc", "PriceAction"},
    {VarInv, ".vin", "VarInv"},
    {Second, ".sec", "Second"},
    {BookMap, ".bkm", "BookMap"},
};
// Stands in for levels without a row above, Volume among them, so that a look-up by level has a
// row to return.
constexpr LevelRow kOtherLevel = {kNoSerieLevel, ".non", ""};

const LevelRow& RowOf(TDataSerieLevel level) {
  const auto row = std::ranges::find(kLevels, level, &LevelRow::level);
  return row != std::end(kLevels) ? *row : kOtherLevel;
}

// Calls the visitor with the record type of the series' items.
template <class Visitor>
auto VisitItemType(const TDataSerieIdentifier& serie, Visitor&& visitor) {
  // The order matters: BookMap and PriceAction are settled by level alone, trades and volume only
  // at offset 1. Trades by 5 therefore fall through to QuoteRec, as 5 minutes do, while days and
  // longer get QuoteMarkRec. The return type is deduced, so a visitor must return the same type
  // for all the records.
  if (serie.Level == BookMap) return visitor(std::type_identity<BMCotacao>());
  if (serie.Level == PriceAction) return visitor(std::type_identity<PriceActionRec>());
  if (serie.IsTradeSerie()) return visitor(std::type_identity<IntraSignal>());
  if (serie.IsVolumeSerie()) return visitor(std::type_identity<VolumeQuoteRec>());
  if (IsDayOrLongerLevel(serie.Level)) return visitor(std::type_identity<QuoteMarkRec>());
  return visitor(std::type_identity<QuoteRec>());
}

template <class Item>
const Item* ItemAt(std::type_identity<Item>, TSerieItemView item) {
  // The size is all that is checked before the bytes are read as a record, so an item has to be
  // passed to the series it belongs to.
  return item.Size() == sizeof(Item) ? static_cast<const Item*>(item.Data()) : nullptr;
}

// Picks the field at compile time: dClose where the record has one, otherwise dPrice. A new item
// type needs one of the two.
template <class Item>
double CloseOf(const Item& item) {
  if constexpr (requires { item.dClose; }) {
    return item.dClose;
  } else {
    return item.dPrice;
  }
}

template <class Item>
int64_t TradeCountOf(const Item& item) {
  return item.nNegocios;
}
// A plain overload wins over the template above for its own type, so a single trade counts as 1
// without a counter field.
int64_t TradeCountOf(const IntraSignal&) { return 1; }
// The record keeps its counts per group: groups with 3, 2 and 4 trades give 9.
int64_t TradeCountOf(const VolumeQuoteRec& item) {
  int64_t count = 0;
  for (const VolumeQuoteRec::Group& group : item.arGroups) count += group.nNegocios;
  return count;
}

}  // namespace

std::string DataSerieLevelToDisplayString(TDataSerieLevel level) {
  const std::string_view key = RowOf(level).displayKey;
  // An empty key must not reach the translator, so "None" is returned directly.
  return key.empty() ? "None" : TTranslator::Translate("TDataFormat", key);
}

// The range tests here and below rely on Day, Week, Month and Year being declared next to each
// other, with Minute just before them.
bool IsDayOrLongerLevel(TDataSerieLevel level) { return level >= Day && level <= Year; }
// Second is declared far from the other time levels, so the range does not reach it.
bool IsTimeBasedLevel(TDataSerieLevel level) { return (level >= Minute && level <= Year) || level == Second; }
// Intraday means everything that is neither day or longer nor absent, so levels not based on time,
// such as Renko, count too.
bool IsIntradayLevel(TDataSerieLevel level) { return !IsDayOrLongerLevel(level) && level != kNoSerieLevel; }

// ---- TDataSerieIdentifier

bool TDataSerieIdentifier::operator==(const TDataSerieIdentifier& other) const {
  // The hash below must use no field that is left out here, or equal series could land in
  // different buckets of a hash table.
  return Level == other.Level && Offset == other.Offset && Factor == other.Factor && AssetID == other.AssetID;
}

uint32_t TDataSerieIdentifier::GetHashCode() const {
  const int32_t numbers[] = {static_cast<int32_t>(Level), Offset, Factor};
  // Three 32-bit numbers have no padding between them, so the hash sees only their values; the
  // asset enters as the seed.
  return Lookup3(numbers, sizeof numbers, AssetID.GetHashCode());
}

std::string TDataSerieIdentifier::ToString() const {
  // The text shows both flags, so two series that compare equal can still print differently.
  return fmt::format("[{}][{}, {} {} {} {}]", AssetID.ToString(), Offset, Factor,
                     DataSerieLevelToString(Level), HasAfterMarket ? "AF" : "NAF", Adjusted ? "A" : "NA");
}

bool TDataSerieIdentifier::HasCandleItems() const {
  // These are the cases that the dispatcher handles before it comes to QuoteMarkRec and QuoteRec;
  // the two lists have to change together.
  return Level != PriceAction && Level != BookMap && !IsTradeSerie() && !IsVolumeSerie();
}

std::string_view TDataSerieIdentifier::GetFileExtension() const { return RowOf(Level).extension; }

size_t TDataSerieIdentifier::GetItemSize() const {
  return VisitItemType(*this, []<class Item>(std::type_identity<Item>) { return sizeof(Item); });
}

TSerieItem TDataSerieIdentifier::CloneItem(TSerieItemView item) const {
  return item.Size() == GetItemSize() ? TSerieItem(item.Data(), item.Size()) : TSerieItem();
}

double TDataSerieIdentifier::GetItemClose(TSerieItemView item) const {
  return VisitItemType(*this, [&](auto type) {
    const auto* record = ItemAt(type, item);
    // CloseOf returns a double for each record type, so the 0 for a missing item becomes a double
    // as well and the visitor's return types agree.
    return record ? CloseOf(*record) : 0;
  });
}

int64_t TDataSerieIdentifier::GetItemTradeCount(TSerieItemView item) const {
  return VisitItemType(*this, [&](auto type) {
    const auto* record = ItemAt(type, item);
    return record ? TradeCountOf(*record) : 0;
  });
}

bool TDataSerieIdentifier::ItemsEqual(TSerieItemView a, TSerieItemView b) const {
  return VisitItemType(*this, [&](auto type) {
    const auto* left = ItemAt(type, a);
    const auto* right = ItemAt(type, b);
    // Two missing items are not equal here, unlike two missing series in the function below.
    return left && right && *left == *right;
  });
}

bool DataSerieIdentifiersEqual(const TDataSerieIdentifier* a, const TDataSerieIdentifier* b) {
  // With at least one pointer null, comparing the pointers is enough: it is true only when both
  // are null.
  return a && b ? *a == *b : a == b;
}

// ---- TQuoteIdentifier

std::weak_ordering TQuoteIdentifier::operator<=>(const TQuoteIdentifier& other) const {
  // A result of 0 means the same millisecond, and only then do the numbers decide. The ordering is
  // weak because times that differ by less than the rounding can count as equivalent.
  if (const int order = CompareDateTimeMs(dtDate, other.dtDate)) return order <=> 0;
  return nQuoteNumber <=> other.nQuoteNumber;
}

TQuoteIdentifier TQuoteIdentifier::Next() const {
  // Adding 1 to the last number would wrap to 0 within the same millisecond and step backwards. So
  // 10:00:00.000 with 0xFFFFFFFF is followed by 10:00:00.001 with 0.
  if (nQuoteNumber == kLastQuoteNumber) return {AddMillisecondsTo(dtDate, 1), 0};
  return {dtDate, nQuoteNumber + 1};
}

TQuoteIdentifier TQuoteIdentifier::Prior() const {
  if (nQuoteNumber != 0) return {dtDate, nQuoteNumber - 1};
  // An empty date has no earlier millisecond to go to. The result is date 0 with number 0, which
  // is not the same as Empty().
  if (IsEmptyDate(dtDate)) return {};
  return {AddMillisecondsTo(dtDate, -1), kLastQuoteNumber};
}

std::string TQuoteIdentifier::ToString() const {
  // Only the date is tested. The -1 matches Empty(), whose number 0xFFFFFFFF is -1 when read as
  // signed.
  if (dtDate == kNoQuoteDate) return "01/01/1001(-1)";
  return fmt::format("{}({})", DateTimeMsToLogString(dtDate), nQuoteNumber);
}

int CompareQuoteIdentifiers(const TQuoteIdentifier& a, const TQuoteIdentifier& b) {
  const std::weak_ordering order = a <=> b;
  return order < 0 ? -1 : order > 0 ? 1 : 0;
}

int CompareQuoteIdentifierThenAsset(const TQuoteIdentifier& quoteA, const TQuoteIdentifier& quoteB,
                                    const TAssetIdentifier& assetA, const TAssetIdentifier& assetB) {
  // The asset only breaks ties, which keeps items of several series in time order.
  const int order = CompareQuoteIdentifiers(quoteA, quoteB);
  return order != 0 ? order : CompareAssetIdentifiers(assetA, assetB);
}

// ----

std::string DataSerieRequest::ToString() const {
  // 500 candles in 3 batches end in "[500/3]". A batch list that is present but empty still shows
  // "/0", while a request without one shows just the count.
  return fmt::format("{}[{} - {}][{}{}]", DataSerieID.ToString(), qidBegin.ToString(), qidEnd.ToString(),
                     nCandles, lstBatches ? fmt::format("/{}", lstBatches->size()) : "");
}

std::string DateToLogString(TDateTime date) {
  // NaN is equal to nothing, itself included, so the comparisons below could not recognise it.
  if (std::isnan(date)) return "NAN";
  if (IsValidDateValue(date)) {
    return FormatDateTime(
        TTranslator::Translate("TDataFormat", date == std::floor(date) ? "DateFormat" : "DateTimeFormat"),
        date);
  }
  // The last text covers all remaining values that are not valid dates; it does not show the value
  // itself.
  return date == 0 ? "30/12/1899" : date == kNoQuoteDate ? "01/01/1001" : "01/01/1002";
}

std::string DateTimeMsToLogString(TDateTime date) {
  if (IsValidDateValue(date))
    return FormatDateTime(TTranslator::Translate("TDataFormat", "DateTimeFormat2"), date);
  // Zero has a tolerance here, so a tiny remainder of date arithmetic still reads as the zero
  // date. In days, 1e-12 is less than a microsecond.
  return std::abs(date) <= 1e-12 ? "30/12/1899" : date == kNoQuoteDate ? "01/01/1001" : "01/01/1002";
}

}  // namespace kestro
