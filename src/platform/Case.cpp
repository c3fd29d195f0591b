#include "platform/Case.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace kestro::platform {
namespace {

unsigned char FoldedByte(std::string_view text, size_t index) {
  const auto byte = static_cast<unsigned char>(text[index]);
  // In UTF-8 the letters from U+00C0 to U+00FE are C3 and a byte whose bit 0x20 is the case, but for the
  // signs of multiplication and division.
  const bool isSmallAccented =
      byte >= 0xA0 && byte <= 0xBE && byte != 0xB7 && index > 0 && text[index - 1] == '\xC3';
  return (byte >= 'a' && byte <= 'z') || isSmallAccented ? byte - 0x20 : byte;
}

}  // namespace

std::string FoldCase(std::string_view text) {
  std::string folded(text.size(), '\0');
  for (size_t i = 0; i < text.size(); ++i) folded[i] = static_cast<char>(FoldedByte(text, i));
  return folded;
}

bool LessIgnoringCase::operator()(std::string_view a, std::string_view b) const {
  const size_t size = std::min(a.size(), b.size());
  // Names of settings begin alike for dozens of letters.
  size_t i = 0;
  for (uint64_t left = 0, right = 0; i + sizeof left <= size; i += sizeof left) {
    std::memcpy(&left, a.data() + i, sizeof left);
    std::memcpy(&right, b.data() + i, sizeof right);
    if (left != right) break;
  }
  for (; i < size; ++i) {
    const unsigned char left = FoldedByte(a, i), right = FoldedByte(b, i);
    if (left != right) return left < right;
  }
  return a.size() < b.size();
}

}  // namespace kestro::platform
