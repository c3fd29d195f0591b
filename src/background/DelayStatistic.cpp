#include "background/DelayStatistic.h"

#include "core/Format.h"
#include "logging/StatisticWriterU.h"

namespace kestro {

void SendDelayStatistic(std::string_view strWork, int64_t elapsed, std::chrono::seconds longest) {
  constexpr struct {
    int nSeconds;
    std::string_view strName;
  } kClasses[] = {{60, "1min"}, {30, "30sec"}, {10, "10sec"}, {5, "5sec"}, {1, "1sec"}};
  const double seconds = static_cast<double>(elapsed) / 1e9;
  for (const auto& [from, name] : kClasses) {
    if (from > longest.count() || seconds < from) continue;
    const FormatArgument arguments[] = {seconds};
    return SendStatistic(TStatisticType::stDelayFiles, strWork,
                         FormatArguments("%.2n", arguments, FixedFormatSettings()), name);
  }
}

}  // namespace kestro
