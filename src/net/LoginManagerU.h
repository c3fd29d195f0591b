#pragma once

#include <atomic>
#include <memory>

#include "logging/ListSubscriberU.h"
#include "net/ClientDataTypesU.h"
#include "net/NetInterfaces.h"
#include "platform/Thread.h"

namespace kestro {

// Where connection states and login results of all server clients arrive, and are told on. Lives on the
// connector thread; clients post to its window.
class TLoginManager {
 public:
  TLoginManager();
  ~TLoginManager();
  TLoginManager(const TLoginManager&) = delete;
  TLoginManager& operator=(const TLoginManager&) = delete;

  void AddServerConnectionSubscriber(IServerConnectionNotifiable* a_Notifiable);  // told first to last
  void RemoveServerConnectionSubscriber(IServerConnectionNotifiable* a_Notifiable);
  void AddLoginSubscriber(ILoginNotifiable* a_Notifiable);  // told last to first
  void RemoveLoginSubscriber(ILoginNotifiable* a_Notifiable);
  void DisconnectAllServices();

 private:
  void ProcessMessage(platform::Message& message);
  void ProcessConnectionState(const ConnectionStateRec& state);
  void ProcessLoginResult(const LoginInfoType& result, const LoginRec& login);
  void ProcessHardLogout(const THardLogoutRec& logout);

  bool m_bWasKrellConnected = true;  // since routing was last told of a lost connection
  TListSubscriber<IServerConnectionNotifiable> m_lstConnectionNotifiables;
  TListSubscriber<ILoginNotifiable> m_lstLoginSubscribers;
  platform::Window m_Window;
};

// A login result and the login that it answers travel together.
struct TLoginResultRec {
  LoginInfoType info;
  LoginRec login;
};

inline constinit std::atomic<TLoginManager*> g_LoginManager{nullptr};
inline constinit std::atomic<platform::WindowId> g_LoginManagerHandle{0};

void CreateLoginManager();
void DestroyLoginManager();

// The login with which the user is logged in, for clients that are made later.
LoginRec GetCurrentLogin();
std::string GetUserIdentifier();  // of that user
void SetCurrentLogin(const LoginRec& login);  // keeps a single-sign-on token only when it can be one
void SetCurrentLoginToken(const TSecretText& token);

}  // namespace kestro
