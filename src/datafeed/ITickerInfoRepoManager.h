#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>
#include <vector>

#include "records/MarketRequestRecords.h"

namespace kestro {

// Knows on which exchange a ticker is traded, and asks the servers about those that it doesn't know yet, one
// at a time. May be asked and told from any thread.
class ITickerInfoRepoManager {
 public:
  virtual uint8_t GetBolsa(std::string_view strTicker) = 0;  // a blank as long as it is not known
  // For the market-data clients: takes the answer to any search for tickers.
  virtual void ServerTickerList(const std::vector<TickerListItem>& a_lstList) = 0;

 protected:
  ~ITickerInfoRepoManager() = default;
};

inline constinit std::atomic<ITickerInfoRepoManager*> g_TickerInfoRepo{nullptr};

void CreateTickerInfoRepo();
void DestroyTickerInfoRepo();

}  // namespace kestro
