/* A small trader: buys, reads its position, cancels an order, and loses sight of one for a while.
 *
 *   KESTRO_USER=me@example.com KESTRO_PASSWORD=... KESTRO_ORDER_PASSWORD=... trader -i login.example.com 443
 *
 * These are real orders at whatever server it logs in to. examples/host.c shows how to follow the market. */
#include <KestroDLL.h>
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <threads.h>

static atomic_int routing = 0;     /* 5: a broker is ready for orders */
static _Atomic int64_t lastID = 0; /* the order that changed last, and its status */
static atomic_int lastStatus = -1;

static void KCALL OnState(int32_t type, int32_t value) {
  if (type == 0 && value != 0) printf("Login refused (%d).\n", value);
  if (type != 1) return;
  if (value == 0 && routing != 0) printf("The connection for orders is lost.\n");
  if (value == 5) printf("The broker is ready for orders.\n");
  routing = value;
}

/* Every change of an order comes here, also what became of it while the connection was down. */
static void KCALL OnOrder(TConnectorOrderIdentifier id) {
  char16_t why[100];
  TConnectorOrderOut order = {
      .OrderID = {.LocalOrderID = id.LocalOrderID}, .TextMessage = why, .TextMessageLength = 100};
  if (GetOrderDetails(&order) != BX_OK) return;
  const char* text = order.OrderStatus == 0   ? "accepted"
                     : order.OrderStatus == 1 ? "partly filled"
                     : order.OrderStatus == 2 ? "filled"
                     : order.OrderStatus == 4 ? "cancelled"
                     : order.OrderStatus == 8 ? "rejected"
                                              : "on its way";
  printf("Order %s: %lld of %lld at %.2f\n", text, (long long)order.TradedQuantity, (long long)order.Quantity,
         order.AveragePrice);
  lastStatus = order.OrderStatus;
  lastID = id.LocalOrderID;
}

static void Rest(void) { thrd_sleep(&(struct timespec){.tv_nsec = 10 * 1000 * 1000}, NULL); }

static void WaitForStatus(int64_t id, int status) {
  while (lastID != id || lastStatus != status) Rest();
}

static char16_t password[100];
static TConnectorAccountIdentifierOut account;

static TConnectorAccountIdentifier Account(void) {
  return (TConnectorAccountIdentifier){.BrokerID = account.BrokerID, .AccountID = account.AccountID};
}

static int64_t Buy(int64_t quantity, double price) {
  const TConnectorSendOrder order = {.Version = 1,
                                     .AccountID = Account(),
                                     .AssetID = {.Ticker = u"PETR4", .Exchange = u"B"},
                                     .Password = password,
                                     .OrderType = 2, /* limit */
                                     .OrderSide = 1, /* buy */
                                     .Price = price,
                                     .Quantity = quantity};
  printf("Buying %lld PETR4 at %.2f\n", (long long)quantity, price);
  const int64_t id = SendOrder(&order);
  if (id < 0) printf("Refused (%d).\n", (int)id), exit(1);
  return id;
}

static void ReadText(const char* name, char16_t* text, size_t size) {
  const char* from = getenv(name);
  for (; from && *from && --size; ++from) *text++ = (unsigned char)*from; /* ASCII will do here */
  *text = 0;
}

int main(void) {
  char16_t user[100], login[100];
  setvbuf(stdout, NULL, _IOLBF, 0);
  ReadText("KESTRO_USER", user, 100);
  ReadText("KESTRO_PASSWORD", login, 100);
  ReadText("KESTRO_ORDER_PASSWORD", password, 100);
  if (!user[0] || !login[0] || !password[0])
    return puts("Set KESTRO_USER, KESTRO_PASSWORD and KESTRO_ORDER_PASSWORD."), 2;

  if (DLLInitializeLogin(user, login, OnState, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL) !=
      BX_OK)
    return puts("The library could not start."), 1;
  SetOrderCallback(OnOrder);

  while (routing != 5 || GetAccounts(0, 0, 1, &account) != 1) Rest();
  printf("There are %d accounts.\n", GetAccountCount());

  WaitForStatus(Buy(100, 38.51), 2);
  TConnectorTradingAccountPosition position = {.AccountID = Account(),
                                               .AssetID = {.Ticker = u"PETR4", .Exchange = u"B"}};
  if (GetPositionV2(&position) == BX_OK)
    printf("Position: %lld at %.2f\n", (long long)position.OpenQuantity, position.OpenAveragePrice);

  const int64_t second = Buy(200, 30.00);
  WaitForStatus(second, 0);
  const TConnectorCancelOrder cancel = {
      .AccountID = Account(), .OrderID = {.LocalOrderID = second}, .Password = password};
  printf("Cancelling it.\n");
  SendCancelOrderV2(&cancel);
  WaitForStatus(second, 4);

  WaitForStatus(Buy(300, 38.52), 2); /* the demo's server hangs up before it answers this one */

  return DLLFinalize() == BX_OK ? 0 : 1;
}
