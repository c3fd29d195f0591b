/*
 * Binds message numbers to record types at compile time, so that the code that posts a message and
 * the code that takes it agree on what it carries. KESTRO_KRELL_REPORT specialises TKrellReportOf
 * for one number, and TKrellReport reads the type back from it. TKrellReporter::Report takes its
 * argument by that alias, moves it to the heap and posts it to the window. The macro is undefined
 * at the end, so new bindings belong in the list here.
 */
#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/WindowMessages.h"
#include "records/RoutingCodes.h"

// What the connection to the routing server posts to the window of the routing manager, beside the operations
// of IRoteamentoManager: one record for each message, and the broker's id as wParam.
//
//   case WM_KRELL_ACCOUNT_LIST:
//     if (auto accounts = message.Take<TKrellReport<WM_KRELL_ACCOUNT_LIST>>()) ...
namespace kestro {

// Declarations are enough here: naming a type in an alias, even as the element of a vector, does
// not need its definition. Whoever builds, posts or takes a record includes the header that
// defines it.
struct AccountDesc;
struct BackOfficeDesc;
struct BrokerDesc;
struct ChangePasswordResultDesc;
// Comes with order and back-office confirmations alike; the request table sends the same type to
// the server, with bConfirm as the answer.
struct ConfirmationRec;
struct KrellBackOfficeMsgResultRec;
struct KrellCorretagemReturnRec;
struct KrellDisableLanguageRobotsMessageRec;
struct KrellExtratoCCReturnRec;
// Bound to the results of a password reset, a trade edit and a risk request. Only the message
// number tells these apart.
struct KrellMessageResultRec;
struct KrellNotasListReturnRec;
struct KrellNotasReturnRec;
struct KrellOrderEventHistoryReturnRec;
struct KrellProventosReturnRec;
// Serves both the history and the update result, so a receiver has to go by the message, not by
// the type.
struct KrellReportPerformance;
struct KrellReportPerformanceProgress;
struct KrellRiskAccountRec;
struct KrellRiskGroupRec;
struct KrellRiskLimitsUpdateRec;
struct KrellRiskMargemRec;
struct KrellSubAccountBrokerageReturn;
struct KrellSubAccountGroupReturn;
struct KrellSubAccountLosses;
// Bound to three messages: the plan list, the asset classes and the PnL block.
struct KrellSubAccountPlanReturn;
struct KrellSubAccountReturn;
struct KrellTextMessageRec;
struct KrellTradeHistoryChecksumRec;
struct KrellTradeHistoryListRec;
struct AssetPrefix;
struct OperatorRec;
struct StrategyPositionRec;
struct SubAccountPlanListRequest;
struct SubAccountPropDesc;
struct SubAssetRisk;
struct TAccountDescription;
struct TesouroInfoRec;
struct TesouroMarketRec;
struct TesouroResultMessage;
struct TesouroTitleRec;
struct TesouroUserOrderListRec;
struct TesouroUserOrderRec;
struct TKestroRiskInner;
struct TKestroRiskInnerSummary;
// Travels both ways: as the request to the server and as the record of its result.
struct TSimResetAccount;

// The state of one service of a broker. The version says in which form prices travel; 0 while it is unknown.
struct KrellServiceStateRec {
  // Also posted as wParam, but needed in the record: TKrellReporter::ReconnectForVersion gets no
  // other broker id and looks up the last reconnection by this one.
  TBrokerID nBrokerID{};
  TBrokerConnectionState State{};
  uint8_t nProtocolVersion = 0;
};

// Holds no broker, unlike the service state; the id comes as wParam alone.
struct KrellAuthResultRec {
  TRoutingLoginType Kind{};
  TRoutingLoginResult Result{};
};

using TKrellRiskAccounts = std::unordered_map<std::string, KrellRiskAccountRec>;  // by account id

// Left without a definition on purpose: a message that is not in the list below then fails to
// compile instead of carrying an unexpected type.
template <uint32_t nMessage>
struct TKrellReportOf;
// The number cannot be deduced from a record, as several messages share one type. Callers of
// Report therefore have to name it, as in Report<WM_KRELL_GHP_UPDATE>(nBrokerID, record).
template <uint32_t nMessage>
using TKrellReport = typename TKrellReportOf<nMessage>::TRecord;

// Variadic because the preprocessor splits a type such as std::map<A, B> at its comma; __VA_ARGS__
// joins it again. KESTRO_KRELL_REPORT(WM_KRELL_GHP_UPDATE, OperatorRec) makes
// TKrellReport<WM_KRELL_GHP_UPDATE> an OperatorRec. The semicolon is included, so uses go without
// one. Two messages of equal value would define the same specialisation twice, which the compiler
// rejects.
#define KESTRO_KRELL_REPORT(message, ...) \
  template <>                             \
  struct TKrellReportOf<message> {        \
    using TRecord = __VA_ARGS__;          \
  };

// The session
KESTRO_KRELL_REPORT(WM_KRELL_ALIVE, TServerTimeMarker)  // no broker
KESTRO_KRELL_REPORT(WM_LOGIN_BROKER_LIST,
                    std::vector<TBrokerID>)  // all that the user has; no broker as wParam
KESTRO_KRELL_REPORT(WM_KRELL_TEXT_MESSAGE, KrellTextMessageRec)
KESTRO_KRELL_REPORT(WM_KRELL_DISABLE_LANG_ROBOTS_MESSAGE, KrellDisableLanguageRobotsMessageRec)

// Brokers and their accounts
KESTRO_KRELL_REPORT(WM_KRELL_CONNECTION_STATE, KrellServiceStateRec)
KESTRO_KRELL_REPORT(WM_OCO_STRATEGY_CONNECTION_STATE, KrellServiceStateRec)
KESTRO_KRELL_REPORT(WM_KRELL_AUTH_RESULT, KrellAuthResultRec)
KESTRO_KRELL_REPORT(WM_KRELL_BROKER_DESC, BrokerDesc)
KESTRO_KRELL_REPORT(WM_KRELL_ACCOUNT_LIST, std::vector<AccountDesc>)
KESTRO_KRELL_REPORT(WM_KRELL_GHP_LIST, std::vector<OperatorRec>)
KESTRO_KRELL_REPORT(WM_KRELL_GHP_UPDATE, OperatorRec)
KESTRO_KRELL_REPORT(WM_KRELL_PASSWORD_CHANGE_RETURN, ChangePasswordResultDesc)
KESTRO_KRELL_REPORT(WM_KRELL_RESULT_RESET_PASSWORD, KrellMessageResultRec)

// Orders and trades
KESTRO_KRELL_REPORT(WM_KRELL_EVENT_HISTORY_RETURN, KrellOrderEventHistoryReturnRec)
KESTRO_KRELL_REPORT(WM_KRELL_TRADE_HISTORY_RETURN, KrellTradeHistoryListRec)
KESTRO_KRELL_REPORT(WM_KRELL_TRADE_CHECKSUM_RETURN, KrellTradeHistoryChecksumRec)
KESTRO_KRELL_REPORT(WM_KRELL_ORDER_CONFIRMATION, ConfirmationRec)
KESTRO_KRELL_REPORT(WM_OCO_STRATEGY_POSITION_RETURN, StrategyPositionRec)

// Performance reports and the simulator
KESTRO_KRELL_REPORT(WM_PERFORMANCE_HISTORY_RESULT, KrellReportPerformance)
KESTRO_KRELL_REPORT(WM_PERFORMANCE_UPDATE_RESULT, KrellReportPerformance)
KESTRO_KRELL_REPORT(WM_PERFORMANCE_HISTORY_CLEAR, TAccountDescription)
KESTRO_KRELL_REPORT(WM_PERFORMANCE_HISTORY_PROGRESS, KrellReportPerformanceProgress)
KESTRO_KRELL_REPORT(WM_PERFORMANCE_EDIT_TRADE_RESULT, KrellMessageResultRec)
KESTRO_KRELL_REPORT(WM_SIMRESETACCOUNT_RESULT, TSimResetAccount)

// Sub-accounts. Some of these numbers also name the request that sends such a record to the server.
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_LIST_RETURN, KrellSubAccountReturn)
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_PLAN_LIST_RETURN, KrellSubAccountPlanReturn)
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_GROUP_LIST_RETURN, KrellSubAccountGroupReturn)
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_BROKERAGE_RETURN, KrellSubAccountBrokerageReturn)
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_PROPINFO_RETURN, SubAccountPropDesc)
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_LOSSES, std::vector<KrellSubAccountLosses>)
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_ASSETCLASS, KrellSubAccountPlanReturn)  // lstAssetClass
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_PNLBLOCK, KrellSubAccountPlanReturn)
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_ASSETRISK, std::vector<SubAssetRisk>)
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_ASSETLIST, SubAccountPlanListRequest)
KESTRO_KRELL_REPORT(WM_KRELL_SUBACCOUNT_PLAN_PREFIX_RETURN, std::vector<AssetPrefix>)

// Risk
KESTRO_KRELL_REPORT(WM_KRELL_RISK_ACCOUNT_RETURN, TKrellRiskAccounts)
KESTRO_KRELL_REPORT(WM_KRELL_RISK_GROUP_RETURN, std::vector<KrellRiskGroupRec>)
KESTRO_KRELL_REPORT(WM_KRELL_RISK_RESULT_CODE, KrellMessageResultRec)
KESTRO_KRELL_REPORT(WM_KRELL_RISK_INFO_MARGEM, KrellRiskMargemRec)
KESTRO_KRELL_REPORT(WM_KRELL_RISK_LIMITS_RESULT, KrellRiskLimitsUpdateRec)
KESTRO_KRELL_REPORT(WM_KRELL_RISK_INFO, TKestroRiskInner)
KESTRO_KRELL_REPORT(WM_KRELL_RISK_SUMMARY, std::vector<TKestroRiskInnerSummary>)

// Back office and treasury bonds
KESTRO_KRELL_REPORT(WM_KRELL_BACKOFFICE_MESSAGE_RESULT, KrellBackOfficeMsgResultRec)
KESTRO_KRELL_REPORT(WM_KRELL_BACKOFFICE_DESC, BackOfficeDesc)
KESTRO_KRELL_REPORT(WM_KRELL_BACKOFFICE_NOTAS_LIST_RETURN, KrellNotasListReturnRec)
KESTRO_KRELL_REPORT(WM_KRELL_BACKOFFICE_NOTAS_RETURN, KrellNotasReturnRec)
KESTRO_KRELL_REPORT(WM_KRELL_BACKOFFICE_EXTRATO_CC_RETURN, KrellExtratoCCReturnRec)
KESTRO_KRELL_REPORT(WM_KRELL_BACKOFFICE_PROVENTOS_RETURN, KrellProventosReturnRec)
KESTRO_KRELL_REPORT(WM_KRELL_BACKOFFICE_CORRETAGEM_RETURN, KrellCorretagemReturnRec)
KESTRO_KRELL_REPORT(WM_BACKOFFICE_RLP_CONFIRMATION, ConfirmationRec)
KESTRO_KRELL_REPORT(WM_TESOURO_CONNECTION_STATE, KrellServiceStateRec)
KESTRO_KRELL_REPORT(WM_TESOURO_LOGIN_RETURN, uint8_t)
KESTRO_KRELL_REPORT(WM_TESOURO_RESULT_RETURN, TesouroResultMessage)
KESTRO_KRELL_REPORT(WM_TESOURO_MARKET_RETURN, std::vector<TesouroMarketRec>)
KESTRO_KRELL_REPORT(WM_TESOURO_AVAILABLE_TITLES_RETURN, std::vector<TesouroTitleRec>)
KESTRO_KRELL_REPORT(WM_TESOURO_INFO, TesouroInfoRec)
KESTRO_KRELL_REPORT(WM_TESOURO_USERORDER, TesouroUserOrderRec)
KESTRO_KRELL_REPORT(WM_TESOURO_USERORDER_LIST, TesouroUserOrderListRec)

#undef KESTRO_KRELL_REPORT

}  // namespace kestro
