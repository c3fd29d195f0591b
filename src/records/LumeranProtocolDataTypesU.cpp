#include "records/LumeranProtocolDataTypesU.h"

namespace kestro {

std::string DataSerieDataTypeToString(TDataSerieDataType type) {
  constexpr TCodeName kNames[] = {{0, "Trade"}, {1, "Daily"}, {2, "Quote"}};
  return CodeToName(kNames, type, "None");
}

}  // namespace kestro
