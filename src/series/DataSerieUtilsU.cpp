/*
 * Holds the limits of what a series may be asked for, the folder of its files, the time that its
 * candles take and the log of differences between two items. The limits come from two tables by
 * level; normalizing clamps to them and validating tests against them, so both follow a change in
 * the tables. Candle times come from a start and a length per level, which CandleTimeLeft() scales
 * by the offset.
 */
#include "series/DataSerieUtilsU.h"

#include <fmt/format.h>

#include <algorithm>
#include <type_traits>

#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "logging/LogU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

constexpr int32_t kMaxOffset = 10'000;
// 64 bits wide, as products need it: a month of 28 days already has 2,419,200,000 ms.
constexpr int64_t kDay = 86'400'000;  // ms

// The candles of one length of time, one after the other from the start on.
struct TCandlePeriod {
  TDateTime dtStart = 0;
  int64_t nLength = 0;  // ms
};

TCandlePeriod GetCandlePeriod(TDataSerieLevel level, const TMarketSession& session, TDateTime now) {
  switch (level) {
    case TDataSerieLevel::Second:
      return {session.dtStart, 1'000};
    case TDataSerieLevel::Minute:
      return {session.dtStart, 60'000};
    case TDataSerieLevel::Day:
      // Counted from the start of the week, so that candles of several days keep the same ends
      // throughout it.
      return {WeekStartOfDate(session.dtStart), kDay};
    case TDataSerieLevel::Week:
      return {WeekStartOfDate(session.dtStart), 7 * kDay};
    case TDataSerieLevel::Month:
      // Months and years differ in length, so start and length both come from `now`, not from the
      // session.
      return {MonthStartOfDate(now), DaysInMonthOf(YearOfDate(now), MonthOfDate(now)) * kDay};
    case TDataSerieLevel::Year:
      return {YearStartOfDate(now), DaysInYearOf(YearOfDate(now)) * kDay};
    default:
      return {};
  }
}

void LogDifference(const std::string& line) { LogPerformance(line, 0, PerformanceLogType::pltChecksum); }

// Two items of one kind and where they come from.
template <class Item>
struct TDifference {
  // References and views: the items and the labels have to outlive this object.
  const Item& a;
  const Item& b;
  std::string_view labelA, labelB;

  void Times() const {
    // Same time and number: one line names the quote. Otherwise both values are logged, even if
    // only one of them differs.
    if (a.dtDate.value == b.dtDate.value && a.nQuoteNumber == b.nQuoteNumber) {
      return LogDifference("  Quote: " + TQuoteIdentifier{a.dtDate, a.nQuoteNumber}.ToString());
    }
    LogDifference(fmt::format("    dtDate      : [{}] {:>18}.{:3} <> {:<18}.{:3} [{}]", labelA,
                              DateTimeToStr(a.dtDate), MillisecondOfTime(a.dtDate), DateTimeToStr(b.dtDate),
                              MillisecondOfTime(b.dtDate), labelB));
    LogDifference(fmt::format("    nQuoteNumber: [{}] {:22} <> {:<22} [{}]", labelA, a.nQuoteNumber,
                              b.nQuoteNumber, labelB));
  }
  // Owner is deduced apart from Item because a pointer to an inherited member has the type of the
  // class that declares it. Values are compared exactly, so even a difference in the last bit of a
  // price is logged.
  template <class Owner, class Value>
  void Field(std::string_view name, Value Owner::*field, bool bDiff = true) const {
    const Value left = a.*field, right = b.*field;
    if (left == right) return;
    std::string line = fmt::format("    {:<12}: [{}] ", name, labelA);
    if constexpr (std::is_floating_point_v<Value>) {
      line += fmt::format("{:22.16f} <> {:<22.16f} [{}] ", left, right, labelB);
      if (bDiff) line += fmt::format("| Diff {:.16f}", left - right);
    } else {
      line += fmt::format("{:22} <> {:<22} [{}]", left, right, labelB);
      // Converted before subtracting, so that unsigned values cannot wrap: 7 against 10 gives -3.
      if (bDiff)
        line += fmt::format(" | Diff {:.0f}", static_cast<double>(left) - static_cast<double>(right));
    }
    LogDifference(line);
  }
  void Totals() const {
    Field("sVolume", &Item::sVolume);
    Field("nQtd", &Item::nQtd);
    Field("nNegocios", &Item::nNegocios);
    Field("sAgrVolBuy", &Item::sAgrVolBuy);
    Field("sAgrVolSell", &Item::sAgrVolSell);
    Field("nAgrQtdBuy", &Item::nAgrQtdBuy);
    Field("nAgrQtdSell", &Item::nAgrQtdSell);
    Field("nAgrNegBuy", &Item::nAgrNegBuy);
    Field("nAgrNegSell", &Item::nAgrNegSell);
  }
};

}  // namespace

TSerieRange GetSerieOffsetRange(TDataSerieLevel level) {
  using enum TDataSerieLevel;
  switch (level) {
    case Trade:
      return {1, 100'000};
    case Minute:
      return {1, 720};
    case Day:
      return {1, 100};
    case Week:
    case Month:
    case Year:
    case PriceAction:
    case Volume:
      return {1, 1};
    case Renko:
    case Range:
      return {2, 250};
    case Second:
      return {1, 59};
    case BookMap:
      return {4, 30};
    default:
      return {1, kMaxOffset};
  }
}

TSerieRange GetSerieFactorRange(TDataSerieLevel level) {
  using enum TDataSerieLevel;
  switch (level) {
    case Day:
      return {1, 5};
    case Week:
    case Month:
    case Year:
    case Volume:
      // From 2 on: a factor of 1 is refused for these levels.
      return {2, 5};
    case PointFigure:
      return {1, kMaxOffset};
    default:
      return {1, 1};
  }
}

void NormalizeSerieParams(TDataSerieIdentifier& id) {
  const TSerieRange offset = GetSerieOffsetRange(id.Level), factor = GetSerieFactorRange(id.Level);
  // Minute with 1,000 becomes 720, Renko with 1 becomes 2.
  id.Offset = std::clamp(id.Offset, offset.nMin, offset.nMax);
  // The factor of a daily series becomes 1 even where the range of its level allows more.
  id.Factor = id.IsDailySerie() ? 1 : std::clamp(id.Factor, factor.nMin, factor.nMax);
}

bool IsValidSerieParams(TDataSerieLevel level, int32_t offset, int32_t factor) {
  // kNoSerieLevel is refused by name, since the tables answer for any level, if need be with their
  // defaults.
  return level != kNoSerieLevel && GetSerieOffsetRange(level).Contains(offset) &&
         GetSerieFactorRange(level).Contains(factor);
}

std::string GetSerieFolder(const TAssetIdentifier& AssetID) {
  return GetModuleFolder() + "database/assets/" + AssetIdentifierToFileName(AssetID) + "/";
}

void DeleteSerieFiles(const TAssetIdentifier& AssetID) {
  const std::string folder = GetSerieFolder(AssetID), start = AssetIdentifierToFileName(AssetID) + "_";
  for (const std::string& name : platform::FindFiles(folder, "*")) {
    // Names that do not begin with the asset and an underscore stay in the folder.
    if (name.starts_with(start)) platform::DeleteFile(folder + name);
  }
}

int64_t CandleTimeLeft(const TDataSerieIdentifier& id, const TMarketSession& session, TDateTime now,
                       bool bAlign) {
  const TCandlePeriod period = GetCandlePeriod(id.Level, session, now);
  const int64_t length = period.nLength * id.Offset;
  // Levels without a length of time leave here with 0, before the division below could meet it.
  if (!bAlign || length <= 0) return length;
  // Five minutes from an opening at 10:00: at 10:07 the remainder is 2 minutes and 3 are left. At
  // 9:58 it is -2, since % keeps the sign, and 2 are left.
  const int64_t passed = (DateTimeToUnixMs(now) - DateTimeToUnixMs(period.dtStart)) % length;
  const int64_t left =
      passed < 0 ? -passed : length - passed;  // before the opening the first one has yet to begin
  if (id.Level != TDataSerieLevel::Day) return left;
  const int64_t afterSession = kDay - MillisecondsOfDay(session.dtEnd);  // a day ends with its session
  // Moves the end from midnight to the close. With a close at 18:00 and candles of one day, 6
  // hours follow the session: at 15:00 the 9 hours to midnight become 3, at 20:00 the 4 hours
  // become 4 - 6 + 24 = 22, up to the close of the next day.
  return left > afterSession ? left - afterSession : left - afterSession + length;
}

void WriteDifferenceBetweenQuotes(const QuoteRec& a, const QuoteRec& b, std::string_view labelA,
                                  std::string_view labelB) {
  const TDifference<QuoteRec> difference{a, b, labelA, labelB};
  difference.Times();
  difference.Field("dOpen", &QuoteRec::dOpen);
  difference.Field("dMax", &QuoteRec::dMax);
  difference.Field("dMin", &QuoteRec::dMin);
  difference.Field("dClose", &QuoteRec::dClose);
  difference.Totals();
  difference.Field("sAjuste", &QuoteRec::sAjuste, false);
  difference.Field("nContOpen", &QuoteRec::nContOpen, false);
}

void WriteDifferenceBetweenPriceActions(const PriceActionRec& a, const PriceActionRec& b,
                                        std::string_view labelA, std::string_view labelB) {
  const TDifference<PriceActionRec> difference{a, b, labelA, labelB};
  difference.Times();
  difference.Field("dPrice       ", &PriceActionRec::dPrice);
  difference.Totals();
}

}  // namespace kestro
