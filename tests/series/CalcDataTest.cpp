/*
 * Follows quotes, histories and requests through the calculation thread and checks what a reader
 * gets and what the server is asked for. The first test goes the whole way, from a reader's series
 * through TDataManager and back as window messages. The others share a fixture in which
 * THistoryFeed stands in for the server and records requests, subscriptions and checksums. Work is
 * posted to the thread and done later, so a test settles the manager, or waits, before it looks.
 * The globals that point to manager, feed and loader are set before the thread starts and cleared
 * after it has ended.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <semaphore>

#include "assets/DataU.h"
#include "calc/CalcAdjustManagerU.h"
#include "calc/CalcScene.h"
#include "core/WindowMessages.h"
#include "datafeed/FakeClients.h"
#include "dataload/SerieResultsU.h"
#include "pages/PageDataSerieU.h"
#include "series/CalcDataU.h"
#include "series/TestSeries.h"

namespace kestro {
namespace {

constexpr TDateTime kMorning = 45'000 + 11.0 / 24;

QuoteRec Minute(int minute, double close) {
  QuoteRec candle;
  candle.dtDate = kMorning + minute / 1440.0;
  candle.dClose = close;
  return candle;
}

class TLoader final : public test::TIdleDataLoader {
 public:
  explicit TLoader(TSerieResults& results) : m_Results(results) {}
  TSerieResults* SerieResults() override { return &m_Results; }

 private:
  TSerieResults& m_Results;
};

// From a reader on the connector thread to the calculation thread, and back with what the server sends.
TEST(CalcData, KeepsTheSeriesThatAreRead) {
  test::TCalcScene scene;
  g_bAllowAssetData = true;
  test::RunOnThread([&] {
    const std::unique_ptr<TAsset> asset = scene.Make("PETR4", 'B');
    asset->SetData(std::make_unique<TData>(*asset, test::HomeFolder() + "/"));
    // The window's handler needs the results and the results need the window's id, so the handler
    // goes through a pointer that is filled in once both exist. No message may be dispatched
    // before that.
    TSerieResults* target = nullptr;
    platform::Window window(
        [&](platform::Message& message) { target->ProcessMessage(message.id, "Test : "); });
    TSerieResults results(window.Id(), [&](const TAssetIdentifier&) { return asset.get(); });
    target = &results;
    TLoader loader(results);
    g_DataLoader = &loader;

    TDataManager manager;
    g_DataManager = &manager;
    manager.Start();
    TData& data = *asset->Data();
    const int32_t minutes = data.Registrate(TDataSerieLevel::Minute, 1, 1, nullptr);
    const TDataSerieIdentifier id = data.GetDataSerieID(minutes);
    test::Settle(manager);
    for (int minute = 10; minute < 15; ++minute) manager.AddQuoteSignalSafe(id, Minute(minute, 1), 1);
    EXPECT_TRUE(test::WaitFor([&] { return data.GetCount(minutes) == 5; }));

    const auto history = std::make_shared<TPageDataSerie>(id);
    // Minutes 0 to 11 overlap the live ones at 10 and 11: 12 + 5 - 2 = 15 items. In the overlap
    // the history wins, so index 11 closes at 2, and index 12, which came live only, at 1.
    for (int minute = 0; minute < 12; ++minute) {
      const QuoteRec candle = Minute(minute, 2);
      history->Add(&candle);
    }
    DataSerieRequest request;
    request.DataSerieID = id;
    request.nCandles = 10'000;
    manager.AddDataSerieHistorySafe(request, history, false);
    EXPECT_TRUE(test::WaitFor([&] { return data.GetCount(minutes) == 15; }));
    EXPECT_EQ(data.GetValues(11, minutes, false).dClose, 2);
    EXPECT_EQ(data.GetValues(12, minutes, false).dClose, 1);

    manager.AddQuoteCancelSafe(id, TQuoteIdentifier::FromDate(Minute(14, 0).dtDate));
    EXPECT_TRUE(test::WaitFor([&] { return data.GetCount(minutes) == 14; }));
    manager.Release();
    manager.WaitFor();
    g_DataManager = nullptr;
    g_DataLoader = nullptr;
  });
}

// Keeps the requests that a market-data client would get.
class THistoryFeed final : public test::TIdleDataFeed {
 public:
  THistoryFeed() {
    // Nothing is locked in here: RequestFromLumeran holds m_Lock until the end mark has come
    // through, and waiting for the lock would block both for good. The hook is in place before the
    // client starts, so that no message slips by.
    test::g_OnClientMessage = [this](const std::string&, platform::Message& message) {
      if (message.id == WM_DATA_SERIE_REQUEST) m_Requests.push_back(*message.Take<DataSerieRequest>());
      if (message.id == WM_DATA_SERIE_CHECKSUM)
        m_Checksums.push_back(message.Take<DataSerieChecksumRequest>()->DataSerieID);
      if (message.id == kEndOfCall) m_EndOfCall.release();
      return true;
    };
    m_Client.emplace(0, nullptr, BrevantiServiceType::Lumeran, TConnectionMode::cmDefault, 0);
    m_Client->Start();
  }
  ~THistoryFeed() {
    // The client goes first, since it may still deliver messages to the hook, which uses this
    // object.
    m_Client.reset();
    test::g_OnClientMessage = nullptr;
  }
  void RequestFromLumeran(const TServerRequest& request, TLumeranCall call) override {
    std::lock_guard lock(m_Lock);
    if (request.strName == "SubscribeDataSerie") ++m_Subscriptions[request.strParameters];
    call(*m_Client);
    // The mark goes in behind whatever the call sent, so once the semaphore is released those
    // messages have been recorded. This relies on the client handling its messages in order.
    m_Client->Request(kEndOfCall);
    m_EndOfCall.acquire();
  }
  // The periods that were asked for since the last call.
  std::vector<std::pair<TQuoteIdentifier, TQuoteIdentifier>> Take(const TDataSerieIdentifier& serie) {
    std::lock_guard lock(m_Lock);
    std::vector<std::pair<TQuoteIdentifier, TQuoteIdentifier>> periods;
    // The whole list is emptied, not just the part that matches: requests for other series are
    // dropped unseen.
    for (const DataSerieRequest& request : std::exchange(m_Requests, {}))
      if (request.DataSerieID == serie) periods.push_back({request.qidBegin, request.qidEnd});
    return periods;
  }
  int Subscriptions(const std::string& serie) {
    std::lock_guard lock(m_Lock);
    return m_Subscriptions[serie];
  }
  std::vector<TDataSerieIdentifier> Checksums() {
    std::lock_guard lock(m_Lock);
    return m_Checksums;
  }

 private:
  static constexpr uint32_t kEndOfCall = 1;
  std::mutex m_Lock;
  std::vector<DataSerieRequest> m_Requests;
  std::vector<TDataSerieIdentifier> m_Checksums;
  std::map<std::string, int> m_Subscriptions;
  std::binary_semaphore m_EndOfCall{0};
  std::optional<test::TFakeClient<TCustomLumeranClient>> m_Client;
};

// The series of one asset, on a calculation thread whose server has told it to start.
class CalcSeries : public testing::Test {
 protected:
  CalcSeries() {
    g_bAllowAssetData = true;
    g_DataFeeder = &Feed;
    g_DataManager = &Manager;
    Manager.Start();
    Manager.GetCalcDaemon()->StartDataRequest(BrevantiServiceType::Lumeran, {}, false);
  }
  ~CalcSeries() {
    Manager.Release();
    Manager.WaitFor();
    g_DataManager = nullptr;
    g_DataFeeder = nullptr;
  }
  TCalcDaemon& Daemon() { return static_cast<TCalcDaemon&>(*Manager.GetCalcDaemon()); }
  // Runs the function with the data, if there is any.
  void WithData(const std::function<void(TCalcData*)>& function) {
    // A null pointer means that the asset has no data at the moment. Callers read what the
    // function stored in their locals straight afterwards, so the manager is settled before
    // returning.
    Daemon().Call(1, [&] { function(static_cast<TCalcData*>(Daemon().Loader().FindData(Petr))); });
    test::Settle(Manager);
  }
  // The end is exclusive: 10 and 20 give the minutes 10 to 19. It comes back when the queue of
  // histories is empty and the manager has settled, so a test can look at the result at once.
  void AddHistory(const TDataSerieIdentifier& id, int from, int to) {
    const auto history = std::make_shared<TPageDataSerie>(id);
    for (int minute = from; minute < to; ++minute) {
      const QuoteRec candle = Minute(minute, 2);
      const IntraSignal trade{.dtDate = candle.dtDate, .dPrice = 2};
      history->Add(id.IsTradeSerie() ? static_cast<const void*>(&trade) : &candle);
    }
    Manager.AddDataSerieHistorySafe({.DataSerieID = id}, history, false);
    EXPECT_TRUE(test::WaitFor([&] { return Daemon().Loader().Queues().Histories.GetCount() == 0; }));
    test::Settle(Manager);
  }
  static TQuoteIdentifier At(int minute) { return TQuoteIdentifier::FromDate(Minute(minute, 0).dtDate); }

  const TAssetIdentifier Petr{"PETR4", 'B', 0};
  const TDataSerieIdentifier Minutes{Petr, TDataSerieLevel::Minute, 1, 1};
  test::TCalcScene Scene;
  THistoryFeed Feed;
  // Declared last and so destroyed first, while the feed and the scene still exist. With nUnread
  // at zero an unread series can go at the next release timer instead of after a while.
  TDataManager Manager{{.nUnread = std::chrono::milliseconds(0)}};
};

TEST_F(CalcSeries, AskForWhatAReaderLacks) {
  using TPeriods = std::vector<std::pair<TQuoteIdentifier, TQuoteIdentifier>>;
  // The cases build on each other. The first finds nothing and asks for the reader's whole range;
  // minutes 10 to 19 arrive after it. From 5 on, just 5 up to the item before 10 is missing. With
  // both bounds given, as in 12 to 14, the server is asked although the items are here.
  const TQuoteIdentifier none = TQuoteIdentifier::Empty(), open;
  const struct {
    TQuoteIdentifier start, end;
    TPeriods expected;
  } cases[] = {{At(10), open, {{At(10), open}}},          // nothing is here yet
               {At(5), open, {{At(5), At(10).Prior()}}},  // older items
               {At(12), open, {}},                        // are here
               {At(12), At(14), {{At(12), At(14)}}},      // somebody wants to be sure
               {none, At(14), {}}};
  for (size_t index = 0; const auto& [start, end, expected] : cases) {
    SCOPED_TRACE(index);
    Manager.RequestDataSerie(Minutes, start, end, 5, {});
    test::Settle(Manager);
    EXPECT_EQ(Feed.Take(Minutes), expected);
    if (index++ == 0) AddHistory(Minutes, 10, 20);
  }
}

TEST_F(CalcSeries, OfLessThanADayComeAnewOnRequest) {
  Manager.RequestDataSerie(Minutes, At(10), {}, 5, {});
  test::Settle(Manager);
  AddHistory(Minutes, 10, 20);
  WithData([](TCalcData* data) { data->AddQuoteDaily({}); });
  // Forgets the first request, so that the one counted at the end can only come from the removal.
  Feed.Take(Minutes);
  // The removal empties the minutes, keeps the day and leads to exactly one new request.
  SafePostThreadMessage(g_CalcDaemonThreadID, WM_REMOVE_ASSET_INTRA,
                        std::make_unique<RemoveIntraRequest>(Petr, kMorning));
  WithData([&](TCalcData* data) {
    EXPECT_EQ(data->FindDataSerie(Minutes)->Count(), 0);
    EXPECT_EQ(data->DailyCount(), 1);
  });
  EXPECT_EQ(Feed.Take(Minutes).size(), 1u);
}

TEST_F(CalcSeries, GoWhenNobodyReadsThem) {
  const auto release = [&] {
    WithData([&](TCalcData*) { Daemon().Loader().ReleaseWatch().OnReleaseTimer(); });
  };
  const auto exists = [&] {
    bool found = false;
    WithData([&](const TCalcData* data) { found = data && data->FindDataSerie(Minutes); });
    return found;
  };
  Manager.UnrequestDataSerie(Minutes);  // of an asset that there is not, or no more
  test::Settle(Manager);
  WithData([&](TCalcData* data) {
    EXPECT_FALSE(data);
    EXPECT_TRUE(Daemon().Loader().AssetList().empty());
  });
  // Losing the last reader is not enough; the series goes when the release timer runs. What
  // arrives late finds no series, and the second round shows that a request still brings it back
  // and that it can go again.
  for (int time = 0; time < 2; ++time) {
    Manager.RequestDataSerie(Minutes, {}, {}, 5, {});
    release();
    EXPECT_TRUE(exists());
    Manager.UnrequestDataSerie(Minutes);
    EXPECT_TRUE(exists());
    release();
    EXPECT_FALSE(exists());
    AddHistory(Minutes, 0, 5);  // late
    Manager.AddQuoteSignalSafe(Minutes, Minute(1, 1), 1);
  }
  Manager.RequestDataSerie(Minutes, {}, {}, 5, {});
  test::Settle(Manager);
  WithData([&](TCalcData* data) {  // an old wish to be rid of it
    // Time stamp 1 is older than the request above, so the wish is ignored and the series outlives
    // the release.
    data->Unrequest({.bRequest = false, .DataSerieID = Minutes, .nTimeStamp = 1});
  });
  release();
  EXPECT_TRUE(exists());
}

TEST_F(CalcSeries, AreComparedWithTheServerOnRequest) {
  Manager.RequestDataSerie(Minutes, {}, {}, 5, {});
  test::Settle(Manager);
  // The reader asked for minutes, yet it is the daily series of the asset that gets compared.
  SafePostThreadMessage(g_CalcDaemonThreadID, WM_CHECK_CHECKSUM_ASSET,
                        std::make_unique<TAssetIdentifier>(Petr));
  EXPECT_TRUE(test::WaitFor([&] { return Feed.Checksums().size() == 1; }));
  Manager.ClearChecksum({});
  EXPECT_EQ(Feed.Checksums(), std::vector({TDataSerieIdentifier{Petr, TDataSerieLevel::Day, 1, 1}}));
}

// Their end is the last one that the daily quote knows, which may come later than a reader.
TEST_F(CalcSeries, OfTradesAreLoadedOnceTheirEndIsKnown) {
  const auto trades = TDataSerieIdentifier::CreateTrade(Petr);
  Manager.RequestDataSerie(trades, {}, {}, 5, {});
  test::Settle(Manager);
  EXPECT_TRUE(Feed.Take(trades).empty());
  QuoteRec day;
  day.dtDate = CurrentDate() - 1 + 0.5;
  // The first daily quote, of yesterday noon, releases one request that ends at its time. The same
  // quote again asks for nothing.
  for (int time = 0; time < 2; ++time) {
    Manager.AddQuoteSignalSafe({Petr, TDataSerieLevel::Day, 1, 1}, day, 1);
    test::Settle(Manager);
    const auto periods = Feed.Take(trades);
    ASSERT_EQ(periods.size(), time == 0 ? 1u : 0u);
    for (const auto& [begin, end] : periods) EXPECT_EQ(end, TQuoteIdentifier::FromDate(day.dtDate));
  }
}

// A dividend counts against the close of the day before it, which may come last.
TEST_F(CalcSeries, AreAdjustedOnceTheDaysBeforeAnEventAreThere) {
  const TDataSerieIdentifier days{Petr, TDataSerieLevel::Day, 1, 1};
  const TDateTime event = DatePartOf(kMorning);
  // What a price of 10 on the day before the event becomes. It stays 10 while that day's close is
  // missing, although the dividend is entered, and turns into 11 when the close of 10 arrives.
  const auto valueBefore = [&] {
    double value = 0;
    WithData(
        [&](TCalcData* data) { value = data->AddAdjustPrice(10, event - 1, TDataserieAdjustType::datBoth); });
    return value;
  };
  Manager.RequestDataSerie(days, {}, {}, 5, {});
  test::Settle(Manager);
  QuoteMarkRec day;
  day.dClose = 10;
  day.dtDate = event;
  Manager.AddQuoteSignalSafe(days, day, 1);
  test::Settle(Manager);
  WithData([&](TCalcData*) {
    Daemon().AdjustManager()->GetAdjustAsset(Petr)->AddAdjustEntry({.atTipo = AdjustType::ajtDividendo,
                                                                    .dValue = 1,
                                                                    .dtAjuste = event,
                                                                    .bSoma = true,
                                                                    .bAfetaPreco = true});
  });
  EXPECT_EQ(valueBefore(), 10);
  day.dtDate = event - 1;
  const auto history = std::make_shared<TPageDataSerie>(days);
  history->Add(&day);
  Manager.AddDataSerieHistorySafe({.DataSerieID = days}, history, false);
  EXPECT_TRUE(test::WaitFor([&] { return valueBefore() == 11; }));
}

TEST_F(CalcSeries, ComeAgainAfterALostConnection) {
  const std::string minutes = "Level=Minute Offset=1 Factor=1";
  Manager.RequestDataSerie(Minutes, {}, {}, 5, {});
  AddHistory(Minutes, 0, 10);
  Feed.Take(Minutes);
  for (const auto service : {BrevantiServiceType::Replay, BrevantiServiceType::Lumeran}) {
    SCOPED_TRACE(BrevantiServiceTypeToString(service));
    // Subscriptions add up over the whole test, so the difference counts. Losing the Replay
    // service touches nothing, while losing Lumeran and logging in again gives one new
    // subscription and one new request; isOurs is compared as 0 or 1.
    const int before = Feed.Subscriptions(minutes);
    const bool isOurs = service == BrevantiServiceType::Lumeran;
    for (const auto state : {TConnectionState::csDisconnected, TConnectionState::csConnectedLogged})
      Manager.AddConnectionStateSafe({.csState = state, .nstClient = service});
    Manager.GetCalcDaemon()->StartDataRequest(service, {}, false);
    test::Settle(Manager);
    EXPECT_EQ(Feed.Subscriptions(minutes) - before, isOurs);
    EXPECT_EQ(Feed.Take(Minutes).size(), isOurs);
  }
}

// Up to the time of the replay and not an item further.
TEST_F(CalcSeries, ServeReplaysFromWhatIsHere) {
  const auto trades = TDataSerieIdentifier::CreateTrade(Petr);
  for (const TDataSerieIdentifier& id : {trades, Minutes}) {
    Manager.RequestDataSerie(id, At(0), {}, 5, {});
    AddHistory(id, 0, 20);
  }
  test::Settle(Manager);
  SetReplayClock({.dtReplaySignal = At(10).dtDate});
  // Both series hold minutes 0 to 19 and the clock stands at 10. An end at 15 is therefore cut to
  // 10, and four candles then begin at 6, as the last item is not counted. For trades without a
  // start the number cuts nothing: 5 still gives 0 to 10. A start at -9 begins with the first item
  // there is, 0.
  const struct {
    TDataSerieIdentifier serie;
    TQuoteIdentifier begin, end;
    int candles, first, last;  // none: -1
  } cases[] = {
      {trades, {}, {}, 5, 0, 10},      {trades, At(3), {}, 0, 3, 10},   {trades, At(-9), At(4), 0, 0, 4},
      {Minutes, {}, At(15), 4, 6, 10}, {Minutes, At(10), {}, 0, -1, 0}, {trades, {}, At(-1), 0, -1, 0},
  };
  WithData([&](TCalcData* data) {
    for (size_t index = 0; const auto& [serie, begin, end, candles, first, last] : cases) {
      SCOPED_TRACE(index++);
      DataSerieRequest request{.DataSerieID = serie, .qidBegin = begin, .qidEnd = end, .nCandles = candles};
      // The request names exchange 'r' while the data is kept under 'B'; the answer must bear the
      // id that was asked for, not the one it was taken from.
      request.DataSerieID.AssetID.nBolsa = 'r';
      const std::shared_ptr<TPageDataSerie> answer = data->GetLocalDataSerie(request);
      ASSERT_EQ(answer != nullptr, first >= 0);
      if (!answer) continue;
      EXPECT_EQ(answer->DataSerieID(), request.DataSerieID);
      EXPECT_EQ(answer->FirstQuoteID(), At(first));
      EXPECT_EQ(answer->LastQuoteID(), At(last));
    }
  });
}

TEST_F(CalcSeries, KeepDaysWithoutATime) {
  Manager.RequestDataSerie({Petr, TDataSerieLevel::Day, 1, 1}, {}, {}, 5, {});
  test::Settle(Manager);
  WithData([&](TCalcData* data) {
    QuoteMarkRec day;
    day.dtDate = kMorning;
    day.dClose = 5;
    data->AddQuoteDaily(day);
    ASSERT_EQ(data->DailyCount(), 1);
    EXPECT_EQ(data->GetDailyQuote(0).Raw.dtDate, std::trunc(kMorning));
    EXPECT_EQ(data->GetDailyQuote(0).Quote.dClose, 5);
    // Reading a day outside the range throws, but the adjustment, counted from the end, is 0 where
    // there is no such day.
    for (const int index : {-1, 1}) EXPECT_THROW(data->GetDailyQuote(index), std::out_of_range);
    EXPECT_EQ(data->GetDailyAjuste(-2), 0);
  });

  // The quote has had nothing live yet, and takes what it can from them.
  const TDataSerieIdentifier days{Petr, TDataSerieLevel::Day, 1, 1};
  const auto history = std::make_shared<TPageDataSerie>(days);
  // Days 44,998 and 44,999 join 45,000. The quote still takes its close of 5 from the latest day,
  // and -2, the last day but one, now has an adjustment of 1.
  for (const int before : {2, 1}) {
    QuoteMarkRec day;
    day.dtDate = std::trunc(kMorning) - before;
    day.dClose = day.sAjuste = before;
    history->Add(&day);
  }
  Manager.AddDataSerieHistorySafe({.DataSerieID = days, .qidEnd = At(0)}, history, false);
  EXPECT_TRUE(test::WaitFor([&] {
    double close = 0;
    WithData([&](TCalcData* data) { close = data->Asset().GetQuote().GetClose(); });
    return close == 5;
  }));
  WithData([](const TCalcData* data) { EXPECT_EQ(data->GetDailyAjuste(-2), 1); });
}

// Of a kind that nobody knows there are days, so many together.
TEST_F(CalcSeries, AreDaysWhereThereIsNoSuchKind) {
  const TDataSerieIdentifier days{Petr, TDataSerieLevel::Day, 1, 1};
  Manager.RequestDataSerie(days, {}, {}, 5, {});
  test::Settle(Manager);
  WithData([&](TCalcData* data) {
    QuoteMarkRec day;
    for (day.dtDate = 45'000; day.dtDate < 45'007; day.dtDate = day.dtDate + 1) data->AddQuoteDaily(day);
    test::TCursor cursor;
    // Seven days in groups of 3 make 3 items. With an offset of 1 the factor drops from 4 to 1,
    // which is the id of the daily series requested above. The first case returns after Unreg to
    // show that the series can be had again.
    for (const auto& [offset, count] : {std::pair{3, 3}, {1, 7}, {3, 3}}) {
      TCustomDataSerie& serie = data->Registrate({Petr, TDataSerieLevel{77}, offset, 4}, &cursor);
      EXPECT_EQ(serie.DataSerieID(),
                (TDataSerieIdentifier{Petr, TDataSerieLevel::Day, offset, offset == 1 ? 1 : 4}));
      EXPECT_EQ(serie.Count(), count);
      EXPECT_EQ(data->FindDataSerie(serie.DataSerieID()), &serie);
      data->Unreg(serie, &cursor);
    }
  });
}

// The server did not answer in time. Without trades there is nothing to build candles from: they are asked
// for, and the answer may still come.
TEST_F(CalcSeries, WaitForTradesToBeBuiltFrom) {
  Manager.RequestDataSerie(Minutes, {}, {}, 5, {});
  test::Settle(Manager);
  WithData([&](TCalcData* data) {
    const TCustomDataSerie* const serie = data->FindDataSerie(Minutes);
    // The first call finds no trades and leaves the series updating; the second gives up waiting,
    // though the trade series is still there.
    for (const bool isWaiting : {true, false}) {
      data->CreateSerieLocally(Minutes);
      EXPECT_EQ(serie->IsUpdating(), isWaiting);
      EXPECT_TRUE(data->FindDataSerie(TDataSerieIdentifier::CreateTrade(Petr)));
    }
  });
}

TEST_F(CalcSeries, OfCoinsHaveNoCorporateEvents) {
  WithData([&](TCalcData*) {
    TCalcDataLoader& loader = Daemon().Loader();
    // One ticker on two exchanges: the exchange decides, not the name. Under 'Q' there is no
    // adjustment object, so code that uses AdjustAsset has to allow for null.
    for (const uint8_t exchange : {'B', 'Q'}) {
      const ICalcData* const data = loader.MakeData(*loader.GetAsset({"BTC", exchange, 0}));
      EXPECT_EQ(dynamic_cast<const TCalcData&>(*data).AdjustAsset() != nullptr, exchange == 'B');
    }
  });
}

}  // namespace
}  // namespace kestro
