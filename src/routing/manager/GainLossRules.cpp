// What a strategy has to meet before it goes with an order.
#include <cmath>
#include <string>
#include <string_view>
#include <utility>

#include "core/Format.h"
#include "core/MathUtilsU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "routing/manager/SpecialOrderManagerU.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

std::string SpecialOrderText(std::string_view key) {
  return TTranslator::Translate("SpecialOrderManagerU", key);
}

// Checks the legs of one strategy against one asset. The first refusal leaves its text.
class TGainLossCheck final {
 public:
  TGainLossCheck(const StrategyDefinitionRec& Definition, const TTradedAsset& Asset, int64_t nQtd,
                 double dPrice, std::string& strMsg)
      : m_Definition(Definition), m_Asset(Asset), m_nQtd(nQtd), m_dPrice(dPrice), m_strMsg(strMsg) {
    const TTradedAssetQuote& quote = Asset.Quote();
    // With no close yet, the adjusted close of the last day stands in. If both are zero the
    // reference stays 0, and CheckLeg refuses percent legs before dividing by it.
    m_dReference = quote.GetClose() != 0 ? quote.GetClose() : quote.Closes().dAdjustedLastDayClose;
  }

  // The first rule of a side speaks for that side, and one side in the mode is enough.
  static bool IsInMode(const StrategyDefinitionRec& definition, PriceAdjustType mode) {
    const auto begins = [mode](const std::vector<StrategyOrderRule>& rules) {
      return !rules.empty() && rules.front().PriceAdjust == mode;
    };
    return begins(definition.lstProfitRules) || begins(definition.lstLossRules);
  }

  bool Run() const {
    // The gain is checked first, so its text is the one left when both sides would fail. The
    // numbers 1 and 4 mark the side in the log; CheckLeg adds one for bad input in value mode,
    // giving 2 and 5. Sums need both sides and do not apply to fixed prices.
    const bool isGain = m_Definition.bEnabledGain, isLoss = m_Definition.bEnabledLoss;
    return (!isGain || CheckSide(m_Definition.lstProfitRules, "Gain", 1)) &&
           (!isLoss || CheckSide(m_Definition.lstLossRules, "Loss", 4)) &&
           (!isGain || !isLoss || m_bFixed || CheckSums());
  }

 private:
  bool Refuse(std::string text) const {
    m_strMsg = std::move(text);
    return false;
  }
  bool RefuseInput(int log, const std::string& values) const {
    LogError(RecordText("TSpecialOrderManager.ValidateGainLoss ", log, " : ", values));
    return Refuse(SpecialOrderText("WrongInput"));
  }
  std::string Number(double value) const { return Format("%.*n", m_Asset.DisplayDigits(), value); }
  // The least distances, times a factor
  std::string Percent(double factor) const { return Number(m_dIncrement * 100 / m_dReference * factor); }
  std::string Money(int64_t quantity, double factor) const {
    return Number(m_dMultiplier * m_dIncrement * static_cast<double>(quantity) * m_dQtdIncrement * factor);
  }
  std::string_view CurrencyText() const { return CurrencyIdToSymbol(g_RoutingSettings.nCurrency); }

  int64_t LegQuantity(const StrategyOrderRule& rule) const {
    return Round(static_cast<double>(m_nQtd) * rule.dQtdRatio);
  }
  // The distance of a leg from the entry in price steps
  double Ticks(const StrategyOrderRule& rule, int64_t quantity) const {
    // Percent: reference 50, delta 2 and increment 0.5 give 1 / 0.5 = 2 steps. Value: 100 in
    // money, multiplier 10, quantity 2, increment 0.5 and quantity increment 1 give 100 / 10 / 2 /
    // 0.5 / 1 = 10 steps.
    const double ticks =
        m_bPercent
            ? std::fabs(m_dReference - m_dReference * (rule.dPriceDelta / 100 + 1)) / m_dIncrement
            : std::fabs(rule.dPriceDelta / m_dMultiplier / static_cast<double>(quantity) / m_dIncrement) /
                  m_dQtdIncrement;
    // Rounding to float absorbs tiny errors of the division: 0.9999999999 becomes 1 and passes a
    // check for one whole step.
    return static_cast<float>(ticks);
  }

  bool CheckSide(const std::vector<StrategyOrderRule>& rules, std::string_view side, int log) const {
    for (const StrategyOrderRule& rule : rules) {
      if (!CheckLeg(rule, side, log)) return false;
    }
    return true;
  }

  bool CheckLeg(const StrategyOrderRule& rule, std::string_view side, int log) const {
    int64_t quantity = LegQuantity(rule);
    const auto values = [&] { return RecordText(m_dIncrement, " ", quantity, " ", m_dMultiplier); };
    // A price of -1 skips the lot and the least order value.
    if (m_Asset.IsRerize() && m_dPrice != -1) {
      const int64_t lot = m_Asset.RotLote();
      if (lot <= 0) return RefuseInput(log, values());
      // Integer division cuts down to whole lots: 250 with a lot of 100 becomes 200. The test
      // above keeps the divisor from being zero.
      quantity = quantity / lot * lot;
      // An order value equal to the minimum is refused too.
      if (!(m_Asset.Info().dMinNotional < OrderValue(rule, quantity)))
        return Refuse(SpecialOrderText("LowOrderPrice"));
    }
    if (m_bPercent) {
      if (m_dIncrement == 0 || m_dReference == 0) return RefuseInput(log, values());
      return Ticks(rule, quantity) >= 1 ||
             Refuse(Format(SpecialOrderText("GainLossMinimoP"), side, Percent(1)));
    }
    // Fixed prices have no distance to measure here, and a leg of less than one unit would make
    // the division in Ticks meaningless.
    if (!m_bValue || quantity < 1) return true;
    if (m_dIncrement == 0 || m_dMultiplier == 0 || m_dQtdIncrement == 0)
      return RefuseInput(log + 1, RecordText(values(), " ", m_dQtdIncrement));
    return Ticks(rule, quantity) >= 1 ||
           Refuse(Format(SpecialOrderText("GainLossMinimo"), side, CurrencyText(), Money(quantity, 1)));
  }

  // What the leg would trade for. With price 100 and size 2, a delta of -5 percent, a fixed price
  // of 95 and a value of -10 all come to 190.
  double OrderValue(const StrategyOrderRule& rule, int64_t quantity) const {
    const double size = static_cast<double>(quantity) * m_dQtdIncrement * m_dMultiplier;
    if (m_bPercent) return m_dPrice * (rule.dPriceDelta / 100 + 1) * size;
    return m_bFixed ? size * rule.dPriceDelta : m_dPrice * size + rule.dPriceDelta;
  }

  // A gain without its loss has been looked at alone.
  bool CheckSums() const {
    constexpr double least = 4;  // steps
    const auto &gains = m_Definition.lstProfitRules, &losses = m_Definition.lstLossRules;
    for (size_t i = 0; i < gains.size() && i < losses.size(); ++i) {
      const int64_t quantity = LegQuantity(gains[i]);
      // Legs that pass alone can still be too close together: a gain of 1 step and a loss of 2
      // make 3 and are refused, while 1 and 3 pass. In value mode a zero quantity is let through
      // before Ticks would divide by it.
      if ((m_bValue && quantity == 0) || Ticks(gains[i], quantity) + Ticks(losses[i], quantity) >= least)
        continue;
      return Refuse(m_bValue ? Format(SpecialOrderText("SumGainLoss"), CurrencyText(), Money(quantity, least))
                             : Format(SpecialOrderText("SumGainLossP"), Percent(least)));
    }
    return true;
  }

  // The definition and the asset must stay declared before the members below, whose initialisers
  // read them; C++ initialises members in the order of declaration.
  const StrategyDefinitionRec& m_Definition;
  const TTradedAsset& m_Asset;
  const int64_t m_nQtd;
  const double m_dPrice;
  std::string& m_strMsg;
  double m_dReference = 0;
  const bool m_bValue = IsInMode(m_Definition, PriceAdjustType::paValue),
             m_bPercent = IsInMode(m_Definition, PriceAdjustType::paPercent),
             m_bFixed = IsInMode(m_Definition, PriceAdjustType::paFixedPrice);
  const double m_dIncrement = m_Asset.MinOrderIncrement(), m_dMultiplier = m_Asset.ContractMultiplier(),
               m_dQtdIncrement = m_Asset.QtdRotIncrement();
};

}  // namespace

void TSpecialOrderManager::PopulateStopRules(StrategyDefinitionRec& OCODefinition,
                                             std::string& strMessage) const {
  const auto populate = [&](StrategyOrderRule& rule) {
    const StopDefinitionRec* const stop =
        rule.strStopRule.empty() ? nullptr : GetStopDefinition(rule.strStopRule);
    // Written in both cases, so a flag left from an earlier pass is cleared when the name is empty
    // or unknown. StopRule itself then keeps its old content.
    rule.bUseStopRule = stop != nullptr;
    if (stop) {
      rule.StopRule = stop->StopRule;
    } else if (!rule.strStopRule.empty() &&
               LowerCase(strMessage).find(LowerCase(rule.strStopRule)) == std::string::npos) {
      strMessage += (strMessage.empty() ? "" : ", ") + rule.strStopRule;
    }
  };
  for (StrategyOrderRule& rule : OCODefinition.lstProfitRules) populate(rule);
  for (StrategyOrderRule& rule : OCODefinition.lstLossRules) populate(rule);
}

bool TSpecialOrderManager::ValidateGainLoss(int64_t nQtd, const TAssetIdentifier& AssetID,
                                            std::string_view strEntyExitStrategy,
                                            const StrategyDefinitionRec* ClientDefinition,
                                            std::string& strMsg, double dPrice) const {
  using enum PriceAdjustType;
  strMsg.clear();
  // A definition handed in by the client wins; the name is looked up only without one.
  const StrategyDefinitionRec* const definition =
      ClientDefinition ? ClientDefinition : GetStrategyDefinition(strEntyExitStrategy);
  if (!definition) {
    strMsg = SpecialOrderText("CantFindStrategy");
    return false;
  }
  const auto isInMode = [&](PriceAdjustType mode) { return TGainLossCheck::IsInMode(*definition, mode); };
  // Other modes pass before the asset is looked up, so an unknown asset is no reason to refuse
  // them.
  if (!isInMode(paValue) && !isInMode(paPercent) && !isInMode(paFixedPrice)) return true;
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  if (!asset) {
    strMsg = SpecialOrderText("CantFindAsset");
    return false;
  }
  // The check keeps references to the definition, the asset and strMsg, which is fine for a
  // temporary that ends with this statement.
  return TGainLossCheck(*definition, *asset, nQtd, dPrice, strMsg).Run();
}

}  // namespace kestro
