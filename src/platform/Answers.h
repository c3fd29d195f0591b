#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <utility>

#include "platform/Thread.h"

namespace kestro::platform {

// Private to src/platform: who waits for an answer that another thread works on. Each function runs once at
// most, on the thread that asked, and not at all after Cancel(). Has to live as long as the process.
template <class Answer>
class Answers final {
 public:
  using Done = std::function<void(const Answer&)>;

  // With 0 for the thread the function runs on the one that gives the answer.
  uint64_t Expect(ThreadId thread, Done done) {
    std::lock_guard lock(m_Mutex);
    m_Askers.emplace(++m_Last, Asker{thread, std::move(done)});
    return m_Last;
  }

  void Cancel(uint64_t id) {
    std::unique_lock lock(m_Mutex);
    const auto asker = m_Askers.extract(id);
    lock.unlock();  // what the function holds is freed without the lock
  }

  void Give(uint64_t id, Answer answer) {
    std::unique_lock lock(m_Mutex);
    const auto asker = m_Askers.find(id);
    if (asker == m_Askers.end()) return;
    const ThreadId thread = asker->second.thread;
    lock.unlock();
    if (thread == 0) return Deliver(id, answer);
    if (!PostTask(thread, [this, id, answer = std::move(answer)] { Deliver(id, answer); })) Cancel(id);
  }

 private:
  struct Asker {
    ThreadId thread;
    Done done;
  };

  void Deliver(uint64_t id, const Answer& answer) {
    std::unique_lock lock(m_Mutex);
    const auto asker = m_Askers.extract(id);
    lock.unlock();
    if (asker && asker.mapped().done) asker.mapped().done(answer);
  }

  std::mutex m_Mutex;
  uint64_t m_Last = 0;
  std::map<uint64_t, Asker> m_Askers;
};

}  // namespace kestro::platform
