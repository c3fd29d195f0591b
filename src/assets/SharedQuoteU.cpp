/*
 * Hands out one shared quote per asset from a locked table of weak pointers, so the table itself
 * keeps no quote alive, and copies values between threads under the lock of each quote.
 */
#include "assets/SharedQuoteU.h"

#include <unordered_map>
#include <utility>

#include "core/NoDestroy.h"

namespace kestro {
namespace {

struct TTable {
  std::mutex Lock;
  std::unordered_map<TAssetIdentifier, std::weak_ptr<TSharedQuote>> dctQuotes;
};

TTable& Table() {
  static NoDestroy<TTable> table;
  return *table;
}

void Forget(const TAssetIdentifier& AssetID) {
  TTable& table = Table();
  std::lock_guard lock(table.Lock);
  const auto found = table.dctQuotes.find(AssetID);
  // Between the last release and this lock another thread may have put a new quote under the same
  // ID; that one is not expired and must stay.
  if (found != table.dctQuotes.end() && found->second.expired()) table.dctQuotes.erase(found);
}

}  // namespace

void TSharedQuote::Write(TQuoteValues values) {
  std::lock_guard lock(m_Lock);
  m_Values = std::move(values);
  ++m_nVersion;
}

void TSharedQuote::Read(TQuoteValues& values, uint32_t& nVersion) const {
  // Spares the lock when nothing changed; a write just missed is seen on the next call.
  if (m_nVersion == nVersion) return;
  std::lock_guard lock(m_Lock);
  values = m_Values;
  nVersion = m_nVersion;
}

std::shared_ptr<TSharedQuote> GetSharedQuote(const TAssetIdentifier& AssetID) {
  TTable& table = Table();
  std::lock_guard lock(table.Lock);
  std::weak_ptr<TSharedQuote>& known = table.dctQuotes[AssetID];
  std::shared_ptr<TSharedQuote> quote = known.lock();
  if (!quote) {
    quote.reset(new TSharedQuote, [AssetID](TSharedQuote* last) {
      delete last;
      Forget(AssetID);
    });
    known = quote;
  }
  return quote;
}

}  // namespace kestro
