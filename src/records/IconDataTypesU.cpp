/*
 * Gives names to the icon codes through small tables and joins an icon file's data into one line
 * of text.
 */
#include "records/IconDataTypesU.h"

#include "records/RecordText.h"

namespace kestro {

std::string IconTypeToStr(TIconType type) {
  // The numbers repeat the order of the enum, so both must change together. Code 0 has no row and
  // becomes "Unknown", as in the other tables here.
  constexpr TCodeName kNames[] = {{1, "Company"}, {2, "Currency"}, {3, "Crypto"}, {4, "Exchange"}};
  return CodeToName(kNames, type, "Unknown");
}

std::string IconFormatToStr(TIconFormat format) {
  constexpr TCodeName kNames[] = {{1, "SVG"}, {2, "PNG"}, {3, "JPEG"}};
  return CodeToName(kNames, format, "Unknown");
}

std::string IconDimensionToStr(TIconDimension dimension) {
  // The codes do not follow the size: 54x54 and 20x20 come after 128x128, as in the enum.
  constexpr TCodeName kNames[] = {{1, "16x16"},   {2, "24x24"}, {3, "32x32"}, {4, "64x64"},
                                  {5, "128x128"}, {6, "54x54"}, {7, "20x20"}};
  return CodeToName(kNames, dimension, "Unknown");
}

std::string IconThemeToStr(TIconTheme theme) {
  constexpr TCodeName kNames[] = {{1, "Black"}, {2, "White"}, {3, "Color"}};
  return CodeToName(kNames, theme, "Unknown");
}

std::string TServerIconFileData::ToString() const {
  return RecordText(strName, " - ", IconTypeToStr(nType), " - ", IconFormatToStr(nFormat), " - ",
                    IconDimensionToStr(nDimensions), " - ", IconThemeToStr(nTheme), " - ", strFileName, " - ",
                    nFileSize, " | ", nChecksum);
}

}  // namespace kestro
