/*
 * Tests data series that follow one another and tell their readers about changes. A root series
 * takes quotes directly; bars and weeks are built from such a base and keep up with it. Cursors
 * subscribe to changes and, separately, to the close of a candle, which is brought about by a
 * following item or by the clock. A results object passes the items on to the connector thread.
 * The shared fixture switches g_bAllowAssetData on for its lifetime, since a series cannot be
 * constructed without it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "assets/DataU.h"
#include "core/TranslatorU.h"
#include "dataload/SerieResultsU.h"
#include "series/DataSerieFactoryU.h"
#include "series/TestSeries.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

class CustomDataSerie : public testing::Test {
 protected:
  CustomDataSerie() { g_bAllowAssetData = true; }
  ~CustomDataSerie() override { g_bAllowAssetData = false; }

  TScene Scene;
  TOwner Owner{Scene};
};

TEST_F(CustomDataSerie, IsNotMadeForHosts) {
  g_bAllowAssetData = false;
  EXPECT_THROW(TRootSerie(Owner, TDataSerieLevel::Minute), std::logic_error);
}

TEST_F(CustomDataSerie, KnowsTheStepOfItsPrices) {
  const struct {
    std::string strSector;
    double dBookStep, dStep;
  } cases[] = {
      {"", 0.05, 0.05}, {"", 0.001, 0.01}, {TTranslator::Translate("CustomDataSerieU", "Index"), 0.05, 1}};
  // One series serves all three cases, so UpdateAssetInfo has to work the step out afresh. With
  // two display digits a book step of 0.001 becomes 0.01, and the index sector gives 1 in spite of
  // a book step of 0.05.
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  for (const auto& test : cases) {
    TNewTickerInfo info = Owner.CalcAsset.Info();
    info.strSetor = test.strSector;
    info.dPriceBookInc = test.dBookStep;
    info.nTickSizeDenominator = info.nDisplayPriceDigits = 2;
    Owner.CalcAsset.AddDescription(info);
    serie.UpdateAssetInfo();
    EXPECT_EQ(serie.PriceStep(), test.dStep);
  }
}

// Trades come, in order or late, are corrected and taken back. Bars that follow step by step equal those that
// are built from the trades in the end.
TEST_F(CustomDataSerie, BuildsStepByStepWhatItBuildsAtOnce) {
  // The fixed seed repeats the same changes in every run, so a failure can be reproduced.
  std::mt19937 random(7);
  TRootSerie trades(Owner, TDataSerieLevel::Trade);
  // The reference for what the series should hold. A trade's number also sets its time, in seconds
  // after the opening, so the order of the map is the order in time.
  std::map<uint32_t, IntraSignal> model;
  bool isAlone = true;  // else several changes are told together
  const auto add = [&](uint32_t number) {
    IntraSignal trade;
    trade.dtDate = kOpening + number / 86'400.0;
    trade.nTradeNumber = number;
    trade.dPrice = random() % 100;
    trade.nQtd = 1 + random() % 9;
    model[number] = trade;
    trades.AddQuote(&trade, isAlone);
  };
  const auto remove = [&](uint32_t number) {
    if (model.erase(number)) trades.DeleteQuote({kOpening + number / 86'400.0, number}, isAlone);
  };
  add(500);
  TBarSerie bars(Owner, trades);
  bars.CreateSerieValuesLocally();
  const auto check = [&] {
    // Three trades make a bar and the last may be short: 7 trades give (7 + 2) / 3 = 3 bars.
    ASSERT_EQ(bars.Count(), (model.size() + 2) / 3);
    auto trade = model.begin();
    for (int32_t index = 0; index < bars.Count(); ++index) {
      const TSerieValues bar = bars.GetValues(index);
      ASSERT_EQ(bar.dOpen, trade->second.dPrice);
      int64_t quantity = 0;
      double close = 0;
      for (int each = 0; each < 3 && trade != model.end(); ++each, ++trade) {
        quantity += trade->second.nQtd;
        close = trade->second.dPrice;
      }
      ASSERT_EQ(bar.nQtd, quantity);
      ASSERT_EQ(bar.dClose, close);
    }
  };
  for (uint32_t step = 1; step < 400 && !HasFatalFailure(); ++step) {
    // About three steps in four make a single change; the others make three, which are told
    // together by NotifyNeedRefresh.
    isAlone = random() % 4;
    for (int change = isAlone ? 1 : 3; change > 0; --change) {
      // Action 0 deletes, 1 appends after 500, and 2 or 3 write somewhere below 500, which is a
      // late trade or, if the number is taken, a correction.
      const uint32_t number = random() % 500, action = random() % 4;
      action == 0 ? remove(number) : add(action == 1 ? 500 + step : number);
    }
    trades.NotifyNeedRefresh();
    check();
  }
  isAlone = true;
  // Taking the oldest trade shifts the others across the bars, so they have to be regrouped from
  // the start, down to none.
  while (!model.empty() && !HasFatalFailure()) {
    remove(model.begin()->first);
    check();
  }
}

// Only the last two weeks are made again.
TEST_F(CustomDataSerie, MakesWeeksAgain) {
  TRootSerie days(Owner, TDataSerieLevel::Day);
  for (int day = 0; day < 40; ++day) {
    QuoteMarkRec item;
    item.dtDate = kDay + day;
    item.dClose = item.sVolume = day;
    // Four days of seven are filled; days 0 to 39 thus touch six weeks.
    if (day % 7 < 4) days.AddQuote(&item, true);
  }
  const std::unique_ptr<TCustomDataSerie> weeks =
      CreateDataSerieOfKind(Owner, {Owner.Asset().GetAssetID(), TDataSerieLevel::Week, 1, 2}, &days);
  weeks->CreateSerieValues();
  const auto all = [&] {
    std::vector<TSerieValues> values;
    for (int32_t index = 0; index < weeks->Count(); ++index) values.push_back(weeks->GetValues(index));
    return values;
  };
  const std::vector<TSerieValues> before = all();
  ASSERT_EQ(before.size(), 6);
  weeks->RecreateSerie(false);
  EXPECT_EQ(all(), before);
}

// A series that could not follow its base needs it all the same, and follows again once it is loaded.
TEST_F(CustomDataSerie, GoesOnWithoutDerivedSeriesThatFail) {
  TRootSerie trades(Owner, TDataSerieLevel::Trade);
  const auto add = [&](int count) {
    while (count-- > 0) {
      IntraSignal trade;
      trade.dtDate = kOpening;
      trade.nTradeNumber = static_cast<uint32_t>(trades.Count());
      trades.AddQuote(&trade, true);
    }
  };
  add(1);
  TBarSerie failing(Owner, trades), other(Owner, trades);
  for (TBarSerie* const bars : {&failing, &other}) bars->CreateSerieValuesLocally();
  // After 4 trades the other series has 2 bars while the failing one stays at 1, but remains
  // subscribed. RecreateSerie lets it catch up, and with 7 trades it has 3 bars.
  failing.Fails = true;
  add(3);
  EXPECT_EQ(other.Count(), 2);
  EXPECT_EQ(failing.Count(), 1);
  EXPECT_EQ(trades.TotalSubscriberCount(), 2);
  failing.Fails = false;
  failing.RecreateSerie(false);
  add(3);
  EXPECT_EQ(failing.Count(), 3);
}

TEST_F(CustomDataSerie, TellsCursorsThatJoinLeaveAndFail) {
  TCursor failing, leaving, other;
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  other.AssetID.strTicker = "VALE3";
  failing.OnChange = [] { throw std::runtime_error("no"); };
  // Leaves in the middle of being told. The list of subscribers must bear that, and the count must
  // be down to 2 already.
  leaving.OnChange = [&] {
    serie.RemoveSGDB(&leaving);
    EXPECT_EQ(serie.SGDBSubscriberCount(), 2);  // whoever frees unused series looks now
  };
  for (TCursor* const cursor : {&failing, &leaving, &other}) serie.AddSGDB(cursor);
  for (int minute = 0; minute < 3; ++minute) {
    const QuoteRec candle = Minute(minute, 1);
    serie.AddQuote(&candle, true);
  }
  const QuoteRec same = Minute(2, 1);
  EXPECT_EQ(serie.AddQuote(&same, true), -1);  // which is no change
  EXPECT_TRUE(other.IsConsistent);
  // A cursor that throws is still told of later changes, and does not keep the others from theirs.
  EXPECT_EQ(failing.Changes, (std::vector<int32_t>{0, 1, 2}));
  EXPECT_EQ(leaving.Changes, (std::vector<int32_t>{0}));
  EXPECT_EQ(other.Changes, (std::vector<int32_t>{0, -1, -1}));  // its positions are others
  EXPECT_EQ(serie.SGDBSubscriberCount(), 2);
  serie.NotificaProgress(50);
  EXPECT_EQ(other.Progress.back(), 90);  // all is downloaded
}

TEST_F(CustomDataSerie, HidesTheAfterMarket) {
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  ASSERT_TRUE(serie.ExcludeAfter());
  const auto add = [&](int minute) {
    const QuoteRec candle = Minute(minute, 1);
    serie.AddQuote(&candle, true);
  };
  // The opening is at 10:00, so 605 minutes later is 20:05, and 1440 is the opening of the next
  // day.
  for (const int minute : {0, 5, 605, 1440, 1445}) add(minute);  // the third at 20:05
  EXPECT_EQ(Text(serie), "0 5 1440 1445");
  add(3);
  add(610);
  serie.DeleteQuote(TQuoteIdentifier::FromDate(kOpening + 5 / 1440.0), true);
  EXPECT_EQ(Text(serie), "0 3 1440 1445");
  // Hidden candles are kept: 605 and 610, the latter added while hidden, appear once the
  // after-market is shown.
  serie.RefreshAfterMarket(true);
  EXPECT_EQ(Text(serie), "0 3 605 610 1440 1445");
  serie.RefreshAfterMarket(false);
  EXPECT_EQ(Text(serie), "0 3 1440 1445");
}

TEST_F(CustomDataSerie, ClosesCandlesWithTheClock) {
  test::RunOnThread([&] {  // whose timers these are
    TCursor none, one;
    TRootSerie empty(Owner, TDataSerieLevel::Second), serie(Owner, TDataSerieLevel::Second);
    const QuoteRec candle = Minute(0, 1);
    serie.AddQuote(&candle, true);
    empty.AddCandleCloseSGDB(&none);
    serie.AddCandleCloseSGDB(&one);
    EXPECT_TRUE(WaitFor([&] { return !one.Closed.empty(); }));
    EXPECT_EQ(one.Closed, (std::vector<int32_t>{0}));
    EXPECT_TRUE(none.Closed.empty());

    // Neither call may close candle 0 a second time; the next entry in Closed must be 1.
    serie.NotificaProgress(100);  // somebody else shows it, too
    serie.RecomputeIndicators(true);
    const QuoteRec next = Minute(1, 1);
    serie.AddQuote(&next, true);
    EXPECT_TRUE(WaitFor([&] { return one.Closed.size() > 1; }));
    EXPECT_EQ(one.Closed, (std::vector<int32_t>{0, 1}));
  });
}

TEST_F(CustomDataSerie, ClosesCandlesByAClockThatWasSet) {
  const auto setSecond = [](double second) {
    SetServerTimeMarker(
        MakeServerTimeMarker(DateTimeToServerTime(kOpening + second / 86'400), CaptureTimeMarker()));
  };
  test::RunOnThread([&] {
    setSecond(1);
    TCursor cursor;
    TRootSerie serie(Owner, TDataSerieLevel::Minute);
    const QuoteRec candle = Minute(0, 1);
    serie.AddQuote(&candle, true);
    serie.AddCandleCloseSGDB(&cursor);
    // At second 1 there are 59 seconds left to wait. The clock then jumps to 59.9, and
    // ResetCandleCloseTimerInterval has to shorten the wait to about a tenth of a second.
    setSecond(59.9);
    serie.ResetCandleCloseTimerInterval();
    EXPECT_TRUE(WaitFor([&] { return !cursor.Closed.empty(); }));  // within 30 seconds, not 59
  });
  // The clock is global and would otherwise stay shifted for the tests that follow.
  SetServerTimeMarker(UnsyncServerTimeMarker());
}

TEST_F(CustomDataSerie, ClosesCandlesThatAreFollowed) {
  TCursor staying, leaving;
  TRootSerie trades(Owner, TDataSerieLevel::Trade);
  for (TCursor* const cursor : {&staying, &leaving}) {
    trades.AddSGDB(cursor);
    trades.AddCandleCloseSGDB(cursor);
  }
  // Leaving the series also ends the news of closed candles, without a call of its own.
  trades.RemoveSGDB(&leaving);  // and is gone then
  for (uint32_t number = 0; number < 3; ++number) {
    IntraSignal trade;
    trade.dtDate = kOpening;
    trade.nTradeNumber = number;
    trades.AddQuote(&trade, true);
  }
  // A trade closes the one before it, so the last of the three is still open.
  EXPECT_EQ(staying.Closed, (std::vector<int32_t>{0, 1}));
  EXPECT_TRUE(leaving.Closed.empty());
}

TEST_F(CustomDataSerie, ClosesNoCandlesOfItsHistory) {
  TCursor cursor;
  TRootSerie serie(Owner, TDataSerieLevel::Lot);
  ASSERT_TRUE(serie.ExcludeAfter());
  serie.AddSGDB(&cursor);
  serie.AddCandleCloseSGDB(&cursor);
  auto answer = std::make_shared<TPageDataSerie>(serie.DataSerieID());
  for (int minute = 0; minute < 5; ++minute) {
    const QuoteRec candle = Minute(minute, 1);
    answer->Add(&candle);
  }
  serie.AddHistory(std::move(answer), {.nCandles = 10});
  EXPECT_TRUE(cursor.Closed.empty());
  // Five candles of history close nothing, but the first live one closes the last of them, at
  // index 4.
  const QuoteRec next = Minute(5, 1);
  serie.AddQuote(&next, true);
  EXPECT_EQ(cursor.Closed, (std::vector<int32_t>{4}));
}

TEST_F(CustomDataSerie, CorrectsPricesForCorporateEvents) {
  Owner.PriceFactor = 0.5;
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  const QuoteRec candle = Minute(0, 8);
  serie.AddQuote(&candle, true);
  EXPECT_EQ(serie.GetValues(0).dClose, 4);
  // Without adjustment the raw 8 comes back, and an index past the end gives the last item.
  EXPECT_EQ(serie.GetValues(99, false).dClose, 8);
}

// The connector thread gets all items, however far behind it is.
TEST_F(CustomDataSerie, KeepsTheConnectorThreadInStep) {
  RunOnThread([&] {
    const std::unique_ptr<TAsset> asset = Scene.Make("PETR4", 'B');
    asset->SetData(std::make_unique<TData>(*asset, HomeFolder() + "/"));
    TData& data = *asset->Data();
    const int32_t registration = data.Registrate(TDataSerieLevel::Minute, 1, 1, nullptr);
    TSerieResults* target = nullptr;
    platform::Window window(
        [&](platform::Message& message) { target->ProcessMessage(message.id, "Test : "); });
    TSerieResults results(window.Id(), [&](const TAssetIdentifier&) { return asset.get(); });
    target = Owner.Results = &results;

    TRootSerie serie(Owner, TDataSerieLevel::Minute);
    std::mt19937 random(3);
    for (int step = 0; step < 500; ++step) {
      if (step == 20) serie.AddQuotesMainSafe();
      if (step == 100 || step == 497) serie.ResetDataSerieState();  // it is loading, and not shown meanwhile
      if (step == 130 || step == 499) serie.Connect();              // until something comes live
      // About seven steps in eight add a new minute, 300 + step; the rest fall among 0 to 299,
      // late or repeated. A message is dispatched in about one step of ten, so the results pile up
      // on the way.
      const QuoteRec candle = Minute(random() % 8 ? 300 + step : random() % 300, random() % 100);
      serie.AddQuote(&candle, true);
      platform::Message message;
      if (random() % 10 == 0 && platform::PeekMessage(message)) platform::DispatchMessage(message);
    }
    serie.ResetDataSerieState();
    for (const int minute : {900, 901}) {  // the first of them is held back
      const QuoteRec candle = Minute(minute, 1);
      serie.AddQuote(&candle, true);
      serie.Connect();
    }
    // Both the items and the counts have to agree; a count alone could match while values are
    // still on their way.
    EXPECT_TRUE(WaitFor([&] {
      int32_t equal = 0;
      while (equal < serie.Count() && data.GetValues(equal, registration, false) == serie.GetValues(equal))
        ++equal;
      return equal == serie.Count() && equal == data.GetCount(registration);
    }));
    while (serie.Count() > 0) serie.DeleteQuote(serie.LastQuoteID(), true);
    EXPECT_TRUE(WaitFor([&] { return data.GetCount(registration) == 0; }));
    // The results end with this function, before the owner, which must not keep the pointer.
    Owner.Results = nullptr;
  });
}

}  // namespace
}  // namespace kestro::test
