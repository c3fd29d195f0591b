// Several programs that trade for the same user at once, and one that comes again: an order is known by an id
// that no other has.
#include <set>
#include <thread>

#include "api/HostProgram.h"
#include "api/TradingScene.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using test::WaitFor;

class Programs : public testing::Test {
 protected:
  Programs() { standin::TrustTestAuthority(); }

  struct Program : test::HostProgram {
    Program(const Programs& scene, const std::string& home, const std::string& argument = {})
        : HostProgram(KESTRO_ORDER_HOST, home,
                      {scene.m_Login.Port(), scene.m_Market.Port(), scene.m_Routing.Port()}, argument) {}
  };

  static std::string Home(const std::string& name) { return test::HomeFolder() + "/" + name; }

  standin::Server m_Login{standin::InfoServer(standin::LoginAccepted())};
  standin::MarketDataServer m_Market;
  standin::RoutingServer m_Routing{{{.accounts = {{.id = "ACC1"}, {.id = "ACC2"}}}}};
};

// It sends faster than a clock could count, ends or dies, and goes on at once, also for another account.
TEST_F(Programs, GiveNoIdTwiceInAllTheirLives) {
  constexpr size_t kOrders = 700;
  m_Routing.Plan({.answer = standin::OrderPlan::Accept});
  size_t sent = 0;
  for (const char* const account : {"ACC1", "ACC1", "ACC2", "ACC1"}) {
    Program program(*this, Home("one"));
    ASSERT_TRUE(program.Says("ready"));
    program.Say(fmt::format("buy {} {} 100", account, kOrders));
    sent += kOrders;
    ASSERT_TRUE(WaitFor([&] {
      std::this_thread::sleep_for(
          std::chrono::milliseconds(100));  // the server can't go on while it is asked
      return m_Routing.Requests().size() == sent;
    }));
    if (sent == kOrders) program.Say("die");
  }
  std::set<int64_t> ids;
  for (const standin::OrderRequest& request : m_Routing.Requests()) ids.insert(request.localId);
  EXPECT_EQ(ids.size(), sent);
  EXPECT_LT(*ids.rbegin(), int64_t{1} << 53) << "hosts keep them as doubles, too";
}

// Two that start at the same moment, with one data folder or with two.
TEST_F(Programs, KnowTheirOwnOrders) {
  constexpr size_t kOrders = 50;
  for (const char* const second : {"first", "second"}) {
    SCOPED_TRACE(second);
    m_Routing.Plan({});
    const size_t before = m_Routing.Requests().size();
    Program programs[] = {{*this, Home("first")}, {*this, Home(second)}};
    for (const Program& program : programs) ASSERT_TRUE(program.Says("ready"));
    for (size_t i = 0; i < 2; ++i) programs[i].Say(fmt::format("buy ACC1 {} {}", kOrders, 100 * (i + 1)));
    ASSERT_TRUE(WaitFor([&] { return m_Routing.Requests().size() == before + 2 * kOrders; }));
    m_Routing.Plan({.answer = standin::OrderPlan::Accept});
    for (size_t i = 0; i < 2; ++i) {
      Program& program = programs[i];
      const size_t own = 100 * (i + 1);
      ASSERT_TRUE(program.Says("sent ", kOrders));
      const std::vector<std::string> ids = program.Lines("sent ");
      for (const std::string& id : ids) {
        const std::string filled = fmt::format("{} {} {}", id, own, own);
        ASSERT_TRUE(program.Says("change " + filled));
        for (const std::string& change : program.Lines("change " + id))
          EXPECT_TRUE(change.starts_with(fmt::format(" {} ", own))) << "of the other's: " << change;
        program.Say("ask " + id);
        ASSERT_TRUE(program.Says("answer " + filled));
      }
      EXPECT_EQ(program.Lines("answer ").size(), kOrders);

      program.Say(fmt::format("buy ACC1 1 {}", own));
      ASSERT_TRUE(program.Says("sent ", kOrders + 1));
      const std::string id = program.Lines("sent ").back();
      ASSERT_TRUE(program.Says(fmt::format("change {} {} 0 C", id, own)));
      program.Say("cancel " + id);
      ASSERT_TRUE(program.Says("cancelled 0"));
      constexpr uint8_t kCancelled = 4;
      EXPECT_TRUE(WaitFor([&] {
        const standin::RoutingOrder order = m_Routing.Orders().back();
        return order.status == kCancelled && order.quantity == static_cast<int64_t>(own) &&
               std::to_string(order.localId) == id;
      }));
    }
  }
}

// In the destructor of a global object, which may come behind the end of the program's TLS library.
TEST_F(Programs, MayEndTheirSessionsLast) {
  for (const char* const first : {"", "tls"}) {
    SCOPED_TRACE(first);
    Program program(*this, Home("last") + first, first);
    ASSERT_TRUE(program.Says("ready"));
    program.Say("buy ACC1 1 100");
    ASSERT_TRUE(program.Says("change "));
    program.Say("leave");
    program.End();
    const std::string folder = Home("last") + first + "/roteamento/";
    for (const char* const kept : {"Brokers.dat", "*.broker", "*.accsd"})
      EXPECT_EQ(platform::FindFiles(folder, kept).size(), 1u) << kept;
  }
}

}  // namespace
}  // namespace kestro
