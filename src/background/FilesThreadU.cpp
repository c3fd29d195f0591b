#include "background/FilesThreadU.h"

#include <exception>
#include <memory>
#include <nlohmann/json.hpp>
#include <utility>

#include "background/ApiTokenClientU.h"
#include "background/FileIconManagerU.h"
#include "background/HTTPManagerU.h"
#include "background/HealthMonitorU.h"
#include "background/LogHousekeepingU.h"
#include "background/UpdateManagerU.h"
#include "community/ChatReceivers.h"
#include "core/BufferUtilsU.h"
#include "core/Format.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/AllocationTrackingU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "net/ServerListManagerU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

constexpr int64_t kSlowMessage = 1'000'000'000;  // ns

void HandleServerFileUpdate(const TServerFileUpdateRec& update) {
  const std::string path = TServerListManager::GetServerFilePath(update.Service, update.Mode);
  std::string text;
  for (const std::string& line : update.Lines) text += line + "\r\n";
  if (!path.empty()) {  // a service that has one
    if (IsDeveloper()) platform::WriteWholeFile(path + "raw.txt", text);
    EncryptStringToFile(path, text);
  }
  LogKestro("TFilesThread.HandleServerFileUpdate: Service=" + BrevantiServiceTypeToString(update.Service) +
            " Mode=" + ConnectionModeToStr(update.Mode) + " Count=" + std::to_string(update.Lines.size()));
}

void HandleReadFile(const TReadFileRec& request) {
  if (!platform::FileExists(request.strFullFilePath)) return;
  std::string text;
  const bool isRead = platform::Guard(
      [&] { text = platform::ReadWholeFile(request.strFullFilePath); },
      [] { LogError("TFilesThread.HandleReadFile: Error reading=" + CurrentExceptionText()); });
  if (!isRead) return;
  if (!nlohmann::json::parse(text, nullptr, false).is_object()) return;
  chat::PostToWindow(chat::ChannelWindow(), WM_CHANNELMANAGER_CHANNEL_UPDATE_ORDER,
                     TReadFileResultRec{request.nMsgID, request.nChannelID, std::move(text)});
}

}  // namespace

// What lives on the thread.
class TFilesThread::TWork final {
 public:
  explicit TWork(TFilesThread& owner) : m_Owner(owner) {}

  void Run();

 private:
  void CreateUpdateManager(const std::string& host);
  void ProcessMessage(platform::Message& message);
  void Dispatch(platform::Message& message);
  void DispatchIcon(platform::Message& message);
  void HandleApiSetLoginInfo(platform::Message& message);

  TFilesThread& m_Owner;
  THTTPManager m_HTTPManager;
  TSoundManager m_SoundManager;
  std::unique_ptr<TFileIconManager> m_FileIconManager;
  std::unique_ptr<TNewUpdateManager> m_UpdateManager;
  std::unique_ptr<IApiAccountClient> m_ApiRoutingKrell, m_ApiRoutingWeb;
  std::unique_ptr<TApiTokenClient> m_ApiAuthRestClient;
  std::unique_ptr<THealthMonitor> m_Health;
};

void TFilesThread::TWork::Run() {
  const auto logCreated = [](const std::string& name) {
    LogKestro("TFilesThread.Execute : " + name + " created");
  };
  // What can't be made, the thread does without.
  const auto make = [&](const std::string& name, auto& part, auto&& create) {
    CallReported(&m_Owner, "TFilesThread.Execute : Failed to create " + name + " Error=", [&] {
      part = create();
      logCreated(name);
    });
  };
  make("FileIconManager", m_FileIconManager, [] { return std::make_unique<TFileIconManager>(); });
  logCreated("HTTPManager");
  const TApiAccountClients& clients = m_Owner.m_Clients;
  if (clients.CreateKrell) make("ApiRoutingKrellClient", m_ApiRoutingKrell, clients.CreateKrell);
  if (clients.CreateWeb) make("ApiRoutingRestClient", m_ApiRoutingWeb, clients.CreateWeb);
  make("MemoryLogTimer", m_Health, [] { return std::make_unique<THealthMonitor>(); });
  if (m_Health) logCreated("ProcRunningTimer");
  CallReported(&m_Owner,
               "TFilesThread.Execute: Could not get loaded modules information Error=", LogLoadedModules);
  make("ApiAuthRestClient", m_ApiAuthRestClient, [this] {
    return std::make_unique<TApiTokenClient>([this](std::unique_ptr<TApiTokenResponse> response) {
      if (!m_ApiRoutingWeb) return;
      platform::Message message = MessageWith(WM_REQUEST_API_AUTH_TOKEN_RESPONSE, std::move(response));
      m_ApiRoutingWeb->ProcessMessage(message);
    });
  });
  const std::string updates = RegReadStringPath(RegistryPaths().strPreferencesKey, "UpdateHost", "");
  if (!updates.empty()) {
    CreateUpdateManager(updates);
    SafePostThreadMessage(platform::CurrentThreadId(), WM_VERIFY_UPDATE);
  }

  platform::Message message;
  while (platform::ReadMessage(message)) {
    message.window != 0 ? platform::DispatchMessage(message) : ProcessMessage(message);
  }
  for (auto* const client : {&m_ApiRoutingKrell, &m_ApiRoutingWeb}) {
    CallReported(&m_Owner, "TFilesThread.Execute : SaveToReg Error=", [&] {
      if (*client) (*client)->SaveToReg();
    });
  }
}

void TFilesThread::TWork::CreateUpdateManager(const std::string& host) {
  LogUpdater("TFilesThread.Execute : Creating New Updater");
  platform::Guard(
      [&] {
        m_UpdateManager = std::make_unique<TNewUpdateManager>(host);
        SendStatistic(TStatisticType::stUpdateNewCreate, "Success", "Created");
      },
      [&] {
        const std::string error = CurrentExceptionText();
        SendStatistic(TStatisticType::stUpdateNewCreate, "CriticalError", "TFilesThread.Execute : " + error);
        TExceptionObject::SilentException(&m_Owner, "TFilesThread.Execute :" + error);
      });
}

void TFilesThread::TWork::ProcessMessage(platform::Message& message) {
  HandleFilesMessage(&m_Owner, "TFilesThread.ProcessMessage", message.id, [&] { Dispatch(message); });
}

void TFilesThread::TWork::Dispatch(platform::Message& message) {
  const auto toWeb = [&] {
    if (m_ApiRoutingWeb) m_ApiRoutingWeb->ProcessMessage(message);
  };
  switch (message.id) {
    case WM_SERVER_FILE_UPDATE:
      if (const auto update = message.Take<TServerFileUpdateRec>()) HandleServerFileUpdate(*update);
      return;
    case WM_ROTATE_LOGS:
      return HandleRotateLogs([] { return !platform::QuitRequested(); });
    case WM_RUN_DIR_HOUSEKEEPING:
      return HandleDirHousekeeping();
    case WM_CHECK_CLOSE_CRASH_REASON:
      return HandleCheckCloseCrashReason();
    case WM_WINDOWS_OBJECT_COUNT_MONITOR_REQUEST:
      if (m_Health) m_Health->MonitorWindows((message.wParam & 0xFF) != 0);
      return;
    case WM_MEMORY_DEBUG_INFO:
      if (const auto violation = message.Take<TAllocationViolationRec>()) LogAllocationViolation(*violation);
      return;
    case WM_READ_CHAT_FILE:
      if (const auto request = message.Take<TReadFileRec>()) HandleReadFile(*request);
      return;
    case WM_DOWNLOAD_HTTP_FILE:
      return m_HTTPManager.ProcessMessage(message);
    case WM_API_NOTIFICATION_READ:
    case WM_PLAY_WAV:
      m_Owner.m_mhPendingSounds.Drain(SIZE_MAX, 0,
                                      "TFilesThread.HandlePlayWav: ERROR=", [this](TWavSound sound) {
                                        m_SoundManager.QueueWavToPlay(std::move(sound));
                                      });
      return m_SoundManager.ProcessQueue();

    case WM_SERVER_ICON_INFO:
    case WM_SERVER_ICON_INFO_RETURN:
    case WM_SERVER_ICON_FILE_RETURN:
    case WM_SERVER_ICON_ERROR:
      if (m_FileIconManager) DispatchIcon(message);
      return;

    case WM_VERIFY_UPDATE:
    case WM_REQUEST_UPDATE_NEWS:
    case WM_REFRESH_UPDATE_TYPE:
    case WM_DOWNLOAD_UPDATE:
    case WM_INSTALL_UPDATE:
    case WM_ABORT_UPDATE:
      if (m_UpdateManager) m_UpdateManager->ProcessMessage(message);
      return;
    case WM_CLOSE_AND_UPDATE:
      return SafePostMessage(g_MainWindowHandle, WM_CLOSE_AND_UPDATE, message.wParam);

    case WM_API_SET_LOGIN_INFO:
      return HandleApiSetLoginInfo(message);
    case WM_REQUEST_API_AUTH_TOKEN_REQUEST:
      if (const auto request = message.Take<TApiTokenRequest>(); request && m_ApiAuthRestClient)
        m_ApiAuthRestClient->GetNewToken(*request, m_Owner.GetLogin());
      return;
    case WM_REQUEST_API_AUTH_TOKEN_REFRESH:
      if (const auto request = message.Take<TApiTokenRequest>(); request && m_ApiAuthRestClient)
        m_ApiAuthRestClient->RefreshToken(*request);
      return;

    case WM_API_ROUTING_ADD_ACCOUNT:  // the second parameter tells on which road
      if ((message.lParam & 0xFF) == 0) return toWeb();
      if (m_ApiRoutingKrell) m_ApiRoutingKrell->ProcessMessage(message);
      return;
    case WM_API_ROUTING_GET_BROKER_LIST:
    case WM_API_ROUTING_GET_ACCOUNT_LIST:
    case WM_API_ROUTING_CANCEL_REQUEST:
    case WM_API_ROUTING_DELETE_REQUEST:
    case WM_API_ROUTING_CANCEL_ACTIVE_ACCOUNT:
    case WM_API_ROUTING_UPDATE_ACCOUNT_NAME:
    case WM_API_VALIDATE_AUTH:
    case WM_API_GET_TOKEN:
    case WM_API_GET_TOKEN_FROM_DEV:
    case WM_API_ROUTING_GET_ACCOUNT_STATUS:
    case WM_API_GET_LEARNING_VIDEO:
      return toWeb();
    case WM_API_ROUTING_ACCOUNT_LIST_RETURN:
    case WM_API_ROUTING_ACCOUNT_ADD_RETURN:
    case WM_API_ROUTING_CANCEL_REQUEST_RETURN:
    case WM_API_ROUTING_DELETE_REQUEST_RETURN:
    case WM_API_ROUTING_UPDATE_ACCOUNT_NAME_RETURN:
    case WM_API_ROUTING_STATUS_DORNVALERERIZE:
    case WM_API_ROUTING_RSA_REQUEST_RETURN:
    case WM_API_ROUTING_GET_ACCOUNT_STATUS_RETURN:
      if (m_ApiRoutingKrell) m_ApiRoutingKrell->ProceProcessMessageReturn(message);
      return;
    default:
      return;
  }
}

void TFilesThread::TWork::DispatchIcon(platform::Message& message) {
  if (message.id != WM_SERVER_ICON_INFO) return m_FileIconManager->ProcessMessage(message);
  m_Owner.m_mhRequestIcons.Drain(
      15, 300, "TFilesThread.HandleRequestIcon: ERROR=", [this](const TIconRequest& request) {
        m_FileIconManager->HandleRequestIconToServer(request);
      });
}

void TFilesThread::TWork::HandleApiSetLoginInfo(platform::Message& message) {
  const std::unique_ptr<LoginRec> login = message.Take<LoginRec>();
  if (!login) return;
  if (!m_Owner.SetLogin(*login) && m_Owner.m_Clients.ClearToken) m_Owner.m_Clients.ClearToken();
  if (m_ApiRoutingWeb) m_ApiRoutingWeb->ProcessMessage(message);
  LogKestro("TFilesThread.HandleApiSetLoginInfo : LoginEmpty=" + BoolToText(login->strLogin.empty()) +
            " PassEmpty=" + BoolToText(!login->HasPassword()));
}

TFilesThread::TFilesThread(TApiAccountClients clients)
    : m_Clients(clients),
      m_Thread("Kestro.TFilesThread",
               [this] {
                 CallReported(this, "TFilesThread.Execute : Failed Error=", [this] { TWork(*this).Run(); });
                 LogKestro("TFilesThread.Execute Terminated ThreadID=" + std::to_string(m_Thread.Id()));
               }),
      m_mhRequestIcons(m_Thread.Id(), WM_SERVER_ICON_INFO),
      m_mhPendingSounds(m_Thread.Id(), WM_PLAY_WAV) {
  m_Thread.SetPriority(platform::Thread::Priority::BelowNormal);
  WriteMessagesLog(Format("TFilesThread           Thread:%d (#%.8x)", m_Thread.Id(), m_Thread.Id()));
  SafeSetCriticalErrorHandle(g_MainWindowHandle, WM_CRITICAL_ERROR);
  g_nFilesThreadID = m_Thread.Id();
  WriteMessagesLog("TFilesThread           Creation Completed");
}

TFilesThread::~TFilesThread() {
  g_nFilesThreadID = 0;
  Release();
  WaitFor();
  LogKestro("TFilesThread.Destroy ThreadID=" + std::to_string(m_Thread.Id()));
}

void TFilesThread::SafeRotateLogs() { SafePostThreadMessage(m_Thread.Id(), WM_ROTATE_LOGS); }

void TFilesThread::ApiRoutingGetAccountList() {
  SafePostThreadMessage(m_Thread.Id(), WM_API_ROUTING_GET_ACCOUNT_LIST);
}

void TFilesThread::ApiRoutingStatusAccount(int32_t nRequestID) {
  SafePostThreadMessage(m_Thread.Id(), WM_API_ROUTING_GET_ACCOUNT_STATUS, nRequestID);
}

LoginRec TFilesThread::GetLogin() const {
  std::lock_guard lock(m_csLoginRec);
  return m_LoginRec.value_or(LoginRec{.bxtLoginType = TLoginType::UserEmail});
}

bool TFilesThread::SetLogin(const LoginRec& login) {
  std::lock_guard lock(m_csLoginRec);
  const std::optional<LoginRec> last = std::exchange(m_LoginRec, login);
  return !last || (last->bxtLoginType == login.bxtLoginType && last->strLogin == login.strLogin &&
                   last->strTokenSSO == login.strTokenSSO && LoginRec::SamePassword(*last, login));
}

std::string TFilesThread::GetLoginUserKey() const { return GetLogin().GetUserIdentifier(); }
std::string TFilesThread::GetLoginUser() const { return GetLogin().strLogin; }
TSecretText TFilesThread::GetLoginPassword() const { return GetLogin().GetPassword(); }
TSecretText TFilesThread::GetLoginIdToken() const { return GetLogin().strIdToken; }
TLoginType TFilesThread::GetLoginType() const { return GetLogin().bxtLoginType; }

void HandleFilesMessage(TSender sender, std::string_view where, uint32_t nMessage,
                        const std::function<void()>& handler) {
  const int64_t start = HighResNowNs();
  platform::Guard(handler, [&] {
    TExceptionObject::SilentException(sender, std::string(where) + ": Exception=" + CurrentExceptionText());
  });
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed <= kSlowMessage) return;
  const std::string name = GetWindowMessageName(static_cast<int32_t>(nMessage));
  LogPerformance(std::string(where) + "(" + name + ")", elapsed, PerformanceLogType::pltFiles);
  SendDelayStatistic(TStatisticType::stDelayFiles, name, elapsed);
}

void CreateFilesThread(TApiAccountClients clients) {
  if (g_FilesThread) return;
  g_FilesThread = new TFilesThread(clients);
  g_FilesThread.load()->Start();
}

void StopFilesThread() {
  TFilesThread* const files = g_FilesThread;
  if (!files) return;
  files->Release();
  files->WaitFor();
}

void DestroyFilesThread() { delete g_FilesThread.exchange(nullptr); }

}  // namespace kestro
