/*
 * Checks the binary readers and writers for the library's files, and the helpers for folders, file
 * names, times and digests. Written, SectionedFile and ReadSections build and read the bytes that
 * tests share. A section is a 4-byte length followed by its content; BeginSection or BeginRead
 * opens it and EndSection or SkipCurrent closes it, so a reader can pass over fields at its end
 * that it does not know.
 */
#include <gmock/gmock.h>

#include <string>
#include <thread>

#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"

namespace kestro {
namespace {

using platform::WriteWholeFile;

std::string Bytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }

template <class... Values>
std::string Written(TTextEncoding encoding, const Values&... values) {
  TBinaryWriter writer(encoding);
  (writer.Write(values), ...);
  return writer.Bytes();
}

TEST(FileUtilsTest, EncodesValuesAsFilesHoldThem) {
  using enum TTextEncoding;
  EXPECT_EQ(Written(Utf8, true, int16_t{-2}, 258, ""), Bytes({1, 0xFE, 0xFF, 2, 1, 0, 0, 0}));
  // String counts are in bytes after encoding: "ç" counts 2 in UTF-8 and 1 in Ansi, "aç" counts 4
  // in UTF-16.
  EXPECT_EQ(Written(Utf8, "ç"), Bytes({2, 0xC3, 0xA7}));
  EXPECT_EQ(Written(Utf16, "aç"), Bytes({4, 'a', 0, 0xE7, 0}));
  EXPECT_EQ(Written(Ansi, "ç"), Bytes({1, 0xE7}));
  // Counts take 7 bits per byte, low bits first, with the top bit for more to come: 300 = 2 * 128
  // + 44 becomes 0xAC, 0x02.
  EXPECT_EQ(Written(Utf8, std::string(300, 'x')).substr(0, 3), Bytes({0xAC, 0x02, 'x'}));
}

TEST(FileUtilsTest, ReadsBackWhatItWrote) {
  for (const auto encoding : {TTextEncoding::Utf8, TTextEncoding::Utf16, TTextEncoding::Ansi}) {
    const std::string bytes = Written(encoding, "Opção", 1.5, int64_t{-7}, uint8_t{200}, 2.5f);
    TBinaryReader reader(bytes, encoding);
    EXPECT_EQ(reader.ReadString(), "Opção");
    EXPECT_EQ(reader.ReadDouble(), 1.5);
    EXPECT_EQ(reader.ReadInt64(), -7);
    EXPECT_EQ(reader.ReadByte(), 200);
    EXPECT_EQ(reader.ReadSingle(), 2.5f);
    EXPECT_EQ(reader.Remaining(), 0u);
    EXPECT_THROW(reader.ReadBoolean(), EStreamError);
  }
}

TEST(FileUtilsTest, CharactersTravelWithoutTheirCount) {
  for (const auto encoding : {TTextEncoding::Utf8, TTextEncoding::Utf16}) {
    TBinaryWriter writer(encoding);
    writer.WriteChar(u'ç');
    writer.WriteChars("a€😀z");
    // Half a surrogate pair is no character; the call leaves no bytes behind, as the reads below
    // show.
    EXPECT_THROW(writer.WriteChar(0xD83D), std::invalid_argument);
    TBinaryReader reader(writer.Bytes(), encoding);
    EXPECT_EQ(reader.ReadChar(), u'ç');
    // The count is in UTF-16 units, of which the emoji takes two. At the end ReadChars gives what
    // is left, where ReadChar throws.
    EXPECT_EQ(reader.ReadChars(4), "a€😀");
    EXPECT_EQ(reader.ReadChars(4), "z");
    EXPECT_THROW(reader.ReadChar(), EStreamError);
  }
}

TEST(FileUtilsTest, RefusesLengthsThatCannotBe) {
  // In 7-bit groups the first is -1 as a 32-bit number, and the second does not end within five
  // bytes.
  const std::string negative = Bytes({0xFF, 0xFF, 0xFF, 0xFF, 0x0F}), endless(6, '\xFF');
  // Claims 2,147,483,647 bytes with one behind it.
  const std::string beyond = Bytes({0xFF, 0xFF, 0xFF, 0xFF, 0x07, 'a'});
  for (const std::string& bytes : {negative, endless, beyond}) {
    EXPECT_THROW(TBinaryReader(bytes).ReadString(), EStreamError);
  }
}

std::string SectionedFile() {
  TSectionedBinaryWriter writer;
  for (const int32_t number : {1, 2, 3}) {
    writer.BeginSection();
    writer.Write(number);
    writer.Write("known");
    writer.Write(0.5);  // of a later version
    writer.EndSection();
  }
  return writer.Bytes();
}

// Reads as the library's loaders do, and gives the sum of the numbers.
int64_t ReadSections(std::string_view bytes) {
  // 64 bits, since altered numbers near the 32-bit limit may be added.
  int64_t sum = 0;
  TSectionedBinaryReader reader(bytes);
  while (reader.Remaining() > 0) {
    reader.BeginRead();
    sum += reader.ReadInteger();
    reader.ReadString();
    reader.SkipCurrent();
  }
  return sum;
}

TEST(FileUtilsTest, SectionsAreSkippedWholeWhateverWasRead) {
  const std::string bytes = SectionedFile();
  EXPECT_EQ(ReadSections(bytes), 6);
  TSectionedBinaryReader reader(bytes);
  // The content is 4 + 6 + 8 = 18 bytes; with the length in front a section takes 22.
  EXPECT_EQ(reader.BeginRead(), 18);
  EXPECT_THROW(reader.BeginRead(), std::logic_error);
  reader.ReadInteger();
  // Returns what was read of the section, 4 bytes, not the 14 that it jumped over.
  EXPECT_EQ(reader.SkipCurrent(), 4);
  EXPECT_EQ(reader.Position(), 22u);

  TSectionedBinaryWriter writer;
  writer.BeginSection();
  // The length stays -1 until EndSection fills it in.
  EXPECT_EQ(writer.Bytes(), std::string(4, '\xFF'));
  EXPECT_THROW(writer.BeginSection(), std::logic_error);
  writer.EndSection();
  EXPECT_EQ(writer.Bytes(), std::string(4, '\0'));
}

TEST(FileUtilsTest, CutFilesAreErrorsAndAlteredOnesEnd) {
  const std::string whole = SectionedFile();
  const size_t section = whole.size() / 3;
  for (size_t size = 1; size < whole.size(); ++size) {
    if (size % section == 0) continue;  // ends with a whole section
    EXPECT_THROW(ReadSections(std::string(whole, 0, size)), EStreamError) << size;
  }
  for (size_t position = 0; position < whole.size(); ++position) {
    for (const char mask : {'\x01', '\x7F', '\x80', '\xFF'}) {
      std::string altered = whole;
      altered[position] ^= mask;
      // An altered file may read through or throw EStreamError; another exception or a loop
      // without end fails the test.
      try {
        ReadSections(altered);
      } catch (const EStreamError&) {
      }
    }
  }
}

TEST(FileUtilsTest, TheWriterBuffersAppendsAndKeepsOthersOut) {
  const std::string path = GetModuleFolder() + "export.csv";
  {
    TKestroBinaryWriter writer(path, false, TTextEncoding::Ansi, 8);
    writer.WriteAnsiString("preço;");
    // Six Ansi bytes fit the buffer of 8; three more do not, and then all nine are in the file.
    EXPECT_EQ(platform::FileSize(path), 0);
    writer.WriteAnsiString("1,5");
    EXPECT_EQ(platform::FileSize(path), 9);
    EXPECT_THROW(TKestroBinaryWriter(path, false), std::system_error);
    writer.Write(uint8_t{'\n'});
  }
  // The end of the scope above has written the line break still in the buffer and released the
  // file, so it can be opened again.
  TKestroBinaryWriter(path, true).WriteAnsiString("end");
  EXPECT_EQ(platform::ReadWholeFile(path), "pre\xE7o;1,5\nend");
}

TEST(FileUtilsTest, AnsiStringsWithAWrongLengthMarkTheReaderAsFailed) {
  const std::string path = GetModuleFolder() + "trades.dat";
  WriteWholeFile(path, Bytes({3, 0, 'A', 0xE7, 'C', 9, 'x', 'y'}));
  TKestroBinaryReader reader(path);
  // The argument is the width of the length in bytes. A wrong length does not throw: 9 with two
  // bytes left gives those two, -2 gives nothing, and Failed tells of it.
  EXPECT_EQ(reader.ReadAnsiString(2), "AçC");
  EXPECT_FALSE(reader.Failed());
  EXPECT_EQ(reader.ReadAnsiString(1), "xy");
  EXPECT_TRUE(reader.Failed());

  WriteWholeFile(path, Bytes({0xFE, 0xFF, 0xFF, 0xFF, 'x'}));
  TKestroBinaryReader negative(path);
  EXPECT_EQ(negative.ReadAnsiString(4), "");
  EXPECT_TRUE(negative.Failed());
}

TEST(FileUtilsTest, TheFileHelperReadsSectionsInUtf16AndTakesMissingFilesAsEmpty) {
  const std::string path = GetModuleFolder() + "accounts.dat";
  TSectionedBinaryWriter writer(TTextEncoding::Utf16);
  writer.BeginSection();
  writer.Write("Conta");
  writer.EndSection();
  WriteWholeFile(path, writer.Bytes());
  TKestroFileHelper file(path, true);
  file.Reader().BeginRead();
  EXPECT_EQ(file.Reader().ReadString(), "Conta");
  EXPECT_TRUE(file.Seek(0));
  EXPECT_FALSE(file.Seek(1000));
  // 4 length bytes, 1 count byte and 5 letters in UTF-16 make 15.
  EXPECT_EQ(file.LastError(), "Invalid position 1000, stream size=15");
  EXPECT_EQ(TKestroFileHelper(path + "x", true).Reader().Remaining(), 0u);
}

TEST(FileUtilsTest, TakesDatesFromFileNames) {
  const std::string folder = GetModuleFolder() + "Dumps/";
  platform::CreateFolders(folder);
  // Counted in days from 30 December 1899.
  constexpr TDateTime kJanuary31 = 45322;
  EXPECT_EQ(GetDateFromFileName(folder + "DUMP_2024_01_31.zip", "Dump_"), kJanuary31);
  EXPECT_EQ(GetDateFromFileName(folder + "Dump_2024_01_31_120000.zip", "Dump_"), kJanuary31);
  for (const char* name : {"Dump_x_01_31.zip", "Dump_2024_02_31.zip", "Dump_2024.zip"}) {
    // These names hold no real date, so the file is created first and the answer must be later, as
    // the time of a new file is.
    WriteWholeFile(folder + name, "");
    EXPECT_GT(GetDateFromFileName(folder + name, "Dump_"), kJanuary31) << name;
  }
  DeleteFilesInFolder(folder);
  EXPECT_TRUE(platform::FindFiles(folder, "*").empty());
}

TEST(FileUtilsTest, TellsFileTimesInLocalTime) {
  const std::string path = GetModuleFolder() + "times.dat";
  EXPECT_EQ(GetFileTimesText(path), "");
  WriteWholeFile(path, "");
  const std::string day = FormatDateTime("d/m/yy", Now());
  EXPECT_THAT(GetFileTimesText(path), testing::MatchesRegex("\\(Creation=[0-9/]{10} [0-9:]{8} Access=" + day +
                                                            " [0-9:]{8}\\.[0-9]{3}\\)"));
}

TEST(FileUtilsTest, EmptiesAFolderWhileOthersDeleteInIt) {
  const std::string folder = GetModuleFolder() + "shared/";
  MakeEmptyFolder(folder);
  for (int round = 0; round < 100; ++round) {
    for (const char* name : {"a", "b", "c", "d"}) WriteWholeFile(folder + name, "");
    // A file that vanishes while the folder is being emptied must not be an error; 100 rounds give
    // the race a chance to occur. The join comes before ASSERT, which may leave the function.
    std::thread other([&] { platform::DeleteFile(folder + (round % 2 ? "a" : "c")); });
    MakeEmptyFolder(folder);
    other.join();
    ASSERT_TRUE(platform::FindFiles(folder, "*").empty()) << round;
  }
}

TEST(FileUtilsTest, DigestsFiles) {
  const std::string path = GetModuleFolder() + "digest.dat";
  EXPECT_EQ(GetMD5FIle(path), "");
  WriteWholeFile(path, "abc");
  EXPECT_EQ(GetMD5FIle(path), "900150983CD24FB0D6963F7D28E17F72");
}

}  // namespace
}  // namespace kestro
