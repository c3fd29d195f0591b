/*
 * Fills a table of factories, through which callers get the calculation parts as interfaces and
 * need not know the concrete classes.
 */
#include "calc/CalcParts.h"

#include "assets/DataU.h"
#include "calc/CalcDaemonU.h"
#include "calc/PlayerTradeManagerU.h"
#include "calc/ZerediDataManagerU.h"
#include "series/CalcDataU.h"
#include "series/DataCheckerDaemonU.h"

namespace kestro {

constinit TCalcParts g_CalcParts{
    .PlayerTradeManager = [](TCalcDaemon& daemon) -> std::unique_ptr<IPlayerTradeManager> {
      return std::make_unique<TPlayerTradeManager>(&daemon.Loader());
    },
    .DataChecker = []() -> std::unique_ptr<IDataChecker> { return std::make_unique<TDataCheckerDaemon>(); },
    .ZerediDataManager = []() -> std::unique_ptr<ICalcPart> {
      return std::make_unique<TZerediDataManager>(g_CalcZerediDataManagerHandle);
    },
    .Data = [](TCalcDaemon& daemon, TCalcAsset& asset, TDateTime dtReplay) -> std::unique_ptr<ICalcData> {
      // Tested first because the constructor of TCalcData throws where asset data is not allowed;
      // the caller gets null instead.
      if (!g_bAllowAssetData) return nullptr;
      auto data = std::make_unique<TCalcData>(daemon, asset);
      data->Init(dtReplay);
      return data;
    },
};

}  // namespace kestro
