/*
 * Measures three costs of one asset: passing a changed quote on to a subscriber, building an asset
 * with its description, and pricing a market order with and without logs. TMarket holds the
 * reference data and builds the assets from it. The benchmarks declare it first, so that it
 * outlives them.
 */
#include <benchmark/benchmark.h>

#include "BenchHome.h"
#include "assets/AfterDateManagerU.h"
#include "assets/AssetU.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogStartU.h"

namespace kestro {
namespace {

struct TMarket {
  std::unique_ptr<TAsset> Make(const std::string& ticker) const {
    return std::make_unique<TAsset>(TAssetIdentifier{ticker, 'B', 0}, Exchanges, Sessions);
  }

  TExchangeManager Exchanges;
  // Built from Exchanges, so it has to stay declared after it: members are initialised in the
  // order of their declaration.
  TAfterDateManager Sessions{Exchanges, nullptr};
};

struct TSubscriber final : IAssetCotationNotifiable {
  void AssetTinyBookChange(IAssetSender&) override { ++nCalls; }
  void AssetCotationChange(IAssetSender&) override { ++nCalls; }
  void AssetTheoreticalChange(IAssetSender&) override { ++nCalls; }
  int64_t nCalls = 0;
};

// A day's values change and reach one subscriber.
void QuoteUpdate(benchmark::State& state) {
  const TMarket market;
  const auto asset = market.Make("PETR4");
  TSubscriber subscriber;
  asset->GetQuote().AddCotationSubscriber(&subscriber);
  FullQuoteAssetSignal quote;
  quote.dtDate = GetSynchronizedNow();
  quote.qidLastSession = TQuoteIdentifier::FromDate(quote.dtDate);
  for (auto _ : state) {
    // Each quote differs from the one before, so that there is a change to tell.
    quote.curClose += 1;
    asset->GetQuote().Add(quote);
  }
  // Counts notifications, not quotes: a quote that leads to two calls counts as two items.
  state.SetItemsProcessed(subscriber.nCalls);
}
BENCHMARK(QuoteUpdate);

// At the start, for each asset of the host and of its accounts.
void NewAsset(benchmark::State& state) {
  const TMarket market;
  TNewTickerInfo info;
  info.AssetID = {"PETR4", 'B', 0};
  info.sContractMultiplier = 1;
  for (auto _ : state) market.Make("PETR4")->AddDescription(info);
}
BENCHMARK(NewAsset);

// A market order waits for it. The log tells what it comes from.
void MarketOrderPrice(benchmark::State& state) {
  UseTemporaryHome();
  // With 0 the logs stay closed, so the difference between the two runs is the price of logging.
  if (state.range(0) != 0) InitializeLogs();
  const TMarket market;
  const auto asset = market.Make("PETR4");
  FullQuoteAssetSignal quote;
  quote.curClose = 38.51;
  asset->GetQuote().Add(quote);
  for (auto _ : state) benchmark::DoNotOptimize(asset->PriceForMarketOrder(TKrellOrderSide::Buy));
  FinalizeLogs();
}
BENCHMARK(MarketOrderPrice)->ArgName("log")->Arg(0)->Arg(1)->Iterations(20'000);

}  // namespace
}  // namespace kestro
