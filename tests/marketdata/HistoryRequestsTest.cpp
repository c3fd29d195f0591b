/*
 * Drives the queue of history requests without a network: the test plays the server by feeding
 * packets in, and a fake line records the frames that go out. A scene stands in for the data
 * manager and the calculation daemon, so results, progress and series to be made locally end up in
 * its lists. Batches run backwards in time, from the newest trades to the oldest, until an empty
 * answer says that there are no more. Many tests depend on real time, through the answer time and
 * the turn length that each scene sets.
 */
#include <gtest/gtest.h>

#include <thread>

#include "calc/ICalcDaemon.h"
#include "core/CompressionU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "marketdata/HistoryRequestsU.h"
#include "pages/DataSerieHistoryU.h"
#include "support/IdleCalculation.h"
#include "support/Support.h"

namespace kestro {
namespace {

constexpr TDateTime kMonday = 45'362;
const TAssetIdentifier kAsset = {"PETR4", 'B', 0};
const TDataSerieIdentifier kTrades = TDataSerieIdentifier::CreateTrade(kAsset);

// The number serves as the price and as the milliseconds since midnight too, so trade 250 lies 250
// ms into Monday and a range can be given by trade numbers.
IntraSignal Trade(uint32_t number) {
  IntraSignal trade;
  trade.dtDate = kMonday + number / 86'400'000.0;
  trade.nTradeNumber = number;
  trade.dPrice = number;
  return trade;
}

// What a server would send for some trades, or for items of another kind.
std::string Packet(const TDataSerieIdentifier& serie, int32_t expected, uint8_t kind,
                   std::string_view items) {
  // The order and the widths of these writes are the format that ProcessResult reads, so they
  // cannot be rearranged. The first field is the number of items that the whole answer should
  // have, which may be more than this packet holds.
  TBinaryWriter writer;
  writer.Write(expected);
  writer.Write(static_cast<uint8_t>(serie.Level));
  writer.Write(serie.Offset);
  writer.Write(serie.Factor);
  writer.Write(kind);
  writer.Write(serie.AssetID.nBolsa);
  writer.Write(static_cast<uint8_t>(serie.AssetID.strTicker.size()));
  writer.WriteBytes(serie.AssetID.strTicker);
  writer.Write(1.0);
  writer.Write(uint32_t{1});
  writer.WriteBytes(items);
  return Deflate(writer.Bytes(), 1);
}
// With first greater than last the packet has no trades: TradePacket(1, 0, 0) is the answer that
// ends a download.
std::string TradePacket(uint32_t first, uint32_t last, int32_t expected) {
  std::string items;
  for (uint32_t number = first; number <= last; ++number) {
    const IntraSignal trade = Trade(number);
    // Trades travel as the plain bytes of the struct, so the layout of IntraSignal is part of the
    // format.
    items.append(reinterpret_cast<const char*>(&trade), sizeof trade);
  }
  return Packet(kTrades, expected, 0, items);
}

// The line is always ready, so whatever is not sent was held back by the queue itself.
struct TLine final : IRequestLine {
  std::vector<std::string> sent;
  bool CanSendRequest() const override { return true; }
  void SendRequest(const std::string& frame) override { sent.push_back(frame); }
  // Noon of the Monday that the default range covers.
  TDateTime ServerDateTime() const override { return kMonday + 0.5; }
  void LogRequest(std::string_view) const override {}
  void LogRequestTime(std::string_view, int64_t) const override {}
};

using std::chrono_literals::operator""ms;
using std::chrono_literals::operator""s;

struct TScene final : test::TIdleDataManager, test::TIdleCalcDaemon {
  struct TResult {
    std::shared_ptr<TPageDataSerie> items;
    bool partial;
  };
  // Declared before histories, which is built with it, so the line is also destroyed after it.
  TLine line;
  std::vector<TResult> results;
  std::vector<int32_t> progress;
  std::vector<TDataSerieIdentifier> madeHere;
  THistoryRequests histories;

  // The inner parentheses make the comma an operator: the static answer time is set first, and
  // then line is passed on. Without them these would be two arguments. Both times are static, so
  // each scene sets them anew instead of inheriting those of the test before.
  explicit TScene(std::chrono::milliseconds answerTime = 20ms, std::chrono::milliseconds turn = 500ms)
      : histories((THistoryRequests::AnswerTime = answerTime, line)) {
    THistoryRequests::Turn = turn;
    g_DataManager = this;
    g_CalcDaemonIntf = this;
  }
  ~TScene() {
    // The timer stops before the globals are cleared, as its work may still use them.
    histories.StopTimer();
    g_DataManager = nullptr;
    g_CalcDaemonIntf = nullptr;
  }
  void AddDataSerieHistorySafe(DataSerieRequest request, std::shared_ptr<TPageDataSerie> items,
                               bool partial) override {
    DataSerieHistorySignal history{std::move(request), std::move(items)};
    results.push_back({history.TakeWhole(), partial});
  }
  void AddQuoteSerieProgressSafe(const TDataSerieIdentifier&, int32_t percent) override {
    progress.push_back(percent);
  }
  void CreateSerieLocally(const TDataSerieIdentifier& serie) override { madeHere.push_back(serie); }

  void Request(const TDataSerieIdentifier& serie, uint32_t priority = 0, TDateTime begin = kMonday,
               TQuoteIdentifier end = {kMonday + 1, 0}) {
    DataSerieRequest request{
        .DataSerieID = serie, .qidBegin = {begin, 0}, .qidEnd = end, .nPriority = priority};
    request.qidOriginalEnd = request.qidEnd;
    // Only trades are downloaded in batches; their progress is measured against the 86,400,000 ms
    // of one day.
    if (serie.IsTradeSerie()) {
      request.nBatchesTotalProgress = 86'400'000;
      request.lstBatches.emplace();
    }
    histories.RequestDataSerie(std::move(request));
  }
  // The trades of the only result, by their numbers.
  std::vector<uint32_t> Numbers() {
    std::vector<uint32_t> numbers;
    // With no result or several this reports a failure and returns an empty list, so that callers
    // may compare without checking first.
    if (results.size() != 1) ADD_FAILURE() << results.size() << " results";
    for (int i = 0; results.size() == 1 && i < results[0].items->Count(); ++i)
      numbers.push_back(results[0].items->GetItem<IntraSignal>(i)->nTradeNumber);
    return numbers;
  }
};

std::vector<uint32_t> UpTo(uint32_t last) {
  std::vector<uint32_t> numbers(last);
  for (uint32_t i = 0; i < last; ++i) numbers[i] = i + 1;
  return numbers;
}

// The end of the range that the last request asked for, as the number of a trade.
uint32_t AskedUpTo(const TLine& line) {
  uint32_t number;
  std::memcpy(&number, line.sent.back().data() + 36 + kAsset.strTicker.size(), sizeof number);
  return number;
}

TEST(HistoryRequests, AnAnswerThatComesLateCountsOnce) {
  test::RunOnThread([] {
    TScene scene;
    scene.Request(kTrades);
    // Only 50 of the 100 announced trades come, so the batch stays open until the answer time of
    // 20 ms has passed.
    scene.histories.ProcessResult(TradePacket(201, 250, 100), false);
    ASSERT_TRUE(test::WaitFor([&] { return scene.line.sent.size() == 2; }));  // the rest did not come
    // Now it does, and then all of it once more.
    scene.histories.ProcessResult(TradePacket(251, 300, 100), true);
    // The late half completed the batch 201 to 300, so the third request goes on below it.
    EXPECT_EQ(AskedUpTo(scene.line), 200u);
    // This is the answer to the repeated request. Its trades are known already, so it must neither
    // add them again nor set off a fourth request.
    scene.histories.ProcessResult(TradePacket(201, 300, 100), true);
    EXPECT_EQ(scene.line.sent.size(), 3u);
    scene.histories.ProcessResult(TradePacket(1, 200, 200), true);
    scene.histories.ProcessResult(TradePacket(1, 0, 0), true);
    EXPECT_EQ(scene.Numbers(), UpTo(300));
    EXPECT_FALSE(scene.results[0].partial);
    EXPECT_TRUE(std::ranges::is_sorted(scene.progress));
    EXPECT_LT(scene.progress.back(), 100);
  });
}

// Its answer may still come, and nothing tells it from that to a request of nearly the same time.
TEST(HistoryRequests, WhatGotNoAnswerIsAskedForBeforeMoreOfItsSeries) {
  test::RunOnThread([] {
    TScene scene;
    // The first request ends at trade 100 and the second at 150. Each end carries the date and the
    // number of that trade.
    for (const uint32_t end : {100, 150}) scene.Request(kTrades, 0, kMonday, {Trade(end).dtDate, end});
    ASSERT_TRUE(test::WaitFor([&] { return scene.line.sent.size() == 2; }));
    EXPECT_EQ(AskedUpTo(scene.line), 100u);
  });
}

TEST(HistoryRequests, TheAnswerToAWithdrawnRequestEndsNoOther) {
  test::RunOnThread([] {
    TScene scene;
    scene.Request(kTrades);
    scene.histories.RemoveRequestsFromQueue(kTrades);
    scene.Request(kTrades, 0, kMonday + 500 / 86'400'000.0);
    // These trades answer the withdrawn request. They all lie before the 500 ms where the new
    // range begins, so they cannot be taken for its answer.
    scene.histories.ProcessResult(TradePacket(1, 100, 100), true);
    EXPECT_TRUE(scene.results.empty());
    scene.histories.ProcessResult(TradePacket(501, 600, 1), true);
    scene.histories.ProcessResult(TradePacket(1, 0, 0), true);
    EXPECT_EQ(scene.Numbers().size(), 100u);
  });
}

// A server may know no trade in the range, and send the one before it.
TEST(HistoryRequests, TradesOutsideTheRangeAloneAreAnAnswer) {
  test::RunOnThread([] {
    // The answer time is long enough that no repeated request gets in the way.
    TScene scene(25s);
    scene.Request(kTrades, 0, kMonday + 500 / 86'400'000.0);
    // Trade 1 is dropped as it lies before the range, yet it ends the download: the result is
    // empty but complete.
    scene.histories.ProcessResult(TradePacket(1, 1, 1), true);
    EXPECT_TRUE(scene.Numbers().empty());
    EXPECT_FALSE(scene.results[0].partial);
  });
}

TEST(HistoryRequests, WhatDoesNotComeIsAskedForUntilItDoesAndHoldsUpNobody) {
  test::RunOnThread([] {
    TScene scene;
    const TDataSerieIdentifier other = TDataSerieIdentifier::CreateTrade({"VALE3", 'B', 0});
    scene.Request(kTrades);
    scene.Request(other);
    // One batch is there, and the request for the next stays unanswered. That silence has to let
    // the other series through.
    scene.histories.ProcessResult(TradePacket(101, 200, 100), true);
    const auto isAskedFor = [&](const char* ticker) {
      return scene.line.sent.back().find(ticker) != std::string::npos;
    };
    ASSERT_TRUE(test::WaitFor([&] { return isAskedFor("VALE3"); }));
    // Zero trades expected and none sent is a complete answer, so the second series is finished at
    // once.
    scene.histories.ProcessResult(Packet(other, 0, 0, ""), true);
    ASSERT_EQ(scene.results.size(), 1u);
    scene.results.clear();
    const size_t before = scene.line.sent.size();
    // Five more requests without an answer must not make the queue give up or hand over what it
    // has as a partial result.
    ASSERT_TRUE(test::WaitFor([&] { return scene.line.sent.size() == before + 5; }));
    EXPECT_TRUE(scene.results.empty() && isAskedFor("PETR4"));
    scene.histories.ProcessResult(TradePacket(1, 100, 100), true);
    scene.histories.ProcessResult(TradePacket(1, 0, 0), true);
    EXPECT_EQ(scene.Numbers(), UpTo(200));
    EXPECT_FALSE(scene.results[0].partial);
  });
}

// The expected order is 1435t. Minute 1 was sent before the others came. Then the lower priority
// number goes first, and of the two with priority 3 the newer one, 4, precedes 3. Trades go last
// although their priority is 1, because the kind counts before the priority.
TEST(HistoryRequests, GoByKindAndPriorityAndWaitForTheirSeries) {
  test::RunOnThread([] {
    TScene scene(60s);  // nobody waits for long
    const auto minutes = [](int32_t offset) {
      return TDataSerieIdentifier{kAsset, TDataSerieLevel::Minute, offset, 1};
    };
    scene.Request(minutes(1));  // under way
    scene.Request(minutes(5), 5);
    scene.Request(minutes(3), 3);
    scene.Request(kTrades, 1);
    scene.Request(minutes(4), 3);
    std::string offsets;
    // Counting the answers as well keeps the loop going for a request that no longer waits but has
    // not been answered yet.
    while (scene.histories.CountWaiting() > 0 || offsets.size() < 5) {
      const std::string& frame = scene.line.sent.back();
      // The level and the offset follow the ticker in the frame, at bytes 12 and 13 for PETR4.
      // Level 0 means trades.
      const size_t level = 7 + kAsset.strTicker.size();
      offsets += frame[level] == 0 ? 't' : static_cast<char>('0' + frame[level + 1]);
      const TDataSerieIdentifier serie = frame[level] == 0 ? kTrades : minutes(frame[level + 1]);
      scene.histories.ProcessResult(Packet(serie, 0, 2, ""), true);
    }
    EXPECT_EQ(offsets, "1435t");
    EXPECT_EQ(scene.results.size(), 5u);
  });
}

const TDataSerieIdentifier kOther = TDataSerieIdentifier::CreateTrade({"VALE3", 'B', 0});

// The predicate keeps only a view, so the ticker must outlive it, as the literals used here do.
auto IsFor(std::string_view ticker) {
  return [ticker](const std::string& frame) { return frame.find(ticker) != std::string::npos; };
}

// Asks for another history whenever the one before is there, until this ticker was asked for so often.
bool PollUntilAskedFor(TScene& scene, std::string_view ticker, int times) {
  return test::WaitFor([&] {
    scene.Request(kOther);
    if (IsFor("VALE3")(scene.line.sent.back())) scene.histories.ProcessResult(Packet(kOther, 0, 0, ""), true);
    return std::ranges::count_if(scene.line.sent, IsFor(ticker)) >= times;
  });
}

TEST(HistoryRequests, AreNotPassedByNewerOnesForEver) {
  test::RunOnThread([] {
    TScene scene(4s);
    scene.Request(kOther);
    scene.Request(kTrades);
    EXPECT_TRUE(PollUntilAskedFor(scene, "VALE3", 3));
    // All three frames were for VALE3, so PETR4 has been passed each time up to now.
    EXPECT_EQ(scene.line.sent.size(), 3u);  // they go first as long as nobody waits for long
    EXPECT_TRUE(PollUntilAskedFor(scene, "PETR4", 1));
  });
}

// Going behind all others must not cost a long one its half of the time.
TEST(HistoryRequests, DoNotWaitForSecondsAfterEachTurn) {
  test::RunOnThread([] {
    // A turn of 0 ms makes PETR4 give way after a single batch.
    TScene scene(4s, 0ms);
    scene.Request(kTrades);
    scene.Request(kOther);
    scene.histories.ProcessResult(TradePacket(201, 300, 100), true);
    EXPECT_TRUE(PollUntilAskedFor(scene, "PETR4", 2));
    // The number of frames serves as a clock, since each answered poll sends another one. If the
    // first wait took 100 frames, the next must take fewer than 50.
    const size_t polls = scene.line.sent.size();
    scene.histories.ProcessResult(TradePacket(101, 200, 100), true);
    EXPECT_TRUE(PollUntilAskedFor(scene, "PETR4", 3));
    EXPECT_LT(scene.line.sent.size() - polls, polls / 2);
  });
}

// Nor does the one that was asked for first have all of that half.
TEST(HistoryRequests, ThatWaitForLongTakeTurns) {
  test::RunOnThread([] {
    TScene scene(2s);
    scene.Request(kTrades);
    scene.Request(TDataSerieIdentifier::CreateTrade({"BBAS3", 'B', 0}));
    // This makes the first two requests old compared with the one that follows.
    std::this_thread::sleep_for(250ms);
    scene.Request(kOther);
    scene.histories.ProcessResult(TradePacket(201, 300, 100), true);
    EXPECT_TRUE(PollUntilAskedFor(scene, "BBAS3", 1));
    // PETR4 has waited longest but has had a batch already, so BBAS3 must come before its second
    // one.
    EXPECT_EQ(std::ranges::count_if(scene.line.sent, IsFor("PETR4")), 1);
  });
}

// Whoever asks for many at once has the first of them soon, and few are in memory.
TEST(HistoryRequests, ThatAreAskedForAtOnceComeOneAfterTheOther) {
  test::RunOnThread([] {
    // With a turn of 60 s, the 550 ms that pass below cannot use up the turn of the first
    // download.
    TScene scene(4s, 60s);
    scene.Request(kTrades);
    scene.Request(kOther);
    std::this_thread::sleep_for(550ms);  // however long the first one takes
    scene.histories.ProcessResult(TradePacket(101, 200, 100), true);
    EXPECT_EQ(std::ranges::count_if(scene.line.sent, IsFor("PETR4")), 2);
  });
}

TEST(HistoryRequests, LoseNoTimeToALostLine) {
  test::RunOnThread([] {
    TScene scene(800ms);
    scene.Request(kOther);
    scene.Request(kTrades);
    EXPECT_TRUE(PollUntilAskedFor(scene, "PETR4", 1));  // in the half of those that wait
    scene.histories.SessionEnded();
    // The line stays down for most of the 800 ms answer time.
    std::this_thread::sleep_for(600ms);
    scene.histories.SessionBegins();
    scene.histories.SendRequestDataSerie();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(PollUntilAskedFor(scene, "PETR4", 2));
    // 300 ms is far less than a full answer time, so a request whose line is lost must not be
    // waited for as if its answer could still come.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 300ms);
  });
}

TEST(HistoryRequests, OfOneBatchDoNotWaitForAllBatchesOfOthers) {
  test::RunOnThread([] {
    TScene scene(60s, 0ms);
    scene.Request(kTrades);
    scene.Request(kOther);
    // With no turn left after this batch, VALE3 goes next, and its result is there while PETR4 is
    // still incomplete.
    scene.histories.ProcessResult(TradePacket(101, 200, 100), true);
    scene.histories.ProcessResult(Packet(kOther, 0, 0, ""), true);
    ASSERT_EQ(scene.results.size(), 1u);
    scene.results.clear();
    scene.histories.ProcessResult(TradePacket(1, 100, 100), true);
    scene.histories.ProcessResult(TradePacket(1, 0, 0), true);
    EXPECT_EQ(scene.Numbers(), UpTo(200));
  });
}

TEST(HistoryRequests, WithoutAnswersLeaveOthersHalfOfTheTime) {
  test::RunOnThread([] {
    constexpr auto kAnswerTime = 100ms;
    TScene scene(kAnswerTime);
    scene.Request(kTrades);
    EXPECT_TRUE(PollUntilAskedFor(scene, "PETR4", 2));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(PollUntilAskedFor(scene, "PETR4", 3));
    // Between two requests for PETR4 lie one answer time spent waiting for it in vain and at least
    // as long for the others, so 200 ms in all.
    EXPECT_GE(std::chrono::steady_clock::now() - start, 2 * kAnswerTime);
  });
}

TEST(HistoryRequests, OtherSeriesThatDoNotComeAreMadeHereAndStillWelcome) {
  test::RunOnThread([] {
    TScene scene;
    const TDataSerieIdentifier minutes = {kAsset, TDataSerieLevel::Minute, 5, 1};
    scene.Request(minutes);
    // A series that is not made of trades is not asked for again: after one silent answer time it
    // is to be calculated here.
    ASSERT_TRUE(test::WaitFor([&] { return !scene.madeHere.empty(); }));
    scene.Request(minutes);  // the same again is not worth another wait
    EXPECT_EQ(scene.line.sent.size(), 1u);
    QuoteMarkRec candle;
    TBinaryWriter item;
    item.Write(kMonday + 0.5);
    item.Write(uint32_t{7});
    // The values all differ, so that a field read from the wrong place shows. The close is the
    // fourth of these prices, 11.
    for (const double price : {10.0, 12.0, 9.0, 11.0, 5000.0}) item.Write(price);
    item.Write(int64_t{300});
    item.Write(uint32_t{4});
    for (const double volume : {1.0, 2.0}) item.Write(volume);
    for (const int64_t quantity : {3, 4}) item.Write(quantity);
    for (const uint32_t count : {5u, 6u}) item.Write(count);
    // The answer comes after the series was handed over to be made here, and must still be
    // delivered.
    scene.histories.ProcessResult(Packet(minutes, 1, 2, item.Bytes()), true);
    ASSERT_EQ(scene.results.size(), 1u);
    const auto* quote = scene.results[0].items->GetItem<QuoteRec>(0);
    ASSERT_TRUE(quote);
    EXPECT_EQ(quote->nQuoteNumber, 7u);
    EXPECT_EQ(quote->dClose, 11);
    EXPECT_EQ(quote->nNegocios, 4u);
    EXPECT_EQ(quote->nAgrNegSell, 6u);
  });
}

TEST(HistoryRequests, DamagedAnswersEndTheConnectionEverMoreSeldom) {
  test::RunOnThread([] {
    TScene scene;
    scene.Request(kTrades);
    const std::string whole = TradePacket(1, 60, 60);
    const std::string inside = *Inflate(whole);
    // The damage goes from the outside in: no data, a cut compressed stream, a header cut at 20
    // bytes, a last trade that lacks 3 bytes, and items of a kind that does not fit trades.
    const std::string damaged[] = {"", whole.substr(0, whole.size() / 2), Deflate(inside.substr(0, 20), 1),
                                   Deflate(inside.substr(0, inside.size() - 3), 1),
                                   Packet(kTrades, 1, 1, "candle")};
    size_t asked = 0;
    for (const std::string& packet : damaged) {
      ASSERT_TRUE(test::WaitFor([&] { return scene.line.sent.size() == asked + 1; }));
      EXPECT_ANY_THROW(scene.histories.ProcessResult(packet, true));
      // The exception stands for the end of the connection, so the test does what follows from it:
      // the session ends, a new one begins, and the queue may send again.
      scene.histories.SessionEnded();
      scene.histories.SessionBegins();
      scene.histories.SendRequestDataSerie();
      ++asked;
      // After the first and the second damaged answer the request goes out again at once, giving 2
      // and 3 frames. From the third on the count stays at 3 here, and the WaitFor of the next
      // round sees the delayed one.
      EXPECT_EQ(scene.line.sent.size(), asked + (asked < 3));  // then it has to wait
    }
    ASSERT_TRUE(test::WaitFor([&] { return scene.line.sent.size() == asked + 1; }));
    // The failures leave nothing behind: one good answer still gives all 60 trades, each once.
    scene.histories.ProcessResult(whole, true);
    scene.histories.ProcessResult(TradePacket(1, 0, 0), true);
    EXPECT_EQ(scene.Numbers(), UpTo(60));
    EXPECT_FALSE(scene.results[0].partial);
  });
}

}  // namespace
}  // namespace kestro
