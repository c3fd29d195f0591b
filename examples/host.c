/* A small host: logs in, prints what the library tells it, and ends on Ctrl-C.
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

static const char* ConnectionText(int32_t state) {
  static const char* const texts[] = {"disconnected",  "connecting", "connected",
                                      "not logged in", "logged in",  "ready for orders"};
  return state >= 0 && state <= 5 ? texts[state] : "unknown";
}

static void KCALL OnInitialized(uint32_t thread) {
  printf("The library has started; its callbacks come on thread %u.\n", thread);
}

static atomic_int ending = 0;

static void KCALL OnState(int32_t type, int32_t value) {
  static const char* const names[] = {"Login", "Order routing", "Market data"};
  if (type < 0 || type > 2) return;
  if (ending) {
    printf("%s: ended (%d, %d)\n", names[type], type, value);
    return;
  }
  printf("%s: %s (%d, %d)\n", names[type], type == 0 ? LoginText(value) : ConnectionText(value), type, value);
}

static void KCALL OnReady(void) { printf("Ready.\n"); }

/* The environment's texts are UTF-8, the library's are UTF-16. */
static void ReadText(const char* name, char16_t* text, size_t size) {
  const char* from = getenv(name);
  mbstate_t state = {0};
  size_t length = 0;
  for (const char* end = from ? from + strlen(from) : from; from < end && length + 1 < size;) {
    const size_t bytes = mbrtoc16(&text[length], from, (size_t)(end - from), &state);
    if (bytes == (size_t)-1 || bytes == (size_t)-2) break;
    if (bytes != (size_t)-3) from += bytes;
    ++length;
  }
  text[length] = 0;
}

int main(void) {
  char16_t user[256], password[256];
  setlocale(LC_CTYPE, "C.UTF-8");
  setvbuf(stdout, NULL, _IOLBF, 0);
  ReadText("KESTRO_USER", user, 256);
  ReadText("KESTRO_PASSWORD", password, 256);
  if (!user[0] || !password[0]) return puts("Set KESTRO_USER and KESTRO_PASSWORD."), 2;

  /* Ctrl-C is waited for below, and interrupts nothing. */
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  sigprocmask(SIG_BLOCK, &signals, NULL);

  SetInitializedCallback(OnInitialized);
  if (DLLInitializeLogin(user, password, OnState, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL,
                         NULL) != BX_OK) {
    return puts("The library could not start."), 1;
  }
  SetInitializedAfterLoginCallback(OnReady);

  int signal;
  sigwait(&signals, &signal);
  ending = 1;
  return DLLFinalize() == BX_OK ? 0 : 1;
}
