/*
 * Keeps a cursor on one asset's price series, with a window of visible items, and can show the
 * prices in terms of another asset. The items stay in TData; the cursor registers there and reads
 * them by position through m_RegID. When TData reports new data, the window's range and first
 * index are settled first, then the extremes, and then the watchers are told, so that they find a
 * finished window. Positions shift when older items come in front, so the place the user chose is
 * kept as a quote identifier and looked up again. An index is a second registration, on the other
 * asset's data.
 */
#include "series/CustomPriceSGDBU.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "KestroDLL.h"
#include "assets/AdjustAssetU.h"
#include "assets/AssetU.h"
#include "calc/IDataManager.h"
#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "dataload/IDataLoader.h"
#include "logging/LogU.h"
#include "records/KestroAPIPersistent.h"
#include "reference/CustomAfterDateManagerU.h"
#include "reference/ExchangeNamesU.h"
#include "reference/QuorvUtils.h"
#include "series/DataSerieUtilsU.h"

namespace kestro {
namespace {

constexpr int32_t kSnap = 5;  // so many items behind the window are shown, too
constexpr int32_t kMaxCandles = 100'000;
constexpr std::string_view kItself = "TCustomPriceSGDB";

// Offset and factor may come out changed, so callers register with those of the result. That way
// m_DataSerieID and the registration name the same series.
TDataSerieIdentifier Normalized(const TAsset& asset, TDataSerieLevel level, int32_t offset, int32_t factor) {
  TDataSerieIdentifier id{asset.GetAssetID(), level, offset, factor};
  NormalizeSerieParams(id);
  return id;
}

// Null when it has no prices against which others can be shown: rates are none.
TAsset* FindIndexAsset(const TAssetIdentifier& AssetID) {
  IDataLoader* const loader = g_DataLoader;
  TAsset* const asset =
      loader ? loader->GetAsset(AssetID, "TCustomPriceSGDB.SetIndex", {.bCreateData = true}) : nullptr;
  // Without a loader, an asset or its data the result is null too, and SetIndex then leaves the
  // prices unindexed.
  if (!asset || !asset->Data()) return nullptr;
  return IsOfSegment(*asset, "Inflation") || IsOfSegment(*asset, "Interest") ? nullptr : asset;
}

}  // namespace

// The series of another asset, in whose terms prices are shown.
class TCustomPriceSGDB::TIndex final : private IPriceSGDB {
 public:
  TIndex(TCustomPriceSGDB& owner, const TAssetIndexer& indexer, TAsset& asset)
      : m_Owner(owner), m_Indexer(indexer), m_Asset(asset) {
    const TDataSerieIdentifier& own = owner.m_DataSerieID;
    // Intraday prices are set against the daily series of the other asset, unless that is the
    // dollar, which is read at the cursor's own level. With 5-minute candles, for example, the
    // dollar is read in 5-minute candles and a share in days. From the day level up, both sides
    // use the same level, offset and factor.
    const bool isSameSerie = asset.Ticker() == kDollarTicker || IsDayOrLongerLevel(own.Level);
    const TDataSerieIdentifier id =
        isSameSerie ? own : TDataSerieIdentifier{asset.GetAssetID(), TDataSerieLevel::Day, 1, 1};
    m_bAdjusted = IsAdjustedWhenRead(id);
    m_RegID = asset.Data()->Registrate(id.Level, id.Offset, id.Factor, this);
  }
  // Uses the asset's data once more, so the indexing asset must outlive this object.
  ~TIndex() { m_Asset.Data()->Unreg(m_RegID); }
  TIndex(const TIndex&) = delete;
  TIndex& operator=(const TIndex&) = delete;

  TAsset& Asset() const { return m_Asset; }
  const TAssetIndexer& Indexer() const { return m_Indexer; }

  // Finds the index item that belongs to the quote identifier and takes its close times the
  // indexer's multiplier: a close of 5.2 and a multiplier of 1000 give 5200. The last member is
  // the currency's own current quote, which doesn't depend on id; for the dollar and for assets
  // other than currencies it is 1.
  TPriceIndexing At(const TQuoteIdentifier& id) const {
    int32_t position = 0;
    m_Asset.Data()->IndexOf(m_RegID, id, position);
    const double index = m_Asset.Data()->GetValues(position, m_RegID, m_bAdjusted).dClose;
    const bool isCurrency = IsOfSegment(m_Asset, "Currencies") && m_Asset.Ticker() != kDollarTicker;
    return {m_Indexer, index * m_Indexer.nIndexerMultiplier, isCurrency ? m_Asset.Quote().GetClose() : 1};
  }

 private:
  uint32_t RequestPriority() const override { return m_Owner.RequestPriority(); }
  TFrequencySerieUpdate GetCurrentFrequency() const override { return CurrentFrequency(); }
  void RefreshData() override { m_Owner.IndexChanged({}); }
  // A position in the index series means nothing in the owner's series, so it is turned into a
  // quote identifier that the owner can look up in its own.
  void RefreshData(bool, int32_t nFirstChanged, uint8_t) override {
    m_Owner.IndexChanged(m_Asset.Data()->GetQuoteID(nFirstChanged, m_RegID));
  }
  // Progress and consistency of the index aren't passed on: those that the owner reports are about
  // its own series.
  void RefreshProgress() override {}
  void RefreshConsistency(bool) override {}

  TCustomPriceSGDB& m_Owner;
  const TAssetIndexer m_Indexer;
  TAsset& m_Asset;
  bool m_bAdjusted;
  int32_t m_RegID;
};

TCustomPriceSGDB::TCustomPriceSGDB(TAsset& asset, TCustomAfterDateManager& a_AfterDateManager,
                                   TDataSerieLevel Level, int32_t Offset, int32_t Factor,
                                   uint32_t RequestPriority)
    : TCustomSGDB(asset.GetAssetID(), a_AfterDateManager),
      m_Asset(asset),
      m_Dados(asset.Data()),
      m_DataSerieID(Normalized(asset, Level, Offset, Factor)) {
  // Checked before the first use of m_Dados. Nothing is registered yet, which matters because the
  // destructor doesn't run when a constructor throws.
  if (!m_Dados) throw std::logic_error("The asset has no series");
  // Comes before the registration, since from then on TData can ask for the priority through
  // IPriceSGDB.
  SetRequestPriority(RequestPriority);
  m_RegID = m_Dados->Registrate(Level, m_DataSerieID.Offset, m_DataSerieID.Factor, this);
  SerieChanged();
}

// The cursor's own registration ends here; m_Index is destroyed after this body and ends the other
// one.
TCustomPriceSGDB::~TCustomPriceSGDB() { m_Dados->Unreg(m_RegID); }

// ---- Values

TSerieValues TCustomPriceSGDB::GetValues(int32_t nPos) const {
  TSerieValues values;
  const bool isRead = CallReported(this, "TCustomPriceSGDB.GetMaxMinInfo ERROR=", [&] {
    values = m_Dados->GetValues(nPos, m_RegID, IsAdjustedWhenRead(m_DataSerieID));
    if (!m_Index) return;
    // The index is looked up by the identifier of the item just read, not by nPos, as the two
    // series needn't have the same number of items.
    const double quantity = QuantidadeExtended(nPos) * m_Asset.ContractMultiplier();
    ApplyIndexing(values, quantity, m_Index->At(values.QuoteID()));
  });
  // If reading fails halfway, values may already hold prices that aren't indexed yet. They are
  // dropped, so that nobody takes them for indexed ones.
  return isRead ? values : TSerieValues();
}

// The stored quantity counts increments: 30 with an increment of 0.01 is 0.3. GetValues multiplies
// this by the contract multiplier as well before it applies the index.
double TCustomPriceSGDB::QuantidadeExtended(int32_t nPos) const {
  const bool isAdjusted = IsAdjustedWhenRead(m_DataSerieID);
  return m_Dados->GetQuantidadeExtended(nPos, m_RegID, isAdjusted) * m_Asset.QtdIncrement();
}

bool TCustomPriceSGDB::GetValue(double& a_sValue) {
  a_sValue = Close();
  return true;
}

// The first item of the series has none before it to compare with, so it doesn't count as a change
// of day.
bool TCustomPriceSGDB::DateChanged() const {
  return m_nIndex >= 1 && !SameWholeDay(Date(), GetBasicQuoteID(m_nIndex - 1).dtDate);
}

// Prices of an asset for which IsRerize holds come back as they are. The two methods for
// quantities below make no such exception.
double TCustomPriceSGDB::DesajustaDado(double fValue, TDateTime dtData) const {
  TAdjustAsset* const adjusts = m_Dados->AdjustAsset();
  return adjusts && !m_Asset.IsRerize() ? adjusts->DesajustaPreco(fValue, dtData) : fValue;
}
int64_t TCustomPriceSGDB::AjustaQuantidade(int64_t nQtd, TDateTime dtData) const {
  TAdjustAsset* const adjusts = m_Dados->AdjustAsset();
  return adjusts ? adjusts->AjustaQuantidade(nQtd, dtData) : nQtd;
}
int64_t TCustomPriceSGDB::DesajustaQuantidade(int64_t nQtd, TDateTime dtData) const {
  TAdjustAsset* const adjusts = m_Dados->AdjustAsset();
  return adjusts ? adjusts->DesajustaQuantidade(nQtd, dtData) : nQtd;
}

// Four digits are for itDivision alone; plain prices and other kinds of indexing keep the digits
// of the asset.
int32_t TCustomPriceSGDB::FloatDigits() const {
  constexpr int32_t kRatio = 4;
  return m_Index && m_Index->Indexer().itIndexingType == TIndexingType::itDivision ? kRatio
                                                                                   : m_Asset.DisplayDigits();
}

// ---- The index

void TCustomPriceSGDB::SetIndex(const std::optional<TAssetIndexer>& indexer) {
  const bool wasIndexed = Indexed();
  // The old index goes first, so an indexer whose asset can't be used ends the indexing instead of
  // keeping the previous one.
  m_Index.reset();
  if (TAsset* const asset = indexer ? FindIndexAsset(indexer->IndexedAsset) : nullptr)
    m_Index = std::make_unique<TIndex>(*this, *indexer, *asset);
  // Nothing has changed when there was no index before and there is none now. Replacing one index
  // by another does go on, since all values differ.
  if (!wasIndexed && !m_Index) return;
  NotificaPaperBefore();
  AnchorToEnd();
  NotificaNewData(0, TUpdateType::Nothing);
  NotifyRangeAndData(RangeChangeType::rcUserChange);
  NotificaPaperAfter();
}

std::optional<TAssetIndexer> TCustomPriceSGDB::AssetIndexer() const {
  return m_Index ? std::optional(m_Index->Indexer()) : std::nullopt;
}

// All prices since then may be others.
void TCustomPriceSGDB::IndexChanged(const TQuoteIdentifier& from) {
  int32_t position = 0;
  IndexOf(from, position);
  UpdateExtremes();
  NotificaNewData(position, TUpdateType::Nothing);
  NotificaDataChange(false);
}

// ---- The window

int32_t TCustomPriceSGDB::QuotesDef() const {
  constexpr int32_t kBookMap = 700;
  // m_nRangeTemp is 0 until SetRange is called, so a new cursor has an empty window, except on a
  // book map, which starts with 700 columns whatever range was set before.
  return m_DataSerieID.Level == TDataSerieLevel::BookMap ? kBookMap : m_nRangeTemp;
}

// Shared by the constructor and SetLevelOffset. It tells nobody about the new window;
// SetLevelOffset does that afterwards.
void TCustomPriceSGDB::SerieChanged() {
  m_nLoadingProgress = m_Dados->GetLoadingProgress(m_RegID);
  m_bConsistent = !Loading();
  ShowDefaultRange();
  AnchorToEnd();
}

// With 200 items wanted and 120 there, the window takes 120 and waits. Each refresh calls this
// again while it waits: at 150 items it takes 150, at 300 it takes 200 and the waiting ends.
void TCustomPriceSGDB::ShowDefaultRange() {
  m_nRange = std::min(QuotesDef(), Size());
  m_bWaiting = m_nRange < QuotesDef();
}

// 1000 items and a range of 100 give 900. The result is never below 0, even if the series has
// become shorter than the range; the clamps that use it as their upper bound rely on that.
int32_t TCustomPriceSGDB::FirstAtEnd() const { return std::max(Size() - m_nRange, 0); }

void TCustomPriceSGDB::AnchorToEnd() {
  m_nFirst = FirstAtEnd();
  // With both anchors empty, FindUserAnchor has no item to return to, and the window can follow
  // the end.
  m_qidUserID = m_qidBeforeRequest = TQuoteIdentifier::Empty();
  First();
  UpdateExtremes();
}

// At the end the window goes on with the series.
void TCustomPriceSGDB::StoreUserAnchor() {
  // An empty anchor stands for the end of the series. Elsewhere the identifier of the first
  // visible item is kept, which still finds it after its position has changed.
  m_qidUserID = m_nFirst >= FirstAtEnd() ? TQuoteIdentifier::Empty() : GetBasicQuoteID(m_nFirst);
  m_qidBeforeRequest = TQuoteIdentifier::Empty();
}

void TCustomPriceSGDB::UpdateUserFirstAndLast() {
  const int32_t behind = m_nFirst + m_nRange;
  m_qidUserFirst = GetBasicQuoteID(m_nFirst);
  // In a series of 500 items, a window of 100 from 200 gets item 300 as its last. From 399 on it
  // is empty, because the item behind the window is then the final one or doesn't exist.
  m_qidUserLast = behind < Size() - 1 ? GetBasicQuoteID(behind) : TQuoteIdentifier::Empty();
}

void TCustomPriceSGDB::SetRange(int32_t Value) {
  constexpr int32_t kFewestOfMap = 2, kMostOfMap = 5'000;
  const int32_t oldRange = m_nRange, oldFirst = m_nFirst, count = Size();
  const bool isBookMap = m_DataSerieID.Level == TDataSerieLevel::BookMap;
  // The wish is kept apart from m_nRange, which the size of the series limits, so that
  // ShowDefaultRange can come back to it when there are more items.
  m_nRangeTemp = isBookMap ? std::clamp(Value, kFewestOfMap, kMostOfMap) : std::max(Value, 1);
  m_nRange = std::min(m_nRangeTemp, count);
  // Here the window waits only for a series without items, whereas ShowDefaultRange waits until
  // the full range is there.
  m_bWaiting = count == 0;
  // A window of 100 from 200 that is widened to 150 begins at 150, and both end before 300. An
  // empty window has no right edge to keep.
  if (oldRange != 0) m_nFirst = std::max(oldFirst + oldRange - m_nRange, 0);  // the right edge stays
  // With 1000 items and a range of 100 the end begins at 900: a first index of 895 snaps to it,
  // 894 stays. This has to precede StoreUserAnchor, which decides by the same position whether the
  // window follows the series.
  if (m_nFirst + kSnap >= FirstAtEnd()) m_nFirst = FirstAtEnd();
  StoreUserAnchor();
  UpdateUserFirstAndLast();
  UpdateExtremes();
  NotifyRangeAndData(RangeChangeType::rcUserChange);
  // Comes last because StoreUserAnchor clears m_qidBeforeRequest, which the request sets. The
  // older value keeps a window that was already at the start from asking again with each change of
  // range.
  if (m_nFirst == 0 && oldFirst != 0) RequestSerieFurther(kItself);
}

void TCustomPriceSGDB::SetFirstIndex(int32_t Value) {
  const int32_t old = m_nFirst;
  m_nFirst = std::clamp(Value, 0, FirstAtEnd());
  // Done even when the window doesn't move, since SetUserFirst and SetUserLast may have put other
  // values there.
  UpdateUserFirstAndLast();
  if (m_nFirst == old) return;
  // Must come before the request below, which sets m_qidBeforeRequest; in the other order that
  // anchor would be lost and the window would not stay on its items when older ones arrive.
  StoreUserAnchor();
  UpdateExtremes();
  if (m_DataSerieID.Level == TDataSerieLevel::BookMap) NotifyRangeAndData(RangeChangeType::rcUserChange);
  NotificaDataChange(true);
  if (m_nFirst == 0) RequestSerieFurther(kItself);
}

void TCustomPriceSGDB::MoveBy(int32_t a_nCount) {
  // The sum is made in 64 bits, so that a very large count ends at a bound instead of overflowing.
  const int64_t first = int64_t{m_nFirst} + a_nCount;
  // No anchor is stored and UserFirst and UserLast stay, which is why FindUserAnchor can move the
  // window back later.
  m_nFirst = static_cast<int32_t>(std::clamp<int64_t>(first, 0, FirstAtEnd()));
  UpdateExtremes();
  NotificaDataChange(true);
}

// Of a wide window only as many items as a screen has columns: always the same ones, wherever it begins.
void TCustomPriceSGDB::UpdateExtremes() {
  constexpr int32_t kColumns = 1'000;
  constexpr int64_t kSlow = 500'000'000;  // ns
  const int64_t start = HighResNowNs();
  m_sMaxPrice = m_sMinPrice = m_dMaxVolume = m_dMaxQuantidade = 0;
  // An index of -1 also means that no price has been taken yet. Starting from the price 0 would be
  // wrong for negative prices: of -3 and -2 the maximum would be 0.
  m_nMaxPriceIndex = m_nMinPriceIndex = -1;
  const int32_t end = std::min(m_nFirst + m_nRange, Size());
  // Leaving here when the window is empty also keeps step below from being 0, by which the loop
  // would divide.
  if (m_nFirst >= end || !CalcMaxMin()) return;
  const auto add = [this](int32_t index) {
    const TSerieValues values = GetValues(index);
    if (m_nMaxPriceIndex < 0 || values.dMax > m_sMaxPrice) {
      m_sMaxPrice = values.dMax;
      m_nMaxPriceIndex = index;
    }
    if (m_nMinPriceIndex < 0 || values.dMin < m_sMinPrice) {
      m_sMinPrice = values.dMin;
      m_nMinPriceIndex = index;
    }
    m_dMaxVolume = std::max(m_dMaxVolume, values.sVolume);
    m_dMaxQuantidade = std::max(m_dMaxQuantidade, static_cast<double>(values.nQtd));
  };
  // The first visible item is read in any case, as it needn't be one of those that the step picks.
  add(m_nFirst);
  const int64_t delay = HighResNowNs() - start;
  // Rounded up: a range of 2500 gives a step of 3, one of up to 1000 reads every item. Starting on
  // a multiple of the step, windows from 1000 and from 1001 both read 999, 1002, 1005 and so on,
  // so the extremes don't flicker while the window moves.
  const int32_t step = (m_nRange + kColumns - 1) / kColumns;
  for (int32_t index = m_nFirst - m_nFirst % step; index < end; index += step) add(index);
  if (const int64_t elapsed = HighResNowNs() - start; elapsed >= kSlow) {
    const int32_t first = m_Index ? m_nFirst : m_nFirst + 1;  // of those after the delay
    LogPerformance(
        fmt::format("TCustomPriceSGDB.CalcMaxMin: {}{} {}: {} Limit: {} Processed: {}{}",
                    m_Index ? "[Indexed] " : "", m_DataSerieID.ToString(), m_Index ? "First" : "Start", first,
                    end, end - first, m_Index ? "" : " Delay Prev Loop: " + MicrosecondsText(delay)),
        elapsed, PerformanceLogType::pltKestro);
  }
}

void TCustomPriceSGDB::NotifyRangeAndData(RangeChangeType type) {
  // Lets watchers that are called in between see through FromRangeChange that the data change
  // belongs to a change of range.
  m_bFromRangeChange = true;
  NotificaRange(type);
  NotificaDataChange(true);
  m_bFromRangeChange = false;
}

void TCustomPriceSGDB::SetLevelOffset(TDataSerieLevel Level, int32_t Offset, int32_t Factor) {
  m_DataSerieID = Normalized(m_Asset, Level, Offset, Factor);
  // The stored calculations belong to positions in the old series.
  m_dctStrategyCalcs.Clear();
  m_Dados->Reset(Level, m_DataSerieID.Offset, m_DataSerieID.Factor, m_RegID, this);
  // Built anew because TIndex chooses its level from m_DataSerieID, which is already the new one.
  // The new object takes its indexer and asset from the old one, which is deleted only on
  // assignment. SerieChanged reads indexed values, so this must come before it.
  if (m_Index) m_Index = std::make_unique<TIndex>(*this, m_Index->Indexer(), m_Index->Asset());
  SerieChanged();
  NotificaNewData(0, TUpdateType::Nothing);
  NotifyRangeAndData(RangeChangeType::rcIntervalChange);
}

// ---- What the asset's data tells

void TCustomPriceSGDB::RefreshData(bool bToEnd, int32_t nFirstChanged, uint8_t nKind) {
  constexpr int64_t kSlow = 1'000'000'000;  // ns
  const int64_t start = HighResNowNs();
  const int32_t oldRange = m_nRange, count = Size();
  if (m_bWaiting) ShowDefaultRange();
  // With 4 of 4 items shown, a fifth makes the range 5 instead of pushing the first item out. From
  // the eleventh on the window moves.
  if (m_nFirst == 0 && count == m_nRange + 1 && count <= 10) {  // a short series is shown whole
    m_nRange = count;
  } else {
    FindUserAnchor(bToEnd, nFirstChanged);
  }
  // The range is cut before the first index, because FirstAtEnd depends on it. This also corrects
  // what FindUserAnchor found with a range that was too long.
  m_nRange = std::min(m_nRange, count);
  m_nFirst = std::clamp(m_nFirst, 0, FirstAtEnd());
  First();
  UpdateExtremes();
  // After the series has shrunk the position may lie behind its end; for an empty series it
  // becomes -1.
  nFirstChanged = std::min(nFirstChanged, count - 1);
  NotificaNewData(nFirstChanged, TUpdateType{nKind});
  if (m_nRange == oldRange) {
    NotificaDataChange(bToEnd);
  } else {
    NotifyRangeAndData(RangeChangeType::rcNone);
  }
  if (const int64_t elapsed = HighResNowNs() - start; elapsed > kSlow) {
    LogPerformance(
        fmt::format("TCustomPriceSGDB.RefreshData: {} | {}/{} | Processed:{} Notifiables:{}",
                    m_DataSerieID.ToString(), nFirstChanged, count, count - nFirstChanged, NotifiableCount()),
        elapsed, PerformanceLogType::pltKestro);
  }
}

// Older items that were asked for come in front of what was the first one.
void TCustomPriceSGDB::FindUserAnchor(bool bToEnd, int32_t nFirstChanged) {
  const bool hasOlder = GetBasicQuoteID(0) < m_qidBeforeRequest;
  // The anchor of a request serves once, when the first item has become older than it. If 200
  // items came in front, the former first one is now at 200 and the window begins there, so the
  // user sees no jump. Until then the user's own anchor counts.
  const TQuoteIdentifier anchor =
      hasOlder ? std::exchange(m_qidBeforeRequest, TQuoteIdentifier::Empty()) : m_qidUserID;
  if (anchor.dtDate != kNoQuoteDate && anchor.dtDate != 0) {
    IndexOf(anchor, m_nFirst);
  } else if (bToEnd || m_nFirst + m_nRange + kSnap >= nFirstChanged) {
    m_nFirst = FirstAtEnd();
  }
}

void TCustomPriceSGDB::RefreshData() {
  constexpr int64_t kSlow = 500'000'000;  // ns
  // These subscribers are called before the window is adapted, so they still see the old range and
  // first index.
  m_lstBeforeRefreshData.Notify(
      {.strWhere = "TCustomPriceSGDB.NotifyBeforeRefreshData: ", .nSlowCall = kSlow},
      [&](ISGDBBeforeRefreshData& each) { each.BeforeRefreshData(*this); });
  m_nRange = std::min(m_nRange, Size());
  // This also brings back a first index that lies behind the end of a shorter series. The user's
  // anchor isn't looked up here.
  if (m_nFirst + kSnap >= FirstAtEnd()) m_nFirst = FirstAtEnd();
  First();
  UpdateExtremes();
  NotificaNewData(0, TUpdateType::Nothing);
  NotifyRangeAndData(RangeChangeType::rcNone);
}

void TCustomPriceSGDB::RefreshProgress() {
  m_nLoadingProgress = m_Dados->GetLoadingProgress(m_RegID);
  NotificaLoadingProgress();
  // A replay may go to another day, which has more.
  const bool isShort = m_nRange < std::min(m_nRangeTemp, Size());
  if (Loading() || !m_Asset.IsReplay() || Size() <= 1 || !isShort) return;
  ShowDefaultRange();
  AnchorToEnd();
  NotifyRangeAndData(RangeChangeType::rcIntervalChange);
}

void TCustomPriceSGDB::RefreshConsistency(bool bConsistent) {
  // Watchers hear of a change only, not of the same state reported again.
  if (std::exchange(m_bConsistent, bConsistent) != bConsistent) NotificaDataConsistent();
}

// ---- Older items

void TCustomPriceSGDB::SetMaxCandles(int32_t Value) { m_nMaxCandles = std::min(Value, kMaxCandles); }

// BX_OK when there may be more.
int32_t TCustomPriceSGDB::WhyNotFurther() const {
  const TDataSerieIdentifier& id = m_DataSerieID;
  if (id.Level == TDataSerieLevel::PriceAction) return BX_SERIE_NO_MORE_HISTORY;
  // Must precede the look at item 0 below.
  if (Size() == 0) return BX_SERIE_NO_DATA;
  if (m_Dados->GetMaxCandle(m_RegID)) return -1;
  const TNewTickerInfo& info = m_Asset.Info();
  const TDateTime first = GetBasicQuoteID(0).dtDate;
  if (first <= (IsDayOrLongerLevel(id.Level) ? info.dtFirstDaily : info.dtFirstTrade))
    return BX_SERIE_NO_MORE_HISTORY;
  // Trade series are limited by date, not by count: there may be more as long as the session of
  // the first item starts after the date allowed for trades. Other series are limited by
  // m_nMaxCandles, and a book map that gets this far isn't extended.
  if (id.IsTradeSerie()) {
    const TDateTime start =
        m_AfterDateManager.GetStartDateForTrades(m_AssetID, GetSynchronizedNow(m_Asset.IsReplay()));
    return m_Asset.GetMarketSession(first).dtStart > start ? BX_OK : BX_SERIE_MAX_COUNT;
  }
  return id.Level != TDataSerieLevel::BookMap && Size() < m_nMaxCandles ? BX_OK : BX_SERIE_MAX_COUNT;
}

// The result code is set on refusal only; after a true answer it still holds what an earlier call
// left.
bool TCustomPriceSGDB::RequestSerieFurther(std::string_view strSender) {
  if (const int32_t reason = WhyNotFurther(); reason != BX_OK) {
    m_nLastAPIResult = reason;
    return false;
  }
  // FindUserAnchor compares the first item with this one to notice that older items have arrived.
  m_qidBeforeRequest = GetBasicQuoteID(0);
  TQuoteIdentifier start;
  if (m_DataSerieID.IsTradeSerie()) {
    const TDateTime day = DatePartOf(m_qidBeforeRequest.dtDate);
    // Trades are asked for from the previous working day of the exchange, so one step adds a
    // limited piece and skips days without trading.
    start = TQuoteIdentifier::FromDate(IncWorkingDays(m_AssetID.nBolsa, day, -1));
  }
  return RequestSerieValues(start, m_qidBeforeRequest, strSender);
}

// Keeps the code in this cursor and the text in TKestroAPIPersistent. It returns false so that a
// caller can refuse in one statement.
bool TCustomPriceSGDB::RefuseRequest(std::string_view strError) {
  m_nLastAPIResult = BX_INVALID_ARGS;
  TKestroAPIPersistent::SetLastMarketDataError(strError);
  return false;
}

bool TCustomPriceSGDB::RequestSerieValues(const TQuoteIdentifier& a_qidStart,
                                          const TQuoteIdentifier& a_qidEnd, std::string_view strSender) {
  if (a_qidStart.dtDate == kNoQuoteDate) return RefuseRequest("Start is invalid");
  if (a_qidEnd.dtDate == kNoQuoteDate) return RefuseRequest("End is invalid");
  // One side may be left open, but not both. A start that is given must lie before the first item,
  // since this asks for older ones; an empty series has no such bound.
  const bool isOpen = IsEmptyDate(a_qidStart.dtDate);
  if (isOpen && IsEmptyDate(a_qidEnd.dtDate)) return RefuseRequest("Start and End are zero");
  if (!isOpen && Size() > 0 && CompareDateTimeMs(a_qidStart.dtDate, GetBasicQuoteID(0).dtDate) >= 0)
    return RefuseRequest("Start is greater or equal to the first quote of the serie");
  // Reset before the request goes out, so that progress reported for it isn't wiped.
  m_Dados->ResetProgress(m_RegID);
  if (IDataManager* const dataManager = g_DataManager)
    dataManager->RequestDataSerie(m_DataSerieID, a_qidStart, a_qidEnd, RequestPriority(), CurrentFrequency());
  const std::string sender = strSender.empty() ? "" : fmt::format("Sender={} ", strSender);
  LogKestro(fmt::format("TCustomPriceSGDB.RequestSerieValues: {} | {}Start={} End={}",
                        m_DataSerieID.ToString(), sender, a_qidStart.ToString(), a_qidEnd.ToString()));
  return true;
}

// ---- ILanguageDataSerie

const TCustomAsset* TCustomPriceSGDB::GetCustomAsset() const { return &m_Asset; }

std::string TCustomPriceSGDB::GetName() const {
  std::string name = GetPriceSerieName(m_Asset, m_DataSerieID.Level, m_Index ? &m_Index->Asset() : nullptr);
  const bool isOnManyExchanges = m_DataSerieID.Level == TDataSerieLevel::BookMap && m_Asset.IsRerize();
  return isOnManyExchanges ? name + "|" + GetAssetExchangeName(m_AssetID) : name;
}

TinyBookAggregatedData TCustomPriceSGDB::GetBestOffers() const {
  const TAssetQuote& quote = m_Asset.Quote();
  TinyBookAggregatedData best = quote.TinyBook();
  // Price and quantity of both sides are replaced by those of the quote; the other fields stay as
  // the tiny book has them.
  best.dBuyPrice = quote.BuyOfferPrice();
  best.nBuyQtd = quote.BuyOfferQtd();
  best.dSellPrice = quote.SellOfferPrice();
  best.nSellQtd = quote.SellOfferQtd();
  return best;
}

TDateTime TCustomPriceSGDB::IncSessions(TDateTime dtDate, int32_t nCount) const {
  return m_AfterDateManager.IncSessions(m_AssetID.nBolsa, dtDate, nCount, m_AssetID.strTicker);
}
TDateTime TCustomPriceSGDB::DateOfMarket(TDateTime dtDate) const {
  return m_AfterDateManager.DateOfMarket(dtDate, m_AssetID.nBolsa, m_AssetID.strTicker);
}

bool TCustomPriceSGDB::GetBasicItem(int32_t nPos, double& dValue, int32_t nItemIndex) {
  if (TStrategyCalcs::IsKey(nItemIndex)) return m_dctStrategyCalcs.Get(nPos, dValue, nItemIndex);
  // A negative position is refused here, while GetValues would answer with the item at that end.
  return nPos >= 0 && GetBasicValue(GetValues(nPos), m_Asset.QtdIncrement(), dValue, nItemIndex);
}
void TCustomPriceSGDB::SetBasicItem(int32_t nPos, const SeriesRec& Item, int32_t nItemIndex) {
  // Other keys are ignored: prices of the series can't be written through here.
  if (TStrategyCalcs::IsKey(nItemIndex)) m_dctStrategyCalcs.Set(nPos, Item.dValue, nItemIndex, Size());
}

bool TCustomPriceSGDB::GetNeg(int32_t nPos, int32_t& nValue) const {
  if (nPos < 0) return false;
  // Read straight from TData without adjustment, so neither corporate events nor the index touch
  // this count.
  nValue = static_cast<int32_t>(m_Dados->GetValues(nPos, m_RegID, false).nNegocios);
  return true;
}

}  // namespace kestro
