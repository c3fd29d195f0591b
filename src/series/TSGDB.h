#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "logging/ListSubscriberU.h"
#include "series/SGDBNotifiable.h"
#include "series/SerieCursorU.h"

namespace kestro {

class TCustomAfterDateManager;
class TData;

// Reads a series of an asset on the connector thread. Those who watch it are told when items, window, asset
// or progress change.
class TCustomSGDB : public TSerieCursor {
 public:
  ~TCustomSGDB() override;

  virtual TData* Data() const = 0;
  int32_t LoadingProgress() const { return m_nLoadingProgress; }  // percent
  bool Loading() const { return m_nLoadingProgress < 100; }
  uint32_t RequestPriority() const { return m_nRequestPriority; }  // the smallest number comes first
  void SetRequestPriority(uint32_t value) { m_nRequestPriority = value; }
  // Cursors always get their changes at once. To ask for less only has the series ask again what is wanted.
  static constexpr TFrequencySerieUpdate CurrentFrequency() { return TFrequencySerieUpdate::fsuRealTime; }
  void SetCurrentFrequency(TFrequencySerieUpdate value);

  // ---- The window

  virtual int32_t MaxPriceIndex() const = 0;
  virtual int32_t MinPriceIndex() const = 0;
  virtual void MoveBy(int32_t a_nCount) { SetFirstIndex(FirstIndex() + a_nCount); }
  void Last() { SetActualIndex(FirstIndex() + Range() - 1); }
  bool FirstBefore() {
    First();
    return Prior();
  }
  bool HasMaxMin() const { return m_bHasMaxMin; }  // the series has prices
  void SetHasMaxMin(bool value) { m_bHasMaxMin = value; }
  bool CalcMaxMin() const { return m_bHasMaxMin && m_bCalcMaxMin; }
  void SetCalcMaxMin(bool value) { m_bCalcMaxMin = value && m_bHasMaxMin; }
  double MaxPrice() const { return m_bHasMaxMin ? m_sMaxPrice : 0; }
  double MinPrice() const { return m_bHasMaxMin ? m_sMinPrice : 0; }

  // ---- Who is told, in the order in which they joined. One that fails is told no more. They may leave and
  // join while they are being told, but not free the cursor.

  void AddNotifiable(ISGDBNotifiable* a_Notifiable) { m_lstNotifiable.Add(a_Notifiable); }
  void RemoveNotifiable(ISGDBNotifiable* a_Notifiable) { m_lstNotifiable.Remove(a_Notifiable); }
  size_t NotifiableCount() const { return m_lstNotifiable.Count(); }
  void AddFrequencySubscriber(IFrequencyChangedSubscriber* subscriber) {
    m_lstFrequencyNotifiable.Add(subscriber);
  }
  void RemoveFrequencySubscriber(IFrequencyChangedSubscriber* subscriber) {
    m_lstFrequencyNotifiable.Remove(subscriber);
  }

 protected:
  // The sessions must outlive the cursor.
  TCustomSGDB(TAssetIdentifier AssetID, TCustomAfterDateManager& a_AfterDateManager);

  void NotificaNewData(int32_t a_nStart, TUpdateType a_atType);
  void NotificaDataChange(bool a_bUserChange);
  void NotificaRange(RangeChangeType a_RangeChangeType);
  void NotificaPaperBefore();
  void NotificaPaperAfter();
  void NotificaLoadingProgress();
  void NotificaDataConsistent();

  double m_sMaxPrice = 100;  // of the window
  double m_sMinPrice = 0;
  bool m_bConsistent = false;  // the series is complete
  int32_t m_nLoadingProgress = 100;

 private:
  void ForEachSGDBNotifiable(std::string_view strLabel, const std::function<void(ISGDBNotifiable&)>& call,
                             const std::function<std::string()>& detail = {});

  bool m_bHasMaxMin = true;
  bool m_bCalcMaxMin = true;
  uint32_t m_nRequestPriority = 5;
  TListSubscriber<ISGDBNotifiable> m_lstNotifiable;
  TListSubscriber<IFrequencyChangedSubscriber> m_lstFrequencyNotifiable;
};

}  // namespace kestro
