/*
 * Checks texts protected with a key file, a secret type that refuses to become text, the wiping of
 * memory, and SHA-1 and MD5 digests. The first test deletes the key file, so texts protected
 * before that point no longer open.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <type_traits>

#include "core/MessageDigest5.h"
#include "core/RegistryUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

TEST(SecurityUtilsTest, OnlyTheUsersKeyOpensProtectedTexts) {
  const std::string secret = "sênha", first = ProtectText(secret).value(),
                    second = ProtectText(secret).value();
  EXPECT_NE(first, second);
  EXPECT_EQ(first.find(secret), std::string::npos);
  EXPECT_EQ(UnprotectText(first), secret);
  // Flipping the lowest bit of any byte must make the text unreadable, and so must cutting it
  // anywhere. The cut to nothing is the exception, as an empty text opens as empty.
  for (size_t i = 0; i < first.size(); ++i) {
    std::string altered = first;
    altered[i] ^= 1;
    EXPECT_EQ(UnprotectText(altered), std::nullopt) << i;
    EXPECT_EQ(UnprotectText(first.substr(0, i)), i == 0 ? std::optional<std::string>("") : std::nullopt) << i;
  }
  const std::string key = GetModuleFolder() + "Secrets.key";
  ASSERT_TRUE(platform::DeleteFile(key));
  // No copy of the key may outlive its file and still open the text.
  EXPECT_EQ(UnprotectText(first), std::nullopt);
  EXPECT_EQ(UnprotectText(ProtectText("").value()), "");
}

// A secret gets into no text by mistake.
static_assert(!std::is_convertible_v<TSecretText, std::string_view>);
static_assert(!std::is_constructible_v<std::string, TSecretText>);
static_assert(!fmt::is_formattable<TSecretText>::value);

TEST(SecurityUtilsTest, SecretsAreWiped) {
  std::string secret = "a password of some length";
  // Shrinking leaves old characters behind the new end. The view spans the whole capacity, so it
  // shows whether those are wiped too.
  secret.resize(10);
  const std::string_view memory(secret.data(), secret.capacity());
  platform::Wipe(secret);
  EXPECT_EQ(secret, "");
  EXPECT_EQ(memory.find_first_not_of('\0'), memory.npos);
}

TEST(SecurityUtilsTest, Digests) {
  EXPECT_EQ(HashPasswordSHA1Hex(""), "DA851686A99384361448499F1C6478826881C54A");
  EXPECT_EQ(HashPasswordSHA1Hex("abc"), "A98DD75BD4EA27CA8DCDFD604F907E06161E6CFE");

  EXPECT_EQ(MD5HexLower(""), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(MD5HexLower("ção"), "c2777da38abf00713d9a1d08f6340a6a");
  // Two updates count as one text, "abc". AsGUID keeps the digest's byte order and starts the
  // state afresh, which is why AsString then gives the digest of the empty text.
  TMD5 md5;
  md5.Update("a");
  md5.Update("bc");
  EXPECT_EQ(md5.AsGUID(), "{90015098-3CD2-4FB0-D696-3F7D28E17F72}");
  EXPECT_EQ(md5.AsString(), "D41D8CD98F00B204E9800998ECF8427E");
}

}  // namespace
}  // namespace kestro
