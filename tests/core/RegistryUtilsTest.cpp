/*
 * Exercises the registry helpers on a store that lives in Registry.json in the module folder.
 * Values written by one helper are read back by another, or through the key itself, to show what
 * was really stored. The tests share that store but work under different keys, and the login count
 * test needs a store that holds no count yet.
 */
#include <gtest/gtest.h>

#include "core/RegistryUtilsU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using platform::RegistryValue;
using Kind = RegistryValue::Kind;

TEST(RegistryUtilsTest, HostsInFoldersOfTheProductKeepSettingsOfTheirOwn) {
  const auto baseKey = [](const char* folder) { return BuildRegistryPaths(folder).strBaseKey; };
  EXPECT_EQ(baseKey("C:\\Apps\\TESSALDRO_Beta\\"), "Software\\Brevanti\\TESSALDRO_Beta\\1.0\\");
  EXPECT_EQ(baseKey("/opt/TESSALDRO_Beta/"), "Software\\Brevanti\\TESSALDRO_Beta\\1.0\\");
  // The match respects case: "tessaldro_x" falls back to the common key just as an unrelated
  // folder or the root does.
  for (const char* folder : {"/opt/other/", "/opt/tessaldro_x/", "/"}) {
    EXPECT_EQ(baseKey(folder), "Software\\Brevanti\\TESSALDRO\\1.0\\");
  }
}

TEST(RegistryUtilsTest, ReadingWritesDefaultsForWhatIsMissingOrOfAnotherKind) {
  const RegistryKey key("Defaults");
  EXPECT_EQ(RegReadIntegerDefault(key, "number", 7), 7);
  // The first read stored its default 7, so the new default 8 has no effect.
  EXPECT_EQ(RegReadIntegerDefault(key, "number", 8), 7);
  // The prefix goes in front of the name. The value is stored as "predouble", where the next read
  // finds it without a prefix.
  EXPECT_EQ(RegReadDoubleDefault(key, "double", 2.5, "pre"), 2.5);
  EXPECT_EQ(RegReadDoubleDefault(key, "predouble", 3.5), 2.5);

  // A binary "1" is of the wrong kind although its byte would read as true, so the default
  // replaces it, stored as text.
  key.Write("binary", {Kind::Binary, "1"});
  EXPECT_TRUE(RegReadBoolDefault(key, "binary", true));
  EXPECT_EQ(key.Read("binary"), (RegistryValue{Kind::Text, "1"}));
  // Nine bytes are one too many for a double. The default takes their place, which leaves eight.
  key.Write("long", {Kind::Binary, "123456789"});
  EXPECT_EQ(RegReadDoubleDefault(key, "long", 1.5), 1.5);
  EXPECT_EQ(key.Read("long")->data.size(), 8u);

  RegWriteString(key, "text", "abc");
  // Text that is no truth value gives the default but is not overwritten: the next read still
  // finds "abc".
  EXPECT_TRUE(RegReadBoolDefault(key, "text", true));
  EXPECT_EQ(RegReadStringDefault(key, "text", ""), "abc");
}

TEST(RegistryUtilsTest, SectionsAreJoinedWhateverTheBackslashes) {
  // The first pass stores "Sections" as the default. The second must reach the same value despite
  // its trailing backslash, or it would store and return its own path.
  for (const char* path : {"Sections", "Sections\\"}) {
    EXPECT_EQ(RegReadStringDefault(RegistryKey(path), "name", path, "Main"), "Sections");
  }
  EXPECT_TRUE(RegistryEntryExists("Sections", "Main", "name"));
  EXPECT_FALSE(RegistryEntryExists("Sections", "Main", "other"));
  EXPECT_FALSE(RegistryEntryExists("Sections\\Other"));
}

TEST(RegistryUtilsTest, AStoreThatCannotBeReadKeepsTheUsersValues) {
  RegWriteInteger("Kept", "value", 5);
  const std::string store = GetModuleFolder() + "Registry.json";
  const std::string content = platform::ReadWholeFile(store);
  const std::string damaged = content.substr(0, content.size() / 2);
  platform::WriteWholeFile(store, damaged);
  // The default is returned but not stored. Writing it would replace the damaged file and lose the
  // 5 that comes back once the content is restored.
  EXPECT_EQ(RegReadIntegerDefault("Kept", "value", 1), 1);
  EXPECT_EQ(platform::ReadWholeFile(store), damaged) << "the default took the place of what was there";
  platform::WriteWholeFile(store, content);
  EXPECT_EQ(RegReadIntegerDefault("Kept", "value", 1), 5);
}

TEST(RegistryUtilsTest, BytesAreDeletedByWritingNone) {
  // The length is given because a plain literal would end at its leading zero byte.
  RegWriteBytes("Bytes", "value", std::string_view("\0\1", 2));
  EXPECT_EQ(RegReadBytes("Bytes", "value"), std::string("\0\1", 2));
  RegWriteBytes("Bytes", "value", "");
  EXPECT_FALSE(RegistryEntryExists("Bytes", "value"));
}

TEST(RegistryUtilsTest, AccountsFindTheirSettingsUnderRelatedNames) {
  for (const char* name : {"1234", "77-9", "77-7", "88\\Risk"}) RegistryKey("Accounts").Subkey(name).Create();
  // An exact name wins. Otherwise "1234-5" falls back to "1234", and "77" to a longer name that
  // begins with it: "77-7", although "77-9" was created first. Without a relative, "555" gets its
  // own key and the sub path is dropped.
  const struct {
    const char *account, *subPath, *key;
  } cases[] = {
      {"1234", "", "Accounts\\1234"},
      {"1234-5", "", "Accounts\\1234"},
      {"77", "", "Accounts\\77-7"},
      {"555", "", "Accounts\\555"},
      {"88", "\\Risk", "Accounts\\88\\Risk"},
      {"1234-5", "\\Risk", "Accounts\\1234\\Risk"},
      {"77", "\\Risk", "Accounts\\77-7\\Risk"},
      {"555", "\\Risk", "Accounts\\555"},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(ResolveAccountRegistryKeyAt(test.account, test.subPath, "Accounts"), test.key);
  }
}

TEST(RegistryUtilsTest, CountsLoginsAndListsCorruptTickersOnce) {
  IncrementLoginCount();
  IncrementLoginCount();
  EXPECT_EQ(RegReadIntegerPath(RegistryPaths().strBaseKey, "LoginCount", 0), 2);
  EXPECT_EQ(GetLumeranOffsetToLocalUTCReference(), 0.125);
  // The ticker is itself the name of the value, so a second write adds no entry.
  for (int i = 0; i < 2; ++i) WriteCorruptTicker("PETR4_B_0");
  EXPECT_EQ(RegistryKey(RegistryPaths().strBaseKey + "DataReload").ValueNames(),
            std::vector<std::string>{"PETR4_B_0"});
}

TEST(RegistryUtilsTest, PadsNumbers) {
  // The width counts the digits and not the suffix.
  EXPECT_EQ(ZeroPadNumber(7, "x", 2), "07x");
  EXPECT_EQ(ZeroPadNumber(7, "", 3), "007");
  EXPECT_EQ(ZeroPadNumber(42, "", 3), "042");
  EXPECT_EQ(ZeroPadNumber(123, "", 3), "123");
}

}  // namespace
}  // namespace kestro
