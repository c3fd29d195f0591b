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

bool IsTradeOf(const PositionTradeRec& trade, const BrokerOrderTradeRec& execution, size_t index) {
  return trade.nPos == static_cast<int32_t>(index) && trade.dtDate == execution.dtDate &&
         trade.nQtd == execution.nQtd && trade.dPrice == execution.dPrice;
}

// Whether a trade stands before another: by its time, those of one order as they were reported.
bool Precedes(const PositionTradeRec& trade, const PositionTradeRec& other) {
  return trade.strClOrdID == other.strClOrdID ? trade.nPos < other.nPos
                                              : CompareDateTimeMs(trade.dtDate, other.dtDate) <= 0;
}

}  // namespace

void TRoteamentoBasicAsset::UpdateOrder(const TRoteamentoOrder& Order, Currency curOldBrokerage,
                                        bool bUpdateFull) {
  if (!Order.ExecutionList().empty()) {
    if (CompareTruncatedDays(Order.Date(), m_dtRefToday) > 0) {  // the first order of a new day
      m_OpenOperations.Clear();
      DeleteOrder(Order, false);
      MoveTradesToHistory();
      RecalcStatistics();
    }
    UpdateTradesToday(Order);
  }
  if (ComputesBrokerage() && Order.TradedQtd() < Order.PrevTradedQtd()) {
    m_Position.RecountOrders([this](const TRoteamentoBasicAsset& asset) { return &asset == this; });
  } else if (ComputesBrokerage() && (Order.TradedQtd() != Order.PrevTradedQtd() || bUpdateFull)) {
    m_OpenOperations.Update(Order, Order.TradedQtd(), Order.PrevTradedQtd());
    m_curOpenBrokerage = m_OpenOperations.Brokerage();
    m_curTodayBrokerage.raw += Order.Brokerage().raw - curOldBrokerage.raw;
  }
  UpdateZeroOrder(Order);
  UpdateCancelOrders(Order);
}

// The place from which on the trades of the order stand: behind all that are older than its first execution.
size_t TRoteamentoBasicAsset::FirstTradeOf(const TRoteamentoOrder& Order) const {
  const TDateTime first = Order.ExecutionList().front().dtDate;
  size_t place = m_lstTradesToday.size();
  while (place > 0) {
    const PositionTradeRec& trade = m_lstTradesToday[place - 1];
    if (trade.strClOrdID != Order.ClOrdID() && CompareDateTimeMs(trade.dtDate, first) < 0) break;
    --place;
  }
  return place;
}

void TRoteamentoBasicAsset::UpdateTradesToday(const TRoteamentoOrder& Order) {
  const auto& executions = Order.ExecutionList();
  if (executions.front().TradeType == TExecutionType::extCancel) return;
  // Some orders go on for days. What they have traded before is no trade of today.
  const bool isOlder = CompareTruncatedDays(Order.Date(), m_dtRefToday) < 0;
  const auto isMeant = [&](const BrokerOrderTradeRec& execution) {
    return execution.TradeType == TExecutionType::extTrade &&
           !(isOlder && CompareTruncatedDays(execution.dtDate, m_dtRefToday) < 0);
  };
  const auto skipOthers = [&](size_t index) {
    while (index < executions.size() && !isMeant(executions[index])) ++index;
    return index;
  };

  // Those that are here already stay, up to the first one that the server has changed.
  size_t next = skipOthers(0);
  const auto isVoid = [&](const PositionTradeRec& trade) {
    if (trade.strClOrdID != Order.ClOrdID()) return false;
    if (next == executions.size() || !IsTradeOf(trade, executions[next], next)) return true;
    next = skipOthers(next + 1);
    return false;
  };
  const auto from = m_lstTradesToday.begin() + static_cast<ptrdiff_t>(FirstTradeOf(Order));
  const auto end = std::remove_if(from, m_lstTradesToday.end(), isVoid);
  bool hasChanged = end != m_lstTradesToday.end();
  m_lstTradesToday.erase(end, m_lstTradesToday.end());

  for (; next < executions.size(); next = skipOthers(next + 1)) {
    if (!InsertTrade(MakeTrade(Order, next))) hasChanged = true;
    if (!hasChanged) m_Statistics.Add(Order.Side(), executions[next].nQtd, executions[next].dPrice);
  }
  if (hasChanged) RecalcStatistics();
}

// Whether it came behind others, as a rule.
bool TRoteamentoBasicAsset::InsertTrade(PositionTradeRec Trade) {
  m_dtRefToday = std::max(m_dtRefToday, DatePartOf(Trade.dtDate));
  auto place = m_lstTradesToday.end();
  while (place != m_lstTradesToday.begin() && !Precedes(*std::prev(place), Trade)) --place;
  const bool isLast = place == m_lstTradesToday.end() && !m_lstTradesToday.empty();
  m_lstTradesToday.insert(place, std::move(Trade));
  return isLast;
}

bool TRoteamentoBasicAsset::DeleteOrder(const TRoteamentoOrder& Order, bool bRemoveZeroOrder) {
  if (bRemoveZeroOrder) {
    if (m_ZeroOrder && m_ZeroOrder->Is(Order)) m_ZeroOrder.reset();
    std::erase(m_lstPendingCancelResponse, Order.ClOrdID());  // nobody will tell of it here
    UpdateCancelOrders(Order);
  }
  if (Order.ExecutionList().empty()) return false;
  const auto from = m_lstTradesToday.begin() + static_cast<ptrdiff_t>(FirstTradeOf(Order));
  const auto end = std::remove_if(from, m_lstTradesToday.end(), [&](const PositionTradeRec& trade) {
    return trade.strClOrdID == Order.ClOrdID();
  });
  if (end == m_lstTradesToday.end()) return false;
  m_lstTradesToday.erase(end, m_lstTradesToday.end());
  RecalcStatistics();
  return true;
}

void TRoteamentoBasicAsset::MoveTradesToHistory() {
  m_lstTradesHistory.insert(m_lstTradesHistory.end(), std::move_iterator(m_lstTradesToday.begin()),
                            std::move_iterator(m_lstTradesToday.end()));
  m_lstTradesToday.clear();
}

void TRoteamentoBasicAsset::ClearOrders(bool bClearTrades) {
  LogRoteamento(RecordText("TRoteamentoAccountAsset.ClearOrdersData ", GetAccountDesc().ToLogString(),
                           " Asset=", m_AssetID.ToString(), " bClearTrades=", bClearTrades));
  m_lstTradesToday.clear();
  if (bClearTrades) m_lstTradesHistory.clear();
  m_curTodayBrokerage = m_curOpenBrokerage = {};
  m_OpenOperations.Clear();
  RecalcStatistics();
  ClearCancelThenZero();
}

void TRoteamentoBasicAsset::RecalcStatistics() {
  const TTradeStatistics before = std::exchange(m_Statistics, {});
  int custodyTrades = 0;
  // What was carried over from before today is the first lot.
  if (g_RoutingSettings.PositionType == TPositionType::ptConsolidated && !IsReplay()) {
    const auto carry = [&](TKrellOrderSide side, int64_t total, double totalPrice, int64_t today,
                           double todayPrice) {
      const int64_t carried = SubtractWrapping(total, today);
      if (carried <= 0) return false;
      const double value = totalPrice * static_cast<double>(total) - todayPrice * static_cast<double>(today);
      m_Statistics.Add(side, carried, value / static_cast<double>(carried));
      ++custodyTrades;
      return true;
    };
    if (!carry(TKrellOrderSide::Buy, m_Total.nBuyQtd, m_Total.dBuyAvgPrice, m_Intraday.nBuyQtd,
               m_Intraday.dBuyAvgPrice)) {
      carry(TKrellOrderSide::Sell, m_Total.nSellQtd, m_Total.dSellAvgPrice, m_Intraday.nSellQtd,
            m_Intraday.dSellAvgPrice);
    }
  }
  for (const PositionTradeRec& trade : m_lstTradesToday)
    m_Statistics.Add(trade.Side, trade.nQtd, trade.dPrice);

  constexpr int64_t kMostLoggedOrders = 1'000;
  if (!g_bLogRotOptional || m_Statistics == before || RotOrderCount > kMostLoggedOrders) return;
  std::string lot;
  if (m_Statistics.nLotQtd != 0) {
    lot = RecordText(" FinancialControlQtd=", m_Statistics.nLotQtd,
                     " FinancialControlSide=", KrellOrderSideToString(m_Statistics.LotSide),
                     " FinancialControlPrice=", m_Statistics.dLotPrice);
  }
  LogRotOptional(RecordText("TRoteamentoAccountAsset.RecalcStatistics: Changes on AddToStatistics ",
                            GetAccountDesc().ToLogString(), " Ticker=", m_AssetID.ToString(),
                            " ConscutiveGain=", m_Statistics.nConsecutiveGain, " ConscutiveLoss=",
                            m_Statistics.nConsecutiveLoss, " NumberOfTrades=", m_Statistics.nNumberTrades,
                            " CustodyTradesAdded=", custodyTrades) +
                 lot);
}

}  // namespace kestro
