/*
 * Keeps the trades of each followed agent on one exchange as a sorted list and tells
 * g_PlayerTradeNotifier what changes in it. Trades and cancellations may come from any thread, but
 * they only enter queues; ProcessMessage works them off on the window's thread, which alone
 * touches the series. A trade passes IsTradeInFilter and UpdatePlayer, then NotifyMainNew sends
 * the tail that has not been told. Histories are merged instead and lead to the whole list being
 * sent. Positions in the list are what both sides refer to, so every insertion or deletion must
 * keep m_nLastNotify and m_bNotifyAll right.
 */
#include "calc/PlayerTradeManagerU.h"

#include <fmt/format.h>

#include <algorithm>
#include <exception>
#include <iterator>
#include <utility>

#include "calc/CalcAssetU.h"
#include "calc/CalcDataLoaderU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/HandleMessageU.h"

namespace kestro {

// Trades

namespace {

constexpr int64_t kSlow = 50'000'000, kSlowStep = 30'000'000;  // ns

// Zero means the same trade: price, quantity and agents are not looked at. Find spells out the
// same order for a bare identifier, and the two must agree or its search fails.
int32_t Compare(const TPlayerTrade& one, const TPlayerTrade& other) {
  return CompareQuoteIdentifierThenAsset(one.qidQuoteID, other.qidQuoteID, one.AssetID, other.AssetID);
}
bool IsBefore(const TPlayerTrade& one, const TPlayerTrade& other) { return Compare(one, other) < 0; }

// Whoever calls reports what fails; the log is to have it in any case.
template <class Step>
void CallLogged(std::string_view name, Step&& step) {
  try {
    step();
  } catch (const std::exception& error) {
    LogError(fmt::format("TPlayerTradeManager.{} : ERROR{}", name, error.what()));
    throw;
  }
}

}  // namespace

int32_t TPlayerTradeHistory::Add(const TPlayerTrade& trade) {
  // Only the day counts here. If the last trade is of the 10th at 15:00, one of the 10th at 14:00
  // is still sorted in, while one of the 9th is refused.
  if (!m_lstTrades.empty() &&
      CompareTruncatedDays(trade.qidQuoteID.dtDate, m_lstTrades.back().qidQuoteID.dtDate) < 0) {
    TExceptionObject::SilentException(
        this, "TPlayerTradeHistory.Add: " + m_PlayerSerieID.ToString() +
                  " | Tentativa de adicionar quote no fim da lista com data menor que o último");
    return -1;
  }
  const auto position = std::ranges::upper_bound(m_lstTrades, trade, IsBefore) - m_lstTrades.begin();
  m_lstTrades.insert(m_lstTrades.begin() + position, trade);
  return static_cast<int32_t>(position);
}

void TPlayerTradeHistory::Merge(std::vector<TPlayerTrade> trades) {
  // The trades already here stand in front, the stable sort keeps them before their equals, and
  // unique keeps the first. So 5, 7 merged with 3, 5 becomes 3, 5, 7, with the 5 that was here
  // before.
  std::ranges::move(trades, std::back_inserter(m_lstTrades));
  std::ranges::stable_sort(m_lstTrades, IsBefore);
  const auto twice = std::ranges::unique(
      m_lstTrades, [](const auto& one, const auto& other) { return Compare(one, other) == 0; });
  m_lstTrades.erase(twice.begin(), twice.end());
}

// nFirst is not checked and must lie between 0 and Count(); Count() itself gives an empty list.
std::vector<TPlayerTrade> TPlayerTradeHistory::Clone(int32_t nFirst) const {
  std::vector<TPlayerTrade> trades;
  CallTimed([this] { return "TPlayerTradeHistory.Clone: " + m_PlayerSerieID.ToString(); }, kSlow,
            PerformanceLogType::pltCalc,
            [&] { trades.assign(m_lstTrades.begin() + nFirst, m_lstTrades.end()); });
  return trades;
}

const TPlayerTrade* TPlayerTradeHistory::GetItem(int32_t nIndex) const {
  return nIndex >= 0 && nIndex < Count() ? &m_lstTrades[static_cast<size_t>(nIndex)] : nullptr;
}

bool TPlayerTradeHistory::Find(const TAssetIdentifier& AssetID, const TQuoteIdentifier& qidQuoteID,
                               int32_t& nPos) const {
  const auto compare = [&](const TPlayerTrade& trade) {
    return CompareQuoteIdentifierThenAsset(trade.qidQuoteID, qidQuoteID, trade.AssetID, AssetID);
  };
  // This finds the first trade behind the one sought, so its predecessor is either the match or
  // the last smaller one. With 10, 20, 30, seeking 20 gives nPos 1 and true, 25 gives 1 and false,
  // and 5 gives -1 and false.
  const auto after = std::ranges::partition_point(
      m_lstTrades, [&](const TPlayerTrade& trade) { return compare(trade) <= 0; });
  nPos = static_cast<int32_t>(after - m_lstTrades.begin()) - 1;
  return nPos >= 0 && compare(*GetItem(nPos)) == 0;
}

void TPlayerTradeHistory::Delete(int32_t nIndex) {
  if (GetItem(nIndex)) m_lstTrades.erase(m_lstTrades.begin() + nIndex);
}

// One agent

bool TPlayerTradeSerie::IsTradeInFilter(const TPlayerTrade& trade) const {
  const auto& [agent, exchange] = m_PlayerSerieID;
  return trade.AssetID.nBolsa == exchange && (trade.nBuyAgent == agent || trade.nSellAgent == agent);
}

void TPlayerTradeSerie::UpdatePlayer(const TPlayerTrade& trade) {
  constexpr int32_t kDuplicatesPerLine = 500;
  int32_t position = -1;
  // Add would put an equal trade behind the first one, so duplicates have to be caught before it.
  if (!m_lstMessages.Find(trade.AssetID, trade.qidQuoteID, position)) {
    position = m_lstMessages.Add(trade);
    if (position < 0) return;
    Count(trade, 1);
    // An insertion among the told trades shifts those behind it. With five told and a new one at
    // position 3, the tail from 5 would repeat an old trade and miss the new one, so the whole
    // list is due.
    if (position < m_nLastNotify) m_bNotifyAll = true;
  } else if (++m_nCountDuplicates == 1 || m_nCountDuplicates % kDuplicatesPerLine == 0) {
    LogError("TPlayerTradeSerie.UpdatePlayer : DUPLICATES : nTotal=" + std::to_string(m_nCountDuplicates) +
             " PlayerSerieID=" + m_PlayerSerieID.ToString() + " ptTrade.AssetID=" + trade.AssetID.ToString());
  }
}

void TPlayerTradeSerie::AddHistory(std::vector<TPlayerTrade> trades) {
  m_lstMessages.Merge(std::move(trades));
  m_bNotifyAll = true;
  // The counts start afresh because Merge drops duplicates without saying which; adding the new
  // trades on top would count those twice.
  m_dctCounts.clear();
  for (int32_t index = 0; index < m_lstMessages.Count(); ++index) Count(*m_lstMessages.GetItem(index), 1);
}

void TPlayerTradeSerie::CancelTrade(const TPlayerTradeCancel& cancel) {
  int32_t position = -1;
  if (!m_lstMessages.Find(cancel.AssetID, cancel.qidQuoteID, position)) return;
  // Count comes first, as the trade it reads is gone after Delete.
  Count(*m_lstMessages.GetItem(position), -1);
  m_lstMessages.Delete(position);
  // A trade that was never told needs no cancellation; it is simply missing from the next tail.
  if (position >= m_nLastNotify) return;
  --m_nLastNotify;
  IPlayerTradeNotifiable* const notifier = g_PlayerTradeNotifier;
  // While the whole list is due, the follower's positions may differ from these, and a single
  // position could hit the wrong trade.
  if (!notifier || m_bNotifyAll) return;
  CallTimed("TPlayerTradeSerie.NotifyMainCancel: |", kSlow, PerformanceLogType::pltCalc,
            [&] { notifier->PlayerTradeCancelled(m_PlayerSerieID, position); });
}

void TPlayerTradeSerie::NotifyMainNew() {
  IPlayerTradeNotifiable* const notifier = g_PlayerTradeNotifier;
  if (!notifier || (!m_bNotifyAll && m_nLastNotify == m_lstMessages.Count())) return;
  const auto notify = [&] {
    // With five of eight trades told, this copies the last three.
    std::vector<TPlayerTrade> trades = m_lstMessages.Clone(m_bNotifyAll ? 0 : m_nLastNotify);
    m_nLastNotify = m_lstMessages.Count();
    // An empty list is not told and leaves m_bNotifyAll as it is, so the first trades of a new
    // series still go out as all.
    if (m_nLastNotify == 0) return;
    const bool isAll = std::exchange(m_bNotifyAll, true);  // who fails gets all the next time
    notifier->PlayerTraded(m_PlayerSerieID, std::move(trades), isAll);
    m_bNotifyAll = false;
  };
  CallTimed([this] { return "TPlayerTradeSerie.NotifyMainNew: | " + m_PlayerSerieID.ToString(); }, kSlow,
            PerformanceLogType::pltCalc, notify);
}

void TPlayerTradeSerie::Count(const TPlayerTrade& trade, int32_t change) {
  TCounts& counts = m_dctCounts[trade.AssetID];
  const bool buys = trade.nBuyAgent == m_PlayerSerieID.nAgent;
  const bool sells = trade.nSellAgent == m_PlayerSerieID.nAgent;
  if (buys) counts.nBuy += change;
  if (sells) counts.nSell += change;
  // A trade of the agent with himself raises all three, so the number of different trades is nBuy
  // + nSell - nBoth: 3 bought, 2 sold and 1 of them both make 4.
  if (buys && sells) counts.nBoth += change;
}

TPlayerTradeSerie::TCounts TPlayerTradeSerie::GetCounts(const TAssetIdentifier& AssetID) const {
  const auto found = m_dctCounts.find(AssetID);
  return found == m_dctCounts.end() ? TCounts{} : found->second;
}

// All agents

TPlayerTradeManager::TPlayerTradeManager(const TCalcDataLoader* a_Loader)
    : m_Loader(a_Loader),
      m_Window([this](platform::Message& message) { ProcessMessage(message); }),
      m_mhNewPlayerTrade(m_Window.Id(), WM_PLAYER_TRADE),
      m_mhNewPlayerTradeCancel(m_Window.Id(), WM_PLAYER_CANCEL_TRADE) {
  // Made public last, since a message to this handle may need the series and both queues.
  g_PlayerTradeHandle = m_Window.Id();
}

TPlayerTradeManager::~TPlayerTradeManager() { g_PlayerTradeHandle = 0; }

void TPlayerTradeManager::AddNewPlayerTrade(TPlayerTrade Trade) {
  // The atomic flag spares other threads the list of series. It is only a shortcut: a trade that
  // is queued just before the last series goes finds no taker later.
  if (m_bHasSeries) m_mhNewPlayerTrade.Send(std::move(Trade));
}
void TPlayerTradeManager::AddPlayerTradeCancel(TPlayerTradeCancel Cancel) {
  if (m_bHasSeries) m_mhNewPlayerTradeCancel.Send(std::move(Cancel));
}

TPlayerTradeSerie* TPlayerTradeManager::GetPlayerTrade(const TPlayerSerieIdentifier& id) {
  const auto found =
      std::ranges::find_if(m_lstPlayerSeries, [&](const auto& serie) { return serie->Id() == id; });
  return found == m_lstPlayerSeries.end() ? nullptr : found->get();
}

void TPlayerTradeManager::ProcessMessage(platform::Message& message) {
  constexpr int64_t kSlowMessage = 100'000'000;  // ns
  constexpr size_t kPerMessage = 100;
  const auto timed = [&](std::string_view step, int64_t slow, auto&& handle) {
    const auto name = [&] {
      return fmt::format("TPlayerTradeManager.{}: {}", step,
                         GetWindowMessageName(static_cast<int32_t>(message.id)));
    };
    CallTimed(name, slow, PerformanceLogType::pltCalc, handle);
  };
  HandleMessage(
      this, "TPlayerTradeManager.ProcessMessage: ", message,
      [&] {
        switch (message.id) {
          case WM_PLAYER_TRADE:
            return timed("ProcessNewPlayerTrade", kSlow, [&] { ProcessNewPlayerTrade(kPerMessage); });
          case WM_PLAYER_CANCEL_TRADE:
            return timed("ProcessCancelPlayerTrade", kSlowStep, [&] {
              // The number is fixed before the waiting trades are drained. A cancellation that
              // arrives during that stays queued, because its trade may have come too late for the
              // same pass.
              ProcessNewPlayerTradeCancel(std::min(kPerMessage, m_mhNewPlayerTradeCancel.GetCount()));
            });
          case WM_PLAYER_SERVER_HISTORY:
          case WM_PLAYER_LOCAL_HISTORY:
            return timed("ProcessHistoryMessage", kSlowStep, [&] {
              if (const auto history = message.Take<PlayerHistory>()) ProcessHistory(std::move(*history));
            });
          case WM_PLAYER_NEW:
            return timed("ProcessNewPlayer", kSlowStep, [&] {
              if (const auto id = message.Take<TPlayerSerieIdentifier>()) ProcessNewPlayer(*id);
            });
          case WM_PLAYER_REMOVE:
            return timed("ProcessRemovePlayer", kSlowStep, [&] {
              if (const auto id = message.Take<TPlayerSerieIdentifier>()) ProcessRemovePlayer(*id);
            });
          default:
            return;
        }
      },
      kSlowMessage, PerformanceLogType::pltCalc);
}

void TPlayerTradeManager::ProcessNewPlayerTrade(size_t limit) {
  constexpr std::string_view kWhere = "PlayerTradeManager.ProcessNewPlayerTrade : ";
  const auto logged = [](auto&& step) { CallLogged("ProcessNewPlayerTrade", step); };
  m_mhNewPlayerTrade.Drain(limit, 0, kWhere, [&](const TPlayerTrade& trade) {
    logged([&] {
      for (const auto& serie : m_lstPlayerSeries) {
        if (serie->IsTradeInFilter(trade)) serie->UpdatePlayer(trade);
      }
    });
  });
  // Series are told only after the whole batch is in, so one that got 40 of 100 trades makes a
  // single call with 40.
  for (const auto& serie : m_lstPlayerSeries)
    CallReported(this, kWhere, [&] { logged([&] { serie->NotifyMainNew(); }); });
}

// What was cancelled may be among the trades that wait. Of later cancellations nobody knows that yet.
void TPlayerTradeManager::ProcessNewPlayerTradeCancel(size_t count) {
  // Without this, CancelTrade would not find a trade that still waits, and the trade would be
  // added afterwards and stay.
  ProcessNewPlayerTrade(m_mhNewPlayerTrade.GetCount());
  m_mhNewPlayerTradeCancel.Drain(
      count, 0,
      "PlayerTradeManager.ProcessNewPlayerTradeCancel : ", [this](const TPlayerTradeCancel& cancel) {
        CallLogged("ProcessNewPlayerTradeCancel", [&] {
          if (TPlayerTradeSerie* const serie = GetPlayerTrade({cancel.nAgent, cancel.AssetID.nBolsa}))
            serie->CancelTrade(cancel);
        });
      });
}

// The server sends the days before. What came today before anybody followed the agent is in the series.
void TPlayerTradeManager::ProcessHistory(PlayerHistory history) {
  TPlayerTradeSerie* const serie = GetPlayerTrade({history.nAgent, history.nBolsa});
  // The agent may have been given up while his history was under way; it is dropped then.
  if (!serie) return;
  // This must precede AddHistory, whose merge sorts these trades in and drops those that also
  // arrived live.
  if (m_Loader) AddTradesOfToday(history);
  serie->AddHistory(std::move(history.lstTrades));
  serie->NotifyMainNew();
}

void TPlayerTradeManager::AddTradesOfToday(PlayerHistory& history) const {
  const TDateTime today = DatePartOf(GetSynchronizedNow());
  for (const auto& [AssetID, asset] : m_Loader->AssetList()) {
    const ICalcData* const data = AssetID.nBolsa == history.nBolsa ? asset->Data() : nullptr;
    if (!data) continue;
    for (const TSerieValues& item : data->TradesSince(today)) {
      // One side is enough, as in IsTradeInFilter.
      if (item.nBuyAgent != history.nAgent && item.nSellAgent != history.nAgent) continue;
      history.lstTrades.push_back({.AssetID = asset->GetAssetID(),
                                   .qidQuoteID = item.QuoteID(),
                                   .dPrice = item.dClose,
                                   .nQtd = item.nQtd,
                                   .sVol = item.sVolume,
                                   .nBuyAgent = item.nBuyAgent,
                                   .nSellAgent = item.nSellAgent,
                                   .TradeType = item.TradeType});
    }
  }
}

void TPlayerTradeManager::ProcessNewPlayer(const TPlayerSerieIdentifier& id) {
  // Following an agent twice neither loses his trades nor tells PlayerFollowed again.
  if (GetPlayerTrade(id)) return;
  m_lstPlayerSeries.push_back(std::make_unique<TPlayerTradeSerie>(id));
  m_bHasSeries = true;
  if (IPlayerTradeNotifiable* const notifier = g_PlayerTradeNotifier) notifier->PlayerFollowed(id);
}

void TPlayerTradeManager::ProcessRemovePlayer(const TPlayerSerieIdentifier& id) {
  // An agent nobody followed causes no call to the data feed.
  if (std::erase_if(m_lstPlayerSeries, [&](const auto& serie) { return serie->Id() == id; }) == 0) return;
  m_bHasSeries = !m_lstPlayerSeries.empty();
  // Exchange first, then agent: the reverse of the order in TPlayerSerieIdentifier.
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->UnsubscribePlayer(id.nBolsa, id.nAgent);
}

}  // namespace kestro
