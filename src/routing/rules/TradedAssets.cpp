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
#include "core/KestroDateUtils.h"
#include "core/KestroTimerU.h"
#include "dataload/CurrencyConverterU.h"
#include "dataload/IDataLoader.h"
#include "records/ItemTime.h"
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

  TConversionRate GetPastRate(std::string_view strCurrencySource, std::string_view strCurrencyDest,
                              const TAssetIdentifier& AssetID, TDateTime dtDate) override {
    if (strCurrencySource.empty() || strCurrencyDest.empty() || strCurrencySource == strCurrencyDest)
      return {.ccrRes = TCurrencyConvertResult::ccrOK};
    const TConversionRate past = GetPast(
        {std::string(strCurrencySource), std::string(strCurrencyDest), AssetID.nBolsa, MinuteOf(dtDate)},
        AssetID);
    if (past.IsMarketRate()) return past;
    TConversionRate today = GetConversionRate(strCurrencySource, strCurrencyDest, AssetID.nBolsa);
    if (today.IsOK()) today.ccrRes = TCurrencyConvertResult::ccrFallBackMoment;
    return today;
  }
  TConversionRate GetPastPrice(const TAssetIdentifier& AssetID, TDateTime dtDate) override {
    return GetPast({AssetID.strTicker, {}, AssetID.nBolsa, MinuteOf(dtDate)}, AssetID);
  }

  // On the connector thread. Prices of the past come from the market-data server, when it can be reached.
  void AskPastRates(uint32_t nPause) {
    const TRoutingGuard guard(g_RoutingLock);
    if (m_dctPastRates.size() > kMostPastRates)
      std::erase_if(m_dctPastRates, [](const auto& entry) { return entry.second.bKnown; });
    bool isComplete = true;
    for (auto& [key, past] : m_dctPastRates) {
      if (past.bKnown) continue;
      AskPast(key, past);
      if (past.bKnown) {
        for (const TAssetIdentifier& id : std::exchange(past.lstAssets, {})) GetEntry(id).TellPastRate();
      } else {
        isComplete = false;
      }
      g_RoutingLock.LetOthersIn();
    }
    m_PastRatesTimer.SetInterval(nPause);
    m_PastRatesTimer.SetEnabled(!isComplete);
  }

 private:
  using TRateKey = std::tuple<std::string, std::string, uint8_t>;
  // Currencies, exchange and minute; the second currency of a price is empty
  using TPastKey = std::tuple<std::string, std::string, uint8_t, int64_t>;
  struct TPastRate {
    TConversionRate Rate{.ccrRes = TCurrencyConvertResult::ccrWait};
    bool bKnown = false;
    std::vector<TAssetIdentifier> lstAssets;  // whose subscribers wait for it
  };

  static constexpr size_t kMostPastRates = 10'000;
  static constexpr uint32_t kFirstPause = 250, kLongestPause = 60'000;  // ms between two questions
  static constexpr int64_t kMinutesOfADay = 1'440;
  static int64_t MinuteOf(TDateTime date) { return TItemTime(date).WholeMilliseconds() / 60'000; }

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
    void TellPastRate() {
      if (Asset) Tell(&ITradedAssetNotifiable::PastRateChange);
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

  TConversionRate GetPast(TPastKey key, const TAssetIdentifier& AssetID) {
    const auto [entry, isNew] = m_dctPastRates.try_emplace(std::move(key));
    TPastRate& past = entry->second;
    if (!past.bKnown && std::ranges::count(past.lstAssets, AssetID) == 0) past.lstAssets.push_back(AssetID);
    if (!isNew) return past.Rate;
    if (platform::CurrentThreadId() == m_Thread) {
      AskPast(entry->first, past);
      m_PastRatesTimer.SetInterval(kFirstPause);
      m_PastRatesTimer.SetEnabled(true);
    } else {
      platform::PostTask(m_Thread, [] {
        if (ITradedAssets* const assets = g_TradedAssets)
          static_cast<TTradedAssets*>(assets)->AskPastRates(kFirstPause);
      });
    }
    return past.Rate;
  }

  static void AskPast(const TPastKey& key, TPastRate& past) {
    TCurrencyConverter* const converter = g_CurrencyConverter;
    if (!converter) return;
    const auto& [source, dest, exchange, minute] = key;
    const TConversionMoment moment{static_cast<double>(minute) / kMinutesOfADay};
    if (dest.empty()) {
      const TCurrencyConverter::TClose close = converter->GetClose({source, exchange, 0}, moment);
      past.Rate = {close.ccrRes, close.dPrice};
    } else {
      past.Rate = converter->GetConversionRate(nullptr, source, dest, exchange, moment);
    }
    // What an earlier run has found out is true for ever.
    if (past.Rate.ccrRes == TCurrencyConvertResult::ccrFromFile)
      past.Rate.ccrRes = TCurrencyConvertResult::ccrOK;
    past.bKnown = past.Rate.IsOK();
  }

  const platform::ThreadId m_Thread = platform::LoopThread();
  std::unordered_map<TAssetIdentifier, std::unique_ptr<TEntry>> m_dctAssets;
  std::map<TRateKey, TConversionRate> m_dctRates;
  std::map<TPastKey, TPastRate> m_dctPastRates;
  TKestroTimer m_PastRatesTimer{
      "TTradedAssets.m_PastRatesTimer", kFirstPause,
      [this] { AskPastRates(std::min(2 * m_PastRatesTimer.Interval(), kLongestPause)); }, false};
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
