/*
 * Holds the position of an account or sub-account in one asset and settles whether its brokerage
 * is computed here or taken from the server. Reports arrive through UpdateOpenPosition and
 * UpdateDailyPosition: outdated ones are dropped, the base class takes the position,
 * TakeServerValue the brokerage, and the outcome is logged. TakeServerValue can also switch the
 * asset to computing its own brokerage, for good. DateChanged and ClearOrders may set held server
 * values to zero, but keep the mark that the server has none.
 */
#include "routing/positions/RoteamentoAccountAssetU.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "core/RuntimeInformationU.h"
#include "core/TextUtilsU.h"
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

// This is -1 with four decimals. It is a mark and not an amount, so it must not be added to or
// shown as brokerage.
constexpr Currency kNoServerBrokerage{-10'000};  // the server does not work it out

// The mark survives, because a new day or cleared orders do not change the fact that the server
// gives no brokerage.
void Reset(Currency& brokerage) {
  if (brokerage != kNoServerBrokerage) brokerage = {};
}

std::string SideText(const TAccPosRec& position, int32_t digits) {
  return " Side=" + Format("%-7s", KrellOrderSideToString(position.Side)) +
         " Qtd=" + Format("%-4s", std::to_string(position.nQtd)) +
         " Price=" + Format("%.*n", digits, position.dAvgPrice);
}

std::string DayText(int64_t bought, int64_t sold, double buyPrice, double sellPrice, int32_t digits) {
  return RecordText(" BuyQtd=", bought, " SellQtd=", sold, " AvgPriceBuy=", Format("%.*n", digits, buyPrice),
                    " AvgPriceSell=", Format("%.*n", digits, sellPrice));
}

}  // namespace

// Without a sub-account the asset starts by computing its brokerage, with one it starts with the
// server's. The account is held by reference, so it has to outlive the asset.
TRoteamentoAccountAsset::TRoteamentoAccountAsset(TRoteamentoAccountPosition& Position,
                                                 TAssetIdentifier AssetID)
    : TRoteamentoBasicAsset(Position, std::move(AssetID), 0),
      m_Account(Position.BasicAccount()),
      m_bComputeBrokerage(Position.GetAccDesc().strSubAccountID.empty()) {
  // RotAccAssetCount is the number of live assets; the destructor takes back what is added here.
  ++RotAccAssetCount;
}

TRoteamentoAccountAsset::~TRoteamentoAccountAsset() { --RotAccAssetCount; }

// The asset

void TRoteamentoAccountAsset::Init(TAssetIdentifier Name) {
  // The base goes first: the log lines below read the members, as Name is no longer usable after
  // the move.
  TRoteamentoBasicAsset::Init(std::move(Name));
  const TAccountDescription& account = GetAccountDesc();
  const std::string asset = m_AssetID.ToString();
  if (g_bLogRotOptional && IsValidTickerText(m_AssetID.strTicker, static_cast<char>(m_AssetID.nBolsa))) {
    const TTradedAsset* const ref = GetAssetRef(TPositionType::ptUndefined);
    LogKestro(RecordText("TRoteamentoAccountAsset.CreateAssets: AddCotationSubs Account=",
                         account.strAccountID, " Corretora=", account.nCorretoraID, " Asset=", asset,
                         " AssetRef=", ref ? ref->GetAssetID().ToString() : asset, " Source="));
  }
  LogRoteamento(RecordText("TRoteamentoAccountAsset.Create : BrokerID=", account.nCorretoraID,
                           " Conta=", account.strAccountID, " Ticker=", asset,
                           " RefDate=", DateTimeToStr(m_dtRefToday)));
}

void TRoteamentoAccountAsset::MoveTo(TAssetIdentifier AssetID) {
  const TAccountDescription& account = GetAccountDesc();
  const std::string who = RecordText("Account=", account.strAccountID, " Corretora=", account.nCorretoraID);
  const TTradedAsset* const next = FindTradedAsset(AssetID);
  LogKestro(RecordText("TRoteamentoAccountAsset.TryGetAssetReference: RemoveCotationSubs ", who,
                       " OldAsset=", m_AssetID.ToString(), " NewAsset=", AssetID.ToString(),
                       " NewAsset.HasValidDataFromServer=", next && next->HasValidDataFromServer() ? -1 : 0));
  // Up to here m_AssetID is the old asset and from here on the new one, which the log lines before
  // and after rely on. AssetID must not be read once it has been moved.
  TRoteamentoBasicAsset::MoveTo(std::move(AssetID));
  LogKestro(RecordText("TRoteamentoAccountAsset.TryGetAssetReference: AddCotationSubs ", who,
                       " Asset=", m_AssetID.ToString(), " AssetRef=", m_AssetID.ToString(), " Source="));
}

// Converts from the currency of the asset to that of the account. On other exchanges, or when the
// asset is unknown, the value comes back unchanged, and the caller can't tell this from a rate of
// 1.
double TRoteamentoAccountAsset::AdjustValueCurrency(double dValue) const {
  const TTradedAsset* const asset = IsRerize() ? Asset() : nullptr;
  if (!asset) return dValue;
  return dValue * GetTradedRate(asset->CurrencyAsset(), AccountCurrency(), m_AssetID.nBolsa).dRate;
}

void TRoteamentoAccountAsset::DateChanged() {
  TRoteamentoBasicAsset::DateChanged();
  if (IsReplay()) return;
  // The server may have told of the new day already.
  if (m_Position.DayTold(m_LastDailyTold) < DayOf(m_dtRefToday)) Reset(m_curTodayServerBrokerage);
  // The held value can't be the mark here, since TakeServerValue turns the computation on whenever
  // it stores the mark. A plain copy is therefore enough.
  if (!ComputesBrokerage()) m_curTodayBrokerage = m_curTodayServerBrokerage;
  if (!g_bLogRotOptional) return;
  const TAccountDescription& account = GetAccountDesc();
  LogRotOptional(RecordText("TRoteamentoAccountAsset.DateChanged : BrokerID=", account.nCorretoraID,
                            " Conta=", account.strAccountID, " Ticker=", m_AssetID.ToString(),
                            " RefDate=", DateTimeToStr(m_dtRefToday)));
}

void TRoteamentoAccountAsset::ClearOrders(bool bClearTrades) {
  TRoteamentoBasicAsset::ClearOrders(bClearTrades);
  // An asset fed by the server keeps its values, as they do not come from the orders that were
  // cleared.
  if (!ComputesBrokerage()) return;
  Reset(m_curTodayServerBrokerage);
  Reset(m_curOpenServerBrokerage);
}

// What the server says

bool TRoteamentoAccountAsset::TakeServerValue(Currency& curHeld, double dValue,
                                              std::string_view strOperation) {
  const Currency value = Currency::FromDouble(dValue);
  // The switch goes one way, and exchange returns the old flag, so the error is logged once per
  // asset and not with each report.
  if (value == kNoServerBrokerage && !std::exchange(m_bComputeBrokerage, true)) {
    LogError(RecordText("TRoteamentoAccountAsset.", strOperation, " m_bComputeBrokerage = True"));
  }
  // Stores and compares in one step: with 5.00 held, 7.50 is stored and gives true, and the same
  // 7.50 again gives false.
  return std::exchange(curHeld, value) != value;
}

// When the server gives no brokerage, m_curOpenBrokerage stays as it is, so that the mark is not
// taken for an amount.
void TRoteamentoAccountAsset::TakeServerBrokerage() {
  if (m_curOpenServerBrokerage != kNoServerBrokerage) m_curOpenBrokerage = m_curOpenServerBrokerage;
}

bool TRoteamentoAccountAsset::UpdateOpenPosition(const AccountOpenPositionRec& Position) {
  // This has to stay ahead of every change, so that an outdated report leaves both position and
  // brokerage alone.
  if (IsOutdated(Position)) return false;
  bool hasChanged = TRoteamentoBasicAsset::UpdateOpenPosition(Position);
  // It is the base's update that settles whether there is an open position, so this can be asked
  // only after it. Without one the old brokerage has nothing to belong to.
  if (m_OpenPosition) {
    if (TakeServerValue(m_curOpenServerBrokerage, Position.dOpenServerBrokerage, "UpdateOpenPosition"))
      hasChanged = true;
  } else {
    Reset(m_curOpenServerBrokerage);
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
  if (g_bLogRotOptional) {
    const TTradedAsset* const asset = Asset();
    // With at least 4 digits from LoggedDigits, Rerize assets are logged with 8 or more.
    const int32_t digits = LoggedDigits() * (IsRerize() ? 2 : 1);
    LogRotOptional(RecordText(
        RecordHeader("UpdateOpenPosition"), "\r Intraday   ", SideText(Position.apIntraday, digits),
        " Brokerage=", Format("%.*n", digits, Position.dOpenServerBrokerage), "\r Cons Adjust",
        SideText(Position.apYeasterdayCons, digits),
        " PriceStatus=", PriceStatusToString(Position.tpPriceStatus),
        " QtdStatus=", SwingQtdStatusToString(Position.sqsQtdStatus), "\r Consolidado",
        SideText(Position.apConsolidated, digits), "\r BuyOpenQtd=", Position.nBuyOpenQtd,
        " SellOpenQtd=", Position.nSellOpenQtd, " Date=", DateTimeToStr(Position.dtPositionDate),
        " HasChanged=", hasChanged, " HasGarbage=", HasGarbagePosition(asset),
        " Lote=", asset ? std::to_string(asset->Lote()) : "Asset is Nil",
        " Exist=", m_OpenPosition.has_value(), " LastEventID=", Position.nLastEventID));
  }
  return hasChanged;
}

bool TRoteamentoAccountAsset::UpdateDailyPosition(const AccountTotalPositionRec& Position) {
  if (IsOutdated(Position)) return false;
  bool hasChanged = TRoteamentoBasicAsset::UpdateDailyPosition(Position);
  // The call is needed for what it stores, not just for its answer. Joined to the base's result
  // with ||, it would be skipped whenever the position itself had changed.
  if (TakeServerValue(m_curTodayServerBrokerage, Position.curTodayServerBrokerage, "UpdateDailyPosition"))
    hasChanged = true;
  if (!ComputesBrokerage()) m_curTodayBrokerage = m_curTodayServerBrokerage;
  // All that follows serves the optional log, LogDailyResult included.
  if (!g_bLogRotOptional) return hasChanged;
  const int32_t digits = LoggedDigits();
  LogRotOptional(RecordText(RecordHeader("UpdateDailyPosition"), " Intraday",
                            DayText(Position.nIntradayBuyQtd, Position.nIntradaySellQtd,
                                    Position.dIntradayBuyAvgPrice, Position.dIntradaySellAvgPrice, digits),
                            " Consolidado  PriceStatus=", PriceStatusToString(Position.tpPriceStatus),
                            " QtdStatus=", SwingQtdStatusToString(Position.sqsQtdStatus),
                            DayText(Position.nConsolBuyQtd, Position.nConsolSellQtd,
                                    Position.dConsolBuyAvgPrice, Position.dConsolSellAvgPrice, digits),
                            " LastTrade=", DateTimeToStr(DatePartOf(Position.dtLastTrade)),
                            " TodayBrokerage=", Format("%.*n", digits, Position.curTodayServerBrokerage),
                            " HasChanged=", hasChanged, " ComputeBrokerage=", ComputesBrokerage(),
                            " dtLastTrade=", DateTimeToStr(m_dtLastTrade)));
  if (hasChanged) LogDailyResult(TodayServerBrokerage(), OpenServerBrokerage());
  return hasChanged;
}

std::string TRoteamentoAccountAsset::RecordHeader(std::string_view strOperation) const {
  const TAccountDescription& account = GetAccountDesc();
  return RecordText("TRoteamentoAccountAsset.", strOperation, " : BrokerID=", account.nCorretoraID,
                    " Conta=", account.strAccountID, " SubConta=", account.strSubAccountID,
                    " Ticker=", m_AssetID.ToString(), " HedgeID=", m_nHedgeID);
}

// An asset with 2 decimals is logged with 4, one with 8 keeps its 8, and an unknown one gets 4.
int32_t TRoteamentoAccountAsset::LoggedDigits() const {
  const TTradedAsset* const asset = Asset();
  return std::max(asset ? asset->FloatDigits() : 0, 4);
}

// A coin that has been held since before today was bought at some price. One that the server does not know is
// told to the maker, once.
void TRoteamentoAccountAsset::CountZeroPrice() const {
  // One flag serves all assets of the process. Its exchange stands last in the condition, so that
  // only a position that passes the other tests uses up the single report, and being atomic it
  // lets just one thread through. HasOpenPosition has to stay ahead of the lines that dereference
  // m_OpenPosition.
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
  // Cleared before g_RoutingEvents is looked at, so the flag falls even when there is nobody to
  // tell.
  m_bHasSendUpdate = false;
  IRoutingEvents* const events = g_RoutingEvents;
  if (!events) return;
  events->UpdateFinancialResult(&m_Account.Corretora(), events->FindAccount(GetAccountDesc()), this,
                                ResultChangeType(), false);
}

}  // namespace kestro
