/*
 * Keeps a map from address to size, time and call stack for the blocks that this library's code
 * takes with `new`. The linker sends `new` and `delete` to the Tracked functions, which call the
 * real operators and, while g_IsTracking is set, Remember or Forget the address. StartLeakTracker
 * sets that flag from the host's arguments. FinishLeakTracker clears it first and then writes what
 * is left in the map as a binary file. One mutex guards the map, and the map's own memory must
 * bypass the wrapped `new`.
 */
#include "logging/LeakTrackerU.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <exception>
#include <functional>
#include <mutex>
#include <new>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/NoDestroy.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "platform/HostArguments.h"
#include "platform/Stack.h"

namespace kestro {
namespace {

constexpr size_t kFrames = 8;

// Memory that is not itself tracked.
template <class T>
struct TUntracked {
  using value_type = T;
  TUntracked() = default;
  // The map rebinds its allocator to node and bucket types, which needs this conversion. There is
  // no state to copy.
  template <class Other>
  TUntracked(const TUntracked<Other>&) {}  // NOLINT(google-explicit-constructor)
  // Uses malloc because the map grows while Remember holds the lock: a tracked `new` there would
  // enter Remember again and lock the same mutex twice.
  T* allocate(size_t count) {
    if (void* const memory = std::malloc(count * sizeof(T))) return static_cast<T*>(memory);
    throw std::bad_alloc();
  }
  void deallocate(T* memory, size_t) { std::free(memory); }
  bool operator==(const TUntracked&) const = default;
};

struct TBlock {
  size_t nSize;
  TWindowsTick nTick;
  size_t nCount;
  std::array<platform::CodeAddress, kFrames> arStack;
};

struct TBlocks {
  std::mutex m_Lock;
  std::unordered_map<void*, TBlock, std::hash<void*>, std::equal_to<>,
                     TUntracked<std::pair<void* const, TBlock>>>
      m_ByAddress;
};
TBlocks& Blocks() {
  static NoDestroy<TBlocks> blocks;  // other threads may still free while the process ends
  return *blocks;
}

constinit std::atomic<bool> g_IsTracking = false;

// Must stay a call of its own, as the 2 given to CaptureStack depends on the depth of calls. The
// stack is captured before the lock is taken, which keeps the lock short.
__attribute__((noinline)) void Remember(void* address, size_t size) {
  TBlock block{.nSize = size, .nTick = platform::MillisecondTicks(), .nCount = 0, .arStack = {}};
  block.nCount = platform::CaptureStack(block.arStack, 2);
  std::lock_guard lock(Blocks().m_Lock);
  // Replaces an older entry, which can remain when a block was given back outside the wrapped
  // `delete` and its address is then handed out again.
  Blocks().m_ByAddress.insert_or_assign(address, block);
}

void Forget(void* address) {
  std::lock_guard lock(Blocks().m_Lock);
  Blocks().m_ByAddress.erase(address);
}

template <class... Fields>
void Append(std::string& report, const Fields&... fields) {
  (report.append(reinterpret_cast<const char*>(&fields), sizeof fields), ...);
}

// Call only with g_IsTracking off: the growing string may allocate through TrackedNew, and
// Remember would then wait for the lock held here.
std::string Report() {
  // Must match what the loop appends for a block: 1 + 1 + 8 + 8 + 8 * 8 = 82 bytes, without
  // padding, since fields are appended one by one.
  constexpr int32_t kRecordSize = 82;
  std::lock_guard lock(Blocks().m_Lock);
  std::string report;
  Append(report, static_cast<int32_t>(Blocks().m_ByAddress.size()), kRecordSize);
  for (const auto& [address, block] : Blocks().m_ByAddress) {
    // Widened to 64 bits so that a record has the same size in a 32-bit build. Unused entries stay
    // zero.
    std::array<uint64_t, kFrames> stack{};
    std::ranges::copy(block.arStack, stack.begin());
    constexpr uint8_t kFlags = 0;
    Append(report, kFlags, static_cast<uint8_t>(block.nCount),
           LocalTimeToDateTime(LocalTimeAtTick(block.nTick)), static_cast<int64_t>(block.nSize), stack);
  }
  return report;
}

// Looks at the first two arguments only, and "--no-leak-detection" among them wins over the other.
// As a third argument it has no effect.
bool IsWanted() {
  std::vector<std::string> arguments = platform::HostArguments();
  if (arguments.size() > 2) arguments.resize(2);
  return std::ranges::find(arguments, "--dev-enable-leak-detection") != arguments.end() &&
         std::ranges::find(arguments, "--no-leak-detection") == arguments.end();
}

constexpr std::string_view kFileName = "KestroLeakReport.leak";

}  // namespace

// Blocks taken earlier are not in the map, and giving them back later just erases nothing.
void StartLeakTracker() { g_IsTracking = IsWanted(); }

void LogLeakTracker() {
  if (!g_IsTracking) return;
  LogKestro("Leaks will be listed in " + platform::ModuleFolder() + std::string(kFileName));
}

void FinishLeakTracker() {
  // The exchange makes a second call return at once, and turns tracking off before Report takes
  // the lock.
  if (!g_IsTracking.exchange(false)) return;
  try {
    platform::WriteWholeFile(platform::ModuleFolder() + std::string(kFileName), Report());
  } catch (const std::exception&) {  // NOLINT(bugprone-empty-catch): the logs have ended by now
  }
}

}  // namespace kestro

// Everything that links this file is linked with --wrap for `new` and `delete`: those of this library's own
// code come through here, while those of the host and of other libraries go their usual way.
#ifdef __x86_64__
#define KESTRO_SIZE "m"
#else
// The type of size_t is part of the mangled name: `new` is _Znwm where it is unsigned long and
// _Znwj where it is unsigned int.
#define KESTRO_SIZE "j"
#endif

namespace {

// Always inline: Remember() counts on a certain depth of calls.
[[gnu::always_inline]] inline void* Taken(void* address, size_t size) {
  if (kestro::g_IsTracking.load(std::memory_order_relaxed)) kestro::Remember(address, size);
  return address;
}

// Runs before the real `delete`. Were the entry erased afterwards, another thread could get the
// same address in between and lose its new entry.
void* GivenBack(void* address) {
  if (address && kestro::g_IsTracking.load(std::memory_order_relaxed)) kestro::Forget(address);
  return address;
}

}  // namespace

// With --wrap, the linker binds the __real_ names to the genuine operators and sends calls of the
// operators to the __wrap_ names below.
void* RealNew(size_t size) __asm__("__real__Znw" KESTRO_SIZE);
void* RealNewArray(size_t size) __asm__("__real__Zna" KESTRO_SIZE);
void RealDelete(void* address) __asm__("__real__ZdlPv");
void RealDeleteArray(void* address) __asm__("__real__ZdaPv");
void RealDeleteSized(void* address, size_t size) __asm__("__real__ZdlPv" KESTRO_SIZE);
void RealDeleteArraySized(void* address, size_t size) __asm__("__real__ZdaPv" KESTRO_SIZE);

void* TrackedNew(size_t size) __asm__("__wrap__Znw" KESTRO_SIZE);
void* TrackedNewArray(size_t size) __asm__("__wrap__Zna" KESTRO_SIZE);
void TrackedDelete(void* address) __asm__("__wrap__ZdlPv");
void TrackedDeleteArray(void* address) __asm__("__wrap__ZdaPv");
void TrackedDeleteSized(void* address, size_t size) __asm__("__wrap__ZdlPv" KESTRO_SIZE);
void TrackedDeleteArraySized(void* address, size_t size) __asm__("__wrap__ZdaPv" KESTRO_SIZE);

void* TrackedNew(size_t size) { return Taken(RealNew(size), size); }
void* TrackedNewArray(size_t size) { return Taken(RealNewArray(size), size); }
void TrackedDelete(void* address) { RealDelete(GivenBack(address)); }
void TrackedDeleteArray(void* address) { RealDeleteArray(GivenBack(address)); }
void TrackedDeleteSized(void* address, size_t size) { RealDeleteSized(GivenBack(address), size); }
void TrackedDeleteArraySized(void* address, size_t size) { RealDeleteArraySized(GivenBack(address), size); }
