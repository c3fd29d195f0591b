#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/ListMapU.h"
#include "marketdata/CustomLumeranClientU.h"
#include "marketdata/ServerRequestHandlerU.h"
#include "marketdata/TickerRegisterU.h"
#include "net/CustomClientProcessorU.h"
#include "records/MarketRequestRecords.h"
#include "records/TickerInfoRecords.h"

namespace kestro {

class IDataManager;

// The session of a market-data connection: login, keep-alive, what is subscribed, and reference data. What
// the server streams is TLumeranClientRTProcessor's. Everything runs on the client thread.
//
// Subscriptions outlive the connection: what is wanted is kept here, and asked for again after each login.
class TLumeranClientProcessor : public TCustomClientProcessor {
 public:
  explicit TLumeranClientProcessor(TCustomLumeranClient& parent);
  ~TLumeranClientProcessor() override;

  void ExecuteCreate() override;
  void ExecuteDestroy() override;
  void Connected() override;
  void Disconnect() override;
  void DoLogIn() override;
  void DoHardLogin() override;
  void SetHardLogin() override;
  void SendAckRequest() override;
  void SendCloseReason(TCloseReasonType crCloseReason, std::string_view strText = {}) override;
  // For a token that comes while a login is under way: that login may fail for its old one, and is then tried
  // again. False when none is.
  bool KeepNewToken(const TSecretText& strToken);
  std::string TokenStateText() const;  // that a new token meets

  // Asks for everything that is wanted. The calculation thread has it called after each login.
  virtual void StartDataRequest();
  virtual void UpdateHandles() {}  // of programs that read what this connection receives

  // ---- Subscriptions, by the asset as the library knows it
  void SubscribeDataSerie(const TDataSerieIdentifier& a_DataSerieID, TFrequencySerieUpdate a_fsuFrequency);
  void UnSubscribeDataSerie(const TDataSerieIdentifier& a_DataSerieID);
  void UnSubscribeAllDataSeries(const TAssetIdentifier& AssetID);
  void SubscribeTinyBook(const TAssetIdentifier& a_AssetID);
  void UnSubscribeTinyBook(const TAssetIdentifier& a_AssetID);
  virtual void SubscribeBook(const TAssetIdentifier& AssetID, bool bForce);
  virtual void UnsubscribeBook(const TAssetIdentifier& AssetID);
  void RefreshSubscribeBook(const TAssetIdentifier& a_AssetID);
  virtual void SubscribeMiniBook(const TAssetIdentifier& AssetID, bool bForce);
  virtual void UnsubscribeMiniBook(const TAssetIdentifier& AssetID);
  void RefreshSubscribeMiniBook(const TAssetIdentifier& a_AssetID);
  void SubscribeIVRank(const TIVRankRequest& Request);  // or unsubscribes, as the request says
  void UnsubscribeAllIVRanks(const TAssetIdentifier& a_AssetID);
  void SubscribeTunnel(const TAssetIdentifier& a_AssetID);
  void UnSubscribeTunnel(const TAssetIdentifier& a_AssetID);

  // ---- Reference data
  void RequestTickerList(const TReqTickerMsgRec& Request);
  void RequestNewInfoTickerDynamic(const TAssetIdentifier& AssetID);

 protected:
  int32_t GetMessageLength(std::string_view data, uint8_t id) const override;
  void SendImAlive(TDateTime dtNow, std::string_view strText) override;
  std::string_view GetHandlerName(uint8_t id) const override;
  void ReportSlowMessage(uint8_t id, int64_t elapsed) const override;

  // Messages of the session
  void ProcessImAlive(TProtocolFieldDecoder& decoder);
  void ProcessLoginResult(TProtocolFieldDecoder& decoder);
  void ProcessTimeZoneServer(TProtocolFieldDecoder& decoder);
  void ProcessSubscribeResponse(TProtocolFieldDecoder& decoder);
  void ProcessHardlogout(TProtocolFieldDecoder& decoder);
  // Reference data
  void ProcessNewInfoTickerDynamic(TProtocolFieldDecoder& decoder);
  void ProcessTickerListSignal(TProtocolFieldDecoder& decoder);

  // The connection or the login is gone: what was half received is void.
  virtual void FreeHistoricLists() {}
  virtual void ResetProtocolAssets() {}
  // Trades of the asset, by the server's name for it, are wanted from now on, or no more.
  virtual void SeriesWanted(const TAssetIdentifier& /*AssetID*/, bool /*bWanted*/) {}

  void DoAssetRemove(const TAssetIdentifier& AssetID);  // the server does not have it, or no more
  void PostState(TConnectionState state);               // to the login manager and the calculation thread
  bool IsReplayService() const { return m_nstService == BrevantiServiceType::Replay; }
  // An asset of a replay for which the server has no name yet.
  static bool IsNameless(const TAssetIdentifier& asset, const TAssetIdentifier& serverID);
  PerformanceLogType PerformanceType() const { return ServiceToPerformanceLogType(m_nstService); }
  bool CloseOnBadSignal(TCloseReasonType reason, const std::string& text);  // answers false

  TTickerRegister* FindRegister(const TAssetIdentifier& serverID);  // null when nothing is wanted of it

  TCustomLumeranClient& m_Client;
  std::optional<TServerRequestHandler<TAssetIdentifier, TAssetIdentifier>> m_ssrTinyBook, m_ssrInfoTicker;
  std::optional<TServerRequestHandler<TDataSerieIdentifier, TDataSerieSubscribeRequest>> m_ssrDataSerie;
  TAssetIDList m_lstFullBookClient, m_lstMiniBookClient;  // as the server knows them

  // What came since the last clock message, for the log.
  struct TCounters {
    int64_t nBMF = 0, nBovespa = 0, nRerize = 0;
  };
  TCounters m_CountBook, m_CountTrade, m_CountQuote;
  std::unordered_map<TDataSerieIdentifier, int64_t> m_dctCountQuote;  // of replays

  void CountSubscriber(int64_t& counter) {
    if (!IsReplayService()) ++counter;
  }
  int64_t m_nVintrelRankAssetSubscriberCount = 0;

 private:
  struct TTickerInfoTags;

  // Logging in
  bool SendLoginMessage();
  void TokenRefused();
  void OnNewTokenTimer();
  void ForgetRefusedTokens();
  std::string LoginFlagsText() const;
  void SendClock(const TServerTimeMarker& marker);
  bool SendTimeZone();  // false while nobody listens

  // Registers
  TTickerRegister& GetAssetRegister(const TAssetIdentifier& serverID);  // one is made when there is none
  // Whether a server has refused the asset. What is wanted of it is remembered all the same, and asked for
  // again: after pauses that grow, and after the next login.
  static bool IsRefused(const TAssetIdentifier& AssetID);
  void PartRefused(const TAssetIdentifier& AssetID, bool bNoRoom);
  void AskForRefusedAssets();
  void DropAssetRegister(const TAssetIdentifier& serverID);
  void MarkAllUnsubscribed();
  void SubscribeAll();
  void Subscribe(const std::vector<TSubscribeActionRec>& wishes);

  // Sending
  TSendAnswer OnSubscribeDataSerie(int64_t requestID, const TDataSerieSubscribeRequest& job);
  TSendAnswer OnSendTinyBookRequest(int64_t requestID, const TAssetIdentifier& asset);
  TSendAnswer OnSendInfoTickerRequest(int64_t requestID, const TAssetIdentifier& asset);
  void SendUnsubscribe(const TDataSerieIdentifier& serie, const TAssetIdentifier& serverID,
                       std::string_view operation);
  bool SendWhole(const std::string& frame);  // false when the connection did not take all of it
  void PostSubscribeFail(const TDataSerieIdentifier& serie) const;
  void OnSubscriberStatsTimer();

  // Ticker information
  void CompleteInfo(TInfoHolderRec& info, size_t tagCount, const std::string& tags, size_t packetSize);

  int32_t m_nTimeZone = -180;
  bool m_bSentTimezone = false;
  int32_t m_nWrongTokenAttempts = 0;
  bool m_bHasNewToken = false;  // it came while a login was under way
  TKestroTimer m_tmrNewToken;   // runs while the server refuses tokens; its interval grows

  TListMap<TAssetIdentifier, TTickerRegister> m_dctSubcridedAssets;
  static constexpr uint32_t kFirstRefusedPause = 2'000;  // ms
  TKestroTimer m_tmrRefusedAssets;  // runs while the server refuses any; its interval grows

  std::unordered_map<int64_t, std::optional<TInfoHolderRec>> m_dctPendingRequests;  // and what came so far
  std::vector<TickerListItem> m_lstTickerList;                                      // of the answer so far
  std::string m_strLastSearchWord;  // asked for and not answered
  TReqTickerMsgRec m_LastRquestTickerList;
  bool m_bSearching = false;  // the answer is still to come
  int64_t m_nRequestTickerList = 0;

  TKestroTimer m_tmrSubscriberCountStats;  // once for each connection
  int64_t m_nDataSerieSubscriberCount = 0, m_nTinyBookSubscriberCount = 0;
};

}  // namespace kestro
