#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "records/MarketDataRecords.h"

// What both data loaders keep in the data folder and in the settings.
namespace kestro {

// The hours of the exchanges as the Info server sent them last, a file for each exchange.
std::vector<TMarketHoursData> LoadMarketHoursFiles();
void SaveMarketHoursFile(uint8_t nExchange, std::string_view strData);  // throws when it cannot be written

// Deletes the entries of the setting "consistency2" that name no asset.
void CleanConsistencyRegistry();

}  // namespace kestro
