/*
 * Tests how order baskets are stored, read back and checked. The storage tests put bytes in the
 * user's basket file or let one TOrderBasketManager save, then make a new manager and compare what
 * its Baskets() holds; WriteFile and OldRecord produce the two formats with known values for the
 * checks to find. The last two tests use a whole routing manager, where quotes and broker
 * descriptions change the verdict on a basket. A manager must have saved or gone out of scope
 * before the next one reads.
 */
#include "core/FileUtilsU.h"
#include "core/Text.h"
#include "platform/Files.h"
#include "records/RecordText.h"
#include "routing/manager/ManagerWorld.h"
#include "routing/manager/OrderBasketU.h"

// Orders that users keep in order to send them together.
namespace kestro {
namespace {

using test::kBroker;
using test::kPetr;
using test::TManagerWorld;

constexpr char kFile[] = "BasketsData2.datd", kOldFile[] = "BasketsData.datd";

// Gives the fields values that are easy to tell apart, so that one lost or swapped on its way
// through the file changes the result of Text. The quantity of 5,000,000,000 does not fit in 32
// bits, and the holder's name needs more than ASCII.
BasketOrdersRec Order(const std::string& ticker = "PETR4") {
  BasketOrdersRec order;
  order.strAgent = "3";
  order.AssetID = {ticker, 'B', 0};
  order.AccDesc = TAccountDescription::Create(kBroker, "ACC1", "S1", -5);
  order.AccDesc.strTitular = "Ação €";
  order.AccBuyer = TAccountDescription::Create(TBrokerID{2}, "BUY", "B1", 6);
  order.AccSeller = TAccountDescription::Create(TBrokerID{3}, "SELL", "S1", 7);
  order.Qtd = 5'000'000'000;
  order.Price = 10.5;
  order.TipoOrdem = TKrellOrderType::Limit;
  order.Side = TKrellOrderSide::Sell;
  order.Validade = TOrderValidity::GoodTillDate;
  order.dtValidityDate = 45'678;
  order.dLossPrice = 1;
  order.dStopPrice = 2;
  order.dGainPrice = 3;
  order.dStopGainPrice = 4;
  order.TipoStop = TKrellStopType::Start;
  order.Total = 5;
  order.Strategy = TKrellTradeStrategy::DayTrade;
  order.MessageResult = TOrderEventStatus::Accepted;
  order.Status = TKrellOrderStatus::Rejected;
  order.bNewOrder = true;
  order.ClOrdID = "X1";
  order.MessageID = TMessageID{-2};
  order.strValidateMsg = "Why";
  order.strStrategy = "Gain";
  order.sotBestOffer = 9;
  order.strOperatorID = "Op";
  order.strDeskID = "Desk";
  order.strMemoID = "Memo";
  return order;
}

// Without waiting for the disk.
void Put(const char* name, std::string_view bytes) {
  const std::string path = TUserFile(name).Path();
  // A test may write here before anything else has made the folder.
  platform::CreateFolders(path.substr(0, path.rfind('/')));
  platform::File(path, platform::File::Access::Write).Write(bytes);
}

std::string Text(const TAccountDescription& account) {
  return account.ToKey() + account.strTitular + std::to_string(account.nWalletID);
}
// Stands in for a comparison of records. MaxFloor is left out because the file does not keep it; a
// new stored field has to be added here, or the round trip would not notice its loss.
std::string Text(const BasketOrdersRec& o) {
  return RecordText(o.nItemID, o.strAgent, o.AssetID.ToString(), Text(o.AccDesc), Text(o.AccBuyer),
                    Text(o.AccSeller), " ", o.Qtd, " ", o.Price, " ", o.TipoOrdem, " ", o.Side, " ",
                    o.Validade, " ", o.dtValidityDate, " ", o.dLossPrice, " ", o.dStopPrice, " ",
                    o.dGainPrice, " ", o.dStopGainPrice, " ", o.TipoStop, " ", o.Total, " ", o.Strategy, " ",
                    o.MessageResult, " ", o.Status, " ", o.bNewOrder, o.bValidOrder, o.ClOrdID, o.MessageID,
                    o.strValidateMsg, o.strStrategy, o.sotBestOffer, o.strOperatorID, o.strDeskID,
                    o.strMemoID);
}
// "First[order, order] Second[]"
std::string Text(TOrderBasketManager& manager) {
  std::string text;
  for (const auto& basket : manager.Baskets()) {
    // A basket without a name or orders still leaves "[] ", so its loss would show.
    text += basket->Name() + "[";
    for (const BasketOrdersRec& order : basket->Orders()) text += Text(order) + ", ";
    text += "] ";
  }
  return text;
}

TEST(OrderBaskets, ComeBackFromTheirFile) {
  test::RunOnThread([] {
    test::TTradedMarket market;
    std::string before;
    {
      TOrderBasketManager manager;
      TOrderBasket& first = manager.AddBasket("Manhã");
      // The same ticker twice shows that orders are not merged by asset.
      for (const char* const ticker : {"PETR4", "VALE3", "PETR4"}) first.AddOrder(Order(ticker));
      // This value is expected to be gone after loading, which is checked apart from the text.
      first.Orders()[1].MaxFloor = 100;
      first.Orders()[1].Strategy = TKrellTradeStrategy::Normal;
      manager.AddBasket("");
      manager.AddBasket("Last").AddOrder(Order("ITUB4"));
      before = Text(manager);
    }
    TOrderBasketManager manager;
    EXPECT_EQ(Text(manager), before);
    EXPECT_EQ(manager.Baskets()[0]->Orders()[1].MaxFloor, 0);

    // Ids keep their low half.
    manager.Baskets()[2]->Orders()[0].MessageID = TMessageID{0x1'8000'0001};
    manager.Baskets()[2]->Orders()[0].nItemID = 77;
    // Saved by hand because this manager is still alive and its orders were changed directly, past
    // its own methods.
    manager.SaveAllBasketsToFile();
    TOrderBasketManager again;
    EXPECT_EQ(again.Baskets()[2]->Orders()[0].MessageID, TMessageID{-0x7FFF'FFFF});
    EXPECT_EQ(again.Baskets()[2]->Orders()[0].nItemID, 0);
  });
}

// Byte by byte, with what later programs may add.
std::string WriteFile(uint8_t version, uint8_t detailsVersion, bool hasMore) {
  TSectionedBinaryWriter file(TTextEncoding::Utf16);
  const auto texts = [&](std::initializer_list<const char*> list) {
    for (const char* const text : list) file.Write(std::string_view(text));
  };
  // The version byte and the four bytes of the basket count make a header of 5 bytes.
  // FileMayEndAnywhere counts on that, and on both baskets taking the same number of bytes.
  file.Write(version);
  file.Write(int32_t{2});
  for (const char* const name : {"A", "B"}) {
    // The section lets a reader go to its end without knowing everything inside. With hasMore a
    // text is added before that end, and the reader has to step over it to find the next basket.
    file.BeginSection();
    texts({name});
    file.Write(uint8_t{3});
    file.Write(int32_t{1});
    file.Write(int32_t{40});
    file.Write(int64_t{100});
    for (const double value : {10.5, 1.0, 2.0, 3.0, 4.0, 5.0}) file.Write(value);
    file.Write(int32_t{-2});
    file.Write(int32_t{1000});
    for (const uint8_t value : {2, 1, 0, 0, 1, 10, 4, 1, 1}) file.Write(value);
    texts({"Ana", "3", "TF0Z99", "ACC1", "S1", "X1", ""});
    file.Write('B');  // the ticker is one of the futures exchange
    file.Write(uint8_t{0});
    file.Write(0.0);
    texts({"Gain"});
    file.Write(uint8_t{9});
    if (hasMore) texts({"more"});
    file.EndSection();
    // Files of version 0 have no block of details, so the next basket follows at once.
    if (version == 0) continue;
    file.Write(detailsVersion);
    file.Write(int32_t{1});
    file.BeginSection();
    file.Write(int32_t{-5});
    // The buyer's broker is 2 and the seller's is 3, so a mix-up of the two would show in the
    // check of AccSeller.
    for (const int32_t broker : {2, 3}) {
      file.Write(broker);
      file.Write(int32_t{6});
      texts({"T", "ACC", ""});
    }
    texts({"Op", "Desk", "Memo"});
    if (hasMore) texts({"more"});
    file.EndSection();
  }
  return file.TakeBytes();
}

TEST(OrderBaskets, OfAllVersionsAreRead) {
  test::RunOnThread([] {
    test::TTradedMarket market;
    // Details of version 2 give the wallet, but the seller and the memo are expected to stay empty
    // although the bytes are there; version 3 gives them too. The rows with bMore add unknown
    // texts to the sections.
    const struct {
      uint8_t nVersion, nDetails;
      bool bMore;
    } cases[] = {{0, 0, false}, {0, 0, true}, {1, 2, false}, {1, 3, false}, {1, 3, true}};
    for (const auto& row : cases) {
      SCOPED_TRACE(int{row.nVersion} * 10 + int{row.nDetails});
      Put(kFile, WriteFile(row.nVersion, row.nDetails, row.bMore));
      TOrderBasketManager manager;
      ASSERT_EQ(manager.Baskets().size(), 2U);
      // The second basket is the one checked, since it comes out right just when the first was
      // read to its exact end.
      TOrderBasket& basket = *manager.Baskets()[1];
      EXPECT_EQ(basket.Name(), "B");
      ASSERT_EQ(basket.Orders().size(), 1U);
      const BasketOrdersRec& order = basket.Orders()[0];
      // The file says 'B' for the exchange; the reader is expected to go by the ticker and make it
      // 'F'.
      EXPECT_EQ(order.AssetID, (TAssetIdentifier{"TF0Z99", 'F', 0}));
      EXPECT_EQ(order.Qtd, 100);
      // The fifth of the six numbers written in a row, which catches a shift by one among the
      // prices.
      EXPECT_EQ(order.dStopGainPrice, 4);
      EXPECT_EQ(order.Side, TKrellOrderSide::Buy);
      EXPECT_EQ(order.Strategy, TKrellTradeStrategy::DayTrade);
      EXPECT_EQ(order.Status, TKrellOrderStatus::Canceled);
      EXPECT_EQ(order.sotBestOffer, 9);
      EXPECT_EQ(order.AccDesc.nWalletID, row.nVersion ? -5 : 0);
      EXPECT_EQ(order.AccSeller.nCorretoraID, TBrokerID{row.nDetails == 3 ? 3 : 0});
      EXPECT_EQ(order.strMemoID, row.nDetails == 3 ? "Memo" : "");
    }
  });
}

// Whole baskets before the damage stay, and the file that held the others too.
TEST(OrderBaskets, FileMayEndAnywhere) {
  test::RunOnThread([] {
    test::TTradedMarket market;
    const std::string whole = WriteFile(1, 3, false);
    for (size_t size = 0; size < whole.size(); ++size) {
      Put(kFile, whole.substr(0, size));
      TOrderBasketManager manager;
      // Past the header the rest is two equal halves. If the file had 405 bytes, the first basket
      // would be whole from 205 bytes on; the second never is, because the loop stops one byte
      // short of the full file.
      EXPECT_EQ(manager.Baskets().size(), size < 5 + (whole.size() - 5) / 2 ? 0U : 1U) << size;
    }
    for (size_t i = 1; i + 4 <= whole.size(); ++i) {  // any count and length at its ends
      // In little-endian order these are the largest positive 32-bit number and -1. Laid over each
      // position after the version byte, they also hit the counts and lengths; the reader must
      // neither fail on them nor come up with more than the two baskets.
      for (const char* const huge : {"\xFF\xFF\xFF\x7F", "\xFF\xFF\xFF\xFF"}) {
        Put(kFile, std::string(whole).replace(i, 4, huge));
        TOrderBasketManager manager;
        EXPECT_LE(manager.Baskets().size(), 2U);
      }
    }

    // One byte short, the file still yields its first basket. Adding another makes the manager
    // save, which would wipe out the damaged second one if the old bytes were not put aside.
    Put(kFile, whole.substr(0, whole.size() - 1));
    {
      TOrderBasketManager manager;
      manager.AddBasket("New");
    }
    const std::string path = TUserFile(kFile).Path(), folder = path.substr(0, path.rfind('/') + 1);
    // The space in the pattern keeps the basket file itself out of the result, so what is found is
    // the copy put aside.
    const std::vector<std::string> files = platform::FindFiles(folder, "BasketsData2 *.datd");
    ASSERT_EQ(files.size(), 1U);
    EXPECT_EQ(platform::ReadWholeFile(folder + files[0]), whole.substr(0, whole.size() - 1));
    TOrderBasketManager manager;
    // The basket "A" that could be read, and "New".
    EXPECT_EQ(manager.Baskets().size(), 2U);
  });
}

// A record of the first programs, with some orders.
std::string OldRecord(const std::string& name, int orders, uint8_t version = 1) {
  // Layout of a record: a start byte of 2, the size, the content and an end byte of 3. The size
  // counts the whole record, both marks included, so it is known at the end and then copied in
  // behind the start byte.
  TBinaryWriter record;
  const auto text = [&](const std::string& value) {
    record.Write(static_cast<uint16_t>(value.size()));
    record.WriteBytes(value);
  };
  record.Write(uint8_t{2});
  record.Write(int32_t{0});  // set below
  text(name);
  record.Write(version);
  record.Write(static_cast<uint16_t>(orders));
  for (int i = 0; i < orders; ++i) {
    record.Write(int64_t{7});
    // Quantities go up from 100, so the third order of a record is known by its 102.
    record.Write(int64_t{100 + i});
    for (const double value : {10.5, 1.0, 2.0, 3.0, 4.0, 5.0}) record.Write(value);
    for (const int32_t value : {-2, 0, 1000, 0}) record.Write(value);
    for (const uint8_t value : {2, 1, 0, 0, 1, 10, 4, 1, 1}) record.Write(value);
    // The name is written with one byte for its accented letter, as in Latin-1, and the test
    // expects it back as UTF-8.
    for (const char* const value : {"Jo\xE3o", "3", "PETR4", "ACC1", "S1", "X1", "", "B"}) text(value);
    record.Write(uint8_t{0});
    record.Write(45'678.0);
    // Records of version 0 end an order here, without the strategy and the byte after it.
    if (version == 0) continue;
    text("Gain");
    record.Write(uint8_t{9});
  }
  record.Write(uint8_t{3});
  std::string bytes = record.TakeBytes();
  const auto size = static_cast<uint32_t>(bytes.size());
  std::memcpy(&bytes[1], &size, sizeof size);
  return bytes;
}

TEST(OrderBaskets, OfTheFirstProgramsAreTakenOver) {
  test::RunOnThread([] {
    test::TTradedMarket market;
    const std::string shared = GetModuleFolder() + "roteamento/";
    platform::CreateFolders(shared);
    platform::WriteWholeFile(shared + kOldFile, OldRecord("Shared", 1));
    // This test has put no file for the user yet, so the baskets come from the folder beside the
    // module.
    EXPECT_EQ(TOrderBasketManager().Baskets()[0]->Name(), "Shared");

    std::string damaged = OldRecord("B", 1);
    damaged.back() = 0;
    // The record's size of 10 is true, but the name claims 5 bytes where 3 are left. The length is
    // passed because the text contains zeros.
    const std::string liar("\x02\x0A\0\0\0\x05\0ab\x03", 10);  // its name would end behind it
    // Records of one name are joined: "A" gets 1 and 2 orders, together 3. After the junk the
    // reader has to find its way to the last record; had the damaged "B" counted, that basket
    // would have 4 orders and its third would not be the one with 102.
    const std::string file =
        OldRecord("A", 1) + OldRecord("A", 2, 0) + "junk" + damaged + liar + OldRecord("B", 3);
    for (size_t size = 0; size <= file.size(); ++size) {
      Put(kOldFile, file.substr(0, size));
      TOrderBasketManager manager;
      // The cut files just have to be survived; what they yield is not checked.
      if (size < file.size()) continue;
      ASSERT_EQ(manager.Baskets().size(), 2U);
      EXPECT_EQ(manager.Baskets()[0]->Orders().size(), 3U);
      const BasketOrdersRec& order = manager.Baskets()[1]->Orders()[2];
      EXPECT_EQ(order.Qtd, 102);
      EXPECT_EQ(order.Price, 10.5);
      EXPECT_EQ(order.MessageID, TMessageID{-2});
      EXPECT_EQ(order.AccDesc.nCorretoraID, kBroker);
      EXPECT_EQ(order.AccDesc.strTitular, "João");
      EXPECT_EQ(order.AssetID, kPetr);
      EXPECT_EQ(order.dtValidityDate, 45'678);
      EXPECT_EQ(order.strStrategy, "Gain");
      manager.SaveAllBasketsToFile();
    }
    EXPECT_EQ(TUserFile(kOldFile).Read(), file) << "stays as it is";
    EXPECT_EQ(TOrderBasketManager().Baskets().size(), 2U) << "from the new file";
  });
}

class TListener final : public IOrderBasketNotifiable {
 public:
  void OrderBasketChange() override { ++Calls; }
  int Calls = 0;
};

TEST(OrderBaskets, TellWhyAnOrderCannotBeSent) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.Market.Describe({.AssetID = kPetr, .nLote = 100, .stSecurityType = TSecurityType::CommonStock});
    world.Market.SetPrice(kPetr, 10);
    TOrderBasket& basket = world.Manager->GetOrderBasket().AddBasket("Checked");
    // The basket above is held by reference, so the manager must hand out the same object each
    // time.
    EXPECT_EQ(&world.Manager->GetOrderBasket(), &world.Manager->GetOrderBasket());
    const TDateTime today = CurrentDate();
    using enum TKrellOrderType;
    using enum TOrderValidity;
    // The lot is 100 and the market stands at 10. So 150 pieces are refused, and a buy with a stop
    // at 10.5 is fine while one at 9.5, already below the market, is not. A Day order must carry
    // no date, not even today's. TF473 passes without a price and with 7 pieces.
    const struct {
      std::string strTicker;
      TKrellOrderType Type;
      double dPrice, dStopPrice;
      int64_t nQtd;
      TOrderValidity Validity;
      TDateTime dtValidityDate;
      std::string strMsg;
    } cases[] = {
        {"PETR4", Limit, 10, -1, 100, Day, 0, ""},
        {"XXXX4", Limit, 10, -1, 100, Day, 0, "Invalid Asset"},
        {"PETR4", Limit, 0, -1, 100, Day, 0, "Invalid Price"},
        {"PETR4", Stop, 10, 11, 100, Day, 0, "Invalid Price"},  // a buy above its stop price
        {"PETR4", Limit, 10, -1, 150, Day, 0, "Invalid Qty"},
        {"PETR4", Limit, 10, -1, 100, GoodTillDate, today, ""},
        {"PETR4", Limit, 10, -1, 100, GoodTillDate, today - 1, "Invalid Date"},
        {"PETR4", Limit, 10, -1, 100, Day, today, "Invalid Date"},
        {"PETR4", StopLimit, 11, 10.5, 100, Day, 0, ""},
        {"PETR4", StopLimit, 11, 9.5, 100, Day, 0, "Invalid Stop"},
        {"TF473", Limit, 0, -1, 7, Day, 0, ""},
        {"TF473", Limit, 0, -1, 7, Day, today, "Invalid Date"},
    };
    for (const auto& row : cases) {
      BasketOrdersRec order = Order(row.strTicker);
      order.TipoOrdem = row.Type;
      order.Side = TKrellOrderSide::Buy;
      order.Price = row.dPrice;
      order.dStopPrice = row.dStopPrice;
      order.Qtd = row.nQtd;
      order.Validade = row.Validity;
      order.dtValidityDate = row.dtValidityDate;
      // Order fills in "Why"; emptied here, so that a text found later comes from the check.
      order.strValidateMsg = "";
      basket.AddOrder(std::move(order));
    }
    TListener listener;
    // Subscribed after the orders are in, so that the count covers just the check set off by the
    // auction: twelve orders, one call.
    basket.AddSubscriber(&listener);
    // An auction of an asset has them all checked.
    TheoreticalPrice auction;
    auction.sTheoreticalPrice = 10;
    world.Market.Asset(kPetr).GetQuote().Add(auction);
    for (size_t i = 0; i < std::size(cases); ++i) {
      EXPECT_EQ(basket.Orders()[i].strValidateMsg, cases[i].strMsg) << i;
      EXPECT_EQ(basket.Orders()[i].bValidOrder, cases[i].strMsg.empty()) << i;
    }
    EXPECT_EQ(listener.Calls, 1);
    basket.ValidateOrders();
    EXPECT_EQ(listener.Calls, 1) << "nothing has changed";
  });
}

TEST(OrderBaskets, AskForThePasswordWhereABrokerDoes) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    TOrderBasket& basket = world.Manager->GetOrderBasket().AddBasket("Mine");
    // An empty basket names no broker that could do without the password, so it asks for one.
    EXPECT_TRUE(basket.GetNeedShowPassword());
    basket.AddOrder(Order());
    EXPECT_TRUE(basket.GetNeedShowPassword());
    // The same basket changes its answer without being touched, so it has to look at the broker's
    // present description instead of keeping an earlier result.
    world.Report<WM_KRELL_BROKER_DESC>(kBroker,
                                       {.strNome = "Broker", .nAgenteID = 7, .bAuthenticatePasswd = false});
    world.Settle();
    EXPECT_FALSE(basket.GetNeedShowPassword());
  });
}

}  // namespace
}  // namespace kestro
