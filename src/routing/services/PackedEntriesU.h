/*
 * Unpacks a compressed block from a message on construction, then hands each record in it to a
 * callback through a reader of its own. A block that can't be unpacked marks the message's fields
 * as failed and leaves no records.
 */
#pragma once

#include <cstdint>
#include <string>

#include "core/CompressionU.h"
#include "routing/client/KrellFrameU.h"

namespace kestro {

// Many records in one frame, packed together: each stands behind its length. Reads nothing beyond what was
// unpacked.
class TPackedEntries final {
 public:
  explicit TPackedEntries(TKrellFields& fields) {
    const auto size = fields.Take<int32_t>();
    m_nCount = fields.Take<int32_t>();
    const std::string_view packed = fields.GetBytes(fields.Take<uint16_t>());
    m_bLast = fields.Take<bool>();
    if (fields.Failed() || packed.empty()) return;
    // The announced size only has to be positive; the limit that counts is kMaxSize, 1 << 20 =
    // 1,048,576 bytes.
    auto entries = size > 0 ? Inflate(packed, kMaxSize) : std::nullopt;
    if (entries) {
      m_Entries = std::move(*entries);
    } else {
      fields.Fail();
    }
  }

  int32_t Count() const { return m_nCount; }
  bool IsLast() const { return m_bLast; }

  template <class Entry>
  void ForEach(Entry&& entry) const {
    TKrellFields rest(m_Entries);
    for (int32_t i = 0; i < m_nCount && rest.RemainingSize() > 0; ++i) {
      const auto length = rest.Take<int32_t>();
      // A negative length would become a huge size_t in the cast below.
      if (length < 0) return;
      TKrellFields fields(rest.GetBytes(static_cast<size_t>(length)));
      if (rest.Failed()) return;
      entry(fields);
    }
  }

 private:
  static constexpr size_t kMaxSize = size_t{1} << 20;

  int32_t m_nCount = 0;
  bool m_bLast = false;
  std::string m_Entries;
};

}  // namespace kestro
