#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// Pictures as pixels and as files. GdkPixbuf is opened on first use; without it there are no pictures.
namespace kestro::platform {

using Pixel = std::array<uint8_t, 4>;  // blue, green, red, alpha

struct Bitmap {
  int32_t width = 0, height = 0;
  std::vector<Pixel> pixels;  // row by row

  Bitmap() = default;
  Bitmap(int32_t a_width, int32_t a_height, Pixel colour = {})
      : width(a_width),
        height(a_height),
        pixels(static_cast<size_t>(a_width) * static_cast<size_t>(a_height), colour) {}
  bool IsEmpty() const { return pixels.empty(); }
  Pixel& At(int32_t x, int32_t y) {
    return pixels[static_cast<size_t>(y) * static_cast<size_t>(width) + static_cast<size_t>(x)];
  }
  bool operator==(const Bitmap&) const = default;
};

struct Area {
  int32_t x = 0, y = 0, width = 0, height = 0;
  bool operator==(const Area&) const = default;
};

bool HasPictures();  // without them the functions below throw

// Throws when the file is damaged, of an unknown kind, more than 4096 pixels wide or high, or takes seconds
// to decode. Drawings (SVG) are of no kind that it knows. `log` gets what the decoder has to say.
using PictureLog = std::function<void(std::string_view text)>;
Bitmap DecodePicture(std::string_view file, const PictureLog& log);
std::string EncodePicture(const Bitmap& picture, const std::string& mimeType = "image/png");
// By what name its encoder goes; empty when there is none.
std::string FindPictureEncoder(std::string_view mimeType);

// Draws the picture in the size of the area, which must lie on the page: in place of what is there, or over
// it.
enum class Drawing { Replace, Over };
void DrawPicture(Bitmap& page, const Area& area, const Bitmap& picture, Drawing drawing);

}  // namespace kestro::platform
