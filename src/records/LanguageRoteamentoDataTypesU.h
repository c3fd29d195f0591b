#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/SecurityUtilsU.h"
#include "core/TranslatorU.h"
#include "records/KrellOrderRecords.h"
#include "records/LanguageDataTypesU.h"
#include "records/SpecialOrderDataTypesU.h"

// What the order side and the users' automated strategies tell each other, for programs that run such
// strategies: this library runs none.
namespace kestro {

// What users read of these events, by key.
inline std::string LanguageRoteamentoText(std::string_view key) {
  return TTranslator::Translate("LanguageRoteamentoDataTypesU", key);
}

enum class TLanguagePositionOption : uint8_t { lpoBuySell, lpoBuyOnly, lpoSellOnly };
enum class TTickType : uint8_t { ttOnceCandle, ttLimitless };

struct TTimeInterval {
  TDateTime dtBegin = 0, dtEnd = 0;
  bool bZeroPos = false;
  bool bEnabled = false;
};

// A position of the day.
struct LanguageAccountTotalPositionRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  int64_t nWalletID = 0;
  uint8_t ftFeed = 0;
  TAssetIdentifier AssetID;
  int64_t nDailyBuyQtd = 0, nDailySellQtd = 0;
  double dDailyBuyAvgPrice = 0, dDailySellAvgPrice = 0;
  int32_t nTotalOperations = 0;
  int32_t nConsecutiveGain = 0, nConsecutiveLoss = 0;
  double dDailyBrokerage = 0, dOpenBrokerage = 0;
};

struct TPositionLanguage {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  int64_t nWalletID = 0;
  int32_t nLastEventID = 0;
  TAssetIdentifier AssetID;
  int64_t nOpenQtd = 0;
  double dOpenAvg = 0;
  int64_t nOpenOrderBuy = 0, nOpenOrderSell = 0;
  std::optional<LanguageAccountTotalPositionRec> DailyInfo;
};

struct TFullPositionLanguage {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  int64_t nWalletID = 0;
  std::vector<TPositionLanguage> lstWallets;
};

// How a strategy is to trade.
struct LanguageConfigurationRec {
  int64_t nOrderQtd = 0, nLimitQtd = 0;
  int32_t nLimitOrdersInCandle = 0;
  TTickType ttTickType{};
  TLanguagePositionOption lpoPosition{};
  bool bDayTrade = false;
  TDateTime dtStartTime = 0, dtEndTime = 0;
  bool bIsCopilot = false;
  std::string strOCOName;
  bool bCloseOnTime = false;
  TDateTime dtCloseTime = 0;
  bool bStopOnCodeFailed = false, bZeroOnCodeFailed = false;
  bool bStopOnAuction = false, bZeroOnAuction = false;
  bool bStopOnGainLimit = false;
  double dGainLimit = 0;
  bool bStopOnLossLimit = false;
  double dLossLimit = 0;
  bool bCloseOnGainLimit = false;
  bool bStopOnConsecutiveLoss = false;
  int32_t nConsecutiveLoss = 0;
  bool bStopOnMaxOperations = false;
  int32_t nMaxOperations = 0;
  std::optional<StrategyDefinitionRec> OCODefinition;
  bool bClosePendingByTime = false;
  int32_t nTimeToClosePending = 0;
  bool bClosedCandle = false;
  bool bIntervalEnabled = false;
  bool bEvaluateOnReconnect = false;
  bool bRtWaitCandleClose = false;
  bool bExecuteOnlyFirstTick = false;
  uint8_t botOCOType = 0;
  bool bUseOppositeValues = false;
  std::vector<TTimeInterval> lstTimeIntervals;
  bool bTimeEntry = false;
  bool bDisableByFlood = false, bCancelThenZeroByFlood = false;
};

// Starts or pauses a strategy.
struct LanguageStrategySetStatusRec {
  int32_t nRobotID = 0;
  bool bEnabled = false;
  std::string strMessage;
  TSecretText strPassword;  // the routing password, where one is needed
  std::optional<TPositionLanguage> Position;
  bool bManual = false;
  bool bNeedRotPassword = false;
  bool bIsCopilot = false;
  std::optional<LanguageConfigurationRec> Configuration;
};

struct TLanguageSendOrderResultRec {
  std::optional<KrellNewOrderRec> KrellOrder;
  int32_t nRobotID = 0;
  int64_t nNewKestroID = 0;
  std::string strNewCLOrderID;
};

struct LanguageFunctionChangeRec {
  std::string strOldName, strNewName;
  std::shared_ptr<const ILanguageFunctionDescription> Description;
};

}  // namespace kestro
