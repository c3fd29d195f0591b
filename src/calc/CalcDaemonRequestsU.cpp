// What the calculation thread is asked for, and what it asks of the servers.
#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "calc/CalcAdjustManagerU.h"
#include "calc/CalcDaemonU.h"
#include "calc/IDataChecker.h"
#include "core/RegistryUtilsU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "indicators/ICalcIndicatorManager.h"
#include "indicators/IExportCSV.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/LoginRecords.h"
#include "records/RecordText.h"

namespace kestro {

// The start after a login

void TCalcDaemon::StartDataRequest(BrevantiServiceType nstService, const TServerExchanges& arExchanges,
                                   bool bFromDaily) {
  // The arguments are captured by value, since the task runs on the calculation thread after this
  // call may have returned and its references have ended.
  Call(WM_START_DATA_REQUEST, [=, this] { HandleStartDataRequest(nstService, arExchanges, bFromDaily); });
  LogPerformance("TCalcDaemon.StartDataRequest: " + BrevantiServiceTypeToString(nstService) +
                     " FromDaily: " + (bFromDaily ? "-1" : "0"),
                 0, PerformanceLogType::pltCalc);
}

void TCalcDaemon::SetInitialized(const TServerExchanges& arExchanges, bool bInitialized) {
  for (const TServerExchangeRec& exchange : arExchanges) {
    // RequestQuoteSerieFromServer() reads this flag to choose between sending a request and
    // keeping it until the exchange is started.
    m_dctInitialized[exchange] = bInitialized;
    LogCalc("TCalcDaemon.SetInitialized: Exchange=" + exchange.ToString() +
            " Initialized=" + BoolToText(bInitialized));
  }
}

void TCalcDaemon::HandleStartDataRequest(BrevantiServiceType nstService, const TServerExchanges& arExchanges,
                                         bool bFromDaily) {
  // A copy of the list as it is now; the calls below all get the same one.
  const TServerExchanges all = *m_arExchanges.Get();
  // An empty list stands for all known exchanges here. The flags are set before the kept requests
  // are sent, so a request that comes after this goes straight to the feed.
  SetInitialized(arExchanges.empty() ? all : arExchanges, true);
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // The feed is started before it gets the requests that were kept for these exchanges.
  if (dataFeed) dataFeed->StartDataRequest(nstService, arExchanges);
  LogPerformance("TCalcDaemon.HandleStartDataRequest Queue: " + std::to_string(m_lstPendingRequests.size()),
                 0, PerformanceLogType::pltCalc);
  // Going backwards lets an entry be erased without moving those still to be visited: with three
  // requests the order is 2, 1, 0, and erasing 1 leaves 0 in its place. Without a feed the loop
  // does not begin and the requests are kept.
  for (size_t index = m_lstPendingRequests.size(); dataFeed && index-- > 0;) {  // the newest first
    const DataSerieRequest& request = m_lstPendingRequests[index];
    // Requests for exchanges that are not part of this start stay in the list for a later one.
    if (!ContainsServerExchangeRec(arExchanges, FindExchange(request.DataSerieID.AssetID.nBolsa))) continue;
    dataFeed->RequestQuoteSerie(request);
    LogPerformance("TCalcDaemon.HandleStartDataRequest Request: " + request.ToString(), 0,
                   PerformanceLogType::pltCalc);
    // Must come last in the loop, because request refers to this very element.
    m_lstPendingRequests.erase(m_lstPendingRequests.begin() + static_cast<ptrdiff_t>(index));
  }
  if (m_AdjustManager)
    m_AdjustManager->StartDataRequest(nstService == BrevantiServiceType::Replay, arExchanges, all);
  m_AssetManager.StartDataRequest(nstService, arExchanges, bFromDaily);
}

// Requests for series

void TCalcDaemon::HandleRequestSerie(RequestSerieRec request) {
  // The text and the AssetID are taken now, because request is moved away below while the log and
  // the error handling still need them.
  const std::string text = RequestSerieRecToString(request);
  const TAssetIdentifier AssetID = request.DataSerieID.AssetID;
  const int64_t start = HighResNowNs();
  try {
    if (!request.bRequest) {  // what is gone needs nothing given back
      if (ICalcData* const data = m_AssetManager.FindData(AssetID)) data->Unrequest(request);
      return LogPerformance("TCalcDaemon.HandleRequestSerie: " + text + " |", HighResNowNs() - start,
                            PerformanceLogType::pltCalc);
    }
    // Such an indicator depends on the tiny book, so its asset has to be made in another way than
    // for other requests.
    const bool readsOffers =
        request.ReqType == TRequestSerieType::rstIndicator && ReadsBestOffers(request.itpIndicator);
    TCalcAsset* const asset = m_AssetManager.GetAsset(AssetID, !readsOffers);
    // False means that the tiny book is not left to a later manual subscription. An asset that
    // already has data skips this step.
    if (asset && readsOffers && !asset->Data()) m_AssetManager.AddNewAsset(AssetID, false);
    ICalcData* const data = asset ? m_AssetManager.MakeData(*asset) : nullptr;
    if (!data) return;
    LogCalc("TCalcDaemon.HandleRequestSerie: Start " + text);
    // The request is given away here and must not be read afterwards. What comes back is only used
    // as a name in the log.
    const std::string strategy = data->Request(std::move(request));
    LogPerformance("TCalcDaemon.HandleRequestSerie: End   " + text + " |" +
                       (strategy.empty() ? "" : " Name=\"" + strategy + "\" |"),
                   HighResNowNs() - start, PerformanceLogType::pltCalc);
  } catch (...) {
    const std::string error = CurrentExceptionText();
    // Giving a request back runs inside the same try block, so a failure there marks the ticker as
    // well.
    WriteCorruptTicker(AssetID.ToString());  // reloaded at the next start
    TExceptionObject::SilentException(this, "TCalcDaemon.HandleRequestSerie: " + text + " Error=" + error);
  }
}

void TCalcDaemon::HandleExportCSV(const TConfigExportCSV& config) {
  // Each asset gets an export of its own. The returned objects are kept in m_lstCSVExport until
  // WM_EXPORT_CSV_FINISHED clears the whole list or the thread ends.
  for (const TAssetIdentifier& AssetID : config.lstAssets)
    m_lstCSVExport.push_back(RequestExport2Csv(*this, AssetID, config));
}

// A few steps at a time, so that other messages get through.
void TCalcDaemon::HandleContinueCalc() {
  constexpr int kSteps = 5;
  int64_t pause = 200;  // ms
  for (int step = 0; step < kSteps; ++step) {
    const std::optional<ContinueCalcRec> job = m_mhContinueCalc.Get();
    // An empty queue ends the chain, since nothing is resent; the next job has to start it again.
    if (!job) return;
    // The shortest wait of the batch wins, within 0 and 200 ms. Timers of 500, 50 and 100 give
    // 200, then 50, then 50 again, and a negative one counts as 0.
    pause = std::clamp<int64_t>(job->nTimer, 0, pause);
    CallReported(this, "TCalcDaemon.HandleContinueCalc: ", [&] {
      // The asset is looked up anew for each step, as its data may be gone since the job was
      // queued. Such a job is dropped.
      if (ICalcData* const data = m_AssetManager.FindData(job->AssetID))
        data->Indicators()->ContinueCalc(job->nID);
    });
  }
  // Reached only after five full steps. If they happened to empty the queue, the next message
  // finds no job and stops there.
  m_mhContinueCalc.Resend(static_cast<int32_t>(pause));
}

void TCalcDaemon::CreateSerieLocally(const TDataSerieIdentifier& a_DataSerieID) {
  Call(WM_CREATE_SERIE_LOCALLY, [=, this] {
    if (ICalcData* const data = m_AssetManager.FindData(a_DataSerieID.AssetID))
      data->CreateSerieLocally(a_DataSerieID);
  });
}

void TCalcDaemon::ResetCandleCloseTimers(const std::vector<TDataSerieIdentifier>& series) {
  const std::string where = "TCalcDaemon.HandleResetDataSerieCandleCloseTimer: ";
  LogCalc(where + "Count=" + std::to_string(series.size()));
  for (const TDataSerieIdentifier& serie : series) {
    const TCalcAsset* const asset = m_AssetManager.FindAsset(serie.AssetID);
    // A series that cannot be found is only logged, and the remaining ones are still reset.
    const bool isFound = asset && asset->Data() && asset->Data()->ResetCandleCloseTimer(serie);
    LogCalc(where + serie.ToString() + (!asset ? " Asset=nill" : isFound ? "" : " DataSerie=nill"));
  }
}

bool TCalcDaemon::RequestQuoteSerieFromServer(const DataSerieRequest& request) {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // An exchange seen for the first time gets a false entry from the lookup, so its requests are
  // kept too. False tells the caller that nothing was sent; HandleStartDataRequest() sends the
  // request once the exchange is started.
  if (!dataFeed || !m_dctInitialized[FindExchange(request.DataSerieID.AssetID.nBolsa)]) {
    m_lstPendingRequests.push_back(request);
    return false;
  }
  dataFeed->RequestQuoteSerie(request);
  return true;
}

void TCalcDaemon::SendRebuildRequest(const TDataSerieIdentifier& a_DataSerieID,
                                     const TQuoteIdentifier& a_qidEnd) {
  constexpr int32_t kTrades = 102'400, kCandles = 10'000;
  DataSerieRequest request{.DataSerieID = a_DataSerieID, .nCandles = kCandles, .bFromChecksum = true};
  request.nPriority = 10;
  // These series are asked for by a span of time, from the start of the session to a_qidEnd. The
  // others are asked for by a number of candles, with neither begin nor end set.
  const bool isByTime = a_DataSerieID.IsTradeSerie() ||
                        (a_DataSerieID.Level == TDataSerieLevel::PriceAction && a_DataSerieID.Offset == 1);
  if (isByTime) {
    TMarketSession session;
    // Fills session with the trading session for the date and ticker of the request; its start
    // becomes the begin of the span.
    m_AssetManager.AfterManager().GetSession(a_qidEnd.dtDate, a_DataSerieID.AssetID.nBolsa, session,
                                             a_DataSerieID.AssetID.strTicker);
    request.qidBegin = TQuoteIdentifier::FromDate(session.dtStart);
    request.qidEnd = request.qidOriginalEnd = a_qidEnd;
    request.nCandles = kTrades;
    // Progress is measured in milliseconds of market time: a session from 10:00 with an end at
    // 10:30 gives a total of 1,800,000.
    request.nBatchesTotalProgress = AbsMillisecondsBetween(a_qidEnd.dtDate, session.dtStart);
    request.lstBatches.emplace();
  }
  LogKestro("TDataFeedManager.SendRebuildRequest: " + a_DataSerieID.ToString());
  // Goes to the feed directly and not by way of the pending list, so neither the state of the
  // exchange nor a missing feed makes it wait.
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->RequestQuoteSerie(request);
  SendStatistic(TStatisticType::stChecksum, a_DataSerieID.ToString(), "Rebuild");
}

void TCalcDaemon::SaveSerieBeforeChecksum(const DataSerieChecksumRequest& request,
                                          DataSerieChecksumAssetRec result) {
  const TCalcAsset* const asset = m_AssetManager.FindAsset(request.DataSerieID.AssetID);
  // The series is saved before the result is handed on, and also when there is no checker.
  if (asset && asset->Data()) asset->Data()->SaveSerie(request.DataSerieID);
  // An asset that is not found counts as no index. The result is moved, so it belongs to the
  // checker afterwards.
  if (m_DataChecker) m_DataChecker->AddChecksumResult(request, std::move(result), asset && asset->IsIndex());
}

// Corporate events

void TCalcDaemon::RequestAdjusts(const TAssetIdentifier& AssetID) {
  // The data is made first, so that there is something to apply the corporate events to when they
  // come.
  if (TCalcAsset* const asset = m_AssetManager.GetAsset(AssetID)) m_AssetManager.MakeData(*asset);
  if (m_AdjustManager) m_AdjustManager->RequestAdjusts(AssetID);
}

void TCalcDaemon::ChangeAdjustState(bool bAdjusts, bool bSplits) {
  // Asking again for the view that is already set ends here, and a change that is still being
  // worked off goes on undisturbed.
  if (!m_AdjustManager || m_AdjustManager->View() == TAdjustView{bAdjusts, bSplits}) return;
  const int64_t now = HighResNowNs();
  // Anything but 0 means that an earlier change has not reached all its assets. Its time so far is
  // logged, and the new list below replaces what was left of it.
  if (m_nPendingAdjustDelay != 0) {
    LogPerformance("TCalcDaemon.ChangeAdjustAssets: Partial Execution", now - m_nPendingAdjustDelay,
                   PerformanceLogType::pltCalc);
  }
  // Who waits for assets that show the new view already learns that nothing will change.
  const std::vector<TAssetIdentifier> waited = std::move(m_lstPendingChangeAdjust);
  m_lstPendingChangeAdjust = m_AdjustManager->ChangeAdjustView({bAdjusts, bSplits});
  // When splits are switched on and off again before an asset had its turn, that asset still shows
  // the view now wanted. It needs no new computation, so its indicators are told that they are
  // complete.
  for (const TAssetIdentifier& AssetID : waited) {
    ICalcData* const data = m_AssetManager.FindData(AssetID);
    const TCalcAdjustAsset* const adjusts = m_AdjustManager->FindAsset(AssetID, false);
    if (data && adjusts && adjusts->View() == m_AdjustManager->View()) data->Indicators()->FullProgressAll();
  }
  LogPerformance(RecordText("TCalcDaemon.ChangeAdjustAssets: Pending ", m_lstPendingChangeAdjust.size(),
                            " / ", m_AdjustManager->AssetCount(), " | Global: ShowAdjusts: ", bAdjusts,
                            " ShowSplits: ", bSplits, " |"),
                 HighResNowNs() - now, PerformanceLogType::pltCalc);
  // The start time doubles as the sign that a change is under way, until
  // HandleChangeAdjustAssets() sets it back to 0.
  m_nPendingAdjustDelay = now;
  // A message from an earlier change may still be queued. That does no harm, since each takes at
  // most one asset and one that finds nothing left to do just returns.
  SafePostThreadMessage(m_Thread.Id(), WM_ASSET_ADJUST);
}

// One asset at a time, since its indicators are computed again.
void TCalcDaemon::HandleChangeAdjustAssets() {
  if (!m_lstPendingChangeAdjust.empty()) {
    const TAssetIdentifier AssetID = std::move(m_lstPendingChangeAdjust.back());
    // Taken off the list before the work begins, so an asset that fails is not tried again and the
    // chain goes on with the next one.
    m_lstPendingChangeAdjust.pop_back();
    CallReported(this, "TCalcDaemon.HandleChangeAdjustAssets: ", [&] { ChangeAdjustAsset(AssetID); });
  }
  // Each message posts the next one while assets are left. Messages that are already queued get
  // their turn in between.
  if (!m_lstPendingChangeAdjust.empty()) return SafePostThreadMessage(m_Thread.Id(), WM_ASSET_ADJUST);
  if (m_nPendingAdjustDelay == 0) return;
  // The exchange reads the start and clears it in one step, so the total is logged once for a
  // change and a surplus message stops at the test above.
  LogPerformance("TCalcDaemon.HandleChangeAdjustAssets: Total Execution",
                 HighResNowNs() - std::exchange(m_nPendingAdjustDelay, 0), PerformanceLogType::pltCalc);
}

void TCalcDaemon::ChangeAdjustAsset(const TAssetIdentifier& AssetID) {
  constexpr int64_t kSlow = 500'000'000;  // ns
  const int64_t start = HighResNowNs();
  const TAdjustView& view = m_AdjustManager->View();
  TCalcAdjustAsset* const adjusts = m_AdjustManager->FindAsset(AssetID, false);
  // A copy, taken before the change; without an adjust asset it is a default view that serves only
  // the log below.
  const TAdjustView shown = adjusts ? adjusts->View() : TAdjustView();
  // The asset may have gone since the list was made, or may show the wanted view already.
  // Computing its indicators again is avoided then, and the log tells which case it was.
  if (adjusts && shown != view) {
    adjusts->ChangeAdjustView(view);
  } else {
    LogCalc(RecordText(
        "TCalcDaemon.HandleChangeAdjustAssets: did'nt change adjust view [", AssetID.ToString(),
        "] | AdjustAssetIsNil=", !adjusts, " | AdjustAsset.ShowAdjusts=", shown.bAdjusts,
        " | m_AdjustManager.ShowAdjusts=", view.bAdjusts, " | AdjustAsset.ShowSplits=", shown.bSplits,
        " | m_AdjustManager.ShowSplits=", view.bSplits));
  }
  const int64_t elapsed = HighResNowNs() - start;
  // The indicators are looked up and counted only for an asset that took half a second or more.
  if (elapsed < kSlow) return;
  const TCalcAsset* const asset = m_AssetManager.FindAsset(AssetID);
  const size_t count = asset && asset->Data() ? asset->Data()->Indicators()->IndicatorCount() : 0;
  LogPerformance("TCalcDaemon.HandleChangeAdjustAssets: [" + AssetID.ToString() + "] |" +
                     (asset ? " Indicators " + std::to_string(count) + " |" : ""),
                 elapsed, PerformanceLogType::pltCalc);
}

}  // namespace kestro
