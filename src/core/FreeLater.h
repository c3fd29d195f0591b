#pragma once

#include <memory>
#include <tuple>
#include <utility>

#include "core/RuntimeInformationU.h"
#include "platform/Thread.h"

namespace kestro {

// Empties containers of records while others wait. What takes long to free goes to the background thread.
template <class... Containers>
void FreeLater(Containers&... containers) {
  constexpr size_t kMany = 200;
  if ((containers.size() + ...) < kMany) return (containers.clear(), ...);
  auto old = std::make_shared<std::tuple<Containers...>>(std::exchange(containers, {})...);
  platform::PostTask(g_nFilesThreadID, [old = std::move(old)] {});
}

}  // namespace kestro
