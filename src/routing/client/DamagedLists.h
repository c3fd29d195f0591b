#pragma once

#include <vector>

#include "records/RoutingCodes.h"

// Most lists from the server replace what was known before. When a part of one could not be read it says so,
// and nothing may be deleted because it lacks it.
namespace kestro {

// Of the orders of an account, in place of the kind of their end. Positions say that they are partial.
inline constexpr TReportEndType kDamagedList{255};

// Of what a broker permits: a further permission for this group.
inline constexpr TBrokerPermissionGroup kUnreadPermission{255};

// Of others: a last entry, which names no account.
template <class Entry>
bool IsDamaged(const std::vector<Entry>& list) {
  return !list.empty() && list.back().strAccountID.empty();
}
template <class Entry>
void MarkDamaged(std::vector<Entry>& list) {
  list.emplace_back();
}

}  // namespace kestro
