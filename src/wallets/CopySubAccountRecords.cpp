/*
 * Turns the copy-trading records into text by handing labels and values to RecordText in a fixed
 * order. The binding request becomes a single run of labels, while the plan and the plan action
 * get a line break before each label, so their text can follow a heading.
 */
#include "wallets/CopySubAccountRecords.h"

#include "records/CurrencyTable.h"
#include "records/RecordText.h"

namespace kestro {

// The label " Create=" stands twice: log readers know the second one as CopyWhenFollow.
std::string TCopySubAccountRequest::ToString() const {
  // PlanID is written here under the label RiskGroupID, but as PlanID in the two records below.
  return RecordText(" InstanceID=", InstanceID, " MessageID=", MessageID, " Create=", Create, " Follower=(",
                    FollowerBrokerID, ", ", FollowerAccountID, ", ", FollowerSubAccountID, ") Signal=(",
                    SignalBrokerID, ", ", SignalAccountID, ", ", SignalSubAccountID,
                    ") Create=", CopyWhenFollow, " RiskGroupID=", PlanID);
}

std::string TCopySubAccountPlanDescription::ToString() const {
  // Order types, times and the currency go through converters to text; the other fields are passed
  // as they are, so limits that are not set still appear, with their -1. The plan's own ID is
  // labelled PlanID.
  return RecordText(
      "\r\n InstanceID=", InstanceID, "\r\n MessageID=", MessageID, "\r\n PlanID=", ID, "\r\n Name=", Name,
      "\r\n Inverted=", Inverted, "\r\n Deleted=", Deleted, "\r\n StartOperation=", TimeText(StartOperation),
      "\r\n EndOperation=", TimeText(EndOperation),
      "\r\n OpenStrategy=", KrellOrderTypeToString(OpenStrategy), "\r\n OpenSpread=", OpenSpread,
      "\r\n OpenSpreadTime=", OpenSpreadTime, "\r\n CloseStrategy=", KrellOrderTypeToString(CloseStrategy),
      "\r\n CloseSpread=", CloseSpread, "\r\n CloseSpreadTime=", CloseSpreadTime,
      "\r\n PriceCurrency=", CurrencyIdToSymbol(PriceCurrency), "\r\n GainLimit=", GainLimit,
      "\r\n LossLimit=", LossLimit, "\r\n MonthlyLossLimit=", MonthlyLossLimit,
      "\r\n DailyDrawdown=", DailyDrawdown, "\r\n MonthlyDrawdown=", MonthlyDrawdown,
      "\r\n OperationalLimit=", OperationalLimit, "\r\n FuturesMargin=", FuturesMargin,
      "\r\n SpotMargin=", SpotMargin, "\r\n OptionsMargin=", OptionsMargin, "\r\n Multiplier=", Multiplier,
      "\r\n Spot=", Spot, "\r\n Futures=", Futures, "\r\n Options=", Options,
      "\r\n OptionsShortselling=", OptionsShortselling);
}

std::string TCopySubAccountPlanActionRequest::ToString() const {
  return RecordText("\r\n MessageID=", MessageID, "\r\n InstanceID=", InstanceID, "\r\n PlanID=", PlanID);
}

}  // namespace kestro
