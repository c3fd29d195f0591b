#include "core/ComponentStatisticWriterU.h"

#include <atomic>

namespace kestro {
namespace {
constinit std::atomic<TComponentStatisticWriter> g_StatisticWriter = nullptr;
}  // namespace

std::string_view StatisticTypeName(TStatisticType type) {
  switch (type) {
#define KESTRO_STATISTIC(number, name) \
  case TStatisticType::st##name:       \
    return #name;
#include "core/StatisticTypes.inc"
  }
  return {};
}

void SetComponentStatisticWriter(TComponentStatisticWriter writer) { g_StatisticWriter = writer; }

void ComponentSendStatistic(TStatisticType type, std::string_view message, std::string_view value,
                            std::string_view value2) {
  if (const auto writer = g_StatisticWriter.load()) writer(type, message, value, value2);
}

}  // namespace kestro
