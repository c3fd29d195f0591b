/*
 * Checks when an asset counts as inactive, and that a series keeps its own copy of the last item
 * it was given. Neither test needs a server or any global state.
 */
#include <gtest/gtest.h>

#include "api/DLLAssetRegisterU.h"

namespace kestro {
namespace {

using enum TSubscriptionState;

const TAssetIdentifier kAsset{"PETR4", 'B', 0};
const TDataSerieIdentifier kTrades = TDataSerieIdentifier::CreateTrade(kAsset);

TEST(DLLAssetRegister, IsInactiveOnceNothingIsSubscribed) {
  TDLLAssetRegister asset{kAsset};
  EXPECT_TRUE(asset.IsInactive());
  // One state at a time is set and put back, so each of the five must be enough by itself to keep
  // the asset active.
  for (auto state :
       {&TDLLAssetRegister::m_ssCotation, &TDLLAssetRegister::m_ssAdjust, &TDLLAssetRegister::m_ssTinyBook,
        &TDLLAssetRegister::m_ssPriceBook, &TDLLAssetRegister::m_ssOfferBook}) {
    asset.*state = ssSubscribed;
    EXPECT_FALSE(asset.IsInactive());
    asset.*state = ssInactive;
  }
  EXPECT_EQ(asset.GetSerieState(kTrades), ssInactive) << "no such series";
  // An entry in the series list keeps the asset active even when its state is ssUnsubscribed.
  asset.m_DataSeries.Add(kTrades, {kTrades}).m_State = ssUnsubscribed;
  EXPECT_EQ(asset.GetSerieState(kTrades), ssUnsubscribed);
  EXPECT_FALSE(asset.IsInactive());
}

TEST(DLLAssetRegister, KeepsACopyOfTheLastItem) {
  TDLLSerieRegister serie{kTrades};
  EXPECT_FALSE(serie.m_LastQuote);
  IntraSignal trade{.nTradeNumber = 1};
  serie.SetLastQuote(&trade);
  // Changing the original afterwards tells a copy from a kept pointer: the register must still say
  // 1.
  trade.nTradeNumber = 2;
  EXPECT_EQ(uint32_t{serie.m_LastQuote.As<IntraSignal>().nTradeNumber}, 1u);
  serie.SetLastQuote(nullptr);
  EXPECT_FALSE(serie.m_LastQuote);
}

}  // namespace
}  // namespace kestro
