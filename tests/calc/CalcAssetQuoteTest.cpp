/*
 * Checks what an asset's quote makes of daily quotes, closes, states and offers, and what it hands
 * on. Input goes into m_Quote through Add and AddQuotes, or comes from a daily series through
 * UpdateHistory; output is collected by TMainQuotes, which stands in as the global loader. Much
 * depends on order: closes wait for the first daily quote of a connection, a parked asset is
 * silent, and live values outrank history. GetDailyClose is a second way out, read by asset
 * identifier.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "calc/CalcScene.h"
#include "support/IdleCalcData.h"

namespace kestro {
namespace {

// What reaches the connector thread.
struct TMainQuotes final : test::TIdleDataLoader {
  void Add(TQuoteSignal signal) override {
    // Quotes and closes are kept in order of arrival, so a test can count them and look at the
    // last. Of theoretical prices the latest is enough, offers and ranks are counted, and other
    // signals are dropped.
    if (auto* const quote = std::get_if<FullQuoteAssetSignal>(&signal)) Quotes.push_back(std::move(*quote));
    if (const auto* const close = std::get_if<FullLastCloseAssetSignal>(&signal)) Closes.push_back(*close);
    if (const auto* const price = std::get_if<TheoreticalPrice>(&signal)) Theoretical = *price;
    nTinyBooks += std::holds_alternative<TinyBookAggregatedData>(signal);
    nIVRanks += std::holds_alternative<TIVRankSignal>(signal);
  }

  std::vector<FullQuoteAssetSignal> Quotes;
  std::vector<FullLastCloseAssetSignal> Closes;
  int nTinyBooks = 0, nIVRanks = 0;
  TheoreticalPrice Theoretical;
};

class CalcAssetQuote : public testing::Test {
 protected:
  static constexpr TDateTime kMonday = 45'362;  // 11 March 2024

  // The body runs after the members exist, so the loader it publishes is complete.
  CalcAssetQuote() { g_DataLoader = &m_Main; }

  // Values of a day as the server sends them, at noon.
  static TSerieSignal Day(TDateTime date, double close, double settlement = 0) {
    QuoteUpdateRec quote;
    quote.dtDate = date + 0.5;
    quote.dOpen = quote.dMin = 9;
    quote.dMax = 12;
    quote.dClose = close;
    // 1'000 for 100 pieces makes an average price of 10, whatever close a test chooses.
    quote.sVolume = 1'000;
    quote.nQtd = 100;
    quote.nNegocios = 5;
    quote.sAjuste = settlement;
    quote.TradeType = TTradeType::Buyer;
    return {quote};
  }
  void Add(std::vector<TSerieSignal> signals) {
    m_Quote.AddQuotes({.DataSerieID = {m_Asset.GetAssetID(), TDataSerieLevel::Day, 1, 1},
                       .lstSignals = std::move(signals)});
  }
  static AssetCloseRec Close(TDateTime today, double close) {
    AssetCloseRec record;
    record.dtToday = today;
    // Raw and adjusted close are the same here; tests that need them apart set their own.
    record.dLastDayClose = record.dAdjustedLastDayClose = close;
    record.dAdjustedLastTriClose = 7;
    return record;
  }

  // m_Asset is given parts of the scene, and m_Quote refers into m_Asset, so the order of these
  // members is also the order in which they can be built.
  test::TCalcScene m_Scene;
  TMainQuotes m_Main;
  TCalcAsset m_Asset{{"PETR4", 'B', 0}, m_Scene.Exchanges, m_Scene.Sessions, false};
  TCalcAssetQuote& m_Quote = m_Asset.GetQuote();
};

TEST_F(CalcAssetQuote, ABatchGivesOneQuote) {
  const TDateTime today = CurrentDate();
  // The second quote replaces the first, and the cancellation in the same batch must not bring a
  // signal of its own.
  Add({Day(today, 10), Day(today, 11), {TradeCancel{}}});
  ASSERT_EQ(m_Main.Quotes.size(), 1u);
  const FullQuoteAssetSignal& quote = m_Main.Quotes.back();
  EXPECT_EQ(quote.curClose, 11);
  EXPECT_EQ(quote.curVWAP, 10);
  EXPECT_EQ(quote.LastTradeType, TTradeType::Buyer);
  EXPECT_EQ(quote.dtDate, today + 0.5);
  EXPECT_GT(quote.curVolProjetado, quote.curVol);
}

TEST_F(CalcAssetQuote, ClosesWaitForTheFirstDailyQuoteOfAConnection) {
  // Two rounds, because the waiting has to begin anew with each connection and not just with the
  // first.
  for (const double close : {8.0, 8.5}) {
    const size_t before = m_Main.Closes.size();
    m_Quote.ConnectionChanged();
    m_Quote.Add(Close(kMonday, close));
    EXPECT_EQ(m_Main.Closes.size(), before);
    // The daily quote releases the close that was held back.
    Add({Day(kMonday, 10)});
    ASSERT_EQ(m_Main.Closes.size(), before + 1);
    EXPECT_EQ(m_Main.Closes.back().dLastDayClose, close);
    EXPECT_EQ(m_Main.Closes.back().dLastTrim, 7);
    EXPECT_EQ(m_Main.Closes.back().dtToday, kMonday);
  }
  // Later closes of the same connection pass at once.
  m_Quote.Add(Close(kMonday, 9));
  EXPECT_EQ(m_Main.Closes.back().dLastDayClose, 9);
  // From 9 to 10 is a rise of 1/9, or 11.1 percent.
  EXPECT_NEAR(m_Quote.GetVariation(), 100.0 / 9, 1e-9);
}

TEST_F(CalcAssetQuote, ClosesThatWaitedEndWithTheirConnection) {
  const TDateTime today = DatePartOf(GetSynchronizedNow());
  m_Quote.Add(Close(today - 1, 8));
  // The close above is still waiting for a daily quote. The new connection discards it, so the
  // quote that follows has nothing to release.
  m_Quote.ConnectionChanged();
  Add({Day(today, 10)});
  EXPECT_TRUE(m_Main.Closes.empty());
  EXPECT_FALSE(GetDailyClose(m_Asset.GetAssetID()));
}

TEST_F(CalcAssetQuote, TheCloseIsZeroOnlyForWhatWasNeverTraded) {
  const TDateTime yesterday = DatePartOf(GetSynchronizedNow()) - 1;
  AssetCloseRec closes = Close(yesterday, 0);
  m_Quote.Add(closes);
  // A close of zero is a known value here and differs from an empty result: without a last trade
  // there is no price to wait for.
  EXPECT_EQ(GetDailyClose(m_Asset.GetAssetID()), TDailyClose{});
  closes.dtLastTrade = yesterday + 0.5;  // the first; its price comes with the quote
  m_Quote.Add(closes);
  // Now a trade is known but its price is not, so an answer of zero would be wrong and there is
  // none.
  EXPECT_FALSE(GetDailyClose(m_Asset.GetAssetID()));
}

// What was still on its way when the server was told to stop must not pass for current.
TEST_F(CalcAssetQuote, AParkedAssetHasNothingToTellUntilItIsBack) {
  struct TFeed final : test::TIdleDataFeed {
  } feed;
  g_DataFeeder = &feed;
  const TickState auction{m_Asset.GetAssetID(), TTickerState::tsAuctioned, kMonday};
  // The same signals are sent while the asset is parked and again after its return.
  const TinyBookAggregatedData offer{.dBuyPrice = 10, .nBuyQtd = 100, .bHasBuy = true};
  TheoreticalPrice theoretical;
  theoretical.sTheoreticalPrice = 9;
  AssetCloseRec closes = Close(kMonday, 8);
  closes.dtLastTrade = kMonday + 0.5;
  closes.dAdjustedLastClose = 5;
  Add({Day(kMonday, 10)});
  m_Quote.Add(closes);
  ASSERT_EQ(m_Main.Quotes.back().curAdjustedClose, 5);
  // Parks the asset. The feed above has to be in place for this and for the return.
  ASSERT_TRUE(m_Asset.UnsubscribeDailySerie());
  const size_t before = m_Main.Quotes.size();
  Add({Day(kMonday, 11)});
  m_Quote.Add(auction);
  m_Quote.Add(offer);
  m_Quote.Add(theoretical);
  // While parked, not one of the four signals comes through.
  EXPECT_EQ(m_Main.Quotes.size(), before);
  EXPECT_EQ(m_Main.nTinyBooks, 0);
  EXPECT_EQ(m_Main.Theoretical.sTheoreticalPrice, 0);
  m_Asset.SubscribeDailySerie();
  m_Quote.Add(auction);  // news, though it is the same
  // Had the parked asset remembered this offer as the last one, it would now pass for unchanged
  // and be dropped.
  m_Quote.Add(offer);
  m_Quote.Add(theoretical);
  ASSERT_EQ(m_Main.Quotes.size(), before + 1);
  EXPECT_EQ(m_Main.Quotes.back().AssetState, TTickerState::tsAuctioned);
  EXPECT_EQ(m_Main.Quotes.back().curClose, 0);  // of the day nothing has come yet
  EXPECT_EQ(m_Main.nTinyBooks, 1);
  EXPECT_EQ(m_Main.Theoretical.sTheoreticalPrice, 9);
  Add({Day(kMonday, 12)});
  EXPECT_EQ(m_Main.Quotes.back().curClose, 12);
  // The 5 from before the parking is gone until the server sends closes again.
  EXPECT_EQ(m_Main.Quotes.back().curAdjustedClose, 0);
  // The feed is a local object, so the global must not keep its address.
  g_DataFeeder = nullptr;
}

TEST_F(CalcAssetQuote, TheLastCloseIsThereForHostsWhileItIsCurrent) {
  struct TFeed final : test::TIdleDataFeed {
  } feed;
  g_DataFeeder = &feed;
  const TDateTime today = DatePartOf(GetSynchronizedNow());
  const auto read = [&] { return GetDailyClose(m_Asset.GetAssetID()); };
  Add({Day(today, 10)});
  // A daily quote alone does not tell the close of the day before.
  EXPECT_FALSE(read());
  m_Quote.Add(Close(today, 8));
  EXPECT_EQ(read(), (TDailyClose{8, 8}));
  ASSERT_TRUE(m_Asset.UnsubscribeDailySerie());
  EXPECT_EQ(read(), (TDailyClose{8, 8})) << "until the day ends";
  m_Asset.SubscribeDailySerie();
  Add({Day(today, 10)});
  // The close need not be sent again after the asset has come back.
  EXPECT_EQ(read(), (TDailyClose{8, 8}));
  g_DataFeeder = nullptr;
}

TEST_F(CalcAssetQuote, ANewDayKeepsTheCloseUntilTheServerTellsIt) {
  Add({Day(kMonday, 10, 3)});
  m_Quote.Add(Close(kMonday, 8));
  Add({Day(kMonday + 1, 11, 4)});
  EXPECT_EQ(m_Main.Quotes.back().curClose, 11);
  // The settlement of Monday becomes the previous one when Tuesday begins. The last close stays at
  // 8, although a new day could suggest 10.
  EXPECT_EQ(m_Main.Quotes.back().curAjusteAnterior, 3);
  EXPECT_EQ(m_Quote.Closes().dLastDayClose, 8);

  const size_t quotes = m_Main.Quotes.size();
  Add({Day(kMonday - 3, 5, 2)});  // late news of an old day
  EXPECT_EQ(m_Main.Quotes.size(), quotes);
  // The old day changes just the previous settlement; the current close stays and no quote goes
  // out.
  EXPECT_EQ(m_Quote.Day().curAjusteAnterior, 2);
  EXPECT_EQ(m_Quote.GetClose(), 11);
}

// Its session ends at midnight, which is the date of its market.
TEST_F(CalcAssetQuote, AQuoteOfMidnightIsOfNoDayBefore) {
  m_Scene.Sessions.ParseMarketHoursFile('B', "\r\n01/01/2020,,09:00,24:00,0,18:30,0,1,B,*");
  // Day adds half a day, so the second quote is stamped midnight at the start of Tuesday. It must
  // neither replace the 10 of Monday nor open a new day, which would make 3 the previous
  // settlement.
  Add({Day(kMonday, 10, 3), Day(kMonday + 0.5, 11, 4)});
  EXPECT_EQ(m_Quote.GetClose(), 10);
  EXPECT_EQ(m_Quote.Day().curAjusteAnterior, 0);
}

TEST_F(CalcAssetQuote, AReplayTakesItsOwnCloses) {
  TCalcAsset replay({"PETR4", 'r', 0}, m_Scene.Exchanges, m_Scene.Sessions, false);
  // Each day comes in a call of its own. When the second begins, the 10 of the first becomes the
  // last close without any word from the server.
  for (const TDateTime day : {kMonday, kMonday + 1})
    replay.GetQuote().AddQuotes({.lstSignals = {Day(day, 10 + day - kMonday)}});
  ASSERT_EQ(m_Main.Closes.size(), 1u);
  EXPECT_EQ(m_Main.Closes.back().dLastDayClose, 10);
  EXPECT_EQ(replay.GetQuote().GetClose(), 11);
}

TEST_F(CalcAssetQuote, OnlyChangesAreHandedOn) {
  struct TRanks final : ICalcAssetIVRankNotifiable {
    void CalcIVRankChange(IAssetSender&) override { ++nTold; }
    int nTold = 0;
  } ranks;
  m_Quote.AddIVRankSubscriber(&ranks);
  // The second round repeats the first exactly and must add nothing to the counts.
  for (int i = 0; i < 2; ++i) {
    m_Quote.Add(TinyBookAggregatedData{.dBuyPrice = 10, .nBuyQtd = 100, .bHasBuy = true});
    m_Quote.Add(TickState{.State = TTickerState::tsAuctioned, .dtInicio = kMonday});
    // Handed on rounded to two decimals, as 10.25.
    m_Quote.Add(TheoreticalPrice{.sTheoreticalPrice = 10.254, .nTheoreticalQtd = 5});
    // The same value of two maturities is news twice.
    for (const int month : {1, 2})
      m_Quote.Add(TIVRankSignal{
          .stType = TIVRankSubscribeType::stMaturity, .dtMaturity = kMonday + month, .dValue = 3});
  }
  // A rank that carries a message is an error report and is not passed on.
  m_Quote.Add(TIVRankSignal{.dValue = 0, .strMsg = "no such ticker"});
  EXPECT_EQ(m_Main.nTinyBooks, 1);
  EXPECT_EQ(m_Main.Quotes.size(), 1u);
  EXPECT_EQ(m_Main.Quotes.back().AssetState, TTickerState::tsAuctioned);
  EXPECT_EQ(m_Main.Theoretical.sTheoreticalPrice, 10.25);
  EXPECT_EQ(m_Main.nIVRanks, 2);
  EXPECT_EQ(ranks.nTold, 2);
  // The quote outlives the local subscriber, so it has to let go of it.
  m_Quote.RemoveIVRankSubscriber(&ranks);
  // Prices and quantities are as before; the flag alone makes it a change.
  m_Quote.Add(TinyBookAggregatedData{.dBuyPrice = 10, .nBuyQtd = 100, .bHasBuy = true, .bPriceBook = true});
  EXPECT_EQ(m_Main.nTinyBooks, 2);
}

TEST_F(CalcAssetQuote, ACancelledTradeNoLongerCounts) {
  Add({Day(kMonday, 10)});
  IntraSignal trade{.dtDate = kMonday + 0.45, .nQtd = 10, .sVol = 100, .TradeType = TTradeType::Seller};
  m_Quote.DeleteTrade(trade);
  // Of 1'000 in money, 100 pieces and 5 trades, the cancelled trade takes 100, 10 and 1. No
  // seller's trade had been counted, so that unsigned number has to stay at 0 and not wrap around.
  EXPECT_EQ(m_Quote.Day().curVol, 900);
  EXPECT_EQ(m_Quote.Day().nQtd, 90);
  EXPECT_EQ(m_Quote.Day().nNegocios, 4u);
  EXPECT_EQ(m_Quote.Day().nNegociosSeller, 0u);
  trade.dtDate = kMonday - 0.5;  // of another day
  m_Quote.DeleteTrade(trade);
  EXPECT_EQ(m_Quote.Day().nQtd, 90);
}

// A daily series. Since then there was a split: all values were half of what they are now.
struct TDays final : test::TIdleCalcData {
  // Each close is the date of its day, so a result shows which day it was taken from. Settlements
  // count from 1.
  TDays(TDateTime first, int count) {
    for (int day = 0; day < count; ++day) {
      QuoteMarkRec quote;
      quote.dtDate = first + day;
      quote.dClose = quote.dOpen = quote.dtDate;
      quote.sAjuste = day + 1;
      quote.nNegocios = 1'000'000;
      Days.push_back(quote);
    }
  }
  int32_t DailyCount() const override { return static_cast<int32_t>(Days.size()); }
  TDailyBar GetDailyQuote(int32_t nIndex) const override {
    TDailyBar bar{Days.at(static_cast<size_t>(nIndex)), Days.at(static_cast<size_t>(nIndex))};
    // Doubles the adjusted close and leaves the raw one, so the two can be told apart.
    bar.Quote.dClose *= 2;
    return bar;
  }
  void AddQuoteDaily(const QuoteMarkRec& Quote) override {
    // A quote of the last day replaces it, and another date is appended. The list must not be
    // empty.
    if (Days.back().dtDate == Quote.dtDate) Days.pop_back();
    Days.push_back(Quote);
  }
  TQuoteIdentifier LastTradeID() const override { return Trade; }

  std::vector<QuoteMarkRec> Days;
  TQuoteIdentifier Trade;
};

TEST_F(CalcAssetQuote, AReplayTakesItsClosesFromTheDailySeries) {
  // The replay is gone when this returns; its results remain in m_Main.
  const auto load = [&](TDateTime first, int count, const TQuoteIdentifier& trade) {
    TCalcAsset replay({"PETR4", 'r', 0}, m_Scene.Exchanges, m_Scene.Sessions, false);
    auto days = std::make_unique<TDays>(first, count);
    days->Trade = trade;
    replay.SetData(std::move(days));
    replay.GetQuote().UpdateHistory();
  };
  // With no trade given, the last day counts as finished: its settlement 2 is the previous one and
  // its close the last close.
  load(kMonday, 2, {});
  EXPECT_EQ(m_Main.Quotes.back().curClose, 2 * (kMonday + 1));
  EXPECT_EQ(m_Main.Quotes.back().curAjusteAnterior, 2);
  EXPECT_EQ(m_Main.Closes.back().dLastDayClose, kMonday + 1);
  EXPECT_EQ(m_Main.Closes.back().dAdjustedLastDayClose, 2 * (kMonday + 1));
  // A trade at noon of the second day keeps that day open, so settlement and close come from the
  // day before.
  load(kMonday, 2, {kMonday + 1.5, 7});  // while a session goes on, its close is none yet
  EXPECT_EQ(m_Main.Quotes.back().dtDate, kMonday + 1.5);
  EXPECT_EQ(m_Main.Quotes.back().curAjusteAnterior, 1);
  EXPECT_EQ(m_Main.Closes.back().dLastDayClose, kMonday);

  const TDateTime today = CurrentDate();
  load(today - 800, 800, {});  // up to yesterday
  const FullLastCloseAssetSignal& closes = m_Main.Closes.back();
  // Undoes the doubling, which turns an adjusted close back into its date.
  const auto date = [](double close) { return close / 2; };
  EXPECT_EQ(DayOfWeek(date(closes.dLastWeekClose)), 1);  // a Sunday
  // The close of the last month is that of its final day, so a day later the current month begins.
  EXPECT_EQ(DayOfDate(date(closes.dLastMonthClose) + 1), 1);
  EXPECT_EQ(MonthOfDate(date(closes.dLastMonthClose) + 1), MonthOfDate(today));
  EXPECT_EQ(date(closes.dLastYearClose) + 1, YearStartOfDate(today));
  // Months and years differ in length, so a day of difference is allowed.
  EXPECT_NEAR(date(closes.dLast12MonthsClose), today - 366, 1);
  EXPECT_NEAR(date(closes.dLast6Months), today - 184, 1);
  EXPECT_NEAR(date(closes.dLast3Months), today - 92, 1);
  if (const TDateTime quarter = date(closes.dLastTrim); quarter != today - 1) {  // which today may begin
    // For the quarter the close is taken from the first day of January, April, July or October.
    EXPECT_EQ(DayOfDate(quarter), 1);
    EXPECT_EQ(MonthOfDate(quarter) % 3, 1);
  }
}

TEST_F(CalcAssetQuote, WhatCameLiveCountsMoreThanHistory) {
  // The asset takes over the series, so the reference is good until the next one is set.
  const auto days = [&](TDateTime first, int count) -> TDays& {
    auto data = std::make_unique<TDays>(first, count);
    TDays& result = *data;
    m_Asset.SetData(std::move(data));
    return result;
  };
  days(kMonday - 2, 2);
  m_Quote.UpdateHistory();  // before anything came live
  EXPECT_EQ(m_Quote.GetClose(), kMonday - 1);
  EXPECT_EQ(m_Quote.Day().curAjusteAnterior, 1);

  Add({Day(kMonday, 11)});
  m_Quote.Add(Close(kMonday, 8));
  TDays& data = days(kMonday - 1, 2);
  m_Quote.UpdateHistory();
  // History ends with Monday too, but its close is replaced by the live 11. The day before keeps
  // its own.
  EXPECT_EQ(data.Days.back().dtDate, kMonday);
  EXPECT_EQ(data.Days.back().dClose, 11);
  EXPECT_EQ(data.Days.front().dClose, kMonday - 1);
  days(kMonday, 1);
  m_Quote.UpdateHistory();
  EXPECT_EQ(m_Quote.GetClose(), 11);
  EXPECT_EQ(m_Main.Closes.back().dLastDayClose, 8);  // as the server told it
}

TEST_F(CalcAssetQuote, AnAssetThatTheServerDidNotKnowIsSubscribedAgain) {
  TCalcAsset asset({"VALE3", 'B', 0}, m_Scene.Exchanges, m_Scene.Sessions, false);
  // Returns how often the asset has been subscribed so far.
  const auto describe = [&](bool fromServer, bool invalid) {
    TNewTickerInfo info;
    info.AssetID = asset.GetAssetID();
    info.bFromServer = fromServer;
    info.bIsInvalid = invalid;
    asset.AddDescription(info);
    return m_Scene.Feed.Count("SubscribeDataSerie VALE3_B_0");
  };
  // The one subscription dates from before any description.
  EXPECT_EQ(describe(false, true), 1);
  EXPECT_EQ(describe(true, true), 1);
  // The server first called the ticker invalid and now knows it, so the earlier subscription has
  // to be repeated. Saying so again changes nothing.
  EXPECT_EQ(describe(true, false), 2);
  EXPECT_EQ(describe(true, false), 2);
}

TEST_F(CalcAssetQuote, TheMoreTradesTheFewerDaysOfThem) {
  EXPECT_EQ(m_Asset.GetDaysForTrades(), 360);
  const struct {
    uint32_t trades;
    int days;
  } cases[] = {{0, 360}, {200, 360}, {400'000, 160}, {100'000'000, 1}};
  // 400'000 trades a day for 160 days are 64 million. By that measure 200 a day would allow far
  // more than 360 days and 100 million less than one, so the results stop at 360 and 1. Zero
  // trades must give the upper limit too.
  for (const auto& [trades, expected] : cases) {
    TCalcAsset asset({"PETR4", 'B', 0}, m_Scene.Exchanges, m_Scene.Sessions, false);
    auto data = std::make_unique<TDays>(kMonday, 30);
    // Changes the last 21 of 30 days. The million trades a day before them must not influence the
    // result.
    for (size_t day = 9; day < 30; ++day) data->Days[day].nNegocios = trades;  // of the last month
    asset.SetData(std::move(data));
    EXPECT_EQ(asset.GetDaysForTrades(), expected);
  }
}

}  // namespace
}  // namespace kestro
