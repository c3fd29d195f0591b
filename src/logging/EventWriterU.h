#pragma once

#include <string_view>

#include "platform/Thread.h"

namespace kestro {

// Hands a line, a tag and its text, to the log writer that runs on this thread. Any thread may call it at any
// time: when the writer is gone (or the id is 0) the line is dropped. Never blocks on the disk, never throws.
void PostLogLine(platform::ThreadId writer, std::string_view tag, std::string_view text) noexcept;

}  // namespace kestro
