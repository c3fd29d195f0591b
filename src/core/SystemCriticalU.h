#pragma once

#include <atomic>
#include <cstdint>

#include "platform/Awake.h"
#include "platform/Machine.h"

namespace kestro {

// Whether the library is at work. While it is, the machine does not go to sleep by itself.
class TSystemCritical final {
 public:
  bool IsCritical() const { return m_bIsCritical; }
  void SetIsCritical(bool value) {
    if (m_bIsCritical.exchange(value) != value) platform::KeepAwake(value);
  }

 private:
  std::atomic<bool> m_bIsCritical = false;
};
inline constinit TSystemCritical g_SystemCritical;

inline uint32_t GetLogicalProcessorCount() { return platform::GetProcessor().logicalProcessors; }
inline uint32_t GetPhysicalProcessorCount() { return platform::GetProcessor().cores; }  // 0: not known

}  // namespace kestro
