#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <random>
#include <thread>

#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "pages/PageDataSerieU.h"
#include "platform/Files.h"
#include "support/Support.h"

namespace kestro {
namespace {

constexpr TDateTime kMonday = 45'362;  // 11 March 2024
constexpr double kMillisecond = 1 / 86'400'000.0;

const TAssetIdentifier kAsset = {"PETR4", 'B', 0};
const TDataSerieIdentifier kTrades = TDataSerieIdentifier::CreateTrade(kAsset);
const TDataSerieIdentifier kMinutes = {kAsset, TDataSerieLevel::Minute, 5, 1};

using Trades = std::vector<IntraSignal>;

IntraSignal Trade(TDateTime date, uint32_t number, double price = 1) {
  IntraSignal trade;
  trade.dtDate = date;
  trade.nTradeNumber = number;
  trade.dPrice = price;
  return trade;
}

// One trade each millisecond of the day.
Trades TradesOf(TDateTime day, uint32_t first, uint32_t count, double price = 1) {
  Trades trades;
  for (uint32_t i = first; i < first + count; ++i)
    trades.push_back(Trade(day + (i + 0.25) * kMillisecond, i, price));
  return trades;
}

void AddAll(TPageDataSerie& store, const Trades& trades) {
  for (const IntraSignal& trade : trades) ASSERT_GE(store.Add(&trade), 0);
}

Trades ContentOf(TPageDataSerie& store) {
  Trades trades;
  for (int i = 0; i < store.Count(); ++i) {
    const auto* trade = store.GetItem<IntraSignal>(i);
    if (!trade) {
      ADD_FAILURE() << "no item " << i << " of " << store.Count();
      break;
    }
    trades.push_back(*trade);
  }
  return trades;
}

Trades operator+(Trades a, const Trades& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

std::string NewFolder() {
  static int count = 0;
  const std::string folder = test::HomeFolder() + "/series" + std::to_string(++count) + "/";
  platform::CreateFolders(folder);
  return folder;
}

std::vector<std::string> FilesIn(const std::string& folder) { return platform::FindFiles(folder, "*"); }

class PageDataSerieModelTest : public testing::TestWithParam<bool> {};

TEST_P(PageDataSerieModelTest, HoldsWhatAVectorHolds) {
  std::mt19937 random(20'240'311);
  const auto below = [&](size_t end) { return static_cast<int>(random() % end); };
  for (int round = 0; round < 12; ++round) {
    const std::string folder = GetParam() ? NewFolder() : "";
    auto store = std::make_unique<TPageDataSerie>(kTrades, folder, nullptr, true);
    Trades model;
    TDateTime day = kMonday;
    uint32_t next = 1;
    const auto newTrades = [&] {
      if (below(3) == 0) {
        day += 1 + below(3);
        next = 1;
      }
      const auto count = static_cast<uint32_t>(1 + below(6000));
      next += count;
      return TradesOf(day, next - count, count);
    };
    for (int step = 0; step < 60; ++step) {
      const int place = model.empty() ? 0 : below(model.size());
      switch (model.empty() ? 0 : below(10)) {
        case 0: {
          const Trades trades = newTrades();
          AddAll(*store, trades);
          model = model + trades;
          break;
        }
        case 1: {
          TPageDataSerie batch(kTrades, {}, nullptr, false, true);
          Trades trades = newTrades();
          trades = trades + newTrades();
          AddAll(batch, trades);
          if (below(2)) batch.SaveToFile();
          batch.ReleaseMemory();
          const int start = below(trades.size());
          const int count = below(trades.size());
          const int taken = std::min<int>(count, static_cast<int>(trades.size()) - start);
          store->AddBatch(batch, start, count, below(2));
          model.insert(model.end(), trades.begin() + start, trades.begin() + start + taken);
          break;
        }
        case 2: {
          const IntraSignal copy = model[place];
          store->Insert(place, &copy);
          model.insert(model.begin() + place, copy);
          break;
        }
        case 3:
          for (int i = 0; i < 3 && place < std::ssize(model); ++i) {
            store->Delete(place);
            model.erase(model.begin() + place);
          }
          break;
        case 4:
          model[place].dPrice = step;
          store->PutItem(place, &model[place]);
          break;
        case 5: {  // the day from its beginning to the item
          const TDateTime date = model[place].dtDate;
          const TQuoteIdentifier last = {date, model[place].nTradeNumber};
          const auto sameDay = [&](const IntraSignal& t) { return std::trunc(t.dtDate) == std::trunc(date); };
          const auto first = std::ranges::find_if(model, sameDay);
          const auto end = std::find_if(first, model.end(), [&](const IntraSignal& t) {
            return TQuoteIdentifier{t.dtDate, t.nTradeNumber} > last;
          });
          TPageDataSerie answer(kTrades);
          const Trades corrected(first, first + (end - first) / 2);
          AddAll(answer, corrected);
          store->ReplaceDay(answer, last);
          model = Trades(model.begin(), first) + corrected + Trades(end, model.end());
          break;
        }
        case 6: {
          auto clone = store->Clone({}, kTrades);
          ASSERT_TRUE(clone);
          EXPECT_EQ(clone->Count(), store->Count());
          if (!folder.empty()) clone->SetPathToFiles(folder);
          store = std::move(clone);
          break;
        }
        case 7:
          store->SaveToFile();
          if (!folder.empty()) store = std::make_unique<TPageDataSerie>(kTrades, folder);
          break;
        default:
          store->SaveToFile();
          store->ReleaseMemory();
      }
      ASSERT_EQ(store->Count(), std::ssize(model)) << "step " << step;
      for (int i = 0; i < 20 && !model.empty(); ++i) {
        const int index = below(model.size());
        const auto* trade = store->GetItem<IntraSignal>(index);
        ASSERT_TRUE(trade && *trade == model[index]) << "step " << step << " item " << index;
      }
    }
    EXPECT_TRUE(ContentOf(*store) == model);
  }
}

INSTANTIATE_TEST_SUITE_P(WithAndWithoutFolder, PageDataSerieModelTest, testing::Bool());

TEST(PageDataSerieTest, FilesAreTheItemsOneAfterTheOther) {
  const std::string folder = NewFolder();
  const Trades trades = TradesOf(kMonday, 1, 5000) + TradesOf(kMonday + 2, 1, 3);
  {
    TPageDataSerie store(kTrades, folder);
    AddAll(store, trades);
    store.SaveToFile();
  }
  const std::string first = folder + "PETR4_B_0_0_1_1_1_0_20240311.trd";
  EXPECT_EQ(FilesIn(folder), (std::vector<std::string>{"PETR4_B_0_0_1_1_1_0_20240311.trd",
                                                       "PETR4_B_0_0_1_1_1_0_20240313.trd"}));
  const std::string bytes = platform::ReadWholeFile(first);
  EXPECT_EQ(bytes, std::string(reinterpret_cast<const char*>(trades.data()), 5000 * 45));

  // What an interrupted write leaves, empty files, and those of other series.
  platform::WriteWholeFile(first, bytes + "0123456789");
  for (const char* name : {"PETR4_B_0_0_1_1_1_0_20240312.trd", "PETR4_B_0_0_1_1_1_0_20240399.trd",
                           "PETR4_B_0_0_2_1_1_0_2024.trd", "PETR4_B_0_0_1_1_1_0_20240314.min"}) {
    platform::WriteWholeFile(folder + name, "");
  }
  TPageDataSerie store(kTrades, folder);
  EXPECT_TRUE(ContentOf(store) == trades);
  EXPECT_EQ(FilesIn(folder).size(), 5u);  // the empty day is gone
}

TEST(PageDataSerieTest, DaysThatLostTheirItemsLoseTheirFiles) {
  const std::string folder = NewFolder();
  TPageDataSerie store(kTrades, folder);
  for (int day = 0; day < 4; ++day) AddAll(store, TradesOf(kMonday + day, 1, 1));
  store.SaveToFile();
  store.Delete(3);
  store.Delete(1);
  store.SaveToFile();
  EXPECT_EQ(FilesIn(folder), (std::vector<std::string>{"PETR4_B_0_0_1_1_1_0_20240311.trd",
                                                       "PETR4_B_0_0_1_1_1_0_20240313.trd"}));
  store.Clear();
  store.SaveToFile();
  EXPECT_TRUE(FilesIn(folder).empty());

  TPageDataSerie years(kMinutes, folder);
  QuoteRec march, january;
  march.dtDate = MakeDateTime(2023, 3, 1);
  january.dtDate = MakeDateTime(2024, 1, 2);
  years.Add(&march);
  years.Add(&january);
  years.SaveToFile();
  years.Delete(1);
  years.SaveToFile();
  EXPECT_EQ(FilesIn(folder), std::vector<std::string>{"PETR4_B_0_1_5_1_1_0_2023.min"});
}

TEST(PageDataSerieTest, AFileCutShortIsNoSourceOfItems) {
  const std::string folder = NewFolder();
  TPageDataSerie store(kTrades, folder);
  AddAll(store, TradesOf(kMonday, 1, 10'000) + TradesOf(kMonday + 1, 1, 10));
  store.SaveToFile();
  store.ReleaseMemory();
  const std::string file = folder + "PETR4_B_0_0_1_1_1_0_20240311.trd";
  std::filesystem::resize_file(file, 5000 * 45);
  EXPECT_TRUE(store.GetItem(4000));
  EXPECT_FALSE(store.GetItem(4500));  // its frame is not whole
  EXPECT_TRUE(store.GetItem(9999));   // the last frame of a day stays in memory

  TPageDataSerie copy(kTrades);
  EXPECT_THROW(copy.AddBatch(store), std::runtime_error);
  EXPECT_EQ(copy.Count(), 0);
  // The next day and a corrected one are as good as ever.
  TPageDataSerie answer(kTrades);
  const Trades corrected = TradesOf(kMonday, 1, 20);
  AddAll(answer, corrected);
  store.ReplaceDay(answer, {kMonday, 0});
  store.SaveToFile();
  TPageDataSerie again(kTrades, folder);
  EXPECT_TRUE(ContentOf(again) == corrected + TradesOf(kMonday + 1, 1, 10));
}

TEST(PageDataSerieTest, ProcessesShareAFolderAndLeaveNothingBehind) {
  const auto work = [](double price) {
    const Trades trades = TradesOf(kMonday, 1, 10'000, price) + TradesOf(kMonday + 1, 1, 5000, price);
    TPageDataSerie store(kTrades, {}, nullptr, false, true);
    for (const IntraSignal& trade : trades) store.Add(&trade);
    store.SaveToFile();
    store.ReleaseMemory();
    return ContentOf(store) == trades;
  };
  const pid_t other = fork();
  if (other == 0) {
    // Dies in the middle of its work.
    const bool fine = work(1) && work(2);
    kill(getpid(), fine ? SIGKILL : SIGTERM);
  }
  EXPECT_TRUE(work(3));
  int status = 0;
  waitpid(other, &status, 0);
  EXPECT_EQ(WTERMSIG(status), SIGKILL);
  EXPECT_TRUE(work(4));
  EXPECT_TRUE(FilesIn(GetModuleFolder() + "database/temp").empty());
}

TEST(PageDataSerieTest, EachThreadGetsBackWhatItSaved) {
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([thread] {
      for (int round = 0; round < 20; ++round) {
        TPageDataSerie store(kTrades);
        const Trades trades = TradesOf(kMonday, 1, 9000, thread + round / 100.0);
        for (const IntraSignal& trade : trades) store.Add(&trade);
        store.SaveToFile();
        store.ReleaseMemory();
        EXPECT_TRUE(ContentOf(store) == trades);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(PageDataSerieTest, FindsItemsByTheirKeys) {
  TPageDataSerie store(kTrades);
  AddAll(store, TradesOf(kMonday, 1, 9000) + TradesOf(kMonday + 3, 10, 2));
  const auto at = [](TDateTime day, uint32_t number) { return day + (number + 0.25) * kMillisecond; };
  const struct {
    TDateTime date;
    uint32_t number;
    bool found;
    int32_t position;
  } cases[] = {
      {at(kMonday, 1), 1, true, 0},           {at(kMonday, 4097), 4097, true, 4096},
      {at(kMonday, 9000), 9000, true, 8999},  {at(kMonday, 1), 0, false, -1},
      {at(kMonday, 5000), 5001, false, 4999}, {kMonday + 1, 0, false, 8999},
      {kMonday + 3, 0, false, 8999},          {at(kMonday + 3, 11), 11, true, 9001},
      {kMonday + 9, 0, false, 9001},          {kMonday - 1, 0, false, -1},
      {std::nan(""), 0, false, -1},           {1e300, 0, false, -1},
  };
  for (const auto& [date, number, found, expected] : cases) {
    int32_t position = 0;
    EXPECT_EQ(store.Find(date, number, position), found) << date << " " << number;
    EXPECT_EQ(position, expected) << date << " " << number;
  }
}

TEST(PageDataSerieTest, ItemsStayInTheirDays) {
  TPageDataSerie store(kTrades);
  AddAll(store, TradesOf(kMonday, 1, 3) + TradesOf(kMonday + 2, 1, 1) + TradesOf(kMonday + 4, 1, 3));
  const Trades before = ContentOf(store);
  const auto text = [](auto&& function) -> std::string {
    try {
      function();
    } catch (const std::exception& error) {
      return error.what();
    }
    return "";
  };
  const IntraSignal friday = Trade(kMonday + 4, 0), sunday = Trade(kMonday - 1, 0),
                    tuesday = Trade(kMonday + 1, 0);
  EXPECT_EQ(store.Add(&tuesday), -1);
  EXPECT_TRUE(text([&] { store.PutItem(3, &friday); }).ends_with("pertence (1)"));
  EXPECT_TRUE(text([&] { store.PutItem(2, &friday); }).ends_with("pertence (2)"));
  EXPECT_TRUE(text([&] { store.PutItem(1, &friday); }).ends_with("pertence (3)"));
  EXPECT_TRUE(text([&] { store.Insert(1, &sunday); }).ends_with("pertence"));
  EXPECT_TRUE(ContentOf(store) == before);

  store.Insert(0, &sunday);
  store.Insert(4, &tuesday);
  const IntraSignal saturday = Trade(kMonday + 5, 9);
  store.PutItem(store.Count() - 1, &saturday);  // the last one may begin a new day
  Trades expected = Trades{sunday} + before;
  expected.insert(expected.begin() + 4, tuesday);
  expected.back() = saturday;
  EXPECT_TRUE(ContentOf(store) == expected);
}

TEST(PageDataSerieTest, ItemSizesFollowTheSeries) {
  const auto size = [](TDataSerieLevel level, int32_t offset) {
    return TPageDataSerie({kAsset, level, offset, 1}).ItemSize();
  };
  EXPECT_EQ(size(TDataSerieLevel::Trade, 1), 45u);
  EXPECT_EQ(size(TDataSerieLevel::Trade, 2), 128u);
  EXPECT_EQ(size(TDataSerieLevel::Volume, 1), 136u);
  EXPECT_EQ(size(TDataSerieLevel::Week, 1), 136u);
  EXPECT_EQ(size(TDataSerieLevel::BookMap, 1), 752u);
}

TEST(PageDataSerieTest, EarlierDaysGoInFront) {
  TPageDataSerie store(kTrades), earlier(kTrades), later(kTrades);
  AddAll(store, TradesOf(kMonday, 100, 5000));
  AddAll(earlier, TradesOf(kMonday - 3, 1, 10) + TradesOf(kMonday, 1, 99));
  AddAll(later, TradesOf(kMonday + 1, 1, 1));
  store.InsertBeforeFirst(earlier);
  EXPECT_EQ(earlier.Count(), 0);
  EXPECT_THROW(store.InsertBeforeFirst(later), std::invalid_argument);
  EXPECT_TRUE(ContentOf(store) == TradesOf(kMonday - 3, 1, 10) + TradesOf(kMonday, 1, 5099));
}

TEST(PageDataSerieTest, ChecksumAnswersReplaceDaysAndKeepNewTrades) {
  const std::string folder = NewFolder();
  TPageDataSerie store(kTrades, folder);
  AddAll(store, TradesOf(kMonday, 1, 9) + TradesOf(kMonday + 1, 1, 9) + TradesOf(kMonday + 2, 1, 9));
  const auto answer = [](const Trades& trades) {
    auto page = std::make_shared<TPageDataSerie>(kTrades);
    AddAll(*page, trades);
    return page;
  };
  const auto key = [&](int index) { return store.GetQuoteID(index); };
  // Tuesday does not exist at the server. Of Wednesday six trades were checked; the answer has the seventh,
  // too.
  const std::shared_ptr<TPageDataSerie> answers[] = {answer({}), answer(TradesOf(kMonday + 2, 2, 6, 7)),
                                                     answer(TradesOf(kMonday - 1, 1, 2))};
  const TQuoteIdentifier checked[] = {key(9), key(23), TQuoteIdentifier::FromDate(kMonday - 1)};
  EXPECT_EQ(store.ReloadFile(answers, checked), 0);
  EXPECT_TRUE(ContentOf(store) == TradesOf(kMonday - 1, 1, 2) + TradesOf(kMonday, 1, 9) +
                                      TradesOf(kMonday + 2, 2, 5, 7) + TradesOf(kMonday + 2, 7, 3));

  const std::shared_ptr<TPageDataSerie> none[] = {answer({})};
  const TQuoteIdentifier last[] = {key(store.Count() - 1)};
  EXPECT_EQ(store.ReloadFile(none, last), 2);
  EXPECT_EQ(store.Count(), 11);
  TPageDataSerie empty(kTrades);
  EXPECT_EQ(empty.ReloadFile(none, last), 0);
}

TEST(PageDataSerieTest, ACopyReadsOldFilesWhenTheyAreNeeded) {
  const std::string folder = NewFolder();
  TPageDataSerie store(kTrades, folder);
  const Trades trades =
      TradesOf(kMonday, 1, 800) + TradesOf(kMonday + 1, 1, 800) + TradesOf(kMonday + 2, 1, 800);
  AddAll(store, trades);
  store.SaveToFile();
  const auto copy = store.Clone({}, kTrades);
  const auto whole = store.Clone({}, kTrades);
  ASSERT_TRUE(copy && whole);
  EXPECT_TRUE(ContentOf(*whole) == trades);
  const std::string oldest = folder + "PETR4_B_0_0_1_1_1_0_20240311.trd";
  platform::DeleteFile(oldest);
  EXPECT_FALSE(copy->GetItem(0));
  EXPECT_TRUE(copy->GetItem(800));
  platform::WriteWholeFile(oldest, std::string(reinterpret_cast<const char*>(trades.data()), 800 * 45));
  EXPECT_TRUE(ContentOf(*copy) == trades);
}

TEST(PageDataSerieTest, TakingItemsEmptiesTheStore) {
  TPageDataSerie store(kTrades);
  const Trades trades = TradesOf(kMonday, 1, 5000) + TradesOf(kMonday + 1, 1, 5000);
  AddAll(store, trades);
  store.SaveToFile();
  store.ReleaseMemory();
  Trades taken;
  store.TakeItems([&](const void* item) { taken.push_back(*static_cast<const IntraSignal*>(item)); });
  EXPECT_TRUE(taken == trades);
  EXPECT_EQ(store.Count(), 0);
}

TEST(PageDataSerieTest, NotesTheEarliestFileReadToday) {
  const std::string folder = NewFolder();
  TPageDataSerie store(kTrades, folder);
  AddAll(store, TradesOf(kMonday, 1, 2) + TradesOf(kMonday + 1, 1, 2));
  const auto noted = [] {
    return RegReadStringDefault(RegistryPaths().strBaseKey + "DataSeries\\PETR4_B_0_0_1_1_1_0",
                                "EarliestAccessedFileName", "");
  };
  store.GetItem(3);
  EXPECT_EQ(noted(), "PETR4_B_0_0_1_1_1_0_20240312.trd");
  store.GetItem(0);
  EXPECT_EQ(noted(), "PETR4_B_0_0_1_1_1_0_20240312.trd");
  store.GetItem(1);
  EXPECT_EQ(noted(), "PETR4_B_0_0_1_1_1_0_20240311.trd");
}

}  // namespace
}  // namespace kestro
