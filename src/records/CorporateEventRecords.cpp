/*
 * Sorts corporate events into splits and others, and applies their factors to prices. A multiplier
 * keeps split, dividend and quantity factors apart, so a caller can choose which of them count.
 * The lookup by date pairs two parallel lists by index: the position found among the events
 * selects the multiplier.
 */
#include "records/CorporateEventRecords.h"

#include <algorithm>
#include <bit>

#include "core/KestroDateUtils.h"

namespace kestro {

bool TAdjustmentRec::IsSplitAdjust() const {
  using enum AdjustType;
  // Unknown events and bonus stock count as amounts even without bSoma. A dividend given as a
  // factor is therefore a split here, while ajtDesdobramento, ajtGrupamento and ajtJuncaoSerie
  // stay splits even with bSoma set.
  const bool isAmount = bSoma || atTipo == ajtUnknown || atTipo == ajtBonificacao;
  return !isAmount || atTipo == ajtDesdobramento || atTipo == ajtGrupamento || atTipo == ajtJuncaoSerie;
}

TAdjustMultiplier TAdjustMultiplier::Multiply(const TAdjustMultiplier& a, const TAdjustMultiplier& b) {
  return {a.dSplitMult * b.dSplitMult, a.dDividendMult * b.dDividendMult, a.dQtdMult * b.dQtdMult};
}

double TAdjustMultiplier::AdjustPrice(double price, bool split, bool dividend) const {
  if (split) price *= dSplitMult;
  if (dividend) price *= dDividendMult;
  return price;
}

double TAdjustMultiplier::AdjustWithQuantity(double price, bool split, bool dividend) const {
  price = AdjustPrice(price, split, dividend);
  // The quantity factor goes with the split: without `split` it is left out, even when `dividend`
  // is set.
  return split ? price * dQtdMult : price;
}

bool TAdjustMultiplier::operator==(const TAdjustMultiplier& other) const {
  // Comparing bits makes 0.0 and -0.0 differ, and a NaN equal to one with the same bits.
  const auto same = [](double a, double b) {
    return std::bit_cast<uint64_t>(a) == std::bit_cast<uint64_t>(b);
  };
  return same(dSplitMult, other.dSplitMult) && same(dDividendMult, other.dDividendMult) &&
         same(dQtdMult, other.dQtdMult);
}

TAdjustMultiplier FindAdjustMultiplierForDate(const std::vector<TAdjustmentRec>& lstAdjusts,
                                              const std::vector<TAdjustMultiplier>& lstAdjustMultipliers,
                                              TDateTime dtDate) {
  if (lstAdjusts.size() != lstAdjustMultipliers.size()) return {};
  // An event on the very date does not count, only a later one. With events on days 10 and 20, a
  // value of day 10 takes the second multiplier, and one of day 20 finds no event and keeps
  // factors of 1.
  const auto next = std::ranges::upper_bound(
      lstAdjusts, dtDate, [](TDateTime a, TDateTime b) { return CompareDateTimeMs(a, b) < 0; },
      &TAdjustmentRec::dtAjuste);
  return next != lstAdjusts.end() ? lstAdjustMultipliers[next - lstAdjusts.begin()] : TAdjustMultiplier{};
}

}  // namespace kestro
