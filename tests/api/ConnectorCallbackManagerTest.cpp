/*
 * Two tests drive the callback manager without a server. One hands it login results and connection
 * changes and compares the pairs that reach the state callback; the other keeps four threads
 * sending market data while the manager is stopped. The pairs gather in a global because the
 * callback is a plain function, so the first test empties it between its steps.
 */
#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>
#include <utility>
#include <vector>

#include "api/ConnectorCallbackManagerU.h"
#include "records/KeptAssets.h"
#include "support/IdleRouting.h"
#include "support/Support.h"

namespace kestro {
namespace {

using TState = std::pair<int32_t, int32_t>;
std::vector<TState> g_States;

// The pair is stored before the throw, so a state counts as heard although the call ends in an
// exception. The test can only go on if the manager keeps that exception to itself.
void KCALL OnState(int32_t type, int32_t value) {
  g_States.emplace_back(type, value);
  throw std::runtime_error("host");  // which changes nothing
}

// Stands in as the global router for as long as it lives and remembers the last subscriber,
// through which the test then speaks to the manager.
struct TRouting final : test::TIdleRoteamento {
  TRouting() { g_Roteamento = this; }
  ~TRouting() { g_Roteamento = nullptr; }
  void AddAuthSubscriber(IRotAuthNotifiable* added) override { subscriber = added; }
  void RemoveAuthSubscriber(IRotAuthNotifiable*) override { subscriber = nullptr; }
  IRotAuthNotifiable* subscriber = nullptr;
};

TEST(ConnectorCallbackManager, TellsLoginsAndConnectionsAsStates) {
  TConnectorCallbackManager callbacks;
  ILoginNotifiable& logins = callbacks;
  IServerConnectionNotifiable& connections = callbacks;
  logins.LoginResult({}, {});  // nobody listens yet
  callbacks.m_StateCallback = OnState;
  // The first five results become 0 to 4 in this order; 4, 30 and 255 have no state of their own
  // and all become 200.
  for (const int result : {0, 14, 9, 8, 12, 4, 30, 255})
    logins.LoginResult({}, {.LoginResult = static_cast<TLoginResultType>(result)});
  EXPECT_EQ(g_States,
            (std::vector<TState>{{0, 0}, {0, 1}, {0, 2}, {0, 3}, {0, 4}, {0, 200}, {0, 200}, {0, 200}}));

  g_States.clear();
  // Four services bring two pairs, so a change in some services must stay silent.
  for (const int service : {0, 19, 20, 13}) {
    connections.ServerConnectionChange(TConnectionState::csConnectedLogged, 1,
                                       static_cast<BrevantiServiceType>(service));
  }
  EXPECT_EQ(g_States, (std::vector<TState>{{2, 4}, {1, 4}}));

  g_States.clear();
  TRouting routing;
  callbacks.InitializeAfterLogin();
  ASSERT_TRUE(routing.subscriber);
  routing.subscriber->AuthResult(5, "");
  EXPECT_EQ(g_States, (std::vector<TState>{{0, 5}}));
  // Has to come while the router still exists, since the subscription is withdrawn from it.
  callbacks.ExecuteDestroy();
  EXPECT_FALSE(routing.subscriber);
}

TEST(ConnectorCallbackManager, TakesDataWhileItStops) {
  test::RunOnThread([] {
    CreateConnectorCallbackManager();
    g_ConnectorCallback.load()->ExecuteCreate();
    std::atomic<bool> done{false};
    std::atomic<int> sent{0};
    std::vector<std::thread> producers;
    for (int producer = 0; producer < 4; ++producer) {
      producers.emplace_back([&] {
        for (IConnectorSender& sender = *g_ConnectorSender; !done; ++sent) {
          sender.AddQuoteRTSafe({{KeepAssetID({"PETR4", 'B', 0}), {}}});
          sender.AddOfferBookSafe(std::make_unique<BookOfferUpdateSignal>());
          sender.AddInvalidTicker({{"PETR4", 'B', 0}});
        }
      });
    }
    EXPECT_TRUE(test::WaitFor([&] { return sent > 1000; }));
    // Only stops the manager. The object behind g_ConnectorSender stays, and the producers must
    // get another 1000 rounds through it.
    g_ConnectorCallback.load()->ExecuteDestroy();
    const int stopped = sent;
    EXPECT_TRUE(test::WaitFor([&] { return sent > stopped + 1000; }));
    done = true;
    // Each producer holds a reference to the sender, so all must have ended before it is
    // destroyed.
    for (std::thread& producer : producers) producer.join();
    DestroyConnectorCallbackManager();
    EXPECT_FALSE(g_ConnectorSender || g_ConnectorCallback);
  });
}

}  // namespace
}  // namespace kestro
