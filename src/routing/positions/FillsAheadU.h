#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>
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
  int64_t nClockAfter = 0;              // it was traded later than then; 0: nobody knows
  bool bListed = false;                 // only a list of orders tells of it, which names no event
  int64_t nClockTold = 0;               // for TFillsAhead alone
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
// So a position contains all fills up to one of them, and the next one no less. Events, clocks and dates say
// up to which it can be. The quantities tell the rest: what two positions differ by are fills, or else a
// change that no report tells of, and there are as few of these as the messages allow. Where several readings
// are left, the fills that they differ by are in doubt.
//
// Clocks are HighResNowNs().
class TFillsAhead final {
 public:
  // By which a report comes after its position, and a position after its report. Tests alone change them.
  static inline constinit std::atomic<std::chrono::milliseconds> ReportTime{std::chrono::seconds(2)},
      PositionTime{std::chrono::seconds(10)};
  // A position that is told again after that, and has not changed, has had the fill.
  static std::chrono::nanoseconds DoubtTime() { return PositionTime.load() * 3 / 2; }

  // What the position lacks: the least and the most that it can be.
  struct TRange {
    int64_t nLow = 0, nHigh = 0;
  };
  TRange Range(int64_t nClock) const;

  void Add(TFill Fill, int64_t nClock);
  void PositionTold(const TPositionChange& Change, int64_t nClock);
  // The next one is none, by a list that lacks it: its event is one of other assets, and later ones may have
  // ended the position.
  void ListLacksPosition() { m_bLacked = true; }
  // The line was lost, or is there again: until the next position the one known is old.
  void AwaitPosition();
  void PositionsCame() { m_bAwaited = m_bNewLogin = false; }  // all of a login
  bool IsPositionAwaited() const { return m_bAwaited; }
  void Take(const TFillsAhead& Other);  // of another asset that turns out to be the same one

 private:
  struct TTold {
    TPositionChange Change;
    int64_t nClock = -1;       // -1: never
    bool bOfNewLogin = false;  // it can be older than the one before
    bool bOfNewRun = false;    // nobody knows what was held before
    bool bLacked = false;      // by a list
    bool bSilent = false;      // the last one, of which the server says no more
  };
  enum class TContained { No, Maybe, Due, Yes };
  // How many changes no report tells of, if a position contains no fill, the first one, the first two and so
  // on.
  using TUntold = std::vector<int>;

  static TContained IsContained(const TFill& Fill, const TTold& Told);
  TUntold Next(const TUntold& Untold, const TTold& Told) const;
  // Of the last position, and whether reports that explain it may be under way.
  std::pair<TUntold, bool> Last(int64_t nClock) const;
  void Forget(int64_t nClock);

  std::vector<TFill> m_Fills;    // in their order
  std::vector<TTold> m_Told{1};  // the last ones, since reports that come late can explain them
  TUntold m_Untold{0};           // of the first of these
  bool m_bAwaited = false, m_bNewLogin = false, m_bNewRun = false, m_bLacked = false;
};

}  // namespace kestro
