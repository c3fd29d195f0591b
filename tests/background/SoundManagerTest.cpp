/*
 * Checks how the playing time is read from the bytes of a WAV file, and how a queue plays such
 * files one at a time. Small helpers put the files together chunk by chunk, so that each field can
 * be made wrong on purpose. The queue gets either a function in place of the sound device or
 * nothing, and then plays through ALSA, which an environment variable points to a configuration of
 * the test. That variable has to be set before the sound is started.
 */
#include <dlfcn.h>
#include <gmock/gmock.h>

#include "background/SoundManagerU.h"
#include "platform/Files.h"
#include "support/Support.h"

namespace kestro {
namespace {

using testing::ElementsAre;

// Writes the lowest byte first, as WAV files want it: Number(44'100, 2) gives 0x44 0xAC. Bytes
// beyond the given size are dropped.
std::string Number(uint32_t value, int size) {
  std::string bytes;
  for (; size > 0; --size, value >>= 8) bytes += static_cast<char>(value);
  return bytes;
}

// The fields after the length add up to the 16 bytes it announces. Bytes per second and bytes per
// frame are left at 0, so a playing time can come only from channels, rate and bits.
std::string Format(uint32_t tag, uint32_t channels, uint32_t rate, uint32_t bits) {
  return "fmt " + Number(16, 4) + Number(tag, 2) + Number(channels, 2) + Number(rate, 4) + Number(0, 4) +
         Number(0, 2) + Number(bits, 2);
}
std::string Data(uint32_t size) { return "data" + Number(size, 4) + std::string(size, '\0'); }
// The total length in the header is 0, so a reader that trusted it would find no chunks.
std::string Wav(const std::string& chunks) { return "RIFF" + Number(0, 4) + "WAVE" + chunks; }

TEST(SoundManager, KnowsHowLongPlainSamplesPlay) {
  // 176'400 bytes at 44'100 frames of 2 channels with 2 bytes each are one second. The second file
  // has its data before its format, so the order of chunks must not matter. No time is expected
  // for zero channels, 4 bits, a format tag other than 1, a data length beyond the end of the
  // bytes, or a file cut short.
  const struct {
    std::string bytes;
    std::optional<int64_t> milliseconds;
  } kFiles[] = {
      {Wav(Format(1, 2, 44'100, 16) + Data(176'400)), 1000},
      {Wav(Data(8'000) + Format(1, 1, 8'000, 8)), 1000},
      {Wav(Format(1, 0, 44'100, 16) + Data(100)), std::nullopt},
      {Wav(Format(1, 2, 44'100, 4) + Data(100)), std::nullopt},
      {Wav(Format(3, 2, 44'100, 32) + Data(100)), std::nullopt},
      {Wav(Format(1, 2, 44'100, 16) + "LIST" + Number(0, 4) + Data(100)), std::nullopt},
      {Wav(Format(1, 2, 44'100, 16)) + "data" + Number(0xFFFFFFFF, 4), std::nullopt},
      {"RIFF", std::nullopt},
      {"", std::nullopt},
  };
  for (const auto& [bytes, milliseconds] : kFiles) EXPECT_EQ(WavMilliseconds(bytes), milliseconds);
}

// A static, so that the player function and the waiting condition reach the same list without
// capturing anything.
std::vector<std::string>& Played() {
  static std::vector<std::string> played;
  return played;
}

TEST(SoundManager, PlaysOneAfterTheOther) {
  static bool isReady = true;
  const std::string a = test::HomeFolder() + "/a", b = test::HomeFolder() + "/b";
  // At 8'000 bytes a second, a plays for 100 ms and b for 10 ms.
  platform::WriteWholeFile(a, Wav(Format(1, 1, 8'000, 8) + Data(800)));
  platform::WriteWholeFile(b, Wav(Format(1, 1, 8'000, 8) + Data(80)));
  test::RunOnThread([&] {
    // Returning false tells the queue that the sound was not taken. Such a file is not entered in
    // the list.
    TSoundManager sounds([](const std::string& file) {
      if (isReady) Played().push_back(std::string(file.back() == 'a' ? "a" : "b"));
      return isReady;
    });
    sounds.QueueWavToPlay({a});
    // A file that cannot be read must not block those queued after it.
    sounds.QueueWavToPlay({test::HomeFolder() + "/missing"});
    sounds.QueueWavToPlay({b});
    sounds.ProcessQueue();
    isReady = false;
    sounds.ProcessQueue();  // the missing one goes
    sounds.ProcessQueue();  // b has to wait
    EXPECT_THAT(Played(), ElementsAre("a"));
    isReady = true;
    // ProcessQueue is not called again here: the manager has to come back to b by itself while
    // this waits.
    EXPECT_TRUE(test::WaitFor([] { return Played().size() == 2; }));
    EXPECT_THAT(Played(), ElementsAre("a", "b"));
  });
}

// ALSA can write to a file what a device would get.
TEST(SoundManager, PlaysEachSampleOnTheMachinesDevice) {
  const std::string home = test::HomeFolder(), heard = home + "/heard";
  // The default device becomes one that writes the raw samples to a file and passes them on to a
  // null device, so no sound card is needed.
  platform::WriteWholeFile(home + "/alsa.conf", "pcm.!default { type file file \"" + heard +
                                                    "\" format raw slave.pcm { type null } }\n");
  setenv("ALSA_CONFIG_PATH", (home + "/alsa.conf").c_str(), 1);
  std::string samples;
  // 20'000 different values, so a sample that is lost, repeated or out of place shows up in the
  // comparison.
  for (uint32_t value = 0; value < 20'000; ++value) samples += Number(value, 2);
  // This chunk stands between format and data and must be skipped, not played.
  const std::string list = "LIST" + Number(4, 4) + "INFO";  // as many programs write it
  platform::WriteWholeFile(home + "/sound.wav",
                           Wav(Format(1, 2, 44'100, 16) + list + "data" +
                               Number(static_cast<uint32_t>(samples.size()), 4) + samples));
  test::RunOnThread([&] {
    TSoundManager sounds;
    sounds.QueueWavToPlay({home + "/sound.wav"});
    sounds.ProcessQueue();
    // The file exists before all samples are in it, so its content is what is waited for. More may
    // follow the samples, hence the comparison of the beginning.
    EXPECT_TRUE(test::WaitFor(
        [&] { return platform::FileExists(heard) && platform::ReadWholeFile(heard).starts_with(samples); }));
  });
}

TEST(SoundManager, LeavesTheProgramsTerminalAndItsOwnSoundAlone) {
  void* const alsa = dlopen("libasound.so.2", RTLD_NOW);
  ASSERT_TRUE(alsa);
  // The symbol is a variable that holds a function pointer. dlsym gives the address of the
  // variable, so it takes one more dereference to read the handler.
  void* const* const reporter =
      static_cast<void**>(dlsym(alsa, "snd_lib_error"));  // whom ALSA tells of errors
  const void* const before = *reporter;
  // An empty configuration defines no device, so opening one has to fail.
  setenv("ALSA_CONFIG_PATH", "/dev/null", 1);
  testing::internal::CaptureStderr();
  // The leak checker cannot read what a library that is opened late keeps for a thread that still runs.
  test::RunOnThread([] {
    EXPECT_FALSE(platform::SoundOutput().Play({8'000, 1, 8, "12345678"}));
    EXPECT_NE(platform::GetSoundDevice().failedStep, "");
  });
  // ALSA prints errors to stderr unless another handler is set. The failure must be told through
  // failedStep instead.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  // The handler is shared by the whole process and may belong to the host, so it has to be in
  // place again afterwards.
  EXPECT_EQ(*reporter, before);
}

TEST(SoundManager, WithoutAPlayerNothingWaitsForEver) {
  const std::string file = test::HomeFolder() + "/a";
  platform::WriteWholeFile(file, "no sound");
  test::RunOnThread([&] {
    bool fails = false;
    // Throws on the first call, returns false on the second, and so on in turn, so both kinds of
    // failure meet the queue.
    TSoundManager sounds([&fails](const std::string&) {
      fails = !fails;
      return fails ? throw std::runtime_error("no file") : false;
    });
    // The queue holds 16 files, and the seventeenth is not taken.
    for (int count = 0; count < 17; ++count) sounds.QueueWavToPlay({file});  // one too many
    EXPECT_EQ(sounds.CountWaiting(), 16u);
    // Each call must remove one file although nothing was played. A proper WAV waits after a
    // refusal, as b does above; this file is not one and goes after a single try.
    for (size_t left = 16; left > 0; --left) {
      EXPECT_EQ(sounds.CountWaiting(), left);
      sounds.ProcessQueue();
    }
    EXPECT_EQ(sounds.CountWaiting(), 0u);
  });
}

}  // namespace
}  // namespace kestro
