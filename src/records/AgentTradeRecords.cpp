/*
 * Joins agent and exchange; without an exchange, 85 becomes "85_".
 */
#include "records/AgentTradeRecords.h"

namespace kestro {

std::string TPlayerSerieIdentifier::ToString() const {
  return std::to_string(nAgent) + "_" + ExchangeToStr(nBolsa);
}

}  // namespace kestro
