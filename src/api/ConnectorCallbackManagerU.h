#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "KestroDLL.h"
#include "api/ConnectorSenderU.h"
#include "core/MessageUtilsU.h"
#include "net/NetInterfaces.h"
#include "platform/Thread.h"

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
                                        public IRotAuthNotifiable {
 public:
  ~TConnectorCallbackManager() override;

  void ExecuteCreate();
  void InitializeAfterLogin();  // after each good login, when the managers that it needs are there
  void ExecuteDestroy();        // producers may go on: what they send is freed

  void InvokeStateCallback(THostState type, int32_t value);
  void InvokeInitializedAfterLogin();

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
  struct TQueues {
    explicit TQueues(platform::WindowId receiver);
    void Discard();  // frees what waits

    TMessageQueueHandler<TRealtimeTrade> m_mhQuoteSignal;
    TMessageQueueHandler<TDataSerieQuote> m_mhQuoteHistory;
    TMessageQueueHandler<TDataSerieProgress> m_mhSerieProgress;
    TMessageQueueHandler<std::unique_ptr<BookOfferUpdateSignal>> m_mhOfferBook;
    TMessageQueueHandler<std::unique_ptr<BookPriceDepthUpdateSignal>> m_mhPriceBook;
    TMessageQueueHandler<TAdjustmentRec> m_mhAdjustHistory;
    TMessageQueueHandler<TAssetIdentifier> m_mhInvalidTicker;
  };

  void AddQuoteRTSafe(std::vector<TRealtimeTrade> trades) override;
  void AddQuoteHistorySafe(TDataSerieQuote quote) override;
  void AddProgressSafe(TDataSerieProgress progress) override;
  void AddOfferBookSafe(std::unique_ptr<BookOfferUpdateSignal> update) override;
  void AddPriceBookSafe(std::unique_ptr<BookPriceDepthUpdateSignal> update) override;
  void AddAdjustment(TAdjustmentRec adjustment) override;
  void AddInvalidTicker(TAssetIdentifier asset) override;
  size_t CountWaiting() const override;

  void LoginResult(const LoginRec& login, const LoginInfoType& result) override;
  void ServerConnectionChange(TConnectionState state, int32_t clientIndex,
                              BrevantiServiceType service) override;
  void AuthResult(int32_t result, std::string_view password) override;

  void ProcessMessage(platform::Message& message);

  std::optional<platform::Window> m_hwdHandle;
  std::optional<TQueues> m_Queues;
};

inline constinit std::atomic<TConnectorCallbackManager*> g_ConnectorCallback{nullptr};

void CreateConnectorCallbackManager();

}  // namespace kestro
