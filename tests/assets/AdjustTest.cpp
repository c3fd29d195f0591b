#include <gtest/gtest.h>

#include "assets/AdjustManagerU.h"
#include "support/IdleCalculation.h"

namespace kestro::test {
namespace {

// Counts before it throws, so the count shows that it was called even when it failed.
struct TListWatcher final : IAdjustListNotifiable {
  void AdjustListChange(IAssetSender&) override {
    ++nCount;
    if (bThrows) throw std::runtime_error("no");
  }
  int nCount = 0;
  bool bThrows = false;
};

// Notes what the calculation thread is asked and told.
class TCalculation final : public TIdleDataManager {
 public:
  // Registers itself globally and leaves null behind. Declare it before the manager, so that it is
  // still there when the manager is destroyed.
  TCalculation() { g_DataManager = this; }
  ~TCalculation() { g_DataManager = nullptr; }
  void RequestAdjusts(const TAssetIdentifier&) override { ++nRequests; }
  void ChangeAdjustState(bool bAdjusts, bool bSplits) override { arStates.push_back({bAdjusts, bSplits}); }

  int nRequests = 0;
  std::vector<std::pair<bool, bool>> arStates;
};

TEST(Adjust, AsksTheCalculationOnce) {
  TCalculation calculation;
  TAdjustManager manager;
  TAdjustAsset& asset = *manager.GetAdjustAsset({"PETR4", 'B', 0});
  // Creating the asset asks for nothing. The first conversion does, and the two calls after it
  // must not ask again although no answer has come. Until then values come back unchanged.
  EXPECT_EQ(calculation.nRequests, 0);
  EXPECT_EQ(asset.AjustaQuantidade(0, 50), 0);
  EXPECT_EQ(asset.AjustaPreco(10, 50), 10);
  EXPECT_EQ(asset.AdjustCount(), 0);
  EXPECT_EQ(calculation.nRequests, 1);

  manager.SetAdjustData(true);
  // Setting a switch to what it already is tells the calculation nothing, so three calls leave two
  // states. Both switches are passed each time.
  manager.SetAdjustData(true);
  manager.SetAdjustDataForSplits(true);
  EXPECT_EQ(calculation.arStates, (std::vector<std::pair<bool, bool>>{{true, false}, {true, true}}));
}

TEST(Adjust, ConvertsValuesOfTheirDate) {
  TAdjustManager manager;
  TAdjustAsset& asset = *manager.GetAdjustAsset({"PETR4", 'B', 0});
  TListWatcher thrower, watcher;
  // The one that throws is subscribed first: if its exception ended the round, the watcher behind
  // it would count 0.
  thrower.bThrows = true;
  asset.AddAdjustListSubscriber(&thrower);
  asset.AddAdjustListSubscriber(&watcher);

  std::vector<TAdjustmentRec> events(3);
  events[0].dtAjuste = 100;
  events[1].dtAjuste = events[2].dtAjuste = 200;
  // Each row holds the factors for price, for dividends and for quantity. They are already
  // accumulated: a value takes only the row of the first event after its date. Day 50 takes row 0,
  // so 10 becomes 10 * 0.5 = 5, with dividends 5 * 0.8 = 4, and 3 shares become 6.
  const std::vector<TAdjustMultiplier> multipliers{{0.5, 0.8, 2}, {0.25, 0.9, 4}, {1, 0.9, 1}};
  asset.AddAdjustList(events, multipliers);
  EXPECT_EQ(thrower.nCount, 1);
  EXPECT_EQ(watcher.nCount, 1);

  EXPECT_EQ(asset.AjustaPreco(10, 50), 10);  // not shown
  // Prices are rounded even where nothing is adjusted.
  EXPECT_EQ(asset.AjustaPreco(1e-9, 50), 0);
  manager.SetAdjustDataForSplits(true);
  // An event on the very day no longer counts, hence day 100 already uses row 1 (10 * 0.25 = 2.5)
  // and day 200 uses none. Of the two events on day 200 the first one decides.
  const struct {
    TDateTime dtDate;
    double dPrice, dPriceWithDividends;
    int64_t nQtd;
  } cases[] = {
      {50, 5, 4, 6}, {100, 2.5, 2.25, 12}, {199.9, 2.5, 2.25, 12}, {200, 10, 10, 3}, {300, 10, 10, 3}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.dtDate);
    EXPECT_DOUBLE_EQ(asset.AjustaPreco(10, row.dtDate), row.dPrice);
    EXPECT_DOUBLE_EQ(asset.DesajustaPreco(row.dPrice, row.dtDate), 10);
    EXPECT_EQ(asset.AjustaQuantidade(3, row.dtDate), row.nQtd);
    EXPECT_EQ(asset.DesajustaQuantidade(row.nQtd, row.dtDate), 3);
    // Price and quantity move against each other, so the volume stays 30: 5 * 6 as well as 2.5 *
    // 12.
    EXPECT_DOUBLE_EQ(asset.AjustaVolume(30, row.dtDate), row.dPrice * static_cast<double>(row.nQtd));
    manager.SetAdjustData(true);
    EXPECT_DOUBLE_EQ(asset.AjustaPreco(10, row.dtDate), row.dPriceWithDividends);
    manager.SetAdjustData(false);
  }
  EXPECT_EQ(asset.DesajustaQuantidade(5, 50), 2);  // halves to even

  asset.AddAdjustList(events, {});  // the multipliers are missing
  // A list without its multipliers replaces the earlier one, so day 50 is no longer adjusted, and
  // the subscribers are not told of it.
  EXPECT_EQ(asset.AjustaPreco(10, 50), 10);
  EXPECT_EQ(thrower.nCount, 1);
}

TEST(Adjust, FindsAnAssetThatWasKnownWithoutItsExchange) {
  TAdjustManager manager;
  EXPECT_EQ(manager.GetAdjustAsset(TAssetIdentifier::Empty()), nullptr);
  // A blank stands for an exchange that is not known yet.
  TAdjustAsset* const asset = manager.GetAdjustAsset({"PETR4", ' ', 0});
  EXPECT_EQ(manager.FindAsset({"VALE3", 'B', 0}, false), nullptr);
  // The search with the exchange finds the blank entry, and the same object takes on the full
  // identifier. Pointers handed out before stay good, but the blank name leads nowhere afterwards.
  EXPECT_EQ(manager.FindAsset({"PETR4", 'B', 0}, false), asset);
  EXPECT_EQ(asset->GetAssetID(), (TAssetIdentifier{"PETR4", 'B', 0}));
  EXPECT_EQ(manager.FindAsset({"PETR4", ' ', 0}, false), nullptr);
}

}  // namespace
}  // namespace kestro::test
