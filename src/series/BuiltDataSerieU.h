#pragma once

#include <cstdint>
#include <vector>

#include "records/StudyRecords.h"
#include "series/CustomDataSerieU.h"

namespace kestro {

// A series that can be built from a base series, item by item. A kind says what one more base item does to
// the last own item, and whether others follow. Without a base series the server sends its items.
class TBuiltDataSerie : public TCustomDataSerie {
 public:
  TBuiltDataSerie(ISerieOwner& a_Data, TCustomDataSerie* a_BaseDataSerie, TDataSerieLevel a_nLevel,
                  int32_t a_nOffset, int32_t a_nFactor)
      : TCustomDataSerie(a_Data, a_BaseDataSerie, a_nLevel, a_nOffset, a_nFactor) {}

  using TCustomDataSerie::CreateSerieValues;
  void CreateSerieValues() override;

 protected:
  virtual void AddBaseItem(int32_t nBaseIndex) = 0;

  // What a kind remembers beside its items, each in a meaning of its own.
  struct TState {
    double sLast = 0;
    double sMax = 0;
    double sMin = 0;
    int64_t nCount = 0;
    TInversionType itLastInv = TInversionType::itUnknown;
  } m_State;

  template <class Item>
  bool ReadLast(Item& item) const {
    const int32_t count = m_DataSerie->Count();
    if (count > 0) item = m_DataSerie->RequireItem<Item>(count - 1);
    return count > 0;
  }
  template <class Item>
  void WriteLast(const Item& item, bool bAppend = false) {
    bAppend ? (void)m_DataSerie->Add(&item) : m_DataSerie->PutItem(m_DataSerie->Count() - 1, &item);
  }

 private:
  // How everything was before a base item. What changes behind it is built again from there.
  struct TCheckpoint {
    TQuoteIdentifier qidBase;
    TSerieItem Last;
    TState State;
  };

  int32_t CreateSerieValuesFrom(int32_t nBaseIndex) override;
  int32_t CreateSerieValuesAddTrade(int32_t nBaseIndex) override;
  int32_t RecreateFromBaseIndex(int32_t nBaseIndex) override;
  void ResetConfig() override;

  TQuoteIdentifier m_qidFirstBuilt;        // the own item that began with the first checkpoint
  std::vector<TCheckpoint> m_Checkpoints;  // the oldest first
  int32_t m_nSinceCheckpoint = 0;          // base items
};

}  // namespace kestro
