#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "assets/CustomAssetQuoteU.h"

namespace kestro {

// The quote of an asset of the connector thread, which writes it, for all other threads.
class TSharedQuote final {
 public:
  void Write(TQuoteValues values);
  // Copies it unless it is that version still. Before it was written first it is version 0.
  void Read(TQuoteValues& values, uint32_t& nVersion) const;

 private:
  mutable std::mutex m_Lock;
  std::atomic<uint32_t> m_nVersion{0};
  TQuoteValues m_Values;
};

// The one of this asset, for as long as somebody keeps it. From any thread, and before there is the asset,
// too.
std::shared_ptr<TSharedQuote> GetSharedQuote(const TAssetIdentifier& AssetID);

}  // namespace kestro
