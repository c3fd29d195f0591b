/*
 * Checks how a cursor moves over a series, measures distances between dates, finds the session of
 * an item and passes notices on. TTens stores nothing and computes each item from its position, so
 * expected values can be worked out by hand. A TIndicatorSGDB is laid over it where calls or
 * notices have to pass from one cursor to the other, and TWatcher records what arrives at the far
 * end.
 */
#include <gtest/gtest.h>

#include <vector>

#include "assets/AssetScene.h"
#include "series/TIndicatorSGDBU.h"

namespace kestro::test {
namespace {

// Midnights of the days 0, 10, 20 and so on.
class TTens final : public TCustomSGDB {
 public:
  TTens(TCustomAfterDateManager& sessions, int32_t size, TDataSerieLevel level = TDataSerieLevel::Day,
        uint8_t exchange = 'B')
      : TCustomSGDB({"PETR4", exchange, 0}, sessions), m_nSize(size), m_Level(level) {}

  TData* Data() const override { return nullptr; }
  TDataSerieIdentifier DataSerieID() const override { return {m_AssetID, m_Level, 1, 1}; }
  int32_t Size() const override { return m_nSize; }
  int32_t FloatDigits() const override { return 1; }
  TQuoteIdentifier GetBasicQuoteID(int32_t nPos) const override {
    return TQuoteIdentifier::FromDate(nPos * 10);
  }
  // The cast rounds down, so nIndex is set even when there is no such date: 25 gives 2 and false.
  // MovesOverItems relies on that.
  bool IndexOf(const TQuoteIdentifier& QuoteID, int32_t& nIndex) const override {
    nIndex = static_cast<int32_t>(QuoteID.dtDate / 10);
    return nIndex < m_nSize && QuoteID.dtDate == nIndex * 10;
  }
  int32_t ActualIndex() const override { return m_nIndex; }
  void SetActualIndex(int32_t nIndex) override { m_nIndex = nIndex; }
  bool GetValue(double& a_sValue) override {
    a_sValue = Date();
    return true;
  }
  int32_t FirstIndex() const override { return m_nFirst; }
  void SetFirstIndex(int32_t nIndex) override { m_nFirst = nIndex; }
  int32_t Range() const override { return 3; }
  void SetRange(int32_t) override {}
  int32_t MaxPriceIndex() const override { return -1; }
  int32_t MinPriceIndex() const override { return -1; }

  using TCustomSGDB::NotificaNewData;

 private:
  const int32_t m_nSize;
  const TDataSerieLevel m_Level;
  int32_t m_nIndex = 0, m_nFirst = 0;
};

TEST(SGDB, MovesOverItems) {
  TScene scene;
  TTens tens(scene.Sessions, 10);
  TIndicatorSGDB cursor(tens, scene.Sessions);  // everything reaches the other one
  EXPECT_FALSE(cursor.Prior());
  EXPECT_EQ(cursor.NextN(4), 4);
  // Moves are cut at the ends and return the steps really taken: from 4 only 5 are left to the
  // last item, 9. Back from there it is 9, not 20.
  EXPECT_EQ(cursor.NextN(40), 5);
  EXPECT_FALSE(cursor.Next());
  EXPECT_EQ(cursor.PriorN(20), 9);
  EXPECT_FALSE(cursor.GoToIndex(10));
  EXPECT_FALSE(cursor.GoToDate(25));
  EXPECT_EQ(tens.ActualIndex(), 2);
  int32_t delta = 0;
  // Day 70 is item 7: 5 away from the actual item 2, and 6 from the first index once that is 1.
  EXPECT_TRUE(cursor.DeltaBetweenActualData(TQuoteIdentifier::FromDate(70), delta));
  EXPECT_EQ(delta, 5);
  tens.SetFirstIndex(1);
  EXPECT_TRUE(cursor.DeltaBetweenFirstData(TQuoteIdentifier::FromDate(70), delta));
  EXPECT_EQ(delta, 6);
  tens.SetFirstIndex(0);
  cursor.MoveBy(4);
  cursor.Last();
  EXPECT_EQ(tens.ActualIndex(), 6);
  EXPECT_EQ(cursor.FloatDigits(), 2);

  cursor.GoToIndex(0);
  // By IndexOf this date would be item 100'000'000. The distance comes back as 90'000'000,
  // together with false.
  EXPECT_FALSE(cursor.DeltaBetweenActualData(TQuoteIdentifier::FromDate(1e9), delta));
  EXPECT_EQ(delta, 90'000'000);

  TTens empty(scene.Sessions, 0);
  EXPECT_FALSE(empty.NextAll() || empty.PriorAll() || empty.HasNext() || empty.HasPrior());
}

TEST(SGDB, HasNoExtremesWithoutPrices) {
  TScene scene;
  TTens tens(scene.Sessions, 10);
  EXPECT_EQ(tens.MaxPrice(), 100);
  tens.SetHasMaxMin(false);
  EXPECT_EQ(tens.MaxPrice(), 0);
  EXPECT_FALSE(tens.CalcMaxMin());
  // The order counts: calculation is asked for while there are no extremes, and that wish is not
  // remembered once there are.
  tens.SetCalcMaxMin(true);
  tens.SetHasMaxMin(true);
  EXPECT_FALSE(tens.CalcMaxMin());  // that was not to be had
}

TEST(SGDB, KnowsTheSessionOfItsItem) {
  TScene scene;
  TTens days(scene.Sessions, 10), minutes(scene.Sessions, 10, TDataSerieLevel::Minute, 'W');
  // Forward and then back, so that a session kept from the item before would show.
  for (const int32_t index : {4, 5, 2}) {
    days.GoToIndex(index);
    minutes.GoToIndex(index);
    EXPECT_EQ(days.DateOfSession(), index * 10);
    EXPECT_EQ(minutes.DateOfSession(), index * 10 - 1);  // since the evening before
  }
}

struct TWatcher final : ISGDBNotifiable, IFrequencyChangedSubscriber {
  void OnDataChange(TCustomSGDB&, double, double, bool) override {}
  void OnRangeChange(TCustomSGDB&, int32_t, RangeChangeType) override {}
  void OnNewData(TCustomSGDB&, int32_t nStart, TUpdateType atType) override {
    Changes.push_back({nStart, atType});
  }
  void BeforePaperChange(TCustomSGDB&) override {}
  void AfterPaperChange(TCustomSGDB&) override {}
  void OnLoadingProgress(TCustomSGDB&) override {}
  void OnDataConsistent(TCustomSGDB&, bool) override {}
  void FrequencyChanged(TCustomSGDB&) override { ++nFrequencies; }

  int nFrequencies = 0;
  std::vector<std::pair<int32_t, TUpdateType>> Changes;
};

TEST(SGDB, RepeatsNotices) {
  TScene scene;
  TTens tens(scene.Sessions, 10);
  TIndicatorSGDB cursor(tens, scene.Sessions);
  TWatcher watcher;
  cursor.AddNotifiable(&watcher);
  // The watcher hangs on the cursor, so the notice has to pass through it: start -5 arrives as 0,
  // and Inserted as Nothing.
  tens.NotificaNewData(-5, TUpdateType::Inserted);
  const std::vector<std::pair<int32_t, TUpdateType>> expected{{0, TUpdateType::Nothing}};
  EXPECT_EQ(watcher.Changes, expected);
}

TEST(SGDB, StaysWithRealTime) {
  TScene scene;
  TTens tens(scene.Sessions, 10);
  TWatcher watcher;
  tens.AddFrequencySubscriber(&watcher);
  tens.SetCurrentFrequency(TFrequencySerieUpdate::fsuRealTime);
  EXPECT_EQ(watcher.nFrequencies, 0);
  tens.SetCurrentFrequency(TFrequencySerieUpdate::fsuDelay100);
  // The same delay once more is told again: two calls make two notices, while real time above made
  // none.
  tens.SetCurrentFrequency(TFrequencySerieUpdate::fsuDelay100);
  EXPECT_EQ(watcher.nFrequencies, 2);
}

}  // namespace
}  // namespace kestro::test
