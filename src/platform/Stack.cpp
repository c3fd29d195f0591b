/*
 * Records call stacks and finds out which module and function an address belongs to. The captures
 * share one unwinder callback, AddFrame(), and differ in which inner frames they leave out. Throws
 * pass through a wrapper that keeps the stack of the latest one per thread, for LastThrow().
 * StackOfThread() sends a signal to another thread, whose handler fills global buffers; the states
 * of g_Request decide who may touch these. LocateCode() asks the dynamic linker for the module and
 * reads the function's name from the symbol tables of its file.
 */
#include "platform/Stack.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <link.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <ucontext.h>
#include <unistd.h>
#include <unwind.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <exception>
#include <fstream>
#include <memory>
#include <mutex>
#include <thread>
#include <typeinfo>

#include "platform/Clock.h"
#include "platform/Files.h"
#include "platform/Loop.h"

// Set by the linker: where this library lies, or the program that holds it.
extern "C" __attribute__((visibility("hidden"))) const char __ehdr_start[];
// The first address past the end of the module. Both symbols are hidden, so they bind to the
// module that holds this code and not to another one's.
extern "C" __attribute__((visibility("hidden"))) const char _end[];

namespace kestro::platform {
namespace {

// Longer stacks lose their outermost frames.
constexpr size_t kMostFrames = 64;

// What AddFrame() keeps between its calls, one for each frame.
struct Capture {
  std::span<CodeAddress> frames;
  size_t skip;
  CodeAddress from;  // leaves out what comes before this address; 0: nothing
  size_t count = 0;
};

_Unwind_Reason_Code AddFrame(_Unwind_Context* context, void* argument) {
  Capture& capture = *static_cast<Capture*>(argument);
  const CodeAddress address = _Unwind_GetIP(context);
  // Anything but _URC_NO_REASON ends the walk, so a full buffer stops it early.
  if (address == 0 || capture.count == capture.frames.size()) return _URC_END_OF_STACK;
  // Cleared before the next test, so that the frame at this very address is recorded too.
  if (address == capture.from) capture.from = 0;
  if (capture.from != 0) return _URC_NO_REASON;
  if (capture.skip > 0) {
    --capture.skip;
  } else {
    capture.frames[capture.count++] = address;
  }
  return _URC_NO_REASON;
}

}  // namespace

// Must keep a frame of its own: the walk begins in this function, and the `skip + 1` below drops
// it. Inlined, it would drop a frame of the caller instead.
__attribute__((noinline)) size_t CaptureStack(std::span<CodeAddress> frames, size_t skip) noexcept {
  Capture capture{.frames = frames, .skip = skip + 1, .from = 0};
  _Unwind_Backtrace(&AddFrame, &capture);
  return capture.count;
}

size_t CaptureInterruptedStack(std::span<CodeAddress> frames, const void* signalContext) noexcept {
  const auto& registers = static_cast<const ucontext_t*>(signalContext)->uc_mcontext.gregs;
#ifdef __x86_64__
  const auto address = static_cast<CodeAddress>(registers[REG_RIP]);
#else
  const auto address = static_cast<CodeAddress>(registers[REG_EIP]);
#endif
  if (frames.empty()) return 0;
  // The walk begins in the signal handler. Its frames come before the interrupted address and are
  // left out.
  Capture capture{.frames = frames, .skip = 0, .from = address};
  _Unwind_Backtrace(&AddFrame, &capture);
  if (capture.count > 0) return capture.count;
  frames[0] = address;  // a call to an address without code cannot be unwound
  return 1;
}

// The last throw

namespace {

// A fixed array, so that recording a throw allocates nothing, even when memory has run out.
struct ThrowTrace {
  int64_t unixMilliseconds;
  size_t count;
  std::array<CodeAddress, kMostFrames> frames;
};
constinit thread_local ThrowTrace t_LastThrow{};

}  // namespace

ThrowRecord LastThrow() {
  // The record outlives the handling of its exception, so it counts only while there is one. A
  // throw within the handler replaces it.
  if (!std::current_exception()) return {};
  const ThrowTrace& trace = t_LastThrow;
  return {trace.unixMilliseconds, {trace.frames.begin(), trace.frames.begin() + trace.count}};
}

// Everything that links this file is linked with --wrap=__cxa_throw, which sends its throws through here.
extern "C" {
[[noreturn]] void __real___cxa_throw(void* exception, std::type_info* type, void (*destructor)(void*));
[[noreturn]] void __wrap___cxa_throw(void* exception, std::type_info* type, void (*destructor)(void*));

void __wrap___cxa_throw(void* exception, std::type_info* type, void (*destructor)(void*)) {
  t_LastThrow.unixMilliseconds = UnixMilliseconds();
  // The 1 leaves out this wrapper, so the first frame is the one that throws. A bare `throw;` goes
  // through __cxa_rethrow and keeps the earlier record.
  t_LastThrow.count = CaptureStack(t_LastThrow.frames, 1);
  __real___cxa_throw(exception, type, destructor);
}
}

// The stack of another thread

namespace {

// Asked and Answered are set by one side for the other. Both the handler and a requester that
// gives up must take Asked by compare-exchange, so just one of them gets it, and no handler starts
// to write once the request is withdrawn.
enum class Request { None, Asked, Recording, Answered };
constinit std::atomic<Request> g_Request = Request::None;
constinit std::array<CodeAddress, kMostFrames> g_Frames{};
constinit size_t g_FrameCount = 0;
// What was installed before; signals that are not ours are passed on to it.
struct sigaction g_HostAction;

void RecordThisThread(int signal, siginfo_t* info, void* context) {
  // The interrupted code may be about to read errno.
  const int error = errno;
  Request asked = Request::Asked;
  // SI_TKILL marks a signal sent to one thread, as StackOfThread() does. Without an open request
  // it is the host's as well.
  if (info->si_code == SI_TKILL && g_Request.compare_exchange_strong(asked, Request::Recording)) {
    g_FrameCount = CaptureInterruptedStack(g_Frames, context);
    // Stored last: whoever sees Answered also sees the frames and their count.
    g_Request = Request::Answered;
  } else if (g_HostAction.sa_flags & SA_SIGINFO) {
    g_HostAction.sa_sigaction(signal, info, context);
  } else if (g_HostAction.sa_handler != SIG_DFL && g_HostAction.sa_handler != SIG_IGN) {
    g_HostAction.sa_handler(signal);
  }
  errno = error;
}

bool WaitForAnswer() {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  while (g_Request != Request::Answered) {
    Request asked = Request::Asked;
    // Gives up only while the request is still Asked. Once the handler is recording, this waits on
    // past the second, since the buffers are in use.
    if (std::chrono::steady_clock::now() >= end && g_Request.compare_exchange_strong(asked, Request::None)) {
      return false;
    }
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  }
  return true;
}

}  // namespace

int StackSignal() {
  // Chosen once and kept, because Thread::Impl::Run() unblocks this same signal on its thread.
  // Searches downwards for a real-time signal with the default action; 0 when there is none.
  static const int signal = [] {
    for (int candidate = SIGRTMAX; candidate >= SIGRTMIN; --candidate) {
      struct sigaction action {};
      if (sigaction(candidate, nullptr, &action) == 0 && action.sa_handler == SIG_DFL) return candidate;
    }
    return 0;
  }();
  return signal;
}

std::vector<CodeAddress> StackOfThread(ThreadId thread) {
  static constinit std::mutex oneAtATime;
  // There is one request state, one buffer and one saved action for all callers.
  std::lock_guard lock(oneAtATime);
  const int nativeId = NativeThreadId(thread);
  const int signal = StackSignal();
  if (nativeId == 0 || signal == 0) return {};

  // The handler is there only while it is needed. The host may have one of its own by now.
  struct sigaction action {};
  action.sa_sigaction = &RecordThisThread;
  // Restarts the system calls it interrupts, where the kernel can, and runs on the alternate stack
  // if the thread has one.
  action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
  // The old action is saved before ours is installed, since the handler may need it at once.
  if (sigaction(signal, nullptr, &g_HostAction) != 0 || sigaction(signal, &action, nullptr) != 0) return {};
  // Before the signal is sent, or the handler would find no request and pass it on.
  g_Request = Request::Asked;
  const bool answered = syscall(SYS_tgkill, getpid(), nativeId, signal) == 0 && WaitForAnswer();
  if (!answered) {
    // Ignoring a signal discards those pending. Otherwise a late one would meet the host's action,
    // and the default one for real-time signals ends the process.
    struct sigaction ignore {};  // takes back a signal that is still on its way
    ignore.sa_handler = SIG_IGN;
    sigaction(signal, &ignore, nullptr);
  }
  sigaction(signal, &g_HostAction, nullptr);
  g_Request = Request::None;
  return answered ? std::vector(g_Frames.begin(), g_Frames.begin() + g_FrameCount)
                  : std::vector<CodeAddress>();
}

// Locations

namespace {

// The name of a mangled function without its result, arguments and unnamed namespaces.
std::string FunctionName(const char* mangled) {
  const std::unique_ptr<char, decltype(&std::free)> demangled(
      abi::__cxa_demangle(mangled, nullptr, nullptr, nullptr), &std::free);
  // Names that are not mangled, such as those of C functions, are returned as they are.
  if (!demangled) return mangled;
  std::string name = demangled.get();
  constexpr std::string_view kUnnamed = "(anonymous namespace)::";
  // Has to come first: the parenthesis in it would end the scan below.
  for (size_t at; (at = name.find(kUnnamed)) != name.npos;) name.erase(at, kUnnamed.size());

  // The name runs from the last space outside of template arguments to the first parenthesis
  // outside of them: "void a::B<c d>::E(int)" gives "a::B<c d>::E".
  size_t begin = 0, end = 0, depth = 0;
  for (; end < name.size() && (depth > 0 || name[end] != '('); ++end) {
    if (name[end] == '<') ++depth;
    if (name[end] == '>' && depth > 0) --depth;
    if (name[end] == ' ' && depth == 0) begin = end + 1;
    // Steps over these parentheses, which belong to the name: "X::operator()(int)" gives
    // "X::operator()".
    if (name.compare(end, 10, "operator()") == 0) end += 9;
  }
  return name.substr(begin, end - begin);
}

// Reads a part of an ELF file; empty when the file ends before.
template <class T>
std::vector<T> ReadPart(std::ifstream& file, uint64_t position, size_t count) {
  std::vector<T> part(count);
  file.seekg(static_cast<std::streamoff>(position));
  file.read(reinterpret_cast<char*>(part.data()), static_cast<std::streamsize>(count * sizeof(T)));
  return file ? std::move(part) : std::vector<T>();
}

// Of the function there. Only the symbol tables are read, which takes a fraction of a millisecond; the debug
// information of this library has fifty megabytes.
std::string MangledName(const std::string& path, CodeAddress offset) {
  std::ifstream file(path, std::ios::binary);
  const auto headers = ReadPart<ElfW(Ehdr)>(file, 0, 1);
  if (headers.empty()) return {};
  const auto sections = ReadPart<ElfW(Shdr)>(file, headers[0].e_shoff, headers[0].e_shnum);
  for (const ElfW(Shdr) & section : sections) {
    // A stripped file has lost the first kind of table but keeps the second, with the exported
    // functions.
    if (section.sh_type != SHT_SYMTAB && section.sh_type != SHT_DYNSYM) continue;
    for (const ElfW(Sym) & symbol :
         ReadPart<ElfW(Sym)>(file, section.sh_offset, section.sh_size / sizeof(ElfW(Sym)))) {
      // The offset is an address as the file counts them, like st_value. A symbol at 0x1000 of
      // size 0x20 covers 0x1000 to 0x101F; comparing first keeps the unsigned subtraction from
      // wrapping.
      const bool isHere = (symbol.st_info & 0xF) == STT_FUNC && symbol.st_shndx != SHN_UNDEF &&
                          offset >= symbol.st_value && offset - symbol.st_value < symbol.st_size;
      // sh_link is the index of the section with the names of this table.
      if (!isHere || section.sh_link >= sections.size()) continue;
      std::string name;
      file.seekg(static_cast<std::streamoff>(sections[section.sh_link].sh_offset + symbol.st_name));
      std::getline(file, name, '\0');
      return name;
    }
  }
  return {};
}

int AddModule(dl_phdr_info* info, size_t, void* result) {
  LoadedModule module{.path = info->dlpi_name ? info->dlpi_name : "", .base = 0};
  CodeAddress low = UINTPTR_MAX, high = 0;
  for (const ElfW(Phdr) & segment : std::span(info->dlpi_phdr, info->dlpi_phnum)) {
    if (segment.p_type != PT_LOAD) continue;
    low = std::min<CodeAddress>(low, segment.p_vaddr);
    high = std::max<CodeAddress>(high, segment.p_vaddr + segment.p_memsz);
  }
  // Without a loadable segment, low keeps its starting value and the module is left out. Returning
  // 0 goes on to the next one.
  if (low >= high) return 0;
  // dlpi_addr is what was added to the addresses in the file, not where the module begins: a
  // program linked at 0x400000 and not moved has 0 there.
  module.base = info->dlpi_addr + low;
  module.size = high - low;
  module.entry = info->dlpi_addr + reinterpret_cast<const ElfW(Ehdr)*>(module.base)->e_entry;
  static_cast<std::vector<LoadedModule>*>(result)->push_back(std::move(module));
  return 0;
}

}  // namespace

CodeLocation LocateCode(CodeAddress address, bool isReturnAddress, bool withFunction) {
  CodeLocation location;
  Dl_info info{};
  link_map* module = nullptr;
  if (address == 0 || dladdr1(reinterpret_cast<void*>(address), &info, reinterpret_cast<void**>(&module),
                              RTLD_DL_LINKMAP) == 0) {
    return location;
  }
  // The dynamic linker lists the program itself with an empty name.
  const bool isProgram = !module->l_name || !*module->l_name;
  location.module = isProgram ? HostExecutable() : module->l_name;
  // A return address lies behind its call and may belong to the next line or even the next
  // function; one byte less is inside the call.
  location.offset = address - isReturnAddress - module->l_addr;
  if (withFunction) location.function = FunctionName(MangledName(location.module, location.offset).c_str());
  return location;
}

CodeAddress OwnBase() noexcept { return reinterpret_cast<CodeAddress>(__ehdr_start); }

bool IsOwnCode(CodeAddress address) noexcept {
  return address >= OwnBase() && address < reinterpret_cast<CodeAddress>(_end);
}

bool ReadMemory(CodeAddress from, std::span<uint8_t> to) noexcept {
  const iovec local{.iov_base = to.data(), .iov_len = to.size()};
  const iovec remote{.iov_base = reinterpret_cast<void*>(from), .iov_len = to.size()};
  // The kernel does the copying, so an unreadable address gives an error or a short count instead
  // of a fault. After false, a part may have been written.
  return process_vm_readv(getpid(), &local, 1, &remote, 1, 0) == static_cast<ssize_t>(to.size());
}

std::vector<LoadedModule> GetLoadedModules() {
  std::vector<LoadedModule> modules;
  dl_iterate_phdr(&AddModule, &modules);
  // The program itself comes first, without a name.
  if (!modules.empty()) modules[0].path = HostExecutable();
  return modules;
}

}  // namespace kestro::platform
