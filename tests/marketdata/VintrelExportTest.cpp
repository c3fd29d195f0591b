#include <gtest/gtest.h>

#include <filesystem>

#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "marketdata/MarketDataScene.h"
#include "marketdata/VintrelExportU.h"
#include "support/Support.h"

namespace kestro {
namespace {

const TAssetIdentifier kPetr{"PETR4", 'B', 0}, kIndex{"WINFUT", 'F', 0}, kFraction{"A/B", 'B', 0};

IntraSignal Trade() {
  IntraSignal trade;
  trade.dtDate = MakeDateTime(2024, 3, 5, 10, 15, 30, 123);
  trade.dPrice = 38.5;
  trade.nQtd = 100;
  trade.nBuyAgent = 8;
  trade.nSellAgent = 3;
  trade.TradeType = TTradeType{1};
  return trade;
}

std::string FileOf(const std::string& folder, const std::string& name) {
  return folder + name + "_" +
         FormatDateTime(TTranslator::Translate("VintrelExportU", "Date"), GetSynchronizedNow()) + ".csv";
}
void Configure(const std::string& text) {
  platform::WriteWholeFile(GetModuleFolder() + "vtexportdata.dat", text);
}

TEST(VintrelExport, WritesTheChosenAssetsAsConfigured) {
  const std::string folder = GetModuleFolder() + "export/", config = GetModuleFolder() + "vtexportdata.dat";
  const auto file = [&](const std::string& name) { return FileOf(folder, name); };
  platform::CreateFolders(folder);
  Configure("1\r\n" + folder + "\r\nPETR4_B_0\r\nWINFUT_F_0\r\nA/B_B_0\r\n../../evil_B_0\r\n");
  platform::WriteWholeFile(file("PETR4"), "kept\r\n");
  {
    TVintrelExport exporter;
    ASSERT_TRUE(exporter.Active());
    exporter.AddNewCotation(kPetr, Trade());
    exporter.AddNewCotation({"PETR4", 'F', 0}, Trade());  // not chosen
    exporter.AddNewCotation(kFraction, Trade());
    exporter.AddNewTinyBook({.AssetID = kIndex, .dPrice = 38.52, .nQtd = 500, .Side = TBookSide::Sell});
    for (int i = 0; i < 50; ++i) exporter.AddNewCotation(kIndex, Trade());  // more than the buffer holds
    EXPECT_GE(platform::FileSize(file("WINFUT")), 2'048);
  }
  const std::string trade = "10:15:30:123;Trade;38,50;100;8;3;" + TradeTypeToString(TTradeType{1}) + "\r\n";
  EXPECT_EQ(platform::ReadWholeFile(file("PETR4")), "kept\r\n" + trade);
  EXPECT_EQ(platform::ReadWholeFile(file("A_B")), trade);
  const std::string index = platform::ReadWholeFile(file("WINFUT"));
  EXPECT_EQ(index.substr(12, index.find('\n') - 12),
            ";" + TTranslator::Translate("VintrelExportU", "Ask") + ";38,52;500\r");
  EXPECT_EQ(platform::FindFiles(folder, "*").size(), 3u);
  EXPECT_TRUE(platform::FindFiles(GetModuleFolder(), "evil*").empty());

  TVintrelExport exporter;
  exporter.RefreshConfig({"0", folder}, 'B');  // the other exchange keeps its assets
  EXPECT_FALSE(exporter.Active());
  EXPECT_EQ(platform::ReadWholeFile(config), "0\r\n" + folder + "\r\nWINFUT_F_0\r\n");
}

TEST(VintrelExport, BeginsWithTheLogin) {
  const std::string folder = GetModuleFolder() + "export/";
  platform::CreateFolders(folder);
  Configure("1\r\n" + folder + "\r\nPETR4_B_0\r\n");
  test::RunOnThread([&] {
    test::TMarketDataScene scene;
    scene.client->Request(WM_SUBSCRIBE_DATASERIE,
                          TDataSerieSubscribeRequest{TDataSerieIdentifier::CreateTrade(kPetr)});
    ASSERT_TRUE(test::WaitFor([&] { return scene.server.Subscribed("trades PETR4:B"); }));
    EXPECT_TRUE(test::WaitFor([&] {  // until a buffer is full
      scene.server.PushTrades("PETR4:B", {{.price = 3'850}});
      return platform::FileSize(FileOf(folder, "PETR4")) > 0;
    }));
  });
}

}  // namespace
}  // namespace kestro
