#include "platform/Futex.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <limits>

namespace kestro::platform {

void WaitWhile(const std::atomic<uint32_t>& word, uint32_t value) {
  constexpr int kLooks = 400;  // some microseconds: to sleep and to be woken takes longer
  for (int look = 0; look < kLooks; ++look) {
    if (word != value) return;
    __builtin_ia32_pause();
  }
  syscall(SYS_futex, &word, FUTEX_WAIT_PRIVATE, value, nullptr, nullptr, 0);
}

void WakeAll(const std::atomic<uint32_t>& word) {
  syscall(SYS_futex, &word, FUTEX_WAKE_PRIVATE, std::numeric_limits<int>::max(), nullptr, nullptr, 0);
}

}  // namespace kestro::platform
