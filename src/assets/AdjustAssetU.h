#pragma once

#include <cstdint>
#include <vector>

#include "logging/ListSubscriberU.h"
#include "records/AssetNotifiableU.h"
#include "records/CorporateEventRecords.h"

namespace kestro {

class TAdjustManager;

// Converts the prices, quantities and volumes of an asset between what they were and what they are worth
// after the dividends and splits since then. The events come from the calculation thread, which is asked at
// the first use: until they are here, and unless their display is on, all values stay as they are.
class TAdjustAsset final : public IAssetSender {
 public:
  TAdjustAsset(TAssetIdentifier AssetID, const TAdjustManager& manager)
      : m_AssetID(std::move(AssetID)), m_Manager(manager) {}

  const TAssetIdentifier& GetAssetID() const override { return m_AssetID; }
  void SetAssetID(const TAssetIdentifier& AssetID) { m_AssetID = AssetID; }

  // The events in the order of their dates, each with the product of its multiplier and all later ones.
  void AddAdjustList(std::vector<TAdjustmentRec> lstAdjusts,
                     std::vector<TAdjustMultiplier> lstAdjustMultipliers);
  const std::vector<TAdjustmentRec>& lstAdjusts();
  size_t AdjustCount() { return lstAdjusts().size(); }
  bool Loaded() const { return m_bLoaded; }

  void AddAdjustListSubscriber(IAdjustListNotifiable* a_Notifiable) { m_lstSubscribers.Add(a_Notifiable); }
  void RemoveAdjustListSubscriber(IAdjustListNotifiable* a_Notifiable) {
    m_lstSubscribers.Remove(a_Notifiable);
  }

  // `Ajusta`: to what the value of that date is worth now. `Desajusta`: the reverse.
  double AjustaPreco(double dValue, TDateTime dtData);
  double DesajustaPreco(double dValue, TDateTime dtData);
  int64_t AjustaQuantidade(int64_t nQtd, TDateTime dtData);
  int64_t DesajustaQuantidade(int64_t nQtd, TDateTime dtData);
  double AjustaQuantidadeDouble(double dQtd, TDateTime dtData);
  double AjustaVolume(double dValue, TDateTime dtData);

 private:
  void RequestAdjusts();
  TAdjustMultiplier MultiplierFor(TDateTime dtDate) const {
    return FindAdjustMultiplierForDate(m_lstAdjusts, m_lstAdjustMultipliers, dtDate);
  }

  TAssetIdentifier m_AssetID;
  const TAdjustManager& m_Manager;
  std::vector<TAdjustmentRec> m_lstAdjusts;
  std::vector<TAdjustMultiplier> m_lstAdjustMultipliers;
  TListSubscriber<IAdjustListNotifiable> m_lstSubscribers;
  bool m_bLoaded = false;
  bool m_bRequested = false;
};

}  // namespace kestro
