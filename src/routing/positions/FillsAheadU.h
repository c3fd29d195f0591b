#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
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
// Which fills a position contains is told by their events, where both have one. Otherwise the quantities
// tell: what reports and positions have both told cancels out, and what is left shows who is behind.
// Sometimes that can be read in several ways: a position may have had a fill from the beginning, or may have
// changed by something that no report tells of. All readings are kept until a message does not fit them.
//
// A position that is late may also never come, since it had the fill. That doubt ends when it changes, or
// some time after it was told again.
//
// Clocks are HighResNowNs().
class TFillsAhead final {
 public:
  // By which a report comes after its position, and a position after its report. Tests alone change them.
  static inline constinit std::atomic<std::chrono::milliseconds> ReportTime{std::chrono::seconds(2)},
      PositionTime{std::chrono::seconds(10)};

  // What the position lacks: the least and the most that it can be.
  struct TRange {
    int64_t nLow = 0, nHigh = 0;
  };
  TRange Range(int64_t nClock) const;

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
  // What only one side has told so far. Where both have something left, the position has changed by several
  // fills whose reports are still to come, or the reading is wrong.
  struct TReading {
    std::vector<TFill> Fills;      // in the order of their events
    std::vector<TChange> Changes;  // of the position
    bool bAlone = false;           // there was no other one that fits

    bool IsTorn() const { return !Fills.empty() && !Changes.empty(); }
    bool LacksListed() const { return !Fills.empty() && Fills.front().bListed; }
    bool IsLike(const TReading& Other) const;
    void Add(const TFill& Fill);
    void Add(const TChange& Change);
    void CancelOut();
  };
  enum class TContained { No, Maybe, Yes };

  bool IsNumbered(const TFill& Fill) const { return Fill.nEventID > 0 && m_nEventPosition > 0; }
  TContained IsContained(const TFill& Fill) const;
  bool IsDoubted(const TFill& Fill, int64_t nClock) const;
  static bool IsOver(const TFill& Fill, int64_t nClock);  // the doubt
  TRange RangeOf(const TReading& Reading, int64_t nClock) const;
  bool HasNewestNumbers(const TPositionAge& Age);
  void BeginAnew();
  void DropContained();
  void TakeChange(const TChange& Change);
  void DropChanges(int64_t nClockBefore, bool bPerhaps);
  void KeepFitting(int64_t nClock);

  std::vector<TReading> m_Readings{1};
  int64_t m_nEventPosition = -1;  // the last one that the position contains
  int64_t m_nEventReported = -1;  // the last one that was reported
  TPositionAge m_Numbered;        // since when events are numbered as these are
  uint64_t m_nArrivalAnew = 0;    // of the first position of a login: without events it contains all before
  uint64_t m_nArrivalLacked = 0;  // of the last list that lacked the asset
  TDateTime m_dtAnew = 0;         // when that one had changed
  TDateTime m_dtPosition = 0;     // of its last change
  int64_t m_nClockPosition = -1;  // when it was told; -1: never
  int64_t m_nClockUnexplained = -1;  // of the last change whose report was overtaken by later ones
  bool m_bAnew = false, m_bAwaited = false;
};

}  // namespace kestro
