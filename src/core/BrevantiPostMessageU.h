#pragma once

#include <cstdint>
#include <string_view>

#include "platform/Thread.h"

// Plain posts, and the file that names those which a full queue refused.
namespace kestro {

// A window or a thread; the numbers of the two never meet.
using TReceiverId = uint32_t;
inline bool IsWindowId(TReceiverId receiver) { return receiver > 0xFFFF; }

// One post, without a line when it fails.
platform::PostResult PostTo(TReceiverId receiver, platform::Message&& message);
void LogLostPost(TReceiverId receiver, uint32_t message, platform::PostResult reason);

// Appends a line to PostMessageError.log in the data folder.
void WritePostMessageErrorLog(std::string_view text) noexcept;

}  // namespace kestro
