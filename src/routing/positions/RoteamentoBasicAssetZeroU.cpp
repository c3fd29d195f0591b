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

// Decides whether the position in one asset may be closed now, keeps track of the order that
// closes it, and holds a zero or a reverse back until the cancels before it are confirmed.
// CanZeroPosition makes the decision and writes a text for each refusal.
// AddToPendingCancelResponse and SetPendingOrder set up the wait; UpdateCancelOrders then shortens
// it with every closed order and, once nothing is left, hands the stored request to
// g_RoutingEvents. m_ZeroOrder records the closing order that was added here; without it, closing
// orders found in the account stand in when they cover the whole position.
std::string AssetText(std::string_view key) { return TTranslator::Translate("RoteamentoBasicAssetU", key); }

// An order that can still be cancelled.
bool IsWorking(TKrellOrderStatus status) {
  return status == TKrellOrderStatus::New || status == TKrellOrderStatus::PartiallyFilled ||
         status == TKrellOrderStatus::ScheduledOrder;
}

// A default ID on either side means no particular part, so it overlaps with whatever the other
// side names. Two IDs that are both set must be equal: "A" against "B" is no match, "A" against an
// empty one is.
template <class ID>
bool IsSharedPart(const ID& held, const ID& sold) {
  return held == ID() || sold == ID() || held == sold;
}

std::string ListText(const std::vector<std::string>& ids) {
  // Keeps the log line short: 14 IDs are still written out, 15 give the fixed text.
  constexpr size_t kMostShown = 14;
  if (ids.size() > kMostShown) return "[too many]";
  std::string text;
  for (const std::string& id : ids) text += (text.empty() ? "" : ",") + id;
  return "[" + text + "]";
}

// The least that exchanges take. There is no most: whoever holds a position has to get out of it.
bool IsEnoughToClose(const TTradedAsset& asset, int64_t quantity, double price) {
  // Zero or less counts as no price, and the close takes its place. If that is missing too, the
  // value cannot be tested and the quantity alone decides.
  if (price <= 0) price = asset.Quote().GetClose();
  // Example: 2 at a price of 10 with an increment of 0.5 are worth 10, which is just enough for a
  // dMinNotional of 10.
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
  // The minimum is tested for Rerize assets alone; for others the pointer stays null and the test
  // is skipped.
  const TTradedAsset* const asset = IsRerize() ? Asset() : nullptr;
  if (asset && (asset->IsRerizeSpot() || !asset->IsBinance()) &&
      !IsEnoughToClose(*asset, std::abs(open), dPrice)) {
    strMessage = AssetText("ErrorEnoughPosition");
    return false;
  }
  // Both calls write strMessage when they find something. A closing order is asked for first, so
  // its text wins over that of a waiting cancel.
  return !HasZeroOrder(strMessage, ptPositionType) && !HasPendingCancel(strMessage);
}

std::string TRoteamentoBasicAsset::NothingToCloseText(TPositionType ptPositionType,
                                                      const ZeroOrderRec& Zero) const {
  // Doubt has to be tested first: a quantity of 0 that is in doubt must not be reported as having
  // no position.
  if (IsInDoubt(ptPositionType)) return AssetText("ErrorPositionInDoubt");
  if (IsRerize()) return AssetText("TarnvelNoPosition");
  if (Zero.bHasCanceledOrders) return {};  // there was something to do, and it is done
  // Open orders are looked up when the request was to cancel first. A plain zero says nothing
  // about orders and gets ErrorNoPosition.
  const bool hasOrders = !Zero.bFromCancelThen || GetQtdOpenOrders(TKrellOrderSide::Unknown) != 0;
  return RoutingText(hasOrders ? "ErrorNoPosition" : "ErrorNoOrderOrPosition");
}

// An account holds what its sub-accounts and wallets do, too: an order for all of it may sell what any of
// them holds.
std::vector<const TRoteamentoOrder*> TRoteamentoBasicAsset::FindZeroOrders(
    TPositionType ptPositionType) const {
  // The result points to orders that it does not own, so use it at once and do not store it.
  std::vector<const TRoteamentoOrder*> orders;
  const IPositionAccount* const account = m_Position.FindAccount();
  if (!account) return orders;
  const TAccountDescription& who = GetAccountDesc();
  // A held quantity of 0 also ends up with Buy. ZeroOrder can ask in that state, because nothing
  // is left to close then either.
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
  // Each order takes off at most what is left, so the rest never changes sign. Held -10 with open
  // quantities of 4 and 8: 10 becomes 6, the 8 is cut to 6, and 0 remains.
  for (const TRoteamentoOrder* const order : FindZeroOrders(ptPositionType))
    left -= std::clamp<int64_t>(order->MostLeavesQtd(), 0, left);
  return held > 0 ? left : -left;
}

bool TRoteamentoBasicAsset::HasZeroOrder(std::string& strMessage, TPositionType ptPositionType) const {
  const std::optional<TZeroOrder> order = ZeroOrder(ptPositionType);
  if (!order) return false;
  // An order that is still unanswered and was asked before the current login gets the unclear
  // text, whatever its status says. kNever marks an answered order and must not be compared as a
  // time.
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
  // No closing order and one that is not working yet look the same to the caller: neither yields
  // an ID to cancel.
  if (!order || !IsWorking(order->Status)) return std::nullopt;
  return order->strClOrdID;
}

// The fields are read once and do not follow the order, so UpdateZeroOrder has to build the record
// anew at each change.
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
  // The recorded order goes first. Without one, a part that is still uncovered gives nothing: held
  // 10 with a closing order for 4 leaves 6, and a further zero is not held up by that order.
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
  // With the position at event 40 and the order at 42, event 42 is awaited. If the position is
  // already at 42, its fill is included and nothing new is awaited.
  if (last > told) m_nAwaitedEventID = last;
  LogRoteamento(RecordText(ClassName(), ".UpdateZeroOrder : ", GetAccountDesc().ToLogString(),
                           " PendingEventID=", last > told ? last : 0, " PosEventID=", told,
                           " OrderEventID=", last));
}

void TRoteamentoBasicAsset::AddToPendingCancelResponse(const std::string& strClOrdID) {
  // The wait ends when closed orders have taken their IDs off this list, so an ID that names no
  // order must not get in.
  if (strClOrdID.empty() || std::ranges::count(m_lstPendingCancelResponse, strClOrdID) > 0) return;
  m_lstPendingCancelResponse.push_back(strClOrdID);
}

void TRoteamentoBasicAsset::SetPendingOrder(ReverseOrderRec Order) {
  // Read before the order is moved away. ReverseAfterCancels compares this quantity with the later
  // one to learn what has traded meanwhile.
  const int64_t held = GetQtdHeld(Order.ptPositionType);
  m_PendingOrder = TPendingReverse{std::move(Order), held};
}

void TRoteamentoBasicAsset::UpdateCancelOrders(const TRoteamentoOrder& Order) {
  // An order that is still open keeps its ID on the list, and so keeps the request waiting.
  if (Order.IsClosed()) std::erase(m_lstPendingCancelResponse, Order.ClOrdID());
  IRoutingEvents* const events = g_RoutingEvents;
  if (std::holds_alternative<std::monostate>(m_PendingOrder) || !events) return;
  const IPositionAccount* const account = m_Position.FindAccount();
  const bool isAwaited = !m_lstPendingCancelResponse.empty(),
             isCancelling = account && account->HasPendingCancelOrders(m_AssetID, GetAccountDesc().nWalletID);
  const std::string state = IsOfWallet()
                                ? RecordText(" CancelResp=", isAwaited, " NotPending=", !isCancelling)
                                : RecordText(" PendingOrdersCancelCount=", m_lstPendingCancelResponse.size(),
                                             " Orders=", ListText(m_lstPendingCancelResponse),
                                             " Pending=", account && account->HasPendingCancelOrders());
  LogRoteamento(RecordText(ClassName(), ".UpdateCancelOrders : ", GetAccountDesc().ToLogString(),
                           " AssetID=", m_AssetID.ToString(), state));
  if (isAwaited || isCancelling) return;
  // Emptied before the call, so that the request goes out once even if the call leads back here.
  auto pending = std::exchange(m_PendingOrder, {});
  if (auto* const zero = std::get_if<ZeroOrderRec>(&pending)) {
    events->ZeroAfterCancels(std::move(*zero));
  } else {
    ReverseAfterCancels(std::get<TPendingReverse>(std::move(pending)));
  }
}

// An order may have traded before it was cancelled. What it has closed is not sold again, and a position that
// it has turned around stays as it is.
void TRoteamentoBasicAsset::ReverseAfterCancels(TPendingReverse Pending) const {
  auto& [reverse, before] = Pending;
  const int64_t held = GetQtdHeld(reverse.ptPositionType);
  // Gives up when a position has appeared where there was none, or its sign has changed: 10 before
  // and -2 now sends nothing.
  if (held != 0 && (before == 0 || (held > 0) != (before > 0))) return;
  const bool isInDoubt = held == 0 && IsInDoubt(reverse.ptPositionType);  // it is refused, and its user told
  if (reverse.nParcQtd != -1 && !isInDoubt) {                             // -1 means all
    // Example: 10 before, 6 now and 8 to do leaves 4. A position that has grown takes nothing off,
    // because the difference is held at 0.
    reverse.nParcQtd -= std::max<int64_t>(std::abs(before) - std::abs(held), 0);
    if (reverse.nParcQtd <= 0) return;
  }
  g_RoutingEvents.load()->ReverseAfterCancels(std::move(reverse));
}

void TRoteamentoBasicAsset::KeepZeroOrder(const TOrderList& Orders) {
  if (!m_ZeroOrder) return;
  const TRoteamentoOrder* const order =
      Orders.Find(m_ZeroOrder->strClOrdID, TMessageID::None, m_ZeroOrder->nKestroID);
  // An order that the list still has leaves the record as it is; its status is not refreshed here.
  if (!order || order->IsMissing()) m_ZeroOrder.reset();
}

bool TRoteamentoBasicAsset::ClearCancelThenZero() {
  // Worked out before the clearing, since the result tells whether there was something to drop.
  const bool isIdle =
      m_lstPendingCancelResponse.empty() && std::holds_alternative<std::monostate>(m_PendingOrder);
  m_lstPendingCancelResponse.clear();
  m_PendingOrder = {};
  return !isIdle;
}

}  // namespace kestro
