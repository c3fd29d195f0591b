#pragma once

#include <memory>

#include "core/GlobalTimeUtilsU.h"

namespace kestro {

class ICalcData;
class IDataChecker;
class IPlayerTradeManager;
class TCalcAsset;
class TCalcDaemon;

// Anything else that lives as long as the calculation thread.
class ICalcPart {
 public:
  virtual ~ICalcPart() = default;
};

// How the calculation thread makes what works beside the assets, on that thread. An empty entry, and one that
// answers nothing, stand for what the library doesn't have.
struct TCalcParts {
  std::unique_ptr<IPlayerTradeManager> (*PlayerTradeManager)(TCalcDaemon& daemon) = nullptr;
  std::unique_ptr<IDataChecker> (*DataChecker)() = nullptr;
  std::unique_ptr<ICalcPart> (*ZerediDataManager)() = nullptr;
  // The series of an asset; of a replay with its date, else 0.
  std::unique_ptr<ICalcData> (*Data)(TCalcDaemon& daemon, TCalcAsset& asset, TDateTime dtReplay) = nullptr;
};
extern constinit TCalcParts g_CalcParts;  // filled in series/CalcParts.cpp, changed by tests alone

}  // namespace kestro
