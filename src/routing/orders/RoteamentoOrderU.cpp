/*
 * Keeps an order in step with what the server reports and with what is asked for here. UpdateOrder
 * takes a report into m_Rec unless it is outdated. AddCancel and AddOrderChange go through
 * BeginRequest, which sets m_Status, m_strMessage and m_nMessageID apart from m_Rec until a report
 * or a refusal settles the matter. ForgetRequest and EndRequest then lead back to the last report
 * by way of StatusBy. The checksum is summed from m_Rec and is 0 while no report backs the order.
 * Money, texts and copies are worked out from the same state.
 */
#include "routing/orders/RoteamentoOrderU.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "core/BufferUtilsU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/CurrencyTable.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "reference/WorkingDaysU.h"
#include "routing/orders/IOrderAccount.h"
#include "routing/rules/ContractResults.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/RoutingTexts.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

using enum TKrellOrderStatus;

// Raw units are ten-thousandths, so this is -1 in money.
constexpr Currency kNoBrokerage{-10'000};        // the server gives none
constexpr Currency kMostBrokerage{100'000'000};  // 10,000 in money
// A report with this strategy id leaves the known one in place, unlike the -1 that a new order
// starts with.
constexpr int64_t kKeepStrategy = -2;
// Fills ExecType, brrRejectReason and StopTriggeredSide where nothing has been said yet.
constexpr uint8_t kNoReason = 200;
// Ten milliseconds.
constexpr int64_t kSlowStatus = 10'000'000;  // ns

bool IsOneOf(TKrellOrderStatus status, std::initializer_list<TKrellOrderStatus> statuses) {
  return std::ranges::find(statuses, status) != statuses.end();
}

bool IsPendingRequest(TKrellOrderStatus status) { return IsOneOf(status, {PendingCancel, PendingReplace}); }

// Names who holds an order in a given status. SetStatus logs a delay by the owner of the status
// that is left, and skips those of the broker, which include PendingNew and the pending changes.
std::string_view StatusOwnerText(TKrellOrderStatus status) {
  if (IsOneOf(status, {Unknown, KrellCreated, CanceledByAdmin, DelayFixGateway, ScheduledOrder}))
    return "Krell";
  if (status == BrokerSent) return "KrellSentToBroker";
  return IsOneOf(status, {ClientCreated, OrderNotCreated}) ? "Plataform" : "Broker";
}

// A report of one of these has answered the change that was asked for.
bool EndsChange(TKrellExecType type) {
  using enum TKrellExecType;
  const auto answers = {
      New, Canceled, Replace, Rejected, ScheduleReplace, ScheduledOrderReplace, RequestRejected};
  return std::ranges::find(answers, type) != answers.end();
}

// An exchange of a replay is traced back to the one it replays; without the manager the code
// itself is compared.
bool IsOriginally(uint8_t exchange, char original) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return (exchanges ? exchanges->GetReplayOrigExchange(exchange) : exchange) ==
         static_cast<uint8_t>(original);
}

bool IsCryptoExchange(uint8_t exchange) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsRerize(exchange);
}

bool IsClosingType(TKrellClosingType type) {
  return type != TKrellClosingType::NotClosing && type != TKrellClosingType::Unknown;
}

// The ids, dates and amounts by which account and server compare an order. Bytes count as they were received:
// no value may pass through arithmetic.
uint32_t OrderChecksum(const KrellOrderRec& order, bool bRoundedPrices) {
  // Unsigned, so an overflow simply wraps at 2^32. Both sides must sum up the same fields: one
  // more here alone would make their sums differ. The sub-account is not among them, which is why
  // IsAsReported compares it separately.
  uint32_t sum = 0;
  const auto addCodes = [&](auto... codes) { ((sum += static_cast<uint32_t>(codes)), ...); };
  const auto addTexts = [&](const auto&... texts) { ((sum += StringCharSum(texts)), ...); };
  const auto addDoubles = [&](auto... values) { ((sum += DoubleByteSum(values)), ...); };
  const auto addIntegers = [&](auto... values) {
    ((sum += Int64ByteSum(static_cast<int64_t>(values))), ...);
  };
  // Rounded prices are the exception to the rule on arithmetic: protocols before 3 compare four
  // decimals. 10.12345678 becomes 101235 and then 10.1235. The average price is not rounded, as it
  // goes through addDoubles.
  const auto addPrices = [&](auto... prices) {
    ((sum += DoubleByteSum(bRoundedPrices ? static_cast<double>(Round(prices * 10'000)) / 10'000.0 : prices)),
     ...);
  };
  addTexts(order.AssetID.strTicker, order.strClOrdID, order.strOrderID, order.strSecondaryOrderID,
           order.strMessage);
  addCodes(order.AssetID.nBolsa, order.Validade, order.TipoOrdem, order.Side, order.TipoStop,
           order.StopTriggeredSide, order.Status);
  addPrices(order.dPrice, order.sStopPrice, order.sStopLossPrice, order.sLossPrice, order.sStopGainPrice,
            order.sGainPrice);
  addDoubles(order.sAvgPrice, order.dtValidityDate, order.dtCreationDate, order.dtLastUpdate,
             order.dtCloseDate);
  addIntegers(order.nQtd, order.nCumQtd, order.nLeavesQtd, order.TradeStrategy);
  for (const KrellTradeRec& trade : order.lstTrade) {
    addDoubles(trade.dtDate, trade.dPrice);
    addIntegers(trade.nQtd);
    addCodes(trade.TradeType);
    addTexts(trade.strExecID);
  }
  return sum;
}

}  // namespace

// These groups overlap, apart from the closed one. PendingCancel is active and pending but not
// open, PendingNew is pending and open but not active, and PendingReplace is pending alone. Who
// adds a status has to decide for each group.
bool IsActiveStatus(TKrellOrderStatus status) {
  return IsOneOf(status, {New, PartiallyFilled, PendingCancel, AcceptedForBidding, ScheduledOrder});
}
bool IsClosedStatus(TKrellOrderStatus status) {
  return IsOneOf(status, {Filled, Canceled, Rejected, Expired, PartiallyFilledCanceled,
                          bstPartiallyFilledExpired, OrderNotCreated, CanceledByAdmin});
}
bool IsPendingStatus(TKrellOrderStatus status) {
  return IsOneOf(status, {PendingCancel, PendingNew, PendingReplace, KrellCreated, BrokerSent, ClientCreated,
                          DelayFixGateway});
}
bool IsOpenStatus(TKrellOrderStatus status) {
  return IsOneOf(status, {New, PartiallyFilled, PendingNew, KrellCreated, BrokerSent, ClientCreated,
                          DelayFixGateway, ScheduledOrder});
}
// Only these results end a request in NewMessageResult; with others it goes on waiting.
bool IsRefusal(TOrderEventStatus result) {
  using enum TOrderEventStatus;
  const auto refusals = {NotConnectedServer, RejectedLumeranLegacy, RejectedKrell,
                         RejectedBroker,     RejectedMarket,        BlockedByRisk};
  return std::ranges::find(refusals, result) != refusals.end();
}

// ---- Making

TRoteamentoOrder::TRoteamentoOrder(const IOrderAccount& Account)
    : m_Account(Account),
      m_bRoundedPrices(Account.GetProtocolVersion() < 3),
      m_dtLastQueueEvent(Account.Clock()) {
  m_CancelingAssetID = m_Rec.AssetID = TAssetIdentifier::Empty();
  m_Rec.nBrokerID = Account.CorretoraID();
  m_Rec.strAccountID = Account.AccountID();
  m_Rec.nMessageID = TMessageID::None;
  m_Rec.nKestroID = TLocalOrderID::None;
  // An event id of -1 lies below those that servers give, so the first numbered report passes
  // IsOutdated.
  m_Rec.nEventID = m_Rec.nStrategyID = m_Rec.nTaskID = -1;
  m_Rec.curBrokerage = kNoBrokerage;
  m_Rec.Status = ClientCreated;
  m_Rec.ExecType = TKrellExecType{kNoReason};
  m_Rec.brrRejectReason = kNoReason;
  // The other constructors delegate to this one. Should one of them throw afterwards, the
  // destructor still runs, so the count stays balanced.
  ++RotOrderCount;
}

// Nothing is reported yet, so the tests in IsOutdated that guard a known state do not hold this
// first report back.
TRoteamentoOrder::TRoteamentoOrder(const IOrderAccount& Account, const KrellOrderRec& KrellOrder)
    : TRoteamentoOrder(Account) {
  UpdateOrder(KrellOrder);
}

TRoteamentoOrder::TRoteamentoOrder(const IOrderAccount& Account, const KrellNewOrderRec& Request,
                                   bool bOCOExit)
    : TRoteamentoOrder(Account) {
  m_nClockSent = HighResNowNs();
  m_CancelingAssetID = m_Rec.AssetID = Request.AssetID;
  m_Rec.strSubAccountID = Request.strSubAccountID;
  // The same id in three roles: m_nMessageID is what answers are matched with and moves on with
  // reports and requests, m_Rec holds that of the last report, and m_nCreationID stays, to tell a
  // refusal of the creation from that of a later request.
  m_nMessageID = m_nCreationID = m_Rec.nMessageID = Request.nMessageID;
  m_Rec.nKestroID = Request.nKestroID;
  m_Rec.dPrice = Request.dPrice;
  m_Rec.nQtd = m_Rec.nLeavesQtd = Request.nQtd;
  m_Rec.nMaxFloor = Request.nMaxFloor;
  m_Rec.Validade = Request.Validade;
  m_Rec.dtValidityDate = Request.dtValidityDate;
  m_Rec.TipoOrdem = Request.TipoOrdem;
  m_Rec.Side = Request.Side;
  m_Rec.TipoStop = Request.TipoStop;
  // The request has one stop price, which fills both fields of the record.
  m_Rec.sStopPrice = m_Rec.sStopLossPrice = Request.dStopPrice;
  m_Rec.sLossPrice = Request.dLossPrice;
  m_Rec.sStopGainPrice = Request.dStopGainPrice;
  m_Rec.sGainPrice = Request.dGainPrice;
  m_Rec.StopTriggeredSide = kNoReason;
  m_Rec.TradeStrategy = Request.TradeStrategy;
  m_Rec.nWalletID = Request.nWalletID;
  // The constructor delegated to took m_dtLastQueueEvent from the clock of the account, so the
  // three times are the same.
  m_Rec.dtCreationDate = m_Rec.dtLastUpdate = m_dtLastQueueEvent;
  m_strMessage = m_Rec.strMessage = TTranslator::Translate("RoteamentoOrderU", "Creation");
  m_otOCOType = bOCOExit ? TOCOType::ocoExit : TOCOType::ocoNone;
  if (!bOCOExit) m_ClockUndecided = m_ClockLastStatus;  // the server sends those itself
  // From -1 to 5. Another value is reported and not taken over, but the order is made all the
  // same.
  if (Request.nHedgeID >= -1 && Request.nHedgeID <= 5) {
    m_Rec.nHedgeID = Request.nHedgeID;
  } else {
    TExceptionObject::SilentException(
        this,
        RecordText("TRoteamentoOrder.Create2 Garbage HedgeID=", Request.nHedgeID, " AccountID=", Conta(),
                   " ClOrdID= KestroID=", KestroID(), " nMessageID=", m_nMessageID,
                   " Brokerage=", m_Rec.curBrokerage),
        TExceptionReportKind{4});
  }
}

TRoteamentoOrder::~TRoteamentoOrder() { --RotOrderCount; }

// ---- Reports

bool TRoteamentoOrder::IsOutdated(const KrellOrderRec& KrellOrder) const {
  // Negative when the report is later than what is known here, positive when it is older.
  const int age = CompareDateTimeMs(LastUpdate(), KrellOrder.dtLastUpdate);
  // Either a higher event id or a later time is enough: with 7 known, event 8 counts even when its
  // time is older.
  if (KrellOrder.nEventID > LastEventID() || age < 0) return false;
  const bool areNumbered = KrellOrder.nEventID > 0 && LastEventID() > 0;
  // With 7 known, event 5 of the same millisecond is outdated, as both are numbered. An event 0 of
  // that millisecond is not decided here but by what it says.
  if (KrellOrder.nEventID < LastEventID() && (age > 0 || areNumbered)) return true;
  // Not all servers number events. What was over stays so, and trades vanish only when they are taken back.
  const bool isReopened = IsClosed() && m_Status != OrderNotCreated && KrellOrder.dtCloseDate == 0;
  // In the same millisecond fewer trades are believed if the report takes one back; from an older
  // report they are not.
  const bool hasLess = KrellOrder.nCumQtd < TradedQtd() && (age > 0 || !IsTakenBack(KrellOrder.ExecType));
  return m_bReported && (isReopened || hasLess);
}

// The time is compared first, as it is cheaper than summing up the report.
bool TRoteamentoOrder::IsAsReported(const KrellOrderRec& KrellOrder) const {
  return m_bReported && CompareDateTimeMs(KrellOrder.dtLastUpdate, LastUpdate()) == 0 &&
         OrderChecksum(KrellOrder, m_bRoundedPrices) == m_nChecksum &&
         KrellOrder.strSubAccountID == SubConta();
}

bool TRoteamentoOrder::IsNews(const KrellOrderRec& KrellOrder) const {
  // Hosts know how it has ended, though the server had not said so.
  if (IsClosed() && !m_bReported) return KrellOrder.Status != m_Status || KrellOrder.nCumQtd != TradedQtd();
  // While a request waits, even a repeated report matters, because UpdateOrder ends the waiting.
  if (!m_bReported || m_bRequestPending) return true;
  return !IsOutdated(KrellOrder) && !IsAsReported(KrellOrder);
}

// The order of steps matters: gaps are filled from m_Rec, m_Rec is swapped, and then request,
// status, checksum and preview follow from the new record. SetNamed comes before the test of age,
// since an outdated report also shows that the server knows the order.
void TRoteamentoOrder::UpdateOrder(const KrellOrderRec& KrellOrder) {
  SetNamed();
  // Positions count what has come since: nothing, when the report is an old one.
  m_nPrevTradedQtd = TradedQtd();
  m_bNewTrade = false;
  if (IsOutdated(KrellOrder)) {
    // The first few discards go to the normal log, later ones only to the optional one, so that a
    // server repeating itself does not flood it.
    const bool isLogged = m_nLogCount++ < 3;
    if (!isLogged && !g_bLogRotOptional) return;
    const std::string text = RecordText(
        "TRoteamentoOrder.UpdateOrder: DISCARDED - Event id not in sequence: Received=", KrellOrder.nEventID,
        " LastEventID=", LastEventID(), " MessageID=", KrellOrder.nMessageID,
        " KrellOrder.dtLastUpdate=", DateToLogString(KrellOrder.dtLastUpdate),
        " dtLastUpdate=", DateToLogString(LastUpdate()));
    isLogged ? LogRoteamento(text) : LogRotOptional(text);
    return;
  }

  KrellOrderRec next = KrellOrder;
  // Beyond 10,000 in money either way the brokerage is taken for garbage and set to zero below.
  const bool isBrokerageWrong =
      next.curBrokerage > kMostBrokerage || next.curBrokerage.raw < -kMostBrokerage.raw;
  if ((HedgeID() == 0 && next.nHedgeID > 5) || next.nHedgeID < -1 || isBrokerageWrong) {
    const bool isNew = ClOrdID().empty() && KestroID() == TLocalOrderID::None;
    TExceptionObject::SilentException(
        this,
        RecordText("TRoteamentoOrder.", isNew ? "Create" : "UpdateOrder", " Garbage HedgeID=", next.nHedgeID,
                   " BrokerID=", next.nBrokerID, " AccountID=", Conta(), " ClOrdID=", next.strClOrdID,
                   " KestroID=", next.nKestroID, " Brokerage=", next.curBrokerage),
        TExceptionReportKind{4});
    next.nHedgeID = 0;
    if (isBrokerageWrong) next.curBrokerage = {};
  }
  // What a report leaves out stays. Hosts know the order by its local id.
  if (IdValue(next.nKestroID) <= 0) next.nKestroID = m_Rec.nKestroID;
  if (next.strClOrdID.empty()) next.strClOrdID = m_Rec.strClOrdID;
  // Nor do all servers know that an order closes a position.
  if (!IsClosingType(next.octClosing)) next.octClosing = m_Rec.octClosing;
  if (next.nStrategyID == kKeepStrategy) next.nStrategyID = m_Rec.nStrategyID;
  // Broker and account stay those of the owner, whatever the report says.
  next.nBrokerID = m_Rec.nBrokerID;
  next.strAccountID = m_Rec.strAccountID;
  next.lstReplaced = {};
  // These belong to the request.
  next.dtSchedule = 0;
  next.strDeskID.clear();
  next.strMEMO.clear();
  next.nCallID = 0;

  const TTradedAsset* const asset = FindTradedAsset(AssetID());
  // A tenth of a price step, so that noise in a double is no change of price. A step of 0.01 gives
  // 0.001, the same as without a known asset.
  const double tolerance = asset ? asset->MinPriceIncrement() / 10 : 0.001;
  // An order keeps its place in the queue at the same price and with no more quantity: 500 to 300
  // keeps it, 300 to 500 does not. This has to be asked before the swap, while Qtd and Price still
  // give the old values.
  const bool keepsQueue = Qtd() >= next.nQtd && std::fabs(Price() - next.dPrice) <= tolerance;
  m_nMostTradedQtd = IsTakenBack(next.ExecType) ? 0 : MostTradedQtd();
  // From here on the accessors answer from the new report, and the old one is in last.
  const KrellOrderRec last = std::exchange(m_Rec, std::move(next));
  m_nPrevTradedQtd = last.nCumQtd;
  m_bNewTrade = m_nPrevTradedQtd < TradedQtd();
  m_bReported = true;
  m_bRequestPending = false;
  // That a change was made says nothing of the cancellation behind it.
  const bool isBeforeCancel = m_nChangingQtd == 0 && ExecType() == TKrellExecType::Replace;
  if (!isBeforeCancel && IsDecided()) m_ClockUndecided = platform::kNever;
  m_nMessageID = m_Rec.nMessageID;
  m_strMessage = m_Rec.strMessage;
  m_strRefusal.clear();
  m_MessageResult = TOrderEventStatus::Unknown;
  if (EndsChange(ExecType())) {
    m_dChangingPrice = m_dChangingStopPrice = -1;
    if (!isBeforeCancel) m_nChangingQtd = -1;
  }
  // By StatusBy rather than straight from the record: a report may repeat a pending status whose
  // request has been refused already.
  SetStatus(StatusBy(m_Rec));
  RefreshChecksum();

  // A new quantity splits the preview anew; mere fills only take off what was traded since
  // m_nPrevTradedQtd.
  if (last.nQtd != Qtd() || m_nPrevTradedQtd != TradedQtd()) UpdatePreviewOrdersOCO(last.nQtd != Qtd());
  if (IsOrderActive() && !keepsQueue) {
    m_dtLastQueueEvent = LastUpdate();
    m_bQueueChanged = true;
    if (g_bLogRotOptional) {
      LogRotOptional(RecordText("TRoteamentoOrder.UpdateOrder: QueueChanged : ClOrdID=", ClOrdID(),
                                " LastQueueEvent=", DateToLogString(m_dtLastQueueEvent),
                                " LastQtd=", last.nQtd, " KrellQtd=", Qtd(), " LastPrice=", last.dPrice,
                                " KrellPrice=", Price(), " LastEventID=", LastEventID()));
    }
  }
  const auto isTrade = [](const KrellTradeRec& trade) { return trade.TradeType == TExecutionType::extTrade; };
  // Trades in the list of an order that is plainly Canceled, not PartiallyFilledCanceled, are
  // reported as a statistic and change nothing in the order.
  if (m_Rec.Status == Canceled && std::ranges::any_of(m_Rec.lstTrade, isTrade)) {
    SendStatistic(TStatisticType::stWarnToDeveloper, "Ordem cancelada com trades na lista", ClOrdID(),
                  Conta());
  }
}

// A change or a cancellation has an answer of its own: before it may come fills, and the exchange's word on
// the order itself. Not all servers name the request.
bool TRoteamentoOrder::IsDecided() const {
  // With request 41 waiting, a fill decides nothing, nor does a Replace that names 40. A Replace
  // that names 41, or no message at all, does. New is ruled out, as it speaks of the order itself.
  // Without a request, a status that is not pending is enough.
  if (IsPendingStatus(m_Rec.Status)) return false;
  if (m_nRequestID == TMessageID::None) return true;
  return EndsChange(ExecType()) && ExecType() != TKrellExecType::New &&
         (IdValue(m_Rec.nMessageID) <= 0 || m_Rec.nMessageID == m_nRequestID);
}

void TRoteamentoOrder::SetStatus(TKrellOrderStatus NewStatus) {
  const platform::BootTime now = platform::BootClock::now();
  // The clock starts anew even when the status stays the same, so the time counts from the last
  // call. BeginRequest takes its starting time from here.
  const int64_t elapsed = (now - std::exchange(m_ClockLastStatus, now)).count();
  const TKrellOrderStatus last = std::exchange(m_Status, NewStatus);
  const std::string_view owner = StatusOwnerText(last);
  if (last == NewStatus || owner == "Broker" || elapsed <= kSlowStatus) return;
  LogServerDelay(
      RecordText("TRoteamentoOrder.SetStatus : (", KrellOrderStatusToString(last), ") ", owner, " to ",
                 StatusOwnerText(NewStatus), " (", KrellOrderStatusToString(NewStatus),
                 ") Time=", Format("%.2n", static_cast<double>(elapsed) / 1e9), " : Broker=", Corretora(),
                 " Account=", Conta(), " SubAcc=", SubConta(), " AssetID=", AssetID().ToString(),
                 " KestroID=", KestroID(), " ClOrdID=", ClOrdID()),
      elapsed);
}

// An order that no report backs counts as 0 and so adds nothing to the sum of its list.
void TRoteamentoOrder::RefreshChecksum() {
  m_nChecksum = m_bReported ? OrderChecksum(m_Rec, m_bRoundedPrices) : 0;
}

// The way prices are rounded goes into the sum, so it has to be worked out again.
void TRoteamentoOrder::UpdateProtocolVersion(uint8_t nProtocolVersion) {
  m_bRoundedPrices = nProtocolVersion < 3;
  RefreshChecksum();
}

// ---- Requests

bool TRoteamentoOrder::CanBeChanged() const { return CanBeCancelled() && m_Status != ScheduledOrder; }
// Needs the id of the server. ClientCreated, which BeginRequest sets, is not in the list, so no
// second request is offered while one waits. CanBeChanged rules out scheduled orders as well.
bool TRoteamentoOrder::CanBeCancelled() const {
  return !ClOrdID().empty() && !IsClosed() &&
         IsOneOf(m_Status, {New, PartiallyFilled, PendingNew, ScheduledOrder});
}

// Refuses while another request waits and then leaves the order untouched; callers set their own
// values only after a true.
bool TRoteamentoOrder::BeginRequest(TMessageID nMessageID, std::string strMessage) {
  if (m_bRequestPending) return false;
  m_bRequestPending = true;
  // A report replaces m_nMessageID, while m_nRequestID goes on naming this request for IsDecided
  // and EndRequest.
  m_nMessageID = m_nRequestID = nMessageID;
  m_strMessage = std::move(strMessage);
  m_strRefusal.clear();
  // If the last report still says PendingCancel although that was refused, forgetting the refusal
  // would make StatusBy show the order as pending again.
  if (!IsPendingRequest(m_Rec.Status)) m_RefusedID.reset();  // else it explains that status
  m_bNewTrade = false;
  m_nPrevTradedQtd = TradedQtd();
  SetStatus(ClientCreated);
  // Only after SetStatus, which has just set m_ClockLastStatus to now.
  m_ClockUndecided = m_ClockLastStatus;
  return true;
}

bool TRoteamentoOrder::AddCancel(TMessageID nMessageID) {
  if (!BeginRequest(nMessageID, RoutingText("CancelCreation"))) return false;
  // A quantity of 0 marks a cancellation, -1 that no change is under way.
  m_nChangingQtd = 0;
  return true;
}

bool TRoteamentoOrder::AddOrderChange(TMessageID nMessageID, int64_t nNewQtd, double dNewPrice,
                                      double dNewStopPrice) {
  if (!BeginRequest(nMessageID, TTranslator::Translate("RoteamentoOrderU", "ModifyCreation"))) return false;
  m_dChangingPrice = dNewPrice;
  m_dChangingStopPrice = dNewStopPrice;
  m_nChangingQtd = nNewQtd;
  return true;
}

void TRoteamentoOrder::NewMessageResult(const KrellMessageResultRec& MessageResult) {
  // An answer to a message brings no trade, so these must not repeat the trade of the last report.
  m_nPrevTradedQtd = TradedQtd();
  m_bNewTrade = false;
  // Answers to messages that a later report or request has overtaken are ignored.
  if (MessageResult.nMessageID != m_nMessageID) return;
  m_strMessage = MessageResult.strMessage;
  m_MessageResult = MessageResult.ResultCode;
  // Anything else leaves its text and result code, and the request goes on waiting.
  if (!IsRefusal(m_MessageResult)) return;

  if (m_bRequestPending) {
    // The order is in the market as before; only the user has to know.
    ForgetRequest();
    // ForgetRequest has gone back to the last report; this adds why the request failed and ends
    // the waiting by its id.
    EndRequest(MessageResult.nMessageID, MessageResult.strMessage);
  } else if (m_nCreationID != TMessageID::None && m_nMessageID == m_nCreationID &&
             !IsClosedStatus(m_Status) && !IsActiveStatus(m_Status)) {
    // Some reports may have come of its way, but it has not arrived.
    const TKrellOrderStatus last = m_Status;
    // Both statuses are set, so that StatusBy cannot bring back the former one. Here the creation
    // itself was refused, and since no report will close the order, its close date comes from the
    // clock of the account.
    SetStatus(m_Rec.Status = OrderNotCreated);
    m_Rec.strMessage = m_strMessage;
    m_Rec.dtCloseDate = m_Account.Clock();
    if (g_bLogRotOptional) {
      LogRotOptional(RecordText(
          "TRoteamentoOrder.NewMessageResult: Cant Undo ClOrdID=", ClOrdID(), " nKestroID=", KestroID(),
          " MessageID=", m_nMessageID, " LastStatus=", KrellOrderStatusToString(last),
          " Status=", KrellOrderStatusToString(m_Status), " LastEventID=", LastEventID(),
          " LastUpdate=", DateToLogString(LastUpdate()), " CloseDate=", DateToLogString(CloseDate())));
    }
  } else {
    // A report has already ended the waiting, but may have left the order in PendingCancel or
    // PendingReplace; EndRequest leads it out of that.
    EndRequest(MessageResult.nMessageID, MessageResult.strMessage);
  }
}

// Goes back to what the last report says. m_nRequestID stays, so that EndRequest can still match a
// refusal with it.
void TRoteamentoOrder::ForgetRequest() {
  m_nPrevTradedQtd = TradedQtd();  // this change brings no trade
  m_bRequestPending = false;
  m_ClockUndecided = platform::kNever;
  m_dChangingPrice = m_dChangingStopPrice = -1;
  m_nChangingQtd = -1;
  m_strMessage = m_Rec.strMessage;
  m_nMessageID = m_Rec.nMessageID;
  m_MessageResult = TOrderEventStatus::Unknown;
  SetStatus(StatusBy(m_Rec));
}

void TRoteamentoOrder::EndRequest(TMessageID nMessageID, std::string strText) {
  // StatusBy compares with the message id in m_Rec. While that record is pending, its own id has
  // to be kept, even if the refusal names another.
  m_RefusedID = IsPendingRequest(m_Rec.Status) ? m_Rec.nMessageID : nMessageID;
  // A refusal of an earlier request must not end the waiting for the newest one.
  if (nMessageID == m_nRequestID) {
    m_nChangingQtd = -1;
    m_ClockUndecided = platform::kNever;
  }
  SetRefusal(std::move(strText));
  // While a newer request waits, the order keeps showing ClientCreated.
  if (!m_bRequestPending) SetStatus(StatusBy(m_Rec));
}

TKrellOrderStatus TRoteamentoOrder::StatusBy(const KrellOrderRec& KrellOrder) const {
  // An empty m_RefusedID equals no id, so without a refusal the reported status stands. A refused
  // PendingCancel turns into New with 0 traded and into PartiallyFilled with 100.
  if (!IsPendingRequest(KrellOrder.Status) || m_RefusedID != KrellOrder.nMessageID) return KrellOrder.Status;
  return KrellOrder.nCumQtd > 0 ? PartiallyFilled : New;
}

bool TRoteamentoOrder::IsRefused() const {
  return (m_Status == OrderNotCreated || m_Status == Rejected) && IsClosed() && TradedQtd() == 0;
}

// Of all orders that hosts can send only those that close a position are valid until they are cancelled.
bool TRoteamentoOrder::IsClosing() const {
  return IsClosingType(Closing()) ||
         (Origin() == kOrderFromHost && Validade() == TOrderValidity::GoodTillCancel);
}

void TRoteamentoOrder::SetNamed() {
  m_ClockNamed = platform::BootClock::now();
  m_bMissing = false;
}

void TRoteamentoOrder::SetMissing() { m_bMissing = true; }

// With event -1 and time 0, a report with a real date is later than what is known and passes
// IsOutdated, even if it is older than the last one.
void TRoteamentoOrder::Distrust() {
  m_Rec.nEventID = -1;
  m_Rec.dtLastUpdate = 0;
}

void TRoteamentoOrder::SetUnlisted() {
  m_bReported = false;
  RefreshChecksum();
}

// Nobody tells of it any more. Should the server do so all the same, it is right.
void TRoteamentoOrder::SetExpired(TDateTime dtClose) {
  ForgetRequest();
  // The record gets the status too, so that StatusBy agrees with it later on.
  SetStatus(m_Rec.Status = TradedQtd() > 0 ? bstPartiallyFilledExpired : Expired);
  m_Rec.nLeavesQtd = 0;
  m_Rec.dtCloseDate = dtClose;
  // Clearing m_bReported also switches off the test in IsOutdated that keeps closed orders closed,
  // so a later report can reopen this one.
  SetUnlisted();
}

// IsOutdated exempts this status from the rule that closed orders stay closed, so a report may
// still bring the order to life. It is closed as of its creation date.
void TRoteamentoOrder::SetNotCreated() {
  SetStatus(m_Rec.Status = OrderNotCreated);
  m_MessageResult = TOrderEventStatus::Unknown;
  m_Rec.ExecType = TKrellExecType{kNoReason};
  m_strMessage = m_Rec.strMessage = TTranslator::Translate("RoteamentoOrderU", "OrderNotCreated");
  m_Rec.dtCloseDate = Date();
}

// ---- Money

double TRoteamentoOrder::CalcOrderValue(double dPrice, int64_t nQtd) const {
  const auto quantity = static_cast<double>(nQtd);
  const TTradedAsset* const asset = FindTradedAsset(AssetID());
  // For an unknown asset the defaults of its exchange serve, and without the manager plain price
  // times quantity.
  if (!asset) {
    const TExchangeManager* const exchanges = g_ExchangeManager;
    if (!exchanges) return dPrice * quantity;
    return dPrice * (quantity * exchanges->GetDefaultQtdIncrement(AssetID())) *
           exchanges->GetDefaultContractMultiplier(AssetID());
  }
  // These are quoted as a rate, which has to become a price for the given maturity before it can
  // be multiplied.
  if (IsDI1Ticker(AssetID().strTicker))
    dPrice = DI1RateToPrice(asset->Bolsa(), dPrice, asset->Info().dtMaturity);
  const double units = quantity * asset->QtdRotIncrement();
  // A price of 10 for 200 units with a multiplier of 5 gives 10,000, unless the asset has a
  // contract formula of its own.
  return asset->IsContractBased() ? CalcOrderFinancialValue(asset, units, dPrice)
                                  : dPrice * units * asset->ContractMultiplier();
}

Currency TRoteamentoOrder::CalculateBrokerage(bool bLog) const {
  if (TradedQtd() <= 0) return {};
  const TBrokerageTables& tables = m_Account.Brokerage();
  const uint8_t exchange = AssetID().nBolsa;
  const TTradedAsset* const asset = FindTradedAsset(AssetID());
  const auto withTax = [](double brokerage, double tax) {
    // Rounded before the tax and once more after it, so the tax is taken from the amount as it is
    // charged. A brokerage of 10 with 5 percent gives 10.50.
    const Currency rounded = Currency::FromDouble(brokerage);
    return Currency::FromDouble(rounded.ToDouble() + rounded.ToDouble() * tax / 100);
  };
  const auto log = [&](Currency brokerage, const auto& desc) {
    if (bLog)
      LogRoteamento(
          RecordText("TRoteamentoOrder.CalculateBrokerage : Brokerage=", brokerage, " ", desc.ToString()));
    return brokerage;
  };
  const auto byValue = [&](const TBrokerageTable& table, TTipoAtivo kind, double rate = 1) {
    const TBrokerageDesc* const desc = table.Find(kind);
    if (!desc) return Currency{};
    // A fixed fee plus a percentage of the traded value, both converted by the rate. A fee of 5
    // and 0.1 percent of 20,000 make 25, and with 5 percent tax 26.25. Without an entry for the
    // kind nothing is due.
    const double traded = TotalTradedValue() * rate;
    return log(withTax(desc->curOrder.ToDouble() * rate + traded * desc->sPercentage / 100, desc->sISSTax),
               *desc);
  };
  const auto oneOf = [](TTipoAtivo kind, std::initializer_list<TTipoAtivo> kinds) {
    // Other kinds are looked up as Unknown instead of under an entry that is not meant for this
    // exchange.
    return std::ranges::find(kinds, kind) != kinds.end() ? kind : TTipoAtivo::Unknown;
  };

  using enum TTipoAtivo;
  const TTipoAtivo kind = asset ? asset->Info().atAtivoType : Unknown;
  if (IsOriginally(exchange, 'B'))
    return byValue(tables.m_lstBrokerageBovespa, oneOf(kind, {Ativo, Opcao, Fracionario}));
  if (IsCryptoExchange(exchange)) {
    const TTipoAtivo crypto = !asset                    ? kind
                              : asset->IsRerizeSpot()   ? Ativo
                              : asset->IsRerizeFuture() ? Futuros
                              : asset->IsRerizeOption() ? Opcao
                                                        : kind;
    // From the currency of the account to the one set for routing; 1 when the asset is unknown.
    const double rate = asset ? GetTradedRate(CurrencyIdToCode(m_Account.CurrencyID()),
                                              CurrencyIdToCode(g_RoutingSettings.nCurrency), exchange)
                                    .dRate
                              : 1;
    return byValue(tables.m_lstBrokerageRerize, oneOf(crypto, {Ativo, Opcao, Futuros}), rate);
  }
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (IsOriginally(exchange, 'F') || (exchanges && exchanges->BMFSynthetic(exchange))) {
    Currency brokerage;
    // Here the fee goes by contract: 10 contracts at 0.50 and 1 for the order make 6 before tax.
    // When several entries match, the last one counts.
    for (const TBrokeragePrefixDesc& desc : tables.m_lstBrokerageBMF.Values()) {
      if (AssetID().strTicker.find(desc.strPrefix) == std::string::npos) continue;
      const double contracts = static_cast<double>(TradedQtd()) * desc.curContract.ToDouble();
      brokerage = log(withTax(desc.curOrder.ToDouble() + contracts, desc.sISSTax), desc);
    }
    return brokerage;
  }
  const TBrokerageTable* const table = tables.m_dctBrokerageTallowmere.Find(AssetID().GetBrokerageExchange());
  return table ? byValue(*table, Ativo) : Currency{};
}

Currency TRoteamentoOrder::Brokerage() const {
  // Without logging, since this is also called just to show the order, as in ToString.
  if (!IsServerBrokerage()) return CalculateBrokerage(false);
  const TTradedAsset* const asset = AssetID().IsCryptoExchange() ? FindTradedAsset(AssetID()) : nullptr;
  // The amount of the server is taken as it is, except for these assets, where it is converted
  // from the currency of the asset to the one set for routing.
  if (!asset || !asset->IsRerize()) return m_Rec.curBrokerage;
  const TConversionRate rate =
      GetTradedRate(asset->CurrencyAsset(), CurrencyIdToCode(g_RoutingSettings.nCurrency), AssetID().nBolsa);
  return Currency::FromDouble(m_Rec.curBrokerage.ToDouble() * rate.dRate);
}

bool TRoteamentoOrder::IsFinancial() const {
  // The flag counts on crypto exchanges alone.
  return m_Rec.bIsFinancial && IsCryptoExchange(AssetID().nBolsa);
}

bool TRoteamentoOrder::IsEncilhado() const {
  return VellundSource() == TVellundSourceType::cstContra && !IsClosedStatus(m_Status) &&
         !IsPendingStatus(m_Status);
}

// ---- Of its account

TBrokerID TRoteamentoOrder::Corretora() const { return m_Rec.nBrokerID; }
int32_t TRoteamentoOrder::Agent() const { return m_Account.AgentID(); }
const std::string& TRoteamentoOrder::Conta() const { return m_Rec.strAccountID; }
const std::string& TRoteamentoOrder::Titular() const { return m_Account.NomeTitular(); }
std::string TRoteamentoOrder::SubTitular() const { return m_Account.GetSubTitular(SubConta()); }
TUserType TRoteamentoOrder::UserType() const { return m_Account.UserType(); }
bool TRoteamentoOrder::CanEditStopPrice() const { return m_Account.CanEditStopPrice(AssetID().nBolsa); }
bool TRoteamentoOrder::BrokerIsTest() const { return m_Account.BrokerIsTest(); }

TAccountDescription TRoteamentoOrder::AccDesc() const {
  TAccountDescription desc = TAccountDescription::Create(Corretora(), Conta(), SubConta(), WalletID());
  desc.ftFeedID = m_Account.FeedID();
  desc.strTitular = Titular();
  desc.strSubTitular = SubTitular();
  desc.bCorretoraIsTest = BrokerIsTest();
  desc.utUserType = UserType();
  desc.pcCurrency = m_Account.CurrencyID();
  return desc;
}

// ---- Texts and copies

const std::string& TRoteamentoOrder::TextMessage() const {
  // A custom text goes before a refusal, and that before the message of the last report or
  // request.
  if (!m_strCustomMessage.empty()) return m_strCustomMessage;
  return m_strRefusal.empty() ? m_strMessage : m_strRefusal;
}

void TRoteamentoOrder::SetCustomMessage(std::string strTitle, std::string strMessage) {
  m_strCustomErrorTitle = std::move(strTitle);
  m_strCustomMessage = std::move(strMessage);
}

TDateTime TRoteamentoOrder::GetLastTradeTime() const {
  // Takes the last trade of the list, not the latest by date; 0 when there is none.
  return ExecutionList().empty() ? 0 : ExecutionList().back().dtDate;
}

// The last report as it looks with a request under way: the record may say New while the copy says
// ClientCreated.
KrellOrderRec TRoteamentoOrder::GetKrellOrderRec() const {
  KrellOrderRec rec = m_Rec;
  rec.Status = m_Status;
  rec.strMessage = m_strMessage;
  rec.nMessageID = m_nMessageID;
  return rec;
}

// The name of the holder is passed in, since the record has none. Designated initializers must
// follow the order of the fields in TOrderValues.
TOrderValues ValuesOf(const KrellOrderRec& order, const std::string& strTitular) {
  return {.AssetID = order.AssetID,
          .nCorretora = order.nBrokerID,
          .strConta = order.strAccountID,
          .strSubConta = order.strSubAccountID,
          .strTitular = strTitular,
          .nKestroID = order.nKestroID,
          .strClOrdID = order.strClOrdID,
          .nQtd = order.nQtd,
          .nTradedQtd = order.nCumQtd,
          .nLeavesQtd = order.nLeavesQtd,
          .Side = order.Side,
          .TipoOrdem = order.TipoOrdem,
          .Status = order.Status,
          .Validade = order.Validade,
          .dPrice = order.dPrice,
          .dStopPrice = order.sStopPrice,
          .dAvgPrice = order.sAvgPrice,
          .dtCreationDate = order.dtCreationDate,
          .dtLastUpdate = order.dtLastUpdate,
          .dtCloseDate = order.dtCloseDate,
          .dtValidityDate = order.dtValidityDate,
          .strTextMessage = order.strMessage};
}

// A copy with the status and text that the user sees, which may differ from those of the last
// report.
TOrderValues TRoteamentoOrder::Values() const {
  TOrderValues values = ValuesOf(m_Rec, Titular());
  values.nCorretora = Corretora();
  values.strConta = Conta();
  values.Status = m_Status;
  values.strTextMessage = TextMessage();
  return values;
}

// Asks for the brokerage, which may have to be worked out from the tables; ToStringShort does
// without it and without prices and quantities.
std::string TRoteamentoOrder::ToString() const {
  return RecordText(
      "Corretora=", Corretora(), " Conta=", Conta(), " SubConta=", SubConta(), " nWalletID=", WalletID(),
      " AssetID=", AssetID().ToString(), " ClOrdID=", ClOrdID(), " MessageID=", m_nMessageID,
      " KestroID=", KestroID(), " TaskID=", TaskID(), " StrategyID=", StrategyID(),
      " LastEventID=", LastEventID(), " Status=", KrellOrderStatusToString(m_Status),
      " Tipo=", KrellOrderTypeToString(TipoOrdem()), " Lado=", KrellOrderSideToString(Side()),
      " TipoStop=", GetStopTypeText(TipoStop()), " Price=", Format("%.4n", Price()),
      " StopPrice=", StopPrice(), " Qtd=", Qtd(), " TradedQtd=", TradedQtd(), " MaxFloor=", MaxFloor(),
      " Brokerage=", Format("%.2n", Brokerage().ToDouble()), " Validade=", GetValidityText(Validade()),
      " DataValidade=", FormatDateTime(GetFormatSettings().ShortDateFormat, ValidityDate()),
      " Origin=", OrderSourceTypeToString(Origin()), " ExecType=", GetOrderStatusText(ExecType()),
      " VellundSource=", VellundSourceTypeToString(VellundSource()));
}

std::string TRoteamentoOrder::ToStringShort() const {
  return RecordText(
      "Corretora=", Corretora(), " Conta=", Conta(), " SubConta=", SubConta(), " nWalletID=", WalletID(),
      " ClOrdID=", ClOrdID(), " KestroID=", KestroID(), " Status=", KrellOrderStatusToString(m_Status),
      " Tipo=", KrellOrderTypeToString(TipoOrdem()), " Lado=", KrellOrderSideToString(Side()),
      " Origin=", OrderSourceTypeToString(Origin()), " ExecType=", GetOrderStatusText(ExecType()),
      " VellundSource=", VellundSourceTypeToString(VellundSource()));
}

}  // namespace kestro
