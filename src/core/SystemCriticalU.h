#pragma once

#include <atomic>
#include <cstdint>

#include "platform/Machine.h"

namespace kestro {

// Whether the library is at work and the machine should not go to sleep. It is recorded only: holding off
// sleep is up to the host.
class TSystemCritical final {
 public:
  bool IsCritical() const { return m_bIsCritical; }
  void SetIsCritical(bool value) { m_bIsCritical = value; }

 private:
  std::atomic<bool> m_bIsCritical = false;
};
inline constinit TSystemCritical g_SystemCritical;

inline uint32_t GetLogicalProcessorCount() { return platform::GetProcessor().logicalProcessors; }
inline uint32_t GetPhysicalProcessorCount() { return platform::GetProcessor().cores; }  // 0: not known

}  // namespace kestro
