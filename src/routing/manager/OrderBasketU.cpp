/*
 * Keeps the orders of a basket, follows the quotes of their assets and decides which orders could
 * be sent now. A change of the theoretical auction data leads to ValidateOrders, which stores the
 * outcome in each order and calls BasketChanged when one differs; that tells the subscribers and
 * then the owner, whose callback marks the basket for saving. The routing lock is taken only while
 * orders or brokers are looked up, and is free again when subscribers are called.
 */
#include "routing/manager/OrderBasketU.h"

#include <algorithm>
#include <type_traits>
#include <utility>

#include "assets/AssetU.h"
#include "core/KestroDateUtils.h"
#include "core/TranslatorU.h"
#include "dataload/IDataLoader.h"
#include "records/TestTickersU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/orders/RoutingLock.h"
#include "routing/rules/OrderRules.h"
#include "routing/rules/RotConfigManagerU.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

// The key of the text that says why the order can't be sent now; empty when it can.
std::string_view WhyNotValid(const BasketOrdersRec& order) {
  // The checks run from symbol to stop price and the first that fails gives the reason. Their own
  // messages are dropped, as the basket shows texts of its own.
  std::string ignored;
  const TAssetIdentifier& id = order.AssetID;
  if (!ValidateAtivo(ignored, id, true, order.AccDesc.nCorretoraID, 0, false)) return "InvalidSymbol";
  // On a test ticker all prices and quantities are good.
  const bool isTest = IsTestTicker(id.strTicker);
  const TTradedAsset* const asset = FindTradedAsset(id);
  // Without loaded data there is nothing to check against, so the order counts as valid for the
  // time being. Past this line `asset` may be null only for a test ticker, which is why the lines
  // below ask `isTest` before using it.
  if (!isTest && (!asset || asset->StatusData() == TDataStatus::dsUnloaded)) return "";
  const double close = isTest ? 0 : asset->Quote().GetClose(), tick = isTest ? 0 : asset->MinOrderIncrement();
  const int32_t digits = isTest ? 0 : asset->FloatDigits();
  if (!isTest) {
    const bool isStop = order.TipoOrdem == TKrellOrderType::Stop;
    if (!ValidateOrderPrice(ignored, order.Price, order.dStopPrice, close, order.Side, digits, tick, id,
                            isStop, false)) {
      return "InvalidPrice";
    }
    const TRotConfigManager* const settings = g_RotConfigManager;
    // Without settings the quantity of the order is its own maximum: 500 is checked against 500,
    // so only the other limits can refuse it.
    if (!ValidateOrderQtd(ignored, order.Qtd, order.MaxFloor, asset->RotLote(), id, asset->MinRotOrderQtd(),
                          settings ? settings->GetRotConfigMaxQtd(id) : order.Qtd)) {
      return "InvalidQty";
    }
  }
  // A date of 0 means none. Any other needs the validity GoodTillDate and must not lie before
  // today. This holds for test tickers too.
  if (order.dtValidityDate != 0 &&
      (order.Validade != TOrderValidity::GoodTillDate || !(order.dtValidityDate >= CurrentDate()))) {
    return "InvalidDate";
  }
  const bool isStopLimit = order.TipoOrdem == TKrellOrderType::StopLimit;
  return isStopLimit && !isTest &&
                 !ValidateBasketOrderPrice(ignored, order.dStopPrice, close, order.Side, digits, tick, id,
                                           false)
             ? "InvalidStop"
             : "";
}

}  // namespace

TOrderBasket::TOrderBasket(std::string strName, std::function<void()> evChange)
    : m_strName(std::move(strName)), m_evChange(std::move(evChange)) {}

TOrderBasket::~TOrderBasket() {
  // The quotes hold a plain pointer to this basket, so it must be taken out before the basket is
  // gone.
  for (const TAssetIdentifier& id : m_lstTickers) {
    if (TAsset* const asset = GetMainAsset(id)) asset->GetQuote().RemoveCotationSubscriber(this);
  }
}

void TOrderBasket::AddOrder(BasketOrdersRec Order) {
  // `id` refers into `Order` and must not be used after the move below. An asset is followed once,
  // however many orders name it.
  const TAssetIdentifier& id = Order.AssetID;
  if (std::ranges::count(m_lstTickers, id) == 0) {
    m_lstTickers.push_back(id);
    IDataLoader* const loader = g_DataLoader;
    TAsset* const asset = loader ? loader->GetAsset(id, "TOrderBasket") : nullptr;
    if (asset) asset->GetQuote().AddCotationSubscriber(this);
  }
  // The position replaces whatever number the order brought, 0 for the first. Nothing is checked
  // or announced here, so loading can add orders without reporting a change.
  Order.nItemID = static_cast<int32_t>(m_lstOrders.size());
  m_lstOrders.push_back(std::move(Order));
}

void TOrderBasket::BasketChanged(bool bValidate) {
  // ValidateOrders calls back with false, which ends the recursion. If it finds a difference,
  // subscribers are told there and once more below.
  if (bValidate) ValidateOrders();
  const auto failed = [](const TFailedSubscriber& subscriber) {
    LogError("TOrderBasket.NotifyBasketOrderChange: nIndex=" + std::to_string(subscriber.nIndex) + " Class=" +
             std::string(subscriber.strName) + " Exception=\"" + std::string(subscriber.strError) + "\"");
  };
  m_lstSubscribers.Notify({.Order = TNotifyOrder::FirstToLast, .evFailed = failed},
                          [](IOrderBasketNotifiable& subscriber) { subscriber.OrderBasketChange(); });
  m_evChange();
}

void TOrderBasket::ValidateOrders() {
  bool isChanged = false;
  for (BasketOrdersRec& order : m_lstOrders) {
    // The lock is held for one order at a time, and is released before the text is translated.
    const std::string_view reason = [&] {
      const TRoutingGuard guard(g_RoutingLock);
      return WhyNotValid(order);
    }();
    const std::string message = reason.empty() ? "" : TTranslator::Translate("OrderBasketU", reason);
    // Compared before the new values are stored. Quotes bring this about often, and subscribers
    // should hear of it only when a result or its text differs.
    isChanged |= order.bValidOrder != reason.empty() || order.strValidateMsg != message;
    order.bValidOrder = reason.empty();
    order.strValidateMsg = message;
  }
  // Behind the loop, since a subscriber may edit the orders and so invalidate the iteration.
  if (isChanged) BasketChanged(false);
}

bool TOrderBasket::GetNeedShowPassword() const {
  const TRoutingGuard guard(g_RoutingLock);
  TRoteamentoManager* const routing = g_RoteamentoManager;
  // Remains true for an empty basket or when no broker is known. Unknown brokers are passed over:
  // one unknown and one that asks for no password give false. The first that asks for it settles
  // the answer.
  bool isNeeded = true;
  for (const BasketOrdersRec& order : m_lstOrders) {
    const TCorretora* const broker =
        routing ? routing->GetCorretoraByID(order.AccDesc.nCorretoraID) : nullptr;
    if (!broker) continue;
    isNeeded = broker->Definition().bAuthenticatePasswd;
    if (isNeeded) break;
  }
  return isNeeded;
}

void TOrderBasket::AssetTinyBookChange(IAssetSender& sender) {
  // Calling an empty std::function would throw, and nobody has to set this one.
  if (OnTinyBookChange) OnTinyBookChange(*this, sender);
}

}  // namespace kestro
