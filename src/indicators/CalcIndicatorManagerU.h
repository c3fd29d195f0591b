#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "indicators/CalcIndicatorU.h"
#include "indicators/ICalcIndicatorManager.h"
#include "series/CalcAdjustmentDataU.h"

namespace kestro {

// Makes an indicator, before its Init().
using TCreateCalcIndicator = std::shared_ptr<TCalcIndicatorData> (*)(TCalcIndicatorParts);
// How those of a kind are made; null when the library cannot compute them. Changed by tests alone.
using TFindCalcIndicator = TCreateCalcIndicator (*)(IndicatorType);
extern constinit TFindCalcIndicator g_FindCalcIndicator;

// Whoever asks for the same thing shares one indicator, and all indicators over a series share its cursor.
// Both live as long as somebody holds them.
class TCalcIndicatorManager final : public ICalcIndicatorManager {
 public:
  explicit TCalcIndicatorManager(TCalcData& a_Data) : m_Data(a_Data) {}

  void Request(RequestSerieRec Request) override;
  void Unrequest(const RequestSerieRec& Request) override;
  void FullProgressAll() override;
  void ContinueCalc(int32_t a_nID) override;
  size_t IndicatorCount() const override { return m_lstRequests.size(); }
  double AdjustmentPrice() const override { return m_AdjustmentData ? m_AdjustmentData->AdjustPrice() : 0; }
  std::map<IndicatorType, bool> CalcIndicatorCompare(const std::vector<IndicatorType>& a_lstIndType) override;
  void NotifyFrequencyChanged(const TDataSerieIdentifier& a_DataSerieID,
                              TFrequencySerieUpdate a_fsuFrequency) override;

  // Null where it cannot be computed. `a_nID`: who wants it on the connector thread, -1 for nobody there. The
  // last one who asks gets the values. It is kept until it was unrequested as often as it was requested.
  std::shared_ptr<TCalcIndicatorData> RequestIndicatorDataSerie(
      int32_t a_nID, const TIntervalTicker& Interval, IndicatorType a_itpIndicator,
      std::vector<ParamRec> a_lstParam, const std::optional<TAssetIndexer>& a_AssetIndexer);
  void UnrequestIndicatorDataSerie(int32_t a_nID);
  // By its ID on the calculation thread, or by who gets its values. Null: there is none.
  std::shared_ptr<TCalcIndicatorData> FindIndicator(int32_t a_nID);
  std::shared_ptr<TCustomCalcPriceSGDB> RequestPriceSGDB(const TIntervalTicker& Interval,
                                                         const std::optional<TAssetIndexer>& a_AssetIndexer);

  // The settlement price, for futures alone.
  void RequestAdjustmentData();
  void UnRequestAdjustmentData();
  const TCalcAdjustmentData* AdjustmentData() const {
    return m_AdjustmentData.get();
  }  // null: nobody wants it

 private:
  struct TRequest {
    int32_t nMainID = -1;
    std::shared_ptr<TCalcIndicatorData> Indicator;
  };

  std::shared_ptr<TCalcIndicatorData> CreateCalcIndicator(int32_t a_nMainID, const TIntervalTicker& Interval,
                                                          IndicatorType a_itpIndicator,
                                                          std::vector<ParamRec> a_lstParam,
                                                          const std::optional<TAssetIndexer>& a_AssetIndexer);
  bool ShouldReleaseMemory(const TCalcIndicatorData& indicator);

  TCalcData& m_Data;
  int32_t m_nAdjustRequest = 0;
  std::unique_ptr<TCalcAdjustmentData> m_AdjustmentData;
  std::vector<std::weak_ptr<TCustomCalcPriceSGDB>> m_lstSGDBs;
  std::vector<std::weak_ptr<TCalcIndicatorData>> m_lstIndicators;
  std::vector<TRequest> m_lstRequests;  // those that were not taken back
};

// The series that the parameters name for an indicator shown on the base: of another asset or of another
// interval. The base itself when they name none.
std::shared_ptr<TCustomCalcSGDB> RequestCustomSerie(const std::vector<ParamRec>& lstParams,
                                                    const std::shared_ptr<TCustomCalcSGDB>& Base);

}  // namespace kestro
