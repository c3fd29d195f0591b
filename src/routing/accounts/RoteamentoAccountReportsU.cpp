// What the server says of single orders: reports and the results of requests.

#include <algorithm>
#include <ranges>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "marketdata/IReplayManager.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/client/IKrellSession.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/FillsAheadU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingTexts.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

using enum TKrellOrderStatus;

// Takes in order reports and the results of requests, and hands back the order if there is news to
// tell of it. NewOrderFull gives the fills of a report to the positions first; then it holds the
// report back while orders are being restored, or has ApplyReport merge it into its order, move
// fills, update positions and deal with rejections. NewMessageResult finds the order of a request
// through m_dctRequestedOrders. Both can lead to AbortCancelThenZero, when an order stays, and to
// VerifyWaitingToCancel, which sends cancellations that had to wait. Fills stored by the run
// before come in through TellStoredFills.
constexpr uint8_t kNoPositionMode = 105;  // the reason of a rejection: how positions are held is not set up
constexpr int64_t kSlowReport = 500'000;  // ns

std::string OriginAndType(const TRoteamentoOrder& order) {
  return OrderSourceTypeToString(order.LastUserOrigin()) + " - " + KrellOrderTypeToString(order.TipoOrdem());
}

// The status or the kind of report is enough by itself, so an order that lives on can have a
// rejection too, when just a request for it was turned down.
bool IsRejection(const KrellOrderRec& report) {
  return report.Status == Rejected || report.ExecType == TKrellExecType::Rejected ||
         report.ExecType == TKrellExecType{32} || report.ExecType == TKrellExecType::RequestRejected;
}

// After a login the server tells of earlier rejections, too.
bool IsToldAgain(const IAccountBroker& broker, const KrellOrderRec& report) {
  // TDateTime counts in days, and a day has 1,440 minutes.
  constexpr TDateTime kMinute = 1 / 1'440.0;
  // Both must hold: with a login 20 seconds ago, a report that is 5 minutes old is told again,
  // while one that is 30 seconds old is news.
  return broker.Clock() - report.dtLastUpdate >= 2 * kMinute &&
         platform::BootClock::now() - g_ClockRoutingLogin.load() < std::chrono::minutes(1);
}

void RefuseCancellation(TRoteamentoOrder& order) {
  order.SetRefusal(TTranslator::Translate("RoteamentoManagerU", "ErrorSendCancel"));
}

// Its event was not told, nor was the login, which is this one.
void TakeAsListed(TFill& fill) {
  fill.bListed = true;
  fill.nEventID = -1;
  fill.Age.nLogin = g_nRoutingLogin;
}

}  // namespace

// ---- Reports

TRoteamentoAccount::TOrderUpdate TRoteamentoAccount::NewOrderFull(const KrellOrderRec& KrellOrder) {
  // Returns an empty update when the report is held back or belongs to a replay that is not
  // active, so there is nothing to tell then.
  TOrderUpdate update;
  CallTimed("TRoteamentoAccount.NewOrderFull", kSlowReport, PerformanceLogType::pltRoteamento, [&] {
    // Must come before the report joins m_lstPendingOrderFull. TellFills looks there for the last
    // report of the same order; it would find this one and take its fills for known.
    TellFills(KrellOrder, false);
    if (m_Days.IsRestoring()) {
      m_lstPendingOrderFull.push_back(KrellOrder);
      LogRotOptional("TRoteamentoAccount.NewOrderFull : RestoreOrders - Execução postergada : ClOrdID=" +
                     KrellOrder.strClOrdID);
    } else if (IsWanted(KrellOrder.AssetID)) {
      update = ApplyReport(KrellOrder);
    }
  });
  return update;
}

// Orders of a replay live as long as that.
bool TRoteamentoAccount::IsWanted(const TAssetIdentifier& AssetID) const {
  if (&ListOf(AssetID) != &m_lstOrdersReplay) return true;
  const IReplayManager* const replays = g_ReplayManager;
  return replays && replays->HasActiveReplay(AssetID, false);
}

TRoteamentoOrder* TRoteamentoAccount::FindReported(const TOrderList& list,
                                                   const KrellOrderRec& KrellOrder) const {
  TRoteamentoOrder* order = list.Find(KrellOrder);
  // The history is searched for today's list only, never for a replay. An order found there counts
  // if its end was assumed and not reported.
  if (order || &list != &m_lstOrdersToday) return order;
  order = m_lstOrdersHistory.Find(KrellOrder);
  return order && !order->IsReported() ? order : nullptr;
}

// What was traded is held from now on, though its position comes later. Reports may be held back: positions
// are not.
void TRoteamentoAccount::TellFills(const KrellOrderRec& KrellOrder, bool bListed) {
  const TAssetIdentifier& asset = KrellOrder.AssetID;
  if (!IsWanted(asset)) return;
  const TRoteamentoOrder* const order = FindReported(ListOf(asset), KrellOrder);
  if (order && order->IsOutdated(KrellOrder)) return;
  // Fills count as known up to the most that the order or a held-back report has told. With 100
  // traded by the order, 300 by the last held-back report and 500 by this one, only what goes
  // beyond 300 is new.
  int64_t known = order ? order->MostTradedQtd() : 0, event = order ? order->LastEventID() : 0;
  // Searched from the back, as the latest held-back report of the order knows the most.
  const auto last = std::ranges::find(m_lstPendingOrderFull | std::views::reverse, KrellOrder.strClOrdID,
                                      &KrellOrderRec::strClOrdID);
  if (last != m_lstPendingOrderFull.rend()) {
    known = std::max(known, last->nCumQtd);
    event = std::max(event, last->nEventID);
  }
  std::vector<TFill> fills = NewFills(KrellOrder, known, event);
  if (fills.empty()) return;

  // What an order has traded unseen counts by its date: lists tell of that, and so does the next report after
  // a login or of an order that the account does not have. Only the last fills are news then, and none of an
  // order that was over before today.
  const bool isMissed = m_bWaitingHistory && (!order || order->ClockLastStatus() < m_Days.ClockAsked());
  const bool isUnknown = !order && !KrellOrder.lstTrade.empty();  // without these nothing is dated
  // The number of fills, counted from the front, that position lists already tell of: all of them
  // if the report itself comes from a list, or if the order is unknown and not of today.
  size_t listed = bListed || (!order && !IsOfToday(KrellOrder)) ? fills.size() : 0;
  // Asking NewFills without a known quantity yields the fills that are news by themselves. If 5
  // fills are new and that call gives 2, the first 3 are taken as listed and the last 2 as news.
  // The min keeps the unsigned subtraction from going below 0.
  if (listed == 0 && (isMissed || isUnknown) && !m_Days.IsRestoring())
    listed = fills.size() - std::min(fills.size(), NewFills(KrellOrder, std::nullopt, event).size());
  for (TFill& fill : fills) {
    // The later of two lower limits: a fill cannot be older than the sending of its order, nor
    // than the moment worked out from its trade time.
    fill.nClockAfter = std::max(order ? order->ClockSent() : 0, ClockBefore(fill.dtTraded));
    if (listed == 0) continue;
    --listed;
    TakeAsListed(fill);
  }
  AddFills(KrellOrder, fills);
}

// The same fills go to as many as three positions: wallet, account and sub-account. A transfer
// between wallets stops after the wallet.
void TRoteamentoAccount::AddFills(const KrellOrderRec& KrellOrder, const std::vector<TFill>& lstFills) {
  const TAssetIdentifier& asset = KrellOrder.AssetID;
  TRoteamentoBasicPosition* const wallet = WalletPosition(KrellOrder.strSubAccountID, KrellOrder.nWalletID);
  if (wallet) wallet->AddFills(asset, lstFills);
  if (KrellOrder.TipoOrdem == TKrellOrderType::WalletTransfer) return;  // the account holds the same
  if (m_Position) m_Position->AddFills(asset, lstFills);
  if (TRoteamentoAccountPosition* const position = SubPosition(KrellOrder.strSubAccountID))
    position->AddFills(asset, lstFills);
}

// The run before has heard of these, so that no list tells of them any more. Positions may lack them yet:
// nothing is closed before the server has told its time, which says how old they are.
void TRoteamentoAccount::TellStoredFills() {
  const IRoutingEvents* const events = g_RoutingEvents;
  // The stored orders stay in place until the server's time is known, so that a later call can
  // take them. AreOrdersAwaited waits for this list to become empty, within its patience.
  if (!events || !events->HasServerTime()) return;
  constexpr std::chrono::seconds kTolerance{2};
  const std::chrono::nanoseconds lag = TFillsAhead::DoubtTime() + kTolerance;
  const int64_t oldest = HighResNowNs() - lag.count();
  // Emptied by the exchange, so each stored order is told once at most.
  for (const KrellOrderRec& order : std::exchange(m_lstLastTraded, {})) {
    // Lists tell of one of today that was taken for older when the file was read.
    if (ClockBefore(order.dtLastUpdate) < oldest || (IsOfToday(order) && !FindListed(order))) continue;
    // Known quantity 0 and event -1: the order counts with everything it has traded.
    std::vector<TFill> fills = NewFills(order, 0, -1);
    for (TFill& fill : fills) {
      fill.nClockAfter = ClockBefore(fill.dtTraded);
      TakeAsListed(fill);
    }
    // Fills from before the limit are dropped. One that has a date but no time of day stays, as
    // its age is uncertain: 45000.5 is noon and can be judged, 45000.0 cannot.
    std::erase_if(fills, [&](const TFill& fill) {
      return fill.dtTraded != DatePartOf(fill.dtTraded) && fill.nClockAfter < oldest;
    });
    AddFills(order, fills);
  }
}

// A moment of HighResNowNs() that was certainly before that one of the server's clock; the first one when the
// computer was started later, 0 when nobody knows.
int64_t TRoteamentoAccount::ClockBefore(TDateTime dtServer) const {
  constexpr double kDay = 86'400e9, kTolerance = 1e9;  // ns
  const IRoutingEvents* const events = g_RoutingEvents;
  // Written as a negation so that a time that is not a number is turned away along with 0 and
  // negative ones.
  if (!(dtServer > 0) || !events || !events->HasServerTime()) return 0;
  // A time ahead of the broker's clock counts as now. One second is added on top: something from
  // 10 seconds ago is placed 11 seconds back.
  const double ago = std::max((m_Corretora.Clock() - dtServer) * kDay, 0.0) + kTolerance;
  // Not less than 1, because 0 stands for an unknown time.
  return static_cast<int64_t>(std::max(static_cast<double>(HighResNowNs()) - ago, 1.0));
}

// The server has given an order to another sub-account or wallet, with what it had traded.
void TRoteamentoAccount::MoveFills(const TMerged& Merged, const KrellOrderRec& KrellOrder) {
  const TRoteamentoOrder& order = *Merged.Order;
  // Only what was traded before this report has to move: TellFills has already given the new fills
  // to the new sub-account and wallet. Sold quantities are negative.
  const int64_t traded =
      order.Side() == TKrellOrderSide::Sell ? -order.PrevTradedQtd() : order.PrevTradedQtd();
  if (traded == 0) return;
  const auto move = [&](TRoteamentoBasicPosition* from, TRoteamentoBasicPosition* to) {
    // Nothing has changed hands, or neither side has a position here.
    if (from == to) return;
    TFill fill{.nQtd = traded, .nEventID = KrellOrder.nEventID, .Age = KrellOrder.Age};
    if (to) to->AddFills(order.AssetID(), {fill});
    // The opposite quantity takes it from the old holder. If 300 were sold before the move, the
    // new holder gets -300 and the old one +300, so the sum stays the same.
    fill.nQtd = -traded;
    if (from) from->AddFills(order.AssetID(), {fill});
  };
  // The sub-account and the wallet are handled apart, as one can change without the other. The
  // account's own position is left out, since its total is the same.
  move(SubPosition(Merged.strOldSubAccountID), SubPosition(order.SubConta()));
  move(WalletPosition(Merged.strOldSubAccountID, Merged.nOldWalletID),
       WalletPosition(order.SubConta(), order.WalletID()));
}

TRoteamentoAccount::TMerged TRoteamentoAccount::MergeReport(TOrderList& list,
                                                            const KrellOrderRec& KrellOrder) {
  const auto asked = m_dctRequestedOrders.find(KrellOrder.nMessageID);
  // The message ID alone is not enough: the ClOrdID must be the one that was asked for, or the
  // request stays open.
  const bool isAnswer =
      asked != m_dctRequestedOrders.end() && asked->second.strClOrdID == KrellOrder.strClOrdID;
  if (isAnswer) m_dctRequestedOrders.erase(asked);
  TRoteamentoOrder* order = FindReported(list, KrellOrder);
  // One that was taken for expired goes on here. It never stands in two lists.
  if (order && !list.Has(*order)) list.Add(TOrderList::Remove(*order));
  if (order) return MergeReport(*order, KrellOrder);
  order = &list.Add(std::make_unique<TRoteamentoOrder>(*this, KrellOrder));
  // The old sub-account and wallet are those of the new order itself, so MoveFills finds nothing
  // to move.
  return {order, TOrderUpdateType::outNew, {}, order->SubConta(), order->WalletID(), true};
}

TRoteamentoAccount::TMerged TRoteamentoAccount::MergeReport(TRoteamentoOrder& Order,
                                                            const KrellOrderRec& KrellOrder) {
  // Both are asked before the update, which changes what they depend on.
  const bool isNews = Order.IsNews(KrellOrder), isEndTold = Order.IsClosed() && !Order.IsReported();
  // Keeps brokerage, sub-account and wallet as they were: MoveFills and UpdatePositions need the
  // old values when the order already has the new ones.
  TMerged merged{&Order, TOrderUpdateType::outUpdate, Order.Brokerage(), Order.SubConta(), Order.WalletID()};
  const uint32_t checksum = Order.Checksum();
  const TDateTime updated = Order.LastUpdate();
  TOrderList::Update(Order, [&] { Order.UpdateOrder(KrellOrder); });
  // Checksums don't tell whose it is.
  merged.bChanged = Order.Checksum() != checksum || Order.LastUpdate() != updated ||
                    Order.WalletID() != merged.nOldWalletID || Order.SubConta() != merged.strOldSubAccountID;
  // Nothing is left to tell if the report is not news and changes nothing, or just confirms an end
  // that was assumed before.
  merged.bTold = !isNews && (isEndTold || !merged.bChanged);
  return merged;
}

TRoteamentoAccount::TOrderUpdate TRoteamentoAccount::ApplyReport(const KrellOrderRec& KrellOrder) {
  const TMerged merged = MergeReport(ListOf(KrellOrder.AssetID), KrellOrder);
  TRoteamentoOrder* const order = merged.Order;
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText(
        "TRoteamentoAccount.NewOrderFull : ", merged.Type == TOrderUpdateType::outNew ? "New" : "Update",
        " : BrokerID=", KrellOrder.nBrokerID, " Conta=", KrellOrder.strAccountID,
        " Wallet=", KrellOrder.nWalletID, " Subconta=", KrellOrder.strSubAccountID,
        " ClOrdID=", KrellOrder.strClOrdID, " MessageID=", KrellOrder.nMessageID,
        " KestroID=", KrellOrder.nKestroID, " Validade=", GetValidityText(KrellOrder.Validade),
        " DataValidade=", DateToLogString(KrellOrder.dtValidityDate), " ExecType=",
        GetOrderStatusText(KrellOrder.ExecType), " Status=", KrellOrderStatusToString(KrellOrder.Status),
        " curOldBrokerage=", merged.curOldBrokerage, " dtSchedule=", DateToLogString(KrellOrder.dtSchedule),
        " dtLastQueue=", DateTimeToStr(order->LastQueueEvent()), " LeavesQtd=", KrellOrder.nLeavesQtd,
        " Origin=", OrderSourceTypeToString(KrellOrder.ostOrigin), " HedgeID=", KrellOrder.nHedgeID,
        " cstVellundSource=", VellundSourceTypeToString(KrellOrder.cstVellundSource)));
  }
  // Reads the old sub-account and wallet from merged, and the new ones from the order.
  MoveFills(merged, KrellOrder);
  UpdatePositions(merged);
  if (KrellOrder.brrRejectReason == kNoPositionMode) AccountPositionConfig(KrellOrder.AssetID, true);

  // A task ID of -1 means that no task stands behind the order. If a request of a task is rejected
  // for an order that is over, this is logged and goes no further: no statistic, no custom text
  // and no aborted closing.
  const bool hasTask = KrellOrder.nTaskID != -1;
  if (hasTask && IsClosedStatus(KrellOrder.Status) &&
      KrellOrder.ExecType == TKrellExecType::RequestRejected) {
    LogError(RecordText("TRoteamentoAccount.NewOrderFull: VellundTaskError : TaskID=", KrellOrder.nTaskID,
                        " strMessage=", KrellOrder.strMessage,
                        " Origin=", OrderSourceTypeToString(KrellOrder.ostOrigin),
                        " UserOrigin=", OrderSourceTypeToString(order->LastUserOrigin())));
  } else if (IsRejection(KrellOrder)) {
    SendStatistic(TStatisticType::stStatusOrders, order->TextMessage(), CorretoraName(),
                  OriginAndType(*order));
    ExplainRejection(*order, KrellOrder.strMessage);
    LogRoteamento(RecordText("TRoteamentoAccount.NewOrderFull Rejected : Message=", KrellOrder.strMessage,
                             " BrokerID=", m_nCorretoraID, " Conta=", m_strAccountID,
                             " ClOrdID=", order->ClOrdID(), " KestroID=", order->KestroID()));
    LogError(RecordText("TRoteamentoAccount.NewOrderFull: AbortCancelThenZero with Message=",
                        IsToldAgain(m_Corretora, KrellOrder) ? "" : order->TextMessage(), " OriginalMessage=",
                        order->Message(), " Origin=", OrderSourceTypeToString(order->LastUserOrigin()),
                        " Tipo=", KrellOrderTypeToString(order->TipoOrdem())));
    // Does nothing if the rejected order is closed. If it lives on, the position cannot be closed,
    // and its closing is given up.
    AbortCancelThenZero(*order);
  } else if (!order->HasSendStatistic() &&
             (KrellOrder.Status == PartiallyFilled || KrellOrder.Status == Filled)) {
    SendStatistic(TStatisticType::stStatusOrders, "Success", CorretoraName(), OriginAndType(*order));
    // A partial fill followed by a complete one counts as one success.
    order->SetHasSendStatistic(true);
  }
  // VerifyWaitingToCancel has to stand on the left, as it must run even if the report tells
  // nothing new.
  const bool isNews = VerifyWaitingToCancel(*order) || !merged.bTold;
  return {isNews ? order : nullptr, merged.Type};
}

// Some texts of crypto exchanges tell a user little.
void TRoteamentoAccount::ExplainRejection(TRoteamentoOrder& Order, std::string_view strText) const {
  if (!m_bIsRerize) return;
  TRejectionText text = AdjustInsufficientBalanceMessage(strText, Order.Side());
  Order.SetCustomMessage(std::move(text.strCustomErrorTitle), std::move(text.strCustomMessage));
}

// ---- Results of requests

TRoteamentoOrder* TRoteamentoAccount::NewMessageResult(const KrellMessageResultRec& MessageResult) {
  // This result belongs to no order, so its text goes straight to the callback.
  if (MessageResult.ResultCode == TOrderEventStatus::InvalidWalletTransfer) {
    if (IRoutingEvents* const events = g_RoutingEvents)
      events->CallKrellResultCallback(MessageResult.strMessage);
    return nullptr;
  }
  const bool isRefused = IsRefusal(MessageResult.ResultCode);
  const auto asked = m_dctRequestedOrders.find(MessageResult.nMessageID);
  const bool isAsked = asked != m_dctRequestedOrders.end(), isCancel = isAsked && asked->second.bCancel;
  // Copied before the request is erased below, which makes the iterator useless. isCancel is taken
  // early for the same reason.
  const std::string strClOrdID = isAsked ? asked->second.strClOrdID : MessageResult.strClOrdID;
  // Only a refusal ends the request here. An accepted one stays until the report with its message
  // ID comes, and MergeReport removes it.
  if (isAsked && isRefused) m_dctRequestedOrders.erase(asked);
  const auto find = [&](const TOrderList& list) {
    return list.Find(strClOrdID, MessageResult.nMessageID, MessageResult.nKestroID);
  };
  // Today's orders go before those of a replay; the history is not searched.
  TRoteamentoOrder* order = find(m_lstOrdersToday);
  if (!order) order = find(m_lstOrdersReplay);
  if (!order) return nullptr;
  if (!isRefused) WatchRequests({});

  // Taken before the result changes the order, because UpdatePositions needs the old amount.
  const Currency brokerage = order->Brokerage();
  // A fill may have come before the refusal: the order waits no more, but its user does.
  const bool isCurrent = order->MessageID() == MessageResult.nMessageID,
             isLate = isAsked && isRefused && !isCurrent;
  // How an order has ended is told once.
  bool isNews = isLate || (isCurrent && (isRefused || !order->IsClosed()));
  // A result that the order still waits for goes into it the usual way. A late refusal also ends
  // its own request by message ID, since the order has a different one by now.
  TOrderList::Update(*order, [&] {
    order->NewMessageResult(MessageResult);
    if (isLate) order->EndRequest(MessageResult.nMessageID, MessageResult.strMessage);
  });
  // The server has not named it since it may have ended, nor does it take a cancellation.
  const bool hasLeft = MessageResult.ResultCode != TOrderEventStatus::NotConnectedServer;
  // Three things together mark the order as missing: a cancellation was refused, the request did
  // reach the server, and the order may have ended unseen. A refusal for lack of a connection says
  // nothing of the order.
  if (isRefused && isCancel && hasLeft && MayHaveEnded(*order)) order->SetMissing();
  ExplainRejection(*order, MessageResult.strMessage);
  if (isRefused) {
    SendStatistic(TStatisticType::stStatusOrders, MessageResult.strMessage, CorretoraName(),
                  OriginAndType(*order));
    // The positions follow before the closing is given up and before waiting cancellations are
    // looked at.
    UpdatePositions(*order, brokerage, false);
    AbortCancelThenZero(*order);
    // Joined with |=, which does not cut short, so the check runs even if there is news already.
    isNews |= VerifyWaitingToCancel(*order);  // it may have waited for just this answer
    LogRoteamento(RecordText("TRoteamentoAccount.NewMessageResult Rejected : Message=",
                             MessageResult.strMessage, " KestroID=", order->KestroID()));
  } else if (MessageResult.ResultCode == TOrderEventStatus::SentToKrellProxy) {
    LogRoteamento(RecordText("TRoteamentoAccount.NewMessageResult Proxy: Message=", MessageResult.strMessage,
                             " KestroID=", order->KestroID()));
  }
  return isNews ? order : nullptr;
}

// ---- Orders that wait for a report to be cancelled

bool TRoteamentoAccount::IsOrder(const TOrderIDs& waiting, const TRoteamentoOrder& Order) {
  return IsSameOrder(waiting.strClOrdID, Order.ClOrdID(), waiting.nKestroID, Order.KestroID());
}

// The asset in the account, in the sub-account and in the wallet, for hedge 0. Each entry can be
// null, so callers must test them one by one.
std::array<TRoteamentoBasicAsset*, 3> TRoteamentoAccount::PositionsOf(const TRoteamentoOrder& Order) const {
  const TRoteamentoBasicPosition* const wallet = WalletPosition(Order.SubConta(), Order.WalletID());
  return {GetPositionAsset(Order.AssetID(), 0), GetSubPositionAsset(Order.SubConta(), Order.AssetID(), 0),
          wallet ? wallet->GetBasicAsset(Order.AssetID(), 0) : nullptr};
}

bool TRoteamentoAccount::VerifyWaitingToCancel(TRoteamentoOrder& Order) {
  if (m_lstWaitingToCancelOrders.empty()) return false;
  bool isStuck = false;
  const auto waiting = std::ranges::find_if(m_lstWaitingToCancelOrders,
                                            [&](const TOrderIDs& ids) { return IsOrder(ids, Order); });
  // An order waits on while it is open but cannot be cancelled yet. As soon as it can be, or is
  // closed, it leaves the list.
  if (waiting != m_lstWaitingToCancelOrders.end() && (Order.IsClosed() || Order.CanBeCancelled())) {
    m_lstWaitingToCancelOrders.erase(waiting);
    // True if a cancellation was due and could not be sent, which the user has to hear of. The
    // order of the terms matters: nothing is sent for a closed order or without a password.
    isStuck = !Order.IsClosed() && !m_strPasswordToCancel.empty() && !SendPendingCancel(Order);
    if (isStuck) RefuseCancellation(Order);
  }
  UpdateAssetCancelOrders(Order);
  // The password is kept while others wait. It is cleared after the sending above, which still
  // reads it.
  if (!m_lstWaitingToCancelOrders.empty()) return isStuck;
  ClearCancelThenZero();
  LogRoteamento(RecordText("TRoteamentoAccount.VerifyWaitingToCancel ClearCancelThenZero : CorretoraID=",
                           m_nCorretoraID, " AccountID=", m_strAccountID));
  return isStuck;
}

// Adds the orders waiting to be cancelled to today's open orders that have been undecided since
// the given moment: 2 and 3 make 5.
size_t TRoteamentoAccount::AnswersOwed(platform::BootTime Clock) const {
  const auto undecided =
      std::ranges::count_if(m_lstOrdersToday.OpenOrders(),
                            [Clock](const TRoteamentoOrder& order) { return order.IsUndecidedSince(Clock); });
  return m_lstWaitingToCancelOrders.size() + static_cast<size_t>(undecided);
}

void TRoteamentoAccount::EndWaitingCancellations(bool bSend) {
  // The member is emptied first, so that calls made from here can change it without disturbing the
  // walk.
  for (const TOrderIDs& waiting : std::exchange(m_lstWaitingToCancelOrders, {})) {
    TRoteamentoOrder* const order = GetOrder(waiting.strClOrdID, waiting.nKestroID);
    // Orders that are gone or over need neither a cancellation nor a word to the user.
    if (!order || order->IsClosed()) continue;
    // SendCancel names the order by its ClOrdID, so one that has none yet cannot be cancelled.
    if (bSend && !order->ClOrdID().empty()) {
      TOrderList::Update(*order, [order] { order->ForgetRequest(); });
      // Once sent, the answer decides. If sending fails, the refusal below is set and told, just
      // as when nothing was to be sent.
      if (SendPendingCancel(*order)) continue;
    }
    RefuseCancellation(*order);
    TellOrder(order);
  }
}

bool TRoteamentoAccount::SendPendingCancel(const TRoteamentoOrder& Order) {
  // An unknown source stays unknown; any other is replaced by RoteamentoManager.
  const TOrderSourceType origin = m_ostOrderSourceToCancel == TOrderSourceType::Unknown
                                      ? TOrderSourceType::Unknown
                                      : TOrderSourceType::RoteamentoManager;
  std::string error;
  // Kept for the log, as the answer may come during SendCancel and change the status.
  const std::string status = KrellOrderStatusToString(Order.Status());
  // First: what waits for the answer would follow at once.
  for (TRoteamentoBasicAsset* const asset : PositionsOf(Order)) {
    if (asset) asset->AddToPendingCancelResponse(Order.ClOrdID());
  }
  if (!m_Corretora.SendCancel(m_strAccountID, Order.ClOrdID(), m_strPasswordToCancel, origin,
                              Order.OperatorID(), Order.WalletID(), error)) {
    // The positions were told above to wait for an answer that will not come now, so their closing
    // is given up if the order is still open.
    AbortCancelThenZero(Order);
    return false;
  }
  LogRoteamento(RecordText("TRoteamentoAccount.VerifyWaitingToCancel SendCancel : CorretoraID=",
                           m_nCorretoraID, " AccountID=", m_strAccountID, " ClOrdID=", Order.ClOrdID(),
                           " KestroID=", Order.KestroID(), " Status=", status));
  return true;
}

void TRoteamentoAccount::RemovePendingCancelOrder(const TRoteamentoOrder& Order) {
  const auto waiting = std::ranges::find_if(m_lstWaitingToCancelOrders,
                                            [&](const TOrderIDs& ids) { return IsOrder(ids, Order); });
  // An order that does not wait changes nothing and is not logged.
  if (waiting == m_lstWaitingToCancelOrders.end()) return;
  m_lstWaitingToCancelOrders.erase(waiting);
  LogRoteamento(RecordText("TRoteamentoAccount.RemovePendingCancelOrder  BrokerID=", m_nCorretoraID,
                           " Conta=", m_strAccountID, " ClOrdID=", Order.ClOrdID(),
                           " MessageID=", Order.MessageID(), " KestroID=", Order.KestroID(),
                           " RemainCount=", m_lstWaitingToCancelOrders.size()));
}

void TRoteamentoAccount::UpdateAssetCancelOrders(const TRoteamentoOrder& Order) {
  for (TRoteamentoBasicAsset* const asset : PositionsOf(Order)) {
    // Runs for closed orders and for those that still wait, so that each position can follow what
    // is left to cancel.
    if (asset) asset->UpdateCancelOrders(Order);
  }
}

}  // namespace kestro
