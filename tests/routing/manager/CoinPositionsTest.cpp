/*
 * Exercises how holdings in one currency are valued in another, at today's rate or that of a past
 * moment, and who is told when a rate arrives or changes. Each test runs inside Run, which sets up
 * a manager, a currency converter and the BTC/BRL pair. Prices go in through SetPrice or
 * TellPrice, Settle lets the posted messages be handled, and results are read under g_RoutingLock.
 */
#include <algorithm>
#include <atomic>
#include <chrono>
#include <future>
#include <iterator>
#include <thread>
#include <vector>

#include "core/WindowMessages.h"
#include "dataload/CurrencyConverterU.h"
#include "records/MarketRequestRecords.h"
#include "routing/manager/ManagerWorld.h"
#include "routing/positions/RoteamentoAccountAssetU.h"
#include "support/PositionAge.h"

namespace kestro {
namespace {

const TAssetIdentifier kCoin{"BTC", '6', 0}, kPair{"BTC/BRL", '6', 0};
constexpr TDateTime kYesterday = 44'999.5;

// What the market-data server knows of the pair's past.
void TellPrice(TDateTime date, double price) {
  auto answer = std::make_unique<TAssetMomentPrice>();
  answer->strTicker = kPair.strTicker;
  answer->nBolsa = kPair.nBolsa;
  answer->dtDate = date;
  answer->dPrice = price;
  SafePostMessage(g_hCurrencyConverterWnd, WM_ASSET_MOMENT_PRICE_RESULT, std::move(answer));
}

// Runs the call on a thread of its own under the routing lock and hands back its result. Capturing
// by reference holds because get() waits for the end. A caller that holds the lock itself would
// wait for a thread that waits for the lock.
template <class Call>
auto OnHostThread(Call&& call) {
  return std::async(std::launch::async,
                    [&] {
                      const TRoutingGuard guard(g_RoutingLock);
                      return call();
                    })
      .get();
}

class CoinPositions : public testing::Test {
 protected:
  // The coin is worth 300,000 today.
  template <class Body>
  void Run(Body&& body) {
    // The converter must exist before the price and the login and goes away while the world still
    // stands. A failed ASSERT in the body leaves only the body, so the converter is still
    // destroyed.
    test::RunOnThread([&] {
      test::TManagerWorld world;
      CreateCurrencyConverter();
      test::TTradedMarket::Describe({.AssetID = kPair, .strCurrency = "BRL", .strBaseAsset = "BTC"});
      test::TTradedMarket::SetPrice(kPair, 300'000);
      world.LogIn();
      body(world);
      DestroyCurrencyConverter();
    });
  }
  static auto TimesAsked(test::TManagerWorld& world) {
    return std::ranges::count(world.Feed.m_MarketRequests, "RequestAssetMomentPrice BTC/BRL");
  }
};

// Its worth must not move with the market.
TEST_F(CoinPositions, GuaranteesAreWorthWhatTheyWereWhenTheyWereGiven) {
  Run([](test::TManagerWorld& world) {
    AccountOpenPositionRec position;
    position.nBrokerID = test::kBroker;
    position.strAccountID = "ACC1";
    position.AssetID = kCoin;
    // The guarantee comes with price 0, so its average price has to be derived from the pair's
    // rate at dtPositionDate: today's 300,000 for the time being, then 200,000 once the past rate
    // is in.
    position.apConsolidated = {TKrellOrderSide::Buy, 10, 0};
    position.bIsCollateral = true;
    position.dtPositionDate = kYesterday;
    position.Age = test::NextPositionAge();
    world.Manager->SafeAddOpenPosition(position);
    world.Settle();
    const auto price = [&] {
      return OnHostThread([&] {
        return world.Account()->GetPositionAsset(kCoin, 0)->GetAvgPriceOpenPosition(
            TPositionType::ptConsolidated);
      });
    };
    EXPECT_EQ(price(), 300'000) << "until the server has answered";
    world.Host.Positions.clear();
    TellPrice(kYesterday, 200'000);
    world.Settle([&] { return !world.Host.Positions.empty(); });
    EXPECT_EQ(world.Host.Positions, std::vector<std::string>{"ACC1"});
    EXPECT_EQ(price(), 200'000);
    test::TTradedMarket::SetPrice(kPair, 310'000);
    EXPECT_EQ(price(), 200'000);
    EXPECT_EQ(TimesAsked(world), 1);
  });
}

TEST_F(CoinPositions, RatesOfThePastAreAskedForOnceAndNeverWaitedFor) {
  Run([](test::TManagerWorld& world) {
    const auto rate = [](TDateTime date) {
      return OnHostThread([&] { return g_TradedAssets.load()->GetPastRate("BTC", "BRL", kPair, date); });
    };
    // None of the three calls waits, so none can be OK: the answer is posted only further down.
    // Together they may cause one request.
    for (int i = 0; i < 3; ++i) EXPECT_NE(rate(kYesterday).ccrRes, TCurrencyConvertResult::ccrOK);
    world.Settle([&] { return TimesAsked(world) == 1; });
    EXPECT_EQ(rate(kYesterday).ccrRes, TCurrencyConvertResult::ccrFallBackMoment);
    TellPrice(kYesterday, 200'000);
    world.Settle([&] { return rate(kYesterday).ccrRes == TCurrencyConvertResult::ccrOK; });
    EXPECT_EQ(rate(kYesterday).dRate, 200'000);
    // Ten seconds are 10 / 86,400 of a day. From noon that stays within 12:00, so the rate already
    // held serves and no second request goes out.
    EXPECT_EQ(rate(kYesterday + 10 / 86'400.0).dRate, 200'000) << "in the same minute";
    EXPECT_EQ(TimesAsked(world), 1);
  });
}

// Who changes limits or results by them asks seldom.
TEST_F(CoinPositions, RatesOfTodayAreFollowed) {
  struct TWatcher final : ICurrencyConverterNotifiable {
    void AssetCurrencyConverterChange(IAssetSender&, TDateTime,
                                      const std::vector<TSourceConvType>&) override {
      bTold = true;
    }
    bool bTold = false;
  };
  Run([](test::TManagerWorld& world) {
    TWatcher last;  // who came first is told last
    g_CurrencyConverter.load()->GetConversionRate("BTC", "BRL", kPair.nBolsa, {.iNotifiable = &last});
    const auto rate = [] { return OnHostThread([] { return GetTradedRate("BTC", "BRL", kPair.nBolsa); }); };
    world.Settle([&] { return rate().IsOK(); });
    EXPECT_EQ(rate().dRate, 300'000);
    // Lets notices still due for the first price pass, or one of them could set bTold again after
    // the reset.
    world.Settle();
    last.bTold = false;
    test::TTradedMarket::SetPrice(kPair, 310'000);
    world.Settle([&] { return last.bTold; });
    EXPECT_EQ(rate().dRate, 310'000);
    g_CurrencyConverter.load()->RemoveNotifiable(&last);
  });
}

// What is held in a foreign currency is worth something else when its rate changes, whoever asks for that
// first. There may be much of it: hosts are let in between.
TEST_F(CoinPositions, HearOfAChangedRate) {
  // Notes the lock's turn at each notice. Two different turns mean that the lock changed hands
  // between the notices; the sleep makes each one long enough for another thread to get in line.
  struct THolder final : ITradedAssetNotifiable {
    void AssetInfoChange(const TTradedAsset&) override {}
    void AssetCotationChange(const TTradedAsset&) override {
      lstTurns.push_back(g_RoutingLock.Turn());
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    std::vector<uint32_t> lstTurns;
  };
  Run([](test::TManagerWorld& world) {
    const TAssetIdentifier held[] = {{"ETH/BTC", '6', 0}, {"LTC/BTC", '6', 0}};
    THolder holder;
    for (const TAssetIdentifier& id : held) {
      test::TTradedMarket::Describe({.AssetID = id, .strCurrency = "BTC"});
      const TRoutingGuard guard(g_RoutingLock);
      g_TradedAssets.load()->AddSubscriber(id, &holder);
    }
    const auto rate = [] {
      const TRoutingGuard guard(g_RoutingLock);
      return GetTradedRate("BTC", "BRL", kPair.nBolsa).dRate;
    };
    world.Settle([&] { return rate() == 300'000; });
    // Changes the rate and waits until both holdings have been told. With isAskedFirst the new
    // rate is fetched before the notice is handled, which must not swallow the notice.
    const auto change = [&](double price, bool isAskedFirst) {
      holder.lstTurns.clear();
      test::TTradedMarket::SetPrice(kPair, price);
      if (isAskedFirst) rate();
      world.Settle([&] { return holder.lstTurns.size() >= std::size(held); });
    };
    change(310'000, false);
    change(320'000, true);

    std::atomic<bool> isOver = false;
    std::thread host([&] {
      while (!isOver) const TRoutingGuard guard(g_RoutingLock);
    });
    // Whether the host gets in between is up to the scheduler, hence up to 20 tries. Each price
    // differs from the last, 320,001, 320,002 and so on, so that each try is a real change.
    for (int i = 1; i <= 20 && holder.lstTurns.front() == holder.lstTurns.back(); ++i)
      change(320'000 + i, false);
    EXPECT_NE(holder.lstTurns.front(), holder.lstTurns.back());
    isOver = true;
    host.join();
    // Taken after the join: the host may need the lock once more before it sees isOver, and would
    // never end if it were held here.
    const TRoutingGuard guard(g_RoutingLock);
    for (const TAssetIdentifier& id : held) g_TradedAssets.load()->RemoveSubscriber(id, &holder);
  });
}

// 1 stands for a rate that nobody knows yet, too. Others come over a coin whose pairs get known later.
TEST_F(CoinPositions, HearOfAMissingRate) {
  struct THolder final : ITradedAssetNotifiable {
    void AssetInfoChange(const TTradedAsset&) override {}
    void AssetCotationChange(const TTradedAsset&) override { bTold = true; }
    bool bTold = false;
  };
  struct TPair {
    std::string strBase, strCurrency;
    double dPrice;
  };
  // With USDC the rate arrives as 1, the same number that stood for unknown, so the number alone
  // shows no change. FDUSD has no BRL pair here and goes over USDT: 2 × 5 = 10.
  for (const std::vector<TPair>& pairs :
       {std::vector<TPair>{{"USDC", "BRL", 1}}, {{"FDUSD", "USDT", 2}, {"USDT", "BRL", 5}}}) {
    const std::string& currency = pairs.front().strBase;
    SCOPED_TRACE(currency);
    Run([&](test::TManagerWorld& world) {
      const TAssetIdentifier held{"ETH/" + currency, 'Q', 0};
      test::TTradedMarket::Describe({.AssetID = held, .strCurrency = currency, .strBaseAsset = "ETH"});
      THolder holder;
      const TRoutingGuard guard(g_RoutingLock);
      ITradedAssets& assets = *g_TradedAssets;
      assets.AddSubscriber(held, &holder);
      ASSERT_FALSE(GetTradedRate(currency, "BRL", held.nBolsa).IsMarketRate());
      world.Settle();
      const uint32_t before = assets.ArrivedRates();
      holder.bTold = false;
      for (const auto& [base, other, price] : pairs) {
        const TAssetIdentifier pair{base + "/" + other, held.nBolsa, 0};
        test::TTradedMarket::Describe({.AssetID = pair, .strCurrency = other, .strBaseAsset = base});
        test::TTradedMarket::SetPrice(pair, price);
      }
      world.Settle([&] { return holder.bTold; });
      EXPECT_GT(assets.ArrivedRates(), before);
      assets.RemoveSubscriber(held, &holder);
    });
  }
}

TEST_F(CoinPositions, OtherPairsAreAskedForAfterEachList) {
  Run([](test::TManagerWorld& world) {
    const TAssetIdentifier other{"BTC/USDT", '6', 0};
    test::TTradedMarket::Describe({.AssetID = other, .strCurrency = "USDT", .strBaseAsset = "BTC"});
    // Asks for the position twice and returns how many requests Sent yields. The expected 1 and
    // then 0 rely on Sent giving only those since its last call and on the manager not repeating a
    // request until a new list comes.
    const auto timesAsked = [&] {
      const TRoutingGuard guard(g_RoutingLock);
      for (int i = 0; i < 2; ++i) world.Account()->GetPositionAsset(other, 0);
      return world.Feed.Sent<KrellPairPositionRequest>(WM_KRELL_POSITION_PAIR_SUBSCRIBE).size();
    };
    for (int login = 0; login < 2; ++login) {
      AccountOpenPositionRec position;
      position.nBrokerID = test::kBroker;
      position.strAccountID = "ACC1";
      // The list holds BTC/BRL alone, so BTC/USDT stays unknown to it and has to be asked for in
      // each round.
      position.AssetID = kPair;
      position.apIntraday = position.apConsolidated = {TKrellOrderSide::Buy, 10, 300'000};
      position.Age = test::NextPositionAge();
      KrellOrderHistoryListRec list;
      list.nBrokerID = test::kBroker;
      list.strAccountID = "ACC1";
      list.ResultType = TReportEndType::PositionEnd;
      list.lstOpen = {position};
      list.Age = test::NextPositionAge();
      world.Manager->SafeAddPositionFull(std::move(list));
      world.Settle();
      EXPECT_EQ(timesAsked(), 1u);
      EXPECT_EQ(timesAsked(), 0u);
    }
  });
}

}  // namespace
}  // namespace kestro
