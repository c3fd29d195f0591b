#include "indicators/AssetIndicatorManagerU.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "assets/AssetU.h"
#include "calc/IDataManager.h"
#include "dataload/IDataLoader.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

bool HasAfterMarket(const TDataSerieIdentifier& id) {
  using enum TDataSerieLevel;
  constexpr TDataSerieLevel levels[] = {Minute, Aggressor, Lot, Tick, Inversion, Qtd, VarInv};
  return (id.Level == Trade && id.Offset > 1) || std::ranges::find(levels, id.Level) != std::end(levels);
}

}  // namespace

bool HasSettlementPrice(const TCustomAsset& asset) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges &&
         (exchanges->GetReplayOrigExchange(asset.Bolsa()) == 'F' || exchanges->BMFSynthetic(asset.Bolsa()));
}

void TAdjustmentData::NewAdjustmentData(double dAdjustPrice, bool bPreview) {
  if (m_dAdjustPrice == dAdjustPrice && m_bPreview == bPreview) return;
  m_dAdjustPrice = dAdjustPrice;
  m_bPreview = bPreview;
  bool failed = false;
  m_lstNotifiable.Notify(
      {.evFailed =
           [&](const TFailedSubscriber& each) {
             failed = true;
             LogError(fmt::format("TAdjustmentData.NotifySubscribers: nIndex={} Class={} Exception=\"{}\"",
                                  each.nIndex, each.strName, each.strError));
           }},
      [](IAdjustmentDataNotifiable& each) { each.OnAdjustmentChanged(); });
  IDataManager* const manager = g_DataManager;
  if (failed && m_lstNotifiable.Empty() && manager) manager->UnrequestAdjustmentData(m_Asset.GetAssetID());
}

TAssetIndicatorManager::TAssetIndicatorManager(TAsset& Asset) : m_Asset(Asset) {
  if (HasSettlementPrice(Asset)) m_AdjustmentData = std::make_unique<TAdjustmentData>(Asset);
}

TAssetIndicatorManager::~TAssetIndicatorManager() { ReleasePending(); }

TIndicatorData& TAssetIndicatorManager::AddIndicator(std::unique_ptr<TIndicatorData> Indicator) {
  return *m_lstIndicators.emplace_back(std::move(Indicator));
}

void TAssetIndicatorManager::ReleaseIndicatorDataSerie(const TIndicatorData& Indicator) {
  const auto found =
      std::ranges::find(m_lstIndicators, &Indicator, [](const auto& each) { return each.get(); });
  if (found == m_lstIndicators.end()) return;
  m_lstPendingRelease.push_back({std::move(*found), HighResNowNs()});
  m_lstIndicators.erase(found);
  if (IDataLoader* const loader = g_DataLoader) loader->AddReleaseSubscriber(this, m_Asset.GetAssetID());
}

void TAssetIndicatorManager::ReleasePending() {
  m_lstPendingRelease.clear();
  if (IDataLoader* const loader = g_DataLoader) loader->RemoveReleaseSubscriber(this);
}

bool TAssetIndicatorManager::ReleaseObjects() {
  constexpr int64_t kKeep = 60'000'000'000;  // ns
  const int64_t now = HighResNowNs();
  std::erase_if(m_lstPendingRelease,
                [&](const PendingReleaseRec& pending) { return now - pending.nRelease >= kKeep; });
  return m_lstPendingRelease.empty();
}

TIndicatorData* TAssetIndicatorManager::FindIndicator(int32_t a_nID) const {
  for (const auto& indicator : m_lstIndicators) {
    if (indicator->ID() == a_nID) return indicator.get();
  }
  const auto pending = std::ranges::find(m_lstPendingRelease, a_nID,
                                         [](const PendingReleaseRec& each) { return each.Indicator->ID(); });
  return pending == m_lstPendingRelease.end() ? nullptr : pending->Indicator.get();
}

void TAssetIndicatorManager::ResetIndicatorsProgress(bool a_bAfterMarket) {
  for (const auto& indicator : m_lstIndicators) {
    if (!a_bAfterMarket || HasAfterMarket(indicator->DataSerieID())) indicator->SetLoadingProgress(0);
  }
}

// ---- Results

void TAssetIndicatorManager::AddIndicatorSerie(IndicatorResultRec Result) {
  std::vector<IndicatorResultRec> results;
  results.push_back(std::move(Result));
  AddResults(&TIndicatorData::AddSerie, std::move(results));
}
void TAssetIndicatorManager::AddIndicatorProgress(int32_t nID, int32_t nProgress) {
  if (TIndicatorData* const indicator = FindIndicator(nID)) indicator->AddProgress(nProgress);
}
void TAssetIndicatorManager::AddAdjustmentData(double dAdjust, bool bPreview) {
  if (m_AdjustmentData) m_AdjustmentData->NewAdjustmentData(dAdjust, bPreview);
}

}  // namespace kestro
