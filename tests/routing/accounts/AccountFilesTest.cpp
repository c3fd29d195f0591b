/*
 * Saves a trading account, loads the bytes into an account again and compares the two, so that a
 * change of the stored form shows up here. The state is spread out: orders lie in a section that
 * the caller stores, trades and sub-accounts in files of their own in the folder roteamento.
 * Loading therefore takes two calls, LoadFromFile for the files and LoadOrdersFromStreamV2 for the
 * section. Besides whole data, the tests load shortened files, counts that are far too high, and
 * older forms made by hand.
 */
#include <algorithm>
#include <fstream>

#include "AccountWorld.h"
#include "core/FileUtilsU.h"
#include "platform/Files.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

using enum TKrellOrderStatus;

class AccountFiles : public test::AccountWorld {
 protected:
  // What the broker's file holds of the account, behind its id.
  std::string Save() {
    TSectionedBinaryWriter writer;
    std::vector<std::function<void()>> writes;
    // SaveAccount puts the section into the writer and hands the file writes back as functions,
    // which run below once their folder exists.
    m_Account->SaveAccount(writer, writes);
    platform::CreateFolders(GetModuleFolder() + "roteamento");
    for (const auto& write : writes) write();
    if (writer.Bytes().empty()) return {};
    TSectionedBinaryReader reader(writer.Bytes());
    // Reads over the broker's number and the length-prefixed account id, so that Position() is
    // where the part begins that LoadOrdersFromStreamV2 takes.
    reader.BeginRead();
    EXPECT_EQ(reader.ReadInteger(), 7);
    EXPECT_EQ(reader.ReadBytes(reader.ReadWord()), "4711");
    return writer.Bytes().substr(reader.Position());
  }
  std::vector<std::string> Orders() const {
    std::vector<std::string> texts;
    for (const TRoteamentoOrder& order : m_Account->OrdersToday().Orders())
      texts.push_back(
          RecordText(order.ClOrdID(), " ", order.KestroID(), " ", order.Status(), " ", order.SubConta()));
    return texts;
  }
  // Purchases of 100, dated yesterday, with the ids T0, T1 and so on. Only the second is a
  // transfer, so a flag that lands on another record is noticed.
  void AddTrades(size_t count) {
    KrellTradeHistoryListRec history;
    for (size_t i = 0; i < count; ++i) {
      history.lstTrades.push_back({.strClOrdID = "T" + std::to_string(i),
                                   .strAccID = "4711",
                                   .AssetID = {"PETR4", 'B', 0},
                                   .dtDate = test::kToday - 1,
                                   .Side = TKrellOrderSide::Buy,
                                   .nQtd = 100,
                                   .dPrice = 30,
                                   .bIsTransfer = i == 1});
    }
    m_Account->TradeHistory(std::move(history));
  }
};

TEST_F(AccountFiles, BringBackTheDayAfterARestart) {
  NewAccount(TUserType::utPropOffice);
  m_Account->UpdateSubAccountDefinition({{.strSubAccountID = "A",
                                          .strNomeTitular = "João",
                                          .bValid = true,
                                          .bHabilitado = true,
                                          .nSubAccountPlanoID = 4}});
  KrellNewOrderRec request = Request();
  request.strSubAccountID = "A";
  Send(request);
  m_Account->NewOrderFull(Report(request, Filled, 100));
  for (const TKrellOrderStatus status : {New, PartiallyFilled, Canceled})
    m_Account->NewOrderFull(Report(Request(), status));
  AddTrades(3);
  const std::string section = Save();
  const std::vector<std::string> orders = Orders();
  const uint32_t checksum = m_Account->OrdersToday().Checksum();

  NewAccount(TUserType::utPropOffice);
  m_Account->LoadFromFile(false);
  m_Account->LoadFromFile(false);  // brokers do so twice
  m_Account->LoadOrdersFromStreamV2(section);
  EXPECT_EQ(Orders(), orders);
  EXPECT_EQ(m_Account->OrdersToday().Checksum(), checksum);
  // Three and not six: the second LoadFromFile does not add the trades again.
  ASSERT_EQ(m_Account->AccountTrades().size(), 3U);
  EXPECT_TRUE(m_Account->AccountTrades()[1].bIsTransfer);
  ASSERT_TRUE(m_Account->GetSubAccountByID("A"));
  EXPECT_EQ(m_Account->GetSubTitular("A"), "João");
  EXPECT_EQ(m_Account->GetSubAccountByID("A")->SubAccountPlanoID(), 4);

  m_Events.m_dtNow += 1;  // what was closed yesterday is history
  NewAccount(TUserType::utPropOffice);
  m_Account->LoadOrdersFromStreamV2(section);
  // Of the four orders, the filled and the cancelled one drop out on the next day; the new and the
  // partly filled one stay.
  EXPECT_EQ(m_Account->GetOrderCount(false), 2U);
}

// Older ones don't say it: then it is the last change of any order.
TEST_F(AccountFiles, SayFromWhenOnOpenOrdersMayHaveChanged) {
  TakeFirstLists();
  KrellOrderRec report = Report(Request(), New);
  report.Validade = TOrderValidity::GoodTillCancel;
  m_Account->NewOrderFull(report);
  m_Events.m_dtNow += 1;
  m_Account->DateChanged();
  Answer();
  const std::string section = Save();
  // An older section is made from the current one by cutting off its last 8 bytes and setting its
  // first byte to 3.
  std::string older = section.substr(0, section.size() - 8);
  older[0] = 3;
  m_Events.m_dtNow += 1;
  const auto firstDayAsked = [&](const std::string& stored) {
    NewAccount();
    m_Account->LoadOrdersFromStreamV2(stored);
    EXPECT_EQ(m_Account->GetOrderCount(false), 1U);
    m_Feed.Take();
    m_Account->RequestOrderHistory();
    return Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY).at(0).dtStart;
  };
  // The order changed on kToday, and a list was answered one day later. The full section still
  // knows that later day; the older one has just the order's own change to go by.
  EXPECT_EQ(firstDayAsked(section), test::kToday + 1);
  EXPECT_EQ(firstDayAsked(older), test::kToday);
}

// Cut at each length, and with each count at its maximum, a file still gives what is whole.
TEST_F(AccountFiles, GiveWhatIsWholeOfDamagedOnes) {
  NewAccount(TUserType::utPropOffice);
  m_Account->UpdateSubAccountDefinition(
      {{.strSubAccountID = "A", .bValid = true}, {.strSubAccountID = "B", .bValid = true}});
  for (int i = 0; i < 3; ++i) m_Account->NewOrderFull(Report(Request(), New));
  AddTrades(3);
  const std::string section = Save();
  const std::vector<std::string> orders = Orders();
  const std::string folder = GetModuleFolder() + "roteamento/7_4711";
  const std::string trades = platform::ReadWholeFile(folder + "v2.tr"),
                    subs = platform::ReadWholeFile(folder + ".sac");

  // Each temporary ofstream closes at the end of its statement, so the files are complete before
  // LoadFromFile opens them. Sub-accounts of the round before are deleted, else they would be
  // counted as loaded.
  const auto load = [&](const std::string& damagedTrades, const std::string& damagedSubs,
                        const std::string& damaged) {
    std::ofstream(folder + "v2.tr", std::ios::binary) << damagedTrades;
    std::ofstream(folder + ".sac", std::ios::binary) << damagedSubs;
    m_Account->DeleteAllSubAccounts();
    m_Account->LoadFromFile(false);
    m_Account->LoadOrdersFromStreamV2(damaged);
  };
  size_t last = 0;
  // Goes up to and including the full size, so the last round has the section whole. The checks
  // after the loop also need it to be at least as long as the two files.
  for (size_t length = 0; length <= section.size(); ++length) {
    const auto cut = [&](const std::string& file) { return file.substr(0, std::min(length, file.size())); };
    load(cut(trades), cut(subs), cut(section));
    const size_t count = m_Account->GetOrderCount(false);
    ASSERT_GE(count, last);
    ASSERT_TRUE(std::ranges::equal(Orders(), std::span(orders).first(count)));
    last = count;
  }
  EXPECT_EQ(last, 3U);
  EXPECT_EQ(m_Account->AccountTrades().size(), 3U);
  EXPECT_EQ(m_Account->SubAccountItems().Count(), 2U);

  // Overwrites a four-byte count with 2,147,483,647, lowest byte first. Loading must then end with
  // the records that are there, whatever the count says.
  const auto withMaximum = [](std::string file, size_t position) {
    return file.replace(position, 4, "\xFF\xFF\xFF\x7F");
  };
  load(withMaximum(trades, 4), withMaximum(subs, 1), withMaximum(section, 4 + 2 + 3));
  EXPECT_EQ(Orders(), orders);
  EXPECT_EQ(m_Account->AccountTrades().size(), 3U);
  EXPECT_EQ(m_Account->SubAccountItems().Count(), 2U);
}

// Field by field, as it lies in files that are there already.
TEST_F(AccountFiles, HaveTheirFixedForm) {
  TBinaryWriter trades;
  const auto text = [](TBinaryWriter& writer, std::string_view value) {
    writer.Write(static_cast<uint16_t>(value.size()));
    writer.WriteBytes(value);
  };
  trades.Write(int32_t{3});
  trades.Write(int32_t{1});
  for (const char* const value : {"4711", "T0", "PETR4_B_0"}) text(trades, value);
  trades.Write(test::kToday - 1);
  trades.Write(int64_t{100});
  trades.Write(30.0);
  trades.Write(uint8_t{1});
  trades.Write(int64_t{0});
  trades.Write(uint8_t{0});
  TBinaryWriter subs;
  subs.Write(uint8_t{2});
  subs.Write(int32_t{1});
  text(subs, "A");
  // Names are stored with one byte per letter: the length written here is 4, while the same name
  // takes 5 bytes in UTF-8.
  text(subs, "Jo\xE3o");
  subs.Write(uint8_t{1});
  subs.Write(int32_t{4});
  subs.Write(uint8_t{0});

  NewAccount(TUserType::utPropOffice);
  m_Account->UpdateSubAccountDefinition({{.strSubAccountID = "A",
                                          .strNomeTitular = "João",
                                          .bValid = true,
                                          .bHabilitado = true,
                                          .nSubAccountPlanoID = 4}});
  AddTrades(1);
  Save();
  const std::string folder = GetModuleFolder() + "roteamento/7_4711";
  EXPECT_EQ(platform::ReadWholeFile(folder + "v2.tr"), trades.Bytes());
  EXPECT_EQ(platform::ReadWholeFile(folder + ".sac"), subs.Bytes());
}

TEST_F(AccountFiles, ReadTheOrdersOfOldBlocks) {
  TBinaryWriter record;
  TRoteamentoOrder(*m_Account, Report(Request(), New)).ToStream(record);
  std::string order = record.TakeBytes();
  order.resize(order.size() - 4);  // the executions have another form there
  // The length covers the whole packet, that is the start byte, two length bytes, the kind, the
  // payload and the end byte; an empty payload gives 5.
  const auto packet = [](char kind, const std::string& payload) {
    TBinaryWriter writer;
    writer.Write('\2');
    writer.Write(static_cast<uint16_t>(payload.size() + 5));
    writer.Write(kind);
    writer.WriteBytes(payload);
    writer.Write('\3');
    return writer.TakeBytes();
  };
  const std::string none(3, '\0');
  // The explicit 12 keeps the zero bytes, at the first of which a plain literal would end: 4 zero
  // bytes, the name's length in 4 bytes, and its 4 letters.
  std::string head("\0\0\0\0\4\0\0\0Jos\xE9", 12);
  std::string file =
      head + packet(0, order + none) + packet(9, "?") + packet(0, order + none) + packet(1, "");
  // Blocks are 8,192 bytes long, and their padding must not be read as orders. The first block has
  // a packet of kind 1 before it, the second has none.
  file.resize(8'192, 'x');
  file += packet(0, order + none);
  file.resize(2 * 8'192, 'x');
  file += packet(0, order + none) + "\2\xFF\xFF";  // the last block was not written whole
  platform::CreateFolders(GetModuleFolder() + "roteamento");
  platform::WriteWholeFile(GetModuleFolder() + "roteamento/7_4711.accd", file);
  m_Account->LoadFromFile(true);
  // Two from the first block and one from each of the next two. The packet of kind 9 is passed
  // over, and identical records are not merged.
  EXPECT_EQ(m_Account->GetOrderCount(false), 4U);
  EXPECT_EQ(m_Account->NomeTitular(), "José");
}

TEST_F(AccountFiles, AreNotWrittenForAnAccountThatIsRemoved) {
  m_Account->NewOrderFull(Report(Request(), New));
  m_Account->SetCanSave(false);
  // The account has an order, yet nothing reaches the writer, so Save returns before it reads
  // anything.
  EXPECT_EQ(Save(), "");
}

}  // namespace
}  // namespace kestro
