/*
 * Checks that traded assets can be used from threads other than the one that loads them. TLoader
 * takes the place of the global data loader, and its asset changes reach TSubscriber through
 * g_TradedAssets. Lookups and subscriptions happen under g_RoutingLock. The loader and scene are
 * declared before the traded assets are created, and the assets are destroyed explicitly while
 * both still exist.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <thread>

#include "assets/AssetScene.h"
#include "dataload/CurrencyConverterU.h"
#include "routing/orders/RoutingLock.h"
#include "routing/rules/TradedAssets.h"
#include "support/IdleDataLoader.h"
#include "support/Support.h"

namespace kestro {
namespace {

const TAssetIdentifier kStock{"PETR4", 'B', 0};

// Registers itself as the global loader for as long as it lives, so one instance at a time.
class TLoader final : public test::TIdleDataLoader {
 public:
  explicit TLoader(const test::TScene& scene) : m_Scene(scene) { g_DataLoader = this; }
  ~TLoader() { g_DataLoader = nullptr; }

  TAsset* GetAsset(const TAssetIdentifier& id, std::string_view, TGetAssetOptions options) override {
    ++nAsked;
    // The index operator leaves an empty entry for an unknown identifier, so a question without
    // bCreateAsset gets null and a later one may still create the asset.
    auto& asset = m_Assets[id.ToString()];
    if (!asset && options.bCreateAsset) asset = m_Scene.Make(id.strTicker, id.nBolsa);
    return asset.get();
  }
  void SetPrice(double price) {
    FullQuoteAssetSignal quote;
    quote.dtDate = GetSynchronizedNow();
    quote.qidLastSession = TQuoteIdentifier::FromDate(CurrentDate());
    quote.curClose = price;
    GetAsset(kStock, {}, {})->GetQuote().Add(quote);
  }

  int nAsked = 0;

 private:
  const test::TScene& m_Scene;
  std::map<std::string, std::unique_ptr<TAsset>> m_Assets;
};

// Checks in its price callback that the caller holds the lock, and can remove itself from within
// that callback, so the list must bear a removal while it is being notified.
struct TSubscriber final : ITradedAssetNotifiable {
  void AssetInfoChange(const TTradedAsset& asset) override { nLote = asset.Lote(); }
  void AssetCotationChange(const TTradedAsset& asset) override {
    EXPECT_TRUE(g_RoutingLock.IsHeldHere());
    dPrice = asset.Quote().GetClose();
    if (bLeaves) g_TradedAssets.load()->RemoveSubscriber(kStock, this);
  }
  int64_t nLote = 0;
  double dPrice = 0;
  bool bLeaves = false;
};

// A host's thread looks at an asset while the connector thread changes it.
TEST(TradedAssets, AreThereForEveryThread) {
  test::RunOnThread([] {
    const test::TScene scene;
    TLoader loader(scene);
    CreateTradedAssets();
    std::atomic<bool> wasUnknown = false, isKnown = false, isDone = false;
    std::thread host([&] {
      while (!isDone) {
        // Taken anew in each round, so that the other thread can get the lock in between.
        TRoutingGuard guard(g_RoutingLock);
        const TTradedAsset* const asset = FindTradedAsset(kStock);
        (asset ? isKnown : wasUnknown) = true;
        if (asset && asset->Quote().GetClose() == 31) isDone = true;
      }
    });
    // The test thread has not asked for the stock itself, so it can appear only because the host's
    // lookup set off its loading. That first lookup does not wait but returns null, which
    // wasUnknown proves.
    EXPECT_TRUE(test::WaitFor([&] { return isKnown.load(); }));
    EXPECT_TRUE(wasUnknown);

    TSubscriber stays, leaves;
    leaves.bLeaves = true;
    {
      TRoutingGuard guard(g_RoutingLock);
      // The one that leaves comes first, so its removal happens before the other has been
      // notified.
      for (TSubscriber* const subscriber : {&leaves, &stays})
        g_TradedAssets.load()->AddSubscriber(kStock, subscriber);
    }
    // The price of 31 must come last, because it ends the host's loop. The subscriber that left at
    // 30 never sees it.
    loader.SetPrice(30);
    TNewTickerInfo info = loader.GetAsset(kStock, {}, {})->Info();
    info.nLote = 7;
    loader.GetAsset(kStock, {}, {})->AddDescription(info);
    loader.SetPrice(31);
    host.join();
    EXPECT_EQ(stays.dPrice, 31);
    EXPECT_EQ(stays.nLote, 7);
    EXPECT_EQ(leaves.dPrice, 30);
    // The lookup needs the lock, and the guard then holds it until the lambda ends, through the
    // destruction below.
    TRoutingGuard guard(g_RoutingLock);
    EXPECT_EQ(FindTradedAsset(kStock)->PriceForMarketOrder(TKrellOrderSide::Buy),
              loader.GetAsset(kStock, {}, {})->PriceForMarketOrder(TKrellOrderSide::Buy));
    g_TradedAssets.load()->RemoveSubscriber(kStock, &stays);
    DestroyTradedAssets();
  });
}

// Positions bring thousands of questions at a time. Each round asks all that are open.
TEST(TradedAssets, AskForThePastInOneRoundAtATime) {
  test::RunOnThread([] {
    const test::TScene scene;
    TLoader loader(scene);
    CreateCurrencyConverter();
    CreateTradedAssets();
    constexpr int kQuestions = 500;
    // The questions come from another thread while this one is blocked in join, so all 500 are
    // open before this thread can serve the first. They lie one minute apart, 1/1440 of a day.
    std::thread([] {
      const TRoutingGuard guard(g_RoutingLock);
      for (int minute = 0; minute < kQuestions; ++minute)
        g_TradedAssets.load()->GetPastPrice(kStock, 45'000 + minute / 1'440.0);
    }).join();
    bool isServed = false;  // what the questions have posted
    // Posted after the questions, so that it marks when the tasks they put in the queue have had
    // their turn.
    platform::PostTask(platform::LoopThread(), [&] { isServed = true; });
    EXPECT_TRUE(test::WaitFor([&] { return isServed && loader.nAsked >= kQuestions; }));
    // A round for each question would ask about 500 * 500 = 250,000 times. The bound of 5,000
    // leaves room for a few rounds but not for that.
    EXPECT_LT(loader.nAsked, 10 * kQuestions);
    DestroyTradedAssets();
    DestroyCurrencyConverter();
  });
}

}  // namespace
}  // namespace kestro
