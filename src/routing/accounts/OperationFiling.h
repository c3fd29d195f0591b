#pragma once

#include "records/PositionRecords.h"

namespace kestro {

// Puts an operation of a performance report into the list where it belongs: of today, of earlier days or of a
// replay. What changes one that is known is merged into it. False when its replay is over: nothing took it.
bool FileOperation(OperationPerformance Performance, TOperationList& lstToday, TOperationList& lstHistory,
                   TOperationList& lstReplay);

}  // namespace kestro
