// How an asset may be traded, and how its prices and quantities are shown.

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "assets/AssetDisplay.h"
#include "assets/CustomAssetQuoteU.h"
#include "assets/CustomAssetU.h"
#include "core/Format.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/CryptoTickerU.h"
#include "records/RecordText.h"
#include "reference/WorkingDaysU.h"

namespace kestro {
namespace {

// An exchange code is one byte, so a set of them can be written as a string, with escapes for the
// codes that are not printable.
bool IsOneOf(uint8_t exchange, std::string_view exchanges) {
  return exchanges.find(static_cast<char>(exchange)) != exchanges.npos;
}

std::string NumberText(double value, int32_t decimals, bool hasThousands = true) {
  return Format(hasThousands ? "%.*n" : "%.*f", decimals, value);
}

// By a pattern of "0" (always a digit) and "#" (a digit when there is one); a comma asks for thousands.
std::string PatternText(double value, std::string_view pattern) {
  const size_t point = pattern.find('.');
  const std::string_view decimals = point != pattern.npos ? pattern.substr(point + 1) : "";
  // Without a point, `point` is the largest size_t, so a comma anywhere still counts; without a
  // comma the comparison is never true.
  std::string text = NumberText(value, static_cast<int32_t>(decimals.size()), pattern.find(',') < point);
  // Each "#" after the point lets one trailing zero go: 1.5 by "0.00##" becomes "1.5000" and then
  // "1.50". A pattern without decimals removes nothing, so 10 stays "10".
  for (auto optional = std::ranges::count(decimals, '#'); optional > 0 && text.ends_with('0'); --optional) {
    text.pop_back();
  }
  return text;
}

}  // namespace

// ---- Kind

bool TCustomAsset::IsFuture() const {
  return m_Info.stSecurityType == TSecurityType::Future ||
         m_Info.stSecurityType == TSecurityType::FutureOption;
}

bool TCustomAsset::IsOption() const {
  switch (m_Info.stSecurityType) {
    case TSecurityType::SpotOption:
    case TSecurityType::FutureOption:
    case TSecurityType::Option:
    case TSecurityType::OptionOnIndex:
      return true;
    default:
      return IsRerizeOption();
  }
}

bool TCustomAsset::IsFutureOf(std::initializer_list<std::string_view> roots) const {
  // The ticker's beginning counts only on these exchanges; elsewhere the same letters mean nothing
  // here.
  return (m_ExchangeManager.IsBMF(Bolsa()) || m_ExchangeManager.BMFSynthetic(Bolsa())) &&
         std::ranges::any_of(roots, [&](std::string_view root) { return Ticker().starts_with(root); });
}

bool TCustomAsset::IsMiniContract() const { return IsFutureOf({"WDO", "WIN", "WSP", "BIT"}); }

bool TCustomAsset::IsRerizeFuture() const {
  return IsRerize() &&
         (m_Info.ctCryptoType == TCryptoType::ctFutures || IsThisExchange(TExchangeGroup::RerizeFutures));
}

// Without a last day, or with one that stands for none.
bool TCustomAsset::IsRerizePerpetualFuture() const {
  return IsRerizeFuture() && (m_Info.dtValidity == 0 || YearOfDate(m_Info.dtValidity) == 3000);
}

bool TCustomAsset::IsFiat() const {
  // The search starts at the second character, so a leading slash does not make a pair.
  const bool isPair = GetAssetID().IsCryptoExchange() && Ticker().find('/', 1) != std::string::npos;
  return IsRerize() && !isPair && m_Info.strCurrency == m_Info.strBaseAsset &&
         IsCurrencyCode(m_Info.strCurrency);
}

bool TCustomAsset::HasDecoratedCurrencyIcon() const {
  return Ticker().find('/') != std::string::npos && Ticker().find('-') == std::string::npos;
}

// The escape makes this three codes: R, the backslash and the backquote.
bool TCustomAsset::IsMarrowick() const { return IsOneOf(Bolsa(), "R\\`"); }

// ---- Prices

int32_t TCustomAsset::DisplayDigits() const {
  if (IsSynthetic()) return m_Info.nDisplayQtyDigits;
  return HasNewInfoData() ? m_Info.nDisplayPriceDigits : m_nRealFloatDigits;
}

int32_t TCustomAsset::TotalDigits() const {
  return IsRerize() && !IsFiat() ? std::max(DisplayDigits(), 2) : 2;
}

std::string TCustomAsset::DisplayFormat() const {
  // Two decimals at least: 5 float digits give "#,##0.00000", while 2 or fewer, and forex, give
  // "#,##0.00".
  return "#,##0.00" + std::string(IsForex() ? 0 : std::max(FloatDigits() - 2, 0), '0');
}

double TCustomAsset::ContractMultiplier() const {
  const double multiplier = m_Info.sContractMultiplier;
  // Zero, negative, infinite and NaN multipliers all fall back to the exchange's default.
  return multiplier > 0 && std::isfinite(multiplier)
             ? multiplier
             : m_ExchangeManager.GetDefaultContractMultiplier(GetAssetID());
}

double TCustomAsset::PipValue() const {
  const double value = ContractMultiplier() * PipDefinition();
  // Never 0, so it can be used as a divisor.
  return value != 0 ? value : 1;
}

// How far GetLimitForMarketOrder() may move from the reference price. The first case that fits
// wins, so the order matters: an option is measured in 20 steps before its exchange is asked. Some
// distances are a number of steps, others a share of the price.
double TCustomAsset::GetRejectTunnel(double dPrice) const {
  const double step = MinOrderIncrement();
  if (step == 0) return dPrice * 0.01;
  if (IsRerize()) return step;
  if (IsDI1Ticker(Ticker())) return step * 7;
  if (m_Info.atAtivoType == TTipoAtivo::Opcao) return step * 20;
  if (IsBMF()) return step * (Ticker().starts_with("BIT") ? 100 : 30);
  if (IsBovespa()) return dPrice * 0.15;
  return dPrice * (IsTallowmere() ? 0.01 : 0.05);
}

double TCustomAsset::GetRefPriceForMarketOrder(const TCustomAssetQuote& quote, double dBuyOffer,
                                               double dSellOffer, TKrellOrderSide side) const {
  const double lastClose = quote.Closes().dAdjustedLastDayClose;
  // Tries the sources from best to worst: the last price, the auction's price, the offer on the
  // opposite side, the last day's close. A result of 0 means that none of them had a price.
  const auto decide = [&]() -> double {
    // The last price of a replayed day says nothing before that day.
    const bool hasTrades = !IsReplay() || SameWholeDay(quote.Day().dtDate, GetSynchronizedNow(true));
    if (hasTrades && quote.GetClose() > 0) return quote.GetClose();
    // The auction's price counts only when some quantity would trade at it.
    if (!quote.IsInvalidTheoricPrice() && quote.GetTheoreticalQtd() >= 1) return quote.GetTheoreticalPrice();
    // A sale meets the buyers and a purchase the sellers, hence the opposite offer.
    if (side == TKrellOrderSide::Sell && dBuyOffer > 0) return dBuyOffer;
    if (side == TKrellOrderSide::Buy && dSellOffer > 0) return dSellOffer;
    if (lastClose > 0) return lastClose;
    LogRoteamento("TAsset.PriceForMarketOrder: Ativo sem trades anteriores");
    return 0;
  };
  const double price = decide();
  // The text is put together later, so everything is copied now; a reference to the quote could
  // show newer values than those the decision used.
  LogRoteamentoLater([=, AssetID = GetAssetID(), close = quote.GetClose(),
                      theoretical = quote.GetTheoreticalPrice(), hasPriceBook = quote.HasPriceBook(),
                      tinyUpdate = quote.LastTinyUpdate(), quoteUpdate = quote.LastQuoteUpdate()] {
    return RecordText("TAsset.GetRefPriceForMarketOrder : AssetID=", AssetID.ToString(), " Close=", close,
                      " TheoreticalPrice=", theoretical, " BuyOfferPrice=", dBuyOffer,
                      " SellOfferPrice=", dSellOffer, " LastClose=", lastClose, " Result=", price,
                      " HasPriceBook=", hasPriceBook, " LastTinyUpdate=", DateTimeToStr(tinyUpdate),
                      " (ServerClock)", " LastQuoteUpdate=", DateTimeToStr(quoteUpdate), " (ServerClock)");
  });
  return price;
}

double TCustomAsset::GetLimitForMarketOrder(double dReference, TKrellOrderSide side) const {
  // Written as a negation so that NaN leaves here too; 0, for no price, is passed on.
  if (!(dReference > 0)) return dReference;
  const double tunnel = GetRejectTunnel(dReference), step = MinOrderIncrement();
  const double limit = side == TKrellOrderSide::Buy ? dReference + tunnel : dReference - tunnel;
  // Brought to the nearest step. For a purchase at 12.34 with a tunnel of 15% and a step of 0.01,
  // 14.191 becomes 14.19.
  const double price = std::nearbyint(limit / step) * step;
  // A cheap asset can push a sale to zero or below: 0.05 less 20 steps of 0.01 is -0.15, and the
  // limit becomes 0.01.
  return price > 0 ? price : step;
}

// ---- Quantities

double TCustomAsset::QtdIncrement() const { return std::pow(10.0, -QtdDigits()); }

double TCustomAsset::LoteVol() const {
  const double lot = static_cast<double>(m_nLoteVol) * QtdRotIncrement();
  // A lot of 0 counts as 1.
  return lot != 0 ? lot : 1;
}

int64_t TCustomAsset::MaxOrderQtd() const {
  // 0 is a valid value and is returned without a report; a negative one is reported and counts as
  // 0.
  if (m_Info.nMaxOrderQtd >= 0) return m_Info.nMaxOrderQtd;
  TExceptionObject::SilentException(
      this, RecordText("TCustomAsset.GetMaxOrderQtd : Asset=", Key(), " MaxQtd=", m_Info.nMaxOrderQtd,
                       " ContractMultiplier=", m_Info.sContractMultiplier, " Error=MaxOrderQtd < 0"));
  return 0;
}

// A step of the broker's that is larger than the asset's own leaves the quantity as it is.
int64_t TCustomAsset::ToRotQtd(int64_t nQtd) const {
  // Rounded because both steps are floating-point powers or fractions: 0.01 over 0.001 gives 10,
  // and a quantity of 5 becomes 50.
  const int64_t ratio = Round(QtdIncrement() / QtdRotIncrement());
  // Tested in floating point first, since overflow of the integer product would be undefined. What
  // does not fit is returned unchanged.
  const bool fits = std::fabs(static_cast<double>(nQtd) * static_cast<double>(ratio)) < 0x1p63;
  return ratio != 0 && fits ? nQtd * ratio : nQtd;
}

int32_t TCustomAsset::Precision() const { return IsRerize() ? m_Info.nQtdDigitsSuperDOM : m_nRealQtdDigits; }

std::string TCustomAsset::QtdRegex() const {
  // The zeros keep two decimals and each "#" allows one more: 3 digits give "0.00###".
  return QtdDigits() > 0 ? "0.00" + std::string(QtdDigits(), '#') : "0";
}

// The commas matter only by being there: PatternText() then groups by thousands.
std::string TCustomAsset::DisplayQtdRegex() const { return "###,###,###,###,##" + QtdRegex(); }

// Scales the quantity, cuts it if asked, then writes it either in full or shortened with a unit. A
// precision of -1 means that the pattern decides the decimals, or in the short form a default
// does.
std::string TCustomAsset::GetQtdDisplay(int64_t nQtd, const TQtdDisplay& display) const {
  auto value = static_cast<double>(nQtd);
  int32_t precision = 0;
  std::string pattern = "0";
  // With forced defaults the raw integer is shown, neither scaled nor cut.
  if (!display.bForceDefaults) {
    if (HasNewInfoData() || Bolsa() == 'O') {
      precision = display.nPrecision;
      // -1 stands for the asset's own step; GetQtdRotDisplay() puts another one here.
      value *= display.dQtdIncrement == -1 ? QtdIncrement() : display.dQtdIncrement;
    } else {
      // The quantity is not scaled on this path; only the number of decimals is chosen.
      precision = display.bPretty ? 2 : QtdDigits();
    }
    if (display.bTruncPrecision) {
      const auto power = static_cast<double>(static_cast<float>(std::pow(10.0, precision)));
      // The small addition makes up for binary fractions: 0.29 * 100 comes out just below 29 and
      // would be cut to 0.28.
      value = std::trunc((value + 1e-11) * power) / power;
    }
    pattern = display.bUseDisplayQtdRegex && IsRerize() ? DisplayQtdRegex() : QtdRegex();
  }
  if (!display.bPretty) return precision == -1 ? PatternText(value, pattern) : NumberText(value, precision);

  if (precision == -1) precision = IsRerize() ? m_Info.nQtdDigitsSuperDOM : 2;
  constexpr std::string_view units[] = {"", "k", "M", "B"};
  // The sign is set aside because the loop compares with 1000, which no negative value would
  // reach.
  const bool isNegative = value < 0;
  size_t unit = 0;
  // 1,234,567 is divided twice and, with 2 decimals, reads "1.23M". The last unit is kept however
  // large the number: 5,000 billion stays in "B".
  for (value = std::fabs(value); value >= 1000 && unit + 1 < std::size(units); ++unit) value /= 1000;
  // Cut rather than rounded, so that 1,999 reads "1k" and not "2k".
  if (precision == 0) value = std::trunc(value);
  // Below 1000, an asset without the new information is shown without decimals.
  return fmt::format("{}{}{}", isNegative ? "-" : "",
                     NumberText(value, unit > 0 || HasNewInfoData() ? precision : 0), units[unit]);
}

std::string TCustomAsset::GetQtdRotDisplay(int64_t nQtd, TQtdDisplay display) const {
  // `display` is a copy, so the caller's own step is replaced only for this call.
  display.dQtdIncrement = QtdRotIncrement();
  return GetQtdDisplay(nQtd, display);
}

// ---- Trading

bool TCustomAsset::IsTradable() const {
  if (IsBlockfills() && (IsOption() || Ticker().starts_with("BF-"))) return false;
  switch (m_Info.atAtivoType) {
    case TTipoAtivo::Ativo:
    case TTipoAtivo::Opcao:
    case TTipoAtivo::Fracionario:
    case TTipoAtivo::AtivoBMF:
    case TTipoAtivo::FII:
    case TTipoAtivo::ETF:
    case TTipoAtivo::TradeableUnknown:
    case TTipoAtivo::BDR:
      // The subtype can forbid trading only in these two groups; elsewhere the type alone decides.
      return !(IsRerize() || IsOXR()) || m_Info.cstCryptoSubType != TCryptoSubType::csNonTradable;
    default:
      return false;
  }
}

bool TCustomAsset::HasFracionary() const {
  // An asset that is itself the fractional one has no further one.
  if (IsInternational() || IsOXR() || IsReplay() || m_Info.atAtivoType == TTipoAtivo::Fracionario)
    return false;
  switch (m_Info.stSecurityType) {
    case TSecurityType::Stock:
    case TSecurityType::CommonStock:
    case TSecurityType::PreferredStock:
    case TSecurityType::Rights:
      return true;
    default:
      return false;
  }
}

bool TCustomAsset::IsContractBased() const {
  // On this exchange the currency alone decides, whether or not the asset is a future.
  if (Bolsa() == 14) return IsCurrencyCode(m_Info.strCurrency);
  return IsRerizeFuture() && (Bolsa() == 13 || Bolsa() == '3');
}

bool TCustomAsset::IsInverseContract() const {
  // On exchange 14 both conditions are the same test; on 13 and '3' the currency separates inverse
  // contracts from the others.
  return IsContractBased() && IsCurrencyCode(m_Info.strCurrency);
}

double TCustomAsset::MaxLeverage() const {
  // The asset's own limit comes first; the values below are defaults by exchange for when it has
  // none.
  if (m_Info.nLeverage > 0) return m_Info.nLeverage;
  switch (Bolsa()) {
    case 'U':
      return 125;
    case 14:
      return 100;
    case '-':
    case 'S':
      return 20;
    default:
      return 25;
  }
}

// ---- Texts

std::string TCustomAsset::CurrencyCode() const {
  return IsRerize() ? m_Info.strCurrency : std::string(CurrencyIdToSymbol(m_Info.pcPriceCurrency));
}

std::string TCustomAsset::MarginAsset() const {
  if (!m_Info.strMarginAsset.empty()) return m_Info.strMarginAsset;
  // The codes 13, 14 and '3', as in IsContractBased(). The literal is split because "3" is a hex
  // digit and would otherwise be read as part of the escape before it.
  const bool isInverse = IsOneOf(Bolsa(),
                                 "\x0D\x0E"
                                 "3") &&
                         IsCurrencyCode(m_Info.strCurrency);
  return isInverse || IsDeribit() ? m_Info.strBaseAsset : m_Info.strCurrency;
}

std::string_view TCustomAsset::TickerObj() const {
  // The view points into m_Info, so it holds only as long as that is not replaced.
  return m_Info.arInfoUnderlying.empty() || Ticker() == "IBOV" ? std::string_view()
                                                               : m_Info.arInfoUnderlying.front().strTicker;
}

std::string TCustomAsset::StrCryptoType() const {
  return TTranslator::Translate("TranslateUtilsU", IsRerizeFuture()   ? "Futures"
                                                   : IsRerizeOption() ? "Option"
                                                                      : "Spot");
}

uint32_t TCustomAsset::Color() const { return GetCryptoCurrencyColor(m_Info.strBaseAsset); }

}  // namespace kestro
