#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <unordered_set>
#include <utility>
#include <variant>
#include <vector>

#include "KestroDLL.h"
#include "api/ConnectorSenderU.h"
#include "api/DLLAssetRegisterU.h"
#include "api/IHostRouting.h"
#include "assets/ITickerInfoManager.h"
#include "core/MessageUtilsU.h"
#include "net/NetInterfaces.h"
#include "pages/DataSerieHistoryU.h"
#include "platform/Thread.h"
#include "records/AssetNotifiableU.h"

namespace kestro {

// What a state that the host is told belongs to.
enum class THostState : int32_t { Login, Routing, MarketData };

// Everything that reaches the host goes through here. Callbacks run on the connector thread, one at a time;
// what other threads have for them waits in queues behind a hidden window.
//
// Made and freed with the session; works between ExecuteCreate() and ExecuteDestroy(), on the connector
// thread.
class TConnectorCallbackManager final : public TBaseCallbackManager,
                                        public IConnectorSender,
                                        public ILoginNotifiable,
                                        public IServerConnectionNotifiable,
                                        public IRotAuthNotifiable,
                                        public ITickerInfoNotifiable,
                                        public IAssetCotationNotifiable,
                                        public IAssetStateNotifiable,
                                        public IHostRouting {
 public:
  ~TConnectorCallbackManager() override;

  void ExecuteCreate();
  void InitializeAfterLogin();  // after each good login, when the managers that it needs are there
  void ExecuteDestroy();        // producers may go on: what they send is freed

  void InvokeStateCallback(THostState type, int32_t value);
  void InvokeInitializedAfterLogin();
  // From any thread: the callback was set. One that comes after an accepted login hears of it once.
  void InitializedAfterLoginSet();

  // What the host asks for, from any thread. Done in order on the connector thread, and before anything else
  // is delivered: after Unsubscribe() in a callback no other begins for what it names.
  void Subscribe(THostSubject subject, TAssetIdentifier asset);
  void Unsubscribe(THostSubject subject, TAssetIdentifier asset);
  void AddWaitingInfoTicker(
      TAssetIdentifier asset);             // its information goes to the asset-list callbacks, once
  void KeepAsset(TAssetIdentifier asset);  // for some time, in which its last close comes
  bool GetHasAssetListCallback() const;
  bool GetHasAdjustHistoryCallback() const;

  // The host's callbacks. Any thread may change them; the next delivery uses the new one.
  std::atomic<TStateCallback> m_StateCallback{nullptr};
  std::atomic<TCallback> m_InitializedAfterLogin{nullptr};

  std::atomic<TAssetListCallback> m_AssetListCallback{nullptr};
  std::atomic<TAssetListInfoCallback> m_AssetListInfoCallback{nullptr};
  std::atomic<TAssetListInfoCallbackV2> m_AssetListInfoCallbackV2{nullptr};
  std::atomic<TInvalidTickerCallback> m_InvalidTickerCallback{nullptr};

  std::atomic<TTradeCallback> m_TradeCallback{nullptr};
  std::atomic<TConnectorTradeCallback> m_TradeCallbackV2{nullptr};
  std::atomic<THistoryTradeCallback> m_HistoryTradeCallback{nullptr};
  std::atomic<TConnectorTradeCallback> m_HistoryTradeCallbackV2{nullptr};
  std::atomic<TDailyCallback> m_DailyCallback{nullptr};
  std::atomic<TTheoreticalPriceCallback> m_TheoreticalPriceCallback{nullptr};
  std::atomic<TChangeCotation> m_ChangeCotation{nullptr};
  std::atomic<TChangeStateTicker> m_ChangeStateTicker{nullptr};
  std::atomic<TProgressCallback> m_SerieProgressCallback{nullptr};
  std::atomic<TAdjustHistoryCallback> m_AdjustHistoryCallback{nullptr};
  std::atomic<TAdjustHistoryCallbackV2> m_AdjustHistoryCallbackV2{nullptr};

  std::atomic<TTinyBookCallback> m_TinyBookCallback{nullptr};
  std::atomic<TOfferBookCallback> m_OfferBookCallback{nullptr};
  std::atomic<TOfferBookCallbackV2> m_OfferBookCallbackV2{nullptr};
  std::atomic<TPriceBookCallback> m_PriceBookCallback{nullptr};
  std::atomic<TPriceBookCallbackV2> m_PriceBookCallbackV2{nullptr};

  std::atomic<TAccountCallback> m_AccountCallback{nullptr};
  std::atomic<THistoryCallback> m_HistoryCallback{nullptr};
  std::atomic<THistoryCallbackV2> m_HistoryCallbackV2{nullptr};
  std::atomic<TOrderChangeCallback> m_OrderChangeCallback{nullptr};
  std::atomic<TOrderChangeCallbackV2> m_OrderChangeCallbackV2{nullptr};
  std::atomic<TConnectorOrderCallback> m_OrderCallback{nullptr};
  std::atomic<TConnectorAccountCallback> m_OrderHistoryCallback{nullptr};
  std::atomic<TKrellResultCallback> m_KrellResultCallback{nullptr};

 private:
  struct THostRequest {
    void (TConnectorCallbackManager::*Do)(THostSubject subject, const TAssetIdentifier& asset);
    THostSubject Subject;
    TAssetIdentifier AssetID;
  };

  struct TQueues {
    explicit TQueues(platform::WindowId receiver);
    void Discard();  // frees what waits

    TMessageQueueHandler<THostRequest> m_mhHostRequest;
    TMessageQueueHandler<TAssetIdentifier>
        m_mhKnownQuote;  // of assets that were held when they were subscribed
    TMessageQueueHandler<TRealtimeTrade> m_mhQuoteSignal;
    TMessageQueueHandler<std::variant<DataSerieHistorySignal, TDataSerieProgress>> m_mhQuoteHistory;
    TMessageQueueHandler<std::unique_ptr<BookOfferUpdateSignal>> m_mhOfferBook;
    TMessageQueueHandler<std::unique_ptr<BookPriceDepthUpdateSignal>> m_mhPriceBook;
    TMessageQueueHandler<AdjustMessageResultRec> m_mhAdjustHistory;
    TMessageQueueHandler<TRefusedTicker> m_mhInvalidTicker;
  };

  void AddQuoteRTSafe(std::vector<TRealtimeTrade>&& trades) override;
  void AddQuoteHistorySafe(DataSerieHistorySignal history) override;
  void AddProgressSafe(TDataSerieProgress progress) override;
  void AddOfferBookSafe(std::unique_ptr<BookOfferUpdateSignal> update) override;
  void AddPriceBookSafe(std::unique_ptr<BookPriceDepthUpdateSignal> update) override;
  void AddAdjustments(AdjustMessageResultRec adjustments) override;
  void AddInvalidTicker(TRefusedTicker ticker) override;
  size_t CountWaiting() const override;

  void LoginResult(const LoginRec& login, const LoginInfoType& result) override;
  void ServerConnectionChange(TConnectionState state, int32_t clientIndex,
                              BrevantiServiceType service) override;
  void AuthResult(int32_t result, std::string_view password) override;

  // Orders and accounts (ConnectorRoutingDeliveryU.cpp)
  void OnOrderChange(const TOrderValues& Order) override;
  void OnMissedChange(const TOrderValues& Order) override;
  void PositionChange(TBrokerID nBrokerID, const std::string& strCorretoraNomeCompleto,
                      const std::string& strAccountID, const std::string& strTitular) override;
  void DoOrderHistory(TBrokerID nBrokerID, const std::string& strAccountID,
                      const std::string& strSubAccountID,
                      const std::vector<TOrderValues>& lstOrders) override;
  bool WantsHistoryOrders() const override;
  void InvokeKrellResultCallback(const KrellTextMessageRec& Text) override;
  void RoutingStateChange(int32_t nState) override { InvokeStateCallback(THostState::Routing, nState); }

  void ProcessMessage(platform::Message& message);
  void DrainQueue(uint32_t message);

  // Subscriptions
  void Send(THostRequest request);
  bool HasHostRequests() const { return m_Queues->m_mhHostRequest.GetCount() > 0; }
  void DoHostRequests();
  void Add(THostSubject subject, const TAssetIdentifier& asset);
  void Remove(THostSubject subject, const TAssetIdentifier& asset);
  void AddAsset(TDLLAssetRegister& asset);
  void SubscribeToServer(const TDLLAssetRegister& asset);
  void RemoveQuoteSubscriptions(TDLLAssetRegister& asset);
  void WaitForInfoTicker(THostSubject, const TAssetIdentifier& asset);
  void TellInitializedAfterLogin(THostSubject, const TAssetIdentifier&);
  void TellQuote(const TAssetIdentifier& AssetID);
  void CreateKeptAsset(THostSubject, const TAssetIdentifier& asset);
  const TDLLAssetRegister* FindActive(THostSubject subject, const TAssetIdentifier& asset) const;
  // The same after what the host has asked for meanwhile, perhaps in its last callback.
  const TDLLAssetRegister* FindWanted(THostSubject subject, const TAssetIdentifier& asset) {
    DoHostRequests();
    return FindActive(subject, asset);
  }

  // Deliveries. Trades and books build nothing for a callback that is not set.
  void UpdateTickerInfoChange(const TNewTickerInfo& a_Info) override;
  void ProcessTrade(const TRealtimeTrade& trade);
  void TellHistories();
  bool TellSome(DataSerieHistorySignal& history, int64_t end);  // until then; false when all is told
  void InvokeHistory(const THostAssetID& asset, const IntraSignal& trade, bool bIsLast);
  void InvokeProgress(const TDataSerieProgress& progress);
  void InvokeInvalidTickerCallback(const TRefusedTicker& refused);
  void InvokeOfferBook(BookOfferUpdateSignal& update);
  void InvokePriceBook(const BookPriceDepthUpdateSignal& update);
  void InvokeAdjustHistory(const AdjustMessageResultRec& adjustments);
  void InvokeAdjustHistory(const THostAssetID& asset, const TAdjustmentRec& adjustment);
  void InvokeTinyBookCallback(const TDLLAssetRegister& asset, TBookSide side);
  void AssetCotationChange(IAssetSender& sender) override;
  void AssetTinyBookChange(IAssetSender& sender) override;
  void AssetTheoreticalChange(IAssetSender& sender) override;
  void AssetStateChange(IAssetSender& sender, TTickerState previousState) override;

  std::optional<platform::Window> m_hwdHandle;
  std::optional<TQueues> m_Queues;

  // Of the connector thread
  TDLLAssetRegisters m_dctAssets;
  std::unordered_set<TAssetIdentifier> m_lstWaitingInfoTicker;
  std::unordered_set<TAssetIdentifier> m_lstNoRoom;  // of which the server refused a part
  std::map<std::pair<BrevantiServiceType, int32_t>, TConnectionState> m_dctConnections;  // as last told
  bool m_bInitializedAfterLogin = false;
  TCallback m_ToldOfLogin = nullptr;                // the callback that heard of the last login
  std::optional<DataSerieHistorySignal> m_History;  // that is being told
  std::optional<IntraSignal> m_OldTrade;            // its next one, which may be the last
  THostDateText m_DateText;
};

inline constinit std::atomic<TConnectorCallbackManager*> g_ConnectorCallback{nullptr};

void CreateConnectorCallbackManager();

}  // namespace kestro
