/*
 * Holds what is known of a wallet's strategy and follows the result of its open positions.
 * TWalletStrategy merges its description, charts and real time packets, and keeps one
 * TWalletStrategyAsset for each asset that a packet has named. Each of these listens to the quotes
 * of its asset for as long as it lives, and tells the subscribers when the price changes while a
 * position is open.
 */
#include "wallets/WalletStrategyU.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "logging/LogU.h"
#include "routing/rules/RoutingSettings.h"
#include "wallets/WalletNotifiableU.h"

namespace kestro {

TWalletStrategyAsset::TWalletStrategyAsset(TWalletStrategy& Strat, TWalletSubscribers& Subscribers,
                                           RealTimePacket Position)
    : m_Strat(Strat), m_Subscribers(Subscribers), m_Position(std::move(Position)) {
  // The object's own address is registered, so it must stay in place until the destructor removes
  // it.
  if (ITradedAssets* const assets = g_TradedAssets) assets->AddSubscriber(AssetID(), this);
}

TWalletStrategyAsset::~TWalletStrategyAsset() {
  // Looks up the asset as it is now, so packets given to this object must keep to the asset it was
  // made for.
  if (ITradedAssets* const assets = g_TradedAssets) assets->RemoveSubscriber(AssetID(), this);
}

// The side alone gives the sign: 300 on the sell side gives -300, whatever the sign of nOpenQtd.
int64_t TWalletStrategyAsset::GetQtdOpenPosition() const {
  const int64_t quantity = std::abs(m_Position.nOpenQtd);
  return m_Position.bosOpenSide == TKrellOrderSide::Sell ? -quantity : quantity;
}

bool TWalletStrategyAsset::UpdateStrategyRealTime(RealTimePacket Position) {
  // Compared before the old position is overwritten. A packet that leaves nOpenQtd as it was is
  // stored too, but gives false.
  const bool hasChanged = m_Position.nOpenQtd != Position.nOpenQtd;
  m_Position = std::move(Position);
  return hasChanged;
}

void TWalletStrategyAsset::AssetCotationChange(const TTradedAsset& asset) {
  const TTradedAssetQuote& quote = asset.Quote();
  // With opposite values, a long position is priced at the buy offer, where it could be sold, and
  // a short or flat one at the sell offer.
  const double price = !g_RoutingSettings.UseOppositeValues ? quote.GetClose()
                       : GetQtdOpenPosition() > 0           ? quote.BuyOfferPrice()
                                                            : quote.SellOfferPrice();
  // The price is stored even without an open position; TellResult then stays silent.
  if (std::exchange(m_dPrice, price) != price) TellResult();
}

void TWalletStrategyAsset::TellResult() {
  if (GetQtdOpenPosition() == 0) return;
  m_Subscribers.NotifyWalletStrategyFinancialResultChange(m_Strat, *this,
                                                          TFinancialResultChangeType::frcBoth);
}

TWalletStrategy::TWalletStrategy(TWalletSubscribers& Subscribers, StrategyInfoResultRec Info)
    : m_Subscribers(Subscribers) {
  // The ids are set here because UpdateWalletStrategyAdminInfo doesn't copy them into the entry.
  m_Entry.nUserID = Info.nUserID;
  m_Entry.nWalletID = Info.nWalletID;
  UpdateWalletStrategyAdminInfo(std::move(Info));
}

TAccountDescription TWalletStrategy::AccDesc() const {
  return TAccountDescription::Create(m_Entry.nBrokerID, m_Entry.strAccount, m_Entry.strSubAccount,
                                     WalletID());
}

std::string TWalletStrategy::KeyPlan() const {
  // Free and unknown plans are keyed by user, others by store id: user 42 gives "P42", store 7
  // gives "7". The letter keeps the two kinds apart.
  const TPlanType plan = m_Entry.ptPlanType;
  return plan == TPlanType::cptFree || plan == TPlanType::cptUnknown ? "P" + std::to_string(UserID())
                                                                     : std::to_string(m_Entry.nStoreID);
}

TAssetIdentifier TWalletStrategy::AssetID() const {
  const TAssetsPerClass& classes = m_Entry.dctAssets;
  // A strategy has an asset of its own only if it trades exactly one. Two classes, or two assets
  // in one class, give the empty asset.
  if (classes.size() != 1 || classes.begin()->second.size() != 1) return TAssetIdentifier::Empty();
  const TradedAssetRec& only = classes.begin()->second.front();
  return {only.strTicker, only.nBolsa, 0};
}

void TWalletStrategy::UpdateWalletStrategyFull(WalletStrategyRec Entry) {
  // An entry from a search doesn't replace the description already held. It must be rescued before
  // the assignment below overwrites it.
  if (Entry.bFromSearch) Entry.strStrategyDescription = std::move(m_Entry.strStrategyDescription);
  m_Entry = std::move(Entry);
}

// Copies the fields into the entry rather than moving them, since Info is kept whole at the end.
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
  // There is one chart for each number of days; a new answer for the same number replaces the
  // results and both counts.
  WalletStrategyChartInfo& chart = m_dctChartInfo[ChartInfo.nDaysCount];
  chart.lstDailyResults = std::move(ChartInfo.lstDailyResults);
  const auto count = [&](auto isMeant) {
    return static_cast<int32_t>(
        std::ranges::count_if(chart.lstDailyResults, isMeant, &ChartDailyResultRec::dResult));
  };
  // Days with a result of 0 count on neither side: results of 5, -2 and 0 give one positive and
  // one negative day.
  chart.nDaysPositive = count([](double result) { return result > 0; });
  chart.nDaysNegative = count([](double result) { return result < 0; });
}

// True if the asset is new or its quantity has changed.
bool TWalletStrategy::UpdateStrategyRealTime(const RealTimePacket& RTPacket) {
  if (RTPacket.AssetID == TAssetIdentifier::Empty()) {
    LogError("TWalletStrategy.UpdateStrategyRealTime : Error : CLEAR ASSETID");
    return false;
  }
  const auto held = std::ranges::find(m_lstStratPosition, RTPacket.AssetID, &TWalletStrategyAsset::AssetID);
  if (held != m_lstStratPosition.end()) return held->UpdateStrategyRealTime(RTPacket);
  // Built in place, because the constructor registers its address for quotes.
  m_lstStratPosition.emplace_back(*this, m_Subscribers, RTPacket);
  return true;
}

}  // namespace kestro
