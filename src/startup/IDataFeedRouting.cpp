/*
 * Hands orders, position subscriptions, performance reports and simulator requests to the Krell
 * client, each as a record with its message id. Orders and most position requests go straight to
 * TellKrell; reports, wallets and the simulator go through LogAndTellKrell, which first writes a
 * line to the log. Records are moved along the way, so whatever a log line or statistic needs from
 * them is taken beforehand.
 */
#include "startup/IDataFeedRouting.h"

#include "core/ComponentStatisticWriterU.h"
#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

// Made before the order leaves, called after it.
auto OrderStatistic(const KrellNewOrderRec& order) {
  // The captures are copies of the three values. A reference to the order would show a moved-from
  // record by the time the lambda is called.
  return [origin = order.ostOrigin, asset = order.AssetID, simulated = order.bBrokerIsTest] {
    ComponentSendStatistic(TStatisticType::stOrderOrigin, OrderSourceTypeToString(origin), asset.ToString(),
                           simulated ? "Simulation" : "Real");
  };
}

// Serves any record with these three fields. The text starts with " : " because it follows the
// name of the operation: broker 7, account 12 and sub-account 1 give " : Broker=7 AccountID=12
// SubAccountID=1".
template <class Request>
std::string DescribeAccount(const Request& request) {
  return RecordText(" : Broker=", request.nBrokerID, " AccountID=", request.strAccount,
                    " SubAccountID=", request.strSubAccount);
}

// Includes the message id, which callers of DescribeAccount have to add themselves.
std::string DescribeWallet(const RequestPerformance& request) {
  return RecordText(" : WalletID=", request.nWalletID, " UserID=", request.nUserID,
                    " MessageID=", request.nMessageID);
}

}  // namespace

template <class T>
void IDataFeedRouting::LogAndTellKrell(std::string_view text, uint32_t message, T request) {
  // Without a client the request is dropped and leaves no line, so the log names only requests
  // that were passed on. The record comes by value: callers move it in, and it is moved once more
  // into the message.
  if (!HasKrellClient()) return;
  LogRoteamento("TDataFeedManager." + std::string(text));
  TellKrell(message, std::move(request));
}

// Orders

void IDataFeedRouting::RoteamentoSendOrder(KrellNewOrderRec Order) {
  const auto sendStatistic = OrderStatistic(Order);
  TellKrell(WM_KRELL_NEW_ORDER, std::move(Order));
  sendStatistic();
}

void IDataFeedRouting::RoteamentoSendOrderStrategy(KrellNewOrderRec Order,
                                                   StrategyDefinitionRec OCODefinition) {
  const auto sendStatistic = OrderStatistic(Order);
  // Order and strategy travel in one record, so the receiver cannot get one without the other.
  TellKrell(WM_OCO_STRATEGY_ORDER, KrellOrderStrategyRec{std::move(Order), std::move(OCODefinition)});
  sendStatistic();
}

void IDataFeedRouting::RoteamentoSendPositionStrategy(StrategyPositionRec position, bool bAction) {
  // The message takes ownership of the record through the unique_ptr; bAction travels beside it,
  // not inside.
  TellKrell(MessageWith(WM_OCO_STRATEGY_POSITION, std::make_unique<StrategyPositionRec>(std::move(position)),
                        0, bAction));
}

// Positions

void IDataFeedRouting::RoteamentoRequestPositions(TBrokerID nCorretoraID, bool bAveragePrice,
                                                  TMessageID nMessageID) {
  TellKrell(WM_KRELL_POSITION_SUBSCRIBE,
            KrellPositionRequest{
                .nBrokerID = nCorretoraID,
                .nMessageID = nMessageID,
                .bSubscribed = true,
                .aptPrice = bAveragePrice ? TAvgPriceType::aptAvgPrice : TAvgPriceType::aptOpenPrice});
}

void IDataFeedRouting::RoteamentoRequestPairPosition(KrellPairPositionRequest request) {
  if (!HasKrellClient()) return;
  // Built before the move below empties the record. The test above spares this work when there is
  // no client, and the line is logged only after the request has been handed over.
  const std::string text =
      RecordText("Ticker=", request.strTicker, " | Bolsa=", ExchangeToStr(request.nBolsa));
  TellKrell(WM_KRELL_POSITION_PAIR_SUBSCRIBE, std::move(request));
  LogRoteamento("TKrellClient.RoteamentoRequestPairPosition: Requested pair position | " + text);
}

void IDataFeedRouting::RoteamentoBackOfficeSubscribePosition(TBrokerID nBrokerID, TMessageID nMessageID) {
  // Subscribing and unsubscribing share one message; the last field, true here and false below,
  // tells them apart.
  TellKrell(WM_BACKOFFICE_SUB_NEW_POSITION, KrellBackOfficeNewPositionRec{nBrokerID, nMessageID, true});
}

void IDataFeedRouting::RoteamentoBackOfficeUnsubscribePosition(TBrokerID nBrokerID, TMessageID nMessageID) {
  TellKrell(WM_BACKOFFICE_SUB_NEW_POSITION, KrellBackOfficeNewPositionRec{nBrokerID, nMessageID, false});
}

// Performance reports and the simulator

void IDataFeedRouting::RoteamentoRequestPerformanceReport(RequestPerformance request) {
  // Needs a statement of its own: C++ leaves the order in which arguments are evaluated open, so
  // text built inside the call could read a request that was already moved from. The methods below
  // that describe their request keep to the same order.
  const std::string text =
      RecordText("RoteamentoRequestPerformanceReport", DescribeAccount(request), " IDLast=", request.nIDLast,
                 " MsgID=", request.nMessageID, " dtStat=", DateTimeToStr(request.dtStart),
                 " dtEnd=", DateTimeToStr(request.dtEnd));
  LogAndTellKrell(text, WM_PERFORMANCE_REQUEST, std::move(request));
}

void IDataFeedRouting::RoteamentoSubscribeReport(RequestPerformance request) {
  // Set here whatever the caller has put in, because RoteamentoUnsubscribeReport sends the same
  // message and only this field differs. It has to happen before the move.
  request.bSubscribe = true;
  const std::string text =
      RecordText("RoteamentoSubscribeReport", DescribeAccount(request), " MessageID=", request.nMessageID);
  LogAndTellKrell(text, WM_PERFORMANCE_SUBSCRIBE_REQUEST, std::move(request));
}

void IDataFeedRouting::RoteamentoUnsubscribeReport(RequestPerformance request) {
  request.bSubscribe = false;
  const std::string text = RecordText("RoteamentoUnsubscribeReport", DescribeAccount(request),
                                      " IDLast=", request.nIDLast, " MessageID=", request.nMessageID);
  LogAndTellKrell(text, WM_PERFORMANCE_SUBSCRIBE_REQUEST, std::move(request));
}

void IDataFeedRouting::RoteamentoReportSetTradePrice(ChangeTradePrice request) {
  const std::string text = RecordText(
      "RoteamentoReportSetTradePrice", DescribeAccount(request), " Ticker=", request.AssetID.ToString(),
      " OperationID =", request.nOperationID, " TradeID =", request.nTradeID, " Price =", request.dPrice,
      " Hedge=", request.nHedgeID, " MessageID=", request.nMessageID);
  LogAndTellKrell(text, WM_PERFORMANCE_SET_TRADE_PRICE, std::move(request));
}

void IDataFeedRouting::RoteamentoSubAccountCloseSimulated(SimulatedTradeToKrell request) {
  const std::string text =
      RecordText("RoteamentoSubAccountCloseSimulated", DescribeAccount(request),
                 " Ticker=", request.AssetID.ToString(), " Price =", request.dPrice, " Qtd =", request.nQtd,
                 " HedgeID=", request.nHedgeID, " MessageID=", request.nMessageID);
  LogAndTellKrell(text, WM_SUBACCOUNT_CLOSE_SIMULATED, std::move(request));
}

void IDataFeedRouting::SimBalanceVariation(TSimBalanceVariation request) {
  // Writes out the account fields itself, with a blank after each equals sign, so its lines differ
  // from those made with DescribeAccount.
  const std::string text =
      RecordText("SimBalanceVariation : Broker= ", request.nBrokerID, " AccountID= ", request.strAccount,
                 " SubAccountID= ", request.strSubAccount, " MessageID= ", request.nMessageID,
                 " Ticker= ", request.strTicker, " strBolsa= ", ExchangeToStr(request.nBolsa),
                 " Type= ", BVOperationTypeToString(request.bvOpType), " Qtd= ", request.nQtd);
  LogAndTellKrell(text, WM_SIMBALANCEVARIATION, std::move(request));
}

void IDataFeedRouting::SimResetAccount(TSimResetAccount request) {
  const std::string text =
      RecordText("SimResetAccount", DescribeAccount(request), " MessageID=", request.nMessageID);
  LogAndTellKrell(text, WM_SIMRESETACCOUNT, std::move(request));
}

void IDataFeedRouting::WalletRequestPerformanceReport(RequestPerformance request) {
  const std::string text = "WalletRequestPerformanceReport" + DescribeWallet(request);
  LogAndTellKrell(text, WM_WALLET_PERFORMANCE_REQUEST, std::move(request));
}

void IDataFeedRouting::WalletSubscribeReport(RequestPerformance request) {
  // As with the account reports, this flag alone separates the request from
  // WalletUnsubscribeReport, which uses the same message.
  request.bSubscribe = true;
  const std::string text =
      RecordText("WalletSubscribeReport", DescribeWallet(request), " IDLast=", request.nIDLast);
  LogAndTellKrell(text, WM_WALLET_PERFORMANCE_SUBSCRIBE, std::move(request));
}

void IDataFeedRouting::WalletUnsubscribeReport(RequestPerformance request) {
  request.bSubscribe = false;
  const std::string text = "WalletUnsubscribeReport" + DescribeWallet(request);
  LogAndTellKrell(text, WM_WALLET_PERFORMANCE_SUBSCRIBE, std::move(request));
}

void IDataFeedRouting::StrategySearchQuery(SearchQueryRequestRec Search) {
  // Only the name is logged, not what is searched for, so the query can be moved without building
  // a text first.
  LogAndTellKrell("StrategySearchQuery", WM_WALLET_SEARCH_QUERY, std::move(Search));
}

}  // namespace kestro
