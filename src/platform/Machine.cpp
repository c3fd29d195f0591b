/*
 * Answers each question by reading the kernel's text files under /proc and /sys, or the settings
 * in /etc, and by a few system calls. A reader takes a whole file as text, cuts it into lines or
 * fields, and fills a result whose members start out as zero or empty, so that a missing file or
 * line leaves its member as it was. Nothing is kept between calls: two calls may differ, and
 * figures from several files are not of the same instant.
 */
#include "platform/Machine.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <limits>
#include <memory>
#include <set>
#include <sstream>
#include <utility>

#include "platform/Loop.h"

namespace kestro::platform {
namespace {

namespace fs = std::filesystem;

// A file that can't be opened gives an empty text, which the parsers below take as no lines at
// all. It is read to its end instead of by its size, since files in /proc report a size of 0.
std::string ReadText(const fs::path& path) {
  std::ifstream file(path);
  std::ostringstream text;
  if (file) text << file.rdbuf();
  return text.str();
}

// The result points into `text`, which must outlive it. Quotes go too, for the values in
// os-release: "\"12 (bookworm)\"" becomes "12 (bookworm)".
std::string_view Trimmed(std::string_view text) {
  constexpr std::string_view kBlanks = " \t\r\n\"";
  const size_t begin = text.find_first_not_of(kBlanks);
  return begin == text.npos ? "" : text.substr(begin, text.find_last_not_of(kBlanks) - begin + 1);
}

// Calls `use(name, value)` for each line "name<separator>value".
template <class Use>
void ForEachSetting(const fs::path& path, char separator, Use use) {
  std::istringstream lines(ReadText(path));
  for (std::string line; std::getline(lines, line);) {
    const size_t end = line.find(separator);
    // Only the first separator splits, so a value may hold more of them. The name points into a
    // temporary that lives until `use` returns: `use` must copy what it keeps.
    if (end != line.npos) use(Trimmed(line.substr(0, end)), Trimmed(std::string_view(line).substr(end + 1)));
  }
}

// Reads the digits at the very start and ignores what follows: "16384 kB" gives 16384. Text
// without a number there, or with one too large for T, leaves 0.
template <class T = int64_t>
T Number(std::string_view text) {
  T value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

// Multiplies first, to keep parts of a second: at 100 ticks a second, 7 ticks are 70 ms, while
// dividing first would give 0.
int64_t TicksToMilliseconds(int64_t ticks) { return ticks * 1000 / sysconf(_SC_CLK_TCK); }

// For addresses of IP version 4 only; the caller checks the family. Null, as a missing netmask may
// be, gives an empty text.
std::string AddressText(const sockaddr* address) {
  char text[INET_ADDRSTRLEN] = "";
  if (address)
    inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(address)->sin_addr, text, sizeof text);
  return text;
}

// The kernel lists its routes as numbers in hexadecimal, in the byte order of the network.
std::string GatewayOf(const std::string& adapter) {
  std::istringstream lines(ReadText("/proc/net/route"));
  for (std::string line; std::getline(lines, line);) {
    std::istringstream fields(line);
    std::string name, destination;
    in_addr gateway{};
    if (!(fields >> name >> destination >> std::hex >> gateway.s_addr) || name != adapter) continue;
    char text[INET_ADDRSTRLEN] = "";
    // A gateway of 0 marks a network reached directly, so the search goes on to the adapter's next
    // route.
    if (gateway.s_addr != 0) return inet_ntop(AF_INET, &gateway, text, sizeof text);
  }
  return {};
}

bool HasGateway6(const std::string& adapter) {
  const std::string nowhere(32, '0');
  std::istringstream lines(ReadText("/proc/net/ipv6_route"));
  for (std::string line; std::getline(lines, line);) {
    std::istringstream fields(line);
    std::string destination, length, source, sourceLength, gateway, metric, references, uses, flags, name;
    fields >> destination >> length >> source >> sourceLength >> gateway >> metric >> references >> uses >>
        flags >> name;
    // A default route has the destination :: (32 zeros) with prefix length 00. Its next hop must
    // not be zero as well, or it would lead to no gateway. A short line leaves `name` empty and
    // doesn't match.
    if (name == adapter && destination == nowhere && length == "00" && gateway != nowhere) return true;
  }
  return false;
}

// The entry must be one of the family AF_PACKET, with an address: the cast below relies on it.
NetworkAdapter DescribeAdapter(const ifaddrs& entry) {
  const auto& link = *reinterpret_cast<const sockaddr_ll*>(entry.ifa_addr);
  const fs::path folder = fs::path("/sys/class/net") / entry.ifa_name;
  std::error_code ignored;
  NetworkAdapter adapter;
  adapter.name = entry.ifa_name;
  // The kernel links "device" only where hardware stands behind the adapter; bridges and tunnels
  // have none.
  adapter.isPhysical = fs::exists(folder / "device", ignored);
  adapter.isEnabled = entry.ifa_flags & IFF_UP;
  adapter.isConnected = entry.ifa_flags & IFF_RUNNING;
  // Asked before the hardware type, since wireless adapters commonly report the type of Ethernet
  // too.
  if (fs::exists(folder / "wireless", ignored)) {
    adapter.kind = NetworkAdapter::Kind::Wireless;
  } else if (link.sll_hatype == 1) {  // ARPHRD_ETHER
    adapter.kind = NetworkAdapter::Kind::Ethernet;
  }
  // Other kinds of link have addresses of other lengths; their `mac` stays empty. Six pairs, five
  // colons and the final zero fill the 18 characters.
  if (link.sll_halen == 6) {
    char mac[18];
    const unsigned char* byte = link.sll_addr;
    std::snprintf(mac, sizeof mac, "%02X:%02X:%02X:%02X:%02X:%02X", byte[0], byte[1], byte[2], byte[3],
                  byte[4], byte[5]);
    adapter.mac = mac;
  }
  adapter.gateway = GatewayOf(adapter.name);
  adapter.hasGateway6 = HasGateway6(adapter.name);
  return adapter;
}

std::pair<std::string, std::string> HostAndDomain() {
  // Zeroed, and passed one byte short, so that the text ends even if the name is cut off.
  // "pc.lab.local" is split at its first point into "pc" and "lab.local".
  char name[256] = "";
  gethostname(name, sizeof name - 1);
  const std::string full = name;
  const size_t point = full.find('.');
  return point == full.npos ? std::pair(full, std::string())
                            : std::pair(full.substr(0, point), full.substr(point + 1));
}

}  // namespace

Processor GetProcessor() {
  Processor processor;
  std::set<std::pair<std::string, std::string>> cores;
  std::string package;
  // The file has one block for each logical processor, so the vendor, name and speed of the last
  // block remain.
  ForEachSetting("/proc/cpuinfo", ':', [&](std::string_view name, std::string_view value) {
    if (name == "processor") ++processor.logicalProcessors;
    if (name == "vendor_id") processor.vendor = value;
    if (name == "model name") processor.name = value;
    if (name == "cpu MHz") processor.megahertz = Number<double>(value);
    if (name == "physical id") package = value;
    // Threads of one core repeat the same pair, and the set keeps it once. The package belongs to
    // the pair because each package numbers its cores anew; its line comes before "core id" in the
    // block.
    if (name == "core id") cores.emplace(package, value);
    if (name == "flags") processor.hasMmx = value.find(" mmx ") != value.npos;
  });
  processor.cores = static_cast<uint32_t>(cores.size());
  return processor;
}

MemoryStatus GetMemoryStatus() {
  MemoryStatus status;
  int64_t swapTotal = 0, swapFree = 0;
  ForEachSetting("/proc/meminfo", ':', [&](std::string_view name, std::string_view value) {
    // The file counts in units of 1024 bytes.
    const int64_t bytes = Number(value) * 1024;
    if (name == "MemTotal") status.totalPhysical = bytes;
    if (name == "MemAvailable") status.availablePhysical = bytes;
    if (name == "SwapTotal") swapTotal = bytes;
    if (name == "SwapFree") swapFree = bytes;
  });
  status.totalPageFile = status.totalPhysical + swapTotal;
  status.availablePageFile = status.availablePhysical + swapFree;

  rlimit limit{};
  // The address space open to a program: 128 TiB with 64-bit pointers, 3 GiB with 32-bit ones.
  // "Unlimited" is the largest value of `rlim_cur`, so it fails the comparison below and this
  // figure stands.
  const int64_t space = sizeof(void*) == 8 ? int64_t{1} << 47 : int64_t{3} << 30;
  const bool isLimited = getrlimit(RLIMIT_AS, &limit) == 0 && limit.rlim_cur < static_cast<uint64_t>(space);
  status.totalVirtual = isLimited ? static_cast<int64_t>(limit.rlim_cur) : space;
  // The first figure of statm is the whole address space in use, counted in pages. The difference
  // below is held at 0 or above.
  const int64_t used = Number(ReadText("/proc/self/statm")) * sysconf(_SC_PAGESIZE);
  status.availableVirtual = std::max<int64_t>(0, status.totalVirtual - used);
  return status;
}

OperatingSystem GetOperatingSystem() {
  OperatingSystem system;
  ForEachSetting("/etc/os-release", '=', [&](std::string_view name, std::string_view value) {
    // Names are compared whole, so PRETTY_NAME and VERSION_ID don't overwrite these.
    if (name == "NAME") system.name = value;
    if (name == "VERSION") system.edition = value;
  });
  utsname kernel{};
  if (uname(&kernel) != 0) return system;
  if (system.name.empty()) system.name = kernel.sysname;
  // Reading stops where the pattern no longer fits: "6.1.0-18-amd64" gives 6, 1 and 0. Parts that
  // aren't there stay 0.
  std::sscanf(kernel.release, "%d.%d.%d", &system.major, &system.minor, &system.build);
  return system;
}

std::vector<NetworkAdapter> GetNetworkAdapters() {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return {};
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(first, &freeifaddrs);

  std::vector<NetworkAdapter> adapters;
  // The list has an entry for each address, not for each adapter. This first pass makes the
  // adapters from their link entries, so the second can add addresses in whatever order they come.
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    const bool isLink = entry->ifa_addr && entry->ifa_addr->sa_family == AF_PACKET;
    if (isLink && !(entry->ifa_flags & IFF_LOOPBACK)) adapters.push_back(DescribeAdapter(*entry));
  }
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    const int family = entry->ifa_addr ? entry->ifa_addr->sa_family : 0;
    const auto adapter = std::ranges::find(adapters, entry->ifa_name, &NetworkAdapter::name);
    // Loopback was left out above, so its addresses find no adapter here.
    if (adapter == adapters.end()) continue;
    if (family == AF_INET6 && adapter->address6.empty()) {
      const in6_addr& address = reinterpret_cast<const sockaddr_in6*>(entry->ifa_addr)->sin6_addr;
      char text[INET6_ADDRSTRLEN] = "";
      // A link-local address leaves `address6` empty, so that a later entry can still fill it.
      if (!IN6_IS_ADDR_LINKLOCAL(&address))
        adapter->address6 = inet_ntop(AF_INET6, &address, text, sizeof text);
    }
    if (family != AF_INET || !adapter->address.empty()) continue;
    // Both come from the same entry, so the mask belongs to the address. Further addresses of the
    // adapter are passed over above.
    adapter->address = AddressText(entry->ifa_addr);
    adapter->subnet = AddressText(entry->ifa_netmask);
  }
  return adapters;
}

std::vector<VideoController> GetVideoControllers(std::string_view systemFolder) {
  constexpr std::string_view kDisplay = "0x03";
  const auto entries = [](const fs::path& folder) {
    std::error_code error;
    // The set sorts the paths, which makes the order of the controllers, and the choice of a
    // screen, independent of the order in the directory. A folder that can't be read gives an
    // empty set.
    std::set<fs::path> found;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
      found.insert(entry->path());
    return found;
  };
  const auto number = [](const fs::path& path) {
    const std::string text = ReadText(path);  // "0x8086"
    // Cuts off "0x" and the line's end. The minimum keeps substr() from throwing when the file was
    // missing and the text is shorter than two characters.
    return std::string(Trimmed(std::string_view(text).substr(std::min<size_t>(2, text.size()))));
  };
  std::vector<VideoController> controllers;
  for (const fs::path& device : entries(fs::path(systemFolder) / "bus/pci/devices")) {
    if (!ReadText(device / "class").starts_with(kDisplay)) continue;
    std::error_code error;
    VideoController& controller = controllers.emplace_back();
    // The link ends in the driver's name: ".../drivers/i915" gives "i915". Without a driver the
    // path, and so the name, is empty.
    controller.name = fs::read_symlink(device / "driver", error).filename().string();
    controller.id = number(device / "vendor") + ":" + number(device / "device");
    for (const fs::path& card : entries(device / "drm")) {
      for (const fs::path& connector : entries(card)) {
        // The first connected screen with a readable mode wins. Entries without a status, which
        // aren't connectors, drop out here as well.
        if (controller.width != 0 || Trimmed(ReadText(connector / "status")) != "connected") continue;
        const std::string modes = ReadText(connector / "modes");  // the best one first: "1920x1080"
        controller.width = Number<int32_t>(modes);
        // The number ends at the line's end, so only the first mode counts. Without an 'x', npos +
        // 1 wraps to 0 and substr() stays in range.
        controller.height = Number<int32_t>(std::string_view(modes).substr(modes.find('x') + 1));
      }
    }
  }
  return controllers;
}

std::string PowerProfile() { return std::string(Trimmed(ReadText("/sys/firmware/acpi/platform_profile"))); }

std::string ComputerName() { return HostAndDomain().first; }

std::string DnsDomain() {
  std::string domain = HostAndDomain().second;
  if (!domain.empty()) return domain;
  // The name of the machine often comes without its domain; then the resolver's settings know it.
  std::istringstream lines(ReadText("/etc/resolv.conf"));
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    std::string key;
    // The first "domain" line with a value decides; lines with other keys are skipped.
    if (words >> key && key == "domain" && words >> domain) return domain;
  }
  return {};
}

uint32_t OwnProcessId() { return static_cast<uint32_t>(getpid()); }
// The kernel's number, not the handle of pthreads. In the main thread it equals the process id.
uint32_t OwnThreadId() { return static_cast<uint32_t>(syscall(SYS_gettid)); }

std::vector<Process> GetProcesses() {
  std::vector<Process> processes;
  std::error_code error;
  for (fs::directory_iterator entry("/proc", error), end; !error && entry != end; entry.increment(error)) {
    const auto id = Number<uint32_t>(entry->path().filename().string());
    // Names that don't begin with a digit, such as "meminfo", come out as 0 and are no processes.
    if (id == 0) continue;
    // A process may end between the listing and this reading; it then stays in the list with an
    // empty name. The kernel cuts the names of programs to 15 characters.
    processes.push_back({id, std::string(Trimmed(ReadText(entry->path() / "comm")))});
  }
  std::ranges::sort(processes, {}, &Process::id);
  return processes;
}

std::optional<int64_t> ProcessCpuMilliseconds(uint32_t processId) {
  const std::string text = ReadText("/proc/" + std::to_string(processId) + "/stat");
  // The second field, the name in brackets, may itself hold blanks and brackets.
  const size_t nameEnd = text.rfind(')');
  // No bracket means no text: the process is gone or its file can't be read.
  if (nameEnd == text.npos) return std::nullopt;
  std::istringstream fields(text.substr(nameEnd + 1));
  std::string skipped;
  // What is left begins with field 3. Eleven fields are skipped, so that 14 and 15 follow: the
  // ticks in user and in kernel mode. With 250 and 50 of them, at 100 a second, the result is 3000
  // ms.
  for (int field = 3; field < 14; ++field) fields >> skipped;
  int64_t user = 0, system = 0;
  if (!(fields >> user >> system)) return std::nullopt;
  return TicksToMilliseconds(user + system);
}

int64_t MachineCpuMilliseconds() {
  std::istringstream fields(ReadText("/proc/stat"));
  std::string label;
  // The first line, "cpu", already sums up all processors; the lines for single ones aren't
  // needed.
  fields >> label;
  int64_t sum = 0, ticks = 0;
  // What guests used is counted a second time behind the first eight figures.
  for (int figure = 0; figure < 8 && fields >> ticks; ++figure) sum += ticks;
  return TicksToMilliseconds(sum);
}

ProcessUsage GetProcessUsage() {
  ProcessUsage usage;
  ForEachSetting("/proc/self/status", ':', [&](std::string_view name, std::string_view value) {
    if (name == "VmRSS") usage.workingSet = Number(value) * 1024;
    if (name == "VmData") usage.committed = Number(value) * 1024;
  });
  ForEachSetting("/proc/self/io", ':', [&](std::string_view name, std::string_view value) {
    if (name == "syscr") usage.readOperations = Number(value);
    if (name == "syscw") usage.writeOperations = Number(value);
    // These count what passed through read and write calls, whether or not a disk was involved.
    if (name == "rchar") usage.readBytes = Number(value);
    if (name == "wchar") usage.writtenBytes = Number(value);
  });
  rusage counts{};
  // Minor faults, served from memory, and major ones, which needed the disk, together.
  if (getrusage(RUSAGE_SELF, &counts) == 0) usage.pageFaults = counts.ru_minflt + counts.ru_majflt;
  usage.windows = static_cast<int64_t>(CountWindows());
  return usage;
}

std::optional<int64_t> DiskBusyMilliseconds() {
  int64_t sum = 0, disks = 0;
  std::error_code error, ignored;
  for (fs::directory_iterator entry("/sys/block", error), end; !error && entry != end;
       entry.increment(error)) {
    if (!fs::exists(entry->path() / "device", ignored)) continue;  // no disk of its own
    std::istringstream fields(ReadText(entry->path() / "stat"));
    int64_t value = 0;
    // Each turn overwrites `value`, so the tenth field remains: the milliseconds in which the disk
    // had requests under way. A shorter file fails the stream, and the disk is left out of the
    // average.
    for (int field = 0; field < 10; ++field) fields >> value;
    if (!fields) continue;
    sum += value;
    ++disks;
  }
  if (disks == 0) return std::nullopt;
  return sum / disks;
}

}  // namespace kestro::platform
