// What executions make of a position: trades of today, statistics, the orders that opened it.
#include <algorithm>
#include <deque>
#include <random>

#include "routing/positions/PositionScene.h"

namespace kestro::test {
namespace {

using PositionTrades = TPositionTest;

// One trade together with the order and side it belongs to, kept in the order in which the random
// test makes them. That list is the plain record against which the trades and the statistics of
// the asset are held.
struct TFill {
  std::string strOrder;
  TKrellOrderSide Side{};
  KrellTradeRec Trade;
};

// Counts operations by the plain quantity that is left after each trade.
TTradeStatistics Recount(const std::vector<TFill>& fills) {
  // The net quantity is signed: above zero is long, below is short. An operation ends when the net
  // reaches zero or changes its sign, so selling 8 out of 5 bought ends one and leaves 3 short.
  TTradeStatistics result;
  double price = 0;
  int64_t net = 0;
  for (const TFill& fill : fills) {
    const int64_t signedQuantity = fill.Side == kBuy ? fill.Trade.nQtd : -fill.Trade.nQtd;
    const int64_t after = net + signedQuantity;
    // With nothing open there is nothing to close, so the first trade and one after a flat
    // position go to the averaging below.
    const bool isClosing = net != 0 && (net > 0) != (signedQuantity > 0);
    if (isClosing && (after == 0 || (after > 0) != (net > 0))) {
      // Turned round for a short position, which gains when it is bought back for less than it was
      // sold for.
      const double gain = (fill.Trade.dPrice - price) * (net > 0 ? 1 : -1);
      // A gain ends the row of losses and a loss the row of gains. A result of zero ends both.
      result.nConsecutiveGain = gain > 0 ? result.nConsecutiveGain + 1 : 0;
      result.nConsecutiveLoss = gain < 0 ? result.nConsecutiveLoss + 1 : 0;
      ++result.nNumberTrades;
      // After a turn the rest was opened at the price of this trade. After an exact close the
      // price does not matter, as the next average weighs it with a net of zero.
      price = fill.Trade.dPrice;
    } else {
      // A partial close goes through here too and moves its result into the price. Of 10 bought at
      // 10, 4 sold at 12 leave 6 at (100 - 48) / 6 = 8.67; the last 6 sold at 9 then count as a
      // gain, as the whole did earn 2. The divisor is not zero, because a net of zero takes the
      // branch above.
      price = (price * static_cast<double>(net) + fill.Trade.dPrice * static_cast<double>(signedQuantity)) /
              static_cast<double>(after);
    }
    net = after;
  }
  // The side keeps its default when nothing is left open.
  result.nLotQtd = std::abs(net);
  if (net != 0) result.LotSide = net > 0 ? kBuy : kSell;
  return result;
}

TEST_F(PositionTrades, EqualAPlainRecountOverRandomFills) {
  // A fixed seed for each round, so a failure can be repeated, and the trace below names it.
  for (uint32_t seed = 1; seed <= 30; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const auto roll = [&](int64_t least, int64_t most) {
      return std::uniform_int_distribution<int64_t>(least, most)(random);
    };
    TTestAccount account(Broker);
    std::vector<TFill> fills;
    // Each order with its side and all its trades so far. The map is sorted by id, which has
    // nothing to do with the time of the trades; the second account below relies on that.
    std::map<std::string, std::pair<TKrellOrderSide, std::vector<KrellTradeRec>>> orders;
    struct TOpened {
      std::string strOrder;
      int64_t nQtd = 0;
    };
    // The oldest order stands in front, because that one is closed first.
    std::deque<TOpened> opened;  // all of one side
    TKrellOrderSide openSide{};

    for (int i = 0; i < 120; ++i) {
      const std::string id = "order" + std::to_string(roll(0, 25));
      // The side is rolled every time but kept only for a new id, so an order never changes its
      // side. With 26 ids for 120 rounds, orders come back and grow.
      auto& [side, trades] = orders.try_emplace(id, roll(0, 1) ? kBuy : kSell, 0).first->second;
      int64_t traded = 0;
      for (int64_t count = roll(1, 3); count > 0; --count) {  // several in one report
        // Prices on whole numbers, so that both sides of the comparison are exact.
        trades.push_back(Trade(roll(1, 9), static_cast<double>(roll(10, 20)), static_cast<double>(i)));
        // The trade time is the round, so this list is already sorted by time.
        fills.push_back({id, side, trades.back()});
        traded += trades.back().nQtd;
      }
      // The report repeats the earlier trades of the order, and only the new ones may be added to
      // the position.
      account.Report(Order(id, side, trades, 1'000));

      // The other side closes before it opens. With 5 and 4 open, 7 traded against them remove the
      // first and leave 2 of the second; 12 remove both and open 3 on the new side.
      if (!opened.empty() && openSide != side) {
        while (traded > 0 && !opened.empty()) {
          const int64_t taken = std::min(traded, opened.front().nQtd);
          traded -= taken;
          if ((opened.front().nQtd -= taken) == 0) opened.pop_front();
        }
      }
      if (traded > 0) {
        openSide = side;
        // An order that is still open grows in its old place in the queue instead of getting a
        // second entry. Both branches end in a quantity just to give the conditional one type.
        const auto own = std::ranges::find(opened, id, &TOpened::strOrder);
        own != opened.end() ? own->nQtd += traded : opened.emplace_back(id, traded).nQtd;
      }
    }

    const TRoteamentoAccountAsset& asset = Stock(account);
    // Has to hold before the loop, which uses the same index for both lists.
    ASSERT_EQ(asset.TodayTrades().All().size(), fills.size());
    for (size_t i = 0; const PositionTradeRec& trade : asset.TodayTrades().All()) {
      ASSERT_EQ(std::tie(trade.strClOrdID, trade.nQtd, trade.dPrice),
                std::tie(fills[i].strOrder, fills[i].Trade.nQtd, fills[i].Trade.dPrice));
      ++i;
    }
    const TTradeStatistics expected = Recount(fills), actual = asset.Statistics();
    EXPECT_EQ(actual.nNumberTrades, expected.nNumberTrades);
    EXPECT_EQ(actual.nConsecutiveGain, expected.nConsecutiveGain);
    EXPECT_EQ(actual.nConsecutiveLoss, expected.nConsecutiveLoss);
    EXPECT_EQ(actual.nLotQtd, expected.nLotQtd);
    ASSERT_EQ(asset.OpenOperations().Count(), opened.size());
    for (size_t i = 0; i < opened.size(); ++i) {
      EXPECT_EQ(asset.OpenOperations()[i].strClOrdID, opened[i].strOrder);
      EXPECT_EQ(asset.OpenOperations()[i].nQtd, opened[i].nQtd);
    }
    // The account holds this one asset, so its total is that of the asset.
    EXPECT_EQ(account.Position->TotalNumberTrades(), expected.nNumberTrades);

    // A login tells of one order after the other, though their trades alternate.
    TTestAccount next(Broker);
    for (const auto& [id, order] : orders) {
      next.Report(Order(id, order.first, order.second, 1'000));
      // Asking halfway, at random, must not change what comes out in the end.
      if (roll(0, 1)) Stock(next).Statistics();
    }
    // The order and the place of the trade are enough to tell whether both lists have the same
    // sequence. Trades of one time belong to one order here, so no tie between orders can upset
    // it.
    const auto sameTrade = [](const PositionTradeRec& a, const PositionTradeRec& b) {
      return std::tie(a.strClOrdID, a.nPos) == std::tie(b.strClOrdID, b.nPos);
    };
    EXPECT_TRUE(std::ranges::equal(Stock(next).TodayTrades().All(), asset.TodayTrades().All(), sameTrade));
    // Reports in the order of the ids must lead to the same result as reports in the order of
    // time.
    EXPECT_EQ(Stock(next).Statistics(), actual);
  }
}

TEST_F(PositionTrades, FollowWhatTheServerCorrects) {
  // The times 1 and 3 leave room for the sale at 2, which is reported later but belongs in
  // between.
  Account.Report(Order("a", kBuy, {Trade(5, 10, 1), Trade(5, 11, 3)}));
  Account.Report(Order("b", kSell, {Trade(4, 12, 2)}));
  const auto quantities = [&] {
    std::vector<int64_t> list;
    for (const PositionTradeRec& trade : Stock().TodayTrades().All()) list.push_back(trade.nQtd);
    return list;
  };
  EXPECT_EQ(quantities(), (std::vector<int64_t>{5, 4, 5}));  // by time
  // The second trade comes again with 6 instead of 5: it is replaced where it stands, not added.
  Account.Report(Order("a", kBuy, {Trade(5, 10, 1), Trade(6, 11, 3)}));
  EXPECT_EQ(quantities(), (std::vector<int64_t>{5, 4, 6}));
  // The report now lacks the second trade, so that one has to go. What is left is 5 bought less 4
  // sold.
  Account.Report(Order("a", kBuy, {Trade(5, 10, 1)}, 20));
  EXPECT_EQ(quantities(), (std::vector<int64_t>{5, 4}));
  EXPECT_EQ(Stock().Statistics().nLotQtd, 1);
  EXPECT_EQ(Stock().OpenOperations()[0].nQtd, 1);  // the exchange took the other trades back
}

// What it closed is open again.
TEST_F(PositionTrades, GiveBackWhatTheyHaveClosed) {
  // The sale of 15 closes the 10 bought and opens 5 short, so the selling order is the one left
  // open.
  KrellOrderRec bought = Order("a", kBuy, {Trade(10, 10, 1)}), sold = Order("b", kSell, {Trade(15, 12, 2)});
  bought.curBrokerage = {40'000};
  sold.curBrokerage = {60'000};
  Account.Report(bought);
  Account.Report(sold);
  ASSERT_EQ(Stock().OpenOperations().Count(), 1);
  EXPECT_EQ(Stock().OpenOperations()[0].strClOrdID, "b");
  // Corrected to 4, the sale closes less than was bought: the order that had been closed returns
  // with 10 - 4 = 6.
  sold = Order("b", kSell, {Trade(4, 12, 2)}, 15);
  sold.curBrokerage = {16'000};
  Account.Report(sold);
  ASSERT_EQ(Stock().OpenOperations().Count(), 1);
  EXPECT_EQ(Stock().OpenOperations()[0].strClOrdID, "a");
  EXPECT_EQ(Stock().OpenOperations()[0].nQtd, 6);
  // The brokerage of the sale is replaced as well: 40'000 + 16'000, without the 60'000 from
  // before.
  EXPECT_EQ(Stock().TodayBrokerage(), (Currency{56'000}));
  // An order that is partly closed still counts with its whole brokerage.
  EXPECT_EQ(Stock().OpenBrokerage(), (Currency{40'000}));
}

TEST_F(PositionTrades, BookBrokerageOnceAlthoughACancelFollows) {
  KrellOrderRec report = Order("a", kBuy, {Trade(5, 10)}, 10);
  report.curBrokerage = {40'000};
  TRoteamentoOrder& order = Account.Report(report);
  EXPECT_EQ(Stock().TodayBrokerage(), (Currency{40'000}));
  // The order changes without a new trade or a new cost, and telling the position of it again must
  // add nothing.
  Account.Orders.Update(order, [&] { order.AddCancel(TMessageID{5}); });
  Account.Position->UpdateOrder(order, {});
  EXPECT_EQ(Stock().TodayBrokerage(), (Currency{40'000}));
  EXPECT_EQ(Stock().OpenBrokerage(), (Currency{40'000}));
  EXPECT_EQ(Stock().OpenOperations()[0].nQtd, 5);

  Account.Position->RecountOrders();  // from the orders: the same
  EXPECT_EQ(Stock().TodayBrokerage(), (Currency{40'000}));
  EXPECT_EQ(Stock().OpenBrokerage(), (Currency{40'000}));
}

TEST_F(PositionTrades, AreRememberedByTheOrdersThatOpenedThePosition) {
  const auto report = [&](const char* id, TKrellOrderType type, double limit, double price,
                          int64_t brokerage) {
    KrellOrderRec order = Order(id, kBuy, {Trade(5, price)});
    order.TipoOrdem = type;
    order.dPrice = limit;
    order.curBrokerage = {brokerage};
    Account.Report(order);
  };
  report("a", TKrellOrderType::Limit, 10, 10, 20'000);
  // Bought for less than its limit. The negative brokerage is taken as not told by the server, so
  // it is left out of the sums.
  report("b", TKrellOrderType::Limit, 10, 9.9, -10'000);
  report("c", TKrellOrderType::Market, 0, 9.95, 30'000);
  // A reference, not a copy: further down it shows that the sale has taken one operation away.
  const TOpenOperations& operations = Stock().OpenOperations();
  ASSERT_EQ(operations.Count(), 3);
  // The index, the price and then the three flags in the order of the names above. A trade exactly
  // at its limit is no aggressor, one below the limit or without a limit is.
  for (const auto& [index, price, isAgressor, isAverage, isServer] :
       {std::tuple(0, 10.0, false, false, true), {1, 9.9, true, true, false}, {2, 9.95, true, false, true}}) {
    const OperationOrderRec& operation = operations[index];
    EXPECT_EQ(operation.dPrice, price);
    EXPECT_EQ(operation.dtDate, Events.dtNow);
    EXPECT_EQ(operation.bAgressor, isAgressor) << price;
    EXPECT_EQ(operation.bAveragePrice, isAverage) << price;
    EXPECT_EQ(operation.bServerBrokerage, isServer) << price;
  }
  const auto expect = [&](int64_t today, int64_t open) {
    EXPECT_EQ(Stock().TodayServerBrokerage().raw, today);
    EXPECT_EQ(Stock().OpenServerBrokerage().raw, open);
  };
  // 20'000 + 30'000, without the negative one.
  expect(50'000, 50'000);
  Account.Report(Order("d", kSell, {Trade(5, 11)}));
  // The sale closes the oldest order and takes its 20'000 from what is open. What the day has cost
  // stays.
  expect(50'000, 30'000);
  KrellOrderRec waiting = Order("e", kBuy, {}, 5);  // has cost something though it has traded nothing
  waiting.curBrokerage = {1'000};
  Account.Report(waiting);
  // The 1'000 of an order without trades are expected in the sum of the day after this call, and
  // not in what is open.
  Account.Position->RefreshBrokerage();
  expect(51'000, 30'000);
  EXPECT_EQ(Stock().TodayBrokerage(), (Currency{51'000}));
  EXPECT_EQ(operations.Count(), 2);

  // What the server says of the position itself counts until the day ends, -1 for ever.
  AccountTotalPositionRec day = Daily(15, 9.95, 5, 11);
  day.Age = NextPositionAge(static_cast<int64_t>(Events.dtNow));
  day.curTodayServerBrokerage = 7;
  Account.Position->UpdateDailyPosition(day);
  // The raw value counts in ten-thousandths, so 7 becomes 70'000. It replaces the 51'000 that the
  // orders add up to.
  expect(70'000, 30'000);
  Account.Orders.Clear();
  Events.dtNow += 1;
  Account.Position->DateChanged();
  expect(0, 0);
}

TEST_F(PositionTrades, LeaveWithTheirDay) {
  Account.Report(Order("a", kBuy, {Trade(5, 10)}));
  // The date moves on while the account has not been told, so the next report has to find out by
  // itself that the first trade is of an earlier day.
  Events.dtNow += 1;
  Account.Report(Order("b", kSell, {Trade(2, 12)}));  // before the day change was told
  EXPECT_EQ(Stock().TodayTrades().All().size(), 1);
  EXPECT_EQ(Stock().TradesHistory().size(), 1);
  Account.Position->DateChanged();
  EXPECT_EQ(Stock().TodayTrades().All().size(), 0);
  EXPECT_EQ(Account.Position->TradesCount(), 1);
  EXPECT_EQ(Stock().Statistics(), TTradeStatistics{});
  PositionTradeRec other = Stock().TradesHistory()[0];
  // A trade is found by its place too: with another one nothing is removed, with the right one the
  // history is empty.
  ++other.nPos;
  Account.Position->RemoveHistoryTrade(other);
  EXPECT_EQ(Account.Position->TradesCount(), 1);
  --other.nPos;
  Account.Position->RemoveHistoryTrade(other);
  EXPECT_EQ(Account.Position->TradesCount(), 0);
}

// As after a login at midnight: the server's next word on its time comes behind that on positions.
TEST_F(PositionTrades, StayWhenTheServerHasToldOfThemBeforeTheirDayBegins) {
  const auto tell = [&] {
    Account.Position->UpdateOpenPosition(Open(5, 10));
    AccountTotalPositionRec day = Daily(5, 10, 0, 0);
    day.Age = NextPositionAge(static_cast<int64_t>(Events.dtNow));
    Account.Position->UpdateDailyPosition(day);
  };
  // In the first round the day is still the one the server spoke of, and the figures stay. In the
  // second it has passed, and the intraday ones fall to zero while the consolidated ones remain.
  for (const int64_t expected : {5, 0}) {
    tell();
    if (expected == 0) Events.dtNow += 1;
    Account.Position->DateChanged();
    EXPECT_EQ(Stock().GetQtdOpenPosition(TPositionType::ptIntraday), expected);
    EXPECT_EQ(Stock().GetBuyQtdDaily(TPositionType::ptIntraday), expected);
    EXPECT_EQ(Stock().GetBuyQtdDaily(TPositionType::ptConsolidated), 5);
  }
}

// An order that is good until it is cancelled has traded yesterday, and goes on today.
TEST_F(PositionTrades, LeaveOutWhatAnOrderHasTradedBefore) {
  const KrellTradeRec yesterday = Trade(5, 10);
  KrellOrderRec order = Order("a", kBuy, {yesterday}, 20);
  Account.Report(order);
  Events.dtNow += 1;
  Account.Position->DateChanged();
  // First the old trade alone, then with a new one of 3. The 5 of yesterday are in both reports
  // and must count in neither.
  for (const std::vector<KrellTradeRec>& today : {std::vector<KrellTradeRec>{}, {Trade(3, 11)}}) {
    KrellOrderRec next = Order("a", kBuy, {yesterday}, 20);
    next.lstTrade.insert(next.lstTrade.end(), today.begin(), today.end());
    // The order keeps its first creation date, as it is still the same order.
    next.dtCreationDate = order.dtCreationDate;
    Account.Report(next);
    ASSERT_EQ(Stock().TodayTrades().All().size(), today.size());
  }
  EXPECT_EQ(Stock().TodayTrades().All().front().nQtd, 3);
  EXPECT_EQ(Stock().Statistics().nLotQtd, 3);
}

TEST_F(PositionTrades, CountNeitherAsGainNorAsLossWhatWasSoldForItsPrice) {
  for (int64_t quantity = 1; quantity <= 9; ++quantity) {
    SCOPED_TRACE(quantity);
    // The price has no exact binary form, so an average over two quantities can miss it by a
    // rounding error. Such a rest must not pass for a gain or a loss.
    Account.Report(Order("a" + std::to_string(quantity), kBuy, {Trade(quantity, 38.51), Trade(3, 38.51)}));
    Account.Report(Order("b" + std::to_string(quantity), kSell, {Trade(quantity + 3, 38.51)}));
    EXPECT_EQ(Stock().Statistics().nConsecutiveLoss, 0);
    EXPECT_EQ(Stock().Statistics().nConsecutiveGain, 0);
  }
}

TEST_F(PositionTrades, BeginWithWhatWasCarriedOver) {
  // With nothing known from before, the sale opens a short position and ends no operation.
  Account.Report(Order("a", kSell, {Trade(5, 11)}));
  EXPECT_EQ(Stock().Statistics().nNumberTrades, 0);
  AccountTotalPositionRec day = Daily(0, 0, 5, 11);
  // Now the same sale closes 5 that were carried over at 10, a gain of 1 each. The trades are
  // counted anew although none has come in.
  day.nConsolBuyQtd = 5;  // the server tells it later
  day.dConsolBuyAvgPrice = 10;
  Account.Position->UpdateDailyPosition(day);
  EXPECT_EQ(Stock().Statistics().nNumberTrades, 1);
  EXPECT_EQ(Stock().Statistics().nConsecutiveGain, 1);
  // At 12 the sale at 11 has lost, so the same operation changes from a gain to a loss.
  day.dConsolBuyAvgPrice = 12;  // the official price
  Account.Position->UpdateDailyPosition(day);
  EXPECT_EQ(Stock().Statistics().nConsecutiveLoss, 1);
}

TEST_F(PositionTrades, AreLeftOutOfReplays) {
  KrellOrderRec report = Order("a", kBuy, {Trade(5, 10), Trade(5, 11)});
  // This exchange marks the replay. Its trades stay out of the totals of the account, which are
  // left with one loss from 10 to 9.
  report.AssetID.nBolsa = 'r';
  Account.Report(report);
  Account.Report(Order("b", kBuy, {Trade(1, 10)}));
  Account.Report(Order("c", kSell, {Trade(1, 9)}));
  EXPECT_EQ(Account.Position->ConsecutiveLoss(), 1);
  EXPECT_EQ(Account.Position->TotalNumberTrades(), 1);
  // Empties the asset of the replay and leaves the two real trades alone.
  Account.Position->ClearReplay();
  EXPECT_EQ(Account.Position->GetPositionAsset(report.AssetID, 0)->TodayTrades().All().size(), 0);
  EXPECT_EQ(Stock().TodayTrades().All().size(), 2);
}

}  // namespace
}  // namespace kestro::test
