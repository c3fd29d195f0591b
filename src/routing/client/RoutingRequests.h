/*
 * Gives callers one function per kind of request to the routing server, covering orders,
 * histories, positions, accounts, risk, wallets, performance reports and the simulator. The
 * functions written out here take the data feed as their first argument and return nothing, so a
 * caller learns no outcome from the call itself. Three shapes occur: plain declarations,
 * KESTRO_TO_KRELL lines that tie a function name to a record type and a message, and small inline
 * functions that hand a message straight to TellKrell. The header keeps no state, so what a
 * request needs travels in its arguments.
 */
#pragma once

#include <cstdint>

#include "datafeed/IDataFeedRequests.h"
#include "records/RoutingIds.h"

// What the routing server is asked for. Its answers come to the routing manager and the services around it.
// Without a routing client nothing is sent. Whoever calls one of these includes the header of its record.
namespace kestro {

// These records can stay incomplete here although the functions below take them by value: C++
// needs the full type only where such a function is defined or called. That keeps their headers
// out of every file that includes this one. None of them appears in a KESTRO_TO_KRELL line; they
// serve the plain declarations alone.
struct ChangeTradePrice;
struct KrellNewOrderRec;
struct KrellOrderCancelRec;
struct KrellPairPositionRequest;
struct RequestPerformance;
struct SearchQueryRequestRec;
struct SimulatedTradeToKrell;
struct StrategyDefinitionRec;
struct StrategyPositionRec;
struct TSimBalanceVariation;
struct TSendBoletaDireta;
struct TSimResetAccount;

// ---- Orders and their strategies. Whoever places, changes or cancels one hears of it in any case: what
// cannot leave is answered by a result of its own (SafeAddOrderResult).
void RoteamentoSendOrder(IDataFeedRequests& feed, KrellNewOrderRec Order);
// The order and its strategy go in together here. RoteamentoSendOrder has no parameter for a
// strategy, so choosing it for an order that has one would leave the definition behind.
void RoteamentoSendOrderStrategy(IDataFeedRequests& feed, KrellNewOrderRec Order,
                                 StrategyDefinitionRec OCODefinition);
// The flag is not part of the record, so two calls with equal positions can still ask for
// different things. The caller has to pass it deliberately each time.
void RoteamentoSendPositionStrategy(IDataFeedRequests& feed, StrategyPositionRec position, bool bAction);
void RoteamentoSendOrderCancel(IDataFeedRequests& feed, KrellOrderCancelRec Cancel);
// A change takes the same record type as a new order. The compiler therefore cannot notice a
// mix-up with RoteamentoSendOrder; the function that is called is what tells the two apart. A
// cancel has a record type of its own.
void RoteamentoSendOrderChange(IDataFeedRequests& feed, KrellNewOrderRec Order);
void RoteamentoBoletaDireta(IDataFeedRequests& feed, TSendBoletaDireta sbdOrder);
// The record type alone does not settle which message is meant. Both confirmations below take
// ConfirmationRec and differ in their third argument, WM_KRELL_CONFIRMATION_RESPONSE against
// WM_BACKOFFICE_RLP_CONFIRMATION_RESP. Whoever copies a line to add a request has to change that
// argument too, because a message left over from the old line would still go with the record type.
KESTRO_TO_KRELL(RoteamentoSendOCOPreviewChange, StrategyModifyRec, WM_OCO_STRATEGY_CHANGE)
KESTRO_TO_KRELL(RoteamentoRequestActiveOCOStrategies, KrellOrderHistoryRec, WM_OCO_STRATEGY_REQUEST_ACTIVE)
KESTRO_TO_KRELL(RoteamentoSendTesouroOrder, TransactionTitleRec, WM_KRELL_NEW_TESOURO_ORDER)
KESTRO_TO_KRELL(RoteamentoSendOrderConfirmation, ConfirmationRec, WM_KRELL_CONFIRMATION_RESPONSE)
KESTRO_TO_KRELL(RoteamentoSendRLPConfirmation, ConfirmationRec, WM_BACKOFFICE_RLP_CONFIRMATION_RESP)

// ---- Histories, checksums and positions
KESTRO_TO_KRELL(RoteamentoOrderHistory, KrellOrderHistoryRec, WM_KRELL_ORDER_HISTORY)
KESTRO_TO_KRELL(RoteamentoRequestOrderChecksum, KrellOrderHistoryRec, WM_KRELL_ORDER_CHECKSUM)
KESTRO_TO_KRELL(RoteamentoIncreaseHistoryPriority, KrellOrderHistoryRec, WM_KRELL_INCREASE_ORDER_PRIORITY)
KESTRO_TO_KRELL(RoteamentoRemoveHistoryRequest, KrellOrderHistoryRec, WM_KRELL_REMOVE_ORDER_REQUEST)
KESTRO_TO_KRELL(RoteamentoTradeHistory, KrellTradeHistoryRec, WM_KRELL_TRADE_HISTORY)
KESTRO_TO_KRELL(RoteamentoRequestTradeChecksum, KrellTradeHistoryRec, WM_KRELL_TRADE_CHECKSUM)
KESTRO_TO_KRELL(RoteamentoEventHistory, KrellOrderEventHistoryRec, WM_KRELL_EVENT_HISTORY)
void RoteamentoRequestPositions(IDataFeedRequests& feed, TBrokerID nCorretoraID, bool bAveragePrice,
                                TMessageID nMessageID);
// The pair query is packed in one record, whereas RoteamentoRequestPositions takes the broker, the
// average-price flag and the message number one by one.
void RoteamentoRequestPairPosition(IDataFeedRequests& feed, KrellPairPositionRequest request);
KESTRO_TO_KRELL(RoteamentoCurrencyPosition, KrellPositionCurrencyRequest, WM_KRELL_POSITION_CURRENCY)
KESTRO_TO_KRELL(KrellRequestReplay, KrellReplayRequest, WM_REPLAY_REQUEST)

// ---- Passwords and accounts
KESTRO_TO_KRELL(RoteamentoSendPasswordChange, KrellPasswordChangeRequestRec, WM_KRELL_PASSWORD_CHANGE)
KESTRO_TO_KRELL(RoteamentoSendPasswordValidate, KrellPasswordValidateRec, WM_KRELL_PASSWORD_VALIDATE)
KESTRO_TO_KRELL(RoteamentoSendResetPassword, ResetPassword, WM_KRELL_RESET_PASSWORD)
KESTRO_TO_KRELL(RoteamentoRequestChangeAccountName, AccountInfo, WM_KRELL_CHANGE_ACCOUNT_NAME)
KESTRO_TO_KRELL(RoteamentoSubscribeAccountRequest, TSubscribeAccountRequest,
                WM_KRELL_SUBSCRIBE_ACCOUNT_REQUEST)
KESTRO_TO_KRELL(RoteamentoRequestAccountList, TAccountListRequest, WM_KRELL_REQUEST_ACCOUNT_LIST)
KESTRO_TO_KRELL(RoteamentoChangePositionMode, TPositionModeRequest, WM_BACKOFFICE_POSITION_MODE)
KESTRO_TO_KRELL(RoteamentoRequestAccountConfig, TPositionModeRequest, WM_BACKOFFICE_ACCOUNT_CONFIG)
KESTRO_TO_KRELL(RoteamentoBackOfficeChangeLeverage, TLeverageChangeRequest, WM_BACKOFFICE_CHANGE_LEVERAGE)

// ---- Back office
void RoteamentoBackOfficeSubscribePosition(IDataFeedRequests& feed, TBrokerID nBrokerID,
                                           TMessageID nMessageID);
// Subscribing returns no handle, so the caller must remember the broker itself in order to end the
// subscription here.
void RoteamentoBackOfficeUnsubscribePosition(IDataFeedRequests& feed, TBrokerID nBrokerID,
                                             TMessageID nMessageID);
// Some record types in this group serve several requests: KrellNotasListRequestRec goes with the
// list of notas, the balance and the proventos, and KrellNotasRequestRec with a single nota and
// the extrato. A field changed for one of them changes what the others carry as well.
KESTRO_TO_KRELL(RoteamentoBackOfficeAccountTransfer, TAccountTransfer, WM_BACKOFFICE_ACCOUNT_TRANSFER)
KESTRO_TO_KRELL(RoteamentoBackOfficeAccountRequest, KrellBackOfficeAccountRec,
                WM_KRELL_BACKOFFICE_ACCOUNT_REQUEST)
KESTRO_TO_KRELL(RoteamentoRequestNotasList, KrellNotasListRequestRec, WM_KRELL_BACKOFFICE_NOTAS_LIST)
KESTRO_TO_KRELL(RoteamentoRequestNota, KrellNotasRequestRec, WM_KRELL_BACKOFFICE_NOTAS)
KESTRO_TO_KRELL(RoteamentoRequestExtratoCC, KrellNotasRequestRec, WM_KRELL_BACKOFFICE_EXTRATO_CC)
KESTRO_TO_KRELL(RoteamentoRequestBalance, KrellNotasListRequestRec, WM_KRELL_BACKOFFICE_BALANCE)
KESTRO_TO_KRELL(RoteamentoRequestProventos, KrellNotasListRequestRec, WM_KRELL_BACKOFFICE_PROVENTOS)
KESTRO_TO_KRELL(RoteamentoRequestCorretagem, KrellCorretagemRequestRec, WM_KRELL_BACKOFFICE_CORRETAGEM)
KESTRO_TO_KRELL(RoteamentoSendCindralExtratoRequest, KrellExtratoRequest, WM_KRELL_BACKOFFICE_CINDRAL_EXTRATO)

// ---- Risk
KESTRO_TO_KRELL(RoteamentoKestroRiskInnerAction, TKestroRiskInnerAction, WM_KRELL_RISK_ACTION)
KESTRO_TO_KRELL(RoteamentoKestroRiskInnerCreate, TKestroRiskInner, WM_KRELL_RISK_CREATE)
KESTRO_TO_KRELL(RoteamentoSendRiskAccountDesc, KrellRiskAccountRec, WM_KRELL_RISK_ACCOUNT_EDIT)
KESTRO_TO_KRELL(RoteamentoSendRiskPrefixDesc, KrellRiskPrefixRec, WM_KRELL_RISK_PREFIX_EDIT)
KESTRO_TO_KRELL(RoteamentoSendRiskGroupDesc, KrellRiskGroupRec, WM_KRELL_RISK_GROUPS_EDIT)
KESTRO_TO_KRELL(RoteamentoRiskSubscribe, KrellRiskSubscribeRec, WM_KRELL_RISK_SUBSCRIBE)
KESTRO_TO_KRELL(RoteamentoRiskLimitsSubscribe, KrellRiskLimitsSubscribeRec, WM_KRELL_RISK_LIMITS_SUBSCRIBE)

// ---- Sub-accounts
KESTRO_TO_KRELL(RoteamentoRequestSubAccounts, KrellOrderHistoryRec, WM_KRELL_REQUEST_ACCOUNT_SUBACCOUNTS)
KESTRO_TO_KRELL(RoteamentoSendSubAccountDesc, SubAccountEditRequest, WM_KRELL_SUBACCOUNT_DESC_EDIT)
KESTRO_TO_KRELL(RoteamentoSendSubAccountLimitReset, SubAccountEditRequest, WM_KRELL_SUBACCOUNT_LIMIT_RESET)
KESTRO_TO_KRELL(RoteamentoSendSubAccountPlanDesc, SubAccountPlanEditRequest,
                WM_KRELL_SUBACCOUNT_PLAN_DESC_EDIT)
KESTRO_TO_KRELL(RoteamentoSendSubAccountPlanPrefix, AssetPrefix, WM_KRELL_SUBACCOUNT_PLAN_PREFIX)
KESTRO_TO_KRELL(RoteamentoSendSubAccountPlanAssetList, SubAccountPlanListRequest,
                WM_KRELL_SUBACCOUNT_ASSETLIST)
KESTRO_TO_KRELL(RoteamentoSendSubAccountPnlBlock, SubAccountPlanEditRequest, WM_KRELL_SUBACCOUNT_PNLBLOCK)
KESTRO_TO_KRELL(RoteamentoSendSubAccountAssetClass, SubAccountAsset, WM_KRELL_SUBACCOUNT_ASSETCLASS)
KESTRO_TO_KRELL(RoteamentoSendSubAccountAssetRisk, SubAssetRisk, WM_KRELL_SUBACCOUNT_ASSETRISK)
KESTRO_TO_KRELL(RoteamentoSendSubAccountGroupDesc, SubAccountGroupEditRequest,
                WM_KRELL_SUBACCOUNT_GROUP_DESC_EDIT)
KESTRO_TO_KRELL(RoteamentoSendSubAccountGroupInsertion, SubAccountGroupEditRequest,
                WM_KRELL_SUBACCOUNT_GROUP_INSERTION)
KESTRO_TO_KRELL(RoteamentoSendSubAccountPropEdit, SubAccountPropEditRequest, WM_KRELL_SUBACCOUNT_PROP_EDIT)
KESTRO_TO_KRELL(RoteamentoSendSubAccountBrokerage, KrellSubAccountBrokerageRec,
                WM_KRELL_SUBACCOUNT_BROKERAGE_EDIT)
KESTRO_TO_KRELL(RoteamentoSendSubAccountBrokeragePrefix, KrellSubAccountBrokeragePrefixRec,
                WM_KRELL_SUBACCOUNT_BROKERAGE_PFX_EDIT)
KESTRO_TO_KRELL(RoteamentoSendSubAccountRerizeBrokerage, KrellSubAccountRerizeBrokerageRec,
                WM_KRELL_SUBACCOUNT_RERIZE_BROKERAGE)

// ---- Performance reports and the simulator
void RoteamentoRequestPerformanceReport(IDataFeedRequests& feed, RequestPerformance request);
// RequestPerformance is shared by six functions, three for routing and three for wallets. Each
// family has a single report, a subscription and its end.
void RoteamentoSubscribeReport(IDataFeedRequests& feed,
                               RequestPerformance request);  // the operations of today, from nIDLast on
// Takes a whole request again and not a handle, since subscribing returns none. A caller that
// subscribes must keep the request, or enough to build it anew.
void RoteamentoUnsubscribeReport(IDataFeedRequests& feed, RequestPerformance request);
void RoteamentoReportSetTradePrice(IDataFeedRequests& feed, ChangeTradePrice request);
void RoteamentoSubAccountCloseSimulated(IDataFeedRequests& feed, SimulatedTradeToKrell request);
void SimBalanceVariation(IDataFeedRequests& feed, TSimBalanceVariation request);
void SimResetAccount(IDataFeedRequests& feed, TSimResetAccount request);
// The wallet functions have the same signatures as their Roteamento counterparts. A request passed
// to the wrong family compiles without complaint, so subscribe and unsubscribe should be taken
// from the same one.
void WalletRequestPerformanceReport(IDataFeedRequests& feed, RequestPerformance request);
void WalletSubscribeReport(IDataFeedRequests& feed, RequestPerformance request);
void WalletUnsubscribeReport(IDataFeedRequests& feed, RequestPerformance request);

// ---- Wallets and copy trading
void StrategySearchQuery(IDataFeedRequests& feed, SearchQueryRequestRec Search);
// Shared records need care in this group too. TCopySubAccountPlanActionRequest goes with both the
// delete and the info request of a plan, so swapping those two names turns a query into a deletion
// with no type error. FollowStrategyRequestRec likewise serves both a new follow and the edit of
// one.
KESTRO_TO_KRELL(SendNewWallet, TNewWallet, WM_WALLET_NEW_WALLET)
KESTRO_TO_KRELL(SendChangeWalletStatus, TWalletStatusChange, WM_WALLET_CHANGE_STATUS)
KESTRO_TO_KRELL(SendTransferWalletAsset, TransferWalletAssetRec, WM_WALLET_TRANSFER_ASSET)
KESTRO_TO_KRELL(SendCopyCreateEditSignalWallet, TStrategyAdminConfig, WM_WALLET_NEW_CONFIG_SIGNAL)
KESTRO_TO_KRELL(SendFollowStrategy, FollowStrategyRequestRec, WM_WALLET_STRATEGY_FOLLOW)
KESTRO_TO_KRELL(SendFollowEdit, FollowStrategyRequestRec, WM_WALLET_STRATEGY_FOLLOW_EDIT)
KESTRO_TO_KRELL(SendCopyTradeAction, CopyTradeActionRec, WM_WALLET_STRATEGY_ACTION)
KESTRO_TO_KRELL(RequestSignalWalletDetails, StrategyInfoRequestRec, WM_WALLET_STRATEGY_DETAILS)
KESTRO_TO_KRELL(RequestStrategyChartInfo, ChartInfoRequestRec, WM_WALLET_STRATEGY_CHARTINFO)
KESTRO_TO_KRELL(SendCopySubAccountRequest, TCopySubAccountRequest, WM_COPY_SUBACCOUNT_FOLLOW_REQUEST)
KESTRO_TO_KRELL(SendCopySubAccountPlanCreateRequest, TCopySubAccountPlanDescription,
                WM_COPY_SUBACCOUNT_PLAN_CREATE_REQUEST)
KESTRO_TO_KRELL(SendCopySubAccountPlanDeleteRequest, TCopySubAccountPlanActionRequest,
                WM_COPY_SUBACCOUNT_PLAN_DELETE_REQUEST)
KESTRO_TO_KRELL(SendCopySubAccountPlanInfoRequest, TCopySubAccountPlanActionRequest,
                WM_COPY_SUBACCOUNT_PLAN_INFO_REQUEST)

// ---- Accounts at exchanges that are reached by API keys
KESTRO_TO_KRELL(ApiKeyAddAccount, TApiAddAcount, WM_API_ROUTING_ADD_ACCOUNT)
KESTRO_TO_KRELL(ApiKeyUpdateAccountName, TApiAddAcount, WM_API_ROUTING_UPDATE_ACCOUNT_NAME)
KESTRO_TO_KRELL(ApiKeyCancelRequest, TApiCancelAccount, WM_API_ROUTING_CANCEL_REQUEST)
KESTRO_TO_KRELL(ApiKeyDeleteRequest, TApiCancelAccount, WM_API_ROUTING_DELETE_REQUEST)
KESTRO_TO_KRELL(ApiKeyCancelActiveAccount, TApiCancelAccount, WM_API_ROUTING_CANCEL_ACTIVE_ACCOUNT)
KESTRO_TO_KRELL(ApiKeyGenerateRSAKey, TApiKeyRSARequest, WM_API_ROUTING_RSA_REQUEST)
inline void ApiKeyGetBrokerList(IDataFeedRequests& feed) { feed.TellKrell(WM_API_ROUTING_GET_BROKER_LIST); }
// The message is the whole request, as with the broker list: there is nothing to fill in, and so
// no record to include.
inline void ApiKeyGetAccountList(IDataFeedRequests& feed) { feed.TellKrell(WM_API_ROUTING_GET_ACCOUNT_LIST); }
// Needs one number and no record, so the account goes along as the second argument of TellKrell.
// For account 7 the call is TellKrell(WM_API_ROUTING_GET_ACCOUNT_STATUS, 7).
inline void ApiKeyGetAccountStatus(IDataFeedRequests& feed, int32_t nAccount) {
  feed.TellKrell(WM_API_ROUTING_GET_ACCOUNT_STATUS, nAccount);
}

}  // namespace kestro
