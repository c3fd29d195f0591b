#pragma once

#include <cstdint>
#include <string_view>

namespace kestro {

// The kinds of usage statistic: stAcademy = 0 and so on.
enum class TStatisticType : uint16_t {
#define KESTRO_STATISTIC(number, name) st##name = number,
#include "core/StatisticTypes.inc"
};

// "Academy" for stAcademy; empty for a number that is none.
std::string_view StatisticTypeName(TStatisticType type);

// Through this slot the low-level code hands over usage statistics without knowing their writer. While it is
// empty they are dropped.
using TComponentStatisticWriter = void (*)(TStatisticType type, std::string_view message,
                                           std::string_view value, std::string_view value2);
void SetComponentStatisticWriter(TComponentStatisticWriter writer);
void ComponentSendStatistic(TStatisticType type, std::string_view message, std::string_view value = {},
                            std::string_view value2 = {});

}  // namespace kestro
