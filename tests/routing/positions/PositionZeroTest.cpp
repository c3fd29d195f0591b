// A position is closed once.
#include "routing/client/IKrellSession.h"
#include "routing/positions/PositionScene.h"
#include "support/NoWaiting.h"

namespace kestro::test {
namespace {

// Checks when a position may be closed, so that no second order closes it again. A test tells the
// account of positions, fills and orders and then asks whether closing is allowed or what quantity
// is still held. Event numbers, logins and ages decide which news is newer, so the order of the
// calls matters in nearly all tests. The helpers send a closing order under one local id and
// report on it under the same id. Some tests change the global login and its clock and put both
// back at the end.
class PositionZero : public TPositionTest {
 protected:
  bool CanZero() {
    // Emptied first, so that a message found later belongs to this question.
    m_strMessage.clear();
    return Account.Position->CanZeroPosition(kStock, 0, m_strMessage, TPositionType::ptUndefined, -1);
  }
  // The order that closes the position, as it is sent.
  TRoteamentoOrder& Zero() {
    // The order has its local id only; the id of the server comes with the first report. It is
    // first added to the orders and told to the position, then noted as the one that closes it.
    KrellNewOrderRec request;
    request.AssetID = kStock;
    request.nKestroID = TLocalOrderID{77};
    request.nMessageID = TMessageID{1};
    request.nQtd = 100;
    request.Side = kSell;
    TRoteamentoOrder& order = Account.Orders.Add(std::make_unique<TRoteamentoOrder>(Account, request, false));
    Account.Position->UpdateOrder(order, {});
    Account.Position->AddZeroPositionOrder(order);
    return order;
  }
  void Report(TRoteamentoOrder& order, KrellOrderRec report) {
    // The same local id as in the request, which ties the report to the order that was sent.
    report.nKestroID = TLocalOrderID{77};
    // The new fills are worked out from what the order had traded before, so this comes ahead of
    // its update.
    Account.Position->AddFills(kStock, NewFills(report, order.MostTradedQtd(), order.LastEventID()));
    Account.Orders.Update(order, [&] { order.UpdateOrder(report); });
    Account.Position->UpdateOrder(order, {});
  }

  std::string m_strMessage;
};

TEST_F(PositionZero, WaitsForTheOrderAndForThePositionThatFollows) {
  EXPECT_FALSE(CanZero());
  EXPECT_EQ(m_strMessage, "Não há operações para este ativo");
  Account.Position->UpdateOpenPosition(Open(100, 10, 1));
  EXPECT_TRUE(CanZero());

  TRoteamentoOrder& order = Zero();
  EXPECT_FALSE(CanZero());
  // No id of the server is known yet, so there is nothing that could be named for an abort.
  EXPECT_FALSE(Stock().CanAbortZeroOrder());
  // The two reports below then carry the events 11 and 12, against which the positions are
  // measured.
  m_nEvents = 10;
  KrellOrderRec report = Order("z", kSell, {}, 100);
  report.Status = TKrellOrderStatus::New;
  Report(order, report);  // its first report says only that it is there
  EXPECT_FALSE(CanZero());
  EXPECT_EQ(Stock().CanAbortZeroOrder(), "z");

  Report(order, Order("z", kSell, {Trade(100, 10)}));  // event 12
  EXPECT_FALSE(CanZero());                             // the position is still the old one
  // Event 11 lies before the trade, so this position does not contain the sale yet and must not
  // allow a second one.
  Account.Position->UpdateOpenPosition(Open(100, 10, 11));
  EXPECT_FALSE(CanZero());
  // Event 12 contains the sale. The wait is over, but now there is nothing left to close.
  Account.Position->UpdateOpenPosition(Open(0, 0, 12));
  EXPECT_FALSE(CanZero());
  EXPECT_EQ(m_strMessage, "Não há posição para este ativo");
  Account.Position->UpdateOpenPosition(Open(100, 10, 13));  // opened anew
  EXPECT_TRUE(CanZero());
}

// Sold today out of what was carried over: all of it is long, and the day is short.
TEST_F(PositionZero, CountsTheOrdersOfEarlierSessionsThatCloseTheDay) {
  AccountOpenPositionRec open = Open(100, 10, 1);
  // The day alone is 200 short while the whole is 100 long, so the two need orders on opposite
  // sides.
  open.apIntraday = {kSell, 200, 10};
  Account.Position->UpdateOpenPosition(open);
  KrellOrderRec closing = Order("z", kBuy, {}, 200);
  closing.octClosing = TKrellClosingType::IntradayClosing;
  Account.Report(closing);
  // The 200 being bought already cover the short day. They take nothing from the 100 of the whole
  // position, as the order is marked as closing the day only.
  EXPECT_EQ(Stock().GetQtdToClose(TPositionType::ptIntraday), 0);
  EXPECT_EQ(Stock().GetQtdToClose(TPositionType::ptConsolidated), 100);
}

// It was sent before this start, or by another program, and is to sell more now.
TEST_F(PositionZero, LeavesWhatAChangeIsToClose) {
  Account.Position->UpdateOpenPosition(Open(100, 10, 1));
  KrellOrderRec closing = Order("z", kSell, {}, 30);
  closing.octClosing = TKrellClosingType::PartialClosing;
  TRoteamentoOrder& order = Account.Report(closing);
  const auto left = [&] { return Stock().GetQtdToClose(TPositionType::ptUndefined); };
  EXPECT_EQ(left(), 70);
  // The wish counts before the server has agreed: 100 - 80 leaves 20. Otherwise the shares could
  // be sold twice once the change is accepted.
  ASSERT_TRUE(order.AddOrderChange(TMessageID{5}, 80, 10, 0));
  EXPECT_EQ(left(), 20);
  KrellOrderRec accepted = Order("z", kSell, {}, 30);  // it is on its way
  // The report still names the old 30, but the change is pending, so the larger quantity stays
  // reserved.
  accepted.ExecType = TKrellExecType::PendingReplace;
  Account.Report(accepted);
  EXPECT_EQ(left(), 20);
  // With the change refused the order is back at 30, and 70 are free again.
  order.EndRequest(TMessageID{5}, "refused");
  EXPECT_EQ(left(), 70);
}

// The line is lost before anybody here has said so, and what was on its way is still applied.
TEST_F(PositionZero, TrustsNothingThatWasToldOnALostLine) {
  constexpr uint64_t kNow = 77;
  // A position as it comes on the line of the given login.
  const auto tell = [this](uint64_t login) {
    AccountOpenPositionRec open = Open(100, 10);
    open.Age.nLogin = login;
    Account.Position->UpdateOpenPosition(open);
  };
  // The end of the list on that line. It is empty, so it adds no position of its own.
  const auto endList = [this](uint64_t login) {
    TPositionAge age = Open(0, 0).Age;
    age.nLogin = login;
    Account.Position->EndPositionList({TReportEndType::PositionEnd, {}, {}, age});
  };
  const auto isOld = [this] { return Account.Position->IsOld(&Stock(), m_strMessage); };
  // Kept, like the clock further down, because both are global and other tests use them.
  const uint64_t lost = g_nRoutingLogin;
  tell(lost);
  endList(lost);
  EXPECT_FALSE(isOld());
  // The login has changed and nobody has told the account. It must see from this alone that its
  // position is old.
  g_nRoutingLogin = kNow;
  const platform::BootTime before = g_ClockRoutingLogin.exchange(platform::BootClock::now());
  EXPECT_TRUE(isOld());
  Account.Position->AwaitPositions();
  // Late news of the lost login is applied, but neither the position nor the end of its list makes
  // the asset current again.
  tell(lost);
  EXPECT_TRUE(isOld());
  endList(lost);
  EXPECT_TRUE(isOld());
  // One position of the present login is enough, even before its list ends.
  tell(kNow);
  EXPECT_FALSE(isOld());
  g_nRoutingLogin = lost;
  g_ClockRoutingLogin = before;
}

// It was sold while nobody listened, or on another way.
TEST_F(PositionZero, HoldsNothingThatANewerListLacks) {
  const auto held = [this] { return Stock().GetQtdHeld(TPositionType::ptConsolidated); };
  AccountOpenPositionRec other = Open(50, 10);
  other.AssetID.strTicker = "VALE3";
  // Bought without a position being known, so the 100 held come from this fill alone.
  const TFill bought{.nQtd = 100, .Age = other.Age};
  Account.Position->AddFills(kStock, {bought});
  EXPECT_EQ(held(), 100);
  // A later age makes the list newer than the fill. The list names another asset only, so for this
  // one it says that there is nothing.
  other.Age = Open(50, 10).Age;
  Account.Position->EndPositionList({TReportEndType::PositionEnd, {other}, {}, Open(0, 0).Age});
  EXPECT_EQ(held(), 100) << "the list may be late";
  // Takes the waiting time away as long as it lives. After that the list is believed and the fill
  // is dropped.
  const test::TNoWaiting forPositions(TFillsAhead::PositionTime);
  EXPECT_EQ(held(), 0);
}

// No position comes for long. The back office says that the account had shares before.
TEST_F(PositionZero, BuysNothingBackThatLayInCustody) {
  KrellAccountPositionReturnRec custody;
  // The custody has 300 and no open position is known, so a sale of 200 may come out of these
  // shares.
  custody.lstPosition = {{.AssetID = kStock, .nQtd = 300}};
  Account.Position->UpdatePositionList(custody);
  Account.Position->AddFills(kStock, {{.nQtd = -200, .nEventID = 1, .Age = Open(0, 0).Age}});
  // Not -200, which would call for buying back shares that the account had before. The quantity is
  // in doubt instead, while the day by itself is 200 short.
  EXPECT_EQ(Stock().GetQtdHeld(TPositionType::ptConsolidated), 0);
  EXPECT_TRUE(Stock().IsInDoubt(TPositionType::ptConsolidated));
  EXPECT_EQ(Stock().GetQtdHeld(TPositionType::ptIntraday), -200);
  custody.lstPosition[0].nQtd = 100;  // it knows of the sale now
  Account.Position->UpdatePositionList(custody);
  // The custody alone settles nothing, whether it contains the sale or not. The open position
  // does, and ends the doubt.
  EXPECT_EQ(Stock().GetQtdHeld(TPositionType::ptConsolidated), 0);
  Account.Position->UpdateOpenPosition(Open(100, 10, 1));
  EXPECT_EQ(Stock().GetQtdHeld(TPositionType::ptConsolidated), 100);
  EXPECT_FALSE(Stock().IsInDoubt(TPositionType::ptConsolidated));
}

// The server has put the list together before the position that is known: it lacks what came later.
TEST_F(PositionZero, KeepsTheFillsThatAnOlderListLacks) {
  const auto held = [this] { return Stock().GetQtdHeld(TPositionType::ptConsolidated); };
  Account.Position->UpdateOpenPosition(Open(100, 10, 50));
  // Event 60 is later than the position of event 50, so it is still to be taken off: 100 - 40 =
  // 60.
  Account.Position->AddFills(kStock, {{.nQtd = -40, .nEventID = 60, .Age = Open(0, 0).Age}});
  EXPECT_EQ(held(), 60);
  // Event 40 is older than the known position. That the asset is not in this list therefore proves
  // nothing and must not clear it.
  AccountOpenPositionRec other = Open(50, 10, 40);
  other.AssetID.strTicker = "VALE3";
  Account.Position->EndPositionList({TReportEndType::PositionEnd, {other}, {}, Open(0, 0).Age});
  EXPECT_EQ(held(), 60);
  // Newer than 50 but still before the sale at 60, so the 40 are taken off this one as well.
  Account.Position->UpdateOpenPosition(Open(100, 10, 55));
  EXPECT_EQ(held(), 60);
}

// Its request was lost with the line, perhaps.
TEST_F(PositionZero, SaysThatNobodyKnowsWhatBecameOfTheOrder) {
  Account.Position->UpdateOpenPosition(Open(100, 10, 1));
  TRoteamentoOrder& order = Zero();
  EXPECT_FALSE(CanZero());
  // Only the beginning is compared, as more text may follow.
  EXPECT_EQ(m_strMessage.find("Olá Investidor! Sua ordem já foi enviada"), 0u) << m_strMessage;
  // The login is now later than the sending of the order, so nobody can tell whether the request
  // arrived. Closing stays forbidden, but the message changes.
  const platform::BootTime before = g_ClockRoutingLogin.exchange(platform::BootClock::now());
  EXPECT_FALSE(CanZero());
  EXPECT_EQ(m_strMessage.find("Ainda não se sabe se a corretora recebeu"), 0u) << m_strMessage;
  // The first report settles it: the order exists and is open.
  KrellOrderRec report = Order("z", kSell, {}, 100);
  report.Status = TKrellOrderStatus::New;
  Report(order, report);
  EXPECT_FALSE(CanZero());
  EXPECT_EQ(m_strMessage.find("Sua ordem de zeragem está aberta"), 0u) << m_strMessage;
  // The clock is global and goes back to what it was for the tests that follow.
  g_ClockRoutingLogin = before;
}

// Nobody knows whether to buy or to sell.
TEST_F(PositionZero, NeedsASide) {
  AccountOpenPositionRec open = Open(100, 10);
  // There is a quantity but no side, and that counts as no position.
  open.apConsolidated.Side = TKrellOrderSide::Unknown;
  Account.Position->UpdateOpenPosition(open);
  EXPECT_FALSE(CanZero());
  EXPECT_EQ(m_strMessage, "Não há posição para este ativo");
}

// Exchanges take no order that is worth less than so much. Where nobody knows a price, they decide.
TEST_F(PositionZero, ClosesCoinsUnlessTheyAreWorthTooLittle) {
  struct TCase {
    // The last price of the coin and the one given with the question. Zero for the first and -1
    // for the second mean that it is not known.
    double last, price;
    int64_t quantity;  // in tenths
    bool isEnough;
  };
  // 50 tenths are 5 coins. At 1 they are worth 5, which is too little, and at 3 they are worth 15,
  // which is enough. The given price goes before the last one: with 3 and 1 the value is 5 again.
  // With neither known the order is let through. The last case is worth 6'000'000'000, more than
  // 32 bits can hold.
  for (const TCase& expected : {TCase{1, -1, 50, false},
                                {1, 3, 50, true},
                                {3, 1, 50, false},
                                {0, -1, 10, true},
                                {0, 1, 50, false},
                                {60'000, -1, 1'000'000, true}}) {
    SCOPED_TRACE(testing::Message() << expected.last << ' ' << expected.price << ' ' << expected.quantity);
    AccountOpenPositionRec open = Open(expected.quantity, 1);
    open.AssetID = AddCoin(expected.last, 10);
    Account.Position->UpdateOpenPosition(open);
    EXPECT_EQ(Account.Position->CanZeroPosition(open.AssetID, 0, m_strMessage, TPositionType::ptUndefined,
                                                expected.price),
              expected.isEnough);
  }
}

TEST_F(PositionZero, IsFreeAgainOnceAnOrderEndedWithoutATrade) {
  Account.Position->UpdateOpenPosition(Open(100, 10, 5));
  TRoteamentoOrder& order = Zero();
  m_nEvents = 10;
  KrellOrderRec report = Order("z", kSell, {}, 100);
  // Rejected without a trade, so the position from before is still right and no newer one has to
  // be awaited.
  report.Status = TKrellOrderStatus::Rejected;
  report.dtCloseDate = Events.dtNow;
  Report(order, report);
  EXPECT_TRUE(CanZero());

  // Noted once more, the order blocks the closing again until it is deleted.
  Account.Position->AddZeroPositionOrder(order);
  EXPECT_FALSE(CanZero());
  Account.Position->DeleteOrder(order, true);
  EXPECT_TRUE(CanZero());
}

TEST_F(PositionZero, IsNotHeldUpByTheDayBefore) {
  Account.Position->UpdateOpenPosition(Open(100, 10, 5));
  TRoteamentoOrder& order = Zero();
  m_nEvents = 10;
  // Sold under event 11, so on the same day a position of a later or equal event would be awaited.
  Report(order, Order("z", kSell, {Trade(100, 10)}));
  Events.dtNow += 1;
  Account.Position->DateChanged();
  // The events of the new day begin again at 1. Measured against the 11 of yesterday, these
  // positions would look too old and the closing would stay blocked.
  Account.Position->UpdateOpenPosition(Open(0, 0, 1));
  Account.Position->UpdateOpenPosition(Open(100, 10, 2));
  const test::TNoWaiting forReports(TFillsAhead::ReportTime);
  EXPECT_TRUE(CanZero());
}

TEST_F(PositionZero, FollowsTheLastAwaitedCancel) {
  Account.Position->UpdateOpenPosition(Open(100, 10, 5));
  const KrellOrderRec working = Order("a", kSell, {}, 10);
  Account.Report(working);
  // Entered twice on purpose: one cancel has to be enough for both entries.
  Stock().AddToPendingCancelResponse("a");
  Stock().AddToPendingCancelResponse("a");
  Stock().SetPendingOrder(ZeroOrderRec{.AssetID = kStock});
  EXPECT_FALSE(CanZero());
  // The awaited cancel comes, but the account has others to cancel, so the closing is put off and
  // not lost.
  Account.bPendingCancels = true;  // and more to cancel
  KrellOrderRec cancelled = Order("a", kSell, {}, 10);
  cancelled.Status = TKrellOrderStatus::Canceled;
  cancelled.dtCloseDate = Events.dtNow;
  Account.Report(cancelled);
  EXPECT_EQ(Events.lstZeros.size(), 0);
  Account.bPendingCancels = false;
  Account.Report(cancelled);
  // Told a second time, the cancel must not send the closing again.
  Account.Report(cancelled);
  ASSERT_EQ(Events.lstZeros.size(), 1);
  EXPECT_EQ(Events.lstZeros[0].AssetID, kStock);
  EXPECT_TRUE(CanZero());
}

// It may have traded before, and turned the position by that.
TEST_F(PositionZero, TurnsThePositionOnceAfterTheLastAwaitedCancel) {
  struct TCase {
    // The quantity sold before the cancel arrives, the quantity of the wish and the one that is to
    // be passed on.
    int64_t nSold, nQtd, nReversed;  // -1: all; 0: nothing
    bool bInDoubt = false;           // then it is refused, which the user is told
  };
  // Out of 100, selling 30 leaves 120 of 150 still to do, while a wish for all stays -1. With 150
  // sold the position has already turned, and with 51 sold a wish for 50 is more than met: nothing
  // follows. In doubt the 50 are passed on unchanged.
  for (const TCase& wish : {TCase{0, -1, -1},
                            {30, -1, -1},
                            {0, 150, 150},
                            {30, 150, 120},
                            {150, -1, 0},
                            {51, 50, 0},
                            {100, 50, 50, true}}) {
    SCOPED_TRACE(testing::Message() << wish.nSold << ' ' << wish.nQtd);
    // The events are shared by all cases, unlike the account, which is new for each.
    Events.lstReverses.clear();
    TTestAccount account(Broker);
    account.Position->UpdateOpenPosition(Open(100, 10, 5));
    Stock(account).AddToPendingCancelResponse("a");
    Stock(account).SetPendingOrder(ReverseOrderRec{
        .AssetID = kStock, .nParcQtd = wish.nQtd, .ptPositionType = TPositionType::ptUndefined});
    // Event 1'000 lies behind the position of event 5, so the sale is taken off it. The event -1
    // is used for the case in doubt.
    if (wish.nSold > 0)
      account.Position->AddFills(
          kStock, {{.nQtd = -wish.nSold, .nEventID = wish.bInDoubt ? -1 : 1'000, .Age = Open(0, 0).Age}});
    EXPECT_TRUE(Events.lstReverses.empty());
    // Held by an optional, so that the waiting time is taken away for the case in doubt only and
    // lasts until the end of the round.
    std::optional<test::TNoWaiting> forPositions;
    if (wish.bInDoubt) forPositions.emplace(TFillsAhead::PositionTime);
    KrellOrderRec cancelled = Order("a", kSell, {}, 200);
    cancelled.Status = TKrellOrderStatus::Canceled;
    cancelled.dtCloseDate = Events.dtNow;
    // Reported twice, and still at most one reversal may follow.
    account.Report(cancelled);
    account.Report(cancelled);
    ASSERT_EQ(Events.lstReverses.size(), wish.nReversed != 0 ? 1 : 0);
    if (wish.nReversed == 0) continue;
    EXPECT_EQ(Events.lstReverses[0].nParcQtd, wish.nReversed);
  }
}

// The line was lost, or the list of orders begins anew: nothing is sent that nobody waits for any more.
TEST_F(PositionZero, ForgetsWhatWasToFollowTheCancels) {
  // Two ways in which the waiting ends: the closing orders are cleared, or all orders are.
  void (*const ends[])(TRoteamentoAccountPosition&) = {
      [](TRoteamentoAccountPosition& position) { position.ClearZeroOrders(false); },
      [](TRoteamentoAccountPosition& position) { position.ClearOrders(false); }};
  KrellOrderRec cancelled = Order("a", kSell, {}, 10);
  cancelled.Status = TKrellOrderStatus::Canceled;
  cancelled.dtCloseDate = Events.dtNow;
  for (const auto& end : ends) {
    for (const bool isReversal : {false, true}) {
      TTestAccount account(Broker);
      account.Position->UpdateOpenPosition(Open(100, 10, 5));
      Stock(account).AddToPendingCancelResponse("a");
      if (isReversal) {
        Stock(account).SetPendingOrder(ReverseOrderRec{.AssetID = kStock, .nParcQtd = -1});
      } else {
        Stock(account).SetPendingOrder(ZeroOrderRec{.AssetID = kStock});
      }
      // The wish is dropped before the cancel arrives, so the cancel finds nothing to set off.
      end(*account.Position);
      account.Report(cancelled);
    }
  }
  // Looked at after all four combinations, as the events gather over the loops.
  EXPECT_TRUE(Events.lstZeros.empty());
  EXPECT_TRUE(Events.lstReverses.empty());
}

TEST_F(PositionZero, FollowsTheCancelOfAnOrderInAnotherAsset) {
  Account.Position->UpdateOpenPosition(Open(100, 10, 5));
  KrellOrderRec report = Order("a", kSell, {}, 10);
  report.AssetID.strTicker = "PETR4F";
  // The order itself remembers for which asset it is cancelled. Without that its report would lead
  // to its own asset, where nothing waits.
  Account.Report(report).SetCancelingAssetID(kStock);
  Stock().AddToPendingCancelResponse("a");
  Stock().SetPendingOrder(ZeroOrderRec{.AssetID = kStock});
  // Built anew from the helper, so the other ticker has to be set again.
  report = Order("a", kSell, {}, 10);
  report.AssetID.strTicker = "PETR4F";
  report.Status = TKrellOrderStatus::Canceled;
  report.dtCloseDate = Events.dtNow;
  Account.Report(report);
  EXPECT_EQ(Events.lstZeros.size(), 1);
}

}  // namespace
}  // namespace kestro::test
