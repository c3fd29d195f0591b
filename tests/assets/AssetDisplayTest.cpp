/*
 * Checks which icon name and colour an asset is shown with, depending on its ticker, exchange and
 * the flags passed.
 */
#include <gtest/gtest.h>

#include "assets/AssetDisplay.h"

namespace kestro {
namespace {

TEST(AssetDisplay, ChoosesIconAndColour) {
  const TAssetIdentifier petr{"PETRA123", 'B', 0}, win{"WINFUT", 'F', 0}, apple{"AAPL", 'N', 0},
      euro{"EURUSD", 'O', 0};
  EXPECT_EQ(GetAssetIconName("BTCUP", {"BTCUPUSDT", '1', 0}, "", true, true, false), "PngRerizeIconBTC");
  EXPECT_EQ(GetAssetIconName("BRL", euro, "", true, true, false), "PngFiduIconBRL");
  EXPECT_EQ(GetAssetIconName("EUR", euro, "", false, false, false), "EUR");
  // For an option the underlying asset is what counts. Its ticker is used whole as a plain name,
  // but shortened to the letters PETR within an icon's name.
  EXPECT_EQ(GetAssetIconName("", petr, "PETR4", false, false, true), "PETR4");
  EXPECT_EQ(GetAssetIconName("", petr, "PETR4", true, false, true), "PngIbovIconPETR");
  EXPECT_EQ(GetAssetIconName("", win, "", true, false, false), "PngIbovIconBR");
  EXPECT_EQ(GetAssetIconName("", apple, "", true, false, false), "PngNasdaqIconsAAPL");

  EXPECT_EQ(GetCryptoCurrencyColor("PAXGUSDT"), 0x22C2DFu);
  EXPECT_EQ(GetCryptoCurrencyColor("WBTCBRL"), 0x0093F9u);
  // An unknown coin still gets a colour.
  EXPECT_EQ(GetCryptoCurrencyColor("XYZ"), 0xC4C0BCu);
}

}  // namespace
}  // namespace kestro
