/*
 * Turns calls of the program into messages for the routing client, which are handed to it through
 * the feed. Orders, changes and cancellations go through a helper that produces a refusal itself
 * when the client doesn't take them, so that the caller still gets an answer. Reports and
 * simulator requests go through another, which logs them and silently drops them when there is no
 * client. Requests are taken by value and moved on, so whatever is needed from one later, such as
 * a log text, must be taken out first.
 */
#include "routing/client/RoutingRequests.h"

#include "core/ComponentStatisticWriterU.h"
#include "core/KestroDateUtils.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "records/AccountRecords.h"
#include "records/KrellOrderRecords.h"
#include "records/PositionRecords.h"
#include "records/RecordText.h"
#include "records/RoutingRequestRecords.h"
#include "records/SpecialOrderDataTypesU.h"
#include "routing/manager/IRoteamentoManager.h"

namespace kestro {
namespace {

// Made before the order leaves, called after it.
auto OrderStatistic(const KrellNewOrderRec& order) {
  // The captures are copies, because the order has been moved away by the time the function is
  // called. A reference to it would then show emptied fields.
  return [origin = order.ostOrigin, asset = order.AssetID, simulated = order.bBrokerIsTest] {
    ComponentSendStatistic(TStatisticType::stOrderOrigin, OrderSourceTypeToString(origin), asset.ToString(),
                           simulated ? "Simulation" : "Real");
  };
}

// Fits any request that has these three fields, so the reports and the simulator share one wording
// in the log.
template <class Request>
std::string DescribeAccount(const Request& request) {
  return RecordText(" : Broker=", request.nBrokerID, " AccountID=", request.strAccount,
                    " SubAccountID=", request.strSubAccount);
}

std::string DescribeWallet(const RequestPerformance& request) {
  return RecordText(" : WalletID=", request.nWalletID, " UserID=", request.nUserID,
                    " MessageID=", request.nMessageID);
}

// Writes the text to the routing log, unless there is no routing client.
template <class T>
void LogAndTellKrell(IDataFeedRequests& feed, std::string_view text, uint32_t message, T request) {
  // Stands before the log, so the log holds no request that had no client to go to. The result of
  // TellKrell isn't looked at: a logged request was handed over, not necessarily accepted.
  if (!feed.HasKrellClient()) return;
  LogRoteamento("TDataFeedManager." + std::string(text));
  feed.TellKrell(message, std::move(request));
}

}  // namespace

// Orders

namespace {

// Lets TellOrder treat all requests alike. A strategy request carries its order inside, and this
// overload is preferred for it. Any other request is its own order and is returned by the template
// below.
const KrellNewOrderRec& OrderOf(const KrellOrderStrategyRec& request) { return request.Order; }
template <class Request>
const Request& OrderOf(const Request& request) {
  return request;
}

// Hands over an order, a change or a cancellation. The routing client answers each; where there is none, or
// it has just ended, nobody else would.
template <class Request>
void TellOrder(IDataFeedRequests& feed, uint32_t message, Request request) {
  // Built before the attempt, although it is mostly not needed, because the request is moved into
  // TellKrell and its broker and message ID couldn't be read reliably afterwards.
  KrellMessageResultRec refusal{.nBrokerID = OrderOf(request).nBrokerID,
                                .nMessageID = OrderOf(request).nMessageID,
                                .ResultCode = TOrderEventStatus::NotConnectedServer};
  // Not every request has this field. The test is made when the template is compiled, so for a
  // type without it the assignment is left out instead of failing to compile.
  if constexpr (requires { OrderOf(request).nKestroID; }) refusal.nKestroID = OrderOf(request).nKestroID;
  // True means that the client has the request and will answer it, so a refusal here would be a
  // second answer.
  if (feed.TellKrell(message, std::move(request))) return;
  // Taken into a local variable so that the pointer tested is also the one used. Without a manager
  // there is nobody to give the refusal to.
  IRoteamentoManager* const routing = g_Roteamento;
  if (!routing) return;
  refusal.strMessage = TTranslator::Translate("KrellClientProcessorU", "NotConnectedToServer");
  routing->SafeAddOrderResult(std::move(refusal));
}

}  // namespace

// The statistic is prepared while the order is still whole and sent after it has been handed over,
// so it doesn't delay the order. It is sent even if the order was refused.
void RoteamentoSendOrder(IDataFeedRequests& feed, KrellNewOrderRec Order) {
  const auto sendStatistic = OrderStatistic(Order);
  TellOrder(feed, WM_KRELL_NEW_ORDER, std::move(Order));
  sendStatistic();
}

void RoteamentoSendOrderStrategy(IDataFeedRequests& feed, KrellNewOrderRec Order,
                                 StrategyDefinitionRec OCODefinition) {
  const auto sendStatistic = OrderStatistic(Order);
  // Order and definition travel as one record, so the client can't get one without the other. A
  // refusal takes its IDs from the order inside.
  TellOrder(feed, WM_OCO_STRATEGY_ORDER, KrellOrderStrategyRec{std::move(Order), std::move(OCODefinition)});
  sendStatistic();
}

// Changes and cancellations get a refusal like new orders do, but send no statistic.
void RoteamentoSendOrderChange(IDataFeedRequests& feed, KrellNewOrderRec Order) {
  TellOrder(feed, WM_KRELL_ORDER_CHANGE, std::move(Order));
}

void RoteamentoSendOrderCancel(IDataFeedRequests& feed, KrellOrderCancelRec Cancel) {
  TellOrder(feed, WM_KRELL_ORDER_CANCEL, std::move(Cancel));
}

void RoteamentoBoletaDireta(IDataFeedRequests& feed, TSendBoletaDireta sbdOrder) {
  TellOrder(feed, WM_KRELL_BOLETA_DIRETA, std::move(sbdOrder));
}

// The action isn't part of the position record and so travels beside it in the message. As
// TellOrder isn't used, no refusal is produced when there is no client.
void RoteamentoSendPositionStrategy(IDataFeedRequests& feed, StrategyPositionRec position, bool bAction) {
  feed.TellKrell(MessageWith(WM_OCO_STRATEGY_POSITION,
                             std::make_unique<StrategyPositionRec>(std::move(position)), 0, bAction));
}

// Positions

void RoteamentoRequestPositions(IDataFeedRequests& feed, TBrokerID nCorretoraID, bool bAveragePrice,
                                TMessageID nMessageID) {
  // This request only ever subscribes. The choice of price becomes an enum value: true gives
  // aptAvgPrice, false aptOpenPrice.
  feed.TellKrell(WM_KRELL_POSITION_SUBSCRIBE,
                 KrellPositionRequest{
                     .nBrokerID = nCorretoraID,
                     .nMessageID = nMessageID,
                     .bSubscribed = true,
                     .aptPrice = bAveragePrice ? TAvgPriceType::aptAvgPrice : TAvgPriceType::aptOpenPrice});
}

void RoteamentoRequestPairPosition(IDataFeedRequests& feed, KrellPairPositionRequest request) {
  // Spares building the text when there is no client, and keeps the log from claiming a request
  // that wasn't made.
  if (!feed.HasKrellClient()) return;
  // Must be made before the request is moved, even though it is written only after the handover.
  const std::string text =
      RecordText("Ticker=", request.strTicker, " | Bolsa=", ExchangeToStr(request.nBolsa));
  feed.TellKrell(WM_KRELL_POSITION_PAIR_SUBSCRIBE, std::move(request));
  LogRoteamento("TKrellClient.RoteamentoRequestPairPosition: Requested pair position | " + text);
}

void RoteamentoBackOfficeSubscribePosition(IDataFeedRequests& feed, TBrokerID nBrokerID,
                                           TMessageID nMessageID) {
  // Subscribing and unsubscribing share one message, and the last field, true here and false in
  // the function below, tells them apart.
  feed.TellKrell(WM_BACKOFFICE_SUB_NEW_POSITION, KrellBackOfficeNewPositionRec{nBrokerID, nMessageID, true});
}

void RoteamentoBackOfficeUnsubscribePosition(IDataFeedRequests& feed, TBrokerID nBrokerID,
                                             TMessageID nMessageID) {
  feed.TellKrell(WM_BACKOFFICE_SUB_NEW_POSITION, KrellBackOfficeNewPositionRec{nBrokerID, nMessageID, false});
}

// Performance reports and the simulator

void RoteamentoRequestPerformanceReport(IDataFeedRequests& feed, RequestPerformance request) {
  // Made in a statement of its own, before the call that moves the request. All the report
  // functions below keep to this order.
  const std::string text =
      RecordText("RoteamentoRequestPerformanceReport", DescribeAccount(request), " IDLast=", request.nIDLast,
                 " MsgID=", request.nMessageID, " dtStat=", DateTimeToStr(request.dtStart),
                 " dtEnd=", DateTimeToStr(request.dtEnd));
  LogAndTellKrell(feed, text, WM_PERFORMANCE_REQUEST, std::move(request));
}

void RoteamentoSubscribeReport(IDataFeedRequests& feed, RequestPerformance request) {
  // Overwrites whatever the caller has set, since RoteamentoUnsubscribeReport sends the same
  // message and only this flag tells the two apart.
  request.bSubscribe = true;
  const std::string text =
      RecordText("RoteamentoSubscribeReport", DescribeAccount(request), " MessageID=", request.nMessageID);
  LogAndTellKrell(feed, text, WM_PERFORMANCE_SUBSCRIBE_REQUEST, std::move(request));
}

void RoteamentoUnsubscribeReport(IDataFeedRequests& feed, RequestPerformance request) {
  request.bSubscribe = false;
  const std::string text = RecordText("RoteamentoUnsubscribeReport", DescribeAccount(request),
                                      " IDLast=", request.nIDLast, " MessageID=", request.nMessageID);
  LogAndTellKrell(feed, text, WM_PERFORMANCE_SUBSCRIBE_REQUEST, std::move(request));
}

void RoteamentoReportSetTradePrice(IDataFeedRequests& feed, ChangeTradePrice request) {
  const std::string text = RecordText(
      "RoteamentoReportSetTradePrice", DescribeAccount(request), " Ticker=", request.AssetID.ToString(),
      " OperationID =", request.nOperationID, " TradeID =", request.nTradeID, " Price =", request.dPrice,
      " Hedge=", request.nHedgeID, " MessageID=", request.nMessageID);
  LogAndTellKrell(feed, text, WM_PERFORMANCE_SET_TRADE_PRICE, std::move(request));
}

void RoteamentoSubAccountCloseSimulated(IDataFeedRequests& feed, SimulatedTradeToKrell request) {
  const std::string text =
      RecordText("RoteamentoSubAccountCloseSimulated", DescribeAccount(request),
                 " Ticker=", request.AssetID.ToString(), " Price =", request.dPrice, " Qtd =", request.nQtd,
                 " HedgeID=", request.nHedgeID, " MessageID=", request.nMessageID);
  LogAndTellKrell(feed, text, WM_SUBACCOUNT_CLOSE_SIMULATED, std::move(request));
}

void SimBalanceVariation(IDataFeedRequests& feed, TSimBalanceVariation request) {
  // Writes the account fields itself instead of using DescribeAccount, as its entries have a space
  // behind each equals sign.
  const std::string text =
      RecordText("SimBalanceVariation : Broker= ", request.nBrokerID, " AccountID= ", request.strAccount,
                 " SubAccountID= ", request.strSubAccount, " MessageID= ", request.nMessageID,
                 " Ticker= ", request.strTicker, " strBolsa= ", ExchangeToStr(request.nBolsa),
                 " Type= ", BVOperationTypeToString(request.bvOpType), " Qtd= ", request.nQtd);
  LogAndTellKrell(feed, text, WM_SIMBALANCEVARIATION, std::move(request));
}

void SimResetAccount(IDataFeedRequests& feed, TSimResetAccount request) {
  const std::string text =
      RecordText("SimResetAccount", DescribeAccount(request), " MessageID=", request.nMessageID);
  LogAndTellKrell(feed, text, WM_SIMRESETACCOUNT, std::move(request));
}

void WalletRequestPerformanceReport(IDataFeedRequests& feed, RequestPerformance request) {
  const std::string text = "WalletRequestPerformanceReport" + DescribeWallet(request);
  LogAndTellKrell(feed, text, WM_WALLET_PERFORMANCE_REQUEST, std::move(request));
}

void WalletSubscribeReport(IDataFeedRequests& feed, RequestPerformance request) {
  // The wallet reports work like those of accounts, with the flag again deciding between
  // subscribing and unsubscribing, but they are identified by wallet and user.
  request.bSubscribe = true;
  const std::string text =
      RecordText("WalletSubscribeReport", DescribeWallet(request), " IDLast=", request.nIDLast);
  LogAndTellKrell(feed, text, WM_WALLET_PERFORMANCE_SUBSCRIBE, std::move(request));
}

void WalletUnsubscribeReport(IDataFeedRequests& feed, RequestPerformance request) {
  request.bSubscribe = false;
  const std::string text = "WalletUnsubscribeReport" + DescribeWallet(request);
  LogAndTellKrell(feed, text, WM_WALLET_PERFORMANCE_SUBSCRIBE, std::move(request));
}

void StrategySearchQuery(IDataFeedRequests& feed, SearchQueryRequestRec Search) {
  // Only the name goes to the log, so the contents of a search can't be found there.
  LogAndTellKrell(feed, "StrategySearchQuery", WM_WALLET_SEARCH_QUERY, std::move(Search));
}

}  // namespace kestro
