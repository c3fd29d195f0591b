/*
 * Answers an order's questions about its account with fixed values, apart from the clock, which
 * gives the current time, and the brokerage tables, which a test can fill.
 */
#pragma once

#include <string>

#include "core/KestroDateUtils.h"
#include "routing/orders/IOrderAccount.h"

namespace kestro::test {

// An account without a broker, for orders.
class TOrderAccount final : public IOrderAccount {
 public:
  TBrokerID CorretoraID() const override { return TBrokerID{12}; }
  int32_t AgentID() const override { return 3; }
  const std::string& AccountID() const override { return m_strAccountID; }
  const std::string& NomeTitular() const override { return m_strTitular; }
  std::string GetSubTitular(std::string_view strSubAccountID) const override {
    return "Holder of " + std::string(strSubAccountID);
  }
  TUserType UserType() const override { return TUserType::utOwner; }
  uint8_t CurrencyID() const override { return 1; }
  uint8_t FeedID() const override { return 0; }
  bool BrokerIsTest() const override { return false; }
  bool CanEditStopPrice(uint8_t) const override { return true; }
  uint8_t GetProtocolVersion() const override { return 3; }
  const TBrokerageTables& Brokerage() const override { return m_Tables; }
  TDateTime Clock() const override { return Now(); }

  // Public so that a test can add entries; Brokerage() returns a reference to this object, so
  // entries added after that call are seen through it too.
  TBrokerageTables m_Tables;

 private:
  // Members, since the getters return references to them.
  const std::string m_strAccountID = "4711", m_strTitular = "Ana";
};

}  // namespace kestro::test
