/*
 * Checks indicator helpers that work on plain values, without a daemon or a thread: the texts of
 * options, moving averages over a list, and the comparison of parameter lists. The larger tests
 * run a table of cases through one function and name the case that fails.
 */
#include <gtest/gtest.h>

#include "core/TranslatorU.h"
#include "indicators/IndicadorUtilsU.h"
#include "records/LanguageDataTypesU.h"

namespace kestro {
namespace {

constexpr double kNone = EmptyValueMarker;

TEST(IndicatorOptions, StandInTheirOrder) {
  EXPECT_EQ(GetIndicatorOptionTexts(TIndicatorOptions::Prices).size(), 12u);
  EXPECT_EQ(GetIndicatorOptionTexts(TIndicatorOptions::Prices).back(), "OHCL4");
  EXPECT_EQ(GetIndicatorOptionTexts(TIndicatorOptions::Averages).size(), 4u);
}

TEST(MovingAverage, IsSeededWithThePlainOne) {
  using enum QuorvAverageType;
  using TList = std::vector<double>;
  // A result is period - 1 shorter than its input, and empty if there are too few values.
  // Exponential over 3: the seed is (1 + 2 + 3) / 3 = 2, then half the way to each value, 4 and 3.
  // kaWelles and kaADX go a quarter of the way over 4: 2 + (6 - 2) / 4 = 3. Weighted: (3 + 2 * 6)
  // / 3 = 5. After a kNone the average is seeded anew, so 1, 3, kNone, 5, 7 gives 2, kNone, kNone,
  // 6.
  const struct {
    QuorvAverageType kind;
    int32_t period;
    TList values, averages;
  } cases[] = {
      {kaArithmetic, 2, {1, 3, 5, 9}, {2, 4, 7}},
      {kaExponential, 3, {1, 2, 3, 6, 2}, {2, 4, 3}},
      {kaWelles, 4, {1, 2, 3, 2, 6}, {2, 3}},
      {kaADX, 4, {1, 2, 3, 2, 6}, {2, 3}},
      {kaWeighted, 2, {3, 6, 0}, {5, 2}},
      {kaTovrel, 2, {1, 3, 5, 9}, {2, 3, 5}},
      {kaExponential, 2, {1, 3, kNone, 5, 7, 9}, {2, kNone, kNone, 6, 8}},
      {kaArithmetic, 2, {kNone, 3, 5, kNone, 1, 3}, {kNone, 4, kNone, kNone, 2}},
      {kaWeighted, 3, {1, 2}, {}},
      {kaArithmetic, 1, {0.1, 0.7, 0.2}, {0.1, 0.7, 0.2}},
  };
  for (const auto& [kind, period, values, averages] : cases) {
    TList list = values;
    CalcMovingAverage(list, period, kind);
    EXPECT_EQ(list, averages) << static_cast<int>(kind) << " over " << period;
  }
}

struct TFunction final : ILanguageFunctionDescription {
  explicit TFunction(int id) : m_ID(id) {}
  bool Equals(const ILanguageFunctionDescription& other) const override {
    // The cast holds because the cases here create no other kind of description.
    return static_cast<const TFunction&>(other).m_ID == m_ID;
  }
  int m_ID;
};

TEST(IndicatorParameters, MakeTheSameIndicator) {
  const auto number = [](std::string name, int64_t value) {
    return ParamRec{.Name = std::move(name), .Value = value};
  };
  const auto text = [](std::string name, std::string value) {
    return ParamRec{.Name = std::move(name), .ValueStr = std::move(value)};
  };
  const auto function = [](int id) {
    return ParamRec{.Name = "StrategyDescription", .Description = std::make_shared<TFunction>(id)};
  };
  using TList = std::vector<ParamRec>;
  // isEqual is the result with false as the last argument, isAlike the one with true, which lets a
  // different IndicatorMode or BaseIndicatorID pass. Names are case-sensitive. An empty list
  // matches one with nPeriod; of two nPeriod the first counts, 8 and not 9, while for CrossAssetID
  // one match among several is enough.
  const struct {
    TList a, b;
    bool isEqual, isAlike;
  } cases[] = {
      {{}, {number("nPeriod", 9)}, true, true},
      {{number("nPeriod", 9)}, {number("nPeriod", 9)}, true, true},
      {{number("nPeriod", 9)}, {number("NPERIOD", 9)}, false, false},
      {{number("nPeriod", 9)}, {number("nPeriod", 8), number("nPeriod", 9)}, false, false},
      {{number("IndicatorMode", 0)}, {number("IndicatorMode", 3)}, true, true},
      {{number("IndicatorMode", 0)}, {number("IndicatorMode", 1)}, false, true},
      {{number("IndicatorMode", 4)}, {number("IndicatorMode", 0), number("IndicatorMode", 1)}, true, true},
      {{number("BaseIndicatorID", 1)}, {}, false, true},
      {{text("CrossAssetID", "A")}, {text("CrossAssetID", "B"), text("CrossAssetID", "A")}, true, true},
      {{text("CustomAssetID", "A")}, {text("CustomAssetID", "B")}, false, false},
      {{text("AccountDescription", "A")}, {text("AccountDescription", "B")}, false, false},
      {{function(1)}, {function(1)}, true, true},
      {{function(1)}, {function(2)}, false, false},
      {{function(1)}, {text("StrategyDescription", "")}, false, false},
      {{text("StrategyDescription", "a")}, {text("StrategyDescription", "b")}, true, true},
  };
  for (const auto& [a, b, isEqual, isAlike] : cases) {
    const std::string_view name = a.empty() ? "" : std::string_view(a[0].Name);
    EXPECT_EQ(ParamListsEqual(a, b, false), isEqual) << name;
    EXPECT_EQ(ParamListsEqual(a, b, true), isAlike) << name;
  }
}

}  // namespace
}  // namespace kestro
