// What can wait, histories and reference files, beside the host's orders and live trades.
#include <atomic>
#include <chrono>
#include <string>
#include <thread>

#include "api/ConnectorSenderU.h"
#include "api/TradingScene.h"
#include "core/CompressionU.h"
#include "core/RegistryUtilsU.h"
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
    // A day in milliseconds. The trades lie one millisecond apart, so all of them fall within
    // twenty seconds.
    const standin::Moment yesterday = standin::Now() - 86'400'000;
    for (uint32_t number = 1; number <= kCount; ++number)
      petr.history.push_back({.time = yesterday + number, .number = number, .price = 3'850});
    Market.Answer(petr);
    // -1 stands for "not yet", as 0 would be a possible count.
    s_nOld = s_nOldAtFill = s_nOldAtTrade = s_nOldAtEnd = -1;
    // At a millisecond or more for each trade, the whole history takes at least twenty seconds,
    // long enough for news to overtake it.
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
    // This takes the place of the host's own callback, so it passes the order on;
    // TradingHost::Heard depends on that.
    SetOrderCallback([](TConnectorOrderIdentifier order) KCALL {
      TradingHost::OnOrder(order);
      s_nOldAtFill = s_nOld.load();
    });
    EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
    EXPECT_TRUE(WaitFor([this] { return Market.Subscribed("trades PETR4:B"); }));
  }

  // Until the host is in the middle of it.
  static void HearHistory() {
    // Counts anew, since the test asks for the same history twice.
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
  // The order is open before the history starts, so that only its fill has to get past the old
  // trades.
  ASSERT_TRUE(TradingHost::Heard(id, New));
  HearHistory();
  ASSERT_TRUE(Market.PushTrades("PETR4:B", {{.price = 3'850}}));
  ASSERT_TRUE(Routing.FillOrder(Routing.Orders().back().clOrdId, 100, 38.5));
  ASSERT_TRUE(TradingHost::Heard(id, Filled));
  ASSERT_TRUE(WaitFor([] { return s_nOldAtTrade >= 0; }));
  EXPECT_LT(s_nOldAtFill, kCount);
  EXPECT_LT(s_nOldAtTrade, kCount);
  // The history hasn't ended yet, so both pieces of news came in its midst.
  EXPECT_EQ(s_nOldAtEnd, -1);
  // Without the pause the remaining trades pass quickly.
  s_bSlow = false;
  ASSERT_TRUE(WaitFor([] { return s_nOldAtEnd >= 0; }));
  // Progress 100 comes after the last trade, and letting news through has lost or doubled none.
  EXPECT_EQ(s_nOldAtEnd, kCount);

  s_bSlow = true;
  HearHistory();
  // Finalizing in the middle drops what hasn't been told, instead of telling the host the rest
  // first.
  EXPECT_EQ(DLLFinalize(), BX_OK);
  EXPECT_LT(s_nOld, kCount);
}

// Each takes some milliseconds to write.
class ManyReferenceFiles : public test::TradingSession {
 protected:
  static constexpr int kCount = 100;

  // Packed into one frame, as the login server sends them.
  static std::string HoursOf(int exchange) {
    const std::string hours = Deflate("//01/01/2024 00:00:00.000\r\n01/01/2020,127,18:00,06:00,1,06:00,0,1," +
                                          std::to_string(exchange) + ",*\r\n",
                                      6);
    // The size goes ahead as 16 bits, so the deflated text must stay below 65,536 bytes.
    return TFrameWriter(20)
        .Byte(1)
        .Text8(std::to_string(exchange))
        .Word(static_cast<uint16_t>(hours.size()))
        .Bytes(hours)
        .Finish();
  }
  static size_t Written() {
    return platform::FindFiles(test::HomeFolder() + "/MarketHours2/", "*.dat").size();
  }

  static inline std::atomic<int> s_nTrades{0};
  static inline std::atomic<bool> s_bGoOn{false};
  // Starts at the greatest value, so the check fails if no trade has set it.
  static inline std::atomic<size_t> s_nWrittenAtTrade{SIZE_MAX};
};

TEST_F(ManyReferenceFiles, LetNewsThrough) {
  SetTradeCallbackV2([](TConnectorAssetIdentifier, void*, uint32_t) KCALL {
    // Holds the host's thread in the first trade, so that everything sent meanwhile has to queue
    // behind it.
    if (++s_nTrades == 1) WaitFor([] { return s_bGoOn.load(); });
    s_nWrittenAtTrade = Written();
  });
  ASSERT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
  // Tried again until the subscription has reached the market.
  ASSERT_TRUE(WaitFor([this] { return Market.PushTrades("PETR4:B", {{.number = 1}}); }));
  ASSERT_TRUE(WaitFor([] { return s_nTrades == 1; }));
  const size_t before = Written();
  std::string files;
  for (int exchange = 100; exchange < 100 + kCount; ++exchange) files += HoursOf(exchange);
  const std::string agents = Deflate("none", 6);  // whose digest the library stores as soon as it comes
  files +=
      TFrameWriter(5).Byte(1).Word(static_cast<uint16_t>(agents.size())).Bytes(agents).Text8("LAST").Finish();
  Login->At(0).Send(files);
  ASSERT_TRUE(
      WaitFor([] { return RegReadStringPath(RegistryPaths().strBaseKey, "INFO_AGENT_MD5", "") == "LAST"; }));
  Market.PushTrades("PETR4:B", {{.number = 2}});
  ASSERT_TRUE(WaitFor([] { return g_ConnectorSender.load()->CountWaiting() > 0; }));
  s_bGoOn = true;  // now the library has all of them for the host's thread
  ASSERT_TRUE(WaitFor([] { return s_nTrades == 2; }));
  // The second trade came after the files but was told before all hundred were written.
  EXPECT_LT(s_nWrittenAtTrade, before + kCount);
  EXPECT_TRUE(WaitFor([&] { return Written() == before + kCount; }));
}

}  // namespace
}  // namespace kestro
