#include "routing/accounts/OpenOrders.h"

#include <cstdlib>

#include "core/MathUtilsU.h"
#include "records/CryptoTickerU.h"
#include "reference/ExchangeManagerU.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

constexpr uint8_t kAggregator = '4';  // the exchange that stands for all others

bool IsOnSide(const TRoteamentoOrder& order, TKrellOrderSide side) {
  return side == TKrellOrderSide::Unknown || order.Side() == side;
}
bool IsCrypto(uint8_t exchange) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsRerize(exchange);
}

// An order on a pair ties up both of its coins.
enum class TCoinMatch : uint8_t { None, Base, Quote };
TCoinMatch MatchCoins(const TRoteamentoOrder& order, const TAssetIdentifier& AssetID,
                      const TTradedAsset* asset) {
  const bool isOnAll = AssetID.nBolsa == kAggregator && asset && asset->IsRerizeSpot();
  if (!isOnAll && order.AssetID().nBolsa != AssetID.nBolsa) return TCoinMatch::None;
  const std::string_view coin = GetAssetCryptoBase(AssetID);
  if (GetAssetCryptoBase(order.AssetID()) == coin) return TCoinMatch::Base;
  return GetAssetCryptoQuote(order.AssetID()) == coin ? TCoinMatch::Quote : TCoinMatch::None;
}

// The value of what is left of an order, in units of the coin in which it is paid.
int64_t QuantityInQuote(const TRoteamentoOrder& order, const TTradedAsset* asset) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const double increment = asset       ? asset->QtdRotIncrement()
                           : exchanges ? exchanges->GetDefaultQtdIncrement(order.AssetID())
                                       : 0;
  return increment > 0 ? Round(order.TotalLeaveValue() / increment) : 0;
}

}  // namespace

int64_t CountOpenOrders(const TOrderList& orders, const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                        const TOrderTest& isWanted) {
  int64_t count = 0;
  for (const TRoteamentoOrder& order : orders.OpenOrders()) {
    if (!IsOpenStatus(order.Status()) || !IsOnSide(order, Side) || !isWanted(order)) continue;
    const bool isMatch = IsSameRoutingAsset(order.AssetID(), AssetID) ||
                         (IsCrypto(order.AssetID().nBolsa) &&
                          MatchCoins(order, AssetID, FindTradedAsset(AssetID)) != TCoinMatch::None);
    if (isMatch) ++count;
  }
  return count;
}

int64_t SumOpenOrders(const TOrderList& orders, const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                      const TOrderTest& isWanted) {
  const bool isCrypto = IsCrypto(AssetID.nBolsa);
  const TTradedAsset* const asset = isCrypto ? FindTradedAsset(AssetID) : nullptr;
  int64_t total = 0;
  for (const TRoteamentoOrder& order : orders.OpenOrders()) {
    if (!IsOpenStatus(order.Status()) || !isWanted(order)) continue;
    TCoinMatch match = IsSameRoutingAsset(order.AssetID(), AssetID) ? TCoinMatch::Base : TCoinMatch::None;
    if (match == TCoinMatch::None && isCrypto) match = MatchCoins(order, AssetID, asset);
    if (match == TCoinMatch::None) continue;
    const bool isQuote = match == TCoinMatch::Quote;
    const bool isOnSide =
        isQuote ? Side == TKrellOrderSide::Unknown || order.Side() != Side : IsOnSide(order, Side);
    if (isOnSide)
      total = AddWrapping(total, std::abs(isQuote ? QuantityInQuote(order, asset) : order.LeavesQtd()));
  }
  return total;
}

}  // namespace kestro
