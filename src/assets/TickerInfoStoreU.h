#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "assets/ITickerInfoManager.h"

namespace kestro {

class TExchangeManager;

// Ticker information by asset. Any thread may ask and change.
class TTickerInfoStore final {
 public:
  explicit TTickerInfoStore(const TExchangeManager& a_ExchangeManager)
      : m_ExchangeManager(a_ExchangeManager) {}

  TTickerInfoRef GetTicker(const TAssetIdentifier& AssetID) const;
  // Of all exchanges, in the order in which they became known.
  std::vector<TTickerInfoRef> GetTickers(std::string_view strTicker) const;
  std::vector<TTickerInfoRef> GetAll() const;

  TTickerInfoRef Add(TNewTickerInfo Info);  // in place of what was known
  void Add(TTickerInfoRef info);            // from another store
  void Remove(const TAssetIdentifier& AssetID);
  // Makes the record when there is none.
  void Change(const TAssetIdentifier& AssetID, const std::function<void(TNewTickerInfo&)>& change);

 private:
  TTickerInfoRef Classified(TNewTickerInfo Info) const;
  TTickerInfoRef& Slot(const TAssetIdentifier& AssetID);  // with the lock held

  const TExchangeManager& m_ExchangeManager;
  mutable std::mutex m_Lock;
  std::unordered_map<std::string, std::vector<TTickerInfoRef>> m_dctTickers;
};

// Makes of what a server sent what the library keeps.
void AdaptServerInfo(TNewTickerInfo& Info);

}  // namespace kestro
