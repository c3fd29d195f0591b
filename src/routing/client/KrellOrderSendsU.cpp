// Orders, changes and cancels on their way out. Whoever placed one hears at once whether it has left; the log
// lines are made after that.
#include <utility>

#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/RecordText.h"
#include "records/RoutingRequestRecords.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellClientU.h"
#include "routing/client/KrellRequestsU.h"

namespace kestro {
namespace {

// The server knows an asset by the identifier that it has outside of replays.
void UseServerAsset(TAssetIdentifier& asset) {
  // Both KrellNewOrder and KrellOrderChange pass their asset through here before building the
  // frame. The two strategy requests further down call ToServerAsset on their own and leave ftFeed
  // as it comes back.
  asset = ToServerAsset(asset);
  asset.ftFeed = 0;
}

// A template, because new orders and cancels are separate record types that share only the field
// names read here. TimeStamp is read while the line is put together, so it lies after the send and
// is not the moment at which the frame was built.
template <class Request>
void LogBuilt(std::string_view builder, const Request& request, const std::string& kestroID) {
  LogRoteamento(RecordText("TKrellProtocolDecoder.", builder, " : BrokerID=", request.nBrokerID,
                           " Conta=", request.strAccountID, " ClOrdID=", request.strClOrdID, " MessageID=",
                           request.nMessageID, " KestroID=", kestroID, " TimeStamp=", HighResNowNs()));
}

// Returns the text instead of logging it, so that each caller can add its own fields behind the
// shared ones. A cancel passes an empty kestroID, and its line then ends in a bare "KestroID=".
template <class Request>
std::string DescribeOrder(std::string_view operation, const Request& request, const std::string& kestroID) {
  return RecordText("TKrellClientProcessor.", operation, " : BrokerID=", request.nBrokerID,
                    " Conta=", request.strAccountID, " ClOrdID=", request.strClOrdID,
                    " MessageID=", request.nMessageID, " KestroID=", kestroID);
}

}  // namespace

// Ties each window message to the method that handles it. A new kind of order request needs its
// line here, or its message finds no handler.
void TKrellClientProcessor::AddOrderRequests() {
  using T = TKrellClientProcessor;
  OnRequest(WM_KRELL_NEW_ORDER, this, &T::KrellNewOrder);
  OnRequest(WM_KRELL_ORDER_CHANGE, this, &T::KrellOrderChange);
  OnRequest(WM_KRELL_ORDER_CANCEL, this, &T::KrellOrderCancel);
  OnRequest(WM_KRELL_BOLETA_DIRETA, this, &T::KrellBoletaDireta);
  OnRequest(WM_OCO_STRATEGY_ORDER, this, &T::KrellOrderStrategy);
  OnRequest(WM_OCO_STRATEGY_CHANGE, this, &T::KrellOCOStrategyChange);
  OnRequest(WM_OCO_STRATEGY_REQUEST_ACTIVE, this, &T::RequestOCOStrategies);
  // This one goes through OnMessage because the handler needs two things: the record and the flag
  // that travels beside it in lParam. When the message yields no record, nothing is sent.
  OnMessage(WM_OCO_STRATEGY_POSITION, [this](platform::Message& message) {
    const bool goodTillCancel = message.lParam != 0;
    if (auto request = message.Take<StrategyPositionRec>())
      KrellPositionStrategy(std::move(*request), goodTillCancel);
  });
}

// Builds and sends the frame, and from then on waits for its answer. While the broker's service has not said
// in which form it reads prices, nothing that carries one leaves.
template <class Build>
TKrellClientProcessor::TOutcome TKrellClientProcessor::SendOrderFrame(TMessageID nMessageID,
                                                                      TBrokerID nBrokerID,
                                                                      const std::string& strSent,
                                                                      bool bNeedsVersion, Build&& build) {
  // The checks run from the connection to the login to the request itself, and the first that
  // fails decides the text the caller gets. Each of these exits comes before Register, so a
  // request that has not left never waits for an answer.
  if (!IsConnected()) return {TOrderEventStatus::NotConnectedServer, m_Texts.strNotConnected};
  const uint8_t version = m_KrellDecoder.ProtocolVersion(nBrokerID);
  // Version 0 stands for a broker whose service has not reported one yet. Requests that pass
  // bNeedsVersion as false, such as cancels, need only the login and may leave with version 0.
  if (!m_bLogged || (bNeedsVersion && version == 0)) {
    return {TOrderEventStatus::NotConnectedServer, m_Texts.strNotLogged};
  }
  // A frame has 16 bits for the broker: an order for another one must not reach this.
  const bool hasBroker = IdValue(nBrokerID) >= 0 && IdValue(nBrokerID) <= 0xFFFF;
  // The builder runs even for a broker out of range; the next check then drops its frame. Cut to
  // 16 bits, broker 65536 would turn into 0 and the order would name another broker.
  const TKrellFrame frame = build(version);
  if (!hasBroker || frame.Bytes().empty())
    return {TOrderEventStatus::NotConnectedServer, m_Texts.strNotValid};
  // The socket takes all or, when it is about to close, nothing.
  if (!Send(frame)) return {TOrderEventStatus::NotConnectedServer, m_Texts.strNotConnected};
  // Registered only after Send has taken the frame: an entry made earlier would outlive a failed
  // send and later count as overdue. The account stays empty, which lets an answer match by
  // message and broker, whatever account it names.
  m_Pending.Register(nMessageID, nBrokerID, {}, TMessageType::mtOrder);
  // Part of the output is still in the socket's buffer, so the frame may yet be lost if the
  // connection ends. NoteUnsent remembers it for AnswerUnsent.
  if (!HasSentAll()) NoteUnsent(nMessageID, nBrokerID);
  return {TOrderEventStatus::SentToKrellProxy, strSent};
}

// Records where in the connection's byte stream this request ends. With 1000 bytes written and 300
// still to leave, nEnd is 1300, and the request has left whole once BytesWritten reaches 1300. It
// must run right after the send, while the frame is the last thing in the buffer.
void TKrellClientProcessor::NoteUnsent(TMessageID nMessageID, TBrokerID nBrokerID) {
  // Entries are added in the order of sending, so their ends rise and the oldest stands in front.
  // The clean-up below can therefore stop at the first entry that has not left whole.
  const uint64_t written = m_Socket->BytesWritten();
  while (!m_lstUnsent.empty() && m_lstUnsent.front().nEnd <= written) m_lstUnsent.pop_front();
  m_lstUnsent.push_back({written + m_Socket->BytesToLeave(), nMessageID, nBrokerID});
}

// After the end of the connection. The server has never had the whole of these, so none will be executed.
void TKrellClientProcessor::AnswerUnsent() {
  // The exchange empties the member before the first answer goes out, so a second call finds
  // nothing to answer again.
  for (const TUnsent& request : std::exchange(m_lstUnsent, {})) {
    // A frame that ends at 1300 counts as sent with 1300 bytes written, but not with 1299. The
    // socket must still hold the count of the connection that ended, since nEnd was measured
    // against it.
    if (request.nEnd <= m_Socket->BytesWritten()) continue;
    AnswerOrder(request.nBrokerID, request.nMessageID, {},
                {TOrderEventStatus::NotConnectedServer, m_Texts.strNotConnected});
  }
}

// Hands the outcome to the routing manager, which matches it by the ids given. Callers that know
// only the message and the broker, such as AnswerUnsent, leave nKestroID empty.
void TKrellClientProcessor::AnswerOrder(TBrokerID nBrokerID, TMessageID nMessageID, TLocalOrderID nKestroID,
                                        const TOutcome& outcome) {
  // The global is read once, so that the check and the call use the same pointer. Without a
  // manager the result is dropped.
  IRoteamentoManager* const routing = g_Roteamento;
  if (!routing) return;
  routing->SafeAddOrderResult({.nBrokerID = nBrokerID,
                               .nMessageID = nMessageID,
                               .ResultCode = outcome.ResultCode,
                               .strMessage = outcome.strMessage,
                               .nKestroID = nKestroID});
}

void TKrellClientProcessor::KrellNewOrder(KrellNewOrderRec Order) {
  // Order is this method's own copy, so the asset can be changed in place. It has to happen before
  // the send, because the builder reads the same record, and the log line then shows the server's
  // identifier too.
  UseServerAsset(Order.AssetID);
  const TOutcome outcome =
      SendOrderFrame(Order.nMessageID, Order.nBrokerID, m_Texts.strOrderSent, true,
                     [&](uint8_t version) { return BuildNewOrderPacket(Order, version); });
  if (outcome.HasLeft()) {
    const std::string kestroID = IdToStr(Order.nKestroID);
    LogBuilt("BuildNewOrderPacket", Order, kestroID);
    LogRoteamento(DescribeOrder("KrellNewOrder", Order, kestroID) +
                  RecordText(" Ticker=", Order.AssetID.ToString(), " AllSent=", HasSentAll(),
                             " CallID=", Order.nCallID));
  }
  // Reached whether or not the frame has left: the outcome carries either the text for a sent
  // order or the reason why it stayed here.
  AnswerOrder(Order.nBrokerID, Order.nMessageID, Order.nKestroID, outcome);
}

// Takes the same record as a new order and the same path; only the builder and the text for
// success differ. A change carries a price, so it too waits for the broker's version.
void TKrellClientProcessor::KrellOrderChange(KrellNewOrderRec Order) {
  UseServerAsset(Order.AssetID);
  const TOutcome outcome =
      SendOrderFrame(Order.nMessageID, Order.nBrokerID, m_Texts.strChangeSent, true,
                     [&](uint8_t version) { return BuildOrderChangePacket(Order, version); });
  if (outcome.HasLeft()) {
    const std::string kestroID = IdToStr(Order.nKestroID);
    LogBuilt("BuildOrderChangePacket", Order, kestroID);
    LogRoteamento(DescribeOrder("KrellOrderChange", Order, kestroID) +
                  RecordText(" Ticker=", Order.AssetID.ToString(), " AllSent=", HasSentAll()));
  }
  AnswerOrder(Order.nBrokerID, Order.nMessageID, Order.nKestroID, outcome);
}

void TKrellClientProcessor::KrellOrderCancel(KrellOrderCancelRec Cancel) {
  // A cancel passes false for bNeedsVersion and its builder ignores the version, so it can leave
  // as soon as the login is done, even while new orders for that broker are still held back.
  const TOutcome outcome = SendOrderFrame(Cancel.nMessageID, Cancel.nBrokerID, m_Texts.strCancelSent, false,
                                          [&](uint8_t) { return BuildOrderCancelPacket(Cancel); });
  if (outcome.HasLeft()) {
    LogBuilt("BuildOrderCancelPacket", Cancel, "");
    LogRoteamento(DescribeOrder("KrellOrderCancel", Cancel, "") + RecordText(" AllSent=", HasSentAll()));
  }
  AnswerOrder(Cancel.nBrokerID, Cancel.nMessageID, {}, outcome);
}

void TKrellClientProcessor::KrellBoletaDireta(TSendBoletaDireta sbdOrder) {
  // The builder ignores the version, yet true is passed: the request is held back until the
  // broker's service has reported one.
  const TOutcome outcome = SendOrderFrame(sbdOrder.nMessageID, sbdOrder.nBrokerID, m_Texts.strOrderSent, true,
                                          [&](uint8_t) { return BuildBoletaDireta(sbdOrder); });
  if (outcome.HasLeft()) {
    const std::string ids = RecordText(" : BrokerID=", sbdOrder.nBrokerID, " MessageID=", sbdOrder.nMessageID,
                                       " KestroID=", sbdOrder.nKestroID);
    // This line bears the name BuildNewOrderPacket, as a plain new order's does. The
    // KrellBoletaDireta line that follows with the same ids tells the two apart in the log.
    LogRoteamento("TKrellProtocolDecoder.BuildNewOrderPacket" + ids +
                  RecordText(" TimeStamp=", HighResNowNs()));
    LogRoteamento("TKrellClientProcessor.KrellBoletaDireta" + ids +
                  RecordText(" Ticker=", sbdOrder.AssetID.ToString(), " AllSent=", HasSentAll()));
  }
  AnswerOrder(sbdOrder.nBrokerID, sbdOrder.nMessageID, sbdOrder.nKestroID, outcome);
}

// Orders with strategies, and strategies for what is held

void TKrellClientProcessor::KrellOrderStrategy(KrellOrderStrategyRec Request) {
  // A reference into Request, not a copy: the asset set through it is the one that the builder and
  // the log lines read.
  KrellNewOrderRec& order = Request.Order;
  order.AssetID = ToServerAsset(order.AssetID);
  const TOutcome outcome =
      SendOrderFrame(order.nMessageID, order.nBrokerID, m_Texts.strOrderSent, true,
                     [&](uint8_t) { return BuildOrderStrategyPacket(order, &Request.OCODefinition); });
  if (outcome.HasLeft()) {
    // One declaration with two kinds of variable: kestroID is a string of its own, while name is
    // only a reference and relies on Request living to the end of the method.
    const std::string kestroID = IdToStr(order.nKestroID), &name = Request.OCODefinition.strName;
    LogRoteamento(RecordText("TKrellProtocolDecoder.BuildOrderStrategyPacket : BrokerID=", order.nBrokerID,
                             " Conta=", order.strAccountID, " ClOrdID=", order.strClOrdID,
                             " OCODefinition=", name, " MessageID=", order.nMessageID, " KestroID=", kestroID,
                             " TimeStamp=", HighResNowNs()));
    LogRoteamento(
        DescribeOrder("KrellOrderStrategy", order, kestroID) +
        RecordText(" OCODefinition=", name, " Ticker=", order.AssetID.ToString(), " AllSent=", HasSentAll()));
  }
  AnswerOrder(order.nBrokerID, order.nMessageID, order.nKestroID, outcome);
}

// The good-till-cancel flag is not part of the record; it comes from the message and goes straight
// to the builder. No version is needed here, so the login is enough.
void TKrellClientProcessor::KrellPositionStrategy(StrategyPositionRec Request, bool bGoodTillCancel) {
  Request.AssetID = ToServerAsset(Request.AssetID);
  const TOutcome outcome =
      SendOrderFrame(Request.nMessageID, Request.nBrokerID, m_Texts.strOrderSent, false,
                     [&](uint8_t) { return BuildPositionStrategyPacket(Request, bGoodTillCancel); });
  if (!outcome.HasLeft()) return;
  LogRoteamento(RecordText("TKrellProtocolDecoder.BuildPositionStrategyPacket : BrokerID=", Request.nBrokerID,
                           " Conta=", Request.strAccountID, " ClOrdID= MessageID=", Request.nMessageID,
                           " TimeStamp=", HighResNowNs(), " nWalletID=", Request.nWalletID,
                           " strSubAccID=", Request.strSubAccountID, " bAdjustAlowed=", Request.bAdjustAlowed,
                           " HedgeID=", Request.nHedgeID));
  LogRoteamento(RecordText("TKrellClientProcessor.KrellPosition : BrokerID=", Request.nBrokerID,
                           " Conta=", Request.strAccountID, " MessageID=", Request.nMessageID,
                           " Ticker=", Request.AssetID.ToString(), " Hedge=", Request.nHedgeID,
                           " AllSent=", HasSentAll()));
}

void TKrellClientProcessor::KrellOCOStrategyChange(StrategyModifyRec Request) {
  const TOutcome outcome = SendOrderFrame(Request.nMessageID, Request.nBrokerID, m_Texts.strOrderSent, false,
                                          [&](uint8_t) { return BuildOCOStrategyChange(Request); });
  if (!outcome.HasLeft()) return;
  // Request.Strategy must be set, since both log lines read through it. The first line takes the
  // id from the strategy, the second takes it from the request itself.
  LogRoteamento(
      RecordText("TKrellProtocolDecoder.BuildOCOPreviewChange : StrategyID=", Request.Strategy->nStrategyID));
  LogRoteamento(RecordText("TKrellClientProcessor.KrellOCOStrategyChange : StrategyID=", Request.nStrategyID,
                           " bIntraday=", Request.Strategy->bIntraday));
}

void TKrellClientProcessor::RequestOCOStrategies(KrellOrderHistoryRec Request) {
  // A query, but it takes the orders' path and is registered as mtOrder. If it stays unanswered,
  // OnMsgEventsProc therefore treats it like an order.
  SendOrderFrame(Request.nMessageID, Request.nBrokerID, m_Texts.strOrderSent, false,
                 [&](uint8_t) { return BrokerRequest(Request, 40, Request.strAccountID); });
}

// Answers that stay out

void TKrellClientProcessor::PendingMsgIDReceived(TMessageID nMsgID, TBrokerID nBrokerID,
                                                 std::string_view strAccount, TAnswerKind kind) {
  // Takes the message off the waiting list and returns it, or returns nothing if it was not
  // awaited. The history queues get the account from the stored entry, because an answer may come
  // without one and still match.
  const auto answered = m_Pending.Answered(nMsgID, nBrokerID, strAccount, kind);
  // Also when it was refused: others wait for its place.
  if (answered && answered->mtType == TMessageType::mtTaskHistory)
    m_TaskHistories.Received(nBrokerID, answered->strAccount, nMsgID);
  if (answered && answered->mtType == TMessageType::mtCareHistory)
    m_CareHistories.Received(nBrokerID, answered->strAccount, nMsgID);
  // Runs after the removal, so the message just answered cannot be the one found overdue. It also
  // runs when the answer matched nothing, so any incoming answer can reveal that another request
  // is late.
  m_Pending.CheckAges();
}

// The server is stuck. What was sent may have reached the market all the same: only the next login can tell.
void TKrellClientProcessor::OnMsgEventsProc(std::vector<TPendingMessage> pending, bool byTimer) {
  // While the last answers are awaited, an overdue message neither answers orders nor reconnects.
  // The list has already been emptied by then, so the same messages are not reported again.
  if (g_bAwaitingLastAnswers) return;
  constexpr size_t kMostText = 500;
  std::string ids;
  for (const TPendingMessage& message : pending) {
    ids += RecordText(" ", message.nMsgID, "(", message.mtType, ")");
    if (message.mtType != TMessageType::mtOrder) continue;
    // The status stays SentToKrellProxy, with the text for a lost connection. NotConnectedServer
    // would claim that the order never left, and whoever placed it might place it again.
    AnswerOrder(message.nBrokerID, message.nMsgID, {},
                {TOrderEventStatus::SentToKrellProxy, m_Texts.strNotConnected});
  }
  // The list is never empty here: RaiseOverdue puts the message that was found late in front,
  // which is why front() names the trigger.
  Log("TKrellClientProcessor.OnMsgEventsProc : " +
      (byTimer ? RecordText("TRIGGERED BY TIMER : nPendingCount=", pending.size())
               : RecordText("TriggerMsgID=", pending.front().nMsgID)));
  Log(RecordText("TKrellClientProcessor.OnMsgEventsProc : Disconnected by timeout - Pending/Total=",
                 pending.size(), "/", m_Pending.Total(), " - MsgIDs =", ids));
  // The log above has the whole list; only the text for the server is cut. A list of 620
  // characters becomes its first 497 and three dots, 500 in all, with the "MessageIDs = " prefix
  // not counted.
  if (ids.size() > kMostText) ids = ids.substr(0, kMostText - 3) + "...";
  // Must come before Reconnect, since the reason belongs to the connection that is about to be
  // given up.
  SendCloseReason(TCloseReasonType::crOrderTimeout, "MessageIDs = " + ids);
  Reconnect();
}

void TKrellClientProcessor::AddHistoryRequests() {
  // Names the record type once for the three order history messages, so that their handlers can be
  // passed as plain lambdas.
  const auto onHistory = [this](uint32_t message, auto handle) {
    OnRequest<KrellOrderHistoryRec>(message, handle);
  };
  onHistory(WM_KRELL_ORDER_HISTORY, [this](KrellOrderHistoryRec history) {
    m_OrderHistories.RequestOrderHistory(std::move(history));
  });
  // Priority and removal go by broker and account alone; the message id in the record plays no
  // part.
  onHistory(WM_KRELL_INCREASE_ORDER_PRIORITY, [this](const KrellOrderHistoryRec& history) {
    m_OrderHistories.IncreaseHistoryPriority(history.nBrokerID, history.strAccountID);
  });
  onHistory(WM_KRELL_REMOVE_ORDER_REQUEST, [this](const KrellOrderHistoryRec& history) {
    m_OrderHistories.RemoveHistoryRequest(history.nBrokerID, history.strAccountID);
  });
  OnRequest<KrellTradeHistoryRec>(WM_KRELL_TRADE_HISTORY, [this](KrellTradeHistoryRec history) {
    m_TradeHistories.Add(std::move(history));
  });
  OnRequest<TTaskHistoryRequest>(WM_VELLUND_REQUEST_HISTORY, [this](TTaskHistoryRequest request) {
    m_TaskHistories.Add(std::move(request));
  });
  // Only the broker is passed on, so the account in the request does not narrow what is removed.
  // Care histories below work the same way, with the same record type but a queue of their own.
  OnRequest<TTaskHistoryRequest>(
      WM_VELLUND_REMOVE_HISTORY_REQUEST,
      [this](const TTaskHistoryRequest& request) { m_TaskHistories.Remove(request.nBrokerID); });
  OnRequest<TTaskHistoryRequest>(WM_VELLUND_REQUEST_CARE_HISTORY, [this](TTaskHistoryRequest request) {
    m_CareHistories.Add(std::move(request));
  });
  OnRequest<TTaskHistoryRequest>(
      WM_VELLUND_REMOVE_CARE_HISTORY_REQUEST,
      [this](const TTaskHistoryRequest& request) { m_CareHistories.Remove(request.nBrokerID); });
}

}  // namespace kestro
