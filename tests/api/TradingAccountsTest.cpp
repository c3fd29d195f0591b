// Which accounts and sub-accounts a host sees.
#include "api/ToldLines.h"
#include "api/TradingScene.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using test::ToldLines;
using test::TradingHost;
using test::WaitFor;

// Plays a broker's messages to a host and checks what the host then reads back about accounts,
// sub-accounts, account details and orders. Routing sends the messages while the test runs on, so
// a test waits until a count or a value shows their effect before it looks at the rest.
// ManyAccounts starts with five accounts at two brokers and looks at paging and order;
// TradingAccounts takes the session as it comes and builds lists by hand, some with damaged
// messages. The final byte of an account or sub-account message tells whether it ends its list.
constexpr const char16_t *kPassword = u"order password", *kB = u"B";

class TradingAccounts : public test::TradingSession {};

class ManyAccounts : public test::TradingSession {
 protected:
  ManyAccounts()
      : TradingSession({{.accounts = {{.id = "A"}, {.id = "B"}, {.id = "C"}}},
                        {.id = 2000,
                         .name = "TWO",
                         .agent = 998,
                         .accounts = {{.id = "D"}, {.id = std::string(120, 'E')}}}}) {
    // The accounts become known only after the session has started, and the tests count on all
    // five: three at broker 1000 and two at 2000.
    EXPECT_TRUE(WaitFor([] { return GetAccountCount() == 5; }));
  }
};

TEST_F(ManyAccounts, AreListedInPieces) {
  std::vector<TConnectorAccountIdentifierOut> accounts(6);
  // Puts the ID's length behind its first letter, so that the 120 letters of the last account read
  // as "E120 2000".
  const auto nameOf = [&](size_t i) {
    return TextFromUtf16(std::u16string_view(accounts[i].AccountID, 1)) +
           std::to_string(accounts[i].AccountIDLength) + " " + std::to_string(accounts[i].BrokerID);
  };
  ASSERT_EQ(GetAccounts(0, 0, 6, accounts.data()), 5);
  std::vector<std::string> all;
  for (size_t i = 0; i < 5; ++i) all.push_back(nameOf(i));
  EXPECT_THAT(all, testing::ElementsAre("A1 1000", "B1 1000", "C1 1000", "D1 2000", "E120 2000"));
  EXPECT_EQ(accounts[4].AccountID[99], u'E');

  accounts.assign(6, {});
  // The numbers are the first account to take, the first slot to fill and the most to write. From
  // 3 on only D and E are left, so slots 1 and 2 are filled and 2 is answered, though 10 were
  // allowed.
  EXPECT_EQ(GetAccounts(3, 1, 10, accounts.data()), 2);
  EXPECT_EQ(nameOf(1), all[3]);
  EXPECT_EQ(nameOf(2), all[4]);
  EXPECT_EQ(accounts[0].BrokerID, 0);
  // A negative first account counts as 0 here, while GetSubAccounts refuses it once there are
  // sub-accounts.
  EXPECT_EQ(GetAccounts(-1, 0, 1, accounts.data()), 1);
  EXPECT_EQ(nameOf(0), all[0]);
  // The call is to fill slots 3 to 5 and reads the Version that the host has left in them. Slot 3
  // takes account A before slot 4 is refused, so an error does not mean an unchanged array.
  accounts[4].Version = 1;
  EXPECT_EQ(GetAccounts(0, 3, 3, accounts.data()), BX_VERSION_NOT_SUPPORTED);
  EXPECT_EQ(nameOf(3), all[0]) << "what came before stays";
  EXPECT_EQ(GetAccounts(5, 0, 1, accounts.data()), 0);
  EXPECT_EQ(GetAccounts(0, 0, -1, accounts.data()), 0);
  EXPECT_EQ(GetAccounts(0, -1, 1, accounts.data()), BX_INVALID_ARGS);
  EXPECT_EQ(GetAccounts(9, -1, 1, accounts.data()), BX_INVALID_ARGS) << "also where nothing would be written";
  EXPECT_EQ(GetAccounts(0, 0, 1, nullptr), BX_INVALID_ARGS);
}

// Whoever trades at the first account of a broker means the broker's first.
TEST_F(ManyAccounts, KeepTheOrderOfTheirBrokersLatestList) {
  // Three messages make up one list of broker 1000, and only that of A ends it. B is not named and
  // goes, F is new, and A falls from first to third; D and E of the other broker follow: CFADE.
  for (const char account : {'C', 'F', 'A'}) {
    const std::string text = '\1' + std::string(1, account), flags = {1, 1, account == 'A'};
    Routing.Send(standin::BrokerMessage(1000, 1, text + text + flags));
  }
  std::string names;
  EXPECT_TRUE(WaitFor([&] {
    TConnectorAccountIdentifierOut accounts[5] = {};
    names.clear();
    for (int32_t i = 0; i < GetAccounts(0, 0, 5, accounts); ++i)
      names += static_cast<char>(accounts[i].AccountID[0]);
    return names == "CFADE";
  })) << names;
}

TEST_F(TradingAccounts, KnowSubAccounts) {
  TConnectorAccountIdentifierOut none{};
  EXPECT_EQ(GetSubAccounts(&kAccount, -1, 0, 1, &none), 0) << "there are none yet";
  for (const char* const id : {"S1", "S2"}) {
    // Fills two bytes of the message: the second one behind "SUB" enables the sub-account, the
    // final one ends the list. So S1 comes disabled and S2 enabled, which the flags 1 and 3 show
    // below.
    const bool isLast = id[1] == '2';
    Routing.Send(standin::BrokerMessage(
        1000, 11,
        test::Short("ACC1") + test::Short(id) + std::string("\0\3", 2) + "SUB" +
            test::Bytes(uint8_t{1}, uint8_t{isLast}, int32_t{1}, uint8_t{1}, uint8_t{isLast})));
  }
  ASSERT_TRUE(WaitFor([&] { return GetSubAccountCount(&kAccount) == 2; }));
  std::vector<TConnectorAccountIdentifierOut> accounts(2);
  EXPECT_EQ(GetSubAccounts(&kAccount, 1, 0, 5, accounts.data()), 1);
  EXPECT_EQ(TextFromUtf16(std::u16string_view(accounts[0].SubAccountID, 2)), "S2");
  EXPECT_EQ(TextFromUtf16(std::u16string_view(accounts[0].AccountID, 4)), "ACC1");
  EXPECT_EQ(GetSubAccounts(&kAccount, 5, 0, 1, accounts.data()), 0);
  EXPECT_EQ(GetSubAccounts(&kAccount, 0, 0, -1, accounts.data()), 0);
  EXPECT_EQ(GetSubAccounts(&kAccount, -1, 0, 1, accounts.data()), BX_INTERNAL_ERROR);

  TConnectorAccountIdentifier sub{0, 1000, u"ACC1", u"S1", 0};
  EXPECT_EQ(GetSubAccountCount(&sub), BX_NOT_MASTER_ACCOUNT);
  TConnectorAccountDetails details{};
  char16_t names[3][20]{};
  details.AccountID = sub;
  details.BrokerName = names[0];
  details.BrokerNameLength = 2;  // too little for "SIM"
  details.OwnerName = names[1];
  details.OwnerNameLength = 6;
  details.SubOwnerNameLength = 20;  // of no buffer
  // The lengths go in as the room there is and come back as the length of the name. SIM does not
  // fit in 2, so names[0] stays empty instead of taking a part of it, yet the call succeeds and
  // answers 3.
  EXPECT_EQ(GetAccountDetails(&details), BX_OK);
  EXPECT_EQ(TextFromUtf16(names[0]) + TextFromUtf16(names[1]), "TESTER");
  EXPECT_EQ(details.BrokerNameLength, 3);
  EXPECT_EQ(details.SubOwnerNameLength, 3);
  EXPECT_EQ(details.AccountFlags, 1u) << "it is not enabled";
  details.AccountID.SubAccountID = u"S2";
  EXPECT_EQ(GetAccountDetails(&details), BX_OK);
  EXPECT_EQ(details.AccountFlags, 3u);

  const TConnectorSendOrder order{1, details.AccountID, kPetr, kPassword, 2, 1, 38.5, 0, 100};
  const int64_t id = SendOrder(&order);
  ASSERT_TRUE(TradingHost::Heard(id, Filled));
  EXPECT_EQ(Routing.Requests().back().subAccount, "S2");
  ASSERT_TRUE(TradingHost::Heard(Buy(200, 38.5), Filled));
  const auto count = [](const char16_t* subAccount) {
    const TConnectorAccountIdentifier account{0, 1000, u"ACC1", subAccount, 0};
    // Without this the lines of the previous call would be counted again.
    ToldLines::Forget();
    EXPECT_EQ(EnumerateAllOrders(&account, 0, 0, ToldLines::OnListed), BX_OK);
    return ToldLines::Lines().size();
  };
  // Without a sub-account the answer covers the account's own order and that of S2; with one, its
  // own orders alone.
  EXPECT_EQ(count(nullptr), 2u);
  EXPECT_EQ(count(u"S2"), 1u);
  EXPECT_EQ(count(u"S1"), 0u);
}

// What could not be read is not gone.
TEST_F(TradingAccounts, KeepWhatADamagedListMayHaveNamed) {
  using standin::BrokerMessage, standin::Cut;
  const auto account = [](const char* id, uint8_t isLast) {
    return BrokerMessage(
        1000, 1, test::Short(id) + test::Short("TESTER") + test::Bytes(uint8_t{1}, uint8_t{1}, isLast));
  };
  // ACC1 is known already, and its message here cannot be read. The list may have named it, so it
  // stays beside ACC2 and ACC3.
  Routing.Send(account("ACC2", 0) + Cut(account("ACC1", 0)) + account("ACC3", 1));
  EXPECT_TRUE(WaitFor([] { return GetAccountCount() == 3; }));
  // Here the damaged message is the one that would end the list: ACC4 joins the three, and none of
  // them goes.
  Routing.Send(account("ACC4", 0) + Cut(account("ACC1", 1)));
  EXPECT_TRUE(WaitFor([] { return GetAccountCount() == 4; }));

  const auto sold = [](const char16_t* ticker) {
    TConnectorTradingAccountPosition position{};
    position.AccountID = kAccount;
    position.AssetID = {0, ticker, kB, 0};
    return GetPositionV2(&position) == BX_OK ? position.DailySellQuantity : -1;
  };
  const auto position = [](const char* ticker, int64_t quantity) {
    return BrokerMessage(1000, 25,
                         test::Short("ACC1") + test::Short("") + test::Bytes(uint8_t{1}) +
                             test::Short(ticker) + "B" +
                             test::Bytes(int64_t{0}, quantity, 0., 39., uint8_t{1}, uint8_t{1}, int64_t{0},
                                         quantity, 0., 39.));
  };
  const std::string end = BrokerMessage(1000, 10, test::Short("ACC1") + test::Bytes(uint8_t{4}));
  Routing.Send(position("PETR4", 100) + position("VALE3", 100) + end);
  ASSERT_TRUE(WaitFor([&] { return sold(u"PETR4") == 100 && sold(u"VALE3") == 100; }));
  Routing.Send(Cut(position("PETR4", 200)) + position("VALE3", 200) + end);
  // VALE3 comes behind the damaged message, so its 200 shows that the host is past that one. PETR4
  // must then still have 100, not the -1 of a position that cannot be read.
  ASSERT_TRUE(WaitFor([&] { return sold(u"VALE3") == 200; }));
  EXPECT_EQ(sold(u"PETR4"), 100);

  const auto subAccount = [](const char* id, uint8_t isLast) {
    return BrokerMessage(1000, 11,
                         test::Short("ACC1") + test::Short(id) + std::string("\0\3", 2) + "SUB" +
                             test::Bytes(uint8_t{1}, uint8_t{1}, int32_t{1}, uint8_t{1}, isLast));
  };
  Routing.Send(subAccount("S1", 0) + subAccount("S2", 1));
  ASSERT_TRUE(WaitFor([&] { return GetSubAccountCount(&kAccount) == 2; }));
  // Counted before the line drops, or the state of the earlier login would pass for the new one.
  const size_t connected = TradingHost::CountStates(1, 5);
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > connected; }));
  // The first list after a login replaces all that came before, and so do permissions.
  Routing.Send(Cut(subAccount("S1", 0)) + subAccount("S3", 1));
  // S1 and S2 from before the login stay because of the damaged message, and S3 is new.
  EXPECT_TRUE(WaitFor([&] { return GetSubAccountCount(&kAccount) == 3; }));
  Routing.Send(subAccount("S5", 0) + Cut(subAccount("S6", 1)));
  EXPECT_TRUE(WaitFor([&] { return GetSubAccountCount(&kAccount) == 4; }));
  const std::vector<std::string> broker = standin::BrokerFrames({});
  Routing.Send(Cut(broker[2]) + broker[3] + broker[4] + broker[5] + subAccount("S4", 1));
  // S4 was sent last, so the fifth sub-account shows that the damaged frame and those behind it
  // have been taken before the order leaves.
  ASSERT_TRUE(WaitFor([&] { return GetSubAccountCount(&kAccount) == 5; }));
  EXPECT_TRUE(TradingHost::Heard(Buy(100, 38.5), Filled));
}

}  // namespace
}  // namespace kestro
