// How the position in one asset is closed: by one order at a time, perhaps after others were cancelled.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/client/IKrellSession.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/OrderListU.h"
#include "routing/positions/IPositionAccount.h"
#include "routing/positions/RoteamentoBasicAssetU.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingTexts.h"

namespace kestro {
namespace {

std::string AssetText(std::string_view key) { return TTranslator::Translate("RoteamentoBasicAssetU", key); }

// An order that can still be cancelled.
bool IsWorking(TKrellOrderStatus status) {
  return status == TKrellOrderStatus::New || status == TKrellOrderStatus::PartiallyFilled ||
         status == TKrellOrderStatus::ScheduledOrder;
}

template <class ID>
bool IsSharedPart(const ID& held, const ID& sold) {
  return held == ID() || sold == ID() || held == sold;
}

// The least that exchanges take. There is no most: whoever holds a position has to get out of it.
bool IsEnoughToClose(const TTradedAsset& asset, int64_t quantity, double price) {
  if (price <= 0) price = asset.Quote().GetClose();
  const double value = price * static_cast<double>(quantity) * asset.QtdRotIncrement();
  return quantity >= asset.MinRotOrderQtd() && (price <= 0 || value >= asset.Info().dMinNotional);
}

}  // namespace

bool TRoteamentoBasicAsset::CanZeroPosition(std::string& strMessage, TPositionType ptPositionType,
                                            double dPrice) const {
  const int64_t open = GetQtdHeld(ptPositionType);
  if (open == 0) {
    strMessage = NothingToCloseText(ptPositionType);
    return false;
  }
  const TTradedAsset* const asset = IsRerize() ? Asset() : nullptr;
  if (asset && (asset->IsRerizeSpot() || !asset->IsBinance()) &&
      !IsEnoughToClose(*asset, std::abs(open), dPrice)) {
    strMessage = AssetText("ErrorEnoughPosition");
    return false;
  }
  return !HasZeroOrder(strMessage, ptPositionType) && !HasPendingCancel(strMessage);
}

std::string TRoteamentoBasicAsset::NothingToCloseText(TPositionType ptPositionType) const {
  if (IsInDoubt(ptPositionType)) return AssetText("ErrorPositionInDoubt");
  return IsRerize() ? AssetText("TarnvelNoPosition") : RoutingText("ErrorNoPosition");
}

// An account holds what its sub-accounts and wallets do, too: an order for all of it may sell what any of
// them holds.
std::vector<const TRoteamentoOrder*> TRoteamentoBasicAsset::FindZeroOrders(
    TPositionType ptPositionType) const {
  std::vector<const TRoteamentoOrder*> orders;
  const IPositionAccount* const account = m_Position.FindAccount();
  if (!account) return orders;
  const TAccountDescription& who = GetAccountDesc();
  const TKrellOrderSide closing =
      GetQtdHeld(ptPositionType) > 0 ? TKrellOrderSide::Sell : TKrellOrderSide::Buy;
  for (const TRoteamentoOrder& order : account->PositionOrders(IsReplay()).OpenOrders()) {
    if (order.IsClosing() && !order.IsMissing() && order.Side() == closing &&
        IsSharedPart(who.strSubAccountID, order.SubConta()) &&
        IsSharedPart(who.nWalletID, order.WalletID()) &&
        m_Position.GetBasicAsset(order.AssetID(), m_nHedgeID) == this) {
      orders.push_back(&order);
    }
  }
  return orders;
}

int64_t TRoteamentoBasicAsset::GetQtdToClose(TPositionType ptPositionType) const {
  const int64_t held = GetQtdHeld(ptPositionType);
  int64_t left = std::abs(held);
  for (const TRoteamentoOrder* const order : FindZeroOrders(ptPositionType))
    left -= std::clamp<int64_t>(order->MostLeavesQtd(), 0, left);
  return held > 0 ? left : -left;
}

bool TRoteamentoBasicAsset::HasZeroOrder(std::string& strMessage, TPositionType ptPositionType) const {
  const std::optional<TZeroOrder> order = ZeroOrder(ptPositionType);
  if (!order) return false;
  const bool isUnclear =
      order->ClockAsked != platform::kNever && order->ClockAsked < g_ClockRoutingLogin.load();
  strMessage = AssetText(isUnclear                  ? "ErrorZeroUnclear"
                         : IsWorking(order->Status) ? "ErrorZeroExec"
                                                    : "ErrorZeroSent");
  return true;
}

bool TRoteamentoBasicAsset::IsZeroOrder(const TRoteamentoOrder& Order) const {
  return Order.IsClosing() || (m_ZeroOrder && m_ZeroOrder->Is(Order));
}

bool TRoteamentoBasicAsset::HasPendingCancel(std::string& strMessage) const {
  if (m_lstPendingCancelResponse.empty()) return false;
  strMessage = AssetText("WaitingReceiveCancel");
  return true;
}

std::optional<std::string> TRoteamentoBasicAsset::CanAbortZeroOrder() const {
  const std::optional<TZeroOrder> order = ZeroOrder(TPositionType::ptUndefined);
  if (!order || !IsWorking(order->Status)) return std::nullopt;
  return order->strClOrdID;
}

TRoteamentoBasicAsset::TZeroOrder::TZeroOrder(const TRoteamentoOrder& Order)
    : strClOrdID(Order.ClOrdID()),
      nKestroID(Order.KestroID()),
      Status(Order.Status()),
      ClockAsked(Order.IsUnanswered() ? Order.ClockLastStatus() : platform::kNever) {}

bool TRoteamentoBasicAsset::TZeroOrder::Is(const TRoteamentoOrder& Order) const {
  return IsSameOrder(strClOrdID, Order.ClOrdID(), nKestroID, Order.KestroID());
}

void TRoteamentoBasicAsset::AddZeroPositionOrder(const TRoteamentoOrder& Order) {
  m_ZeroOrder.emplace(Order);
}

std::optional<TRoteamentoBasicAsset::TZeroOrder> TRoteamentoBasicAsset::ZeroOrder(
    TPositionType ptPositionType) const {
  if (m_ZeroOrder || GetQtdToClose(ptPositionType) != 0) return m_ZeroOrder;
  const std::vector<const TRoteamentoOrder*> others = FindZeroOrders(ptPositionType);
  return others.empty() ? std::nullopt : std::optional<TZeroOrder>(*others.front());
}

void TRoteamentoBasicAsset::UpdateZeroOrder(const TRoteamentoOrder& Order) {
  if (!m_ZeroOrder || !m_ZeroOrder->Is(Order)) return;
  if (!Order.IsClosed() && !Order.IsMissing()) {
    m_ZeroOrder.emplace(Order);
    return;
  }
  m_ZeroOrder.reset();
  // The position that contains its last fill may still have to come.
  const int64_t told = m_LastTold.nEventID, last = Order.LastEventID();
  LogRoteamento(RecordText(ClassName(), ".UpdateZeroOrder : ", GetAccountDesc().ToLogString(),
                           " PendingEventID=", last > told ? last : 0, " PosEventID=", told,
                           " OrderEventID=", last));
}

void TRoteamentoBasicAsset::AddToPendingCancelResponse(const std::string& strClOrdID) {
  if (strClOrdID.empty() || std::ranges::count(m_lstPendingCancelResponse, strClOrdID) > 0) return;
  m_lstPendingCancelResponse.push_back(strClOrdID);
}

void TRoteamentoBasicAsset::UpdateCancelOrders(const TRoteamentoOrder& Order) {
  if (Order.IsClosed()) std::erase(m_lstPendingCancelResponse, Order.ClOrdID());
  IRoutingEvents* const events = g_RoutingEvents;
  if (!m_PendingOrder || !events) return;
  const IPositionAccount* const account = m_Position.FindAccount();
  const bool isAwaited = !m_lstPendingCancelResponse.empty(),
             isCancelling = account && account->HasPendingCancelOrders(m_AssetID, GetAccountDesc().nWalletID);
  LogRoteamento(RecordText(ClassName(), ".UpdateCancelOrders : ", GetAccountDesc().ToLogString(), " AssetID=",
                           m_AssetID.ToString(), " CancelResp=", isAwaited, " NotPending=", !isCancelling));
  if (isAwaited || isCancelling) return;
  events->ZeroAfterCancels(*std::exchange(m_PendingOrder, std::nullopt));
}

void TRoteamentoBasicAsset::KeepZeroOrder(const TOrderList& Orders) {
  if (!m_ZeroOrder) return;
  const TRoteamentoOrder* const order =
      Orders.Find(m_ZeroOrder->strClOrdID, TMessageID::None, m_ZeroOrder->nKestroID);
  if (!order || order->IsMissing()) m_ZeroOrder.reset();
}

bool TRoteamentoBasicAsset::ClearCancelThenZero() {
  const bool isIdle = m_lstPendingCancelResponse.empty() && !m_PendingOrder;
  m_lstPendingCancelResponse.clear();
  m_PendingOrder.reset();
  return !isIdle;
}

}  // namespace kestro
