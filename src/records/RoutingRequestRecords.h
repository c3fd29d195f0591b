#pragma once

#include <cstdint>
#include <string>

#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "records/KrellOrderRecords.h"
#include "records/SpecialOrderDataTypesU.h"

// What is asked of the back office and of the treasury-bond service, and orders with a strategy. nMessageID
// pairs a request with its answer.
namespace kestro {

struct KrellOrderStrategyRec {
  KrellNewOrderRec Order;
  StrategyDefinitionRec OCODefinition;
};

struct KrellBackOfficeAccountRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TMessageID nMessageID{};
};

// The brokerage notes of an account, its balance, its income from corporate events.
struct KrellNotasListRequestRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID;
};
using KrellBalanceRequestRec = KrellNotasListRequestRec;
using KrellProventosRequestRec = KrellNotasListRequestRec;

// The brokerage note of a day, or the account statement, which is for no exchange.
struct KrellNotasRequestRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID;
  uint8_t nBolsa = ' ';
  TDateTime dtDate = 0;
};

struct KrellCorretagemRequestRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  TDateTime dtStartDate = 0, dtEndDate = 0;
};

struct KrellBackOfficeNewPositionRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  bool bSubscribe = false;
};

struct KrellExtratoRequest {
  TMessageID nMessageID{};
  int32_t nRequestID = 0;
  TBrokerID nBrokerID{};
  std::string strAccount;
  TDateTime dtStartDate = 0, dtFinalDate = 0;
};

// An order for treasury bonds. strSenha holds the trading password and belongs in no text.
struct TransactionTitleRec {
  TMessageID nMessageID{};
  TLocalOrderID nKestroID{};
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TSecretText strSenha;
  int32_t nMercadoCode = 0, nTituloCode = 0;
  double sTituloQnt = 0;
  uint8_t ttsSide = 0;
};

}  // namespace kestro
