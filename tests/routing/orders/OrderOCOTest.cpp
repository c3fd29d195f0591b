/*
 * Checks how an order splits its open quantity among the exits of its OCO strategy, and which
 * strategy stands after the server's answer. The fixture registers itself as the global source of
 * traded assets and answers each lookup with one asset, in whose lots the tests count. They create
 * the order from a report, set strategies or send further reports, and read the outcome through
 * Preview().
 */
#include <gtest/gtest.h>

#include <optional>

#include "OrderAccount.h"
#include "assets/AssetScene.h"
#include "routing/orders/RoteamentoOrderU.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

class OrderOCO : public testing::Test, private ITradedAssets {
 protected:
  // Cleared again in the destructor, since the pointer would otherwise outlive this fixture.
  OrderOCO() { g_TradedAssets = this; }
  ~OrderOCO() override { g_TradedAssets = nullptr; }

  TTradedAsset* Find(const TAssetIdentifier&) override { return &m_Asset; }
  TConversionRate GetConversionRate(std::string_view, std::string_view, uint8_t) override { return {}; }
  TConversionRate GetPastRate(std::string_view, std::string_view, const TAssetIdentifier&,
                              TDateTime) override {
    return {};
  }
  TConversionRate GetPastPrice(const TAssetIdentifier&, TDateTime) override { return {}; }
  uint32_t ArrivedRates() const override { return 0; }
  void AddSubscriber(const TAssetIdentifier&, ITradedAssetNotifiable*) override {}
  void RemoveSubscriber(const TAssetIdentifier&, ITradedAssetNotifiable*) override {}

  KrellOrderRec Report(int64_t traded) {
    KrellOrderRec report;
    report.strClOrdID = "A";
    report.nQtd = 10 * m_nLot;
    report.nCumQtd = traded * m_nLot;
    report.nLeavesQtd = report.nQtd - report.nCumQtd;
    // The time stays at its default, so the rising event id is what marks a report as newer.
    report.nEventID = ++m_nEvent;
    return report;
  }
  static StrategyDefinitionRec Strategy(std::initializer_list<double> ratios) {
    StrategyDefinitionRec strategy;
    strategy.bEnabledLoss = true;
    for (const double ratio : ratios) strategy.lstLossRules.push_back({.dQtdRatio = ratio});
    return strategy;
  }
  // In lots.
  std::vector<int64_t> Preview() const {
    std::vector<int64_t> lots;
    if (const PreviewOrders* const preview = m_Order->PreviewOrdersOCO()) {
      for (const int64_t quantity : preview->lstRuleQtdPreview) lots.push_back(quantity / m_nLot);
    }
    return lots;
  }

  test::TScene m_Scene;
  // Declaration order matters: the asset is built from the scene, and the lot size is read from
  // the asset.
  TTradedAsset m_Asset{*m_Scene.Make("PETR4", 'B')};
  const int64_t m_nLot = m_Asset.RotLote();
  int64_t m_nEvent = 0;
  test::TOrderAccount m_Account;
  std::optional<TRoteamentoOrder> m_Order;
};

TEST_F(OrderOCO, ShowsWhatItsExitsWillTake) {
  using Lots = std::vector<int64_t>;
  m_Order.emplace(m_Account, Report(0));
  m_Order->SetOCOStrategy(Strategy({0.5, 0.5}));
  EXPECT_EQ(Preview(), (Lots{5, 5}));
  m_Order->UpdateOrder(Report(4));
  EXPECT_EQ(Preview(), (Lots{3, 3}));
  m_Order->UpdateOrder(Report(7));
  // Three lots are left, 1.5 for each half: the first exit gets 1 and the last takes the other 2.
  EXPECT_EQ(Preview(), (Lots{1, 2}));
  m_Order->SetOCOStrategy(Strategy({0.45}));
  m_Order->UpdateOrder(Report(7));
  // 0.45 of 3 lots is 1.35, which becomes 2 whole lots.
  EXPECT_EQ(Preview(), (Lots{2}));
  m_Order->SetOCOStrategy(Strategy({0.6, 0.2, 0.2}));
  // Shares of 1.8, 0.6 and 0.6 lots give 1 each, so no exit goes without and the sum stays 3.
  EXPECT_EQ(Preview(), (Lots{1, 1, 1}));
  m_Order->UpdateOrder(Report(10));  // nothing is left to come
  EXPECT_EQ(Preview(), Lots{});
}

TEST_F(OrderOCO, KeepsItsStrategyWhenTheServerRefusesAnother) {
  m_Order.emplace(m_Account, Report(0));
  EXPECT_FALSE(m_Order->IsOCO());
  m_Order->SetOCOStrategy(Strategy({1}));
  m_Order->NewOCOStrategyResult({.nStrategyID = 8, .srStatus = StrategyRequestStatus::srExecuted});
  EXPECT_EQ(m_Order->OCOType(), TOCOType::ocoStart);
  m_Order->SetOCOStrategy(std::nullopt);
  EXPECT_FALSE(m_Order->IsOCO());
  // The refusal undoes the removal and brings back strategy 8, the last one executed.
  m_Order->NewOCOStrategyResult({.srStatus = StrategyRequestStatus::srRejected});
  EXPECT_EQ(m_Order->OCOType(), TOCOType::ocoStart);
  ASSERT_TRUE(m_Order->OCOStrategy());
  EXPECT_EQ(m_Order->OCOStrategy()->nStrategyID, 8);
  EXPECT_EQ(Preview(), std::vector<int64_t>{10});
}

}  // namespace
}  // namespace kestro
