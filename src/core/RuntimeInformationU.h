#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "platform/BootClock.h"
#include "platform/Thread.h"

// What the parts of the running library share: its clock, its run mode, its threads and connections, its
// object counts. All of it may be read and written from any thread.
namespace kestro {

// The clock. Server time is the market-data server's own wall time; between two reports of the server it
// advances with the machine's ticks. Before the first report it is that of the routing server, if one is
// known, else local time.
TServerTimeMarker GetServerTimeMarker();
void SetServerTimeMarker(const TServerTimeMarker& marker);

struct TReplayClock {
  TDateTime dtReplaySignal = 0;      // time of the replayed session last reported; 0: none
  TDateTime dtReplaySignalRcvd = 0;  // local time of that report
  bool bIsPlaying = false;
  double dSpeed = 1;
};
TReplayClock GetReplayClock();
void SetReplayClock(const TReplayClock& clock);

// Server time now, or the time of the replayed session (0 while there is none).
TDateTime GetSynchronizedNow(bool bReplay = false);

// How the host started the library. Set before the first thread starts.
struct TRunModeSettings {
  static constexpr bool bConnectorMode = true;
  static constexpr int32_t nProductCode = 22;
  static constexpr bool bAlphaVersion = false;
  static constexpr bool bEditionServerFolders = false;
  static constexpr bool bDelvaneEdition = false;  // quotes tell their subscribers a little later, together

  bool bMarketOnly = false;  // no accounts, orders and positions
  bool bQuietLog = false;    // leaves out some detailed log lines
  std::string strMachineID;  // sent wherever a request names the machine

  bool bRoutingAvailable() const { return !bMarketOnly; }
};
TRunModeSettings GetRunModeSettings();
void SetRunModeSettings(const TRunModeSettings& settings);

std::string GetProgramVersion();  // "1.0.0.1"
// Whether developers built it for themselves: such a program is never told that it has to be replaced.
bool IsDevelopmentVersion(std::string_view version);
int64_t NextSequenceNumber();  // 1, 2, 3 ... for the whole process
// Whether the machine belongs to the corporate network that the setting "ListedDomain" names.
bool IsComputerInListedDomain();

// The server behind each connection, for reports. `address` is empty while there is no connection.
struct TServerConnection {
  std::string strServerAddress;
  std::string strClientText;          // the exchanges that a market-data client serves
  platform::BootTime ConnectedSince;  // kNever: not connected
};
void SetLumeranServer(size_t clientIndex, std::string_view address);
void SetLumeranClientText(size_t clientIndex, std::string_view text);
void SetKrellServer(std::string_view address);
void SetInfoServer(std::string_view address);
std::vector<TServerConnection> GetLumeranConnections();  // by client index
TServerConnection GetKrellConnection();
TServerConnection GetInfoConnection();

// Flags of the account and of the session.
inline constinit std::atomic<bool> g_bDeveloper = false;  // set by the login
inline constinit std::atomic<bool> g_bDeveloperDiagnostics = false;
inline constinit std::atomic<bool> g_bNewInstallation = false;  // nobody had logged in before this run
inline constinit std::atomic<bool> g_bInitializedAfterLogin = false;
inline constinit std::atomic<bool> g_bLoginDone = false;
inline constinit std::atomic<bool> g_bComputerInListedDomain = false;
inline bool IsDeveloper() { return g_bDeveloper; }
inline bool IsDeveloperDiagnostics() { return g_bDeveloperDiagnostics; }
inline bool IsNewInstallation() { return g_bNewInstallation; }

// Display switch of the host: whether intraday series have an after-market.
inline constinit std::atomic<bool> g_bShowIntraAfter = false;

// Where to post to. Each is set by the thread or window itself while it exists, and 0 otherwise.
inline constinit std::atomic<platform::ThreadId> g_hConnectorThread = 0;
inline constinit std::atomic<platform::ThreadId> g_CalcDaemonThreadID = 0;
inline constinit std::atomic<platform::ThreadId> g_nFilesThreadID = 0;
inline constinit std::atomic<platform::WindowId> g_hClockManagerWnd = 0;
inline constinit std::atomic<platform::WindowId> g_FilesManagerHandle = 0;
inline constinit std::atomic<platform::WindowId> g_hCurrencyConverterWnd = 0;  // prices of a moment
inline constinit std::atomic<platform::WindowId> g_hSecurityListWnd = 0;
inline constinit std::atomic<platform::WindowId> g_AccountManagerHandle = 0;  // accounts linked by API keys
// For programs built around the library. Without them these stay 0, and what is posted there is dropped.
inline constinit std::atomic<platform::WindowId> g_MainWindowHandle = 0;
inline constinit std::atomic<platform::WindowId> g_NewsManager = 0;

// By how many minutes the market-data server's wall time is ahead of universal time.
inline constinit std::atomic<int32_t> g_nTimeZoneServer = -180;

// What the calculation thread is at. It sets the start, then the message, and 0 when the message is done.
struct TThreadActivity {
  std::atomic<int64_t> nStartProcessing = 0;  // HighResNowNs()
  std::atomic<uint32_t> nMsgProcessing = 0;
};
inline constinit TThreadActivity g_CalcActivity;

// How many objects of a kind exist: raised by their constructors, lowered by their destructors.
using TObjectCount = std::atomic<int64_t>;
inline constinit TObjectCount DataCount = 0;
inline constinit TObjectCount AssetCount = 0;
inline constinit TObjectCount CalcAssetCount = 0;
inline constinit TObjectCount CalcIndCount = 0;
inline constinit TObjectCount DataserieCount = 0;
inline constinit TObjectCount RotAccCount = 0;
inline constinit TObjectCount RotAccAssetCount = 0;
inline constinit TObjectCount RotWallAssetCount = 0;
inline constinit TObjectCount RotOrderCount = 0;
inline constinit TObjectCount WalletCount = 0;
// How often something happened.
inline constinit TObjectCount InvalidOrderCount = 0;
inline constinit TObjectCount DataserieChecksumOK = 0;
inline constinit TObjectCount DataserieChecksumFAIL = 0;

void StartRuntimeInformationU();
void StopRuntimeInformationU();

}  // namespace kestro
