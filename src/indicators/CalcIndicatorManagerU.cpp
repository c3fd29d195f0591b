/*
 * Creates, shares and steps the indicators of one series data object on the calculation thread.
 * Equal requests share one indicator, and the list of requests is what keeps it alive; the lists
 * of indicators and cursors hold weak pointers and shed dead entries as they are read. An
 * indicator reads either another indicator or a price cursor, which may belong to a different
 * asset or interval. Each has an ID of its own and, while the connector thread wants its values, a
 * main ID from there; -1 stands for none.
 */
#include "indicators/CalcIndicatorManagerU.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <utility>

#include "calc/CalcAdjustManagerU.h"
#include "calc/CalcDaemonU.h"
#include "core/SystemInfoU.h"
#include "dataload/SerieResultsU.h"
#include "indicators/AssetIndicatorManagerU.h"
#include "indicators/HeikinAshiSGDBU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "series/CalcDataU.h"
#include "series/DataSerieUtilsU.h"

namespace kestro {
namespace {

constexpr int32_t kFirstCalcID = 10'000'000;     // smaller ones are IDs of the connector thread
constinit int32_t g_nLastCalcID = kFirstCalcID;  // of the calculation thread alone

bool IsCalcID(int32_t id) { return id >= kFirstCalcID; }

// Those that still live.
template <class T>
std::vector<std::shared_ptr<T>> Lock(std::vector<std::weak_ptr<T>>& list) {
  // The strong pointers in the result keep each object alive during the caller's loop, and the
  // loop does not notice changes to the list itself. Dead entries are removed along the way.
  std::vector<std::shared_ptr<T>> result;
  std::erase_if(list, [&](const std::weak_ptr<T>& each) {
    std::shared_ptr<T> object = each.lock();
    if (object) result.push_back(std::move(object));
    return each.expired();
  });
  return result;
}

// The pointer leads into the vector, so it must not be used after the parameters have been moved
// on.
const ParamRec* FindParameter(const std::vector<ParamRec>& parameters, std::string_view name) {
  const auto found = std::ranges::find(parameters, name, &ParamRec::Name);
  return found == parameters.end() ? nullptr : &*found;
}

TCreateCalcIndicator FindCalcIndicator(IndicatorType type) {
  if (type != IndicatorType::itHeikinAshi) return nullptr;
  return [](TCalcIndicatorParts parts) -> std::shared_ptr<TCalcIndicatorData> {
    return std::make_shared<THeikinAshiCalcSGDB>(std::move(parts));
  };
}

}  // namespace

// Creation goes through this pointer, so another lookup can be put in its place. It has its value
// before any dynamic initialization runs.
constinit TFindCalcIndicator g_FindCalcIndicator = FindCalcIndicator;

std::unique_ptr<ICalcIndicatorManager> CreateCalcIndicatorManager(TCalcData& a_Data) {
  return std::make_unique<TCalcIndicatorManager>(a_Data);
}
bool ReadsBestOffers(IndicatorType type) {
  return type == IndicatorType::itLanguageIndicator || type == IndicatorType::itLanguageRobot;
}

// ---- From the connector thread

void TCalcIndicatorManager::Request(RequestSerieRec Request) {
  const TDataSerieIdentifier& id = Request.DataSerieID;
  if (Request.ReqType == TRequestSerieType::rstIndicator) {
    // The returned pointer can be dropped, since m_lstRequests owns the indicator from here on.
    RequestIndicatorDataSerie(Request.nID, {id.Level, id.Offset, id.Factor}, Request.itpIndicator,
                              std::move(Request.lstParam), Request.AssetIndexer);
  } else {
    RequestAdjustmentData();
  }
}
void TCalcIndicatorManager::Unrequest(const RequestSerieRec& Request) {
  if (Request.ReqType == TRequestSerieType::rstIndicator) return UnrequestIndicatorDataSerie(Request.nID);
  UnRequestAdjustmentData();
}

void TCalcIndicatorManager::FullProgressAll() {
  TSerieResults* const results = m_Data.SerieResults();
  for (const auto& indicator : Lock(m_lstIndicators)) {
    // Without a main ID nobody on the connector thread could be told.
    if (results && indicator->MainID() != -1 && indicator->CanNotifyFullProgress())
      results->AddIndicatorProgressSafe(indicator->AssetID(), indicator->MainID(), 100);
  }
}

void TCalcIndicatorManager::NotifyFrequencyChanged(const TDataSerieIdentifier& a_DataSerieID,
                                                   TFrequencySerieUpdate a_fsuFrequency) {
  for (const auto& cursor : Lock(m_lstSGDBs)) {
    if (cursor->DataSerieID() == a_DataSerieID) cursor->SetCurrentFrequency(a_fsuFrequency);
  }
}

// ---- Indicators

std::shared_ptr<TCalcIndicatorData> TCalcIndicatorManager::FindIndicator(int32_t a_nID) {
  // Refused explicitly, because -1 would otherwise match the first indicator that has no main ID.
  if (a_nID == -1) return nullptr;
  for (auto& indicator : Lock(m_lstIndicators)) {
    if ((IsCalcID(a_nID) ? indicator->ID() : indicator->MainID()) == a_nID) return indicator;
  }
  return nullptr;
}

std::shared_ptr<TCalcIndicatorData> TCalcIndicatorManager::RequestIndicatorDataSerie(
    int32_t a_nID, const TIntervalTicker& Interval, IndicatorType a_itpIndicator,
    std::vector<ParamRec> a_lstParam, const std::optional<TAssetIndexer>& a_AssetIndexer) {
  // Looks for an equal indicator before making one. If requests 7 and 9 are equal, both get the
  // same indicator, its main ID becomes 9, and there are two entries in m_lstRequests. A request
  // with -1 comes from the calculation side and leaves the main ID as it is.
  std::shared_ptr<TCalcIndicatorData> indicator;
  for (const auto& each : Lock(m_lstIndicators)) {
    if (!indicator && each->Equals(Interval, a_itpIndicator, a_lstParam, a_AssetIndexer)) indicator = each;
  }
  if (!indicator) {
    indicator = CreateCalcIndicator(a_nID, Interval, a_itpIndicator, std::move(a_lstParam), a_AssetIndexer);
    if (!indicator) return nullptr;
  } else if (a_nID != -1) {
    indicator->SetMainID(a_nID);
  }
  // Each request adds an entry, even for a shared indicator; the indicator lives at least until
  // its last entry is gone.
  m_lstRequests.push_back({a_nID, indicator});
  return indicator;
}

std::shared_ptr<TCalcIndicatorData> TCalcIndicatorManager::CreateCalcIndicator(
    int32_t a_nMainID, const TIntervalTicker& Interval, IndicatorType a_itpIndicator,
    std::vector<ParamRec> a_lstParam, const std::optional<TAssetIndexer>& a_AssetIndexer) {
  const TCreateCalcIndicator create = g_FindCalcIndicator(a_itpIndicator);
  if (!create) return nullptr;
  TCalcIndicatorParts parts{.nID = ++g_nLastCalcID, .nMainID = a_nMainID};
  // A missing or negative BaseIndicatorID means that the indicator reads prices. Otherwise the
  // base must already exist, or the request fails with null.
  const ParamRec* const over = FindParameter(a_lstParam, "BaseIndicatorID");
  if (over && over->Value >= 0) {
    auto base = FindIndicator(static_cast<int32_t>(over->Value));
    if (!base) return nullptr;
    if (auto candles = std::dynamic_pointer_cast<THeikinAshiCalcSGDB>(base)) {
      // Heikin Ashi candles are read through a cursor made for this indicator, not through the
      // shared indicator itself.
      parts.Base = std::make_shared<TCustomCalcHeikinAshiSGDB>(std::move(candles));
    } else {
      parts.Base = std::move(base);
    }
    // On top of another indicator the Custom parameters are not looked at, as only the price
    // branch calls RequestCustomSerie().
    parts.Data = parts.Base;
  } else {
    parts.Base = RequestPriceSGDB(Interval, a_AssetIndexer);
    parts.Data = RequestCustomSerie(a_lstParam, parts.Base);
  }
  parts.lstParams = std::move(a_lstParam);
  auto indicator = create(std::move(parts));
  // Listed only after Init(), so no search finds it half made. The list does not own it: the
  // caller has to keep the returned pointer.
  indicator->Init();
  m_lstIndicators.push_back(indicator);
  return indicator;
}

// Who got the values may have been replaced by another since.
void TCalcIndicatorManager::UnrequestIndicatorDataSerie(int32_t a_nID) {
  const bool isCalcID = IsCalcID(a_nID);
  // A main ID is compared with the one noted in the request, not with the indicator's present one:
  // after equal requests 7 and 9 the indicator carries 9, and 7 still finds its entry. For a
  // calculation ID an entry without a main ID goes first, so that those of the connector thread
  // stay.
  auto request = std::ranges::find_if(m_lstRequests, [&](const TRequest& each) {
    return isCalcID ? each.Indicator->ID() == a_nID && each.nMainID == -1
                    : a_nID != -1 && each.nMainID == a_nID;
  });
  // No such entry, so any request of that indicator is taken.
  if (request == m_lstRequests.end() && isCalcID)
    request =
        std::ranges::find(m_lstRequests, a_nID, [](const TRequest& each) { return each.Indicator->ID(); });
  if (request == m_lstRequests.end()) return;
  // Held until the method ends. If this was the last owner, the indicator is destroyed only after
  // m_lstRequests is in order again.
  const std::shared_ptr<TCalcIndicatorData> indicator = std::move(request->Indicator);
  m_lstRequests.erase(request);
  if (indicator->MainID() == a_nID) indicator->SetMainID(-1);  // others may go on with it
}

std::map<IndicatorType, bool> TCalcIndicatorManager::CalcIndicatorCompare(
    const std::vector<IndicatorType>& a_lstIndType) {
  std::map<IndicatorType, bool> results;
  for (const auto& indicator : Lock(m_lstIndicators)) {
    if (std::ranges::find(a_lstIndType, indicator->IndType()) == a_lstIndType.end()) continue;
    CallReported(this, "TCalcIndicatorManager.CalcIndicatorCompare: ", [&] {
      // The right side is evaluated first, so a comparison that throws adds no entry for its type.
      results[indicator->IndType()] = indicator->CompareCalcHistRT();
    });
  }
  return results;
}

// ---- Steps

void TCalcIndicatorManager::ContinueCalc(int32_t a_nID) {
  constexpr int64_t kSlow = 500'000'000;  // ns
  // The strong pointer keeps the indicator alive through the step, even if its requests go
  // meanwhile.
  const std::shared_ptr<TCalcIndicatorData> indicator = FindIndicator(a_nID);
  if (!indicator) {
    return LogPerformance(
        "TCalcIndicatorManager.ContinueCalc: Indicator not found, ID=" + std::to_string(a_nID), 0,
        PerformanceLogType::pltCalc);
  }
  const int64_t start = HighResNowNs();
  indicator->ContinueCalc();
  // Done inside the measured time, so a slow release shows up in the log too.
  if (ShouldReleaseMemory(*indicator)) indicator->ReleaseMemory();
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed < kSlow) return;
  LogPerformance(
      fmt::format(
          "TCalcIndicatorManager.ContinueCalc: Indicator={} StrategyName= AssetID={} Index={} IndID={}",
          GetIndicatorName(indicator->IndType()), indicator->AssetID().ToString(), indicator->CalcToIndex(),
          indicator->ID()),
      elapsed, PerformanceLogType::pltCalc);
}

// Not while another indicator has yet to read the same items, unless these have become too many.
bool TCalcIndicatorManager::ShouldReleaseMemory(const TCalcIndicatorData& indicator) {
  constexpr int64_t kMuchMemory = 8'000'000'000;
  constexpr int32_t kFew = 327'680, kMany = 1'310'720, kManyOfMuch = 4'096'000;
  // Determined once, at the first call: 4,096,000 items on a machine with more than 8,000,000,000
  // of memory, otherwise 1,310,720. From that count on, memory is released whatever the others
  // still need.
  static const int32_t limit = GetTotalPhysicalMemory() > kMuchMemory ? kManyOfMuch : kMany;
  const int32_t processed = indicator.IndicesProcessed();
  if (processed >= limit) return true;
  // Others of the same series that lag behind hold it back: with this one calculated to index 500
  // and another at 480, nothing is released yet.
  const bool isAhead = std::ranges::any_of(Lock(m_lstIndicators), [&](const auto& other) {
    return other->ID() != indicator.ID() && other->DataSerieID() == indicator.DataSerieID() &&
           other->ActualIndex() < indicator.CalcToIndex();
  });
  // With nobody behind, more than 327,680 processed items are enough, or the end of the series:
  // index 999 of 1,000 items.
  return !isAhead && (processed > kFew || indicator.ActualIndex() == indicator.Size() - 1);
}

// ---- The settlement price

void TCalcIndicatorManager::RequestAdjustmentData() {
  if (!HasSettlementPrice(m_Data.Asset())) return;
  // Counted before the check below, so that each further request needs its own
  // UnRequestAdjustmentData() before the object goes.
  ++m_nAdjustRequest;
  if (m_AdjustmentData) return;
  m_AdjustmentData =
      std::make_unique<TCalcAdjustmentData>(m_Data, [this](double dAdjustPrice, bool bPreview) {
        if (TSerieResults* const results = m_Data.SerieResults())
          results->AddAdjustmentDataSafe(m_Data.Asset().GetAssetID(), dAdjustPrice, bPreview);
      });
}
void TCalcIndicatorManager::UnRequestAdjustmentData() {
  // Stops at 0, because a request for an asset without a settlement price was not counted while
  // its withdrawal still arrives here.
  m_nAdjustRequest = std::max(m_nAdjustRequest - 1, 0);
  if (m_nAdjustRequest == 0) m_AdjustmentData.reset();
}

// ---- Cursors

std::shared_ptr<TCustomCalcPriceSGDB> TCalcIndicatorManager::RequestPriceSGDB(
    const TIntervalTicker& Interval, const std::optional<TAssetIndexer>& a_AssetIndexer) {
  // Indicators with the same interval and indexer share one cursor. The list does not own it, so
  // it goes with its last user.
  for (auto& cursor : Lock(m_lstSGDBs)) {
    if (cursor->IsFor(Interval, a_AssetIndexer)) return cursor;
  }
  auto cursor = std::make_shared<TCustomCalcPriceSGDB>(m_Data, Interval, a_AssetIndexer);
  m_lstSGDBs.push_back(cursor);
  return cursor;
}

std::shared_ptr<TCustomCalcSGDB> RequestCustomSerie(const std::vector<ParamRec>& lstParams,
                                                    const std::shared_ptr<TCustomCalcSGDB>& Base) {
  // Starts from the series of the base and replaces only what the parameters name: CustomOffset 15
  // on a base with offset 5 keeps asset and level. If a name occurs twice, the last one counts.
  TDataSerieIdentifier id = Base->DataSerieID();
  const TDataSerieIdentifier base = id;
  for (const ParamRec& parameter : lstParams) {
    if (parameter.Name == "CustomAssetID") id.AssetID = StrToAssetIdentifier(parameter.ValueStr);
    if (parameter.Name == "CustomOffset") id.Offset = static_cast<int32_t>(parameter.Value);
    if (parameter.Name == "CustomFactor") id.Factor = static_cast<int32_t>(parameter.Value);
    if (parameter.Name == "CustomInterval") id.Level = static_cast<TDataSerieLevel>(parameter.Value);
  }
  NormalizeSerieParams(id);
  // Nothing differs, so the base itself serves as data. The base is also the fallback below when
  // the asset or its data cannot be had.
  if (id == base || !Base->Data()) return Base;
  TCalcDaemon& daemon = Base->Data()->Daemon();
  TCalcAsset* const asset = daemon.Loader().GetAsset(id.AssetID);
  auto* const data = asset ? dynamic_cast<TCalcData*>(daemon.Loader().MakeData(*asset)) : nullptr;
  if (!data) return Base;
  if (const TCalcAdjustManager* const adjusts = daemon.AdjustManager())
    id.Factor = adjusts->GetAdjustFactor(id);
  const auto* const prices = dynamic_cast<const TCustomCalcPriceSGDB*>(Base.get());
  // The cast relies on CreateCalcIndicatorManager() making this class; another implementation
  // behind Indicators() would break it. The cursor comes from the manager of the other data, so
  // that its users there share it.
  return static_cast<TCalcIndicatorManager&>(*data->Indicators())
      .RequestPriceSGDB({id.Level, id.Offset, id.Factor}, prices ? prices->AssetIndexer() : std::nullopt);
}

}  // namespace kestro
