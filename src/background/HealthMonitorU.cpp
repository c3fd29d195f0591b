#include "background/HealthMonitorU.h"

#include <string_view>
#include <utility>
#include <vector>

#include "background/LogHousekeepingU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/SystemCriticalU.h"
#include "core/SystemInfoU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "platform/Files.h"
#include "platform/Stack.h"

namespace kestro {
namespace {

constexpr int kTicksPerMinute = 6;
constexpr int64_t kMinute = 60'000'000'000;  // ns

std::string FormatMegabytes(int64_t bytes) {
  return Format("%.4f MB", static_cast<double>(bytes) / 1'048'576);
}

// What is there only in programs with windows and robots of their own counts as 0.
constexpr TObjectCount* kNoCount = nullptr;
constexpr std::pair<std::string_view, TObjectCount*> kObjectCounts[] = {
    {"DataCount", &DataCount},
    {"AssetCount", &AssetCount},
    {"CalcAssetCount", &CalcAssetCount},
    {"CalcIndCount", &CalcIndCount},
    {"DataserieCount", &DataserieCount},
    {"RotAccCount", &RotAccCount},
    {"RotAccAssetCount", &RotAccAssetCount},
    {"RotWallAssetCount", &RotWallAssetCount},
    {"RotOrderCount", &RotOrderCount},
    {"WalletCount", &WalletCount},
    {"QuorvFormCount", kNoCount},
    {"TBasicRobotCount", kNoCount},
    {"InvalidOrderCount", &InvalidOrderCount},
    {"DataserieChecksumOK", &DataserieChecksumOK},
    {"DataserieChecksumFAIL", &DataserieChecksumFAIL},
};

}  // namespace

THealthMonitor::THealthMonitor()
    : m_nLogicalCoreCount(GetLogicalProcessorCount()),
      m_nLastDiskTime(platform::DiskBusyMilliseconds()),
      m_nLastDiskCheck(HighResNowNs()),
      m_nLogSizeLastChecked(HighResNowNs()),
      m_TimerMemoryLog("TFilesThread.m_TimerMemoryLog", 10'000, [this] { OnMemoryLogTimer(); }),
      m_TimerProcRunning("TFilesThread.m_TimerProcRunning", 300'000, [this] { OnLogProcRunningTimer(); }) {
  if (m_nLastDiskTime) LogKestro("TFilesThread.Create: Initializing Disk Usage query counters");
  OnLogProcRunningTimer();
}

void THealthMonitor::OnMemoryLogTimer() {
  try {
    const bool isNewMinute = m_nMemoryTimerCount == 0;
    if (m_bWindowsObjectCountMonitorFlag && IsDeveloper()) {
      constexpr int64_t kDrawingObjects = 0;  // this system has none
      SafePostMessage(g_MainWindowHandle, WM_WINDOWS_OBJECT_COUNT_MONITOR_RESPONSE, kDrawingObjects,
                      platform::GetProcessUsage().windows);
    }
    LogMemory();
    LogPowerMode();
    if (isNewMinute) LogProcessorAndObjects();
    if (isNewMinute || m_nLogicalCoreCount > 2) LogDiskUsage();
    m_nMemoryTimerCount = (m_nMemoryTimerCount + 1) % kTicksPerMinute;
  } catch (const std::exception& error) {
    LogError(std::string("Failed to get Memory Statistics: ") + error.what());
  }
  if (m_bLogSizeExceeded || HighResNowNs() - m_nLogSizeLastChecked < 10 * kMinute) return;
  m_bLogSizeExceeded = CheckSizeLog();
  m_nLogSizeLastChecked = HighResNowNs();
}

void THealthMonitor::LogMemory() {
  const int64_t available = GetAvailablePhysicalMemory();
  const platform::ProcessUsage usage = platform::GetProcessUsage();
  LogKestro(Format(
      "Free Physical Memory=%d bytes (%d MB) | RAM Used by Process=%d bytes (%d MB) | "
      "Total Memory Used by Process=%d bytes (%d MB) | Page Faults=%d",
      available, available >> 20, usage.workingSet, usage.workingSet >> 20, usage.committed,
      usage.committed >> 20, usage.pageFaults - std::exchange(m_nLastPageFaultCount, usage.pageFaults)));
}

void THealthMonitor::LogPowerMode() {
  std::string mode = GetPowerMode();
  if (mode.empty() || mode == m_strPowerMode) return;
  LogKestro("TFilesThread.PowerModeCallback: " + mode);
  m_strPowerMode = std::move(mode);
}

void THealthMonitor::LogProcessorAndObjects() const {
  const TCpuUsages cpu = GetCpuUsages();
  LogKestro(Format("Kestro Cpu Usage= %.2f%%. Total Cpu Usage= %.2f%%.", cpu.dOwn, cpu.dTotal));
  std::string counts = "KestroObjectCount";
  for (const auto& [name, count] : kObjectCounts) {
    counts += Format(" %s=%d", name, count ? count->load() : 0);
  }
  LogKestro(counts);
  if (const int64_t invalid = InvalidOrderCount; invalid > 0) {
    SendStatistic(TStatisticType::stInvalidOrderHistory, std::to_string(invalid));
  }
}

void THealthMonitor::LogDiskUsage() {
  const std::optional<int64_t> diskTime = platform::DiskBusyMilliseconds();
  if (!diskTime || !m_nLastDiskTime) return;
  const int64_t now = HighResNowNs();
  const double elapsed = static_cast<double>(now - std::exchange(m_nLastDiskCheck, now)) / 1e6;
  const auto busy = static_cast<double>(*diskTime - *std::exchange(m_nLastDiskTime, diskTime));
  const platform::ProcessUsage usage = platform::GetProcessUsage();
  const platform::ProcessUsage last = std::exchange(m_LastDiskUsage, usage);
  LogKestro(
      Format("Disk Usage=%.2f%% ReadOpCount=%d WriteOpCount=%d ReadTransferCount=%s WriteTransferCount=%s",
             100 * busy / elapsed, usage.readOperations - last.readOperations,
             usage.writeOperations - last.writeOperations, FormatMegabytes(usage.readBytes - last.readBytes),
             FormatMegabytes(usage.writtenBytes - last.writtenBytes)));
}

void THealthMonitor::OnLogProcRunningTimer() {
  constexpr size_t kLongestName = 15;     // the system cuts the names of programs
  constexpr int64_t kSlow = 100'000'000;  // ns
  const std::string watched = RegReadStringPath(RegistryPaths().strPreferencesKey, "WatchedPrograms", "");
  if (watched.empty()) return;
  CallTimed("OnLogProcRunningTimer: ", kSlow, PerformanceLogType::pltFiles, [&] {
    for (const platform::Process& process : platform::GetProcesses()) {
      for (const std::string& name : SplitText(watched, ',')) {
        if (name.empty() || !SameText(process.executable, std::string_view(name).substr(0, kLongestName)))
          continue;
        LogKestro("OnLogProcRunningTimer: ProcessRunning=" + name);
        if (!m_RunningProcStat.insert(name).second) continue;
        SendStatistic(TStatisticType::stExtRunningProcess, name);
        m_TimerProcRunning.SetEnabled(false);
      }
    }
  });
}

void LogLoadedModules() {
  std::string text;
  for (const platform::LoadedModule& module : platform::GetLoadedModules()) {
    if (!text.empty()) text += "\r\n";
    text += Format("%s(Base=%x, Size=%d, Entry=%x)", module.path, module.base, module.size, module.entry);
  }
  LogKestro("TFilesThread.Execute - Loaded modules:" + text);
}

void HandleCheckCloseCrashReason() {
  for (const int daysAgo : {0, 1}) {
    const std::string path = GetModuleFolder() + "Logs/LogExceptionReport_" +
                             FormatDateTime("yyyy_mm_dd", CurrentDate() - daysAgo) + ".log";
    const std::string reports = platform::FileExists(path) ? platform::ReadWholeFile(path) : std::string();
    const size_t last = reports.rfind("ExceptionCode=");
    if (last == reports.npos) continue;
    const std::string reason = reports.substr(last, reports.find("LibraryBase=", last) - last);
    LogError("TFilesThread.HandleCheckCloseCrashReason: " + reason);
    return SendStatistic(TStatisticType::stCloseCrashDueToApplicationError, "Application Error");
  }
}

}  // namespace kestro
