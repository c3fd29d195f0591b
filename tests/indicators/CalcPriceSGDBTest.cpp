#include <gtest/gtest.h>

#include "core/TranslatorU.h"
#include "indicators/CalcScene.h"
#include "indicators/ExportCSVU.h"
#include "platform/Files.h"

namespace kestro::test {
namespace {

struct TObserver final : ICalcSGDBNotifiable {
  explicit TObserver(std::string name, std::string& log) : Name(std::move(name)), Log(log) {}
  void OnNewData(TCustomCalcSGDB&, int32_t nIndex, TUpdateType) override {
    Log += Name + std::to_string(nIndex) + " ";
    if (Action) Action();
  }
  void OnNewProgress(int32_t) override {}
  void OnDataConsistent(TCustomCalcSGDB&, bool) override {}
  void FullProgress() override {}

  std::string Name;
  std::string& Log;
  std::function<void()> Action;
};

TEST(CalcSGDB, TellsObserversInTheirOrderWhateverTheyDo) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCustomCalcPriceSGDB cursor(data, kMinutes);
    std::string log;
    TObserver a("a", log), b("b", log), c("c", log), d("d", log);
    cursor.AddNotifiable(&c, 9);
    cursor.AddNotifiable(&a, 5);
    cursor.AddNotifiable(&b, 5);
    cursor.AddNotifiable(&d, 9);
    cursor.AddNotifiable(&d, 1);
    a.Action = [&] {
      cursor.RemoveNotifiable(&a);
      cursor.RemoveNotifiable(&d);
    };
    b.Action = [] { throw std::runtime_error("no"); };
    scene.Add(data, kMinutes, kDay + 0.5, 1, 1);
    EXPECT_EQ(log, "d0 a0 b0 c0 ");
    log.clear();
    scene.Add(data, kMinutes, kDay + 0.6, 1, 1);
    EXPECT_EQ(log, "c1 ");
  });
}

TEST(CalcPriceSGDB, FollowsTheEndOfItsSeries) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCustomCalcPriceSGDB cursor(data, kMinutes);
    const auto add = [&](int minute) { scene.Add(data, kMinutes, kDay + 0.5 + minute / 1440.0, 1, minute); };
    for (int minute = 0; minute < 100; ++minute) add(minute);
    cursor.SetRange(10);
    EXPECT_EQ(cursor.FirstIndex(), 90);
    cursor.SetFirstIndex(50);
    cursor.SetFirstIndex(91);
    add(100);
    EXPECT_EQ(cursor.FirstIndex(), 50);
    EXPECT_EQ(cursor.Values().dClose, 50);
    cursor.SetFirstIndex(85);
    add(101);
    EXPECT_EQ(cursor.FirstIndex(), 85);
    cursor.SetFirstIndex(87);
    add(102);
    EXPECT_EQ(cursor.FirstIndex(), 93);

    cursor.SetBasicItem(12, {.dtDate = 0, .dValue = 3.5}, 7);
    double value = 0;
    EXPECT_TRUE(cursor.GetBasicItem(12, value, 7));
    EXPECT_EQ(value, 3.5);
    EXPECT_FALSE(cursor.GetBasicItem(12, value, 8));
    EXPECT_TRUE(cursor.GetBasicItem(12, value, 0));
    EXPECT_EQ(value, 12);

    scene.Daemon.Loader().RemovePaper(cursor.AssetID());
    EXPECT_EQ(cursor.Size(), 0);
    EXPECT_EQ(cursor.Values().dClose, 0);
  });
}

TEST(CalcPriceSGDB, ShowsPricesInTermsOfAnotherAsset) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData &data = scene.Data("PETR4"), &index = scene.Data("DOLPT");
    const struct {
      TIndexingType Type;
      double dPrice;
    } cases[] = {{TIndexingType::itDivision, 5},
                 {TIndexingType::itSubtraction, 16},
                 {TIndexingType::itSum, 24},
                 {TIndexingType::itMultiplication, 80}};
    scene.Add(index, kDays, kDay, 4, 4);
    scene.Add(index, kDays, kDay + 2, 8, 8);
    for (const auto& [type, price] : cases) {
      const TCustomCalcPriceSGDB cursor(data, kMinutes, TAssetIndexer{{"DOLPT", 'B', 0}, type, 1, 1});
      scene.Add(data, kMinutes, kDay + 1.5, 20, 20);
      EXPECT_EQ(cursor.GetValues(0).dClose, price);
    }
  });
}

TEST(CalcPriceSGDB, TakesTheInflationSinceOutOfPrices) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData &data = scene.Data("PETR4"), &index = scene.Data("IPCA11");
    TNewTickerInfo info = index.Asset().Info();
    info.strSegmento = TTranslator::Translate("CustomPriceSGDBU", "Inflation");
    index.Asset().AddDescription(info);
    scene.Add(index, kDays, kDay, 0, 2);
    scene.Add(index, kDays, kDay + 2, 0, 10);
    const TCustomCalcPriceSGDB cursor(
        data, kMinutes, TAssetIndexer{{"IPCA11", 'B', 0}, TIndexingType::itMultiplication, 1, 1});
    scene.Add(data, kMinutes, kDay + 1.5, 100, 100);
    EXPECT_NEAR(cursor.GetValues(0).dClose, 100 * 1.02 * (1.02 * 1.1), 1e-9);
  });
}

TEST(CalcIndicatorManager, KeepsTheSettlementPriceWhileItIsWanted) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcIndicatorManager& stock = scene.Indicators(scene.Data("PETR4"));
    stock.RequestAdjustmentData();
    EXPECT_EQ(stock.AdjustmentData(), nullptr);
    TCalcIndicatorManager& future = scene.Indicators(scene.Data("DOLF26", 'F'));
    for (int request = 0; request < 2; ++request) future.RequestAdjustmentData();
    future.UnRequestAdjustmentData();
    EXPECT_NE(future.AdjustmentData(), nullptr);
    for (int request = 0; request < 2; ++request) future.UnRequestAdjustmentData();
    EXPECT_EQ(future.AdjustmentData(), nullptr);
    future.RequestAdjustmentData();
    EXPECT_NE(future.AdjustmentData(), nullptr);
  });
}

std::string Export(TIndicatorScene& scene, const TConfigExportCSV& config, const std::string& suffix) {
  const std::string path = HomeFolder() + "/PETR4";
  TExportCSV exporter(scene.Daemon, {"PETR4", 'B', 0}, path, config);
  exporter.RequestExport2Csv();
  EXPECT_TRUE(exporter.IsDone());
  return platform::ReadWholeFile(path + suffix);
}

TEST(ExportCSV, WritesWhatSpreadsheetsReadBack) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    for (int day = 0; day < 5; ++day) scene.Add(data, kDays, kDay + day, 1234.5, 1236 + day);
    TConfigExportCSV config{.itLevel = TDataSerieLevel::Day, .nOffset = 1};
    config.dtInitialDate = kDay + 1;
    config.dtFinalDate = kDay + 2;
    const std::string first = DateToLogString(kDay + 1), last = DateToLogString(kDay + 2);
    EXPECT_EQ(Export(scene, config, "_Diário.csv"),
              "PETR4;" + last + ";1234,50;1239,00;1233,50;1238,00;1234567,50;1500\n" + "PETR4;" + first +
                  ";1234,50;1238,00;1233,50;1237,00;1234567,50;1500\n");
    config.bFormatData = true;
    config.dtInitialDate = config.dtFinalDate;
    EXPECT_EQ(Export(scene, config, "_Diário.csv"),
              "Ativo;Data;Abertura;M\xE1ximo;M\xEDnimo;Fechamento;Volume;Quantidade\nPETR4;" + last +
                  ";1.234,50;1.239,00;1.233,50;1.238,00;1.234.567,50;1.500\n");
  });
}

}  // namespace
}  // namespace kestro::test
