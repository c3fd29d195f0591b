#pragma once

#include <cstdint>

#include "records/MarketDataRecords.h"

namespace kestro {

class TCustomAfterDateManager;

// Goes over the items of a series, one after the other, and has a visible window over them.
class TSerieCursor {
 public:
  virtual ~TSerieCursor() = default;
  TSerieCursor(const TSerieCursor&) = delete;
  TSerieCursor& operator=(const TSerieCursor&) = delete;

  // ---- The series

  const TAssetIdentifier& AssetID() const { return m_AssetID; }
  virtual TDataSerieIdentifier DataSerieID() const = 0;
  virtual int32_t Size() const = 0;
  virtual int32_t FloatDigits() const { return 2; }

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
  void First() { SetActualIndex(FirstIndex()); }

 protected:
  // The sessions must outlive the cursor.
  TSerieCursor(TAssetIdentifier AssetID, TCustomAfterDateManager& a_AfterDateManager);

  TAssetIdentifier m_AssetID;
  TCustomAfterDateManager& m_AfterDateManager;

 private:
  TMarketSession m_MarketSession;  // of the current item
};

}  // namespace kestro
