#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "records/AssetDataTypesU.h"
#include "records/RoutingCodes.h"

// Under which name an asset is ordered, held and valued, and what brokers and exchanges have to do with each
// other. Under the routing lock.
namespace kestro {

class TCustomAsset;
class TTradedAsset;
struct SendOrderRec;

// ---- Names of an asset

// Under which an order is routed, and a position recorded: odd lots ("PETR4F") go by the whole one. `bFound`:
// whether there is ticker information.
TAssetIdentifier GetRoutingAssetID(const TAssetIdentifier& AssetID);
TAssetIdentifier GetPositionAssetID(const TAssetIdentifier& AssetID, bool& bFound);
// The odd-lot market of an asset, itself when it is one, or the empty identifier.
TAssetIdentifier GetFracionaryAssetID(const TAssetIdentifier& AssetID);
// Whether orders of another asset are orders of this one, too. What that takes is looked up once.
class TSameRoutingAsset final {
 public:
  explicit TSameRoutingAsset(const TAssetIdentifier& AssetID)
      : m_Names{AssetID, GetRoutingAssetID(AssetID), GetFracionaryAssetID(AssetID)} {}
  bool operator()(const TAssetIdentifier& Other) const { return std::ranges::count(m_Names, Other) != 0; }

 private:
  TAssetIdentifier m_Names[3];
};
// A coin that is held becomes the pair in which its worth is shown: "BTC" is "BTC/USD". Without a currency
// that of the settings counts.
TAssetIdentifier GetPositionAssetIDAdjusted(const TAssetIdentifier& AssetID,
                                            std::string_view strCurrency = {});
// The line of custody on which an asset is held. `bMoveToAggregator`: at the exchange that stands for all.
TAssetIdentifier GetAssetIDSaldo(const TAssetIdentifier& AssetID, bool bMoveToAggregator);
// The asset whose price tells the worth of a crypto currency in another currency (0: the local one). Null
// when none is known yet; the answer need not have a price.
TTradedAsset* GetAssetReference(TAssetIdentifier AssetID, uint8_t nCurrency);
TTradedAsset* GetAssetReferenceOnExchange(TAssetIdentifier AssetID, uint8_t nExchange, uint8_t nCurrency);

// ---- Kinds

// False for all while results are shown in percent only.
bool IsFuturesAsset(const TCustomAsset* Asset);
bool IsFuturesAssetID(const TAssetIdentifier& AssetID);
bool IsForexAsset(const TCustomAsset* Asset);

bool IsRerizeFutureExchange(const TAssetIdentifier& AssetID);  // trades futures of crypto currencies
bool IsAssetInfoClosed(const TTradedAsset* Asset);             // known, and trades no more
bool IsClosedAsset(const TAssetIdentifier& AssetID);

// ---- Brokers and exchanges

// The exchange that a broker is; 0 for real brokers. `bIncludeAlias`: also of its simulator.
uint8_t GetBrokerExchange(TBrokerID nCorretoraID, bool bIncludeAlias);
bool IsRerizeBroker(TBrokerID nCorretoraID);                // an exchange of crypto currencies
constexpr bool IsPositionModeExchange(uint8_t nExchange) {  // long and short positions side by side
  return nExchange == 13 || nExchange == '$' || nExchange == '-' || nExchange == 'S';
}
TBrokerPermissionGroup GetBrokerPermissionGroup(uint8_t nExchange);
// Whether the broker takes orders there that stay until they are cancelled.
bool BrokerHasValidity(uint8_t nBolsa, TBrokerID nCorretoraID);

// ---- Quantities and orders

// How much an order for an amount of money buys or sells at the best offer, or 0 when there is none.
int64_t GetOrderTotalValue(const SendOrderRec& order);
int64_t GetQtdByFinancialValue(const TCustomAsset& Asset, double dValue, double dPrice);
// The ClOrdID decides; without one of the first order the local id.
bool IsSameOrder(std::string_view strClOrdID1, std::string_view strClOrdID2, TLocalOrderID nLocalID1,
                 TLocalOrderID nLocalID2);
bool IsExtClOrdID(std::string_view strClOrdID);  // of an order that was sent elsewhere

}  // namespace kestro
