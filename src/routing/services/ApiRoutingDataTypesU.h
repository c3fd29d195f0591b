#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "core/TranslatorU.h"
#include "records/CodeTable.h"

// Accounts at exchanges and brokers that a user links by their API credentials, and how the service that
// links them writes them. Its readers throw when something is missing or of the wrong kind.
namespace kestro {

KESTRO_CODES(TApiAccountStatus, asApproving, asActive, asInactive, asCanceled, asRejected, asProcessing);
KESTRO_CODES(TApiAccountStatusReq, Requested, Approved, Rejected, Canceled, AutomaticallyApproved,
             BackOffice);
KESTRO_CODES(TApiBackOfficeStatus, AwaitingProcess, SuccessfulConsult, AccountNoExist, BankError,
             NotDecryptKey, KeyDeniedByMarketAPI, DuplicateAPIKey, KeyNoPermission);
KESTRO_CODES(TOnboardStatus, osUnknown, osAccountReady, osAccountWithoutBalance, osAccountAvailable, osFail);
KESTRO_CODES(TApiAccountType, atDefault, atRerize);

// For the user; empty for a code that is not listed.
std::string ApiAccountStatusReqToString(TApiAccountStatusReq Status);
std::string ApiBackOfficeStatusToString(TApiBackOfficeStatus Status);

// ---- Brokers whose accounts can be linked

// The fields of a request to link an account, by the names that the service gives them.
KESTRO_CODES(TApiRuleField, broker, environmentID, account, document, apiId, apiSecret, accessKey,
             description, apiPassphrase, email, name);
struct TApiRequestRules {
  bool bRequired = false;
  uint8_t itIdentType = 0;  // 0: an integer, 1: a text
};

struct TApiRerizeAlgorithm {
  int32_t nId = 0;
  std::string strPublicKey;
  std::string strAlgo;
};

struct TApiBrokerInfo {
  std::string strValue;
  std::string strRegExp;
  std::string strInstructionMsg;
  int32_t nKey = 0;
  int32_t nAlgorithmId = 0;
  int32_t nRerizeAlgorithmID = -1;  // -1: none
  std::optional<TApiRerizeAlgorithm> pRerizeAlgorithm;
  std::map<TApiRuleField, TApiRequestRules> dctRequestRules;
};

// The whole catalogue: {"algorithms":[...],"brokers":[...]}.
std::vector<TApiBrokerInfo> ApiBrokerListFromJSON(std::string_view Text);
// {"apiSecret":["required","string"]}. A text that is no object gives no rules, and neither do unknown
// fields.
std::map<TApiRuleField, TApiRequestRules> ApiRequestRulesFromJSON(std::string_view Text);

// ---- Linked accounts and the requests to link them

struct TApiAcountInfo {
  std::string strBroker;
  int32_t nBrokerID = 0;
  std::string strAccount;
  std::string strName;
  TApiAccountStatus asStatus{};
  TDateTime dtLastUpdate = 0;
  bool bSimulator = false;
  std::string strApiID;
  int32_t nRotBrokerID = 0;
  int32_t nEnvironmentID = 0;
  int32_t nInstanciaID = 0;
  int32_t nRequestId = 0;  // -1: none
  std::string strDescription;
  int32_t nBackOffStatus = 0;  // -1: not known
  std::string strBackOffDescription;
};
std::vector<TApiAcountInfo> ApiAccountListFromJSON(std::string_view Text);

struct TApiAccountRequest {
  bool bStatus = false;
  std::string strBroker;
  std::string strAccount;
  int32_t nRequestID = -1;
  TApiAccountStatusReq asrStatus{};
  TApiBackOfficeStatus bsBackOfficeStatus{};
  std::string strBackOfficeDescription;
  TDateTime dtRequestedAt = 0, dtUpdatedAt = 0, dtValidatedAt = 0;  // 0: not yet
  std::string strAccountID;
  int32_t nInstanciaSoftwareID = 0;
  std::string strRejectReason;

  bool IsDecided() const {
    if (asrStatus != TApiAccountStatusReq::BackOffice) return asrStatus != TApiAccountStatusReq::Requested;
    return bsBackOfficeStatus != TApiBackOfficeStatus::AwaitingProcess;
  }
};
void ApiAccountRequestUpdateFromJSON(TApiAccountRequest& Request, std::string_view Text);

// "2024-03-05T14:07:09.250Z", whatever separates the numbers.
TDateTime ApiDateTimeFromText(std::string_view Text);

// ---- What is asked for, and its results

struct TApiAddAcount {
  TApiAccountType atAccountType{};
  int32_t nBroker = 0;
  std::string strBrokerName;
  std::string strAccount;
  std::string strName;
  std::string strDocument;
  TSecretText strKey, strSecret, strPassphrase;
  std::string strEmail;
  int32_t nAlgorithmID = 0;
  std::string strDescription;
  int32_t nRequestID = 0;
  int32_t nEnviromentID = 0;
  uint8_t akKeyType = 0;
};

struct TApiCancelAccount {
  std::string strAccount;
  int32_t nEnvironmentID = 0;
  int32_t nRotBrokerID = 0;
  int32_t nBrokerID = 0;
  int32_t nRequestID = 0;
};

struct TApiUpdateAccountName {
  std::string strAccount;
  std::string strNewName;
};

struct TApiAccountResponse {
  int32_t nBrokerID = 0;
  std::string strAccountID;
  std::string strName;
  std::string strDescription;
  int32_t nRequestID = 0;
  bool bStatus = false;  // it went well
  std::string strMessage;
  TOnboardStatus osOnboardStatus{};
  std::string strDocument;
};

// ---- The key with which credentials for a broker are encrypted

struct TApiKeyRSARequest {
  int32_t nBroker = 0;
};
struct TApiKeyRSAPending {
  int64_t nRequestID = 0;
  TApiKeyRSARequest akrRequest;
  bool bSent = false;
};
struct TApiKeyRSAResult {
  bool bStatus = false;
  std::string strPublicKey;
  TApiKeyRSARequest akrRequest;
};
std::string ApiKeyRSARequestToString(const TApiKeyRSARequest& Request);
std::string ApiKeyRSAPendingToString(const TApiKeyRSAPending& Pending);
std::string ApiKeyRSAResultToString(const TApiKeyRSAResult& Result);

// ---- Videos that explain what has just gone wrong

KESTRO_CODES(TTriggerLearningType, None, StopToLimit, JumpedOrder, ZeroPositionNotOpenOrders,
             AuctionDuringSession, OperationsWithAuction);
struct TTriggerLearningRequest {
  TTriggerLearningType tttTrigger{};
  std::vector<int32_t> arrAgents;
  TKestroLanguage plLang{};
};
std::string TriggerLearningTypeToString(const TTriggerLearningRequest& Request);

// As logs show it: "123***789".
std::string MaskDocument(std::string_view strDocument);

}  // namespace kestro
