#pragma once

#include <cstdlib>
#include <memory>
#include <span>

#include "records/BookRecords.h"

// One side of a full book, as book callbacks carry it: packed, little-endian. The host gives each array back
// with FreePointer.
namespace kestro {

struct TFreeArray {
  void operator()(void* array) const { free(array); }
};
using TBookArray = std::unique_ptr<void, TFreeArray>;

enum class TBookArrayVersion { V1, V2 };  // V2 has quantities of 64 bits

// `last`: the side ends with these offers.
TBookArray MakeOfferArray(std::span<const BookOffer> offers, bool last, TBookArrayVersion version);
// Nothing for an empty side.
TBookArray MakePriceArray(std::span<const BookPriceGroup> levels, TBookArrayVersion version);

}  // namespace kestro
