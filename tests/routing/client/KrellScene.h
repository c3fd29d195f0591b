#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "core/SecurityUtilsU.h"
#include "net/LoginManagerU.h"
#include "platform/HostArguments.h"
#include "routing/client/KrellClientU.h"
#include "routing/client/KrellReports.h"
#include "standin/StandInRouting.h"
#include "support/IdleRouting.h"
#include "support/Support.h"

namespace kestro::test {

// The password is stored as a SHA-1 hex digest in the first slot. Tests that need a refused login
// change the server's behaviour and keep these credentials.
inline LoginRec SomeRoutingLogin() {
  LoginRec login;
  login.bxtLoginType = TLoginType::UserEmail;
  login.strLogin = "a@b.c";
  login.arPassword[0] = HashPasswordSHA1Hex("secret");
  return login;
}

using TMessageValues = std::vector<std::pair<int64_t, int64_t>>;

// Keeps what the connection hands over.
class TRecordingRoteamento : public TIdleRoteamento {
 public:
  // All three handles lead to one window, so messages for the manager, the algorithms and the
  // wallets end up in the same list, in order of arrival.
  platform::WindowId GetHandle() const override { return m_Window.Id(); }
  platform::WindowId GetAlgoritmosManagerHandle() const override { return m_Window.Id(); }
  platform::WindowId GetWalletManagerHandle() const override { return m_Window.Id(); }
  void SafeAddFullOrder(KrellOrderRec order) override { Keep(m_Orders, std::move(order)); }
  void SafeAddOrderResult(KrellMessageResultRec result) override { Keep(m_Results, std::move(result)); }
  void SafeAddOrderHistory(KrellOrderHistoryListRec list) override { Keep(m_Histories, std::move(list)); }
  void SafeAddOrderChecksum(KrellOrderHistoryChecksumRec sum) override { Keep(m_Checksums, std::move(sum)); }
  void SafeAddPositionFull(KrellOrderHistoryListRec list) override { Keep(m_Positions, std::move(list)); }
  void SafeAddAccountConfig(TBrokerID, TPositionAccoutConfig config) override {
    Keep(m_Configs, std::move(config));
  }

  std::vector<KrellOrderRec> Orders() const { return Copy(m_Orders); }
  std::vector<KrellMessageResultRec> Results() const { return Copy(m_Results); }
  std::vector<KrellOrderHistoryListRec> Histories() const { return Copy(m_Histories); }
  std::vector<KrellOrderHistoryChecksumRec> Checksums() const { return Copy(m_Checksums); }
  std::vector<KrellOrderHistoryListRec> Positions() const { return Copy(m_Positions); }
  std::vector<TPositionAccoutConfig> Configs() const { return Copy(m_Configs); }

  // The records that came under this message.
  template <uint32_t nMessage>
  std::vector<TKrellReport<nMessage>> Reports() {
    // Takes the records out: a second call returns what has arrived since. A message with this id
    // but without a fitting record is skipped here and erased below all the same, so Count falls
    // to 0.
    std::vector<TKrellReport<nMessage>> records;
    for (platform::Message& message : m_Messages) {
      if (message.id != nMessage) continue;
      if (auto record = message.Take<TKrellReport<nMessage>>()) records.push_back(std::move(*record));
    }
    std::erase_if(m_Messages, [](const platform::Message& message) { return message.id == nMessage; });
    return records;
  }
  // wParam and lParam of those that bring no record.
  TMessageValues Values(uint32_t id) const {
    // Unlike Reports, this leaves the messages in place and does not check whether one carries a
    // record.
    TMessageValues values;
    for (const platform::Message& message : m_Messages) {
      if (message.id == id) values.emplace_back(message.wParam, message.lParam);
    }
    return values;
  }
  size_t Count(uint32_t message) const {
    return static_cast<size_t>(std::ranges::count(m_Messages, message, &platform::Message::id));
  }

  // No lock guards this list, so it may be read only on the thread that handles the window's
  // messages.
  std::vector<platform::Message> m_Messages;  // of the window's thread

 private:
  template <class T>
  void Keep(std::vector<T>& list, T record) {
    std::lock_guard lock(m_Mutex);
    list.push_back(std::move(record));
  }
  template <class T>
  std::vector<T> Copy(const std::vector<T>& list) const {
    // Returns a snapshot, so that the lock is released before the test looks at the items.
    std::lock_guard lock(m_Mutex);
    return list;
  }

  mutable std::mutex m_Mutex;
  std::vector<KrellOrderRec> m_Orders;
  std::vector<KrellMessageResultRec> m_Results;
  std::vector<KrellOrderHistoryListRec> m_Histories, m_Positions;
  std::vector<KrellOrderHistoryChecksumRec> m_Checksums;
  std::vector<TPositionAccoutConfig> m_Configs;
  // Declared last, so the lists exist before its callback can run and are destroyed after it.
  platform::Window m_Window{[this](platform::Message& message) { m_Messages.push_back(std::move(message)); }};
};

// The routing client, its server, and who listens to it. On a thread with a queue.
struct TKrellScene {
  struct TClient final : TKrellClient {
    TClient() : TKrellClient(0, nullptr, TConnectionMode::cmDefault) {}
    using TKrellClient::Processor;
  };

  std::vector<TConnectionState> states;
  std::vector<TLoginFailRec> failures;
  std::vector<THardLogoutRec> logouts;
  platform::Window window{[this](platform::Message& message) {
    if (const auto state = message.Take<ConnectionStateRec>()) states.push_back(state->csState);
    if (const auto failure = message.Take<TLoginFailRec>()) failures.push_back(*failure);
    if (const auto logout = message.Take<THardLogoutRec>()) logouts.push_back(*logout);
  }};
  // Declared before server and client and therefore destroyed after them, since the client calls
  // into it.
  TRecordingRoteamento manager;
  std::unique_ptr<standin::RoutingServer> server;
  std::unique_ptr<TClient> client;

  explicit TKrellScene(std::vector<standin::RoutingBroker> brokers = {{}},
                       const std::function<void(TKrellScene&)>& prepare = nullptr)
      : server(std::make_unique<standin::RoutingServer>(std::move(brokers))) {
    standin::TrustTestAuthority();
    // The port is known only once the server exists, which is why the member initializer builds it
    // first.
    platform::SetHostArguments(std::vector<std::string>{"-h", "127.0.0.1", std::to_string(server->Port())});
    g_LoginManagerHandle = window.Id();
    g_Roteamento = &manager;
    client = std::make_unique<TClient>();
    // Runs with the client built but not started, so a test can still decide how the server treats
    // the first login.
    if (prepare) prepare(*this);
    client->Start();
    client->Login(SomeRoutingLogin());
  }
  // The client's thread may use the globals until WaitFor returns, so they are cleared last.
  ~TKrellScene() {
    client->Release();
    client->WaitFor();
    client.reset();
    g_Roteamento = nullptr;
    g_LoginManagerHandle = 0;
  }

  // Also when the brokers and accounts are known.
  bool IsReady() {
    // Counts on the scene's own manager. If g_Roteamento is redirected before the account list has
    // come, this times out and returns false.
    return WaitFor([this] { return client->GetLogged() && manager.Count(WM_KRELL_ACCOUNT_LIST) > 0; });
  }
  // A request, and what the client thread has done with it.
  template <class T>
  void Ask(uint32_t message, T record) {
    client->Request(message, std::move(record));
  }
};

}  // namespace kestro::test
