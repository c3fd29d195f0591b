#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "core/KestroTimerU.h"
#include "logging/ListSubscriberU.h"
#include "records/AssetNotifiableU.h"

namespace kestro {

class TAsset;

// What a watcher uses a rate for.
enum class TSourceConvType : uint8_t { sctNone, sctFinancialOperation, sctFinancialChart };

// Has converted a value and wants to know when the rate may be another one.
class ICurrencyConverterNotifiable {
 public:
  virtual ~ICurrencyConverterNotifiable() = default;
  // The rates of that date on which the asset has an influence; 0: the present ones.
  virtual void AssetCurrencyConverterChange(IAssetSender& Sender, TDateTime dtDate,
                                            const std::vector<TSourceConvType>& lstSources) = 0;
};

// Those who watch rates, by the asset and date that these rest on. Changes are gathered for 300 ms; then each
// watcher is told once. On the connector thread.
class TConversionWatchers final : private IAssetCotationNotifiable {
 public:
  TConversionWatchers() = default;
  ~TConversionWatchers() override;
  TConversionWatchers(const TConversionWatchers&) = delete;
  TConversionWatchers& operator=(const TConversionWatchers&) = delete;

  // Without a watcher or an asset there is nothing to do.
  void AddNotify(ICurrencyConverterNotifiable* a_iNotifiable, TAsset* Asset, TDateTime dtDate,
                 TSourceConvType sctSource);
  void RemoveNotifiable(const ICurrencyConverterNotifiable* a_iNotifiable);
  void AddPendingNotify(const TAssetIdentifier& AssetID, TDateTime dtDate);

 private:
  struct TInfoInterface {
    TListSubscriber<ICurrencyConverterNotifiable> lstInterfaces;
    std::vector<TSourceConvType> lstSourceType;
    bool bSubscribed = false;  // to the quote of the asset
  };

  void AssetTinyBookChange(IAssetSender&) override {}
  void AssetCotationChange(IAssetSender& sender) override { AddPendingNotify(sender.GetAssetID(), 0); }
  void AssetTheoreticalChange(IAssetSender&) override {}

  void OnTimerNotify();
  TInfoInterface* FindInfo(const TAsset& asset, const TAssetDate& key);
  void RemoveEmpty();
  void Unsubscribe(const TAssetIdentifier& AssetID);

  std::unordered_map<TAssetDate, TInfoInterface> m_dctNotifiable;
  // A quote knows this subscriber once, however many dates it is watched for.
  std::unordered_map<TAssetIdentifier, int> m_dctSubscribed;
  std::vector<TAssetDate> m_lstPendingNotify;
  TKestroTimer m_NotifyTimer{"TCurrencyConverter.m_NotifyTimer", 300, [this] { OnTimerNotify(); }, false};
};

}  // namespace kestro
