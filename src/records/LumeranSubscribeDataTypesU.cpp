#include "records/LumeranSubscribeDataTypesU.h"

namespace kestro {

std::string FrequencySerieUpdateToString(TFrequencySerieUpdate frequency) {
  constexpr TCodeName kNames[] = {{0, "RealTime"}, {1, "50ms"},  {2, "100ms"},  {3, "150ms"},
                                  {4, "200ms"},    {5, "250ms"}, {6, "300ms"},  {7, "350ms"},
                                  {8, "400ms"},    {9, "450ms"}, {10, "500ms"}, {11, "Unknown"}};
  return CodeToName(kNames, frequency);
}

std::string TDataSerieSubscribeRequest::ToString() const {
  return DataSerieID.ToString() + " Frequency=" + FrequencySerieUpdateToString(fsuFrequency);
}

}  // namespace kestro
