#pragma once

#include <cstdint>
#include <string>

#include "routing/client/KrellScene.h"
#include "wallets/WalletProtocolDecoderU.h"

// The frames of wallets and copy trading, written without the library, and who takes what they say.
namespace kestro::test {

// Little-endian fields.
template <class... T>
std::string Bytes(T... values) {
  std::string bytes;
  (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
  return bytes;
}
inline std::string Short(const std::string& text) { return Bytes(static_cast<uint8_t>(text.size())) + text; }
inline std::string Long(const std::string& text) { return Bytes(static_cast<uint16_t>(text.size())) + text; }

inline std::string WalletFrame(uint8_t subType, const std::string& payload, uint16_t broker = 7) {
  return standin::RoutingFrame(16, Bytes(broker, subType) + payload);
}
inline std::string CopyFrame(uint8_t subType, const std::string& payload, int64_t instance = 90) {
  return standin::RoutingFrame(19, Bytes(instance, subType) + payload);
}

struct TWalletScene {
  struct TSession final : IKrellSession {
    bool CanSend() const override { return true; }
    std::string WhyNotReady() const override { return {}; }
    bool Send(const TKrellFrame& frame) override {
      frames.emplace_back(frame.Bytes());
      return !frame.Bytes().empty();
    }
    bool HasSentAll() const override { return true; }
    void RegisterPendingMessage(TMessageID, TBrokerID, std::string_view, TMessageType) override {}
    void PendingMsgIDReceived(TMessageID, TBrokerID) override {}
    void ForgetPendingMessage(TMessageID, TBrokerID, TMessageType) override {}
    void Reconnect() override { ++reconnections; }
    TDateTime ServerNow() const override { return 45'000; }
    bool IsReplayExchange(uint8_t exchange) const override { return exchange == 'R'; }
    std::vector<std::string> frames;
    int reconnections = 0;
  };

  TWalletScene() { g_Roteamento = &manager; }
  ~TWalletScene() { g_Roteamento = nullptr; }

  TRecordingRoteamento manager;
  TSession session;
  TWalletProtocolDecoder decoder{session};
};

}  // namespace kestro::test
