#pragma once

#include <atomic>
#include <chrono>

namespace kestro::test {

// As long as it lives, the time that is given is over at once.
class TNoWaiting {
 public:
  explicit TNoWaiting(std::atomic<std::chrono::milliseconds>& Time)
      : m_Time(Time), m_Usual(Time.exchange(std::chrono::milliseconds(0))) {}
  TNoWaiting(const TNoWaiting&) = delete;
  TNoWaiting& operator=(const TNoWaiting&) = delete;
  ~TNoWaiting() { m_Time = m_Usual; }

 private:
  std::atomic<std::chrono::milliseconds>& m_Time;
  const std::chrono::milliseconds m_Usual;
};

}  // namespace kestro::test
