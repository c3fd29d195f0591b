/*
 * Checks what a ticker manager keeps between runs and how it takes news. Destroying a manager
 * writes its changes to the file and making one reads them, so the tests pass state from one
 * manager to the next through that file. The last test sends news from a second thread and has the
 * update callback fail on purpose.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "assets/TickerInfoFrames.h"
#include "calc/CalcTickerInfoManagerU.h"
#include "reference/ExchangeManagerU.h"
#include "support/FileSizeLimit.h"
#include "support/Support.h"

namespace kestro {
namespace {

using test::Frame;
using test::TickerFile;

class CalcTickerInfo : public testing::Test {
 protected:
  static TAssetIdentifier Asset(std::string_view ticker) { return {std::string(ticker), 'B', 7}; }
  std::unique_ptr<TCalcTickerInfoManager> Make() {
    return std::make_unique<TCalcTickerInfoManager>(m_Exchanges, [this](const TNewTickerInfo& info) {
      if (info.AssetID.strTicker == "FAILS") throw std::runtime_error("no");
      ++m_nUpdates;
    });
  }
  TExchangeManager m_Exchanges;
  int m_nUpdates = 0;
};

TEST_F(CalcTickerInfo, OutlivesTheRun) {
  platform::WriteWholeFile(TickerFile(), Frame(1, "ABCDZ") + Frame(12, "ABCDM") + Frame(16, "V16"));
  auto manager = Make();
  EXPECT_EQ(*manager->GetTicker(Asset("V16")), test::FrameInfo("V16"));
  EXPECT_TRUE(manager->GetTicker(Asset("ABCDM"))->bFromServer);
  EXPECT_FALSE(manager->GetTicker(Asset("ABCDM"))->bBuyOption);  // a put
  EXPECT_TRUE(manager->GetTicker(Asset("ABCDZ"))->bBuyOption);   // as the file has it

  // The ticker is not in the file, so marking it as imported also creates it: three from the file
  // and this one make four.
  manager->SetImported(Asset("NEW"), true);
  manager.reset();
  manager = Make();
  EXPECT_EQ(manager->GetAll().size(), 4);
  EXPECT_TRUE(manager->GetTicker(Asset("NEW"))->bImport);
  EXPECT_EQ(*manager->GetTicker(Asset("V16")), test::FrameInfo("V16"));
}

TEST_F(CalcTickerInfo, LeavesReplaysOutOfTheFile) {
  auto manager = Make();
  // Nothing was changed, so no file is written at all.
  manager.reset();
  EXPECT_FALSE(platform::FileExists(TickerFile()));
  m_Exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(
      ExchangeInfoRec{.nExchange = 1, .bReplay = true, .nReplayOriginalExchange = 'B'}));
  manager = Make();
  manager->AddTickerInfo({.AssetID = {"REPLAY", 1, 0}});
  manager->SetImported({"REPLAY", 1, 0}, true);
  manager.reset();
  // The changes did cause a write, but the replay ticker is left out of it, which gives a file
  // that exists and is empty.
  EXPECT_EQ(platform::FileSize(TickerFile()), 0);
}

TEST_F(CalcTickerInfo, KeepsTheOldFileWhenTheNewOneCannotBeWritten) {
  const std::string old = Frame(16, "V16");
  platform::WriteWholeFile(TickerFile(), old);
  test::RunOnThread([&] {  // on a host's thread the limit would raise a signal
    auto manager = Make();
    manager->SetImported(Asset("NEW"), true);
    // The manager must be reset while the limit holds. Left to the end of the scope it would be
    // destroyed after the limit, which was declared later, and its write would not fail.
    const test::FileSizeLimit limit(100);
    manager.reset();
  });
  EXPECT_EQ(platform::ReadWholeFile(TickerFile()), old);
}

TEST_F(CalcTickerInfo, TakesAllNewsWhateverGoesWrongWithOne) {
  test::RunOnThread([&] {
    const auto manager = Make();
    constexpr int lists = 250;
    std::thread([&] {
      for (int i = 0; i < lists; ++i) {
        // The entry for FAILS makes the callback throw and the T entry behind it must still be
        // counted, so 250 lists come to 250 updates.
        manager->AddTickerInfoList({{.nAction = 0, .Info = {.AssetID = Asset("FAILS")}},
                                    {.nAction = 0, .Info = {.AssetID = Asset("T" + std::to_string(i))}},
                                    {.nAction = 1, .Info = {.AssetID = Asset("T0")}}});
      }
    }).join();
    EXPECT_TRUE(test::WaitFor([&] { return m_nUpdates == lists; }));
    EXPECT_EQ(manager->GetAll().size(), lists);
  });
}

}  // namespace
}  // namespace kestro
