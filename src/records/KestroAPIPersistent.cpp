/*
 * Keeps the latest error text of three kinds, each in its own slot, behind one shared mutex. A
 * setter replaces the text and then logs it; a getter returns a copy, which later setters cannot
 * change.
 */
#include "records/KestroAPIPersistent.h"

#include <mutex>

#include "core/NoDestroy.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

struct LastText {
  std::string_view setter;
  NoDestroy<std::string> text{};
};

constinit std::mutex g_Mutex;
constinit LastText g_Error{"SetLastError"};
constinit LastText g_MarketDataError{"SetLastMarketDataError"};
constinit LastText g_RoutingError{"SetLastRoutingError"};

void Set(LastText& last, std::string_view text) {
  {
    // The lock ends with this block, before LogDLL runs, so a slow log does not hold up readers.
    std::lock_guard lock(g_Mutex);
    *last.text = text;
  }
  // For SetLastError with the text x the line reads TKestroAPIPersistent.SetLastError: "x".
  LogDLL(std::string("TKestroAPIPersistent.").append(last.setter).append(": \"").append(text).append("\""));
}

// The copy is made before the lock is released.
std::string Get(LastText& last) {
  std::lock_guard lock(g_Mutex);
  return *last.text;
}

}  // namespace

void TKestroAPIPersistent::SetLastError(std::string_view text) { Set(g_Error, text); }
void TKestroAPIPersistent::SetLastMarketDataError(std::string_view text) { Set(g_MarketDataError, text); }
void TKestroAPIPersistent::SetLastRoutingError(std::string_view text) { Set(g_RoutingError, text); }
std::string TKestroAPIPersistent::LastError() { return Get(g_Error); }
std::string TKestroAPIPersistent::LastMarketDataError() { return Get(g_MarketDataError); }
std::string TKestroAPIPersistent::LastRoutingError() { return Get(g_RoutingError); }

}  // namespace kestro
