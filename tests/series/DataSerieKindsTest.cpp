#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "assets/DataU.h"
#include "assets/PriceBookU.h"
#include "core/MathUtilsU.h"
#include "series/BookMapDataSerieU.h"
#include "series/DataSerieFactoryU.h"
#include "series/SerieScene.h"
#include "series/TradeDataSerieU.h"

namespace kestro::test {
namespace {

using enum TDataSerieLevel;

class DataSerieKinds : public testing::Test {
 protected:
  DataSerieKinds() { g_bAllowAssetData = true; }
  ~DataSerieKinds() override { g_bAllowAssetData = false; }

  std::unique_ptr<TCustomDataSerie> Make(TDataSerieLevel level, int offset, int factor,
                                         TCustomDataSerie* base = nullptr) {
    auto serie = CreateDataSerieOfKind(Owner, {Owner.Asset().GetAssetID(), level, offset, factor}, base);
    if (serie && base) serie->CreateSerieValues();
    return serie;
  }
  static void ExpectEqual(TCustomDataSerie& a, TCustomDataSerie& b) {
    ASSERT_EQ(a.Count(), b.Count()) << a.ToString();
    for (int32_t index = 0; index < a.Count(); ++index) {
      const QuoteRec left = a.GetValues(index), right = b.GetValues(index);
      ASSERT_EQ(left, right) << a.ToString() << " " << index << "/" << a.Count() << " " << left.ToString()
                             << " " << right.ToString();
    }
  }

  TScene Scene;
  TOwner Owner{Scene};
};

// Three days with their after-markets. Trades come one by one or together, in order or late; some are
// corrected or taken back.
TEST_F(DataSerieKinds, BarsOfTradesFollowEachChange) {
  const std::unique_ptr<TCustomDataSerie> serie = Make(Trade, 1, 1);
  auto& trades = static_cast<TTradeDataSerie&>(*serie);
  std::mt19937 random(5);
  double price = 20;
  const auto trade = [&](uint32_t number) {
    IntraSignal item;
    const uint32_t day = number / 2'000, second = number % 2'000;
    item.dtDate = kOpening + day + (second + (second > 1'500 ? 36'000 - 1'500 : 0)) / 86'400.0;
    item.nTradeNumber = number;
    price += (static_cast<int>(random() % 7) - 3) * 0.01;
    item.dPrice = std::round(price * 100) / 100;
    item.nQtd = 1 + random() % 300;
    item.sVol = item.dPrice * static_cast<double>(item.nQtd);
    item.TradeType = random() % 2 ? TTradeType::Buyer : TTradeType::Seller;
    return item;
  };
  const auto send = [&](std::vector<TSerieSignal> signals) {
    trades.AddQuotes({trades.DataSerieID(), std::move(signals), {}});
  };
  const IntraSignal first = trade(0);
  trades.AddQuote(&first, true);

  struct TKind {
    TDataSerieLevel level;
    int offset, factor;
  };
  const TKind kinds[] = {{Trade, 3, 1}, {Minute, 5, 1}, {Second, 20, 1},   {Aggressor, 600, 1},
                         {Lot, 5, 1},   {Tick, 5, 1},   {Inversion, 4, 1}, {Qtd, 700, 1},
                         {Renko, 4, 1}, {Range, 6, 1},  {Kagi, 5, 1},      {PointFigure, 2, 3},
                         {VarInv, 4, 1}};
  std::vector<std::unique_ptr<TCustomDataSerie>> followers;
  for (const TKind& kind : kinds) followers.push_back(Make(kind.level, kind.offset, kind.factor, &trades));

  uint32_t last = 0;
  for (int step = 0; step < 2'000; ++step) {
    std::vector<TSerieSignal> signals;
    for (uint32_t count = random() % 3 ? 1 : 5; count > 0; --count) {
      const uint32_t action = random() % 40;
      if (action == 0) {
        const TQuoteIdentifier id = trades.GetQuoteID(static_cast<int32_t>(random() % last));
        signals.push_back({TradeCancel{id.dtDate, id.nQuoteNumber, {}}});
      } else {
        signals.push_back({trade(action == 1 ? random() % (last + 1) : last += 1 + random() % 2)});
      }
    }
    send(std::move(signals));
    if (step % 250 != 249) continue;
    for (size_t kind = 0; kind < followers.size(); ++kind) {
      const auto whole = Make(kinds[kind].level, kinds[kind].offset, kinds[kind].factor, &trades);
      ExpectEqual(*followers[kind], *whole);
      EXPECT_GT(whole->Count(), 3) << whole->ToString();
    }
  }
}

TEST_F(DataSerieKinds, CandlesOfDaysFollowEachChange) {
  const std::unique_ptr<TCustomDataSerie> days = Make(Day, 1, 1);
  std::mt19937 random(5);
  const auto add = [&](int day) {
    QuoteMarkRec item;
    item.dtDate = kDay + day;
    item.dOpen = item.dClose = item.dMin = 10 + random() % 9;
    item.dMax = 20;
    item.nQtd = 1 + random() % 9;
    days->AddQuote(&item, true);
  };
  add(0);
  const std::pair<TDataSerieLevel, int> kinds[] = {{Day, 3}, {Week, 1}, {Month, 1}, {Year, 1}};
  std::vector<std::unique_ptr<TCustomDataSerie>> followers;
  for (const auto& [level, offset] : kinds) followers.push_back(Make(level, offset, 2, days.get()));
  for (int day = 1; day < 600; ++day) {
    if (day % 7 < 5) add(day);
    if (day % 50 == 0) add(static_cast<int>(random() % 600));
  }
  for (size_t kind = 0; kind < followers.size(); ++kind) {
    ExpectEqual(*followers[kind], *Make(kinds[kind].first, kinds[kind].second, 2, days.get()));
  }
  EXPECT_EQ(followers[3]->Count(), 2);
}

// Prices in cents: how each kind cuts them into bars.
TEST_F(DataSerieKinds, CutAsTheyShould) {
  struct TCase {
    TDataSerieLevel level;
    int offset, factor;
    std::vector<int> prices;  // below 0: a seller started the trade
    const char* strBars;      // open, high, low, close, trades
  };
  const TCase cases[] = {
      {Trade,
       3,
       1,
       {100, 101, 99, 105, 105, 105, 105},
       "100,101,99,99,3 105,105,105,105,3 105,105,105,105,1"},
      {Aggressor, 20, 1, {100, -101, 102, 103, 104}, "100,103,100,103,4 104,104,104,104,1"},
      {Qtd, 25, 1, {100, 101, 102, 103}, "100,102,100,102,3 103,103,103,103,1"},
      {Tick,
       10,
       1,
       {100, 109, 130, 130, 130, 130},
       "100,110,100,110,2 110,130,110,120,1 120,130,120,130,1 "
       "130,130,130,130,2"},
      {VarInv, 10, 1, {100, 115, -112}, "100,115,100,110,2 110,112,110,112,1"},
      {Inversion, 3, 1, {50, 51, 52, 47, 46, 45, 48, 48}, "50,52,47,47,4 46,48,45,48,3 48,48,48,48,1"},
      {Renko,
       11,
       1,
       {100, 110, 145, 121, 119},
       "100,110,100,110,2 110,120,110,120,0 120,130,120,130,0 "
       "130,140,130,140,0 130,145,120,120,2 120,120,119,119,1"},
      {Range, 11, 1, {100, 105, 112}, "100,110,100,110,2 110,112,110,112,1"},
      {Kagi, 5, 1, {100, 120, 116, 115, 117}, "100,120,100,120,3 120,120,115,117,2"},
      {PointFigure, 1, 3, {100, 110, 107, 106}, "100,110,100,107,3 106,109,106,106,1"},
  };
  for (const TCase& test : cases) {
    const std::unique_ptr<TCustomDataSerie> trades = Make(Trade, 1, 1);
    uint32_t number = 0;
    for (const int price : test.prices) {
      IntraSignal trade;
      trade.dtDate = kOpening + ++number / 1440.0;
      trade.nTradeNumber = number;
      trade.dPrice = std::abs(price) / 100.0;
      trade.nQtd = 10;
      trade.TradeType = price < 0 ? TTradeType::Seller : TTradeType::Buyer;
      trades->AddQuote(&trade, false);
    }
    trades->NotifyNeedRefresh();
    const std::unique_ptr<TCustomDataSerie> bars = Make(test.level, test.offset, test.factor, trades.get());
    std::string text;
    for (int32_t index = 0; index < bars->Count(); ++index) {
      const TSerieValues bar = bars->GetValues(index);
      if (index > 0) text += " ";
      for (const double price : {bar.dOpen, bar.dMax, bar.dMin, bar.dClose})
        text += std::to_string(Round(price * 100)) + ",";
      text += std::to_string(bar.nNegocios);
    }
    EXPECT_EQ(text, test.strBars) << bars->ToString();
  }
}

TEST_F(DataSerieKinds, MinutesKeepToTheSession) {
  const std::unique_ptr<TCustomDataSerie> trades = Make(Trade, 1, 1);
  uint32_t number = 0;
  // 10:00, 10:04:59, 10:05; 18:10 is behind the close, 20:05 and 21:30 are in the after-market
  for (const int second : {0, 299, 300, 29'400, 36'300, 41'400}) {
    IntraSignal trade;
    trade.dtDate = kOpening + second / 86'400.0;
    trade.nTradeNumber = ++number;
    trades->AddQuote(&trade, false);
  }
  trades->NotifyNeedRefresh();
  g_bShowIntraAfter = true;
  const std::unique_ptr<TCustomDataSerie> minutes = Make(Minute, 5, 1, trades.get());
  std::vector<std::pair<int64_t, uint32_t>> candles;  // start and trades
  for (int32_t index = 0; index < minutes->Count(); ++index) {
    const TSerieValues candle = minutes->GetValues(index);
    candles.emplace_back(Round((candle.dtDate - kOpening) * 1440), candle.nNegocios);
  }
  const std::vector<std::pair<int64_t, uint32_t>> expected{{0, 2}, {5, 2}, {600, 2}};
  EXPECT_EQ(candles, expected);
}

TEST_F(DataSerieKinds, BookMapsHaveAColumnForEach50Milliseconds) {
  EXPECT_EQ(TBookMapDataSerie::HeatLevel(0, 100), 0);
  EXPECT_EQ(TBookMapDataSerie::HeatLevel(1, 100), 20);
  EXPECT_EQ(TBookMapDataSerie::HeatLevel(200, 100), 40);
  EXPECT_EQ(TBookMapDataSerie::HeatLevel(899, 100), 210);
  EXPECT_EQ(TBookMapDataSerie::HeatLevel(900, 100), 255);
  EXPECT_EQ(TBookMapDataSerie::HeatLevel(1, 0), 255);

  const std::unique_ptr<TCustomDataSerie> trades = Make(Trade, 1, 1);
  const TDateTime start = GetSynchronizedNow();
  uint32_t number = 0;
  const auto add = [&](int milliseconds) {
    IntraSignal trade;
    trade.dtDate = AddMillisecondsTo(start, milliseconds);
    trade.nTradeNumber = ++number;
    trade.nQtd = 1;
    trades->AddQuote(&trade, true);
  };
  add(0);
  const std::unique_ptr<TCustomDataSerie> map = Make(BookMap, 4, 1, trades.get());
  add(160);
  add(170);
  ASSERT_EQ(map->Count(), 4);
  EXPECT_EQ(map->GetValues(1).nQtd, 0);
  EXPECT_EQ(map->GetValues(3).nQtd, 2);
  add(100'000'000);  // a night
  EXPECT_EQ(map->Count(), 5);
}

TEST_F(DataSerieKinds, AreMadeWithParametersThatCanBe) {
  EXPECT_FALSE(Make(Week, 1, 1));
  EXPECT_FALSE(Make(TDataSerieLevel{19}, 1, 1));
  EXPECT_TRUE(Make(PriceAction, 1, 1));
}

}  // namespace
}  // namespace kestro::test
