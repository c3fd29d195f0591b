#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/RoutingCodes.h"

// Brokers and the accounts they list, as the routing and back-office servers describe them.
namespace kestro {

struct TFmtBlock;

// What a broker accepts on one group of exchanges.
struct BrokerPermissionRec {
  bool bEnabled = false;
  bool bEditStop = false;  // stop orders may be changed
  bool bHasIceberg = false, bHasFinancial = false, bHasCrossMatch = false;
  std::vector<TKrellTradeStrategy> arStrategyType;
  std::vector<TOrderValidity> arValidateType;
  std::vector<TKrellOrderType> arOrderType;
  TBrokerPermissionGroup PermissionGroup{};

  std::string ToString() const;
  TFmtBlock ToFmtBlock() const;
};

struct BrokerDesc {
  std::string strNome, strNomeCompleto;
  int32_t nAgenteID = 0;      // on the market
  int32_t nKrellAgentID = 0;  // on the routing server
  TBrokerAccessType batAccessType{};
  std::vector<BrokerPermissionRec> lstPermission;
  bool bHasOCOSupport = false;  // the server runs special-order strategies
  bool bAssumeControl = false;
  bool bOnlyPermiss = false;
  bool bHasSwing = false;
  bool bScheduleEnabled = false;
  bool bRiskThermometerEnabled = false;
  bool bServerDelvane = false;  // the server enforces the user's own risk limits
  TMarginType mtMarginAllowed{};
  TPositionMode pmPositionAllowed{};
  bool bAuthenticatePasswd = false;  // orders need the trading password
  bool bRealTimeBalance = false, bRealTimeMargin = false;

  TFmtBlock ToFmtBlock() const;
};

struct AccountDesc {
  std::string strContaID, strTitular;
  TUserType utUserType{};
  bool bValid = false;
  uint8_t pcCurrency = 0;
  std::vector<uint8_t> lstAllowExchange;

  bool AllowsFutures() const;
  bool AllowsOptions() const;
};

struct BackOfficeAccountDesc {
  std::string strAccountID;
  std::string strCPF_CNPJ;     // tax id of the holder ...
  bool bPessoaFisica = false;  // ... who is a person, not a company
  std::string strEmail;
  int32_t nDDDTel = 0;  // area codes and numbers
  int64_t nTelefone = 0;
  int32_t nDDDCel1 = 0;
  int64_t nCelular1 = 0;
  int32_t nDDDCel2 = 0;
  int64_t nCelular2 = 0;
};

// The back-office services of a broker.
struct BackOfficeDesc {
  std::string strNome, strNomeCompleto;
  int32_t nAgenteID = -1;
  bool bHasBackOffice = false;
  bool bHasNotas = false;      // brokerage notes
  bool bHasExtratoCC = false;  // account statement
  bool bHasBalance = false;
  bool bHasProventos = false;      // income from corporate events
  bool bHasRelCorretagem = false;  // brokerage report
  bool bTestBroker = false;
  std::string strLogoURL;
  bool bHasRendaFixa = false;  // fixed income
};

struct OperatorRec {
  std::string strGHP;
  std::vector<std::string> lstAccounts;

  std::string ToString() const;
};

struct ChangePasswordResultDesc {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  TPasswordResult nResultCode{};
  std::string strMessage;
};

struct TSubscribeAccountRequest {
  TBrokerID nBrokerID{};
  std::string strAcountID;
  bool bSubscribe = false;
  TAvgPriceType AvgPriceType{};
  int64_t nRequestID = 0;
};

struct TAccountListRequest {
  TBrokerID nBrokerID{};
  TDateTime dtLastUpdate = 0;
  int64_t nRequestID = 0;
};

}  // namespace kestro
