#pragma once

#include <cstdint>
#include <string>

#include "records/CodeTable.h"
#include "records/DataSerieRecords.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/MarketCodes.h"

// How series, the cursors that read them and those who watch the cursors talk to each other. All calls come
// on the thread that owns the sender.
namespace kestro {

class TCustomCalcSGDB;
class TCustomSGDB;

KESTRO_CODES(RangeChangeType, rcNone, rcUserChange, rcIntervalChange);
inline std::string RangeChangeTypeToString(RangeChangeType type) { return CodeToName(type, "rcNone"); }

// Watches a cursor of the connector thread.
class ISGDBNotifiable {
 public:
  virtual void OnDataChange(TCustomSGDB& Sender, double a_curMax, double a_curMin, bool a_bUserChange) = 0;
  virtual void OnRangeChange(TCustomSGDB& Sender, int32_t a_nRange, RangeChangeType a_RangeChangeType) = 0;
  virtual void OnNewData(TCustomSGDB& Sender, int32_t nStart, TUpdateType atType) = 0;  // from that item on
  virtual void BeforePaperChange(TCustomSGDB& Sender) = 0;  // the cursor goes to another asset
  virtual void AfterPaperChange(TCustomSGDB& Sender) = 0;
  virtual void OnLoadingProgress(TCustomSGDB& Sender) = 0;
  virtual void OnDataConsistent(TCustomSGDB& Sender, bool bConsistent) = 0;

 protected:
  ~ISGDBNotifiable() = default;
};

class IFrequencyChangedSubscriber {
 public:
  virtual void FrequencyChanged(TCustomSGDB& Sender) = 0;

 protected:
  ~IFrequencyChangedSubscriber() = default;
};

// Told before a price cursor reads everything again.
class ISGDBBeforeRefreshData {
 public:
  virtual void BeforeRefreshData(TCustomSGDB& Sender) = 0;

 protected:
  ~ISGDBBeforeRefreshData() = default;
};

// Watches a cursor or an indicator of the calculation thread.
class ICalcSGDBNotifiable {
 public:
  virtual std::string ToString() const { return {}; }  // as logs call it; else they give its class
  virtual void OnNewData(TCustomCalcSGDB& Sender, int32_t nIndex, TUpdateType kind) = 0;
  virtual void OnNewProgress(int32_t nProgress) = 0;  // percent
  virtual void OnDataConsistent(TCustomCalcSGDB& Sender, bool bConsistent) = 0;
  virtual void FullProgress() = 0;
  // A load brought nothing. `bNotifyCSV`: those who wait for a whole history go on with what there is.
  virtual void OnEmptyData(TCustomCalcSGDB& /*Sender*/, bool /*bNotifyCSV*/) {}

 protected:
  ~ICalcSGDBNotifiable() = default;
};

class ICandleCloseNotifiable {
 public:
  virtual void OnCandleClose(TCustomCalcSGDB& Sender, int32_t nClosedIndex) = 0;

 protected:
  ~ICandleCloseNotifiable() = default;
};

// A cursor of the calculation thread, as the series that it reads sees it.
class ICalcPriceSGDB {
 public:
  virtual const TAssetIdentifier& GetAssetID() const = 0;
  virtual TFrequencySerieUpdate GetCurrentFrequency() const = 0;  // in which it wants changes

  virtual void RefreshData() = 0;  // everything may be different
  virtual void RefreshData(int32_t nFromIndex, TUpdateType kind) = 0;
  // For cursors of another asset, whose positions are others.
  virtual void RefreshData(const TQuoteIdentifier& QuoteID, TUpdateType kind) = 0;
  virtual void OnNewProgress(int32_t nProgress) = 0;  // percent
  virtual void RefreshConsistency(bool bConsistent) = 0;
  virtual void NotifyEmptyData(bool bNotifyCSV) = 0;  // a load brought nothing
  virtual void NotifyCandleClose(int32_t nClosedIndex) = 0;
  virtual void ReleaseSerie() {}  // it goes away: a cursor that is still there must not touch it again

 protected:
  ~ICalcPriceSGDB() = default;
};

}  // namespace kestro
