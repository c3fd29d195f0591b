/*
 * Keeps one process-wide record of clocks, run mode and server connections behind a single mutex.
 * Getters return copies, so a caller never holds a reference into the record, and setters replace
 * one field or edit one connection under the lock. The start routine supplies the first clock
 * marker, from which the current time is worked out until a newer one is set; the stop routine
 * puts the whole record back to its defaults.
 */
#include "core/RuntimeInformationU.h"

#include <mutex>

#include "core/KestroDateUtils.h"
#include "core/NoDestroy.h"
#include "core/RegistryUtilsU.h"
#include "core/SteadyNow.h"
#include "platform/Machine.h"

namespace kestro {
namespace {

struct RuntimeInformation {
  TServerTimeMarker serverTime;
  TReplayClock replay;
  TRunModeSettings runMode;
  std::vector<TServerConnection> lumeran;
  TServerConnection krell, info;
};

constinit std::mutex g_Mutex;
constinit NoDestroy<RuntimeInformation> g_Information;

template <class T>
T Read(T RuntimeInformation::*field) {
  std::lock_guard lock(g_Mutex);
  return (*g_Information).*field;
}

template <class T>
void Write(T RuntimeInformation::*field, T value) {
  std::lock_guard lock(g_Mutex);
  // The swap leaves the old value in the parameter, which is destroyed after the lock is released,
  // so freeing it does not lengthen the locked section.
  std::swap((*g_Information).*field, value);
}

void SetServer(TServerConnection& connection, std::string_view address) {
  connection.strServerAddress = address;
  connection.ConnectedSince = address.empty() ? platform::kNever : platform::BootClock::now();
}

// Call with the lock held.
TServerConnection& LumeranConnection(size_t clientIndex) {
  auto& connections = g_Information->lumeran;
  // Clients may come in any order: index 2 arriving first creates empty entries 0 and 1 as well.
  // Growing can move the entries, so a returned reference must not outlive the lock.
  if (clientIndex >= connections.size()) connections.resize(clientIndex + 1);
  return connections[clientIndex];
}

}  // namespace

TServerTimeMarker GetServerTimeMarker() { return Read(&RuntimeInformation::serverTime); }
void SetServerTimeMarker(const TServerTimeMarker& marker) { Write(&RuntimeInformation::serverTime, marker); }
TReplayClock GetReplayClock() { return Read(&RuntimeInformation::replay); }
void SetReplayClock(const TReplayClock& clock) { Write(&RuntimeInformation::replay, clock); }

TDateTime GetSynchronizedNow(bool bReplay) {
  if (!bReplay) return ServerTimeToDateTime(GetServerTimeMarker().ServerTimeAt(platform::MillisecondTicks()));
  // One copy keeps the signal, its arrival and the speed from the same report.
  const TReplayClock clock = GetReplayClock();
  if (!(clock.dtReplaySignal > 0)) return 0;
  if (!clock.bIsPlaying) return clock.dtReplaySignal;
  // A report of 10:00:00 that arrived 5 seconds ago gives 10:00:10 at speed 2.
  return clock.dtReplaySignal + (SteadyNow() - clock.dtReplaySignalRcvd) * clock.dSpeed;
}

TRunModeSettings GetRunModeSettings() { return Read(&RuntimeInformation::runMode); }
void SetRunModeSettings(const TRunModeSettings& settings) { Write(&RuntimeInformation::runMode, settings); }

bool IsComputerInListedDomain() {
  const std::string listed = RegReadStringDefault(RegistryPaths().strPreferencesKey, "ListedDomain", "");
  // Without the first test, an unset setting would match a machine whose domain is empty.
  return !listed.empty() && platform::DnsDomain() == listed;
}

std::string GetProgramVersion() { return KESTRO_VERSION; }
bool IsDevelopmentVersion(std::string_view version) { return version == "6.0.0.0" || version == "2.0.0.0"; }

int64_t NextSequenceNumber() {
  static constinit std::atomic<int64_t> last = 0;
  return ++last;
}

void SetLumeranServer(size_t clientIndex, std::string_view address) {
  std::lock_guard lock(g_Mutex);
  SetServer(LumeranConnection(clientIndex), address);
}

void SetLumeranClientText(size_t clientIndex, std::string_view text) {
  std::lock_guard lock(g_Mutex);
  LumeranConnection(clientIndex).strClientText = text;
}

void SetKrellServer(std::string_view address) {
  std::lock_guard lock(g_Mutex);
  SetServer(g_Information->krell, address);
}

void SetInfoServer(std::string_view address) {
  std::lock_guard lock(g_Mutex);
  SetServer(g_Information->info, address);
}

std::vector<TServerConnection> GetLumeranConnections() { return Read(&RuntimeInformation::lumeran); }
TServerConnection GetKrellConnection() { return Read(&RuntimeInformation::krell); }
TServerConnection GetInfoConnection() { return Read(&RuntimeInformation::info); }

void StartRuntimeInformationU() { SetServerTimeMarker(UnsyncServerTimeMarker()); }

void StopRuntimeInformationU() {
  // Declared before the lock, so the old contents are destroyed after it is released.
  RuntimeInformation last;
  std::lock_guard lock(g_Mutex);
  std::swap(*g_Information, last);
}

}  // namespace kestro
