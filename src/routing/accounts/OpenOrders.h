#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "routing/orders/OrderListU.h"
#include "routing/rules/RoutingAssets.h"

// Which of the open orders of an account somebody means, and what they tie up.
namespace kestro {

// What is left as it is means any.
struct TOrderFilter {
  std::string_view strSubAccountID = {};
  int64_t nWalletID = 0;
  TKrellOrderSide Side = TKrellOrderSide::Unknown;
  bool bOCOOnly = false;
  std::optional<int32_t> nHedgeID = {};
  std::optional<TSameRoutingAsset> Asset = {};

  bool operator()(const TRoteamentoOrder& order) const;
};

// What is to be cancelled in one asset, by a request to cancel orders or to close a position.
template <class Request>
TOrderFilter OrdersMeantBy(const Request& request) {
  return {.strSubAccountID = request.AccDesc.strSubAccountID,
          .nWalletID = request.AccDesc.nWalletID,
          .Side = request.bosSide,
          .bOCOOnly = request.bOCOOnly,
          .nHedgeID = request.nHedgeID,
          .Asset = TSameRoutingAsset(request.AssetID)};
}

// Orders that are to be cancelled.
struct TOrdersToCancel {
  std::vector<TRoteamentoOrder*> lstNow;    // the server takes it now
  std::vector<TRoteamentoOrder*> lstLater;  // once their next report has come

  bool Empty() const { return lstNow.empty() && lstLater.empty(); }
};
template <class IsWanted>
TOrdersToCancel FindOrdersToCancel(const TOrderList& orders, const IsWanted& isWanted) {
  TOrdersToCancel found;
  for (TRoteamentoOrder& order : orders.OpenOrders()) {
    if (isWanted(order)) (order.CanBeCancelled() ? found.lstNow : found.lstLater).push_back(&order);
  }
  return found;
}

// How many orders of an asset there are. An order on a pair of crypto currencies ties up both.
int64_t CountOpenOrders(const TOrderList& orders, const TAssetIdentifier& AssetID,
                        const TOrderFilter& filter);
// Their open quantity, in units of the asset. Whoever buys a pair sells the currency that it is paid in.
int64_t SumOpenOrders(const TOrderList& orders, const TAssetIdentifier& AssetID, TOrderFilter filter);

}  // namespace kestro
