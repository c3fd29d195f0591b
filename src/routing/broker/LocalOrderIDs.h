#pragma once

#include <cstdint>
#include <mutex>

#include "records/RoutingCodes.h"

namespace kestro {

// The local ids of new orders. None is given twice: not after a crash, and not by another program of the same
// user, since hosts keep them in journals and name orders by them.
//
// Read in decimal, an id is the number of a broker, below 90, and 14 digits that begin near the time, as
// yymmddhhnnss and two more, and count on from there. So it fits a double exactly.
//
// Programs on other machines, or with data folders of their own, count their brokers from other numbers: each
// folder draws its own once. Programs that share a folder find in it the mark below which ids are taken. Each
// takes many at once, on the background thread before it runs out of them, so that no order waits for a file.
class TLocalOrderIDs final {
 public:
  // Before the first broker is made: takes the first ids.
  void Start();

  TLocalOrderID NewBroker();                // where its ids begin
  TLocalOrderID Next(TLocalOrderID nLast);  // for the broker whose last one this is

 private:
  void Reserve();

  std::mutex m_Mutex;  // nobody waits for a file with it
  int32_t m_nFolder = 0;
  int32_t m_nBrokers = 0;
  int64_t m_nNext = 0;        // without the number of a broker
  int64_t m_nEnd = 0;         // of those that are reserved
  bool m_bReserving = false;  // on the background thread
};

inline constinit TLocalOrderIDs g_LocalOrderIDs;

}  // namespace kestro
