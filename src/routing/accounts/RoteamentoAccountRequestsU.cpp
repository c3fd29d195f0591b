// What users ask of an account: new orders, changes, cancellations, the end of a position.

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingTexts.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

std::string UserText(std::string_view key) { return TTranslator::Translate("RoteamentoAccountU", key); }

// It is open, and its next report has to be awaited.
bool IsReportAwaited(const TRoteamentoOrder& order) {
  // A closed order is awaited by nobody, even if a request on it is still marked pending, so the
  // closed test comes first.
  return !order.IsClosed() && (order.IsRequestPending() || IsPendingStatus(order.Status()));
}

// Why an order can be neither changed nor cancelled now. `strState`: because of what it is otherwise.
std::string UnchangeableText(const TRoteamentoOrder* order, std::string_view strState) {
  // The null test has to come first because the lines below dereference the order. `strState` is a
  // translation key, not finished text, and is used only when the order is neither closed nor
  // waiting for a report.
  if (!order) return UserText("ErrorOrderNotFound");
  if (order->IsClosed()) return RoutingText("ErrorOrderClosed");
  return IsReportAwaited(*order) ? RoutingText("ErrorOrderUnanswered") : UserText(strState);
}

// Zero comes out as Sell, so callers rule out a zero quantity before they rely on the result.
TKrellOrderSide SideOf(int64_t held) { return held > 0 ? TKrellOrderSide::Buy : TKrellOrderSide::Sell; }
TKrellOrderSide OppositeOf(TKrellOrderSide side) {
  return side == TKrellOrderSide::Buy ? TKrellOrderSide::Sell : TKrellOrderSide::Buy;
}

}  // namespace

// ---- Single orders

TRoteamentoOrder& TRoteamentoAccount::AddLocalOrder(const KrellNewOrderRec& Order, bool bOCOExit) {
  // Nothing is checked here: limits, sub-account and price are the caller's business. The list of
  // the asset takes ownership of the order, and the returned reference points to the object in
  // that list.
  auto order = std::make_unique<TRoteamentoOrder>(*this, Order, bOCOExit);
  order->SetLastUserOrigin(Order.ostOrigin);
  return ListOf(Order.AssetID).Add(std::move(order));
}

// Returns null with the reason in `strMessage` when the order is refused. On success the message
// stays as the checks left it and the order belongs to the account's list, so the caller must not
// delete it.
TRoteamentoOrder* TRoteamentoAccount::AddOrderMessage(const KrellNewOrderRec& Order,
                                                      std::string& strMessage) {
  strMessage.clear();
  // The sub-account is tested first and the second check is skipped if it fails, so the message
  // names the first obstacle. Both must pass before the order is added, since nothing here takes
  // it out again.
  if (!CheckOfficeSubAccount(Order.strSubAccountID, strMessage) ||
      !CanSendOrder(Order.AssetID, Order.Side, Order.dPrice, Order.TipoOrdem, strMessage, Order.nQtd,
                    Order.dStopPrice)) {
    return nullptr;
  }
  TRoteamentoOrder& order = AddLocalOrder(Order, false);
  UpdatePositions(order, {}, false);
  return &order;
}

// Unlike AddOrderMessage, this neither checks the order nor updates positions, and its result is
// never null.
TRoteamentoOrder* TRoteamentoAccount::NewOrderOCO(const KrellNewOrderRec& Order) {
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TRoteamentoAccount.NewOrderOCO : New : BrokerID=", m_nCorretoraID,
                              " Conta=", m_strAccountID, " Subconta=", Order.strSubAccountID,
                              " ClOrdID=", Order.strClOrdID, " MessageID=", Order.nMessageID,
                              " KestroID=", Order.nKestroID,
                              " Status=", KrellOrderStatusToString(TKrellOrderStatus::ClientCreated)));
  }
  return &AddLocalOrder(Order, true);
}

// The order is looked up by its ClOrdID alone, so one without a matching ClOrdID is reported as
// not found. The change is recorded on the order itself; no second order is created.
TRoteamentoOrder* TRoteamentoAccount::AddOrderChange(std::string_view strClOrdID, TMessageID nMessageID,
                                                     double dNewPrice, double dNewStopPrice, int64_t nNewQtd,
                                                     std::string& strMessage, TOrderSourceType Origin) {
  strMessage.clear();
  TRoteamentoOrder* const order = GetOrder(strClOrdID, TLocalOrderID::None);
  if (!order || !order->CanBeChanged()) {
    strMessage = UnchangeableText(order, "ErrorOrderInvalidStateEdit");
    return nullptr;
  }
  TOrderList::Update(*order, [&] {
    order->SetLastUserOrigin(Origin);
    // The quantity goes before the two prices here, the reverse of this method's own parameter
    // order.
    order->AddOrderChange(nMessageID, nNewQtd, dNewPrice, dNewStopPrice);
  });
  // Ties the message ID of the request to the order, so that an answer carrying only that ID can
  // be matched. AddOrderCancel fills the same map, with an extra `true` that marks a cancellation.
  m_dctRequestedOrders[nMessageID] = {order->ClOrdID()};
  UpdatePositions(*order, {}, false);
  return order;
}

// Works like AddOrderChange, but also logs an error when the order is still waiting for an earlier
// report. An unknown or closed order only gives the caller a text.
bool TRoteamentoAccount::AddOrderCancel(std::string_view strClOrdID, TMessageID nMessageID,
                                        std::string& strMessage, TOrderSourceType Origin) {
  strMessage.clear();
  TRoteamentoOrder* const order = GetOrder(strClOrdID, TLocalOrderID::None);
  if (!order || !order->CanBeCancelled()) {
    strMessage = UnchangeableText(order, "ErrorOrderInvalidStateCancel");
    if (order && IsReportAwaited(*order)) {
      // Chooses the wording of the log only. A pending change to quantity 0 counts as a
      // cancellation, just like an explicit cancel request.
      const bool isCancelled =
          order->ExecType() == TKrellExecType::CancelRequest || order->ChangingQtd() == 0;
      LogError(RecordText(
          "TRoteamentoAccount.AddOrderCancel : ",
          isCancelled ? "Ordem já está aguardando cancelamento : " : "Ordem aguardando atualização : ",
          order->ToStringShort()));
    }
    return false;
  }
  TOrderList::Update(*order, [&] {
    order->SetLastUserOrigin(Origin);
    order->AddCancel(nMessageID);
  });
  m_dctRequestedOrders[nMessageID] = {order->ClOrdID(), true};
  UpdatePositions(*order, {}, false);
  return true;
}

// Queues orders for cancellation without sending anything. Origin and password are kept once for
// the whole queue, so a later call replaces them for orders queued earlier too.
void TRoteamentoAccount::AddPendingCancelOrders(const std::vector<TRoteamentoOrder*>& lstOrders,
                                                TOrderSourceType Origin, const TSecretText& strSenha,
                                                std::string_view strSubAccountID) {
  // Leaving here keeps an empty call from overwriting the origin and password of orders already
  // waiting.
  if (lstOrders.empty()) return;
  m_ostOrderSourceToCancel = Origin;
  m_strPasswordToCancel = strSenha;
  std::string ids;
  for (const TRoteamentoOrder* const order : lstOrders) {
    // The log lists each order passed in, including those skipped below because they are already
    // waiting.
    ids += " " + IdToStr(order->KestroID());
    // The queue is searched afresh for each order, so an order that occurs twice in `lstOrders` is
    // also queued only once.
    const auto isThis = [&](const TOrderIDs& waiting) { return IsOrder(waiting, *order); };
    if (std::ranges::any_of(m_lstWaitingToCancelOrders, isThis)) continue;
    // IDs are stored instead of the pointer, so an entry does not depend on the order object
    // staying alive.
    m_lstWaitingToCancelOrders.push_back(
        {order->ClOrdID(), order->KestroID(), order->AssetID(), order->WalletID()});
  }
  LogRoteamento(RecordText("TRoteamentoAccount.AddPendingCancelOrders : AccountID=", m_strAccountID,
                           " SubAccountID=", strSubAccountID, " Feed=", FeedID(),
                           " UserType=", GetUserTypeText(m_utUserType), " KestroID=", ids,
                           " QtdPeding=", lstOrders.size()));
}

// ---- Positions

// Orders that name no wallet belong to the general one.
TRoteamentoBasicPosition* TRoteamentoAccount::WalletPosition(std::string_view strSubAccountID,
                                                             int64_t nWalletID) const {
  // Without a wallet manager there is no position to return, so callers have to expect null.
  IWalletManager* const wallets = g_WalletManager;
  if (!wallets) return nullptr;
  const TAccountDescription who{.nCorretoraID = m_nCorretoraID,
                                .strAccountID = m_strAccountID,
                                .strSubAccountID = std::string(strSubAccountID),
                                .nWalletID = nWalletID};
  return nWalletID != 0 ? wallets->GetWalletByDescription(who) : wallets->GetWalletDefault(who);
}

// The position that a description means, and what it holds of an asset.
TRoteamentoAccount::TOpenPosition TRoteamentoAccount::FindOpenPosition(const TAccountDescription& AccDesc,
                                                                       const TAssetIdentifier& AssetID,
                                                                       int32_t nHedgeID) const {
  // A sub-account without a position of its own falls back to the position of the whole account.
  TRoteamentoBasicPosition* position = SubPosition(AccDesc.strSubAccountID);
  if (!position) position = m_Position.get();
  if (AccDesc.nWalletID != 0) {
    // A wallet replaces whatever was found above, even with null: an unknown wallet must not end
    // up closing the account's position. Its assets are looked up under hedge ID 0, whatever the
    // caller passed.
    position = WalletPosition(AccDesc.strSubAccountID, AccDesc.nWalletID);
    nHedgeID = 0;
  }
  // The asset can be null while the position is set, but never the other way round. Callers that
  // have tested the asset may therefore use the position.
  return {position, position ? position->GetBasicAsset(AssetID, nHedgeID) : nullptr};
}

std::string TRoteamentoAccount::NoPositionText() const {
  return m_bIsRerize ? UserText("TarnvelNoPosition") : RoutingText("ErrorNoPosition");
}

// Last step of closing and reversing: settles price and type, then adds the order.
// `position.Position` must not be null. The order is taken by value, so the caller's record stays
// unchanged.
TRoteamentoOrder* TRoteamentoAccount::AddPositionOrder(const TOpenPosition& position, KrellNewOrderRec order,
                                                       double dPrice, std::string& strMessage) {
  // A price of -1 means "at market". If the asset accepts no market orders, the computed market
  // price becomes the limit price; any other value is used as the limit as given.
  if (dPrice == -1) {
    order.dPrice = GetMarketOrderPrice(order.AssetID, order.Side);
    order.TipoOrdem = CanSendMarketOrder(order.AssetID) ? TKrellOrderType::Market : TKrellOrderType::Limit;
  } else {
    order.dPrice = dPrice;
    order.TipoOrdem = TKrellOrderType::Limit;
  }
  // Without a price a limit order would sell for nothing.
  if (order.TipoOrdem == TKrellOrderType::Limit && !(order.dPrice > 0 && std::isfinite(order.dPrice))) {
    // NaN lands here too, because it fails the comparison with 0. Market orders skip this test.
    strMessage = TTranslator::Translate("RoteamentoBasicAccountU", "ErrorOrderPriceInvalid");
    return nullptr;
  }
  order.TipoStop = TKrellStopType::Unknown;
  TRoteamentoOrder& added = AddLocalOrder(order, false);
  // The position gets the order held by the list, not the local record, so the order has to be
  // added first.
  position.Position->AddZeroPositionOrder(added);
  return &added;
}

// Closes all or part of a position with one opposite order. The checks run from finding the
// position to its limits, and the first that fails sets the message.
TRoteamentoOrder* TRoteamentoAccount::AddZeroPositionMessage(TMessageID nMessageID, TLocalOrderID nKestroID,
                                                             const ZeroOrderRec& Zero,
                                                             std::string& strMessage) {
  strMessage.clear();
  const TAccountDescription& who = Zero.AccDesc;
  if (!CheckOfficeSubAccount(who.strSubAccountID, strMessage)) return nullptr;
  const TOpenPosition position = FindOpenPosition(who, Zero.AssetID, Zero.nHedgeID);
  // Asked before the missing asset is handled, so an outdated position is reported as such and not
  // as "no position". The asset passed may be null.
  if (position.Position && position.Position->IsOld(position.Asset, strMessage)) return nullptr;
  if (!position.Asset) {
    strMessage = NoPositionText();
    return nullptr;
  }
  if (position.Asset->GetQtdHeld(Zero.ptPositionType) == 0) {
    strMessage = position.Asset->NothingToCloseText(Zero.ptPositionType, Zero);
    return nullptr;
  }
  // For a wallet the hedge ID is 0 again, matching the lookup in FindOpenPosition.
  if (!position.Position->CanZeroPosition(Zero.AssetID, who.nWalletID != 0 ? 0 : Zero.nHedgeID, strMessage,
                                          Zero.ptPositionType, Zero.dPrice))
    return nullptr;
  // The sign gives the direction and nParcQtd the size, with -1 for everything. With -300 open, a
  // request for 500 is cut to 300, one for 100 stays 100, and the side becomes Buy.
  const int64_t open = position.Asset->GetQtdToClose(Zero.ptPositionType);
  const int64_t quantity = Zero.nParcQtd == -1 ? std::abs(open) : std::min(Zero.nParcQtd, std::abs(open));
  // Stops a position that is held but has nothing left to close, and a partial quantity of 0 or
  // below other than -1. It also keeps a zero `open` away from SideOf.
  if (quantity <= 0) {
    strMessage = NoPositionText();
    return nullptr;
  }
  return AddPositionOrder(position,
                          {.nMessageID = nMessageID,
                           .nKestroID = nKestroID,
                           .strSubAccountID = who.strSubAccountID,
                           .AssetID = Zero.AssetID,
                           .nQtd = quantity,
                           .Validade = Zero.btfValidity,
                           .dtValidityDate = Zero.dtValidityDate,
                           .Side = OppositeOf(SideOf(open)),
                           .TradeStrategy = Zero.Strategy,
                           .ostOrigin = Zero.ostOrderSource,
                           .nWalletID = who.nWalletID,
                           .nHedgeID = Zero.nHedgeID},
                          Zero.dPrice, strMessage);
}

// Turns a position round with a single order that closes it and opens the opposite one. It works
// on hedge ID 0 only and always asks for the market price.
TRoteamentoOrder* TRoteamentoAccount::AddReversePositionMessage(TMessageID nMessageID,
                                                                TLocalOrderID nKestroID,
                                                                const ReverseOrderRec& Reverse,
                                                                std::string& strMessage) {
  strMessage.clear();
  const TAccountDescription& who = Reverse.AccDesc;
  const TAssetIdentifier& AssetID = Reverse.AssetID;
  const TPositionType type = Reverse.ptPositionType;
  const TOpenPosition position = FindOpenPosition(who, AssetID, 0);
  if (position.Position && position.Position->IsOld(position.Asset, strMessage)) return nullptr;
  // A missing asset counts as nothing held. Past the next test both the asset and its position are
  // therefore known to exist.
  const int64_t held = position.Asset ? position.Asset->GetQtdHeld(type) : 0;
  if (held == 0) {
    strMessage = position.Asset ? position.Asset->NothingToCloseText(type) : NoPositionText();
    return nullptr;
  }
  if (!CheckOfficeSubAccount(who.strSubAccountID, strMessage) ||
      !position.Position->CanZeroPosition(AssetID, 0, strMessage, type, -1)) {
    return nullptr;
  }
  const int64_t open = position.Asset->GetQtdToClose(type);
  // It closes one operation and opens another, which the limits have to allow. It counts as more of whatever
  // is held there: the account may be long where one of its traders or wallets is short.
  const TKrellOrderSide side = SideOf(held);
  // Tests one position against its own limits, on a copy of its settings with the operation limit
  // lowered by one: a limit of 5 is tested as 4. If the account holds +500 and the wallet -200,
  // the account is tested as a Buy and the wallet as a Sell. Where nothing is held, the side of
  // the position being reversed is used.
  const auto allows = [&](TRoteamentoBasicPosition& limited) {
    const TRoteamentoBasicAsset* const whole = limited.GetBasicAsset(AssetID, 0);
    const int64_t heldThere = whole ? whole->GetQtdHeld(type) : 0;
    TControlRisk settings = limited.ControlRisk();
    --settings.nOperationLimit;
    return limited.CanSendOrderControlRisk(AssetID, heldThere != 0 ? SideOf(heldThere) : side, strMessage,
                                           settings, type, 0, 0);
  };
  // Traders have no limits of their own, only the account does.
  if ((who.nWalletID != 0 && !allows(*position.Position)) || (m_Position && !allows(*m_Position))) {
    // Replaces whatever text the limit check left with one about the reversal.
    strMessage = UserText("ReverseControlRisk");
    return nullptr;
  }
  // With nParcQtd -1, 200 held and 200 to close give an order of 400: half closes, half opens the
  // other side. Any other value is the quantity of the whole order, not of the new position. The
  // closing -1 asks for the market price.
  return AddPositionOrder(
      position,
      {.nMessageID = nMessageID,
       .nKestroID = nKestroID,
       .strSubAccountID = who.strSubAccountID,
       .AssetID = AssetID,
       .nQtd = Reverse.nParcQtd == -1 ? std::abs(held) + std::abs(open) : Reverse.nParcQtd,
       .Validade = m_Corretora.HasValidity(AssetID.nBolsa, TOrderValidity::GoodTillCancel)
                       ? TOrderValidity::GoodTillCancel
                       : TOrderValidity::Day,
       .Side = OppositeOf(side),
       .TradeStrategy = Reverse.Strategy,
       .ostOrigin = Reverse.ostOrderSource,
       .nWalletID = who.nWalletID},
      -1, strMessage);
}

void TRoteamentoAccount::LogControlRisk(const TRoteamentoOrder& Order) const {
  // An order without a wallet, or with one that is not found, logs the account's limits only.
  const TRoteamentoBasicPosition* const wallet =
      Order.WalletID() != 0 ? WalletPosition(Order.SubConta(), Order.WalletID()) : nullptr;
  if (wallet) wallet->LogControlRisk();
  if (m_Position) m_Position->LogControlRisk();
}

}  // namespace kestro
