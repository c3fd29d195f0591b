#pragma once

#include <memory>

#include "records/LumeranSubscribeDataTypesU.h"

namespace kestro {

class TCalcData;
struct RequestSerieRec;

// The indicators over the series of an asset on the calculation thread, for those who want them on the
// connector thread.
class ICalcIndicatorManager {
 public:
  virtual ~ICalcIndicatorManager() = default;
  virtual void Request(RequestSerieRec Request) = 0;  // an indicator, or the settlement price
  virtual void Unrequest(const RequestSerieRec& Request) = 0;
  virtual void FullProgressAll() = 0;
  virtual void NotifyFrequencyChanged(const TDataSerieIdentifier& a_DataSerieID,
                                      TFrequencySerieUpdate a_fsuFrequency) = 0;
};

std::unique_ptr<ICalcIndicatorManager> CreateCalcIndicatorManager(TCalcData& a_Data);

}  // namespace kestro
