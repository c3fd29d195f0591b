/*
 * Keeps the description of one instrument usable and answers for what follows from it: price and
 * quantity steps, digits, currency, trading sessions and order books. The constructor fills in
 * defaults by exchange, and AddDescription later replaces them with received information, repairs
 * values that cannot be used, derives the rest again and then notifies subscribers. These steps
 * share m_Info and read each other's results, so their order matters. Sessions are cached and
 * looked up again when a date falls outside them, while books are created on first use and given
 * the last theoretical price.
 */
#include "assets/CustomAssetU.h"

#include <fmt/format.h>

#include <cmath>
#include <utility>

#include "assets/AssetDisplay.h"
#include "assets/CustomAssetQuoteU.h"
#include "assets/LumeranDataTypesU.h"
#include "assets/OfferBookU.h"
#include "assets/PriceBookU.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/AllocationTrackingU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/CryptoTickerU.h"
#include "records/RecordText.h"
#include "reference/CustomAfterDateManagerU.h"
#include "reference/WorkingDaysU.h"

namespace kestro {
namespace {

constexpr int32_t kMaxDigits = 16;
constexpr int32_t kDefaultDigits = 2;
constexpr int64_t kTodayInterval = 60'000'000'000;  // ns

bool Contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// Drops digits for as long as the step, counted in the last one, ends in 0 and is above `rest`. The power has
// single precision: of more than ten digits none is dropped.
int32_t DigitsOfStep(double step, int32_t digits, int64_t rest, int32_t least) {
  // Worked example with `rest` 1 and `least` 0: a step of 0.5 at 4 digits counts as 5000, then
  // 500, 50 and 5, so 1 digit remains. With `rest` 10, a step of 0.01 at 3 digits counts as 10,
  // which is not above `rest`, so all 3 digits stay.
  const auto scaled = [&] { return Round(step * static_cast<float>(std::pow(10.0, digits))); };
  while (digits > least && scaled() > rest && scaled() % 10 == 0) --digits;
  return digits;
}

}  // namespace

// ---- Life

TCustomAsset::TCustomAsset(TAssetIdentifier AssetID, const TExchangeManager& a_ExchangeManager,
                           const TCustomAfterDateManager& a_AfterDateManager, bool a_bIsInCalc)
    : m_ExchangeManager(a_ExchangeManager), m_AfterDateManager(a_AfterDateManager), m_bIsInCalc(a_bIsInCalc) {
  // The identifier goes in first because the exchange checks and default lookups below read it
  // from m_Info. The parameter is moved from here, so the rest of the body uses `id`, which refers
  // to the member.
  m_Info.AssetID = std::move(AssetID);
  const TAssetIdentifier& id = m_Info.AssetID;
  const bool hasNewInfo = HasNewInfoData();

  m_Info.nLote = GetDefaultLote(id);
  // Must precede the two Calc functions, which start from this field.
  m_Info.sMinPriceIncrement = GetDefaultMinPriceIncrement(id);
  m_Info.dMinOrderIncrement = CalcMinOrderIncrement();
  m_dMinPriceIncrement = CalcMinPriceIncrement();
  m_Info.dPriceBookInc = m_dMinPriceIncrement;
  m_Info.sContractMultiplier = m_ExchangeManager.GetDefaultContractMultiplier(id);
  m_Info.dtIssueDate = m_Info.dtChange;
  m_Info.strSetor = m_Info.strSubSetor = m_Info.strSegmento = TTranslator::Translate("CustomAssetU", "Other");
  m_Info.bBuyOption = id.GetOptionType() != 'V';
  m_Info.dIPOPrice = -1;
  m_Info.dDSPriceMult = 0;
  m_Info.strCurrency.clear();
  if (Bolsa() == 'W') m_Info.spdtOrvessaPriceDisplay = 0;

  m_Info.nQtdDigits = !hasNewInfo ? 0 : IsMarrowick() ? 2 : 8;
  m_Info.dQtdIncrement = hasNewInfo ? 1e-8 : 1;
  m_Info.nQtdDefault = hasNewInfo ? 25'000 : m_Info.nLote;
  m_Info.nQtdDigitsSuperDOM = hasNewInfo ? 4 : 0;
  // Needs the steps, lot and digits set above, since the real digits are derived from them.
  UpdateRealFloatDigits();
  UpdateCurrencyInfo();
  // Comes last: if anything above throws, the destructor does not run, and no push is left without
  // its pop.
  AllocationTrackingPush(this);
}

TCustomAsset::~TCustomAsset() { AllocationTrackingPop(this); }

// Changes only the two codes. Steps and digits derived from the former exchange stay as they are
// until AddDescription works them out again.
void TCustomAsset::SetBolsaFeed(uint8_t nBolsa, uint8_t ftFeed) {
  m_Info.AssetID.nBolsa = nBolsa;
  m_Info.AssetID.ftFeed = ftFeed;
}

// ---- Description

void TCustomAsset::AddDescription(const TNewTickerInfo& Info) {
  // Has to be asked before m_Info is overwritten, because IsNews compares the incoming values with
  // the stored ones and also looks at the old status.
  bool changed = IsNews(Info);
  // The whole record is replaced, identifier included, and the old one is kept for the fields
  // restored below. Info must not refer to this asset's own m_Info, which is moved from before
  // Info is copied.
  const TNewTickerInfo old = std::exchange(m_Info, Info);
  if (Info.bHistoric) {
    // What is no longer traded tells nothing of how to trade.
    const auto keep = [&](auto... fields) { ((m_Info.*fields = old.*fields), ...); };
    using I = TNewTickerInfo;
    keep(&I::strNiceName, &I::nTimeZone, &I::ptPriceType, &I::strISINCode, &I::nQtdDigits,
         &I::nDisplayPriceDigits, &I::nQtdDigitsSuperDOM, &I::nQtdDefault, &I::dPriceBookInc,
         &I::dQtdIncrement, &I::dMinOrderIncrement, &I::spdtOrvessaPriceDisplay, &I::dMinNotional,
         &I::dDSPriceMult, &I::ctCryptoType, &I::cstCryptoSubType, &I::nDisplayQtyDigits, &I::nLeverage,
         &I::strMarginAsset, &I::bDailyOnly, &I::dtFirstTrade, &I::dtFirstDaily);
    if (m_Info.strNiceName.empty()) m_Info.strNiceName = Info.strDescription;
  } else {
    // Crypto assets keep this received value. For the others ReplaceUnusable calculates the step
    // again.
    m_dMinPriceIncrement = Info.sMinPriceIncrement;
    // Missing first dates are only logged; the description is still taken.
    if (Info.bFromServer && (Info.dtFirstDaily == 0 || Info.dtFirstTrade == 0)) {
      LogError(RecordText("TCustomAsset.AddDescription FirstDaily=", DateToLogString(Info.dtFirstDaily),
                          " FirstTrade=", DateToLogString(Info.dtFirstTrade), " Asset= ", Key()));
    }
  }
  // Only current information from the server may set or clear the currency here.
  // UpdateCurrencyInfo may still derive it from the ticker.
  if (Info.bHistoric || !Info.bFromServer) m_Info.strCurrency = old.strCurrency;
  for (const auto text :
       {&TNewTickerInfo::strSetor, &TNewTickerInfo::strSubSetor, &TNewTickerInfo::strSegmento}) {
    // An empty text means nothing was said, so it does not erase a known one. IsNews likewise
    // ignores an empty strSetor.
    if ((m_Info.*text).empty()) m_Info.*text = old.*text;
  }
  m_Info.strDescription = Info.strNiceName;
  m_Info.atAtivoType = GetTipoAtivo(m_ExchangeManager, Info);
  // The status does not fall back: local information marks an unloaded asset as dsLocal, but
  // leaves dsRequestServer and dsFromServer alone.
  if (Info.bFromServer) {
    m_dsStatusData = TDataStatus::dsFromServer;
  } else if (m_dsStatusData == TDataStatus::dsUnloaded) {
    m_dsStatusData = TDataStatus::dsLocal;
  }

  ReplaceUnusable(Info);
  m_Info.bHistoric = false;  // what it lacked is there: others can take all of it from here
  // Runs after ReplaceUnusable, which therefore judges the crypto type as received, before the
  // ticker can turn a spot into a future or an option.
  UpdateCurrencyInfo();
  // Reads the received lot, not the repaired one in m_Info: where quantities are volumes, a
  // missing lot gives 1 and not the exchange's default.
  m_nLoteVol = IsLoteVol() && Info.nLote > 0 ? Info.nLote : 1;
  // Info is asked here because m_Info.bHistoric has just been cleared.
  if (IsRerize() && !Info.bHistoric && Info.nDisplayQtyDigits < 1 && Bolsa() == '4') {
    m_Info.nDisplayQtyDigits = IsFiat() ? 2 : IsRerizeFuture() || IsFuture() ? 3 : 6;
  }
  // Waits until digits, steps and lot have their final values.
  UpdateRealFloatDigits();
  // Only the session of GetMarketSession is dropped; the copy in m_TodaySession lasts until its
  // minute is over.
  m_MarketSession = {};  // more may be known of its hours, too
  // Called even when `changed` is already true, because it may also replace the multiplier.
  if (ContractMultiplierChanged(Info.bFromServer)) changed = true;
  if (changed) NotifyInfoSubscribers();
}

// Whether the information says anything that subscribers show. A value that is no number always does.
bool TCustomAsset::IsNews(const TNewTickerInfo& Info) const {
  const auto differs = [&](auto... fields) { return (!(m_Info.*fields == Info.*fields) || ...); };
  using I = TNewTickerInfo;
  // Info is raw while m_Info holds repaired values, so a lot of 0 that was replaced by 100 counts
  // as a difference again when it is received again.
  return differs(&I::sStrikePrice, &I::sMinPriceIncrement, &I::nMinOrderQtd, &I::dtMaturity,
                 &I::nDisplayPriceDigits, &I::nMaxOrderQtd, &I::sContractMultiplier, &I::dPriceBookInc,
                 &I::nLote, &I::nQtdDigits, &I::strCurrentContract, &I::bIsInvalid) ||
         (!Info.strSetor.empty() && differs(&I::strSetor)) || (Info.bFromServer && !IsFromServer()) ||
         (IsRerize() && differs(&I::stSecurityType));
}

// Digits, steps and lots that no price or quantity could follow.
void TCustomAsset::ReplaceUnusable(const TNewTickerInfo& Info) {
  // Reports the bad value before overwriting it, so the message shows what was received.
  const auto bound = [&](std::string_view name, int32_t& digits, int32_t least) {
    if (digits >= least && digits <= kMaxDigits) return;
    TExceptionObject::SilentException(
        this, fmt::format("TCustomAsset.AddDescription {} = {} Asset: {}", name, digits, Key()),
        TExceptionReportKind{4});
    digits = kDefaultDigits;
  };
  if (m_Info.nLote < 1) m_Info.nLote = GetDefaultLote(m_Info.AssetID);
  // Only the low byte counts: 258 becomes 2 and passes, while -1 becomes 255, is out of range and
  // ends as 2 through `bound`.
  m_Info.nTickSizeDenominator = static_cast<uint8_t>(m_Info.nTickSizeDenominator);
  bound("FloatDigits", m_Info.nTickSizeDenominator, 0);
  bound("QtdDigits", m_Info.nQtdDigits, 0);
  bound("DisplayPriceDigits", m_Info.nDisplayPriceDigits, -kMaxDigits);
  // Must follow the digit checks, since both calculations round to FloatDigits. Crypto assets keep
  // the steps they received.
  if (!IsRerize()) {
    m_Info.dMinOrderIncrement = CalcMinOrderIncrement();
    m_dMinPriceIncrement = CalcMinPriceIncrement();
  }

  // Assets marked invalid are repaired in the same way, but without a log entry.
  const auto complain = [&](std::string_view what, std::string_view more = {}) {
    if (IsValid()) LogError(fmt::format("TCustomAsset.AddDescription - {}{}{}", what, Key(), more));
  };
  // Written as a negation so that NaN is caught along with zero and negative values. With 2 digits
  // the replacement is 0.01.
  if (!(m_Info.dMinOrderIncrement > 0)) {
    // Nobody knows it: the last decimal of a price moves no order away from the market.
    m_Info.dMinOrderIncrement = std::pow(10.0, -FloatDigits());
    if (Info.bHistoric)
      complain("MinOrderIncrement ", RecordText(" hist=True infoorderinc=", Info.dMinOrderIncrement));
  }
  if (!(m_Info.dQtdIncrement > 0)) {
    m_Info.dQtdIncrement = HasNewInfoData() ? 1e-8 : 1;
    complain("QtdIncrement ");
  }
  // Zero digits would hide the fractions of such quantities, so 8 are used; for a plain spot this
  // happens without a complaint.
  if (IsRerize() && m_Info.nQtdDigits == 0 && (IsSynthetic() || (IsRerizeSpot() && Bolsa() == '4'))) {
    m_Info.nQtdDigits = 8;
    if (IsSynthetic()) complain("QtdDigits");
  }
}

// Prices move in these steps. The digits of the price bound them, except on an exchange that sends none.
double TCustomAsset::CalcMinPriceIncrement() const {
  double step =
      m_Info.sMinPriceIncrement > 0 ? m_Info.sMinPriceIncrement : GetDefaultMinPriceIncrement(GetAssetID());
  // A step finer than the digits can vanish here: 0.001 at 2 digits rounds to 0, and the next line
  // returns 0.01.
  if (Bolsa() != 'W') step = RoundToDecimals(step, FloatDigits());
  return step != 0 ? step : 0.01;
}

double TCustomAsset::CalcMinOrderIncrement() const {
  const double received = m_Info.sMinPriceIncrement;
  const double step = received > 0 ? received : GetDefaultMinPriceIncrement(GetAssetID());
  if (Bolsa() == 'W') return step;
  const double rounded = RoundToDecimals(step, FloatDigits());
  // Unlike CalcMinPriceIncrement this falls back to the received value: 0.001 at 2 digits stays
  // 0.001. The result can be 0 when nothing was received, which ReplaceUnusable then handles.
  return rounded != 0 ? rounded : received;
}

void TCustomAsset::UpdateRealFloatDigits() {
  // A replay is judged by the exchange it replays, so it shows the same digits as the original.
  const uint8_t exchange = m_ExchangeManager.GetReplayOrigExchange(Bolsa());
  const bool isRerize = IsRerize();
  m_nRealFloatDigits = exchange == 'F' || exchange == 'B'
                           ? DigitsOfStep(m_dMinPriceIncrement, FloatDigits(), 10, 2)
                           : FloatDigits();
  // For a lot of 1000 with a step of 1e-8 and 8 digits, the count falls from 1000 to 1 and leaves
  // 5 digits, enough for 0.00001.
  m_nRealQtdDigits = isRerize
                         ? DigitsOfStep(static_cast<double>(Lote()) * QtdRotIncrement(), QtdDigits(), 1, 0)
                         : QtdDigits();
  m_nRealBookDigits = isRerize ? DigitsOfStep(m_Info.dPriceBookInc, FloatDigits(), 1, 0) : FloatDigits();
}

// What the ticker says of the asset's kind and currencies, as far as the server did not.
void TCustomAsset::UpdateCurrencyInfo() {
  const std::string& ticker = Ticker();
  const size_t slash = ticker.find('/');
  std::string& currency = m_Info.strCurrency;
  std::string& base = m_Info.strBaseAsset;
  // "EUR/USD" gives the currency USD and, if none is set, the base EUR. Without a slash the
  // currency comes from the received currency id and the whole ticker becomes the base.
  if (!IsRerize() || Bolsa() == 'K') {
    currency = slash != ticker.npos ? ticker.substr(slash + 1) : CurrencyIdToCode(m_Info.pcPriceCurrency);
    if (slash != ticker.npos) m_Info.pcPriceCurrency = FindPriceCurrencyByName(currency);
    if (base.empty()) base = ticker.substr(0, slash);
    return;
  }

  const bool isPerpetual = Contains(ticker, "-PERP");
  // Only ctSpot is reconsidered; another received type stands. The perpetual test comes first, so
  // "BTC-USDT-PERP" becomes a future although its two dashes would also make it an option.
  if (m_Info.ctCryptoType == TCryptoType::ctSpot) {
    if (IsThisExchange(TExchangeGroup::RerizeFutures) || isPerpetual) {
      m_Info.ctCryptoType = TCryptoType::ctFutures;
    } else if (std::ranges::count(ticker, '-') >= 2) {
      m_Info.ctCryptoType = TCryptoType::ctOptions;
    }
  }
  // The base must be known before the currency, which is cut out of the ticker by the length of
  // the base.
  if (base.empty()) base = GetCryptoBaseRoot(ticker);
  if (currency.empty()) {
    if (Bolsa() == 12 || Bolsa() == '3' || Bolsa() == 'U') {  // "BTCUSDT-PERP"
      const size_t dash = ticker.find('-');
      // With the base "BTC", "BTCUSDT-PERP" has its dash at 7, and the 4 characters from position
      // 3 give "USDT". The size check keeps the unsigned subtraction from wrapping when the base
      // is longer than the part before the dash.
      currency = dash != ticker.npos && base.size() <= dash ? ticker.substr(base.size(), dash - base.size())
                                                            : ticker;
    } else {
      currency = slash != ticker.npos ? ticker.substr(slash + 1) : isPerpetual ? "USD" : ticker;
    }
    std::erase(currency, '@');
  }
  m_Info.pcPriceCurrency = FindPriceCurrencyByName(currency);
}

// True when the multiplier cannot be right. One that did not come from the server is replaced.
bool TCustomAsset::ContractMultiplierChanged(bool bFromServer) {
  const double multiplier = m_Info.sContractMultiplier;
  const double standard = m_ExchangeManager.GetDefaultContractMultiplier(GetAssetID());
  const bool hasStandard = IsMiniContract() || IsFutureOf({"DOL", "IND"});
  // NaN fails the first comparison and infinity the second. Mini contracts and DOL or IND futures
  // must also match the exchange's standard exactly.
  if (multiplier > 0 && std::isfinite(multiplier) && !(hasStandard && multiplier != standard)) return false;
  // A multiplier of -1 is not logged, but is otherwise treated like the other rejected values.
  if (multiplier != -1) {
    LogError(RecordText("TCustomAsset.ContractMultiplierChanged : ERROR : NewContractMultiplier=", multiplier,
                        " DefaultMultiplier=", standard, " AssetID=", Key(), " bFromServer=", bFromServer));
  }
  if (!bFromServer) m_Info.sContractMultiplier = standard;
  return true;
}

void TCustomAsset::RequestInfoTicker() {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed || (m_dsStatusData != TDataStatus::dsUnloaded && m_dsStatusData != TDataStatus::dsLocal))
    return;
  // Set before the request, so that an answer arriving during the call is not overwritten. Without
  // a data feed the status stays as it was, and a later call can still ask.
  m_dsStatusData = TDataStatus::dsRequestServer;
  dataFeed->RequestInfoTicker(GetAssetID());
}

void TCustomAsset::SetIsValid(bool bIsValid) {
  if (IsValid() == bIsValid) return;
  // Holds until the next AddDescription, which takes the flag from the new information.
  m_Info.bIsInvalid = !bIsValid;
  NotifyInfoSubscribers();
}

// ---- Subscribers

void TCustomAsset::AddInfoSubscriber(IAssetInfoNotifiable* a_Notifiable) {
  m_lstInfoSubscribers.Add(a_Notifiable, "", [&] {
    return std::make_unique<TSubscriberCollection<IAssetInfoNotifiable>>(
        "TCustomAsset.m_lstInfoSubscribers", std::vector<std::string>{"AssetInfoChange"},
        m_ExchangeManager.SubscriberCollectionLogger());
  });
}

void TCustomAsset::RemoveInfoSubscriber(IAssetInfoNotifiable* a_Notifiable) {
  m_lstInfoSubscribers.Remove(a_Notifiable);
}

// Subscribers get the asset itself and read its current state, so callers finish their changes
// first.
void TCustomAsset::NotifyInfoSubscribers() {
  m_lstInfoSubscribers.Notify(
      {.evFailed =
           [&](const TFailedSubscriber& failed) {
             TExceptionObject::SilentException(
                 this, fmt::format("TCustomAsset.NotifyInfoSubscribers: Class={} AssetID={} Exception=\"{}\"",
                                   failed.strName, Key(), failed.strError));
           }},
      [&](IAssetInfoNotifiable& subscriber) { subscriber.AssetInfoChange(*this); });
}

void TCustomAsset::SetManualTinyBookSubs(bool value) {
  if (value == m_bManualTinyBookSubs) return;
  LogKestro(RecordText("TCustomAsset.SetManualTinyBookSubs: ", Key(), " | Old=", m_bManualTinyBookSubs,
                       " New=", value));
  m_bManualTinyBookSubs = value;
}

// ---- Time

void TCustomAsset::UpdateAssetHours(TDateTime dtDate) {
  m_AfterDateManager.GetSession(dtDate, Bolsa(), m_MarketSession, Ticker());
}

const TMarketSession& TCustomAsset::GetMarketSession(TDateTime dtDate) {
  // The start counts as inside and the start of the after-market as outside; from there on
  // IsInAfterMarket decides. Hours are looked up only when both say no.
  const bool isInSession = CompareDateTimeMs(dtDate, m_MarketSession.dtStart) >= 0 &&
                           CompareDateTimeMs(dtDate, m_MarketSession.dtStartAfter) < 0;
  if (!isInSession && !m_MarketSession.IsInAfterMarket(dtDate)) UpdateAssetHours(dtDate);
  return m_MarketSession;
}

const TMarketSession& TCustomAsset::TodaySession() {
  const int64_t now = HighResNowNs();
  if (m_nTodayRead == 0 || now - m_nTodayRead > kTodayInterval) {
    m_nTodayRead = now;
    // Stored as a copy, because GetMarketSession returns the shared m_MarketSession, which a call
    // for another date may overwrite.
    m_TodaySession = GetMarketSession(GetSynchronizedNow());
  }
  return m_TodaySession;
}

int32_t TCustomAsset::WorkingDays() const {
  if (m_Info.dtMaturity <= CurrentDate()) return 0;
  // The range ends the day before maturity: for the 10th it ends on the 9th.
  return GetWorkingDays(Bolsa(), GetSynchronizedNow(), DatePartOf(m_Info.dtMaturity) - 1, true);
}

int32_t TCustomAsset::CalendarDays() const {
  if (m_Info.dtMaturity <= CurrentDate()) return 0;
  return static_cast<int32_t>(WholeDaysBetween(GetSynchronizedNow(), DatePartOf(m_Info.dtMaturity)));
}

// ---- Books

std::unique_ptr<TPriceBook> TCustomAsset::CreatePriceBook() {
  return std::make_unique<TPriceBook>(m_Info, m_bIsInCalc);
}
std::unique_ptr<TOfferBook> TCustomAsset::CreateOfferBook() {
  return std::make_unique<TOfferBook>(m_Info, m_bIsInCalc);
}

template <class Book>
Book& TCustomAsset::MakeBook(std::unique_ptr<Book>& book, std::unique_ptr<Book> (TCustomAsset::*create)()) {
  if (!book) {
    // Called through a pointer to a virtual function, so a derived asset's own kind of book is
    // created.
    book = (this->*create)();
    book->SetTheoricPrice(m_dTheoricPrice);
  }
  return *book;
}

TPriceBook& TCustomAsset::PriceBook() { return MakeBook(m_PriceBook, &TCustomAsset::CreatePriceBook); }
TOfferBook& TCustomAsset::OfferBook() { return MakeBook(m_OfferBook, &TCustomAsset::CreateOfferBook); }

void TCustomAsset::AddPriceUpdateList(
    const std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>>& a_lstUpdate) {
  PriceBook().AddUpdateList(a_lstUpdate);
}

void TCustomAsset::AddOfferUpdateList(
    const std::vector<std::unique_ptr<BookOfferUpdateSignal>>& a_lstUpdate) {
  OfferBook().AddUpdateList(a_lstUpdate);
}

void TCustomAsset::SetTheoricPrice(double a_sPrice) {
  m_dTheoricPrice = a_sPrice;
  // Only existing books are told, and none is created for this; MakeBook hands the stored price to
  // later ones.
  if (m_PriceBook) m_PriceBook->SetTheoricPrice(a_sPrice);
  if (m_OfferBook) m_OfferBook->SetTheoricPrice(a_sPrice);
}

}  // namespace kestro
