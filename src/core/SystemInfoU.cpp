#include "core/SystemInfoU.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "core/Format.h"
#include "platform/Files.h"
#include "platform/Stack.h"

namespace kestro {
namespace {

struct TProcessCpuUsage {  // as they were at the previous sample
  int64_t nMachineTime = 0;
  int64_t nProcessTime = 0;
};

struct TSamples {
  std::mutex m_Lock;
  std::map<uint32_t, TProcessCpuUsage> m_ByProcess;
};
TSamples& Samples() {
  static TSamples& samples = *new TSamples;
  return samples;
}

double CpuUsage(uint32_t processId, int64_t machineTime) {
  const std::optional<int64_t> processTime = platform::ProcessCpuMilliseconds(processId);
  if (!processTime) return 0;
  TSamples& samples = Samples();
  std::lock_guard lock(samples.m_Lock);
  const TProcessCpuUsage last = std::exchange(samples.m_ByProcess[processId],
                                              {.nMachineTime = machineTime, .nProcessTime = *processTime});
  if (machineTime <= last.nMachineTime) return 0;
  return 100.0 * static_cast<double>(*processTime - last.nProcessTime) /
         static_cast<double>(machineTime - last.nMachineTime);
}

}  // namespace

double GetProcessCpuUsage(uint32_t processId) {
  return CpuUsage(processId, platform::MachineCpuMilliseconds());
}

TCpuUsages GetCpuUsages() {
  const std::vector<platform::Process> processes = platform::GetProcesses();
  {
    TSamples& samples = Samples();
    std::lock_guard lock(samples.m_Lock);
    std::erase_if(samples.m_ByProcess, [&](const auto& sample) {
      return !std::ranges::binary_search(processes, sample.first, {}, &platform::Process::id);
    });
  }
  const int64_t machineTime = platform::MachineCpuMilliseconds();
  TCpuUsages usages;
  for (const platform::Process& process : processes) {
    const double usage = CpuUsage(process.id, machineTime);
    usages.dTotal += usage;
    if (process.id == platform::OwnProcessId()) usages.dOwn = usage;
  }
  usages.dTotal = std::max(usages.dTotal, 1.0);
  return usages;
}

int64_t GetFileSizeByName(std::string_view path) { return platform::FileSize(path).value_or(-1); }

std::string GetPhysicalAdapterMAC() {
  for (const platform::NetworkAdapter& adapter : platform::GetNetworkAdapters()) {
    const bool isInUse = adapter.isPhysical && adapter.isEnabled && adapter.isConnected;
    if (isInUse && !adapter.mac.empty() && adapter.mac != "00:00:00:00:00:00") return adapter.mac;
  }
  return {};
}

std::string GetConnectedNetworkAdaptersText() {
  std::string text;
  for (const platform::NetworkAdapter& adapter : platform::GetNetworkAdapters()) {
    if (!adapter.isConnected || adapter.kind == platform::NetworkAdapter::Kind::Other) continue;
    if (!text.empty()) text += "\r\n";
    text += "Ethernet 802.3";  // wireless ones call themselves so, too
  }
  return text;
}

std::string GetVideoControllersText() {
  std::string text;
  for (const platform::VideoController& video : platform::GetVideoControllers())
    text += (text.empty() ? "" : "\r\n") + video.name;
  return text;
}

std::string GetPowerMode() {
  static constexpr std::pair<std::string_view, std::string_view> kModes[] = {
      {"low-power", "BatterySaver"},
      {"quiet", "BetterBattery"},
      {"cool", "BetterBattery"},
      {"balanced", "Balanced"},
      {"balanced-performance", "HighPerformance"},
      {"performance", "MaxPerformance"},
  };
  const std::string profile = platform::PowerProfile();
  if (profile.empty()) return {};
  const auto* const mode =
      std::ranges::find(kModes, profile, &std::pair<std::string_view, std::string_view>::first);
  return mode == std::end(kModes) ? "UnknownPowerMode" : "EffectivePowerMode" + std::string(mode->second);
}

std::string GetCurrentStackText(size_t skip) {
  std::array<platform::CodeAddress, 64> frames;
  const size_t count = platform::CaptureStack(frames, skip + 1);
  std::string text;
  for (size_t frame = 0; frame < count; ++frame) text += Format("%.16x\r\n", frames[frame]);
  return text;
}

bool IsListedProcessRunning() {
  static const bool isRunning = [] {
    const std::vector<platform::Process> processes = platform::GetProcesses();
    return std::ranges::find(processes, "core.exe", &platform::Process::executable) != processes.end();
  }();
  return isRunning;
}

}  // namespace kestro
