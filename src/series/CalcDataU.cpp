/*
 * Holds the series of one asset, between those who read them and the servers that fill them.
 * Readers come through Registrate or Request, which find or make a series and start its loading;
 * what the servers send goes to the series its identifier names. Init has to run first, since it
 * makes the daily series, which comes first in m_lstDataSeries and is not released like the
 * others. A series made on top of another stands behind it in that list, so release and
 * destruction go from the back. A series without readers is marked, and ReleaseObjects erases it
 * later.
 */
#include "series/CalcDataU.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>
#include <utility>
#include <variant>

#include "assets/DataU.h"
#include "calc/CalcAdjustManagerU.h"
#include "calc/CalcDaemonU.h"
#include "calc/IDataChecker.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "datafeed/IDataFeedManager.h"
#include "dataload/IDataLoader.h"
#include "dataload/SerieResultsU.h"
#include "indicators/ICalcIndicatorManager.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "reference/ExchangeManagerU.h"
#include "series/DataSerieFactoryU.h"
#include "series/DataSerieUtilsU.h"
#include "series/PeriodDataSerieU.h"
#include "series/TradeDataSerieU.h"
#include "series/VolumeProfileDataSerieU.h"

namespace kestro {
namespace {

// Throws where there may be no series.
TCalcDaemon& RequireAssetData(TCalcDaemon& daemon) {
  if (g_bAllowAssetData) return daemon;
  throw std::logic_error("AssetData is not supposed to be created");
}

// A bound can be missing in two ways, with the special date kNoQuoteDate or with an empty one;
// neither may be used as a limit.
bool IsGiven(const TQuoteIdentifier& id) { return id.dtDate != kNoQuoteDate && !IsEmptyDate(id.dtDate); }

}  // namespace

// The check stands in the initialiser list, so when it throws there is no object and the
// destructor does not run.
TCalcData::TCalcData(TCalcDaemon& daemon, TCalcAsset& asset)
    : m_Daemon(RequireAssetData(daemon)), m_ParentAsset(asset) {}

void TCalcData::Init(TDateTime dtReplay) {
  m_Indicators = CreateCalcIndicatorManager(*this);
  if (!m_ParentAsset.IsReplay()) MakeFolder();
  // The first series to enter the list. The rest of the class uses the pointer without a test for
  // null, and ReleaseObjects takes a list of one for the daily series alone.
  m_DailyDataSerie = MakeSerie({m_ParentAsset.GetAssetID(), TDataSerieLevel::Day, 1, 1});
  StartDaily(dtReplay);
  TCalcAdjustManager* const adjusts = m_Daemon.AdjustManager();
  m_AdjustAsset = adjusts ? adjusts->GetAdjustAsset(m_ParentAsset.GetAssetID()) : nullptr;
  if (!m_AdjustAsset) return;
  m_AdjustAsset->SetData(this);
  m_AdjustAsset->AddAdjustListSubscriber(this);
}

// The order matters: the indicators go while the series still exist, then the watch and the adjust
// asset forget this object, and the series go last, from the back, so that one built from another
// dies before its base.
TCalcData::~TCalcData() {
  m_Indicators.reset();
  m_Daemon.Loader().ReleaseWatch().Remove(this);
  if (m_AdjustAsset) {
    m_AdjustAsset->RemoveAdjustListSubscriber(this);
    m_AdjustAsset->SetData(nullptr);
  }
  while (!m_lstDataSeries.empty()) m_lstDataSeries.pop_back();
}

// What programs of long ago left there is of no more use.
void TCalcData::MakeFolder() const {
  const std::string folder = GetSerieFolder(m_ParentAsset.GetAssetID());
  platform::CreateFolders(folder);
  platform::DeleteFile(folder + AssetIdentifierToFileName(m_ParentAsset.GetAssetID()) + ".pac");
  // The names are joined to the folder without a separator, so the folder text has to end with
  // one.
  for (const std::string& name : platform::FindFiles(folder, "*.mn?")) platform::DeleteFile(folder + name);
}

// A replay begins after the day before it.
void TCalcData::StartDaily(TDateTime dtReplay) {
  if (!m_ParentAsset.IsReplay() || dtReplay <= 0) return LoadSerie(*m_DailyDataSerie);
  // The time of day is dropped before the step back: a replay that starts on the 15th at 10:30
  // asks for days up to the 14th, with the start left open.
  m_DailyDataSerie->RequestSerieValues({}, TQuoteIdentifier::FromDate(DatePartOf(dtReplay) - 1), 0);
}

// Asks for its history: of trades up to the last one that the quote knows, once it does.
void TCalcData::LoadSerie(TCustomDataSerie& serie) {
  if (!serie.DataSerieID().IsTradeSerie()) return serie.CreateSerieValues();
  const TQuoteIdentifier last = m_ParentAsset.GetQuote().LastQuoteID();
  // While the quote knows no last trade, the trades are asked for without an end and this flag
  // stays set. AddQuoteDaily then comes back here until there is one.
  m_bTradesWait = !IsGiven(last);
  m_bTradesWait ? serie.CreateSerieValues() : serie.CreateSerieValues(last);
}

// ---- Finding and making series

TCustomDataSerie* TCalcData::FindDataSerie(const TDataSerieIdentifier& id, TDateTime dtStart,
                                           TDateTime dtEnd) const {
  for (const auto& serie : m_lstDataSeries) {
    if (serie->DataSerieID() != id) continue;
    const auto* const profile = dynamic_cast<const TVolumeProfileDataSerie*>(serie.get());
    // Volume profiles can share an identifier and differ in their period, so both dates have to
    // match. For other kinds the dates passed in play no part.
    if (!profile || (profile->StartDate() == dtStart && profile->EndDate() == dtEnd)) return serie.get();
  }
  return nullptr;
}

TCustomDataSerie& TCalcData::AddSerie(std::unique_ptr<TCustomDataSerie> serie) {
  m_lstDataSeries.push_back(std::move(serie));
  // The list owns the series through pointers, so this reference stays good when the vector grows,
  // until the series itself is erased.
  return *m_lstDataSeries.back();
}

TCustomDataSerie* TCalcData::MakeSerie(const TDataSerieIdentifier& id) {
  const bool needsTrades = id.Level == TDataSerieLevel::BookMap;
  // Trades() runs before the new series is added, so the trades stand in front of the book map
  // that is built from them. ReleaseObjects and the destructor rely on that order.
  auto serie = CreateDataSerieOfKind(*this, id, needsTrades ? &Trades() : nullptr);
  return serie ? &AddSerie(std::move(serie)) : nullptr;
}

// So many together, in the place of a kind that there is not.
TCustomDataSerie& TCalcData::Days(int32_t nOffset, int32_t nFactor) {
  const TDataSerieIdentifier id{m_ParentAsset.GetAssetID(), TDataSerieLevel::Day, nOffset, nFactor};
  // Single days are not made a second time; they are the daily series that Init has made.
  if (id.IsDailySerie()) return *m_DailyDataSerie;
  if (TCustomDataSerie* const known = FindDataSerie(id)) return *known;
  TCustomDataSerie& made =
      AddSerie(std::make_unique<TDailyDataSerie>(*this, m_DailyDataSerie, id.Level, nOffset, nFactor));
  // A new series is in the list before Init and the loading start, so a lookup by identifier finds
  // it from then on.
  made.Init();
  LoadSerie(made);
  return made;
}

TCustomDataSerie* TCalcData::FindTrades() const {
  return FindDataSerie(TDataSerieIdentifier::CreateTrade(m_ParentAsset.GetAssetID()));
}
TCustomDataSerie& TCalcData::Trades() {
  // FindTrades just looks, while this makes the trades and starts their loading if there are none.
  // Use FindTrades where a mere question must not cause a download.
  if (TCustomDataSerie* const trades = FindTrades()) return *trades;
  TCustomDataSerie& made = *MakeSerie(TDataSerieIdentifier::CreateTrade(m_ParentAsset.GetAssetID()));
  LoadSerie(made);
  return made;
}

// ---- Who wants what

TCustomDataSerie& TCalcData::Registrate(TDataSerieIdentifier id, ICalcPriceSGDB* cursor, TDateTime dtStart,
                                        TDateTime dtEnd) {
  // Normalising changes the identifier in place, so the factor the caller gave is kept for Days
  // below.
  const int32_t factor = id.Factor;
  NormalizeSerieParams(id);
  TCustomDataSerie* serie = FindDataSerie(id, dtStart, dtEnd);
  if (!serie && (serie = MakeSerie(id))) {
    if (auto* const profile = dynamic_cast<TVolumeProfileDataSerie*>(serie))
      profile->SetDates(dtStart, dtEnd);
    // A profile needs its dates before this, both for what it loads and for FindDataSerie to tell
    // it from others with the same identifier.
    LoadSerie(*serie);
  }
  if (!serie) serie = &Days(id.Offset, factor);
  // Each call adds the cursor, so it has to be undone with Unreg on the series returned here, or
  // that series is not released.
  serie->AddSGDB(cursor);
  return *serie;
}

void TCalcData::Unreg(TCustomDataSerie& serie, ICalcPriceSGDB* cursor) {
  serie.RemoveSGDB(cursor);
  ReleaseDataSerie(serie);
}

void TCalcData::ReleaseDataSerie(TCustomDataSerie& serie) {
  // The daily series can give back memory but is not marked for erasing, as other series and the
  // quotes of days rest on it.
  if (&serie == m_DailyDataSerie) {
    serie.Serie().ReleaseMemory();
  } else if (serie.TotalSubscriberCount() == 0) {
    // Nothing is erased yet. The series is marked with a time, and a reader who comes back before
    // ReleaseObjects finds it due gets it with its items still there.
    serie.Release();
    return m_Daemon.Loader().ReleaseWatch().Add(this, m_ParentAsset.GetAssetID());
  }
  // Subscribers are left but the main side is not, so the frequency that side had asked for gives
  // way to real time.
  if (!serie.InUseByMain()) serie.UpdateMainFrequency(TFrequencySerieUpdate::fsuRealTime);
}

bool TCalcData::ReleaseObjects() {
  // Taken once for the whole round. Trades that are released further down get a later time than
  // this, so they are not yet due when the loop reaches them.
  const int64_t now = HighResNowNs();
  const std::chrono::nanoseconds unread = m_Daemon.Times().nUnread;
  bool isWaiting = false;
  // Going backwards also keeps the indexes still to come valid when an item is erased.
  for (size_t index = m_lstDataSeries.size(); index-- > 0;) {  // a base after those that are built from it
    TCustomDataSerie& serie = *m_lstDataSeries[index];
    if (serie.ReleaseTime() == 0) continue;
    // Somebody has subscribed since the mark was set, so the mark is taken back instead of the
    // series.
    if (serie.TotalSubscriberCount() > 0) {
      serie.Unrelease();
    } else if (now - serie.ReleaseTime() < unread.count()) {
      isWaiting = true;
    } else {
      // Read before the erase, because the reference and its identifier are gone afterwards.
      const bool hadTrades = serie.DataSerieID().Level == TDataSerieLevel::BookMap;
      // The reload list holds bare pointers, and the timer would otherwise call into a series that
      // no longer exists.
      std::erase(m_lstReload, &serie);
      m_lstDataSeries.erase(m_lstDataSeries.begin() + static_cast<ptrdiff_t>(index));
      if (!hadTrades) continue;
      // With the book map gone its trades may have no reader left. They are released in their
      // turn, and the round reports that something still waits.
      if (TCustomDataSerie* const trades = FindTrades()) ReleaseDataSerie(*trades);
      isWaiting = true;
    }
  }
  const TAssetIdentifier& AssetID = m_ParentAsset.GetAssetID();
  // One series left means the daily one. If that has no subscribers either, the asset as a whole
  // can be given up.
  if (m_lstDataSeries.size() == 1 && m_DailyDataSerie->TotalSubscriberCount() == 0) {
    LogKestro("TCalcData.ReleaseObjects: AddToUnsubscribeCandidates AssetID=" + AssetID.ToString());
    m_Daemon.AddToUnsubscribeCandidates(AssetID, true);
  }
  // False as long as a marked series has time to run or trades have just been let go.
  return !isWaiting;
}

std::string TCalcData::Request(RequestSerieRec Request) {
  if (Request.ReqType == TRequestSerieType::rstQuote) {
    RequestQuoteSerie(Request);
  } else {
    m_Indicators->Request(std::move(Request));
  }
  return {};
}

void TCalcData::RequestQuoteSerie(const RequestSerieRec& Request) {
  TDataSerieIdentifier id = Request.DataSerieID;
  // Registrate, Request and Unrequest normalise alike, so that differently written parameters lead
  // to the same series.
  NormalizeSerieParams(id);
  TCustomDataSerie* serie = FindDataSerie(id);
  const bool isNew = !serie;
  if (isNew) serie = MakeSerie(id);
  // Unlike Registrate, a kind that cannot be made is not replaced by days here; the request ends
  // without a series.
  if (!serie) return;
  serie->IncreaseRequestPriority(Request.nPriority);
  serie->SetInUseByMain(true);
  if (serie->ReleaseTime() != 0) serie->Unrelease();
  serie->UpdateMainFrequency(Request.fsuFrequency);
  if (isNew) serie->NotificaProgress(0);
  // A series that is empty and already loading is not asked for again. One that is empty and idle
  // is, which the log calls a fallback.
  if (serie->Count() == 0 && (isNew || !serie->IsUpdating())) {
    if (!isNew) LogCalc("TCalcData.RequestQuoteSerie: " + id.ToString() + " | Request Serie Fallback");
    if (IsGiven(Request.qidStart)) {
      // With a start given, the period runs from there with an open end; LoadSerie would ask for
      // the usual history instead.
      serie->RequestSerieValues(Request.qidStart, {}, 0);
    } else {
      LoadSerie(*serie);
    }
  } else {
    ShowSerie(*serie, Request.qidStart, Request.qidEnd);
  }
  // Unrequest compares its own stamp with this one, so it must be set for series that were already
  // there as well.
  serie->SetRequestTime(Request.nTimeStamp);
  serie->AddQuotesMainSafe();
}

// Asks for what it lacks of the period.
void TCalcData::ShowSerie(TCustomDataSerie& serie, const TQuoteIdentifier& qidStart,
                          const TQuoteIdentifier& qidEnd) {
  // Read before the requests below, which may change it. The notice at the end is meant for a
  // series that was complete when the call began.
  const bool isLoaded = !serie.IsUpdating();
  if (isLoaded) serie.RefreshAfterMarket(g_bShowIntraAfter);
  const TQuoteIdentifier first = serie.FirstQuoteID();
  // Just the missing front is fetched: if the series begins on 10 March and 1 March is wanted, the
  // request ends right before the first item held. What is there is not loaded again.
  if (IsGiven(qidStart) && (serie.Count() == 0 || qidStart < first)) {
    serie.RequestSerieValues(qidStart, first.Prior(), 0);
  } else if (IsGiven(qidEnd) && qidStart.dtDate != kNoQuoteDate) {
    serie.RequestSerieValues(qidStart, qidEnd, 0);
  }
  if (isLoaded) serie.NotificaDataConsistent();
}

void TCalcData::Unrequest(const RequestSerieRec& Request) {
  if (Request.ReqType != TRequestSerieType::rstQuote) return m_Indicators->Unrequest(Request);
  TDataSerieIdentifier id = Request.DataSerieID;
  NormalizeSerieParams(id);
  TCustomDataSerie* const serie = FindDataSerie(id);
  // With a request stamped 200, a withdrawal stamped 150 that arrives late is ignored, and so is
  // one stamped 200.
  if (!serie || serie->RequestTime() >= Request.nTimeStamp) return;  // somebody came back meanwhile
  // Has to come before ReleaseDataSerie, which looks at this to choose the frequency for the
  // subscribers that remain.
  serie->SetInUseByMain(false);
  serie->SetClonedToMain(false);
  LogPerformance("TCalcData.UnRequestQuoteSerie : AddQuoteSerieSafe " + id.ToString(), 0,
                 PerformanceLogType::pltCalc);
  ReleaseDataSerie(*serie);
}

void TCalcData::RefreshQuoteSerie(const TDataSerieIdentifier& DataSerieID) {
  TCustomDataSerie* const serie = FindDataSerie(DataSerieID);
  if (!serie) return;
  const bool excluded = serie->ExcludeAfter();
  serie->RefreshAfterMarket(g_bShowIntraAfter);
  if (serie->ExcludeAfter() != excluded) return;  // that was what the user wanted to see
  // Reached when the after-market setting was already the wanted one, so the call is taken as a
  // wish for new values from the server.
  serie->SendRebuildRequest();
  if (serie->InUseByMain()) serie->AddQuotesMainSafe();
}

void TCalcData::RefreshFrequency(const TDataSerieIdentifier& DataSerieID,
                                 TFrequencySerieUpdate fsuFrequency) {
  if (TCustomDataSerie* const serie = FindDataSerie(DataSerieID)) serie->UpdateMainFrequency(fsuFrequency);
  // The indicators are told even if there is no such quote series here.
  m_Indicators->NotifyFrequencyChanged(DataSerieID, fsuFrequency);
}
bool TCalcData::IsBaseDailyOnly() const {
  return std::ranges::all_of(m_lstDataSeries, [](const auto& serie) {
    const TDataSerieIdentifier& id = serie->DataSerieID();
    // Book maps and volume profiles do not count against the answer; a series of trades or of
    // another intraday kind makes it false.
    return id.IsDailySerie() || id.Level == TDataSerieLevel::BookMap || id.Level == TDataSerieLevel::Volume;
  });
}

// ---- Days

int32_t TCalcData::DailyCount() const { return m_DailyDataSerie->Count(); }

ICalcData::TDailyBar TCalcData::GetDailyQuote(int32_t nIndex) const {
  if (nIndex < 0 || nIndex >= DailyCount()) {
    throw std::out_of_range(fmt::format("Index overflow or underflow for TCalcData.GetDailyQuotes({},{})...",
                                        m_ParentAsset.GetAssetID().ToString(), nIndex));
  }
  TDailyBar bar;
  // The assignment fills just the QuoteRec part of bar.Quote, with values as GetValues gives them.
  // The raw part is the stored item itself, and the mark price is taken over from there.
  static_cast<QuoteRec&>(bar.Quote) = m_DailyDataSerie->GetValues(nIndex);
  if (const auto* const day = static_cast<const QuoteMarkRec*>(m_DailyDataSerie->GetItem(nIndex)))
    bar.Raw = *day;
  bar.Quote.dMarkPrice = bar.Raw.dMarkPrice;
  return bar;
}

double TCalcData::GetDailyAjuste(int32_t nIndex) const {
  // An index of -2 means the last day but one: with 250 days it becomes 248. With a single day it
  // becomes -1 and the result is 0, as for other indexes out of range.
  if (nIndex == -2) nIndex += DailyCount();
  return nIndex < 0 || nIndex >= DailyCount() ? 0 : m_DailyDataSerie->GetValues(nIndex, false).sAjuste;
}

void TCalcData::AddQuoteDaily(const QuoteMarkRec& Quote) {
  constexpr int32_t kFew = 2;
  QuoteMarkRec day = Quote;
  // A day is found by its date alone. With a time of day or a number left in it, the same day
  // could enter the series twice.
  day.dtDate = DatePartOf(day.dtDate);
  day.nQuoteNumber = 0;
  // The exchange runs only when the date did have hours, so the first such case is reported and
  // later ones of this asset stay silent.
  if (day.dtDate != Quote.dtDate && !std::exchange(m_bInvalidDailyQuoteLog, true)) {
    TExceptionObject::SilentException(
        this, fmt::format("TCalcData.AddQuoteDaily: {} | {} : Server sending Date with hours",
                          m_DailyDataSerie->ToString(), DateToLogString(Quote.dtDate)));
  }
  CallReported(this, "TCalcDaemon.AddQuoteDaily : ERROR=", [&] {
    // The flag is false while the series is loading and holds at most two days, like that of an
    // item inside a large batch in AddQuotes.
    m_DailyDataSerie->AddQuote(&day, !m_DailyDataSerie->IsUpdating() || m_DailyDataSerie->Count() > kFew);
  });
  // A daily quote can be what tells the quote its last trade, so waiting trades are loaded again
  // here. LoadSerie clears the flag once that trade is known.
  TCustomDataSerie* const trades = m_bTradesWait ? FindTrades() : nullptr;
  if (trades) LoadSerie(*trades);
}

TQuoteIdentifier TCalcData::LastTradeID() const {
  const TCustomDataSerie* const trades = FindTrades();
  return trades ? trades->LastQuoteID() : TQuoteIdentifier();
}

std::vector<TSerieValues> TCalcData::TradesSince(TDateTime dtDay) const {
  std::vector<TSerieValues> values;
  TCustomDataSerie* const trades = FindTrades();
  if (!trades) return values;
  // When the exact identifier is not there, the step forward leads to the first trade of the day.
  // From -1 it leads to 0, the start of the series.
  int32_t index = -1;  // of the day's beginning, or the last trade before it
  if (!trades->IndexOf(TQuoteIdentifier::FromDate(dtDay), index)) ++index;
  for (; index < trades->Count(); ++index) values.push_back(trades->GetValues(index, false));
  return values;
}

// ---- What the servers send

bool TCalcData::AddQuotes(const TSerieSignals& Signals) {
  constexpr size_t kFlood = 1'000, kMostAlone = 3;
  const size_t count = Signals.lstSignals.size();
  if (count > kFlood) LogError(fmt::format("TCalcData.AddQuotes: Flood Quotes : {}", count));
  TCustomDataSerie* const serie = FindDataSerie(Signals.DataSerieID);
  if (!serie) return false;
  if (auto* const trades = dynamic_cast<TTradeDataSerie*>(serie)) {
    trades->AddQuotes(Signals);
    return true;
  }
  // Up to three signals are handed over as single ones. Of a larger batch the series hears once,
  // through NotifyNeedRefresh after the loop, instead of with each item.
  const bool isAlone = count <= kMostAlone;
  const TDataSerieIdentifier& id = serie->DataSerieID();
  const size_t size = id.GetItemSize();
  for (const TSerieSignal& signal : Signals.lstSignals) {
    std::visit(
        [&]<class Value>(const Value& value) {
          // Trades and their cancellations belong to the trade series, which has left above, so
          // here they are logged and dropped even if their size happened to fit.
          constexpr bool isTrade = std::is_same_v<Value, IntraSignal> || std::is_same_v<Value, TradeCancel>;
          // An update begins with the item.
          const bool isItem =
              std::is_same_v<Value, QuoteUpdateRec> ? id.HasCandleItems() : sizeof value == size;
          // A bare identifier stands for a deletion. This comes before the check of the size, as
          // it is not an item.
          if constexpr (std::is_same_v<Value, TQuoteIdentifier>) {
            serie->DeleteQuote(value, isAlone);
          } else if (!isTrade && isItem) {
            // Passes as many bytes as an item of this series has. For an update that cuts off what
            // follows the item; other values match in size exactly.
            serie->AddQuote({&value, size}, isAlone);
          } else {
            LogError("TCalcData.AddQuotes: " + serie->ToString() + " | Discarded " +
                     QuoteTypeToString(signal.QuoteType()));
          }
        },
        signal.Value);
  }
  if (!isAlone) serie->NotifyNeedRefresh();
  return true;
}

void TCalcData::AddDataSerieHistory(std::shared_ptr<TPageDataSerie> lstData, DataSerieRequest Request) {
  // The bounds of the request serve as the dates that tell one volume profile from another; for
  // other kinds the identifier is enough.
  TCustomDataSerie* const serie =
      FindDataSerie(Request.DataSerieID, Request.qidBegin.dtDate, Request.qidEnd.dtDate);
  const std::string text = Request.DataSerieID.ToString();
  if (!serie || !lstData) {
    return LogPerformance("TCalcData.AddDataSerieHistory : Cannot update serie history. " + text, 0,
                          PerformanceLogType::pltCalc);
  }
  serie->SetDownloadProgress(100);
  CallReported(this, "TCalcData.AddDataSerieHistory: " + text + " ", [&] {
    serie->AddHistory(std::move(lstData), Request);
    // What follows concerns the days alone, on which dividends and the history of the quote
    // depend.
    if (serie != m_DailyDataSerie) return;
    // Dividends count against closes that were missing until now.
    const bool hasEvents = m_AdjustAsset && !m_AdjustAsset->lstAdjusts().empty();
    // The order counts: first the adjust asset gets the data with the new days, then the quote
    // renews its history, and last the series are told to show the result.
    if (hasEvents) m_AdjustAsset->SetData(this);
    m_ParentAsset.GetQuote().UpdateHistory();
    if (hasEvents) AdjustListChange(*m_AdjustAsset);
  });
}

void TCalcData::AddSerieChecksum(ChecksumResult Result) {
  if (TCustomDataSerie* const serie = FindDataSerie(Result.DataSerieID))
    serie->AddSerieChecksum(Result.PageSeries, Result.lstDates);
}
void TCalcData::AddQuoteSerieProgress(const TDataSerieIdentifier& DataSerieID, int32_t nProgress) {
  TCustomDataSerie* const serie = FindDataSerie(DataSerieID);
  if (!serie) return;
  serie->SetDownloadProgress(nProgress);
  serie->NotificaProgress(nProgress);
}
void TCalcData::SubscribeFail(const TDataSerieIdentifier& DataSerieID) {
  if (TCustomDataSerie* const serie = FindDataSerie(DataSerieID)) serie->SubscribeFail();
}
void TCalcData::CreateSerieLocally(const TDataSerieIdentifier& DataSerieID) {
  if (DataSerieID.Level == TDataSerieLevel::Volume) return;
  TCustomDataSerie* const serie = FindDataSerie(DataSerieID);
  if (!serie) return LogError("TCalcData.CreateSerieLocally: " + DataSerieID.ToString() + " not found");
  // An empty intraday series without a base can be built from trades alone. If there are none yet,
  // this call just makes and requests them and builds nothing; otherwise the series builds from
  // what it has.
  const bool needsTrades =
      IsIntradayLevel(DataSerieID.Level) && !serie->HasBaseSerie() && serie->Count() == 0 && !FindTrades();
  needsTrades ? (void)Trades() : serie->CreateSerieValuesLocally();
}
bool TCalcData::ResetCandleCloseTimer(const TDataSerieIdentifier& DataSerieID) {
  TCustomDataSerie* const serie = FindDataSerie(DataSerieID);
  if (serie) serie->ResetCandleCloseTimerInterval();
  return serie != nullptr;
}

void TCalcData::SaveSerie(const TDataSerieIdentifier& DataSerieID) {
  if (TCustomDataSerie* const serie = FindDataSerie(DataSerieID)) serie->SaveToFile();
}

void TCalcData::DiscardSeries() {
  ForEachSerie([](TCustomDataSerie& serie) { serie.Discard(); });
}

void TCalcData::RemoveIntraday() {
  ForEachSerie([](TCustomDataSerie& serie) {
    if (IsIntradayLevel(serie.DataSerieID().Level)) serie.RemoveItems();
  });
}

void TCalcData::ComputeChecksum() {
  IDataChecker* const checker = m_Daemon.DataChecker();
  if (!checker) return;
  for (const auto& serie : m_lstDataSeries)
    checker->CheckDataSerie({.DataSerieID = serie->DataSerieID(), .dtStart = serie->GetChecksumDate()});
}

// Builds each series that has a base both ways, at once and item by item, and says where they differ.
void TCalcData::RecreateAllQuotes(bool bRealtime) {
  ForEachSerie([&](TCustomDataSerie& serie) {
    if (serie.HasBaseSerie()) Recreate(serie, bRealtime);
  });
}
void TCalcData::Recreate(TCustomDataSerie& serie, bool bRealtime) {
  const std::string_view copyName = bRealtime ? "Full" : "RT", name = bRealtime ? "RT" : "Full";
  const int64_t start = HighResNowNs();
  const TDataSerieIdentifier& id = serie.DataSerieID();
  // The other way comes first and is kept as a copy. The second run is the one asked for, so the
  // series is left in that form.
  serie.RecreateSerie(!bRealtime);
  const std::unique_ptr<TPageDataSerie> copy = serie.Serie().Clone({}, id);
  serie.RecreateSerie(bRealtime);
  // Without a copy there is nothing to compare, so the server is asked to rebuild the series.
  if (!copy) {
    serie.SendRebuildRequest();
  } else if (copy->Count() != serie.Count()) {
    const int32_t counts[] = {copy->Count(), serie.Count()};
    // The count of the item-by-item build comes first in both cases: with 120 there and 118 in the
    // full build the text reads 120<>118, whichever ran last.
    LogError(fmt::format("{} Wrong size:{}<>{}", id.ToString(), counts[bRealtime], counts[!bRealtime]));
  }
  // Items are compared by position, which has a meaning only when both builds have the same count.
  for (int32_t index = 0; copy && copy->Count() == serie.Count() && index < copy->Count(); ++index) {
    const TSerieItemView old(copy->GetItem(index), copy->ItemSize());
    const TSerieItemView item(serie.GetItem(index), copy->ItemSize());
    if (!old.Data() || !item.Data() || id.ItemsEqual(old, item)) continue;
    LogError(fmt::format("{}Wrong index: {}", id.ToString(), index));
    WriteDifferenceBetweenQuotes(ReadSerieItem(id, old.Data()), ReadSerieItem(id, item.Data()), copyName,
                                 name);
  }
  LogPerformance(fmt::format("TCalcData.RecreateAllQuotes: Recriado DataSeries ({}) {}", name, id.ToString()),
                 HighResNowNs() - start, PerformanceLogType::pltCalc);
}
void TCalcData::RecomputeIndicators(bool bRealtime) {
  ForEachSerie([&](TCustomDataSerie& serie) { serie.RecomputeIndicators(bRealtime); });
}

void TCalcData::UpdateAssetInfo() {
  for (const auto& serie : m_lstDataSeries) serie->UpdateAssetInfo();
}
void TCalcData::RefreshMarketTime(TDateTime dtNow) {
  m_ParentAsset.UpdateAssetHours(dtNow);
  LogPerformance("TCalcData.RefreshMarketTime : Session Change : " + m_ParentAsset.GetAssetID().ToString() +
                     " " + m_ParentAsset.GetMarketSession(dtNow).ToString(),
                 0, PerformanceLogType::pltCalc);
}

// Longer series than days get their values from the server as they should be.
void TCalcData::AdjustListChange(IAssetSender&) {
  ForEachSerie([](TCustomDataSerie& serie) {
    const TDataSerieIdentifier& id = serie.DataSerieID();
    // Here the adjustment happens at reading, so it is enough that the readers fetch the values
    // again.
    if (IsAdjustedWhenRead(id)) return serie.RefreshData();
    serie.NotificaProgress(100);
    LogCalc(
        fmt::format("TCalcData.AdjustListChange: NotificaProgress(100) {} | ShouldAdjustLocally=False | "
                    "Serie.DataSerieID.Level={} | Serie.DataSerieID.Factor={}",
                    id.ToString(), DataSerieLevelToString(id.Level), id.Factor));
  });
}

// ---- Connections

void TCalcData::StartDataRequest(BrevantiServiceType nstService, bool bFromDaily) {
  const int64_t start = HighResNowNs();
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // The flag is used up here, so a second call does not subscribe again until ConnectionChanged or
  // ReSendAllSeries sets it.
  const bool subscribe = std::exchange(m_bReSubscribe, false) && dataFeed;
  if (subscribe && !m_ParentAsset.ManualTinyBookSubs())
    dataFeed->SubscribeTinyBook(m_ParentAsset.GetAssetID());
  ForEachSerie([&](TCustomDataSerie& serie) {
    const TDataSerieIdentifier& id = serie.DataSerieID();
    // Book maps are built from the trades and volume profiles are loaded for a period, so neither
    // subscribes for itself.
    if (subscribe && id.Level != TDataSerieLevel::BookMap && id.Level != TDataSerieLevel::Volume)
      dataFeed->SubscribeDataSerie(id, serie.CurrentFrequency());
    // A replay asset answers to the replay service and a live one to the others. The subscription
    // above does not depend on this, but a new load does.
    const bool isServed = (nstService == BrevantiServiceType::Replay) == m_ParentAsset.IsReplay();
    if (!isServed || (bFromDaily && !serie.NeedDailyUpdate())) return;
    serie.ResetDataSerieState();
    serie.SetDownloadProgress(0);
    serie.NotificaProgress(0);
    // Right after a new subscription the last trade in the quote can be from before the break.
    // LoadSerie would take it as the end and leave a gap, so live trades go the way below.
    if (!subscribe || !id.IsTradeSerie() || m_ParentAsset.IsReplay()) return LoadSerie(serie);
    m_bTradesWait = true;  // the quote has yet to learn what was traded meanwhile
    serie.CreateSerieValues();
  });
  LogPerformance(
      fmt::format("TCalcData.StartDataRequest: {} | Count:{} | ReSubscribe: {} | IsRTSubscribe: {}",
                  m_ParentAsset.GetAssetID().ToString(), m_lstDataSeries.size(), BoolToText(subscribe),
                  BoolToText(!FindTrades())),
      HighResNowNs() - start, PerformanceLogType::pltCalc);
}

void TCalcData::ReSendAllSeries() {
  m_bReSubscribe = true;
  // The service is chosen to fit the asset, or the check in StartDataRequest would skip its
  // series.
  StartDataRequest(m_ParentAsset.IsReplay() ? BrevantiServiceType::Replay : BrevantiServiceType::Lumeran,
                   false);
}

void TCalcData::ConnectionChanged(BrevantiServiceType nstService, bool bConnected) {
  if ((nstService == BrevantiServiceType::Replay) != m_ParentAsset.IsReplay()) return;
  // A loss is remembered and a connection does not wipe it out. StartDataRequest reads it when the
  // data are asked for again.
  m_bReSubscribe |= !bConnected;
  ForEachSerie([&](TCustomDataSerie& serie) { bConnected ? serie.Connect() : serie.Disconnect(); });
}

// ---- Replays

void TCalcData::PrepareReplayAction() {
  ForEachSerie([](TCustomDataSerie& serie) { serie.PrepareReplayAction(); });
}
void TCalcData::UpdateDataSeries() {
  ForEachSerie([](TCustomDataSerie& serie) {
    // Trades are left out; the other series create their values anew.
    if (!serie.DataSerieID().IsTradeSerie()) serie.CreateSerieValues();
  });
}
void TCalcData::RequestDataSeries(const TQuoteIdentifier& qidStart, const TQuoteIdentifier& qidEnd) {
  ForEachSerie([&](TCustomDataSerie& serie) { serie.RequestSerieValues(qidStart, qidEnd, 0); });
}

// Of a replay nothing that is still to come, and of days only those that are over.
std::shared_ptr<TPageDataSerie> TCalcData::GetLocalDataSerie(const DataSerieRequest& Request) {
  TDataSerieIdentifier id = Request.DataSerieID;
  // The request may come from a replay and name its exchange. The search needs the identifier of
  // this asset, while the copy below keeps the one that was asked for.
  id.AssetID = m_ParentAsset.GetAssetID();
  TCustomDataSerie* const serie = FindDataSerie(id);
  if (!serie || serie->Count() == 0) return nullptr;
  const bool isReplay = g_ExchangeManager.load()->IsReplay(Request.DataSerieID.AssetID.nBolsa);
  const TDateTime now = GetSynchronizedNow(isReplay);
  auto end = TQuoteIdentifier::FromDate(now);
  // With the replay clock at 10:30 on the 14th, days end with the 13th. Shorter items go up to the
  // last identifier before 10:30:00.001, so those stamped exactly 10:30 are included.
  if (isReplay) {
    end = IsDayOrLongerLevel(id.Level) ? TQuoteIdentifier::FromDate(DatePartOf(now) - 1)
                                       : TQuoteIdentifier::FromDate(AddMillisecondsTo(now, 1)).Prior();
  }
  // A live request may set its own end freely. In a replay it can move the end back but not past
  // the clock.
  if (IsGiven(Request.qidEnd) && (!isReplay || Request.qidEnd < end)) end = Request.qidEnd;

  int32_t first = 0, last = 0;
  serie->IndexOf(end, last);
  if (!IsGiven(Request.qidBegin) && Request.nCandles > 0 && !id.IsTradeSerie()) {
    // With last at 500 and 100 candles wanted, first is 400, and it does not fall below 0. Trades
    // are not counted this way; they go by their beginning.
    first = std::max(last - Request.nCandles, 0);
  } else if (!serie->IndexOf(Request.qidBegin, first)) {
    // The beginning itself is not there, so the copy starts with the item after the place that was
    // found.
    ++first;
  }
  if (first >= last) return nullptr;
  auto copy = std::make_shared<TPageDataSerie>(Request.DataSerieID);
  // Both ends belong to the copy, hence the one added to the difference.
  copy->AddBatch(serie->Serie(), first, last - first + 1);
  LogCalc(fmt::format("TCalcData.GetLocalDataSerie: {} | First={} Last={}", id.ToString(),
                      copy->FirstQuoteID().ToString(), copy->LastQuoteID().ToString()));
  return copy;
}

std::shared_ptr<TPageDataSerie> TCalcData::RequestLocalReplay(const DataSerieRequest& Request) {
  TAssetIdentifier original = m_ParentAsset.GetAssetID();
  // A replay takes its items from the asset on the exchange it was recorded from. If that asset is
  // not loaded here, or turns out to be this very object, there is no local answer.
  original.nBolsa = g_ExchangeManager.load()->GetReplayOrigExchange(original.nBolsa);
  auto* const data = dynamic_cast<TCalcData*>(m_Daemon.Loader().FindData(original));
  return data && data != this ? data->GetLocalDataSerie(Request) : nullptr;
}

// ---- For the series

double TCalcData::AjustaPreco(double dValue, TDateTime dtData) {
  // Without an adjust asset, as when there is no adjust manager, this and the four methods below
  // hand the value back unchanged.
  return m_AdjustAsset ? m_AdjustAsset->AjustaPreco(dValue, dtData, false) : dValue;
}
double TCalcData::AjustaVolume(double dValue, TDateTime dtData) {
  return m_AdjustAsset ? m_AdjustAsset->AjustaVolume(dValue, dtData, false) : dValue;
}
int64_t TCalcData::AjustaQuantidade(int64_t nQtd, TDateTime dtData) {
  return m_AdjustAsset ? m_AdjustAsset->AjustaQuantidade(nQtd, dtData, false) : nQtd;
}
double TCalcData::AddAdjustPrice(double dValue, TDateTime dtData, TDataserieAdjustType Type) {
  return m_AdjustAsset ? m_AdjustAsset->AddAdjustPrice(dValue, dtData, Type) : dValue;
}
int64_t TCalcData::AddAdjustQtd(int64_t nQtd, TDateTime dtData, TDataserieAdjustType Type) {
  return m_AdjustAsset ? m_AdjustAsset->AddAdjustQtd(nQtd, dtData, Type) : nQtd;
}

TSerieResults* TCalcData::SerieResults() {
  IDataLoader* const loader = g_DataLoader;
  // There may be no loader at all, so callers have to be ready for null.
  return loader ? loader->SerieResults() : nullptr;
}
TCustomAfterDateManager& TCalcData::AfterDateManager() { return m_Daemon.Loader().AfterManager(); }
TReleaseWatch& TCalcData::SubscribeTimeouts() { return m_Daemon.Loader().SubscribeTimeouts(); }
bool TCalcData::RequestQuoteSerieFromServer(const DataSerieRequest& Request) {
  return m_Daemon.RequestQuoteSerieFromServer(Request);
}
void TCalcData::SendRebuildRequest(const TDataSerieIdentifier& a_DataSerieID,
                                   const TQuoteIdentifier& a_qidEnd) {
  m_Daemon.SendRebuildRequest(a_DataSerieID, a_qidEnd);
}

// Not while it is being read.
void TCalcData::SetSerieToReload(TCustomDataSerie& serie) {
  // A series waits in the list once, however often it asks before the timer fires.
  if (std::ranges::find(m_lstReload, &serie) == m_lstReload.end()) m_lstReload.push_back(&serie);
  m_tmrReload.SetEnabled(true);
}
void TCalcData::OnReloadTimer() {
  m_tmrReload.SetEnabled(false);
  // The timer is stopped and the list emptied before the calls, so a series that asks again during
  // its reload gets a new round and does not change the list being walked.
  for (TCustomDataSerie* const serie : std::exchange(m_lstReload, {})) serie->ReloadSerie();
}

void TCalcData::FollowReplayClock(TCustomDataSerie& serie, bool a_bFollow) {
  // Taken out first in both cases, so that a series which follows twice is still in the list once.
  std::erase(m_lstReplaySync, &serie);
  if (a_bFollow) m_lstReplaySync.push_back(&serie);
}
void TCalcData::NotifyReplaySync(bool bPlaying) {
  constexpr int64_t kSlow = 500'000'000;  // ns
  // OnReplaySync can make series join or leave, so the loop walks a copy and looks each one up in
  // the real list before touching it.
  for (TCustomDataSerie* const serie : std::vector(m_lstReplaySync)) {
    if (std::ranges::find(m_lstReplaySync, serie) == m_lstReplaySync.end()) continue;  // has left meanwhile
    const std::string name = serie->ToString();
    CallTimed("TCalcDaemon.NotifyReplaySync: " + name + "] -> ", kSlow, PerformanceLogType::pltCalc, [&] {
      const std::string where = "TCalcDaemon.NotifyReplaySync : OBJECT=" + name + " ERROR=";
      // A series whose call fails is taken off the clock, or it would fail again with each later
      // notice. The others still get theirs.
      if (!CallReported(this, where, [&] { serie->OnReplaySync(bPlaying); }))
        FollowReplayClock(*serie, false);
    });
  }
}

}  // namespace kestro
