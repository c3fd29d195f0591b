#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "background/IApiAccountClient.h"
#include "background/IconRequest.h"
#include "background/SoundManagerU.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "core/MessageUtilsU.h"
#include "platform/Thread.h"
#include "records/LoginRecords.h"

namespace kestro {

// Does what is slow or can wait, so that no other thread has to: keeps the lists of servers that the login
// server sends, packs old logs, writes down how the process is doing, manages API-trading accounts, fetches
// icons and files.
//
// Whoever wants something posts a message to g_nFilesThreadID; FilesThreadU.cpp has the list. What was posted
// before Release() is still done, as far as it is quick.
class TFilesThread final {
 public:
  explicit TFilesThread(TApiAccountClients clients = {});
  ~TFilesThread();
  TFilesThread(const TFilesThread&) = delete;
  TFilesThread& operator=(const TFilesThread&) = delete;

  void Start() { m_Thread.Start(); }
  void Release() { m_Thread.Quit(); }  // has it end, in the middle of packing a file too
  void WaitFor() { m_Thread.Join(); }

  void SafeRotateLogs();
  void ApiRoutingGetAccountList();
  void ApiRoutingStatusAccount(int32_t nRequestID);
  void RequestIconToServer(TIconRequest request) { m_mhRequestIcons.Send(std::move(request)); }
  // For programs that want to be heard.
  void PlayWav(TWavSound sound) { m_mhPendingSounds.Send(std::move(sound)); }

  // The login with which API-trading accounts are managed: as WM_API_SET_LOGIN_INFO brought it, else empty.
  std::string GetLoginUser() const;
  TSecretText GetLoginPassword() const;  // its digest
  std::string GetLoginUserKey() const;
  TSecretText GetLoginIdToken() const;
  TLoginType GetLoginType() const;

 private:
  class TWork;

  LoginRec GetLogin() const;
  bool SetLogin(const LoginRec& login);  // false when it differs from the one before

  const TApiAccountClients m_Clients;
  mutable std::mutex m_csLoginRec;
  std::optional<LoginRec> m_LoginRec;
  platform::Thread m_Thread;
  TMessageQueueHandler<TIconRequest> m_mhRequestIcons;
  TMessageQueueHandler<TWavSound> m_mhPendingSounds;
};

inline constinit std::atomic<TFilesThread*> g_FilesThread{nullptr};

// Runs the handler of a message on that thread. What it throws is reported; one that takes more than a second
// is logged and counted. The lines begin with `where`, such as "TFilesThread.ProcessMessage".
void HandleFilesMessage(TSender sender, std::string_view where, uint32_t nMessage,
                        const std::function<void()>& handler);

void CreateFilesThread(TApiAccountClients clients = {});  // and starts it
void StopFilesThread();
void DestroyFilesThread();

}  // namespace kestro
