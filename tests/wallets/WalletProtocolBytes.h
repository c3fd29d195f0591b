/*
 * Builds wallet and copy trading frames byte by byte, and plays the two receivers of what a
 * decoder makes of them: the manager's window, which gets posted messages, and the wallet manager,
 * which gets direct calls. TWalletScene joins both to a decoder and a session that accepts
 * whatever is sent. The receivers are reached through global pointers that constructors set and
 * destructors clear to null, so two scenes must not be alive at once.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "routing/client/KrellScene.h"
#include "support/IdleRouting.h"
#include "support/WireBytes.h"
#include "wallets/WalletProtocolDecoderU.h"

// The frames of wallets and copy trading, written without the library, and who takes what they say.
namespace kestro::test {

inline std::string WalletFrame(uint8_t subType, const std::string& payload, uint16_t broker = 7) {
  return standin::RoutingFrame(16, Bytes(broker, subType) + payload);
}
// Bytes writes each argument at the width of its type, so the parameter types fix the head: the
// instance takes eight bytes here, the broker two in WalletFrame.
inline std::string CopyFrame(uint8_t subType, const std::string& payload, int64_t instance = 90) {
  return standin::RoutingFrame(19, Bytes(instance, subType) + payload);
}

// Takes the records of one kind that came to the manager's window: so many, or what there is when they don't.
template <class T>
std::vector<T> TakeRecords(TRecordingRoteamento& manager, uint32_t message, size_t count) {
  WaitFor([&] { return manager.Count(message) >= count; });
  std::vector<T> records;
  for (platform::Message& posted : manager.m_Messages) {
    if (posted.id != message) continue;
    if (auto record = posted.Take<T>()) records.push_back(std::move(*record));
  }
  // Messages of this kind whose Take gave nothing go as well, so the next call for the same kind
  // counts from zero.
  std::erase_if(manager.m_Messages, [&](const platform::Message& posted) { return posted.id == message; });
  return records;
}

struct TRecordingWallets final : TIdleWalletManager {
  TRecordingWallets() { g_WalletManager = this; }
  ~TRecordingWallets() override { g_WalletManager = nullptr; }
  void SafeAddWalletOpenPosition(AccountOpenPositionRec p) override { open.push_back(std::move(p)); }
  void SafeAddWalletPositionFull(WalletHistoryListRec list) override { positions.push_back(std::move(list)); }
  void SafeAddWalletHistoryFull(WalletHistoryListRec list) override { wallets.push_back(std::move(list)); }
  void SafeAddWalletStrategyHistoryFull(WalletHistoryListRec list) override {
    copyWallets.push_back(std::move(list));
  }
  void SafeAddWalletStrategySingle(WalletStrategyRec s) override { strategies.push_back(std::move(s)); }
  void SafeAddWalletStrategyFull(WalletStrategyListRec list) override { searches.push_back(std::move(list)); }
  void SafeAddRealTimeData(RealTimePacket packet) override { packets.push_back(std::move(packet)); }

  std::vector<AccountOpenPositionRec> open;
  // Three callbacks hand over the same record type, so only the vector a list lands in tells which
  // of them was called.
  std::vector<WalletHistoryListRec> positions, wallets, copyWallets;
  std::vector<WalletStrategyRec> strategies;
  std::vector<WalletStrategyListRec> searches;
  std::vector<RealTimePacket> packets;
};

struct TWalletScene {
  struct TSession final : IKrellSession {
    bool CanSend() const override { return true; }
    std::string WhyNotReady() const override { return {}; }
    // Reports success and drops the frame, so what the decoder sends can't be looked up here.
    bool Send(const TKrellFrame&) override { return true; }
    bool HasSentAll() const override { return true; }
    void RegisterPendingMessage(TMessageID, TBrokerID, std::string_view, TMessageType) override {}
    void PendingMsgIDReceived(TMessageID, TBrokerID) override {}
    void ForgetPendingMessage(TMessageID, TBrokerID, TMessageType) override {}
    void Reconnect() override { ++reconnections; }
    TDateTime ServerNow() const override { return 45'000; }
    TPositionAge NextPositionAge() override { return {}; }
    bool IsReplayExchange(uint8_t exchange) const override { return exchange == 'R'; }
    int reconnections = 0;
  };

  TWalletScene() { g_Roteamento = &manager; }
  ~TWalletScene() { g_Roteamento = nullptr; }

  TRecordingRoteamento manager;
  TRecordingWallets wallets;
  TSession session;
  // Takes the session by reference, so it has to be declared after it: members are built in this
  // order and destroyed in reverse.
  TWalletProtocolDecoder decoder{session};
};

}  // namespace kestro::test
