#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Facts about this machine and its processes. Nothing here throws: what the system does not tell is empty or
// zero.
namespace kestro::platform {

struct Processor {
  std::string vendor;
  std::string name;
  double megahertz = 0;
  uint32_t cores = 0;  // physical ones
  uint32_t logicalProcessors = 0;
  bool hasMmx = false;
};
Processor GetProcessor();

struct MemoryStatus {  // bytes
  int64_t totalPhysical = 0, availablePhysical = 0;
  int64_t totalPageFile = 0, availablePageFile = 0;  // what all programs together can still be promised
  int64_t totalVirtual = 0, availableVirtual = 0;    // address space of this process
};
MemoryStatus GetMemoryStatus();

struct OperatingSystem {
  std::string name;     // "Debian GNU/Linux"
  std::string edition;  // "12 (bookworm)"
  int32_t major = 0, minor = 0, build = 0;
};
OperatingSystem GetOperatingSystem();

struct NetworkAdapter {
  enum class Kind { Ethernet, Wireless, Other };
  std::string name;
  Kind kind = Kind::Other;
  bool isPhysical = false;
  bool isEnabled = false;
  bool isConnected = false;
  std::string mac;                       // "0A:1B:2C:3D:4E:5F"
  std::string address, subnet, gateway;  // the first of IP version 4
  std::string address6;                  // of version 6, the first that reaches further than the link
  bool hasGateway6 = false;
};
std::vector<NetworkAdapter> GetNetworkAdapters();

struct VideoController {
  std::string name;               // of its driver
  std::string id;                 // maker and model: "8086:3ea0"
  int32_t width = 0, height = 0;  // pixels of the screen that is connected to it; 0: none
};
std::vector<VideoController> GetVideoControllers(std::string_view systemFolder = "/sys");

std::string PowerProfile();  // between saving and performance, as the firmware calls it; may be empty

std::string ComputerName();  // without its domain
std::string DnsDomain();     // without the computer's name

uint32_t OwnProcessId();
uint32_t OwnThreadId();  // the system's number of the calling thread
struct Process {
  uint32_t id = 0;
  std::string executable;  // its name without the folder
};
std::vector<Process> GetProcesses();  // by ascending id
// Processor time since the process, or the machine, started. The machine's counts all processors and their
// idle time.
std::optional<int64_t> ProcessCpuMilliseconds(uint32_t processId);
int64_t MachineCpuMilliseconds();

struct ProcessUsage {                     // of this process
  int64_t workingSet = 0, committed = 0;  // bytes in memory, and promised to it
  int64_t pageFaults = 0;                 // this and the rest since its start
  int64_t readOperations = 0, writeOperations = 0, readBytes = 0, writtenBytes = 0;
  int64_t windows = 0;  // of platform/Thread.h, now
};
ProcessUsage GetProcessUsage();
// How long the machine's disks have been at work, on average. Nothing where they are not to be seen.
std::optional<int64_t> DiskBusyMilliseconds();

}  // namespace kestro::platform
