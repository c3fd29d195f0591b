#pragma once

#include <memory>

#include "assets/AssetQuoteU.h"
#include "assets/CustomAssetU.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/RoutingCodes.h"

namespace kestro {

class IAssetIndicatorManager;
class TData;

// An asset of the connector thread, made and kept by the data loader. Ask that for it and keep no pointer
// beyond the call.
class TAsset : public TCustomAsset {
 public:
  // The managers must outlive the asset.
  TAsset(TAssetIdentifier AssetID, const TExchangeManager& a_ExchangeManager,
         const TCustomAfterDateManager& a_AfterDateManager);
  ~TAsset() override;

  TAssetQuote& GetQuote() override { return m_Quote; }
  const TAssetQuote& Quote() const { return m_Quote; }
  void RefreshCotations() { m_Quote.NotifyCotationChange(); }
  TData* Data() const { return m_Data.get(); }  // series and studies; null in a library for hosts
  void SetData(std::unique_ptr<TData> data);
  IAssetIndicatorManager* Indicators() const { return m_Indicators.get(); }  // null in a library for hosts
  void SetIndicators(std::unique_ptr<IAssetIndicatorManager> indicators);
  void AddPriceUpdateList(
      const std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>>& a_lstUpdate) override;

  // The limit that a market order is sent with, and the price from which that is measured. 0: there is none.
  double PriceForMarketOrder(TKrellOrderSide side) const;
  double GetRefPriceForMarketOrder(TKrellOrderSide side) const;

  // `bIsPaint`: asked to show it, again and again; leaves out the log line about a missing validity.
  bool IsExpired(bool bIsPaint) const;
  bool HasValidDataFromServer() const;
  bool IsDeferred() const;  // the exchange publishes its data late
  int32_t CurrencyDisplayDigits() const;
  int32_t GetDaysForTrades();  // how many sessions of trades are worth asking for
  // All that watch an asset want each change.
  static constexpr TFrequencySerieUpdate GetDesiredFrequency() { return TFrequencySerieUpdate::fsuRealTime; }

 private:
  TAssetQuote m_Quote;
  std::unique_ptr<TData> m_Data;
  std::unique_ptr<IAssetIndicatorManager> m_Indicators;
  int64_t m_nAverageTradesInMonth = 0;  // a day; 0: not known yet
};

// The asset if the data loader has it; makes none.
TAsset* GetMainAsset(const TAssetIdentifier& AssetID);

}  // namespace kestro
