#pragma once

#include "calc/SerieSignals.h"
#include "series/CustomDataSerieU.h"

namespace kestro {

// What the server sends of single trades. Their history comes in batches, the newest first.
class TTradeLikeDataSerie : public TCustomDataSerie {
 public:
  void AddHistory(std::shared_ptr<TPageDataSerie> lstList, const DataSerieRequest& a_Request) override;

 protected:
  using TCustomDataSerie::TCustomDataSerie;

 private:
  virtual void BeforeHistory(const TQuoteIdentifier& /*qidFirst*/) {}
  virtual void AfterWholeHistory() {}
};

// Every trade of an asset. All series that are built from trades follow it.
class TTradeDataSerie final : public TTradeLikeDataSerie {
 public:
  explicit TTradeDataSerie(ISerieOwner& a_Data)
      : TTradeLikeDataSerie(a_Data, nullptr, TDataSerieLevel::Trade, 1, 1) {}
  ~TTradeDataSerie() override;

  void AddQuotes(const TSerieSignals& Signals);  // trades, and those that were taken back
  void AddHistory(std::shared_ptr<TPageDataSerie> lstList, const DataSerieRequest& a_Request) override;
  void CreateSerieValues() override;
  void CreateSerieValues(const TQuoteIdentifier& a_qidEnd) override;
  void ReloadSerie() override;
  void Discard() override { m_bStored = false; }
  void PrepareReplayAction() override;
  void ResetDataSerieState() override;

 private:
  void TrimSerie() override;
  TDateTime GetFirstDayToKeep();
  void AfterWholeHistory() override;
  void SaveWhole();
  TQuoteIdentifier GetSerieRequestBeginDate() override;
  bool IsTooEarly(TDateTime date) const;
  bool ShouldRequestOnFirstTrade() const;
  bool AddTrade(const IntraSignal& trade, bool bAtualiza);  // whether it came at the end
  void NotifyEmptyData();

  int32_t m_DaysToRequest = 0;  // sessions to ask for when there is nothing else to go by
  bool m_bStored = false;       // it has a history that the next run can go on from
  int32_t m_nSendStatitic = 3;  // how many more late trades the usage statistics are told of
};

// The trades of each moment, added up at each price. The server does that.
class TPriceActionDataSerie final : public TTradeLikeDataSerie {
 public:
  TPriceActionDataSerie(ISerieOwner& a_Data, TCustomDataSerie* a_BaseDataSerie, TDataSerieLevel a_nLevel,
                        int32_t a_nOffset, int32_t a_nFactor)
      : TTradeLikeDataSerie(a_Data, a_BaseDataSerie, a_nLevel, a_nOffset, a_nFactor) {}

  void AddHistory(std::shared_ptr<TPageDataSerie> lstList, const DataSerieRequest& a_Request) override;

 private:
  void BeforeHistory(const TQuoteIdentifier& qidFirst) override;
  bool IsHistoryExpected(const DataSerieRequest& a_Request) const;
};

}  // namespace kestro
