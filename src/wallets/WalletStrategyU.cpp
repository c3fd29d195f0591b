#include "wallets/WalletStrategyU.h"

#include <algorithm>
#include <utility>

#include "logging/LogU.h"

namespace kestro {

TWalletStrategy::TWalletStrategy(StrategyInfoResultRec Info) {
  m_Entry.nUserID = Info.nUserID;
  m_Entry.nWalletID = Info.nWalletID;
  UpdateWalletStrategyAdminInfo(std::move(Info));
}

TAccountDescription TWalletStrategy::AccDesc() const {
  return TAccountDescription::Create(m_Entry.nBrokerID, m_Entry.strAccount, m_Entry.strSubAccount,
                                     WalletID());
}

std::string TWalletStrategy::KeyPlan() const {
  const TPlanType plan = m_Entry.ptPlanType;
  return plan == TPlanType::cptFree || plan == TPlanType::cptUnknown ? "P" + std::to_string(UserID())
                                                                     : std::to_string(m_Entry.nStoreID);
}

TAssetIdentifier TWalletStrategy::AssetID() const {
  const TAssetsPerClass& classes = m_Entry.dctAssets;
  if (classes.size() != 1 || classes.begin()->second.size() != 1) return TAssetIdentifier::Empty();
  const TradedAssetRec& only = classes.begin()->second.front();
  return {only.strTicker, only.nBolsa, 0};
}

void TWalletStrategy::UpdateWalletStrategyFull(WalletStrategyRec Entry) {
  if (Entry.bFromSearch) Entry.strStrategyDescription = std::move(m_Entry.strStrategyDescription);
  m_Entry = std::move(Entry);
}

void TWalletStrategy::UpdateWalletStrategyAdminInfo(StrategyInfoResultRec Info) {
  m_Entry.strStrategyName = Info.strStrategyName;
  m_Entry.strStrategyDescription = Info.strStrategyDefinition;
  m_Entry.dRecommendedFinancial = Info.dRecommendedFinancial;
  m_Entry.dRecommendedMin = Info.dMinimumFinancial;
  m_Entry.dMaxDrawDown = Info.dMaxDrawDown;
  m_Entry.nOperations = Info.nOperations;
  m_Entry.nPosTrades = Info.nPositiveTrades;
  m_Entry.nNegTrades = Info.nNegativeTrades;
  m_Entry.dctAssets = Info.dctAssets;
  m_Entry.lstAllowedBrokers = Info.lstAllowedBrokers;
  m_Entry.nStoreID = Info.nStoreID;
  m_Entry.apType = Info.apType;
  m_Entry.ptPlanType = Info.ptPlanType;
  m_Entry.nStars = Info.nStars;
  m_Entry.nRatingAmount = Info.nRatingAmount;
  m_Info = std::move(Info);
}

void TWalletStrategy::UpdateWalletStrategyChartInfo(ChartInfoResultRec ChartInfo) {
  WalletStrategyChartInfo& chart = m_dctChartInfo[ChartInfo.nDaysCount];
  chart.lstDailyResults = std::move(ChartInfo.lstDailyResults);
  const auto count = [&](auto isMeant) {
    return static_cast<int32_t>(
        std::ranges::count_if(chart.lstDailyResults, isMeant, &ChartDailyResultRec::dResult));
  };
  chart.nDaysPositive = count([](double result) { return result > 0; });
  chart.nDaysNegative = count([](double result) { return result < 0; });
}

bool TWalletStrategy::UpdateStrategyRealTime(const RealTimePacket& RTPacket) {
  if (RTPacket.AssetID == TAssetIdentifier::Empty()) {
    LogError("TWalletStrategy.UpdateStrategyRealTime : Error : CLEAR ASSETID");
    return false;
  }
  const auto held = std::ranges::find(m_lstStratPosition, RTPacket.AssetID, &RealTimePacket::AssetID);
  const bool hasChanged = held == m_lstStratPosition.end() || held->nOpenQtd != RTPacket.nOpenQtd;
  if (held == m_lstStratPosition.end()) {
    m_lstStratPosition.push_back(RTPacket);
  } else {
    *held = RTPacket;
  }
  return hasChanged;
}

}  // namespace kestro
