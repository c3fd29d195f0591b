#include <gtest/gtest.h>

#include "assets/AssetScene.h"
#include "dataload/IDataLoader.h"
#include "platform/Files.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

// Signals that wait are merged with later ones of their kind.
TEST(DataLoader, AParkedAssetKnowsWhatComesAfterwardsAndNothingElse) {
  RunOnThread([] {
    const TScene scene;
    CreateDataLoader();
    IDataLoader& loader = *g_DataLoader.load();
    const TAssetIdentifier id{"PETR4", 'B', 0};
    TAssetQuote& quote = loader.GetAsset(id, "")->GetQuote();
    FullQuoteAssetSignal day;
    day.AssetID = id;
    day.dtDate = GetSynchronizedNow();
    day.curClose = 10;
    day.AssetState = TTickerState::tsOpened;
    loader.Add(day);
    loader.Add(TinyBookAggregatedData{.AssetID = id, .dBuyPrice = 9, .nBuyQtd = 1, .bHasBuy = true});
    loader.Add(TAssetParked{id});
    loader.Add(FullQuoteAssetSignal{{}, id, TTickerState::tsAuctioned});
    loader.Add(TinyBookAggregatedData{.AssetID = id, .dSellPrice = 11, .nSellQtd = 1, .bHasSell = true});
    EXPECT_TRUE(WaitFor([&] { return quote.SellOfferPrice() == 11; }));
    EXPECT_EQ(quote.TickerState(), TTickerState::tsAuctioned);
    EXPECT_EQ(quote.GetClose(), 0);
    EXPECT_EQ(quote.BuyOfferPrice(), 0);
    DestroyDataLoader();
  });
}

TEST(DataLoader, KeepsSyntheticAssetsForTheNextRun) {
  RunOnThread([] {
    const TScene scene;
    const std::string path = HomeFolder() + "/SyntheticAssetListV3.dat";
    CreateDataLoader();
    g_DataLoader.load()->SetSyntheticAssets('B', {{.AssetID = {"AÇÃO", 'B', 0}}});
    DestroyDataLoader();
    const std::string saved = platform::ReadWholeFile(path);
    CreateDataLoader();
    DestroyDataLoader();
    EXPECT_EQ(platform::ReadWholeFile(path), saved);
  });
}

}  // namespace
}  // namespace kestro::test
