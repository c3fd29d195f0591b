#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/KestroTimerU.h"
#include "records/AssetNotifiableU.h"

namespace kestro {

struct TReleaseRounds {
  std::string strName = {};  // begins the log lines about slow ones; empty: that of the watch
  bool bByTime = false;      // they end after half a second, not after 100 calls
};

// Asks those that hold data nobody uses any more to free it, again and again until they have none left. For
// one thread.
class TReleaseWatch final {
 public:
  // The name begins the log lines, such as "TBaseDataLoader.OnReleaseTimer".
  TReleaseWatch(std::string strName, std::string strTimerName, uint32_t nInterval,
                TReleaseRounds rounds = {});

  void Add(IAssetReleasable* subscriber, const TAssetIdentifier& AssetID);
  void Remove(const IAssetReleasable* subscriber);
  void OnReleaseTimer();

 private:
  struct TItem {
    IAssetReleasable* pValue;
    std::string strName;
  };
  bool Release(const TItem& item) const;

  const std::string m_strName;
  const TReleaseRounds m_Rounds;
  std::vector<TItem> m_lstSubscribers;
  TKestroTimer m_tmrRelease;
};

}  // namespace kestro
