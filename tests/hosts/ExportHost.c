/* A host that calls every function before, during and after a session. Compiled as C and as C++. */
#include <KestroDLL.h>
#include <inttypes.h>
#include <semaphore.h>
#include <stdio.h>
#include <string.h>

static sem_t initialized;
static int failures = 0;

static void KCALL OnInitialized(uint32_t thread) {
  (void)thread;
  sem_post(&initialized);
}

static void Check(const char* call, int32_t answer, int32_t expected) {
  if (answer == expected) return;
  printf("%s answers %" PRId32 ", not %" PRId32 "\n", call, answer, expected);
  ++failures;
}
#define CHECK(call, expected) Check(#call, call, expected)

/* A function of the program's own that is named like one of the library: the library uses its own. */
int32_t KCALL GetSerieHistory(const char16_t* ticker, const char16_t* exchange, const char16_t* start,
                              const char16_t* end, uint32_t first, uint32_t last) {
  (void)ticker, (void)exchange, (void)start, (void)end, (void)first, (void)last;
  return BX_OK;
}

/* `session` is what functions answer that need a session. */
static void CallAll(int32_t session) {
  CHECK(SetServerAndPort(u"", u""), BX_OK);
  CHECK(SetServerAndPortRoteamento(NULL, NULL), BX_OK);
  CHECK(SetEnabledLogToDebug(1), session);
  CHECK(SetEnabledHistOrder(1), session);
  CHECK(FreePointer(NULL, 0), 0);
  CHECK(GetLocationInfo(NULL) != NULL, 1);
  CHECK(SetInitializedCallback(OnInitialized), BX_OK);
  CHECK(SetErrorCallback(NULL), BX_OK);

  CHECK(SetStateCallback(NULL), session);
  CHECK(SetInitializedAfterLoginCallback(NULL), session);
  CHECK(SetAssetListCallback(NULL), session);
  CHECK(SetAssetListInfoCallback(NULL), session);
  CHECK(SetAssetListInfoCallbackV2(NULL), session);
  CHECK(SetInvalidTickerCallback(NULL), session);
  CHECK(SetTradeCallback(NULL), session);
  CHECK(SetTradeCallbackV2(NULL), session);
  CHECK(SetHistoryTradeCallback(NULL), session);
  CHECK(SetHistoryTradeCallbackV2(NULL), session);
  CHECK(SetDailyCallback(NULL), session);
  CHECK(SetTheoreticalPriceCallback(NULL), session);
  CHECK(SetChangeCotationCallback(NULL), session);
  CHECK(SetChangeStateTickerCallback(NULL), session);
  CHECK(SetSerieProgressCallback(NULL), session);
  CHECK(SetAdjustHistoryCallback(NULL), session);
  CHECK(SetAdjustHistoryCallbackV2(NULL), session);
  CHECK(SetTinyBookCallback(NULL), session);
  CHECK(SetOfferBookCallback(NULL), session);
  CHECK(SetOfferBookCallbackV2(NULL), session);
  CHECK(SetPriceBookCallback(NULL), session);
  CHECK(SetPriceBookCallbackV2(NULL), session);
  CHECK(SetAccountCallback(NULL), session);
  CHECK(SetHistoryCallback(NULL), session);
  CHECK(SetHistoryCallbackV2(NULL), session);
  CHECK(SetOrderChangeCallback(NULL), session);
  CHECK(SetOrderChangeCallbackV2(NULL), session);
  CHECK(SetOrderCallback(NULL), session);
  CHECK(SetOrderHistoryCallback(NULL), session);
  CHECK(SetKrellResultCallback(NULL), session);
}

static int32_t Start(int kind) {
  if (kind == 0) return InitializeCustom(NULL);
  if (kind == 1)
    return DLLInitializeMarketLogin(u"user", NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL);
  return DLLInitializeLogin(u"user", u"", NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL);
}

int main(void) {
  sem_init(&initialized, 0, 0);
  for (int kind = 0; kind < 3; ++kind) {
    CallAll(BX_NOT_INITIALIZED);
    CHECK(DLLInitializeLogin(u" ", u"password", NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL),
          BX_INVALID_ARGS);
    CHECK(Start(kind), BX_OK);
    CHECK(SetStateCallback(NULL), BX_OK); /* at once */
    sem_wait(&initialized);
    CallAll(BX_OK);
    for (int other = 0; other < 3; ++other) CHECK(Start(other), BX_OK); /* changes nothing */
    CHECK(DLLFinalize(), BX_OK);
    CHECK(DLLFinalize(), BX_OK);
  }
  CallAll(BX_NOT_INITIALIZED);
  CHECK(GetHistoryTrades(u"PETR4", u"B", u"", u""), BX_NOT_INITIALIZED);
  CHECK(sem_trywait(&initialized), -1);
  return failures != 0;
}
