/*
 * Tests the quote series of an asset and the storage of its chart studies. The Data fixture gives
 * an asset a TData whose requests end up as counters in TRequests, while TCursor notes what a
 * registered reader is told. The tests play the part of the calculation: they hand over runs of
 * quotes and progress values, then check closes, counters and notifications. The Studies tests
 * need no asset; they write files below the home folder, damage some of them and read them back
 * through ReadStudiesFile or TAssetStudies.
 */
#include <gtest/gtest.h>

#include <functional>

#include "assets/AssetScene.h"
#include "assets/DataU.h"
#include "assets/PriceDiskRWU.h"
#include "platform/Files.h"
#include "support/IdleCalculation.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

// Notes what the calculation thread is asked for.
class TRequests final : public TIdleDataManager {
 public:
  // The fixture builds this member before its constructor body makes the TData, so the request for
  // days is already counted when a test begins.
  TRequests() { g_DataManager = this; }
  ~TRequests() { g_DataManager = nullptr; }
  void RequestDataSerie(const TDataSerieIdentifier&, const TQuoteIdentifier&, const TQuoteIdentifier&,
                        uint32_t, TFrequencySerieUpdate) override {
    ++nRequested;
  }
  void RefreshDataSerie(const TDataSerieIdentifier&) override { ++nRefreshed; }
  void UnrequestDataSerie(const TDataSerieIdentifier&) override { ++nUnrequested; }

  int nRequested = 0, nRefreshed = 0, nUnrequested = 0;
};

struct TCursor final : IPriceSGDB {
  uint32_t RequestPriority() const override { return 1; }
  TFrequencySerieUpdate GetCurrentFrequency() const override { return TFrequencySerieUpdate::fsuRealTime; }
  void RefreshData() override {
    ++nRefreshed;
    // Runs inside the refresh, which lets a test change the registrations while TData is going
    // through its cursors.
    if (evRefresh) evRefresh();
  }
  void RefreshData(bool, int32_t nFirstChanged, uint8_t nKind) override {
    arChanges.push_back({nFirstChanged, nKind});
  }
  void RefreshProgress() override { ++nProgress; }
  void RefreshConsistency(bool) override {}

  std::vector<std::pair<int, int>> arChanges;
  int nRefreshed = 0, nProgress = 0;
  std::function<void()> evRefresh;
};

class Data : public testing::Test {
 protected:
  Data() {
    // Has to be set before the TData is made, whose constructor throws std::logic_error otherwise.
    g_bAllowAssetData = true;
    Asset->SetData(std::make_unique<TData>(*Asset, HomeFolder() + "/"));
  }
  ~Data() override { g_bAllowAssetData = false; }

  // A run of minutes with that price.
  static SerieResultRec Run(int32_t start, std::initializer_list<int> minutes, double price) {
    // The start is the index in the series at which the run is to be placed. Tests also pass a
    // negative one, or one past the end, to get a run that does not fit.
    SerieResultRec run{.DataSerieID = {{"PETR4", 'B', 0}, TDataSerieLevel::Minute, 1, 1},
                       .nStartQuote = start};
    for (const int minute : minutes) {
      QuoteRec candle;
      // Dates are days with a fraction, and a day has 1440 minutes, so minute 2 is 45000 + 2 /
      // 1440.
      candle.dtDate = 45'000 + minute / 1440.0;
      candle.dClose = price;
      run.lstQuotes.emplace_back(candle);
    }
    return run;
  }
  std::vector<double> Closes(int32_t registration) const {
    std::vector<double> closes;
    for (int32_t index = 0; index < Asset->Data()->GetCount(registration); ++index) {
      closes.push_back(Asset->Data()->GetValues(index, registration, false).dClose);
    }
    return closes;
  }

  // Members are destroyed in reverse, so the asset goes first, while the manager and the scene
  // still exist.
  TScene Scene;
  TRequests Requests;
  std::unique_ptr<TAsset> Asset = Scene.Make("PETR4", 'B');
};

TEST_F(Data, IsNotMadeForHosts) {
  g_bAllowAssetData = false;
  EXPECT_THROW(TData(*Asset, ""), std::logic_error);
}

// Equal registrations share one series, so the second sends no request. A series without readers
// is kept until ReleasePending, and a registration before that takes it up again without a new
// request.
TEST_F(Data, SharesASeriesAndKeepsItForAWhile) {
  TData& data = *Asset->Data();
  EXPECT_EQ(std::exchange(Requests.nRequested, 0), 1);  // days are always there
  const int32_t first = data.Registrate(TDataSerieLevel::Minute, 1, 1, nullptr);
  const int32_t second = data.Registrate(TDataSerieLevel::Minute, 1, 1, nullptr);
  EXPECT_EQ(Requests.nRequested, 1);
  data.Unreg(first);
  data.Unreg(first);  // has left already
  // Leaving twice with one ID must not count against the other registration, so a reader is left
  // and the answer is true.
  EXPECT_TRUE(data.ReleaseObjects());
  data.Unreg(second);
  EXPECT_FALSE(data.ReleaseObjects());
  EXPECT_EQ(data.Registrate(TDataSerieLevel::Minute, 1, 1, nullptr), first);
  // The series has a reader again by now, so this releases nothing.
  data.ReleasePending();
  EXPECT_EQ(Requests.nUnrequested, 0);
  data.Unreg(first);
  data.ReleasePending();
  EXPECT_EQ(Requests.nUnrequested, 1);
  // An ID that has left has no quotes, and one that was never given out counts as fully loaded.
  EXPECT_EQ(data.GetCount(first), 0);
  EXPECT_EQ(data.GetLoadingProgress(99), 100);
}

TEST_F(Data, AsksAgainForWhatNobodyWaitedFor) {
  TData& data = *Asset->Data();
  const int32_t id = data.Registrate(TDataSerieLevel::Minute, 1, 1, nullptr);
  const TDataSerieIdentifier serie = data.GetDataSerieID(id);
  // Moves the registration to trades and back, and returns how many requests that took. The trades
  // never finish loading here, so they cost one each time; the minutes add a second one unless
  // they are complete.
  const auto leaveAndReturn = [&] {
    Requests.nRequested = 0;
    data.Reset(TDataSerieLevel::Trade, 1, 1, id, nullptr);
    data.Reset(TDataSerieLevel::Minute, 1, 1, id, nullptr);
    return Requests.nRequested;
  };
  data.AddQuoteSerie(Run(0, {1, 2}, 1), false);
  // At 50 the minutes are incomplete, so they are asked for again on return, although two quotes
  // have come.
  data.AddQuoteSerieProgress(serie, 50);
  EXPECT_EQ(leaveAndReturn(), 2);
  data.AddQuoteSerieProgress(serie, 100);
  EXPECT_EQ(leaveAndReturn(), 1);  // the minutes are here
  // Without its progress a complete series counts as incomplete, which brings the second request
  // back.
  data.ResetProgress(id);
  EXPECT_EQ(leaveAndReturn(), 2);
}

TEST_F(Data, TellsEachCursorOfItsSeries) {
  TData& data = *Asset->Data();
  TCursor first, second, guest;
  const int32_t id = data.Registrate(TDataSerieLevel::Minute, 1, 1, &first);
  // Registers 18 more series, with offsets 2 to 19, from inside the first refresh. RefreshAll has
  // to cope with the growing list and still reach each of the two cursors just once.
  first.evRefresh = [&] {  // others may come meanwhile
    for (int offset = 2; offset < 20; ++offset) data.Registrate(TDataSerieLevel::Minute, offset, 1, &guest);
  };
  const int32_t late = data.Registrate(TDataSerieLevel::Second, 1, 1, &second);
  data.RefreshAll();
  EXPECT_EQ(first.nRefreshed, 1);
  EXPECT_EQ(second.nRefreshed, 1);

  const TDataSerieIdentifier serie = data.GetDataSerieID(id);
  data.AddQuoteSerieProgress(serie, 50);
  // Progress is reported on another scale than it is handed in: 50 comes out as 60.
  EXPECT_EQ(data.GetLoadingProgress(id), 60);
  // Neither a repeated value nor one above 100 is passed on, so the count stays at 1 until 100
  // arrives.
  data.AddQuoteSerieProgress(serie, 50);
  data.AddQuoteSerieProgress(serie, 120);
  EXPECT_EQ(first.nProgress, 1);
  data.AddQuoteSerieProgress(serie, 100);
  EXPECT_EQ(first.nProgress, 2);
  EXPECT_EQ(second.nProgress, 0);
  EXPECT_EQ(data.GetLoadingProgress(late), 0);

  Requests.nRefreshed = 0;
  data.ShowAfterChange();
  // The first minute series, the series of seconds and the 18 of the guest make 20.
  EXPECT_EQ(Requests.nRefreshed, 20);  // not the days
  EXPECT_EQ(data.GetLoadingProgress(id), 0);
  // The series of this cursor never had a quote, yet the cursor is told of a change from index 0.
  EXPECT_EQ(second.arChanges, (std::vector<std::pair<int, int>>{{0, Appended}}));
}

TEST_F(Data, FollowsTheSeriesOfTheCalculation) {
  TData& data = *Asset->Data();
  TCursor cursor;
  const int32_t id = data.Registrate(TDataSerieLevel::Minute, 1, 1, &cursor);
  // Hands over one run, then compares the closes of the series and the changes told. Emptying the
  // list of changes keeps the steps apart.
  const auto expect = [&](SerieResultRec run, std::vector<double> closes,
                          std::vector<std::pair<int, int>> changes) {
    data.AddQuoteSerie(std::move(run), false);
    EXPECT_EQ(Closes(id), closes);
    EXPECT_EQ(std::exchange(cursor.arChanges, {}), changes);
  };
  expect(Run(0, {1, 2}, 1), {1, 1}, {{0, Appended}});
  // Index 1 is replaced and index 2 is new, but the cursor gets a single change that starts at
  // index 1.
  expect(Run(1, {2, 3}, 2), {1, 2, 2}, {{1, LastReplaced}});
  // The run ends the series: one quote at index 1 takes the place of two, so three closes become
  // two.
  expect(Run(1, {4}, 3), {1, 3}, {{1, CutBack}});
  expect(Run(3, {6}, 4), {1, 3}, {});  // a gap, and not all is here yet
  EXPECT_EQ(Requests.nRefreshed, 0);
  data.AddQuoteSerieProgress(Run(0, {}, 0).DataSerieID, 100);
  // Now that all is loaded, a run that does not fit leads to a refresh. Index 3 leaves a gap
  // behind two quotes and -1 lies before the start; both leave the series as it was, and together
  // they ask only once.
  expect(Run(3, {6}, 4), {1, 3}, {});
  expect(Run(-1, {6}, 4), {1, 3}, {});
  EXPECT_EQ(Requests.nRefreshed, 1);
  EXPECT_EQ(data.GetLastCotation(id)->dClose, 3);

  EXPECT_EQ(data.GetValues(99, id, false).dClose, 3);  // the last one
  int32_t index = 0;
  // Minute 4 took over index 1 in the third step, so its date is found there.
  EXPECT_TRUE(data.IndexOf(id, TQuoteIdentifier::FromDate(45'000 + 4 / 1440.0), index));
  EXPECT_EQ(index, 1);
}

TEST(Studies, ComeBackAsTheyWere) {
  const std::string path = HomeFolder() + "/charts/PETR4/studies";
  std::vector<RecStudy> studies;
  for (size_t size = 1; size < 70; ++size) {  // with and without room in the last block
    // The filling bytes run from 0 to 19 and so include 2, 3 and 16, which the file uses itself,
    // as the damaged samples below show. They have to come back unchanged.
    studies.push_back({.ID = static_cast<int32_t>(studies.size()), .ByteStream = ByteArray(size, size % 20)});
  }
  EXPECT_TRUE(WriteStudies(path, studies, true));
  // The file consists of whole blocks of 32 bytes. A missing file counts as size 1, which fails
  // the check too.
  EXPECT_EQ(platform::FileSize(path).value_or(1) % 32, 0);
  const auto read = ReadStudiesFile(path);
  ASSERT_TRUE(read);
  ASSERT_EQ(read->size(), studies.size());
  for (size_t index = 0; index < studies.size(); ++index) {
    EXPECT_EQ((*read)[index].ByteStream, studies[index].ByteStream);
  }

  std::string bytes = platform::ReadWholeFile(path);
  // Offset 64 begins the third block, so there are studies before the damage that can still be
  // read.
  bytes.replace(64, 2, "\x10\x41");  // nothing that may follow an escape
  platform::WriteWholeFile(path, bytes);
  const size_t good = ReadStudiesFile(path)->size();
  EXPECT_GT(good, 0);
  EXPECT_TRUE(platform::FileExists(path + ".corrupt"));
  EXPECT_EQ(ReadStudiesFile(path)->size(), good);  // they are in a file again
  platform::DeleteFile(path);
  EXPECT_FALSE(ReadStudiesFile(path));

  // One study in three bytes and 29 bytes of filling make a block of 32. The file at path was
  // deleted above, so the read has to turn to the .TEMP file.
  platform::WriteWholeFile(path + ".TEMP", std::string("\x02\x41\x03", 3) + std::string(29, '\x03'));
  EXPECT_EQ(ReadStudiesFile(path)->size(), 1);  // what an interrupted write left
  platform::WriteWholeFile(path, "\x02\x41");
  // A study without its end gives an empty list at first; the next read gives no list at all, just
  // as after the deletion above.
  EXPECT_EQ(ReadStudiesFile(path)->size(), 0);
  EXPECT_FALSE(ReadStudiesFile(path));
}

TEST(Studies, ThatCannotBeReadAreNotOverwritten) {
  const std::string path = HomeFolder() + "/chart";
  platform::WriteWholeFile(path, "damaged");
  // A folder that is not empty takes the .corrupt name, so the damaged file cannot be moved there.
  // Saving then has to fail and leave the file alone, while the new study lives on in memory.
  platform::CreateFolders(path + ".corrupt/in the way");
  TAssetStudies chart(path);
  EXPECT_EQ(chart.AddStudy({1}, true), 0);
  EXPECT_TRUE(chart.HasStudy(0));
  EXPECT_FALSE(chart.SaveStudies(true));
  EXPECT_EQ(platform::ReadWholeFile(path), "damaged");
}

TEST(Studies, OfWhichThereAreTooManyLoseTheirCopies) {
  const std::string path = HomeFolder() + "/chart";
  // A thousand equal studies are all kept. With one more the equal ones shrink to a single study,
  // which leaves {1} and {7}.
  std::vector<RecStudy> studies(1'000, {.ByteStream = {1}});
  WriteStudies(path, studies, true);
  EXPECT_EQ(ReadStudiesFile(path)->size(), 1'000);
  studies.push_back({.ByteStream = {7}});
  WriteStudies(path, studies, true);
  TAssetStudies chart(path);
  EXPECT_EQ(chart.Studies().size(), 2);
  EXPECT_EQ(chart.AddStudy({8}, false), 2);  // an ID of its own
  EXPECT_TRUE(chart.HasStudy(1));
}

TEST(Studies, StayUntilTheyAreRemoved) {
  const std::string path = HomeFolder() + "/chart";
  TAssetStudies studies(path);
  EXPECT_EQ(studies.AddStudy({1}, true), 0);
  EXPECT_EQ(studies.AddStudy({2}, true), 1);
  studies.Remove(1, true);
  // The removed ID 1 is not given out again.
  EXPECT_EQ(studies.AddStudy({3}, false), 2);

  TAssetStudies reader(path);
  // The flag of AddStudy decides whether the file is written at once. The study with ID 2 was
  // added with false, so a reader finds only ID 0 until SaveStudies runs.
  EXPECT_EQ(reader.Studies().size(), 1);
  EXPECT_TRUE(studies.SaveStudies(false));
  reader.RefreshStudyList();
  EXPECT_EQ(reader.Studies().size(), 2);
  EXPECT_TRUE(studies.SaveStudies(path + "copy"));
  EXPECT_EQ(TAssetStudies(path + "copy").Studies().size(), 2);
  // Removing the last study has to reach the file as well, or the reader would still find the old
  // ones.
  for (const int32_t id : {0, 2}) studies.Remove(id, true);
  reader.RefreshStudyList();
  EXPECT_EQ(reader.Studies().size(), 0);
}

}  // namespace
}  // namespace kestro::test
