/*
 * Finds the log name of a message number by binary search in a table built from
 * WindowMessages.inc, the list that also makes the constants in the header.
 */
#include "core/WindowMessages.h"

#include <algorithm>
#include <string_view>

namespace kestro {
namespace {

struct MessageName {
  int32_t number;
  std::string_view name;
};

constexpr MessageName kNames[] = {
#define KESTRO_NAMED_MESSAGE(number, constant, name) {number, name},
#include "core/WindowMessages.inc"
};
// The search needs ascending numbers, so an entry out of order stops the build.
static_assert(std::ranges::is_sorted(kNames, {}, &MessageName::number));

}  // namespace

std::string GetWindowMessageName(int32_t message) {
  const auto found = std::ranges::lower_bound(kNames, message, {}, &MessageName::number);
  if (found != std::end(kNames) && found->number == message) return std::string(found->name);
  return std::to_string(message);
}

}  // namespace kestro
