/*
 * Keeps the subscriptions to agents' trades and rankings, sends the requests through m_Line and
 * puts the answers together. An answer can come in several messages with a flag on the last one:
 * the parts are gathered per exchange, agent or asset, then posted to a window as one object. Live
 * trades and cancellations go straight to the player trade manager instead. Subscriptions are
 * noted even while the line can't send, and StartDataRequest() requests the summaries and rankings
 * among them. Answers to what is no longer subscribed are dropped.
 */
#include "marketdata/AgentActivityU.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <string>
#include <utility>

#include "calc/ICalcDaemon.h"
#include "calc/IPlayerTradeManager.h"
#include "core/CompressionU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranMessagesU.h"
#include "marketdata/LumeranPayloadsU.h"
#include "net/ProtocolFieldDecoderU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

// What one answer may gather: more than a market has, and less than hurts.
constexpr size_t kMostItems = 500'000;

template <class T>
void Append(std::vector<T>& list, std::vector<T>&& more) {
  // The limit is tested before a part is added and not within it, so a list just below it still
  // takes a whole part. Later parts are dropped.
  if (list.size() < kMostItems)
    list.insert(list.end(), std::move_iterator(more.begin()), std::move_iterator(more.end()));
}

// The rest of a message is one compressed block.
std::optional<std::string> InflateRest(TProtocolFieldDecoder& decoder) {
  // Takes all that remains, so fields in front of the block have to be read before this. Empty
  // when the block can't be unpacked.
  return Inflate(decoder.GetBytes(static_cast<size_t>(decoder.RemainingSize())), kMostUnpacked);
}

// The reads follow the order of the fields in the message, and each moves the decoder on. Swapping
// two of them would shift the values that follow.
VintrelAgentRec ReadVintrelAgent(TProtocolFieldDecoder& decoder, TAssetIdentifier asset) {
  VintrelAgentRec agent{.AssetID = std::move(asset), .nAgentID = decoder.GetSimpleIntegerFromBuffer()};
  const auto numbers = [&](std::initializer_list<int64_t*> fields) {
    for (int64_t* const field : fields) *field = decoder.GetInt64FromBuffer2();
  };
  const auto algorithm = [&](TAlgoType& type, TAlgoState& state, double& size, TDateTime& start,
                             TDateTime& stop) {
    type = static_cast<TAlgoType>(decoder.GetByteFromBuffer());
    state = static_cast<TAlgoState>(decoder.GetByteFromBuffer());
    // Dates arrive as doubles like the size, so one loop reads all three.
    for (double* const field : {&size, &start, &stop}) *field = decoder.GetDoubleFromBuffer();
  };
  numbers({&agent.nWorseBuy, &agent.nWorseSell, &agent.nBuyVolume, &agent.nSellVolume, &agent.nDailyVolume,
           &agent.nAggressionBalance});
  agent.dAvgVolume = decoder.GetDoubleFromBuffer();
  for (int32_t* const position :
       {&agent.nAggressionBalancePosition, &agent.nAgentBuyPartPosition, &agent.nAgentSellPartPosition,
        &agent.nAgentWorseBuyPosition, &agent.nAgentWorseSellPosition})
    *position = decoder.GetByteFromBuffer();
  algorithm(agent.atBuyAlgo, agent.asBuyAlgoState, agent.sBuyAlgoSize, agent.dtBuyAlgoStart,
            agent.dtBuyAlgoStop);
  algorithm(agent.atSellAlgo, agent.asSellAlgoState, agent.sSellAlgoSize, agent.dtSellAlgoStart,
            agent.dtSellAlgoStop);
  numbers({&agent.nWorseBuy15, &agent.nWorseSell15, &agent.nBuyVolume15, &agent.nSellVolume15,
           &agent.nDailyVolume15, &agent.nAggressionBalance15});
  return agent;
}

// Appends the agents of the rest of a message. Those of the whole market name their assets, the others belong
// to the one given.
void ReadVintrelAgents(TProtocolFieldDecoder& decoder, const TAssetIdentifier* asset, const char* method,
                       std::vector<VintrelAgentRec>& agents) {
  // 165 bytes make a whole agent without its asset: 4 for the id, twelve numbers and an average of
  // 8 each, five positions of 1, and two algorithms of 26.
  constexpr int32_t kSmallestAgent = 12, kWholeAgent = 165, kLongestName = 100;
  const int32_t packedSize = decoder.RemainingSize();
  if (packedSize <= 0 || agents.size() >= kMostItems) return;
  std::optional<std::string> block = InflateRest(decoder);
  if (!block) {
    // The list keeps what earlier parts brought, and the caller still finishes the ranking if this
    // was the last part.
    return SilentExceptionText("TLumeranClientRTProcessor." + std::string(method) + " : BufferSize= " +
                               std::to_string(packedSize) + " Error=the block is damaged");
  }
  // Taken before the padding is added, so that the loop doesn't read zeros as further agents.
  const auto size = static_cast<int32_t>(block->size());
  // A last agent may be cut short: what is missing counts as 0.
  block->append(kLongestName + kWholeAgent, '\0');
  TProtocolFieldDecoder lines(*block);
  // Of 200 bytes without names, the first agent takes 165. As 165 + 12 is within 200, a second is
  // read from 35 real bytes and 130 zeros; at position 330 the loop ends.
  while (lines.Position() + kSmallestAgent <= size && !lines.Failed()) {
    TAssetIdentifier named;
    if (!asset) {
      named.strTicker = lines.GetText8();
      named.nBolsa = lines.GetByteFromBuffer();
    }
    VintrelAgentRec agent = ReadVintrelAgent(lines, asset ? *asset : std::move(named));
    if (!lines.Failed()) agents.push_back(std::move(agent));
  }
}

// 'B' and 'F' count even while there is no exchange manager; other exchanges need one to be
// recognised.
bool IsB3(uint8_t exchange) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchange == 'B' || exchange == 'F' ||
         (exchanges && (exchanges->IsBovespa(exchange) || exchanges->IsBMF(exchange) ||
                        exchanges->BMFSynthetic(exchange)));
}

// Null while there is no calculation daemon, so callers have to check.
IPlayerTradeManager* PlayerTrades() {
  ICalcDaemon* const calc = g_CalcDaemonIntf;
  return calc ? calc->GetPlayerTradeManager() : nullptr;
}

}  // namespace

// Drops answers gathered only in part. The subscriptions stay, so StartDataRequest() can ask for
// them again.
void TAgentActivity::FreeHistoricLists() {
  m_lstAgentsSummarys.clear();
  m_lstPlayersHistory.clear();
  m_lstRankingsVintrel.clear();
  m_dctRankingVintrelAsset.clear();
}

void TAgentActivity::StartDataRequest() {
  const TDateTime now = m_Line.ServerDateTime();
  // Loops over a copy, because SubscribeAgentSummary() can append to the member and so invalidate
  // its iterators. The period is the last 24 hours, as 1 is a day in TDateTime.
  for (const uint8_t exchange : std::vector(m_arHasAgentSummary))
    SubscribeAgentSummary(exchange, now - 1, now);
  // Sent directly: SubscribeVintrelRanking(true) would see the flag already set and return without
  // a request.
  if (m_bRequestedVintrelRanking)
    m_Line.SendRequest(lumeran::Short(lumeran::TShortRequest::SubscribeVintrelRanking, 4));
  // Here too the public method would do nothing, since these assets are already in the set.
  for (const TAssetIdentifier& asset : m_lstAssetRankingSusbcribed)
    SendVintrelRanking(asset, "SubscribeAllVintrelRankingAsset");
}

// Trades

void TAgentActivity::SubscribeAgentSummary(uint8_t nBolsa, TDateTime a_dtStartDate, TDateTime a_dtEndDate) {
  m_Line.LogRequest("TLumeranClientProcessor.SubscribeAgentSummary : " + ExchangeToStr(nBolsa) + " : " +
                    DateTimeToStr(a_dtStartDate) + " - " + DateTimeToStr(a_dtEndDate));
  if (m_Line.CanSendRequest())
    m_Line.SendRequest(lumeran::SubscribeAgentSummary(nBolsa, a_dtStartDate, a_dtEndDate));
  // Noted even when nothing could be sent. A repeated call sends its request again but adds no
  // second entry.
  if (!std::ranges::count(m_arHasAgentSummary, nBolsa)) m_arHasAgentSummary.push_back(nBolsa);
}

void TAgentActivity::UnsubscribeAgentSummary(uint8_t nBolsa) {
  m_Line.LogRequest("TLumeranClientProcessor.UnsubscribeAgentSummary : " + ExchangeToStr(nBolsa));
  if (m_Line.CanSendRequest())
    m_Line.SendRequest(lumeran::Short(lumeran::TShortRequest::UnsubscribeAgentSummary, nBolsa));
  // From here on ProcessAgentsSummary() drops parts for this exchange that are still arriving.
  std::erase(m_arHasAgentSummary, nBolsa);
}

void TAgentActivity::SubscribePlayer(uint8_t nBolsa, int32_t a_nAgent, TDateTime a_dtStartDate,
                                     TDateTime a_dtEndDate) {
  // Noted before the request goes out, because ProcessAgentTradeHistory() accepts only pairs found
  // here.
  m_Players.insert({a_nAgent, nBolsa});
  if (m_Line.CanSendRequest())
    m_Line.SendRequest(lumeran::SubscribePlayer(nBolsa, a_nAgent, a_dtStartDate, a_dtEndDate));
}

void TAgentActivity::UnsubscribePlayer(uint8_t nBolsa, int32_t a_nAgent) {
  m_Players.erase({a_nAgent, nBolsa});
  if (m_Line.CanSendRequest()) m_Line.SendRequest(lumeran::UnsubscribePlayer(nBolsa, a_nAgent));
}

void TAgentActivity::FollowTrades(std::span<const TRealtimeTrade> trades) {
  IPlayerTradeManager* const manager = PlayerTrades();
  // Asked once before the loop, so quotes cost nothing more while no agent is followed.
  if (!manager || !manager->FollowsAgents()) return;
  for (const auto& [asset, trade] : trades) {
    manager->AddNewPlayerTrade({.AssetID = *asset,
                                .qidQuoteID = {trade.dtDate, trade.nTradeNumber},
                                .dPrice = trade.dPrice,
                                .nQtd = trade.nQtd,
                                .sVol = trade.sVol,
                                .nBuyAgent = trade.nBuyAgent,
                                .nSellAgent = trade.nSellAgent,
                                .TradeType = trade.TradeType});
  }
}

void TAgentActivity::ProcessAgentsSummary(TProtocolFieldDecoder& decoder) {
  if (m_arHasAgentSummary.empty()) return;  // nobody asked
  const bool last = decoder.GetByteFromBuffer();
  if (decoder.RemainingSize() <= 0) return;
  const std::optional<std::string> block = InflateRest(decoder);
  // Marks the whole message as failed, so the caller's decoder shows the damage.
  if (!block) return decoder.Fail();
  AgentsSummaryRec part = DecodeAgentsSummary(*block);
  // Other exchanges may be subscribed while this one no longer is.
  if (!std::ranges::count(m_arHasAgentSummary, part.nBolsa)) return;
  // The first part supplies the summary's own fields; later ones add only their items.
  const auto [summary, isFirst] = m_lstAgentsSummarys.try_emplace(part.nBolsa);
  if (isFirst) {
    summary->second = std::move(part);
  } else {
    Append(summary->second.lstItems, std::move(part.lstItems));
  }
  if (!last) return;
  SafePostMessage(g_MainWindowHandle, WM_AGENT_SUMMARY,
                  std::make_unique<AgentsSummaryRec>(std::move(summary->second)));
  // Without this the next answer would be appended to the summary just moved away.
  m_lstAgentsSummarys.erase(summary);
}

void TAgentActivity::ProcessAgentTradeCancel(TProtocolFieldDecoder& decoder) {
  TPlayerTradeCancel cancel{.AssetID = {.nBolsa = decoder.GetByteFromBuffer()}};
  cancel.nAgent = decoder.GetIntegerFromBuffer();
  int64_t date = 0;
  cancel.qidQuoteID.dtDate = decoder.GetDateFromBuffer(0, date);
  cancel.qidQuoteID.nQuoteNumber = static_cast<uint32_t>(decoder.GetInt64FromBuffer());
  cancel.AssetID.strTicker = decoder.GetStringFromBuffer();
  IPlayerTradeManager* const manager = PlayerTrades();
  // Checked after all fields are read, so a message cut short doesn't cancel a trade by half-read
  // values.
  if (decoder.Failed() || !manager) return;
  cancel.AssetID = FromServerAsset(cancel.AssetID);
  manager->AddPlayerTradeCancel(std::move(cancel));
}

void TAgentActivity::ProcessAgentTradeHistory(TProtocolFieldDecoder& decoder) {
  if (m_Players.empty()) return;  // nobody asked
  const bool last = decoder.GetByteFromBuffer();
  const std::optional<std::string> block = InflateRest(decoder);
  if (!block) return decoder.Fail();
  TProtocolFieldDecoder part(*block);
  int32_t count = part.GetSimpleIntegerFromBuffer();
  const uint8_t exchange = part.GetByteFromBuffer();
  const int32_t agent = part.GetSimpleIntegerFromBuffer();
  const TAssetIdentifier asset = FromServerAsset({std::string(Trim(part.GetText1())), exchange, 0});
  if (part.Failed()) return decoder.Fail();
  // Compares the exchange as it came in the message, which is the form SubscribePlayer() was
  // given, and not the one of the converted asset.
  if (!m_Players.contains({agent, exchange})) return;

  // One history gathers all assets of an agent on an exchange. Each message names a single asset,
  // which is why it is stored with each trade.
  const auto history = m_lstPlayersHistory.try_emplace({agent, exchange}, agent, exchange).first;
  // The count comes from the message and isn't relied on alone: the loop also ends at the item
  // limit or at the first failed read. A count of 0 or less adds nothing.
  for (; count > 0 && history->second.lstTrades.size() < kMostItems; --count) {
    TPlayerTrade trade{.AssetID = asset};
    trade.qidQuoteID.dtDate = part.GetDateTimeFromBuffer();
    trade.qidQuoteID.nQuoteNumber = static_cast<uint32_t>(part.GetSimpleIntegerFromBuffer());
    trade.dPrice = part.GetDoubleFromBuffer();
    trade.nQtd = static_cast<uint32_t>(part.GetSimpleIntegerFromBuffer());
    trade.sVol = part.GetDoubleFromBuffer();
    trade.nBuyAgent = part.GetSimpleIntegerFromBuffer();
    trade.nSellAgent = part.GetSimpleIntegerFromBuffer();
    trade.TradeType = static_cast<TTradeType>(part.GetByteFromBuffer());
    // The trades read so far stay, and the history is still handed over if this was the last part.
    if (part.Failed()) break;
    history->second.lstTrades.push_back(std::move(trade));
  }
  if (!last) return;
  SafePostMessage(g_PlayerTradeHandle, WM_PLAYER_SERVER_HISTORY,
                  std::make_unique<PlayerHistory>(std::move(history->second)));
  m_lstPlayersHistory.erase(history);
}

// Rankings

void TAgentActivity::SubscribeVintrelRanking(bool bSubscribe) {
  using enum lumeran::TShortRequest;
  constexpr uint8_t kReserved = 4;
  // The wish is stored first, so it survives a line that can't send; a repeated call changes
  // nothing.
  if (std::exchange(m_bRequestedVintrelRanking, bSubscribe) == bSubscribe || !m_Line.CanSendRequest()) return;
  // Keeps parts of an earlier answer out of the new ranking.
  m_lstRankingsVintrel.clear();
  m_Line.SendRequest(
      lumeran::Short(bSubscribe ? SubscribeVintrelRanking : UnsubscribeVintrelRanking, kReserved));
}

// Doesn't ask whether the line can send; that is up to the caller.
void TAgentActivity::SendVintrelRanking(const TAssetIdentifier& asset, const char* method) {
  m_Line.SendRequest(lumeran::VintrelRanking(true, asset));
  m_Line.LogRequest("TLumeranClientRTProcessor." + std::string(method) + ": [Subscribed] " +
                    asset.ToString());
}

// True only when a request went out. False can also mean that the asset is noted and waits for
// StartDataRequest(), besides being subscribed already or not allowed.
bool TAgentActivity::SubscribeVintrelRanking(const TAssetIdentifier& a_AssetID) {
  if (m_lstAssetRankingSusbcribed.contains(a_AssetID)) return false;
  if (!IsB3(a_AssetID.nBolsa)) {
    m_Line.LogRequest("TLumeranClientRTProcessor.SubscribeVintrelRanking: [Ignored] " + a_AssetID.ToString() +
                      " | Only B3 Allowed");
    return false;
  }
  m_lstAssetRankingSusbcribed.insert(a_AssetID);
  if (!m_Line.CanSendRequest()) return false;
  SendVintrelRanking(a_AssetID, "SubscribeVintrelRanking");
  return true;
}

void TAgentActivity::UnsubscribeVintrelRanking(const TAssetIdentifier& a_AssetID) {
  // An asset that wasn't subscribed needs no request, so nothing is sent for it.
  if (!m_lstAssetRankingSusbcribed.erase(a_AssetID) || !m_Line.CanSendRequest()) return;
  m_Line.SendRequest(lumeran::VintrelRanking(false, a_AssetID));
  m_Line.LogRequest("TLumeranClientRTProcessor.UnsubscribeVintrelRanking: [Unsubscribed] " +
                    a_AssetID.ToString());
}

void TAgentActivity::ProcessVintrelRankingFull(TProtocolFieldDecoder& decoder) {
  if (!m_bRequestedVintrelRanking) return;
  // An empty message counts as not the last.
  const bool last = decoder.RemainingSize() > 0 && decoder.GetByteFromBuffer();
  ReadVintrelAgents(decoder, nullptr, "ProcessVintrelRankingFull", m_lstRankingsVintrel);
  if (!last) return;
  // Hands the list over and leaves an empty one for the next ranking.
  auto ranking = std::make_unique<TVintrelRanking>(std::exchange(m_lstRankingsVintrel, {}));
  m_Line.LogRequest("TLumeranClientRTProcessor.ProcessVintrelRankingFull: Count=" +
                    std::to_string(ranking->size()));
  // Brings the agents of an asset together; being stable, the sort keeps their order from the
  // messages within each asset.
  std::ranges::stable_sort(*ranking, TAssetIdentifierComparer(), &VintrelAgentRec::AssetID);
  SafePostMessage(g_MainWindowHandle, WM_VINTREL_RANKING_FULL, std::move(ranking));
}

void TAgentActivity::ProcessVintrelRankingAsset(TProtocolFieldDecoder& decoder) {
  const std::string method = "TLumeranClientRTProcessor.ProcessVintrelRankingAsset: ";
  TAssetIdentifier asset{.nBolsa = decoder.GetByteFromBuffer()};
  asset.strTicker = decoder.GetText8();
  const bool last = decoder.GetByteFromBuffer();
  if (decoder.Failed() || !m_lstAssetRankingSusbcribed.contains(asset)) return;
  const auto [ranking, isFirst] = m_dctRankingVintrelAsset.try_emplace(asset);
  if (isFirst) m_Line.LogRequest(method + "[FistPacket] " + asset.ToString());
  // The asset is passed along because the agents in this kind of message don't name it.
  ReadVintrelAgents(decoder, &asset, "ProcessVintrelRankingAsset", ranking->second);
  if (!last) return;
  // Logged before the list is moved away, as the count would be lost afterwards.
  m_Line.LogRequest(method + "[LastPacket] " + asset.ToString() +
                    " Count=" + std::to_string(ranking->second.size()));
  SafePostMessage(g_MainWindowHandle, WM_VINTREL_RANKING_ASSET,
                  std::make_unique<VintrelAssetRanking>(asset, std::move(ranking->second)));
  // Lets the next ranking of this asset begin as a first packet with an empty list.
  m_dctRankingVintrelAsset.erase(ranking);
}

}  // namespace kestro
