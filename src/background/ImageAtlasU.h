#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "core/PictureU.h"

namespace kestro {

// Packs many small icons into the cells of a few large pictures, the pages. Those are never given up.
//
// Belongs to one thread.
class TImageAtlas final {
 public:
  // A page is `cellsPerSide` cells wide and as many high.
  TImageAtlas(int32_t cellWidth, int32_t cellHeight, int32_t cellsPerSide)
      : m_nCellWidth(cellWidth), m_nCellHeight(cellHeight), m_nCellsPerSide(cellsPerSide) {}

  struct TPlace {
    int32_t nPage = 0;
    platform::Area Rect;
    bool operator==(const TPlace&) const = default;
  };

  // Draws the icon in that size into a cell of its own, which has one user then; the answer is the cell's
  // number. What is larger than a cell becomes smaller; a negative size means that of a cell.
  int32_t AddImage(const TBitmap32& image, int32_t width = -1, int32_t height = -1);
  const TBitmap32& PageOf(int32_t item) const {
    return m_arPages.at(static_cast<size_t>(PlaceOf(item).nPage));
  }
  TPlace PlaceOf(int32_t item) const { return m_arItems.at(static_cast<size_t>(item)).Place; }
  int32_t GetUsers(int32_t item) const {
    return Has(item) ? m_arItems[static_cast<size_t>(item)].nUsers : -1;
  }
  bool AddUsers(int32_t item, int32_t delta);  // false: there is no such cell
  void Release(int32_t item);                  // by its last user: the cell is free again

 private:
  struct TAtlasItem {
    bool InUse = false;
    TPlace Place;
    int32_t nUsers = 0;
  };

  bool Has(int32_t item) const { return item >= 0 && static_cast<size_t>(item) < m_arItems.size(); }

  const int32_t m_nCellWidth, m_nCellHeight, m_nCellsPerSide;
  std::vector<TBitmap32> m_arPages;
  std::vector<TAtlasItem> m_arItems;  // one for each cell, page by page and there column by column
};

}  // namespace kestro
