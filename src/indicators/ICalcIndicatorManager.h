#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "records/LumeranSubscribeDataTypesU.h"

namespace kestro {

class TCalcData;
struct RequestSerieRec;
enum class IndicatorType : uint16_t;

// Asks for a test of the indicators of an asset.
struct TTestParams {
  TAssetIdentifier AssetID;
  std::vector<IndicatorType> lstIndType;
};

// The indicators over the series of an asset on the calculation thread, for those who want them on the
// connector thread.
class ICalcIndicatorManager {
 public:
  virtual ~ICalcIndicatorManager() = default;
  virtual void Request(RequestSerieRec Request) = 0;  // an indicator, or the settlement price
  virtual void Unrequest(const RequestSerieRec& Request) = 0;
  virtual void FullProgressAll() = 0;            // says once more that all are complete
  virtual void ContinueCalc(int32_t a_nID) = 0;  // does the next step of one that is computed in steps
  virtual size_t IndicatorCount() const = 0;
  virtual double AdjustmentPrice() const = 0;  // for the settlement; 0: nobody wants it, or there is none
  // Whether the indicators of these kinds follow changes as they should.
  virtual std::map<IndicatorType, bool> CalcIndicatorCompare(
      const std::vector<IndicatorType>& a_lstIndType) = 0;
  virtual void NotifyFrequencyChanged(const TDataSerieIdentifier& a_DataSerieID,
                                      TFrequencySerieUpdate a_fsuFrequency) = 0;
};

std::unique_ptr<ICalcIndicatorManager> CreateCalcIndicatorManager(TCalcData& a_Data);
bool ReadsBestOffers(IndicatorType type);  // what users write in the language does

}  // namespace kestro
