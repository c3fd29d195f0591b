/*
 * Plays PCM samples through ALSA's default device and reports the name, volume and mute state of
 * the first sound card. Every ALSA call goes through one shared table of functions, which
 * GetAlsa() hands out. Play() opens and sets up the device on the calling thread, then passes it
 * to a player thread, where PlayTo() writes the samples in small pieces and closes the device. The
 * flag m_bIsWanted links the two: the destructor clears it and then waits for the player.
 */
#include "platform/Sound.h"

#include <alsa/asoundlib.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/LazyLibrary.h"

namespace kestro::platform {
namespace {

constexpr const char* kDevice = "default";

void SayNothing(const char*, int, const char*, int, const char*, va_list) {}

struct Alsa {
  const LazyLibrary Library{"libasound.so.2"};
  KESTRO_LAZY_FUNCTION(snd_lib_error_set_local);
  KESTRO_LAZY_FUNCTION(snd_pcm_open);
  KESTRO_LAZY_FUNCTION(snd_pcm_set_params);
  KESTRO_LAZY_FUNCTION(snd_pcm_nonblock);
  KESTRO_LAZY_FUNCTION(snd_pcm_writei);
  KESTRO_LAZY_FUNCTION(snd_pcm_recover);
  KESTRO_LAZY_FUNCTION(snd_pcm_drain);
  KESTRO_LAZY_FUNCTION(snd_pcm_drop);
  KESTRO_LAZY_FUNCTION(snd_pcm_close);
  KESTRO_LAZY_FUNCTION(snd_card_next);
  KESTRO_LAZY_FUNCTION(snd_card_get_name);
  KESTRO_LAZY_FUNCTION(snd_mixer_open);
  KESTRO_LAZY_FUNCTION(snd_mixer_attach);
  KESTRO_LAZY_FUNCTION(snd_mixer_selem_register);
  KESTRO_LAZY_FUNCTION(snd_mixer_load);
  KESTRO_LAZY_FUNCTION(snd_mixer_first_elem);
  KESTRO_LAZY_FUNCTION(snd_mixer_elem_next);
  KESTRO_LAZY_FUNCTION(snd_mixer_selem_has_playback_volume);
  KESTRO_LAZY_FUNCTION(snd_mixer_selem_get_playback_volume_range);
  KESTRO_LAZY_FUNCTION(snd_mixer_selem_get_playback_volume);
  KESTRO_LAZY_FUNCTION(snd_mixer_selem_has_playback_switch);
  KESTRO_LAZY_FUNCTION(snd_mixer_selem_get_playback_switch);
  KESTRO_LAZY_FUNCTION(snd_mixer_close);
};

// Null where there is none. To be asked on each thread that uses it: ALSA writes errors to the terminal,
// which is the program's, unless that thread says otherwise. What the program hears of its own errors is left
// alone.
const Alsa* GetAlsa() {
  // Allocated once and not destroyed, so a player thread that outlives static destruction still
  // finds it.
  static const Alsa& alsa = *new Alsa;
  if (!alsa.Library.IsThere()) return nullptr;
  alsa.snd_lib_error_set_local(&SayNothing);
  return &alsa;
}

// 8-bit samples are unsigned and wider ones signed, little-endian; 24-bit ones are packed into
// three bytes, without a fourth for padding.
snd_pcm_format_t FormatOf(uint16_t bits) {
  switch (bits) {
    case 8:
      return SND_PCM_FORMAT_U8;
    case 16:
      return SND_PCM_FORMAT_S16_LE;
    case 24:
      return SND_PCM_FORMAT_S24_3LE;
    case 32:
      return SND_PCM_FORMAT_S32_LE;
    default:
      return SND_PCM_FORMAT_UNKNOWN;
  }
}

void PlayTo(snd_pcm_t* device, const SoundSamples& samples, const std::atomic<bool>& isWanted) {
  // Asked again here, though Play() has done so, because the error handler is set for one thread
  // and this is another.
  const Alsa& alsa = *GetAlsa();
  // Bytes of one sample for all channels: 2 channels of 16 bits make 2 * 16 / 8 = 4.
  const size_t frame = size_t{samples.channels} * samples.bits / 8;
  // A twentieth of a second: 2205 frames at 44100 per second. At least 1, or rates below 20 would
  // write nothing and loop forever.
  const size_t atOnce = std::max<size_t>(samples.perSecond / 20, 1);  // so that it ends soon when it has to
  size_t played = 0;
  const size_t frames = samples.bytes.size() / frame;
  while (isWanted && played < frames) {
    snd_pcm_sframes_t written =
        alsa.snd_pcm_writei(device, samples.bytes.data() + played * frame, std::min(atOnce, frames - played));
    // After an underrun, a suspend or an interrupted call this returns 0, so `played` stays and
    // the same piece is written again. Other errors stay negative and end the loop.
    if (written < 0) written = alsa.snd_pcm_recover(device, static_cast<int>(written), 1);
    if (written < 0) break;
    played += static_cast<size_t>(written);
  }
  // Drain waits until the written frames have been heard; drop discards them.
  isWanted ? alsa.snd_pcm_drain(device) : alsa.snd_pcm_drop(device);
  alsa.snd_pcm_close(device);
}

}  // namespace

SoundOutput::~SoundOutput() {
  // Before the reset, whose Thread destructor joins: otherwise it would wait for the rest of the
  // sound.
  m_bIsWanted = false;
  m_Player.reset();
}

bool SoundOutput::Play(SoundSamples samples) {
  constexpr unsigned kDelay = 200'000;  // microseconds
  const Alsa* const alsa = GetAlsa();
  if (!alsa || (m_Player && m_Player->IsRunning()) || samples.channels == 0) return false;
  snd_pcm_t* device = nullptr;
  // Opened without blocking, so that a busy device fails at once instead of holding up the caller.
  if (alsa->snd_pcm_open(&device, kDevice, SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK) < 0) return false;
  const bool isAble = alsa->snd_pcm_set_params(device, FormatOf(samples.bits), SND_PCM_ACCESS_RW_INTERLEAVED,
                                               samples.channels, samples.perSecond, 1, kDelay) >= 0;
  if (!isAble) {
    alsa->snd_pcm_close(device);
    return false;
  }
  // Blocking from here on, so that writes wait for room in the buffer.
  alsa->snd_pcm_nonblock(device, 0);
  // The samples are shared because std::function must be copyable, and a copy of it then doesn't
  // copy the bytes.
  m_Player = std::make_unique<Thread>(
      "Sound", [this, device, sound = std::make_shared<const SoundSamples>(std::move(samples))] {
        PlayTo(device, *sound, m_bIsWanted);
      });
  m_Player->Start();
  return true;
}

SoundDevice GetSoundDevice() {
  SoundDevice found;
  const Alsa* const alsa = GetAlsa();
  // Turns the first negative result into the failed step and tells the caller to stop. Conditions
  // that ALSA doesn't report as errors are passed in as negative errno values.
  const auto isDone = [&](const char* step, int result) {
    if (result >= 0) return true;
    found.failedStep = step;
    found.error = result;
    return false;
  };
  if (!isDone("dlopen", alsa ? 0 : -ENOENT)) return found;
  int card = -1;
  char* name = nullptr;
  // Starting from -1 asks for the first card. Without cards the call still succeeds and leaves -1,
  // hence the second check.
  if (!isDone("snd_card_next", alsa->snd_card_next(&card)) ||
      !isDone("snd_card_next", card < 0 ? -ENODEV : 0) ||
      !isDone("snd_card_get_name", alsa->snd_card_get_name(card, &name))) {
    return found;
  }
  found.name = name;
  // ALSA allocates the name with malloc and leaves it to the caller.
  std::free(name);

  snd_mixer_t* mixer = nullptr;
  if (!isDone("snd_mixer_open", alsa->snd_mixer_open(&mixer, 0))) return found;
  if (isDone("snd_mixer_attach", alsa->snd_mixer_attach(mixer, kDevice)) &&
      isDone("snd_mixer_selem_register", alsa->snd_mixer_selem_register(mixer, nullptr, nullptr)) &&
      isDone("snd_mixer_load", alsa->snd_mixer_load(mixer))) {
    snd_mixer_elem_t* master = alsa->snd_mixer_first_elem(mixer);
    while (master && !alsa->snd_mixer_selem_has_playback_volume(master))
      master = alsa->snd_mixer_elem_next(master);
    long least = 0, most = 0, volume = 0;
    // An element without a switch cannot be muted, so it counts as on.
    int isOn = 1;
    if (isDone("snd_mixer_first_elem", master ? 0 : -ENOENT)) {
      alsa->snd_mixer_selem_get_playback_volume_range(master, &least, &most);
      alsa->snd_mixer_selem_get_playback_volume(master, SND_MIXER_SCHN_MONO, &volume);
      if (alsa->snd_mixer_selem_has_playback_switch(master))
        alsa->snd_mixer_selem_get_playback_switch(master, SND_MIXER_SCHN_MONO, &isOn);
      // A range of 0 to 64 with the volume at 48 gives 75. An empty range would divide by zero and
      // counts as 100.
      found.volume = most > least ? static_cast<int>(100 * (volume - least) / (most - least)) : 100;
      found.isMuted = isOn == 0;
    }
  }
  alsa->snd_mixer_close(mixer);
  return found;
}

}  // namespace kestro::platform
