/*
 * Checks what the broker sends for new orders, changes, cancels, closings and reversals, and what
 * it refuses to send. A test logs in, passes a request to the broker and compares the messages in
 * the feed, the local order and strMessage. Sent and Feed.Take empty the feed, so each check sees
 * what has come since the last one, and leftovers of the setup have to be taken out first.
 * OpenOrder gives an order that the server has reported with an id, while Send leaves it without
 * one, which matters for cancelling.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "BrokerWorld.h"

namespace kestro::test {
namespace {

// Infinity passes a plain test for being above zero, and NaN fails every comparison, so the price
// checks try both.
constexpr double kInfinity = std::numeric_limits<double>::infinity();

TEST(BrokerOrders, LeaveAndTheirResultsComeBack) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    const TRoteamentoOrder* const order = world.Send(world.Order());
    ASSERT_NE(order, nullptr) << world.strMessage;
    EXPECT_EQ(world.strMessage, "");
    std::vector<KrellNewOrderRec> sent = world.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    ASSERT_EQ(sent.size(), 1U);
    EXPECT_EQ(sent[0].nBrokerID, kBroker);
    EXPECT_EQ(sent[0].strAccountID, "4711");
    // Both ids go out with the order; the message id is the one by which the results below find it
    // again.
    EXPECT_EQ(sent[0].nKestroID, order->KestroID());
    EXPECT_EQ(sent[0].nMessageID, order->MessageID());
    EXPECT_EQ(sent[0].dPrice, 30);
    EXPECT_EQ(sent[0].nQtd, 100);
    EXPECT_EQ(sent[0].strSenha.Reveal(), "digest");
    EXPECT_EQ(sent[0].TipoStop, TKrellStopType::Unknown);
    EXPECT_EQ(sent[0].dLossPrice, -1);

    // The result finds its order until it is final.
    KrellMessageResultRec result{.nBrokerID = kBroker, .nMessageID = order->MessageID()};
    // Neither of these codes is final, so the first result must not make the broker forget the
    // message before the second comes.
    for (const TOrderEventStatus code : {TOrderEventStatus::SentToMarket, TOrderEventStatus::Accepted}) {
      result.ResultCode = code;
      const TCorretora::TMessageOwner owner = world.Broker->NewMessageResult(result);
      EXPECT_EQ(owner.Order, order);
      EXPECT_EQ(owner.Account, world.Broker->GetAccountByID("4711"));
    }
    // An id that was never given out belongs to no account.
    EXPECT_EQ(world.Broker->NewMessageResult({.nMessageID = TMessageID{5}}).Account, nullptr);
  });
}

TEST(BrokerOrders, CarryAllThatWasAskedFor) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    // An order with a wallet needs this service as well. AreRefusedBeforeAnythingLeaves sends the
    // same wallet id without it and is turned down.
    world.Broker->ChangeServiceState(TBrokerConnectionService::csWallet,
                                     TBrokerConnectionState::hcsBrokerConnected);
    SendOrderRec request = world.Order(30, 5'000);
    request.AccDesc.strSubAccountID = "SUB";
    request.AccDesc.nWalletID = 5;
    request.nHedgeID = 3;
    request.nMaxFloor = 1'000;
    request.bifValidade = TOrderValidity::GoodTillDate;
    request.dtValidityDate = 45'100;
    request.Strategy = TKrellTradeStrategy::DayTrade;
    request.Side = TKrellOrderSide::Sell;
    const TRoteamentoOrder* const order = world.Send(request);
    ASSERT_NE(order, nullptr) << world.strMessage;
    const auto sent = world.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    ASSERT_EQ(sent.size(), 1U);
    EXPECT_EQ(sent[0].strSubAccountID, "SUB");
    EXPECT_EQ(sent[0].nWalletID, 5);
    EXPECT_EQ(sent[0].nHedgeID, 3);
    EXPECT_EQ(sent[0].nQtd, 5'000);
    EXPECT_EQ(sent[0].nMaxFloor, 1'000);
    EXPECT_EQ(sent[0].Validade, TOrderValidity::GoodTillDate);
    EXPECT_EQ(sent[0].dtValidityDate, 45'100);
    EXPECT_EQ(sent[0].TradeStrategy, TKrellTradeStrategy::DayTrade);
    EXPECT_EQ(sent[0].Side, TKrellOrderSide::Sell);
    // The local order has to remember these too, since cancelling by sub-account or wallet selects
    // orders by them.
    EXPECT_EQ(order->SubConta(), "SUB");
    EXPECT_EQ(order->WalletID(), 5);
  });
}

TEST(BrokerOrders, StopOrdersCarryTheirPriceAsLoss) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    SendOrderRec request = world.Order(30);
    request.TipoOrdem = TKrellOrderType::StopLimit;
    request.dStopPrice = 29.9;
    const TRoteamentoOrder* const order = world.Send(request);
    ASSERT_NE(order, nullptr) << world.strMessage;
    EXPECT_EQ(order->TipoStop(), TKrellStopType::StopLoss);
    const auto sent = world.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    ASSERT_EQ(sent.size(), 1U);
    // The local order says StopLoss, but the message leaves the type open and tells the stop by
    // its prices: the limit of 30 goes as dLossPrice, the trigger of 29.9 as dStopLossPrice.
    EXPECT_EQ(sent[0].TipoStop, TKrellStopType::Unknown);
    EXPECT_EQ(sent[0].dLossPrice, 30);
    EXPECT_EQ(sent[0].dStopLossPrice, 29.9);
  });
}

// Nothing leaves, no order is made, and the user learns why.
TEST(BrokerOrders, AreRefusedBeforeAnythingLeaves) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    // Gives the asset a tick of 0.01, so that 0.004 is rounded to 0 and counts as no price.
    // Without a description prices are not rounded at all.
    world.Market.Describe({.AssetID = kStock, .nTickSizeDenominator = 2, .sMinPriceIncrement = 0.01});
    // Proves all three for each case: no order is returned, nothing is in the feed and the account
    // has none. Then it gives back the message for the caller to compare.
    const auto refused = [&](SendOrderRec order) {
      EXPECT_EQ(world.Send(std::move(order)), nullptr);
      EXPECT_TRUE(world.Feed.Take().empty());
      EXPECT_EQ(world.Broker->GetAccountByID("4711")->GetOrderCount(false), 0U);
      return world.strMessage;
    };
    // -1 is in the list because it means "none" or "unchanged" in other requests, and must not
    // slip through as that here. 1e300 is finite and positive, and still no price.
    for (const double price : {0.0, 0.004, -5.0, -1.0, kInfinity, -kInfinity, std::nan(""), 1e300}) {
      EXPECT_EQ(refused(world.Order(price)), "Invalid price") << price;
      // The limit price of 30 is good, so the refusal can come from the stop price alone.
      SendOrderRec stop = world.Order(30);
      stop.TipoOrdem = TKrellOrderType::StopLimit;
      stop.dStopPrice = price;
      EXPECT_EQ(refused(stop), "Invalid price") << price << ": it would start at once, or never";
    }
    SendOrderRec order = world.Order();
    order.AccDesc.strAccountID = "1";
    EXPECT_EQ(refused(order), "Can not find account");
    order = world.Order();
    order.AccDesc.nWalletID = 5;
    EXPECT_EQ(refused(order), "No server connection") << "of the wallets";
    order = world.Order();
    order.TipoOrdem = TKrellOrderType::Funari;
    EXPECT_NE(refused(order), "") << "the broker doesn't take that type";
    // From here on the connection gets worse and is not restored, so cases that need a connected
    // broker belong above. Each state has its own message: first the broker is out of reach, then
    // the server.
    world.Broker->ChangeConnectionState(TBrokerConnectionState::hcsBrokerDisconnected, 0);
    EXPECT_EQ(refused(world.Order()), "No broker connection");
    world.Broker->ChangeConnectionState(TBrokerConnectionState::hcsDisconnected, 0);
    // Empties the feed of anything the change of state has put there, since refused expects it to
    // be empty.
    world.Feed.Take();
    EXPECT_EQ(refused(world.Order()), "No server connection");
  });
}

TEST(BrokerOrders, GoOutOnTheTick) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    // Looks at the first message in the feed. As Sent empties it, the next call sees its own order
    // and not this one.
    const auto sentPrice = [&](double price) {
      EXPECT_NE(world.Send(world.Order(price)), nullptr) << world.strMessage;
      return world.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER).at(0).dPrice;
    };
    EXPECT_EQ(sentPrice(30.123), 30.123) << "the server has not told of the asset";
    world.Market.Describe({.AssetID = kStock, .nTickSizeDenominator = 2, .sMinPriceIncrement = 0.01});
    // 30.123 is 3012.3 ticks of 0.01, which becomes 3012 ticks or 30.12.
    EXPECT_EQ(sentPrice(30.123), 30.12);
    // The local order must hold the rounded price as well, or it would differ from what the server
    // was told.
    EXPECT_EQ(world.Broker->GetAccountByID("4711")->OrdersToday().NewestFirst().front().Price(), 30.12);
  });
}

TEST(BrokerOrders, ChangesKeepWhatTheyDoNotName) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    SendOrderRec request = world.Order(30, 5000);
    request.nMaxFloor = 1000;
    request.bifValidade = TOrderValidity::GoodTillCancel;
    request.dtValidityDate = 45'100;
    world.OpenOrder("S1", request);
    // Fills in which order is meant, so that the calls below name just the new values.
    const auto change = [&](ChangeOrderRec order) {
      order.AccDesc = TAccountDescription::Create(kBroker, "4711");
      order.strClOrdID = "S1";
      return world.Broker->SendOrderChange(order, world.strMessage);
    };
    // Zero is an invalid price and not another way to leave it unchanged; a refused change sends
    // nothing.
    for (const double price : {0.0, kInfinity, std::nan("")}) {
      EXPECT_FALSE(change(
          {.dNewPrice = price, .dNewStopPrice = -1, .nNewQtd = -1, .nNewMaxFloor = -1, .dtNewDate = -1}));
      EXPECT_EQ(world.strMessage, "Invalid price") << price;
      EXPECT_TRUE(world.Feed.Take().empty());
    }
    // The broker offers no iceberg orders: their visible quantity stays.
    EXPECT_TRUE(
        change({.dNewPrice = 31, .dNewStopPrice = -1, .nNewQtd = -1, .nNewMaxFloor = 50, .dtNewDate = -1}))
        << world.strMessage;
    const auto sent = world.Sent<KrellNewOrderRec>(WM_KRELL_ORDER_CHANGE);
    ASSERT_EQ(sent.size(), 1U);
    EXPECT_EQ(sent[0].strClOrdID, "S1");
    EXPECT_EQ(sent[0].dPrice, 31);
    // The request said -1, which leaves the quantity as it was. Validity and date come from the
    // order too, because the message describes the whole order and not just the difference.
    EXPECT_EQ(sent[0].nQtd, 5000);
    EXPECT_EQ(sent[0].nMaxFloor, 1000);
    EXPECT_EQ(sent[0].Validade, TOrderValidity::GoodTillCancel);
    EXPECT_EQ(sent[0].dtValidityDate, 45'100);
  });
}

TEST(BrokerOrders, StopOrdersKeepAStopPriceWhenTheyChange) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    SendOrderRec request = world.Order(30);
    request.TipoOrdem = TKrellOrderType::StopLimit;
    request.dStopPrice = 29.5;
    world.OpenOrder("S1", request);
    const auto change = [&](double price, double stopPrice) {
      return world.Broker->SendOrderChange({.AccDesc = TAccountDescription::Create(kBroker, "4711"),
                                            .strClOrdID = "S1",
                                            .dNewPrice = price,
                                            .dNewStopPrice = stopPrice,
                                            .nNewQtd = -1,
                                            .nNewMaxFloor = -1,
                                            .dtNewDate = -1},
                                           world.strMessage);
    };
    // A good limit price does not make up for a stop price of 0.
    EXPECT_FALSE(change(31, 0));
    EXPECT_EQ(world.strMessage, "Invalid price");
    EXPECT_TRUE(world.Feed.Take().empty());
    ASSERT_TRUE(change(31, 30.5)) << world.strMessage;
    const auto sent = world.Sent<KrellNewOrderRec>(WM_KRELL_ORDER_CHANGE);
    ASSERT_EQ(sent.size(), 1U);
    EXPECT_EQ(sent[0].TipoOrdem, TKrellOrderType::StopLimit);
    EXPECT_EQ(sent[0].dPrice, 31);
    // The new trigger goes out in both fields, so they must not drift apart.
    EXPECT_EQ(sent[0].dStopPrice, 30.5);
    EXPECT_EQ(sent[0].dStopLossPrice, 30.5);
  });
}

TEST(BrokerOrders, ManyAreCancelledAtOnce) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    const auto account = TAccountDescription::Create(kBroker, "4711");
    const auto cancel = [&](TKrellOrderSide side) {
      return world.Broker->CancelOrders(
          {.AccDesc = account, .AssetID = kStock, .strPassword = "digest", .bosSide = side},
          world.strMessage);
    };
    // With nothing to cancel the answer is false with a reason, unlike below, where cancels are
    // already on their way.
    EXPECT_FALSE(cancel(TKrellOrderSide::Unknown));
    EXPECT_EQ(world.strMessage, "There are no open orders");

    world.OpenOrder("S1");
    world.OpenOrder("S2");
    SendOrderRec sell = world.Order();
    sell.Side = TKrellOrderSide::Sell;
    world.OpenOrder("S3", sell);
    SendOrderRec other = world.Order();
    other.AssetID.strTicker = "VALE3";
    world.OpenOrder("S4", other);
    // Has no id from the server, so it can't be named in a cancel yet and must not appear in the
    // counts below.
    ASSERT_NE(world.Send(world.Order()), nullptr);  // not reported yet
    world.Feed.Take();

    // Of the four reported orders S1 and S2 match. S3 is on the other side and S4 is of another
    // asset.
    EXPECT_TRUE(cancel(TKrellOrderSide::Buy));
    auto sent = world.Sent<KrellOrderCancelRec>(WM_KRELL_ORDER_CANCEL);
    ASSERT_EQ(sent.size(), 2U);
    EXPECT_EQ(sent[0].strClOrdID, "S2") << "the newest first";
    EXPECT_EQ(sent[1].strClOrdID, "S1");
    // Still true, since the orders are open, but a cancel that waits for its answer is not sent a
    // second time.
    EXPECT_TRUE(cancel(TKrellOrderSide::Buy)) << "they wait for their answers, and go out later";
    EXPECT_TRUE(world.Feed.Take().empty());

    // Takes no side or asset, so it reaches S3 and S4. S1 and S2 are left out because their
    // cancels are still unanswered.
    EXPECT_TRUE(world.Broker->CancelAllOrders(account, "digest", {}, world.strMessage));
    EXPECT_EQ(world.Sent<KrellOrderCancelRec>(WM_KRELL_ORDER_CANCEL).size(), 2U) << "S3 and S4";
  });
}

TEST(BrokerOrders, OnlyThoseThatAreMeantAreCancelled) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    // Without the wallet service the order of wallet 5 would be refused and never be opened.
    world.Broker->ChangeServiceState(TBrokerConnectionService::csWallet,
                                     TBrokerConnectionState::hcsBrokerConnected);
    const struct {
      const char *strClOrdID, *strSubAccountID;
      int64_t nWalletID;
      int32_t nHedgeID;
    } orders[] = {{"SUB", "A", 0, 0}, {"WALLET", "", 5, 0}, {"HEDGE", "", 0, 1}, {"PLAIN", "", 0, 0}};
    for (const auto& row : orders) {
      SendOrderRec order = world.Order();
      order.AccDesc.strSubAccountID = row.strSubAccountID;
      order.AccDesc.nWalletID = row.nWalletID;
      order.nHedgeID = row.nHedgeID;
      world.OpenOrder(row.strClOrdID, order);
    }
    // The order of the rows matters. An empty sub-account, wallet or hedge sets no limit, so the
    // PLAIN row would match all four orders if it came first. At the end the other three already
    // have their cancels, and one message is left. The Unknown side stands for both.
    for (const auto& row : orders) {  // the last one means all that are left
      EXPECT_TRUE(world.Broker->CancelOrders(
          {.AccDesc = TAccountDescription::Create(kBroker, "4711", row.strSubAccountID, row.nWalletID),
           .nHedgeID = row.nHedgeID,
           .AssetID = kStock,
           .strPassword = "digest",
           .bosSide = TKrellOrderSide::Unknown},
          world.strMessage));
      const auto sent = world.Sent<KrellOrderCancelRec>(WM_KRELL_ORDER_CANCEL);
      ASSERT_EQ(sent.size(), 1U) << row.strClOrdID;
      EXPECT_EQ(sent[0].strClOrdID, row.strClOrdID);
    }
  });
}

// The server has not given it an id yet.
TEST(BrokerOrders, ANewOrderIsCancelledOnceItIsKnown) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    TRoteamentoOrder* const order = world.Send(world.Order());
    ASSERT_NE(order, nullptr) << world.strMessage;
    world.Feed.Take();
    // True although nothing can leave yet: the wish to cancel is kept with the order.
    EXPECT_TRUE(world.Broker->CancelAllOrders(TAccountDescription::Create(kBroker, "4711"), "digest", {},
                                              world.strMessage));
    EXPECT_TRUE(world.Feed.Take().empty());
    // The report brings the id S1, and that sets off the cancel without another call. It carries
    // the password of the earlier request, which therefore had to be kept.
    world.Broker->GetAccountByID("4711")->NewOrderFull(world.Report(*order, "S1"));
    const auto sent = world.Sent<KrellOrderCancelRec>(WM_KRELL_ORDER_CANCEL);
    ASSERT_EQ(sent.size(), 1U);
    EXPECT_EQ(sent[0].strClOrdID, "S1");
    EXPECT_EQ(sent[0].strSenha.Reveal(), "digest");
  });
}

TEST(BrokerOrders, ClosingAPositionNeedsAPriceOrNone) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    // Sets up 100 bought shares, which a closing order has to sell.
    AccountOpenPositionRec bought;
    bought.nBrokerID = kBroker;
    bought.strAccountID = "4711";
    bought.AssetID = kStock;
    bought.apConsolidated = {.Side = TKrellOrderSide::Buy, .nQtd = 100};
    world.AnswerWithoutOrders();
    world.Broker->GetAccountByID("4711")->UpdateOpenPosition(bought);
    // Removes what the setup has sent, because the refusals below must leave the feed empty.
    world.Feed.Take();

    const auto zero = [&](double price) {
      return world.Broker->ZeroPosition({.AccDesc = TAccountDescription::Create(kBroker, "4711"),
                                         .AssetID = kStock,
                                         .strPassword = "digest",
                                         .nParcQtd = -1,
                                         .dPrice = price,
                                         .ptPositionType = TPositionType::ptUndefined},
                                        world.strMessage);
    };
    // -1 is missing here on purpose: it stands for no price, and the next test closes positions
    // with it.
    for (const double price : {0.0, -3.0, kInfinity, std::nan("")}) {
      EXPECT_EQ(zero(price), nullptr);
      EXPECT_EQ(world.strMessage, "Invalid price") << price;
    }
    EXPECT_TRUE(world.Feed.Take().empty());
    const TRoteamentoOrder* const closing = zero(31.5);
    ASSERT_NE(closing, nullptr) << world.strMessage;
    // The local order knows that it closes the position, though the message for this account says
    // NotClosing. In the shared account of the next test the message carries the type.
    EXPECT_EQ(closing->Closing(), TKrellClosingType::FullClosing);
    const auto sent = world.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    ASSERT_EQ(sent.size(), 1U);
    EXPECT_EQ(sent[0].Side, TKrellOrderSide::Sell);
    EXPECT_EQ(sent[0].nQtd, 100);
    EXPECT_EQ(sent[0].dPrice, 31.5);
    EXPECT_EQ(sent[0].TipoOrdem, TKrellOrderType::Limit);
    EXPECT_EQ(sent[0].octZero, TKrellClosingType::NotClosing);
    // The first order is still open for all 100. A second one would sell another 100 and leave the
    // account 100 short.
    EXPECT_EQ(zero(31.5), nullptr) << "one order closes it";
  });
}

// Traders share an account, which holds what all of them hold.
void Share(TBrokerWorld& world, const std::vector<std::string>& traders) {
  AccountDesc office = TBrokerWorld::Account("4711");
  office.utUserType = TUserType::utPropOffice;
  world.Broker->GetAccountByID("4711")->UpdateDefinition(office);
  std::vector<SubAccountDesc> subAccounts;
  for (const std::string& trader : traders)
    subAccounts.push_back({.strSubAccountID = trader, .bValid = true});
  world.Broker->GetAccountByID("4711")->UpdateSubAccountDefinition(subAccounts);
  // What these updates have sent is none of the caller's business, whose counts start from an
  // empty feed.
  world.Feed.Take();
}
// Reports a position at a price of 30. An empty trader means the account as a whole, which is not
// added up from the traders, so the caller has to report it as well.
void Hold(TBrokerWorld& world, const std::string& trader, TKrellOrderSide side, int64_t quantity) {
  AccountOpenPositionRec open;
  open.nBrokerID = kBroker;
  open.strAccountID = "4711";
  open.strSubAccountID = trader;
  open.AssetID = kStock;
  open.apConsolidated = {side, quantity, 30};
  world.AnswerWithoutOrders();
  world.Broker->GetAccountByID("4711")->UpdateOpenPosition(open);
}

// They close what is theirs, and no more of it than they mean and have.
TEST(BrokerOrders, ClosingAPositionLeavesThoseOfOthersAlone) {
  RunOnThread([] {
    using enum TKrellClosingType;
    // A asks for -1, all of it, and sends 40 as a full closing. B sends 30 of its 100. C asks for
    // 500 but has 100, so 100 go out, and as a quantity was named the type stays partial even
    // though nothing is left.
    const struct {
      const char* strSubAccountID;
      int64_t nHeld, nAsked, nSent;
      TKrellClosingType octZero;
    } rows[] = {{"A", 40, -1, 40, FullClosing},
                {"B", 100, 30, 30, SwingPartialClosing},
                {"C", 100, 500, 100, SwingPartialClosing}};
    TBrokerWorld world;
    world.LogIn();
    Share(world, {"A", "B", "C"});
    // The sum of the three traders, 40 + 100 + 100. An order for 240 would mean that the position
    // of the whole account was taken for that of one trader.
    Hold(world, "", TKrellOrderSide::Buy, 240);
    for (const auto& row : rows) Hold(world, row.strSubAccountID, TKrellOrderSide::Buy, row.nHeld);
    for (const auto& row : rows) {
      const ZeroOrderRec zero{.AccDesc = TAccountDescription::Create(kBroker, "4711", row.strSubAccountID),
                              .AssetID = kStock,
                              .strPassword = "digest",
                              .nParcQtd = row.nAsked,
                              .dPrice = -1,
                              .ptPositionType = TPositionType::ptUndefined};
      EXPECT_NE(world.Broker->ZeroPosition(zero, world.strMessage), nullptr) << world.strMessage;
      const auto sent = world.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
      ASSERT_EQ(sent.size(), 1U);
      // Without the sub-account the closing would not be booked to the trader who asked for it.
      EXPECT_EQ(sent[0].strSubAccountID, row.strSubAccountID);
      EXPECT_EQ(sent[0].nQtd, row.nSent);
      EXPECT_EQ(sent[0].octZero, row.octZero);
    }
  });
}

TEST(BrokerOrders, APositionIsTurnedRoundByTwiceItsQuantity) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    Share(world, {"A"});
    // The account is long while A is short, so side and quantity both show whose position was
    // used: from the account's it would be a sale of 600.
    Hold(world, "", TKrellOrderSide::Buy, 300);
    Hold(world, "A", TKrellOrderSide::Sell, 100);
    ASSERT_NE(world.Broker->ReversePosition({.AccDesc = TAccountDescription::Create(kBroker, "4711", "A"),
                                             .strSenha = "digest",
                                             .AssetID = kStock,
                                             .nParcQtd = -1,
                                             .ptPositionType = TPositionType::ptUndefined},
                                            world.strMessage, {}),
              nullptr)
        << world.strMessage;
    const auto sent = world.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    ASSERT_EQ(sent.size(), 1U);
    EXPECT_EQ(sent[0].strSubAccountID, "A");
    EXPECT_EQ(sent[0].Side, TKrellOrderSide::Buy);
    // 100 bought shares close the short position of A, and 100 more open the opposite one.
    EXPECT_EQ(sent[0].nQtd, 200);
    EXPECT_EQ(sent[0].octZero, TKrellClosingType::SwingInverting);
  });
}

TEST(BrokerOrders, IdsAreNeverGivenTwice) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    // An order of an earlier run that ran ahead of the clock
    TRoteamentoAccount& account = *world.Broker->GetAccountByID("4711");
    const TLocalOrderID first = world.Broker->GetNewKestroID(account);
    KrellOrderRec report;
    report.strClOrdID = "OLD";
    // One ahead of the last id given out, and so the very one that would come next.
    report.nKestroID = TLocalOrderID{IdValue(first) + 1};
    report.nMessageID = TMessageID{77};
    report.AssetID = kStock;
    report.nQtd = 1;
    report.dtCreationDate = report.dtLastUpdate = world.Events.m_dtNow;
    ASSERT_NE(account.NewOrderFull(report).Order, nullptr);
    // The reported order has taken first + 1, so the account must go on with first + 2.
    EXPECT_EQ(IdValue(world.Broker->GetNewKestroID(account)), IdValue(first) + 2);

    const TCorretora other(TBrokerID{13});
    // Dividing by this drops the last 14 digits of an id. What is left must be larger for broker
    // 14 than for the world's broker, so their ids lie in separate ranges even for the same
    // account.
    const int64_t range = 100'000'000'000'000;
    EXPECT_LT(IdValue(first) / range, IdValue(TCorretora(TBrokerID{14}).GetNewKestroID(account)) / range);
    // Message ids are smaller than the ids of orders and must stay positive within 32 bits, or a
    // request with the narrower field would cut them off.
    const int64_t id = IdValue(world.Broker->GetNewMessageID({}));
    EXPECT_GT(id, 0);
    EXPECT_LT(id, INT32_MAX) << "some requests carry 32 bits";
  });
}

}  // namespace
}  // namespace kestro::test
