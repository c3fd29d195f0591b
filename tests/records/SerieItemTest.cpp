#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "core/MessageUtilsU.h"
#include "platform/Thread.h"
#include "records/DataSerieRecords.h"

namespace kestro {
namespace {

constexpr double kMillisecond = 1 / 86'400'000.0;
constexpr int kPageItems = 4096;

// Writes fields as the files have them: little-endian, one after the other.
struct Bytes {
  std::string text;

  template <class T>
  Bytes& operator<<(T value) {
    if constexpr (std::is_floating_point_v<T>)
      return *this << std::bit_cast<uint64_t>(value);
    else
      for (size_t i = 0; i < sizeof value; ++i)
        text += static_cast<char>(static_cast<uint64_t>(value) >> (8 * i));
    return *this;
  }
};

std::string PageOf(const std::vector<TSerieItem>& items) {
  std::string page;
  for (const TSerieItem& item : items) page.append(static_cast<const char*>(item.Data()), item.Size());
  return page;
}

// These two pages are the same bytes in every build: they are what the series files hold.
// Compilers that look through these warn of reads which the check of the size prevents.
[[gnu::noinline]] TSerieItem Opaque(TSerieItem item) { return item; }
template <class Record>
[[gnu::noinline]] Record& RecordOf(TSerieItem& item) {
  return item.As<Record>();
}

TEST(SerieItem, PageOfTradesIsTheBytesOfTheFile) {
  std::vector<TSerieItem> items;
  Bytes expected;
  for (int i = 0; i < kPageItems; ++i) {
    const double date = 45'000.5 + i * kMillisecond, price = 30.01 + i, volume = price * i;
    items.emplace_back(IntraSignal{.dtDate = date,
                                   .nTradeNumber = 10u * i,
                                   .dPrice = price,
                                   .nQtd = -i,
                                   .sVol = volume,
                                   .nBuyAgent = 3,
                                   .nSellAgent = -85,
                                   .TradeType = TTradeType::RLP});
    expected << date << 10u * i << price << int64_t{-i} << volume << 3 << -85 << uint8_t{13};
  }
  EXPECT_EQ(PageOf(items), expected.text);
}

TEST(SerieItem, PageOfDayCandlesIsTheBytesOfTheFile) {
  std::vector<TSerieItem> items;
  Bytes expected;
  for (int i = 0; i < kPageItems; ++i) {
    QuoteMarkRec candle;
    candle.dtDate = 40'000 + i;
    candle.nQuoteNumber = i;
    candle.dOpen = 10.1 + i;
    candle.dMax = 10.4 + i;
    candle.dMin = 9.9 + i;
    candle.dClose = 10.2 + i;
    candle.sVolume = 1e9 / (i + 1);
    candle.nQtd = int64_t{1} << 40;
    candle.nNegocios = 0xFFFFFFFF;
    candle.sAgrVolBuy = 1;
    candle.sAgrVolSell = 2;
    candle.nAgrQtdBuy = 3;
    candle.nAgrQtdSell = 4;
    candle.nAgrNegBuy = 5;
    candle.nAgrNegSell = 6;
    candle.sAjuste = 7;
    candle.nContOpen = -8;
    candle.dMarkPrice = 9;
    items.emplace_back(candle);
    expected << 40'000.0 + i << i << 0 << 10.1 + i << 10.4 + i << 9.9 + i << 10.2 + i << 1e9 / (i + 1)
             << (int64_t{1} << 40) << 0xFFFFFFFF << 0 << 1.0 << 2.0 << int64_t{3} << int64_t{4} << 5 << 6
             << 7.0 << int64_t{-8} << 9.0;
  }
  EXPECT_EQ(PageOf(items), expected.text);
}

TEST(SerieItem, IsReadAndComparedByTheLevelOfItsSeries) {
  const TAssetIdentifier asset{"PETR4", 'B', 0};
  const TDataSerieIdentifier trades = TDataSerieIdentifier::CreateTrade(asset);
  const TDataSerieIdentifier days{asset, TDataSerieLevel::Day, 1, 1},
      volumes{asset, TDataSerieLevel::Volume, 1, 1};

  TSerieItem trade(IntraSignal{.dtDate = 45'000, .dPrice = 30.5});
  TDataSerieQuote quote{trades, trades.CloneItem(trade), true};
  EXPECT_EQ(trades.GetItemClose(quote.pQuote), 30.5);
  EXPECT_EQ(trades.GetItemTradeCount(quote.pQuote), 1);
  trade.As<IntraSignal>().dtDate += 0.3 * kMillisecond;
  EXPECT_TRUE(trades.ItemsEqual(trade, quote.pQuote));
  trade.As<IntraSignal>().nSellAgent = 1;
  EXPECT_FALSE(trades.ItemsEqual(trade, quote.pQuote));

  TSerieItem day = days.NewItem();
  const TSerieItem sameDay = day;
  EXPECT_TRUE(days.ItemsEqual(day, sameDay));
  RecordOf<QuoteMarkRec>(day).nContOpen = 1;
  EXPECT_FALSE(days.ItemsEqual(day, sameDay));
  RecordOf<QuoteMarkRec>(day).dClose = std::nan("");
  EXPECT_FALSE(days.ItemsEqual(day, day));

  TSerieItem volume = volumes.NewItem();
  for (VolumeQuoteRec::Group& group : RecordOf<VolumeQuoteRec>(volume).arGroups) group.nNegocios = 0xFFFFFFFF;
  EXPECT_EQ(volumes.GetItemTradeCount(volume), 3 * int64_t{0xFFFFFFFF});

  const TSerieItem candle = Opaque(TSerieItem(QuoteRec{}));  // has no mark price
  for (const TSerieItemView none : {TSerieItemView(), TSerieItemView(candle)}) {
    EXPECT_FALSE(days.CloneItem(none));
    EXPECT_EQ(days.GetItemClose(none), 0);
    EXPECT_FALSE(days.ItemsEqual(sameDay, none));
  }
  EXPECT_THROW(candle.As<QuoteMarkRec>(), std::length_error);
}

// The way of a quote: decoded on one thread, kept and copied on another. Trades lie in their record, candles
// beside it.
TEST(SerieItem, TravelsBetweenThreads) {
  constexpr int kQuotes = 5'000;
  const TAssetIdentifier asset{"PETR4", 'B', 0};
  const TDataSerieIdentifier trades = TDataSerieIdentifier::CreateTrade(asset);
  const TDataSerieIdentifier days{asset, TDataSerieLevel::Day, 1, 1};

  std::vector<TDataSerieQuote> kept;
  std::unique_ptr<TMessageQueueHandler<TDataSerieQuote>> queue;
  platform::Thread receiver("Receiver", [&] {
    platform::Message message;
    while (kept.size() < kQuotes && platform::ReadMessage(message)) {
      queue->Drain(200, 0, "Receiver : ", [&](TDataSerieQuote quote) { kept.push_back(quote); });
    }
  });
  queue = std::make_unique<TMessageQueueHandler<TDataSerieQuote>>(receiver.Id(), 3000);
  receiver.Start();
  for (int i = 0; i < kQuotes; ++i) {
    QuoteMarkRec day;
    day.dClose = i;
    queue->Send(i % 2 ? TDataSerieQuote{days, TSerieItem(day)}
                      : TDataSerieQuote{trades, TSerieItem(IntraSignal{.dPrice = 1.0 * i})});
  }
  receiver.Join();

  ASSERT_EQ(kept.size(), kQuotes);
  for (int i = 0; i < kQuotes; ++i) {
    ASSERT_EQ(kept[i].DataSerieID.GetItemClose(kept[i].pQuote), i);
  }
}

TEST(SerieItem, ShowsItselfInLogs) {
  const TDateTime time = 45'000 + 10.0 / 24 + 50 * kMillisecond;
  const IntraSignal trade{.dtDate = time,
                          .nTradeNumber = 0xFFFFFFFF,
                          .dPrice = 30.5,
                          .nQtd = 100,
                          .sVol = 3050,
                          .nBuyAgent = 3,
                          .nSellAgent = 85,
                          .TradeType = TTradeType::CrossTrade};
  EXPECT_EQ(trade.ToString(),
            " dtDate=15/03/2023 10:00:00 nTradeNumber=4294967295 dPrice=30,5 nQtd=100 sVol=3050 nBuyAgent=3"
            " nSellAgent=85 TradeType=Cross Trade");
  EXPECT_EQ(trade.ToStringShort(), "[Trade: (15/03/2023 10:00:00.50 | 4294967295 | 30,5 | 100 | 3050)]");
}

}  // namespace
}  // namespace kestro
