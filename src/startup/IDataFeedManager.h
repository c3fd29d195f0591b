#pragma once

#include <atomic>

#include "net/ClientDataTypesU.h"

namespace kestro {

// The one facade through which the library reaches its server clients. Every operation may be called from any
// thread, and none waits for a server.
class IDataFeedManager {
 public:
  // Stores the state of a connection and answers the one before.
  virtual TConnectionState ConnectionStateChanged(const ConnectionStateRec& rec) = 0;
  virtual void DisconnnectService(BrevantiServiceType service) = 0;
  // Asks the Info server for a new market-data token.
  virtual void RequestNewToken() = 0;
  // Hands a new token to the market-data clients.
  virtual void NewToken(std::string_view a_strToken) = 0;

 protected:
  ~IDataFeedManager() = default;
};

inline constinit std::atomic<IDataFeedManager*> g_DataFeeder{nullptr};

}  // namespace kestro
