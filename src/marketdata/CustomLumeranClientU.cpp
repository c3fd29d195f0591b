/*
 * Finds the fixed group of exchanges to which an exchange belongs, and compares a client's own
 * exchanges with such a group.
 */
#include "marketdata/CustomLumeranClientU.h"

#include <algorithm>

namespace kestro {
namespace {

// The code of each character is the number of an exchange.
TServerExchanges MakeGroup(std::string_view exchanges, uint8_t feedType) {
  TServerExchanges group;
  for (const char exchange : exchanges) group.push_back({static_cast<uint8_t>(exchange), feedType, 0});
  return group;
}

}  // namespace

TServerExchanges FindExchangeGroup(const TServerExchangeRec& exchange) {
  TServerExchanges delayed = MakeGroup("FBMXNYR\\`bdfei", 2);
  delayed.push_back({'c', 1, 0});
  for (const TServerExchanges& group :
       {MakeGroup("AF#BDVE", 1), delayed, MakeGroup("MXNYO\x10R\\`bdfei", 1)}) {
    if (ContainsServerExchangeRec(group, exchange)) return group;
  }
  return {};
}

// Order does not matter, but repeated entries must be repeated on both sides.
bool TCustomLumeranClient::MatchExchanges(const TServerExchanges& a_arExchanges) const {
  return std::ranges::is_permutation(GetExchanges(), a_arExchanges);
}

}  // namespace kestro
