#include "indicators/IndicatorDataU.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "calc/IDataManager.h"
#include "core/MathUtilsU.h"
#include "indicators/IndicatorDataTypesU.h"
#include "logging/LogU.h"
#include "records/IndicatorCatalogue.h"
#include "records/IndicatorLines.h"

namespace kestro {
namespace {

void PutRows(TDoubleListArray& lines, int32_t index, const std::vector<TDoubleArray>& rows) {
  for (const TDoubleArray& row : rows) PutIndicatorRow(lines, index++, row);
}
template <class T>
void PutRows(std::vector<std::vector<T>>& lines, int32_t index, const std::vector<T>& row) {
  PutIndicatorRow(lines, index, row);
}

// Complete lines replace all; rows change or continue them. Answers the first item that changed, -1 for none.
template <class T, class Result>
int32_t Merge(std::vector<std::vector<T>>& lines, std::vector<Result>& results) {
  int32_t first = -1;
  for (Result& result : results) {
    if (!result.Serie.empty()) {
      lines = std::move(result.Serie);
      first = 0;
    } else {
      PutRows(lines, result.nValueIndex, result.arCotacao);
      first = first < 0 ? result.nValueIndex : std::min(first, result.nValueIndex);
    }
  }
  return first;
}

template <class Result>
void TakeLast(TIntegerArray& target, const std::vector<Result>& results) {
  for (const Result& result : results) {
    if (!result.Serie.empty()) target = result.Serie;
  }
}

}  // namespace

TIndicatorData::TIndicatorData(RequestSerieRec a_Request) : m_Request(std::move(a_Request)) {}

TIndicatorData::~TIndicatorData() {
  IDataManager* const manager = g_DataManager;
  if (ID() >= 0 && manager) manager->UnrequestIndicatorDataSerie(ID(), DataSerieID(), m_Request.itpIndicator);
}

bool TIndicatorData::Equals(const RequestSerieRec& Request, bool bTolerant) const {
  return Request.itpIndicator == m_Request.itpIndicator && Request.DataSerieID == DataSerieID() &&
         Request.lstParam.size() == m_Request.lstParam.size() &&
         Request.AssetIndexer == m_Request.AssetIndexer &&
         ParamListsEqual(m_Request.lstParam, Request.lstParam, bTolerant);
}

void TIndicatorData::AddSubscriber(IIndicatorSubscriber* Subscriber) {
  m_lstHolders.push_back(Subscriber);
  m_lstSubscribers.Add(Subscriber);
}
void TIndicatorData::RemoveSubscriber(IIndicatorSubscriber* Subscriber) {
  const auto holder = std::ranges::find(m_lstHolders, Subscriber);
  if (holder == m_lstHolders.end()) return;
  m_lstHolders.erase(holder);
  if (std::ranges::find(m_lstHolders, Subscriber) == m_lstHolders.end()) m_lstSubscribers.Remove(Subscriber);
}

void TIndicatorData::GetMaxMin(int32_t nIndexCandle, double& dMaxPrice, double& dMinPrice) const {
  dMaxPrice = dMinPrice = 0;
  if (m_Request.itpIndicator != IndicatorType::itLanguageIndicator || nIndexCandle < 0) return;
  bool isFirst = true;
  for (const TDoubleArray& line : m_arData) {
    const auto index = static_cast<size_t>(nIndexCandle);
    if (index >= line.size() || line[index] == EmptyValueMarker) continue;
    dMaxPrice = isFirst ? line[index] : std::max(dMaxPrice, line[index]);
    dMinPrice = isFirst ? line[index] : std::min(dMinPrice, line[index]);
    isFirst = false;
  }
}

// ---- Results

void TIndicatorData::AddSerie(std::vector<IndicatorResultRec> lstIndicator) {
  if (!lstIndicator.empty() && lstIndicator.front().lstValidOffset)
    m_lstIndicatorOffset = *lstIndicator.front().lstValidOffset;
  const int32_t first = Merge(m_arData, lstIndicator);
  SetLoadingProgress(100);
  if (first >= 0) NotifyNewData(first);
}

void TIndicatorData::AddColor(std::vector<IndicatorColorResultRec> lstIndicator) {
  const int32_t first = Merge(m_arColor, lstIndicator);
  if (first < 0) return;
  Notify("TIndicatorData.NotifyNewColor: ",
         [&](IIndicatorSubscriber& each) { each.OnIndicatorColor(*this, first); });
}
void TIndicatorData::AddWidth(std::vector<IndicatorWidthResultRec> lstIndicator) {
  const int32_t first = Merge(m_arWidth, lstIndicator);
  if (first < 0) return;
  Notify("TIndicatorData.NotifyNewWidth: ",
         [&](IIndicatorSubscriber& each) { each.OnIndicatorWidth(*this, first); });
}
void TIndicatorData::AddText(std::vector<IndicatorTextResultRec> lstIndicator) {
  Merge(m_arText, lstIndicator);
}
void TIndicatorData::AddType(std::vector<IndicatorTypeResultRec> lstIndicator) {
  TakeLast(m_arType, lstIndicator);
}
void TIndicatorData::AddStyle(std::vector<IndicatorStyleResultRec> lstIndicator) {
  TakeLast(m_arStyle, lstIndicator);
}

void TIndicatorData::AddProgress(int32_t nProgress) {
  const int64_t shown = Round(nProgress * 0.9 + 10);
  if (shown > 100) return;
  SetLoadingProgress(static_cast<int32_t>(shown));
  NotifyLoadingProgress();
}

void TIndicatorData::SetLoadingProgress(int32_t value) {
  m_nLoadingProgress = value;
  m_tmrAnimation.SetEnabled(value == 0);
}

void TIndicatorData::Animate() {
  constexpr int32_t kLast = 9;
  if (++m_nLoadingProgress >= kLast) m_tmrAnimation.SetEnabled(false);
  NotifyLoadingProgress();
}

// ---- Subscribers

void TIndicatorData::NotifyNewData(int32_t nIndex, std::string_view strWhere, bool bLogIndex) {
  nIndex = std::max(nIndex, 0);
  Notify(
      strWhere, [&](IIndicatorSubscriber& each) { each.OnIndicatorData(*this, nIndex); },
      [&] { return bLogIndex ? fmt::format(" | {}/{}", nIndex, Count()) : std::string(); });
}
void TIndicatorData::NotifyLoadingProgress() {
  Notify("TIndicatorData.NotifyLoadingProgress: ",
         [this](IIndicatorSubscriber& each) { each.OnIndicatorProgress(*this); });
}

// Slow subscribers are logged when there is a description of what they were told.
void TIndicatorData::Notify(std::string_view strWhere, const std::function<void(IIndicatorSubscriber&)>& call,
                            const std::function<std::string()>& describe) {
  constexpr int64_t kSlow = 30'000'000;  // ns
  m_lstSubscribers.Notify(
      {.Order = TNotifyOrder::FirstToLast,
       .nSlowCall = describe ? kSlow : 0,
       .evFailed =
           [&](const TFailedSubscriber& failed) {
             LogError(fmt::format("{}Class={} Exception=\"{}\"", strWhere, failed.strName, failed.strError));
           },
       .evSlow =
           [&](std::string_view name, int64_t elapsed) {
             LogPerformance(fmt::format("{}{} | {} | {}{}", strWhere, DataSerieID().ToString(),
                                        GetIndicatorName(m_Request.itpIndicator), name, describe()),
                            elapsed, PerformanceLogType::pltKestro);
           }},
      call);
}

}  // namespace kestro
