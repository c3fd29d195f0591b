/*
 * Drives price cursors, the settlement data of the indicator manager and Heikin-Ashi candles by
 * feeding items into series and reading back what follows. In each test the body runs through
 * RunOnThread, with a TIndicatorScene declared first, so that the cursors are gone before it
 * finalizes the loader. Data enters through scene.Add, one item at a time, or scene.AddHistory, a
 * whole answer. Notifications are compared as text: an observer writes the index it is told into a
 * log, so "2 0 " means a call from item 2 on, then one from item 0.
 */
#include <gtest/gtest.h>

#include "core/TranslatorU.h"
#include "indicators/CalcScene.h"
#include "indicators/HeikinAshiSGDBU.h"

namespace kestro::test {
namespace {

// Several observers can share one log, which shows the order of calls across them. Log is a
// reference, so the string has to outlive the observer.
struct TObserver final : ICalcSGDBNotifiable {
  explicit TObserver(std::string name, std::string& log) : Name(std::move(name)), Log(log) {}
  void OnNewData(TCustomCalcSGDB&, int32_t nIndex, TUpdateType) override {
    // Written before Action runs, so that an observer that throws still leaves its entry.
    Log += Name + std::to_string(nIndex) + " ";
    if (Action) Action();
  }
  void OnNewProgress(int32_t) override {}
  void OnDataConsistent(TCustomCalcSGDB&, bool) override {}
  void FullProgress() override { ++nFullProgress; }

  int nFullProgress = 0;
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
    // The number decides the order: 1 comes before 5 and 5 before 9, while a and b, both at 5, are
    // told in the order of their adding. d is added at 9 and again at 1, so it is told first.
    cursor.AddNotifiable(&c, 9);
    cursor.AddNotifiable(&a, 5);
    cursor.AddNotifiable(&b, 5);
    cursor.AddNotifiable(&d, 9);
    cursor.AddNotifiable(&d, 1);
    // Takes two observers out while the calls are going on; b and c, which come later, must still
    // be told about the same item.
    a.Action = [&] {
      cursor.RemoveNotifiable(&a);
      cursor.RemoveNotifiable(&d);
    };
    b.Action = [] { throw std::runtime_error("no"); };
    scene.Add(data, kMinutes, kDay + 0.5, 1, 1);
    EXPECT_EQ(log, "d0 a0 b0 c0 ");
    EXPECT_EQ(a.nFullProgress, 0) << "it has left";
    EXPECT_EQ(c.nFullProgress, 1);
    log.clear();
    scene.Add(data, kMinutes, kDay + 0.6, 1, 1);
    // Only c is left: a removed itself and d, and b was dropped because it threw.
    EXPECT_EQ(log, "c1 ");
  });
}

TEST(CalcSGDB, TellsOfClosedCandlesAsLongAsSomebodyWantsThat) {
  struct TCloseObserver final : ICandleCloseNotifiable {
    void OnCandleClose(TCustomCalcSGDB& Sender, int32_t nClosedIndex) override {
      nClosed = nClosedIndex;
      if (nClosedIndex == 2) Sender.RemoveCandleCloseNotifiable(this);
    }
    int32_t nClosed = -1;
  };
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    constexpr TIntervalTicker renko{TDataSerieLevel::Renko, 2, 1};
    auto cursor = std::make_unique<TCustomCalcPriceSGDB>(data, renko);
    TCloseObserver observer;
    cursor->AddCandleCloseNotifiable(&observer);
    // An item closes the one before it. Item 3 closes index 2, where the observer leaves, so the
    // closing of index 3 by item 4 goes unheard.
    for (int item = 0; item < 5; ++item) scene.Add(data, renko, kDay + item * 0.1, 1, 1);
    EXPECT_EQ(observer.nClosed, 2);
    cursor->AddCandleCloseNotifiable(&observer);
    scene.Add(data, renko, kDay + 0.5, 1, 1);
    EXPECT_EQ(observer.nClosed, 4);
    cursor.reset();  // with an observer
    // Would close index 5 if the destroyed cursor still passed it on; nClosed stays at 4.
    scene.Add(data, renko, kDay + 0.6, 1, 1);
    EXPECT_EQ(observer.nClosed, 4);
  });
}

TEST(CalcPriceSGDB, FollowsTheEndOfItsSeries) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCustomCalcPriceSGDB cursor(data, kMinutes);
    // The close is the minute and thus also the index, which makes Values().dClose show where the
    // cursor stands.
    const auto add = [&](int minute) { scene.Add(data, kMinutes, kDay + 0.5 + minute / 1440.0, 1, minute); };
    for (int minute = 0; minute < 100; ++minute) add(minute);
    cursor.SetRange(10);
    EXPECT_EQ(cursor.FirstIndex(), 90);
    cursor.SetFirstIndex(50);
    // Refused, because 91 + 10 goes beyond the 100 items; the cursor stays at 50.
    cursor.SetFirstIndex(91);
    add(100);
    EXPECT_EQ(cursor.FirstIndex(), 50);
    EXPECT_EQ(cursor.Values().dClose, 50);
    // With 101 items the last full window starts at 91. 85 is six short of it and stays put when
    // an item comes. Below, 87 is five short of 92 and is taken along to 103 - 10 = 93.
    cursor.SetFirstIndex(85);
    add(101);
    EXPECT_EQ(cursor.FirstIndex(), 85);
    cursor.SetFirstIndex(87);
    add(102);
    EXPECT_EQ(cursor.FirstIndex(), 93);
    cursor.SetFirstIndex(90);
    cursor.SetRange(8);
    EXPECT_EQ(cursor.FirstIndex(), 95) << "so near to the end";

    cursor.SetBasicItem(12, {.dtDate = 0, .dValue = 3.5}, 7);
    double value = 0;
    EXPECT_TRUE(cursor.GetBasicItem(12, value, 7));
    EXPECT_EQ(value, 3.5);
    EXPECT_FALSE(cursor.GetBasicItem(12, value, 8));
    EXPECT_TRUE(cursor.GetBasicItem(12, value, 0));
    EXPECT_EQ(value, 12);
    cursor.GoToIndex(12);
    // Open 1, close 12, high 13 and low 0, as Candle builds them, average to 6.5.
    EXPECT_EQ(cursor.Mean(), (1 + 12 + 13 + 0) / 4.0);
    int32_t trades = 0;
    // One before the first and one behind the last index. The value held 12 until here, so the
    // zero shows that a failed read clears it.
    for (const int32_t outside : {-1, cursor.Size()}) {
      EXPECT_FALSE(cursor.GetBasicItem(outside, value, 0));
      EXPECT_EQ(value, 0);
      EXPECT_FALSE(cursor.GetNeg(outside, trades));
    }

    // Takes the series away from under a live cursor, which from then on must answer as an empty
    // one.
    scene.Daemon.Loader().RemovePaper(cursor.AssetID());
    EXPECT_EQ(cursor.Size(), 0);
    EXPECT_EQ(cursor.Values().dClose, 0);
    EXPECT_FALSE(cursor.GetValue(value));
  });
}

TEST(CalcPriceSGDB, GoesToTheEndOfASeriesThatIsThere) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCustomCalcPriceSGDB cursor(data, kMinutes);
    std::string log;
    TObserver observer("", log);
    cursor.AddNotifiable(&observer);
    // Nothing is logged for this history, as the cursor still stands on minutes; the single 0
    // comes from the change of interval.
    scene.AddHistory(data, kDays, kDay, 10'050);
    cursor.SetInterval(kDays);
    EXPECT_EQ(log, "0 ");
    TCustomCalcPriceSGDB other(data, kDays);
    for (const TCustomCalcPriceSGDB* const each : {&cursor, &other}) {
      // 10'050 items less the range of 10'000 leave 50 as the start, whether the cursor was
      // switched to the series or built on it.
      EXPECT_EQ(each->FirstIndex(), 50);
      EXPECT_EQ(each->Range(), 10'000);
      EXPECT_EQ(each->Values().dClose, 50);
    }
    scene.Add(data, kMinutes, kDay, 1, 1);  // no more of its business
    EXPECT_EQ(log, "0 ");
  });
}

TEST(CalcPriceSGDB, AsksForTheItemsThatAreNeeded) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCustomCalcPriceSGDB cursor(data, kMinutes);
    std::string log;
    TObserver observer("", log);
    cursor.AddNotifiable(&observer);
    cursor.SetMinCandlesNeeded(20);
    EXPECT_EQ(log, "");
    // Ten items are fewer than the twenty wanted, so this one history leads to two entries in the
    // log.
    scene.AddHistory(data, kMinutes, kDay, 10);
    EXPECT_EQ(log, "0 0 ") << "without a server each request is answered with what there is";
    // Ten items are there, starting at kDay. Needing 10 asks for nothing; needing 11 asks only if
    // the asset traded before kDay, as nothing older can exist otherwise.
    const struct {
      int32_t nNeeded;
      TDateTime dtFirstTrade;
      const char* strLog;
    } cases[] = {{10, 0, ""}, {11, kDay, ""}, {11, kDay - 1, "0 "}};
    for (const auto& [needed, firstTrade, expected] : cases) {
      TNewTickerInfo info = data.Asset().Info();
      info.dtFirstTrade = firstTrade;
      data.Asset().AddDescription(info);
      log.clear();
      cursor.SetMinCandlesNeeded(needed);
      EXPECT_EQ(log, expected) << needed << " " << firstTrade;
    }
    // Tells whether a request was needed. The last case above has left the first trade at kDay -
    // 1, so that day is still to be had.
    const auto ask = [](TCustomCalcPriceSGDB& reader, TDateTime begin) {
      return reader.RequestSerieValues(TQuoteIdentifier::FromDate(begin), {}, "", 0);
    };
    EXPECT_FALSE(ask(cursor, kDay)) << "which is there";
    EXPECT_TRUE(ask(cursor, kDay - 1));
    TCustomCalcPriceSGDB trades(data, {TDataSerieLevel::Trade, 1, 1});
    EXPECT_FALSE(ask(trades, 0)) << "without a begin";
  });
}

TEST(CalcPriceSGDB, KnowsHowLongItsItemsTook) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    TCustomCalcPriceSGDB cursor(data, kMinutes);
    constexpr double kSecond = 1 / 86'400.0;
    for (const double date : {kDay + 0.5, kDay + 0.5 + 40 * kSecond, kDay + 1.5})
      scene.Add(data, kMinutes, date, 1, 1);
    cursor.PriorAll();
    EXPECT_EQ(cursor.Duration(), 40);
    EXPECT_FALSE(cursor.DateChanged());
    // The next item is a day away, so the time is counted up to the end of the session instead.
    cursor.Next();
    const TDateTime close = cursor.MarketSession().dtEndAfter;
    EXPECT_EQ(cursor.Duration(), WholeSecondsBetween(cursor.Date(), close)) << "no longer than the session";
    // The last item has no successor to limit it, and close + 1 is the same session end one day
    // later.
    cursor.Next();
    EXPECT_EQ(cursor.Duration(), WholeSecondsBetween(cursor.Date(), close + 1));
    EXPECT_TRUE(cursor.DateChanged());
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
    // The minute item lies on day 1, between the two days of the index, and takes the earlier
    // close: 20 / 4 = 5, 20 - 4 = 16, 20 + 4 = 24, 20 * 4 = 80.
    scene.Add(index, kDays, kDay, 4, 4);
    scene.Add(index, kDays, kDay + 2, 8, 8);
    for (const auto& [type, price] : cases) {
      const TCustomCalcPriceSGDB cursor(data, kMinutes, TAssetIndexer{{"DOLPT", 'B', 0}, type, 1, 1});
      // Has the same time in each round and replaces itself, so index 0 stays the right one to
      // read.
      scene.Add(data, kMinutes, kDay + 1.5, 20, 20);
      EXPECT_EQ(cursor.GetValues(0).dClose, price);
    }

    TCustomCalcPriceSGDB cursor(data, kMinutes, TAssetIndexer{{"DOLPT", 'B', 0}, cases[0].Type, 1, 1});
    for (const double day : {2.4, 2.5, 3.5}) scene.Add(data, kMinutes, kDay + day, 20, 20);
    std::string log;
    TObserver observer("", log);
    cursor.AddNotifiable(&observer);
    // Items 0 to 3 now lie on days 1.5, 2.4, 2.5 and 3.5. The new close for day 3 turns item 3
    // into 20 / 10 = 2, and the call starts at item 2.
    scene.Add(index, kDays, kDay + 3, 10, 10);  // from the last item before that day on
    EXPECT_EQ(cursor.GetValues(3).dClose, 2);
    // Replaces the first day of the index, before which there are no items, so the call starts at
    // 0.
    scene.Add(index, kDays, kDay, 2, 2);
    EXPECT_EQ(log, "2 0 ");
    // The items of 2.4 and 2.5 lose their index of day 2; item 0 is the last one before that day.
    scene.Serie(index, kDays).DeleteQuote(TQuoteIdentifier::FromDate(kDay + 2), true);
    EXPECT_EQ(log, "2 0 0 ") << "the days from there on have another index";
    TCustomCalcPriceSGDB empty(scene.Data("VALE3"), kMinutes, cursor.AssetIndexer());
    empty.AddNotifiable(&observer, 1);
    cursor.RemoveNotifiable(&observer);
    scene.Add(index, kDays, kDay, 3, 3);
    EXPECT_EQ(log, "2 0 0 ") << "its history is still to come";
    EXPECT_EQ(cursor.GetName(), " dolarizado");
    const uint64_t hash = cursor.GetUniqueHash();
    cursor.SetIndex({{"VALE3", 'B', 0}});
    EXPECT_EQ(cursor.GetName(), "/");
    EXPECT_EQ(cursor.GetUniqueHash(), hash);  // whoever knows it by that finds it again
  });
}

TEST(CalcPriceSGDB, TakesTheInflationSinceOutOfPrices) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData &data = scene.Data("PETR4"), &index = scene.Data("IPCA11");
    TNewTickerInfo info = index.Asset().Info();
    info.strSegmento = TTranslator::Translate("CustomPriceSGDBU", "Inflation");
    index.Asset().AddDescription(info);
    // The closes act as percentages, 2 as 1.02 and 10 as 1.1. The expected price is 100 * 1.02 *
    // 1.122 = 114.444, compared with a tolerance because of rounding.
    scene.Add(index, kDays, kDay, 0, 2);
    scene.Add(index, kDays, kDay + 2, 0, 10);
    const TCustomCalcPriceSGDB cursor(
        data, kMinutes, TAssetIndexer{{"IPCA11", 'B', 0}, TIndexingType::itMultiplication, 1, 1});
    scene.Add(data, kMinutes, kDay + 1.5, 100, 100);
    EXPECT_NEAR(cursor.GetValues(0).dClose, 100 * 1.02 * (1.02 * 1.1), 1e-9);
    EXPECT_EQ(cursor.GetName(), "/IPCA11");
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
    // One request is open and two are taken back. The surplus must not be carried as a debt, or
    // the single request below would have no effect.
    for (int request = 0; request < 2; ++request) future.UnRequestAdjustmentData();
    EXPECT_EQ(future.AdjustmentData(), nullptr);
    future.RequestAdjustmentData();
    EXPECT_NE(future.AdjustmentData(), nullptr);
  });
}

TEST(HeikinAshi, LoadsAsItsPricesDo) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    const auto candles =
        scene.Indicators(data).RequestIndicatorDataSerie(-1, kMinutes, IndicatorType::itHeikinAshi, {}, {});
    // The cursor stands on the candles and these on the minute series; progress set at the bottom
    // has to come through both.
    const TCustomCalcHeikinAshiSGDB prices(std::dynamic_pointer_cast<THeikinAshiCalcSGDB>(candles));
    TCustomDataSerie& serie = scene.Serie(data, kMinutes);
    for (const int32_t progress : {0, 50, 100}) {
      serie.SetDownloadProgress(progress);
      serie.NotificaProgress(progress);
      EXPECT_EQ(prices.LoadingProgress(), progress);
    }
  });
}

TEST(HeikinAshi, FollowsItemsThatAreTakenOff) {
  RunOnThread([] {
    TIndicatorScene scene;
    TCalcData& data = scene.Data("PETR4");
    const auto candles =
        scene.Indicators(data).RequestIndicatorDataSerie(-1, kMinutes, IndicatorType::itHeikinAshi, {}, {});
    for (int minute = 0; minute < 9; ++minute)
      scene.Add(data, kMinutes, kDay + 0.5 + minute / 1440.0, minute, 2 * minute);
    // A Heikin-Ashi open is the average of the open and close before it, so taking off item 4
    // changes the candles behind it too.
    scene.Serie(data, kMinutes).DeleteQuote(TQuoteIdentifier::FromDate(kDay + 0.5 + 4 / 1440.0), true);
    EXPECT_EQ(candles->ValidSize(), 8);
    const auto other = scene.Indicators(data).RequestIndicatorDataSerie(
        -1, kMinutes, IndicatorType::itHeikinAshi, {{.Name = "Other"}}, {});
    for (int32_t index = 0; index < 8; ++index) {
      for (size_t line = 0; line < 4; ++line) {
        // These start out different, so a pair of reads that fills neither would fail the
        // comparison.
        double value = 0, expected = 1;
        candles->GetBasicItem(index, value, line);
        other->GetBasicItem(index, expected, line);
        EXPECT_EQ(value, expected) << line << " at " << index;
      }
    }
  });
}

}  // namespace
}  // namespace kestro::test
