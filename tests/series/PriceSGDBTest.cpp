/*
 * Exercises TCustomPriceSGDB, a cursor that shows a window of an asset's candle series. The
 * fixture hands runs of made-up candles to the asset's data object, and the tests then look at
 * where the cursor's window, extremes and values end up. Fakes take the places of the global data
 * manager and data loader, so requests for older items are only recorded and new items come only
 * when a test adds them. A watcher gathers the cursor's notices as one text, which checks their
 * order too.
 */
#include <gtest/gtest.h>

#include <functional>

#include "KestroDLL.h"
#include "assets/AdjustManagerU.h"
#include "assets/AssetScene.h"
#include "pages/DataSerieFolderU.h"
#include "platform/Files.h"
#include "reference/ExchangeNamesU.h"
#include "series/CustomPriceSGDBU.h"
#include "support/IdleCalculation.h"
#include "support/IdleDataLoader.h"
#include "support/Support.h"
#include "support/UnreadableFile.h"

namespace kestro::test {
namespace {

// Takes the place of the global data manager for as long as it lives. A request brings no data; it
// only leaves a trace in Ends.
class TRequests final : public TIdleDataManager {
 public:
  TRequests() { g_DataManager = this; }
  ~TRequests() { g_DataManager = nullptr; }
  void RequestDataSerie(const TDataSerieIdentifier&, const TQuoteIdentifier&,
                        const TQuoteIdentifier& a_qidEnd, uint32_t, TFrequencySerieUpdate) override {
    // The end of a request for older items is the oldest item already held, so this date tells
    // what the cursor had when it asked.
    Ends.push_back(a_qidEnd.dtDate);
  }

  std::vector<TDateTime> Ends;
};

class TAssets final : public TIdleDataLoader {
 public:
  TAssets() { g_DataLoader = this; }
  ~TAssets() { g_DataLoader = nullptr; }
  TAsset* GetAsset(const TAssetIdentifier& id, std::string_view, TGetAssetOptions) override {
    // Any other ticker gives null, and so does DOL until a test sets pDollar, which is not owned
    // here.
    return id.strTicker == "DOL" ? pDollar : nullptr;
  }
  TAsset* pDollar = nullptr;
};

// Notes what a cursor tells.
struct TWatcher final : ISGDBNotifiable {
  // The flag separates moves of the window from changes that came with data, and the tests tell
  // the two apart by these words.
  void OnDataChange(TCustomSGDB&, double, double, bool a_bUserChange) override {
    Add(a_bUserChange ? "user" : "data");
  }
  void OnRangeChange(TCustomSGDB&, int32_t a_nRange, RangeChangeType) override {
    Add("range " + std::to_string(a_nRange));
  }
  void OnNewData(TCustomSGDB&, int32_t nStart, TUpdateType) override { Add("new " + std::to_string(nStart)); }
  void BeforePaperChange(TCustomSGDB&) override { Add("before"); }
  void AfterPaperChange(TCustomSGDB&) override { Add("after"); }
  void OnLoadingProgress(TCustomSGDB& Sender) override {
    Add(std::to_string(Sender.LoadingProgress()) + "%");
  }
  void OnDataConsistent(TCustomSGDB&, bool) override { Add("consistent"); }

  void Add(const std::string& notice) { Notices += (Notices.empty() ? "" : ", ") + notice; }
  // Empties the text as it returns it, so each check sees only the notices since the one before.
  std::string Take() { return std::exchange(Notices, {}); }
  std::string Notices;
};

class PriceSGDB : public testing::Test {
 protected:
  PriceSGDB() {
    // The members are built before this body runs, so both fakes are already registered when the
    // asset is made.
    g_bAllowAssetData = true;
    Petr = Make("PETR4");
  }
  ~PriceSGDB() override { g_bAllowAssetData = false; }

  std::unique_ptr<TAsset> Make(const std::string& ticker, uint8_t exchange = 'B') const {
    std::unique_ptr<TAsset> asset = Scene.Make(ticker, exchange);
    asset->SetData(std::make_unique<TData>(*asset, HomeFolder() + "/"));
    return asset;
  }
  // Days with a price of 10 each, from the position on.
  static void Add(TAsset& asset, int32_t start, int day, int count, double price = 10,
                  TDataSerieLevel level = TDataSerieLevel::Day) {
    SerieResultRec run;
    // Weeks get factor 2, since factor 1 is not valid for them. The cursor must carry the same
    // identifier to receive the run.
    run.DataSerieID = {asset.GetAssetID(), level, 1, level == TDataSerieLevel::Week ? 2 : 1};
    // A run replaces everything from this position on, including items beyond its own end: one
    // item added at 50 to a series of 131 leaves 51.
    run.nStartQuote = start;
    for (int index = 0; index < count; ++index) {
      QuoteMarkRec item;
      item.dtDate = 45'000.0 + day + index;
      item.dOpen = item.dMax = item.dMin = item.dClose = price;
      // Five pieces at price 10 make a volume of 50; later expectations build on these figures and
      // on the 3 trades.
      item.nQtd = 5;
      item.nNegocios = 3;
      item.sVolume = 5 * price;
      run.lstQuotes.emplace_back(item);
    }
    asset.Data()->AddQuoteSerie(std::move(run), false);
  }

  TScene Scene;
  TRequests Requests;
  TAssets Assets;
  // Declared last and so destroyed first, while the scene and the fakes still exist.
  std::unique_ptr<TAsset> Petr;
};

TEST_F(PriceSGDB, KeepsItsWindowWhereItBelongs) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  // Drops whatever was asked for while the cursor was built.
  Requests.Ends.clear();
  Add(*Petr, 0, 0, 1'000);
  cursor.SetRange(100);
  EXPECT_EQ(cursor.FirstIndex(), 900);
  Add(*Petr, 1'000, 1'000, 1);
  EXPECT_EQ(cursor.FirstIndex(), 901);  // follows the end
  // A window at the end keeps its right edge when it shrinks: 1'001 - 40 = 961.
  cursor.SetRange(40);
  EXPECT_EQ(cursor.FirstIndex(), 961);
  // Away from the end the window no longer follows, so the 50 new items leave it at 500.
  cursor.SetFirstIndex(500);
  Add(*Petr, 1'001, 1'001, 50);
  EXPECT_EQ(cursor.FirstIndex(), 500);
  // The range is held between 1 and the number of items, here 1'001 + 50.
  cursor.SetRange(5'000);
  EXPECT_EQ(cursor.Range(), 1'051);
  cursor.SetRange(-5);
  EXPECT_EQ(cursor.Range(), 1);
  Requests.Ends.clear();

  cursor.SetRange(10);
  cursor.SetFirstIndex(-3);  // the user wants to see what was before
  EXPECT_EQ(Requests.Ends, (std::vector<TDateTime>{45'000}));
  // Thirty older days come in front, so the item that was at 0 is now at 30 and the window stays
  // on it.
  Add(*Petr, 0, -30, 1'081);
  EXPECT_EQ(cursor.FirstIndex(), 30);
  cursor.SetRange(1'081);  // so does who makes the window as wide as that
  EXPECT_EQ(Requests.Ends.back(), 45'000 - 30);
}

TEST_F(PriceSGDB, TellsWhyThereIsNothingBefore) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Requests.Ends.clear();
  // Expects a refusal without any request sent and returns the reason. Ends must be empty before
  // each call.
  const auto why = [&] {
    EXPECT_FALSE(cursor.RequestSerieFurther("test"));
    EXPECT_TRUE(Requests.Ends.empty());
    return cursor.LastAPIResult();
  };
  EXPECT_EQ(why(), BX_SERIE_NO_DATA);
  Add(*Petr, 0, 0, 100);
  cursor.SetMaxCandles(100);
  EXPECT_EQ(why(), BX_SERIE_MAX_COUNT);
  // The limit is capped at 100'000, which also clears the way past the count check to the next
  // reason.
  cursor.SetMaxCandles(INT32_MAX);
  EXPECT_EQ(cursor.MaxCandles(), 100'000);
  TNewTickerInfo info = Petr->Info();
  // The first daily date equals that of the oldest item held, so nothing older can exist.
  info.dtFirstDaily = 45'000;
  Petr->AddDescription(info);
  EXPECT_EQ(why(), BX_SERIE_NO_MORE_HISTORY);
  Petr->Data()->AddSerieMaxCandle(cursor.DataSerieID(), true);
  EXPECT_EQ(why(), -1);

  const TQuoteIdentifier first = cursor.GetBasicQuoteID(0), none = TQuoteIdentifier::Empty();
  // Each pair lacks a side or spans nothing. The request after the loop passes because its start
  // lies before its end.
  for (const auto& [start, end] : {std::pair{none, first}, {first, none}, {{}, {}}, {first, first}}) {
    EXPECT_FALSE(cursor.RequestSerieValues(start, end));
    EXPECT_EQ(cursor.LastAPIResult(), BX_INVALID_ARGS);
  }
  EXPECT_TRUE(cursor.RequestSerieValues(TQuoteIdentifier::FromDate(44'000), first));

  cursor.SetLevelOffset(TDataSerieLevel::BookMap, 4, 1);
  SerieResultRec map;
  map.DataSerieID = cursor.DataSerieID();
  BMCotacao candle;
  candle.dtDate = 45'000.5;
  map.lstQuotes.emplace_back(candle);
  Petr->Data()->AddQuoteSerie(std::move(map), false);
  // Asserted rather than expected, because the next line dereferences it.
  ASSERT_TRUE(cursor.BookMapCote());
  EXPECT_EQ(cursor.BookMapCote()->dtDate, candle.dtDate);
  // Changing the level may itself send a request, which would fail the emptiness check in why.
  Requests.Ends.clear();
  // One book map candle already counts as the maximum, although MaxCandles was raised to 100'000.
  EXPECT_EQ(why(), BX_SERIE_MAX_COUNT);
  cursor.SetLevelOffset(TDataSerieLevel::PriceAction, 1, 1);
  Requests.Ends.clear();
  EXPECT_EQ(why(), BX_SERIE_NO_MORE_HISTORY);
}

TEST_F(PriceSGDB, StaysWhereTheUserLooksWhenOlderItemsCome) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Add(*Petr, 0, 0, 1'000);
  cursor.SetRange(100);
  cursor.SetFirstIndex(500);
  // The twenty older days push the item at 500 to 520, and the window goes with it.
  Add(*Petr, 0, -20, 1'020);
  EXPECT_EQ(cursor.FirstIndex(), 520);
}

TEST_F(PriceSGDB, ShowsAsMuchAsWasAskedForOnceItIsThere) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  const TDataSerieIdentifier days = cursor.DataSerieID();
  EXPECT_TRUE(cursor.Loading());
  EXPECT_FALSE(cursor.NextAll() || cursor.Next() || cursor.Prior());
  // The 100 asked for is remembered while fewer items exist: the range is 3 at first and 100 once
  // 503 are there, starting at 503 - 100 = 403.
  cursor.SetRange(100);
  Add(*Petr, 0, 0, 3);  // live items come before the history
  EXPECT_EQ(cursor.Range(), 3);
  Add(*Petr, 0, -500, 503);
  EXPECT_EQ(cursor.Range(), 100);
  EXPECT_EQ(cursor.FirstIndex(), 403);
  EXPECT_EQ(cursor.ActualIndex(), 403);
  Petr->Data()->AddQuoteSerieProgress(days, 100);
  EXPECT_FALSE(cursor.Loading());

  // Another period while older items are on their way.
  cursor.SetFirstIndex(0);
  // Going to the first item asks for older ones, so the cursor is loading again.
  EXPECT_TRUE(cursor.Loading());
  cursor.SetLevelOffset(TDataSerieLevel::Minute, 1'000, 1);
  // An offset of 1'000 minutes is brought down to 720, as the cursor normalizes what it is given.
  EXPECT_EQ(cursor.DataSerieID().Offset, 720);
  EXPECT_EQ(cursor.Size(), 0);
  // With no items, an index out of range gives an empty identifier and empty values instead of
  // failing.
  EXPECT_FALSE(cursor.GetBasicQuoteID(7).dtDate > 0 || cursor.Values().dClose > 0);
  Add(*Petr, 0, -600, 1'103);  // for nobody
  // Factor 3 is not valid for days and becomes 1, which leads back to the series filled meanwhile.
  // The window opens at its end, 1'103 - 100 = 1'003.
  cursor.SetLevelOffset(TDataSerieLevel::Day, 1, 3);
  EXPECT_EQ(cursor.DataSerieID(), days);
  EXPECT_EQ(cursor.Range(), 100);
  EXPECT_EQ(cursor.FirstIndex(), 1'003);
}

// The replay of another day has another length.
TEST_F(PriceSGDB, OfAReplayShowsTheEndOnceItIsLoaded) {
  for (const uint8_t exchange : {'B', 'r'}) {
    SCOPED_TRACE(exchange);
    const std::unique_ptr<TAsset> asset = Make("VALE3", exchange);
    TCustomPriceSGDB cursor(*asset, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
    Add(*asset, 0, 0, 50);
    cursor.SetRange(100);
    // The longer run begins on the same day, and the range stays at 50 until loading is reported
    // as finished.
    Add(*asset, 0, 0, 500);
    EXPECT_EQ(cursor.Range(), 50);
    asset->Data()->AddQuoteSerieProgress(cursor.DataSerieID(), 100);
    // Only exchange 'r' then widens to the 100 asked for; the other keeps 50. Both end at the last
    // item, so they start at 400 and 450.
    EXPECT_EQ(cursor.Range(), exchange == 'r' ? 100 : 50);
    EXPECT_EQ(cursor.ActualIndex(), 500 - cursor.Range());
  }
}

TEST_F(PriceSGDB, GoesOnWhileOlderItemsAreOnTheirWay) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Add(*Petr, 0, 0, 100);
  cursor.SetRange(20);
  // Asks for older items while the window is still at the end, which it goes on following until
  // they arrive.
  EXPECT_TRUE(cursor.RequestSerieFurther("test"));
  Add(*Petr, 100, 100, 1);
  EXPECT_EQ(cursor.FirstIndex(), 81);
  Add(*Petr, 0, -30, 131);
  EXPECT_EQ(cursor.FirstIndex(), 30);  // what was the first one

  cursor.MoveBy(-1'000);
  EXPECT_EQ(cursor.FirstIndex(), 0);
  // A request now would end at 45'000 - 30, so the old date shows that MoveBy sent none.
  EXPECT_EQ(Requests.Ends.back(), 45'000);  // no more are asked for
  // The largest step must not overflow; it stops at 131 - 20 = 111.
  cursor.MoveBy(INT32_MAX);
  EXPECT_EQ(cursor.FirstIndex(), 111);
  Add(*Petr, 50, 20, 1);  // the others were wrong
  // Only 51 items are left, so the window of 20 is pulled back to 31.
  EXPECT_EQ(cursor.FirstIndex(), 31);
  EXPECT_EQ(cursor.UserLast().dtDate, kNoQuoteDate);
}

TEST_F(PriceSGDB, RemembersWhereTheUserHasPutItsWindow) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Add(*Petr, 0, 0, 100);
  cursor.SetRange(10);
  EXPECT_EQ(cursor.UserFirst(), cursor.GetBasicQuoteID(90));
  cursor.SetFirstIndex(50);
  cursor.MoveBy(5);
  // MoveBy shifts the window but not the remembered place, which only SetFirstIndex has changed
  // here.
  EXPECT_EQ(cursor.UserFirst(), cursor.GetBasicQuoteID(50));
  // The remembered end is the item just after the window, 50 + 10 = 60.
  EXPECT_EQ(cursor.UserLast(), cursor.GetBasicQuoteID(60));
  cursor.SetFirstIndex(89);
  // Here that would be 99, the last item of all, and the end is left empty instead.
  EXPECT_EQ(cursor.UserLast(), TQuoteIdentifier::Empty());  // one more item follows
}

// Its extremes are those of what is left, and who watches it is told.
TEST_F(PriceSGDB, GoesOnWithoutItemsThatCannotBeRead) {
  const TDataSerieIdentifier days{Petr->GetAssetID(), TDataSerieLevel::Day, 1, 1};
  const std::string folder = HomeFolder() + "/pages/";
  platform::CreateFolders(folder);
  SerieResultRec result;
  result.DataSerieID = days;
  result.Serie = std::make_shared<TPageDataSerie>(days, folder);
  QuoteMarkRec item;
  item.dtDate = 45'000;
  item.dMax = 10;
  result.Serie->Add(&item);
  result.Serie->SaveToFile();
  // With the items out of memory they have to be read from the file, which is made unreadable
  // next.
  result.Serie->ReleaseMemory(true);
  const UnreadableFile file(folder + BuildDataSerieFileName(days, item.dtDate));
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  cursor.SetRange(10);
  TWatcher watcher;
  cursor.AddNotifiable(&watcher);
  Petr->Data()->AddQuoteSerie(std::move(result), false);
  EXPECT_EQ(watcher.Take(), "new 0, range 1, user, 100%");
  // The saved item had a maximum of 10; as it cannot be read, it does not count.
  EXPECT_EQ(cursor.MaxPrice(), 0);
}

TEST_F(PriceSGDB, FindsTheExtremesOfAWideWindow) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Add(*Petr, 0, 0, 6'000);
  // No range has been set yet, so there is no extreme to point at.
  EXPECT_EQ(cursor.MaxPriceIndex(), -1);
  // The window covers 12 to 5'011, so 11 and 5'012 lie just outside its edges and 15 inside.
  for (const int day : {11, 15, 5'012}) {  // only one of them is looked at
    SCOPED_TRACE(day);
    Add(*Petr, 0, 0, day);
    Add(*Petr, day, day, 1, 20);
    // Fills up to 6'000 items again, as the run before cut the series off after the high one.
    Add(*Petr, day + 1, day + 1, 5'999 - day);
    cursor.SetRange(5'000);
    cursor.SetFirstIndex(12);
    EXPECT_EQ(cursor.MaxPrice(), day == 15 ? 20 : 10);
    // Among equal prices the first index wins, which is 12, the start of the window.
    EXPECT_EQ(cursor.MaxPriceIndex(), day == 15 ? 15 : 12);
    EXPECT_EQ(cursor.MinPriceIndex(), 12);
    EXPECT_EQ(cursor.MaxVolume(), day == 15 ? 100 : 50);
  }
}

TEST_F(PriceSGDB, TellsThoseWhoWatchIt) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Add(*Petr, 0, 0, 50);
  cursor.SetRange(10);
  TWatcher watcher;
  cursor.AddNotifiable(&watcher);
  const auto expect = [&](const std::string& notices, const std::function<void()>& call) {
    // The watcher joins only after the setup, and Take clears it after each call, so the text
    // holds the notices of this call alone.
    call();
    EXPECT_EQ(watcher.Take(), notices);
  };
  const TDataSerieIdentifier days = cursor.DataSerieID();
  expect("new 50, data", [&] { Add(*Petr, 50, 50, 1); });
  // The 50 handed in is told as 60%, so the notice does not carry the raw figure.
  expect("60%", [&] { Petr->Data()->AddQuoteSerieProgress(days, 50); });
  expect("consistent", [&] { Petr->Data()->AddSerieConsistent(days, true); });
  // Repeating a state already known tells nobody anything, just like setting the same first index
  // below.
  expect("", [&] { Petr->Data()->AddSerieConsistent(days, true); });
  expect("user", [&] { cursor.SetFirstIndex(20); });
  expect("", [&] { cursor.SetFirstIndex(20); });
  // A refresh is told as if all items were new, yet the window stays at 20.
  expect("new 0, range 10, user", [&] { Petr->Data()->RefreshAll(); });
  EXPECT_EQ(cursor.FirstIndex(), 20);
  expect("range 20, user", [&] { cursor.SetRange(20); });
  expect("new 0, range 0, user", [&] { cursor.SetLevelOffset(TDataSerieLevel::Second, 1, 1); });
}

TEST_F(PriceSGDB, NamesTheExchangeOfACoinsBook) {
  ExchangeInfoRec info;
  info.nExchange = 'Q';
  info.bIsRerize = true;
  // The exchange is registered before the asset and its cursor are made, so that the name can be
  // looked up.
  Scene.Exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(info));
  const std::unique_ptr<TAsset> coin = Make("BTC", 'Q');
  TCustomPriceSGDB book(*coin, Scene.Sessions, TDataSerieLevel::BookMap, 4, 1);
  EXPECT_TRUE(book.GetName().ends_with(" - BTC|" + GetAssetExchangeName(coin->GetAssetID())))
      << book.GetName();
  EXPECT_EQ(book.GetUniqueHash(), GetPriceSerieHash(coin->GetAssetID(), book.GetName()));
}

TEST_F(PriceSGDB, AdjustsWhatWasNotBuiltFromAdjustedItems) {
  TAdjustManager adjusts;
  // The inner block ends the asset and its cursors before this pointer is cleared and the manager
  // goes away.
  g_AdjustManager = &adjusts;
  adjusts.SetAdjustData(true);
  adjusts.SetAdjustDataForSplits(true);
  {
    const std::unique_ptr<TAsset> asset = Make("VALE3");
    std::vector<TAdjustmentRec> events(1);
    events[0].dtAjuste = 45'005;
    // The factor 0.5 applies to days before 45'005: day 0 closes at 10 * 0.5 = 5 and day 9 keeps
    // its 10.
    adjusts.GetAdjustAsset(asset->GetAssetID())->AddAdjustList(events, {{0.5, 1, 0.5}});
    TCustomPriceSGDB days(*asset, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
    // Offset 5 and factor 1 are normalized to the 1 and 2 that Add uses for weeks; otherwise no
    // candle would arrive.
    TCustomPriceSGDB weeks(*asset, Scene.Sessions, TDataSerieLevel::Week, 5, 1);
    Add(*asset, 0, 0, 10);
    Add(*asset, 0, 0, 10, 10, TDataSerieLevel::Week);
    EXPECT_EQ(days.GetValues(0).dClose, 5);
    EXPECT_EQ(days.GetValues(9).dClose, 10);
    EXPECT_EQ(days.QuantidadeExtended(0), 2.5);
    // The two directions undo or apply the factor of that date: 5 / 0.5 = 10 for a price, 4 * 0.5
    // = 2 for a quantity.
    EXPECT_EQ(days.DesajustaDado(5, 45'000), 10);
    EXPECT_EQ(days.AjustaQuantidade(4, 45'000), 2);
    EXPECT_EQ(days.CloseRaw(), 10);
    EXPECT_EQ(weeks.GetValues(0).dClose, 10);
  }
  g_AdjustManager = nullptr;
}

TEST_F(PriceSGDB, ShowsPricesAgainstAnIndex) {
  const std::unique_ptr<TAsset> dollar = Make("DOL");
  // Lets the fake loader find the index asset when SetIndex names it.
  Assets.pDollar = dollar.get();
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Add(*Petr, 0, 0, 10);
  const uint64_t hash = cursor.GetUniqueHash();
  const auto show = [&](TIndexingType type, int32_t multiplier) {
    cursor.SetIndex(TAssetIndexer{dollar->GetAssetID(), type, 1, multiplier});
    cursor.GoToIndex(5);
    return cursor.Close();
  };
  EXPECT_EQ(show(TIndexingType::itDivision, 1), 10);  // no price of the index yet
  Add(*dollar, 0, 0, 10, 5);
  EXPECT_EQ(show(TIndexingType::itDivision, 1), 2);
  EXPECT_EQ(cursor.FloatDigits(), 4);
  EXPECT_EQ(cursor.AssetIndexer()->itIndexingType, TIndexingType::itDivision);
  // The index changes what is shown but not the identity of the series.
  EXPECT_EQ(cursor.GetUniqueHash(), hash);
  // The multiplier applies to the index price: 10 + 2 * 5 = 20.
  EXPECT_EQ(show(TIndexingType::itSum, 2), 20);
  EXPECT_EQ(show(TIndexingType::itSubtraction, 1), 5);
  EXPECT_EQ(cursor.CloseRaw(), 10);
  // The mean price is 50 / 5 = 10, less the index 5 gives 5, times 5 pieces is 25.
  EXPECT_EQ(cursor.Values().sVolume, 25);  // of the mean price

  TWatcher watcher;
  cursor.AddNotifiable(&watcher);
  Add(*dollar, 8, 8, 1, 4);
  EXPECT_EQ(watcher.Take(), "new 8, data");
  // The run cut the index off after day 8, so day 9 takes the last price before it: 10 - 4 = 6.
  EXPECT_EQ(cursor.GetValues(9).dClose, 6);
  cursor.SetLevelOffset(TDataSerieLevel::Week, 1, 2);
  EXPECT_EQ(watcher.Take(), "new 0, range 0, user");
  cursor.SetLevelOffset(TDataSerieLevel::Day, 1, 1);
  EXPECT_EQ(cursor.GetValues(9).dClose, 6);
  watcher.Take();
  // The loader knows no such ticker, so prices are shown without an index again.
  cursor.SetIndex(TAssetIndexer{{"NONE", 'B', 0}});
  EXPECT_EQ(watcher.Take(), "before, new 0, range 0, user, after");
  EXPECT_EQ(cursor.Close(), 10);
}

TEST_F(PriceSGDB, KeepsWhatStrategiesStore) {
  TCustomPriceSGDB cursor(*Petr, Scene.Sessions, TDataSerieLevel::Day, 1, 1);
  Add(*Petr, 0, 0, 3);
  double value = 1;
  // An unknown field number or candle is refused, and the value passed in stays untouched.
  EXPECT_FALSE(cursor.GetBasicItem(0, value, 14) || cursor.GetBasicItem(-1, value, 0));
  EXPECT_EQ(value, 1);
  EXPECT_TRUE(cursor.GetBasicItem(0, value, 1));
  EXPECT_EQ(value, 50);
  int32_t trades = 0;
  EXPECT_TRUE(cursor.GetNeg(1, trades));
  EXPECT_EQ(trades, 3);
  EXPECT_FALSE(cursor.GetNeg(-1, trades));
  Petr->GetQuote().Add(TinyBookAggregatedData{.dBuyPrice = 9.5, .nBuyQtd = 7, .bHasBuy = true});
  EXPECT_EQ(cursor.GetBestOffers().dBuyPrice, 9.5);
  // Field 7 has no value until one is stored for that candle.
  EXPECT_FALSE(cursor.GetBasicItem(0, value, 7));
  // Only three candles exist, so storing at 5 has no effect and reading it back fails below.
  cursor.SetBasicItem(5, {.dValue = 4}, 7);
  cursor.SetBasicItem(1, {.dValue = 4}, 7);
  EXPECT_TRUE(cursor.GetBasicItem(1, value, 7));
  EXPECT_EQ(value, 4);
  EXPECT_FALSE(cursor.GetBasicItem(5, value, 7));
}

}  // namespace
}  // namespace kestro::test
