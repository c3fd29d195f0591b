#pragma once

#include "calc/SerieSignals.h"
#include "series/CustomDataSerieU.h"

namespace kestro {

// Every trade of an asset. All series that are built from trades follow it.
class TTradeDataSerie final : public TCustomDataSerie {
 public:
  explicit TTradeDataSerie(ISerieOwner& a_Data)
      : TCustomDataSerie(a_Data, nullptr, TDataSerieLevel::Trade, 1, 1) {}
  ~TTradeDataSerie() override;

  void AddQuotes(const TSerieSignals& Signals);  // trades, and those that were taken back
  void AddHistory(std::shared_ptr<TPageDataSerie> lstList, const DataSerieRequest& a_Request) override;
  void CreateSerieValues() override;
  void CreateSerieValues(const TQuoteIdentifier& a_qidEnd) override;
  void ReloadSerie() override;
  void PrepareReplayAction() override;
  void ResetDataSerieState() override;

 private:
  void TrimSerie() override;
  TDateTime GetFirstDayToKeep();
  void SaveWhole();
  TQuoteIdentifier GetSerieRequestBeginDate() override;
  bool IsTooEarly(TDateTime date) const;
  void AddTrade(const IntraSignal& trade, bool bAtualiza);
  void NotifyEmptyData();

  int32_t m_DaysToRequest = 0;  // sessions to ask for when there is nothing else to go by
  bool m_bStored = false;       // it has a history that the next run can go on from
  int32_t m_nSendStatitic = 3;  // how many more late trades the usage statistics are told of
};

// The trades of each moment, added up at each price. The server does that.
class TPriceActionDataSerie final : public TCustomDataSerie {
 public:
  TPriceActionDataSerie(ISerieOwner& a_Data, TCustomDataSerie* a_BaseDataSerie, TDataSerieLevel a_nLevel,
                        int32_t a_nOffset, int32_t a_nFactor)
      : TCustomDataSerie(a_Data, a_BaseDataSerie, a_nLevel, a_nOffset, a_nFactor) {}

  void AddHistory(std::shared_ptr<TPageDataSerie> lstList, const DataSerieRequest& a_Request) override;

 private:
  bool IsHistoryExpected(const DataSerieRequest& a_Request) const;
};

}  // namespace kestro
