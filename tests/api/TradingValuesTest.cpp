// With which values a host is told of orders and positions.
#include <cstring>

#include "api/ToldLines.h"
#include "api/TradingScene.h"
#include "core/KestroDateUtils.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using test::ToldLines;
using test::TradingHost;
using test::WaitFor;

constexpr const char16_t *kBroker = u"1000", *kTicker = u"PETR4", *kB = u"B";

class TradingValues : public test::TradingSession {};

TEST_F(TradingValues, TellOfAnOrderWithAllItsValues) {
  KnowPositions();  // later the login tells of nothing
  // ToldLines is shared by the tests and outlives them, so what earlier steps left there has to go
  // first.
  ToldLines::Forget();
  SetOrderChangeCallback(ToldLines::OnChange);
  SetOrderChangeCallbackV2(ToldLines::OnChangeV2);
  SetAccountCallback(ToldLines::OnAccount);
  // Cut to whole seconds, 12'345'678 becoming 12'345'000, so that the expected text ends in 000
  // and the update 7 ms later in 007.
  const standin::Moment now = standin::Now() / 1'000 * 1'000;
  // Nearly all values differ from each other, so that two fields which are mixed up show in the
  // text. What is left of the order is not given: it has to come out as 500 - 200 = 300.
  Routing.Report({.ticker = "VALE3",
                  .clOrdId = "C7",
                  .price = 61.5,
                  .stopPrice = 61.25,
                  .quantity = 500,
                  .filled = 200,
                  .average = 61.75,
                  .status = 1,
                  .side = 2,
                  .type = 4,
                  .validity = 1,
                  .created = now,
                  .updated = now + 7,
                  .localId = 77,
                  .text = "note"});
  // Milliseconds divided by those of a day give the date as a number of days. The first 20
  // characters reach up to and including the point before the milliseconds, to which 007 is added.
  // A date that is not set is day zero, 30/12/1899.
  const std::string date = FormatDateTime("dd/mm/yyyy hh:nn:ss.zzz", static_cast<double>(now) / 86'400'000),
                    updated = date.substr(0, 20) + "007", none = "30/12/1899 00:00:00.000";
  const std::string change =
                        "change VALE3:B 1000 500 200 300 2 61.5 61.25 61.75 77 StopLimit ACC1 TESTER C7 "
                        "PartiallyFilled " +
                        date + " note",
                    changeV2 =
                        "change V2 VALE3:B 1000 500 200 300 2 1 61.5 61.25 61.75 77 StopLimit ACC1 "
                        "TESTER C7 PartiallyFilled " +
                        date + " " + updated + " " + none + " " + none + " note";
  EXPECT_TRUE(ToldLines::Heard(change));
  EXPECT_TRUE(ToldLines::Heard(changeV2));

  // The functions tell the same, on this thread.
  for (const auto& ask :
       {std::function([] { return GetOrder(u"C7"); }), std::function([] { return GetOrderKestroID(77); })}) {
    // Compared right after the call and without waiting, because the callbacks run before the
    // function returns. The old callback comes before the V2 one.
    ToldLines::Forget();
    EXPECT_EQ(ask(), BX_OK);
    EXPECT_EQ(ToldLines::Lines(), (std::vector{change, changeV2}));
  }
  ToldLines::Forget();
  EXPECT_EQ(EnumerateAllOrders(&kAccount, 0, 0, ToldLines::OnListed), BX_OK);
  // With 1 instead of 0 the callback gets only what names the order, and all the other values are
  // zero.
  EXPECT_EQ(EnumerateAllOrders(&kAccount, 1, 0, ToldLines::OnListed), BX_OK);
  EXPECT_EQ(
      ToldLines::Lines(),
      (std::vector<std::string>{"listed VALE3:B 1000 ACC1: 77 C7 500 200 300 61.5 61.25 61.75 2 4 1 1 1899",
                                "listed VALE3:B 1000 ACC1: 77 C7 0 0 0 0 0 0 0 0 0 0 0"}));
  // Four blanks are room for four characters. The two of C7 are written to the front and the rest
  // stays blank.
  char16_t room[] = u"    ", other[] = u"C8";  // blanks make room for the server's id, a text names an order
  TConnectorOrderOut details{};
  details.OrderID = {0, 77, room};
  EXPECT_EQ(GetOrderDetails(&details), BX_OK);
  EXPECT_EQ(std::u16string(room), u"C7  ");
  // The buffer is no longer blank now but holds C7 with two blanks behind it, and this must still
  // be understood as the order's name.
  EXPECT_EQ(GetOrderDetails(&details), BX_OK) << "once more with the same record";
  details.OrderID.ClOrderID = other;
  // The record still has 77 as its number, so the text goes before the number when both are given.
  EXPECT_EQ(GetOrderDetails(&details), BX_NOT_FOUND);

  SetHistoryCallback(ToldLines::OnHistory);
  const std::u16string today = Utf16FromText(date.substr(0, 10));
  ToldLines::Forget();
  // The request can be refused at first, so it is repeated until it is taken.
  EXPECT_TRUE(WaitFor([&] { return GetOrders(u"ACC1", kBroker, today.c_str(), today.c_str()) == BX_OK; }));
  // A history line has the fields of a change without the final text. Leaving out the 6 characters
  // of "change" and the 5 of " note" makes 11.
  EXPECT_TRUE(ToldLines::Heard("history" + change.substr(6, change.size() - 11)));
  ToldLines::Forget();
  EXPECT_EQ(GetAccount(), BX_OK);
  EXPECT_EQ(ToldLines::Lines(), std::vector<std::string>{"account 1000 Stand-in broker ACC1 TESTER"});
}

// The block of GetPosition, value by value. Nothing in it is aligned.
class TBlock {
 public:
  // Takes over the block: copies its bytes and gives it back at once. The second number of the
  // header is the size of the whole block including the header, needed both for the copy and for
  // FreePointer. A null block leaves the object empty, with size 0.
  explicit TBlock(void* block) {
    int32_t header[2]{};
    if (!block) return;
    std::memcpy(header, block, sizeof header);
    m_Bytes.assign(static_cast<const char*>(block), static_cast<size_t>(header[1]));
    FreePointer(block, header[1]);
  }
  size_t Size() const { return m_Bytes.size(); }
  // Reads a value at the current offset and moves on by its size. memcpy is used because the
  // offset need not suit the type. Nothing is checked against the end, so the caller must know the
  // layout and compare Size() first. The result ends in a blank, so that values can simply be
  // joined.
  template <class T>
  std::string Take() {
    T value{};
    std::memcpy(&value, m_Bytes.data() + std::exchange(m_nAt, m_nAt + sizeof(T)), sizeof(T));
    return fmt::format("{} ", value);
  }
  std::string TakeText() {
    // A text is preceded by its length in two bytes. stoul ignores the blank that Take adds, so "4
    // " gives 4.
    const size_t size = std::stoul(Take<uint16_t>());
    return m_Bytes.substr(std::exchange(m_nAt, m_nAt + size), size) + " ";
  }

 private:
  std::string m_Bytes;
  size_t m_nAt = 0;
};

TEST_F(TradingValues, TellAPositionWithAllItsValues) {
  // Without a position the block is just its header of two 4-byte numbers.
  EXPECT_EQ(TBlock(GetPosition(u"ACC1", kBroker, kTicker, kB)).Size(), 8u) << "there is none";
  ASSERT_TRUE(TradingHost::Heard(Buy(300, 38.5), Filled));
  // What the server counts of the day, and of all days.
  Routing.Send(standin::BrokerMessage(1000, 25,
                                      test::Short("ACC1") + test::Short("") + test::Bytes(uint8_t{0}) +
                                          test::Short("PETR4") + "B" +
                                          test::Bytes(int64_t{310}, int64_t{100}, 38.25, 39.0, uint8_t{1},
                                                      uint8_t{1}, int64_t{500}, int64_t{50}, 30.0, 31.0)));
  TConnectorTradingAccountPosition position{};
  position.AccountID = kAccount;
  position.AssetID = kPetr;
  // The fill and the server's daily sums arrive independently and in no fixed order, so both must
  // have left their mark before anything is compared.
  ASSERT_TRUE(WaitFor([&] {
    return GetPositionV2(&position) == BX_OK && position.DailySellQuantity == 100 &&
           position.OpenQuantity > 0;
  }));
  EXPECT_EQ(position.OpenQuantity, 300);
  EXPECT_EQ(position.OpenAveragePrice, 38.5);
  EXPECT_EQ(position.OpenSide, 1);
  EXPECT_EQ(position.DailyAverageSellPrice, 39);
  EXPECT_EQ(position.DailyAverageBuyPrice, 38.25);
  // The server's 310 counts, not the 300 that were bought here.
  EXPECT_EQ(position.DailyBuyQuantity, 310);

  // What is in custody
  Routing.Send(
      standin::RoutingFrame(7, test::Bytes(uint16_t{1000}, uint8_t{100}) + test::Short("ACC1") +
                                   test::Bytes(uint8_t{1}) + test::Text("PETR4") + "B" +
                                   test::Bytes(int64_t{900}, int64_t{899}, int64_t{3}, int64_t{4}, int64_t{5},
                                               int64_t{6}, int64_t{7}, int64_t{8}, int64_t{9}, int32_t{21}) +
                                   test::Text("free") + test::Bytes(45'000.5, 45'001.5)));
  // 900 occurs only in the custody message, so it shows that this one has been taken in.
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.Quantity == 900; }));
  // The numbers sent for custody count upwards from 3, so a field that is off by one place shows
  // at once.
  EXPECT_EQ(position.QuantityD1, 3);
  EXPECT_EQ(position.QuantityD2, 4);
  EXPECT_EQ(position.QuantityD3, 5);
  EXPECT_EQ(position.QuantityBlocked, 6);
  EXPECT_EQ(position.QuantityPending, 7);
  EXPECT_EQ(position.QuantityAlloc, 8);
  EXPECT_EQ(position.QuantityProvision, 8 + 9) << "with what is allocated";
  EXPECT_EQ(position.QuantityDisp, 899);

  TBlock block(GetPosition(u"ACC1", kBroker, kTicker, kB));
  // 91 bytes are fixed: three numbers (12), three text lengths (6), the quantity (4), its price
  // (8), price and quantity for two sides (24), nine custody numbers (36) and a final byte. ACC1,
  // TESTER and PETR4 add 4, 6 and 5, which makes 106.
  ASSERT_EQ(block.Size(), 91u + 4 + 6 + 5);
  std::string values;
  for (int number = 0; number < 3; ++number) values += block.Take<int32_t>();
  for (int text = 0; text < 3; ++text) values += block.TakeText();
  values += block.Take<int32_t>();
  values += block.Take<double>();
  // The side sold comes first, 39 and 100, then the side bought, 38.25 and 310.
  for (int side = 0; side < 2; ++side) {
    values += block.Take<double>();
    values += block.Take<int32_t>();
  }
  // The second number is the size of the block itself, 106.
  EXPECT_EQ(values, "1 106 1000 ACC1 TESTER PETR4 300 38.5 39 100 38.25 310 ");
  values.clear();
  for (int custody = 0; custody < 9; ++custody) values += block.Take<int32_t>();
  // 17 is the provision together with what is allocated, 8 + 9, as in the record above.
  EXPECT_EQ(values + block.Take<uint8_t>(), "3 4 5 6 7 8 17 900 899 1 ");

  // Version 1 also looks at PositionType, which is still 0 here and not allowed. Version 0 has not
  // minded it above.
  position.Version = 1;
  EXPECT_EQ(GetPositionV2(&position), BX_OUT_OF_RANGE);
  position.PositionType = 2;
  EXPECT_EQ(GetPositionV2(&position), BX_OK);
  // Type 2 shows the sums of all days in the fields named after the day: 50 sold instead of 100,
  // and bought at 30 instead of 38.25.
  EXPECT_EQ(position.DailySellQuantity, 50);
  EXPECT_EQ(position.DailyAverageBuyPrice, 30);
  position.Version = 2;
  EXPECT_EQ(GetPositionV2(&position), BX_VERSION_NOT_SUPPORTED);
}

TEST_F(TradingValues, TellOfHistoriesPositionsAndTexts) {
  ToldLines::Forget();
  SetAccountCallback(ToldLines::OnAccount);
  SetHistoryCallback(ToldLines::OnHistory);
  SetOrderCallback(nullptr);
  // Put there before the line drops, so that the client meets the order when it connects again.
  Routing.Add({.ticker = "VALE3", .clOrdId = "C9", .price = 20, .localId = 9});
  Routing.DropLine();
  // Only the beginning is compared, since the rest of the line is not fixed by this test. Quantity
  // 100 with nothing filled leaves 100.
  EXPECT_TRUE(WaitFor([] {
    return std::ranges::any_of(ToldLines::Lines(), [](const std::string& line) {
      return line.starts_with("history VALE3:B 1000 100 0 100 1 20 ");
    });
  }));
  // Whoever asks for histories as a whole is not told of each order.
  SetOrderHistoryCallback([](TConnectorAccountIdentifier account) KCALL {
    ToldLines::Add(fmt::format("orders of {} {}", account.BrokerID, TextFromHost(account.AccountID)));
  });
  SetKrellResultCallback([](PKrellResult result) KCALL {
    ToldLines::Add(fmt::format("text {} {} {} {}", result->BrokerID, result->MessageType, result->Severity,
                               TextFromHost(result->Message)));
  });
  Buy(300, 38.5);
  EXPECT_TRUE(ToldLines::Heard("account 1000 Stand-in broker ACC1 TESTER"));  // its position has changed
  ToldLines::Forget();
  // The state has been reached before, so only a count above this one proves that the line is
  // back.
  const size_t connected = TradingHost::CountStates(1, 5);
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > connected; }));
  EXPECT_TRUE(ToldLines::Heard("orders of 1000 ACC1"));
  // Looked at only after the message about the account's orders was heard. Earlier the absence of
  // single orders would prove nothing.
  for (const std::string& line : ToldLines::Lines()) EXPECT_FALSE(line.starts_with("history")) << line;
  Routing.Send(
      standin::RoutingFrame(8, test::Bytes(uint16_t{1000}, uint8_t{3}, uint8_t{2}) + test::Text("hello")));
  EXPECT_TRUE(ToldLines::Heard("text 1000 3 2 hello"));
}

}  // namespace
}  // namespace kestro
