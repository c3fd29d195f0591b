#include "marketdata/LumeranClientRTProcessorU.h"

#include <algorithm>
#include <array>
#include <utility>

#include "calc/IDataManager.h"
#include "core/KestroDateUtils.h"
#include "core/SteadyNow.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranMessagesU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {

TLumeranClientRTProcessor::~TLumeranClientRTProcessor() = default;

// Messages

void TLumeranClientRTProcessor::ProcessMessage(std::string_view frame, uint8_t id) {
  constexpr uint8_t kAckReply = 65;
  if (id == kAckReply) return ProcessAckReply();
  const TMessage* const message = FindMessage(id);
  if (!message) return TLumeranClientProcessor::ProcessMessage(frame, id);
  if (!message->Handle) return;
  const size_t header = MarketDataHeaderSize(id);
  TProtocolFieldDecoder decoder(frame.substr(header, frame.size() - header - 1));
  (this->*message->Handle)(decoder);
  if (decoder.Failed()) {
    Log("TLumeranClientRTProcessor.ProcessMessage(" + std::string(message->strName) +
        ") : Currupted | Length=" + std::to_string(frame.size()));
  }
}

// Everything that one read of the socket brought for the host goes over at once.
void TLumeranClientRTProcessor::BufferDone() {
  if (!m_Batch.Trades.empty()) {
    m_Agents.FollowTrades(m_Batch.Trades);
    if (IConnectorSender* const host = g_ConnectorSender) {
      host->AddQuoteRTSafe(std::move(m_Batch.Trades));
    } else if (IDataManager* const dataManager = g_DataManager) {
      for (const TRealtimeTrade& trade : m_Batch.Trades) {
        const bool isTimed = m_nKeptTrades++ % 50 == 0;  // those stand for all
        dataManager->AddTradeSignalSafe(*trade.pAssetID, trade.Trade, isTimed ? m_Batch.nNow : 0);
      }
    }
    m_Batch.Trades.clear();
  }
  m_Batch.nNow = 0;
}

// Assets

TLumeranProtocolAsset* TLumeranClientRTProcessor::GetProtocolAsset(int64_t number) const {
  TLumeranProtocolAsset* asset = nullptr;
  if (number >= 0 && number < static_cast<int64_t>(m_AssetsByNumber.size())) {
    asset = m_AssetsByNumber[static_cast<size_t>(number)];
  } else if (const auto found = m_ProtocolTableByID.find(number); found != m_ProtocolTableByID.end()) {
    asset = found->second.get();
  }
  return asset && asset->m_bNotify ? asset : nullptr;
}

TLumeranProtocolAsset* TLumeranClientRTProcessor::FindProtocolAsset(const TAssetIdentifier& serverID) const {
  if (serverID.nBolsa != ' ') {
    const auto found = m_AssetsByName.find(serverID);
    return found == m_AssetsByName.end() ? nullptr : found->second;
  }
  const auto found = std::ranges::find_if(
      m_AssetsByName, [&](const auto& entry) { return entry.first.strTicker == serverID.strTicker; });
  return found == m_AssetsByName.end() ? nullptr : found->second;
}

void TLumeranClientRTProcessor::ProcessProtocolDesrerizer(TProtocolFieldDecoder& decoder) {
  const int64_t number = decoder.GetInt64FromBuffer();
  TAssetIdentifier asset{.strTicker = decoder.GetStringFromBuffer()};
  asset.nBolsa = decoder.GetByteFromBuffer();
  const int32_t multiplier = decoder.GetIntegerFromBuffer();
  const int32_t digits = decoder.GetIntegerFromBuffer();
  if (decoder.Failed()) return;
  if (TLumeranProtocolAsset* const known = GetProtocolAsset(number))
    return known->SetScaling(multiplier, digits);

  TLumeranProtocolAsset::TMarket market;
  if (const TExchangeManager* const exchanges = g_ExchangeManager) {
    market = {.bReplay = exchanges->IsReplay(asset.nBolsa),
              .bBMF = exchanges->IsBMF(asset.nBolsa) || exchanges->BMFSynthetic(asset.nBolsa),
              .bBovespa = exchanges->IsBovespa(asset.nBolsa),
              .bRerize = exchanges->IsRerize(asset.nBolsa),
              .bDeferred = exchanges->GetDeferringSeconds(asset.nBolsa) > 0};
  }
  auto created =
      std::make_unique<TLumeranProtocolAsset>(std::move(asset), number, multiplier, digits, market);
  Log("TLumeranProtocolAsset.Create :  Number=" + std::to_string(number) +
      "        AssetID=" + created->m_AssetID.ToString());
  created->SetTranslateID(FromServerAsset(created->m_AssetID));
  if (market.bReplay) {  // the replay has started anew: the older number is void
    for (const auto& [other, older] : m_ProtocolTableByID) {
      if (other != number && older->m_Market.bReplay &&
          older->m_AssetTranslateID == created->m_AssetTranslateID)
        older->m_bNotify = false;
    }
  }
  created->m_bSubscribed = FindRegister(created->m_AssetID) != nullptr;
  if (m_lstFullBookClient.IndexOf(created->m_AssetID) >= 0) created->OfferBook().Subscribe();
  if (m_lstMiniBookClient.IndexOf(created->m_AssetID) >= 0) created->PriceBook().Subscribe();
  if (number >= 0 && number < kMostIndexed) {
    const auto index = static_cast<size_t>(number);
    if (m_AssetsByNumber.size() <= index) m_AssetsByNumber.resize(index + 1);
    m_AssetsByNumber[index] = created.get();
  }
  if (const auto older = m_ProtocolTableByID.find(number); older != m_ProtocolTableByID.end())
    std::erase_if(m_AssetsByName, [&](const auto& entry) { return entry.second == older->second.get(); });
  m_AssetsByName.emplace(created->m_AssetID, created.get());
  m_ProtocolTableByID[number] = std::move(created);
}

void TLumeranClientRTProcessor::SeriesWanted(const TAssetIdentifier& AssetID, bool bWanted) {
  const auto [first, last] = m_AssetsByName.equal_range(AssetID);
  for (auto asset = first; asset != last; ++asset) asset->second->m_bSubscribed = bWanted;
}

void TLumeranClientRTProcessor::ExecuteDestroy() {
  m_Histories.StopTimer();
  m_Checksums.Clear();
  TLumeranClientProcessor::ExecuteDestroy();
}

void TLumeranClientRTProcessor::Connected() {
  TLumeranClientProcessor::Connected();
  m_Histories.SessionBegins();
  m_Checksums.Clear();
}

void TLumeranClientRTProcessor::Disconnect() {
  BufferDone();
  m_Histories.SessionEnded();
  m_Checksums.Clear();
  m_Lists.Disconnect();
  m_PendingIVRankHistories.clear();
  m_dctPendingAssetMomentPrice.clear();
  m_bCorrupted = false;
  m_AssetsByNumber.clear();
  m_AssetsByName.clear();
  m_ProtocolTableByID.clear();
  m_bLogFastTicker = true;
  TLumeranClientProcessor::Disconnect();
}

void TLumeranClientRTProcessor::FreeHistoricLists() {
  TLumeranClientProcessor::FreeHistoricLists();
  m_ReceivingAdjusts.clear();
  m_Agents.FreeHistoricLists();
}

void TLumeranClientRTProcessor::ResetProtocolAssets() {
  for (const auto& [number, asset] : m_ProtocolTableByID) {
    Log("TLumeranProtocolAsset.Reset : AssetID=" + asset->m_AssetID.ToString());
    Log("TLumeranProtocolAsset.ResetCotation : AssetID=" + asset->m_AssetID.ToString());
    asset->Reset();
  }
}

void TLumeranClientRTProcessor::UpdateHandles() {
  if (!m_VintrelExport) m_VintrelExport = std::make_unique<TVintrelExport>();
}

void TLumeranClientRTProcessor::BovespaMarketSessionChange(const TMarketSession& a_msBovespaMarketSession) {
  LogRequestTime(
      "TLumeranClientProcessor.BovespaMarketSessionChange OldSession=" + m_msBovespaMarketSession.ToString() +
      " CurrentSession=" + a_msBovespaMarketSession.ToString());
  m_msBovespaMarketSession = a_msBovespaMarketSession;
}

void TLumeranClientRTProcessor::VintrelExportReconfig(const TVintrelExportConfig& Config) {
  UpdateHandles();
  m_VintrelExport->RefreshConfig(Config.lstAssets, Config.nExchange);
}

void TLumeranClientRTProcessor::SubscribeVintrelRanking(const TAssetIdentifier& a_AssetID) {
  if (m_Agents.SubscribeVintrelRanking(a_AssetID)) CountSubscriber(m_nVintrelRankAssetSubscriberCount);
}

void TLumeranClientRTProcessor::SubscribeBook(const TAssetIdentifier& AssetID, bool bForce) {
  Log("TLumeranClientRTProcessor.SubscribeBook: " + ToServerAsset(AssetID).ToString());
  TLumeranClientProcessor::SubscribeBook(AssetID, bForce);
  if (TLumeranProtocolAsset* const asset = FindProtocolAsset(ToServerAsset(AssetID)))
    asset->OfferBook().Subscribe();
}

void TLumeranClientRTProcessor::UnsubscribeBook(const TAssetIdentifier& AssetID) {
  TLumeranClientProcessor::UnsubscribeBook(AssetID);
  if (TLumeranProtocolAsset* const asset = FindProtocolAsset(ToServerAsset(AssetID)))
    asset->OfferBook().Unsubscribe();
}

void TLumeranClientRTProcessor::SubscribeMiniBook(const TAssetIdentifier& AssetID, bool bForce) {
  TLumeranClientProcessor::SubscribeMiniBook(AssetID, bForce);
  if (TLumeranProtocolAsset* const asset = FindProtocolAsset(ToServerAsset(AssetID)))
    asset->PriceBook().Subscribe();
}

void TLumeranClientRTProcessor::UnsubscribeMiniBook(const TAssetIdentifier& AssetID) {
  TLumeranClientProcessor::UnsubscribeMiniBook(AssetID);
  if (TLumeranProtocolAsset* const asset = FindProtocolAsset(ToServerAsset(AssetID)))
    asset->PriceBook().Unsubscribe();
}

void TLumeranClientRTProcessor::StartDataRequest() {
  TLumeranClientProcessor::StartDataRequest();
  if (!CanSendMessage()) return;
  m_Agents.StartDataRequest();
  m_Lists.StartDataRequest();
  RenewDaysRequest();
  for (const auto& [asset, request] : std::exchange(m_RequestedAdjusts, {}))
    RequestAdjusts(asset, request.first, request.second);
  m_Histories.SendRequestDataSerie();
}

// Histories

void TLumeranClientRTProcessor::SendRequest(const std::string& frame) {
  if (frame.empty()) return Log("TLumeranClientRTProcessor.SendRequest : a text is too long for its message");
  SendMessageToServer(frame);
}

void TLumeranClientRTProcessor::LogRequestTime(std::string_view text, int64_t elapsed) const {
  LogPerformance(text, elapsed, PerformanceType(), false, GetClientIndex());
}

void TLumeranClientRTProcessor::ProcessDataSerieHistoryResult(TProtocolFieldDecoder& decoder) {
  const bool last = decoder.GetByteFromBuffer();
  m_Histories.ProcessResult(decoder.GetBytes(static_cast<size_t>(decoder.RemainingSize())), last);
}

void TLumeranClientRTProcessor::ProcessDataSerieProgress(TProtocolFieldDecoder& decoder) {
  const TLumeranProtocolAsset* const asset = ReadAsset(decoder);
  if (!asset) return;
  TDataSerieIdentifier serie{.AssetID = asset->m_AssetTranslateID};
  serie.Level = static_cast<TDataSerieLevel>(decoder.GetByteFromBuffer());
  serie.Offset = decoder.GetIntegerFromBuffer();
  serie.Factor = decoder.GetIntegerFromBuffer();
  const int32_t progress = decoder.GetIntegerFromBuffer();
  if (decoder.Failed()) return;
  if (progress < 0 || !m_Histories.ProcessServerProgress(serie, progress))
    Log("TLumeranClientRTProcessor.ProcessDataSerieProgress : ERROR : CheckSignalValidity");
}

// What was said about the replay's clock, and how much later it is now.
TDateTime TLumeranClientRTProcessor::ReplayClock() const { return m_ReplayClock.At(SteadyNow()); }

// Corporate events

void TLumeranClientRTProcessor::RequestAdjusts(const TAssetIdentifier& AssetID, TDateTime dtStart,
                                               bool bChecksumReload) {
  m_RequestedAdjusts.insert_or_assign(AssetID, std::pair(dtStart, bChecksumReload));
  if (!CanSendMessage()) return;
  SendRequest(lumeran::Adjusts(ToServerAsset(AssetID), dtStart, bChecksumReload));
  LogPerformance("TLumeranClientRTProcessor.RequestAdjusts : " + AssetID.ToString() +
                     " Reload=" + BoolToText(bChecksumReload) + " Date=" + DateToLogString(dtStart),
                 0, PerformanceType(), false, GetClientIndex());
}

void TLumeranClientRTProcessor::ProcessAdjusts(TProtocolFieldDecoder& decoder) {
  constexpr int32_t kSmallestEvent = 5;
  TAssetIdentifier asset{.strTicker = decoder.GetStringFromBuffer()};
  asset.nBolsa = decoder.GetByteFromBuffer();
  const bool last = decoder.GetByteFromBuffer();
  const int64_t checksum = decoder.GetInt64FromBuffer();
  if (decoder.Failed()) return;
  asset = FromServerAsset(asset);
  std::optional<std::vector<TAdjustmentRec>>& received =
      m_ReceivingAdjusts.try_emplace(asset, std::in_place).first->second;
  try {
    while (received && decoder.RemainingSize() >= kSmallestEvent) {
      TAdjustmentRec adjust{.AssetID = asset, .atTipo = static_cast<AdjustType>(decoder.GetByteFromBuffer())};
      adjust.strObserv = decoder.GetStringFromBuffer();
      adjust.strValue = decoder.GetStringFromBuffer();
      adjust.dValue = decoder.GetDoubleFromBuffer();
      int64_t date = 0;
      adjust.dtAjuste = decoder.GetDateFromBuffer(0, date);
      adjust.dtDeliber = decoder.GetDateFromBuffer(0, date);
      adjust.dtPagamento = decoder.GetDateFromBuffer(0, date);
      adjust.bAfetaPreco = decoder.GetByteFromBuffer();
      adjust.bSoma = decoder.GetByteFromBuffer();
      decoder.Failed() ? received.reset() : received->push_back(std::move(adjust));
    }
  } catch (const std::exception& error) {
    Log("TLumeranClientRTProcessor.ProcessAdjusts : ERROR : " + std::string(error.what()));
    received.reset();
  }
  if (!last) return;
  std::optional<std::vector<TAdjustmentRec>> whole = std::move(m_ReceivingAdjusts.extract(asset).mapped());
  if (!whole) return;  // a part was damaged; the next login asks again
  ForgetAdjusts(asset);
  AdjustMessageResultRec adjusts{std::move(*whole), asset, static_cast<uint32_t>(checksum)};
  std::string text;
  if (!adjusts.lstAdjusts.empty()) {
    text = " First=" + DateToLogString(adjusts.lstAdjusts.front().dtAjuste) +
           " Last=" + DateToLogString(adjusts.lstAdjusts.back().dtAjuste) +
           " Price=" + FloatToStr(adjusts.lstAdjusts.back().dValue);
  }
  if (IConnectorSender* const host = g_ConnectorSender) host->AddAdjustments(adjusts);
  if (IDataManager* const dataManager = g_DataManager) dataManager->AddAdjustSafe(std::move(adjusts));
  Log("TLumeranClientRTProcessor.ProcessAdjusts: [" + asset.ToString() + "] | " + text);
}

}  // namespace kestro
