#pragma once

#include <array>
#include <string>

#include "platform/Stack.h"

// Call stacks as logs and reports show them.
namespace kestro {

using platform::CodeAddress;

// "[00007F0012345678] kestro::TAsset::Update (libKestroDLL.so+0x1A2B)", or less when less is known. The
// number behind the file is what addr2line takes. Takes the address for one that a call returns to, as stacks
// hold them, unless told otherwise.
std::string LocationText(CodeAddress address, bool isReturnAddress = true, bool withFunction = true);
// The same without the address; empty when nothing is known.
std::string PlaceText(CodeAddress address, bool isReturnAddress = true, bool withFunction = true);

using TStackArr = std::array<CodeAddress, 24>;  // innermost first, filled up with 0
TStackArr CaptureStackArray(size_t skip = 0);   // of the caller, without its `skip` innermost frames
std::string StackArrayToText(const TStackArr& stack);

// Writes what a thread is doing to the general log, and returns its innermost places in our own code.
std::string LogStackFrame(platform::ThreadId thread);

}  // namespace kestro
