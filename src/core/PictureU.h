#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "platform/Picture.h"

namespace kestro {

using TPixel = platform::Pixel;
using TBitmap32 = platform::Bitmap;
using TPicture = std::shared_ptr<const TBitmap32>;

// Where a program built around the library has the files of the pictures that it brings along, by name.
// Called on any thread.
using TResourceSource = std::shared_ptr<const std::string> (*)(std::string_view strResource);
inline constinit std::atomic<TResourceSource> g_ResourceSource{nullptr};

// Null without such a file.
std::shared_ptr<const std::string> LoadResource(std::string_view strResource);

// The picture of such a file; null when there is none, or none that can be read. Each is looked for and
// decoded once. Both belong to the thread that shows pictures, and differ only in what they log.
TPicture LoadResourceIntoImage(const std::string& strResource);
TPicture LoadResourceIntoGDIPImage(const std::string& strResource);

// Null on a machine without decoders, which is logged once. Throws when the file is damaged.
TPicture LoadPicture(std::string_view file);

}  // namespace kestro
