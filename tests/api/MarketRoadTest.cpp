// The whole road of an asset's values: server, client, calculation thread, quote, the host's callbacks.
#include <gtest/gtest.h>

#include <atomic>

#include "KestroDLL.h"
#include "platform/HostArguments.h"
#include "standin/StandInInfo.h"
#include "standin/StandInMarketData.h"
#include "support/Support.h"

namespace kestro {
namespace {

// Atomic because the callbacks may run on another thread while the test polls them.
std::atomic<bool> g_bReady;
std::atomic<double> g_dClose, g_dBuy;

void KCALL OnReady() { g_bReady = true; }
void KCALL OnDaily(TAssetIDRec, const char16_t*, double, double, double, double close, double, double, double,
                   double, double, double, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t) {
  g_dClose = close;
}
void KCALL OnTinyBook(TAssetIDRec, double price, int32_t, int32_t side) {
  // Side 0 is the buy side, which is the one that the test pushes.
  if (side == 0) g_dBuy = price;
}

// Goes the same way twice, with a lost line in between. The host subscribes only once, so whatever
// the second round hears comes from subscriptions that the library renewed.
TEST(MarketRoad, AHostHearsTheDayOfATickerAlsoAfterALostConnection) {
  standin::TrustTestAuthority();
  const standin::Server info(standin::InfoServer(standin::LoginAccepted()));
  standin::MarketDataServer market;
  platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", std::to_string(info.Port()), "-m",
                                                      "127.0.0.1", std::to_string(market.Port())});
  ASSERT_EQ(DLLInitializeMarketLogin(
                u"a@b.c", u"secret", [](int32_t, int32_t) KCALL {}, nullptr, nullptr, nullptr, nullptr,
                nullptr, nullptr, nullptr),
            BX_OK);
  SetInitializedAfterLoginCallback(OnReady);
  SetDailyCallback(OnDaily);
  SetTinyBookCallback(OnTinyBook);
  // SubscribeTicker() comes only after the login is complete.
  ASSERT_TRUE(test::WaitFor([] { return g_bReady.load(); }));
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);

  // The prices differ, so values left from the first round can't satisfy the second: first 38.5
  // and 38.49, then 38.6 and 38.59.
  for (const int64_t price : {3850, 3860}) {
    const auto isSubscribed = [&] {
      // The login count ties the subscriptions to the right connection: one login in the first
      // round, two in the second.
      return market.Logins() == (price == 3850 ? 1u : 2u) && market.Subscribed("series PETR4:B 2 1 1") &&
             market.Subscribed("tiny PETR4:B") && market.Subscribed("trades PETR4:B");
    };
    ASSERT_TRUE(test::WaitFor(isSubscribed));
    market.PushDaily("PETR4:B", {.open = 3840, .high = 3900, .low = 3800, .close = price, .trades = 5});
    market.PushTinyBook("PETR4:B", true, {.price = price - 1});
    EXPECT_TRUE(test::WaitFor([&] { return g_dClose == price / 100.0 && g_dBuy == (price - 1) / 100.0; }))
        << g_dClose << " " << g_dBuy;
    std::string closes;  // plain and adjusted
    // Both halves mean 37: 3'700 in hundredths, and 370'000 with two more decimals.
    for (int i = 0; i < 10; ++i) closes += standin::StopBit(i < 5 ? 3'700 : 370'000);
    market.Push("PETR4:B", 55, closes);
    double last = 0;
    EXPECT_TRUE(test::WaitFor([&] { return GetLastDailyClose(u"PETR4", u"B", &last, 1) == BX_OK; }));
    EXPECT_EQ(last, 37);
    // This also happens after the second round, so DLLFinalize() has to cope with a line that was
    // just lost.
    market.DropLine();
  }
  EXPECT_EQ(DLLFinalize(), BX_OK);
}

}  // namespace
}  // namespace kestro
