#pragma once

#include <cstdint>

namespace kestro {

class IAccountBroker;
class TOrderList;
struct TAccountDescription;
struct TAssetIdentifier;
struct TLeverageInfo;

// What a position asks its account or sub-account.
class IPositionAccount {
 public:
  virtual const TAccountDescription& GetAccountDescription() const = 0;
  virtual IAccountBroker& Corretora() const = 0;
  // The orders of today, or of replays. Those of a sub-account stand in the list of its master.
  virtual const TOrderList& PositionOrders(bool bReplay) const = 0;
  virtual TLeverageInfo GetLeverage(const TAssetIdentifier& AssetID, int32_t nHedgeID) const = 0;
  // Whether orders wait to be cancelled before the position is closed. Wallet 0 is any.
  virtual bool HasPendingCancelOrders(const TAssetIdentifier& AssetID, int64_t nWalletID) const = 0;
  virtual bool HasPendingCancelOrders() const = 0;  // in whatever asset
  // Whether orders of earlier sessions or other programs may still come.
  virtual bool AreOrdersAwaited() const = 0;
  virtual bool IsDayOver() const = 0;  // it is past midnight, but positions are still those of that day

 protected:
  ~IPositionAccount() = default;
};

}  // namespace kestro
