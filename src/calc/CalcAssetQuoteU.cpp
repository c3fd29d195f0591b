/*
 * Turns the signals of one asset into its current day, earlier closes and offers, and passes
 * changes on to the data loader and to subscribers. Daily quotes go from AddQuotes to UpdateDaily,
 * which tells the running day from a new or an older one, and then to SendQuote. Close records are
 * applied in full only after a daily quote, counted in m_nUpdateDaily since the connection
 * changed. Beside this, CloseOfDay joins m_LastClose with the live day for PublishClose, so the
 * close of an ended day must be kept before the session or the counts move on.
 */
#include "calc/CalcAssetQuoteU.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "calc/CalcAssetU.h"
#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "dataload/IDataLoader.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "reference/PeriodProjectionU.h"
#include "reference/TimeZoneManagerU.h"

namespace kestro {
namespace {

// AddQuotes logs its times when one of its phases reaches the first or the whole batch the second.
// Subscriber calls are measured against the first as well.
constexpr int64_t kSlowCall = 500'000'000, kSlowBatch = 1'000'000'000;  // ns

void LogQuote(std::string_view text, int64_t elapsed = 0) {
  LogPerformance(text, elapsed, PerformanceLogType::pltCalc);
}

// Market dates go by the clock of the exchange. Without a time zone manager the synchronized clock
// stands in.
TDateTime ExchangeNow(uint8_t nBolsa) {
  const TQuorvTimeZoneManager* const zones = g_TimeZoneManager;
  return zones ? zones->GetExchangeDate(nBolsa) : GetSynchronizedNow();
}

// Volume 50,000 over 100 units with multiplier 5 gives 100. An average outside the range of the
// day, as the 0 of a day with prices but no quantity, gives way to the mean of open, max, min and
// close.
double AveragePrice(const TDayQuote& day, double multiplier) {
  const double quantity = static_cast<double>(day.nQtd) * multiplier;
  const double average = quantity != 0 ? day.curVol / quantity : 0;
  const bool fits = average >= day.curMin && average <= day.curMax;
  return fits ? average : (day.curOpen + day.curMax + day.curMin + day.curClose) / 4;
}

}  // namespace

TCalcAssetQuote::TCalcAssetQuote(TCalcAsset& a_Parent) : m_Parent(a_Parent) {}
// The identifier comes from the parent, which must still have it when the quote is destroyed.
TCalcAssetQuote::~TCalcAssetQuote() { WithdrawDailyCloses(GetAssetID()); }

const TAssetIdentifier& TCalcAssetQuote::GetAssetID() const { return m_Parent.GetAssetID(); }

void TCalcAssetQuote::ConnectionChanged() {
  // Must come before NothingIsNew: CloseOfDay gives the close of the live day only while
  // m_nUpdateDaily is above zero. Replays do not follow the clock of the exchange, so it ends no
  // day for them.
  if (!m_Parent.IsReplay()) KeepCloseOfDay(MarketDate(ExchangeNow(GetAssetID().nBolsa)));
  NothingIsNew();
}

void TCalcAssetQuote::HoursChanged() {
  if (!IsEmptyDate(m_qidQuoteID.dtDate)) m_MarketSession = m_Parent.GetMarketSession(m_qidQuoteID.dtDate);
  // Makes PublishClose work out anew when the next day begins, which it otherwise does only when
  // the market date changes.
  m_dtDay = 0;
  PublishClose();
}

// With the counts at zero and no new close, CloseOfDay has no answer, so the close for tomorrow is
// published as unknown. The one for today may stay.
void TCalcAssetQuote::NothingIsNew() {
  m_nUpdateDaily = m_nUpdateLastClose = 0;
  m_acDelayedCloseSignal.reset();
  m_bCloseIsNew = false;
  PublishClose();
}

void TCalcAssetQuote::Parked() {
  // Goes first, while the day, the session and the counts are still there to keep the close from.
  ConnectionChanged();
  const TDayQuote day = m_Day;  // the last close goes by it
  Forget();
  m_Day = day;
  m_Day.curAdjustedClose = 0;
  // SendQuote puts an empty day in place of an old one. UpdateDaily clears the mark, but not while
  // the asset is parked.
  m_bIsOld = true;
}

double TCalcAssetQuote::GetVariation() const {
  // A price of 110 against a close of 100 gives 10. The price falls back from the adjusted close
  // to the live close and then to the last day close, so an asset without trades today shows no
  // jump to zero.
  double price = m_Day.curAdjustedClose != 0 ? m_Day.curAdjustedClose : m_Day.curClose;
  if (price <= 0) price = m_Closes.dLastDayClose;
  // Without an adjusted close the day is measured from its open, and without that, on the first
  // trading day only, from the IPO price. If there is still no base the result is 0, which also
  // avoids the division.
  double from = m_Closes.dAdjustedLastDayClose > 0 ? m_Closes.dAdjustedLastDayClose : m_Day.curOpen;
  if (from <= 0 && SameWholeDay(m_Parent.Info().dtFirstTradingDay, CurrentDate()))
    from = m_Parent.Info().dIPOPrice;
  return from > 0 ? price / from * 100 - 100 : 0;
}

// Daily quotes

void TCalcAssetQuote::AddQuotes(const TSerieSignals& Signals) {
  const int64_t start = HighResNowNs();
  // The stamp is kept until the next stamped SendQuote takes it along, which may be that of a
  // later batch if this one changes nothing.
  if (Signals.TimeStamp.bTracking) {
    m_qttTimeStamp = Signals.TimeStamp;
    m_qttTimeStamp.nTimeStampCalcArrive = start;
  }
  std::array<int, 6> discarded{};  // by type
  bool changed = false;
  // Each quote has its own try, so one that fails is reported and the others still count. The
  // quote is a copy because its date is changed below.
  const auto apply = [&](QuoteMarkRec quote, TTradeType tradeType, int64_t nLastQtd) {
    try {
      changed |= UpdateDaily(quote, tradeType, nLastQtd);
      if (ICalcData* const data = m_Parent.Data()) {
        // The series is kept by market date. UpdateDaily has to run first, as it needs the time
        // that the quote came with.
        quote.dtDate = MarketDate(quote.dtDate);
        data->AddQuoteDaily(quote);
      }
    } catch (...) {
      const std::string error = CurrentExceptionText();
      TExceptionObject::SilentException(this, "TCalcAssetQuote.UpdateDaily: AssetID= " + Key() +
                                                  " QDaily= " + quote.ToString() + " Erro= " + error);
    }
  };
  for (const TSerieSignal& signal : Signals.lstSignals) {
    if (const auto* const update = std::get_if<QuoteUpdateRec>(&signal.Value)) {
      apply(*update, update->TradeType, update->nLastTradeQnt);
    } else if (const auto* const quote = std::get_if<QuoteRec>(&signal.Value)) {
      // A plain quote tells nothing of the trade: LastTradeType stays as it was, while nLastQtd
      // becomes 0.
      apply(QuoteMarkRec{*quote}, kNoTradeType, 0);
    } else {
      ++discarded.at(static_cast<size_t>(signal.QuoteType()));
    }
  }
  const int64_t updated = HighResNowNs();
  // Counted by type, so that a batch full of unexpected signals gives one line for each type and
  // not one for each signal.
  for (size_t type = 0; type < discarded.size(); ++type) {
    if (discarded[type] == 0) continue;
    LogError(RecordText("TCalcAssetQuote.AddQuotes: ", Key(), " | Type=",
                        QuoteTypeToString(static_cast<TQuoteType>(type)), " Discarded=", discarded[type]));
  }
  const int64_t reported = HighResNowNs();
  // Quotes of days before change nothing that has to be sent at once. The subscribers below are
  // told in either case.
  if (changed) {
    UpdateAverages();
    SendQuote(true);
  }
  const int64_t sent = HighResNowNs();
  NotifyCotation("NotifyCotationChange",
                 [this](ICalcAssetCotationNotifiable& subscriber) { subscriber.CalcCotationChange(*this); });
  const int64_t end = HighResNowNs();
  // One slow phase is enough: 600 ms in the subscribers alone is logged, though the batch stays
  // below a second.
  const int64_t slowest = std::max({updated - start, reported - updated, sent - reported, end - sent});
  if (end - start < kSlowBatch && slowest < kSlowCall) return;
  LogQuote(
      RecordText("TCalcAssetQuote.AddQuotes: [", Key(), "] Count: ", Signals.lstSignals.size(), " | Update=",
                 MicrosecondsText(updated - start), " AddQuote=", MicrosecondsText(reported - updated),
                 " Volume=", MicrosecondsText(sent - reported), " Notify=", MicrosecondsText(end - sent)),
      end - start);
}

// Whether the quote has changed.
bool TCalcAssetQuote::UpdateDaily(const QuoteMarkRec& quote, TTradeType tradeType, int64_t nLastQtd) {
  const auto id = TQuoteIdentifier::FromDate(quote.dtDate);
  bool changed = true;
  // With a current market date of the 12th, a quote of the 12th replaces the day, one of the 13th
  // starts a new one and one of the 11th only gives curAjusteAnterior. The very first quote is
  // taken whatever its date.
  if (MarketDate(quote.dtDate) == m_MarketSession.dtMarket || IsEmptyDate(m_qidQuoteID.dtDate)) {
    RefreshMarketTime(id);
    TakeDay(quote);
    m_Day.curAjuste = quote.sAjuste;
  } else if (CompareDateTimeMs(quote.dtDate, m_MarketSession.dtMarket) > 0) {
    StartNewDay(quote);
  } else {
    changed = false;
    if (CompareDateTimeMs(quote.dtDate, m_MarketSession.dtMarket) < 0)
      m_Day.curAjusteAnterior = quote.sAjuste;  // of a day before
  }
  if (changed) {
    if (tradeType != kNoTradeType) m_Day.LastTradeType = tradeType;
    m_Day.nLastQtd = nLastQtd;
  }
  m_qidLastQuoteID = std::max(m_qidLastQuoteID, id);
  LogDailyQuote(quote);
  // Stops before the count and the mark below, so that a late quote does not make a parked asset
  // look quoted or release a waiting close.
  if (m_Parent.IsParked()) return changed;  // it was on its way
  m_bIsOld = false;
  ++m_nUpdateDaily;
  // The count is above zero by now, or Add would put the record back to wait. It is taken out
  // first, so it is applied once.
  if (m_acDelayedCloseSignal) Add(*std::exchange(m_acDelayedCloseSignal, std::nullopt));
  return changed;
}

// Leaves out curAjuste on purpose: StartNewDay still needs the old value to move it to
// curAjusteAnterior, so callers set it themselves. The adjusted close and the last trade stay as
// well.
void TCalcAssetQuote::TakeDay(const QuoteMarkRec& quote) {
  m_Day.curOpen = quote.dOpen;
  m_Day.curMax = quote.dMax;
  m_Day.curMin = quote.dMin;
  m_Day.curClose = quote.dClose;
  m_Day.curVol = quote.sVolume;
  m_Day.curVolBuyer = quote.sAgrVolBuy;
  m_Day.curVolSeller = quote.sAgrVolSell;
  m_Day.nQtd = quote.nQtd;
  m_Day.nQtdBuyer = quote.nAgrQtdBuy;
  m_Day.nQtdSeller = quote.nAgrQtdSell;
  m_Day.nNegocios = quote.nNegocios;
  m_Day.nNegociosBuyer = quote.nAgrNegBuy;
  m_Day.nNegociosSeller = quote.nAgrNegSell;
  m_Day.nContratosOpen = quote.nContOpen;
  m_Day.curMarkPrice = quote.dMarkPrice;
}

// The closes of other assets than replays come as a record of their own.
void TCalcAssetQuote::StartNewDay(const QuoteMarkRec& quote) {
  // Reads the close and the market date of the day that ends, so it must come before the session
  // changes and before TakeDay overwrites the prices.
  KeepCloseOfDay(MarketDate(quote.dtDate));
  // RefreshMarketTime clears it when the new session starts after the trade that it came with.
  const double adjustedClose = m_Day.curAdjustedClose;
  RefreshMarketTime(TQuoteIdentifier::FromDate(quote.dtDate));
  if (m_Parent.IsReplay()) {
    m_Closes.dLastDayClose = m_Day.curClose;
    m_Closes.dAdjustedLastDayClose = adjustedClose != 0 ? adjustedClose : m_Day.curClose;
    m_Day.curAdjustedClose = 0;
    // Takes the day closes just set as m_LastClose and the new market date as the one they come
    // before.
    TakeClosesFromSerie();
    SendCloses();
  }
  LogQuote(RecordText("TCalcAssetQuote.UpdateDaily: ChangeDay ", Key(), " ", DateToLogString(quote.dtDate),
                      " LastClose:", m_Closes.dLastDayClose, " ALastClose:", m_Closes.dAdjustedLastDayClose));
  TakeDay(quote);
  // With 100 so far and 102 in the quote, 100 becomes the value of the day before and 102 that of
  // today.
  m_Day.curAjusteAnterior = std::exchange(m_Day.curAjuste, quote.sAjuste);
  m_Day.curLastVol = 0;
  // One unit of the last digit that the asset shows, such as 0.01 with two digits. Values that
  // differ from 0 by less are not worth the log line.
  const double lastDigit = std::pow(10.0, -m_Parent.FloatDigits());
  if (m_Day.curAjusteAnterior == 0 && !SameFloat(quote.sAjuste, 0, lastDigit)) {
    LogPerformance(RecordText("#Log#AdjustBMF TCalcAssetQuote.UpdateDaily: Ajuste recebido do servidor - "
                              "AssetID=",
                              Key(), " Ajuste=", quote.sAjuste),
                   0, PerformanceLogType::pltKestro);
  }
}

void TCalcAssetQuote::LogDailyQuote(const QuoteMarkRec& quote) const {
  constexpr int64_t kLogged = 4;  // of each connection
  // UpdateDaily counts after this call, so counts 0 to 3 are logged. Quotes that reach a parked
  // asset are not counted and do not use up the four.
  if (m_nUpdateDaily >= kLogged) return;
  LogQuote(RecordText("TCalcAssetQuote.UpdateDaily ", Key(), " : ",
                      DateToLogString(MarketDate(m_qidQuoteID.dtDate)), " OpenL:", m_Day.curOpen,
                      " MaxL:", m_Day.curMax, " MinL:", m_Day.curMin, " CloseL:", m_Day.curClose,
                      " AdjustL:", m_Day.curAjusteAnterior, "    ", quote.ToString()));
}

void TCalcAssetQuote::RefreshMarketTime(const TQuoteIdentifier& id) {
  // The session changes only for a time past the end of its after-market, so late quotes cannot
  // take it back.
  if (CompareDateTimeMs(id.dtDate, m_MarketSession.dtEndAfter) > 0) {
    m_MarketSession = m_Parent.GetMarketSession(id.dtDate);
    LogQuote("TCalcAssetQuote.RefreshMarketTime : Session Change : " + Key() + " " +
             m_MarketSession.ToString());
  }
  // The adjusted close belongs to the session of its last trade. Kept into the next one, it would
  // hide the live close in GetVariation and CloseOfDay.
  if (m_Day.curAdjustedClose != 0 && m_MarketSession.dtStart > m_dtLastCloseRec) m_Day.curAdjustedClose = 0;
  // The order matters: the other two are raised to the current identifier after it has been raised
  // itself. None of the three goes back here.
  m_qidQuoteID = std::max(m_qidQuoteID, id);
  m_Day.qidLastSession = std::max(m_Day.qidLastSession, m_qidQuoteID);
  m_qidLastQuoteID = std::max(m_qidLastQuoteID, m_qidQuoteID);
}

void TCalcAssetQuote::UpdateAverages() {
  m_Day.curVWAP = AveragePrice(m_Day, m_Parent.ContractMultiplier());
  // Stays 0 when the quote lies outside its session, where there is no running day to project
  // from.
  m_Day.curVolProjetado = 0;
  if (!m_MarketSession.Contains(m_qidQuoteID.dtDate)) return;
  m_Day.curVolProjetado = ProjectPeriodValue(GetAssetID(), m_qidQuoteID.dtDate, m_Day.curVol,
                                             TDataSerieLevel::Day, HourOfTime(m_MarketSession.dtStart),
                                             HourOfTime(m_MarketSession.dtEnd), &m_Parent.Sessions());
}

void TCalcAssetQuote::DeleteTrade(const IntraSignal& Trade) {
  const TMarketSession session = m_Parent.GetMarketSession(Trade.dtDate);
  // Trades of the after-market, or of another session than that of the current quote, are not
  // taken off the day.
  if (session.IsInAfterMarket(Trade.dtDate) || !session.Contains(m_qidQuoteID.dtDate)) return;
  const auto subtract = [&](double& volume, int64_t& quantity, uint32_t& count) {
    volume -= Trade.sVol;
    quantity = SubtractWrapping(quantity, Trade.nQtd);
    // The count is unsigned and stops at 0 instead of wrapping to a huge number. A trade with
    // neither side is taken off the totals only, and the prices of the day stay as they are.
    count -= count > 0;
  };
  subtract(m_Day.curVol, m_Day.nQtd, m_Day.nNegocios);
  if (Trade.TradeType == TTradeType::Buyer)
    subtract(m_Day.curVolBuyer, m_Day.nQtdBuyer, m_Day.nNegociosBuyer);
  if (Trade.TradeType == TTradeType::Seller)
    subtract(m_Day.curVolSeller, m_Day.nQtdSeller, m_Day.nNegociosSeller);
  UpdateAverages();
  SendQuote();
}

// Closes

void TCalcAssetQuote::Add(const AssetCloseRec& AssetClose) {
  // Not delayed with the rest: m_LastClose can be published before a daily quote comes. A record
  // that waited passes here a second time, where TakeLastClose may find it too old.
  TakeLastClose(AssetClose);
  if (m_nUpdateDaily < 1) {
    // A later record replaces one that is still waiting.
    m_acDelayedCloseSignal = AssetClose;
    PublishClose();  // an asset that was never traded has no daily quote
    return LogQuote("TCalcAssetQuote.AddLastClose: " + Key() + " | Delayed until DailySignal");
  }
  CallReported(this, "TCalcAssetQuote.AddLastClose: AssetID= " + Key() + " Erro= ", [&] {
    ApplyLastClose(AssetClose);
    SendQuote();
    SendCloses();
    NotifyCotation("NotifyCotationChange", [this](ICalcAssetCotationNotifiable& subscriber) {
      subscriber.CalcCotationChange(*this);
    });
    // Counted last: if a step above throws, UpdateHistory goes on as if the server had told no
    // closes.
    ++m_nUpdateLastClose;
  });
}

void TCalcAssetQuote::ApplyLastClose(const AssetCloseRec& AssetClose) {
  // Copies only the part that both records share. The quarter, the half-year and the months back
  // are fields of m_Closes alone and follow one by one.
  static_cast<TLastCloses&>(m_Closes) = AssetClose;
  m_Closes.dLastTrim = AssetClose.dAdjustedLastTriClose;
  m_Closes.dLastSem = AssetClose.dAdjustedLastSemClose;
  m_Closes.dLast3Months = AssetClose.dAdjustedLast3MonthsClose;
  m_Closes.dLast6Months = AssetClose.dAdjustedLast6MonthsClose;
  LogQuote(RecordText(
      "TCalcAssetQuote.AddLastClose: ", Key(), " LastClose:", AssetClose.dLastDayClose,
      " ALastClose:", AssetClose.dAdjustedLastDayClose, " Date:", DateToLogString(AssetClose.dtToday),
      " D:", m_nUpdateDaily, " T:0 LC:", m_nUpdateLastClose, " DL3M:", m_Closes.dLast3Months,
      " DL6M:", m_Closes.dLast6Months, " FT:0 Close: ", AssetClose.dLastClose,
      " AClose: ", AssetClose.dAdjustedLastClose, " LastTrade: ", DateToLogString(AssetClose.dtLastTrade)));
  // May run ahead of the current quote. TakeLastDay sees by it that the day of the last bar has
  // ended.
  m_Day.qidLastSession = std::max(m_Day.qidLastSession, TQuoteIdentifier::FromDate(AssetClose.dtToday));

  const TExchangeManager& exchanges = *g_ExchangeManager.load();
  // A replay is judged by the exchange that it replays.
  const uint8_t exchange = exchanges.GetReplayOrigExchange(GetAssetID().nBolsa);
  const bool tellsAdjustedClose = exchange == 'B' || exchange == 'F' || exchanges.BMFSynthetic(exchange);
  m_Day.curAdjustedClose = 0;
  // Only a last trade within the current session or later makes the adjusted close one of this
  // day. Otherwise it stays 0 and the live close is used.
  if (tellsAdjustedClose && AssetClose.dtLastTrade != 0 && AssetClose.dtLastTrade > m_MarketSession.dtStart) {
    // Set directly and not as a maximum: the quote takes the time of the trade that the close came
    // with.
    m_qidQuoteID = TQuoteIdentifier::FromDate(AssetClose.dtLastTrade);
    m_dtLastCloseRec = AssetClose.dtLastTrade;
    m_Day.curAdjustedClose = AssetClose.dAdjustedLastClose;
  }
}

// Other signals

void TCalcAssetQuote::Add(const TinyBookAggregatedData& TinyBook) {
  if (m_Parent.IsParked()) return;  // it was on its way, as may be others
  if (TinyBook.bLineLost) LineLost();
  const auto update = [](bool has, bool& isOld, double& price, int64_t& quantity, double newPrice,
                         int64_t newQuantity) {
    // A side marked old counts as changed even if price and quantity are the same, since what was
    // known before no longer holds. The mark is cleared by the first offer that comes.
    if (!has || (!std::exchange(isOld, false) && price == newPrice && quantity == newQuantity)) return false;
    price = newPrice;
    quantity = newQuantity;
    return true;
  };
  const bool buy = update(TinyBook.bHasBuy, m_bBuyIsOld, m_TinyBook.dBuyPrice, m_TinyBook.nBuyQtd,
                          TinyBook.dBuyPrice, TinyBook.nBuyQtd);
  // Both sides are updated before the test below; joined in one condition, a change in the first
  // would skip the second.
  const bool sell = update(TinyBook.bHasSell, m_bSellIsOld, m_TinyBook.dSellPrice, m_TinyBook.nSellQtd,
                           TinyBook.dSellPrice, TinyBook.nSellQtd);
  if (!buy && !sell && !TinyBook.bPriceBook && !TinyBook.bLineLost) return;
  if (IDataLoader* const loader = g_DataLoader) loader->Add(TinyBook);
  NotifyCotation("NotifyTinyBookChange",
                 [this](ICalcAssetCotationNotifiable& subscriber) { subscriber.CalcTinyBookChange(*this); });
}

void TCalcAssetQuote::Add(const TIVRankSignal& Signal) {
  // A zero with a message is an error of the server, and the rank known so far is kept. A zero
  // without one is a value.
  if (Signal.dValue == 0 && !Signal.strMsg.empty()) {
    return LogError(
        RecordText("TCalcAssetQuote.AddIVRank : stYpe=", Signal.stType, " strMessage=", Signal.strMsg));
  }
  const auto [known, isNew] =
      m_dctIVRanks.try_emplace(TIVRankKey::Create(Signal.stType, Signal.dtMaturity), Signal.dValue);
  // A key seen for the first time is passed on whatever its value. For a known one the new value
  // is stored and passed on only if it differs: 0.4 after 0.4 ends here, 0.5 does not.
  if (!isNew && std::exchange(known->second, Signal.dValue) == Signal.dValue) return;
  if (IDataLoader* const loader = g_DataLoader) loader->Add(Signal);
  m_lstIVRankSubscribers.Notify(
      {.evFailed = FailureReport("TCalcAssetQuote.NotifyIVRankChange : ")},
      [this](ICalcAssetIVRankNotifiable& subscriber) { subscriber.CalcIVRankChange(*this); });
}

void TCalcAssetQuote::Add(const TTunnelSignal& Tunnel) {
  m_Day.dBandaMin = Tunnel.dMinBand;
  m_Day.dBandaMax = Tunnel.dMaxBand;
  m_Day.dReferencePrice = Tunnel.dReferencePrice;
  // Sent without a test for change. While the asset is parked, SendQuote sends nothing.
  SendQuote(true);
}

void TCalcAssetQuote::Add(const TickState& State) {
  if (m_Parent.IsParked()) return;
  // A new start time alone is news too. Subscribers then get a previous state equal to the current
  // one.
  if (State.State == m_tsTickerState && State.dtInicio == m_dtReinicio) return;
  const TTickerState previous = std::exchange(m_tsTickerState, State.State);
  m_dtReinicio = State.dtInicio;
  using enum TTickerState;
  if (previous == tsOpened && State.State == tsAuctioned) {
    LogQuote("TCalcAssetQuote.AddAssetState : Entrou em Leilão : " + Key());
  } else if (previous == tsAuctioned && State.State == tsOpened) {
    LogQuote("TCalcAssetQuote.AddAssetState : Saiu de Leilão : " + Key());
  }
  if (previous != State.State && !m_Parent.IsOption()) {
    LogQuote("TCalcAssetQuote.AddAssetState : Ativo : " + Key() + " Ultimo estado:" +
             TickerStateToString(previous) + " Novo estado:" + TickerStateToString(State.State));
  }
  SendQuote();
  m_lstStateSubscribers.Notify(
      {.evFailed = FailureReport("TCalcAssetQuote.NotifyStateChange: ")},
      [&](IAssetStateNotifiable& subscriber) { subscriber.AssetStateChange(*this, previous); });
}

void TCalcAssetQuote::Add(const TheoreticalPrice& Theoretical) {
  if (m_Parent.IsParked()) return;
  TheoreticalPrice rounded = Theoretical;
  // Rounded before it is compared, so that noise below the shown digits is no change: with two
  // digits, 10.001 and 10.004 are both 10.00.
  rounded.sTheoreticalPrice = RoundToDecimals(Theoretical.sTheoreticalPrice, m_Parent.FloatDigits());
  if (rounded.sTheoreticalPrice == m_dTheoreticalPrice && rounded.nTheoreticalQtd == m_nTheoreticalQtd)
    return;
  m_dTheoreticalPrice = rounded.sTheoreticalPrice;
  m_nTheoreticalQtd = rounded.nTheoreticalQtd;
  m_Parent.SetTheoricPrice(m_dTheoreticalPrice);
  if (IDataLoader* const loader = g_DataLoader) loader->Add(std::move(rounded));
  NotifyCotation("NotifyTheoreticalChange", [this](ICalcAssetCotationNotifiable& subscriber) {
    subscriber.CalcTheoreticalChange(*this);
  });
}

// To the connector thread

void TCalcAssetQuote::RefreshLastQuote() {
  SendCloses();
  SendQuote();
}

void TCalcAssetQuote::SendQuote(bool bStamped) {
  IDataLoader* const loader = g_DataLoader;
  if (!loader || m_Parent.IsParked()) return;
  m_Day.dtDate = m_qidQuoteID.dtDate;
  // Both the quote and the clock of the exchange must lie in the session: a quote of yesterday
  // fails by the clock once that session is over.
  m_Day.bQuoteToday = m_MarketSession.Contains(m_qidQuoteID.dtDate) &&
                      m_MarketSession.Contains(ExchangeNow(GetAssetID().nBolsa));
  // The state of trading and its start time go along even when the day is old and sent empty.
  FullQuoteAssetSignal quote{m_bIsOld ? TDayQuote() : m_Day, GetAssetID(), m_tsTickerState, m_dtReinicio};
  if (bStamped && m_qttTimeStamp.bTracking) {
    // Taken out as it is sent, so one stamp does not go with two quotes.
    quote.TimeStamp = std::exchange(m_qttTimeStamp, {});
    quote.TimeStamp.nTimeStampCalcSent = HighResNowNs();
  }
  loader->Add(std::move(quote));
  PublishClose();
}

void TCalcAssetQuote::SendCloses() {
  IDataLoader* const loader = g_DataLoader;
  if (!loader) return;
  // Filled in at each sending, because the market date follows the current quote and not the
  // record that the closes came from. It is 0 while there is no quote.
  m_Closes.AssetID = GetAssetID();
  m_Closes.dtToday = MarketDate(m_qidQuoteID.dtDate);
  loader->Add(m_Closes);
  PublishClose();
}

// The last close

// On the day after the latest one that is known. Sessions that pass while the line is down are not seen here.
std::optional<TDailyClose> TCalcAssetQuote::CloseOfDay() const {
  const bool isQuoted = m_nUpdateDaily > 0;  // on this connection
  // The live day is at least as late as the date that the kept closes come before, so its own
  // close is the last one. It counts only if quoted on this connection; until then the answer is
  // unknown.
  if (m_MarketSession.dtMarket >= m_dtClosesBefore && m_Day.curClose != 0) {
    if (!isQuoted) return std::nullopt;
    return TDailyClose{m_Day.curClose, m_Day.curAdjustedClose != 0 ? m_Day.curAdjustedClose : m_Day.curClose};
  }
  // The kept closes already reach past the day of the quote: with a quote of Monday and closes
  // before Tuesday, Tuesday had no trade and m_LastClose still holds.
  const bool isOfDayBefore = isQuoted && m_MarketSession.dtMarket < m_dtClosesBefore;  // not traded since
  return isOfDayBefore || m_bCloseIsNew ? std::optional(m_LastClose) : std::nullopt;
}

void TCalcAssetQuote::TakeLastClose(const AssetCloseRec& AssetClose) {
  const TDateTime now = ExchangeNow(GetAssetID().nBolsa), today = MarketDate(now);
  // A record of the current calendar day gets the market date, which can be another one when a
  // session runs over midnight.
  const TDateTime day =
      std::trunc(AssetClose.dtToday) == std::trunc(now) ? today : std::trunc(AssetClose.dtToday);
  // One that waited for a daily quote may be older than what is known by now.
  const bool isOld =
      day < m_dtClosesBefore && m_dtClosesBefore >= m_MarketSession.dtMarket && m_dtClosesBefore <= today;
  if (isOld) return;
  m_LastClose = {AssetClose.dLastDayClose, AssetClose.dAdjustedLastDayClose};
  m_dtClosesBefore = std::max(m_MarketSession.dtMarket, day);
  // Of a day that has ended the quote tells the close. It can come later, but not for what was never traded.
  const bool wasTraded = AssetClose.dLastDayClose != 0 || AssetClose.dtLastTrade != 0;
  // For a day that has ended, without a daily quote and with trades known, the close stays
  // unconfirmed and CloseOfDay does not give it.
  m_bCloseIsNew = m_nUpdateDaily > 0 || day >= today || !wasTraded;
}

// Another day has begun. The server may tell its closes only with the first trade.
void TCalcAssetQuote::KeepCloseOfDay(TDateTime dtMarket) {
  const std::optional<TDailyClose> close = CloseOfDay();
  // Does nothing while the close is unknown or when the date is not later than what is known, so
  // repeated calls for one day are harmless.
  if (!close || dtMarket <= std::max(m_dtClosesBefore, m_MarketSession.dtMarket)) return;
  m_LastClose = *close;
  m_dtClosesBefore = dtMarket;
}

void TCalcAssetQuote::PublishClose() {
  const TDateTime day = std::max(m_dtClosesBefore, m_MarketSession.dtMarket);
  if (std::exchange(m_dtDay, day) != day) {
    const TDateTime end = m_Parent.GetMarketSession(day).dtEndAfter;
    // A replay has no next day by the clock. Otherwise the day ends with its after-market if that
    // end already belongs to a later market date, and else at the next midnight, day + 1.
    m_dtNextDay = m_Parent.IsReplay()     ? std::numeric_limits<TDateTime>::infinity()
                  : MarketDate(end) > day ? end
                                          : day + 1;
  }
  TDailyCloses closes{.dtTomorrow = m_dtNextDay, .Tomorrow = CloseOfDay()};
  // Told only if the kept close is the one before this very day. After a change of day that
  // brought no new closes it stays empty.
  if (m_dtClosesBefore != 0 && m_dtClosesBefore == day) closes.Today = m_LastClose;
  // Callers may call this after any change, as equal closes are not published twice.
  if (closes == m_PublishedCloses) return;
  m_PublishedCloses = closes;
  PublishDailyCloses(GetAssetID(), closes);
}

TDateTime TCalcAssetQuote::MarketDate(TDateTime time) const {
  // 0 means no time and stays 0, without asking for a session.
  return time == 0 ? 0 : m_Parent.GetMarketSession(time).dtMarket;
}

// Subscribers

template <class Call>
void TCalcAssetQuote::NotifyCotation(std::string_view where, Call&& call) {
  // Leaves before the text is built, as this runs for each batch of quotes and change of offers.
  if (m_lstCotationSubscribers.Count() == 0) return;
  const std::string text = "TCalcAssetQuote." + std::string(where) + ": [" + Key() + "] ";
  m_lstCotationSubscribers.Notify(
      {.strWhere = text, .nSlowCall = kSlowCall, .pltArea = PerformanceLogType::pltCalc},
      std::forward<Call>(call));
}

void TCalcAssetQuote::AddCotationSubscriber(ICalcAssetCotationNotifiable* a_Notifiable) {
  // The collection is handed over as a function that makes it, not as an object made here for each
  // call.
  m_lstCotationSubscribers.Add(a_Notifiable, "", [] {
    return std::make_unique<TSubscriberCollection<ICalcAssetCotationNotifiable>>(
        "TCalcAssetQuote.m_lstCotationSubscribers", std::vector<std::string>{"CotationChange"});
  });
}
void TCalcAssetQuote::RemoveCotationSubscriber(ICalcAssetCotationNotifiable* a_Notifiable) {
  m_lstCotationSubscribers.Remove(a_Notifiable);
}
void TCalcAssetQuote::AddStateSubscriber(IAssetStateNotifiable* a_Notifiable) {
  m_lstStateSubscribers.Add(a_Notifiable, "", [] {
    return std::make_unique<TSubscriberCollection<IAssetStateNotifiable>>(
        "TCalcAssetQuote.m_lstStateSubscribers", std::vector<std::string>{"AssetStateChange"});
  });
}
void TCalcAssetQuote::RemoveStateSubscriber(IAssetStateNotifiable* a_Notifiable) {
  m_lstStateSubscribers.Remove(a_Notifiable);
}
void TCalcAssetQuote::AddIVRankSubscriber(ICalcAssetIVRankNotifiable* a_Notifiable) {
  m_lstIVRankSubscribers.Add(a_Notifiable, "", [] {
    return std::make_unique<TSubscriberCollection<ICalcAssetIVRankNotifiable>>(
        "TCalcAssetQuote.m_lstIVRankSubscribers", std::vector<std::string>{"IVRankChange"});
  });
}
void TCalcAssetQuote::RemoveIVRankSubscriber(ICalcAssetIVRankNotifiable* a_Notifiable) {
  m_lstIVRankSubscribers.Remove(a_Notifiable);
}

}  // namespace kestro
