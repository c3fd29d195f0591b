#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "calc/IPlayerTradeManager.h"
#include "core/MessageUtilsU.h"
#include "platform/Thread.h"

namespace kestro {

class TCalcDataLoader;

// The trades of one agent on one exchange in their order, addressed by position. Days only grow: a trade of a
// day before the last one is refused.
class TPlayerTradeHistory final {
 public:
  explicit TPlayerTradeHistory(TPlayerSerieIdentifier id) : m_PlayerSerieID(id) {}

  int32_t Count() const { return static_cast<int32_t>(m_lstTrades.size()); }
  int32_t Add(const TPlayerTrade& trade);                 // its position; -1: refused
  void Merge(std::vector<TPlayerTrade> trades);           // of any day, each once
  std::vector<TPlayerTrade> Clone(int32_t nFirst) const;  // from there to the end
  const TPlayerTrade* GetItem(int32_t nIndex) const;
  // Whether there is a trade of this asset and identifier. nPos is its position, or that of the last trade
  // before it: -1 for none.
  bool Find(const TAssetIdentifier& AssetID, const TQuoteIdentifier& qidQuoteID, int32_t& nPos) const;
  void Delete(int32_t nIndex);

 private:
  const TPlayerSerieIdentifier m_PlayerSerieID;
  std::vector<TPlayerTrade> m_lstTrades;
};

// What an agent did on an exchange.
class TPlayerTradeSerie final {
 public:
  explicit TPlayerTradeSerie(TPlayerSerieIdentifier id) : m_PlayerSerieID(id), m_lstMessages(id) {}

  const TPlayerSerieIdentifier& Id() const { return m_PlayerSerieID; }
  const TPlayerTradeHistory& Trades() const { return m_lstMessages; }
  bool IsTradeInFilter(const TPlayerTrade& trade) const;
  void UpdatePlayer(const TPlayerTrade& trade);  // a trade that is there already is refused
  void AddHistory(std::vector<TPlayerTrade> trades);
  void CancelTrade(const TPlayerTradeCancel& cancel);
  void NotifyMainNew();  // tells whoever follows the agent what he hasn't heard yet

  struct TCounts {
    int32_t nBuy = 0, nSell = 0, nBoth = 0;
  };
  TCounts GetCounts(const TAssetIdentifier& AssetID) const;

 private:
  void Count(const TPlayerTrade& trade, int32_t change);

  const TPlayerSerieIdentifier m_PlayerSerieID;
  TPlayerTradeHistory m_lstMessages;
  std::unordered_map<TAssetIdentifier, TCounts> m_dctCounts;
  int32_t m_nCountDuplicates = 0;
  int32_t m_nLastNotify = 0;  // so many trades, from the first on, have been told
  bool m_bNotifyAll = true;   // others came between them since
};

// Collects the trades of the agents that somebody follows. While nobody does, trades cost nothing here. It
// belongs to the thread that made it, and takes these messages at g_PlayerTradeHandle:
//
//   WM_PLAYER_NEW, WM_PLAYER_REMOVE    TPlayerSerieIdentifier: follows an agent, and ends that
//   WM_PLAYER_SERVER_HISTORY           PlayerHistory: his trades before
class TPlayerTradeManager final : public IPlayerTradeManager {
 public:
  // With the loader, what the series of its assets hold of today completes the histories.
  explicit TPlayerTradeManager(const TCalcDataLoader* a_Loader = nullptr);
  ~TPlayerTradeManager() override;
  TPlayerTradeManager(const TPlayerTradeManager&) = delete;
  TPlayerTradeManager& operator=(const TPlayerTradeManager&) = delete;

  bool FollowsAgents() const override { return m_bHasSeries; }
  void AddNewPlayerTrade(TPlayerTrade Trade) override;
  void AddPlayerTradeCancel(TPlayerTradeCancel Cancel) override;

  TPlayerTradeSerie* GetPlayerTrade(const TPlayerSerieIdentifier& id);  // null when nobody follows the agent

 private:
  void ProcessMessage(platform::Message& message);
  void ProcessNewPlayerTrade(size_t limit);
  void ProcessNewPlayerTradeCancel(size_t count);
  void ProcessHistory(PlayerHistory history);
  void AddTradesOfToday(PlayerHistory& history) const;
  void ProcessNewPlayer(const TPlayerSerieIdentifier& id);
  void ProcessRemovePlayer(const TPlayerSerieIdentifier& id);

  const TCalcDataLoader* const m_Loader;
  std::vector<std::unique_ptr<TPlayerTradeSerie>> m_lstPlayerSeries;
  std::atomic<bool> m_bHasSeries = false;
  platform::Window m_Window;
  TMessageQueueHandler<TPlayerTrade> m_mhNewPlayerTrade;
  TMessageQueueHandler<TPlayerTradeCancel> m_mhNewPlayerTradeCancel;
};

}  // namespace kestro
