#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "platform/Thread.h"

// The voice of the machine: the device that the user has chosen. ALSA is opened on first use; without it, as
// without a device, nothing can be heard.
namespace kestro::platform {

struct SoundSamples {  // plain ones (PCM), as WAV files hold them
  uint32_t perSecond = 0;
  uint16_t channels = 0;
  uint16_t bits = 0;  // of each: 8, 16, 24 or 32
  std::string bytes;
};

// Plays one sound at a time, on a thread of its own.
class SoundOutput final {
 public:
  SoundOutput() = default;
  ~SoundOutput();  // silences it
  SoundOutput(const SoundOutput&) = delete;
  SoundOutput& operator=(const SoundOutput&) = delete;

  bool Play(SoundSamples samples);  // false while another one plays, and when the device refuses this one

 private:
  std::atomic<bool> m_bIsWanted{true};
  std::unique_ptr<Thread> m_Player;
};

struct SoundDevice {
  std::string name;
  int volume = -1;  // per cent
  bool isMuted = false;
  std::string failedStep;  // empty: all of the above is known
  int error = 0;           // of that step
};
SoundDevice GetSoundDevice();

}  // namespace kestro::platform
