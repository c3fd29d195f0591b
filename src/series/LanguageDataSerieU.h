#pragma once

#include <cstdint>
#include <string>

#include "records/BookRecords.h"
#include "records/LanguageDataTypesU.h"

namespace kestro {

class TCustomAsset;
class TSerieCursor;

// A series as the language sees it in which users write their own indicators and strategies. The answer is
// false where there is no such value.
class ILanguageDataSerie {
 public:
  virtual TSerieCursor& GetObject() = 0;                   // for moving over the items
  virtual const TCustomAsset* GetCustomAsset() const = 0;  // for what orders go by; null once it is gone
  virtual std::string GetName() const = 0;                 // as users read it, with the indexer
  virtual uint64_t GetUniqueHash() const = 0;              // the same for the same asset, shown alike

  virtual TinyBookAggregatedData GetBestOffers() const = 0;  // 0 where there is none

  // By the sessions of the asset.
  virtual TDateTime IncSessions(TDateTime dtDate, int32_t nCount) const = 0;
  virtual TDateTime DateOfMarket(TDateTime dtDate) const = 0;

  // What an item has under a key: 0 close, 1 volume, 2 quantity, 3 open, 4 high, 5 low. From 6 to 13 it is
  // what the language itself has put there, until Reset().
  virtual bool GetBasicItem(int32_t nPos, double& dValue, int32_t nItemIndex) = 0;
  virtual void SetBasicItem(int32_t nPos, const SeriesRec& Item, int32_t nItemIndex) = 0;
  virtual bool GetNeg(int32_t nPos, int32_t& nValue) const = 0;  // the number of trades
  virtual void Reset() = 0;

 protected:
  ~ILanguageDataSerie() = default;
};

}  // namespace kestro
