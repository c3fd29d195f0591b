/*
 * Runs one trade history of two days from request to finished result, against a test server that
 * is told to misbehave. The client hands percentages and the finished pages to a receiver
 * installed as the global data manager, while the test polls that receiver until a result is
 * there. Once the client is gone, the collected pages are compared trade by trade with what the
 * server was given.
 */
#include <gtest/gtest.h>

#include <mutex>

#include "core/KestroDateUtils.h"
#include "marketdata/HistoryRequestsU.h"
#include "marketdata/MarketDataScene.h"
#include "pages/DataSerieHistoryU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

struct TReceiver final : test::TIdleDataManager {
  ICalcDaemon* calculation;
  // Guards both lists, which are filled while the test polls HasResult.
  std::mutex mutex;
  std::vector<int32_t> progress;
  std::vector<std::pair<std::shared_ptr<TPageDataSerie>, bool>> results;

  explicit TReceiver(ICalcDaemon& daemon) : calculation(&daemon) {}
  ICalcDaemon* GetCalcDaemon() override { return calculation; }
  void AddQuoteSerieProgressSafe(const TDataSerieIdentifier&, int32_t percent) override {
    const std::scoped_lock lock(mutex);
    progress.push_back(percent);
  }
  void AddDataSerieHistorySafe(DataSerieRequest request, std::shared_ptr<TPageDataSerie> items,
                               bool partial) override {
    const std::scoped_lock lock(mutex);
    results.emplace_back(DataSerieHistorySignal{std::move(request), std::move(items)}.TakeWhole(), partial);
  }
  bool HasResult() {
    const std::scoped_lock lock(mutex);
    return !results.empty();
  }
};

// In the middle the line drops, and later a request gets no answer.
TEST(HistoryDownload, BringsEveryTradeOnceAndInOrderWhateverHappens) {
  test::RunOnThread([] {
    constexpr uint32_t kTrades = 1000;
    // Set before the scene exists, and kept short because the test has to sit out an unanswered
    // request.
    THistoryRequests::AnswerTime = std::chrono::milliseconds(500);
    test::TMarketDataScene scene;
    TReceiver receiver(scene.daemon);
    g_DataManager = &receiver;
    const standin::Moment start = standin::At(2024, 3, 15, 10);
    standin::Ticker ticker;
    // Trades 3, 4 and 5 share the first millisecond after the start. Trade 500 comes 166 ms after
    // it, trade 501 one day and 167 ms after it. Prices run through 3850 to 3856 again and again,
    // so a trade in the wrong place shows.
    for (uint32_t number = 1; number <= kTrades; ++number)  // several in each millisecond, over two days
      ticker.history.push_back(
          {start + number / 3 + (number > 500 ? 86'400'000 : 0), number, 3850 + number % 7});
    scene.server.Answer(ticker);
    scene.server.LimitHistory(400, 50);
    scene.server.Misbehave({.historyPackets = 11, .historyAnswers = 2});
    ASSERT_TRUE(test::WaitFor([&] { return scene.client->GetLogged(); }));

    // The end is the midnight after the second day, so trades 501 to 1000 lie inside the range.
    // The total for the progress is the same two days in milliseconds.
    DataSerieRequest request{.DataSerieID = TDataSerieIdentifier::CreateTrade({"PETR4", 'B', 0}),
                             .qidBegin = {MakeDateTime(2024, 3, 15), 0},
                             .qidEnd = {MakeDateTime(2024, 3, 17), 0},
                             .nCandles = 102'400,
                             .nBatchesTotalProgress = 2 * 86'400'000};
    request.qidOriginalEnd = request.qidEnd;
    request.lstBatches.emplace();
    scene.client->Request(WM_DATA_SERIE_REQUEST, std::move(request));
    ASSERT_TRUE(test::WaitFor([&] { return receiver.HasResult(); }));
    // The client has to end first, because from here on the lists are read without the mutex.
    scene.client.reset();

    ASSERT_EQ(receiver.results.size(), 1u);
    const auto& [items, partial] = receiver.results.front();
    EXPECT_FALSE(partial);
    ASSERT_EQ(items->Count(), static_cast<int32_t>(kTrades));
    for (uint32_t index = 0; index < kTrades; ++index) {
      const auto* const trade = items->GetItem<IntraSignal>(static_cast<int32_t>(index));
      ASSERT_EQ(trade->nTradeNumber, index + 1);
      ASSERT_EQ(trade->dPrice, (3850 + trade->nTradeNumber % 7) / 100.0);
    }
    // This looks for a neighbour that is not greater than the one before, so percentages must rise
    // strictly: 40, 40 fails just as 40, 30 does.
    EXPECT_EQ(std::ranges::adjacent_find(receiver.progress, std::greater_equal()), receiver.progress.end());
    // The lost line is replaced once, and the unanswered request must not cost another connection.
    EXPECT_EQ(scene.server.LineCount(), 2u);
    EXPECT_TRUE(platform::FindFiles(platform::ModuleFolder() + "database/temp", "*").empty());
  });
}

}  // namespace
}  // namespace kestro
