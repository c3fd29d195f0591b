#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "logging/ListSubscriberU.h"
#include "records/MarketDataRecords.h"
#include "series/SGDBNotifiable.h"

namespace kestro {

class TCustomAfterDateManager;
class TData;

// Reads a series of an asset on the connector thread: one item after the other, and a visible window over
// them. Those who watch it are told when items, window, asset or progress change.
class TCustomSGDB {
 public:
  virtual ~TCustomSGDB() = default;
  TCustomSGDB(const TCustomSGDB&) = delete;
  TCustomSGDB& operator=(const TCustomSGDB&) = delete;

  // ---- The series

  const TAssetIdentifier& AssetID() const { return m_AssetID; }
  virtual TData* Data() const = 0;
  virtual TDataSerieIdentifier DataSerieID() const = 0;
  virtual int32_t Size() const = 0;
  virtual int32_t FloatDigits() const { return 2; }
  int32_t LoadingProgress() const { return m_nLoadingProgress; }  // percent
  bool Loading() const { return m_nLoadingProgress < 100; }
  uint32_t RequestPriority() const { return m_nRequestPriority; }  // the smallest number comes first
  void SetRequestPriority(uint32_t value) { m_nRequestPriority = value; }
  // Cursors always get their changes at once. To ask for less only has the series ask again what is wanted.
  static constexpr TFrequencySerieUpdate CurrentFrequency() { return TFrequencySerieUpdate::fsuRealTime; }
  void SetCurrentFrequency(TFrequencySerieUpdate value);

  // ---- Items, by position

  virtual TQuoteIdentifier GetBasicQuoteID(int32_t nPos) const = 0;
  // Whether there is such an item, and where; else the place of the last one before it, -1 for none.
  virtual bool IndexOf(const TQuoteIdentifier& QuoteID, int32_t& nIndex) const = 0;

  // ---- The current item

  virtual int32_t ActualIndex() const = 0;
  virtual void SetActualIndex(int32_t nIndex) = 0;
  virtual bool GetValue(double& a_sValue) = 0;  // what the cursor stands for: a price cursor gives the close
  TQuoteIdentifier QuoteID() const { return GetBasicQuoteID(ActualIndex()); }
  TDateTime Date() const { return QuoteID().dtDate; }
  TMarketSession MarketSession();
  TDateTime DateOfSession();

  // The answer is whether there is an item there. Steps stay where they are when there is none.
  bool NextAll();  // the last item
  bool PriorAll();
  bool Next() { return NextN(1) > 0; }
  bool Prior() { return PriorN(1) > 0; }
  int32_t NextN(int32_t offset);  // as far as there are items; answers how far
  int32_t PriorN(int32_t offset);
  bool HasNext() const { return ActualIndex() < Size() - 1; }
  bool HasPrior() const { return ActualIndex() > 0 && Size() > 0; }
  bool GoToIndex(int32_t nIndex);
  // Without such an item the cursor goes to the last one before it, or to the first.
  bool GoToQuoteID(const TQuoteIdentifier& a_QuoteID);
  bool GoToDate(TDateTime a_dtDate) { return GoToQuoteID(TQuoteIdentifier::FromDate(a_dtDate)); }
  // How far it would be, from the current item or from the first visible one.
  bool DeltaBetweenActualData(const TQuoteIdentifier& QuoteID, int32_t& delta) const;
  bool DeltaBetweenFirstData(const TQuoteIdentifier& QuoteID, int32_t& delta) const;

  // ---- The window

  virtual int32_t FirstIndex() const = 0;
  virtual void SetFirstIndex(int32_t nIndex) = 0;
  virtual int32_t Range() const = 0;
  virtual void SetRange(int32_t nRange) = 0;
  virtual int32_t MaxPriceIndex() const = 0;
  virtual int32_t MinPriceIndex() const = 0;
  void MoveBy(int32_t a_nCount) { SetFirstIndex(FirstIndex() + a_nCount); }
  void First() { SetActualIndex(FirstIndex()); }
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

  // ---- Who is told, in the order in which they joined. One that fails is told no more.

  void AddNotifiable(ISGDBNotifiable* a_Notifiable) { m_lstNotifiable.Add(a_Notifiable); }
  void RemoveNotifiable(ISGDBNotifiable* a_Notifiable) { m_lstNotifiable.Remove(a_Notifiable); }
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

  TCustomAfterDateManager& m_AfterDateManager;
  TAssetIdentifier m_AssetID;
  double m_sMaxPrice = 100;  // of the window
  double m_sMinPrice = 0;
  bool m_bConsistent = false;  // the series is complete
  int32_t m_nLoadingProgress = 100;

 private:
  void ForEachSGDBNotifiable(std::string_view strLabel, const std::function<void(ISGDBNotifiable&)>& call);

  TMarketSession m_MarketSession;  // of the current item
  bool m_bHasMaxMin = true;
  bool m_bCalcMaxMin = true;
  uint32_t m_nRequestPriority = 5;
  TListSubscriber<ISGDBNotifiable> m_lstNotifiable;
  TListSubscriber<IFrequencyChangedSubscriber> m_lstFrequencyNotifiable;
};

}  // namespace kestro
