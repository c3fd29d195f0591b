// What a position in one asset holds, and what the server and the back office say of it.
#include "routing/positions/RoteamentoBasicAssetU.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TextUtilsU.h"
#include "logging/AllocationTrackingU.h"
#include "logging/LogU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "reference/WorkingDaysU.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/client/IKrellSession.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {
namespace {

// Keeps the holdings of one asset as several sources tell them: the open position and the day
// totals from the server, the custody lines, and the fills that run ahead of the server. An
// incoming record is first measured by age and event number against what was told last, for the
// asset and for the whole list, and an outdated one is dropped. What passes replaces the held
// state, and from that the quantities, the statistics and the lot carried over are derived. Init
// has to follow the constructor, since it sets the reference day and subscribes to quotes.
// Brokerage is recounted by BeginRecount, then Recount per order, then EndRecount.
bool IsSide(TKrellOrderSide side) { return side == TKrellOrderSide::Buy || side == TKrellOrderSide::Sell; }

// Whether there is anything that the record says.
bool HasPosition(const TOpenPositionState& position) {
  // A quantity without a side does not count here. A record with neither side known, no open
  // orders and no collateral is taken as no position by TakeOpenPosition.
  return IsSide(position.apIntraday.Side) || IsSide(position.apConsolidated.Side) ||
         position.nBuyOpenQtd != 0 || position.nSellOpenQtd != 0 || position.bIsCollateral;
}

// Prices are compared exactly, so the smallest change of the average price makes two sides differ.
bool SameSide(const TAccPosRec& a, const TAccPosRec& b) {
  return a.Side == b.Side && a.nQtd == b.nQtd && a.dAvgPrice == b.dAvgPrice;
}

}  // namespace

// The ticker is read from m_AssetID because the parameter has been moved from by then, which
// requires that member to be declared before m_bIsDI1.
TRoteamentoBasicAsset::TRoteamentoBasicAsset(TRoteamentoBasicPosition& Position, TAssetIdentifier AssetID,
                                             int32_t nHedgeID)
    : m_Position(Position),
      m_AssetID(std::move(AssetID)),
      m_nHedgeID(nHedgeID),
      m_bIsDI1(IsDI1Ticker(m_AssetID.strTicker)) {
  AllocationTrackingPush(this);
  ClearPosition();
}

// Takes back the subscriptions under the asset, its name and the reference asset, so that no quote
// reaches an object that is gone. Without g_TradedAssets there is nothing to take back.
TRoteamentoBasicAsset::~TRoteamentoBasicAsset() {
  AllocationTrackingPop(this);
  LogRoteamento("TRoteamentoBasicAsset.Destroy Ticker=" + m_AssetID.ToString());
  ITradedAssets* const assets = g_TradedAssets;
  if (!assets) return;
  assets->RemoveSubscriber(m_AssetID, this);
  assets->RemoveSubscriber(m_Name, this);
  if (m_ReferenceID) assets->RemoveSubscriber(*m_ReferenceID, this);
}

void TRoteamentoBasicAsset::Init(TAssetIdentifier Name) {
  m_Name = std::move(Name);
  // Without routing events there is no server clock to ask, and m_dtRefToday keeps its initial
  // value.
  const IRoutingEvents* const events = g_RoutingEvents;
  if (events) m_dtRefToday = DatePartOf(events->ServerClock(IsReplay()));
  if (g_bLogRotOptional || IsOfWallet()) {
    (IsOfWallet() ? LogRoteamento : LogRotOptional)(RecordText(
        "TRoteamentoBasicAsset.Create : ", GetAccountDesc().ToLogString(), " Ticker=", m_AssetID.ToString(),
        " Hedge=", m_nHedgeID, " RefDate=", DateTimeToStr(m_dtRefToday)));
  }
  // An invalid ticker is logged and nothing more; the asset is set up and subscribed like the
  // others.
  if (!IsValidTickerText(m_AssetID.strTicker, static_cast<char>(m_AssetID.nBolsa)))
    LogError(RecordText(ClassName(), ".CreateAssets: Invalid AssetID: ", m_AssetID.ToString()));
  if (ITradedAssets* const assets = g_TradedAssets) {
    assets->AddSubscriber(m_AssetID, this);
    assets->AddSubscriber(m_Name, this);
  }
  // A new asset starts as if the last list had spoken of it, so a record older than that list can
  // be recognised as outdated from the beginning.
  m_LastTold = m_Position.LastList(IsReplay());
  // The list of this login lacks it already while that is still gone through.
  if (m_Position.ArePositionsAwaited() && m_LastTold.Age.nLogin != g_nRoutingLogin) AwaitPosition();
  // The copy carries the identity of the list, so the asset puts in its own; UpdateOpenPosition
  // compares it to see whether the event numbers go on.
  m_LastTold.ID = {m_AssetID, m_nHedgeID};
  m_LastTold.nEventID = -1;  // that one was of another asset
  m_LastDailyTold = m_LastTold.Age;
}

// Decided by the exchange letter of the asset; without an exchange manager the answer is no.
bool TRoteamentoBasicAsset::IsReplay() const {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsReplay(m_AssetID.nBolsa);
}

bool TRoteamentoBasicAsset::IsRerize() const {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsRerize(m_AssetID.nBolsa);
}

bool TRoteamentoBasicAsset::IsCollateral() const {
  // On other exchanges the pointer stays null and the answer is no, without a look at the asset.
  const TTradedAsset* const asset = IsRerize() ? Asset() : nullptr;
  if (!asset) return false;
  // For these two kinds the flag in the told record decides, so without a record they are no
  // collateral. Other assets count by being fiat.
  if (asset->IsBlockfills() || asset->IsRerizeFuture())
    return m_OpenPosition && m_OpenPosition->bIsCollateral;
  return asset->IsFiat();
}

bool TRoteamentoBasicAsset::IsFutureCollateral() const {
  if (!m_OpenPosition || !m_OpenPosition->bIsCollateral) return false;
  const TTradedAsset* const asset = Asset();
  return asset && asset->IsRerizeFuture();
}

bool TRoteamentoBasicAsset::IsVisible() const {
  const TTradedAsset* const asset = IsRerize() ? Asset() : nullptr;
  // The search begins at the second character, so a slash in first place does not make a pair of
  // the ticker.
  if (!asset || !asset->IsRerizeSpot() || m_AssetID.strTicker.find('/', 1) == std::string::npos) return true;
  // A spot pair is hidden when it is quoted in the currency of the view and is not in replay.
  return asset->IsReplay() || asset->CurrencyAsset() != ViewCurrency();
}

RotAssetInfo TRoteamentoBasicAsset::GetRotAssetInfo() const {
  const IAccountBroker* const broker = m_Position.GetCorretora();
  // Without a broker the simulator and mock flags and the name keep their defaults.
  if (!broker) return {.AssetID = m_AssetID, .nHedgeID = m_nHedgeID};
  return {m_AssetID, m_nHedgeID, broker->IsSimulator(), broker->IsMocked(), broker->Nome()};
}

// Quantities

TPositionType TRoteamentoBasicAsset::ResolvePositionType(TPositionType ptPositionType) {
  return ptPositionType == TPositionType::ptUndefined ? g_RoutingSettings.PositionType : ptPositionType;
}

// The pointer leads into m_OpenPosition, so it must not be kept beyond the next change of that
// record. Custody has no side there and gives null.
const TAccPosRec* TRoteamentoBasicAsset::OpenSide(TPositionType ptPositionType) const {
  if (!m_OpenPosition) return nullptr;
  switch (ResolvePositionType(ptPositionType)) {
    case TPositionType::ptIntraday:
      return &m_OpenPosition->apIntraday;
    case TPositionType::ptConsolidated:
      return &m_OpenPosition->apConsolidated;
    default:
      return nullptr;
  }
}

// Gives the lowest and the highest quantity that may be held now. With 100 told and fills ahead
// from -20 to 30 that is 80 to 130; if the consolidated position is still untold and custody was
// told from 0 to 50, the upper end becomes 180.
std::pair<int64_t, int64_t> TRoteamentoBasicAsset::HeldReadings(TPositionType ptPositionType) const {
  const int64_t told = GetQtdOpenPosition(ptPositionType);
  const TPositionType type = ResolvePositionType(ptPositionType);
  // Fills ahead belong to the positions of the server, so custody has one reading and is not in
  // doubt.
  if (type == TPositionType::ptCustody) return {told, told};
  const TFillsAhead::TRange ahead = m_FillsAhead.Range(HighResNowNs());
  // Before the server has told a position, or a list that lacks it, what lies in custody may be held, too.
  const bool isUntold = m_LastTold.Age.nArrival == 0 && type == TPositionType::ptConsolidated;
  const auto [least, most] = isUntold ? m_CustodyTold : std::pair<int64_t, int64_t>();
  return {AddWrapping(told, AddWrapping(ahead.nLow, least)),
          AddWrapping(told, AddWrapping(ahead.nHigh, most))};
}

bool TRoteamentoBasicAsset::IsInDoubt(TPositionType ptPositionType) const {
  const auto [low, high] = HeldReadings(ptPositionType);
  return low != high;
}

// Takes the reading nearest to zero, which is held in either case: 80 to 130 gives 80, -50 to -20
// gives -20, and -10 to 30 gives 0 because not even the side is certain.
int64_t TRoteamentoBasicAsset::GetQtdHeld(TPositionType ptPositionType) const {
  const auto [low, high] = HeldReadings(ptPositionType);
  return low > 0 ? low : std::min<int64_t>(high, 0);
}

int64_t TRoteamentoBasicAsset::GetQtdReducible(TPositionType ptPositionType, bool bBuying) const {
  const auto [low, high] = HeldReadings(ptPositionType);
  // Buying reduces a short position and selling a long one, so the reading with the most to reduce
  // is taken: for -50 to -20, buying gets -50.
  return bBuying ? low : high;
}

int64_t TRoteamentoBasicAsset::GetQtdOpenPosition(TPositionType ptPositionType) const {
  if (ResolvePositionType(ptPositionType) == TPositionType::ptCustody) return m_Custody.nQtd;
  const TAccPosRec* const open = OpenSide(ptPositionType);
  if (!open || !IsSide(open->Side)) return 0;
  // The sign comes from the side and not from the told quantity: a sell of 100 and a sell of -100
  // both give -100.
  const int64_t quantity = std::abs(open->nQtd);
  return open->Side == TKrellOrderSide::Sell ? -quantity : quantity;
}

TKrellOrderSide TRoteamentoBasicAsset::GetSideOpenPosition(TPositionType ptPositionType) const {
  if (ResolvePositionType(ptPositionType) != TPositionType::ptCustody) {
    const TAccPosRec* const open = OpenSide(ptPositionType);
    // The side is passed on as told, even if the quantity beside it is zero.
    return open ? open->Side : TKrellOrderSide::Unknown;
  }
  if (m_Custody.nQtd == 0) return TKrellOrderSide::Unknown;
  return m_Custody.nQtd > 0 ? TKrellOrderSide::Buy : TKrellOrderSide::Sell;
}

bool TRoteamentoBasicAsset::HasAnyPosition() const {
  return HasOpenPosition(TPositionType::ptCustody) || HasOpenPosition(TPositionType::ptConsolidated) ||
         HasOpenPosition(TPositionType::ptIntraday);
}

// Reads the open quantities of the last record taken, not the orders themselves. A side that is
// neither buy nor sell gets the sum of both.
int64_t TRoteamentoBasicAsset::GetQtdOpenOrders(TKrellOrderSide Side) const {
  if (!m_OpenPosition) return 0;
  const int64_t buying = m_OpenPosition->nBuyOpenQtd, selling = m_OpenPosition->nSellOpenQtd;
  if (Side == TKrellOrderSide::Buy) return buying;
  if (Side != TKrellOrderSide::Sell) return AddWrapping(buying, selling);
  // What a guarantee buys is paid with it.
  const bool isPaying = selling == 0 && buying != 0 && IsCollateral() && !IsFutureCollateral();
  return isPaying ? buying : selling;
}

int64_t TRoteamentoBasicAsset::GetQtdAvailablePosition(TPositionType ptPositionType) const {
  const int64_t open = GetQtdOpenPosition(ptPositionType);
  const TTradedAsset* const asset = IsRerize() ? Asset() : nullptr;
  // For futures and options the whole open quantity is returned, without subtracting what open
  // orders would close.
  if (asset && (asset->IsRerizeFuture() || asset->IsRerizeOption())) return open;
  const TKrellOrderSide side = GetSideOpenPosition(ptPositionType);
  if (!IsSide(side)) return 0;
  // Open orders of the opposite side are taken off: 100 held long with 30 in open sell orders
  // leave 70.
  const int64_t available = SubtractWrapping(
      open, GetQtdOpenOrders(side == TKrellOrderSide::Buy ? TKrellOrderSide::Sell : TKrellOrderSide::Buy));
  // Remembers the result although the method is const, so that the log gets a line when the value
  // changes and not at each query.
  if (const int64_t last = std::exchange(m_LastQtdAvailable, available); last != available) {
    LogRoteamento(RecordText(
        "TRoteamentoBasicAsset.GetQtdAvailablePosition : ", GetAccountDesc().ToLogString(),
        " Ticker=", m_AssetID.ToString(), " NewQtdAvailable=", available, " LastQtdAvailable=", last));
  }
  return available;
}

int64_t TRoteamentoBasicAsset::GetQtdDisp() const {
  // On this exchange the free quantity is worked out from position and open orders; elsewhere the
  // back office tells it in the custody lines.
  return IsRerize() ? GetQtdAvailablePosition(TPositionType::ptUndefined) : m_Custody.nQtdDisp;
}

bool TRoteamentoBasicAsset::HasGarbagePosition(const TTradedAsset* AssetRef) const {
  if (!AssetRef || !IsRerize() || AssetRef->IsLoteVol()) return false;
  const int64_t open = std::abs(GetQtdOpenPosition(TPositionType::ptUndefined));
  // Means a rest smaller than one lot: with a lot of 10, holding 3 is such a rest, while 0 and 10
  // are not.
  return open != 0 && open < AssetRef->RotLote();
}

TSideTotals TRoteamentoBasicAsset::DayTotals(TPositionType ptPositionType) const {
  switch (ResolvePositionType(ptPositionType)) {
    case TPositionType::ptIntraday:
      return m_Intraday;
    case TPositionType::ptConsolidated:
      return m_Total;
    default:
      break;
  }
  // Custody knows no trades of the day, so what is held stands as one lot at its average price:
  // 500 held gives nBuyQtd 500.
  if (m_Custody.nQtd == 0) return {};
  const double price = AveragePrice(TPositionType::ptCustody);
  return m_Custody.nQtd > 0 ? TSideTotals{.nBuyQtd = m_Custody.nQtd, .dBuyAvgPrice = price}
                            : TSideTotals{.nSellQtd = m_Custody.nQtd, .dSellAvgPrice = price};
}

int64_t TRoteamentoBasicAsset::GetBuyQtdDaily(TPositionType ptPositionType) const {
  return DayTotals(ptPositionType).nBuyQtd;
}

int64_t TRoteamentoBasicAsset::GetSellQtdDaily(TPositionType ptPositionType) const {
  return DayTotals(ptPositionType).nSellQtd;
}

bool TRoteamentoBasicAsset::ClosingSwing() const {
  if (g_RoutingSettings.PositionType != TPositionType::ptConsolidated || IsRerize() || m_Custody.nQtd == 0)
    return false;
  // With 500 in custody and 200 sold today this is true, with 600 sold it is false. It is also
  // true when nothing was traded against the custody yet.
  return std::abs(m_Custody.nQtd) >= std::abs(m_Custody.nQtd > 0 ? m_Intraday.nSellQtd : m_Intraday.nBuyQtd);
}

// The server and the back office

bool TRoteamentoBasicAsset::SameOpenPosition(const TOpenPositionState& Position) const {
  // The caller must have checked that m_OpenPosition is set. A new event number alone makes the
  // records differ, and so does a change in the open order quantities.
  const TOpenPositionState& held = *m_OpenPosition;
  return SameSide(held.apIntraday, Position.apIntraday) &&
         SameSide(held.apConsolidated, Position.apConsolidated) &&
         held.bHasYeasterdayCons == Position.bHasYeasterdayCons &&
         SameSide(held.apYeasterdayCons, Position.apYeasterdayCons) &&
         held.tpPriceStatus == Position.tpPriceStatus && held.sqsQtdStatus == Position.sqsQtdStatus &&
         held.dtPositionDate == Position.dtPositionDate && held.nSellOpenQtd == Position.nSellOpenQtd &&
         held.nBuyOpenQtd == Position.nBuyOpenQtd && held.nLastEventID == Position.nLastEventID;
}

bool TRoteamentoBasicAsset::IsKnown() const {
  // Day totals or custody lines are enough once the position list is no longer awaited; until then
  // the open position itself must have been told.
  return m_bTold || ((m_bDayTold || m_bInCustody) && !m_Position.ArePositionsAwaited());
}

void TRoteamentoBasicAsset::AddFills(const std::vector<TFill>& lstFills) {
  for (const TFill& fill : lstFills) m_FillsAhead.Add(fill, HighResNowNs());
}

// By what was told of the asset itself, and by the last list of all: that may lack it.
bool TRoteamentoBasicAsset::IsOutdated(const AccountOpenPositionRec& Position) const {
  // A record older than the last list still passes if its event is later than that of the list.
  const TToldPosition told(Position), &list = m_Position.LastList(IsReplay());
  return told.IsOlderThan(m_LastTold) || (told.Age.IsOlderThan(list.Age) && !list.HasEarlierEventThan(told));
}

// Returns whether the held record has changed; an outdated one leaves everything as it was. A
// change is also reported to the fills ahead, so that what the server now includes is not counted
// on top of it.
bool TRoteamentoBasicAsset::UpdateOpenPosition(const AccountOpenPositionRec& Position) {
  if (IsOutdated(Position)) return false;
  // A list that lacks it came before.
  const TToldPosition& list = m_Position.LastList(IsReplay());
  if (!HasLaterEventThan(list) && m_LastTold.Age.IsOlderThan(list.Age) &&
      list.Age.IsOlderThan(Position.Age)) {
    // The list has ended the former position, so that is applied first. The new record is then
    // measured from zero and not from a quantity that no longer existed.
    EndOpenPosition(list);
  }
  TToldPosition told(Position);
  const bool isOfSameNumbers = told.ID == m_LastTold.ID && told.Age.HasNumbersOf(m_LastTold.Age);
  // A record without an event number keeps the last known one, provided that asset and numbering
  // are the same; otherwise the old number would mean nothing.
  if (told.nEventID <= 0 && isOfSameNumbers) told.nEventID = m_LastTold.nEventID;
  m_LastTold = std::move(told);
  if (!isOfSameNumbers) m_nAwaitedEventID = -1;
  if (m_nAwaitedEventID != -1 && m_LastTold.nEventID >= m_nAwaitedEventID) {
    // The wait for the event ends inside this log call, through std::exchange. Without the line
    // m_nAwaitedEventID would stay set.
    LogRoteamento(RecordText("TRoteamentoBasicAsset.UpdateOpenPosition  : ", GetAccountDesc().ToLogString(),
                             " PendingEventID=", std::exchange(m_nAwaitedEventID, -1),
                             " PosEventID=", m_LastTold.nEventID));
  }

  using enum TPositionType;
  // Both quantities have to be read before TakeOpenPosition replaces the record, since the change
  // is reckoned from them.
  const int64_t intraday = GetQtdOpenPosition(ptIntraday), all = GetQtdOpenPosition(ptConsolidated);
  const bool hasChanged = TakeOpenPosition(Position);
  // What was bought and sold until then may have been told first.
  if (IsOfEarlierDay(Position.Age) && IsOfEarlierDay(m_LastDailyTold)) SetDayTotals({}, CarriedTotals());
  m_bTold = true;
  // A record of another login does not end the waiting. This is noted before the fills are
  // informed, and AwaitPosition is called after them.
  const bool isStillOld = IsPositionAwaited() && Position.Age.nLogin != g_nRoutingLogin;
  const int64_t change = SubtractWrapping(GetQtdOpenPosition(ptConsolidated), all);
  // Not every server tells what was carried over.
  const bool isDayOnly = all == 0 && change == 0;
  // If the consolidated quantity was and is 0 while the intraday one goes from 100 to 150, a
  // change of 50 is passed on; if it goes from 300 to 350, its own 50 are taken.
  m_FillsAhead.PositionTold(
      {.nQtd = isDayOnly ? SubtractWrapping(GetQtdOpenPosition(ptIntraday), intraday) : change,
       .nEventID = m_LastTold.nEventID,
       .Age = Position.Age,
       .dtChanged = std::max(Position.dtPositionDate, Position.dtLastEventDate)},
      HighResNowNs());
  if (isStillOld) AwaitPosition();
  if (hasChanged) FollowReference();
  return hasChanged;
}

// What came before midnight may be applied after it.
bool TRoteamentoBasicAsset::IsOfEarlierDay(const TPositionAge& Told) const {
  const int64_t day = m_Position.DayTold(Told);
  // Day 0 stands for a day that is not known, and such a record is not treated as an old one.
  return day != 0 && day < DayOf(m_Position.Clock());
}

TSideTotals TRoteamentoBasicAsset::CarriedTotals() const {
  const int64_t held = GetQtdOpenPosition(TPositionType::ptConsolidated);
  if (held == 0) return {};
  // The record exists here, because without it the held quantity would have been 0 above.
  const double price = m_OpenPosition->apConsolidated.dAvgPrice;
  return held > 0 ? TSideTotals{.nBuyQtd = held, .dBuyAvgPrice = price}
                  : TSideTotals{.nSellQtd = -held, .dSellAvgPrice = price};
}

bool TRoteamentoBasicAsset::TakeOpenPosition(const AccountOpenPositionRec& Position) {
  // Works on a copy, since the record is adjusted before it is compared. Compared unadjusted, the
  // same record told twice would look like a change.
  TOpenPositionState state = Position;
  if (IsOfEarlierDay(Position.Age)) state.apIntraday = {.Side = TKrellOrderSide::Unknown};
  // An empty record removes the held one and counts as a change if there was one to remove.
  if (!HasPosition(state)) return std::exchange(m_OpenPosition, std::nullopt).has_value();
  const TTradedAsset* const asset = IsRerize() ? Asset() : nullptr;
  if (asset && asset->IsRerizeSpot() && asset->Info().strBaseAsset == asset->CurrencyAsset())
    state.apConsolidated.dAvgPrice = 1;  // a currency is worth itself
  if (m_OpenPosition && SameOpenPosition(state)) return false;
  m_OpenPosition = state;
  return true;
}

bool TRoteamentoBasicAsset::UpdateDailyPosition(const AccountTotalPositionRec& Position) {
  if (IsOutdated(Position)) return false;
  // The day totals have an age of their own, as they arrive apart from the open position and may
  // be older or newer than it.
  m_LastDailyTold = Position.Age;
  (m_Position.ArePositionsAwaited() ? m_bDayTold : m_bTold) = true;
  TSideTotals intraday{Position.nIntradayBuyQtd, Position.nIntradaySellQtd, Position.dIntradayBuyAvgPrice,
                       Position.dIntradaySellAvgPrice};
  TSideTotals total{Position.nConsolBuyQtd, Position.nConsolSellQtd, Position.dConsolBuyAvgPrice,
                    Position.dConsolSellAvgPrice};
  // Totals of an earlier day have nothing bought or sold today. What is held then stands as the
  // whole total, taken from the open position.
  if (IsOfEarlierDay(Position.Age)) {
    intraday = {};
    total = CarriedTotals();
  }
  // Has to be worked out before the members are overwritten below.
  const bool isSame = intraday == m_Intraday && total == m_Total &&
                      m_psPriceStatus == Position.tpPriceStatus && m_sqsQtdStatus == Position.sqsQtdStatus &&
                      m_dtLastTrade == Position.dtLastTrade;
  SetDayTotals(intraday, total);
  m_psPriceStatus = Position.tpPriceStatus;
  m_sqsQtdStatus = Position.sqsQtdStatus;
  m_dtLastTrade = Position.dtLastTrade;
  return !isSame;
}

// Ends what the finished list did not contain. Open position and day totals are judged apart, each
// by its own age, so one may go while the other stays.
void TRoteamentoBasicAsset::EndPositionList(const TPositionListEnd& End) {
  if (HasLaterEventThan(End.Begin)) return;
  // An empty list is as old as the login, but of its own day.
  const auto isGone = [&](const TPositionAge& told) {
    const int64_t day = m_Position.DayTold(told);
    return told.IsOlderThan(End.Begin.Age) || (day != 0 && day < m_Position.DayTold(End.Begin.Age));
  };
  if (isGone(m_LastTold.Age)) EndOpenPosition(End.Begin);
  if (!isGone(m_LastDailyTold)) return;
  // From here on day totals older than the list are outdated and cannot bring the cleared ones
  // back.
  m_LastDailyTold = End.Begin.Age;
  SetDayTotals({}, {});
  m_psPriceStatus = {};
  m_sqsQtdStatus = {};
  m_dtLastTrade = 0;
}

// While the broker was away the position may have gone by an event that no other one has.
bool TRoteamentoBasicAsset::HasLaterEventThan(const TToldPosition& List) const {
  return !IsPositionAwaited() && List.HasEarlierEventThan(m_LastTold);
}

// Passes an empty record through UpdateOpenPosition instead of clearing the members, so that
// fills, day totals and reference asset are dealt with as for a told position.
void TRoteamentoBasicAsset::EndOpenPosition(const TToldPosition& List) {
  AccountOpenPositionRec none;
  const TAccountDescription& account = GetAccountDesc();
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TRoteamentoBasicAsset.ClearAccountPosition : Ticker=", m_AssetID.ToString(),
                              " BrokerID=", account.nCorretoraID, " Conta=", account.strAccountID,
                              " WalletID=", account.nWalletID));
  }
  none.nBrokerID = account.nCorretoraID;
  none.strAccountID = account.strAccountID;
  none.strSubAccountID = account.strSubAccountID;
  none.AssetID = m_LastTold.ID.AssetID;
  none.nHedgeID = m_LastTold.ID.nHedgeID;
  // The last event number stays if the list goes on with the same numbering; with a new numbering
  // it begins again at -1.
  const int64_t event = List.Age.HasNumbersOf(m_LastTold.Age) ? m_LastTold.nEventID : -1;
  // With 40 as the last event here and 55 in the list, the empty record gets 55. Afterwards
  // m_LastTold goes back to 40, so that event 45 of this asset is not measured against 55.
  none.nLastEventID = std::max(event, List.nEventID);
  none.Age = List.Age;
  none.Age.nArrival = std::max(none.Age.nArrival, m_LastTold.Age.nArrival);
  // The fills ahead learn that the list lacks the position before UpdateOpenPosition reports the
  // change of quantity to them.
  m_FillsAhead.ListLacksPosition();
  UpdateOpenPosition(none);
  m_LastTold.nEventID = event;  // its next one may be lower than those of other assets
}

// Must come before a new set of custody lines, as AddPosition adds to what is there. The range in
// m_CustodyTold is left alone and goes on covering earlier sums.
void TRoteamentoBasicAsset::ClearPosition() {
  m_Custody = {.AssetID = m_AssetID};
  m_bInCustody = false;
}

// Recalculates the statistics when the lot carried over may have changed. If the bought total goes
// from 300 to 350 and the intraday part from 100 to 150, the lot is still 200 and nothing is
// recalculated.
void TRoteamentoBasicAsset::SetDayTotals(const TSideTotals& Intraday, const TSideTotals& Total) {
  const auto carried = [this] {
    return std::pair(SubtractWrapping(m_Total.nBuyQtd, m_Intraday.nBuyQtd),
                     SubtractWrapping(m_Total.nSellQtd, m_Intraday.nSellQtd));
  };
  const auto before = carried();
  // The quantities carried over can be equal while their price is not, so a new total beside
  // unchanged intraday figures counts as well. It is compared before the members are assigned.
  const bool isNewPrice = Intraday == m_Intraday && Total != m_Total;
  m_Intraday = Intraday;
  m_Total = Total;
  // They begin with what was carried over.
  if (carried() != before || isNewPrice) RecalcStatistics(LoggedStatistics());
}

void TRoteamentoBasicAsset::AddPosition(const KrellAccountPositionRec& Line) {
  m_bInCustody = true;
  using L = KrellAccountPositionRec;
  // Adds up these fields over all lines of the asset; a new quantity that is to be summed has to
  // be named in this list.
  for (int64_t L::*const quantity : {&L::nQtd, &L::nQtdDisp, &L::nQtdD1, &L::nQtdD2, &L::nQtdD3,
                                     &L::nQtdBlocked, &L::nQtdPending, &L::nQtdAlloc})
    m_Custody.*quantity = AddWrapping(m_Custody.*quantity, Line.*quantity);
  // Must follow the loop, since it uses the summed nQtdAlloc: with 30 and 20 allocated and 5
  // provisioned in the last line it is 55.
  m_Custody.nQtdProvision = AddWrapping(m_Custody.nQtdAlloc, Line.nQtdProvision);  // is no sum of its own
  // The range is widened after each line, so lines of 100 and 50 put both 100 and 150 into it.
  // HeldReadings uses it until a position is told.
  m_CustodyTold = {std::min(m_CustodyTold.first, m_Custody.nQtd),
                   std::max(m_CustodyTold.second, m_Custody.nQtd)};
  if (g_RoutingSettings.PositionType == TPositionType::ptCustody) FollowReference();
}

void TRoteamentoBasicAsset::DateChanged() {
  if (IsReplay()) return;
  m_dtRefToday = DatePartOf(m_Position.Clock());
  // Taken before the trades go, so that the log shows what the new day has changed.
  const auto statistics = LoggedStatistics();
  m_TradesToday.Clear();  // the account has those of earlier days
  m_OpenOperations.Clear();
  // What is held stays until the list of the new day lacks it. What was told before today was held before.
  const auto isOld = [&](TPositionAge& told) {
    // This writes into the remembered age itself, so the record counts as one of the day before in
    // later comparisons, too.
    if (told.dtServer == 0) told.dtServer = m_dtRefToday - 1;  // the server had not told its time yet
    return m_Position.DayTold(told) < DayOf(m_dtRefToday);
  };
  if (isOld(m_LastDailyTold)) {
    m_Intraday = {};
    m_Total = CarriedTotals();
  }
  // The age is tested first on purpose of its side effect: it gets its date even if no position is
  // open.
  if (isOld(m_LastTold.Age) && m_OpenPosition) {
    m_OpenPosition->apIntraday = {.Side = TKrellOrderSide::Unknown};
    if (!HasPosition(*m_OpenPosition)) m_OpenPosition.reset();
  }
  m_curTodayBrokerage = m_curTodayOrdersServer = {};
  // Comes after the totals are set, because the lot carried over into the new day is derived from
  // them.
  RecalcStatistics(statistics);
  FollowReference();
}

// Results

std::optional<TPositionResult> TRoteamentoBasicAsset::GetOpenResult(
    TPositionType ptPositionType, const TAssetIdentifier* AssetIDRef) const {
  return CalculateOpenResult(ResolvePositionType(ptPositionType), AssetIDRef);
}

std::optional<TPositionResult> TRoteamentoBasicAsset::GetDailyResult(
    TPositionType ptPositionType, std::string_view strConversionCoin,
    const TAssetIdentifier* AssetIDRef) const {
  // A position type without a day has no daily result, which differs from a result of zero.
  if (!HasDay(ResolvePositionType(ptPositionType))) return std::nullopt;
  const TTradedAsset* asset = Asset();
  // A forward is judged by the share behind it, so the date of that share's quote decides below.
  if (const TTradedAsset* const share = asset ? GetShareOfForward(*asset) : nullptr) asset = share;
  // A price of an earlier session says nothing of today.
  const bool hasSessions = m_AssetID.nBolsa == 'B' || m_AssetID.nBolsa == 'F';
  if (asset && hasSessions && CompareTruncatedDays(asset->Quote().Day().dtDate, GetSynchronizedNow()) < 0) {
    return std::nullopt;
  }
  TCurrencyConvertResult ccrRes{};
  return CalculateDailyResult(ResolvePositionType(ptPositionType), strConversionCoin, ccrRes, AssetIDRef);
}

bool TRoteamentoBasicAsset::AreResultsFollowed() const {
  const IRoutingEvents* const events = g_RoutingEvents;
  return events && events->HasFinancialSubscribers();
}

bool TRoteamentoBasicAsset::IsPriceTold(const TTradedAsset&, bool bHeld) {
  IRoutingEvents* const events = g_RoutingEvents;
  // An asset without a position is still followed if it has orders, unless the settings restrict
  // the view to assets with a position.
  return bHeld || (!g_RoutingSettings.ShowOnlyPositonAsset && events &&
                   events->GetAssetOrderNumber(m_AssetID, GetAccountDesc(), TKrellOrderSide::Unknown) != 0);
}

void TRoteamentoBasicAsset::AssetCotationChange(const TTradedAsset& Quoted) {
  const bool isHeld = HasAnyPosition();
  // The position learns of the price in any case; the conditions below concern just the request
  // for a new financial result.
  m_Position.OnPriceChange(*this, isHeld);
  const IRoutingEvents* const events = g_RoutingEvents;
  if (!events || !AreResultsFollowed() || events->IsHeavyLoading()) return;
  if (IsPriceTold(Quoted, isHeld)) RequestFinancialResultUpdate();
}

TFinancialResultChangeType TRoteamentoBasicAsset::ResultChangeType() const {
  using enum TPositionType;
  // Consolidated comes first, then intraday, then custody. With nothing held both are reported, so
  // that a closed position is refreshed as well.
  if (HasOpenPosition(ptConsolidated)) return TFinancialResultChangeType::frcBoth;
  if (HasOpenPosition(ptIntraday)) return TFinancialResultChangeType::frcIntraday;
  return HasOpenPosition(ptCustody) ? TFinancialResultChangeType::frcCustody
                                    : TFinancialResultChangeType::frcBoth;
}

void TRoteamentoBasicAsset::RequestFinancialResultUpdate() {
  IRoutingEvents* const events = g_RoutingEvents;
  // While m_bHasSendUpdate is set, further requests end here, so a burst of quotes leads to one
  // update. The events are tested first, so the flag is not set when there is nobody to inform.
  if (!events || std::exchange(m_bHasSendUpdate, true)) return;
  events->SafeAddUpdateFinancialResult(
      {.AssetID = m_AssetID, .AccDesc = GetAccountDesc(), .nHedgeID = m_nHedgeID});
}

// Brokerage

Currency TRoteamentoBasicAsset::GetDailyBrokerage(TPositionType ptPositionType) const {
  return ResolvePositionType(ptPositionType) == TPositionType::ptCustody ? Currency{} : m_curTodayBrokerage;
}

// First step of a recount. With bOperations the open operations are built anew; without it they
// stay and Recount refreshes their brokerage.
void TRoteamentoBasicAsset::BeginRecount(bool bOperations) {
  if (bOperations) {
    m_OpenOperations.Clear();
    // The lot carried over goes in before the orders of the recount, as it was held before them.
    if (ComputesBrokerage()) AddCustodyOperation();
    if (IsOfWallet() && g_bLogRotOptional) {
      LogRotOptional(RecordText("TRoteamentoBasicAsset.ZeroDailyBrokerage: AssetID=", m_AssetID.ToString(),
                                " Current=", m_curTodayBrokerage));
    }
  }
  // The sums start from zero because Recount adds the full brokerage of each order.
  if (ComputesBrokerage()) m_curTodayBrokerage = m_curTodayOrdersServer = {};
}

// What was held before today; short positions are negative.
int64_t TRoteamentoBasicAsset::CarriedOver() const {
  if (g_RoutingSettings.PositionType != TPositionType::ptConsolidated) return 0;
  const int64_t bought = SubtractWrapping(m_Total.nBuyQtd, m_Intraday.nBuyQtd);
  // With 300 bought in total and 100 of them today the result is 200. If nothing bought remains,
  // 500 sold in total and 200 today give -300. A negative remainder counts as 0.
  return bought > 0 ? bought : -std::max<int64_t>(SubtractWrapping(m_Total.nSellQtd, m_Intraday.nSellQtd), 0);
}

void TRoteamentoBasicAsset::AddCustodyOperation() {
  const int64_t carried = CarriedOver();
  if (carried == 0) return;
  const TTradedAsset* const asset = GetAssetRef(TPositionType::ptUndefined);
  // The lot is entered at the last close, or at 0 if the asset is not known, and dated with the
  // reference day.
  m_OpenOperations.AddCustody(carried > 0 ? TKrellOrderSide::Buy : TKrellOrderSide::Sell, std::abs(carried),
                              asset ? GetLastClose(*asset) : 0, m_dtRefToday);
}

void TRoteamentoBasicAsset::LogUnknownCustody() const {
  const int64_t carried = std::abs(CarriedOver());
  // Logged when there is open brokerage and the quantity carried over differs from custody, for
  // instance 200 against 150.
  if (m_curOpenBrokerage.raw == 0 || carried == 0 || carried == std::abs(m_Custody.nQtd)) return;
  LogRotOptional(RecordText(ClassName(), ".RecalcOpenBrokerage : AssetID=", m_AssetID.ToString(),
                            " OrdersOnOpenOperations=", m_OpenOperations.Count(), " OpenBrokerage=",
                            m_curOpenBrokerage, " QtdCustodia=", m_Custody.nQtd, " QtdSaldo=", carried));
}

std::string_view TRoteamentoBasicAsset::ClassName() const {
  return IsOfWallet() ? "TRoteamentoWalletAsset" : "TRoteamentoAccountAsset";
}

void TRoteamentoBasicAsset::Recount(const TRoteamentoOrder& Order, bool bOperations) {
  if (!ComputesBrokerage()) return;
  const Currency brokerage = Order.Brokerage();
  m_curTodayBrokerage.raw += brokerage.raw;
  if (Order.IsServerBrokerage()) m_curTodayOrdersServer.raw += brokerage.raw;
  // An order that has not traded can still have brokerage, which is why this test comes after the
  // sums.
  if (Order.TradedQtd() == 0) return;
  if (bOperations) {
    // The quantity traded before is given as 0, since BeginRecount has emptied the operations and
    // the whole order is new to them.
    m_OpenOperations.Update(Order, Order.TradedQtd(), 0, brokerage);
  } else {
    m_OpenOperations.RefreshBrokerage(Order, brokerage);
  }
}

void TRoteamentoBasicAsset::EndRecount(bool bOperations) {
  if (!ComputesBrokerage()) {
    // Where brokerage is not computed here, the steps before left the sums of today untouched, and
    // the figures of the server are taken instead.
    TakeServerBrokerage();
    return;
  }
  // Can be read only now, after the orders have gone through Recount and the operations are
  // complete.
  m_curOpenBrokerage = m_OpenOperations.Brokerage();
  if (bOperations) {
    LogUnknownCustody();
  } else if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TRoteamentoBasicAsset.RefreshBrokerage   : AssetID=", m_AssetID.ToString(),
                              " OrdersOnOpenOperations=", m_OpenOperations.Count(), " OpenBrokerage=",
                              m_curOpenBrokerage, " TodayBrokerage=", m_curTodayBrokerage));
  }
}

}  // namespace kestro
