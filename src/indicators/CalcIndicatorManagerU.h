#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "calc/CalcAdjustmentDataU.h"
#include "indicators/CalcIndicatorU.h"
#include "indicators/ICalcIndicatorManager.h"

namespace kestro {

// Whoever asks for the same thing shares one indicator, and all indicators over a series share its cursor.
// Both live as long as somebody holds them.
class TCalcIndicatorManager final : public ICalcIndicatorManager {
 public:
  explicit TCalcIndicatorManager(TCalcData& a_Data) : m_Data(a_Data) {}

  void Request(RequestSerieRec Request) override;
  void Unrequest(const RequestSerieRec& Request) override;
  void FullProgressAll() override;
  void NotifyFrequencyChanged(const TDataSerieIdentifier& a_DataSerieID,
                              TFrequencySerieUpdate a_fsuFrequency) override;

  // Null where there is no such kind. `a_nID`: who wants it on the connector thread, -1 for nobody. It is
  // kept until it was unrequested as often as it was requested.
  std::shared_ptr<TCalcIndicatorData> RequestIndicatorDataSerie(
      int32_t a_nID, const TIntervalTicker& Interval, IndicatorType a_itpIndicator,
      std::vector<ParamRec> a_lstParam, const std::optional<TAssetIndexer>& a_AssetIndexer);
  void UnrequestIndicatorDataSerie(int32_t a_nID);
  // By its ID on the calculation thread, or by the one on the connector thread. Null: there is none.
  std::shared_ptr<TCalcIndicatorData> FindIndicator(int32_t a_nID);
  std::shared_ptr<TCustomCalcPriceSGDB> RequestPriceSGDB(const TIntervalTicker& Interval,
                                                         const std::optional<TAssetIndexer>& a_AssetIndexer);

  // The settlement price, for futures alone.
  void RequestAdjustmentData();
  void UnRequestAdjustmentData();
  const TCalcAdjustmentData* AdjustmentData() const {
    return m_AdjustmentData.get();
  }  // null: nobody wants it

  // Whether the indicators of these kinds follow changes as they should.
  std::map<IndicatorType, bool> CalcIndicatorCompare(std::span<const IndicatorType> a_lstIndType);
  size_t IndicatorCount() const { return m_lstRequests.size(); }

 private:
  TCalcData& m_Data;
  int32_t m_nAdjustRequest = 0;
  std::unique_ptr<TCalcAdjustmentData> m_AdjustmentData;
  std::vector<std::weak_ptr<TCustomCalcPriceSGDB>> m_lstSGDBs;
  std::vector<std::weak_ptr<TCalcIndicatorData>> m_lstIndicators;
  std::vector<std::shared_ptr<TCalcIndicatorData>> m_lstRequests;  // one for each that is not taken back
};

// The series that the parameters name for an indicator shown on the base: of another asset or of another
// interval. The base itself when they name none.
std::shared_ptr<TCustomCalcSGDB> RequestCustomSerie(const std::vector<ParamRec>& lstParams,
                                                    const std::shared_ptr<TCustomCalcSGDB>& Base);

}  // namespace kestro
