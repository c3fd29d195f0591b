#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "logging/ListSubscriberU.h"
#include "records/AssetNotifiableU.h"
#include "records/CorporateEventRecords.h"

namespace kestro {

class ICalcData;

// Which corporate events prices are shown adjusted for.
struct TAdjustView {
  bool bAdjusts = false;  // dividends and the like
  bool bSplits = false;

  bool operator==(const TAdjustView&) const = default;
};

// The corporate events of one asset on the calculation thread, checked against the server's list, and what
// they make of values of earlier dates. The multipliers follow from the daily series: without one, all values
// stay as they are.
class TCalcAdjustAsset final : public IAssetSender {
 public:
  explicit TCalcAdjustAsset(TAssetIdentifier AssetID) : m_AssetID(std::move(AssetID)) {}

  const TAssetIdentifier& GetAssetID() const override { return m_AssetID; }
  void SetAssetID(const TAssetIdentifier& AssetID);
  bool HasData() const { return m_Data != nullptr; }
  void SetData(const ICalcData* Data);  // which must live as long; null before it goes

  // ---- The list

  void RequestHistory(bool bChecksumReload) const;
  void AddAdjustList(std::vector<TAdjustmentRec> lstAdjusts, uint32_t nChecksum);  // as the server sends it
  void AddAdjustEntry(TAdjustmentRec adjust);                                      // as a file has it
  const std::vector<TAdjustmentRec>& lstAdjusts() const { return m_lstAdjusts; }
  void SendAdjusts();  // to the connector thread, unless that has them

  void AddAdjustListSubscriber(IAdjustListNotifiable* a_Notifiable) { m_lstSubscribers.Add(a_Notifiable); }
  void RemoveAdjustListSubscriber(IAdjustListNotifiable* a_Notifiable) {
    m_lstSubscribers.Remove(a_Notifiable);
  }

  const TAdjustView& View() const { return m_View; }
  void ChangeAdjustView(const TAdjustView& view);

  // ---- Values. `Ajusta`: to what the value of that date is worth now. `Desajusta`: the reverse. Only for
  // the events in view, unless forced.

  double AjustaPreco(double dValue, TDateTime dtData, bool bForce);
  double DesajustaPreco(double dValue, TDateTime dtData, bool bForce);
  double AjustaQuantidadeDouble(double dQtd, TDateTime dtData, bool bForce);
  double DesajustaQuantidadeDouble(double dQtd, TDateTime dtData, bool bForce);
  int64_t AjustaQuantidade(int64_t nQtd, TDateTime dtData, bool bForce);
  int64_t DesajustaQuantidade(int64_t nQtd, TDateTime dtData, bool bForce);
  double AjustaVolume(double dVol, TDateTime dtData, bool bForce);
  // For the events that are named, whatever is in view.
  double AddAdjustPrice(double a_dValue, TDateTime a_dtRef, TDataserieAdjustType a_datType);
  int64_t AddAdjustQtd(int64_t a_nValue, TDateTime a_dtRef, TDataserieAdjustType a_datType);

 private:
  bool HasValues();
  void CalcValues();
  TAdjustMultiplier MultiplierFor(TDateTime dtDate) const {
    return FindAdjustMultiplierForDate(m_lstAdjusts, m_lstAdjustMultipliers, dtDate);
  }
  void Clear();
  void MergeList(std::vector<TAdjustmentRec>&& lstAdjusts, uint32_t nChecksum);
  void RestoreList(std::vector<TAdjustmentRec>&& lstAdjusts);
  void LogDifferences(const std::vector<TAdjustmentRec>& lstAdjusts) const;
  void NotifyAdjustListChange();
  std::string Key() const { return m_AssetID.ToString(); }

  TAssetIdentifier m_AssetID;
  const ICalcData* m_Data = nullptr;
  std::vector<TAdjustmentRec> m_lstAdjusts;  // in the order of their dates
  std::vector<TAdjustMultiplier> m_lstAdjustMultipliers;
  std::vector<TAdjustMultiplier> m_lstSentMultipliers;
  uint32_t m_nChecksum = 0;
  bool m_bRestore = false;  // the server's next list replaces this one
  bool m_bNeedSendAdjusts = false;
  bool m_bRecalculate = false;
  bool m_bCalculating = false;
  TAdjustView m_View;
  TListSubscriber<IAdjustListNotifiable> m_lstSubscribers;
};

uint32_t AdjustEntryChecksum(const TAdjustmentRec& adjust);  // as the server counts it
uint32_t AdjustListChecksum(const std::vector<TAdjustmentRec>& lstAdjusts);

}  // namespace kestro
