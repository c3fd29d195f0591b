// The first order in a ticker goes by all that is known of it, as later ones do.
#include "api/MarketScene.h"
#include "api/TradingScene.h"
#include "assets/TickerInfoFileU.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"
#include "routing/positions/ControlRiskStoreU.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using standin::StopBit;
using test::MarketHost;
using test::WaitFor;

// Set before the session, which reads it.
struct TMoneyLimit {
  // The limit is 200,000 reais for one order. With a dollar at 5, 500 x 10 x 5 = 25,000 passes and
  // 500 x 100 x 5 = 250,000 does not.
  TMoneyLimit() {
    TControlRisk limits;
    limits.bEnableBatchQty = true;
    limits.dBatchQty = 200'000;
    WriteControlRisk(RegistryPaths().strRoteamentoKey + "ControlRisk\\1000\\ACC1", limits);
  }
};

// An earlier version has kept the step that it assumed for one coin, and that the server has told for
// another.
struct TKeptCoins {
  // The two rows differ only in digits and step, so these alone decide how a kept coin is treated.
  // The file is simply one frame after another.
  TKeptCoins() {
    std::string file;
    for (const auto& [ticker, digits, step] : {std::tuple("DDD/USDT", 8, 1e-8), {"EEE/USDT", 2, 0.01}}) {
      file += TickerInfoToFrame({.AssetID = {ticker, 'Q', 0},
                                 .nTickSizeDenominator = digits,
                                 .sMinPriceIncrement = step,
                                 .dMinOrderIncrement = 0.01,
                                 .dQtdIncrement = 1,
                                 .strCurrency = "USDT"});
    }
    platform::WriteWholeFile(test::HomeFolder() + "/newInfoReg5.dat", file);
  }
};

// The order of the bases matters: C++ builds them from left to right, so the limit and the kept
// coins are in place before the session starts.
class FirstOrders : TMoneyLimit, TKeptCoins, public test::TradingSession {
 protected:
  FirstOrders() : TradingSession({{}}, "BFNOQ") {
    // What the host has heard outlives a test, and old lines would end the waits in Describe and
    // Watch too early.
    MarketHost::Forget();
    SetDailyCallback(OnDaily);
    SetAssetListInfoCallbackV2(MarketHost::OnInfo);
  }

  struct TTicker {
    std::string name;
    char exchange = 'B';
    double tick = 0.01;
    uint8_t currency = 1;      // of shares: BRL, USD
    std::string coin = "BRL";  // that a pair is traded in
  };
  // Type 4, used further down, is the one that goes with a stopPrice.
  struct TOrder {
    int type;  // market, limit
    double price;
    int64_t quantity;
    double stopPrice = 0;
  };

  static void KCALL OnDaily(TAssetIDRec asset, const char16_t* date, double open, double high, double low,
                            double close, double volume, double adjustment, double highest, double lowest,
                            double volumeBuyer, double volumeSeller, int32_t quantity, int32_t trades,
                            int32_t openContracts, int32_t quantityBuyer, int32_t quantitySeller,
                            int32_t tradesBuyer, int32_t tradesSeller) {
    // The exchange empties the slot, so the order is sent once, by the first day that has a price.
    // It goes out before that day is passed on to MarketHost, so s_nSentInside is set by the time
    // the day's line can be found.
    if (close != 0 && s_Inside.load()) s_nSentInside = s_Inside.exchange(nullptr)();
    MarketHost::OnDaily(asset, date, open, high, low, close, volume, adjustment, highest, lowest, volumeBuyer,
                        volumeSeller, quantity, trades, openContracts, quantityBuyer, quantitySeller,
                        tradesBuyer, tradesSeller);
  }

  // As a host that asks what a ticker is.
  void Describe(const TTicker& ticker) {
    // A tick of 0.01 becomes 100 and one of 5 becomes 50,000. It is rounded because 0.01 has no
    // exact binary form, and cutting the product could lose one.
    const std::string tick = StopBit(std::llround(ticker.tick * 10'000));
    Describe(ticker, {{11, "\x02"}, {12, tick}, {47, tick}});
  }
  void Describe(const TTicker& ticker, std::map<uint16_t, std::string> steps) {
    // merge leaves keys alone that are already there, so the caller's steps win and these values
    // only fill the gaps. That is how a test can replace the 1.0 of field 49 by 1e-8.
    steps.merge(std::map<uint16_t, std::string>{{1, {'\0'}},
                                                {9, StopBit(1)},
                                                {15, {static_cast<char>(ticker.currency)}},
                                                {49, test::Bytes(1.0)},
                                                {59, ticker.coin}});
    // The answer has to be laid out before the request that fetches it.
    Market.Answer({.name = ticker.name, .exchange = ticker.exchange, .information = std::move(steps)});
    EXPECT_EQ(RequestTickerInfo(Name(ticker).c_str(), Exchange(ticker).c_str()), BX_OK);
    EXPECT_TRUE(WaitFor([&] { return !MarketHost::Lines("info " + ticker.name).empty(); })) << ticker.name;
  }
  // And hears of its price.
  void Watch(const TTicker& ticker, double price) {
    const std::string name = ticker.name + ":" + ticker.exchange;
    EXPECT_EQ(SubscribeTicker(Name(ticker).c_str(), Exchange(ticker).c_str()), BX_OK);
    // The push is repeated until it is taken, as the subscription may not have reached the market
    // yet. Prices go in hundredths: 30 is sent as 3,000.
    EXPECT_TRUE(WaitFor([&] { return Market.PushDaily(name, {.close = std::llround(100 * price)}); }));
    EXPECT_TRUE(WaitFor([&] { return !MarketHost::Lines("daily " + name).empty(); })) << name;
  }
  // What a dollar is worth in reals, which limits are set in.
  void KnowRates() {
    // Both pairs are answered with result 1 on exchange N, while the rates that do get a price are
    // on O and Q.
    for (const std::string pair : {"USD/BRL", "BRL/USD"})
      Market.Answer({.name = pair, .exchange = 'N', .result = 1, .information = {{1, "\x01"}}});
    // Both the dollar and the coin USDT are worth 5 reais from here on, which the limits in the
    // tests are worked out with.
    for (const TTicker& rate : {TTicker{"USD/BRL", 'O'}, TTicker{"USDT/BRL", 'Q'}}) {
      Describe(rate);
      Watch(rate, 5);
    }
  }
  static int64_t Send(const TTicker& ticker, const TOrder& order) {
    // The request holds bare pointers into these strings, so they need names that live until
    // SendOrder returns; temporaries would be gone by then.
    const std::u16string name = Name(ticker), exchange = Exchange(ticker);
    const TConnectorAssetIdentifier asset{0, name.c_str(), exchange.c_str(), 0};
    const TConnectorSendOrder request{
        1, kAccount,    asset,           u"order password", static_cast<uint8_t>(order.type),
        1, order.price, order.stopPrice, order.quantity};
    return SendOrder(&request);
  }
  static std::u16string Name(const TTicker& ticker) { return Utf16FromText(ticker.name); }
  static std::u16string Exchange(const TTicker& ticker) { return {static_cast<char16_t>(ticker.exchange)}; }

  // Sent from the next callback that tells a price.
  static inline std::atomic<int64_t (*)()> s_Inside{nullptr};
  // Written inside a callback and read by the test, hence atomic.
  static inline std::atomic<int64_t> s_nSentInside{0};
};

TEST_F(FirstOrders, GoByWhatIsKnown) {
  constexpr int kMarket = 1, kLimit = 2;
  constexpr double kRefused = -1;
  KnowRates();
  // Prices are cut down to a step, not rounded to the nearest: 130,003 with a tick of 5 goes as
  // 130,000, though 130,005 is nearer. A market order has no price of its own and is measured by
  // the last one: 40 x 100 = 4,000 passes, 40 x 10,000 = 400,000 does not. Coins go through the
  // rate: 10,000 x 3 x 5 = 150,000 passes, 10,000 x 10 x 5 = 500,000 does not.
  const struct {
    TTicker ticker;
    double last;  // 0: the host has not subscribed to it
    TOrder order;
    double sent;
  } cases[] = {
      {{"PETR4"}, 30, {kLimit, 30.004, 100}, 30},
      {{"VALE3"}, 0, {kLimit, 30.004, 100}, 30},
      {{"WINZ26", 'F', 5}, 130'000, {kLimit, 130'003, 1}, 130'000},
      {{"ITUB4"}, 40, {kMarket, 0, 100}, 0},
      {{"BBAS3"}, 40, {kMarket, 0, 10'000}, kRefused},
      {{"AAPL", 'N', 0.01, 2}, 500, {kLimit, 500, 10}, 500},
      {{"MSFT", 'N', 0.01, 2}, 500, {kLimit, 500, 100}, kRefused},
      {{"BTC/USDT", 'Q', 0.01, 0, "USDT"}, 10'000, {kLimit, 10'000.004, 3}, 10'000},
      {{"ETH/USDT", 'Q', 0.01, 0, "USDT"}, 10'000, {kLimit, 10'000, 10}, kRefused},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.ticker.name);
    Describe(row.ticker);
    if (row.last != 0) Watch(row.ticker, row.last);
    // Requests pile up over the rows, so only growth beyond this count shows that the order of
    // this row has arrived.
    const size_t before = Routing.Requests().size();
    const int64_t id = Send(row.ticker, row.order);
    EXPECT_EQ(id > 0, row.sent != kRefused) << id;
    // A refused order never reaches the router, and waiting for it would fail the test.
    if (id <= 0) continue;
    ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() > before; }));
    EXPECT_EQ(Routing.Requests().back().price, row.sent);
    EXPECT_EQ(Routing.Requests().back().quantity, row.order.quantity);
  }
  // Nothing is known of it, not even its currency.
  EXPECT_LE(Send({"LTC/USDT", 'Q'}, {kLimit, 1'000, 1}), 0);
}

// What is assumed where the server tells no step would sell a coin for less.
TEST_F(FirstOrders, GoAtThePricesThatWereMeantUnlessTheServerTellsAStep) {
  constexpr double kLimit = 0.133456789, kStop = 0.123456789;
  // With 8 digits an increment of 1 comes out as 0.00000001 and one of 10,000 as 0.0001.
  const std::pair<uint16_t, std::string> digits{11, "\x08"}, ofPrices{12, StopBit(1)},
      ofOrders{47, StopBit(10'000)};
  // A step told for orders goes before the one for prices: 0.133456789 is cut to 0.1334 in the
  // first row. Without it, or when it is 0, the step for prices cuts after eight digits. Where
  // neither is told the price goes out as it was typed, and shares are treated like coins in this.
  const struct {
    TTicker ticker;
    std::map<uint16_t, std::string> steps;
    double limit, stop;
  } cases[] = {
      {{"AAA/USDT", 'Q', 0, 0, "USDT"}, {digits, ofPrices, ofOrders}, 0.1334, 0.1234},
      {{"BBB/USDT", 'Q', 0, 0, "USDT"}, {digits, ofPrices}, 0.13345678, 0.12345678},
      {{"CCC/USDT", 'Q', 0, 0, "USDT"}, {digits}, kLimit, kStop},
      {{"FFF/USDT", 'Q', 0, 0, "USDT"}, {digits, ofPrices, {47, StopBit(0)}}, 0.13345678, 0.12345678},
      {{"PETR4"}, {digits, ofPrices}, 0.13345678, 0.12345678},
      {{"VALE3"}, {digits}, kLimit, kStop},
  };
  KnowRates();
  // The orders must stay open, because each of them is changed afterwards.
  Routing.Plan({.answer = standin::OrderPlan::Accept});
  const auto send = [&](const TTicker& ticker) {
    int64_t id = 0;
    EXPECT_TRUE(WaitFor([&] {
      return (id = Send(ticker, {4, kLimit, 100, kStop})) > 0;
    }));  // rates are known
    EXPECT_TRUE(test::TradingHost::Heard(id, New));
    return id;
  };
  // Looks at the newest request, so it may be called only once the order or change in question has
  // arrived. The prices are compared exactly, which is what shows a cut in the last digit.
  const auto expectPrices = [&](double limit, double stop) {
    EXPECT_EQ(Routing.Requests().back().price, limit);
    EXPECT_EQ(Routing.Requests().back().stopPrice, stop);
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.ticker.name);
    Describe(row.ticker, row.steps);
    const int64_t id = send(row.ticker);
    expectPrices(row.limit, row.stop);
    const size_t before = Routing.Requests().size();
    // Both prices rise by exactly 1: the fractions must be cut as before, and the new values
    // cannot be mistaken for those of the first order.
    const TConnectorChangeOrder change{0,         kAccount, {0, id, nullptr}, u"order password", 1 + kLimit,
                                       1 + kStop, 100};
    EXPECT_EQ(SendChangeOrderV2(&change), BX_OK);
    ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() > before; }));
    expectPrices(1 + row.limit, 1 + row.stop);
  }

  // Neither coin is described here, so only the kept file can tell of them. The step of 1e-8 must
  // not be applied to DDD, whereas the 0.01 of EEE cuts the prices to 0.13 and 0.12.
  send({"DDD/USDT", 'Q'});
  expectPrices(kLimit, kStop);
  send({"EEE/USDT", 'Q'});
  expectPrices(0.13, 0.12);
}

TEST_F(FirstOrders, CloseLessThanAWholeCoinThoughNobodyKnowsItsDigits) {
  KnowRates();
  KnowPositions();
  const TTicker coin{"BTC/USDT", 'Q', 0, 0, "USDT"};
  // Only the size of a lot is told, no digits and no steps. 50,000,000 lots of 1e-8 make half a
  // coin, which must not count as nothing when the position is closed.
  Describe(coin, {{49, test::Bytes(1e-8)}});
  int64_t id = 0;
  ASSERT_TRUE(WaitFor([&] { return (id = Send(coin, {2, 1'000, 50'000'000})) > 0; }));
  // There is nothing to close until the fill has been heard.
  ASSERT_TRUE(test::TradingHost::Heard(id, Filled));
  const TConnectorZeroPosition close{0, kAccount, {0, u"BTC/USDT", u"Q", 0}, u"order password", 1'000, 0};
  EXPECT_TRUE(WaitFor([&] { return SendZeroPositionV2(&close) > 0; }));
}

// Nobody has to ask for a rate again: an order that passed an hour ago may be too large now.
TEST_F(FirstOrders, AndLaterOnesGoByTheRatesOfNow) {
  const TTicker share{"AAPL", 'N', 0.01, 2};
  const TOrder order{2, 500, 30};
  KnowRates();
  Describe(share);
  Watch(share, 500);
  EXPECT_GT(Send(share, order), 0);
  // A close of 2,000 is a dollar at 20 reais. The same order was worth 500 x 30 x 5 = 75,000
  // before and is worth 300,000 now, above the limit of 200,000.
  ASSERT_TRUE(Market.PushDaily("USD/BRL:O", {.close = 2'000}));
  // The new rate takes a moment to arrive; orders that still pass until then do no harm to the
  // test.
  EXPECT_TRUE(WaitFor([&] { return Send(share, order) <= 0; }));
}

// The short grace is the first base so that it is in force before the session is built.
class FirstOrdersAfterAWhile : test::TShortGrace, public FirstOrders {};

// Nobody has traded it yet: there are only offers to go by.
TEST_F(FirstOrdersAfterAWhile, GoByTheOffersOfNow) {
  const TTicker option{"PETRA30"};
  // Tells whether the market still holds the subscription, which outlasts UnsubscribeTicker for a
  // while.
  const auto isSent = [&] { return Market.Subscribed("tiny PETRA30:B"); };
  SetTinyBookCallback(MarketHost::OnTinyBook);
  Describe(option);
  for (const int price : {40, 50}) {
    // In the second round this waits for the old subscription to end. Without it the next wait
    // could be met by the old one, and no fresh subscription would be tested.
    EXPECT_TRUE(WaitFor([&] { return !isSent(); }));
    EXPECT_EQ(SubscribeTicker(u"PETRA30", u"B"), BX_OK);
    EXPECT_TRUE(WaitFor(isSent));
    // Offers are in hundredths: 40 is heard as 0.4 and 50 as 0.5.
    Market.PushTinyBook("PETRA30:B", false, {price, 10'000, 1});
    EXPECT_TRUE(MarketHost::Heard(fmt::format("best PETRA30:B {} 10000 1 elsewhere", price / 100.0)));
    if (price == 40) UnsubscribeTicker(u"PETRA30", u"B");
  }
  // A market order names no price and there is no last trade, so the offer is all it can be
  // measured by.
  EXPECT_GT(Send(option, {1, 0, 100}), 0);
}

TEST_F(FirstOrders, GoByWhatIsKnownInsideACallback) {
  Describe({"PETR4"});
  // Must be set before Watch, whose price sets it off. The lambda captures nothing because the
  // slot holds a plain function pointer.
  s_Inside = [] { return Send({"PETR4"}, {2, 30.004, 100}); };
  Watch({"PETR4"}, 30);
  EXPECT_GT(s_nSentInside, 0);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 1; }));
  // The tick is applied inside the callback as well: 30.004 goes out as 30.
  EXPECT_EQ(Routing.Requests().back().price, 30);
}

}  // namespace
}  // namespace kestro
