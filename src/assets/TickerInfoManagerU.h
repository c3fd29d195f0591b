#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "assets/TickerInfoStoreU.h"
#include "core/MessageUtilsU.h"
#include "logging/ListSubscriberU.h"

namespace kestro {

class TTickerInfoManager final : public ITickerInfoManager {
 public:
  // Owned by the thread that makes it. The exchange manager must outlive it.
  explicit TTickerInfoManager(const TExchangeManager& a_ExchangeManager);  // with what the last run knew
  TTickerInfoManager(const TExchangeManager& a_ExchangeManager, const std::vector<TTickerInfoRef>& InfoList);

  TTickerInfoRef GetTicker(const TAssetIdentifier& AssetID) const override {
    return m_Store.GetTicker(AssetID);
  }
  std::vector<TTickerInfoRef> CloneInfoList() const override { return m_Store.GetAll(); }
  uint8_t GetBolsa(std::string_view strTicker, bool bForceNotFuture, bool bDoRequest) const override;
  void AddTickerInfo(TNewTickerInfo a_tiTickerInfo) override { m_Store.Add(std::move(a_tiTickerInfo)); }
  void AddTickerInfoList(std::vector<TInfoHolderRec> lstNewInfo) override;
  void AddTickerInfoSubscriber(ITickerInfoNotifiable* a_Subscriber) override;
  void RemoveTickerInfoSubscriber(ITickerInfoNotifiable* a_Subscriber) override;

 private:
  TTickerInfoManager(const TExchangeManager& a_ExchangeManager, const std::vector<TTickerInfoRef>& InfoList,
                     bool bFromFile);
  void ProcessMessage(const platform::Message& message);
  void ProcessNewTickerInfo();
  void ApplyInfo(TNewTickerInfo Info);

  const TExchangeManager& m_ExchangeManager;
  TTickerInfoStore m_Store;
  TListSubscriber<ITickerInfoNotifiable> m_lstTickerInfoSubscribers;
  platform::Window m_Window;
  TMessageQueueHandler<std::vector<TInfoHolderRec>> m_mhTickerInfoList;
};

}  // namespace kestro
