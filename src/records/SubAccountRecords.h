#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/Currency.h"
#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/RoutingCodes.h"

// What the user of a master account administers: its sub-accounts, their plans and groups, what they may
// trade and what they pay. Items with bValid false or bDelete true are to be removed.
namespace kestro {

struct TFmtBlock;

struct SubAccountDesc {
  std::string strAccountID, strSubAccountID, strNomeTitular;
  bool bValid = false, bHabilitado = false;
  int32_t nSubAccountPlanoID = 0;
  TResetType ResetType{};
};

struct SubAccountEditRequest : SubAccountDesc {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  int32_t nSubAccountOfficeID = 0;
};

struct SubAccountGroupDesc {
  std::string strAccountID, strSubAccountID, strName;
  int32_t nSubAccountGroupID = 0;
  std::vector<std::string> lstSubAccounts;
  bool bValid = false;
};

struct SubAccountGroupEditRequest {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID, strSubAccountID, strName;
  int32_t nSubAccountGroupID = 0;
  bool bValid = false, bEnabled = false;
};

struct SubAccountPropDesc {
  std::string strAccountID;
  bool bBlocked = false;
};

struct SubAccountPropEditRequest {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID;
  bool bBlocked = false;
};

struct KrellSubAccountLosses {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID, strSubAccountID;
  Currency curMaxMonthlyLoss, curMaxTotalLoss;
  TDateTime dtLastUpdate = 0;
};

// ---- Plans: the risk profile that several sub-accounts share

// How much of the assets that begin with a prefix.
struct AssetPrefix {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  int32_t nPlanoID = 0;
  bool bHabilitado = false;
  TMessageID nMessageID{};
  std::string strPrefix;
  uint8_t nBolsa = 0;
  int64_t nQtd = 0;
  bool bValid = false;
};
using ForexPrefixRequest = AssetPrefix;

struct SubAssetRisk {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID;
  int32_t nProfileID = 0;
  TAssetClass acAssetClass{};
  std::string strAssetName;
  bool bEnabled = false, bDelete = false;
  TAssetRiskPermissions rpRiskPermission{};
  TDateTime dtLastUpdate = 0;
};

// What a plan says of one class of assets.
struct SubAccountAsset {
  TBrokerID nBrokerID{};
  std::string strAccountID, strNome;
  TMessageID nMessageID{};
  int32_t nProfileID = 0;
  Currency curMarginBuy, curMarginSell;
  bool bDelete = false;
  TAssetClass acAssetClass{};
  TPropRiskCurrency rcRiskCurrency{};
  bool bAllow = false, bAllowShortSelling = false;
  TAssetClassPermissions rpPermission{};
  bool bZeroAtBlock = false;  // close the position when it is blocked
  std::vector<SubAssetRisk> lstAssetRisk;
};

struct AssetAllowed {
  TAssetIdentifier AssetID;
  bool bEnabled = false;
};

struct AssetAllowedRequest {
  std::string strTicker;
  uint8_t nBolsa = 0;
  bool bEnabled = false;
};

struct TSubAccountPlanSettings {
  TBrokerID nBrokerID{};
  std::string strAccountID, strNome;
  int32_t nProfileID = 0;                                      // the plan's id
  int32_t nPosicaoMaximaMiniBMF = 0, nPosicaoMaximaDIBMF = 0;  // in mini and interest-rate contracts
  int32_t nLongCapitalPosition = 0, nShortCapitalPosition = 0;
  int32_t nLongCapitalPositionOpcoes = 0, nShortCapitalPositionOpcoes = 0;
  Currency curLimitePerdaDiaria, curLimitePerdaMes, curLimiteDrawdownDiario, curLimiteDrawdownMensal;
  bool bHabilitadoBovespa = false, bHabilitadoBMF = false;
  bool bVendaDescoberto = false;  // short selling
  bool bHabilitadoFracionario = false;
  bool bHabilitadoOpcoes = false, bVendaDescobertoOpcoes = false;
  bool bValid = false;
  bool bZeragemEnabled = false, bZeragemBMF = false, bZeragemBovespa = false;  // positions are closed ...
  int32_t nZeragemMinutos = 0;  // ... these minutes before the end
  bool bBloqueiaPrecoMedio = false;
  Currency curLimitePerdaTotal, curLimiteGanhoTotal;
  int32_t nLimitePerdasConsecutivas = 0, nLimiteNumeroOperacoes = 0;
  TDateTime dtHorarioBloqueio = 0;
  TPropRiskCurrency RiskCurrency{};
  double dOperationalLimit = 0;
  bool bAllowedAllAssets = false;
};

struct SubAccountPlanDesc : TSubAccountPlanSettings {
  std::vector<AssetPrefix> lstPrefix;
  std::vector<SubAccountAsset> lstAssetClass;
  std::vector<AssetAllowed> lstAssetsAllowed;
};

struct SubAccountPlanEditRequest : TSubAccountPlanSettings {
  TMessageID nMessageID{};
  bool bHabilitadoForex = false;
};

struct SubAccountPlanListRequest {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID;
  int32_t nProfileID = 0;
  std::vector<AssetAllowedRequest> lstAssetsAllowed;
};

// ---- Brokerage

struct SubAccountBrokerageDesc {
  Currency curBrokerage;
  double sISSTax = 0;      // service tax
  double sEmoluments = 0;  // fees of the exchange
  TDateTime dtStart = 0;
};

struct KrellSubAccountBrokerageRec : SubAccountBrokerageDesc {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID;

  TFmtBlock ToFmtBlock() const;
};

struct SubAccountBrokeragePrefixDesc : SubAccountBrokerageDesc {
  std::string strPrefix;  // of the tickers that it is for
  uint8_t nBolsa = 0;
  bool bValid = false;
  bool bValueByOrder = false;  // and not by contract
};

struct KrellSubAccountBrokeragePrefixRec : SubAccountBrokerageDesc {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID, strPrefix;
  uint8_t nBolsa = 0;
  bool bValid = false;
  bool bPerOrder = false;
};

struct SubAccountRerizeBrokerage : SubAccountBrokerageDesc {
  TAssetClass nAssetClass{};
  TPropRiskCurrency CostCurrency{};
};

struct KrellSubAccountRerizeBrokerageRec : SubAccountRerizeBrokerage {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID;
};

// The brokerage of an account by kind of asset and by ticker prefix.
struct TBrokerageDesc {
  TTipoAtivo btBrokerage{};
  Currency curOrder;
  double sPercentage = 0;  // of the traded value
  double sISSTax = 0;
  TDateTime dtStart = 0;

  std::string ToString() const;
};

struct TBrokeragePrefixDesc {
  std::string strPrefix;
  Currency curOrder, curContract;
  double sISSTax = 0;
  TDateTime dtStart = 0;

  std::string ToString() const;
};

// ---- Lists from the server, for one master account

struct KrellSubAccountReturn {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  std::vector<SubAccountDesc> lstSubAccounts;
};

// Plans, their limits on results, or what they say of classes of assets.
struct KrellSubAccountPlanReturn {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  std::vector<SubAccountPlanDesc> lstSubAccountPlans;
  std::vector<SubAccountAsset> lstAssetClass;
};

struct KrellSubAccountGroupReturn {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  std::vector<SubAccountGroupDesc> lstSubAccountGroups;
};

struct KrellSubAccountBrokerageReturn {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  std::vector<KrellSubAccountBrokerageRec> lstBrokerages;
  std::vector<KrellSubAccountBrokeragePrefixRec> lstBrokeragesPrefix;
  std::vector<KrellSubAccountRerizeBrokerageRec> lstRerizeBrokerages;
};

}  // namespace kestro
