#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/DataSerieRecords.h"
#include "records/MarketCodes.h"

// Single trades and the agents behind them.
namespace kestro {

// The exchange cancelled a trade.
struct TradeCancel {
  TDateTime dtDate = 0;
  uint32_t nTradeNumber = 0;
  TAssetIdentifier AssetID;
};

// Whose trades are looked at.
enum class TTradeTypeFilter : uint8_t { tfNone, tfBuyAgent, tfSellAgent };

struct TPlayerTrade {
  TAssetIdentifier AssetID;
  TQuoteIdentifier qidQuoteID;
  double dPrice = 0;
  int64_t nQtd = 0;
  double sVol = 0;  // in money
  int32_t nBuyAgent = 0;
  int32_t nSellAgent = 0;
  TTradeType TradeType{};
};

// The trades of one agent on one exchange.
struct TPlayerSerieIdentifier {
  int32_t nAgent = 0;
  uint8_t nBolsa = 0;

  bool operator==(const TPlayerSerieIdentifier&) const = default;
  std::string ToString() const;  // "85_B"; names its files
};

struct TPlayerTradeCancel {
  TAssetIdentifier AssetID;
  int32_t nAgent = 0;
  TQuoteIdentifier qidQuoteID;
};

struct PlayerHistory {
  int32_t nAgent = 0;
  uint8_t nBolsa = 0;
  std::vector<TPlayerTrade> lstTrades;
};

// What one agent bought and sold.
struct AgentsSummaryItemRec {
  int32_t nAgentID = 0;
  double dFirstValue = 0;  // in money
  int64_t nFirstQtd = 0;
  double dSecondValue = 0;
  int64_t nSecondQtd = 0;

  bool operator==(const AgentsSummaryItemRec&) const = default;
};

// All agents of an exchange.
struct AgentsSummaryRec {
  uint8_t nBolsa = 0;
  int64_t nHeader = 0;
  std::vector<AgentsSummaryItemRec> lstItems;
};

}  // namespace kestro
