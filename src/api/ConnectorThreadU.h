#pragma once

#include <atomic>
#include <string>

#include "api/ConnectorMonitorU.h"
#include "net/NetInterfaces.h"
#include "platform/Thread.h"
#include "records/LoginRecords.h"

namespace kestro {

// What an initialization export hands over.
struct TConnectorSettings {
  bool bMarketOnly = false;
  LoginRec Login;                // without a user nobody logs in
  std::string strServerAddress;  // overrides, as IDataFeedConnections::SetServerAddress() takes them
};

// The library's main thread. It makes and ends all managers, logs in, and serves the managers' windows and
// timers; the host's callbacks run on it.
class TConnectorThread final : public ILoginNotifiable {
 public:
  // Makes the callback manager too, which takes callbacks at once.
  explicit TConnectorThread(TConnectorSettings settings);
  ~TConnectorThread();  // ends the session; returns when its threads have ended

  void Start();

  std::atomic<bool> m_bEnabledHistOrder{true};
  std::atomic<bool> m_bUseDayTrade{false};  // new orders are day trades where the broker offers that

 private:
  void Execute();
  void RunConnectorInitialization();
  void RunMessageLoop();
  void ShutDown();
  void ProcessMessage(platform::Message& message);
  void LoginResult(const LoginRec& login, const LoginInfoType& result) override;

  TConnectorSettings m_Settings;
  TConnectorMonitor m_Monitor;
  platform::Thread m_Thread;
};

inline constinit std::atomic<TConnectorThread*> g_ConnectorThread{nullptr};

}  // namespace kestro
