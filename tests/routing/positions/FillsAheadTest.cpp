// What is held between a fill and its position.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "records/KrellOrderRecords.h"
#include "routing/positions/FillsAheadU.h"

namespace kestro {
namespace {

constexpr int64_t kMs = 1'000'000, kPositionTime = 10'000 * kMs, kReportTime = 2'000 * kMs;

// The least and the most.
std::pair<int64_t, int64_t> Ahead(const TFillsAhead& fills, int64_t clock) {
  const TFillsAhead::TRange range = fills.Range(clock);
  return {range.nLow, range.nHigh};
}
using Both = std::pair<int64_t, int64_t>;

// What a report adds to the one before.
TEST(FillsAhead, KnowWhatIsNewInAReport) {
  using enum TKrellExecType;
  struct TRow {
    std::string strName;
    std::optional<int64_t> nKnown;
    int64_t nCumQtd;
    TKrellExecType ExecType;
    std::vector<int64_t> lstTrades;  // all of the order
    std::vector<int64_t> lstFills;   // bought
    bool bNumbered = true;           // the last one by an event of its own
    std::vector<KrellFillRec> lstReplaced = {};
  };
  const TRow rows[] = {
      {"a fill", 100, 300, Trade, {100, 200}, {200}},
      {"two at once", 100, 600, Trade, {100, 200, 300}, {200, 300}},
      {"without its trades", 100, 600, Trade, {}, {500}},
      {"the same once more", 300, 300, Trade, {100, 200}, {}},
      {"an older one", 300, 100, Trade, {100}, {}},
      {"cancelled after a fill", 0, 100, Canceled, {100}, {100}, false},
      {"a trade is taken back", 300, 100, TradeCancel, {100}, {-200}},
      {"one that stands for two others", 100, 600, Trade, {}, {200, 100, 200}, true, {{300, 7}, {400, 7}}},
      {"nobody knows what it had traded", {}, 300, Trade, {100, 200}, {200}},
      {"nor what it had before two reports", {}, 600, Trade, {100, 200, 300}, {200, 300}, true, {{300, 7}}},
      {"nor of a fill", {}, 300, Canceled, {100, 200}, {}},
  };
  for (const TRow& row : rows) {
    for (const TKrellOrderSide side : {TKrellOrderSide::Buy, TKrellOrderSide::Sell}) {
      SCOPED_TRACE(row.strName);
      KrellOrderRec report;
      report.Side = side;
      report.ExecType = row.ExecType;
      report.nCumQtd = row.nCumQtd;
      report.nEventID = 7;
      report.lstReplaced = row.lstReplaced;
      for (const int64_t quantity : row.lstTrades) report.lstTrade.push_back({.nQtd = quantity});
      const std::vector<TFill> fills = NewFills(report, row.nKnown, 6);
      ASSERT_EQ(fills.size(), row.lstFills.size());
      for (size_t i = 0; i < fills.size(); ++i) {
        EXPECT_EQ(fills[i].nQtd, side == TKrellOrderSide::Buy ? row.lstFills[i] : -row.lstFills[i]);
        const bool isNumbered = i + 1 == fills.size() ? row.bNumbered : i < row.lstReplaced.size();
        EXPECT_EQ(fills[i].nEventBefore, isNumbered ? std::nullopt : std::optional<int64_t>(6));
        EXPECT_EQ(fills[i].nEventID, 7);
      }
    }
  }
}

// A day of an asset at a server that tells of each fill by a report and by a position, as late as it likes,
// but each kind in its order. Lines are lost with all that is on its way, and lists tell the rest. Everything
// follows from the seed.
class TFillsDay final {
 public:
  struct TServer {
    bool bNumbersOrders = false, bNumbersPositions = false;
    bool bIsAhead = false;                      // with positions, at times
    bool bLeavesOut = false;                    // positions that have changed again
    bool bLosesLines = false, bPauses = false;  // for longer than anybody has patience
  };
  TFillsDay(unsigned seed, const TServer& server) : m_Random(seed), m_Server(server) {}

  // What closing would send while `steps` things happen: how often it is more than was held since the last
  // fill that the client has heard of, and how often it isn't exactly what was held then.
  struct TMistakes {
    int nTooMuch = 0, nOther = 0;
  };
  TMistakes Run(int steps) {
    TMistakes mistakes;
    for (int step = 0; step < steps; ++step) {
      m_nClock += Below(3);
      if (m_Server.bPauses && OneIn(30)) m_nClock += Below(15'000);
      Happen();
      if (OneIn(2)) Read();
      const int64_t held = Held();
      const auto since = m_Book.begin() + m_nHeard;
      const auto covers = [&](int64_t book) { return held > 0 ? book >= held : book <= held; };
      mistakes.nTooMuch += held != 0 && std::none_of(since, m_Book.end(), covers);
      mistakes.nOther += std::find(since, m_Book.end(), held) == m_Book.end();
    }
    Send(Report, m_nReported, Last());
    Send(Position, m_nTold, Last());
    while (!m_Line.empty()) Read();
    return mistakes;
  }
  // Once nothing is traded any more, and the server has told the position again.
  bool IsSettled() {
    for (int times = 0; times < 2; ++times) {
      m_nClock += 2 * kPositionTime / kMs;
      Take({Position, Last(), ++m_nArrival});
    }
    return Readings() == std::pair(m_Book.back(), m_Book.back());
  }

 private:
  enum TKind { Report, Position, PositionList, OrderList };
  struct TMessage {
    TKind Kind;
    int64_t nFill;  // and all before it
    uint64_t nArrival;
  };
  struct TTrade {
    int64_t nOrder, nQtd, nClock;
    bool bKnown = false;  // to the client
  };

  int Below(int limit) { return static_cast<int>(m_Random() % static_cast<unsigned>(limit)); }
  bool OneIn(int count) { return Below(count) == 0; }
  int64_t Last() const { return static_cast<int64_t>(m_Trades.size()) - 1; }
  static TDateTime DateOf(int64_t clock) { return 46'000.25 + static_cast<double>(clock) / 86'400'000; }

  // ---- The server

  void Happen() {
    constexpr int kOrders = 5;
    const int what = Below(100);
    if (what < 50) {
      const int64_t quantity = 100 * (1 + Below(5));
      m_Trades.push_back({Below(kOrders), OneIn(2) ? quantity : -quantity, m_nClock});
      m_Book.push_back(m_Book.back() + m_Trades.back().nQtd);
    } else if (what < 75) {
      Send(Report, m_nReported, Last());
    } else if (what < 95) {
      const int64_t last = m_Server.bIsAhead ? Last() : m_nReported;
      Send(Position, m_nTold, std::min(last, m_nTold + 1 + Below(4)));
    } else if (m_Server.bLosesLines && OneIn(3)) {
      LoseLine();
    }
  }
  void Send(TKind kind, int64_t& sent, int64_t last) {
    while (sent < last) {
      ++sent;
      const bool isLeftOut = kind == Position && m_Server.bLeavesOut && sent < last && OneIn(3);
      if (!isLeftOut) m_Line.push_back({kind, sent, ++m_nArrival});
    }
  }
  void LoseLine() {
    m_Line.clear();
    m_Fills.AwaitPosition();
    for (int64_t trades = Below(5); trades > 0; --trades) {
      m_nClock += Below(3);
      m_Trades.push_back({Below(5), OneIn(2) ? 100 : -100, m_nClock});
      m_Book.push_back(m_Book.back() + m_Trades.back().nQtd);
    }
    m_nLogin = ++m_nArrival;
    m_nReported = m_nTold = Last();
    TKind lists[] = {PositionList, OrderList};
    if (OneIn(2)) std::swap(lists[0], lists[1]);
    for (const TKind list : lists) m_Line.push_back({list, Last(), ++m_nArrival});
  }

  // ---- The client

  // Reports before positions.
  void Read() {
    const auto end =
        m_Line.begin() + (OneIn(3) ? Below(static_cast<int>(m_Line.size()) + 1) : std::ssize(m_Line));
    std::stable_partition(m_Line.begin(), end, [](const TMessage& message) {
      return message.Kind == Report || message.Kind == OrderList;
    });
    for (auto message = m_Line.begin(); message != end; ++message) Take(*message);
    m_Line.erase(m_Line.begin(), end);
  }
  void Take(const TMessage& message) {
    const TPositionAge age{message.nArrival, m_nLogin};
    if (message.Kind == Report || message.Kind == OrderList) {
      for (int64_t fill = 0; fill <= message.nFill; ++fill) TakeTrade(fill, message, age);
      return;
    }
    const int64_t held = m_Book[static_cast<size_t>(message.nFill + 1)];
    const bool isLacking = message.Kind == PositionList && held == 0;
    if (isLacking) m_Fills.PositionLacks(message.nArrival);
    const int64_t changed =
        message.nFill < 0 || isLacking ? 0 : m_Trades[static_cast<size_t>(message.nFill)].nClock;
    m_Fills.PositionTold({.nQtd = held - std::exchange(m_nPosition, held),
                          .nEventID = m_Server.bNumbersPositions && !isLacking ? message.nFill + 1 : -1,
                          .Age = age,
                          .dtChanged = changed == 0 ? 0 : DateOf(changed)},
                         m_nClock * kMs);
  }
  void TakeTrade(int64_t fill, const TMessage& message, const TPositionAge& age) {
    TTrade& trade = m_Trades[static_cast<size_t>(fill)];
    const bool isReported = message.Kind == Report && fill == message.nFill;
    const bool isOfOrder =
        message.Kind == OrderList || trade.nOrder == m_Trades[static_cast<size_t>(message.nFill)].nOrder;
    if (!isOfOrder || std::exchange(trade.bKnown, true)) return;
    m_nHeard = std::max(m_nHeard, fill + 1);
    m_Fills.Add({.nQtd = trade.nQtd,
                 .nEventID = m_Server.bNumbersOrders && isReported ? fill + 1 : -1,
                 .Age = age,
                 .dtTraded = DateOf(trade.nClock),
                 .nClockAfter = (trade.nClock - 1'000) * kMs,
                 .bListed = !isReported},
                m_nClock * kMs);
  }
  std::pair<int64_t, int64_t> Readings() const {
    const TFillsAhead::TRange ahead = m_Fills.Range(m_nClock * kMs);
    return {m_nPosition + ahead.nLow, m_nPosition + ahead.nHigh};
  }
  int64_t Held() const {  // as closing takes it: nothing before a login's positions have come
    const auto [low, high] = Readings();
    if (m_Fills.IsPositionAwaited()) return m_Book[static_cast<size_t>(m_nHeard)];
    return low > 0 ? low : std::min<int64_t>(high, 0);
  }

  std::mt19937 m_Random;
  const TServer m_Server;
  int64_t m_nClock = 1'000'000;  // ms
  std::vector<TTrade> m_Trades;
  std::vector<int64_t> m_Book{0};  // before and after each
  int64_t m_nReported = -1, m_nTold = -1;
  std::vector<TMessage> m_Line;
  uint64_t m_nArrival = 1, m_nLogin = 1;
  TFillsAhead m_Fills;
  int64_t m_nPosition = 0, m_nHeard = 0;
};

TEST(FillsAhead, CloseNoMoreThanIsHeldHoweverItIsTold) {
  struct TRow {
    std::string strName;
    TFillsDay::TServer Server;
    double dMostOther;  // of all steps
  };
  const TRow rows[] = {
      {"all numbered",
       {.bNumbersOrders = true, .bNumbersPositions = true, .bIsAhead = true, .bLeavesOut = true},
       0},
      {"positions numbered", {.bNumbersPositions = true}, 0},
      {"nothing numbered", {}, 0},
      {"some left out", {.bLeavesOut = true}, 0},
      {"positions ahead", {.bIsAhead = true}, 0},
      {"lines lost", {.bLosesLines = true}, 0.02},
      {"lines lost, positions numbered", {.bNumbersPositions = true, .bLosesLines = true}, 0.02},
      {"lines lost, all numbered",
       {.bNumbersOrders = true, .bNumbersPositions = true, .bIsAhead = true, .bLosesLines = true},
       0.01},
      {"lines lost, and late", {.bLosesLines = true, .bPauses = true}, 1},
  };
  constexpr int kDays = 2'000, kSteps = 60;
  for (const TRow& row : rows) {
    SCOPED_TRACE(row.strName);
    int other = 0;
    for (unsigned seed = 0; seed < kDays; ++seed) {
      TFillsDay day(seed, row.Server);
      const TFillsDay::TMistakes mistakes = day.Run(kSteps);
      other += mistakes.nOther;
      ASSERT_EQ(mistakes.nTooMuch, 0) << seed;
      ASSERT_TRUE(day.IsSettled()) << seed;
    }
    EXPECT_LE(other, row.dMostOther * kDays * kSteps);
  }
}

// No position follows: it may be late, or have them already.
TEST(FillsAhead, AreDoubtedWhenThePositionIsLate) {
  constexpr int64_t kOld = kPositionTime + 1;
  TFillsAhead fills;
  fills.Add({.nQtd = 300}, 0);
  EXPECT_EQ(Ahead(fills, 100 * kOld), Both(300, 300)) << "there is no older position";
  fills.PositionTold({.nQtd = 300}, 0);
  fills.Add({.nQtd = -300}, 0);
  EXPECT_EQ(Ahead(fills, kPositionTime), Both(-300, -300));
  EXPECT_EQ(Ahead(fills, kOld), Both(-300, 0));
  fills.Add({.nQtd = 200}, kOld);
  EXPECT_EQ(Ahead(fills, kOld), Both(-100, 200));

  TFillsAhead late = fills;  // the position comes at last
  late.PositionTold({.nQtd = -300}, kOld);
  EXPECT_EQ(Ahead(late, kOld), Both(200, 200));

  fills.PositionTold({.nQtd = 200}, kOld);  // it had the others
  EXPECT_EQ(Ahead(fills, kOld), Both(0, 0));

  fills.Add({.nQtd = -100}, kOld);  // it stays as it is
  fills.PositionTold({}, 2 * kOld);
  EXPECT_EQ(Ahead(fills, 2 * kOld), Both(-100, 0));
  EXPECT_EQ(Ahead(fills, 3 * kOld), Both(0, 0));

  // With events there is no doubt.
  fills.PositionTold({.nQtd = 100, .nEventID = 5}, 3 * kOld);
  fills.Add({.nQtd = -100, .nEventID = 6}, 3 * kOld);
  EXPECT_EQ(Ahead(fills, 100 * kOld), Both(-100, -100));
}

// One that comes long after a change of the position may have caused it, unless it was traded later.
TEST(FillsAhead, AreDoubtedWhenTheirReportIsLate) {
  constexpr int64_t kLate = kReportTime + 2;
  TFillsAhead fills;
  fills.PositionTold({.nQtd = -300}, 1);
  fills.Add({.nQtd = -300}, kLate);
  EXPECT_EQ(Ahead(fills, kLate), Both(-300, 0));
  fills.Add({.nQtd = -100, .nClockAfter = 2}, kLate);
  EXPECT_EQ(Ahead(fills, kLate), Both(-400, -100));
  fills.PositionTold({.nQtd = -100}, kLate);
  EXPECT_EQ(Ahead(fills, kLate), Both(0, 0));

  // When either may have changed it, the other one stays in doubt.
  fills.PositionTold({.nQtd = -100}, kLate);
  for (const int64_t after : {0, 1}) fills.Add({.nQtd = -100, .nClockAfter = after * 2 * kLate}, 2 * kLate);
  fills.PositionTold({.nQtd = -100}, 2 * kLate);
  EXPECT_EQ(Ahead(fills, 2 * kLate), Both(-100, 0));
}

// Only its date tells whether the position has it.
TEST(FillsAhead, CountWhatAListTellsByItsDate) {
  struct TRow {
    TDateTime dtTraded;
    int64_t nClockAfter;
    Both Ahead;
  };
  constexpr int64_t kTold = 2 * kPositionTime;
  for (const TRow& row : {TRow{4, 0, {0, 0}}, TRow{5, kTold, {0, 0}}, TRow{6, kTold, {0, 100}},
                          TRow{6, kTold + 1, {100, 100}}, TRow{6, kTold / 4, {0, 0}}}) {
    for (const bool isFirst : {false, true}) {
      SCOPED_TRACE(std::to_string(row.dtTraded) + ' ' + std::to_string(row.nClockAfter));
      TFillsAhead fills;
      const TFill fill{
          .nQtd = 100, .dtTraded = row.dtTraded, .nClockAfter = row.nClockAfter, .bListed = true};
      fills.AwaitPosition();
      if (isFirst) fills.Add(fill, kTold);
      fills.PositionTold({.nQtd = 300, .nEventID = 7, .Age = {9, 8}, .dtChanged = 5}, kTold);
      if (!isFirst) fills.Add(fill, kTold);
      EXPECT_EQ(Ahead(fills, kTold), row.Ahead);
      fills.PositionTold({.nQtd = 100, .nEventID = 8, .Age = {10, 8}, .dtChanged = 6}, kTold);
      EXPECT_EQ(Ahead(fills, kTold), Both(0, 0));
    }
  }
}

// The first position of a login has all that came before it, and what was traded unseen.
TEST(FillsAhead, BeginAnewAfterALogin) {
  struct TRow {
    std::string strName;
    int64_t nEventID;  // of the position; -1 where a list lacks it, too
    int64_t nAhead;
  };
  for (const TRow& row : {TRow{"by its event", 7, -20}, TRow{"by the order of arrival", -1, -40}}) {
    SCOPED_TRACE(row.strName);
    TFillsAhead fills;
    fills.PositionTold({.nQtd = 300, .nEventID = 90, .Age = {1}}, 1);
    fills.Add({.nQtd = -100, .nEventID = 91, .Age = {2}}, kMs);
    constexpr uint64_t kLogin = 3;
    constexpr int64_t kNow = 20'000 * kMs;
    fills.AwaitPosition();
    EXPECT_EQ(Ahead(fills, kNow), Both(-100, -100)) << "no position could follow";
    fills.Add({.nQtd = -10, .nEventID = 6, .Age = {4, kLogin}}, kNow);
    fills.Add({.nQtd = -40, .nEventID = 7, .Age = {7, kLogin}}, kNow);  // came later, but is known earlier
    EXPECT_EQ(Ahead(fills, kNow), Both(-150, -150));
    fills.PositionTold({.nQtd = -175, .nEventID = row.nEventID, .Age = {5, kLogin}},
                       kNow);  // 25 were sold while the line was down
    EXPECT_FALSE(fills.IsPositionAwaited());
    if (row.nEventID > 0) fills.Add({.nQtd = -20, .nEventID = 8, .Age = {8, kLogin}}, kNow);
    EXPECT_EQ(Ahead(fills, kNow), Both(row.nAhead, row.nAhead));
    fills.PositionTold({.nQtd = row.nAhead, .nEventID = 8, .Age = {9, kLogin}}, kNow);
    EXPECT_EQ(Ahead(fills, kNow), Both(0, 0));
  }
}

// A list can be newer than positions that come behind it.
TEST(FillsAhead, CloseNoMoreThanIsHeldWhenOlderPositionsFollow) {
  TFillsAhead fills;
  fills.PositionLacks(5);
  fills.PositionTold({.nQtd = 0, .nEventID = -1, .Age = {5}}, 1);
  fills.Add({.nQtd = -200, .Age = {8}}, 1);
  fills.Add({.nQtd = 500, .Age = {9}}, 1);
  int64_t told = 0;
  for (const int64_t change : {-100, 100, -200, 500}) {  // the first two were undone before the list
    told += change;
    fills.PositionTold({.nQtd = change, .nEventID = -1, .Age = {change == 500 ? 10u : 7u}}, 1);
    EXPECT_LE(told + fills.Range(1).nLow, 300) << change;
  }
  EXPECT_EQ(Ahead(fills, 1), Both(0, 0));
}

// Nobody has said yet that there is a new one.
TEST(FillsAhead, CompareNoEventsOfTwoDaysOrLogins) {
  constexpr TPositionAge kNewer[] = {{10, 1, 8}, {10, 9, 7}};
  for (const TPositionAge& newer : kNewer) {
    const auto age = [&](uint64_t arrival) { return TPositionAge{arrival, newer.nLogin, newer.nDay}; };
    TFillsAhead fills;
    fills.PositionTold({.nQtd = 300, .nEventID = 90, .Age = {1, 1, 7}}, 1);
    fills.Add({.nQtd = 100, .nEventID = 91, .Age = {2, 1, 7}}, 1);
    fills.Add({.nQtd = 50, .nEventID = 1, .Age = age(10)}, 1);
    EXPECT_EQ(Ahead(fills, 1), Both(150, 150));
    fills.PositionTold({.nQtd = 100, .nEventID = 91, .Age = {9, 1, 7}}, 1);  // applied behind all reports
    EXPECT_EQ(Ahead(fills, 1), Both(50, 50));
    fills.Add({.nQtd = 20, .nEventID = 2, .Age = age(11)}, 1);
    fills.PositionTold({.nQtd = 50, .nEventID = 1, .Age = age(12)}, 1);
    EXPECT_EQ(Ahead(fills, 1), Both(20, 20));
  }
}

TEST(FillsAhead, CountWhatAnOrderTradesThatWasSentBehindThePosition) {
  TFillsAhead fills;
  fills.PositionTold({.nQtd = 100, .nEventID = -1, .Age = {}}, 1);  // by a fill whose report is under way
  for (const int64_t clock : {2, 3, 4}) fills.Add({.nQtd = -500, .nClockAfter = clock}, clock + 1);
  EXPECT_EQ(Ahead(fills, 5), Both(-1'500, -1'500));
  fills.Add({.nQtd = 100}, 5);
  EXPECT_EQ(Ahead(fills, 5), Both(-1'500, -1'400)) << "that may be the one";
}

// A fill with a cancellation, in one report: the position may have its event, or an earlier one.
TEST(FillsAhead, KnowAFillThatHasNoEventOfItsOwn) {
  for (const int64_t event : {5, 7}) {
    TFillsAhead fills;
    fills.Add({.nQtd = 100, .nEventID = 4}, 0);
    fills.Add({.nQtd = 50, .nEventID = 7, .nEventBefore = 3}, 0);
    fills.PositionTold({.nQtd = 100, .nEventID = 4, .Age = {}}, 1);
    EXPECT_EQ(Ahead(fills, 1), Both(50, 50));
    fills.PositionTold({.nQtd = 50, .nEventID = event, .Age = {}}, 2);
    EXPECT_EQ(Ahead(fills, 2), Both(0, 0));
  }
}

}  // namespace
}  // namespace kestro
