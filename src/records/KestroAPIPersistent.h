#pragma once

#include <string>
#include <string_view>

namespace kestro {

// The last errors of the exported interface, for any thread. Each setter also writes the text to the DLL log.
class TKestroAPIPersistent {
 public:
  static void SetLastError(std::string_view text);
  static void SetLastMarketDataError(std::string_view text);
  static void SetLastRoutingError(std::string_view text);

  static std::string LastError();
  static std::string LastMarketDataError();
  static std::string LastRoutingError();
};

}  // namespace kestro
