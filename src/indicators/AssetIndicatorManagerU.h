#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "indicators/IAssetIndicatorManager.h"
#include "indicators/IndicatorDataU.h"
#include "logging/ListSubscriberU.h"
#include "records/AssetNotifiableU.h"

namespace kestro {

class TAsset;
class TCustomAsset;

// Whether the exchange settles the asset each day: a future, or the replay of one.
bool HasSettlementPrice(const TCustomAsset& asset);

class IAdjustmentDataNotifiable {
 public:
  virtual void OnAdjustmentChanged() = 0;

 protected:
  ~IAdjustmentDataNotifiable() = default;
};

// The settlement price of a future.
class TAdjustmentData final {
 public:
  explicit TAdjustmentData(const TAsset& asset) : m_Asset(asset) {}

  double Adjustment() const { return m_dAdjustPrice; }
  bool IsPreview() const { return m_bPreview; }  // the exchange has not published it yet
  void AddNotifiable(IAdjustmentDataNotifiable* a_Notifiable) { m_lstNotifiable.Add(a_Notifiable); }
  void RemoveNotifiable(IAdjustmentDataNotifiable* a_Notifiable) { m_lstNotifiable.Remove(a_Notifiable); }
  void NewAdjustmentData(double dAdjustPrice, bool bPreview);

 private:
  const TAsset& m_Asset;
  TListSubscriber<IAdjustmentDataNotifiable> m_lstNotifiable;
  double m_dAdjustPrice = 0;
  bool m_bPreview = true;
};

// The indicators that are shown of an asset, on the connector thread. One that nobody shows any more stays
// for a minute, since somebody may come back to it.
class TAssetIndicatorManager final : public IAssetIndicatorManager, private IAssetReleasable {
 public:
  explicit TAssetIndicatorManager(TAsset& Asset);
  ~TAssetIndicatorManager() override;

  TIndicatorData& AddIndicator(std::unique_ptr<TIndicatorData> Indicator);
  void ReleaseIndicatorDataSerie(const TIndicatorData& Indicator);
  void ReleasePending();                               // at once
  TIndicatorData* FindIndicator(int32_t a_nID) const;  // also one that is to go
  size_t IndicatorCount() const { return m_lstIndicators.size(); }
  TAdjustmentData* AdjustmentData() const { return m_AdjustmentData.get(); }  // null unless it is a future
  // Everything is loaded again, or only what the after-market is part of.
  void ResetIndicatorsProgress(bool a_bAfterMarket);

  void AddIndicatorSerie(IndicatorResultRec Result) override;
  void AddIndicatorProgress(int32_t nID, int32_t nProgress) override;
  void AddAdjustmentData(double dAdjust, bool bPreview) override;
  // Hands results of one indicator to it:
  //
  //   manager.AddResults(&TBoletadaData::AddBoletada, std::move(results));
  //
  // They are dropped when there is none, or when it is of another kind.
  template <class Data, class Result>
  void AddResults(void (Data::*add)(std::vector<Result>), std::vector<Result> results) {
    Data* const data = results.empty() ? nullptr : dynamic_cast<Data*>(FindIndicator(results.front().nID));
    if (data) (data->*add)(std::move(results));
  }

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
