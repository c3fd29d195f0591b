/* A small host: logs in, follows one ticker, prints what the library tells it, and ends on Ctrl-C.
 *
 *   KESTRO_USER=me@example.com KESTRO_PASSWORD=... host -i login.example.com 443
 *
 * The library itself reads where the login server is from the arguments (see README.md for other ways). */
#include <KestroDLL.h>
#include <locale.h>
#include <signal.h>
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

static const char* LoginText(int32_t result) {
  switch (result) {
    case 0:
      return "accepted";
    case 1:
      return "wrong user or password";
    case 2:
      return "invalid password";
    case 3:
      return "password blocked";
    case 4:
      return "password expired";
    default:
      return "refused";
  }
}

/* The range check comes before the table is indexed: 5 gives "ready for orders", 6 or -1 gives
   "unknown". */
static const char* ConnectionText(int32_t state) {
  static const char* const texts[] = {"disconnected",  "connecting", "connected",
                                      "not logged in", "logged in",  "ready for orders"};
  return state >= 0 && state <= 5 ? texts[state] : "unknown";
}

static void KCALL OnInitialized(uint32_t thread) {
  printf("The library has started; its callbacks come on thread %u.\n", thread);
}

/* Atomic because main() sets it while callbacks may read it on another thread. */
static atomic_int ending = 0;

/* The type picks the name and how the value is read: (1, 5) prints "Order routing: ready for
   orders (1, 5)". Types without a name are dropped before they can index the table. Once the host
   is ending, the value is shown only as a number. */
static void KCALL OnState(int32_t type, int32_t value) {
  static const char* const names[] = {"Login", "Order routing", "Market data"};
  if (type < 0 || type > 2) return;
  if (ending) {
    printf("%s: ended (%d, %d)\n", names[type], type, value);
    return;
  }
  printf("%s: %s (%d, %d)\n", names[type], type == 0 ? LoginText(value) : ConnectionText(value), type, value);
}

/* What this host follows. */
static const char16_t *const kTicker = u"PETR4", *const kExchange = u"B";

/* "18/12/2026", so many days ago. */
static void Date(int daysAgo, char16_t date[11]) {
  /* Ten characters and the final zero, which the loop below copies as well. Digits and slashes are
     ASCII, so a cast of each is enough. */
  char text[11];
  const time_t day = time(NULL) - 86400 * (time_t)daysAgo;
  strftime(text, sizeof text, "%d/%m/%Y", localtime(&day));
  for (int i = 0; i < 11; ++i) date[i] = (char16_t)text[i];
}

/* Comes after every login. Subscriptions last: only the first one has to ask. */
static void KCALL OnReady(void) {
  /* Counts the logins so far: the first call finds 0 and goes on to subscribe, each later one
     stops after its message. */
  static int subscribed = 0;
  printf("Ready.\n");
  if (subscribed++) return;
  SubscribeTicker(kTicker, kExchange);
  SubscribePriceBook(kTicker, kExchange);
  char16_t yesterday[11], today[11];
  Date(1, yesterday);
  Date(0, today);
  GetHistoryTrades(kTicker, kExchange, yesterday, today);
}

static void KCALL OnTrade(TConnectorAssetIdentifier asset, void* handle, uint32_t flags) {
  TConnectorTrade trade = {.Version = 0};
  (void)asset;
  /* A trade that can't be translated is left out, as its fields would mean nothing. */
  if (TranslateTrade(handle, &trade) != BX_OK) return;
  /* Both words fill nine columns, so the times line up. The demo counts lines that begin with
     "Trade", so corrections don't add to its count. */
  printf("%s %02d:%02d:%02d  %lld at %.2f\n", flags & 1 ? "Corrected" : "Trade    ", trade.TradeDate.wHour,
         trade.TradeDate.wMinute, trade.TradeDate.wSecond, (long long)trade.Quantity, trade.Price);
}

static int historyTrades = 0;
static void KCALL OnHistoryTrade(TConnectorAssetIdentifier asset, void* handle, uint32_t flags) {
  (void)asset, (void)handle;
  ++historyTrades;
  /* The total is printed only when bit 2 is set; the calls before that just count. */
  if (flags & 2) printf("History: %d trades\n", historyTrades);
}
static void KCALL OnProgress(TAssetIDRec asset, int32_t percent) {
  (void)asset;
  printf("History: %d %%\n", percent);
}

static void KCALL OnBestOffer(TAssetIDRec asset, double price, int32_t quantity, int32_t side) {
  (void)asset;
  printf("Best %s  %d at %.2f\n", side == 0 ? "buy " : "sell", quantity, price);
}

static void KCALL OnPriceBook(TAssetIDRec asset, int32_t action, int32_t position, int32_t side,
                              int64_t quantity, int64_t count, double price, void* sells, void* buys) {
  (void)asset, (void)position, (void)side, (void)quantity, (void)count, (void)price;
  if (action == 4) printf("Book: all of it\n");
  /* Both are released at every call, whichever action it brings, though only action 4 prints
     something. */
  FreePointer(sells, 0);
  FreePointer(buys, 0);
}

static void KCALL OnInvalidTicker(TConnectorAssetIdentifier asset) {
  (void)asset;
  printf("The server does not know this ticker.\n");
}

/* The environment's texts are UTF-8, the library's are UTF-16. */
static void ReadText(const char* name, char16_t* text, size_t size) {
  /* If the variable is unset, both pointers are null, the loop doesn't run and the text stays
     empty, which main() refuses. */
  const char* from = getenv(name);
  mbstate_t state = {0};
  size_t length = 0;
  /* One unit is kept back for the final zero: a size of 256 takes at most 255 units. */
  for (const char* end = from ? from + strlen(from) : from; from < end && length + 1 < size;) {
    const size_t bytes = mbrtoc16(&text[length], from, (size_t)(end - from), &state);
    /* An invalid or unfinished sequence ends the text there; what was converted before it is kept. */
    if (bytes == (size_t)-1 || bytes == (size_t)-2) break;
    if (bytes != (size_t)-3) from += bytes;
    ++length;
  }
  text[length] = 0;
}

int main(void) {
  char16_t user[256], password[256];
  /* mbrtoc16() decodes by this locale, so it has to be set before ReadText(). Only the character
     type changes; numbers keep their decimal point. */
  setlocale(LC_CTYPE, "C.UTF-8");
  /* Into a pipe, stdout would otherwise be fully buffered, and the demo, which reacts to single
     lines, would see them late. */
  setvbuf(stdout, NULL, _IOLBF, 0);
  ReadText("KESTRO_USER", user, 256);
  ReadText("KESTRO_PASSWORD", password, 256);
  if (!user[0] || !password[0]) return puts("Set KESTRO_USER and KESTRO_PASSWORD."), 2;

  /* Ctrl-C is waited for below, and interrupts nothing. */
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  /* Threads inherit the mask, so this comes before the library starts any. Otherwise one of them
     could take the signal, and its default action would end the process without DLLFinalize(). */
  sigprocmask(SIG_BLOCK, &signals, NULL);

  SetInitializedCallback(OnInitialized);
  if (DLLInitializeLogin(user, password, OnState, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL,
                         NULL) != BX_OK) {
    return puts("The library could not start."), 1;
  }
  SetInitializedAfterLoginCallback(OnReady);
  SetTradeCallbackV2(OnTrade);
  SetHistoryTradeCallbackV2(OnHistoryTrade);
  SetSerieProgressCallback(OnProgress);
  SetTinyBookCallback(OnBestOffer);
  SetPriceBookCallbackV2(OnPriceBook);
  SetInvalidTickerCallback(OnInvalidTicker);

  int signal;
  /* Keeps main() here while the callbacks do the work, and takes the signal off the queue. */
  sigwait(&signals, &signal);
  /* Set before DLLFinalize(), so that OnState() prints the states reported during it as ended. */
  ending = 1;
  return DLLFinalize() == BX_OK ? 0 : 1;
}
