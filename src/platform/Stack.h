#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/Thread.h"

// Call stacks, as return addresses with the innermost first, and what lies at an address.
namespace kestro::platform {

using CodeAddress = uintptr_t;

// Of the caller, without its `skip` innermost frames. Returns how many frames were written. Allocates nothing
// and may be called from a signal handler.
size_t CaptureStack(std::span<CodeAddress> frames, size_t skip = 0) noexcept;
// Called by a signal handler with its third argument: the stack that the signal interrupted.
size_t CaptureInterruptedStack(std::span<CodeAddress> frames, const void* signalContext) noexcept;

// Where the exception that the calling thread is handling was thrown. Empty outside of handlers. Exceptions
// that other libraries throw, the C++ library included, leave no trace.
struct ThrowRecord {
  int64_t unixMilliseconds = 0;
  std::vector<CodeAddress> frames;
};
ThrowRecord LastThrow();

// Of another thread that has a queue of ours: it is interrupted for a moment and records itself. Empty when
// the thread is gone or does not answer within a second.
std::vector<CodeAddress> StackOfThread(ThreadId thread);

struct CodeLocation {
  std::string module;      // file of the program or library; empty: no code lies there
  CodeAddress offset = 0;  // in that file, as addr2line takes it
  std::string function;    // without arguments; empty: not known
};
// Of the call that returns to the address, as stacks hold it, or of the code at the very address. The name of
// the function is read from the file of the module, unless it isn't wanted.
CodeLocation LocateCode(CodeAddress address, bool isReturnAddress = true, bool withFunction = true);
// Where this library itself lies, and whether the address lies there.
CodeAddress OwnBase() noexcept;
bool IsOwnCode(CodeAddress address) noexcept;

// Copies memory of this process; false when some of it cannot be read.
bool ReadMemory(CodeAddress from, std::span<uint8_t> to) noexcept;

struct LoadedModule {
  std::string path;
  CodeAddress base = 0;
  size_t size = 0;
  CodeAddress entry = 0;
};
std::vector<LoadedModule> GetLoadedModules();

}  // namespace kestro::platform
