#include "calc/CalcParts.h"

namespace kestro {

constinit TCalcParts g_CalcParts{
    .PlayerTradeManager = {},
    .AdjustManager = {},
    .DataChecker = {},
    .ZerediDataManager = {},
    .CurrencyConverter = {},
    .Data = {},
};

}  // namespace kestro
