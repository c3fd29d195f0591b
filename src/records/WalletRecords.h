/*
 * Gathers the data records for wallets, for copying a strategy and for the strategy store, with
 * requests and their results as separate types. TCopySettings is the common base of TNewWallet and
 * FollowStrategyRequestRec, so a copy setting added there reaches both. Wallets, admin requests
 * and store entries share TAssetsPerClass for their traded assets. The records own their strings
 * and lists but check nothing: keeping the fields consistent is up to the code that fills them.
 */
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/PositionRecords.h"
#include "records/RoutingCodes.h"
#include "records/WalletCodes.h"

// A wallet is a part of a broker account. Signal wallets publish their trades as a strategy, follower wallets
// copy one. Fresh records hold the values that requests and decoders start from; pcCurrency is a currency id.
namespace kestro {

// The class stands here and again as the key of TAssetsPerClass. Nothing ties the two together, so
// code that fills the map has to file each asset under its own actType.
struct TradedAssetRec {
  uint8_t nBolsa = 0;
  std::string strTicker;
  TAssetClassType actType{};
};
using TAssetsPerClass = std::map<TAssetClassType, std::vector<TradedAssetRec>>;

// How a wallet follows a signal.
struct TCopySettings {
  double dDailyLossLimit = 0, dMonthlyLossLimit = 0, dDailyGainLimit = 0;
  double dDailyDrawdown = 0, dMonthlyDrawdown = 0;
  // Starts at 0, not 1: in a record where nobody sets it, a copied quantity of 5 would scale to 0.
  double dMultiplier = 0;  // of the copied quantities
  TCopyOrderStrategy cosEntryStrategy = TCopyOrderStrategy::cosMarket;
  double dEntrySpread = 0;
  int32_t nEntrySpreadTimer = 0;
  TCopyOrderStrategy cosOutStrategy = TCopyOrderStrategy::cosMarket;
  double dOutSpread = 0;
  int32_t nOutSpreadTimer = 0;
  bool bCopyWhenFollow = false;  // copy the position that is open when following starts
  bool bFollowInverted = false;  // buy what is sold
  bool bPlayOnFollow = false;    // start as soon as the request is accepted
};

// Serves signal and follower wallets alike; the inherited settings and the signal fields describe
// what a follower copies. Its ids start at -1, while those of the requests and results below start
// at 0, so a test for an unset id has to fit the record.
struct TNewWallet : TCopySettings {
  int64_t nInstanceID = -1;
  TMessageID nMessageID = TMessageID::None;
  std::string strWalletName, strStrategyName;
  int64_t nWalletID = -1;
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  TWalletType wtWallet{};
  TWalletStatus wsStatus{};
  int64_t nUserID = -1;
  bool bDelete = false;
  TAssetIdentifier AssetID = TAssetIdentifier::Empty();  // of a strategy for one asset, with its chart period
  uint8_t itInterval = 2;
  int32_t nOffset = 1;
  double dOperationalLimit = 0, dMarginFutures = 0, dMarginSpot = 0, dMarginOptions = 0;
  // A TDateTime counts days, so a time of day is a fraction: 09:00 is 9 / 24 = 0.375. Both ends
  // start at 0, midnight, and coincide until they are set.
  TDateTime dtStartOperation = 0, dtEndOperation = 0;  // times of day
  bool bAllowSpot = false, bAllowFuture = false, bAllowOptions = false, bAllowOptionSell = false;
  bool bDayTradeStrat = true;
  bool bVisible = false;  // in the strategy store
  // Starts as true, like bDayTradeStrat, whereas TStrategyAdminConfig starts both as false. Code
  // that carries a wallet from one record to the other has to copy them and not rely on the
  // defaults.
  bool bEnabled = true;
  int64_t nChatID = 0, nChatAdminID = 0;
  double dCostToFollow = 0;
  int32_t nMaxFollowers = 0;
  double dRecommendedFinancial = 0, dMinimumFinancial = 0;
  std::string strWalletDescription;
  TAssetsPerClass dctAssets;
  std::vector<TBrokerID> lstAllowedBrokers;  // through which it may be followed
  TApprovalStatus asApprovalStatus{};

  // The signal that it follows.
  int64_t nSignalUserID = -1, nSignalWalletID = -1;
  TBrokerID nSignalBrokerID{};
  std::string strSignalAccountID, strSignalSubAccountID;
  TSignalStatus wssStatus = TSignalStatus::wssNone;
  uint8_t pcCurrency = 0;
  bool bSignalEnabled = false;
  std::string strRejectionHint;

  double dStopEscudo = 0;  // protective stop
  int64_t nQtdBMFMini = 0, nQtdBMFFull = 0;
  int64_t nPlanID = -1;
  std::string strTitular;
  // Starts as true, so code that fills the record for another user's wallet has to clear it.
  bool bFromThisLicense = true;  // it belongs to the logged-in user

  std::string ToString() const;
};

// Carries keys, chart and status but no limits or copy settings, so whoever applies it has to keep
// those of the wallet already known.
struct TWalletStatusChange {
  TMessageID nMessageID{};
  int64_t nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID, strStrategyName;
  TAssetIdentifier AssetID;
  uint8_t itInterval = 0;
  int32_t nOffset = 0;
  TWalletStatus wsStatus{};
  TWalletType wtWallet{};
};

// Creates or edits a signal wallet.
struct TStrategyAdminConfig {
  bool bCreate = false;
  int64_t nInstanceID = 0;
  TMessageID nMessageID{};
  int64_t nChatID = 0, nAdminChatID = 0, nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID, strStrategyName, strStrategyDescription;
  TWalletType wtWallet{};
  double dFollowCost = 0;
  int32_t nMaxFollowers = 0;
  TDateTime dtStartOperation = 0, dtEndOperation = 0;
  double dRecommendedFinancial = 0, dRecommendedMin = 0;
  // The total is stored and not derived: changing one of the three margins beside it does not move
  // dMarginTotal.
  double dMarginTotal = 0, dMarginFutures = 0, dMarginSpot = 0, dMarginOptions = 0;
  bool bAllowSpot = false, bAllowFuture = false, bAllowOptions = false, bAllowOptionSell = false;
  TAssetsPerClass dctAssets;
  std::vector<TBrokerID> lstAllowedBrokers;
  bool bEnabled = false, bVisible = false, bDayTradeStrat = false;
};

// Broker and account appear once, sender and receiver as two wallet ids, so the record can only
// describe a move between wallets of the same account.
struct TransferWalletAssetRec {
  TMessageID nMessageID{};
  std::string strAccountID;
  TSecretText strSenha;  // the password: belongs in no text
  TAssetIdentifier AssetID;
  double dPrice = 0;
  int64_t nQtd = 0;
  TKrellOrderSide Side{};
  std::string strSubAccountID;
  TLocalOrderID nKestroID{};
  TBrokerID nBrokerID{};
  int64_t nWalletSenderID = 0, nWalletReceiverID = 0;
};

// ---- Results and histories

struct WalletResultRec {
  TMessageID nMessageID{};
  int64_t nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccount, strSubAccount, strWalletName;
  TOrderEventStatus ResultCode{};
  std::string strMessage;
};

struct CopyResultRec {
  TMessageID nMessageID{};
  // A TRequestResult here, but a TOrderEventStatus in WalletResultRec and CopyMessageResultRec.
  // The fields share a name and not their codes, so a number of one must not be read as the other.
  TRequestResult ResultCode{};
  std::string strMessage;
};

struct CopyMessageResultRec {
  int64_t nInstanceID = 0;
  TMessageID nMessageID{};
  TOrderEventStatus ResultCode{};
  std::string strMessage;
};

// Open positions, daily totals and wallets have a list each. A list that nobody fills is just
// empty; the record does not mark it as missing.
struct WalletHistoryListRec {
  TBrokerID nBrokerID{};
  int64_t nInstanceID = 0;
  std::string strAccountID, strSubAccountID;
  int64_t nWalletID = 0;
  std::vector<AccountOpenPositionRec> lstOpen;
  std::vector<AccountTotalPositionRec> lstDaily;
  std::vector<TNewWallet> lstWallets;
  TPositionAge Age;  // of the end of a list of positions
  TReportEndType ResultType{};
};

// The position of a wallet in one asset, as it is now.
struct RealTimePacket {
  TMessageID nMsgID{};
  int64_t nUserID = 0, nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccount, strSubAccount;
  TAssetIdentifier AssetID;
  // The open position has one side and one average price, while the day's purchases and sales are
  // kept apart. A wallet that starts flat, buys 5 and sells 2 has day quantities of 5 and 2 and an
  // open quantity of 3.
  TKrellOrderSide bosOpenSide{};
  int64_t nOpenQtd = 0;
  double dOpenAvgPrice = 0;
  int64_t nDailyBuyQtd = 0;
  double dDailyBuyAvgPrice = 0;
  int64_t nDailySellQtd = 0;
  double dDailySellAvgPrice = 0;
};

// ---- The strategy store

struct WalletStrategyRec {
  int64_t nInstanceID = 0;
  TWalletType wtWallet = TWalletType::UnknownWallet;
  int64_t nUserID = 0, nWalletID = 0;
  TBrokerID nBrokerID = TBrokerID::None;
  std::string strAccount, strSubAccount, strTrader, strStrategyName, strStrategyDescription;
  int32_t nRanking = 0;
  // Unlike the amounts in StrategyInfoResultRec, these do not start at 0, so a 1000 here does not
  // prove that a value was received.
  double dRecommendedFinancial = 1000, dRecommendedMin = 1000;
  double dWeeklyPerct = 0, dMonthlyPerct = 0, dYearlyPerct = 0;  // results in percent ...
  double dWeeklyPts = 0, dMonthlyPts = 0, dYearlyPts = 0;        // ... and in points
  double dMaxDrawDown = 0;
  int32_t nOperations = 0, nPosTrades = 0, nNegTrades = 0, nFollowers = 0, nMaxFollowers = 0;
  bool bAllowSpot = false, bAllowFuture = false, bAllowOptions = false, bAllowOptionSell = false;
  bool bRemove = false, bEnabled = false, bVisible = true;
  TPlanType ptPlanType{};
  uint8_t pcCurrency = 0;
  double dFollowCost = 0;
  int64_t nStoreID = 0;
  TFollowType apType = TFollowType::Unknown;
  TAssetsPerClass dctAssets;
  std::vector<TBrokerID> lstAllowedBrokers;
  int32_t nStars = 0, nRatingAmount = 0;
  bool bFromSearch = false;

  std::string ToString() const;
};

struct WalletStrategyListRec {
  int32_t nRequestID = 0;
  std::vector<WalletStrategyRec> lstWallets;
};

// Asks to follow a strategy, to follow it otherwise or no longer.
struct FollowStrategyRequestRec : TCopySettings {
  bool bCreate = false;
  int64_t nInstanceID = 0;
  TMessageID nMessageID{};
  // The signal is named by broker, user and wallet, the follower by broker, account, sub-account
  // and wallet. The signal's account, which TNewWallet also holds, cannot be taken from this
  // request.
  TBrokerID nSignalBrokerID{};
  int64_t nSignalUserID = 0, nSignalWalletID = 0;
  TBrokerID nFollowBrokerID{};
  std::string strFollowAccountID, strFollowSubAccountID;
  int64_t nFollowWalletID = 0;
  TDateTime dtStartOperation = 0, dtEndOperation = 0;
  uint8_t pcCurrency = 0;
  double dFinancialTotal = 0, dMarginFutures = 0, dMarginSpot = 0, dOptionsLimit = 0;
  bool bAllowSpot = false, bAllowFuture = false, bAllowOptions = false, bAllowOptionSell = false;

  std::string ToString() const;
};

// Plays, pauses, leaves or deletes a followed strategy.
struct CopyTradeActionRec {
  int64_t nInstanceID = 0;
  TMessageID nMessageID{};
  uint8_t nProtocolVersion = 0;
  int64_t nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  int64_t nUserID = 0;
  TCopyAction caAction{};
  TAssetIdentifier AssetId;
};

struct FavoriteStrat {
  int64_t nInstanceID = 0, nUserID = 0, nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
};

// ---- Statistics of one strategy

struct StrategyInfoRequestRec {
  int64_t nInstanceID = 0;
  TMessageID nMessageID{};
  int64_t nUserID = 0, nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccount, strSubAccount;
};

struct StrategyInfoResultRec {
  TMessageID nMessageID{};
  int64_t nUserID = 0, nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID, strStrategyName, strStrategyDefinition;
  TFollowType apType{};
  int64_t nStoreID = 0;
  TPlanType ptPlanType{};
  double dMaxDrawDown = 0;
  int32_t nOperations = 0, nPositiveTrades = 0, nNegativeTrades = 0;
  double dBiggestGain = 0, dBiggestLoss = 0, dAverageResult = 0;
  int32_t nAvgContractSize = 0, nPositiveDays = 0, nNegativeDays = 0, nTradedDays = 0, nAvgTradesWeek = 0,
          nAvgTradeTime = 0;
  TDateTime dtCreation = 0, dtUpdate = 0, dtStartOperationTime = 0, dtEndOperationTime = 0;
  double dRecommendedFinancial = 0, dMinimumFinancial = 0;
  double dWeekResultSpotPct = 0, dMonthResultSpotPct = 0, dYearResultSpotPct = 0;
  // Futures are in points, spot and options in percent, so the results of the three markets cannot
  // simply be added.
  double dWeekResultFuturesPts = 0, dMonthResultFuturesPts = 0, dYearResultFuturesPts = 0;
  double dWeekResultOptionsPct = 0, dMonthResultOptionsPct = 0, dYearResultOptionsPct = 0;
  double dAssetsUnderManagement = 0;
  std::vector<TAssetIdentifier> lstTradedAssets;
  TAssetsPerClass dctAssets;
  std::vector<TBrokerID> lstAllowedBrokers;
  int32_t nStars = 0, nRatingAmount = 0;
  bool bDayTradeStrat = false;

  std::string ToString() const;
};

// Takes the keys of the strategy from its base. Copied by value into a StrategyInfoRequestRec, it
// loses the start and the number of days.
struct ChartInfoRequestRec : StrategyInfoRequestRec {
  TDateTime dtStart = 0;
  int32_t nDays = 0;
};

struct ChartDailyResultRec {
  TDateTime dtDate = 0;
  double dResult = 0, dPoints = 0, dPercentage = 0;
};

struct ChartInfoResultRec {
  TMessageID nMessageID{};
  int64_t nUserID = 0, nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  // A field of its own that nothing here ties to the size of lstDailyResults; loops over the
  // results should go by the list.
  int32_t nDaysCount = 0;
  std::vector<ChartDailyResultRec> lstDailyResults;
  bool bSentAll = false;
};

}  // namespace kestro
