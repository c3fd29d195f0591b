// The trades of a position in one asset, as the executions of its orders give them.
#include <algorithm>
#include <iterator>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/positions/RoteamentoBasicAssetU.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {
namespace {

// Turns the executions of an order into today's trades of one asset and keeps brokerage and
// statistics in step with them. UpdateOrder is the way in: it begins a new day if the order is of
// one, lets UpdateTradesToday match the executions with the trades already kept, and then books
// the change of brokerage. RecalcStatistics puts the lot carried over in front again and logs what
// differs from the statistics that LoggedStatistics took before the change. Orders and executions
// are dated against m_dtRefToday.
PositionTradeRec MakeTrade(const TRoteamentoOrder& Order, size_t index) {
  const BrokerOrderTradeRec& execution = Order.ExecutionList()[index];
  return {.strClOrdID = Order.ClOrdID(),
          .strAccID = Order.Conta(),
          .AssetID = Order.AssetID(),
          .dtDate = execution.dtDate,
          .Side = Order.Side(),
          .nQtd = execution.nQtd,
          .dPrice = execution.dPrice,
          .nPos = static_cast<int32_t>(index),
          .nWalletID = Order.WalletID(),
          .bIsTransfer = Order.TipoOrdem() == TKrellOrderType::WalletTransfer};
}

// The place in the execution list counts along with date, quantity and price, so two equal fills
// of 100 remain two trades.
bool IsTradeOf(const PositionTradeRec& trade, const BrokerOrderTradeRec& execution, size_t index) {
  return trade.nPos == static_cast<int32_t>(index) && trade.dtDate == execution.dtDate &&
         trade.nQtd == execution.nQtd && trade.dPrice == execution.dPrice;
}

}  // namespace

void TRoteamentoBasicAsset::UpdateOrder(const TRoteamentoOrder& Order, Currency curOldBrokerage,
                                        bool bUpdateFull) {
  if (!Order.ExecutionList().empty()) {
    if (CompareTruncatedDays(Order.Date(), m_dtRefToday) > 0) {  // the first order of a new day
      m_OpenOperations.Clear();
      // The trades of this order are taken out before the others move to the history, because
      // UpdateTradesToday goes through its whole execution list again below. Otherwise they could
      // stand in both places.
      DeleteOrder(Order, false);
      const auto before = LoggedStatistics();
      m_TradesToday.MoveTo(m_lstTradesHistory);
      RecalcStatistics(before);
    }
    UpdateTradesToday(Order);
  }
  // When less is traded than before, the orders of this asset are counted anew. The other branch
  // books just the difference onto the existing sums.
  if (ComputesBrokerage() && Order.TradedQtd() < Order.PrevTradedQtd()) {
    m_Position.RecountOrders([this](const TRoteamentoBasicAsset& asset) { return &asset == this; });
  } else if (ComputesBrokerage() && (Order.TradedQtd() != Order.PrevTradedQtd() || bUpdateFull)) {
    const Currency brokerage = Order.Brokerage();
    m_OpenOperations.Update(Order, Order.TradedQtd(), Order.PrevTradedQtd(), brokerage);
    m_curOpenBrokerage = m_OpenOperations.Brokerage();
    // An order whose raw brokerage goes from 200 to 350 adds 150 to the sum of today, as the first
    // 200 are in it already.
    const int64_t change = brokerage.raw - curOldBrokerage.raw;
    m_curTodayBrokerage.raw += change;
    if (Order.IsServerBrokerage()) m_curTodayOrdersServer.raw += change;
    if (change != 0 && g_bLogRotOptional && !IsOfWallet()) LogBrokerageChange(Order, curOldBrokerage);
  }
  UpdateZeroOrder(Order);
  UpdateCancelOrders(Order);
}

void TRoteamentoBasicAsset::LogBrokerageChange(const TRoteamentoOrder& Order,
                                               Currency curOldBrokerage) const {
  LogRotOptional(RecordText("TRoteamentoAccountAsset.UpdateOrder : ", Order.ToString(),
                            " OrdersOnOpenOperations=", m_OpenOperations.Count(),
                            " OpenBrokerage=", m_curOpenBrokerage, " OldBrokerage=", curOldBrokerage,
                            " TodayBrokerage=", m_curTodayBrokerage));
  Order.CalculateBrokerage(true);
}

// Needs an order with at least one execution, since the first is read at once; UpdateOrder checks
// that before the call.
void TRoteamentoBasicAsset::UpdateTradesToday(const TRoteamentoOrder& Order) {
  const auto& executions = Order.ExecutionList();
  if (executions.front().TradeType == TExecutionType::extCancel) return;
  // Some orders go on for days. What they have traded before is no trade of today.
  const bool isOlder = CompareTruncatedDays(Order.Date(), m_dtRefToday) < 0;
  const auto isMeant = [&](const BrokerOrderTradeRec& execution) {
    return execution.TradeType == TExecutionType::extTrade &&
           !(isOlder && CompareTruncatedDays(execution.dtDate, m_dtRefToday) < 0);
  };
  // Finds the next execution that counts, or the size of the list if there is none. Positions are
  // those of the complete list: a trade, a cancel and a trade give the trades 0 and 2.
  const auto skipOthers = [&](size_t index) {
    while (index < executions.size() && !isMeant(executions[index])) ++index;
    return index;
  };

  // Those that are here already stay, up to the first one that the server has changed.
  const auto before = LoggedStatistics();
  size_t next = skipOthers(0);
  // Goes through the kept trades of this order alongside its executions. If the trade at 2 had 100
  // and is now told with 200, the walk ends with next still at 2, and the loop below adds from
  // there on.
  bool hasChanged = m_TradesToday.KeepWhile(Order.ClOrdID(), [&](const PositionTradeRec& trade) {
    if (next == executions.size() || !IsTradeOf(trade, executions[next], next)) return false;
    next = skipOthers(next + 1);
    return true;
  });
  for (; next < executions.size(); next = skipOthers(next + 1)) {
    // An execution of a later day moves the reference day forward; an earlier one leaves it as it
    // is.
    m_dtRefToday = std::max(m_dtRefToday, DatePartOf(executions[next].dtDate));
    if (!m_TradesToday.Add(MakeTrade(Order, next))) hasChanged = true;
  }
  if (hasChanged) RecalcStatistics(before);
}

// Tells whether trades were dropped. UpdateOrder passes false for bRemoveZeroOrder because the
// order lives on there and just its trades are to be read again.
bool TRoteamentoBasicAsset::DeleteOrder(const TRoteamentoOrder& Order, bool bRemoveZeroOrder) {
  if (bRemoveZeroOrder) {
    if (m_ZeroOrder && m_ZeroOrder->Is(Order)) m_ZeroOrder.reset();
    std::erase(m_lstPendingCancelResponse, Order.ClOrdID());  // nobody will tell of it here
    UpdateCancelOrders(Order);
  }
  const auto before = LoggedStatistics();
  // The predicate refuses the first trade already, so nothing of this order is kept.
  if (!m_TradesToday.KeepWhile(Order.ClOrdID(), [](const PositionTradeRec&) { return false; })) return false;
  RecalcStatistics(before);
  return true;
}

void TRoteamentoBasicAsset::RemoveHistoryTrade(const PositionTradeRec& Trade) {
  // Of several equal entries one is erased; a trade that is not in the history changes nothing.
  const auto found = std::ranges::find(m_lstTradesHistory, Trade);
  if (found != m_lstTradesHistory.end()) m_lstTradesHistory.erase(found);
}

void TRoteamentoBasicAsset::ClearOrders(bool bClearTrades) {
  if (IsOfWallet()) {
    LogRoteamento("TRoteamentoWalletAsset.ClearOrdersData");
  } else {
    const TAccountDescription& account = GetAccountDesc();
    LogRoteamento(RecordText("TRoteamentoAccountAsset.ClearOrdersData Corretora=", account.nCorretoraID,
                             " Account=", account.strAccountID, " Asset=", m_AssetID.ToString(),
                             " bClearTrades=", bClearTrades, " ComputeBrokerage=", ComputesBrokerage()));
  }
  // Has to be taken before the trades are cleared, as RecalcStatistics compares with it. That call
  // is still needed with no trades left, because the lot carried over begins the statistics.
  const auto before = LoggedStatistics();
  m_TradesToday.Clear();
  if (bClearTrades) m_lstTradesHistory.clear();
  m_curTodayBrokerage = m_curTodayOrdersServer = m_curOpenBrokerage = {};
  m_OpenOperations.Clear();
  RecalcStatistics(before);
  ClearCancelThenZero();
}

// How the trades went, for the log; nothing where that would take long.
std::optional<TTradeStatistics> TRoteamentoBasicAsset::LoggedStatistics() const {
  constexpr int64_t kMostLoggedOrders = 1'000;
  // An empty result turns off the comparison and its log line; the statistics are recalculated all
  // the same.
  if (!g_bLogRotOptional || RotOrderCount > kMostLoggedOrders) return std::nullopt;
  return Statistics();
}

// What was carried over from before today is the first lot.
void TRoteamentoBasicAsset::RecalcStatistics(const std::optional<TTradeStatistics>& Before) {
  TTradeStatistics carried;
  if (g_RoutingSettings.PositionType == TPositionType::ptConsolidated && !IsReplay()) {
    const auto carry = [&](TKrellOrderSide side, int64_t total, double totalPrice, int64_t today,
                           double todayPrice) {
      // What today leaves of the total is the lot, priced by the difference of the two values: 300
      // at 10 in total and 100 at 12 today leave 200 worth 3000 - 1200 = 1800, so 9 each. If
      // nothing is left on the buying side, the selling side is tried.
      const int64_t quantity = SubtractWrapping(total, today);
      if (quantity <= 0) return false;
      const double value = totalPrice * static_cast<double>(total) - todayPrice * static_cast<double>(today);
      carried.Add(side, quantity, value / static_cast<double>(quantity));
      return true;
    };
    if (!carry(TKrellOrderSide::Buy, m_Total.nBuyQtd, m_Total.dBuyAvgPrice, m_Intraday.nBuyQtd,
               m_Intraday.dBuyAvgPrice)) {
      carry(TKrellOrderSide::Sell, m_Total.nSellQtd, m_Total.dSellAvgPrice, m_Intraday.nSellQtd,
            m_Intraday.dSellAvgPrice);
    }
  }
  m_TradesToday.BeginWith(carried);

  if (!Before || Statistics() == *Before) return;
  const TTradeStatistics& now = Statistics();
  std::string lot;
  if (now.nLotQtd != 0) {
    lot = RecordText(" FinancialControlQtd=", now.nLotQtd,
                     " FinancialControlSide=", KrellOrderSideToString(now.LotSide),
                     " FinancialControlPrice=", now.dLotPrice);
  }
  LogRotOptional(RecordText("TRoteamentoAccountAsset.RecalcStatistics: Changes on AddToStatistics ",
                            GetAccountDesc().ToLogString(), " Ticker=", m_AssetID.ToString(),
                            " ConscutiveGain=", now.nConsecutiveGain,
                            " ConscutiveLoss=", now.nConsecutiveLoss, " NumberOfTrades=", now.nNumberTrades,
                            " CustodyTradesAdded=", carried.nLotQtd != 0 ? 1 : 0) +
                 lot);
}

}  // namespace kestro
