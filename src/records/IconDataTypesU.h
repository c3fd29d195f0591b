#pragma once

#include <cstdint>
#include <string>

#include "records/CodeTable.h"

// Icons of assets, currencies, coins and exchanges, which the Info server hands out as image files.
namespace kestro {

enum class TIconType : uint8_t { itUnknown, itCompany, itCurrency, itCrypto, itExchange };
enum class TIconFormat : uint8_t { ifUnknown, ifSVG, ifPNG, ifJPEG };
enum class TIconDimension : uint8_t {
  idUnknown,
  id16x16,
  id24x24,
  id32x32,
  id64x64,
  id128x128,
  id54x54,
  id20x20
};
enum class TIconTheme : uint8_t { ithUnknown, ithBlack, ithWhite, ithColor };

std::string IconTypeToStr(TIconType type);
std::string IconFormatToStr(TIconFormat format);
std::string IconDimensionToStr(TIconDimension dimension);
std::string IconThemeToStr(TIconTheme theme);

// An icon file on its way from the server. The first five fields are the icon's key.
struct TServerIconFileData {
  std::string strName;
  TIconType nType{};
  TIconFormat nFormat{};
  TIconDimension nDimensions{};
  TIconTheme nTheme{};
  std::string strFileName;      // a plain name, chosen by the server
  std::string strTempFileName;  // while the file is incomplete
  uint32_t nChecksum = 0;       // sum of all bytes
  int32_t nFileSize = 0;
  int32_t nFileStart = 0;  // where the next part begins
  int32_t nReqTries = 0;   // downloads repeated after a wrong checksum
  bool bRequested = false, bCompleted = false;

  std::string ToString() const;
};

// A part of an icon file.
struct TServerIconProcessData {
  TServerIconFileData ServerIconFD;
  std::string arrByteBuffer;  // the bytes from ServerIconFD.nFileStart on
  bool bLastPacket = false;
};

}  // namespace kestro
