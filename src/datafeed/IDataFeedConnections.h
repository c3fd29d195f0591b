#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "net/ClientDataTypesU.h"

namespace kestro {

class ICustomClient;

// The connections to the servers. Market data has several: one for each group of exchanges, made when a
// request first names one of them, and numbered from 0 in that order. A replay of past days has its own.
class IDataFeedConnections {
 public:
  // The exchanges of the user's login; none means every exchange.
  virtual void SetExchanges(const TServerExchanges& a_arExchanges) = 0;
  virtual TServerExchanges GetExchanges() const = 0;
  virtual bool HasExchange(uint8_t a_nExchange) const = 0;

  virtual bool IsLumeranConnected(uint8_t a_nExchange) const = 0;  // its own kind of connection is logged in
  virtual bool IsExchangeConnected(
      uint8_t a_nExchange) const = 0;                     // the first that serves it, of either kind
  virtual int32_t GetLumeranConnectionCount() const = 0;  // without replays
  // The state that all connections without replays share, else kMixedConnectionStates.
  virtual uint8_t GetLumeranConnectionState() const = 0;
  virtual std::string GetLumeranConnectionHint(std::string_view a_strDefault) const = 0;  // a line for each
  virtual void DisconnnectLumeran(int32_t a_nIndex) = 0;

  // For the market-data clients: one of them is the primary, which feeds the server clock.
  virtual void ChangePrimaryLumeran(int32_t a_nCurrentPrimary) = 0;
  virtual bool IsLumeranServerInUse(const ICustomClient* a_Client, std::string_view a_strIP,
                                    std::string_view a_strAddress, std::string_view a_strPort) const = 0;
  // Lets the clients that serve exactly these exchanges ask for their data.
  virtual void StartDataRequest(BrevantiServiceType a_nstService, const TServerExchanges& a_arExchanges) = 0;
  // For the routing client: by how many minutes the exchange is off.
  virtual void AddExchangeTimeZoneOffset(uint8_t a_nExchange, int32_t a_nTimeOffset) = 0;

  // Address and port of each server in use, or "Not connected".
  virtual std::string GetInfoAddress() const = 0;
  virtual std::string GetKrellAddress() const = 0;
  virtual std::string GetLumeranAddress() const = 0;
  virtual std::string GetLumeranReplayAddress() const = 0;
  virtual std::string GetLumeranRTAddress() const = 0;
  virtual std::string GetServerAddressInfo() const = 0;  // a table of them all

  // Names servers as the host's arguments do, "-i 127.0.0.1 9547", also for clients that are made later.
  virtual void SetServerAddress(std::string_view strParams) = 0;
  virtual void ConnectService(BrevantiServiceType a_nstService) = 0;
  virtual void DisconnnectService(BrevantiServiceType a_nstService) = 0;
  virtual void ReconnectService(BrevantiServiceType a_nstService) = 0;
  virtual void ConnectReplayService(uint8_t a_nExchange) = 0;
  // Which set of servers is used from now on, also at later starts.
  virtual void ForceConnectService(TConnectionMode a_cmMode) = 0;
  virtual TConnectionMode GetConnectionMode() const = 0;

 protected:
  ~IDataFeedConnections() = default;
};

inline constexpr uint8_t kMixedConnectionStates = 6;

}  // namespace kestro
