/*
 * Turns the trades of a base series and the live price book into columns 50 ms apart, the last of
 * which takes in trades until one needs a new column. CreateSerieValues rebuilds from past trades
 * through AddTrades, which has no book to show; live trades and the timer take their new columns
 * from BookColumn. m_qidLastAdded marks the last trade counted, and AddNewTrades goes on from
 * there. Release and Unrelease stop and restart both the timer and the book subscription.
 */
#include "series/BookMapDataSerieU.h"

#include <algorithm>
#include <utility>

#include "assets/PriceBookU.h"
#include "calc/CalcAssetU.h"
#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"

namespace kestro {
namespace {

constexpr int32_t kColumn = 50;        // ms
constexpr int64_t kHistory = 600'000;  // how far back a map begins

}  // namespace

TBookMapDataSerie::TBookMapDataSerie(ISerieOwner& a_Data, TCustomDataSerie* a_BaseDataSerie,
                                     TDataSerieLevel a_nLevel, int32_t a_nOffset, int32_t a_nFactor)
    : TCustomDataSerie(a_Data, a_BaseDataSerie, a_nLevel, a_nOffset, a_nFactor),
      m_tmrBookMap("TBookMapDataSerie.m_tmrBookMap", kColumn, [this] { OnBookMapTimer(); }) {
  a_Data.Asset().PriceBook().AddBookSubscriber(this);  // which keeps the book up to date
}

TBookMapDataSerie::~TBookMapDataSerie() {
  if (m_bSubscribed) m_Data.Asset().PriceBook().RemoveBookSubscriber(this);
}

void TBookMapDataSerie::Release() {
  // The exchange lets a repeated call pass without a second removal; Unrelease does the same for
  // adding.
  if (std::exchange(m_bSubscribed, false)) m_Data.Asset().PriceBook().RemoveBookSubscriber(this);
  m_tmrBookMap.SetEnabled(false);
  TCustomDataSerie::Release();
}

void TBookMapDataSerie::Unrelease() {
  if (!std::exchange(m_bSubscribed, true)) m_Data.Asset().PriceBook().AddBookSubscriber(this);
  m_tmrBookMap.SetEnabled(true);
  TCustomDataSerie::Unrelease();
}

uint8_t TBookMapDataSerie::HeatLevel(int64_t nQuantity, int64_t nUnit) {
  constexpr uint8_t kHeats[] = {20, 20, 40, 70, 90, 120, 150, 180, 210, 255};
  if (nQuantity <= 0) return 0;
  // BookColumn passes a tenth of the largest quantity as the unit. With a maximum of 1,000 it is
  // 100: 350 / 100 = 3 gives 70, and 1,000 / 100 = 10 is capped at 9 and gives 255. A maximum
  // below 10 makes the unit 0, and then a positive quantity gives 255.
  return kHeats[nUnit > 0 ? std::min<int64_t>(nQuantity / nUnit, 9) : 9];
}

// As the book is now.
BMCotacao TBookMapDataSerie::BookColumn() const {
  const TPriceBook& book = m_Data.Asset().PriceBook();
  const TinyBookAggregatedData& best = m_Data.Asset().GetQuote().TinyBook();
  const double margin = m_sPriceIncrement * m_DataSerieID.Offset;
  // Open, close and totals are left for AddTrade. A level the book does not fill keeps the
  // column's defaults.
  BMCotacao column;
  column.sBuyPrice = best.dBuyPrice;
  column.sSellPrice = best.dSellPrice;
  column.dMax = column.sSellPrice + margin;
  column.dMin = column.sBuyPrice - margin;
  const int64_t unit = book.GetMaxBMQtd() / 10;
  for (size_t level = 0; level < column.arBuyHeat.size(); ++level) {
    const auto position = static_cast<int32_t>(level);
    if (const auto group = book.GetBuyGroupData(position)) {
      column.arBuyPrice[level] = group->dPrice;
      column.arBuyHeat[level] = HeatLevel(group->nQtd, unit);
    }
    if (const auto group = book.GetSellGroupData(position)) {
      column.arSellPrice[level] = group->dPrice;
      column.arSellHeat[level] = HeatLevel(group->nQtd, unit);
    }
  }
  return column;
}

// Nobody knows the book of that time.
void TBookMapDataSerie::ShowAround(BMCotacao& column, double dPrice) const {
  const double margin = m_sPriceIncrement * m_DataSerieID.Offset;
  column.dClose = dPrice;
  column.dMax = dPrice + margin;
  column.dMin = dPrice - margin;
  column.sBuyPrice = dPrice - m_sPriceIncrement;
  column.sSellPrice = dPrice + m_sPriceIncrement;
}

bool TBookMapDataSerie::IsBehindLast(TDateTime date) const {
  // A column covers its own 50 ms: with the last one at 10:00:00.000, a trade at .049 still
  // belongs to it and one at .050 needs a new one.
  return m_DataSerie->Count() == 0 ||
         CompareDateTimeMs(date, AddMillisecondsTo(LastQuoteID().dtDate, kColumn)) >= 0;
}

// One for each 50 ms behind the last one. Nights and weekends are left out.
void TBookMapDataSerie::AddColumns(BMCotacao column, TDateTime until) {
  const TDateTime last = LastQuoteID().dtDate;
  // An empty series, or a gap of more than ten minutes, gets a single column at the end time.
  // Otherwise the gap is filled: last .000 and until .170 give .050, .100 and .150, and a trade at
  // .170 then goes into .150.
  const bool goesOn = m_DataSerie->Count() > 0 && AbsMillisecondsBetween(last, until) <= kHistory;
  const int64_t end = DateTimeToUnixMs(until);  // always a date
  for (int64_t next = goesOn ? DateTimeToUnixMs(last) + kColumn : end; next <= end; next += kColumn) {
    column.dtDate = UnixMsToDateTime(next);
    m_DataSerie->Add(&column);
  }
}

void TBookMapDataSerie::AddTrade(BMCotacao& column, const IntraSignal& trade) {
  QuoteRec totals;  // counts the trade as every candle does
  AddTradeToCandle(totals, trade);
  // A column can exist before its first trade, from the timer or as filling, so the open is set
  // only now.
  if (column.nNegocios == 0) column.dOpen = trade.dPrice;
  column.dClose = trade.dPrice;
  column.sVolume += totals.sVolume;
  column.sAgrVolBuy += totals.sAgrVolBuy;
  column.sAgrVolSell += totals.sAgrVolSell;
  column.nQtd = AddWrapping(column.nQtd, totals.nQtd);
  column.nAgrQtdBuy = AddWrapping(column.nAgrQtdBuy, totals.nAgrQtdBuy);
  column.nAgrQtdSell = AddWrapping(column.nAgrQtdSell, totals.nAgrQtdSell);
  column.nNegocios += totals.nNegocios;
  column.nAgrNegBuy += totals.nAgrNegBuy;
  column.nAgrNegSell += totals.nAgrNegSell;
  m_DataSerie->PutItem(m_DataSerie->Count() - 1, &column);
}

int32_t TBookMapDataSerie::CreateSerieValuesAddTrade(int32_t nBaseIndex) {
  const IntraSignal trade = BaseSerie()->RequireItem<IntraSignal>(nBaseIndex);
  // Taken before columns are added: the old last column is the first one that may change.
  const int32_t last = m_DataSerie->Count() - 1;
  if (IsBehindLast(trade.dtDate)) {
    BMCotacao column = BookColumn();
    column.dOpen = column.dClose = trade.dPrice;
    AddColumns(column, trade.dtDate);
  }
  BMCotacao column = m_DataSerie->RequireItem<BMCotacao>(m_DataSerie->Count() - 1);
  AddTrade(column, trade);
  m_qidLastAdded = {trade.dtDate, trade.nTradeNumber};
  return std::max(last, 0);
}

// Columns stay as they were seen: what changed before the last trade is not shown.
int32_t TBookMapDataSerie::AddNewTrades() {
  int32_t index = -1, changed = -1;
  BaseSerie()->Find(m_qidLastAdded.dtDate, m_qidLastAdded.nQuoteNumber, index);
  // Starts behind the last counted trade, so that one is not counted twice. Without new trades the
  // result is -1.
  while (++index < BaseSerie()->Count()) {
    const int32_t column = CreateSerieValuesAddTrade(index);
    if (changed < 0) changed = column;
  }
  return changed;
}

// Of the last ten minutes; behind the end when there is none.
int32_t TBookMapDataSerie::FirstTradeToShow() const {
  int32_t index = -1;
  BaseSerie()->Find(AddMillisecondsTo(GetSynchronizedNow(IsReplay()), -kHistory), 0, index);
  return index + 1;
}

void TBookMapDataSerie::AddTrades(int32_t nFirst, int32_t nEnd) {
  BMCotacao empty;  // shows the price before
  for (int32_t index = nFirst; index < nEnd; ++index) {
    const IntraSignal trade = BaseSerie()->RequireItem<IntraSignal>(index);
    if (index == nFirst) ShowAround(empty, trade.dPrice);
    // Columns in a gap show the price of the trade before, since empty moves on only at the end of
    // the loop.
    if (IsBehindLast(trade.dtDate)) AddColumns(empty, trade.dtDate);
    BMCotacao column = m_DataSerie->RequireItem<BMCotacao>(m_DataSerie->Count() - 1);
    ShowAround(column, trade.dPrice);
    AddTrade(column, trade);
    ShowAround(empty, trade.dPrice);
    NotificaStep(index - nFirst, nEnd);
  }
}

int32_t TBookMapDataSerie::CreateSerieValuesFrom(int32_t nBaseIndex) {
  constexpr int64_t kEmptyStart = 240'000;
  const int32_t count = BaseSerie() ? BaseSerie()->Count() : 0;
  if (count == 0) return -1;
  const int32_t first = nBaseIndex == 0 ? FirstTradeToShow() : nBaseIndex;
  if (first >= count) {  // a quiet market
    const TDateTime now = GetSynchronizedNow(IsReplay());
    BMCotacao empty;
    ShowAround(empty, BaseSerie()->RequireItem<IntraSignal>(count - 1).dPrice);
    // On a cleared series this adds just one column, four minutes back. The next call fills the
    // 240,000 ms up to now with 4,800 more, all around the last price.
    AddColumns(empty, AddMillisecondsTo(now, -kEmptyStart));
    AddColumns(empty, now);
  }
  AddTrades(first, count);
  // AddTrades does not move this mark, so it is set here for AddNewTrades to go on from.
  m_qidLastAdded = BaseSerie()->LastQuoteID();
  return 0;
}

void TBookMapDataSerie::CreateSerieValues() {
  m_DataSerie->Clear();
  CreateSerieValuesFrom(0);
  m_qidLastTrade = m_qidLastAdded;  // a history may still come
  m_bUpdating = false;
  m_tmrBookMap.SetEnabled(true);
  NotificaProgress(100);
  NotificaNewData(0, TUpdateType::Full);
}

// What was seen stays. Trades from before it, which came with a history, get columns in front.
int32_t TBookMapDataSerie::RecreateFromBaseIndex(int32_t) {
  const TDateTime start = FirstQuoteID().dtDate;
  int32_t end = -1;
  // Whether or not a trade matches, end becomes the first trade that is not before the first
  // column.
  if (!BaseSerie()->Find(start, 0, end)) ++end;
  // AddTrades writes to m_DataSerie, so an empty series takes its place while the front is built.
  const auto seen = std::exchange(m_DataSerie, std::make_shared<TPageDataSerie>(m_DataSerieID));
  AddTrades(FirstTradeToShow(), end);
  if (m_DataSerie->Count() > 0) {
    BMCotacao empty;
    ShowAround(empty, m_DataSerie->RequireItem<BMCotacao>(m_DataSerie->Count() - 1).dClose);
    // Stops 1 ms before the first seen column, so the dates stay in order once the two are joined.
    AddColumns(empty, AddMillisecondsTo(start, -1));
    seen->InsertBeforeFirst(*m_DataSerie);
  }
  m_DataSerie = seen;
  AddNewTrades();
  return 0;
}

void TBookMapDataSerie::OnBookMapTimer() {
  using enum TTickerState;
  const TTickerState state = m_Data.Asset().GetQuote().TickerState();
  const int32_t count = m_DataSerie->Count();
  const bool isTrading =
      state == tsOpened || state == tsAuctioned || state == tsPreOpening || state == tsAfterMarket;
  // Without trading no columns are added, and an empty series waits for something else to start
  // it.
  if (!m_BaseDataSerie || count == 0 || !isTrading) return;
  const TDateTime now = GetSynchronizedNow(IsReplay());
  if (!IsBehindLast(now)) return;
  AddColumns(BookColumn(), now);
  // The count is from before the new columns, so the change is announced from the old last one.
  NotificaNewData(count - 1, TUpdateType::Nothing);
}

}  // namespace kestro
