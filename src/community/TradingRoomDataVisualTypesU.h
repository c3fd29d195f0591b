#pragma once

#include "community/TradingRoomDataTypesU.h"
#include "core/PictureU.h"

namespace kestro {

// A file of a user as a window lists it. The window fills in what it shows.
struct TChatFileHistoryVisual : TChatFileHistory {
  TPicture picImagePreview, bmpImage;
  TPicture picNoImage;      // in place of a preview
  platform::Area recPaint;  // where the entry was painted
  bool bImage = false;      // the file is a picture
};

}  // namespace kestro
