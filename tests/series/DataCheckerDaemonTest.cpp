/*
 * Drives a checker daemon against fakes that stand in for the data feed and the data manager, and
 * tests the checksum functions beneath it. A test stores a series with or without mistakes, asks
 * for a check, waits for the request to reach the feed, and then plays the server by handing in
 * checksums and days. The daemon answers from a thread of its own, so each step waits for a count
 * before the next one begins. The fakes register themselves in globals, and the counts of requests
 * and corrections add up over a whole test.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "platform/Files.h"
#include "series/DataCheckerDaemonU.h"
#include "series/DataSerieUtilsU.h"
#include "series/SerieChecksumU.h"
#include "support/IdleCalculation.h"
#include "support/IdleDataFeed.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

using testing::ElementsAre;

// A whole number is midnight: adding a day and 0.5 gives noon of that day, and std::trunc leads
// back to the day.
constexpr TDateTime kDay = 45'000;

// Counts what the market-data clients are asked for: "RequestDataSerieChecksum PETR4_B_0".
struct TFeed final : TIdleDataFeed {
  // The daemon is never handed the feed, it finds it through this global. The feed is a member of
  // the fixture and the daemons are locals of the tests, so it is there before them and goes after
  // them.
  TFeed() { g_DataFeeder = this; }
  ~TFeed() { g_DataFeeder = nullptr; }
  TServerExchanges GetExchanges() const override { return {{'B', 2, 0}, {'F', 2, 0}}; }
  void RequestFromLumeran(const TServerRequest& request, TLumeranCall) override {
    // Requests are counted on the daemon's thread while the test reads the counts on its own,
    // hence the lock here and in Count.
    std::lock_guard lock(m_Lock);
    ++m_Requests[std::string(request.strName) + " " + request.AssetID.ToString()];
  }
  // Waits for exactly this count since the start of the test. A request too many makes the wait
  // fail as well, unless the count was seen in passing.
  bool Got(const std::string& what, const TDataSerieIdentifier& serie, int count) const {
    return test::WaitFor([&] { return Count(what, serie) == count; });
  }
  int Count(const std::string& what, const TDataSerieIdentifier& serie) const {
    std::lock_guard lock(m_Lock);
    const auto found = m_Requests.find(what + " " + serie.AssetID.ToString());
    return found == m_Requests.end() ? 0 : found->second;
  }

 private:
  mutable std::mutex m_Lock;
  std::map<std::string, int> m_Requests;
};
const std::string kCheck = "RequestDataSerieChecksum", kFix = "RequestDataSerieChecksumFix",
                  kRebuild = "RequestQuoteSerie";

struct TCorrections final : TIdleDataManager {
  TCorrections() { g_DataManager = this; }
  ~TCorrections() { g_DataManager = nullptr; }
  void ChecksumDataSerieFixSafe(const TDataSerieIdentifier&, ChecksumResult CheckResult) override {
    // The result is stored before the count goes up: a test that has seen the new count through
    // Came may then read Result, which has no lock.
    Result = std::move(CheckResult);
    ++nCount;
  }
  bool Came(int count) {
    return WaitFor([&] { return nCount == count; });
  }
  ChecksumResult Result;
  std::atomic<int> nCount = 0;
};

// 30 items a day. The second day has mistakes, unless it is right: one item lacks, one is wrong, one is too
// much. So does the first item of the first day.
std::unique_ptr<TPageDataSerie> Make(const TDataSerieIdentifier& id, bool right, int days,
                                     const std::string& folder = {}) {
  auto serie = std::make_unique<TPageDataSerie>(id, folder);
  for (int day = 0; day < days; ++day) {
    for (uint32_t number = 0; number < 31; ++number) {
      // Numbers run from 0 to 30, but a right day stops at 29. The second day with mistakes lacks
      // 5 and keeps 30, so it still has 30 items, and its size alone does not give it away.
      if ((day == 1 && number == 5 && !right) || (number == 30 && (right || day != 1))) continue;
      const bool wrong = !right && ((day == 1 && number == 7) || (day == 0 && number == 0));
      TSerieItem item = id.NewItem();
      // Items are a second apart, beginning at noon: number 7 of the second day is at kDay + 1.5
      // and 7 seconds.
      const TDateTime date = kDay + day + 0.5 + number / 86'400.0;
      if (id.IsTradeSerie()) {
        IntraSignal trade{.dtDate = date, .nTradeNumber = number, .dPrice = wrong ? 1.0 : 2.0, .sVol = 100};
        item = TSerieItem(trade);
      } else {
        auto& candle = item.As<QuoteRec>();
        candle.dtDate = date;
        candle.nQuoteNumber = number;
        candle.dClose = wrong ? 1 : 2;
        candle.sVolume = 100;
      }
      serie->Add(item.Data());
    }
  }
  serie->SaveToFile();
  return serie;
}

// As the server counts: all bytes that an item has, since those that do not count are zero here.
std::vector<DataSerieCheckDay> Count(TPageDataSerie& serie) {
  std::vector<DataSerieCheckDay> days;
  for (int32_t index = 0; index < serie.Count(); ++index) {
    // A new entry begins whenever the day changes, so the items must be in order of time. With
    // days of 30 items, each entry ends up with an nSize of 30.
    const TDateTime date = std::trunc(serie.GetQuoteID(index).dtDate);
    if (days.empty() || days.back().dtDate != date) days.push_back({.dtDate = date});
    const auto* const bytes = static_cast<const uint8_t*>(serie.GetItem(index));
    for (size_t at = 0; at < serie.ItemSize(); ++at) days.back().nChecksum += bytes[at];
    ++days.back().nSize;
  }
  return days;
}

class DataChecker : public testing::Test {
 protected:
  static TDataSerieIdentifier Serie(const std::string& ticker, char exchange, bool minutes = false) {
    const TAssetIdentifier asset{ticker, static_cast<uint8_t>(exchange), 0};
    // The folder has to exist before Store lets Make save a file into it.
    platform::CreateFolders(GetSerieFolder(asset));
    return minutes ? TDataSerieIdentifier{asset, TDataSerieLevel::Minute, 1, 1}
                   : TDataSerieIdentifier::CreateTrade(asset);
  }
  static std::unique_ptr<TPageDataSerie> Store(const TDataSerieIdentifier& id, bool right, int days) {
    return Make(id, right, days, GetSerieFolder(id.AssetID));
  }
  static void Answer(TDataCheckerDaemon& checker, const TDataSerieIdentifier& id,
                     std::vector<DataSerieCheckDay> days) {
    checker.AddChecksumResult({.DataSerieID = id, .dtStart = kDay},
                              {.DataSerieID = id, .lstChecksum = std::move(days)}, false);
  }
  // The answer goes to the daemon's thread as a message that owns it, as the signal holds the
  // request and the page. A test must not count on it being handled when this returns, and waits
  // for its effect instead.
  static void Send(TDataCheckerDaemon& checker, std::shared_ptr<TPageDataSerie> answer) {
    DataSerieRequest request{.DataSerieID = answer->DataSerieID()};
    SafePostThreadMessage(checker.ThreadID(), WM_CHECK_ASSET_FIX_RESULT,
                          std::make_unique<DataSerieHistorySignal>(std::move(request), std::move(answer)));
  }
  // One day of what the server has, with an item of the days beside it.
  static void Send(TDataCheckerDaemon& checker, TPageDataSerie& server, int day) {
    auto answer = std::make_unique<TPageDataSerie>(server.DataSerieID());
    // Right days have 30 items each. Of three days, day 1 gives the items 29 to 60, which is the
    // day and a neighbour on either side. Day 0 has nothing before it and gives 0 to 30; day 2 has
    // nothing behind it and gives 59 to 89.
    const int32_t first = std::max(day * 30 - 1, 0);
    answer->AddBatch(server, first, std::min(day * 30 + 31, server.Count()) - first);
    Send(checker, std::move(answer));
  }

  TFeed Feed;
  TCorrections Corrections;
};

TEST_F(DataChecker, CorrectsTheDaysThatDiffer) {
  // What is stored first of a series may be a part of a day, but for trades, or when it is all there is.
  const struct {
    const char* ticker;
    bool minutes;
    int stored;
    std::vector<int> days;
    int add, edit, del;
  } cases[] = {{"A", true, 3, {1}, 1, 1, 1}, {"B", true, 1, {0}, 0, 1, 0}, {"C", false, 3, {0, 1}, 1, 2, 1}};
  // The second day lacks number 5, has a wrong number 7 and a number 30 too much: one to add, edit
  // and delete. For the trades in C, the wrong first item of day 0 comes on top, which makes two
  // edits. In A that day is passed over, and in B it is all there is.
  for (int count = 0; const auto& [ticker, minutes, stored, days, add, edit, del] : cases) {
    SCOPED_TRACE(ticker);
    const TDataSerieIdentifier id = Serie(ticker, 'B', minutes);
    const auto local = Store(id, false, stored), server = Make(id, true, 3);
    TDataCheckerDaemon checker;
    // Asking three times for the same series must lead to a single request. For the trades, the
    // later wait for a count of 2 would fail if the repeats had gone out too.
    for (int request = 0; request < 3; ++request)
      checker.CheckDataSerie({.DataSerieID = id, .dtStart = kDay});
    ASSERT_TRUE(Feed.Got(kCheck, id, 1));
    Answer(checker, id, Count(*server));
    for (int asked = 0; const int day : days) {
      // Days are fetched one after the other: the second request is expected once the first day
      // has been sent.
      ASSERT_TRUE(Feed.Got(kFix, id, ++asked));
      Send(checker, *server, day);
    }
    // One correction comes for the whole series, not one for each day. The count goes on from case
    // to case, as the fixture lives as long as the test.
    ASSERT_TRUE(Corrections.Came(++count));
    EXPECT_EQ(Corrections.Result.nAddQuote, add);
    EXPECT_EQ(Corrections.Result.nEditQuote, edit);
    EXPECT_EQ(Corrections.Result.nDelQuote, del);
    ASSERT_EQ(Corrections.Result.PageSeries.size(), days.size());
    // The answer had 31 or 32 items, so the neighbours of other days must have been cut off.
    EXPECT_EQ(Corrections.Result.PageSeries.back()->Count(), 30);
    if (minutes) continue;

    // Puts the corrected pages in place of the wrong days. The result must equal the server's
    // series item by item, and once saved it must pass a second check.
    local->ReloadFile(Corrections.Result.PageSeries, Corrections.Result.lstDates);
    ASSERT_EQ(local->Count(), server->Count());
    for (int32_t index = 0; index < local->Count(); ++index) {
      EXPECT_EQ(*local->GetItem<IntraSignal>(index), *server->GetItem<IntraSignal>(index));
    }
    local->SaveToFile();
    // The counter is global and has counted other checks, so its value is taken before the check,
    // and one more is expected.
    const int64_t right = DataserieChecksumOK;
    checker.CheckDataSerie({.DataSerieID = id, .dtStart = kDay});
    ASSERT_TRUE(Feed.Got(kCheck, id, 2));
    Answer(checker, id, Count(*server));
    EXPECT_TRUE(WaitFor([&] { return DataserieChecksumOK == right + 1; }));
    // Still the two requests of the first round: a series that is right asks for no days.
    EXPECT_EQ(Feed.Count(kFix, id), 2);
  }
}

// Answers and silence that belong to other work leave what is under way alone, and nothing waits for ever.
TEST_F(DataChecker, GoesOnWhateverBecomesOfASeries) {
  const TDataSerieIdentifier petr = Serie("PETR4", 'B'), vale = Serie("VALE3", 'B'),
                             win = Serie("WINZ24", 'F'), dol = Serie("DOLZ24", 'F');
  for (const TDataSerieIdentifier& id : {petr, win}) Store(id, false, 2);
  const auto serverPetr = Make(petr, true, 2), serverWin = Make(win, true, 2);
  TDataCheckerDaemon checker;
  for (const TDataSerieIdentifier& id : {petr, vale}) checker.CheckDataSerie({.DataSerieID = id});
  ASSERT_TRUE(Feed.Got(kCheck, petr, 1));
  // The check under way is that of PETR4, so an answer for VALE3 must neither end it nor count for
  // VALE3 later.
  Answer(checker, vale, {});  // late
  Answer(checker, petr, Count(*serverPetr));
  ASSERT_TRUE(Feed.Got(kFix, petr, 1));
  EXPECT_EQ(Feed.Count(kCheck, vale), 0);  // the days come first
  // The day does not come; of the next one, only a part of another day.
  SafePostThreadMessage(checker.ThreadID(), WM_CHECK_ASSET_FIX_RESULT,
                        std::unique_ptr<DataSerieHistorySignal>());
  ASSERT_TRUE(Feed.Got(kFix, petr, 2));
  // A day of another series, while PETR4 waits for its second day: it must not be taken for the
  // answer.
  Send(checker, *serverWin, 1);
  auto other = std::make_unique<TPageDataSerie>(petr);
  // Ten items of the first day, though the second was asked for. This ends the wait, but gives
  // nothing to correct, so the count of corrections stays 0 and VALE3 has its turn.
  other->AddBatch(*serverPetr, 0, 10);
  Send(checker, std::move(other));
  ASSERT_TRUE(Feed.Got(kCheck, vale, 1));
  EXPECT_EQ(Corrections.nCount, 0);
  // Stands for a server that never answers the check of VALE3. It ends that wait, so that the next
  // check can go out.
  SafePostThreadMessage(checker.ThreadID(), WM_DATA_SERIE_CHECKSUM_TIMEOUT);

  // Two series with days that differ, one check on its way and one that waits, when a connection is made
  // anew.
  checker.CheckDataSerie({.DataSerieID = petr});
  ASSERT_TRUE(Feed.Got(kCheck, petr, 2));
  // Nothing was corrected on disk, so the same days differ again, and the third request for days
  // is the first of this round.
  Answer(checker, petr, Count(*serverPetr));
  ASSERT_TRUE(Feed.Got(kFix, petr, 3));
  checker.CheckDataSerie({.DataSerieID = win});  // at once, although days are being fetched
  ASSERT_TRUE(Feed.Got(kCheck, win, 1));
  Answer(checker, win, Count(*serverWin));
  checker.CheckDataSerie({.DataSerieID = vale});
  checker.CheckDataSerie({.DataSerieID = dol});
  ASSERT_TRUE(Feed.Got(kCheck, vale, 2));
  // Drops what belongs to exchange B: the days of PETR4 being fetched and the check of VALE3 under
  // way. The two series of exchange F stay, so WINZ24 gets its days and DOLZ24 its check.
  checker.ClearChecksum({{'B', 2, 0}});
  ASSERT_TRUE(Feed.Got(kFix, win, 1));
  ASSERT_TRUE(Feed.Got(kCheck, dol, 1));
  for (int day = 0; day < 2; ++day) {
    ASSERT_TRUE(Feed.Got(kFix, win, day + 1));
    Send(checker, *serverWin, day);
  }
  // One correction in all: PETR4 was given up twice, the first time for want of usable days and
  // then by the clearing.
  EXPECT_TRUE(Corrections.Came(1));
  EXPECT_EQ(Corrections.Result.DataSerieID, win);
}

// Days of which the server has nothing are emptied without asking for them.
TEST_F(DataChecker, DropsWhatTheServerDoesNotKnow) {
  for (const bool knowsLater : {false, true}) {
    const TDataSerieIdentifier id = Serie(knowsLater ? "A" : "B", 'B');
    // Stored as trades, since the first day of a minute series could be passed over as a part. The
    // two rounds use different tickers, which keeps their files and request counts apart.
    const auto local = Store(id, true, 2);
    std::vector<DataSerieCheckDay> server = Count(*local);
    // The server now knows the second day alone, or, after the clearing below, none at all.
    server.erase(server.begin());
    if (!knowsLater) server.clear();
    TDataCheckerDaemon checker;
    checker.CheckDataSerie({.DataSerieID = id, .dtFirstTrade = kDay + 1});
    ASSERT_TRUE(Feed.Got(kCheck, id, 1));
    Answer(checker, id, server);
    // The round without any known day runs first and gives the first correction, with 2 x 30 items
    // deleted. The second round drops one day of 30.
    ASSERT_TRUE(Corrections.Came(knowsLater ? 2 : 1));
    EXPECT_EQ(Corrections.Result.nDelQuote, knowsLater ? 30 : 60);
    for (const auto& day : Corrections.Result.PageSeries) EXPECT_EQ(day->Count(), 0);
    EXPECT_EQ(Feed.Count(kFix, id), 0);
  }
}

TEST_F(DataChecker, AsksForEverythingWhereTooMuchDiffers) {
  // For minutes the border lies between 10 and 11 wrong days of 12, and between 50 and 51 lacking
  // days, as one day is stored in D and E. Trades are fetched day by day even if all 12 are wrong.
  // The 50 lacking days of E all come later than what is stored and count as no mistake.
  const struct {
    const char* ticker;
    bool minutes;
    int days, wrong;
    bool rebuilt;
  } cases[] = {{"A", true, 12, 10, false},
               {"B", true, 12, 11, true},
               {"C", false, 12, 12, false},
               {"D", true, 52, 0, true},  // most days lack
               {"E", true, 51, 0, false}};
  TDataCheckerDaemon checker;
  for (const auto& [ticker, minutes, days, wrong, rebuilt] : cases) {
    SCOPED_TRACE(ticker);
    const TDataSerieIdentifier id = Serie(ticker, 'B', minutes), next = Serie(std::string(ticker) + "2", 'B');
    Store(id, true, wrong > 0 ? days : 1);
    std::vector<DataSerieCheckDay> server = Count(*Make(id, true, days));
    // Goes from the last day back, so that 11 wrong days of 12 are the days 1 to 11. The first
    // one, which might be passed over for minutes, stays right and does not blur the count.
    for (int day = 0; day < wrong; ++day) ++server[static_cast<size_t>(days - 1 - day)].nChecksum;
    checker.CheckDataSerie({.DataSerieID = id});
    checker.CheckDataSerie({.DataSerieID = next});
    ASSERT_TRUE(Feed.Got(kCheck, id, 1));
    const int64_t right = DataserieChecksumOK;
    Answer(checker, id, server);
    if (rebuilt) {
      EXPECT_TRUE(Feed.Got(kRebuild, id, 1));
    } else if (wrong > 0) {
      EXPECT_TRUE(Feed.Got(kFix, id, 1));
    } else {
      EXPECT_TRUE(WaitFor([&] { return DataserieChecksumOK == right + 1; }));
    }
    // A rebuild or a series that is right leaves no days to fetch, so the waiting check must
    // follow. With days still to come, it may have to wait.
    if (rebuilt || wrong == 0) {
      EXPECT_TRUE(Feed.Got(kCheck, next, 1));
    }
    // Ends what the case left behind, days not yet sent or the check of the second series, which
    // would hold up the next case.
    checker.ClearChecksum({});
  }
}

TEST_F(DataChecker, CountsStoredItemsAsTheServerDoes) {
  const TDataSerieIdentifier id = Serie("PETR4", 'B', true);
  const auto local = Store(id, true, 3);
  const auto count = [&](TDateTime start, const TQuoteIdentifier& last, bool isIndex) {
    std::vector<int64_t> sizes;
    for (const DataSerieCheckDay& day : ComputeDataSerieChecksum(id, start, last, isIndex).lstChecksum)
      sizes.push_back(day.nSize);
    return sizes;
  };
  EXPECT_THAT(count(kDay, {}, false), ElementsAre(30, 30, 30));
  // The last item counts too: the end is noon of the third day with number 0, which is that day's
  // first item, hence 30 and 1.
  EXPECT_THAT(count(kDay + 1, {kDay + 2 + 0.5, 0}, false), ElementsAre(30, 1));
  // As a double, 100.0 has two bytes that are not zero, 0x40 and 0x59, together 153. Thirty items
  // make 4,590, which an index must leave out of its sum.
  const uint32_t volume = 30 * (0x59 + 0x40);  // of 100.0
  EXPECT_EQ(ComputeDataSerieChecksum(id, kDay, {}, true).lstChecksum[1].nChecksum,
            Count(*local)[1].nChecksum - volume);
  EXPECT_TRUE(ComputeDataSerieChecksum(id, kDay, {-1, 0}, false).bInvalidDate);

  // The items of a file have to go on from each other, and to be dated.
  const std::string folder = GetSerieFolder(id.AssetID);
  const std::string file = folder + platform::FindFiles(folder, "*").front();
  // Finds the first item of a day: 0, 30 and 60 for the stored days, 0 for a day before them, and
  // 90, one past the last item, for the day behind them.
  for (int day = -1; day <= 3; ++day)
    EXPECT_EQ(TStoredItems(id, file).IndexOf(kDay + day), std::max(30 * day, 0));
  std::string bytes = platform::ReadWholeFile(file);
  const size_t size = id.GetItemSize();
  // Swaps the first two items, so the first day no longer ascends. Its checksum is then 1 instead
  // of the sum of its bytes.
  std::swap_ranges(bytes.begin(), bytes.begin() + size, bytes.begin() + size);
  platform::WriteWholeFile(file, bytes);
  EXPECT_EQ(ComputeDataSerieChecksum(id, kDay, {}, false).lstChecksum[0].nChecksum, 1u);
  const TDateTime none = 1e9;
  // Overwrites the start of item 40, the eleventh of the second day, with a date far out of range.
  // One such item makes the whole result invalid.
  bytes.replace(40 * size, sizeof none, reinterpret_cast<const char*>(&none), sizeof none);
  platform::WriteWholeFile(file, bytes);
  EXPECT_TRUE(ComputeDataSerieChecksum(id, kDay, {}, false).bInvalidDate);
}

TEST(SerieChecksum, FindsTheDaysToFetch) {
  // A checksum of 0 also gives a size of 0, which is how a day that the server has not counted is
  // written in the cases.
  const auto days = [](std::vector<std::pair<int, uint32_t>> list) {  // offset and checksum
    std::vector<DataSerieCheckDay> result;
    for (const auto& [day, sum] : list)
      result.push_back({.dtDate = kDay + day, .nChecksum = sum, .nSize = sum != 0});
    return result;
  };
  using enum TDataSerieLevel;
  const struct {
    TDataSerieLevel level;
    std::vector<std::pair<int, uint32_t>> server, local;
    std::vector<int> fixes;  // negative: the server does not know days so early
  } cases[] = {
      {Trade, {{0, 9}, {1, 9}}, {{0, 9}, {1, 9}}, {}},
      {Trade, {{0, 9}, {1, 9}}, {{0, 8}, {1, 8}}, {0, 1}},
      {Minute, {{0, 9}, {1, 9}}, {{0, 8}, {1, 8}}, {1}},         // the first day is a part
      {Minute, {{0, 9}, {1, 9}, {2, 9}}, {{0, 8}}, {0}},         // unless there is no other
      {Trade, {{0, 9}, {1, 9}, {2, 9}}, {{0, 9}, {2, 9}}, {1}},  // lacks here
      {Trade, {{3, 9}}, {{-4, 9}, {2, 9}, {3, 9}}, {-4, 2}},     // lacks there
      {Trade, {{0, 9}, {1, 9}}, {{0, 9}}, {}},                   // what comes later is no mistake
      {Trade, {{0, 0}, {1, 9}}, {{0, 8}, {1, 9}}, {}},           // not counted yet
      {Trade, {}, {{0, 9}, {1, 9}}, {0, 1}},
      {Minute, {}, {{0, 9}, {1, 9}}, {1}},
      {Minute, {}, {}, {}},
      {Day, {{0, 9}, {400, 9}}, {{30, 9}, {430, 8}}, {430}},  // by the year
  };
  for (size_t index = 0; const auto& [level, server, local, fixes] : cases) {
    SCOPED_TRACE(index++);
    const DataSerieChecksumRequest request{.DataSerieID = {{"PETR4", 'B', 0}, level, 1, 1},
                                           .dtFirstTrade = kDay};
    // CompareChecksums gives the days to fetch in ascending order. In the case by year, the day
    // found is 430, the date of the local candle, although the server's candle of that year is
    // dated 400.
    std::vector<int> found;
    for (const DataSerieCheckDay& day :
         CompareChecksums(request, {.lstChecksum = days(server)}, days(local))) {
      found.push_back(static_cast<int>(day.dtDate - kDay));
      EXPECT_EQ(day.bPriorToFirstTrade, day.dtDate < kDay);
    }
    EXPECT_EQ(found, fixes);
  }
}

}  // namespace
}  // namespace kestro::test
