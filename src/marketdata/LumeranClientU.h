#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "core/MergedJobs.h"
#include "marketdata/CustomLumeranClientU.h"
#include "net/RequestHandlers.h"
#include "records/CorporateEventRecords.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/MarketRequestRecords.h"
#include "records/ReplayRecords.h"

namespace kestro {

class TLumeranClientRTProcessor;

// The connection to a market-data server: one for each group of exchanges that some server serves. What other
// threads want of it is listed in LumeranClientRequestsU.cpp.
class TLumeranClient : public TCustomLumeranClient {
 public:
  // The exchange is the one for which the client is made.
  TLumeranClient(platform::WindowId ParentHandle, IPingManager* Ping, TConnectionMode a_cmPreferedMode,
                 const TServerExchangeRec& a_seInitialExchange, int32_t a_nIndex,
                 BrevantiServiceType service = BrevantiServiceType::Lumeran);
  ~TLumeranClient() override;

  void UpdateHandles() override;

 protected:
  void ProcessMessage(platform::Message& message) override;
  bool IsServerAcceptable() override;
  bool ExpandCriteria() override;
  void AfterInitializeServerIndex() override;
  bool HoldsBack() override;
  virtual void HandleNewToken(const TSecretText& token);

  TLumeranClientRTProcessor& Processor();
  TRequestHandlers m_Requests;

 private:
  void AddRequests();
  void AddBursts();
  void AddUnsubscriptions();
  void HandleSetHardLogin();
  void LogRequest(std::string_view handler, std::string_view text) const;

  // Requests that come in bursts wait here, and are handled some at a time, so that the socket is read in
  // between. The latest of a stack comes first: it is what the user looks at now.
  static constexpr size_t kJobsPerPass = 30;
  static constexpr int32_t kPassPause = 100;  // milliseconds
  template <class Queue>
  void OnBurst(Queue& queue, uint32_t message, std::string_view name,
               std::function<void(typename Queue::TJob)> handle, size_t limit = kJobsPerPass,
               int32_t pause = kPassPause);
  void UnsubscribeDataSeries(size_t limit);
  using TAssetQueue = TMessageQueueHandler<TAssetIdentifier>;
  using TAssetStack = TMessageStackHandler<TAssetIdentifier>;
  TAssetQueue m_mhSubscribeTinyBook;
  TMessageQueueDictionaryHandler<TDataSerieSubscribeRequest, &TDataSerieSubscribeRequest::DataSerieID>
      m_mhSubscribeDataSerie;
  TMessageStackHandler<TDataSerieIdentifier> m_mhUnsubscribeDataSerie;
  TAssetQueue m_mhInfoTicker;
  TMessageQueueHandler<DataSerieRequest> m_mhDataSerieRequest;
  TMessageQueueHandler<TIVRankRequest> m_mhSubscribeIVRank;
  TAssetQueue m_mhSubscribeTunnel;
  TMessageStackHandler<TIVRankRequest> m_mhRequestHistoryIVRank;
  TMessageStackHandler<TReqAssetPrice> m_mhRequestAssetMomentPrice;
  TAssetStack m_mhSubscribeBook;
  TMessageStackHandler<DataSerieChecksumRequest> m_mhRequestDataserieChecksum;
  TAssetStack m_mhSubscribeVintrelRanking;
  TAssetStack m_mhSubscribeMiniBook;
  TMessageStackHandler<AdjustMessageRequest> m_mhRequestAdjustTicker;

  const PerformanceLogType m_pltPerformanceType;
  bool m_bHoldsBack = false;
  int64_t m_nLastHeldBackLog = 0;
  bool m_bFirstConnect = true;     // no server was chosen yet
  bool m_bExpandCriteria = false;  // a server may serve more than this client's exchanges
};

}  // namespace kestro
