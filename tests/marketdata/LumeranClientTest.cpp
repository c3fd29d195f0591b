/*
 * Tests the market data client against a local server that records what it receives and can refuse
 * logins, drop the line or send prepared frames. Requests go in as window messages with a payload;
 * the tests then look at the frames and subscriptions the server saw, or at what came back through
 * windows and the data manager. Much of it is about reconnecting: what is still wanted must be
 * asked for again, and what is settled must not. One test needs no server and checks which entries
 * of a server list the client would accept.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <set>
#include <thread>

#include "calc/CalcAdjustAssetU.h"
#include "core/BufferUtilsU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "marketdata/LumeranClientU.h"
#include "marketdata/MarketDataScene.h"

namespace kestro {
namespace {

using test::RunOnThread;
using test::TMarketDataScene;
using test::WaitFor;

TAssetIdentifier Asset(const std::string& ticker) { return {ticker, 'B', 0}; }
TDataSerieSubscribeRequest Trades(const std::string& ticker) {
  return {TDataSerieIdentifier::CreateTrade(Asset(ticker)), TFrequencySerieUpdate::fsuRealTime};
}
void Subscribe(TLumeranClient& client, const std::string& ticker) {
  client.Request(WM_SUBSCRIBE_DATASERIE, Trades(ticker));
}
void Unsubscribe(TLumeranClient& client, const std::string& ticker) {
  client.Request(WM_UNSUBSCRIBE_DATASERIE, Trades(ticker).DataSerieID);
}

TEST(LumeranClient, TickersThatAreDroppedAndSubscribedAgainAtOnceStaySubscribed) {
  RunOnThread([] {
    TMarketDataScene scene;
    std::vector<std::string> tickers, subscriptions;
    // Three digits each keep the tickers in alphabetical order, in which the expected lists are
    // written.
    for (int index = 100; index < 200; ++index) {
      tickers.push_back("TICK" + std::to_string(index));
      subscriptions.push_back("trades " + tickers.back() + ":B");
    }
    for (const std::string& ticker : tickers) Subscribe(*scene.client, ticker);
    ASSERT_TRUE(scene.Subscribed(subscriptions));
    // All are dropped before the first is subscribed again, so both kinds of request can be
    // pending for the same ticker.
    for (const std::string& ticker : tickers) Unsubscribe(*scene.client, ticker);
    for (const std::string& ticker : tickers) Subscribe(*scene.client, ticker);
    ASSERT_TRUE(WaitFor([&] {
      return std::ranges::all_of(subscriptions,
                                 [&](const std::string& text) { return scene.server.TimesAsked(text) == 2; });
    }));
    // Having been asked twice is not enough: had a drop overtaken the new subscription, the ticker
    // would be missing here.
    EXPECT_EQ(scene.server.Subscriptions(), subscriptions);
  });
}

TEST(LumeranClient, AsksForTheTokenThatItsLoginTakes) {
  // Covers a client that starts without a token, and one whose token OLD is refused at the first
  // login.
  for (const bool refused : {false, true}) {
    RunOnThread([&] {
      TMarketDataScene scene(false);
      constexpr uint8_t kWrongToken = 24;
      if (refused) scene.server.Misbehave({.loginResults = {kWrongToken}});
      scene.Login(refused ? "OLD" : "");
      ASSERT_TRUE(WaitFor([&] { return scene.client->GetLogged(); })) << refused;
      // The last login frame counts, because a refused one with the old token may precede it.
      EXPECT_NE(scene.server.Received('B').back().find("TESTTOKEN"), std::string::npos);
    });
  }
}

// Exactly once each, whatever was wished while the line was down.
TEST(LumeranClient, RenewsItsSubscriptionsAfterALostConnection) {
  RunOnThread([] {
    TMarketDataScene scene;
    TLumeranClient& client = *scene.client;
    for (const char* ticker : {"AAAA3", "BBBB3"}) Subscribe(client, ticker);
    client.Request(WM_SUBSCRIBE_BOOK, Asset("AAAA3"));
    client.Request(WM_SUBSCRIBE_BOOK, Asset("BBBB3"));
    client.Request(WM_SUBSCRIBE_MINI_BOOK, Asset("AAAA3"));
    client.Request(WM_SUBSCRIBE_TINY_BOOK, Asset("AAAA3"));
    client.Request(WM_SUBSCRIBE_TINY_BOOK, Asset("BBBB3"));
    client.Request(WM_SUBSCRIBE_TUNNEL, Asset("AAAA3"));
    client.Request(WM_SUBSCRIBE_IVRANK, TIVRankRequest{.AssetID = Asset("AAAA3"), .bSubscribe = true});
    ASSERT_TRUE(scene.Subscribed({"offers AAAA3:B", "offers BBBB3:B", "prices AAAA3:B", "tiny AAAA3:B",
                                  "tiny BBBB3:B", "trades AAAA3:B", "trades BBBB3:B"}));

    client.Disconnect();
    // The changes below have to fall into the time without a line, so the test waits until the
    // client knows that it is logged out.
    ASSERT_TRUE(WaitFor([&] { return !client.GetLogged(); }));
    Unsubscribe(client, "BBBB3");
    client.Request(WM_UNSUBSCRIBE_BOOK, Asset("BBBB3"));
    client.Request(WM_UNSUBSCRIBE_TINY_BOOK, Asset("BBBB3"));
    Subscribe(client, "CCCC3");
    client.Request(WM_SUBSCRIBE_BOOK, Asset("CCCC3"));
    client.Connect();

    const std::vector<std::string> expected = {"offers AAAA3:B", "offers CCCC3:B", "prices AAAA3:B",
                                               "tiny AAAA3:B",   "trades AAAA3:B", "trades CCCC3:B"};
    ASSERT_TRUE(scene.Subscribed(expected));
    scene.server.SendClock();
    for (const std::string& subscription : expected)
      EXPECT_EQ(scene.server.TimesAsked(subscription), 1u) << subscription;
    // A ticker given up while the line was down must not be subscribed even for a moment.
    EXPECT_EQ(scene.server.TimesAsked("trades BBBB3:B"), 0u);
    // These two frames do not appear among the subscriptions, so they are counted by their id.
    for (const char id : {'d', '['}) EXPECT_EQ(scene.server.Received(id).size(), 1u) << id;
  });
}

// Prices of a moment are asked for once on each connection, and histories of ranks until they are complete.
TEST(LumeranClient, AnswersWhatIsAskedBesideTheStreams) {
  RunOnThread([] {
    TMarketDataScene scene;
    TLumeranClient& client = *scene.client;
    std::vector<TAssetMomentPrice> prices;
    std::vector<TIVRankHistoric> histories;
    platform::Window receiver([&](platform::Message& message) {
      if (message.id == WM_ASSET_MOMENT_PRICE_RESULT) prices.push_back(*message.Take<TAssetMomentPrice>());
      if (message.id == WM_NOTIFY_HISTORIC_IVRANK) histories.push_back(*message.Take<TIVRankHistoric>());
    });
    // One window plays both receivers, so its handler tells the messages apart by their id.
    g_hCurrencyConverterWnd = g_MainWindowHandle = receiver.Id();
    ASSERT_TRUE(WaitFor([&] { return client.GetLogged(); }));
    const TReqAssetPrice dollar{"USDBRL", 'x', 45'362.5};
    // The same price is wanted twice, but the server must get one request.
    for (int i = 0; i < 2; ++i) client.Request(WM_ASSET_MOMENT_PRICE, dollar);
    client.Request(WM_REQUEST_HISTORY_IVRANK, TIVRankRequest{.AssetID = Asset("PETR4"), .dtStart = 1});
    ASSERT_TRUE(WaitFor([&] { return scene.server.Received('\\').size() == 1; }));
    EXPECT_EQ(scene.server.Received('X').size(), 1u);

    // Numbers go over the wire as the eight bytes of a double.
    const auto raw = [](double value) { return std::string(reinterpret_cast<const char*>(&value), 8); };
    const auto price = [&](double value) {
      return standin::MarketDataFrame(96, standin::WireText("USDBRL") + "x" + raw(45'362.5) + raw(value));
    };
    int64_t id = 0;
    // The client chose this id, and the answer has to repeat it to be matched with its request.
    std::memcpy(&id, scene.server.Received('\\')[0].data() + 4, sizeof id);
    const auto rank = [&](char last, double close) {
      // The length is given because the text contains a zero byte, at which a plain literal would
      // end.
      const std::string head = "\x04" + standin::StopBit(id) + std::string(2, '\0') + last;
      return standin::MarketDataFrame(99, head + std::string("\x01\x00", 2) + raw(45'362) + raw(close));
    };
    // The price -999.99 is to arrive as minus infinity. The two ranks belong to one history: the
    // first is marked 0 and the second 1, so a single message with both items follows the second.
    scene.server.Send(price(5.25) + price(-999.99) + rank(0, 10) + rank(1, 20));
    ASSERT_TRUE(WaitFor([&] { return histories.size() == 1 && prices.size() == 2; }));
    EXPECT_EQ(prices[0].dPrice, 5.25);
    EXPECT_EQ(prices[1].dPrice, -std::numeric_limits<double>::infinity());
    EXPECT_EQ(histories[0].AssetID, Asset("PETR4"));
    ASSERT_EQ(histories[0].lstHistoricItems.size(), 2u);
    EXPECT_EQ(histories[0].lstHistoricItems[1].sClose, 20);
    // Cleared while the window still exists, so that nothing is posted to it afterwards.
    g_hCurrencyConverterWnd = g_MainWindowHandle = 0;
  });
}

// What the server says of corporate events, as the calculation thread gets it.
struct TEvents final : test::TIdleDataManager {
  explicit TEvents(TMarketDataScene& scene) : Scene(scene) { g_DataManager = this; }
  // The client ends here, while this object can still take its calls; the scene itself lives
  // longer.
  ~TEvents() { Scene.client.reset(); }
  ICalcDaemon* GetCalcDaemon() override { return &Scene.daemon; }
  void AddAdjustSafe(AdjustMessageResultRec adjusts) override {
    Adjusts = std::move(adjusts);
    // Counted after the list is stored. The counter is atomic, so a thread that sees it rise may
    // read Adjusts.
    ++nLists;
  }
  TMarketDataScene& Scene;
  AdjustMessageResultRec Adjusts;
  std::atomic<int> nLists = 0;
};

TEST(LumeranClient, AsksForCorporateEventsUntilTheyHaveCome) {
  RunOnThread([] {
    // The login is left until the receiver is installed as data manager.
    TMarketDataScene scene(false);
    TEvents events(scene);
    scene.Login();
    TAdjustmentRec event{
        .atTipo = AdjustType::ajtDividendo, .strObserv = "ação", .dValue = 0.1, .strValue = "10%"};
    event.dtAjuste = event.dtDeliber = event.dtPagamento = MakeDateTime(2024, 3, 15, 10, 30, 45, 123);
    event.bSoma = event.bAfetaPreco = true;
    // Calculated from the event as it should look after decoding, so a field that is read wrongly
    // gives another checksum.
    const uint32_t checksum = AdjustEntryChecksum(event);
    TBinaryWriter payload;
    payload.WriteBytes(standin::WireText("PETR4") + "B\1" + standin::StopBit(checksum));
    payload.Write(static_cast<uint8_t>(event.atTipo));
    // Text comes in a single-byte encoding, E7 and E3 for the two accented letters, while the
    // event holds the decoded form.
    payload.WriteBytes(standin::WireText("a\xE7\xE3o") + standin::WireText("10%"));
    payload.Write(event.dValue);
    const std::string date = standin::StopBit(standin::DateNumber(standin::At(2024, 3, 15, 10, 30, 45, 123)));
    // The three dates are the same moment, and the two ones at the end are the flags bSoma and
    // bAfetaPreco.
    payload.WriteBytes(date + date + date + "\1\1");

    scene.client->Request(WM_REQUEST_ADJUSTS_TICKER, AdjustMessageRequest{Asset("PETR4")});
    const auto isAskedAtLogin = [&](size_t login) {
      return WaitFor(
          [&] { return scene.server.Logins() == login && scene.server.Received('(').size() == 1; });
    };
    ASSERT_TRUE(isAskedAtLogin(1));
    scene.server.DropLine();
    // The line dropped before an answer came, so the request must go out again by itself.
    ASSERT_TRUE(isAskedAtLogin(2));
    scene.server.Send(standin::MarketDataFrame(54, payload.Bytes()));
    ASSERT_TRUE(WaitFor([&] { return events.nLists == 1; }));
    EXPECT_EQ(events.Adjusts.nChecksum, checksum);
    // With a single event, the checksum of the list equals that of its entry.
    EXPECT_EQ(AdjustListChecksum(events.Adjusts.lstAdjusts), checksum);
    scene.server.DropLine();
    ASSERT_TRUE(WaitFor([&] { return scene.server.Logins() == 3; }));
    // Asking for another ticker gives the third login a frame to wait for. Being the only one, it
    // proves that PETR4, already answered, is not asked for again.
    scene.client->Request(WM_REQUEST_ADJUSTS_TICKER, AdjustMessageRequest{Asset("VALE3")});
    ASSERT_TRUE(isAskedAtLogin(3));
    EXPECT_NE(scene.server.Received('(')[0].find("VALE3"), std::string::npos);
  });
}

// A client whose choice can be asked about.
class TChoosingClient final : public TLumeranClient {
 public:
  using TLumeranClient::ExpandCriteria;
  using TLumeranClient::TLumeranClient;

  // By name, what it would use of a new list.
  std::string Acceptable() {
    m_ServerManager->LoadFromFile();
    std::set<std::string> names;
    for (int32_t entry = 0; entry < m_ServerManager->Count(); ++entry) {
      // Every entry of the list takes up two server indexes, so the doubled number selects it.
      m_nServerIndex = 2 * entry;
      if (IsServerAcceptable()) names.insert(m_ServerManager->GetServerAddressByIndex(entry));
    }
    std::string text;
    for (const std::string& name : names) text += name + " ";
    return text;
  }
};

// Writes a server list as the client expects to find it, encrypted and with a time in its first
// line. The exchanges are groups of three numbers, the first being a character code: 66 is B and
// 70 is F.
void SetServers(const std::vector<std::pair<std::string, std::string>>& servers) {
  std::string text = "//01/01/2024 00:00:00.000\n";
  for (const auto& [name, exchanges] : servers) {
    text += "0:1.1.1.1:" + name + ":1:00:00:00:23:59:59:0:0:1:1:" + exchanges + "\n";
  }
  EncryptStringToFile(
      TServerListManager::GetServerFilePath(BrevantiServiceType::Lumeran, TConnectionMode::cmDefault), text);
  TServerListManager::ChangeConnectionType();
}

TEST(LumeranClient, StaysWithTheExchangesOfItsFirstServer) {
  struct TFeed final : test::TIdleDataFeed {
    bool IsLumeranServerInUse(const ICustomClient*, std::string_view, std::string_view address,
                              std::string_view) const override {
      return address == "busy";
    }
  } feed;
  // This list must be in place before the client is made, which takes the exchanges of its first
  // server from it.
  SetServers({{"first", "66,1,0;70,1,0"}});
  TChoosingClient client(0, nullptr, TConnectionMode::cmDefault, {'B', 1, 0}, 0);
  g_DataFeeder = &feed;
  // The order of the exchanges does not matter, but a missing one does.
  EXPECT_TRUE(client.MatchExchanges({{'F', 1, 0}, {'B', 1, 0}}));
  EXPECT_FALSE(client.MatchExchanges({{'B', 1, 0}}));

  SetServers({{"same", "70,1,0;66,1,0"},
              {"busy", "66,1,0;70,1,0"},
              {"more", "66,1,0;70,1,0;68,1,0"},
              {"fewer", "66,1,0"},
              {"all", ""}});
  // Only same offers exactly B and F and is free. In this round more has one exchange too many,
  // and all names none.
  EXPECT_EQ(client.Acceptable(), "same ");
  EXPECT_TRUE(client.ExpandCriteria());
  // Wider criteria let in servers with additional exchanges or with none named. Still out are
  // fewer, which lacks F, and busy, which is in use.
  EXPECT_EQ(client.Acceptable(), "all more same ") << "better than none";
  // The criteria can be widened once; the result tells the caller that nothing is left to relax.
  EXPECT_FALSE(client.ExpandCriteria());
  g_DataFeeder = nullptr;
}

// Requests go on coming from several threads, before, during and after its life.
TEST(LumeranClient, EndsUnderRequests) {
  RunOnThread([] {
    TMarketDataScene scene;
    std::atomic<bool> done{false};
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 3; ++thread) {
      // The thread number is copied, since the loop variable changes while the threads run.
      threads.emplace_back([&, thread] {
        for (int number = 0; !done; ++number) {
          const std::string ticker = "T" + std::to_string(thread) + std::to_string(number % 50);
          Subscribe(*scene.client, ticker);
          scene.client->Request(WM_SUBSCRIBE_BOOK, Asset(ticker));
          scene.client->Request(WM_DATA_SERIE_REQUEST,
                                DataSerieRequest{.DataSerieID = Trades(ticker).DataSerieID});
          // Nobody subscribed to these tickers, so dropping something unknown is tested as well.
          Unsubscribe(*scene.client, "U" + ticker);
          std::this_thread::sleep_for(std::chrono::microseconds(10));
        }
      });
    }
    // An ASSERT would leave the function here with threads still running, and destroying a
    // joinable std::thread ends the program.
    EXPECT_TRUE(WaitFor([&] { return scene.server.TimesAsked("trades T00:B") > 0; }));
    scene.client->Release();
    scene.client->WaitFor();
    // The threads stop only after the client has ended, so some requests reach it when nobody
    // handles them any more. The object itself remains in the scene until all threads are joined.
    done = true;
    for (std::thread& thread : threads) thread.join();
  });
}

}  // namespace
}  // namespace kestro
