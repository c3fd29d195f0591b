/*
 * Checks how the trades of followed agents are kept: a sorted history that finds trades by date
 * and number, a manager that fills one history for each followed agent, and a notifier that is
 * told the changes. Follow requests and server answers are posted to g_PlayerTradeHandle, while
 * live trades and cancels are direct calls on the manager. The tests handle the waiting messages
 * before they look at a result. The last test runs the manager inside a whole calc scene, where
 * stored data, live trades and the server's answer must join into one list.
 */
#include <gtest/gtest.h>

#include "calc/CalcScene.h"
#include "calc/PlayerTradeManagerU.h"
#include "core/WindowMessages.h"
#include "support/IdleCalcData.h"

namespace kestro {
namespace {

constexpr TDateTime kDay = 45'362;
const TAssetIdentifier kPetr{"PETR4", 'B', 0};

// The date and number together are the identity of a trade. Buyer and seller may be the same
// agent, and such a trade counts on both sides.
TPlayerTrade Trade(TDateTime date, uint32_t number, int32_t buyer, int32_t seller) {
  return {.AssetID = kPetr, .qidQuoteID = {date, number}, .nBuyAgent = buyer, .nSellAgent = seller};
}

// Find gives the position of the trade itself or, when it is missing, of the last one before it.
// With (kDay, 1), (kDay, 3) and (kDay + 2, 1) stored, looking for (kDay, 2) gives false and 0, and
// anything before the first trade gives -1.
TEST(PlayerTradeHistory, FindsTheTradeOrTheOneBefore) {
  TPlayerTradeHistory history({1, 'B'});
  for (const auto& [date, number] : {std::pair(kDay, 1u), {kDay, 3u}, {kDay + 2, 1u}})
    history.Add(Trade(date, number, 1, 2));
  // Add takes trades in ascending order only. This one lies before the last and is refused with
  // -1, so the cases below still find (kDay + 2, 1) at position 2.
  EXPECT_EQ(history.Add(Trade(kDay + 1, 1, 1, 2)), -1);
  struct {
    TQuoteIdentifier id;
    bool found;
    int32_t position;
  } const cases[] = {{{kDay, 3}, true, 1},      {{kDay, 2}, false, 0},    {{kDay - 1, 9}, false, -1},
                     {{kDay + 1, 1}, false, 1}, {{kDay + 2, 1}, true, 2}, {{kDay + 3, 1}, false, 2}};
  for (const auto& [id, found, position] : cases) {
    // Starts at a value that no case expects, so a Find that leaves the result alone is noticed
    // even where -1 is right.
    int32_t result = -2;
    EXPECT_EQ(history.Find(kPetr, id, result), found) << id.ToString();
    EXPECT_EQ(result, position) << id.ToString();
  }
}

TEST(PlayerTradeManager, CollectsTheTradesOfFollowedAgents) {
  test::RunOnThread([] {
    TPlayerTradeManager manager;
    // Runs until the queue is empty, so messages posted while others are handled are dispatched
    // too.
    const auto handle = [] {
      platform::Message message;
      while (platform::PeekMessage(message)) platform::DispatchMessage(message);
    };
    const auto tell = [&](uint32_t message) {
      SafePostMessage(g_PlayerTradeHandle, message,
                      std::make_unique<TPlayerSerieIdentifier>(TPlayerSerieIdentifier{8, 'B'}));
      handle();
    };
    // This trade must not turn up later: the count of 2 below leaves no room for it.
    manager.AddNewPlayerTrade(Trade(kDay, 1, 8, 3));  // before anybody follows him
    tell(WM_PLAYER_NEW);
    // Trade 2 has agent 8 on both sides and comes twice but is kept once. Trade 3 has him as
    // seller, and trade 4 does not concern him, so two trades stay.
    for (const auto& trade :
         {Trade(kDay, 2, 8, 8), Trade(kDay, 2, 8, 8), Trade(kDay, 3, 3, 8), Trade(kDay, 4, 3, 4)})
      manager.AddNewPlayerTrade(trade);
    // 190 trades are added and cancelled again before a message is handled. The cancels must find
    // trades that may still be waiting, and nothing of them may be left.
    for (uint32_t number = 10; number < 200; ++number) manager.AddNewPlayerTrade(Trade(kDay, number, 8, 3));
    for (uint32_t number = 10; number < 200; ++number)
      manager.AddPlayerTradeCancel({kPetr, 8, {kDay, number}});
    handle();
    TPlayerTradeSerie* const serie = manager.GetPlayerTrade({8, 'B'});
    ASSERT_TRUE(serie);
    EXPECT_EQ(serie->Trades().Count(), 2);
    manager.AddPlayerTradeCancel({kPetr, 8, {kDay, 3}});
    // No trade 9 was ever added, so this cancel must change nothing.
    manager.AddPlayerTradeCancel({kPetr, 8, {kDay, 9}});
    handle();
    EXPECT_EQ(serie->Trades().Count(), 1);
    const auto counts = serie->GetCounts(kPetr);
    // Puts three counts into one number, a digit for each. The only trade left is number 2, where
    // the agent bought from himself: 1 buy, 1 sell and 1 both give 1 + 10 + 100 = 111.
    EXPECT_EQ(counts.nBuy + 10 * counts.nSell + 100 * counts.nBoth, 111);
    tell(WM_PLAYER_REMOVE);
    EXPECT_FALSE(manager.GetPlayerTrade({8, 'B'}));
  });
}

// Who is only told the changes knows at each moment what the agent did.
TEST(PlayerTradeManager, TellsWhoeverFollowsAnAgentWhatHeDoes) {
  struct TFollower final : IPlayerTradeNotifiable {
    TFollower() { g_PlayerTradeNotifier = this; }
    ~TFollower() { g_PlayerTradeNotifier = nullptr; }
    void PlayerFollowed(const TPlayerSerieIdentifier& id) override { m_Agent = id.nAgent; }
    // With bAll the list replaces what was known, otherwise it is appended. A trade that belongs
    // further forward can therefore reach the right place only through a whole list.
    void PlayerTraded(const TPlayerSerieIdentifier& id, std::vector<TPlayerTrade> lstTrades,
                      bool bAll) override {
      // Stands before the throw, so the failure below concerns agent 8 alone.
      if (id.nAgent != 8) return m_Other.push_back(lstTrades.back().qidQuoteID.nQuoteNumber);
      if (m_bFails) throw std::runtime_error("failed");
      if (bAll) m_Trades.clear();
      for (const TPlayerTrade& trade : lstTrades) m_Trades.push_back(trade.qidQuoteID.nQuoteNumber);
    }
    // The position counts in the list as told so far, so it fits only if all earlier changes have
    // arrived in order.
    void PlayerTradeCancelled(const TPlayerSerieIdentifier&, int32_t nPosition) override {
      m_Trades.erase(m_Trades.begin() + nPosition);
    }
    int32_t m_Agent = 0;
    bool m_bFails = false;
    std::vector<uint32_t> m_Trades, m_Other;
  };
  test::RunOnThread([] {
    // Declared before the manager and so destroyed after it: the manager has a notifier for its
    // whole life.
    TFollower follower;
    TPlayerTradeManager manager;
    const auto handle = [] {
      platform::Message message;
      while (platform::PeekMessage(message)) platform::DispatchMessage(message);
    };
    SafePostMessage(g_PlayerTradeHandle, WM_PLAYER_NEW,
                    std::make_unique<TPlayerSerieIdentifier>(TPlayerSerieIdentifier{8, 'B'}));
    handle();
    EXPECT_EQ(follower.m_Agent, 8);
    // Each inner list is handled as one batch. Trade 7 arrives after 8 was told, yet the follower
    // must end with 5, 6, 7, 8, 9.
    const std::vector<std::vector<uint32_t>> kSteps = {{5, 6}, {8}, {7}, {9}};  // 7 comes late
    for (const auto& numbers : kSteps) {
      for (const uint32_t number : numbers) manager.AddNewPlayerTrade(Trade(kDay, number, 8, 3));
      handle();
    }
    EXPECT_EQ(follower.m_Trades, (std::vector<uint32_t>{5, 6, 7, 8, 9}));
    manager.AddNewPlayerTrade(Trade(kDay, 10, 8, 3));
    // Trade 10 is cancelled in the same batch that brought it, next to 6, which the follower
    // already knows. Positions told must fit his copy, with or without 10 in it.
    for (const uint32_t number : {6u, 10u}) manager.AddPlayerTradeCancel({kPetr, 8, {kDay, number}});
    handle();
    // The server's history holds trade 2 alone. It is merged in front of the live trades and does
    // not replace them.
    SafePostMessage(g_PlayerTradeHandle, WM_PLAYER_SERVER_HISTORY,
                    std::make_unique<PlayerHistory>(PlayerHistory{8, 'B', {Trade(kDay, 2, 8, 3)}}));
    handle();
    EXPECT_EQ(follower.m_Trades, (std::vector<uint32_t>{2, 5, 7, 8, 9}));

    // Who fails keeps nothing from others, and gets all the next time.
    SafePostMessage(g_PlayerTradeHandle, WM_PLAYER_NEW,
                    std::make_unique<TPlayerSerieIdentifier>(TPlayerSerieIdentifier{4, 'B'}));
    // Agent 8 buys from agent 4, so both are told of each trade. Telling 8 fails for trade 11, but
    // 4 still gets it, and with trade 12 the list of 8 is complete again.
    for (const uint32_t number : {11u, 12u}) {
      follower.m_bFails = number == 11;
      manager.AddNewPlayerTrade(Trade(kDay, number, 8, 4));
      handle();
    }
    EXPECT_EQ(follower.m_Other, (std::vector<uint32_t>{11, 12}));
    EXPECT_EQ(follower.m_Trades, (std::vector<uint32_t>{2, 5, 7, 8, 9, 11, 12}));
  });
}

// A trade of two agents since each day's beginning.
struct TTrades final : test::TIdleCalcData {
  // Of the two records, the first names agent 8 as seller and the second concerns agent 9 only.
  // The agent followed below thus gets one sale from here.
  std::vector<TSerieValues> TradesSince(TDateTime dtDay) const override {
    std::vector<TSerieValues> trades(2);
    for (TSerieValues& trade : trades) trade.dtDate = dtDay;
    trades[0].nSellAgent = 8;
    trades[1].nBuyAgent = 9;
    return trades;
  }
};

// The trades of agent 8 come from three places: the calc data, a live trade and the server's
// history. They must end as one ordered list without doubles.
TEST(PlayerTradeManager, PutsTogetherWhatAnAgentDidBefore) {
  test::TCalcScene scene;
  g_CalcParts.Data = [](TCalcDaemon&, TCalcAsset&, TDateTime) -> std::unique_ptr<ICalcData> {
    return std::make_unique<TTrades>();
  };
  TDataManager manager;
  manager.Start();
  auto& daemon = *static_cast<TCalcDaemon*>(manager.GetCalcDaemon());
  daemon.Call(1, [&] { daemon.Loader().MakeData(*daemon.Loader().AddNewAsset(kPetr, false)); });
  test::Settle(manager);
  const auto post = [](uint32_t message, auto content) {
    SafePostMessage(g_PlayerTradeHandle, message, std::make_unique<decltype(content)>(std::move(content)));
  };
  auto& players = *static_cast<TPlayerTradeManager*>(daemon.GetPlayerTradeManager());
  post(WM_PLAYER_NEW, TPlayerSerieIdentifier{8, 'B'});
  test::Settle(manager);
  // The same trade is also in the server's answer below and must be kept once.
  players.AddNewPlayerTrade(Trade(kDay + 1, 5, 8, 3));  // before the answer of the server
  test::Settle(manager);
  // Number 2 stands before number 1 here, while the finished list has to begin with number 1.
  post(WM_PLAYER_SERVER_HISTORY,
       PlayerHistory{8, 'B', {Trade(kDay, 2, 8, 3), Trade(kDay, 1, 3, 8), Trade(kDay + 1, 5, 8, 3)}});
  // Sent right behind the history without waiting for it to be handled. The cancelled trade must
  // be gone in the end all the same.
  players.AddPlayerTradeCancel({kPetr, 8, {kDay, 2}});
  test::Settle(manager);
  std::vector<std::string> trades;
  // The serie belongs to the manager, so it is read inside a daemon call and the identifiers are
  // copied out as text for the checks below.
  daemon.Call(1, [&] {
    const TPlayerTradeHistory& all = players.GetPlayerTrade({8, 'B'})->Trades();
    for (int32_t index = 0; index < all.Count(); ++index)
      trades.push_back(all.GetItem(index)->qidQuoteID.ToString());
    const auto counts = players.GetPlayerTrade({8, 'B'})->GetCounts(kPetr);
    // One buy, (kDay + 1, 5), and two sales, (kDay, 1) and the one from the calc data, give 1 + 10
    // * 2 = 21.
    EXPECT_EQ(counts.nBuy + 10 * counts.nSell + 100 * counts.nBoth, 21);
  });
  test::Settle(manager);
  ASSERT_EQ(trades.size(), 3u);
  EXPECT_EQ(trades[0], (TQuoteIdentifier{kDay, 1}).ToString());
  EXPECT_EQ(trades[1], (TQuoteIdentifier{kDay + 1, 5}).ToString());
}

}  // namespace
}  // namespace kestro
