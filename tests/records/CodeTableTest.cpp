#include <gtest/gtest.h>

#include "records/CodeTable.h"

namespace kestro {
namespace {

KESTRO_CODES(TColour, Red,  // the first is 0
             Green, Blue = 20, Violet, White = 255);
// clang-format off
KESTRO_CODES(TShape, Round,Square=4 , Flat_2);
// clang-format on
constexpr TCodeName kFlavours[] = {{1, "Sweet"}, {7, "Sour and salty"}};

TEST(CodeTable, NamesCodesAndFallbacks) {
  EXPECT_EQ(CodeToName(TColour::Red), "Red");
  EXPECT_EQ(CodeToName(TColour::Green), "Green");
  EXPECT_EQ(CodeToName(TColour::Violet), "Violet");
  EXPECT_EQ(CodeToName(TColour::White), "White");
  EXPECT_EQ(CodeToName(TColour{2}), "2");
  EXPECT_EQ(CodeToName(TColour{2}, kLastCodeName), "White");
  EXPECT_EQ(CodeToName(kFlavours, uint8_t{7}), "Sour and salty");
  EXPECT_EQ(CodeToName(kFlavours, uint8_t{0}, "None"), "None");

  EXPECT_EQ(NameToCode<TShape>("Square"), TShape::Square);
  EXPECT_EQ(NameToCode<TShape>("Flat_2"), TShape::Flat_2);
  EXPECT_EQ(NameToCode<TColour>("Violet"), TColour{21});
  EXPECT_EQ(NameToCode<TColour>("violet"), std::nullopt);
  EXPECT_EQ(NameToCode<uint8_t>(kFlavours, "Sweet"), 1);
}

}  // namespace
}  // namespace kestro
