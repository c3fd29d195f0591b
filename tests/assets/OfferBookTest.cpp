/*
 * Tests the offer book of an asset, the auction figures it derives from a theoretical price, and a
 * price book grouped from its offers. Tests build signals with Update and FullBook, send them
 * through AddUpdateList, and compare the lines of a listener and the requests noted by the
 * surroundings. Positions count from the best offer, while full books are handed over with the
 * best offer last, so the two orders must not be mixed up. One test runs 20,000 random updates
 * against a plain vector model and checks the totals after each.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>

#include "assets/Books.h"
#include "assets/OfferBookU.h"
#include "assets/PriceByOfferBookU.h"

namespace kestro {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const TNewTickerInfo kAsset{.AssetID = {"PETR4", 'B', 0}, .nTickSizeDenominator = 2};

// A price of 0 means that the update carries none, so an edit leaves the price alone. The quantity
// is marked as present even when it is 0.
BookOfferUpdateSignal Update(TActionType action, TBookSide side, int32_t position, double price = 0,
                             int64_t quantity = 0) {
  return {.Action = action,
          .nPosition = position,
          .Side = side,
          .dPrice = price,
          .bHasPrice = price != 0,
          .nQtd = quantity,
          .bHasQtd = true,
          .nDelay = HighResNowNs()};
}
BookOfferUpdateSignal FullBook(std::vector<BookOffer> buy, std::vector<BookOffer> sell) {
  BookOfferUpdateSignal update = Update(TActionType::atFullBook, TBookSide::Buy, 0);
  update.lstBuy = std::move(buy);
  update.lstSell = std::move(sell);
  return update;
}

// The list owns its signals through unique_ptr, which cannot be moved out of a braced list, so
// tests pass plain signals and they are wrapped here.
TOfferUpdateList List(std::vector<BookOfferUpdateSignal> updates) {
  TOfferUpdateList list;
  for (BookOfferUpdateSignal& update : updates) {
    list.push_back(std::make_unique<BookOfferUpdateSignal>(std::move(update)));
  }
  return list;
}

class OfferBook : public testing::Test {
 protected:
  OfferBook() {
    m_Book.AddBookSubscriber(&m_Listener);
    // The first listener makes the book ask for its subscription. Dropping that request lets the
    // tests see only what they cause themselves.
    m_Surroundings.TakeRequests();
  }
  ~OfferBook() override { m_Book.RemoveBookSubscriber(&m_Listener); }

  // The best offers last.
  void Fill(std::vector<BookOffer> buy, std::vector<BookOffer> sell = {}) {
    m_Book.AddUpdateList(List({FullBook(std::move(buy), std::move(sell))}));
    // Drops the lines of the full book, so that the next Take starts with the update under test.
    m_Listener.Take();
  }
  std::vector<std::string> Apply(std::vector<BookOfferUpdateSignal> updates) {
    m_Book.AddUpdateList(List(std::move(updates)));
    return m_Listener.Take();
  }

  // Declared before the book, so the globals it uses are still set while it is destroyed.
  test::TBookSurroundings m_Surroundings;
  test::TBookListener m_Listener;
  TOfferBook m_Book{kAsset, false};
};

constexpr auto Buy = TBookSide::Buy, Sell = TBookSide::Sell;
constexpr auto atAdd = TActionType::atAdd, atEdit = TActionType::atEdit, atDelete = TActionType::atDelete,
               atDeleteFrom = TActionType::atDeleteFrom;

TEST_F(OfferBook, TellsOfEachChange) {
  Fill({{.dPrice = 9.98, .nQtd = 1}, {.dPrice = 9.99, .nQtd = 2}, {.dPrice = 10, .nQtd = 500}});
  EXPECT_THAT(Apply({Update(atAdd, Buy, 0, 10.01, 7)}), ElementsAre("Add Buy 0-0"));
  // An edit carries differences. Applied twice, -300 takes 500 down to -100, with no stop at zero,
  // and the offer ID 5 adds up to 10 in the same way.
  BookOfferUpdateSignal edit = Update(atEdit, Buy, 1, 0, -300);
  edit.nOfferID = 5;
  edit.bHasOfferID = true;
  // A list of two is framed by Prepare and Flush for both sides, while the single add above was
  // told bare. A full book gets the frame even when it comes alone.
  EXPECT_THAT(Apply({edit, edit}), ElementsAre("Prepare Buy none", "Prepare Sell none", "Edit Buy 1-1",
                                               "Edit Buy 1-1", "Flush Buy none", "Flush Sell none"));
  const auto edited = m_Book.GetBuyOfferData(1);
  EXPECT_EQ(edited->dPrice, 10);
  EXPECT_EQ(edited->nQtd, -100);
  EXPECT_EQ(edited->nOfferID, 10);
  // Deletes from position 2 up to the best offer, so of four offers only the worst, 9.98, is left.
  EXPECT_THAT(Apply({Update(atDeleteFrom, Buy, 2)}), ElementsAre("DeleteFrom Buy 2-"));
  EXPECT_EQ(m_Book.GetBuyOfferData(0)->dPrice, 9.98);
  EXPECT_EQ(m_Book.GetTotalBuyQtd(), 1);
  EXPECT_THAT(Apply({FullBook({}, {})}),
              ElementsAre("Prepare Buy none", "Prepare Sell none", "FullBook Buy 0-", "FullBook Sell 0-",
                          "Flush Buy none", "Flush Sell none"));
}

// The server's book is asked for once, until it comes.
TEST_F(OfferBook, IsRepairedWhenAnUpdateDoesNotFit) {
  EXPECT_THAT(Apply({Update(atAdd, Buy, 0, 10, 1)}), IsEmpty());  // there is no book yet
  EXPECT_THAT(m_Surroundings.TakeRequests(), ElementsAre("RefreshSubscribeBook"));
  // With two offers an add may still go to position 2, behind the last one, so 3 is the first of
  // the tested positions beyond the end that is wrong for all four actions. Each Fill brings the
  // awaited book and so allows a new request.
  for (const int32_t position : {-1, 3, INT32_MAX, INT32_MIN}) {
    for (const TActionType action : {atAdd, atEdit, atDelete, atDeleteFrom}) {
      Fill({{.dPrice = 9, .nQtd = 1}, {.dPrice = 10, .nQtd = 2}});
      const BookOfferUpdateSignal bad = Update(action, Buy, position);
      EXPECT_THAT(Apply({bad}), IsEmpty());
      // More bad updates while the repair is awaited send no second request: three of them, one
      // entry.
      Apply({bad, bad});
      EXPECT_THAT(m_Surroundings.TakeRequests(), ElementsAre("RefreshSubscribeBook")) << position;
      EXPECT_EQ(m_Book.GetTotalBuyQtd(), 3);
    }
  }
  Fill({{.dPrice = 9, .nQtd = 1}});
  // One edit among 201 points behind the only offer. The other 200 still count, which gives 1 +
  // 200 = 201, and for a list this long the listener is told of a full book.
  std::vector<BookOfferUpdateSignal> many(201, Update(atEdit, Buy, 0, 0, 1));
  many[100].nPosition = 1;
  EXPECT_THAT(Apply(many), testing::Contains("FullBook Buy 0-"));
  EXPECT_THAT(m_Surroundings.TakeRequests(), ElementsAre("RefreshSubscribeBook"));
  EXPECT_EQ(m_Book.GetTotalBuyQtd(), 201);
}

TEST_F(OfferBook, TellsTheOthersWhenOneLeavesOrThrows) {
  test::TBookListener leaves, throws, last;
  // The fixture's listener was there before, and last comes after the two troublemakers, so it
  // shows whether one of them cuts the round short.
  for (test::TBookListener* const listener : {&leaves, &throws, &last}) m_Book.AddBookSubscriber(listener);
  leaves.evChange = [&] { m_Book.RemoveBookSubscriber(&leaves); };
  throws.evChange = [] { throw std::runtime_error("no"); };
  Fill({{.dPrice = 10, .nQtd = 1}});
  EXPECT_EQ(leaves.Take().size(), 1);
  // One line only, although the round has six: a listener that throws is not called again.
  EXPECT_EQ(throws.Take().size(), 1);
  EXPECT_EQ(last.Take().size(), 6);
  // The fixture's listener and last are left; the book has dropped the one that threw.
  EXPECT_EQ(m_Book.GetSubscriberCount(), 2);
  // The fixture removes only its own listener, and this one is a local that is gone at the end of
  // the test.
  m_Book.RemoveBookSubscriber(&last);
}

// One subscription serves the books of both threads.
TEST(OfferBookSubscription, EndsWhenNeitherThreadNeedsIt) {
  test::TBookSurroundings surroundings;
  test::TBookListener listener;
  TOfferBook main(kAsset, false), calc(kAsset, true);
  main.AddBookSubscriber(&listener);
  // The same listener a second time changes nothing: the two SubscribeBook entries below come from
  // the two books.
  main.AddBookSubscriber(&listener);
  calc.AddBookSubscriber(&listener);
  // Keep is noted once, for the main book; the book of the calculation only subscribes.
  EXPECT_THAT(surroundings.TakeRequests(), ElementsAre("Keep", "SubscribeBook", "SubscribeBook"));

  surroundings.AllowUnsubscription(false);
  // The daemon does not allow the end of the subscription, so the book leaves without a request.
  calc.RemoveBookSubscriber(&listener);
  EXPECT_THAT(surroundings.TakeRequests(), IsEmpty());
  // The main book does not unsubscribe by itself when its last listener goes; it tells the daemon,
  // which is noted as Release.
  listener.evChange = [&] { main.RemoveBookSubscriber(&listener); };  // from inside a call
  main.AddUpdateList(List({FullBook({}, {})}));
  EXPECT_THAT(surroundings.TakeRequests(), ElementsAre("Release"));

  surroundings.AllowUnsubscription(true);
  // No SubscribeBook shows up for this, since the subscription was not ended when the listener
  // left before.
  calc.AddBookSubscriber(&listener);
  calc.RemoveBookSubscriber(&listener);
  EXPECT_THAT(surroundings.TakeRequests(), ElementsAre("UnsubscribeBook"));
  EXPECT_TRUE(calc.GetWaitingForData());
}

TEST_F(OfferBook, ShowsTheOffersOfAnAuction) {
  // kInvalidPrice stands for an offer without a price. It ranks as the best of its side and takes
  // part in an auction at any price.
  Fill({{.dPrice = 9.9, .nQtd = 50}, {.dPrice = 10, .nQtd = 30}, {.dPrice = kInvalidPrice, .nQtd = 20}},
       {{.dPrice = 10.2, .nQtd = 40}, {.dPrice = 10.1, .nQtd = 10}, {.dPrice = 9.95, .nQtd = 5}});
  m_Book.SetTheoricPrice(9.95);
  EXPECT_THAT(m_Listener.Take(), ElementsAre("FullBook Buy 0-"));  // the side with an offer at that price
  m_Book.SetTheoricPrice(9.95);
  EXPECT_THAT(m_Listener.Take(), IsEmpty());

  // The offer without a price is shown at the theoretical one and flagged, so that it can be told
  // from a real 9.95.
  EXPECT_TRUE(m_Book.GetBuyOfferData(0)->bTheoric);
  EXPECT_EQ(m_Book.GetBuyOfferData(0)->dPrice, 9.95);
  EXPECT_FALSE(m_Book.GetAllButTheoricOfferData(0, Buy));
  // At 9.95 the offer at 10 takes part and the one at 9.9 does not.
  EXPECT_TRUE(m_Book.GetAuctionOfferData(1, Buy));
  EXPECT_FALSE(m_Book.GetAuctionOfferData(2, Buy));
  EXPECT_EQ(m_Book.GetTheoricCount(Buy), 2);
  // The quantities 20 and 30 take part, and only 30 is above 20.
  EXPECT_EQ(m_Book.GetTheoricCount(Buy, [](int64_t quantity) { return quantity > 20; }), 1);
  // Counts offers with a price of their own, here 10 and 9.9, whether they take part or not. The
  // offer at 10 is therefore in this count and in the one above.
  EXPECT_EQ(m_Book.GetNotTheoricCount(Buy), 2);

  // 50 want to buy, 5 to sell: the next 45 to sell would still be bought.
  const auto overbalance = m_Book.GetAuctionOverbalance(false);
  EXPECT_EQ(overbalance->Side, Sell);
  // From the best on, the sell side holds 5, 10 and 40. The first two make 15, short of the 50 to
  // be bought, so the third is reached as well.
  EXPECT_EQ(overbalance->nCount, 3);
  EXPECT_EQ(m_Book.GetAuctionOverbalance(true)->nCount, 2);
  EXPECT_TRUE(m_Book.IsAuctionOverbalanceIndex(2, Sell, false));
  // Index 0 is the sell offer at 9.95, which is in the auction already and so is not part of the
  // overbalance.
  EXPECT_FALSE(m_Book.IsAuctionOverbalanceIndex(0, Sell, false));

  // A price that leaves the auction takes its quantity along.
  Apply({Update(atEdit, Buy, 1, 9.92, 0)});
  // The price went from 10 to 9.92, below 9.95, so of 20 + 30 only the 20 without a price are
  // left.
  EXPECT_EQ(m_Book.GetTotalAuctionQtd(Buy), 20);
  EXPECT_EQ(m_Book.GetTheoricCount(Buy), 1);

  EXPECT_EQ(m_Book.FindBuyPriceIndex(9.92), 1);
  // No buy offer has this price; the answer is the last index of the three offers, not a negative
  // mark.
  EXPECT_EQ(m_Book.FindBuyPriceIndex(99), 2);
  EXPECT_EQ(m_Book.FindSellPriceIndex(10.1), 1);

  // Without a theoretical price there is no overbalance, but the offer without a price is still
  // shown at 9.95.
  m_Book.SetTheoricPrice(kInvalidPrice);
  EXPECT_EQ(m_Book.GetBuyOfferData(0)->dPrice, 9.95);
  EXPECT_FALSE(m_Book.GetAuctionOverbalance(false));
}

// Random but orderly updates, against a book that is kept and counted in the simplest way.
TEST_F(OfferBook, EqualsAPlainModel) {
  // The fixed seed gives the same sequence on each run, so a failing round can be repeated.
  std::mt19937 random(7);
  const auto upTo = [&](int end) { return static_cast<int>(random() % static_cast<unsigned>(end)); };
  std::vector<BookOffer> model[2];  // the best first
  // Without this empty book the first add would only lead to a request for repair.
  Fill({});
  for (int round = 0; round < 20'000; ++round) {
    const TBookSide side = upTo(2) ? Buy : Sell;
    // Turns both sides into ascending order, so one comparison serves them: for buys, -10 comes
    // before -9.
    const double sign = side == Buy ? -1 : 1;
    std::vector<BookOffer>& offers = model[side == Buy ? 0 : 1];
    const auto count = static_cast<int32_t>(offers.size());
    // Up to 60 offers, adds, edits and deletions are equally likely. Above that, two more of five
    // kinds delete, which keeps the book small. An empty side gets an add whatever the kind.
    const int kind = upTo(count > 60 ? 5 : 3);
    BookOfferUpdateSignal update;
    if (kind == 0 || count == 0) {
      // One offer in twenty has no price, the others lie between 10.00 and 10.99.
      const double price = upTo(20) ? (1000 + upTo(100)) / 100.0 : kInvalidPrice;
      // Finds the first priced offer that is worse. An equal price thus goes behind its equals,
      // and an offer without a price goes behind others like it but ahead of all priced ones.
      const auto place = std::ranges::find_if(offers, [&](const BookOffer& offer) {
        return offer.dPrice != kInvalidPrice &&
               (price == kInvalidPrice || sign * offer.dPrice > sign * price);
      });
      update = Update(atAdd, side, static_cast<int32_t>(place - offers.begin()), price, upTo(1000));
      offers.insert(place, {.dPrice = price, .nQtd = update.nQtd});
    } else if (kind == 1) {
      // The change lies between -50 and 149, so a quantity may fall below zero and has to count as
      // negative in the totals.
      update = Update(atEdit, side, upTo(count), 0, upTo(200) - 50);
      offers[update.nPosition].nQtd += update.nQtd;
    } else {
      const bool isWholeTop = kind > 2 && upTo(5) == 0;
      update = Update(isWholeTop ? atDeleteFrom : atDelete, side, upTo(count));
      // The model has the best first, so deleting the whole top erases from index 0 through the
      // position, and a plain deletion just the one offer.
      offers.erase(offers.begin() + (isWholeTop ? 0 : update.nPosition),
                   offers.begin() + update.nPosition + 1);
    }
    m_Book.AddUpdateList(List({update}));
    // About one round in fifty sets another auction price, and a third of those take it away, so
    // the auction totals have to follow both changes.
    if (upTo(50) == 0) m_Book.SetTheoricPrice(upTo(3) ? (1000 + upTo(100)) / 100.0 : kInvalidPrice);

    int64_t largest = 0;
    for (const TBookSide which : {Buy, Sell}) {
      int64_t total = 0, auction = 0, priced = 0;
      for (const BookOffer& offer : model[which == Buy ? 0 : 1]) {
        const double limit = m_Book.GetTheoricPrice();
        const bool crosses =
            offer.dPrice == kInvalidPrice || (which == Buy ? offer.dPrice >= limit : offer.dPrice <= limit);
        total += offer.nQtd;
        // Without a theoretical price there is no auction, and the expected quantity stays 0 even
        // for offers without a price.
        if (limit != kInvalidPrice && crosses) auction += offer.nQtd;
        priced += offer.dPrice != kInvalidPrice;
        // One maximum for both sides. It starts at 0, so a book that holds only negative
        // quantities has to report 0.
        largest = std::max(largest, offer.nQtd);
      }
      ASSERT_EQ(which == Buy ? m_Book.GetTotalBuyQtd() : m_Book.GetTotalSellQtd(), total) << round;
      ASSERT_EQ(m_Book.GetTotalAuctionQtd(which), auction) << round;
      ASSERT_EQ(m_Book.GetNotTheoricCount(which), priced) << round;
      const auto& stored = m_Book.GetOffers()[which];
      ASSERT_TRUE(
          std::ranges::equal(stored, model[which == Buy ? 0 : 1], {}, &BookOffer::nQtd, &BookOffer::nQtd))
          << round;
    }
    ASSERT_EQ(m_Book.GetMaxQtd(), largest);
  }
  // A request here would mean that the book took an orderly update for one that does not fit.
  EXPECT_THAT(m_Surroundings.TakeRequests(), IsEmpty());
}

TEST_F(OfferBook, IsShownByPricesOfTheOffersThatAFilterTakes) {
  // Only offers of 1000 or more are grouped, so the price book can stay silent while the offer
  // book changes.
  TPriceByOfferBook prices(kAsset, m_Book, false,
                           {.bActive = true, .Type = TOfferFilter::TType::AtLeast, .nValue = 1000});
  Fill({}, {{.dPrice = 10.01, .nQtd = 1500}, {.dPrice = 10, .nQtd = 1200}, {.dPrice = 10, .nQtd = 1000}});
  test::TBookListener listener;
  prices.AddBookSubscriber(&listener);
  EXPECT_EQ(prices.GetSellCount(), 2);
  // The two offers at 10 form one group: 1200 + 1000.
  EXPECT_EQ(prices.GetSellGroupData(0)->nQtd, 2200);
  EXPECT_EQ(prices.GetSellGroupData(0)->nCount, 2);

  // Too small for the filter, so nothing is told, but it moves the other offers one position back.
  Apply({Update(atAdd, Sell, 0, 9.99, 500)});
  EXPECT_THAT(listener.Take(), IsEmpty());
  // Position 3 is now the offer at 10.01. It drops from 1500 to 800, fails the filter and takes
  // its group along, while the deleted 500 was never shown, so the two updates give one line.
  Apply({Update(atEdit, Sell, 3, 0, -700), Update(atDelete, Sell, 0)});
  EXPECT_THAT(listener.Take(), ElementsAre("Add Sell 1"));
  EXPECT_EQ(prices.GetSellCount(), 1);
  EXPECT_EQ(prices.GetMaxQtd(), 2200);
  Apply({Update(atDelete, Sell, 0)});
  // One of the two offers at 10 is gone, and the maximum has to shrink with its group instead of
  // staying at 2200.
  EXPECT_EQ(prices.GetMaxQtd(), prices.GetSellGroupData(0)->nQtd);
  prices.RemoveBookSubscriber(&listener);
  // Only the fixture's listener is left, so the price book has left the offer book together with
  // its own last listener.
  EXPECT_EQ(m_Book.GetSubscriberCount(), 1);
}

}  // namespace
}  // namespace kestro
