/*
 * Sends lists of changes to a TPriceBook and checks three things: what it tells its subscriber,
 * what it asks of its surroundings and what its getters return. The fixture puts test doubles
 * around the book, and Fill and Apply pass updates through AddUpdateList and hand back the
 * listener's texts, such as "Insert Buy 3". An update names a group by its position counted from
 * the best price, whereas Fill takes the best group last. Besides the worked cases there is a long
 * random run against a plain model, and a second fixture whose book also reports its best offers.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>

#include "assets/Books.h"
#include "assets/PriceBookU.h"

namespace kestro {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const TNewTickerInfo kAsset{.AssetID = {"PETR4", 'B', 0}, .nTickSizeDenominator = 2};
constexpr auto Buy = TBookSide::Buy, Sell = TBookSide::Sell;
constexpr auto atAdd = TActionType::atAdd, atEdit = TActionType::atEdit, atDelete = TActionType::atDelete,
               atDeleteFrom = TActionType::atDeleteFrom, atFullBook = TActionType::atFullBook;

// The elements of an initializer list are const and cannot be moved from, so tests write plain
// values and the unique_ptrs are made here.
TPriceUpdateList List(std::vector<BookPriceDepthUpdateSignal> updates) {
  TPriceUpdateList list;
  for (BookPriceDepthUpdateSignal& update : updates) {
    list.push_back(std::make_unique<BookPriceDepthUpdateSignal>(std::move(update)));
  }
  return list;
}

class PriceBook : public testing::Test {
 protected:
  explicit PriceBook(bool isCalc = false) : m_Book(kAsset, isCalc) {
    m_Book.AddBookSubscriber(&m_Listener);
    // Drops whatever was asked for while the book was set up, so that tests see the requests of
    // their own updates.
    m_Surroundings.TakeRequests();
  }
  // Runs before the members are destroyed, so the listener still exists when the book lets go of
  // it.
  ~PriceBook() override { m_Book.RemoveBookSubscriber(&m_Listener); }

  // The best prices last.
  std::vector<std::string> Fill(std::vector<BookPriceGroup> buy, std::vector<BookPriceGroup> sell = {}) {
    return Apply({{.Action = atFullBook, .lstBuy = std::move(buy), .lstSell = std::move(sell)}});
  }
  std::vector<std::string> Apply(std::vector<BookPriceDepthUpdateSignal> updates) {
    m_Book.AddUpdateList(List(std::move(updates)));
    return m_Listener.Take();
  }

  // The order of these members matters: the book is made last and destroyed first, while its
  // surroundings and its listener still stand.
  test::TBookSurroundings m_Surroundings;
  test::TBookListener m_Listener;
  TPriceBook m_Book;
};

TEST_F(PriceBook, TellsOfEachChangeAndThenFromWhereToRedraw) {
  EXPECT_THAT(Fill({{9.98, 10, 1}, {9.99, 20, 2}, {10, 30, 3}}, {{10.02, 5, 1}}),
              ElementsAre("FullBook Buy 0", "Add Buy 0", "Add Sell 0"));
  EXPECT_THAT(Apply({{.Action = atAdd, .nPosition = 3, .dPrice = 9.97, .nQtd = 1, .nCount = 1}}),
              ElementsAre("Insert Buy 3", "Add Buy 3"));
  // The buy groups are now 10, 9.99, 9.98 and 9.97. The edit at 2 ignores the price 77 and adds -4
  // to the quantity 10; atDeleteFrom 1 removes positions 1 and 0. Several updates in one list are
  // framed by Prepare and Flush, and each side is then redrawn once, from its lowest changed row.
  EXPECT_THAT(Apply({{.Action = atEdit, .nPosition = 2, .dPrice = 77, .nQtd = -4},
                     {.Action = atDelete, .nPosition = 0, .Side = Sell},
                     {.Action = atDeleteFrom, .nPosition = 1}}),
              ElementsAre("Prepare None -1", "Edit Buy 2", "Delete Sell 0", "Delete Buy 0", "Delete Buy 1",
                          "Flush None -1", "Add Buy 0", "Add Sell 0"));
  EXPECT_EQ(m_Book.GetTopBuyPrice(), 9.98);
  // Stays at 10 although the group at that price is gone.
  EXPECT_EQ(m_Book.GetLastBuyOfferPrice(), 10);
  EXPECT_EQ(m_Book.GetBottomBuyPrice(), 9.97);
  // 6 left at 9.98 and 1 at 9.97.
  EXPECT_EQ(m_Book.GetTotalBuyQtd(), 7);
  EXPECT_EQ(m_Book.GetBuyOfferCount(), 2);
}

TEST_F(PriceBook, IsRepairedWhenAnUpdateDoesNotFit) {
  // With one group in the book, position 1 would still do for an insertion, so 2 is the first that
  // fits no action.
  for (const int32_t position : {-1, 2, INT32_MAX, INT32_MIN}) {
    for (const TActionType action : {atAdd, atEdit, atDelete, atDeleteFrom}) {
      Fill({{10, 5, 2}});
      const BookPriceDepthUpdateSignal bad{.Action = action, .nPosition = position};
      EXPECT_THAT(Apply({bad}), IsEmpty());
      EXPECT_THAT(Apply({bad, bad}), ElementsAre("Prepare None -1", "Flush None -1"));
      // Three updates did not fit since the Fill, but the book asks for a fresh copy once. Its
      // contents stay as they were.
      EXPECT_THAT(m_Surroundings.TakeRequests(), ElementsAre("RefreshSubscribeMiniBook")) << position;
      EXPECT_EQ(m_Book.GetTotalBuyQtd(), 5);
    }
  }
  // More offers went than there were.
  Fill({{10, 5, 2}});
  // The quantity becomes 5 - 1 = 4. The count would be 2 - 3 = -1, so it stops at 0 and the book
  // asks for a fresh copy.
  EXPECT_THAT(Apply({{.Action = atEdit, .nQtd = -1, .nCount = -3}}), ElementsAre("Edit Buy 0", "Add Buy 0"));
  EXPECT_THAT(m_Surroundings.TakeRequests(), ElementsAre("RefreshSubscribeMiniBook"));
  EXPECT_EQ(m_Book.GetBuyGroupData(0)->nCount, 0);
  EXPECT_EQ(m_Book.GetBuyGroupData(0)->nQtd, 4);
  // Sums stay at the end of their range.
  Fill({{9, INT64_MAX, 1}, {10, INT64_MAX, 1}});
  EXPECT_EQ(m_Book.GetTotalBuyQtd(), INT64_MAX);
}

TEST_F(PriceBook, ShowsThePricesOfAnAuctionAsOne) {
  Fill({{9.98, 1, 1}, {9.99, 10, 1}, {10.01, 20, 2}, {10.02, 30, 3}},
       {{10.03, 7, 1}, {10.01, 4, 1}, {10, 6, 1}, {9.97, 5, 1}});
  m_Book.SetTheoricPrice(10);
  EXPECT_THAT(m_Listener.Take(), ElementsAre("Add Buy 0", "Add Sell 0", "TheoricPrice Sell 0"));
  // Bids at or above 10 share the first row: 30 at 10.02 and 20 at 10.01 make 50, from 3 + 2
  // offers. With 9.99 and 9.98 that leaves three rows.
  const auto top = m_Book.GetBuyGroupData(0);
  EXPECT_TRUE(top->bTheoric);
  EXPECT_EQ(top->dPrice, 10);
  EXPECT_EQ(top->nQtd, 50);
  EXPECT_EQ(top->nCount, 5);
  EXPECT_EQ(m_Book.GetBuyCount(), 3);
  EXPECT_EQ(m_Book.GetBuyGroupData(1)->dPrice, 9.99);
  EXPECT_FALSE(m_Book.GetBuyGroupData(3));
  EXPECT_FALSE(m_Book.GetBuyGroupData(INT32_MAX));

  // 10.01 has no row of its own during the auction. 9.99 is found at 2, its position in the whole
  // book behind 10.02 and 10.01, although it is shown in row 1.
  EXPECT_EQ(m_Book.FindBuyPrice(10.01), -1);
  EXPECT_EQ(m_Book.FindBuyPrice(9.99), 2);
  EXPECT_EQ(m_Book.FindSellPrice(10), 1);
  EXPECT_EQ(m_Book.FindClosestBuyPrice(9.985), 2);
  EXPECT_EQ(m_Book.FindClosestSellPrice(10.02), 2);
  EXPECT_EQ(m_Book.FindSellCount(10.03), 1);

  // 50 want to buy, 11 to sell: the next 39 to sell would still be bought.
  const auto overbalance = m_Book.GetAuctionOverbalance();
  // Beyond the auction row the sell side holds 4 at 10.01 and 7 at 10.03, less than the 39 wanted,
  // so the marked part reaches the last row. Row 0, the auction itself, is not marked.
  EXPECT_EQ(overbalance->Side, Sell);
  EXPECT_EQ(overbalance->nCount, 3);
  EXPECT_TRUE(m_Book.IsAuctionOverbalanceIndex(2, Sell));
  EXPECT_FALSE(m_Book.IsAuctionOverbalanceIndex(0, Sell));

  // What goes from among several changes the one that is shown.
  EXPECT_THAT(Apply({{.Action = atDelete, .nPosition = 1}}), ElementsAre("Edit Buy 0", "Add Buy 0"));
  EXPECT_THAT(Apply({{.Action = atDelete, .nPosition = 1}}), ElementsAre("Delete Buy 1", "Add Buy 1"));
  EXPECT_THAT(Apply({{.Action = atDeleteFrom, .nPosition = 1, .Side = Sell}}),
              ElementsAre("Edit Sell 0", "Add Sell 0"));

  m_Book.SetTheoricPrice(kInvalidPrice);
  EXPECT_THAT(m_Listener.Take(), ElementsAre("Add Buy 0", "Add Sell 0", "TheoricPrice Sell 0"));
  EXPECT_EQ(m_Book.GetSellGroupData(0)->dPrice, 10.01);
}

// Random but orderly updates, against a book that is kept and shown in the simplest way.
TEST_F(PriceBook, EqualsAPlainModel) {
  // The fixed seed makes a failure repeatable, and the round printed with it tells where to stop.
  std::mt19937 random(7);
  const auto upTo = [&](int end) { return static_cast<int>(random() % static_cast<unsigned>(end)); };
  std::vector<BookPriceGroup> model[2];  // the best first
  Fill({});
  for (int round = 0; round < 20'000; ++round) {
    const TBookSide side = upTo(2) ? Buy : Sell;
    // Turns both sides into ascending order. For bids of 10.50 and 10.30 and a new price of 10.40,
    // the first match is 10.30, so the place is 1.
    const double sign = side == Buy ? -1 : 1;
    std::vector<BookPriceGroup>& groups = model[side == Buy ? 0 : 1];
    const double price = (1000 + upTo(100)) / 100.0;
    const auto place = std::ranges::find_if(
        groups, [&](const BookPriceGroup& group) { return sign * group.dPrice >= sign * price; });
    BookPriceDepthUpdateSignal update{
        .nPosition = static_cast<int32_t>(place - groups.begin()), .Side = side, .dPrice = price};
    if (place == groups.end() || place->dPrice != price) {
      update.Action = atAdd;
      update.nQtd = upTo(1000);
      update.nCount = 1 + upTo(5);
      groups.insert(place, {price, update.nQtd, static_cast<uint32_t>(update.nCount)});
    } else if (upTo(2)) {
      update.Action = atEdit;
      // From -50 to 149, while the count is never lowered. It therefore cannot fall below zero,
      // which would bring a request and break the last expectation.
      update.nQtd = upTo(200) - 50;
      update.nCount = upTo(2);
      place->nQtd += update.nQtd;
      place->nCount += static_cast<uint32_t>(update.nCount);
    } else {
      // The limit on the position means that at most five groups go at once, so the book is not
      // emptied time and again.
      const bool isWholeTop = update.nPosition < 5 && upTo(4) == 0;
      update.Action = isWholeTop ? atDeleteFrom : atDelete;
      groups.erase(isWholeTop ? groups.begin() : place, place + 1);
    }
    m_Book.AddUpdateList(List({update}));
    // About one round in fifty changes the auction; a third of these changes end it.
    if (upTo(50) == 0) m_Book.SetTheoricPrice(upTo(3) ? (1000 + upTo(100)) / 100.0 : kInvalidPrice);

    const double limit = m_Book.GetTheoricPrice();
    int64_t largest = 0, largestShown = 0;
    for (const TBookSide which : {Buy, Sell}) {
      std::vector<BookPriceGroup> shown;
      int64_t total = 0, offers = 0;
      for (const BookPriceGroup& group : model[which == Buy ? 0 : 1]) {
        const bool crosses =
            limit != kInvalidPrice && (which == Buy ? group.dPrice >= limit : group.dPrice <= limit);
        total += group.nQtd;
        offers += group.nCount;
        // The model has the best prices first, so the groups that cross the limit come before the
        // others and can be gathered in shown[0].
        if (crosses && !shown.empty()) {
          shown[0].nQtd += group.nQtd;
          shown[0].nCount += group.nCount;
        } else {
          shown.push_back({crosses ? limit : group.dPrice, group.nQtd, group.nCount});
        }
      }
      ASSERT_EQ(which == Buy ? m_Book.GetTotalBuyQtd() : m_Book.GetTotalSellQtd(), total) << round;
      ASSERT_EQ(which == Buy ? m_Book.GetBuyOfferCount() : m_Book.GetSellOfferCount(), offers) << round;
      ASSERT_EQ(which == Buy ? m_Book.GetBuyCount() : m_Book.GetSellCount(), shown.size()) << round;
      for (int32_t i = 0; i < static_cast<int32_t>(shown.size()); ++i) {
        const auto data = which == Buy ? m_Book.GetBuyGroupData(i) : m_Book.GetSellGroupData(i);
        ASSERT_TRUE(data);
        ASSERT_EQ(std::tie(data->dPrice, data->nQtd, data->nCount),
                  std::tie(shown[i].dPrice, shown[i].nQtd, shown[i].nCount))
            << round;
        if (limit != kInvalidPrice) continue;
        largest = std::max(largest, data->nQtd);
        // GetMaxBMQtd covers rows 0 to 30 of both sides, GetMaxQtd the full depth. Neither is
        // compared during an auction.
        if (i < 31) largestShown = std::max(largestShown, data->nQtd);
      }
    }
    if (limit != kInvalidPrice) continue;
    ASSERT_EQ(m_Book.GetMaxQtd(), largest);
    ASSERT_EQ(m_Book.GetMaxBMQtd(), largestShown);
  }
  EXPECT_THAT(m_Surroundings.TakeRequests(), IsEmpty());
}

class CalcPriceBook : public PriceBook {
 protected:
  CalcPriceBook() : PriceBook(true) {}
};

TEST_F(CalcPriceBook, TellsWhenTheBestOfferChanges) {
  const auto take = [&] {
    std::vector<std::string> texts;
    for (const TinyBookAggregatedData& best : m_Surroundings.TakeTinyBooks()) {
      EXPECT_TRUE(best.bPriceBook);
      EXPECT_EQ(best.AssetID, kAsset.AssetID);
      texts.push_back(best.bHasBuy ? "Buy " + std::to_string(best.nBuyQtd)
                                   : "Sell " + std::to_string(best.nSellQtd));
    }
    return texts;
  };
  Fill({{9, 1, 1}, {10, 2, 1}}, {{11, 3, 1}});
  EXPECT_THAT(take(), ElementsAre("Sell 3", "Buy 2"));
  // Position 1 is the group at 9, behind the best, so nothing is told. The edit shows later: once
  // 10 is deleted, the best bid has 1 + 5 = 6.
  Apply({{.Action = atEdit, .nPosition = 1, .nQtd = 5}});
  EXPECT_THAT(take(), IsEmpty());
  Apply({{.Action = atDelete}, {.Action = atDelete, .Side = Sell}});
  EXPECT_THAT(take(), ElementsAre("Sell 0", "Buy 6"));
}

}  // namespace
}  // namespace kestro
