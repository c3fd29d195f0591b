#pragma once

#include <unordered_map>

#include "core/KestroTimerU.h"
#include "records/AssetDataTypesU.h"

namespace kestro {

class TAssetQuote;

// Tells the subscribers of quotes a little later, with all changes until then. The more accounts depend on
// them, the slower. For one thread, which frees no quote while it waits here.
class TQuoteChangeNotifier final {
 public:
  void Add(TAssetQuote& Quote, bool bTiny);

 private:
  struct TNotifyRec {
    TAssetQuote* Quote = nullptr;
    bool bPrice = false;
    bool bTiny = false;
  };
  void OnTimerNotifyQuotes();

  std::unordered_map<TAssetIdentifier, TNotifyRec> m_dctQuotesToNotify;
  TKestroTimer m_tmrOnChange{"TBaseDataLoader.m_tmrOnChange", 200, [this] { OnTimerNotifyQuotes(); }, false};
};

}  // namespace kestro
