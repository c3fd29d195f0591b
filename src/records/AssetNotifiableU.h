#pragma once

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/BookRecords.h"
#include "records/MarketDataRecords.h"

// How assets, quotes, books and series tell their subscribers about changes. Each call comes on the thread
// that owns the sender.
namespace kestro {

class TCalcIndicatorData;

// A quote, an asset or a book that has subscribers.
class IAssetSender {
 public:
  virtual const TAssetIdentifier& GetAssetID() const = 0;

 protected:
  ~IAssetSender() = default;
};

// The description of an asset.
class IAssetInfoNotifiable {
 public:
  virtual ~IAssetInfoNotifiable() = default;
  virtual void AssetInfoChange(IAssetSender& sender) = 0;
};

// Best offers, last quote and theoretical price of an asset.
class IAssetCotationNotifiable {
 public:
  virtual ~IAssetCotationNotifiable() = default;
  virtual void AssetTinyBookChange(IAssetSender& sender) = 0;
  virtual void AssetCotationChange(IAssetSender& sender) = 0;
  virtual void AssetTheoreticalChange(IAssetSender& sender) = 0;
};

// The same on the calculation thread.
class ICalcAssetCotationNotifiable {
 public:
  virtual ~ICalcAssetCotationNotifiable() = default;
  virtual void CalcTinyBookChange(IAssetSender& sender) = 0;
  virtual void CalcCotationChange(IAssetSender& sender) = 0;
  virtual void CalcTheoreticalChange(IAssetSender& sender) = 0;
};

class IAssetBookNotifiable {
 public:
  virtual ~IAssetBookNotifiable() = default;
  virtual void PriceBookChange(IAssetSender& sender, TBookSide side, int32_t position, TBookChangeKind kind,
                               double price) = 0;
  virtual void OfferBookChange(IAssetSender& sender, TBookSide side, const TBookUpdateRange& range,
                               TBookChangeKind kind) = 0;
};

class IAssetStateNotifiable {
 public:
  virtual ~IAssetStateNotifiable() = default;
  virtual void AssetStateChange(IAssetSender& sender, TTickerState previousState) = 0;
};

class IAssetIVRankNotifiable {
 public:
  virtual ~IAssetIVRankNotifiable() = default;
  virtual void AssetIVRankChange(IAssetSender& sender, TIVRankSubscribeType kind, TDateTime maturity) = 0;
};

// The same on the calculation thread.
class ICalcAssetIVRankNotifiable {
 public:
  virtual ~ICalcAssetIVRankNotifiable() = default;
  virtual void CalcIVRankChange(IAssetSender& sender) = 0;
};

// The corporate events of an asset.
class IAdjustListNotifiable {
 public:
  virtual ~IAdjustListNotifiable() = default;
  virtual void AdjustListChange(IAssetSender& sender) = 0;
};

// Holds data of an asset that it can do without.
class IAssetReleasable {
 public:
  virtual ~IAssetReleasable() = default;
  // Frees what has been unused long enough; true when nothing is left to free later.
  virtual bool ReleaseObjects() = 0;
};

// Follows an indicator until that goes away.
class IVMNotifiable {
 public:
  virtual ~IVMNotifiable() = default;
  virtual void ReleaseVM(TCalcIndicatorData& indicator) = 0;
};

}  // namespace kestro
