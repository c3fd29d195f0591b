/*
 * Shares the indicators of one asset among those who show them and hands them what the calculation
 * thread produces. A request is matched first with the indicators in use, then with those waiting
 * for release, and only then is a new one made and requested under a fresh ID. Results come back
 * with that ID, and the class of the indicator decides which kinds it takes. An indicator without
 * subscribers moves to the waiting list, where it can still be found, until a later tick destroys
 * it. The settlement price has its own small object, which keeps its request open only while
 * somebody subscribes.
 */
#include "indicators/AssetIndicatorManagerU.h"

#include <fmt/format.h>

#include <algorithm>
#include <tuple>
#include <utility>

#include "assets/AssetU.h"
#include "calc/IDataManager.h"
#include "dataload/IDataLoader.h"
#include "indicators/ProfileDataU.h"
#include "indicators/StrategyDataU.h"
#include "logging/LogU.h"
#include "records/IndicatorCatalogue.h"
#include "series/DataSerieUtilsU.h"

namespace kestro {
namespace {

constexpr int64_t kKeepReleased = 60'000'000'000;  // ns

// Incremented before use, so the first ID is 1. The calculation side takes IDs from 10,000,000 on
// as its own, so these have to stay below that.
constinit int32_t g_nLastMainID = 0;  // of all assets, on the connector thread

// Picks the series whose progress restarts when only the after-market is reset. Trade counts from
// an offset of 2: with 1 it is false, with 2 true.
bool HasAfterMarket(const TDataSerieIdentifier& id) {
  using enum TDataSerieLevel;
  constexpr TDataSerieLevel levels[] = {Minute, Aggressor, Lot, Tick, Inversion, Qtd, VarInv};
  return (id.Level == Trade && id.Offset > 1) || std::ranges::find(levels, id.Level) != std::end(levels);
}

// For the results that this kind of indicator has.
std::unique_ptr<TIndicatorData> MakeIndicatorData(RequestSerieRec request, const TAsset& asset) {
  using enum IndicatorType;
  // The class chosen here decides which results arrive, since Take() tests it with a dynamic_cast.
  // The default class gets only the kinds whose receiver is a member of TIndicatorData itself.
  switch (request.itpIndicator) {
    case itVolumeProfile:
      return std::make_unique<TVolumeProfileData>(std::move(request), asset);
    case itTPOProfile:
      return std::make_unique<TTPOProfileData>(std::move(request), asset);
    case itCandleAgressor:
      return std::make_unique<TCandleAgressorData>(std::move(request), asset);
    case itTradeDetectorPrice:
      return std::make_unique<TTradeDetectorData>(std::move(request), asset);
    case itBoletada:
      return std::make_unique<TBoletadaData>(std::move(request));
    case itPowerMeter:
      return std::make_unique<TPowerMetersData>(std::move(request));
    case itAgentAsset:
      return std::make_unique<TAgentAssetData>(std::move(request));
    case itAgentAssetTimeLine:
      return std::make_unique<TAgentAssetTimeLineData>(std::move(request));
    case itTradeStrategy:
      return std::make_unique<TTradeStrategyData>(std::move(request));
    case itSelectStrategy:
      return std::make_unique<TSelectStrategyData>(std::move(request));
    case itAlarmStrategy:
      return std::make_unique<TAlarmStrategyData>(std::move(request));
    case itVintrelAlarm:
    case itAlarmItem:
    case itLineAlarmItem:
    case itMultLineAlarmItem:
    case itValueAlarmItem:
    case itFiboFanAlarmItem:
    case itFiboPriceAlarmItem:
    case itPitchforkAlarmItem:
    case itGannFanAlarmItem:
    case itPowerAlarmItem:
    case itInversionAlarmItem:
      return std::make_unique<TAlarmItemData>(std::move(request));
    default:
      return std::make_unique<TIndicatorData>(std::move(request));
  }
}

// Who takes which results.
constexpr std::tuple kReceivers{&TIndicatorData::AddSerie,
                                &TIndicatorData::AddColor,
                                &TIndicatorData::AddWidth,
                                &TIndicatorData::AddText,
                                &TIndicatorData::AddType,
                                &TIndicatorData::AddStyle,
                                &TSelectStrategyData::NotifySelectStrategy,
                                &TTradeStrategyData::NotifyTradeStrategy,
                                &TTradeStrategyData::NotifyStrategyXRay,
                                &TAlarmItemData::AddResult,
                                &TAlarmStrategyData::AddResult,
                                &TVolumeProfileData::AddVolumeProfile,
                                &TTPOProfileData::AddMarketProfile,
                                &TBoletadaData::AddBoletada,
                                &TTradeDetectorData::AddCandles,
                                &TCandleAgressorData::AddCandles,
                                &TPowerMetersData::AddResult,
                                &TAgentAssetData::AddAgentAsset,
                                &TAgentAssetTimeLineData::AddAgentAssetTimeline};
// A new kind of result in the variant stops the build here until it has a receiver in the tuple.
static_assert(std::tuple_size_v<decltype(kReceivers)> == std::variant_size_v<TIndicatorResults>);

// Passes the whole list at once. Nothing is moved unless the variant holds this kind of list and
// the indicator is of the receiving class, so a receiver that does not fit leaves the results to
// the next one.
template <class Data, class Result>
void Take(TIndicatorData& indicator, TIndicatorResults& results, void (Data::*add)(std::vector<Result>)) {
  auto* const list = std::get_if<std::vector<Result>>(&results);
  Data* const data = list ? dynamic_cast<Data*>(&indicator) : nullptr;
  if (data) (data->*add)(std::move(*list));
}
// The same for receivers that take one result at a time. For a member that takes a vector both
// templates match, and the compiler prefers the one above as the more specialized.
template <class Data, class Result>
void Take(TIndicatorData& indicator, TIndicatorResults& results, void (Data::*add)(Result)) {
  auto* const list = std::get_if<std::vector<Result>>(&results);
  Data* const data = list ? dynamic_cast<Data*>(&indicator) : nullptr;
  if (!data) return;
  for (Result& result : *list) (data->*add)(std::move(result));
}

}  // namespace

// Asked on the connector side before a TAdjustmentData is made and on the calculation side before
// a request is counted. Without an exchange manager the answer is no.
bool HasSettlementPrice(const TCustomAsset& asset) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges &&
         (exchanges->GetReplayOrigExchange(asset.Bolsa()) == 'F' || exchanges->BMFSynthetic(asset.Bolsa()));
}

std::unique_ptr<IAssetIndicatorManager> CreateAssetIndicatorManager(TAsset& Asset) {
  return std::make_unique<TAssetIndicatorManager>(Asset);
}

// ---- The settlement price

void TAdjustmentData::AddNotifiable(IAdjustmentDataNotifiable* a_Notifiable) {
  IDataManager* const manager = g_DataManager;
  // One request serves all subscribers, so only the first successful add sends it. Without a
  // manager m_bRequested stays false and the next subscriber tries again.
  if (!m_lstNotifiable.Add(a_Notifiable) || m_bRequested || !manager) return;
  m_bRequested = true;
  manager->RequestAdjustmentData(m_Asset.GetAssetID());
}

void TAdjustmentData::RemoveNotifiable(IAdjustmentDataNotifiable* a_Notifiable) {
  m_lstNotifiable.Remove(a_Notifiable);
  if (m_lstNotifiable.Empty()) Unrequest();
}

void TAdjustmentData::Unrequest() {
  IDataManager* const manager = g_DataManager;
  // The flag is cleared as it is read, so a second call, for instance from the destructor after
  // the last subscriber left, sends nothing.
  if (std::exchange(m_bRequested, false) && manager) manager->UnrequestAdjustmentData(m_Asset.GetAssetID());
}

void TAdjustmentData::NewAdjustmentData(double dAdjustPrice, bool bPreview) {
  // A change of either value counts: 5100 as a preview and then 5100 as final tells the
  // subscribers twice. The initial state is 0 and preview, so a first result equal to that tells
  // nobody.
  if (m_dAdjustPrice == dAdjustPrice && m_bPreview == bPreview) return;
  // Stored before the subscribers are told, so that Adjustment() and IsPreview() already give the
  // new values inside OnAdjustmentChanged().
  m_dAdjustPrice = dAdjustPrice;
  m_bPreview = bPreview;
  m_lstNotifiable.Notify(
      {.evFailed =
           [](const TFailedSubscriber& each) {
             LogError(fmt::format("TAdjustmentData.NotifySubscribers: nIndex={} Class={} Exception=\"{}\"",
                                  each.nIndex, each.strName, each.strError));
           }},
      [](IAdjustmentDataNotifiable& each) { each.OnAdjustmentChanged(); });
  if (m_lstNotifiable.Empty()) Unrequest();  // the last ones failed, or left meanwhile
}

// ---- Indicators

TAssetIndicatorManager::TAssetIndicatorManager(TAsset& Asset) : m_Asset(Asset) {}

TAssetIndicatorManager::~TAssetIndicatorManager() {
  // The loader was given a plain pointer to this object, which must not outlive it there.
  if (IDataLoader* const loader = g_DataLoader) loader->RemoveReleaseSubscriber(this);
}

TIndicatorData& TAssetIndicatorManager::GetIndicatorDataSerie(RequestSerieRec Request,
                                                              IIndicatorSubscriber* Subscriber) {
  NormalizeSerieParams(Request.DataSerieID);  // as the calculation thread does
  const auto isWanted = [&](const auto& indicator) { return indicator->Equals(Request, false); };
  auto found = std::ranges::find_if(m_lstIndicators, isWanted);
  const auto pending = std::ranges::find_if(m_lstPendingRelease, isWanted, &PendingReleaseRec::Indicator);
  if (found == m_lstIndicators.end() && pending != m_lstPendingRelease.end()) {
    // Only the owning pointer moves, so the indicator keeps its address, ID and values and no new
    // request is sent. The result of insert() is taken because the vector may have reallocated.
    found = m_lstIndicators.insert(found, std::move(pending->Indicator));
    m_lstPendingRelease.erase(pending);
  }
  if (found != m_lstIndicators.end()) {
    (*found)->AddSubscriber(Subscriber);
    return **found;
  }

  Request.ReqType = TRequestSerieType::rstIndicator;
  Request.bRequest = true;
  Request.nID = ++g_nLastMainID;
  // The request is copied here because it is moved to the calculation thread below. The indicator
  // is listed and has its subscriber before that happens, so the first result finds both.
  TIndicatorData& indicator = AddIndicator(MakeIndicatorData(Request, m_Asset));
  indicator.AddSubscriber(Subscriber);
  if (IDataManager* const manager = g_DataManager) manager->RequestIndicatorDataSerie(std::move(Request));
  return indicator;
}

TIndicatorData& TAssetIndicatorManager::AddIndicator(std::unique_ptr<TIndicatorData> Indicator) {
  // The reference stays valid when the vector grows, because the vector holds pointers and not the
  // indicators themselves.
  return *m_lstIndicators.emplace_back(std::move(Indicator));
}

// Those who show it may be being told right now: it never goes before the next tick.
bool TAssetIndicatorManager::ReleaseIndicatorDataSerie(TIndicatorData& Indicator,
                                                       IIndicatorSubscriber* Subscriber, bool bImmediate) {
  Indicator.RemoveSubscriber(Subscriber);
  if (Indicator.SubscriberCount() > 0) return true;
  const auto found =
      std::ranges::find(m_lstIndicators, &Indicator, [](const auto& each) { return each.get(); });
  // An indicator that already waits for its release is not in this list; it gets no second entry.
  if (found == m_lstIndicators.end()) return false;
  // An immediate release is dated a minute back. Asked for at 100 s it is stored as 40 s, so the
  // next ReleaseObjects() finds the 60 s over and destroys it.
  m_lstPendingRelease.push_back({std::move(*found), HighResNowNs() - (bImmediate ? kKeepReleased : 0)});
  // The moved entry is null now and has to go at once, since the loops over this list dereference
  // each pointer.
  m_lstIndicators.erase(found);
  if (IDataLoader* const loader = g_DataLoader) loader->AddReleaseSubscriber(this, m_Asset.GetAssetID());
  return false;
}

void TAssetIndicatorManager::ReleasePending() {
  // Destroys at once whatever waits, except indicators that were left while they were telling
  // their subscribers: destroying those would pull the object from under the running call.
  std::erase_if(m_lstPendingRelease, [](const auto& each) { return !each.Indicator->IsLeftWhileTelling(); });
  for (PendingReleaseRec& each : m_lstPendingRelease) each.nRelease -= kKeepReleased;  // at the next tick
  IDataLoader* const loader = g_DataLoader;
  if (loader && m_lstPendingRelease.empty()) loader->RemoveReleaseSubscriber(this);
}

// Destroys those that have waited a full minute and answers whether none are left. One that
// GetIndicatorDataSerie() took back in time is no longer in this list.
bool TAssetIndicatorManager::ReleaseObjects() {
  const int64_t now = HighResNowNs();
  std::erase_if(m_lstPendingRelease,
                [&](const PendingReleaseRec& pending) { return now - pending.nRelease >= kKeepReleased; });
  return m_lstPendingRelease.empty();
}

TIndicatorData* TAssetIndicatorManager::FindIndicator(int32_t a_nID) const {
  for (const auto& indicator : m_lstIndicators) {
    if (indicator->ID() == a_nID) return indicator.get();
  }
  // Waiting indicators still get their results and progress, so one that is taken back has missed
  // nothing.
  const auto pending = std::ranges::find(m_lstPendingRelease, a_nID,
                                         [](const PendingReleaseRec& each) { return each.Indicator->ID(); });
  return pending == m_lstPendingRelease.end() ? nullptr : pending->Indicator.get();
}

void TAssetIndicatorManager::ResetIndicatorsProgress(bool a_bAfterMarket) {
  for (const auto& indicator : m_lstIndicators) {
    // Indicators that wait for release keep their progress.
    if (!a_bAfterMarket || HasAfterMarket(indicator->DataSerieID())) indicator->SetLoadingProgress(0);
  }
}

// ---- Results

void TAssetIndicatorManager::AddResults(TIndicatorResults Results) {
  constexpr int64_t kSlow = 500'000'000;  // ns
  // The first item speaks for the whole list, so a list must belong to a single indicator. An
  // empty one gets -1. The count is taken now because the list may be moved away below.
  const auto [id, count] = std::visit(
      [](const auto& list) { return std::pair(list.empty() ? -1 : IndicatorID(list.front()), list.size()); },
      Results);
  const int64_t start = HighResNowNs();
  TIndicatorData* const indicator = FindIndicator(id);
  if (indicator) {
    // Offers the results to each receiver in turn; those that do not fit do nothing.
    std::apply([&](auto... add) { (Take(*indicator, Results, add), ...); }, kReceivers);
  } else {
    // Destroys the items of an unknown indicator here, so that the measured time includes it.
    std::visit([](auto& list) { list = {}; }, Results);
  }
  const int64_t elapsed = HighResNowNs() - start;
  // This test still works after the list was moved out, as the variant keeps its alternative.
  // Other kinds of results are never logged, however slow.
  if (elapsed <= kSlow || !std::holds_alternative<std::vector<IndicatorResultRec>>(Results)) return;
  const std::string what = indicator ? fmt::format("{} | {} : {}", indicator->DataSerieID().ToString(),
                                                   GetIndicatorName(indicator->Type()), count)
                                     : "Indicator not found";
  LogPerformance("TAssetIndicatorManager.AddIndicatorSerie: " + what, elapsed, PerformanceLogType::pltKestro);
}
std::string TAssetIndicatorManager::IndicatorName(int32_t nID) const {
  const TIndicatorData* const indicator = FindIndicator(nID);
  return indicator ? GetIndicatorName(indicator->Type()) : "";
}
void TAssetIndicatorManager::AddIndicatorProgress(int32_t nID, int32_t nProgress) {
  if (TIndicatorData* const indicator = FindIndicator(nID)) indicator->AddProgress(nProgress);
}

// A null answer is not remembered: the exchange is tested again at each call until it qualifies.
TAdjustmentData* TAssetIndicatorManager::AdjustmentData() {
  // An asset can get its exchange after it was made.
  if (!m_AdjustmentData && HasSettlementPrice(m_Asset))
    m_AdjustmentData = std::make_unique<TAdjustmentData>(m_Asset);
  return m_AdjustmentData.get();
}
void TAssetIndicatorManager::AddAdjustmentData(double dAdjust, bool bPreview) {
  // This makes the object even before anybody subscribes, so an early price is kept for the first
  // subscriber.
  if (TAdjustmentData* const data = AdjustmentData()) data->NewAdjustmentData(dAdjust, bPreview);
}

// Looks only at indicators in use, not at those that wait for release.
bool TAssetIndicatorManager::HasIndicator(IndicatorType itpIndicator) const {
  return std::ranges::find(m_lstIndicators, itpIndicator, [](const auto& each) { return each->Type(); }) !=
         m_lstIndicators.end();
}

}  // namespace kestro
