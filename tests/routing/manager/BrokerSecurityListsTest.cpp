/*
 * Checks when the manager fetches an exchange's security list and how the answer decides which
 * assets get an info request. Logging in to the right broker triggers the list request, Answer
 * posts a made-up reply to the list window, and the requests recorded by the world's feed are then
 * counted by their exact text.
 */
#include <algorithm>

#include "core/WindowMessages.h"
#include "records/MarketRequestRecords.h"
#include "routing/manager/ManagerWorld.h"

namespace kestro {
namespace {

constexpr uint8_t kExchange = 39;  // of the broker 88

void Answer(std::vector<std::string> tickers) {
  auto result = std::make_unique<TResultSecurityList>();
  result->Security = {
      .nBolsa = kExchange, .slType = TSecurityListType::slslSynthetic, .ntType = TBrevantiType::ntUnknown};
  // AssetList holds no value at first and must be created before the first push_back.
  result->AssetList.emplace();
  for (std::string& ticker : tickers)
    result->AssetList->push_back({.AssetID = {std::move(ticker), kExchange, 0}});
  SafePostMessage(g_hSecurityListWnd, WM_ASSET_SECURITY_LIST, std::move(result));
}

// What an exchange makes up itself has no quotes: only its description is asked for.
TEST(BrokerSecurityLists, ComeWithABrokerForCryptoCurrencies) {
  test::RunOnThread([] {
    test::TManagerWorld world;
    std::vector<std::string>& asked = world.Feed.m_MarketRequests;
    const auto count = [&](const std::string& request) { return std::ranges::count(asked, request); };
    world.LogIn();
    EXPECT_EQ(count("RequestSecurityList "), 0);
    for (int login = 0; login < 2; ++login) world.LogIn(TBrokerID{88});
    EXPECT_EQ(count("RequestSecurityList "), 1);

    IDataLoader& loader = *g_DataLoader;  // which knows these from an earlier run
    // The answer names MIX1 but not OLD, so OLD must lose its standing as synthetic; exchange Q
    // gets no answer, so its stored OTHER keeps it.
    loader.SetSyntheticAssets(kExchange, {{.AssetID = {"OLD", kExchange, 0}}});
    loader.SetSyntheticAssets('Q', {{.AssetID = {"OTHER", 'Q', 0}}});
    Answer({"MIX1"});
    world.Settle();
    for (const char* const ticker : {"MIX1", "BTC", "OLD"})
      test::TTradedMarket::Asset({ticker, kExchange, 0});
    test::TTradedMarket::Asset({"OTHER", 'Q', 0});
    EXPECT_EQ(count("RequestInfoTicker MIX1"), 1);
    EXPECT_EQ(count("RequestInfoTicker OTHER"), 1);
    EXPECT_EQ(count("RequestInfoTicker BTC") + count("RequestInfoTicker OLD"), 0);
  });
}

}  // namespace
}  // namespace kestro
