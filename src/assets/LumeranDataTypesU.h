#pragma once

#include <cstdint>

#include "records/TickerInfoRecords.h"
#include "reference/ExchangeManagerU.h"

// What follows from the ticker information of an asset, and what holds for an asset without any. All of it
// may be asked from any thread.
namespace kestro {

// The system's own classification.
TTipoAtivo GetTipoAtivo(const TExchangeManager& a_ExchangeManager, const TNewTickerInfo& Info);

// Copies what the description of an asset takes from its ticker information. Exchanges that don't send the
// extended fields get defaults. What is no part of a description stays in `Dest` as it was.
void AssignTickerInfo(const TExchangeManager& a_ExchangeManager, TNewTickerInfo& Dest,
                      const TNewTickerInfo& Source);

double GetDefaultMinPriceIncrement(const TAssetIdentifier& AssetID);
int32_t GetDefaultLote(const TAssetIdentifier& AssetID);

// The future by which the market prices a currency; the empty identifier when there is none.
TAssetIdentifier GetCurrencyFuture(uint8_t pcCurrency);
double GetCurrencyFutureMultiplier(uint8_t pcCurrency);  // its price is that of so many units

}  // namespace kestro
