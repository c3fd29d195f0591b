/*
 * Fills the table of functions through which the data feed makes its clients, so that the feed can
 * do without the concrete classes and another function can be put in place.
 */
#include "datafeed/ClientFactories.h"

#include "marketdata/LumeranReplayClientU.h"
#include "routing/client/KrellClientU.h"

namespace kestro {
namespace {

// One template serves both live and replay clients, so their constructors must take the same five
// arguments.
template <class Client>
std::shared_ptr<TCustomLumeranClient> MakeLumeran(platform::WindowId parentHandle, IPingManager* ping,
                                                  TConnectionMode mode, TServerExchangeRec exchange,
                                                  int32_t index) {
  return std::make_shared<Client>(parentHandle, ping, mode, exchange, index);
}

std::shared_ptr<TCustomClient> MakeKrell(platform::WindowId parentHandle, IPingManager* ping,
                                         TConnectionMode mode) {
  return std::make_shared<TKrellClient>(parentHandle, ping, mode);
}

}  // namespace

// constinit fills the table before constructors of global objects run, so they can already use it.
constinit TClientFactories g_ClientFactories{
    .Lumeran = MakeLumeran<TLumeranClient>,
    .LumeranReplay = MakeLumeran<TLumeranReplayClient>,
    .Krell = MakeKrell,
};

}  // namespace kestro
