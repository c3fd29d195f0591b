/*
 * Copies book rows into versioned entries that the caller supplies, checking the version before
 * any field is written.
 */
#include "records/KestroAPIMarketDataTypesU.h"

#include "records/ConnectorRecords.h"

namespace kestro {

bool TryPriceLevelToDepthEntry(const BookPriceGroup& level, TPriceDepthEntry& entry) {
  if (entry.Version != 0) return false;
  entry.Price = level.dPrice;
  entry.Quantity = level.nQtd;
  entry.Count = level.nCount;
  return true;
}

bool TryBookOfferToMarketDepthEntry(const BookOffer& offer, TMarketDepthEntry& entry) {
  if (entry.Version != 0) return false;
  // The offer's TDateTime becomes a SYSTEMTIME here; the other fields are assigned directly.
  entry.OfferDate = DateTimeToSystemTime(offer.dtOffer);
  entry.Price = offer.dPrice;
  entry.Quantity = offer.nQtd;
  entry.AgentID = offer.nAgent;
  entry.OfferID = offer.nOfferID;
  return true;
}

}  // namespace kestro
