#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Thread.h"

namespace kestro {

inline constexpr int64_t kSlowWindowMessage = 1'000'000;  // ns

// Handles one message as the procedures of all windows and threads do: what the handler throws is reported,
// and a message that takes as long as `slow` gets a performance line. Both lines begin with `where`, such as
// "TLoginManager.ProcessMessage : Message=", and name the message. The report has "Message=" in any case.
template <class Handler>
void HandleMessage(TSender sender, std::string_view where, const platform::Message& message,
                   Handler&& handler, int64_t slow = kSlowWindowMessage,
                   PerformanceLogType area = PerformanceLogType::pltKestro) {
  const int64_t start = HighResNowNs();
  const auto name = [&] { return GetWindowMessageName(static_cast<int32_t>(message.id)); };
  platform::Guard(handler, [&] {
    constexpr std::string_view label = "Message=";
    TExceptionObject::SilentException(sender, std::string(where)
                                                  .append(where.ends_with(label) ? "" : label)
                                                  .append(name())
                                                  .append(" ERROR=")
                                                  .append(CurrentExceptionText()));
  });
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed >= slow) LogPerformance(std::string(where).append(name()), elapsed, area);
}

}  // namespace kestro
