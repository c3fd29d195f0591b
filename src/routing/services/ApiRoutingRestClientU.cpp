/*
 * Turns messages about linked accounts into HTTPS requests, sends them one at a time and tells the
 * account manager the outcome. Dispatch queues a message in m_lstRequests; ProcessNextRequest gets
 * a token, lets MakeCall build the request and starts it, and the callback runs OnRestRequestDone
 * before it moves on to the next. m_Processing points to the operation under way and m_ReqAccount
 * holds what its answer will not repeat, so both must stay unchanged until the answer is handled.
 * When a token is needed the queue waits for AuthTokenReady, and when none can be had
 * RefuseRequests empties it.
 */
#include <algorithm>
#include <array>
#include <limits>
#include <nlohmann/json.hpp>
#include <optional>
#include <utility>

#include "background/FilesThreadU.h"
#include "background/RestRequestU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "routing/services/AccountManagerU.h"
#include "routing/services/ApiRoutingClientU.h"

namespace kestro {
namespace {

using enum TApiAuthResult;
using platform::HttpsAnswer;
using platform::HttpsRequest;
using platform::PercentEncode;

// Also what GetRateLimitInterval returns when the headers do not tell enough.
constexpr uint32_t kPollInterval = 2'000;       // ms
constexpr int64_t kPatience = 120'000'000'000;  // ns
constexpr int64_t kSlowMessage = 100'000'000;   // ns

std::string MessageName(uint32_t message) { return GetWindowMessageName(static_cast<int32_t>(message)); }

void LogEnqueued(uint32_t message) {
  LogApi("TApiRoutingClient.EnqueueRequest: Message=" + MessageName(message));
}

// A body is never logged: it may hold what was sent.
std::string Describe(const HttpsAnswer& answer) {
  return " StatusCode=" + std::to_string(answer.status) +
         " ResponseSize=" + std::to_string(answer.body.size());
}

std::optional<int32_t> IntegerOf(const std::string& body, const char* name) {
  // With exceptions switched off, a malformed body becomes a discarded value, which is no object
  // and so ends as nothing found.
  const auto json = nlohmann::json::parse(body, nullptr, false);
  const auto found = json.is_object() ? json.find(name) : json.end();
  if (found == json.end() || !found->is_number_integer()) return std::nullopt;
  const auto number = found->get<int64_t>();
  // A number that does not fit is treated as missing and not cut short: 3000000000 gives nothing.
  return std::in_range<int32_t>(number) ? std::optional(static_cast<int32_t>(number)) : std::nullopt;
}

// What the user is told of a refusal.
std::string GetErrorMessage(const HttpsAnswer& answer) {
  constexpr TCodeName kTexts[] = {{102, "NoAccountFound"},
                                  {103, "AccountHasSubaccounts"},
                                  {110, "RepeatedRequest"},
                                  {111, "InvalidAccountFormat"},
                                  {112, "RequestNotFound"},
                                  {114, "DatabaseFailure"},
                                  {117, "AccountAlreadyRegisteredOnBroker"}};
  // {"code":110} selects "RepeatedRequest". Without a readable code -1 is looked up, which is not
  // in the table, so the generic text is used; this also serves for a body that is no JSON.
  const int32_t code = IntegerOf(answer.body, "code").value_or(-1);
  return TTranslator::Translate("ApiRoutingClientU", CodeToName(kTexts, code, "GenericError"));
}

// Requests to the service. Parameters are part of the address, unless something is posted.

struct TCall {
  HttpsRequest Request;
  std::string strLog = ": AuthOK";     // behind the name of the operation
  TApiAccountRequest ReqAccount = {};  // the request to link an account that this is about
};

TCall AddAccount(const TApiAddAcount& a, HttpsRequest post) {
  const std::string broker = std::to_string(a.nBroker);
  // The answer to an added account is read only for its requestId, so the names that Follow needs
  // travel with the call and end up in m_ReqAccount.
  TApiAccountRequest account{.strBroker = a.strBrokerName, .strAccount = a.strAccount};
  if (a.atAccountType == TApiAccountType::atDefault) {
    SetRestBody(post, {{"document", a.strDocument},
                       {"broker", broker},
                       {"account", a.strAccount},
                       {"name", a.strName},
                       {"email", a.strEmail}});
    return {std::move(post),
            " document=" + MaskDocument(a.strDocument) + " broker=" + broker + " account=" + a.strAccount +
                " name=" + a.strName + " email=" + a.strEmail,
            std::move(account)};
  }
  // These items hold the credentials. The log text below therefore names only the broker, and the
  // other branch masks the document.
  TRestItems items{{"broker", broker},
                   {"apiId", a.strKey},
                   {"apiSecret", a.strSecret},
                   {"apiPassphrase", a.strPassphrase},
                   {"accessKey", std::to_string(a.nAlgorithmID)}};
  // A description of nothing but blanks is left out altogether; any other is sent as typed,
  // without trimming.
  if (!Trim(a.strDescription).empty()) items.emplace_back("description", a.strDescription);
  SetRestBody(post, items);
  return {std::move(post), " RERIZE broker=" + broker, std::move(account)};
}

TCall LearningVideo(const TTriggerLearningRequest& request, HttpsRequest post) {
  std::string agents;
  for (const int32_t agent : request.arrAgents)
    agents += (agents.empty() ? "" : ", ") + std::to_string(agent);
  agents = "[" + agents + "]";
  // Only numbers are put in here, so nothing needs escaping. Trigger 1, language 0 and agents 3
  // and 7 give {"triggerTypeId":"1","languageId":"0","listAgentId":[3, 7]}: the two codes as
  // texts, the agents as numbers. No agents give [].
  post.body = R"({"triggerTypeId":")" + std::to_string(static_cast<int>(request.tttTrigger)) +
              R"(","languageId":")" + std::to_string(static_cast<int>(request.plLang)) +
              R"(","listAgentId":)" + agents + "}";
  post.contentType = "application/json; charset=UTF-8";
  return {std::move(post), ": TriggerID=" + TriggerLearningTypeToString(request) + " Language=" +
                               std::string(LanguageToCode(request.plLang)) + " Agents=" + agents};
}

// Nothing when the message lacks its record.
std::optional<TCall> MakeCall(platform::Message& message) {
  // Read anew for each call, so a changed host applies from the next request on without a restart.
  const std::string host = RegReadStringPath(RegistryPaths().strPreferencesKey, "ApiAccountHost", "");
  const TFilesThread* const files = g_FilesThread;
  const std::string user = PercentEncode(files ? files->GetLoginUserKey() : "");
  const std::string own = "accounts/" + user;
  // The method stays empty for what is read as well as for what is posted; only PATCH and DELETE
  // are named.
  const auto request = [&](const std::string& path, const char* method = "") {
    HttpsRequest made = RestRequest("https://" + host + "/" + path);
    made.method = method;
    return made;
  };
  switch (message.id) {
    case WM_API_ROUTING_GET_BROKER_LIST:
      return TCall{request("brokers/" + user + "?protocol=1")};
    case WM_API_ROUTING_GET_ACCOUNT_LIST:
      return TCall{request(own)};
    case WM_API_ROUTING_GET_ACCOUNT_STATUS:
      // The number is also kept in ReqAccount, because an answer of 204 or 404 is still reported
      // for this request by RestAccountStatus.
      return TCall{.Request = request("accounts/request/" + std::to_string(message.wParam)),
                   .ReqAccount = {.nRequestID = static_cast<int32_t>(message.wParam)}};
    case WM_API_ROUTING_ADD_ACCOUNT:
      if (const auto r = message.Take<TApiAddAcount>()) return AddAccount(*r, request(own));
      return std::nullopt;
    case WM_API_GET_LEARNING_VIDEO:
      if (const auto r = message.Take<TTriggerLearningRequest>())
        return LearningVideo(*r, request("learning-practice/listTriggers"));
      return std::nullopt;
    case WM_API_ROUTING_UPDATE_ACCOUNT_NAME:
      if (const auto r = message.Take<TApiUpdateAccountName>()) {
        TCall call{request(own + "/" + PercentEncode(r->strAccount) + "?name=" + PercentEncode(r->strNewName),
                           "PATCH"),
                   ": account=" + r->strAccount + " name=" + r->strNewName};
        call.Request.body = "";
        call.Request.contentType = "application/json; charset=UTF-8";
        return call;
      }
      return std::nullopt;
  }
  // Whatever has no case above is taken for one of the three cancellations, and the last of them
  // is reached by elimination. A new row in kOperations needs its own case, or it ends up here.
  const auto r = message.Take<TApiCancelAccount>();
  if (!r) return std::nullopt;
  const std::string id = std::to_string(r->nRequestID), broker = std::to_string(r->nBrokerID);
  const std::string account = PercentEncode(r->strAccount);
  if (message.id == WM_API_ROUTING_CANCEL_REQUEST) {
    return TCall{request(own + "?broker=" + broker + "&account=" + account, "DELETE"),
                 " broker=" + broker + " account=" + r->strAccount};
  }
  if (message.id == WM_API_ROUTING_DELETE_REQUEST)
    return TCall{request("accounts/request/" + id, "DELETE"), " RequestID = " + id};
  return TCall{request(own + "/" + account + "?environmentId=" + std::to_string(r->nEnvironmentID), "DELETE"),
               " account=" + r->strAccount};
}

}  // namespace

uint32_t GetRateLimitInterval(const HttpsAnswer& answer) {
  // Gives nothing for a header that is absent or no number, since an empty text is no number
  // either.
  const auto number = [&](const char* name) { return TextToInt64(answer.Header(name).value_or("")); };
  const std::optional<int64_t> now =
      platform::SecondsOfHttpDate(std::string(answer.Header("Date").value_or("")));
  const int64_t reset = number("X-RateLimit-Reset").value_or(-1);
  // All three headers are needed. The reset time is compared with the Date of the same answer, so
  // a wrong clock on this computer does not matter.
  if (!now || reset < 0 || !answer.Header("X-RateLimit-Remaining")) return kPollInterval;
  // Spreads what is left over the time until the reset. If that is 59 seconds after Date, seconds
  // is 60: with 7 requests left the pause is 60 / 6 = 10 seconds, with none left the full 60. An
  // unreadable count is taken as 30.
  const int64_t left = number("X-RateLimit-Remaining").value_or(30), seconds = reset + 1 - *now;
  // Keeps the division below from dividing by zero.
  if (left == 1) return kPollInterval;
  const int64_t pause = left == 0 ? seconds : seconds / (left - 1);
  // A reset that has already passed gives a negative or zero pause, which is raised to 2 seconds.
  // The upper bound of 2147483 seconds keeps the product in milliseconds within 32 bits.
  return static_cast<uint32_t>(std::clamp<int64_t>(pause, 2, std::numeric_limits<int32_t>::max() / 1000) *
                               1000);
}

// One row for each message that becomes a request. An nReturn of 0 marks an operation that only
// asks for something, and RefuseRequests relies on that. A row with a single good status repeats
// it, because a place left unfilled would be 0 and count as good.
struct TApiRoutingRestClient::TOperation {
  uint32_t nMessage;
  std::string_view strHandler;
  // Of those that change something: how the account manager hears of the outcome, and which statuses are
  // good.
  uint32_t nReturn = 0;
  std::string_view strDone = {};
  std::array<int, 2> arSuccess = {};

  std::string Name() const {
    const bool isVideo = nMessage == WM_API_GET_LEARNING_VIDEO;
    return (isVideo ? "TApiRoutingRestClient." : "TApiRoutingClient.") + std::string(strHandler);
  }
};

const TApiRoutingRestClient::TOperation* TApiRoutingRestClient::FindOperation(uint32_t nMessage) {
  static constexpr TOperation kOperations[] = {
      {WM_API_ROUTING_GET_BROKER_LIST, "WMApiGetBrokerList"},
      {WM_API_ROUTING_GET_ACCOUNT_LIST, "WMApiGetAccountList"},
      {WM_API_ROUTING_GET_ACCOUNT_STATUS, "WMApiGetAccountStatus"},
      {WM_API_GET_LEARNING_VIDEO, "WMApiGetLearningVideo"},
      {WM_API_ROUTING_ADD_ACCOUNT,
       "WMApiAddAccount",
       WM_API_ROUTING_ACCOUNT_ADD_RETURN,
       "OnRestRequestDone: ADD_ACCOUNT",
       {200, 200}},
      {WM_API_ROUTING_CANCEL_REQUEST,
       "WMApiCancelRequest",
       WM_API_ROUTING_CANCEL_REQUEST_RETURN,
       "OnRestRequestDone: CANCEL_REQUEST",
       {200, 200}},
      {WM_API_ROUTING_DELETE_REQUEST,
       "WMApiDeleteRequest",
       WM_API_ROUTING_DELETE_REQUEST_RETURN,
       "OnRestRequestDone: DELETE_REQUEST",
       {204, 204}},
      {WM_API_ROUTING_CANCEL_ACTIVE_ACCOUNT,
       "WMApiCancelActiveAccount",
       WM_API_ROUTING_CANCEL_ACTIVE_ACCOUNT_RETURN,
       "OnRestRequestDone: CANCEL_ACTIVE_ACCOUNT_REQUEST",
       {200, 204}},
      {WM_API_ROUTING_UPDATE_ACCOUNT_NAME,
       "WMAPiUpdateAccountName",
       WM_API_ROUTING_UPDATE_ACCOUNT_NAME_RETURN,
       "RestUpdateAccountNameDone: UPDATE_ACCOUNT_NAME",
       {204, 204}},
  };
  // The rows are static, so m_Processing may keep a pointer to one. Dispatch queues only messages
  // found here, which is why later lookups of queued messages do not check for nullptr.
  const auto found = std::ranges::find(kOperations, nMessage, &TOperation::nMessage);
  return found == std::end(kOperations) ? nullptr : found;
}

TApiRoutingRestClient::TApiRoutingRestClient()
    : TApiRoutingClient("TApiRoutingRestClient", "TApiRoutingClient", {kPollInterval, kPatience}) {}

TApiRoutingRestClient::~TApiRoutingRestClient() {
  // The callback holds this object, so a request still under way must not outlive it. 0 means that
  // there is none.
  if (m_Request != 0) platform::CancelHttps(m_Request);
}

void TApiRoutingRestClient::ProcessMessage(platform::Message& message) {
  CallTimed([&] { return "TApiRoutingClient.ProcessMessage : " + MessageName(message.id); }, kSlowMessage,
            PerformanceLogType::pltKestro, [&] { Dispatch(message); });
}

void TApiRoutingRestClient::Dispatch(platform::Message& message) {
  switch (message.id) {
    case WM_API_SET_LOGIN_INFO:
      AskForTokenAgain();
      // Gives an account list request that RefuseRequests has kept its next chance.
      return ProcessNextRequest();
    case WM_API_VALIDATE_AUTH:
      // Drops what is waiting; a request already under way goes on and its answer is still
      // handled.
      m_lstRequests.clear();
      m_bNeedsToken = false;
      return WMApiValidateAuth();
    case WM_API_GET_TOKEN:
    case WM_API_GET_TOKEN_FROM_DEV:
      return WMApiGetToken(static_cast<platform::WindowId>(message.wParam),
                           message.id == WM_API_GET_TOKEN_FROM_DEV);
    case WM_REQUEST_API_AUTH_TOKEN_RESPONSE:
      // Goes straight to the token manager and not into the queue, which may itself be waiting for
      // this very answer.
      if (const auto answer = message.Take<TApiTokenResponse>()) {
        if (TApiAuthManager* const manager = g_ApiAuthManager) manager->OnRestRequestDone(*answer);
      }
      return;
    default:
      if (const TOperation* const operation = FindOperation(message.id))
        EnqueueRequest(*operation, std::move(message));
  }
}

// Requests wait for the one before, and for a token.

void TApiRoutingRestClient::EnqueueRequest(const TOperation& operation, platform::Message message) {
  // One that waits already will bring the same answer.
  const bool isKnown =
      !message.payload && std::ranges::any_of(m_lstRequests, [&](const platform::Message& other) {
        // Two waiting questions about request 12 become one, while 12 and 13 both stay. Messages
        // with a payload are never merged, and the request under way is no longer in the list, so
        // asking for it again does queue another.
        return other.id == message.id && other.wParam == message.wParam;
      });
  // This only writes to the log. Whether the request can start is decided in ProcessNextRequest.
  if (m_Processing || m_bNeedsToken || m_bValidating) {
    LogApi("TApiRoutingClient.CanProcess: ProcessingMessage=" +
           MessageName(m_Processing ? m_Processing->nMessage : WM_API_VALIDATE_AUTH));
    LogEnqueued(message.id);
    if (message.id != WM_API_ROUTING_GET_ACCOUNT_STATUS) LogApi(operation.Name() + ": CanProcess=False");
  }
  if (!isKnown) m_lstRequests.push_back(std::move(message));
  ProcessNextRequest();
}

void TApiRoutingRestClient::ProcessNextRequest() {
  // Goes round again only when a message lacked its record; otherwise a started request sets
  // m_Processing and ends the loop. The message stays at the front until there is a token, so that
  // waiting for one does not lose it.
  while (!m_Processing && !m_lstRequests.empty()) {
    TApiAuthManager* const manager = g_ApiAuthManager;
    TSecretText token;
    const TApiAuthResult result = manager ? manager->GetToken(token) : aarAuthError;
    const TOperation& operation = *FindOperation(m_lstRequests.front().id);
    if (result == aarNeedToken) {
      // Only the first wait is logged: the flag is already set on later calls, and the request
      // stays queued in either case.
      if (std::exchange(m_bNeedsToken, true) || m_bValidating) return;
      LogEnqueued(operation.nMessage);
      return LogApi(operation.Name() + ": NeedToken");
    }
    m_bNeedsToken = false;
    // Refuses the whole queue and leaves the loop, so a request that is kept there is not tried
    // again at once.
    if (result != aarAuthOK) return RefuseRequests(result);

    platform::Message message = std::move(m_lstRequests.front());
    m_lstRequests.pop_front();
    std::optional<TCall> call = MakeCall(message);
    if (!call) continue;
    // This replaces the whole list of headers. The token is put in as it is, so it has to be a
    // complete header line like the one after it.
    call->Request.headers = {
        token, "Accept-Language: " + std::string(LanguageToCode(TTranslator::CurrentLanguage()))};
    m_Processing = &operation;
    m_ReqAccount = std::move(call->ReqAccount);
    // The result is stored after StartHttps returns, so the callback that resets m_Request has to
    // run later than that.
    m_Request = platform::StartHttps(std::move(call->Request), [this](const HttpsAnswer& answer) {
      m_Request = 0;
      CallReported(this, "TApiRoutingClient.OnRestRequestDone: Error=", [&] { OnRestRequestDone(answer); });
      // Cleared only after the answer is handled: OnRestRequestDone reads it, and a request queued
      // from within the handling must find it set, so that it waits and leaves m_ReqAccount alone.
      m_Processing = nullptr;
      ProcessNextRequest();
    });
    LogApi(operation.Name() + call->strLog);
  }
}

// No token will come. What only asks for something is dropped, but the accounts are asked for once there is a
// login.
void TApiRoutingRestClient::RefuseRequests(TApiAuthResult result) {
  constexpr int64_t kForbidden = 403;
  // The list is taken out first because the loop may put a request back into it.
  for (platform::Message& message : std::exchange(m_lstRequests, {})) {
    const TOperation& operation = *FindOperation(message.id);
    if (operation.nReturn != 0) {
      LogApi(operation.Name() + ": " + ApiAuthResultToString(result));
      // The 403 is made up here, as nothing was sent; it lets the account manager treat the
      // refusal like any failed change.
      TellAccountManager(operation.nReturn, std::string(), kForbidden);
    } else if (message.id == WM_API_ROUTING_GET_ACCOUNT_LIST && result == aarAuthFailed) {
      LogApi(operation.Name() + ": Not Has Credentials");
      m_lstRequests.push_back(std::move(message));
    }
  }
}

void TApiRoutingRestClient::AuthTokenReady(TApiAuthResult aarAuthResult, const std::string& strMessage) {
  m_bNeedsToken = false;
  TApiRoutingClient::AuthTokenReady(aarAuthResult, strMessage);
  if (aarAuthResult == aarAuthOK) {
    LoadFromReg();
    ProcessNextRequest();
  } else if (!m_Processing) {
    // With a request still under way nothing is refused yet: its callback calls
    // ProcessNextRequest, which asks for a token again and refuses the rest if there is none.
    RefuseRequests(aarAuthResult);
  }
}

void TApiRoutingRestClient::AskStatus(int32_t nRequestID) {
  // Takes the same way as a message from outside, so it waits its turn, and without a payload it
  // is merged with an equal question that is already waiting.
  platform::Message question{.id = WM_API_ROUTING_GET_ACCOUNT_STATUS, .wParam = nRequestID};
  ProcessMessage(question);
}

// Answers

void TApiRoutingRestClient::OnRestRequestDone(const HttpsAnswer& answer) {
  const TOperation& operation = *m_Processing;
  switch (operation.nMessage) {
    case WM_API_ROUTING_GET_BROKER_LIST:
      return RestGetBrokerListDone(answer);
    case WM_API_ROUTING_GET_ACCOUNT_LIST:
      return RestGetAccountListDone(answer);
    case WM_API_ROUTING_GET_ACCOUNT_STATUS:
      return RestAccountStatus(answer);
    case WM_API_GET_LEARNING_VIDEO:
      return;
  }
  // Only operations that change something get this far, so nReturn and arSuccess are filled in.
  const bool good = std::ranges::count(operation.arSuccess, answer.status) != 0;
  LogApi("TApiRoutingClient." + std::string(operation.strDone) + Describe(answer));
  // Comes before the account manager is told, so the new request is already being followed when it
  // hears of the success.
  if (good && operation.nMessage == WM_API_ROUTING_ADD_ACCOUNT) RestAddAccountDone(answer);
  TellAccountManager(operation.nReturn, good ? std::string() : GetErrorMessage(answer), answer.status);
}

void TApiRoutingRestClient::RestAddAccountDone(const HttpsAnswer& answer) {
  const std::optional<int32_t> id = IntegerOf(answer.body, "requestId");
  // Without an id there is nothing to follow, but the caller still reports the account as added.
  if (!id) return LogError("TApiRoutingClient.RestAddAccountDone Error=No requestId");
  Follow(m_ReqAccount.strBroker, m_ReqAccount.strAccount, *id);
}

namespace {

// Whether the answer could be read.
template <class Read>
bool ReadAnswer(std::string_view name, const HttpsAnswer& answer, Read&& read) {
  // The readers throw on a bad text; here that becomes false, with the exception and the size of
  // the answer in the log. What the reader was filling may then be half done, so callers use it
  // only after true.
  return platform::Guard(read, [&] {
    LogApi("TApiRoutingClient.OnRestRequestDone: " + std::string(name) + " EXCEPTION=\"" +
           CurrentExceptionText() + "\"" + Describe(answer));
  });
}

}  // namespace

void TApiRoutingRestClient::RestGetBrokerListDone(const HttpsAnswer& answer) {
  std::vector<TApiBrokerInfo> brokers;
  const bool good = answer.status == 200;
  if (good && ReadAnswer("GET_BROKER_LIST", answer, [&] { brokers = ApiBrokerListFromJSON(answer.body); })) {
    LogApi("TApiRoutingClient.OnRestRequestDone: GET_BROKER_LIST Size List: " +
           std::to_string(brokers.size()));
    return TellAccountManager(WM_API_ROUTING_BROKER_LIST_RETURN, std::move(brokers));
  }
  // An answer of 200 that could not be read has been logged by ReadAnswer already.
  if (!good) LogApi("TApiRoutingClient.OnRestRequestDone: GET_BROKER_LIST" + Describe(answer));
  TellAccountManager(WM_API_ROUTING_BROKER_LIST_RETURN, GetErrorMessage(answer));
}

void TApiRoutingRestClient::RestGetAccountListDone(const HttpsAnswer& answer) {
  std::vector<TApiAcountInfo> accounts;
  if (answer.status != 200)
    LogApi("TApiRoutingClient.OnRestRequestDone: GET_ACCOUNT_LIST" + Describe(answer));
  // Both mean that the user has no accounts: the account manager gets an empty list and no error.
  const bool none = answer.status == 204 || answer.status == 404;
  const bool good = none || (answer.status == 200 && ReadAnswer("GET_ACCOUNT_LIST", answer, [&] {
                               accounts = ApiAccountListFromJSON(answer.body);
                             }));
  if (!good) return TellAccountManager(WM_API_ROUTING_ACCOUNT_LIST_RETURN, GetErrorMessage(answer));
  SyncPendingRequests(accounts, true);
  TellAccountManager(WM_API_ROUTING_ACCOUNT_LIST_RETURN, std::move(accounts));
}

void TApiRoutingRestClient::RestAccountStatus(const HttpsAnswer& answer) {
  // The interval only grows here: at 10 seconds, an answer that would allow 2 leaves it at 10.
  m_ReqAccountTimer.SetInterval(std::max(m_ReqAccountTimer.Interval(), GetRateLimitInterval(answer)));
  const bool unknown = answer.status == 204 || answer.status == 404;
  // Kept apart from status, which a reader that throws may have partly filled. This copy has only
  // the number of the request.
  const TApiAccountRequest undecided{.nRequestID = m_ReqAccount.nRequestID};
  TApiAccountRequest status = undecided;
  const bool good = answer.status == 200 && ReadAnswer("GET_ACCOUNT_STATUS", answer, [&] {
                      ApiAccountRequestUpdateFromJSON(status, answer.body);
                    });
  if (answer.status != 200) {
    LogApi((unknown ? "TApiRoutingClient.RestAccountStatus: GET_ACCOUNT_STATUS"
                    : "TApiRoutingClient.OnRestRequestDone: GET_ACCOUNT_STATUS") +
           Describe(answer));
  }
  // A status that could not be had is reported as a failed account list. An unknown request is no
  // error and is not reported.
  if (!good && !unknown) TellAccountManager(WM_API_ROUTING_ACCOUNT_LIST_RETURN, GetErrorMessage(answer));
  // Called whatever the outcome was; without a readable status the request counts as not yet
  // decided.
  StatusAnswered(good ? status : undecided);
}

}  // namespace kestro
