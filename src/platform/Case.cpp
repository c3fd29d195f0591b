#include "platform/Case.h"

namespace kestro::platform {

std::string FoldCase(std::string_view text) {
  std::string folded(text);
  unsigned char previous = 0;
  for (char& character : folded) {
    const auto byte = static_cast<unsigned char>(character);
    // In UTF-8 the letters from U+00C0 to U+00FE are C3 and a byte whose bit 0x20 is the case, but for the
    // signs of multiplication and division.
    const bool isSmallAccented = previous == 0xC3 && byte >= 0xA0 && byte <= 0xBE && byte != 0xB7;
    if ((byte >= 'a' && byte <= 'z') || isSmallAccented) character = static_cast<char>(byte - 0x20);
    previous = byte;
  }
  return folded;
}

}  // namespace kestro::platform
