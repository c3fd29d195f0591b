#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"
#include "records/RoutingCodes.h"

namespace kestro {

// The key of a routed account: what every account, position, order request and account callback names it by.
// A fresh record is not the empty description: that one has broker -1 and the defaults of Create.
struct TAccountDescription {
  TBrokerID nCorretoraID{};     // broker
  std::string strAccountID;     // at the broker
  std::string strSubAccountID;  // empty for the account itself
  int64_t nWalletID = 0;        // 0 for none
  uint8_t ftFeedID = 0;
  std::string strTitular, strSubTitular;  // holders of account and sub-account
  std::string strWalletName;
  bool bCorretoraIsTest = false;     // simulated broker
  bool bCorretoraIsNewTest = false;  // simulated broker of the newer kind
  TUserType utUserType{};
  uint8_t pcCurrency = 0;  // currency id and its code text
  std::string strCurrency;
  std::string strGroupID;
  bool bIsRerize = false;  // crypto account
  bool bVisible = false;
  int32_t nAgentID = 0;  // market agent of the broker
  bool bDayTrade = false;
  int64_t nInstanceID = 0;  // copy-trading instance
  uint8_t adType = 0;

  static TAccountDescription Create(TBrokerID brokerID, std::string_view accountID,
                                    std::string_view subAccountID = {}, int64_t walletID = 0,
                                    std::string_view groupID = {});
  static TAccountDescription Empty() { return Create(TBrokerID::None, {}); }
  void Clear() { *this = Empty(); }
  bool IsEmpty() const { return *this == Empty(); }
  bool IsAllAccounts() const { return nCorretoraID == TBrokerID::All; }

  // The same account, seen by the same kind of user in the same currency and group. Names, the agent and the
  // other flags do not count.
  bool operator==(const TAccountDescription& other) const;
  // The same account under the same holder names, in whatever currency and group.
  bool EqualHolder(const TAccountDescription& other) const;

  // The text "12_123__0_1" by which settings name an account: broker, account, sub-account, wallet and
  // currency. What it does not hold comes back with the defaults of Create. Account and sub-account ids must
  // not contain "_", except the name of a group, which stands as the account of the entry for all accounts.
  std::string ToKey() const;
  static TAccountDescription CreateFromKey(std::string_view key);

  std::string ToLogString() const;  // broker, account, sub-account and wallet
  std::string ToString() const;
};

// Hash and equality of maps of accounts: broker, account, sub-account and feed count, wallet, currency and
// group do not.
struct TAccountDescComparer {
  bool operator()(const TAccountDescription& a, const TAccountDescription& b) const;
  size_t operator()(const TAccountDescription& description) const;
};

// The key of a position.
uint64_t HashAccountKey(TBrokerID brokerID, std::string_view accountID, int64_t walletID);

}  // namespace kestro
