/*
 * Checks the algorithm service's part of the routing protocol in both directions, mostly against a
 * server that runs inside the test. TAlgoScene joins a routing client to that server: Tell sends a
 * payload put together by hand, and Next takes the record that the decoder posts from it. For
 * requests, Ask hands over a record and the test compares the frames that the server received with
 * expected codes, lengths or whole bytes. The helpers write payloads in the order of the wire, so
 * their values and the expectations in the tests must be changed together.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <random>

#include "algo/AlgoritmosDataTypesU.h"
#include "algo/AlgoritmosRequests.h"
#include "algo/VellundProtocolDecoderU.h"
#include "core/KestroDateUtils.h"
#include "core/WindowMessages.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellScene.h"
#include "support/RecordingFeed.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using standin::RoutingFrame;
using test::Bytes;
using test::RunOnThread;
using test::Short;
using test::Text;
using test::TKrellScene;
using test::WaitFor;

// Sets the hook by which a new client gets the Vellund decoder. It is a base class of its own so
// that it can run before the client is made.
struct TWithAlgorithms {
  TWithAlgorithms() { g_AddKrellDecoders = TVellundProtocolDecoder::AddTo; }
};
// Bases are constructed in the order in which they are listed, so TWithAlgorithms has to stay in
// front: the hook is then set before TKrellScene is built. Swapped, the client could start without
// this decoder.
struct TAlgoScene : TWithAlgorithms, TKrellScene {
  // The payload is preceded by the broker, 1000 in 16 bits, and by the byte that says what kind of
  // record follows. Frames from the service are numbered 12, while the requests that the server
  // receives are numbered 10.
  void Tell(uint8_t subType, const std::string& payload) {
    server->Send(RoutingFrame(12, Bytes(uint16_t{1000}, subType) + payload));
  }
  // Waits for the first message with this id, takes its record and removes it, leaving the others
  // in place. So a test can pick records of different kinds in any order, while several of one
  // kind come out in order of arrival. On a timeout the result is null, which has to be checked
  // before the record is read. The position is looked up anew after the wait because the list has
  // changed meanwhile.
  template <class Record>
  std::unique_ptr<Record> Next(uint32_t message) {
    auto& messages = manager.m_Messages;
    const auto find = [&] { return std::ranges::find(messages, message, &platform::Message::id); };
    if (!WaitFor([&] { return find() != messages.end(); })) return nullptr;
    const auto found = find();
    auto record = found->template Take<Record>();
    messages.erase(found);
    return record;
  }
};

// A block as a server sends it that has more to say than this library reads.
std::string Block(const std::string& fields, size_t extra = 0) {
  // The extra bytes lie inside the block's length. A reader has to go on at the end of the block,
  // not where its last known field ended; otherwise the fields behind it would be shifted by that
  // many bytes.
  return Text(fields + std::string(extra, 'x'));
}

// The head shared by the kinds of task. type says which definition must follow, 0 for a
// participation, 1 for a spread and 4 for a broker's own strategy; closed is the time by which a
// history sorts the task, 0 for one still open. Near the end, the byte 2 counts the care ids 8 and
// 9. The last byte, 0xF5, has more bits set than the two checkbox flags that come out of it, so
// the others have to be dropped.
std::string BasicInfo(int64_t id, bool isHistory, double closed, uint8_t type) {
  return Block(Bytes(id, int64_t{5}, 1.0, 2.0, int64_t{77}, isHistory) + Short("name") + Short("ACC1") +
                   Bytes(int64_t{0}, type, 3.0, closed, 4.0, uint8_t{1}, int32_t{1002}, uint8_t{1}) +
                   Short("op") + Short("desk") + Short("memo") + Bytes(uint8_t{1}, uint8_t{0}) + Short("me") +
                   Bytes(int64_t{0}, uint8_t{2}, int64_t{8}, int64_t{9}, uint8_t{1}, uint8_t{0xF5}),
               3);
}

// A status byte, a text, the count of assets, a block for the asset and a block of figures. Which
// figures belong there depends on the kind of task: seven for a participation, two for a spread,
// none for a broker's own strategy. The asset's 1, 2 and 3 are its executed, remaining and open
// quantity.
std::string Status(uint8_t status, const std::string& figures) {
  const std::string asset =
      Block(Short("PETR4") + Bytes(int64_t{1}, int64_t{2}, int64_t{3}, 4.0, 5.0, uint8_t{2}) + Short("") +
            Bytes(int64_t{6}, 7.0));
  return Block(Bytes(status) + Short("fine") + Bytes(uint8_t{1}) + asset + Block(figures, 1));
}

// The strategy's parameters and the hedge are blocks of their own inside the outer one, and the
// parameters carry two bytes that the reader does not know. Fields that a test compares side by
// side have different values, so that one read from the wrong place shows.
std::string Participation() {
  const std::string twap = Block(
      Bytes(int32_t{4}, 0.5, uint8_t{1}, uint8_t{0}, uint8_t{44}, uint8_t{1}, int64_t{9}, uint8_t{1}), 2);
  const std::string hedge = Block(Bytes(int32_t{3}) + Short("A") + Short("B") + Short("DOLF") + "F" +
                                  Bytes(uint8_t{2}, uint8_t{1}, int64_t{10}, 1.0, 2.0, uint8_t{0}, 3.0));
  return Block("B" + Short("PETR4") +
               Bytes(int64_t{1000}, 0.0, int64_t{100}, uint8_t{1}, 30.5, -1.0, int64_t{0}, int64_t{0},
                     uint8_t{0xFF}, 0.1, int32_t{1}, 20.0, uint8_t{0x81}, 31.0, uint8_t{2}, uint8_t{2}) +
               twap + Block(Bytes(uint8_t{1})) +
               Bytes(0.0, 1.5, uint8_t{4}, int64_t{7}, uint8_t{1}, int32_t{1}) + hedge + "F" + Short("INDF") +
               Bytes(int32_t{6}, 2.5, 3.5, 4.5));
}

// The first number comes back as nRemainWouldQtd and the last as nQtdLate, so the tests check both
// ends of the list.
std::string Figures() { return Bytes(int64_t{1}, 2.0, 3.0, int64_t{4}, int64_t{5}, 6.0, int64_t{7}); }

TEST(Vellund, ReadsATaskWithItsStrategy) {
  RunOnThread([] {
    TAlgoScene scene;
    ASSERT_TRUE(scene.IsReady());
    scene.Tell(2, BasicInfo(12, false, 0, 0) + Participation() + Status(2, Figures()));
    const auto task = scene.Next<TTaskRec>(WM_VELLUND_TASK_FULL_RETURN);
    ASSERT_TRUE(task);
    EXPECT_EQ(task->nTaskID, 12);
    EXPECT_EQ(task->lstCareID, (std::vector<int64_t>{8, 9}));
    EXPECT_EQ(task->nAutomaticCheckbox, acSendQty | acEndDate);
    EXPECT_EQ(task->TradeStrategy, TKrellTradeStrategy::DayTrade);
    const TParticipativaRec* const p = task->Participativa();
    ASSERT_TRUE(p);
    EXPECT_EQ(p->AssetID, (TAssetIdentifier{"PETR4", 'B', 0}));
    EXPECT_EQ(p->nTotalQuantity, 1000);
    EXPECT_EQ(p->nOrderQuantity, 100);
    EXPECT_THAT((std::array{p->dPrice, p->dWouldPrice, p->dMarketShare, p->dFilterPrice, p->dPriceOffset1,
                            p->dPriceOffset2, p->dStopPrice}),
                testing::ElementsAre(30.5, -1, 20, 31, 1.5, 2.5, 3.5));
    // The server sent 0xFF. Five configuration bits are kept, and the upper three must not get
    // into the record.
    EXPECT_EQ(p->pcConfigs, 0x1F);
    ASSERT_TRUE(std::holds_alternative<TWAPParameters>(p->Params));
    EXPECT_EQ(std::get<TWAPParameters>(p->Params).nRandom, 44);
    EXPECT_TRUE(std::get<TWAPParameters>(p->Params).bAutoRedist);
    EXPECT_EQ(p->btfValidity, TOrderValidity::GoodTillCancel);
    ASSERT_EQ(p->lstHedge.size(), 1u);
    EXPECT_EQ(p->lstHedge[0].HedgeID.strTicker, "DOLF");
    EXPECT_EQ(p->RefAssetID.strTicker, "INDF");
    EXPECT_EQ(p->dWouldFinancial, 4.5);
    ASSERT_TRUE(task->Status);
    EXPECT_EQ(task->Status->ctsStatus, TVellundTaskStatus::ctsWorking);
    EXPECT_EQ(task->Status->nQtdLate, 7);
    const TResponseAsset& progress = task->Status->lstAssets.at(0);
    EXPECT_THAT((std::array{progress.nExecutedQtd, progress.nRemainingQtd, progress.nOpenQtd}),
                testing::ElementsAre(1, 2, 3));
    EXPECT_EQ(progress.dAveragePrice, 5.0);
    EXPECT_EQ(progress.dCrossFinancial, 7.0);
    EXPECT_EQ(task->TickersText(), "PETR4");
  });
}

TEST(Vellund, ReadsSpreadsAndBrokersOwnStrategies) {
  RunOnThread([] {
    TAlgoScene scene;
    ASSERT_TRUE(scene.IsReady());
    const std::string leg = Block(
        "B" + Short("ITUB4") + Bytes(int64_t{1}, uint8_t{2}, int64_t{3}, int64_t{4}, uint8_t{3}, uint8_t{7}));
    // A spread's tail depends on its strategy. accounts goes before the int32 6 and cash after it,
    // and the caller passes an empty string for what its strategy does not have: 21 brings two
    // accounts, 19 the figures of the carry.
    const auto spread = [&](uint8_t strategy, const std::string& accounts, const std::string& cash) {
      return Block(Bytes(uint8_t{1}) + leg +
                   Bytes(strategy, 1.5, uint8_t{0x10}, int64_t{1}, uint8_t{5}, int64_t{2}, 3.0) + accounts +
                   Bytes(int32_t{6}) + cash + Bytes(uint8_t{1}));
    };
    scene.Tell(
        2, BasicInfo(1, false, 0, 1) +
               spread(21,
                      Bytes(int32_t{1}) + Short("a") + Short("") + Bytes(int32_t{2}) + Short("b") + Short(""),
                      "") +
               Status(2, Bytes(1.0, 2.0)));
    scene.Tell(2, BasicInfo(2, false, 0, 1) +
                      spread(19, "",
                             Bytes(int32_t{3}, uint8_t{1}, 0.5, uint8_t{2}, int32_t{1}) + Short("PETR4") +
                                 Bytes(int64_t{1}, uint8_t{1}, uint8_t{1}, 9.5)) +
                      Status(2, Bytes(1.0, 2.0)));
    const std::string corvath =
        "B" + Short("VALE3") +
        Bytes(int64_t{5}, uint8_t{1}, 1.0, 2.0, int64_t{3}, 4.0, int64_t{5}, int64_t{6}, int64_t{7},
              uint8_t{1}, uint8_t{2}, int32_t{10}, int32_t{20});
    // Type 4 wraps the strategy twice: an outer block holds a number, 1, and then the strategy's
    // own block.
    scene.Tell(2, BasicInfo(3, false, 0, 4) + Block(Bytes(int32_t{1}) + Block(corvath)) + Status(2, ""));
    // All three have the same message id, so they are told apart by their order of arrival: cross,
    // carry, custom.
    const auto cross = scene.Next<TTaskRec>(WM_VELLUND_TASK_FULL_RETURN);
    const auto carry = scene.Next<TTaskRec>(WM_VELLUND_TASK_FULL_RETURN);
    const auto custom = scene.Next<TTaskRec>(WM_VELLUND_TASK_FULL_RETURN);
    ASSERT_TRUE(cross && carry && custom && cross->Spread() && carry->Spread() && custom->Custom());
    EXPECT_EQ(cross->Spread()->strSellAccountID, "b");
    const TSpreadAsset& first = cross->Spread()->lstAssets.at(0);
    EXPECT_THAT((std::array{first.nTotalQuantity, first.nMaxFishing, first.nMinFishing}),
                testing::ElementsAre(1, 3, 4));
    EXPECT_EQ(first.bosSide, TKrellOrderSide::Sell);
    EXPECT_TRUE(cross->Spread()->bManualQty);
    EXPECT_EQ(carry->Spread()->lstDistribution.at(0).strTicker, "PETR4");
    EXPECT_EQ(carry->Spread()->dMaxFinAtContras, 9.5);
    EXPECT_EQ(carry->Status->dSpreadMarket, 2.0);
    const TCustomCorvathRec& own = *custom->Custom()->Corvath;
    EXPECT_THAT((std::array{own.nQtd, own.nBookMinQtd, own.nBreakeven, own.nStopLoss, own.nSpreadLoss}),
                testing::ElementsAre(5, 3, 5, 6, 7));
    EXPECT_EQ(own.lstMarketMakers, (std::vector<int32_t>{10, 20}));
    EXPECT_EQ(custom->Custom()->StrategyText(), "MSO");
  });
}

// A care order has no outer block, unlike the parts of a task: its fields simply follow one
// another. The int32 2 counts the orders o1 and o2, closed is the closing time, and the last
// number is the allocated quantity, 8.
std::string Care(bool isHistory, double closed) {
  return Bytes(isHistory, int64_t{1}) + Short("ACC1") + Short("op") + Bytes(int64_t{33}, uint8_t{1}) +
         Short("") + Short("PETR4") + "B" + Bytes(int64_t{100}, uint8_t{1}, 30.5, int32_t{2}) + Short("o1") +
         Short("o2") + Bytes(int32_t{1}, int64_t{12}) + Text("buy") + Bytes(int64_t{1}, 2.0) + Short("") +
         Bytes(3.0, closed, int64_t{4}, 5.0) + Short("name") + Bytes(int64_t{6}, 7.0) + Text("") +
         Bytes(int64_t{8});
}

TEST(Vellund, HandsOverHistoriesAndEventsOnceTheyAreWhole) {
  RunOnThread([] {
    TAlgoScene scene;
    ASSERT_TRUE(scene.IsReady());
    const double today = std::floor(Now());
    // A whole day is 1 in these dates, so 0.99 is 23:45:36 today and -0.01 is 23:45:36 yesterday.
    // The open task, with 0, and the one closed today go to lstTaskToday, the third to
    // lstTaskHistory.
    for (const double closed : {0.0, today + 0.99, today - 0.01})
      scene.Tell(2, BasicInfo(1, true, closed, 0) + Participation() + Status(3, Figures()));
    scene.Tell(6, Care(true, 0));
    // Message 4 ends a transfer of tasks and 7 one of care orders. The care order sent before has
    // to wait for its own end and stay out of the task list. The second 4 follows no task and
    // gives an empty list; it also lacks the number after the account, which the decoder accepts.
    scene.Tell(4, Short("ACC1") + Bytes(int64_t{77}));
    scene.Tell(7, Short("ACC1"));
    scene.Tell(4, Short("ACC1"));
    auto tasks = scene.Next<KrellTaskHistoryListRec>(WM_VELLUND_TASK_HISTORY_RETURN);
    ASSERT_TRUE(tasks);
    EXPECT_EQ(tasks->lstTaskToday.size(), 2u);
    EXPECT_EQ(tasks->lstTaskHistory.size(), 1u);
    EXPECT_TRUE(tasks->lstCareToday.empty());
    const auto cares = scene.Next<KrellTaskHistoryListRec>(WM_VELLUND_CARE_HISTORY_RETURN);
    ASSERT_TRUE(cares && cares->lstCareToday.size() == 1);
    EXPECT_EQ(cares->lstCareToday[0].lstOrders, (std::vector<std::string>{"o1", "o2"}));
    EXPECT_EQ(cares->lstCareToday[0].nAllocatedQtd, 8);
    tasks = scene.Next<KrellTaskHistoryListRec>(WM_VELLUND_TASK_HISTORY_RETURN);
    ASSERT_TRUE(tasks);
    EXPECT_TRUE(tasks->lstTaskToday.empty()) << "the next transfer begins anew";
    // Tasks of a history are not reported one by one as full tasks as well.
    EXPECT_EQ(scene.manager.Count(WM_VELLUND_TASK_FULL_RETURN), 0u);

    // Answers for two tasks of one account come side by side.
    const auto page = [&](int64_t task, uint8_t isLast, int32_t event) {
      scene.Tell(5, Short("ACC1") + Bytes(task, isLast, 1.0, uint8_t{1}, uint8_t{2}) + Short("") +
                        Bytes(int64_t{3}) + Short("me") + Bytes(event));
    };
    // The pages of tasks 1 and 2 alternate, so the decoder has to gather them by task. An answer
    // posted at its first page would hold one event, not two. The second event of task 1 is 1 *
    // 100 + 1 = 101.
    page(1, 0, 100);
    page(2, 0, 200);
    page(1, 1, 101);
    page(2, 1, 201);
    for (const int64_t task : {1, 2}) {
      const auto events = scene.Next<AlgoTaskEventListDesc>(WM_VELLUND_TASK_EVENT);
      ASSERT_TRUE(events && events->lstEvents.size() == 2);
      EXPECT_EQ(events->nTaskID, task);
      EXPECT_EQ(events->lstEvents[1].nEventID, task * 100 + 1);
    }
  });
}

TEST(Vellund, TellsStatesAndResults) {
  RunOnThread([] {
    TAlgoScene scene;
    ASSERT_TRUE(scene.IsReady());
    scene.server->Send(standin::ServiceState(1000, 5, 1, 2));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_VELLUND_CONNECTION_STATE) == 1; }));
    const auto state = std::ranges::find(scene.manager.m_Messages, uint32_t{WM_VELLUND_CONNECTION_STATE},
                                         &platform::Message::id);
    EXPECT_EQ(state->wParam, 1000);
    EXPECT_EQ(state->lParam, 5);

    // Of these three login results one leads to a report, which is checked at the end.
    for (const uint8_t result : {1, 3, 5}) scene.Tell(0, Bytes(result));
    // 0xE3 is the letter ã in the one-byte Western code page; the record has to hold it converted.
    scene.Tell(1, Bytes(int64_t{77}, uint8_t{9}, int64_t{12}) + Short("n\xE3o"));
    scene.Tell(8, Short("ACC1") + Short("op") + Bytes(int64_t{33}, uint8_t{4}, int64_t{5}, 6.0) + Short("") +
                      Bytes(int64_t{7}));
    // A status names the task without defining it: account and ids, then the same status block
    // that ends a full task.
    scene.Tell(3, Block(Short("ACC1") + Bytes(int64_t{0}, int64_t{1}, int64_t{12}, uint8_t{0})) +
                      Status(3, Figures()));
    const auto status = scene.Next<TTaskRec>(WM_VELLUND_TASK_RESULT_RETURN);
    ASSERT_TRUE(status);
    EXPECT_EQ(status->Status->nRemainWouldQtd, 1);
    const auto result = scene.Next<KrellVellundResultRec>(WM_VELLUND_TASK_MESSAGE_RETURN);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->strMessage, "não");
    EXPECT_EQ(result->nTaskID, 12);
    const auto care = scene.Next<TCareRec>(WM_VELLUND_CARE_RESULT_RETURN);
    ASSERT_TRUE(care);
    EXPECT_EQ(care->ccsStatus, TCareOrderStatus::ccsDone);
    // Read last, since the login results were sent before the records that Next has waited for by
    // now.
    const auto logins = scene.manager.Reports<WM_KRELL_AUTH_RESULT>();
    ASSERT_EQ(logins.size(), 1u);
    EXPECT_EQ(logins[0].Result, TRoutingLoginResult::PasswordBlocked);
  });
}

// The line carries the orders of all brokers: nothing that this service says may end it.
TEST(Vellund, KeepsTheLineWhateverTheServiceSends) {
  RunOnThread([] {
    TAlgoScene scene;
    ASSERT_TRUE(scene.IsReady());
    // Well-formed payloads of five kinds, from which the loop makes damaged ones. Starting from
    // good bytes lets the noise get further into the decoder than random bytes would.
    const std::pair<uint8_t, std::string> good[] = {
        {2, BasicInfo(1, false, 0, 0) + Participation() + Status(3, Figures())},
        {3, Block(Short("ACC1") + Bytes(int64_t{0}, int64_t{1}, int64_t{12}, uint8_t{0})) +
                Status(3, Figures())},
        {5, Short("ACC1") + Bytes(int64_t{1}, uint8_t{1}, 1.0, uint8_t{1}, uint8_t{2}) + Short("")},
        {6, Care(true, 0)},
        {4, Short("ACC1") + Bytes(int64_t{77})}};
    // The seed is fixed, so a failing run can be repeated with the same bytes.
    std::mt19937 random(1);
    for (int i = 0; i < 3'000; ++i) {
      // payload is a copy, so the damage does not add up from round to round. Three random bytes
      // are overwritten, odd rounds cut the payload to a shorter length, possibly zero, and each
      // fifth round, beginning with 0, replaces the kind by a number from 0 to 11.
      auto [subType, payload] = good[random() % std::size(good)];
      for (int changes = 0; changes < 3; ++changes)
        payload[random() % payload.size()] = static_cast<char>(random());
      if (i % 2) payload.resize(random() % payload.size());
      scene.Tell(i % 5 ? subType : static_cast<uint8_t>(random() % 12), payload);
    }
    scene.manager.m_Messages.clear();
    scene.Tell(1, Bytes(int64_t{-7}, uint8_t{9}, int64_t{12}) + Short("end"));
    // Damaged frames may still yield results, even after the list was cleared. Therefore the wait
    // takes one after another until the one with the text "end" turns up. The line count of 1
    // below then shows that the client did not have to connect again.
    EXPECT_TRUE(WaitFor([&] {
      const auto result = scene.Next<KrellVellundResultRec>(WM_VELLUND_TASK_MESSAGE_RETURN);
      return result && result->strMessage == "end";
    }));
    EXPECT_EQ(scene.server->LineCount(), 1u);
  });
}

// ---- Requests

TTaskRec Task(TParticipativaStrategy strategy) {
  TTaskRec task{.nCorretoraID = TBrokerID{70'000}, .nMessageID = TMessageID{99}};
  task.ttType = TAlgoTaskType::ttParticipativa;
  task.Definition = TParticipativaRec{.psStrategy = strategy, .Params = NewStrategyParameters(strategy)};
  return task;
}
TTaskRec Spread(TSpreadStrategy strategy) {
  TTaskRec task{.nCorretoraID = TBrokerID{7}};
  task.Definition = TSpreadRec{.ssStrategy = strategy};
  return task;
}

// Each request by its code and the length of its frame, which the fields add up to.
TEST(Vellund, SendsItsRequests) {
  RunOnThread([] {
    TAlgoScene scene;
    ASSERT_TRUE(scene.IsReady());
    using enum TParticipativaStrategy;
    std::vector<std::pair<uint8_t, size_t>> expected;
    // Asks and notes what should arrive in the same step, so that expected and the received frames
    // can be compared by index.
    const auto ask = [&](uint32_t message, auto record, uint8_t code, size_t length) {
      scene.Ask(message, std::move(record));
      expected.emplace_back(code, length);
    };
    // The length is that of the strategy's own parameters; the other 234 bytes are the same for
    // these tasks. For a TWAP it is an int32, a double, four single bytes, an int64 and one more
    // byte: 4 + 8 + 4 + 8 + 1 = 25, so the frame has 259 bytes.
    const std::pair<TParticipativaStrategy, size_t> strategies[] = {
        {psBasket, 0},    {psVWAP, 41},        {psTWAP, 25},    {psPOV, 16},        {psAuction, 0},
        {psSniper, 8},    {psBestExec, 10},    {psScaleIn, 20}, {psTWAPCross, 111}, {psVWAPCross, 127},
        {psPOVCross, 94}, {psSniperCross, 84}, {psIceberg, 1},  {psPegged, 0},      {psSwitch, 33}};
    for (const auto& [strategy, length] : strategies)
      ask(WM_VELLUND_NEW_PARTICIPATIVA, Task(strategy), 8, 234 + length);
    TTaskRec full = Task(psBasket);
    full.lstCareID = {1, 2, 3};
    auto& definition = std::get<TParticipativaRec>(full.Definition);
    definition.lstHedge.resize(1);
    definition.aesStyle = TAlgoExecutionStyle::aesBestOfferSniper;
    definition.lprRules = TParticipativaRec::kReferenceAsset;
    // Three care ids of 8 bytes make 24, one hedge 43, the execution style adds 8, and an empty
    // reference asset 2: the length byte of its ticker and its exchange. Together the frame has
    // 311 bytes.
    ask(WM_VELLUND_NEW_PARTICIPATIVA, full, 8, 234 + 24 + 43 + 8 + 2);

    ask(WM_VELLUND_NEW_SPREAD, Spread(TSpreadStrategy::ssPriceDiff), 9, 117);
    ask(WM_VELLUND_NEW_SPREAD, Spread(TSpreadStrategy::ssRatioCasadoDolar), 9, 125);
    ask(WM_VELLUND_NEW_SPREAD, Spread(TSpreadStrategy::ssCashCarry), 9, 143);
    ask(WM_VELLUND_NEW_SPREAD, Spread(TSpreadStrategy::ssDurationCross), 9, 129);
    // A leg without a ticker takes 29 bytes: 2 for exchange and empty ticker, 3 for side,
    // configuration and rule, and 24 for three quantities. Two legs make 117 + 58 = 175.
    TTaskRec legs = Spread(TSpreadStrategy::ssRollArbitrage);
    std::get<TSpreadRec>(legs.Definition).lstAssets.resize(2);
    ask(WM_VELLUND_NEW_SPREAD, legs, 9, 117 + 2 * 29);

    TTaskRec custom;
    custom.Definition = TCustomRec{};
    ask(WM_VELLUND_NEW_CUSTOM, custom, 10, 87);
    custom.Definition = TCustomRec{.tptType = TCustomType::tptCorvath, .Corvath = TCustomCorvathRec{}};
    ask(WM_VELLUND_NEW_CUSTOM, custom, 10, 156);

    const TBrokerID broker{7};
    const TMessageID id{99};
    // The two cancellations differ by 8 bytes: code 2 names one task by its id, code 3 means all
    // and carries no id.
    ask(WM_VELLUND_CANCEL_TASK,
        TaskChangeState{.nBrokerID = broker, .strAccount = "123", .nMessageID = id, .nTaskID = 5}, 2, 37);
    ask(WM_VELLUND_CANCEL_TASK, TaskChangeState{.nBrokerID = broker, .strAccount = "123", .bAllTasks = true},
        3, 29);
    ask(WM_VELLUND_PAUSE_TASK, TaskChangeState{.nBrokerID = broker, .strAccount = "123"}, 4, 38);
    ask(WM_VELLUND_CORRECTION_ROUTINE, TFixAttachmentParams{.nBrokerID = broker, .strTicker = "TT"}, 6, 39);
    ask(WM_VELLUND_TASK_EVENT_REQUEST, AlgoTaskEventRequestDesc{.nBrokerID = broker}, 7, 45);
    ask(WM_VELLUND_REQUEST_HISTORY, TTaskHistoryRequest{.nBrokerID = broker, .nMessageID = TMessageID{1}}, 5,
        41);
    ask(WM_VELLUND_REQUEST_CARE_HISTORY,
        TTaskHistoryRequest{.nBrokerID = broker, .nMessageID = TMessageID{2}}, 11, 41);
    ask(WM_VELLUND_NEW_CARE, TCareRec{.nBrokerID = broker}, 13, 63);
    // 344 bytes leave 44 beside the message, so its 300 characters travel whole. That is more than
    // a single length byte could count.
    ask(WM_VELLUND_CARE_ACTION, TCareActionRec{.nBrokerID = broker, .strRejectMsg = std::string(300, 'x')},
        12, 344);
    ask(WM_VELLUND_CARE_MANUALFILL, TCareManualFillRec{.nBrokerID = broker}, 14, 57);

    ASSERT_TRUE(WaitFor([&] { return scene.server->Received(10).size() == expected.size(); }));
    const std::vector<std::string> frames = scene.server->Received(10);
    for (size_t i = 0; i < frames.size(); ++i) {
      // The code stands at offset 14, behind 4 bytes of frame head, 2 of broker and 8 of message
      // id.
      EXPECT_EQ(static_cast<uint8_t>(frames[i][14]), expected[i].first) << i;
      EXPECT_EQ(frames[i].size(), expected[i].second) << i << ", code " << int{expected[i].first};
    }
    // The low 16 bits of 70,000 are 70,000 - 65,536 = 4,464.
    EXPECT_EQ(frames[0].substr(4, 2), Bytes(uint16_t{4464})) << "of a broker only these bits travel";
    const auto cancel = std::ranges::find(frames, '\2', [](const std::string& frame) { return frame[14]; });
    EXPECT_EQ(*cancel, RoutingFrame(10, Bytes(uint16_t{7}, int64_t{99}, uint8_t{2}, int64_t{99}) +
                                            Short("123") + Short("") + Bytes(int64_t{5})));

    // A task that can't be told as it is meant stays here, and whoever sent it hears so.
    std::get<TParticipativaRec>(full.Definition).psStrategy = psVWAP;
    scene.Ask(WM_VELLUND_NEW_PARTICIPATIVA, full);
    EXPECT_TRUE(WaitFor([&] {
      const auto result = scene.Next<KrellVellundResultRec>(WM_VELLUND_TASK_MESSAGE_RETURN);
      return result && result->ResultCode == TOrderEventStatus::Unknown;
    }));
    EXPECT_EQ(scene.server->Received(10).size(), expected.size());
  });
}

// Prices, quantities and accounts stand where the server looks for them.
TEST(Vellund, TellsTheServerWhatATaskIsToDo) {
  RunOnThread([] {
    TAlgoScene scene;
    ASSERT_TRUE(scene.IsReady());
    constexpr uint8_t kNo = 0, kYes = 1;
    TTaskRec task{.nCorretoraID = TBrokerID{7}, .strAccountID = "ACC1", .strName = "name"};
    task.strOperatorID = "op";
    task.strDeskID = "desk";
    task.strMemoID = "memo";
    task.nWalletID = 3;
    task.bUseTradingHour = task.bStartPaused = true;
    task.strSenha = std::string("pw");
    task.nMessageID = TMessageID{99};
    task.nKestroID = 5;
    task.nTaskID = 12;
    task.lstCareID = {8};
    task.dtStart = 1.5;
    task.dtEnd = 2.5;
    task.tsSource = TTaskSource::atsSpreadForm;
    task.TradeStrategy = TKrellTradeStrategy::DayTrade;
    task.nAutomaticCheckbox = acEndDate;
    // Bytes writes each value in the width of its type: a plain 3 takes four bytes, int64_t{3}
    // eight. The types in these expectations are therefore part of the format and not a matter of
    // style.
    const auto head = [](uint8_t code, int64_t version) {
      return Bytes(uint16_t{7}, int64_t{99}, code, int64_t{99}, version);
    };
    const std::string ids =
        Bytes(kYes, uint8_t{2}, 1002, int64_t{12}, uint8_t{1}, int64_t{8}, int64_t{5}, 1.5, 2.5);
    const std::string who = Short("op") + Short("desk") + Short("memo");
    const std::string opening = Short("ACC1") + Bytes(3) + Short("pw") + Short("name") + ids;
    const std::string closing = who + Bytes(kNo, kYes);

    VWAPCrossParameters cross;
    cross.nInterventions = 4;
    cross.dAggressiveness = 0.5;
    cross.bFollowTendency = true;
    // Travels in one byte, so 300 - 256 = 44 is expected below.
    cross.nRandom = 300;
    cross.nQtdMaxMarket = 9;
    cross.nBuyBroker = 1;
    cross.strBuyAccountID = "B";
    cross.nBuyQtd = 2;
    cross.dBuyFin = 3;
    cross.dBuyLimitPrice = 4;
    cross.dBuyMaxPart = 5;
    cross.nSellBroker = 6;
    cross.strSellAccountID = "S";
    cross.nSellQtd = 7;
    cross.dSellFin = 8;
    cross.dSellLimitPrice = 9;
    cross.dSellMaxPart = 10;
    cross.nMinQtd = 11;
    cross.mptPriceType = TMidPriceType::mptSplit;
    cross.dtBeginReserves = 12;
    cross.dtEndReserves = 13;
    // The numbers 101 to 118 occur once each among the fields, so two of them swapped on the wire
    // cannot pass. The expected order is the server's, not the record's: 102 comes before 101, 108
    // before 107, and 114 close to the end.
    TParticipativaRec p{.AssetID = {"PETR4", 'B', 0},
                        .dFinancial = 101,
                        .nTotalQuantity = 102,
                        .nOrderQuantity = 103,
                        .bosSide = TKrellOrderSide::Sell,
                        .dPrice = 104,
                        .dWouldPrice = 105,
                        .nWouldQuantity = 106,
                        .nWouldQuantityAparente = 107,
                        .dWouldFinancial = 108,
                        .pcConfigs = 0x11,
                        .dGapLimit = 109,
                        .nForceSeconds = 110,
                        .dMarketShare = 111,
                        .nFilter = 0x81,
                        .dFilterPrice = 112,
                        .aesStyle = TAlgoExecutionStyle::aesFixedPrice,
                        .btfValidity = TOrderValidity::GoodTillCancel,
                        .dGhostPrice = 113,
                        .RefAssetID = {"INDF", 'F', 0},
                        .nMaxSpread = 114,
                        .lprRules = TParticipativaRec::kReferenceAsset,
                        .nClosingAditional = 115,
                        .bClosingRest = true,
                        .dPriceOffset1 = 116,
                        .dPriceOffset2 = 117,
                        .dStopPrice = 118,
                        .psStrategy = TParticipativaStrategy::psVWAPCross,
                        .Params = cross};
    // The hedge is reordered as well: its quantity 3 is expected before the factor 2 and the
    // rounding 1.
    p.lstHedge = {{.nCorretoraID = 8,
                   .strAccountID = "H",
                   .HedgeID = {"DOLF", 'F', 0},
                   .bosSide = TKrellOrderSide::Buy,
                   .dRoundHedgePerc = 1,
                   .htHedgeType = THedgeType::htFixedQtd,
                   .dHedgeFactor = 2,
                   .nQuantity = 3,
                   .hrtRatioType = 4,
                   .dABRatio = 5}};
    task.Definition = p;
    scene.Ask(WM_VELLUND_NEW_PARTICIPATIVA, task);
    const std::string participation =
        head(8, 36) + opening + "B" + Short("PETR4") +
        Bytes(int64_t{102}, 101.0, int64_t{103}, uint8_t{2}, 104.0, 105.0, int64_t{106}, 108.0, int64_t{107},
              1, 8) +
        Short("H") + Short("") + Short("DOLF") + "F" +
        Bytes(uint8_t{1}, uint8_t{2}, int64_t{3}, 2.0, 1.0, uint8_t{4}, 5.0) +
        Bytes(uint8_t{0x11}, 109.0, 110, 111.0, uint8_t{0x81}, 112.0, uint8_t{9}, uint8_t{2}) +
        Bytes(4, 0.5, kYes, kNo, uint8_t{44}, kNo, int64_t{9}, kNo, 1) + Short("B") + Short("") +
        Bytes(int64_t{2}, 3.0, 4.0, 5.0, 6) + Short("S") + Short("") + Bytes(int64_t{7}, 8.0, 9.0, 10.0) +
        Bytes(uint8_t{3}, int64_t{11}, kNo, 12.0, 13.0, uint8_t{1}, 113.0) + closing +
        Bytes(int64_t{115}, kYes, uint8_t{4}, 116.0, 117.0) + Short("INDF") + "F" +
        Bytes(114, 118.0, kNo, uint8_t{4});

    TSpreadRec spread{.ssStrategy = TSpreadStrategy::ssFinancialCross,
                      .sTarget = 201,
                      .nConfig = 0x11,
                      .nAttachedFishing = 202,
                      .nAutomatic = 203,
                      .crRoutine = TCorrectionRoutine::crSameSide,
                      .nCorrectionMargin = 204,
                      .bManualQty = true,
                      .nBuyBroker = 205,
                      .strBuyAccountID = "B",
                      .nSellBroker = 206,
                      .strSellAccountID = "S"};
    spread.lstAssets = {{.AssetID = {"VALE3", 'B', 0},
                         .nTotalQuantity = 1,
                         .bosSide = TKrellOrderSide::Sell,
                         .nMaxFishing = 2,
                         .nMinFishing = 3,
                         .nAssetConfig = 1,
                         .frRule = TFishingRule::frThird}};
    task.Definition = spread;
    scene.Ask(WM_VELLUND_NEW_SPREAD, task);
    // A cross carries both accounts with their brokers behind the common closing; the correction
    // margin, 204, comes after them.
    const std::string crossSpread =
        head(9, 36) + opening + Bytes(uint8_t{1}) + "B" + Short("VALE3") +
        Bytes(int64_t{1}, uint8_t{2}, int64_t{2}, int64_t{3}, uint8_t{1}, uint8_t{3}) +
        Bytes(uint8_t{28}, 201.0, uint8_t{0x11}, int64_t{202}, uint8_t{2}, int64_t{203}) + closing +
        Bytes(205) + Short("B") + Short("") + Bytes(206) + Short("S") + Short("") +
        Bytes(204, kYes, uint8_t{4});

    TCustomCorvathRec corvath;
    corvath.AssetID = {"PETR4", 'B', 0};
    corvath.nQtd = 301;
    corvath.dTargetMin = 302;
    corvath.dTargetMax = 303;
    corvath.nBookMinQtd = 304;
    corvath.dMarketSharePerc = 305;
    corvath.nBreakeven = 306;
    corvath.nStopLoss = 307;
    corvath.nSpreadLoss = 308;
    corvath.bZeroPosition = true;
    corvath.lstMarketMakers = {10, 20};
    task.Definition = TCustomRec{.tptType = TCustomType::tptCorvath, .Corvath = corvath};
    scene.Ask(WM_VELLUND_NEW_CUSTOM, task);
    // A custom task has its own layout: version 7 instead of 36, the custom type in front of the
    // account, and operator, desk and memo before the ids, where the other tasks have them near
    // the end.
    const std::string custom = head(10, 7) + Bytes(1) + Short("ACC1") + Bytes(3) + Short("pw") +
                               Short("name") + who + ids + Bytes(kNo, kYes) + "B" + Short("PETR4") +
                               Bytes(int64_t{301}, kNo, 302.0, 303.0, int64_t{304}, 305.0, int64_t{306},
                                     int64_t{307}, int64_t{308}, uint8_t{2}, 10, 20, kYes);

    scene.Ask(WM_VELLUND_NEW_CARE, TCareRec{.nBrokerID = TBrokerID{7},
                                            .strSenderAccID = "ACC1",
                                            .nMessageID = TMessageID{99},
                                            .nCareID = 33,
                                            .AssetID = {"PETR4", 'B', 0},
                                            .nQtd = 400,
                                            .dPrice = 38.5,
                                            .bosSide = TKrellOrderSide::Buy,
                                            .strInstruction = "slowly"});
    const std::string care = head(13, 36) + Bytes(int64_t{33}) + Short("ACC1") + Short("PETR4") + "B" +
                             Bytes(uint8_t{1}, int64_t{400}, 38.5) + Text("slowly") + Bytes(kNo);

    const TBrokerID broker{7};
    const TMessageID message{99};
    scene.Ask(WM_VELLUND_PAUSE_TASK, TaskChangeState{.nBrokerID = broker,
                                                     .strAccount = "ACC1",
                                                     .strSenha = std::string("pw"),
                                                     .nMessageID = message,
                                                     .nTaskID = 12,
                                                     .tsStatus = 9});
    scene.Ask(WM_VELLUND_CORRECTION_ROUTINE,
              TFixAttachmentParams{.nBrokerID = broker,
                                   .strAccount = "ACC1",
                                   .strSenha = std::string("pw"),
                                   .nMessageID = message,
                                   .nTaskID = 12,
                                   .nBolsa = 'B',
                                   .strTicker = "PETR4",
                                   .crRoutine = TCorrectionRoutine::crSameSide});
    scene.Ask(WM_VELLUND_CARE_MANUALFILL, TCareManualFillRec{.nBrokerID = broker,
                                                             .strOperatorID = "op",
                                                             .nMessageID = message,
                                                             .nCareID = 33,
                                                             .nQtd = 400,
                                                             .dPrice = 38.5});
    // Pausing and correcting carry no version, unlike the requests that use head.
    const auto plainHead = [](uint8_t code) { return Bytes(uint16_t{7}, int64_t{99}, code, int64_t{99}); };
    const std::string access = Short("ACC1") + Short("pw") + Bytes(int64_t{12});
    const std::string pause = plainHead(4) + access + Bytes(uint8_t{9});
    const std::string correction = plainHead(6) + access + "B" + Short("PETR4") + Bytes(uint8_t{2});
    const std::string fill = head(14, 36) + Short("op") + Bytes(int64_t{33}, int64_t{400}, 38.5);

    const std::string expected[] = {participation, crossSpread, custom, care, pause, correction, fill};
    ASSERT_TRUE(WaitFor([&] { return scene.server->Received(10).size() == std::size(expected); }));
    const std::vector<std::string> frames = scene.server->Received(10);
    for (size_t i = 0; i < frames.size(); ++i) EXPECT_EQ(frames[i], RoutingFrame(10, expected[i])) << i;
  });
}

TEST(Vellund, AsksForTheNextHistoryWhenOneIsRefused) {
  RunOnThread([] {
    TAlgoScene scene;
    ASSERT_TRUE(scene.IsReady());
    // Ten histories of a kind may be open at once. The 10 in Received(10) is the number of the
    // request frames and has nothing to do with this limit.
    const size_t most = 10;
    size_t sent = 0;
    for (const uint32_t message : {WM_VELLUND_REQUEST_HISTORY, WM_VELLUND_REQUEST_CARE_HISTORY}) {
      // Gives the two kinds ids that cannot meet: they start at least 100 apart, and 11 are used.
      const auto first = static_cast<int64_t>(message * 100);
      for (int64_t i = 0; i <= 10; ++i)
        scene.Ask(message,
                  TTaskHistoryRequest{.nBrokerID = TBrokerID{1000}, .nMessageID = TMessageID{first + i}});
      ASSERT_TRUE(WaitFor([&] { return scene.server->Received(10).size() == sent + most; }));
      // The refusal of the fourth request frees its place, and the eleventh goes out. The totals
      // are 10 and 11 for tasks, then 21 and 22 with care orders. Ten task histories are still
      // open by then, so care orders have a limit of their own.
      scene.Tell(1, Bytes(first + 3, uint8_t{9}, int64_t{0}) + Short("no"));
      sent += most + 1;
      EXPECT_TRUE(WaitFor([&] { return scene.server->Received(10).size() == sent; }));
    }
  });
}

TEST(Vellund, WaitsForNoHistoryOnceTheServiceIsGone) {
  RunOnThread([] {
    TAlgoScene scene;
    ASSERT_TRUE(scene.IsReady());
    // Counts on the client's own thread, so that m_Pending is not read while that thread changes
    // it, and behind the requests already queued there. count is written before isCounted is set;
    // the atomic makes the number visible to the waiting thread.
    const auto waiting = [&] {
      size_t count = 0;
      std::atomic<bool> isCounted = false;
      platform::PostTask(scene.client->ThreadID(), [&] {  // behind the requests
        count = scene.client->Processor().m_Pending.Count();
        isCounted = true;
      });
      EXPECT_TRUE(WaitFor([&] { return isCounted.load(); }));
      return count;
    };
    TTaskHistoryRequest request{.nBrokerID = TBrokerID{1000}, .nMessageID = TMessageID{1}};
    scene.Ask(WM_VELLUND_REQUEST_HISTORY, request);
    request.nMessageID = TMessageID{2};
    scene.Ask(WM_VELLUND_REQUEST_CARE_HISTORY, request);
    EXPECT_EQ(waiting(), 2U);
    // request has id 2 by now, yet the task history with id 1 goes too: a removal goes by broker,
    // not by message.
    scene.Ask(WM_VELLUND_REMOVE_HISTORY_REQUEST, request);
    scene.Ask(WM_VELLUND_REMOVE_CARE_HISTORY_REQUEST, request);
    EXPECT_EQ(waiting(), 0U);
  });
}

TEST(Vellund, AsksForHistoriesOfOthersOnceAServiceIsGone) {
  RunOnThread([] {
    TAlgoScene scene;
    ASSERT_TRUE(scene.IsReady());
    TTaskHistoryRequest request{.nBrokerID = TBrokerID{1000}};
    // Ten requests to broker 1000 use up the limit, which holds across brokers, so the one to 1001
    // has to wait. Removing those of 1000 must do more than forget them: it must also send what
    // waited, which brings the count to 11.
    for (int64_t id = 1; id <= 10; ++id) {
      request.nMessageID = TMessageID{id};
      scene.Ask(WM_VELLUND_REQUEST_HISTORY, request);
    }
    scene.Ask(WM_VELLUND_REQUEST_HISTORY,
              TTaskHistoryRequest{.nBrokerID = TBrokerID{1001}, .nMessageID = TMessageID{11}});
    scene.Ask(WM_VELLUND_REMOVE_HISTORY_REQUEST, request);
    EXPECT_TRUE(WaitFor([&] { return scene.server->Received(10).size() == 11; }));
  });
}

// A task that the server has not numbered yet has the id that would stand for all.
TEST(Vellund, CancelsAllTasksOnlyWhenAskedTo) {
  test::TRecordingFeed feed;
  EXPECT_FALSE(SendVellundTaskCancel(feed, {.strAccount = "ACC1", .nTaskID = -1}));
  EXPECT_TRUE(feed.Take().empty());
  // The single cancellation clears bAllTasks even when the caller has set it, and
  // SendVellundTaskCancelAll sets it itself. So the choice of function decides, not the flag in
  // the record.
  EXPECT_TRUE(SendVellundTaskCancel(feed, {.strAccount = "ACC1", .nTaskID = 5, .bAllTasks = true}));
  SendVellundTaskCancelAll(feed, {.strAccount = "ACC1"});
  auto letters = feed.Take();
  ASSERT_EQ(letters.size(), 2u);
  EXPECT_FALSE(letters[0].Message.Take<TaskChangeState>()->bAllTasks);
  EXPECT_TRUE(letters[1].Message.Take<TaskChangeState>()->bAllTasks);
}

TEST(Vellund, HandsItsRequestsToTheRoutingClient) {
  test::TRecordingFeed recorder;
  // Each entry gives the client, the message id, the record type and the call that should send it;
  // ExpectEachIsSent takes them together with the recording feed. A new request function needs an
  // entry here to be covered.
  const test::TOperation operations[] = {
      SENDS("Krell", WM_VELLUND_NEW_PARTICIPATIVA, TTaskRec,
            SendVellundParticipativa(feed, Task(TParticipativaStrategy::psTWAP))),
      SENDS("Krell", WM_VELLUND_NEW_SPREAD, TTaskRec,
            SendVellundSpread(feed, Spread(TSpreadStrategy::ssRatio))),
      SENDS("Krell", WM_VELLUND_PAUSE_TASK, TaskChangeState, SendVellundTaskPlayPause(feed, {})),
      SENDS("Krell", WM_VELLUND_CORRECTION_ROUTINE, TFixAttachmentParams, SendCorrectionRoutine(feed, {})),
      SENDS("Krell", WM_VELLUND_TASK_EVENT_REQUEST, AlgoTaskEventRequestDesc, SendEventRequest(feed, {})),
      SENDS("Krell", WM_VELLUND_REQUEST_HISTORY, TTaskHistoryRequest, RequestTaskHistory(feed, {})),
      SENDS("Krell", WM_VELLUND_REMOVE_HISTORY_REQUEST, TTaskHistoryRequest,
            VellundRemoveHistoryRequest(feed, TBrokerID{1})),
      SENDS("Krell", WM_VELLUND_NEW_CARE, TCareRec, SendVellundCareOrder(feed, {})),
      SENDS("Krell", WM_VELLUND_CARE_ACTION, TCareActionRec, SendVellundCareAction(feed, {})),
      SENDS("Krell", WM_VELLUND_CARE_MANUALFILL, TCareManualFillRec, SendVellundCareManualFill(feed, {})),
      SENDS("Krell", WM_VELLUND_REQUEST_CARE_HISTORY, TTaskHistoryRequest, RequestCareHistory(feed, {})),
      SENDS("Krell", WM_VELLUND_REMOVE_CARE_HISTORY_REQUEST, TTaskHistoryRequest,
            VellundRemoveCareHistoryRequest(feed, TBrokerID{1})),
  };
  test::ExpectEachIsSent(recorder, operations);
}

TEST(Vellund, NamesItsCodes) {
  // An unknown code such as 255 gets the text of a known one, here that of aesStopLoss.
  EXPECT_EQ(ExecutionStyleToStr(TAlgoExecutionStyle{255}),
            ExecutionStyleToStr(TAlgoExecutionStyle::aesStopLoss));
  EXPECT_EQ(TaskStatusToStr(TVellundTaskStatus{255}), TaskStatusToStr(TVellundTaskStatus::ctsWaitingQuit));
  EXPECT_EQ(SpreadStrategyToStr(TSpreadStrategy::ssDurationCross),
            SpreadStrategyToStr(TSpreadStrategy::ssDuration) + " Cross");
  EXPECT_EQ(TaskSourceToStr(TTaskSource{255}), "InterceptedOrder");
  EXPECT_EQ(TaskSourceToStr(TTaskSource::atsBasketForm), "CSVImportForm");
  EXPECT_EQ(AssetStatusToStr(TTaskAssetStatus{9}), "asUnknown");
  EXPECT_EQ(TaskTypeToStr(TAlgoTaskType::ttBasket), "Basket");
  EXPECT_EQ(AutomaticCheckboxesToStr(acSendQty | acWouldQty), "[acSendQty,acWouldQty,]");
  // Every code has a text in each language.
  for (int code = 0; code < 256; ++code) {
    // The counter is an int, for a uint8_t would go from 255 back to 0 and the loop would not end.
    // So all 256 values are tried, whether they have a name or not.
    const auto value = static_cast<uint8_t>(code);
    for (const std::string& text :
         {ParticipationStrategyToStr(TParticipativaStrategy{value}),
          ExecutionStyleToStr(TAlgoExecutionStyle{value}), SpreadStrategyToStr(TSpreadStrategy{value}),
          CorrectionRoutineToStr(TCorrectionRoutine{value}), FishingRuleToStr(TFishingRule{value}),
          TaskStatusToStr(TVellundTaskStatus{value}), TaskTypeToStr(TAlgoTaskType{value}),
          TaskSourceToText(TTaskSource{value}), CareStatusToStr(TCareOrderStatus{value})})
      EXPECT_NE(text, "DUMMY") << code;
  }
}

}  // namespace
}  // namespace kestro
