#include "series/CustomPriceSGDBU.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "KestroDLL.h"
#include "assets/AssetU.h"
#include "calc/IDataManager.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "dataload/IDataLoader.h"
#include "logging/LogU.h"
#include "records/KestroAPIPersistent.h"
#include "reference/CustomAfterDateManagerU.h"
#include "reference/ExchangeManagerU.h"
#include "reference/QuorvUtils.h"
#include "series/DataSerieUtilsU.h"

namespace kestro {
namespace {

constexpr int32_t kSnap = 5;  // so many items behind the window are shown, too
constexpr int32_t kMaxCandles = 100'000;

TDataSerieIdentifier Normalized(TDataSerieLevel level, int32_t offset, int32_t factor) {
  TDataSerieIdentifier id{{}, level, offset, factor};
  NormalizeSerieParams(id);
  return id;
}

}  // namespace

TCustomPriceSGDB::TCustomPriceSGDB(TAsset& asset, TCustomAfterDateManager& a_AfterDateManager,
                                   TDataSerieLevel Level, int32_t Offset, int32_t Factor,
                                   uint32_t RequestPriority)
    : TCustomSGDB(asset.GetAssetID(), a_AfterDateManager), m_Asset(asset), m_Dados(asset.Data()) {
  if (!m_Dados) throw std::logic_error("The asset has no series");
  SetRequestPriority(RequestPriority);
  const TDataSerieIdentifier id = Normalized(Level, Offset, Factor);
  m_RegID = m_Dados->Registrate(Level, id.Offset, id.Factor, this);
  ShowEnd();
}

TCustomPriceSGDB::~TCustomPriceSGDB() {
  SetIndex(std::nullopt);
  m_Dados->Unreg(m_RegID);
}

// ---- Values

TSerieValues TCustomPriceSGDB::GetValues(int32_t nPos) const {
  const TDataSerieIdentifier id = DataSerieID();
  TSerieValues values = m_Dados->GetValues(nPos, m_RegID, IsIntradayLevel(id.Level) || id.IsDailySerie());
  if (!m_Index) return values;
  const double quantity =
      static_cast<double>(values.nQtd) * m_Asset.QtdIncrement() * m_Asset.ContractMultiplier();
  ApplyIndexing(values, quantity, IndexingAt(values.QuoteID()));
  return values;
}

TPriceIndexing TCustomPriceSGDB::IndexingAt(const TQuoteIdentifier& id) const {
  const TAssetIndexer& indexer = m_Index->Indexer;
  TAsset& asset = *m_Index->pAsset;
  int32_t position = 0;
  asset.Data()->IndexOf(m_Index->nRegID, id, position);
  const double index = asset.Data()->GetValues(position, m_Index->nRegID, true).dClose;
  const bool isCurrency = IsOfSegment(asset, "Currencies") && asset.Ticker() != kDollarTicker;
  return {indexer, index * indexer.nIndexerMultiplier, isCurrency ? asset.Quote().GetClose() : 1};
}

void TCustomPriceSGDB::SetIndex(const std::optional<TAssetIndexer>& indexer) {
  if (!m_Index && !indexer) return;
  if (m_Index) m_Index->pAsset->Data()->Unreg(m_Index->nRegID);
  m_Index.reset();
  if (!indexer) return;
  IDataLoader* const loader = g_DataLoader;
  TAsset* const asset =
      loader ? loader->GetAsset(indexer->IndexedAsset, "TCustomPriceSGDB.SetIndex") : nullptr;
  if (!asset || !asset->Data() || IsOfSegment(*asset, "Inflation") || IsOfSegment(*asset, "Interest")) return;
  const TDataSerieIdentifier id = DataSerieID();
  const bool isSameSerie = asset->Ticker() == kDollarTicker || IsDayOrLongerLevel(id.Level);
  const int32_t registration = isSameSerie ? asset->Data()->Registrate(id.Level, id.Offset, id.Factor, this)
                                           : asset->Data()->Registrate(TDataSerieLevel::Day, 1, 1, this);
  m_Index = TIndex{*indexer, asset, registration};
  NotificaPaperBefore();
  ShowEnd();
  NotificaNewData(0, TUpdateType::Nothing);
  NotifyRangeAndData(RangeChangeType::rcUserChange);
  NotificaPaperAfter();
}

bool TCustomPriceSGDB::GetValue(double& a_sValue) {
  a_sValue = Close();
  return true;
}

int32_t TCustomPriceSGDB::FloatDigits() const {
  constexpr int32_t kRatio = 4;
  return m_Index && m_Index->Indexer.itIndexingType == TIndexingType::itDivision ? kRatio
                                                                                 : m_Asset.DisplayDigits();
}

std::string TCustomPriceSGDB::GetName() const {
  return GetPriceSerieName(m_Asset, DataSerieID().Level, m_Index ? m_Index->pAsset : nullptr);
}

// ---- The window

int32_t TCustomPriceSGDB::DefaultRange() const {
  constexpr int32_t kBookMap = 700;
  return std::min(DataSerieID().Level == TDataSerieLevel::BookMap ? kBookMap : m_nRange, Size());
}

void TCustomPriceSGDB::ShowEnd() {
  m_nRange = DefaultRange();
  m_nFirst = std::max(Size() - m_nRange, 0);
  m_qidUserID = TQuoteIdentifier::Empty();
  First();
  UpdateExtremes();
}

// At the end the window goes on with the series.
void TCustomPriceSGDB::StoreUserAnchor() {
  const bool isAtEnd = m_nFirst >= Size() - m_nRange;
  m_qidUserID = isAtEnd ? TQuoteIdentifier::Empty() : GetBasicQuoteID(m_nFirst);
}

void TCustomPriceSGDB::SetRange(int32_t Value) {
  constexpr int32_t kFewestOfMap = 2, kMostOfMap = 5'000;
  const int32_t oldRange = m_nRange, oldFirst = m_nFirst, count = Size();
  if (DataSerieID().Level == TDataSerieLevel::BookMap) Value = std::clamp(Value, kFewestOfMap, kMostOfMap);
  m_nRange = std::min(std::max(Value, 1), count);
  if (oldRange != 0) m_nFirst = std::max(oldFirst + oldRange - m_nRange, 0);  // the right edge stays
  const int32_t behind = count - m_nFirst - m_nRange;
  if (behind <= kSnap) m_nFirst = std::max(count - m_nRange, 0);
  StoreUserAnchor();
  UpdateExtremes();
  NotifyRangeAndData(RangeChangeType::rcUserChange);
  if (m_nFirst == 0 && oldFirst != 0) RequestSerieFurther();
}

void TCustomPriceSGDB::SetFirstIndex(int32_t Value) {
  const int32_t old = m_nFirst;
  m_nFirst = std::clamp(Value, 0, std::max(Size() - m_nRange, 0));
  if (m_nFirst == old) return;
  StoreUserAnchor();
  UpdateExtremes();
  if (DataSerieID().Level == TDataSerieLevel::BookMap) NotifyRangeAndData(RangeChangeType::rcUserChange);
  NotificaDataChange(true);
  if (m_nFirst == 0) RequestSerieFurther();
}

// Of a wide window only as many items as a screen has columns.
void TCustomPriceSGDB::UpdateExtremes() {
  constexpr int32_t kColumns = 2'000;
  m_sMaxPrice = m_sMinPrice = m_dMaxVolume = m_dMaxQuantidade = 0;
  m_nMaxPriceIndex = m_nMinPriceIndex = m_nFirst;
  if (m_nRange == 0 || !CalcMaxMin()) return;
  const int32_t step = (m_nRange + kColumns - 1) / kColumns, end = std::min(m_nFirst + m_nRange, Size());
  for (int32_t index = m_nFirst; index < end; index += step) {
    const TSerieValues values = GetValues(index);
    if (index == m_nFirst || values.dMax > m_sMaxPrice) {
      m_sMaxPrice = values.dMax;
      m_nMaxPriceIndex = index;
    }
    if (index == m_nFirst || values.dMin < m_sMinPrice) {
      m_sMinPrice = values.dMin;
      m_nMinPriceIndex = index;
    }
    m_dMaxVolume = std::max(m_dMaxVolume, values.sVolume);
    m_dMaxQuantidade = std::max(m_dMaxQuantidade, static_cast<double>(values.nQtd));
  }
}

void TCustomPriceSGDB::NotifyRangeAndData(RangeChangeType type) {
  NotificaRange(type);
  NotificaDataChange(true);
}

void TCustomPriceSGDB::SetLevelOffset(TDataSerieLevel Level, int32_t Offset, int32_t Factor) {
  const TDataSerieIdentifier id = Normalized(Level, Offset, Factor);
  m_dctStrategyCalcs.Clear();
  m_qidBeforeRequest = TQuoteIdentifier::Empty();
  m_Dados->Reset(Level, id.Offset, id.Factor, m_RegID, this);
  if (m_Index) SetIndex(TAssetIndexer(m_Index->Indexer));
  ShowEnd();
  NotificaNewData(0, TUpdateType::Nothing);
  NotifyRangeAndData(RangeChangeType::rcIntervalChange);
}

// ---- What the asset's data tells

void TCustomPriceSGDB::RefreshData(bool bToEnd, int32_t nFirstChanged, uint8_t nKind) {
  const int32_t oldRange = m_nRange, count = Size();
  const auto goTo = [&](const TQuoteIdentifier& id) { IndexOf(id, m_nFirst); };
  if (m_nFirst == 0 && count == m_nRange + 1 && count <= 10) {  // a short series is shown whole
    m_nRange = count;
  } else if (m_qidBeforeRequest.dtDate != kNoQuoteDate) {  // older items came in front of the window
    goTo(std::exchange(m_qidBeforeRequest, TQuoteIdentifier::Empty()));
  } else if (m_qidUserID.dtDate != kNoQuoteDate && m_qidUserID.dtDate != 0) {
    goTo(m_qidUserID);
  } else if (bToEnd || m_nFirst + m_nRange + kSnap >= nFirstChanged) {
    m_nFirst = count - m_nRange;
  }
  m_nFirst = std::max(m_nFirst, 0);
  m_nRange = std::min(m_nRange, count);
  First();
  UpdateExtremes();
  NotificaNewData(std::min(nFirstChanged, std::max(count - 1, 0)), TUpdateType{nKind});
  if (m_nRange == oldRange) return NotificaDataChange(bToEnd);
  NotifyRangeAndData(RangeChangeType::rcNone);
}

void TCustomPriceSGDB::RefreshData() {
  m_lstBeforeRefreshData.Notify({.strWhere = "TCustomPriceSGDB.NotifyBeforeRefreshData: "},
                                [&](ISGDBBeforeRefreshData& each) { each.BeforeRefreshData(*this); });
  RefreshData(false, 0, static_cast<uint8_t>(TUpdateType::Nothing));
}

void TCustomPriceSGDB::RefreshProgress() {
  m_nLoadingProgress = m_Dados->GetLoadingProgress(m_RegID);
  NotificaLoadingProgress();
}

void TCustomPriceSGDB::RefreshConsistency(bool bConsistent) {
  if (std::exchange(m_bConsistent, bConsistent) != bConsistent) NotificaDataConsistent();
}

// ---- Older items

void TCustomPriceSGDB::SetMaxCandles(int32_t Value) { m_nMaxCandles = std::min(Value, kMaxCandles); }

// BX_OK when there may be more.
int32_t TCustomPriceSGDB::WhyNotFurther() const {
  const TDataSerieIdentifier id = DataSerieID();
  if (id.Level == TDataSerieLevel::PriceAction) return BX_SERIE_NO_MORE_HISTORY;
  if (Size() == 0) return BX_SERIE_NO_DATA;
  if (m_Dados->GetMaxCandle(m_RegID)) return -1;
  const TNewTickerInfo& info = m_Asset.Info();
  const TDateTime first = GetBasicQuoteID(0).dtDate;
  if (first <= (IsDayOrLongerLevel(id.Level) ? info.dtFirstDaily : info.dtFirstTrade))
    return BX_SERIE_NO_MORE_HISTORY;
  if (id.IsTradeSerie()) {
    const TDateTime start =
        m_AfterDateManager.GetStartDateForTrades(m_AssetID, GetSynchronizedNow(m_Asset.IsReplay()));
    return m_Asset.GetMarketSession(first).dtStart > start ? BX_OK : BX_SERIE_MAX_COUNT;
  }
  return id.Level != TDataSerieLevel::BookMap && Size() < m_nMaxCandles ? BX_OK : BX_SERIE_MAX_COUNT;
}

bool TCustomPriceSGDB::RequestSerieFurther() {
  if (const int32_t reason = WhyNotFurther(); reason != BX_OK) {
    m_nLastAPIResult = reason;
    return false;
  }
  m_qidBeforeRequest = GetBasicQuoteID(0);
  TQuoteIdentifier start;
  if (DataSerieID().IsTradeSerie()) {
    const TDateTime day = DatePartOf(m_qidBeforeRequest.dtDate);
    start = TQuoteIdentifier::FromDate(IncWorkingDays(m_AssetID.nBolsa, day, -1));
  }
  return RequestSerieValues(start, m_qidBeforeRequest);
}

bool TCustomPriceSGDB::RefuseRequest(std::string_view strError) {
  m_nLastAPIResult = BX_INVALID_ARGS;
  TKestroAPIPersistent::SetLastMarketDataError(strError);
  return false;
}

bool TCustomPriceSGDB::RequestSerieValues(const TQuoteIdentifier& a_qidStart,
                                          const TQuoteIdentifier& a_qidEnd) {
  if (a_qidStart.dtDate == kNoQuoteDate) return RefuseRequest("Start is invalid");
  if (a_qidEnd.dtDate == kNoQuoteDate) return RefuseRequest("End is invalid");
  const bool isOpen = IsEmptyDate(a_qidStart.dtDate);
  if (isOpen && IsEmptyDate(a_qidEnd.dtDate)) return RefuseRequest("Start and End are zero");
  if (!isOpen && Size() > 0 && CompareDateTimeMs(a_qidStart.dtDate, GetBasicQuoteID(0).dtDate) >= 0)
    return RefuseRequest("Start is greater or equal to the first quote of the serie");
  m_Dados->ResetProgress(m_RegID);
  const TDataSerieIdentifier id = DataSerieID();
  if (IDataManager* const dataManager = g_DataManager)
    dataManager->RequestDataSerie(id, a_qidStart, a_qidEnd, RequestPriority(), CurrentFrequency());
  LogKestro(fmt::format("TCustomPriceSGDB.RequestSerieValues: {} | Start={} End={}", id.ToString(),
                        a_qidStart.ToString(), a_qidEnd.ToString()));
  return true;
}

}  // namespace kestro
