/*
 * Fills the table of factories for the calculation thread as a constant, ready before dynamic
 * initialization begins; entries left empty must be checked before calling.
 */
#include "calc/CalcParts.h"

#include "calc/PlayerTradeManagerU.h"
#include "calc/ZerediDataManagerU.h"

namespace kestro {

constinit TCalcParts g_CalcParts{
    .PlayerTradeManager = []() -> std::unique_ptr<IPlayerTradeManager> {
      return std::make_unique<TPlayerTradeManager>();
    },
    .DataChecker = {},
    .ZerediDataManager = []() -> std::unique_ptr<ICalcPart> {
      return std::make_unique<TZerediDataManager>(g_CalcZerediDataManagerHandle);
    },
    .Data = {},
};

}  // namespace kestro
