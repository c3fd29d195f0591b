#pragma once

#include <cstdint>
#include <memory>

#include "marketdata/CustomLumeranClientU.h"

namespace kestro {

// How the data feed makes the clients of each service. Without a function it does without that client.
struct TClientFactories {
  using TLumeranFactory = std::shared_ptr<TCustomLumeranClient> (*)(platform::WindowId parentHandle,
                                                                    IPingManager* ping,
                                                                    TConnectionMode a_cmPreferedMode,
                                                                    TServerExchangeRec a_seInitialExchange,
                                                                    int32_t a_nIndex);
  using TKrellFactory = std::shared_ptr<TCustomClient> (*)(platform::WindowId parentHandle,
                                                           IPingManager* ping,
                                                           TConnectionMode a_cmPreferedMode);
  TLumeranFactory Lumeran = nullptr;
  TLumeranFactory LumeranReplay = nullptr;
  TKrellFactory Krell = nullptr;
};
extern constinit TClientFactories g_ClientFactories;  // changed by tests alone

}  // namespace kestro
