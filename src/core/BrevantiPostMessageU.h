#pragma once

#include <cstdint>
#include <string_view>

#include "platform/Thread.h"

// Posts that try again for a while, and the file that names what was lost all the same.
namespace kestro {

// A window or a thread; the numbers of the two never meet.
using TReceiverId = uint32_t;
inline bool IsWindowId(TReceiverId receiver) { return receiver > 0xFFFF; }

// Posts. While the queue is full, sleeps 1, 2, 3 ... ms and tries again, up to `retries` times. What is lost
// then stays with the caller and leaves a line in PostMessageError.log.
platform::PostResult BrevantiPostMessage(platform::WindowId window, platform::Message&& message,
                                         int retries = 0);
platform::PostResult BrevantiPostThreadMessage(platform::ThreadId thread, platform::Message&& message,
                                               int retries = 0);

// One post without retries and without a line.
platform::PostResult PostTo(TReceiverId receiver, platform::Message&& message);
void LogLostPost(TReceiverId receiver, uint32_t message, platform::PostResult reason);

// Appends a line to PostMessageError.log beside the host's executable or, where that folder may not be
// written, in the library's own.
void WritePostMessageErrorLog(std::string_view text) noexcept;

}  // namespace kestro
