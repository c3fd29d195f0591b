#include "routing/rules/TradedAssets.h"

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "assets/AssetU.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "dataload/CurrencyConverterU.h"
#include "dataload/IDataLoader.h"
#include "routing/orders/RoutingLock.h"

namespace kestro {

void TTradedAssetQuote::Copy(const TAsset& asset) {
  const TAssetQuote& quote = asset.Quote();
  m_Day = quote.Day();
  m_Closes = quote.Closes();
  m_TinyBook = quote.TinyBook();
  m_TinyBook.dBuyPrice = quote.BuyOfferPrice();
  m_TinyBook.dSellPrice = quote.SellOfferPrice();
  m_tsTickerState = quote.TickerState();
  m_dtReinicio = quote.AssetReOpen();
  m_dTheoreticalPrice = quote.GetTheoreticalPrice();
  m_nTheoreticalQtd = quote.GetTheoreticalQtd();
  m_dClose = quote.GetClose();
}

TTradedAsset::TTradedAsset(const TAsset& asset)
    : TCustomAsset(asset.GetAssetID(), *g_ExchangeManager.load(), asset.AfterDateManager(), false),
      m_Quote(*this) {
  if (asset.StatusData() != TDataStatus::dsUnloaded) AddDescription(asset.Info());
  m_Quote.Copy(asset);
}

double TTradedAsset::PriceForMarketOrder(TKrellOrderSide side) const {
  return GetLimitForMarketOrder(
      GetRefPriceForMarketOrder(m_Quote, m_Quote.BuyOfferPrice(), m_Quote.SellOfferPrice(), side), side);
}

namespace {

class TTradedAssets final : public ITradedAssets {
 public:
  TTradedAssets() { m_dctAssets.reserve(10'000); }  // hosts would wait while the table grows

  TTradedAsset* Find(const TAssetIdentifier& AssetID) override {
    if (AssetID.strTicker.empty()) return nullptr;
    TEntry& entry = GetEntry(AssetID);
    if (!entry.Asset) Fetch(entry);
    return entry.Asset.get();
  }

  void AddSubscriber(const TAssetIdentifier& AssetID, ITradedAssetNotifiable* subscriber) override {
    TEntry& entry = GetEntry(AssetID);
    if (std::ranges::count(entry.lstSubscribers, subscriber) == 0) entry.lstSubscribers.push_back(subscriber);
    if (!entry.Asset) Fetch(entry);
  }
  void RemoveSubscriber(const TAssetIdentifier& AssetID, ITradedAssetNotifiable* subscriber) override {
    const auto found = m_dctAssets.find(AssetID);
    if (found == m_dctAssets.end()) return;
    // One that is being told others has its place kept until the end.
    std::ranges::replace(found->second->lstSubscribers, subscriber, nullptr);
    found->second->CleanUp();
  }

  TConversionRate GetConversionRate(std::string_view strCurrencySource, std::string_view strCurrencyDest,
                                    uint8_t nExchange) override {
    if (strCurrencySource.empty() || strCurrencyDest.empty() || strCurrencySource == strCurrencyDest)
      return {.ccrRes = TCurrencyConvertResult::ccrOK};
    TRateKey key{strCurrencySource, strCurrencyDest, nExchange};
    if (platform::CurrentThreadId() == m_Thread) return m_dctRates[std::move(key)] = AskRate(key);
    platform::PostTask(m_Thread, [key] {
      TRoutingGuard guard(g_RoutingLock);
      GetTradedRate(std::get<0>(key), std::get<1>(key), std::get<2>(key));
    });
    const auto known = m_dctRates.find(key);
    return known != m_dctRates.end() ? known->second
                                     : TConversionRate{.ccrRes = TCurrencyConvertResult::ccrWait};
  }

 private:
  using TRateKey = std::tuple<std::string, std::string, uint8_t>;

  // Follows one asset of the connector thread.
  struct TEntry final : private IAssetInfoNotifiable, private IAssetCotationNotifiable {
    explicit TEntry(TAssetIdentifier id) : AssetID(std::move(id)) {}
    ~TEntry() override {
      TAsset* const asset = Asset ? GetMainAsset(AssetID) : nullptr;
      if (!asset) return;
      asset->RemoveInfoSubscriber(this);
      asset->GetQuote().RemoveCotationSubscriber(this);
    }
    void Follow(TAsset& asset) {
      Asset = std::make_unique<TTradedAsset>(asset);
      asset.AddInfoSubscriber(this);
      asset.GetQuote().AddCotationSubscriber(this, "TTradedAssets");
      Tell(&ITradedAssetNotifiable::AssetInfoChange);
    }
    void CleanUp() {
      if (nTelling == 0) std::erase(lstSubscribers, nullptr);
    }

    const TAssetIdentifier AssetID;
    std::unique_ptr<TTradedAsset> Asset;
    std::vector<ITradedAssetNotifiable*> lstSubscribers;
    bool bAsked = false;

   private:
    void AssetInfoChange(IAssetSender&) override {
      TRoutingGuard guard(g_RoutingLock);
      if (const TAsset* const asset = GetMainAsset(AssetID)) Asset->AddDescription(asset->Info());
      Tell(&ITradedAssetNotifiable::AssetInfoChange);
    }
    void AssetTinyBookChange(IAssetSender& sender) override { AssetCotationChange(sender); }
    void AssetTheoreticalChange(IAssetSender& sender) override { AssetCotationChange(sender); }
    void AssetCotationChange(IAssetSender&) override {
      TRoutingGuard guard(g_RoutingLock);
      if (const TAsset* const asset = GetMainAsset(AssetID)) Asset->CopyQuote(*asset);
      Tell(&ITradedAssetNotifiable::AssetCotationChange);
    }

    // They may join and leave meanwhile.
    void Tell(void (ITradedAssetNotifiable::*change)(const TTradedAsset&)) {
      ++nTelling;
      for (size_t i = 0; i < lstSubscribers.size(); ++i) {
        ITradedAssetNotifiable* const subscriber = lstSubscribers[i];
        if (subscriber)
          CallReported(this, "TTradedAssets.Tell : Error=", [&] { (subscriber->*change)(*Asset); });
      }
      --nTelling;
      CleanUp();
    }

    int32_t nTelling = 0;
  };

  TEntry& GetEntry(const TAssetIdentifier& AssetID) {
    auto& entry = m_dctAssets[AssetID];
    if (!entry) entry = std::make_unique<TEntry>(AssetID);
    return *entry;
  }

  void Fetch(TEntry& entry) {
    if (platform::CurrentThreadId() == m_Thread) {
      IDataLoader* const loader = g_DataLoader;
      TAsset* const asset = loader ? loader->GetAsset(entry.AssetID, "TTradedAssets") : nullptr;
      if (asset && !entry.Asset) entry.Follow(*asset);
    } else if (!std::exchange(entry.bAsked, true)) {
      platform::PostTask(m_Thread, [AssetID = entry.AssetID] {
        TRoutingGuard guard(g_RoutingLock);
        FindTradedAsset(AssetID);
      });
    }
  }

  static TConversionRate AskRate(const TRateKey& key) {
    TCurrencyConverter* const converter = g_CurrencyConverter;
    return converter
               ? converter->GetConversionRate(nullptr, std::get<0>(key), std::get<1>(key), std::get<2>(key))
               : TConversionRate{};
  }

  const platform::ThreadId m_Thread = platform::LoopThread();
  std::unordered_map<TAssetIdentifier, std::unique_ptr<TEntry>> m_dctAssets;
  std::map<TRateKey, TConversionRate> m_dctRates;
};

}  // namespace

void CreateTradedAssets() {
  if (!g_TradedAssets) g_TradedAssets = new TTradedAssets;
}

void DestroyTradedAssets() {
  TRoutingGuard guard(g_RoutingLock);
  delete static_cast<TTradedAssets*>(g_TradedAssets.exchange(nullptr));
}

}  // namespace kestro
