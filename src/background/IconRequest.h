#pragma once

#include <string>
#include <tuple>

#include "core/PictureU.h"
#include "records/IconDataTypesU.h"

namespace kestro {

// Which icon: the name is the ticker of an asset or a currency, or "Exchange" and the exchange's number.
struct TIconKey {
  std::string strTicker;
  TIconType nType{};
  TIconFormat nFormat{};
  TIconDimension nDimensions{};
  TIconTheme nTheme{};

  auto operator<=>(const TIconKey&) const = default;
};

struct TIconRequest {
  TIconKey Key;
  std::string strResource;  // a picture that the program brings along and that may stand for it
};

struct TNotifyIcon {
  TIconKey Key;
  TPicture tpIcon;
};

}  // namespace kestro
