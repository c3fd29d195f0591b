#include "routing/positions/RoteamentoAccountAssetU.h"

#include <atomic>
#include <utility>

#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "logging/StatisticWriterU.h"
#include "records/RecordText.h"
#include "reference/WorkingDaysU.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/OrderListU.h"
#include "routing/positions/IPositionAccount.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro {
namespace {

constexpr Currency kNoServerBrokerage{-10'000};  // the server does not work it out

}  // namespace

TRoteamentoAccountAsset::TRoteamentoAccountAsset(TRoteamentoAccountPosition& Position,
                                                 TAssetIdentifier AssetID)
    : TRoteamentoBasicAsset(Position, std::move(AssetID), 0),
      m_Account(Position.BasicAccount()),
      m_bComputeBrokerage(Position.GetAccDesc().strSubAccountID.empty()) {
  ++RotAccAssetCount;
}

TRoteamentoAccountAsset::~TRoteamentoAccountAsset() { --RotAccAssetCount; }

// What the server says

bool TRoteamentoAccountAsset::TakeServerValue(Currency& curHeld, double dValue) {
  const Currency value = Currency::FromDouble(dValue);
  if (value == kNoServerBrokerage && !std::exchange(m_bComputeBrokerage, true))
    LogError("TRoteamentoAccountAsset: brokerage is worked out here for " + m_AssetID.ToString());
  return std::exchange(curHeld, value) != value;
}

void TRoteamentoAccountAsset::TakeServerBrokerage() {
  if (m_curOpenServerBrokerage != kNoServerBrokerage) m_curOpenBrokerage = m_curOpenServerBrokerage;
}

bool TRoteamentoAccountAsset::UpdateOpenPosition(const AccountOpenPositionRec& Position) {
  if (IsOutdated(Position)) return false;
  bool hasChanged = TRoteamentoBasicAsset::UpdateOpenPosition(Position);
  if (m_OpenPosition) {
    if (TakeServerValue(m_curOpenServerBrokerage, Position.dOpenServerBrokerage)) hasChanged = true;
  } else if (m_curOpenServerBrokerage != kNoServerBrokerage) {
    m_curOpenServerBrokerage = {};
  }
  if (hasChanged && !ComputesBrokerage()) TakeServerBrokerage();
  if (hasChanged) FetchAvgPrice();
  CountZeroPrice();
  LogStructured(
      TFmtBlock("TRoteamentoAccountAsset.UpdateOpenPosition: BrokerID=%d AccountID=%s SubAccountID=%s "
                "AssetID=%s HedgeID=%d Intraday=%s HasChanged=%d BuyOpenQtd=%d SellOpenQtd=%d",
                Position.nBrokerID, Position.strAccountID, Position.strSubAccountID, m_AssetID.ToString(),
                m_nHedgeID, Position.apIntraday.ToString(), hasChanged, Position.nBuyOpenQtd,
                Position.nSellOpenQtd),
      kAccountTag);
  return hasChanged;
}

bool TRoteamentoAccountAsset::UpdateDailyPosition(const AccountTotalPositionRec& Position) {
  if (IsOutdated(Position)) return false;
  bool hasChanged = TRoteamentoBasicAsset::UpdateDailyPosition(Position);
  if (TakeServerValue(m_curTodayServerBrokerage, Position.curTodayServerBrokerage)) hasChanged = true;
  if (!ComputesBrokerage()) m_curTodayBrokerage = m_curTodayServerBrokerage;
  if (hasChanged && g_bLogRotOptional) {
    LogRotOptional(
        RecordText("TRoteamentoAccountAsset.UpdateDailyPosition : ", GetAccountDesc().ToLogString(),
                   " Ticker=", m_AssetID.ToString(), " Intraday BuyQtd=", m_Intraday.nBuyQtd,
                   " SellQtd=", m_Intraday.nSellQtd, " AvgPriceBuy=", m_Intraday.dBuyAvgPrice,
                   " AvgPriceSell=", m_Intraday.dSellAvgPrice, " Consolidado BuyQtd=", m_Total.nBuyQtd,
                   " SellQtd=", m_Total.nSellQtd, " AvgPriceBuy=", m_Total.dBuyAvgPrice,
                   " AvgPriceSell=", m_Total.dSellAvgPrice, " TodayBrokerage=", m_curTodayServerBrokerage));
    LogDailyResult(m_curTodayServerBrokerage, m_curOpenServerBrokerage);
  }
  return hasChanged;
}

// A coin that has been held since before today was bought at some price. One that the server does not know is
// told to the maker, once.
void TRoteamentoAccountAsset::CountZeroPrice() const {
  static constinit std::atomic<bool> s_bTold = false;
  if (!IsRerize() || !HasOpenPosition(TPositionType::ptConsolidated) ||
      m_OpenPosition->apConsolidated.dAvgPrice != 0 ||
      CompareTruncatedDays(m_OpenPosition->dtPositionDate, GetSynchronizedNow()) >= 0 ||
      s_bTold.exchange(true)) {
    return;
  }
  SendStatistic(TStatisticType::stOpenPositionZeroPrice);
}

void TRoteamentoAccountAsset::UpdateFinancialResult() {
  m_bHasSendUpdate = false;
  IRoutingEvents* const events = g_RoutingEvents;
  if (!events) return;
  events->UpdateFinancialResult(&m_Account.Corretora(), events->FindAccount(GetAccountDesc()), this,
                                ResultChangeType(), false);
}

}  // namespace kestro
