// A host that trades as its standard input says, a command a line, and writes down what it is told. Tests run
// several at once, and several lives of one.
//   buy ACCOUNT COUNT QUANTITY   sends so many orders, at 20
//   ask ID                       GetOrderKestroID
//   cancel ID                    at the account ACC1
//   die                          without any notice
//   leave                        from main(), and ends the session in the last exit handler
// At the end of its input it ends as it should. With the argument "tls" it has used that library before.
#include <dlfcn.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <string>
#include <string_view>
#include <thread>

#include "KestroDLL.h"

namespace {

// Registered before the program and its libraries have made anything, so that all of it is gone when this
// runs. A program that opens the library later ends in the same way from the destructor of any global object.
bool g_IsLeaving = false;
void EndLast() {
  if (g_IsLeaving) _exit(GetLocationInfo(nullptr) && DLLFinalize() == BX_OK ? 0 : 1);
}
void RegisterFirst() { std::atexit(EndLast); }
[[gnu::section(".preinit_array"), gnu::used]] void (*const g_First)() = RegisterFirst;

std::atomic<bool> g_IsReady;
thread_local const char* t_What = "change";

void KCALL OnState(int32_t type, int32_t value) {
  if (type == 1 && value == 5) g_IsReady = true;
}
void KCALL OnChange(TAssetIDRec, int32_t, int32_t quantity, int32_t traded, int32_t, int32_t, double, double,
                    double, int64_t id, const char16_t*, const char16_t*, const char16_t*,
                    const char16_t* clOrdID, const char16_t*, const char16_t*, const char16_t*) {
  const std::u16string serverID(clOrdID);
  std::printf("%s %lld %d %d %s\n", t_What, static_cast<long long>(id), quantity, traded,
              std::string(serverID.begin(), serverID.end()).c_str());
}

void Buy(const std::string& name, int count, int quantity) {
  const std::u16string account(name.begin(), name.end());
  for (; count > 0; --count) {
    const int64_t id =
        SendBuyOrder(account.c_str(), u"1000", u"order password", u"PETR4", u"B", 20, quantity);
    std::printf("sent %lld\n", static_cast<long long>(id));
  }
}

void Cancel(int64_t id) {
  const TConnectorCancelOrder cancel{0, {0, 1000, u"ACC1", nullptr, 0}, {0, id, nullptr}, u"order password"};
  std::printf("cancelled %d\n", SendCancelOrderV2(&cancel));
}

void Ask(int64_t id) {
  t_What = "answer";
  GetOrderKestroID(id);
  t_What = "change";
}

}  // namespace

int main(int argc, char** argv) {
  using TStartTls = int (*)(uint64_t options, const void* settings);
  const auto startTls = reinterpret_cast<TStartTls>(dlsym(RTLD_DEFAULT, "OPENSSL_init_ssl"));
  if (std::string_view(argv[argc - 1]) == "tls" && startTls(0, nullptr) != 1) return 2;
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
  DLLInitializeLogin(u"a@b.c", u"secret", OnState, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                     nullptr, nullptr, nullptr, nullptr);
  SetOrderChangeCallback(OnChange);
  while (!g_IsReady || GetAccountCount() < 2) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  std::puts("ready");
  for (std::string command, account; std::cin >> command;) {
    int64_t id = 0;
    int count = 0, quantity = 0;
    if (command == "buy" && std::cin >> account >> count >> quantity) Buy(account, count, quantity);
    if (command == "ask" && std::cin >> id) Ask(id);
    if (command == "cancel" && std::cin >> id) Cancel(id);
    if (command == "die") raise(SIGKILL);
    if (command == "leave") return g_IsLeaving = GetLocationInfo(reinterpret_cast<void*>(&DLLFinalize)), 3;
  }
  return DLLFinalize() == BX_OK ? 0 : 1;
}
