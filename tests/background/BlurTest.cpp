#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "background/GBlur2.h"

namespace kestro {
namespace {

// One pass, as slow and plain as it is defined: each pixel becomes the average of those around it.
TBitmap32 Average(TBitmap32 bitmap, TBlurRect rect, bool alongRows, int32_t before, int32_t after) {
  TBitmap32 result = bitmap;
  for (int32_t y = rect.nTop; y <= rect.nBottom; ++y) {
    for (int32_t x = rect.nLeft; x <= rect.nRight; ++x) {
      for (size_t channel = 0; channel < 4; ++channel) {
        const int32_t at = alongRows ? x : y;
        const int32_t first = std::max(at - before, alongRows ? rect.nLeft : rect.nTop);
        const int32_t last = std::min(at + after, alongRows ? rect.nRight : rect.nBottom);
        int32_t sum = 0;
        for (int32_t near = first; near <= last; ++near)
          sum += (alongRows ? bitmap.At(near, y) : bitmap.At(x, near))[channel];
        const int32_t count = last - first + 1;
        const bool down = count == 64 || before == after;
        result.At(x, y)[channel] =
            static_cast<uint8_t>(down ? sum / count : std::lrint(static_cast<double>(sum) / count));
      }
    }
  }
  return result;
}

TEST(Blur, AveragesOverBoxesInsideItsRectangle) {
  TBitmap32 picture{100, 90, std::vector<TPixel>(9000)};
  std::mt19937 random(1);
  for (TPixel& pixel : picture.arPixels)
    pixel = {static_cast<uint8_t>(random()), static_cast<uint8_t>(random()), static_cast<uint8_t>(random()),
             255};
  const struct {
    TBlurRect rect;
    int k;  // 0: as for a copy
    int32_t before, after;
    int passes;
  } kCases[] = {
      {{10, 5, 80, 70}, 3, 7, 8, 4},  {{-5, -5, 500, 500}, 6, 63, 64, 4},
      {{0, 0, 63, 80}, 6, 33, 33, 4},                                  // too narrow
      {{1, 1, 90, 33}, 0, 31, 32, 3}, {{50, 50, 40, 60}, 3, 0, 0, 0},  // empty
  };
  for (const auto& [rect, k, before, after, passes] : kCases) {
    const TBlurRect inside{std::max(rect.nLeft, 0), std::max(rect.nTop, 0), std::min(rect.nRight, 99),
                           std::min(rect.nBottom, 89)};
    TBitmap32 expected = picture, blurred = picture;
    for (int pass = 0; pass < passes; ++pass)
      expected = Average(expected, inside, pass % 2 == 0, before, after);
    k == 0 ? FastBlurCopy(blurred, rect, true) : FastBlurParam(blurred, rect, k, true);
    EXPECT_EQ(blurred.arPixels, expected.arPixels) << rect.nLeft;
  }
}

}  // namespace
}  // namespace kestro
