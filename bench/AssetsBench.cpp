#include <benchmark/benchmark.h>

#include "assets/AfterDateManagerU.h"
#include "assets/AssetU.h"
#include "core/RuntimeInformationU.h"

namespace kestro {
namespace {

struct TMarket {
  std::unique_ptr<TAsset> Make(const std::string& ticker) const {
    return std::make_unique<TAsset>(TAssetIdentifier{ticker, 'B', 0}, Exchanges, Sessions);
  }

  TExchangeManager Exchanges;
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
    quote.curClose += 1;
    asset->GetQuote().Add(quote);
  }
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

}  // namespace
}  // namespace kestro
