#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>
#include <unordered_map>

#include "records/DataSerieRecords.h"

namespace kestro {
namespace {

constexpr double kMillisecond = 1 / 86'400'000.0;
constexpr TDateTime kDay = 45'000;  // 15 March 2023

TDataSerieIdentifier Serie(int level, int32_t offset) {
  return {{"PETR4", 'B', 0}, static_cast<TDataSerieLevel>(level), offset, 1};
}

TEST(DataSerie, LevelDecidesItemsFilesAndNames) {
  struct Case {
    int level;
    int32_t offset;
    size_t size;
    std::string_view extension, name, display;
    bool hasCandles;
  };
  const Case cases[] = {
      {0, 1, 45, ".trd", "Trade", "Negócio(s)", false},
      {0, 5, 128, ".trd", "Trade", "Negócio(s)", true},
      {1, 5, 128, ".min", "Minute", "Minuto(s)", true},
      {2, 1, 136, ".day", "Day", "Dia(s)", true},
      {5, 3, 136, ".yea", "Year", "Ano(s)", true},
      {15, 1, 88, ".prc", "PriceAction", "Price Action", false},
      {18, 1, 136, ".non", "Volume", "None", false},
      {18, 3, 128, ".non", "Volume", "None", true},
      {200, 1, 752, ".bkm", "BookMap", "BookMap", false},
      {99, 1, 128, ".non", "NONE", "None", true},
  };
  for (const Case& test : cases) {
    const TDataSerieIdentifier serie = Serie(test.level, test.offset);
    SCOPED_TRACE(serie.ToString());
    EXPECT_EQ(serie.GetItemSize(), test.size);
    EXPECT_EQ(serie.GetFileExtension(), test.extension);
    EXPECT_EQ(DataSerieLevelToString(serie.Level), test.name);
    EXPECT_EQ(DataSerieLevelToDisplayString(serie.Level), test.display);
    EXPECT_EQ(serie.HasCandleItems(), test.hasCandles);
  }
}

TEST(DataSerie, MapsFindASeriesWhateverItsFlags) {
  TDataSerieIdentifier serie = TDataSerieIdentifier::CreateTrade({"PETR4", 'B', 0});
  EXPECT_EQ(serie.ToString(), "[PETR4_B_0][1, 1 Trade AF NA]");
  const std::unordered_map<TDataSerieIdentifier, int> map{{serie, 7}};
  serie.HasAfterMarket = false;
  serie.Adjusted = true;
  EXPECT_TRUE(map.contains(serie));
  serie.Factor = 2;
  EXPECT_FALSE(map.contains(serie));
}

TEST(QuoteIdentifier, OrdersByMillisecondThenNumber) {
  struct Case {
    TQuoteIdentifier a, b;
    int order;
  };
  const Case cases[] = {
      {{kDay, 7}, {kDay + 0.3 * kMillisecond, 3}, 1},
      {{kDay, 7}, {kDay + kMillisecond, 3}, -1},
      {{kDay, 0xFFFFFFFF}, {kDay, 1}, 1},
      {{kDay, 3}, {kDay, 3}, 0},
      {TQuoteIdentifier::Empty(), {0, 0}, -1},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(CompareQuoteIdentifiers(test.a, test.b), test.order) << test.a.ToString() << test.b.ToString();
    EXPECT_EQ(CompareQuoteIdentifiers(test.b, test.a), -test.order);
  }
}

TEST(QuoteIdentifier, StepsToItsNeighbours) {
  const TQuoteIdentifier last{kDay + 0.25, 0xFFFFFFFF}, next{kDay + 0.25 + kMillisecond, 0};
  EXPECT_EQ(last.Next(), next);
  EXPECT_EQ(next.Prior(), last);
  EXPECT_EQ((TQuoteIdentifier{kDay, 4}.Next()), (TQuoteIdentifier{kDay, 5}));
  EXPECT_EQ((TQuoteIdentifier{0.5, 0}.Prior()), (TQuoteIdentifier{0, 0}));
}

TEST(QuoteIdentifier, ShowsDatesThatMeanNone) {
  EXPECT_EQ(TQuoteIdentifier::Empty().ToString(), "01/01/1001(-1)");
  EXPECT_EQ(TQuoteIdentifier().ToString(), "30/12/1899(0)");
  EXPECT_EQ((TQuoteIdentifier{kDay + 0.5 + 250 * kMillisecond, 3}.ToString()), "15/03/2023 12:00:00.250(3)");

  EXPECT_EQ(DateToLogString(kDay), "15/03/2023");
  EXPECT_EQ(DateToLogString(kDay + 0.5), "15/03/2023 12:00:00");
  EXPECT_EQ(DateToLogString(200'000), "01/01/1002");
  EXPECT_EQ(DateToLogString(std::nan("")), "NAN");
  EXPECT_EQ(DateTimeMsToLogString(std::nan("")), "01/01/1002");
}

}  // namespace
}  // namespace kestro
