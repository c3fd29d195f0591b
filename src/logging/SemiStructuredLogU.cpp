#include "logging/SemiStructuredLogU.h"

namespace kestro {

void LogStructured(TFmtBlock, TLogTags, TLogLevel) noexcept {}

}  // namespace kestro
