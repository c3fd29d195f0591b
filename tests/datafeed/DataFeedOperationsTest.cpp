#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <semaphore>

#include "core/KestroDateUtils.h"
#include "datafeed/ITickerInfoRepoManager.h"
#include "records/CorporateEventRecords.h"
#include "records/LumeranRequestRecords.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/MarketRequestRecords.h"
#include "records/ReplayRecords.h"
#include "startup/Scene.h"
#include "support/RecordingFeed.h"

namespace kestro {
namespace {

using test::RunOnThread;
using test::SentRecord;
using test::TOperation;
using test::TRecordingFeed;
using test::TScene;
using test::WaitFor;

constexpr uint32_t kEndOfCall = 1;

// Keeps what market-data clients are told too. A letter goes "F" to that of the exchange, made when there is
// none; "F?" only if there is one; "*" to all.
class TMarketFeed final : public TRecordingFeed {
 public:
  TMarketFeed() {
    test::g_OnClientMessage = [this](const std::string&, platform::Message& message) {
      if (message.id == kEndOfCall) {
        m_EndOfCall.release();
      } else {
        m_Letters.push_back({m_strRoad, std::move(message)});
      }
      return true;
    };
    m_Client.emplace(0, nullptr, BrevantiServiceType::Lumeran, TConnectionMode::cmDefault, 0);
    m_Client->Start();
  }
  ~TMarketFeed() override {
    m_Client.reset();
    test::g_OnClientMessage = nullptr;
  }

  TServerExchanges m_arExchanges;  // of the login

  TServerExchangeRec GetExchange(uint8_t exchange) const override {
    return FindServerExchange(m_arExchanges, exchange);
  }
  void RequestFromLumeran(const TServerRequest& request, TLumeranCall call) override {
    Deliver(ExchangeToStr(request.nExchange), call);
  }
  void TellLumeran(const TServerRequest& request, const TLumeranCall& call) override {
    Deliver(ExchangeToStr(request.nExchange) + "?", call);
  }
  void TellAllLumerans(const TLumeranCall& call) override { Deliver("*", call); }

 private:
  void Deliver(const std::string& road, const TLumeranCall& call) {
    m_strRoad = road;
    call(*m_Client);
    m_Client->Request(kEndOfCall);
    m_EndOfCall.acquire();
  }

  std::string m_strRoad;
  std::binary_semaphore m_EndOfCall{0};
  std::optional<test::TFakeClient<TCustomLumeranClient>> m_Client;
};

const TAssetIdentifier kAsset{"WINFUT", 'F', 0};
const TDataSerieIdentifier kTrades = TDataSerieIdentifier::CreateTrade(kAsset);

const TOperation kMarketDataOperations[] = {
    SENDS("F", 1161, DataSerieRequest, feed.RequestQuoteSerie({.DataSerieID = kTrades})),
    SENDS("F", 1161, DataSerieRequest, feed.RequestDataSerieChecksumFix(kTrades, 1, 2, 3)),
    SENDS("F?", 1163, TDataSerieIdentifier, feed.RemoveDataSerieRequest(kTrades)),
    SENDS("X", 1171, TAgentSummaryRequest, feed.SubscribeAgentSummary('X', 1, 2)),
    SENDS("X?", 1172, TAgentSummaryRequest, feed.UnsubscribeAgentSummary('X')),
    SENDS("X", 1173, TPlayerRequest, feed.SubscribePlayer('X', 1, 2, 3)),
    SENDS("X?", 1174, TPlayerRequest, feed.UnsubscribePlayer('X', 1)),
    SENDS("F", 1175, TAssetIdentifier, feed.SubscribeMiniBook(kAsset)),
    SENDS("F?", 1176, TAssetIdentifier, feed.UnsubscribeMiniBook(kAsset)),
    SENDS("F?", 1177, TAssetIdentifier, feed.RefreshSubscribeMiniBook(kAsset)),
    SENDS("F", 1178, TAssetIdentifier, feed.SubscribeBook(kAsset)),
    SENDS("F?", 1179, TAssetIdentifier, feed.UnsubscribeBook(kAsset)),
    SENDS("F?", 1180, TAssetIdentifier, feed.RefreshSubscribeBook(kAsset)),
    SENDS("F", 1181, TDataSerieSubscribeRequest, feed.SubscribeDataSerie(kTrades, {})),
    SENDS("F?", 1182, TDataSerieIdentifier, feed.UnSubscribeDataSerie(kTrades)),
    SENDS("F?", 1183, TAssetIdentifier, feed.UnSubscribeAllDataSeries(kAsset)),
    SENDS("F", 1185, TAssetIdentifier, feed.SubscribeTinyBook(kAsset)),
    SENDS("F?", 1186, TAssetIdentifier, feed.UnsubscribeTinyBook(kAsset)),
    SENDS(" ", 1187, TReqTickerMsgRec, feed.RequestTickerList("PETR", {})),
    SENDS("F", 1188, TAssetIdentifier, feed.RequestInfoTicker(kAsset)),
    SENDS("B", 1251, void, feed.RequestIndexList()),
    SENDS("B", 1253, std::string, feed.RequestIndexComposition("IBOV")),
    SENDS("F", 1255, AdjustMessageRequest, feed.SubscribeAdjustHistory(kAsset, 1, true)),
    SENDS("X", 1256, TAssetRankingListRequest, feed.RequestAssetRankingList(1, 'X')),
    SENDS("X", 1258, TSubscribeAssetRankingParam, feed.SubscribeAssetRanking("Volume", 'X')),
    SENDS("X?", 1259, TSubscribeAssetRankingParam, feed.UnsubscribeAssetRanking("Volume", 'X')),
    SENDS("B", 1260, TAssetIdentifier, feed.SubscribeVintrelRanking()),
    SENDS("F", 1260, TAssetIdentifier, feed.SubscribeVintrelRanking(kAsset)),
    SENDS("B?", 1261, TAssetIdentifier, feed.UnsubscribeVintrelRanking()),
    SENDS("F?", 1261, TAssetIdentifier, feed.UnsubscribeVintrelRanking(kAsset)),
    SENDS("F", 1268, TReplayRequestParam, feed.ReplayRequest(kAsset, 1)),
    SENDS("X", 1269, ReplayActionRequestRec, feed.ReplayAction({.nExchange = 'X'})),
    SENDS("X", 1270, TReplayStatusRequest, feed.ReplayStatus('X', 1)),
    SENDS("X", 1271, bool, feed.ReplayParams('X', true)),
    SENDS(" ", 1272, DaysRequestRec, feed.ReplayDaysAvailable({.arrAssetID = {kAsset}})),
    SENDS("X", 1280, TReplayRoomRequestParam, feed.ReplayRoomRequest("Room", 'X')),
    SENDS("X", 1281, ReplayRoomActionRequestRec, feed.ReplayRoomAction({.nExchange = 'X'})),
    SENDS("F", 1291, DataSerieChecksumRequest, feed.RequestDataSerieChecksum(kTrades, 1, 2, 3)),
    SENDS("B", 1545, TMarketSession, feed.BovespaMarketSessionChange({.dtStart = 1})),
    SENDS("*", 1586, uint8_t, feed.ClearExchangeManager('X')),
    SENDS(" ", 1615, void, feed.FakeAssetAction(1)),
    SENDS(" ", 1615, void, feed.FakeAssetSpeed(10)),
    SENDS(" ", 1615, TAssetIdentifier, feed.ToogleAsset("WINFUT")),
    SENDS("*", 1616, void, feed.SimulateDOLFUTCurrentContractChange()),
    SENDS("X", 1863, SecurityList, feed.RequestSecurityList({.nBolsa = 'X'})),
    SENDS("X", 1920, TReqAssetPrice, feed.RequestAssetMomentPrice("PETR4", 'X', 1)),
    SENDS("F", 2006, TIVRankRequest, feed.SubscribeIVRank({.AssetID = kAsset, .bSubscribe = true})),
    SENDS("F?", 2006, TIVRankRequest, feed.SubscribeIVRank({.AssetID = kAsset})),
    SENDS("F?", 2007, TAssetIdentifier, feed.UnsubscribeAllIVRanks(kAsset)),
    SENDS("F", 2011, TAssetIdentifier, feed.RequestTunnelSubscription(kAsset, true)),
    SENDS("F?", 2012, TAssetIdentifier, feed.RequestTunnelSubscription(kAsset, false)),
    SENDS(" ", 2014, void, feed.RequestTypesExchangeRanking()),
    SENDS(" ", 2016, TExchangeRankingRequest, feed.SubsUnsSubscribeExchangeRanking(1, true)),
    SENDS(" ?", 2016, TExchangeRankingRequest, feed.SubsUnsSubscribeExchangeRanking(1, false)),
    SENDS("F", 2037, TIVRankRequest, feed.RequestHistoryIVRank({.AssetID = kAsset})),
};

TEST(DataFeedOperations, EachSendsItsMessageWithItsRecordToTheRightClient) {
  TMarketFeed feed;
  test::ExpectEachIsSent(feed, kMarketDataOperations);
}

TEST(DataFeedOperations, SeriesThatNoServerHasAreNotAskedFor) {
  TMarketFeed feed;
  for (const int level : {18, 200, 255}) {
    feed.SubscribeDataSerie({kAsset, static_cast<TDataSerieLevel>(level), 1}, {});
  }
  feed.SubscribeBook({"", 'F', 0});
  EXPECT_TRUE(feed.Take().empty());

  feed.m_arExchanges = {{'F', 2, 0}, {'B', 1, 0}};  // F has a delay
  const auto isSent = [&](uint8_t exchange, int32_t offset) {
    feed.RequestQuoteSerie({.DataSerieID = {{"X", exchange, 0}, TDataSerieLevel::Trade, offset}});
    return !feed.Take().empty();
  };
  EXPECT_FALSE(isSent('F', 1));
  EXPECT_TRUE(isSent('F', 2));
  EXPECT_TRUE(isSent('B', 1));
}

TEST(DataFeedOperations, ChecksumsStartWithADayOrAYear) {
  TMarketFeed feed;
  constexpr TDateTime newYear = 45'292, marchThe15th = 45'366, moment = marchThe15th + 10.0 / 24;  // of 2024
  const struct {
    TDataSerieLevel level;
    TDateTime start, expected;
  } cases[] = {{TDataSerieLevel::Day, moment, newYear},
               {TDataSerieLevel::Minute, moment, marchThe15th},
               {TDataSerieLevel::Day, 0, 0}};
  for (const auto& [level, start, expected] : cases) {
    feed.RequestDataSerieChecksum({kAsset, level, 1}, start, 5, 0);
    EXPECT_EQ(SentRecord<DataSerieChecksumRequest>(feed).dtStart, expected);
  }

  feed.RequestDataSerieChecksumFix(kTrades, newYear, newYear + 1, 5);
  const auto trades = SentRecord<DataSerieRequest>(feed);
  EXPECT_EQ(trades.nCandles, 102'400);
  EXPECT_EQ(trades.nBatchesTotalProgress, 86'400'000);
  EXPECT_TRUE(trades.lstBatches);
  feed.RequestDataSerieChecksumFix({kAsset, TDataSerieLevel::Day, 1}, 1, 2, 5);
  EXPECT_EQ(SentRecord<DataSerieRequest>(feed).nCandles, -1);
}

TEST(DataFeedOperations, EachExchangeExportsItsOwnAssets) {
  TMarketFeed feed;
  feed.VintrelExportReconfig({"1", "/export", "PETR4_B_0", "WINFUT_F_0", "VALE3_B_0"});
  std::map<uint8_t, std::vector<std::string>> sent;
  for (auto& [to, message] : feed.Take()) {
    const auto config = message.Take<TVintrelExportConfig>();
    ASSERT_TRUE(config);
    const bool hasAssets = config->nExchange == 'B' || config->nExchange == 'F';
    EXPECT_EQ(to, ExchangeToStr(config->nExchange) + (hasAssets ? "" : "?"));
    EXPECT_TRUE(sent.emplace(config->nExchange, config->lstAssets).second);
  }
  EXPECT_EQ(sent.size(), 254u - 'A' + 1);
  EXPECT_EQ(sent['B'], (std::vector<std::string>{"1", "/export", "VALE3_B_0", "PETR4_B_0"}));
  EXPECT_EQ(sent['F'], (std::vector<std::string>{"1", "/export", "WINFUT_F_0"}));
  EXPECT_EQ(sent['A'], (std::vector<std::string>{"1", "/export"}));

  feed.VintrelExportReconfig({"0", "/export"});
  EXPECT_EQ(SentRecord<TVintrelExportConfig>(feed).nExchange, 0);
}

TEST(DataFeedOperations, AskForThePricesOfToday) {
  TMarketFeed feed;
  feed.RequestAssetMomentPrice("PETR4", 'B', 0);
  const TDateTime today = SentRecord<TReqAssetPrice>(feed).dtDate;
  EXPECT_TRUE(today == std::trunc(Now()) || today + 1 == std::trunc(Now()));
}

TEST(DataFeedOperations, TellBothServersOfANewExchange) {
  TMarketFeed feed;
  feed.AddExchangeInfo({.nExchange = 'X'});
  std::vector<TRecordingFeed::TLetter> letters = feed.Take();
  ASSERT_EQ(letters.size(), 2u);
  EXPECT_NE(letters[0].strTo, letters[1].strTo);
  for (auto& [to, message] : letters) EXPECT_EQ(message.Take<ExchangeInfoRec>()->nExchange, 'X');
}

TEST(DataFeedOperations, TakeBackSubscriptionsThatStillWait) {
  std::mutex mutex;
  std::vector<uint32_t> received;
  test::g_OnClientMessage = [&](const std::string&, platform::Message& message) {
    const bool isSubscription =
        message.id >= WM_SUBSCRIBE_AGENT_SUMMARY && message.id <= WM_REQUEST_NEW_INFO_TICKER;
    if (!isSubscription && message.id != WM_SCEXPORT_RECONFIG) return false;
    std::lock_guard lock(mutex);
    received.push_back(message.id);
    return true;
  };
  RunOnThread([&] {
    TScene scene(false);
    IDataFeedManager& feed = scene.Feed();
    const TAssetIdentifier asset{"PETR4", 'B', 0}, other{"VALE3", 'B', 0};
    feed.SubscribeBook(asset);
    feed.SubscribeBook(other);
    feed.SubscribeTinyBook(asset);
    feed.SubscribePlayer('B', 3, 1, 2);
    feed.SubscribePlayer('B', 30, 1, 2);
    feed.SubscribeDataSerie({asset, TDataSerieLevel::Minute, 5}, {});
    feed.SubscribeDataSerie({asset, TDataSerieLevel::Day, 1}, {});
    feed.SubscribeDataSerie({other, TDataSerieLevel::Day, 1}, {});
    feed.VintrelExportReconfig({"1", "/export", "PETR4_B_0"});
    feed.VintrelExportReconfig({"0", "/export"});
    feed.UnsubscribeBook(asset);
    feed.UnsubscribePlayer('B', 3);
    feed.UnSubscribeAllDataSeries(asset);
    feed.RequestInfoTicker(asset);  // the last
    scene.Login();
    const auto isDone = [&] {
      std::lock_guard lock(mutex);
      return !received.empty() && received.back() == WM_REQUEST_NEW_INFO_TICKER;
    };
    ASSERT_TRUE(WaitFor(isDone));
  });
  EXPECT_EQ(received, (std::vector<uint32_t>{WM_SUBSCRIBE_BOOK, WM_SUBSCRIBE_TINY_BOOK, WM_SUBSCRIBE_PLAYER,
                                             WM_SUBSCRIBE_DATASERIE, WM_REQUEST_NEW_INFO_TICKER}));
  test::g_OnClientMessage = nullptr;
}

TEST(TickerInfoRepo, AsksForOneTickerAtATimeAndLearnsFromEveryAnswer) {
  TMarketFeed feed;
  CreateTickerInfoRepo();
  ITickerInfoRepoManager& repo = *g_TickerInfoRepo;
  const auto askedFor = [&] { return SentRecord<TReqTickerMsgRec>(feed).strWord; };
  EXPECT_EQ(repo.GetBolsa("A"), ' ');
  EXPECT_TRUE(feed.Take().empty()) << "no data feed yet";

  g_DataFeeder = &feed;
  for (const char* const ticker : {"", "B", "C", "C", "D"}) EXPECT_EQ(repo.GetBolsa(ticker), ' ');
  EXPECT_EQ(askedFor(), "A");
  repo.ServerTickerList({{{"A", 'X', 0}}, {{"B", 'F', 0}}, {{"A", 'B', 0}}});
  EXPECT_EQ(askedFor(), "C");
  EXPECT_EQ(repo.GetBolsa("A"), 'B');
  EXPECT_EQ(repo.GetBolsa("B"), 'F');
  EXPECT_EQ(repo.GetBolsa("a"), ' ');
  repo.ServerTickerList({});
  EXPECT_EQ(askedFor(), "D");
  DestroyTickerInfoRepo();
  g_DataFeeder = nullptr;
}

}  // namespace
}  // namespace kestro
