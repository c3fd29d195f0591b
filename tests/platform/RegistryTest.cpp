/*
 * Tries the store of keys and values that lies in Registry.json in the module folder, through
 * RegistryKey and, in places, by reading or writing the file itself. The later tests let threads
 * and forked processes change it at once, and use GatheredChanges and SteadySettings, which alter
 * for the thread that holds them when its writes reach the file and which changes of others it
 * sees. The tests share one store, so nearly all of them work below keys of their own.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>
#include <thread>

#include "platform/Files.h"
#include "platform/Registry.h"
#include "platform/SteadySettings.h"
#include "support/Support.h"

namespace kestro::platform {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

RegistryValue Text(std::string text) { return {RegistryValue::Kind::Text, std::move(text)}; }
// A missing value reads as "(none)", which tells it apart from an empty text.
std::string TextOf(const RegistryKey& key, std::string_view name) {
  return key.Read(name).value_or(Text("(none)")).data;
}

TEST(RegistryTest, NeitherCaseNorBackslashesMatter) {
  const RegistryKey key("Software\\Brevanti\\1.0\\");
  key.Write("Opção", Text("1"));
  // Leading, doubled and trailing backslashes are ignored, and case is also ignored for letters
  // beyond ASCII.
  EXPECT_EQ(TextOf("\\SOFTWARE\\\\brevanti\\1.0", "OPÇÃO"), "1");
  EXPECT_EQ(TextOf(RegistryKey("Software").Subkey("\\Brevanti\\").Subkey("1.0"), "opção"), "1");
  EXPECT_TRUE(RegistryKey("Software\\Brevanti").Exists());
  EXPECT_FALSE(RegistryKey("Software\\Brev").Exists());
}

TEST(RegistryTest, KeepsTextsAndBytesAsTheyAre) {
  const RegistryKey key("Kinds");
  // The length is given because the text would otherwise end at its zero byte.
  const RegistryValue binary{RegistryValue::Kind::Binary, std::string("\0\xFF\n\"", 4)};
  key.Write("binary", binary);
  key.Write("text", Text("ação \"\\\n"));
  key.Write("empty", Text(""));
  EXPECT_EQ(key.Read("binary"), binary);
  EXPECT_EQ(key.Read("text"), Text("ação \"\\\n"));
  EXPECT_THAT(key.ValueNames(), ElementsAre("binary", "empty", "text"));
  key.DeleteValue("TEXT");
  EXPECT_EQ(key.Read("text"), std::nullopt);
}

TEST(RegistryTest, ListsMovesAndDeletesKeys) {
  for (const char* name : {"10", "2", "0", "1\\Deep\\er", "1 x"}) RegistryKey("List").Subkey(name).Create();
  // Names are sorted as text, so "10" comes before "2". The key "1" was never created by itself;
  // it came about on the way to the deeper one.
  EXPECT_THAT(RegistryKey("list").Subkeys(), ElementsAre("0", "1", "1 x", "10", "2"));

  RegistryKey("List\\1\\Deep").Write("value", Text("kept"));
  // A move onto an existing key is refused and changes nothing. The next one succeeds, makes the
  // missing parent "Other" and takes everything below along.
  EXPECT_FALSE(RegistryKey("List\\1").MoveTo("List\\2"));
  EXPECT_TRUE(RegistryKey("List\\1").MoveTo("Other\\Place"));
  EXPECT_EQ(TextOf("Other\\Place\\Deep", "value"), "kept");
  EXPECT_THAT(RegistryKey("List").Subkeys(), ElementsAre("0", "1 x", "10", "2"));

  RegistryKey("Other").Delete();
  EXPECT_FALSE(RegistryKey("Other\\Place\\Deep\\er").Exists());
  EXPECT_THAT(RegistryKey("Other").Subkeys(), IsEmpty());
}

TEST(RegistryTest, ADamagedStoreIsSetAsideByTheNextWriteOnly) {
  const std::string store = ModuleFolder() + "Registry.json";
  WriteWholeFile(store, "{\"Software\": {\"half");
  // Reading reports the damage but leaves the file as it is, so a user could still mend it. Only
  // the write moves it to ".damaged" and starts a new store.
  EXPECT_THROW(RegistryKey("Software").Read("x"), std::runtime_error);
  EXPECT_EQ(ReadWholeFile(store), "{\"Software\": {\"half");
  RegistryKey("Software").Write("x", Text("new"));
  EXPECT_EQ(TextOf("Software", "x"), "new");
  EXPECT_EQ(ReadWholeFile(store + ".damaged"), "{\"Software\": {\"half");
}

TEST(RegistryTest, TakesWhatUsersWriteIntoIt) {
  WriteWholeFile(ModuleFolder() + "Registry.json",
                 R"({"A": {"text": "x", "number": 8080, "yes": true, "no": false, "half": 0.5,
                     "bytes": [0, 255], "none": null, "object": {}, "texts": ["x"], "large": [256]}, "B": 5})");
  const RegistryKey key("A");
  EXPECT_EQ(TextOf("A", "text"), "x");
  EXPECT_EQ(TextOf("A", "number"), "8080");
  EXPECT_EQ(TextOf("A", "yes"), "1");
  EXPECT_EQ(TextOf("A", "no"), "0");
  EXPECT_EQ(TextOf("A", "half"), "0.5");
  EXPECT_EQ(key.Read("bytes")->data, std::string("\0\xFF", 2));
  // Six of the ten entries can be shown as values. Null, the object, the list of texts and the
  // list with 256, which fits no byte, are left out.
  EXPECT_EQ(key.ValueNames().size(), 6u);
}

TEST(RegistryTest, GathersChangesAndLeavesThoseOfOthersAlone) {
  const RegistryKey key("Gathered");
  for (const char* name : {"kept", "changed", "deleted", "theirs"}) key.Write(name, Text("old"));
  const std::string store = ModuleFolder() + "Registry.json";
  const std::string before = ReadWholeFile(store);
  {
    // Until the end of this block the changes are seen by this thread but are not in the file.
    const GatheredChanges changes;
    key.Write("changed", Text("new"));
    key.Write("added", Text("new"));
    key.DeleteValue("deleted");
    key.Subkey("Below").Create();
    EXPECT_EQ(TextOf("Gathered", "changed"), "new");
    EXPECT_EQ(ReadWholeFile(store), before);
    // Written by another thread while this one gathers. The end of the block must bring in only
    // what was changed here; writing back a whole older copy would turn "newer" into "old" again.
    std::thread([&] { key.Write("theirs", Text("newer")); }).join();
  }
  EXPECT_EQ(TextOf("Gathered", "kept"), "old");
  EXPECT_EQ(TextOf("Gathered", "changed"), "new");
  EXPECT_EQ(TextOf("Gathered", "added"), "new");
  EXPECT_EQ(TextOf("Gathered", "theirs"), "newer");
  EXPECT_FALSE(key.Read("deleted"));
  EXPECT_TRUE(key.Subkey("Below").Exists());
}

TEST(RegistryTest, StaysAsItIsWhileItIsHeldSteady) {
  const RegistryKey key("Steady");
  key.Write("theirs", Text("old"));
  {
    const SteadySettings steady;
    // The other thread has finished its write before the read below, so "old" can only come from
    // the state that is held.
    std::thread([&] { key.Write("theirs", Text("new")); }).join();
    EXPECT_EQ(TextOf("Steady", "theirs"), "old");
    key.Write("ours", Text("new"));
    EXPECT_EQ(TextOf("Steady", "ours"), "new");
  }
  EXPECT_EQ(TextOf("Steady", "theirs"), "new");
}

// What it writes or deletes counts, even where that would have been no change before.
TEST(RegistryTest, LosesNoChangeWhileItIsHeldSteady) {
  const RegistryKey key("SteadyChanges");
  const auto byOthers = [&](const char* name) {
    std::thread([&] { key.Write(name, Text("theirs")); }).join();
  };
  for (const char* name : {"gathered", "same"}) key.Write(name, Text("ours"));
  const SteadySettings steady;
  byOthers("deleted");
  // In the held state there is no such value, so the delete looks needless, but it must still
  // count against what the other thread wrote.
  key.DeleteValue("deleted");
  EXPECT_FALSE(key.Read("deleted"));
  byOthers("gathered");
  {
    const GatheredChanges changes;
    // The same text as in the held state, though the store has "theirs" by now. A comparison with
    // the held state alone would drop this write.
    key.Write("gathered", Text("ours"));
  }
  EXPECT_EQ(TextOf("SteadyChanges", "gathered"), "ours");
  byOthers("same");
  // Here the store already has this text and the held state doesn't, so the write must still show
  // up in what this thread reads.
  key.Write("same", Text("theirs"));
  EXPECT_EQ(TextOf("SteadyChanges", "same"), "theirs");
}

int CountOf(const RegistryKey& key, std::string_view name) {
  // A missing value counts as 0, so counting can be checked before the first Increment.
  return std::stoi(key.Read(name).value_or(Text("0")).data);
}

TEST(RegistryTest, AStoreThatCannotBeReadIsNotReplaced) {
  const std::string store = ModuleFolder() + "Registry.json";
  DeleteFile(store);
  // A folder in the file's place makes reading fail without any damaged content. The write must
  // then throw and not set the folder aside as it would a damaged store.
  CreateFolders(store);
  EXPECT_THROW(RegistryKey("Software").Write("x", Text("new")), std::runtime_error);
  EXPECT_TRUE(FolderExists(store));
  // Later tests need the place free again. This removes the folder only if it is empty.
  std::filesystem::remove(store);
}

// Update hands over the present value, or null if there is none, and stores what comes back. With
// a separate Read and Write, two threads could both read 7 and both write 8, and one count would
// be lost.
void Increment(const RegistryKey& key, std::string_view name) {
  key.Update(name, [](const RegistryValue* value) {
    return Text(std::to_string(value ? std::stoi(value->data) + 1 : 1));
  });
}

TEST(RegistryTest, ThreadsLoseNoChange) {
  constexpr int kThreads = 4, kTimes = 25;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([] {
      for (int time = 0; time < kTimes; ++time) Increment("Threads", "count");
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(CountOf("Threads", "count"), kThreads * kTimes);
}

// Counts a value of its own up and then one that all processes share, again and again.
void CountUp(const std::string& name, int times) {
  for (int i = 0; i < times; ++i) {
    Increment("Own", name);
    Increment("Shared", "count");
  }
}

// The child leaves through _exit, so it neither goes on with the remaining tests nor runs the exit
// handlers it shares with its parent. An exception becomes exit code 1, which the parent can see
// with waitpid.
pid_t Fork(const std::function<void()>& body) {
  const pid_t child = fork();
  if (child == 0) {
    try {
      body();
      _exit(0);
    } catch (...) {
      _exit(1);
    }
  }
  return child;
}

TEST(RegistryTest, ProcessesShareItAndOneMayDieWhileWriting) {
  constexpr int kTimes = 200, kVictims = 20;
  RegistryKey("Own").Write("untouched", Text("kept"));
  // Runs alongside all the victims, so its 200 counts also show that none of their deaths blocks
  // or harms another process.
  const pid_t steady = Fork([] { CountUp("steady", kTimes); });
  for (int i = 0; i < kVictims; ++i) {
    const int before = CountOf("Own", "victim");
    const pid_t victim = Fork([] { CountUp("victim", 1'000'000); });
    // Waits for at least two more counts, from 5 to 7 for example, so the victim is surely in the
    // midst of its writing when it is killed.
    EXPECT_TRUE(test::WaitFor([&] { return CountOf("Own", "victim") > before + 1; }));
    // SIGKILL can't be caught, so the victim gets no chance to release or tidy up anything.
    kill(victim, SIGKILL);
    waitpid(victim, nullptr, 0);
  }
  int status = -1;
  waitpid(steady, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(CountOf("Own", "steady"), kTimes);
  EXPECT_EQ(TextOf("Own", "untouched"), "kept");
  // A victim may have died between its two values.
  const int own = kTimes + CountOf("Own", "victim");
  // CountUp raises its own value first, so the shared one can't be ahead. Each victim can leave it
  // behind by one at most: if the victims counted to 100, own is 300 and the shared count lies
  // between 280 and 300.
  EXPECT_LE(CountOf("Shared", "count"), own);
  EXPECT_GE(CountOf("Shared", "count"), own - kVictims);
}

}  // namespace
}  // namespace kestro::platform
