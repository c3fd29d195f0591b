#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <utility>

#include "core/GlobalTimeUtilsU.h"
#include "core/WindowMessages.h"
#include "platform/Thread.h"

namespace kestro {

// Where the producers of a log find its writer. It outlives every writer, so that any thread may log at any
// time: while no writer runs, what it is handed is dropped.
class TLogTarget final {
 public:
  bool HasWriter() const { return m_nWriter != 0; }
  void SetWriter(platform::ThreadId writer) { m_nWriter = writer; }

  // The writer gets the record by `message.Take<T>()`. Never blocks.
  template <class T>
  void Post(uint32_t id, std::unique_ptr<T> record) {
    platform::Message message;
    message.id = id;
    message.payload = platform::MakePayload(std::move(record));
    if (platform::PostToThread(m_nWriter, std::move(message)) == platform::PostResult::Full) ++m_nRefused;
  }
  void PostClock(const TServerTimeMarker& marker) {
    Post(WM_CLOCK, std::make_unique<TServerTimeMarker>(marker));
  }

  // For the writer, when it has taken all: records gather for 10 ms, so that whoever logs much does not wake
  // it for each. The end of the log ends that, too.
  void Rest() const {
    for (int ms = 0; ms < 10 && HasWriter(); ++ms) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

  // How many records the writer was too busy to take since the last call.
  int64_t TakeRefused() { return m_nRefused == 0 ? 0 : m_nRefused.exchange(0); }

 private:
  std::atomic<platform::ThreadId> m_nWriter = 0;
  std::atomic<int64_t> m_nRefused = 0;
};

// The thread of a log's writer. Its target leads to it from Start() to Stop().
class TLogThread {
 public:
  void Start() {
    m_Target.SetWriter(m_Thread.Id());
    m_Thread.Start();
  }
  void Stop() {
    m_Target.SetWriter(0);
    m_Thread.Quit();
  }

 protected:
  // The queue takes far more than any burst, yet bounds the memory while the disk hangs.
  static constexpr size_t kMaxWaitingRecords = 250'000;

  TLogThread(TLogTarget& target, std::string name, platform::Thread::Priority priority,
             std::function<void()> body)
      : m_Target(target), m_Thread(std::move(name), std::move(body)) {
    m_Thread.SetPriority(priority);
    m_Thread.SetQueueLimit(kMaxWaitingRecords);
  }
  ~TLogThread() { Stop(); }  // returns when all that was logged before is written

 private:
  TLogTarget& m_Target;
  platform::Thread m_Thread;
};

inline constinit TLogTarget g_DesktopLog;
inline constinit TLogTarget g_MessagesLog;
inline constinit TLogTarget g_StructuredLog;

}  // namespace kestro
