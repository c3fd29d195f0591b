/*
 * Holds the data series of one asset: makes them on demand, passes quotes, history and progress to
 * them, and drops them once nobody uses them. The daily serie is made first and lives as long as
 * the object; others come from cursors through Registrate or from the main side through
 * RequestQuoteSerie, and both look for an existing serie before making one. Unreg and Unrequest
 * lead to ReleaseDataSerie, which only starts a wait; ReleaseObjects erases the serie later. One
 * timer serves both delayed reloads and series that follow the replay clock. A replay can take its
 * history from the object of the original asset instead of a server.
 */
#include "calc/CalcDataU.h"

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
#include "dataload/IDataLoader.h"
#include "dataload/SerieResultsU.h"
#include "indicators/ICalcIndicatorManager.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "reference/ExchangeManagerU.h"
#include "series/DataSerieFactoryU.h"
#include "series/DataSerieUtilsU.h"
#include "series/TradeDataSerieU.h"
#include "series/VolumeProfileDataSerieU.h"
#include "startup/IDataFeedManager.h"

namespace kestro {
namespace {

// 90 seconds. A chart that is closed and soon reopened finds its serie still loaded.
constexpr int64_t kKeepUnused = 90'000'000'000;  // ns
constexpr uint32_t kSerieTimer = 100;            // ms

// An identifier counts as given only if its date is neither the "no quote" marker nor an empty
// date. Callers use this to tell an open end of a range from a real one.
bool IsGiven(const TQuoteIdentifier& id) { return id.dtDate != kNoQuoteDate && !IsEmptyDate(id.dtDate); }

}  // namespace

// The daily serie must be the first in the list: the destructor empties the list from the back,
// and ReleaseObjects takes a list of one as "only the daily serie is left".
TCalcData::TCalcData(TCalcDaemon& daemon, TCalcAsset& asset, TDateTime dtReplay)
    : m_Daemon(daemon),
      m_ParentAsset(asset),
      m_Indicators(CreateCalcIndicatorManager(*this)),
      m_tmrSeries(
          "TCalcData.m_tmrSeries", kSerieTimer, [this] { OnSerieTimer(); }, false) {
  if (!g_bAllowAssetData) throw std::logic_error("AssetData is not supposed to be created");
  // The folder has to exist before the first serie is made, since series are saved to files.
  platform::CreateFolders(GetSerieFolder(asset.GetAssetID()));
  m_DailyDataSerie = MakeSerie({asset.GetAssetID(), TDataSerieLevel::Day, 1, 1});
  StartDaily(dtReplay);
  // Both the manager and the asset's entry in it may be missing. m_AdjustAsset is then null, and
  // the adjust methods below hand values back unchanged.
  TCalcAdjustManager* const adjusts = daemon.AdjustManager();
  m_AdjustAsset = adjusts ? adjusts->GetAdjustAsset(asset.GetAssetID()) : nullptr;
  if (!m_AdjustAsset) return;
  m_AdjustAsset->SetData(this);
  m_AdjustAsset->AddAdjustListSubscriber(this);
}

TCalcData::~TCalcData() {
  // The indicators were created on top of this object, so they go while the series and the adjust
  // asset are still there.
  m_Indicators.reset();
  // The watch holds a plain pointer to this object, put there by ReleaseDataSerie, so it must be
  // taken out before the object is gone.
  m_Daemon.Loader().ReleaseWatch().Remove(this);
  if (m_AdjustAsset) {
    // Undoes the constructor's two steps in reverse order, so that no adjust list is announced to
    // an object that is being destroyed.
    m_AdjustAsset->RemoveAdjustListSubscriber(this);
    m_AdjustAsset->SetData(nullptr);
  }
  while (!m_lstDataSeries.empty()) m_lstDataSeries.pop_back();
}

// A replay with a date gets daily bars only up to the day before it, so that the day being
// replayed isn't known in advance. Anything else loads the usual history.
void TCalcData::StartDaily(TDateTime dtReplay) {
  constexpr int64_t kDay = 86'400'000;
  if (m_ParentAsset.IsReplay() && dtReplay > 0) {
    // For a replay at 14:30 on the 10th, the date part is the 10th at 00:00, and one day less
    // gives the 9th at 00:00 as the last bar asked for.
    const TDateTime before = AddMillisecondsTo(DatePartOf(dtReplay), -kDay);
    m_DailyDataSerie->RequestSerieValues({}, TQuoteIdentifier::FromDate(before), 0);
  } else {
    LoadSerie(*m_DailyDataSerie);
  }
}

// Asks for its history: of trades up to the last one that the quote knows.
void TCalcData::LoadSerie(TCustomDataSerie& serie) {
  // The quote may know no trade yet. The identifier is then not given, and a trade serie is loaded
  // without an upper end like the others.
  const TQuoteIdentifier last = m_ParentAsset.GetQuote().LastQuoteID();
  if (serie.DataSerieID().IsTradeSerie() && IsGiven(last)) return serie.CreateSerieValues(last);
  serie.CreateSerieValues();
}

// ---- Finding and making series

TCustomDataSerie* TCalcData::FindDataSerie(const TDataSerieIdentifier& id, TDateTime dtStart,
                                           TDateTime dtEnd) const {
  for (const auto& serie : m_lstDataSeries) {
    if (serie->DataSerieID() != id) continue;
    // Volume profiles may share one identifier and differ only in their dates, so those must match
    // as well. For other kinds of series the dates are ignored.
    const auto* const profile = dynamic_cast<const TVolumeProfileDataSerie*>(serie.get());
    if (!profile || (profile->StartDate() == dtStart && profile->EndDate() == dtEnd)) return serie.get();
  }
  return nullptr;
}

// Takes ownership and returns a reference to the serie itself. It stays valid while the list
// grows, because the list holds pointers.
TCustomDataSerie& TCalcData::AddSerie(std::unique_ptr<TCustomDataSerie> serie) {
  m_lstDataSeries.push_back(std::move(serie));
  return *m_lstDataSeries.back();
}

// Adds a serie without looking for an existing one, so callers search first. Returns null if the
// factory makes nothing for this identifier.
TCustomDataSerie* TCalcData::MakeSerie(const TDataSerieIdentifier& id) {
  // A book map is built on the trade serie. Trades() runs before the book map is added, so the
  // trades always stand earlier in the list, and code that walks it backwards meets the book map
  // first.
  const bool needsTrades = id.Level == TDataSerieLevel::BookMap;
  auto serie = CreateDataSerieOfKind(*this, id, needsTrades ? &Trades() : nullptr);
  return serie ? &AddSerie(std::move(serie)) : nullptr;
}

// Finds the trade serie or makes it, without loading it.
TCustomDataSerie& TCalcData::Trades() {
  const auto id = TDataSerieIdentifier::CreateTrade(m_ParentAsset.GetAssetID());
  TCustomDataSerie* const trades = FindDataSerie(id);
  return trades ? *trades : *MakeSerie(id);
}

// Runs the call on the serie with this identifier, or just logs its absence. A serie may have been
// erased while an answer for it was under way, so a miss is no error.
template <class Call>
void TCalcData::ForSerie(std::string_view strWhere, const TDataSerieIdentifier& id, Call&& call) const {
  if (TCustomDataSerie* const serie = FindDataSerie(id)) return call(*serie);
  LogCalc(fmt::format("TCalcData.{}: {} not found", strWhere, id.ToString()));
}

// ---- Who wants what

TCustomDataSerie& TCalcData::Registrate(TDataSerieIdentifier id, ICalcPriceSGDB* cursor, TDateTime dtStart,
                                        TDateTime dtEnd) {
  // Must come before the search: otherwise two spellings of the same parameters would give two
  // series.
  NormalizeSerieParams(id);
  TCustomDataSerie* serie = FindDataSerie(id, dtStart, dtEnd);
  if (!serie) {
    serie = MakeSerie(id);
    // When no serie can be made, the cursor is attached to the daily serie. The caller therefore
    // always gets a serie, but must not assume that it has the identifier it asked for.
    if (!serie) serie = m_DailyDataSerie;
    // The dates are set before loading, and they are also what FindDataSerie compares when the
    // history for this profile arrives.
    if (auto* const profile = dynamic_cast<TVolumeProfileDataSerie*>(serie))
      profile->SetDates(dtStart, dtEnd);
    // The daily serie was already loaded by the constructor, so the fallback must not load it
    // again.
    if (serie != m_DailyDataSerie) LoadSerie(*serie);
  }
  serie->AddSGDB(cursor);
  return *serie;
}

void TCalcData::Unreg(TCustomDataSerie& serie, ICalcPriceSGDB* cursor) {
  serie.RemoveSGDB(cursor);
  ReleaseDataSerie(serie);
}

// Starts the release of a serie without destroying it, so the reference stays valid afterwards.
// The daily serie only gives back memory; another one is marked and put under the watch if it has
// no subscribers left.
void TCalcData::ReleaseDataSerie(TCustomDataSerie& serie) {
  if (&serie == m_DailyDataSerie) {
    serie.Serie().ReleaseMemory();
  } else if (serie.TotalSubscriberCount() == 0) {
    serie.Release();
    m_Daemon.Loader().ReleaseWatch().Add(this, m_ParentAsset.GetAssetID());
  }
  // The main side no longer limits how often this serie reports, so a slower rate it had asked for
  // must not stay in force for the remaining users.
  if (!serie.InUseByMain()) serie.UpdateMainFrequency(TFrequencySerieUpdate::fsuRealTime);
}

// Erases series whose wait is over and returns true when none is left waiting. With a release at
// second 10, a call at second 60 finds 50 s and keeps the serie, while one at second 105 finds 95
// s and erases it.
bool TCalcData::ReleaseObjects() {
  const int64_t now = HighResNowNs();
  bool isWaiting = false;
  // Going backwards also keeps the index right after an erase, since only entries already visited
  // move.
  for (size_t index = m_lstDataSeries.size(); index-- > 0;) {  // a base after those that are built from it
    TCustomDataSerie& serie = *m_lstDataSeries[index];
    if (serie.ReleaseTime() == 0) continue;
    if (serie.TotalSubscriberCount() > 0) {
      // Somebody subscribed during the wait, so the mark is taken back and a later release starts
      // a full new wait.
      serie.Unrelease();
    } else if (now - serie.ReleaseTime() < kKeepUnused) {
      isWaiting = true;
    } else {
      // Read before the erase, because the reference to the serie dangles after it.
      const bool hadTrades = serie.DataSerieID().Level == TDataSerieLevel::BookMap;
      // The reload list holds plain pointers; the timer would otherwise call a serie that no
      // longer exists.
      std::erase(m_lstReload, &serie);
      m_lstDataSeries.erase(m_lstDataSeries.begin() + static_cast<ptrdiff_t>(index));
      if (!hadTrades) continue;
      // The book map may have been the last user of the trades. If so, their own wait begins now,
      // which is why the result has to say that something is still waiting.
      ReleaseDataSerie(Trades());
      isWaiting = true;
    }
  }
  // With only an unused daily serie left, the whole asset is offered for unsubscription.
  if (m_lstDataSeries.size() == 1 && m_DailyDataSerie->TotalSubscriberCount() == 0)
    m_Daemon.AddToUnsubscribeCandidates(m_ParentAsset.GetAssetID(), true);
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
  NormalizeSerieParams(id);
  TCustomDataSerie* serie = FindDataSerie(id);
  const bool isNew = !serie;
  if (isNew) serie = MakeSerie(id);
  if (!serie) return;
  serie->IncreaseRequestPriority(Request.nPriority);
  serie->SetInUseByMain(true);
  serie->UpdateMainFrequency(Request.fsuFrequency);
  // One flag says "exclude" and the other "show", so equal values mean that they disagree:
  // excluded while it should be shown, or the reverse. A new serie needs no such correction.
  if (!isNew && serie->ExcludeAfter() == g_bShowIntraAfter) serie->RefreshAfterMarket(g_bShowIntraAfter);
  const TQuoteIdentifier first = serie->FirstQuoteID();
  // A new serie with no given start gets its full history. The cases below depend on this order,
  // as each one relies on those before it having been ruled out.
  if (isNew && !IsGiven(Request.qidStart)) {
    LoadSerie(*serie);
  } else if (IsGiven(Request.qidStart) && serie->Count() > 0 && Request.qidStart < first) {
    // Only the missing front part is asked for. With data from 10:00 on and a start of 09:00, the
    // request runs from 09:00 to just before the first loaded quote.
    serie->RequestSerieValues(Request.qidStart, first.Prior(), 0);
  } else if (IsGiven(Request.qidStart)) {
    serie->RequestSerieValues(Request.qidStart, Request.qidEnd, 0);
  } else if (!isNew && serie->Count() == 0) {
    LogCalc("TCalcData.RequestQuoteSerie: " + id.ToString() + " | Request Serie Fallback");
    LoadSerie(*serie);
  } else if (!isNew) {
    // The data is already here and no download will follow, so completion is reported at once;
    // otherwise the requester would wait for progress.
    serie->NotificaProgress(100);
  }
  // Unrequest compares its own time with this one. A request stamped 200 survives a late
  // cancellation stamped 150, and also one stamped 200.
  serie->SetRequestTime(Request.nTimeStamp);
  serie->AddQuotesMainSafe();
}

void TCalcData::Unrequest(const RequestSerieRec& Request) {
  if (Request.ReqType != TRequestSerieType::rstQuote) return m_Indicators->Unrequest(Request);
  TDataSerieIdentifier id = Request.DataSerieID;
  NormalizeSerieParams(id);
  TCustomDataSerie* const serie = FindDataSerie(id);
  if (!serie || serie->RequestTime() >= Request.nTimeStamp) return;  // somebody came back meanwhile
  serie->SetInUseByMain(false);
  serie->SetClonedToMain(false);
  ReleaseDataSerie(*serie);
}

void TCalcData::RefreshQuoteSerie(const TDataSerieIdentifier& DataSerieID) {
  ForSerie("RefreshQuoteSerie", DataSerieID, [&](TCustomDataSerie& serie) {
    // Trades are rebuilt up to the last one that the quote knows; other series are sent an empty
    // end.
    SendRebuildRequest(DataSerieID, DataSerieID.IsTradeSerie() ? m_ParentAsset.GetQuote().LastQuoteID()
                                                               : TQuoteIdentifier());
    serie.AddQuotesMainSafe();
  });
}

void TCalcData::RefreshFrequency(const TDataSerieIdentifier& DataSerieID,
                                 TFrequencySerieUpdate fsuFrequency) {
  ForSerie("RefreshFrequency", DataSerieID,
           [&](TCustomDataSerie& serie) { serie.UpdateMainFrequency(fsuFrequency); });
  m_Indicators->NotifyFrequencyChanged(DataSerieID, fsuFrequency);
}
void TCalcData::ResetCandleCloseTimer(const TDataSerieIdentifier& DataSerieID) {
  ForSerie("ResetCandleCloseTimer", DataSerieID,
           [](TCustomDataSerie& serie) { serie.ResetCandleCloseTimerInterval(); });
}

bool TCalcData::IsBaseDailyOnly() const {
  return std::ranges::all_of(m_lstDataSeries, [](const auto& serie) {
    const TDataSerieIdentifier& id = serie->DataSerieID();
    return id.IsDailySerie() || id.Level == TDataSerieLevel::BookMap || id.Level == TDataSerieLevel::Volume;
  });
}

// ---- Days

int32_t TCalcData::DailyCount() const { return m_DailyDataSerie->Count(); }

// The quote's values come from GetValues, while the mark price and dRawClose are read from the
// stored item. If there is no item at this index, those two keep their defaults.
ICalcData::TDailyBar TCalcData::GetDailyQuote(int32_t nIndex) const {
  TDailyBar bar;
  static_cast<QuoteRec&>(bar.Quote) = m_DailyDataSerie->GetValues(nIndex);
  if (const auto* const day = static_cast<const QuoteMarkRec*>(m_DailyDataSerie->GetItem(nIndex))) {
    bar.Quote.dMarkPrice = day->dMarkPrice;
    bar.dRawClose = day->dClose;
  }
  return bar;
}

// Reduces the quote to its day, so that updates at different times of one day share one
// identifier: a date of 45000.6 becomes 45000.0 with quote number 0.
void TCalcData::AddQuoteDaily(const QuoteMarkRec& Quote) {
  QuoteMarkRec day = Quote;
  day.dtDate = DatePartOf(day.dtDate);
  day.nQuoteNumber = 0;
  m_DailyDataSerie->AddQuote(&day, true);
}

TQuoteIdentifier TCalcData::LastTradeID() const {
  const TCustomDataSerie* const trades =
      FindDataSerie(TDataSerieIdentifier::CreateTrade(m_ParentAsset.GetAssetID()));
  return trades ? trades->LastQuoteID() : TQuoteIdentifier();
}

// ---- What the servers send

void TCalcData::AddQuotes(const TSerieSignals& Signals) {
  constexpr size_t kFlood = 1'000, kMostAlone = 3;
  const size_t count = Signals.lstSignals.size();
  // A flood is only logged; its quotes are still applied below.
  if (count > kFlood) LogError(fmt::format("TCalcData.AddQuotes: Flood Quotes : {}", count));
  TCustomDataSerie* const serie = FindDataSerie(Signals.DataSerieID);
  if (!serie) return;
  // The trade serie takes the whole batch at once, including the cancels and trade signals that
  // the loop below discards for other series.
  if (auto* const trades = dynamic_cast<TTradeDataSerie*>(serie)) return trades->AddQuotes(Signals);
  // Up to three signals count as single updates, and more as a batch. The items are told which it
  // is, and the refresh is requested once after the loop.
  const bool isAlone = count <= kMostAlone;
  const size_t size = serie->DataSerieID().GetItemSize();
  for (const TSerieSignal& signal : Signals.lstSignals) {
    std::visit(
        [&]<class Value>(const Value& value) {
          // A bare identifier carries no values: it means that the quote is to be deleted.
          if constexpr (std::is_same_v<Value, TQuoteIdentifier>) {
            serie->DeleteQuote(value, isAlone);
          } else if constexpr (std::is_same_v<Value, TradeCancel> || std::is_same_v<Value, IntraSignal>) {
            LogError("TCalcData.AddQuotes: " + serie->ToString() + " | Discarded " +
                     QuoteTypeToString(signal.QuoteType()));
          } else if (sizeof value >= size) {  // an update begins with the item
            serie->AddQuote({&value, size}, isAlone);
          }
        },
        signal.Value);
  }
  serie->NotifyNeedRefresh();
}

void TCalcData::AddDataSerieHistory(std::shared_ptr<TPageDataSerie> lstData, DataSerieRequest Request) {
  // The dates of the request are needed to pick the right volume profile among several with the
  // same identifier.
  TCustomDataSerie* const serie =
      FindDataSerie(Request.DataSerieID, Request.qidBegin.dtDate, Request.qidEnd.dtDate);
  const std::string text = Request.DataSerieID.ToString();
  if (!serie || !lstData) {
    return LogPerformance("TCalcData.AddDataSerieHistory : Cannot update serie history. " + text, 0,
                          PerformanceLogType::pltCalc);
  }
  serie->SetDownloadProgress(100);
  CallReported(this, "TCalcData.AddDataSerieHistory: " + text + " ",
               [&] { serie->AddHistory(std::move(lstData), Request); });
}

void TCalcData::AddSerieChecksum(ChecksumResult Result) {
  ForSerie("AddSerieChecksum", Result.DataSerieID,
           [&](TCustomDataSerie& serie) { serie.AddSerieChecksum(Result.PageSeries, Result.lstDates); });
}
void TCalcData::AddQuoteSerieProgress(const TDataSerieIdentifier& DataSerieID, int32_t nProgress) {
  ForSerie("AddQuoteSerieProgress", DataSerieID, [&](TCustomDataSerie& serie) {
    serie.SetDownloadProgress(nProgress);
    serie.NotificaProgress(nProgress);
  });
}
void TCalcData::SubscribeFail(const TDataSerieIdentifier& DataSerieID) {
  ForSerie("SubscribeFail", DataSerieID, [](TCustomDataSerie& serie) { serie.SubscribeFail(); });
}
void TCalcData::CreateSerieLocally(const TDataSerieIdentifier& DataSerieID) {
  if (DataSerieID.Level == TDataSerieLevel::Volume) return;
  ForSerie("CreateSerieLocally", DataSerieID,
           [](TCustomDataSerie& serie) { serie.CreateSerieValuesLocally(); });
}

void TCalcData::SaveSerie(const TDataSerieIdentifier& DataSerieID) {
  ForSerie("SaveSerie", DataSerieID, [](TCustomDataSerie& serie) { serie.SaveToFile(); });
}

void TCalcData::ComputeChecksum() {
  IDataChecker* const checker = m_Daemon.DataChecker();
  const TNewTickerInfo& info = m_ParentAsset.Info();
  for (const auto& serie : m_lstDataSeries) {
    // An empty serie has nothing to compare, and there may be no checker at all.
    if (checker && serie->Count() > 0) {
      checker->CheckDataSerie({.DataSerieID = serie->DataSerieID(),
                               .dtStart = serie->GetChecksumDate(),
                               .dtFirstDaily = info.dtFirstDaily,
                               .dtFirstTrade = info.dtFirstTrade});
    }
  }
}

void TCalcData::UpdateAssetInfo() {
  for (const auto& serie : m_lstDataSeries) serie->UpdateAssetInfo();
}
void TCalcData::RefreshMarketTime(TDateTime dtNow) { m_ParentAsset.UpdateAssetHours(dtNow); }
void TCalcData::FullProgressAll() {
  for (const auto& serie : m_lstDataSeries) serie->RefreshData();
  m_Indicators->FullProgressAll();
}

// ---- Connections

void TCalcData::StartDataRequest(BrevantiServiceType nstService, bool bFromDaily) {
  const int64_t start = HighResNowNs();
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // The flag is taken and cleared together, so one loss of connection leads to one round of
  // subscriptions.
  const bool subscribe = std::exchange(m_bReSubscribe, false) && dataFeed;
  if (subscribe && !m_ParentAsset.ManualTinyBookSubs())
    dataFeed->SubscribeTinyBook(m_ParentAsset.GetAssetID());
  for (const auto& serie : m_lstDataSeries) {
    const TDataSerieIdentifier& id = serie->DataSerieID();
    if (subscribe && id.Level != TDataSerieLevel::BookMap && id.Level != TDataSerieLevel::Volume)
      dataFeed->SubscribeDataSerie(id, serie->CurrentFrequency());
    // Replay assets are served by the replay service alone, and other assets by the remaining
    // services. A series load is skipped when the service that came up is not the asset's own.
    const bool isServed = (nstService == BrevantiServiceType::Replay) == m_ParentAsset.IsReplay();
    if (!isServed || (bFromDaily && !serie->NeedDailyUpdate())) continue;
    // The state is reset before loading, so that the serie starts anew and progress runs from 0
    // again.
    serie->ResetDataSerieState();
    serie->SetDownloadProgress(0);
    serie->NotificaProgress(0);
    LoadSerie(*serie);
  }
  LogPerformance(
      fmt::format("TCalcData.StartDataRequest: {} | Count:{} | ReSubscribe: {}",
                  m_ParentAsset.GetAssetID().ToString(), m_lstDataSeries.size(), BoolToText(subscribe)),
      HighResNowNs() - start, PerformanceLogType::pltCalc);
}

void TCalcData::ReSendAllSeries() {
  // Set by hand so that StartDataRequest subscribes again even though no connection was lost.
  m_bReSubscribe = true;
  StartDataRequest(m_ParentAsset.IsReplay() ? BrevantiServiceType::Replay : BrevantiServiceType::Lumeran,
                   false);
}

void TCalcData::ConnectionChanged(BrevantiServiceType nstService, bool bConnected) {
  if ((nstService == BrevantiServiceType::Replay) != m_ParentAsset.IsReplay()) return;
  // Only a loss sets the flag. A new connection leaves it alone, because StartDataRequest still
  // has to see it.
  m_bReSubscribe |= !bConnected;
  for (const auto& serie : m_lstDataSeries) bConnected ? serie->Connect() : serie->Disconnect();
}

// ---- Replays

void TCalcData::PrepareReplayAction() {
  for (const auto& serie : m_lstDataSeries) serie->PrepareReplayAction();
}
void TCalcData::UpdateDataSeries() {
  for (const auto& serie : m_lstDataSeries) {
    if (!serie->DataSerieID().IsTradeSerie()) serie->CreateSerieValues();
  }
}
void TCalcData::RequestDataSeries(const TQuoteIdentifier& qidStart, const TQuoteIdentifier& qidEnd) {
  for (const auto& serie : m_lstDataSeries) serie->RequestSerieValues(qidStart, qidEnd, 0);
}

// Up to the clock, and on with the next tick.
std::shared_ptr<TPageDataSerie> TCalcData::GetLocalDataSerie(const DataSerieRequest& Request) {
  TDataSerieIdentifier id = Request.DataSerieID;
  // The request may come from a replay with its own asset identifier. The search uses this asset,
  // while the copy made below carries the requested identifier.
  id.AssetID = m_ParentAsset.GetAssetID();
  TCustomDataSerie* const serie = FindDataSerie(id);
  if (!serie || serie->Count() == 0) return nullptr;
  const bool isReplay = g_ExchangeManager.load()->IsReplay(Request.DataSerieID.AssetID.nBolsa);
  const TDateTime now = GetSynchronizedNow(isReplay);
  // For a replay, daily and longer bars end with the previous day, since today's bar already holds
  // prices from later than the replay clock. Dates count in days, so minus 1 is one day.
  auto end = TQuoteIdentifier::FromDate(isReplay && IsDayOrLongerLevel(id.Level) ? DatePartOf(now) - 1
                                                                                 : AddMillisecondsTo(now, 1));
  if (IsGiven(Request.qidEnd)) end = std::min(end, Request.qidEnd);
  int32_t first = 0, last = 0;
  serie->IndexOf(end, last);
  if (IsGiven(Request.qidBegin)) {
    if (Request.qidBegin < serie->GetQuoteID(0)) return nullptr;  // the server has more
    if (!serie->IndexOf(Request.qidBegin, first)) ++first;
  } else if (Request.nCandles > 0) {
    first = std::max(last - Request.nCandles, 0);
  }
  if (first >= last) return nullptr;
  auto copy = std::make_shared<TPageDataSerie>(Request.DataSerieID);
  copy->AddBatch(serie->Serie(), first, last - first + 1);
  return copy;
}

// Looks up the asset on the exchange that this replay was recorded from. Null, when that asset
// isn't loaded or turns out to be this very one, tells the caller that there is no local history.
std::shared_ptr<TPageDataSerie> TCalcData::RequestLocalReplay(const DataSerieRequest& Request) {
  TAssetIdentifier original = m_ParentAsset.GetAssetID();
  original.nBolsa = g_ExchangeManager.load()->GetReplayOrigExchange(original.nBolsa);
  auto* const data = dynamic_cast<TCalcData*>(m_Daemon.Loader().FindData(original));
  return data && data != this ? data->GetLocalDataSerie(Request) : nullptr;
}

// ---- For the series

double TCalcData::AjustaPreco(double dValue, TDateTime dtData) {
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

void TCalcData::SetSerieToReload(TCustomDataSerie& serie) {
  // A serie that asks several times before the timer fires is reloaded once.
  if (std::ranges::find(m_lstReload, &serie) == m_lstReload.end()) m_lstReload.push_back(&serie);
  m_tmrSeries.SetEnabled(true);
}

void TCalcData::FollowReplayClock(TCustomDataSerie& serie, bool a_bFollow) {
  // Removing first makes a repeated call harmless: the serie is never listed twice, and "don't
  // follow" needs no separate search.
  std::erase(m_lstReplaySync, &serie);
  if (!a_bFollow) return;
  m_lstReplaySync.push_back(&serie);
  m_tmrSeries.SetEnabled(true);
}

void TCalcData::OnSerieTimer() {
  // The list is emptied before the loop, so a serie that calls SetSerieToReload during its reload
  // goes into the fresh list and waits for the next tick.
  for (TCustomDataSerie* const serie : std::exchange(m_lstReload, {})) serie->ReloadSerie();
  const TReplayClock clock = GetReplayClock();
  // Exchanged on its own line, because the || below would skip it whenever the speed alone has
  // changed, and the old state would then be compared again at the next tick.
  const bool wasPlaying = std::exchange(m_bReplayPlaying, clock.bIsPlaying);
  if (std::exchange(m_dReplaySpeed, clock.dSpeed) != clock.dSpeed || wasPlaying != clock.bIsPlaying) {
    // Works on a copy, since a serie may call FollowReplayClock from inside OnReplaySync and
    // change the list.
    for (TCustomDataSerie* const serie : std::vector(m_lstReplaySync)) serie->OnReplaySync(clock.bIsPlaying);
  }
  // The timer stops when nobody follows the clock and no reload is pending; SetSerieToReload and
  // FollowReplayClock start it again.
  m_tmrSeries.SetEnabled(!m_lstReplaySync.empty() || !m_lstReload.empty());
}

}  // namespace kestro
