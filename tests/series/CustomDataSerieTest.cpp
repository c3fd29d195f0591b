#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "assets/DataU.h"
#include "core/MathUtilsU.h"
#include "dataload/SerieResultsU.h"
#include "series/SerieScene.h"
#include "series/VolumeProfileDataSerieU.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

class TRootSerie final : public TCustomDataSerie {
 public:
  TRootSerie(ISerieOwner& owner, TDataSerieLevel level) : TCustomDataSerie(owner, nullptr, level, 1, 1) {
    Init();
  }
};

// Bars of three trades.
class TBarSerie final : public TCustomDataSerie {
 public:
  TBarSerie(ISerieOwner& owner, TCustomDataSerie& trades)
      : TCustomDataSerie(owner, &trades, TDataSerieLevel::Trade, 3, 1) {
    Init();
  }

 private:
  int32_t CreateSerieValuesFrom(int32_t nBaseIndex) override {
    const int32_t first = std::max(m_DataSerie->Count() - 1, 0);
    while (nBaseIndex < BaseSerie()->Count()) CreateSerieValuesAddTrade(nBaseIndex++);
    return first;
  }
  int32_t CreateSerieValuesAddTrade(int32_t nBaseIndex) override {
    const IntraSignal trade = *BaseSerie()->GetItem<IntraSignal>(nBaseIndex);
    const int32_t last = m_DataSerie->Count() - 1;
    QuoteRec bar;
    if (last >= 0) bar = *m_DataSerie->GetItem<QuoteRec>(last);
    const bool isNew = last < 0 || bar.nNegocios == 3;
    if (isNew) {
      bar = QuoteRec();
      bar.dtDate = TDateTime{trade.dtDate};
      bar.nQuoteNumber = trade.nTradeNumber;
      bar.dOpen = bar.dMax = bar.dMin = trade.dPrice;
    }
    AddTradeToCandle(bar, trade);
    if (isNew) return m_DataSerie->Add(&bar);
    m_DataSerie->PutItem(last, &bar);
    return last;
  }
};

struct TCursor final : ICalcPriceSGDB {
  const TAssetIdentifier& GetAssetID() const override { return AssetID; }
  TFrequencySerieUpdate GetCurrentFrequency() const override { return TFrequencySerieUpdate::fsuRealTime; }
  void RefreshData() override {}
  void RefreshData(int32_t nFromIndex, TUpdateType) override {
    Changes.push_back(nFromIndex);
    if (OnChange) OnChange();
  }
  void RefreshData(const TQuoteIdentifier&, TUpdateType) override { Changes.push_back(-1); }
  void OnNewProgress(int32_t nProgress) override { Progress = nProgress; }
  void RefreshConsistency(bool) override {}
  void NotifyEmptyData(bool) override {}
  void NotifyCandleClose(int32_t nClosedIndex) override { Closed.push_back(nClosedIndex); }

  TAssetIdentifier AssetID{"PETR4", 'B', 0};
  std::vector<int32_t> Changes, Closed;
  std::function<void()> OnChange;
  int32_t Progress = 0;
};

QuoteRec Minute(int minute, double close) {
  QuoteRec candle;
  candle.dtDate = kOpening + minute / 1440.0;
  candle.dClose = close;
  return candle;
}

class CustomDataSerie : public testing::Test {
 protected:
  CustomDataSerie() { g_bAllowAssetData = true; }
  ~CustomDataSerie() override { g_bAllowAssetData = false; }

  // Closes of minutes: "1 2 3". What the server answered is marked.
  static std::string Text(TCustomDataSerie& serie) {
    std::string text;
    for (int32_t index = 0; index < serie.Count(); ++index) {
      const TSerieValues values = serie.GetValues(index);
      text += (index ? " " : "") + std::to_string(Round((values.dtDate - kOpening) * 1440));
      if (values.dClose == 2) text += "*";
    }
    return text;
  }

  TScene Scene;
  TOwner Owner{Scene};
};

TEST_F(CustomDataSerie, IsNotMadeForHosts) {
  g_bAllowAssetData = false;
  EXPECT_THROW(TRootSerie(Owner, TDataSerieLevel::Minute), std::logic_error);
}

TEST_F(CustomDataSerie, PutsHistoriesInTheirPlace) {
  struct TCase {
    std::vector<int> Stored, Answer;
    int nCandles;  // asked for; without a begin that is all there is
    bool bBegin, bPartial;
    const char* strResult;
  };
  const TCase cases[] = {
      {{}, {1, 2}, 10, false, false, "1* 2*"},
      {{5, 6}, {1, 2, 5}, 10, true, false, "1* 2* 5* 6"},
      {{5, 6, 7, 8}, {3, 4, 5, 6}, 10, true, false, "3* 4* 5* 6* 7 8"},
      {{1, 2, 3}, {3, 4}, 10, true, false, "1 2 3* 4*"},
      {{1, 2, 3}, {5, 6}, 10, true, false, "1 2 3 5* 6*"},
      {{1, 2, 4, 9}, {2, 3, 5}, 10, true, false, "1 2* 3* 5* 9"},  // the last one came while it was loading
      {{1, 2, 4, 9}, {2, 3, 5}, 3, true, false, "2* 3* 5* 9"},     // cut by the server: it has no more
      {{1, 2, 3}, {2, 3}, 10, false, false, "2* 3*"},
      {{1, 2, 3}, {}, 10, false, false, ""},
      {{1, 2, 3}, {}, 10, false, true, "1 2 3"},  // the server did not answer in time
      {{1, 2, 3}, {}, 10, true, false, "1 2 3"},
  };
  for (const TCase& test : cases) {
    TRootSerie serie(Owner, TDataSerieLevel::Minute);
    for (const int minute : test.Stored) {
      const QuoteRec candle = Minute(minute, 1);
      serie.AddQuote(&candle, false);
    }
    serie.NotifyNeedRefresh();
    DataSerieRequest request;
    request.nCandles = test.nCandles;
    request.bPartial = test.bPartial;
    if (test.bBegin) request.qidBegin = TQuoteIdentifier::FromDate(kDay);
    auto answer = std::make_shared<TPageDataSerie>(serie.DataSerieID());
    for (const int minute : test.Answer) {
      const QuoteRec candle = Minute(minute, 2);
      answer->Add(&candle);
    }
    serie.AddHistory(std::move(answer), request);
    EXPECT_EQ(Text(serie), test.strResult);
  }
}

TEST_F(CustomDataSerie, AsksForWhatItLacks) {
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  serie.RequestSerieValues({}, {}, 50'000);
  serie.RequestSerieValues(TQuoteIdentifier::FromDate(kDay), {}, 150'000);
  serie.RequestSerieValues(TQuoteIdentifier::FromDate(kDay), TQuoteIdentifier::FromDate(kDay - 1), 0);
  ASSERT_EQ(Owner.Requests.size(), 2);  // the last one ends before it begins
  EXPECT_EQ(Owner.Requests[0].nCandles, 10'000);
  EXPECT_EQ(Owner.Requests[1].nCandles, 100'000);

  TRootSerie trades(Owner, TDataSerieLevel::Trade);
  trades.RequestSerieValues(TQuoteIdentifier::FromDate(1'000), {}, 0);  // nobody needs trades that old
  ASSERT_EQ(Owner.Requests.size(), 3);
  EXPECT_GT(Owner.Requests[2].qidBegin.dtDate, 1'000);
  EXPECT_EQ(Owner.Requests[2].nCandles, 102'400);
  EXPECT_TRUE(Owner.Requests[2].lstBatches);
}

// Trades come, in order or late, are corrected and taken back. Bars that follow step by step equal those that
// are built from the trades in the end.
TEST_F(CustomDataSerie, BuildsStepByStepWhatItBuildsAtOnce) {
  std::mt19937 random(7);
  TRootSerie trades(Owner, TDataSerieLevel::Trade);
  std::map<uint32_t, IntraSignal> model;
  const auto add = [&](uint32_t number) {
    IntraSignal trade;
    trade.dtDate = kOpening + number / 86'400.0;
    trade.nTradeNumber = number;
    trade.dPrice = random() % 100;
    trade.nQtd = 1 + random() % 9;
    model[number] = trade;
    trades.AddQuote(&trade, true);
  };
  add(500);
  TBarSerie bars(Owner, trades);
  bars.CreateSerieValuesLocally();
  const auto check = [&] {
    ASSERT_EQ(bars.Count(), (model.size() + 2) / 3);
    auto trade = model.begin();
    for (int32_t index = 0; index < bars.Count(); ++index) {
      const TSerieValues bar = bars.GetValues(index);
      ASSERT_EQ(bar.dOpen, trade->second.dPrice);
      int64_t quantity = 0;
      double close = 0;
      for (int each = 0; each < 3 && trade != model.end(); ++each, ++trade) {
        quantity += trade->second.nQtd;
        close = trade->second.dPrice;
      }
      ASSERT_EQ(bar.nQtd, quantity);
      ASSERT_EQ(bar.dClose, close);
    }
  };
  for (uint32_t step = 1; step < 400 && !HasFatalFailure(); ++step) {
    const uint32_t number = random() % 500, action = random() % 4;
    if (action == 0 && model.size() > 1 && model.erase(number)) {
      trades.DeleteQuote({kOpening + number / 86'400.0, number}, true);
    } else {
      add(action == 1 ? 500 + step : number);
    }
    check();
  }
}

TEST_F(CustomDataSerie, TellsCursorsThatJoinLeaveAndFail) {
  TCursor failing, leaving, other;
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  other.AssetID.strTicker = "VALE3";
  failing.OnChange = [] { throw std::runtime_error("no"); };
  leaving.OnChange = [&] { serie.RemoveSGDB(&leaving); };
  for (TCursor* const cursor : {&failing, &leaving, &other}) serie.AddSGDB(cursor);
  for (int minute = 0; minute < 3; ++minute) {
    const QuoteRec candle = Minute(minute, 1);
    serie.AddQuote(&candle, true);
  }
  EXPECT_EQ(failing.Changes, (std::vector<int32_t>{0, 1, 2}));
  EXPECT_EQ(leaving.Changes, (std::vector<int32_t>{0}));
  EXPECT_EQ(other.Changes, (std::vector<int32_t>{0, -1, -1}));  // its positions are others
  EXPECT_EQ(serie.SGDBSubscriberCount(), 2);
  serie.NotificaProgress(50);
  EXPECT_EQ(other.Progress, 90);  // all is downloaded
}

TEST_F(CustomDataSerie, HidesTheAfterMarket) {
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  ASSERT_TRUE(serie.ExcludeAfter());
  const auto add = [&](int minute) {
    const QuoteRec candle = Minute(minute, 1);
    serie.AddQuote(&candle, true);
  };
  for (const int minute : {0, 5, 605, 1440, 1445}) add(minute);  // the third at 20:05
  EXPECT_EQ(Text(serie), "0 5 1440 1445");
  add(3);
  add(610);
  serie.DeleteQuote(TQuoteIdentifier::FromDate(kOpening + 5 / 1440.0), true);
  EXPECT_EQ(Text(serie), "0 3 1440 1445");
  serie.RefreshAfterMarket(true);
  EXPECT_EQ(Text(serie), "0 3 605 610 1440 1445");
  serie.RefreshAfterMarket(false);
  EXPECT_EQ(Text(serie), "0 3 1440 1445");
}

TEST_F(CustomDataSerie, ClosesCandlesWithTheClock) {
  TCursor cursor;
  TRootSerie serie(Owner, TDataSerieLevel::Second);
  serie.AddCandleCloseSGDB(&cursor);
  EXPECT_TRUE(WaitFor([&] { return !cursor.Closed.empty(); }));
}

TEST_F(CustomDataSerie, CorrectsPricesForCorporateEvents) {
  Owner.PriceFactor = 0.5;
  TRootSerie serie(Owner, TDataSerieLevel::Minute);
  const QuoteRec candle = Minute(0, 8);
  serie.AddQuote(&candle, true);
  EXPECT_EQ(serie.GetValues(0).dClose, 4);
  EXPECT_EQ(serie.GetValues(99, false).dClose, 8);
}

// The connector thread gets all items, however far behind it is.
TEST_F(CustomDataSerie, KeepsTheConnectorThreadInStep) {
  RunOnThread([&] {
    const std::unique_ptr<TAsset> asset = Scene.Make("PETR4", 'B');
    asset->SetData(std::make_unique<TData>(*asset, HomeFolder() + "/"));
    TData& data = *asset->Data();
    const int32_t registration = data.Registrate(TDataSerieLevel::Minute, 1, 1, nullptr);
    TSerieResults* target = nullptr;
    platform::Window window([&](platform::Message& message) { target->ProcessMessage(message.id); });
    TSerieResults results(window.Id(), [&](const TAssetIdentifier&) { return asset.get(); });
    target = Owner.Results = &results;

    TRootSerie serie(Owner, TDataSerieLevel::Minute);
    std::mt19937 random(3);
    for (int step = 0; step < 500; ++step) {
      if (step == 20) serie.AddQuotesMainSafe();
      const QuoteRec candle = Minute(random() % 8 ? 300 + step : random() % 300, random() % 100);
      serie.AddQuote(&candle, true);
      platform::Message message;
      if (random() % 10 == 0 && platform::PeekMessage(message)) platform::DispatchMessage(message);
    }
    ASSERT_TRUE(WaitFor([&] { return data.GetCount(registration) == serie.Count(); }));
    for (int32_t index = 0; index < serie.Count(); ++index) {
      EXPECT_EQ(data.GetValues(index, registration, false), serie.GetValues(index));
    }
    Owner.Results = nullptr;
  });
}

TEST_F(CustomDataSerie, ReplacesVolumeProfiles) {
  TVolumeProfileDataSerie serie(Owner, nullptr, TDataSerieLevel::Volume, 1, 2);
  serie.Init();
  const auto answer = [&](std::vector<double> prices, TDateTime begin) {
    auto items = std::make_shared<TPageDataSerie>(serie.DataSerieID());
    for (const double price : prices) {
      VolumeQuoteRec item;
      item.dtDate = kDay;
      item.nQuoteNumber = static_cast<uint32_t>(price);
      item.dPrice = price;
      items->Add(&item);
    }
    DataSerieRequest request;
    request.qidBegin.dtDate = begin;
    serie.AddHistory(std::move(items), request);
    return serie.Count();
  };
  EXPECT_EQ(answer({1, 2, 3}, kDay), 3);
  EXPECT_EQ(answer({5, 6}, 0), 3);  // asked for without days
  EXPECT_EQ(answer({2, 3}, kDay), 2);
}

}  // namespace
}  // namespace kestro::test
