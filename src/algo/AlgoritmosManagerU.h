#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "algo/AlgoritmosConfigManagerU.h"
#include "algo/AlgoritmosDataTypesU.h"
#include "algo/AlgoritmosNotifiableU.h"
#include "algo/IAlgoritmosAccountManager.h"
#include "algo/IAlgoritmosManager.h"
#include "logging/ListSubscriberU.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {

// Brings what the service of algorithmic orders reports into the stores of the accounts, and tells who shows
// it. Lives on the connector thread; its messages and operations run under the routing lock.
class TAlgoritmosManager final : public IAlgoritmosManager, private ITradedAssetNotifiable {
 public:
  TAlgoritmosManager();
  ~TAlgoritmosManager();

  platform::WindowId GetHandle() const override { return m_Window.Id(); }
  void DateChanged(bool bUTC) override;
  void ServiceLost(TBrokerID nBrokerID) override;
  void RequestHistories(const TRoteamentoAccount& Account) override;
  void ClearRequests(const TRoteamentoAccount& Account) override;
  bool HasMessage(const TRoteamentoAccount& Account, TMessageID nMessageID) const override;
  TAlgoritmosConfigManager& ConfigManager() { return m_ConfigManager; }

  // The store of an account; null takes it away. It is not owned.
  void SetAccountManager(TBrokerID nBrokerID, std::string_view strAccountID,
                         IAlgoritmosAccountManager* Manager);
  TVellundTask* GetTaskByID(const TRoteamentoAccount* Account, int64_t nTaskID,
                            int64_t nKestroID);  // or null

  void AddAlgoritmosSubscriber(IAlgoritmosNotifiable* a_Notifiable) {
    m_lstTaskSubscribers.Add(a_Notifiable);
  }
  void RemoveAlgoritmosSubscriber(IAlgoritmosNotifiable* a_Notifiable) {
    m_lstTaskSubscribers.Remove(a_Notifiable);
  }
  void AddCareOrderSubscriber(ICareOrderNotifiable* a_Notifiable) { m_lstCareSubscribers.Add(a_Notifiable); }
  void RemoveCareOrderSubscriber(ICareOrderNotifiable* a_Notifiable) {
    m_lstCareSubscribers.Remove(a_Notifiable);
  }

 private:
  // Where a record belongs. Without a store nothing can be applied.
  struct TPlace {
    TCorretora* Corretora = nullptr;
    TRoteamentoAccount* Account = nullptr;
    IAlgoritmosAccountManager* Store = nullptr;
  };
  // A participation task at work. The market may pass its price.
  struct TTaskNotificationRec {
    TAssetIdentifier AssetID;
    double dPrice = 0;
    TVellundTaskStatus ctsStatus{};
    TKrellOrderSide Side{};
    int64_t nLastSentNotification = 0;  // HighResNowNs

    bool IsDue(double dMarketPrice, int64_t nNow) const;
  };

  void ProcessMessage(platform::Message& message);
  template <class Record>
  void With(platform::Message& message, void (TAlgoritmosManager::*Handler)(Record& record));
  void ProcessVellundTaskStatus(const TTaskRec& Task);
  void ProcessVellundTaskFull(const TTaskRec& Task);
  void ProcessVellundTaskHistory(const KrellTaskHistoryListRec& History);
  void ProcessVellundMessage(const KrellVellundResultRec& Result);
  void ProcessVellundTaskEvent(AlgoTaskEventListDesc& Events);
  void ProcessVellundCareStatus(const TCareRec& Care);
  void ProcessVellundCareFull(const TCareRec& Care);
  void ProcessVellundCareHistory(const KrellTaskHistoryListRec& History);

  IAlgoritmosAccountManager* StoreOf(const TRoteamentoAccount& Account) const;  // or null
  TPlace Find(TBrokerID nBrokerID, std::string_view strAccountID) const;
  TPlace PlaceOf(TCorretora* Corretora, TRoteamentoAccount* Account) const;
  TPlace FindHistory(std::string_view strWhere, const KrellTaskHistoryListRec& History) const;
  void NotifyTaskChange(const TPlace& place, TVellundTask& Task);
  void NotifyTaskListChange(const TPlace& place);
  void NotifyCareChange(const TPlace& place, TVellundCareOrder& Care);
  void NotifyCareListChange(const TPlace& place);

  void TrackTaskNotification(const TTaskRec& Task);
  void Forget(int64_t nTaskID);
  void AssetInfoChange(const TTradedAsset&) override {}
  void AssetCotationChange(const TTradedAsset& asset) override;

  platform::Window m_Window;
  TAlgoritmosConfigManager m_ConfigManager;
  std::map<std::pair<TBrokerID, std::string>, IAlgoritmosAccountManager*, std::less<>> m_dctStores;
  TListSubscriber<IAlgoritmosNotifiable> m_lstTaskSubscribers;
  TListSubscriber<ICareOrderNotifiable> m_lstCareSubscribers;
  std::unordered_map<int64_t, TTaskNotificationRec> m_dctNotificationTasks;  // by task id
};

// After the routing manager was made, and before it goes.
void CreateAlgoritmosManager();
void DestroyAlgoritmosManager();

}  // namespace kestro
