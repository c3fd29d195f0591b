/*
 * Asks the server for index lists and compositions, rankings of assets and exchanges, and lists of
 * securities, and puts their answers together. Most requests are noted in a member before the line
 * is checked, so what is asked for while it is down can be sent by StartDataRequest after the
 * login. An answer may come in several packets; the processing methods add up the entries until
 * one is flagged as the last, then post the result to a window. Disconnect throws away what was
 * half received but keeps the notes of what is wanted.
 */
#include "marketdata/MarketListsU.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranMessagesU.h"
#include "net/ProtocolFieldDecoderU.h"

namespace kestro {
namespace {

constexpr int32_t kIndexDigits = 4;

// The size is the least that another record needs. A failed decoder counts as having nothing more,
// so a loop over a damaged packet ends even if bytes remain.
bool HasMore(const TProtocolFieldDecoder& decoder, int32_t size = 1) {
  return decoder.RemainingSize() >= size && !decoder.Failed();
}

// The record is moved to the heap and goes with the message, so the sender keeps no share in it. A
// caller that still needs its data passes a copy.
template <class T>
void Post(platform::WindowId window, uint32_t message, T record, int64_t wParam = 0) {
  SafePostMessage(window, message, std::make_unique<T>(std::move(record)), wParam);
}

void ReadValues(TProtocolFieldDecoder& decoder, std::vector<TExchangeRankingValue>& values) {
  // The count comes from the packet. Stopping at the first failure keeps a damaged packet from
  // running through up to 65,535 empty rounds.
  for (uint16_t count = decoder.GetSimpleWordFromBuffer(); count > 0 && !decoder.Failed(); --count) {
    const uint16_t id = decoder.GetSimpleWordFromBuffer();
    // The id decides the format: the value of id 0 is read as a 64-bit integer, that of any other
    // id as a double. With the wrong one, everything after it would be misread.
    const double value =
        id == 0 ? static_cast<double>(decoder.GetInt64FromBuffer2()) : decoder.GetDoubleFromBuffer();
    if (!decoder.Failed()) values.push_back({id, value});
  }
}

// The fields are read in the order of the packet, and which ones are present depends on the kind.
// Each has to be consumed even if its value is not used, because the next security starts right
// behind it.
TSecurityAssetID ReadSecurity(TProtocolFieldDecoder& decoder, int32_t kind) {
  constexpr uint8_t kNoStyle = 255;
  enum { DI1 = 6, OptionBuy = 11, OptionSell = 12, OptionBuyAndSell = 20 };
  constexpr int32_t kWithNiceName[] = {7, 8, 15, 16, 21, 22, 23};

  TSecurityAssetID security{.esStyle = kNoStyle, .osType = 'I'};
  decoder.GetSimpleWordFromBuffer();
  security.AssetID.nBolsa = decoder.GetByteFromBuffer();
  security.AssetID.strTicker = decoder.GetStringFromBuffer();
  const bool option = kind == OptionBuy || kind == OptionSell || kind == OptionBuyAndSell;
  if (int64_t date = 0; option || kind == DI1) security.dtValidity = decoder.GetDateFromBuffer(0, date);
  if (option) {
    // The number of digits stands before the strike price and is needed to decode it.
    const int32_t digits = decoder.GetByteFromBuffer();
    security.dStrikePrice = decoder.GetFloatFromBuffer(digits);
    security.esStyle = decoder.GetByteFromBuffer();
    // Only the combined kind names the type of each option in the packet. For the others the
    // comparison supplies it: kind 11 gives 0 and kind 12 gives 1, and no byte is read.
    const uint8_t type = kind == OptionBuyAndSell ? decoder.GetByteFromBuffer() : kind == OptionSell;
    security.osType = static_cast<uint8_t>(OptionTypeToLetter(type));
  }
  if (std::ranges::count(kWithNiceName, kind)) security.NiceName = decoder.GetStringFromBuffer();
  return security;
}

std::string SecurityText(const SecurityList& security, TSecurityListType kind) {
  return " | Ticker=\"" + security.strTicker + "\" Exchange=" + ExchangeToStr(security.nBolsa) +
         " Type=" + SecurityListTypeToString(kind) + " BrevantiType=" + BrevantiTypeToString(security.ntType);
}

}  // namespace

void TMarketLists::Disconnect() {
  m_lstListOfIndexes.clear();
  // Only the contents are cleared. The names are the open requests, and StartDataRequest goes
  // through them.
  for (auto& [name, assets] : m_lstListOfIndexComposition) assets.clear();
  for (auto& [exchange, rankings] : m_lstRankingsDasBolsas) {
    // The rankings and their subscription flags survive; just the partly received assets go, as
    // they would otherwise be mixed with those of the new line.
    for (TDataAssetRanking& ranking : rankings.lstRankings) ranking.lstBufferAssets.clear();
  }
  m_dctSubsExchangeRanking.clear();
}

void TMarketLists::StartDataRequest() {
  if (m_bWasRequestedIndexList) RequestIndexList();
  for (const auto& [name, assets] : m_lstListOfIndexComposition)
    m_Line.SendRequest(lumeran::IndexComposition(name));
  for (auto& [exchange, rankings] : m_lstRankingsDasBolsas) {
    // A list that is already complete is not asked for again but posted to the window from memory.
    // The call finds the exchange already in the map, so it inserts nothing while the loop runs.
    RequestAssetRankingList(m_hHandleAssetRanking, exchange);
    for (const TDataAssetRanking& ranking : rankings.lstRankings) {
      if (ranking.bSolicitouAtivos) m_Line.SendRequest(lumeran::AssetRanking(true, exchange, ranking.nID));
    }
  }
  for (auto& [id, result] : m_dctPendingSecurityList) {
    // The server sends the list from the start, so the entries received before would appear twice.
    // The number and the start time are kept.
    result.AssetList.reset();
    SendSecurityList(id, result.Security);
  }
  if (m_bPendingExchangeRankTypes) RequestExchangeRankingList();
}

// Indexes

void TMarketLists::RequestIndexList() {
  // Stays set until the last packet has arrived, so a request that is made offline or cut short is
  // repeated by StartDataRequest.
  m_bWasRequestedIndexList = true;
  m_lstListOfIndexes.clear();
  if (m_Line.CanSendRequest())
    m_Line.SendRequest(lumeran::Short(lumeran::TShortRequest::IndexList, uint8_t{'B'}));
}

void TMarketLists::RequestIndexComposition(const std::string& a_strIndice) {
  // The entry marks the composition as wanted, even offline, and also collects its assets. It is
  // removed when the last packet has been processed.
  m_lstListOfIndexComposition.try_emplace(a_strIndice);
  if (m_Line.CanSendRequest()) m_Line.SendRequest(lumeran::IndexComposition(a_strIndice));
}

void TMarketLists::ProcessIndexList(TProtocolFieldDecoder& decoder) {
  const bool last = decoder.GetByteFromBuffer();
  decoder.GetByteFromBuffer();
  while (HasMore(decoder)) m_lstListOfIndexes.push_back(decoder.GetStringFromBuffer());
  if (!last || decoder.Failed()) return;
  m_bWasRequestedIndexList = false;
  // The exchange leaves the member empty, ready for the next list.
  Post(g_MainWindowHandle, WM_INDEX_LIST, std::exchange(m_lstListOfIndexes, {}));
}

void TMarketLists::ProcessIndexComposition(TProtocolFieldDecoder& decoder) {
  const bool last = decoder.GetByteFromBuffer();
  const uint8_t exchange = decoder.GetByteFromBuffer();
  TIndexComposition index{{.strIndice = decoder.GetStringFromBuffer()}, {}};
  index.dRedutor = decoder.GetFloatFromBuffer(kIndexDigits);
  const auto wanted = m_lstListOfIndexComposition.find(index.strIndice);
  // A composition that was not asked for, or is already finished, has no entry and is ignored.
  if (wanted == m_lstListOfIndexComposition.end()) return;
  while (HasMore(decoder)) {
    // The exchange is given once in the header and applies to each ticker of the packet.
    TAtivoDeUmIndice asset{.AssetID = FromServerAsset({decoder.GetStringFromBuffer(), exchange, 0})};
    asset.dParticipacaoEmPorcentagem = decoder.GetFloatFromBuffer(kIndexDigits);
    asset.sTheoreticalQtd = decoder.GetFloatFromBuffer(kIndexDigits);
    if (!decoder.Failed()) wanted->second.push_back(std::move(asset));
  }
  if (!last || decoder.Failed()) return;
  // The assets are moved out before the entry is erased, since the iterator is no longer valid
  // after that.
  index.lstAssets = std::move(wanted->second);
  m_lstListOfIndexComposition.erase(wanted);
  Post(g_MainWindowHandle, WM_INDEX_COMPOSITION, std::move(index));
}

// Rankings of assets

void TMarketLists::RequestAssetRankingList(platform::WindowId a_hHandle, uint8_t nBolsa) {
  using enum lumeran::TShortRequest;
  m_hHandleAssetRanking = a_hHandle;
  TAssetRankings& rankings = m_lstRankingsDasBolsas[nBolsa];
  if (!m_Line.CanSendRequest()) return;
  // A complete list is answered from memory, without asking the server again.
  if (rankings.bComplete) return PostRankings(nBolsa, rankings);
  // An incomplete list is started afresh, because the server sends it as a whole.
  rankings.lstRankings.clear();
  const bool isB3 = nBolsa == 'F' || nBolsa == 'B';
  m_Line.SendRequest(lumeran::Short(isB3 ? AssetRankingsB3 : AssetRankings, nBolsa));
}

void TMarketLists::SubscribeAssetRanking(const std::string& strRanking, uint8_t nBolsa, bool bSubscribe) {
  const auto rankings = m_lstRankingsDasBolsas.find(nBolsa);
  if (rankings == m_lstRankingsDasBolsas.end()) return;
  auto& list = rankings->second.lstRankings;
  const auto ranking = std::ranges::find(list, strRanking, &TDataAssetRanking::strLabel);
  // The exchange stores the new wish and returns the old one, so asking for the state it already
  // has sends nothing. A change made offline is kept, and StartDataRequest sends the rankings that
  // are wanted.
  if (ranking == list.end() || std::exchange(ranking->bSolicitouAtivos, bSubscribe) == bSubscribe) return;
  if (m_Line.CanSendRequest()) m_Line.SendRequest(lumeran::AssetRanking(bSubscribe, nBolsa, ranking->nID));
}

// Null when the exchange or the number is unknown. The result points into the vector and holds
// only until rankings are added or removed.
TMarketLists::TDataAssetRanking* TMarketLists::FindRanking(uint8_t nBolsa, int32_t nID) {
  const auto rankings = m_lstRankingsDasBolsas.find(nBolsa);
  if (rankings == m_lstRankingsDasBolsas.end()) return nullptr;
  auto& list = rankings->second.lstRankings;
  const auto ranking = std::ranges::find(list, nID, &TDataAssetRanking::nID);
  return ranking == list.end() ? nullptr : &*ranking;
}

void TMarketLists::PostRankings(uint8_t nBolsa, const TAssetRankings& rankings) const {
  std::vector<TRanking> names;
  for (const TDataAssetRanking& ranking : rankings.lstRankings)
    names.push_back({.strName = ranking.strLabel, .artType = ranking.artCriterionType});
  Post(m_hHandleAssetRanking, WM_ASSET_TRANKING_LIST, std::move(names), nBolsa);
}

void TMarketLists::ProcessAssetRankingList(TProtocolFieldDecoder& decoder) {
  const bool last = decoder.GetByteFromBuffer();
  const uint8_t exchange = decoder.GetByteFromBuffer();
  const auto asked = m_lstRankingsDasBolsas.find(exchange);
  if (asked == m_lstRankingsDasBolsas.end()) return;
  TAssetRankings& rankings = asked->second;
  while (HasMore(decoder)) {
    TDataAssetRanking ranking{.nID = decoder.GetIntegerFromBuffer()};
    ranking.artCriterionType = static_cast<TAssetRankingType>(decoder.GetByteFromBuffer());
    ranking.strLabel = decoder.GetStringFromBuffer();
    // Two requests made before the list is complete bring each ranking twice, so a number that is
    // already listed is skipped.
    if (!decoder.Failed() && !std::ranges::count(rankings.lstRankings, ranking.nID, &TDataAssetRanking::nID))
      rankings.lstRankings.push_back(std::move(ranking));
  }
  if (!last || decoder.Failed()) return;
  rankings.bComplete = true;
  PostRankings(exchange, rankings);
}

void TMarketLists::ProcessAssetRankingFull(TProtocolFieldDecoder& decoder) {
  const bool last = decoder.GetByteFromBuffer();
  const uint8_t exchange = decoder.GetByteFromBuffer();
  TDataAssetRanking* const ranking = FindRanking(exchange, decoder.GetIntegerFromBuffer());
  if (!ranking) return;
  while (HasMore(decoder)) {
    TAssetIdentifier asset{decoder.GetStringFromBuffer(), exchange, 0};
    if (!decoder.Failed()) ranking->lstBufferAssets.push_back(FromServerAsset(asset));
  }
  if (!last || decoder.Failed()) return;
  // The buffer is emptied as it is posted, so the next full transmission does not add to this one.
  Post(m_hHandleAssetRanking, WM_ASSETS_RANKING_FULL,
       TAssetsRanking{exchange, ranking->strLabel, std::exchange(ranking->lstBufferAssets, {})});
}

// The message chooses the layout. A new entry has one position and a ticker, an update two
// positions and no ticker, a deletion two positions and a ticker. A new entry at position 3 gets 3
// as both nPosicao and nNovaPosicao.
template <uint32_t Message>
void TMarketLists::ProcessAssetRankingChange(TProtocolFieldDecoder& decoder) {
  TTickerRanking change{.AssetID = {.nBolsa = decoder.GetByteFromBuffer()}};
  const TDataAssetRanking* const ranking = FindRanking(change.AssetID.nBolsa, decoder.GetIntegerFromBuffer());
  if (!ranking) return;
  change.strRanking = ranking->strLabel;
  (Message == WM_ASSETS_RANKING_DELETE ? change.nDeletePos : change.nPosicao) =
      decoder.GetIntegerFromBuffer();
  change.nNovaPosicao = Message == WM_ASSETS_RANKING_NEW ? change.nPosicao : decoder.GetIntegerFromBuffer();
  if (Message != WM_ASSETS_RANKING_UPDATE) change.AssetID.strTicker = decoder.GetStringFromBuffer();
  if (decoder.Failed()) return;
  change.AssetID = FromServerAsset(change.AssetID);
  Post(m_hHandleAssetRanking, Message, std::move(change));
}
// The body of the template is in this file, so each message used elsewhere needs its instantiation
// here; otherwise the program does not link.
template void TMarketLists::ProcessAssetRankingChange<WM_ASSETS_RANKING_NEW>(TProtocolFieldDecoder&);
template void TMarketLists::ProcessAssetRankingChange<WM_ASSETS_RANKING_UPDATE>(TProtocolFieldDecoder&);
template void TMarketLists::ProcessAssetRankingChange<WM_ASSETS_RANKING_DELETE>(TProtocolFieldDecoder&);

// Securities

void TMarketLists::RequestSecurityList(const SecurityList& a_Security) {
  // An equal request that is still pending is sent again under its old number, so there is one
  // entry, and one result, for both.
  const auto pending = std::ranges::find_if(
      m_dctPendingSecurityList, [&](const auto& entry) { return entry.second.Security == a_Security; });
  int32_t id = 0;
  if (pending != m_dctPendingSecurityList.end()) {
    id = pending->first;
  } else {
    id = static_cast<int32_t>(NextSequenceNumber());
    m_dctPendingSecurityList[id] = {.Security = a_Security, .nStart = HighResNowNs()};
  }
  SendSecurityList(id, a_Security);
}

void TMarketLists::SendSecurityList(int32_t id, const SecurityList& security) {
  const bool sends = m_Line.CanSendRequest();
  if (sends) m_Line.SendRequest(lumeran::SecurityList(id, security));
  // Logged whether or not it was sent. The entry remains pending in either case, and
  // StartDataRequest repeats it.
  m_Line.LogRequest("TLumeranClientRTProcessor.RequestSecurityList: " +
                    std::string(sends ? "[Success]" : "[CanSendMenssage]") +
                    SecurityText(security, security.slType) + " RequestID=" + std::to_string(id));
}

void TMarketLists::ProcessSecurityList(TProtocolFieldDecoder& decoder) {
  const int32_t id = decoder.GetIntegerFromBuffer();
  const int32_t kind = decoder.GetIntegerFromBuffer();
  const uint16_t count = decoder.GetSimpleWordFromBuffer();
  const auto pending = m_dctPendingSecurityList.find(id);
  if (pending == m_dctPendingSecurityList.end()) return;
  TResultSecurityList& result = pending->second;
  // Created with the first packet, even one without securities, so the list can be dereferenced
  // below and an empty answer is posted as an empty list.
  if (!result.AssetList) result.AssetList.emplace();
  for (uint16_t index = 0; index < count && !decoder.Failed(); ++index) {
    TSecurityAssetID security = ReadSecurity(decoder, kind);
    // A security without a ticker is left out, but it has been read in full, so the next one and
    // the closing flag are still found at their places.
    if (!decoder.Failed() && !security.AssetID.strTicker.empty())
      result.AssetList->push_back(std::move(security));
  }
  const bool last = decoder.GetByteFromBuffer();
  if (!last || decoder.Failed()) return;
  if (TLumeranManager* const lumeran = g_LumeranManager;
      lumeran && result.Security.slType == TSecurityListType::slslSynthetic) {
    // The synthetic assets are registered before the result is moved into the message, and before
    // the window can learn of them.
    for (const TSecurityAssetID& security : *result.AssetList) lumeran->AddSyntheticAsset(security.AssetID);
  }
  LogServerDownload("TLumeranClientRTProcessor.ProcessSecurityList: [LastPacket]" +
                        SecurityText(result.Security, static_cast<TSecurityListType>(kind)) +
                        " AssetsReceived=" + std::to_string(result.AssetList->size()) +
                        " RequestID=" + std::to_string(id),
                    HighResNowNs() - result.nStart);
  Post(g_hSecurityListWnd, WM_ASSET_SECURITY_LIST, std::move(result));
  // The result lived in this entry and has just been moved out, so nothing may use it from here
  // on.
  m_dctPendingSecurityList.erase(pending);
}

// Rankings of exchanges

void TMarketLists::RequestExchangeRankingList() {
  // The flag records a request that could not be sent, and StartDataRequest makes up for it.
  m_bPendingExchangeRankTypes = !m_Line.CanSendRequest();
  if (m_bPendingExchangeRankTypes) return;
  m_Line.SendRequest(lumeran::ExchangeRankingTypes());
  LogError("TLumeranClientRTProcessor.RequestExchangeRankingList");
}

void TMarketLists::SubsUnsSubscribeExchangeRanking(uint16_t nRankID, bool bSubscribe) {
  // Nothing is noted here, so a call made while the line is down has no later effect.
  if (m_Line.CanSendRequest()) m_Line.SendRequest(lumeran::ExchangeRanking(bSubscribe, nRankID));
}

void TMarketLists::ProcessExchangeRankingTypes(TProtocolFieldDecoder& decoder) {
  const bool last = decoder.GetByteFromBuffer();
  m_bPendingExchangeRankTypes = false;
  while (HasMore(decoder, 2)) {
    TExchangeRankingType type{.nRankID = decoder.GetSimpleWordFromBuffer()};
    type.rtType = decoder.GetByteFromBuffer();
    type.strLabel = decoder.GetStringFromBuffer();
    // The list is kept between requests, so a label that is already known is not added again. A
    // copy of it is posted.
    if (!decoder.Failed() &&
        !std::ranges::count(m_lstTypesExchangesRanking, type.strLabel, &TExchangeRankingType::strLabel))
      m_lstTypesExchangesRanking.push_back(std::move(type));
  }
  if (last && g_MainWindowHandle)
    Post(g_MainWindowHandle, WM_REQUEST_RANKING_EXCHANGE_TYPES_RETURN, m_lstTypesExchangesRanking);
}

void TMarketLists::ProcessExchangeRankingFull(TProtocolFieldDecoder& decoder) {
  const bool last = decoder.GetByteFromBuffer();
  const uint16_t id = decoder.GetSimpleWordFromBuffer();
  if (decoder.Failed()) return;
  TExchangeRanking& ranking = m_dctSubsExchangeRanking[id];
  // The flag takes the value of this packet and returns that of the one before. With last flags of
  // false, true, false, the second packet adds to the first, and the third finds true and starts a
  // new list.
  if (std::exchange(ranking.bComplete, last)) ranking.lstEntries.clear();
  while (HasMore(decoder, 2)) {
    const uint8_t exchange = decoder.GetByteFromBuffer();
    auto entry = std::ranges::find(ranking.lstEntries, exchange, &TExchangeRankingEntry::nBolsa);
    // One exchange may be spread over several packets. Its values are added to the entry it
    // already has, and a new entry goes to the end.
    if (entry == ranking.lstEntries.end()) entry = ranking.lstEntries.insert(entry, {exchange, {}});
    ReadValues(decoder, entry->lstValues);
  }
  if (last && g_MainWindowHandle) Post(g_MainWindowHandle, WM_EXCHANGE_RANKING_FULL, ranking.lstEntries, id);
}

// A new entry names its exchange after the first number, while an update has a second number there
// instead. The values follow in both.
template <uint32_t Message>
void TMarketLists::ProcessExchangeRankingChange(TProtocolFieldDecoder& decoder) {
  TExchangeRankingChange change{.nRankID = decoder.GetSimpleWordFromBuffer()};
  change.nFirst = decoder.GetIntegerFromBuffer();
  if (Message == WM_EXCHANGE_RANKING_NEW) {
    change.Entry.nBolsa = decoder.GetByteFromBuffer();
  } else {
    change.nSecond = decoder.GetIntegerFromBuffer();
  }
  // A change without values is dropped, and so is one that no window could receive.
  if (!HasMore(decoder, 2) || !g_MainWindowHandle) return;
  while (HasMore(decoder, 2)) ReadValues(decoder, change.Entry.lstValues);
  Post(g_MainWindowHandle, Message, std::move(change));
}
// Needed for the same reason as the instantiations of ProcessAssetRankingChange.
template void TMarketLists::ProcessExchangeRankingChange<WM_EXCHANGE_RANKING_NEW>(TProtocolFieldDecoder&);
template void TMarketLists::ProcessExchangeRankingChange<WM_EXCHANGE_RANKING_UPDATE>(TProtocolFieldDecoder&);

}  // namespace kestro
