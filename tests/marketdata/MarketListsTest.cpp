#include <gtest/gtest.h>

#include "calc/IPlayerTradeManager.h"
#include "core/CompressionU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "marketdata/AgentActivityU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/MarketListsU.h"
#include "net/ProtocolFieldDecoderU.h"
#include "records/TickerInfoRecords.h"
#include "standin/StandInMarketData.h"
#include "support/IdleCalculation.h"
#include "support/Support.h"

namespace kestro {
namespace {

using standin::StopBit;
using standin::WireText;
using namespace std::string_literals;

struct TLine final : IRequestLine {
  bool connected = true;
  std::vector<std::string> sent;
  std::vector<std::string> Taken() { return std::exchange(sent, {}); }
  bool CanSendRequest() const override { return connected; }
  void SendRequest(const std::string& frame) override { sent.push_back(frame); }
  TDateTime ServerDateTime() const override { return 45'362.5; }
  void LogRequest(std::string_view) const override {}
  void LogRequestTime(std::string_view, int64_t) const override {}
};

// The lists of a connection, and a main window that keeps what they post.
template <class TLists>
struct TScene {
  TLine line;
  TLists lists{line};
  std::vector<platform::Message> posted;
  platform::Window window{[this](platform::Message& message) { posted.push_back(std::move(message)); }};

  TScene() { g_MainWindowHandle = g_hSecurityListWnd = window.Id(); }
  ~TScene() { g_MainWindowHandle = g_hSecurityListWnd = 0; }

  void Receive(void (TLists::*handle)(TProtocolFieldDecoder&), const std::string& payload) {
    TProtocolFieldDecoder decoder(payload);
    (lists.*handle)(decoder);
  }
  template <class T>
  std::unique_ptr<T> Take(uint32_t message) {
    if (!test::WaitFor([&] { return !posted.empty(); }, std::chrono::seconds(5))) return nullptr;
    platform::Message first = std::move(posted.front());
    posted.erase(posted.begin());
    EXPECT_EQ(first.id, message);
    return first.Take<T>();
  }
};

std::string Word(uint16_t value) { return {static_cast<char>(value), static_cast<char>(value >> 8)}; }
template <class T>
std::string Raw(T value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

TEST(MarketLists, CompositionsComeWholeAndAreAskedForAgain) {
  test::RunOnThread([] {
    TScene<TMarketLists> scene;
    scene.lists.RequestIndexComposition("IBOV");
    scene.lists.RequestIndexComposition(std::string(300, 'X'));  // too long for its message
    EXPECT_EQ(scene.line.Taken(), (std::vector<std::string>{"\x02\"\x09"
                                                            "BIBOV\x03"s,
                                                            ""s}));

    const auto part = [](bool last, const std::string& ticker) {
      return std::string(1, static_cast<char>(last)) + "B" + WireText("IBOV") + StopBit(20'000) +
             WireText(ticker) + StopBit(105'000) + StopBit(15'000);
    };
    const auto handle = &TMarketLists::ProcessIndexComposition;
    scene.Receive(handle, part(false, "LOST3"));
    scene.lists.Disconnect();
    scene.lists.StartDataRequest();
    EXPECT_EQ(scene.line.sent.size(), 2u);
    scene.Receive(handle, part(false, "PETR4"));
    scene.Receive(handle, part(true, "VALE3"));
    const auto index = scene.Take<TIndexComposition>(WM_INDEX_COMPOSITION);
    ASSERT_TRUE(index);
    EXPECT_EQ(index->dRedutor, 2);
    ASSERT_EQ(index->lstAssets.size(), 2u);
    EXPECT_EQ(index->lstAssets[0].AssetID.ToString(), "PETR4_B_0");
    EXPECT_EQ(index->lstAssets[1].dParticipacaoEmPorcentagem, 10.5);
    EXPECT_EQ(index->lstAssets[1].sTheoreticalQtd, 1.5);
  });
}

TEST(MarketLists, RankingsAreSubscribedOnceAndAgainAfterALogin) {
  test::RunOnThread([] {
    TScene<TMarketLists> scene;
    scene.lists.RequestAssetRankingList(scene.window.Id(), 'B');
    scene.lists.RequestAssetRankingList(scene.window.Id(), 'N');
    EXPECT_EQ(scene.line.Taken(), (std::vector<std::string>{"\x02$B\x03", "\x02YN\x03"}));
    scene.Receive(&TMarketLists::ProcessAssetRankingList,
                  "\x01"
                  "B"s +
                      StopBit(258) + "\x01" + WireText("Volume"));
    const auto names = scene.Take<std::vector<TRanking>>(WM_ASSET_TRANKING_LIST);
    ASSERT_TRUE(names);
    EXPECT_EQ(names->at(0).strName, "Volume");

    for (int i = 0; i < 2; ++i) scene.lists.SubscribeAssetRanking("Volume", 'B', true);
    EXPECT_EQ(scene.line.Taken(), std::vector<std::string>{"\x02%B\x01\x02\x03"});
    scene.lists.StartDataRequest();
    EXPECT_EQ(scene.line.Taken(), (std::vector<std::string>{"\x02%B\x01\x02\x03", "\x02YN\x03"}));
    EXPECT_TRUE(scene.Take<std::vector<TRanking>>(WM_ASSET_TRANKING_LIST));

    scene.Receive(&TMarketLists::ProcessAssetRankingChange<WM_ASSETS_RANKING_DELETE>,
                  "B" + StopBit(258) + StopBit(7) + StopBit(9) + WireText("PETR4"));
    const auto change = scene.Take<TTickerRanking>(WM_ASSETS_RANKING_DELETE);
    ASSERT_TRUE(change);
    EXPECT_EQ(change->nDeletePos, 7);
    EXPECT_EQ(change->nNovaPosicao, 9);
    EXPECT_EQ(change->AssetID.strTicker, "PETR4");
  });
}

TEST(MarketLists, SecurityListsKeepTheirRequestUntilTheyAreComplete) {
  test::RunOnThread([] {
    TScene<TMarketLists> scene;
    const SecurityList options{"PETR4", 'B', TSecurityListType::slOptionBuyAndSell, TBrevantiType::ntOption};
    for (int i = 0; i < 2; ++i) scene.lists.RequestSecurityList(options);
    const std::vector<std::string> sent = scene.line.Taken();
    ASSERT_EQ(sent.size(), 2u);
    EXPECT_EQ(sent[0], sent[1]);
    int32_t id = 0;
    std::memcpy(&id, sent[0].data() + 4, sizeof id);

    const auto option = [](const std::string& ticker, char type) {
      return Word(0) + "B" + WireText(ticker) + StopBit(15'032'024'000'000'000) + "\x02" + StopBit(3'850) +
             "\x01" + std::string(1, type);
    };
    const auto answer = [&](int32_t request, const std::string& entries, uint16_t count, char last) {
      return StopBit(request) + StopBit(20) + Word(count) + entries + std::string(1, last);
    };
    const auto handle = &TMarketLists::ProcessSecurityList;
    scene.Receive(handle, answer(id + 1, option("OTHER", 0), 1, 1));
    scene.Receive(handle, answer(id, option("PETRC385", 0), 1, 0));
    scene.Receive(handle, answer(id, option("PETRO385", 1) + option("", 0) + option("PETRX", 7), 3, 1));
    const auto result = scene.Take<TResultSecurityList>(WM_ASSET_SECURITY_LIST);
    ASSERT_TRUE(result && result->AssetList);
    std::string text;
    for (const TSecurityAssetID& security : *result->AssetList)
      text += security.AssetID.strTicker + " " + static_cast<char>(security.osType) + " ";
    EXPECT_EQ(text, "PETRC385 C PETRO385 V PETRX I ");
    EXPECT_EQ(result->AssetList->at(0).dStrikePrice, 38.5);
    EXPECT_EQ(result->AssetList->at(0).dtValidity, MakeDateTime(2024, 3, 15));
  });
}

TEST(MarketLists, RankingsOfExchangesJoinTheirPackets) {
  test::RunOnThread([] {
    TScene<TMarketLists> scene;
    const std::string value = Word(1) + Word(0) + Raw(int64_t{1'500});
    const auto full = [&](char last) { return std::string(1, last) + Word(5) + "B" + value + "B" + value; };
    for (int round = 0; round < 2; ++round) {
      scene.Receive(&TMarketLists::ProcessExchangeRankingFull, full(0));
      scene.Receive(&TMarketLists::ProcessExchangeRankingFull, full(1));
      const auto entries = scene.Take<std::vector<TExchangeRankingEntry>>(WM_EXCHANGE_RANKING_FULL);
      ASSERT_TRUE(entries);
      ASSERT_EQ(entries->size(), 1u);
      EXPECT_EQ(entries->at(0).lstValues.size(), 4u);
      EXPECT_EQ(entries->at(0).lstValues[0].dValue, 1'500);
    }
    scene.Receive(&TMarketLists::ProcessExchangeRankingChange<WM_EXCHANGE_RANKING_NEW>,
                  Word(5) + StopBit(2) + "F");  // without values: nothing to tell
    EXPECT_TRUE(scene.posted.empty());
  });
}

TEST(AgentActivity, HistoriesOfAnAgentAreJoined) {
  test::RunOnThread([] {
    TScene<TAgentActivity> scene;
    const auto packet = [](char last, const std::vector<uint32_t>& numbers, int32_t announced) {
      std::string block = Raw(announced) + "B" + Raw(int32_t{300}) + "\x05PETR4";
      for (const uint32_t number : numbers) {
        block += Raw(45'362.5) + Raw(number) + Raw(38.5) + Raw(uint32_t{100}) + Raw(3'850.0) +
                 Raw(int32_t{300}) + Raw(int32_t{3}) + "\x01";
      }
      return std::string(1, last) + Deflate(block, 1);
    };
    const auto handle = &TAgentActivity::ProcessAgentTradeHistory;
    const auto received = [&] { return scene.Take<AgentsSummaryRec>(WM_AGENT_SUMMARY); };
    platform::Window players{[&](platform::Message& message) { scene.posted.push_back(std::move(message)); }};
    g_PlayerTradeHandle = players.Id();
    scene.lists.SubscribePlayer('B', 300, 0, 0);
    scene.lists.SubscribeAgentSummary('B', 0, 0);
    scene.Receive(handle, packet(0, {1, 2}, 2));
    scene.Receive(handle, packet(1, {3}, 1'000'000'000));  // more than there are
    const auto history = scene.Take<PlayerHistory>(WM_PLAYER_SERVER_HISTORY);
    g_PlayerTradeHandle = 0;
    ASSERT_TRUE(history);
    ASSERT_EQ(history->lstTrades.size(), 3u);
    EXPECT_EQ(history->lstTrades[2].qidQuoteID.nQuoteNumber, 3u);
    EXPECT_EQ(history->lstTrades[2].nQtd, 100);

    const auto summary = [](char last) {
      return std::string(1, last) + Deflate(Raw(int32_t{1}) + "B" + Raw(int64_t{0}) + Raw(int32_t{8}) +
                                                Raw(int64_t{25'000}) + std::string(24, '\0'),
                                            1);
    };
    for (const char last : {0, 1}) scene.Receive(&TAgentActivity::ProcessAgentsSummary, summary(last));
    const auto agents = received();
    ASSERT_TRUE(agents);
    EXPECT_EQ(agents->lstItems.size(), 2u);
    EXPECT_EQ(agents->lstItems[0].dFirstValue, 2.5);
  });
}

TEST(AgentActivity, TradesAreHandedOnWhileSomebodyFollowsAgents) {
  struct TCalculation final : test::TIdleCalcDaemon, IPlayerTradeManager {
    bool follows = false;
    std::vector<TPlayerTrade> trades;
    IPlayerTradeManager* GetPlayerTradeManager() override { return this; }
    bool FollowsAgents() const override { return follows; }
    void AddNewPlayerTrade(TPlayerTrade trade) override { trades.push_back(std::move(trade)); }
    void AddPlayerTradeCancel(TPlayerTradeCancel) override {}
  } calculation;
  g_CalcDaemonIntf = &calculation;
  TLine line;
  TAgentActivity agents(line);
  const TAssetIdentifier petr{"PETR4", 'B', 0};
  const std::vector<TRealtimeTrade> trades{{&petr, {.nTradeNumber = 7, .nQtd = 100, .nSellAgent = 3}}};
  agents.FollowTrades(trades);
  EXPECT_TRUE(calculation.trades.empty());
  calculation.follows = true;
  agents.FollowTrades(trades);
  g_CalcDaemonIntf = nullptr;
  ASSERT_EQ(calculation.trades.size(), 1u);
  EXPECT_EQ(calculation.trades[0].AssetID, petr);
  EXPECT_EQ(calculation.trades[0].qidQuoteID.nQuoteNumber, 7u);
  EXPECT_EQ(calculation.trades[0].nSellAgent, 3);
}

TEST(AgentActivity, RankingsOfAgentsAreWantedUntilTheyAreDropped) {
  test::RunOnThread([] {
    TScene<TAgentActivity> scene;
    const TAssetIdentifier petr{"PETR4", 'B', 0};
    for (int i = 0; i < 2; ++i) scene.lists.SubscribeVintrelRanking(true);
    EXPECT_TRUE(scene.lists.SubscribeVintrelRanking(petr));
    EXPECT_FALSE(scene.lists.SubscribeVintrelRanking(TAssetIdentifier{"BTCUSD", 'x', 0}));  // not of B3
    const std::vector<std::string> wanted{"\x02@\x04\x03",
                                          "\x02"
                                          "a\x00\x0E\x00"
                                          "B\x05\x00PETR4\x03"s};
    EXPECT_EQ(scene.line.Taken(), wanted);
    scene.lists.StartDataRequest();
    EXPECT_EQ(scene.line.Taken(), wanted);

    // One whole agent, and one that is cut behind its first number.
    const std::string whole = Raw(int32_t{8}) + Raw(int64_t{11}) + std::string(153, '\0');
    scene.Receive(&TAgentActivity::ProcessVintrelRankingAsset,
                  "B" + Word(5) + "PETR4\x01" + Deflate(whole + whole.substr(0, 12), 1));
    const auto ranking = scene.Take<VintrelAssetRanking>(WM_VINTREL_RANKING_ASSET);
    ASSERT_TRUE(ranking);
    ASSERT_EQ(ranking->lstAgents.size(), 2u);
    EXPECT_EQ(ranking->lstAgents[1].nWorseBuy, 11);
    EXPECT_EQ(ranking->lstAgents[1].AssetID, petr);

    scene.Receive(&TAgentActivity::ProcessVintrelRankingAsset, "B" + Word(5) + "PETR4\x01");
    const auto nobody = scene.Take<VintrelAssetRanking>(WM_VINTREL_RANKING_ASSET);
    ASSERT_TRUE(nobody);
    EXPECT_EQ(nobody->AssetID, petr);

    scene.lists.SubscribeVintrelRanking(false);
    scene.lists.UnsubscribeVintrelRanking(petr);
    EXPECT_EQ(scene.line.Taken(), (std::vector<std::string>{"\x02"
                                                            "A\x04\x03",
                                                            "\x02"
                                                            "b\x00\x0D"
                                                            "B\x05\x00PETR4\x03"s}));
    scene.lists.StartDataRequest();
    EXPECT_TRUE(scene.line.sent.empty());
  });
}

// A small frame can unpack to megabytes.
TEST(AgentActivity, WhatNobodyAskedForIsDropped) {
  test::RunOnThread([] {
    TScene<TAgentActivity> scene;
    const std::string agent = Raw(int32_t{8}) + std::string(161, '\0');
    scene.Receive(&TAgentActivity::ProcessVintrelRankingFull, "\x01" + Deflate("\x05PETR4B" + agent, 1));
    scene.Receive(&TAgentActivity::ProcessVintrelRankingAsset,
                  "B" + Word(5) + "PETR4\x01" + Deflate(agent, 1));
    scene.Receive(&TAgentActivity::ProcessAgentsSummary,
                  "\x01" + Deflate(Raw(int32_t{0}) + "B" + Raw(int64_t{0}), 1));
    EXPECT_TRUE(scene.posted.empty());
  });
}

// Whatever a server sends, nothing beyond the frame is read and every handler ends.
TEST(MarketLists, SurviveFramesThatAreCut) {
  test::RunOnThread([] {
    TScene<TMarketLists> lists;
    TScene<TAgentActivity> agents;
    lists.lists.RequestIndexComposition("IBOV");
    lists.lists.RequestAssetRankingList(0, 'B');
    agents.lists.SubscribeAgentSummary('B', 0, 0);
    agents.lists.SubscribePlayer('B', 300, 0, 0);
    agents.lists.SubscribeVintrelRanking(true);
    std::string payload =
        "\x01"
        "B"s +
        WireText("IBOV") + std::string(40, '\x7F') + std::string(40, '\xFF');
    for (; !payload.empty(); payload.pop_back()) {
      for (const auto handle :
           {&TMarketLists::ProcessIndexList, &TMarketLists::ProcessIndexComposition,
            &TMarketLists::ProcessAssetRankingList, &TMarketLists::ProcessAssetRankingFull,
            &TMarketLists::ProcessExchangeRankingTypes, &TMarketLists::ProcessExchangeRankingFull})
        lists.Receive(handle, payload);
      for (const auto handle :
           {&TAgentActivity::ProcessAgentsSummary, &TAgentActivity::ProcessAgentTradeHistory,
            &TAgentActivity::ProcessVintrelRankingFull, &TAgentActivity::ProcessVintrelRankingAsset})
        agents.Receive(handle, payload);
    }
  });
}

}  // namespace
}  // namespace kestro
