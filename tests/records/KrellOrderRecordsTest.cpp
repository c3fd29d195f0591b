#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "core/MessageUtilsU.h"
#include "logging/LogStartU.h"
#include "logging/SemiStructuredLogU.h"
#include "records/KrellOrderRecords.h"

namespace kestro {
namespace {

KrellOrderRec Report(int64_t id) {
  KrellOrderRec order;
  order.nBrokerID = TBrokerID{15003};
  order.strAccountID = "account " + std::to_string(id);
  order.AssetID = {"PETR4", 'B', 0};
  order.nKestroID = TLocalOrderID{id};
  order.nWalletID = 9'876'543'210;
  order.Status = TKrellOrderStatus::PartiallyFilled;
  order.TipoOrdem = TKrellOrderType::StopLimit;
  order.ostOrigin = TOrderSourceType::Krell;
  order.dPrice = 38.155;
  order.curBrokerage = {-12'345'678};
  order.dtCreationDate = 45429.4375 + 0.125 / 86'400;
  for (int64_t trade = 0; trade < id % 4; ++trade) {
    order.lstTrade.push_back(
        {.dtDate = 45429.5, .nQtd = id, .strExecID = "execution " + std::to_string(trade)});
  }
  return order;
}

TEST(KrellOrderRec, TextShowsEveryFieldOnItsLabel) {
  EXPECT_EQ(
      Report(6).ToString(),
      "BrokerID=15003 AccountID=account 6 SubAccountID= WalletID=9876543210 AssetID=PETR4_B_0 TradeCount=2 "
      "ClOrdID= OrderID= SecondaryOrderID= Status=PartiallyFilled Origin=Krell MessageID=0 KestroID=6 "
      "Price=38,16 AvgPrice=0,00 Qtd=0 AcumQtd=0 Brokerage=-R$ 1.234,57 CreationDate=2024/05/17 10:30:00.125 "
      "LastUpdate=1899/12/30 00:00:00.000 CloseDate=1899/12/30 00:00:00.000 "
      "ScheduledDate=1899/12/30 00:00:00.000 TipoOrdem=StopLimit HedgeID=0 EventID=0 CallID=0 CrossID= "
      "TaskID=0 "
      "ExecType=0 TradeStrategy=0 StrategyID=0 StopPrice=0,00 StopLossPrice=0,00 LossPrice=0,00 "
      "StopGainPrice=0,00 GainPrice=0,00 BrokerRejectReason=0");
}

TEST(KrellOrderRec, IsCorruptBeyondItsLimits) {
  const struct {
    int64_t nBrokerage, nMessageID;
    int32_t nHedgeID;
    bool bIsCorrupt;
  } cases[] = {
      {100'000'000, -10, 20, false},
      {-100'000'000, 0, -1, false},
      {100'000'001, 0, 0, true},
      {-100'000'001, 0, 0, true},
      {INT64_MIN, 0, 0, true},
      {0, -11, 0, true},
      {0, 0, 21, true},
      {0, 0, -2, true},
  };
  for (const auto& test : cases) {
    KrellOrderRec order;
    order.curBrokerage = {test.nBrokerage};
    order.nMessageID = TMessageID{test.nMessageID};
    order.nHedgeID = test.nHedgeID;
    EXPECT_EQ(order.IsCorrupt(), test.bIsCorrupt)
        << test.nBrokerage << " " << test.nMessageID << " " << test.nHedgeID;
  }
}

// The way of a report: decoded on one thread, kept, copied, logged and freed on another.
TEST(KrellOrderRec, TravelsBetweenThreads) {
  constexpr int64_t kReports = 2'000;
  constexpr uint32_t kReportsWaiting = 3000;
  InitializeLogs();
  std::vector<KrellOrderRec> kept;
  std::unique_ptr<TMessageQueueHandler<std::unique_ptr<KrellOrderRec>>> queue;
  platform::Thread manager("Manager", [&] {
    platform::Message message;
    while (kept.size() < kReports && platform::ReadMessage(message)) {
      queue->Drain(100, 0, "Manager : ", [&](std::unique_ptr<KrellOrderRec> report) {
        kept.push_back(*report);
        LogStructured(report->ToFmtBlock());
      });
    }
  });
  queue =
      std::make_unique<TMessageQueueHandler<std::unique_ptr<KrellOrderRec>>>(manager.Id(), kReportsWaiting);
  manager.Start();
  std::thread decoder([&] {
    for (int64_t id = 0; id < kReports; ++id) queue->Send(std::make_unique<KrellOrderRec>(Report(id)));
  });
  decoder.join();
  manager.Join();
  FinalizeLogs();
  ASSERT_EQ(kept.size(), kReports);
  for (int64_t id = 0; id < kReports; ++id) {
    ASSERT_EQ(kept[id].ToString(), Report(id).ToString());
    ASSERT_EQ(kept[id].lstTrade.size(), id % 4);
  }
}

}  // namespace
}  // namespace kestro
