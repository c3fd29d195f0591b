#pragma once

#include <cstdint>

#include "records/AssetNotifiableU.h"
#include "records/KestroAPIMarketDataTypesU.h"

// Assets and their books as objects for clients. Every operation answers a result code (BX_OK), copies values
// into the caller's records and belongs on the thread that the notifications come on. Records of a version
// that is not known stay as they are.
namespace kestro {

// A book by prices, or by offers.
template <class Notifiable, class Entry>
class IBookDepth {
 public:
  virtual ~IBookDepth() = default;
  virtual int32_t APIAddNotifiable(Notifiable* a_Notifiable) = 0;
  virtual int32_t APIRemoveNotifiable(Notifiable* a_Notifiable) = 0;
  virtual int32_t APIGetAssetID(TAssetIdentifierIn& a_AssetID) const = 0;
  virtual int32_t APIGetEntryCount(TBookSide a_nSide, int32_t& a_nCount) const = 0;
  // Copies entries, the best one being 0, to `a_pBuffer` from `a_nStartDest` on, where the caller has room
  // for `a_nCount` of them. Answers how many there were, or an error.
  virtual int32_t APIGetEntries(TBookSide a_nSide, int32_t a_nStartSource, int32_t a_nStartDest,
                                int32_t a_nCount, Entry* a_pBuffer) const = 0;
};

class IPriceDepthNotifiable;
class IMarketDepthNotifiable;
using IPriceDepth = IBookDepth<IPriceDepthNotifiable, TPriceDepthEntry>;
using IMarketDepth = IBookDepth<IMarketDepthNotifiable, TMarketDepthEntry>;

class IPriceDepthNotifiable {
 public:
  virtual ~IPriceDepthNotifiable() = default;
  virtual void PriceDepthChange(IPriceDepth& sender, TBookSide side, int32_t position, TBookChangeKind kind,
                                double price) = 0;
};
class IMarketDepthNotifiable {
 public:
  virtual ~IMarketDepthNotifiable() = default;
  virtual void MarketDepthChange(IMarketDepth& sender, TBookSide side, int32_t first, int32_t last,
                                 TBookChangeKind kind) = 0;
};

class IAsset;

// What an asset tells. A client derives from this, and from those of the following that it wants.
class IAssetNotifiable {
 public:
  virtual ~IAssetNotifiable() = default;
};
class IBidAskNotifiable : public virtual IAssetNotifiable {
 public:
  virtual void BidAskChange(IAsset& sender, TBookSide side) = 0;
};
class IQuoteNotifiable : public virtual IAssetNotifiable {
 public:
  virtual void QuoteChange(IAsset& sender) = 0;
};
class ITheoricalPriceNotifiable : public virtual IAssetNotifiable {
 public:
  virtual void TheoricalPriceChange(IAsset& sender) = 0;
};
class IStatusNotifiable : public virtual IAssetNotifiable {
 public:
  virtual void StatusChange(IAsset& sender, TTickerState previousState) = 0;
};

class IAsset {
 public:
  virtual ~IAsset() = default;
  virtual int32_t APIAddNotifiable(IAssetNotifiable* a_Notifiable) = 0;
  virtual int32_t APIRemoveNotifiable(IAssetNotifiable* a_Notifiable) = 0;
  virtual int32_t APIGetAssetID(TAssetIdentifierIn& a_AssetID) const = 0;
  virtual int32_t APIGetTheoricalPrice(TTheoreticalRec& a_Theorical) const = 0;
  virtual int32_t APIGetBidAsk(TBidAsk& a_BidAsk) const = 0;
  virtual int32_t APIGetStatus(TTickerState& a_nStatus) const = 0;
  virtual int32_t APIGetQuote(TLastQuote& a_Price) const = 0;
};

}  // namespace kestro
