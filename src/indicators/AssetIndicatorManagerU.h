#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "indicators/IAssetIndicatorManager.h"
#include "indicators/IndicatorDataU.h"
#include "logging/ListSubscriberU.h"
#include "records/AssetNotifiableU.h"

namespace kestro {

class TCustomAsset;

// Whether the exchange settles the asset each day: a future, or the replay of one.
bool HasSettlementPrice(const TCustomAsset& asset);

class IAdjustmentDataNotifiable {
 public:
  virtual void OnAdjustmentChanged() = 0;

 protected:
  ~IAdjustmentDataNotifiable() = default;
};

// The settlement price of a future. The calculation thread is asked for it while it has subscribers.
class TAdjustmentData final {
 public:
  explicit TAdjustmentData(const TAsset& asset) : m_Asset(asset) {}
  ~TAdjustmentData() { Unrequest(); }
  TAdjustmentData(const TAdjustmentData&) = delete;
  TAdjustmentData& operator=(const TAdjustmentData&) = delete;

  double Adjustment() const { return m_dAdjustPrice; }
  bool IsPreview() const { return m_bPreview; }  // the exchange has not published it yet
  void AddNotifiable(IAdjustmentDataNotifiable* a_Notifiable);
  void RemoveNotifiable(IAdjustmentDataNotifiable* a_Notifiable);
  void NewAdjustmentData(double dAdjustPrice, bool bPreview);

 private:
  void Unrequest();

  const TAsset& m_Asset;
  TListSubscriber<IAdjustmentDataNotifiable> m_lstNotifiable;
  bool m_bRequested = false;
  double m_dAdjustPrice = 0;
  bool m_bPreview = true;
};

// The indicators that are shown of an asset, on the connector thread. One that nobody shows any more stays
// for a minute, since somebody may come back to it.
class TAssetIndicatorManager final : public IAssetIndicatorManager, private IAssetReleasable {
 public:
  explicit TAssetIndicatorManager(TAsset& Asset);
  ~TAssetIndicatorManager() override;

  // For somebody who shows it until he releases it. Those who want the same share it; the first one has the
  // calculation thread asked for it. The request needs no ID.
  TIndicatorData& GetIndicatorDataSerie(RequestSerieRec Request, IIndicatorSubscriber* Subscriber);
  // Answers whether others go on with it. If not, it need not stay when immediate.
  bool ReleaseIndicatorDataSerie(TIndicatorData& Indicator, IIndicatorSubscriber* Subscriber,
                                 bool bImmediate);
  bool HasIndicator(IndicatorType itpIndicator) const;

  TIndicatorData& AddIndicator(std::unique_ptr<TIndicatorData> Indicator);
  TIndicatorData* FindIndicator(int32_t a_nID) const;  // also one that is to go
  size_t IndicatorCount() const { return m_lstIndicators.size(); }
  TAdjustmentData* AdjustmentData();  // null unless it is a future

  void AddResults(TIndicatorResults Results) override;
  std::string IndicatorName(int32_t nID) const override;
  void AddIndicatorProgress(int32_t nID, int32_t nProgress) override;
  void AddAdjustmentData(double dAdjust, bool bPreview) override;
  double AdjustmentPrice() const override { return m_AdjustmentData ? m_AdjustmentData->Adjustment() : 0; }
  void ResetIndicatorsProgress(bool a_bAfterMarket) override;
  void ReleasePending() override;

 private:
  struct PendingReleaseRec {
    std::unique_ptr<TIndicatorData> Indicator;
    int64_t nRelease = 0;  // when that was asked for (HighResNowNs)
  };
  bool ReleaseObjects() override;

  TAsset& m_Asset;
  std::vector<std::unique_ptr<TIndicatorData>> m_lstIndicators;
  std::vector<PendingReleaseRec> m_lstPendingRelease;
  std::unique_ptr<TAdjustmentData> m_AdjustmentData;
};

}  // namespace kestro
