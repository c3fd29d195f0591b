#pragma once

#include <cstdint>
#include <string_view>

#include "routing/client/KrellServiceDecoderU.h"

namespace kestro {

class TKrellClientProcessor;

// Wallets and copy trading, on the connection to the routing server. Three services share it: the wallets of
// each broker, the copy instances, whose strategies wallets follow, and the one that finds strategies.
class TWalletProtocolDecoder final : public TKrellServiceDecoder {
 public:
  // Takes its frames from now on.
  static void AddTo(TKrellClientProcessor& processor);

  explicit TWalletProtocolDecoder(IKrellSession& session) : TKrellServiceDecoder(session) {}

  void ProcessMessage(std::string_view frame) override;
  void ProcessServiceState(std::string_view frame) override;

 private:
  void ServiceStateChange(uint8_t nService, const KrellServiceStateRec& State) override;

  void ProcessWalletMessage(TKrellFields& fields);
  void ProcessWalletLoginResult(TBrokerID nBrokerID, TKrellFields& fields);
};

}  // namespace kestro
