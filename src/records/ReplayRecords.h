#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"
#include "records/DataSerieRecords.h"
#include "records/MarketCodes.h"

namespace kestro {

// ---- Replay of past sessions

KESTRO_CODES(TDaysRequestInterval, driMonth, driYear);
inline std::string DaysRequestIntervalToString(TDaysRequestInterval interval) {
  return CodeToShortName(interval, "dri");
}

// An asset in replay. It has an identifier of its own there.
struct TReplayAsset {
  TAssetIdentifier TranslatedAssetID, OriginalAssetID;
  int32_t nReplayID = 0;
  bool bActive = false;
  TDateTime dtReplayDate = 0;
  TAssetIdentifier RefAssetID;
  TReplayStatus Status{};
  int32_t nSpeed = 0;
};

struct ActiveReplayRec : TReplayAsset {
  TDateTime dtGoToStart = 0, dtGoToEnd = 0;
  bool bHasToDelete = false;
};

struct ReplayRequestResultRec {
  TAssetIdentifier AssetID;
  int32_t nReplayID = 0;
  bool bResult = false;
  std::string strMsg;
};

struct ReplayActionRequestRec {
  uint8_t nExchange = 0;
  int32_t nReplayID = 0;
  TReplayAction Action{};
  int32_t nSpeed = 0;
  TDateTime dtDate = 0;
  int32_t nAgentID = 0;
};

struct ReplayActionRequestResultRec : ReplayRequestResultRec {
  TReplayAction Action{};
  int32_t nSpeed = 0;
  TDateTime dtDate = 0;
};

// Progress in percent.
struct ReplayStatusResultRec {
  uint8_t nExchange = 0;
  int32_t nReplayID = 0;
  TReplayStatus Status{};
  int32_t nProgress = 0, nSpeed = 0;
  TDateTime dtStart = 0;
};

// Asks on which days of a month or a year assets can be replayed.
struct DaysRequestRec {
  std::vector<TAssetIdentifier> arrAssetID;
  TDateTime dtDate = 0;
  TDaysRequestInterval driInterval{};
};

struct DaysRequestResultRec {
  int32_t nResult = 0;
  TDaysRequestInterval drInterval{};
  TDateTime dtDate = 0;
};

// ---- Rooms in which several clients follow one replay

struct ReplayRoomAssetItem : TReplayAsset {
  int32_t nProgress = 0;
};

struct ReplayRoomActionRequestRec {
  std::string strRoomID;
  uint8_t nExchange = 0;
  TReplayRoomAction Action{};
  std::string strClientID;
  int32_t nReplayID = 0;
};

struct ReplayRoomRequestResultRec {
  std::string strID;
  bool bResult = false;
  std::string strMsg;
};

struct ReplayRoomActionResultRec {
  std::string strRoomID;
  TReplayRoomAction Action{};
  bool bResult = false;
  std::string strMsg;
};

// bClient: this client is a guest.
struct ReplayRoomStatusResultRec {
  std::string strRoomName;
  std::string strRoomID;
  bool bClient = false;
};

struct ReplayRoomListItem {
  std::string strRoomName;
  std::string strRoomID;
};

struct ReplayRoomClientItem {
  std::string strName;
  std::string strID;
};

// ---- Comparing local series with the server

// One day of a series file.
struct DataSerieCheckDay {
  TDateTime dtDate = 0;
  TQuoteIdentifier qidLastLocal;
  uint32_t nChecksum = 0;
  int64_t nFilePos = 0, nSize = 0;
  bool bPriorToFirstTrade = false;
};

// What the server says about a series.
struct DataSerieChecksumAssetRec {
  TDataSerieIdentifier DataSerieID;
  TDateTime dtStart = 0;
  TQuoteIdentifier qidLastServ;
  std::vector<DataSerieCheckDay> lstChecksum;
};

struct DataSerieChecksumRequest {
  TDataSerieIdentifier DataSerieID;
  TDateTime dtStart = 0;
  uint32_t ThreadID = 0;
  int32_t nRebuildCount = 0;
  TDateTime dtFirstDaily = 0, dtFirstTrade = 0;
};

// lstFix are the days to fetch again.
struct AssetCheckResult {
  TDataSerieIdentifier DataSerieID;
  std::vector<DataSerieCheckDay> lstChecksum;
  std::vector<DataSerieCheckDay> lstFix;
  bool bServerEmpty = false;
};

// One file of a paged series.
struct TDataSerieFile {
  std::string FileName;
  TQuoteIdentifier FirstQuoteID;
  TDateTime Date = 0;
  int64_t ItemIndexStart = 0, ItemCount = 0;
  std::vector<std::vector<uint8_t>> Frames;
  int64_t FrameCount = 0, InvalidFrameCount = 0, Checksum = 0;
  std::string SourceFile;
  bool DelayedCopy = false;
};

}  // namespace kestro
