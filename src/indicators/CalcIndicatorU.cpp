#include "indicators/CalcIndicatorU.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <utility>

#include "calc/CalcAdjustManagerU.h"
#include "calc/CalcDaemonU.h"
#include "core/MathUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "dataload/SerieResultsU.h"
#include "indicators/CalcIndicatorManagerU.h"
#include "indicators/CustomCalcPriceSGDBU.h"
#include "indicators/IndicatorDataTypesU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/NoticeRecords.h"
#include "series/CalcDataU.h"

namespace kestro {
namespace {

constexpr int64_t kSecond = 1'000'000'000;  // ns

std::string Milliseconds(int64_t nanoseconds) { return std::to_string(nanoseconds / 1'000'000); }

}  // namespace

TCalcIndicatorData::TCalcIndicatorData(TCalcIndicatorParts a_Parts, IndicatorType a_itType, size_t nLines)
    : TCustomCalcSGDB(a_Parts.Base->AssetID(), a_Parts.Base->Data()->AfterDateManager()),
      m_lstParams(std::move(a_Parts.lstParams)),
      m_arValues(nLines),
      m_nID(a_Parts.nID),
      m_itType(a_itType),
      m_pdbBase(std::move(a_Parts.Base)),
      m_pdbData(std::move(a_Parts.Data)),
      m_bCustomSGDB(m_pdbData != m_pdbBase),
      m_CustomAssetID(m_pdbData->AssetID()),
      m_nMainID(a_Parts.nMainID),
      m_nStartCalc(HighResNowNs()) {
  using enum TIndicatorMode;
  for (const ParamRec& parameter : m_lstParams) {
    if (parameter.Name != "IndicatorMode") continue;
    const auto mode = static_cast<TIndicatorMode>(parameter.Value);
    m_bLastValue = mode == imGrid || mode == imDDE || mode == imDOM || mode == imTreeMap;
  }
  for (TDoubleArray& line : m_arValues) line.reserve(static_cast<size_t>(m_pdbData->ValidSize() * 1.05));
  ++CalcIndCount;
}

void TCalcIndicatorData::Init() {
  if (m_bCustomSGDB) FollowCustomAdjusts(true);
  FollowSeries();
  m_bShowProgress = m_bWaitingForNewData;
  m_nActualCalcDelay = m_nStartCalc > 0 ? HighResNowNs() - m_nStartCalc : 0;
  LogCalc(fmt::format("TCalcIndicatorData.Create : {} CalcID={} MainID={} bCustom={} \"{}\"",
                      DataSerieID().ToString(), m_nID, m_nMainID, BoolToText(m_bCustomSGDB), Name()));
}

// Computes what there is, or waits for what comes.
void TCalcIndicatorData::FollowSeries() {
  m_pdbData->AddNotifiable(this);
  if (m_pdbBase != m_pdbData) m_pdbBase->AddNotifiable(this);
  m_bWaitingForNewData = m_pdbData->Size() == 0 && m_pdbData->LoadingProgress() != 100;
  if (m_bWaitingForNewData) return;
  CallReported(
      this,
      fmt::format("TCalcIndicatorData.Create : OnNewData:{} Name={} Error=", AssetID().ToString(), Name()),
      [this] { OnNewData(*this, 0, TUpdateType::Full); });
}

TCalcIndicatorData::~TCalcIndicatorData() {
  m_lstVMs.Notify({.evFailed =
                       [this](const TFailedSubscriber& failed) {
                         TExceptionObject::SilentException(
                             this, fmt::format("TCalcIndicatorData.Destroy : ReleaseVM Name={} Error={}",
                                               Name(), failed.strError));
                       }},
                  [this](IVMNotifiable& each) { each.ReleaseVM(*this); });
  if (m_bCustomSGDB) FollowCustomAdjusts(false);
  m_pdbData->RemoveNotifiable(this);
  m_pdbBase->RemoveNotifiable(this);
  --CalcIndCount;
}

bool TCalcIndicatorData::Equals(const TIntervalTicker& Interval, IndicatorType itpIndicator,
                                const std::vector<ParamRec>& lstParams,
                                const std::optional<TAssetIndexer>& AssetIndexer) const {
  const auto* const base = dynamic_cast<const TCustomCalcPriceSGDB*>(m_pdbBase.get());
  return itpIndicator == m_itType && base && base->IsFor(Interval, AssetIndexer) &&
         lstParams.size() == m_lstParams.size() && ParamListsEqual(m_lstParams, lstParams, false);
}

std::string TCalcIndicatorData::ToString() const { return "[" + Name() + " ]" + DataSerieID().ToString(); }

// ---- Values

int32_t TCalcIndicatorData::ValidSize() const {
  const TDoubleListArray& lines = GetValuesArray();
  return lines.empty() ? m_pdbBase->ValidSize() : static_cast<int32_t>(lines.front().size());
}
int32_t TCalcIndicatorData::FloatDigits() const { return std::max(m_pdbBase->FloatDigits(), 2); }

bool TCalcIndicatorData::GetBasicItem(int32_t nPos, double& dValue, size_t nLine) const {
  dValue = 0;
  const TDoubleListArray& lines = GetValuesArray();
  if (nLine >= lines.size() || nPos < 0) return false;
  const ptrdiff_t position = nPos + std::ssize(lines[nLine]) - Size();
  if (position < 0 || position >= std::ssize(lines[nLine])) return false;
  const double value = lines[nLine][static_cast<size_t>(position)];
  if (value == EmptyValueMarker) return false;
  dValue = value;
  return true;
}

bool TCalcIndicatorData::GetIndicatorValues(TDoubleArray& a_arValues) {
  a_arValues.assign(m_arValues.size(), EmptyValueMarker);
  bool found = false;
  for (size_t line = 0; line < a_arValues.size(); ++line) {
    double value = 0;
    if (!GetBasicItem(ActualIndex(), value, line)) continue;
    a_arValues[line] = value;
    found = true;
  }
  if (!found) a_arValues.clear();
  return found;
}

TCustomCalcPriceSGDB& TCalcIndicatorData::Prices() const {
  return dynamic_cast<TCustomCalcPriceSGDB&>(*m_pdbData);
}

// ---- New data

int32_t TCalcIndicatorData::UpdateIndicatorValues(int32_t) {
  CreateIndicatorValues();
  return 0;
}

void TCalcIndicatorData::OnNewData(TCustomCalcSGDB& Sender, int32_t nIndex, TUpdateType kind) {
  const bool isFull = nIndex == 0 || kind == TUpdateType::Full;
  const bool isOfBase = m_pdbData != m_pdbBase && &Sender == m_pdbBase.get();
  if (m_bWaitingForNewData && (!isFull || isOfBase)) return;
  int32_t baseIndex = 0;  // of the first item that shows something else now
  if (isOfBase && !isFull) {
    baseIndex = nIndex - 1;
    m_pdbData->IndexOf(m_pdbBase->GetBasicQuoteID(baseIndex), nIndex);
    nIndex = std::max(nIndex, 0);
  } else if (m_bCustomSGDB && !isFull) {
    const int32_t start = IsShownBefore(kind) ? nIndex - 1 : nIndex;
    m_pdbBase->IndexOf(m_pdbData->GetBasicQuoteID(start), baseIndex);
  }

  int32_t first = 0;
  if (isFull) {
    m_nProgress = m_nCalcToIndex = 0;
    m_bContinueCalc = false;
    CreateIndicatorValues();
  } else if (m_bContinueCalc) {
    m_nCalcToIndex = std::min(m_nCalcToIndex, nIndex);
  } else {
    first = UpdateIndicatorValues(nIndex);
    if (!m_arValues.empty() && m_arValues.front().empty()) first = -1;
  }
  if (m_bContinueCalc) return RequestStep();
  HandOnValues(first, baseIndex, nIndex, kind);
  if (isFull) NotificaProgress(100);
}

void TCalcIndicatorData::HandOnValues(int32_t nFirst, int32_t nBaseIndex, int32_t nIndex, TUpdateType kind) {
  if (m_bCustomSGDB) nFirst = MapCustomValues(nBaseIndex);
  if (nFirst >= 0) NotifyNewValues(nFirst, nIndex, kind);
}

void TCalcIndicatorData::OnEmptyData(TCustomCalcSGDB& Sender, bool) {
  if (m_bWaitingForNewData) OnNewData(Sender, 0, TUpdateType::Full);
}

// ---- Steps

void TCalcIndicatorData::RequestStep() {
  if (!std::exchange(m_bStepRequested, true)) Data()->Daemon().ContinueCalc({AssetID(), m_nID});
}

void TCalcIndicatorData::ContinueCalc() {
  m_bStepRequested = false;
  if (!m_bContinueCalc) return;
  const int64_t start = HighResNowNs();
  m_nIndicesProcessed += kStepItems;
  ContinueCreateIndicatorValues();
  m_nActualCalcDelay += HighResNowNs() - start;
  if (m_bContinueCalc) return RequestStep();
  HandOnValues(0, 0, 0, TUpdateType::Full);
  NotificaProgress(100);
}

void TCalcIndicatorData::ReleaseMemory() {
  m_nIndicesProcessed = 0;
  IndicatorReleaseMemory();
}

// ---- Values of another series

// The item of the custom series whose values an item of the base shows: that of the same time. Without one it
// depends on what the items of the base stand for, up to the next one. -1: there is nothing yet.
int32_t TCalcIndicatorData::CustomIndexOf(int32_t nBaseIndex) const {
  using enum TDataSerieLevel;
  int32_t index = -1, next = -1;
  if (m_pdbData->IndexOf(m_pdbBase->GetBasicQuoteID(nBaseIndex), index)) return index;
  const int32_t last = m_pdbData->Size() - 1;
  if (nBaseIndex + 1 >= m_pdbBase->Size()) return last;  // it still goes on
  const bool found = m_pdbData->IndexOf(m_pdbBase->GetBasicQuoteID(nBaseIndex + 1), next);
  const TDataSerieLevel level = m_pdbBase->DataSerieID().Level;
  if (level == Renko || level == Range) return std::min(found ? next : next + 1, last);
  if (found) --next;  // the last one before the next item of the base
  return IsDayOrLongerLevel(level) || level == kNoSerieLevel ? next : std::max(next - 1, index);
}

// Whether the base shows a change earlier than at the time of the changed item: bricks show what comes behind
// them, and nobody knows any more when an item was that is gone.
bool TCalcIndicatorData::IsShownBefore(TUpdateType kind) const {
  using enum TUpdateType;
  const TDataSerieLevel level = m_pdbBase->DataSerieID().Level;
  return level == TDataSerieLevel::Renko || level == TDataSerieLevel::Range ||
         (kind != Added && kind != Edited && kind != Inserted);
}

// From that item of the base on. Answers where the lines are different from.
int32_t TCalcIndicatorData::MapCustomValues(int32_t nBaseIndex) {
  const int32_t size = m_pdbBase->Size();
  m_arBaseValues.resize(m_arValues.size());
  m_arBaseStart.resize(m_arValues.size());
  int32_t first = -1;
  for (size_t line = 0; line < m_arValues.size(); ++line) {
    const TDoubleArray& values = m_arValues[line];
    TDoubleArray& shown = m_arBaseValues[line];
    const int32_t offset = m_pdbData->Size() - static_cast<int32_t>(values.size());
    const auto items = std::views::iota(0, values.empty() ? 0 : size);
    const int32_t start = static_cast<int32_t>(
        std::ranges::partition_point(items, [&](int32_t index) { return CustomIndexOf(index) < offset; }) -
        items.begin());
    const bool isSame = std::exchange(m_arBaseStart[line], start) == start;
    const int32_t known = isSame ? start + static_cast<int32_t>(shown.size()) : start;
    const int32_t from = std::max(std::min(nBaseIndex, known), start);
    shown.resize(static_cast<size_t>(std::ssize(items) - start));
    for (int32_t index = from; index < std::ssize(items); ++index)
      shown[static_cast<size_t>(index - start)] = values[static_cast<size_t>(CustomIndexOf(index) - offset)];
    if (line == 0 && !shown.empty()) first = from - start;
  }
  return first;
}

// The corporate events of the asset whose series it is computed on.
void TCalcIndicatorData::FollowCustomAdjusts(bool bFollow) {
  TCalcAdjustManager* const manager = Data() ? Data()->Daemon().AdjustManager() : nullptr;
  TCalcAdjustAsset* const asset = manager ? manager->FindAsset(m_CustomAssetID, false) : nullptr;
  if (!asset) return;
  bFollow ? asset->AddAdjustListSubscriber(this) : asset->RemoveAdjustListSubscriber(this);
}

// Another series of the asset may have the right values now.
void TCalcIndicatorData::AdjustListChange(IAssetSender&) {
  m_pdbData->RemoveNotifiable(this);
  m_pdbBase->RemoveNotifiable(this);
  m_pdbData = RequestCustomSerie(m_lstParams, m_pdbBase);
  FollowSeries();
}

// ---- Progress

void TCalcIndicatorData::NotificaStep(int32_t nDone, int32_t nCount) {
  const auto progress = static_cast<int32_t>(Round(100.0 * nDone / nCount));
  if (progress > m_nProgress) NotificaProgress(progress);
}

void TCalcIndicatorData::NotificaProgress(int32_t nProgress) {
  m_nProgress = nProgress;
  if (nProgress == 100) m_bWaitingForNewData = false;
  m_bShowProgress |= nProgress == 100;
  TSerieResults* const results = Results();
  if (!results || !m_bShowProgress || (m_bLastValue && nProgress < 100)) return;
  const double shown = nProgress == 100 ? 100 : m_pdbBase->LoadingProgress() * 0.4 + nProgress * 0.6;
  results->AddIndicatorProgressSafe(AssetID(), m_nMainID, static_cast<int32_t>(Round(shown)));
}

void TCalcIndicatorData::OnNewProgress(int32_t) {
  const int32_t loaded = m_pdbBase->LoadingProgress();
  NotificaProgress(loaded > 0 && loaded < 100 ? 0 : m_nProgress);
}
void TCalcIndicatorData::FullProgress() {
  if (CanNotifyFullProgress() && m_nProgress < 100) NotificaProgress(100);
}

// ---- Those who read the values

void TCalcIndicatorData::NotifyNewValues(int32_t nFirst, int32_t nIndex, TUpdateType kind) {
  NotifyMainThread(nFirst, nIndex, kind);
  if (nFirst == 0) {
    NotificaNewData(0, TUpdateType::Full);
  } else {
    NotificaNewData(nFirst + Size() - ValidSize(), kind);
  }
}

TSerieResults* TCalcIndicatorData::Results() const {
  return m_nMainID != -1 && Data() ? Data()->SerieResults() : nullptr;
}

void TCalcIndicatorData::NotifyMainThread(int32_t nFirst, int32_t nIndex, TUpdateType kind) {
  TSerieResults* const results = Results();
  if (!results) return;
  if (nFirst == 0 || kind == TUpdateType::Full) {
    NotifyFullDataToMain();
    if (nIndex != 0 && kind != TUpdateType::Full) ReportFullRecalc(nIndex);
    return;
  }
  const int32_t last = ValidSize() - 1;
  for (int32_t position = m_bLastValue ? last : nFirst; position <= last; ++position)
    results->AddIndicatorSerieItemSafe(AssetID(), m_nMainID, GetValuesArray(), position, m_bLastValue);
}

void TCalcIndicatorData::NotifyFullDataToMain() {
  TSerieResults* const results = Results();
  if (!results) return;
  NotifyDelayCalc();
  results->AddIndicatorSerieSafe(DataSerieID(), m_nMainID, GetValuesArray(), m_itType, m_bLastValue, Size());
}

void TCalcIndicatorData::SetMainID(int32_t Value) {
  if (std::exchange(m_nMainID, Value) == Value) return;
  if (!CanNotifyFullProgress()) return;  // it comes
  NotifyFullDataToMain();
  NotificaProgress(100);
}

// One change had everything sent again.
void TCalcIndicatorData::ReportFullRecalc(int32_t nIndex) {
  constexpr int32_t kFew = 10, kMaxStatistics = 5;
  const int32_t size = ValidSize();
  if (size <= kFew) return;
  if (m_nFullRecalcs < kMaxStatistics) {
    ++m_nFullRecalcs;
    SendStatistic(TStatisticType::stIndicatorRecalcFull, Name(), AssetID().strTicker,
                  fmt::format("{}/{}", nIndex, m_arValues.size()));
  }
  const std::string text = fmt::format("Type: {} Size: {} Asset: {}", Name(), size, AssetID().strTicker);
  LogError("TCalcIndicatorData.NotificaNewData: " + text);
  if (!IsDeveloper()) return;
  auto notice = std::make_unique<GenericPopUp>();
  notice->strTitle = "Calculating full indicator";
  notice->strMessage = text;
  SafePostMessage(g_MainWindowHandle, WM_NEW_POPUP, std::move(notice));
}

// How long the first values took. Of those that came in time, one in a hundred is counted.
void TCalcIndicatorData::NotifyDelayCalc() {
  if (m_nStartCalc == 0) return;
  const int64_t elapsed = HighResNowNs() - std::exchange(m_nStartCalc, 0);
  const int64_t delay = m_nActualCalcDelay == 0 ? elapsed : std::exchange(m_nActualCalcDelay, 0);
  const bool isSlow = elapsed > 5 * kSecond || delay > kSecond;
  if (isSlow)
    LogPerformance("TCalcIndicatorData.NotifyDelayCalc : " + Name() + " ", delay,
                   PerformanceLogType::pltCalc);
  if (isSlow || elapsed % 100 == 0)
    SendStatistic(TStatisticType::stDelayCalcIndicator, Name() + " ", Milliseconds(elapsed),
                  Milliseconds(delay));
}

// ---- Self-test

bool TCalcIndicatorData::CompareCalcHistRT() {
  constexpr int32_t kStart = 65, kDecimals = 5;
  CreateIndicatorValues();
  const TDoubleListArray history = m_arValues;
  UpdateIndicatorValues(kStart);
  const std::string name = Name();
  const auto fail = [](const std::string& difference) {
    LogTest("TCalcIndicatorData.CompareCalcHistRT: Test FAILED - " + difference);
    return false;
  };
  for (size_t line = 0; line < history.size(); ++line) {
    const TDoubleArray &hist = history[line], &live = m_arValues[line];
    if (hist.size() != live.size()) {
      return fail(fmt::format("Counters from lists differ of Indicator - {} - Hist= {} / RT= {}", name,
                              hist.size(), live.size()));
    }
    for (size_t at = 0; at < hist.size(); ++at) {
      const std::string values =
          fmt::format(" at position {} -- Hist= {} RT= {}", at, FloatToStr(hist[at]), FloatToStr(live[at]));
      if (RoundToDecimals(hist[at], kDecimals) != RoundToDecimals(live[at], kDecimals))
        return fail(fmt::format("Difference in list {} of indicator {}{}", line, name, values));
      LogTest(fmt::format("TCalcIndicatorData.CompareCalcHistRT - Values of indicator {} in list {}{}", name,
                          line, values));
    }
  }
  LogTest("TCalcIndicatorData.CompareCalcHistRT: Test APPROVED - " + name);
  return true;
}

}  // namespace kestro
