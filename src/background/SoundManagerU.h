#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>

#include "core/KestroTimerU.h"

namespace kestro {

// Plays a file and returns at once; false while it can't, as during another sound. This library has no voice:
// the player is brought along by programs that want to be heard.
using TSoundPlayer = bool (*)(const std::string& strFile);
inline constinit std::atomic<TSoundPlayer> g_SoundPlayer{nullptr};

struct TWavSound {
  std::string strFile;
  bool bPlayAnyway = false;  // the file of that name in the library's own folder "sons/" instead
};

// Plays short sounds one after the other. Lives on the files thread.
class TSoundManager final {
 public:
  void QueueWavToPlay(TWavSound sound);
  void ProcessQueue();
  size_t CountWaiting() const { return m_lstWavQueue.size(); }

 private:
  static constexpr int64_t kPatienceMs = 10'000;  // beyond the expected end of a sound
  enum class TPlayStatus : uint8_t { pstOk, pstFileNotExists, pstBusy };
  struct TWavFileInfo {
    std::optional<int64_t> nMilliToPlay;
    int64_t nWritten = 0;  // when the file was
  };

  TPlayStatus PlayWavNow(const std::string& strFile, int64_t nMsToPlay);
  std::optional<int64_t> EstimateMillisecondsToPlay(const std::string& strFile);

  std::deque<TWavSound> m_lstWavQueue;
  std::map<std::string, TWavFileInfo> m_dicWavFiles;
  std::string m_strPlaying;  // the last sound that began, like the next two
  int64_t m_dtLastPlay = -kPatienceMs;
  int64_t m_nLastMsToPlay = 0;
  TKestroTimer m_tmPlayTimer{"TSoundManager.m_tmPlayTimer", 1000, [this] { ProcessQueue(); }, false};
};

// How long a WAV file of plain samples (PCM) plays. Nothing for any other.
std::optional<int64_t> WavMilliseconds(std::string_view bytes);

}  // namespace kestro
