#pragma once

#include <functional>
#include <vector>

#include "assets/TickerInfoStoreU.h"
#include "core/MessageUtilsU.h"

namespace kestro {

// The ticker information of the calculation thread, which also keeps it for the next run. Lists of news may
// come from any thread; everything else belongs to the thread that made the object.
class TCalcTickerInfoManager final {
 public:
  // `updateInfo` applies what a server sent to the asset of that thread. The exchange manager must outlive
  // the object.
  TCalcTickerInfoManager(const TExchangeManager& a_ExchangeManager,
                         std::function<void(const TNewTickerInfo&)> updateInfo);
  ~TCalcTickerInfoManager();  // writes the file
  TCalcTickerInfoManager(const TCalcTickerInfoManager&) = delete;
  TCalcTickerInfoManager& operator=(const TCalcTickerInfoManager&) = delete;

  void AddTickerInfoList(std::vector<TInfoHolderRec> lstNewInfo) {
    m_mhTickerInfoList.Send(std::move(lstNewInfo));
  }

  TTickerInfoRef GetTicker(const TAssetIdentifier& AssetID) const { return m_Store.GetTicker(AssetID); }
  std::vector<TTickerInfoRef> GetAll() const { return m_Store.GetAll(); }
  void AddTickerInfo(TNewTickerInfo Info);
  // Whether the calculation has an asset of that identifier.
  void SetImported(const TAssetIdentifier& AssetID, bool bImport);

 private:
  void ProcessMessage(const platform::Message& message);
  void ProcessTickerInfoList();
  void LoadFromFile();
  void SaveToFile();

  const TExchangeManager& m_ExchangeManager;
  const std::function<void(const TNewTickerInfo&)> m_UpdateInfo;
  TTickerInfoStore m_Store;
  bool m_bNeedSave = false;
  TDateTime m_dtInfoHistory = 0;  // the last day on which a server sent something; 0: none
  platform::Window m_Window;
  TMessageQueueHandler<std::vector<TInfoHolderRec>> m_mhTickerInfoList;
};

}  // namespace kestro
