// What the calculation thread is asked for, and what it asks of the servers.
#include <string>
#include <utility>

#include "calc/CalcAdjustManagerU.h"
#include "calc/CalcDaemonU.h"
#include "calc/IDataChecker.h"
#include "core/RegistryUtilsU.h"
#include "core/WindowMessages.h"
#include "indicators/IExportCSV.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/LoginRecords.h"
#include "startup/IDataFeedManager.h"

namespace kestro {

// The start after a login

void TCalcDaemon::StartDataRequest(BrevantiServiceType nstService, const TServerExchanges& arExchanges,
                                   bool bFromDaily) {
  Call(WM_START_DATA_REQUEST, [=, this] { HandleStartDataRequest(nstService, arExchanges, bFromDaily); });
  LogPerformance("TCalcDaemon.StartDataRequest: " + BrevantiServiceTypeToString(nstService) +
                     " FromDaily: " + (bFromDaily ? "-1" : "0"),
                 0, PerformanceLogType::pltCalc);
}

void TCalcDaemon::HandleStartDataRequest(BrevantiServiceType nstService, const TServerExchanges& arExchanges,
                                         bool bFromDaily) {
  const TServerExchanges all = *m_arExchanges.Get();
  for (const TServerExchangeRec& exchange : arExchanges.empty() ? all : arExchanges) {
    m_dctInitialized[exchange] = true;
    LogCalc("TCalcDaemon.SetInitialized: Exchange=" + exchange.ToString() + " Initialized=True");
  }
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (dataFeed) dataFeed->StartDataRequest(nstService, arExchanges);
  LogPerformance("TCalcDaemon.HandleStartDataRequest Queue: " + std::to_string(m_lstPendingRequests.size()),
                 0, PerformanceLogType::pltCalc);
  for (size_t index = m_lstPendingRequests.size(); dataFeed && index-- > 0;) {  // the newest first
    const DataSerieRequest& request = m_lstPendingRequests[index];
    if (!ContainsServerExchangeRec(arExchanges, FindExchange(request.DataSerieID.AssetID.nBolsa))) continue;
    dataFeed->RequestQuoteSerie(request);
    LogPerformance("TCalcDaemon.HandleStartDataRequest Request: " + request.ToString(), 0,
                   PerformanceLogType::pltCalc);
    m_lstPendingRequests.erase(m_lstPendingRequests.begin() + static_cast<ptrdiff_t>(index));
  }
  if (m_AdjustManager)
    m_AdjustManager->StartDataRequest(nstService == BrevantiServiceType::Replay, arExchanges, all);
  m_AssetManager.StartDataRequest(nstService, arExchanges, bFromDaily);
}

// Requests for series

void TCalcDaemon::HandleRequestSerie(RequestSerieRec request) {
  const std::string text = RequestSerieRecToString(request);
  const TAssetIdentifier AssetID = request.DataSerieID.AssetID;
  const int64_t start = HighResNowNs();
  try {
    if (!request.bRequest) {  // what is gone needs nothing given back
      if (ICalcData* const data = m_AssetManager.FindData(AssetID)) data->Unrequest(request);
      return LogPerformance("TCalcDaemon.HandleRequestSerie: " + text + " |", HighResNowNs() - start,
                            PerformanceLogType::pltCalc);
    }
    TCalcAsset* const asset = m_AssetManager.GetAsset(AssetID, true);
    ICalcData* const data = asset ? m_AssetManager.MakeData(*asset) : nullptr;
    if (!data) return;
    LogCalc("TCalcDaemon.HandleRequestSerie: Start " + text);
    const std::string strategy = data->Request(std::move(request));
    LogPerformance("TCalcDaemon.HandleRequestSerie: End   " + text + " |" +
                       (strategy.empty() ? "" : " Name=\"" + strategy + "\" |"),
                   HighResNowNs() - start, PerformanceLogType::pltCalc);
  } catch (...) {
    const std::string error = CurrentExceptionText();
    WriteCorruptTicker(AssetID.ToString());  // reloaded at the next start
    TExceptionObject::SilentException(this, "TCalcDaemon.HandleRequestSerie: " + text + " Error=" + error);
  }
}

void TCalcDaemon::HandleExportCSV(const TConfigExportCSV& config) {
  for (const TAssetIdentifier& AssetID : config.lstAssets)
    m_lstCSVExport.push_back(RequestExport2Csv(*this, AssetID, config));
}

void TCalcDaemon::CreateSerieLocally(const TDataSerieIdentifier& a_DataSerieID) {
  Call(WM_CREATE_SERIE_LOCALLY, [=, this] {
    if (ICalcData* const data = m_AssetManager.FindData(a_DataSerieID.AssetID))
      data->CreateSerieLocally(a_DataSerieID);
  });
}

bool TCalcDaemon::RequestQuoteSerieFromServer(const DataSerieRequest& request) {
  IDataFeedManager* const dataFeed = g_DataFeeder;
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
  const bool isByTime = a_DataSerieID.IsTradeSerie() ||
                        (a_DataSerieID.Level == TDataSerieLevel::PriceAction && a_DataSerieID.Offset == 1);
  if (isByTime) {
    TMarketSession session;
    m_AssetManager.AfterManager().GetSession(a_qidEnd.dtDate, a_DataSerieID.AssetID.nBolsa, session,
                                             a_DataSerieID.AssetID.strTicker);
    request.qidBegin = TQuoteIdentifier::FromDate(session.dtStart);
    request.qidEnd = request.qidOriginalEnd = a_qidEnd;
    request.nCandles = kTrades;
    request.nBatchesTotalProgress = AbsMillisecondsBetween(a_qidEnd.dtDate, session.dtStart);
    request.lstBatches.emplace();
  }
  LogKestro("TDataFeedManager.SendRebuildRequest: " + a_DataSerieID.ToString());
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->RequestQuoteSerie(request);
  SendStatistic(TStatisticType::stChecksum, a_DataSerieID.ToString(), "Rebuild");
}

void TCalcDaemon::SaveSerieBeforeChecksum(const DataSerieChecksumRequest& request,
                                          DataSerieChecksumAssetRec result) {
  const TCalcAsset* const asset = m_AssetManager.FindAsset(request.DataSerieID.AssetID);
  if (asset && asset->Data()) asset->Data()->SaveSerie(request.DataSerieID);
  if (m_DataChecker) m_DataChecker->AddChecksumResult(request, std::move(result), asset && asset->IsIndex());
}

// Corporate events

void TCalcDaemon::RequestAdjusts(const TAssetIdentifier& AssetID) {
  if (TCalcAsset* const asset = m_AssetManager.GetAsset(AssetID)) m_AssetManager.MakeData(*asset);
  if (m_AdjustManager) m_AdjustManager->RequestAdjusts(AssetID);
}

void TCalcDaemon::ChangeAdjustState(bool bAdjusts, bool bSplits) {
  if (!m_AdjustManager || m_AdjustManager->View() == TAdjustView{bAdjusts, bSplits}) return;
  const int64_t now = HighResNowNs();
  if (m_nPendingAdjustDelay != 0) {
    LogPerformance("TCalcDaemon.ChangeAdjustAssets: Partial Execution", now - m_nPendingAdjustDelay,
                   PerformanceLogType::pltCalc);
  }
  // Assets that still waited and show the new view already were to be computed again, too.
  const std::vector<TAssetIdentifier> waited = std::move(m_lstPendingChangeAdjust);
  m_lstPendingChangeAdjust = m_AdjustManager->ChangeAdjustView({bAdjusts, bSplits});
  for (const TAssetIdentifier& AssetID : waited) {
    ICalcData* const data = m_AssetManager.FindData(AssetID);
    const TCalcAdjustAsset* const adjusts = m_AdjustManager->FindAsset(AssetID, false);
    if (data && adjusts && adjusts->View() == m_AdjustManager->View()) data->FullProgressAll();
  }
  LogPerformance(
      "TCalcDaemon.ChangeAdjustAssets: Pending " + std::to_string(m_lstPendingChangeAdjust.size()) +
          " | Global: ShowAdjusts: " + BoolToText(bAdjusts) + " ShowSplits: " + BoolToText(bSplits) + " |",
      HighResNowNs() - now, PerformanceLogType::pltCalc);
  m_nPendingAdjustDelay = now;
  SafePostThreadMessage(m_Thread.Id(), WM_ASSET_ADJUST);
}

// One asset at a time, since its indicators are computed again.
void TCalcDaemon::HandleChangeAdjustAssets() {
  constexpr int64_t kSlow = 500'000'000;  // ns
  if (m_lstPendingChangeAdjust.empty() || !m_AdjustManager) {
    m_nPendingAdjustDelay = 0;
    return;
  }
  const TAssetIdentifier AssetID = std::move(m_lstPendingChangeAdjust.back());
  m_lstPendingChangeAdjust.pop_back();
  CallReported(this, "TCalcDaemon.HandleChangeAdjustAssets: ", [&] {
    CallTimed("TCalcDaemon.HandleChangeAdjustAssets: [" + AssetID.ToString() + "] |", kSlow,
              PerformanceLogType::pltCalc, [&] {
                const TAdjustView& view = m_AdjustManager->View();
                TCalcAdjustAsset* const adjusts = m_AdjustManager->FindAsset(AssetID, false);
                if (adjusts && adjusts->View() != view) adjusts->ChangeAdjustView(view);
              });
  });
  if (!m_lstPendingChangeAdjust.empty()) return SafePostThreadMessage(m_Thread.Id(), WM_ASSET_ADJUST);
  LogPerformance("TCalcDaemon.HandleChangeAdjustAssets: Total Execution",
                 HighResNowNs() - std::exchange(m_nPendingAdjustDelay, 0), PerformanceLogType::pltCalc);
}

}  // namespace kestro
