#pragma once

#include <string>

#include "core/KestroTimerU.h"
#include "marketdata/LumeranClientU.h"

namespace kestro {

class TLumeranReplayClientProcessor;

// The connection to the server that replays past sessions. It is only kept while one is wanted.
class TLumeranReplayClient final : public TLumeranClient {
 public:
  TLumeranReplayClient(platform::WindowId ParentHandle, IPingManager* Ping, TConnectionMode a_cmPreferedMode,
                       const TServerExchangeRec& a_seInitialExchange, int32_t a_nIndex,
                       uint32_t a_nIdleLimit = 60'000);  // ms
  ~TLumeranReplayClient() override;

 private:
  void AddReplayRequests();
  TLumeranReplayClientProcessor& Replay();
  void ControlLoopReconnection() override;
  void BeforeHardLoginReconnect() override;
  void HandleNewToken(const TSecretText& token) override;
  void OnTimerDisconnectProc();

  bool m_bHasReplay = false;  // asked for and not stopped
  TKestroTimer m_tmrDisconnect;
};

}  // namespace kestro
