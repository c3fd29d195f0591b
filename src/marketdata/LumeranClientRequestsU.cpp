// What other threads ask of a market-data client, and which operation of its processor does it.
#include <algorithm>

#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "marketdata/LumeranClientRTProcessorU.h"
#include "marketdata/LumeranClientU.h"
#include "records/LumeranRequestRecords.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

// Given to OnBurst it means as many jobs as wait at that moment, because std::min there cuts it
// down to the queue's count. UnsubscribeDataSeries passes it on to Drain as it is.
constexpr size_t kAllJobs = SIZE_MAX;

// These overloads let the one lambda in AddUnsubscriptions compare jobs of different queues by
// asset. A queue with another type of job needs its own overload before it can be given to
// onAsset, or the code does not compile. The result refers into the job and must not outlive it.
const TAssetIdentifier& AssetOf(const TAssetIdentifier& job) { return job; }
const TAssetIdentifier& AssetOf(const TIVRankRequest& job) { return job.AssetID; }
const TAssetIdentifier& AssetOf(const AdjustMessageRequest& job) { return job.AssetID; }
// Only the asset of the serie counts here, so ending all series of an asset takes back each
// waiting subscription of that asset, whichever serie it names.
const TAssetIdentifier& AssetOf(const TDataSerieSubscribeRequest& job) { return job.DataSerieID.AssetID; }

std::string IVRankText(const TIVRankRequest& request) {
  return RecordText("AssetID=", request.AssetID.ToString(), " Subscribe=", request.bSubscribe,
                    " Type=", IVRankSubscribeTypeToString(request.stType),
                    " Maturity=", DateToLogString(request.dtMaturity),
                    " Start=", DateToLogString(request.dtStart), " End=", DateToLogString(request.dtEnd));
}

}  // namespace

// The handler is just a text for the log. Most of the names passed in belong to lambdas, so a name
// found in the log leads to a string literal in this file and not to a function.
void TLumeranClient::LogRequest(std::string_view handler, std::string_view text) const {
  Log("TLumeranClient." + std::string(handler) + ": " + std::string(text) + GetSocketStateText());
}

// Binds one message number to a queue, and the message then does two jobs. Posted with a record,
// it only stores the record; posted without one, it has the stored records handled. A subscription
// thus passes through the queue before the processor sees it, and while it waits there
// AddUnsubscriptions can still take it back.
template <class Queue>
void TLumeranClient::OnBurst(Queue& queue, uint32_t message, std::string_view name,
                             std::function<void(typename Queue::TJob)> handle, size_t limit, int32_t pause) {
  // The lambda runs long after this call has returned, so it keeps copies of the handler, the
  // limit and the pause. The queue is held by reference and must live as long as the registration.
  // The name is copied as a view only, so callers have to pass a string literal or other text that
  // lasts.
  m_Requests.OnMessage(message, [=, this, &queue](platform::Message& posted) {
    // With a record it is a request, without one the queue's signal.
    if (auto job = posted.Take<typename Queue::TJob>()) return queue.Send(std::move(*job));
    const std::string where =
        "TLumeranClient.ProcessMessage : " + GetWindowMessageName(static_cast<int32_t>(message)) + " ";
    // The count is read before draining starts, so jobs that arrive meanwhile do not raise the
    // limit. With a limit of 30 and 45 jobs waiting, Drain is given 30; with 12 waiting it is
    // given 12. An empty name suppresses the summary line below, not the work.
    if (!queue.Drain(std::min(limit, queue.GetCount()), pause, where, handle) || name.empty()) return;
    // The count is read again after Drain, so it tells what is in the queue now and not how many
    // jobs were handled.
    const std::string line =
        "TLumeranClient." + std::string(name) + " Count=" + std::to_string(queue.GetCount());
    if (message == WM_SUBSCRIBE_DATASERIE) return Log(line);
    LogPerformance(line, 0, m_pltPerformanceType, false, m_nClientIndex);
  });
}

// Fills the table of messages; nothing is asked of the processor yet. Requests that may come in
// bursts go through queues, those that end a subscription also clear such a queue, and the ones
// below are handled as soon as their message is. The lambdas call Processor() when they run, not
// while they are registered.
void TLumeranClient::AddRequests() {
  AddBursts();
  AddUnsubscriptions();

  // Series
  m_Requests.OnRequest(WM_START_DATA_REQUEST, [this] { Processor().StartDataRequest(); });

  // Assets
  m_Requests.OnRequest<TReqTickerMsgRec>(WM_REQUEST_TICKER_LIST, [this](const TReqTickerMsgRec& request) {
    Processor().RequestTickerList(request);
  });
  m_Requests.OnRequest<SecurityList>(WM_REQUEST_SECURITY_LIST, [this](const SecurityList& request) {
    Processor().Lists().RequestSecurityList(request);
  });
  // DaysRequest may be unable to send at once; the processor has room for one such request, to be
  // renewed later.
  m_Requests.OnRequest<DaysRequestRec>(
      WM_REPLAY_AVAILABLE, [this](const DaysRequestRec& request) { Processor().DaysRequest(request); });
  // A refresh does not go through m_mhSubscribeBook, so it can reach the processor before a
  // subscription of the same asset that still waits there.
  m_Requests.OnRequest<TAssetIdentifier>(WM_REFRESH_BOOK, [this](const TAssetIdentifier& asset) {
    LogRequest("HandleRefreshSubscribeBook", asset.ToString());
    Processor().RefreshSubscribeBook(asset);
  });
  m_Requests.OnRequest<TAssetIdentifier>(WM_REFRESH_MINI_BOOK, [this](const TAssetIdentifier& asset) {
    LogRequest("HandleRefreshSubscribeMiniBook", asset.ToString());
    Processor().RefreshSubscribeMiniBook(asset);
  });

  // Agents
  m_Requests.OnRequest<TAgentSummaryRequest>(
      WM_SUBSCRIBE_AGENT_SUMMARY, [this](const TAgentSummaryRequest& request) {
        Processor().Agents().SubscribeAgentSummary(request.nBolsa, request.dtStartDate, request.dtEndDate);
      });
  // Only the exchange is read. The dates in the record have no effect on what is ended.
  m_Requests.OnRequest<TAgentSummaryRequest>(WM_UNSUBSCRIBE_AGENT_SUMMARY,
                                             [this](const TAgentSummaryRequest& request) {
                                               Processor().Agents().UnsubscribeAgentSummary(request.nBolsa);
                                             });
  m_Requests.OnRequest<TPlayerRequest>(WM_SUBSCRIBE_PLAYER, [this](const TPlayerRequest& request) {
    Processor().Agents().SubscribePlayer(request.nBolsa, request.nAgent, request.dtStartDate,
                                         request.dtEndDate);
  });
  m_Requests.OnRequest<TPlayerRequest>(WM_UNSUBSCRIBE_PLAYER, [this](const TPlayerRequest& request) {
    Processor().Agents().UnsubscribePlayer(request.nBolsa, request.nAgent);
  });

  // Indexes and rankings
  m_Requests.OnRequest(WM_REQUEST_INDEX_LIST, [this] { Processor().Lists().RequestIndexList(); });
  m_Requests.OnRequest<std::string>(WM_REQUEST_INDEX_COMPOSITION, [this](const std::string& a_strIndice) {
    Processor().Lists().RequestIndexComposition(a_strIndice);
  });
  m_Requests.OnRequest<TAssetRankingListRequest>(
      WM_REQUEST_ASSET_TRANKING_LIST, [this](const TAssetRankingListRequest& request) {
        Processor().Lists().RequestAssetRankingList(request.hWinHandle, request.nBolsa);
      });
  // Subscribing and unsubscribing share one operation and differ in its last argument, while
  // WM_SUBSCRIBE_EXCHANGE_RANKING carries that choice in its record.
  m_Requests.OnRequest<TSubscribeAssetRankingParam>(
      WM_SUBSCRIBE_RANKING, [this](const TSubscribeAssetRankingParam& request) {
        Processor().Lists().SubscribeAssetRanking(request.strRanking, request.nBolsa, true);
      });
  m_Requests.OnRequest<TSubscribeAssetRankingParam>(
      WM_UNSUBSCRIBE_RANKING, [this](const TSubscribeAssetRankingParam& request) {
        Processor().Lists().SubscribeAssetRanking(request.strRanking, request.nBolsa, false);
      });
  m_Requests.OnRequest(WM_REQUEST_RANKING_EXCHANGE_TYPES,
                       [this] { Processor().Lists().RequestExchangeRankingList(); });
  m_Requests.OnRequest<TExchangeRankingRequest>(
      WM_SUBSCRIBE_EXCHANGE_RANKING, [this](const TExchangeRankingRequest& request) {
        Processor().Lists().SubsUnsSubscribeExchangeRanking(request.nRankID, request.bSubscribe);
      });

  // Exchanges, exports and logins
  m_Requests.OnRequest<TMarketSession>(
      WM_BOVESPA_MARKETSESSION_CHANGE,
      [this](const TMarketSession& session) { Processor().BovespaMarketSessionChange(session); });
  m_Requests.OnRequest<TVintrelExportConfig>(
      WM_SCEXPORT_RECONFIG,
      [this](const TVintrelExportConfig& config) { Processor().VintrelExportReconfig(config); });
  m_Requests.OnRequest<uint8_t>(WM_CLEAR_EXCHANGE_MANAGER, [this](uint8_t nExchange) {
    // The processor may have no exchange manager, and then the message does nothing.
    if (IExchangeManager* const exchanges = m_Processor->ExchangeManager()) exchanges->Remove(nExchange);
  });
  m_Requests.OnRequest<TSecretText>(WM_NEW_TOKEN,
                                    [this](const TSecretText& token) { HandleNewToken(token); });
  m_Requests.OnRequest(WM_SET_HARD_LOGIN, [this] { HandleSetHardLogin(); });
}

void TLumeranClient::AddBursts() {
  OnBurst(
      m_mhSubscribeDataSerie, WM_SUBSCRIBE_DATASERIE, "HandleSubscribeDataSerie",
      [this](const TDataSerieSubscribeRequest& request) {
        // Without this, an end that still waits would run after the new subscription and cancel
        // it. If a serie is ended and then subscribed again, the end lies in one queue and the
        // subscription in the other; draining the ends first restores the order. It repeats for
        // each job, since an end may arrive between two of them.
        UnsubscribeDataSeries(kAllJobs);  // what waits there was asked for earlier
        Processor().SubscribeDataSerie(request.DataSerieID, request.fsuFrequency);
      },
      kAllJobs, 0);
  OnBurst(
      m_mhSubscribeTinyBook, WM_SUBSCRIBE_TINY_BOOK, "HandleSubscribeTinyBook",
      [this](const TAssetIdentifier& asset) {
        LogRequest("HandleSubscribeTinyBook", asset.ToString());
        Processor().SubscribeTinyBook(asset);
      },
      kAllJobs, 0);
  // The name is empty because each job writes its own line with the count, so no summary follows.
  OnBurst(
      m_mhInfoTicker, WM_REQUEST_NEW_INFO_TICKER, "",
      [this](const TAssetIdentifier& asset) {
        LogRequest("HandleRequestNewInfoTicker",
                   "AssetID=" + asset.ToString() + " Count=" + std::to_string(m_mhInfoTicker.GetCount()));
        Processor().RequestNewInfoTickerDynamic(asset);
      },
      kAllJobs, 0);
  // At most 30 requests are handed over for one signal; the others stay in the queue, where
  // WM_DATA_SERIE_REMOVE_REQUEST can still remove them. The request is taken by value so that it
  // can be moved on to the processor.
  OnBurst(
      m_mhDataSerieRequest, WM_DATA_SERIE_REQUEST, "",
      [this](DataSerieRequest request) { Processor().RequestDataSerie(std::move(request)); }, 30, 0);
  OnBurst(m_mhSubscribeIVRank, WM_SUBSCRIBE_IVRANK, "HandleSubscribeIVRank",
          [this](const TIVRankRequest& request) {
            LogRequest("HandleSubscribeIVRank", IVRankText(request));
            Processor().SubscribeIVRank(request);
          });
  OnBurst(m_mhSubscribeTunnel, WM_SUBSCRIBE_TUNNEL, "HandleSubscribeTunnel",
          [this](const TAssetIdentifier& asset) {
            LogRequest("HandleSubscribeTunnel", asset.ToString() + " ");
            Processor().SubscribeTunnel(asset);
          });
  OnBurst(m_mhRequestHistoryIVRank, WM_REQUEST_HISTORY_IVRANK, "HandleRequestHistoryIVRank",
          [this](const TIVRankRequest& request) { Processor().RequestHistoryIVRank(request); });
  OnBurst(m_mhRequestAssetMomentPrice, WM_ASSET_MOMENT_PRICE, "HandleRequestAssetMomentPrice",
          [this](const TReqAssetPrice& request) { Processor().RequestAssetMomentPrice(request); });
  // The false is bForce: this is a plain subscription. Asking for a book anew has its own message,
  // WM_REFRESH_BOOK.
  OnBurst(m_mhSubscribeBook, WM_SUBSCRIBE_BOOK, "HandleSubscribeBook", [this](const TAssetIdentifier& asset) {
    LogRequest("HandleSubscribeBook", asset.ToString());
    Processor().SubscribeBook(asset, false);
  });
  OnBurst(m_mhSubscribeMiniBook, WM_SUBSCRIBE_MINI_BOOK, "HandleSubscribeMiniBook",
          [this](const TAssetIdentifier& asset) {
            LogRequest("HandleSubscribeMiniBook", asset.ToString());
            Processor().SubscribeMiniBook(asset, false);
          });
  OnBurst(m_mhRequestDataserieChecksum, WM_DATA_SERIE_CHECKSUM, "HandleDataSerieChecksumRequest",
          [this](const DataSerieChecksumRequest& request) {
            LogRequest("HandleDataSerieChecksumRequest",
                       RecordText("DataSerieID=", request.DataSerieID.ToString(), " Start=",
                                  DateToLogString(request.dtStart), " RebuildCount=", request.nRebuildCount));
            Processor().DataSerieChecksumRequest(request);
          });
  OnBurst(m_mhSubscribeVintrelRanking, WM_SUBSCRIBE_VINTREL_RANKING, "HandleSubscribeVintrelRanking",
          [this](const TAssetIdentifier& asset) {
            // The empty identifier stands for the full ranking, both here and in
            // WM_UNSUBSCRIBE_VINTREL_RANKING. The two places must agree on it.
            const bool full = asset == TAssetIdentifier::Empty();  // that of all assets
            LogRequest("HandleSubscribeVintrelRanking", full ? "Full" : asset.ToString());
            full ? Processor().Agents().SubscribeVintrelRanking(true)
                 : Processor().SubscribeVintrelRanking(asset);
          });
  OnBurst(m_mhRequestAdjustTicker, WM_REQUEST_ADJUSTS_TICKER, "HandleAdjustHistory",
          [this](const AdjustMessageRequest& request) {
            LogRequest("HandleAdjustHistory",
                       RecordText("AssetID=", request.AssetID.ToString(), " bReload=", request.bReload,
                                  " Data=", DateTimeToStr(request.dtRequest)));
            Processor().RequestAdjusts(request.AssetID, request.dtRequest, request.bReload);
          });
}

// What still waits of a subscription is taken back first: it must not come after its own end.
void TLumeranClient::AddUnsubscriptions() {
  using TProcessor = TLumeranClientRTProcessor;
  // The operation is a deduced type because a pointer to an inherited method has the type of the
  // base class, and some of these methods may be declared there. The inner lambda outlives this
  // function, so it copies the name and the operation and refers only to the queue, a member of
  // the client.
  const auto onAsset = [this](uint32_t message, std::string_view name, auto& waiting, auto operation) {
    m_Requests.OnRequest<TAssetIdentifier>(message, [=, this, &waiting](const TAssetIdentifier& asset) {
      LogRequest(name, asset.ToString());
      waiting.RemoveIf([&](const auto& job) { return AssetOf(job) == asset; });
      (Processor().*operation)(asset);
    });
  };
  onAsset(WM_UNSUBSCRIBE_BOOK, "HandleUnsubscribeBook", m_mhSubscribeBook, &TProcessor::UnsubscribeBook);
  onAsset(WM_UNSUBSCRIBE_MINI_BOOK, "HandleUnSubscribeMiniBook", m_mhSubscribeMiniBook,
          &TProcessor::UnsubscribeMiniBook);
  onAsset(WM_UNSUBSCRIBE_TINY_BOOK, "HandleUnsubscribeTinyBook", m_mhSubscribeTinyBook,
          &TProcessor::UnSubscribeTinyBook);
  onAsset(WM_UNSUBSCRIBE_TUNNEL, "HandleUnsubscribeTunnel", m_mhSubscribeTunnel,
          &TProcessor::UnSubscribeTunnel);
  // Waiting requests are matched by asset alone, whatever their type, maturity or dates.
  onAsset(WM_UNSUBSCRIBE_IVRANK, "HandleUnsubscribeAllIVRanks", m_mhSubscribeIVRank,
          &TProcessor::UnsubscribeAllIVRanks);
  onAsset(WM_UNSUBSCRIBE_ALL_DATASERIE, "HandleUnSubscribeAllDataSeries", m_mhSubscribeDataSerie,
          &TProcessor::UnSubscribeAllDataSeries);
  // Nothing is sent to the server here. ForgetAdjusts drops the remembered request, so it is not
  // repeated after a login, and clearing the queue keeps a waiting one from being remembered
  // again.
  onAsset(WM_CLEAR_ADJUSTS, "HandleClearAdjusts", m_mhRequestAdjustTicker, &TProcessor::ForgetAdjusts);

  // Like a burst, this message stores with a record and drains without one, but storing also takes
  // back waiting subscriptions of the serie. An end found in the queue is therefore older than any
  // subscription of that serie still waiting, which is what lets WM_SUBSCRIBE_DATASERIE run the
  // ends first.
  m_Requests.OnMessage(WM_UNSUBSCRIBE_DATASERIE, [this](platform::Message& posted) {
    const auto serie = posted.Take<TDataSerieIdentifier>();
    if (!serie) return UnsubscribeDataSeries(kJobsPerPass);
    m_mhSubscribeDataSerie.RemoveIf([&](const auto& job) { return job.DataSerieID == *serie; });
    // The end is queued even if a subscription was just taken back, since an earlier one may
    // already have reached the processor.
    m_mhUnsubscribeDataSerie.Send(*serie);
  });
  m_Requests.OnRequest<TDataSerieIdentifier>(
      WM_DATA_SERIE_REMOVE_REQUEST, [this](const TDataSerieIdentifier& serie) {
        LogRequest("HandleRemoveDataSerieRequest", serie.ToString());
        // A request may still wait here or may already have passed to the processor's own queue,
        // so both are cleared.
        m_mhDataSerieRequest.RemoveIf([&](const auto& job) { return job.DataSerieID == serie; });
        Processor().RemoveRequestsFromQueue(serie);
      });
  m_Requests.OnRequest<TAssetIdentifier>(
      WM_UNSUBSCRIBE_VINTREL_RANKING, [this](const TAssetIdentifier& asset) {
        // The match is exact: ending the full ranking leaves waiting subscriptions of single
        // assets in place, and the other way round.
        m_mhSubscribeVintrelRanking.RemoveIf([&](const auto& job) { return job == asset; });
        TAgentActivity& agents = Processor().Agents();
        if (asset == TAssetIdentifier::Empty()) return agents.SubscribeVintrelRanking(false);
        agents.UnsubscribeVintrelRanking(asset);
      });
}

// Called with kJobsPerPass on the queue's signal, and with kAllJobs before a serie is subscribed.
void TLumeranClient::UnsubscribeDataSeries(size_t limit) {
  const auto unsubscribe = [this](const TDataSerieIdentifier& serie) {
    Processor().UnSubscribeDataSerie(serie);
  };
  if (m_mhUnsubscribeDataSerie.Drain(limit, kPassPause,
                                     "TLumeranClient.HandleUnSubscribeDataSerie: ", unsubscribe)) {
    LogRequest("HandleUnSubscribeDataSerie", "Count=" + std::to_string(m_mhUnsubscribeDataSerie.GetCount()));
  }
}

}  // namespace kestro
