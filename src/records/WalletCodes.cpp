/*
 * Gives texts to two wallet codes whose wording or range differs from their plain code lists.
 */
#include "records/WalletCodes.h"

namespace kestro {

std::string FollowTypeToString(TFollowType type) {
  constexpr TCodeName kNames[] = {{1, "Trade Follow"}, {2, "Copy Invest"}};
  return CodeToName(kNames, type, "");
}

std::string CopyActionToString(TCopyAction action) {
  // Relies on caTransfer staying last: 0 to 4 get a name, 5 and above an empty text.
  return action < TCopyAction::caTransfer ? CodeToName(action) : "";
}

}  // namespace kestro
