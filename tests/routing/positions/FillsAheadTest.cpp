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

constexpr int64_t kMs = 1'000'000;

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
        m_Fills.PositionChanged(next - std::exchange(position, next), m_Server.bNumbersPositions ? event : -1,
                                {}, clock);
      } else {
        m_Fills.Add({.nQtd = quantity, .nEventID = m_Server.bNumbersOrders ? event : -1}, clock);
      }
      told = std::max(told, event);
      const int64_t held = position + m_Fills.Sum(clock);
      mistakes += std::find(m_Book.begin() + told, m_Book.end(), held) == m_Book.end();
    }
    EXPECT_EQ(position + m_Fills.Sum(messages.back().nClock * kMs + TFillsAhead::kPositionTime + kMs),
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

TEST(FillsAhead, ForgetWhatNothingFollows) {
  constexpr int64_t kEnd = TFillsAhead::kPositionTime;
  TFillsAhead fills;
  fills.Add({.nQtd = 100}, 0);
  EXPECT_EQ(fills.Sum(kEnd), 100);
  EXPECT_EQ(fills.Sum(kEnd + 1), 0);
  EXPECT_EQ(fills.DropOld(kEnd + 1), 100);

  // The position is the same after both, and may not be told again.
  fills.Add({.nQtd = 100}, 0);
  fills.Add({.nQtd = -100}, kMs);
  EXPECT_EQ(fills.Sum(kEnd + 1), 0) << "one without the other";

  // A transfer, of which no report tells
  fills.PositionChanged(200, -1, {}, kEnd);
  fills.Add({.nQtd = 100}, kEnd + TFillsAhead::kReportTime + 1);
  EXPECT_EQ(fills.Sum(kEnd + TFillsAhead::kReportTime + 1), 100);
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
    fills.PositionChanged(300, 90, {1}, 1);
    fills.Add({.nQtd = -100, .nEventID = 91, .Age = {2}}, kMs);
    constexpr uint64_t kLogin = 3;
    constexpr int64_t kNow = 20'000 * kMs;
    fills.AwaitPosition();
    EXPECT_EQ(fills.Sum(kNow), -100) << "no position could follow";
    fills.Add({.nQtd = -10, .nEventID = 6, .Age = {4, kLogin}}, kNow);
    fills.Add({.nQtd = -40, .nEventID = 7, .Age = {7, kLogin}}, kNow);  // came later, but is known earlier
    EXPECT_EQ(fills.Sum(kNow), -150);
    fills.PositionChanged(-175, row.nEventID, {5, kLogin}, kNow);  // 25 were sold while the line was down
    EXPECT_FALSE(fills.IsPositionAwaited());
    if (row.nEventID > 0) fills.Add({.nQtd = -20, .nEventID = 8, .Age = {8, kLogin}}, kNow);
    EXPECT_EQ(fills.Sum(kNow), row.nAhead);
    fills.PositionChanged(row.nAhead, 8, {9, kLogin}, kNow);
    EXPECT_EQ(fills.Sum(kNow), 0);
  }
}

// A list can be newer than positions that come behind it.
TEST(FillsAhead, KeepWhatIsHeldWhenAnOlderPositionFollows) {
  TFillsAhead fills;
  fills.PositionLacks(5);
  fills.PositionChanged(0, -1, {5}, 1);
  fills.Add({.nQtd = -200, .Age = {8}}, 1);
  fills.Add({.nQtd = 500, .Age = {9}}, 1);
  int64_t told = 0;
  for (const int64_t change : {-100, 100, -200, 500}) {  // the first two were undone before the list
    told += change;
    fills.PositionChanged(change, -1, {change == 500 ? 10u : 7u}, 1);
    EXPECT_EQ(told + fills.Sum(1), 300) << change;
  }
}

// Nobody has said yet that there is a new one.
TEST(FillsAhead, CompareNoEventsOfTwoDaysOrLogins) {
  constexpr TPositionAge kNewer[] = {{10, 1, 8}, {10, 9, 7}};
  for (const TPositionAge& newer : kNewer) {
    const auto age = [&](uint64_t arrival) { return TPositionAge{arrival, newer.nLogin, newer.nDay}; };
    TFillsAhead fills;
    fills.PositionChanged(300, 90, {1, 1, 7}, 1);
    fills.Add({.nQtd = 100, .nEventID = 91, .Age = {2, 1, 7}}, 1);
    fills.Add({.nQtd = 50, .nEventID = 1, .Age = age(10)}, 1);
    EXPECT_EQ(fills.Sum(1), 150);
    fills.PositionChanged(100, 91, {9, 1, 7}, 1);  // applied behind all reports
    EXPECT_EQ(fills.Sum(1), 50);
    fills.Add({.nQtd = 20, .nEventID = 2, .Age = age(11)}, 1);
    fills.PositionChanged(50, 1, age(12), 1);
    EXPECT_EQ(fills.Sum(1), 20);
  }
}

TEST(FillsAhead, CountWhatAnOrderTradesThatWasSentBehindThePosition) {
  TFillsAhead fills;
  fills.PositionChanged(100, -1, {}, 1);  // by a fill whose report is under way
  for (const int64_t clock : {2, 3, 4}) fills.Add({.nQtd = -500, .nClockSent = clock}, clock + 1);
  EXPECT_EQ(fills.Sum(5), -1'500);
  fills.Add({.nQtd = 100}, 5);
  EXPECT_EQ(fills.Sum(5), -1'500) << "that is the one";
}

// A fill with a cancellation, in one report: the position may have its event, or an earlier one.
TEST(FillsAhead, KnowAFillThatHasNoEventOfItsOwn) {
  for (const int64_t event : {5, 7}) {
    TFillsAhead fills;
    fills.Add({.nQtd = 100, .nEventID = 4}, 0);
    fills.Add({.nQtd = 50, .nEventID = 7, .nEventBefore = 3}, 0);
    fills.PositionChanged(100, 4, {}, 1);
    EXPECT_EQ(fills.Sum(1), 50);
    fills.PositionChanged(50, event, {}, 2);
    EXPECT_EQ(fills.Sum(2), 0);
  }
}

}  // namespace
}  // namespace kestro
