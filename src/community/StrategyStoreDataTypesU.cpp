#include "community/StrategyStoreDataTypesU.h"

#include <tuple>

#include "core/TextUtilsU.h"
#include "records/RecordText.h"

namespace kestro {

std::string StrategyCategoryToStr(const TStrategyCategory& category) {
  std::string text;
  if (category.bExec) text += 'E';
  if (category.bIndicator) text += 'I';
  if (category.bAlarm) text += 'A';
  if (category.bScreening) text += 'S';
  if (category.bColor) text += 'C';
  if (category.bText) text += 'T';
  return text;
}

bool SamePlanEdit(const TPlanDescription& a, const TPlanDescription& b) {
  const auto key = [](const TPlanDescription& plan) {
    const TStrategyInfo& info = plan.siStrategy;
    return std::tie(info.nStrategyID, info.nAuthorID, info.strStrategyName, info.strPlanName,
                    info.strDescriptionShort, info.strDescriptionLong, info.nChatID, info.scCategory,
                    info.ptPlanType, info.ctCodeType, info.strVideoURL, info.stState, info.dPriceMonthly,
                    info.dPriceSemiAnnual, info.dPriceAnnual, info.otOptimized, plan.bDeleted, plan.bListed,
                    plan.bEnabled, plan.arModules, plan.arBlockedProduct);
  };
  return key(a) == key(b);
}

std::string StrategyInfoToStr(const TStrategyInfo& plan) {
  const auto price = [](double value) { return FloatToStr(value, FixedFormatSettings()); };
  return RecordText("PlanName=\"", plan.strPlanName, "\" StrategyName=\"", plan.strStrategyName,
                    "\" StrategyID=", plan.nStrategyID, " PlanID=", plan.nPlanID,
                    " Plan=", CodeToName(plan.ptPlanType), " Code=", CodeToName(plan.ctCodeType),
                    " Category=", StrategyCategoryToStr(plan.scCategory), " State=", CodeToName(plan.stState),
                    " RejectMsg=", plan.strRejectMessage, " Mensal=", price(plan.dPriceMonthly),
                    " Semestral=", price(plan.dPriceSemiAnnual), " Anual=", price(plan.dPriceAnnual),
                    " ChatID=", plan.nChatID, " EditionState=", CodeToName(plan.esEditionState),
                    " CoverURL=", plan.strCoverURL, " Optimized=", CodeToName(plan.otOptimized));
}

std::string PlanDescriptionToStr(const TPlanDescription& plan) {
  return RecordText(StrategyInfoToStr(plan.siStrategy), " Signed=", plan.bSignedContract,
                    " ContractID=", plan.nContractID, " Listed=", plan.bListed, " Enabled=", plan.bEnabled,
                    " Modules=", JoinIntegers(plan.arModules, ';'),
                    " BlockedProductID=", JoinIntegers(plan.arBlockedProduct, ';'));
}

}  // namespace kestro
