#pragma once

#include <cstdint>
#include <string>

#include "records/CodeTable.h"
#include "records/RoutingIds.h"

// The codes of orders, accounts, positions and risk as the routing link carries them. All records of the
// routing side build on this header, so that none of them needs another one for a code.
//
// Codes keep whatever value arrived. Each name function has its own answer for codes that its table lacks;
// all of them are meant for logs, except the two display texts.
namespace kestro {

// ---- Orders

// 0 to 18 follow the order of the FIX order status, 200 and above are states of the routing server.
KESTRO_CODES(TKrellOrderStatus, New, PartiallyFilled, Filled, DoneForDay, Canceled, Replaced, PendingCancel,
             Stopped, Rejected, Suspended, PendingNew, Calculated, Expired, AcceptedForBidding,
             PendingReplace, PartiallyFilledCanceled, Received, bstPartiallyFilledExpired,
             bstPartiallyFilledRejected, Unknown = 200, KrellCreated, BrokerSent, ClientCreated,
             OrderNotCreated, CanceledByAdmin, DelayFixGateway, ScheduledOrder);
inline std::string KrellOrderStatusToString(TKrellOrderStatus status) { return CodeToName(status); }

KESTRO_CODES(TKrellOrderSide, Buy = 1, Sell, BuyMinus, SellPlus, SellShort, SellShortExempt, Undisclosed,
             Cross, CrossShort, CrossShortExempt, AsDefined, Opposite, Subscribe, Redeem, Lend, Borrow,
             Unknown = 200);
inline std::string KrellOrderSideToString(TKrellOrderSide side) { return CodeToName(side); }

KESTRO_CODES(TKrellOrderType, Market = 1, Limit, Stop, StopLimit, MarketOnClose, WithOrWithout, LimitOrBetter,
             LimitWithOrWithout, OnBasis, OnClose, LimitOnClose, ForexMarket, PreviouslyQuoted,
             PreviouslyIndicated, ForexLimit, ForexSwap, ForexPreviouslyQuoted, Funari, MarketIfTouched,
             MarketWithLeftoverAsLimit, PreviousFundValuationPoint, NextFundValuationPoint, Pegged,
             RetailLiquidityProvider, WalletTransfer);
inline std::string KrellOrderTypeToString(TKrellOrderType type) { return CodeToName(type, "Unknown"); }
std::string KrellOrderTypeToDisplayString(TKrellOrderType type);  // in the user's language

KESTRO_CODES(TOrderValidity, Day, GoodTillCancel, AtTheOpening, ImmediateOrCancel, FillOrKill,
             GoodTillCrossing, GoodTillDate, AtTheClose, Unknown = 200, GoodForAuction);

KESTRO_CODES(TKrellStopType, StopLoss, StopGainLoss, Start, StartHighLow, StopAtExchange, Unknown = 200);

enum class TKrellTradeStrategy : uint16_t { Normal = 0, DayTrade = 1002 };

// 0 to 18 follow the order of the FIX execution type.
KESTRO_CODES(TKrellExecType, New, PartialFill, Fill, DoneForDay, Canceled, Replace, PendingCancel, Stopped,
             Rejected, Suspended, PendingNew, Calculated, Expired, Restated, PendingReplace, Trade,
             TradeCorrect, TradeCancel, OrderStatus, Triggered, PendingTrigger, PendingTriggerCancel,
             ScheduleOrder, ScheduleCancel, ScheduleReplace, ScheduledOrderTrigger, ScheduledCancelTrigger,
             ScheduledReplaceTrigger, ScheduledOrderCancel, ScheduledCancelCancel, ScheduledReplaceCancel,
             ScheduledOrderReplace, Received = 33, CancelRequest = 201, ChangeRequest, RequestRejected,
             BrokerSent, CreatedByKrell, CryptoPosition, IncompleteTrade, RequestRejectedRF,
             CanceledWithoutTrades, CounterpartLiquidation);

// The window, device or service that created an order.
KESTRO_CODES(TOrderSourceType, Unknown, CustomBoletaRotForm, OrderListRotForm, BoletaTurboForm, DomPanel,
             RotGraphicPanel, OrderBasket, OrderEdit, Main, CotationManager, QuorvMDIForm, RotGraphicOrder,
             CustomMDIForm, FlashPadForm, XRayForm, OrderGridManager, RobotManager, PositionForm,
             SubAccountXRay, SpecialOrderManager, MarketOrderManager, RoteamentoManager = 22, FXBoardForm,
             ForexForm2, SubAccountFinancial, ValidPass, LanguageManager, LanguageProcessor,
             OptionsExecManager, PositionFrame, ostCopilot = 32, ostBisAskChart, ostKestroAI,
             MobileBoleta = 100, MobileBoletaDayTrade, MobileOrderList, MobileOrderDetails, MobileOrderEdit,
             MobileOperationDetails, MobileSuperDOM, MobileChart, MobilePosition, MobileAssetDetails,
             MobileOptionModule, MobileConverter, HBBoleta = 150, HBFastOrder, HBOrderList, Ostrel = 200,
             Krell, RiskMonitor, ostCorretora, B3, Vellund, CopyTrade, ConversionForm, Test, ostFixServer,
             ostOMSRisk);
constexpr TOrderSourceType kOrderFromHost{99};                 // sent through the exported functions
std::string OrderSourceTypeToString(TOrderSourceType source);  // ostCorretora is in the user's language

// How an order affects the position that it closes.
KESTRO_CODES(TKrellClosingType, NotClosing, PartialClosing, IntradayClosing, FullClosing, IntradayInverting,
             SwingPartialClosing, SwingInverting, Unknown = 255);
std::string KrellClosingTypeToDisplayString(TKrellClosingType type);  // in the user's language

// The outcome of a request to the routing, back-office and wallet servers.
KESTRO_CODES(TOrderEventStatus, Starting, NotConnectedServer, SentToKrellProxy, RejectedLumeranLegacy,
             SentToKrell, RejectedKrell, SentToBroker, RejectedBroker, SentToMarket, RejectedMarket, Accepted,
             MarginTypeChangeRejected, PositionModeChangeRejected, NeedUpdateFromServer, BlockedByRisk = 24,
             SubAccount = 50, SubAccountPlan, SubAccountResetLimit, SubAccountBrokerage,
             SubAccountBrokeragePrefix, SubAccountGroup, SubAccountGroupInsertion, RiskGroup = 60, RiskPrefix,
             RiskAccount, ResetPasswordResult, FinEditTradeResultSucess = 70, FinTradeResultErro,
             SubAccountPrefixSuccess = 74, SubAccountPrefixError, FinancialLossSuccess, InvalidData,
             InvalidWalletTransfer, SubAccountAssetsUpdateSuccess, SubAccountAssetsUpdateError,
             Unknown = 200);
inline std::string OrderEventStatusToString(TOrderEventStatus status) { return CodeToName(status); }

// The part of a history download that a reply closes.
KESTRO_CODES(TReportEndType, Final, Partial, ReplayFinal, PerfReportEnd, PositionEnd, PositionReplayEnd,
             HistoryReportResult, ReplayReportResult = 9, SubAccountPrefixRiskEnd, BrokerPermissionEnd,
             WalletHistoryEnd, SubAccAssetRiskEnd, ClientRiskConfigFinal, OrderHistoryEndAll);
inline std::string ReportEndTypeToString(TReportEndType type) { return CodeToName(type); }

KESTRO_CODES(TExecutionType, extTrade, extCancel);

KESTRO_CODES(TOrderExecType, oetNewOrder, oetOrderChange, oetOrderCancel, oetClosedStrategy);
inline std::string OrderExecTypeToString(TOrderExecType type) { return CodeToName(type, kLastCodeName); }

// Entry, gain and loss leg of a special-order strategy.
KESTRO_CODES(TOCOOrderType, ooStart, ooGain, ooLoss);
inline std::string OCOOrderTypeToString(TOCOOrderType type) { return CodeToName(type, kLastCodeName); }

KESTRO_CODES(StrategyRequestStatus, srUnknown, srExecuted, srRejected, srWarning);
inline std::string StrategyRequestStatusToString(StrategyRequestStatus status) {
  return CodeToName(status, kLastCodeName);
}

// Where an algorithmic order comes from.
KESTRO_CODES(TVellundSourceType, cstUnknown, cstVellund, cstPesca, cstContra, cstHedge, cstWould);
inline std::string VellundSourceTypeToString(TVellundSourceType type) { return CodeToName(type, ""); }

KESTRO_CODES(TOrderUpdateType, outNew, outUpdate);
KESTRO_CODES(TOrderRequestStatus, orsPending, orsRequested);
KESTRO_CODES(TAccountOrderRequestStatus, aorsPending, aorsRequested, aorsDelivered);

// ---- Accounts and brokers

// How the logged-in user relates to an account.
KESTRO_CODES(TUserType, utOwner, utAssessor, utMaster, utSubAccount, utRiskMaster, utPropOffice,
             utPropManager);

// How orders reach a broker.
KESTRO_CODES(TBrokerAccessType, batUnknown, batTeste, batDMA1, batDMA2, batBXRA_DMA1, batBXRA_DMA2, batDMA4,
             batSimulator);

// The services of a broker whose connection states are kept.
KESTRO_CODES(TBrokerConnectionService, csKrell, csOstrel, csVellund, csTesouro, csWallet, csBackOffice);

// The state of the routing link, then of the broker behind it.
KESTRO_CODES(TBrokerConnectionState, hcsDisconnected, hcsConnecting, hcsConnected, hcsBrokerDisconnected,
             hcsBrokerConnecting, hcsBrokerConnected);
inline std::string BrokerConnectionStateToString(TBrokerConnectionState state) {
  return CodeToName(state, kLastCodeName);
}

// Equities, derivatives, other exchanges.
KESTRO_CODES(TBrokerPermissionGroup, bpgBovespa, bpgBMF, bpgOthers, bpgUnknown);
std::string BrokerPermissionGroupToString(TBrokerPermissionGroup group);

KESTRO_CODES(TMarginType, mtIsolated, mtCross, mtBoth, mtNone = 255);
inline std::string MarginTypeToString(TMarginType type) { return CodeToName(type, "Unknown"); }

KESTRO_CODES(TPositionMode, OneWay, Hedge, Both);
inline std::string PositionModeToString(TPositionMode mode) { return CodeToName(mode, "Unknown"); }

KESTRO_CODES(TPasswordResult, prSucess, prRepeatedPassword, prInvalidLogin = 10, prUnknownError,
             prBlockPassword);
inline std::string PasswordResultToString(TPasswordResult result) { return CodeToName(result, "Unknown"); }

KESTRO_CODES(TRoutingLoginType, Login, RotPass, CarLogin, WalletLogin, Unknown = 200);
inline std::string RoutingLoginTypeToString(TRoutingLoginType type) { return CodeToName(type, ""); }

KESTRO_CODES(TRoutingLoginResult, Success, LoginInvalid, PasswordInvalid, PasswordBlocked, PasswordExpired,
             PasswordEmpty, Unknown = 200);
inline std::string RoutingLoginResultToString(TRoutingLoginResult result) { return CodeToName(result, ""); }

KESTRO_CODES(TRequestResult, Success, Rejection, RiskRejection, None = 255);
std::string RequestResultToString(TRequestResult result);

KESTRO_CODES(TRequestType, rtRequest, rtSubscribe, rtUnsubscribe);
inline std::string RequestTypeToString(TRequestType type) { return CodeToName(type, "Unknown"); }

KESTRO_CODES(TRotResultType, rrSucess, rrFail, rrPending);
KESTRO_CODES(TDeskIDMEMOChangeType, dmcAdded, dmcRemoved);
KESTRO_CODES(TPauseType, ptNone1, ptPause, ptEnter1);
KESTRO_CODES(TCopilotType, cotChart, cotPopUp, cotBoth);
KESTRO_CODES(TCopilotConfirm, comOnlyOne, comAlways, comNone);

// ---- Positions

KESTRO_CODES(TPositionType, ptCustody, ptIntraday, ptConsolidated, ptUndefined);
std::string CustodyPositionTypeToString(TPositionType type);

// The quality of a swing quantity and of an average price.
KESTRO_CODES(TSwingQtdStatus, sqsUnknown, sqsOfficial, sqsUnofficial, sqsError, sqsUser);
std::string SwingQtdStatusToString(TSwingQtdStatus status);
KESTRO_CODES(TPriceStatus, psUnknown, psOfficial, psGuess, psUser, psAdmin, psHistEnd, psGuessSub, psW8Conv,
             psConvGuess);
std::string PriceStatusToString(TPriceStatus status);

KESTRO_CODES(TPriceOrigem, poUnknow, poCient, poServer);  // who set a price
KESTRO_CODES(TAvgPriceType, aptOpenPrice, aptAvgPrice);   // how positions report their price
KESTRO_CODES(TResultMode, rmAuto, rmPercent, rmPip, rmTick, rmPt);
KESTRO_CODES(TFinancialResultChangeType, frcCustody, frcIntraday, frcBoth);

// How far the performance report of an account is subscribed.
KESTRO_CODES(TOperationSubscribeStatus, ossNotSubscribed, ossSubscribeRequested, ossSubscribedPartially,
             ossSubscribedFull);
inline std::string OperationSubscribeStatusToString(TOperationSubscribeStatus status) {
  return CodeToName(status, "Unknown");
}

// A change of a simulated balance.
KESTRO_CODES(TBVOperationType, otDeposit, otWithdrawal);
std::string BVOperationTypeToString(TBVOperationType type);

// ---- Copy trading

KESTRO_CODES(TPaidType, ptAll, ptPaid, ptFree);
KESTRO_CODES(TCopySortType, stRanking, stNameStrat, stNameTrader, stWeekResult, stMonthResult, stYearResult,
             stFollowers);

// ---- Risk settings of brokers and master accounts

KESTRO_CODES(TAssetClass, acUnknown, acSpot, acFutures, acOptions);
KESTRO_CODES(TAssetClassPermissions, acpUnknown, acpAllowAll, acpAllowNone, acpFutOnlyPerp);
KESTRO_CODES(TAssetRiskPermissions, arpUnknown, arpAsset, arpQuotation, arpAssetAndQuotation);
KESTRO_CODES(TResetType, rrtMonthly, rrtTotal);  // when the loss limits of a sub-account start anew
KESTRO_CODES(TPropRiskCurrency, prcUnknown, prcBRL, prcUSD, prcUSDT, prcUSDC, prcBUSD, prcBTC, prcETH, prcDAI,
             prcTUSD, prcUST, prcBNB);
KESTRO_CODES(TTypeMargem, tmUnknown, tmZeroPass, tmZeroFail, tmThreshold);  // kind of a margin update

// ---- The user's own risk limits, which the routing server enforces

KESTRO_CODES(TKestroRiskCurrency, BRL, USD, EUR, USDC, USDT, Unknown = 255);
inline std::string KestroRiskCurrencyToString(TKestroRiskCurrency currency) {
  return CodeToName(currency, "Undefined");
}

KESTRO_CODES(TKestroRiskBlockReason, Unblocked, MaxLoss, MaxGain, MaxDrawDown, MaxConsecutiveLosses,
             MaxClosedOperations, RejectOrders, Unknown = 255);
inline std::string KestroRiskBlockReasonToString(TKestroRiskBlockReason reason) {
  return CodeToName(reason, "Undefined");
}

KESTRO_CODES(TKestroRiskState, Unblock, Nearing, Block, Missing, Inoperative, Unknown = 255);
inline std::string KestroRiskStateToString(TKestroRiskState state) { return CodeToName(state, "Undefined"); }

KESTRO_CODES(TKestroRiskType, prtSmart, prtDayTrade, prtSwing, prtUnknown = 255);
inline std::string KestroRiskTypeToString(TKestroRiskType type) { return CodeToName(type, "prtUndefined"); }

KESTRO_CODES(TKestroRiskActionType, praInfo, praDelete, praUnknown = 255);
inline std::string KestroRiskActionTypeToString(TKestroRiskActionType type) {
  return CodeToName(type, "praUndefined");
}

}  // namespace kestro
