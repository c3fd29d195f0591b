/*
 * Tests the kinds of data series: bars cut from trades, candles made up of days, price actions and
 * book maps. The tests feed a base series, build others upon it through the fixture's Make, and
 * compare the outcome with a text or with a series built afresh from the same base. A derived
 * series hears of later changes through its base, so the base is made first and has to outlive it.
 * The fixture for book maps adds times near to now and a thread that keeps their timers still.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "assets/Books.h"
#include "assets/DataU.h"
#include "assets/PriceBookU.h"
#include "core/MathUtilsU.h"
#include "series/BookMapDataSerieU.h"
#include "series/DataSerieFactoryU.h"
#include "series/TestSeries.h"
#include "series/TradeDataSerieU.h"

namespace kestro::test {
namespace {

using enum TDataSerieLevel;

// Allows asset data by a global switch for the length of each test. Scene stands before Owner, as
// Owner is built from it and members are made in the order they are declared.
class DataSerieKinds : public testing::Test {
 protected:
  DataSerieKinds() { g_bAllowAssetData = true; }
  ~DataSerieKinds() override { g_bAllowAssetData = false; }

  std::unique_ptr<TCustomDataSerie> Make(TDataSerieLevel level, int offset, int factor,
                                         TCustomDataSerie* base = nullptr) {
    // Gives null for a kind that cannot be made. With a base the values are built at once; without
    // one the series stays empty and the test fills it, as building could ask the owner for data.
    auto serie = CreateDataSerieOfKind(Owner, {Owner.Asset().GetAssetID(), level, offset, factor}, base);
    if (serie && base) serie->CreateSerieValues();
    return serie;
  }
  // The sum over all bars must equal that of the trades: a trade lost or counted twice shows up
  // here even if the bars look well formed.
  static int64_t QuantityOf(TCustomDataSerie& serie) {
    int64_t quantity = 0;
    for (int32_t index = 0; index < serie.Count(); ++index) quantity += serie.GetValues(index).nQtd;
    return quantity;
  }
  static void ExpectEqual(TCustomDataSerie& a, TCustomDataSerie& b) {
    // A failing assertion leaves this function but not the calling test, which goes on with the
    // next kind. The counts are compared first so that no index runs past the shorter series.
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

// Three days from the opening auction to the after-market, with quiet hours and moments of many trades.
// Trades come one by one or together, in order or late; some are corrected or taken back. Prices are those of
// a spread: around 0, and at times they jump.
TEST_F(DataSerieKinds, BarsOfTradesFollowEachChange) {
  g_bShowIntraAfter = true;
  const std::unique_ptr<TCustomDataSerie> serie = Make(Trade, 1, 1);
  auto& trades = static_cast<TTradeDataSerie&>(*serie);
  std::mt19937 random(5);
  double price = 0;
  const auto trade = [&](uint32_t number) {
    constexpr double kMinute = 1.0 / 1440;
    // The time follows from the number alone. A trade sent again under its number thus has the
    // same time but a new price and quantity, and is a correction rather than another trade.
    // Number 2,900 is day 1, part 900, and so 300 + 25 = 325 minutes after the opening.
    const uint32_t day = number / 2'000, part = number % 2'000;
    const int minutes = part < 20      ? -15                     // the opening auction
                        : part < 800   ? part / 8                // eight at a time
                        : part < 1'600 ? 300 + (part - 800) / 4  // up to behind the close
                                       : 600 + (part - 1'600) / 4;
    IntraSignal item;
    item.dtDate = kOpening + day + minutes * kMinute;
    item.nTradeNumber = number;
    // Moves by up to 3 cents, or by up to 60 about once in fifty trades. The factor of 0.99 draws
    // the price back to 0, so that it crosses it again and again.
    price += (static_cast<int>(random() % 7) - 3) * (random() % 50 ? 0.01 : 0.2);
    price *= 0.99;
    item.dPrice = std::round(price * 100) / 100;
    item.nQtd = 1 + random() % 300;
    item.sVol = item.dPrice * static_cast<double>(item.nQtd);
    item.TradeType = TTradeType(1 + random() % 3);
    return item;
  };
  const auto send = [&](std::vector<TSerieSignal> signals) {
    trades.AddQuotes({trades.DataSerieID(), std::move(signals), {}});
  };
  // One trade has to be there before the followers are built, so that everything after it reaches
  // them as a change.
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
  // The followers live through all the steps, while their counterparts below are built in one go
  // from the trades as they then stand.
  for (const TKind& kind : kinds) followers.push_back(Make(kind.level, kind.offset, kind.factor, &trades));

  // The highest number sent so far. New trades raise it by 1 or 2, which leaves gaps that a late
  // trade may fill: from 10 to 12, and later 11.
  uint32_t last = 0;
  for (int step = 0; step < 2'000; ++step) {
    std::vector<TSerieSignal> signals;
    for (uint32_t count = random() % 3 ? 1 : 5; count > 0; --count) {
      // Of 40 actions, 0 takes a trade back and 1 sends a number up to the last one again, as a
      // correction or a late trade. The other 38 send a new trade. One signal or five make up a
      // batch.
      const uint32_t action = random() % 40;
      if (action == 0) {
        const TQuoteIdentifier id = trades.GetQuoteID(static_cast<int32_t>(random() % (last + 1)));
        signals.push_back({TradeCancel{id.dtDate, id.nQuoteNumber, {}}});
      } else {
        signals.push_back({trade(action == 1 ? random() % (last + 1) : last += 1 + random() % 2)});
      }
    }
    send(std::move(signals));
    // Building everything anew is slow, so it is done every 250 steps, which is eight times, the
    // last time after the final step.
    if (step % 250 != 249) continue;
    const int64_t quantity = QuantityOf(trades);
    for (size_t kind = 0; kind < followers.size(); ++kind) {
      const auto whole = Make(kinds[kind].level, kinds[kind].offset, kinds[kind].factor, &trades);
      ExpectEqual(*followers[kind], *whole);
      // Two series that are almost empty would be equal too and prove nothing.
      EXPECT_GT(whole->Count(), 3) << whole->ToString();
      EXPECT_EQ(QuantityOf(*whole), quantity) << whole->ToString();
    }
  }
}

// Somebody has looked further back than the trades that are here. Then the first of them is corrected.
TEST_F(DataSerieKinds, BarsOfTradesKeepTheirHistory) {
  const std::unique_ptr<TCustomDataSerie> trades = Make(Trade, 1, 1);
  const auto add = [&](uint32_t number, int64_t quantity) {
    IntraSignal trade;
    // Half a minute past the full one, so that no trade lies on the border between two bars.
    trade.dtDate = kOpening + (number + 0.5) / 1440;
    trade.nTradeNumber = number;
    trade.dPrice = 10 + number * 0.01;
    trade.nQtd = quantity;
    trades->AddQuote(&trade, true);
  };
  // Ten trades of quantity 1, beginning an hour after the opening. This leaves room for the
  // history before them.
  for (uint32_t number = 60; number < 70; ++number) add(number, 1);
  for (const auto& [level, offset] : {std::pair(Trade, 3), {Minute, 5}, {Renko, 4}}) {
    const std::unique_ptr<TCustomDataSerie> bars = Make(level, offset, 1, trades.get());
    const int32_t count = bars->Count();
    auto history = std::make_shared<TPageDataSerie>(bars->DataSerieID());
    for (int number = 0; number < 50; number += 5) {
      // Ten bars in the first 50 minutes, with a quantity of 3 each, 30 in all. No trades of the
      // base stand behind them, so they could not be built again from it.
      QuoteRec bar = test::Minute(number, 10);
      bar.nQtd = bar.nNegocios = 3;
      history->Add(&bar);
    }
    // The request ends just before the first bar, so the history joins on in front without
    // touching it.
    bars->AddHistory(std::move(history), {.qidEnd = bars->FirstQuoteID().Prior(), .nCandles = 10});
    // Corrects the second of the ten trades from 1 to 5: the bars give 9 + 5 = 14 beside the 30 of
    // the history. If the bars were built again from the trades, the history would be lost.
    add(61, 5);
    EXPECT_EQ(bars->Count(), 10 + count) << bars->ToString();
    EXPECT_EQ(QuantityOf(*bars), 30 + 14) << bars->ToString();
    // Back to 1 and so to 10. The old quantity must be taken off before the new one is added, or
    // the sum would creep upwards.
    add(61, 1);
    EXPECT_EQ(QuantityOf(*bars), 30 + 10) << bars->ToString();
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
  // As with the trades, the followers are built upon the first day and hear of all the others as
  // changes.
  add(0);
  const std::pair<TDataSerieLevel, int> kinds[] = {{Day, 3}, {Week, 1}, {Month, 1}, {Year, 1}};
  std::vector<std::unique_ptr<TCustomDataSerie>> followers;
  for (const auto& [level, offset] : kinds) followers.push_back(Make(level, offset, 2, days.get()));
  for (int day = 1; day < 600; ++day) {
    // Two days of each seven stay empty. Every fiftieth day, any of the 600 is sent as well: it
    // may correct a day, fill an empty one, or come ahead of its time, to be corrected when its
    // turn comes.
    if (day % 7 < 5) add(day);
    if (day % 50 == 0) add(static_cast<int>(random() % 600));
  }
  for (size_t kind = 0; kind < followers.size(); ++kind) {
    ExpectEqual(*followers[kind], *Make(kinds[kind].first, kinds[kind].second, 2, days.get()));
  }
  // From March, 599 days lead into the autumn of the next year, so there are two years.
  EXPECT_EQ(followers[3]->Count(), 2);
}

// Days from a Wednesday in March on: when each candle begins, and how many days it has.
TEST_F(DataSerieKinds, DaysMakeUpLongerPeriods) {
  const std::unique_ptr<TCustomDataSerie> days = Make(Day, 1, 1);
  for (const int day : {0, 2, 5, 6, 21, 29, 36, 392}) {
    QuoteMarkRec item;
    item.dtDate = kDay + day;
    // One for each day, so that the sum in a candle tells how many days it holds.
    item.nNegocios = 1;
    days->AddQuote(&item, true);
  }
  // Candles of three days count the days that exist, not those of the calendar: 0, 2 and 5, then
  // 6, 21 and 29, then 36 and 392. Weeks, months and years follow the calendar, but each candle
  // bears the date of its first day with data. Weeks without data leave no candle.
  const std::tuple<TDataSerieLevel, int, const char*> cases[] = {{Day, 3, "0:3 6:3 36:2"},
                                                                 {Week, 1, "0:2 5:2 21:1 29:1 36:1 392:1"},
                                                                 {Month, 1, "0:4 21:3 392:1"},
                                                                 {Year, 1, "0:7 392:1"}};
  for (const auto& [level, offset, expected] : cases) {
    const std::unique_ptr<TCustomDataSerie> candles = Make(level, offset, 2, days.get());
    std::string text;
    for (int32_t index = 0; index < candles->Count(); ++index) {
      const TSerieValues candle = candles->GetValues(index);
      text += fmt::format("{}{}:{}", index ? " " : "", Round(candle.dtDate - kDay), candle.nNegocios);
    }
    EXPECT_EQ(text, expected) << candles->ToString();
  }
}

// Prices in cents: how each kind cuts them into bars.
TEST_F(DataSerieKinds, CutAsTheyShould) {
  // One kind with its parameters, the prices fed to it and the bars expected, each written as
  // open, high, low, close and number of trades.
  struct TCase {
    TDataSerieLevel level;
    int offset, factor;
    std::vector<int> prices;  // below 0: a seller started the trade
    const char* strBars;      // open, high, low, close, trades
    int nQtd = 10;
    // Taken off the amount of each price. The sign is already used to mark sellers, so a price
    // below 0 is written this way: 205 less 210 is -5 cents.
    int nLess = 0;  // than those prices
  };
  // Aggressor bars count the net quantity: 10 - 10 + 10 + 10 reaches 20 with the fourth trade.
  // Tick bars move on by one bar for each trade, so the jump to 130 needs three trades to catch
  // up. An offset of 11 gives Renko bricks of 10 cents; the jump from 110 to 145 makes three
  // bricks without trades of their own. To turn, the price must pass the brick before: from 140
  // down to 120. In Lot, a trade of 199 counts as one lot, so two trades fill a bar of 2.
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
       {100, 110, 145, 121, 119, 135},
       "100,110,100,110,2 110,120,110,120,0 120,130,120,130,0 "
       "130,140,130,140,0 130,145,120,120,2 120,135,119,135,2"},
      {Range, 11, 1, {100, 105, 112}, "100,110,100,110,2 110,112,110,112,1"},
      {Kagi, 5, 1, {100, 120, 116, 115, 117}, "100,120,100,120,3 120,120,115,117,2"},
      {PointFigure, 1, 3, {100, 110, 107, 106, 110}, "100,110,100,107,3 106,109,106,106,1 110,110,107,110,1"},
      {Lot, 2, 1, {100, 101, 102, 103, 104}, "100,101,100,101,2 102,103,102,103,2 104,104,104,104,1", 199},
      // Spreads have prices on both sides of 0.
      {Tick, 10, 1, {215, 205, 200}, "5,5,-5,-5,1 -5,-5,-10,-10,2", 10, 210},
      {Renko, 11, 1, {200, 235}, "-10,0,-10,0,1 0,10,0,10,0 10,20,10,20,0 20,25,20,25,1", 10, 210},
      {Kagi, 10, 1, {205, 206}, "-10,-4,-10,-4,2", 10, 210},
      {PointFigure, 10, 3, {205, 206}, "-5,0,-10,-4,2", 10, 210},
  };
  for (const TCase& test : cases) {
    const std::unique_ptr<TCustomDataSerie> trades = Make(Trade, 1, 1);
    uint32_t number = 0;
    for (const int price : test.prices) {
      IntraSignal trade;
      trade.dtDate = kOpening + ++number / 1440.0;
      trade.nTradeNumber = number;
      // The sign tells who started the trade and must not reach the price, hence the amount
      // without it.
      trade.dPrice = (std::abs(price) - test.nLess) / 100.0;
      trade.nQtd = test.nQtd;
      trade.TradeType = price < 0 ? TTradeType::Seller : TTradeType::Buyer;
      trades->AddQuote(&trade, false);
    }
    trades->NotifyNeedRefresh();
    const std::unique_ptr<TCustomDataSerie> bars = Make(test.level, test.offset, test.factor, trades.get());
    std::string text;
    for (int32_t index = 0; index < bars->Count(); ++index) {
      const TSerieValues bar = bars->GetValues(index);
      if (index > 0) text += " ";
      // Rounded to whole cents, so that the expected texts do not hang on the last bits of a
      // double.
      for (const double price : {bar.dOpen, bar.dMax, bar.dMin, bar.dClose})
        text += std::to_string(Round(price * 100)) + ",";
      text += std::to_string(bar.nNegocios);
    }
    EXPECT_EQ(text, test.strBars) << bars->ToString();
  }
}

TEST_F(DataSerieKinds, TakeNoAbsurdPriceForAMove) {
  const std::unique_ptr<TCustomDataSerie> trades = Make(Trade, 1, 1);
  uint32_t number = 0;
  // Next to 1e17 a double cannot hold a step of a cent, so bars built step by step would never
  // arrive. A price of 1e6 can be held, but it is about 100 million cents away from 1.01.
  for (const double price :
       {1.0, std::nan(""), HUGE_VAL, -HUGE_VAL, 1e300, 1e17, 1e17 + 64, 1e17 - 64, 1.01, 1e6, 1.0}) {
    IntraSignal trade;
    trade.dtDate = kOpening + ++number / 1440.0;
    trade.nTradeNumber = number;
    trade.dPrice = price;
    trade.nQtd = 1;
    trades->AddQuote(&trade, false);
  }
  for (const TDataSerieLevel level : {Renko, Range, Kagi, PointFigure}) {
    TCursor cursor;  // told of the end of the series
    const std::unique_ptr<TCustomDataSerie> bars = Make(level, 2, 1, trades.get());
    // The move to 1e6 and back must not be filled up with bricks, which would be some 100 million
    // each way.
    EXPECT_LE(bars->Count(), 3) << bars->ToString();
    // Of the eleven trades four count: those at 1, 1.01, 1e6 and 1 again. The seven others leave
    // no trace in the quantity.
    EXPECT_EQ(QuantityOf(*bars), 4) << bars->ToString();

    // Marks the bars as agreeing with the server. The absurd trade that follows must take the mark
    // away, as the cursor added afterwards is told.
    bars->AddSerieChecksum({}, {});  // it is what the server has
    IntraSignal absurd;
    absurd.dtDate = kOpening + ++number / 1440.0;
    absurd.dPrice = std::nan("");
    trades->AddQuote(&absurd, true);
    bars->AddSGDB(&cursor);
    EXPECT_FALSE(cursor.IsConsistent) << bars->ToString();
  }
}

// Bars of two days: when they begin, in minutes from the opening, and how many trades they have.
TEST_F(DataSerieKinds, KeepToTheirSession) {
  g_bShowIntraAfter = true;
  const std::unique_ptr<TCustomDataSerie> trades = Make(Trade, 1, 1);
  uint32_t number = 0;
  // 9:50; 10:00, 10:04:59, 10:05; 18:10, which is behind the close; 20:05 and 21:30 in the after-market
  for (const int second : {-600, 0, 299, 300, 29'400, 36'300, 41'400, 86'400, 86'700}) {
    IntraSignal trade;
    trade.dtDate = kOpening + second / 86'400.0;
    trade.nTradeNumber = ++number;
    trade.dPrice = 10 + number * 0.01;
    trade.nQtd = 100;
    trade.TradeType = TTradeType::Buyer;
    trades->AddQuote(&trade, false);
  }
  trades->NotifyNeedRefresh();
  struct TCase {
    TDataSerieLevel level;
    int offset;
    const char* strBars;
  };
  // Bars by time take the auction into the first bar of the day and the trade behind the close
  // into the last one: 60 minutes give 5 trades at 0. Bars by trades or quantity keep the auction
  // apart and end with their session, full or not: Qtd of 1,000 closes with four trades of 100.
  // Neither kind joins the after-market or the next day to what came before.
  const TCase cases[] = {
      {Minute, 5, "0:3 5:2 600:2 1440:1 1445:1"},
      {Minute, 60, "0:5 600:2 1440:2"},
      {Second, 30, "0:2 4.5:1 5:2 600:2 1440:1 1445:1"},
      {Trade, 3, "-10:1 0:3 490:1 605:2 1440:2"},
      {Trade, 2, "-10:1 0:2 5:2 605:2 1440:2"},
      {Aggressor, 150, "-10:1 0:2 5:2 605:2 1440:2"},
      {Qtd, 1'000, "-10:1 0:4 605:2 1440:2"},
      {Lot, 3, "-10:1 0:3 490:1 605:2 1440:2"},
      {Tick, 2, "-10:1 0:2 5:2 605:2 1440:2"},
      {Inversion, 1, "-10:1 0:2 5:2 605:2 1440:2"},
  };
  for (const TCase& test : cases) {
    const std::unique_ptr<TCustomDataSerie> bars = Make(test.level, test.offset, 1, trades.get());
    std::string text;
    for (int32_t index = 0; index < bars->Count(); ++index) {
      const TSerieValues bar = bars->GetValues(index);
      // Four digits are enough for 1,445 and for 4.5, and they hide the rounding errors of a date
      // kept as a fraction of a day.
      text += fmt::format("{}{:.4g}:{}", index ? " " : "", (bar.dtDate - kOpening) * 1440, bar.nNegocios);
    }
    EXPECT_EQ(text, test.strBars) << bars->ToString();
  }
}

// Many bricks can have the time of one trade.
TEST_F(DataSerieKinds, BricksAreNumberedThroughTheirSession) {
  const std::unique_ptr<TCustomDataSerie> trades = Make(Trade, 1, 1);
  for (const auto& [day, price] : {std::pair(0, 1.0), {0, 1.03}, {1, 1.05}}) {
    IntraSignal trade;
    trade.dtDate = kOpening + day;
    // The first two trades have the same time, so their numbers must differ, or the second would
    // replace the first.
    trade.nTradeNumber = static_cast<uint32_t>(trades->Count());
    trade.dPrice = price;
    trades->AddQuote(&trade, false);
  }
  const std::unique_ptr<TCustomDataSerie> bricks = Make(Renko, 2, 1, trades.get());
  std::string text;
  for (int32_t index = 0; index < bricks->Count(); ++index) {
    const TQuoteIdentifier id = bricks->GetQuoteID(index);
    text += fmt::format("{}{}:{}", index ? " " : "", Round(id.dtDate - kOpening), id.nQuoteNumber);
  }
  // The rise from 1.00 to 1.03 gives three bricks of a cent, all with the time of one day, and the
  // rise to 1.05 gives two on the next. The number tells bricks of the same time apart, and it
  // begins anew with the day.
  EXPECT_EQ(text, "0:1 0:2 0:3 1:0 1:1");
}

TEST_F(DataSerieKinds, TradesAskForTheDayUpToTheFirstOne) {
  const std::unique_ptr<TCustomDataSerie> trades = Make(Trade, 1, 1);
  // The current time, so that the day asked for is today.
  const TQuoteIdentifier first{GetSynchronizedNow(), 7};
  const auto midnight = TQuoteIdentifier::FromDate(DatePartOf(first.dtDate));
  const auto earlier = TQuoteIdentifier::FromDate(midnight.dtDate - 3);
  trades->CreateSerieValues(first);
  trades->CreateSerieValues(midnight);  // nothing can be missing
  // With a start set, the request goes back to that date instead of the midnight before the first
  // trade.
  trades->SetQuoteStart("", earlier);
  trades->CreateSerieValues(first);
  // Three calls but two requests: a series whose first trade is at midnight already has its whole
  // day.
  ASSERT_EQ(Owner.Requests.size(), 2);
  EXPECT_EQ(Owner.Requests[0].qidBegin, midnight);
  EXPECT_EQ(Owner.Requests[0].qidEnd, first);
  EXPECT_EQ(Owner.Requests[1].qidBegin, earlier);
}

TEST_F(DataSerieKinds, TradesComeInAnyOrder) {
  const std::unique_ptr<TCustomDataSerie> serie = Make(Trade, 1, 1);
  auto& trades = static_cast<TTradeDataSerie&>(*serie);
  const auto trade = [](uint32_t number, int64_t quantity) {
    IntraSignal item;
    item.dtDate = kOpening;
    item.nTradeNumber = number;
    item.nQtd = quantity;
    return TSerieSignal{item};
  };
  const TSerieSignal candle{QuoteRec()};  // no business of this series
  const auto cancel = [](uint32_t number) { return TSerieSignal{TradeCancel{kOpening, number, {}}}; };
  // The state carries over from step to step. A number sent twice keeps the later quantity, as 8
  // does with 9, and late numbers are sorted in. Cancelling 7 a second time does nothing, while 9
  // may come back after it was cancelled. Trade 1 is refused at first but taken at the end, when
  // the series is just as empty: by then it has had trades of today.
  const std::pair<std::vector<TSerieSignal>, const char*> steps[] = {
      {{trade(1, 1)}, ""},  // of the day before, since the market has not opened today
      {{trade(5, 5)}, "5:5"},
      {{candle}, "5:5"},
      {{trade(8, 8), trade(8, 9), trade(6, 6), candle}, "5:5 6:6 8:9"},
      {{trade(7, 7), cancel(7), cancel(7), cancel(5), trade(9, 9)}, "6:6 8:9 9:9"},
      {{cancel(9), trade(9, 1), trade(6, 2)}, "6:2 8:9 9:1"},
      {{cancel(6), cancel(8), cancel(9)}, ""},
      {{trade(1, 1)}, "1:1"},
  };
  for (const auto& [signals, expected] : steps) {
    trades.AddQuotes({trades.DataSerieID(), signals, {}});
    std::string text;
    for (int32_t index = 0; index < trades.Count(); ++index) {
      const TSerieValues values = trades.GetValues(index);
      text += fmt::format("{}{}:{}", index ? " " : "", values.nQuoteNumber, values.nQtd);
    }
    EXPECT_EQ(text, expected);
  }
}

// An answer that begins days after the last known item replaces the older ones.
TEST_F(DataSerieKinds, PriceActionsLeaveNoGap) {
  const std::unique_ptr<TCustomDataSerie> serie = Make(PriceAction, 1, 1);
  // Days 2 and 3 go on from 1 and are added, and an empty answer changes nothing. Day 5 would
  // leave a gap behind 3, so the older ones go. Day 4 then joins on in front of 5.
  const std::pair<std::vector<int>, const char*> answers[] = {
      {{0, 1}, "0 1"}, {{2, 3}, "0 1 2 3"}, {{}, "0 1 2 3"}, {{5}, "5"}, {{4}, "4 5"}};
  for (const auto& [days, expected] : answers) {
    auto items = std::make_shared<TPageDataSerie>(serie->DataSerieID());
    for (const int day : days) {
      PriceActionRec item;
      item.dtDate = kOpening + day;
      items->Add(&item);
    }
    DataSerieRequest request;
    // Each request begins at the last item known, and the answer is measured against this to see
    // whether something lies between.
    request.qidBegin = serie->LastQuoteID();
    serie->AddHistory(std::move(items), request);
    std::string text;
    for (int32_t index = 0; index < serie->Count(); ++index)
      text += fmt::format("{}{}", index ? " " : "", Round(serie->GetValues(index).dtDate - kOpening));
    EXPECT_EQ(text, expected);
    serie->Disconnect();
  }
}

TEST_F(DataSerieKinds, HeatGrowsWithTheQuantity) {
  // Whole multiples of the second argument count: 199 of 100 is still one, 200 is two. From nine
  // on the heat stays at its highest, 255.
  const std::pair<int64_t, int> heats[] = {{0, 0},     {1, 20},    {199, 20},  {200, 40},
                                           {300, 70},  {400, 90},  {500, 120}, {600, 150},
                                           {700, 180}, {899, 210}, {900, 255}, {5'000, 255}};
  for (const auto& [quantity, heat] : heats) EXPECT_EQ(TBookMapDataSerie::HeatLevel(quantity, 100), heat);
  // With nothing to measure by, there must be no division by 0; the heat is the highest.
  EXPECT_EQ(TBookMapDataSerie::HeatLevel(1, 0), 255);
}

// Maps of trades near to now. Their own timers never tick here.
class BookMaps : public DataSerieKinds {
 protected:
  // Timers belong to the home thread, and this one has no work and runs none, so the tests decide
  // when a map moves on. Sleeping is a member and already exists when this body runs; the
  // destructor lets go of it before it ends.
  BookMaps() { platform::SetHomeThread(Sleeping.Id()); }
  ~BookMaps() override { platform::SetHomeThread(0); }

  void Begin(int milliseconds, double price = 20) {
    // Number 10 leaves lower numbers free for trades that come late.
    const IntraSignal first = Trade(milliseconds, 10, price);
    Trades->AddQuote(&first, true);
  }
  IntraSignal Trade(int milliseconds, uint32_t number, double price = 20) const {
    IntraSignal trade;
    // All times count from one Start, taken once for each test, so that trades keep their distance
    // however long the test takes.
    trade.dtDate = AddMillisecondsTo(Start, milliseconds);
    trade.nTradeNumber = number;
    trade.dPrice = price;
    trade.nQtd = 1;
    return trade;
  }
  void Send(std::vector<TSerieSignal> signals) {
    Trades->AddQuotes({Trades->DataSerieID(), std::move(signals), {}});
  }
  static const BMCotacao& Column(TCustomDataSerie& map, int32_t index) {
    // Right for book maps alone, whose items are of this type; the cast does not check it.
    return *static_cast<const BMCotacao*>(map.GetItem(index));
  }
  static std::string Text(TCustomDataSerie& map) {
    std::string text;
    for (int32_t index = 0; index < map.Count(); ++index)
      text += (index ? " " : "") + std::to_string(Column(map, index).nNegocios);
    return text;
  }

  platform::Thread Sleeping{"Sleeping", [] {}};
  TBookSurroundings Surroundings;
  const TDateTime Start = GetSynchronizedNow();
  // The level is written in full because Trade is a method in this class. Serie has to stand
  // before Trades, which points into it.
  const std::unique_ptr<TCustomDataSerie> Serie = Make(TDataSerieLevel::Trade, 1, 1);
  TTradeDataSerie* const Trades = static_cast<TTradeDataSerie*>(Serie.get());
};

TEST_F(BookMaps, ShowEachTradeOnceAsItCame) {
  Begin(0);
  // A column covers 50 milliseconds: 0 is in the first, 160 and 170 in the fourth, 210 in the
  // fifth and 260 in the sixth.
  const std::unique_ptr<TCustomDataSerie> map = Make(BookMap, 4, 1, Trades);
  // Earlier than the first trade shown, and so it does not appear.
  Send({{Trade(-10, 5)}});
  EXPECT_EQ(Text(*map), "1");
  Send({{Trade(160, 20)}});
  Send({{Trade(170, 30)}});
  EXPECT_EQ(Text(*map), "1 0 0 2");
  Send({{Trade(165, 25)}});  // late
  // Sends trade 30 again with a new price. It has been shown already and must not be counted
  // twice.
  Send({{Trade(170, 30, 21)}});
  EXPECT_EQ(Text(*map), "1 0 0 2");
  // Only 40 and 50 appear, each in a new column. Trade 26 is late, and the cancelled trade 10
  // stays in the first column, because the map shows what was seen at the time.
  Send({{Trade(166, 26)}, {Trade(210, 40)}, {Trade(260, 50)}, {TradeCancel{Trade(0, 10).dtDate, 10, {}}}});
  EXPECT_EQ(Text(*map), "1 0 0 2 1 1");
  // The cancelled trade stays and the new one joins it in the same column, which makes two.
  Send({{TradeCancel{Trade(260, 50).dtDate, 50, {}}}, {Trade(261, 60)}});
  EXPECT_EQ(Text(*map), "1 0 0 2 1 2");
  // Nearly 15 minutes later. Filling the time between would take almost 18,000 empty columns, so a
  // single new one follows.
  Send({{Trade(900'000, 70)}});  // nobody looks at a night column by column
  EXPECT_EQ(Text(*map), "1 0 0 2 1 2 1");
}

// A trade that comes so late makes other series begin anew.
TEST_F(BookMaps, KeepWhatWasSeen) {
  Begin(0);
  const std::unique_ptr<TCustomDataSerie> map = Make(BookMap, 4, 1, Trades);
  std::vector<TSerieSignal> signals;
  // Numbers 11 to 20,099 are 20,089 trades, all in the second column.
  for (uint32_t number = 11; number < 20'100; ++number) signals.push_back({Trade(60, number)});
  Send(std::move(signals));
  // Comes before all of those trades, and the map must neither begin anew nor show it.
  Send({{Trade(10, 5)}});
  EXPECT_EQ(Text(*map), "1 20089");
}

TEST_F(BookMaps, BeginBeforeTheFirstTradeThatCameLive) {
  // Made while there are no trades at all, so the first column comes with the live trades and the
  // history is put in front of it.
  const std::unique_ptr<TCustomDataSerie> map = Make(BookMap, 4, 1, Trades);
  Begin(0);
  Send({{Trade(60, 20)}});
  auto history = std::make_shared<TPageDataSerie>(Trades->DataSerieID());
  for (const int time : {-700'000, -180, -130, -120, 0}) {
    // Time 0 has the number of the live trade, which makes it the same trade; it must appear once
    // although it comes both ways.
    const IntraSignal trade = Trade(time, static_cast<uint32_t>(time == 0 ? 10 : 1));
    history->Add(&trade);
  }
  Trades->AddHistory(std::move(history), {.nCandles = 10});
  // The trades at -180, and at -130 and -120, fill two columns, then two empty ones lead up to 0.
  // The trade of more than eleven minutes before lies too far back and is left out.
  EXPECT_EQ(Text(*map), "1 2 0 0 1 1");
  Send({{Trade(70, 30)}});
  EXPECT_EQ(Text(*map), "1 2 0 0 1 2");
}

TEST_F(BookMaps, ShowTheBookOfTheirTime) {
  TCalcAsset& asset = Owner.Asset();
  Begin(0);
  const std::unique_ptr<TCustomDataSerie> serie = Make(BookMap, 4, 1, Trades);
  auto& map = static_cast<TBookMapDataSerie&>(*serie);
  // No book has come yet, so there are no lines, and the edges are set around the trade at 20:
  // four cents up for the map, one cent down for the best buyer.
  EXPECT_EQ(Column(map, 0).arBuyPrice[0], 0);
  EXPECT_DOUBLE_EQ(Column(map, 0).dMax, 20.04);
  EXPECT_DOUBLE_EQ(Column(map, 0).sBuyPrice, 19.99);

  asset.GetQuote().Add(
      TinyBookAggregatedData{.dBuyPrice = 19, .bHasBuy = true, .dSellPrice = 21, .bHasSell = true});
  TPriceUpdateList books;
  // The better buy price is given last, yet the column must have it first: 19 before 18.
  books.push_back(std::make_unique<BookPriceDepthUpdateSignal>(BookPriceDepthUpdateSignal{
      .Action = TActionType::atFullBook, .lstBuy = {{18, 100, 1}, {19, 20, 1}}, .lstSell = {{21, 55, 1}}}));
  asset.PriceBook().AddUpdateList(std::move(books));
  Send({{Trade(100, 20, 21)}});
  ASSERT_EQ(map.Count(), 3);
  // One trade at 100 milliseconds makes two columns. The first of them had no trade, but both show
  // the same open and the same book.
  for (const int32_t index : {1, 2}) {
    const BMCotacao& column = Column(map, index);
    EXPECT_EQ(column.dOpen, 21);
    // The range reaches four cents beyond the best prices on both sides, 21 and 19.
    EXPECT_DOUBLE_EQ(column.dMax, 21.04);
    EXPECT_DOUBLE_EQ(column.dMin, 18.96);
    EXPECT_EQ(column.arBuyPrice[0], 19);
    EXPECT_EQ(column.arBuyPrice[1], 18);
    // These heats fit a measure of 10: 20 is two times that and gives 40, 100 is past nine times
    // and gives 255, and 55 is five times and gives 120. There is no second seller, hence 0.
    EXPECT_EQ(column.arBuyHeat[0], 40);
    EXPECT_EQ(column.arBuyHeat[1], 255);
    EXPECT_EQ(column.arSellHeat[0], 120);
    EXPECT_EQ(column.arSellHeat[1], 0);
  }
}

// Also while nothing is traded, as long as the market is open.
TEST_F(BookMaps, GoOnWithTheClock) {
  const auto setState = [&](TTickerState state) { Owner.Asset().GetQuote().Add(TickState{.State = state}); };
  // A second before Start, which makes room for at least 20 further columns of 50 milliseconds
  // beside the first.
  Begin(-1'000);
  const std::unique_ptr<TCustomDataSerie> serie = Make(BookMap, 4, 1, Trades);
  auto& map = static_cast<TBookMapDataSerie&>(*serie);
  setState(TTickerState::tsClosed);
  // The timer is called by hand, as it does not tick by itself here. While the market is closed it
  // must add nothing.
  map.OnBookMapTimer();
  EXPECT_EQ(map.Count(), 1);
  setState(TTickerState::tsOpened);
  map.OnBookMapTimer();
  EXPECT_GT(map.Count(), 20);
  // A column that the clock has added holds no trade, and so no closing price.
  EXPECT_EQ(Column(map, map.Count() - 1).dClose, 0);

  // Nobody watches for a while.
  const TPriceBook& book = Owner.Asset().PriceBook();
  // Without a watcher the map gives up its subscription to the price book, and it takes it again
  // when a cursor comes.
  map.Release();
  EXPECT_EQ(book.GetSubscriberCount(), 0);
  TCursor cursor;
  map.AddSGDB(&cursor);
  EXPECT_EQ(book.GetSubscriberCount(), 1);
  // The cursor is declared after the series and so ends first; it has to be taken off before.
  map.RemoveSGDB(&cursor);
}

TEST_F(BookMaps, BeginWithTheLastPriceInAQuietMarket) {
  Begin(-3'600'000, 30);
  const std::unique_ptr<TCustomDataSerie> map = Make(BookMap, 4, 1, Trades);
  // An hour would be 72,000 columns. The map goes back 4,800 columns, or four minutes, and has one
  // more for the present.
  EXPECT_EQ(map->Count(), 4'801);
  const BMCotacao& last = Column(*map, 4'800);
  // The trade at 30 lies far outside the map, but its price is carried into the columns, with no
  // trades counted.
  EXPECT_EQ(last.dClose, 30);
  EXPECT_EQ(last.nNegocios, 0);
}

// As long as they are waited for: a correction is no load.
TEST_F(BookMaps, TellHowMuchIsBuilt) {
  Begin(0);
  for (int number = 11; number <= 13; ++number) Send({{Trade(number, static_cast<uint32_t>(number))}});
  double corrected = 20;
  for (const TDataSerieLevel level : {BookMap, Minute}) {
    TCursor cursor;  // told of the end of the series
    // Made without the fixture's Make, which would build the values before the cursor could hear
    // of the progress.
    const auto serie = CreateDataSerieOfKind(Owner, {Owner.Asset().GetAssetID(), level, 4, 1}, Trades);
    serie->AddSGDB(&cursor);
    serie->CreateSerieValues();
    // One step of 5 for each of the four trades, beginning at 0, and then 100 when all is done.
    EXPECT_EQ(cursor.Progress, (std::vector{0, 5, 10, 15, 100})) << serie->ToString();
    cursor.Progress.clear();
    // The price goes up with every kind, to 21 and then 22, so that the second kind gets a real
    // change too.
    Send({{Trade(12, 12, ++corrected)}});
    EXPECT_TRUE(cursor.Progress.empty()) << serie->ToString();
  }
}

TEST_F(DataSerieKinds, AreMadeWithParametersThatCanBe) {
  // Make passes the null on and builds nothing. A level that does not exist gives null as well,
  // while price actions need no base.
  EXPECT_FALSE(Make(Week, 1, 1));
  EXPECT_FALSE(Make(TDataSerieLevel{19}, 1, 1));
  EXPECT_TRUE(Make(PriceAction, 1, 1));
}

}  // namespace
}  // namespace kestro::test
