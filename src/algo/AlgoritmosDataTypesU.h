#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "records/AccountDescription.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"
#include "records/RoutingCodes.h"

// Algorithmic orders as a broker's service knows them: tasks, which work an order by a strategy, and care
// orders, which a desk works by hand. Codes without an enumeration are passed on as they come. Sets are masks
// with the bits by which they travel. A code of 255 is not set; sides and validities are then Unknown.
namespace kestro {

KESTRO_CODES(TParticipativaStrategy, psBasket, psVWAP, psTWAP, psPOV, psAuction, psSniper, psBestExec,
             psScaleIn, psTWAPCross, psVWAPCross, psPOVCross, psSniperCross, psIceberg, psPegged, psSwitch,
             psNone = 255);
KESTRO_CODES(TAlgoExecutionStyle, aesBestOffer, aesSniper, aesFixedPrice, aesBestOfferSniper, aesSameSide,
             aesLast, aesOpeningAuction, aesAuction, aesClosingAuction, aesMarketPrice, aesPegged, aesIceberg,
             aesStopLoss, aesNone = 255);
KESTRO_CODES(TSpreadStrategy, ssPriceDiff, ssFinancialDiff, ssFinancial, ssRatio, ssVolatility, ssSkew,
             ssFRAFRC, ssFRA, ssDuration, ssFlyFRA, ssFly, ssCondorFRA, ssCondorPontos, ssInclination,
             ssInclinationDuration, ssStrike, ssRatioCasadoDolar, ssPriceDiffCross, ssFinancialDiffCross,
             ssCashCarry, ssRollArbitrage, ssDurationCross, ssFlyFRACross, ssFlyCross, ssCondorFRACross,
             ssCondorPontosCross, ssFRAFRCCross, ssFRACross, ssFinancialCross, ssInclinationCross,
             ssNone = 255);
KESTRO_CODES(TCorrectionRoutine, crAsMarket, crBestOffer, crSameSide, crConsiderMargin = 5, crUnknown,
             crNone = 255);
// On which price level the passive order of a leg stands.
KESTRO_CODES(TFishingRule, frHidden, frFirst, frSecond, frThird, frFourth, frFifth, frFreely, frDontFish);
KESTRO_CODES(TVellundTaskStatus, ctsSent, ctsWaiting, ctsWorking, ctsDone, ctsPartiallyDone, ctsInactive,
             ctsRejected, ctsCanceled, ctsPartiallyCanceled, ctsPaused, ctsCreated, ctsNotSent, ctsRejecting,
             ctsEncilhado, ctsWaitingAuction, ctsAntiGaming, ctsReplayDone, ctsWaitingQuit, ctsNone = 255);
KESTRO_CODES(TAlgoTaskType, ttParticipativa, ttSpread, ttCustom = 4, ttDirect, ttConditional, ttBasket = 254,
             ttNone);
KESTRO_CODES(TTaskAssetStatus, asFishing, asFixing, asDone, asWaiting, asRejected, asUnknown = 255);
KESTRO_CODES(TCareOrderStatus, ccsNone, ccsAccepted, ccsCanceled, ccsRejected, ccsDone, ccsPending,
             ccsPendingCancel, ccsPendingChange, ccsExecuting);
// The window or program that made a task.
KESTRO_CODES(TTaskSource, atsUnknown, atsParticipativaForm, atsSpreadForm, atsLongShortForm,
             atsOptionsExecutionForm, atsBasketForm, atsCashCarryForm, atsOportunistaForm,
             atsBloombergIntegration, atsInterceptedOrder);
KESTRO_CODES(TCustomType, tptUnknown, tptCorvath);
KESTRO_CODES(TMidPriceType, mptUnknown, mptBuy, mptSell, mptSplit, mptAsk, mptBid);
KESTRO_CODES(THedgeType, htUnknown, htFinProp, htFixedQtd);

// Which fields of a task are worked out for the user.
enum TAutomaticCheckboxes : uint8_t {
  acSendQty = 1,
  acInterventions = 2,
  acEndDate = 4,
  acWouldQty = 8,
};

// ---- Participation: one asset, worked over the day

struct TCrossAccounts {
  int32_t nBuyBroker = 0;
  std::string strBuyAccountID, strBuySubAccountID;
  int64_t nBuyQtd = 0;
  double dBuyFin = 0, dBuyLimitPrice = 0, dBuyMaxPart = 0;
  int32_t nSellBroker = 0;
  std::string strSellAccountID, strSellSubAccountID;
  int64_t nSellQtd = 0;
  double dSellFin = 0, dSellLimitPrice = 0, dSellMaxPart = 0;
};

struct TWAPParameters {
  int32_t nInterventions = 0;
  double dAggressiveness = 0;
  bool bFollowTendency = false, bFinalAdjustment = false;
  int32_t nRandom = 0;  // percent
  bool bRedistAfterPause = false;
  int64_t nQtdMaxMarket = 0;
  bool bAutoRedist = false;
};
struct VWAPParameters : TWAPParameters {
  TDateTime dtBeginReserves = 0, dtEndReserves = 0;  // whose volumes it follows
};
struct POVParameters {
  double dAggressiveness = 0;
  int32_t nAggroTime = 0;
  int64_t nMinQtd = 0;
};
struct AuctionParameters {
  double dMShare = 0;
  bool bTotFil = false;
};
struct SniperParameters {
  int64_t nMinQtd = 0;
};
struct BestExecParameters {
  double dMiniPercentage = 0;  // the share of the mini contract
  std::string strMiniTicker;
  bool bDeepQty = false;
};
struct TScaleIn {
  double dPriceMin = 0, dPriceMax = 0, dMShare = 0;
};
struct ScaleInParameters : POVParameters {
  std::vector<TScaleIn> lstScaleIn;
};
struct TWAPCrossParameters : TWAPParameters, TCrossAccounts {
  int64_t nMinQtd = 0;
  TMidPriceType mptPriceType{};
  bool bFillAtMarket = false;
};
struct VWAPCrossParameters : TWAPCrossParameters {
  TDateTime dtBeginReserves = 0, dtEndReserves = 0;
};
struct POVCrossParameters : POVParameters, TCrossAccounts {
  TMidPriceType mptPriceType{};
  bool bFillAtMarket = false;
};
struct SniperCrossParameters : SniperParameters, TCrossAccounts {};
struct IcebergParameters {
  bool bIcebergB3 = false;  // held by the exchange itself
};
struct PeggedParameters {};
struct SwitchParameters {
  int32_t nStopLossQtd = 0;
  double dLimitStopLoss = 0, dTriggerStopLoss = 0;
  bool bQtdMaxVisivel = false;
  double dDiferential = 0;
  int32_t nPeggedConfig = 0;
};

// Each stands at the place that the code of its strategy names.
using TStrategyParameters =
    std::variant<std::monostate, VWAPParameters, TWAPParameters, POVParameters, AuctionParameters,
                 SniperParameters, BestExecParameters, ScaleInParameters, TWAPCrossParameters,
                 VWAPCrossParameters, POVCrossParameters, SniperCrossParameters, IcebergParameters,
                 PeggedParameters, SwitchParameters>;
// Fresh ones for a strategy; none for a code that is not known.
TStrategyParameters NewStrategyParameters(TParticipativaStrategy psStrategy);

struct THedgeParameters {
  int32_t nCorretoraID = 0;
  uint8_t ftFeedID = 0;
  std::string strAccountID, strSubAccountID;
  TAssetIdentifier HedgeID;
  TKrellOrderSide bosSide{};
  double dRoundHedgePerc = 0;
  THedgeType htHedgeType{};
  double dHedgeFactor = 0;
  int64_t nQuantity = 0;
  uint8_t hrtRatioType = 0;
  double dABRatio = 0;
};

struct TParticipativaRec {
  static constexpr uint8_t kReferenceAsset = 4;  // lprRules: the limit price follows another asset

  TAssetIdentifier AssetID = TAssetIdentifier::Empty();
  double dFinancial = 0;  // instead of a quantity
  int64_t nTotalQuantity = 0, nOrderQuantity = 0;
  TKrellOrderSide bosSide = TKrellOrderSide::Unknown;
  double dPrice = 0;
  // What the task takes at once when the price is that good
  double dWouldPrice = -1;
  int64_t nWouldQuantity = 0, nWouldQuantityAparente = 0;
  double dWouldFinancial = 0;
  std::vector<THedgeParameters> lstHedge;
  uint8_t pcConfigs = 0;  // bits 0 to 4
  double dGapLimit = 0;
  int32_t nForceSeconds = 1;
  double dMarketShare = 0;
  uint8_t nFilter = 0;  // trades that do not count for the market share
  double dFilterPrice = 0;
  TAlgoExecutionStyle aesStyle = TAlgoExecutionStyle::aesNone;
  TOrderValidity btfValidity{};  // with aesFixedPrice
  double dGhostPrice = 0;        // with aesBestOfferSniper
  TAssetIdentifier RefAssetID = TAssetIdentifier::Empty();
  int32_t nMaxSpread = 0;  // ticks
  uint8_t lprRules = 0;    // bits 0 to 2
  int64_t nDirectQtdInten = 0, nMaxQtdAparente = 0, nMinQtdAparente = 0;
  int64_t nClosingAditional = 0;
  bool bClosingRest = false;
  double dPriceOffset1 = 0, dPriceOffset2 = 0, dStopPrice = 0;
  TParticipativaStrategy psStrategy{};
  TStrategyParameters Params;  // of psStrategy
};

// ---- Spread: several legs towards a target

struct TSpreadAsset {
  TAssetIdentifier AssetID;
  int64_t nTotalQuantity = 0;
  double dFinancial = 0;
  TKrellOrderSide bosSide{};
  int64_t nMaxFishing = 0, nMinFishing = 0;  // sizes of passive orders
  uint8_t nAssetConfig = 0;                  // bits 0 and 1
  TFishingRule frRule{};
};

struct TCashDistribution {
  std::string strTicker;
  int64_t nNewQtd = 0;
  uint8_t ccdDistType = 0, crType = 0;
};

struct TSpreadRec {
  std::vector<TSpreadAsset> lstAssets;
  bool bLastPrice = false;
  TSpreadStrategy ssStrategy = TSpreadStrategy::ssNone;
  double sTarget = 0;
  uint8_t nConfig = 0;  // bits 0 to 4
  int64_t nAttachedFishing = 0, nAutomatic = 0;
  TCorrectionRoutine crRoutine = TCorrectionRoutine::crNone;
  double dCasado = 0;
  int32_t nCorrectionMargin = 0;
  bool bManualQty = false;
  // Cross strategies
  int32_t nBuyBroker = -1;
  std::string strBuyAccountID, strBuySubAccountID;
  int32_t nSellBroker = -1;
  std::string strSellAccountID, strSellSubAccountID;
  // Cash and carry
  int32_t nQtdInterventions = 0;
  uint8_t ccrTaxRate = 255;
  double dFixedRate = 0;
  uint8_t cccConfigs = 0;  // bits 0 and 1
  std::vector<TCashDistribution> lstDistribution;
  double dMaxFinAtContras = 0;

  bool IsCross() const;
};

// ---- What one broker offers under its own rules

struct TCorvathFields {
  int64_t nQtd = 0;
  bool bAllowReentry = false;
  double dTargetMin = 0, dTargetMax = 0;
  int64_t nBookMinQtd = 0;
  double dMarketSharePerc = 0;
  int64_t nBreakeven = 0, nStopLoss = 0, nSpreadLoss = 0;
  bool bZeroPosition = false;
  std::vector<int32_t> lstMarketMakers;  // broker ids
};
struct TCustomCorvathRec : TCorvathFields {
  TAssetIdentifier AssetID;
};

struct TCustomRec {
  TCustomType tptType{};
  std::optional<TCustomCorvathRec> Corvath;  // of tptCorvath

  std::string StrategyText() const;
};

// ---- What programs around this library may keep in a task; it sends and reads none of these.

struct TBoletaDiretaRec {
  TAssetIdentifier AssetID;
  TAccountDescription AccBuyer, AccSeller;
  std::string strInvestorID;
  bool bFinancial = false;
  double dFinancial = 0, dPrice = 0;
  int64_t nQtd = 0;
  int32_t nCrossedIndicator = 0;
};
struct TConditionalAsset {
  TAssetIdentifier AssetID;
  TKrellOrderSide bosSide{};
  int32_t nTotalQuantity = 0;
  double dPriceLimit = 0;
  bool bFinancial = false;
  double dFinancial = 0;
  int32_t nMaxApparentQty = 0;
  bool bKeepApparent = false, bMultipleOrders = false, bSniper = false;
};
struct TConditionalRec {
  std::vector<TConditionalAsset> lstAssets;
  uint8_t csStrategy = 0;
  double dStopLossTrigger = 0, dStopLossLimit = 0;
};
struct TBasketRec {
  std::string strPath;
  uint8_t itType = 0, bStrategy = 0;
  TAlgoExecutionStyle aesStyle{};
  std::vector<std::string> lstAssets;
};

// ---- Tasks

struct TResponseAsset {
  TAssetIdentifier AssetID = TAssetIdentifier::Empty();  // the server tells the ticker alone
  int64_t nTotalQuantity = 0, nExecutedQtd = 0, nRemainingQtd = 0, nOpenQtd = 0;
  double dOpenPrice = 0, dAveragePrice = 0;
  TTaskAssetStatus asStatus = TTaskAssetStatus::asUnknown;
  std::string strReason;
  TKrellOrderSide bosSide = TKrellOrderSide::Unknown;
  int64_t nCrossQtd = 0;
  double dCrossFinancial = 0;
};

struct TVellundResp {
  TVellundTaskStatus ctsStatus{};
  std::vector<TResponseAsset> lstAssets;
  std::string strMessage;
  TAlgoTaskType ttType = TAlgoTaskType::ttNone;
  // Participation
  int64_t nRemainWouldQtd = 0;
  double dRemainFinancial = 0, dAvgWouldPrice = 0;
  int64_t nExecQtdWould = 0, nOpenQtdWould = 0;
  double dOpenWouldPrice = 0;
  int64_t nQtdLate = 0;
  double dWouldFinancial = 0;
  // Spread: as it was reached, and as the market offers it
  double dEffective = 0, dSpreadMarket = 0;

  std::string ToLogString() const;
};

struct TTaskRec {
  TBrokerID nCorretoraID{};
  uint8_t ftFeedID = 0;
  std::string strAccountID, strName;
  std::string strOperatorID, strDeskID, strMemoID;
  int64_t nWalletID = 0;
  bool bUseTradingHour = false;  // sent again on each day
  bool bUseCrossMatch = false;
  bool bStartPaused = false;
  TSecretText strSenha;
  bool bHistory = false;
  TMessageID nMessageID = TMessageID::None;
  int64_t nKestroID = -1;  // ours
  int64_t nTaskID = -1;    // the server's
  std::vector<int64_t> lstCareID;
  TAlgoTaskType ttType = TAlgoTaskType::ttNone;
  std::string strSenderName;
  std::variant<std::monostate, TParticipativaRec, TSpreadRec, TCustomRec, TBoletaDiretaRec, TConditionalRec,
               TBasketRec>
      Definition;
  std::optional<TVellundResp> Status;  // in what comes from the server
  TDateTime dtCreation = 0, dtClose = 0, dtLastUpdate = 0, dtStart = 0, dtEnd = 0;
  TTaskSource tsSource{};
  TKrellTradeStrategy TradeStrategy{};
  bool bSendFractionalOrder = false;
  uint8_t nAutomaticCheckbox = 0;  // TAutomaticCheckboxes

  const TParticipativaRec* Participativa() const { return std::get_if<TParticipativaRec>(&Definition); }
  const TSpreadRec* Spread() const { return std::get_if<TSpreadRec>(&Definition); }
  const TCustomRec* Custom() const { return std::get_if<TCustomRec>(&Definition); }

  std::string TickersText() const;
  std::string ToLogString() const;
};

// ---- Requests about tasks, and their answers

struct TaskChangeState {
  TBrokerID nBrokerID{};
  std::string strAccount;
  TSecretText strSenha;
  TMessageID nMessageID{};
  int64_t nTaskID = -1;
  uint8_t tsStatus = 0;
  bool bAllTasks = false;  // cancels every task of the account
};
struct TFixAttachmentParams {
  TBrokerID nBrokerID{};
  std::string strAccount;
  TSecretText strSenha;
  TMessageID nMessageID{};
  int64_t nTaskID = -1;
  uint8_t nBolsa = 0;
  std::string strTicker;
  TCorrectionRoutine crRoutine{};
};
struct AlgoTaskEventRequestDesc {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TMessageID nMessageID{};
  int64_t nTaskID = -1, nKestroID = -1;
};
struct AlgoTaskEventDesc {
  TDateTime dtTime = 0;
  uint8_t tetType = 0;
  TVellundTaskStatus ctsStatus{};
  std::string strReason;
  int64_t nQtdRemaining = 0;
  std::string strLogin;
  int32_t nEventID = 0;
};
struct AlgoTaskEventListDesc {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  int64_t nTaskID = -1;
  std::vector<AlgoTaskEventDesc> lstEvents;
};
struct KrellVellundResultRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TMessageID nMessageID{};
  int64_t nKestroID = 0, nTaskID = 0;
  TOrderEventStatus ResultCode{};
  std::string strMessage;
};

// ---- Care orders

struct TCareRec {
  TBrokerID nBrokerID{};
  std::string strSenderAccID, strOperatorID, strOperatorName;
  TMessageID nMessageID{};
  int64_t nCareID = -1;
  std::string strExternID;
  TCareOrderStatus ccsStatus{};
  TAssetIdentifier AssetID = TAssetIdentifier::Empty();
  int64_t nQtd = 0;
  double dPrice = 0;
  int64_t nNewQtd = 0;  // as a change asks for
  double dNewPrice = 0;
  TKrellOrderSide bosSide = TKrellOrderSide::Unknown;
  std::vector<std::string> lstOrders;  // that work it
  std::vector<int64_t> lstTasks;
  std::string strInstruction, strNewInstruction;
  int64_t nQtdExec = 0;
  double dAvgPrice = 0;
  int64_t nQtdManual = 0;
  double dAvgManual = 0;
  std::string strMessage;
  int64_t nAllocatedQtd = 0;
  bool bHistory = false;
  TDateTime dtCreation = 0, dtClose = 0;
  bool bCancel = false;

  std::string ToLogString() const;
};
struct TCareActionRec {
  TBrokerID nBrokerID{};
  std::string strOperatorID;
  TMessageID nMessageID{};
  int64_t nCareID = -1;
  uint8_t catAction = 0;
  std::string strRejectMsg;
};
struct TCareManualFillRec {
  TBrokerID nBrokerID{};
  std::string strOperatorID;
  TMessageID nMessageID{};
  int64_t nCareID = -1, nQtd = 0;
  double dPrice = 0;
};

// All tasks, or all care orders, of one account.
struct KrellTaskHistoryListRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  std::vector<TTaskRec> lstTaskToday, lstTaskHistory;
  std::vector<TCareRec> lstCareToday, lstCareHistory;
};

// ---- What users read

std::string ParticipationStrategyToStr(TParticipativaStrategy strategy);
std::string ExecutionStyleToStr(TAlgoExecutionStyle style);
std::string SpreadStrategyToStr(TSpreadStrategy strategy);
std::string CorrectionRoutineToStr(TCorrectionRoutine routine);
std::string FishingRuleToStr(TFishingRule rule);
std::string TaskStatusToStr(TVellundTaskStatus status);
std::string TaskTypeToStr(TAlgoTaskType type);
std::string TaskSourceToText(TTaskSource source);
std::string CareStatusToStr(TCareOrderStatus status);

// ---- And what logs call them

std::string TaskSourceToStr(TTaskSource source);
std::string AssetStatusToStr(TTaskAssetStatus status);
std::string AutomaticCheckboxesToStr(uint8_t checkboxes);  // "[acSendQty,acWouldQty,]"

}  // namespace kestro
