#include <gtest/gtest.h>

#include "records/CurrencyTable.h"

namespace kestro {
namespace {

TEST(CurrencyTable, AnswersForEveryId) {
  EXPECT_EQ(CurrencyIdToCode(5), "CLP");
  EXPECT_EQ(CurrencyIdToSymbol(5), "R$");
  EXPECT_EQ(CurrencyIdToCode(210), "DOT");
  EXPECT_EQ(CurrencyIdToSymbol(31), "");
  for (const uint8_t unlisted : {0, 35, 199, 211, 255}) {
    EXPECT_EQ(CurrencyIdToCode(unlisted), "BRL");
    EXPECT_EQ(CurrencyIdToSymbol(unlisted), "R$");
  }
}

TEST(CurrencyTable, KnowsNationalCodesInUpperCase) {
  EXPECT_TRUE(IsCurrencyCode("ARS"));
  for (const auto* other : {"ars", "USDT", "", "BRL "}) EXPECT_FALSE(IsCurrencyCode(other)) << other;
}

}  // namespace
}  // namespace kestro
