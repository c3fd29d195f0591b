#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <stdexcept>
#include <unordered_set>

#include "records/AssetDataTypesU.h"

namespace kestro {
namespace {

TEST(AssetIdentifier, WritesAndReadsKeyTexts) {
  struct Case {
    std::string_view text;
    TAssetIdentifier asset;
    std::string_view written;  // what the identifier is written as
  };
  const Case cases[] = {
      {"PETR4_B_0", {"PETR4", 'B', 0}, "PETR4_B_0"},
      {"WIN_FUT_F_0", {"WIN_FUT", 'F', 0}, "WIN_FUT_F_0"},
      {"VALE3_B", {"VALE3", 'B', 0}, "VALE3_B_0"},
      {"ABC_T_255", {"ABC", '+', 255}, "ABC"},
      {"EURUSD_W_0", {"EURUSD", 'O', 0}, "EURUSD_O_0"},
      {"PETR4_B_7", {"PETR4", 'B', 0}, "PETR4_B_0"},
      {"X_47_0", {"X", '/', 0}, "X_47_0"},
      {"X_7_0", {"X", '7', 0}, "X_7_0"},
      {"X__0", {"X", '0', 0}, "X_0_0"},
      {"_ _0", TAssetIdentifier::Empty(), "_ _0"},
      {"", TAssetIdentifier::Empty(), "_ _0"},
      {"PETR4", {"IBOV", 'B', 0}, "IBOV_B_0"},
  };
  for (const Case& test : cases) {
    const TAssetIdentifier asset = StrToAssetIdentifier(test.text);
    EXPECT_EQ(asset, test.asset) << test.text;
    EXPECT_EQ(asset.ToString(), test.written) << test.text;
  }
  EXPECT_EQ(ParseAssetIdentifierKey("PETR4"), (TAssetIdentifier{"PETR4", ' ', 0}));
}

TEST(AssetIdentifier, ComesBackFromItsKeyWhateverTheExchange) {
  std::mt19937 random(1);
  for (int i = 0; i < 20'000; ++i) {
    TAssetIdentifier asset{"", static_cast<uint8_t>(random()), 0};
    for (int length = random() % 9; length > 0; --length) asset.strTicker += "AZ09_ /.$[é"[random() % 11];
    // The codes below 10 read as digits, the separator as none, and two letters stand for others.
    if (asset.nBolsa < 10 ||
        std::string_view("_TW").find(static_cast<char>(asset.nBolsa)) != std::string_view::npos)
      continue;
    EXPECT_EQ(StrToAssetIdentifier(asset.ToString()), asset) << asset.ToString();
  }
}

TEST(AssetIdentifier, NamesFilesThatStayInTheirFolder) {
  EXPECT_EQ(AssetIdentifierToFileName({"BTC/USD", '$', 0}), "BTC$2FUSD_$24_0");
  EXPECT_EQ(AssetIdentifierToFileName({"..\\..\n[x]", 'B', 0}), "$2E$2E$5C$2E$2E$0A$5Bx]_B_0");
  EXPECT_THROW(AssetIdentifierToFileName({std::string(300, 'A'), 'B', 0}), std::length_error);
}

TEST(AssetIdentifier, ClassifiesOptions) {
  struct Case {
    TAssetIdentifier asset;
    char type;
  };
  const Case cases[] = {{{"PETRL", 'B', 0}, 'C'},       {{"PETRM30", 'B', 0}, 'V'},
                        {{"PETR4", 'B', 0}, 'I'},       {{"PETR", 'B', 0}, 'I'},
                        {{"BTC-50000-C", '1', 0}, 'C'}, {{"BTC-50000-P", 13, 0}, 'V'},
                        {{"BTC-50000-C", 'F', 0}, 'I'}, {{"C", '1', 0}, 'I'}};
  for (const Case& test : cases) EXPECT_EQ(test.asset.GetOptionType(), test.type) << test.asset.ToString();
}

TEST(AssetIdentifier, KeepsDifferentAssetsApartInSortedLists) {
  // The first two share a key text.
  const TAssetIdentifier assets[] = {
      {"PETR4", 0, 0}, {"PETR4", 'B', 255}, {"PETR4F", 'B', 0}, {"PETR4", 'B', 0}, {"petr4", 'B', 0}};
  TAssetIDList list;
  for (const TAssetIdentifier& asset : assets) {
    size_t position = 0;
    ASSERT_FALSE(list.BinarySearch(asset, position));
    list.Insert(position, asset);
  }
  EXPECT_TRUE(std::ranges::is_sorted(list, TAssetIdentifierComparer{}));
  for (const TAssetIdentifier& asset : assets) {
    size_t position = 9;
    EXPECT_TRUE(list.BinarySearch(asset, position));
    EXPECT_EQ(list.IndexOf(asset), static_cast<int>(position));
    EXPECT_EQ(list.IndexOf(asset, 5), -1);
  }
}

TEST(AssetIdentifier, FindsDatesThatAgreeToTheMillisecond) {
  const TAssetIdentifier asset{"PETR4", 'B', 0};
  const double millisecond = 1 / 86'400'000.0;
  const std::unordered_set<TAssetDate> dates{{asset, 45'000.5}};
  EXPECT_TRUE(dates.contains({asset, 45'000.5 + 0.3 * millisecond}));
  EXPECT_FALSE(dates.contains({asset, 45'000.5 + millisecond}));

  const TItemTime noon = 45'000.5;
  EXPECT_FALSE(noon < TItemTime(45'000.5 + 0.3 * millisecond));
  EXPECT_TRUE(noon >= 45'000.5 + 0.3 * millisecond);
  EXPECT_TRUE(noon < 45'000.5 + 0.6 * millisecond);
}

}  // namespace
}  // namespace kestro
