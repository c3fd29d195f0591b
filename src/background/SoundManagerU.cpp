#include "background/SoundManagerU.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "logging/LogU.h"
#include "platform/Clock.h"
#include "platform/Files.h"

namespace kestro {
namespace {

constexpr size_t kQueueLimit = 16;
constexpr int64_t kUnknownMs = 500;
constexpr int64_t kShortestWaitMs = 100, kLongestWaitMs = 10'000;

std::string Quoted(std::string_view text) { return "\"" + std::string(text) + "\""; }

// Empty when the library has no such sound.
std::string FindFallbackFileToPlay(std::string_view file) {
  const std::string own = GetModuleFolder() + "sons/" + platform::NativePath(file).filename().string();
  return platform::FileExists(own) ? own : std::string();
}

}  // namespace

void TSoundManager::QueueWavToPlay(TWavSound sound) {
  if (m_lstWavQueue.size() < kQueueLimit) return m_lstWavQueue.push_back(std::move(sound));
  LogKestro("TSoundManager.QueueWavToPlay: Failed to queue sound " + sound.strFile +
            " queue is full. QueueSize=" + std::to_string(m_lstWavQueue.size()));
}

void TSoundManager::ProcessQueue() {
  m_tmPlayTimer.SetEnabled(false);
  if (m_lstWavQueue.empty()) return;
  const TWavSound sound = m_lstWavQueue.front();
  const std::string file = sound.bPlayAnyway ? FindFallbackFileToPlay(sound.strFile) : sound.strFile;
  if (file != sound.strFile) {
    LogError("TSoundManager.ProcessQueue: [Fallback] | File=" + Quoted(sound.strFile) +
             " Fallback=" + Quoted(file));
  }
  const std::optional<int64_t> estimate = EstimateMillisecondsToPlay(file);
  if (!estimate)
    LogError("TSoundManager.ProcessQueue: [EstimateFail] | File=" + Quoted(file) + " Default=500ms");

  int64_t wait = estimate.value_or(kUnknownMs);
  bool isDone = true;
  const TPlayStatus status = PlayWavNow(file, wait);
  if (status == TPlayStatus::pstFileNotExists) {
    LogError("TSoundManager.ProcessQueue: [NotExists] | File=" + Quoted(file));
    wait = kShortestWaitMs;
  } else if (status == TPlayStatus::pstBusy) {
    const int64_t left = m_nLastMsToPlay - (platform::MillisecondTicks() - m_dtLastPlay);
    // The same sound twice is heard once, and a player that never gets ready holds up nobody.
    isDone = file == m_strPlaying || left <= -kPatienceMs;
    wait = isDone ? kUnknownMs : std::clamp(left, kShortestWaitMs, kLongestWaitMs);
    if (file == m_strPlaying) {
      LogKestro("TSoundManager.ProcessQueue: [SameFile] | File=" + Quoted(file) +
                " Duration=" + std::to_string(m_nLastMsToPlay) + "ms");
    }
  }
  if (isDone) m_lstWavQueue.pop_front();
  constexpr std::string_view kStatus[] = {"Ok", "FileNotExists", "Busy"};
  LogKestro("TSoundManager.ProcessQueue: [Finish] | File=" + Quoted(file) +
            " Status=" + std::string(kStatus[static_cast<size_t>(status)]));
  m_tmPlayTimer.SetInterval(static_cast<uint32_t>(wait));
  m_tmPlayTimer.SetEnabled(true);
}

TSoundManager::TPlayStatus TSoundManager::PlayWavNow(const std::string& strFile, int64_t nMsToPlay) {
  if (!platform::FileExists(strFile)) return TPlayStatus::pstFileNotExists;
  const TSoundPlayer player = g_SoundPlayer;
  if (!player || !player(strFile)) return TPlayStatus::pstBusy;
  m_strPlaying = strFile;
  m_dtLastPlay = platform::MillisecondTicks();
  m_nLastMsToPlay = nMsToPlay;
  LogKestro("TSoundManager.PlayWavNow: [Success] | File=" + Quoted(strFile) +
            " Duration=" + std::to_string(nMsToPlay) + "ms");
  return TPlayStatus::pstOk;
}

std::optional<int64_t> TSoundManager::EstimateMillisecondsToPlay(const std::string& strFile) {
  const auto times = platform::GetFileTimes(strFile);
  if (!times) return std::nullopt;
  TWavFileInfo& info = m_dicWavFiles[strFile];
  if (info.nWritten == times->write) return info.nMilliToPlay;
  try {
    info = {WavMilliseconds(platform::ReadWholeFile(strFile)), times->write};
  } catch (const std::exception& error) {
    LogError("TSoundManager LoadWavFile: Failed to load file=" + strFile + " Error=" + error.what());
  }
  return info.nMilliToPlay;
}

std::optional<int64_t> WavMilliseconds(std::string_view bytes) {
  struct {
    uint16_t tag, channels;
    uint32_t samplesPerSecond, bytesPerSecond;
    uint16_t blockSize, bitsPerSample;
  } format{};
  try {
    TBinaryReader reader(bytes);
    if (reader.ReadBytes(4) != "RIFF") return std::nullopt;
    reader.ReadCardinal();
    if (reader.ReadBytes(4) != "WAVE") return std::nullopt;
    std::optional<uint32_t> dataSize;
    while (!dataSize || format.tag == 0) {
      const std::string_view id = reader.ReadBytes(4);
      const uint32_t size = reader.ReadCardinal();
      if (id == "data") {
        dataSize = size;
        reader.ReadBytes(size);
      } else if (id == "fmt " && size == 16) {
        format = {reader.ReadWord(),     reader.ReadWord(), reader.ReadCardinal(),
                  reader.ReadCardinal(), reader.ReadWord(), reader.ReadWord()};
        if (format.tag != 1) return std::nullopt;
      } else {
        return std::nullopt;
      }
    }
    const uint32_t bytesPerSample = format.bitsPerSample / 8;
    if (format.channels == 0 || bytesPerSample == 0) return std::nullopt;
    const uint32_t frames = *dataSize / format.channels / bytesPerSample;
    return std::llrint(1000.0 * frames / std::max(format.samplesPerSecond, 1u));
  } catch (const EStreamError&) {
    return std::nullopt;
  }
}

}  // namespace kestro
