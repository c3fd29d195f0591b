/*
 * Turns requests to zero a position, to reverse it or to cancel many orders into messages for the
 * data feed. Zeroing and reversing follow one path: the account is looked up, it registers the
 * request and hands back an order, the order gets its closing type, and a record built from it is
 * sent and logged. The two mass cancels differ in how they choose their orders and then share
 * CancelOpenOrders, which cancels some at once and leaves the others pending with the account. The
 * reason for a refused request comes back in strMessage, with a null or false result.
 */
#include <utility>

#include "core/Format.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "records/WalletCodes.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/OpenOrders.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraParts.h"
#include "routing/broker/CorretoraU.h"
#include "routing/client/RoutingRequests.h"
#include "routing/rules/OrderRules.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/RoutingTexts.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

// An undefined position type falls back on the setting, read anew at each call, so a changed
// setting counts from the next order on.
TPositionType Resolved(TPositionType type) {
  return type == TPositionType::ptUndefined ? g_RoutingSettings.PositionType : type;
}

// The quantity doubles as a code: 1 or more closes that part of the position, -1 closes all of it,
// and 0 or anything below -1 is no closing. So 5 with an intraday type gives PartialClosing, while
// -1 with a type that isn't intraday gives FullClosing.
TKrellClosingType ClosingOf(int64_t quantity, TPositionType type) {
  using enum TKrellClosingType;
  const bool isIntraday = Resolved(type) == TPositionType::ptIntraday;
  if (quantity >= 1) return isIntraday ? PartialClosing : SwingPartialClosing;
  if (quantity == -1) return isIntraday ? IntradayClosing : FullClosing;
  return NotClosing;
}

// Noted before the order leaves.
void SetClosing(TRoteamentoAccount& account, TRoteamentoOrder& order, TKrellClosingType type) {
  order.SetClosing(type);
  account.KeepClosingOrders();
}

}  // namespace

// Takes the request by value because its price is overwritten below; AccDesc refers into that
// copy. Returns null with the reason in strMessage when the account, the price or the registration
// is refused.
TRoteamentoOrder* TCorretora::ZeroPosition(ZeroOrderRec Zero, std::string& strMessage) {
  const TAccountDescription& AccDesc = Zero.AccDesc;
  TRoteamentoAccount* const account = FindTradingAccount(AccDesc, strMessage);
  if (!account) return nullptr;
  // -1 is the one price at or below zero that passes, and it later decides octZero. The test looks
  // at the price after it was brought onto the tick, so 0 and -2 are refused, and so is a price
  // that ends up at 0 there. Writing !(x > 0) instead of x <= 0 refuses NaN too.
  const std::optional<double> price = PriceOnTick(Zero.dPrice, FindTradedAsset(Zero.AssetID));
  if (!price || (*price != -1 && !(*price > 0))) {
    strMessage = TTranslator::Translate("RoteamentoBasicAccountU", "ErrorOrderPriceInvalid");
    return nullptr;
  }
  Zero.dPrice = *price;

  TRoteamentoOrder* const known = account->AddZeroPositionMessage(GetNewMessageID(AccDesc.strAccountID),
                                                                  GetNewKestroID(*account), Zero, strMessage);
  if (!known) return nullptr;
  // Has to come before the record is completed, since octZero below is read back from the order.
  SetClosing(*account, *known, ClosingOf(Zero.nParcQtd, Zero.ptPositionType));

  KrellNewOrderRec order = OrderRecord(*known, Zero.strPassword);
  order.strSubAccountID = AccDesc.strSubAccountID;
  order.AssetID = Zero.AssetID;
  order.ostOrigin = Zero.ostOrderSource;
  // The closing type goes to the server only with the price -1. With nParcQtd = -1 and a price of
  // 10.5 the order itself still keeps FullClosing or IntradayClosing, but the record says
  // NotClosing.
  order.octZero = Zero.dPrice == -1 ? known->Closing() : TKrellClosingType::NotClosing;
  order.nHedgeID = Zero.nHedgeID;
  order.nCallID = -1;
  CheckAndChangePriceOrder(order);
  SendOrderRecord(order, *known, std::nullopt);
  LogRoteamento(RecordText("TCorretora.ZeroPosition : Corretora=", m_strNome, " BrokerID=", m_nCorretoraID,
                           " Conta=", AccDesc.strAccountID, " WalletID=", order.nWalletID,
                           OrderText(order, RecordText(" Hedge=", Zero.nHedgeID)), StopText(order),
                           " Estrategia=", GetPositionKindText(order.TradeStrategy),
                           " octZero=", KrellClosingTypeToDisplayString(order.octZero)));
  return known;
}

// Works like ZeroPosition, except that the closing type depends on the position type alone and
// that an OCO definition, if given, is sent along with the order and logged.
TRoteamentoOrder* TCorretora::ReversePosition(const ReverseOrderRec& Reverse, std::string& strMessage,
                                              std::optional<StrategyDefinitionRec> OCODefinition) {
  const TAccountDescription& AccDesc = Reverse.AccDesc;
  TRoteamentoAccount* const account = FindTradingAccount(AccDesc, strMessage);
  if (!account) return nullptr;
  TRoteamentoOrder* const known = account->AddReversePositionMessage(
      GetNewMessageID(AccDesc.strAccountID), GetNewKestroID(*account), Reverse, strMessage);
  if (!known) return nullptr;
  SetClosing(*account, *known,
             Resolved(Reverse.ptPositionType) == TPositionType::ptIntraday
                 ? TKrellClosingType::IntradayInverting
                 : TKrellClosingType::SwingInverting);

  KrellNewOrderRec order = OrderRecord(*known, Reverse.strSenha);
  order.strSubAccountID = AccDesc.strSubAccountID;
  order.AssetID = Reverse.AssetID;
  order.ostOrigin = Reverse.ostOrderSource;
  order.nCallID = -1;
  // Here the wallet decides, not the price: an intraday reversal with wallet 0 is sent as
  // IntradayInverting, one with wallet 7 as NotClosing. The order keeps its inverting type in both
  // cases.
  order.octZero = known->WalletID() != 0 ? TKrellClosingType::NotClosing : known->Closing();
  CheckAndChangePriceOrder(order);
  SendOrderRecord(order, *known, OCODefinition);
  LogRoteamento(
      RecordText("TCorretora.ReversePosition : Corretora=", m_strNome, " BrokerID=", m_nCorretoraID,
                 " Conta=", AccDesc.strAccountID, " WalletID=", order.nWalletID, OrderText(order, " Hedge=0"),
                 StopText(order), " ClearDayTrade=", order.TradeStrategy == TKrellTradeStrategy::DayTrade,
                 " StrategyName=", Reverse.strEntyExitStrategy,
                 " octZero=", KrellClosingTypeToDisplayString(order.octZero),
                 OCODefinition ? " OCODefinition=[" + OCODefinition->ToString() + "]" : std::string()));
  account->LogControlRisk(*known);
  return known;
}

// ---- Cancelling many orders

bool TCorretora::CancelOpenOrders(TRoteamentoAccount& Account, const TOrdersToCancel& Orders,
                                  const CancelOrdersRec& corParam, std::string_view strName,
                                  std::string& strMessage) {
  const TAccountDescription& who = corParam.AccDesc;
  size_t sent = 0;
  // Each order gets its own message ID, and a refusal skips just that order, so the others are
  // still cancelled.
  for (TRoteamentoOrder* const order : Orders.lstNow) {
    const TMessageID id = GetNewMessageID(who.strAccountID);
    if (!Account.AddOrderCancel(order->ClOrdID(), id, strMessage, corParam.ostOrderSource)) {
      std::string link;
      GetRejectionHelpLink(strMessage, link);
      // Moving the text out leaves strMessage empty, so the refusal of one order is neither
      // reported again for the next nor handed to the caller as the result of the whole request.
      if (!strMessage.empty()) ReportRoutingError(std::exchange(strMessage, {}));
      continue;
    }
    ++sent;
    WithDataFeed([&](IDataFeedManager& feed) {
      RoteamentoSendOrderCancel(feed, {.nMessageID = id,
                                       .nBrokerID = m_nCorretoraID,
                                       .strAccountID = who.strAccountID,
                                       .strClOrdID = order->ClOrdID(),
                                       .strSenha = corParam.strPassword,
                                       .ostOrigin = corParam.ostOrderSource});
    });
    LogRoteamento(RecordText("TCorretora.", strName, " : Corretora=", m_strNome, " BrokerID=", m_nCorretoraID,
                             " Conta=", who.strAccountID, " ClOrdID=", order->ClOrdID(), " MessageID=", id,
                             " KestroID=", order->KestroID(),
                             " Origem=", OrderSourceTypeToString(corParam.ostOrderSource)));
  }
  // These orders aren't cancelled here. The account gets the source, password and sub-account with
  // them, because corParam belongs to the caller and may be gone by the time they are needed.
  Account.AddPendingCancelOrders(Orders.lstLater, corParam.ostOrderSource, corParam.strPassword,
                                 who.strSubAccountID);
  // Set only when the search found no order at all. If three were found and all three refused, the
  // result is false with no text here, as each reason has already been reported.
  if (Orders.Empty())
    strMessage = BrokerText(IsRerizeBroker(m_nCorretoraID) ? "TarnvelNoOpenOrder" : "ErrorNoOpenOrder");
  // Pending cancels count as success too: nothing sent now but one order left for later gives
  // true.
  return sent > 0 || !Orders.lstLater.empty();
}

// The account is looked up by its ID alone; the remaining conditions of the request are applied to
// the orders by OrdersMeantBy.
bool TCorretora::CancelOrders(const CancelOrdersRec& corParam, std::string& strMessage) {
  TRoteamentoAccount* const account =
      FindTradingAccount({.strAccountID = corParam.AccDesc.strAccountID}, strMessage);
  if (!account) return false;
  const TExchangeManager* const exchanges = g_ExchangeManager;
  // Replay orders are kept apart from the others, and the exchange of the asset tells which set is
  // searched. Without an exchange manager it is taken as no replay.
  const bool isReplay = exchanges && exchanges->IsReplay(corParam.AssetID.nBolsa);
  return CancelOpenOrders(*account,
                          FindOrdersToCancel(account->PositionOrders(isReplay), OrdersMeantBy(corParam)),
                          corParam, "CancelOrders", strMessage);
}

// Unlike CancelOrders, this goes through the orders of today for every asset, limited to the given
// sub-account and wallet.
bool TCorretora::CancelAllOrders(const TAccountDescription& AccDesc, const TSecretText& strPassword,
                                 TOrderSourceType ostOrderSource, std::string& strMessage) {
  TRoteamentoAccount* const account = FindTradingAccount({.strAccountID = AccDesc.strAccountID}, strMessage);
  if (!account) return false;
  const TOrderFilter isOfAccount{.strSubAccountID = AccDesc.strSubAccountID, .nWalletID = AccDesc.nWalletID};
  // An order outside any wallet, with wallet ID 0, needs to pass the account filter only; one
  // inside a wallet is left alone if that wallet is restricted. IsRestrictedWalletAccount also
  // fills in a type, which plays no part in the choice.
  const auto isWanted = [&](const TRoteamentoOrder& order) {
    TWalletType type{};
    return isOfAccount(order) && (order.WalletID() == 0 || !IsRestrictedWalletAccount(order.AccDesc(), type));
  };
  return CancelOpenOrders(*account, FindOrdersToCancel(account->OrdersToday(), isWanted),
                          {.AccDesc = AccDesc, .strPassword = strPassword, .ostOrderSource = ostOrderSource},
                          "CancelAllOrders", strMessage);
}

void TCorretora::ClearZeroOrders(bool bPasswordError) {
  for (const auto& account : m_dctAccounts.Values()) account->ClearZeroOrders(bPasswordError);
}

}  // namespace kestro
