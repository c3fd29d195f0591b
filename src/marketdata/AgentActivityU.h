#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "api/ConnectorSenderU.h"
#include "marketdata/IRequestLine.h"
#include "records/AgentTradeRecords.h"
#include "records/MarketDataRecords.h"

namespace kestro {

class TProtocolFieldDecoder;

// The agents of one asset; none is an answer, too.
struct VintrelAssetRanking {
  TAssetIdentifier AssetID;
  std::vector<VintrelAgentRec> lstAgents;
};

// What a market-data server tells of agents: their trades, the summaries of exchanges, and rankings by what
// they seem to be after. Summaries and rankings are asked for again after a login; they go to the main
// window, trades to the calculation thread.
class TAgentActivity final {
 public:
  explicit TAgentActivity(IRequestLine& line) : m_Line(line) {}

  void FreeHistoricLists();
  void StartDataRequest();

  void SubscribeAgentSummary(uint8_t nBolsa, TDateTime a_dtStartDate, TDateTime a_dtEndDate);
  void UnsubscribeAgentSummary(uint8_t nBolsa);
  void SubscribePlayer(uint8_t nBolsa, int32_t a_nAgent, TDateTime a_dtStartDate, TDateTime a_dtEndDate);
  void UnsubscribePlayer(uint8_t nBolsa, int32_t a_nAgent);

  void SubscribeVintrelRanking(bool bSubscribe);  // of the whole market
  // Of one asset of B3. Answers whether the server was asked.
  bool SubscribeVintrelRanking(const TAssetIdentifier& a_AssetID);
  void UnsubscribeVintrelRanking(const TAssetIdentifier& a_AssetID);

  void FollowTrades(std::span<const TRealtimeTrade> trades);  // of any agents

  // ---- Messages
  void ProcessAgentsSummary(TProtocolFieldDecoder& decoder);
  void ProcessAgentTradeCancel(TProtocolFieldDecoder& decoder);
  void ProcessAgentTradeHistory(TProtocolFieldDecoder& decoder);
  void ProcessVintrelRankingFull(TProtocolFieldDecoder& decoder);
  void ProcessVintrelRankingAsset(TProtocolFieldDecoder& decoder);

 private:
  using TVintrelRanking = std::vector<VintrelAgentRec>;
  void SendVintrelRanking(const TAssetIdentifier& asset, const char* method);

  IRequestLine& m_Line;

  std::vector<uint8_t> m_arHasAgentSummary;  // the exchanges, in the order in which they were asked for
  std::map<uint8_t, AgentsSummaryRec> m_lstAgentsSummarys;                   // received so far
  std::set<std::pair<int32_t, uint8_t>> m_Players;                           // whose trades were asked for
  std::map<std::pair<int32_t, uint8_t>, PlayerHistory> m_lstPlayersHistory;  // by agent and exchange

  bool m_bRequestedVintrelRanking = false;
  TVintrelRanking m_lstRankingsVintrel;
  std::set<TAssetIdentifier, TAssetIdentifierComparer> m_lstAssetRankingSusbcribed;
  std::map<TAssetIdentifier, TVintrelRanking, TAssetIdentifierComparer> m_dctRankingVintrelAsset;
};

}  // namespace kestro
