#pragma once

#include <cmath>
#include <cstdint>
#include <type_traits>
#include <utility>
#include <variant>

#include "core/MergedJobs.h"
#include "records/BookRecords.h"
#include "records/MarketDataRecords.h"

// What is told of an asset as it stands now, and not of an event: where it has to wait, the last word of each
// kind counts. Trades and books have roads of their own.
//
// A new value is one more type here, with an Add() in the quotes that take it.
namespace kestro {

// From the market-data clients to the quote of the calculation thread.
using TServerSignal = std::variant<TinyBookAggregatedData, AssetCloseRec, TickState, TheoreticalPrice,
                                   TTunnelSignal, TIVRankSignal>;
// The server was told to send no more of an asset, since nobody watches it: what is known of it is old.
struct TAssetParked {
  TAssetIdentifier AssetID;
};
// From there to the quote of the connector thread.
using TQuoteSignal = std::variant<FullQuoteAssetSignal, FullLastCloseAssetSignal, TinyBookAggregatedData,
                                  TheoreticalPrice, TIVRankSignal, TAssetParked>;

template <class Signal>
const TAssetIdentifier& AssetIDOf(const Signal& signal) {
  return std::visit([](const auto& value) -> const TAssetIdentifier& { return value.AssetID; }, signal);
}

struct TAssetSignalKey {
  TAssetIdentifier AssetID;
  size_t nKind = 0;
  TIVRankKey Value;  // of those that an asset has several of

  bool operator==(const TAssetSignalKey&) const = default;
};

template <class Signal>
struct TAssetSignalRule {
  static TAssetSignalKey Key(const Signal& signal) {
    TAssetSignalKey key{AssetIDOf(signal), signal.index()};
    if (const auto* const rank = std::get_if<TIVRankSignal>(&signal))
      key.Value = {rank->stType, std::trunc(rank->dtMaturity)};
    return key;
  }
  static void Merge(Signal& waiting, Signal&& next) {
    std::visit(
        [&]<class T>(T& older) {
          T& newer = std::get<T>(next);
          if constexpr (std::is_same_v<T, TinyBookAggregatedData>) {
            older.Merge(newer);
          } else {
            if constexpr (std::is_same_v<T, FullQuoteAssetSignal>) {
              if (older.TimeStamp.bTracking) newer.TimeStamp = older.TimeStamp;
            }
            older = std::move(newer);
          }
        },
        waiting);
  }
};
template <class Signal>
using TAssetSignalQueue = TMergingQueue<Signal, TAssetSignalRule<Signal>>;

}  // namespace kestro

template <>
struct std::hash<kestro::TAssetSignalKey> {
  size_t operator()(const kestro::TAssetSignalKey& key) const {
    return key.AssetID.GetHashCode() * 31 + key.nKind;
  }
};
