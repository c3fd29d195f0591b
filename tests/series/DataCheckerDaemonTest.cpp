#include <gtest/gtest.h>

#include <atomic>

#include "core/MessageUtilsU.h"
#include "core/WindowMessages.h"
#include "platform/Files.h"
#include "series/DataCheckerDaemonU.h"
#include "series/DataSerieUtilsU.h"
#include "support/IdleCalculation.h"
#include "support/IdleDataFeed.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

constexpr TDateTime kDay = 45'000;

struct TFeed final : TIdleDataFeed {
  TFeed() { g_DataFeeder = this; }
  ~TFeed() { g_DataFeeder = nullptr; }
  void RequestFromLumeran(const TServerRequest& request, TLumeranCall) override {
    const std::string_view name = request.strName;
    ++(name == "RequestDataSerieChecksum"      ? nChecks
       : name == "RequestDataSerieChecksumFix" ? nDays
                                               : nHistories);
  }
  std::atomic<int> nChecks = 0, nDays = 0, nHistories = 0;
};

struct TCorrections final : TIdleDataManager {
  TCorrections() { g_DataManager = this; }
  ~TCorrections() { g_DataManager = nullptr; }
  void ChecksumDataSerieFixSafe(const TDataSerieIdentifier&, ChecksumResult CheckResult) override {
    Result = std::move(CheckResult);
    bCame = true;
  }
  ChecksumResult Result;
  std::atomic<bool> bCame = false;
};

class DataChecker : public testing::Test {
 protected:
  DataChecker() { platform::CreateFolders(GetSerieFolder(Trades.AssetID)); }

  // 30 trades a day. The second day has a mistake, unless it is right.
  std::unique_ptr<TPageDataSerie> Make(bool bRight, int days, const std::string& folder = {}) const {
    auto serie = std::make_unique<TPageDataSerie>(Trades, folder);
    for (int day = 0; day < days; ++day) {
      for (uint32_t number = 0; number < 30; ++number) {
        if (day == 1 && number == 5 && !bRight) continue;
        IntraSignal trade;
        trade.dtDate = kDay + day + 0.5 + number / 86'400.0;
        trade.nTradeNumber = number;
        trade.dPrice = day == 1 && number == 7 && !bRight ? 1 : 2;
        trade.sVol = 100;
        serie->Add(&trade);
      }
    }
    serie->SaveToFile();
    return serie;
  }
  void Answer(TDataCheckerDaemon& checker, TPageDataSerie& server) const {
    DataSerieChecksumAssetRec answer{.DataSerieID = Trades, .dtStart = kDay};
    answer.lstChecksum = ComputeDataSerieChecksum(server, kDay, {}, false);
    checker.AddChecksumResult({}, std::move(answer), false);
  }

  const TDataSerieIdentifier Trades = TDataSerieIdentifier::CreateTrade({"PETR4", 'B', 0});
  TFeed Feed;
  TCorrections Corrections;
};

TEST_F(DataChecker, CorrectsTheDaysThatDiffer) {
  const auto local = Make(false, 3, GetSerieFolder(Trades.AssetID)), server = Make(true, 3);
  TDataCheckerDaemon checker;
  for (int request = 0; request < 3; ++request)
    checker.CheckDataSerie({.DataSerieID = Trades, .dtStart = kDay});
  ASSERT_TRUE(WaitFor([&] { return Feed.nChecks == 1; }));
  Answer(checker, *server);
  ASSERT_TRUE(WaitFor([&] { return Feed.nDays == 1; }));
  auto day = std::make_unique<TPageDataSerie>(Trades);
  day->AddBatch(*server, 20, 50);  // more than was asked for
  SafePostThreadMessage(checker.ThreadID(), WM_CHECK_ASSET_FIX_RESULT, std::move(day));
  ASSERT_TRUE(WaitFor([&] { return Corrections.bCame.load(); }));
  EXPECT_EQ(Corrections.Result.nAddQuote, 1);
  EXPECT_EQ(Corrections.Result.nEditQuote, 1);
  EXPECT_EQ(Corrections.Result.nDelQuote, 0);

  local->ReloadFile(Corrections.Result.PageSeries, Corrections.Result.lstDates);
  ASSERT_EQ(local->Count(), server->Count());
  for (int32_t index = 0; index < local->Count(); ++index) {
    EXPECT_EQ(*local->GetItem<IntraSignal>(index), *server->GetItem<IntraSignal>(index));
  }
  local->SaveToFile();
  checker.CheckDataSerie({.DataSerieID = Trades, .dtStart = kDay});
  ASSERT_TRUE(WaitFor([&] { return Feed.nChecks == 2; }));
  Answer(checker, *server);
  checker.CheckDataSerie({.DataSerieID = Trades, .dtStart = kDay});  // goes on when the last one is done
  ASSERT_TRUE(WaitFor([&] { return Feed.nChecks == 3; }));
  EXPECT_EQ(Feed.nDays, 1);
}

TEST_F(DataChecker, GoesOnAfterSilenceAndAfterALostConnection) {
  TDataCheckerDaemon checker;
  TDataSerieIdentifier other = Trades;
  other.AssetID.strTicker = "VALE3";
  checker.CheckDataSerie({.DataSerieID = Trades});
  checker.CheckDataSerie({.DataSerieID = other});
  ASSERT_TRUE(WaitFor([&] { return Feed.nChecks == 1; }));
  SafePostThreadMessage(checker.ThreadID(), WM_DATA_SERIE_CHECKSUM_TIMEOUT);
  ASSERT_TRUE(WaitFor([&] { return Feed.nChecks == 2; }));
  checker.ClearChecksum({});
  checker.CheckDataSerie({.DataSerieID = Trades});
  ASSERT_TRUE(WaitFor([&] { return Feed.nChecks == 3; }));
}

}  // namespace
}  // namespace kestro::test
