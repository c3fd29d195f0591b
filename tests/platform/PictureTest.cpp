#include <gtest/gtest.h>

#include <stdexcept>

#include "platform/Picture.h"

namespace kestro::platform {
namespace {

constexpr Pixel kRed{0, 0, 255, 255}, kBlue{255, 0, 0, 255}, kClear{};

TEST(Picture, KeepsEachPixelInItsFile) {
  Bitmap picture(3, 2, kRed);
  picture.At(2, 0) = {1, 2, 3, 4};
  picture.At(0, 1) = kBlue;
  EXPECT_EQ(DecodePicture(EncodePicture(picture)), picture);
  EXPECT_EQ(DecodePicture(EncodePicture(Bitmap(8, 8, kBlue), "image/jpeg")).At(4, 4)[3], 255);
}

TEST(Picture, RefusesWhatIsNoneOrTooLarge) {
  const std::string file = EncodePicture(Bitmap(20, 20, kRed));
  const std::string withinAnother = std::string(2, '\0') + static_cast<char>((file.size() + 8) / 256) +
                                    static_cast<char>(file.size() + 8) + "idat";
  for (const std::string& bytes :
       {std::string(), std::string("no picture"), file.substr(0, 40), EncodePicture(Bitmap(4097, 1, kRed)),
        std::string(R"(<svg xmlns="http://www.w3.org/2000/svg" width="4097" height="1"/>)"),
        withinAnother + file}) {
    EXPECT_THROW(DecodePicture(bytes), std::runtime_error) << bytes.size();
  }
  EXPECT_THROW(EncodePicture(Bitmap(1, 1), "text/plain"), std::runtime_error);
}

TEST(Picture, IsDrawnInPlaceOfOthersOrOverThem) {
  Bitmap page(4, 4, kBlue);
  DrawPicture(page, {1, 1, 2, 2}, Bitmap(8, 8, kClear), Drawing::Over);
  EXPECT_EQ(page, Bitmap(4, 4, kBlue));
  DrawPicture(page, {2, 0, 2, 3}, Bitmap(8, 8, kRed), Drawing::Over);
  EXPECT_EQ(page.At(2, 2), kRed);
  EXPECT_EQ(page.At(2, 3), kBlue);
  EXPECT_EQ(page.At(1, 0), kBlue);
  DrawPicture(page, {0, 0, 4, 1}, Bitmap(1, 1, kClear), Drawing::Replace);
  EXPECT_EQ(page.At(3, 0)[3], 0);
  EXPECT_EQ(page.At(3, 1), kRed);
}

}  // namespace
}  // namespace kestro::platform
