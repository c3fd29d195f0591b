#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

namespace kestro {

class IAccountBroker;
class TRoteamentoBasicAccount;
class TRoteamentoOrder;
struct TAccountDescription;
struct TAssetIdentifier;

// An account or sub-account, as its position sees it.
class IPositionAccount {
 public:
  virtual TAccountDescription GetAccountDescription() const = 0;
  virtual IAccountBroker* GetBroker() const = 0;     // null when there is none
  virtual TRoteamentoBasicAccount* AsAccount() = 0;  // as events name it

  // Its orders of today or of replays, in the order of their list. Those of a sub-account only are its own.
  virtual void ForEachOrder(bool bReplay, const std::function<void(TRoteamentoOrder&)>& visit) = 0;
  virtual TRoteamentoOrder* FindOrder(std::string_view strClOrdID) = 0;  // null when unknown
  virtual bool GetHasOpensOrders(const TAssetIdentifier& AssetID) = 0;
  // Whether orders wait to be cancelled before a position is closed. Wallet 0 is any.
  virtual bool HasPendingCancelOrders(const TAssetIdentifier& AssetID, int64_t nWalletID) const = 0;
  virtual double GetPositionLeverage(const TAssetIdentifier& AssetID, int32_t nHedgeID) = 0;

 protected:
  ~IPositionAccount() = default;
};

}  // namespace kestro
