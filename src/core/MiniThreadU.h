#pragma once

#include <cstdint>
#include <functional>
#include <mutex>

#include "platform/Thread.h"

namespace kestro {

// A worker of lowest priority for one kind of job. The jobs of all such workers run one at a time.
class TMiniThread final {
 public:
  using TProcCallBack = std::function<void()>;
  using TProcSingleCallBack = std::function<void(float)>;

  // The callback runs after each job that did not throw, on the thread that makes the worker; a worker made
  // on a host thread calls back on the home thread.
  TMiniThread(TProcCallBack a_evThreadBlurReturn, TProcSingleCallBack a_evExecuteThreadBlur);

  void Start() { m_Thread.Start(); }
  // Has the worker do its job with this argument. From any thread.
  void Execute(int32_t argument);
  platform::ThreadId ThreadId() const { return m_Thread.Id(); }

  // Held while any worker is at its job.
  static std::mutex& JobLock();

 private:
  void Run(int32_t argument);

  TProcSingleCallBack m_evExecuteThreadBlur;
  platform::Window m_Handle;
  platform::Thread m_Thread;  // ends before what it uses
};

}  // namespace kestro
