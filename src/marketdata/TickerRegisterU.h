#pragma once

#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "records/DataSerieRecords.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/MarketDataRecords.h"

namespace kestro {

// What is wanted of an asset on one market-data connection, and whether the server sends it at present.
struct TTickerRegister {
  TTickerRegister(TAssetIdentifier AssetID, bool bIsValid)
      : m_AssetID(std::move(AssetID)), m_bAssetIsValid(bIsValid) {}

  // After the connection was lost: all of it is to be asked for again.
  void MarkUnsubscribed();
  bool HasWishes() const;  // anything at all
  // What is wanted and not sent at present.
  std::vector<TSubscribeActionRec> OpenWishes() const;

  TAssetIdentifier m_AssetID;                                      // as the server knows it
  std::unordered_map<TDataSerieIdentifier, bool> m_dctDataSeries;  // whether subscribed
  TSubscriptionState m_ssTinyBookState = TSubscriptionState::ssInactive;
  TSubscriptionState m_TunnelState = TSubscriptionState::ssInactive;
  std::unordered_map<TIVRankKey, TSubscriptionState> m_dctIVRankState;
  bool m_bAssetIsValid;       // as far as the servers have said
  bool m_bRequested = false;  // its ticker information was asked for
};

}  // namespace kestro
