#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/Currency.h"
#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "records/RoutingCodes.h"

// Risk settings: those that a broker gives an account, and the limits that users give themselves, which
// either this library or the routing server enforces. A fresh record is the empty one; -1 means not set.
namespace kestro {

struct TFmtBlock;

// ---- The user's own limits on a position, enforced here

KESTRO_CODES(TTypeEditRisk, terCanEdit, terBlockUntilEndDay, terTimeLock);  // when the user may change them
std::string TypeEditRiskToString(TTypeEditRisk type);

// Which warnings of a limit being near were given.
struct TWarnProximity {
  bool bMarketBelow = false, bLossPosition = false, bGainPosition = false, bDrawDown = false,
       bConsecutiveLosses = false, bOperationLimit = false, bTimeLimit = false;
};

struct TControlRisk {
  bool bBlockMarketBelow = false, bBlockLossPosition = false, bBlockGainPosition = false;
  double dGainPosition = 100, dLossPosition = 100;
  bool bBlockDrawDown = false;
  double dDrawDown = 100;
  bool bBlockConsecutiveLosses = false;
  int32_t nConsecutiveLosses = 3;
  bool bBlockOperationLimit = false;
  int32_t nOperationLimit = 5;
  bool bBlockTimeLimit = false;
  TDateTime dtTimeLimit = 17.0 / 24;  // no orders after this time of day
  TTypeEditRisk TypeEdit{};
  TDateTime dtTimeDelayed = 1.0 / (24 * 60);  // how long a change takes to come into force
  TDateTime dtControlTime = 0;                // when the limits were last applied
  bool bNotifyProximity = false;
  bool bShowPositions = true;
  TWarnProximity wpWarnProximity;
  TDateTime dtLastUpdate = 0;
  std::string strRiskCurrency = "BRL";
  bool bEnableBatchQty = false;
  double dBatchQty = 100'000;  // largest order
  bool bEnableBatchPos = false;
  double dBatchPos = 100'000;  // largest position

  // Raises every limit to the least that makes sense; so does one that is not a number.
  void Validate();
  // The same settings; when they were applied, changed or warned of does not count.
  bool operator==(const TControlRisk& other) const;
  std::string ToString() const;
};

// ---- The user's own limits for an account, sub-account or wallet, enforced by the routing server

struct TKestroRiskInner {
  TBrokerID nBrokerID = TBrokerID::None;
  TMessageID nMessageID = TMessageID::None;
  std::string strAccount, strSubAccount;
  int64_t nWalletID = -1;
  TKestroRiskCurrency pcCurrency{};
  bool bMarketPriceBaseline = false;  // results are measured from the market price
  bool bEnableMaxLoss = false;
  double dMaxLoss = -1;
  bool bEnableMaxGain = false;
  double dMaxGain = -1;
  bool bEnableMaxDrawDown = false;
  double dMaxDrawDown = -1;
  bool bEnableMaxConsecutiveLosses = false;
  int32_t nMaxConsecutiveLosses = -1;
  bool bEnableMaxClosedOperations = false;
  int32_t nMaxClosedOperations = -1;
  bool bEnableRejectOrders = false;  // no new orders after ...
  TDateTime dtRejectOrders = 0;
  bool bEnableRejectChanges = false;  // no changes after ...
  TDateTime dtRejectChanges = 0;
  bool bBlockDay = false;  // for the rest of the day
  bool bNotifyNear = false;
  bool bPlotRisk = false;
  bool bEnableBatchQty = false;
  double dBatchQty = 0;
  bool bEnableBatchPos = false;
  double dBatchPos = 0;
  TKestroRiskType RiskType{};

  std::string ToString() const;
};

// Asks the server to show or to delete them.
struct TKestroRiskInnerAction {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccount, strSubAccount;
  int64_t nWalletID = 0;
  TKestroRiskActionType Action{};

  std::string ToString() const;
};

// Whether the limits block an account now.
struct TKestroRiskInnerSummaryItem {
  std::string strAccount, strSubAccount;
  int64_t nWalletID = -1;
  TKestroRiskState State = TKestroRiskState::Unknown;
  TKestroRiskBlockReason BlockReason = TKestroRiskBlockReason::Unknown;
  TDateTime dtUntil = 0;
  std::string strMessage;

  std::string ToString() const;
};

struct TKestroRiskInnerSummary {
  TBrokerID nBrokerID = TBrokerID::None;
  TMessageID nMessageID = TMessageID::None;
  std::vector<TKestroRiskInnerSummaryItem> lstItems;

  std::string ToString() const;
};

// ---- The broker's settings. "Desc" is what the library keeps, "Krell...Rec" what travels: the same with its
// address.

struct RiskPrefixDesc {
  std::string strPrefix;  // of the tickers that it is for
  uint8_t nBolsa = 0;
  bool bEnabled = false;
  int64_t nQtdPerOrder = -1, nQtdLongLimit = -1, nQtdShortLimit = -1;
  Currency curMargin;  // per contract
};

struct KrellRiskPrefixRec : RiskPrefixDesc {
  TBrokerID nBrokerID = TBrokerID::None;
  TMessageID nMessageID = TMessageID::None;
  TSecretText strPassword;
  std::string strAccount;
  bool bValid = false;
  bool bRendaFixa = false;  // fixed income
};

struct TRiskAccountSettings {
  int32_t nGroupID = -1;
  bool bEnabled = false;
  bool bHabilitadoOperarNegativo = false;  // may trade with a negative balance
  Currency curBovCapitalPerOrder, curBovLongCapitalMargin, curBovShortCapitalMargin;
  Currency curBovOptionsCapitalPerOrder, curBovOptionsLongCapitalMargin, curBovOptionsShortCapitalMargin;
  int32_t nBalanceLimitRatio = -1, nPositionLimitRatio = -1;
  Currency curMarginBMF;
  int32_t nBondsRatio = -1;
  TDateTime dtLastUpdateThreshold = 0;
  double dThreshold = -1;
  bool bRendaFixa = false;
};

struct RiskAccountDesc : TRiskAccountSettings {
  std::vector<RiskPrefixDesc> lstPrefixRisk;
  TTypeMargem tmZeroType{};
  TDateTime dtZeroLastUpdate = 0;
};

struct KrellRiskAccountRec : TRiskAccountSettings {
  TBrokerID nBrokerID = TBrokerID::None;
  TMessageID nMessageID = TMessageID::None;
  TSecretText strPassword;
  std::string strAccount;
  TTypeMargem tmUpdate{};
  TDateTime dtLastUpdate = 0;
  std::vector<KrellRiskPrefixRec> lstPrefixRisk;

  TFmtBlock ToFmtBlock() const;
};

struct RiskGroupDesc {
  int32_t nGroupID = -1;
  std::string strName;
  bool bValid = false, bEnabled = false;
  // Markets: equities, derivatives, options, odd lots, forwards, indexes.
  bool bHabilitadoBov = false, bHabilitadoBMF = false, bHabilitadoOpc = false, bHabilitadoFrac = false,
       bHabilitadoTermo = false, bHabilitadoIndices = false;
  bool bVendaDescoberto = false, bVendaDescobertoOpc = false;  // short selling
  bool bHabilitadoTesouro = false, bHabilitadoOpcBMF = false, bHabilitadoETF = false;
  bool bZeragemEnabled = false, bZeragemBMF = false, bZeragemBovespa = false;  // positions are closed ...
  int32_t nZeragemMinutos = -1;  // ... these minutes before the end
  bool bRendaFixa = false;
};

struct KrellRiskGroupRec : RiskGroupDesc {
  TBrokerID nBrokerID = TBrokerID::None;
  TMessageID nMessageID = TMessageID::None;
  TSecretText strPassword;
};

struct TRiskLimitValues {
  double dTotalGuarantee = 0, dFinancialBalance = 0, dAssetWallet = 0, dOperationalLimit = 0;
  double dPercentualCustody = 0;
  double dLossLimitToZero = 0, dPercentualToZero = 0;  // beyond these the broker closes positions
  double dBruteResult = 0, dUpdatedBalance = 0, dLossLimit = 0;
};

struct RiskAccountLimits : TRiskLimitValues {
  TDateTime dtLastUpdate = 0;
};

struct KrellRiskLimitsUpdateRec : TRiskLimitValues {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TMessageID nMessageID{};
  TDateTime dtUpdatedDate = 0;
};

struct KrellRiskLimitsSubscribeRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccount;
  bool bSubscribe = false;
};

struct KrellRiskSubscribeRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
};

struct KrellRiskMargemRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccountID, strSubAccountID;
  TTypeMargem tmUpdate{};
  TDateTime dtLastUpdate = 0;
  double dThreshold = 0;
};

}  // namespace kestro
