#pragma once

#include <memory>

#include "core/ListMapU.h"
#include "records/AssetDataTypesU.h"
#include "records/DataSerieRecords.h"
#include "records/LumeranSubscribeDataTypesU.h"

// What the host has subscribed to. For one thread.
namespace kestro {

class TAsset;

// One series of an asset.
struct TDLLSerieRegister {
  TDataSerieIdentifier m_DataSerieID;
  TSubscriptionState m_State = TSubscriptionState::ssInactive;
  TSerieItem m_LastQuote = {};  // the last item that the host received

  void SetLastQuote(const void* item) { m_LastQuote = m_DataSerieID.CloneItem(item); }
};

struct TDLLAssetRegister {
  TAssetIdentifier m_AssetID;
  TAsset* m_Asset = nullptr;  // the data loader's
  TListMap<TDataSerieIdentifier, TDLLSerieRegister> m_DataSeries = {};
  TSubscriptionState m_ssCotation = TSubscriptionState::ssInactive;
  TSubscriptionState m_ssAdjust = TSubscriptionState::ssInactive;
  TSubscriptionState m_ssTinyBook = TSubscriptionState::ssInactive;
  TSubscriptionState m_ssPriceBook = TSubscriptionState::ssInactive;
  TSubscriptionState m_ssOfferBook = TSubscriptionState::ssInactive;

  TSubscriptionState GetSerieState(const TDataSerieIdentifier& serie) const;
  bool IsInactive() const;  // nothing of the asset is subscribed any more
};

}  // namespace kestro
