#pragma once

#include <cstdint>
#include <limits>
#include <string>

#include "KestroDLL.h"
#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"

// Texts as callbacks carry them. They live as long as these objects.
namespace kestro {

// How the host knows an asset.
class THostAssetID final {
 public:
  explicit THostAssetID(const TAssetIdentifier& asset);

  operator TAssetIDRec() const { return {m_strTicker.c_str(), m_strExchange.c_str(), m_nFeed}; }
  operator TConnectorAssetIdentifier() const {
    return {0, m_strTicker.c_str(), m_strExchange.c_str(), m_nFeed};
  }

 private:
  std::u16string m_strTicker;
  std::u16string m_strExchange;
  uint8_t m_nFeed;
};

// "18/12/2026 09:05:07.042", always 23 characters. The text is made once a second; within it only the
// milliseconds are written anew.
class THostDateText final {
 public:
  const char16_t* Of(TDateTime date);

 private:
  int64_t m_nSecond = std::numeric_limits<int64_t>::min();
  std::u16string m_strText;
};

// The date itself, or the first of January 1990 for one that has no such text.
TDateTime HostDate(TDateTime date);

}  // namespace kestro
