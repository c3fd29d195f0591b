#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"
#include "core/ListMapU.h"
#include "records/AssetDataTypesU.h"
#include "records/RoutingCodes.h"
#include "records/SubAccountRecords.h"

namespace kestro {

using TBrokerageTable = TListMap<TTipoAtivo, TBrokerageDesc>;

// What the broker charges an account for an order.
struct TBrokerageTables {
  TBrokerageTable m_lstBrokerageBovespa;                          // stock exchange
  TListMap<std::string, TBrokeragePrefixDesc> m_lstBrokerageBMF;  // futures exchange, by ticker prefix
  TBrokerageTable m_lstBrokerageRerize;                           // crypto currencies
  TListMap<uint8_t, TBrokerageTable> m_dctBrokerageTallowmere;    // other exchanges, by code
};

// What an order asks the account that owns it.
class IOrderAccount {
 public:
  virtual TBrokerID CorretoraID() const = 0;
  virtual int32_t AgentID() const = 0;  // -1 when unknown
  virtual const std::string& AccountID() const = 0;
  virtual const std::string& NomeTitular() const = 0;
  virtual std::string GetSubTitular(std::string_view strSubAccountID) const = 0;
  virtual TUserType UserType() const = 0;
  virtual uint8_t CurrencyID() const = 0;
  virtual uint8_t FeedID() const = 0;
  virtual bool BrokerIsTest() const = 0;
  virtual bool CanEditStopPrice(uint8_t nBolsa) const = 0;
  virtual uint8_t GetProtocolVersion() const = 0;
  virtual const TBrokerageTables& Brokerage() const = 0;
  virtual TDateTime Clock() const = 0;  // now, as its orders are dated

 protected:
  ~IOrderAccount() = default;
};

}  // namespace kestro
