// The brokerage of an account's positions, after its orders, positions or tables have changed.
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingSettings.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

// Brings the brokerage of an account up to date across its own position, its sub-accounts and the
// wallets that the wallet manager finds for it. RefreshAccountBrokerage can reload the tables
// first, then refreshes each position, stores the last closing and tells the listeners.
// RecalcOpenBrokerage recounts open positions only and measures how long its steps take.
// RefreshLastClosing finds the closing date that SaveToReg writes.
constexpr int64_t kSlow = 30'000'000;  // ns

template <class Call>
void ForEachWallet(const TRoteamentoAccount& account, Call&& call) {
  IWalletManager* const wallets = g_WalletManager;
  if (!wallets) return;
  for (TRoteamentoBasicPosition* const wallet :
       wallets->TryGetWallets(account.CorretoraID(), account.AccountID())) {
    call(*wallet);
  }
}

}  // namespace

void TRoteamentoAccount::RefreshAccountBrokerage() {
  // Cleaning and reloading go before the refreshes, so that these find the new tables.
  if (g_RoutingSettings.ForceBrokerageClean) CleanEmptyRegistryOnce();
  if (g_RoutingSettings.ReloadBrokerageFromReg) LoadFromReg();
  if (m_Position) m_Position->RefreshBrokerage();
  ForEachWallet(*this, [](TRoteamentoBasicPosition& wallet) { wallet.RefreshBrokerage(); });
  for (const auto& subAccount : m_dctSubAccounts.Values()) {
    if (subAccount->Position()) subAccount->Position()->RefreshBrokerage();
  }
  SaveToReg();
  IRoutingEvents* const events = g_RoutingEvents;
  if (!events) return;
  // The financial result is sent only if somebody subscribes to it; the position change below is
  // told in either case.
  if (events->HasFinancialSubscribers())
    events->UpdateFinancialResult(&m_Corretora, this, nullptr, TFinancialResultChangeType::frcBoth, true);
  events->PositionChange();
}

void TRoteamentoAccount::RecalcOpenBrokerage() {
  size_t count = 0;  // of what the last step has gone through
  const auto timed = [&](std::string_view step, auto&& call) {
    // The name is built by a callable that holds count by reference, so it shows the value at the
    // moment it is asked for.
    const auto name = [&] {
      return RecordText("TRoteamentoAccount.RecalcOpenBrokerage ", step, " Count=", count,
                        " AccountID=", m_strAccountID);
    };
    CallTimed(name, kSlow, PerformanceLogType::pltRoteamento, call);
  };
  const auto recalcSubAccounts = [&] {
    count = m_dctSubAccounts.Count();
    for (const auto& subAccount : m_dctSubAccounts.Values()) {
      // Only where positions have come since the last time
      if (!subAccount->Position() || subAccount->ClockLastBrokerageRecalc() >= subAccount->ClockLastUpdate())
        continue;
      subAccount->Position()->RecalcOpenBrokerage({TBrokerageTypes::brktAny});
      // Stamped after the work: updated at 100 and recounted at 120, a sub-account is skipped
      // until an update later than 120.
      subAccount->SetClockLastBrokerageRecalc(HighResNowNs());
    }
  };
  const auto recalcWallets = [&] {
    size_t wallets = 0;
    ForEachWallet(*this, [&](TRoteamentoBasicPosition& wallet) {
      wallet.RecountOrders();
      count = ++wallets;
    });
  };
  // Only kinds whose table has entries are named here, while sub-accounts are recounted with
  // brktAny.
  TBrokerageTypesSet types;
  if (m_Brokerage.m_lstBrokerageBovespa.Count() > 0) types.insert(TBrokerageTypes::brktBovespa);
  if (m_Brokerage.m_lstBrokerageBMF.Count() > 0) types.insert(TBrokerageTypes::brktBMF);
  if (m_Brokerage.m_lstBrokerageRerize.Count() > 0) types.insert(TBrokerageTypes::brktRerize);
  if (m_Brokerage.m_dctBrokerageTallowmere.Count() > 0) types.insert(TBrokerageTypes::brktTallowmere);
  // The other two steps run inside this one, so its time includes theirs.
  timed("Full", [&] {
    if (m_Position) m_Position->RecalcOpenBrokerage(types);
    timed("SubsAccs", recalcSubAccounts);
    timed("Wallets", recalcWallets);
  });
}

// Moves on to the last trade of an asset that has turned against an earlier one of this month.
void TRoteamentoAccount::RefreshLastClosing() {
  if (!m_Position) return;
  const int month = MonthOfDate(GetSynchronizedNow());
  m_Position->ForEachAsset([&](const TRoteamentoBasicAsset& asset) {
    std::vector<const PositionTradeRec*> trades;
    // History goes in before today's trades, so that the last element is the newest one.
    for (const PositionTradeRec& trade : asset.TradesHistory()) trades.push_back(&trade);
    for (const PositionTradeRec& trade : asset.TodayTrades().All()) trades.push_back(&trade);
    // An asset whose last trade is not later than the known closing cannot move the date, so the
    // date only grows from asset to asset.
    if (trades.empty() || CompareDateTimeMs(trades.back()->dtDate, m_dtLastClosing) <= 0) return;
    for (size_t i = trades.size() - 1; i-- > 1;) {
      if (MonthOfDate(trades[i]->dtDate) != month) return;
      // Trades on the same side close nothing. With buy, buy, sell in this month, the sell meets a
      // buy and its date becomes the last closing.
      if (trades[i]->Side == trades.back()->Side) continue;
      m_dtLastClosing = trades.back()->dtDate;
      return;
    }
  });
}

}  // namespace kestro
