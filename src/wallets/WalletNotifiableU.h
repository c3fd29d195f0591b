/*
 * Declares the interfaces through which other parts hear of wallets, and the class that holds
 * their subscribers. Each interface has a list of its own in TWalletSubscribers, and a Notify
 * method there calls the matching method of those on the list. A listener therefore implements
 * just the interfaces it needs and joins their lists. The wallets and their manager call the
 * Notify methods and need not know who listens.
 */
#pragma once

#include <cstdint>
#include <vector>

#include "logging/ListSubscriberU.h"
#include "logging/TimedRounds.h"
#include "records/AccountDescription.h"
#include "records/WalletCodes.h"

// Who is told of wallets: on the connector thread, under the routing lock.
namespace kestro {

// Declared by name alone, since the interfaces pass them as pointers and references. Code that
// looks inside them has to include their own headers.
class TRoteamentoWalletAsset;
class TWalletPosition;
class TWalletStrategy;
class TWalletStrategyAsset;

// Subscribers get references and pointers to live wallets, not copies.
class IWalletNotifiable {
 public:
  virtual void WalletListChange() = 0;
  // Without a wallet it is gone, or was never made.
  virtual void WalletDefinitionChange(const TAccountDescription& AccDesc, TWalletPosition* Wallet,
                                      TWalletUpdateType wutType) = 0;
  // Without an asset any of them may have changed.
  virtual void WalletPositionChange(const TAccountDescription& AccDesc, TWalletPosition& Wallet,
                                    TRoteamentoWalletAsset* WalletAsset) = 0;

 protected:
  // Protected and not virtual: nobody can delete a subscriber through this interface, so its life
  // stays in the hands of whoever made it. The interfaces below do the same.
  ~IWalletNotifiable() = default;
};

class IWalletFinancialNotifiable {
 public:
  // A null asset stands for the wallet as a whole, as when the day changes.
  virtual void NotifyWalletFinancialResultChange(TWalletPosition& Wallet, TRoteamentoWalletAsset* WalletAsset,
                                                 TFinancialResultChangeType frcType) = 0;
  // Strategy and asset are references, so unlike the method above this one cannot speak of a
  // strategy without naming an asset.
  virtual void NotifyWalletStrategyFinancialResultChange(TWalletStrategy& Strat,
                                                         TWalletStrategyAsset& StratAsset,
                                                         TFinancialResultChangeType frcType) = 0;

 protected:
  ~IWalletFinancialNotifiable() = default;
};

class IWalletReportNotifiable {
 public:
  // An id of 0 comes after a whole history has been taken in; another names the one operation that
  // was updated.
  virtual void WalletReportUpdate(TWalletPosition& Wallet, uint64_t nOperationID) = 0;  // 0: any

 protected:
  ~IWalletReportNotifiable() = default;
};

// The two methods carry no data. A subscriber has to read the present list or instance itself.
class IWalletInstancesNotifiable {
 public:
  virtual void NotifyAllowedInstancesChange() = 0;
  virtual void NotifyInstanceInfoChange() = 0;

 protected:
  ~IWalletInstancesNotifiable() = default;
};

class ITradeFollowNotifiable {
 public:
  virtual void TradeFollowChange(int64_t nUserID, int64_t nWalletID,
                                 TWalletStrategy* WalletStrategy) = 0;  // null: it is gone
  virtual void TradeFollowChartChange(TWalletStrategy& WalletStrategy) = 0;
  // The list is passed by reference, so a subscriber that needs it later must copy it.
  virtual void TradeFollowListChange(const std::vector<TWalletStrategy*>& List, int32_t nRequestID) = 0;
  virtual void TradeFollowPositionChange(TWalletStrategy& WalletStrategy) = 0;

 protected:
  ~ITradeFollowNotifiable() = default;
};

// What has happened to the accounts that trade as one.
enum class TMultiAccountChange : uint8_t { ListChanged = 0, Added = 1, Removed = 2, Updated = 4 };

class IMultiAccountManagementNotifiable {
 public:
  virtual void MultiAccountManagementWalletListChange(TMultiAccountChange Change) = 0;

 protected:
  ~IMultiAccountManagementNotifiable() = default;
};

// The lists are public so that listeners can be added to them directly; the Notify methods are the
// way by which news goes out.
class TWalletSubscribers final {
 public:
  TListSubscriber<IWalletNotifiable> m_lstWallet;
  // For whoever shows what these tell of: nobody does in this library.
  TListSubscriber<IWalletFinancialNotifiable> m_lstFinancial;
  TListSubscriber<IWalletReportNotifiable> m_lstReport;
  TListSubscriber<IWalletInstancesNotifiable> m_lstInstances;
  TListSubscriber<ITradeFollowNotifiable> m_lstCopyTrading;
  TListSubscriber<IMultiAccountManagementNotifiable> m_lstMultiAccount;

  void NotifyWalletListChange();
  void NotifyWalletDefinitionChange(const TAccountDescription& AccDesc, TWalletPosition* Wallet,
                                    TWalletUpdateType wutType);
  void NotifyWalletPositionChange(TWalletPosition& Wallet, TRoteamentoWalletAsset* WalletAsset);
  void NotifyWalletFinancialResultChange(TWalletPosition& Wallet, TRoteamentoWalletAsset* WalletAsset,
                                         TFinancialResultChangeType frcType);
  void NotifyWalletStrategyFinancialResultChange(TWalletStrategy& Strat, TWalletStrategyAsset& StratAsset,
                                                 TFinancialResultChangeType frcType);
  void NotifyTradeFollowChange(int64_t nUserID, int64_t nWalletID, TWalletStrategy* WalletStrategy);
  void NotifyTradeFollowChartChange(TWalletStrategy& WalletStrategy);
  void NotifyTradeFollowListChange(const std::vector<TWalletStrategy*>& List, int32_t nRequestID);
  void NotifyTradeFollowPositionChange(TWalletStrategy& WalletStrategy);
  void NotifyWalletReportUpdate(TWalletPosition& Wallet, uint64_t nOperationID);
  void NotifyAllowedInstancesChange();
  void NotifyInstanceInfoChange();
  void NotifyMultiAccountChange(TMultiAccountChange Change);

 private:
  // Measures the rounds of NotifyWalletFinancialResultChange alone; results of strategies do not
  // pass through it.
  TTimedRounds m_FinancialRounds;
};

}  // namespace kestro
