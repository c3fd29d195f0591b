#pragma once

#include <memory>

#include "assets/CustomAssetU.h"
#include "calc/CalcAssetQuoteU.h"
#include "calc/ICalcData.h"

namespace kestro {

// An asset of the calculation thread, made and kept by the calc data loader. As long as it is there the
// server sends its daily values, its best offers and its state of trading; while nobody watches the asset,
// that is parked.
class TCalcAsset final : public TCustomAsset {
 public:
  // The managers must outlive the asset.
  TCalcAsset(TAssetIdentifier AssetID, const TExchangeManager& a_ExchangeManager,
             const TCustomAfterDateManager& a_AfterDateManager, bool a_bManualTinyBookSubs);
  ~TCalcAsset() override;

  TCalcAssetQuote& GetQuote() override { return m_Quote; }
  void AddDescription(const TNewTickerInfo& Info) override;

  ICalcData* Data() const { return m_Data.get(); }  // null where no series are kept
  void SetData(std::unique_ptr<ICalcData> data) { m_Data = std::move(data); }
  const TCustomAfterDateManager& Sessions() const { return m_AfterDateManager; }
  bool IsIndex() const;
  int32_t GetDaysForTrades();  // how many sessions of trades are worth asking for

  void SubscribeDailySerie();
  bool UnsubscribeDailySerie();  // false when something else needs it
  bool IsParked() const { return m_bUnsubscribedFromDaily; }
  void RequestIVRankSubscription(const TIVRankRequest& Request);
  void RequestTunnelSubscription(bool a_bSubscribe);

 private:
  TDataSerieIdentifier DailySerie() const { return {GetAssetID(), TDataSerieLevel::Day, 1, 1}; }

  void SubscribeSerie();

  TCalcAssetQuote m_Quote;
  std::unique_ptr<ICalcData> m_Data;  // its series follow the quote as long as they live
  bool m_bUnsubscribedFromDaily = false;
  int64_t m_nAverageTradesInMonth = 0;  // of a day; 0: not known
};

}  // namespace kestro
