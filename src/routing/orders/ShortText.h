#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/FileUtilsU.h"
#include "core/Text.h"

// Texts in the files of accounts and orders: Windows-1252, after their length in 16 bits.
namespace kestro {

inline void WriteShortText(TBinaryWriter& writer, std::string_view text) {
  std::string bytes = AnsiFromText(text);
  if (bytes.size() > UINT16_MAX) bytes.resize(UINT16_MAX);
  writer.Write(static_cast<uint16_t>(bytes.size()));
  writer.WriteBytes(bytes);
}

inline std::string ReadShortText(TBinaryReader& reader) {
  return TextFromAnsi(reader.ReadBytes(reader.ReadWord()));
}

}  // namespace kestro
