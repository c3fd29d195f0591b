#pragma once

#include <cstdint>

#include "records/DataSerieRecords.h"

namespace kestro {

class TCustomAfterDateManager;

// What a value that has grown since the start of the day, week or month will come to at its end, by the usual
// course of a session. The hours are those in which the session starts and ends. 0 when nothing can be said.
double ProjectPeriodValue(const TAssetIdentifier& AssetID, TDateTime dtTime, double dValue,
                          TDataSerieLevel Level, int32_t nStartHour, int32_t nEndHour,
                          const TCustomAfterDateManager* sessions);

}  // namespace kestro
