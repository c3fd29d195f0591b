#pragma once

#include <cstdint>
#include <functional>
#include <map>

#include "logging/ListSubscriberU.h"
#include "records/StudyRecords.h"
#include "series/SGDBNotifiable.h"
#include "series/SerieCursorU.h"

namespace kestro {

class TCalcData;

// Reads a series on the calculation thread, or what an indicator makes of one, and tells those who watch it
// of all changes.
class TCustomCalcSGDB : public TSerieCursor {
 public:
  virtual TCalcData* Data() const = 0;                            // of the asset; null once that is gone
  virtual int32_t ValidSize() const { return Size(); }            // how many items have a value
  int32_t LoadingProgress() const { return m_nLoadingProgress; }  // percent
  bool Loading() const { return m_nLoadingProgress < 100; }
  bool ConsistentData() const { return m_bConsistent; }  // the series is complete
  // Cursors always get their changes at once. To ask for less only has the series ask again what is wanted.
  void SetCurrentFrequency(TFrequencySerieUpdate value);
  virtual void RefreshFrequency() = 0;

  // ---- Values of the current item

  // One for each line, EmptyValueMarker where there is none. False, and nothing, when no line has any.
  virtual bool GetIndicatorValues(TDoubleArray& a_arValues) = 0;
  bool GetValue(double& a_sValue) override;                   // of the first line
  bool GetDoubleValue(double& a_sValue1, double& a_sValue2);  // the second is the first when it is missing
  bool GetAvgIndicatorValues(double& a_sValue);               // the mean, when all lines have one

  // ---- Who is told: the lowest priority first, then in the order in which they joined. One that fails is
  // told no more.

  void AddNotifiable(ICalcSGDBNotifiable* a_Notifiable, int32_t a_nPriority = 0);  // also more than once
  void RemoveNotifiable(ICalcSGDBNotifiable* a_Notifiable);                        // at any time
  size_t NotifiableCount() const;
  virtual void AddCandleCloseNotifiable(ICandleCloseNotifiable* a_Notifiable);
  virtual void RemoveCandleCloseNotifiable(ICandleCloseNotifiable* a_Notifiable);

 protected:
  using TSerieCursor::TSerieCursor;

  virtual void NotificaNewData(int32_t nIndex, TUpdateType kind);
  void NotificaNewProgress(int32_t nProgress);
  void NotificaDataConsistent(bool bConsistent);  // when that is new
  void NotificaEmptyData(bool bNotifyCSV);
  void NotificaCandleClose(int32_t nClosedIndex);
  bool HasCandleCloseNotifiable() const { return !m_lstCandleCloseNotifiable.Empty(); }

  int32_t m_nLoadingProgress = 0;

 private:
  using TFailureText = std::function<std::string(const TFailedSubscriber&)>;
  void Notify(TNotification notification, const TFailureText& text,
              const std::function<void(ICalcSGDBNotifiable&)>& call);
  bool HasNotifiable(const ICalcSGDBNotifiable* a_Notifiable) const;

  bool m_bConsistent = false;
  std::map<int32_t, TListSubscriber<ICalcSGDBNotifiable>> m_lstNotifiable;  // by priority
  TListSubscriber<ICandleCloseNotifiable> m_lstCandleCloseNotifiable;
};

}  // namespace kestro
