/*
 * Holds an operator's ID, fixed at construction, and the account list last received for it.
 */
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "logging/LogU.h"
#include "records/BrokerRecords.h"

namespace kestro {

// Somebody at a broker's desk who may send orders for a list of accounts.
class TRoteamentoOperator final {
 public:
  explicit TRoteamentoOperator(std::string strOperatorID) : m_strOperatorID(std::move(strOperatorID)) {
    constexpr int64_t kSlow = 1'000'000'000;  // ns
    // The members are initialized before this body runs, so the lambda reads the member; the
    // parameter has been moved from.
    CallTimed("TRoteamentoOperator.Create : ", kSlow, PerformanceLogType::pltKestro,
              [this] { LogRoteamento("TRoteamentoOperator.Create : OperatorID=" + m_strOperatorID); });
  }

  const std::string& OperatorID() const { return m_strOperatorID; }
  const std::vector<std::string>& AccountItems() const { return m_lstAccount; }
  // Replaces the whole list: an account missing from the record is gone.
  void Update(const OperatorRec& OperRec) { m_lstAccount = OperRec.lstAccounts; }

 private:
  std::string m_strOperatorID;
  std::vector<std::string> m_lstAccount;
};

}  // namespace kestro
