#include <gtest/gtest.h>

#include <functional>
#include <thread>
#include <vector>

#include "assets/AssetQuoteU.h"
#include "assets/AssetScene.h"
#include "assets/DailyCloseU.h"
#include "reference/QuorvUtils.h"
#include "support/IdleCalculation.h"

namespace kestro::test {
namespace {

// Notes which assets may be unsubscribed.
class TCandidates final : public TIdleCalcDaemon {
 public:
  // Registers itself globally for its lifetime, so it has to outlive the quotes that report to it.
  TCandidates() { g_CalcDaemonIntf = this; }
  ~TCandidates() { g_CalcDaemonIntf = nullptr; }
  void AddToUnsubscribeCandidates(const TAssetIdentifier&, bool) override { ++nCount; }
  // Sets the count to zero instead of lowering it. A count of 1 thus means one offer since the
  // asset was last taken back.
  void RemoveFromUnsubscribeCandidates(const TAssetIdentifier&) override { nCount = 0; }

  int nCount = 0;
};

// Records each call in order. The sender can be cast because the watcher is subscribed to quotes
// only, and the side is read during the call, as it belongs to that one notification. nQuotes is
// raised before evQuote runs, so a handler sees the current call already counted.
struct TWatcher final : IAssetCotationNotifiable, IAssetStateNotifiable {
  void AssetTinyBookChange(IAssetSender& sender) override {
    arSides.push_back(static_cast<TAssetQuote&>(sender).NotifiedSide());
  }
  void AssetCotationChange(IAssetSender&) override {
    ++nQuotes;
    if (evQuote) evQuote();
  }
  void AssetTheoreticalChange(IAssetSender&) override { ++nTheoretical; }
  void AssetStateChange(IAssetSender&, TTickerState previous) override { arStates.push_back(previous); }

  std::vector<TBookSide> arSides;
  std::vector<TTickerState> arStates;
  int nQuotes = 0, nTheoretical = 0;
  std::function<void()> evQuote;
};

class AssetQuote : public testing::Test {
 protected:
  // Of the last session, so that it is news.
  static FullQuoteAssetSignal Quote(double close) {
    FullQuoteAssetSignal quote;
    quote.dtDate = GetSynchronizedNow();
    quote.qidLastSession = TQuoteIdentifier::FromDate(quote.dtDate);
    quote.curClose = close;
    return quote;
  }

  // The order matters: the asset uses the scene's exchanges and sessions, and the candidates must
  // be registered while it lives. Members are destroyed in reverse, so the asset goes before both.
  // Live refers into the asset and comes last.
  TScene Scene;
  TCandidates Candidates;
  std::unique_ptr<TAsset> Asset = Scene.Make("PETR4", 'B');
  TAssetQuote& Live = Asset->GetQuote();
};

TEST_F(AssetQuote, TellsOfWhatChanged) {
  TWatcher watcher;
  Live.AddCotationSubscriber(&watcher);
  Live.AddStateSubscriber(&watcher);

  FullQuoteAssetSignal quote = Quote(10);
  quote.AssetState = TTickerState::tsOpened;
  Live.Add(quote);
  Live.Add(quote);
  EXPECT_EQ(watcher.nQuotes, 1);
  // One changed field is enough to be news, whereas the same quote twice was told once.
  quote.nQtdBuyer = 1;
  Live.Add(quote);
  EXPECT_EQ(watcher.nQuotes, 2);
  quote.AssetState = TTickerState::tsAuctioned;
  Live.Add(quote);
  // The state stays the same, but a new time of resumption is told as a change of state too. The
  // watcher notes the previous state, which is why tsAuctioned appears although nothing follows
  // it.
  quote.dtReinicio = 45'000;
  Live.Add(quote);
  // Changes of state go to the state subscribers alone.
  EXPECT_EQ(watcher.nQuotes, 2);
  using enum TTickerState;
  EXPECT_EQ(watcher.arStates, (std::vector{tsStateNone, tsOpened, tsAuctioned}));

  // The expected sides one by one: a first buy offer gives Buy, its repetition nothing, a new buy
  // quantity with a first sell offer Both, another sell quantity Sell. The price book flag gives
  // None, and the explicit call at the end Both.
  TinyBookAggregatedData book{.dBuyPrice = 9, .nBuyQtd = 1, .bHasBuy = true};
  Live.Add(book);
  Live.Add(book);
  book = {.dBuyPrice = 9, .nBuyQtd = 2, .bHasBuy = true, .dSellPrice = 10, .nSellQtd = 1, .bHasSell = true};
  Live.Add(book);
  book.nSellQtd = 2;
  Live.Add(book);
  book.bPriceBook = true;  // says nothing new, and is told all the same
  Live.Add(book);
  using enum TBookSide;
  Live.NotifyTinyBookChange();  // told again
  EXPECT_EQ(watcher.arSides, (std::vector{Buy, Both, Sell, None, Both}));
  EXPECT_EQ(Live.BuyOfferQtd(), 2);
  EXPECT_EQ(Live.LastBuyOfferPrice(), 9);

  Live.Add(TheoreticalPrice{.sTheoreticalPrice = 9.5, .nTheoreticalQtd = 3});
  Live.Add(TheoreticalPrice{.sTheoreticalPrice = 9.5, .nTheoreticalQtd = 3});
  EXPECT_EQ(watcher.nTheoretical, 1);
  // The watcher is a local and dies before the quote does, so it has to be unsubscribed.
  Live.RemoveStateSubscriber(&watcher);
  Live.RemoveCotationSubscriber(&watcher);
}

// Whoever is the last to leave, and however, the asset can be unsubscribed at the server.
TEST_F(AssetQuote, ReleasesTheAssetWithItsLastSubscriber) {
  TWatcher leaver, thrower, stayer;
  // Leaves while the round of notifications is still running, which must not make the others miss
  // their call.
  leaver.evQuote = [&] { Live.RemoveCotationSubscriber(&leaver); };
  thrower.evQuote = [] { throw std::runtime_error("no"); };
  stayer.evQuote = [&] {
    if (stayer.nQuotes == 2) Live.RemoveCotationSubscriber(&stayer);
  };
  for (TWatcher* const watcher : {&leaver, &thrower, &stayer}) Live.AddCotationSubscriber(watcher);
  Live.Add(Quote(10));
  // The first quote loses two of the three: one removes itself, the other is dropped because it
  // threw. The stayer remains, so the asset is not offered yet.
  EXPECT_EQ(Live.CotationSubscriberCount(), 1);
  EXPECT_EQ(Candidates.nCount, 0);
  Live.Add(Quote(11));
  // With the second quote the stayer counts 2 and leaves from within its own call. That makes it
  // the last one, and the asset is offered exactly once.
  EXPECT_EQ(Live.CotationSubscriberCount(), 0);
  EXPECT_EQ(Candidates.nCount, 1);
  // Each got the first quote only.
  EXPECT_EQ(leaver.nQuotes + thrower.nQuotes, 2);

  Live.AddCotationSubscriber(&leaver);
  EXPECT_EQ(Candidates.nCount, 0);
  // Removing someone who is not subscribed must not look like the last one leaving.
  Live.RemoveCotationSubscriber(&stayer);  // is none
  EXPECT_EQ(Candidates.nCount, 0);
  Live.RemoveCotationSubscriber(&leaver);
  EXPECT_EQ(Candidates.nCount, 1);
}

TEST_F(AssetQuote, KeepsOldQuotesToItself) {
  // Tells whether a quote of the given session reaches a subscriber. The watcher is new for each
  // call, so the count starts at zero.
  const auto told = [&](TAsset& asset, TDateTime session) {
    TWatcher watcher;
    asset.GetQuote().AddCotationSubscriber(&watcher);
    FullQuoteAssetSignal quote = Quote(10);
    quote.qidLastSession = TQuoteIdentifier::FromDate(session);
    asset.GetQuote().Add(quote);
    asset.GetQuote().RemoveCotationSubscriber(&watcher);
    return watcher.nQuotes == 1;
  };
  // The previous working day is the oldest that is still told. On a Monday after a week without
  // holidays that is Friday, while a quote of Thursday stays silent.
  const TDateTime previous = IncWorkingDays('B', DatePartOf(GetSynchronizedNow()), -1);
  EXPECT_FALSE(told(*Asset, previous - 1));
  EXPECT_TRUE(told(*Asset, previous));
  EXPECT_TRUE(told(*Scene.Make("PETR4", 'r'), previous - 100));     // a replay
  EXPECT_TRUE(told(*Scene.Make("BTC/USDT", 'Q'), previous - 100));  // never closes
}

TEST_F(AssetQuote, BeginsANewDayWithItsCloses) {
  TWatcher watcher;
  Live.AddCotationSubscriber(&watcher);
  const TDateTime today = DatePartOf(GetSynchronizedNow());
  FullLastCloseAssetSignal closes;  // before any quote
  closes.dtToday = today;
  closes.dLastDayClose = 8;
  closes.dAdjustedLastDayClose = 5;
  // The day is set up at once, but without a trade there is nothing to tell.
  Live.Add(closes);
  EXPECT_EQ(watcher.nQuotes, 0);  // nothing was traded yet
  EXPECT_EQ(Live.Day().dtDate, today);

  FullQuoteAssetSignal quote = Quote(10);
  quote.dtDate = today + 0.6;
  quote.curOpen = 9;
  quote.dBandaMax = 12;
  Live.Add(quote);
  // From 8 to 10 is 2 / 8 = 25 percent, from the adjusted 5 to 10 it is 100 percent.
  EXPECT_EQ(Live.Variations().dDay, 25);
  EXPECT_EQ(Live.AdjustedVariations().dDay, 100);
  // Closes of a day that has already begun must not wipe out its trades.
  Live.Add(closes);  // the same day
  EXPECT_EQ(watcher.nQuotes, 1);
  EXPECT_EQ(Live.GetClose(), 10);

  closes.dtToday = today + 1;
  closes.dLastDayClose = closes.dAdjustedLastDayClose = 10;
  // A later date begins a new day: close, open and variation go back to zero and the subscribers
  // are told. The price band stays, since nothing newer is known of it.
  Live.Add(closes);
  EXPECT_EQ(watcher.nQuotes, 2);
  EXPECT_EQ(Live.GetClose(), 0);
  EXPECT_EQ(Live.Day().curOpen, 0);
  EXPECT_EQ(Live.Day().dBandaMax, 12);
  EXPECT_EQ(Live.Variations().dDay, 0);
  Live.RemoveCotationSubscriber(&watcher);
}

}  // namespace
}  // namespace kestro::test
