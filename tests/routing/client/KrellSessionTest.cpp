#include <gtest/gtest.h>

#include "core/WindowMessages.h"
#include "platform/Machine.h"
#include "routing/client/KrellScene.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using standin::RoutingFrame;
using test::RunOnThread;
using test::TKrellScene;
using test::WaitFor;

TEST(KrellSession, LogsInAndTellsWhatTheUserHas) {
  RunOnThread([] {
    TKrellScene scene({{}, {.id = 77, .accounts = {{"A"}, {"B"}, {"C"}}}});
    ASSERT_TRUE(scene.IsReady());
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_KRELL_ACCOUNT_LIST) == 2; }));
    using enum TConnectionState;
    EXPECT_EQ(scene.states, (std::vector{csConnecting, csConnectedWaiting, csConnectedLogged}));

    const auto brokers = scene.manager.Reports<WM_LOGIN_BROKER_LIST>();
    ASSERT_EQ(brokers.size(), 1u);
    EXPECT_EQ(brokers[0], (std::vector{TBrokerID{1000}, TBrokerID{77}}));
    const auto services = scene.manager.Reports<WM_KRELL_CONNECTION_STATE>();
    ASSERT_EQ(services.size(), 2u);
    EXPECT_EQ(services[0].State, TBrokerConnectionState::hcsBrokerConnected);
    EXPECT_EQ(services[0].nProtocolVersion, 3);
    const auto descriptions = scene.manager.Reports<WM_KRELL_BROKER_DESC>();
    ASSERT_EQ(descriptions.size(), 2u);
    EXPECT_EQ(descriptions[0].strNome, "SIM");
    EXPECT_EQ(descriptions[0].nAgenteID, 999);
    EXPECT_EQ(descriptions[0].lstPermission.size(), 3u);
    const auto accounts = scene.manager.Reports<WM_KRELL_ACCOUNT_LIST>();
    EXPECT_EQ(accounts[0][0].strTitular, "TESTER");
    EXPECT_EQ(accounts[1].size(), 3u);

    const std::string login = scene.server->Received(6).at(0), computer = platform::ComputerName();
    const std::string expected = "\x22\x01\0\0\x01"s + static_cast<char>(computer.size()) + '\0' + computer +
                                 "\0\x13\0\0\x05\0a@b.c\x28\0"s + "E5E9FA1BA31ECD1AE84F75CAAA474F3A663F05F4" +
                                 std::string(5, '\0');
    EXPECT_EQ(login, RoutingFrame(6, expected));
    EXPECT_EQ(scene.server->Received(0).at(0).size(), 13u) << "a keep-alive comes first";
  });
}

TEST(KrellSession, TellsWhyALoginWasRefused) {
  for (const uint8_t code : {4, 9, 14, 20, 28}) {
    RunOnThread([code] {
      TKrellScene scene({{}}, [code](TKrellScene& its) { its.server->Misbehave({.loginResults = {code}}); });
      ASSERT_TRUE(WaitFor([&] { return !scene.failures.empty(); }));
      EXPECT_EQ(scene.failures[0].actResult, static_cast<TLoginResultType>(code));
      ASSERT_TRUE(WaitFor([&] { return scene.states.back() == TConnectionState::csConnectedNotLogged; }));
      EXPECT_EQ(scene.client->GetHardLogout(), code == 14 || code == 20 || code == 28);
      EXPECT_EQ(scene.manager.Count(WM_LOGIN_BROKER_LIST), 0u);
      scene.Ask(WM_KRELL_ORDER_CANCEL, KrellOrderCancelRec{.nBrokerID = TBrokerID{1000}});
      ASSERT_TRUE(WaitFor([&] { return !scene.manager.Results().empty(); }));
      EXPECT_EQ(scene.manager.Results()[0].ResultCode, TOrderEventStatus::NotConnectedServer);
    });
  }
}

TEST(KrellSession, StaysOutAfterAHardLogout) {
  RunOnThread([] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    scene.server->SendHardLogout(14);
    ASSERT_TRUE(WaitFor([&] { return !scene.logouts.empty(); }));
    EXPECT_EQ(scene.logouts[0].actResult, TLoginResultType::WrongPass);
    EXPECT_TRUE(scene.client->GetHardLogout());
  });
}

// Others trade on the same connection.
TEST(KrellSession, ConnectsAgainOnceForABrokerWithoutAVersion) {
  RunOnThread([] {
    TKrellScene scene({{}, {.id = 77, .version = 0}});
    std::vector<KrellServiceStateRec> of77;
    ASSERT_TRUE(WaitFor([&] {
      for (const auto& state : scene.manager.Reports<WM_KRELL_CONNECTION_STATE>())
        if (state.nBrokerID == TBrokerID{77}) of77.push_back(state);
      return !of77.empty();
    }));
    EXPECT_EQ(of77[0].State, TBrokerConnectionState::hcsDisconnected);
    scene.Ask(WM_KRELL_ORDER_CANCEL, KrellOrderCancelRec{.nBrokerID = TBrokerID{1000}});
    ASSERT_TRUE(WaitFor([&] { return !scene.manager.Results().empty(); }));
    EXPECT_EQ(scene.manager.Results()[0].ResultCode, TOrderEventStatus::SentToKrellProxy);
    EXPECT_EQ(scene.server->LineCount(), 2u);
  });
}

// The brokers that the list of a login lacks are deleted, with all that is stored of them.
TEST(KrellSession, NeverHandsOverAPartOfTheBrokers) {
  RunOnThread([] {
    TKrellScene scene;
    ASSERT_TRUE(scene.IsReady());
    const std::string whole = standin::RoutingLogin(0, {1000, 77, 5}, "hello");
    std::string cuts;  // in one piece, so that the first does not end the connection before the others
    for (size_t length = 5; length < whole.size() - 1; ++length) {
      cuts += RoutingFrame(1, whole.substr(4, length - 4));
    }
    scene.server->Send(cuts);
    ASSERT_TRUE(WaitFor([&] { return scene.server->Logins() == 2; }));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_LOGIN_BROKER_LIST) == 2; }));
    for (const auto& brokers : scene.manager.Reports<WM_LOGIN_BROKER_LIST>()) {
      EXPECT_EQ(brokers, std::vector{TBrokerID{1000}});
    }
    EXPECT_FALSE(scene.failures.empty());
  });
}

}  // namespace
}  // namespace kestro
