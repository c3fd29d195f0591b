#include "background/GBlur2.h"

#include <algorithm>
#include <cmath>

namespace kestro {
namespace {

// Which pixels a box takes in, from its own: at the ends of a line it has fewer.
struct TBox {
  int32_t nBefore, nAfter;
  bool bRound;  // to the nearest, else down
};
constexpr TBox kSmallBox{33, 33, false};

TBox BoxOfRadius(int32_t radius) { return {radius - 1, radius, true}; }

class TBlur final {
 public:
  TBlur(TBitmap32& bitmap, TBlurRect rect)
      : m_Bitmap(bitmap),
        m_Rect{std::max(rect.nLeft, 0), std::max(rect.nTop, 0), std::min(rect.nRight, bitmap.width - 1),
               std::min(rect.nBottom, bitmap.height - 1)} {}

  int32_t Width() const { return m_Rect.nRight - m_Rect.nLeft + 1; }
  int32_t Height() const { return m_Rect.nBottom - m_Rect.nTop + 1; }

  void Run(TBox box, int passes, bool bPremultiply) {
    if (Width() <= 0 || Height() <= 0) return;
    if (bPremultiply)
      ForEachPixel([](uint8_t colour, uint8_t alpha) { return (colour * alpha * 2 + 255) / 510; });
    for (int pass = 0; pass < passes; ++pass) pass % 2 == 0 ? BlurRows(box) : BlurColumns(box);
    if (!bPremultiply) return;
    ForEachPixel([](uint8_t colour, uint8_t alpha) {
      return alpha == 0 ? 0 : std::min((colour * 510 + alpha) / (2 * alpha), 255);
    });
  }

 private:
  template <class Change>
  void ForEachPixel(Change&& change) {
    for (int32_t y = m_Rect.nTop; y <= m_Rect.nBottom; ++y) {
      for (int32_t x = m_Rect.nLeft; x <= m_Rect.nRight; ++x) {
        TPixel& pixel = m_Bitmap.At(x, y);
        for (size_t colour = 0; colour < 3; ++colour)
          pixel[colour] = static_cast<uint8_t>(change(pixel[colour], pixel[3]));
      }
    }
  }

  void BlurRows(TBox box) {
    for (int32_t y = m_Rect.nTop; y <= m_Rect.nBottom; ++y)
      BlurLine(&m_Bitmap.At(m_Rect.nLeft, y), 1, Width(), box);
  }
  void BlurColumns(TBox box) {
    for (int32_t x = m_Rect.nLeft; x <= m_Rect.nRight; ++x)
      BlurLine(&m_Bitmap.At(x, m_Rect.nTop), m_Bitmap.width, Height(), box);
  }

  // The sum moves along with the box, so that a pixel costs the same however large that is.
  void BlurLine(TPixel* first, int32_t step, int32_t count, TBox box) {
    m_Line.resize(static_cast<size_t>(count));
    for (int32_t index = 0; index < count; ++index)
      m_Line[static_cast<size_t>(index)] = first[static_cast<ptrdiff_t>(index) * step];
    std::array<int32_t, 4> sums{};
    int32_t inputs = 0;
    const auto add = [&](int32_t index, int32_t sign) {
      if (index < 0 || index >= count) return;
      for (size_t channel = 0; channel < 4; ++channel)
        sums[channel] += sign * m_Line[static_cast<size_t>(index)][channel];
      inputs += sign;
    };
    for (int32_t index = 0; index < box.nAfter; ++index) add(index, 1);
    for (int32_t index = 0; index < count; ++index) {
      add(index + box.nAfter, 1);
      add(index - box.nBefore - 1, -1);
      const bool rounds = box.bRound && inputs != 64;
      for (size_t channel = 0; channel < 4; ++channel) {
        first[static_cast<ptrdiff_t>(index) * step][channel] = static_cast<uint8_t>(
            rounds ? std::lrint(static_cast<double>(sums[channel]) / inputs) : sums[channel] / inputs);
      }
    }
  }

  TBitmap32& m_Bitmap;
  const TBlurRect m_Rect;
  std::vector<TPixel> m_Line;
};

void Blur(TBitmap32& bitmap, TBlurRect rect, int32_t radius, int passes, bool bPremultiply) {
  TBlur blur(bitmap, rect);
  const bool isLarge = blur.Width() > radius && blur.Height() > radius;
  isLarge ? blur.Run(BoxOfRadius(radius), passes, bPremultiply) : blur.Run(kSmallBox, 4, true);
}

}  // namespace

void FastBlurCopy(TBitmap32& bitmap, TBlurRect rect, bool bPremultiply) {
  Blur(bitmap, rect, 32, 3, bPremultiply);
}

void FastBlurParam(TBitmap32& bitmap, TBlurRect rect, int32_t k, bool bPremultiply) {
  Blur(bitmap, rect, 1 << std::clamp(k, 0, 16), 4, bPremultiply);
}

}  // namespace kestro
