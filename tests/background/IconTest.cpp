/*
 * Follows an icon from the request to the picture on screen. The file manager asks a fake Info
 * server for a description, then for the file, checks what arrives and keeps an index for the next
 * run. The icon manager holds finished pictures and tells its subscribers, and the exchange icons
 * are drawn into an atlas from them. Most file manager tests call its handlers directly and count
 * the requests made; the tests with CreateFilesThread send the work through the real thread.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "background/ExchangeIconsU.h"
#include "background/FileIconManagerU.h"
#include "background/FilesThreadU.h"
#include "background/IconManagerU.h"
#include "core/BufferUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/LogStartU.h"
#include "platform/Files.h"
#include "records/MarketDataRecords.h"
#include "reference/ExchangeManagerU.h"
#include "support/IdleDataFeed.h"
#include "support/Support.h"

namespace kestro {
namespace {

using test::RunOnThread;
using test::WaitFor;

const TIconKey kKey{"PETR4", TIconType::itCurrency, TIconFormat::ifPNG, TIconDimension::id32x32,
                    TIconTheme::ithColor};
// Where the icon of kKey is kept below the module folder: one folder level each for type, format,
// size and theme.
const std::string kFolder = "database/asseticon/Currency/PNG/32x32/Colored/";

// Width and height differ, so a mix-up of the two would show.
const TBitmap32 kPicture(3, 2, {0, 0, 255, 255});
// Encoded once on first use, so checksums and sizes taken in different places refer to the same
// bytes.
const std::string& PictureFile() {
  static const std::string file = platform::EncodePicture(kPicture);
  return file;
}

// Notes what the Info server is asked for.
class TFeed final : public test::TIdleDataFeed {
 public:
  // Registers itself as the global feeder and clears that on destruction. The tests declare it
  // before the manager, so it outlives the manager that sends requests to it.
  TFeed() { g_DataFeeder = this; }
  ~TFeed() { g_DataFeeder = nullptr; }
  void TellInfo(platform::Message message) override {
    m_Requests.emplace_back(message.id, *message.Take<TServerIconFileData>());
  }
  TConnectionState GetInfoState() const override { return TConnectionState::csConnectedLogged; }
  size_t Count(uint32_t message) const {
    return static_cast<size_t>(
        std::ranges::count(m_Requests, message, &std::pair<uint32_t, TServerIconFileData>::first));
  }
  // Needs at least one earlier request, as back() on an empty vector is undefined.
  TServerIconFileData Last() const { return m_Requests.back().second; }

 private:
  std::vector<std::pair<uint32_t, TServerIconFileData>> m_Requests;
};

// The server's description of the file "a.png" with that content, for the last request.
TServerIconFileData Describe(const TFeed& feed, std::string_view content) {
  // Starting from the last request echoes the key and the try count back, as an answer to that
  // very request.
  TServerIconFileData icon = feed.Last();
  icon.strFileName = "a.png";
  icon.nChecksum = BufferByteSum(content);
  icon.nFileSize = static_cast<int32_t>(content.size());
  return icon;
}

// Sends the file that was asked for last in two parts.
void SendFile(TFileIconManager& icons, const TFeed& feed, const std::string& content) {
  // Both parts name the same temporary file. The second starts at byte 2 and carries the flag for
  // the last part, which completes the download. The content must have at least two bytes, or the
  // second substr throws.
  TServerIconFileData icon = feed.Last();
  icon.strTempFileName = "temp_" + icon.strFileName;
  icons.HandleIconFileData({icon, content.substr(0, 2), false});
  icon.nFileStart = 2;
  icons.HandleIconFileData({icon, content.substr(2), true});
}

// Two equal requests lead to one question for the description. The description brings file request
// 1, and five damaged downloads bring requests 2 to 6. "damaged" and "picture" both have seven
// bytes, so the size alone would not tell them apart. Only the whole file appears under its final
// name.
TEST(FileIconManager, FetchesAnIconUntilItIsWholeAndKnowsItAgain) {
  TFeed feed;
  const std::string path = GetModuleFolder() + kFolder + "a.png";
  {
    TFileIconManager icons;
    icons.HandleRequestIconToServer({kKey, ""});
    icons.HandleRequestIconToServer({kKey, ""});
    EXPECT_EQ(feed.Count(WM_SERVER_ICON_INFO), 1u) << "once";
    icons.HandleIconInfoData(Describe(feed, "picture"));
    for (int failure = 0; failure < 5; ++failure) SendFile(icons, feed, "damaged");
    EXPECT_EQ(feed.Count(WM_SERVER_ICON_FILE), 6u);
    EXPECT_FALSE(platform::FileExists(path));
    SendFile(icons, feed, "picture");
    EXPECT_EQ(platform::ReadWholeFile(path), "picture");
  }
  {
    // A second manager stands for the next run and finds the icon through what the first one left
    // on disk.
    TFileIconManager icons;
    icons.HandleRequestIconToServer({kKey, ""});
    EXPECT_EQ(feed.Count(WM_SERVER_ICON_INFO), 1u) << "it is there";
    // Damages the stored file behind the manager's back. The next description exposes it: the file
    // is removed, file request 7 goes out, and a new request for the icon asks for its description
    // again.
    platform::WriteWholeFile(path, "damaged");
    icons.HandleIconInfoData(Describe(feed, "picture"));
    EXPECT_EQ(feed.Count(WM_SERVER_ICON_FILE), 7u);
    EXPECT_FALSE(platform::FileExists(path)) << "nobody is shown a damaged one";
    icons.HandleRequestIconToServer({kKey, ""});
    EXPECT_EQ(feed.Count(WM_SERVER_ICON_INFO), 2u);
  }
}

TEST(FileIconManager, AsksInTheNextRunForWhatTheServerDidNotHave) {
  TFeed feed;
  for (const size_t run : {1u, 2u}) {
    TFileIconManager icons;
    icons.HandleRequestIconToServer({kKey, ""});
    EXPECT_EQ(feed.Count(WM_SERVER_ICON_INFO), run);
    icons.HandleIconInfoData(Describe(feed, "picture"));
    SendFile(icons, feed, "picture");
    // An error from the server counts even after a whole file has come, so the second run has to
    // ask again and the count goes from 1 to 2.
    icons.HandleIconError(feed.Last());
  }
}

// A program can bring pictures along; the server says whether one of them is still the icon.
TEST(FileIconManager, FetchesNothingThatTheProgramHas) {
  g_ResourceSource = [](std::string_view name) {
    return name == "own" ? std::make_shared<const std::string>(PictureFile()) : nullptr;
  };
  for (const std::string& server : {PictureFile(), std::string("newer picture")}) {
    // Removes the index of the round before, so each round has to ask for the description anew.
    platform::DeleteFile(GetModuleFolder() + "database/asseticon/AssetIconV2.dat");
    TFeed feed;
    TFileIconManager icons;
    icons.HandleRequestIconToServer({kKey, "own"});
    ASSERT_EQ(feed.Count(WM_SERVER_ICON_INFO), 1u);
    icons.HandleIconInfoData(Describe(feed, server));
    // If the description matches the program's own bytes, no download is needed; a different one
    // causes exactly one.
    EXPECT_EQ(feed.Count(WM_SERVER_ICON_FILE), server == PictureFile() ? 0u : 1u);
  }
  RunOnThread([] {
    CreateFilesThread();
    TIconManager icons;
    // Returns nothing yet, but starts the search under "own". The source has no picture called
    // "other", so the second call can only get its picture from that first search.
    EXPECT_EQ(icons.GetLogo(kKey, "own", false, true), nullptr);
    const TPicture picture = icons.GetLogo(kKey, "other", true, true);
    EXPECT_TRUE(picture && *picture == kPicture) << "as it was asked for first";
    StopFilesThread();
    DestroyFilesThread();
  });
  g_ResourceSource = nullptr;
}

TEST(Picture, IsLookedForOnceUnderItsName) {
  // Static, so the lambda can count without capturing anything.
  static int asked;
  g_ResourceSource = [](std::string_view name) {
    ++asked;
    return name == "none" ? nullptr
                          : std::make_shared<const std::string>(name == "own" ? PictureFile() : "damaged");
  };
  InitializeLogs();
  for (int times = 0; times < 2; ++times) {
    EXPECT_EQ(*LoadResourceIntoImage("own"), kPicture);
    for (const char* name : {"none", "broken"}) EXPECT_FALSE(LoadResourceIntoImage(name)) << name;
  }
  // Six lookups of three names reach the source three times: the missing and the unreadable
  // picture are remembered as well as the good one.
  EXPECT_EQ(asked, 3);
  EXPECT_EQ(*LoadResourceIntoGDIPImage("own"), kPicture);
  FinalizeLogs();
  g_ResourceSource = nullptr;
  const std::string folder = GetModuleFolder() + "Logs/";
  const std::string log = platform::ReadWholeFile(folder + platform::FindFiles(folder, "LogDesktop_*").at(0));
  for (const std::string& line :
       {std::string("Image: Name=none nil"), std::string("GDIPImage: Name=own Width=3 "),
        "Image: Name=own Width=3 Height=2 Size=" + std::to_string(PictureFile().size())}) {
    EXPECT_THAT(log, testing::HasSubstr("BrevantiComponentsImageUtilsU.LoadResourceInto" + line));
  }
}

TEST(FileIconManager, GivesUpAfterSixDamagedDownloads) {
  TFeed feed;
  {
    TFileIconManager icons;
    icons.HandleRequestIconToServer({kKey, ""});
    icons.HandleIconInfoData(Describe(feed, "picture"));
    for (int failure = 0; failure < 8; ++failure) {
      // Each file request carries the number of tries so far, 0 to 5. After the sixth damaged file
      // no request follows, so the last one still says 5 and rounds 6 and 7 send nothing.
      if (feed.Last().nReqTries == failure) SendFile(icons, feed, "damaged");
    }
    EXPECT_EQ(feed.Count(WM_SERVER_ICON_FILE), 6u);
  }
  // Two 32-bit numbers, the form 2 and a count of 0. The explicit length is needed because the
  // text would otherwise end at its first zero byte.
  EXPECT_EQ(platform::ReadWholeFile(GetModuleFolder() + "database/asseticon/AssetIconV2.dat"),
            std::string("\2\0\0\0\0\0\0\0", 8))
      << "no icon is there";
}

// A name with a separator, the parent folder or no name at all must lead to no download. The data
// is sent although it was not asked for, to show that it creates no folder either.
TEST(FileIconManager, TakesNoNameThatIsAPath) {
  TFeed feed;
  TFileIconManager icons;
  icons.HandleRequestIconToServer({kKey, ""});
  for (const char* name : {"../a.png", "a/b.png", "..", ""}) {
    TServerIconFileData icon = Describe(feed, "x");
    icon.strFileName = name;
    icons.HandleIconInfoData(icon);
    icon.strTempFileName = "temp";
    icons.HandleIconFileData({icon, "x", true});
  }
  EXPECT_EQ(feed.Count(WM_SERVER_ICON_FILE), 0u);
  EXPECT_FALSE(platform::FolderExists(GetModuleFolder() + "database/asseticon/temp"));
}

TEST(FileIconManager, ReadsAllFormsOfItsFile) {
  const std::string folder = GetModuleFolder() + "database/asseticon/";
  platform::CreateFolders(GetModuleFolder() + kFolder);
  platform::WriteWholeFile(GetModuleFolder() + kFolder + "a.png", "picture");
  // Lengths are given explicitly because these texts contain zero bytes.
  const std::string codes("\2\0\0\0\2\0\0\0\3\0\0\0\3\0\0\0", 16), one("\1\0\0\0", 4), size("\7\0\0\0", 4);
  // The current form has a 32-bit form number and two-byte string lengths; the first form has a
  // single byte for each. The current one takes 54 bytes: 8 in front, 7 for the name, 16 for the
  // codes, 7 for the file name, 4 for the size and 12 zeros. Cutting at 40 therefore ends it in
  // the middle of the size.
  const std::string current = std::string("\2\0\0\0", 4) + one + std::string("\5\0PETR4", 7) + codes +
                              std::string("\5\0a.png", 7) + size + std::string(4 + 8, '\0');
  const std::string first = std::string(1, '\0') + one + "\5PETR4" + codes + "\5a.png" + size;
  const struct {
    const char* name;
    std::string bytes;
    bool known;
  } kFiles[] = {{"AssetIconV2.dat", current, true},
                {"AssetIconV2.dat", current.substr(0, 40), false},
                {"AssetIcon.dat", first, true},
                {"AssetIcon.dat", "\7", false}};
  for (const auto& [name, bytes, known] : kFiles) {
    // Clears the folder so that a round reads its own index and none left by the round before.
    for (const std::string& old : platform::FindFiles(folder, "*")) platform::DeleteFile(folder + old);
    platform::WriteWholeFile(folder + name, bytes);
    TFeed feed;
    TFileIconManager icons;
    // What it knows is old in the current form, and so has to be confirmed; the first form had no date.
    icons.HandleRequestIconToServer({kKey, ""});
    EXPECT_EQ(feed.Count(WM_SERVER_ICON_INFO), known && bytes == first ? 0u : 1u) << name << bytes.size();
  }
}

TEST(IconManager, AsksOnceAndTellsItsSubscribers) {
  struct TSubscriber final : IIconNotifiable {
    void IconReady(const TIconKey& key, const TPicture& icon) override { m_Icons.emplace_back(key, icon); }
    std::vector<std::pair<TIconKey, TPicture>> m_Icons;
  };
  RunOnThread([] {
    TIconManager icons;
    TSubscriber subscriber;
    icons.AddSubscriber(&subscriber);
    EXPECT_EQ(icons.GetLogo(kKey, "", true, true), nullptr);
    const auto picture = std::make_shared<const TBitmap32>(kPicture);
    icons.ProcessReadyIcon({kKey, picture});
    // A second picture for the same key still causes a notification, but it carries the first
    // picture. The comparisons are between pointers, so an equal copy would not do.
    icons.ProcessReadyIcon({kKey, std::make_shared<const TBitmap32>(1, 1)});
    ASSERT_TRUE(WaitFor([&] { return subscriber.m_Icons.size() == 2; }));
    EXPECT_EQ(subscriber.m_Icons[1].second, picture) << "the first one stays";
    EXPECT_EQ(icons.GetLogo(kKey, "", false, false), picture);
    // The manager was given a plain pointer, and the subscriber is destroyed before the manager
    // because it was declared after it.
    icons.RemoveSubscriber(&subscriber);
  });
}

// From a program that shows icons through the files thread to the server's file and back.
TEST(IconManager, GetsIconsFromTheFilesThread) {
  platform::CreateFolders(GetModuleFolder() + kFolder);
  RunOnThread([] {
    // Counted on the files thread and read on this one, hence atomic; static because the local
    // struct could not use it otherwise.
    static std::atomic<int> asked;
    struct TInfo final : test::TIdleDataFeed {
      void TellInfo(platform::Message message) override {  // on the files thread
        auto icon = message.Take<TServerIconFileData>();
        icon->strFileName = icon->strName + ".png";
        icon->strTempFileName = "temp_" + icon->strFileName;
        icon->nChecksum = BufferByteSum(PictureFile());
        // A question for the description is counted and answered with the filled-in record; the
        // file request gets the whole picture in a single part.
        if (message.id == WM_SERVER_ICON_INFO) {
          ++asked;
          return SafePostThreadMessage(g_nFilesThreadID, WM_SERVER_ICON_INFO_RETURN, std::move(icon));
        }
        SafePostThreadMessage(g_nFilesThreadID, WM_SERVER_ICON_FILE_RETURN,
                              std::make_unique<TServerIconProcessData>(*icon, PictureFile(), true));
      }
      TConnectionState GetInfoState() const override { return TConnectionState::csConnectedLogged; }
    } info;
    g_DataFeeder = &info;
    CreateFilesThread();
    TIconManager icons;
    g_IconManager = &icons;
    const auto logo = [&](int number) {
      return icons.GetLogo({std::to_string(number), TIconType::itExchange}, "", false, true);
    };
    constexpr int kIcons = 20;  // more than one batch
    for (int number = 0; number < kIcons; ++number) logo(number);
    // Asking again is the way to see whether an icon has arrived. The count of 20 afterwards shows
    // that these repeated calls caused no further questions to the server.
    EXPECT_TRUE(WaitFor([&] {
      int there = 0;
      for (int number = 0; number < kIcons; ++number) there += logo(number) != nullptr;
      return there == kIcons;
    }));
    EXPECT_EQ(asked, kIcons);
    EXPECT_EQ(*logo(7), kPicture);
    // The thread uses the feeder and hands icons on, so it is stopped before g_IconManager is
    // cleared, and the feeder goes last.
    StopFilesThread();
    g_IconManager = nullptr;
    DestroyFilesThread();
    g_DataFeeder = nullptr;
  });
}

// A 16x16 asset and a 32x32 currency give one picture of 24x14. The samples hit the asset on the
// left, the transparent gap at x 14 and the currency on the right. Without a currency the asset
// itself comes back, not a copy.
TEST(IconManager, ShowsTheCurrencyBehindTheAsset) {
  const TPicture asset = std::make_shared<const TBitmap32>(16, 16, TPixel{0, 0, 255, 255});
  const TPicture currency = std::make_shared<const TBitmap32>(32, 32, TPixel{255, 0, 0, 255});
  TBitmap32 both = *TIconManager::AssetDecorateIcon(asset, currency);
  EXPECT_EQ(both.width, 24);
  EXPECT_EQ(both.height, 14);
  EXPECT_EQ(both.At(7, 7), asset->pixels[0]);
  EXPECT_EQ(both.At(14, 6)[3], 0) << "the ring between them";
  EXPECT_EQ(both.At(20, 7), currency->pixels[0]);
  EXPECT_EQ(TIconManager::AssetDecorateIcon(asset, nullptr), asset);
}

TEST(ExchangeIcons, AreDrawnAnewWhenTheServersComeOrDataGetsLate) {
  struct TSubscriber final : IExchangeIconNotifiable {
    void ExchangeIconReady(uint8_t nExchange) override { m_Exchanges.push_back(nExchange); }
    std::vector<uint8_t> m_Exchanges;
  };
  RunOnThread([] {
    TIconManager icons;
    TExchangeManager exchanges;
    TExchangeIcons drawn(icons, exchanges);
    TSubscriber subscriber;
    drawn.AddSubscriber(&subscriber);
    // -1 means that there is no icon for the exchange yet.
    EXPECT_EQ(drawn.GetItem('B'), -1);
    // The number in the name is the character code of the exchange: 'B' is 66.
    icons.ProcessReadyIcon({{"Exchange66", TIconType::itExchange, TIconFormat::ifPNG, TIconDimension::id16x16,
                             TIconTheme::ithColor},
                            std::make_shared<const TBitmap32>(kPicture)});
    ASSERT_TRUE(WaitFor([&] { return !subscriber.m_Exchanges.empty(); }));
    EXPECT_EQ(subscriber.m_Exchanges, std::vector<uint8_t>{'B'});
    EXPECT_EQ(drawn.Atlas().PlaceOf(drawn.GetItem('B')).Rect, (platform::Area{0, 0, 3, 2}));
    exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(
        ExchangeInfoRec{.strName = "Bovespa", .nExchange = 'B', .bIsDeferred = true}));
    // The item is looked up again, since drawing anew may change it. The deferred exchange widens
    // the icon from 3 to 18, while the first pixel of its page is still that of the picture.
    const int32_t item = drawn.GetItem('B');
    EXPECT_EQ(drawn.Atlas().PlaceOf(item).Rect.width, 18) << "room for a mark";
    EXPECT_EQ(drawn.Atlas().PageOf(item).pixels[0], kPicture.pixels[0]);
    drawn.RemoveSubscriber(&subscriber);
  });
}

}  // namespace
}  // namespace kestro
