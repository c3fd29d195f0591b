#include "background/ImageAtlasU.h"

#include <algorithm>

namespace kestro {

int32_t TImageAtlas::AddImage(const TBitmap32& image, int32_t width, int32_t height) {
  const auto free = std::ranges::find(m_arItems, false, &TAtlasItem::InUse);
  const auto item = static_cast<int32_t>(free - m_arItems.begin());
  const int32_t cells = m_nCellsPerSide * m_nCellsPerSide, cell = item % cells;
  if (free == m_arItems.end()) {
    m_arPages.emplace_back(m_nCellsPerSide * m_nCellWidth, m_nCellsPerSide * m_nCellHeight);
    m_arItems.resize(m_arItems.size() + static_cast<size_t>(cells));
  }
  const TPlace place{.nPage = item / cells,
                     .Rect = {.x = cell / m_nCellsPerSide * m_nCellWidth,
                              .y = cell % m_nCellsPerSide * m_nCellHeight,
                              .width = width < 0 ? m_nCellWidth : std::min(width, m_nCellWidth),
                              .height = height < 0 ? m_nCellHeight : std::min(height, m_nCellHeight)}};
  DrawPicture(m_arPages[static_cast<size_t>(place.nPage)], place.Rect, image, platform::Drawing::Replace);
  m_arItems[static_cast<size_t>(item)] = {.InUse = true, .Place = place, .nUsers = 1};
  return item;
}

bool TImageAtlas::AddUsers(int32_t item, int32_t delta) {
  if (!Has(item)) return false;
  int32_t& users = m_arItems[static_cast<size_t>(item)].nUsers;
  users = std::max(users + delta, 0);
  return true;
}

void TImageAtlas::Release(int32_t item) {
  if (!Has(item)) return;
  if (GetUsers(item) > 1) {
    AddUsers(item, -1);
  } else {
    m_arItems[static_cast<size_t>(item)].InUse = false;
  }
}

}  // namespace kestro
