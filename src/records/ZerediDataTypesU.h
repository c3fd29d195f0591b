#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "platform/Thread.h"

// The Zeredi figures of an asset: quarterly readings with a forecast (ARRG), and the velocity of its short
// and long trend with their history (ATV).
namespace kestro {

// The windows that keep these figures; 0 while there is none. The calculation thread has one of its own, for
// the ARRG alone. An answer comes as its record; its error as the ticker, a std::string, with a
// TZerediErrorCode in lParam.
inline constinit std::atomic<platform::WindowId> g_ZerediDataManagerHandle{0};
inline constinit std::atomic<platform::WindowId> g_CalcZerediDataManagerHandle{0};

enum class TZerediErrorCode : uint8_t { None = 0, ServerError = 2 };

struct TZerediQuarter {
  TDateTime dtDate = 0;
  double dCompanyQuality = 0, dCompanyDirection = 0, dCompanyAcceleration = 0, dCompanySumAcceleration = 0;
  TDateTime dtResults = 0;
};

struct TQuarterForecast {
  TZerediQuarter zerediQuarter;
  double sKPXRadiusPessimistic = 0, sKPXRadiusRealistic = 0, sKPXRadiusOptimistic = 0;
};

struct TARRGDataResponse {
  std::string strTicker;
  std::vector<TZerediQuarter> lstQuarters;  // the latest first
  std::optional<TQuarterForecast> pForecast;
};

struct TZerediATVSubscriberReq {
  bool bSubscribe = false;
  std::string strTicker;
};

struct TZerediATVSubscriber {
  std::string strTicker;
  uint8_t nExchangeID = 0;
  double dShortTermSignal = 0, dLongTermSignal = 0;
};

struct TZerediATVHistory {
  TDateTime dtDate = 0;
  double dShortValue = 0, dLongValue = 0;
};

struct TZerediATVHistoryDataResponse {
  std::string strTicker;
  uint8_t nExchangeID = 0;
  std::vector<TZerediATVHistory> lstHistory;  // the latest first
};

}  // namespace kestro
