/* A small trader: buys, reads its position, cancels an order, and loses sight of one for a while.
 *
 *   KESTRO_USER=me@example.com KESTRO_PASSWORD=... KESTRO_ORDER_PASSWORD=... trader -i login.example.com 443
 *
 * It sends real orders to whatever server it logs in to: "scripts/demo trader" has one to practise with.
 * examples/host.c shows how to follow the market. */
#include <KestroDLL.h>
#include <locale.h>
#include <pthread.h>
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <time.h>
#include <wchar.h>

static atomic_int ready = 0;  /* a broker takes orders */
static atomic_int failed = 0; /* nothing more to wait for */

static void KCALL OnState(int32_t type, int32_t value) {
  if (type == 0 && value != 0) {
    printf("The login or the order password was refused (%d).\n", value);
    failed = 1;
  } else if (type == 1 && value == 5 && !ready) {
    printf("Ready for orders.\n");
    ready = 1;
  } else if (type == 1 && value == 0 && ready) {
    printf("The connection for orders is lost.\n");
    ready = 0;
  }
}

static void Print(const char16_t* text) {
  while (*text) printf("%lc", (wint_t)*text++);
}

/* The order that the trader works on. Its first report may come before SendOrder has returned the id, so
 * sending and reports take turns. */
static pthread_mutex_t turn = PTHREAD_MUTEX_INITIALIZER;
static int64_t current = 0;
static int status = -1;

static const char* StatusText(int value) {
  switch (value) {
    case 0:
      return "accepted";
    case 1:
      return "partly filled";
    case 2:
      return "filled";
    case 4:
      return "cancelled";
    case 8:
    case 204:
      return "refused";
    default:
      return NULL; /* on its way, and the like */
  }
}

/* Every change of an order comes here, also what became of it while the connection was down. */
static void KCALL OnOrder(TConnectorOrderIdentifier id) {
  char16_t why[200] = {0};
  /* A new record for each call: the length of the text comes back in place of its capacity. */
  TConnectorOrderOut order = {
      .OrderID = {.LocalOrderID = id.LocalOrderID}, .TextMessage = why, .TextMessageLength = 199};
  pthread_mutex_lock(&turn);
  if (id.LocalOrderID == current && GetOrderDetails(&order) == BX_OK && order.OrderStatus != status) {
    status = order.OrderStatus;
    if (StatusText(status)) printf("Order of %lld: %s\n", (long long)order.Quantity, StatusText(status));
    if (status == 8 || status == 204) {
      Print(why);
      printf("\n");
      failed = 1;
    }
  }
  pthread_mutex_unlock(&turn);
}

/* Between two looks at something that will come. */
static void Rest(void) {
  if (failed) exit(1);
  nanosleep(&(struct timespec){.tv_nsec = 10 * 1000 * 1000}, NULL);
}

static void WaitForStatus(int wanted) {
  for (int now = -1; now != wanted;) {
    Rest();
    pthread_mutex_lock(&turn);
    now = status;
    pthread_mutex_unlock(&turn);
  }
}

static const TConnectorAssetIdentifier kPetr4 = {.Ticker = u"PETR4", .Exchange = u"B"};
static TConnectorAccountIdentifier account;
static char16_t password[100];

static void Buy(int64_t quantity, double price) {
  const TConnectorSendOrder order = {.Version = 1,
                                     .AccountID = account,
                                     .AssetID = kPetr4,
                                     .Password = password,
                                     .OrderType = 2, /* limit */
                                     .OrderSide = 1, /* buy */
                                     .Price = price,
                                     .Quantity = quantity};
  printf("Buying %lld PETR4 at %.2f\n", (long long)quantity, price);
  pthread_mutex_lock(&turn);
  status = -1;
  current = SendOrder(&order);
  pthread_mutex_unlock(&turn);
  if (current < 0) printf("Not sent (%d).\n", (int)current), exit(1);
}

static void Cancel(void) {
  const TConnectorCancelOrder cancel = {
      .AccountID = account, .OrderID = {.LocalOrderID = current}, .Password = password};
  printf("Cancelling it\n");
  const int32_t result = SendCancelOrderV2(&cancel);
  if (result != BX_OK) printf("Not sent (%d).\n", result), exit(1);
  WaitForStatus(4);
}

static void ReadText(const char* name, char16_t* text, size_t size) {
  const char* from = getenv(name);
  for (; from && *from && --size; ++from) *text++ = (unsigned char)*from; /* ASCII; host.c reads all */
  *text = 0;
}

int main(void) {
  char16_t user[100], login[100];
  setlocale(LC_CTYPE, "C.UTF-8");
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

  static TConnectorAccountIdentifierOut first; /* all zeros, which end its texts */
  while (!ready || GetAccounts(0, 0, 1, &first) != 1) Rest();
  account = (TConnectorAccountIdentifier){.BrokerID = first.BrokerID, .AccountID = first.AccountID};
  printf("Account ");
  Print(first.AccountID);
  printf(" at broker %d\n", first.BrokerID);

  Buy(100, 38.51);
  WaitForStatus(2);
  TConnectorTradingAccountPosition position = {.AccountID = account, .AssetID = kPetr4};
  while (GetPositionV2(&position) != BX_OK || position.OpenQuantity == 0) Rest(); /* follows the fill */
  printf("Position: %lld at %.2f\n", (long long)position.OpenQuantity, position.OpenAveragePrice);

  Buy(200, 30.00); /* far below the market: stays open */
  WaitForStatus(0);
  Cancel();

  Buy(300, 30.00); /* the demo's server hangs up before it answers this one */
  WaitForStatus(0);
  while (!ready) Rest();
  Cancel();

  SetStateCallback(NULL);
  return DLLFinalize() == BX_OK ? 0 : 1;
}
