#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "records/AccountDescription.h"

// Accounts by what is known of them. Under the routing lock.
namespace kestro {

// The whole description of the account, sub-account, wallet or group that this one names; the empty one when
// there is none. While orders are simulated, accounts of real brokers don't count.
TAccountDescription ResolveAccountDescription(const TAccountDescription& Input);
TAccountDescription BuildAccountDescription(TBrokerID nCorretoraID, std::string_view strAccountID,
                                            std::string_view strSubAccountID = {}, int64_t nWalletID = 0,
                                            std::string_view strGroupID = {});

// "Holder (Broker)"; with a single broker the holder alone.
std::string GetAccountDisplayName(const TAccountDescription& AccDesc, bool bSingleBroker);

}  // namespace kestro
