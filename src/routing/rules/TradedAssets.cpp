#include "routing/rules/TradedAssets.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

#include "assets/AssetU.h"
#include "assets/ITickerInfoManager.h"
#include "assets/LumeranDataTypesU.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "core/KestroDateUtils.h"
#include "core/KestroTimerU.h"
#include "dataload/CurrencyConverterU.h"
#include "dataload/IDataLoader.h"
#include "platform/Clock.h"
#include "records/ItemTime.h"
#include "records/RiskRecords.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/RoutingLock.h"

namespace kestro {

TTradedAsset::TTradedAsset(const TAsset& asset)
    : TTradedAsset(asset.GetAssetID(), asset.AfterDateManager(), nullptr) {
  Describe(asset);
}

TTradedAsset::TTradedAsset(const TAssetIdentifier& AssetID, const TCustomAfterDateManager& sessions,
                           const TNewTickerInfo* info)
    : TCustomAsset(AssetID, *g_ExchangeManager.load(), sessions, false), m_Quote(*this) {
  m_Quote.Refresh();
  if (!info) return;
  TNewTickerInfo description = *info;
  if (!info->bFromServer) {  // but by an earlier run
    description = {};
    AssignTickerInfo(m_ExchangeManager, description, *info);
  }
  AddDescription(description);
}

void TTradedAsset::Describe(const TAsset& asset) {
  if (asset.StatusData() != TDataStatus::dsUnloaded) AddDescription(asset.Info());
}

void TTradedAsset::RefreshQuote() {
  const uint32_t turn = g_RoutingLock.Turn();  // which says nothing to who does not hold it
  if (std::exchange(m_nTurn, turn) != turn || !g_RoutingLock.IsHeldHere()) m_Quote.Refresh();
}

double TTradedAsset::PriceForMarketOrder(TKrellOrderSide side) const {
  return GetLimitForMarketOrder(
      GetRefPriceForMarketOrder(m_Quote, m_Quote.BuyOfferPrice(), m_Quote.SellOfferPrice(), side), side);
}

namespace {

class TTradedAssets final : public ITradedAssets, private ICurrencyConverterNotifiable {
 public:
  TTradedAssets() { m_dctAssets.reserve(10'000); }  // hosts would wait while the table grows
  ~TTradedAssets() override {
    if (TCurrencyConverter* const converter = g_CurrencyConverter) converter->RemoveNotifiable(this);
  }

  TTradedAsset* Find(const TAssetIdentifier& AssetID) override {
    if (AssetID.strTicker.empty()) return nullptr;
    TEntry& entry = GetEntry(AssetID);
    if (!entry.bFollowed) Fetch(entry);
    if (!entry.Asset) entry.Asset = MakeOfKnown(AssetID);
    if (entry.Asset) entry.Asset->RefreshQuote();
    return entry.Asset.get();
  }

  void AddSubscriber(const TAssetIdentifier& AssetID, ITradedAssetNotifiable* subscriber) override {
    TEntry& entry = GetEntry(AssetID);
    if (std::ranges::count(entry.lstSubscribers, subscriber) == 0) entry.lstSubscribers.push_back(subscriber);
    entry.bHasSubscribers = true;
    if (!entry.bFollowed) Fetch(entry);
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
    const auto known =
        m_dctRates
            .try_emplace({std::string(strCurrencySource), std::string(strCurrencyDest), nExchange},
                         TConversionRate{.ccrRes = TCurrencyConvertResult::ccrWait})
            .first;
    if (platform::CurrentThreadId() == m_Thread) {
      AskAgain(known->first, known->second);
    } else if (!known->second.IsMarketRate() && !std::exchange(m_bAskingRates, true)) {
      PostTask(&TTradedAssets::AskRates);
    }
    return known->second;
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
  uint32_t ArrivedRates() const override { return m_nArrivedRates; }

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
  static constexpr int64_t kBriefly = 500'000;  // ns for which others may have to wait
  static constexpr uint32_t kFirstPause = 250, kLongestPause = 60'000;  // ms between two questions
  static constexpr int64_t kMinutesOfADay = 1'440;
  static int64_t MinuteOf(TDateTime date) { return TItemTime(date).WholeMilliseconds() / 60'000; }

  // Follows one asset of the connector thread.
  struct TEntry final : private IAssetInfoNotifiable, private IAssetCotationNotifiable {
    explicit TEntry(TAssetIdentifier id) : AssetID(std::move(id)) {}
    ~TEntry() override {
      TAsset* const asset = bFollowed ? GetMainAsset(AssetID) : nullptr;
      if (!asset) return;
      asset->RemoveInfoSubscriber(this);
      asset->GetQuote().RemoveCotationSubscriber(this);
    }
    void Follow(TAsset& asset) {
      bFollowed = true;
      if (!Asset) Asset = std::make_unique<TTradedAsset>(asset);
      Asset->Describe(asset);
      asset.AddInfoSubscriber(this);
      asset.GetQuote().AddCotationSubscriber(this, "TTradedAssets");
      Tell(&ITradedAssetNotifiable::AssetInfoChange);
    }
    void TellPrice() { Tell(&ITradedAssetNotifiable::AssetCotationChange); }
    void TellPastRate() {
      if (Asset) Tell(&ITradedAssetNotifiable::PastRateChange);
    }
    void CleanUp() {
      if (nTelling == 0) std::erase(lstSubscribers, nullptr);
    }

    const TAssetIdentifier AssetID;
    std::unique_ptr<TTradedAsset> Asset;
    std::vector<ITradedAssetNotifiable*> lstSubscribers;
    std::atomic<bool> bHasSubscribers{false};  // or has had some
    bool bAsked = false, bFollowed = false;

   private:
    void AssetInfoChange(IAssetSender&) override {
      TRoutingGuard guard(g_RoutingLock);
      if (const TAsset* const asset = GetMainAsset(AssetID)) Asset->Describe(*asset);
      Tell(&ITradedAssetNotifiable::AssetInfoChange);
    }
    void AssetTinyBookChange(IAssetSender& sender) override { AssetCotationChange(sender); }
    void AssetTheoreticalChange(IAssetSender& sender) override { AssetCotationChange(sender); }
    void AssetCotationChange(IAssetSender&) override {
      if (!bHasSubscribers) return;  // quotes come often: nobody waits for the lock in vain
      TRoutingGuard guard(g_RoutingLock);
      Asset->RefreshQuote();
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
      if (asset && !entry.bFollowed) entry.Follow(*asset);
    } else if (!std::exchange(entry.bAsked, true)) {
      platform::PostTask(m_Thread, [AssetID = entry.AssetID] {
        TRoutingGuard guard(g_RoutingLock);
        FindTradedAsset(AssetID);
      });
    }
  }

  // By what any thread can know. Null: by nothing.
  static std::unique_ptr<TTradedAsset> MakeOfKnown(const TAssetIdentifier& AssetID) {
    IDataLoader* const loader = g_DataLoader;
    ITickerInfoManager* const infos = loader ? loader->GetTickerInfoManager() : nullptr;
    if (!infos) return nullptr;
    const TTickerInfoRef info = infos->GetTicker(AssetID);
    auto asset = std::make_unique<TTradedAsset>(AssetID, *loader->Sessions(), info.get());
    return info || asset->Quote().IsKnown() ? std::move(asset) : nullptr;
  }

  // On the connector thread, with the lock
  void PostTask(void (TTradedAssets::*task)()) {
    platform::PostTask(m_Thread, [task] {
      const TRoutingGuard guard(g_RoutingLock);
      if (ITradedAssets* const assets = g_TradedAssets) (static_cast<TTradedAssets*>(assets)->*task)();
    });
  }

  // ---- Rates of today. The converter tells of each change.

  TConversionRate AskRate(const TRateKey& key) {
    TCurrencyConverter* const converter = g_CurrencyConverter;
    return converter ? converter->GetConversionRate(std::get<0>(key), std::get<1>(key), std::get<2>(key),
                                                    {.iNotifiable = this})
                     : TConversionRate{};
  }
  void AskAgain(const TRateKey& key, TConversionRate& rate) {
    const TConversionRate before = std::exchange(rate, AskRate(key));
    if (rate.dRate != before.dRate || rate.IsMarketRate() != before.IsMarketRate())
      m_lstChangedRates.insert(std::get<0>(key));
    if (rate.IsMarketRate() && !before.IsMarketRate()) ++m_nArrivedRates;
  }
  void AskRates() {
    m_bAskingRates = false;
    for (auto& [key, rate] : m_dctRates) AskAgain(key, rate);
    if (!m_lstChangedRates.empty()) TellRateChange(std::exchange(m_lstChangedRates, {}));
  }
  // For whoever holds an asset in one of these currencies its price has changed.
  void TellRateChange(const std::set<std::string>& currencies) {
    std::vector<TEntry*> entries;  // others may come while these are told; none goes
    for (const auto& [id, entry] : m_dctAssets) {
      if (entry->bHasSubscribers && entry->Asset && currencies.contains(entry->Asset->CurrencyAsset()))
        entries.push_back(entry.get());
    }
    for (TEntry* const entry : entries) {
      entry->TellPrice();
      g_RoutingLock.LetOthersIn();
    }
  }
  void AssetCurrencyConverterChange(IAssetSender&, TDateTime, const std::vector<TSourceConvType>&) override {
    const TRoutingGuard guard(g_RoutingLock);
    AskRates();
  }

  // ---- Rates of the past. They come from the market-data server, when it can be reached.

  TConversionRate GetPast(TPastKey key, const TAssetIdentifier& AssetID) {
    const auto [entry, isNew] = m_dctPastRates.try_emplace(std::move(key));
    TPastRate& past = entry->second;
    if (!past.bKnown && std::ranges::count(past.lstAssets, AssetID) == 0) past.lstAssets.push_back(AssetID);
    if (!isNew) return past.Rate;
    m_nPastPause = kFirstPause;
    if (platform::CurrentThreadId() == m_Thread) AskPast(entry->first, past);
    if (!past.bKnown && !std::exchange(m_bAskingPast, true)) PostTask(&TTradedAssets::AskPastRates);
    return past.Rate;
  }

  // Asks what is open, in one round at a time. There may be thousands: callbacks have their turn in between.
  void AskPastRates() {
    m_bAskingPast = true;
    if (!m_LastAsked && m_dctPastRates.size() > kMostPastRates)
      std::erase_if(m_dctPastRates, [](const auto& entry) { return entry.second.bKnown; });
    const int64_t end = platform::MonotonicNanoseconds() + kBriefly;
    for (auto next = m_LastAsked ? m_dctPastRates.upper_bound(*m_LastAsked) : m_dctPastRates.begin();
         next != m_dctPastRates.end(); ++next) {
      auto& [key, past] = *next;
      if (past.bKnown) continue;
      AskPast(key, past);
      if (past.bKnown) {
        ++m_nArrivedRates;
        for (const TAssetIdentifier& id : std::exchange(past.lstAssets, {})) GetEntry(id).TellPastRate();
      }
      if (platform::MonotonicNanoseconds() > end) {
        m_LastAsked = key;
        return PostTask(&TTradedAssets::AskPastRates);
      }
    }
    m_LastAsked.reset();
    m_bAskingPast = false;
    const bool isComplete =
        std::ranges::all_of(m_dctPastRates, [](const auto& entry) { return entry.second.bKnown; });
    const uint32_t pause = std::exchange(m_nPastPause, std::min(2 * m_nPastPause, kLongestPause));
    m_tmrPastRates.reset();
    if (isComplete) return;
    m_tmrPastRates = std::make_unique<TKestroTimer>("TTradedAssets.m_tmrPastRates", pause, [this] {
      const TRoutingGuard guard(g_RoutingLock);
      m_tmrPastRates.reset();
      if (!m_bAskingPast) AskPastRates();
    });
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
      past.Rate = converter->GetConversionRate(source, dest, exchange, moment);
    }
    // What an earlier run has found out is true for ever.
    if (past.Rate.ccrRes == TCurrencyConvertResult::ccrFromFile)
      past.Rate.ccrRes = TCurrencyConvertResult::ccrOK;
    past.bKnown = past.Rate.IsOK();
  }

  const platform::ThreadId m_Thread = platform::LoopThread();
  std::unordered_map<TAssetIdentifier, std::unique_ptr<TEntry>> m_dctAssets;
  std::map<TRateKey, TConversionRate> m_dctRates;
  uint32_t m_nArrivedRates = 0;             // of the past, too
  bool m_bAskingRates = false;              // soon
  std::set<std::string> m_lstChangedRates;  // the currencies whose holders are still to be told
  std::map<TPastKey, TPastRate> m_dctPastRates;
  bool m_bAskingPast = false;
  std::optional<TPastKey> m_LastAsked;  // in this round
  uint32_t m_nPastPause = kFirstPause;  // before the next one
  std::unique_ptr<TKestroTimer> m_tmrPastRates;
};

}  // namespace

void ExpectOrders(const TCustomAsset& asset) {
  if (!g_RoutingEvents || !asset.IsInternational()) return;
  const TRoutingGuard guard(g_RoutingLock);
  GetTradedRate(asset.CurrencyAsset(), TControlRisk().strRiskCurrency, asset.Bolsa());
}

void CreateTradedAssets() {
  if (!g_TradedAssets) g_TradedAssets = new TTradedAssets;
}

void DestroyTradedAssets() {
  TRoutingGuard guard(g_RoutingLock);
  delete static_cast<TTradedAssets*>(g_TradedAssets.exchange(nullptr));
}

}  // namespace kestro
