/*
 * Drives an asset object directly, with neither a session nor a server, through its interfaces for
 * price depth, best offers, theoretical price and quote. Updates go straight into the book or the
 * quote, a listening client reads the new values back from inside its callbacks, and the test
 * compares those copies. It also checks the codes for wrong positions, sides and versions, and
 * that a removed client leaves no subscription behind.
 */
#include <gtest/gtest.h>

#include <array>
#include <memory>

#include "api/KestroAPIAssetU.h"
#include "api/KestroAPIBookU.h"
#include "assets/Books.h"
#include "reference/Calendar.h"

namespace kestro {
namespace {

struct TClient final : IPriceDepthNotifiable,
                       IBidAskNotifiable,
                       ITheoricalPriceNotifiable,
                       IStatusNotifiable {
  // Asks the sender from inside the callback, so nLevels becomes 3 only if the book already holds
  // the new levels when it notifies.
  void PriceDepthChange(IPriceDepth& sender, TBookSide, int32_t, TBookChangeKind, double) override {
    EXPECT_EQ(sender.APIGetEntryCount(TBookSide::Buy, nLevels), BX_OK);
  }
  void BidAskChange(IAsset& sender, TBookSide) override { sender.APIGetBidAsk(Best); }
  void TheoricalPriceChange(IAsset& sender) override { sender.APIGetTheoricalPrice(Theoretical); }
  void StatusChange(IAsset& sender, TTickerState) override { sender.APIGetStatus(State); }
  int32_t nLevels = 0;
  TBidAsk Best;
  TTheoreticalRec Theoretical;
  TTickerState State{};
};

// Nothing in the library makes these; other editions do.
TEST(APIAsset, GivesClientsCopiesOfWhatItKnows) {
  const test::TBookSurroundings surroundings;
  const TExchangeManager exchanges;
  const test::TAfterDateManager sessions(exchanges, nullptr);
  TKestroAPIAsset asset({"PETR4", 'B', 0}, exchanges, sessions);
  TClient client;

  auto& book = dynamic_cast<IPriceDepth&>(asset.PriceBook());
  EXPECT_EQ(book.APIAddNotifiable(&client), BX_OK);
  std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>> updates;
  updates.push_back(std::make_unique<BookPriceDepthUpdateSignal>(BookPriceDepthUpdateSignal{
      .Action = TActionType::atFullBook, .lstBuy = {{9.98, 1, 1}, {9.99, 2, 1}, {10, 3, 1}}}));
  asset.AddPriceUpdateList(updates);
  EXPECT_EQ(client.nLevels, 3);

  std::array<TPriceDepthEntry, 3> entries;
  // Position 0 is the best buy, which the full book lists last: 10, 9.99, 9.98. From position 1
  // two entries are left, so INT32_MAX is cut to 2.
  EXPECT_EQ(book.APIGetEntries(TBookSide::Buy, 1, 0, INT32_MAX, entries.data()), 2);
  EXPECT_EQ(entries[0].Price, 9.99);
  EXPECT_EQ(entries[1].Quantity, 1);
  // With three levels the last position is 2, so 3 is out of range, as is 0 on the empty sell
  // side.
  EXPECT_EQ(book.APIGetEntries(TBookSide::Buy, 3, 0, 1, entries.data()), BX_OUT_OF_RANGE);
  EXPECT_EQ(book.APIGetEntries(TBookSide::Sell, 0, 0, 1, entries.data()), BX_OUT_OF_RANGE);
  EXPECT_EQ(book.APIGetEntryCount(TBookSide::None, client.nLevels), BX_OUT_OF_RANGE);
  // The entries are filled one by one: the first changes from 9.99 to 10 before the version of the
  // second is refused.
  entries[1].Version = 1;
  EXPECT_EQ(book.APIGetEntries(TBookSide::Buy, 0, 0, 3, entries.data()), BX_VERSION_NOT_SUPPORTED);
  EXPECT_EQ(entries[0].Price, 10);
  EXPECT_EQ(book.APIRemoveNotifiable(&client), BX_OK);
  EXPECT_EQ(asset.PriceBook().GetSubscriberCount(), 0);

  EXPECT_EQ(asset.APIAddNotifiable(&client), BX_OK);
  asset.GetQuote().Add(TinyBookAggregatedData{.dBuyPrice = 9.5, .nBuyQtd = 7, .bHasBuy = true});
  EXPECT_EQ(client.Best.BuyOfferPrice, 9.5);
  EXPECT_EQ(client.Best.BuyOfferQuantity, 7);
  asset.GetQuote().Add(TheoreticalPrice{.sTheoreticalPrice = 9.7, .nTheoreticalQtd = 5});
  EXPECT_EQ(client.Theoretical.Price, 9.7);
  TLastQuote quote{.Version = 1};
  EXPECT_EQ(asset.APIGetQuote(quote), BX_VERSION_NOT_SUPPORTED);
  EXPECT_EQ(asset.APIRemoveNotifiable(&client), BX_OK);
  EXPECT_EQ(asset.GetQuote().CotationSubscriberCount(), 0);

  // It implements none of the notification interfaces. Adding it still succeeds, but takes no
  // quote subscription: the count is 0 once the client has gone, although this one stays.
  struct TDeaf final : IAssetNotifiable {
  } deaf;
  EXPECT_EQ(asset.APIAddNotifiable(&deaf), BX_OK);
  EXPECT_EQ(asset.APIAddNotifiable(&client), BX_OK);
  EXPECT_EQ(asset.APIRemoveNotifiable(&client), BX_OK);
  EXPECT_EQ(asset.GetQuote().CotationSubscriberCount(), 0);
}

}  // namespace
}  // namespace kestro
