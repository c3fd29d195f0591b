#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <vector>

#include "records/AccountDescription.h"
#include "records/WalletRecords.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {

class TWalletStrategy;
class TWalletSubscribers;

struct WalletStrategyChartInfo {
  int32_t nDaysPositive = 0, nDaysNegative = 0;
  std::vector<ChartDailyResultRec> lstDailyResults;
};

// What a strategy holds of one asset, as the server tells it at once. It follows the prices of the asset, so
// that whoever shows the strategy's result hears when it changes.
class TWalletStrategyAsset final : private ITradedAssetNotifiable {
 public:
  TWalletStrategyAsset(TWalletStrategy& Strat, TWalletSubscribers& Subscribers, RealTimePacket Position);
  ~TWalletStrategyAsset();
  TWalletStrategyAsset(const TWalletStrategyAsset&) = delete;
  TWalletStrategyAsset& operator=(const TWalletStrategyAsset&) = delete;

  const TAssetIdentifier& AssetID() const { return m_Position.AssetID; }
  const RealTimePacket& Position() const { return m_Position; }
  int64_t GetQtdOpenPosition() const;                    // short positions are negative
  bool UpdateStrategyRealTime(RealTimePacket Position);  // whether the open quantity has changed

 private:
  void AssetInfoChange(const TTradedAsset&) override { TellResult(); }
  void AssetCotationChange(const TTradedAsset& asset) override;
  void TellResult();

  TWalletStrategy& m_Strat;
  TWalletSubscribers& m_Subscribers;
  RealTimePacket m_Position;
  double m_dPrice = 0;  // by which the result was told last
};

// A strategy that can be followed: the signal wallet of some user, as the strategy store shows it.
class TWalletStrategy final {
 public:
  TWalletStrategy(TWalletSubscribers& Subscribers, WalletStrategyRec Entry) : m_Subscribers(Subscribers) {
    UpdateWalletStrategyFull(std::move(Entry));
  }
  TWalletStrategy(TWalletSubscribers& Subscribers, StrategyInfoResultRec Info);

  const WalletStrategyRec& Entry() const { return m_Entry; }
  const StrategyInfoResultRec& Info() const { return m_Info; }  // empty until it was asked for
  const std::map<int32_t, WalletStrategyChartInfo>& ChartInfo() const { return m_dctChartInfo; }  // by days
  // One for each asset
  const std::deque<TWalletStrategyAsset>& StratPosition() const { return m_lstStratPosition; }

  int64_t UserID() const { return m_Entry.nUserID; }
  int64_t WalletID() const { return m_Entry.nWalletID; }
  int64_t InstanceID() const { return m_Entry.nInstanceID; }
  TAccountDescription AccDesc() const;
  std::string KeyPlan() const;
  TAssetIdentifier AssetID() const;  // the only one that it trades; else the empty identifier
  bool PlayOnFollow() const {
    return m_bPlayOnFollow;
  }  // start to copy as soon as the follower's wallet is there
  void SetPlayOnFollow(bool value) { m_bPlayOnFollow = value; }

  void UpdateWalletStrategyFull(WalletStrategyRec Entry);
  void UpdateWalletStrategyAdminInfo(StrategyInfoResultRec Info);
  void UpdateWalletStrategyChartInfo(ChartInfoResultRec ChartInfo);
  bool UpdateStrategyRealTime(const RealTimePacket& RTPacket);  // whether an open quantity has changed

 private:
  TWalletSubscribers& m_Subscribers;
  WalletStrategyRec m_Entry;  // with what its details say of the same
  StrategyInfoResultRec m_Info;
  std::map<int32_t, WalletStrategyChartInfo> m_dctChartInfo;
  std::deque<TWalletStrategyAsset> m_lstStratPosition;
  bool m_bPlayOnFollow = false;
};

}  // namespace kestro
