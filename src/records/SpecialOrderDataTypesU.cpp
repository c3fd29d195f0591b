/*
 * Renders strategies and their rules as text and compares rules. A strategy writes its own fields
 * first, then both rule lists through RulesText, which asks each rule for its text. A rule shows
 * its stop rule by name only; the stop settings have a ToString of their own.
 */
#include "records/SpecialOrderDataTypesU.h"

#include <cmath>

#include "core/MathUtilsU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

std::string RulesText(const std::vector<StrategyOrderRule>& rules) {
  std::string text;
  // The separator follows the last rule too, and an empty list gives an empty text.
  for (const StrategyOrderRule& rule : rules) text += rule.ToString() + "\r ";
  return text;
}

}  // namespace

std::string StopOrderRule::ToString() const {
  return RecordText("EnabledBreak=", bEnabledBreak, " EnabledTrail=", bEnabledTrail,
                    " BreakTrigger=", dBreakTrigger, " BreakOffset=", dBreakOffset,
                    " TrailTrigger=", dTrailTrigger, " TrailOffset=", dTrailOffset, " TrailFreq=", dTrailFreq,
                    " PriceAdjust=", CodeToName(PriceAdjust));
}

std::string StrategyOrderRule::ToString() const {
  // IntQtdRatio is the share in percent without its sign: a dQtdRatio of -0.25 gives 25.
  return RecordText("QtdRatio=", dQtdRatio, " IntQtdRatio=", Round(std::fabs(dQtdRatio * 100)),
                    " PriceDelta=", dPriceDelta, " StopDelta=", dStopDelta, " StopOffset=", dStopOffset,
                    " OrderType=", KrellOrderTypeToString(OrderType),
                    " PriceAdjust=", CodeToName(PriceAdjust),
                    strStopRule.empty() ? "" : " NameStopRule=", strStopRule);
}

bool StrategyOrderRule::operator==(const StrategyOrderRule& other) const {
  // The doubles are compared exactly, so the smallest rounding difference makes two rules unequal.
  // bUseStopRule is left out as well.
  return dQtdRatio == other.dQtdRatio && OrderType == other.OrderType && dPriceDelta == other.dPriceDelta &&
         dStopDelta == other.dStopDelta && dStopOffset == other.dStopOffset &&
         PriceAdjust == other.PriceAdjust && strStopRule == other.strStopRule;
}

std::string StrategyDefinitionRec::ToString() const {
  return RecordText("StrategyName=", strName, " StrategyID=", nStrategyID, " EnabledGain=", bEnabledGain,
                    " EnabledLoss=", bEnabledLoss, " EnableHour=", bEnableHour,
                    " HourClose=", TimeText(dtHourClose), "\r ProfitRule=(", RulesText(lstProfitRules),
                    " )\r LossRule=(", RulesText(lstLossRules), " )");
}

}  // namespace kestro
