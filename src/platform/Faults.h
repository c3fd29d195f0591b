#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/Stack.h"

// Faults that end the program unless somebody handles them: bad memory accesses, illegal instructions,
// traps, aborts.
namespace kestro::platform {

enum class FaultKind : uint8_t {
  ReadingMemory,
  WritingMemory,
  ExecutingMemory,
  StackOverflow,
  PageError,
  Misalignment,
  IllegalInstruction,
  IntegerDivideByZero,
  IntegerOverflow,
  FloatDivideByZero,
  FloatOverflow,
  FloatUnderflow,
  FloatInexactResult,
  FloatInvalidOperation,
  Breakpoint,
  SingleStep,
  Other,
};

struct Fault {
  struct Register {
    std::string_view name;
    uint64_t value;
  };
  FaultKind kind;
  int thread;                          // the system's number
  std::span<const CodeAddress> stack;  // begins with the faulting instruction
  std::span<const Register> registers;
};

// Told on the faulting thread, inside a signal handler: it may neither allocate nor lock nor log. A fault in
// it is survived.
using FaultObserver = void (*)(const Fault& fault);

// The host's own handlers run afterwards, as if nothing had been there. Since managed hosts raise faults in
// their everyday work, those that a host handles are told only when this library's code was running, and not
// while another thread's fault is being told: no handler of a host waits for that.
void WatchFaults(FaultObserver observer);
void StopWatchingFaults();

// For observers: appends to a file, which is made when missing. What fails is lost.
void AppendFromSignalHandler(const char* path, std::string_view text) noexcept;

}  // namespace kestro::platform
