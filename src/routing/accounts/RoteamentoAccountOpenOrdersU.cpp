// What an account still has open in an asset, and how cancelling before closing ends.

#include <algorithm>

#include "logging/LogU.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/OpenOrders.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "wallets/IWalletManager.h"

namespace kestro {

// Answers what is still open in an asset and keeps the state of cancelling orders before a
// position is closed. Each question about open orders runs over the list that ListOf picks for the
// asset; quantities and counts go through shared helpers, while the yes/no questions stop at the
// first match. The orders waiting to be cancelled, the password and the order source belong
// together, and ClearCancelThenZero drops all three at once. Giving up or forgetting a closing
// reaches the account's position, its sub-accounts and its wallets, since each of them can hold
// one.
int64_t TRoteamentoAccount::GetQtdOpensOrders(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                              int64_t WalletID) const {
  return SumOpenOrders(ListOf(AssetID), AssetID, {.nWalletID = WalletID, .Side = Side});
}

int64_t TRoteamentoAccount::GetTotalOpensOrders(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                                int64_t WalletID) const {
  return CountOpenOrders(ListOf(AssetID), AssetID, {.nWalletID = WalletID, .Side = Side});
}

bool TRoteamentoAccount::HasOpensOrders(const TAssetIdentifier& AssetID, bool bOnlyOCO, TKrellOrderSide Side,
                                        int64_t WalletID) const {
  const TOrderFilter isWanted{
      .nWalletID = WalletID, .Side = Side, .bOCOOnly = bOnlyOCO, .Asset = TSameRoutingAsset(AssetID)};
  return std::ranges::any_of(ListOf(AssetID).OpenOrders(), [&](const TRoteamentoOrder& order) {
    // Scheduled orders do not count here, whatever IsOpenStatus says of them.
    return IsOpenStatus(order.Status()) && order.Status() != TKrellOrderStatus::ScheduledOrder &&
           isWanted(order);
  });
}

// On a Rerize exchange the summed open quantity decides, for both sides and whatever the wallet.
// Elsewhere one open order with something left is enough: an open order whose LeavesQtd is 0 does
// not count, though HasOpensOrders would take it.
bool TRoteamentoAccount::GetHasOpensOrders(const TAssetIdentifier& AssetID) const {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (exchanges && exchanges->IsRerize(AssetID.nBolsa))
    return GetQtdOpensOrders(AssetID, TKrellOrderSide::Unknown, 0) != 0;
  const TSameRoutingAsset isSame(AssetID);
  return std::ranges::any_of(ListOf(AssetID).OpenOrders(), [&](const TRoteamentoOrder& order) {
    return IsOpenStatus(order.Status()) && order.LeavesQtd() != 0 && isSame(order.AssetID());
  });
}

// ---- Cancelling before closing

bool TRoteamentoAccount::HasPendingCancelOrders(const TAssetIdentifier& AssetID, int64_t nWalletID) const {
  // Wallet 0 stands for any wallet. The asset must be equal as it stands; the looser
  // TSameRoutingAsset is not used here.
  return std::ranges::any_of(m_lstWaitingToCancelOrders, [&](const TOrderIDs& waiting) {
    return waiting.AssetID == AssetID && (nWalletID == 0 || waiting.nWalletID == nWalletID);
  });
}

bool TRoteamentoAccount::AreOrdersAwaited() const {
  const bool areOnTheirWay = m_bWaitingHistory || m_Days.AreOpenOrdersAwaited();
  // Once the patience is used up this no longer returns, and the stored trades below decide alone.
  if (areOnTheirWay && TRoteamentoBasicPosition::IsWithinPatience(m_Days.ClockAwaited())) return true;
  // The server may never tell its time, but after a while positions have what the run before has traded.
  return !m_lstLastTraded.empty() && TRoteamentoBasicPosition::IsWithinPatience(m_Days.ClockBegun());
}

void TRoteamentoAccount::ClearCancelThenZero() {
  m_lstWaitingToCancelOrders.clear();
  // While the password is empty VerifyWaitingToCancel sends no cancellation, so clearing it also
  // stops late ones.
  m_strPasswordToCancel = {};
  m_ostOrderSourceToCancel = {};
}

// One of the orders stays: so does the position. What else waits to be cancelled is all the same.
void TRoteamentoAccount::AbortCancelThenZero(const TRoteamentoOrder& Order) {
  // A closed order cannot keep the position open, so closing goes on.
  if (Order.IsClosed()) return;
  bool isAborted = false;
  // Runs through all the positions without stopping at the first hit, as each may wait to close by
  // itself. The log line is written once, however many gave up.
  for (TRoteamentoBasicAsset* const asset : PositionsOf(Order)) {
    if (asset && asset->ClearCancelThenZero()) isAborted = true;
  }
  if (!isAborted) return;
  LogRoteamento("TRoteamentoAccount.AbortCancelThenZero : AbortingCancelThenZero : ClOrdId=" +
                Order.ClOrdID());
}

void TRoteamentoAccount::ClearZeroOrders(bool bPasswordError) {
  if (m_Position) m_Position->ClearZeroOrders(bPasswordError);
  for (const auto& subAccount : m_dctSubAccounts.Values())
    subAccount->Position()->ClearZeroOrders(bPasswordError);
  if (IWalletManager* const wallets = g_WalletManager) {
    for (TRoteamentoBasicPosition* const wallet : wallets->TryGetWallets(m_nCorretoraID, m_strAccountID))
      wallet->ClearZeroOrders(bPasswordError);
  }
}

void TRoteamentoAccount::ForgetLostOrders() {
  if (m_Position) m_Position->ForgetLostZeroOrders();
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->ForgetLostZeroOrders();
  if (IWalletManager* const wallets = g_WalletManager) {
    // A wallet's closing orders are checked against today's orders of this account, asset by
    // asset.
    for (const TRoteamentoBasicPosition* const wallet :
         wallets->TryGetWallets(m_nCorretoraID, m_strAccountID))
      wallet->ForEachAsset([this](TRoteamentoBasicAsset& asset) { asset.KeepZeroOrder(m_lstOrdersToday); });
  }
  // An order that GetOrder no longer finds will get no report that takes it off. Left here, it
  // would keep the list from becoming empty and the password from being cleared.
  std::erase_if(m_lstWaitingToCancelOrders, [this](const TOrderIDs& waiting) {
    return !GetOrder(waiting.strClOrdID, waiting.nKestroID);
  });
  if (m_lstWaitingToCancelOrders.empty()) ClearCancelThenZero();
}

// ---- Special-order strategies

OrderStrategyRecord* TRoteamentoAccount::GetStrategy(std::string_view strSubAccountID,
                                                     std::string_view strClOrdID, int64_t nStrategyID,
                                                     TMessageID nMessageID) {
  // Any one of the three IDs is enough, but an ID that is not given must not match: -1, an empty
  // ClOrdID and TMessageID::None are passed over. With none of them given the result is null, even
  // if a stored strategy has an empty ClOrdID as well.
  const auto found = std::ranges::find_if(m_lstOCOStrategies, [&](const OrderStrategyRecord& strategy) {
    const SpecialOrderRec& start = strategy.StartOrder;
    return strategy.strAccountID == m_strAccountID && strategy.strSubAccountID == strSubAccountID &&
           ((nStrategyID != -1 && nStrategyID == strategy.nStrategyID) ||
            (!strClOrdID.empty() && strClOrdID == start.strClOrdID) ||
            (nMessageID != TMessageID::None && nMessageID == start.nMessageID));
  });
  // Points into m_lstOCOStrategies, so the account keeps ownership and changes made through it
  // stay in the list.
  return found != m_lstOCOStrategies.end() ? &*found : nullptr;
}

}  // namespace kestro
