#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/ListSubscriberU.h"
#include "platform/Thread.h"
#include "records/LoginRecords.h"
#include "routing/services/ApiAuthU.h"
#include "routing/services/ApiRoutingDataTypesU.h"

namespace kestro {

enum class TApiReturnCode : uint8_t { Success, NotAuthorized, Failure };

// Hears of API-trading accounts. What is handed over is valid during the call only; a null list: there is
// none, and the text says why.
class IApiRoteamentoNotifiable {
 public:
  virtual void OnApiAccountList(const std::vector<TApiAcountInfo>* List, TApiReturnCode Code,
                                const std::string& Text) = 0;
  virtual void OnApiBrokerList(const std::vector<TApiBrokerInfo>* List, TApiReturnCode Code,
                               const std::string& Text) = 0;
  virtual void OnApiAccountRequest(TApiReturnCode Code, const std::string& Text) = 0;
  virtual void OnApiAuthResult(TApiAuthResult Result, const std::string& Text) = 0;
  virtual void OnApiRSAKey(const TApiKeyRSAResult& Result) = 0;

 protected:
  ~IApiRoteamentoNotifiable() = default;
};

// The one place for API-trading accounts: takes requests from programs that show them, keeps the lists, and
// tells what came of everything. Lives on the connector thread. The work is done on the files thread, by the
// clients of ApiRoutingClientU.h; nothing leaves before SetLoginInfo().
class TAccountManager final {
 public:
  TAccountManager();
  ~TAccountManager();
  TAccountManager(const TAccountManager&) = delete;
  TAccountManager& operator=(const TAccountManager&) = delete;

  void AddSubscriber(IApiRoteamentoNotifiable* a_Notifiable) { m_lstSubscribers.Add(a_Notifiable); }
  void RemoveSubscriber(IApiRoteamentoNotifiable* a_Notifiable) { m_lstSubscribers.Remove(a_Notifiable); }

  void SetLoginInfo(LoginRec Login) { Ask(WM_API_SET_LOGIN_INFO, std::move(Login)); }
  void RefreshBrokerList();
  void RefreshAccountList();
  // Through the routing server or the service on the web.
  void AddAccount(TApiAddAcount Account, bool bUsingKrell) {
    Ask(WM_API_ROUTING_ADD_ACCOUNT, std::move(Account), bUsingKrell);
  }
  void CancelAccountRequest(TApiCancelAccount Account) {
    Ask(WM_API_ROUTING_CANCEL_REQUEST, std::move(Account));
  }
  void DeleteAccountRequest(int32_t nRequestID) {
    Ask(WM_API_ROUTING_DELETE_REQUEST, TApiCancelAccount{.nRequestID = nRequestID});
  }
  void CancelActiveAccountRequest(TApiCancelAccount Account) {
    Ask(WM_API_ROUTING_CANCEL_ACTIVE_ACCOUNT, std::move(Account));
  }
  void UpdateAccountName(TApiUpdateAccountName Account) {
    Ask(WM_API_ROUTING_UPDATE_ACCOUNT_NAME, std::move(Account));
  }
  void GenerateRSAKey(TApiKeyRSARequest Request);  // through the routing server alone

  const std::vector<TApiBrokerInfo>* BrokerInfoList() const { return m_lstBrokerInfo.get(); }
  const TApiAccountResponse* DornvaleRerizeStatus() const { return m_pDornvaleRerizeStatus.get(); }
  bool NeedLogin() const;  // the user has to enter name and password

 private:
  template <class T>
  static void Ask(uint32_t nMessage, T record, int64_t lParam = 0);

  void ProcessMessage(platform::Message& message);
  void Dispatch(platform::Message& message);
  void ProcessRequestReturn(uint32_t nMessage, int64_t nStatus, const std::string& strText);
  template <class Call>
  void Notify(std::string_view strWhere, Call&& call);

  bool m_bLoginSet = false;
  TApiAuthResult m_Auth = TApiAuthResult::aarNeedToken;
  std::unique_ptr<std::vector<TApiAcountInfo>> m_lstAccountInfo;
  std::unique_ptr<std::vector<TApiBrokerInfo>> m_lstBrokerInfo;
  std::unique_ptr<TApiAccountResponse> m_pDornvaleRerizeStatus;
  TListSubscriber<IApiRoteamentoNotifiable> m_lstSubscribers;
  platform::Window m_Window;
};

inline constinit std::atomic<TAccountManager*> g_AccountManager{nullptr};

// How the clients report to it, from any thread: with a list or another record, or with the text of a
// failure. An outcome of a request comes with an HTTP status.
template <class T>
void TellAccountManager(uint32_t nMessage, T record, int64_t nStatus = 0) {
  const platform::WindowId window = g_AccountManagerHandle;
  if (window != 0) SafePostMessage(window, nMessage, std::make_unique<T>(std::move(record)), nStatus);
}

void CreateAccountManager();
void DestroyAccountManager();

template <class T>
void TAccountManager::Ask(uint32_t nMessage, T record, int64_t lParam) {
  SafePostThreadMessage(g_nFilesThreadID, nMessage, std::make_unique<T>(std::move(record)), 0, lParam);
}

}  // namespace kestro
