/*
 * Serves the items of a price series and, when an indexer is set, restates them in terms of
 * another asset. The indexer is a second cursor that GetValues moves to the time of each item it
 * reads, while its present worth is kept apart in m_sIndexMultiply. Construction takes the series
 * first, then the indexer, then places the window, since each step reads what the one before has
 * set. When the asset goes, ReleaseSerie clears both pointers, and the readers here fall back to
 * empty or neutral values.
 */
#include "indicators/CustomCalcPriceSGDBU.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "calc/CalcAdjustAssetU.h"
#include "calc/CalcDaemonU.h"
#include "core/KestroDateUtils.h"
#include "core/TranslatorU.h"
#include "indicators/PercentAcumCalcU.h"
#include "reference/CustomAfterDateManagerU.h"
#include "reference/WorkingDaysU.h"
#include "series/CalcDataU.h"
#include "series/DataSerieUtilsU.h"

// Items and indexers. The window and requests for history are in CustomCalcPriceWindowU.cpp.
namespace kestro {
namespace {

// As the user wants to see it. Unchanged for an asset without corporate events.
template <class T>
T Adjusted(TCalcAdjustAsset* adjusts, T (TCalcAdjustAsset::*adjust)(T, TDateTime, bool), T value,
           TDateTime date) {
  return adjusts ? (adjusts->*adjust)(value, date, false) : value;
}

}  // namespace

TCustomCalcPriceSGDB::TCustomCalcPriceSGDB(TCalcData& a_Data, const TIntervalTicker& a_Interval,
                                           const std::optional<TAssetIndexer>& a_AssetIndexer,
                                           TDateTime a_dtFirst, TDateTime a_dtLast)
    : TCustomCalcSGDB(a_Data.Asset().GetAssetID(), a_Data.AfterDateManager()),
      m_Dados(&a_Data),
      m_AssetIndexer(a_AssetIndexer) {
  TakeSerie(a_Interval, a_dtFirst, a_dtLast);
  if (a_AssetIndexer) SetIndex(*a_AssetIndexer);
  // A limit of 0 always puts the window at the end of the series.
  FollowEnd(0);
}

TCustomCalcPriceSGDB::~TCustomCalcPriceSGDB() { LeaveSerie(); }

// IsFor and SetInterval compare intervals in this form, so two ways to write the same interval
// count as equal. The asset is left empty because just the level, offset and factor are taken
// back.
TIntervalTicker TCustomCalcPriceSGDB::Normalized(const TIntervalTicker& interval) {
  TDataSerieIdentifier id{{}, interval.Interval, interval.nOffset, interval.nFactor};
  NormalizeSerieParams(id);
  return {id.Level, id.Offset, id.Factor};
}

void TCustomCalcPriceSGDB::TakeSerie(const TIntervalTicker& a_Interval, TDateTime a_dtFirst,
                                     TDateTime a_dtLast) {
  // The interval must be set before Registrate, and m_DataSerie must be null by then:
  // DataSerieID() builds the identifier from m_Interval when there is no series, but would name
  // the old series if one were still held.
  m_Interval = Normalized(a_Interval);
  m_DataSerie = &m_Dados->Registrate(DataSerieID(), this, a_dtFirst, a_dtLast);
  m_nLoadingProgress = m_DataSerie->LoadingProgress();
}

void TCustomCalcPriceSGDB::LeaveSerie() {
  // The member is cleared before Unreg runs, so whatever is called from there already finds a
  // cursor without a series.
  if (m_DataSerie) m_Dados->Unreg(*std::exchange(m_DataSerie, nullptr), this);
}

// Unlike LeaveSerie this does not unregister. With both pointers null the destructor has nothing
// left to give back, while DataSerieID() still answers from the asset and interval kept here.
void TCustomCalcPriceSGDB::ReleaseSerie() {
  m_DataSerie = nullptr;
  m_Dados = nullptr;
}

void TCustomCalcPriceSGDB::RefreshFrequency() {
  if (m_DataSerie) m_DataSerie->RefreshFrequency();
}

// ---- The series

TDataSerieIdentifier TCustomCalcPriceSGDB::DataSerieID() const {
  return m_DataSerie
             ? m_DataSerie->DataSerieID()
             : TDataSerieIdentifier{m_AssetID, m_Interval.Interval, m_Interval.nOffset, m_Interval.nFactor};
}
int32_t TCustomCalcPriceSGDB::Size() const { return m_DataSerie ? m_DataSerie->Count() : 0; }
int32_t TCustomCalcPriceSGDB::FloatDigits() const { return m_Dados ? m_Dados->Asset().DisplayDigits() : 2; }
double TCustomCalcPriceSGDB::QtdIncrement() const { return m_Dados ? m_Dados->Asset().QtdIncrement() : 1; }

TQuoteIdentifier TCustomCalcPriceSGDB::GetBasicQuoteID(int32_t nPos) const {
  return m_DataSerie ? m_DataSerie->GetQuoteID(nPos) : TQuoteIdentifier();
}
bool TCustomCalcPriceSGDB::IndexOf(const TQuoteIdentifier& QuoteID, int32_t& nIndex) const {
  // Set first, so that a cursor without a series reports -1 and not what the caller had in the
  // variable.
  nIndex = -1;
  return m_DataSerie && m_DataSerie->IndexOf(QuoteID, nIndex);
}

// ---- Items

TSerieValues TCustomCalcPriceSGDB::GetSerieValues(int32_t nPos, bool bAdjusted) const {
  return m_DataSerie ? m_DataSerie->GetValues(nPos, bAdjusted) : TSerieValues();
}

TSerieValues TCustomCalcPriceSGDB::GetValues(int32_t nPos) const {
  TSerieValues values = GetSerieValues(nPos);
  if (!m_Index || !m_Dados) return values;
  // m_AssetIndexer has a value whenever m_Index exists, because SetIndex fills it before it makes
  // the cursor.
  TPriceIndexing indexing{*m_AssetIndexer, 0, m_sIndexMultiply};
  // This moves the indexer's cursor although the method is const. Code that needs it at another
  // item must place it again, as RefreshIndexMultiply does.
  m_Index->GoToQuoteID(values.QuoteID());
  m_Index->GetValue(indexing.dIndex);
  indexing.dIndex *= m_AssetIndexer->nIndexerMultiplier;
  if (m_bPercentIndex) {
    // Percent becomes a factor, so 25 turns into 1.25. The indexer's multiplier has to be applied
    // before this, to the rate and not to the factor.
    indexing.dIndex = indexing.dIndex / 100 + 1;
    indexing.dNow = indexing.dNow / 100 + 1;
  }
  const TCalcAsset& asset = m_Dados->Asset();
  // The volume is copied before ApplyIndexing changes it, as interest futures are worked out from
  // the original below.
  const double quantity = QuantidadeExtended(nPos) * asset.ContractMultiplier(), volume = values.sVolume;
  ApplyIndexing(values, quantity, indexing);
  // The quantity is a divisor further down, so an item without trades ends here.
  if (quantity == 0 || !IsDI1Ticker(m_AssetID.strTicker)) return values;
  // The prices of interest futures stand for rates, and a rate is what the indexer applies to.
  const uint8_t exchange = m_AssetID.nBolsa;
  const TDateTime maturity = asset.Info().dtMaturity, date = values.dtDate;
  // Volume over quantity is the average price: 900000 over 10 gives 90000. That price becomes a
  // rate, the indexer is applied, and the way back to a price is multiplied by the same quantity.
  const double rate = indexing(DI1PriceToRate(exchange, volume / quantity, maturity, date));
  values.sVolume = DI1RateToPrice(exchange, rate, maturity, date) * quantity;
  // A NaN would spread into every sum that takes in this volume.
  if (std::isnan(values.sVolume)) values.sVolume = 0;
  return values;
}

double TCustomCalcPriceSGDB::QuantidadeExtended(int32_t nPos) const {
  // Reads the quantity unadjusted and adjusts it here as a double, since the integer nQtd could
  // not hold a result such as 2.5. For series that are not adjusted when read, a null adjuster
  // leaves it as it is.
  const TSerieValues values = GetSerieValues(nPos, false);
  const auto quantity = static_cast<double>(values.nQtd);
  return Adjusted(IsAdjustedWhenRead(DataSerieID()) ? AdjustAsset() : nullptr,
                  &TCalcAdjustAsset::AjustaQuantidadeDouble, quantity, values.dtDate);
}

// This override must stay: the base version asks GetIndicatorValues, which here asks GetValue, and
// the two would call each other without end.
bool TCustomCalcPriceSGDB::GetValue(double& a_sValue) {
  a_sValue = Values().dClose;
  return HasItem(m_nIndex);
}
bool TCustomCalcPriceSGDB::GetIndicatorValues(TDoubleArray& a_arValues) {
  double close = 0;
  const bool found = GetValue(close);
  // The flag serves as the count, so the array gets one close or becomes empty. That keeps the
  // rule of the base class that true comes with at least one line.
  a_arValues.assign(found, close);
  return found;
}

double TCustomCalcPriceSGDB::Mean() const {
  // Read once, because with an indexer each call of Values() goes through the whole conversion.
  // Prices of 10, 12, 8 and 11 give 10.25.
  const TSerieValues item = Values();
  return (item.dOpen + item.dMax + item.dMin + item.dClose) / 4;
}
double TCustomCalcPriceSGDB::QtdBuyConverted() const {
  // Taken from the series itself, so the indexer has no part in it. A count of 300 at an increment
  // of 0.01 is 3.
  return static_cast<double>(GetSerieValues(m_nIndex).nAgrQtdBuy) * QtdIncrement();
}
double TCustomCalcPriceSGDB::QtdSellConverted() const {
  return static_cast<double>(GetSerieValues(m_nIndex).nAgrQtdSell) * QtdIncrement();
}

TQuoteIdentifier TCustomCalcPriceSGDB::LastTrade() const {
  return m_DataSerie ? m_DataSerie->LastTrade() : TQuoteIdentifier();
}
bool TCustomCalcPriceSGDB::HasData() const { return m_DataSerie && m_DataSerie->HasData(); }

bool TCustomCalcPriceSGDB::DateChanged() const {
  // The first item has none before it to compare with and gives false.
  return m_nIndex >= 1 && !SameWholeDay(Date(), GetBasicQuoteID(m_nIndex - 1).dtDate);
}

// ---- Corporate events

TCalcAdjustAsset* TCustomCalcPriceSGDB::AdjustAsset() const {
  return m_Dados ? m_Dados->AdjustAsset() : nullptr;
}
double TCustomCalcPriceSGDB::AjustaDado(double fValue, TDateTime dtData) const {
  return Adjusted(AdjustAsset(), &TCalcAdjustAsset::AjustaPreco, fValue, dtData);
}
double TCustomCalcPriceSGDB::DesajustaDado(double fValue, TDateTime dtData) const {
  return Adjusted(AdjustAsset(), &TCalcAdjustAsset::DesajustaPreco, fValue, dtData);
}
int64_t TCustomCalcPriceSGDB::AjustaQuantidade(int64_t nQtd, TDateTime dtData) const {
  return Adjusted(AdjustAsset(), &TCalcAdjustAsset::AjustaQuantidade, nQtd, dtData);
}
int64_t TCustomCalcPriceSGDB::DesajustaQuantidade(int64_t nQtd, TDateTime dtData) const {
  return Adjusted(AdjustAsset(), &TCalcAdjustAsset::DesajustaQuantidade, nQtd, dtData);
}

// ---- The indexer

void TCustomCalcPriceSGDB::SetIndex(const TAssetIndexer& a_AssetIndexer) {
  if (!m_Dados) return;
  TCalcDataLoader& loader = m_Dados->Daemon().Loader();
  TCalcAsset* const asset = loader.GetAsset(a_AssetIndexer.IndexedAsset);
  // An unknown asset leaves the present indexer in place. If the asset is found but has no data,
  // the old indexer is already gone and prices are shown as they are.
  if (!asset) return;
  m_Index.reset();
  auto* const data = dynamic_cast<TCalcData*>(loader.MakeData(*asset));
  if (!data) return;
  constexpr TIntervalTicker day{TDataSerieLevel::Day, 1, 1};
  m_bPercentIndex = IsOfSegment(*asset, "Inflation") || IsOfSegment(*asset, "Interest");
  m_AssetIndexer = a_AssetIndexer;
  if (m_bPercentIndex) {
    // Rates come by day whatever the interval of the prices, and are read through an accumulating
    // cursor that takes over the daily one.
    m_Index = TPercentAcumCalcSGDB::Create(std::make_shared<TCustomCalcPriceSGDB>(*data, day));
  } else {
    // Prices within the day use the daily dollar. Other indexers, and the dollar for days or
    // longer, share the interval of the prices.
    const bool isDaily = asset->Ticker() == kDollarTicker && !IsDayOrLongerLevel(m_Interval.Interval);
    m_Index = std::make_unique<TCustomCalcPriceSGDB>(*data, isDaily ? day : m_Interval);
  }
  // The observer is declared before m_Index and so is destroyed after it, which keeps this pointer
  // valid for as long as the indexer lives.
  m_Index->AddNotifiable(&m_IndexObserver);
}

void TCustomCalcPriceSGDB::TIndexObserver::OnNewData(TCustomCalcSGDB& Sender, int32_t nIndex,
                                                     TUpdateType kind) {
  if (Owner.Size() == 0) return;
  // If item 5 was deleted, the refresh starts at the time of item 4. If item 1 was, it starts at
  // 0, as a whole refresh.
  if (kind == TUpdateType::Deleted) --nIndex;  // the item before it is the last one at its time now
  if (nIndex <= 0) return Owner.RefreshData(0, kind);
  // The two series have different positions for the same time, so the time is handed over and the
  // owner looks up its own index.
  Owner.RefreshData(Sender.GetBasicQuoteID(nIndex), kind);
}

void TCustomCalcPriceSGDB::RefreshIndexMultiply() {
  // The neutral value comes first, so an early return or an indexer without a rate leaves 1.
  m_sIndexMultiply = 1;
  TCalcData* const data = m_Index ? m_Index->Data() : nullptr;
  if (!data) return;
  const TCalcAsset& asset = data->Asset();
  double rate = 0;
  if (m_bPercentIndex) {
    // GetValues leaves this cursor wherever the last item read needed it, so it is moved on before
    // the present rate is read.
    m_Index->NextAll();
    if (m_Index->GetValue(rate)) m_sIndexMultiply = rate;
  } else if (asset.Ticker() != kDollarTicker && IsOfSegment(asset, "Currencies") && data->DailyCount() > 0) {
    // The last daily close of a currency other than the dollar. The dollar and assets outside that
    // segment keep 1.
    m_sIndexMultiply = data->GetDailyQuote(data->DailyCount() - 1).Quote.dClose;
  }
}

// ---- ILanguageDataSerie

const TCustomAsset* TCustomCalcPriceSGDB::GetCustomAsset() const {
  return m_Dados ? &m_Dados->Asset() : nullptr;
}

// GetUniqueHash builds on this name when first asked and keeps the result, so a name that changes
// later, by a new indexer or the loss of the asset, does not change the hash.
std::string TCustomCalcPriceSGDB::GetName() const {
  if (!m_Dados) return m_AssetID.strTicker;
  const TCalcAsset& asset = m_Dados->Asset();
  if (m_Interval.Interval == TDataSerieLevel::BookMap)
    return TTranslator::Translate("CustomPriceSGDBU", "BookMap") + " - " + asset.Ticker();
  TCalcData* const index = m_Index ? m_Index->Data() : nullptr;
  if (index && m_bPercentIndex) return asset.Info().strDescription + "/" + index->Asset().Ticker();
  return GetPriceSerieName(asset, m_Interval.Interval, index ? &index->Asset() : nullptr);
}

TinyBookAggregatedData TCustomCalcPriceSGDB::GetBestOffers() const {
  return m_Dados ? m_Dados->Asset().GetQuote().TinyBook() : TinyBookAggregatedData();
}

TDateTime TCustomCalcPriceSGDB::IncSessions(TDateTime dtDate, int32_t nCount) const {
  return m_AfterDateManager.IncSessions(m_AssetID.nBolsa, dtDate, nCount, m_AssetID.strTicker);
}
TDateTime TCustomCalcPriceSGDB::DateOfMarket(TDateTime dtDate) const {
  return m_AfterDateManager.DateOfMarket(dtDate, m_AssetID.nBolsa, m_AssetID.strTicker);
}

bool TCustomCalcPriceSGDB::GetBasicItem(int32_t nPos, double& dValue, int32_t nItemIndex) {
  // These values are kept beside the series under keys of their own, so they are looked up before
  // the position is checked against it.
  if (TStrategyCalcs::IsKey(nItemIndex)) return m_dctStrategyCalcs.Get(nPos, dValue, nItemIndex);
  dValue = 0;
  if (!HasItem(nPos)) return false;
  return GetBasicValue(GetValues(nPos), QtdIncrement(), dValue, nItemIndex);
}

void TCustomCalcPriceSGDB::SetBasicItem(int32_t nPos, const SeriesRec& Item, int32_t nItemIndex) {
  // Other keys are ignored: prices cannot be written through this interface.
  if (TStrategyCalcs::IsKey(nItemIndex)) m_dctStrategyCalcs.Set(nPos, Item.dValue, nItemIndex, Size());
}

bool TCustomCalcPriceSGDB::GetNeg(int32_t nPos, int32_t& nValue) const {
  nValue = HasItem(nPos) ? static_cast<int32_t>(GetSerieValues(nPos).nNegocios) : 0;
  return HasItem(nPos);
}

}  // namespace kestro
