/*
 * Hands requests about linked accounts to the data feed and carries its answers to the account
 * manager. Dispatch chooses by message id and, where a request has a record, takes it out of the
 * message for one of the ApiKey functions. Answers arrive separately through
 * ProceProcessMessageReturn, and there DispatchReturn chooses mainly by the type of the record.
 * Between the two, m_strBroker and m_strAccount keep the names that the answer to an added account
 * does not repeat. A request that needs the data feed is dropped when there is none.
 */
#include <algorithm>
#include <utility>

#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/client/RoutingRequests.h"
#include "routing/services/AccountManagerU.h"
#include "routing/services/ApiRoutingClientU.h"

namespace kestro {
namespace {

// The first is the starting interval given to the base class and also the step by which
// AccountStatusReturn lengthens it; the second is the floor once a status has been answered.
constexpr uint32_t kPollInterval = 500, kLeastPause = 20'000;  // ms
constexpr int64_t kPatience = 20'000'000'000;                  // ns
constexpr int64_t kSlowMessage = 100'000'000;                  // ns

std::string MessageName(uint32_t message) { return GetWindowMessageName(static_cast<int32_t>(message)); }

void LogKrell(std::string_view text) { LogApi("TApiRoutingKrellClient." + std::string(text)); }

template <class Record>
void Pass(platform::Message& message, std::string_view name, void (*send)(IDataFeedRequests&, Record)) {
  // The name is logged before the checks, so a line in the log does not prove that anything was
  // sent. The record leaves the message even without a data feed and is then destroyed here.
  LogKrell(name);
  IDataFeedManager* const dataFeed = g_DataFeeder;
  const std::unique_ptr<Record> record = message.Take<Record>();
  if (dataFeed && record) send(*dataFeed, std::move(*record));
}
void Pass(std::string_view name, void (*send)(IDataFeedRequests&)) {
  LogKrell(name);
  if (IDataFeedManager* const dataFeed = g_DataFeeder) send(*dataFeed);
}

}  // namespace

TApiRoutingKrellClient::TApiRoutingKrellClient()
    : TApiRoutingClient("TApiRoutingKrellClient", "TApiRoutingKrellClient", {kPollInterval, kPatience}) {}

void TApiRoutingKrellClient::ProcessMessage(platform::Message& message) {
  CallTimed([&] { return "TApiRoutingKrellClient.ProcessMessage : " + MessageName(message.id); },
            kSlowMessage, PerformanceLogType::pltKestro, [&] { Dispatch(message); });
}

void TApiRoutingKrellClient::Dispatch(platform::Message& message) {
  switch (message.id) {
    case WM_API_ROUTING_GET_BROKER_LIST:
      return Pass("WMApiGetBrokerList", ApiKeyGetBrokerList);
    case WM_API_ROUTING_GET_ACCOUNT_LIST:
      return Pass("WMApiGetAccountList", ApiKeyGetAccountList);
    case WM_API_ROUTING_GET_ACCOUNT_STATUS:
      LogKrell("WMAPiGetAccountStatus: NeedToken");
      return AskStatus(static_cast<int32_t>(message.wParam));
    case WM_API_ROUTING_ADD_ACCOUNT:
      return WMApiAddAccount(message);
    case WM_API_ROUTING_UPDATE_ACCOUNT_NAME:
      return Pass<TApiAddAcount>(message, "WMAPiUpdateAccountName", ApiKeyUpdateAccountName);
    case WM_API_ROUTING_CANCEL_REQUEST:
      return Pass<TApiCancelAccount>(message, "WMApiCancelRequest", ApiKeyCancelRequest);
    case WM_API_ROUTING_DELETE_REQUEST:
      return Pass<TApiCancelAccount>(message, "WMApiDeleteRequest", ApiKeyDeleteRequest);
    case WM_API_ROUTING_CANCEL_ACTIVE_ACCOUNT:
      return Pass<TApiCancelAccount>(message, "WMApiCancelActiveAccount", ApiKeyCancelActiveAccount);
    case WM_API_ROUTING_RSA_REQUEST:
      return Pass<TApiKeyRSARequest>(message, "VMApiGenerateRSAKey", ApiKeyGenerateRSAKey);
    case WM_API_VALIDATE_AUTH:
      return WMApiValidateAuth();
    case WM_API_GET_TOKEN:
      return WMApiGetToken(static_cast<platform::WindowId>(message.wParam), false);
    default:
      return;
  }
}

void TApiRoutingKrellClient::WMApiAddAccount(platform::Message& message) {
  LogKrell("WMApiAddAccount");
  IDataFeedManager* const dataFeed = g_DataFeeder;
  auto account = message.Take<TApiAddAcount>();
  if (!dataFeed || !account) return;
  // Copied before the move below, which gives the record away. AccountReturn needs both names for
  // Follow, as TApiAccountResponse has a broker number but no broker name.
  m_strBroker = account->strBrokerName;
  m_strAccount = account->strAccount;
  ApiKeyAddAccount(*dataFeed, std::move(*account));
}

void TApiRoutingKrellClient::AskStatus(int32_t nRequestID) {
  if (IDataFeedManager* const dataFeed = g_DataFeeder) ApiKeyGetAccountStatus(*dataFeed, nRequestID);
}

void TApiRoutingKrellClient::ProceProcessMessageReturn(platform::Message& message) {
  CallTimed([&] { return "TApiRoutingKrellClient.ProceProcessMessageReturn : " + MessageName(message.id); },
            kSlowMessage, PerformanceLogType::pltKestro, [&] { DispatchReturn(message); });
}

void TApiRoutingKrellClient::DispatchReturn(platform::Message& message) {
  // Each Take asks for one type of record, so a new kind of answer needs a line of its own here; a
  // message with none of these records is ignored.
  if (auto accounts = message.Take<std::vector<TApiAcountInfo>>()) {
    // Must come before the next line, which moves the list away.
    SyncPendingRequests(*accounts, false);
    return TellAccountManager(WM_API_ROUTING_ACCOUNT_LIST_RETURN, std::move(*accounts));
  }
  if (const auto answer = message.Take<TApiAccountRequest>()) return AccountStatusReturn(*answer);
  if (auto result = message.Take<TApiKeyRSAResult>()) return GenerateRSAKeyReturn(std::move(*result));
  if (auto response = message.Take<TApiAccountResponse>()) {
    // This one reaches the account manager as the whole record, while the others are reduced to a
    // text and a code.
    if (message.id == WM_API_ROUTING_STATUS_DORNVALERERIZE)
      return TellAccountManager(message.id, std::move(*response));
    AccountReturn(message.id, *response);
  }
}

void TApiRoutingKrellClient::AccountReturn(uint32_t nMessage, const TApiAccountResponse& response) {
  // The response has only a flag, but the account manager is told a status number, as the REST
  // client does with real ones. Success becomes 200 with an empty text, failure 404 with the
  // message.
  const int64_t code = response.bStatus ? 200 : 404;
  const bool isNew = nMessage == WM_API_ROUTING_ACCOUNT_ADD_RETURN;
  if (isNew) {
    LogApi(RecordText("TApiRoutingClient.RestAddAccountDone: Status = ", response.bStatus,
                      " RequestID= ", response.nRequestID));
  } else if (nMessage == WM_API_ROUTING_UPDATE_ACCOUNT_NAME_RETURN) {
    LogKrell(RecordText("UpdateAccountReturn: UPDATE_REQUEST RESPONSE = ", code, " , ", response.strMessage));
  } else {
    const bool isCancel = nMessage == WM_API_ROUTING_CANCEL_REQUEST_RETURN;
    LogKrell(RecordText(isCancel ? "CancelAccountRequestReturn: CANCEL_REQUEST Success="
                                 : "DeleteAccountRequestReturn: DELETE_REQUEST Success=",
                        response.bStatus ? -1 : 0));
  }
  if (response.bStatus && (isNew || nMessage == WM_API_ROUTING_UPDATE_ACCOUNT_NAME_RETURN))
    Follow(m_strBroker, m_strAccount, response.nRequestID);
  TellAccountManager(nMessage, response.bStatus ? std::string() : response.strMessage, code);
}

// The longer a request takes, the less often it is asked for.
void TApiRoutingKrellClient::AccountStatusReturn(const TApiAccountRequest& Answer) {
  if (!Answer.bStatus) return LogKrell("AccountStatusReturn: GET_ACCOUNT_STATUS : Failed response");
  // With an interval of 500 ms the first such answer gives max(1000, 20000), so 20 seconds; the
  // next ones give 20.5 seconds, 21 seconds and so on.
  if (StatusAnswered(Answer))
    m_ReqAccountTimer.SetInterval(std::max(m_ReqAccountTimer.Interval() + kPollInterval, kLeastPause));
}

void TApiRoutingKrellClient::GenerateRSAKeyReturn(TApiKeyRSAResult result) {
  constexpr int32_t kMostAttempts = 5;
  if (result.bStatus) {
    m_nAttemptsGenerateRSAKey = 0;
    return TellAccountManager(WM_API_ROUTING_RSA_REQUEST_RETURN, std::move(result));
  }
  IDataFeedManager* const dataFeed = g_DataFeeder;
  // Starting from 0, five failures are each followed by another try and the sixth ends it, so a
  // key is asked for six times at most. The count belongs to the client and not to a broker, and
  // only a success sets it back to 0.
  if (m_nAttemptsGenerateRSAKey >= kMostAttempts || !dataFeed) return;
  ++m_nAttemptsGenerateRSAKey;
  ApiKeyGenerateRSAKey(*dataFeed, result.akrRequest);
}

}  // namespace kestro
