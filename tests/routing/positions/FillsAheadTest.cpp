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

// What all fills and the sure ones change.
std::pair<int64_t, int64_t> Ahead(const TFillsAhead& fills, int64_t clock) {
  const TFillsAhead::TSums sums = fills.Sums(clock);
  return {sums.nAll, sums.nSure};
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

// A day of an asset: fills of both sides, each told by a report and by a position, which come as late as they
// like, but each kind in its order.
class TFillsDay final {
 public:
  struct TServer {
    bool bNumbersOrders = false, bNumbersPositions = false;
    double dLeftOut = 0;  // of the positions: a later one tells all
  };
  TFillsDay(unsigned seed, const TServer& server) : m_Random(seed), m_Server(server) {}

  // How often something else was held than the book had after the last message, or later.
  int CountMistakes(int fills) {
    std::vector<TMessage> messages = Messages(fills);
    int64_t position = 0, told = 0;
    int mistakes = 0;
    for (const TMessage& message : messages) {
      const int64_t event = message.nFill + 1, clock = message.nClock * kMs;
      const int64_t quantity = m_Book[static_cast<size_t>(event)] - m_Book[static_cast<size_t>(event - 1)];
      if (message.bPosition) {
        const int64_t next = m_Book[static_cast<size_t>(event)];
        m_Fills.PositionTold({.nQtd = next - std::exchange(position, next),
                              .nEventID = m_Server.bNumbersPositions ? event : -1},
                             clock);
      } else {
        m_Fills.Add({.nQtd = quantity, .nEventID = m_Server.bNumbersOrders ? event : -1}, clock);
      }
      told = std::max(told, event);
      const TFillsAhead::TSums ahead = m_Fills.Sums(clock);
      mistakes += std::find(m_Book.begin() + told, m_Book.end(), position + ahead.nAll) == m_Book.end() ||
                  ahead.nSure != ahead.nAll;
    }
    EXPECT_EQ(position + m_Fills.Sums(messages.back().nClock * kMs + kPositionTime + kMs).nSure,
              m_Book.back());
    return mistakes;
  }

 private:
  struct TMessage {
    int64_t nClock;  // ms
    int64_t nFill;
    bool bPosition;
  };

  int64_t Wait(double mean) { return std::lround(std::exponential_distribution(1 / mean)(m_Random)); }
  std::vector<TMessage> Messages(int fills) {
    std::vector<TMessage> messages;
    int64_t clock = 1, report = 0, position = 0;
    for (int64_t fill = 0; fill < fills; ++fill) {
      const int64_t quantity = std::uniform_int_distribution(1, 5)(m_Random) * 100;
      m_Book.push_back(m_Book.back() + (std::bernoulli_distribution()(m_Random) ? quantity : -quantity));
      clock += Wait(20);
      report = std::max(report, clock + Wait(15));
      messages.push_back({report, fill, false});
      if (fill + 1 < fills && std::bernoulli_distribution(m_Server.dLeftOut)(m_Random)) continue;
      position = std::max(position, clock + Wait(15));
      messages.push_back({position, fill, true});
    }
    std::ranges::stable_sort(messages, {}, &TMessage::nClock);
    return messages;
  }

  std::mt19937 m_Random;
  const TServer m_Server;
  std::vector<int64_t> m_Book{0};
  TFillsAhead m_Fills;
};

TEST(FillsAhead, AgreeWithTheBookHoweverItIsTold) {
  struct TRow {
    TFillsDay::TServer Server;
    double dMostMistakes;  // of all messages
  };
  const TRow rows[] = {
      {{.bNumbersOrders = true, .bNumbersPositions = true}, 0},
      {{.bNumbersOrders = true, .bNumbersPositions = true, .dLeftOut = 0.3}, 0},
      {{.bNumbersPositions = true}, 0},
      {{}, 0},
      {{.dLeftOut = 0.3}, 0.01},
  };
  constexpr int kDays = 2'000, kFills = 12;
  for (const TRow& row : rows) {
    int mistakes = 0;
    for (unsigned seed = 0; seed < kDays; ++seed)
      mistakes += TFillsDay(seed, row.Server).CountMistakes(kFills);
    EXPECT_LE(mistakes, row.dMostMistakes * kDays * kFills * 2)
        << row.Server.bNumbersOrders << row.Server.bNumbersPositions << row.Server.dLeftOut;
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
  for (const TRow& row : {TRow{4, 0, {0, 0}}, TRow{5, kTold, {0, 0}}, TRow{6, kTold, {100, 0}},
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
    EXPECT_EQ(fills.Sums(kNow).nAll, -100) << "no position could follow";
    fills.Add({.nQtd = -10, .nEventID = 6, .Age = {4, kLogin}}, kNow);
    fills.Add({.nQtd = -40, .nEventID = 7, .Age = {7, kLogin}}, kNow);  // came later, but is known earlier
    EXPECT_EQ(fills.Sums(kNow).nAll, -150);
    fills.PositionTold({.nQtd = -175, .nEventID = row.nEventID, .Age = {5, kLogin}},
                       kNow);  // 25 were sold while the line was down
    EXPECT_FALSE(fills.IsPositionAwaited());
    if (row.nEventID > 0) fills.Add({.nQtd = -20, .nEventID = 8, .Age = {8, kLogin}}, kNow);
    EXPECT_EQ(fills.Sums(kNow).nAll, row.nAhead);
    fills.PositionTold({.nQtd = row.nAhead, .nEventID = 8, .Age = {9, kLogin}}, kNow);
    EXPECT_EQ(fills.Sums(kNow).nAll, 0);
  }
}

// A list can be newer than positions that come behind it.
TEST(FillsAhead, KeepWhatIsHeldWhenAnOlderPositionFollows) {
  TFillsAhead fills;
  fills.PositionLacks(5);
  fills.PositionTold({.nQtd = 0, .nEventID = -1, .Age = {5}}, 1);
  fills.Add({.nQtd = -200, .Age = {8}}, 1);
  fills.Add({.nQtd = 500, .Age = {9}}, 1);
  int64_t told = 0;
  for (const int64_t change : {-100, 100, -200, 500}) {  // the first two were undone before the list
    told += change;
    fills.PositionTold({.nQtd = change, .nEventID = -1, .Age = {change == 500 ? 10u : 7u}}, 1);
    EXPECT_EQ(told + fills.Sums(1).nAll, 300) << change;
  }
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
    EXPECT_EQ(fills.Sums(1).nAll, 150);
    fills.PositionTold({.nQtd = 100, .nEventID = 91, .Age = {9, 1, 7}}, 1);  // applied behind all reports
    EXPECT_EQ(fills.Sums(1).nAll, 50);
    fills.Add({.nQtd = 20, .nEventID = 2, .Age = age(11)}, 1);
    fills.PositionTold({.nQtd = 50, .nEventID = 1, .Age = age(12)}, 1);
    EXPECT_EQ(fills.Sums(1).nAll, 20);
  }
}

TEST(FillsAhead, CountWhatAnOrderTradesThatWasSentBehindThePosition) {
  TFillsAhead fills;
  fills.PositionTold({.nQtd = 100, .nEventID = -1, .Age = {}}, 1);  // by a fill whose report is under way
  for (const int64_t clock : {2, 3, 4}) fills.Add({.nQtd = -500, .nClockAfter = clock}, clock + 1);
  EXPECT_EQ(fills.Sums(5).nAll, -1'500);
  fills.Add({.nQtd = 100}, 5);
  EXPECT_EQ(fills.Sums(5).nAll, -1'500) << "that is the one";
}

// A fill with a cancellation, in one report: the position may have its event, or an earlier one.
TEST(FillsAhead, KnowAFillThatHasNoEventOfItsOwn) {
  for (const int64_t event : {5, 7}) {
    TFillsAhead fills;
    fills.Add({.nQtd = 100, .nEventID = 4}, 0);
    fills.Add({.nQtd = 50, .nEventID = 7, .nEventBefore = 3}, 0);
    fills.PositionTold({.nQtd = 100, .nEventID = 4, .Age = {}}, 1);
    EXPECT_EQ(fills.Sums(1).nAll, 50);
    fills.PositionTold({.nQtd = 50, .nEventID = event, .Age = {}}, 2);
    EXPECT_EQ(fills.Sums(2).nAll, 0);
  }
}

}  // namespace
}  // namespace kestro
