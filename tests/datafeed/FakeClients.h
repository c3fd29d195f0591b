#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "datafeed/ClientFactories.h"

namespace kestro::test {

// What the fake clients were asked to do, in order: "Krell", "Lumeran0 Login", "Lumeran0 NewToken".
class TClientDiary {
 public:
  static void Write(std::string line) {
    std::lock_guard lock(s_Mutex);
    s_Lines.push_back(std::move(line));
  }
  static std::vector<std::string> Read() {
    std::lock_guard lock(s_Mutex);
    return s_Lines;
  }
  static size_t Count(std::string_view line) {
    const std::vector<std::string> lines = Read();
    return static_cast<size_t>(std::ranges::count(lines, line));
  }
  static void Clear() {
    std::lock_guard lock(s_Mutex);
    s_Lines.clear();
  }

 private:
  static inline std::mutex s_Mutex;
  static inline std::vector<std::string> s_Lines;
};

// Sees each message to a fake client first; true when it has taken it. Set while there are no clients.
inline std::function<bool(const std::string& client, platform::Message& message)> g_OnClientMessage;

// Logs in with id 6 and is accepted by id 1, on the frames of the routing link.
class TFakeProcessor final : public TCustomClientProcessor {
 public:
  using TCustomClientProcessor::TCustomClientProcessor;

 private:
  int32_t GetMessageLength(std::string_view data, uint8_t) const override { return WordLength(data); }
  void SendImAlive(TDateTime, std::string_view) override { SendMessageToServer(TFrameWriter(0).Finish()); }
  void SendAckRequest() override {}
  void Connected() override {
    TCustomClientProcessor::Connected();
    DoLogIn();
  }
  void DoLogIn() override { SendMessageToServer(TFrameWriter(6).Finish()); }
  void ProcessMessage(std::string_view, uint8_t id) override {
    if (id != 1) return;
    m_bLogged = true;
    PostConnectionState(TConnectionState::csConnectedLogged);
  }
};

// A client without a real protocol, in place of those of market data, replay and routing.
template <class Base>
class TFakeClient final : public Base {
 public:
  using Base::SetExchanges;

  TFakeClient(platform::WindowId parent, IPingManager* ping, BrevantiServiceType service,
              TConnectionMode mode, int32_t index = -1)
      : Base(parent, ping, service, mode, index) {
    this->m_ServerManager = std::make_unique<TServerListManager>(service, mode);
    this->m_Processor = std::make_unique<TFakeProcessor>(*this, service);
    TClientDiary::Write(Name());
  }
  ~TFakeClient() override {
    this->Release();
    this->WaitFor();
  }

 private:
  std::string Name() const {
    return BrevantiServiceTypeToString(this->m_nstService) +
           (this->m_nClientIndex < 0 ? "" : std::to_string(this->m_nClientIndex));
  }
  void ProcessMessage(platform::Message& message) override {
    if (g_OnClientMessage && g_OnClientMessage(Name(), message)) return;
    if (message.id == WM_LOGIN) TClientDiary::Write(Name() + " Login");
    if (message.id == WM_NEW_TOKEN) TClientDiary::Write(Name() + " NewToken");
    Base::ProcessMessage(message);
  }
};

// Serves the one exchange that it is made for.
template <BrevantiServiceType service>
std::shared_ptr<TCustomLumeranClient> MakeFakeLumeran(platform::WindowId parent, IPingManager* ping,
                                                      TConnectionMode mode, TServerExchangeRec exchange,
                                                      int32_t index) {
  auto client = std::make_shared<TFakeClient<TCustomLumeranClient>>(parent, ping, service, mode, index);
  client->SetExchanges({exchange});
  return client;
}

inline std::shared_ptr<TCustomClient> MakeFakeKrell(platform::WindowId parent, IPingManager* ping,
                                                    TConnectionMode mode) {
  return std::make_shared<TFakeClient<TCustomClient>>(parent, ping, BrevantiServiceType::Krell, mode);
}

}  // namespace kestro::test
