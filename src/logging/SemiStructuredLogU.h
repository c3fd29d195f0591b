#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string>

#include "logging/FmtBlock.h"
#include "logging/LogTarget.h"

// The compact log for what happens often. A producer hands over a format text with its arguments; the
// writer's thread does the rest.
namespace kestro {

enum class TLogLevel : uint8_t { llTracing, llDebug, llPerf, llInfo, llWarning, llError };

// What an entry is about: support filters by these codes. Unused ones are 0.
using TLogTags = std::array<uint8_t, 3>;
inline constexpr TLogTags kAccountTag = {2};  // accounts, their positions and orders
inline constexpr TLogTags kDecoderTag = {6};  // what the servers for trading say

// Any thread, any time; while no writer runs the entry is dropped.
void LogStructured(TFmtBlock fbFmtBlock, TLogTags arTags = {},
                   TLogLevel llLevel = TLogLevel::llInfo) noexcept;

// Writes the entries of g_StructuredLog into three files a day. LogStructuredFmt_ holds each format text
// once, LogStructuredBlb_ the formatted arguments of each entry, and LogStructuredEnt_ one record of fixed
// size for each, which points into the other two.
class TSemiStructuredLogWriter final : public TLogThread {
 public:
  // The path is that of a folder, without a separator at its end.
  explicit TSemiStructuredLogWriter(const std::string& strBasePath,
                                    std::chrono::milliseconds pingInterval = std::chrono::seconds(5));
};

}  // namespace kestro
