/*
 * Holds account data on its way to and from the servers as plain records, which check nothing and
 * leave consistency to the code that fills them. Records name an account by broker id and account
 * text, not by TAccountDescription; a message or request id, where there is one, is what an answer
 * can be matched to its request by. Lists wrap line records, as KrellAccountPositionReturnRec does
 * KrellAccountPositionRec, and derived structs add fields to a shared core of balance, leverage or
 * margin figures.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/Currency.h"
#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/RoutingCodes.h"

// What the routing and back-office servers know of an account besides its orders: custody, balance, margin,
// leverage and exposure, and the requests about them and about trading passwords.
namespace kestro {

// Naming the type is enough to declare ToFmtBlock; the code that defines or calls it needs the
// full definition from logging/FmtBlock.h.
struct TFmtBlock;

struct AccountInfo {
  TMessageID nMessageID{};
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID, strNewAccountName;
};

// ---- Passwords and questions

struct ResetPassword {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strCPF;  // tax id of the holder
};

struct KrellPasswordChangeRequestRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  // Passwords are TSecretText where the neighbouring texts are std::string; copying one into a
  // plain string gives up whatever that type does for it.
  TSecretText strOldPassword, strNewPassword;
};

struct KrellPasswordValidateRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  TSecretText strPassword;
};

// A question of the server with the texts of both answers; sent back with the answer in bConfirm.
struct ConfirmationRec {
  TBrokerID nBrokerID{};
  std::string strAccount, strResultID, strMessage, strAccept, strReject;
  // Starts as false, so a question sent back untouched carries a refusal.
  bool bConfirm = false;
  TMessageID nMessageID{};
};

struct KrellDisableLanguageRobotsMessageRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID, strMessage;
};

struct SearchQueryRequestRec {
  TMessageID nMessageID{};
  TCopySortType nColumnSort{};
  bool bAscending = false;
  int32_t nIndexStart = 0, nCount = 0;
  std::string strSearchQuery;
  TPaidType nPaid{};
  TBrokerID nBrokerID{};
  int64_t nCopyInstance = 0;
  TAssetIdentifier AssetID;
  TRequestType rtRequestType{};
};

struct ExchangeOffset {
  uint8_t nBolsa = 0;
  int32_t nOffset = 0;
};

// ---- Positions and custody

struct KrellPositionRequest {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  // False in a fresh request, so a caller who wants to follow the positions has to set it.
  bool bSubscribed = false;
  TAvgPriceType aptPrice{};
};

struct KrellPairPositionRequest {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  TMessageID nMessageID{};
  bool bSubscribed = false;
  std::string strTicker;
  uint8_t nBolsa = 0;
};

struct KrellPositionCurrencyRequest {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  // The currency is a text here, while TAccountRealTimeExposure and TKrellExposureUpdate hold
  // numeric ids.
  std::string strCurrency;
};

// One asset in custody.
struct KrellAccountPositionRec {
  TAssetIdentifier AssetID;
  int64_t nQtd = 0, nQtdDisp = 0;
  int64_t nQtdD1 = 0, nQtdD2 = 0, nQtdD3 = 0;  // settling in one, two and three days
  int64_t nQtdBlocked = 0, nQtdPending = 0, nQtdAlloc = 0, nQtdProvision = 0;
  int32_t nCodCarteira = 0;  // custody portfolio
  std::string strDescCarteira;

  TFmtBlock ToFmtBlock() const;
};

struct KrellAccountPositionReturnRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  std::vector<KrellAccountPositionRec> lstPosition;
  TDateTime dtLastCheck = 0, dtLastChange = 0;
};

// Amounts are doubles that start at 0, so a balance of zero and one that was never filled in look
// alike.
struct AccountBalanceDesc {
  double curAvailable = 0, curTotal = 0;
  double curProj_D1 = 0, curProj_D2 = 0, curProj_D3 = 0;
  // Fixed income: total and of the day, before and after costs.
  double curRendaFixaTotalBruto = 0, curRendaFixaTotalLiquido = 0;
  double curRendaFixaDiariaBruto = 0, curRendaFixaDiariaLiquido = 0;
};

// The back office's answer: the balance with the names and addresses that stand on a statement.
struct KrellBalanceReturnRec : AccountBalanceDesc {
  std::string strClientCode;
  std::string strCorretoraNome, strCorretoraEndereco, strCorretoraEnderecoComp, strCorretoraTelefone,
      strCorretoraInternet, strCorretoraCNPJ, strCorretoraOuvidoria, strCorretoraCartaPatente,
      strCorretoraEmail, strCorretoraEmailOuvidoria, strCorretoraNum, strCorretoraLogoURL;
  std::string strNomeCliente, strEndereco, strEnderecoComp, strTelefone, strCPF, strCodCliente, strAssessor;
  TDateTime dtLastCheck = 0, dtLastChange = 0;
  TMessageID nMessageID{};
};

// Adds the broker, which KrellBalanceReturnRec does not carry itself; once the inner record is
// taken out alone, its broker has to be passed along separately.
struct KrellBalanceReturnMsgRec {
  TBrokerID nBrokerID{};
  KrellBalanceReturnRec Balance;
};

// ---- Statements and treasury bonds

enum class KrellCindralTransferType : uint8_t { ttpDeposit, ttpWithdraw };

struct KrellCindralExtrato {
  bool bIsEmpty = false;
  int32_t nRequestID = 0;
  // The braces give the first enumerator, ttpDeposit, so a record whose type was never set reads
  // as a deposit.
  KrellCindralTransferType TransferType{};
  std::string strAccount;
  TBrokerID nBrokerID{};
  int64_t nQtd = 0;
  std::string strID, strTicker;
  TDateTime dtDate = 0;
  uint8_t Bolsa = 0;
};

struct TesouroUserTitleRec {
  int32_t nCode = 0;
  std::string strName;
  int32_t nSELIC = 0;
  TDateTime dtEmission = 0, dtExpiration = 0;
  // Quantities are doubles, so a holding can be a fraction of a bond, unlike the whole numbers in
  // KrellAccountPositionRec.
  double sQntCredit = 0, sQntDebt = 0, sQntBlocked = 0;
  Currency curValue;
};

struct TesouroUserOrderRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  int32_t nTituloCode = 0;
  double sQtdOrdem = 0;
  uint8_t nResultCode = 0;
  std::string strResult, strClrOrdID;
  uint8_t ttsSide = 0;
  TMessageID nMsgID{};
  TLocalOrderID nKestroID{};
  TDateTime dtCreation = 0;
  bool bHistory = false;
};

// The orders of one account; its holdings come in TesouroAccountListRec. Both name the account on
// the list, and the orders repeat it on their own lines, whereas the titles do not.
struct TesouroUserOrderListRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  std::vector<TesouroUserOrderRec> lstData;
};

struct TesouroAccountListRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  std::vector<TesouroUserTitleRec> lstData;
};

// ---- Leverage, margin type and position mode

struct TLeverageInfo {
  TAssetIdentifier AssetID;
  double dLeverage = 0;
  // 0 is also the hedge id that TAssetHedgeIdentifier::FromAssetID gives an asset.
  int32_t nHedgeID = 0;
};

// Adds the modes in force and those allowed. Copying one into a plain TLeverageInfo keeps the
// leverage but drops the modes.
struct TTModeConfigInfo : TLeverageInfo {
  TMarginType mtMargin{};
  TPositionMode pmPositionMode{};
  TMarginType mtMarginAllowed{};
  TPositionMode pmPositionAllowed{};
};

// The asset stands here and again in LeverageInfo, inherited from TLeverageInfo. Nothing ties the
// two together, so whoever fills the record has to set both.
struct TLeverageAsset {
  TAssetIdentifier AssetID;
  TTModeConfigInfo LeverageInfo;
};

struct BackOfficeAccountLeverage {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  std::vector<TLeverageAsset> lstLeverage;
};

struct TPositionModeInfo {
  TAssetIdentifier AssetID;
  TMarginType mtMargin{};
  TPositionMode pmPositionMode{};
  TMarginType mtMarginAllowed{};
  TPositionMode pmPositionAllowed{};
  bool bFromServer = false;
};

struct TLeverageChangeRequest {
  TAssetIdentifier AssetID;
  TBrokerID nBrokerID{};
  std::string strAccountID;
  int64_t nRequestID = 0;
  int32_t nHedgeID = 0;
  TMarginType mtMargin{};
  TPositionMode pmPosition{};
  // Buying and selling have their own leverage, while TLeverageInfo has a single figure; a caller
  // with one value for both directions must write it twice.
  double dLeverBuy = 0, dLeverSell = 0;
};

// Serves for the request and its outcome: ResultCode and strMessage have a meaning only once there
// is an answer.
struct TPositionModeRequest {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TOrderEventStatus ResultCode{};
  TMessageID nMessageID{};
  std::string strTicker;
  uint8_t nBolsa = 0;
  std::string strMessage;
  TPositionMode pmPositionMode{};
  bool bSimulator = false;
};

struct TPositionAccoutConfig {
  TBrokerID nBrokerID{};
  std::string strAccountID, strTicker;
  TPositionMode pmPositionMode{};
  TMarginType mtMargin{};
  double dLeverBuy = 0, dLeverSell = 0;
  int64_t nRequestID = 0;
  uint8_t nBolsa = 0;
  std::string strMessage;
  TMarginType mtMarginAllowed{};
  TPositionMode pmPositionAllowed{};
  TOrderEventStatus ResultCode{};
};

// ---- Exposure, margin and funding

struct TAccountExposure {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  uint8_t nBolsa = 0;
  int64_t nLimit = 0, nExposure = 0;
  double sUtilization = 0;
  // The marker is 255 and not 0, so a level of 0 can still be told from a missing one.
  uint8_t LevelType = 255;  // not set
  // A default, not a reported value: a record filled without a currency claims dollars.
  std::string strCurrency = "USD";
  TDateTime dtQuerry = 0;
  uint8_t UtilizationType = 255;  // not set
  int64_t nMaxOpeningLimit = 0;
};

// The margin figures shared by TAccountRealTimeExposure, which adds currency ids but no account,
// and TKrellExposureUpdate, which names its account.
struct TRealTimeMargin {
  Currency curBalanceValue;
  double dMarginValue = 0, dMarginLevel = 0, dMarginExcess = 0, dUsedMargin = 0;
};

struct TAccountRealTimeExposure : TRealTimeMargin {
  uint8_t pcBalance = 0, pcMargin = 0;  // currency ids
};

struct TKrellExposureUpdate : TRealTimeMargin {
  TBrokerID nBrokerId{};
  std::string strAccountId;
  int32_t pcCurrency = 0;
};

struct TAccountFundingRate {
  // Starts as the empty identifier, whose exchange is a blank, while a fresh TAssetIdentifier has
  // exchange 0. A test for "no asset" here must therefore compare with Empty(), not with a fresh
  // record.
  TAssetIdentifier AssetID = TAssetIdentifier::Empty();
  TDateTime dtLastUpdate = 0;
  std::string strFeeAsset;  // in which it is paid
  double dLongRate = 0, dShortRate = 0;
  std::string strRatePeriod;
};

KESTRO_CODES(TBackOfficeTagType, gttFundingRate = 1);
inline std::string BackOfficeTagTypeToString(TBackOfficeTagType type) { return CodeToName(type, ""); }

// The type says which optional member to look at; a new kind of tag needs its own code and its own
// optional.
struct TAccountBackOfficeTags {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TBackOfficeTagType gttType{};
  // Test that it holds a value before reading it, since type and content are set separately.
  std::optional<TAccountFundingRate> accFundingRate;  // for gttFundingRate
};

}  // namespace kestro
