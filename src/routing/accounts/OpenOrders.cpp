/*
 * Finds the open orders that concern an asset, and counts them or adds up what they leave open.
 * Both functions skip orders whose status is not open or that the filter refuses, then look for
 * the same routing asset, and for crypto also for a shared coin. They differ in how they treat the
 * side: the count takes it from the order as it stands, the sum turns it round for orders paid in
 * the coin.
 */
#include "routing/accounts/OpenOrders.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/MathUtilsU.h"
#include "records/CryptoTickerU.h"
#include "reference/ExchangeManagerU.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

constexpr uint8_t kAggregator = '4';  // the exchange that stands for all others

bool IsCrypto(uint8_t exchange) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsRerize(exchange);
}

// An order on a pair ties up both of its coins.
enum class TCoinMatch : uint8_t { None, Base, Quote };
TCoinMatch MatchCoins(const TRoteamentoOrder& order, const TAssetIdentifier& AssetID,
                      const TTradedAsset* asset) {
  // Only for a known spot asset does the aggregator match orders of other exchanges. In all other
  // cases the exchanges have to be equal.
  const bool isOnAll = AssetID.nBolsa == kAggregator && asset && asset->IsRerizeSpot();
  if (!isOnAll && order.AssetID().nBolsa != AssetID.nBolsa) return TCoinMatch::None;
  // Only the base coin of the asset asked for matters. If that is BTC, an order on BTC/USDT
  // matches as Base and one on ETH/BTC as Quote.
  const std::string_view coin = GetAssetCryptoBase(AssetID);
  if (GetAssetCryptoBase(order.AssetID()) == coin) return TCoinMatch::Base;
  return GetAssetCryptoQuote(order.AssetID()) == coin ? TCoinMatch::Quote : TCoinMatch::None;
}

// The value of what is left of an order, in units of the coin in which it is paid.
int64_t QuantityInQuote(const TRoteamentoOrder& order, const TTradedAsset* asset) {
  // The increment is that of the asset asked for, or the default of the order's asset when that is
  // unknown. A value of 50 at an increment of 0.01 makes 5000 units; without a positive increment
  // the result is 0.
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const double increment = asset       ? asset->QtdRotIncrement()
                           : exchanges ? exchanges->GetDefaultQtdIncrement(order.AssetID())
                                       : 0;
  return increment > 0 ? Round(order.TotalLeaveValue() / increment) : 0;
}

}  // namespace

bool TOrderFilter::operator()(const TRoteamentoOrder& order) const {
  // A wallet of 0 means any, but a hedge id of 0 that has been set matches only orders with that
  // id.
  return (strSubAccountID.empty() || order.SubConta() == strSubAccountID) &&
         (nWalletID == 0 || order.WalletID() == nWalletID) &&
         (Side == TKrellOrderSide::Unknown || order.Side() == Side) && (!bOCOOnly || order.IsOCO()) &&
         (!nHedgeID || order.HedgeID() == *nHedgeID) && (!Asset || (*Asset)(order.AssetID()));
}

int64_t CountOpenOrders(const TOrderList& orders, const TAssetIdentifier& AssetID,
                        const TOrderFilter& filter) {
  const TSameRoutingAsset isSame(AssetID);
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  return std::ranges::count_if(orders.OpenOrders(), [&](const TRoteamentoOrder& order) {
    return IsOpenStatus(order.Status()) && filter(order) &&
           (isSame(order.AssetID()) ||
            (IsCrypto(order.AssetID().nBolsa) && MatchCoins(order, AssetID, asset) != TCoinMatch::None));
  });
}

int64_t SumOpenOrders(const TOrderList& orders, const TAssetIdentifier& AssetID, TOrderFilter filter) {
  const TSameRoutingAsset isSame(AssetID);
  const bool isCrypto = IsCrypto(AssetID.nBolsa);
  const TTradedAsset* const asset = isCrypto ? FindTradedAsset(AssetID) : nullptr;
  // Taken out of the filter, which would otherwise refuse orders on the opposite side before it is
  // known whether they match by their quote coin.
  const TKrellOrderSide side = std::exchange(filter.Side, TKrellOrderSide::Unknown);
  int64_t total = 0;
  for (const TRoteamentoOrder& order : orders.OpenOrders()) {
    if (!IsOpenStatus(order.Status()) || !filter(order)) continue;
    TCoinMatch match = isSame(order.AssetID()) ? TCoinMatch::Base : TCoinMatch::None;
    if (match == TCoinMatch::None && isCrypto) match = MatchCoins(order, AssetID, asset);
    if (match == TCoinMatch::None) continue;
    const bool isQuote = match == TCoinMatch::Quote;
    // Asked for sales of BTC, this takes a sell order on BTC/USDT and a buy order on ETH/BTC,
    // which pays in BTC, but not a sell order on the latter.
    if (side == TKrellOrderSide::Unknown || (order.Side() == side) != isQuote)
      total = AddWrapping(total, std::abs(isQuote ? QuantityInQuote(order, asset) : order.LeavesQtd()));
  }
  return total;
}

}  // namespace kestro
