/*
 * Hashes bytes in blocks of 12, each added to three words of state and mixed, with a separate
 * finish for the last block. Text is first turned into UTF-16, on the stack if possible, and then
 * takes the same path.
 */
#include "core/Lookup3.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/Text.h"

namespace kestro {
namespace {

// Add() copies bytes straight into words, which gives the hash's values only where the lowest byte
// comes first.
static_assert(std::endian::native == std::endian::little);

struct State {
  uint32_t a, b, c;

  // Absent bytes count as zeros: 5 bytes change a, add one byte's value to b and leave c alone.
  void Add(const char* bytes, size_t size) {  // 12 at most
    uint32_t words[3] = {};
    std::memcpy(words, bytes, size);
    a += words[0];
    b += words[1];
    c += words[2];
  }

  void Mix() {
    const auto step = [](uint32_t& x, uint32_t& y, uint32_t z, int bits) {
      x = (x - y) ^ std::rotl(y, bits);
      y += z;
    };
    step(a, c, b, 4);
    step(b, a, c, 6);
    step(c, b, a, 8);
    step(a, c, b, 16);
    step(b, a, c, 19);
    step(c, b, a, 4);
  }

  void Finish() {
    const auto step = [](uint32_t& x, uint32_t y, int bits) { x = (x ^ y) - std::rotl(y, bits); };
    step(c, b, 14);
    step(a, c, 11);
    step(b, a, 25);
    step(c, b, 16);
    step(a, c, 4);
    step(b, a, 14);
    step(c, b, 24);
  }
};

}  // namespace

uint32_t Lookup3(const void* data, size_t size, uint32_t initial) {
  const uint32_t start = 0xDEADBEEF + static_cast<uint32_t>(size) + initial;
  if (size == 0) return start;
  State state{start, start, start};
  const char* bytes = static_cast<const char*>(data);
  // The last 1 to 12 bytes stay for Finish(): 24 bytes are mixed once, 25 twice.
  for (; size > 12; size -= 12, bytes += 12) {
    state.Add(bytes, 12);
    state.Mix();
  }
  state.Add(bytes, size);
  state.Finish();
  return state.c;
}

uint32_t Lookup3Text(std::string_view text, uint32_t initial) {
  char16_t units[64];  // tickers and the like need no memory
  const bool isShort =
      text.size() <= std::size(units) && std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
  if (isShort) {
    std::ranges::copy(text, units);
    return Lookup3(units, text.size() * sizeof(char16_t), initial);
  }
  const std::u16string converted = Utf16FromText(text);
  return Lookup3(converted.data(), converted.size() * sizeof(char16_t), initial);
}

}  // namespace kestro
