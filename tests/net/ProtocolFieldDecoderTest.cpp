#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <map>
#include <random>

#include "core/KestroDateUtils.h"
#include "net/ProtocolFieldDecoderU.h"

namespace kestro {
namespace {

using namespace std::string_literals;

std::string FromHex(std::string_view hex) {
  std::string bytes;
  for (size_t index = 0; index < hex.size(); index += 3) {
    bytes += static_cast<char>(std::stoi(std::string(hex.substr(index, 2)), nullptr, 16));
  }
  return bytes;
}

TEST(ProtocolFieldDecoder, ReadsStopBitIntegers) {
  constexpr struct {
    std::string_view bytes;
    int64_t value;
  } kCases[] = {
      {"80", 0},
      {"81", 1},
      {"BF", 63},
      {"40 80", 64},
      {"7F 80", 127},
      {"00 81", 128},
      {"2C 82", 300},
      {"FF", -1},
      {"C0", -64},
      {"3F FF", -65},
      {"54 FD", -300},
      {"01 80", 1},
      {"7F FF", -1},
      {"7F 7F 7F 7F 87", 2147483647},
      {"00 00 00 00 F8", -2147483648},
      {"14 34 64 74 4B 83", 123456789012},
      {"7F 7F 7F 7F 7F 7F 7F 7F 7F 80", std::numeric_limits<int64_t>::max()},
      {"00 00 00 00 00 00 00 00 00 FF", std::numeric_limits<int64_t>::min()},
  };
  for (const auto& [hex, value] : kCases) {
    const std::string bytes = FromHex(hex);
    TProtocolFieldDecoder decoder(bytes);
    EXPECT_EQ(decoder.GetInt64FromBuffer(), value) << hex;
    EXPECT_EQ(decoder.RemainingSize(), 0) << hex;
    const std::string more = bytes + std::string(8, '\x81');  // what follows changes nothing
    TProtocolFieldDecoder longer(more);
    EXPECT_EQ(longer.GetInt64FromBuffer(), value) << hex;
    EXPECT_EQ(longer.RemainingSize(), 8) << hex;
    if (bytes.size() > 5) continue;
    decoder.ResetPos(0);
    EXPECT_EQ(decoder.GetIntegerFromBuffer(), value) << hex;
    EXPECT_FALSE(decoder.Failed());
  }
}

TEST(ProtocolFieldDecoder, ReadsNumbersDatesAndTexts) {
  const std::string bytes = FromHex("2C 82 00 00 00 00 00 00 00 00 00 FF 6D 86 83 61 E9 62 03 00 78 C3 A9");
  TProtocolFieldDecoder decoder(bytes);
  EXPECT_EQ(decoder.GetFloatFromBuffer(2), 3.0);
  EXPECT_EQ(decoder.GetFloatFromBuffer(2), -std::numeric_limits<double>::infinity());
  int64_t date = 0;
  EXPECT_TRUE(SameDateTimeStamp(decoder.GetDateFromBuffer(15032024103045123, date),
                                MakeDateTime(2024, 3, 15, 10, 30, 46, 0)));
  EXPECT_EQ(date, 15032024103046000);
  EXPECT_EQ(decoder.GetStringFromBuffer(), "aéb");
  EXPECT_EQ(decoder.GetStringFromBufferUTF8(), "xé");
  EXPECT_FALSE(decoder.Failed());
  EXPECT_EQ(TProtocolFieldDecoder::DateTimeToInt64(MakeDateTime(2024, 3, 15, 10, 30, 45, 123), 0.0),
            15032024103045123);
}

TEST(ProtocolFieldDecoder, RemembersThatAFieldWasMissing) {
  TProtocolFieldDecoder decoder(
      "\x05"
      "ab");
  EXPECT_EQ(decoder.GetText1(), "") << "longer than the frame";
  EXPECT_EQ(decoder.Position(), 1);
  EXPECT_TRUE(decoder.Failed());
  EXPECT_EQ(decoder.GetSimpleWordFromBuffer(), 0x6261) << "what follows can still be read";
  decoder.ResetPos(-1);
  EXPECT_EQ(decoder.Position(), 3);
}

TEST(ProtocolFieldDecoder, NeverReadsBeyondTheFrame) {
  std::mt19937 random(7);
  for (int round = 0; round < 20'000; ++round) {
    const std::string frame(random() % 12, '\0');
    std::string bytes = frame;
    for (char& byte : bytes) byte = static_cast<char>(random());
    TProtocolFieldDecoder decoder(std::string_view(bytes).substr(0, bytes.size()));
    while (decoder.RemainingSize() > 0 && !decoder.Failed()) {
      switch (random() % 6) {
        case 0:
          decoder.GetInt64FromBuffer();
          break;
        case 1:
          decoder.GetIntegerFromBuffer();
          break;
        case 2:
          decoder.GetStringFromBuffer();
          break;
        case 3:
          decoder.GetStringFromBufferUTF8();
          break;
        case 4:
          decoder.GetText8();
          break;
        default:
          decoder.NextN(static_cast<uint16_t>(random() % 4 + 1));
      }
    }
    ASSERT_GE(decoder.RemainingSize(), 0);
  }
}

TEST(MarketDataFrame, TellsItsLengthByItsId) {
  // First and last id of each kind; all others are no messages.
  constexpr uint8_t kOneByte[][2] = {{0, 2},   {7, 7},   {10, 11}, {16, 16}, {18, 22}, {25, 27}, {29, 30},
                                     {35, 39}, {41, 43}, {46, 46}, {53, 53}, {55, 55}, {65, 65}, {97, 97}};
  constexpr uint8_t kTwoBytes[][2] = {{8, 9},   {12, 15}, {17, 17}, {23, 24},  {28, 28}, {31, 34},
                                      {40, 40}, {44, 45}, {47, 48}, {50, 52},  {54, 54}, {56, 56},
                                      {58, 59}, {64, 64}, {66, 67}, {70, 74},  {78, 79}, {81, 85},
                                      {89, 91}, {95, 96}, {99, 99}, {102, 110}};
  std::map<int, int32_t> lengths{{3, 11}, {4, 3}, {5, 3}, {6, 4}};
  for (const auto& [first, last] : kOneByte) {
    for (int id = first; id <= last; ++id) lengths[id] = 0x10;
  }
  for (const auto& [first, last] : kTwoBytes) {
    for (int id = first; id <= last; ++id) lengths[id] = 0x1005;
  }
  for (int id = 0; id < 256; ++id) {
    const auto length = lengths.find(id);
    EXPECT_EQ(MarketDataFrameLength({"\x02"s + static_cast<char>(id) + "\x10\x05"}),
              length == lengths.end() ? -1 : length->second)
        << id;
  }
  EXPECT_EQ(MarketDataFrameLength("\x02\x00\x03\x00"s), -1) << "shorter than its own head and end";
  EXPECT_EQ(MarketDataFrameLength("\x02\x08\x00\x04"s), -1);
}

TEST(FrameWriter, FillsInTheLengthAndRefusesWhatDoesNotFit) {
  EXPECT_EQ(TFrameWriter(13).Byte(1).Text8("é").Text1("").Finish(),
            "\x02\x0D\x0A\x00\x01\x01\x00\xE9\x00\x03"s);
  EXPECT_EQ(TFrameWriter(13).Text1(std::string(256, 'x')).Finish(), "");
  EXPECT_EQ(TFrameWriter(13).Text8(std::string(4089, 'x')).Finish().size(), 4096u);
  EXPECT_EQ(TFrameWriter(13).Text8(std::string(4090, 'x')).Finish(), "");
}

}  // namespace
}  // namespace kestro
