/*
 * Builds account descriptions, compares them by several measures of sameness, and turns them into
 * key text, log text and hashes. What ToKey writes is read back by CreateFromKey, which splits the
 * text and fills the fields through Create. ToKey leaves out the group, so a description read back
 * can't be assumed equal to the one written. TAccountDescComparer serves as both equality and
 * hash, and these two have to stay in step.
 */
#include "records/AccountDescription.h"

#include <fmt/format.h>

#include <tuple>

#include "core/Lookup3.h"
#include "core/Text.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"

namespace kestro {

TAccountDescription TAccountDescription::Create(TBrokerID brokerID, std::string_view accountID,
                                                std::string_view subAccountID, int64_t walletID,
                                                std::string_view groupID) {
  TAccountDescription description;
  description.nCorretoraID = brokerID;
  description.strAccountID = accountID;
  description.strSubAccountID = subAccountID;
  description.nWalletID = walletID;
  description.strGroupID = groupID;
  description.bCorretoraIsTest = true;
  // Derived from the number a new description starts with; code that changes pcCurrency afterwards
  // has to set this again.
  description.strCurrency = CurrencyIdToCode(description.pcCurrency);
  description.bVisible = true;
  description.nAgentID = -1;
  description.nInstanceID = -1;
  return description;
}

bool TAccountDescription::operator==(const TAccountDescription& other) const {
  // Takes its argument by reference because std::tie keeps references to the fields; a copy would
  // be gone before the comparison.
  const auto key = [](const TAccountDescription& d) {
    return std::tie(d.nCorretoraID, d.ftFeedID, d.pcCurrency, d.bCorretoraIsTest, d.utUserType, d.nWalletID,
                    d.strSubAccountID, d.strAccountID, d.strGroupID);
  };
  return key(*this) == key(other);
}

// Unlike operator==, this ignores pcCurrency and strGroupID but compares strTitular and
// strSubTitular.
bool TAccountDescription::EqualHolder(const TAccountDescription& other) const {
  const auto key = [](const TAccountDescription& d) {
    return std::tie(d.nCorretoraID, d.ftFeedID, d.strAccountID, d.strTitular, d.strSubTitular,
                    d.strSubAccountID, d.bCorretoraIsTest, d.utUserType, d.nWalletID);
  };
  return key(*this) == key(other);
}

std::string TAccountDescription::ToKey() const {
  return fmt::format("{}_{}_{}_{}_{}", IdValue(nCorretoraID), strAccountID, strSubAccountID, nWalletID,
                     pcCurrency);
}

TAccountDescription TAccountDescription::CreateFromKey(std::string_view key) {
  std::vector<std::string> tokens = SplitText(key, '_');
  // The name of a group may hold "_". What follows it is known: no sub-account and two numbers.
  if (const size_t count = tokens.size(); count > 5 && tokens[0] == "-2" && tokens[count - 3].empty() &&
                                          TextToInt64(tokens[count - 2]) && TextToInt32(tokens[count - 1])) {
    // With "-2_a_b__7_1" the tokens are -2, a, b, an empty one, 7 and 1. The end is "__7_1", 5
    // characters, so the name is the 11 - 3 - 5 = 3 characters after "-2_": "a_b".
    const std::string end = "__" + tokens[count - 2] + "_" + tokens[count - 1];
    const std::string name(key.substr(3, key.size() - 3 - end.size()));
    tokens = {tokens[0], name, "", tokens[count - 2], tokens[count - 1]};
  }
  // Makes the indexes up to 5 valid for short keys; tokens that are missing become empty text. A
  // key of five tokens thus gives an empty group.
  tokens.resize(6);
  TAccountDescription description = Create(TBrokerID{TextToInt32(tokens[0]).value_or(-1)}, tokens[1],
                                           tokens[2], TextToInt64(tokens[3]).value_or(0), tokens[5]);
  description.pcCurrency = static_cast<uint8_t>(TextToInt32(tokens[4]).value_or(0));
  description.strCurrency = CurrencyIdToCode(description.pcCurrency);
  return description;
}

std::string TAccountDescription::ToLogString() const {
  return RecordText("BrokerID=", nCorretoraID, " Conta=", strAccountID, " SubConta=", strSubAccountID,
                    " WalletID=", nWalletID);
}

std::string TAccountDescription::ToString() const {
  return RecordText(
      ToLogString(), " ftFeedID=", ftFeedID, " Titular=", strTitular, " SubTitular=", strSubTitular,
      " BrokerIsTest=", bCorretoraIsTest, " BrokerIsNewTest=", bCorretoraIsNewTest, " IsRerize=", bIsRerize,
      " Currency=", strCurrency, " GroupID=", strGroupID, " Currency=", pcCurrency, " UserType=", utUserType,
      " Visible=", bVisible, " AgentID=", nAgentID, " DayTrade=", bDayTrade);
}

bool TAccountDescComparer::operator()(const TAccountDescription& a, const TAccountDescription& b) const {
  return a.nCorretoraID == b.nCorretoraID && a.strAccountID == b.strAccountID &&
         a.strSubAccountID == b.strSubAccountID && a.ftFeedID == b.ftFeedID;
}

// Leaves out ftFeedID, which the equality compares: accounts that differ only in it share a hash
// and are told apart there. A field that the equality ignores must not enter the text, or equal
// descriptions could hash differently.
size_t TAccountDescComparer::operator()(const TAccountDescription& description) const {
  return Lookup3Text(fmt::format("_{}_{}_{}", IdValue(description.nCorretoraID), description.strAccountID,
                                 description.strSubAccountID));
}

uint64_t HashAccountKey(TBrokerID brokerID, std::string_view accountID, int64_t walletID) {
  uint64_t state = 0;
  for (const char16_t unit : Utf16FromText(fmt::format("{}_{}_{}", IdValue(brokerID), accountID, walletID))) {
    // The finaliser of MurmurHash3.
    state += unit;
    // Mixing after each unit, not once at the end, makes the order of the units count.
    state = (state ^ (state >> 33)) * 0xff51afd7ed558ccd;
    state = (state ^ (state >> 33)) * 0xc4ceb9fe1a85ec53;
    state ^= state >> 33;
  }
  return state;
}

}  // namespace kestro
