/*
 * Takes an asset's minute candles through a running calculation thread. A reader registers a
 * series, live quotes go in through the manager, a page of history is merged with them and one
 * candle is cancelled. Results come back as window messages, so each step waits for the expected
 * count before the next.
 */
#include <gtest/gtest.h>

#include "assets/DataU.h"
#include "calc/CalcScene.h"
#include "dataload/SerieResultsU.h"
#include "pages/PageDataSerieU.h"

namespace kestro {
namespace {

// Dates count in days, so this is 11:00 on day 45,000 and a minute adds 1/1440.
constexpr TDateTime kMorning = 45'000 + 11.0 / 24;

QuoteRec Minute(int minute, double close) {
  QuoteRec candle;
  candle.dtDate = kMorning + minute / 1440.0;
  candle.dClose = close;
  return candle;
}

class TLoader final : public test::TIdleDataLoader {
 public:
  explicit TLoader(TSerieResults& results) : m_Results(results) {}
  TSerieResults* SerieResults() override { return &m_Results; }

 private:
  TSerieResults& m_Results;
};

// From a reader on the connector thread to the calculation thread, and back with what the server sends.
TEST(CalcData, KeepsTheSeriesThatAreRead) {
  test::TCalcScene scene;
  g_bAllowAssetData = true;
  test::RunOnThread([&] {
    const std::unique_ptr<TAsset> asset = scene.Make("PETR4", 'B');
    asset->SetData(std::make_unique<TData>(*asset, test::HomeFolder() + "/"));
    // The window wants its handler before the results exist, and they want the window's id, so the
    // handler reaches them through a pointer set right after.
    TSerieResults* target = nullptr;
    platform::Window window([&](platform::Message& message) { target->ProcessMessage(message.id); });
    TSerieResults results(window.Id(), [&](const TAssetIdentifier&) { return asset.get(); });
    target = &results;
    TLoader loader(results);
    g_DataLoader = &loader;

    TDataManager manager;
    g_DataManager = &manager;
    manager.Start();
    TData& data = *asset->Data();
    const int32_t minutes = data.Registrate(TDataSerieLevel::Minute, 1, 1, nullptr);
    const TDataSerieIdentifier id = data.GetDataSerieID(minutes);
    test::Settle(manager);
    for (int minute = 10; minute < 15; ++minute) manager.AddQuoteSignalSafe(id, Minute(minute, 1), 1);
    EXPECT_TRUE(test::WaitFor([&] { return data.GetCount(minutes) == 5; }));

    const auto history = std::make_shared<TPageDataSerie>(id);
    // Minutes 0 to 11 overlap the live 10 to 14 in two candles: 5 + 12 - 2 = 15. The history wins
    // there, so minute 11 closes at 2 while minute 12 keeps its live 1.
    for (int minute = 0; minute < 12; ++minute) {
      const QuoteRec candle = Minute(minute, 2);
      history->Add(&candle);
    }
    DataSerieRequest request;
    request.DataSerieID = id;
    request.nCandles = 10'000;
    manager.AddDataSerieHistorySafe(request, history, false);
    EXPECT_TRUE(test::WaitFor([&] { return data.GetCount(minutes) == 15; }));
    EXPECT_EQ(data.GetValues(11, minutes, false).dClose, 2);
    EXPECT_EQ(data.GetValues(12, minutes, false).dClose, 1);

    manager.AddQuoteCancelSafe(id, TQuoteIdentifier::FromDate(Minute(14, 0).dtDate));
    EXPECT_TRUE(test::WaitFor([&] { return data.GetCount(minutes) == 14; }));
    // The thread has to end while the loader, a local, is still there for it.
    manager.Release();
    manager.WaitFor();
    g_DataManager = nullptr;
    g_DataLoader = nullptr;
  });
}

}  // namespace
}  // namespace kestro
