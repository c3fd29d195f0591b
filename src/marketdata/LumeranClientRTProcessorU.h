#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "api/ConnectorSenderU.h"
#include "marketdata/AgentActivityU.h"
#include "marketdata/ChecksumRequestsU.h"
#include "marketdata/HistoryRequestsU.h"
#include "marketdata/LumeranClientProcessorU.h"
#include "marketdata/LumeranProtocolAssetU.h"
#include "marketdata/MarketListsU.h"
#include "marketdata/VintrelExportU.h"
#include "records/LumeranRequestRecords.h"

namespace kestro {

class IDataManager;

// Decodes what a market-data server streams, and hands it on: trades, books and adjustments to the host's
// side while there is one, all else to the calculation thread.
class TLumeranClientRTProcessor : public TLumeranClientProcessor, private IRequestLine {
 public:
  using TLumeranClientProcessor::TLumeranClientProcessor;
  ~TLumeranClientRTProcessor() override;

  void ExecuteDestroy() override;
  void Connected() override;
  void Disconnect() override;
  void SubscribeBook(const TAssetIdentifier& AssetID, bool bForce) override;
  void UnsubscribeBook(const TAssetIdentifier& AssetID) override;
  void SubscribeMiniBook(const TAssetIdentifier& AssetID, bool bForce) override;
  void UnsubscribeMiniBook(const TAssetIdentifier& AssetID) override;
  // The events of an asset since that day. Asked for again after a login, until the whole answer has come.
  void RequestAdjusts(const TAssetIdentifier& AssetID, TDateTime dtStart, bool bChecksumReload);
  void ForgetAdjusts(const TAssetIdentifier& AssetID) { m_RequestedAdjusts.erase(AssetID); }
  void StartDataRequest() override;

  // ---- Histories and checksums
  void RequestDataSerie(DataSerieRequest Request) { m_Histories.RequestDataSerie(std::move(Request)); }
  void AnswersLieUnread() { m_Histories.AnswerLiesUnread(); }
  void RemoveRequestsFromQueue(const TDataSerieIdentifier& a_DataSerieID) {
    m_Histories.RemoveRequestsFromQueue(a_DataSerieID);
  }
  virtual void DataSerieChecksumRequest(const kestro::DataSerieChecksumRequest& Request) {
    m_Checksums.Request(Request);
  }
  void RequestHistoryIVRank(const TIVRankRequest& Request);

  // ---- What travels beside the streams
  void UpdateHandles() override;
  void BovespaMarketSessionChange(const TMarketSession& a_msBovespaMarketSession);
  void VintrelExportReconfig(const TVintrelExportConfig& Config);
  TMarketLists& Lists() { return m_Lists; }
  TAgentActivity& Agents() { return m_Agents; }
  void SubscribeVintrelRanking(const TAssetIdentifier& a_AssetID);
  void DaysRequest(const DaysRequestRec& Days);
  void RequestAssetMomentPrice(const TReqAssetPrice& Request);

 protected:
  // All messages of the connection. Those without a handler are accepted and not read.
  struct TMessage {
    uint8_t nID;
    std::string_view strName;
    void (TLumeranClientRTProcessor::*Handle)(TProtocolFieldDecoder& decoder) = nullptr;
  };
  static const TMessage* FindMessage(uint8_t id);

  void ProcessMessage(std::string_view frame, uint8_t id) override;
  void BufferDone() override;
  std::string GetMessageName(uint8_t id) const override;
  void FreeHistoricLists() override;
  void ResetProtocolAssets() override;
  void SeriesWanted(const TAssetIdentifier& AssetID, bool bWanted) override;

  TLumeranProtocolAsset* GetProtocolAsset(int64_t number) const;
  // Reads the number. Null when the server has not described it.
  TLumeranProtocolAsset* ReadAsset(TProtocolFieldDecoder& decoder) const {
    return GetProtocolAsset(decoder.GetInt64FromBuffer());
  }
  TLumeranProtocolAsset* FindProtocolAsset(const TAssetIdentifier& serverID) const;

  // What the replay server's last clock message said.
  struct TReplayClock {
    TDateTime dtReplayDate = 0, dtLastSignalRcvd = 0;  // 0: none came yet
    bool bPlaying = false;
    double dSpeed = 0;

    TDateTime At(TDateTime now) const {
      return dtReplayDate > 0 && bPlaying ? dtReplayDate + (now - dtLastSignalRcvd) * dSpeed : dtReplayDate;
    }
  };
  TDateTime ReplayClock() const;

  TReplayClock m_ReplayClock;

 private:
  template <auto Handle>
  void ToLists(TProtocolFieldDecoder& decoder) {
    (m_Lists.*Handle)(decoder);
  }
  template <auto Handle>
  void ToAgents(TProtocolFieldDecoder& decoder) {
    BufferDone();  // a trade comes before its cancellation
    (m_Agents.*Handle)(decoder);
  }

  void ProcessProtocolDesrerizer(TProtocolFieldDecoder& decoder);
  // False from the first bad signal to the end of the connection: what follows builds on it.
  bool CheckSignalValidity(TDateTime date, double price);

  // Trades
  void ProcessDataSerieTrade(TProtocolFieldDecoder& decoder);
  void ProcessDataSerieQuote(TProtocolFieldDecoder& decoder);
  void ProcessDataSerieQuoteDelete(TProtocolFieldDecoder& decoder);
  void ProcessTradeSignal(TLumeranProtocolAsset& asset, const IntraSignal& trade, bool bFirst);
  void WatchTradeDelay(const TLumeranProtocolAsset& asset, const IntraSignal& trade, int64_t delay);
  void NoteReplay(const TDataSerieIdentifier& serie, const TLumeranProtocolAsset& asset);
  void WatchDailyDelay(TLumeranProtocolAsset& asset, const TLumeranProtocolAsset::TSerieValue& value);
  void ProcessFastTicker(TProtocolFieldDecoder& decoder);
  void ProcessNewDailySignal(TProtocolFieldDecoder& decoder);

  // Histories
  void ProcessDataSerieHistoryResult(TProtocolFieldDecoder& decoder);
  void ProcessDataSerieProgress(TProtocolFieldDecoder& decoder);
  void ProcessDataSerieChecksum(TProtocolFieldDecoder& decoder) { m_Checksums.ProcessResult(decoder); }
  bool CanSendRequest() const override { return CanSendMessage(); }
  void SendRequest(const std::string& frame) override;
  TDateTime ServerDateTime() const override { return GetServerDateTime(); }
  void LogRequest(std::string_view text) const override { Log(text); }
  void LogRequestTime(std::string_view text, int64_t elapsed = 0) const override;

  // Books
  template <auto Decode>
  void ProcessOfferBook(TProtocolFieldDecoder& decoder);
  template <auto Decode>
  void ProcessPriceBook(TProtocolFieldDecoder& decoder);
  void ProcessNewTinyBook(TProtocolFieldDecoder& decoder);
  void WatchTinyBook(TLumeranProtocolAsset& asset);

  // Events of assets, and exchanges
  template <auto Decode>
  void ProcessEvent(TProtocolFieldDecoder& decoder);
  void ProcessCloseMessage(TProtocolFieldDecoder& decoder);
  void ProcessAssetRemove(TProtocolFieldDecoder& decoder);
  void ProcessExchangeInfo(TProtocolFieldDecoder& decoder);
  void ProcessAdjusts(TProtocolFieldDecoder& decoder);

  // Services
  void ProcessNewAgentTrade(TProtocolFieldDecoder& decoder);
  void ProcessIVService(TProtocolFieldDecoder& decoder);
  void ProcessIVRankHistoryResponse(TProtocolFieldDecoder& decoder);
  static std::string IVRankRequestText(const TIVRankRequest& request);
  void RenewDaysRequest();  // the one that could not be sent
  void RequestReplayDays(const TAssetIdentifier& asset, const DaysRequestRec& days);
  void ProcessDaysRequest(TProtocolFieldDecoder& decoder);
  void ProcessAssetMomentPrice(TProtocolFieldDecoder& decoder);

  static const TMessage kMessages[];

  THistoryRequests m_Histories{*this};
  TChecksumRequests m_Checksums{*this};
  TMarketLists m_Lists{*this};
  TAgentActivity m_Agents{*this};
  std::unique_ptr<TVintrelExport> m_VintrelExport;
  TMarketSession m_msBovespaMarketSession{.nBolsa = 'B'};

  struct TIVRankHistory {
    TIVRankRequest Request;
    std::vector<TIVRankHistoricItem> lstItems;  // received so far
  };
  std::unordered_map<int64_t, TIVRankHistory> m_PendingIVRankHistories;   // by the id of the request
  std::optional<DaysRequestRec> m_PendigReplayDays;                       // not sent yet
  int64_t m_nRequestDelay = 0;                                            // when the last one was
  std::unordered_map<std::string, int64_t> m_dctPendingAssetMomentPrice;  // when each was asked for

  static constexpr int64_t kMostIndexed = 1 << 20;
  std::unordered_map<int64_t, std::unique_ptr<TLumeranProtocolAsset>> m_ProtocolTableByID;
  std::vector<TLumeranProtocolAsset*> m_AssetsByNumber;  // the same, for numbers below kMostIndexed
  std::unordered_multimap<TAssetIdentifier, TLumeranProtocolAsset*> m_AssetsByName;

  // What holds for the trades of one read of the socket
  struct TBatch {
    std::vector<TRealtimeTrade> Trades;  // for the host
    int64_t nNow = 0;                    // HighResNowNs(); 0: not asked yet
    TDateTime dtServer = 0;
  };
  TBatch m_Batch;
  void ReadClocks();  // once for a batch

  bool m_bCorrupted = false;
  uint64_t m_nTradeDelayCount = 0;
  int64_t m_nDailyDelayCount = 0;
  uint32_t m_nKeptTrades = 0;  // that went to the series, since there was no host
  int64_t m_nLastDelayLine = 0;
  int64_t m_nLastWinReceived = 0;
  int64_t m_nLastSendStat = 0;
  bool m_bSentStat = false;
  bool m_bLogFastTicker = true, m_bLogNewDailySignal = true;

  // Of the answers so far; none when a part was damaged.
  std::unordered_map<TAssetIdentifier, std::optional<std::vector<TAdjustmentRec>>> m_ReceivingAdjusts;
  std::unordered_map<TAssetIdentifier, std::pair<TDateTime, bool>> m_RequestedAdjusts;
};

}  // namespace kestro
