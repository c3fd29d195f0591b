#include <gtest/gtest.h>

#include "records/SpecialOrderDataTypesU.h"

namespace kestro {
namespace {

TEST(StrategyDefinition, ShowsItsRules) {
  StrategyDefinitionRec strategy{.nStrategyID = 4, .strName = "exit", .bEnabledLoss = true};
  strategy.dtHourClose = 17.0 / 24;
  StrategyOrderRule& rule = strategy.lstLossRules.emplace_back();
  rule = {.dQtdRatio = -0.5, .OrderType = TKrellOrderType::StopLimit, .dPriceDelta = -10};
  rule.PriceAdjust = PriceAdjustType{5};
  EXPECT_EQ(
      strategy.ToString(),
      "StrategyName=exit StrategyID=4 EnabledGain=False EnabledLoss=True EnableHour=False HourClose=17:00:00"
      "\r ProfitRule=( )\r LossRule=(QtdRatio=-0,5 IntQtdRatio=50 PriceDelta=-10 StopDelta=0 StopOffset=0 "
      "OrderType=StopLimit PriceAdjust=5\r  )");

  StrategyOrderRule other = rule;
  other.bUseStopRule = true;
  EXPECT_EQ(other, rule);
  other.strStopRule = "trail";
  EXPECT_NE(other, rule);
}

}  // namespace
}  // namespace kestro
