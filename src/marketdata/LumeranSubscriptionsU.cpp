// What is subscribed on a market-data connection.
#include <utility>

#include "api/ConnectorSenderU.h"
#include "calc/IDataManager.h"
#include "core/WindowMessages.h"
#include "marketdata/LumeranClientProcessorU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranMessagesU.h"
#include "startup/IDataFeedManager.h"

namespace kestro {
namespace {

// What the server calls the asset. Nothing for an asset of a replay that has no name there yet.
std::optional<TAssetIdentifier> ServerID(const TAssetIdentifier& asset, bool isReplay,
                                         std::string_view where) {
  const TLumeranManager* const lumeran = g_LumeranManager;
  TAssetIdentifier serverID = lumeran ? lumeran->DeTranslateAssetID(asset) : asset;
  if (isReplay && serverID.strTicker == asset.strTicker) {
    LogError("TLumeranClientProcessor." + std::string(where) +
             ": Não foi possível traduzir o ativo de replay : " + serverID.ToString());
    return std::nullopt;
  }
  return serverID;
}
TAssetIdentifier ServerID(const TAssetIdentifier& asset) { return *ServerID(asset, false, ""); }

bool MaySubscribe(const TAssetIdentifier& serverID) {
  const TLumeranManager* const lumeran = g_LumeranManager;
  return !lumeran || lumeran->CanSubscribeByRules(serverID);
}

bool HasSubscription(const TDataSerieIdentifier& serie) {
  return serie.Level != TDataSerieLevel::Volume && serie.Level != TDataSerieLevel::BookMap &&
         serie.Level != kNoSerieLevel;
}

}  // namespace

// Registers

TTickerRegister* TLumeranClientProcessor::FindRegister(const TAssetIdentifier& serverID) {
  const auto found = m_dctSubcridedAssets.find(serverID);
  return found == m_dctSubcridedAssets.end() ? nullptr : &found->second;
}

TTickerRegister& TLumeranClientProcessor::GetAssetRegister(const TAssetIdentifier& serverID) {
  if (TTickerRegister* const known = FindRegister(serverID)) return *known;
  const TLumeranManager* const lumeran = g_LumeranManager;
  const bool valid = !serverID.strTicker.empty() && (!lumeran || lumeran->IsAssetValid(serverID));
  Log("TLumeranClientProcessor.GetAssetRegister: " + serverID.ToString() +
      " AssetValid=" + BoolToText(valid));
  if (!valid) return m_InvalidRegister.emplace(serverID, false);
  SeriesWanted(serverID, true);
  return m_dctSubcridedAssets.try_emplace(serverID, serverID, true).first->second;
}

void TLumeranClientProcessor::DropAssetRegister(const TAssetIdentifier& serverID) {
  const TTickerRegister* const asset = FindRegister(serverID);
  if (!asset || asset->HasWishes()) return;
  SeriesWanted(serverID, false);
  m_dctSubcridedAssets.erase(serverID);
}

void TLumeranClientProcessor::MarkAllUnsubscribed() {
  for (auto& [id, asset] : m_dctSubcridedAssets) asset.MarkUnsubscribed();
}

void TLumeranClientProcessor::SubscribeAll() {
  if (!m_strLastSearchWord.empty()) RequestTickerList(TReqTickerMsgRec(m_LastRquestTickerList));
  std::vector<TDataSerieIdentifier> series;
  std::vector<TSubscribeActionRec> others;
  for (const auto& [id, asset] : m_dctSubcridedAssets) {
    if (!asset.m_bAssetIsValid) {
      Log("TLumeranManager.GetSubscribeAllList: [InvalidAsset] | " + id.ToString());
      continue;
    }
    if (!MaySubscribe(id)) continue;
    for (const auto& [serie, subscribed] : asset.m_dctDataSeries) {
      if (!subscribed) series.push_back(serie);
    }
    for (TSubscribeActionRec& wish : asset.OtherWishes()) others.push_back(std::move(wish));
  }
  const TLumeranManager* const lumeran = g_LumeranManager;
  const auto known = [&](const TAssetIdentifier& serverID) {
    return lumeran ? lumeran->TranslateAssetID(serverID) : serverID;
  };
  for (const TDataSerieIdentifier& serie : series)
    m_ssrDataSerie->Send(serie, {serie, TFrequencySerieUpdate::fsuRealTime});
  for (const TSubscribeActionRec& wish : others) {
    const TAssetIdentifier asset = known(wish.DataSerieID.AssetID);
    if (wish.saAction == TSubscribeAction::saTinyBook) m_ssrTinyBook->Send(asset, asset);
    if (wish.saAction == TSubscribeAction::saTunnel) SubscribeTunnel(asset);
    if (wish.saAction == TSubscribeAction::saIVRank) {
      TIVRankRequest request = *wish.pData;
      request.AssetID = asset;
      SubscribeIVRank(request);
    }
  }
}

void TLumeranClientProcessor::StartDataRequest() {
  if (!CanSendMessage()) return;
  SubscribeAll();
  for (const TAssetIdentifier& asset : TAssetIDList(m_lstMiniBookClient)) SubscribeMiniBook(asset, true);
  for (const TAssetIdentifier& asset : TAssetIDList(m_lstFullBookClient)) SubscribeBook(asset, true);
  m_ssrInfoTicker->Resume();
}

void TLumeranClientProcessor::DoAssetRemove(const TAssetIdentifier& AssetID) {
  Log("TLumeranClientProcessor.DoAssetRemove: " + AssetID.ToString());
  if (IDataFeedManager* const dataFeed = g_DataFeeder) {
    dataFeed->UnSubscribeAllDataSeries(AssetID);
    dataFeed->UnsubscribeTinyBook(AssetID);
    dataFeed->UnsubscribeAllIVRanks(AssetID);
  }
  if (TLumeranManager* const lumeran = g_LumeranManager) lumeran->SetInvalidAsset(AssetID, m_Client);
  if (TTickerRegister* const asset = FindRegister(AssetID)) {
    IConnectorSender* const host = g_ConnectorSender;
    if (host && asset->m_bAssetIsValid) host->AddInvalidTicker(AssetID);
    asset->m_bAssetIsValid = false;
  }
  if (IDataManager* const dataManager = g_DataManager) dataManager->SetAssetInvalid(AssetID);
}

void TLumeranClientProcessor::ProcessSubscribeResponse(TProtocolFieldDecoder& decoder) {
  const uint8_t protocol = decoder.GetByteFromBuffer();
  if (protocol != 0) {
    return Log("TLumeranClientProcessor.ProcessSubscribeResponse: [Unknown] | Protocol=" +
               std::to_string(protocol));
  }
  const int64_t requestID = decoder.GetInt64FromBuffer();
  const auto result = static_cast<TSubscribeResult>(decoder.GetByteFromBuffer());
  const std::string message = decoder.GetStringFromBufferUTF8();
  if (decoder.Failed()) return;
  const bool accepted = result == TSubscribeResult::OK || result == TSubscribeResult::AlreadySubscribed;

  std::string subject = "[NotFound]";
  std::optional<TAssetIdentifier> answered = m_ssrTinyBook->Done(requestID);
  if (answered) {
    subject = "[TinyBook] | " + answered->ToString();
    TTickerRegister* const asset = FindRegister(ServerID(*answered));
    if (asset && !accepted) asset->m_ssTinyBookState = TSubscriptionState::ssUnsubscribed;
  } else if (const std::optional<TDataSerieSubscribeRequest> job = m_ssrDataSerie->Done(requestID)) {
    answered = job->DataSerieID.AssetID;
    subject = "[DataSerie] | " + job->ToString();
    if (!accepted) {
      PostSubscribeFail(job->DataSerieID);
      TTickerRegister* const asset = FindRegister(ServerID(*answered));
      if (asset && asset->m_dctDataSeries.contains(job->DataSerieID))
        asset->m_dctDataSeries[job->DataSerieID] = false;
    }
  }
  const std::string id = " | RequestID=" + std::to_string(requestID);
  if (answered && accepted) {
    Log("TLumeranClientProcessor.ProcessSubscribeResponse: " + subject + id +
        " Result=" + SubscribeResultToString(result));
  } else {
    Log("TLumeranClientProcessor.ProcessSubscribeResponse: " + (answered ? "[Error] | " + subject : subject) +
        id + " ErrorCode=" + SubscribeResultToString(result) + " Message=\"" + message + "\"");
  }
  if (answered && result == TSubscribeResult::UnknownAsset) DoAssetRemove(*answered);
}

void TLumeranClientProcessor::PostSubscribeFail(const TDataSerieIdentifier& serie) const {
  SafePostThreadMessage(g_CalcDaemonThreadID, WM_SUBSCRIBE_FAIL,
                        std::make_unique<TDataSerieIdentifier>(serie));
}

// Series

void TLumeranClientProcessor::SubscribeDataSerie(const TDataSerieIdentifier& a_DataSerieID,
                                                 TFrequencySerieUpdate a_fsuFrequency) {
  if (!HasSubscription(a_DataSerieID)) {
    return LogError("TLumeranClientProcessor.SubscribeDataSerie: " + a_DataSerieID.ToString() +
                    " | Tentiva de subscribe de série sem subscribe");
  }
  m_ssrDataSerie->Send(a_DataSerieID, {a_DataSerieID, a_fsuFrequency});
}

TSendAnswer TLumeranClientProcessor::OnSubscribeDataSerie(int64_t requestID,
                                                          const TDataSerieSubscribeRequest& job) {
  const TDataSerieIdentifier& serie = job.DataSerieID;
  const auto serverID = ServerID(serie.AssetID, IsReplayExchange(serie.AssetID.nBolsa), "SubscribeDataSerie");
  if (!serverID) return TSendAnswer::NotSent;
  if (job.fsuFrequency != TFrequencySerieUpdate::fsuRealTime) {
    LogError("TLumeranClientProcessor.SubscribeDataSerie: " + serie.ToString() +
             " | Got Unsupported Frequency");
    SendStatistic(TStatisticType::stUnsupportedFrequency, FrequencySerieUpdateToString(job.fsuFrequency),
                  serie.ToString());
  }
  const auto log = [&](std::string_view result, const std::string& more = {}) {
    Log("TLumeranClientProcessor.SubscribeDataSerie: " + std::string(result) + serie.ToString() +
        " Frequency=RealTime RequestID=" + std::to_string(requestID) + more);
  };
  TTickerRegister& asset = GetAssetRegister(*serverID);
  if (!asset.m_bAssetIsValid) {
    log("[InvalidAsset] | ");
    PostSubscribeFail(serie);
    return TSendAnswer::Cancel;
  }
  bool& subscribed = asset.m_dctDataSeries.try_emplace(serie, false).first->second;
  if (!CanSendMessage()) {  // it is remembered, and asked for after the next login
    log("[Failed] | ", " | Subscribed=" + BoolToText(subscribed) + " |" + GetStateText());
    return TSendAnswer::Cancel;
  }
  if (subscribed) {
    log("[SameFrequency] | ");
    return TSendAnswer::Cancel;
  }
  if (serie.IsDailySerie() && !asset.m_bRequested) RequestNewInfoTickerDynamic(serie.AssetID);
  if (!MaySubscribe(*serverID)) return TSendAnswer::NotSent;
  CountSubscriber(m_nDataSerieSubscriberCount);
  subscribed = SendWhole(lumeran::DataSerie(true, requestID, serie, *serverID));
  log(subscribed ? "[Success] | " : "[SocketFail] | ");
  return subscribed ? TSendAnswer::Sent : TSendAnswer::NotSent;
}

void TLumeranClientProcessor::SendUnsubscribe(const TDataSerieIdentifier& serie,
                                              const TAssetIdentifier& serverID) {
  constexpr int64_t kNoRequest = -1;
  if (!CanSendMessage()) return;
  SendMessageToServer(lumeran::DataSerie(false, kNoRequest, serie, serverID));
  Log("TLumeranClientProcessor.UnSubscribeDataSerie : " + serie.ToString());
}

void TLumeranClientProcessor::UnSubscribeDataSerie(const TDataSerieIdentifier& a_DataSerieID) {
  m_ssrDataSerie->Cancel(a_DataSerieID);
  const TAssetIdentifier serverID = ServerID(a_DataSerieID.AssetID);
  TTickerRegister* const asset = FindRegister(serverID);
  if (!asset || asset->m_dctDataSeries.erase(a_DataSerieID) == 0) return;
  SendUnsubscribe(a_DataSerieID, serverID);
  DropAssetRegister(serverID);
}

void TLumeranClientProcessor::UnSubscribeAllDataSeries(const TAssetIdentifier& AssetID) {
  const TAssetIdentifier serverID = ServerID(AssetID);
  TTickerRegister* const asset = FindRegister(serverID);
  if (!asset) return;
  for (const auto& [serie, subscribed] : std::exchange(asset->m_dctDataSeries, {})) {
    m_ssrDataSerie->Cancel(serie);
    SendUnsubscribe(serie, serverID);
  }
  DropAssetRegister(serverID);
}

// Books

void TLumeranClientProcessor::SubscribeBook(const TAssetIdentifier& AssetID, bool bForce) {
  const TAssetIdentifier asset = ServerID(AssetID);
  Log("TLumeranClientProcessor.SubscribeBook :" + asset.ToString() + " Forced:" + BoolToText(bForce));
  const bool listed = m_lstFullBookClient.IndexOf(asset) >= 0;
  if (listed && !bForce) {
    return LogError("TLumeranClientProcessor.SubscribeBook: Subscribe já solicitado para o ativo " +
                    asset.ToString());
  }
  if (!bForce) m_lstFullBookClient.push_back(asset);
  if (CanSendMessage()) SendMessageToServer(lumeran::Book(lumeran::TBookRequest::Subscribe, asset));
}

void TLumeranClientProcessor::UnsubscribeBook(const TAssetIdentifier& AssetID) {
  const TAssetIdentifier asset = ServerID(AssetID);
  Log("TLumeranClientProcessor.UnsubscribeBook :" + asset.ToString());
  std::erase(m_lstFullBookClient, asset);
  if (CanSendMessage()) SendMessageToServer(lumeran::Book(lumeran::TBookRequest::Unsubscribe, asset));
}

void TLumeranClientProcessor::RefreshSubscribeBook(const TAssetIdentifier& a_AssetID) {
  Log("TLumeranClientProcessor.RefreshSubscribeBook: " + a_AssetID.ToString());
  if (m_lstFullBookClient.IndexOf(ServerID(a_AssetID)) < 0) return;
  UnsubscribeBook(a_AssetID);
  SubscribeBook(a_AssetID, false);
}

void TLumeranClientProcessor::SubscribeMiniBook(const TAssetIdentifier& AssetID, bool bForce) {
  const TAssetIdentifier asset = ServerID(AssetID);
  Log("TLumeranClientProcessor.SubscribeMiniBook :" + asset.ToString() + " Forced:" + BoolToText(bForce));
  const bool listed = m_lstMiniBookClient.IndexOf(asset) >= 0;
  if (listed && !bForce) {
    return LogError("TLumeranClientProcessor.SubscribeMiniBook: Subscribe já solicitado para o ativo " +
                    asset.ToString());
  }
  if (!bForce) m_lstMiniBookClient.push_back(asset);
  if (CanSendMessage()) SendMessageToServer(lumeran::Book(lumeran::TBookRequest::SubscribeMini, asset));
}

void TLumeranClientProcessor::UnsubscribeMiniBook(const TAssetIdentifier& AssetID) {
  const TAssetIdentifier asset = ServerID(AssetID);
  Log("TLumeranClientProcessor.UnsubscribeMiniBook :" + asset.ToString());
  std::erase(m_lstMiniBookClient, asset);
  if (CanSendMessage()) SendMessageToServer(lumeran::Book(lumeran::TBookRequest::UnsubscribeMini, asset));
}

void TLumeranClientProcessor::RefreshSubscribeMiniBook(const TAssetIdentifier& a_AssetID) {
  Log("TLumeranClientProcessor.RefreshSubscribeBook: " + a_AssetID.ToString());
  if (m_lstMiniBookClient.IndexOf(ServerID(a_AssetID)) < 0) return;
  UnsubscribeMiniBook(a_AssetID);
  SubscribeMiniBook(a_AssetID, false);
}

// Best offers

void TLumeranClientProcessor::SubscribeTinyBook(const TAssetIdentifier& a_AssetID) {
  m_ssrTinyBook->Send(a_AssetID, a_AssetID);
}

TSendAnswer TLumeranClientProcessor::OnSendTinyBookRequest(int64_t requestID,
                                                           const TAssetIdentifier& AssetID) {
  const auto serverID = ServerID(AssetID, IsReplayExchange(AssetID.nBolsa), "SubscribeTinyBook ");
  if (!serverID) return TSendAnswer::NotSent;
  const auto log = [&](std::string_view result, const std::string& more = {}) {
    Log("TLumeranClientProcessor.SubscribeTinyBook: " + std::string(result) + AssetID.ToString() +
        (*serverID == AssetID ? "" : "(" + serverID->ToString() + ")") +
        " RequestID=" + std::to_string(requestID) + more);
  };
  TTickerRegister& asset = GetAssetRegister(*serverID);
  if (!asset.m_bAssetIsValid) {
    log("[InvalidAsset] | ");
    return TSendAnswer::Cancel;
  }
  const bool subscribed = asset.m_ssTinyBookState == TSubscriptionState::ssSubscribed;
  if (subscribed || !CanSendMessage()) {  // it is remembered, and asked for after the next login
    if (!subscribed) asset.m_ssTinyBookState = TSubscriptionState::ssUnsubscribed;
    log("[Failed] | ", " | bCancel= " + BoolToText(subscribed) + " | " + GetStateText());
    return TSendAnswer::Cancel;
  }
  if (!MaySubscribe(*serverID)) return TSendAnswer::NotSent;
  CountSubscriber(m_nTinyBookSubscriberCount);
  const bool sent = SendWhole(lumeran::SubscribeTinyBook(requestID, *serverID));
  asset.m_ssTinyBookState = sent ? TSubscriptionState::ssSubscribed : TSubscriptionState::ssUnsubscribed;
  log(sent ? "[Success] | " : "[SocketFail] | ");
  return sent ? TSendAnswer::Sent : TSendAnswer::NotSent;
}

void TLumeranClientProcessor::UnSubscribeTinyBook(const TAssetIdentifier& a_AssetID) {
  m_ssrTinyBook->Cancel(a_AssetID);
  const TAssetIdentifier serverID = ServerID(a_AssetID);
  TTickerRegister* const asset = FindRegister(serverID);
  if (!asset || !SubscriptionStateIsActive(asset->m_ssTinyBookState)) return;
  asset->m_ssTinyBookState = TSubscriptionState::ssInactive;
  if (CanSendMessage()) {
    SendMessageToServer(lumeran::UnsubscribeTinyBook(serverID));
    Log("TLumeranClientProcessor.UnsubscribeTinyBook : " + a_AssetID.ToString() + "(" + serverID.ToString() +
        ")");
  }
  DropAssetRegister(serverID);
}

// Implied volatility and price tunnels

void TLumeranClientProcessor::SubscribeIVRank(const TIVRankRequest& Request) {
  const auto serverID =
      ServerID(Request.AssetID, IsReplayExchange(Request.AssetID.nBolsa), "SubscribeIVRank ");
  if (!serverID) return;
  TTickerRegister& asset = GetAssetRegister(*serverID);
  if (!asset.m_bAssetIsValid) {
    return Log("TLumeranClientProcessor.SubscribeIVRank: [InvalidAsset] | " + Request.AssetID.ToString());
  }
  const auto known = asset.m_dctIVRankState.find(Request.GetKey());
  const auto state = known == asset.m_dctIVRankState.end() ? TSubscriptionState::ssInactive : known->second;
  if (Request.bSubscribe ? state == TSubscriptionState::ssSubscribed : !SubscriptionStateIsActive(state))
    return;
  TIVRankRequest request = Request;
  request.AssetID = *serverID;
  SendIVRank(asset, request);
}

void TLumeranClientProcessor::SendIVRank(TTickerRegister& asset, TIVRankRequest request) {
  TSubscriptionState& state = asset.m_dctIVRankState[request.GetKey()];
  state = request.bSubscribe ? TSubscriptionState::ssUnsubscribed : TSubscriptionState::ssInactive;
  const std::string text =
      request.AssetID.ToString() + " IVRankType=" + IVRankSubscribeTypeToString(request.stType) +
      (request.stType == TIVRankSubscribeType::stMaturity ? " Maturity=" + DateToLogString(request.dtMaturity)
                                                          : "");
  if (!CanSendMessage()) {
    return Log("TLumeranClientProcessor.SubscribeIVRank: [Failed] | " + text +
               " State=" + SubscriptionStateToString(state) + " |" + GetStateText());
  }
  if (request.bSubscribe && !MaySubscribe(request.AssetID)) return;
  if (SendWhole(lumeran::IVRank(request)) && request.bSubscribe) state = TSubscriptionState::ssSubscribed;
  Log("TLumeranClientProcessor.SubscribeIVRank: [Success] | " + text +
      " State=" + SubscriptionStateToString(state));
}

void TLumeranClientProcessor::UnsubscribeAllIVRanks(const TAssetIdentifier& a_AssetID) {
  const TAssetIdentifier serverID = ServerID(a_AssetID);
  TTickerRegister* const asset = FindRegister(serverID);
  if (!asset) return;
  for (const auto& [key, state] : std::unordered_map(asset->m_dctIVRankState)) {
    if (SubscriptionStateIsActive(state))
      SendIVRank(*asset, {.AssetID = serverID, .stType = key.stType, .dtMaturity = key.dtMaturity});
  }
  DropAssetRegister(serverID);
}

void TLumeranClientProcessor::SubscribeTunnel(const TAssetIdentifier& a_AssetID) {
  const TAssetIdentifier serverID = ServerID(a_AssetID);
  TTickerRegister& asset = GetAssetRegister(serverID);
  const auto log = [&](std::string_view result) {
    Log("TLumeranClientProcessor.SubscribeTunnel: " + std::string(result) + a_AssetID.ToString());
  };
  if (!asset.m_bAssetIsValid) return log("[InvalidAsset] | ");
  if (asset.m_TunnelState == TSubscriptionState::ssSubscribed) return;
  asset.m_TunnelState = TSubscriptionState::ssUnsubscribed;
  if (!CanSendMessage()) return log("[Failed] |");
  if (!MaySubscribe(serverID)) return;
  if (SendWhole(lumeran::Tunnel(true, serverID))) asset.m_TunnelState = TSubscriptionState::ssSubscribed;
  log("[Success] |");
}

void TLumeranClientProcessor::UnSubscribeTunnel(const TAssetIdentifier& a_AssetID) {
  const TAssetIdentifier serverID = ServerID(a_AssetID);
  TTickerRegister* const asset = FindRegister(serverID);
  const auto log = [&](std::string_view result) {
    Log("TLumeranClientProcessor.UnSubscribeTunnel: " + std::string(result) + a_AssetID.ToString());
  };
  if (!asset) return log("[TickerNotFound] | ");
  if (!SubscriptionStateIsActive(asset->m_TunnelState)) return;
  asset->m_TunnelState = TSubscriptionState::ssInactive;
  if (!CanSendMessage()) return log("[Failed] | ");
  SendMessageToServer(lumeran::Tunnel(false, serverID));
  log("[Success] | ");
}

}  // namespace kestro
