#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "platform/Thread.h"

namespace kestro {

// Watches one thread and reports a message that holds it up: up to three times, each with what the thread is
// doing at that moment.
class TConnectorMonitor final {
 public:
  // Reports after one, two and three times the interval.
  explicit TConnectorMonitor(std::chrono::milliseconds interval = std::chrono::seconds(1));
  void Start(platform::ThreadId watched);

  // For the watched thread.
  void MessageBegins(uint32_t message);
  void MessageEnds();

 private:
  void Watch();

  const std::chrono::milliseconds m_Interval;
  platform::ThreadId m_nWatched = 0;
  std::atomic<uint32_t> m_msgLastMessage{0};
  std::atomic<int64_t> m_nLastMessageTime{0};  // ns; 0: no message is being handled
  platform::Thread m_Thread;                   // ends before what it reads
};

}  // namespace kestro
