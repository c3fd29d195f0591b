// What the host subscribes to.
#include <utility>

#include "api/ConnectorCallbackManagerU.h"
#include "assets/AssetU.h"
#include "calc/ICalcDaemon.h"
#include "datafeed/IDataFeedManager.h"
#include "dataload/IDataLoader.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {

// From the host's threads

void TConnectorCallbackManager::Subscribe(THostSubject subject, TAssetIdentifier asset) {
  Send({&TConnectorCallbackManager::Add, subject, std::move(asset)});
}
void TConnectorCallbackManager::Unsubscribe(THostSubject subject, TAssetIdentifier asset) {
  Send({&TConnectorCallbackManager::Remove, subject, std::move(asset)});
}
void TConnectorCallbackManager::AddWaitingInfoTicker(TAssetIdentifier asset) {
  Send({&TConnectorCallbackManager::WaitForInfoTicker, {}, std::move(asset)});
}
void TConnectorCallbackManager::KeepAsset(TAssetIdentifier asset) {
  Send({&TConnectorCallbackManager::CreateKeptAsset, {}, std::move(asset)});
}

void TConnectorCallbackManager::Send(THostRequest request) {
  m_Queues->m_mhHostRequest.Send(std::move(request));
}

bool TConnectorCallbackManager::GetHasAssetListCallback() const {
  return m_AssetListCallback.load() || m_AssetListInfoCallback.load() || m_AssetListInfoCallbackV2.load();
}
bool TConnectorCallbackManager::GetHasAdjustHistoryCallback() const {
  return m_AdjustHistoryCallback.load() || m_AdjustHistoryCallbackV2.load();
}

// On the connector thread

void TConnectorCallbackManager::DoHostRequests() {
  if (!HasHostRequests()) return;  // on the road of each trade: one read
  auto& requests = m_Queues->m_mhHostRequest;
  requests.DrainEarly(requests.GetCount(),
                      "TConnectorCallbackManager.DoHostRequests : ", [this](const THostRequest& request) {
                        (this->*request.Do)(request.Subject, request.AssetID);
                      });
}

const TDLLAssetRegister* TConnectorCallbackManager::FindActive(THostSubject subject,
                                                               const TAssetIdentifier& asset) const {
  const TDLLAssetRegister* const found = m_dctAssets.Find(asset);
  return found && found->IsActive(subject) ? found : nullptr;
}

void TConnectorCallbackManager::Add(THostSubject subject, const TAssetIdentifier& AssetID) {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  TDLLAssetRegister& asset = m_dctAssets.Get(AssetID);
  if (dataFeed && subject == THostSubject::Ticker && asset.IsActive(subject) &&
      std::exchange(asset.m_bRefused, false)) {  // it may have become valid since
    return SubscribeToServer(asset);
  }
  if (!dataFeed || asset.IsActive(subject)) return m_dctAssets.RemoveInactive(AssetID);
  if (subject == THostSubject::Ticker) {
    AddAsset(asset);
    return m_dctAssets.RemoveInactive(AssetID);
  }
  asset.SetActive(subject, true);
  switch (subject) {
    case THostSubject::PriceBook:
      return dataFeed->SubscribeMiniBook(AssetID);
    case THostSubject::OfferBook:
      return dataFeed->SubscribeBook(AssetID);
    default:
      asset.m_bWaitsForAdjusts = true;
      return dataFeed->SubscribeAdjustHistory(AssetID, 0, false);
  }
}

void TConnectorCallbackManager::AddAsset(TDLLAssetRegister& asset) {
  constexpr std::string_view kName = "TConnectorCallbackManager.AddAsset";
  IDataLoader* const loader = g_DataLoader;
  asset.m_Asset = loader ? loader->GetAsset(asset.m_AssetID, kName) : nullptr;
  if (!asset.m_Asset) return;
  asset.SetActive(THostSubject::Ticker, true);
  TAssetQuote& quote = asset.m_Asset->GetQuote();
  const bool hasOffers = quote.BuyOfferPrice() != 0 || quote.SellOfferPrice() != 0;
  if (hasOffers || quote.Day().dtDate != 0 || quote.TickerState() != TTickerState::tsStateNone)
    m_Queues->m_mhKnownQuote.Send(asset.m_AssetID);
  quote.AddCotationSubscriber(this, kName);
  quote.AddStateSubscriber(this, kName);
  ExpectOrders(*asset.m_Asset);
  SubscribeToServer(asset);
}

void TConnectorCallbackManager::SubscribeToServer(const TDLLAssetRegister& asset) {
  IDataFeedManager& dataFeed = *g_DataFeeder.load();
  const auto subscribe = [&](const TDataSerieIdentifier& serie) {
    dataFeed.SubscribeDataSerie(serie, TFrequencySerieUpdate::fsuRealTime);
  };
  subscribe(TDataSerieIdentifier::CreateTrade(asset.m_AssetID));
  const bool wasRefused = m_lstNoRoom.erase(asset.m_AssetID) > 0;
  if (asset.m_Asset->IsValid() && !wasRefused) return;  // the rest came with the asset
  subscribe({asset.m_AssetID, TDataSerieLevel::Day, 1, 1});
  dataFeed.SubscribeTinyBook(asset.m_AssetID);
}

void TConnectorCallbackManager::Remove(THostSubject subject, const TAssetIdentifier& AssetID) {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  TDLLAssetRegister* const asset = m_dctAssets.Find(AssetID);
  if (!dataFeed || !asset) return;
  if (subject == THostSubject::Ticker) RemoveQuoteSubscriptions(*asset);
  asset->SetActive(subject, false);
  m_dctAssets.RemoveInactive(AssetID);
  switch (subject) {
    case THostSubject::Ticker:
      return dataFeed->UnSubscribeDataSerie(TDataSerieIdentifier::CreateTrade(AssetID));
    case THostSubject::PriceBook:
      return dataFeed->UnsubscribeMiniBook(AssetID);
    case THostSubject::OfferBook:
      return dataFeed->UnsubscribeBook(AssetID);
    case THostSubject::Adjusts:
      return dataFeed->UnsubscribeAdjustHistory(AssetID);
    case THostSubject::Close:  // stays
      return;
  }
}

void TConnectorCallbackManager::RemoveQuoteSubscriptions(TDLLAssetRegister& asset) {
  asset.m_LastTrade.reset();
  TAsset* const held = std::exchange(asset.m_Asset, nullptr);
  if (!held) return;
  held->GetQuote().RemoveCotationSubscriber(this);
  held->GetQuote().RemoveStateSubscriber(this);
}

void TConnectorCallbackManager::WaitForInfoTicker(THostSubject, const TAssetIdentifier& asset) {
  m_lstWaitingInfoTicker.insert(asset);
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->RequestInfoTicker(asset);
}

void TConnectorCallbackManager::CreateKeptAsset(THostSubject, const TAssetIdentifier& AssetID) {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  IDataLoader* const loader = g_DataLoader;
  TAsset* const kept = loader ? loader->GetAsset(AssetID, "ConnectorLibraryU.GetLastDailyClose") : nullptr;
  if (!kept || !dataFeed) return;
  kept->GetQuote().KeepSubscribed();
  // The host asks until it has the close. Some time later the server needs to send the asset no more.
  ICalcDaemon* const calcDaemon = g_CalcDaemonIntf;
  if (calcDaemon && kept->Quote().CotationSubscriberCount() == 0)
    calcDaemon->AddToUnsubscribeCandidates(AssetID, false);
  TDLLAssetRegister& asset = m_dctAssets.Get(AssetID);
  const bool isAsked = asset.IsActive(THostSubject::Close) && !std::exchange(asset.m_bRefused, false);
  asset.SetActive(THostSubject::Close, true);
  if (!isAsked)
    dataFeed->SubscribeDataSerie({AssetID, TDataSerieLevel::Day, 1, 1}, TFrequencySerieUpdate::fsuRealTime);
}

}  // namespace kestro
