#include "core/MiniThreadU.h"

#include <utility>

#include "platform/Guard.h"

namespace kestro {

TMiniThread::TMiniThread(TProcCallBack a_evThreadBlurReturn, TProcSingleCallBack a_evExecuteThreadBlur)
    : m_evExecuteThreadBlur(std::move(a_evExecuteThreadBlur)),
      m_Handle([done = std::move(a_evThreadBlurReturn)](platform::Message&) { done(); }),
      m_Thread("MiniThread", platform::RunMessageLoop) {
  m_Thread.SetPriority(platform::Thread::Priority::Lowest);
}

void TMiniThread::Execute(int32_t argument) {
  platform::PostTask(m_Thread.Id(), [this, argument] { Run(argument); });
}

std::mutex& TMiniThread::JobLock() {
  static constinit std::mutex lock;
  return lock;
}

void TMiniThread::Run(int32_t argument) {
  std::lock_guard lock(JobLock());
  const auto nobody = [] {};  // a failed job calls nobody back
  if (platform::Guard([&] { m_evExecuteThreadBlur(static_cast<float>(argument)); }, nobody)) {
    platform::PostToWindow(m_Handle.Id(), {});
  }
}

}  // namespace kestro
