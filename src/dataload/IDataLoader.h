#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "assets/AssetSignals.h"
#include "records/AssetDataTypesU.h"
#include "records/BookRecords.h"
#include "records/CorporateEventRecords.h"
#include "records/DataSerieRecords.h"
#include "records/MarketDataRecords.h"
#include "records/MarketRequestRecords.h"
#include "records/TickerInfoRecords.h"

namespace kestro {

class IAssetReleasable;
class ITickerInfoManager;
class TAsset;
class TAssetQuote;
class TCustomAfterDateManager;
class TSerieResults;

// The assets of the connector thread and the data that other threads have for them. Operations named "Safe"
// and those of the second group may be called from any thread; they own what they are given.
class IDataLoader {
 public:
  // ---- On the connector thread
  struct TGetAssetOptions {
    bool bCreateAsset = true;
    bool a_bManualTinyBookSubs = false;
    bool bCreateData = false;  // with series and studies, where these may be made
  };
  // Null for identifiers that cannot be an asset, and for unknown ones that are not to be made.
  // `strFromClass` tells the log who asked.
  virtual TAsset* GetAsset(const TAssetIdentifier& AssetID, std::string_view strFromClass,
                           TGetAssetOptions options) = 0;
  TAsset* GetAsset(const TAssetIdentifier& AssetID, std::string_view strFromClass) {
    return GetAsset(AssetID, strFromClass, {});
  }
  // Those that there are, as far as they are wanted.
  virtual std::vector<TAssetIdentifier> GetAssetIDs(
      const std::function<bool(const TAssetIdentifier&)>& isWanted) const = 0;
  virtual ITickerInfoManager* GetTickerInfoManager() = 0;
  virtual void UpdateInfo(const TNewTickerInfo& Info) = 0;
  virtual void SubscribeTinyBook(const TAssetIdentifier& a_AssetID) = 0;
  virtual void RequestIVRankSubscription(const TAssetIdentifier& AssetID, bool bSubscribe,
                                         TIVRankSubscribeType a_stType, TDateTime dtMaturity) = 0;
  virtual void RefreshCotations() = 0;  // tells the subscribers of all quotes again
  virtual void RefreshStudyList() = 0;  // reads the studies of all assets again
  virtual void RemoveAllAlarms() = 0;   // stores them anew, now that alarms are kept elsewhere
  // Tells the quote's subscribers a little later, together with what else changes until then.
  virtual void AddQuoteChangeToNotify(TAssetQuote& Quote, bool bTiny) = 0;
  virtual void AddReleaseSubscriber(IAssetReleasable* subscriber, const TAssetIdentifier& AssetID) = 0;
  virtual void RemoveReleaseSubscriber(IAssetReleasable* subscriber) = 0;
  virtual void ReleasePending() = 0;
  virtual void UnloadSerieQuotes(
      const TDataSerieIdentifier& a_DataSerieID) = 0;  // nobody wants them any more
  // Those that an exchange makes up itself, in place of the ones known before: no quotes come of them.
  virtual void SetSyntheticAssets(uint8_t nExchange, const TSecurityAssetIDList& lstAssets) = 0;
  // Stores the hours of an exchange as the Info server sends them, and goes by them from now on.
  virtual void ReloadAfterFile(uint8_t nExchange, std::string_view strData) = 0;

  // ---- From any thread
  virtual const TCustomAfterDateManager* Sessions() const = 0;  // of all its assets

  // ---- From the calculation thread and the market-data clients
  virtual void Add(TQuoteSignal Signal) = 0;  // of an asset as it stands now
  virtual void AddBookMessage(std::vector<std::unique_ptr<BookOfferUpdateSignal>> lstUpdate) = 0;
  virtual void AddPriceBookMessage(std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>> lstUpdate) = 0;
  virtual void AddAdjustFullSafe(AdjustMessageResultRec Adjusts,
                                 std::vector<TAdjustMultiplier> lstAdjustMultipliers) = 0;
  virtual TSerieResults* SerieResults() = 0;  // where series and indicators go
  virtual void SetAssetInvalid(const TAssetIdentifier& AssetID) = 0;

 protected:
  ~IDataLoader() = default;
};

inline constinit std::atomic<IDataLoader*> g_DataLoader{nullptr};

void CreateDataLoader();
void DestroyDataLoader();

}  // namespace kestro
