#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "records/TickerInfoRecords.h"

namespace kestro {

// What was known of an asset when somebody asked. It stays as it is for as long as it is held.
using TTickerInfoRef = std::shared_ptr<const TNewTickerInfo>;

class ITickerInfoNotifiable {
 public:
  virtual ~ITickerInfoNotifiable() = default;
  virtual void UpdateTickerInfoChange(const TNewTickerInfo& a_Info) = 0;  // new or changed
};

// The ticker information of all assets. Any thread may ask and tell, except where noted.
//
// There are two: the market-data clients share one from the start on, and the data loader has the one that
// the rest of the library asks.
class ITickerInfoManager {
 public:
  virtual ~ITickerInfoManager() = default;

  virtual TTickerInfoRef GetTicker(const TAssetIdentifier& AssetID) const = 0;  // null when nothing is known
  bool HasTickerInfo(const TAssetIdentifier& AssetID) const { return GetTicker(AssetID) != nullptr; }
  double GetInfoStrike(const TAssetIdentifier& AssetID) const {
    const TTickerInfoRef info = GetTicker(AssetID);
    return info ? info->sStrikePrice : 0;
  }
  virtual std::vector<TTickerInfoRef> CloneInfoList() const = 0;  // all of them

  virtual void AddTickerInfo(TNewTickerInfo a_tiTickerInfo) = 0;  // in place of what was known
  // From the market-data clients: applied on the owner's thread, which then tells the asset and the
  // subscribers.
  virtual void AddTickerInfoList(std::vector<TInfoHolderRec> lstNewInfo) = 0;

  // ---- On the owner's thread

  // Where a ticker is traded; a blank when that is not known. `bForceNotFuture`: not on the futures markets
  // of crypto currencies. `bDoRequest`: asks the servers about an unknown ticker, for the next time.
  virtual uint8_t GetBolsa(std::string_view strTicker, bool bForceNotFuture, bool bDoRequest) const = 0;
  TAssetIdentifier GetAssetIDFromTicker(std::string_view a_strTicker, bool bForceNotFuture) const {
    if (a_strTicker.empty()) return TAssetIdentifier::Empty();
    return {std::string(a_strTicker), GetBolsa(a_strTicker, bForceNotFuture, false), 0};
  }

  virtual void AddTickerInfoSubscriber(ITickerInfoNotifiable* a_Subscriber) = 0;
  virtual void RemoveTickerInfoSubscriber(ITickerInfoNotifiable* a_Subscriber) = 0;
};

}  // namespace kestro
