#include <gtest/gtest.h>

#include "KestroDLL.h"
#include "assets/AssetScene.h"
#include "series/CustomPriceSGDBU.h"
#include "support/IdleCalculation.h"
#include "support/IdleDataLoader.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

class TRequests final : public TIdleDataManager {
 public:
  TRequests() { g_DataManager = this; }
  ~TRequests() { g_DataManager = nullptr; }
  void RequestDataSerie(const TDataSerieIdentifier&, const TQuoteIdentifier&,
                        const TQuoteIdentifier& a_qidEnd, uint32_t, TFrequencySerieUpdate) override {
    Ends.push_back(a_qidEnd.dtDate);
  }

  std::vector<TDateTime> Ends;
};

class TAssets final : public TIdleDataLoader {
 public:
  TAssets() { g_DataLoader = this; }
  ~TAssets() { g_DataLoader = nullptr; }
  TAsset* GetAsset(const TAssetIdentifier& id, std::string_view, TGetAssetOptions) override {
    return id.strTicker == "DOL" ? pDollar : nullptr;
  }
  TAsset* pDollar = nullptr;
};

class PriceSGDB : public testing::Test {
 protected:
  PriceSGDB() {
    g_bAllowAssetData = true;
    Petr = Make("PETR4");
  }
  ~PriceSGDB() override { g_bAllowAssetData = false; }

  std::unique_ptr<TAsset> Make(const std::string& ticker) const {
    std::unique_ptr<TAsset> asset = Scene.Make(ticker, 'B');
    asset->SetData(std::make_unique<TData>(*asset, HomeFolder() + "/"));
    return asset;
  }
  // Days with a price of 10 each, from the position on.
  static void Add(TAsset& asset, int32_t start, int day, int count, double price = 10) {
    SerieResultRec run;
    run.DataSerieID = {asset.GetAssetID(), TDataSerieLevel::Day, 1, 1};
    run.nStartQuote = start;
    for (int index = 0; index < count; ++index) {
      QuoteMarkRec item;
      item.dtDate = 45'000.0 + day + index;
      item.dOpen = item.dMax = item.dMin = item.dClose = price;
      run.lstQuotes.emplace_back(item);
    }
    asset.Data()->AddQuoteSerie(std::move(run), false);
  }

  TScene Scene;
  TRequests Requests;
  TAssets Assets;
  std::unique_ptr<TAsset> Petr;
};

TEST_F(PriceSGDB, KeepsItsWindowWhereItBelongs) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Requests.Ends.clear();
  Add(*Petr, 0, 0, 1'000);
  cursor.SetRange(100);
  EXPECT_EQ(cursor.FirstIndex(), 900);
  Add(*Petr, 1'000, 1'000, 1);
  EXPECT_EQ(cursor.FirstIndex(), 901);  // follows the end
  cursor.SetRange(40);
  EXPECT_EQ(cursor.FirstIndex(), 961);
  cursor.SetFirstIndex(500);
  Add(*Petr, 1'001, 1'001, 50);
  EXPECT_EQ(cursor.FirstIndex(), 500);
  cursor.SetRange(5'000);
  EXPECT_EQ(cursor.Range(), 1'051);
  cursor.SetRange(-5);
  EXPECT_EQ(cursor.Range(), 1);
  Requests.Ends.clear();

  cursor.SetRange(10);
  cursor.SetFirstIndex(-3);  // the user wants to see what was before
  EXPECT_EQ(Requests.Ends, (std::vector<TDateTime>{45'000}));
  Add(*Petr, 0, -30, 1'081);
  EXPECT_EQ(cursor.FirstIndex(), 30);
  cursor.SetMaxCandles(100);
  EXPECT_FALSE(cursor.RequestSerieFurther());
  EXPECT_EQ(cursor.LastAPIResult(), BX_SERIE_MAX_COUNT);
  EXPECT_FALSE(cursor.RequestSerieValues({}, TQuoteIdentifier::Empty()));
  EXPECT_EQ(cursor.LastAPIResult(), BX_INVALID_ARGS);
}

TEST_F(PriceSGDB, StaysWhereTheUserLooksWhenOlderItemsCome) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Add(*Petr, 0, 0, 1'000);
  cursor.SetRange(100);
  cursor.SetFirstIndex(500);
  Add(*Petr, 0, -20, 1'020);
  EXPECT_EQ(cursor.FirstIndex(), 520);
}

TEST_F(PriceSGDB, ShowsPricesAgainstAnIndex) {
  const std::unique_ptr<TAsset> dollar = Make("DOL");
  Assets.pDollar = dollar.get();
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Add(*Petr, 0, 0, 10);
  const auto show = [&](TIndexingType type, int32_t multiplier) {
    cursor.SetIndex(TAssetIndexer{dollar->GetAssetID(), type, 1, multiplier});
    cursor.GoToIndex(5);
    return cursor.Close();
  };
  EXPECT_EQ(show(TIndexingType::itDivision, 1), 10);  // no price of the index yet
  Add(*dollar, 0, 0, 10, 5);
  EXPECT_EQ(show(TIndexingType::itDivision, 1), 2);
  EXPECT_EQ(cursor.FloatDigits(), 4);
  EXPECT_EQ(show(TIndexingType::itSum, 2), 20);
  EXPECT_EQ(show(TIndexingType::itSubtraction, 1), 5);
  EXPECT_EQ(cursor.CloseRaw(), 10);
  cursor.SetIndex(std::nullopt);
  EXPECT_EQ(cursor.Close(), 10);
}

TEST_F(PriceSGDB, KeepsWhatStrategiesStore) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Add(*Petr, 0, 0, 3);
  double value = 1;
  EXPECT_FALSE(cursor.GetBasicItem(0, value, 7));
  cursor.SetBasicItem(5, 4, 7);
  cursor.SetBasicItem(1, 4, 7);
  EXPECT_TRUE(cursor.GetBasicItem(1, value, 7));
  EXPECT_EQ(value, 4);
  EXPECT_FALSE(cursor.GetBasicItem(5, value, 7));
}

}  // namespace
}  // namespace kestro::test
