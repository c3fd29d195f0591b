/*
 * Turns requests about API-trading accounts into posts to the files thread, and its answers into
 * calls of the subscribers. Answers come back as window messages: ProcessMessage times them,
 * Dispatch picks the record out by message, keeps what has to last and passes it on through
 * Notify. A change that succeeded asks for the account list again, so that the lists come from the
 * service and are not patched here.
 */
#include "routing/services/AccountManagerU.h"

#include "datafeed/IDataFeedManager.h"
#include "logging/ExceptionObjectU.h"
#include "net/LoginManagerU.h"
#include "records/RecordText.h"
#include "routing/client/RoutingRequests.h"

namespace kestro {
namespace {

// By HTTP status: 204 gives Success, 403 NotAuthorized, 404 or 500 Failure. So does 0, which
// TellAccountManager sends when no status is given.
TApiReturnCode CodeOfStatus(int64_t status) {
  if (status >= 200 && status <= 299) return TApiReturnCode::Success;
  return status >= 401 && status <= 403 ? TApiReturnCode::NotAuthorized : TApiReturnCode::Failure;
}

}  // namespace

// From here on TellAccountManager finds the window. m_Window is the last member, so the lists and
// subscribers that its messages touch are made before it and go after it.
TAccountManager::TAccountManager()
    : m_Window([this](platform::Message& message) { ProcessMessage(message); }) {
  g_AccountManagerHandle = m_Window.Id();
}

// Cleared before the window goes, so that later reports are dropped in TellAccountManager.
TAccountManager::~TAccountManager() { g_AccountManagerHandle = 0; }

void TAccountManager::RefreshBrokerList() {
  SafePostThreadMessage(g_nFilesThreadID, WM_API_ROUTING_GET_BROKER_LIST);
}
void TAccountManager::RefreshAccountList() {
  SafePostThreadMessage(g_nFilesThreadID, WM_API_ROUTING_GET_ACCOUNT_LIST);
}

void TAccountManager::GenerateRSAKey(TApiKeyRSARequest Request) {
  if (IDataFeedManager* const dataFeed = g_DataFeeder) ApiKeyGenerateRSAKey(*dataFeed, Request);
}

bool TAccountManager::NeedLogin() const {
  if (m_Auth == TApiAuthResult::aarAuthError) return true;
  const LoginRec login = GetCurrentLogin();
  // Once a token was granted the stored login no longer counts; before that, a missing name or
  // password is enough to ask the user.
  return !m_bLoginSet && (login.strLogin.empty() || !login.HasPassword());
}

void TAccountManager::ProcessMessage(platform::Message& message) {
  constexpr int64_t kSlowMessage = 100'000'000;  // ns
  const auto name = [&] {
    return "TAccountManager.ProcessMessage : " + GetWindowMessageName(static_cast<int32_t>(message.id));
  };
  CallTimed(name, kSlowMessage, PerformanceLogType::pltKestro, [&] { Dispatch(message); });
}

void TAccountManager::Dispatch(platform::Message& message) {
  // A failure comes as a text in place of the record. It is taken first; the list asked for below
  // is then null, which codeOf turns into Failure.
  const std::unique_ptr<std::string> error = message.Take<std::string>();
  const std::string text = error ? *error : "";
  const auto codeOf = [](const auto& list) {
    return list ? TApiReturnCode::Success : TApiReturnCode::Failure;
  };
  switch (message.id) {
    case WM_API_ROUTING_BROKER_LIST_RETURN:
      // Replaced also on failure: BrokerInfoList() is null from then on, until a later answer
      // brings a list.
      m_lstBrokerInfo = message.Take<std::vector<TApiBrokerInfo>>();
      return Notify("TAccountManager.NotifyBrokerList:", [&](IApiRoteamentoNotifiable& subscriber) {
        subscriber.OnApiBrokerList(m_lstBrokerInfo.get(), codeOf(m_lstBrokerInfo), text);
      });
    case WM_API_ROUTING_ACCOUNT_LIST_RETURN:
      m_lstAccountInfo = message.Take<std::vector<TApiAcountInfo>>();
      return Notify("TAccountManager.NotifyAccountList", [&](IApiRoteamentoNotifiable& subscriber) {
        subscriber.OnApiAccountList(m_lstAccountInfo.get(), codeOf(m_lstAccountInfo), text);
      });
    case WM_API_ROUTING_ACCOUNT_ADD_RETURN:
    case WM_API_ROUTING_CANCEL_REQUEST_RETURN:
    case WM_API_ROUTING_DELETE_REQUEST_RETURN:
    case WM_API_ROUTING_CANCEL_ACTIVE_ACCOUNT_RETURN:
    case WM_API_ROUTING_UPDATE_ACCOUNT_NAME_RETURN:
      return ProcessRequestReturn(message.id, message.wParam, text);
    case WM_API_ROUTING_STATUS_DORNVALERERIZE:
      // Nobody is told; it is kept for whoever asks through DornvaleRerizeStatus().
      m_pDornvaleRerizeStatus = message.Take<TApiAccountResponse>();
      return;
    case WM_API_ROUTING_RSA_REQUEST_RETURN:
      if (const auto result = message.Take<TApiKeyRSAResult>()) {
        Notify("TAccountManager.NotifyRSAKeyReturn:",
               [&](IApiRoteamentoNotifiable& subscriber) { subscriber.OnApiRSAKey(*result); });
      }
      return;
    case WM_API_VALIDATE_AUTH_RETURN:
      m_Auth = static_cast<TApiAuthResult>(message.wParam);
      // Any result but aarAuthOK takes the mark back, so NeedLogin() looks at the stored login
      // again.
      m_bLoginSet = m_Auth == TApiAuthResult::aarAuthOK;
      return Notify("TAccountManager.NotifyAuthResult:",
                    [&](IApiRoteamentoNotifiable& subscriber) { subscriber.OnApiAuthResult(m_Auth, text); });
    case WM_API_ROUTING_STATUS_RETURN:
      return RefreshAccountList();
    default:
      return;
  }
}

// An addition with 201 is announced with the fixed text, and the list is asked for. A removal with
// 200 leads to the new list alone; with 403 subscribers hear NotAuthorized and the text that came,
// and the list stays as it is.
void TAccountManager::ProcessRequestReturn(uint32_t nMessage, int64_t nStatus, const std::string& strText) {
  const TApiReturnCode code = CodeOfStatus(nStatus);
  const bool adds = nMessage == WM_API_ROUTING_ACCOUNT_ADD_RETURN;
  const bool done = code == TApiReturnCode::Success;
  // Of a removal the new list tells enough.
  if (!done || adds || nMessage == WM_API_ROUTING_UPDATE_ACCOUNT_NAME_RETURN) {
    const std::string text = done && adds ? "Sua solicitação foi cadastrada com sucesso." : strText;
    Notify("TAccountManager.NotifyAccountRequest:",
           [&](IApiRoteamentoNotifiable& subscriber) { subscriber.OnApiAccountRequest(code, text); });
  }
  if (done) RefreshAccountList();
}

template <class Call>
void TAccountManager::Notify(std::string_view strWhere, Call&& call) {
  // What a subscriber throws is reported with its place in the list and its class, since the same
  // call goes to many.
  const auto report = [&](const TFailedSubscriber& failed) {
    TExceptionObject::SilentException(
        this, RecordText(strWhere, " nIndex=", failed.nIndex, " Class=", failed.strName, " Exception=\"",
                         failed.strError, "\""));
  };
  m_lstSubscribers.Notify({.Order = TNotifyOrder::FirstToLast, .evFailed = report}, call);
}

void CreateAccountManager() {
  if (!g_AccountManager) g_AccountManager = new TAccountManager;
}
// The pointer is null before the destructor runs, and a second call deletes nothing.
void DestroyAccountManager() { delete g_AccountManager.exchange(nullptr); }

}  // namespace kestro
