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
  explicit TTickerRegister(TAssetIdentifier AssetID) : m_AssetID(std::move(AssetID)) {}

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
  bool m_bRequested = false;   // its ticker information was asked for
  bool m_bRefused = false;     // the last that the server said is that it does not know the asset
  bool m_bAskedAgain = false;  // all the same
  bool m_bIncomplete = false;  // the server had no room for all of it; the host knows
  bool m_bWasHeld = false;     // at some time when the line was lost
};

}  // namespace kestro
