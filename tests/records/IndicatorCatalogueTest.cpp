#include <gtest/gtest.h>

#include "core/TranslatorU.h"
#include "records/IndicatorCatalogue.h"

namespace kestro {
namespace {

TEST(IndicatorCatalogue, NamesAllKinds) {
  EXPECT_EQ(IndicatorTypeHelper::ToString(IndicatorType::itDI_ADX), "DI_ADX");
  EXPECT_EQ(IndicatorTypeHelper::ToString(IndicatorType{40}), "40") << "not listed";
  EXPECT_EQ(static_cast<int>(IndicatorType::itAssetPriceOverlay), 423);
  const TTranslator english(TKestroLanguage::EN_US);
  for (const auto& [number, name] : kCodeNames<IndicatorType>) {
    const auto type = static_cast<IndicatorType>(number);
    const bool isMissing = number == 46 || number == 396 || number == 397;
    EXPECT_EQ(GetIndicatorName(type) == std::to_string(number), isMissing) << name;
    EXPECT_NE(GetIndicatorName(type), "DUMMY") << name;
    EXPECT_EQ(GetIndicatorDescription(type).empty(), isMissing) << name;
    EXPECT_NE(GetIndicatorDescription(type), "DUMMY") << name;
  }
  EXPECT_EQ(english.Find("VisualGraphicU", "itVolumeName"), "Financial Volume");
  EXPECT_EQ(GetIndicatorGroup(IndicatorType::itVWAPMonthly), TIndicatorGroup::igTrend);
  EXPECT_EQ(GetIndicatorGroup(IndicatorType::itPrice), TIndicatorGroup::igOthers);
  EXPECT_EQ(GetIndicatorHelpPath(IndicatorType::itTrixM), "/articles/4402828187803");
}

TEST(IndicatorCatalogue, FindsIndicatorsOfTheStrategyLanguage) {
  const auto found = FindLibraryIndicator("SAMPLEVWAP");
  ASSERT_TRUE(found);
  EXPECT_EQ(found->strKey, "SampleVWAP");
  EXPECT_EQ(found->strName, "SampleVWAP");
  EXPECT_EQ(found->strPrettyName, "SampleVWAP");
  EXPECT_FALSE(FindLibraryIndicator("DUMMY")) << "a text is missing";
}

}  // namespace
}  // namespace kestro
