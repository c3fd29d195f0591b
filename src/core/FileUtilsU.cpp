#include "core/FileUtilsU.h"

#include <algorithm>
#include <exception>

#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MessageDigest5.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Case.h"

namespace kestro {
namespace {

namespace fs = std::filesystem;
using platform::File;

constexpr int32_t kUnfinishedSection = -1;

std::string Encode(std::string_view text, TTextEncoding encoding) {
  switch (encoding) {
    case TTextEncoding::Utf16: {
      const std::u16string units = Utf16FromText(text);
      return {reinterpret_cast<const char*>(units.data()), units.size() * sizeof(char16_t)};
    }
    case TTextEncoding::Ansi:
      return AnsiFromText(text);
    case TTextEncoding::Utf8:
      break;
  }
  return std::string(text);
}

std::string Decode(std::string_view bytes, TTextEncoding encoding) {
  switch (encoding) {
    case TTextEncoding::Utf16: {
      std::u16string units(bytes.size() / sizeof(char16_t), u'\0');
      bytes.copy(reinterpret_cast<char*>(units.data()), units.size() * sizeof(char16_t));
      return TextFromUtf16(units);
    }
    case TTextEncoding::Ansi:
      return TextFromAnsi(bytes);
    case TTextEncoding::Utf8:
      break;
  }
  return std::string(bytes);
}

// Of a character that begins with this byte.
size_t ByteCount(char first, TTextEncoding encoding) {
  if (encoding != TTextEncoding::Utf8) return encoding == TTextEncoding::Utf16 ? sizeof(char16_t) : 1;
  const auto byte = static_cast<uint8_t>(first);
  return byte < 0xC0 ? 1 : byte < 0xE0 ? 2 : byte < 0xF0 ? 3 : 4;
}

TDateTime LocalDateTime(int64_t unixMilliseconds) {
  return TTimeZone::ToLocalTime(UnixMsToDateTime(unixMilliseconds));
}

// With a separator at its end the name of a link means the folder behind it.
fs::path FolderItself(std::string_view folder) { return (platform::NativePath(folder) / "").parent_path(); }

}  // namespace

void TBinaryWriter::Write(std::string_view text) {
  const std::string bytes = Encode(text, m_Encoding);
  Write7BitEncodedInt(static_cast<uint32_t>(bytes.size()));
  WriteBytes(bytes);
}

void TBinaryWriter::WriteChars(std::string_view text) { WriteBytes(Encode(text, m_Encoding)); }

void TBinaryWriter::WriteChar(char16_t unit) {
  if ((unit & 0xF800) == 0xD800) throw std::invalid_argument("Surrogates not allowed as a single char");
  WriteChars(TextFromUtf16({&unit, 1}));
}

void TBinaryWriter::Write7BitEncodedInt(uint32_t value) {
  for (; value >= 0x80; value >>= 7) Write(static_cast<uint8_t>(value | 0x80));
  Write(static_cast<uint8_t>(value));
}

void TSectionedBinaryWriter::BeginSection() {
  if (m_SectionStart) throw std::logic_error("Não é possível chamar BeginSection recursivamente");
  m_SectionStart = m_Bytes.size();
  Write(kUnfinishedSection);
}

void TSectionedBinaryWriter::EndSection() {
  if (!m_SectionStart) return;
  const auto length = static_cast<int32_t>(m_Bytes.size() - *m_SectionStart - sizeof(int32_t));
  std::memcpy(&m_Bytes[*m_SectionStart], &length, sizeof length);
  m_SectionStart.reset();
}

std::string_view TBinaryReader::Take(size_t count, const char* error) {
  if (count > Remaining()) throw EStreamError(error);
  m_Position += count;
  return m_Bytes.substr(m_Position - count, count);
}

bool TBinaryReader::Seek(size_t position) {
  if (position > m_Bytes.size()) return false;
  m_Position = position;
  return true;
}

uint32_t TBinaryReader::Read7BitEncodedInt() {
  constexpr int kMostBits = 35;
  uint32_t value = 0;
  for (int shift = 0; shift < kMostBits; shift += 7) {
    const uint8_t byte = ReadByte();
    value |= uint32_t{byte & 0x7Fu} << shift;
    if (byte < 0x80) return value;
  }
  throw EStreamError("Invalid 7 bit integer stream encoding");
}

std::string TBinaryReader::ReadString() {
  const uint32_t length = Read7BitEncodedInt();
  if (length > INT32_MAX) throw EStreamError("Invalid string length");
  return Decode(ReadBytes(length), m_Encoding);
}

std::string TBinaryReader::ReadChars(size_t count) {
  const size_t start = m_Position;
  for (size_t units = 0; units < count && Remaining() > 0;) {
    const size_t bytes = ByteCount(m_Bytes[m_Position], m_Encoding);
    ReadBytes(bytes);
    units += bytes == 4 ? 2 : 1;
  }
  return Decode(m_Bytes.substr(start, m_Position - start), m_Encoding);
}

char16_t TBinaryReader::ReadChar() {
  if (Remaining() == 0) throw EStreamError("Attempt to read past end of stream");
  return Utf16FromText(ReadChars(1)).front();
}

int32_t TSectionedBinaryReader::BeginRead() {
  if (m_Section) throw std::logic_error("Não é possível ler uma sessão recursivamente");
  const int32_t length = ReadInteger();
  // A crash while the section was written leaves a negative length.
  if (length < 0 || static_cast<size_t>(length) > Remaining()) throw EStreamError("Invalid section length");
  m_Section = {Position(), length};
  return length;
}

int32_t TSectionedBinaryReader::SkipCurrent() {
  if (!m_Section) return 0;
  const auto consumed = static_cast<int32_t>(Position() - m_Section->start);
  Seek(m_Section->start + static_cast<size_t>(m_Section->length));
  m_Section.reset();
  return consumed;
}

TKestroBinaryWriter::TKestroBinaryWriter(std::string_view path, bool append, TTextEncoding encoding,
                                         size_t bufferSize)
    : m_File(path, append ? File::Access::Append : File::Access::Write, File::Sharing::ReadOnly),
      m_Buffer(encoding),
      m_BufferSize(bufferSize) {}

TKestroBinaryWriter::~TKestroBinaryWriter() {
  try {
    Flush();
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(this,
                                      std::string("TKestroBinaryWriter.Destroy : Error=") + error.what());
  }
}

void TKestroBinaryWriter::WriteAnsiString(std::string_view text) {
  m_Buffer.WriteBytes(AnsiFromText(text));
  FlushWhenFull();
}

void TKestroBinaryWriter::FlushWhenFull() {
  if (m_Buffer.Bytes().size() >= m_BufferSize) Flush();
}

void TKestroBinaryWriter::Flush() { m_File.Write(m_Buffer.TakeBytes()); }

TKestroBinaryReader::TKestroBinaryReader(std::string_view path) : TBinaryReader({}, TTextEncoding::Ansi) {
  File file(path, File::Access::Read, File::Sharing::ReadOnly);
  m_Content = file.Read(static_cast<size_t>(file.Size()));
  m_Bytes = m_Content;
}

std::string TKestroBinaryReader::ReadAnsiString(int lengthBytes) {
  int32_t length = 0;
  const std::string_view prefix = Take(static_cast<size_t>(lengthBytes), "Stream read error");
  prefix.copy(reinterpret_cast<char*>(&length), sizeof length);
  const auto fail = [this](const std::string& what) {
    m_Failed = true;
    TExceptionObject::SilentException(this, "TKestroBinaryReader.ReadString: " + what);
  };
  if (length < 0) {
    fail("Invalid length (" + std::to_string(length) + ")");
    return "";
  }
  const size_t count = static_cast<size_t>(length);
  if (count > Remaining()) fail("Trying to read past EoF");
  return TextFromAnsi(ReadBytes(std::min(count, Remaining())));
}

TKestroFileHelper::TKestroFileHelper(std::string_view path, bool log)
    : m_FileName(path), m_Reader({}, TTextEncoding::Utf16) {
  if (!platform::FileExists(path)) {
    if (log) LogKestro("TKestroFileHelper File=" + m_FileName + " does not exist");
    return;
  }
  m_Times = platform::GetFileTimes(path).value_or(platform::FileTimes{});
  m_Content = platform::ReadWholeFile(path);
  m_Reader = TSectionedBinaryReader(m_Content, TTextEncoding::Utf16);
  if (!log) return;
  const auto text = [](int64_t time) {
    return FormatDateTime("dd/mm/yyyy hh:mm:ss.zzz", LocalDateTime(time));
  };
  LogKestro(Format("TKestroFileHelper Reading file=%s | Size=%d LastAccessed=%s Created=%s", m_FileName,
                   m_Content.size(), text(m_Times.access), text(m_Times.creation)));
}

bool TKestroFileHelper::Seek(int32_t position) {
  if (position >= 0 && m_Reader.Seek(static_cast<size_t>(position))) return true;
  m_LastError = Format("Invalid position %d, stream size=%d", position, m_Content.size());
  return false;
}

void DeleteFileIfExists(std::string_view path) { platform::DeleteFile(path); }

void DeleteFilesInFolder(std::string_view folder) {
  std::error_code ignored;  // where nothing can be seen, nothing is found either
  if (fs::is_symlink(FolderItself(folder), ignored)) return;
  for (const std::string& name : platform::FindFiles(folder, "*.*")) {
    platform::DeleteFile(std::string(folder) + name);
  }
}

void MakeEmptyFolder(std::string_view folder, std::string_view caller) {
  std::error_code error;
  // A file that another thread deletes or adds meanwhile ends it half-way, such as that of a cancelled
  // download.
  for (int attempts = 0; attempts < 100; ++attempts) {
    fs::remove_all(FolderItself(folder), error);
    if (error != std::errc::no_such_file_or_directory && error != std::errc::directory_not_empty) break;
  }
  if (error || !platform::CreateFolders(folder))
    LogError(std::string(caller) + ": " + std::string(folder) + " " + error.message());
}

std::string GetMD5FIle(std::string_view path) {
  if (!platform::FileExists(path)) return "";
  const char* step = "Open";
  try {
    File file(path, File::Access::Read, File::Sharing::ReadOnly);
    step = "Other";
    TMD5 md5;
    constexpr size_t kBlock = 64 * 1024;
    for (std::string block = file.Read(kBlock); !block.empty(); block = file.Read(kBlock)) md5.Update(block);
    return md5.AsString();
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(nullptr, std::string("FileUtilsU.GetMD5FIle : ") + step + " Filename=" +
                                                   std::string(path) + " Error=" + error.what());
    return "";
  }
}

std::string GetFileTimesText(std::string_view path) {
  const auto times = platform::GetFileTimes(path);
  if (!times) return "";
  return "(Creation=" + DateTimeToStr(LocalDateTime(times->creation)) +
         " Access=" + FormatDateTime("d/m/y hh:mm:ss.zzz", LocalDateTime(times->access)) + ")";
}

TDateTime GetDateFromFileName(std::string_view path, std::string_view prefix) {
  std::string name = platform::NativePath(path).stem().string();
  const std::string foldedPrefix = platform::FoldCase(prefix);
  size_t found = 0;
  while (!prefix.empty() && (found = platform::FoldCase(name).find(foldedPrefix)) != name.npos) {
    name.erase(found, prefix.size());
  }
  const std::vector<std::string> parts = SplitText(name, '_');
  const auto number = [&](size_t index) {
    return index < parts.size() ? TextToInt32(parts[index]).value_or(0) : 0;
  };
  if (const auto date = TryMakeDateTime(number(0), number(1), number(2))) return *date;
  LogError("QuorvUtils.GetDateFromFileName - Unable to extract date from filename - strFileName: " + name);
  const auto times = platform::GetFileTimes(path);
  return times ? LocalDateTime(times->write) : 0;
}

bool IsPlainFileName(std::string_view name) {
  const auto unfit = [](char c) {
    return static_cast<unsigned char>(c) < ' ' || c == '\x7F' || c == '/' || c == '\\' || c == ':';
  };
  return !name.empty() && name != "." && name.find("..") == name.npos && std::ranges::none_of(name, unfit);
}

bool IsPathBelow(std::string_view path) {
  return std::ranges::all_of(SplitText(platform::NativePath(path).native(), '/'),
                             [](const std::string& part) { return IsPlainFileName(part); });
}

}  // namespace kestro
