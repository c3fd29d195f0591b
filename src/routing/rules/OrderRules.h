#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "records/AssetDataTypesU.h"
#include "records/RoutingCodes.h"
#include "records/WalletCodes.h"

// What an order has to meet before it is sent. Each check leaves the user's text in `strMessage` and clears
// it first. The tickers on which exchanges test themselves pass those of prices and quantities. Under the
// routing lock.
namespace kestro {

class TTradedAsset;
struct TAccountDescription;

// The price cut to a whole number of ticks, with so many decimals. Nothing when there is no such price.
std::optional<double> PriceToSendOrder(double dPrice, double dMinPriceIncrement, int32_t nFloatDigits);
// The price as it may leave: on the tick of the asset when the server has told that; else as it is, and the
// exchange checks it. -1 stands for no price and stays. Nothing for a price that cannot be one.
std::optional<double> PriceOnTick(double dPrice, const TTradedAsset* Asset);

// `bRoundToTick`: a price off the tick is taken, with a warning.
bool ValidateOrderPrice(std::string& strMessage, double dPreco, double dStopPrice, double dLastPrice,
                        TKrellOrderSide Side, int32_t nFloatDigits, double dMinPriceIncrement,
                        const TAssetIdentifier& AssetID, bool bIsStop, bool bRoundToTick);
// The stop price of a stop-limit order against the last price.
bool ValidateBasketOrderPrice(std::string& strMessage, double dStopPrice, double dLastPrice,
                              TKrellOrderSide Side, int32_t nFloatDigits, double dMinPriceIncrement,
                              const TAssetIdentifier& AssetID, bool bRoundToTick);
// Quantities count as orders do (QtdRotIncrement). `nMaxQtd` is the largest that the user has set for the
// asset, or the quantity itself when that does not matter.
bool ValidateOrderQtd(std::string& strMessage, int64_t nQtd, int64_t nMaxFloor, int64_t nLote,
                      const TAssetIdentifier& AssetID, int64_t nMinQtd, int64_t nMaxQtd);
bool ValidateMaxFloor(std::string& strMessage, int64_t nQtd, int64_t nMaxFloor, int64_t nLote,
                      const TAssetIdentifier& AssetID);
// Against the least and the highest amount of money; broker None for any. There is no highest one for an
// order that closes a position: whoever holds it has to get out of it.
bool ValidateTotalValueOrder(std::string& strMessage, double dPrice, int64_t nQtd,
                             const TAssetIdentifier& AssetID, TBrokerID nCorretoraID, bool bClosing = false);
// Whether the asset may be traded now.
bool ValidateAtivo(std::string& strMessage, const TAssetIdentifier& AssetID, bool bAcceptTestTicker,
                   TBrokerID nCorretoraID, int64_t nWalletID, bool bIgnoreDeferred);

bool IsClosedCryptoAsset(const TTradedAsset* Asset);
bool IsSimulatorBroker(TBrokerID nCorretoraID);
bool GetHasCrossOrder(std::string_view strTicker);
constexpr bool IsStopOrder(TKrellOrderType type) {
  return type == TKrellOrderType::Stop || type == TKrellOrderType::StopLimit;
}
constexpr TKrellOrderType GetStopOrderType() { return TKrellOrderType::StopLimit; }  // on all exchanges

constexpr bool IsFollowerWalletType(TWalletType type) {  // copies another one: its user sends it no orders
  using enum TWalletType;
  return type == SignalFollower || type == SubAccountFollower || type == FollowerMAM;
}
// Whether the account is such a wallet. `wtWalletType`: 255 when there is no wallet.
bool IsRestrictedWalletAccount(const TAccountDescription& AccDesc, TWalletType& wtWalletType);
bool ValidateWalletAsset(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID,
                         std::string& strMessage);

}  // namespace kestro
