#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <vector>

#include "records/BookRecords.h"
#include "records/CorporateEventRecords.h"
#include "records/DataSerieRecords.h"
#include "records/SerieItems.h"

// What the floors below know of the callback manager, which brings everything to the host.
namespace kestro {

struct DataSerieHistorySignal;

// A trade as it happens, of an asset that KeepAssetID() answered.
struct TRealtimeTrade {
  const TAssetIdentifier* pAssetID;
  IntraSignal Trade;
};

struct TRefusedTicker {
  TAssetIdentifier AssetID;
  bool bInformation = false;  // there is none; else the server sends no data
  bool bNoRoom = false;       // the server knows it, but does not send all that belongs to it
  bool bComesBack = false;    // it does so for now, and will be asked again
  bool bNoServer = false;     // the login has none for its exchange: nobody was asked
};

// Takes market data for the host, from any thread and without waiting. While there is one, data of these
// kinds goes here and not to the data manager. Producers end before the callback manager does.
class IConnectorSender {
 public:
  // All trades that came together, in order. The vector comes back empty, often with room for the next ones.
  virtual void AddQuoteRTSafe(std::vector<TRealtimeTrade>&& trades) = 0;
  // The host hears of histories when there are no news, one after the other. Progress that is added later
  // comes behind them, and 100 % by itself, behind the last trade.
  virtual void AddQuoteHistorySafe(DataSerieHistorySignal history) = 0;
  virtual void AddProgressSafe(TDataSerieProgress progress) = 0;
  virtual void AddOfferBookSafe(std::unique_ptr<BookOfferUpdateSignal> update) = 0;
  virtual void AddPriceBookSafe(std::unique_ptr<BookPriceDepthUpdateSignal> update) = 0;
  virtual void AddAdjustments(AdjustMessageResultRec adjustments) = 0;  // all that an asset has
  virtual void AddInvalidTicker(TRefusedTicker ticker) = 0;
  // Trades and book changes that the host has not taken yet.
  virtual size_t CountWaiting() const = 0;

 protected:
  ~IConnectorSender() = default;
};

inline constinit std::atomic<IConnectorSender*> g_ConnectorSender{nullptr};

class TBaseCallbackManager {
 public:
  virtual ~TBaseCallbackManager() = default;
};

inline constinit std::atomic<TBaseCallbackManager*> g_CallbackManager{nullptr};

// Frees it and clears all its globals. For the shut-down sequence, when no producer runs any more.
inline void DestroyConnectorCallbackManager() { delete g_CallbackManager.exchange(nullptr); }

}  // namespace kestro
