/*
 * Drives the manager from test threads and watches what its calculation thread does with assets,
 * quotes and requests. What goes out to servers is counted by the scene's feed; what reaches an
 * asset's series is written to g_Records by TRecordingData, once MakeSeries has put it in place.
 * The work is done on another thread, so tests settle or wait before they check. Some tests leave
 * the manager unstarted for a while, which keeps items in the queues where they can be looked at
 * or taken back.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "calc/CalcScene.h"
#include "calc/DataManagerU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "pages/PageDataSerieU.h"
#include "reference/TimeZoneManagerU.h"
#include "support/IdleCalcData.h"

namespace kestro {
namespace {

using test::Settle;
using testing::ElementsAre;

const TAssetIdentifier kPetr{"PETR4", 'B', 0};

class DataManager : public testing::Test {
 protected:
  test::TCalcScene m_Scene;
};

// What series get to hear, by asset and minute.
struct TRecords {
  std::mutex Lock;
  // The key is the ticker and the quote number, as "3X2 7", so a later close for the same minute
  // overwrites the earlier one.
  std::map<std::string, double> Closes;
  std::vector<std::string> Requests;
  std::atomic<int> nItems = 0;
} g_Records;

class TRecordingData final : public test::TIdleCalcData {
 public:
  explicit TRecordingData(TAssetIdentifier asset) : m_AssetID(std::move(asset)) {}

  std::string Request(RequestSerieRec request) override {
    std::lock_guard lock(g_Records.Lock);
    g_Records.Requests.push_back(RequestSerieRecToString(request));
    return {};
  }
  // Goes into the same list as requests; the text tells them apart, as it begins with "[Request]"
  // or "[Unrequest]".
  void Unrequest(const RequestSerieRec& request) override { Request(request); }
  bool ResetCandleCloseTimer(const TDataSerieIdentifier& serie) override {
    std::lock_guard lock(g_Records.Lock);
    g_Records.Requests.push_back("ResetCandleCloseTimer " + serie.ToString());
    return true;
  }
  void DiscardSeries() override {
    std::lock_guard lock(g_Records.Lock);
    g_Records.Requests.push_back("DiscardSeries");
  }
  bool AddQuotes(const TSerieSignals& signals) override {
    std::lock_guard lock(g_Records.Lock);
    for (const TSerieSignal& signal : signals.lstSignals) {
      const QuoteRec& quote = std::get<QuoteRec>(signal.Value);
      g_Records.Closes[m_AssetID.strTicker + " " + std::to_string(quote.nQuoteNumber)] = quote.dClose;
    }
    // Thrown after the closes are stored, so a failed call loses no value here. What the tests
    // learn is whether the thread carries on with the items that follow.
    if (++g_Records.nItems % 10 == 0) throw std::runtime_error("each tenth fails");
    return true;
  }

 private:
  const TAssetIdentifier m_AssetID;
};

// Has to be called before the assets are made, since their series come from this function. The
// scene puts the former one back when it ends.
void MakeSeries() {
  g_CalcParts.Data = [](TCalcDaemon&, TCalcAsset& asset, TDateTime) -> std::unique_ptr<ICalcData> {
    return std::make_unique<TRecordingData>(asset.GetAssetID());
  };
}

TEST_F(DataManager, StartsAndEndsAtAnyTime) {
  constexpr int runs = 200;
  for (int run = 0; run < runs; ++run) {
    TDataManager manager;
    EXPECT_EQ(g_CalcDaemonIntf, manager.GetCalcDaemon());
    std::atomic<bool> stop = false;
    // Posts before the start, during the run and after the end, because it is stopped only once
    // WaitFor has returned. It must be joined before the manager and the flag, which it uses by
    // reference, go out of scope.
    std::thread flood([&] {
      while (!stop) {
        manager.AddAsset({"A" + std::to_string(run), 'B', 0}, {}, false, false);
        manager.Add(TinyBookAggregatedData{.AssetID = kPetr, .dBuyPrice = 1, .bHasBuy = true});
      }
    });
    // Of each four runs one never starts, one settles first, and two are released right after the
    // start, perhaps before the thread has done anything.
    if (run % 4 != 0) manager.Start();  // some never start
    if (run % 4 == 1) Settle(manager);
    manager.Release();
    manager.WaitFor();
    EXPECT_EQ(g_CalcDaemonThreadID, 0u);
    stop = true;
    flood.join();
  }
}

TEST_F(DataManager, FreesWhatComesAfterTheEnd) {
  TDataManager manager;
  manager.Start();
  Settle(manager);
  manager.Release();
  manager.WaitFor();
  const auto items = std::make_shared<TPageDataSerie>(TDataSerieIdentifier::CreateTrade(kPetr));
  for (int i = 0; i < 3; ++i) manager.AddDataSerieHistorySafe({}, items, false);
  // Three handovers would leave the count at 4 if the ended manager kept them. A count of 1 means
  // that only the test still holds the page.
  EXPECT_EQ(items.use_count(), 1);
  const auto guard = std::make_shared<int>();
  // The lambda owns a copy of the guard, so the count shows whether the call itself was destroyed
  // and not left in a queue.
  static_cast<TCalcDaemon*>(manager.GetCalcDaemon())->Call(WM_REMOVE_ASSET, [guard] {});
  EXPECT_EQ(guard.use_count(), 1);
}

// However many producers there are and whatever fails, the newest value of each item arrives.
TEST_F(DataManager, AppliesTheLatestOfEachItem) {
  MakeSeries();
  // As 5 divides 20, a given minute of a producer falls on the same asset in each round. That
  // makes 20 keys for each producer, written 100 times each, and rounds 1,981 to 2,000 hold the
  // last value of every one. Round 1,981 of producer 0, for example, ends as "0X1 1".
  constexpr int producers = 8, assets = 5, rounds = 2'000, minutes = 20;
  const auto name = [](int producer, int round) {
    return std::to_string(producer) + "X" + std::to_string(round % assets);
  };
  TDataManager manager;
  manager.Start();
  // One index covers both parts of the name: 7 gives producer 7 / 5 = 1 and asset 7 % 5 = 2, so
  // "1X2".
  for (int i = 0; i < producers * assets; ++i)
    manager.AddAsset({name(i / assets, i % assets), 'B', 0}, {}, true, false);
  ASSERT_TRUE(test::WaitFor([] { return CalcAssetCount == producers * assets; }));
  std::vector<std::thread> threads;
  for (int producer = 0; producer < producers; ++producer) {
    threads.emplace_back([&, producer] {
      for (int round = 1; round <= rounds; ++round) {
        const std::string ticker = name(producer, round);
        QuoteRec quote{.dtDate = 45'000.0, .nQuoteNumber = static_cast<uint32_t>(round % minutes)};
        quote.dClose = round;
        manager.AddQuoteSignalSafe({{ticker, 'B', 0}, TDataSerieLevel::Minute, 1, 1}, quote, 1);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  const auto isComplete = [&] {
    std::lock_guard lock(g_Records.Lock);
    for (int producer = 0; producer < producers; ++producer) {
      for (int round = rounds - minutes + 1; round <= rounds; ++round) {
        const std::string key = name(producer, round) + " " + std::to_string(round % minutes);
        // A key that has not arrived yet is created here with 0, which equals none of these
        // rounds, so the wait goes on.
        if (g_Records.Closes[key] != round) return false;
      }
    }
    return true;
  };
  EXPECT_TRUE(test::WaitFor(isComplete));
}

TSerieSignal Candle(TDateTime date, uint32_t number, double close) {
  QuoteRec quote{.nQuoteNumber = number};
  quote.dtDate = date;
  quote.dClose = close;
  return {quote};
}

TEST(SerieSignals, NewItemsReplaceThoseTheyCorrect) {
  const TSerieSignal cancel{TQuoteIdentifier{45'000.5, 1}};
  // Each case meets a waiting candle of 45,000.5 with number 1. Minute candles are matched by
  // their time: at 45,000.6 both stay although the number is the same. Day candles are matched by
  // the day: 45,000.6 replaces the waiting one despite its other number, and 45,001.5 is added. A
  // cancel takes the place of the candle it names.
  struct {
    TDataSerieLevel level;
    TSerieSignal next;
    std::vector<TQuoteType> expected;
  } const cases[] = {
      {TDataSerieLevel::Minute, Candle(45'000.5, 1, 2), {TQuoteType::Quote}},
      {TDataSerieLevel::Minute, Candle(45'000.6, 1, 2), {TQuoteType::Quote, TQuoteType::Quote}},
      {TDataSerieLevel::Minute, cancel, {TQuoteType::QuoteCancel}},
      {TDataSerieLevel::Day, Candle(45'000.6, 2, 2), {TQuoteType::Quote}},
      {TDataSerieLevel::Day, Candle(45'001.5, 1, 2), {TQuoteType::Quote, TQuoteType::Quote}},
  };
  for (const auto& [level, next, expected] : cases) {
    // Tracking is set only on the waiting item, so the merge must keep it when the newer one comes
    // without it.
    TSerieSignals waiting{{kPetr, level, 1, 1}, {Candle(45'000.5, 1, 1)}, {.bTracking = true}};
    TSerieSignalsRule::Merge(waiting, {waiting.DataSerieID, {next}});
    std::vector<TQuoteType> types;
    for (const TSerieSignal& signal : waiting.lstSignals) types.push_back(signal.QuoteType());
    EXPECT_EQ(types, expected);
    EXPECT_TRUE(waiting.TimeStamp.bTracking);
    // The newest signal has to be the last one. A cancel has no close to compare, so that case
    // passes here.
    const auto* const quote = std::get_if<QuoteRec>(&waiting.lstSignals.back().Value);
    EXPECT_TRUE(!quote || quote->dClose == 2);
  }
}

// The values of a lost connection are old, those of the others are not.
TEST_F(DataManager, DropsWaitingQuotesOfALostConnection) {
  // Not started, so no thread empties the queue and the test can take out by itself what was left.
  TDataManager manager;
  for (const char exchange : {'B', 'F'})
    manager.AddQuoteSignalSafe({{"X", static_cast<uint8_t>(exchange), 0}, TDataSerieLevel::Day, 1, 1},
                               QuoteRec{}, 0);
  manager.ClearCalcPendingQuotes({{'B', 1, 0}});
  auto& waiting = static_cast<TCalcDaemon*>(manager.GetCalcDaemon())->Loader().Queues().Quotes;
  const auto left = waiting.Get();
  ASSERT_TRUE(left);
  EXPECT_EQ(left->DataSerieID.AssetID.nBolsa, 'F');
  EXPECT_FALSE(waiting.Get());
}

TEST_F(DataManager, SubscribesABookForItsFirstClientAndUntilItsLast) {
  TDataManager manager;
  manager.Start();
  const auto asked = [&](const char* what) {
    Settle(manager);
    return m_Scene.Feed.Count(std::string(what) + " PETR4_B_0");
  };
  // Must not count below zero, or the first real client would not bring the count to 1 and nothing
  // would be sent. After it the count goes 2, then 1, and only the last call brings it to 0 and
  // unsubscribes.
  manager.UnsubscribeBook(kPetr);  // of nobody
  for (int i = 0; i < 2; ++i) manager.SubscribeBook(kPetr);
  manager.UnsubscribeBook(kPetr);
  EXPECT_EQ(asked("SubscribeBook"), 1);
  EXPECT_EQ(asked("UnsubscribeBook"), 0);
  manager.UnsubscribeBook(kPetr);
  EXPECT_EQ(asked("UnsubscribeBook"), 1);
  EXPECT_EQ(asked("SubscribeMiniBook"), 0);
}

TEST_F(DataManager, ParksWhatNobodyWatchesAndBringsItBack) {
  TDataManager manager({.nUnwatched = std::chrono::milliseconds(50)});
  ICalcDaemon& daemon = *manager.GetCalcDaemon();
  // Returns a check and not a result, so that it can be waited for or called at once with a
  // further pair of brackets.
  const auto wasAsked = [&](const std::string& what, int times) {
    return [&, what, times] { return m_Scene.Feed.Count(what + " PETR4_B_0") == times; };
  };
  manager.Start();
  // The asset is still parked later on, so this has to be remembered until the asset is made.
  daemon.AddToUnsubscribeCandidates(kPetr, false);  // before there is an asset
  manager.AddAsset(kPetr, {}, false, false);
  EXPECT_TRUE(test::WaitFor(wasAsked("UnSubscribeDataSerie", 1)));
  EXPECT_TRUE(test::WaitFor([&] { return m_Scene.Loader.nParked == 1; }));
  EXPECT_TRUE(wasAsked("SubscribeDataSerie", 1)());

  daemon.RemoveFromUnsubscribeCandidates(kPetr);
  daemon.RemoveFromUnsubscribeCandidates(kPetr);  // it is back already
  EXPECT_TRUE(test::WaitFor(wasAsked("SubscribeDataSerie", 2)));
  Settle(manager);
  // The wait above ended as soon as the count was 2. This second look, after all work is done,
  // would find a third subscription caused by the repeated call.
  EXPECT_TRUE(wasAsked("SubscribeDataSerie", 2)());
}

TEST_F(DataManager, FollowsPriceBandsOnDemand) {
  const TAssetIdentifier banded{"BTCUSD", 'c', 0};
  TDataManager manager;
  manager.Start();
  manager.AddAsset(banded, {}, false, false);
  Settle(manager);
  const auto asked = [&] { return m_Scene.Feed.Count("SubscribeTunnel BTCUSD_c_0"); };
  // Making the asset may already have subscribed, so the test compares with this count and not
  // with zero.
  const int atStart = asked();
  // The second asset was never added. Its request must do no harm to the thread, and the count,
  // which is for BTCUSD alone, must rise by just one.
  for (const TAssetIdentifier& asset : {banded, TAssetIdentifier{"ETHUSD", 'c', 0}}) {
    SafePostThreadMessage(g_CalcDaemonThreadID, WM_REQUEST_TUNNEL_SUBSCRIBE,
                          std::make_unique<TAssetIdentifier>(asset), 0, 1);
  }
  Settle(manager);
  EXPECT_EQ(asked(), atStart + 1);
}

// Who shows local times, and series whose candles end with the clock, hear of it on their own thread.
TEST_F(DataManager, TellsOfClocksThatWereSet) {
  struct TListener final : ITimeZoneNotifiable {
    void LocalTimeChanged() override { nThread = platform::CurrentThreadId(); }
    std::atomic<uint32_t> nThread = 0;
  } listener;
  CreateTimeZoneManager();
  g_TimeZoneManager.load()->AddSubscribe(&listener);
  MakeSeries();
  TDataManager manager;
  manager.Start();
  manager.AddAsset(kPetr, {}, true, false);
  manager.NotifyTimeZoneChange();
  const TDataSerieIdentifier minutes{kPetr, TDataSerieLevel::Minute, 1, 1};
  // The first series belongs to an asset that does not exist. It has to be passed over without
  // keeping the second from its reset.
  manager.NotifyResetCandleCloseTimer({{{"NONE", 'B', 0}, TDataSerieLevel::Minute, 1, 1}, minutes});
  Settle(manager);
  EXPECT_EQ(listener.nThread, g_CalcDaemonThreadID);
  EXPECT_THAT(g_Records.Requests, ElementsAre("ResetCandleCloseTimer " + minutes.ToString()));
  // The listener is a local and stays subscribed, so the time zone manager has to go before it
  // does.
  DestroyTimeZoneManager();
}

TEST_F(DataManager, SavesNothingMoreOfARemovedAsset) {
  MakeSeries();
  TDataManager manager;
  manager.Start();
  manager.AddAsset(kPetr, {}, true, false);
  // The series must exist before the removal, or there would be nothing to discard.
  Settle(manager);
  manager.RemoveAsset(kPetr);
  Settle(manager);
  EXPECT_THAT(g_Records.Requests, ElementsAre("DiscardSeries"));
}

TEST_F(DataManager, HostsSubscribeWhileAssetsAreMade) {
  constexpr int hosts = 4, assets = 500;
  // With 1 ms an asset can be parked between a host's two calls, so parking, bringing back and
  // making assets overlap across the four hosts.
  TDataManager manager({.nUnwatched = std::chrono::milliseconds(1)});
  manager.Start();
  std::vector<std::thread> threads;
  for (int host = 0; host < hosts; ++host) {
    threads.emplace_back([&] {
      for (int i = 0; i < assets; ++i) {
        const TAssetIdentifier asset{"A" + std::to_string(i), 'B', 0};
        manager.AddAsset(asset, {}, false, false);
        manager.GetCalcDaemon()->AddToUnsubscribeCandidates(asset, false);
        manager.GetCalcDaemon()->RemoveFromUnsubscribeCandidates(asset);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  const auto allAreSubscribed = [&] {
    for (int i = 0; i < assets; ++i) {
      const std::string asset = " A" + std::to_string(i) + "_B_0";
      // How often an asset is parked depends on timing, so the totals vary. One subscription more
      // than there were ends, such as 3 and 2, means that it is subscribed now.
      if (m_Scene.Feed.Count("SubscribeDataSerie" + asset) !=
          m_Scene.Feed.Count("UnSubscribeDataSerie" + asset) + 1)
        return false;
    }
    return true;
  };
  EXPECT_TRUE(test::WaitFor(allAreSubscribed));
}

TEST_F(DataManager, StartsTheRequestsOfAConnection) {
  TDataManager manager;
  auto& daemon = static_cast<TCalcDaemon&>(*manager.GetCalcDaemon());
  manager.Start();
  const DataSerieRequest request{.DataSerieID = TDataSerieIdentifier::CreateTrade(kPetr)};
  // Starts as the opposite of what is expected, so a call that never ran would be noticed.
  bool sent = true;
  daemon.Call(1, [&] { sent = daemon.RequestQuoteSerieFromServer(request); });
  Settle(manager);
  EXPECT_FALSE(sent);

  // Another exchange starts first. The refused request was kept, but it is for B and must go on
  // waiting until B starts, when it is sent without being asked for again.
  daemon.StartDataRequest(BrevantiServiceType::Lumeran, {{'F', 1, 0}}, false);
  Settle(manager);
  EXPECT_EQ(m_Scene.Feed.Count("StartDataRequest F"), 1);
  EXPECT_EQ(m_Scene.Feed.Count("RequestQuoteSerie PETR4_B_0"), 0);
  daemon.StartDataRequest(BrevantiServiceType::Lumeran, {{'B', 1, 0}}, false);
  Settle(manager);
  EXPECT_EQ(m_Scene.Feed.Count("RequestQuoteSerie PETR4_B_0"), 1);
  daemon.Call(1, [&] { sent = daemon.RequestQuoteSerieFromServer(request); });
  Settle(manager);
  EXPECT_TRUE(sent);

  manager.AddConnectionStateSafe({.csState = TConnectionState::csDisconnected, .arExchanges = {{'B', 1, 0}}});
  daemon.Call(1, [&] { sent = daemon.RequestQuoteSerieFromServer(request); });
  Settle(manager);
  EXPECT_FALSE(sent);  // until the next start
}

TEST_F(DataManager, AnAssetWithoutAnExchangeGetsOneLater) {
  TDataManager manager;
  auto& daemon = static_cast<TCalcDaemon&>(*manager.GetCalcDaemon());
  manager.AddAsset({"PETR4", ' ', 0}, {}, false, false);
  manager.Start();
  Settle(manager);
  daemon.Call(1, [&] {
    TCalcDataLoader& loader = daemon.Loader();
    TCalcAsset* const asset = loader.FindAsset({"PETR4", ' ', 0});
    // Looking for the ticker with a real exchange finds the asset that had none and gives it that
    // exchange. It stays the same object, so pointers to it hold, but the blank identifier no
    // longer leads to it.
    EXPECT_EQ(loader.FindAsset(kPetr), asset);
    EXPECT_EQ(asset->GetAssetID(), kPetr);
    EXPECT_EQ(loader.FindAsset({"PETR4", ' ', 0}), nullptr);
    EXPECT_EQ(loader.GetAsset({"PETR4", 'r', 0}), nullptr);  // replays come another way
    EXPECT_EQ(loader.GetAsset({"PE TR4", 'B', 0}), nullptr);
    // The two refused identifiers must not have left an asset behind.
    EXPECT_EQ(loader.AssetList().size(), 1u);
  });
  Settle(manager);
}

// Requests

TEST(SerieRequests, TheMostUrgentComesFirst) {
  const auto request = [](uint32_t priority, int32_t id, bool isRequest = true,
                          TRequestSerieType type = TRequestSerieType::rstQuote, int64_t parent = 0) {
    return RequestSerieRec{
        .ReqType = type, .bRequest = isRequest, .nID = id, .nPriority = priority, .nParentID = parent};
  };
  using enum TRequestSerieType;
  TUrgentFirst waiting;
  // The ids are the expected places. Priority 2 goes before 5, and within 5 the lower id goes
  // first. Within 10 the quote comes before the indicators, which follow their parents 1 and 2,
  // and the adjustment comes after them. The unrequest is last even though its priority is 1.
  waiting.Put({request(1, 9, false), request(5, 4), request(5, 3), request(10, 8, true, rstAdjustment),
               request(10, 7, true, rstIndicator, 2), request(10, 6, true, rstIndicator, 1), request(10, 5),
               request(2, 2)});
  std::vector<int32_t> order;
  while (!waiting.Empty()) order.push_back(waiting.Take().nID);
  EXPECT_THAT(order, ElementsAre(2, 3, 4, 5, 6, 7, 8, 9));
}

TEST_F(DataManager, ARequestThatIsTakenBackNeverRuns) {
  MakeSeries();
  const TDataSerieIdentifier minutes{kPetr, TDataSerieLevel::Minute, 1, 1};
  const TDataSerieIdentifier days{kPetr, TDataSerieLevel::Day, 1, 1};
  TDataManager manager;
  // Nothing runs before the start below, so each of these is still waiting when it is taken back.
  manager.RequestDataSerie(minutes, {}, {}, 5, {});
  manager.RequestDataSerie(days, {}, {}, 7, {});
  manager.RequestAdjustmentData(kPetr);
  manager.UnrequestAdjustmentData(kPetr);
  auto& requests = static_cast<TCalcDaemon*>(manager.GetCalcDaemon())->Requests();
  for (const int id : {6, 7})
    requests.Send({.ReqType = TRequestSerieType::rstIndicator, .DataSerieID = days, .nID = id});
  // The first call takes the waiting request out and says so; the second finds nothing left to
  // take.
  EXPECT_TRUE(manager.TryUnrequestIndicatorDataSerie(kPetr, 6));
  EXPECT_FALSE(manager.TryUnrequestIndicatorDataSerie(kPetr, 6));
  // Request 7 is still waiting, so both vanish without a trace. Nothing is waiting for 8, so its
  // unrequest has to go through to the series.
  for (const int id : {7, 8})
    manager.UnrequestIndicatorDataSerie(id, days, {});  // the second has run already
  manager.UnrequestDataSerie(minutes);
  // The call above has already removed the waiting request for minutes, so there is nothing to
  // clear, yet its unrequest is still delivered.
  EXPECT_FALSE(manager.ClearRequestsDataSerie(minutes));
  manager.Start();
  EXPECT_TRUE(test::WaitFor([] {
    std::lock_guard lock(g_Records.Lock);
    return g_Records.Requests.size() == 3;
  }));
  // Three records end the wait: days requested, minutes unrequested and 8 unrequested. Settling
  // gives a wrong fourth one time to show up before the list is compared.
  Settle(manager);
  EXPECT_THAT(g_Records.Requests,
              testing::UnorderedElementsAre(testing::StartsWith("[Request] | " + days.ToString()),
                                            testing::StartsWith("[Unrequest] | " + minutes.ToString()),
                                            testing::EndsWith("MainID=8")));
}

}  // namespace
}  // namespace kestro
