/*
 * Feeds service-state and login frames to a decoder and checks which window messages and
 * reconnections they lead to. Each test runs its body through RunOnThread and builds a fresh
 * TWalletScene, so the decoder, manager and session that it reads start without history. What the
 * decoder tells reaches the manager as messages, so a test first waits for a count and only then
 * compares the values.
 */
#include <gtest/gtest.h>

#include "routing/client/KrellScene.h"
#include "wallets/WalletProtocolBytes.h"

namespace kestro {
namespace {

using standin::RoutingFrame;
using standin::ServiceState;
using test::RunOnThread;
using test::TMessageValues;
using test::WaitFor;

TEST(WalletProtocol, TellsTheStatesOfItsServices) {
  RunOnThread([] {
    test::TWalletScene scene;
    scene.decoder.ProcessServiceState(ServiceState(7, 5, 1, 9));
    scene.decoder.ProcessServiceState(ServiceState(7, 0, 0, 9));
    // A number above 32 bits, so an instance cut down to an int on its way would not compare equal
    // below.
    const int64_t instance = int64_t{1} << 40;
    scene.decoder.ProcessServiceState(
        RoutingFrame(4, test::Bytes(uint8_t{10}, instance, uint8_t{5}, uint8_t{0})));
    scene.decoder.ProcessServiceState(RoutingFrame(4, test::Bytes(uint8_t{11}, instance, uint8_t{2})));
    // The frame of this kind went in last, so its message is the one to wait for before the others
    // are compared.
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_QUELLAR_CONNECTION_STATE) == 1; }));
    EXPECT_EQ(scene.manager.Values(WM_WALLET_CONNECTION_STATE), (TMessageValues{{7, 5}, {7, 0}}));
    EXPECT_EQ(scene.manager.Values(WM_COPY_CONNECTION_STATE), (TMessageValues{{instance, 5}}));
    EXPECT_EQ(scene.manager.Values(WM_QUELLAR_CONNECTION_STATE), (TMessageValues{{0, 2}}));
    EXPECT_EQ(scene.session.reconnections, 0);
  });
}

// A service that never has a version must not take the orders of all brokers down again and again.
TEST(WalletProtocol, ReconnectsOnceForABrokerWhoseServiceHasNoVersion) {
  RunOnThread([] {
    test::TWalletScene scene;
    scene.decoder.ProcessServiceState(ServiceState(7, 5, 0, 9));
    EXPECT_EQ(scene.session.reconnections, 1);
    // What is remembered about broker 7 has to outlive a disconnection. Its second report leads to
    // no reconnection but to a message with state 0, although the frame said 5. Broker 8 is new
    // and adds the second reconnection.
    scene.decoder.Disconnect();
    scene.decoder.ProcessServiceState(ServiceState(7, 5, 0, 9));
    scene.decoder.ProcessServiceState(ServiceState(8, 5, 0, 9));
    EXPECT_EQ(scene.session.reconnections, 2);
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_WALLET_CONNECTION_STATE) == 1; }));
    EXPECT_EQ(scene.manager.Values(WM_WALLET_CONNECTION_STATE), (TMessageValues{{7, 0}}));
  });
}

TEST(WalletProtocol, TellsOfARefusedLogin) {
  RunOnThread([] {
    test::TWalletScene scene;
    // Of the results 0 to 5 only three lead to a message, and the first and last of those are
    // checked by name.
    for (uint8_t result = 0; result < 6; ++result)
      scene.decoder.ProcessMessage(test::WalletFrame(0, test::Bytes(result)));
    ASSERT_TRUE(WaitFor([&] { return scene.manager.Count(WM_KRELL_AUTH_RESULT) == 3; }));
    const auto results = scene.manager.Reports<WM_KRELL_AUTH_RESULT>();
    EXPECT_EQ(results[0].Kind, TRoutingLoginType::WalletLogin);
    EXPECT_EQ(results[0].Result, TRoutingLoginResult::PasswordInvalid);
    EXPECT_EQ(results[2].Result, TRoutingLoginResult::PasswordExpired);
  });
}

}  // namespace
}  // namespace kestro
