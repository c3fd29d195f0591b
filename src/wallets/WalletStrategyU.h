#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "records/AccountDescription.h"
#include "records/WalletRecords.h"

namespace kestro {

struct WalletStrategyChartInfo {
  int32_t nDaysPositive = 0, nDaysNegative = 0;
  std::vector<ChartDailyResultRec> lstDailyResults;
};

// A strategy that can be followed: the signal wallet of some user, as the strategy store shows it.
class TWalletStrategy final {
 public:
  explicit TWalletStrategy(WalletStrategyRec Entry) { UpdateWalletStrategyFull(std::move(Entry)); }
  explicit TWalletStrategy(StrategyInfoResultRec Info);

  const WalletStrategyRec& Entry() const { return m_Entry; }
  const StrategyInfoResultRec& Info() const { return m_Info; }  // empty until it was asked for
  const std::map<int32_t, WalletStrategyChartInfo>& ChartInfo() const { return m_dctChartInfo; }  // by days
  const std::vector<RealTimePacket>& StratPosition() const {
    return m_lstStratPosition;
  }  // one for each asset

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
  WalletStrategyRec m_Entry;  // with what its details say of the same
  StrategyInfoResultRec m_Info;
  std::map<int32_t, WalletStrategyChartInfo> m_dctChartInfo;
  std::vector<RealTimePacket> m_lstStratPosition;
  bool m_bPlayOnFollow = false;
};

}  // namespace kestro
