#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>

#include "core/MessageUtilsU.h"
#include "core/ProxyUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/WindowMessages.h"
#include "net/LoginManagerU.h"
#include "net/NetworkObserverU.h"
#include "net/PingManagerU.h"
#include "net/TokenUtilsU.h"
#include "support/IdleDataFeed.h"
#include "support/Support.h"

namespace kestro {
namespace {

using namespace std::chrono_literals;
using test::RunOnThread;
using test::WaitFor;

struct TRecordingDataFeed final : test::TIdleDataFeed {
  TRecordingDataFeed() { g_DataFeeder = this; }
  ~TRecordingDataFeed() { g_DataFeeder = nullptr; }
  TConnectionState ConnectionStateChanged(const ConnectionStateRec&) override {
    return TConnectionState::csConnecting;
  }
  void DisconnnectService(BrevantiServiceType service) override { services.push_back(service); }
  std::vector<BrevantiServiceType> services;
};

struct TSubscriber final : ILoginNotifiable, IServerConnectionNotifiable {
  TSubscriber(std::string& told, char letter, bool throws = false) : log(told), name(letter), fails(throws) {}
  void LoginResult(const LoginRec&, const LoginInfoType&) override { Tell(); }
  void ServerConnectionChange(TConnectionState, int32_t, BrevantiServiceType) override { Tell(); }
  void Tell() {
    log += name;
    if (fails) throw std::runtime_error("failed");
  }
  std::string& log;
  char name;
  bool fails;
};

TEST(LoginManager, TellsSubscribersInTheirOrderAndDropsOneThatThrows) {
  RunOnThread([] {
    TRecordingDataFeed dataFeed;
    TLoginManager manager;
    std::string logins, states;
    TSubscriber a(logins, 'a'), b(logins, 'b', true), c(logins, 'c');
    for (TSubscriber* subscriber : {&a, &b, &c}) manager.AddLoginSubscriber(subscriber);
    TSubscriber d(states, 'd', true), e(states, 'e');
    for (TSubscriber* subscriber : {&d, &e}) manager.AddServerConnectionSubscriber(subscriber);

    platform::Thread client("Client", [] {
      for (int round = 0; round < 2; ++round) {
        SafePostMessage(g_LoginManagerHandle, WM_CONNECTION_STATE, std::make_unique<ConnectionStateRec>());
        SafePostMessage(g_LoginManagerHandle, WM_LOGIN_RESULT, std::make_unique<TLoginResultRec>());
      }
    });
    client.Start();
    EXPECT_TRUE(WaitFor([&] { return logins.size() == 5 && states.size() == 3; }));
    EXPECT_EQ(logins, "cbaca") << "the last to come hears first";
    EXPECT_EQ(states, "dee");
  });
}

TEST(LoginManager, DisconnectsWhatAHardLogoutEnds) {
  RunOnThread([] {
    using enum BrevantiServiceType;
    TRecordingDataFeed dataFeed;
    TLoginManager manager;
    SafePostMessage(g_LoginManagerHandle, WM_HARD_LOGOUT,
                    std::make_unique<THardLogoutRec>(THardLogoutRec{.nstService = Replay}));
    SafePostMessage(g_LoginManagerHandle, WM_HARD_LOGOUT,
                    std::make_unique<THardLogoutRec>(THardLogoutRec{.nstService = Info}));
    ASSERT_TRUE(WaitFor([&] { return dataFeed.services.size() == 4; }));
    EXPECT_EQ(dataFeed.services, (std::vector{Replay, Lumeran, Krell, Replay}));
  });
}

struct TPingClient final : IPingClient {
  void PingDisconnect() override { ++drops; }
  std::atomic<int> drops{0};
};

TEST(PingManager, DropsClientsWhenNothingAnswers) {
  TPingManager manager({});
  TPingClient client, removed;
  manager.AddClient(&client);
  manager.AddClient(&removed);
  manager.Start();
  manager.PingStart();
  std::this_thread::sleep_for(900ms);  // silence is what is tested
  manager.RemoveClient(&removed);
  manager.ActivateAckTimer();
  EXPECT_TRUE(WaitFor([&] { return client.drops == 1; }));
  EXPECT_EQ(removed.drops, 0);
}

TEST(PingManager, AMessageInTimeKeepsTheClients) {
  TPingManager manager({});
  TPingClient client;
  manager.AddClient(&client);
  manager.Start();
  manager.PingStart();
  std::this_thread::sleep_for(900ms);
  manager.ActivateAckTimer();
  std::this_thread::sleep_for(100ms);
  manager.UpdateLastRecvMsg();
  EXPECT_FALSE(WaitFor([&] { return client.drops > 0; }, 5s));
}

TEST(NetworkObserver, PutsConnectivityIntoWords) {
  using Observer = TNetworkObserver;
  constexpr struct {
    uint32_t connectivity;
    std::string_view flags, summary;
  } kCases[] = {{0, "[Disconnected]", "Disconnected"},
                {0x440, "[Internet IPV4, Internet IPV6]", "Connected"},
                {0x22, "[NoTraffic IPV6, LocalNetwork IPV4]", "Connected (local)"}};
  for (const auto& [connectivity, flags, summary] : kCases) {
    EXPECT_EQ(Observer::ConnectivityFlagsToStr(connectivity), flags);
    EXPECT_EQ(Observer::ConnectivitySummaryToStr(connectivity), summary);
  }
}

TEST(ProxySettings, ReadsTheChosenProxyAndProtectsOldCredentials) {
  const std::string& key = RegistryPaths().strPreferencesKey;
  const auto read = [](std::string_view host = "one.example.com") { return ReadProxySettings(host); };
  EXPECT_EQ(read().kind, platform::ProxyKind::None);

  RegWriteIntegerPath(key, "ProxySelection", 3);
  RegWriteStringPath(key, "ProxySocksServer", "proxy");
  RegWriteIntegerPath(key, "ProxySocksPort", 1080);
  RegWriteIntegerPath(key, "ProxyAuthentication", 1);
  RegWriteStringPath(key, "ProxyPassword", "sécret");
  StoreProxyUserName("user");
  for (int round = 0; round < 2; ++round) {
    const platform::Proxy proxy = read();
    EXPECT_EQ(proxy.kind, platform::ProxyKind::Socks5);
    EXPECT_EQ(proxy.host, "proxy");
    EXPECT_EQ(proxy.port, 1080);
    EXPECT_EQ(proxy.user, "user");
    EXPECT_EQ(proxy.password, "sécret");
    EXPECT_FALSE(RegistryEntryExists(key, "ProxyPassword")) << "the plain text is gone after the first read";
  }
  EXPECT_EQ(ReadHttpProxySettings("one.example.com").kind, platform::ProxyKind::None);

  RegWriteIntegerPath(key, "ProxySelection", 1);
  unsetenv("http_proxy");
  setenv("HTTPS_PROXY", "http://gate:3128", 1);
  EXPECT_EQ(read().host, "gate");
  EXPECT_EQ(read().user, "") << "the stored credentials are for another proxy";
  EXPECT_EQ(ReadHttpProxySettings("one.example.com").user, "user") << "but most requests bring them";
  setenv("https_proxy", "http://n%40me:w:rd%@door:8080/", 1);
  EXPECT_EQ(read().host, "door");
  EXPECT_EQ(read().port, 8080);
  EXPECT_EQ(read().user, "n@me");
  EXPECT_EQ(read().password, "w:rd%");

  constexpr struct {
    const char *list, *host;
    bool isDirect;
  } kCases[] = {
      {"localhost, Example.com", "one.example.com", true},
      {".example.com", "one.example.com", true},
      {"one.example.com", "ONE.example.com", true},
      {"example.com", "notexample.com", false},
      {"two.example.com,", "example.com", false},
      {"*", "anywhere", true},
      {"10.0.0.1", "10.0.0.1", true},
      {"0.0.1", "localhost", false},
  };
  for (const auto& [list, host, isDirect] : kCases) {
    setenv("no_proxy", list, 1);
    EXPECT_EQ(read(host).kind == platform::ProxyKind::None, isDirect) << list << " " << host;
  }
  unsetenv("no_proxy");
  setenv("https_proxy", "http://door", 1);
  EXPECT_EQ(read().port, 80);
  setenv("https_proxy", "nonsense", 1);
  EXPECT_EQ(read().kind, platform::ProxyKind::None);
}

TEST(Token, IsValidByItsForm) {
  // {"typ":"JWT"} and {"exp":4102444800}, then {"typ":"jwt"}, {"exp":-1} and []
  constexpr std::string_view kHeader = "eyJ0eXAiOiJKV1QifQ", kPayload = "eyJleHAiOjQxMDI0NDQ4MDB9";
  const auto valid = [](std::string_view header, std::string_view payload) {
    return IsValidJWT(std::string(header) + "." + std::string(payload) + ".signature");
  };
  EXPECT_TRUE(valid(kHeader, kPayload)) << "a date after 2038 included";
  EXPECT_FALSE(valid("eyJ0eXAiOiJqd3QifQ", kPayload));
  EXPECT_FALSE(valid(kHeader, "eyJleHAiOi0xfQ"));
  EXPECT_FALSE(valid("W10", kPayload));
  EXPECT_FALSE(valid("?", kPayload));
  std::string nested = "eyJhIjog";  // {"a": [[[…]]]}
  for (const char* brackets : {"W1tb", "XV1d"}) {
    for (int i = 0; i < 100'000; ++i) nested += brackets;
  }
  EXPECT_FALSE(valid(nested + "fQ", kPayload));
  EXPECT_FALSE(IsValidJWT(kHeader));
  EXPECT_FALSE(IsValidJWT(""));

  LoginRec login;
  for (const auto& [token, kept] : {std::pair{std::string(kHeader) + "." + std::string(kPayload), true},
                                    std::pair{std::string("token"), false}}) {
    login.strTokenSSO = token;
    SetCurrentLogin(login);
    EXPECT_EQ(GetCurrentLogin().strTokenSSO, kept ? token : "");
  }
}

}  // namespace
}  // namespace kestro
