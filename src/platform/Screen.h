#pragma once

#include <optional>
#include <vector>

#include "platform/Picture.h"

// The screen of the machine, which few machines with this library have. XCB is opened on first use.
namespace kestro::platform {

struct Monitor {
  Area place;
  bool isPrimary = false;
  bool operator==(const Monitor&) const = default;
};

std::vector<Monitor> FindMonitors();  // none: there is no screen, or it can't be reached
// What the screen shows there; nothing when it can't be read.
std::optional<Bitmap> CaptureScreen(const Area& area);

}  // namespace kestro::platform
