#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "indicators/CalcSGDBU.h"
#include "records/AssetNotifiableU.h"
#include "records/IndicatorCatalogue.h"
#include "records/LanguageDataTypesU.h"

namespace kestro {

class TCustomCalcPriceSGDB;
class TSerieResults;

// What an indicator is made of.
struct TCalcIndicatorParts {
  int32_t nID = -1;                       // on the calculation thread
  int32_t nMainID = -1;                   // who wants it on the connector thread; -1: nobody
  std::shared_ptr<TCustomCalcSGDB> Base;  // the series that it is shown on
  std::shared_ptr<TCustomCalcSGDB> Data;  // the one that it is computed on: the same, or a custom series
  std::vector<ParamRec> lstParams;
};

// An indicator: lines of values over a series, computed again as the series changes. Each line ends at the
// last item and may begin later than the first. The values go to the connector thread, as long as somebody
// there wants them, and to other indicators that are computed on this one.
//
// A kind of indicator says how all values are computed and, where it can, how they follow a change. What
// would hold up the thread for long is computed in steps, with other work between them.
class TCalcIndicatorData : public TCustomCalcSGDB,
                           private ICalcSGDBNotifiable,
                           private IAdjustListNotifiable {
 public:
  ~TCalcIndicatorData() override;
  void Init();  // to be called once it is made: computes what there is

  int32_t ID() const { return m_nID; }
  IndicatorType IndType() const { return m_itType; }
  int32_t MainID() const { return m_nMainID; }
  void SetMainID(int32_t Value);
  // Whether it is what somebody asks for.
  bool Equals(const TIntervalTicker& Interval, IndicatorType itpIndicator,
              const std::vector<ParamRec>& lstParams, const std::optional<TAssetIndexer>& AssetIndexer) const;

  TCalcData* Data() const override { return m_pdbBase->Data(); }
  void RefreshFrequency() override { m_pdbData->RefreshFrequency(); }
  TDataSerieIdentifier DataSerieID() const override { return m_pdbBase->DataSerieID(); }
  int32_t Size() const override { return m_pdbBase->Size(); }
  int32_t ValidSize() const override;
  int32_t FloatDigits() const override;
  TQuoteIdentifier GetBasicQuoteID(int32_t nPos) const override { return m_pdbBase->GetBasicQuoteID(nPos); }
  bool IndexOf(const TQuoteIdentifier& QuoteID, int32_t& nIndex) const override {
    return m_pdbBase->IndexOf(QuoteID, nIndex);
  }
  int32_t ActualIndex() const override { return m_pdbBase->ActualIndex(); }
  void SetActualIndex(int32_t nIndex) override { m_pdbBase->SetActualIndex(nIndex); }
  int32_t FirstIndex() const override { return m_pdbBase->FirstIndex(); }
  void SetFirstIndex(int32_t nIndex) override { m_pdbBase->SetFirstIndex(nIndex); }
  int32_t Range() const override { return m_pdbBase->Range(); }
  void SetRange(int32_t nRange) override { m_pdbBase->SetRange(nRange); }

  bool GetIndicatorValues(TDoubleArray& a_arValues) override;
  // Of the item at a position. 0 and false when the line has none there.
  bool GetBasicItem(int32_t nPos, double& dValue, size_t nLine) const;

  // False as long as it waits for items, or for more steps.
  bool CanNotifyFullProgress() const { return !m_bWaitingForNewData && !m_bContinueCalc; }

  // ---- Steps

  void ContinueCalc();  // does the next one, if there is one
  int32_t CalcToIndex() const { return m_nCalcToIndex; }
  int32_t IndicesProcessed() const { return m_nIndicesProcessed; }  // since memory was released
  void ReleaseMemory();

  // For programs of users that follow the indicator until it goes.
  void AddVM(IVMNotifiable* VM) { m_lstVMs.Add(VM); }
  void RemoveVM(IVMNotifiable* VM) { m_lstVMs.Remove(VM); }

  // Computes everything at once and then the later part again, and logs whether the values are the same.
  bool CompareCalcHistRT();

 protected:
  TCalcIndicatorData(TCalcIndicatorParts a_Parts, IndicatorType a_itType, size_t nLines);

  // Computes all values, or begins to compute them in steps.
  virtual void CreateIndicatorValues() = 0;
  // After a change of that item and of those behind it. Answers the first position in the lines that is
  // different, -1 for none.
  virtual int32_t UpdateIndicatorValues(int32_t nIndex);

  TCustomCalcPriceSGDB& Prices() const;              // what it is computed on. Throws when that has no prices
  void NotificaStep(int32_t nDone, int32_t nCount);  // of the items, while everything is computed

  // Computes the values of the next kStepItems items from m_nCalcToIndex on, and moves that behind them.
  // Clears m_bContinueCalc, which CreateIndicatorValues() has set, behind the last item. The lines are as
  // long from the first step on as they will be.
  virtual void ContinueCreateIndicatorValues() {}
  virtual void IndicatorReleaseMemory() {}  // of the items that the steps have read
  static constexpr int32_t kStepItems = 40'960;

  std::vector<ParamRec> m_lstParams;
  TDoubleListArray m_arValues;  // by line, over the series that it is computed on
  bool m_bContinueCalc = false;
  int32_t m_nCalcToIndex = 0;

 private:
  std::string ToString() const override;
  void OnNewData(TCustomCalcSGDB& Sender, int32_t nIndex, TUpdateType kind) override;
  void OnNewProgress(int32_t nProgress) override;
  void OnDataConsistent(TCustomCalcSGDB&, bool bConsistent) override { NotificaDataConsistent(bConsistent); }
  void FullProgress() override;
  void OnEmptyData(TCustomCalcSGDB& Sender, bool bNotifyCSV) override;
  void AdjustListChange(IAssetSender& sender) override;

  void FollowSeries();
  void RequestStep();
  void HandOnValues(int32_t nFirst, int32_t nBaseIndex, int32_t nIndex, TUpdateType kind);
  const TDoubleListArray& GetValuesArray() const { return m_bCustomSGDB ? m_arBaseValues : m_arValues; }
  int32_t CustomIndexOf(int32_t nBaseIndex) const;
  bool IsShownBefore(TUpdateType kind) const;
  int32_t MapCustomValues(int32_t nBaseIndex);
  void FollowCustomAdjusts(bool bFollow);

  std::string Name() const { return GetIndicatorName(m_itType); }
  TSerieResults* Results() const;  // null when nobody wants them
  void NotificaProgress(int32_t nProgress);
  void NotifyNewValues(int32_t nFirst, int32_t nIndex, TUpdateType kind);
  void NotifyMainThread(int32_t nFirst, int32_t nIndex, TUpdateType kind);
  void NotifyFullDataToMain();
  void NotifyDelayCalc();
  void ReportFullRecalc(int32_t nIndex);

  const int32_t m_nID;
  const IndicatorType m_itType;
  const std::shared_ptr<TCustomCalcSGDB> m_pdbBase;
  std::shared_ptr<TCustomCalcSGDB> m_pdbData;
  const bool m_bCustomSGDB;  // the base is another series
  const TAssetIdentifier m_CustomAssetID;
  TDoubleListArray m_arBaseValues;     // the same values over the base then
  std::vector<int32_t> m_arBaseStart;  // where these lines begin
  int32_t m_nMainID;                   // who wants it on the connector thread; -1: nobody
  bool m_bLastValue = false;           // nothing but the last value is wanted there
  bool m_bWaitingForNewData = false;
  bool m_bShowProgress = true;  // not while items are added to what is shown already
  bool m_bStepRequested = false;
  int32_t m_nIndicesProcessed = 0;
  int32_t m_nProgress = 0;  // percent
  int32_t m_nFullRecalcs = 0;
  int64_t m_nStartCalc;  // HighResNowNs(); 0 once its delay was looked at
  int64_t m_nActualCalcDelay = 0;
  TListSubscriber<IVMNotifiable> m_lstVMs;
};

}  // namespace kestro
