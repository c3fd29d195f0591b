// What can wait, histories and reference files, beside the host's orders and live trades.
#include <atomic>
#include <chrono>
#include <string>
#include <thread>

#include "api/ConnectorSenderU.h"
#include "api/TradingScene.h"
#include "core/CompressionU.h"
#include "net/ProtocolFieldDecoderU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using test::TradingHost;
using test::WaitFor;

class OldTrades : public test::TradingSession {
 protected:
  static constexpr int kCount = 20'000;

  OldTrades() {
    standin::Ticker petr;
    const standin::Moment yesterday = standin::Now() - 86'400'000;
    for (uint32_t number = 1; number <= kCount; ++number)
      petr.history.push_back({.time = yesterday + number, .number = number, .price = 3'850});
    Market.Answer(petr);
    s_nOld = s_nOldAtFill = s_nOldAtTrade = s_nOldAtEnd = -1;
    s_bSlow = true;
    EXPECT_EQ(SetHistoryTradeCallbackV2([](TConnectorAssetIdentifier, void*, uint32_t) KCALL {
                ++s_nOld;
                if (s_bSlow) std::this_thread::sleep_for(std::chrono::milliseconds(1));
              }),
              BX_OK);
    SetSerieProgressCallback([](TAssetIDRec, int32_t progress) KCALL {
      if (progress == 100) s_nOldAtEnd = s_nOld.load();
    });
    SetTradeCallbackV2([](TConnectorAssetIdentifier, void*, uint32_t)
                           KCALL { s_nOldAtTrade = s_nOld.load(); });
    SetOrderCallback([](TConnectorOrderIdentifier order) KCALL {
      TradingHost::OnOrder(order);
      s_nOldAtFill = s_nOld.load();
    });
    EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
    EXPECT_TRUE(WaitFor([this] { return Market.Subscribed("trades PETR4:B"); }));
  }

  // Until the host is in the middle of it.
  static void HearHistory() {
    s_nOld = 0;
    EXPECT_EQ(GetHistoryTrades(u"PETR4", u"B", u"01/01/2020 00:00:00", u"01/01/2100 00:00:00"), BX_OK);
    ASSERT_TRUE(WaitFor([] { return s_nOld > 100; }));
  }

  static inline std::atomic<int> s_nOld, s_nOldAtFill, s_nOldAtTrade, s_nOldAtEnd;  // trades told by then
  static inline std::atomic<bool> s_bSlow;
};

TEST_F(OldTrades, LetNewsThroughAndEndWithTheSession) {
  Routing.Plan({.answer = standin::OrderPlan::Accept});
  const int64_t id = Buy(100, 38.5);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  HearHistory();
  ASSERT_TRUE(Market.PushTrades("PETR4:B", {{.price = 3'850}}));
  ASSERT_TRUE(Routing.FillOrder(Routing.Orders().back().clOrdId, 100, 38.5));
  ASSERT_TRUE(TradingHost::Heard(id, Filled));
  ASSERT_TRUE(WaitFor([] { return s_nOldAtTrade >= 0; }));
  EXPECT_LT(s_nOldAtFill, kCount);
  EXPECT_LT(s_nOldAtTrade, kCount);
  EXPECT_EQ(s_nOldAtEnd, -1);
  s_bSlow = false;
  ASSERT_TRUE(WaitFor([] { return s_nOldAtEnd >= 0; }));
  EXPECT_EQ(s_nOldAtEnd, kCount);

  s_bSlow = true;
  HearHistory();
  EXPECT_EQ(DLLFinalize(), BX_OK);
  EXPECT_LT(s_nOld, kCount);
}

}  // namespace
}  // namespace kestro
