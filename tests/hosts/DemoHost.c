/* The first program of a newcomer: buys as soon as it can, reads what it holds, and follows the day. It ends
 * when it has heard of everything. */
#include <KestroDLL.h>
#include <stdatomic.h>
#include <stdio.h>
#include <unistd.h>

#pragma GCC diagnostic ignored "-Wunused-parameter" /* callbacks have more than it needs */

static atomic_int ready, filled, hasTraded, hasDay;

static void KCALL OnState(int32_t type, int32_t value) {
  if (type == 1 && value == 5) ready = 1;
}
static void KCALL OnReady(void) { SubscribeTicker(u"PETR4", u"B"); }
static void KCALL OnOrder(TConnectorOrderIdentifier id) {
  TConnectorOrderOut order = {.OrderID = {.LocalOrderID = id.LocalOrderID}};
  if (GetOrderDetails(&order) == BX_OK && order.OrderStatus == 2) filled = 1;
}
static void KCALL OnTrade(TConnectorAssetIdentifier asset, void* handle, uint32_t flags) {
  TConnectorTrade trade = {.Version = 0};
  if (TranslateTrade(handle, &trade) == BX_OK && trade.Volume > 3800 && trade.Volume < 3900) hasTraded = 1;
}
static void KCALL OnDay(TAssetIDRec asset, const char16_t* date, double open, double high, double low,
                        double close, double volume, double settlement, double upperLimit, double lowerLimit,
                        double volumeBuyer, double volumeSeller, int32_t quantity, int32_t trades,
                        int32_t openContracts, int32_t quantityBuyer, int32_t quantitySeller,
                        int32_t tradesBuyer, int32_t tradesSeller) {
  if (low > 38 && low <= open && open <= high && low <= close && close < 39 && trades > 0 &&
      quantity == 100 * trades && volume >= low * quantity && volume <= high * quantity)
    hasDay = 1;
}

/* Short, so that the order is there before the library has compared today's orders with the server. */
static void Rest(void) { usleep(100); }

static void Await(const char* what, const atomic_int* flag) {
  printf("Waiting until %s\n", what);
  while (!*flag) Rest();
}

int main(void) {
  setvbuf(stdout, NULL, _IOLBF, 0);
  alarm(100); /* ends it when something never comes */
  if (DLLInitializeLogin(u"user", u"password", OnState, NULL, NULL, NULL, NULL, OnDay, NULL, NULL, NULL, NULL,
                         NULL) != BX_OK)
    return 1;
  SetInitializedAfterLoginCallback(OnReady);
  SetOrderCallback(OnOrder);
  SetTradeCallbackV2(OnTrade);
  Await("orders are taken", &ready);
  while (GetAccountCount() == 0) Rest();
  if (SendMarketBuyOrder(u"ACC1", u"1000", u"password", u"PETR4", u"B", 100) < 0) return 1;
  Await("the order is filled", &filled);
  puts("Waiting until it is held");
  TConnectorTradingAccountPosition position = {.AccountID = {.BrokerID = 1000, .AccountID = u"ACC1"},
                                               .AssetID = {.Ticker = u"PETR4", .Exchange = u"B"}};
  while (GetPositionV2(&position) != BX_OK || position.OpenQuantity != 100 ||
         position.OpenAveragePrice != 38.5 || position.DailyBuyQuantity != 100 ||
         position.DailyAverageBuyPrice != 38.5)
    Rest();
  Await("somebody trades", &hasTraded);
  Await("the day has values", &hasDay);
  return DLLFinalize() == BX_OK ? 0 : 1;
}
