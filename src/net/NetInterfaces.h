#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "net/ClientDataTypesU.h"
#include "records/LoginRecords.h"

// What clients, processors, the ping manager and the login manager know of one another and of their
// subscribers.
namespace kestro {

struct ExchangeInfoRec;

class ICustomClient {
 public:
  virtual BrevantiServiceType GetServiceType() const = 0;
  virtual int32_t GetClientIndex() const = 0;

 protected:
  ~ICustomClient() = default;
};

class IClientProcessorAliveVerify {
 public:
  // Sends a keep-alive when one is due. For work that holds up the connection's thread for long.
  virtual void VerifyLastAliveSent() = 0;

 protected:
  ~IClientProcessorAliveVerify() = default;
};

// A connection that the ping manager may drop. Called from the ping thread.
class IPingClient {
 public:
  virtual void PingDisconnect() = 0;

 protected:
  ~IPingClient() = default;
};

// Watches whether any server still answers. All operations may be called from any thread.
class IPingManager {
 public:
  virtual ~IPingManager() = default;
  virtual void Start() = 0;
  virtual void Release() = 0;
  virtual void WaitFor() = 0;

  virtual void UpdateLastRecvMsg() = 0;  // something came from a server
  virtual void ActivateAckTimer() = 0;   // an acknowledgement was asked for
  virtual void AckReply() = 0;           // and has come
  virtual void PingStart() = 0;          // a connection is logged in: silence counts from now on
  virtual void PingStop() = 0;           // none is connected any more
  virtual void TestIpv6Connectivity() = 0;

  virtual void AddClient(IPingClient* client) = 0;
  virtual void RemoveClient(IPingClient* client) = 0;  // after it the client is not called any more
};

// The records belong to the caller.
class ILoginNotifiable {
 public:
  virtual void LoginResult(const LoginRec& login, const LoginInfoType& result) = 0;

 protected:
  ~ILoginNotifiable() = default;
};

class IServerConnectionNotifiable {
 public:
  virtual void ServerConnectionChange(TConnectionState state, int32_t clientIndex,
                                      BrevantiServiceType service) = 0;

 protected:
  ~IServerConnectionNotifiable() = default;
};

class IRotAuthNotifiable {
 public:
  // A routing password was checked; 0 when it was accepted.
  virtual void AuthResult(int32_t result, std::string_view password) = 0;

 protected:
  ~IRotAuthNotifiable() = default;
};

// The exchanges that a connection has told of.
class IExchangeManager {
 public:
  virtual ~IExchangeManager() = default;
  // False when the exchange was known already, and is now brought up to date.
  virtual bool AddExchangeInfo(std::unique_ptr<ExchangeInfoRec> info) = 0;
  virtual void Remove(uint8_t nExchange) = 0;  // 0: all of them
  virtual void LoadFromFile() = 0;             // takes what the last run knew
  virtual std::vector<uint8_t> GetExchanges() const = 0;
  virtual bool IsReplay(uint8_t exchange) const = 0;
};

// Makes the exchange manager of one connection; absent until the module that implements it has started.
inline constinit std::atomic<std::unique_ptr<IExchangeManager> (*)()> g_CreateExchangeManager{nullptr};

}  // namespace kestro
