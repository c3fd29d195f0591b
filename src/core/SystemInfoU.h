#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/Machine.h"

// Answers about the machine and its processes, for logs, statistics and logins. Nothing here throws: what is
// not known is empty or zero.
namespace kestro {

// Percent of the whole machine's processor time that a process used since it was last asked for, or since it
// started.
double GetProcessCpuUsage(uint32_t processId);
inline double GetOwnProcessCpuUsage() { return GetProcessCpuUsage(platform::OwnProcessId()); }

struct TCpuUsages {
  double dOwn = 0;
  double dTotal = 0;  // of all processes; at least 1
};
TCpuUsages GetCpuUsages();
inline double GetTotalCpuUsage() { return GetCpuUsages().dTotal; }

inline int64_t GetAvailablePhysicalMemory() { return platform::GetMemoryStatus().availablePhysical; }
inline int64_t GetTotalPhysicalMemory() { return platform::GetMemoryStatus().totalPhysical; }
int64_t GetFileSizeByName(std::string_view path);  // -1: no such file

inline std::string GetComputerNetBIOSName() { return platform::ComputerName(); }
std::string GetPhysicalAdapterMAC();            // of the first adapter in use; empty: none
std::string GetConnectedNetworkAdaptersText();  // their types, in lines
std::string GetVideoControllersText();          // their names, in lines
std::string GetPowerMode();  // "EffectivePowerModeBalanced"; empty where the machine has none to choose from

// The return addresses of the caller without its `skip` innermost frames: 16 digits a line.
std::string GetCurrentStackText(size_t skip);

// Whether the banking-security program runs that is known to disturb ours. Found out at the first call.
bool IsListedProcessRunning();

// A host has no window of ours, and so no process that owns one.
inline constexpr uint32_t g_nApplicationProcessId = 0;

}  // namespace kestro
