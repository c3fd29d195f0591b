// What a market-data connection asks of its server, and what it does with the answers.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <mutex>

#include "calc/IPlayerTradeManager.h"
#include "core/CompressionU.h"
#include "datafeed/ITickerInfoRepoManager.h"
#include "marketdata/MarketDataScene.h"
#include "support/IdleHost.h"

namespace kestro {
namespace {

using standin::MarketDataFrame;
using standin::StopBit;
using test::RunOnThread;
using test::TMarketDataScene;
using test::WaitFor;
using testing::ElementsAre;

using TTexts = std::vector<std::string>;

TAssetIdentifier Asset(const std::string& ticker) { return {ticker, 'B', 0}; }
TDataSerieIdentifier Trades(const std::string& ticker) {
  return TDataSerieIdentifier::CreateTrade(Asset(ticker));
}
// The frame may go out only after this returns, so the tests wait for what the server has
// received.
void Subscribe(TMarketDataScene& scene, const std::string& ticker) {
  scene.client->Request(WM_SUBSCRIBE_DATASERIE,
                        TDataSerieSubscribeRequest{Trades(ticker), TFrequencySerieUpdate::fsuRealTime});
}
void Unsubscribe(TMarketDataScene& scene, const std::string& ticker) {
  scene.client->Request(WM_UNSUBSCRIBE_DATASERIE, Trades(ticker));
}

// The tickers of the frames that ask for a series, as they came; "-" stands before those that end one.
TTexts SeriesFrames(const TMarketDataScene& scene) {
  TTexts tickers;
  // In 02 4D 00 21 01 42 05 00 50 and so on, byte 4 says whether the series is wanted, byte 6 is
  // the low byte of the ticker's length and the ticker begins at byte 8. The cast keeps a length
  // over 127 from turning negative.
  for (const std::string& frame : scene.server.Received('M'))
    tickers.push_back((frame[4] ? "" : "-") + frame.substr(8, static_cast<uint8_t>(frame[6])));
  return tickers;
}
bool LastSeriesFrameIs(const TMarketDataScene& scene, const std::string& ticker) {
  return WaitFor([&] {
    const TTexts tickers = SeriesFrames(scene);
    return !tickers.empty() && tickers.back() == ticker;
  });
}
int64_t RequestID(const std::string& seriesFrame) {
  int64_t id = 0;
  // The eight bytes of the number stand before a last flag and the closing 03, hence 10 from the
  // end. They are copied because they need not be aligned.
  std::memcpy(&id, seriesFrame.data() + seriesFrame.size() - 10, sizeof id);
  return id;
}

TEST(LumeranSession, KeepsToThirtyOpenRequestsAndSendsTheNewestNext) {
  RunOnThread([] {
    TMarketDataScene scene;
    ASSERT_TRUE(WaitFor([&] { return scene.client->GetLogged(); }));
    // Without answers the requests stay open, so the thirty below fill the limit.
    scene.server.Misbehave({.silentOn = "M"});
    for (int ticker = 0; ticker < 30; ++ticker) Subscribe(scene, "RUNS" + std::to_string(ticker));
    ASSERT_TRUE(WaitFor([&] { return SeriesFrames(scene).size() == 30; }));
    for (const char* ticker : {"OLDER", "NEWER"}) {
      // Both of these stay in the client for now. Each is seen through its book request before the
      // next is made, so it is certain which one is the newer.
      Subscribe(scene, ticker);
      scene.client->Request(WM_SUBSCRIBE_BOOK, Asset(ticker));  // has no limit: a sign that both were seen
      ASSERT_TRUE(WaitFor([&] { return scene.server.Subscribed("offers " + std::string(ticker) + ":B"); }));
    }
    EXPECT_EQ(SeriesFrames(scene).size(), 30u);
    const int64_t answered = RequestID(scene.server.Received('M')[7]);
    // Answers the eighth request, which frees one place.
    scene.server.Send(MarketDataFrame(107, std::string(1, '\0') + StopBit(answered) + std::string(3, '\0')));
    ASSERT_TRUE(WaitFor([&] { return SeriesFrames(scene).size() > 30; }));
    // The free place goes to the newest request, though OLDER has waited longer.
    EXPECT_EQ(SeriesFrames(scene)[30], "NEWER");
  });
}

// The line drops before the server has answered anything.
TEST(LumeranSession, RenewsWhatWasNeverAnsweredUnlessItWasWithdrawn) {
  RunOnThread([] {
    TMarketDataScene scene;
    ASSERT_TRUE(WaitFor([&] { return scene.client->GetLogged(); }));
    scene.server.Misbehave({.silentOn = "M"});
    for (const char* ticker : {"DROPPED", "AGAIN"}) {
      Subscribe(scene, ticker);
      // Each frame is awaited before the next request: a withdrawal that came sooner could find
      // the subscription still unsent.
      ASSERT_TRUE(LastSeriesFrameIs(scene, ticker));
      Unsubscribe(scene, ticker);
      ASSERT_TRUE(LastSeriesFrameIs(scene, "-" + std::string(ticker)));
    }
    Subscribe(scene, "AGAIN");  // waits behind the first
    // The second subscription of AGAIN sends nothing yet, so the book request is the sign that the
    // client has seen it.
    scene.client->Request(WM_SUBSCRIBE_BOOK, Asset("AGAIN"));
    ASSERT_TRUE(scene.Subscribed({"offers AGAIN:B"}));
    // The server has to answer again before the new connection is made, since the renewed requests
    // are judged by what it accepts there.
    scene.server.Misbehave({});
    scene.client->Disconnect();
    ASSERT_TRUE(WaitFor([&] { return !scene.client->GetLogged(); }));
    scene.client->Connect();
    ASSERT_TRUE(scene.Subscribed({"offers AGAIN:B", "trades AGAIN:B"}));
    // A renewed DROPPED would have come before LAST and would stand in the list, which has to
    // match as a whole.
    Subscribe(scene, "LAST");
    ASSERT_TRUE(scene.Subscribed({"offers AGAIN:B", "trades AGAIN:B", "trades LAST:B"}));
  });
}

TEST(LumeranSession, TellsWhatTheServerRefusesAndAsksForItAnew) {
  struct THost final : test::TIdleHost {
    std::atomic<int> invalid{0};
    void AddInvalidTicker(TRefusedTicker ticker) override {
      // The two tickers add different amounts, so a total of 101 means one call for each; a
      // repeated one would give 102 or 201.
      invalid += ticker.AssetID == Asset("NOBODY") ? 1 : 100;
    }
  } host;
  RunOnThread([&] {
    TMarketDataScene scene;
    ASSERT_TRUE(WaitFor([&] { return scene.client->GetLogged(); }));
    g_ConnectorSender = &host;
    // This thread poses as the calculation thread, so the refusals come into its own queue and are
    // read below.
    g_CalcDaemonThreadID = platform::CurrentThreadId();
    scene.server.Answer({.name = "LIMITED", .result = 4});
    scene.server.Answer({.name = "NOBODY", .result = 1});
    TTexts refused;
    for (const char* ticker : {"FINE", "LIMITED", "NOBODY"}) Subscribe(scene, ticker);
    // Each message is passed on after the look at it, so that windows of this thread keep working
    // during the wait. If the queue ends, the loop does too, and the comparison below fails
    // instead of hanging.
    while (refused.size() < 2) {  // what comes for the calculation thread
      platform::Message message;
      if (!platform::ReadMessage(message)) break;
      if (const auto serie = message.Take<TDataSerieIdentifier>(); serie && message.id == WM_SUBSCRIBE_FAIL)
        refused.push_back(serie->AssetID.strTicker);
      platform::DispatchMessage(message);
    }
    g_CalcDaemonThreadID = 0;
    EXPECT_THAT(refused, testing::UnorderedElementsAre("LIMITED", "NOBODY"));
    EXPECT_TRUE(WaitFor([&] { return host.invalid == 101; }));  // the host hears of each once

    // The server now accepts LIMITED. The client must not keep the refused subscription as made,
    // or this request would never reach the server.
    scene.server.Answer({.name = "LIMITED"});
    Subscribe(scene, "LIMITED");
    EXPECT_TRUE(scene.Subscribed({"trades FINE:B", "trades LIMITED:B"}));
    // The client ends before the host is unset, so it never finds the host gone while it still has
    // something to tell.
    scene.client.reset();
    g_ConnectorSender = nullptr;
  });
}

// Each refused token brings a request for a new one: five times at once, then after pauses.
TEST(LumeranSession, AsksForNewTokensUntilOneIsAccepted) {
  RunOnThread([] {
    // The login is left until the feed and the window are in place, because the first refusal
    // already needs the feed.
    TMarketDataScene scene(false);
    struct TFeed final : test::TIdleDataFeed {
      TLumeranClient* client = nullptr;
      std::atomic<int> asked{0};
      // The new token is handed back within the call that asks for it: T1, then T2 and so on.
      void RequestNewToken() override { client->NewToken(TSecretText("T" + std::to_string(++asked))); }
    } feed;
    feed.client = scene.client.get();
    g_DataFeeder = &feed;
    std::vector<TConnectionState> states;
    platform::Window loginManager([&](platform::Message& message) {
      if (const auto state = message.Take<ConnectionStateRec>()) states.push_back(state->csState);
    });
    g_LoginManagerHandle = loginManager.Id();
    constexpr uint8_t kWrongToken = 24;
    // Six refusals take the client past the five immediate retries and into the first pause. The
    // login after them succeeds, which makes the seven login frames counted below.
    scene.server.Misbehave({.loginResults = std::vector<uint8_t>(6, kWrongToken)});
    scene.Login();
    ASSERT_TRUE(
        WaitFor([&] { return !states.empty() && states.back() == TConnectionState::csConnectedLogged; }));
    // The retries stay quiet: six refusals are told as one state.
    EXPECT_EQ(std::ranges::count(states, TConnectionState::csConnectedNotLogged), 1);
    EXPECT_EQ(scene.server.Received('B').size(), 7u);
    // feed is destroyed before scene, so the client has to end here, while feed can still be
    // called.
    scene.client.reset();
  });
}

// What the host's side heard of a stream, in order.
struct TStreamHost final : test::TIdleHost {
  // The host may be called on another thread than the one that waits, so both sides go through the
  // mutex.
  std::mutex mutex;
  TTexts heard;

  void Hear(std::string text) {
    std::lock_guard lock(mutex);
    heard.push_back(std::move(text));
  }
  TTexts Heard() {
    std::lock_guard lock(mutex);
    return heard;
  }
  void AddQuoteRTSafe(std::vector<TRealtimeTrade>&& trades) override {
    for (const TRealtimeTrade& trade : trades) Hear("trade " + std::to_string(trade.Trade.nTradeNumber));
  }
  void AddOfferBookSafe(std::unique_ptr<BookOfferUpdateSignal> update) override {
    // Only the number of the action is kept; 4 is what a newly subscribed book brings first in the
    // tests below.
    Hear("offer " + std::to_string(static_cast<int>(update->Action)));
  }
};

TEST(LumeranSession, StopsWhatNobodyWantsAnyMoreBeforeTheServerDoes) {
  TStreamHost host;
  RunOnThread([&] {
    TMarketDataScene scene;
    g_ConnectorSender = &host;
    for (const char* ticker : {"PETR4", "VALE3"}) Subscribe(scene, ticker);
    ASSERT_TRUE(scene.Subscribed({"trades PETR4:B", "trades VALE3:B"}));
    scene.server.PushTrades("PETR4:B", {{.number = 1, .price = 1}});
    ASSERT_TRUE(WaitFor([&] { return host.Heard().size() == 1; }));
    Unsubscribe(scene, "PETR4");
    ASSERT_TRUE(scene.Subscribed({"trades VALE3:B"}));
    // The server sends trade 2 all the same. Trade 3 follows it on the same connection, so once
    // trade 3 is heard, trade 2 has been passed over and is not merely late.
    scene.server.PushTrades("PETR4:B", {{.number = 2, .price = 2}});
    scene.server.PushTrades("VALE3:B", {{.number = 3, .price = 3}});
    ASSERT_TRUE(WaitFor([&] { return host.Heard().size() > 1; }));
    scene.client.reset();
    g_ConnectorSender = nullptr;
  });
  EXPECT_THAT(host.Heard(), ElementsAre("trade 1", "trade 3"));
}

// Differences build on what came before: after a signal that cannot be, nothing is taken until the next
// connection, and the server is told why.
TEST(LumeranSession, TakesNothingAfterABadSignal) {
  // 7 is the number under which the server tells of PETR4, and none is the lowest 64-bit number,
  // which on the wire means that there is no price.
  const std::string number = StopBit(7), none = StopBit(std::numeric_limits<int64_t>::min());
  const std::string noMask(4, '\0');
  const struct {
    TCloseReasonType nReason;
    std::string strFrame;
  } cases[] = {
      // a trade without a price, a difference from no value, best offers and an offer of no day; then what
      // ends too early
      {TCloseReasonType::crProcessNewTrade,
       MarketDataFrame(108, number + noMask + "\1" + StopBit(standin::DateNumber(standin::Now())) +
                                StopBit(9) + none + StopBit(0) + StopBit(1) + StopBit(1) + StopBit(1) +
                                "\1")},
      {TCloseReasonType::crProcessNewDailySignal,
       MarketDataFrame(82, number + noMask + "\2" + StopBit(1) + StopBit(1) + "\1" + std::string(1, '\0'))},
      {TCloseReasonType::crProcessFullTinyBook,
       MarketDataFrame(46, number + "\1" + StopBit(1) + StopBit(1) + std::string(1, '\0'))},
      {TCloseReasonType::crProcessBookOffer, MarketDataFrame(37, number + "\x42" + StopBit(0) + StopBit(99))},
      {TCloseReasonType::crProcessBookOffer, MarketDataFrame(37, number + "\x42" + StopBit(0))},
      {TCloseReasonType::crProcessFullOfferBook, MarketDataFrame(15, number + "\1\1\x02")},
      {TCloseReasonType::crProcessFullPriceBook, MarketDataFrame(44, number + "\1\1" + StopBit(1))},
      {TCloseReasonType::crProcessBookPrice, MarketDataFrame(42, number + "\1")},
      {TCloseReasonType::crProcessNewDailySignal, MarketDataFrame(83, number)},
  };
  // A case ends its connection, so each one has a scene and a host of its own.
  for (const auto& [reason, frame] : cases) {
    TStreamHost host;
    RunOnThread([&] {
      TMarketDataScene scene;
      g_ConnectorSender = &host;
      Subscribe(scene, "PETR4");
      ASSERT_TRUE(scene.Subscribed({"trades PETR4:B"}));
      // Both books have to be wanted here, because bad signals of a book that nobody wants are
      // passed over, as the next test shows.
      for (const uint32_t book : {WM_SUBSCRIBE_BOOK, WM_SUBSCRIBE_MINI_BOOK})
        scene.client->Request(book, Asset("PETR4"));
      ASSERT_TRUE(scene.Subscribed({"offers PETR4:B", "prices PETR4:B", "trades PETR4:B"}));
      const std::string good = scene.server.Encode("PETR4:B", {{.number = 1, .price = 1}});
      const std::string next = scene.server.Encode("PETR4:B", {{.number = 2, .price = 2}});
      // The three go out as one block, so the good trade behind the bad frame is already on its
      // way when the client gives up.
      scene.server.Send(good + frame + next);
      ASSERT_TRUE(WaitFor([&] { return !scene.server.Received(';').empty(); }));
      // Byte 4 follows the four bytes of the header and holds the reason.
      EXPECT_EQ(scene.server.Received(';')[0][4], static_cast<char>(reason));
      ASSERT_TRUE(WaitFor([&] { return !scene.client->GetLogged(); }));
      scene.client.reset();
      g_ConnectorSender = nullptr;
    });
    // Trade 1 stands before the bad frame and is told; trade 2 stands behind it and must not be.
    EXPECT_THAT(host.Heard(), ElementsAre("offer 4", "trade 1")) << static_cast<int>(reason);
  }
}

TEST(LumeranSession, GoesOnBehindABadSignalOfABookThatNobodyWants) {
  TStreamHost host;
  RunOnThread([&] {
    TMarketDataScene scene;
    g_ConnectorSender = &host;
    Subscribe(scene, "PETR4");
    ASSERT_TRUE(scene.Subscribed({"trades PETR4:B"}));
    const std::string number = StopBit(7);
    // offer, offers and prices end before the fields they announce. difference is complete, but
    // tells only a change.
    const std::string offer = MarketDataFrame(37, number + "\x42" + StopBit(0)),
                      difference = MarketDataFrame(37, number + "\x08" + StopBit(0) + StopBit(1)),
                      offers = MarketDataFrame(15, number + "\1\1\x02"),
                      prices = MarketDataFrame(44, number + "\1\1" + StopBit(1));
    // No book is subscribed yet. The trade behind the three bad frames shows that the connection
    // lives on.
    scene.server.Send(offer + offers + prices + scene.server.Encode("PETR4:B", {{.number = 1, .price = 1}}));
    ASSERT_TRUE(WaitFor([&] { return host.Heard().size() == 1; }));
    scene.client->Request(WM_SUBSCRIBE_BOOK, Asset("PETR4"));
    ASSERT_TRUE(WaitFor([&] { return host.Heard().size() == 2; }));
    // The book is wanted now, yet the difference is neither told to the host nor a reason to
    // close, since trade 2 still comes through.
    scene.server.Send(difference + scene.server.Encode("PETR4:B", {{.number = 2, .price = 2}}));
    ASSERT_TRUE(WaitFor([&] { return host.Heard().size() > 2; }));
    scene.client.reset();
    g_ConnectorSender = nullptr;
  });
  EXPECT_THAT(host.Heard(), ElementsAre("trade 1", "offer 4", "trade 2")) << "the difference leads nowhere";
}

// Who keeps trades can take back only what has come. Agents are followed wherever they trade.
TEST(LumeranSession, TellsOfATradeBeforeItsCancellation) {
  // One object plays all three receivers, so a single list keeps the order of the calls across
  // them.
  struct TKeeper final : test::TIdleDataManager, test::TIdleCalcDaemon, IPlayerTradeManager {
    std::mutex mutex;
    TTexts heard;
    void Hear(const char* what) {
      std::lock_guard lock(mutex);
      heard.push_back(what);
    }
    ICalcDaemon* GetCalcDaemon() override { return this; }
    void AddTradeSignalSafe(const TAssetIdentifier&, const IntraSignal&, int64_t) override { Hear("trade"); }
    void AddTradeCancelSafe(TradeCancel) override { Hear("no trade"); }
    IPlayerTradeManager* GetPlayerTradeManager() override { return this; }
    // Makes trades count for their agents even where the series is no longer subscribed, as the
    // last step of this test needs.
    bool FollowsAgents() const override { return true; }
    void AddNewPlayerTrade(TPlayerTrade) override { Hear("agent's trade"); }
    void AddPlayerTradeCancel(TPlayerTradeCancel) override { Hear("no agent's trade"); }
  } keeper;
  RunOnThread([&] {
    TMarketDataScene scene;
    Subscribe(scene, "PETR4");
    ASSERT_TRUE(scene.Subscribed({"trades PETR4:B"}));
    g_DataManager = &keeper;
    g_CalcDaemonIntf = &keeper;
    const std::string one = scene.server.Encode("PETR4:B", {{.number = 1, .price = 1}});
    const std::string two = scene.server.Encode("PETR4:B", {{.number = 2, .price = 1}});
    const std::string cancelled = StopBit(standin::DateNumber(standin::Now())) + StopBit(1);
    // These end before their date, and say nothing: events and closes of an asset, agents' trades, the
    // checksums of a series, days of replays, ranks.
    const std::string empty = MarketDataFrame(7, StopBit(7)) + MarketDataFrame(21, StopBit(7) + "\1") +
                              MarketDataFrame(55, StopBit(7) + std::string(10, '\x80') + "\1") +
                              MarketDataFrame(29, "") + MarketDataFrame(30, "") + MarketDataFrame(78, "") +
                              MarketDataFrame(84, "") + MarketDataFrame(99, "\2\1");
    // The cancellation stands directly behind the trade it takes back. The empty frames must add
    // no call, and trade 2 behind them must still be read. The cancellation of the agent's trade
    // comes last and names its ticker as text.
    scene.server.Send(one + MarketDataFrame(7, StopBit(7) + cancelled) + empty + two +
                      MarketDataFrame(30, "B" + StopBit(8) + cancelled + standin::WireText("PETR4")));
    const auto heard = [&](size_t count) {
      return WaitFor([&] {
        std::lock_guard lock(keeper.mutex);
        return keeper.heard.size() == count;
      });
    };
    EXPECT_TRUE(heard(6));
    const std::string late = scene.server.Encode("PETR4:B", {{.number = 3, .price = 1}});
    Unsubscribe(scene, "PETR4");
    ASSERT_TRUE(scene.Subscribed({}));
    // Nobody wants the series any more, so of this trade only the agent's side is told, as the
    // seventh call.
    scene.server.Send(late);
    EXPECT_TRUE(heard(7));
    scene.client.reset();
    g_CalcDaemonIntf = nullptr;
  });
  EXPECT_THAT(keeper.heard, ElementsAre("agent's trade", "trade", "no trade", "agent's trade", "trade",
                                        "no agent's trade", "agent's trade"));
}

// ---- Ticker information and searches

template <class T>
std::string Raw(T value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
// The length counts bytes and not letters: Índice takes seven in UTF-8.
std::string Text(std::string_view text) {
  return Raw(static_cast<uint16_t>(text.size())) + std::string(text);
}
// The length of the value lets a reader step over a tag it does not know, such as 40 below.
std::string Field(uint16_t tag, const std::string& value) { return Raw(tag) + Text(value); }

TEST(LumeranSession, PutsTickerInformationTogether) {
  struct TManager final : test::TIdleDataManager {
    std::mutex mutex;
    std::vector<TInfoHolderRec> infos;
    void AddTickerInfoListSafe(std::vector<TInfoHolderRec> list) override {
      std::lock_guard lock(mutex);
      infos.insert(infos.end(), list.begin(), list.end());
    }
    size_t Count() {
      std::lock_guard lock(mutex);
      return infos.size();
    }
  } manager;
  RunOnThread([&] {
    TMarketDataScene scene;
    ASSERT_TRUE(WaitFor([&] { return scene.client->GetLogged(); }));
    g_DataManager = &manager;
    // Keeps the server from answering by itself, as the test sends the parts of the answer.
    scene.server.Misbehave({.silentOn = "T"});
    scene.client->Request(WM_REQUEST_NEW_INFO_TICKER, Asset("INDEX"));
    ASSERT_TRUE(WaitFor([&] { return scene.server.Received('T').size() == 1; }));
    int64_t id = 0;
    // This frame has a header of three bytes, and the number of the request follows it.
    std::memcpy(&id, scene.server.Received('T')[0].data() + 3, sizeof id);
    // tags is the count of fields in this part and has to agree with what fields holds.
    const auto answer = [&](int64_t request, bool complete, uint16_t tags, const std::string& fields) {
      scene.server.Send(MarketDataFrame(90, StopBit(request) + std::string(1, static_cast<char>(complete)) +
                                                Text("INDEX") + "B" + Raw(tags) + fields));
    };
    const auto part = [](const std::string& ticker, int64_t weight) {
      return Field(26, Raw(uint16_t{2}) + Raw(uint16_t{1}) + Text(ticker) + StopBit(weight));
    };
    // Has to leave no trace: the wait below is for exactly two entries.
    answer(id + 1, true, 0, "");  // nobody asked
    // The first of two parts. 250 in tag 12 becomes an increment of 0.025, 0 in tag 46 lets the
    // increment of the price book follow it, and a weight of 7'500 becomes 0.75.
    answer(id, false, 6,
           Field(1, std::string(1, '\2')) + Field(11, "\2") + Field(12, StopBit(250)) + Field(40, "unknown") +
               Field(46, StopBit(0)) + part("AAAA3", 7'500));
    // The flag completes the asset, which is handed on once, with the fields of both parts.
    answer(id, true, 2, Raw(uint16_t{18}) + Text("Índice") + part("BBBB3", 2'500));
    // Information numbered -1 is taken though nobody asked. Action 1 in the first field ends the
    // asset, so tags 11 and 12 behind it are left unread.
    answer(-1, true, 3, Field(1, "\1") + Field(11, "\7") + Field(12, StopBit(1)));  // of itself: it is gone
    ASSERT_TRUE(WaitFor([&] { return manager.Count() == 2; }));
    scene.client.reset();
  });
  // No lock is needed here, because the thread that ran the client has ended.
  const TNewTickerInfo& info = manager.infos[0].Info;
  EXPECT_EQ(manager.infos[0].nAction, 2) << "said in the first part";
  EXPECT_EQ(info.AssetID, Asset("INDEX"));
  EXPECT_EQ(info.strDescription, "Índice");
  EXPECT_EQ(info.sMinPriceIncrement, 0.025);
  EXPECT_EQ(info.dPriceBookInc, 0.025) << "when nothing is said of it";
  ASSERT_EQ(info.arInfoUnderlying.size(), 2u);
  EXPECT_EQ(info.arInfoUnderlying[0].sPercent, 0.75);
  EXPECT_EQ(info.arInfoUnderlying[1].strTicker, "BBBB3");
  EXPECT_EQ(manager.infos[1].nAction, 1);
  EXPECT_EQ(manager.infos[1].Info.nTickSizeDenominator, TNewTickerInfo().nTickSizeDenominator)
      << "what follows the end of an asset is not read";
}

TEST(LumeranSession, ReadsSearchResultsOfEveryLength) {
  struct TRepo final : ITickerInfoRepoManager {
    std::mutex mutex;
    TTexts found;
    uint8_t GetBolsa(std::string_view) override { return ' '; }
    void ServerTickerList(const std::vector<TickerListItem>& list) override {
      std::lock_guard lock(mutex);
      for (const TickerListItem& item : list) found.push_back(item.AssetID.ToString() + " " + item.strName);
    }
    // The first list counts as the whole result, so the items of both frames have to be told
    // together.
    bool HasFound() {
      std::lock_guard lock(mutex);
      return !found.empty();
    }
  } repo;
  RunOnThread([&] {
    TMarketDataScene scene;
    ASSERT_TRUE(WaitFor([&] { return scene.client->GetLogged(); }));
    g_TickerInfoRepo = &repo;
    scene.client->Request(WM_REQUEST_TICKER_LIST, TReqTickerMsgRec{.strWord = "E"});
    ASSERT_TRUE(WaitFor([&] { return !scene.server.Received(18).empty(); }));
    // more is how far the length byte misses the true size. ONE has 26 bytes of fields and says
    // so; LONGER says 33 for 29 and is padded with four x; SHORTER says 29 for 30.
    const auto item = [](const std::string& ticker, int more) {
      // E3 is ã in one byte, while the names are expected in UTF-8.
      const std::string fields = "B" + std::string(1, static_cast<char>(ticker.size())) + ticker +
                                 "\3S\xE3o" + Raw(1.5) + Raw(0.5) + std::string(1, '\0');
      return std::string(1, static_cast<char>(static_cast<int>(fields.size()) + more)) + fields +
             std::string(static_cast<size_t>(std::max(more, 0)), 'x');
    };
    const auto send = [&](bool last, const std::string& items) {
      // Only the items are compressed; the flag for the last frame stands before them as it is.
      scene.server.Send(MarketDataFrame(23, std::string(1, static_cast<char>(last)) + Deflate(items, 6)));
    };
    send(false, item("ONE", 0) + item("LONGER", 4));
    // A length that is too long is followed to its end, but one that is too short must not cut the
    // item, or LAST would be read from a byte too early.
    send(true, item("SHORTER", -1) + item("LAST", 0));
    ASSERT_TRUE(WaitFor([&] { return repo.HasFound(); }));
    scene.client.reset();
    g_TickerInfoRepo = nullptr;
  });
  EXPECT_THAT(repo.found, ElementsAre("ONE_B_0 São", "LONGER_B_0 São", "SHORTER_B_0 São", "LAST_B_0 São"));
}

}  // namespace
}  // namespace kestro
