#include "platform/Awake.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdint>
#include <mutex>
#include <utility>

struct sd_bus;
struct sd_bus_message;

namespace kestro::platform {
namespace {

// The machine's login service gives out a descriptor, and keeps awake until that is closed. We talk to it
// through the system's library, which is looked up here, since many servers and containers have neither.
struct BusLibrary {
  int (*sd_bus_open_system)(sd_bus** bus);
  int (*sd_bus_set_method_call_timeout)(sd_bus* bus, uint64_t microseconds);
  int (*sd_bus_call_method)(sd_bus* bus, const char* service, const char* path, const char* interface,
                            const char* method, void* error, sd_bus_message** reply, const char* types, ...);
  int (*sd_bus_message_read)(sd_bus_message* message, const char* types, ...);
  sd_bus_message* (*sd_bus_message_unref)(sd_bus_message* message);
  sd_bus* (*sd_bus_flush_close_unref)(sd_bus* bus);

  bool Load() {
    void* const library = dlopen("libsystemd.so.0", RTLD_NOW | RTLD_LOCAL);  // and never unloaded
    const auto find = [&]<class Function>(Function*& function, const char* name) {
      function = reinterpret_cast<Function*>(dlsym(library, name));
      return function != nullptr;
    };
    return library && find(sd_bus_open_system, "sd_bus_open_system") &&
           find(sd_bus_set_method_call_timeout, "sd_bus_set_method_call_timeout") &&
           find(sd_bus_call_method, "sd_bus_call_method") &&
           find(sd_bus_message_read, "sd_bus_message_read") &&
           find(sd_bus_message_unref, "sd_bus_message_unref") &&
           find(sd_bus_flush_close_unref, "sd_bus_flush_close_unref");
  }
};

constexpr int kNone = -1;
constexpr uint64_t kPatience = 1'000'000;  // µs

int AskForWakefulness() {
  BusLibrary library{};
  sd_bus* bus = nullptr;
  if (!library.Load() || library.sd_bus_open_system(&bus) < 0) return kNone;
  library.sd_bus_set_method_call_timeout(bus, kPatience);
  sd_bus_message* reply = nullptr;
  int descriptor = kNone;
  library.sd_bus_call_method(bus, "org.freedesktop.login1", "/org/freedesktop/login1",
                             "org.freedesktop.login1.Manager", "Inhibit", nullptr, &reply, "ssss", "idle",
                             "KestroDLL", "Connected to the market", "block");
  if (reply && library.sd_bus_message_read(reply, "h", &descriptor) > 0) {
    descriptor = fcntl(descriptor, F_DUPFD_CLOEXEC, 0);  // the reply closes its own
  }
  library.sd_bus_message_unref(reply);
  library.sd_bus_flush_close_unref(bus);
  return descriptor;
}

constinit std::mutex g_Lock;
constinit int g_Descriptor = kNone;

}  // namespace

void KeepAwake(bool value) {
  std::lock_guard lock(g_Lock);
  if (value && g_Descriptor == kNone) g_Descriptor = AskForWakefulness();
  if (!value && g_Descriptor != kNone) close(std::exchange(g_Descriptor, kNone));
}

}  // namespace kestro::platform
