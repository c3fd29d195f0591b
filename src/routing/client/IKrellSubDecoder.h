#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

namespace kestro {

class TKrellClientProcessor;

// A service that travels on the routing connection beside the orders: the back office, treasury bonds, API
// keys, wallets, algorithmic orders. It stands on a higher floor, reads its own frames and builds its own
// requests. Lives on the thread of the connection.
//
//   processor.AddDecoder(std::make_unique<TWalletProtocolDecoder>(processor), {16, 19, 20, 21}, {9, 10, 11});
//   processor.OnRequest<TNewWallet>(WM_WALLET_NEW_WALLET, [&](TNewWallet wallet) { ... });
//
// What it throws is reported, and neither the connection nor its orders notice.
class IKrellSubDecoder {
 public:
  virtual ~IKrellSubDecoder() = default;

  virtual void ProcessMessage(std::string_view frame) = 0;       // whole, of one of its frame types
  virtual void ProcessServiceState(std::string_view frame) = 0;  // whole, of type 4 for one of its services
  virtual void Disconnect() {}                                   // nothing half received is of use any more
};

// Adds the decoders of all services that this library has to a new connection. Null: there are none.
inline constinit std::atomic<void (*)(TKrellClientProcessor& processor)> g_AddKrellDecoders{nullptr};

}  // namespace kestro
