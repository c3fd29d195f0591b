/*
 * Feeds hand-built server frames to the back office and treasury decoders and checks what reaches
 * the manager, then goes the other way and compares the bytes of outgoing requests. Results arrive
 * by two routes: some through direct calls that the recording manager stores in vectors, others as
 * window messages that have to be awaited with WaitFor. In most cases a scene puts its manager
 * into the global g_Roteamento for as long as it lives, so only one such scene may exist at a
 * time. Lists that come in several frames are gathered inside a decoder, which makes the order of
 * the frames in those cases part of what is checked.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include <chrono>
#include <random>
#include <set>

#include "core/WindowMessages.h"
#include "records/BackOfficeRecords.h"
#include "records/RoutingRequestRecords.h"
#include "routing/client/KrellScene.h"
#include "routing/manager/ManagerWorld.h"
#include "routing/services/BackOfficeProtocolDecoderU.h"
#include "routing/services/TesouroProtocolDecoderU.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using standin::RoutingFrame;
using test::Bytes;
using test::RunOnThread;
using test::Short;
using test::Text;
using test::TKrellScene;
using test::WaitFor;

// Builds an incoming frame of type 7: a fixed 16-bit 1000, the subtype that picks the reader, then
// the payload. Values go in as raw bytes, so the width of every literal matters. A plain 1 in
// place of uint8_t{1} would shift all the fields behind it.
std::string BackOffice(uint8_t subType, const std::string& payload) {
  return RoutingFrame(7, Bytes(uint16_t{1000}, subType) + payload);
}

// Keeps what the decoders hand over by direct call, in order of arrival. The broker passed beside
// some records is dropped, so a case that needs it has to record it as well. Results that travel
// as window messages do not land here; they are read through the inherited Count, Reports and
// Values.
struct TRecordingBackOffice : test::TRecordingRoteamento {
  void SafeAddAccountPositionList(KrellAccountPositionReturnRec list) override { positions.push_back(list); }
  void SafeAddBackOfficeAccountExposure(TBrokerID, TAccountExposure e) override { exposures.push_back(e); }
  void SafeAddFinancialBalanceResult(KrellBalanceReturnMsgRec b) override { balances.push_back(b); }
  void SafeAddBackOfficeTags(TBrokerID, TAccountBackOfficeTags t) override { tags.push_back(t); }
  void SafeAddBackOfficeCindralExtrato(TBrokerID, std::vector<KrellCindralExtrato> list) override {
    statements.push_back(list);
  }
  void SafeAddTesouroUserTitles(TesouroAccountListRec list) override { titles.push_back(list); }
  void SafeAddBackofficeAccountDescription(TBrokerID, BackOfficeAccountDesc a) override {
    accounts.push_back(a);
  }

  std::vector<KrellAccountPositionReturnRec> positions;
  std::vector<TAccountExposure> exposures;
  std::vector<KrellBalanceReturnMsgRec> balances;
  std::vector<TAccountBackOfficeTags> tags;
  std::vector<std::vector<KrellCindralExtrato>> statements;
  std::vector<BackOfficeAccountDesc> accounts;
  std::vector<TesouroAccountListRec> titles;
};

// A session that is ready at any time and swallows what is sent, so a decoder can be driven
// without a connection. Only calls to Reconnect leave a trace.
struct TIdleSession final : IKrellSession {
  bool CanSend() const override { return true; }
  std::string WhyNotReady() const override { return {}; }
  bool Send(const TKrellFrame&) override { return true; }
  bool HasSentAll() const override { return true; }
  void RegisterPendingMessage(TMessageID, TBrokerID, std::string_view, TMessageType) override {}
  void PendingMsgIDReceived(TMessageID, TBrokerID) override {}
  void ForgetPendingMessage(TMessageID, TBrokerID, TMessageType) override {}
  void Reconnect() override { ++reconnections; }
  // A fixed clock keeps results independent of the day on which the code runs.
  TDateTime ServerNow() const override { return 45'000; }
  TPositionAge NextPositionAge() override { return {}; }
  bool IsReplayExchange(uint8_t) const override { return false; }
  int reconnections = 0;
};

// Joins one manager, one session and both decoders. The session is declared before the decoders
// because they are built from a reference to it, and members are constructed in the order of
// declaration and destroyed in reverse.
struct TBackOfficeScene {
  TBackOfficeScene() { g_Roteamento = &manager; }
  // The body of a destructor runs before the members go, so the global is cleared while the
  // manager still exists and never points at a dead one.
  ~TBackOfficeScene() { g_Roteamento = nullptr; }
  TRecordingBackOffice manager;
  TIdleSession session;
  TBackOfficeProtocolDecoder decoder{session};
  TTesouroProtocolDecoder treasury{session};
};

// One custody entry as it lies on the wire. The numbers differ from each other so that a swapped
// field shows up: a quantity of 100 gives 99 as the second number, which is read as nQtdDisp, and
// the ninth number, 9, is read as nQtdProvision.
std::string Position(const std::string& ticker, int64_t quantity) {
  return Text(ticker) + "B" +
         Bytes(quantity, quantity - 1, int64_t{3}, int64_t{4}, int64_t{5}, int64_t{6}, int64_t{7}, int64_t{8},
               int64_t{9}, int32_t{21}) +
         Text("free");
}

// The byte behind the account tells whether a frame is the last for that account. Entries are held
// per account until it is 1, then handed over as one list.
TEST(BackOffice, HandsOverCustodyOnceItIsWhole) {
  RunOnThread([] {
    TBackOfficeScene scene;
    const std::string dates = Bytes(45'000.5, 45'001.5);
    // The 0 keeps this entry waiting, so the first list to be handed over is the one of ACC2, and
    // ACC1 follows at index 1.
    scene.decoder.ProcessMessage(
        BackOffice(100, Short("ACC1") + Bytes(uint8_t{0}) + Position("PETR4", 100) + dates));
    // What comes of another account in between belongs to that one.
    scene.decoder.ProcessMessage(
        BackOffice(100, Short("ACC2") + Bytes(uint8_t{1}) + Position("ITUB4", 7) + dates));
    scene.decoder.ProcessMessage(
        BackOffice(100, Short("ACC1") + Bytes(uint8_t{1}) + Position("VALE3", 200) + dates));
    // A failed ASSERT returns from the lambda, so the indexing below is not reached with too short
    // a list, and the destructor of the scene still runs.
    ASSERT_EQ(scene.manager.positions.size(), 2u);
    const KrellAccountPositionReturnRec& list = scene.manager.positions[1];
    EXPECT_EQ(list.strAccountID, "ACC1");
    ASSERT_EQ(list.lstPosition.size(), 2u);
    EXPECT_EQ(list.lstPosition[0].AssetID, (TAssetIdentifier{"PETR4", 'B', 0}));
    EXPECT_EQ(list.lstPosition[0].nQtdDisp, 99);
    EXPECT_EQ(list.lstPosition[1].nQtd, 200);
    EXPECT_EQ(list.lstPosition[1].nQtdProvision, 9);
    EXPECT_EQ(list.lstPosition[1].strDescCarteira, "free");
    // Two dates close the frame, 45'000.5 and 45'001.5, and the second is the one taken as the
    // last change.
    EXPECT_EQ(list.dtLastChange, 45'001.5);

    // A lost connection takes what was half received with it.
    scene.decoder.ProcessMessage(
        BackOffice(100, Short("ACC1") + Bytes(uint8_t{0}) + Position("PETR4", 1) + dates));
    scene.decoder.Disconnect();
    // This closing frame has no entries of its own. Had PETR4 outlived the Disconnect, the list
    // would hold one entry rather than none.
    scene.decoder.ProcessMessage(BackOffice(100, Short("ACC1") + Bytes(uint8_t{1}) + dates));
    EXPECT_TRUE(scene.manager.positions.at(2).lstPosition.empty());

    // What is left of a damaged list is not taken for all that the account holds.
    const std::string half = Position("PETR4", 1).substr(0, 30);
    // The cut falls inside the numbers: 30 bytes of the entry and 16 bytes of dates are fewer than
    // the 76 bytes the numbers alone need. The frame that follows is sound and marked as last, yet
    // nothing may be handed over, because VALE3 alone would look like the whole custody.
    for (const auto& [isLast, positions] : {std::pair{uint8_t{0}, half}, {uint8_t{1}, Position("VALE3", 5)}})
      scene.decoder.ProcessMessage(BackOffice(100, Short("ACC1") + Bytes(isLast) + positions + dates));
    EXPECT_EQ(scene.manager.positions.size(), 3u);
    // The damage counts only up to the last frame of that list. A fresh list is accepted again,
    // and its single entry proves that neither PETR4 nor VALE3 was kept.
    scene.decoder.ProcessMessage(
        BackOffice(100, Short("ACC1") + Bytes(uint8_t{1}) + Position("ITUB4", 6) + dates));
    ASSERT_EQ(scene.manager.positions.size(), 4u);
    EXPECT_EQ(scene.manager.positions[3].lstPosition.size(), 1u);
  });
}

// Shorter frames must still be read, with a recognisable value in place of what they lack. The
// exposure goes out twice, once with a leading 1 and no more fields, once with a leading 2 and two
// fields added at the end.
TEST(BackOffice, ReadsWhatOlderServersLeaveOut) {
  RunOnThread([] {
    TBackOfficeScene scene;
    const std::string exposure = Short("ACC1") + Bytes(int64_t{10}, int64_t{20}, 0.5, uint8_t{3}) +
                                 Short("USD") + "B" + Bytes(45'000.0);
    scene.decoder.ProcessMessage(BackOffice(124, Bytes(int32_t{1}) + exposure));
    scene.decoder.ProcessMessage(
        BackOffice(124, Bytes(int32_t{2}) + exposure + Bytes(uint8_t{1}, int64_t{99})));
    ASSERT_EQ(scene.manager.exposures.size(), 2u);
    // 255 stands for a type that was not sent. It cannot be mistaken for the kinds 0 and 1, which
    // select credit and margin.
    EXPECT_EQ(scene.manager.exposures[0].UtilizationType, 255);
    EXPECT_EQ(scene.manager.exposures[1].nMaxOpeningLimit, 99);

    const std::string name = Bytes(uint8_t{0}, uint8_t{2}) + "ab";
    scene.decoder.ProcessMessage(BackOffice(101, name + name + Bytes(int32_t{5}, uint8_t{1}, uint8_t{1})));
    // Descriptions come as a window message, so they may arrive after ProcessMessage has returned,
    // unlike the exposures above, which are checked at once.
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_KRELL_BACKOFFICE_DESC) == 1; }));
    const auto descriptions = scene.manager.Reports<WM_KRELL_BACKOFFICE_DESC>();
    EXPECT_EQ(descriptions[0].nAgenteID, 5);
    EXPECT_TRUE(descriptions[0].bHasNotas);
    // The frame ends after two bytes that are both 1, so a false here does not come from either of
    // them: a flag that was not sent reads as false.
    EXPECT_FALSE(descriptions[0].bHasExtratoCC);

    const std::string balance = Short("ACC1") + Bytes(100.0, 90.0, 1.0, 2.0, 3.0);
    scene.decoder.ProcessMessage(BackOffice(106, balance + Bytes(45'000.0, 45'000.0, int64_t{7})));
    ASSERT_EQ(scene.manager.balances.size(), 1u);
    EXPECT_EQ(scene.manager.balances[0].Balance.curAvailable, 90);
    EXPECT_EQ(scene.manager.balances[0].Balance.nMessageID, TMessageID{7});
  });
}

// From the frames to what an account may do.
TEST(BackOffice, SetsLeveragesModesAndCredit) {
  RunOnThread([] {
    test::TManagerWorld world;
    world.LogIn();
    TIdleSession session;
    TBackOfficeProtocolDecoder decoder(session);
    // Puts the leading 2 before each payload and lets the world settle afterwards, so that an
    // EXPECT on the next line sees the effect of the frame.
    const auto bring = [&](uint8_t subType, const std::string& payload) {
      decoder.ProcessMessage(BackOffice(subType, Bytes(int32_t{2}) + payload));
      world.Settle();
    };
    const TAssetIdentifier asset{"PETR4", 'B', 0}, other{"VALE3", 'B', 0};
    bring(122,
          Short("ACC1") + Bytes(uint8_t{1}) + Text("VALE3") + Bytes(uint8_t{'B'}, int32_t{7}, uint8_t{0}));
    EXPECT_EQ(world.Account()->GetLeverage(other, 0).dLeverage, 7);

    // The result code doubles as the leverage: 10 brings 10.0 and 11.0. Adding a double also makes
    // the sum eight bytes wide, as the frame needs.
    const auto config = [](uint8_t result) {
      return Short("ACC1") + Bytes(int64_t{9}, result) + Short("no") + Bytes(uint8_t{'B'}) + Short("PETR4") +
             Bytes(uint8_t{2}, uint8_t{2}, uint8_t{1}, uint8_t{0}, result + 0.0, result + 1.0);
    };
    bring(127, config(10));
    // This answer carries 7.0 and 8.0. If a refused change were applied, the two leverages below
    // would read 7 and 8 instead of 10 and 11.
    bring(127, config(7));  // refused
    EXPECT_EQ(world.Account()->GetLeverage(asset, 1).dLeverage, 10);
    EXPECT_EQ(world.Account()->GetLeverage(asset, 2).dLeverage, 11);
    const TTModeConfigInfo mode = world.Account()->GetModeTickerConfig(asset, 0);
    EXPECT_EQ(mode.mtMargin, TMarginType{0});
    EXPECT_EQ(mode.pmPositionMode, TPositionMode{1});

    // Both frames differ only in limit and kind. Kind 0 must land in the credit and kind 1 in the
    // margin, and the second must not overwrite the first: 10 stays in one while 11 goes to the
    // other.
    const auto exposure = [](int64_t limit, uint8_t kind) {
      return Short("ACC1") + Bytes(limit, int64_t{20}, 0.5, uint8_t{3}) + Short("USD") + "B" +
             Bytes(45'000.0, kind, int64_t{99});
    };
    bring(124, exposure(10, 0));
    bring(124, exposure(11, 1));
    EXPECT_EQ(world.Account()->AccountCredit().nLimit, 10);
    EXPECT_EQ(world.Account()->AccountMargin().nLimit, 11);
  });
}

// Whoever asked waits for an answer with its request number, so a statement without entries still
// has to produce a list. It holds one element with bIsEmpty set and the number 300 from the frame.
TEST(BackOffice, AlwaysAnswersWhoAskedForAStatement) {
  RunOnThread([] {
    TBackOfficeScene scene;
    const std::string head = Bytes(int32_t{0}) + Short("ACC1") + Bytes(int32_t{300}, uint8_t{0}) + Short("");
    scene.decoder.ProcessMessage(BackOffice(125, head + Bytes(uint8_t{1})));
    // The same head, this time followed by an entry. Both lists are handed over separately, so the
    // empty one before it leaves nothing behind.
    scene.decoder.ProcessMessage(BackOffice(125, head + Bytes(uint8_t{1}, uint8_t{2}, int64_t{5}) +
                                                     Short("id") + Short("BTC") +
                                                     Bytes(45'000.0, uint8_t{36})));
    ASSERT_EQ(scene.manager.statements.size(), 2u);
    EXPECT_TRUE(scene.manager.statements[0].at(0).bIsEmpty);
    EXPECT_EQ(scene.manager.statements[0].at(0).nRequestID, 300);
    EXPECT_EQ(scene.manager.statements[1].at(0).TransferType, KrellCindralTransferType::ttpWithdraw);
    EXPECT_EQ(scene.manager.statements[1].at(0).strTicker, "BTC");
  });
}

TEST(BackOffice, ReadsQuestionsRatesAndBonds) {
  RunOnThread([] {
    TBackOfficeScene scene;
    scene.decoder.ProcessMessage(
        BackOffice(114, Short("ACC1") + Short("R1") + Text("Sure?") + Text("yes") + Text("no")));
    // A tag is a 16-bit id and a value with its own length, so a reader can step over an id it
    // does not know. Numbers travel the same way, as the eight raw bytes of a double inside the
    // value.
    const auto tag = [](uint16_t id, const std::string& value) { return Bytes(id) + Short(value); };
    // The 5 is the number of tags. The unknown id 9 stands in the middle on purpose: if it were
    // not skipped by exactly its length, the rates behind it would be misread.
    scene.decoder.ProcessMessage(BackOffice(
        128, Bytes(int32_t{0}) + Short("ACC1") + Bytes(uint8_t{1}, int32_t{5}) + tag(1, "BTCUSDT") +
                 tag(2, "$") + tag(9, "new") + tag(5, Bytes(0.1)) + tag(6, Bytes(0.2))));
    // A name of 300 characters does not fit a length of one byte, which ends at 255, so a reader
    // with the wrong width would lose its place and spoil the amounts behind it.
    scene.decoder.ProcessMessage(
        BackOffice(110, Short("ACC1") + Bytes(true, int32_t{7}) + Text(std::string(300, 'n')) +
                            Bytes(int32_t{8}, 45'000.0, 46'000.0, 1.0, 2.0, 3.0, 4.5)));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_BACKOFFICE_RLP_CONFIRMATION) == 1; }));
    const auto question = scene.manager.Reports<WM_BACKOFFICE_RLP_CONFIRMATION>().at(0);
    // The three strings are joined to compare them in one go; a mix-up between any of them changes
    // the result.
    EXPECT_EQ(question.strAccount + question.strResultID + question.strReject, "ACC1R1no");
    ASSERT_EQ(scene.manager.tags.size(), 1u);
    const TAccountFundingRate& rate = scene.manager.tags[0].accFundingRate.value();
    EXPECT_EQ(rate.AssetID, (TAssetIdentifier{"BTCUSDT", '$', 0}));
    // Exact comparison of doubles is fine here because the bytes are copied and not calculated
    // with.
    EXPECT_EQ(rate.dLongRate, 0.1);
    EXPECT_EQ(rate.dShortRate, 0.2);
    ASSERT_EQ(scene.manager.titles.size(), 1u);
    const TesouroUserTitleRec& title = scene.manager.titles[0].lstData.at(0);
    EXPECT_EQ(title.strName.size(), 300u);
    EXPECT_EQ(std::tie(title.sQntCredit, title.sQntDebt, title.sQntBlocked), std::make_tuple(1.0, 2.0, 3.0));
    EXPECT_EQ(title.curValue, Currency::FromDouble(4.5));
  });
}

// Both frames carry note 123 with one line each. They must become one note with two lines, not two
// notes, and only the frame marked as last releases it.
TEST(BackOffice, JoinsTheLinesOfANoteThatComesInPieces) {
  RunOnThread([] {
    TBackOfficeScene scene;
    std::string texts, money;
    // Each text holds its own position, so an expected "t7" or "t16" tells exactly which of the
    // seventeen was read into a field.
    for (int i = 0; i < 17; ++i) texts += Text("t" + std::to_string(i));
    // Amounts are kept as whole ten-thousandths. 0.00025 is 2.5 of them and becomes 2, 0.00035 is
    // 3.5 and becomes 4, and 1.23456 is 12345.6 and becomes 12'346.
    for (int i = 0; i < 21; ++i) money += Bytes(i == 0 ? 0.00025 : i == 1 ? 0.00035 : 1.23456);
    const auto note = [&](const std::string& good) {
      return Bytes(int32_t{123}, 45'000.0) + texts + Bytes(uint16_t{1}) + "C" + Text(good) +
             Bytes(45'100.0, int64_t{2}, 10.0) + Text("normal") + Bytes(20.0, 0.5) + money;
    };
    const auto frame = [&](uint8_t last, const std::string& notes) {
      return BackOffice(103, Short("ACC1") + Bytes(last) + notes + Bytes(int64_t{9}));
    };
    scene.decoder.ProcessMessage(frame(0, note("WIN")));
    scene.decoder.ProcessMessage(frame(1, note("WDO")));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_KRELL_BACKOFFICE_NOTAS_RETURN) == 1; }));
    const auto notes = scene.manager.Reports<WM_KRELL_BACKOFFICE_NOTAS_RETURN>();
    ASSERT_EQ(notes[0].lstBMFNotas->size(), 1u);
    const KrellBMFNotaRec& read = notes[0].lstBMFNotas->at(0);
    ASSERT_EQ(read.lstLines.size(), 2u);
    EXPECT_EQ(read.lstLines[1].strMercadoria, "WDO");
    EXPECT_EQ(read.strCorretoraEmail, "t7") << "this market's notes have no licence number";
    EXPECT_EQ(read.strCodCliente, "t16");
    EXPECT_EQ(read.curVendaDisponivel.raw, 2) << "halves go to the even neighbour";
    EXPECT_EQ(read.curCompraDisponivel.raw, 4);
    EXPECT_EQ(read.curTotalLiquidoNota.raw, 12'346);
    // The list of the other market must be absent, which is not the same as present and empty.
    EXPECT_FALSE(notes[0].lstBovespaNotas);
  });
}

// Two kinds of list are gathered side by side, their frames alternating, so entries of one must
// not end up in the other or close it early. They mark the last frame in different places:
// dividends right behind the account, brokerage just before the message number.
TEST(BackOffice, GathersDividendsAndBrokerageUntilTheLastFrame) {
  RunOnThread([] {
    TBackOfficeScene scene;
    for (const uint8_t last : {0, 1}) {
      // Only the last frame tells where the broker shows more.
      scene.decoder.ProcessMessage(BackOffice(
          107, Short("ACC1") + Bytes(last) + (last ? Short("url") : "") + Short("PETR4") +
                   Bytes(int32_t{100}, 12.5, 2.5, 10.0, 45'000.0) + Short("dividend") + Bytes(int64_t{9})));
      scene.decoder.ProcessMessage(BackOffice(
          108, Short("url") + Short("ACC1") + Short("Ana") + Bytes(1'000.0, 5.0, last, int64_t{8})));
    }
    // The brokerage is completed after the dividends, so once its message is in, the dividends
    // have been reported too and need no wait of their own.
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_KRELL_BACKOFFICE_CORRETAGEM_RETURN) == 1; }));
    const auto dividends = scene.manager.Reports<WM_KRELL_BACKOFFICE_PROVENTOS_RETURN>();
    ASSERT_EQ(dividends.size(), 1u);
    EXPECT_EQ(dividends[0].strBrokerURL, "url");
    EXPECT_EQ(dividends[0].nMessageID, TMessageID{9});
    ASSERT_EQ(dividends[0].lstProventos.size(), 2u);
    EXPECT_EQ(dividends[0].lstProventos[0].strTicker, "PETR4");
    // In ten-thousandths again: 10.0 is 100'000, and the brokerage of 5.0 further down is 50'000.
    EXPECT_EQ(dividends[0].lstProventos[1].curValueLiqPrev.raw, 100'000);
    const auto brokerage = scene.manager.Reports<WM_KRELL_BACKOFFICE_CORRETAGEM_RETURN>();
    EXPECT_EQ(brokerage[0].nMessageID, TMessageID{8});
    ASSERT_EQ(brokerage[0].lstCorretagem.size(), 2u);
    EXPECT_EQ(brokerage[0].lstCorretagem[1].curValueBrokerage.raw, 50'000);
  });
}

// Descriptions come compressed. Behind the unpacked size, the entry count and the packed size lies
// a zlib buffer in which each entry is preceded by its own length.
TEST(BackOffice, UnpacksDescriptionsAndNothingBeyondThem) {
  RunOnThread([] {
    TBackOfficeScene scene;
    const std::string account =
        Short("ACC1") + Short("123") + Bytes(uint8_t{1}) + Text("a@b.c") +
        Bytes(int32_t{11}, int64_t{22}, int32_t{0}, int64_t{0}, int32_t{0}, int64_t{0});
    const std::string entries = Bytes(static_cast<int32_t>(account.size())) + account +
                                Bytes(static_cast<int32_t>(account.size())) + account;
    // compressBound gives the most room that compress can need. The call then replaces size with
    // the length really used, and the buffer is cut to it so that the byte behind it in the frame
    // stays in its place.
    std::string packed(compressBound(entries.size()), 0);
    uLongf size = packed.size();
    compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(entries.data()),
             entries.size());
    packed.resize(size);
    // The data stays the same and only the claimed count changes. A count that is far too large or
    // negative must neither read past the two entries nor fail.
    for (const int32_t count : {2, INT32_MAX, -1}) {
      scene.decoder.ProcessMessage(
          BackOffice(134, Bytes(static_cast<int32_t>(entries.size()), count, static_cast<uint16_t>(size)) +
                              packed + Bytes(uint8_t{1})));
    }
    // The true count accounts for two of the four. The two wrong counts together may add no more
    // than the two entries that the buffer really holds.
    ASSERT_EQ(scene.manager.accounts.size(), 4u);
    EXPECT_EQ(scene.manager.accounts[3].nTelefone, 22);
  });
}

// Two equal frames with version 0 must lead to one reconnection and one state message. A request
// for each frame would keep breaking off the connection.
TEST(BackOffice, AsksOnceForANewConnectionWhenAServiceHasNoVersion) {
  RunOnThread([] {
    TBackOfficeScene scene;
    const auto state = [](uint8_t service, uint8_t version) {
      return RoutingFrame(4, Bytes(service, int64_t{1000}, uint8_t{5}, version));
    };
    scene.decoder.ProcessServiceState(state(1, 0));
    scene.decoder.ProcessServiceState(state(1, 0));
    // The treasury shares the session, so the single reconnection expected below also shows that a
    // service with a version does not ask for one.
    scene.treasury.ProcessServiceState(state(4, 2));
    // The treasury's state is sent last. Waiting for it makes the later check meaningful, since a
    // second back office message would have been sent earlier.
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_TESOURO_CONNECTION_STATE) == 1; }));
    EXPECT_EQ(scene.session.reconnections, 1);
    EXPECT_EQ(scene.manager.Values(WM_BACKOFFICE_CONNECTION_STATE), (test::TMessageValues{{1000, 5}}));
  });
}

// Orders marked as history are held back and come as one list when their end is announced, while a
// live order is reported at once on its own.
TEST(Treasury, KeepsOrdersOfTheHistoryUntilItsEnd) {
  RunOnThread([] {
    TBackOfficeScene scene;
    const auto frame = [](uint8_t subType, const std::string& payload) {
      return RoutingFrame(11, Bytes(uint16_t{1000}, subType) + payload);
    };
    const auto order = [](uint8_t isHistory) {
      return Text("ACC1") + Bytes(int32_t{7}, 1.5, uint8_t{0}) + Text("ok") + Text("C1") +
             Bytes(uint8_t{1}, int64_t{3}, int64_t{4}, 45'000.0, isHistory);
    };
    scene.treasury.ProcessMessage(frame(8, order(1)));
    scene.treasury.ProcessMessage(frame(8, order(0)));
    // The end is announced twice. The first hands over the held order, the second gives an empty
    // list, which shows that the held orders are cleared on delivery and that an empty history is
    // still answered.
    for (int i = 0; i < 2; ++i) scene.treasury.ProcessMessage(frame(5, Bytes(uint8_t{3}) + Text("ACC1")));
    scene.treasury.ProcessMessage(frame(3, Bytes(int32_t{1}, 1.0, 2.0, 3.0, int32_t{0}, int32_t{0})));
    scene.treasury.ProcessMessage(frame(5, Bytes(uint8_t{0})));
    scene.treasury.ProcessMessage(frame(5, Bytes(uint8_t{0})));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_TESOURO_MARKET_RETURN) == 1; }));
    // Two orders came in but only the live one counts here; the one from the history must not be
    // reported a second time by itself.
    EXPECT_EQ(scene.manager.Reports<WM_TESOURO_USERORDER>().size(), 1u);
    const auto lists = scene.manager.Reports<WM_TESOURO_USERORDER_LIST>();
    ASSERT_EQ(lists.size(), 2u);
    EXPECT_EQ(lists[0].lstData.at(0).nKestroID, TLocalOrderID{4});
    EXPECT_TRUE(lists[1].lstData.empty());
  });
}

// Whatever a server sends stays within the frame. The address sanitizer watches.
TEST(BackOffice, SurvivesAnyFrame) {
  RunOnThread([] {
    TBackOfficeScene scene;
    // A fixed seed gives the same frames on each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int i = 0; i < 20'000; ++i) {
      std::string payload(random() % 200, 0);
      // Every other payload uses only the bytes 0 to 3. Full-range bytes mostly give absurd
      // lengths that end the reading early, while small ones give believable lengths and counts
      // and lead deeper into the readers.
      for (char& byte : payload) byte = static_cast<char>(random() % (i % 2 ? 256 : 4));
      scene.decoder.ProcessMessage(BackOffice(static_cast<uint8_t>(random() % 140), payload));
      scene.treasury.ProcessMessage(
          RoutingFrame(11, Bytes(uint16_t{1}, static_cast<uint8_t>(i % 10)) + payload));
      // Drops the half-received lists now and then, so that both long gathering and a sudden end
      // are covered.
      if (i % 100 == 0) scene.decoder.Disconnect();
    }
  });
}

// Byte by byte.
TEST(BackOffice, SendsItsRequests) {
  RunOnThread([] {
    // The hook is set before the scene is made, so that its client finds both decoders when it
    // starts.
    g_AddKrellDecoders = [](TKrellClientProcessor& processor) {
      TBackOfficeProtocolDecoder::AddTo(processor);
      TTesouroProtocolDecoder::AddTo(processor);
    };
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    const TBrokerID broker{7};
    const TMessageID id{99};
    scene.Ask(WM_KRELL_BACKOFFICE_NOTAS_LIST, KrellNotasListRequestRec{broker, id, "ACC12"});
    scene.Ask(WM_KRELL_BACKOFFICE_NOTAS, KrellNotasRequestRec{broker, id, "A", 'B', 45'000});
    scene.Ask(WM_KRELL_BACKOFFICE_EXTRATO_CC, KrellNotasRequestRec{broker, id, "A", 'B', 45'000});
    scene.Ask(WM_KRELL_BACKOFFICE_BALANCE, KrellBalanceRequestRec{broker, id, "A"});
    scene.Ask(WM_KRELL_BACKOFFICE_PROVENTOS, KrellProventosRequestRec{broker, id, "A"});
    scene.Ask(WM_KRELL_BACKOFFICE_CORRETAGEM, KrellCorretagemRequestRec{broker, id, 1, 2});
    scene.Ask(WM_KRELL_BACKOFFICE_ACCOUNT_REQUEST, KrellBackOfficeAccountRec{broker, "A", id});
    scene.Ask(
        WM_BACKOFFICE_RLP_CONFIRMATION_RESP,
        ConfirmationRec{
            .nBrokerID = broker, .strAccount = "A", .strResultID = "RR", .bConfirm = true, .nMessageID = id});
    scene.Ask(WM_BACKOFFICE_SUB_NEW_POSITION, KrellBackOfficeNewPositionRec{broker, id, true});
    // The exchange is left at 0 and is expected on the wire as a space. The buying leverage of 5.9
    // goes out twice, first cut to the integer 5 and later in full.
    scene.Ask(WM_BACKOFFICE_CHANGE_LEVERAGE, TLeverageChangeRequest{.AssetID = {"TT", 0, 0},
                                                                    .nBrokerID = broker,
                                                                    .strAccountID = "A",
                                                                    .nRequestID = 99,
                                                                    .mtMargin = TMarginType{1},
                                                                    .pmPosition = TPositionMode{2},
                                                                    .dLeverBuy = 5.9,
                                                                    .dLeverSell = 3});
    scene.Ask(WM_BACKOFFICE_ACCOUNT_TRANSFER,
              TAccountTransfer{broker, "A", uint8_t{'B'}, uint8_t{'F'}, "TT", 500, id});
    // Carries its own request number, -2, instead of 99. It is expected in both message fields of
    // the header and once more as a 32-bit number at the end.
    scene.Ask(WM_KRELL_BACKOFFICE_CINDRAL_EXTRATO, KrellExtratoRequest{{}, -2, broker, "A", 1, 2});
    // With false, both requests go to the back office like the rest; with true, they must leave as
    // requests 59 and 60 and add nothing to the fourteen frames counted below.
    for (const bool simulator : {false, true}) {
      const TPositionModeRequest mode{.nBrokerID = broker,
                                      .strAccountID = "A",
                                      .nMessageID = id,
                                      .strTicker = "TT",
                                      .nBolsa = 36,
                                      .pmPositionMode = TPositionMode{1},
                                      .bSimulator = simulator};
      scene.Ask(WM_BACKOFFICE_POSITION_MODE, mode);
      scene.Ask(WM_BACKOFFICE_ACCOUNT_CONFIG, mode);
    }
    TransactionTitleRec treasury{.nMessageID = TMessageID{-1},
                                 .nBrokerID = broker,
                                 .strAccountID = "ACC123",
                                 .nMercadoCode = 11,
                                 .nTituloCode = 12,
                                 .sTituloQnt = 0.5,
                                 .ttsSide = 1};
    treasury.strSenha = TSecretText("password");
    scene.Ask(WM_KRELL_NEW_TESOURO_ORDER, std::move(treasury));

    const std::string account = Short("A"), ticker = Short("TT"), none = Bytes(int32_t{0});
    // One row for each back office frame, in the order of the calls above, because they are
    // compared by index. Code 2 is asked with the same record as code 1 but leaves out the market
    // letter.
    const struct {
      uint8_t nCode;
      std::string strFields;
      int64_t nMessageID = 99;
    } expected[] = {
        {0, Short("ACC12")},
        {1, account + "B" + Bytes(45'000.0)},
        {2, account + Bytes(45'000.0)},
        {3, account},
        {4, account},
        {5, Bytes(1.0, 2.0)},
        {8, account},
        {11, account + Short("RR") + Bytes(true)},
        {12, Bytes(true)},
        {14,
         Bytes(int32_t{2}) + account + ticker + " " + Bytes(int32_t{5}, uint8_t{1}, uint8_t{2}, 5.9, 3.0)},
        {15, Bytes(int32_t{1}) + account + "BF" + ticker + Bytes(int64_t{500})},
        {17, none + account + Bytes(1.0, 2.0, int32_t{-2}), -2},
        {18, none + account + ticker + Bytes(uint8_t{36}, uint8_t{1})},
        {19, none + account + ticker + Bytes(uint8_t{36})},
    };
    // The treasury order was asked for last, so once its frame is there the others have been
    // received as well.
    ASSERT_TRUE(WaitFor([&] { return scene.server->Received(9).size() == 1; }));
    const std::vector<std::string> frames = scene.server->Received(5);
    ASSERT_EQ(frames.size(), std::size(expected));
    for (size_t i = 0; i < frames.size(); ++i) {
      const auto& [code, fields, message] = expected[i];
      EXPECT_EQ(frames[i], RoutingFrame(5, Bytes(uint16_t{7}, message, code, message) + fields)) << int{code};
    }
    // The routing service itself keeps the accounts of a simulator.
    EXPECT_EQ(scene.server->ReceivedRequests(59).at(0).substr(23), frames[12].substr(23));
    // Both kinds of frame share their layout from byte 23 on. What stands before it differs, the
    // frame type to begin with, and is left out. Rows 12 and 13 are the codes 18 and 19.
    EXPECT_EQ(scene.server->ReceivedRequests(60).at(0).substr(23), frames[13].substr(23));
    const std::string order = scene.server->Received(9)[0];
    EXPECT_EQ(order.size(), 66u);
    // The offsets follow from the layout: 4 bytes of frame header, 2 of broker, 8 of message
    // number, 1 of code and 8 of message number again, so fields start at 4 + 2 + 8 + 1 + 8 = 23.
    // A message number of -1 is eight bytes of FF.
    EXPECT_EQ(order.substr(6, 8), std::string(8, '\xFF'));
    EXPECT_EQ(order[14], 1);
    // 26 bytes: a 16-bit length and eight characters make 10, two 32-bit codes 8 and the quantity
    // 8.
    EXPECT_EQ(order.substr(23, 26), "\x08\0password"s + Bytes(int32_t{11}, int32_t{12}, 0.5));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_TESOURO_USERORDER) == 1; }));
    EXPECT_EQ(scene.manager.Reports<WM_TESOURO_USERORDER>()[0].nResultCode, 2) << "it has left";
  });
}

// Many requests in a row must be spread out over time, yet none may be lost.
TEST(BackOffice, AsksForManyAccountsLittleByLittle) {
  RunOnThread([] {
    g_AddKrellDecoders = [](TKrellClientProcessor& processor) {
      TBackOfficeProtocolDecoder::AddTo(processor);
    };
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    constexpr int kAccounts = 450;
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < kAccounts; ++i) {
      scene.Ask(WM_KRELL_BACKOFFICE_ACCOUNT_REQUEST,
                KrellBackOfficeAccountRec{TBrokerID{7}, std::to_string(i), TMessageID{i}});
    }
    EXPECT_TRUE(WaitFor([&] { return scene.server->Received(5).size() >= kAccounts; }));
    // Only a lower bound is checked, so a slow machine cannot make this fail.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(90)) << "two pauses";
    const std::vector<std::string> frames = scene.server->Received(5);
    // Each request has its own account and number, so a set of 450 different frames means that all
    // of them arrived and none took the place of another.
    EXPECT_EQ(std::set<std::string>(frames.begin(), frames.end()).size(), size_t{kAccounts});
  });
}

}  // namespace
}  // namespace kestro
