#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "KestroDLL.h"
#include "records/AssetDataTypesU.h"

// Identifiers of the objects that serve the exported interface. Records whose names end in In hold their
// texts, without a terminating zero, and can be copied as they are; the others point to texts that are valid
// during the call.
namespace kestro {

using TTicker = std::array<char16_t, 50>;
using TString0In = std::array<char16_t, 100>;
using TString1In = std::array<char16_t, 256>;

struct TAssetIdentifierRec {
  const char16_t* Ticker = nullptr;
  uint8_t Exchange = 0, FeedType = 0;
};

struct TAssetIdentifierIn {
  TTicker Ticker{};
  uint8_t TickerLength = 0, Exchange = 0, FeedType = 0;
};

struct TAccountIdentifier {
  uint8_t Version = 0;
  int32_t BrokerID = 0;
  const char16_t* AccountID = nullptr;
  const char16_t* SubAccountID = nullptr;
  KestroInt64 WalletID = 0;
};

struct TAccountIdentifierIn {
  uint8_t Version = 0;
  int32_t BrokerID = 0;
  TString0In AccountID{};
  uint8_t AccountIDLength = 0;
  TString0In SubAccountID{};
  uint8_t SubAccountIDLength = 0;
  KestroInt64 WalletID = 0;
};

struct TOrderIdentifier {
  const char16_t* ServerID = nullptr;
  KestroInt64 PlatformID = 0;
};

struct TOrderIdentifierIn {
  TString0In ServerID{};
  uint8_t ServerIDLength = 0;
  KestroInt64 PlatformID = 0;
};

// The ticker lies in the given buffer, which has to live as long as the record.
TAssetIdentifierRec ToAssetIdentifierRec(const TAssetIdentifier& asset, std::u16string& ticker);
// Of a ticker that is too long the first 50 characters count.
void ToAssetIdentifierIn(const TAssetIdentifier& asset, TAssetIdentifierIn& record);

}  // namespace kestro
