/*
 * Checks how a series joins what it has with the histories that a server sends, what it asks for
 * next, and what it keeps on disk. The usual path: items go in with AddQuote, an answer is built
 * as a TPageDataSerie and handed to AddHistory with the request it belongs to, and then the items,
 * or the new entries in Owner.Requests, are compared. Requests pile up there until a test clears
 * them, so clearing has to come before the call that is examined. TradeHistory adds a trade series
 * from which bars are built. Tests that write files create the folder of the asset first.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "assets/DataU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "dataload/SerieResultsU.h"
#include "pages/DataSerieFolderU.h"
#include "platform/Files.h"
#include "series/DataSerieFactoryU.h"
#include "series/DataSerieUtilsU.h"
#include "series/TestSeries.h"
#include "series/VolumeProfileDataSerieU.h"
#include "support/Support.h"
#include "support/UnreadableFile.h"

namespace kestro::test {
namespace {

class SerieHistory : public testing::Test {
 protected:
  // Members are built before this body runs and destroyed after that of the destructor, so the
  // flag is set later than Scene and Owner come to life. What a derived fixture or a test creates
  // lives wholly while it is set.
  SerieHistory() { g_bAllowAssetData = true; }
  ~SerieHistory() override { g_bAllowAssetData = false; }

  // Items of all kinds begin with their key.
  static TSerieItem NewItem(const TCustomDataSerie& serie, const TQuoteIdentifier& id) {
    TSerieItem item = serie.DataSerieID().NewItem();
    // The kind of item is not known here, so the key is copied as bytes: first the date, then the
    // number right behind it. An item whose record began differently would be filled wrongly
    // without any error.
    std::memcpy(item.Data(), &id.dtDate, sizeof id.dtDate);
    std::memcpy(static_cast<char*>(item.Data()) + sizeof id.dtDate, &id.nQuoteNumber, sizeof id.nQuoteNumber);
    return item;
  }

  // Has to stay before Owner, which is built from it.
  TScene Scene;
  TOwner Owner{Scene};
};

TEST_F(SerieHistory, PutsHistoriesInTheirPlace) {
  // In strResult a star marks what came with the answer: stored candles are made with
  // Minute(minute, 1), those of the answer with Minute(minute, 2). So it also shows which of two
  // candles of the same minute has won.
  struct TCase {
    std::vector<int> Stored, Answer;
    int nCandles;  // asked for; without a begin that is all there is
    bool bBegin, bPartial;
    const char* strResult;
  };
  // The sixth and seventh case differ only in nCandles. With 10 asked for, three items are fewer
  // than the limit and the older 1 stays; with 3 the limit is reached and 1 goes. In both, 4 goes
  // because the answer spans 2 to 5 without it, and 9 stays since it is newer than the answer.
  const TCase cases[] = {
      {{}, {1, 2}, 10, false, false, "1* 2*"},
      {{5, 6}, {1, 2, 5}, 10, true, false, "1* 2* 5* 6"},
      {{5, 6, 7, 8}, {3, 4, 5, 6}, 10, true, false, "3* 4* 5* 6* 7 8"},
      {{1, 2, 3}, {3, 4}, 10, true, false, "1 2 3* 4*"},
      {{1, 2, 3}, {5, 6}, 10, true, false, "1 2 3 5* 6*"},
      {{1, 2, 4, 9}, {2, 3, 5}, 10, true, false, "1 2* 3* 5* 9"},  // the last one came while it was loading
      {{1, 2, 4, 9}, {2, 3, 5}, 3, true, false, "2* 3* 5* 9"},     // cut by the server: it has no more
      {{1, 2, 3}, {2, 3}, 10, false, false, "2* 3*"},
      {{1, 2, 3}, {}, 10, false, false, ""},
      {{1, 2, 3}, {}, 10, false, true, "1 2 3"},  // the server did not answer in time
      {{1, 2, 3}, {}, 10, true, false, "1 2 3"},
      {{1, 2, 3, 9}, {2, 3}, 2, true, true, "1 2* 3* 9"},  // the line was lost half-way
      {{1, 2, 3, 9}, {4}, 10, false, true, "1 2 3 4* 9"},
  };
  for (const TCase& test : cases) {
    TRootSerie serie(Owner, TDataSerieLevel::Minute);
    for (const int minute : test.Stored) {
      const QuoteRec candle = Minute(minute, 1);
      serie.AddQuote(&candle, false);
    }
    serie.NotifyNeedRefresh();
    DataSerieRequest request;
    request.nCandles = test.nCandles;
    request.bPartial = test.bPartial;
    if (test.bBegin) request.qidBegin = TQuoteIdentifier::FromDate(kDay);
    auto answer = std::make_shared<TPageDataSerie>(serie.DataSerieID());
    for (const int minute : test.Answer) {
      const QuoteRec candle = Minute(minute, 2);
      answer->Add(&candle);
    }
    serie.AddHistory(std::move(answer), request);
    EXPECT_EQ(Text(serie), test.strResult);
  }
}

// Of minutes 1 to 9 only the last is here, since it came live. Some of the answer is missing.
TEST_F(SerieHistory, AsksAgainForWhatDidNotCome) {
  struct TCase {
    TDataSerieLevel Level;
    bool bBegin;
    std::vector<int> Answer;
    int nNext;  // where the next request begins; 0: everything
  };
  // The next request has to begin where the gap does. Minutes 1 to 3 came in order, so the gap
  // follows 3. Of the trades 5 and 6 came first, so what is missing lies before them, and the
  // request goes back to 1.
  const TCase cases[] = {
      {TDataSerieLevel::Minute, true, {}, 1},    {TDataSerieLevel::Minute, true, {1, 2, 3}, 3},
      {TDataSerieLevel::Minute, false, {}, 0},   {TDataSerieLevel::Minute, false, {1, 2, 3}, 3},
      {TDataSerieLevel::Trade, true, {5, 6}, 1},  // the newest batch comes first
  };
  // Today, because a trade series does not ask for days long past; its begin would be moved and
  // could not be compared.
  const TDateTime today = CurrentDate();
  const auto id = [&](int minute) { return TQuoteIdentifier::FromDate(today + minute / 1440.0); };
  for (const TCase& test : cases) {
    TRootSerie serie(Owner, test.Level);
    const auto item = [&](int minute) { return NewItem(serie, id(minute)); };
    serie.AddQuote(item(9), true);
    DataSerieRequest request{.nCandles = 100'000, .bPartial = true};
    if (test.bBegin) request.qidBegin = id(1);
    auto answer = std::make_shared<TPageDataSerie>(serie.DataSerieID());
    for (const int minute : test.Answer) answer->Add(item(minute).Data());
    serie.AddHistory(std::move(answer), request);

    // What is older has nothing to do with it.
    DataSerieRequest older{.qidEnd = id(0), .nCandles = 10, .qidOriginalEnd = id(0)};
    // A whole but empty answer for the time up to minute 0. If it closed the gap behind it by
    // mistake, the request below would no longer begin at nNext.
    if (test.nNext > 0) serie.AddHistory(std::make_shared<TPageDataSerie>(serie.DataSerieID()), older);

    // Only what CreateSerieValues asks for may be counted below.
    Owner.Requests.clear();
    serie.CreateSerieValues();
    ASSERT_EQ(Owner.Requests.size(), 1);
    EXPECT_EQ(Owner.Requests[0].qidBegin, test.nNext > 0 ? id(test.nNext) : TQuoteIdentifier())
        << Owner.Requests[0].ToString();
  }
}

// The line is lost again and again, and so are parts of answers; programs end and start. Once an answer is
// whole, so is the series.
TEST_F(SerieHistory, HasNoGapInTheEnd) {
  // A fixed seed makes each run go through the same losses, so a failure can be repeated. The
  // numbers are used with % only, as the standard distributions may differ between libraries.
  std::mt19937 random(11);
  const TDateTime today = CurrentDate();
  const TAssetIdentifier& asset = Owner.Asset().GetAssetID();
  platform::CreateFolders(GetSerieFolder(asset));
  for (const TDataSerieLevel level : {TDataSerieLevel::Minute, TDataSerieLevel::Trade}) {
    const bool isTrade = level == TDataSerieLevel::Trade;
    // Trades come from the factory, which also restores what an earlier series has saved; that is
    // what makes a restart possible below. Minutes are created once and live through all rounds.
    const auto start = [&]() -> std::unique_ptr<TCustomDataSerie> {
      if (isTrade) return CreateDataSerieOfKind(Owner, TDataSerieIdentifier::CreateTrade(asset), nullptr);
      return std::make_unique<TRootSerie>(Owner, level);
    };
    std::unique_ptr<TCustomDataSerie> serie = start();
    int last = 1;  // the server has items 1 to this one
    // Items are a second apart, at both levels. A round adds at most 12 of them, in four calls of
    // live with up to 3 each, so 300 rounds fill about an hour of today. Only trades have a number
    // besides their time.
    const auto id = [&](int number) {
      return TQuoteIdentifier{AddMillisecondsTo(today, number * 1'000),
                              isTrade ? static_cast<uint32_t>(number) : 0};
    };
    const auto item = [&](int number) { return NewItem(*serie, id(number)); };
    // The server gets the new items in any case, the series only while it is connected. That is
    // how gaps arise.
    const auto live = [&](bool bConnected) {
      for (int count = static_cast<int>(random() % 4); count > 0; --count) {
        ++last;
        if (bConnected) serie->AddQuote(item(last), true);
      }
    };
    // Plays the server for the newest request and drops the others. Without a request it does
    // nothing, so a round may pass in which nothing was asked for.
    const auto answer = [&](bool bWhole) {
      if (Owner.Requests.empty()) return;
      DataSerieRequest request = std::move(Owner.Requests.back());
      Owner.Requests.clear();
      std::vector<int> numbers;
      for (int number = 1; number <= last; ++number) {
        // An end with date 0 is open.
        if (id(number) >= request.qidBegin && (request.qidEnd.dtDate == 0 || id(number) <= request.qidEnd))
          numbers.push_back(number);
      }
      // Of too many items the newest are sent: with 12 found and 5 asked for, the first 7 are
      // erased.
      const size_t most = std::min<size_t>(numbers.size(), static_cast<size_t>(request.nCandles));
      numbers.erase(numbers.begin(), numbers.end() - static_cast<ptrdiff_t>(most));
      // Must follow the choice of the numbers: these items reach the series before the answer
      // does, and the answer knows nothing of them.
      live(true);  // while it is on its way
      if (!bWhole) {
        // Anything from nothing to the whole answer gets lost. Trades lose their oldest items, as
        // their newest batch comes first; the others lose their newest. If nothing is lost, the
        // answer is still marked as partial.
        const auto lost = static_cast<ptrdiff_t>(random() % (numbers.size() + 1));
        isTrade ? numbers.erase(numbers.begin(), numbers.begin() + lost)
                : numbers.erase(numbers.end() - lost, numbers.end());
      }
      auto items = std::make_shared<TPageDataSerie>(serie->DataSerieID());
      for (const int number : numbers) items->Add(item(number).Data());
      request.bPartial = !bWhole;
      serie->AddHistory(std::move(items), request);
    };
    for (int round = 0; round < 300; ++round) {
      if (isTrade && random() % 4 == 0) {
        // The old series has to be gone before the next one is created, since it writes its files
        // when it ends. Assigning alone would create the new one first, and that would read files
        // that are not up to date.
        serie.reset();
        serie = start();
      }
      // What the server gets between these two calls is missing in the series until an answer
      // brings it.
      serie->Disconnect();
      live(false);
      serie->Connect();
      isTrade ? serie->CreateSerieValues(id(last)) : serie->CreateSerieValues();
      const bool isWhole = random() % 3 == 0;
      answer(isWhole);
      live(true);
      if (isWhole) {
        // The series may begin anywhere but has to run up to the last item without a hole. With
        // last at 20 and five items here, index 0 must be 16 and index 4 must be 20.
        for (int32_t index = 0; index < serie->Count(); ++index) {
          ASSERT_EQ(serie->GetQuoteID(index), id(last + 1 - serie->Count() + index)) << serie->ToString();
        }
      }
      // The answer to this may be cut as well. It must not hide or cause a gap that the next whole
      // answer leaves open.
      if (random() % 3 == 0 && serie->Count() > 0) {  // somebody looks further back
        serie->RequestSerieValues({}, serie->FirstQuoteID().Prior(), 5);
        answer(random() % 2 == 0);
      }
    }
    // A series that was emptied again and again would pass the check for gaps, so it also has to
    // have grown.
    EXPECT_GT(serie->Count(), 100);
  }
}

// A trade that was taken back stays away, and the next run asks only for what it lacks.
TEST_F(SerieHistory, OfTradesOutlivesTheProgram) {
  const TDataSerieIdentifier trades = TDataSerieIdentifier::CreateTrade(Owner.Asset().GetAssetID());
  platform::CreateFolders(GetSerieFolder(trades.AssetID));
  // The day is taken once, when the lambda is made, so the keys stay the same if midnight passes
  // during the test.
  const auto id = [today = CurrentDate()](int number) {
    return TQuoteIdentifier{AddMillisecondsTo(today, number), static_cast<uint32_t>(number)};
  };
  auto serie = CreateDataSerieOfKind(Owner, trades, nullptr);
  const auto load = [&](std::initializer_list<int> numbers) {
    auto answer = std::make_shared<TPageDataSerie>(trades);
    for (const int number : numbers) answer->Add(NewItem(*serie, id(number)).Data());
    serie->AddHistory(std::move(answer), {.qidBegin = id(0)});
  };
  load({1, 2, 3});
  serie->AddQuote(NewItem(*serie, id(4)), true);
  serie->DeleteQuote(id(2), true);
  serie.reset();

  serie = CreateDataSerieOfKind(Owner, trades, nullptr);
  // Trades 1, 3 and 4 come from the disk: the answer, the live one, and without the one that was
  // deleted.
  EXPECT_EQ(serie->Count(), 3);
  serie->CreateSerieValues(id(6));
  ASSERT_EQ(Owner.Requests.size(), 1);
  // The last trade that is here is asked for again, so the request overlaps what was saved by one
  // item.
  EXPECT_EQ(Owner.Requests[0].qidBegin, id(4));
  EXPECT_EQ(Owner.Requests[0].qidEnd, id(6));

  // The program ends while all is being loaded anew: there would be a gap before the only trade.
  load({5, 6});
  // After this only the live trade 9 is left. If it were saved and restored, the next run would
  // begin its request at 9 and never ask for what came before.
  serie->RemoveItems();
  serie->AddQuote(NewItem(*serie, id(9)), true);
  serie.reset();
  serie = CreateDataSerieOfKind(Owner, trades, nullptr);
  EXPECT_EQ(serie->Count(), 0);

  // Of an asset that the user removes nothing more is saved.
  load({1, 2});
  serie->AddQuote(NewItem(*serie, id(3)), true);
  // Trades 1 and 2 are on disk by now, since they are found again below. Trade 3 would be written
  // when the series ends, and Discard prevents that.
  serie->Discard();
  serie.reset();
  EXPECT_EQ(CreateDataSerieOfKind(Owner, trades, nullptr)->Count(), 2);
}

TEST_F(SerieHistory, OfTradesIsKeptAsFarBackAsItIsRead) {
  struct TCase {
    int nNewest, nOldest, nRead;  // sessions ago
    int nKept;                    // the oldest that stays; -1: none does
  };
  // In the first case the reader went back to session 1 only, yet just 6 and 5 are deleted at this
  // start, so 4 is the oldest that stays and five trades are left. In the second, 6 alone is older
  // than what was read.
  const TCase cases[] = {
      {0, 6, 1, 4},     // two at a time
      {0, 6, 5, 5},     // no more than that
      {1, 6, 6, 6},     // all are read
      {3, 6, 6, -1},    // left alone, and read for a few days only
      {3, 12, 10, 10},  // long series are worth keeping
      {9, 15, 15, -1},  // but not for ever
  };
  const TDataSerieIdentifier trades = TDataSerieIdentifier::CreateTrade(Owner.Asset().GetAssetID());
  const std::string folder = GetSerieFolder(trades.AssetID);
  const TDateTime today = CurrentDate();
  // Counts back from the last working day, which is today or the one before it. Without that step
  // day(0) would stay on a holiday, as moving by no days does not leave it.
  const auto day = [&](int sessions) {
    const TDateTime last = Scene.Sessions.IsWorkingDay('B', today, "PETR4")
                               ? today
                               : Scene.Sessions.IncWorkingDays('B', today, -1, "PETR4");
    return Scene.Sessions.IncWorkingDays('B', last, -sessions, "PETR4");
  };
  platform::CreateFolders(folder);
  for (const TCase& test : cases) {
    // The files of the case before would be counted, too.
    for (const std::string& name : platform::FindFiles(folder, "*")) platform::DeleteFile(folder + name);
    for (int sessions = test.nNewest; sessions <= test.nOldest; ++sessions) {
      IntraSignal trade;
      trade.dtDate = day(sessions) + 0.5;
      // One bare trade record for each session, so the number of items below equals the number of
      // files that were kept.
      platform::WriteWholeFile(folder + BuildDataSerieFileName(trades, day(sessions)),
                               {reinterpret_cast<const char*>(&trade), sizeof trade});
    }
    // Has to be there before the series is created, because the files are sorted out at that
    // moment: the count is checked right after it.
    RegWriteString(RegistryPaths().strBaseKey + "DataSeries\\PETR4_B_0_0_1_1_1_0", "EarliestAccessedFileName",
                   BuildDataSerieFileName(trades, day(test.nRead)));
    const auto serie = CreateDataSerieOfKind(Owner, trades, nullptr);
    // Sessions are counted backwards, so the newest has the lower number: 4 - 0 + 1 makes five in
    // the first case.
    const int32_t count = test.nKept < 0 ? 0 : test.nKept - test.nNewest + 1;
    EXPECT_EQ(serie->Count(), count) << test.nNewest;
    EXPECT_EQ(serie->FirstQuoteID().dtDate, count ? day(test.nKept) + 0.5 : 0) << test.nNewest;
  }
}

// Trades are numbered by their second.
class TradeHistory : public SerieHistory {
 protected:
  // Quantity 1 makes the quantity of a bar equal to the number of its trades, as Bar expects.
  // Negative numbers wrap around in the unsigned field.
  static IntraSignal Trade(int number) {
    IntraSignal trade;
    trade.dtDate = kOpening + number / 86'400.0;
    trade.nTradeNumber = static_cast<uint32_t>(number);
    trade.nQtd = 1;
    return trade;
  }
  static QuoteRec Bar(int number, uint32_t count) {
    QuoteRec bar;
    bar.dtDate = kOpening + number / 86'400.0;
    bar.nQuoteNumber = static_cast<uint32_t>(number);
    bar.nQtd = bar.nNegocios = count;
    return bar;
  }
  // Both ends are included. The answer is given a begin, so it does not count as all there is.
  void AddTrades(int first, int last) {
    auto answer = std::make_shared<TPageDataSerie>(Trades.DataSerieID());
    for (; first <= last; ++first) {
      const IntraSignal trade = Trade(first);
      answer->Add(&trade);
    }
    Trades.AddHistory(std::move(answer), {.qidBegin = TQuoteIdentifier::FromDate(kDay)});
  }
  // The first trade of each bar, and how many it has: "1x3 4x1".
  static std::string Bars(TCustomDataSerie& serie) {
    // The cast brings back the sign that was lost in the unsigned field, so the bar of trade -2
    // reads "-2x3" and not "4294967294x3".
    std::string text;
    for (int32_t index = 0; index < serie.Count(); ++index) {
      const TSerieValues bar = serie.GetValues(index);
      text += (index ? " " : "") + std::to_string(static_cast<int32_t>(bar.nQuoteNumber)) + "x" +
              std::to_string(bar.nNegocios);
    }
    return text;
  }

  TRootSerie Trades{Owner, TDataSerieLevel::Trade};
};

TEST_F(TradeHistory, ReachesSeriesThatAreBuiltFromIt) {
  const IntraSignal live = Trade(6);
  Trades.AddQuote(&live, true);
  TCursor cursor;
  TBarSerie built(Owner, Trades), received(Owner, Trades);
  // Both follow the same trades, three to a bar. One builds all its bars from them, the other gets
  // its history from the server and adds only what is newer.
  built.CreateSerieValuesLocally();
  EXPECT_EQ(Bars(built), "6x1");
  built.AddSGDB(&cursor);
  built.AddCandleCloseSGDB(&cursor);

  // The server knew four trades when it sent its bars. The fifth came while they were on their way.
  auto bars = std::make_shared<TPageDataSerie>(received.DataSerieID());
  for (const QuoteRec& bar : {Bar(1, 3), Bar(4, 1)}) bars->Add(&bar);
  const IntraSignal last = Trade(4);
  // The last trade tells how far the bars of the server go. Trade 6 is the only later one here, so
  // the second bar has 4 and 6. Once the history brings trade 5, it has three.
  received.AddHistory(std::move(bars),
                      {.nCandles = 10, .dtLastTrade = last.dtDate, .nLastTrade = last.nTradeNumber});
  EXPECT_EQ(Bars(received), "1x3 4x2");
  AddTrades(1, 5);
  EXPECT_EQ(Bars(built), "1x3 4x3");
  EXPECT_TRUE(cursor.Closed.empty());  // what is older closed long ago
  EXPECT_EQ(Bars(received), "1x3 4x3");

  Owner.Requests.clear();
  // These six would make two more bars in front. The request list must stay empty as well: older
  // trades are no reason to ask the server again.
  AddTrades(-5, 0);
  EXPECT_EQ(Bars(received), "1x3 4x3");  // it has a history of its own
  EXPECT_TRUE(Owner.Requests.empty());

  // Somebody looks further back. Later trades stay.
  const IntraSignal next = Trade(7);
  // The bar of 4 is full with 4, 5 and 6, so this one opens the next. The answer below ends before
  // it and must not remove it.
  Trades.AddQuote(&next, true);
  bars = std::make_shared<TPageDataSerie>(received.DataSerieID());
  for (const QuoteRec& bar : {Bar(-2, 3), Bar(1, 3), Bar(4, 3)}) bars->Add(&bar);
  received.AddHistory(std::move(bars), {.qidBegin = TQuoteIdentifier::FromDate(kDay), .nCandles = 10});
  EXPECT_EQ(Bars(received), "-2x3 1x3 4x3 7x1");

  // All is void: then the server sends everything again, not only what followed a lost connection.
  received.Disconnect();
  received.SetClonedToMain(true);
  // Start 0 with Full declares all items void. The list was found empty above, so the single
  // request below can only stem from what follows that check.
  Trades.NotificaNewData(0, TUpdateType::Full);
  const IntraSignal later = Trade(9);
  Trades.AddQuote(&later, true);
  ASSERT_EQ(Owner.Requests.size(), 1);
  EXPECT_EQ(Owner.Requests[0].qidBegin, TQuoteIdentifier());
}

// Nothing is new then for the series that are built from it.
TEST_F(TradeHistory, ChangesNothingWhereItCannotBeAskedFor) {
  const IntraSignal live = Trade(4), next = Trade(5);
  Trades.AddQuote(&live, true);
  TBarSerie bars(Owner, Trades);
  auto answer = std::make_shared<TPageDataSerie>(bars.DataSerieID());
  for (const QuoteRec& bar : {Bar(1, 3), Bar(4, 1)}) answer->Add(&bar);
  bars.AddHistory(std::move(answer), {.nCandles = 10});
  // From here on a request is noted by the owner but cannot be served.
  Owner.IsServed = false;
  for (const double days : {-1, 1}) {  // from then on; the other request would begin behind its end
    const TDateTime today = CurrentDate();
    Trades.RequestSerieValues(TQuoteIdentifier::FromDate(today + days), TQuoteIdentifier::FromDate(today), 0);
  }
  EXPECT_EQ(Owner.Requests.size(), 1);
  Trades.AddQuote(&next, true);
  // Only trades 4 and 5 are here, so the bar "1x3" is known from the server alone. It would be
  // lost if a failed request made the bars start again from the trades.
  EXPECT_EQ(Bars(bars), "1x3 4x2");
}

// The server does not answer, and the next request cannot be sent. Then it follows its trades all the same.
TEST_F(TradeHistory, IsNotWaitedForWithoutEnd) {
  TBarSerie bars(Owner, Trades);
  bars.CreateSerieValues();
  bars.CreateSerieValuesLocally();
  bars.ResetDataSerieState();
  // It ends a day before it begins, so it is never sent and nothing will answer it. If the series
  // waited for it nevertheless, trade 1 would not become a bar.
  bars.RequestSerieValues(TQuoteIdentifier::FromDate(kDay), TQuoteIdentifier::FromDate(kDay - 1), 0);
  const IntraSignal live = Trade(1);
  Trades.AddQuote(&live, true);
  EXPECT_EQ(Bars(bars), "1x1");
}

TEST_F(SerieHistory, OutlivesItsFiles) {
  const TAssetIdentifier& asset = Owner.Asset().GetAssetID();
  const std::string folder = GetSerieFolder(asset);
  const auto name = [&](int offset) {
    return BuildDataSerieFileName({asset, TDataSerieLevel::Minute, offset, 1}, kDay);
  };
  platform::CreateFolders(folder);
  // 1 and 10 begin alike, so a match that is too loose would delete the file of the other series
  // as well.
  for (const int offset : {1, 10}) platform::WriteWholeFile(folder + name(offset), "old");
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  EXPECT_EQ(platform::FindFiles(folder, "*"), std::vector{name(10)});  // that of another series

  serie.RefreshAfterMarket(true);
  for (int minute = 0; minute < 5'000; ++minute) {
    const QuoteRec candle = Minute(minute, 1);
    serie.AddQuote(&candle, false);
  }
  serie.SaveToFile();
  // From now on minute 10 can be read from the file alone, and the next line takes that away. The
  // series still counts 5'000 items but can no longer look at them all.
  serie.Serie().ReleaseMemory();
  platform::DeleteFile(folder + name(1));
  const QuoteRec late = Minute(10, 2);  // is here already, or so it seems
  EXPECT_EQ(serie.AddQuote(&late, true), -1);
  EXPECT_EQ(serie.Count(), 5'000);
  // The series only asks its owner for a reload and keeps its count. It is ReloadSerie further
  // down that empties it.
  EXPECT_EQ(Owner.Reloads, 1);
  serie.RefreshAfterMarket(false);
  EXPECT_EQ(Owner.Reloads, 2);
  serie.ReloadSerie();
  EXPECT_EQ(serie.Count(), 0);
  EXPECT_EQ(Owner.Rebuilds, 1);
}

// What can't be read counts as none, and comes back with the disk. Whoever follows the series is told.
TEST_F(SerieHistory, GoesOnWhileItsFileCannotBeRead) {
  const std::string folder = GetSerieFolder(Owner.Asset().GetAssetID());
  platform::CreateFolders(folder);
  TCursor cursor;
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  serie.RefreshAfterMarket(true);
  const auto add = [&](int minute) {
    const QuoteRec candle = Minute(minute, 2);
    serie.AddQuote(&candle, true);
  };
  // 366 days back is an earlier year in any case. In minutes that is 366 * 1440 = 527'040, the
  // number in the expected text.
  constexpr int kYearBefore = -366 * 1440;
  for (const int minute : {kYearBefore, 0, 1, 2}) add(minute);
  serie.SaveToFile();
  // Without this the values would still come from memory and the unreadable file would not be
  // noticed.
  serie.Serie().ReleaseMemory(true);
  serie.AddSGDB(&cursor);
  {
    // The file can't be read until the end of this block; what follows it runs with the disk
    // restored. Index 1 is minute 0, the first item of kDay.
    const UnreadableFile file(folder + BuildDataSerieFileName(serie.DataSerieID(), kDay));
    EXPECT_EQ(serie.GetValues(1).dClose, 0);
    serie.RefreshAfterMarket(false);
    EXPECT_EQ(cursor.Changes, std::vector<int32_t>{0});
    EXPECT_EQ(serie.Count(), 0);
  }
  // The count was 0 a moment ago. The new candle must go behind the old ones, not take their place
  // as the beginning of an empty series.
  add(3);
  EXPECT_EQ(Text(serie), "-527040* 0* 1* 2* 3*");
  EXPECT_EQ(Owner.Reloads, 0);
}

TEST_F(SerieHistory, IsOldOnceASessionHasEnded) {
  TOwner replay(Scene, 'r');
  // The replay clock decides what time it is for this series, so no real time has to pass: hour 12
  // adds half a day.
  const auto goTo = [](int day, double hour) {
    SetReplayClock({.dtReplaySignal = kDay + day + hour / 24, .bIsPlaying = false});
  };
  goTo(0, 12);
  TRootSerie serie(replay, TDataSerieLevel::Day);
  const auto update = [&](bool bPartial) {
    serie.AddHistory(std::make_shared<TPageDataSerie>(serie.DataSerieID()), {.bPartial = bPartial});
  };
  // A partial answer does not count as an update, so one is still needed.
  update(true);
  EXPECT_TRUE(serie.NeedDailyUpdate());
  update(false);
  EXPECT_FALSE(serie.NeedDailyUpdate());
  // 18.4 is 18:24 and 18.6 is 18:36. The limit lies between them, and the last update was made at
  // noon, before it.
  goTo(0, 18.4);
  EXPECT_FALSE(serie.NeedDailyUpdate());
  goTo(0, 18.6);  // half an hour later
  EXPECT_TRUE(serie.NeedDailyUpdate());
  update(false);
  goTo(1, 12);
  EXPECT_FALSE(serie.NeedDailyUpdate());
  // The clock is shared by the whole program; left set, it would reach the tests that follow.
  SetReplayClock({});
}

TEST_F(SerieHistory, AsksForWhatItLacks) {
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  // Both numbers are too high and get cut: to 10'000 without a begin, and to 100'000 with one.
  serie.RequestSerieValues({}, {}, 50'000);
  serie.RequestSerieValues(TQuoteIdentifier::FromDate(kDay), {}, 150'000);
  serie.RequestSerieValues(TQuoteIdentifier::FromDate(kDay), TQuoteIdentifier::FromDate(kDay - 1), 0);
  ASSERT_EQ(Owner.Requests.size(), 2);  // the last one ends before it begins
  EXPECT_EQ(Owner.Requests[0].nCandles, 10'000);
  EXPECT_EQ(Owner.Requests[1].nCandles, 100'000);

  TRootSerie trades(Owner, TDataSerieLevel::Trade);
  trades.RequestSerieValues(TQuoteIdentifier::FromDate(1'000), {}, 0);  // nobody needs trades that old
  ASSERT_EQ(Owner.Requests.size(), 3);
  EXPECT_GT(Owner.Requests[2].qidBegin.dtDate, 1'000);
  // 0 leaves the number to the series. For trades it is higher than the limit for candles above.
  EXPECT_EQ(Owner.Requests[2].nCandles, 102'400);
  EXPECT_TRUE(Owner.Requests[2].lstBatches);
}

// What is here ends with minute 6. The asset has been traded for ten days, and was last at minute 9.
TEST_F(SerieHistory, FillsUpAtItsStart) {
  TNewTickerInfo info = Owner.Asset().Info();
  info.dtFirstTrade = kDay - 10;
  Owner.CalcAsset.AddDescription(info);
  const auto id = [](int minute) { return TQuoteIdentifier::FromDate(Minute(minute, 1).dtDate); };
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  // Ends a day before the first trade of the asset, so there can be nothing to load.
  serie.RequestSerieValues({}, TQuoteIdentifier::FromDate(kDay - 11), 0);
  EXPECT_TRUE(Owner.Requests.empty());
  EXPECT_EQ(serie.LoadingProgress(), 100);  // nobody waits for that

  auto answer = std::make_shared<TPageDataSerie>(serie.DataSerieID());
  for (const int minute : {5, 6}) answer->Add(NewItem(serie, id(minute)).Data());
  serie.AddHistory(std::move(answer), {.nCandles = 10});
  serie.SetQuoteStart("test", id(3));
  // The earlier start of the same reader stays in force: the second request below begins at 3 and
  // not at 4.
  serie.SetQuoteStart("test", id(4));
  // Two gaps are left, so two requests follow: one for everything before minute 5, and one from
  // what the reader needs up to minute 9. The second covers minutes 5 and 6 again.
  serie.CreateSerieValues(id(9));
  ASSERT_EQ(Owner.Requests.size(), 2);
  EXPECT_EQ(Owner.Requests[0].qidBegin, TQuoteIdentifier());
  EXPECT_EQ(Owner.Requests[0].qidEnd, id(5).Prior());
  // The 10'000 that are wanted in all, less the two that are here.
  EXPECT_EQ(Owner.Requests[0].nCandles, 9'998);
  EXPECT_EQ(Owner.Requests[1].qidBegin, id(3));  // a reader needs it
  EXPECT_EQ(Owner.Requests[1].qidEnd, id(9));
}

TEST_F(SerieHistory, SaysWhetherThereIsAny) {
  TCursor cursor;
  TRootSerie days(Owner, TDataSerieLevel::Day);
  days.AddSGDB(&cursor);
  // The order matters. After a partial answer without items there may still be some; only a whole
  // one proves that there are none, and then the series is complete though empty. The last request
  // is not sent for that reason.
  for (const bool isPartial : {true, false}) {
    days.AddHistory(std::make_shared<TPageDataSerie>(days.DataSerieID()), {.bPartial = isPartial});
    EXPECT_EQ(days.HasData(), isPartial);
    EXPECT_EQ(cursor.IsConsistent, !isPartial);
  }
  days.RequestSerieValues({}, {}, 0);
  EXPECT_TRUE(Owner.Requests.empty());
}

TEST_F(SerieHistory, ReachesTheConnectorThread) {
  RunOnThread([&] {
    const std::unique_ptr<TAsset> asset = Scene.Make("PETR4", 'B');
    asset->SetData(std::make_unique<TData>(*asset, HomeFolder() + "/"));
    // The window needs its handler before the results exist, and the results need the id of the
    // window. The pointer closes that circle and has to be set before the first message is
    // handled.
    TSerieResults* target = nullptr;
    platform::Window window(
        [&](platform::Message& message) { target->ProcessMessage(message.id, "Test : "); });
    TSerieResults results(window.Id(), [&](const TAssetIdentifier&) { return asset.get(); });
    target = Owner.Results = &results;
    for (const TDataSerieLevel level : {TDataSerieLevel::Minute, TDataSerieLevel::Trade}) {
      const int32_t registration = asset->Data()->Registrate(level, 1, 1, nullptr);
      TRootSerie serie(Owner, level);
      serie.AddQuote(NewItem(serie, {kOpening, 9}), true);
      serie.AddQuotesMainSafe();
      auto answer = std::make_shared<TPageDataSerie>(serie.DataSerieID());
      for (const uint32_t number : {1, 2}) answer->Add(NewItem(serie, {kOpening, number}).Data());
      serie.AddHistory(std::move(answer), {.nCandles = 10});
      // Results travel as messages to this thread, so the count rises some time after AddHistory
      // has returned. Three are the live item 9 and the answer's 1 and 2.
      EXPECT_TRUE(WaitFor([&] { return asset->Data()->GetCount(registration) == 3; })) << serie.ToString();

      // What came while it was loading, after which the server has nothing.
      serie.ResetDataSerieState();
      serie.AddQuote(NewItem(serie, {kOpening, 10}), true);
      // The answer is empty, but item 10 has to be handed over all the same.
      serie.AddHistory(std::make_shared<TPageDataSerie>(serie.DataSerieID()),
                       {.qidBegin = TQuoteIdentifier::FromDate(kDay), .nCandles = 10});
      EXPECT_TRUE(WaitFor([&] { return asset->Data()->GetCount(registration) == 4; })) << serie.ToString();
    }
    // Owner outlives this thread, while the results are local to it and are gone after this block.
    Owner.Results = nullptr;
  });
}

TEST_F(SerieHistory, BeginsAnewBehindAGapThatNoRequestCloses) {
  // Below the limit of 100'000 the answer is known to be whole, so the early item stays: 1 +
  // 99'999. At the limit something may be missing in between, so it goes and the answer alone is
  // left. Both make 100'000.
  for (const int32_t count : {99'999, 100'000}) {
    TRootSerie serie(Owner, TDataSerieLevel::Second);
    serie.AddQuote(NewItem(serie, TQuoteIdentifier::FromDate(kDay)), true);
    auto answer = std::make_shared<TPageDataSerie>(serie.DataSerieID());
    for (int32_t second = 0; second < count; ++second)
      answer->Add(NewItem(serie, TQuoteIdentifier::FromDate(kOpening + second / 86'400.0)).Data());
    // Read before the answer is moved away; the order in which the arguments of the call below are
    // evaluated is not fixed.
    const TQuoteIdentifier begin = answer->FirstQuoteID();
    serie.AddHistory(std::move(answer), {.qidBegin = begin, .nCandles = 100'000});
    EXPECT_EQ(serie.Count(), 100'000);
  }
}

// What else tells that an answer goes up to now.
TEST_F(SerieHistory, KnowsWhereItEnds) {
  struct TCase {
    uint8_t nExchange;
    TDataSerieLevel Level;
    std::vector<TQuoteIdentifier> Stored, Answer;
    int32_t nCount;
  };
  const auto id = [](int second, uint32_t number) {
    return TQuoteIdentifier{kOpening + second / 86'400.0, number};
  };
  // The count shows whether the last stored item is kept behind the answer. For Renko the number
  // decides: the stored 9 with number 3 is the answer's 8 with number 3, so three remain. With
  // number 4 it is the next brick, and there are four.
  const TCase cases[] = {
      {'B', TDataSerieLevel::Minute, {id(1, 0), id(2, 0), id(9, 0)}, {id(1, 0), id(3, 0)}, 3},
      {'r', TDataSerieLevel::Minute, {id(1, 0), id(2, 0), id(9, 0)}, {id(1, 0), id(3, 0)}, 3},
      {'r', TDataSerieLevel::Minute, {id(1, 0), id(9, 0), id(60, 0)}, {id(1, 0), id(3, 0)}, 3},  // gone back
      // Trades have numbers of their own.
      {'B', TDataSerieLevel::Trade, {id(1, 1), id(3, 2), id(9, 3)}, {id(1, 1), id(3, 2), id(8, 4)}, 4},
      // Those at one price need not have any.
      {'B', TDataSerieLevel::PriceAction, {id(1, 0), id(3, 0), id(9, 0)}, {id(1, 0), id(3, 0), id(8, 0)}, 4},
      // The server has rounded the time of the last brick.
      {'B', TDataSerieLevel::Renko, {id(1, 1), id(3, 2), id(9, 3)}, {id(1, 1), id(3, 2), id(8, 3)}, 3},
      {'B', TDataSerieLevel::Renko, {id(1, 1), id(3, 2), id(9, 4)}, {id(1, 1), id(3, 2), id(8, 3)}, 4},
  };
  // Exchange 'r' goes by this clock. The item stored at second 60 lies ahead of it and is dropped,
  // which leaves 1, 3 and 9.
  SetReplayClock({.dtReplaySignal = id(9, 0).dtDate, .bIsPlaying = false});
  for (const TCase& test : cases) {
    TOwner owner(Scene, test.nExchange);
    TRootSerie serie(owner, test.Level);
    for (const TQuoteIdentifier& item : test.Stored) serie.AddQuote(NewItem(serie, item), false);
    auto answer = std::make_shared<TPageDataSerie>(serie.DataSerieID());
    for (const TQuoteIdentifier& item : test.Answer) answer->Add(NewItem(serie, item).Data());
    serie.AddHistory(std::move(answer), {.nCandles = 10});
    EXPECT_EQ(serie.Count(), test.nCount) << serie.ToString();
  }
  SetReplayClock({});
}

// The last week is not over: its days are here, and newer than what the server has sent.
TEST_F(SerieHistory, BuildsTheLastWeekFromItsDays) {
  constexpr TDateTime kMonday = kDay - 1;
  TRootSerie days(Owner, TDataSerieLevel::Day);
  // Each day has quantity 1, so the week that begins at 0 adds up to 3, and the one at 7 to 2.
  for (const int day : {-3, 0, 1, 2, 7, 8}) {
    QuoteMarkRec item;
    item.dtDate = kMonday + day;
    item.nQtd = 1;
    days.AddQuote(&item, true);
  }
  const std::unique_ptr<TCustomDataSerie> weeks =
      CreateDataSerieOfKind(Owner, {Owner.Asset().GetAssetID(), TDataSerieLevel::Week, 1, 2}, &days);
  // Sends whole weeks, with quantity 5 before week 0 and 3 from there on, and returns the
  // quantities of all weeks in a row, one digit for each. The digits tell where a week came from.
  const auto add = [&](std::vector<int> received) {
    auto answer = std::make_shared<TPageDataSerie>(weeks->DataSerieID());
    for (const int week : received) {
      QuoteMarkRec item;
      item.dtDate = kMonday + 7 * week;
      item.nQtd = week < 0 ? 5 : 3;
      answer->Add(&item);
    }
    weeks->AddHistory(std::move(answer), {.qidBegin = TQuoteIdentifier::FromDate(1'000), .nCandles = 10});
    std::string quantities;
    for (int32_t week = 0; week < weeks->Count(); ++week)
      quantities += std::to_string(weeks->GetValues(week).nQtd);
    return quantities;
  };
  // Week -1 keeps the server's 5 although one of its days is here. For week 1 the server says 3,
  // but its two days count and make 2.
  EXPECT_EQ(add({-1, 0, 1}), "532");
  EXPECT_EQ(add({}), "532");
  EXPECT_EQ(add({-3, -2}), "55532");
  QuoteMarkRec day;
  day.dtDate = kMonday + 8;
  day.nQtd = 4;
  // Replaces the day that is already here: 1 + 4 makes 5. When it is deleted below, day 7 is left
  // with 1.
  days.AddQuote(&day, true);
  EXPECT_EQ(add({}), "55535");
  days.DeleteQuote(TQuoteIdentifier::FromDate(day.dtDate), true);
  EXPECT_EQ(add({}), "55531");
}

// The first day that is here begins a week, too.
TEST_F(SerieHistory, BeginsAWeekBehindThoseOfTheServer) {
  TRootSerie days(Owner, TDataSerieLevel::Day);
  const std::unique_ptr<TCustomDataSerie> weeks =
      CreateDataSerieOfKind(Owner, {Owner.Asset().GetAssetID(), TDataSerieLevel::Week, 1, 2}, &days);
  auto answer = std::make_shared<TPageDataSerie>(weeks->DataSerieID());
  QuoteMarkRec item;
  item.dtDate = kDay - 8;  // a Tuesday
  answer->Add(&item);
  weeks->AddHistory(std::move(answer), {.nCandles = 10});
  // Both fall into one week, so a single week is added to that of the server and the count is 2,
  // not 3.
  for (const int day : {-2, -1}) {  // the next Monday
    item.dtDate = kDay + day;
    days.AddQuote(&item, true);
  }
  EXPECT_EQ(weeks->Count(), 2);
}

TEST_F(SerieHistory, ReplacesVolumeProfiles) {
  TVolumeProfileDataSerie serie(Owner, nullptr, TDataSerieLevel::Volume, 1, 2);
  serie.Init();
  int answers = 0;
  // All items share one date, so the price also serves as number to keep their keys apart. Each
  // call reports a last trade one day later than the call before.
  const auto answer = [&](std::vector<double> prices, TDateTime begin) {
    auto items = std::make_shared<TPageDataSerie>(serie.DataSerieID());
    for (const double price : prices) {
      VolumeQuoteRec item;
      item.dtDate = kDay;
      item.nQuoteNumber = static_cast<uint32_t>(price);
      item.dPrice = price;
      items->Add(&item);
    }
    serie.AddHistory(std::move(items), {.qidBegin = TQuoteIdentifier::FromDate(begin),
                                        .nCandles = 10'000,
                                        .dtLastTrade = kDay + ++answers,
                                        .nLastTrade = 7});
    return serie.Count();
  };
  EXPECT_EQ(answer({1, 2, 3}, kDay), 3);
  EXPECT_EQ(answer({5, 6}, 0), 3);  // asked for without days
  // The items are replaced and not merged, or there would still be three. An answer without items
  // leaves the old ones in place.
  EXPECT_EQ(answer({2, 3}, kDay), 2);
  EXPECT_EQ(answer({}, kDay), 2);
  // kDay + 4 belongs to the fourth answer: it counts as the last trade even though it brought no
  // items.
  EXPECT_EQ(serie.LastTrade(), (TQuoteIdentifier{kDay + 4, 7}));  // whoever shows it goes on from there
}

TEST_F(SerieHistory, CorrectsDays) {
  TCursor cursor;
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  for (const int minute : {0, 1, 2, 3, 1440, 1441}) {
    const QuoteRec candle = Minute(minute, 1);
    serie.AddQuote(&candle, true);
  }
  // Added after the candles, so that it hears of the corrections alone.
  serie.AddSGDB(&cursor);
  std::vector<std::shared_ptr<TPageDataSerie>> days;
  std::vector<TQuoteIdentifier> last;
  // The later day comes first. Minutes from 1440 on belong to the day after kDay.
  for (const std::vector<int>& day : {std::vector{1440, 1442}, std::vector{1, 2, 3}}) {
    days.push_back(std::make_shared<TPageDataSerie>(serie.DataSerieID()));
    for (const int minute : day) {
      const QuoteRec candle = Minute(minute, 2);
      days.back()->Add(&candle);
    }
    last.push_back(TQuoteIdentifier::FromDate(DatePartOf(days.back()->FirstQuoteID().dtDate)));
  }
  // A day is replaced as a whole: minutes 0 and 1441 are missing in the corrected days and go,
  // while 1442 is new. Both days together cause one notice, from index 0.
  serie.AddSerieChecksum(days, last);
  EXPECT_EQ(Text(serie), "1* 2* 3* 1440* 1442*");
  EXPECT_EQ(cursor.Changes, (std::vector<int32_t>{0}));
}

}  // namespace
}  // namespace kestro::test
