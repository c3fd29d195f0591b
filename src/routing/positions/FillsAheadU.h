#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/PositionRecords.h"

namespace kestro {

struct KrellOrderRec;

// How a report has changed what an order has traded.
struct TFill {
  int64_t nQtd = 0;                     // bought; negative when sold
  int64_t nEventID = -1;                // of the report; -1: the server does not number them
  std::optional<int64_t> nEventBefore;  // of its order, when the fill may have had an event between the two
  TPositionAge Age;                     // of the report
  TDateTime dtTraded = 0;               // by the server's clock; 0: it did not say
  int64_t nClockAfter = 0;              // it was traded later than then
  bool bListed = false;                 // only a list of orders tells of it: no age and no event
  bool bDoubted = false;                // the position may contain it
  int64_t nClockTold = 0, nClockKept = 0;  // for TFillsAhead alone
};

// What a live report tells of trades that were not known yet, one by one as far as it lists them. `nKnownQtd`
// is what the order was known to have traded; without it only the trade that has caused the report is new
// (and those that have caused the ones that it stands for).
std::vector<TFill> NewFills(const KrellOrderRec& Report, std::optional<int64_t> nKnownQtd,
                            int64_t nKnownEventID);

// What the server says of a position.
struct TPositionChange {
  int64_t nQtd = 0;       // by which it has changed
  int64_t nEventID = -1;  // the last one that it contains; -1: not numbered
  TPositionAge Age;
  TDateTime dtChanged = 0;  // when it did so for the last time; 0: never
};

// The fills of an asset that its position does not contain yet. The server tells of each twice: in the report
// of its order and in a position. Either may come first, but each kind comes in its order. Both together are
// what is held.
//
// Which fills a position contains is told by their events, where both have one. Of the first position after a
// login, and where a list lacks the asset, the order of arrival tells it. Otherwise the quantities do: a
// position changes by the sum of the next fills, and where it goes beyond all, their reports are still to
// come. Of a fill that only a list of orders tells of nothing is known but its date; where the position has
// none, how long before it the fill was traded.
//
// Without events there are doubts: a fill that no position follows may never change it, and one that is told
// long after a change of the position may have caused that. They end when the position changes again, or some
// time after it was told again.
//
// Clocks are HighResNowNs().
class TFillsAhead final {
 public:
  // By which a report comes after its position, and a position after its report. Tests alone change them.
  static inline constinit std::atomic<std::chrono::milliseconds> ReportTime{std::chrono::seconds(2)},
      PositionTime{std::chrono::seconds(10)};

  // Of all, and of those that the position certainly lacks.
  struct TSums {
    int64_t nAll = 0, nSure = 0;
  };
  TSums Sums(int64_t nClock) const;

  void Add(TFill Fill, int64_t nClock);
  void PositionTold(TPositionChange Change, int64_t nClock);
  // A list that began then lacks the asset: the next change says so.
  void PositionLacks(uint64_t nArrival);
  // The line was lost, or is there again: so it does, and until then the one known is old.
  void AwaitPosition();
  void PositionsCame() { m_bAwaited = false; }
  bool IsPositionAwaited() const { return m_bAwaited; }
  void Take(const TFillsAhead& Other);  // of another asset that turns out to be the same one

 private:
  struct TChange {
    int64_t nQtd;
    int64_t nClock;
  };

  bool IsNumbered(const TFill& Fill) const { return Fill.nEventID > 0 && m_nEventPosition > 0; }
  bool IsContained(const TFill& Fill) const;
  bool IsDoubted(const TFill& Fill, int64_t nClock) const;
  bool MayBeInFirst(const TFill& Fill) const {  // position of this login
    return !IsNumbered(Fill) && Fill.dtTraded != 0 && Fill.dtTraded <= m_dtAnew;
  }
  static bool IsOver(const TFill& Fill, int64_t nClock);  // the doubt
  bool HasNewestNumbers(const TPositionAge& Age);
  void BeginAnew();
  bool WasExpected(const TFill& Fill, int64_t nClock);
  void DropUnexplained(int64_t nClock);
  size_t CountIn(int64_t nChange, bool bWithDoubted, int64_t nClock) const;
  void TakeChange(const TPositionChange& Change, int64_t nClock);

  std::deque<TFill> m_Fills;         // that the position lacks, in the order of their events
  std::deque<TChange> m_Expected;    // changes of the position that no report has told of
  int64_t m_nClockUnexplained = -1;  // of the last such change whose report did not come in time
  int64_t m_nEventPosition = -1;     // the last one that the position contains
  int64_t m_nEventReported = -1;     // the last one that was reported
  TPositionAge m_Numbered;           // since when events are numbered as these are
  uint64_t m_nArrivalAnew = 0;    // of the first position of a login: without events it contains all before
  uint64_t m_nArrivalLacked = 0;  // of the last list that lacked the asset
  TDateTime m_dtAnew = 0;         // when that one had changed
  TDateTime m_dtPosition = 0;     // of its last change
  int64_t m_nClockPosition = -1;  // when it was told; -1: never
  bool m_bAnew = false, m_bAwaited = false;
};

}  // namespace kestro
