#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

namespace kestro {

struct KrellOrderRec;

// How a report has changed what an order has traded.
struct TFill {
  int64_t nQtd = 0;        // bought; negative when sold
  int64_t nEventID = -1;   // that told of it, where that is known
  int64_t nClockSent = 0;  // when its order was sent from here; 0: by another program
};

// What a live report tells of trades that were not known yet, one by one as far as it lists them. `nKnownQtd`
// is what the order was known to have traded; without it only the trade that has caused the report is new.
std::vector<TFill> NewFills(const KrellOrderRec& Report, std::optional<int64_t> nKnownQtd);

// The fills of an asset that its position does not contain yet. The server tells of each twice: in the report
// of its order and in a position, whichever comes first. Both together are what is held.
//
// Event ids tell what a position contains. Without them the quantities do: it changes by the sum of the next
// fills, and where it goes beyond those that were reported, the reports are still to come.
//
// Clocks are HighResNowNs().
class TFillsAhead final {
 public:
  static constexpr int64_t kReportTime = 2'000'000'000;     // by which a report may come after its position
  static constexpr int64_t kPositionTime = 10'000'000'000;  // and a position after its report

  void Add(TFill Fill, int64_t nClock);
  void PositionChanged(int64_t nChange, int64_t nEventID, int64_t nClock);
  // The next position tells all that has happened meanwhile: the line was lost.
  void AwaitPosition(int64_t nClock);
  bool IsPositionAwaited() const { return m_nClockAwaited != 0; }
  // It does not come, since nothing is held.
  void PositionLacks();
  void BeginDay();                      // events are numbered anew
  void Take(const TFillsAhead& Other);  // of another asset that turns out to be the same one

  int64_t Sum(int64_t nClock) const;
  // Forgets what no position has come to contain in time, and answers how much that was.
  int64_t DropOld(int64_t nClock);

 private:
  struct TStep {
    TFill Fill;
    int64_t nClock;
  };

  bool IsOld(const TStep& Step, int64_t nClock) const {
    return !IsPositionAwaited() && nClock - Step.nClock > kPositionTime;
  }
  bool Contains(const TFill& Fill) const {
    return Fill.nEventID > 0 && m_nLastEventID > 0 && Fill.nEventID <= m_nLastEventID;
  }
  // By their event; else the quantities tell.
  bool Lacks(const TFill& Fill) const { return m_nLastEventID > 0 && Fill.nEventID > m_nLastEventID; }
  bool WasExpected(const TFill& Fill, int64_t nClock);

  std::deque<TStep> m_Fills;     // that the position lacks, as they were reported
  std::deque<TStep> m_Expected;  // changes of the position that no report has told of
  int64_t m_nLastEventID = -1;
  int64_t m_nClockAwaited = 0;
};

}  // namespace kestro
