// The exports that read orders. They copy first and call the host afterwards, when nothing is locked any
// more.
#include <list>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "api/ApiErrorU.h"
#include "api/ConnectorCallbackManagerU.h"
#include "api/HostOrderU.h"
#include "api/HostTextsU.h"
#include "api/RoutingExportU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "logging/LogU.h"
#include "records/ConnectorRecords.h"
#include "records/ResultCodesU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/orders/OrderSnapshotU.h"

namespace kestro {
namespace {

// Tells the order-change callbacks of one order.
int32_t TellOrder(const std::string& strClOrdID, TLocalOrderID nKestroID) {
  std::optional<THostOrderCallbacks> callbacks;
  TOrderValues order;
  {
    const TReadingLease session(TSessionState::Started);
    const TRoutingModel model(BX_NOT_INITIALIZED);
    const TRoteamentoOrder* const found = model->GetOrder(strClOrdID, nKestroID);
    RequireArgument(found);
    callbacks.emplace(*g_ConnectorCallback);
    order = found->Values();
  }
  callbacks->TellOrderChange(order);
  return BX_OK;
}

struct TInterval {
  TDateTime dtStart, dtEnd;
};

// Whole days, none of which lies in the future where the account's orders are.
TInterval IntervalArgument(const TRoteamentoAccount& account, const SYSTEMTIME* start,
                           const SYSTEMTIME* end) {
  RequireArgument(start && end);
  const TDateTime dtStart = SystemTimeToDateTime(*start), dtEnd = SystemTimeToDateTime(*end);
  const TDateTime now = account.Clock();
  RequireArgument(dtEnd > 0 && CompareDateTimes(dtEnd, now) <= 0 && CompareDateTimes(dtStart, now) <= 0 &&
                      CompareDateTimes(dtEnd, dtStart) >= 0,
                  BX_OUT_OF_RANGE);
  return {dtStart, dtEnd};
}

// What GetOrdersInInterval has selected, each order once though it may stand in several lists.
template <class Select>
std::list<TOrderValues> CopyInterval(Select&& select) {
  std::list<TOrderValues> orders = CopyOrders([&] {
    std::optional<std::vector<TOrderSelection>> selected = select();
    RequireArgument(selected.has_value(), BX_WAITING_SERVER);
    return *std::move(selected);
  });
  // One that the server has not named yet is known by its local id.
  std::set<std::pair<std::string, TLocalOrderID>> seen;
  std::erase_if(orders, [&](const TOrderValues& order) {
    const TLocalOrderID id = order.strClOrdID.empty() ? order.nKestroID : TLocalOrderID::None;
    return !seen.emplace(order.strClOrdID, id).second;
  });
  return orders;
}

template <class Call>
int32_t LoggedExport(std::string_view context, Call&& call) {
  const int32_t result = Export(context, call, HandleApiException);
  if (result < 0) LogDLL(std::string(context) + ": Result=" + GetResultCodeName(result));
  return result;
}

// What both records of an order have in common.
template <class Record>
void FillValues(Record& record, const TOrderValues& order) {
  record.Quantity = order.nQtd;
  record.TradedQuantity = order.nTradedQtd;
  record.LeavesQuantity = order.nLeavesQtd;
  record.Price = order.dPrice;
  record.StopPrice = order.dStopPrice;
  record.AveragePrice = order.dAvgPrice;
  record.OrderSide = static_cast<uint8_t>(order.Side);
  record.OrderType = static_cast<uint8_t>(order.TipoOrdem);
  record.OrderStatus = static_cast<uint8_t>(order.Status);
  record.ValidityType = static_cast<uint8_t>(order.Validade);
  record.Date = DateTimeToSystemTime(order.dtCreationDate);
  record.LastUpdate = DateTimeToSystemTime(order.dtLastUpdate);
  record.CloseDate = DateTimeToSystemTime(order.dtCloseDate);
  record.ValidityDate = DateTimeToSystemTime(order.dtValidityDate);
}

// Hands the orders to the host's procedure until it has enough. Those of other sub-accounts are left out when
// one is named.
void Enumerate(const std::list<TOrderValues>& orders, const std::string& subAccount, uint8_t recordVersion,
               intptr_t param, TConnectorEnumerateOrdersProc procedure) {
  for (const TOrderValues& order : orders) {
    if (!subAccount.empty() && order.strSubConta != subAccount) continue;
    const THostAssetID asset(order.AssetID);
    const THostOrderID id(order);
    const std::u16string account = Utf16FromText(order.strConta), sub = Utf16FromText(order.strSubConta),
                         message = Utf16FromText(order.strTextMessage);
    TConnectorOrder record{};
    record.OrderID = id;
    record.AccountID = {0, IdValue(order.nCorretora), account.c_str(), sub.c_str(), 0};
    record.AssetID = asset;
    if (recordVersion == 0) {
      FillValues(record, order);
      record.TextMessage = message.c_str();
    }
    if (!procedure(&record, param)) return;
  }
}

}  // namespace
}  // namespace kestro

using namespace kestro;

int32_t KCALL GetOrder(const char16_t* clOrdID) {
  return Export("ConnectorLibraryU.GetOrder", [&] {
    { const TRoutingModel model(BX_NOT_INITIALIZED); }
    RequireTexts(clOrdID);
    const std::string id = TextFromHost(clOrdID);
    LogRoteamento("GetOrder: ClOrdID=" + id);
    return TellOrder(id, TLocalOrderID::None);
  });
}

int32_t KCALL GetOrderKestroID(int64_t localOrderID) {
  return Export("ConnectorLibraryU.GetOrderKestroID",
                [&] { return TellOrder({}, TLocalOrderID{localOrderID}); });
}

int32_t KCALL GetOrders(const char16_t* account, const char16_t* broker, const char16_t* startDate,
                        const char16_t* endDate) {
  return Export("ConnectorLibraryU.GetOrders", [&] {
    std::optional<THostOrderCallbacks> callbacks;
    std::list<TOrderValues> orders;
    {
      const TReadingLease session(TSessionState::Started);
      orders = CopyInterval([&] {
        const TRoutingModel model(BX_NOT_INITIALIZED);
        RequireTexts(account, broker, startDate, endDate);
        const std::string start = TextFromHost(startDate), end = TextFromHost(endDate);
        LogRoteamento("GetOrders: AccountID=" + TextFromHost(account) + " Corretora=" + TextFromHost(broker) +
                      " DateStart=" + start + " dtEnd=" + end);
        TRoteamentoAccount& found = model.Account(broker, account, BX_INVALID_ARGS);
        const auto dtStart = TryStrToDateTime(start, FixedFormatSettings());
        const auto dtEnd = TryStrToDateTime(end, FixedFormatSettings());
        RequireArgument(dtStart && dtEnd);
        return found.GetOrdersInInterval(DatePartOf(*dtStart), DayEndOfDate(*dtEnd),
                                         "ConnectorLibraryU.GetOrders");
      });
      callbacks.emplace(*g_ConnectorCallback);
    }
    for (const TOrderValues& order : orders) callbacks->TellHistory(order);
    return BX_OK;
  });
}

int32_t KCALL GetOrderDetails(TConnectorOrderOut* details) {
  return Export(
      "ConnectorLibraryU.GetOrderDetails",
      [&] {
        const TReadingLease session;
        const TRoutingModel model;
        RequireArgument(details);
        RequireArgument(details->Version == 0, BX_VERSION_NOT_SUPPORTED);
        const std::string id(
            Trim(TextFromHost(details->OrderID.ClOrderID)));  // blanks are room for the answer
        const TRoteamentoOrder* const found = model->GetOrder(
            id, TLocalOrderID{details->OrderID.LocalOrderID}, model.FindAccount(details->AccountID));
        RequireArgument(found, BX_NOT_FOUND);
        const TOrderValues order = found->Values();
        std::string answer = order.strClOrdID;
        if (answer.size() < id.size()) answer.resize(id.size(), ' ');  // nothing stays of the id before it
        CopyStringOverBuffer(answer, details->OrderID.ClOrderID);
        details->OrderID.LocalOrderID = IdValue(order.nKestroID);
        if (details->AccountID.Version == 0)
          FillAccountIdentifier(details->AccountID, order.nCorretora, order.strConta, order.strSubConta);
        details->AssetID.TickerLength = CopyStringToBuffer(order.AssetID.strTicker, details->AssetID.Ticker,
                                                           details->AssetID.TickerLength);
        details->AssetID.ExchangeLength = CopyStringToBuffer(
            ExchangeToStr(order.AssetID.nBolsa), details->AssetID.Exchange, details->AssetID.ExchangeLength);
        details->AssetID.FeedType = order.AssetID.ftFeed;
        FillValues(*details, order);
        details->TextMessageLength =
            CopyStringToBuffer(order.strTextMessage, details->TextMessage, details->TextMessageLength);
        return BX_OK;
      },
      HandleApiException);
}

int32_t KCALL HasOrdersInInterval(const TConnectorAccountIdentifier* accountID, const SYSTEMTIME* start,
                                  const SYSTEMTIME* end) {
  constexpr std::string_view kContext = "ConnectorTradingLibraryU.HasOrdersInInterval";
  return LoggedExport(kContext, [&] {
    const TReadingLease session;
    const TRoutingModel model;
    RequireArgument(accountID);
    TRoteamentoAccount& account = model.MasterAccount(*accountID);
    const TInterval interval = IntervalArgument(account, start, end);
    return account.HasOrdersInInterval(interval.dtStart, interval.dtEnd, kContext) ? BX_OK
                                                                                   : BX_WAITING_SERVER;
  });
}

int32_t KCALL EnumerateOrdersByInterval(const TConnectorAccountIdentifier* accountID, uint8_t recordVersion,
                                        const SYSTEMTIME* start, const SYSTEMTIME* end, intptr_t param,
                                        TConnectorEnumerateOrdersProc procedure) {
  constexpr std::string_view kContext = "ConnectorTradingLibraryU.EnumerateOrdersByInterval";
  return LoggedExport(kContext, [&] {
    std::list<TOrderValues> orders;
    {
      const TReadingLease session;
      orders = CopyInterval([&] {
        const TRoutingModel model;
        RequireArgument(accountID && procedure);
        TRoteamentoAccount& account = model.MasterAccount(*accountID);
        const TInterval interval = IntervalArgument(account, start, end);
        return account.GetOrdersInInterval(interval.dtStart, interval.dtEnd, kContext);
      });
    }
    Enumerate(orders, TextFromHost(accountID->SubAccountID), recordVersion, param, procedure);
    return BX_OK;
  });
}

int32_t KCALL EnumerateAllOrders(const TConnectorAccountIdentifier* accountID, uint8_t recordVersion,
                                 intptr_t param, TConnectorEnumerateOrdersProc procedure) {
  return LoggedExport("ConnectorTradingLibraryU.EnumerateAllOrders", [&] {
    std::list<TOrderValues> orders;
    {
      const TReadingLease session;
      orders = CopyOrders([&] {
        const TRoutingModel model;
        RequireArgument(accountID && procedure);
        const TRoteamentoAccount& account = model.MasterAccount(*accountID);
        return std::vector<TOrderSelection>{{&account.OrdersToday()}, {&account.OrdersHistory()}};
      });
    }
    Enumerate(orders, TextFromHost(accountID->SubAccountID), recordVersion, param, procedure);
    return BX_OK;
  });
}
