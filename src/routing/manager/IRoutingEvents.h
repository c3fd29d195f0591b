#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"
#include "records/RoutingIds.h"

namespace kestro {

class IAccountBroker;
class TRoteamentoBasicAccount;
class TRoteamentoBasicAsset;
class TRoteamentoOrder;
enum class TFinancialResultChangeType : uint8_t;
enum class TKrellOrderSide : uint8_t;
struct ReverseOrderRec;
struct RotBasicAssetInfo;
struct TAccountDescription;
struct TAssetIdentifier;
struct ZeroOrderRec;

// What orders, positions, accounts and brokers ask and tell the routing manager that owns them. Called under
// the routing lock, but for SafeAddUpdateFinancialResult, which any thread may call.
class IRoutingEvents {
 public:
  // The clock of the routing server, by which orders are dated
  virtual TDateTime ServerClock(bool a_bReplay) const = 0;
  virtual TDateTime KrellClock(bool a_bReplay) const = 0;
  virtual bool ClockSynchronizedWithServer() const = 0;
  virtual bool HasServerTime() const = 0;  // told since the last login: the day is known
  virtual TDateTime ConvertKrellToLocalTime(TDateTime dtTime) const = 0;
  virtual TDateTime ConvertLocalToKrellTime(TDateTime dtTime) const = 0;

  // Null when unknown.
  virtual IAccountBroker* FindBroker(TBrokerID nBrokerID) = 0;
  virtual TRoteamentoBasicAccount* FindAccount(const TAccountDescription& AccDesc) = 0;
  virtual int64_t GetAssetOrderNumber(const TAssetIdentifier& AssetID, const TAccountDescription& AccDesc,
                                      TKrellOrderSide Side) = 0;             // open quantity
  virtual bool IsAccountUsed(const TAccountDescription& AccDesc) const = 0;  // its histories come first
  // Thousands of records are being applied: no result is worked out for each quote.
  virtual bool IsHeavyLoading() const = 0;
  // Whether anybody follows the results of positions. Nobody does in this library.
  virtual bool HasFinancialSubscribers() const = 0;

  virtual void RefreshOrderStatus(IAccountBroker* Corretora, TRoteamentoBasicAccount* Account,
                                  TRoteamentoOrder* Order) = 0;  // an order has changed
  virtual void UpdateFinancialResult(IAccountBroker* Corretora, TRoteamentoBasicAccount* Account,
                                     TRoteamentoBasicAsset* Asset, TFinancialResultChangeType ChangeType,
                                     bool bBrokerage) = 0;
  virtual void SafeAddUpdateFinancialResult(RotBasicAssetInfo Info) = 0;
  // The balance line of an asset has changed. Soon, when nobody uses them, its position moves there.
  virtual void MovePosition(RotBasicAssetInfo Info) = 0;
  virtual void PositionChange() = 0;  // of all accounts
  virtual void PositionChange(const TAccountDescription& AccDesc) = 0;
  virtual void AddPendingStrategies(TRoteamentoOrder& Order) = 0;
  virtual void CheckPendingExposure(TRoteamentoBasicAccount& Account) = 0;
  // Everything that the manager holds of the account forgets it, since it is about to be freed.
  virtual void ForgetAccount(TRoteamentoBasicAccount& Account) = 0;
  // An account or sub-account has come (1) or goes (-1).
  virtual void UpdateAccountCountByBrokerID(TBrokerID nBrokerID, int32_t nAddOrRemove) = 0;
  virtual void LoadGroupAccounts() = 0;  // anew, of the accounts that are known now
  // The open orders of an asset have been cancelled: now its position is closed or turned around.
  virtual void ZeroAfterCancels(ZeroOrderRec Zero) = 0;
  virtual void ReverseAfterCancels(ReverseOrderRec Reverse) = 0;
  virtual void CallKrellResultCallback(std::string_view strText) = 0;  // a text for the host
  // Why something that was asked for is refused: kept as the last error, and told to the host.
  virtual void SetConnectorRoutingError(std::string_view strText) = 0;

 protected:
  ~IRoutingEvents() = default;
};

inline constinit std::atomic<IRoutingEvents*> g_RoutingEvents{nullptr};

}  // namespace kestro
