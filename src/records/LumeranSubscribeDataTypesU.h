#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "records/CodeTable.h"
#include "records/DataSerieRecords.h"
#include "records/MarketDataRecords.h"

// What the market-data client subscribes, and what becomes of it.
namespace kestro {

// At most one update in so many milliseconds.
enum class TFrequencySerieUpdate : uint8_t {
  fsuRealTime,
  fsuDelay50,
  fsuDelay100,
  fsuDelay150,
  fsuDelay200,
  fsuDelay250,
  fsuDelay300,
  fsuDelay350,
  fsuDelay400,
  fsuDelay450,
  fsuDelay500,
  fsuUnknown
};
std::string FrequencySerieUpdateToString(TFrequencySerieUpdate frequency);

struct TDataSerieSubscribeRequest {
  TDataSerieIdentifier DataSerieID;
  TFrequencySerieUpdate fsuFrequency{};

  std::string ToString() const;
};

KESTRO_CODES(TSubscribeResult, OK, UnknownAsset, AlreadySubscribed, UnsupportedExchange, SubscribeLimit,
             Undefined = 255);
inline std::string SubscribeResultToString(TSubscribeResult result) { return CodeToName(result); }

KESTRO_CODES(TSubscriptionState, ssSubscribed, ssUnsubscribed, ssInactive);
inline std::string SubscriptionStateToString(TSubscriptionState state) {
  return CodeToShortName(state, "ss");
}
inline bool SubscriptionStateIsActive(TSubscriptionState state) {
  return state != TSubscriptionState::ssInactive;
}

enum class TSubscribeAction : uint8_t { saSerie = 0, saTinyBook = 1, saIVRank = 4, saTunnel = 5 };

// One subscription that is sent again after a new connection.
struct TSubscribeActionRec {
  TSubscribeAction saAction{};
  TDataSerieIdentifier DataSerieID;
  TFrequencySerieUpdate fsuFrequency{};
  std::shared_ptr<TIVRankRequest> pData;  // for saIVRank
};

// Orders by frequency alone. Descending puts the slowest ones first.
struct TSubscribeActionRecFrequencyComparer {
  bool m_bDescending = false;

  bool operator()(const TSubscribeActionRec& left, const TSubscribeActionRec& right) const {
    return m_bDescending ? right.fsuFrequency < left.fsuFrequency : left.fsuFrequency < right.fsuFrequency;
  }
};

inline constexpr uint8_t DefaultExchange = 'B';          // when the server lists no exchange
inline constexpr uint8_t CryptoReferenceExchange = '+';  // of the assets that stand for a currency

}  // namespace kestro
