#pragma once

#include <array>
#include <cstdint>

#include "core/GlobalTimeUtilsU.h"
#include "logging/FmtBlock.h"

// The compact log for what happens often: producers hand over a format text with its arguments, the writer's
// thread does the rest.
namespace kestro {

enum class TLogLevel : uint8_t { llTracing, llDebug, llPerf, llInfo, llWarning, llError };

// What an entry is about, in codes of the callers' choice; unused ones are 0.
using TLogTags = std::array<uint8_t, 3>;

// Any thread, any time; while no writer runs the entry is dropped.
void LogStructured(TFmtBlock fbFmtBlock, TLogTags arTags = {},
                   TLogLevel llLevel = TLogLevel::llInfo) noexcept;

}  // namespace kestro
