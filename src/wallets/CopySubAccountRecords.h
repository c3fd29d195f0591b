#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/RoutingCodes.h"
#include "records/WalletCodes.h"

// Copy trading between sub-accounts: a follower is bound to a signal account under a plan. -1 means not set.
namespace kestro {

struct TCopySubAccountRequest {
  int64_t InstanceID = 0, MessageID = 0;
  bool Create = false;  // bind, else unbind
  TBrokerID FollowerBrokerID{};
  std::string FollowerAccountID, FollowerSubAccountID;
  TBrokerID SignalBrokerID{};
  std::string SignalAccountID, SignalSubAccountID;
  bool CopyWhenFollow = false;  // copy the position that is open at that moment
  int64_t PlanID = 0;

  std::string ToString() const;
};

struct TCopySubAccountResult {
  TRequestResult ResultCode = TRequestResult::None;
  int64_t PlanID = -1;
  TBrokerID FollowerBrokerID = TBrokerID::None;
  std::string FollowerAccountID, FollowerSubAccountID;
  TBrokerID SignalBrokerID = TBrokerID::None;
  std::string SignalAccountID, SignalSubAccountID;
};

struct TCopySubAccountPlanDescription {
  int64_t MessageID = -1, InstanceID = -1;
  int64_t ID = -1;
  std::string Name;
  bool Inverted = false;  // buy what is sold
  bool Deleted = false;
  TDateTime StartOperation = 0, EndOperation = 0;  // times of day
  // How entries and exits are copied.
  TKrellOrderType OpenStrategy = TKrellOrderType::Market;
  double OpenSpread = -1;
  int32_t OpenSpreadTime = -1;
  TKrellOrderType CloseStrategy = TKrellOrderType::Market;
  double CloseSpread = -1;
  int32_t CloseSpreadTime = -1;
  uint8_t PriceCurrency = 1;
  double GainLimit = -1, LossLimit = -1, MonthlyLossLimit = -1, DailyDrawdown = -1, MonthlyDrawdown = -1;
  double OperationalLimit = -1, FuturesMargin = -1, SpotMargin = -1, OptionsMargin = -1;
  double Multiplier = 1;  // of the copied quantities
  bool Spot = true, Futures = true, Options = true, OptionsShortselling = true;

  std::string ToString() const;
};

struct TCopySubAccountPlanActionRequest {
  int64_t MessageID = 0, InstanceID = 0, PlanID = 0;

  std::string ToString() const;
};

struct InstanceBroker {
  TBrokerID nBrokerID{};
  std::string strBrokerName;
  bool bSimulator = false;
  std::vector<int32_t> lstKrellInstances;
};

// A copy-trading instance with the brokers on either side.
struct InstanceCopyRec {
  int64_t nInstanceID = 0;
  std::string strInstanceName;
  std::vector<InstanceBroker> lstBrokerSignal, lstBrokerFollow;
  bool bAdmin = false;  // the user administers it
  TFollowType apType{};
};

}  // namespace kestro
