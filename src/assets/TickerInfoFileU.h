#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "assets/ITickerInfoManager.h"

namespace kestro {

class TExchangeManager;

// The file in which the library keeps ticker information from one run to the next. The calculation thread
// reads and writes it; the connector thread's side reads it too, and takes some of it otherwise.
struct TTickerInfoFileRules {
  std::string_view strClass;       // of the reader, for the log
  std::string_view strDigitsText;  // begins the report of impossible digits
  bool bAnsiInVersion1;            // else its texts have one byte a character
  bool bFromServerSince12;         // takes that flag from the versions that have it last
  bool bOnlyPutsAreNoCalls;        // else whatever is not marked as a call is none
};

enum class TTickerInfoLoad : uint8_t { Loaded, NoFile, Failed };

// Hands on every record that is whole. Which tickers servers refused does not outlive the run.
TTickerInfoLoad LoadTickerInfo(const TTickerInfoFileRules& rules, const TExchangeManager& a_ExchangeManager,
                               const std::function<void(TNewTickerInfo)>& add);

// Replaces the file; replayed assets are left out. Deletes it when there is nothing at all. Throws when the
// file cannot be written, and leaves it as it was.
void SaveTickerInfo(const TExchangeManager& a_ExchangeManager, const std::vector<TTickerInfoRef>& infos);

// The record as it stands in the file; nothing for one that is too long for its readers.
std::string TickerInfoToFrame(const TNewTickerInfo& Info);

}  // namespace kestro
