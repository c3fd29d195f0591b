/*
 * Holds the byte formats of stored wallets and favourites fixed by unpacking known bytes and
 * packing the result again. Both formats begin with a count in four bytes, low byte first, and a
 * version in the fifth. The tests change these bytes to make files with two wallets, of earlier
 * versions and of a later one. They also check that damage costs no more than the wallets from
 * there on, and that saving does not lose a file which loading could not read.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>

#include "core/RegistryUtilsU.h"
#include "platform/Files.h"
#include "wallets/WalletFilesU.h"

namespace kestro {
namespace {

std::string FromHex(std::string_view text) {
  std::string bytes;
  for (size_t i = 0; i < text.size(); i += 2)
    bytes += static_cast<char>(std::stoi(std::string(text.substr(i, 2)), nullptr, 16));
  return bytes;
}

// One wallet, written by another program.
const std::string kPosition = FromHex(
    "010000000805000000000000004d00000000000000084100e700e3006f000001090000000000000007000000083400370031"
    "00310004530031000000000000448f40000000000000f03f00000000000000400000000000000840000000000000d03f0000"
    "00000000e83f010001000101000000800600000000000000000023400a00000000000000000034400000000000003e400244"
    "000100000002000000460c570049004e005a003200360001420a50004500540052003400000200000007000000080000000b"
    "000000000000000c000000000000000d000000027300000301000000000000f0bf00000000000000c0000000000000084000"
    "000000000010400000000000001440000000000000f83f02000000000000e03f0f0000000100000000000000000000000001"
    "00000641006e00610001");

TEST(WalletFiles, KeepTheLayoutOfOtherPrograms) {
  const std::vector<TNewWallet> wallets = UnpackWallets(kPosition);
  ASSERT_EQ(wallets.size(), 1u);
  const TNewWallet& wallet = wallets.front();
  EXPECT_EQ(wallet.nWalletID, 77);
  EXPECT_EQ(wallet.strWalletName, "Ação");
  EXPECT_EQ(wallet.wtWallet, TWalletType::SignalAdmin);
  EXPECT_EQ(wallet.nBrokerID, TBrokerID{7});
  EXPECT_EQ(wallet.strSubAccountID, "S1");
  EXPECT_EQ(wallet.nChatID, -2'147'483'648);
  EXPECT_EQ(wallet.dctAssets.at(TAssetClassType::actFutures).size(), 2u);
  EXPECT_EQ(wallet.lstAllowedBrokers, (std::vector{TBrokerID{7}, TBrokerID{8}}));
  EXPECT_EQ(wallet.nSignalBrokerID, TBrokerID{13});
  EXPECT_EQ(wallet.wssStatus, TSignalStatus::wssPausing);
  EXPECT_EQ(wallet.nEntrySpreadTimer, 15);
  EXPECT_EQ(wallet.strTitular, "Ana");
  const TNewWallet& w = wallet;  // as the file has them, one behind the other
  EXPECT_THAT((std::array{w.dOperationalLimit, w.dMarginFutures, w.dMarginSpot, w.dMarginOptions,
                          w.dtStartOperation, w.dtEndOperation, w.dCostToFollow, w.dRecommendedFinancial,
                          w.dMinimumFinancial, w.dDailyLossLimit, w.dMonthlyLossLimit, w.dDailyGainLimit,
                          w.dDailyDrawdown, w.dMonthlyDrawdown, w.dMultiplier, w.dEntrySpread}),
              testing::ElementsAre(1000.5, 1, 2, 3, 0.25, 0.75, 9.5, 20, 30, -1, -2, 3, 4, 5, 1.5, 0.5));
  EXPECT_THAT((std::array{w.bAllowSpot, w.bAllowFuture, w.bAllowOptions, w.bAllowOptionSell,
                          w.bCopyWhenFollow, w.bFollowInverted}),
              testing::ElementsAre(true, false, true, false, true, false));
  EXPECT_EQ(w.nSignalUserID, 11);
  EXPECT_EQ(w.nSignalWalletID, 12);
  // Packing has to give back the very same bytes, so a field that is lost, added or moved shows
  // here. The count is 1, so the text behind the first wallet is not taken for a second one.
  const std::array own = {&wallet};
  EXPECT_EQ(PackWallets(own), kPosition);
  EXPECT_EQ(UnpackWallets(kPosition + "more").size(), 1u);
}

TEST(WalletFiles, EndAtADamage) {
  // The second copy goes without the header of 5 bytes, and the count becomes 2. A cut inside the
  // first wallet must give 0 wallets and a cut inside the second must give 1: a wallet is returned
  // whole or not at all.
  std::string two = kPosition + kPosition.substr(5);
  two[0] = 2;
  for (size_t length = 0; length < two.size(); ++length)
    EXPECT_EQ(UnpackWallets(two.substr(0, length)).size(), length < kPosition.size() ? 0u : 1u) << length;
  // No count and no length is believed.
  for (size_t position = 5; position < kPosition.size(); ++position) {
    std::string damaged = kPosition;
    // Read as a little-endian number, these four bytes are 2,147,483,647, far more than the file
    // holds. The position moves through everything behind the header, so it meets the lengths and
    // counts wherever they stand. Near the end fewer than four bytes are left to replace, and the
    // file grows a little.
    damaged.replace(position, std::min<size_t>(4, damaged.size() - position), "\xFF\xFF\xFF\x7F");
    EXPECT_LE(UnpackWallets(damaged).size(), 1u);
  }
}

TEST(WalletFiles, ReadEarlierVersions) {
  // Ids had 32 bits, and users' ids were texts.
  const std::string first = FromHex(
      "0100000000"
      "07000000"
      "024100"
      "04"
      "043100"
      "3200"
      "01000000"
      "023300"
      "00"
      "000000000000f03f"
      "0000000000000040"
      "0000000000000840"
      "0000000000000000"
      "0000000000000000"
      "0000000000000000"
      "01"
      "000000000000e03f"
      "05000000"
      "0000000000000000"
      "0000000000000000");
  const std::vector<TNewWallet> wallets = UnpackWallets(first);
  ASSERT_EQ(wallets.size(), 1u);
  EXPECT_EQ(wallets[0].nWalletID, 7);
  // The text of the user's id comes back as a number.
  EXPECT_EQ(wallets[0].nUserID, 12);
  EXPECT_EQ(wallets[0].strAccountID, "3");
  EXPECT_EQ(wallets[0].nSignalBrokerID, TBrokerID::None);
  EXPECT_EQ(wallets[0].dMarginSpot, 3);
  EXPECT_TRUE(wallets[0].bFollowInverted);
  // Version 7 lacks the last field.
  std::string seventh = kPosition.substr(0, kPosition.size() - 1);
  // Under version 8 the missing byte would make this a cut file without any wallet. The 7 tells
  // the reader not to expect that field.
  seventh[4] = 7;
  EXPECT_EQ(UnpackWallets(seventh).size(), 1u);
}

TEST(WalletFiles, KeepWhatALaterProgramWrote) {
  const std::string path = GetModuleFolder() + "roteamento/Wallets/Position.dat";
  SaveToFile(kPosition);
  EXPECT_EQ(platform::ReadWholeFile(path), kPosition);
  EXPECT_EQ(LoadFromFile().size(), 1u);
  std::string later = kPosition;
  // 9 is above the version 8 of kPosition. Loading then gives no wallets, and the next save has to
  // keep these bytes in a second file before it writes its own.
  later[4] = 9;
  SaveToFile(later);
  EXPECT_TRUE(LoadFromFile().empty());
  SaveToFile(kPosition);
  EXPECT_EQ(platform::ReadWholeFile(path + ".later"), later);
}

TEST(WalletFiles, KeepFavourites) {
  const FavoriteStrat favorite{5, 9, 77, TBrokerID{7}, "4711", ""};
  const std::string bytes = FromHex(
      "0100000001"
      "0500000000000000"
      "0900000000000000"
      "4d00000000000000"
      "07000000"
      "083400370031003100"
      "00");
  EXPECT_EQ(PackFavorites({favorite}), bytes);
  ASSERT_EQ(UnpackFavorites(bytes).size(), 1u);
  EXPECT_EQ(UnpackFavorites(bytes)[0].strAccountID, "4711");
  // The account takes 9 bytes, a length of 8 and four characters of two bytes each, and the empty
  // sub-account takes 1: 10 in all.
  std::string older = bytes.substr(0, bytes.size() - 10);  // without the account
  older[4] = 0;
  ASSERT_EQ(UnpackFavorites(older).size(), 1u);
  EXPECT_EQ(UnpackFavorites(older)[0].nWalletID, 77);
}

}  // namespace
}  // namespace kestro
