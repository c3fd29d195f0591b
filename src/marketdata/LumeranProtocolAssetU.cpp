/*
 * Turns the messages about one asset into the signals and records the rest of the program uses.
 * Many messages hold only differences, so the object keeps the last offer added, the best offer of
 * each side, the values of each series and the last trade, and adds to them. A full message has to
 * come before the differences that build on it; without one they are dropped. Series values stay
 * as raw integers and are scaled only when an item is made. Absent prices become null on the way
 * out, while the bases for later differences keep what was read.
 */
#include "marketdata/LumeranProtocolAssetU.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/KeptAssets.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

// Stands for an absent price. It is below every real price and stays infinite under addition, so
// it must not get into a base that differences are added to.
constexpr double kNull = -std::numeric_limits<double>::infinity();

// The server also writes an absent price as -999.99.
double CheckNull(double price) {
  constexpr double kAbsent = -999.99;
  // The first comparison spares ordinary prices the rounding. Rounding lets a value that is
  // slightly off, such as -999.9900001, still count as absent.
  return price < -999 && RoundToDecimals(price, 2) == kAbsent ? kNull : price;
}

// Values from the network wrap.
int64_t Add(int64_t a, int64_t b) {
  // Signed overflow is undefined in C++, unsigned isn't, so the sum is made unsigned and cast
  // back: the largest value plus 1 gives the smallest.
  return static_cast<int64_t>(static_cast<uint64_t>(a) + static_cast<uint64_t>(b));
}
int64_t Multiply(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) * static_cast<uint64_t>(b));
}

TBookSide ReadSide(TProtocolFieldDecoder& decoder) {
  // Any byte other than zero means buy.
  return decoder.GetByteFromBuffer() ? TBookSide::Buy : TBookSide::Sell;
}

bool StartsWithAny(std::string_view ticker, std::initializer_list<std::string_view> prefixes) {
  return std::ranges::any_of(prefixes, [&](std::string_view prefix) { return ticker.starts_with(prefix); });
}

constexpr std::string_view kTooShort = "The message ends too early";

}  // namespace

// Converts a date written as decimal digits: the day, then two each for hour and minute, then five
// for the milliseconds of the minute. In 20240102093015250 the day is 20240102, the time 930 and
// the milliseconds 15250. Day and minute are remembered, so a run of dates within one minute costs
// two divisions and a sum.
TDateTime TWireDates::Of(int64_t number) {
  constexpr int64_t kMinute = 100'000, kDay = 10'000 * kMinute;
  const int64_t minute = number / kMinute;
  const auto milliseconds = static_cast<uint32_t>(number % kMinute);  // of the minute
  // Numbers that don't fit the pattern go to the decoder's own conversion, before the remembered
  // day or minute is touched.
  if (number < 0 || milliseconds >= 60'000) return TProtocolFieldDecoder::GetDateFromInt64(number);
  if (minute != m_nMinute) {
    const int64_t day = number / kDay;
    const auto time = static_cast<uint32_t>(minute % 10'000);
    if (time / 100 > 23 || time % 100 > 59) return TProtocolFieldDecoder::GetDateFromInt64(number);
    if (day != m_nDay) {
      // The conversion comes before m_nDay is set: if it throws, the remembered day still matches
      // m_dtDay.
      m_dtDay = TProtocolFieldDecoder::GetDateFromInt64(day * kDay);
      m_nDay = day;
    }
    // Set only after the day is settled. The minute's number includes the day, so an equal minute
    // also means an equal day.
    m_nMinute = minute;
    // Milliseconds from midnight to the start of the minute: 930 gives (9 * 60 + 30) * 60000 =
    // 34200000.
    m_nMinuteStarts = (time / 100 * 60 + time % 100) * 60'000;
  }
  const double fraction = (m_nMinuteStarts + milliseconds) / 86'400'000.0;
  // In a TDateTime the fraction counts away from zero, so on days before day zero it is
  // subtracted: 6:00 on day -1 is -1.25.
  return m_dtDay < 0 ? m_dtDay - fraction : m_dtDay + fraction;
}

// The initialisers read the member m_AssetID, not the parameter, which has been moved from.
// Members are initialised in the order of their declaration, so m_AssetID must stay declared ahead
// of those that use it. Until SetTranslateID is called, both identifiers are the same.
TLumeranProtocolAsset::TLumeranProtocolAsset(TAssetIdentifier AssetID, int64_t nAssetNumberID,
                                             int32_t nQtdMultiplier, int32_t nFloatDigits, TMarket market)
    : m_AssetID(std::move(AssetID)),
      m_AssetTranslateID(m_AssetID),
      m_pKeptID(KeepAssetID(m_AssetID)),
      m_nAssetNumberID(nAssetNumberID),
      m_Market(market),
      m_bCheckTinyBook(StartsWithAny(m_AssetID.strTicker, {"WIN", "WDO", "DOL"})) {
  SetScaling(nQtdMultiplier, nFloatDigits);
}

// Changes the name that new signals carry; m_AssetID stays. The kept identifier is taken from the
// new name, so it has to be renewed after the move. DJI and IBOV are compared as whole tickers,
// not as prefixes.
void TLumeranProtocolAsset::SetTranslateID(TAssetIdentifier AssetID) {
  m_AssetTranslateID = std::move(AssetID);
  m_pKeptID = KeepAssetID(m_AssetTranslateID);
  m_bLogsDaily = m_AssetTranslateID.strTicker != "DJI" && m_AssetTranslateID.strTicker != "IBOV";
}

// Sets the multiplier, the digits and the two scales worked out from the digits, which must change
// together. With 2 digits prices are divided by 100 and trade volumes by 10000; with 6 digits both
// by 1000000. Series keep raw integers, so a new scale applies from the next item made.
void TLumeranProtocolAsset::SetScaling(int32_t nQtdMultiplier, int32_t nFloatDigits) {
  constexpr int32_t kMostDigits = 16, kUsualDigits = 2;  // as in ticker information
  if (std::abs(nFloatDigits) > kMostDigits) nFloatDigits = kUsualDigits;
  m_nQtdMultiplier = nQtdMultiplier;
  m_nFloatDigits = nFloatDigits;
  m_dPriceScale = std::pow(10.0, nFloatDigits);
  m_dVolumeScale = std::pow(10.0, std::max(nFloatDigits, 4));
}

// Empties both books and forgets the bases of the offers, so differences for added offers and best
// offers are dropped until a full one arrives. The series and the last trade are left alone, and
// their differences go on from where they were.
void TLumeranProtocolAsset::Reset() {
  m_OfferBook.Reset();
  m_PriceBook.Reset();
  m_LastBookAddOffer.reset();
  m_nLastBookAddOfferDate = 0;
  m_TinyBuy = m_TinySell = {};
  m_nTinyRcvdQtdBuy = m_nTinyRcvdQtdSell = 0;
  m_nDailyLog = 0;
  m_nLastTinyReceived = m_nLastTradeReceived = 0;
}

// Values

double TLumeranProtocolAsset::Price(int64_t mantissa, double scale) const {
  // The smallest integer marks an absent value and is caught before the division. Otherwise
  // 1234500 at a scale of 100 is 12345, and -99999 is -999.99, which CheckNull makes null.
  if (mantissa == std::numeric_limits<int64_t>::min()) return kNull;
  return CheckNull(static_cast<double>(mantissa) / scale);
}

double TLumeranProtocolAsset::AddToPrice(double price, double difference) const {
  // Rounding after each sum keeps binary errors from piling up over a long chain of differences:
  // 0.1 + 0.2 is scaled to about 30, rounded and divided back to 0.3. If scaling overflows or the
  // sum is infinite, the sum is returned unrounded.
  const double sum = price + difference, scaled = sum * m_dPriceScale;  // as RoundToDecimals
  return std::isfinite(scaled) ? std::nearbyint(scaled) / m_dPriceScale : sum;
}

int64_t TLumeranProtocolAsset::ReadQuantity(TProtocolFieldDecoder& decoder) const {
  return Multiply(decoder.GetInt64FromBuffer(), m_nQtdMultiplier);
}

// Offer book

namespace {

// Which values an offer carries.
enum TOfferMask : uint8_t {
  kOfferID = 0x01,
  kOfferDate = 0x02,
  kOfferAgent = 0x04,
  kOfferQtd = 0x08,
  kOfferPrice = 0x10,
  kOfferSide = 0x20,
  kOfferFull = 0x40,
};

}  // namespace

std::unique_ptr<BookOfferUpdateSignal> TLumeranProtocolAsset::NewBookOfferUpdate(TActionType action) const {
  auto update = std::make_unique<BookOfferUpdateSignal>();
  update->AssetID = m_AssetTranslateID;
  update->Action = action;
  return update;
}

// Each added offer is coded as the difference from the one added before, on either side of the
// book. A value whose bit is missing is the same as in the last offer. Without a full offer to
// start from, the message gives nothing.
std::unique_ptr<BookOfferUpdateSignal> TLumeranProtocolAsset::ProcessBookAddOffer(
    TProtocolFieldDecoder& decoder) {
  const uint8_t mask = decoder.GetByteFromBuffer();
  // Read before the mask is examined because it comes next in the message. The position is
  // absolute and doesn't become part of the base.
  const int32_t position = decoder.GetIntegerFromBuffer();
  if (mask & kOfferFull) {  // the first value of each field, and the start for the differences
    m_LastBookAddOffer = *NewBookOfferUpdate(TActionType::atAdd);
    m_LastBookAddOffer->Side = TBookSide::Buy;
    m_LastBookAddOffer->bHasPrice = m_LastBookAddOffer->bHasQtd = m_LastBookAddOffer->bHasAgent =
        m_LastBookAddOffer->bHasDate = m_LastBookAddOffer->bHasOfferID = true;
  } else if (!m_LastBookAddOffer) {
    return nullptr;
  }
  BookOfferUpdateSignal& last = *m_LastBookAddOffer;
  if (mask & kOfferSide) last.Side = ReadSide(decoder);
  if (mask & kOfferPrice) {
    const double price = decoder.GetFloatFromBuffer(m_nFloatDigits);
    // The base keeps -999.99 as a number: a later difference of 1009.99 has to bring it to 10,
    // which it couldn't do from null.
    last.dPrice = mask & kOfferFull ? price : AddToPrice(last.dPrice, price);
  }
  if (mask & kOfferQtd) last.nQtd = Add(last.nQtd, ReadQuantity(decoder));
  // A negative difference works by unsigned wrapping: -5 becomes 4294967291, and added to 100 it
  // gives 95.
  if (mask & kOfferAgent) last.nAgent += static_cast<uint32_t>(decoder.GetIntegerFromBuffer());
  // The first argument is the date to build on, 0 for a full offer, and the second receives the
  // new one for the next difference.
  if (mask & kOfferDate)
    last.dtDate =
        decoder.GetDateFromBuffer(mask & kOfferFull ? 0 : m_nLastBookAddOfferDate, m_nLastBookAddOfferDate);
  if (mask & kOfferID) last.nOfferID = Add(last.nOfferID, decoder.GetInt64FromBuffer());
  // The check stands after the decoding on purpose: leaving earlier would lose this difference and
  // shift every offer after it until the next full one.
  if (!m_OfferBook.TakesChanges()) return nullptr;  // later ones build on it all the same

  auto update = std::make_unique<BookOfferUpdateSignal>(last);
  update->nPosition = position;
  // Only the copy that is handed out gets the null price.
  update->dPrice = CheckNull(update->dPrice);
  return update;
}

std::unique_ptr<BookOfferUpdateSignal> TLumeranProtocolAsset::ProcessBookEditOffer(
    TProtocolFieldDecoder& decoder) {
  // An edit holds absolute values and no later message builds on it, so it can be dropped unread.
  // The same goes for a deletion.
  if (!m_OfferBook.TakesChanges()) return nullptr;
  auto update = NewBookOfferUpdate(TActionType::atEdit);
  const uint8_t mask = decoder.GetByteFromBuffer();
  // The side is always present here, whatever kOfferSide says.
  update->Side = ReadSide(decoder);
  update->nPosition = decoder.GetIntegerFromBuffer();
  // The assignment inside the condition is meant: it records whether the value came and decides
  // whether to read it. Values that didn't come are marked as such, so that the receiver can leave
  // them as they are.
  if ((update->bHasPrice = mask & kOfferPrice))
    update->dPrice = CheckNull(decoder.GetFloatFromBuffer(m_nFloatDigits));
  if ((update->bHasQtd = mask & kOfferQtd)) update->nQtd = ReadQuantity(decoder);
  if ((update->bHasAgent = mask & kOfferAgent))
    update->nAgent = static_cast<uint32_t>(decoder.GetIntegerFromBuffer());
  // A local date, so that an edit doesn't disturb the one that added offers build on.
  int64_t date = 0;
  if ((update->bHasDate = mask & kOfferDate)) update->dtDate = decoder.GetDateFromBuffer(0, date);
  if ((update->bHasOfferID = mask & kOfferID)) update->nOfferID = decoder.GetInt64FromBuffer();
  return update;
}

std::unique_ptr<BookOfferUpdateSignal> TLumeranProtocolAsset::ProcessBookDeleteOffer(
    TProtocolFieldDecoder& decoder) {
  if (!m_OfferBook.TakesChanges()) return nullptr;
  auto update = NewBookOfferUpdate(TActionType::atDelete);
  update->Side = ReadSide(decoder);
  update->nPosition = decoder.GetIntegerFromBuffer();
  // A byte other than zero turns the deletion of one offer into atDeleteFrom.
  if (decoder.GetByteFromBuffer()) update->Action = TActionType::atDeleteFrom;
  return update;
}

// Reads one packet of a whole book: a flag for the last packet, the side, then entries up to the
// end. The differences start afresh in each packet, so packets don't depend on one another.
// Quantities sent as 500 and -200 become 500 and 300. m_OfferBook receives the offers with the
// flag, and its answer is the result.
std::unique_ptr<BookOfferUpdateSignal> TLumeranProtocolAsset::ProcessFullBook(
    TProtocolFieldDecoder& decoder) {
  const bool last = decoder.GetByteFromBuffer();
  const TBookSide side = ReadSide(decoder);
  std::vector<BookOffer> offers;
  // Each entry of the packet is the difference from the one before it.
  BookOffer offer;
  int64_t date = 0;
  for (bool first = true; decoder.RemainingSize() > 0; first = false) {
    const uint8_t mask = decoder.GetByteFromBuffer();
    if (mask & kOfferPrice) {
      const double price = decoder.GetFloatFromBuffer(m_nFloatDigits);
      offer.dPrice = first ? price : AddToPrice(offer.dPrice, price);
    }
    if (mask & kOfferQtd) offer.nQtd = Add(offer.nQtd, ReadQuantity(decoder));
    if (mask & kOfferAgent)
      offer.nAgent = static_cast<int32_t>(Add(offer.nAgent, decoder.GetIntegerFromBuffer()));
    if (mask & kOfferDate) offer.dtOffer = decoder.GetDateFromBuffer(date, date);
    if (mask & kOfferID) offer.nOfferID = Add(offer.nOfferID, decoder.GetInt64FromBuffer());
    // An entry cut short is left out, while the whole ones before it are kept.
    if (decoder.Failed()) break;
    offers.push_back(offer);
    // The null goes into the stored offer alone; the running one keeps its number for the next
    // entry.
    offers.back().dPrice = CheckNull(offer.dPrice);
  }
  return m_OfferBook.Add(NewBookOfferUpdate(TActionType::atFullBook), side, std::move(offers), last);
}

// Price book

std::unique_ptr<BookPriceDepthUpdateSignal> TLumeranProtocolAsset::NewPriceDepthUpdate(
    TActionType action) const {
  auto update = std::make_unique<BookPriceDepthUpdateSignal>();
  update->AssetID = m_AssetTranslateID;
  update->Action = action;
  return update;
}

// Prices and counts are absolute here, unlike those of a full price book, so nothing is lost when
// the book doesn't take changes and the message is left unread.
std::unique_ptr<BookPriceDepthUpdateSignal> TLumeranProtocolAsset::ProcessPriceDepthBookAddGroup(
    TProtocolFieldDecoder& decoder) {
  if (!m_PriceBook.TakesChanges()) return nullptr;
  auto update = NewPriceDepthUpdate(TActionType::atAdd);
  update->Side = ReadSide(decoder);
  update->nPosition = decoder.GetIntegerFromBuffer();
  update->dPrice = CheckNull(decoder.GetFloatFromBuffer(m_nFloatDigits));
  update->nQtd = ReadQuantity(decoder);
  update->nCount = decoder.GetInt64FromBuffer();
  return update;
}

// An edit has no price: side and position alone tell which level changes.
std::unique_ptr<BookPriceDepthUpdateSignal> TLumeranProtocolAsset::ProcessPriceDepthBookEditGroup(
    TProtocolFieldDecoder& decoder) {
  if (!m_PriceBook.TakesChanges()) return nullptr;
  auto update = NewPriceDepthUpdate(TActionType::atEdit);
  update->Side = ReadSide(decoder);
  update->nPosition = decoder.GetIntegerFromBuffer();
  update->nQtd = ReadQuantity(decoder);
  update->nCount = decoder.GetInt64FromBuffer();
  return update;
}

std::unique_ptr<BookPriceDepthUpdateSignal> TLumeranProtocolAsset::ProcessPriceDepthBookDeleteGroup(
    TProtocolFieldDecoder& decoder) {
  if (!m_PriceBook.TakesChanges()) return nullptr;
  auto update = NewPriceDepthUpdate(TActionType::atDelete);
  update->Side = ReadSide(decoder);
  update->nPosition = decoder.GetIntegerFromBuffer();
  if (decoder.GetByteFromBuffer()) update->Action = TActionType::atDeleteFrom;
  return update;
}

// Like ProcessFullBook, but without masks: each level has all three differences, even those that
// are zero. The running price stays a plain number and only the stored one may become null.
std::unique_ptr<BookPriceDepthUpdateSignal> TLumeranProtocolAsset::ProcessFullPriceDepthBook(
    TProtocolFieldDecoder& decoder) {
  const bool last = decoder.GetByteFromBuffer();
  const TBookSide side = ReadSide(decoder);
  std::vector<BookPriceGroup> levels;
  double price = 0;
  int64_t quantity = 0, count = 0;
  for (bool first = true; decoder.RemainingSize() > 0; first = false) {
    const double difference = decoder.GetFloatFromBuffer(m_nFloatDigits);
    price = first ? difference : AddToPrice(price, difference);
    quantity = Add(quantity, ReadQuantity(decoder));
    count = Add(count, decoder.GetInt64FromBuffer());
    // The level being read when the message ran out is discarded before it reaches the list.
    if (decoder.Failed()) break;
    levels.push_back({CheckNull(price), quantity, static_cast<uint32_t>(count)});
  }
  return m_PriceBook.Add(NewPriceDepthUpdate(TActionType::atFullBook), side, std::move(levels), last);
}

// Best offers

std::optional<NewTinyBookSignal> TLumeranProtocolAsset::ProcessTinyBook(TProtocolFieldDecoder& decoder) {
  const TBookSide side = ReadSide(decoder);
  const bool buy = side == TBookSide::Buy;
  TTinySide& best = buy ? m_TinyBuy : m_TinySell;
  const double price = decoder.GetFloatFromBuffer(m_nFloatDigits);
  const int64_t quantity = ReadQuantity(decoder);
  // The flag may be missing from the end of the message, which then counts as a difference.
  const bool full = decoder.RemainingSize() > 0 && decoder.GetByteFromBuffer();
  if (decoder.Failed()) return std::nullopt;
  // The two sides have separate bases, so a full buy offer doesn't allow a difference for the sell
  // side.
  if (!full && !best.bHasFull) {
    TExceptionObject::SilentException(
        this,
        Format("TLumeranProtocolAsset.ProcessTinyBook : Received Tiny Diff %s and Not Full %s LastPrice=%g "
               "LastQtd=%d Price=%g Qtd=%d",
               BookSideToString(side), m_AssetID.ToString(), best.dPrice, best.nQtd, price, quantity),
        TExceptionReportKind::rkInformation);
    return std::nullopt;
  }
  const int64_t before = best.nQtd;
  best.bHasFull = true;
  // A full price is added to 0 so that it gets the same rounding as a sum.
  best.dPrice = AddToPrice(full ? 0 : best.dPrice, price);
  best.nQtd = full ? quantity : Add(best.nQtd, quantity);
  ++(buy ? m_nTinyRcvdQtdBuy : m_nTinyRcvdQtdSell);
  // A negative quantity is only logged; it stays in the base and goes out in the signal as well.
  if (best.nQtd < 0) {
    LogError(
        Format("TLumeranProtocolAsset.ProcessTinyBook : Negative sum : Ticker=%s Side=%s Qtd=%d LastQtd=%d",
               m_AssetID.strTicker, BookSideToString(side), quantity, before));
  }
  return NewTinyBookSignal{m_AssetTranslateID, CheckNull(best.dPrice), best.nQtd, side, false};
}

// Series. Values travel in a fixed order for each kind of item, all of them in a full message, and in a
// difference those whose bit is set in the mask, the first field having the highest bit.

namespace {

// Tells how a value is read and where it wraps. Byte and ByteAsIs take one raw byte, the others an
// integer from the decoder.
enum class TField : uint8_t {
  Date,
  Number32,  // wraps at its width, like the next two
  Number16,
  Byte,
  Number64,  // prices and volumes too, as they travel
  Quantity,  // counts in units of the asset's multiplier
  Agent,
  ByteAsIs,  // a difference replaces it
};
using enum TField;

// A value's place in these tables is both its mask bit and its index in the stored values.
// MakeTrade and MakeItem use those indexes as numbers, so a change of order has to be made there
// too. A trade has 8 fields, so the date is bit 0x80 and the trade type bit 0x01.
constexpr TField kTradeFields[] = {Date, Number32, Number64, Number64, Quantity, Agent, Agent, Byte};
constexpr TField kQuoteFields[] = {Date,     Number32, Number64, Number64, Number64,
                                   Number64, Number64, Number64, Number32, Number64,
                                   Number64, Number64, Number64, Number32, Number32};
constexpr TField kDailyFields[] = {Date,     Number64, Number64, Number64, Number64, Number64, Number64,
                                   Number32, Number64, Number64, Number64, Number64, Number64, Number64,
                                   Number32, Number32, Byte,     Number64, ByteAsIs, Number64};
constexpr size_t kDaySerieOnly = 17;  // this field and the next come for the series of single days alone
constexpr TField kPriceActionFields[] = {Date,     Number32, Number64, Number64, Number64, Number16,
                                         Number64, Number64, Number64, Number64, Number16, Number16};
// With 20 daily fields, index 18 is bit 1 of the mask, the one ProcessDataSerieQuote tests with
// mask & 2.
constexpr size_t kUpdateFlag = 18;

std::span<const TField> FieldsOf(TDataSerieDataType type) {
  switch (type) {
    case TDataSerieDataType::dstQuote:
      return kQuoteFields;
    case TDataSerieDataType::dstDaily:
      return kDailyFields;
    case TDataSerieDataType::dstPriceAction:
      return kPriceActionFields;
    // Other types are read as trades, and MakeItem falls back in the same way; the two must agree.
    default:
      return kTradeFields;
  }
}

// Cuts a sum to the width of its field, so that it wraps as the sender's does: 65535 + 2 in a
// Number16 is 1. An agent beyond a million either way becomes 0, the limit ReadTradeHistoryItem
// also uses.
int64_t Narrow(TField field, int64_t value) {
  constexpr int64_t kMostAgents = 1'000'000;
  switch (field) {
    case Number32:
      return static_cast<uint32_t>(value);
    case Number16:
      return static_cast<uint16_t>(value);
    case Byte:
    case ByteAsIs:
      return static_cast<uint8_t>(value);
    case Agent:
      value = static_cast<int32_t>(value);
      return value > kMostAgents || value < -kMostAgents ? 0 : value;
    default:
      return value;
  }
}

constexpr uint32_t kAllFields = ~uint32_t{0};

}  // namespace

// Adds the values named in the mask to those already in the span, so a full message needs a span
// of zeros. The span must have room for the longest table, 20 values. Running out of data isn't
// reported here: callers pass a copy, then ask the decoder whether it failed before they keep it.
void TLumeranProtocolAsset::ReadFields(TProtocolFieldDecoder& decoder, TDataSerieDataType type,
                                       bool isDaySerie, uint32_t mask, int64_t multiplier,
                                       std::span<int64_t> values) {
  const std::span<const TField> fields = FieldsOf(type);
  const bool skipsDayFields = type == TDataSerieDataType::dstDaily && !isDaySerie;
  // Lowered before each test, so the first field meets the highest bit. Outside series of single
  // days the two day fields have no bit at all, and 18 bits remain for 20 fields.
  auto bit = static_cast<uint32_t>(fields.size()) - (skipsDayFields ? 2 : 0);
  for (size_t i = 0; i < fields.size(); ++i) {
    if (skipsDayFields && (i == kDaySerieOnly || i == kDaySerieOnly + 1)) continue;
    if (!(mask >> --bit & 1)) continue;
    const TField field = fields[i];
    if (field == Byte || field == ByteAsIs) {
      const uint8_t value = decoder.GetByteFromBuffer();
      // The difference is an unsigned byte, so going down by 1 is sent as 255: 5 + 255 wraps to 4.
      values[i] = field == ByteAsIs ? value : Narrow(field, values[i] + value);
      continue;
    }
    int64_t value = decoder.GetInt64FromBuffer();
    // The stored quantity is already multiplied, so the difference must be too before they are
    // added.
    if (field == Quantity) value = Multiply(value, multiplier);
    values[i] = Narrow(field, Add(values[i], value));
  }
}

// The volume has its own scale of at least four decimals, while the price uses the asset's digits.
// Not const, because m_Dates remembers the last day and minute.
IntraSignal TLumeranProtocolAsset::MakeTrade(std::span<const int64_t> values) {
  return {.dtDate = m_Dates.Of(values[0]),
          .nTradeNumber = static_cast<uint32_t>(values[1]),
          .dPrice = Price(values[2]),
          .nQtd = values[4],
          .sVol = Price(values[3], m_dVolumeScale),
          .nBuyAgent = static_cast<int32_t>(values[5]),
          .nSellAgent = static_cast<int32_t>(values[6]),
          .TradeType = static_cast<TTradeType>(values[7])};
}

// Builds the record for the type of the series from its raw values, leaving the state unchanged.
// Volumes here use the price scale, unlike those of trades. It throws if a date can't be
// converted, so it is called before the new state is stored.
TSerieSignalItem TLumeranProtocolAsset::MakeItem(const TSerieState& state) {
  const TFieldValues& values = state.Values;
  const auto number = [&](size_t i) { return static_cast<uint32_t>(values[i]); };
  switch (state.DataType) {
    case TDataSerieDataType::dstQuote: {
      QuoteRec quote;
      quote.dtDate = m_Dates.Of(values[0]);
      quote.nQuoteNumber = number(1);
      quote.dOpen = Price(values[2]);
      quote.dMax = Price(values[3]);
      quote.dMin = Price(values[4]);
      quote.dClose = Price(values[5]);
      quote.sVolume = Price(values[6]);
      quote.nQtd = values[7];
      quote.nNegocios = number(8);
      quote.sAgrVolBuy = Price(values[9]);
      quote.sAgrVolSell = Price(values[10]);
      quote.nAgrQtdBuy = values[11];
      quote.nAgrQtdSell = values[12];
      quote.nAgrNegBuy = number(13);
      quote.nAgrNegSell = number(14);
      return quote;
    }
    case TDataSerieDataType::dstDaily: {
      QuoteUpdateRec quote;
      quote.dtDate = m_Dates.Of(values[0]);
      quote.dOpen = Price(values[1]);
      quote.dMax = Price(values[2]);
      quote.dMin = Price(values[3]);
      quote.dClose = Price(values[4]);
      quote.sVolume = Price(values[5]);
      quote.nQtd = values[6];
      quote.nNegocios = number(7);
      quote.nContOpen = values[8];
      quote.sAjuste = Price(values[9]);
      quote.sAgrVolBuy = Price(values[10]);
      quote.sAgrVolSell = Price(values[11]);
      quote.nAgrQtdBuy = values[12];
      quote.nAgrQtdSell = values[13];
      quote.nAgrNegBuy = number(14);
      quote.nAgrNegSell = number(15);
      quote.TradeType = static_cast<TTradeType>(values[16]);
      quote.nLastTradeQnt = values[17];
      quote.bIsUpdate = values[kUpdateFlag] != 0;
      quote.dMarkPrice = Price(values[19]);
      return quote;
    }
    case TDataSerieDataType::dstPriceAction: {
      PriceActionRec item;
      item.dtDate = m_Dates.Of(values[0]);
      item.nQuoteNumber = number(1);
      item.dPrice = Price(values[2]);
      item.sVolume = Price(values[3]);
      item.nQtd = values[4];
      item.nNegocios = static_cast<uint16_t>(values[5]);
      item.sAgrVolBuy = Price(values[6]);
      item.sAgrVolSell = Price(values[7]);
      item.nAgrQtdBuy = values[8];
      item.nAgrQtdSell = values[9];
      item.nAgrNegBuy = static_cast<uint16_t>(values[10]);
      item.nAgrNegSell = static_cast<uint16_t>(values[11]);
      return item;
    }
    default:
      return MakeTrade(values);
  }
}

TDataSerieIdentifier TLumeranProtocolAsset::ReadSerie(TProtocolFieldDecoder& decoder) const {
  const auto level = static_cast<TDataSerieLevel>(decoder.GetByteFromBuffer());
  const int32_t offset = decoder.GetIntegerFromBuffer();
  // A braced list is evaluated from left to right, and the level and offset are read beforehand,
  // so the factor is the third value taken.
  return {m_AssetTranslateID, level, offset, decoder.GetIntegerFromBuffer()};
}

// Reads one item of a series other than the trades. A series is known by level, offset, factor and
// type of data; a first message sets all its values and later ones add to them. The new values are
// built in a copy, which replaces the stored state only after reading and conversion have
// succeeded.
std::optional<TLumeranProtocolAsset::TSerieValue> TLumeranProtocolAsset::ProcessDataSerieQuote(
    TProtocolFieldDecoder& decoder) {
  const auto mask = static_cast<uint32_t>(decoder.GetSimpleIntegerFromBuffer());
  TSerieValue value{.DataSerieID = ReadSerie(decoder)};
  value.DataType = static_cast<TDataSerieDataType>(decoder.GetByteFromBuffer());
  value.bFirst = decoder.GetByteFromBuffer();
  const TDataSerieIdentifier& serie = value.DataSerieID;
  if (decoder.Failed()) return std::nullopt;
  // Trades are expected in ProcessDataSerieTrade. The exchange clears the flag, so this is logged
  // once, and the && keeps other types from clearing it. The item is still processed.
  if (value.DataType == TDataSerieDataType::dstTrade && std::exchange(m_bWrongTradeMessageLog, false)) {
    TExceptionObject::SilentException(this, "TLumeranProtocolAsset.ProcessDataSerieQuote: " +
                                                serie.ToString() + " | Trade on ProcessQuote (082)");
  }

  auto known = std::ranges::find_if(m_Series, [&](const TSerieState& state) {
    return state.Level == serie.Level && state.Offset == serie.Offset && state.Factor == serie.Factor &&
           state.DataType == value.DataType;
  });
  const bool found = known != m_Series.end();
  // A difference without stored values has nothing to be added to, so it is reported and dropped.
  // Past this point, a message that isn't the first has a valid known.
  if (!found && !value.bFirst) {
    TExceptionObject::SilentException(
        this,
        "TLumeranProtocolAsset.ProcessDataSerieQuote : Quote NOT found : DataSerieID=" + serie.ToString() +
            " DataType=" + DataSerieDataTypeToString(value.DataType) + " Full=False Found=False");
    return std::nullopt;
  }
  // Only a message that can be read changes what the next ones refer to.
  TSerieState next{serie.Level, serie.Offset, serie.Factor, value.DataType};
  if (!value.bFirst) next.Values = known->Values;
  // A first message ignores its own mask and reads every field. The multiplier is 1, so quantities
  // are taken as sent.
  ReadFields(decoder, value.DataType, serie.IsDailySerie(), value.bFirst ? kAllFields : mask, 1, next.Values);
  const auto report = [&](std::string_view error) {
    // The previous date is read from the stored state, so the report has to be made before that is
    // replaced.
    ReportUnread("ProcessDataSerieQuote", serie, value.DataType, value.bFirst, found ? known->Values[0] : 0,
                 next.Values[0], found, error);
  };
  if (decoder.Failed()) {
    report(kTooShort);
    return std::nullopt;
  }
  try {
    value.Item = MakeItem(next);
  } catch (const std::exception& error) {  // a date that can't be
    report(error.what());
    throw;
  }
  // Values persist between messages, so an old flag could still be set. It counts only if this
  // message brought it, and bit 1 means the flag only in series of single days; in others it
  // belongs to the trade type.
  const bool hasFlag = value.bFirst || (serie.IsDailySerie() && mask & 2);
  value.bIsUpdate =
      value.DataType == TDataSerieDataType::dstDaily && hasFlag && next.Values[kUpdateFlag] != 0;
  // A first message for a series already known replaces its values but doesn't count as new.
  value.bNewSerie = !found;
  if (found) {
    *known = next;
  } else {
    m_Series.push_back(next);
  }
  return value;
}

// Only writes the report; the caller decides whether to drop the message or to throw again.
void TLumeranProtocolAsset::ReportUnread(std::string_view strOperation,
                                         const TDataSerieIdentifier& DataSerieID, TDataSerieDataType DataType,
                                         bool bFull, int64_t nPrevDate, int64_t nLastDate, bool bFound,
                                         std::string_view strError) const {
  TExceptionObject::SilentException(
      this,
      RecordText("TLumeranProtocolAsset.", strOperation, " : PrevDate=", nPrevDate, " LastDate=", nLastDate,
                 " DataSerieID=", DataSerieID.ToString(), " DataType=", DataSerieDataTypeToString(DataType),
                 " Full=", bFull, " Found=", bFound, " Error=", strError));
}

// Reads a trade without any series identifier, since the asset has a single stream of trades with
// one base, m_Trade. The argument is written only when the result isn't None. If the date can't be
// converted, the exception passes to the caller and the base stays as it was.
TLumeranProtocolAsset::TTradeResult TLumeranProtocolAsset::ProcessDataSerieTrade(
    TProtocolFieldDecoder& decoder, IntraSignal& trade) {
  // Lies above the 8 bits of the trade fields, so ReadFields never takes it for one. It is
  // honoured in full messages too. With a multiplier of 100, a quantity of 3 becomes 300 without
  // this bit and stays 3 with it.
  constexpr uint32_t kInUnits = 0x8000;
  const auto mask = static_cast<uint32_t>(decoder.GetSimpleIntegerFromBuffer());
  const bool full = decoder.GetByteFromBuffer();
  if (!full && !m_bHasTrades) {
    TExceptionObject::SilentException(
        this, "TLumeranProtocolAsset.ProcessDataSerieTrade : Quote NOT found : DataSerieID=" +
                  TDataSerieIdentifier::CreateTrade(m_AssetTranslateID).ToString() +
                  " DataType=Trade Full=False Found=False");
    return TTradeResult::None;
  }
  // Works on a copy: zeros for a full trade, otherwise the last trade.
  auto values = full ? decltype(m_Trade){} : m_Trade;
  ReadFields(decoder, TDataSerieDataType::dstTrade, false, full ? kAllFields : mask,
             mask & kInUnits ? 1 : m_nQtdMultiplier, values);
  const auto report = [&](std::string_view error) {
    ReportUnread("ProcessDataSerieTrade", TDataSerieIdentifier::CreateTrade(m_AssetTranslateID),
                 TDataSerieDataType::dstTrade, full, 0, values[0], m_bHasTrades, error);
  };
  if (decoder.Failed()) {
    report(kTooShort);
    return TTradeResult::None;
  }
  try {
    trade = MakeTrade(values);
  } catch (const std::exception& error) {
    report(error.what());
    throw;
  }
  // Stored only now, when the trade has been read and converted, so a broken message doesn't spoil
  // the differences that follow.
  m_Trade = values;
  m_bHasTrades = true;
  return full ? TTradeResult::Full : TTradeResult::Difference;
}

// Names the item to delete by an absolute date and a number cut to 32 bits. The stored values of
// the series aren't touched.
TLumeranProtocolAsset::TQuoteDelete TLumeranProtocolAsset::ProcessQuoteDelete(
    TProtocolFieldDecoder& decoder) {
  TQuoteDelete deleted{ReadSerie(decoder), {}};
  int64_t date = 0;
  deleted.QuoteID.dtDate = decoder.GetDateFromBuffer(0, date);
  deleted.QuoteID.nQuoteNumber = static_cast<uint32_t>(decoder.GetInt64FromBuffer());
  return deleted;
}

// Events

AssetCloseRec TLumeranProtocolAsset::ProcessAssetClose(TProtocolFieldDecoder& decoder) const {
  constexpr int32_t kGroupFollows = 8;  // bytes, without the end of the frame
  const auto read = [&](int32_t digits, std::initializer_list<double*> closes) {
    for (double* const close : closes) *close = RoundToDecimals(decoder.GetFloatFromBuffer(digits), digits);
  };
  const int32_t digits = m_nFloatDigits;
  AssetCloseRec close;
  close.AssetID = m_AssetTranslateID;
  // Today's date without the time, used unless the message brings its own further down.
  close.dtToday = std::floor(GetSynchronizedNow());
  read(digits, {&close.dLastDayClose, &close.dLastWeekClose, &close.dLastMonthClose, &close.dLastYearClose,
                &close.dLast12MonthsClose});
  read(digits + 2,
       {&close.dAdjustedLastDayClose, &close.dAdjustedLastWeekClose, &close.dAdjustedLastMonthClose,
        &close.dAdjustedLastYearClose, &close.dAdjustedLast12MonthsClose});
  if (decoder.RemainingSize() == 0) return close;
  int64_t date = 0;
  close.dtToday = decoder.GetDateFromBuffer(0, date);
  // Fewer bytes than this can't be another group, so what is left is ignored.
  if (decoder.RemainingSize() < kGroupFollows) return close;
  read(digits,
       {&close.dLastTriClose, &close.dLastSemClose, &close.dLast3MonthsClose, &close.dLast6MonthsClose});
  read(digits + 2, {&close.dAdjustedLastTriClose, &close.dAdjustedLastSemClose,
                    &close.dAdjustedLast3MonthsClose, &close.dAdjustedLast6MonthsClose});
  if (decoder.RemainingSize() < kGroupFollows) return close;
  read(digits + 2, {&close.dLastClose, &close.dAdjustedLastClose});
  close.dtLastTrade = decoder.GetDateFromBuffer(0, date);
  return close;
}

TickState TLumeranProtocolAsset::ProcessAssetState(TProtocolFieldDecoder& decoder) const {
  TickState state{.AssetID = m_AssetTranslateID,
                  .State = static_cast<TTickerState>(decoder.GetByteFromBuffer())};
  int64_t date = 0;
  state.dtInicio = decoder.GetDateFromBuffer(0, date);
  return state;
}

TheoreticalPrice TLumeranProtocolAsset::ProcessTheoreticalPrice(TProtocolFieldDecoder& decoder) const {
  const double price = RoundToDecimals(decoder.GetFloatFromBuffer(m_nFloatDigits), m_nFloatDigits);
  // The price is read on its own line above, ahead of the number that follows it. That number
  // isn't multiplied by the asset's multiplier.
  return {m_AssetTranslateID, CheckNull(price), decoder.GetInt64FromBuffer()};
}

TradeCancel TLumeranProtocolAsset::ProcessTradeCancel(TProtocolFieldDecoder& decoder) const {
  int64_t date = 0;
  const TDateTime time = decoder.GetDateFromBuffer(0, date);
  return {time, static_cast<uint32_t>(decoder.GetInt64FromBuffer()), m_AssetTranslateID};
}

// The bands travel as plain doubles, so the asset's digits play no part. Unlike the other events
// here, the signal carries m_AssetID, not the translated name.
TTunnelSignal TLumeranProtocolAsset::ProcessTunnel(TProtocolFieldDecoder& decoder) const {
  TTunnelSignal tunnel{.AssetID = m_AssetID};
  tunnel.dMinBand = decoder.GetDoubleFromBuffer();
  tunnel.dMaxBand = decoder.GetDoubleFromBuffer();
  tunnel.dReferencePrice = decoder.GetDoubleFromBuffer();
  return tunnel;
}

}  // namespace kestro
