#pragma once

#include "wallets/CopySubAccountRecords.h"

namespace kestro {

// The settings of a plan, behind its id and name, in the order in which they travel both ways.
template <class Plan, class Call>
void WithPlanSettings(Plan& plan, Call&& call) {
  call(plan.Inverted, plan.OpenStrategy, plan.OpenSpread, plan.OpenSpreadTime, plan.CloseStrategy,
       plan.CloseSpread, plan.CloseSpreadTime, plan.PriceCurrency, plan.LossLimit, plan.MonthlyLossLimit,
       plan.GainLimit, plan.DailyDrawdown, plan.MonthlyDrawdown, plan.OperationalLimit, plan.FuturesMargin,
       plan.SpotMargin, plan.OptionsMargin, plan.StartOperation, plan.EndOperation, plan.Multiplier,
       plan.Spot, plan.Futures, plan.Options, plan.OptionsShortselling);
}

}  // namespace kestro
