/*
 * Writes the records of wallets, strategies and follow requests as text for diagnosis. Each method
 * passes its fields, in a fixed order, to RecordText as pairs of label and value. Codes with a
 * helper in WalletCodes.h are turned into names first, and currency ids into symbols. The layouts
 * differ: a follow request stays on one line, while the other records put most fields on lines of
 * their own. Labels are written by hand and do not always match the member names, so a rename does
 * not reach them.
 */
#include "records/WalletRecords.h"

#include <algorithm>
#include <span>

#include "records/CurrencyTable.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

// Gives only the number of assets, not which they are. The leading space lets it continue the last
// line of the text before it, so it adds no line of its own. TNewWallet and WalletStrategyRec
// share it to keep the wording the same.
std::string AssetCountText(const TAssetsPerClass& assets) {
  return RecordText(" dctAssets.Count=", assets.size());
}

}  // namespace

// The asset count tells an empty list from one that does not apply. A SignalAdmin wallet without
// assets ends in "dctAssets.Count=0", a SignalFollower wallet without assets ends after
// strTitular, and with three assets both end in "dctAssets.Count=3".
std::string TNewWallet::ToString() const {
  // The server lists the assets of signals, even when there are none.
  const bool hasList =
      !dctAssets.empty() || wtWallet == TWalletType::SignalAdmin || wtWallet == TWalletType::SignalMAM;
  // The fields that identify the wallet share the first line, up to bFromThisLicense; from bDelete
  // on, each has a line opened by "\r\n". The approval status is passed as a bare code because it
  // has no text helper, unlike the wallet type and the signal status. A strategy code outside
  // cosMarket and cosLimit leaves an empty value behind its label.
  return RecordText(
      " nInstanceID=", nInstanceID, " nMessageID=", nMessageID, " strWalletName=", strWalletName,
      " nWalletID=", nWalletID, " wtWallet=", WalletTypeToString(wtWallet), " nUserID=", nUserID,
      " AccountID=", strAccountID, " SubAccountID=", strSubAccountID,
      " wssStatus=", SignalStatusToString(wssStatus), " bFromThisLicense=", bFromThisLicense,
      "\r\n bDelete=", bDelete, "\r\n dOperationalLimit=", dOperationalLimit,
      "\r\n dMarginFutures=", dMarginFutures, "\r\n dMarginSpot=", dMarginSpot,
      "\r\n dMarginOptions=", dMarginOptions, "\r\n dtStartOperation=", ShortTimeText(dtStartOperation),
      "\r\n dtEndOperation=", ShortTimeText(dtEndOperation), "\r\n bAllowSpot=", bAllowSpot,
      "\r\n bAllowFuture=", bAllowFuture, "\r\n bAllowOptions=", bAllowOptions,
      "\r\n bAllowOptionSell=", bAllowOptionSell, "\r\n bVisible=", bVisible, "\r\n bEnabled=", bEnabled,
      "\r\n nChatID=", nChatID, "\r\n nChatAdminID=", nChatAdminID, "\r\n dCostToFollow=", dCostToFollow,
      "\r\n nMaxFollowers=", nMaxFollowers, "\r\n dRecommendedFinancial=", dRecommendedFinancial,
      "\r\n dMinimumFinancial=", dMinimumFinancial, "\r\n strWalletDescription=", strWalletDescription,
      "\r\n asApprovalStatus=", asApprovalStatus, "\r\n nSignalUserID=", nSignalUserID,
      "\r\n nSignalWalletID=", nSignalWalletID, "\r\n pcCurrency=", CurrencyIdToSymbol(pcCurrency),
      "\r\n dDailyLossLimit=", dDailyLossLimit, "\r\n dMonthlyLossLimit=", dMonthlyLossLimit,
      "\r\n dDailyGainLimit=", dDailyGainLimit, "\r\n dDailyDrawdown=", dDailyDrawdown,
      "\r\n dMonthlyDrawdown=", dMonthlyDrawdown, "\r\n dMultiplier=", dMultiplier,
      "\r\n cosEntryStrategy=", CopyOrderStrategyToString(cosEntryStrategy),
      "\r\n dEntrySpread=", dEntrySpread, "\r\n nEntrySpreadTimer=", nEntrySpreadTimer,
      "\r\n cosOutStrategy=", CopyOrderStrategyToString(cosOutStrategy), "\r\n dOutSpread=", dOutSpread,
      "\r\n nOutSpreadTimer=", nOutSpreadTimer, "\r\n bCopyWhenFollow=", bCopyWhenFollow,
      "\r\n bFollowInverted=", bFollowInverted, "\r\n bPlayOnFollow=", bPlayOnFollow,
      "\r\n bSignalEnabled=", bSignalEnabled, "\r\n bDayTradeStrat=", bDayTradeStrat,
      "\r\n nPlanID=", nPlanID, "\r\n strTitular=", strTitular, hasList ? AssetCountText(dctAssets) : "");
}

// Unlike TNewWallet::ToString, this writes the asset count whatever the wallet type, so a 0 here
// says nothing about whether a list was expected.
std::string WalletStrategyRec::ToString() const {
  // Text starts without a space, so a caller that appends it to other text has to bring a
  // separator. Lines are opened by "\n\r" here and by "\r\n" in TNewWallet, which matters to
  // whatever splits the log into lines. The member bRemove appears as bRemoveWallet.
  return RecordText(
      "nInstanceID=", nInstanceID, " nUserID=", nUserID, " nStoreID=", nStoreID, " nWalletID=", nWalletID,
      " WalletType=", WalletTypeToString(wtWallet), "\n\r strStrategyName=", strStrategyName,
      "\n\r strStrategyDescription=", strStrategyDescription, "\n\r strTrader=", strTrader,
      "\n\r nBrokerID=", nBrokerID, "\n\r bAllowSpot=", bAllowSpot, "\n\r bAllowFuture=", bAllowFuture,
      "\n\r bAllowOptions=", bAllowOptions, "\n\r ptPlanType=", PlanTypeToString(ptPlanType),
      "\n\r pcCurrency=", CurrencyIdToSymbol(pcCurrency), "\n\r dFollowCost=", dFollowCost,
      "\n\r bEnabled=", bEnabled, "\n\r bVisible=", bVisible, "\n\r bRemoveWallet=", bRemove,
      "\n\r nFollowers=", nFollowers, "\n\r dWeeklyPerct=", dWeeklyPerct,
      "\n\r dMonthlyPerct=", dMonthlyPerct, "\n\r dYearlyPerct=", dYearlyPerct,
      "\n\r dWeeklyPts=", dWeeklyPts, "\n\r dMonthlyPts=", dMonthlyPts, "\n\r dYearlyPts=", dYearlyPts,
      "\n\r dMaxDrawDown=", dMaxDrawDown, "\n\r nOperations=", nOperations, "\n\r nPosTrades=", nPosTrades,
      "\n\r nNegTrades=", nNegTrades, "\n\r nStars=", nStars, "\n\r nRatingAmount=", nRatingAmount,
      AssetCountText(dctAssets));
}

// Puts no line breaks between the fields, so a request stays on one line as long as its own
// strings hold none. The limits, spreads and copy switches carry the same labels as in TNewWallet,
// which lets a request be matched with the wallet that results from it. The options limit is the
// exception: dOptionsLimit here, dMarginOptions there.
std::string FollowStrategyRequestRec::ToString() const {
  return RecordText(
      " bCreate=", bCreate, " nInstanceID=", nInstanceID, " nMessageID=", nMessageID,
      " nSignalUserID=", nSignalUserID, " nSignalWalletID=", nSignalWalletID,
      " nFollowBrokerID=", nFollowBrokerID, " strFollowAccountID=", strFollowAccountID,
      " strFollowSubAccountID=", strFollowSubAccountID, " dtStartOperation=", ShortTimeText(dtStartOperation),
      " dtEndOperation=", ShortTimeText(dtEndOperation), " pcCurrency=", CurrencyIdToSymbol(pcCurrency),
      " dDailyLossLimit=", dDailyLossLimit, " dMonthlyLossLimit=", dMonthlyLossLimit,
      " dDailyGainLimit=", dDailyGainLimit, " dDailyDrawdown=", dDailyDrawdown,
      " dMonthlyDrawdown=", dMonthlyDrawdown, " dFinancialTotal=", dFinancialTotal,
      " dMarginFutures=", dMarginFutures, " dMarginSpot=", dMarginSpot, " dOptionsLimit=", dOptionsLimit,
      " dMultiplier=", dMultiplier, " bAllowSpot=", bAllowSpot, " bAllowFuture=", bAllowFuture,
      " bAllowOptions=", bAllowOptions, " bAllowOptionSell=", bAllowOptionSell,
      " cosEntryStrategy=", CopyOrderStrategyToString(cosEntryStrategy), " dEntrySpread=", dEntrySpread,
      " nEntrySpreadTimer=", nEntrySpreadTimer, " cosOutStrategy=", CopyOrderStrategyToString(cosOutStrategy),
      " dOutSpread=", dOutSpread, " nOutSpreadTimer=", nOutSpreadTimer, " bCopyWhenFollow=", bCopyWhenFollow,
      " bFollowInverted=", bFollowInverted, " bPlayOnFollow=", bPlayOnFollow);
}

// Reports the figures of a strategy together with the brokers that may follow it. The follow type
// appears under the label tfTypeFollow although the member is apType, and it is empty for a kind
// that FollowTypeToString does not name.
std::string StrategyInfoResultRec::ToString() const {
  // Bounds the length of the text, since the list comes in whatever size the record holds. The cut
  // leaves no mark: the total is not written, so a list of 401 brokers may be longer in the
  // record.
  constexpr size_t kShownBrokers = 401;
  // A view, not a copy: it takes the smaller of the list size and the limit, so 3 brokers give 3,
  // 1000 give 401 and an empty list gives an empty view. Without the minimum, a short list would
  // be read past its end. The view is valid only while lstAllowedBrokers is unchanged, which holds
  // here because it is used up within this call.
  const std::span brokers(lstAllowedBrokers.data(), std::min(lstAllowedBrokers.size(), kShownBrokers));
  // The three dates go through DateTimeToStr, whereas the operating hours in the other records go
  // through ShortTimeText. Results for spot and options are labelled Pct and those for futures
  // Pts, so the figures cannot be added up across the three.
  return RecordText(
      "nMessageID=", nMessageID, " nUserID=", nUserID, " nWalletID=", nWalletID, " nBrokerID=", nBrokerID,
      " strAccountID=", strAccountID, " strSubAccountID=", strSubAccountID,
      " strStrategyName=", strStrategyName, " tfTypeFollow=", FollowTypeToString(apType),
      "\n\r nStoreID=", nStoreID, "\n\r Brokers=", CodeListText(brokers),
      "\n\r ptPlanType=", PlanTypeToString(ptPlanType), "\n\r dMaxDrawDown=", dMaxDrawDown,
      "\n\r nOperations=", nOperations, "\n\r nPositiveTrades=", nPositiveTrades,
      "\n\r nNegativeTrades=", nNegativeTrades, "\n\r dBiggestGain=", dBiggestGain,
      "\n\r dBiggestLoss=", dBiggestLoss, "\n\r dAverageResult=", dAverageResult,
      "\n\r nAvgContractSize=", nAvgContractSize, "\n\r nPositiveDays=", nPositiveDays,
      "\n\r nNegativeDays=", nNegativeDays, "\n\r nTradedDays=", nTradedDays,
      "\n\r nAvgTradesWeek=", nAvgTradesWeek, "\n\r nAvgTradeTime=", nAvgTradeTime,
      "\n\r dtCreation=", DateTimeToStr(dtCreation), "\n\r dtUpdate=", DateTimeToStr(dtUpdate),
      "\n\r dtStartOperationTime=", DateTimeToStr(dtStartOperationTime),
      "\n\r dRecommendedFinancial=", dRecommendedFinancial, "\n\r dMinimumFinancial=", dMinimumFinancial,
      "\n\r dWeekResultSpotPct=", dWeekResultSpotPct, "\n\r dMonthResultSpotPct=", dMonthResultSpotPct,
      "\n\r dYearResultSpotPct=", dYearResultSpotPct, "\n\r dWeekResultFuturesPts=", dWeekResultFuturesPts,
      "\n\r dMonthResultFuturesPts=", dMonthResultFuturesPts,
      "\n\r dYearResultFuturesPts=", dYearResultFuturesPts,
      "\n\r dWeekResultOptionsPct=", dWeekResultOptionsPct,
      "\n\r dMonthResultOptionsPct=", dMonthResultOptionsPct,
      "\n\r dYearResultOptionsPct=", dYearResultOptionsPct,
      "\n\r dAssetsUnderManagement=", dAssetsUnderManagement, "\n\r nStars=", nStars,
      "\n\r nRatingAmount=", nRatingAmount, "\n\r bDayTradeStrat=", bDayTradeStrat);
}

}  // namespace kestro
