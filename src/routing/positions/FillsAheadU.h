#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "records/PositionRecords.h"

namespace kestro {

struct KrellOrderRec;

// How a report has changed what an order has traded.
struct TFill {
  int64_t nQtd = 0;                     // bought; negative when sold
  int64_t nEventID = -1;                // of the report; -1: the server does not number them
  std::optional<int64_t> nEventBefore;  // of its order, when the fill may have had an event between the two
  TPositionAge Age;                     // of the report
  int64_t nClockSent = 0;               // when its order was sent from here; 0: by another program
};

// What a live report tells of trades that were not known yet, one by one as far as it lists them. `nKnownQtd`
// is what the order was known to have traded; without it only the trade that has caused the report is new
// (and those that have caused the ones that it stands for).
std::vector<TFill> NewFills(const KrellOrderRec& Report, std::optional<int64_t> nKnownQtd,
                            int64_t nKnownEventID);

// The fills of an asset that its position does not contain yet. The server tells of each twice: in the report
// of its order and in a position. Either may come first, but each kind comes in its order. Both together are
// what is held.
//
// Which fills a position contains is told by their events, where both have one. Of the first position after a
// login, and where a list lacks the asset, the order of arrival tells it. Otherwise the quantities do: a
// position changes by the sum of the next fills, and where it goes beyond all, their reports are still to
// come.
//
// Clocks are HighResNowNs().
class TFillsAhead final {
 public:
  static constexpr int64_t kReportTime = 2'000'000'000;     // by which a report may come after its position
  static constexpr int64_t kPositionTime = 10'000'000'000;  // and a position after its report

  void Add(TFill Fill, int64_t nClock);
  void PositionChanged(int64_t nChange, int64_t nEventID, const TPositionAge& Age, int64_t nClock);
  // A list that began then lacks the asset: the next change says so.
  void PositionLacks(uint64_t nArrival);
  // The line was lost, or is there again: so it does, and until then the one known is old.
  void AwaitPosition();
  void PositionsCame() { m_bAwaited = false; }
  bool IsPositionAwaited() const { return m_bAwaited; }
  void Take(const TFillsAhead& Other, int64_t nClock);  // of another asset that turns out to be the same one

  int64_t Sum(int64_t nClock) const { return IsOld(nClock) ? 0 : m_nSum; }
  // Forgets what no position has come to contain in time, and answers how much that was.
  int64_t DropOld(int64_t nClock);

 private:
  struct TChange {
    int64_t nQtd;
    int64_t nClock;
  };
  using TFills = std::deque<TFill>;

  // All together: those that make up for each other may never change the position.
  bool IsOld(int64_t nClock) const { return !m_bAwaited && nClock - m_nClockAdded > kPositionTime; }
  bool IsNumbered(const TFill& Fill) const { return Fill.nEventID > 0 && m_nEventPosition > 0; }
  bool IsContained(const TFill& Fill) const;
  bool HasNewestNumbers(const TPositionAge& Age);
  void BeginAnew();
  bool WasExpected(const TFill& Fill, int64_t nClock);
  void DropUnexplained(int64_t nClock);
  int64_t Forget(TFills::const_iterator End);  // all before it; answers their sum

  TFills m_Fills;  // that the position lacks, in the order of their events
  int64_t m_nSum = 0, m_nClockAdded = 0;
  std::deque<TChange> m_Expected;  // changes of the position that no report has told of
  int64_t m_nEventPosition = -1;   // the last one that the position contains
  int64_t m_nEventReported = -1;   // the last one that was reported
  TPositionAge m_Numbered;         // since when events are numbered as these are
  uint64_t m_nArrivalAnew = 0;     // of the first position of a login: without events it contains all before
  uint64_t m_nArrivalLacked = 0;   // of the last list that lacked the asset
  bool m_bAnew = false, m_bAwaited = false;
};

}  // namespace kestro
