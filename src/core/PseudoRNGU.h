#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace kestro {

// Numbers that follow from the seed alone, the same on every machine and for ever: the codes in the log files
// rest on them. Of no use where somebody might guess.
class TPseudoRNG final {
 public:
  explicit TPseudoRNG(uint32_t a_nSeed);
  uint32_t Next(uint32_t a_nMin, uint32_t a_nMax);  // both included; repeats after 54 calls

 private:
  std::array<uint32_t, 55> m_arSeed{};  // the first is not used
  size_t m_nNext = 0;
  size_t m_nPrevious = 21;
};

}  // namespace kestro
