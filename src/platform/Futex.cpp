#include "platform/Futex.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <limits>

namespace kestro::platform {
namespace {

// A futex tells those who sleep at it apart by 32 bits. Who shares one wakes too early, and sleeps again.
uint32_t BitOf(uint32_t value) { return uint32_t{1} << value % 32; }

}  // namespace

void WaitFor(const std::atomic<uint32_t>& word, uint32_t value) {
  int looks = 400;  // some microseconds: to sleep and to be woken takes longer
  for (uint32_t current = word; current != value; current = word) {
    if (value - current == 1 && looks-- > 0) {  // who is further behind leaves the processor to those before
      __builtin_ia32_pause();
    } else {
      syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, current, nullptr, nullptr, BitOf(value));
    }
  }
}

void Wake(const std::atomic<uint32_t>& word, uint32_t value) {
  syscall(SYS_futex, &word, FUTEX_WAKE_BITSET_PRIVATE, std::numeric_limits<int>::max(), nullptr, nullptr,
          BitOf(value));
}

}  // namespace kestro::platform
