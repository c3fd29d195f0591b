#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "platform/Thread.h"
#include "records/AssetDataTypesU.h"

// What market-data and replay clients are asked for, where no other record says it.
namespace kestro {

struct TAgentSummaryRequest {
  uint8_t nBolsa = 0;
  TDateTime dtStartDate = 0, dtEndDate = 0;
};

// The trades of one agent.
struct TPlayerRequest {
  uint8_t nBolsa = 0;
  int32_t nAgent = 0;
  TDateTime dtStartDate = 0, dtEndDate = 0;
};

struct TAssetRankingListRequest {
  platform::WindowId hWinHandle = 0;  // gets the answer
  uint8_t nBolsa = 0;
};

struct TSubscribeAssetRankingParam {
  std::string strRanking;
  uint8_t nBolsa = 0;
};

struct TExchangeRankingRequest {
  uint16_t nRankID = 0;
  bool bSubscribe = false;
};

// The assets of one exchange whose trades are written to files. The first line is "1" while that is on, the
// second the folder; then follow the keys of the assets.
struct TVintrelExportConfig {
  std::vector<std::string> lstAssets;
  uint8_t nExchange = 0;  // 0: every one
};

// ---- Replays

struct TReplayRequestParam {
  TAssetIdentifier AssetID;
  TDateTime dtDate = 0;
};

struct TReplayStatusRequest {
  uint8_t nBolsa = 0;
  int32_t nReplayID = 0;
};

struct TReplayRoomRequestParam {
  std::string strRoomName;
  uint8_t nExchange = 0;
};

struct TReplayClockRec {
  TDateTime dtDate = 0, dtLastSignalReceived = 0;
  bool bReplayPlaying = false;
  double dReplaySpeed = 0;
};

}  // namespace kestro
