#include "platform/Faults.h"

#include <fcntl.h>
#include <setjmp.h>
#include <signal.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <iterator>

#include "platform/Loop.h"

namespace kestro::platform {
namespace {

constexpr size_t kMostFaults = 100;  // that are told in the life of the process
constexpr int kMostNaps = 10'000;    // about a second

struct WatchedSignal {
  int number;
  std::atomic<bool> isWatched{false};
  struct sigaction host = {};
};
constinit WatchedSignal g_Signals[] = {{SIGSEGV}, {SIGBUS}, {SIGILL}, {SIGFPE}, {SIGTRAP}, {SIGABRT}};

constinit std::atomic<FaultObserver> g_Observer = nullptr;
constinit std::atomic<size_t> g_Told = 0;

// One thread at a time describes its fault, in this memory: the stack may be at its end.
constinit std::atomic<int> g_Describing = 0;
sigjmp_buf g_Escape;
constinit std::array<CodeAddress, 64> g_Stack{};

struct NamedRegister {
  std::string_view name;
  int index;
};
#ifdef __x86_64__
constexpr NamedRegister kRegisters[] = {
    {"Rax", REG_RAX}, {"Rcx", REG_RCX}, {"Rdx", REG_RDX},   {"Rbx", REG_RBX}, {"Rsp", REG_RSP},
    {"Rbp", REG_RBP}, {"Rsi", REG_RSI}, {"Rdi", REG_RDI},   {"R8", REG_R8},   {"R9", REG_R9},
    {"R10", REG_R10}, {"R11", REG_R11}, {"R12", REG_R12},   {"R13", REG_R13}, {"R14", REG_R14},
    {"R15", REG_R15}, {"Rip", REG_RIP}, {"EFlags", REG_EFL}};
constexpr int kStackPointer = REG_RSP;
using RegisterValue = uint64_t;
#else
constexpr NamedRegister kRegisters[] = {
    {"Eax", REG_EAX}, {"Ecx", REG_ECX}, {"Edx", REG_EDX}, {"Ebx", REG_EBX}, {"Esp", REG_ESP},
    {"Ebp", REG_EBP}, {"Esi", REG_ESI}, {"Edi", REG_EDI}, {"Eip", REG_EIP}, {"EFlags", REG_EFL}};
constexpr int kStackPointer = REG_ESP;
using RegisterValue = uint32_t;
#endif

bool HasHandler(const struct sigaction& action) {
  return action.sa_flags & SA_SIGINFO || (action.sa_handler != SIG_DFL && action.sa_handler != SIG_IGN);
}

FaultKind MemoryFault(const siginfo_t& info, const greg_t* registers) {
  // An access right beside the stack pointer that fails went past the end of the stack.
  constexpr CodeAddress kNear = 64 << 10;
  const auto address = reinterpret_cast<CodeAddress>(info.si_addr);
  const auto stack = static_cast<RegisterValue>(registers[kStackPointer]);
  if (address + kNear > stack && address < stack + kNear) return FaultKind::StackOverflow;
  // The processor's own code for a page fault.
  constexpr greg_t kWrite = 2, kFetch = 16;
  if (registers[REG_ERR] & kFetch) return FaultKind::ExecutingMemory;
  return registers[REG_ERR] & kWrite ? FaultKind::WritingMemory : FaultKind::ReadingMemory;
}

FaultKind ArithmeticFault(int code) {
  switch (code) {
    case FPE_INTDIV:
      return FaultKind::IntegerDivideByZero;
    case FPE_INTOVF:
      return FaultKind::IntegerOverflow;
    case FPE_FLTDIV:
      return FaultKind::FloatDivideByZero;
    case FPE_FLTOVF:
      return FaultKind::FloatOverflow;
    case FPE_FLTUND:
      return FaultKind::FloatUnderflow;
    case FPE_FLTRES:
      return FaultKind::FloatInexactResult;
    default:
      return FaultKind::FloatInvalidOperation;
  }
}

FaultKind KindOf(const siginfo_t& info, const greg_t* registers) {
  switch (info.si_signo) {
    case SIGSEGV:
      return MemoryFault(info, registers);
    case SIGBUS:
      return info.si_code == BUS_ADRALN ? FaultKind::Misalignment : FaultKind::PageError;
    case SIGILL:
      return FaultKind::IllegalInstruction;
    case SIGFPE:
      return ArithmeticFault(info.si_code);
    case SIGTRAP:
      return info.si_code == TRAP_TRACE ? FaultKind::SingleStep : FaultKind::Breakpoint;
    default:
      return FaultKind::Other;
  }
}

void Tell(FaultObserver observer, bool hostHandlesIt, const siginfo_t& info, const void* context) {
  const greg_t* registers = static_cast<const ucontext_t*>(context)->uc_mcontext.gregs;
  // A broken stack can make its own description fault; what was found until then has to do.
  g_Stack = {};
  if (sigsetjmp(g_Escape, 0) == 0) CaptureInterruptedStack(g_Stack, context);
  // The first address is 0 after a call of a null pointer.
  const std::span stack(g_Stack.begin(), std::find(g_Stack.begin() + 1, g_Stack.end(), 0));
  if (hostHandlesIt && std::ranges::none_of(stack, IsOwnCode)) return;
  if (++g_Told > kMostFaults) return;

  std::array<Fault::Register, std::size(kRegisters)> values;
  std::ranges::transform(kRegisters, values.begin(), [&](const NamedRegister& entry) {
    return Fault::Register{entry.name, static_cast<RegisterValue>(registers[entry.index])};
  });
  const Fault fault{
      .kind = KindOf(info, registers), .thread = g_Describing, .stack = stack, .registers = values};
  if (sigsetjmp(g_Escape, 0) == 0) observer(fault);
}

void CallHost(WatchedSignal& watched, siginfo_t* info, void* context) {
  const int signal = watched.number;
  const struct sigaction host = watched.host;
  if (!HasHandler(host)) {
    // Back in the program, the fault occurs again and takes its usual end. A trap does not, nor what was only
    // sent.
    sigaction(signal, &host, nullptr);
    if (info->si_code <= 0 || signal == SIGTRAP) raise(signal);
    return;
  }
  if (host.sa_flags & SA_RESETHAND) {  // it is good for one call, and counts on the usual end after that
    struct sigaction usual = {};
    sigaction(signal, &usual, nullptr);
    watched.isWatched = false;
  }
  sigset_t blocked = host.sa_mask;
  if (!(host.sa_flags & SA_NODEFER)) sigaddset(&blocked, signal);
  pthread_sigmask(SIG_BLOCK, &blocked, nullptr);  // ends with our own handler
  if (host.sa_flags & SA_SIGINFO) {
    host.sa_sigaction(signal, info, context);
  } else {
    host.sa_handler(signal);
  }
}

void HandleFault(int signal, siginfo_t* info, void* context) {
  const int error = errno;
  const auto thread = static_cast<int>(syscall(SYS_gettid));
  if (g_Describing == thread) siglongjmp(g_Escape, 1);

  auto& watched = *std::ranges::find(g_Signals, signal, &WatchedSignal::number);
  if (const FaultObserver observer = g_Observer) {
    // A host with a handler may stop all its threads by faults, and wait for them.
    const bool hostHandlesIt = HasHandler(watched.host);
    int nobody = 0;
    for (int nap = 0;
         !g_Describing.compare_exchange_strong(nobody, thread) && !hostHandlesIt && nap < kMostNaps; ++nap) {
      nobody = 0;
      usleep(20);
    }
    if (g_Describing == thread) {
      Tell(observer, hostHandlesIt, *info, context);
      g_Describing = 0;
    }
  }
  errno = error;
  CallHost(watched, info, context);
}

}  // namespace

void WatchFaults(FaultObserver observer) {
  g_Observer = observer;
  struct sigaction action = {};
  action.sa_sigaction = &HandleFault;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
  for (WatchedSignal& signal : g_Signals) {
    if (signal.isWatched || sigaction(signal.number, nullptr, &signal.host) != 0) continue;
    signal.isWatched = sigaction(signal.number, &action, nullptr) == 0;
  }
}

void StopWatchingFaults() {
  g_Observer = nullptr;
  for (WatchedSignal& signal : g_Signals) {
    struct sigaction current = {};
    if (!signal.isWatched || sigaction(signal.number, nullptr, &current) != 0) continue;
    // A handler that came after ours may call ours for ever; then it stays and only calls the host's.
    if (current.sa_sigaction != &HandleFault) continue;
    sigaction(signal.number, &signal.host, nullptr);
    signal.isWatched = false;
  }
}

void AppendFromSignalHandler(const char* path, std::string_view text) noexcept {
  const int file = open(path, O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
  if (file < 0) return;
  while (!text.empty()) {
    const ssize_t written = write(file, text.data(), text.size());
    if (written <= 0) break;
    text.remove_prefix(static_cast<size_t>(written));
  }
  close(file);
}

AlternateStack::AlternateStack() : m_Memory(new char[kSize]) {
  stack_t stack = {};
  stack.ss_sp = m_Memory.get();
  stack.ss_size = kSize;
  sigaltstack(&stack, &m_Before);
}

AlternateStack::~AlternateStack() { sigaltstack(&m_Before, nullptr); }

}  // namespace kestro::platform
