// What the server tells of orders: reports with their trades, answers to requests, and the ends of histories.
#include <algorithm>

#include "core/CompressionU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/AccountRecords.h"
#include "records/OrderDates.h"
#include "records/RecordText.h"
#include "routing/client/DamagedLists.h"
#include "routing/client/KrellProtocolDecoderU.h"
#include "routing/client/KrellRequestsU.h"

namespace kestro {
namespace {

using krell::Ansi;
using krell::LongAnsi;
using krell::LongBytes;
using krell::Unused;
using krell::Widened;

constexpr size_t kLargestBlock = 4096;  // of inflated data

std::string TriggerSideText(const KrellOrderRec& order) {
  return order.StopTriggeredSide == 0   ? " DornvaleTriggerSide=LOSS"
         : order.StopTriggeredSide == 1 ? " DornvaleTriggerSide=GAIN"
                                        : "";
}

// Closed orders first, each kind by its last update.
void SortOrders(std::vector<KrellOrderRec>& orders) {
  struct TKey {
    bool bOpen;
    int64_t nUpdated;
    size_t nIndex;
    auto operator<=>(const TKey&) const = default;
  };
  std::vector<TKey> keys;
  keys.reserve(orders.size());
  for (const KrellOrderRec& order : orders) {
    keys.push_back({order.dtCloseDate == 0, DateTimeToMs(order.dtLastUpdate), keys.size()});
  }
  std::ranges::sort(keys);
  std::vector<KrellOrderRec> sorted;
  sorted.reserve(orders.size());
  for (const TKey& key : keys) sorted.push_back(std::move(orders[key.nIndex]));
  orders = std::move(sorted);
}

std::optional<KrellTradeRec> DecodeTrade(TKrellFields& fields) {
  KrellTradeRec trade;
  if (!fields.Read(trade.dtDate, trade.nQtd, trade.dPrice, trade.TradeType, trade.strExecID))
    return std::nullopt;
  return trade;
}

}  // namespace

// Orders

KrellOrderRec TKrellProtocolDecoder::DecodeOrder(TKrellFields& fields, uint8_t nProtocolVersion,
                                                 TOrderFlags& flags) {
  KrellOrderRec order;
  fields.Read(Ansi{order.AssetID.strTicker}, order.AssetID.nBolsa, Ansi{order.strClOrdID},
              Ansi{order.strOrderID}, Ansi{order.strSecondaryOrderID});
  if (nProtocolVersion < kPricesAsDoubles) {
    order.dPrice = static_cast<double>(fields.Take<int64_t>()) / 10'000;
  } else {
    fields.Read(order.dPrice);
  }
  fields.Read(order.nQtd, order.Validade, order.dtValidityDate, order.TipoOrdem, order.Side, order.Status,
              order.sAvgPrice, order.nCumQtd, order.nLeavesQtd, order.dtCreationDate, order.dtLastUpdate,
              order.dtCloseDate, order.TipoStop, order.sStopPrice, order.sStopLossPrice, order.sLossPrice,
              order.sStopGainPrice, order.sGainPrice, order.StopTriggeredSide, order.TradeStrategy,
              LongAnsi{order.strSubAccountID}, LongAnsi{order.strMessage}, order.nMaxFloor);
  order.nTaskID = -1;
  if (nProtocolVersion >= 2) fields.Read(order.nTaskID);
  if (!fields.Read(order.ExecType, flags.bHasTrade, flags.bRecHistory)) return order;

  order.nKestroID = TLocalOrderID::None;
  order.curBrokerage = {-10'000};
  order.nMessageID = TMessageID::None;
  order.brrRejectReason = 200;
  order.nEventID = -1;
  order.nStrategyID = -2;
  order.octClosing = TKrellClosingType::Unknown;
  order.nCallID = -1;
  int64_t unused = 0;
  fields.ReadIfThere(order.nKestroID, order.curBrokerage, order.nMessageID, unused, unused, order.ostOrigin,
                     order.bIsFinancial, Widened{order.nWalletID}, order.dtSchedule, order.brrRejectReason,
                     order.nEventID, order.nStrategyID, order.nHedgeID);
  fields.SkipIfThere(9);
  fields.ReadIfThere(Ansi{order.strOperatorID}, Ansi{order.strDeskID}, Ansi{order.strMEMO}, order.octClosing,
                     order.nCallID, Ansi{order.strCrossID}, Ansi{order.strSenderName},
                     order.cstVellundSource);
  order.AssetID = FromServerAsset(order.AssetID);
  if (order.IsCorrupt()) LogError("TKrellProtocolDecoder.DecodeOrder [SANITYCHECK] " + order.ToString());
  return order;
}

bool TKrellProtocolDecoder::IsToday(const KrellOrderRec& order) const {
  return order.dtCloseDate == 0 || SameWholeDay(order.dtCloseDate, m_Session.ServerNow());
}

void TKrellProtocolDecoder::ProcessOrder(TBroker& broker, TKrellFields& fields) {
  const auto strAccount = fields.Take<std::string>();
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (!account) {
    // Whose order it was nobody knows.
    for (auto& [id, each] : broker.dctAccounts) each.bOrderUnread |= fields.Failed();
    return;
  }
  TOrderFlags flags;
  KrellOrderRec order = DecodeOrder(fields, m_dctReportVersions[broker.nBrokerID], flags);
  if (fields.Failed()) {
    account->bOrderUnread = true;
    return;
  }
  order.nBrokerID = broker.nBrokerID;
  order.strAccountID = strAccount;

  TDateTime& start = account->dtStartOrderHistory;
  TDateTime& end = account->dtEndOrderHistory;
  if (flags.bRecHistory && start == 0 && end == 0) {
    m_Histories.GetOrderHistoryDates(broker.nBrokerID, strAccount, start, end);
  }
  const bool isOutside = order.dtLastUpdate < start || order.dtLastUpdate > end;
  if (flags.bRecHistory && order.dtCloseDate != 0 && start != 0 && end != 0 && isOutside) {
    ++InvalidOrderCount;
    LogError(RecordText("Should not received this order | BrokerID=", order.nBrokerID, " Conta=", strAccount,
                        " dtLastUpdate=", DateTimeToStr(order.dtLastUpdate),
                        " dtStart=", DateTimeToStr(start), " dtEnd=", DateTimeToStr(end)));
  }
  LogOrder(order, flags);
  m_Histories.OrderHistoryPacketReceived();

  // One whose trades have not come yet goes on without them: it may tell of a fill.
  if (account->ReceivingOrder) CompleteOrder(*account, *std::exchange(account->ReceivingOrder, std::nullopt));
  account->bReceivingOrderHistory = flags.bRecHistory;
  const TMessageID messageID = order.nMessageID;
  if (flags.bHasTrade) {
    account->ReceivingOrder = std::move(order);
  } else {
    CompleteOrder(*account, std::move(order));
  }
  m_Session.PendingMsgIDReceived(messageID, broker.nBrokerID);
}

// The orders of a download go on together.
void TKrellProtocolDecoder::CompleteOrder(AccountDecodingRec& account, KrellOrderRec order) {
  if (RepairDates(order)) LogError("TKrellProtocolDecoder.CompleteOrder [SANITYCHECK] " + order.ToString());
  if (!account.bReceivingOrderHistory) {
    order.Age = m_Session.NextPositionAge();
    return HandOver(&IRoteamentoManager::SafeAddFullOrder, std::move(order));
  }
  auto& list = m_Session.IsReplayExchange(order.AssetID.nBolsa) ? account.lstOrderReplay
               : IsToday(order)                                 ? account.lstOrderToday
                                                                : account.lstOrderHistory;
  list.push_back(std::move(order));
}

void TKrellProtocolDecoder::LogOrder(const KrellOrderRec& order, const TOrderFlags& flags) const {
  const bool isToday = IsToday(order), isReplay = m_Session.IsReplayExchange(order.AssetID.nBolsa);
  LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessOrder bToday=%d bReplay=%d bHistory=%d bHasTrade=%d ",
                          isToday, isReplay, flags.bRecHistory, flags.bHasTrade) +
                    order.ToFmtBlock(),
                kDecoderTag);
  if (!g_bLogRotOptional) return;
  const std::string server = DateTimeToStr(m_Session.ServerNow());
  LogRotOptional(RecordText("TKrellProtocolDecoder.ProcessOrder : BrokerID=", order.nBrokerID,
                            " Conta=", order.strAccountID, " WalletID=", order.nWalletID,
                            " ClOrdID=", order.strClOrdID, " MessageID=", order.nMessageID,
                            " KestroID=", order.nKestroID, " TimeStamp=", HighResNowNs(),
                            " HedgeID=", order.nHedgeID, " Status=", KrellOrderStatusToString(order.Status),
                            " Origin=", OrderSourceTypeToString(order.ostOrigin),
                            " dtCreationDate=", DateTimeToStr(order.dtCreationDate),
                            " dtLastUpdate=", DateTimeToStr(order.dtLastUpdate),
                            " dtCloseDate=", DateTimeToStr(order.dtCloseDate), " nCumQtd=", order.nCumQtd) +
                 RecordText(" bToday=", isToday, " bReplay=", isReplay, " bRecHistory=", flags.bRecHistory,
                            " HasTrade=", flags.bHasTrade, " Price=", Format("%.4n", order.dPrice),
                            " AvgPrice=", Format("%.4n", order.sAvgPrice), " Qtd=", order.nQtd, " MaxFloor=",
                            order.nMaxFloor, " StrategyID=", order.nStrategyID, " EventID=", order.nEventID,
                            " CallID=", order.nCallID, " CrossID=", order.strCrossID,
                            " GHP=", order.strOperatorID, " curBrokerage=", order.curBrokerage,
                            " cstVellundSource=", VellundSourceTypeToString(order.cstVellundSource),
                            " Bolsa=", order.AssetID.nBolsa, " dtServer=", server, " dtToday=", server) +
                 TriggerSideText(order));
}

void TKrellProtocolDecoder::ProcessOrderTradeList(TBroker& broker, TKrellFields& fields) {
  const auto strAccount = fields.Take<std::string>(), clOrdID = fields.Take<std::string>();
  const bool isLast = fields.Take<bool>();
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (fields.Failed() || !account || !account->ReceivingOrder ||
      account->ReceivingOrder->strClOrdID != clOrdID) {
    return;
  }
  constexpr int32_t kLeastTrade = 26;
  KrellOrderRec& order = *account->ReceivingOrder;
  while (fields.RemainingSize() >= kLeastTrade) {
    auto trade = DecodeTrade(fields);
    if (!trade) break;
    LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessOrderTradeList: AccountID=%s ClOrdID=%s ",
                            strAccount, clOrdID) +
                      trade->ToFmtBlock(),
                  kDecoderTag);
    order.lstTrade.push_back(std::move(*trade));
  }
  if (!isLast) return;
  if (g_bLogRotOptional) {
    const std::string server = DateTimeToStr(m_Session.ServerNow());
    LogRotOptional(RecordText("TKrellProtocolDecoder.ProcessOrderTradeList : BrokerID=", order.nBrokerID,
                              " Conta=", order.strAccountID, " ClOrdID=", clOrdID, " MessageID=",
                              order.nMessageID, " KestroID=", order.nKestroID, " TimeStamp=", HighResNowNs(),
                              " Status=", KrellOrderStatusToString(order.Status),
                              " TotalTrades=", order.lstTrade.size(), " IsToday=", IsToday(order),
                              " IsReplay=", m_Session.IsReplayExchange(order.AssetID.nBolsa),
                              " Bolsa=", order.AssetID.nBolsa, " dtServer=", server, " dtToday=", server) +
                   TriggerSideText(order));
  }
  CompleteOrder(*account, *std::exchange(account->ReceivingOrder, std::nullopt));
}

void TKrellProtocolDecoder::ProcessOrderEventList(TBroker& broker, TKrellFields& fields) {
  const auto strAccount = fields.Take<std::string>(), clOrdID = fields.Take<std::string>();
  const bool isLast = fields.Take<bool>();
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (fields.Failed() || !account) return;
  auto& history = account->ReceivingEvents;
  // The last part of the one before may never come.
  if (!history || history->strClOrdID != clOrdID) {
    history = {.nBrokerID = broker.nBrokerID, .strAccountID = strAccount, .strClOrdID = clOrdID};
  }
  constexpr int32_t kLeastEvent = 9;
  while (fields.RemainingSize() >= kLeastEvent) {
    KrellOrderEventRec event;
    const bool isWhole = fields.Read(
        event.strLogin, event.dtDate, event.nMessageID, event.strClOrdID, event.strExecID, event.strExecRefID,
        event.ExecType, event.OrdStatus, event.RejectReason, event.strText, event.sAvgPrice, event.nCumQtd,
        event.sLastPrice, event.nLastQtd, event.nOrderQtd, event.OrdType, event.dPrice, event.Side,
        event.TimeInForce, event.dtExpireDate, event.nLeavesQtd, event.TipoStop, event.sStopPrice,
        event.sStopLossPrice, event.sLossPrice, event.sStopGainPrice, event.sGainPrice,
        event.StopTriggeredSide, event.nOrderMaxFloor, event.ostOrigin);
    if (!isWhole) break;
    fields.ReadIfThere(Ansi{event.strSenderName});
    LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessOrderEventList: AccountID=%s ClOrdID=%s ",
                            strAccount, clOrdID) +
                      event.ToFmtBlock(),
                  kDecoderTag);
    history->lstEvent.push_back(std::move(event));
  }
  if (!isLast) return;
  Report<WM_KRELL_EVENT_HISTORY_RETURN>(broker.nBrokerID, *std::exchange(history, std::nullopt));
}

void TKrellProtocolDecoder::ProcessOrderConfirmation(TBroker& broker, TKrellFields& fields) {
  ConfirmationRec question{.nBrokerID = broker.nBrokerID};
  if (!fields.Read(question.strAccount, question.strResultID, LongBytes{question.strMessage})) return;
  Report<WM_KRELL_ORDER_CONFIRMATION>(broker.nBrokerID, std::move(question));
}

// Answers to requests

void TKrellProtocolDecoder::ProcessMessageResult(TBroker& broker, TKrellFields& fields) {
  KrellMessageResultRec result{.nBrokerID = broker.nBrokerID};
  if (!fields.Read(result.nMessageID, result.ResultCode, result.strClOrdID, result.strMessage)) return;
  LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessMessageResult: ") + result.ToFmtBlock(), kDecoderTag);
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessMessageResult : BrokerID=", result.nBrokerID,
                           " ClOrdID=", result.strClOrdID, " MessageID=", result.nMessageID,
                           " Result=", OrderEventStatusToString(result.ResultCode),
                           " TimeStamp=", HighResNowNs(), " Message=", result.strMessage));
  using enum TOrderEventStatus;
  if (result.ResultCode == RejectedKrell) m_Session.PendingMsgIDReceived(result.nMessageID, broker.nBrokerID);
  switch (result.ResultCode) {
    case SubAccount:
    case SubAccountPlan:
    case SubAccountResetLimit:
    case SubAccountBrokerage:
    case SubAccountBrokeragePrefix:
    case SubAccountGroup:
    case SubAccountGroupInsertion:
    case SubAccountPrefixSuccess:
    case SubAccountPrefixError:
    case SubAccountAssetsUpdateSuccess:
    case SubAccountAssetsUpdateError:
      return HandOver(&IRoteamentoManager::SafeAddSubAccountResultCode, std::move(result));
    case RiskGroup:
    case RiskPrefix:
    case RiskAccount:
      return Report<WM_KRELL_RISK_RESULT_CODE>(broker.nBrokerID, std::move(result));
    case ResetPasswordResult:
      return Report<WM_KRELL_RESULT_RESET_PASSWORD>(broker.nBrokerID, std::move(result));
    case FinEditTradeResultSucess:
    case FinTradeResultErro:
      return Report<WM_PERFORMANCE_EDIT_TRADE_RESULT>(broker.nBrokerID, std::move(result));
    default:
      HandOver(&IRoteamentoManager::SafeAddOrderResult, std::move(result));
  }
}

// The end of a list, or of a page of it.
void TKrellProtocolDecoder::ProcessKrellResult(TBroker& broker, TKrellFields& fields) {
  const int64_t begin = HighResNowNs();
  std::string strAccount, strSubAccount;
  TReportEndType kind{};
  TMessageID messageID = TMessageID::None;
  if (!fields.Read(Ansi{strAccount}, kind)) return;
  fields.ReadIfThere(Ansi{strSubAccount}, messageID);
  if (fields.Failed()) return;
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  const auto list = [&] {
    return KrellOrderHistoryListRec{.nBrokerID = broker.nBrokerID,
                                    .strAccountID = strAccount,
                                    .strSubAccountID = strSubAccount,
                                    .ResultType = kind};
  };
  using enum TReportEndType;
  const std::string orders =  // for the log
      kind <= ReplayFinal ? RecordText(" CountOrders=", account ? account->lstOrderToday.size() : 0) : "";
  switch (kind) {
    case Partial:
      break;  // a page: who would take it for the list would miss the orders of the next one
    case Final:
    case ReplayFinal:
    case OrderHistoryEndAll:
      EndOrderHistory(broker, strAccount, list(), messageID);
      break;
    case PositionEnd:
    case PositionReplayEnd:
      if (account) {
        const bool isReplay = kind == PositionReplayEnd;
        KrellOrderHistoryListRec positions = list();
        positions.Age = m_Session.NextPositionAge();
        positions.lstOpen =
            std::exchange(isReplay ? account->lstOpenPositionReplay : account->lstOpenPosition, {});
        positions.lstDaily =
            std::exchange(isReplay ? account->lstDailyPositionReplay : account->lstDailyPosition, {});
        // What a damaged list lacks may still be held.
        if (!isReplay &&
            broker.nPositionUnread > std::exchange(account->nPositionsEnd, positions.Age.nArrival))
          positions.ResultType = Partial;
        HandOver(&IRoteamentoManager::SafeAddPositionFull, std::move(positions));
      }
      break;
    case HistoryReportResult:
    case ReplayReportResult:
      EndReport(broker, strAccount, strSubAccount, messageID, kind == ReplayReportResult);
      break;
    case SubAccountPrefixRiskEnd:
      if (account && !account->lstPrefixes.empty()) {
        Report<WM_KRELL_SUBACCOUNT_PLAN_PREFIX_RETURN>(broker.nBrokerID,
                                                       std::exchange(account->lstPrefixes, {}));
      }
      break;
    case SubAccAssetRiskEnd:
      if (account && !account->lstAssetRisks.empty()) {
        Report<WM_KRELL_SUBACCOUNT_ASSETRISK>(broker.nBrokerID, std::exchange(account->lstAssetRisks, {}));
      }
      break;
    case BrokerPermissionEnd:
      if (broker.Desc) {
        if (broker.Damaged[kBrokerPermission])
          broker.Desc->lstPermission.push_back({.PermissionGroup = kUnreadPermission});
        Report<WM_KRELL_BROKER_DESC>(broker.nBrokerID, *std::exchange(broker.Desc, std::nullopt));
      } else {
        LogError("TKrellProtocolDecoder.ProcessKrellResult: No description | BrokerID=" +
                 IdToStr(broker.nBrokerID));
      }
      break;
    default:
      break;
  }
  const std::string name = ReportEndTypeToString(kind);
  LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessKrellResult BrokerID=%d AccountID=%s SubAccountID=%s "
                          "MessageID=%d OrderHistoryResultType=%s",
                          broker.nBrokerID, strAccount, strSubAccount, messageID, name),
                kDecoderTag);
  LogPerformance(RecordText("TKrellProtocolDecoder.ProcessKrellResult: BrokerID=", broker.nBrokerID,
                            " Account=", strAccount, " SubAccount=", strSubAccount, " MessageID=", messageID,
                            " HistoryResult=", name, orders),
                 HighResNowNs() - begin, PerformanceLogType::pltKrell);
}

void TKrellProtocolDecoder::EndOrderHistory(TBroker& broker, const std::string& strAccount,
                                            KrellOrderHistoryListRec list, TMessageID nMessageID) {
  const bool isWholeBroker = list.ResultType == TReportEndType::OrderHistoryEndAll;
  AccountDecodingRec* const account = isWholeBroker ? nullptr : FindAccountDecoding(broker, strAccount);
  if (!account && !isWholeBroker) {
    return LogError(RecordText("TKrellProtocolDecoder.ProcessKrellResult: [EmptyAccount] | Result=",
                               ReportEndTypeToString(list.ResultType), " BrokerID=", broker.nBrokerID,
                               " Account=", strAccount, " MessageID=", nMessageID));
  }
  if (account) {
    // The trades of its last order will not come any more.
    const bool isOfHistory = account->ReceivingOrder && account->bReceivingOrderHistory;
    if (isOfHistory) CompleteOrder(*account, *std::exchange(account->ReceivingOrder, std::nullopt));
    account->dtStartOrderHistory = account->dtEndOrderHistory = 0;
    list.lstOrderToday = std::exchange(account->lstOrderToday, {});
    list.lstOrderHistory = std::exchange(account->lstOrderHistory, {});
    list.lstOrderReplay = std::exchange(account->lstOrderReplay, {});
    for (auto* const orders : {&list.lstOrderToday, &list.lstOrderHistory, &list.lstOrderReplay}) {
      SortOrders(*orders);
    }
  } else {
    list.strAccountID.clear();
    list.strSubAccountID.clear();
  }
  const TKrellOrderHistories::TEnded ended =
      m_Histories.OrderHistoryReceived(broker.nBrokerID, list.strAccountID, nMessageID);
  if (isWholeBroker && !ended.bFound) {
    return LogError(
        RecordText("TKrellProtocolDecoder.ProcessKrellResult ohrOrderHistoryEndAll not found nBrokerID=",
                   broker.nBrokerID, " nMessageID=", nMessageID));
  }
  list.bHistory = ended.bHistory;
  list.nMessageID = nMessageID;
  if (account && list.ResultType != TReportEndType::ReplayFinal &&
      std::exchange(account->bOrderUnread, false))
    list.ResultType = kDamagedList;
  HandOver(&IRoteamentoManager::SafeAddOrderHistory, std::move(list));
}

// Checksums, and the trades of an account

void TKrellProtocolDecoder::ProcessOrderChecksum(TBroker& broker, TKrellFields& fields) {
  KrellOrderHistoryChecksumRec sum{.nBrokerID = broker.nBrokerID, .nOrderCount = -1};
  if (!fields.Read(Ansi{sum.strAccount}, sum.nChecksum, Ansi{sum.strSubAccount})) return;
  fields.ReadIfThere(sum.nOrderCount);
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessOrderChecksum BrokerID=%d AccountID=%s SubAccountID=%s "
                "Checksum=%x OrderCount=%d",
                sum.nBrokerID, sum.strAccount, sum.strSubAccount, sum.nChecksum, sum.nOrderCount),
      kDecoderTag);
  HandOver(&IRoteamentoManager::SafeAddOrderChecksum, std::move(sum));
}

void TKrellProtocolDecoder::ProcessTradeChecksum(TBroker& broker, TKrellFields& fields) {
  KrellTradeHistoryChecksumRec sum{.nBrokerID = broker.nBrokerID};
  if (!fields.Read(sum.strAccount, Unused{4}, sum.nCount, sum.nChecksum)) return;
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessTradeChecksum BrokerID=%d AccountID=%s Checksum=%x Count=%d",
                sum.nBrokerID, sum.strAccount, sum.nChecksum, sum.nCount),
      kDecoderTag);
  Report<WM_KRELL_TRADE_CHECKSUM_RETURN>(broker.nBrokerID, std::move(sum));
}

void TKrellProtocolDecoder::ProcessTradeHistory(TBroker& broker, TKrellFields& fields) {
  const auto strAccount = fields.Take<std::string>();
  int32_t size = 0, count = 0;
  uint16_t packed = 0;
  fields.Read(size, count, packed);
  const std::string_view block = fields.GetBytes(packed);
  const bool isLast = fields.Take<bool>();
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (fields.Failed() || !account) return;
  LogRoteamento(RecordText("TKrellClientProcessor.ProcessTradeHistory packet : nBrokerID=", broker.nBrokerID,
                           " Conta=", strAccount, " nCount=", count));
  const std::string data =
      block.empty() ? std::string() : Inflate(block, kLargestBlock).value_or(std::string());
  TKrellFields trades(data);
  for (; count > 0 && !block.empty(); --count) {
    PositionTradeRec trade{.strAccID = strAccount};
    if (!trades.Read(trade.strClOrdID, trade.AssetID.strTicker, trade.AssetID.nBolsa, trade.Side,
                     trade.dtDate, trade.nQtd, trade.dPrice, trade.nWalletID)) {
      fields.Fail();  // the others stay; the checksum tells that some are missing
      break;
    }
    trade.AssetID = FromServerAsset(trade.AssetID);
    LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessTradeHistory: AccountID=%s WalletID=%d ",
                            strAccount, trade.nWalletID) +
                      trade.ToFmtBlock(),
                  kDecoderTag);
    account->lstTrades.push_back(std::move(trade));
  }
  if (!isLast) return;
  KrellTradeHistoryListRec list{.nBrokerID = broker.nBrokerID,
                                .strAccount = strAccount,
                                .lstTrades = std::exchange(account->lstTrades, {})};
  LogRoteamento(RecordText("TKrellClientProcessor.ProcessTradeHistory SendMain : nBrokerID=",
                           broker.nBrokerID, " Conta=", strAccount, " nCount=", list.lstTrades.size()));
  Report<WM_KRELL_TRADE_HISTORY_RETURN>(broker.nBrokerID, std::move(list));
  m_TradeHistories.Received(broker.nBrokerID, strAccount);
}

}  // namespace kestro
