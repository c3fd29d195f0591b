#include "api/ConnectorThreadU.h"

#include <fmt/format.h>

#include <random>
#include <stdexcept>
#include <utility>

#include "api/ApiErrorU.h"
#include "api/ConnectorCallbackManagerU.h"
#include "api/ExportFrameU.h"
#include "api/HostCallU.h"
#include "background/FilesThreadU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/HandleMessageU.h"
#include "net/LoginManagerU.h"
#include "platform/Machine.h"
#include "reference/ExchangeManagerU.h"
#include "startup/InitializationManagerU.h"
#include "startup/RoteamentoStartU.h"

namespace kestro {
namespace {

constexpr int64_t kSlowThreadMessage = 30'000'000;  // ns

// Names this installation to the servers. Drawn once and kept.
std::string MachineIdentifier() {
  constexpr std::string_view kName = "MachineID";
  const std::string& key = RegistryPaths().strBaseKey;
  std::string identifier = RegReadStringDefault(key, kName, "");
  if (identifier.empty()) {
    std::random_device random;
    identifier = fmt::format("{:08X}{:08X}", random(), random());
    RegWriteString(key, kName, identifier);
  }
  return identifier;
}

// Whether failures come so often that it is no use to go on: eleven, each within an hour of the one before.
class TFailureLimit {
 public:
  bool Exceeded() {
    constexpr int64_t kHour = 3'600'000'000'000;
    constexpr int kMostFailures = 10;
    const int64_t now = HighResNowNs();
    if (now - std::exchange(m_nLast, now) >= kHour) m_nCount = 0;
    return ++m_nCount > kMostFailures;
  }

 private:
  int64_t m_nLast = 0;
  int m_nCount = 0;
};

template <class Step>
void RunStep(Step&& step) {
  platform::Guard(step, [] { LogError("TConnectorThread.Execute EXCEPTION= " + CurrentExceptionText()); });
}

}  // namespace

TConnectorThread::TConnectorThread(TConnectorSettings settings)
    : m_Settings(std::move(settings)), m_Thread("Connector", [this] { Execute(); }) {
  g_bLoginDone = false;
  g_bInitializedAfterLogin = false;
  SetRunModeSettings({.bMarketOnly = m_Settings.bMarketOnly, .strMachineID = MachineIdentifier()});
  g_hConnectorThread = m_Thread.Id();
  platform::SetHomeThread(m_Thread.Id());
  CreateConnectorCallbackManager();
  g_ConnectorThread = this;
}

TConnectorThread::~TConnectorThread() {
  m_Thread.Quit();
  m_Thread.Join();
  ShutDown();  // does nothing unless the thread never ran
  g_ConnectorThread = nullptr;
  platform::SetHomeThread(0);
  g_hConnectorThread = 0;
}

void TConnectorThread::Start() {
  SetSessionState(TSessionState::Started);
  m_Thread.Start();
}

void TConnectorThread::Execute() {
  // Also when a callback ends the thread: nobody would do what the exports hand over.
  const struct TEnd {
    ~TEnd() { SetSessionState(TSessionState::None); }
  } end;
  platform::Guard(
      [this] { m_Monitor.Start(platform::CurrentThreadId()); },
      [] { LogError("TConnectorThread.PrepareMonitoringThread: Could not create monitoring thread"); });
  RunStep([this] {
    RunConnectorInitialization();
    RunMessageLoop();
  });
  ShutDown();
}

void TConnectorThread::RunConnectorInitialization() {
  CreateInitializationManager();
  g_InitializationManager.load()->InitializeBeforeLogin();
  if (TFilesThread* const files = g_FilesThread) files->SafeRotateLogs();

  TLoginManager* const loginManager = g_LoginManager;
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!loginManager || !dataFeed) throw std::runtime_error("The managers could not be made");
  // The last to come is told first: the host hears of a login before its managers are made.
  loginManager->AddLoginSubscriber(this);
  g_ConnectorCallback.load()->ExecuteCreate();

  if (!m_Settings.strServerAddress.empty()) dataFeed->SetServerAddress(m_Settings.strServerAddress);
  dataFeed->DoFirstLogin(std::exchange(m_Settings.Login, {}));
  SetSessionState(TSessionState::Initialized);
  CallHost("TConnectorThread.InitializedCallback", g_InitializedCallback.load(), platform::OwnThreadId());
}

void TConnectorThread::RunMessageLoop() {
  TFailureLimit limit;
  size_t failures = platform::UncaughtCount();
  platform::Message message;
  while (!platform::QuitRequested() && platform::ReadMessage(message)) {
    message.window != 0 ? platform::DispatchMessage(message) : ProcessMessage(message);
    for (; failures < platform::UncaughtCount(); ++failures) {
      if (!limit.Exceeded()) continue;
      return LogError(
          "TConnectorThread.Execute Too many exceptions in a short period, exiting from connector thread");
    }
  }
}

void TConnectorThread::ShutDown() {
  SetSessionState(TSessionState::Ending);
  RunStep(AwaitLastAnswers);
  RunStep([] {
    if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->SendLogout(false);
  });
  RunStep(DisconnectRoteamento);
  SetSessionState(TSessionState::None);
  RunStep([this] {
    if (TLoginManager* const loginManager = g_LoginManager) loginManager->RemoveLoginSubscriber(this);
  });
  RunStep([] {
    if (TConnectorCallbackManager* const callbacks = g_ConnectorCallback) callbacks->ExecuteDestroy();
  });
  RunStep(DestroyInitializationManager);
  RunStep(DestroyConnectorCallbackManager);  // where there was no initialization manager to do it
}

void TConnectorThread::ProcessMessage(platform::Message& message) {
  m_Monitor.MessageBegins(message.id);
  HandleMessage(
      this, "TConnectorThread.ProcessMessage: Message=", message,
      [&] {
        const auto add = [&] {
          TExchangeManager* const exchanges = g_ExchangeManager;
          auto info = message.Take<ExchangeInfoRec>();
          if (exchanges && info) exchanges->AddExchangeInfo(std::move(info));
        };
        platform::Guard(add, [&] {  // the log says it too, however many reports came before
          LogError("TConnectorThread.ProcessMessage: Message=" +
                   GetWindowMessageName(static_cast<int32_t>(message.id)) +
                   " ERROR=" + CurrentExceptionText());
          throw;
        });
      },
      kSlowThreadMessage);
  m_Monitor.MessageEnds();
}

void TConnectorThread::LoginResult(const LoginRec& login, const LoginInfoType& result) {
  if (result.LoginResult != TLoginResultType::OK) {
    return LogError("TConnectorThread.LoginResult: Result=" + LoginResultToStr(result.LoginResult) +
                    " Message=\"" + result.strMessage + "\"");
  }
  SetCurrentLogin(login);
  // A step that fails must not keep the servers from being logged in to, now and after the next login.
  const auto step = [this](auto&& call) {
    return CallReported(this, "TConnectorThread.LoginResult : Error=", call);
  };
  IDataFeedManager* const dataFeed = g_DataFeeder;
  step([&] { dataFeed->SetExchanges(result.arExchanges); });
  const bool started = step([] {
    TInitializationManager* const managers = g_InitializationManager;
    if (!managers->HasInitialized()) managers->InitializeAfterLogin();
  });
  if (GetRunModeSettings().bRoutingAvailable()) CheckRoteamentoStatus();
  step([] { g_ConnectorCallback.load()->InitializeAfterLogin(); });
  step([&] { dataFeed->DoFullLogin(login); });
  if (!started) return;
  g_bLoginDone = true;
  g_ConnectorCallback.load()->InvokeInitializedAfterLogin();
}

}  // namespace kestro
