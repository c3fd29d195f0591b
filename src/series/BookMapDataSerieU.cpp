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
  return kHeats[nUnit > 0 ? std::min<int64_t>(nQuantity / nUnit, 9) : 9];
}

// As the book is now.
BMCotacao TBookMapDataSerie::BookColumn() const {
  const TPriceBook& book = m_Data.Asset().PriceBook();
  const double margin = m_sPriceIncrement * m_DataSerieID.Offset;
  BMCotacao column;
  column.sBuyPrice = book.GetTopBuyPrice();
  column.sSellPrice = book.GetTopSellPrice();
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
BMCotacao TBookMapDataSerie::PastColumn(double dPrice) const {
  const double margin = m_sPriceIncrement * m_DataSerieID.Offset;
  BMCotacao column;
  column.dMax = dPrice + margin;
  column.dMin = dPrice - margin;
  column.sBuyPrice = dPrice - m_sPriceIncrement;
  column.sSellPrice = dPrice + m_sPriceIncrement;
  return column;
}

// One for each 50 ms behind the last one. Nights and weekends are left out.
void TBookMapDataSerie::AddColumns(BMCotacao column, TDateTime until) {
  const TDateTime last = LastQuoteID().dtDate;
  const bool goesOn = m_DataSerie->Count() > 0 && AbsMillisecondsBetween(last, until) <= kHistory;
  TDateTime next = goesOn ? AddMillisecondsTo(last, kColumn) : until;
  for (; CompareDateTimeMs(next, until) <= 0; next = AddMillisecondsTo(next, kColumn)) {
    column.dtDate = next;
    m_DataSerie->Add(&column);
  }
}

void TBookMapDataSerie::AddTrade(const IntraSignal& trade, const BMCotacao& column) {
  const TDateTime date = trade.dtDate;
  if (m_DataSerie->Count() == 0 ||
      CompareDateTimeMs(date, AddMillisecondsTo(LastQuoteID().dtDate, kColumn)) >= 0)
    AddColumns(column, date);
  BMCotacao last = m_DataSerie->RequireItem<BMCotacao>(m_DataSerie->Count() - 1);
  QuoteRec totals;  // counts the trade as every candle does
  AddTradeToCandle(totals, trade);
  if (last.nNegocios == 0) last.dOpen = trade.dPrice;
  last.dClose = trade.dPrice;
  last.sVolume += totals.sVolume;
  last.sAgrVolBuy += totals.sAgrVolBuy;
  last.sAgrVolSell += totals.sAgrVolSell;
  last.nQtd = AddWrapping(last.nQtd, totals.nQtd);
  last.nAgrQtdBuy = AddWrapping(last.nAgrQtdBuy, totals.nAgrQtdBuy);
  last.nAgrQtdSell = AddWrapping(last.nAgrQtdSell, totals.nAgrQtdSell);
  last.nNegocios += totals.nNegocios;
  last.nAgrNegBuy += totals.nAgrNegBuy;
  last.nAgrNegSell += totals.nAgrNegSell;
  m_DataSerie->PutItem(m_DataSerie->Count() - 1, &last);
}

int32_t TBookMapDataSerie::CreateSerieValuesAddTrade(int32_t nBaseIndex) {
  const int32_t last = m_DataSerie->Count() - 1;
  AddTrade(BaseSerie()->RequireItem<IntraSignal>(nBaseIndex), BookColumn());
  return std::max(last, 0);
}

int32_t TBookMapDataSerie::CreateSerieValuesFrom(int32_t nBaseIndex) {
  constexpr int64_t kEmptyStart = 240'000;
  if (!BaseSerie() || BaseSerie()->Count() == 0) return -1;
  const TDateTime now = GetSynchronizedNow(IsReplay());
  int32_t index = nBaseIndex;
  if (index == 0) {
    BaseSerie()->Find(AddMillisecondsTo(now, -kHistory), 0, index);
    ++index;
  }
  if (index >= BaseSerie()->Count()) {  // a quiet market
    const auto* const last = static_cast<const IntraSignal*>(BaseSerie()->Last());
    const double price = last ? last->dPrice : 0;
    AddColumns(PastColumn(price), AddMillisecondsTo(now, -kEmptyStart));
    AddColumns(PastColumn(price), now);
  }
  for (; index < BaseSerie()->Count(); ++index) {
    const IntraSignal trade = BaseSerie()->RequireItem<IntraSignal>(index);
    AddTrade(trade, PastColumn(trade.dPrice));
  }
  return 0;
}

void TBookMapDataSerie::CreateSerieValues() {
  m_DataSerie->Clear();
  CreateSerieValuesFrom(0);
  m_bUpdating = false;
  m_tmrBookMap.SetEnabled(true);
  NotificaProgress(100);
  NotificaNewData(0, TUpdateType::Full);
}

int32_t TBookMapDataSerie::RecreateFromBaseIndex(int32_t) {
  CreateSerieValues();
  return -1;
}

void TBookMapDataSerie::OnBookMapTimer() {
  using enum TTickerState;
  const TTickerState state = m_Data.Asset().GetQuote().TickerState();
  const int32_t count = m_DataSerie->Count();
  const bool isTrading =
      state == tsOpened || state == tsAuctioned || state == tsPreOpening || state == tsAfterMarket;
  if (!m_BaseDataSerie || count == 0 || !isTrading) return;
  const TDateTime now = GetSynchronizedNow(IsReplay());
  if (CompareDateTimeMs(now, AddMillisecondsTo(LastQuoteID().dtDate, kColumn)) < 0) return;
  AddColumns(BookColumn(), now);
  if (m_DataSerie->Count() > count) NotificaNewData(count - 1, TUpdateType::Nothing);
}

}  // namespace kestro
