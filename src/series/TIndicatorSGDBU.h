/*
 * Presents another cursor under a second object with its own list of subscribers. Position, window
 * and items are not copied: reads and moves go straight to the other cursor, so moving either one
 * moves both. Notices travel the opposite way, from the other cursor into the private handlers,
 * which send them on with this object as the sender.
 */
#pragma once

#include <algorithm>

#include "series/TSGDB.h"

namespace kestro {

// Reads through another cursor, and repeats its notices as its own. The other one must outlive it.
class TIndicatorSGDB final : public TCustomSGDB, private ISGDBNotifiable {
 public:
  TIndicatorSGDB(TCustomSGDB& a_pdbData, TCustomAfterDateManager& a_AfterDateManager)
      : TCustomSGDB(a_pdbData.AssetID(), a_AfterDateManager), m_pdbData(a_pdbData) {
    // Paired with the removal in the destructor, without which the other cursor would go on
    // calling a destroyed object. The destructor uses the reference, hence the rule on lifetime.
    m_pdbData.AddNotifiable(this);
  }
  ~TIndicatorSGDB() override { m_pdbData.RemoveNotifiable(this); }

  TData* Data() const override { return m_pdbData.Data(); }
  TDataSerieIdentifier DataSerieID() const override { return m_pdbData.DataSerieID(); }
  int32_t Size() const override { return m_pdbData.Size(); }
  // At least two digits, even if the other cursor has fewer.
  int32_t FloatDigits() const override { return std::max(m_pdbData.FloatDigits(), 2); }
  TQuoteIdentifier GetBasicQuoteID(int32_t nPos) const override { return m_pdbData.GetBasicQuoteID(nPos); }
  bool IndexOf(const TQuoteIdentifier& QuoteID, int32_t& nIndex) const override {
    return m_pdbData.IndexOf(QuoteID, nIndex);
  }
  int32_t ActualIndex() const override { return m_pdbData.ActualIndex(); }
  void SetActualIndex(int32_t nIndex) override { m_pdbData.SetActualIndex(nIndex); }
  bool GetValue(double& a_sValue) override { return m_pdbData.GetValue(a_sValue); }
  int32_t FirstIndex() const override { return m_pdbData.FirstIndex(); }
  void SetFirstIndex(int32_t nIndex) override { m_pdbData.SetFirstIndex(nIndex); }
  // Forwarded rather than inherited, so that an override of MoveBy in the other cursor takes
  // effect.
  void MoveBy(int32_t a_nCount) override { m_pdbData.MoveBy(a_nCount); }
  int32_t Range() const override { return m_pdbData.Range(); }
  void SetRange(int32_t nRange) override { m_pdbData.SetRange(nRange); }
  int32_t MaxPriceIndex() const override { return m_pdbData.MaxPriceIndex(); }
  int32_t MinPriceIndex() const override { return m_pdbData.MinPriceIndex(); }

 private:
  void OnDataChange(TCustomSGDB&, double, double, bool a_bUserChange) override {
    NotificaDataChange(a_bUserChange);
  }
  // The range passed in can be dropped, because NotificaRange reads Range(), which asks the other
  // cursor.
  void OnRangeChange(TCustomSGDB&, int32_t, RangeChangeType a_RangeChangeType) override {
    NotificaRange(a_RangeChangeType);
  }
  // The start is kept, but the kind of update is replaced by Nothing for those who listen here.
  void OnNewData(TCustomSGDB&, int32_t nStart, TUpdateType) override {
    NotificaNewData(nStart, TUpdateType::Nothing);
  }
  void BeforePaperChange(TCustomSGDB&) override { NotificaPaperBefore(); }
  void AfterPaperChange(TCustomSGDB&) override { NotificaPaperAfter(); }
  // Progress and completeness end here and are not passed on to the subscribers of this cursor.
  void OnLoadingProgress(TCustomSGDB&) override {}
  void OnDataConsistent(TCustomSGDB&, bool) override {}

  TCustomSGDB& m_pdbData;
};

}  // namespace kestro
