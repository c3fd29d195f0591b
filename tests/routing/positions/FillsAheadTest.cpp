// What is held between a fill and its position.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <variant>
#include <vector>

#include "records/KrellOrderRecords.h"
#include "routing/positions/FillsAheadU.h"

namespace kestro {
namespace {

// In nanoseconds: kMs is one millisecond, so these are 10 s and 2 s. The stories below spell the
// same spans out in ms: a fill without its position becomes doubtful at 10'000, and a position
// that fell at 5'000 without a fill is settled at 7'000.
constexpr int64_t kMs = 1'000'000, kPositionTime = 10'000 * kMs, kReportTime = 2'000 * kMs;

// The least and the most.
std::pair<int64_t, int64_t> Ahead(const TFillsAhead& fills, int64_t clock) {
  // As a pair, which gtest can compare and print member by member.
  const TFillsAhead::TRange range = fills.Range(clock);
  return {range.nLow, range.nHigh};
}
using Both = std::pair<int64_t, int64_t>;

// What a report adds to the one before.
TEST(FillsAhead, KnowWhatIsNewInAReport) {
  using enum TKrellExecType;
  // One report and the fills that it must yield. nKnown is what the order had traded as far as
  // known before the report, empty if nobody knows, and nCumQtd is the total after it: 100 known
  // and 300 in total leave one fill of 200.
  struct TRow {
    std::string strName;
    std::optional<int64_t> nKnown;
    int64_t nCumQtd;
    TKrellExecType ExecType;
    std::vector<int64_t> lstTrades;  // all of the order; negative: taken back
    std::vector<int64_t> lstFills;   // bought
    bool bNumbered = true;           // the last one by an event of its own
    // Totals of earlier reports that this one stands for. With 100 known, 100, 300 and 400
    // replaced and 600 in the end, the fills are 200, 100 and 200; the first total adds nothing.
    std::vector<KrellFillRec> lstReplaced = {};
  };
  // Without a known start, what counts is the last trade or what lies beyond the replaced totals:
  // 300 with trades of 100 and 200 gives just the 200, and a cancel gives nothing. A cancelled
  // trade is netted into the fill before the last: 100 less 40 makes 60, then come the 50.
  const TRow rows[] = {
      {"a fill", 100, 300, Trade, {100, 200}, {200}},
      {"two at once", 100, 600, Fill, {100, 200, 300}, {200, 300}},
      {"without its trades", 100, 600, PartialFill, {}, {500}},
      {"without the quantity of its trade", 100, 300, Trade, {100, 0}, {200}},
      {"the same once more", 300, 300, Trade, {100, 200}, {}},
      {"an older one", 300, 100, Trade, {100}, {}},
      {"cancelled after a fill", 0, 100, Canceled, {100}, {100}, false},
      {"a trade is taken back", 300, 100, TradeCancel, {100}, {-200}},
      {"and another one follows", 0, 110, Trade, {100, -40, 50}, {60, 50}},
      {"one that stands for two others",
       100,
       600,
       Trade,
       {},
       {200, 100, 200},
       true,
       {{100, 7}, {300, 7}, {400, 7}}},
      {"nobody knows what it had traded", {}, 300, Trade, {100, 200}, {200}},
      {"nor what it had before two reports", {}, 600, Trade, {100, 200, 300}, {200, 300}, true, {{300, 7}}},
      {"nor the trades of these", {}, 600, Trade, {}, {300}, true, {{300, 7}}},
      {"nor of a fill", {}, 300, Canceled, {100, 200}, {}},
  };
  for (const TRow& row : rows) {
    // One row serves both sides: a sale expects each quantity with its sign turned, so 200 taken
    // back from a sale come as +200.
    for (const TKrellOrderSide side : {TKrellOrderSide::Buy, TKrellOrderSide::Sell}) {
      SCOPED_TRACE(row.strName);
      KrellOrderRec report;
      report.Side = side;
      report.ExecType = row.ExecType;
      report.nCumQtd = row.nCumQtd;
      // The report's own event, against the 6 that NewFills gets below as the event before it.
      report.nEventID = 7;
      report.dtLastUpdate = 9;
      report.lstReplaced = row.lstReplaced;
      // The trades are dated 1, 2, 3 in turn, so that a fill's dtTraded shows which trade it was
      // taken from.
      for (const int64_t quantity : row.lstTrades)
        report.lstTrade.push_back(
            {.dtDate = static_cast<double>(report.lstTrade.size() + 1),
             .nQtd = std::abs(quantity),
             .TradeType = quantity < 0 ? TExecutionType::extCancel : TExecutionType::extTrade});
      const std::vector<TFill> fills = NewFills(report, row.nKnown, 6);
      // An ASSERT, because the loop below uses one index for both lists.
      ASSERT_EQ(fills.size(), row.lstFills.size());
      for (size_t i = 0; i < fills.size(); ++i) {
        EXPECT_EQ(fills[i].nQtd, side == TKrellOrderSide::Buy ? row.lstFills[i] : -row.lstFills[i]);
        // The last fill goes by the row's flag; an earlier one has an event of its own only if a
        // replaced report stands for it. In "two at once" the 200 has none, so it bears event 7
        // like the 300 but must say that its own lies somewhere after 6.
        const bool isNumbered = i + 1 == fills.size() ? row.bNumbered : i < row.lstReplaced.size();
        EXPECT_EQ(fills[i].nEventBefore, isNumbered ? std::nullopt : std::optional<int64_t>(6));
        EXPECT_EQ(fills[i].nEventID, 7);
      }
      // The last fill has the date of the last trade, or 0 where the report lists none. If a trade
      // is taken back, the date is that of the report, 9.
      const TDateTime last =
          IsTakenBack(row.ExecType) ? report.dtLastUpdate : static_cast<double>(report.lstTrade.size());
      EXPECT_TRUE(fills.empty() || fills.back().dtTraded == last);
      // Without a side nobody can tell the sign of a fill, so none may come at all.
      report.Side = TKrellOrderSide::Unknown;
      EXPECT_TRUE(NewFills(report, row.nKnown, 6).empty());
    }
  }
}

// A day of an asset at a server that tells of each fill by a report and by a position, as late as it likes,
// but each kind in its order. Lines are lost with all that is on its way, and lists tell the rest. Everything
// follows from the seed.
class TFillsDay final {
 public:
  // With all flags off no message bears an event number, each change of position is sent, and none
  // is sent before the report of its trade.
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
  // Each step moves the clock by 0 to 2 ms, has the server do one thing, lets the client read half
  // of the time, and then judges what closing would send. The rest is sent and read at the end, so
  // that IsSettled finds an empty line.
  TMistakes Run(int steps) {
    TMistakes mistakes;
    for (int step = 0; step < steps; ++step) {
      m_nClock += Below(3);
      // Up to 5'999 ms: more than the 2 s of a report at once, and more than the 10 s of a
      // position when a few add up.
      if (m_Server.bPauses && OneIn(30)) m_nClock += Below(6'000);
      Happen();
      if (OneIn(2)) Read();
      const int64_t held = Held();
      // The first of these is the holding after the newest fill that the client has heard of, the
      // others follow from trades that it can't know yet. Any of them will do as an answer.
      const auto since = m_Book.begin() + m_nHeard;
      // With books of 300 and 100 since then, closing 200 is covered by the 300 and counts only in
      // nOther; closing 400 counts in both.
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
    // Twice, 20 s apart and with a change of 0: a doubtful fill that the position had all along
    // goes only when the position has been told again more than once, as in the story "or stays as
    // it is".
    for (int times = 0; times < 2; ++times) {
      m_nClock += 2 * kPositionTime / kMs;
      Take({Position, Last(), ++m_nArrival});
    }
    return Readings() == std::pair(m_Book.back(), m_Book.back());
  }

 private:
  enum TKind { Report, Position, PositionList, OrderList };
  // nFill is an index into m_Trades, or -1 in a list that is sent before anything was traded.
  struct TMessage {
    TKind Kind;
    int64_t nFill;  // and all before it
    uint64_t nArrival;
  };
  struct TTrade {
    int64_t nOrder, nQtd, nClock;
    bool bKnown = false;  // to the client
  };

  // A plain remainder instead of a standard distribution: the standard fixes the numbers of
  // mt19937 but not what a distribution makes of them, so a seed gives the same day with any
  // library.
  int Below(int limit) { return static_cast<int>(m_Random() % static_cast<unsigned>(limit)); }
  bool OneIn(int count) { return Below(count) == 0; }
  // This is -1 while nothing is traded, which is also where m_nReported and m_nTold start.
  int64_t Last() const { return static_cast<int64_t>(m_Trades.size()) - 1; }
  // The clock is in ms and a TDateTime in days, hence the 86'400'000.
  static TDateTime DateOf(int64_t clock) { return 46'000.25 + static_cast<double>(clock) / 86'400'000; }

  // ---- The server

  void Happen() {
    constexpr int kOrders = 5;
    // Of 100 draws 50 trade, 25 report all that has been traded, 20 tell positions, and 5 lose the
    // line one time in three if the server does that at all. Otherwise nothing happens.
    const int what = Below(100);
    if (what < 50) {
      const int64_t quantity = 100 * (1 + Below(5));
      // Braces evaluate from left to right, so the order of the draws, and with it the day of a
      // seed, is fixed. In a call's parentheses it would be up to the compiler.
      m_Trades.push_back({Below(kOrders), OneIn(2) ? quantity : -quantity, m_nClock});
      m_Book.push_back(m_Book.back() + m_Trades.back().nQtd);
    } else if (what < 75) {
      Send(Report, m_nReported, Last());
    } else if (what < 95) {
      // Unless the server is ahead, positions stop at the last trade that was reported. At most
      // four are told at a time, so they often lag behind the reports.
      const int64_t last = m_Server.bIsAhead ? Last() : m_nReported;
      Send(Position, m_nTold, std::min(last, m_nTold + 1 + Below(4)));
    } else if (m_Server.bLosesLines && OneIn(3)) {
      LoseLine();
    }
  }
  // `sent` is m_nReported or m_nTold, and it moves past a position that is left out too, as the
  // next one includes that change. The last of a batch is never left out, or the client's position
  // could stay behind for good.
  void Send(TKind kind, int64_t& sent, int64_t last) {
    while (sent < last) {
      ++sent;
      const bool isLeftOut = kind == Position && m_Server.bLeavesOut && sent < last && OneIn(3);
      if (!isLeftOut) m_Line.push_back({kind, sent, ++m_nArrival});
    }
  }
  // All that is under way is gone, and up to four more trades happen of which no report or
  // position of their own will tell: both counters jump to the last trade, and the two lists have
  // to bring the rest.
  void LoseLine() {
    m_Line.clear();
    m_Fills.AwaitPosition();
    m_bOrdersAwaited = true;
    for (int64_t trades = Below(5); trades > 0; --trades) {
      m_nClock += Below(3);
      m_Trades.push_back({Below(5), OneIn(2) ? 100 : -100, m_nClock});
      m_Book.push_back(m_Book.back() + m_Trades.back().nQtd);
    }
    // Numbered before the lists, so that these count as messages of the new login.
    m_nLogin = ++m_nArrival;
    m_nReported = m_nTold = Last();
    TKind lists[] = {PositionList, OrderList};
    // Either list may come first, but Read puts the orders ahead if it takes both at once.
    if (OneIn(2)) std::swap(lists[0], lists[1]);
    for (const TKind list : lists) m_Line.push_back({list, Last(), ++m_nArrival});
  }

  // ---- The client

  // Reports before positions.
  void Read() {
    // One read in three stops anywhere between nothing and the whole line, so that a fill and its
    // position can end up in different reads.
    const auto end =
        m_Line.begin() + (OneIn(3) ? Below(static_cast<int>(m_Line.size()) + 1) : std::ssize(m_Line));
    // Stable, because each kind has to keep its order: a list of orders must not fall behind the
    // reports that were sent after it.
    std::stable_partition(m_Line.begin(), end, [](const TMessage& message) {
      return message.Kind == Report || message.Kind == OrderList;
    });
    for (auto message = m_Line.begin(); message != end; ++message) Take(*message);
    m_Line.erase(m_Line.begin(), end);
  }
  void Take(const TMessage& message) {
    const TPositionAge age{message.nArrival, m_nLogin};
    if (message.Kind == Report || message.Kind == OrderList) {
      // Offers all trades up to the message's; TakeTrade drops those of other orders and those
      // that are known.
      for (int64_t fill = 0; fill <= message.nFill; ++fill) TakeTrade(fill, message, age);
      // The wait for orders that LoseLine began ends with the list, not with a report.
      m_bOrdersAwaited &= message.Kind != OrderList;
      return;
    }
    // m_Book has one entry more than m_Trades: the holding after trade n is at n + 1, and a
    // message with -1 gets the 0 at the front.
    const int64_t held = m_Book[static_cast<size_t>(message.nFill + 1)];
    // A list names no asset of which nothing is held, so this zero comes without an event and
    // without a date.
    const bool isLacking = message.Kind == PositionList && held == 0;

    // 0 means no date. The clock starts at 1'000'000, so no trade can have it.
    const int64_t changed =
        message.nFill < 0 || isLacking ? 0 : m_Trades[static_cast<size_t>(message.nFill)].nClock;
    // The change is told, not the holding: 300 before and 100 now make -200. The exchange stores
    // the new holding in the same step, so each change counts from the one before.
    m_Fills.PositionTold({.nQtd = held - std::exchange(m_nPosition, held),
                          .nEventID = m_Server.bNumbersPositions && !isLacking ? message.nFill + 1 : -1,
                          .Age = age,
                          .dtChanged = changed == 0 ? 0 : DateOf(changed)},
                         m_nClock * kMs);
    // The end of the list is told after its change, as in the stories below.
    if (message.Kind == PositionList) m_Fills.PositionsCame();
  }
  void TakeTrade(int64_t fill, const TMessage& message, const TPositionAge& age) {
    TTrade& trade = m_Trades[static_cast<size_t>(fill)];
    // Only the trade that a report is about bears its event; any other that the report brings
    // counts as listed.
    const bool isReported = message.Kind == Report && fill == message.nFill;
    const bool isOfOrder =
        message.Kind == OrderList || trade.nOrder == m_Trades[static_cast<size_t>(message.nFill)].nOrder;
    // The order is tested first, since the exchange marks the trade as known. The other way round,
    // trades of other orders would be marked without ever being added.
    if (!isOfOrder || std::exchange(trade.bKnown, true)) return;
    // One past the trade is the index of the holding after it. The maximum keeps it from going
    // back when an older trade is heard of late.
    m_nHeard = std::max(m_nHeard, fill + 1);
    // The number is fill + 1, as for positions in Take, so that a fill and its position bear the
    // same event. The order is taken to have left one second before its trade.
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
  int64_t Held() const {  // as closing takes it: nothing before a login's lists have come
    const auto [low, high] = Readings();
    // While a list is awaited nothing is judged: this is the first of the holdings that Run
    // accepts.
    if (m_Fills.IsPositionAwaited() || m_bOrdersAwaited) return m_Book[static_cast<size_t>(m_nHeard)];
    // The reading nearest to zero, so that doubt never closes more than the least: 100 to 300
    // gives 100, -300 to -100 gives -100, and -100 to 200 gives 0.
    return low > 0 ? low : std::min<int64_t>(high, 0);
  }

  std::mt19937 m_Random;
  const TServer m_Server;
  int64_t m_nClock = 1'000'000;  // ms
  std::vector<TTrade> m_Trades;
  std::vector<int64_t> m_Book{0};  // before and after each
  int64_t m_nReported = -1, m_nTold = -1;
  std::vector<TMessage> m_Line;
  // Logins are drawn from the same counter as arrivals, so a login is newer than all that came
  // before it.
  uint64_t m_nArrival = 1, m_nLogin = 1;
  TFillsAhead m_Fills;
  // m_nPosition is the holding last told, without the fills ahead of it; m_nHeard is an index into
  // m_Book.
  int64_t m_nPosition = 0, m_nHeard = 0;
  bool m_bOrdersAwaited = false;
};

TEST(FillsAhead, CloseNoMoreThanIsHeldHoweverItIsTold) {
  struct TRow {
    std::string strName;
    TFillsDay::TServer Server;
    // At 2'000 days of 60 steps, 0.06 allows 7'200 answers that match no possible holding. With 1
    // the limit can't be passed, so the last row checks only that closing never takes too much and
    // that each day settles.
    double dMostOther;  // of all steps
  };
  const TRow rows[] = {
      {"all numbered",
       {.bNumbersOrders = true, .bNumbersPositions = true, .bIsAhead = true, .bLeavesOut = true},
       0},
      {"positions numbered", {.bNumbersPositions = true}, 0},
      {"nothing numbered", {}, 0},
      {"some left out", {.bLeavesOut = true}, 0},
      {"positions ahead", {.bIsAhead = true}, 0.06},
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
      // Not one step of any day may fail here, and the seed that is printed is enough to run the
      // same day again.
      ASSERT_EQ(mistakes.nTooMuch, 0) << seed;
      ASSERT_TRUE(day.IsSettled()) << seed;
    }
    EXPECT_LE(other, row.dMostOther * kDays * kSteps);
  }
}

struct TWait {};
struct TLoseLine {};
struct TAllCame {};
struct TStartAgain {};
// A type of its own, so that the variant and the visitor can tell it from a plain change.
struct TLacking : TPositionChange {};  // a list lacks the asset
struct TStep {
  int64_t nClock;  // ms
  std::variant<TWait, TLoseLine, TAllCame, TStartAgain, TFill, TPositionChange, TLacking> What;
  Both Ahead;  // what the position lacks then
};
// Makes one overload set out of several lambdas for std::visit. A TLacking fits the call for its
// base as well, but the exact type wins.
template <class... Calls>
struct TVisitor : Calls... {
  using Calls::operator()...;
};
// Lets TVisitor{...} take its types from the lambdas that it is given.
template <class... Calls>
TVisitor(Calls...) -> TVisitor<Calls...>;

// Plays the steps in turn on the same fills, so each builds on what the ones before it left, and
// checks the range after each at that step's own clock. A TWait just asks again later.
void Tell(TFillsAhead& fills, const std::vector<TStep>& steps) {
  for (const TStep& step : steps) {
    SCOPED_TRACE("step " + std::to_string(&step - steps.data() + 1));
    const int64_t clock = step.nClock * kMs;
    std::visit(TVisitor{[](TWait) {}, [&](TLoseLine) { fills.AwaitPosition(); },
                        [&](TAllCame) { fills.PositionsCame(); }, [&](TStartAgain) { fills = {}; },
                        [&](const TFill& fill) { fills.Add(fill, clock); },
                        [&](const TPositionChange& change) { fills.PositionTold(change, clock); },
                        [&](const TLacking& change) {
                          // Told before the change itself. The event of such a list may belong to
                          // others: in the story in which it names 4, the fill of event 9 is
                          // settled all the same.
                          fills.ListLacksPosition();
                          fills.PositionTold(change, clock);
                        }},
               step.What);
    EXPECT_EQ(Ahead(fills, clock), step.Ahead);
  }
}

// Each row is a story, in which 300 are held at first.
TEST(FillsAhead, AreInDoubtAsLongAsMessagesLeaveIt) {
  using F = TFill;
  using P = TPositionChange;
  using L = TLacking;
  struct TRow {
    std::string strName;
    std::vector<TStep> lstSteps;
  };
  constexpr TWait kWait;
  constexpr TLoseLine kLoseLine;
  constexpr TAllCame kAllCame;
  constexpr TStartAgain kStartAgain;
  // The first two numbers are arrival and login, as in TFillsDay; the third is higher on the next
  // day, when events start again. Thus a position with event 92 of kFirst settles the fill of 91
  // but not that of event 1 of kNextDay, though 1 is less than 92.
  constexpr TPositionAge kFirst{1, 1, 7}, kLater{2, 1, 7}, kLast{3, 1, 7}, kNextDay{10, 1, 8},
      kNewLogin{0, 2, 0};
  // In days: kDay has no time, as from a server that dates trades by days, and fractions of
  // kSecond are lost at one that dates positions in whole seconds.
  constexpr TDateTime kDay = 45'000, kNoon = kDay + 0.5, kSecond = 1.0 / 86'400;
  // Added to the clock of each step, so that the setup at 0 is long past when a story begins and
  // an order can have left before it: -99'000 is still 1'000 ms on the clock.
  constexpr int64_t kBefore = 100'000;  // ms
  // By an order that left then.
  const auto sent = [](int64_t quantity, int64_t at, TDateTime traded = 0) {
    // kBefore is added here because the loop below moves only the clocks of the steps, not those
    // within a fill.
    return F{.nQtd = quantity, .Age = kNewLogin, .dtTraded = traded, .nClockAfter = (kBefore + at) * kMs};
  };
  // The same, but learned from a list of orders instead of a report of its own.
  const auto listed = [&](int64_t quantity, int64_t at, TDateTime traded = 0) {
    TFill fill = sent(quantity, at, traded);
    fill.bListed = true;
    return fill;
  };
  // A step has its ms, what happens, and the least and the most that the position lacks
  // afterwards. In the first row 300 are held and a sale of 300 is reported, so the position lacks
  // -300 and nothing is left. From 10'000 on it may have had the sale already: -300 to 0 means
  // that 0 to 300 are held. Waiting doesn't narrow that, not even until 99'000; in the next rows
  // further positions do.
  const TRow rows[] = {
      {"a position is late, or had the fill",
       {{0, F{-300}, {-300, -300}},
        {9'999, kWait, {-300, -300}},
        {10'000, kWait, {-300, 0}},
        {99'000, kWait, {-300, 0}}}},
      {"and comes at last",
       {{0, F{-300}, {-300, -300}}, {13'000, P{0}, {-300, 0}}, {16'000, P{-300}, {0, 0}}}},
      {"after it was told again, and again, as it was",
       {{0, F{-300}, {-300, -300}},
        {11'000, P{0}, {-300, 0}},
        {12'000, P{0}, {-300, 0}},
        {15'000, kWait, {-300, 0}},
        {16'000, P{-300}, {0, 0}}}},
      {"or stays as it is", {{0, F{-300}, {-300, -300}}, {14'000, P{0}, {-300, 0}}, {15'000, P{0}, {0, 0}}}},
      {"a round trip", {{0, F{100}, {100, 100}}, {0, F{-100}, {0, 0}}, {15'000, kWait, {0, 0}}}},
      {"with one leg on either side of the ten seconds",
       {{0, F{100}, {100, 100}}, {9'000, F{-100}, {0, 0}}, {12'000, kWait, {0, 0}}}},
      {"an option is exercised after a round trip",
       {{0, F{800}, {800, 800}}, {0, F{-800}, {0, 0}}, {12'000, P{500}, {-800, 0}}, {21'000, P{0}, {0, 0}}}},
      {"the position comes first", {{0, P{-300}, {0, 0}}, {1'900, F{-300}, {0, 0}}}},
      {"with others that it lacks",
       {{0, F{600}, {600, 600}},
        {0, F{-600}, {0, 0}},
        {0, P{300}, {-600, 0}},
        {1, F{-300}, {-900, 0}},
        {1, F{600}, {0, 0}}}},
      {"a position is told before an order leaves",
       {{0, P{100}, {0, 0}}, {1, sent(-100, 1), {-100, -100}}, {5'000, P{-100}, {0, 0}}}},
      {"a position has the fill's event, or an earlier one",
       {{0, F{.nQtd = 100, .nEventID = 4, .Age = kFirst}, {100, 100}},
        {0, F{.nQtd = 50, .nEventID = 7, .nEventBefore = 4, .Age = kFirst}, {150, 150}},
        {0, P{.nQtd = 100, .nEventID = 4, .Age = kFirst}, {50, 50}},
        {50'000, kWait, {50, 50}},
        {50'000, P{.nQtd = 50, .nEventID = 5, .Age = kFirst}, {0, 0}}}},
      {"events tell what the quantities do not",
       {{0, F{.nQtd = 100, .nEventID = 4, .Age = kFirst}, {100, 100}},
        {0, F{.nQtd = -100, .nEventID = 5, .Age = kFirst}, {0, 0}},
        {0, F{.nQtd = 100, .nEventID = 6, .Age = kFirst}, {100, 100}},
        {0, P{.nQtd = 700, .nEventID = 5, .Age = kFirst}, {100, 100}},
        {50'000, kWait, {100, 100}}}},
      {"a report was held back",
       {{0, F{.nQtd = 50, .nEventID = 9, .Age = kFirst}, {50, 50}},
        {0, F{.nQtd = 100, .nEventID = 8, .Age = kFirst}, {150, 150}},
        {0, P{.nQtd = 100, .nEventID = 8, .Age = kFirst}, {50, 50}}}},
      {"events of a new day",
       {{0, F{.nQtd = 100, .nEventID = 91, .Age = kFirst}, {100, 100}},
        {0, F{.nQtd = 50, .nEventID = 1, .Age = kNextDay}, {150, 150}},
        {0, P{.nQtd = 100, .nEventID = 92, .Age = kFirst}, {50, 50}},
        {0, P{.nQtd = 50, .nEventID = 1, .Age = kNextDay}, {0, 0}}}},
      {"the login's list is late",
       {{0, F{.nQtd = -300, .dtTraded = kDay}, {-300, -300}},
        {10, kLoseLine, {-300, -300}},
        {90'000, kWait, {-300, -300}},
        {90'000, P{.nQtd = 0, .dtChanged = kDay}, {-300, -300}},
        {90'000, kAllCame, {-300, -300}},
        {95'000, P{-300}, {0, 0}}}},
      {"older than what is known",
       {{0, F{.nQtd = -300, .nEventID = 4, .Age = kFirst}, {-300, -300}},
        {5, P{.nQtd = -300, .nEventID = 4, .Age = kFirst}, {0, 0}},
        {6, P{.nQtd = 0, .nEventID = 4, .Age = kFirst}, {0, 0}},
        {7, P{.nQtd = 0, .nEventID = 4, .Age = kFirst}, {0, 0}},
        {8, P{.nQtd = 0, .nEventID = 4, .Age = kFirst}, {0, 0}},
        {10, kLoseLine, {0, 0}},
        {2'000, P{300}, {-300, -300}},
        {2'000, kAllCame, {-300, -300}},
        {2'010, P{-300}, {0, 0}}}},
      {"a list tells what the line has swallowed",
       {{0, P{-100}, {0, 0}},
        {1, kLoseLine, {0, 0}},
        {3'000, P{-50}, {0, 0}},
        {3'000, kAllCame, {0, 0}},
        {3'020, listed(-100, -1'000), {-100, 0}},
        {3'020, listed(-50, 0), {0, 0}},
        {40'000, kWait, {0, 0}}}},
      {"when the position was told some times",
       {{0, P{-100}, {0, 0}},
        {1, kLoseLine, {0, 0}},
        {3'000, P{0}, {0, 0}},
        {3'000, kAllCame, {0, 0}},
        {3'001, P{0}, {0, 0}},
        {3'002, P{0}, {0, 0}},
        {3'003, P{0}, {0, 0}},
        {3'004, P{0}, {0, 0}},
        {3'005, listed(-100, -1'000), {0, 0}}}},
      {"the list has the younger order first",
       {{1, kLoseLine, {0, 0}},
        {1'000, P{100}, {0, 0}},
        {1'000, kAllCame, {0, 0}},
        {1'001, listed(200, 0, kNoon + kSecond), {0, 200}},
        {1'001, listed(100, 0, kNoon), {200, 200}}}},
      {"and what is older than the first reports of the login",
       {{0, kStartAgain, {0, 0}},
        {0, kLoseLine, {0, 0}},
        {1, P{300}, {0, 0}},
        {1, kAllCame, {0, 0}},
        {2, sent(-100, 2), {-100, -100}},
        {2, sent(-50, 2, kNoon), {-150, -150}},
        {3, listed(300, -1'000, kNoon), {-150, 150}}}},
      {"or younger than the last ones of the line before",
       {{0, F{.nQtd = 100, .Age = kFirst, .dtTraded = kNoon}, {100, 100}},
        {1, P{100}, {0, 0}},
        {2, kLoseLine, {0, 0}},
        {3, listed(-100, 2, kDay), {-100, -100}},
        {4, P{-100}, {0, 0}},
        {4, kAllCame, {0, 0}}}},
      {"shares go by a transfer",
       {{0, F{100}, {100, 100}}, {0, P{100}, {0, 0}}, {5'000, P{-100}, {0, 100}}, {7'000, kWait, {0, 0}}}},
      {"shares come by a transfer, and as many are bought later",
       {{0, P{500}, {0, 0}},
        {1, kLoseLine, {0, 0}},
        {2, P{0}, {0, 0}},
        {2, kAllCame, {0, 0}},
        {15'000, P{0}, {0, 0}},
        {15'000, P{0}, {0, 0}},
        {15'001, F{500}, {500, 500}}}},
      {"shares go right behind a sale",
       {{0, F{300}, {300, 300}},
        {0, P{300}, {0, 0}},
        {4'000, sent(-100, 1), {-100, -100}},
        {5'000, P{-300}, {-100, 200}},
        {7'000, kWait, {-100, 0}}}},
      {"only orders are numbered",
       {{0, F{.nQtd = -300, .nEventID = 4, .Age = kFirst}, {-300, -300}},
        {1, P{.nQtd = -300, .Age = kFirst}, {0, 0}}}},
      {"a list lacks it, and names an event of others",
       {{0, F{.nQtd = -300, .nEventID = 9, .Age = kFirst}, {-300, -300}},
        {1, L{{.nQtd = -300, .nEventID = 4, .Age = kLater}}, {0, 0}},
        {2, F{.nQtd = 100, .nEventID = 10, .Age = kLater}, {100, 100}},
        {50'000, kWait, {100, 100}},
        {50'000, P{.nQtd = 0, .nEventID = 9, .Age = kLast}, {100, 100}},
        {99'000, kWait, {100, 100}}}},
      {"positions come behind a list that had their fills",
       {{0, kStartAgain, {0, 0}},
        {0, F{.nQtd = 100, .nEventID = 8, .Age = kFirst}, {100, 100}},
        {0, F{.nQtd = -100, .nEventID = 9, .Age = kFirst}, {0, 0}},
        {1, L{{.nQtd = 0, .nEventID = 9, .Age = kLater}}, {0, 0}},
        {2, P{.nQtd = 100, .nEventID = 8, .Age = kLast}, {-100, -100}},
        {3, P{.nQtd = -100, .nEventID = 9, .Age = kLast}, {0, 0}},
        {4, F{.nQtd = 200, .nEventID = 10, .Age = kLast}, {200, 200}}}},
      {"positions dated when they are told",
       {{0, F{.nQtd = -300, .dtTraded = kNoon}, {-300, -300}},
        {1, P{.nQtd = 0, .dtChanged = kNoon}, {-300, -300}},
        {400, P{.nQtd = 0, .dtChanged = kNoon + kSecond}, {-300, -300}},
        {500, P{.nQtd = -300, .dtChanged = kNoon + 2 * kSecond}, {0, 0}}}},
      {"sold in the second in which a login's list came",
       {{0, kLoseLine, {0, 0}},
        {1, P{.nQtd = 0, .dtChanged = kNoon}, {0, 0}},
        {1, kAllCame, {0, 0}},
        {2, sent(-100, 2, kNoon + 0.5 * kSecond), {-100, -100}},
        {90, P{-100}, {0, 0}}}},
      {"sold just before the line is lost, at a server that dates trades by days",
       {{-9'000, kStartAgain, {0, 0}},
        {-9'000, P{300}, {0, 0}},
        {1, kLoseLine, {0, 0}},
        {1'000, P{.nQtd = 0, .dtChanged = kNoon}, {0, 0}},
        {1'000, kAllCame, {0, 0}},
        {1'001, listed(-300, 1, kDay), {-300, -300}},
        {1'002, P{.nQtd = -300}, {0, 0}}}},
      {"others sold before a line is lost",
       {{0, F{.nQtd = 50, .dtTraded = kNoon}, {50, 50}},
        {0, F{.nQtd = 100, .dtTraded = kNoon + 2.5 * kSecond}, {150, 150}},
        {1, kLoseLine, {150, 150}},
        {1'000, P{.nQtd = 50, .dtChanged = kNoon + 2 * kSecond}, {0, 0}},
        {1'000, kAllCame, {0, 0}},
        {1'001, listed(-100, -1'000, kNoon + kSecond), {0, 0}}}},
      {"two of one second, of which a list has the first",
       {{0, F{.nQtd = -100}, {-100, -100}},
        {0, F{.nQtd = -100, .dtTraded = kNoon + 0.9 * kSecond}, {-200, -200}},
        {1, kLoseLine, {-200, -200}},
        {1'000, P{.nQtd = -100, .dtChanged = kNoon}, {-100, -100}}}},
      {"the first position never comes",
       {{0, kStartAgain, {0, 0}}, {0, F{100}, {100, 100}}, {50'000, kWait, {100, 100}}}},
      {"it comes after the line was lost",
       {{0, kStartAgain, {0, 0}}, {0, F{100}, {100, 100}}, {1, kLoseLine, {100, 100}}, {2, P{100}, {0, 0}}}},
      {"the host's program starts again",
       {{0, kStartAgain, {0, 0}},
        {0, kLoseLine, {0, 0}},
        {1, P{300}, {0, 0}},
        {1, kAllCame, {0, 0}},
        {10, sent(-100, 5), {-100, -100}},
        {20, P{-100}, {0, 0}}}},
      {"at a server that dates positions in whole seconds",
       {{0, kStartAgain, {0, 0}},
        {0, kLoseLine, {0, 0}},
        {8'000, P{.nQtd = 200, .dtChanged = kNoon}, {0, 0}},
        {8'000, kAllCame, {0, 0}},
        {8'001, listed(300, 0, kNoon + 0.3 * kSecond), {0, 0}},
        {8'001, listed(-100, 0, kNoon + 0.5 * kSecond), {0, 0}}}},
      {"a list that is late has the first of one second",
       {{0, kLoseLine, {0, 0}},
        {6'000, P{.nQtd = -100, .dtChanged = kNoon}, {0, 0}},
        {6'000, kAllCame, {0, 0}},
        {6'001, listed(-100, 0, kNoon + 0.3 * kSecond), {0, 0}},
        {6'001, listed(-100, 0, kNoon + 0.5 * kSecond), {-100, -100}},
        {9'900, kWait, {-100, -100}}}},
      {"or none of a later one",
       {{0, kLoseLine, {0, 0}},
        {8'000, P{.nQtd = 0, .dtChanged = kNoon}, {0, 0}},
        {8'000, kAllCame, {0, 0}},
        {8'001, listed(-300, 0, kNoon + 2 * kSecond), {-300, -300}}}},
      {"sold before, nobody knows when",
       {{0, kStartAgain, {0, 0}},
        {0, kLoseLine, {0, 0}},
        {1, P{.nQtd = 300, .dtChanged = kNoon}, {0, 0}},
        {1, kAllCame, {0, 0}},
        {2, F{.nQtd = -300, .Age = kNewLogin, .dtTraded = kNoon + kSecond, .bListed = true}, {-300, 0}}}},
      {"nobody knows what was held before",
       {{0, kStartAgain, {0, 0}},
        {0, kLoseLine, {0, 0}},
        {1, listed(300, -1'000), {0, 300}},
        {2, kLoseLine, {0, 300}},
        {3, P{300}, {0, 300}},
        {20'000, P{0}, {0, 0}}}},
      {"sold earlier, and no position comes",
       {{0, kStartAgain, {0, 0}}, {1, listed(-300, -99'000, kNoon), {-300, 0}}}},
      {"the list of orders comes when the position was told some times",
       {{0, kStartAgain, {0, 0}},
        {0, kLoseLine, {0, 0}},
        {1, P{200}, {0, 0}},
        {1, kAllCame, {0, 0}},
        {2, P{0}, {0, 0}},
        {3, P{0}, {0, 0}},
        {4, P{0}, {0, 0}},
        {5, P{0}, {0, 0}},
        {6, listed(100, -1'000), {0, 100}}}},
      {"a position is late, and told twice",
       {{0, kStartAgain, {0, 0}},
        {0, F{.nQtd = -100, .dtTraded = kNoon}, {-100, -100}},
        {0, P{-100}, {0, 0}},
        {1, kLoseLine, {0, 0}},
        {2, P{.nQtd = 0, .dtChanged = kNoon}, {0, 0}},
        {2, kAllCame, {0, 0}},
        {3, sent(-100, 1, kNoon), {-100, -100}},
        {11'000, P{-100}, {0, 0}},
        {11'000, P{0}, {0, 0}}}},
      {"long before a line is lost",
       {{0, kLoseLine, {0, 0}},
        {60'000, P{0}, {0, 0}},
        {60'000, kAllCame, {0, 0}},
        {60'010, listed(-300, 0, kNoon), {0, 0}}}},
  };
  for (const TRow& row : rows) {
    SCOPED_TRACE(row.strName);
    TFillsAhead fills;
    // A fill of the day before and the position that has it: nothing is ahead, and a position is
    // known. Stories that need neither begin with kStartAgain.
    fills.Add({.nQtd = 300, .dtTraded = kNoon - 1}, 0);
    fills.PositionTold({.nQtd = 300}, 0);
    // A copy, since the rows are const and the clocks have to be moved.
    std::vector<TStep> steps = row.lstSteps;
    for (TStep& step : steps) step.nClock += kBefore;
    Tell(fills, steps);
  }
}

// Each of two names has gathered messages on its own, one a position and the other a fill. Take
// has to join them as if all had come under one name.
TEST(FillsAhead, ComeAlongWhenTwoNamesMeanOneAsset) {
  TFillsAhead fills, others;
  fills.PositionTold({.nQtd = 300}, 0);
  // The order left 2 s after the position was told, so the position can't include this sale, and
  // the whole -100 is ahead without doubt.
  others.Add({.nQtd = -100, .nClockAfter = kReportTime}, kReportTime);
  fills.Take(others);
  EXPECT_EQ(Ahead(fills, kReportTime), Both(-100, -100));
}

}  // namespace
}  // namespace kestro
