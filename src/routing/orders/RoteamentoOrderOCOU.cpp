// The special-order strategy of an order, and what the orders that it will place are going to take.

#include <algorithm>
#include <cmath>

#include "core/MathUtilsU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/orders/RoteamentoOrderU.h"
#include "routing/rules/ContractResults.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

// Null for an empty optional. The pointer leads into the optional itself, so it ends with the next
// reset.
template <class T>
const T* PointerTo(const std::optional<T>& value) {
  return value ? &*value : nullptr;
}

// A share of the lots, cut to whole ones. The share is a sum of ratios, which may fall short of it by a
// trace.
int64_t WholeLots(double ratio, int64_t lots) { return Trunc(ratio * static_cast<double>(lots) + 0.001); }

}  // namespace

const StrategyDefinitionRec* TRoteamentoOrder::OCOStrategy() const {
  return m_OCO ? PointerTo(m_OCO->Strategy) : nullptr;
}
const StrategyDefinitionRec* TRoteamentoOrder::ManualOCOStrategy() const {
  return m_OCO ? PointerTo(m_OCO->Manual) : nullptr;
}
const PreviewOrders* TRoteamentoOrder::PreviewOrdersOCO() const {
  return m_OCO ? PointerTo(m_OCO->Preview) : nullptr;
}

// The former strategy waits in Backup until the server answers: NewOCOStrategyResult drops it or
// puts it back. An exit order keeps its type whatever is set here.
void TRoteamentoOrder::SetOCOStrategy(std::optional<StrategyDefinitionRec> Value) {
  if (!m_OCO) m_OCO = std::make_unique<TOCO>();
  m_OCO->Backup = std::exchange(m_OCO->Strategy, std::move(Value));
  if (m_OCO->Backup || m_OCO->Strategy) UpdatePreviewOrdersOCO(true);
  if (m_otOCOType != TOCOType::ocoExit)
    m_otOCOType = m_OCO->Strategy ? TOCOType::ocoStart : TOCOType::ocoNone;
}

// Strategy has to be emptied, since UpdatePreviewOrdersOCO looks at it first and at Manual only
// when there is none.
void TRoteamentoOrder::SetManualOCOStrategy(std::optional<StrategyDefinitionRec> Value) {
  if (!m_OCO) m_OCO = std::make_unique<TOCO>();
  m_OCO->Backup = std::exchange(m_OCO->Strategy, std::nullopt);
  m_OCO->Manual = std::move(Value);
  UpdatePreviewOrdersOCO(true);
  if (m_otOCOType != TOCOType::ocoExit) m_otOCOType = m_OCO->Manual ? TOCOType::ocoStart : TOCOType::ocoNone;
}

void TRoteamentoOrder::NewOCOStrategyResult(const StrategyResultRec& StrategyResult) {
  if (!m_OCO) return;
  std::optional<StrategyDefinitionRec>& strategy = m_OCO->Strategy;
  switch (StrategyResult.srStatus) {
    case StrategyRequestStatus::srExecuted:
      // A strategy with neither side enabled, once executed, means that it was taken off.
      if (strategy && !strategy->bEnabledGain && !strategy->bEnabledLoss) {
        strategy.reset();
        m_OCO->Preview.reset();
      }
      if (strategy) strategy->nStrategyID = StrategyResult.nStrategyID;
      m_OCO->Backup.reset();
      break;
    case StrategyRequestStatus::srRejected:
      // Back to what was valid before, which may be no strategy at all. The preview is then built
      // again from that one.
      strategy = std::exchange(m_OCO->Backup, std::nullopt);
      if (m_otOCOType != TOCOType::ocoExit) m_otOCOType = strategy ? TOCOType::ocoStart : TOCOType::ocoNone;
      UpdatePreviewOrdersOCO(true);
      break;
    case StrategyRequestStatus::srWarning:
      if (!strategy) break;
      strategy->bEnableHour = false;
      strategy->dtHourClose = 0;
      break;
    default:
      break;
  }
}

void TRoteamentoOrder::UpdatePreviewOrdersOCO(bool bRebuild) {
  if (!m_OCO) return;
  std::optional<PreviewOrders>& preview = m_OCO->Preview;
  const TTradedAsset* const asset = FindTradedAsset(AssetID());
  const StrategyDefinitionRec* const strategy = OCOStrategy() ? OCOStrategy() : ManualOCOStrategy();
  const int64_t lot = asset ? asset->RotLote() : 0;
  // Without a lot size, an enabled side or an open quantity there is nothing to preview, and an
  // old preview must not linger.
  if (lot <= 0 || !strategy || (!strategy->bEnabledGain && !strategy->bEnabledLoss) || LeavesQtd() <= 0) {
    preview.reset();
    return;
  }

  int64_t toPlace;
  if (bRebuild) {
    const int64_t lots = Qtd() / lot;
    preview.emplace();
    double ratio = 0;
    int64_t placed = 0;
    for (const StrategyOrderRule& rule :
         strategy->bEnabledLoss ? strategy->lstLossRules : strategy->lstProfitRules) {
      ratio += rule.dQtdRatio;
      // Rounds the running total, not each share, so that the parts add up. Five lots at 0.5 and
      // 0.5 give totals of 3 and 5, hence parts of 3 and 2.
      const int64_t upToHere = Trunc(std::round(ratio * static_cast<double>(lots)));
      preview->lstRuleQtdTotal.push_back((upToHere - std::exchange(placed, upToHere)) * lot);
    }
    preview->lstRuleQtdPreview = preview->lstRuleQtdTotal;
    preview->sRulesPercentageSum = ratio;
    // Rounding may promise a lot that WholeLots will not place: 0.55 of 5 lots is 2.75, which
    // rounds to 3 but is cut to 2. The last rule that has a lot gives it up.
    if (Round(ratio * static_cast<double>(lots)) != WholeLots(ratio, lots)) {
      const auto last =
          std::ranges::find_if(preview->lstRuleQtdPreview.rbegin(), preview->lstRuleQtdPreview.rend(),
                               [&](int64_t quantity) { return quantity >= lot; });
      if (last != preview->lstRuleQtdPreview.rend()) *last -= lot;
    }
    toPlace = WholeLots(ratio, TradedQtd() / lot) * lot;
  } else {
    if (!preview) return;
    const double ratio = preview->sRulesPercentageSum;
    // The difference of two totals, so that fractions are not lost between fills. At a ratio of
    // 0.5, going from 1 to 2 traded lots places 1 - 0 = 1 lot, while half of each single lot would
    // be cut to 0.
    toPlace = (WholeLots(ratio, TradedQtd() / lot) - WholeLots(ratio, m_nPrevTradedQtd / lot)) * lot;
  }
  if (toPlace <= 0) return;

  // The largest ones give way first, until all are alike.
  int32_t rounds = 0;
  int64_t gap = 0, lowered = 0;
  size_t count = 0;
  do {
    const std::vector<int32_t> largest = GetIndexesOfMaxValue(preview->lstRuleQtdPreview, gap);
    count = largest.size();
    lowered = 0;
    // Lowers the largest to the next level while that leaves something over. With 500 and 300,
    // lots of 100 and 300 to place, the first round takes 200 from the 500; the second shares the
    // last 100 among two equals, giving 200 and 300.
    const bool toNext = static_cast<int64_t>(count) * gap < toPlace && gap >= lot;
    for (size_t k = 0; k < count && toPlace > 0; ++k) {
      const auto rest = static_cast<int64_t>(count - k);
      // Rounded up over those still to come: 5 lots over 3 rules go as 2, 2 and 1.
      lowered = (toNext ? gap / lot : (toPlace / lot + rest - 1) / rest) * lot;
      preview->lstRuleQtdPreview[static_cast<size_t>(largest[k])] -= lowered;
      toPlace -= lowered;
    }
    ++rounds;
  } while (toPlace > 0 && lowered != 0);

  const std::string text = RecordText("TRoteamentoOrder.UpdatePreviewOrdersOCO: Repeats Count = ", rounds,
                                      " | Diff to Second = ", gap, " | Qtd Remaining = ", toPlace,
                                      " | Max Value Index Count = ", count, " | Asset Lote = ", lot);
  // A remainder means that no rule was left to take it, as with an empty list of rules; it is
  // reported and the preview stays as it is.
  if (toPlace > 0) {
    TExceptionObject::SilentException(this, text + " | Has Zero Aux = True", TExceptionReportKind{});
  } else {
    LogRoteamento(text);
  }
}

}  // namespace kestro
