#include "indicators/CalcIndicatorU.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "calc/CalcAdjustAssetU.h"
#include "calc/CalcDataU.h"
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
  m_pdbData->AddNotifiable(this);
  if (IsCustom()) {
    m_pdbBase->AddNotifiable(this);
    FollowCustomAdjusts(true);
  }
  m_bWaitingForNewData = m_pdbData->Size() == 0 && m_pdbData->LoadingProgress() != 100;
  if (!m_bWaitingForNewData) {
    CallReported(
        this,
        fmt::format("TCalcIndicatorData.Create : OnNewData:{} Name={} Error=", AssetID().ToString(), Name()),
        [this] { OnNewData(*this, 0, TUpdateType::Full); });
  }
  m_nActualCalcDelay = m_nStartCalc > 0 ? HighResNowNs() - m_nStartCalc : 0;
  LogCalc(fmt::format("TCalcIndicatorData.Create : {} CalcID={} MainID={} bCustom={} \"{}\"",
                      DataSerieID().ToString(), m_nID, m_nMainID, BoolToText(IsCustom()), Name()));
}

TCalcIndicatorData::~TCalcIndicatorData() {
  m_lstVMs.Notify({.strWhere = "TCalcIndicatorData.Destroy : ReleaseVM "},
                  [this](IVMNotifiable& each) { each.ReleaseVM(*this); });
  if (IsCustom()) FollowCustomAdjusts(false);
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
  if (m_bWaitingForNewData && nIndex > 0 && kind != TUpdateType::Full) return;
  if (IsCustom() && &Sender == m_pdbBase.get()) {
    m_pdbData->IndexOf(m_pdbBase->GetBasicQuoteID(nIndex), nIndex);
    nIndex = std::max(nIndex, 0);
  }
  const bool isFull = nIndex == 0 || kind == TUpdateType::Full;
  int32_t first = 0;
  if (isFull) {
    m_nProgress = 0;
    CreateIndicatorValues();
  } else {
    first = UpdateIndicatorValues(nIndex);
    if (!m_arValues.empty() && m_arValues.front().empty()) first = -1;
  }
  if (IsCustom()) first = MapCustomValues(isFull ? 0 : nIndex);
  if (first >= 0) NotifyNewValues(first, nIndex, kind);
  if (isFull) NotificaProgress(100);
}

// Each item of the base gets the values of the last item of the custom series that is not later. From that
// item of the custom series on; answers where that is in the lines.
int32_t TCalcIndicatorData::MapCustomValues(int32_t nIndex) {
  const auto baseIndexOf = [this](int32_t index) {  // the first item that is not earlier
    int32_t position = 0;
    const bool found = m_pdbBase->IndexOf(m_pdbData->GetBasicQuoteID(index), position);
    return found ? position : position + 1;
  };
  const int32_t size = m_pdbBase->Size(), from = nIndex == 0 ? 0 : baseIndexOf(nIndex);
  m_arBaseValues.resize(m_arValues.size());
  int32_t first = -1;
  for (size_t line = 0; line < m_arValues.size(); ++line) {
    const TDoubleArray& values = m_arValues[line];
    const int32_t offset = m_pdbData->Size() - static_cast<int32_t>(values.size());
    const int32_t start = values.empty() ? size : std::min(baseIndexOf(offset), size);
    const int32_t known = start + static_cast<int32_t>(m_arBaseValues[line].size());
    m_arBaseValues[line].resize(static_cast<size_t>(size - start));
    for (int32_t index = std::max(std::min(from, known), start); index < size; ++index) {
      int32_t position = 0;
      m_pdbData->IndexOf(m_pdbBase->GetBasicQuoteID(index), position);
      m_arBaseValues[line][static_cast<size_t>(index - start)] =
          values[static_cast<size_t>(position - offset)];
    }
    if (line == 0 && start < size) first = std::max(from - start, 0);
  }
  return first;
}

void TCalcIndicatorData::OnEmptyData(TCustomCalcSGDB& Sender, bool) {
  if (m_bWaitingForNewData) OnNewData(Sender, 0, TUpdateType::Full);
}

// The corporate events of the asset whose series it is computed on.
void TCalcIndicatorData::FollowCustomAdjusts(bool bFollow) {
  TCalcAdjustAsset* const asset = m_pdbData->Data() ? m_pdbData->Data()->AdjustAsset() : nullptr;
  if (!asset) return;
  bFollow ? asset->AddAdjustListSubscriber(this) : asset->RemoveAdjustListSubscriber(this);
}

void TCalcIndicatorData::AdjustListChange(IAssetSender&) {
  m_pdbData->RemoveNotifiable(this);
  m_pdbData = RequestCustomSerie(m_lstParams, m_pdbBase);
  m_pdbData->AddNotifiable(this);
  OnNewData(*this, 0, TUpdateType::Full);
}

// ---- Progress

void TCalcIndicatorData::NotificaStep(int32_t nDone, int32_t nCount) {
  const auto progress = static_cast<int32_t>(Round(100.0 * nDone / nCount));
  if (progress > m_nProgress) NotificaProgress(progress);
}

void TCalcIndicatorData::NotificaProgress(int32_t nProgress) {
  m_nProgress = nProgress;
  if (nProgress == 100) m_bWaitingForNewData = false;
  TSerieResults* const results = Results();
  if (!results || (m_bLastValue && nProgress < 100)) return;
  const double shown = nProgress == 100 ? 100 : m_pdbBase->LoadingProgress() * 0.4 + nProgress * 0.6;
  results->AddIndicatorProgressSafe(AssetID(), m_nMainID, static_cast<int32_t>(Round(shown)));
}

void TCalcIndicatorData::OnNewProgress(int32_t) {
  const int32_t loaded = m_pdbBase->LoadingProgress();
  NotificaProgress(loaded > 0 && loaded < 100 ? 0 : m_nProgress);
}
void TCalcIndicatorData::FullProgress() {
  if (!m_bWaitingForNewData && m_nProgress < 100) NotificaProgress(100);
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
  results->AddIndicatorSerieSafe(AssetID(), m_nMainID, GetValuesArray(), m_bLastValue, Size());
}

void TCalcIndicatorData::SetMainID(int32_t Value) {
  if (std::exchange(m_nMainID, Value) == Value) return;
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
  std::string difference;
  for (size_t line = 0; line < history.size() && difference.empty(); ++line) {
    const TDoubleArray &hist = history[line], &live = m_arValues[line];
    if (hist.size() != live.size()) {
      difference = fmt::format("Counters from lists differ of Indicator - {} - Hist= {} / RT= {}", Name(),
                               hist.size(), live.size());
      break;
    }
    const auto [first, second] = std::mismatch(
        hist.begin(), hist.end(), live.begin(),
        [](double a, double b) { return RoundToDecimals(a, kDecimals) == RoundToDecimals(b, kDecimals); });
    if (first != hist.end()) {
      difference = fmt::format("Difference in list {} of indicator {} at position {} -- Hist= {} RT= {}",
                               line, Name(), first - hist.begin(), FloatToStr(*first), FloatToStr(*second));
    }
  }
  LogTest(difference.empty() ? "TCalcIndicatorData.CompareCalcHistRT: Test APPROVED - " + Name()
                             : "TCalcIndicatorData.CompareCalcHistRT: Test FAILED - " + difference);
  return difference.empty();
}

}  // namespace kestro
