#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

namespace kestro {

struct StrategyDefinitionRec;
struct TAssetIdentifier;

// The strategies that the user has defined, as brokers need them when an order carries one. Called under the
// routing lock.
class ISpecialOrderManager {
 public:
  // Null when there is none of that name.
  virtual const StrategyDefinitionRec* GetStrategyDefinition(std::string_view strName) const = 0;
  // Fills in what the stop definitions say that the rules name. The text lists those that do not exist.
  virtual void PopulateStopRules(StrategyDefinitionRec& OCODefinition, std::string& strMessage) const = 0;
  // Whether gain and loss are far enough from the price; else `strMsg` tells the user why not. Without a
  // definition of the client the one of that name is checked. `dPrice`: of the order, -1 for none.
  virtual bool ValidateGainLoss(int64_t nQtd, const TAssetIdentifier& AssetID,
                                std::string_view strEntyExitStrategy,
                                const StrategyDefinitionRec* ClientDefinition, std::string& strMsg,
                                double dPrice) const = 0;

 protected:
  ~ISpecialOrderManager() = default;
};

inline constinit std::atomic<ISpecialOrderManager*> g_SpecialOrderManager{nullptr};

}  // namespace kestro
