#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "datafeed/IDataFeedConnections.h"
#include "datafeed/IDataFeedLogin.h"
#include "datafeed/IDataFeedMarketData.h"
#include "net/ClientDataTypesU.h"
#include "platform/Thread.h"

namespace kestro {

class IPingManager;

// The one facade through which the library reaches its server clients. Every operation may be called from any
// thread unless it says otherwise, and none waits for a server. Each family of operations has an interface of
// its own.
class IDataFeedManager : public IDataFeedLogin, public IDataFeedConnections, public IDataFeedMarketData {
 public:
  // Start and end, on the connector thread
  virtual void InitializeServices() = 0;             // makes the clients that a logged-in user needs
  virtual void Start() = 0;                          // clients made later start at once
  virtual void Release() = 0;                        // no new ones come, and all threads are to end
  virtual void WaitFor() = 0;                        // until they have
  virtual void SetHasRoteamento(bool a_bValue) = 0;  // makes or removes the routing client

  // Stores the state of a connection and answers the one before. On the connector thread.
  virtual TConnectionState ConnectionStateChanged(const ConnectionStateRec& rec) = 0;
  // Takes a new list of the servers of a service from the Info server; its first line is the version. One
  // without servers is refused, and the list from before stays.
  virtual bool ServerFileUpdate(BrevantiServiceType a_nstService, std::vector<std::string> lstLines) = 0;
  virtual void ConfigureProxy() = 0;  // the proxy settings have changed
  virtual void LogSocketsRcvBytes() const = 0;

  virtual void GetThreadStatus(bool& bLumeran, bool& bKrell, bool& bInfo) const = 0;  // which clients exist
  virtual platform::WindowId GetWndHandle() const = 0;
  virtual IPingManager* GetPing() const = 0;
  virtual bool GetInfoReady() const = 0;
  virtual TConnectionState GetLumeranState() const = 0;  // of the first market-data connection
  virtual TConnectionState GetKrellState() const = 0;
  virtual bool IsKrellLogged() const = 0;  // at this moment: its loss may be told a little later

 protected:
  ~IDataFeedManager() = default;
};

inline constinit std::atomic<IDataFeedManager*> g_DataFeeder{nullptr};

}  // namespace kestro
