// Trading where a session begins or ends in an unusual way.
#include <atomic>
#include <filesystem>
#include <set>
#include <thread>

#include "api/Logs.h"
#include "api/TradingScene.h"
#include "platform/Registry.h"

namespace kestro {
namespace {

namespace fs = std::filesystem;
using test::TradingHost;
using test::WaitFor;

// As after a start by another user, who then owns the file.
struct TUnreadableSettings {
  TUnreadableSettings() {
    // An old file has to go first, since create_symlink throws if the name is taken. A link to
    // itself exists but can't be opened, as following it never reaches a file.
    fs::remove(File);
    fs::create_symlink(File, File);
  }
  ~TUnreadableSettings() {
    EXPECT_TRUE(fs::is_symlink(File)) << "nobody knows what it holds";
    fs::remove(File);
  }
  const fs::path File = test::HomeFolder() + "/Registry.json";
};

// The order of the bases matters: the link is there before the session is constructed, and is
// checked only after the session is destroyed.
class TradingWithoutSettings : TUnreadableSettings, public test::TradingSession {};

TEST_F(TradingWithoutSettings, GoesByTheDefaults) {
  EXPECT_TRUE(TradingHost::Heard(Buy(100, 38.51), Filled));
}

struct TEnglishSettings {
  TEnglishSettings() {
    platform::RegistryKey("Software\\Brevanti\\KestroDLL\\1.0\\Preferences").Write("Language", {.data = "1"});
  }
};

class TradingInEnglish : TEnglishSettings, public test::TradingSession {};

TEST_F(TradingInEnglish, WritesNumbersForTheUserAndReadsDatesOfTheHostAsEver) {
  // There is no month 18, so BX_OK shows that the day is still read first.
  EXPECT_EQ(GetHistoryTrades(u"PETR4", u"B", u"18/12/2026", u"19/12/2026"), BX_OK);
  EXPECT_LT(Buy(0, 1'234.5), 0);
  EXPECT_EQ(DLLFinalize(), BX_OK);
  EXPECT_THAT(test::ReadLogs(), testing::HasSubstr(" Preco=1,234.5000 "));
}

class TradingEnds : public test::TradingSession {
 protected:
  static void KCALL SendAnother(TConnectorOrderIdentifier id) {
    TradingHost::OnOrder(id);
    // Before the end this yields 0, which is neither an order nor a refusal, so nothing is noted.
    if (const int64_t other = s_IsEnding ? Buy(100, 38.51) : 0; other > 0) {
      s_Sent.push_back(other);
    } else if (other < 0) {
      s_Refusals.insert(other);
    }
  }
  static inline std::atomic<bool> s_IsEnding{false};
  static inline std::vector<int64_t> s_Sent;
  // Many refusals may come; equal codes leave one element to compare.
  static inline std::set<int64_t> s_Refusals;
};

// It goes on sending until that is refused, from its callbacks, too.
TEST_F(TradingEnds, TellsWhatBecameOfEachOrder) {
  ASSERT_EQ(SetOrderCallback(SendAnother), BX_OK);
  std::vector<int64_t> sent;
  std::atomic<size_t> count{0};
  std::thread trader([&] {
    // Only a refusal ends this loop, so the join below relies on Buy giving no more ids once the
    // session has ended. The vector has no lock: the main thread watches the count, and reads the
    // vector after the join.
    for (int64_t id = Buy(100, 38.51); id > 0; id = Buy(100, 38.51), ++count) sent.push_back(id);
  });
  EXPECT_TRUE(WaitFor([&] { return count > 50; }));
  s_IsEnding = true;
  EXPECT_EQ(DLLFinalize(), BX_OK);
  trader.join();
  sent.insert(sent.end(), s_Sent.begin(), s_Sent.end());
  for (const int64_t id : sent) {
    const std::vector<test::HostOrder> told = TradingHost::Orders(id);
    ASSERT_FALSE(told.empty()) << id;
    for (const test::HostOrder& order : told) ASSERT_EQ(order.quantity, 100) << order.status;
  }
  EXPECT_THAT(s_Refusals, testing::ElementsAre(BX_NOT_INITIALIZED));
}

// Its callback holds up everything else that the host is to be told.
class TradingSlowly : test::TNoPatience, public test::TradingSession {
 protected:
  static void KCALL TakeTime(TConnectorOrderIdentifier id) {
    TradingHost::OnOrder(id);
    s_IsBusy = true;
    s_MayGoOn.wait(false);
  }
  static inline std::atomic<bool> s_IsBusy{false}, s_MayGoOn{false};
};

TEST_F(TradingSlowly, SendsNothingOnceTheLineIsGone) {
  ASSERT_EQ(SetOrderCallback(TakeTime), BX_OK);
  std::vector<int64_t> sent{Buy(100, 38.51)};
  ASSERT_TRUE(WaitFor([] { return s_IsBusy.load(); }));
  Routing.DropLine();
  // Each poll sends another order until one is refused. Those taken before that are kept, as their
  // outcome is still open.
  EXPECT_TRUE(WaitFor([&] {
    const int64_t id = Buy(100, 38.51);
    if (id > 0) sent.push_back(id);
    return id < 0;
  }));
  s_MayGoOn = true;
  s_MayGoOn.notify_all();
  for (const int64_t id : sent) {
    // The server's own list decides what the host must hear: filled if the order reached it, not
    // created otherwise.
    const bool hasArrived = std::ranges::count(Routing.Requests(), id, &standin::OrderRequest::localId) > 0;
    EXPECT_TRUE(TradingHost::Heard(id, hasArrived ? Filled : NotCreated));
  }
}

}  // namespace
}  // namespace kestro
