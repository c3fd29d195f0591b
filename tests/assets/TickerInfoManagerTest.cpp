/*
 * Checks the store of ticker information: how it is read from and written to its file, how it
 * takes news, and how it answers questions about tickers. File tests write bytes made by Frame and
 * then construct a TTickerInfoManager, which reads them; the others hand the constructor an empty
 * list and add records themselves. Two tests bring in more threads, one to deliver news and one to
 * read while records are replaced. Another puts a TServers in the global repository to count the
 * questions that get through to it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "assets/TickerInfoFileU.h"
#include "assets/TickerInfoFrames.h"
#include "assets/TickerInfoManagerU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "datafeed/ITickerInfoRepoManager.h"
#include "reference/ExchangeManagerU.h"
#include "support/Support.h"

namespace kestro {
namespace {

using test::Frame;
using test::TickerFile;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

class TickerInfo : public testing::Test {
 protected:
  // The order of the cloned list is not relied on, so tests compare these names in any order.
  static std::vector<std::string> Tickers(const ITickerInfoManager& manager) {
    std::vector<std::string> tickers;
    for (const TTickerInfoRef& info : manager.CloneInfoList()) tickers.push_back(info->AssetID.strTicker);
    return tickers;
  }
  static TNewTickerInfo Info(std::string_view ticker, char exchange = 'B') {
    return {.AssetID = {std::string(ticker), static_cast<uint8_t>(exchange), 0}};
  }

  TExchangeManager m_Exchanges;
};

TEST_F(TickerInfo, HasItsPlaceInTheFile) {
  EXPECT_EQ(TickerInfoToFrame(test::FrameInfo("TICK")), Frame(16, "TICK"));
  TNewTickerInfo large = test::FrameInfo("LARGE");
  // A record too large for a frame gives an empty string, not a frame that is cut short.
  large.arInfoUnderlying.resize(1000);
  EXPECT_EQ(TickerInfoToFrame(large), "");
}

// Whatever is whole is found, between all that is not.
TEST_F(TickerInfo, IsReadFromFilesOfAllVersions) {
  std::string damaged = Frame(16, "DAMAGED");
  // Before the ticker's length lie the mark, four bytes of frame length, the version and "B" with
  // its own two-byte length: 1 + 4 + 1 + 3 = 9.
  damaged[9] = damaged[10] = '\xFF';  // a ticker of 65,535 bytes
  std::string file = "\x02garbage" + Frame(0, "V0");
  // A false start that claims 0x0FFF = 4095 bytes and so reaches over the frames behind it. The
  // reader must go on searching right after the mark, or it would lose V1 and V2. The size is
  // given to std::string because the literal contains zeros.
  file += std::string("\x02\xFF\x0F\0\0", 5) + Frame(1, "V1") + Frame(2, "V2") + damaged + Frame(9, "V9");
  file +=
      Frame(12, "V12") + Frame(200, "V200") + Frame(16, "LONG", std::string(5800, 'x')) + Frame(16, "V16");
  platform::WriteWholeFile(TickerFile(), file + std::string("\x02\x40\0\0\0", 5) + Frame(16, "LAST"));
  // Must not be read, since the file with the newer name is there.
  platform::WriteWholeFile(TickerFile("newInfoReg3.dat"), Frame(16, "OLD"));

  const TTickerInfoManager manager(m_Exchanges);
  EXPECT_THAT(Tickers(manager),
              UnorderedElementsAre("V0", "V1", "V2", "V9", "V12", "V200", "LONG", "V16", "LAST"));
  // Looks for the exact feed, hence the 0 for V0. A missing ticker would give a null reference,
  // which is followed here, so ask just for those in the list above.
  const auto get = [&](std::string_view ticker, uint8_t feed = 7) {
    return *manager.GetTicker({std::string(ticker), 'B', feed});
  };
  TNewTickerInfo expected = test::FrameInfo("V16");
  expected.bFromServer = false;  // the connector thread's side learns that anew
  EXPECT_EQ(get("V16"), expected);
  EXPECT_TRUE(get("V9").bFromServer);
  EXPECT_EQ(get("V0", 0).nMaxOrderQtd, 5000);
  EXPECT_EQ(get("V0", 0).strDescription, "Ação");
  EXPECT_EQ(get("V2").nQtdDefault, 9);
  // Version 2 has no currency, which then is BRL.
  EXPECT_EQ(get("V2").strCurrency, "BRL");
  EXPECT_EQ(get("V200").esExerciseStyle, 1);
  EXPECT_EQ(get("V200").dMinNotional, 0);
}

TEST_F(TickerInfo, IsFoundAcrossTheBlocksOfTheFile) {
  std::string file;
  constexpr size_t count = 2000;
  for (size_t i = 0; i < count; ++i) file += Frame(16, "T" + std::to_string(i));
  // Makes sure that the file is large enough for the test to mean something: at over 300 bytes
  // each, frames will lie across the borders of blocks.
  ASSERT_GT(file.size(), 600'000);
  platform::WriteWholeFile(TickerFile("newInfoReg4.dat"), file);
  EXPECT_EQ(TTickerInfoManager(m_Exchanges).CloneInfoList().size(), count);
}

// The servers may know it by now.
TEST_F(TickerInfo, ForgetsAtTheNextStartWhatServersRefused) {
  std::vector<TTickerInfoRef> infos;
  for (const auto& [ticker, exchange] : {std::pair("TYPO", 'B'), {"KNOWN", 'B'}, {"TYPO/USDT", 'Q'}}) {
    TNewTickerInfo info = Info(ticker, exchange);
    info.bIsInvalid = true;
    // The description makes the difference. Refused tickers without one are forgotten, while KNOWN
    // stays and loses its mark of being invalid.
    if (info.AssetID.strTicker == "KNOWN") info.strDescription = "Known";
    infos.push_back(std::make_shared<const TNewTickerInfo>(info));
  }
  SaveTickerInfo(m_Exchanges, infos);

  const TTickerInfoManager manager(m_Exchanges);
  EXPECT_THAT(Tickers(manager), UnorderedElementsAre("KNOWN"));
  EXPECT_FALSE(manager.GetTicker(infos[1]->AssetID)->bIsInvalid);
}

class TWatcher final : public ITickerInfoNotifiable {
 public:
  void UpdateTickerInfoChange(const TNewTickerInfo& a_Info) override {
    ++nCount;
    strLast = a_Info.strNiceName;
    // A subscriber that throws is dropped, so its count stays at 3 however much news follows.
    if (nCount == 3) throw std::runtime_error("enough");
  }
  int nCount = 0;
  std::string strLast;
};

TEST_F(TickerInfo, TakesNewsFromOtherThreads) {
  test::RunOnThread([&] {
    TTickerInfoManager manager(m_Exchanges, {});
    TWatcher watcher, other;
    manager.AddTickerInfoSubscriber(&watcher);
    // Subscribing twice must not leave a second entry behind, or the watcher would go on being
    // called after it was dropped.
    manager.AddTickerInfoSubscriber(&watcher);
    manager.AddTickerInfoSubscriber(&other);
    constexpr int lists = 150;
    std::thread([&] {
      for (int i = 0; i < lists; ++i) {
        TNewTickerInfo info = Info("T" + std::to_string(i));
        info.bHistoric = info.bIsInvalid = info.bImport = true;
        info.strDescription = "Name";
        // Action 0 adds, 1 removes and 9 is ignored. Each list removes the ticker of the list
        // before it, so T149 alone is left, provided that the lists are handled in order.
        manager.AddTickerInfoList({{.nAction = 0, .Info = info},
                                   {.nAction = 1, .Info = Info("T" + std::to_string(i - 1))},
                                   {.nAction = 9, .Info = Info("NO")}});
      }
    }).join();
    // The end of the thread does not mean that its news has been taken in, so this waits for the
    // last list.
    ASSERT_TRUE(test::WaitFor([&] { return manager.HasTickerInfo(Info("T149").AssetID); }));
    EXPECT_THAT(Tickers(manager), UnorderedElementsAre("T149"));
    const TTickerInfoRef last = manager.GetTicker(Info("T149").AssetID);
    // The nice name was empty and takes over the description. The marks for invalid and import,
    // set by the sender, are cleared.
    EXPECT_EQ(last->strNiceName, "Name");
    EXPECT_FALSE(last->bIsInvalid || last->bImport);
    EXPECT_EQ(watcher.nCount, 3);  // thrown out
  });
}

// Hosts ask on their own threads while the connector thread replaces records.
TEST_F(TickerInfo, IsReadWhileItChanges) {
  TTickerInfoManager manager(m_Exchanges, {});
  constexpr int tickers = 20;
  std::atomic<bool> isDone = false;
  std::vector<std::thread> readers;
  for (int i = 0; i < 4; ++i) {
    readers.emplace_back([&, i] {
      for (int n = i; !isDone; ++n) {
        const TNewTickerInfo asked = Info("T" + std::to_string(n % tickers));
        if (const TTickerInfoRef info = manager.GetTicker(asked.AssetID)) {
          // The writer gives both texts the same letters, so a difference would mean that a record
          // was seen half replaced.
          EXPECT_EQ(info->strDescription, info->strNiceName);
        }
        manager.GetBolsa(asked.AssetID.strTicker, false, false);
        EXPECT_LE(manager.CloneInfoList().size(), tickers);
      }
    });
  }
  for (int round = 0; round < 3000; ++round) {
    TNewTickerInfo info = Info("T" + std::to_string(round % tickers));
    // A ticker comes round every 20 rounds and the letters every 26, so each replacement really
    // changes the text.
    info.strDescription = info.strNiceName = std::string(50, static_cast<char>('a' + round % 26));
    manager.AddTickerInfo(std::move(info));
  }
  // The readers use the manager and the flag by reference and must be joined before either goes
  // out of scope.
  isDone = true;
  for (std::thread& reader : readers) reader.join();
}

struct TServers final : ITickerInfoRepoManager {
  // The comma counts the question and then answers 'M'.
  uint8_t GetBolsa(std::string_view) override { return ++nAsked, 'M'; }
  void ServerTickerList(const std::vector<TickerListItem>&) override {}
  int nAsked = 0;
};

TEST_F(TickerInfo, KnowsWhereATickerIsTraded) {
  TTickerInfoManager manager(m_Exchanges, {});
  TServers servers;
  g_TickerInfoRepo = &servers;
  for (const char exchange : {'0', 'U', 'F'}) manager.AddTickerInfo(Info("AB", exchange));
  manager.AddTickerInfo(Info("ONLYFUT", 'U'));
  manager.AddTickerInfo(Info("TF3Z98", 'B'));
  // AB prefers 'U' unless futures are ruled out, and ONLYFUT then has nothing left and gives a
  // blank. TF3Z98 is stored under 'B' but answered with 'F', and TF473 gets 'B' without being
  // stored. The servers are asked once, for XYZ with bDoRequest set.
  const struct {
    std::string_view strTicker;
    bool bForceNotFuture, bDoRequest;
    char chExpected;
  } cases[] = {{"AB", false, false, 'U'},      {"AB", true, false, 'F'},    {"ONLYFUT", true, false, ' '},
               {"ONLYFUT", false, false, 'U'}, {"TF3Z98", true, true, 'F'}, {"TF473", false, false, 'B'},
               {"XYZ", false, false, ' '},     {"XYZ", false, true, 'M'}};
  for (const auto& each : cases) {
    EXPECT_EQ(manager.GetBolsa(each.strTicker, each.bForceNotFuture, each.bDoRequest), each.chExpected)
        << each.strTicker;
  }
  EXPECT_EQ(servers.nAsked, 1);
  EXPECT_EQ(manager.GetAssetIDFromTicker("AB", true), (TAssetIdentifier{"AB", 'F', 0}));
  EXPECT_EQ(manager.GetAssetIDFromTicker("", true), TAssetIdentifier::Empty());
  g_TickerInfoRepo = nullptr;
}

TEST_F(TickerInfo, IsAskedForAnewAfterAWeek) {
  const RegistryKey key = RegistryPaths().strImportKey;
  const TDateTime today = std::floor(GetSynchronizedNow());
  // Seven days are still within the week; on the eighth the constructor sets the date to today and
  // removes InfoHistory.
  for (const int days : {7, 8}) {
    RegWriteDouble(key, "InfoLastRenew", today - days);
    RegWriteDouble(key, "InfoHistory", today);
    const TTickerInfoManager manager(m_Exchanges, {});
    EXPECT_EQ(RegReadDoubleDefault(key, "InfoLastRenew", 0), days > 7 ? today : today - days);
    EXPECT_EQ(RegistryEntryExists(key, "InfoHistory"), days <= 7);
  }
}

}  // namespace
}  // namespace kestro
