#pragma once

#include <cstdint>

#include "records/RoutingCodes.h"

namespace kestro {

// The user's routing settings that orders, positions and accounts go by. Read and changed under the routing
// lock; the settings manager keeps them up to date.
struct TRoutingSettings {
  TPositionType PositionType = TPositionType::ptConsolidated;  // what ptUndefined stands for
  bool UseRiskLocalValidation = true;                          // check orders against the user's own limits
  bool UseBrokerageValues = true;                              // results are net of brokerage
  bool UseResultPtsAvg = true;
  bool UseOppositeValues = false;
  bool ShowOnlyPositonAsset = false;
  bool ShowOnlyPercResult = false;      // results are percents for all assets
  bool UpdateAvgPositionPrice = false;  // positions come with their average price, not that of their opening
  bool HideAccountNumber = false, HideAccountTitular = false;
  bool GraphicTrades = false;           // ask for the trades of accounts
  bool SavePassword = true;             // the trading password is kept for the next order
  bool SimulationMode = false;          // only simulated brokers count; the routing manager says so
  uint8_t nCurrency = 1;                // in which results are shown
  bool ForceBrokerageClean = false;     // clean the stored brokerage tables once; reset by the account
  bool ReloadBrokerageFromReg = false;  // read them again at the next refresh

  // Ask the user before these leave. Nobody can be asked here: what is to be asked for does not leave.
  bool ConfirmCancel = false, ConfirmChange = false;

  bool IsCurrencyViewRerize() const { return nCurrency >= 200; }  // a crypto currency
};

inline constinit TRoutingSettings g_RoutingSettings;

}  // namespace kestro
