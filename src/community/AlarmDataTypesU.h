#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"
#include "records/DataSerieRecords.h"
#include "records/MarketCodes.h"

// Alarms that the server watches for the user: prices, drawn lines and times of day.
namespace kestro {

KESTRO_CODES(TAlarmRequestType, Get = 1, Create, Remove, Update, CreateTimeAlarm, UpdateTimeAlarm,
             GetUserAlarms, DeleteAllAlarms, Unknown = 255);
KESTRO_CODES(TServerAlarmType, Greater, GreaterOrEqual, Lesser, LesserOrEqual, Breakout, Line, Time);
inline constexpr TServerAlarmType kNoServerAlarmType{255};
KESTRO_CODES(TAlarmStatus, Disabled, Enabled, Triggered, Expired, Rejected, TriggeredToday, EnabledLocally,
             LateRemoval, Unknown = 255);
KESTRO_CODES(TAlarmExtended, NotExtended, ExtendedLeft, ExtendedRight, FullyExtended);
KESTRO_CODES(TAlarmResultCode, crOk, crError, crErrorNotRegistered, crErrorAlarmLimit, crErrorAlarmTarget,
             crErrorInvalidValidity, crErrorInvalidAlarmType, crErrorInvalidMessageID, crErrorInvalidAlarmID,
             crErrorInvalidMessageType, crErrorForwardedMsg, crErrorBrokerNotSupported, crErrorCreateAlarm,
             crErrorGetAlarms, crErrorRemoveAlarm, crErrorUpdateAlarm, crErrorAlarmVariation,
             crErrorInvalidExchange, crErrorInvalidTicker, crErrorProductNotSupported, crEmptyAlarmList,
             crErrorInvalidTime, crErrorCreateTimeAlarm, crErrorInvalidColor, crErrorPlatformAlarmType,
             crErrorInvalidNotify, crErrorInvalidRepeat, crErrorInvalidLevel, crErrorInvalidAdditionalLine,
             crErrorAlarmStartTarget, crErrorAlarmStartDate, crErrorAlarmFactor, crErrorAlarmExtended,
             crErrorInvalidStatus, crErrorAlarmRejected, crErrorServiceUnavailable,
             crErrorExecutionUnavailable);

// What alarms of both kinds have.
struct TAlarmData {
  int64_t nServerAlarmID = 0, nLocalAlarmID = 0;
  TServerAlarmType satServerAlarmType{};
  TAlarmStatus AlarmStatus{};
  std::string strMsg, strSound;
  int32_t clColor = 0;
  bool bNotify = false;
  TAlarmType atKestroAlarmType{};
  uint16_t nLanguage = 0;
  int32_t nRequestID = 0;
};

struct TAssetAlarmDataRec : TAlarmData {
  using TLine = std::array<char, 40>;  // a further line of the drawing, as the server has it

  TAssetIdentifier AssetID;
  // The price, or the end of the line.
  TDateTime dtValidity = 0;
  double dTarget = 0;
  std::string strEmail;
  double dVariation = 0;
  TDateTime dtStartDate = 0;
  double dStartTarget = 0;
  TAlarmExtended aeAlarmExtended{};
  std::vector<TLine> lstLines;
  // The series of the chart on which it was drawn.
  TDataSerieLevel Level{};
  int32_t nOffset = 0, nFactor = 0;
  bool bLogScale = false;
  int32_t nPt1Offset = 0, nPt2Offset = 0;
  // The last time that it fired.
  double dTriggerPrice = 0;
  TDateTime dtTriggerDate = 0;

  std::string ToString() const;
};

struct TTimeAlarmDataRec : TAlarmData {
  TDateTime dtTime = 0;
  bool bRepeat = false;

  std::string ToString() const;
};

struct TAlarmRemoveData {
  int32_t nRequestID = 0;
  int64_t nServerAlarmID = 0;
};
struct TAlarmGetUserAlarmsData {
  int32_t nRequestID = 0;
  TDateTime dtLastUpdate = 0;  // 0: the whole history
};
struct TAlarmPlainData {
  int32_t nRequestID = 0;
};

// The number of the request is that of its data.
struct TAlarmRequest {
  using TData = std::variant<TAlarmPlainData, TAssetAlarmDataRec, TTimeAlarmDataRec, TAlarmRemoveData,
                             TAlarmGetUserAlarmsData>;
  TAlarmRequestType alrtType = TAlarmRequestType::Unknown;
  TData pData;

  int32_t RequestID() const;
  bool HasRightData() const;  // for its type
  std::string ToString() const;
};

struct TAlarmOpResultRec {
  int32_t nRequestID = -1;
  int64_t nServerAlarmID = -1;
  TAlarmResultCode crResult{};
  int32_t nAlarmLimit = -1, nAlarmRemain = -1;
  std::string strErrorMsg;

  std::string ToString() const;
};

struct TAlarmTriggeredRec {
  int64_t nServerAlarmID = 0;
  double dTargetPrice = 0, dVariation = 0, dTriggerPrice = 0;
  uint8_t AlarmType = 0;
  TAssetIdentifier AssetID = TAssetIdentifier::Empty();
  TDateTime dtTriggerDate = 0;

  std::string ToString() const;
};

struct TTimeAlarmTriggeredRec {
  int64_t nServerAlarmID = 0;
  TServerAlarmType satServerAlarmType{};
  std::string strMsg;
  TDateTime dtTime = 0;
  bool bRepeat = false;

  std::string ToString() const;
};

// All alarms of the user, in the order of the server.
using TUserAlarm = std::variant<TAssetAlarmDataRec, TTimeAlarmDataRec>;

}  // namespace kestro
