#pragma once

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <mutex>

#include "platform/Futex.h"

// The thread sanitizer finds locks that are taken in a wrong order, where it knows of them.
#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#define KESTRO_TELL_SANITIZER(call) call
#else
#define KESTRO_TELL_SANITIZER(call) static_cast<void>(0)
#endif

namespace kestro {

// Lives while its thread goes through orders, which hosts may change as soon as they are let in: builds
// without NDEBUG stop where that happens.
class TOrdersInUse {
#ifndef NDEBUG
 public:
  TOrdersInUse() { ++s_nCount; }
  TOrdersInUse(const TOrdersInUse&) : TOrdersInUse() {}
  TOrdersInUse& operator=(const TOrdersInUse&) = default;
  ~TOrdersInUse() { --s_nCount; }
  static void CheckNone() {
    if (s_nCount != 0) std::abort();  // the call stack tells who lets them in
  }

 private:
  static inline thread_local int32_t s_nCount = 0;
#else
 public:
  static void CheckNone() {}
#endif
};

// The one lock of brokers, accounts, orders, positions and wallets. Hosts send and ask on their own threads
// while the connector thread brings in what the server reports: exports take it around their call, the
// connector thread around each message and timer of the managers that keep the model.
//
// Nothing slow happens under it: no host code, no socket, no waiting for a thread, and no file but those of
// an account that has just become known. Locks of queues may be taken inside it.
//
// Whoever comes first is served first, so that an order never waits for a whole batch of reports. It is
// recursive, since a handler may run another one.
class TRoutingLock final {
 public:
  void lock() {
    const void* const self = Self();
    if (m_Owner.load(std::memory_order_relaxed) == self) {
      ++m_nDepth;
      return;
    }
    KESTRO_TELL_SANITIZER(__tsan_mutex_pre_lock(this, __tsan_mutex_linker_init));
    platform::WaitFor(m_nServing, m_nNextTicket++);
    m_Owner.store(self, std::memory_order_relaxed);
    m_nDepth = 1;
    KESTRO_TELL_SANITIZER(__tsan_mutex_post_lock(this, __tsan_mutex_linker_init, 0));
  }

  void unlock() {
    if (--m_nDepth > 0) return;
    KESTRO_TELL_SANITIZER(__tsan_mutex_pre_unlock(this, 0));
    m_Owner.store(nullptr, std::memory_order_relaxed);
    // Whoever draws a ticket behind this look at them sees the new number, and does not sleep.
    if (const uint32_t serving = ++m_nServing; serving != m_nNextTicket) platform::Wake(m_nServing, serving);
    KESTRO_TELL_SANITIZER(__tsan_mutex_post_unlock(this, 0));
  }

  // Between two reports of a batch: lets in whoever waits. Hosts make and change orders then, also in assets
  // that are new to a position: hold no order across it and no iterator over assets. What there is of
  // brokers, accounts and assets stays, since only the connector thread frees them. Does nothing inside
  // another call that holds the lock, or where this thread does not hold it.
  void LetOthersIn() {
    if (!IsHeldHere() || m_nDepth > 1) return;
    TOrdersInUse::CheckNone();
    const bool isWanted =
        m_nNextTicket.load(std::memory_order_relaxed) != m_nServing.load(std::memory_order_relaxed) + 1;
    if (!isWanted) return;
    unlock();
    lock();
  }

  // Another number each time that somebody has held it: who holds it sees always the same one.
  uint32_t Turn() const { return m_nServing.load(std::memory_order_relaxed); }
  bool IsHeldHere() const { return m_Owner.load(std::memory_order_relaxed) == Self(); }

 private:
  static const void* Self() {
    static thread_local const char self = 0;
    return &self;
  }

  std::atomic<uint32_t> m_nNextTicket{0}, m_nServing{0};
  std::atomic<const void*> m_Owner{nullptr};
  int32_t m_nDepth = 0;  // the owner's
};

inline constinit TRoutingLock g_RoutingLock;
using TRoutingGuard = std::lock_guard<TRoutingLock>;

}  // namespace kestro
