#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "core/GlobalTimeUtilsU.h"
#include "platform/Files.h"

// The encoding of the library's binary files: little-endian numbers, texts after their byte count in 7-bit
// groups, and sections with their length in front, so that a reader can skip what it does not know.
namespace kestro {

enum class TTextEncoding : uint8_t { Utf8, Utf16, Ansi };

// What a file should hold is not there.
class EStreamError : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Puts values one after the other into Bytes().
class TBinaryWriter {
 public:
  explicit TBinaryWriter(TTextEncoding encoding = TTextEncoding::Utf8) : m_Encoding(encoding) {}

  template <class T>
  requires std::is_arithmetic_v<T>
  void Write(T value) {
    char bytes[sizeof value];
    std::memcpy(bytes, &value, sizeof value);
    WriteBytes({bytes, sizeof value});
  }
  void Write(std::string_view text);
  // Characters without their count. One alone is a UTF-16 unit, and half a pair is none:
  // std::invalid_argument.
  void WriteChars(std::string_view text);
  void WriteChar(char16_t unit);
  void Write7BitEncodedInt(uint32_t value);
  void WriteBytes(std::string_view bytes) { m_Bytes += bytes; }  // without a count

  const std::string& Bytes() const { return m_Bytes; }
  std::string TakeBytes() { return std::exchange(m_Bytes, {}); }

 protected:
  std::string m_Bytes;

 private:
  TTextEncoding m_Encoding;
};

class TSectionedBinaryWriter final : public TBinaryWriter {
 public:
  using TBinaryWriter::TBinaryWriter;
  void BeginSection();  // sections do not nest: throws std::logic_error
  void EndSection();

 private:
  std::optional<size_t> m_SectionStart;
};

// Reads values from bytes that it does not own. All reads throw EStreamError when the bytes end before the
// value.
class TBinaryReader {
 public:
  explicit TBinaryReader(std::string_view bytes, TTextEncoding encoding = TTextEncoding::Utf8)
      : m_Bytes(bytes), m_Encoding(encoding) {}

  template <class T>
  requires std::is_arithmetic_v<T> T Read() {
    T value;
    std::memcpy(&value, Take(sizeof value, "Stream read error").data(), sizeof value);
    return value;
  }
  bool ReadBoolean() { return ReadByte() != 0; }
  uint8_t ReadByte() { return Read<uint8_t>(); }
  int8_t ReadShortInt() { return Read<int8_t>(); }
  int16_t ReadSmallInt() { return Read<int16_t>(); }
  uint16_t ReadWord() { return Read<uint16_t>(); }
  int32_t ReadInteger() { return Read<int32_t>(); }
  uint32_t ReadCardinal() { return Read<uint32_t>(); }
  int64_t ReadInt64() { return Read<int64_t>(); }
  uint64_t ReadUInt64() { return Read<uint64_t>(); }
  float ReadSingle() { return Read<float>(); }
  double ReadDouble() { return Read<double>(); }
  std::string ReadString();
  char16_t ReadChar();
  std::string ReadChars(size_t count);  // that many UTF-16 units; fewer where the bytes end
  uint32_t Read7BitEncodedInt();
  std::string_view ReadBytes(size_t count) { return Take(count, "Attempt to read past end of stream"); }

  size_t Position() const { return m_Position; }
  size_t Remaining() const { return m_Bytes.size() - m_Position; }
  bool Seek(size_t position);  // false outside the bytes, which changes nothing

 protected:
  std::string_view Take(size_t count, const char* error);
  std::string_view m_Bytes;

 private:
  size_t m_Position = 0;
  TTextEncoding m_Encoding;
};

class TSectionedBinaryReader final : public TBinaryReader {
 public:
  using TBinaryReader::TBinaryReader;
  // Enters the next section and gives its length. Throws EStreamError when the file does not hold it whole,
  // and std::logic_error inside a section.
  int32_t BeginRead();
  // Goes to the end of the section, whatever was read of it, and gives the number of bytes that were.
  int32_t SkipCurrent();

 private:
  struct Section {
    size_t start;
    int32_t length;
  };
  std::optional<Section> m_Section;
};

// Writes a file through a buffer. Other writers of this kind are kept out until it is gone.
class TKestroBinaryWriter final {
 public:
  TKestroBinaryWriter(std::string_view path, bool append, TTextEncoding encoding = TTextEncoding::Utf8,
                      size_t bufferSize = 256 * 1024);
  ~TKestroBinaryWriter();  // reports what Flush() would throw

  template <class T>
  void Write(const T& value) {
    m_Buffer.Write(value);
    FlushWhenFull();
  }
  void WriteAnsiString(std::string_view text);  // in Windows-1252, without a count
  void Flush();

 private:
  void FlushWhenFull();

  platform::File m_File;
  TBinaryWriter m_Buffer;
  size_t m_BufferSize;
};

// Reads a file whose texts are Windows-1252.
class TKestroBinaryReader final : public TBinaryReader {
 public:
  explicit TKestroBinaryReader(std::string_view path);
  TKestroBinaryReader(const TKestroBinaryReader&) = delete;
  TKestroBinaryReader& operator=(const TKestroBinaryReader&) = delete;
  // A text after its length in 1 to 4 bytes. A length that cannot be is reported and sets Failed(): what
  // follows in the file is then misplaced.
  std::string ReadAnsiString(int lengthBytes);
  bool Failed() const { return m_Failed; }

 private:
  std::string m_Content;
  bool m_Failed = false;
};

// A whole file in memory, read section by section. Empty when there is no file.
class TKestroFileHelper final {
 public:
  TKestroFileHelper(std::string_view path, bool log);
  TKestroFileHelper(const TKestroFileHelper&) = delete;
  TKestroFileHelper& operator=(const TKestroFileHelper&) = delete;

  const std::string& FileName() const { return m_FileName; }
  const std::string& LastError() const { return m_LastError; }
  const platform::FileTimes& Times() const { return m_Times; }
  TSectionedBinaryReader& Reader() { return m_Reader; }
  bool Seek(int32_t position);  // false, with a text in LastError(), outside the file

 private:
  std::string m_FileName;
  std::string m_LastError;
  platform::FileTimes m_Times;
  std::string m_Content;
  TSectionedBinaryReader m_Reader;
};

// Whether a name from outside names a file and nothing else: no folder, no device, nothing invisible.
bool IsPlainFileName(std::string_view name);
// Whether a path from outside, with "/" or "\", stays below the folder where it starts.
bool IsPathBelow(std::string_view path);

void DeleteFileIfExists(std::string_view path);
// What lies behind a link is not the library's to delete: the first leaves it alone, and the second puts a
// folder of its own in the link's place.
void DeleteFilesInFolder(std::string_view folder);  // leaves its folders alone
// A failure is logged, in the caller's name.
void MakeEmptyFolder(std::string_view folder, std::string_view caller = "MakeEmptyFolder");
std::string GetMD5FIle(std::string_view path);  // upper-case hexadecimal; empty when it cannot be read
std::string GetFileTimesText(std::string_view path);
// The date in a name such as Dump_2024_01_31.log with the prefix "Dump_"; else the time of the last write.
TDateTime GetDateFromFileName(std::string_view path, std::string_view prefix);

}  // namespace kestro
