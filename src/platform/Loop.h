#pragma once

#include <signal.h>

#include <asio/io_context.hpp>
#include <memory>

#include "platform/Thread.h"

// Private to src/platform: what sockets, resolvers and stack traces need of a thread.
namespace kestro::platform {

// The event loop of the thread. Null when the thread is gone or has no queue. A socket keeps the pointer, so
// that it may outlive its thread.
std::shared_ptr<asio::io_context> IoOfThread(ThreadId thread);

// A thread started while one of these lives takes no signals: the host's signals are the host's. Only its own
// faults still reach the host's handlers.
class SignalsBlocked final {
 public:
  SignalsBlocked();
  ~SignalsBlocked();
  SignalsBlocked(const SignalsBlocked&) = delete;
  SignalsBlocked& operator=(const SignalsBlocked&) = delete;

 private:
  sigset_t m_Before;
};

// Of all threads.
size_t CountWindows();

// The system's own number of the thread; 0 when it is gone or not started.
int NativeThreadId(ThreadId thread);
// The one signal that our threads do not block: it asks them for their stack.
int StackSignal();

// While it lives, the thread handles faults on a stack of their own, since its usual one may be at its end.
class AlternateStack final {
 public:
  AlternateStack();
  ~AlternateStack();
  AlternateStack(const AlternateStack&) = delete;
  AlternateStack& operator=(const AlternateStack&) = delete;

 private:
  static constexpr size_t kSize = 64 << 10;
  std::unique_ptr<char[]> m_Memory;
  stack_t m_Before = {};
};

}  // namespace kestro::platform
