#pragma once

#include <cstdint>
#include <functional>

#include "routing/orders/OrderListU.h"

// What the open orders of a list tie up of an asset. An order on a pair of crypto currencies ties up both.
namespace kestro {

using TOrderTest = std::function<bool(const TRoteamentoOrder&)>;

// How many there are; side Unknown: on both sides.
int64_t CountOpenOrders(const TOrderList& orders, const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                        const TOrderTest& isWanted);
// Their open quantity, in units of the asset. Whoever buys a pair sells the currency that it is paid in.
int64_t SumOpenOrders(const TOrderList& orders, const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                      const TOrderTest& isWanted);

}  // namespace kestro
