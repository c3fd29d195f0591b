#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "records/BookRecords.h"
#include "records/DataSerieRecords.h"

namespace kestro {

// What the items of a series result are.
enum class TDataSerieDataType : uint8_t { dstTrade, dstDaily, dstQuote, dstPriceAction, dstVolumeQuote };
std::string DataSerieDataTypeToString(TDataSerieDataType type);

// How a stored series differs from what the server has.
struct ChecksumResult {
  TDataSerieIdentifier DataSerieID;
  std::vector<std::shared_ptr<TPageDataSerie>> PageSeries;
  std::vector<TQuoteIdentifier> lstDates;
  int32_t nDelQuote = 0;
  int32_t nAddQuote = 0;
  int32_t nEditQuote = 0;
};

}  // namespace kestro
