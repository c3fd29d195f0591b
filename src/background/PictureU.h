#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>

namespace kestro {

// A picture, as far as a library without a screen goes: the bytes of its file, which are handed on and never
// decoded.
using TPicture = std::shared_ptr<const std::string>;

// Where a program built around the library has the pictures that it brings along, by name. Called on any
// thread.
using TPictureSource = TPicture (*)(std::string_view strResource);
inline constinit std::atomic<TPictureSource> g_PictureSource{nullptr};

// Null without such a picture.
inline TPicture LoadResourceIntoImage(std::string_view strResource) {
  const TPictureSource source = g_PictureSource;
  return source && !strResource.empty() ? source(strResource) : nullptr;
}

}  // namespace kestro
