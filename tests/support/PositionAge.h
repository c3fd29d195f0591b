#pragma once

#include "records/PositionRecords.h"

namespace kestro::test {

// As the routing connection gives them to positions, and to the ends of their lists.
inline TPositionAge NextPositionAge(int64_t nDay = 0) {
  static uint64_t arrivals = 0;
  return {.nArrival = ++arrivals, .nDay = nDay, .dtServer = static_cast<TDateTime>(nDay)};
}

// After a login that the positions before it do not know of.
inline TPositionAge NextLogin() {
  TPositionAge age = NextPositionAge();
  age.nLogin = age.nArrival;
  return age;
}

}  // namespace kestro::test
