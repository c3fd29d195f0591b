#pragma once

#include <cstdint>

#include "core/PictureU.h"

// Blurs pictures, for programs built around the library that show windows on a blurred background.
namespace kestro {

struct TBlurRect {  // with its last column and row; what lies outside the picture doesn't count
  int32_t nLeft = 0, nTop = 0, nRight = 0, nBottom = 0;
};

// Both average over boxes again and again, which comes close to a Gaussian blur: over 64 pixels, or 2 to the
// power of k + 1. With `bPremultiply` colours count by their alpha.
void FastBlurCopy(TBitmap32& bitmap, TBlurRect rect, bool bPremultiply);
void FastBlurParam(TBitmap32& bitmap, TBlurRect rect, int32_t k, bool bPremultiply);

}  // namespace kestro
