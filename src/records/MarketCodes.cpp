#include "records/MarketCodes.h"

#include <fmt/ranges.h>

#include "core/TranslatorU.h"

namespace kestro {

std::string TradeTypeToString(TTradeType type) {
  const std::string key = CodeToName(type, "");
  return key.empty() ? "-" : TTranslator::Translate("TDataFormat", key);
}

std::string ChecksumRequestKindToString(TChecksumRequestKind kind) {
  constexpr TCodeName kNames[] = {{0, "None    "}, {1, "History "}, {2, "Checksum"}};
  return CodeToName(kNames, kind, "");
}

std::string ByteListToString(std::span<const uint8_t> bytes) {
  return fmt::format("{}", fmt::join(bytes, ","));
}

}  // namespace kestro
