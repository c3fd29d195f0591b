#include "background/SoundManagerU.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

#include "core/FileUtilsU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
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

// Which chunks a WAV file has beside its format and its samples doesn't matter to who plays it.
std::optional<platform::SoundSamples> ReadWav(std::string_view bytes, bool bSkipOthers) {
  constexpr uint16_t kPlainSamples = 1;
  platform::SoundSamples samples;
  try {
    TBinaryReader reader(bytes);
    if (reader.ReadBytes(4) != "RIFF") return std::nullopt;
    reader.ReadCardinal();
    if (reader.ReadBytes(4) != "WAVE") return std::nullopt;
    for (bool hasFormat = false, hasData = false; !hasFormat || !hasData;) {
      const std::string_view id = reader.ReadBytes(4);
      TBinaryReader chunk(reader.ReadBytes(reader.ReadCardinal()));
      if (id == "data") {
        samples.bytes = chunk.ReadBytes(chunk.Remaining());
        hasData = true;
      } else if (id == "fmt " && (bSkipOthers || chunk.Remaining() == 16)) {
        if (chunk.ReadWord() != kPlainSamples) return std::nullopt;
        samples.channels = chunk.ReadWord();
        samples.perSecond = chunk.ReadCardinal();
        chunk.ReadBytes(6);  // the size of a second and of a moment
        samples.bits = chunk.ReadWord();
        hasFormat = true;
      } else if (!bSkipOthers) {
        return std::nullopt;
      }
    }
  } catch (const EStreamError&) {
    return std::nullopt;
  }
  return samples.channels > 0 && samples.bits >= 8 ? std::optional(std::move(samples)) : std::nullopt;
}

}  // namespace

TSoundManager::TSoundManager()
    : m_Player([this](const std::string& strFile) {
        std::optional<platform::SoundSamples> samples = LoadWavFile(platform::ReadWholeFile(strFile));
        return samples && m_Output.Play(*std::move(samples));
      }) {}

// So that it can be found out why somebody hears nothing.
void TSoundManager::LogAudioDevice() {
  const platform::SoundDevice device = platform::GetSoundDevice();
  if (device.failedStep.empty()) {
    return LogKestro(Format("TSoundManager.AudioDevice: Device=\"%s\" Volume=%d Muted=%s", device.name,
                            device.volume, BoolToText(device.isMuted)));
  }
  LogError(Format("TSoundManager.AudioDevice: [Failed] | Step=\"%s\" HR=%.8x", device.failedStep,
                  static_cast<uint32_t>(device.error)));
}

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
    const int64_t left = m_nLastMsToPlay - (platform::MillisecondTicks() - m_nLastPlay);
    // The same sound twice is heard once, and a player that never gets ready holds up nobody.
    isDone = file == m_strPlaying || left <= -kPatienceMs;
    wait = isDone ? kUnknownMs : std::clamp(left, kShortestWaitMs, kLongestWaitMs);
    if (file == m_strPlaying) {
      LogKestro("TSoundManager.ProcessQueue: [SameFile] | File=" + Quoted(file) + " LastPlayed=" +
                DateTimeToStr(m_dtLastPlay) + " Duration=" + std::to_string(m_nLastMsToPlay) + "ms");
    }
  }
  if (isDone) m_lstWavQueue.pop_front();
  constexpr std::string_view kStatus[] = {"Ok", "FileNotExists", "Busy"};
  LogKestro("TSoundManager.ProcessQueue: [Finish] | File=" + Quoted(file) + " Status=" +
            std::string(kStatus[static_cast<size_t>(status)]) + " LastPlayed=" + DateTimeToStr(m_dtLastPlay));
  m_tmPlayTimer.SetInterval(static_cast<uint32_t>(wait));
  m_tmPlayTimer.SetEnabled(true);
}

TSoundManager::TPlayStatus TSoundManager::PlayWavNow(const std::string& strFile, int64_t nMsToPlay) {
  LogAudioDevice();
  if (!platform::FileExists(strFile)) return TPlayStatus::pstFileNotExists;
  bool isPlaying = false;
  CallReported(this, "TSoundManager.ProcessQueue : Failed to process sound Queue Error=", [&] {
    isPlaying = m_Player(strFile);
  });
  if (!isPlaying) return TPlayStatus::pstBusy;
  m_strPlaying = strFile;
  m_dtLastPlay = Now();
  m_nLastPlay = platform::MillisecondTicks();
  m_nLastMsToPlay = nMsToPlay;
  LogKestro("TSoundManager.PlayWavNow: [Success] | File=" + Quoted(strFile) +
            " At=" + DateTimeToStr(m_dtLastPlay) + " Duration=" + std::to_string(nMsToPlay) + "ms");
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

std::optional<platform::SoundSamples> LoadWavFile(std::string_view bytes) { return ReadWav(bytes, true); }

std::optional<int64_t> WavMilliseconds(std::string_view bytes) {
  const std::optional<platform::SoundSamples> samples = ReadWav(bytes, false);
  if (!samples) return std::nullopt;
  const size_t frames = samples->bytes.size() / samples->channels / (samples->bits / 8);
  return std::llrint(1000.0 * static_cast<double>(frames) / std::max(samples->perSecond, 1u));
}

}  // namespace kestro
