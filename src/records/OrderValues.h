#pragma once

#include <cstdint>
#include <string>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/RoutingCodes.h"

namespace kestro {

// An order as hosts and subscribers are told of it: copied while the routing lock is held, used after it was
// released.
struct TOrderValues {
  TAssetIdentifier AssetID;
  TBrokerID nCorretora = TBrokerID::None;
  std::string strConta, strSubConta;  // account and sub-account
  std::string strTitular;             // holder of the account
  TLocalOrderID nKestroID = TLocalOrderID::None;
  std::string strClOrdID;  // empty until the server has given one
  int64_t nQtd = 0, nTradedQtd = 0, nLeavesQtd = 0;
  TKrellOrderSide Side{};
  TKrellOrderType TipoOrdem{};
  TKrellOrderStatus Status{};
  TOrderValidity Validade{};
  double dPrice = 0, dStopPrice = 0, dAvgPrice = 0;
  TDateTime dtCreationDate = 0, dtLastUpdate = 0, dtCloseDate = 0, dtValidityDate = 0;
  std::string strTextMessage;
};

}  // namespace kestro
