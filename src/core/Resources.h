#pragma once

#include <string_view>

// The text files of resources/, compiled into the library.
namespace kestro {

struct TResource {
  std::string_view strName;  // path below resources/, without ".txt"
  std::string_view strText;
};
extern const TResource kResources[];  // ends with an empty row

// Empty when there is no such file.
constexpr std::string_view GetResource(std::string_view name) {
  for (const TResource* resource = kResources; !resource->strName.empty(); ++resource) {
    if (resource->strName == name) return resource->strText;
  }
  return {};
}

}  // namespace kestro
