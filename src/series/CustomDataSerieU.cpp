/*
 * Holds one series of items in m_DataSerie and, while the after-market is hidden, a second store
 * that leaves those items out. Serie() picks between the two, so the positions that consumers use
 * belong to the picked store, whereas FirstQuoteID and LastQuoteID look at the full one.
 * CopyQuotesToNoAfter brings the second store up to date and turns a position in the full store
 * into one in the copy. The constructor opens the stores, Init then attaches the series to its
 * base or to the server, and the destructor detaches it. The candle helpers round with the digits
 * that UpdateAssetInfo sets.
 */
#include "series/CustomDataSerieU.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "assets/DataU.h"
#include "calc/CalcAssetU.h"
#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "pages/DataSerieFolderU.h"
#include "platform/Files.h"
#include "reference/CustomAfterDateManagerU.h"
#include "series/DataSerieUtilsU.h"

// Start and end of a series, its items and its files.
namespace kestro {
namespace {

// Indexes move in whole points.
bool IsIndexBySector(const TCalcAsset& asset) {
  // The sector is compared with a translated word, so this match depends on the language in use;
  // the two tickers match whatever their sector is.
  return asset.Info().strSetor == TTranslator::Translate("CustomDataSerieU", "Index") ||
         asset.Ticker() == "IBOV" || asset.Ticker() == "DJI";
}

}  // namespace

// ShouldExcludeAfter reads m_DataSerieID while the members are being initialised, so that field
// has to stay declared before m_bExcludeAfter.
TCustomDataSerie::TCustomDataSerie(ISerieOwner& a_Data, TCustomDataSerie* a_BaseDataSerie,
                                   TDataSerieLevel a_nLevel, int32_t a_nOffset, int32_t a_nFactor)
    : m_Data(a_Data),
      m_BaseDataSerie(a_BaseDataSerie),
      m_DataSerieID{a_Data.Asset().GetAssetID(), a_nLevel, a_nOffset, a_nFactor},
      m_bExcludeAfter(ShouldExcludeAfter(g_bShowIntraAfter)),
      m_tmrClose(
          "TCustomDataSerie.m_tmrClose", 0, [this] { OnCandleCloseTimer(); }, false) {
  if (!g_bAllowAssetData) throw std::logic_error("AssetData is not supposed to be created");
  m_DataSerie = std::make_shared<TPageDataSerie>(m_DataSerieID, GetFilePath(), nullptr, true);
  if (m_bExcludeAfter) m_DataSerieNoAfter = NewNoAfterSerie();
  UpdateAssetInfo();
  // Counted last: if something above throws, the destructor does not run and could not take the
  // count back.
  ++DataserieCount;
}

void TCustomDataSerie::Init() {
  // Virtual, hence called here and not in the constructor, where the override of a derived kind
  // would not be reached yet.
  TrimSerie();
  // The global is read once, so the test and the calls below see the same pointer. Without a
  // feeder a root series stays unsubscribed.
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (m_BaseDataSerie) {
    m_BaseDataSerie->AddNotifiable(this);
  } else if (IsSubscribable() && dataFeed) {
    m_bIsSerieSubscribe = true;
    m_srSubscribeReason = TSubscribeReason::srCreate;
    dataFeed->SubscribeDataSerie(m_DataSerieID, m_fsuCurrentFrequency);
    AddSubscribeTimeout();
  }
  LogPerformance(fmt::format("TCustomDataSerie.Create: {} |{} IsRTSubscribe={}", ToString(),
                             QuoteRangeToString(), BoolToText(m_bIsSerieSubscribe)),
                 HighResNowNs() - m_nCreated, PerformanceLogType::pltCalc);
  NotificaProgress(0);
}

TCustomDataSerie::~TCustomDataSerie() {
  const int64_t start = HighResNowNs();
  const std::string range = QuoteRangeToString();
  // Cursors let go first, while both stores still exist; the members are destroyed after this
  // body.
  TellCursors("Destroy", [](ICalcPriceSGDB& cursor) { cursor.ReleaseSerie(); });
  m_Data.Asset().GetQuote().RemoveStateSubscriber(this);
  m_Data.FollowReplayClock(*this, false);
  RemoveSubscribeTimeout();
  if (m_BaseDataSerie) {
    m_BaseDataSerie->RemoveNotifiable(this);
  } else if (IDataFeedManager* const dataFeed = g_DataFeeder) {
    dataFeed->UnSubscribeDataSerie(m_DataSerieID);
  }
  --DataserieCount;
  LogPerformance("TCustomDataSerie.Destroy: " + ToString() + " |" + range, HighResNowNs() - start,
                 PerformanceLogType::pltCalc);
}

bool TCustomDataSerie::IsReplay() const { return m_Data.Asset().IsReplay(); }

void TCustomDataSerie::UpdateAssetInfo() {
  const TCalcAsset& asset = m_Data.Asset();
  const int32_t digits = asset.DisplayDigits();
  // Has to be set before RoundPrice is called below, which divides by it. Two digits give 100 here
  // and 10000 for volumes, which keep at least four decimals.
  m_dPrcDigits = std::pow(10, digits);
  m_dVolDigits = std::pow(10, std::max(digits, 4));
  m_sPriceIncrement = IsIndexBySector(asset) ? 1 : RoundPrice(asset.Info().dPriceBookInc);
  // An increment finer than the digits also ends up as 0: 0.001 with two digits rounds to 0, and
  // the smallest price step, 1 / 100 = 0.01, takes its place.
  if (m_sPriceIncrement != 0) return;
  m_sPriceIncrement = 1 / m_dPrcDigits;
  LogError("TCustomDataSerie.Create: " + ToString() +
           " | PriceBookIncrement zerado na criação da serie de renko");
}

// ---- Items

const void* TCustomDataSerie::GetItem(int32_t nIndex) {
  // The index counts in the store that consumers see, not always in m_DataSerie. With 10 items, 12
  // becomes 9 and -3 becomes 0; an empty store answers null without a report.
  TPageDataSerie& serie = Serie();
  if (serie.Count() == 0) return nullptr;
  nIndex = std::clamp(nIndex, 0, serie.Count() - 1);
  const auto report = [&](std::string_view strWhat, const std::string& strWhy) {
    TExceptionObject::SilentException(this, fmt::format("TCustomDataSerie.GetData: {} | {}{}/{}{}",
                                                        ToString(), strWhat, nIndex, serie.Count(), strWhy));
  };
  const void* item = nullptr;
  const bool isRead = platform::Guard([&] { item = serie.GetItem(nIndex); },
                                      [&] { report("", " | " + CurrentExceptionText()); });
  // A read that threw has been reported already and asks for no reload. A null without an
  // exception goes on, and the owner is asked to reload the series.
  if (item || !isRead) return item;
  m_Data.SetSerieToReload(*this);
  if (serie.CanNotifyExcept()) report("Data = nil ", "");
  return nullptr;
}

TSerieValues TCustomDataSerie::GetValues(int32_t nIndex, bool bAdjusted) {
  const void* const item = GetItem(nIndex);
  if (!item) return {};
  TSerieValues values = ReadSerieItem(m_DataSerieID, item);
  // The adjustment is applied to the values just read, at each read, so callers that need the
  // stored figures pass false, as GetQuoteID does.
  if (bAdjusted && IsAdjustedWhenRead(m_DataSerieID)) values.Adjust(m_Data);
  return values;
}

// Taken from the full store, so the range may end in the after-market even while consumers do not
// see it.
std::string TCustomDataSerie::QuoteRangeToString() const {
  return " FirstQuoteID=" + FirstQuoteID().ToString() + " LastQuoteID=" + LastQuoteID().ToString();
}

// Deletes from the end, so no remaining item changes its position: with 10 items and index 7,
// items 9, 8 and 7 go. A negative index empties the store. The copy without the after-market is
// not touched here.
void TCustomDataSerie::DeleteFrom(int32_t nIndex) {
  while (m_DataSerie->Count() > std::max(nIndex, 0)) m_DataSerie->Delete(m_DataSerie->Count() - 1);
}

// ---- Candles

double TCustomDataSerie::RoundPrice(double dPrice) const {
  // Halves go to the even neighbour in the default rounding mode: with two digits 10.125 becomes
  // 1012.5, then 1012, then 10.12.
  return std::nearbyint(dPrice * m_dPrcDigits) / m_dPrcDigits;
}
double TCustomDataSerie::RoundVolume(double dVolume) const {
  // Sums are rounded after each addition, so that binary errors don't pile up: 0.1 + 0.2 gives
  // exactly the double 0.3 again.
  return std::nearbyint(dVolume * m_dVolDigits) / m_dVolDigits;
}

// The candle must already hold its opening price and a first minimum and maximum. dOpen is not set
// here, and a dMin of 0 would stay 0 for any positive price.
void TCustomDataSerie::AddTradeToCandle(QuoteRec& candle, const IntraSignal& trade) const {
  const double price = RoundPrice(trade.dPrice), volume = trade.sVol;
  candle.dMin = std::min(candle.dMin, price);
  candle.dMax = std::max(candle.dMax, price);
  candle.dClose = price;
  candle.sVolume = RoundVolume(candle.sVolume + volume);
  candle.nQtd = AddWrapping(candle.nQtd, trade.nQtd);
  ++candle.nNegocios;
  // A trade that is neither counts in the totals alone, so the buyer and seller parts together may
  // be less than the whole.
  if (trade.TradeType == TTradeType::Buyer) {
    candle.sAgrVolBuy = RoundVolume(candle.sAgrVolBuy + volume);
    candle.nAgrQtdBuy = AddWrapping(candle.nAgrQtdBuy, trade.nQtd);
    ++candle.nAgrNegBuy;
  } else if (trade.TradeType == TTradeType::Seller) {
    candle.sAgrVolSell = RoundVolume(candle.sAgrVolSell + volume);
    candle.nAgrQtdSell = AddWrapping(candle.nAgrQtdSell, trade.nQtd);
    ++candle.nAgrNegSell;
  }
}

// The order of the arguments matters: dOpen stays that of the target and dClose becomes that of
// the source. A target of open 10, range 9 to 11, merged with a source of range 8 to 10 and close
// 9, gives open 10, range 8 to 11, close 9.
void TCustomDataSerie::MergeCandle(QuoteRec& target, const QuoteRec& source) const {
  target.dMin = std::min(target.dMin, source.dMin);
  target.dMax = std::max(target.dMax, source.dMax);
  target.dClose = source.dClose;
  for (const auto volume : {&QuoteRec::sVolume, &QuoteRec::sAgrVolBuy, &QuoteRec::sAgrVolSell})
    target.*volume = RoundVolume(target.*volume + source.*volume);
  for (const auto quantity : {&QuoteRec::nQtd, &QuoteRec::nAgrQtdBuy, &QuoteRec::nAgrQtdSell})
    target.*quantity = AddWrapping(target.*quantity, source.*quantity);
  for (const auto count : {&QuoteRec::nNegocios, &QuoteRec::nAgrNegBuy, &QuoteRec::nAgrNegSell})
    target.*count += source.*count;
  // Taken over, not summed: the later candle's figures replace the earlier ones.
  target.sAjuste = source.sAjuste;
  target.nContOpen = source.nContOpen;
}

TDataserieAdjustType TCustomDataSerie::GetAdjustFactor() const {
  using enum TDataserieAdjustType;
  // Below the day level, and for the daily series itself, the factor is not looked at and built
  // candles take no adjustment.
  if (!IsDayOrLongerLevel(m_DataSerieID.Level) || m_DataSerieID.IsDailySerie()) return datNone;
  switch (m_DataSerieID.Factor) {
    case 3:
      return datAdjust;
    case 4:
      return datSplit;
    case 5:
      return datBoth;
    default:
      return datNone;
  }
}

QuoteMarkRec TCustomDataSerie::GetAdjustedItem(const QuoteMarkRec& BaseItem) {
  // Works on a copy, so the base item keeps its own figures. Prices and quantities are adjusted
  // for the item's date; volumes and numbers of trades pass through unchanged.
  QuoteMarkRec item = BaseItem;
  const TDataserieAdjustType type = GetAdjustFactor();
  for (double* const price : {&item.dOpen, &item.dMax, &item.dMin, &item.dClose})
    *price = m_Data.AddAdjustPrice(*price, item.dtDate, type);
  for (int64_t* const quantity : {&item.nQtd, &item.nAgrQtdBuy, &item.nAgrQtdSell})
    *quantity = m_Data.AddAdjustQtd(*quantity, item.dtDate, type);
  return item;
}

// ---- Files

std::string TCustomDataSerie::GetFilePath() const { return GetSerieFolder(m_DataSerieID.AssetID); }

std::vector<TDateTime> TCustomDataSerie::DeleteSerieFiles(TDateTime dtFirstKept) const {
  const std::string folder = GetFilePath();
  std::vector<TDateTime> deleted;
  for (const std::string& name : platform::FindFiles(folder, "*")) {
    const std::optional<TDateTime> date = GetDateFromDataSerieFileName(m_DataSerieID, name);
    // The folder belongs to the asset, not to this series, so a name that yields no date for this
    // identifier is left alone. With the default limit of infinity every dated file qualifies. A
    // file that could not be deleted is missing from the answer.
    if (date && *date < dtFirstKept && platform::DeleteFile(folder + name)) deleted.push_back(*date);
  }
  return deleted;
}

void TCustomDataSerie::ReloadSerie() {
  CallReported(this, "TCustomDataSerie.ReloadSerie: Could not reload Serie=" + ToString() + " Error=", [&] {
    // A new store replaces the old one instead of being refilled, so whoever still shares the old
    // pointer keeps its items.
    m_DataSerie = std::make_shared<TPageDataSerie>(m_DataSerieID, GetFilePath());
    // The copy starts empty, which makes CopyQuotesFrom begin at item 0 whatever index it is
    // given.
    if (m_bExcludeAfter) m_DataSerieNoAfter = NewNoAfterSerie();
    UpdateLastConsistent("TCustomDataSerie.ReloadSerie", LastQuoteID());
    if (m_bFirstQuoteReceived) RequestCheckSum();
    NotificaNewData(0, TUpdateType::Full);
    if (!m_BaseDataSerie) SendRebuildRequest();  // the files need not have everything
  });
}

void TCustomDataSerie::RemoveItems() {
  // The files go first, because ReloadSerie opens a store on the same folder.
  DeleteSerieFiles();
  ReloadSerie();
}

// ---- Without the after-market

bool TCustomDataSerie::ShouldExcludeAfter(bool a_bShowAfter) const {
  using enum TDataSerieLevel;
  constexpr TDataSerieLevel levels[] = {Trade, Minute, Aggressor, Lot, Tick, Inversion, Qtd, VarInv};
  // Trade series and the levels not listed keep their after-market items whatever the setting.
  return !a_bShowAfter && !m_DataSerieID.IsTradeSerie() &&
         std::ranges::find(levels, m_DataSerieID.Level) != std::end(levels);
}

std::unique_ptr<TPageDataSerie> TCustomDataSerie::NewNoAfterSerie() const {
  TDataSerieIdentifier id = m_DataSerieID;
  id.HasAfterMarket = false;
  return std::make_unique<TPageDataSerie>(id);
}

void TCustomDataSerie::RefreshAfterMarket(bool a_bShowAfter) {
  const bool exclude = ShouldExcludeAfter(a_bShowAfter);
  // The copy is made or dropped on a real change alone. Positions shift then, so consumers are
  // told from 0; the progress of 100 is reported in either case.
  if (std::exchange(m_bExcludeAfter, exclude) != exclude) {
    m_DataSerieNoAfter = exclude ? NewNoAfterSerie() : nullptr;
    NotificaNewData(0, TUpdateType::Nothing);
  }
  NotificaProgress(100);
}

// Brings the copy in step with the store from that item on. Answers the first position in the copy that
// changed; when items of the after-market alone came, that of the last item before them.
int32_t TCustomDataSerie::CopyQuotesFrom(int32_t nIndex) {
  TPageDataSerie& copy = *m_DataSerieNoAfter;
  const bool hasStart = copy.Count() > 0 && nIndex > 0;
  // The item before the change is the anchor, as positions differ between the stores. Say items 6
  // and 7 of 10 are after-market, so 8 and 9 sit at 6 and 7 in the copy. For a change at 8 the
  // anchor is item 7, which the copy lacks; Find gives 5, the copy is cut to six items, 8 and 9
  // are added again, and the answer is 6.
  const TQuoteIdentifier before = hasStart ? m_DataSerie->GetQuoteID(nIndex - 1) : TQuoteIdentifier();
  if (before == TQuoteIdentifier()) nIndex = 0;  // or the item before can't be read
  int32_t last = -1;
  if (nIndex > 0) copy.Find(before.dtDate, before.nQuoteNumber, last);
  while (copy.Count() > last + 1) copy.Delete(copy.Count() - 1);
  for (int32_t index = nIndex; index < m_DataSerie->Count(); ++index) {
    const TDateTime date = m_DataSerie->GetQuoteID(index).dtDate;
    const void* const item = m_DataSerie->GetItem(index);
    if (!item) {  // all is read, and copied, again
      m_Data.SetSerieToReload(*this);
      break;
    }
    // The session is looked up for the date of each item, as one store can span many days.
    if (!m_Data.Asset().GetMarketSession(date).IsInAfterMarket(date)) copy.Add(item);
  }
  if (nIndex == 0 && m_DataSerie->Count() > 0) {
    const TMarketSession session = m_Data.Asset().GetMarketSession(FirstQuoteID().dtDate);
    LogPerformance("TCustomDataSerie.CopyQuotesToNoAfter: " + ToString() + " | " + session.ToString(), 0,
                   PerformanceLogType::pltCalc);
  }
  // Not done when the copy was merely continued, so a single item coming at the end triggers no
  // save.
  if (nIndex == 0) {
    copy.SaveToFile();
    copy.ReleaseMemory();
  }
  // If item 10 then comes in the after-market, nothing is added behind position 7 and the answer
  // is 7.
  return copy.Count() > last + 1 ? last + 1 : last;
}

// Consumers are told, too, when the items can't be read. Then the copy is empty until the next change.
int32_t TCustomDataSerie::CopyQuotesToNoAfter(int32_t nIndex, TUpdateType& UpdateType) {
  // An index equal to the number of items is allowed: nothing is copied, but the copy is cut
  // behind the last item left, as a deletion at the end needs.
  nIndex = std::clamp(nIndex, 0, std::max(m_DataSerie->Count(), 1));
  const auto report = [&] {
    // Reported before UpdateType is overwritten, so the message shows the kind that was asked for.
    // The caller gets Full through the reference, and nIndex keeps its clamped value.
    TExceptionObject::SilentException(
        this, fmt::format("TCustomDataSerie.NotificaNewData: {} | CopyQuotesToNoAfter | {} / {} | {}",
                          ToString(), nIndex, UpdateTypeToString(UpdateType), CurrentExceptionText()));
    m_DataSerieNoAfter->Clear();
    UpdateType = TUpdateType::Full;
  };
  platform::Guard([&] { nIndex = CopyQuotesFrom(nIndex); }, report);
  return nIndex;
}

// ---- State

void TCustomDataSerie::ResetDataSerieState() {
  // The items stay in the store; what is reset is the knowledge about them. Data is assumed to
  // exist until an answer says otherwise.
  m_bHasData = true;
  m_bUpdating = true;
  m_bConsistent = false;
  m_qidFirstQuote = TQuoteIdentifier::Empty();
  m_qidLastTrade = TQuoteIdentifier::Empty();
}

void TCustomDataSerie::SetInUseByMain(bool a_bValue) {
  // The flag counts as one subscriber in SGDBSubscriberCount, however often it is set.
  if (std::exchange(m_bInUseByMain, a_bValue) == a_bValue) return;
  LogCalc("TCustomDataSerie.SetInUseByMain: " + ToString() + " | InUseByMain=" + BoolToText(a_bValue));
}

TQuoteIdentifier TCustomDataSerie::GetClosedSessionLimit() {
  constexpr int64_t kAfterClose = 1800;  // s
  TCalcAsset& asset = m_Data.Asset();
  const TDateTime now = GetSynchronizedNow(IsReplay());
  const TMarketSession session = asset.GetMarketSession(now);
  const TDateTime limit = AddSecondsTo(session.dtEnd, kAfterClose);
  const TCustomAfterDateManager& sessions = m_Data.AfterDateManager();
  // With a session ending at 18:00 the limit is 18:30. At 19:00, or when there is no session, that
  // limit is the answer; at 15:00, or at 18:30 sharp, it is one session back, counted from the
  // session's start for a daily series.
  if (!sessions.HasSession(now, session) || CompareTimeOfDayMs(now, limit) > 0)
    return TQuoteIdentifier::FromDate(limit);
  return TQuoteIdentifier::FromDate(sessions.IncSessions(
      asset.Bolsa(), m_DataSerieID.IsDailySerie() ? session.dtStart : limit, -1, asset.Ticker()));
}

TDateTime TCustomDataSerie::GetRealTimeStartDate() const {
  constexpr int32_t kDays = 2;
  const bool isBase = m_DataSerieID.IsTradeSerie() || m_DataSerieID.Level == TDataSerieLevel::Day;
  // Calendar days, not sessions: on a Monday this reaches back to Saturday.
  return isBase ? FirstQuoteID().dtDate : GetSynchronizedNow(IsReplay()) - kDays;
}

// If the last history ended today at 17:50 and the session ends at 18:00, this stays false until
// 18:30 has passed, since the limit is still that of the session before.
bool TCustomDataSerie::NeedDailyUpdate() { return m_dtLastUpdateDate < GetClosedSessionLimit(); }

}  // namespace kestro
