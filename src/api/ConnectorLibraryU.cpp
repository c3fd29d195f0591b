// The exports that start and end a session, and a few that need none.
#include <stdlib.h>

#include <functional>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "api/ApiErrorU.h"
#include "api/ConnectorCallbackManagerU.h"
#include "api/ConnectorThreadU.h"
#include "api/EmbeddedDllsU.h"
#include "api/ExportFrameU.h"
#include "api/HostCallU.h"
#include "core/Format.h"
#include "core/NoDestroy.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/SecurityUtilsU.h"
#include "core/SystemInfoU.h"
#include "core/Text.h"
#include "logging/LogStartU.h"
#include "logging/StackTextU.h"
#include "logging/StatisticWriterU.h"
#include "net/CustomClientU.h"
#include "platform/Files.h"
#include "platform/Registry.h"
#include "records/ResultCodesU.h"
#include "startup/ModuleStart.h"

namespace kestro {
namespace {

// A session: the connector thread and what it stands on, in the order in which they start.
struct TSession {
  struct TModules {
    TModules() { StartModules(); }
    ~TModules() {
      StopModules();
      platform::StopServiceThread();
    }
  };
  struct TStatistics {
    TStatistics() {
      if (!ExtractEmbeddedDlls()) throw std::runtime_error("TLS is not available");
    }
    ~TStatistics() { FinalizeStatisticWriter(); }
  };
  struct TLogs {
    TLogs() { InitializeLogs(); }
    ~TLogs() { FinalizeLogs(); }
  };

  explicit TSession(TConnectorSettings settings) : Connector(std::move(settings)) {}

  TModules Modules;
  TStatistics Statistics;
  TLogs Logs;
  platform::Thread SystemLog{"SystemLog", AppendLogSystem};
  TConnectorThread Connector;
};

constinit std::mutex g_SessionLock;
constinit std::atomic<platform::ThreadId> g_nLockedBy{0};
constinit NoDestroy<std::unique_ptr<TSession>> g_Session;

// Held while a session starts or ends. Callbacks cannot have it: they would wait for themselves.
class TSessionLock final {
 public:
  TSessionLock() {
    const platform::ThreadId caller = platform::CurrentThreadId();
    if (caller == g_hConnectorThread || caller == g_nLockedBy)
      throw std::logic_error("A callback cannot start or end the session");
    m_Lock.lock();
    g_nLockedBy = caller;
  }
  ~TSessionLock() { g_nLockedBy = 0; }
  TSessionLock(const TSessionLock&) = delete;
  TSessionLock& operator=(const TSessionLock&) = delete;

 private:
  std::unique_lock<std::mutex> m_Lock{g_SessionLock, std::defer_lock};
};

using TSetCallbacks = std::function<void(TConnectorCallbackManager& callbacks)>;

// False when a session runs already: it stays as it is.
bool StartSession(TConnectorSettings settings, const TSetCallbacks& setCallbacks) {
  const auto runs = [] { return GetSessionState() >= TSessionState::Started; };
  if (platform::CurrentThreadId() == g_hConnectorThread && runs()) return false;
  const TSessionLock lock;
  if (runs()) return false;
  std::unique_ptr<TSession>& session = *g_Session;
  session.reset();  // one whose thread has ended by itself
  {
    const platform::GatheredChanges changes;
    session = std::make_unique<TSession>(std::move(settings));
  }
  setCallbacks(*g_ConnectorCallback);
  session->SystemLog.SetPriority(platform::Thread::Priority::Lowest);
  session->SystemLog.Start();
  session->Connector.Start();
  return true;
}

void LogInstallation() {
  WriteDesktopLog("Warsaw Instalado: " + std::string(BoolToText(IsListedProcessRunning())));
  WriteDesktopLog("Caminho Registro: " + RegistryPaths().strBaseKey);
  WriteDesktopLog("Caminho .exe    : " + platform::HostExecutable());
}

// Where a host wants its servers to be. Empty texts leave the choice to the library.
struct TServerOverride {
  std::string strServer;
  std::string strPort;

  std::string Switch(std::string_view service) const {
    return strServer.empty() || strPort.empty() ? "" : std::string(service) + strServer + " " + strPort + " ";
  }
};

constinit std::mutex g_OverrideLock;
constinit NoDestroy<TServerOverride> g_LumeranServer, g_KrellServer;

int32_t SetServer(NoDestroy<TServerOverride>& server, std::string_view exportName, TServerOverride value) {
  value = {std::string(Trim(value.strServer)), std::string(Trim(value.strPort))};
  LogDLL(std::string(exportName) + ": Server=" + value.strServer + ":" + value.strPort);
  if (!value.strServer.empty() && !TCustomClient::IsServer(value.strServer, value.strPort))
    return BX_INVALID_ARGS;
  std::lock_guard lock(g_OverrideLock);
  *server = std::move(value);
  return BX_OK;
}

struct TLoginExport {
  std::string strName;
  std::string_view strBanner;
  uintptr_t nAddress;
  bool bMarketOnly;
};

int32_t StartWithLogin(const TLoginExport& self, const char16_t* user, const char16_t* password,
                       const TSetCallbacks& setCallbacks) {
  return Export("ConnectorLibrary." + self.strName, [&] {
    TConnectorSettings settings{.bMarketOnly = self.bMarketOnly, .Login = {}, .strServerAddress = {}};
    settings.Login.strLogin = TextFromHost(user);
    if (Trim(settings.Login.strLogin).empty()) return BX_INVALID_ARGS;
    settings.Login.bxtLoginType = LoginRec::GuessLoginType(settings.Login.strLogin);
    std::string secret = TextFromHost(password);
    settings.Login.arPassword[0] = HashPasswordSHA1Hex(secret);
    platform::Wipe(secret);
    {
      std::lock_guard lock(g_OverrideLock);
      settings.strServerAddress = Trim(g_LumeranServer->Switch("-m ") + g_KrellServer->Switch("-h "));
    }
    if (!StartSession(std::move(settings), setCallbacks)) return BX_OK;

    const std::string banner = Format("************************ %s (%d bit) %s **************************",
                                      self.strBanner, 8 * sizeof(void*), GetProgramVersion());
    WriteMessagesLog(banner);
    WriteDesktopLog(banner);
    WriteDesktopLog(Format("@%s=$%.*x", self.strName, 2 * sizeof(void*), self.nAddress));
    LogInstallation();
    return BX_OK;
  });
}

// The pairs that a host hears at the end of each session, on the thread that ends it.
void TellLastStates() {
  constexpr std::pair<THostState, int32_t> kLastStates[] = {
      {THostState::Login, 1}, {THostState::Routing, 0}, {THostState::MarketData, 0}};
  for (const auto& [type, value] : kLastStates) {
    TStateCallback callback = nullptr;
    try {
      const TSessionLease session(TSessionState::Started);
      callback = g_ConnectorCallback.load()->m_StateCallback;
    } catch (const TResultCode&) {
      return;  // the connector thread has ended by itself
    }
    CallHost("TConnectorCallbackManager.InvokeStateCallback", callback, static_cast<int32_t>(type), value);
  }
}

}  // namespace
}  // namespace kestro

using namespace kestro;

int32_t KCALL DLLInitializeLogin(const char16_t* pwcUser, const char16_t* pwcPassword,
                                 TStateCallback StateCallback, THistoryCallback HistoryCallback,
                                 TOrderChangeCallback OrderChangeCallback, TAccountCallback AccountCallback,
                                 TTradeCallback TradeCallback, TDailyCallback DailyCallback,
                                 TPriceBookCallback PriceBookCallback, TOfferBookCallback OfferBookCallback,
                                 THistoryTradeCallback HistoryTradeCallback,
                                 TProgressCallback ProgressCallback, TTinyBookCallback TinyBookCallback) {
  const TLoginExport self{"DLLInitializeLogin", "DLLInitialize",
                          reinterpret_cast<uintptr_t>(&DLLInitializeLogin), false};
  return StartWithLogin(self, pwcUser, pwcPassword, [&](TConnectorCallbackManager& callbacks) {
    callbacks.m_StateCallback = StateCallback;
    callbacks.m_HistoryCallback = HistoryCallback;
    callbacks.m_OrderChangeCallback = OrderChangeCallback;
    callbacks.m_AccountCallback = AccountCallback;
    callbacks.m_TradeCallback = TradeCallback;
    callbacks.m_DailyCallback = DailyCallback;
    callbacks.m_PriceBookCallback = PriceBookCallback;
    callbacks.m_OfferBookCallback = OfferBookCallback;
    callbacks.m_HistoryTradeCallback = HistoryTradeCallback;
    callbacks.m_SerieProgressCallback = ProgressCallback;
    callbacks.m_TinyBookCallback = TinyBookCallback;
  });
}

int32_t KCALL DLLInitializeMarketLogin(const char16_t* pwcUser, const char16_t* pwcPassword,
                                       TStateCallback StateCallback, TTradeCallback TradeCallback,
                                       TDailyCallback DailyCallback, TPriceBookCallback PriceBookCallback,
                                       TOfferBookCallback OfferBookCallback,
                                       THistoryTradeCallback HistoryTradeCallback,
                                       TProgressCallback ProgressCallback,
                                       TTinyBookCallback TinyBookCallback) {
  const TLoginExport self{"DLLInitializeMarketLogin", "DLLMarketInitialize",
                          reinterpret_cast<uintptr_t>(&DLLInitializeMarketLogin), true};
  return StartWithLogin(self, pwcUser, pwcPassword, [&](TConnectorCallbackManager& callbacks) {
    callbacks.m_StateCallback = StateCallback;
    callbacks.m_TradeCallback = TradeCallback;
    callbacks.m_DailyCallback = DailyCallback;
    callbacks.m_PriceBookCallback = PriceBookCallback;
    callbacks.m_OfferBookCallback = OfferBookCallback;
    callbacks.m_HistoryTradeCallback = HistoryTradeCallback;
    callbacks.m_SerieProgressCallback = ProgressCallback;
    callbacks.m_TinyBookCallback = TinyBookCallback;
  });
}

int32_t KCALL InitializeCustom(TStateCallback StateCallback) {
  return Export("ConnectorLibrary.InitializeCustom", [&] {
    const bool started = StartSession(
        {}, [&](TConnectorCallbackManager& callbacks) { callbacks.m_StateCallback = StateCallback; });
    if (!started) return BX_OK;
    LogDLL("ConnectorLibrary.InitializeCustom");
    LogInstallation();
    return BX_OK;
  });
}

int32_t KCALL DLLFinalize(void) {
  return Export("ConnectorLibrary.DLLFinalize", [] {
    const TSessionLock lock;
    FinalizeStatisticWriter();
    TellLastStates();
    g_Session->reset();
    return BX_OK;
  });
}

int32_t KCALL SetServerAndPort(const char16_t* pwcServer, const char16_t* pwcPort) {
  constexpr std::string_view kName = "ConnectorLibrary.SetServerAndPort";
  return Export(kName, [&] {
    return SetServer(g_LumeranServer, kName, {TextFromHost(pwcServer), TextFromHost(pwcPort)});
  });
}

int32_t KCALL SetServerAndPortRoteamento(const char16_t* pwcServer, const char16_t* pwcPort) {
  constexpr std::string_view kName = "ConnectorLibrary.SetServerAndPortRoteamento";
  return Export(kName, [&] {
    TServerOverride server{TextFromHost(pwcServer), TextFromHost(pwcPort)};
    if (!pwcServer || !pwcPort) {  // the staging server, where the settings name one
      const std::string& key = RegistryPaths().strRoteamentoKey;
      server = {RegReadStringPath(key, "StagingServer", ""), RegReadStringPath(key, "StagingPort", "643")};
    }
    return SetServer(g_KrellServer, kName, std::move(server));
  });
}

int32_t KCALL SetEnabledLogToDebug(int32_t bEnabled) {
  constexpr std::string_view kName = "ConnectorLibrary.SetEnabledLogToDebug";
  const int32_t result = Export(kName, [&] {
    const TSessionLease session(TSessionState::Started);
    TRunModeSettings settings = GetRunModeSettings();
    settings.bQuietLog = bEnabled == 0;
    SetRunModeSettings(settings);
    return BX_OK;
  });
  LogDLL(std::string(kName) + " : " + GetResultCodeName(result));
  return result;
}

int32_t KCALL SetEnabledHistOrder(int32_t bEnabled) {
  constexpr std::string_view kName = "ConnectorLibrary.SetEnabledHistOrder";
  const int32_t result = Export(kName, [&] {
    const TSessionLease session(TSessionState::Started);
    g_ConnectorThread.load()->m_bEnabledHistOrder = bEnabled != 0;
    return BX_OK;
  });
  LogDLL(std::string(kName) + " : " + GetResultCodeName(result));
  return result;
}

const char16_t* KCALL GetLocationInfo(void* pCodeAddress) {
  return Export<const char16_t*>("ConnectorLibrary.GetLocationInfo", [&] {
    // Needs no destructor: a thread may ask once more when its other objects are gone.
    static constinit thread_local char16_t text[512] = {};
    const std::u16string location =
        Utf16FromText(LocationText(reinterpret_cast<CodeAddress>(pCodeAddress), false));
    text[location.copy(text, std::size(text) - 1)] = 0;
    return text;
  });
}

int32_t KCALL FreePointer(void* pBlock, int32_t) {
  free(pBlock);
  return 0;
}
