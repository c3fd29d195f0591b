#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "assets/CustomAssetQuoteU.h"
#include "assets/CustomAssetU.h"
#include "assets/SharedQuoteU.h"
#include "dataload/CurrencyConverterBaseU.h"
#include "records/RoutingCodes.h"

// What orders, positions and brokers know of assets. Those of the data loader live on the connector thread,
// but hosts trade on threads of their own: the trading model has assets of its own, which the routing lock
// guards like all of it. They begin with all that any thread can know, since an order never waits, and follow
// the data loader's from then on.
namespace kestro {

class TAsset;

class TTradedAssetQuote final : public TCustomAssetQuote {
 public:
  explicit TTradedAssetQuote(const TCustomAsset& a_Parent)
      : m_Parent(a_Parent), m_Shared(GetSharedQuote(a_Parent.GetAssetID())) {}

  const TAssetIdentifier& GetAssetID() const override { return m_Parent.GetAssetID(); }
  double BuyOfferPrice() const { return m_TinyBook.dBuyPrice; }
  double SellOfferPrice() const { return m_TinyBook.dSellPrice; }
  bool IsKnown() const { return m_nVersion != 0; }
  void Refresh() { m_Shared->Read(*this, m_nVersion); }

 private:
  const TCustomAsset& m_Parent;
  const std::shared_ptr<const TSharedQuote> m_Shared;
  uint32_t m_nVersion = 0;
};

class TTradedAsset final : public TCustomAsset {
 public:
  explicit TTradedAsset(const TAsset& asset);
  // Before there is one: by what is known of the ticker, if anything.
  TTradedAsset(const TAssetIdentifier& AssetID, const TCustomAfterDateManager& sessions,
               const TNewTickerInfo* info);

  void Describe(const TAsset& asset);
  TCustomAssetQuote& GetQuote() override { return m_Quote; }
  const TTradedAssetQuote& Quote() const { return m_Quote; }
  void RefreshQuote();  // once each time that somebody holds the lock, so that he sees always the same

  // The limit that a market order is sent with. 0: there is none.
  double PriceForMarketOrder(TKrellOrderSide side) const;
  // What the server says of it can be relied on, and it trades.
  bool HasValidDataFromServer() const { return HasValidData(m_Quote.TickerState()); }

 private:
  TTradedAssetQuote m_Quote;
  std::optional<uint32_t> m_nTurn;  // of the lock, for which the quote is
};

// Is told of an asset with the routing lock held.
class ITradedAssetNotifiable {
 public:
  virtual void AssetInfoChange(const TTradedAsset& asset) = 0;
  virtual void AssetCotationChange(const TTradedAsset& asset) = 0;  // last price, best offers, state
  virtual void PastRateChange(const TTradedAsset&) {}               // one that was asked for it has come

 protected:
  ~ITradedAssetNotifiable() = default;
};

// Under the routing lock, on any thread.
class ITradedAssets {
 public:
  // Null for an asset of which nothing is known yet. The connector thread then fetches it, so that a later
  // call finds it; without one the defaults of the exchange manager hold.
  virtual TTradedAsset* Find(const TAssetIdentifier& AssetID) = 0;
  // How many units of the second currency a unit of the first is worth now, as TCurrencyConverter has it. It
  // is followed from the first question on, which a host's thread gets ccrWait for. Where the amount decides
  // about something, look at the answer.
  virtual TConversionRate GetConversionRate(std::string_view strCurrencySource,
                                            std::string_view strCurrencyDest, uint8_t nExchange) = 0;
  // What it was at a moment of the past, for the position in an asset. It is worked out once. Until it is
  // known today's rate stands in its place (ccrFallBackMoment); then the subscribers of the asset are told.
  virtual TConversionRate GetPastRate(std::string_view strCurrencySource, std::string_view strCurrencyDest,
                                      const TAssetIdentifier& AssetID, TDateTime dtDate) = 0;
  // The same for the price of the asset itself. Today's is not put in its place.
  virtual TConversionRate GetPastPrice(const TAssetIdentifier& AssetID, TDateTime dtDate) = 0;
  // How many rates have come that were missing. Who could not work out something asks again once it grows.
  virtual uint32_t ArrivedRates() const = 0;
  // The subscriber is told of every change from now on, also when the asset gets known later.
  virtual void AddSubscriber(const TAssetIdentifier& AssetID, ITradedAssetNotifiable* subscriber) = 0;
  virtual void RemoveSubscriber(const TAssetIdentifier& AssetID, ITradedAssetNotifiable* subscriber) = 0;

 protected:
  ~ITradedAssets() = default;
};

inline constinit std::atomic<ITradedAssets*> g_TradedAssets{nullptr};

inline TTradedAsset* FindTradedAsset(const TAssetIdentifier& AssetID) {
  ITradedAssets* const assets = g_TradedAssets;
  return assets ? assets->Find(AssetID) : nullptr;
}
inline TConversionRate GetTradedRate(std::string_view strCurrencySource, std::string_view strCurrencyDest,
                                     uint8_t nExchange) {
  ITradedAssets* const assets = g_TradedAssets;
  return assets ? assets->GetConversionRate(strCurrencySource, strCurrencyDest, nExchange)
                : TConversionRate{};
}

// On the connector thread: the host watches the asset and may trade it. The rate by which limits count is
// asked for, so that it is there for the first order.
void ExpectOrders(const TCustomAsset& asset);

// On the connector thread, after the data loader was made and before it goes.
void CreateTradedAssets();
void DestroyTradedAssets();

}  // namespace kestro
