/*
 * Keeps the assets of one account's position, hands orders, fills and the server's position
 * reports to the right one, and adds up results and trade statistics over them. An asset is owned
 * by m_dctAssets under its balance asset ID, while m_dctNames holds plain pointers to it by the
 * name it was first asked for; both must stay in step when an asset moves. GetAsset makes an asset
 * that is lacking, GetBasicAsset only looks. After a login AwaitPositions starts the wait and the
 * end of a position list ends it; in between IsOld tells callers that the figures may be outdated.
 * Brokerage and operations are counted anew from the account's orders in Recount.
 */
#include "routing/positions/RoteamentoBasicPositionU.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "dataload/IDataLoader.h"
#include "logging/LogU.h"
#include "marketdata/IReplayManager.h"
#include "records/RecordText.h"
#include "reference/CustomAfterDateManagerU.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/client/IKrellSession.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/OrderListU.h"
#include "routing/orders/RoutingLock.h"
#include "routing/positions/IPositionAccount.h"
#include "routing/positions/RoteamentoBasicAssetU.h"
#include "routing/rules/RoutingAssets.h"

namespace kestro {

// Keeps the money and just one further measure: points for futures, pips for forex, percent for
// the rest. A futures result of 100 points and 2 percent keeps the 100 points alone, so that sums
// over assets do not mix measures.
TPositionResult InItsUnit(const TRoteamentoBasicAsset& asset, const TPositionResult& result) {
  TPositionResult placed{{result.dResult, result.dResultRS}};
  if (IsFuturesAssetID(asset.AssetID())) {
    placed.dResultPt = result.dResultPt;
  } else if (IsForexAsset(asset.Asset())) {
    placed.dResultPip = result.dResultPip;
  } else {
    placed.dResultPerc = result.dResultPerc;
  }
  return placed;
}

namespace {

// Percentages are added as they are, without weights: 2 and 3 percent give 5.
void Add(TPositionResult& sum, const TPositionResult& result) {
  sum.dResult += result.dResult;
  sum.dResultRS += result.dResultRS;
  sum.dResultPt += result.dResultPt;
  sum.dResultPerc += result.dResultPerc;
  sum.dResultPip += result.dResultPip;
}

}  // namespace

// Defined here, where the asset type is complete: the unique_ptr in m_dctAssets needs that to
// delete.
TRoteamentoBasicPosition::~TRoteamentoBasicPosition() = default;

// Loading may already correct a time limit, then save and send it, so the account description must
// be usable by now.
void TRoteamentoBasicPosition::Init() {
  LoadControlRisk();
  LogRiskConfig();
}

// Assets

TAssetIdentifier TRoteamentoBasicPosition::GetBalanceAssetID(const TAssetIdentifier& AssetID) const {
  // The answer for one name can change in time. CheckBalanceAsset notices that and MoveAsset
  // follows it.
  return GetAssetIDSaldo(GetRoutingAssetID(AssetID), GetAccDesc().bCorretoraIsNewTest);
}

// Looks by the present balance ID, then by name, then among the names about to move. Null if none
// fits; nothing is made, so it suits callers that only ask.
TRoteamentoBasicAsset* TRoteamentoBasicPosition::GetBasicAsset(const TAssetIdentifier& AssetID,
                                                               int32_t nHedgeID) const {
  const TAssetHedgeIdentifier key{GetBalanceAssetID(AssetID), nHedgeID};
  if (const auto* const found = m_dctAssets.Find(key)) return found->get();
  // Names lead to assets without a hedge ID only.
  if (nHedgeID != 0) return nullptr;
  // The balance ID of this name may have changed while its asset still stands under the old one.
  const auto named = m_dctNames.find(AssetID);
  if (named != m_dctNames.end()) return named->second;
  // If A is about to move from X to Y, a question for another name of Y must find A's asset;
  // otherwise GetAsset would make a second one under Y. Every name in m_lstMoving has to be in
  // m_dctNames, or at() throws.
  const auto moving = std::ranges::find_if(
      m_lstMoving, [&](const TAssetIdentifier& name) { return GetBalanceAssetID(name) == key.AssetID; });
  return moving != m_lstMoving.end() ? m_dctNames.at(*moving) : nullptr;
}

// Null if the balance ID has no ticker or MakeAsset gives nothing, so callers have to check.
TRoteamentoBasicAsset* TRoteamentoBasicPosition::GetAsset(const TAssetIdentifier& AssetID) {
  if (TRoteamentoBasicAsset* const known = GetBasicAsset(AssetID, 0)) return known;
  TAssetHedgeIdentifier key = TAssetHedgeIdentifier::FromAssetID(GetBalanceAssetID(AssetID));
  if (key.AssetID.strTicker.empty()) return nullptr;
  std::unique_ptr<TRoteamentoBasicAsset> made = MakeAsset(key.AssetID);
  if (!made) return nullptr;
  TRoteamentoBasicAsset& asset = *m_dctAssets.Add(std::move(key), std::move(made));
  // Entered before Init, so that a lookup made during it finds this asset instead of making
  // another. The pointer stays good when the dictionary grows, as the asset itself lives on the
  // heap.
  m_dctNames[AssetID] = &asset;
  asset.Init(AssetID);
  return &asset;
}

// Only asks for the move, through the routing events; MoveAsset does it later. Until then
// m_lstMoving keeps the same name from being reported twice.
void TRoteamentoBasicPosition::CheckBalanceAsset(const TRoteamentoBasicAsset& Asset) {
  const TAssetIdentifier& name = Asset.Name();
  IRoutingEvents* const events = g_RoutingEvents;
  if (!events || GetBalanceAssetID(name) == Asset.AssetID() || std::ranges::count(m_lstMoving, name) > 0)
    return;
  // Noted before the event goes out, so that a MoveAsset that follows at once finds the name and
  // removes it.
  m_lstMoving.push_back(name);
  events->MovePosition({.AssetID = name, .AccDesc = GetAccDesc()});
}

// Puts the asset of this name under its present balance ID, merging it with one that is already
// there.
void TRoteamentoBasicPosition::MoveAsset(const TAssetIdentifier& AssetID) {
  // Taken off even if nothing moves below, or a later change of this name would go unreported.
  std::erase(m_lstMoving, AssetID);
  const auto named = m_dctNames.find(AssetID);
  if (named == m_dctNames.end()) return;
  const TAssetHedgeIdentifier from{named->second->AssetID(), 0}, to{GetBalanceAssetID(AssetID), 0};
  // The balance ID may have changed back since the move was asked for.
  if (to == from || to.AssetID.strTicker.empty()) return;
  LogRoteamento("TRoteamentoBasicPosition.MoveAsset : " + GetAccDesc().ToLogString() +
                " From=" + from.AssetID.ToString() + " To=" + to.AssetID.ToString());
  // Relies on a named asset standing under its own AssetID with hedge ID 0. It is taken out before
  // the entry is removed, which would otherwise destroy it.
  std::unique_ptr<TRoteamentoBasicAsset> moving = std::move(*m_dctAssets.Find(from));
  m_dctAssets.Remove(from);
  // With nothing under the new ID the same object goes there, and the pointers in m_dctNames stay
  // right. Otherwise the one already there takes over.
  std::unique_ptr<TRoteamentoBasicAsset>* there = m_dctAssets.Find(to);
  if (!there) {
    moving->MoveTo(to.AssetID);
    there = &m_dctAssets.Add(to, std::move(moving));
  } else {
    (*there)->TakeOver(*moving);
    // The old asset dies at the end of this method, so each name that still points to it is led to
    // the one that took over.
    for (auto& [name, asset] : m_dctNames) {
      if (asset == moving.get()) asset = there->get();
    }
  }
  const TRoteamentoBasicAsset* const moved = there->get();
  // Last, because the recount finds assets through the dictionaries changed above.
  RecountOrders([moved](const TRoteamentoBasicAsset& asset) { return &asset == moved; });
}

// Orders

void TRoteamentoBasicPosition::ForEachOrder(bool bReplay,
                                            const std::function<void(const TRoteamentoOrder&)>& visit) const {
  const IPositionAccount* const account = FindAccount();
  if (!account) return;
  for (const TRoteamentoOrder& order : account->PositionOrders(bReplay).Orders()) {
    if (Owns(order)) visit(order);
  }
}

void TRoteamentoBasicPosition::AddFills(const TAssetIdentifier& AssetID, const std::vector<TFill>& lstFills) {
  // An empty list returns before GetAsset, so it makes no asset.
  TRoteamentoBasicAsset* const asset = lstFills.empty() ? nullptr : GetAsset(AssetID);
  if (asset) asset->AddFills(lstFills);
}

// The asset of the order is made if it is lacking. An order in A that cancels orders in B is told
// to both: A gets the update, B only the cancelling.
void TRoteamentoBasicPosition::UpdateOrder(const TRoteamentoOrder& Order, Currency curOldBrokerage,
                                           bool bUpdateFull) {
  if (TRoteamentoBasicAsset* const asset = GetAsset(Order.AssetID()))
    asset->UpdateOrder(Order, curOldBrokerage, bUpdateFull);
  const TAssetIdentifier& canceling = Order.CancelingAssetID();
  if (canceling.strTicker.empty() || canceling == Order.AssetID()) return;
  if (TRoteamentoBasicAsset* const asset = GetAsset(canceling)) asset->UpdateCancelOrders(Order);
}

void TRoteamentoBasicPosition::DeleteOrder(const TRoteamentoOrder& Order, bool bRemoveZeroOrder) {
  // Looked up only: an order that goes away is no reason to make an asset.
  if (TRoteamentoBasicAsset* const asset = GetBasicAsset(Order.AssetID(), 0))
    asset->DeleteOrder(Order, bRemoveZeroOrder);
}

// Takes the last trade of each asset, which relies on TodayTrades being in order of time. Replays
// do not count; 0 means no trade today.
TDateTime TRoteamentoBasicPosition::GetLastOrderTraded() const {
  TDateTime last = 0;
  ForEachAsset([&](const TRoteamentoBasicAsset& asset) {
    const auto trades = asset.TodayTrades().All();
    if (!asset.IsReplay() && !trades.empty()) last = std::max(last, trades.back().dtDate);
  });
  return last;
}

bool TRoteamentoBasicPosition::CanZeroPosition(const TAssetIdentifier& AssetID, int32_t nHedgeID,
                                               std::string& strMessage, TPositionType ptPositionType,
                                               double dPrice) const {
  if (const TRoteamentoBasicAsset* const asset = GetBasicAsset(AssetID, nHedgeID))
    return asset->CanZeroPosition(strMessage, ptPositionType, dPrice);
  strMessage = TTranslator::Translate("RoteamentoAccountPositionU", "ErrorNoOperations");
  return false;
}

void TRoteamentoBasicPosition::AddZeroPositionOrder(const TRoteamentoOrder& Order) {
  if (TRoteamentoBasicAsset* const asset = GetBasicAsset(Order.AssetID(), 0))
    asset->AddZeroPositionOrder(Order);
}

void TRoteamentoBasicPosition::ClearZeroOrders(bool /*bPasswordError*/) {
  ForEachAsset([](TRoteamentoBasicAsset& asset) { asset.ClearCancelThenZero(); });
}

// Server

// Hosts are let in after each.
template <class Call>
void TRoteamentoBasicPosition::VisitAssets(Call&& call) {
  // Goes by index and reads the count anew each round, since whoever is let in may change the
  // dictionary and leave an iterator dangling. For the same reason no reference to an asset should
  // be kept from one round to the next.
  for (size_t i = 0; i < m_dctAssets.Count(); ++i) {
    call(*m_dctAssets.GetValueByIndex(i));
    g_RoutingLock.LetOthersIn();
  }
}

void TRoteamentoBasicPosition::AwaitPositions() {
  // Both are set before the visit, during which others get in and may already ask IsOld.
  m_ClockAwaited = platform::BootClock::now();
  m_nLoginAwaited = g_nRoutingLogin;
  VisitAssets([](TRoteamentoBasicAsset& asset) { asset.AwaitPosition(); });
}

void TRoteamentoBasicPosition::PositionsCame(uint64_t nLogin) {
  VisitAssets([](TRoteamentoBasicAsset& asset) { asset.PositionsCame(); });
  // Unless the positions had come before, the patience that ArePricesAwaited grants starts here.
  if (!HavePositionsCome()) m_ClockPrices = platform::BootClock::now();
  m_ClockAwaited = platform::kNever;  // before that nothing is closed
  m_nLoginAwaited = nLogin;           // the line may have been lost meanwhile
}

// With an AnswerTime of 10 seconds this holds for 20 seconds after Asked. kNever stands for no
// wait at all.
bool TRoteamentoBasicPosition::IsWithinPatience(platform::BootTime Asked) {
  const auto patience = 2 * AnswerTime.load();  // it is asked twice
  return Asked != platform::kNever && platform::BootClock::now() - Asked < patience;
}

// The line has just been lost, and nobody has called AwaitPositions yet: that waits behind other reports.
bool TRoteamentoBasicPosition::IsOfOldLogin(const TRoteamentoBasicAsset* Asset) const {
  // If login 5 was awaited and the line is back with login 6, the figures are old until
  // AwaitPositions notes 6, this asset is told something in 6, or the patience runs out.
  const uint64_t login = g_nRoutingLogin;
  if (m_nLoginAwaited == login || (Asset && Asset->WasToldIn(login))) return false;
  return IsWithinPatience(g_ClockRoutingLogin);
}

bool TRoteamentoBasicPosition::AreOrdersAwaited() const {
  const IPositionAccount* const account = FindAccount();
  return account && account->AreOrdersAwaited();
}

// With an asset, only its own position has to have come; without one, those of the whole account.
// Orders awaited make either old. strMessage is written only when the answer is true.
bool TRoteamentoBasicPosition::IsOld(const TRoteamentoBasicAsset* Asset, std::string& strMessage) const {
  const bool isOld = IsOfOldLogin(Asset) || (ArePositionsAwaited() && (!Asset || Asset->IsPositionAwaited()));
  if (!isOld && !AreOrdersAwaited()) return false;
  strMessage = TTranslator::Translate("RoteamentoBasicAssetU", "ErrorPositionOld");
  return true;
}

namespace {

// Positions in replays mean nothing once the replay is over.
bool IsOver(const TRoteamentoBasicAsset& asset) {
  // Copied once, so that the check and the call go to the same manager even if the global changes
  // in between.
  const IReplayManager* const replays = g_ReplayManager;
  return asset.IsReplay() && (!replays || !replays->HasActiveReplay(asset.AssetID(), false));
}

}  // namespace

// rrFail also means that nothing has changed, that the asset could not be made or that its replay
// is over, so it need not be an error.
TRotResultType TRoteamentoBasicPosition::UpdateDailyPosition(const AccountTotalPositionRec& Position) {
  TRoteamentoBasicAsset* const asset = GetAsset(Position.AssetID);
  const bool hasChanged = asset && !IsOver(*asset) && asset->UpdateDailyPosition(Position);
  return hasChanged ? TRotResultType::rrSucess : TRotResultType::rrFail;
}

TRotResultType TRoteamentoBasicPosition::UpdateOpenPosition(const AccountOpenPositionRec& Position) {
  TRoteamentoBasicAsset* const asset = GetAsset(Position.AssetID);
  const bool hasChanged = asset && !IsOver(*asset) && asset->UpdateOpenPosition(Position);
  return hasChanged ? TRotResultType::rrSucess : TRotResultType::rrFail;
}

void TRoteamentoBasicPosition::PositionListCame(const TPositionListEnd& End) {
  for (const bool isReplay : {false, true}) {
    // The flag is the index: 0 for real positions, 1 for replays. A list that covers both is noted
    // twice.
    if (End.IsOf(isReplay)) m_LastLists[isReplay] = End.Begin;
  }
}

void TRoteamentoBasicPosition::EndPositionList(const TPositionListEnd& End) {
  PositionListCame(End);
  VisitAssets([&](TRoteamentoBasicAsset& asset) {
    if (End.IsOf(asset.IsReplay())) asset.EndPositionList(End);
  });
  const uint64_t login = End.Begin.Age.nLogin;
  // Asked after the visit, during which the login may have changed. A list from an earlier login
  // does not end the wait of the present one.
  if (End.IsOf(false) && login == g_nRoutingLogin) PositionsCame(login);
}

// Open means that the quantities bought and sold differ: 5 and 3 are open, 5 and 5 are closed.
bool TRoteamentoBasicPosition::HasAnyOpenPosition() const {
  return std::ranges::any_of(m_dctAssets.Values(), [](const auto& asset) {
    return asset->GetBuyQtdDaily(TPositionType::ptUndefined) !=
           asset->GetSellQtdDaily(TPositionType::ptUndefined);
  });
}

TDateTime TRoteamentoBasicPosition::Clock() const {
  const IAccountBroker* const broker = GetCorretora();
  return broker ? broker->Clock() : Now();
}

// 0 if the day cannot be told, for want of a broker or of a server time.
int64_t TRoteamentoBasicPosition::DayTold(const TPositionAge& Age) const {
  const IAccountBroker* const broker = GetCorretora();
  return broker && Age.dtServer != 0 ? DayOf(broker->ClockAt(Age.dtServer)) : 0;
}

// The earliest opening among exchange 'F' and those of the assets kept here: with 9:00 for 'F' and
// 10:00 for another it is 9:00. Without session data it is 0. In a replay at 10:00 it is 9:59, an
// opening already past.
TDateTime TRoteamentoBasicPosition::GetLimitMarketTime() const {
  constexpr double kMinute = 1.0 / 1'440;
  const TDateTime now = GetSynchronizedNow();
  const IReplayManager* const replays = g_ReplayManager;
  // Only accounts with a wallet, or those of a test broker, go by a running replay.
  const bool canReplay = GetAccDesc().nWalletID != 0 || GetBrokerIsTest();
  if (canReplay && replays && replays->HasActiveReplay()) return now - kMinute;  // there it is open
  const IDataLoader* const loader = g_DataLoader;
  const TCustomAfterDateManager* const sessions = loader ? loader->Sessions() : nullptr;
  if (!sessions) return 0;
  const auto opening = [&](uint8_t exchange) {
    TMarketSession session;
    sessions->GetSession(now, exchange, session, {});
    return session.dtStart;
  };
  TDateTime first = opening('F');
  ForEachAsset(
      [&](const TRoteamentoBasicAsset& held) { first = std::min(first, opening(held.AssetID().nBolsa)); });
  return first;
}

void TRoteamentoBasicPosition::DateChanged() {
  const TAccountDescription& who = GetAccDesc();
  LogRotOptional(RecordText("TRoteamentoBasicPosition.DateChanged: BrokerID=", who.nCorretoraID,
                            " AccountID=", who.strAccountID, " SubAccountID=", who.strSubAccountID,
                            " WalletID=", who.nWalletID));
  ForEachAsset([](TRoteamentoBasicAsset& asset) { asset.DateChanged(); });
  RefreshBrokerage();
  // The best result starts at 0, not at the first result of the day: at -100 the draw-down is
  // already 100.
  m_dMaxTotal = 0;
  // Makes each warning due again, as TakeProximityWarning gives it once a day.
  m_crLocalRiskCfg.wpWarnProximity = {};
  const IRoutingEvents* const events = g_RoutingEvents;
  // Without a block dtControlTime is 0 and this holds too, but ClearBlock then returns at once.
  // With one, server time is needed, as in EndBlock.
  const bool isOver = CompareTruncatedDays(Clock(), m_crLocalRiskCfg.dtControlTime) > 0;
  if (isOver && events && events->HasServerTime()) ClearBlock(true);
}

// Results

std::optional<TPositionValue> TRoteamentoBasicPosition::GetCustodyValue() const {
  // Stays empty until some asset has a value, which keeps "unknown" apart from a sum of 0. An
  // asset without one is passed over, and futures are left out.
  std::optional<TPositionValue> sum;
  ForEachAsset([&](const TRoteamentoBasicAsset& asset) {
    if (IsFuturesAssetID(asset.AssetID())) return;
    const auto value = asset.GetActualValuePosition(TPositionType::ptCustody);
    if (!value) return;
    if (!sum) sum.emplace();
    sum->dResult += value->dResult;
    sum->dResultRS += value->dResultRS;
  });
  return sum;
}

namespace {

// No value if the asset is null or has none; otherwise the value in the asset's own measure.
template <class Result>
std::optional<TPositionResult> ResultOf(const TRoteamentoBasicAsset* asset, Result&& result) {
  const std::optional<TPositionResult> value = asset ? result(*asset) : std::nullopt;
  return value ? std::optional(InItsUnit(*asset, *value)) : std::nullopt;
}

// Assets with 50, no value and -20 give 30; if none has a value, sum stays empty.
template <class Result>
void AddResultOf(std::optional<TPositionResult>& sum, const TRoteamentoBasicAsset& asset, Result&& result) {
  const auto value = ResultOf(&asset, result);
  if (!value) return;
  if (!sum) sum.emplace();
  Add(*sum, *value);
}

std::optional<TPositionResult> CustodyResult(const TRoteamentoBasicAsset& asset) {
  return asset.GetOpenResult(TPositionType::ptCustody);
}
std::optional<TPositionResult> OpenResult(const TRoteamentoBasicAsset& asset) {
  return asset.GetOpenResult(TPositionType::ptUndefined);
}
std::optional<TPositionResult> DailyResult(const TRoteamentoBasicAsset& asset) {
  return asset.GetDailyResult(TPositionType::ptUndefined);
}

}  // namespace

// Takes in every asset, while the open and the daily sums ask CountsInResults first.
std::optional<TPositionResult> TRoteamentoBasicPosition::GetCustodyResult() const {
  std::optional<TPositionResult> sum;
  ForEachAsset([&](const TRoteamentoBasicAsset& asset) { AddResultOf(sum, asset, CustodyResult); });
  return sum;
}

std::optional<TPositionResult> TRoteamentoBasicPosition::GetOpenResult() const {
  std::optional<TPositionResult> sum;
  ForEachAsset([&](const TRoteamentoBasicAsset& asset) {
    if (CountsInResults(asset)) AddResultOf(sum, asset, OpenResult);
  });
  return sum;
}

std::optional<TPositionResult> TRoteamentoBasicPosition::GetDailyResult() const {
  std::optional<TPositionResult> sum;
  ForEachAsset([&](const TRoteamentoBasicAsset& asset) {
    if (CountsInResults(asset)) AddResultOf(sum, asset, DailyResult);
  });
  return sum;
}

// For one asset CountsInResults is not asked, so its result may be one that the sums leave out.
std::optional<TPositionResult> TRoteamentoBasicPosition::GetCustodyResult(
    const TAssetIdentifier& AssetID) const {
  return ResultOf(GetBasicAsset(AssetID, 0), CustodyResult);
}

std::optional<TPositionResult> TRoteamentoBasicPosition::GetOpenResult(
    const TAssetIdentifier& AssetID) const {
  return ResultOf(GetBasicAsset(AssetID, 0), OpenResult);
}

std::optional<TPositionResult> TRoteamentoBasicPosition::GetDailyResult(
    const TAssetIdentifier& AssetID) const {
  return ResultOf(GetBasicAsset(AssetID, 0), DailyResult);
}

// Brokerage

void TRoteamentoBasicPosition::RefreshBrokerage() {
  // An empty function means all assets, and false leaves their operations out of the recount.
  Recount(false, nullptr);
  LogRiskConfig();
}

void TRoteamentoBasicPosition::RecountOrders(
    const std::function<bool(const TRoteamentoBasicAsset&)>& isMeant) {
  Recount(true, isMeant);
}

// Runs in three steps: the assets meant begin, each order is handed to its asset, then the same
// assets end.
void TRoteamentoBasicPosition::Recount(bool bOperations,
                                       const std::function<bool(const TRoteamentoBasicAsset&)>& isMeant) {
  // Chosen once, so that exactly those that began are ended.
  std::unordered_set<const TRoteamentoBasicAsset*> meant;
  ForEachAsset([&](TRoteamentoBasicAsset& asset) {
    if (isMeant && !isMeant(asset)) return;
    meant.insert(&asset);
    asset.BeginRecount(bOperations);
  });
  if (meant.empty()) return;
  std::unordered_map<TAssetIdentifier, TRoteamentoBasicAsset*> assets;  // null for those that are not meant
  const auto count = [&](const TRoteamentoOrder& order) {
    // An order without fills counts only if the server gave its brokerage.
    if (order.TradedQtd() == 0 && !order.IsServerBrokerage()) return;
    // Each asset ID is looked up once, however many orders it has. Two IDs of one asset get an
    // entry each, with the same pointer.
    const auto [found, isNew] = assets.try_emplace(order.AssetID());
    if (isNew) {
      TRoteamentoBasicAsset* const asset = GetBasicAsset(order.AssetID(), 0);
      // Also false for the null of an unknown asset, whose orders are then passed over.
      if (meant.contains(asset)) found->second = asset;
    }
    if (found->second) found->second->Recount(order, bOperations);
  };
  ForEachOrder(false, count);
  ForEachOrder(true, count);
  ForEachAsset([&](TRoteamentoBasicAsset& asset) {
    if (meant.contains(&asset)) asset.EndRecount(bOperations);
  });
}

// Statistics

namespace {

// Adds up one field of the statistics over all assets that are not in a replay, whose trades must
// not count towards the limits.
template <class Position>
int32_t SumOf(const Position& position, int32_t TTradeStatistics::*value) {
  int32_t sum = 0;
  position.ForEachAsset([&](const TRoteamentoBasicAsset& asset) {
    if (!asset.IsReplay()) sum += asset.Statistics().*value;
  });
  return sum;
}

}  // namespace

int32_t TRoteamentoBasicPosition::ConsecutiveGain() const {
  return SumOf(*this, &TTradeStatistics::nConsecutiveGain);
}
// Runs are added across assets, not followed in order of time: 2 losses in one and 1 in another
// give 3. With a limit of 4 that is when TakeProximityWarning warns.
int32_t TRoteamentoBasicPosition::ConsecutiveLoss() const {
  return SumOf(*this, &TTradeStatistics::nConsecutiveLoss);
}
// With an operation limit of 10, the warning comes at a sum of 9.
int32_t TRoteamentoBasicPosition::TotalNumberTrades() const {
  return SumOf(*this, &TTradeStatistics::nNumberTrades);
}

}  // namespace kestro
