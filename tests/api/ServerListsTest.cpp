// Hosts that name no server themselves: the login server is in a file, the others in the lists that it sends.
#include <gtest/gtest.h>

#include <map>
#include <mutex>

#include "TradingScene.h"
#include "core/BufferUtilsU.h"
#include "core/CompressionU.h"
#include "info/FilesProtocolDecoderU.h"
#include "net/ServerListManagerU.h"

namespace kestro {
namespace {

using test::TradingHost;
using test::WaitFor;

// Service bytes as they stand at index 4 of a list request, and as ServerList writes them at the
// head of its answer.
constexpr uint8_t kMarketData = 0, kRouting = 19, kInfo = 20;

// The part is compressed text: a stamp line that starts with "//", then the servers, one to a
// line. Its compressed size goes ahead of it as a 16-bit word, so a part must stay below 65536
// bytes.
std::string ServerList(uint8_t service, std::string_view servers) {
  const std::string part = Deflate("//05/03/2024 14:07:09.250\r\n" + std::string(servers), 6);
  return TFrameWriter(8).Byte(service).Word(static_cast<uint16_t>(part.size())).Byte(1).Bytes(part).Finish();
}

std::string Server(uint16_t port) { return "127.0.0.1:127.0.0.1:" + std::to_string(port) + "\r\n"; }

class ServerLists : public testing::Test {
 protected:
  // The arguments hold just a program name, so the file that Keep writes last has to lead to the
  // login server. Its port is known by then, since members are built before this body. The shorter
  // pause is a global, which the destructor puts back for later tests.
  ServerLists() {
    standin::TrustTestAuthority();
    TradingHost::Forget();
    platform::SetHostArguments(std::vector<std::string>{"host"});
    g_nMissingServersPause = 100;
    Keep(Server(m_Login.Port()));
  }
  ~ServerLists() override { g_nMissingServersPause = 15'000; }

  // As the user writes it, or what became of it.
  static void Keep(const std::string& servers) {
    // The newline leaves the first line empty, where ServerList has its stamp.
    EncryptStringToFile(TServerListManager::GetServerFilePath(BrevantiServiceType::Info, {}), "\n" + servers);
  }
  // As in a process of its own.
  static void Start() {
    TServerListManager::ChangeConnectionType();
    TradingHost::Forget();
    ASSERT_EQ(DLLInitializeLogin(u"a@b.c", u"secret", TradingHost::OnState, nullptr, nullptr, nullptr,
                                 nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
              BX_OK);
  }
  // The ticker is subscribed only after state 1 5 has come, and state 2 4 is awaited only if that
  // worked.
  static bool MayTrade() {
    return WaitFor([] { return TradingHost::CountStates(1, 5) > 0; }) &&
           SubscribeTicker(u"PETR4", u"B") == BX_OK &&
           WaitFor([] { return TradingHost::CountStates(2, 4) > 0; });
  }

  // The first request for a service gets m_strNoServers. With service 19, the count goes from 0 to
  // 1 and the list is useless; the next request finds 1 and gets the port of m_Routing. A service
  // other than 0 and 19 gets the useless list each time.
  void Answer(standin::Line& line, const std::string& frame) {
    if (frame[1] == 13) line.Send(standin::LoginAccepted());
    if (frame[1] != 9) return;
    const auto service = static_cast<uint8_t>(frame[4]);
    const std::lock_guard lock(m_Mutex);
    const bool isFirst = m_Asked[service]++ == 0;
    const bool isKnown = service == kMarketData || service == kRouting;
    const uint16_t port = service == kRouting ? m_Routing.Port() : m_Market.Port();
    line.Send(ServerList(service, isKnown && !isFirst ? Server(port) : m_strNoServers));
  }

  std::mutex m_Mutex;
  std::map<uint8_t, int> m_Asked;
  std::string m_strNoServers;
  standin::MarketDataServer m_Market;
  standin::RoutingServer m_Routing{std::vector<standin::RoutingBroker>{{}}};
  // Declared last, so it is destroyed first: its answers use the members above.
  standin::Server m_Login{
      {.certificate = standin::Certificate::Good,
       .answer = [this](standin::Line& line, const std::string& frame) { Answer(line, frame); }}};
};

TEST_F(ServerLists, WithoutServersReplaceNoneAndAreAskedForAgain) {
  for (const std::string useless : {"", "not a server\r\n::\r\n"}) {
    m_strNoServers = useless;
    // Makes the first request of this round a first one again.
    m_Asked.clear();
    Start();
    EXPECT_TRUE(MayTrade()) << "the second lists have servers";
    // Lines pile up over both rounds, so the newest is the last.
    m_Login.At(m_Login.LineCount() - 1).Reset();
    EXPECT_TRUE(WaitFor([] { return TradingHost::CountStates(0, 0) == 2; })) << "the login server is known";
    EXPECT_EQ(DLLFinalize(), BX_OK);

    Start();
    EXPECT_TRUE(MayTrade()) << "by the lists of the last run";
    EXPECT_EQ(DLLFinalize(), BX_OK);
  }
}

// The version alone has survived, by which the server would have nothing newer.
TEST_F(ServerLists, ADamagedListIsAskedForAnew) {
  const auto path = [](BrevantiServiceType service) {
    return TServerListManager::GetServerFilePath(service, {});
  };
  for (const BrevantiServiceType service : {BrevantiServiceType::Krell, BrevantiServiceType::Lumeran})
    EncryptStringToFile(path(service), "//05/03/2024 14:07:09.250\r\n");
  Start();
  EXPECT_TRUE(MayTrade());
  EXPECT_EQ(DLLFinalize(), BX_OK);
  for (const std::string& frame : m_Login.At(0).Frames()) {
    // Byte 5 and the seven after it follow the service and hold the version; eight zeros name
    // none.
    EXPECT_TRUE(frame[1] != 9 || frame.substr(5, 8) == std::string(8, '\0')) << "a version is named";
  }
}

}  // namespace
}  // namespace kestro
