#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>

#include "core/KestroTimerU.h"
#include "platform/Machine.h"

namespace kestro {

// Writes to the log how the process is doing: memory, processor and disk, the number of its main objects.
// Lives on the files thread.
//
// The setting "WatchedPrograms" names other programs, separated by commas. That one of them runs beside the
// host is logged and counted.
class THealthMonitor final {
 public:
  THealthMonitor();

  void OnMemoryLogTimer();       // every 10 s
  void OnLogProcRunningTimer();  // at once and every 5 minutes, until it has found something
  // Whether g_MainWindowHandle is to hear, every 10 s, how many windows there are. Only developers are told.
  void MonitorWindows(bool bOn) { m_bWindowsObjectCountMonitorFlag = bOn; }

 private:
  void LogMemory();
  void LogPowerMode();  // when it has changed
  void LogProcessorAndObjects() const;
  void LogDiskUsage();

  const uint32_t m_nLogicalCoreCount;
  int m_nMemoryTimerCount = 0;  // ticks of the current minute
  int64_t m_nLastPageFaultCount = 0;
  platform::ProcessUsage m_LastDiskUsage;  // as of the last disk line, like the next two
  std::optional<int64_t> m_nLastDiskTime;
  int64_t m_nLastDiskCheck;
  int64_t m_nLogSizeLastChecked;
  bool m_bLogSizeExceeded = false;
  bool m_bWindowsObjectCountMonitorFlag = false;
  std::string m_strPowerMode;
  std::set<std::string> m_RunningProcStat;  // the programs already counted
  TKestroTimer m_TimerMemoryLog, m_TimerProcRunning;
};

// Where the program's code and that of each library lies, for who reads addresses in the logs.
void LogLoadedModules();
// Logs the fault that ended the previous run, if it left a report in the last two days.
void HandleCheckCloseCrashReason();

}  // namespace kestro
