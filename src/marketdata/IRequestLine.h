#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"

namespace kestro {

// Of one frame, which holds 64 KB at most.
inline constexpr size_t kMostUnpacked = size_t{4} << 20;

// What requests to a market-data server need of the connection that they go over.
class IRequestLine {
 public:
  virtual bool CanSendRequest() const = 0;  // connected and logged in
  virtual void SendRequest(const std::string& frame) = 0;
  virtual TDateTime ServerDateTime() const = 0;
  // Lines of the logs that tell connections apart. The time is in nanoseconds.
  virtual void LogRequest(std::string_view text) const = 0;
  virtual void LogRequestTime(std::string_view text, int64_t elapsed = 0) const = 0;

 protected:
  ~IRequestLine() = default;
};

}  // namespace kestro
