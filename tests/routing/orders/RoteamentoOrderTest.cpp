/*
 * Checks how an order's state follows from what is sent and what comes back, and how it is stored.
 * Request() and Report() describe the same order from the client's and the server's side, so a
 * test can start from either and go on with UpdateOrder() and NewMessageResult(). An added change
 * or cancel lays a provisional state over the reported one until it is answered or forgotten. The
 * later tests turn orders into bytes with Stored() or write the bytes by hand, to pin the layout
 * of the current version and of the first.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>

#include "OrderAccount.h"
#include "core/BufferUtilsU.h"
#include "core/FileUtilsU.h"
#include "core/Text.h"
#include "routing/orders/RoteamentoOrderU.h"

namespace kestro {
namespace {

using enum TKrellOrderStatus;

constexpr TDateTime kMorning = 45'000.5;
constexpr TMessageID kCreation{100}, kCancel{101}, kSecond{102};

KrellNewOrderRec Request() {
  return {.nMessageID = kCreation,
          .nKestroID = TLocalOrderID{7},
          .strSubAccountID = "sub",
          .AssetID = {"PETR4", 'B', 0},
          .dPrice = 30.5,
          .nQtd = 300,
          .TipoOrdem = TKrellOrderType::Limit,
          .Side = TKrellOrderSide::Buy,
          .TipoStop = TKrellStopType::Unknown};
}

// What the server makes of that order after `event` steps.
KrellOrderRec Report(int64_t event, TKrellOrderStatus status, int64_t traded = 0) {
  KrellOrderRec report;
  report.strSubAccountID = "sub";
  report.AssetID = {"PETR4", 'B', 0};
  report.strClOrdID = "C1";
  report.strOrderID = "X1";
  report.nMessageID = kCreation;
  report.nKestroID = TLocalOrderID{7};
  report.strMessage = "Server";
  report.dPrice = 30.5;
  report.nQtd = 300;
  report.TipoOrdem = TKrellOrderType::Limit;
  report.Side = TKrellOrderSide::Buy;
  report.Status = status;
  report.nCumQtd = traded;
  report.nLeavesQtd = 300 - traded;
  report.dtCreationDate = kMorning;
  // Dates count in days, so one event is 0.001 day or 86.4 seconds: a higher event is also a later
  // one.
  report.dtLastUpdate = kMorning + 0.001 * static_cast<double>(event);
  report.nEventID = event;
  report.nStrategyID = -1;
  report.nTaskID = -1;
  // One execution carries all that was traded so far, so a later report restates the fills rather
  // than adding to them.
  if (traded > 0) report.lstTrade = {{report.dtLastUpdate, 30.4, traded, TExecutionType::extTrade, "E1"}};
  return report;
}

KrellMessageResultRec Result(TMessageID id, TOrderEventStatus code, std::string text = "No") {
  return {.nMessageID = id, .ResultCode = code, .strMessage = std::move(text)};
}

class RoteamentoOrder : public testing::Test {
 protected:
  test::TOrderAccount m_Account;
};

TEST_F(RoteamentoOrder, GoesFromTheRequestToItsFills) {
  TRoteamentoOrder order(m_Account, Request(), false);
  EXPECT_EQ(order.Status(), ClientCreated);
  EXPECT_EQ(order.LeavesQtd(), 300);
  EXPECT_FALSE(order.IsReported());
  EXPECT_EQ(order.Checksum(), 0U);

  order.UpdateOrder(Report(1, New));
  EXPECT_EQ(order.ClOrdID(), "C1");
  EXPECT_FALSE(order.NewTrade());
  order.UpdateOrder(Report(2, PartiallyFilled, 100));
  EXPECT_TRUE(order.NewTrade());
  EXPECT_EQ(order.ExecutionList().size(), 1U);
  order.UpdateOrder(Report(1, New));  // late
  EXPECT_EQ(order.Status(), PartiallyFilled);
  // The time of the last update is compared first and the event id breaks a tie: event 1 loses to
  // event 2 at the same moment, but wins below once its time is a second later.
  KrellOrderRec sameMoment = Report(1, New);
  sameMoment.dtLastUpdate = order.LastUpdate();
  order.UpdateOrder(sameMoment);
  EXPECT_EQ(order.Status(), PartiallyFilled);
  sameMoment.dtLastUpdate += 1.0 / 86'400;  // an older event, but no older state
  order.UpdateOrder(sameMoment);
  EXPECT_EQ(order.Status(), New);
  EXPECT_TRUE(order.ExecutionList().empty());
}

TEST_F(RoteamentoOrder, IsUndecidedUntilItsLastRequestIsAnswered) {
  const auto isUndecided = [](const TRoteamentoOrder& order) {
    // With kNever as the limit even a request added a moment ago counts, so the answer does not
    // hang on how fast the test runs.
    return order.IsUndecidedSince(platform::kNever);
  };
  using Exec = TKrellExecType;
  for (const TMessageID answered : {kSecond, TMessageID::None}) {  // some servers name no request
    TRoteamentoOrder order(m_Account, Request(), false);
    EXPECT_TRUE(isUndecided(order));
    order.UpdateOrder(Report(1, BrokerSent));
    EXPECT_TRUE(isUndecided(order));
    order.UpdateOrder(Report(2, New));
    EXPECT_FALSE(isUndecided(order));

    ASSERT_TRUE(order.AddOrderChange(kSecond, 200, 31, -1));
    // After a change request the execution type decides, not the status: under the same
    // PartiallyFilled, a Trade or a late New leaves the request open and Replace settles it. Where
    // the server names requests, the first row is a fill under the id of the creation.
    struct {
      TKrellOrderStatus status;
      Exec type;
      TMessageID id;
      bool isDecided;
    } const reports[] = {
        {PartiallyFilled, Exec::Trade, answered == kSecond ? kCreation : answered, false},
        {PartiallyFilled, Exec::New, answered, false},  // of the order itself, late
        {PendingReplace, Exec::PendingReplace, answered, false},
        {PartiallyFilled, Exec::Trade, answered, false},
        {PartiallyFilled, Exec::Replace, answered, true},
    };
    int64_t event = 2;
    for (const auto& [status, type, id, isDecided] : reports) {
      KrellOrderRec report = Report(++event, status, 100);
      report.ExecType = type;
      report.nMessageID = id;
      order.UpdateOrder(report);
      EXPECT_EQ(isUndecided(order), !isDecided) << event;
    }

    // The refusal comes behind a fill.
    ASSERT_TRUE(order.AddCancel(kCancel));
    order.UpdateOrder(Report(++event, PartiallyFilled, 200));
    EXPECT_TRUE(isUndecided(order));
    // This answers the cancel by its id; the fill before it, under the creation's id, did not.
    order.EndRequest(kCancel, "Too late");
    EXPECT_FALSE(isUndecided(order));
  }
  // This order has sent no request of its own, so a pending cancel in the report leaves nothing to
  // wait for.
  EXPECT_FALSE(isUndecided(TRoteamentoOrder(m_Account, Report(1, PendingCancel)))) << "by another program";
}

TEST_F(RoteamentoOrder, IsAsItWasWhenARequestIsRefused) {
  TRoteamentoOrder order(m_Account, Report(2, PartiallyFilled, 100));
  const uint32_t checksum = order.Checksum();
  ASSERT_TRUE(order.AddCancel(kCancel));
  EXPECT_EQ(order.Status(), ClientCreated);
  EXPECT_EQ(order.Checksum(), checksum) << "the server knows nothing of it yet";
  EXPECT_EQ(order.PrevTradedQtd(), 100) << "no fill may be booked twice";
  // One request at a time: a change is turned down while the cancel is open, so kSecond means
  // nothing to the order in the next step.
  EXPECT_FALSE(order.AddOrderChange(kSecond, 200, 31, -1));

  order.NewMessageResult(Result(kSecond, TOrderEventStatus::RejectedBroker));  // of another request
  EXPECT_EQ(order.Status(), ClientCreated);
  // The matching refusal uncovers the status from before the cancel. Its text shows in
  // TextMessage() until the next report, while Message() keeps the server's.
  order.NewMessageResult(Result(kCancel, TOrderEventStatus::RejectedBroker, "Too late"));
  EXPECT_EQ(order.Status(), PartiallyFilled);
  EXPECT_FALSE(order.IsClosed());
  EXPECT_EQ(order.TextMessage(), "Too late");
  EXPECT_EQ(order.Message(), "Server");
  EXPECT_EQ(order.ChangingQtd(), -1);
  EXPECT_EQ(order.Checksum(), checksum);

  EXPECT_TRUE(order.AddOrderChange(kSecond, 200, 31, -1));
  EXPECT_EQ(order.ChangingPrice(), 31);
  order.UpdateOrder(Report(3, Filled, 300));
  EXPECT_EQ(order.TextMessage(), "Server");
}

TEST_F(RoteamentoOrder, LivesOnWhenARefusalComesAfterAReport) {
  TRoteamentoOrder order(m_Account, Report(1, New));
  order.AddCancel(kCancel);
  KrellOrderRec fill = Report(2, PartiallyFilled, 100);
  // The fill comes under the cancel's id and becomes the state that the refusal returns to; going
  // back to New would lose the 100 traded.
  fill.nMessageID = kCancel;
  order.UpdateOrder(fill);
  order.NewMessageResult(Result(kCancel, TOrderEventStatus::RejectedMarket));
  EXPECT_EQ(order.Status(), PartiallyFilled);
  EXPECT_FALSE(order.IsClosed());
}

// The server goes on saying that the refused request is on its way, while the next one gets lost.
TEST_F(RoteamentoOrder, CanBeCancelledAfterARefusalThoughTheNextRequestIsLost) {
  TRoteamentoOrder order(m_Account, Report(1, New));
  order.AddCancel(kCancel);
  KrellOrderRec pending = Report(2, PendingCancel);
  pending.nMessageID = kCancel;
  order.UpdateOrder(pending);
  EXPECT_FALSE(order.CanBeCancelled());
  order.NewMessageResult(Result(kCancel, TOrderEventStatus::RejectedMarket));
  EXPECT_TRUE(order.CanBeCancelled());
  order.AddCancel(kSecond);
  // Forgetting the second request leads back to the reported PendingCancel, so the order has to
  // remember that this first cancel was refused; otherwise it would seem to be on its way for
  // good.
  order.ForgetRequest();
  EXPECT_TRUE(order.CanBeCancelled());
}

TEST_F(RoteamentoOrder, IsNotCreatedWhenTheServerRefusesIt) {
  TRoteamentoOrder order(m_Account, Request(), false);
  order.NewMessageResult(Result(kCreation, TOrderEventStatus::SentToBroker, "Sent"));
  EXPECT_EQ(order.Status(), ClientCreated);
  order.NewMessageResult(Result(kCreation, TOrderEventStatus::BlockedByRisk, "Limit"));
  EXPECT_EQ(order.Status(), OrderNotCreated);
  EXPECT_TRUE(order.IsClosed());
  EXPECT_EQ(order.TextMessage(), "Limit");

  // The broker may refuse what its server has already taken; what is at the exchange stays there.
  for (const TKrellOrderStatus reported : {KrellCreated, BrokerSent, New}) {
    TRoteamentoOrder taken(m_Account, Request(), false);
    taken.UpdateOrder(Report(1, reported));
    taken.NewMessageResult(Result(kCreation, TOrderEventStatus::RejectedBroker));
    EXPECT_EQ(taken.IsClosed(), reported != New) << KrellOrderStatusToString(reported);
  }
}

TEST_F(RoteamentoOrder, KeepsWhatAReportLeavesOut) {
  KrellOrderRec report = Report(1, New);
  report.nHedgeID = 2;
  report.nStrategyID = 55;
  report.octClosing = TKrellClosingType::FullClosing;
  TRoteamentoOrder order(m_Account, report);
  report = Report(2, New);
  report.nHedgeID = 6;  // garbage only where there was none
  // This does not replace the 55, nor do Unknown and None below replace the closing type and the
  // local id.
  report.nStrategyID = -2;
  report.octClosing = TKrellClosingType::Unknown;
  report.nKestroID = TLocalOrderID::None;
  report.curBrokerage = {100'000'001};
  order.UpdateOrder(report);
  EXPECT_EQ(order.StrategyID(), 55);
  EXPECT_EQ(order.Closing(), TKrellClosingType::FullClosing);
  EXPECT_EQ(order.KestroID(), TLocalOrderID{7});
  EXPECT_EQ(order.HedgeID(), 0);
  EXPECT_FALSE(order.IsServerBrokerage());
}

// Worked out from the bytes of each value, apart from the code.
TEST_F(RoteamentoOrder, HasTheChecksumOfTheServer) {
  KrellOrderRec report = Report(1, New);
  // Two bytes in UTF-8 but a single one in the checksum, so it adds 199.
  report.strMessage = "\u00C7";  // 199
  report.dPrice = 0.1 + 0.2;
  // Adds up the bytes a value has in memory; the byte order cannot matter to a sum. For the
  // quantity 300, or 0x012C, that is 1 + 44 = 45.
  const auto bytes = [](auto value) {
    unsigned char raw[sizeof value];
    std::memcpy(raw, &value, sizeof value);
    uint32_t sum = 0;
    for (const unsigned char byte : raw) sum += byte;
    return sum;
  };
  const uint32_t ticker = 'P' + 'E' + 'T' + 'R' + '4' + 'B', ids = 'C' + '1' + 'X' + '1' + 199;
  // The 300 counts twice, as the quantity and as what is left of it. Subaccount, message id and
  // local id are not part of the sum.
  const uint32_t rest = ticker + ids + 2 /* type */ + 1 /* side */ + bytes(int64_t{300}) * 2 +
                        bytes(kMorning) + bytes(report.dtLastUpdate);
  TRoteamentoOrder order(m_Account, report);
  EXPECT_EQ(order.Checksum(), rest + bytes(0.1 + 0.2));
  // As a double, 0.1 + 0.2 is 0.30000000000000004. Version 3, that of the account, sums its bytes
  // as they are, while version 2 sums those of the rounded 0.3.
  order.UpdateProtocolVersion(2);
  EXPECT_EQ(order.Checksum(), rest + bytes(0.3));
}

TEST_F(RoteamentoOrder, TakesTheBrokerageOfItsAccount) {
  // Amounts are in ten-thousandths: WIN charges 1 per order and 0.25 per contract, so 4 contracts
  // cost 10'000 + 4 * 2'500 = 20'000.
  m_Account.m_Tables.m_lstBrokerageBMF.Add(
      "WIN", {.strPrefix = "WIN", .curOrder = {10'000}, .curContract = {2'500}});
  m_Account.m_Tables.m_lstBrokerageBMF.Add("Z24", {.strPrefix = "Z24", .curOrder = {20'000}, .sISSTax = 5});
  KrellOrderRec report = Report(1, Filled, 4);
  report.AssetID = {"WINQ25", 'F', 0};
  EXPECT_EQ(TRoteamentoOrder(m_Account, report).Brokerage(), Currency{20'000});
  report.AssetID.strTicker = "WINZ24";  // the last one that fits
  // Both entries fit WINZ24 and the later one counts alone: 20'000 plus 5 percent tax is 21'000.
  EXPECT_EQ(TRoteamentoOrder(m_Account, report).Brokerage(), Currency{21'000});
  report.curBrokerage = {5};
  EXPECT_EQ(TRoteamentoOrder(m_Account, report).Brokerage(), Currency{5});
  report.nCumQtd = 0;
  report.curBrokerage = {-10'000};
  // With nothing traded, a negative amount in the report ends as zero.
  EXPECT_EQ(TRoteamentoOrder(m_Account, report).Brokerage(), Currency{});
}

// ---- Stored form

std::string Stored(const TRoteamentoOrder& order) {
  TBinaryWriter writer;
  order.ToStream(writer);
  return writer.TakeBytes();
}

TEST_F(RoteamentoOrder, ComesBackFromAFileAsItWas) {
  KrellOrderRec report = Report(3, PartiallyFilled, 100);
  report.strMessage = std::string(300, 'x') + "ção";
  report.TradeStrategy = TKrellTradeStrategy::DayTrade;
  report.curBrokerage = {-10'000};
  report.nHedgeID = -1;
  report.strCrossID = "cross";
  report.cstVellundSource = TVellundSourceType::cstHedge;
  TRoteamentoOrder order(m_Account, report);
  order.AddCancel(kCancel);  // its fate is learnt from the server
  const std::string bytes = Stored(order);
  TBinaryReader reader(bytes);
  const TRoteamentoOrder loaded(m_Account, reader);
  EXPECT_EQ(reader.Remaining(), 0U);
  // The cancel is not stored, so the loaded order has the reported status and not ClientCreated.
  EXPECT_EQ(loaded.Status(), PartiallyFilled);
  EXPECT_EQ(loaded.Checksum(), order.Checksum());
  EXPECT_EQ(Stored(loaded), bytes);
  // Cut at each shorter length: part of a stored order must end in an exception, not in an order
  // with missing fields.
  for (size_t length = 0; length < bytes.size(); ++length) {
    TBinaryReader cut(std::string_view(bytes).substr(0, length));
    EXPECT_THROW(TRoteamentoOrder(m_Account, cut), EStreamError) << length;
  }
}

// Files may hold what was not refused when it was received.
TEST_F(RoteamentoOrder, ComesBackFromAFileWithPossibleDates) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  for (const TDateTime date : {kInfinity, -kInfinity, std::nan(""), 1e19, 2'958'465.0, -693'593.0}) {
    SCOPED_TRACE(date);
    KrellOrderRec report = Report(3, Filled, 300);
    const TDateTime created = report.dtCreationDate;
    report.dtLastUpdate = report.dtCloseDate = date;
    report.lstTrade = {{.dtDate = date, .dPrice = 20, .nQtd = 300}};
    const std::string bytes = Stored(TRoteamentoOrder(m_Account, report));
    TBinaryReader reader(bytes);
    const TRoteamentoOrder loaded(m_Account, reader);
    // The creation date takes the place of the impossible one, in the order and in its execution
    // alike.
    EXPECT_EQ(loaded.LastUpdate(), created);
    EXPECT_EQ(loaded.CloseDate(), created);
    EXPECT_EQ(loaded.GetLastTradeTime(), created);
  }
}

// Field by field, as it lies in files that are there already.
TEST_F(RoteamentoOrder, IsStoredInItsFixedForm) {
  TBinaryWriter writer;
  // A text is a two-byte length and then its bytes, with no terminator.
  const auto texts = [&](auto... values) {
    for (const std::string_view value : {std::string_view(values)...}) {
      writer.Write(static_cast<uint16_t>(value.size()));
      writer.WriteBytes(value);
    }
  };
  const auto codes = [&](auto... values) { (writer.Write(static_cast<uint8_t>(values)), ...); };
  // Each value is written at the width of its type, so the types named below are part of the
  // format: int64_t{8} takes eight bytes, int32_t{1} four.
  const auto numbers = [&](auto... values) { (writer.Write(values), ...); };
  codes(13);
  texts("PETR4", "B");
  codes(7);
  texts("sub", "C1", "X1", "Y1");
  numbers(30.5, int64_t{300});
  codes(1);
  numbers(kMorning + 9);
  codes(4, 2, 3);  // type, side, stop
  // These five differ, as do the texts above, so that two swapped fields would show.
  numbers(31.1, 31.2, 31.3, 31.4, 31.5);
  codes(200);
  numbers(uint32_t{1002}, int64_t{200}, int64_t{100}, 30.4);
  codes(PartiallyFilled);
  texts("a\xE7\xE3o");
  numbers(kMorning, kMorning + 1, 0.0, int64_t{7}, int64_t{12'500}, int64_t{50}, kMorning + 2);
  codes(1);
  numbers(int64_t{8}, int64_t{9});  // task, wallet
  codes(105, 1, 0);
  numbers(int64_t{55}, int64_t{-1}, int64_t{77});  // strategy, hedge id, event
  codes(2);
  texts("cross", "sender");
  codes(3);
  numbers(int32_t{1}, kMorning + 0.1, int64_t{100}, 30.4);
  codes(1);
  texts("E1");

  TBinaryReader reader(writer.Bytes());
  const TRoteamentoOrder order(m_Account, reader);
  // Writing the order back must give the same bytes, which also covers the fields that are not
  // looked at below.
  EXPECT_EQ(Stored(order), writer.Bytes());
  EXPECT_EQ(order.AssetID(), (TAssetIdentifier{"PETR4", 'B', 7}));
  EXPECT_EQ(order.SubConta() + order.ClOrdID() + order.OrderID() + order.SecondaryOrderID(), "subC1X1Y1");
  EXPECT_EQ(order.TextMessage(), "ação");
  EXPECT_EQ(order.Side(), TKrellOrderSide::Sell);
  EXPECT_EQ((std::vector{order.StopPrice(), order.StopLossPrice(), order.LossPrice(), order.StopGainPrice(),
                         order.GainPrice()}),
            (std::vector{31.1, 31.2, 31.3, 31.4, 31.5}));
  EXPECT_EQ((std::vector{order.Qtd(), order.LeavesQtd(), order.TradedQtd(), order.MaxFloor(), order.TaskID(),
                         order.WalletID(), order.StrategyID(), order.LastEventID()}),
            (std::vector<int64_t>{300, 200, 100, 50, 8, 9, 55, 77}));
  EXPECT_EQ(order.Brokerage(), Currency{12'500});
}

// The first 33 fields, which all versions have.
std::string OldFields(uint8_t version) {
  // The cut below counts on a report without trades and with empty cross and sender texts, which
  // then take only their two-byte lengths. If Report() filled one of them for a new order, the 58
  // + 4 bytes would no longer reach back to the right field.
  std::string bytes = Stored(TRoteamentoOrder(test::TOrderAccount(), Report(1, New)));
  // From the last queue event on: 8 + 1 + 8 + 8 + 1 + 1 + 1 + 8 + 8 + 8 + 1 + 2 + 2 + 1 and the count of 4.
  bytes.resize(bytes.size() - 58 - 4);
  bytes[0] = static_cast<char>(version);
  return bytes;
}

TEST_F(RoteamentoOrder, ReadsItsFirstVersion) {
  TBinaryWriter writer;
  writer.WriteBytes(OldFields(0));
  writer.Write(int32_t{1});
  writer.Write(kMorning);
  writer.Write(int32_t{-5});  // the quantity had 4 bytes
  writer.Write(30.5);
  writer.Write(uint8_t{0});
  writer.Write(uint16_t{0});
  TBinaryReader reader(writer.Bytes());
  const TRoteamentoOrder order(m_Account, reader);
  EXPECT_EQ(reader.Remaining(), 0U);
  // Version 0 has neither field, so the queue event falls back to the order's date and the task to
  // -1.
  EXPECT_EQ(order.LastQueueEvent(), order.Date());
  EXPECT_EQ(order.TaskID(), -1);
  ASSERT_EQ(order.ExecutionList().size(), 1U);
  // Negative, to show that the sign survives the widening from 4 to 8 bytes.
  EXPECT_EQ(order.ExecutionList()[0].nQtd, -5);
}

TEST_F(RoteamentoOrder, ReadsPacketsAndTheirContinuation) {
  // Such a packet has its own version, 9, with a two-byte count and eight-byte quantities, so it
  // can follow order fields of version 0.
  const auto executions = [](std::initializer_list<std::string_view> ids) {
    TBinaryWriter writer;
    writer.Write(uint8_t{9});
    writer.Write(static_cast<uint16_t>(ids.size()));
    for (const std::string_view id : ids) {
      writer.Write(kMorning);
      writer.Write(int64_t{1});
      writer.Write(30.5);
      writer.Write(uint8_t{0});
      writer.Write(static_cast<uint16_t>(id.size()));
      writer.WriteBytes(id);
    }
    return writer.TakeBytes();
  };
  TRoteamentoOrder order(m_Account, OldFields(0) + executions({"one"}));
  // The result is the number of bytes read: 3 of header, 27 + 5 for the first execution and 27 for
  // the one without an id make 62. Both join the execution already there.
  EXPECT_EQ(order.FromStreamExecution(executions({"12345", ""})), 62U);
  EXPECT_EQ(order.ExecutionList().size(), 3U);
  EXPECT_THROW(order.FromStreamExecution(executions({"12345"}).substr(0, 20)), EStreamError);
  // A count of zero empties the list instead of adding nothing to it.
  EXPECT_EQ(order.FromStreamExecution(executions({})), 3U);
  EXPECT_TRUE(order.ExecutionList().empty());
}

}  // namespace
}  // namespace kestro
