// The exports that send, change and cancel orders and close positions.
#include "api/ApiErrorU.h"
#include "api/ConnectorThreadU.h"
#include "api/RoutingExportU.h"
#include "core/HostTexts.h"
#include "core/MessageDigest5.h"
#include "core/SecurityUtilsU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "records/ConnectorRecords.h"
#include "records/OrderRequestRecords.h"
#include "records/RecordText.h"
#include "records/ResultCodesU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/RoteamentoManagerU.h"

namespace kestro {
namespace {

constexpr double kNoPrice = -1;
constexpr auto kKeep = -1;  // a change leaves what it doesn't name

constexpr TReason kNoPassword{"RoteamentoManagerU", "PasswordMustNotBeEmpty"},
    kUnknownOrder{"RoteamentoAccountU", "ErrorOrderNotFound"},
    kInvalidPrice{"RoteamentoBasicAccountU", "ErrorOrderPriceInvalid"};

// The routing server knows order passwords by their digest alone.
TSecretText PasswordDigest(const char16_t* password) {
  return TSecretText(MD5HexLower(TextFromHost(password)));
}

TKrellTradeStrategy DayTradeMark(const TRoteamentoBasicAccount& account, const TAssetIdentifier& asset) {
  const bool wanted = g_ConnectorThread.load()->m_bUseDayTrade;
  return wanted && account.Corretora().HasDayTrade(asset.nBolsa) ? TKrellTradeStrategy::DayTrade
                                                                 : TKrellTradeStrategy::Normal;
}

// The older functions need these texts.
void RequireRequest(const char16_t* account, const char16_t* broker, const char16_t* password) {
  RequireTexts(kUnknownAccount, account, broker);
  RequireTexts(kNoPassword, password);
}

// Answers the host, whose user is told why a request got no further than here. What the routing manager
// refuses it has told itself.
template <class Result, class Call>
Result RequestExport(std::string_view context, Call&& call, TFailureReport report) {
  TReason reason;
  const Result result = Export<Result>(
      context,
      [&] {
        try {
          return call();
        } catch (const TRefusal& refusal) {
          reason = refusal.Reason;
          throw;
        }
      },
      report);
  if (!reason.strKey.empty()) {
    Export(context, [&] {
      const TSessionLease session(TSessionState::Started);
      const TRoutingModel model;
      model->SetConnectorRoutingError(TTranslator::Translate(reason.strModule, reason.strKey));
      return BX_OK;
    });
  }
  return result;
}

// The reasons of the routing manager are in the log already. Not all calls get that far.
void LogRefusal(std::string_view context, int64_t result, std::string_view broker, const char16_t* account) {
  LogDLL(RecordText(context, ": Result=", GetResultCodeName(static_cast<int32_t>(result)),
                    " BrokerID=", broker, " Conta=", TextFromHost(account)));
}

template <class Result = int32_t, class Call>
Result OrderExport(std::string_view context, const char16_t* account, const char16_t* broker, Call&& call,
                   TFailureReport report = LogExportFailure) {
  const Result result = RequestExport<Result>(context, call, report);
  if (result < 0) LogRefusal(context, result, TextFromHost(broker), account);
  return result;
}

// Whether a host has said what to trade: an exchange that can't be read would become "0".
bool IsAssetNamed(const char16_t* ticker, const char16_t* exchange) {
  const std::string text = TextFromHost(exchange);
  return !Trim(TextFromHost(ticker)).empty() && !Trim(text).empty() && StrToExchange(text) != '0';
}

struct TNewOrder {
  TKrellOrderSide Side;
  TKrellOrderType Type;
  double dPrice, dStopPrice;
  int64_t nQuantity;
};

int64_t SendOrderForAccount(const TRoutingModel& model, const TRoteamentoBasicAccount& account,
                            const char16_t* password, const TAssetIdentifier& asset, const TNewOrder& order) {
  SendOrderRec request;
  request.AccDesc = account.GetAccountDescription();
  request.AssetID = asset;
  request.strPassword = PasswordDigest(password);
  request.dPrice = order.dPrice;
  request.dStopPrice = order.dStopPrice;
  request.nQtd = order.nQuantity;
  request.TipoOrdem = order.Type;
  request.Side = order.Side;
  request.sotPrice = 200;
  request.ostOrderSource = kOrderFromHost;
  request.Strategy = DayTradeMark(account, asset);
  request.nCallID = -1;
  const TRoteamentoOrder* const sent = model->SendOrder(std::move(request));
  RequireArgument(sent);
  return IdValue(sent->KestroID());
}

int64_t SendLegacyOrder(std::string_view context, const char16_t* account, const char16_t* broker,
                        const char16_t* password, const char16_t* ticker, const char16_t* exchange,
                        const TNewOrder& order) {
  return OrderExport<int64_t>(
      context, account, broker,
      [&] {
        const TSessionLease session;
        const TRoutingModel model;
        RequireArgument(IsAssetNamed(ticker, exchange), BX_INVALID_ARGS, kUnknownAsset);
        return SendOrderForAccount(model, model.Account(broker, account, BX_INVALID_ARGS), password,
                                   MakeAssetIDFromStrings(ticker, exchange), order);
      },
      HandleApiException);
}

int32_t Answer(bool accepted) { return accepted ? BX_OK : BX_INVALID_ARGS; }

CancelOrderRec CancelRequest(const TRoteamentoBasicAccount& account, std::string strClOrdID,
                             const char16_t* password) {
  CancelOrderRec request;
  request.AccDesc = account.GetAccountDescription();
  request.strClOrdID = std::move(strClOrdID);
  request.strPassword = PasswordDigest(password);
  request.ostOrderSource = kOrderFromHost;
  return request;
}

CancelOrdersRec CancelRequest(const TRoteamentoBasicAccount& account, const TAssetIdentifier& asset,
                              const char16_t* password) {
  CancelOrdersRec request;
  request.AccDesc = account.GetAccountDescription();
  request.AssetID = asset;
  request.strPassword = PasswordDigest(password);
  request.ostOrderSource = kOrderFromHost;
  request.bosSide = TKrellOrderSide::Unknown;  // both
  request.bConfirm = true;
  return request;
}

// Visible quantity and validity stay as they are.
ChangeOrderRec ChangeRequest(const TRoteamentoBasicAccount& account, std::string strClOrdID,
                             const char16_t* password, double price, double stopPrice, int64_t quantity) {
  ChangeOrderRec request;
  request.AccDesc = account.GetAccountDescription();
  request.strClOrdID = std::move(strClOrdID);
  request.strPassword = PasswordDigest(password);
  request.dNewPrice = price;
  request.dNewStopPrice = stopPrice;
  request.nNewQtd = quantity;
  request.nNewMaxFloor = kKeep;
  request.dtNewDate = kKeep;
  request.ostOrderSource = kOrderFromHost;
  return request;
}

int64_t ZeroPosition(const TRoutingModel& model, const TRoteamentoBasicAccount& account,
                     const TAssetIdentifier& asset, const char16_t* password, double price,
                     TPositionType type, bool confirm) {
  ZeroOrderRec request;
  request.AccDesc = account.GetAccountDescription();
  request.AssetID = asset;
  request.strPassword = PasswordDigest(password);
  request.ostOrderSource = kOrderFromHost;
  request.Strategy = DayTradeMark(account, asset);
  request.nParcQtd = -1;  // the whole position
  request.bConfirmOperation = confirm;
  request.dPrice = price;
  request.btfValidity = account.Corretora().HasValidity(asset.nBolsa, TOrderValidity::GoodTillCancel)
                            ? TOrderValidity::GoodTillCancel
                            : TOrderValidity::Day;
  request.ptPositionType = type;
  TRoteamentoOrder* order = nullptr;
  // Some positions are closed once working orders are cancelled: there is no order yet, and no id to return.
  RequireArgument(model->ZeroPosition(std::move(request), order) && order);
  return IdValue(order->KestroID());
}

int64_t LegacyZeroPosition(std::string_view context, const char16_t* account, const char16_t* broker,
                           const char16_t* ticker, const char16_t* exchange, const char16_t* password,
                           double price, bool confirm) {
  return OrderExport<int64_t>(context, account, broker, [&] {
    const TSessionLease session(TSessionState::Started);
    const TAssetIdentifier asset = AssetArgument(ticker, exchange);
    RequireRequest(account, broker, password);
    const TRoutingModel model(BX_INVALID_ARGS);
    return ZeroPosition(model, model.Account(broker, account, BX_INVALID_ARGS), asset, password, price,
                        TPositionType::ptUndefined, confirm);
  });
}

// What the versioned exports check before anything of their own: `call` gets the model and the account.
template <class Result, class Record, class Call>
Result VersionedExport(std::string_view context, const Record* record, uint8_t lastVersion, Call&& call) {
  const TConnectorAccountIdentifier* asked = nullptr;
  const Result result = RequestExport<Result>(
      context,
      [&]() -> Result {
        const TSessionLease session;
        const TRoutingModel model;
        RequireArgument(record);
        RequireArgument(!Trim(TextFromHost(record->Password)).empty(), BX_NO_PASSWORD, kNoPassword);
        RequireArgument(record->Version <= lastVersion, BX_VERSION_NOT_SUPPORTED);
        asked = &record->AccountID;
        return call(model, model.Account(*asked));
      },
      HandleApiException);
  if (result < 0) {
    LogRefusal(context, result, asked ? std::to_string(asked->BrokerID) : "",
               asked ? asked->AccountID : nullptr);
  }
  return result;
}

// The codes of each version of TConnectorSendOrder.
TNewOrder OrderOf(const TConnectorSendOrder& record) {
  TNewOrder order{TKrellOrderSide{record.OrderSide}, TKrellOrderType{record.OrderType}, record.Price,
                  record.StopPrice, record.Quantity};
  if (record.Version == 0) {
    constexpr TKrellOrderType kTypes[] = {TKrellOrderType::Limit, TKrellOrderType::StopLimit,
                                          TKrellOrderType::Market};
    constexpr TKrellOrderSide kSides[] = {TKrellOrderSide::Buy, TKrellOrderSide::Sell};
    RequireArgument(record.OrderType < std::size(kTypes), BX_OUT_OF_RANGE);
    RequireArgument(record.OrderSide < std::size(kSides), BX_OUT_OF_RANGE);
    order.Type = kTypes[record.OrderType];
    order.Side = kSides[record.OrderSide];
  }
  RequireArgument(order.Type == TKrellOrderType::Market || order.Type == TKrellOrderType::Limit ||
                      order.Type == TKrellOrderType::StopLimit,
                  BX_OUT_OF_RANGE);
  RequireArgument(order.Side == TKrellOrderSide::Buy || order.Side == TKrellOrderSide::Sell, BX_OUT_OF_RANGE);
  return order;
}

// The order's id at the server. Until the server has answered there is none, and never for an order that has
// ended before.
std::string RequireOrder(TRoteamentoBasicAccount& account, const TConnectorOrderIdentifier& id) {
  const TRoteamentoOrder* const order =
      account.TryQueryOrder(TextFromHost(id.ClOrderID), TLocalOrderID{id.LocalOrderID});
  RequireArgument(order, BX_NOT_FOUND, kUnknownOrder);
  RequireArgument(!order->ClOrdID().empty(), BX_INVALID_ARGS,
                  {"RoteamentoUtilsU", order->IsClosed() ? "ErrorOrderClosed" : "ErrorOrderUnanswered"});
  return order->ClOrdID();
}

}  // namespace
}  // namespace kestro

using namespace kestro;

int32_t KCALL SetDayTrade(int32_t on) {
  return Export("ConnectorLibraryU.SetDayTrade", [&] {
    const TSessionLease session(TSessionState::Started);
    g_ConnectorThread.load()->m_bUseDayTrade = on != 0;
    return BX_OK;
  });
}

// New orders

#define KESTRO_NEW_ORDER(Name, Side, Type, Price, StopPrice)                               \
  SendLegacyOrder("ConnectorLibraryU." #Name, account, broker, password, ticker, exchange, \
                  {TKrellOrderSide::Side, TKrellOrderType::Type, Price, StopPrice, quantity})

int64_t KCALL SendBuyOrder(const char16_t* account, const char16_t* broker, const char16_t* password,
                           const char16_t* ticker, const char16_t* exchange, double price, int32_t quantity) {
  return KESTRO_NEW_ORDER(SendBuyOrder, Buy, Limit, price, kNoPrice);
}
int64_t KCALL SendSellOrder(const char16_t* account, const char16_t* broker, const char16_t* password,
                            const char16_t* ticker, const char16_t* exchange, double price,
                            int32_t quantity) {
  return KESTRO_NEW_ORDER(SendSellOrder, Sell, Limit, price, kNoPrice);
}
int64_t KCALL SendStopBuyOrder(const char16_t* account, const char16_t* broker, const char16_t* password,
                               const char16_t* ticker, const char16_t* exchange, double price,
                               double stopPrice, int32_t quantity) {
  return KESTRO_NEW_ORDER(SendStopBuyOrder, Buy, StopLimit, price, stopPrice);
}
int64_t KCALL SendStopSellOrder(const char16_t* account, const char16_t* broker, const char16_t* password,
                                const char16_t* ticker, const char16_t* exchange, double price,
                                double stopPrice, int32_t quantity) {
  return KESTRO_NEW_ORDER(SendStopSellOrder, Sell, StopLimit, price, stopPrice);
}
int64_t KCALL SendMarketBuyOrder(const char16_t* account, const char16_t* broker, const char16_t* password,
                                 const char16_t* ticker, const char16_t* exchange, int32_t quantity) {
  return KESTRO_NEW_ORDER(SendMarketBuyOrder, Buy, Market, kNoPrice, kNoPrice);
}
int64_t KCALL SendMarketSellOrder(const char16_t* account, const char16_t* broker, const char16_t* password,
                                  const char16_t* ticker, const char16_t* exchange, int32_t quantity) {
  return KESTRO_NEW_ORDER(SendMarketSellOrder, Sell, Market, kNoPrice, kNoPrice);
}

int64_t KCALL SendOrder(const TConnectorSendOrder* order) {
  return VersionedExport<int64_t>(
      "ConnectorLibraryU.SendOrder", order, 1,
      [&](const TRoutingModel& model, TRoteamentoBasicAccount& account) {
        const TNewOrder request = OrderOf(*order);
        RequireArgument(IsAssetNamed(order->AssetID.Ticker, order->AssetID.Exchange), BX_INVALID_ARGS,
                        kUnknownAsset);
        return SendOrderForAccount(model, account, order->Password,
                                   ConnectorAssetToAssetIdentifier(order->AssetID), request);
      });
}

// Changes

// A stop order keeps the distance between its two prices: the price given is that of the stop.
int32_t KCALL SendChangeOrder(const char16_t* account, const char16_t* broker, const char16_t* password,
                              const char16_t* clOrdID, double price, int32_t quantity) {
  return OrderExport("ConnectorLibraryU.SendChangeOrder", account, broker, [&] {
    const TSessionLease session(TSessionState::Started);
    RequireRequest(account, broker, password);
    RequireTexts(kUnknownOrder, clOrdID);
    const TRoutingModel model(BX_NOT_INITIALIZED);
    const TRoteamentoAccount& found = model.Account(broker, account, BX_NOT_INITIALIZED);
    std::string id = TextFromHost(clOrdID);
    double newPrice = price, newStopPrice = kNoPrice;
    const TRoteamentoOrder* const order = found.GetOrder(id, TLocalOrderID::None);
    if (order && order->StopPrice() > 0 && price >= 0) {  // a negative one changes neither
      newStopPrice = price;
      newPrice = price + (order->Price() - order->StopPrice());
      // Else the limit would stay behind the new stop price.
      RequireArgument(newPrice > 0, BX_INVALID_ARGS, kInvalidPrice);
    }
    return Answer(model->SendOrderChange(
        ChangeRequest(found, std::move(id), password, newPrice, newStopPrice, quantity), true));
  });
}

int32_t KCALL SendChangeOrderV2(const TConnectorChangeOrder* change) {
  return VersionedExport<int32_t>(
      "ConnectorLibraryU.SendChangeOrderV2", change, 0,
      [&](const TRoutingModel& model, TRoteamentoBasicAccount& account) {
        return Answer(model->SendOrderChange(
            ChangeRequest(account, RequireOrder(account, change->OrderID), change->Password, change->Price,
                          change->StopPrice, change->Quantity),
            true));
      });
}

// Cancellations

int32_t KCALL SendCancelOrder(const char16_t* account, const char16_t* broker, const char16_t* clOrdID,
                              const char16_t* password) {
  return OrderExport("ConnectorLibraryU.SendCancelOrder", account, broker, [&] {
    const TSessionLease session(TSessionState::Started);
    RequireRequest(account, broker, password);
    RequireTexts(kUnknownOrder, clOrdID);
    const TRoutingModel model(BX_NOT_INITIALIZED);
    return Answer(model->SendCancel(
        CancelRequest(model.Account(broker, account, BX_NOT_INITIALIZED), TextFromHost(clOrdID), password),
        true));
  });
}

int32_t KCALL SendCancelOrderV2(const TConnectorCancelOrder* cancel) {
  return VersionedExport<int32_t>(
      "ConnectorLibraryU.SendCancelOrderV2", cancel, 0,
      [&](const TRoutingModel& model, TRoteamentoBasicAccount& account) {
        return Answer(model->SendCancel(
            CancelRequest(account, RequireOrder(account, cancel->OrderID), cancel->Password), true));
      });
}

int32_t KCALL SendCancelOrders(const char16_t* account, const char16_t* broker, const char16_t* password,
                               const char16_t* ticker, const char16_t* exchange) {
  return OrderExport("ConnectorLibraryU.SendCancelOrders", account, broker, [&] {
    const TSessionLease session(TSessionState::Started);
    const TAssetIdentifier asset = AssetArgument(ticker, exchange);
    RequireRequest(account, broker, password);
    const TRoutingModel model(BX_INVALID_ARGS);
    return Answer(
        model->CancelOrders(CancelRequest(model.Account(broker, account, BX_INVALID_ARGS), asset, password)));
  });
}

int32_t KCALL SendCancelOrdersV2(const TConnectorCancelOrders* cancel) {
  return VersionedExport<int32_t>(
      "ConnectorLibraryU.SendCancelOrdersV2", cancel, 0,
      [&](const TRoutingModel& model, TRoteamentoBasicAccount& account) {
        return Answer(model->CancelOrders(
            CancelRequest(account, ConnectorAssetToAssetIdentifier(cancel->AssetID), cancel->Password)));
      });
}

int32_t KCALL SendCancelAllOrders(const char16_t* account, const char16_t* broker, const char16_t* password) {
  return OrderExport("ConnectorLibraryU.SendCancelAllOrders", account, broker, [&] {
    const TSessionLease session(TSessionState::Started);
    RequireRequest(account, broker, password);
    const TRoutingModel model(BX_NOT_INITIALIZED);
    return Answer(
        model->CancelAllOrders(model.Account(broker, account, BX_NOT_INITIALIZED).GetAccountDescription(),
                               PasswordDigest(password), kOrderFromHost, nullptr));
  });
}

int32_t KCALL SendCancelAllOrdersV2(const TConnectorCancelAllOrders* cancel) {
  return VersionedExport<int32_t>(
      "ConnectorLibraryU.SendCancelAllOrdersV2", cancel, 0,
      [&](const TRoutingModel& model, TRoteamentoBasicAccount& account) {
        return Answer(model->CancelAllOrders(account.GetAccountDescription(),
                                             PasswordDigest(cancel->Password), kOrderFromHost, nullptr));
      });
}

// Positions

int64_t KCALL SendZeroPosition(const char16_t* account, const char16_t* broker, const char16_t* ticker,
                               const char16_t* exchange, const char16_t* password, double price) {
  return LegacyZeroPosition("ConnectorLibraryU.SendZeroPosition", account, broker, ticker, exchange, password,
                            price, false);
}

int64_t KCALL SendZeroPositionAtMarket(const char16_t* account, const char16_t* broker,
                                       const char16_t* ticker, const char16_t* exchange,
                                       const char16_t* password) {
  return LegacyZeroPosition("ConnectorLibraryU.SendZeroPositionAtMarket", account, broker, ticker, exchange,
                            password, kNoPrice, true);
}

int64_t KCALL SendZeroPositionV2(const TConnectorZeroPosition* zero) {
  return VersionedExport<int64_t>(
      "ConnectorLibraryU.SendZeroPositionV2", zero, 1,
      [&](const TRoutingModel& model, TRoteamentoBasicAccount& account) {
        const TPositionType type =
            zero->Version == 0 ? TPositionType::ptUndefined : TPositionType{zero->PositionType};
        RequireArgument(
            zero->Version == 0 || type == TPositionType::ptIntraday || type == TPositionType::ptConsolidated,
            BX_OUT_OF_RANGE);
        return ZeroPosition(model, account, ConnectorAssetToAssetIdentifier(zero->AssetID), zero->Password,
                            zero->Price, type, false);
      });
}
