/*
 * Encodes, decodes and draws small bitmaps and compares single pixels. Bad input is built by hand,
 * byte by byte, and must end in a std::runtime_error, with the decoder's words going to the
 * callback and not to the terminal.
 */
#include <gtest/gtest.h>

#include <stdexcept>

#include "platform/Picture.h"

namespace kestro::platform {
namespace {

using namespace std::string_literals;

// The bytes of a pixel stand in the order blue, green, red, alpha.
constexpr Pixel kRed{0, 0, 255, 255}, kBlue{255, 0, 0, 255}, kClear{};

Bitmap Decode(const std::string& file, std::string* said = nullptr) {
  return DecodePicture(file, [said](std::string_view text) {
    if (said) *said += text;
  });
}

// In 4096 x 4096 pixels, which each scan of some bytes goes through.
std::string JpegWithManyScans() {
  // Sixteen counts, one for each code length: a single code of one bit. Zero bits therefore decode
  // as that code again and again.
  const std::string oneShortCode = "\1"s + std::string(15, '\0');
  std::string file = "\xFF\xD8\xFF\xDB\0\x43\0"s + std::string(64, '\1') +
                     "\xFF\xC2\0\x0B\x08\x10\0\x10\0\1\1\x11\0\xFF\xC4\0\x14\0"s + oneShortCode + "\0"s +
                     "\xFF\xC4\0\x14\x10"s + oneShortCode + "\xE0";
  // The first scan takes one bit for each of the 512 x 512 blocks of 8 x 8 pixels.
  file += "\xFF\xDA\0\x08\1\1\0\0\0\0"s + std::string(512 * 512 / 8, '\0');
  // A run takes the one-bit code and 14 further bits, so 16 runs fill 240 bits, which are the 30
  // zero bytes.
  for (int scan = 0; scan < 3'000; ++scan)
    file += "\xFF\xDA\0\x08\1\1\0\1\x3F\0"s + std::string(30, '\0');  // 16 runs of 16,384 empty blocks
  return file + "\xFF\xD9";
}

TEST(Picture, KeepsEachPixelInItsFile) {
  Bitmap picture(3, 2, kRed);
  picture.At(2, 0) = {1, 2, 3, 4};
  picture.At(0, 1) = kBlue;
  EXPECT_EQ(Decode(EncodePicture(picture)), picture);
  // JPEG has no alpha, so the pixel must come back opaque.
  EXPECT_EQ(Decode(EncodePicture(Bitmap(8, 8, kBlue), "image/jpeg")).At(4, 4)[3], 255);
}

TEST(Picture, RefusesWhatIsNoneOrTooLarge) {
  const std::string file = EncodePicture(Bitmap(20, 20, kRed));
  // Wraps the good file in a box whose length, high byte first, counts its own 8 bytes too: 300
  // bytes would give 308, that is 1 and 52.
  const std::string withinAnother = std::string(2, '\0') + static_cast<char>((file.size() + 8) / 256) +
                                    static_cast<char>(file.size() + 8) + "idat";
  for (const std::string& bytes :
       {std::string(), std::string("no picture"), file.substr(0, 40), EncodePicture(Bitmap(4097, 1, kRed)),
        std::string(R"(<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>)"), JpegWithManyScans(),
        withinAnother + file}) {
    EXPECT_THROW(Decode(bytes), std::runtime_error) << bytes.size();
  }
  EXPECT_THROW(EncodePicture(Bitmap(1, 1), "text/plain"), std::runtime_error);
}

TEST(Picture, WritesNothingToTheTerminalWhenItIsDamaged) {
  // The picture is 8 x 8, but its only frame is 0 wide and 8 high.
  const std::string frameWithoutWidth =
      "GIF89a\x08\0\x08\0\x80\0\0\0\0\0\0\0\0,\0\0\0\0\0\0\x08\0\0\2\5\x84\x8F\xA9\xCB\xED\0;"s;
  std::string said;
  testing::internal::CaptureStderr();
  EXPECT_THROW(Decode(frameWithoutWidth, &said), std::runtime_error);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  EXPECT_NE(said.find("'width > 0' failed"), std::string::npos) << said;
}

TEST(Picture, IsDrawnInPlaceOfOthersOrOverThem) {
  Bitmap page(4, 4, kBlue);
  DrawPicture(page, {1, 1, 2, 2}, Bitmap(8, 8, kClear), Drawing::Over);
  EXPECT_EQ(page, Bitmap(4, 4, kBlue));
  // Covers columns 2 and 3 in rows 0 to 2, so row 3 and column 1 stay blue.
  DrawPicture(page, {2, 0, 2, 3}, Bitmap(8, 8, kRed), Drawing::Over);
  EXPECT_EQ(page.At(2, 2), kRed);
  EXPECT_EQ(page.At(2, 3), kBlue);
  EXPECT_EQ(page.At(1, 0), kBlue);
  // Unlike Over, Replace also takes on the clear pixel's alpha.
  DrawPicture(page, {0, 0, 4, 1}, Bitmap(1, 1, kClear), Drawing::Replace);
  EXPECT_EQ(page.At(3, 0)[3], 0);
  EXPECT_EQ(page.At(3, 1), kRed);
}

}  // namespace
}  // namespace kestro::platform
