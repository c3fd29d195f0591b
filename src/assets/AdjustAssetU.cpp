/*
 * Brings prices, quantities and volumes of one asset to today's terms, using the multiplier found
 * for their date. Each conversion goes through RequestAdjusts, which asks the data manager for the
 * events; the answer comes in through AddAdjustList, which replaces both lists and tells the
 * subscribers. The reverse conversions adjust the value 1 to learn the factor and divide by it.
 */
#include "assets/AdjustAssetU.h"

#include <fmt/format.h>

#include <cmath>
#include <utility>

#include "assets/AdjustManagerU.h"
#include "calc/IDataManager.h"
#include "core/MathUtilsU.h"
#include "logging/LogU.h"

namespace kestro {

void TAdjustAsset::RequestAdjusts() {
  IDataManager* const dataManager = g_DataManager;
  // The flag is set only after a request went out, so a call made while there is no data manager
  // leaves it to a later call to ask.
  if (m_bRequested || !dataManager) return;
  dataManager->RequestAdjusts(m_AssetID);
  m_bRequested = true;
}

const std::vector<TAdjustmentRec>& TAdjustAsset::lstAdjusts() {
  RequestAdjusts();
  return m_lstAdjusts;
}

void TAdjustAsset::AddAdjustList(std::vector<TAdjustmentRec> lstAdjusts,
                                 std::vector<TAdjustMultiplier> lstAdjustMultipliers) {
  // MultiplierFor searches both lists together, so both are replaced before any subscriber is told
  // and can convert with them.
  m_lstAdjusts = std::move(lstAdjusts);
  m_lstAdjustMultipliers = std::move(lstAdjustMultipliers);
  m_bLoaded = true;
  m_lstSubscribers.Notify(
      {.Order = TNotifyOrder::FirstToLast,
       .evFailed =
           [](const TFailedSubscriber& failed) {
             LogError(fmt::format("TAdjustAsset.NotifyAdjustListChange: nIndex={} Class={} Exception=\"{}\"",
                                  failed.nIndex, failed.strName, failed.strError));
           }},
      [&](IAdjustListNotifiable& subscriber) { subscriber.AdjustListChange(*this); });
}

double TAdjustAsset::AjustaPreco(double dValue, TDateTime dtData) {
  if (std::fabs(dValue) < 1e-8) return 0;
  RequestAdjusts();
  return MultiplierFor(dtData).AdjustPrice(dValue, m_Manager.AdjustDataForSplits(), m_Manager.AdjustData());
}

double TAdjustAsset::DesajustaPreco(double dValue, TDateTime dtData) {
  // A factor of 0.5 turns 10 back into 20; a factor of 0 leaves the value as it is.
  const double factor = AjustaPreco(1, dtData);
  return factor != 0 ? dValue / factor : dValue;
}

double TAdjustAsset::AjustaQuantidadeDouble(double dQtd, TDateTime dtData) {
  RequestAdjusts();
  return m_Manager.AdjustDataForSplits() ? dQtd * MultiplierFor(dtData).dQtdMult : dQtd;
}

int64_t TAdjustAsset::AjustaQuantidade(int64_t nQtd, TDateTime dtData) {
  const double factor = AjustaQuantidadeDouble(1, dtData);
  // With a factor of 1 the integer skips the way through double, which cannot hold every integer
  // above 2^53.
  return factor != 1 ? Round(static_cast<double>(nQtd) * factor) : nQtd;
}

int64_t TAdjustAsset::DesajustaQuantidade(int64_t nQtd, TDateTime dtData) {
  const double factor = AjustaQuantidadeDouble(1, dtData);
  return factor != 0 && factor != 1 ? Round(static_cast<double>(nQtd) / factor) : nQtd;
}

double TAdjustAsset::AjustaVolume(double dValue, TDateTime dtData) {
  RequestAdjusts();
  return MultiplierFor(dtData).AdjustWithQuantity(dValue, m_Manager.AdjustDataForSplits(),
                                                  m_Manager.AdjustData());
}

}  // namespace kestro
