#include "core/PseudoRNGU.h"

namespace kestro {
namespace {

constexpr uint32_t kStart = 161'803'398;  // never change: whoever checks a log file uses it too

}  // namespace

TPseudoRNG::TPseudoRNG(uint32_t a_nSeed) {
  uint32_t previous = kStart - a_nSeed;
  uint32_t next = 1;
  m_arSeed[54] = previous;
  for (size_t i = 1; i < 54; ++i) {
    m_arSeed[21 * i % 55] = next;
    const uint32_t difference = previous - next;
    previous = next;
    next = difference;
  }
  for (int round = 0; round < 4; ++round) {
    for (size_t k = 1; k < 55; ++k) m_arSeed[k] -= m_arSeed[1 + (k + 30) % 54];
  }
}

uint32_t TPseudoRNG::Next(uint32_t a_nMin, uint32_t a_nMax) {
  m_nNext = m_nNext % 54 + 1;
  m_nPrevious = m_nPrevious % 54 + 1;
  const uint32_t difference = m_arSeed[m_nNext] - m_arSeed[m_nPrevious];
  return a_nMin + static_cast<uint32_t>(difference / 4'294'967'295.0 * (a_nMax - a_nMin));
}

}  // namespace kestro
