#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "core/GlobalTimeUtilsU.h"
#include "core/KestroTimerU.h"
#include "platform/Sound.h"

namespace kestro {

struct TWavSound {
  std::string strFile;
  bool bPlayAnyway = false;  // the file of that name in the library's own folder "sons/" instead
};

// Plays short sounds one after the other, for programs that want to be heard. Lives on the files thread.
class TSoundManager final {
 public:
  // Plays a file and returns at once; false while it can't, as during another sound.
  using TPlayer = std::function<bool(const std::string& strFile)>;

  TSoundManager();  // the machine's own voice
  explicit TSoundManager(TPlayer player) : m_Player(std::move(player)) {}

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

  static void LogAudioDevice();

  platform::SoundOutput m_Output;
  const TPlayer m_Player;
  std::deque<TWavSound> m_lstWavQueue;
  std::map<std::string, TWavFileInfo> m_dicWavFiles;
  std::string m_strPlaying;  // the last sound that began, like the next three
  TDateTime m_dtLastPlay = 0;
  int64_t m_nLastPlay = -kPatienceMs;  // the same by the machine's ticks
  int64_t m_nLastMsToPlay = 0;
  TKestroTimer m_tmPlayTimer{"TSoundManager.m_tmPlayTimer", 1000, [this] { ProcessQueue(); }, false};
};

// The samples of a WAV file, or nothing when they aren't plain ones (PCM).
std::optional<platform::SoundSamples> LoadWavFile(std::string_view bytes);
// How long it plays. Only for files of these samples and nothing else.
std::optional<int64_t> WavMilliseconds(std::string_view bytes);

}  // namespace kestro
