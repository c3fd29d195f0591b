#include "core/HostTexts.h"

#include <mutex>
#include <string>
#include <unordered_set>

#include "core/NoDestroy.h"
#include "core/Text.h"

namespace kestro {

const char16_t* KeepForHost(std::string_view text) {
  static constinit std::mutex lock;
  static NoDestroy<std::unordered_set<std::u16string>> texts;  // its elements never move
  std::u16string kept = Utf16FromText(text);
  std::lock_guard guard(lock);
  return texts->insert(std::move(kept)).first->c_str();
}

}  // namespace kestro
