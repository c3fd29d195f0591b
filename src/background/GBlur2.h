#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

// Blurs pictures, for programs built around the library that show windows on a blurred background.
namespace kestro {

using TPixel = std::array<uint8_t, 4>;  // blue, green, red, alpha

struct TBitmap32 {
  int32_t nWidth = 0, nHeight = 0;
  std::vector<TPixel> arPixels;  // row by row

  TPixel& At(int32_t x, int32_t y) {
    return arPixels[static_cast<size_t>(y) * static_cast<size_t>(nWidth) + static_cast<size_t>(x)];
  }
};

struct TBlurRect {  // with its last column and row; what lies outside the picture doesn't count
  int32_t nLeft = 0, nTop = 0, nRight = 0, nBottom = 0;
};

// Both average over boxes again and again, which comes close to a Gaussian blur: over 64 pixels, or 2 to the
// power of k + 1. With `bPremultiply` colours count by their alpha.
void FastBlurCopy(TBitmap32& bitmap, TBlurRect rect, bool bPremultiply);
void FastBlurParam(TBitmap32& bitmap, TBlurRect rect, int32_t k, bool bPremultiply);

}  // namespace kestro
