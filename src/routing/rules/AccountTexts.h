#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "records/RoutingCodes.h"
#include "records/SubAccountRecords.h"

// How accounts are shown and named. Under the routing lock.
namespace kestro {

enum class TWalletType : uint8_t;
struct TAccountDescription;

// With numbers and names hidden as the user has set it.
std::string GetAccountIDText(const TAccountDescription& AccDesc);
std::string GetAccountHolderText(const TAccountDescription& AccDesc);
// "Broker;12345;Holder". Wallets have their kind and their name in front. `bCryptoShort`: without the number
// for accounts of crypto currencies.
std::string GetAccDescText(const TAccountDescription& AccDesc, bool bCryptoShort = false);

// The key of an account in lists; `strText` names its sub-account.
std::string BuildAccountKey(TBrokerID nBrokerID, std::string_view strAccountID, uint8_t ftFeedID,
                            std::string_view strText = {});
std::string BuildWalletGroupID(const TAccountDescription& AccDesc, TWalletType wtWalletType);

// Texts that stand for several accounts, in the user's language or in English
std::string GetAllAccountsText();
bool IsAllAccountsText(std::string_view strText);
bool IsAllAccountsConsolidatedText(std::string_view strText);
bool IsInvisibleAccountsText(std::string_view strText);

// 0 to 2, as arrays of them are indexed; -1 for others.
constexpr int32_t AssetRiskKindToIndex(TAssetClass acKind) {
  const auto kind = static_cast<int32_t>(acKind);
  return kind >= 1 && kind <= 3 ? kind - 1 : -1;
}
SubAccountAsset NewSubAccountAsset();

}  // namespace kestro
