/*
 * Sends new orders, changes, cancellations and position strategies of one broker to the server and
 * logs them. SendOrder, SendOrderChange and SendCancel share one path: FindTradingAccount checks
 * the connection and finds the account, the account records the request under a new message ID,
 * and then it goes out through the data feed. A refusal on the way returns null or false, with
 * strMessage for the reason, and nothing is sent. AddOCOToPosition stands apart: it looks up no
 * account and reports its refusals as routing errors.
 */
#include <utility>

#include "core/Format.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraParts.h"
#include "routing/broker/CorretoraU.h"
#include "routing/client/KrellRequestsU.h"
#include "routing/client/RoutingRequests.h"
#include "routing/manager/ISpecialOrderManager.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/OrderRules.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/RoutingTexts.h"
#include "routing/rules/TradedAssets.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

using TPriceField = double KrellNewOrderRec::*;
// CheckAndChangePriceOrder goes through these members. A price field that is left out of the table
// goes to the server without being brought onto the tick.
constexpr TPriceField kPrices[] = {&KrellNewOrderRec::dPrice,         &KrellNewOrderRec::dStopPrice,
                                   &KrellNewOrderRec::dStopLossPrice, &KrellNewOrderRec::dLossPrice,
                                   &KrellNewOrderRec::dStopGainPrice, &KrellNewOrderRec::dGainPrice};

// Without a known asset there are no digits to go by, and four are used.
std::string PriceText(const KrellNewOrderRec& order, double price) {
  const TTradedAsset* const asset = FindTradedAsset(order.AssetID);
  return Format("%.*n", asset ? asset->FloatDigits() : 4, price);
}

std::string InvalidPriceText() {
  return TTranslator::Translate("RoteamentoBasicAccountU", "ErrorOrderPriceInvalid");
}

// These are the types for which SendOrderChange refuses a new price of 0.
bool HasLimit(TKrellOrderType type) {
  return type == TKrellOrderType::Limit || type == TKrellOrderType::StopLimit;
}

// Fills in what belongs to a strategy that goes with an order or a position. What it lacks is told as the
// last error; it goes all the same.
void CompleteStrategy(StrategyDefinitionRec& definition) {
  definition.nStrategyID = -1;
  definition.bIntraday = g_RoutingSettings.PositionType == TPositionType::ptIntraday;
  CheckDateTimeStrategyError(definition);
  ISpecialOrderManager* const strategies = g_SpecialOrderManager;
  // Without the manager the stop rules stay as they came, and nothing is reported as missing.
  if (!strategies) return;
  std::string missing;
  strategies->PopulateStopRules(definition, missing);
  if (!missing.empty()) ReportRoutingError(Format(BrokerText("StopDefinitionError"), missing));
}

}  // namespace

// Runs through all six prices even after one has failed, so the others are still corrected. If
// PriceOnTick gives 10.05 for 10.03, the field becomes 10.05 and the change is logged; a price
// without a result stays as it is and makes the return value false.
bool CheckAndChangePriceOrder(KrellNewOrderRec& Order) {
  const TTradedAsset* const asset = FindTradedAsset(Order.AssetID);
  bool isSound = true;
  for (const TPriceField field : kPrices) {
    const double old = Order.*field;
    const std::optional<double> price = PriceOnTick(old, asset);
    if (!price) isSound = false;
    if (!price || *price == old) continue;
    Order.*field = *price;
    const std::string key = Order.AssetID.ToString();
    SendStatistic(TStatisticType::stWarnToDeveloper, "Change Price Order", RecordText(old, " to ", *price),
                  key);
    LogRoteamento(
        RecordText("TCorretora.CheckAndChangePriceOrder : ERRO : Change Price Order : AssetID=", key,
                   " Price=", old, " NewPrice=", *price, " MinOrderIncrement=", asset->MinOrderIncrement()));
  }
  return isSound;
}

// strSenha is left out of the text, since the result goes to the log. strDetail lands right after
// the quantity, where the callers put the maximum floor.
std::string OrderText(const KrellNewOrderRec& Order, std::string_view strDetail) {
  // A market order with bIsFinancial set holds an amount in dPrice, so the digits of the asset do
  // not apply to it.
  const bool isAmount = Order.TipoOrdem == TKrellOrderType::Market && Order.bIsFinancial;
  return RecordText(
      " ClOrdID=", Order.strClOrdID, " MessageID=", Order.nMessageID, " KestroID=", Order.nKestroID,
      " Origem=", OrderSourceTypeToString(Order.ostOrigin), " Ticker=", Order.AssetID.ToString(),
      " Preco=", isAmount ? FloatToStr(Order.dPrice) : PriceText(Order, Order.dPrice), " Qtd=", Order.nQtd,
      strDetail, " Validade=", GetValidityText(Order.Validade),
      " DataValidade=", DateTimeToStr(Order.dtValidityDate),
      " Tipo=", KrellOrderTypeToString(Order.TipoOrdem), " Lado=", KrellOrderSideToString(Order.Side));
}

std::string StopText(const KrellNewOrderRec& Order) {
  return RecordText(" TipoStop=", GetStopTypeText(Order.TipoStop),
                    " StopPrice=", PriceText(Order, Order.dStopPrice),
                    " LossPrice=", PriceText(Order, Order.dLossPrice),
                    " StopGainPrice=", PriceText(Order, Order.dStopGainPrice),
                    " GainPrice=", PriceText(Order, Order.dGainPrice));
}

// The first check that fails sets the message, and a missing connection is told before an unknown
// account. The wallet service has to be up just for requests that name a wallet. On success the
// message is empty, whatever it held before.
TRoteamentoAccount* TCorretora::FindTradingAccount(const TAccountDescription& AccDesc,
                                                   std::string& strMessage) {
  using enum TBrokerConnectionService;
  strMessage.clear();
  if (!IsUp(csKrell)) {
    strMessage = GetMsgErrorConnection(csKrell);
  } else if (AccDesc.nWalletID != 0 && !IsUp(csWallet)) {
    strMessage = GetMsgErrorConnection(csWallet);
  } else if (TRoteamentoAccount* const account = GetAccountByID(AccDesc.strAccountID)) {
    return account;
  } else {
    strMessage = BrokerText("ErrorCantFindAccount");
  }
  return nullptr;
}

// Builds the record from the order as the account knows it. Members not named here, such as
// strClOrdID and nMaxFloor, get their defaults, and nMessageID is that of the known order, so
// SendOrderChange has to set them itself.
KrellNewOrderRec TCorretora::OrderRecord(const TRoteamentoOrder& Order,
                                         const TSecretText& strPassword) const {
  return {.nMessageID = Order.MessageID(),
          .nKestroID = Order.KestroID(),
          .nBrokerID = m_nCorretoraID,
          .strAccountID = Order.Conta(),
          .AssetID = Order.AssetID(),
          .dPrice = Order.Price(),
          .nQtd = Order.Qtd(),
          .Validade = Order.Validade(),
          .dtValidityDate = Order.ValidityDate(),
          .TipoOrdem = Order.TipoOrdem(),
          .Side = Order.Side(),
          .strSenha = strPassword,
          .TipoStop = Order.TipoStop(),
          .dStopPrice = Order.StopPrice(),
          .dStopLossPrice = Order.StopPrice(),
          .dLossPrice = Order.LossPrice(),
          .dStopGainPrice = Order.StopGainPrice(),
          .dGainPrice = Order.GainPrice(),
          .TradeStrategy = Order.TradeStrategy(),
          .bBrokerIsTest = IsTest(),
          .nWalletID = Order.WalletID()};
}

// With a strategy where the asset has them, else as a plain order.
bool TCorretora::SendOrderRecord(KrellNewOrderRec Order, TRoteamentoOrder& Known,
                                 std::optional<StrategyDefinitionRec> OCODefinition) {
  // Without support for the asset the strategy is dropped and the order goes out plain; the false
  // result tells this to the caller, which uses it for its log.
  if (!OCODefinition || !GetAssetHasOCOSupport(Order.AssetID)) {
    WithDataFeed([&](IDataFeedManager& feed) { RoteamentoSendOrder(feed, std::move(Order)); });
    return false;
  }
  CompleteStrategy(*OCODefinition);
  // The known order gets its copy after the definition is completed and before the lambda below
  // moves it away. Any other order of these steps would store an unfinished or emptied definition.
  Known.SetOCOStrategy(OCODefinition);
  WithDataFeed([&](IDataFeedManager& feed) {
    RoteamentoSendOrderStrategy(feed, std::move(Order), std::move(*OCODefinition));
  });
  return true;
}

// ---- New orders

TRoteamentoOrder* TCorretora::SendOrder(SendOrderRec soOrderRec, std::string& strMessage) {
  const TAccountDescription& who = soOrderRec.AccDesc;
  TRoteamentoAccount* const account = FindTradingAccount(who, strMessage);
  if (!account) return nullptr;

  const std::optional<StrategyDefinitionRec>& definition = soOrderRec.ClientDefinition;
  ISpecialOrderManager* const strategies = g_SpecialOrderManager;
  IWalletManager* const wallets = g_WalletManager;
  TRoteamentoBasicPosition* const wallet =
      who.nWalletID != 0 && wallets ? wallets->GetWalletByDescription(who) : nullptr;
  // Each check passes where it has nothing to work on: no strategy, no strategy manager or no
  // wallet. They run from left to right and stop at the first refusal, so strMessage keeps its
  // reason.
  const bool isValid =
      (!definition || !strategies ||
       strategies->ValidateGainLoss(soOrderRec.nQtd, soOrderRec.AssetID, {}, &*definition, strMessage,
                                    soOrderRec.dPrice)) &&
      (!wallet || wallet->CanSendOrderControlRisk(soOrderRec.AssetID, soOrderRec.Side, strMessage,
                                                  TPositionType::ptUndefined, 0, 0));
  TRoteamentoOrder* const order = isValid ? SendNewOrder(soOrderRec, *account, strMessage) : nullptr;
  LogRoteamento(RecordText("TCorretora.SendOrder : bHasStrategy=", definition.has_value(),
                           " IsClientDefinitionNil=", !definition, " bValid=", isValid));
  return order;
}

// No log text is made before the order has left.
TRoteamentoOrder* TCorretora::SendNewOrder(const SendOrderRec& soOrderRec, TRoteamentoAccount& Account,
                                           std::string& strMessage) {
  const TAccountDescription& who = soOrderRec.AccDesc;
  const std::optional<StrategyDefinitionRec>& definition = soOrderRec.ClientDefinition;
  // The account knows a stop order as one. On its way the price of a stop order is its loss price, and it has
  // no stop type.
  const bool isStop = IsStopOrder(soOrderRec.TipoOrdem);
  // A stop order with price 19.5 and stop price 20 gets dPrice 19.5, dStopPrice and dStopLossPrice
  // 20 and dLossPrice 19.5. A limit order at 19.5 gets dLossPrice -1. The gain prices are -1 in
  // both cases.
  KrellNewOrderRec order{.nBrokerID = m_nCorretoraID,
                         .strAccountID = who.strAccountID,
                         .strSubAccountID = who.strSubAccountID,
                         .strOperatorID = soOrderRec.strOperatorID,
                         .AssetID = soOrderRec.AssetID,
                         .dPrice = soOrderRec.dPrice,
                         .nQtd = soOrderRec.nQtd,
                         .nMaxFloor = soOrderRec.nMaxFloor,
                         .Validade = soOrderRec.bifValidade,
                         .dtValidityDate = soOrderRec.dtValidityDate,
                         .TipoOrdem = soOrderRec.TipoOrdem,
                         .Side = soOrderRec.Side,
                         .strSenha = soOrderRec.strPassword,
                         .TipoStop = isStop ? TKrellStopType::StopLoss : TKrellStopType::Unknown,
                         .dStopPrice = soOrderRec.dStopPrice,
                         .dStopLossPrice = soOrderRec.dStopPrice,
                         .dLossPrice = isStop ? soOrderRec.dPrice : -1,
                         .dStopGainPrice = -1,
                         .dGainPrice = -1,
                         .TradeStrategy = soOrderRec.Strategy,
                         .ostOrigin = soOrderRec.ostOrderSource,
                         .bBrokerIsTest = IsTest(),
                         .bIsFinancial = soOrderRec.bIsFinancial,
                         .nWalletID = who.nWalletID,
                         .dtSchedule = soOrderRec.dtSchedule,
                         .nHedgeID = soOrderRec.nHedgeID,
                         .strDeskID = soOrderRec.strDeskID,
                         .strMEMO = soOrderRec.strMEMO,
                         .nCallID = soOrderRec.nCallID};
  // Written as not greater than zero, the test also refuses a stop price that is not a number. It
  // comes before the IDs are taken and the account is told, so a refused price leaves no order
  // behind.
  if (!CheckAndChangePriceOrder(order) || (isStop && !(order.dStopPrice > 0))) {
    strMessage = InvalidPriceText();
    return nullptr;
  }
  order.nMessageID = GetNewMessageID(who.strAccountID);
  order.nKestroID = GetNewKestroID(Account);
  // The account has to know the order before it leaves; if it refuses, the new IDs go unused and
  // nothing is sent.
  TRoteamentoOrder* const known = Account.AddOrderMessage(order, strMessage);
  if (!known) return nullptr;
  // This must not come earlier: AddOrderMessage above still takes StopLoss from the record to know
  // the order as a stop.
  order.TipoStop = TKrellStopType::Unknown;

  // The record is passed as a copy, since the log text below still reads from it.
  const bool isGuarded = SendOrderRecord(order, *known, definition);
  LogRoteamento(RecordText(
      "TCorretora.SendOrder : Corretora=", m_strNome, " BrokerID=", m_nCorretoraID, " AgentID=", AgentID(),
      " Conta=", who.strAccountID, " SubAccID=", who.strSubAccountID, " WalletID=", who.nWalletID,
      " HedgeId=", order.nHedgeID, OrderText(order, RecordText(" MaxFloor=", order.nMaxFloor)),
      " StopPrice=", PriceText(order, order.dStopPrice),
      " IsDayTrade=", order.TradeStrategy == TKrellTradeStrategy::DayTrade,
      " StrategyType=", GetPositionKindText(order.TradeStrategy), " IsFinancial=", order.bIsFinancial,
      " ScheduleDate=", DateTimeToStr(order.dtSchedule), " IsTmpOCOStrategyNil=", !definition,
      " HasStrategy=", definition.has_value(), " CallID=", order.nCallID,
      " HasOCOSupport=", GetAssetHasOCOSupport(order.AssetID), "\r",
      definition ? " OCODefinition=[" + definition->ToString() + "]" : std::string()));
  LogRoteamento(isGuarded ? "TCorretora.SendOrder : g_DataFeeder.RoteamentoSendOrderStrategy"
                          : "TCorretora.SendOrder : g_DataFeeder.RoteamentoSendOrder");
  Account.LogControlRisk(*known);
  return known;
}

// ---- Changes and cancellations

bool TCorretora::SendOrderChange(const ChangeOrderRec& coOrderRec, std::string& strMessage) {
  const TAccountDescription& who = coOrderRec.AccDesc;
  // Just the account ID is passed on, so the wallet of the request has no part in the check.
  TRoteamentoAccount* const account = FindTradingAccount({.strAccountID = who.strAccountID}, strMessage);
  if (!account) return false;

  // The order may be unknown here. Then there is no asset for the tick and the tests for 0 are
  // skipped, and it is left to AddOrderChange to accept or refuse the ID.
  const TRoteamentoOrder* const old = account->GetOrder(coOrderRec.strClOrdID, TLocalOrderID::None);
  const TTradedAsset* const asset = old ? FindTradedAsset(old->AssetID()) : nullptr;
  const std::optional<double> price = PriceOnTick(coOrderRec.dNewPrice, asset),
                              stopPrice = PriceOnTick(coOrderRec.dNewStopPrice, asset);
  // A zero is refused where the order type needs that price: a limit order cannot be changed to 0,
  // while for a market order this test lets it through. Negative values are not caught by the
  // tests for 0 and mean no change further down.
  if (!price || !stopPrice || (old && *price == 0 && HasLimit(old->TipoOrdem())) ||
      (old && *stopPrice == 0 && IsStopOrder(old->TipoOrdem()))) {
    strMessage = InvalidPriceText();
    return false;
  }

  const TMessageID id = GetNewMessageID(who.strAccountID);
  // The same ID goes to the account and into the record, which ties the two together.
  const TRoteamentoOrder* const known =
      account->AddOrderChange(coOrderRec.strClOrdID, id, *price, *stopPrice, coOrderRec.nNewQtd, strMessage,
                              coOrderRec.ostOrderSource);
  if (!known) return false;

  // What the change does not name goes as it was reported, the loss price of a stop order too.
  KrellNewOrderRec order = OrderRecord(*known, coOrderRec.strPassword);
  order.nMessageID = id;
  order.strClOrdID = coOrderRec.strClOrdID;
  order.strOperatorID = coOrderRec.strOperatorID;
  order.ostOrigin = coOrderRec.ostOrderSource;
  // A negative value keeps what was reported. With price -1, stop price 21 and new quantity 5 at
  // this point, dPrice stays, both stop prices become 21 and nQtd becomes 5.
  if (*price >= 0) order.dPrice = *price;
  if (*stopPrice >= 0) order.dStopPrice = order.dStopLossPrice = *stopPrice;
  if (coOrderRec.nNewQtd >= 0) order.nQtd = coOrderRec.nNewQtd;
  // A new floor counts just where it is zero or more and the exchange takes such orders; otherwise
  // the known floor is sent again, so that the change does not reset it.
  const bool isNewFloor = coOrderRec.nNewMaxFloor >= 0 && CanSendIceberg(known->AssetID().nBolsa);
  order.nMaxFloor = isNewFloor ? coOrderRec.nNewMaxFloor : known->MaxFloor();
  if (coOrderRec.dtNewDate >= 0) order.dtValidityDate = coOrderRec.dtNewDate;
  // The two new prices have been through PriceOnTick already; the call is for those taken over
  // from the known order, such as the gain prices.
  CheckAndChangePriceOrder(order);

  WithDataFeed([&](IDataFeedManager& feed) { RoteamentoSendOrderChange(feed, order); });
  LogRoteamento(RecordText("TCorretora.SendOrderChange : Corretora=", m_strNome, " BrokerID=", m_nCorretoraID,
                           " AgentID=", AgentID(), " Conta=", who.strAccountID, " WalletID=", order.nWalletID,
                           OrderText(order, RecordText(" MaxFloor=", order.nMaxFloor)), StopText(order),
                           " Estrategia=", GetPositionKindText(order.TradeStrategy),
                           " StatusAtual=", KrellOrderStatusToString(known->Status())));
  return true;
}

bool TCorretora::SendCancel(const CancelOrderRec& coOrderRec, std::string& strMessage) {
  const TAccountDescription& who = coOrderRec.AccDesc;
  TRoteamentoAccount* const account = FindTradingAccount({.strAccountID = who.strAccountID}, strMessage);
  if (!account) return false;
  const TMessageID id = GetNewMessageID(who.strAccountID);
  // The account decides first whether the order can be cancelled; if it refuses, no message goes
  // out. The wallet in the request reaches the log line and nothing else.
  if (!account->AddOrderCancel(coOrderRec.strClOrdID, id, strMessage, coOrderRec.ostOrderSource))
    return false;
  WithDataFeed([&](IDataFeedManager& feed) {
    RoteamentoSendOrderCancel(feed, {.nMessageID = id,
                                     .nBrokerID = m_nCorretoraID,
                                     .strAccountID = who.strAccountID,
                                     .strClOrdID = coOrderRec.strClOrdID,
                                     .strSenha = coOrderRec.strPassword,
                                     .strOperatorID = coOrderRec.strOperatorID,
                                     .ostOrigin = coOrderRec.ostOrderSource});
  });
  LogRoteamento(RecordText("TCorretora.SendCancel : Corretora=", m_strNome, " BrokerID=", m_nCorretoraID,
                           " Conta=", who.strAccountID, " ClOrdID=", coOrderRec.strClOrdID,
                           " WalletID=", who.nWalletID, " MessageID=", id,
                           " Origem=", OrderSourceTypeToString(coOrderRec.ostOrderSource)));
  return true;
}

// Packs loose arguments into a request for the overload above, so both ways of calling behave
// alike.
bool TCorretora::SendCancel(std::string_view strAccountID, std::string_view strClOrdID,
                            const TSecretText& strSenha, TOrderSourceType Origin,
                            std::string_view strOperatorID, int64_t nWalletID, std::string& strMessage) {
  return SendCancel({.AccDesc = TAccountDescription::Create(m_nCorretoraID, strAccountID, {}, nWalletID),
                     .strOperatorID = std::string(strOperatorID),
                     .strClOrdID = std::string(strClOrdID),
                     .strPassword = strSenha,
                     .ostOrderSource = Origin},
                    strMessage);
}

bool TCorretora::AddOCOToPosition(StrategyPositionRec OCOPosition) {
  // Needs a strategy in the request and an asset that supports it. If both are lacking, the
  // missing strategy is what gets reported.
  if (!GetAssetHasOCOSupport(OCOPosition.AssetID) || !OCOPosition.Strategy) {
    ReportRoutingError(OCOPosition.Strategy ? BrokerText("ErrorOstrelServerOffline")
                                            : Format(BrokerText("DefinitionError"), ""));
    return false;
  }
  CompleteStrategy(*OCOPosition.Strategy);
  // Logged before sending, unlike a new order, because the lambda below moves OCOPosition away.
  // For the same reason isGoodTillCancel is worked out beforehand.
  LogRoteamento(RecordText("TCorretora.AddOCOToPosition : Asset=", OCOPosition.AssetID.ToString(),
                           " BrokerID=", m_nCorretoraID, " Conta=", OCOPosition.strAccountID,
                           " SubConta=", OCOPosition.strSubAccountID, " WalletID=", OCOPosition.nWalletID,
                           " ClearDayTrade=", GetPositionKindText(OCOPosition.stStrategy),
                           " OCODefinition=", OCOPosition.Strategy->ToString()));
  const bool isGoodTillCancel = HasValidity(OCOPosition.AssetID.nBolsa, TOrderValidity::GoodTillCancel);
  WithDataFeed([&](IDataFeedManager& feed) {
    RoteamentoSendPositionStrategy(feed, std::move(OCOPosition), isGoodTillCancel);
  });
  return true;
}

}  // namespace kestro
