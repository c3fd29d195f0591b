/*
 * Turns routing codes into text where the header's one-line lookups do not suffice. Some names
 * pass through the translator, with the name itself as the key, so a changed name needs a changed
 * translation entry. Others come from local tables, because their wording differs from the
 * enumerators.
 */
#include "records/RoutingCodes.h"

#include "core/TranslatorU.h"

namespace kestro {
namespace {

std::string RoutingText(std::string_view key) { return TTranslator::Translate("RoteamentoUtilsU", key); }

}  // namespace

std::string KrellOrderTypeToDisplayString(TKrellOrderType type) {
  return RoutingText(KrellOrderTypeToString(type));
}

std::string OrderSourceTypeToString(TOrderSourceType source) {
  const std::string name = CodeToName(source);
  return source == TOrderSourceType::ostCorretora ? RoutingText(name) : name;
}

std::string KrellClosingTypeToDisplayString(TKrellClosingType type) {
  return RoutingText(CodeToName(type, "Unknown"));
}

std::string BrokerPermissionGroupToString(TBrokerPermissionGroup group) {
  // Everything from bpgUnknown upwards reads Unknown, so the lookup sees only the codes below it.
  return group < TBrokerPermissionGroup::bpgUnknown ? CodeToName(group) : "Unknown";
}

std::string RequestResultToString(TRequestResult result) {
  // Keeps the number of an unlisted code readable: 7 gives UnknownError:7.
  const std::string unknown = "UnknownError:" + std::to_string(static_cast<int>(result));
  return CodeToName(result, unknown.c_str());
}

std::string CustodyPositionTypeToString(TPositionType type) {
  constexpr TCodeName kNames[] = {{0, "Custody"}, {1, "Intraday"}, {2, "Consolidated"}, {3, "Undefined"}};
  return CodeToName(kNames, type, kLastCodeName);
}

std::string SwingQtdStatusToString(TSwingQtdStatus status) {
  constexpr TCodeName kNames[] = {
      {0, "Unknown"}, {1, "Oficial"}, {2, "NaoOficial"}, {3, "Error"}, {4, "AjustadoPeloCliente"}};
  return CodeToName(kNames, status, kLastCodeName);
}

// The table for swing quantities cannot serve here: its code 3 is Error and its code 4
// AjustadoPeloCliente, while here 3 is AjustadoPeloCliente and 4 AjustadoPeloServidor.
std::string PriceStatusToString(TPriceStatus status) {
  constexpr TCodeName kNames[] = {
      {0, "Unknown"},
      {1, "Oficial"},
      {2, "NaoOficial"},
      {3, "AjustadoPeloCliente"},
      {4, "AjustadoPeloServidor"},
      {5, "HistEndNaoOficial"},
      {6, "SubAccNaoOficial"},
      {7, "WaitingConvNaoOficial"},
      {8, "ConvertedNaoOficial"},
  };
  return CodeToName(kNames, status, kLastCodeName);
}

std::string BVOperationTypeToString(TBVOperationType type) {
  constexpr TCodeName kNames[] = {{0, "Deposit"}, {1, "Withdrawal"}};
  return CodeToName(kNames, type, "Unknown");
}

}  // namespace kestro
