// What a host hears of the market, and with which values.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "api/BookArraysU.h"
#include "api/ConnectorCallbackManagerU.h"
#include "api/ExportFrameU.h"
#include "assets/AssetU.h"
#include "core/KestroDateUtils.h"
#include "core/Text.h"
#include "dataload/IDataLoader.h"
#include "pages/DataSerieFolderU.h"
#include "platform/Files.h"
#include "reference/ExchangeManagerU.h"
#include "reference/HolidayManagerU.h"
#include "support/IdleDataFeed.h"
#include "support/Support.h"
#include "support/UnreadableFile.h"

namespace kestro {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const TAssetIdentifier kPetr{"PETR4", 'B', 0};
// Filled by plain callback functions, which have nowhere else to write. WithHost empties it first,
// and most tests read it after WithHost has returned, when the thread that wrote it has finished.
std::vector<std::string> g_Heard;

template <class... Values>
void Hear(const Values&... values) {
  std::string line;
  const auto add = [&](const auto& value) {
    if (!line.empty()) line += ' ';
    if constexpr (std::is_convertible_v<decltype(value), std::string>) {
      line += value;
    } else {
      line += fmt::format("{}", value);
    }
  };
  (add(values), ...);
  g_Heard.push_back(line);
}

void KCALL OnTrade(TAssetIDRec asset, const char16_t* date, uint32_t number, double price, double volume,
                   int32_t quantity, int32_t buyer, int32_t seller, int32_t type, char16_t edit) {
  // The edit mark comes as a character and is turned into an int, so that it reads as 0 or 1 in
  // the line.
  Hear("trade", TextFromHost(asset.pchTicker), TextFromHost(asset.pchBolsa), asset.nFeed, TextFromHost(date),
       number, price, volume, quantity, buyer, seller, type, int{edit});
}
// The trade is read while the call lasts; nothing here keeps the pointer.
void KCALL OnTradeV2(TConnectorAssetIdentifier asset, void* trade, uint32_t flags) {
  Hear("V2", TextFromHost(asset.Ticker), double{static_cast<IntraSignal*>(trade)->dPrice}, flags);
}
void KCALL OnCotation(TAssetIDRec, const char16_t*, uint32_t number, double price) {
  Hear("cotation", number, price);
}

// Takes the place of the global data feed while it lives. Both ways of speaking to the server are
// written down alike, so a test sees a single list in the order of the calls.
struct TFeed final : test::TIdleDataFeed {
  TFeed() { g_DataFeeder = this; }
  ~TFeed() { g_DataFeeder = nullptr; }
  void RequestFromLumeran(const TServerRequest& request, TLumeranCall) override {
    asked.push_back(std::string(request.strName) + " " + request.AssetID.ToString());
  }
  void TellLumeran(const TServerRequest& request, const TLumeranCall&) override {
    asked.push_back(std::string(request.strName) + " " + request.AssetID.ToString());
  }
  std::vector<std::string> asked;
};

// Everything that deliveries need, on a thread of its own.
void WithHost(const std::function<void(TConnectorCallbackManager& callbacks, TFeed& feed)>& test) {
  test::RunOnThread([&] {
    g_Heard.clear();
    // Declared before everything is created, so it outlives all that may still speak to the feed
    // during the teardown.
    TFeed feed;
    CreateExchangeManager();
    CreateHolidayManager();
    CreateDataLoader();
    CreateConnectorCallbackManager();
    TConnectorCallbackManager& callbacks = *g_ConnectorCallback.load();
    callbacks.ExecuteCreate();
    callbacks.InitializeAfterLogin();
    test(callbacks, feed);
    // Deliveries are stopped before the loader and the managers they rely on disappear; the
    // callback manager itself is destroyed last.
    callbacks.ExecuteDestroy();
    DestroyDataLoader();
    DestroyHolidayManager();
    DestroyExchangeManager();
    DestroyConnectorCallbackManager();
  });
}

// Serves what waits for the connector thread.
void Serve() {
  platform::Message message;
  while (platform::PeekMessage(message)) platform::DispatchMessage(message);
}

// The quantity is 2^32 + 100, which does not fit 32 bits: the older callback hears the low half,
// 100, while TranslateTrade must return all of it.
TRealtimeTrade Trade(uint32_t number, double price, int second = 7) {
  return {KeepAssetID(kPetr),
          {.dtDate = MakeDateTime(2026, 12, 18, 9, 5, second, 42),
           .nTradeNumber = number,
           .dPrice = price,
           .nQtd = (int64_t{1} << 32) + 100,
           .sVol = 3850.5,
           .nBuyAgent = 8,
           .nSellAgent = 3,
           .TradeType = TTradeType::Buyer}};
}

TEST(HostMarketData, TradesComeWithTheirValuesAndTellCorrections) {
  WithHost([](TConnectorCallbackManager& callbacks, TFeed&) {
    callbacks.m_TradeCallback = OnTrade;
    callbacks.m_TradeCallbackV2 = OnTradeV2;
    callbacks.m_ChangeCotation = OnCotation;
    callbacks.Subscribe(THostSubject::Ticker, kPetr);
    IConnectorSender& sender = callbacks;
    // Numbers 5 and 6 are new, but 6 repeats the price of 5, so only 5 tells a cotation. The first
    // 4 comes after 6 and is marked as a correction with 1. The second 4 has the number of the
    // trade just before it and is marked 0, yet its new price tells no cotation either.
    sender.AddQuoteRTSafe({Trade(5, 38.5), Trade(6, 38.5), Trade(4, 38.4), Trade(4, 38.6)});
    Serve();
  });
  EXPECT_THAT(
      g_Heard,
      ElementsAre("trade PETR4 B 0 18/12/2026 09:05:07.042 5 38.5 3850.5 100 8 3 2 0", "V2 PETR4 38.5 0",
                  "cotation 5 38.5", "trade PETR4 B 0 18/12/2026 09:05:07.042 6 38.5 3850.5 100 8 3 2 0",
                  "V2 PETR4 38.5 0", "trade PETR4 B 0 18/12/2026 09:05:07.042 4 38.4 3850.5 100 8 3 2 1",
                  "V2 PETR4 38.4 1", "trade PETR4 B 0 18/12/2026 09:05:07.042 4 38.6 3850.5 100 8 3 2 0",
                  "V2 PETR4 38.6 0"))
      << "one that repeats the last one is no correction, nor is its price new";
}

TEST(HostMarketData, SubscriptionsReachTheServerOnceAndEndAtOnce) {
  WithHost([](TConnectorCallbackManager& callbacks, TFeed& feed) {
    callbacks.m_TradeCallbackV2 = OnTradeV2;
    // Subscriptions are not counted: two of them make one request, and a single Unsubscribe below
    // ends both.
    for (int i = 0; i < 2; ++i) callbacks.Subscribe(THostSubject::Ticker, kPetr);
    for (int i = 0; i < 2; ++i) callbacks.Subscribe(THostSubject::PriceBook, kPetr);
    Serve();
    EXPECT_THAT(feed.asked, ElementsAre("SubscribeDataSerie PETR4_B_0", "SubscribeMiniBook PETR4_B_0"));
    feed.asked.clear();
    IConnectorSender& sender = callbacks;
    sender.AddQuoteRTSafe({Trade(1, 1)});  // waits
    // The trade above is already in the queue, and unsubscribing must keep it from the host
    // although it is served only later.
    callbacks.Unsubscribe(THostSubject::Ticker, kPetr);
    callbacks.Unsubscribe(THostSubject::PriceBook, kPetr);
    callbacks.Unsubscribe(THostSubject::PriceBook, kPetr);  // of nothing
    Serve();
    EXPECT_THAT(feed.asked, ElementsAre("UnSubscribeDataSerie PETR4_B_0", "UnsubscribeMiniBook PETR4_B_0"));
  });
  EXPECT_THAT(g_Heard, IsEmpty());
}

TEST(HostMarketData, ACallbackMayEndWhatItIsAbout) {
  // Static because the callbacks are plain function pointers, so their lambdas cannot capture the
  // manager.
  static TConnectorCallbackManager* manager;
  WithHost([](TConnectorCallbackManager& callbacks, TFeed&) {
    manager = &callbacks;
    callbacks.m_TradeCallback = [](TAssetIDRec, const char16_t*, uint32_t number, double, double, int32_t,
                                   int32_t, int32_t, int32_t, char16_t) KCALL {
      Hear("trade", number);
      // Ends the subscription in the middle of a delivery. The V2 and cotation callbacks for this
      // same trade must then stay silent, and so must trade 2, which came in the same batch.
      manager->Unsubscribe(THostSubject::Ticker, kPetr);
    };
    callbacks.m_TradeCallbackV2 = OnTradeV2;
    callbacks.m_ChangeCotation = OnCotation;
    callbacks.m_PriceBookCallback = [](TAssetIDRec, int32_t action, int32_t, int32_t, int32_t, int32_t,
                                       double, void*, void*) KCALL {
      Hear("book", action);
      // The same for books: neither the V2 callback for this update nor the second update may
      // follow. The delete is heard as action 2.
      manager->Unsubscribe(THostSubject::PriceBook, kPetr);
    };
    callbacks.m_PriceBookCallbackV2 = [](TAssetIDRec, int32_t action, int32_t, int32_t, int64_t, int64_t,
                                         double, void*, void*) KCALL { Hear("book V2", action); };
    callbacks.Subscribe(THostSubject::Ticker, kPetr);
    callbacks.Subscribe(THostSubject::PriceBook, kPetr);
    IConnectorSender& sender = callbacks;
    sender.AddQuoteRTSafe({Trade(1, 1), Trade(2, 2)});
    for (int i = 0; i < 2; ++i) {
      auto update = std::make_unique<BookPriceDepthUpdateSignal>();
      update->AssetID = kPetr;
      update->Action = TActionType::atDelete;
      sender.AddPriceBookSafe(std::move(update));
    }
    Serve();
  });
  EXPECT_THAT(g_Heard, ElementsAre("trade 1", "book 2"));
}

TEST(HostMarketData, ExportsCheckWhatTheyAreGiven) {
  WithHost([](TConnectorCallbackManager&, TFeed& feed) {
    // The exports are called as a host would, so the session has to look ready. The state is
    // global and is put back at the end for the tests that follow.
    SetSessionState(TSessionState::Initialized);
    // Ten letters are the longest ticker that passes, eleven are refused; an exchange is a single
    // letter.
    EXPECT_EQ(SubscribeTicker(u"abcdefghij", u"b"), BX_OK);
    EXPECT_EQ(SubscribeTicker(u"abcdefghijk", u"b"), BX_INVALID_ARGS);
    EXPECT_EQ(SubscribeTicker(u"petr4", u"bm"), BX_INVALID_ARGS);
    EXPECT_EQ(UnsubscribeTicker(nullptr, u"b"), BX_INVALID_ARGS);

    const auto history = [](const char16_t* ticker, const char16_t* exchange, const char16_t* end) {
      // The start is fixed, so the end alone sets the length of the period.
      return GetHistoryTrades(ticker, exchange, u"01/06/2026", end);
    };
    // For winfut the period may last to the end of the tenth day, but not reach the eleventh;
    // petr4 may have the whole month.
    EXPECT_EQ(history(u"winfut", u"F", u"10/06/2026 23:59:59"), BX_OK);
    EXPECT_EQ(history(u"winfut", u"F", u"11/06/2026"), BX_INVALID_ARGS);
    EXPECT_EQ(history(u"petr4", u"B", u"30/06/2026"), BX_OK);
    EXPECT_EQ(history(u"petr4", u"0", u"02/06/2026"), BX_INVALID_ARGS);
    // Dates are day, month and year with slashes; the year may not come first.
    EXPECT_EQ(history(u"petr4", u"B", u"2026-06-02"), BX_INVALID_ARGS);
    // Only the two requests that were accepted reach the feed, with their tickers in capitals.
    EXPECT_THAT(feed.asked, ElementsAre("RequestQuoteSerie WINFUT_F_0", "RequestQuoteSerie PETR4_B_0"));

    TRealtimeTrade trade = Trade(5, 38.5);
    // Zeroed, which makes its Version 0, the one that is accepted; 1 is refused further down.
    TConnectorTrade record{};
    EXPECT_EQ(TranslateTrade(&trade.Trade, &record), BX_OK);
    // 18 December 2026 is a Friday, and days count from Sunday as 0.
    EXPECT_EQ(record.TradeDate.wDayOfWeek, 5);
    EXPECT_EQ(record.TradeDate.wMilliseconds, 42);
    EXPECT_EQ(record.Quantity, (int64_t{1} << 32) + 100);
    EXPECT_EQ(record.BuyAgent, 8);
    EXPECT_EQ(record.SellAgent, 3);
    record.Version = 1;
    EXPECT_EQ(TranslateTrade(&trade.Trade, &record), BX_VERSION_NOT_SUPPORTED);
    EXPECT_EQ(TranslateTrade(nullptr, &record), BX_INVALID_ARGS);
    SetSessionState(TSessionState::None);
  });
}

// A host would trade by what it takes for all there was.
TEST(HostMarketData, OnlyWholeHistoriesEnd) {
  const std::string folder = test::HomeFolder() + "/pages/";
  platform::CreateFolders(folder);
  const auto id = TDataSerieIdentifier::CreateTrade(kPetr);
  // Two trades on consecutive days, so that they are saved in separate files and one can be made
  // unreadable without the other.
  const IntraSignal trades[] = {{.dtDate = 45'000.5, .dPrice = 10}, {.dtDate = 45'001.5, .dPrice = 11}};
  WithHost([&](TConnectorCallbackManager& callbacks, TFeed&) {
    callbacks.m_HistoryTradeCallbackV2 = OnTradeV2;
    callbacks.m_SerieProgressCallback = [](TAssetIDRec, int32_t progress) KCALL { Hear(progress); };
    const auto serie = std::make_shared<TPageDataSerie>(id, folder);
    for (const IntraSignal& trade : trades) serie->Add(&trade);
    serie->SaveToFile();
    const auto tell = [&] {
      // Drops what is in memory, so that delivering has to read the files again. Otherwise the
      // unreadable one would go unnoticed.
      serie->ReleaseMemory(true);
      static_cast<IConnectorSender&>(callbacks).AddQuoteHistorySafe({{.DataSerieID = id}, serie});
      Serve();
      // Takes the lines and leaves the list empty, so that each call to tell is judged by itself.
      return std::exchange(g_Heard, {});
    };
    {
      // Unreadable until the end of this block. The first day still arrives, but neither the flag
      // 2 of a last trade nor the progress of 100 may follow.
      const test::UnreadableFile last(folder + BuildDataSerieFileName(id, trades[1].dtDate));
      EXPECT_THAT(tell(), ElementsAre("V2 PETR4 10 0"));
    }
    EXPECT_THAT(tell(), ElementsAre("V2 PETR4 10 0", "V2 PETR4 11 2", "100"));
  });
}

TEST(HostMarketData, AdjustmentsTellWhatTheyDo) {
  WithHost([](TConnectorCallbackManager& callbacks, TFeed&) {
    callbacks.m_AdjustHistoryCallbackV2 =
        [](TAssetIDRec, double value, const char16_t* type, const char16_t*, const char16_t* date,
           const char16_t*, const char16_t*, uint32_t flags, double multiplier)
            KCALL { Hear("adjust", value, TextFromHost(type), TextFromHost(date), flags, multiplier); };
    callbacks.Subscribe(THostSubject::Adjusts, kPetr);
    TAdjustmentRec adjust{.AssetID = kPetr, .atTipo = AdjustType::ajtDividendo, .dValue = 0.5};
    adjust.dtAjuste = MakeDateTime(2026, 1, 2);
    AdjustMessageResultRec adjusts{.AssetID = kPetr};
    // The first adjustment has flags 3 and the second 2: affecting the price adds 1, and both keep
    // the 2. No multiplier is set, which the host hears as -9999.
    for (const auto& [affectsPrice, isSum] : {std::pair(true, true), std::pair(false, true)}) {
      adjust.bAfetaPreco = affectsPrice;
      adjust.bSoma = isSum;
      adjusts.lstAdjusts.push_back(adjust);
    }
    static_cast<IConnectorSender&>(callbacks).AddAdjustments(std::move(adjusts));
    Serve();
  });
  EXPECT_THAT(g_Heard, ElementsAre("adjust 0.5 Dividendo 02/01/2026 00:00:00.000 3 -9999",
                                   "adjust 0.5 Dividendo 02/01/2026 00:00:00.000 2 -9999"));
}

TEST(HostMarketData, DateTextsHaveTheirMilliseconds) {
  // One buffer serves all the dates, so each text is copied out before the next call to Of.
  THostDateText text;
  const auto of = [&](TDateTime date) { return TextFromHost(text.Of(date)); };
  EXPECT_EQ(of(MakeDateTime(2026, 12, 18, 9, 5, 7, 42)), "18/12/2026 09:05:07.042");
  // The last millisecond must not be rounded up into the next second.
  EXPECT_EQ(of(MakeDateTime(2026, 12, 18, 9, 5, 7, 999)), "18/12/2026 09:05:07.999");
  // Dates this early are negative as a TDateTime, and the time of day must still come out right.
  EXPECT_EQ(of(MakeDateTime(1850, 12, 18, 9, 5, 7, 42)), "18/12/1850 09:05:07.042");
  // What is no date at all becomes the first day of 1990 rather than an error.
  EXPECT_EQ(of(std::numeric_limits<double>::infinity()), "01/01/1990 00:00:00.000");
}

std::vector<std::pair<int32_t, uint32_t>> g_Arrays;  // count and flags; -1: none

// An array starts with its count and its size in bytes, four bytes each; the entries follow, and
// the flags are the last four bytes. Ten offers of 49 bytes thus take 12 + 490 = 502. The fields
// are copied out because odd entry sizes leave the flags unaligned.
template <class Callback>
void HearArray(void* array, size_t entry, Callback free) {
  if (!array) return void(g_Arrays.emplace_back(-1, 0));
  int32_t count = 0, size = 0;
  uint32_t flags = 0;
  std::memcpy(&count, array, 4);
  std::memcpy(&size, static_cast<char*>(array) + 4, 4);
  EXPECT_EQ(static_cast<size_t>(size), 12 + static_cast<size_t>(count) * entry);
  std::memcpy(&flags, static_cast<char*>(array) + size - 4, 4);
  g_Arrays.emplace_back(count, flags);
  // The host owns the array and gives it back with the size that it read from it.
  free(array, size);
}

void KCALL OnOfferBook(TAssetIDRec, int32_t action, int32_t, int32_t, int32_t, int32_t, int64_t, double,
                       char16_t, char16_t, char16_t, char16_t, char16_t, const char16_t* date, void* sell,
                       void* buy) {
  EXPECT_EQ(action, 4);
  EXPECT_EQ(TextFromHost(date), "01/01/1990 00:00:00.000");
  // An offer takes 49 bytes: 8 for the price, 4 for the quantity, 4 for the agent, 8 for the id, 2
  // for the length of the date and 23 for its text. Sells are heard before buys, which sets the
  // order in g_Arrays.
  HearArray(sell, 49, FreePointer);
  HearArray(buy, 49, FreePointer);
}

TEST(HostMarketData, LongBooksComeInPieces) {
  WithHost([](TConnectorCallbackManager& callbacks, TFeed&) {
    callbacks.m_OfferBookCallback = OnOfferBook;
    callbacks.Subscribe(THostSubject::OfferBook, kPetr);
    // A piece holds up to 610 offers, and flag 1 marks the last one of a side. 1300 buys come as
    // 610, 610 and 80, with no sell array after the first call. In the second book the 610 buys
    // fill one piece that is already marked as last, and the call with the remaining 90 sells
    // still brings an empty buy array. A book with nothing in it passes two nulls.
    for (const auto& [buys, sells] : {std::pair(1300, 10), std::pair(610, 700), std::pair(0, 0)}) {
      auto book = std::make_unique<BookOfferUpdateSignal>();
      book->AssetID = kPetr;
      book->Action = TActionType::atFullBook;
      book->lstBuy.resize(static_cast<size_t>(buys));
      book->lstSell.resize(static_cast<size_t>(sells));
      static_cast<IConnectorSender&>(callbacks).AddOfferBookSafe(std::move(book));
    }
    Serve();
  });
  using TArray = std::pair<int32_t, uint32_t>;
  const TArray none{-1, 0};
  EXPECT_THAT(g_Arrays, ElementsAre(TArray{10, 1}, TArray{610, 0}, none, TArray{610, 0}, none, TArray{80, 1},
                                    TArray{610, 0}, TArray{610, 1}, TArray{90, 1}, TArray{0, 1}, none, none));
}

TEST(HostMarketData, BookArraysHaveTheirBytes) {
  // Price 2 is seven zero bytes and 0x40. The quantity has both halves set, so it shows whether 64
  // or 32 bits are written.
  const BookOffer offer{.dtOffer = MakeDateTime(2026, 12, 18, 9, 5, 7, 42),
                        .dPrice = 2,
                        .nQtd = 0x1'0000'0002,
                        .nAgent = 3,
                        .nOfferID = 4};
  const TBookArray wide = MakeOfferArray({&offer, 1}, true, TBookArrayVersion::V2);
  // The size 0x41 is 65: 8 for the head, 53 for the wide offer and 4 for the flags. Lengths are
  // given because the literals contain zero bytes, at which a string would otherwise end.
  const std::string expected =
      std::string("\1\0\0\0\x41\0\0\0\0\0\0\0\0\0\0\x40\2\0\0\0\1\0\0\0\3\0\0\0\4\0\0\0\0\0\0\0\x17\0", 38) +
      "18/12/2026 09:05:07.042" + std::string("\1\0\0\0", 4);
  EXPECT_EQ(std::string(static_cast<const char*>(wide.get()), 65), expected);

  const BookPriceGroup level{.dPrice = 2, .nQtd = 0x1'0000'0002, .nCount = 3};
  // V1 keeps only the low half of the quantity, 2. The size is 0x18 = 24, the head and one level
  // of 16 bytes, so price arrays carry no flags at the end.
  const TBookArray narrow = MakePriceArray({&level, 1}, TBookArrayVersion::V1);
  EXPECT_EQ(std::string(static_cast<const char*>(narrow.get()), 24),
            std::string("\1\0\0\0\x18\0\0\0\0\0\0\0\0\0\0\x40\2\0\0\0\3\0\0\0", 24));
}

// A callback that is slow, and one that unsubscribes, while trades pour in.
TEST(HostMarketData, ASlowHostLosesNothing) {
  static std::atomic<int> heard{0};
  WithHost([](TConnectorCallbackManager& callbacks, TFeed&) {
    callbacks.m_TradeCallbackV2 = [](TConnectorAssetIdentifier, void*, uint32_t) KCALL {
      // Only the first call is slow: for 50 milliseconds nothing is taken from the queue while the
      // producer goes on filling it.
      if (heard++ == 0) std::this_thread::sleep_for(std::chrono::milliseconds(50));
    };
    callbacks.Subscribe(THostSubject::Ticker, kPetr);
    std::thread producer([&] {
      // Each round sends two trades, 2,000 in all, and the numbers keep rising so that none looks
      // like a correction.
      for (uint32_t i = 0; i < 1'000; ++i)
        static_cast<IConnectorSender&>(callbacks).AddQuoteRTSafe({Trade(2 * i, 1), Trade(2 * i + 1, 1)});
    });
    // Serve is not called here, so the wait itself has to let the messages of this thread through.
    EXPECT_TRUE(test::WaitFor([] { return heard == 2'000; }));
    // The producer uses the manager, which WithHost destroys as soon as this function returns.
    producer.join();
  });
}

}  // namespace
}  // namespace kestro
