#include <gtest/gtest.h>

#include "records/LanguageRoteamentoDataTypesU.h"

namespace kestro {
namespace {

TEST(StrategyEvents, HaveTheirTextsInEachLanguage) {
  constexpr std::string_view kModule = "LanguageRoteamentoDataTypesU";
  const TTranslator english(TKestroLanguage::EN_US), spanish(TKestroLanguage::ES_ES);
  EXPECT_EQ(english.Find(kModule, "EventMessageLongStop"), "%s of %s at price %s and stop price %s");
  EXPECT_EQ(english.Find(kModule, "UserZero"), "The position has been zeroed");
  EXPECT_EQ(spanish.Find(kModule, "LotBuyOnly"), "Abrir Solo Operaciones de Compra");
  EXPECT_EQ(LanguageRoteamentoText("EventZero"), "Zerar");
}

// Whoever passes one on gives away what it holds.
TEST(StrategyEvents, OwnWhatTheyCarry) {
  LanguageStrategySetStatusRec status{.nRobotID = 7};
  status.Position.emplace().DailyInfo.emplace().nDailyBuyQtd = 300;
  status.Configuration.emplace().lstTimeIntervals.push_back({.dtBegin = 1, .dtEnd = 2});
  const LanguageStrategySetStatusRec copy = status;
  status = {};
  EXPECT_EQ(copy.Position->DailyInfo->nDailyBuyQtd, 300);
  EXPECT_EQ(copy.Configuration->lstTimeIntervals.at(0).dtEnd, 2);
}

}  // namespace
}  // namespace kestro
